/*
 * Turns the scan lines of one linear symbol into a result, or into an empty reference as soon as a
 * stage fails. Each line is first trimmed to the code. The start and stop patterns are then
 * paired, the unit sequence is grown between them, the rows vote, and the text is read. All stages
 * work on the decoder's own state, such as mScanRows, mUnits, mEnds and mUnitSequence, so each
 * relies on what the one before left there.
 */
#include <algorithm>
#include <cstdlib>

#include "oned/characters/score_adjustment.h"
#include "oned/databar/databar_fragment_base.h"
#include "oned/oned_decoder.h"
#include "oned/results/result_assembly.h"
#include "oned/sequence/row_collection.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

bool ShowsWholeSymbol(const LVXOnedRowDecoder& row) {
    // Both end patterns must be there, and the span must run from the first element of the row to
    // the last.
    return row.mStartUnit > 0 && row.mStopUnit > 0 && row.mSpanFirst == 0 &&
           row.mSpanLast == static_cast<int>(row.mElements.size()) - 1;
}

// Finds the symbol on each line. False when a line shows neither of its ends.
bool FindSymbolOnLines(LVXOnedDecoder& decoder, bool reverse, bool& isAnyWhole) {
    for (const OVRef<LVXOnedRowDecoder>& row : decoder.mScanRows) {
        // A stop request leaves the remaining lines untrimmed and still returns true. DecodeRows
        // asks again after the vote.
        if (decoder.IsStopRequested()) break;
        // The end points are saved and put back, so that trimming cannot move them for later
        // steps.
        const OVPoint_<int> start = row->mStartPoint, end = row->mEndPoint;
        decoder.TrimToCode(*row, reverse);
        row->mStartPoint = start;
        row->mEndPoint = end;
        // One line without ends fails the pass, even when other lines found theirs.
        if (row->mStartUnit < 0 && row->mStopUnit < 0) return false;
        isAnyWhole = isAnyWhole || ShowsWholeSymbol(*row);
    }
    return true;
}

// A line that ends right beside a start or stop pattern was cut too short: there may be a whole symbol after all.
bool IsAnyLineCutShort(const LVXOnedDecoderBase& decoder) {
    constexpr int kQuietModules = 4;
    int64_t pixels = 0, modules = 0;
    std::vector<int> quietZones;
    for (const OVRef<LVXOnedRowDecoder>& row : decoder.mScanRows) {
        const auto measure = [&](int unit, bool atStart) {
            if (unit < 0) return;
            const OnedPattern& pattern = decoder.mUnits[unit].mCandidates[0];
            // Pixels and modules are summed over the end patterns of all lines, which gives one
            // mean module size for the test below.
            pixels += row->CountPixels(pattern.mFirstElement, pattern.mLastElement);
            for (int count : pattern.mValues) modules += count;
            const int last = static_cast<int>(row->mElements.size()) - 1;
            quietZones.push_back(atStart ? row->CountPixels(0, pattern.mFirstElement - 1)
                                         : row->CountPixels(pattern.mLastElement + 1, last));
        };
        measure(row->mStartUnit, true);
        measure(row->mStopUnit, false);
    }
    // Without any end pattern there is no module size, and the division below would be by zero.
    if (modules <= 0) return false;
    // The division drops the fraction: 95 pixels over 30 modules give 3, so a quiet zone below 12
    // pixels counts as cut short.
    const int64_t leastQuietZone = kQuietModules * (pixels / modules);
    return std::any_of(quietZones.begin(), quietZones.end(), [=](int width) { return width < leastQuietZone; });
}

// Rows of the decoder's own, across the zone that the lines belong to.
void AddRowsOfZone(LVXOnedDecoder& decoder, SequenceGrowth& growth, bool reverse) {
    constexpr int kLeastHeight = 20;
    constexpr float kLargeModule = 3.0f, kHeights[] = {0.125f, 0.875f, 0.5f};
    const LVX_CodeArea* area = decoder.mSource.area;
    if (!area || !decoder.mAltImagePtr) return;
    if (std::abs(area->GetVertices()[0].y - area->GetVertices()[3].y) <= kLeastHeight) return;
    // Large modules get rows at 1/8, 7/8 and then half of the height, others just the one at 1/8.
    const int rows = decoder.GetAverageWidthSample(-1) > kLargeModule ? 3 : 1;
    for (int i = 0; i < rows && !decoder.IsSequenceComplete() && !IsTimeUp(decoder.mHints); ++i) {
        decoder.AddLineAcrossZone(reverse, kHeights[i]);
        // Growing after each row lets the loop condition see a completed sequence and save the
        // remaining rows.
        growth.GrowWithNewestRow();
    }
}

void CompleteSequence(LVXOnedDecoder& decoder, bool reverse) {
    SequenceGrowth growth(decoder);
    growth.GrowFromEnds();
    if (decoder.IsSequenceComplete()) return;
    growth.GrowFromMiddleGuard();
    // If the middle guard has already completed the sequence, the loop in AddRowsOfZone ends
    // before it adds a row.
    AddRowsOfZone(decoder, growth, reverse);
    if (!decoder.IsSequenceComplete()) growth.GrowFromPendingEnds();
}

void RecordAttempt(const LVXOnedDecoderBase& decoder, OnedAttempt& attempt) {
    constexpr size_t kMostUpcEUnits = 9;
    int elements = 0;
    for (int unit : decoder.mUnitSequence) {
        if (decoder.mUnits[unit].mKind != OUK_GAP) elements += decoder.mUnits[unit].mCandidates[0].mElementCount;
    }
    // A UPC-E sequence of ten or more units counts as no elements, so that it cannot replace an
    // earlier attempt.
    if (decoder.mBarcodeFormat == BF_UPC_E && decoder.mUnitSequence.size() > kMostUpcEUnits) elements = 0;
    // On equal counts the earlier attempt keeps its format.
    if (attempt.bestElementCount >= elements) return;
    attempt.bestElementCount = elements;
    attempt.format = static_cast<uint32_t>(decoder.mBarcodeFormat);
}

// The zone's edges move onto the code. Without a zone the line is all there is.
LinearResultShape MakeShape(LVXOnedDecoderBase& decoder, const OVQuadPoints& corners, bool reverse) {
    LinearResultShape shape{ToResultPoints(corners),
                            {static_cast<int>(decoder.GetAverageWidthSample(0)), decoder.mScanLength, 1}};
    LVX_CodeArea* area = decoder.mSource.area;
    if (!area) return shape;
    // The vertices must be set before the edges are read, because width and height are the means
    // of opposite edges.
    area->SetVertices(corners);
    const OVQuadEdges& edges = area->GetEdges();
    shape.size.width = MathUtils::round(edges[0].GetRealLength() + edges[2].GetRealLength()) / 2;
    shape.size.height = MathUtils::round(edges[1].GetRealLength() + edges[3].GetRealLength()) / 2;
    shape.size.orientation = decoder.GetScanAngle(reverse);
    const uint64_t format = decoder.mBarcodeFormat;
    shape.size.moduleSize = MathUtils::round(format == BF_GS1_DATABAR_LIMITED
                                                 ? area->moduleSize
                                                 : decoder.GetAverageWidthSample(format == BF_INDUSTRIAL_25 ? 1 : 0));
    return shape;
}

// Omnidirectional codes have bars of 33 modules and more, truncated ones of 13.
bool IsTruncated(const OVQuadPoints& corners) {
    constexpr double kLength = 96, kLeastHeight = 25;  // modules
    // Multiplying crosswise avoids a division by a height of zero. A code 192 long and 45 high
    // gives 4800 > 4320 and is truncated; at a height of 50 both sides are 4800 and it is not.
    return kLeastHeight * corners[0].DistanceTo(corners[1]) > kLength * corners[0].DistanceTo(corners[3]);
}

}  // namespace

OVRef<matrixcore::Result> LVXOnedDecoder::DecodeRows(bool reverse, OnedAttempt* attempt) {
    constexpr size_t kEnoughLines = 3;
    bool isAnyWhole = false;
    if (!FindSymbolOnLines(*this, reverse, isAnyWhole)) return {};
    // With no whole line, a format other than GS1 DataBar goes on just when a narrow quiet zone
    // hints at a cut.
    if (!isAnyWhole && !(mBarcodeFormat & BF_GS1_DATABAR) && !IsAnyLineCutShort(*this)) return {};

    PairStartStopPatterns(-1);
    const bool hasBothEnds = mEnds[0].position.unit >= 0 && mEnds[3].position.unit >= 0;
    // A missing end is tolerated with exactly three lines.
    if (!hasBothEnds && mScanRows.size() != kEnoughLines) return {};
    CompleteSequence(*this, reverse);
    FinishRowCollection(mEnds[0].position, mEnds[3].position, reverse);
    // A single row has nobody to vote with and keeps its own candidates.
    if (mScanRows.size() > 1) VoteCandidatePatterns();
    if (IsStopRequested()) return {};
    // The attempt is recorded before the completeness test, so that an incomplete sequence still
    // leaves its format to the caller.
    if (attempt) RecordAttempt(*this, *attempt);
    if (!IsSequenceComplete()) return {};

    MeasureScanLengthByLines();
    SequenceText text;
    if (!IsUnitSequencePlausible() || !ReadSequence(*this, {}, {}, false, text)) return {};
    OVQuadPoints corners{};
    // Without a zone the corners stay zero, and the test for truncation is left out.
    if (mSource.area) {
        LocateResultCorners(corners, static_cast<int>(text.moduleCounts.size()), reverse, text.flag);
        if (text.format == BF_GS1_DATABAR_OMNIDIRECTIONAL && IsTruncated(corners)) {
            TakeFlatFormat(*this, BF_GS1_DATABAR_TRUNCATED, text);
        }
    }
    OVRef<matrixcore::Result> result = MakeLinearResult(*this, text, MakeShape(*this, corners, reverse));
    // The adjustment comes before setConfidence, which takes text.score as it stands then.
    AdjustPatternScore(*this, text.score, text.moduleCounts);
    result->setConfidence(text.score);
    result->setMirrored(reverse);
    SetGuardRanges(*this, *result);
    return result;
}

}  // namespace orvane::lvx
