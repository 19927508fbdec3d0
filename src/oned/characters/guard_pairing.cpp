/*
 * Looks for the start guards and the end guards of an EAN or UPC-E symbol on one row separately,
 * then joins those that lie the right number of elements apart. Guards are passed around as
 * indices into the decoder's mUnits, and the caller's list receives index pairs, the best sum of
 * scores first.
 */
#include <algorithm>

#include "oned/oned_decoder_base.h"
#include "oned/rows/oned_row_decoder.h"

namespace orvane::lvx {

void LVXOnedRowDecoder::PairEanUpcGuards(const LVXIFragmentDecoder* fragmentDecoder,
                                         std::vector<std::pair<int, int>>& pairs) {
    constexpr float kDivisor = 4;
    constexpr int kEanSpan = 58, kUpcESpan = 32;  // from a symbol's first to its last element
    constexpr int kReliableSum = 100;
    const int span = mDecoder->mBarcodeFormat == BF_EAN_13 ? kEanSpan : kUpcESpan;

    std::pair<int, int> startRegion, endRegion;
    fragmentDecoder->FindElementAtPosition(startRegion, mElements, mSpanFirst, mSpanLast, true, BF_EAN_13, kDivisor);
    fragmentDecoder->FindElementAtPosition(endRegion, mElements, mSpanFirst, mSpanLast, false, BF_EAN_13, kDivisor);
    // One negative bound in either region ends the search before its guards are looked for, and
    // leaves `pairs` as it was.
    if (std::min({startRegion.first, startRegion.second, endRegion.first, endRegion.second}) < 0) return;
    std::vector<int> starts, ends;
    fragmentDecoder->FindGuardUnits(mElements, mDecoder, startRegion.first, startRegion.second, starts, true);
    fragmentDecoder->FindGuardUnits(mElements, mDecoder, endRegion.first, endRegion.second, ends, false);

    struct Pair {
        int start, end, score;
    };
    std::vector<Pair> found;
    for (int start : starts) {
        for (int end : ends) {
            const OnedUnit &first = mDecoder->mUnits[start], &last = mDecoder->mUnits[end];
            // For EAN-13, a start guard that begins at element 1 fits only an end guard that
            // finishes at element 59.
            if (last.mLastElement - first.mFirstElement != span) continue;
            const int score = first.mScore + last.mScore;
            const bool fillsLine = first.mFirstElement == 0 || last.mLastElement == kUpcESpan;
            if (mDecoder->mUseAltImage && !fillsLine && score < kReliableSum) continue;
            found.push_back({start, end, score});
        }
    }
    // Equal sums keep the order of the loops, by start and then by end.
    std::stable_sort(found.begin(), found.end(), [](const Pair& a, const Pair& b) { return a.score > b.score; });
    for (const Pair& pair : found) pairs.emplace_back(pair.start, pair.end);
}

}  // namespace orvane::lvx
