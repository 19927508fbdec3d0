/*
 * Reads a linear barcode from the element widths of one scan line. DecodeByScanLine prepares the
 * decoder for the format, has a LineSequence find the start, the stop and the characters between
 * them, and turns the resulting unit sequence into text and a result. Units live in the decoder's
 * mUnits and are passed around by index. CollectScanLineUnits takes the same path but ends once
 * the sequence is found, while WidthsToBitMatrix stands apart and draws module counts as a matrix
 * one row high.
 */
#include <algorithm>
#include <cstdlib>
#include <numeric>

#include "oned/characters/fragment_context.h"
#include "oned/characters/unit_list.h"
#include "oned/oned_decoder_base.h"
#include "oned/results/result_assembly.h"
#include "oned/rows/edge_view.h"
#include "platform/imaging/ink.h"
#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

using Elements = LVXOnedDecoderBase::Elements;

constexpr int kGuardElements = 5;

// Digits of a half; -1 = any number of characters.
int CountExpected(uint64_t format) {
    // EAN-13 counts 6 for the left half too, because its first digit lies in that half's parity
    // pattern and has no elements.
    return format == BF_EAN_8 ? 4 : format & (BF_EAN_13 | BF_UPC_A | BF_UPC_E) ? 6 : -1;
}

// Finds the unit sequence of one code on one line.
class LineSequence {
public:
    // Prepare must have succeeded first, since the fragment decoder is dereferenced here. Parts of
    // the line are held by reference, so it has to outlive this object.
    LineSequence(LVXOnedDecoderBase& decoder, const OnedScanLine& line, bool hasInkSpread)
        : mDecoder(decoder),
          mFragment(*decoder.mFragmentDecoder),
          mElements(line.elements),
          mMeasure(line.measure),
          mHasInkSpread(hasInkSpread),
          mRow(MakeRowDecoderAlongSegment(&decoder, line.length - 1, line.elements)) {}

    // True when one of the pairs of start and stop patterns encloses a whole code.
    bool Find(OnedScanRange& range) {
        const std::vector<std::pair<int, int>> pairs = FindEnds();
        for (size_t i = 0; i < pairs.size(); ++i) {
            // FindEnds has already put the first pair into the row, so just the later ones are
            // swapped in.
            if (i > 0) TakeEnds(pairs[i]);
            if (Read(pairs[i], range)) return true;
        }
        return false;
    }

    LVXOnedRowDecoder& GetRow() { return *mRow; }

private:
    const OnedUnit& UnitAt(int index) const { return mDecoder.mUnits[index]; }

    std::vector<std::pair<int, int>> FindEnds() {
        std::vector<std::pair<int, int>> pairs;
        if (mDecoder.mBarcodeFormat & (BF_EAN_13 | BF_UPC_E)) {
            // Guards can pair up in several ways, and Find tries the pairs in turn. The other
            // formats get a single pair from DecodeRow, and Read turns it down if either index is
            // negative.
            mRow->PairEanUpcGuards(&mFragment, pairs);
            if (!pairs.empty()) TakeEnds(pairs.front());
            return pairs;
        }
        mRow->DecodeRow({.measure = mMeasure});
        pairs.emplace_back(mRow->mStartUnit, mRow->mStopUnit);
        return pairs;
    }

    void TakeEnds(const std::pair<int, int>& ends) {
        // Starts the list afresh as one gap over the whole span, so that the ends of the pair
        // tried before don't stay in it.
        mRow->mUnitList.assign(1, AddGap(mDecoder, mRow->mSpanFirst, mRow->mSpanLast));
        mRow->mStartUnit = ends.first;
        mRow->mStopUnit = ends.second;
        for (int unit : {ends.first, ends.second}) mRow->InsertUnit(&mDecoder, unit);
    }

    bool Read(const std::pair<int, int>& ends, OnedScanRange& range) {
        if (ends.first < 0 || ends.second < 0) return false;
        const int startLast = UnitAt(ends.first).mLastElement, stopFirst = UnitAt(ends.second).mFirstElement;
        range.first = UnitAt(ends.first).mFirstElement;
        range.last = UnitAt(ends.second).mLastElement;
        const int count = static_cast<int>(mElements.size());
        // Of 100 elements, the start may begin no later than element 25 and the stop must end at
        // 75 or beyond, with at least two elements between them. The range is already written by
        // now, so after a failure it can hold the values of a rejected pair.
        if (range.first > count / 4 || range.last < 3 * count / 4 || startLast + 1 >= stopFirst - 1) return false;

        const LVXOnedRowDecoder& firstRow = *mDecoder.mScanRows.front();
        mDecoder.MeasureScanLengthBetween(firstRow.mStartPoint.x, firstRow.mEndPoint.x);
        ContinousOnedUnit run;
        if (!ReadCharacters(startLast + 1, stopFirst - 1, run)) return false;
        // The characters have to run right up to the stop: if it begins at element 56, the last
        // one must end at 55. This is checked before the ends are added, while back() is still the
        // last character.
        if (run.mUnitIndices.empty() || UnitAt(run.mUnitIndices.back()).mLastElement != stopFirst - 1) return false;
        std::vector<int>& units = run.mUnitIndices;
        units.insert(units.begin(), ends.first);
        units.push_back(ends.second);
        return mDecoder.TakeUnitsOfLine(units) && mDecoder.IsSequenceComplete();
    }

    OnedMatchOptions MakeOptions() {
        OnedMatchOptions options;
        options.format = mDecoder.mBarcodeFormat;
        options.narrowWidth = mMeasure.moduleUnit;
        options.wideWidth = 3 * mMeasure.moduleUnit;
        options.tolerateOne = mMeasure.tolerateOne;
        options.edgesReversed = mMeasure.edgesReversed;
        // An empty list, not a null pointer, marks a line without edges. Ink spread is measured
        // for such lines alone.
        if (!mMeasure.edges->empty()) {
            options.edgeMode = true;
            options.moduleWidth = mMeasure.moduleUnit;
        } else if (mHasInkSpread) {
            options.relStartSpread = options.relStopSpread = static_cast<int>(mDecoder.MeasureInkSpread());
        }
        return options;
    }

    bool ReadCharacters(int first, int last, ContinousOnedUnit& run) {
        OnedMatchOptions options = MakeOptions();
        OnedFragmentContext context = MakeFragmentContext(*mRow, mDecoder.mFragmentParams[0], options);
        context.edges = mMeasure.edges;
        const int expected = CountExpected(mDecoder.mBarcodeFormat);
        mFragment.BuildPatternList(context, mMeasure.edgesReversed, first, last, run, 1, expected, true);
        if (!(mDecoder.mBarcodeFormat & kEanUpcAFormats)) return true;

        if (static_cast<int>(run.mUnitIndices.size()) != expected) return false;
        // In an EAN-13 without margins the start takes elements 0 to 2, the left half 3 to 26, the
        // guard 27 to 31 and the right half 32 to 55. The digit count is checked first because a
        // short left half would put the guard in the wrong place.
        const int guardFirst = UnitAt(run.mUnitIndices.back()).mLastElement + 1;
        const int guardLast = guardFirst + kGuardElements - 1;
        if (guardLast >= last || !AddMiddleGuard(context, guardFirst, run)) return false;
        context.params = &mDecoder.mFragmentParams[1];
        mFragment.BuildPatternList(context, mMeasure.edgesReversed, guardLast + 1, last, run, 1, expected, true);
        return true;
    }

    bool AddMiddleGuard(OnedFragmentContext& context, int first, ContinousOnedUnit& run) {
        static constexpr int kGuardModules[kGuardElements] = {1, 1, 1, 1, 1};
        constexpr int kGuardValue = 1000;  // no row of the digit table
        OnedMatchOptions& options = *context.options;
        const EdgeView edges(*mMeasure.edges, mMeasure.edgesReversed);
        int widths[kGuardElements], edgeWidths[kGuardElements];
        for (int i = 0; i < kGuardElements; ++i) {
            const SegmentInfo& element = mRow->mElements[first + i];
            // With a spread of 2, a space of 12 and a bar of 8 both count as 10, so the guard can
            // match five equal modules.
            const int spread = element.colour == kPaper ? -options.relStartSpread : options.relStopSpread;
            widths[i] = element.finerLength + spread;
            edgeWidths[i] = edges.TenthsOf(first + i, first + i);
        }
        options.moduleWidth = mMeasure.moduleUnit;
        OnedPattern pattern;
        pattern.mWidthTable = kGuardModules;
        pattern.mElementCount = kGuardElements;
        std::vector<OnedPattern> matches;
        const ElementWidths guard{widths, kGuardElements, edgeWidths};
        const bool isMatched =
            options.edgeMode ? LVXIFragmentDecoder::MatchPatternForward(context, guard, 0, pattern, matches, 1, false)
                             : LVXIFragmentDecoder::MatchPatternAt(context, guard, 0, pattern, matches, 1);
        if (!isMatched || matches.empty()) return false;
        // The right half is read with this same context, so it is matched without edge mode even
        // on a line that has edges.
        options.edgeMode = false;

        int index = -1;
        OnedUnit& unit = mDecoder.NewUnit(index);
        unit.mKind = OUK_MIDDLE_GUARD;
        unit.mFirstElement = first;
        unit.mLastElement = first + kGuardElements - 1;
        unit.mScore = matches.front().mScore;
        unit.mCandidates[0] = matches.front();
        unit.mCandidates[0].mSymbolValue = kGuardValue;
        unit.mCandidates[0].mFirstElement = unit.mFirstElement;
        unit.mCandidates[0].mLastElement = unit.mLastElement;
        run.mUnitIndices.push_back(index);
        return true;
    }

    LVXOnedDecoderBase& mDecoder;
    const LVXIFragmentDecoder& mFragment;
    const Elements& mElements;
    const OnedRowMeasure& mMeasure;
    const bool mHasInkSpread;  // to be measured and allowed for
    OVRef<LVXOnedRowDecoder> mRow;
};

bool Prepare(LVXOnedDecoderBase& decoder, const Elements& elements, uint64_t format) {
    // The format is set first because the later steps work for the current format. A false return
    // keeps the callers from building a LineSequence without a fragment decoder or elements.
    decoder.ReadAs(format);
    decoder.RefreshMinQuietZoneWidth();
    if (!decoder.GetFragmentDecoder(false) || elements.empty()) return false;
    decoder.FillFragmentParams();
    return true;
}

// As parts of the line; a reversed line counts from its last element.
void SetGuardRangesOfLine(const LVXOnedDecoderBase& decoder, const OnedScanLine& line, matrixcore::Result& result) {
    const Elements& elements = line.elements;
    const int last = static_cast<int>(elements.size()) - 1;
    const auto elementAt = [&](int i) -> const SegmentInfo& {
        return elements[std::clamp(line.measure.edgesReversed ? last - i : i, 0, last)];
    };
    const auto fineEnd = [&](int i) { return static_cast<float>(elementAt(i).finerStart + elementAt(i).finerLength); };
    const float total = fineEnd(last);
    if (total <= 0) return;
    const auto set = [&](const OnedUnit& unit, int place) {
        // Slots 0 and 1 belong to the start, 2 and 3 to the middle guard, 4 and 5 to the stop. In
        // a 95-module EAN-13 without margins the start guard ends at 3/95, about 0.03. Without a
        // middle guard unit its two slots stay untouched.
        result.patternRanges[2 * place] = elementAt(unit.mFirstElement).finerStart / total;
        result.patternRanges[2 * place + 1] = fineEnd(unit.mLastElement) / total;
    };
    set(decoder.mUnits[decoder.mUnitSequence.front()], 0);
    for (int unit : decoder.mUnitSequence) {
        if (decoder.mUnits[unit].mKind == OUK_MIDDLE_GUARD) set(decoder.mUnits[unit], 1);
    }
    set(decoder.mUnits[decoder.mUnitSequence.back()], 2);
}

}  // namespace

void LVXOnedDecoderBase::DecodeByScanLine(OVRef<matrixcore::Result>& out, const OnedScanLine& line, uint64_t format,
                                          OnedScanRange& range) {
    out.Reset();
    if (!Prepare(*this, line.elements, format)) return;
    mFragmentDecoder->ScoreStartStopWidths(line.elements, range, format);
    // Ink spread is allowed for when mUseAltImage is set and the line has no edges;
    // CollectScanLineUnits asks for it whatever that flag says.
    LineSequence sequence(*this, line, mUseAltImage);
    if (!sequence.Find(range)) return;

    SequenceText text;
    const Edges& edges = *line.measure.edges;
    if (!ReadSequence(*this, edges, sequence.GetRow().mElements, !edges.empty() && format == BF_CODE_128, text)) return;
    out = MakeScanLineResult(*this, text, line.length, range);
    if (text.format & kEanUpcFormats) SetGuardRangesOfLine(*this, line, *out);
}

bool LVXOnedDecoderBase::CollectScanLineUnits(const Elements& elements, int lineLength, uint64_t format,
                                              bool edgesReversed, int moduleUnit) {
    if (!Prepare(*this, elements, format)) return false;
    OnedScanRange range;
    const OnedScanLine line{elements, lineLength, {.edgesReversed = edgesReversed, .moduleUnit = moduleUnit}};
    return LineSequence(*this, line, true).Find(range);
}

OVRef<matrixcore::BitMatrix> LVXOnedDecoderBase::WidthsToBitMatrix(const std::vector<int>& moduleCounts) {
    const bool hasBarsOnly = mBarcodeFormat == BF_INDUSTRIAL_25;  // a space of one module stands between them
    // Bars of 3, 1 and 3 modules need two spaces between them, which makes 7 + 2 = 9 modules.
    // Without the check an empty list would give -1.
    const int spaces = hasBarsOnly && !moduleCounts.empty() ? static_cast<int>(moduleCounts.size()) - 1 : 0;
    const int width = std::accumulate(moduleCounts.begin(), moduleCounts.end(), spaces);
    auto matrix = MakeOVRefOfObject<matrixcore::BitMatrix>(static_cast<uint64_t>(std::max(width, 0)), uint64_t(1));
    bool isBar = hasBarsOnly || !(mBarcodeFormat & BF_GS1_DATABAR);
    uint64_t x = 0;
    for (int count : moduleCounts) {
        for (int i = 0; i < count; ++i, ++x) {
            if (isBar) matrix->set(x, 0);
        }
        if (hasBarsOnly) {
            // Steps over the unset module between two bars. After the last bar x passes the width,
            // but nothing more is set.
            ++x;
        } else {
            isBar = !isBar;
        }
    }
    return matrix;
}

}  // namespace orvane::lvx
