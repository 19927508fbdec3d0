#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <map>

#include "oned/characters/fragment_context.h"
#include "oned/oned_decoder.h"
#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

constexpr int kMostRowScore = 200;  // both ends perfect

// One end of the symbol on a row. Where its pattern wasn't found the row's own end takes its place.
struct RowEnd {
    int score = 0;
    int element = 0;  // outermost
};

class RowScorer {
public:
    RowScorer(LVXOnedMultiFormatDecoder& decoder, uint64_t format, float weight, bool reversed)
        : mDecoder(decoder),
          mFormat(format),
          mWeight(weight),
          mReversed(reversed),
          mNarrowWidth(format & kEanUpcFormats ? decoder.GetAverageWidthSample(-1) : -1) {}

    static std::pair<int, int> FindEnds(LVXOnedRowDecoder& row) { return row.DecodeRow({.followsCharacters = false}); }

    int Score(LVXOnedRowDecoder& row) const {
        constexpr size_t kMostAddOnElements = 65;
        if (row.mElements.empty() || (mFormat == kAddOnFormats && row.mElements.size() > kMostAddOnElements)) return 0;
        const auto [startUnit, stopUnit] = FindEnds(row);
        const int characterScore = mFormat == BF_MSI_CODE ? ScoreFirstCharacter(row, startUnit) : 0;
        RowEnd start{ScoreOf(startUnit), row.mSpanFirst}, stop{ScoreOf(stopUnit), row.mSpanLast};
        if (start.score != 0) start.element = mDecoder.mUnits[startUnit].mFirstElement;
        if (stop.score != 0) stop.element = mDecoder.mUnits[stopUnit].mLastElement;
        if (HasTooManyElements(stop.element - start.element + 1)) return 0;
        if (start.score != 0 && stop.score != 0 && HasSpanOfUpcEWithAddOn(startUnit, stopUnit)) {
            start.score /= 2;
            stop.score /= 2;
        }
        const int score = std::min(Weigh(start.score, stop.score, characterScore), kMostRowScore);
        return IsTooWide(row, start.element, stop.element) ? score / 2 : score;
    }

private:
    int ScoreOf(int unit) const { return unit < 0 ? 0 : mDecoder.mUnits[unit].mCandidates[0].mScore; }

    // Stripes hold the guards of EAN and UPC codes anywhere. With the longest add-on a code still has fewer elements.
    bool HasTooManyElements(int elements) const {
        constexpr int kMost = 95, kMostOfUpcE = 70;
        const uint64_t eanUpc = mFormat & kEanUpcFormats;
        return eanUpc != 0 && elements > (eanUpc == BF_UPC_E ? kMostOfUpcE : kMost);
    }

    // UPC-E begins like the other EAN and UPC codes, and an add-on may end like them.
    bool HasSpanOfUpcEWithAddOn(int startUnit, int stopUnit) const {
        constexpr int kSpan = 44;
        return (mFormat & BF_EAN_13) && mDecoder.mUnits[stopUnit].mCandidates[0].mLastElement -
                                                mDecoder.mUnits[startUnit].mCandidates[0].mFirstElement ==
                                            kSpan;
    }

    // The start pattern of MSI is one wide bar and one narrow space, which many rows begin with.
    int ScoreFirstCharacter(LVXOnedRowDecoder& row, int startUnit) const {
        constexpr int kCharacterElements = 8;
        mDecoder.FillFragmentParams();
        const LVXOnedRowDecoder& firstRow = *mDecoder.mScanRows.front();
        mDecoder.MeasureScanLengthBetween(firstRow.mStartPoint.x, firstRow.mEndPoint.x);
        if (startUnit <= 0) return 0;
        OnedMatchOptions options;
        options.format = mFormat;
        options.narrowWidth = kModuleUnit;
        options.wideWidth = 3 * kModuleUnit;
        options.edgesReversed = mReversed;
        OnedFragmentContext context = MakeFragmentContext(row, mDecoder.mFragmentParams[0], options);
        const int first = mDecoder.mUnits[startUnit].mLastElement + 1;
        ContinousOnedUnit run;
        mDecoder.mFragmentDecoder->BuildPatternList(context, mReversed, first, first + kCharacterElements - 1, run, 1,
                                                    -1, true);
        return run.mUnitIndices.empty() ? 0 : ScoreOf(run.mUnitIndices.front());
    }

    int Weigh(int startScore, int stopScore, int characterScore) const {
        constexpr double kEndShare = 0.8;
        if (mFormat != BF_MSI_CODE) return static_cast<int>((startScore + stopScore) * mWeight);
        const double start = startScore * kEndShare + characterScore, stop = stopScore * kEndShare + characterScore;
        return static_cast<int>((stop * 0.5 + start * 0.5) * mWeight);
    }

    // More modules between the ends than an EAN or UPC code has.
    bool IsTooWide(const LVXOnedRowDecoder& row, int firstElement, int lastElement) const {
        constexpr int kMostModules = 130;
        if (mNarrowWidth <= 0) return false;
        const SegmentInfo& last = row.mElements[lastElement];
        const int firstX = row.mElements[firstElement].startX;
        const int lastX = last.startX + (mReversed ? 1 - last.length : last.length - 1);
        return firstX >= 0 && lastX >= 0 && static_cast<int>(std::abs(firstX - lastX) / mNarrowWidth) > kMostModules;
    }

    LVXOnedMultiFormatDecoder& mDecoder;
    uint64_t mFormat;
    float mWeight;
    bool mReversed;
    float mNarrowWidth;  // 0 or below: not measured or not wanted
};

// How far the finders found on the rows are the same one, 0 to 100.
int ScoreAgreement(const LVXOnedDecoderBase& decoder, const std::vector<int>& unitIndices, bool& agreed, int count) {
    if (unitIndices.empty()) return 0;
    std::map<int, int> holders;
    for (int index : unitIndices) ++holders[decoder.mUnits[index].mCandidates[0].mAuxValue];
    if (count < 1) count = static_cast<int>(unitIndices.size());
    if (holders.size() == 1 && holders.begin()->second == count) return 100;

    const auto isMajority = [count](const std::pair<const int, int>& holder) { return holder.second > 0.8 * count; };
    if (holders.size() > 2 || (holders.size() == 2 && std::any_of(holders.begin(), holders.end(), isMajority))) {
        agreed = true;
    }
    const long step = std::lround(100.0 / count);
    int score = 0;
    for (const auto& [value, units] : holders) {
        score += static_cast<int>(std::lround(static_cast<double>(units) / count * (units * step)));
    }
    return score;
}

}  // namespace

int LVXOnedMultiFormatDecoder::ScoreFormatOnRows(bool noStartStop, FormatDecodeStat& entry, float weight,
                                                 bool reversed) {
    if (!mFragmentDecoder) return 0;
    mNoStartStop = noStartStop;
    if (entry.format == BF_GS1_DATABAR_EXPANDED) return ScoreExpandedOnRows(entry, weight, reversed);

    const RowScorer scorer(*this, entry.format, weight, reversed);
    int& confidence = entry.confidences[reversed ? 1 : 0];
    for (const OVRef<LVXOnedRowDecoder>& row : mScanRows) confidence += scorer.Score(*row);
    const int expectedRows = CountExpectedRows();
    const int rows = expectedRows >= 1 ? expectedRows : static_cast<int>(mScanRows.size());
    confidence = rows > 0 ? confidence / (2 * rows) : 0;
    return confidence;
}

// Rows that ought to show the code: rows beside the zone needn't. 0 = as many as there are.
int LVXOnedMultiFormatDecoder::CountExpectedRows() const {
    constexpr int kTallZone = 64;
    if (mUseAltImage) return 0;
    if (!mSource.area) return mMaxScanRows;
    const OVQuadEdges& edges = mSource.area->GetEdges();
    const auto [top, bottom] = std::minmax({edges[0].GetMidPoint().y, edges[2].GetMidPoint().y});
    if (bottom - top <= kTallZone) return mMaxScanRows;
    const auto outside = std::count_if(mScanRows.begin(), mScanRows.end(),
                                       [top = top, bottom = bottom](const OVRef<LVXOnedRowDecoder>& row) {
                                           return row->mRowNumber > bottom || row->mRowNumber < top;
                                       });
    return mMaxScanRows - static_cast<int>(outside);
}

// Finders of GS1 DataBar Expanded stand in other codes too; only there do all rows begin and end with the same ones.
int LVXOnedMultiFormatDecoder::ScoreExpandedOnRows(FormatDecodeStat& entry, float weight, bool reversed) {
    constexpr size_t kManyStarts = 4;
    constexpr int kMost = 100;
    const RowScorer scorer(*this, entry.format, weight, reversed);
    std::vector<int> starts, stops;
    for (const OVRef<LVXOnedRowDecoder>& row : mScanRows) {
        const auto [start, stop] = scorer.FindEnds(*row);
        if (start != -1) starts.push_back(start);
        if (stop != -1) stops.push_back(stop);
    }
    const int rows = CountExpectedRows();
    bool isAgreed = false;  // at either end
    int startAgreement = ScoreAgreement(*this, starts, isAgreed, rows);
    const int stopAgreement = ScoreAgreement(*this, stops, isAgreed, rows);

    const bool isLikely = starts.size() >= kManyStarts || std::any_of(starts.begin(), starts.end(), [this](int unit) {
                              return mUnits[unit].mCandidates[0].mAuxValue == 0;
                          });
    if (!isLikely) startAgreement = 0;
    entry.agreementMarks[reversed ? 1 : 0] = isLikely ? (isAgreed ? 20 : 10) : (isAgreed ? 0 : -10);
    const int confidence = std::min(static_cast<int>((startAgreement + stopAgreement) * weight) / 2, kMost);
    entry.confidences[reversed ? 1 : 0] = confidence;
    return confidence;
}

}  // namespace orvane::lvx
