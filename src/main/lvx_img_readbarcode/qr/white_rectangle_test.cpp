/*
 * Builds small images with one solid block of ink and checks how WhiteRectangleDetector grows its
 * borders around it, finds the corners, and refuses bad input. Each test makes its image with
 * ImageWithBlock and passes it to Create together with a start square, so the expected numbers
 * follow from the block's edges and the 80 by 60 size.
 */
#include "main/lvx_img_readbarcode/qr/white_rectangle.h"

#include <gtest/gtest.h>

namespace matrixcore {
namespace {

// Both ends are inclusive, so a right or bottom smaller than its counterpart draws nothing. The
// matrix takes rows before columns: x runs to 79 and y to 59.
OVRef<OVMatrix> ImageWithBlock(int left, int top, int right, int bottom) {
    auto image = orvane::MakeOVRefOfObject<OVMatrix>(60, 80, OVMatrix::k8U);
    for (int y = top; y <= bottom; y++) {
        for (int x = left; x <= right; x++) image->ptr(y)[x] = 255;
    }
    return image;
}

TEST(WhiteRectangleDetector, FindsTheCornersOfABlock) {
    const auto detector = WhiteRectangleDetector::Create(ImageWithBlock(20, 15, 55, 44), 8, 40, 30);
    ASSERT_TRUE(detector);
    int left, right, up, down;
    ASSERT_TRUE(detector->ExpandBorders(&left, &right, &up, &down, nullptr, 0, false));
    // The borders rest on the first white lines outside the ink, one pixel beyond 20..55 and
    // 15..44.
    EXPECT_EQ((std::vector{left, right, up, down}), (std::vector{19, 56, 14, 45}));

    // The zeros do not describe the block; with expandFirst set, the corners must come from
    // borders that detect finds itself.
    const auto points = detector->detect(nullptr, 0, 0, 0, 0, true);
    ASSERT_EQ(points.size(), 4u);
    const std::pair<int, int> corners[4] = {{20, 15}, {20, 44}, {55, 15}, {55, 44}};
    for (int i = 0; i < 4; i++) {
        EXPECT_NEAR(points[i]->getX(), corners[i].first, 1) << i;
        EXPECT_NEAR(points[i]->getY(), corners[i].second, 1) << i;
    }
    const auto inner = detector->centerEdges(points[0], points[1], points[2], points[3], 2);
    // Point 0 is top left, so inwards means a larger x; point 3 is bottom right, so inwards means
    // a smaller y.
    EXPECT_GT(inner[0]->getX(), points[0]->getX());
    EXPECT_LT(inner[3]->getY(), points[3]->getY());
}

TEST(WhiteRectangleDetector, InkAtTheBorderOfTheImageFails) {
    int left, right, up, down;
    // Column 79 is the last one, which leaves no white column to the right of the ink.
    const auto touching = WhiteRectangleDetector::Create(ImageWithBlock(20, 15, 79, 44), 8, 40, 30);
    ASSERT_TRUE(touching);
    EXPECT_FALSE(touching->ExpandBorders(&left, &right, &up, &down, nullptr, 0, false));
    // Left 1 is greater than right 0, so the loops never run and no ink is drawn.
    const auto white = WhiteRectangleDetector::Create(ImageWithBlock(1, 1, 0, 0), 8, 40, 30);
    EXPECT_FALSE(white->ExpandBorders(&left, &right, &up, &down, nullptr, 0, false)) << "nothing moves";
    // No rectangle in this image can reach 500, so the borders are pushed on past its edges.
    EXPECT_FALSE(white->ExpandBorders(&left, &right, &up, &down, nullptr, 500, false)) << "grows out of the image";
    EXPECT_TRUE(white->detect(nullptr, 10, 12, 5, 9, false).empty());
}

TEST(WhiteRectangleDetector, StartSquareLeavesTheFirstColumnFree) {
    const auto image = ImageWithBlock(20, 15, 55, 44);
    // These results fit a square reaching 4 pixels each way from its centre: 4 - 4 is column 0, 5
    // - 4 is column 1, and 76 + 4 = 80 is past the last column.
    EXPECT_FALSE(WhiteRectangleDetector::Create(image, 8, 4, 30));
    EXPECT_TRUE(WhiteRectangleDetector::Create(image, 8, 5, 30));
    EXPECT_FALSE(WhiteRectangleDetector::Create(image, 8, 76, 30));
    EXPECT_FALSE(WhiteRectangleDetector::Create({}, 8, 5, 30));
}

}  // namespace
}  // namespace matrixcore
