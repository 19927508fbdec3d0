#include "platform/imaging/contour.h"

#include <gtest/gtest.h>

#include <atomic>
#include <opencv2/imgproc.hpp>
#include <thread>

#include "platform/base/ovquad.h"
#include "platform/imaging/contour_image.h"
#include "platform/imaging/contour_shape.h"
#include "testing/binary_picture.h"

namespace orvane {
namespace {

using testing::BinaryImage;
using Point = OVPoint_<int>;

// An ink rectangle x 5..16, y 5..12 with a hole x 8..12, y 7..9 and a blob x 10..11, y 8 in it; a speck beside them.
OVRef<OVMatrix> NestedShapes() {
    cv::Mat ink = cv::Mat::zeros(20, 30, CV_8U);
    ink(cv::Rect(5, 5, 12, 8)).setTo(1);
    ink(cv::Rect(8, 7, 5, 3)).setTo(0);
    ink(cv::Rect(10, 8, 2, 1)).setTo(1);
    ink.at<uchar>(3, 25) = 1;
    return BinaryImage(ink);
}

TEST(Contours, OutlinesAndHolesFollowTheConventions) {
    const OVContourImgBase image(NestedShapes());
    const std::vector<ContourPoints>& contours = image.GetContourSet();
    const std::vector<ContourInfo>& infos = image.GetContourInfoSet();
    ASSERT_EQ(contours.size(), 3u);
    struct Expected {
        int level, points, left, top, width, height, outline;
        double pixels;  // enclosed
    };
    const Expected expected[] = {{0, 36, 5, 5, 12, 8, 0, 96}, {1, 16, 7, 6, 7, 5, 0, 15}, {2, 2, 10, 8, 2, 1, 2, 2}};
    for (int i = 0; i < 3; ++i) {
        const Expected& e = expected[i];
        EXPECT_EQ(image.GetContourLevelIdx(i), e.level);
        EXPECT_EQ(infos[i].level, e.level);
        EXPECT_EQ(static_cast<int>(contours[i].size()), e.points);
        EXPECT_EQ(infos[i].box.x, e.left);
        EXPECT_EQ(infos[i].box.y, e.top);
        EXPECT_EQ(infos[i].box.width, e.width);
        EXPECT_EQ(infos[i].box.height, e.height);
        EXPECT_EQ(image.GetOutContourIdxSet()[i], e.outline);
        const double area = OVContour::CalcContourArea(contours[i], true), half = e.points / 2.0;
        EXPECT_EQ(e.level == 1 ? area - half + 1 : -area + half + 1, e.pixels);
        EXPECT_EQ(image.GetTracedContours().GetBorders()[i].enclosedPixels, e.pixels);
    }
    const std::vector<Point> corners = {contours[0][0], contours[0][7], contours[0][18], contours[0][25]};
    EXPECT_EQ(corners, (std::vector<Point>{{5, 5}, {5, 12}, {16, 12}, {16, 5}}));
    EXPECT_EQ(contours[1][0], Point(7, 7));
    EXPECT_EQ(image.GetTracedContours().GetBorders()[0].inkPixels, 81);
}

// OpenCV's border following, without blobs of one pixel, is the measure for every shape.
TEST(Contours, EveryBorderPixelOfRandomShapes) {
    std::mt19937 random(testing::TestSeed(17));
    for (int round = 0; round < 200; ++round) {
        cv::Mat noise(3 + random() % 70, 3 + random() % 140, CV_8U), ink;
        cv::RNG(random()).fill(noise, cv::RNG::UNIFORM, 0, 256);
        if (round % 2) cv::blur(noise, noise, {3, 3});
        ink = noise < 90 + static_cast<int>(random() % 80);
        std::vector<std::vector<cv::Point>> expected;
        cv::findContours(ink, expected, cv::RETR_LIST, cv::CHAIN_APPROX_NONE);
        std::erase_if(expected, [](const auto& contour) { return contour.size() == 1; });
        std::reverse(expected.begin(), expected.end());

        const OVContourImgBase image(BinaryImage(ink));
        const std::vector<ContourPoints>& contours = image.GetContourSet();
        ASSERT_EQ(contours.size(), expected.size());
        for (std::size_t i = 0; i < contours.size(); ++i) {
            ASSERT_TRUE(std::equal(contours[i].begin(), contours[i].end(), expected[i].begin(), expected[i].end(),
                                   [](const Point& a, const cv::Point& b) { return a.x == b.x && a.y == b.y; }))
                << "round " << round << " contour " << i;
        }
    }
}

TEST(Contours, ParentsAndPixelCountsOfRandomShapes) {
    std::mt19937 random(testing::TestSeed(19));
    for (int round = 0; round < 20; ++round) {
        cv::Mat ink(60, 90, CV_8U), labels, stats, centres;
        cv::RNG(random()).fill(ink, cv::RNG::UNIFORM, 0, 256);
        ink = ink < 130;
        cv::connectedComponentsWithStats(ink, labels, stats, centres, 8);
        std::vector<std::vector<cv::Point>> tree;
        std::vector<cv::Vec4i> hierarchy;
        cv::findContours(ink, tree, hierarchy, cv::RETR_TREE, cv::CHAIN_APPROX_NONE);

        const OVContourImgBase image(BinaryImage(ink));
        for (std::size_t i = 0; i < image.GetContourSet().size(); ++i) {
            const Point first = image.GetContourSet()[i][0];
            const TracedBorder& border = image.GetTracedContours().GetBorders()[i];
            int level = -1;
            for (std::size_t k = 0; k < tree.size() && level < 0; ++k) {
                if (tree[k].size() != image.GetContourSet()[i].size() || tree[k][0] != cv::Point(first.x, first.y))
                    continue;
                for (int at = static_cast<int>(k); at >= 0; at = hierarchy[at][3]) ++level;
            }
            ASSERT_EQ(border.level, level);
            if (!border.IsHole()) {
                ASSERT_EQ(border.inkPixels, stats.at<int>(labels.at<int>(first.y, first.x), cv::CC_STAT_AREA));
            }
        }
    }
}

TEST(Contours, TheLongestStayWhenThereAreTooMany) {
    cv::Mat ink = cv::Mat::zeros(20, 60, CV_8U);
    for (int i = 0; i < 6; ++i) ink(cv::Rect(10 * i, 1, 2 + i, 3)).setTo(1);
    const OVContourImgBase image(BinaryImage(ink), 2);
    ASSERT_EQ(image.GetContourSet().size(), 2u);
    EXPECT_EQ(image.GetContourSet()[0][0], Point(40, 1));
    EXPECT_EQ(image.GetContourSet()[1][0], Point(50, 1));
}

TEST(Contours, NoImageGivesNoContours) {
    EXPECT_TRUE(OVContourImgBase(OVRef<OVMatrix>()).GetContourSet().empty());
    EXPECT_TRUE(OVContourImgBase(MakeOVRefOfObject<OVMatrix>()).GetContourInfoSet().empty());
}

TEST(Contours, RectanglesAtAnyTurn) {
    for (int degrees : {0, 30, 90, 135, 160}) {
        cv::Mat ink = cv::Mat::zeros(200, 200, CV_8U);
        cv::Point2f corners[4];
        cv::RotatedRect({100, 100}, {80, 12}, static_cast<float>(degrees)).points(corners);
        std::vector<cv::Point> points(corners, corners + 4);
        cv::fillConvexPoly(ink, points, 1);
        const OVContourImgBase image(BinaryImage(ink));
        image.GetContourQuadVertices(0);
        const ContourInfo& info = image.GetContourInfoSet()[0];
        const ContourPoints contour = image.GetContourSet()[0];
        EXPECT_NEAR(info.extentLong, 81, 2) << degrees;
        EXPECT_NEAR(info.extentShort, 13, 2) << degrees;
        EXPECT_TRUE(info.flags & ContourInfo::kElongated) << degrees;
        EXPECT_TRUE(OV_Quad(info.corners).IsClockwise()) << degrees;
        float shortSide, longSide;
        info.CalculateShortAndLongOppositeSides(shortSide, longSide);
        EXPECT_NEAR(shortSide, 12, 2) << degrees;
        EXPECT_NEAR(longSide, 80, 2) << degrees;
        // From corner to corner the contour is as long as the side has pixels.
        for (int side : {1, 3}) {
            const int from = info.cornerIndex[side], to = info.cornerIndex[(side + 1) & 3];
            const int steps = (from - to + info.pointCount) % info.pointCount;
            EXPECT_NEAR(steps,
                        OV_LineSegmentEnhanced(info.corners[side], info.corners[(side + 1) & 3]).GetPixelLength(), 4)
                << degrees;
            EXPECT_LT(contour[from].DistanceTo(info.corners[side]), 2.5) << degrees;
        }
    }
}

TEST(Contours, AnyNumberOfThreadsMayAsk) {
    const OVContourImgBase image(NestedShapes());
    std::vector<std::thread> threads;
    std::atomic<int> found = 0;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            for (int contour = 0; contour < 3; ++contour) image.GetContourQuadVertices(contour);
            found += image.GetContourInfoSet()[0].extentLong + static_cast<int>(image.GetOutContourIdxSet().size());
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(found, 4 * (12 + 3));
}

TEST(Contours, LeastBoxesAreNoLargerThanOpenCv) {
    std::mt19937 random(testing::TestSeed(23));
    for (int round = 0; round < 100; ++round) {
        cv::Mat noise(40, 40, CV_8U);
        cv::RNG(random()).fill(noise, cv::RNG::UNIFORM, 0, 256);
        cv::GaussianBlur(noise, noise, {}, 2);
        const OVContourImgBase image(BinaryImage(noise < 127));
        for (const ContourPoints& contour : image.GetContourSet()) {
            std::vector<cv::Point> points;
            for (const Point& p : contour) points.emplace_back(p.x, p.y);
            const cv::RotatedRect expected = cv::minAreaRect(points);
            const LeastBox box = FindLeastBox(contour, FindHull(contour));
            EXPECT_NEAR(box.length * box.width, expected.size.area(), 0.01 * expected.size.area() + 0.01);
        }
    }
}

TEST(Contours, BlobUnderASeed) {
    const OVRef<OVMatrix> shapes = NestedShapes();
    const OVMatrix before = shapes->Clone();
    OVRect_<int> box;
    std::vector<Point> border;
    const auto find = [&](Point seed, int maxLength) {
        return OVContour::FindAndGetOneContourRect(shapes.get(), seed, box, maxLength, &border, 3, 1, false);
    };
    for (const Point& seed : {Point(6, 8), Point(14, 8), Point(16, 12), Point(10, 5)}) {
        ASSERT_TRUE(find(seed, -1)) << seed.x;
        EXPECT_EQ(OVContour::CalcContourArea(border, false), 77) << seed.x;
        EXPECT_EQ(border.size(), 36u) << seed.x;
        EXPECT_EQ(std::vector<int>({box.x, box.y, box.width, box.height}), (std::vector<int>{5, 5, 12, 8})) << seed.x;
        EXPECT_EQ(box.centre, Point(11, 9)) << seed.x;
    }
    EXPECT_TRUE(find({25, 3}, 1));
    EXPECT_EQ(box.centre, Point(25, 3));
    EXPECT_TRUE(find({6, 8}, 36));
    EXPECT_FALSE(find({6, 8}, 35));
    EXPECT_EQ(box.width, 0);
    EXPECT_FALSE(find({9, 8}, -1));
    EXPECT_FALSE(find({-1, 99}, -1));
    for (int y = 0; y < before.GetRows(); ++y) {
        EXPECT_TRUE(std::equal(before.ptr(y), before.ptr(y) + before.GetCols(), shapes->ptr(y)));
    }

    OVContour::FloodFill(shapes.get(), {9, 8}, 255, 4);
    EXPECT_EQ(shapes->ptr(7)[12], 255);
    EXPECT_EQ(shapes->ptr(0)[0], 0);
    OVContour::FloodFill(shapes.get(), {-5, 8}, 255, 4);
}

}  // namespace
}  // namespace orvane
