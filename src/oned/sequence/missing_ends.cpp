#include "oned/sequence/missing_ends.h"

#include <algorithm>
#include <string>
#include <vector>

#include "oned/characters/fragment_context.h"
#include "oned/oned_decoder_base.h"
#include "platform/imaging/ink.h"
#include "settings/format_specification.h"

namespace orvane::lvx {
namespace {

int AddCertainUnit(LVXOnedDecoderBase& decoder, int kind) {
    int index = -1;
    OnedUnit& unit = decoder.NewUnit(index);
    unit.mKind = kind;
    unit.mCandidates[0].mScore = 100;
    return index;
}

// The second character of a pair at an end of the rows, as the surest row shows it. An empty unit when none does.
OnedUnit FindPartnerAtEnd(LVXOnedDecoderBase& decoder, bool atStart) {
    constexpr int kPairElements = 10;
    OnedUnit surest;
    for (const OVRef<LVXOnedRowDecoder>& row : decoder.mRows) {
        if ((atStart ? row->mStartUnit : row->mStopUnit) < 0) continue;
        const int first = atStart ? row->mSpanFirst : row->mSpanLast - kPairElements + 1;
        OnedMatchOptions options = MakeCharacterOptions(*row);
        OnedFragmentContext context = MakeFragmentContext(*row, decoder.mFragmentParams[0], options);
        ContinousOnedUnit run;
        if (!decoder.mFragmentDecoder->BuildPatternList(context, false, first, first + kPairElements - 1, run, 1, 1,
                                                        false)) {
            continue;
        }
        const OnedUnit& partner = decoder.mUnits[run.mUnitIndices.back()];
        if (partner.mScore > surest.mScore) surest = partner;
    }
    return surest;
}

// Only the first characters of the outermost ITF pairs stand in for a start and a stop. Pairs that were read from the
// other end on are complete.
bool CompleteOuterPairs(LVXOnedDecoderBase& decoder) {
    std::vector<int>& sequence = decoder.mUnitSequence;
    for (const bool atStart : {false, true}) {
        const OnedUnit& outermost = decoder.mUnits[atStart ? sequence.front() : sequence.back()];
        if (!(outermost.mKind & (OUK_START | OUK_STOP))) continue;
        const OnedUnit partner = FindPartnerAtEnd(decoder, atStart);
        if (partner.mScore <= 0) return false;
        int index = -1;
        OnedUnit& unit = decoder.NewUnit(index);
        unit = partner;
        unit.mIndex = index;
        unit.mKind = OUK_CHARACTER;
        sequence.insert(atStart ? sequence.begin() + 1 : sequence.end(), index);
    }
    return true;
}

// Only the settings tell the set in which a Code 128 without a start begins.
bool FindStartRow(const LVXOnedDecoderBase& decoder, int& row) {
    constexpr int kFirstStartRow = 3;  // start A in the table of start patterns
    const LVX_BarcodeFormatSpecification* specification = decoder.GetFormatSpecification();
    if (!specification) return false;
    const std::string& subset = specification->code128Subset;
    if (subset.size() != 1 || subset[0] < 'A' || subset[0] > 'C') return false;
    row = kFirstStartRow + subset[0] - 'A';
    return true;
}

// The bars of Industrial 2 of 5 alone would also pass for digits in a Code 39, which has wide spaces.
bool HasThinSpaces(const LVXOnedDecoderBase& decoder) {
    constexpr float kLargestSpread = 1.3f;
    constexpr int kPixelsOfEdges = 1;
    int thinRows = 0;
    for (const OVRef<LVXOnedRowDecoder>& row : decoder.mRows) {
        std::vector<int> spaces;
        for (int i = row->mSpanFirst + 1; i < row->mSpanLast; ++i) {
            if (row->mElements[i].colour == kPaper) spaces.push_back(row->mElements[i].length);
        }
        if (spaces.empty()) continue;
        std::sort(spaces.begin(), spaces.end());
        const int usual = spaces[spaces.size() / 2], wide = spaces[spaces.size() * 9 / 10];
        thinRows += wide <= kLargestSpread * usual + kPixelsOfEdges;
    }
    return 2 * thinRows > static_cast<int>(decoder.mRows.size());
}

}  // namespace

bool AddMissingEnds(LVXOnedDecoderBase& decoder) {
    const uint64_t format = decoder.mBarcodeFormat;
    if (format == BF_INDUSTRIAL_25 && !HasThinSpaces(decoder)) return false;
    const int stop = AddCertainUnit(decoder, OUK_STOP), start = AddCertainUnit(decoder, OUK_START);
    if (format == BF_CODE_128 && !FindStartRow(decoder, decoder.mUnits[start].mCandidates[0].mSymbolValue)) {
        return false;
    }
    const int ends[] = {decoder.mUnitSequence.front(), decoder.mUnitSequence.back()};
    if (format == BF_ITF && !CompleteOuterPairs(decoder)) return false;
    for (int end : ends) decoder.mUnits[end].mKind = OUK_CHARACTER;
    decoder.mUnitSequence.push_back(stop);
    decoder.mUnitSequence.insert(decoder.mUnitSequence.begin(), start);
    return true;
}

}  // namespace orvane::lvx
