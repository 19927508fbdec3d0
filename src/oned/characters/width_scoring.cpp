/*
 * Compares windows of measured widths with patterns of module counts and turns the differences
 * into scores from 0 to 100. One way scores single elements, the other pairs of neighbours, and
 * both take up to half of the result away for the summed deviation. The pattern searches slide a
 * window over the widths, keep what scores above 0 and append it to the caller's list, best first.
 * The options behind the context are shared state: scoring clears `lenient`, and some searches set
 * `lenient`, `edgeModuleWidth` or `moduleWidth` before they call the scoring.
 */
#include "oned/characters/width_scoring.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <numeric>

#include "oned/characters/linear_formats.h"
#include "oned/oned_decoder_base.h"
#include "oned/rows/edge_view.h"
#include "oned/rows/run_profile_helpers.h"
#include "platform/base/mathutils.h"
#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

constexpr int kPerfectScore = 100;
// A weight of 8 counts the whole deviation, 6 three quarters of it and 10 a quarter more than it.
constexpr int kStandardWeight = 8;  // eighths of a deviation that count

// Module counts from here on stand for quiet zones and other long elements, which may be longer than written.
constexpr int kLongElement = 10;
constexpr float kVeryWideModules = 22.0f;

// A measured module width may differ that much from the one that the options expect.
constexpr float kLeastScale = 0.3f, kLargestScale = 2.5f;

// The share that fits is squared, so large deviations cost more than in proportion. With 10
// expected, 2 off and weight 8, 8 of 10 fit and the score is 64; 5 off gives 25.
int ScoreElement(int expected, int deviation, int weight) {
    if (expected <= 0) return 0;
    const int fitting = expected - ((weight * deviation) >> 3);
    if (fitting <= 0) return 0;
    const float share = static_cast<float>(fitting) / expected;
    return static_cast<int>(kPerfectScore * share * share);
}

// What the elements of one window add up to.
struct WindowFit {
    // The lowest score starts at the top, so it stays 100 when no element has lowered it.
    int scoreSum = 0, lowestScore = kPerfectScore;
    int64_t deviation = 0;

    void Add(int score, int elementDeviation) {
        scoreSum += score;
        lowestScore = std::min(lowestScore, score);
        deviation += elementDeviation;
    }
    // An element that doesn't fit at all tells by its deviation alone.
    void AddFitting(int score, int elementDeviation) {
        // A score of 0 leaves lowestScore alone but still lowers the mean, because Total divides
        // by the count of all elements.
        if (score > 0) {
            Add(score, elementDeviation);
        } else {
            deviation += elementDeviation;
        }
    }
    // A negative blend weighs mean and lowest score alike.
    int Total(int count, const int* pattern, int moduleWidth, float meanShare = -1) const {
        // The count must be at least 1; the callers refuse empty windows first.
        const int mean = scoreSum / count;
        const int base = meanShare > 0 ? static_cast<int>((1 - meanShare) * lowestScore + meanShare * mean)
                                       : (mean >> 1) + (lowestScore >> 1);
        if (deviation == 0) return base;
        // How much deviation uses up the whole penalty depends on the first element: 10 modules
        // for a short one, 50 or 80 where the pattern begins with a quiet zone, whose width varies
        // far more.
        const int allowedModules = pattern[0] < kLongElement ? 10 : count <= 5 ? 50 : 80;
        // One unit per element is added once there is a deviation. Five elements that are 5 units
        // off in sum, with a module width of 20, use 10 of 200, so a base of 100 falls to 97.5
        // before truncation.
        const double used =
            static_cast<double>(deviation + count) / (static_cast<double>(allowedModules) * moduleWidth);
        return MathUtils::truncate(base - 0.5 * base * std::min(used, 1.0));
    }
};

// Judges the elements of one window in order; the weight of an element lasts until another count sets its own.
class ElementJudge {
public:
    // Keeps the pointers and copies nothing, so both arrays must outlive the judge.
    ElementJudge(int moduleWidth, const int* widths, int count, const int* pattern)
        : mModuleWidth(moduleWidth), mWidths(widths), mCount(count), mPattern(pattern) {}

    int Expected(int i) const { return mPattern[i] * mModuleWidth; }

    // The deviation of a quiet zone beside a narrow one is lessened.
    int Score(int i, int& deviation, int& weight) const {
        // Deviation and weight are changed in place. The caller adds the lessened deviation to its
        // sum, and a raised weight stays for the following elements unless the caller sets it
        // anew.
        if (mPattern[i] < kLongElement) return ScoreElement(Expected(i), deviation, weight);
        const int width = mWidths[i];
        const bool isQuietZone = mPattern[i] == kLongElement;
        if (i > 1 && isQuietZone && mPattern[i - 1] == kLongElement && mWidths[i - 1] < kLongElement * mModuleWidth) {
            deviation = static_cast<int>(deviation / 1.5);
        }
        // A quiet zone that is too short scores in full, yet its deviation still counts in the
        // total. That keeps codes with narrow margins readable at a small loss.
        if (isQuietZone && width < kLongElement * mModuleWidth) return kPerfectScore;
        // Capping the deviation at the expected width lets a long element keep a little with a
        // weight under 8: at weight 6 a quarter of the width still fits, which scores 6.
        const int score = ScoreElement(Expected(i), std::min(deviation, Expected(i)), weight);
        return width > kVeryWideModules * mModuleWidth ? std::min(score, ScoreWithNeighbour(i, weight)) : score;
    }

private:
    int ScoreWithNeighbour(int i, int& weight) const {
        // Without a neighbour, 100 leaves the caller's minimum at the element's own score.
        if (mCount < 2) return kPerfectScore;
        const bool isLast = i == mCount - 1;
        const int neighbour = isLast ? i - 1 : i + 1;
        // The raised weight is the caller's variable, so it counts here and outlasts this call.
        weight += isLast ? 6 : 1;
        const int expected = (mPattern[neighbour] + mPattern[i]) * mModuleWidth;
        return ScoreElement(expected, std::abs(mWidths[neighbour] + mWidths[i] - expected), weight);
    }

    int mModuleWidth;
    const int* mWidths;
    int mCount;
    const int* mPattern;
};

// Width of a module by the window itself; 0 when the pattern is empty or the width isn't credible.
int MeasureModuleWidth(const OnedMatchOptions* options, const int* widths, int count, const int* pattern) {
    const int modules = std::accumulate(pattern, pattern + count, 0);
    if (modules <= 0) return 0;
    // The division rounds down: widths 12, 9 and 10 over three modules give 10. Widths that add up
    // to less than the module count give 0, which callers take as refused.
    const int measured = std::accumulate(widths, widths + count, 0) / modules;
    // With an expected width of 10, a measured 26 or 2 is refused. Without an expected width there
    // is nothing to compare with.
    if (options && options->moduleWidth > 0 &&
        (measured > kLargestScale * options->moduleWidth || measured < kLeastScale * options->moduleWidth)) {
        return 0;
    }
    return measured;
}

// With modules of few pixels all elements are off a little: what counts is the worst of them. -1 for larger ones.
float MeanShareOf(const LVXOnedDecoderBase* decoder) {
    constexpr float kSmallModule = 4;  // pixels
    const LVX_CodeArea* area = decoder ? decoder->mSource.area : nullptr;
    if (!area || !(area->moduleSize > 0 && area->moduleSize < kSmallModule)) return -1;
    // Modules of 2 pixels give the mean a share of 0.3 and the lowest score 0.7. The share stays
    // above 0.1, so Total can't mistake it for the negative value that asks for equal halves.
    return 0.5f - (kSmallModule - area->moduleSize) / 10;
}

// Codes of narrow and wide elements: each is compared with the width measured for its kind. An element that is only
// narrower than narrow, or wider than wide, can't be taken for the other kind.
int ScoreNarrowWide(const OnedFragmentContext& context, const int* widths, int count, const int* pattern) {
    // Needs options; NormalizeElementWidths comes here only when they are set and their mode is 1.
    const OnedMatchOptions& options = *context.options;
    // Wide elements are measured above 1.5 narrow ones of their colour. A smaller mean comes from stripes, of which
    // only the thinner colour has any.
    const int difference = options.wideWidth - options.narrowWidth;
    // Narrow 95 and wide 105 differ by 10, and twice that is less than 95, so they are refused.
    // Narrow 10 and wide 15 just pass.
    if (difference <= 0 || 2 * difference < options.narrowWidth) return 0;
    // Rounding to pixels alone can shift an edge, so the tolerance doesn't fall below one and a
    // half pixels, given in fine units.
    const int pixelTolerance = static_cast<int>(1.5f * options.finePerPixel);
    // With narrow 40 and wide 120, Code 39 accepts 56 units off and the other formats 40, unless
    // the pixel tolerance is larger.
    const int tolerance = options.format == BF_CODE_39 ? std::max(static_cast<int>(0.7f * difference), pixelTolerance)
                                                       : std::max(difference >> 1, pixelTolerance);
    const int weight = options.measureScale ? 6 : kStandardWeight;

    WindowFit fit;
    for (int i = 0; i < count; ++i) {
        const bool isNarrow = pattern[i] == 1;
        const int expected = isNarrow ? options.narrowWidth : options.wideWidth;
        const int excess = widths[i] - expected;
        // With narrow 10 and wide 30, widths of 1 to 9 count as exact narrow and 31 to 49 as exact
        // wide. A width that is just as expected takes the other way and gets 100 there too.
        const bool isExact = isNarrow ? excess < 0 && -excess < difference >> 1 : excess > 0 && excess < difference;
        if (!isExact && std::abs(excess) > tolerance) return 0;
        // Exact elements add their excess as well, so they still cost something in the total.
        fit.AddFitting(isExact ? kPerfectScore : ScoreElement(expected, std::abs(excess), weight), std::abs(excess));
    }
    // The difference between the two widths stands in for the module width, which scales the
    // deviation allowed in Total.
    return fit.Total(count, pattern, difference, MeanShareOf(context.decoder));
}

// Whether every element is about as wide as the pattern wants it; one may be a little off where the options allow it.
// Few windows pass.
bool HaveCloseElements(const OnedMatchOptions* options, int moduleWidth, int widest, const int* widths, int count,
                       const int* pattern) {
    constexpr int kForgivenDeviation = 10;
    bool mayForgive = options && options->tolerateOne;
    for (int i = 0; i < count; ++i) {
        const int deviation = std::abs(std::min(widths[i], widest) - pattern[i] * moduleWidth);
        // Up to the tolerance an element passes freely. Beyond it, one element may be off by at
        // most kForgivenDeviation, in the units of the widths, and the next one ends the check.
        if (deviation <= GetModuleTolerance(pattern[i], moduleWidth)) continue;
        if (!mayForgive || deviation > kForgivenDeviation) return false;
        mayForgive = false;
    }
    return true;
}

// Codes whose elements are one to several modules wide.
int ScoreModular(const OnedFragmentContext& context, const int* widths, int count, const int* pattern) {
    constexpr int kEdgeModule = 10;  // widths between edges are tenths of a module
    constexpr int kHeavyWeight = 10;
    const OnedMatchOptions* options = context.options;
    const bool isLenient = options && options->lenient;
    // Without options, or when they ask for measuring, the window gives its own module width.
    int moduleWidth =
        options && !options->measureScale ? options->moduleWidth : MeasureModuleWidth(options, widths, count, pattern);
    // The measured width has to be checked before it is replaced, because a refused measurement
    // must refuse the window in edge mode too. A lenient score measures again without options, so
    // without the check against the expected width.
    if (options && options->edgeMode) {
        if (options->measureScale && moduleWidth <= 0) return 0;
        moduleWidth = isLenient ? MeasureModuleWidth(nullptr, widths, count, pattern) : kEdgeModule;
    }
    if (moduleWidth <= 0) return 0;
    // MSI elements in edge mode are cut to two modules, so a longer one isn't counted as too wide.
    const int widest = options && options->edgeMode && options->format == BF_MSI_CODE ? 2 * moduleWidth : INT32_MAX;
    if (!isLenient && !HaveCloseElements(options, moduleWidth, widest, widths, count, pattern)) return 0;

    const ElementJudge judge(moduleWidth, widths, count, pattern);
    const bool hasOwnWeights = !isLenient && options && options->measureScale;
    WindowFit fit;
    int weight = kStandardWeight;
    for (int i = 0; i < count; ++i) {
        const int expected = judge.Expected(i);
        int deviation = std::abs(std::min(widths[i], widest) - expected), tolerance = 0;
        // In a lenient score one element costs no more than its expected width, however wide it
        // is.
        if (isLenient) deviation = std::min(deviation, expected);
        if (hasOwnWeights) {
            // The tolerance isn't used here, as HaveCloseElements has tested the elements already.
            // The call is needed for the weight.
            GetFormatModuleThreshold(pattern[i], moduleWidth, &tolerance, &weight);
        } else {
            weight = kStandardWeight;
        }
        // Set after the other choices, so it overrides both the weight of the module count and the
        // standard one.
        if (options && options->heavyWeight) weight = kHeavyWeight;
        const int score = judge.Score(i, deviation, weight);
        // Add lets a score of 0 become the lowest one, unlike AddFitting, so a single element that
        // doesn't fit halves the base when mean and lowest weigh alike.
        fit.Add(score, deviation);
    }
    return fit.Total(count, pattern, moduleWidth, MeanShareOf(context.decoder));
}

// Single elements vary with the ink spread, so one of them may be off.
bool AreSingleElementsClose(int moduleWidth, const int* widths, int count, const int* pattern) {
    int errors = 0;
    for (int i = 0; i < count; ++i) {
        const int modules = pattern[i];
        const int tolerance = modules == 1 || modules == 2 || modules == 4 ? 7 * moduleWidth / 10
                              : modules == 3                               ? 9 * moduleWidth / 10
                                                                           : moduleWidth;
        // A deviation equal to the tolerance already counts as an error. With modules of 10,
        // single and double elements fail from 7 on, and the second failure refuses the window.
        if (std::abs(widths[i] - modules * moduleWidth) >= tolerance && ++errors > 1) return false;
    }
    return true;
}

int PairTolerance(int modules, int moduleWidth) {
    // The index is the sum of modules of a pair, which must not be negative; from 9 on the first
    // entry serves. Three modules of width 100 may be 80 off.
    constexpr int kTenths[] = {14, 6, 8, 8, 9, 10, 11, 12, 13};
    return (modules < 9 ? kTenths[modules] : kTenths[0]) * moduleWidth / 10;
}

// Slides a window over the widths. `judge` scores the window at an index: it fills mMatchScore and mScore of the match
// and tells whether it is kept.
template <class Judge>
bool MatchWindows(const OnedPattern& pattern, int count, int start, int step, std::vector<OnedPattern>& patterns,
                  const Judge& judge) {
    const int length = pattern.mElementCount;
    // A step of 0 would never leave the loop below.
    if (length < 1 || !pattern.mWidthTable || step == 0) return false;
    const size_t earlier = patterns.size();
    // A search from the end takes `start` as the last element of its first window: start 9 and
    // length 3 begin at 7. The distance given to `judge` is counted from there in both directions.
    const int first = step < 0 ? start + 1 - length : start;
    for (int index = first; index >= 0 && index <= count - length; index += step) {
        int matchScore = 0, score = 0;
        if (!judge(index, std::abs(index - first), matchScore, score)) continue;
        OnedPattern& match = patterns.emplace_back();
        // The counts are copied into the match, so the pattern must not have more elements than
        // mValues holds.
        std::copy_n(pattern.mWidthTable, length, match.mValues);
        match.mElementCount = length;
        match.mFirstElement = index;
        match.mLastElement = index + length - 1;
        match.mMatchScore = matchScore;
        match.mScore = score;
        match.mSymbolValue = pattern.mSymbolValue;
    }
    if (patterns.size() == earlier) return false;
    // Matches that were in the list before this search keep their places in front.
    SortPatternsByScore(patterns, earlier);
    return true;
}

// At least 1, because the callers divide by it.
int CountModules(const OnedPattern& pattern) {
    return std::max(std::accumulate(pattern.mWidthTable, pattern.mWidthTable + pattern.mElementCount, 0), 1);
}

}  // namespace

int ScoreWidthPattern(int moduleWidth, const int* widths, int count, const int* pattern, int budget) {
    if (moduleWidth <= 0 || count < 1) return 0;
    const ElementJudge judge(moduleWidth, widths, count, pattern);
    WindowFit fit;
    int weight = kStandardWeight, errors = 0;
    for (int i = 0; i < count; ++i) {
        int deviation = std::abs(widths[i] - judge.Expected(i)), tolerance = 0;
        GetFormatModuleThreshold(pattern[i], moduleWidth, &tolerance, &weight);
        // Every deviation above its tolerance uses up the budget, and one more than the budget
        // refuses the window.
        if (deviation > tolerance && ++errors > budget) return 0;
        const int score = judge.Score(i, deviation, weight);
        // An element that the budget forgives may score 0; AddFitting keeps it from pulling down
        // the lowest score.
        fit.AddFitting(score, deviation);
    }
    return fit.Total(count, pattern, moduleWidth);
}

int NormalizeElementWidths(const OnedFragmentContext& context, const int* widths, int count, const int* pattern) {
    if (count < 1) return 0;
    OnedMatchOptions* options = context.options;
    const int score = options && options->mode == 1 ? ScoreNarrowWide(context, widths, count, pattern)
                                                    : ScoreModular(context, widths, count, pattern);
    // The context is const but its options aren't, so the flag is cleared for the caller too.
    // After a score of 0 it stays set.
    if (score != 0 && options) options->lenient = false;
    return score;
}

int NormalizeElementWidthsEx(const OnedFragmentContext& context, const int* widths, int count, const int* pattern) {
    const OnedMatchOptions& options = *context.options;
    if (count < 3) return 0;
    // In edge mode the caller must have set edgeModuleWidth beforehand, as nothing is measured
    // here; a width of 0 refuses the window.
    const int moduleWidth = options.edgeMode       ? options.edgeModuleWidth
                            : options.measureScale ? MeasureModuleWidth(&options, widths, count, pattern)
                                                   : options.moduleWidth;
    if (moduleWidth <= 0) return 0;
    // A pair can add up well while both of its elements are wrong, so the single ones are checked
    // as well, except where the module width was measured from the window.
    if (!options.measureScale && !AreSingleElementsClose(moduleWidth, widths, count, pattern)) return 0;

    const int pairs = count - 2;  // the last pair says nothing new: a character's width is fixed
    int scoreSum = 0, lowestScore = kPerfectScore, deviationSum = 0;
    bool isOneForgiven = false;
    for (int i = 0; i < pairs; ++i) {
        const int modules = pattern[i] + pattern[i + 1];
        const int64_t expected = static_cast<int64_t>(modules) * moduleWidth;
        if (expected < 1) return 0;
        // When ink widens a bar by 2 and narrows the space beside it by 2, the sum stays the same
        // and the deviation is 0.
        const int64_t deviation = std::abs(widths[i] + widths[i + 1] - expected);
        // In edge mode without measuring, a pair passes until it is off by its own width, where
        // its score has fallen to 0 anyway.
        const int64_t tolerance =
            options.edgeMode && !options.measureScale ? expected : PairTolerance(modules, moduleWidth);
        if (deviation > tolerance) {
            // Just one pair may exceed its tolerance, and by less than 1.4 modules.
            if (!options.tolerateOne || options.measureScale || isOneForgiven || deviation >= 1.4 * moduleWidth)
                return 0;
            isOneForgiven = true;
        }
        const int64_t fitting = expected - std::min(deviation, expected);
        // The square is taken in 64 bits, as widths in fine units would overflow an int. With 40
        // expected and 4 off, 36 fit and the score is 81.
        const int score = static_cast<int>(fitting * fitting * kPerfectScore / (expected * expected));
        scoreSum += score;
        lowestScore = std::min(lowestScore, score);
        deviationSum += static_cast<int>(deviation);
    }
    // With a given module width the worst pair decides four fifths of the base; with a measured
    // one, half.
    const double lowestShare = options.measureScale ? 0.5 : 0.8;
    const int base = static_cast<int>(scoreSum / pairs * (1 - lowestShare) + lowestScore * lowestShare);
    // Deviations weigh one and a half times here, against ten modules. When these are used up,
    // half of the base is gone.
    const double used = std::floor(1.5 * deviationSum) / (10.0 * moduleWidth);
    return static_cast<int>(base - 0.5 * base * std::min(used, 1.0));
}

int DecayScoreByDistance(const OnedFragmentContext& context, int score, int distance, int length) {
    constexpr int kFarFromUpcEnd = 4;
    const bool isEdgeRow = context.options->edgeMode || context.decoder->mUseAltImage;
    // Writes to the decoder as a side effect, and nothing here takes it back when a nearer match
    // follows.
    if (context.options->format == BF_UPC_E && distance >= kFarFromUpcEnd) context.decoder->mConfidenceFactor = 1.3f;
    return DecayScore(score, distance, length, isEdgeRow ? 9 : 6);
}

// A score of 100 at distance 20 of 20 loses the decaying part completely: 40 remains with six
// decaying tenths, 10 with nine. A length of 0 means no decay.
int DecayScore(int score, int distance, int length, int decayedTenths) {
    const int decayed = length > 0 ? score - score * distance / length : score;
    return (decayedTenths * decayed + (10 - decayedTenths) * score) / 10;
}

int ScoreEndWidths(const std::vector<int>& widths, const int* pattern, int length, bool atStart) {
    constexpr int kModuleTenths = 10;
    const int count = static_cast<int>(widths.size());
    if (count < length) return 0;
    // Both ends are compared in scan order, so a stop pattern is not given reversed. One element
    // may be out of tolerance.
    return ScoreWidthPattern(kModuleTenths, widths.data() + (atStart ? 0 : count - length), length, pattern, 1);
}

double EstimateWideElements(const OnedMatchOptions& options, const int* widths, int elements) {
    // Nine elements that sum to 150, with narrow 10 and wide 30, exceed nine narrow ones by 60,
    // which makes three wide elements.
    const int excess = std::accumulate(widths, widths + elements, 0) - elements * options.narrowWidth;
    return static_cast<double>(excess) / std::max(options.wideWidth - options.narrowWidth, 1);
}

void SortPatternsByScore(std::vector<OnedPattern>& patterns, size_t from) {
    for (size_t i = from + 1; i < patterns.size(); ++i) {
        if (patterns[i].mScore <= patterns[i - 1].mScore) continue;
        // A copy is needed, since the shifting below overwrites this place. Only strictly lower
        // scores move, which keeps equal ones in order.
        const OnedPattern pattern = patterns[i];
        size_t place = i;
        for (; place > from && patterns[place - 1].mScore < pattern.mScore; --place)
            patterns[place] = patterns[place - 1];
        patterns[place] = pattern;
    }
}

bool LVXIFragmentDecoder::MatchPatternAt(OnedFragmentContext& context, const ElementWidths& elements, int start,
                                         const OnedPattern& pattern, std::vector<OnedPattern>& patterns, int step) {
    const int* widths = elements.widths;
    // Code 128 is scored by pairs, the other formats by single elements.
    const auto scoreWindow = context.options->format == BF_CODE_128 ? NormalizeElementWidthsEx : NormalizeElementWidths;
    return MatchWindows(
        pattern, elements.count, start, step, patterns, [&](int index, int, int& matchScore, int& score) {
            matchScore = score = std::min(
                scoreWindow(context, widths + index, pattern.mElementCount, pattern.mWidthTable), kPerfectScore);
            return score > 0;
        });
}

bool LVXIFragmentDecoder::MatchPatternReverse(OnedFragmentContext& context, const ElementWidths& elements, int start,
                                              const OnedPattern& pattern, std::vector<OnedPattern>& patterns,
                                              int step) {
    const int* widths = elements.widths;
    const int count = elements.count;
    const bool isCode128 = context.options->format == BF_CODE_128;
    // Code 128 is searched here outside edge mode and in MatchPatternForward within it; each of
    // the two refuses the other case.
    if (isCode128 && context.options->edgeMode) return false;
    const auto scoreWindow = isCode128 ? NormalizeElementWidthsEx : NormalizeElementWidths;
    const int length = pattern.mElementCount;
    const size_t earlier = patterns.size();
    const bool isMatched =
        MatchWindows(pattern, count, start, step, patterns, [&](int index, int distance, int& matchScore, int& score) {
            // Windows are kept by the score before decay, so distance lowers the rank of a match
            // but doesn't drop it.
            matchScore = std::min(scoreWindow(context, widths + index, length, pattern.mWidthTable), kPerfectScore);
            if (matchScore <= 0) return false;
            score = DecayScoreByDistance(context, matchScore, distance, count);
            return true;
        });
    // For Code 128 mAuxFlags takes the module width of the match. The matches are sorted by now,
    // so each finds its widths through its own mFirstElement.
    if (isCode128) {
        const int modules = CountModules(pattern);
        for (size_t i = earlier; i < patterns.size(); ++i) {
            const int* first = widths + patterns[i].mFirstElement;
            patterns[i].mAuxFlags = std::accumulate(first, first + length, 0) / modules;
        }
    }
    return isMatched;
}

bool LVXIFragmentDecoder::MatchPatternForward(OnedFragmentContext& context, const ElementWidths& elements, int start,
                                              const OnedPattern& pattern, std::vector<OnedPattern>& patterns, int step,
                                              bool decay) {
    const int *widths = elements.widths, *edgeWidths = elements.edgeWidths;
    const int count = elements.count;
    OnedMatchOptions& options = *context.options;
    const bool isCode128 = options.format == BF_CODE_128;
    // Edge mode can't work without the second set of widths, which the scoring below reads at the
    // same indices.
    if ((isCode128 && !options.edgeMode) || (options.edgeMode && !edgeWidths)) return false;
    const int length = pattern.mElementCount;
    const int* modules = pattern.mWidthTable;

    const auto scoreCode128 = [&](int index) {
        if (decay && context.edges) {
            // The widths searched from the end are the last ones of the row.
            const EdgeView edges(*context.edges, options.edgesReversed);
            // For a search from the end, index 5 of 20 widths in a row of 60 elements is element
            // 45 of the row.
            const int first = step < 0 ? edges.GetCount() - count + index : index;
            // NormalizeElementWidthsEx reads this width in edge mode, so it has to be set for each
            // window before the scores are taken.
            options.edgeModuleWidth = edges.TenthsOf(first, first + length - 1) / CountModules(pattern);
        }
        return static_cast<int>(0.5 * NormalizeElementWidths(context, widths + index, length, modules) +
                                0.5 * NormalizeElementWidthsEx(context, edgeWidths + index, length, modules));
    };
    const bool rescoresByEdges = !isCode128 && options.edgeMode && !options.measureScale && options.mode == 0;
    return MatchWindows(
        pattern, count, start, step, patterns, [&](int index, int distance, int& matchScore, int& score) {
            matchScore =
                isCode128 ? scoreCode128(index) : NormalizeElementWidths(context, widths + index, length, modules);
            if (matchScore <= 0) return false;
            // The first score, by the stricter rules, decides whether the window is kept; the
            // lenient one by edge widths then replaces it. The flag is set for each window because
            // a score above 0 clears it.
            if (rescoresByEdges) {
                options.lenient = true;
                matchScore = NormalizeElementWidths(context, edgeWidths + index, length, modules);
            }
            matchScore = std::min(matchScore, kPerfectScore);
            score = decay ? DecayScoreByDistance(context, matchScore, distance, count) : matchScore;
            return true;
        });
}

int ScoreWindowAgainstRow(OnedFragmentContext& context, const int* widths, int row) {
    const OnedFragmentParams& params = *context.params;
    const int count = params.elementsPerPattern;
    if (!params.patternTable || row < 0 || row >= params.patternCount || count < 1) return 0;

    const uint64_t format = context.options->format;
    // The EAN and UPC formats share the EAN-13 entry for the size of a character.
    const int characterModules = EntryOf(format & kEanUpcFormats ? uint64_t(BF_EAN_13) : format).characterModules;
    if (characterModules > 0) {
        // The character's whole width gives the module width: 110 units over 11 modules make 10.
        // It stays in the caller's options after the call.
        context.options->moduleWidth = std::accumulate(widths, widths + count, 0) / characterModules;
    }
    // The table is flat: with six elements per pattern, row 3 begins at entry 18.
    const int* pattern = params.patternTable + static_cast<ptrdiff_t>(row) * count;
    return format == BF_CODE_128 ? NormalizeElementWidthsEx(context, widths, count, pattern)
                                 : NormalizeElementWidths(context, widths, count, pattern);
}

}  // namespace orvane::lvx
