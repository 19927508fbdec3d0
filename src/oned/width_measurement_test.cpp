/*
 * Checks how the decoder measures widths, ink spread and row edges, how it closes specks, and
 * which nonstandard patterns it accepts. Some tests draw a symbol of known module width and let a
 * prepared decoder measure it; others hand over rows made from lists of widths, so that the
 * expected numbers can be worked out by hand. Tests that damage a drawn picture set the decoder up
 * again afterwards, because the zone and its binary image are built there.
 */
#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>
#include <random>
#include <vector>

#include "oned/oned_decoder_base.h"
#include "oned/rows/noisy_rows.h"
#include "oned/rows/width_estimates.h"
#include "platform/base/errorcodes.h"
#include "platform/imaging/regions/source_image_object.h"
#include "settings/format_specification.h"
#include "testing/linear_zone.h"

namespace orvane::lvx {
namespace {

TEST(WidthEstimate, TakesTheBandOfTheFormat) {
    // The two widths make an expected mean tell which elements were taken: 64 / 24 is the mean of
    // 24 widths, 20 * 2 + 4 * 6, so four wide ones are in that band.
    std::vector<int> widths(20, 2);
    widths.insert(widths.end(), 20, 6);
    struct Case {
        const char* name;
        uint64_t format;
        WidthBand band;
        float estimate;  // 0 = none
    };
    for (const Case& c : std::vector<Case>{
             {"narrow", BF_ITF, {30, false, false, -1}, 2.0f},
             {"narrow and a little more", BF_CODE_39, {30, false, false, -1}, 64.0f / 24},
             {"narrow, second band", BF_CODE_128, {30, false, false, -1}, 2.0f},
             {"wide", BF_CODE_39, {15, true, false, 3}, 6.0f},
             {"nothing that wide", BF_CODE_39, {15, true, false, 7}, 0},
         }) {
        LVXOnedDecoderBase decoder;
        decoder.mBarcodeFormat = c.format;
        float estimate = 0;
        EstimateWidthByPercentile(decoder, widths, c.band, false, estimate);
        EXPECT_FLOAT_EQ(estimate, c.estimate) << c.name;
    }
    LVXOnedDecoderBase decoder;
    float estimate = 5;
    // Nine widths are one too few, so the estimate keeps the 5 it came with.
    EstimateWidthByPercentile(decoder, std::vector<int>(9, 2), {}, true, estimate);
    EXPECT_EQ(estimate, 5);
}

// A decoder with the prepared rows of a drawn code.
struct PreparedZone {
    PreparedZone(const testing::SymbolRequest& request, uint64_t format, const testing::Look& look, int bars = 60) {
        std::mt19937 random(1);
        picture = testing::MakePicture(testing::DrawSymbol(request, bars), look, random);
        SetUp(format);
    }
    // Builds zone and decoder from the picture as it is now, so a test that changes the picture
    // has to call it again.
    void SetUp(uint64_t format) {
        zone = std::make_unique<testing::LinearZone>(picture);
        decoder = std::make_unique<LVXOnedDecoderBase>(&zone->area);
        decoder->mSource.image = zone->binary;
        decoder->mBarcodeFormat = format;
        decoder->mMinQuietZone = 4;
        decoder->mScanLength = zone->binary->GetCols();
        decoder->GetFragmentDecoder(true);
        decoder->FillFragmentParams();
        decoder->PlanScanRows();
    }
    testing::SymbolPicture picture;
    std::unique_ptr<testing::LinearZone> zone;
    // Declared after the zone, so it is destroyed first: it was given a pointer to the zone's
    // area.
    std::unique_ptr<LVXOnedDecoderBase> decoder;
};

testing::Look Large() {
    testing::Look look;
    look.modulePixels = 4;
    return look;
}

TEST(InkSpread, HasSignAndSizeOfTheBars) {
    for (int growth : {-1, 0, 1}) {
        PreparedZone prepared({"20", "Hello, World 42", {}}, BF_CODE_128, Large());
        // Two columns by one row, so only widths change, by one pixel. Erosion takes the darker
        // pixel and widens a bar of one module from 4 to 5 pixels; dilation narrows it to 3.
        const cv::Mat kernel = cv::Mat::ones(1, 2, CV_8U);
        if (growth > 0) cv::erode(prepared.picture.image, prepared.picture.image, kernel);
        if (growth < 0) cv::dilate(prepared.picture.image, prepared.picture.image, kernel);
        prepared.SetUp(BF_CODE_128);
        prepared.decoder->PrepareScanRows(false, false);
        // Wider bars give a negative value here, hence the minus sign. The module width stays 4,
        // as the spaces lose what the bars gain.
        EXPECT_NEAR(prepared.decoder->GetInkSpread()[0], -growth, 0.3) << growth;
        EXPECT_NEAR(prepared.decoder->GetAverageWidthSample(-1), 4, 0.3) << growth;
    }
}

// Ten bars and nine spaces of the same width: too few spaces to measure them.
TEST(InkSpread, IsNoneWhereOneColourIsTooRare) {
    LVXOnedDecoderBase decoder;
    decoder.mBarcodeFormat = BF_CODE_128;
    decoder.mScanRows = {MakeRowDecoderFromWidths(&decoder, std::vector<int>(19, 8), false)};
    EXPECT_EQ(decoder.MeasureInkSpread(), 0);
}

TEST(WidthSamples, NeedTwoRows) {
    PreparedZone prepared({"20", "Hello, World 42", {}}, BF_CODE_128, Large());
    prepared.decoder->BuildScanRowDecoders(false, 1);
    // A leftover value, to see that the measurement clears it even when it gives up.
    prepared.decoder->mWidths.differences = 7;
    prepared.decoder->MeasureWidthSamples(true);
    EXPECT_EQ(prepared.decoder->mWidths.differences, 0u);
    EXPECT_EQ(prepared.decoder->GetAverageWidthSample(-1), 0);
}

TEST(WidthSamples, IndustrialCodesAreMeasuredByTheirBars) {
    PreparedZone prepared({"7", "0123456789", {}}, BF_INDUSTRIAL_25, Large());
    prepared.decoder->PrepareScanRows(false, false);
    // Wide bars are 3 modules of 4 pixels, 12 in all, and narrow ones 4.
    for (const auto& group : prepared.decoder->mWidths.samples) {
        EXPECT_EQ(group[2], -1);
        EXPECT_EQ(group[4], -1);
        EXPECT_NEAR(group[3], 12, 0.5);
        EXPECT_NEAR(group[5], 4, 0.5);
    }
}

// Modules of 3.3 pixels are 3 or 4 pixels wide.
TEST(WidthSamples, SpacesAreRegularWhenOnlyWholePixelsDiffer) {
    struct Case {
        std::vector<int> spaces;
        int regular;
    };
    // The first spaces differ by one pixel, as rounding makes them, the second by whole modules.
    for (const Case& c : {Case{{3, 3, 4, 4, 4}, 1}, Case{{3, 6, 6, 9, 9}, 0}}) {
        std::vector<int> widths;
        // Every third bar is wide, 10 pixels for 3 modules of 3.3, and the spaces run through the
        // five given widths.
        for (int i = 0; i < 25; ++i) widths.insert(widths.end(), {i % 3 ? 3 : 10, c.spaces[i % c.spaces.size()]});
        widths.push_back(3);
        LVXOnedDecoderBase decoder;
        decoder.mBarcodeFormat = BF_INDUSTRIAL_25;
        for (int row = 0; row < 3; ++row) {
            decoder.mScanRows.push_back(MakeRowDecoderFromWidths(&decoder, widths, false));
        }
        // Neither of the expected results, so the test also fails if nothing is written.
        int regular = -1;
        decoder.MeasureWidthSamples(false, false, &regular);
        EXPECT_EQ(regular, c.regular) << c.spaces[1];
    }
}

TEST(NoisyRows, SpecksAreClosedInTheWholeImage) {
    testing::Look look = Large();
    look.modulePixels = 8;
    PreparedZone prepared({"20", "Hello, World 42", {}}, BF_CODE_128, look);
    std::mt19937 random(2);
    std::uniform_int_distribution<int> column(0, prepared.picture.image.cols - 1);
    for (int y = 0; y < prepared.picture.image.rows; ++y) {
        // The same column may be drawn twice, so a line gets up to 40 white specks; those on bars
        // break up elements.
        for (int i = 0; i < 40; ++i) prepared.picture.image.at<uint8_t>(y, column(random)) = 255;
    }
    prepared.SetUp(BF_CODE_128);
    LVXOnedDecoderBase& decoder = *prepared.decoder;
    decoder.BuildScanRowDecoders(false, 0);
    // Without noise to begin with, the checks after the cleaning would prove nothing.
    ASSERT_TRUE(AreScanRowsNoisy(decoder));
    EXPECT_TRUE(ArePlannedRowsNoisy(decoder, 0));
    CleanRowsByMorphology(decoder, false, 0);
    EXPECT_FALSE(AreScanRowsNoisy(decoder));
    EXPECT_EQ(decoder.mSource.image->GetRows(), prepared.picture.image.rows);
    EXPECT_EQ(decoder.mScanRows.size(), decoder.mPlannedRows.size());

    // Without time the image stays whole, and no rows of a part of it are left.
    const auto source = MakeOVRefOfObject<OVSourceImageObject>(prepared.zone->binary, 0);
    source->RequestStop(EC_TIMEOUT);
    DecodeHints hints;
    hints.contourImage = MakeOVRefOfObject<OVContourImg>(0, source.get(), 1);
    decoder.mHints = &hints;
    CleanRowsByMorphology(decoder, false, 0);
    EXPECT_EQ(decoder.mSource.image->GetRows(), prepared.picture.image.rows);
    EXPECT_TRUE(decoder.mScanRows.empty());

    int smoothed[5];
    const int counts[5] = {0, 0, 4, 0, 0};
    SmoothCountProfile(counts, smoothed, 5, 1, 0.5f);
    // The single count of 4 keeps its height and gives the places next to it half of that, 4 * 0.5
    // = 2.
    EXPECT_EQ(std::vector<int>(smoothed, smoothed + 5), (std::vector<int>{0, 2, 4, 2, 0}));
}

// Rows whose start pattern is covered take their start from the others.
TEST(RowEdges, DamagedRowsFollowTheirNeighbours) {
    for (bool reversed : {false, true}) {
        PreparedZone prepared({"13", "590123412345", {"--guarddescent=0"}}, BF_EAN_13, Large());
        cv::Mat& image = prepared.picture.image;
        const cv::Point2f corner = prepared.picture.corners[reversed ? 1 : 0];
        // The 3 modules of the guard are 12 pixels wide, so 14 pixels from the corner inwards
        // cover it whole.
        const int inner = static_cast<int>(corner.x) + (reversed ? -14 : 14);
        // Paper over the guard, with a scratch in the quiet zone beside it.
        const int top = image.rows / 2 - 30;
        // The rectangle needs its left edge: the corner itself, or 14 pixels before it when
        // reversed.
        image(cv::Rect(std::min<int>(inner, corner.x), top, 14, 60)).setTo(235);
        // On both sides 12 pixels of paper lie between the scratch and the corner.
        image(cv::Rect(static_cast<int>(corner.x) + (reversed ? 12 : -14), top, 2, 60)).setTo(20);
        prepared.SetUp(BF_EAN_13);
        prepared.decoder->PrepareScanRows(reversed, false);
        prepared.decoder->UpdateAverageRowSpan(reversed);
        int rows = 0;
        for (const OVRef<LVXOnedRowDecoder>& row : prepared.decoder->mScanRows) {
            const double y = row->mRowNumber;
            if (y <= prepared.picture.corners[0].y + 1 || y >= prepared.picture.corners[2].y - 1) continue;
            EXPECT_NEAR(row->mStartPoint.x, corner.x, 5) << "row " << y << (reversed ? ", reversed" : "");
            ++rows;
        }
        // Otherwise the loop could pass without having checked a single row.
        EXPECT_GT(rows, 10);
        // An EAN-13 symbol has 95 modules, at 4 pixels each 380.
        EXPECT_NEAR(prepared.decoder->mScanLength, 95 * 4, 6);
    }
}

TEST(NonstandardBarcode, RefusesSpecificationsThatDescribeNoCode) {
    struct Case {
        const char *format, *head, *tail, *subset;
        bool isAccepted;
    };
    // Names are matched whatever their case. Refused are four digits for Code 128, a
    // two-dimensional format, an empty head, a letter or a 0 among the digits, a head of 17 digits
    // and a negative tail.
    for (const Case& c : std::vector<Case>{
             {"bf_code_39", "2112", "", "", true},
             {"BF_CODE_128", "211232", "2331112", "C", true},
             {"BF_CODE_128", "2112", "", "", false},
             {"BF_QR_CODE", "2112", "", "", false},
             {"BF_CODE_39", "", "", "", false},
             {"BF_CODE_39", "21a2", "", "", false},
             {"BF_CODE_39", "0111", "", "", false},
             {"BF_CODE_39", "21121121121121121", "", "", false},
             {"BF_CODE_39", "2112", "-1", "", false},
         }) {
        LVX_BarcodeFormatSpecification specification;
        specification.SetBarcodeFormatIds(BF_NONSTANDARD_BARCODE);
        specification.standardFormat = c.format;
        specification.headModuleRatio = c.head;
        specification.tailModuleRatio = c.tail;
        specification.code128Subset = c.subset;
        const std::vector<LVX_BarcodeFormatSpecification*> specifications{&specification};
        LVXOnedDecoderBase decoder;
        decoder.mFormatSpecifications = &specifications;
        EXPECT_EQ(decoder.SetupNonstandardBarcode(), c.isAccepted) << c.format << " " << c.head << " " << c.tail;
        EXPECT_EQ(decoder.mHasCustomPatterns, c.isAccepted);
    }
}

TEST(NonstandardBarcode, DeviationIsTakenFromWideElements) {
    LVXOnedDecoderBase decoder;
    decoder.mBarcodeFormat = BF_CODE_128;
    decoder.mScanRows = {MakeRowDecoderFromWidths(&decoder, {7, 2, 7, 1, 1}, false)};
    // Nothing was measured for this row, so the samples are filled in by hand.
    for (auto& group : decoder.mWidths.samples) group[0] = 4;
    decoder.mOwnPatterns.moduleDeviation = 1;
    ASSERT_TRUE(decoder.ApplyModuleDeviation());
    const std::vector<SegmentInfo>& elements = decoder.mScanRows[0]->mElements;
    // Each 7 shrinks by 2, while the narrow elements keep their widths.
    EXPECT_EQ(elements[0].length, 5);
    EXPECT_EQ(elements[1].length, 2);
    EXPECT_EQ(elements[1].startX, 5);
    // This element began at 7 + 2 + 7 = 16; the two wide ones before it gave up 2 each, and the
    // starts moved along.
    EXPECT_EQ(elements[3].startX, 16 - 4);
    EXPECT_EQ(elements[0].finerLength, 3571);

    // Even the largest deviation must leave widths of 4 as they are.
    decoder.mOwnPatterns.moduleDeviation = INT_MAX;
    decoder.mScanRows = {MakeRowDecoderFromWidths(&decoder, {4, 4, 4}, false)};
    decoder.ApplyModuleDeviation();
    EXPECT_EQ(decoder.mScanRows[0]->mElements[0].length, 4);
}

}  // namespace
}  // namespace orvane::lvx
