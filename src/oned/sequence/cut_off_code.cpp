#include "oned/sequence/cut_off_code.h"

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <vector>

#include "oned/characters/linear_formats.h"
#include "oned/oned_decoder_base.h"
#include "oned/rows/picture_end.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

using Elements = std::vector<SegmentInfo>;

// Elements from one character to the next, of ITF from one pair to the next. 0 = the ends don't look like characters.
int PitchOf(uint64_t format) {
    constexpr uint64_t kEndingLikeCharacters = BF_MATRIX_25 | BF_MSI_CODE | BF_INDUSTRIAL_25 | BF_ITF;
    return format & kEndingLikeCharacters ? EntryOf(format).characterElements : 0;
}

// The bar that begins next to a place on the row; -1 when the row has no bar.
int FindBarAt(const Elements& elements, int place) {
    int nearest = -1;
    for (int i = 0; i < static_cast<int>(elements.size()); ++i) {
        if (elements[i].colour == kPaper) continue;
        if (nearest >= 0 &&
            std::abs(elements[i].finerStart - place) >= std::abs(elements[nearest].finerStart - place)) {
            continue;
        }
        nearest = i;
    }
    return nearest;
}

// Elements that an end pattern covers. Industrial 2 of 5 lists its bars alone.
int CountElements(const OnedUnit& end, uint64_t format) {
    const int listed = end.mCandidates[0].mElementCount;
    return format == BF_INDUSTRIAL_25 ? 2 * listed - 1 : listed;
}

struct SpaceWidths {
    int narrowest = INT_MAX, widest = 0;
};

SpaceWidths MeasureSpaces(const Elements& elements, int firstBar, int lastBar) {
    SpaceWidths widths;
    for (int i = firstBar + 1; i < lastBar; i += 2) {
        widths.narrowest = std::min(widths.narrowest, elements[i].length);
        widths.widest = std::max(widths.widest, elements[i].length);
    }
    return widths;
}

// One end of the symbol, as the rows show it.
class SymbolEnd {
public:
    SymbolEnd(int outward, bool hasPicture) : mOutward(outward), mHasPicture(hasPicture) {}

    // `outerBar` is the last one of the end pattern; the row may end before it.
    void Add(const Elements& elements, int outerBar, const SpaceWidths& spaces) {
        ++mRows;
        const auto isOnRow = [&](int i) { return i >= 0 && i < static_cast<int>(elements.size()); };
        const auto isPaper = [&](int i) { return elements[i].length >= kLeastPaper * spaces.widest; };
        if (!isOnRow(outerBar)) {
            ++mRowsWithoutPattern;
            return;
        }
        mOuterBars.push_back(elements[outerBar].length);
        const int beside = outerBar + mOutward, nextBar = beside + mOutward, behindNextBar = nextBar + mOutward;
        if (!isOnRow(nextBar)) {
            const bool isFree = isOnRow(beside) && isPaper(beside) &&
                                elements[beside].length >= kLeastPaperAtPictureEnd * spaces.narrowest;
            mRowsWithoutPaper += !isFree;
            return;
        }
        if (isPaper(beside)) return;
        // A single bar with paper behind it is a rule or a frame, unless it stands as close as those of the code. At
        // the end of a picture it may be all that is left of a character.
        const bool isSingle = isOnRow(behindNextBar) ? isPaper(behindNextBar) : !mHasPicture;
        if (!isSingle || elements[beside].length <= kWidestNarrowSpace * spaces.narrowest) ++mRowsWithBars;
    }

    bool GoesOn(bool mayRunOutOfPicture) const {
        constexpr int kShare = 4;     // an oblique border leaves few rows that go on
        if (mRows == 0) return true;  // nothing shows that the characters belong together
        const int rowsThatGoOn = std::max(mRowsWithBars, mayRunOutOfPicture ? mRowsWithoutPaper : 0);
        return kShare * rowsThatGoOn > mRows || 2 * (mRowsWithoutPattern + mRowsWithBars) >= mRows || IsRagged();
    }

private:
    static constexpr float kLeastPaper = 1.2f;  // of the widest space inside
    // Of the narrowest one:
    static constexpr float kLeastPaperAtPictureEnd = 2.5f;
    static constexpr float kWidestNarrowSpace = 1.5f;

    // A tear cuts every row at another place, and now and then leaves what passes for the last bar of a pattern.
    bool IsRagged() const {
        constexpr size_t kFewestRows = 3;
        constexpr int kPixelsOfEdges = 2;
        constexpr float kLargestSpread = 0.25f;
        if (mOuterBars.size() < kFewestRows) return false;
        std::vector<int> widths = mOuterBars;
        std::sort(widths.begin(), widths.end());
        const size_t outliers = widths.size() / 5;
        const int narrow = widths[outliers], wide = widths[widths.size() - 1 - outliers];
        return wide - narrow > std::max<float>(kPixelsOfEdges, kLargestSpread * wide);
    }

    const int mOutward;
    const bool mHasPicture;  // other rows end anywhere
    int mRows = 0, mRowsWithBars = 0, mRowsWithoutPaper = 0, mRowsWithoutPattern = 0;
    std::vector<int> mOuterBars;
};

}  // namespace

bool IsPartOfLongerCode(const LVXOnedDecoderBase& decoder) {
    const uint64_t format = decoder.mBarcodeFormat;
    const std::vector<int>& sequence = decoder.mUnitSequence;
    const int pitch = PitchOf(format), characters = static_cast<int>(sequence.size()) - 2;
    if (pitch == 0 || characters < 1 || decoder.mNoStartStop) return false;
    const int count = (format == BF_ITF ? characters / 2 : characters) * pitch;
    const OnedUnit &start = decoder.mUnits[sequence.front()], &stop = decoder.mUnits[sequence.back()];
    const int startElements = (CountElements(start, format) + 1) / 2 * 2;  // with the space behind the last bar

    const bool hasPicture = static_cast<bool>(decoder.mSource.image);
    SymbolEnd before(-1, hasPicture), behind(1, hasPicture);
    for (const OVRef<LVXOnedRowDecoder>& row : decoder.mScanRows) {
        const Elements& elements = row->mElements;
        const int first = FindBarAt(elements, decoder.mUnits[sequence[1]].mFirstElement);
        const int last = FindBarAt(elements, stop.mFirstElement);
        if (first < 0 || last - first != count) continue;
        const SpaceWidths spaces = MeasureSpaces(elements, first, last);
        before.Add(elements, first - startElements, spaces);
        behind.Add(elements, last + CountElements(stop, format) - 1, spaces);
    }
    const bool mayRunOutOfPicture = hasPicture && decoder.mSource.area && RunsOutOfPicture(*decoder.mSource.area);
    return before.GoesOn(mayRunOutOfPicture) || behind.GoesOn(mayRunOutOfPicture);
}

}  // namespace orvane::lvx
