/*
 * Reads one-track pharmacodes, whose value lies in the order of narrow and wide bars, from up to
 * ten rows in the middle of a code area. DecodePass first turns down zones of unfitting shape;
 * then ScanMiddle makes the rows, FindCode cuts the code out of each, RowWidths turns it into a
 * value with a score, and Vote takes a value that enough rows share. BarsOf rebuilds the bars from
 * that value, so the result carries ideal widths instead of measured ones. The bars don't tell
 * which end comes first, so the value from the other end is attached as a second result.
 */
#include "oned/codes/pharmacode_decoder.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdlib>
#include <iterator>
#include <map>
#include <numeric>
#include <optional>
#include <span>
#include <string>

#include "oned/codes/pharmacode_widths.h"
#include "oned/oned_decoder_base.h"
#include "oned/results/result_assembly.h"
#include "oned/results/result_corners.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

constexpr int kNarrow = 1, kWide = 3, kGap = 2;  // modules

// How well a width in pixels fits the expected one, 0 to 100.
int ScoreWidth(int width, float expected) {
    constexpr int kUnit = 128;
    // The expected width is cut to whole pixels and is at least 1, which also prevents a division
    // by zero. For 4.7 the reference is 4 pixels: a width of 5 fits to 0.75 and scores 56, and a
    // width of 8 or more scores 0.
    const int reference = kUnit * std::max(1, MathUtils::truncate(expected));
    const double fit = static_cast<double>(reference - std::abs(kUnit * width - reference)) / reference;
    return fit > 0 ? static_cast<int>(100 * fit * fit) : 0;
}

// The worst element weighs most, so that one misfit can't hide among many good ones. Scores of
// 100, 100 and 56 have a mean of 85 but give 64.
int AggregateRowScore(const std::vector<int>& scores) {
    if (scores.empty()) return 0;
    const int mean = std::accumulate(scores.begin(), scores.end(), 0) / static_cast<int>(scores.size());
    return static_cast<int>(0.3 * mean + 0.7 * *std::min_element(scores.begin(), scores.end()));
}

struct RowReading {
    int value = 0, score = 0;
};

float Mean(const std::vector<int>& widths) {
    if (widths.empty()) return 0;
    return static_cast<float>(std::accumulate(widths.begin(), widths.end(), int64_t{0})) / widths.size();
}

// The runs of the zone's bars and of those close beside them, with the paper at both ends. Rows of tilted codes reach
// far beyond.
std::span<const SegmentInfo> FindCode(const std::vector<SegmentInfo>& runs, const OV_Quad& zone) {
    constexpr int kWidestSpace = 3;  // of the usual one
    const auto isBarOfZone = [&](const SegmentInfo& run) {
        const OVPoint_<int> middle((run.startX + run.endX) / 2, (run.startY + run.endY) / 2);
        return run.colour != kPaper && zone.CalcPointPositionRelation(middle, 0) != QPR_OUTSIDE;
    };
    auto first = std::find_if(runs.begin(), runs.end(), isBarOfZone);
    if (first == runs.end()) return {};
    // base() points one past the bar that was found, hence the step back.
    auto last = std::find_if(runs.rbegin(), runs.rend(), isBarOfZone).base() - 1;
    std::vector<int> spaces;
    for (auto run = first; run != last; ++run) {
        if (run->colour == kPaper) spaces.push_back(run->length);
    }
    // A single bar in the zone leaves no space to measure the neighbours by.
    if (spaces.empty()) return {};
    const auto median = spaces.begin() + std::ssize(spaces) / 2;
    std::nth_element(spaces.begin(), median, spaces.end());
    // A median isn't moved by one odd gap: spaces of 4, 4, 5 and 30 pixels give 5, so bars up to
    // 15 pixels away still join. Each move of two passes one space and one bar and stops at the
    // ends of the row.
    const int widest = kWidestSpace * *median;
    while (first - runs.begin() >= 2 && (first - 1)->length <= widest) first -= 2;
    while (runs.end() - last > 2 && (last + 1)->length <= widest) last += 2;
    // This is a view into runs, which must outlive it. Where a bar is the first or last run of the
    // row there is no paper to include, and HasPaperAtEnds then refuses the row.
    return {first == runs.begin() ? first : first - 1, last + 1 == runs.end() ? last + 1 : last + 2};
}

// Widths of the bars and spaces of a row, in pixels. Ink makes bars wider and spaces narrower by the same amount, so
// what it leaves alone tells the kinds of bars: their difference, and a bar together with a space.
class RowWidths {
public:
    RowWidths(std::span<const SegmentInfo> runs, bool readsShort) : mRuns(runs), mReadsShort(readsShort) {
        // The outer runs are left out, as their length would distort the mean space.
        for (size_t i = 1; i + 1 < runs.size(); ++i)
            (runs[i].colour == kPaper ? mSpaces : mBars).push_back(runs[i].length);
        mSpace = Mean(mSpaces);
    }

    // The last bar counts least. Nothing when the row holds more or less than a pharmacode.
    std::optional<RowReading> Read() const {
        constexpr double kSpreadOfSpaces = 0.5;
        // Four spaces mean five bars, while short codes get by with two. Sixteen wide bars give
        // 131070, the highest value that can come out.
        constexpr size_t kMostBars = 16, kFewestSpaces = 4;
        if (mBars.size() > kMostBars || mSpaces.size() < (mReadsShort ? 1 : kFewestSpaces)) return {};
        if (!AreEquallyWide(mSpaces, kSpreadOfSpaces) ||
            !HasPaperAtEnds(mReadsShort ? kPaperOfShortCodes : kPaperOfCodes))
            return {};
        const std::optional<float> limit = FindLimitOfNarrowBars();
        if (!limit) return {};
        std::vector<int> narrowBars, wideBars, scores;
        for (const int bar : mBars) (bar <= *limit ? narrowBars : wideBars).push_back(bar);
        RowReading reading;
        for (size_t i = 0; i < mBars.size(); ++i) {
            const bool isNarrow = mBars[i] <= *limit;
            // Each bar doubles the value so far and adds 1 if narrow or 2 if wide: narrow, wide,
            // narrow gives 1, 4, 9. As no bar adds 0, codes of different length never share a
            // value.
            reading.value = 2 * reading.value + (isNarrow ? 1 : 2);
            // Bars are held against the mean of their own kind as measured, so ink that widens
            // them all alike costs no score.
            scores.push_back(ScoreWidth(mBars[i], Mean(isNarrow ? narrowBars : wideBars)));
        }
        for (const int space : mSpaces) scores.push_back(ScoreWidth(space, mSpace));
        reading.score = AggregateRowScore(scores);
        return reading;
    }

private:
    bool HasPaperAtEnds(float spaces) const {
        constexpr int kPixelsOfEdge = 1;
        const auto isPaper = [&](const SegmentInfo& run) {
            // With spaces of 5 pixels and a share of 0.8 the paper should have 4 pixels; the pixel
            // of tolerance lets 3 pass.
            return run.colour == kPaper && run.length + kPixelsOfEdge >= spaces * mSpace;
        };
        return isPaper(mRuns.front()) && isPaper(mRuns.back());
    }

    // None when the bars aren't of one and three modules.
    std::optional<float> FindLimitOfNarrowBars() const {
        // Modules of 3 pixels with one pixel of ink spread give bars of 4 and 10 and spaces of 5.
        // The difference of 6 over the pitch of 9 is still 2/3.
        constexpr float kLeastDifference = 0.4f, kMostDifference = 0.85f;  // 2/3 where edges are exact
        const auto [least, most] = std::minmax_element(mBars.begin(), mBars.end());
        const float middle = 0.5f * (*least + *most);
        std::vector<int> narrowBars, wideBars;
        for (const int bar : mBars) (bar <= middle ? narrowBars : wideBars).push_back(bar);
        const float difference = Mean(wideBars) - Mean(narrowBars), pitch = Mean(narrowBars) + mSpace;
        // A small difference is only scatter within one kind, so the bars are then judged as
        // equal. The list of wide bars is empty when all have the same width.
        if (wideBars.empty() || difference < kLeastDifference * pitch) return FindLimitOfEqualBars();
        return difference <= kMostDifference * pitch ? std::optional<float>(middle) : std::nullopt;
    }

    // Only their share of ink tells which kind they are. Letters have thin bars too, but seldom stand free.
    std::optional<float> FindLimitOfEqualBars() const {
        constexpr double kSpreadOfBars = 0.4;
        constexpr float kPaperOfThinBars = 2, kInkSpread = 0.35f;  // spaces; modules
        if (!AreEquallyWide(mBars, kSpreadOfBars)) return {};
        // Exact narrow bars have 1/3 ink and wide ones 3/5. A bar of 4 with a space of 5 gives
        // 0.44 * 3 = 1.33 and passes as narrow; 10 with 5 gives 0.67 * 5 = 3.33 and passes as
        // wide. Shares between 0.45 and 0.53 fit neither and give nothing.
        const float bar = Mean(mBars), ink = bar / (bar + mSpace);
        if (std::abs(ink * (kNarrow + kGap) - kNarrow) <= kInkSpread) {
            // The limit is chosen so that Read puts all bars into one kind: none is wider than
            // INT_MAX, and none is as narrow as the 0 returned for wide bars.
            return mReadsShort || HasPaperAtEnds(kPaperOfThinBars) ? std::optional<float>(INT_MAX) : std::nullopt;
        }
        if (std::abs(ink * (kWide + kGap) - kWide) <= kInkSpread) return 0.0f;
        return {};
    }

    // Spaces. The pictures of small zones have small margins.
    static constexpr float kPaperOfCodes = 0.8f, kPaperOfShortCodes = 0.4f;

    const std::span<const SegmentInfo> mRuns;
    const bool mReadsShort;
    std::vector<int> mBars, mSpaces;
    float mSpace = 0;
};

// Bars from the last to the first.
std::vector<int> BarsOf(int value) {
    std::vector<int> bars;
    // Undoes the sum in Read, where an even value can only come from a wide last bar. 9 gives
    // narrow and leaves 4, which gives wide and leaves 1, which gives narrow and leaves 0.
    while (value > 0) {
        const bool isWide = value % 2 == 0;
        bars.push_back(isWide ? kWide : kNarrow);
        value = (value - (isWide ? 2 : 1)) / 2;
    }
    return bars;
}

int ValueFromOtherEnd(const std::vector<int>& bars) {
    int value = 0, bar = 0;
    // The list runs from the last bar to the first, so going backwards gives the first printed bar
    // the least weight. Narrow, wide is 4 in reading order and 1 + 4 = 5 from the other end.
    for (auto width = bars.rbegin(); width != bars.rend(); ++width, ++bar)
        value += 1 << (*width == kWide ? bar + 1 : bar);
    return value;
}

class LVXPharmaCodeDecoder final : public LVXOnedDecoderBase {
public:
    using LVXOnedDecoderBase::LVXOnedDecoderBase;

    OVRef<matrixcore::Result> DecodePass(bool reverse, bool) override {
        if (!LooksTall() || HasTooManyModules()) return {};
        const std::optional<RowReading> reading = Vote(ScanMiddle(reverse));
        if (!reading) return {};
        const std::vector<int> bars = BarsOf(reading->value);
        OVRef<matrixcore::Result> result = MakeResult(reading->value, bars, reading->score, reverse);
        result->setAttachedObjects({MakeResult(ValueFromOtherEnd(bars), bars, reading->score, reverse)});
        return result;
    }

private:
    bool LooksTall() const {
        constexpr int kMostHeights = 4;
        // Edges 0 and 2 run along the code. A zone of 300 by 80 passes, one of 330 by 80 doesn't.
        return MeanEdgeLength(0, 2) < kMostHeights * MeanEdgeLength(1, 3);
    }
    bool HasTooManyModules() const {
        constexpr float kMostModules = 80;  // sixteen wide bars have 78
        // A module size of 0 skips the test, which would otherwise divide by it.
        return mSource.area->moduleSize > 0 && MeanEdgeLength(0, 2) / mSource.area->moduleSize > kMostModules;
    }
    int MeanEdgeLength(int a, int b) const {
        const OVQuadEdges& edges = mSource.area->GetEdges();
        return MathUtils::round(edges[a].GetRealLength() + edges[b].GetRealLength()) / 2;
    }

    Rows ScanMiddle(bool reverse) {
        constexpr size_t kMostRows = 10;
        PlanScanRows();
        std::vector<int> numbers = mPlannedRows;
        std::sort(numbers.begin(), numbers.end());
        if (reverse) std::reverse(numbers.begin(), numbers.end());
        // Sorting comes first because the cut takes the middle of the list: of 16 rows those at 3
        // to 12 remain.
        const size_t first = numbers.size() > kMostRows ? (numbers.size() - kMostRows) / 2 : 0;
        Rows rows;
        for (size_t i = first; i < std::min(numbers.size(), first + kMostRows); ++i) {
            rows.push_back(MakeRowDecoderAlongLine(this, numbers[i], reverse));
        }
        return rows;
    }

    std::optional<RowReading> Vote(const Rows& rows) const {
        // Sixteen bars, their fifteen spaces and the paper at both ends are 33 runs, so this is
        // only a coarse bound and Read makes the exact check.
        constexpr size_t kMostRuns = 40;
        constexpr int kLeastRows = 5, kLossOfValue = 2;
        struct Votes {
            int rows = 0, scores = 0;
        };
        std::map<int, Votes> votes;
        for (const OVRef<LVXOnedRowDecoder>& row : rows) {
            const std::span<const SegmentInfo> code = FindCode(row->mElements, *mSource.area);
            if (code.size() < 3 || code.size() > kMostRuns) continue;
            const std::optional<RowReading> reading = RowWidths(code, mHints->readsShortPharmacodes).Read();
            if (!reading) continue;
            ++votes[reading->value].rows;
            votes[reading->value].scores += reading->score;
        }
        // Among ten rows two values can reach five votes each. The map is sorted, so the smaller
        // one wins then.
        const auto winner = std::find_if(votes.begin(), votes.end(), [](const std::pair<const int, Votes>& entry) {
            return entry.second.rows >= kLeastRows;
        });
        if (winner == votes.end() || winner->first == 0) return {};
        // Each different value that was read costs two points, the winner included. Six rows with
        // a sum of 480 and one row with another value give 80 - 4 = 76.
        return RowReading{winner->first,
                          winner->second.scores / winner->second.rows - kLossOfValue * static_cast<int>(votes.size())};
    }

    // The zone's first edge may run against the reading.
    OVQuadPoints GetCorners(bool reverse) const {
        // An angle of INT_MIN can't be compared with the scan angle and leaves the order of the
        // corners as it is.
        const int zoneAngle = mSource.area->GetAngle();
        return InReadingOrder(mSource.area->GetVertices(), zoneAngle != INT_MIN && zoneAngle != GetScanAngle(reverse));
    }

    // Expects the bars from last to first, as BarsOf returns them, and stores the module widths in
    // that order and without gaps.
    OVRef<matrixcore::Result> MakeResult(int value, const std::vector<int>& bars, int confidence, bool reverse) {
        const std::string text = std::to_string(value);
        OVRef<OVArray<unsigned char>> bytes;
        StringToByteArray(text, bytes);
        auto result = MakeOVRefOfObject<matrixcore::Result>(
            text, std::move(bytes), MakeOVRefOfObject<OVArray<unsigned char>>(0), ToResultPoints(GetCorners(reverse)),
            BF_PHARMACODE_ONE_TRACK,
            matrixcore::ResultSize{MathUtils::round(mSource.area->moduleSize), MeanEdgeLength(0, 2),
                                   MeanEdgeLength(1, 3), GetScanAngle(reverse)});
        result->setConfidence(confidence);
        result->setModuleWidths(bars);
        std::vector<int> elements;  // as they are printed
        // The matrix needs printing order and a gap between bars, but none at the ends: narrow,
        // wide, narrow becomes 1, 2, 3, 2, 1.
        for (auto bar = bars.rbegin(); bar != bars.rend(); ++bar) {
            if (!elements.empty()) elements.push_back(kGap);
            elements.push_back(*bar);
        }
        result->setModuleMatrix(WidthsToBitMatrix(elements));
        return result;
    }
};

}  // namespace

bool ReadsShortPharmacodes(uint64_t wantedFormats) {
    // Short codes need fewer bars and less paper and so are easier to mistake for something else.
    // They count only when pharmacodes are asked for without all other formats.
    return (wantedFormats & BF_PHARMACODE) && (wantedFormats & BF_ALL) != BF_ALL;
}

OVRef<matrixcore::Result> DecodeOneTrackPharmacode(LVX_CodeArea& codeArea, const OVRef<OVMatrix>& binaryImage,
                                                   DecodeHints& hints, bool isPageUpsideDown) {
    // Null also comes back when the format isn't wanted or the hints say to skip, before a decoder
    // is built.
    if (!binaryImage || binaryImage->empty() || !(hints.formats & BF_PHARMACODE_ONE_TRACK) || hints.skip) return {};
    return LVXPharmaCodeDecoder({&codeArea, binaryImage}, {.hints = &hints, .format = BF_PHARMACODE_ONE_TRACK})
        .DecodePass(isPageUpsideDown, false);
}

}  // namespace orvane::lvx
