/*
 * Keeps scores in a ring, found by line and kind of edge. When it is full the oldest entry is
 * overwritten, so pointers from Find shouldn't be held across Keep.
 */
#include "main/lvx_barcodezoneformatdetection/classifiers/datamatrix_line_scores.h"

namespace orvane::lvx {

const DataMatrixLineScore* DataMatrixLineScores::Find(const OV_LineSegment& line, bool isTiming) const {
    for (const Entry& entry : mEntries) {
        if (entry.line == line && entry.isUsed && entry.isTiming == isTiming) return &entry.score;
    }
    return nullptr;
}

void DataMatrixLineScores::Keep(const OV_LineSegment& line, bool isTiming, const DataMatrixLineScore& score) {
    mEntries[mNext] = {line, true, isTiming, score};
    mNext = (mNext + 1) % mEntries.size();
}

}  // namespace orvane::lvx
