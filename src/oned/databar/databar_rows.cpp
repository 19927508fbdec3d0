/*
 * Gives the DataBar decoders their shared steps: collecting rows by finder, recording a stacked
 * code that stayed unread, and reading a single line piece by piece. A DataBarLine has to find its
 * finders first, since its left and right units are looked up without a check. The units and the
 * unit sequence belong to the decoder and are shared with it, so the sequence must be in place
 * before the text is asked for.
 */
#include "oned/databar/databar_rows.h"

#include <algorithm>
#include <cstdlib>

#include "oned/characters/fragment_context.h"
#include "oned/databar/databar_segment_assembly.h"
#include "oned/results/result_assembly.h"

namespace orvane::lvx {

// Appends indices into the decoder's rows without clearing the lists. The result is the number of
// all rows looked at, not of those that matched.
int CollectFinderRows(LVXOnedDecoderBase& decoder, std::vector<int>& startRows, std::vector<int>& stopRows,
                      int direction) {
    constexpr int kForward = 1, kBackward = 2;
    const int count = static_cast<int>(decoder.mRows.size());
    for (int i = 0; i < count; ++i) {
        LVXOnedRowDecoder& row = *decoder.mRows[i];
        // Each test rules out just the opposite direction, so any value other than 1 and 2 means
        // both.
        if (direction != kBackward) row.DecodeRowsFrom(kForward);
        if (direction != kForward) row.DecodeRowsFrom(kBackward);
        if (row.mUnitList.empty()) continue;
        if (direction != kBackward && row.mStartUnit >= 0) startRows.push_back(i);
        if (direction != kForward && row.mStopUnit >= 0) stopRows.push_back(i);
    }
    return count;
}

int GetReadCharacter(const LVXOnedRowDecoder& row, int tag) {
    const int unit = row.mEndStates[tag];
    // All negative states come out as -1, so callers have one value to test for.
    return unit == row.mStartUnit || unit == row.mStopUnit ? -1 : std::max(unit, -1);
}

bool AssembleStackedSegments(LVXOnedDecoderBase& decoder, const std::vector<LVXOnedDecoderBase::Rows>& rows,
                             const std::vector<std::vector<int>>& sequences, bool reverse) {
    // A copy, because AssembleSegmentRows may change the groups it is given.
    std::vector<LVXOnedDecoderBase::Rows> groups = rows;
    // Also false when the groups score no better than what is recorded already; the records then
    // stay as they are.
    if (sequences.empty() || !decoder.AssembleSegmentRows(groups, false)) return false;
    CodeAreaGroupInfo& info = decoder.mGroupInfo;
    info.format = static_cast<int>(decoder.mBarcodeFormat);
    // There can be fewer sequences than groups when reading stopped at an earlier printed row.
    for (size_t i = 0; i < std::min(groups.size(), sequences.size()); ++i) {
        decoder.MeasureFinderElements(sequences[i], groups[i], info.rows[i]);
        if (reverse) MirrorSegmentRecords(info.rows[i]);
    }
    return true;
}

DataBarLine::DataBarLine(LVXOnedDecoderBase& decoder, const OnedScanLine& line)
    : mDecoder(decoder),
      mMeasure(line.measure),
      mLength(line.length),
      mRow(MakeRowDecoderAlongSegment(&decoder, line.length - 1, line.elements)) {}

bool DataBarLine::FindFinders() {
    mRow->DecodeRow({.measure = mMeasure});
    if (mRow->mStartUnit < 0 || mRow->mStopUnit < 0) return false;
    constexpr int kCharacterElements = 8;
    // Takes in up to eight elements on either side of the finders, cut off at the ends of the
    // line: a left finder at element 5 gives 0, one at 10 gives 2.
    const int first = std::max(GetLeft().mFirstElement - kCharacterElements, 0);
    const int last = std::min(GetRight().mLastElement + kCharacterElements, GetLastElement());
    mDecoder.MeasureScanLengthBetween(mRow->mElements[first].startX, mRow->mElements[last].endX);
    return true;
}

OnedMatchOptions DataBarLine::MakeOptions() const {
    OnedMatchOptions options;
    options.format = mDecoder.mBarcodeFormat;
    options.moduleWidth = mMeasure.moduleUnit;
    options.tolerateOne = mMeasure.tolerateOne;
    options.edgeMode = !mMeasure.edges->empty();
    options.edgesReversed = mMeasure.edgesReversed;
    return options;
}

int DataBarLine::ReadSegment(int firstElement, int elementCount, bool isForward, int segment) {
    const int lastElement = firstElement + elementCount - 1;
    if (firstElement < 0 || lastElement > GetLastElement()) return -1;
    // A copy, so the changed pattern length holds for this segment only.
    OnedFragmentParams params = mDecoder.mFragmentParams[0];
    params.elementsPerPattern = elementCount;
    OnedMatchOptions options = MakeOptions();
    OnedFragmentContext context = MakeFragmentContext(*mRow, params, options);
    ContinousOnedUnit run;
    run.mSegmentCase = segment;
    mDecoder.mFragmentDecoder->BuildPatternList(context, mMeasure.edgesReversed, firstElement, lastElement, run,
                                                isForward ? 1 : -1, -1, false);
    // Anything but exactly one unit counts as not read.
    return run.mUnitIndices.size() == 1 ? run.mUnitIndices.front() : -1;
}

// The range is written only when a text was read; it then goes from the first unit's first element
// to the last unit's last one.
OVRef<matrixcore::Result> DataBarLine::ReadText(OnedScanRange& range) {
    SequenceText text;
    if (!ReadSequence(mDecoder, *mMeasure.edges, mRow->mElements, false, text)) return {};
    range.first = mDecoder.mUnits[mDecoder.mUnitSequence.front()].mFirstElement;
    range.last = mDecoder.mUnits[mDecoder.mUnitSequence.back()].mLastElement;
    return MakeScanLineResult(mDecoder, text, mLength, range);
}

}  // namespace orvane::lvx
