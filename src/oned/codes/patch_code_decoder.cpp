/*
 * Lays probe lines from the four edges of a binary page inwards and looks on each for the bars of
 * a patch code. PatchSearch goes round the edges at growing shares of the page size:
 * FindPatchPattern reads the runs of a line, TraceBars follows the find along its bars, and Vote
 * counts what passed. Hits and tally last over the rounds while candidates belong to one round, so
 * a verdict needs several lines that agree. FindCorners must come after Run, because it works on
 * the counts and quads that Run leaves behind.
 */
#include "oned/codes/patch_code_decoder.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <iterator>
#include <numeric>
#include <optional>

#include "oned/characters/element_pattern.h"
#include "oned/characters/width_scoring.h"
#include "oned/results/result_assembly.h"
#include "oned/rows/fine_units.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

constexpr int kElements = 7, kBars = 4;

struct PatchType {
    const char* name;
    int modules[kElements];  // bars of 2 and 5, gaps of 2
};
// These are the six ways to place two wide bars among four, so the bars of each type add up to 14
// modules. Read from the other end a type can turn into another, as Patch 1 (5 5 2 2) into Patch 6
// (2 2 5 5), so the direction of a probe line matters.
constexpr PatchType kTypes[] = {
    {"Patch 1", {5, 2, 5, 2, 2, 2, 2}}, {"Patch 2", {5, 2, 2, 2, 2, 2, 5}}, {"Patch 3", {5, 2, 2, 2, 5, 2, 2}},
    {"Patch 4", {2, 2, 5, 2, 5, 2, 2}}, {"Patch T", {2, 2, 5, 2, 2, 2, 5}}, {"Patch 6", {2, 2, 2, 2, 5, 2, 5}},
};
constexpr int kTypeCount = static_cast<int>(std::size(kTypes));

// From which edge of the page a probe line runs inwards.
enum Side : int { LEFT, TOP, RIGHT, BOTTOM, SIDES };
// Tells how the probe line runs, not the edge: lines from the left and right edges follow a row
// and are measured against the columns.
bool IsHorizontal(int side) { return side == LEFT || side == RIGHT; }

struct PatchMatch {
    int type = -1, score = -1, threshold = 0;
    size_t first = 0;  // run
    // Width of a narrow bar, which is two modules of the table.
    float module = 0;  // pixels
};

// The context points at the local options, so it must not be kept beyond this call.
template <size_t Count>
int ScoreModules(const std::array<int, Count>& widths, int moduleWidth, const std::array<int, Count>& modules) {
    OnedMatchOptions options;
    options.moduleWidth = moduleWidth;
    OnedFragmentContext context;
    context.options = &options;
    return NormalizeElementWidths(context, widths.data(), static_cast<int>(Count), modules.data());
}

// Starting at 0 this picks the bars (elements 0, 2, 4, 6), starting at 1 the gaps (1, 3, 5). It
// takes a callable so that measured runs and the type table go through the same code.
template <size_t Count, class Widths>
std::array<int, Count> EverySecond(const Widths& widthAt, int first) {
    std::array<int, Count> widths;
    for (size_t i = 0; i < Count; ++i) widths[i] = widthAt(first + 2 * static_cast<int>(i));
    return widths;
}

// Other codes go on beyond four bars. The page may end close before the first one.
bool StandsFree(const std::vector<SegmentInfo>& runs, size_t first) {
    constexpr int kGaps = 3;
    constexpr float kLeastPaper = 1.5f, kLeastPaperBehind = 3.5f;  // gaps
    const size_t behind = first + kElements;
    // A bar that touches the page edge has no paper before it, and without a run behind the bars
    // nothing shows that the code ends there.
    if (first == 0 || behind >= runs.size()) return false;
    const int gaps = runs[first + 1].length + runs[first + 3].length + runs[first + 5].length;
    // Compares with the mean gap without dividing. Gaps of 6, 6 and 6 pixels ask for 9 pixels of
    // paper before the bars and 21 behind them, or 9 where the probe line ends in that paper and
    // cuts it short.
    const auto isPaper = [&](size_t run, float least) { return runs[run].length * kGaps >= least * gaps; };
    const bool endsOnPaper = behind + 1 == runs.size();
    return (first == 1 || isPaper(first - 1, kLeastPaper)) &&
           isPaper(behind, endsOnPaper ? kLeastPaper : kLeastPaperBehind);
}

// The first four bars on the line that are a patch code and end within its first pixels.
std::optional<PatchMatch> FindPatchPattern(const std::vector<SegmentInfo>& runs, int reach) {
    constexpr int kThreshold = 65, kLossOfThinBars = 15, kBarModules = 14;
    constexpr float kThinUnit = 2;
    int64_t length = 0;
    for (const SegmentInfo& run : runs) length += run.length;
    PatchMatch match;
    match.threshold = kThreshold;
    size_t first = 0;
    while (first < runs.size() && runs[first].colour != kInk) ++first;
    // The step of two stays on ink, which relies on ink and paper taking turns.
    for (; first + kElements <= runs.size() && runs[first + kElements - 1].endOffset < reach; first += 2) {
        const auto pixelsAt = [&](int i) { return runs[first + i].length; };
        const auto fineAt = [&](int i) { return ToFine(pixelsAt(i), static_cast<int>(length)); };
        // Bars of 15, 6, 6 and 15 pixels have 42 pixels of ink, so the unit is 3 pixels and the
        // narrow bar, kept as the module, 6.
        const float unit = static_cast<float>(pixelsAt(0) + pixelsAt(2) + pixelsAt(4) + pixelsAt(6)) / kBarModules;
        if (unit < kThinUnit) match.threshold -= kLossOfThinBars;
        const std::array<int, kBars> bars = EverySecond<kBars>(fineAt, 0);
        // The size is taken from the bars alone. The gaps are scored with it only at the end, so
        // bars that fit still fail when their gaps are out of proportion.
        const int moduleWidth = std::accumulate(bars.begin(), bars.end(), 0) / kBarModules;
        match.module = 2 * unit;
        match.first = first;
        match.score = 0;
        for (int type = 0; type < kTypeCount; ++type) {
            const auto modulesAt = [type](int i) { return kTypes[type].modules[i]; };
            const int score = ScoreModules(bars, moduleWidth, EverySecond<kBars>(modulesAt, 0));
            // A tie keeps the earlier type. If no type scores, match.type may still be that of an
            // earlier window, and the check for a score of 0 below keeps it from being returned.
            if (score <= match.score) continue;
            match.score = score;
            match.type = type;
        }
        match.score = std::min(match.score, 100);
        if (match.score == 0 || match.score <= match.threshold || !StandsFree(runs, first)) continue;
        // The gaps are as wide as the narrow bars.
        if (ScoreModules(EverySecond<kBars - 1>(fineAt, 1), moduleWidth, {2, 2, 2}) > 0) return match;
    }
    return {};
}

struct PatchCandidate {
    PatchMatch match;
    int side;
};

// What the probe lines from one edge of the page have found.
struct SideRecord {
    int64_t low = 0, high = 0;  // where the patterns begin and end along the lines, summed
    int hits = 0;
    // Set once the bars at this edge have been followed, after which later finds there skip the
    // tracing.
    bool isTraced = false;
};

struct Verdict {
    int type = -1, side = -1;  // -1 = several sides
    int confidence = 0;
    float module = 0;
};

class PatchSearch {
public:
    // The page is held by reference and must outlive the search. MarginsOf already reads mColumns
    // and mRows, so these have to stay declared before mMargins.
    PatchSearch(const OVMatrix& page, const PatchCodeSearchingMarginSetting* margins)
        : mPage(page), mColumns(page.GetCols()), mRows(page.GetRows()), mMargins(MarginsOf(margins)) {}

    std::optional<Verdict> Run() {
        // Eight rounds, at 0.11 to 0.88 of the page. A round adds at most one hit per edge and
        // Vote wants four on one edge, so the earliest verdict comes in the fourth round, at 0.44.
        // The candidates are cleared because Vote would otherwise count them again.
        for (int hundredths = 11; hundredths <= 88; hundredths += 11) {
            mCandidates.clear();
            for (int side = 0; side < SIDES; ++side) Probe(side, hundredths / 100.0);
            if (const std::optional<Verdict> verdict = Vote()) return verdict;
        }
        return {};
    }

    // Corners of the patch; nothing when it is too large for a mark in the margin.
    std::optional<OVQuadPoints> FindCorners(int side) const {
        constexpr int kLeastHits = 4, kLeastSizes = 6;
        if (side < 0) {
            if (std::all_of(mSides.begin(), mSides.end(), [](const SideRecord& record) { return record.hits > 0; })) {
                return OVQuadPoints{OVPoint_<int>(0, 0), {mColumns - 1, 0}, {mColumns - 1, mRows - 1}, {0, mRows - 1}};
            }
            // Vote leaves the side at -1 only when two or more edges have enough hits, so the loop
            // stops inside the array. This holds as long as kLeastHits isn't greater than kEnough
            // in Vote.
            side = 0;
            while (mSides[side].hits < kLeastHits) ++side;
        }
        const SideRecord& record = mSides[side];
        const int64_t extent = record.hits > 0 ? std::abs(record.high / record.hits - record.low / record.hits) : 0;
        // Both quotients must be too small. On a page of 1700 by 2200 an extent of 400 gives 4 and
        // 5 and is refused, while 300 gives 5 and 7 and passes.
        if (extent > 0 && mColumns / extent < kLeastSizes && mRows / extent < kLeastSizes) return {};
        return mQuads.front();
    }

private:
    std::array<int, SIDES> MarginsOf(const PatchCodeSearchingMarginSetting* setting) const {
        constexpr int kUsualPercent = 20;
        std::array<int64_t, SIDES> margins;
        margins.fill(kUsualPercent);
        if (setting) margins = {setting->left, setting->top, setting->right, setting->bottom};
        std::array<int, SIDES> pixels;
        for (int side = 0; side < SIDES; ++side) {
            const int64_t size = IsHorizontal(side) ? mColumns : mRows;
            const bool isPercentage = !setting || setting->measuredByPercentage;
            // Twenty percent of 1700 columns are 340 pixels. The clamp keeps margins from the
            // settings inside the page; it needs a size of at least 1, which Decode ensures by
            // turning down empty images.
            pixels[side] = static_cast<int>(
                std::clamp<int64_t>(isPercentage ? margins[side] * size / 100 : margins[side], 0, size - 1));
        }
        return pixels;
    }

    // Through the margin and some of what lies behind it.
    OV_LineSegment GetLine(int side, double share) const {
        // The last bar must end within the margin, but StandsFree also has to see the paper behind
        // it. A margin of 340 pixels therefore gives a line that reaches 425 pixels inwards.
        constexpr float kBehindMargin = 0.25f;
        const int size = IsHorizontal(side) ? mColumns : mRows;
        const int margin = static_cast<int>(std::min<float>(mMargins[side] * (1 + kBehindMargin), size - 1));
        const int x = static_cast<int>(mColumns * share), y = static_cast<int>(mRows * share);
        switch (side) {
            case LEFT:
                return {{0, y}, {margin, y}};
            case TOP:
                return {{x, 0}, {x, margin}};
            case RIGHT:
                return {{mColumns - 1, y}, {mColumns - 1 - margin, y}};
            default:
                return {{x, mRows - 1}, {x, mRows - 1 - margin}};
        }
    }

    void Probe(int side, double share) {
        const std::vector<SegmentInfo> runs = GetRunsAlong(mPage, GetLine(side, share));
        // The added pixel lets the last bar end on the margin itself.
        const std::optional<PatchMatch> match = FindPatchPattern(runs, mMargins[side] + 1);
        if (!match) return;
        const SegmentInfo &first = runs[match->first], &last = runs[match->first + kElements - 1];
        // Lines from the right and bottom edges run towards smaller coordinates, so the two ends
        // are put in order here.
        const auto [low, high] =
            IsHorizontal(side) ? std::minmax({first.startX, last.endX}) : std::minmax({first.startY, last.endY});
        SideRecord& record = mSides[side];
        record.low += low;
        record.high += high;
        if (!record.isTraced) {
            const OVPoint_<int> start(first.startX, first.startY), end(last.endX, last.endY);
            // A find that can't be traced is no candidate, and the next line from this edge tries
            // again.
            if (!TraceBars(side, {start, end}, low, high)) return;
            record.isTraced = true;
        }
        mCandidates.push_back({*match, side});
    }

    // Follows the bars across the probe line in both directions. A short mark beside the line isn't a patch code.
    bool TraceBars(int side, const OV_LineSegment& line, int low, int high) {
        if (IsHorizontal(side)) {
            const int upper = FindEndOfBars(line, {0, -1}).y, lower = FindEndOfBars(line, {0, 1}).y;
            if (upper == lower) return false;
            mQuads.push_back({OVPoint_<int>(low, upper), {high, upper}, {high, lower}, {low, lower}});
        } else {
            const int right = FindEndOfBars(line, {1, 0}).x, left = FindEndOfBars(line, {-1, 0}).x;
            mQuads.push_back({OVPoint_<int>(left, low), {right, low}, {right, high}, {left, high}});
        }
        return true;
    }

    // Shifts the stretch from the first to the last bar step by step and returns its start at the
    // last place that still had at least six runs, one fewer than the elements, and lay on the
    // page. With 1700 columns a step is 26 pixels, so the end is only known to within one step.
    OVPoint_<int> FindEndOfBars(const OV_LineSegment& line, OVPoint_<int> direction) const {
        constexpr size_t kLeastRuns = 6;
        const int step = std::max(3, mColumns >> 6);
        const auto moved = [&](const OVPoint_<int>& point, int steps) {
            return OVPoint_<int>(point.x + steps * step * direction.x, point.y + steps * step * direction.y);
        };
        int steps = 0;
        for (;; ++steps) {
            const OV_LineSegment next(moved(line.GetStartPoint(), steps + 1), moved(line.GetEndPoint(), steps + 1));
            if (next.IsOutOfBounds(mColumns, mRows) || GetRunsAlong(mPage, next).size() < kLeastRuns) break;
        }
        return moved(line.GetStartPoint(), steps);
    }

    // The more lines agree, the less each must score.
    int GetMargin() const {
        constexpr int kAgreeing = 4, kMarginOfThree = 5, kMargin = 10;
        size_t best = 0;
        // A round has at most four candidates, one for each edge, so three that agree must include
        // the first or the second. Two anchors are therefore enough.
        for (size_t anchor = 0; mCandidates.size() >= 3 && anchor < 2; ++anchor) {
            const PatchMatch& match = mCandidates[anchor].match;
            size_t agreeing = 1;
            for (size_t i = anchor + 1; i < mCandidates.size(); ++i) {
                const float ratio = match.module / mCandidates[i].match.module;
                if (mCandidates[i].match.type == match.type && ratio > 0.9f && ratio < 1.1f) ++agreeing;
            }
            best = std::max(best, agreeing);
        }
        // At a threshold of 65 a score has to be above 65 when four lines agree, above 70 when
        // three do and above 75 otherwise.
        return best >= kAgreeing ? 0 : best == 3 ? kMarginOfThree : kMargin;
    }

    std::optional<Verdict> Vote() {
        constexpr int kEnough = 4;
        const int margin = GetMargin();
        int scores = 0, counted = 0;
        float modules = 0;
        for (const auto& [match, side] : mCandidates) {
            if (match.score <= match.threshold + margin) continue;
            ++mSides[side].hits;
            ++mTally[match.type];
            scores += match.score;
            modules += match.module;
            ++counted;
        }
        const auto leader = std::max_element(mTally.begin(), mTally.end());
        const auto isSure = [](const SideRecord& record) { return record.hits >= kEnough; };
        const auto sureSides = std::count_if(mSides.begin(), mSides.end(), isSure);
        // The tally runs over all edges, yet one edge alone must also bring four hits. The test of
        // counted comes before the division by it.
        if (*leader < kEnough || sureSides == 0 || counted == 0) return {};
        // The scores are those of this round only. Four edges at 90 give 360 / 4 = 90; a single
        // edge at 90 gives 22, which the factor below brings back to 88.
        Verdict verdict{static_cast<int>(leader - mTally.begin()), -1, scores / 4, modules / counted};
        if (sureSides == 1) {
            verdict.side = static_cast<int>(std::find_if(mSides.begin(), mSides.end(), isSure) - mSides.begin());
            verdict.confidence *= 4;
        }
        return verdict;
    }

    const OVMatrix& mPage;
    int mColumns, mRows;
    std::array<int, SIDES> mMargins;  // pixels
    std::array<SideRecord, SIDES> mSides;
    std::array<int, kTypeCount> mTally{};
    std::vector<PatchCandidate> mCandidates;  // of the present lines
    std::vector<OVQuadPoints> mQuads;
};

}  // namespace

void GetPatchCodeInfo(std::string& name, int type, std::vector<int>& widths) {
    name.clear();
    if (type < 0 || type >= kTypeCount) return;
    name = kTypes[type].name;
    widths.insert(widths.end(), std::begin(kTypes[type].modules), std::end(kTypes[type].modules));
}

// Only the pointer to the margins is kept, so they must stay valid until Decode has run.
LVXPatchCodeDecoder::LVXPatchCodeDecoder(const OVRef<OVMatrix>& binaryPage,
                                         const PatchCodeSearchingMarginSetting* margins)
    : LVXOnedDecoderBase({nullptr, binaryPage}, {.format = BF_PATCHCODE}), mMargins(margins) {}

OVRef<matrixcore::Result> LVXPatchCodeDecoder::Decode() {
    constexpr int kMostConfidence = 100;
    if (!mSource.image || mSource.image->empty()) return {};
    PatchSearch search(*mSource.image, mMargins);
    const std::optional<Verdict> verdict = search.Run();
    const std::optional<OVQuadPoints> corners = verdict ? search.FindCorners(verdict->side) : std::nullopt;
    if (!corners) return {};

    std::string name;
    std::vector<int> widths;
    GetPatchCodeInfo(name, verdict->type, widths);
    OVRef<OVArray<unsigned char>> bytes;
    StringToByteArray(name, bytes);
    auto result = MakeOVRefOfObject<matrixcore::Result>(
        name, std::move(bytes), MakeOVRefOfObject<OVArray<unsigned char>>(0), ToResultPoints(*corners), mBarcodeFormat,
        matrixcore::ResultSize{static_cast<int>(verdict->module), mSource.image->GetCols(), mSource.image->GetRows()});
    // With one sure edge the factor of four in Vote can lift the confidence above 100 when other
    // edges scored in the same round.
    result->setConfidence(std::min(verdict->confidence, kMostConfidence));
    result->setModuleMatrix(WidthsToBitMatrix(widths));
    result->setModuleWidths(widths);
    return result;
}

}  // namespace orvane::lvx
