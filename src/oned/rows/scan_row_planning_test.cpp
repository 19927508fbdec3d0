/*
 * Tests which rows are planned and in what order, whether rows built from a drawn code show its
 * bars, what Reset clears and how the scan angle follows from that of the zone. The tests set and
 * read the decoder's fields directly, and plan before they build, since building walks
 * mPlannedRows.
 */
#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "oned/oned_decoder_base.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

OVQuadPoints Corners(int width, int height) {
    return {OVPoint_<int>(0, 0), OVPoint_<int>(width - 1, 0), OVPoint_<int>(width - 1, height - 1),
            OVPoint_<int>(0, height - 1)};
}

// The zone is a rectangle as large as the image, so planning doesn't stop at the test for a convex
// area. The pixels stay unset because planning reads only the size.
std::vector<int> PlanFor(int height, uint64_t format = BF_CODE_128) {
    LVX_CodeArea area(100, height);
    area.SetVertices(Corners(100, height));
    area.SetEdges();
    LVXOnedDecoderBase decoder(&area);
    decoder.mBarcodeFormat = format;
    decoder.mSource.image = MakeOVRefOfObject<OVMatrix>(height, 100, OVMatrix::k8U);
    decoder.PlanScanRows();
    return decoder.mPlannedRows;
}

TEST(ScanRowPlanning, MiddleFirstThenHalves) {
    // A height of 30 gives a step of 1 and a limit of 2, so gaps of 3 and 4 are still split. Those
    // of 4 come first and give 6, 13, 20 and 27, then those of 3 give 2, 9, 16 and 23.
    EXPECT_EQ(PlanFor(30), (std::vector<int>{15, 8, 22, 4, 11, 18, 25, 6, 13, 20, 27, 2, 9, 16, 23, 1, 29}));
    EXPECT_EQ(PlanFor(160),
              (std::vector<int>{80, 45, 115, 27, 62, 97, 132, 36, 71, 106, 141, 18, 53, 88, 123, 10, 150}));
    const std::vector<int> tall = PlanFor(2000);
    // The step of 31 puts the outermost rows at 31 and 1969. Halving these 1938 pixels six times
    // makes 64 gaps of about 30, below the limit of 46.5, hence 65 rows.
    EXPECT_EQ(tall.size(), 65u);
    EXPECT_EQ(std::vector<int>(tall.begin(), tall.begin() + 3), (std::vector<int>{1000, 515, 1484}));
    // The stacked format starts with twice as many rows, so its step here is 9 instead of 18.
    EXPECT_GT(PlanFor(300, BF_GS1_DATABAR_EXPANDED_STACKED).size(), PlanFor(300).size());
}

// Ink 255, as the decoders get it.
OVRef<OVMatrix> BinaryImageOf(const cv::Mat& picture) {
    auto image = MakeOVRefOfObject<OVMatrix>(picture.rows, picture.cols, OVMatrix::k8U);
    for (int y = 0; y < picture.rows; ++y) {
        for (int x = 0; x < picture.cols; ++x) image->ptr(y)[x] = picture.at<uint8_t>(y, x) < 128 ? 255 : 0;
    }
    return image;
}

TEST(ScanRows, EveryRowOfADrawnCodeHasItsElements) {
    std::mt19937 random(1);
    const testing::DrawnSymbol symbol = testing::DrawSymbol({"13", "590123412345", {"--guarddescent=0"}});
    testing::Look look;
    look.modulePixels = 3;
    look.marginModules = 0;
    const testing::SymbolPicture picture = testing::MakePicture(symbol, look, random);

    LVX_CodeArea area(picture.image.cols, picture.image.rows);
    area.SetVertices(Corners(picture.image.cols, picture.image.rows));
    area.SetEdges();
    area.moduleSize = 3;
    for (bool reversed : {false, true}) {
        LVXOnedDecoderBase decoder(&area);
        decoder.mSource.image = BinaryImageOf(picture.image);
        decoder.PlanScanRows();
        decoder.BuildScanRowDecoders(reversed, 8);
        ASSERT_EQ(decoder.mScanRows.size(), 8u);
        for (const OVRef<LVXOnedRowDecoder>& row : decoder.mScanRows) {
            const auto bars = std::count_if(row->mElements.begin(), row->mElements.end(),
                                            [](const SegmentInfo& element) { return element.colour == 255; });
            EXPECT_EQ(bars, 30) << row->mRowNumber;
        }
        // The plan starts in the middle, so this order holds only if the rows were sorted by their
        // number.
        EXPECT_LT(decoder.mRowsByPosition.front()->mRowNumber, decoder.mRowsByPosition.back()->mRowNumber);
    }
}

// Leaves a unit, an end and a width sample behind as a pass would. Reset(true) keeps the width
// samples, while Reset(false) sets them back to -1. An end becomes unread but keeps its own index
// as tag, and one fresh unit remains.
TEST(LinearDecoder, ResetForgetsTheLastPass) {
    LVX_CodeArea area(100, 40);
    LVXOnedDecoderBase decoder(&area);
    int index = -1;
    decoder.NewUnit(index);
    decoder.mEnds[3].position.unit = 57;
    decoder.mWidths.samples[2][1] = 4;
    decoder.Reset(true);
    EXPECT_EQ(decoder.mWidths.samples[2][1], 4);
    decoder.Reset(false);
    EXPECT_EQ(decoder.mWidths.samples[2][1], -1);
    EXPECT_EQ(decoder.mEnds[3].position.unit, -1);
    EXPECT_EQ(decoder.mEnds[3].position.tag, 3);
    EXPECT_EQ(decoder.mUnitSequence, std::vector<int>{0});
    EXPECT_EQ(decoder.mUnits.size(), 1u);
    EXPECT_EQ(decoder.mUnits[0].mLastElement, kFineRowLength);
}

TEST(LinearDecoder, ScanAngleIsThatOfTheReadingDirection) {
    LVX_CodeArea area(100, 40);
    LVXOnedDecoderBase decoder(&area);
    struct Case {
        int angle, forward, reversed;
    };
    // The two results lie half a turn apart. 10 and 270 are kept for the forward pass, 178 and
    // -179 for the reversed one.
    for (const Case& c : std::vector<Case>{{178, 358, 178}, {10, 10, 190}, {-179, 1, -179}, {270, 270, 90}}) {
        area.SetAngle(c.angle);
        EXPECT_EQ(decoder.GetScanAngle(false), c.forward);
        EXPECT_EQ(decoder.GetScanAngle(true), c.reversed);
    }
}

}  // namespace
}  // namespace orvane::lvx
