/*
 * Checks the four corner points that a linear decoder reports for a code against the corners known
 * from the drawn picture. A fixture draws a symbol, runs one decoding pass over it and keeps the
 * decoder, so that a test can alter units, rows or flags and then ask for the corners. Some tests
 * want them close to the drawn outline, others want exactly the vertices of the zone's area. The
 * last test compares the sides of a DataBar before and after some of its rows are lengthened.
 */
#include "oned/results/result_corners.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "oned/oned_decoder.h"
#include "oned/results/databar_sides.h"
#include "testing/linear_zone.h"

namespace orvane::lvx {
namespace {

// A zone with a code whose rows are prepared, as after a pass.
class PassedZone {
public:
    PassedZone(const testing::SymbolRequest& request, uint64_t format, double degrees, int barHeight = 40) {
        // A fixed seed, so that each run of the tests draws the same picture.
        std::mt19937 random(1);
        testing::Look look;
        look.modulePixels = 4;
        look.degrees = degrees;
        picture = testing::MakePicture(testing::DrawSymbol(request, barHeight), look, random);
        zone = std::make_unique<testing::LinearZone>(picture);
        decoder = std::make_unique<LVXOnedDecoder>(&zone->area);
        hints.formats = format;
        decoder->mHints = &hints;
        decoder->mSource.image = zone->binary;
        decoder->mBarcodeFormat = format;
        decoder->GetFragmentDecoder(true);
        decoder->FillFragmentParams();
        decoder->Reset(false);
        decoder->DecodePass(false, false);
    }
    // The worst of the four corners counts, in pixels. Corner i is compared with drawn corner i,
    // so the right points in another order are far off as well.
    double GetLargestDistance(const OVQuadPoints& corners) const {
        double largest = 0;
        for (int i = 0; i < 4; ++i) {
            largest = std::max(largest, cv::norm(picture.corners[i] - cv::Point2f(corners[i].x, corners[i].y)));
        }
        return largest;
    }

    testing::SymbolPicture picture;
    std::unique_ptr<testing::LinearZone> zone;
    DecodeHints hints;
    // Declared last and so destroyed first: it holds a pointer to `hints` and was built on the
    // area of `zone`.
    std::unique_ptr<LVXOnedDecoder> decoder;
};

const testing::SymbolRequest kCode128{"20", "Hello, World 42", {}};

TEST(ResultCorners, OutlineIsTheSameByBothRoads) {
    for (bool refine : {false, true}) {
        for (double degrees : {0.0, 1.0}) {
            PassedZone passed(kCode128, BF_CODE_128, degrees);
            OVQuadPoints corners{};
            passed.decoder->LocateResultCorners(corners, 100, false, refine);
            // Refined, they end with the outermost rows that were read.
            EXPECT_LT(passed.GetLargestDistance(corners), refine ? 20 : 8) << refine << " " << degrees;
        }
    }
}

TEST(ResultCorners, UnreadableRowsDontMoveTheRefinedOutline) {
    PassedZone passed(kCode128, BF_CODE_128, 0);
    const LVXOnedDecoderBase::Rows& rows = passed.decoder->mRows;
    // No row supports the result any more, and below the first row also loses its end units. The
    // refined outline still has to stay within the tolerance of an intact code.
    for (const OVRef<LVXOnedRowDecoder>& row : rows) row->mSupporting = false;
    // One star is for the iterator, the other for the reference it points to, so `top` is the
    // decoder's own row and not a copy.
    LVXOnedRowDecoder& top = **std::min_element(
        rows.begin(), rows.end(), [](const auto& a, const auto& b) { return a->mRowNumber < b->mRowNumber; });
    top.mElements.resize(3);
    top.mStartUnit = top.mStopUnit = -1;
    top.mStopConfirmed = false;
    OVQuadPoints corners{};
    passed.decoder->LocateResultCorners(corners, 100, false, true);
    EXPECT_LT(passed.GetLargestDistance(corners), 20);
}

TEST(ResultCorners, OwnPatternsTakeTheCodeArea) {
    PassedZone passed(kCode128, BF_CODE_128, 0);
    passed.decoder->mHasCustomPatterns = true;
    OVQuadPoints corners{};
    passed.decoder->LocateResultCorners(corners, 100, true, false);
    EXPECT_EQ(corners, passed.zone->area.GetVertices());
}

// A start unit that begins late in the sequence: what lies before it isn't part of the code.
TEST(ResultCorners, UnreadEndsAreLeftOut) {
    PassedZone passed(kCode128, BF_CODE_128, 0);
    LVXOnedDecoder& decoder = *passed.decoder;
    OVQuadPoints whole{}, part{};
    decoder.LocateResultCorners(whole, 100, false, false);
    // In ten-thousandths of the width: 1500 is the 0.15 expected below. On a code 400 pixels wide
    // the two left corners move 60 pixels to the right.
    decoder.mUnits[decoder.mUnitSequence.front()].mFirstElement = 1500;
    decoder.LocateResultCorners(part, 100, false, false);
    const int width = whole[1].x - whole[0].x;
    EXPECT_NEAR(part[0].x - whole[0].x, 0.15 * width, 3);
    EXPECT_NEAR(part[3].x - whole[3].x, 0.15 * width, 3);
    // The stop unit wasn't touched, so the right side may not move at all.
    EXPECT_EQ(part[1].x, whole[1].x);
}

// GS1 DataBar rows are known by the finders at their ends.
TEST(ResultCorners, LinesSlideToTheEndsOfShortBars) {
    // In the third case the rows end with finder 5 while the sequence ends with 7. No row fits
    // then, and the corners have to be the vertices of the area; the tolerance isn't looked at.
    struct Case {
        double degrees;
        int lastFinder;  // of the rows; the sequence ends with 7
        double tolerance;
    };
    for (const Case& c : std::vector<Case>{{0, 7, 8}, {3, 7, 12}, {0, 5, 1}}) {
        PassedZone passed(kCode128, BF_CODE_128, c.degrees, 12);
        LVXOnedDecoder& decoder = *passed.decoder;
        // A Code 128 symbol serves as the DataBar: only the format and the finder values are
        // changed, after the pass has found its rows.
        decoder.mBarcodeFormat = BF_GS1_DATABAR_LIMITED;
        const auto setFinder = [&decoder](int unit, int value) {
            decoder.mUnits[unit].mCandidates[0].mAuxValue = value;
        };
        for (const OVRef<LVXOnedRowDecoder>& row : decoder.mRowsByPosition) {
            // A unit index below 0 means that the row has no such unit, and there is nothing to
            // mark.
            if (row->mStartUnit >= 0) setFinder(row->mStartUnit, 3);
            if (row->mStopUnit >= 0) setFinder(row->mStopUnit, c.lastFinder);
        }
        // Cut to three, the sequence has its last unit at index 2, which is where the closing
        // finder value has to go.
        decoder.mUnitSequence.resize(3);
        setFinder(decoder.mUnitSequence[0], 3);
        setFinder(decoder.mUnitSequence[2], 7);
        OVQuadPoints corners{};
        decoder.LocateCornersByProbeLines(corners, false, false);
        if (c.lastFinder != 7) {
            EXPECT_EQ(corners, passed.zone->area.GetVertices());
        } else {
            EXPECT_LT(passed.GetLargestDistance(corners), c.tolerance) << c.degrees;
        }
    }
}

TEST(ResultCorners, RowsThatRunOnIntoTheNextCodeDontMoveTheSidesOfADataBar) {
    constexpr int kGuards = 2, kNextCode = 100;
    PassedZone passed(kCode128, BF_CODE_128, 0);
    LVXOnedDecoder& decoder = *passed.decoder;
    decoder.mBarcodeFormat = BF_GS1_DATABAR_LIMITED;
    // Only the list is copied: erasing takes no row from the decoder, but changes to a row are
    // seen by it.
    LVXOnedDecoderBase::Rows rows = decoder.mRowsByPosition;
    std::erase_if(rows, [](const auto& row) { return row->mStartUnit < 0 || row->mStopUnit < 0; });
    for (const OVRef<LVXOnedRowDecoder>& row : rows) {
        decoder.mUnits[row->mStartUnit].mFirstElement = kGuards;
        // Leaves two elements outside the units at each end. With 60 elements the stop unit ends
        // at 57.
        decoder.mUnits[row->mStopUnit].mLastElement = static_cast<int>(row->mElements.size()) - 1 - kGuards;
    }
    const int right = DataBarSides(decoder, rows).right.GetMidPoint().x;
    // Lengthens the last third of the rows, of nine those at 6, 7 and 8. The other two thirds have
    // to keep the side within a pixel.
    for (size_t i = rows.size() * 2 / 3; i < rows.size(); ++i) {
        for (SegmentInfo& element : rows[i]->mElements) element.endX += kNextCode;
    }
    EXPECT_NEAR(DataBarSides(decoder, rows).right.GetMidPoint().x, right, 1);
}

}  // namespace
}  // namespace orvane::lvx
