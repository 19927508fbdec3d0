/*
 * Reads a symbol of two printed rows, which it tells apart by the colour that the right finder
 * begins with. DecodePass scans, splits the rows, reads top and bottom one after the other and
 * joins their unit sequences into one, from which the result is made. The row groups and sequences
 * stay in the decoder, so that AssembleSegments can record what is known of the symbol.
 */
#include <algorithm>
#include <utility>

#include "oned/databar/databar_rows.h"
#include "oned/oned_decoder.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {

LVXDataBarStackedDecoder::LVXDataBarStackedDecoder(ScanSource source, const LinearRequest& request)
    : LVXDatabarDecoder(std::move(source), request) {
    mScanWindowStart = 3600;
    mScanWindowEnd = 6800;
}

// The finder of the top row begins with a space, that of the bottom row with a bar. Longer rows are of other codes.
void LVXDataBarStackedDecoder::SplitRowsByFinderColour() {
    constexpr size_t kMostElements = 35;
    // Two lists exist from the start, so both can be indexed even if one gets no rows.
    mRowGroups.assign(2, {});
    for (const OVRef<LVXOnedRowDecoder>& row : mScanRows) {
        if (row->mElements.size() > kMostElements || row->mStopUnit < 0) continue;
        const bool isTop = row->mElements[mUnits[row->mStopUnit].mFirstElement].colour == kPaper;
        mRowGroups[isTop ? 0 : 1].push_back(row);
    }
}

OVRef<matrixcore::Result> LVXDataBarStackedDecoder::DecodePass(bool reverse, bool keepRows) {
    constexpr SymbolSize kFullHeight = {50, 40};
    PlanScanRows();
    PrepareScanRows(reverse, keepRows);
    SplitRowsByFinderColour();
    mRowSequences.clear();

    for (int i = 0; i < 2; ++i) {
        // Matches and pending ends of the top row must not influence the bottom row, so both are
        // cleared before each.
        std::fill_n(mMatchedEndUnits, 4, -1);
        for (SequenceEnd& end : mEnds) end.DropPending();
        TakeRows(mRowGroups[i]);
        const bool isRead = ReadRows(reverse, i + 1);
        // Kept before the check, so that even a row that failed leaves its sequence for
        // AssembleSegments.
        mRowSequences.push_back(mUnitSequence);
        if (!isRead) return {};
        SeedUnitSequence();
    }
    // The rows were read top first, and KeepRowsOfSymbol relies on that order in the joined
    // sequence.
    JoinRowSequences(mRowSequences);
    KeepRowsOfSymbol();
    return ReadResult(reverse, kFullHeight, BF_GS1_DATABAR_STACKED);
}

// Rows that show other finders belong to the component of a composite symbol, or to nothing. The corners aren't there.
void LVXDataBarStackedDecoder::KeepRowsOfSymbol() {
    constexpr int kTopFinder = 1, kBottomFinder = 4;  // in the sequence
    DropPlaces([this](const LVXOnedRowDecoder& row) {
        if (row.mStopUnit < 0) return true;
        const OnedUnit& finder = mUnits[row.mStopUnit];
        const bool isTop = row.mElements[finder.mFirstElement].colour == kPaper;
        // The finder that the joined sequence holds for this printed row. It must be complete by
        // now, with at least five units, since position 4 is looked up unchecked.
        const OnedUnit& voted = mUnits[mUnitSequence[isTop ? kTopFinder : kBottomFinder]];
        return finder.mCandidates[0].mAuxValue != voted.mCandidates[0].mAuxValue;
    });
}

bool LVXDataBarStackedDecoder::AssembleSegments(bool reverse) {
    return AssembleStackedSegments(*this, mRowGroups, mRowSequences, reverse);
}

OVRef<matrixcore::BitMatrix> LVXDataBarStackedDecoder::WidthsToBitMatrix(const std::vector<int>& moduleCounts) {
    constexpr size_t kRowElements = 21;
    constexpr uint64_t kRowModules = 46, kRows = 2;
    // Takes 42 widths, 21 for each row; any other number gives null.
    if (moduleCounts.size() != kRows * kRowElements) return {};
    auto matrix = MakeOVRefOfObject<matrixcore::BitMatrix>(kRowModules, kRows);
    uint64_t x = 0;
    for (size_t i = 0; i < moduleCounts.size(); ++i) {
        if (i == kRowElements) x = 0;
        // Modules beyond the 46 columns are left out, so a row that is too wide can't write
        // outside the matrix.
        for (int module = 0; module < moduleCounts[i] && x < kRowModules; ++module, ++x) {
            // The index runs on over both rows: the top row starts at 0 with a space, the bottom
            // row at 21, which is odd, with a bar.
            if (i % 2 == 1) matrix->set(x, i / kRowElements);
        }
    }
    return matrix;
}

}  // namespace orvane::lvx
