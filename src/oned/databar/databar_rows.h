#pragma once

#include <utility>
#include <vector>

#include "oned/oned_decoder_base.h"

// What the decoders of GS1 DataBar have in common.
namespace orvane::lvx {

// Rows on which the left finder, the right one or both (direction 1, 2, -1) stand.
int CollectFinderRows(LVXOnedDecoderBase& decoder, std::vector<int>& startRows, std::vector<int>& stopRows,
                      int direction);

// A unit that the row has for the position: the character beside a finder, not the finder itself; -1 = none.
int GetReadCharacter(const LVXOnedRowDecoder& row, int tag);

// What is known of a code in several printed rows that couldn't be read.
bool AssembleStackedSegments(LVXOnedDecoderBase& decoder, const std::vector<LVXOnedDecoderBase::Rows>& rows,
                             const std::vector<std::vector<int>>& sequences, bool reverse);

// One line of a code, or of one printed row of it, whose elements are given.
class DataBarLine {
public:
    DataBarLine(LVXOnedDecoderBase& decoder, const OnedScanLine& line);

    bool FindFinders();  // false unless both are there
    const OnedUnit& GetLeft() const { return mDecoder.mUnits[mRow->mStartUnit]; }
    const OnedUnit& GetRight() const { return mDecoder.mUnits[mRow->mStopUnit]; }
    int GetLastElement() const { return static_cast<int>(mRow->mElements.size()) - 1; }
    int ColourOf(int element) const { return mRow->mElements[element].colour; }

    // Reads the segment of the symbol that begins there; index of the new unit, -1 when the elements are none.
    int ReadSegment(int firstElement, int elementCount, bool isForward, int segment);
    // The text of the decoder's unit sequence; null when it has none.
    OVRef<matrixcore::Result> ReadText(OnedScanRange& range);

private:
    OnedMatchOptions MakeOptions() const;

    LVXOnedDecoderBase& mDecoder;
    const OnedRowMeasure mMeasure;
    int mLength;
    OVRef<LVXOnedRowDecoder> mRow;
};

}  // namespace orvane::lvx
