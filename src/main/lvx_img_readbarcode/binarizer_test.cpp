/*
 * Checks the binarizers on small synthetic images whose dark pixels are known from their
 * coordinates. The block thresholds are run on stripes under falling light, and their two outputs,
 * an image and a bit matrix, are compared with each other. Flat images show which sizes fall back
 * to the histogram, because that finds no threshold in them. The other tests cover the histogram,
 * by row and by matrix, and input that has two levels already.
 */
#include "main/lvx_img_readbarcode/binarizer.h"

#include <gtest/gtest.h>

namespace matrixcore {
namespace {

using orvane::MakeOVRefOfObject;

// Dark bars, 4 pixels wide, on light that falls off from 230 to 80 along the row.
OVRef<OVMatrix> UnevenStripes(int width, int height) {
    auto image = MakeOVRefOfObject<OVMatrix>(height, width, OVMatrix::k8U);
    for (int y = 0; y < height; y++) {
        for (int x = 0; x < width; x++) {
            // Integer steps: at width 400, x = 4 has light 230 - 1 = 229, and its dark pixel is
            // 229 / 4 = 57.
            const int light = 230 - 150 * x / width;
            image->ptr(y)[x] = static_cast<unsigned char>(x / 4 % 2 == 1 ? light / 4 : light);
        }
    }
    return image;
}

// Counts the pixels that disagree with the stripes of UnevenStripes. It repeats their formula, so
// a change of the stripe width must be made in both.
int WrongPixels(const OVMatrix& binary) {
    int wrong = 0;
    for (int y = 0; y < binary.GetRows(); y++) {
        for (int x = 0; x < binary.GetCols(); x++) wrong += (binary.ptr(y)[x] == 255) != (x / 4 % 2 == 1);
    }
    return wrong;
}

TEST(HybridBinarizer, FollowsTheLight) {
    struct Case {
        int width, height, power;
    };
    for (const Case& c : std::vector<Case>{{400, 300, 3}, {400, 300, 4}, {400, 10, 3}, {1100, 1030, 0}}) {
        const HybridBinarizer binarizer(UnevenStripes(c.width, c.height), c.power, true);
        ASSERT_TRUE(binarizer.getMatrix());
        EXPECT_EQ(WrongPixels(*binarizer.getMatrix()), 0) << c.width << " x " << c.height << " power " << c.power;
    }
}

TEST(HybridBinarizer, BitMatrixAndImageAgree) {
    // 101 and 59 are both odd, so blocks with an even side can't fill the image exactly.
    const OVRef<OVMatrix> source = UnevenStripes(101, 59);
    const OVRef<OVMatrix> image = HybridBinarizer(source, 3, true).getMatrix();
    const OVRef<BitMatrix> bits = HybridBinarizer(source, 3, false).getBlackMatrix();
    ASSERT_TRUE(image && bits);
    for (int y = 0; y < 59; y++) {
        for (int x = 0; x < 101; x++) ASSERT_EQ(image->ptr(y)[x] == 255, bool(bits->get(x, y))) << x << ", " << y;
    }
}

TEST(HybridBinarizer, SmallImagesGetOneThreshold) {
    // A flat image has no histogram threshold, but a threshold of half its level from blocks.
    const auto flat = [](int width, int height) {
        return MakeOVRefOfObject<OVMatrix>(height, width, OVMatrix::k8U, 200.0);
    };
    // 39 by 39 must fall back to the histogram and give null; one side of 40 is enough for blocks,
    // whichever side it is.
    EXPECT_FALSE(HybridBinarizer(flat(39, 39), 3, false).getBlackMatrix());
    EXPECT_TRUE(HybridBinarizer(flat(40, 10), 3, false).getBlackMatrix());
    EXPECT_TRUE(HybridBinarizer(flat(10, 40), 3, false).getBlackMatrix());
    EXPECT_TRUE(HybridBinarizer(flat(30, 400), 6, true).getMatrix());
}

TEST(GlobalHistogramBinarizer, RowsAndMatrix) {
    auto image = MakeOVRefOfObject<OVMatrix>(20, 24, OVMatrix::k8U, 220.0);
    for (int y = 0; y < 20; y++) {
        for (int x = 8; x < 16; x++) image->ptr(y)[x] = 30;
    }
    GlobalHistogramBinarizer binarizer(image);
    OVRef<BitArray> row;
    ASSERT_TRUE(binarizer.getBlackRow(5, row));
    const OVRef<BitMatrix> bits = binarizer.getBlackMatrix();
    ASSERT_TRUE(bits);
    for (int x = 0; x < 24; x++) {
        EXPECT_EQ(row->get(x), x >= 8 && x < 16) << x;
        EXPECT_EQ(bool(bits->get(x, 5)), x >= 8 && x < 16) << x;
    }
    // Rows run from 0 to 19, so 20 is the first that must be refused.
    EXPECT_FALSE(binarizer.getBlackRow(20, row));
}

TEST(BinarizerToNothing, KeepsTwoLevels) {
    auto image = MakeOVRefOfObject<OVMatrix>(2, 4, OVMatrix::k8U, 255.0);
    image->ptr(1)[0] = 0;
    image->ptr(1)[2] = 99;
    const OVRef<OVMatrix> binary = BinarizerToNothing(image, true).getMatrix();
    ASSERT_TRUE(binary);
    // Of the values here only 255 is light: 0 and 99 both turn into 255, and 255 into 0.
    EXPECT_EQ(std::vector<int>(binary->ptr(1), binary->ptr(1) + 4), (std::vector<int>{255, 0, 255, 0}));
    EXPECT_FALSE(BinarizerToNothing({}, true).getMatrix());
}

}  // namespace
}  // namespace matrixcore
