/*
 * Proposes where an EAN-13 or EAN-8 symbol may begin, end and have its middle, from the
 * alternating peaks and valleys of a profile. The search measures the runs and marks weak peaks
 * once, then for each format narrows down both ends, pairs the candidates and turns plausible
 * pairs into hypotheses. An end is first a record index and only later a pixel with a module
 * position. Later steps read the widths and levels measured at the start, so that order is fixed.
 * Results are appended to the caller's list, and the contrast marks of the caller's records change
 * on the way.
 */
#include "deblur/eanupc/eanupc_hypotheses.h"

#include <algorithm>
#include <array>
#include <climits>
#include <cmath>
#include <optional>
#include <vector>

#include "deblur/bars/oned_debluring.h"
#include "deblur/eanupc/eanupc_layout.h"

namespace orvane::lvx {

// Counts the pixels around a position that lie strictly beyond the level, the position itself
// always included. Values 2, 5, 9, 6, 1 with position 2 and level 4 give 3 for a run above.
int RunLengthAround(int position, bool above, float level, const double* values, int count) {
    int length = 1;
    for (int step : {-1, 1}) {
        for (int i = position + step; i >= 0 && i < count && (above ? values[i] > level : values[i] < level); i += step)
            ++length;
    }
    return length;
}

namespace {

constexpr int kMinExtrema = 10;
constexpr int kMaxPeaks = 70;
constexpr int kMaxEan8Extrema = 51;
constexpr float kFlatSpan = 6;  // grey levels

struct Balance {
    bool isBalanced = false;
    int positions[2] = {-1, -1};         // what the element was compared with
    bool usedExtrema[2] = {true, true};  // false: a flat place between the extrema
    float ratio = -1;                    // smaller contrast against the larger one
};

// Whatever the blur between half a module and a whole one, this share of the contrast is reached so many modules
// outside of a symbol's outer edge, to a twentieth of a module.
constexpr float kEdgeShare = 0.3f, kEdgeDistance = 0.31f;

// Even records are peaks, thus bars, and odd ones valleys. Right ends are counted back from n - 1
// in steps of two, so the list has to begin and end with a peak. The records and the hypotheses
// belong to the caller and are held by reference.
class HypothesisSearch {
public:
    HypothesisSearch(const double* profile, const double* difference, int count, bool isDeblurredArea,
                     std::vector<OneDDeblurElement>& extrema, std::vector<EanUpcHypothesis>& hypotheses)
        : profile(profile),
          difference(difference),
          count(count),
          isDeblurredArea(isDeblurredArea),
          records(extrema),
          n(int(extrema.size())),
          hypotheses(hypotheses) {}

    int Run();

private:
    struct Ends {
        int left = 0, right = 0;
    };

    struct EndAnchor {
        int pixel;
        float module;  // from the symbol's outer edge inwards
        int isLow;     // 1 in the guard's space, 0 at the edge
    };

    bool Has(int k) const { return k >= 0 && k < n; }
    static bool IsPeak(int k) { return k % 2 == 0; }
    int PlaceOf(int k) const { return records[k].extremumIndex; }
    float ValueOf(int k) const { return float(profile[PlaceOf(k)]); }
    float MidLevel(int k) const;
    int MeasureRun(int k) const { return RunLengthAround(PlaceOf(k), IsPeak(k), MidLevel(k), profile, count); }
    float LowestBetween(int first, int last) const;
    float ModuleWidth(const Ends& ends, uint64_t format) const {
        return float(PlaceOf(ends.right) - PlaceOf(ends.left)) / ModuleCountOfFormat(format);
    }

    bool IsFlatBeside(int k, bool towardsEnd, float moduleWidth) const;
    int FlattestBetween(int k, int neighbour) const;
    Balance Compare(int k, float level, int passes, float minRatio) const;

    void MeasureRuns();
    void MarkWeakPeaks();
    Ends FindOuterEnds() const;
    float LeaveQuietZones(Ends& ends, uint64_t format) const;
    int FindEndBeyondQuietZone(int end, int step, float width) const;
    int PassBorderMarks(int end, int step, float width) const;
    bool IsBorderMark(int end, int next, int step, float width) const;
    std::vector<int> EndCandidates(int end, int saved, int step, float width) const;

    void ProposeBetween(int left, int right, uint64_t format, int rank);
    std::vector<int> GuardAnchors(int end, int step, float moduleWidth) const;
    float GuardModuleWidth(int anchor, int step) const;
    bool HavePlausibleGuards(int start, int end, uint64_t format) const;
    void BuildEanUpcHypotheses(const int ends[2], float width, uint64_t format, EanUpcHypothesis hypothesis);
    float AnchorFraction(int end, float width) const;
    std::vector<int> FindCentres(int middle, float width) const;
    bool IsCentreGuard(int k) const;
    bool IsLevelTwoAway(int k, int side, const Balance& balance) const;
    int FindOuterEdge(int end, int step) const;
    EndAnchor AnchorAt(int end, int step, float width) const;

    const double* profile;
    const double* difference;
    int count;
    bool isDeblurredArea;
    std::vector<OneDDeblurElement>& records;
    int n;
    std::vector<EanUpcHypothesis>& hypotheses;

    std::vector<int> runWidths;
    float narrowWidth = 0;
    float dimPeak = -1;
};

// The level halfway to the nearer of both neighbours.
float HypothesisSearch::MidLevel(int k) const {
    float level = IsPeak(k) ? 0.0f : 255.0f;
    for (int neighbour : {k - 1, k + 1}) {
        if (!Has(neighbour)) continue;
        const float middle = (ValueOf(k) + ValueOf(neighbour)) / 2;
        // A peak of 200 between valleys of 40 and 100 gives 120 and 150 and takes 150, so a run
        // measured at this level can't spill over the shallower valley.
        level = IsPeak(k) ? std::max(level, middle) : std::min(level, middle);
    }
    return level;
}

float HypothesisSearch::LowestBetween(int first, int last) const {
    first = std::max(first, 0);
    last = std::min(last, count - 1);
    double lowest = 255;
    for (int i = first; i <= last; ++i) lowest = std::min(lowest, profile[i]);
    return float(lowest);
}

// Slides a window of 1.5 modules over the first 3 modules beside the record: at a module width of
// 4, six pixels at twelve shifts. A window that the profile's end cuts short is judged by the
// pixels left, and one without any counts as flat, so records close to the border pass.
bool HypothesisSearch::IsFlatBeside(int k, bool towardsEnd, float moduleWidth) const {
    const float reach = 3 * moduleWidth;
    if (!(reach > 1) || !Has(k)) return false;
    const int length = int(std::ceil(1.5f * moduleWidth));
    const int step = towardsEnd ? 1 : -1;
    for (int shift = 0; shift < reach; ++shift) {
        double lowest = 255, highest = 0;
        for (int i = 0; i < length; ++i) {
            const int place = PlaceOf(k) + step * (1 + shift + i);
            if (place < 0 || place >= count) break;
            lowest = std::min(lowest, profile[place]);
            highest = std::max(highest, profile[place]);
        }
        if (highest - lowest < kFlatSpan) return true;
    }
    return false;
}

// Where the profile changes least in the gap between two neighbouring records; 0 or less when they touch.
int HypothesisSearch::FlattestBetween(int k, int neighbour) const {
    const int first = std::max(0, neighbour < k ? records[neighbour].end : records[k].end);
    const int last = std::min(count - 1, neighbour < k ? records[k].start : records[neighbour].start);
    int flattest = -1;
    double least = 255;
    if (first == last) return flattest;
    for (int i = first; i <= last; ++i) {
        if (std::abs(difference[i]) >= least) continue;
        least = std::abs(difference[i]);
        flattest = i;
    }
    return flattest;
}

// Compares the contrasts on both sides of a record.
Balance HypothesisSearch::Compare(int k, float level, int passes, float minRatio) const {
    constexpr float kSmallDifference = 30;
    Balance balance;
    float heights[2] = {-1, -1};
    for (int side : {0, 1}) {
        const int neighbour = side == 0 ? k - 1 : k + 1;
        if (!Has(neighbour)) continue;
        heights[side] = ValueOf(neighbour) - level;
        balance.positions[side] = PlaceOf(neighbour);
    }
    for (int pass = 0; pass < passes; ++pass) {
        // The second pass trades an extremum for the flattest place beside the record, if there is
        // one. It takes the bare profile value there, without subtracting the level, so a caller
        // asking for two passes has to give level 0, as IsCentreGuard does.
        for (int side = 0; pass == 1 && side < 2; ++side) {
            const int neighbour = side == 0 ? k - 1 : k + 1;
            const int place = Has(neighbour) ? FlattestBetween(k, neighbour) : -1;
            if (place <= 0) continue;
            balance.positions[side] = place;
            balance.usedExtrema[side] = false;
            heights[side] = float(profile[place]);
        }
        if (heights[0] <= 0 || heights[1] <= 0) continue;
        balance.ratio = std::min(heights[0], heights[1]) / std::max(heights[0], heights[1]);
        // Heights 60 and 85 have a ratio of 0.71 but differ by only 25, so they balance even
        // against a minRatio of 0.9.
        balance.isBalanced = balance.ratio > minRatio || std::abs(heights[0] - heights[1]) < kSmallDifference;
        if (balance.isBalanced) return balance;
    }
    return balance;
}

// Has to run before the ends are searched, as it sets the run widths, the narrow width and the dim
// level used there. Needs at least one record, which the first check in Run ensures.
void HypothesisSearch::MeasureRuns() {
    runWidths.resize(n);
    for (int k = 0; k < n; ++k) runWidths[k] = MeasureRun(k);
    std::vector<int> sorted = runWidths;
    std::sort(sorted.begin(), sorted.end());
    narrowWidth = float(sorted[size_t(n * 0.4)]);

    std::vector<float> peaks;
    for (int k = 0; k < n; k += 2) {
        // Peaks in the outer fifths may be print beside the code, so only the inner ones set the
        // level. Of 12 such peaks, 3.6 is cut to 3 and the fourth lowest, less 20, becomes
        // dimPeak.
        if (k > 0.2 * n && k < 0.8 * n) peaks.push_back(ValueOf(k));
    }
    if (peaks.empty()) return;
    std::sort(peaks.begin(), peaks.end());
    dimPeak = peaks[size_t(peaks.size() * 0.3)] - 20;
}

// A peak that hardly rises above a valley beside it is no bar of its own.
void HypothesisSearch::MarkWeakPeaks() {
    constexpr float kLeastRise = 3;
    int previous = -1;
    for (int k = 0; k < n; k += 2) {
        const int next = k + 1;
        const float before = Has(previous) ? ValueOf(previous) : 0;
        const float after = Has(next) ? ValueOf(next) : 0;
        const bool isWeak = ValueOf(k) - before < kLeastRise || ValueOf(k) - after < kLeastRise;
        // A weak peak takes the shallower of its valleys with it. A peak of 100 between valleys of
        // 40 and 98 rises by only 2 over the second, so the 98 goes; previous stays at the 40,
        // with which the next peak is then compared.
        const bool dropsNext = isWeak && after > before;
        if (isWeak) {
            records[k].contrastOk = false;
            const int dropped = dropsNext ? next : previous;
            if (Has(dropped)) records[dropped].contrastOk = false;
        }
        if (!dropsNext) previous = next;
    }
}

// The outermost peaks that stand out from the paper around the code.
HypothesisSearch::Ends HypothesisSearch::FindOuterEnds() const {
    constexpr float kLeastHeight = 10;
    constexpr int kValleysLooked = 5;
    float leftLevel = LowestBetween(0, PlaceOf(0)), rightLevel = LowestBetween(PlaceOf(n - 1), count - 1);
    for (int i = 0; i < kValleysLooked; ++i) {
        if (Has(1 + 2 * i)) leftLevel = std::min(leftLevel, ValueOf(1 + 2 * i));
        if (Has(n - 2 - 2 * i)) rightLevel = std::min(rightLevel, ValueOf(n - 2 - 2 * i));
    }

    Ends ends{0, n - 1};
    // The n / 4 peaks looked at from either side stop short of the middle of the list, so the left
    // end stays before the right one. If none rises enough, the outermost record is kept.
    for (int i = 0; i < n / 4; ++i) {
        if (ValueOf(2 * i) < leftLevel + kLeastHeight) continue;
        ends.left = 2 * i;
        break;
    }
    for (int i = 0; i < n / 4; ++i) {
        if (ValueOf(n - 1 - 2 * i) < rightLevel + kLeastHeight) continue;
        ends.right = n - 1 - 2 * i;
        break;
    }
    return ends;
}

// The end behind the innermost quiet zone seen from `end`, or `end` itself.
int HypothesisSearch::FindEndBeyondQuietZone(int end, int step, float width) const {
    int found = end;
    for (int i = 0; i < n / 4; ++i) {
        const int k = end + i * step;
        if (!Has(k) || !Has(k + 2 * step)) break;
        // The bars and spaces of digits are at most 4 modules wide, so a longer run speaks for a
        // quiet zone or for print. A wide peak counts only with a space of at least 3 modules
        // behind it, and then the peak after that space is the new end.
        if (runWidths[k] <= 5 * width) continue;
        if (IsPeak(k) && runWidths[k + step] < 3 * width) continue;
        const int inward = k + (IsPeak(k) ? 2 : 1) * step;
        if (IsFlatBeside(inward, step < 0, width)) found = inward;
    }
    return found;
}

// Returns the module width between the ends left.
float HypothesisSearch::LeaveQuietZones(Ends& ends, uint64_t format) const {
    float width = narrowWidth;
    // Moving the ends in makes the module width smaller, and with it the limits for a quiet zone,
    // so the second pass can find one that the first passed over.
    for (int pass = 0; pass < 2; ++pass) {
        width = std::min(ModuleWidth(ends, format), width);
        const Ends moved{FindEndBeyondQuietZone(ends.left, 1, width), FindEndBeyondQuietZone(ends.right, -1, width)};
        if (moved.left == ends.left && moved.right == ends.right) break;
        ends = moved;
    }
    return std::min(ModuleWidth(ends, format), width);
}

// Two wide peaks of like height at the end are print beside the code rather than its guard.
bool HypothesisSearch::IsBorderMark(int end, int next, int step, float width) const {
    if (std::abs(PlaceOf(next) - PlaceOf(end)) >= 8 * width) return false;
    const int valley = end + step / 2, nextValley = next + step / 2, third = next + step;
    if (MeasureRun(end) <= 2.7f * width || MeasureRun(valley) <= 2.7f * width) return false;
    if (!Has(third) || ValueOf(next) <= 0 || ValueOf(third) <= 0) return false;
    const float heights[2] = {ValueOf(next) - ValueOf(nextValley), ValueOf(third) - ValueOf(nextValley)};
    return std::min(heights[0], heights[1]) > 0.5f * std::max(heights[0], heights[1]);
}

// `step` is 2 from the left end, -2 from the right one.
int HypothesisSearch::PassBorderMarks(int end, int step, float width) const {
    const bool isRight = step < 0;
    const int reach = int(std::ceil(width + 3)) - 1;
    int e = end;
    for (; Has(e); e += step) {
        const float value = ValueOf(e);
        if (value < dimPeak && IsFlatBeside(e, isRight, width)) continue;
        const float lowest = LowestBetween(PlaceOf(e) - reach, PlaceOf(e) + reach);
        // Passes over peaks that hardly rise above the surroundings: with a value of 150 and a
        // lowest level of 50, the next peak has to exceed 60.
        int next = e + step;
        while (Has(next) && ValueOf(next) <= lowest + 0.1f * (value - lowest)) next += step;
        if (!Has(next)) continue;
        if (!IsBorderMark(e, next, step, width)) break;
    }
    if (!Has(e)) return end;
    return e == end || IsFlatBeside(e, isRight, width) ? e : end;
}

// The order matters, since Run ranks the pairs by it: the end behind the border marks, the end
// from before that step, then perhaps the latter's inner neighbour. That one is added when it is
// less than two modules away and the outer peak is faint beside it, say with rises of 10 and 70
// over the valley between them, as 10 is below 0.2 * 70.
std::vector<int> HypothesisSearch::EndCandidates(int end, int saved, int step, float width) const {
    std::vector<int> candidates = {end};
    if (saved != end) candidates.push_back(saved);
    const int inward = saved + step;
    if (!Has(inward) || inward == end || std::abs(PlaceOf(inward) - PlaceOf(saved)) >= 2 * width) return candidates;
    const float valley = ValueOf(saved + step / 2);
    if (ValueOf(saved) - valley < 0.2f * (ValueOf(inward) - valley)) candidates.push_back(inward);
    return candidates;
}

// Returns 0 when done, 2 with too few records and 1 with too many peaks. A return during the EAN-8
// turn leaves the EAN-13 hypotheses in the list, so a nonzero result doesn't mean an empty one.
int HypothesisSearch::Run() {
    if (n < kMinExtrema) return 2;
    MeasureRuns();
    MarkWeakPeaks();
    for (uint64_t format : {uint64_t(BF_EAN_13), uint64_t(BF_EAN_8)}) {
        Ends outer = FindOuterEnds();
        const float width = LeaveQuietZones(outer, format);
        const Ends ends{PassBorderMarks(outer.left, 2, width), PassBorderMarks(outer.right, -2, width)};
        if (ends.right - ends.left < kMinExtrema) return 2;

        int peaks = 0;
        for (int k = ends.left; k <= ends.right; k += 2) peaks += records[k].contrastOk ? 1 : 0;
        if (peaks > kMaxPeaks) return 1;
        if (format == BF_EAN_8 && ends.right - ends.left >= kMaxEan8Extrema) break;

        int rank = 0;
        for (int left : EndCandidates(ends.left, outer.left, 2, width)) {
            for (int right : EndCandidates(ends.right, outer.right, -2, width)) {
                ProposeBetween(left, right, format, rank++);
            }
        }
    }
    return 0;
}

// The records that may stand for the guard at this end: its outer bar, or the space inside it.
std::vector<int> HypothesisSearch::GuardAnchors(int end, int step, float moduleWidth) const {
    const int inner = end + step;
    if (!Has(inner)) return {end};
    const int distance = std::abs(PlaceOf(inner) - PlaceOf(end));
    // The guard's space has its centre one module from that of the outer bar. A valley much
    // farther off isn't that space, so the bar itself serves; in between the contrast decides. At
    // a width of 4 the limits are 6.8 and 5.2 pixels.
    if (distance > 1.7f * moduleWidth) return {end};
    if (distance < 1.3f * moduleWidth) return {inner};

    const Balance balance = Compare(inner, ValueOf(inner), 1, 0.9f);
    // Contrasts of 20 and 45 balance only because they differ by less than 30; their ratio of 0.44
    // leaves doubt, so both anchors are tried, the space first.
    if (balance.isBalanced) return balance.ratio < 0.5f ? std::vector<int>{inner, end} : std::vector<int>{inner};
    return balance.ratio > 0.08f ? std::vector<int>{end, inner} : std::vector<int>{end};
}

// Pixels, going by the guard at this end.
float HypothesisSearch::GuardModuleWidth(int anchor, int step) const {
    // A peak as anchor stands for a guard whose bar, space and bar have run into one, three
    // modules in all.
    if (IsPeak(anchor)) return runWidths[anchor] / 3.0f;
    const Balance balance = Compare(anchor, ValueOf(anchor), 1, 0.9f);
    // From bar to bar it is two modules: bars at 100 and 108 give 9 / 2 = 4.5 pixels.
    if (balance.isBalanced) return (std::abs(balance.positions[0] - balance.positions[1]) + 1) / 2.0f;
    const int outer = anchor - step;
    if (!Has(outer)) return float(runWidths[anchor]);
    // The distance from bar to space and the two runs are about one module each, hence the
    // division by 3.
    return (std::abs(PlaceOf(outer) - PlaceOf(anchor)) + runWidths[outer] + runWidths[anchor]) / 3.0f;
}

// Whether the symbol holds as many modules as its format, going by the widths of both guards: on a round or tilted
// label one of them is narrower than the other.
bool HypothesisSearch::HavePlausibleGuards(int start, int end, uint64_t format) const {
    // Between 67 and 85 modules a pair passes for both formats: 380 pixels with guard widths of 4
    // and 5 make 84.4 modules.
    const float moduleWidth = (GuardModuleWidth(start, 1) + GuardModuleWidth(end, -1)) / 2;
    const float modules = (PlaceOf(end) - PlaceOf(start)) / moduleWidth;
    return format == BF_EAN_8 ? modules <= 85 : modules >= 67;
}

void HypothesisSearch::ProposeBetween(int left, int right, uint64_t format, int rank) {
    if (left >= right) return;
    const float width = ModuleWidth({left, right}, format);
    const size_t known = hypotheses.size();
    for (int start : GuardAnchors(left, 1, width)) {
        for (int end : GuardAnchors(right, -1, width)) {
            if (PlaceOf(end) <= PlaceOf(start) || !HavePlausibleGuards(start, end, format)) continue;
            EanUpcHypothesis hypothesis(left, right);
            hypothesis.format = format;
            const int ends[2] = {start, end};
            BuildEanUpcHypotheses(ends, width, format, hypothesis);
        }
    }
    for (size_t i = known; i < hypotheses.size(); ++i) hypotheses[i].rank = rank;
}

// Where in its module the extremum of an end lies.
float HypothesisSearch::AnchorFraction(int end, float width) const {
    constexpr float kMiddle = 0.5f;
    // Without two bars that are close together and similar enough in contrast the place says
    // little, so the middle is assumed.
    if (IsPeak(end) || !Has(end - 1) || !Has(end + 1)) return kMiddle;
    const int before = PlaceOf(end - 1), after = PlaceOf(end + 1);
    if (before <= 0 || after <= 0 || after - before + 1 > 3 * width) return kMiddle;
    const float heights[2] = {std::abs(ValueOf(end - 1) - ValueOf(end)), std::abs(ValueOf(end + 1) - ValueOf(end))};
    if (std::min(heights[0], heights[1]) < 0.2f * std::max(heights[0], heights[1])) return kMiddle;
    // Bars at 100 and 108 around a space at 103 give 3.5 / 9 = 0.39, a little left of the middle.
    return (PlaceOf(end) - before + 0.5f) / (after - before + 1);
}

// Two valleys away from the centre of the middle guard there is another single space. A lower valley there belongs to
// a wider space, thus to a digit.
bool HypothesisSearch::IsLevelTwoAway(int k, int side, const Balance& balance) const {
    const int neighbour = side == 0 ? k - 1 : k + 1;
    const int second = side == 0 ? k - 2 : k + 2;
    if (!Has(second)) return false;
    if (!balance.usedExtrema[side]) return true;

    // A centre of 60 beside a bar of 160 allows 50: a second valley at 20 passes, one at 5 fails,
    // unless the flattest place between that valley and the bar is at 10 or more.
    const float allowed = std::max(15.0f, 0.5f * std::abs(ValueOf(neighbour) - ValueOf(k)));
    if (ValueOf(k) - ValueOf(second) <= allowed) return true;
    const int flattest = FlattestBetween(neighbour, second);
    return flattest >= 0 && ValueOf(k) - profile[flattest] <= allowed;
}

bool HypothesisSearch::IsCentreGuard(int k) const {
    // The middle guard is space, bar, space, bar, space, so its centre is a valley. A peak there
    // means that its two bars have melted into one, which is accepted only outside deblurred
    // areas.
    if (!IsPeak(k)) {
        const Balance balance = Compare(k, 0, 2, isDeblurredArea ? 0.5f : 0.9f);
        return balance.isBalanced && IsLevelTwoAway(k, 0, balance) && IsLevelTwoAway(k, 1, balance);
    }
    if (isDeblurredArea || !Has(k - 1) || !Has(k + 1)) return false;
    const float before = ValueOf(k - 1), after = ValueOf(k + 1);
    return before > 0 && after > 0 && std::min(before, after) > 0.9f * std::max(before, after);
}

std::vector<int> HypothesisSearch::FindCentres(int middle, float width) const {
    constexpr size_t kMostCentres = 6;
    constexpr float kMostModulesOff = 8;  // on a can that is turned aside
    const int reach = int(kMostModulesOff * width);
    std::vector<int> near;
    for (int k = 0; k < n; ++k) {
        if (std::abs(PlaceOf(k) - middle) <= reach) near.push_back(k);
    }
    if (near.size() <= 1) return near;
    // Nearest first, so the limit of six drops the farthest, and BuildEanUpcHypotheses can tell
    // from centres[0] alone how close the best one is.
    std::stable_sort(near.begin(), near.end(),
                     [&](int a, int b) { return std::abs(PlaceOf(a) - middle) < std::abs(PlaceOf(b) - middle); });
    std::vector<int> centres;
    for (int k : near) {
        if (centres.size() == kMostCentres) break;
        if (IsCentreGuard(k)) centres.push_back(k);
    }
    return centres;
}

// Where the profile leaves the paper outside of this end; -1 when there is no paper.
int HypothesisSearch::FindOuterEdge(int end, int step) const {
    const int bar = IsPeak(end) ? end : end - step;
    if (!Has(bar)) return -1;
    int place = PlaceOf(bar);
    const float paper = step > 0 ? LowestBetween(0, place) : LowestBetween(place, count - 1);
    // Paper at 20 and a highest value of 220 give a level of 80. Walking outwards from the bar,
    // the first pixel at or below it is the edge; running off the profile on either side gives -1.
    const double level = paper + kEdgeShare * (*std::max_element(profile, profile + count) - paper);
    while (place >= 0 && place < count && profile[place] > level) place -= step;
    return place < count ? place : -1;
}

// The guard's space where it shows. Where the guard has melted, its extremum lies anywhere in it or in the first digit.
HypothesisSearch::EndAnchor HypothesisSearch::AnchorAt(int end, int step, float width) const {
    constexpr float kFarthestSpace = 2.3f;  // from the edge
    const int edge = FindOuterEdge(end, step);
    const bool isSpace = !IsPeak(end) && std::abs(PlaceOf(end) - edge) <= kFarthestSpace * width;
    if (edge >= 0 && !isSpace) return {edge, -kEdgeDistance, 0};
    const float fraction = AnchorFraction(end, width);
    // Counted inwards, the outer bar covers 0 to 1 and the space 1 to 2, so at the right end the
    // fraction is turned round: 0.39 gives 1.61. Without an edge a peak lands here too, at 1.5,
    // the middle of the three guard modules.
    return {PlaceOf(end), 1 + (step > 0 ? fraction : 1 - fraction), 1};
}

void HypothesisSearch::BuildEanUpcHypotheses(const int ends[2], float width, uint64_t format,
                                             EanUpcHypothesis hypothesis) {
    const EndAnchor start = AnchorAt(ends[0], 1, width), end = AnchorAt(ends[1], -1, width);
    const int modules = ModuleCountOfFormat(format);
    hypothesis.startPixel = start.pixel;
    hypothesis.startModule = start.module;
    hypothesis.endPixel = end.pixel;
    hypothesis.endModule = modules - end.module;
    hypothesis.startIsLow = start.isLow;
    hypothesis.endIsLow = end.isLow;
    const float moduleWidth = (end.pixel - start.pixel) / (hypothesis.endModule - hypothesis.startModule);
    // In an EAN-13 of 95 modules, a start at pixel 100 and module 1.5 with an end at pixel 468 and
    // module 93.5 gives 368 / 92 = 4 pixels a module, and a middle of 100 + 4 * 46 = 284.
    const int middle = int(start.pixel + moduleWidth * (modules / 2.0f - start.module));
    const std::vector<int> centres = FindCentres(middle, width);
    // When no centre lies within two modules of the expected middle, a hypothesis without one goes
    // in ahead of the others.
    if (centres.empty() || std::abs(PlaceOf(centres[0]) - middle) > 2 * width) hypotheses.push_back(hypothesis);
    for (int centre : centres) {
        hypothesis.midPixel = PlaceOf(centre);
        hypothesis.midFraction = 0.5f;
        hypothesis.midIsHigh = IsPeak(centre) ? 1 : 0;
        hypotheses.push_back(hypothesis);
    }
}

}  // namespace

// Without a code area the profile is treated as not deblurred, so the bars beside the middle have
// to match at 0.9 rather than 0.5. The extrema are changed only in their contrast marks.
int OneD_Debluring::FindEanUpcHypotheses(std::vector<OneDDeblurElement>& extrema,
                                         std::vector<EanUpcHypothesis>& hypotheses) {
    const bool isDeblurredArea = m_codeArea != nullptr && m_codeArea->deblurredArea;
    return HypothesisSearch(m_profile, m_derivative, m_profileCount, isDeblurredArea, extrema, hypotheses).Run();
}

}  // namespace orvane::lvx
