/*
 * Sorts a probe line into a type by its runs of ink and paper. Lines that are mostly ink, and
 * those with few runs or hardly any ink, are settled first. The rest is searched for stretches of
 * runs of about one module each; the longest sets the module size, others of its period may join
 * it, and a score from 0 to 100 decides whether the pattern counts. Failing that, the type depends
 * on whether one run covers most of the line.
 */
#include "platform/imaging/probe_line_feature.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

using Runs = OV_BinaryImageProbeLine::SegmentVec;

// Neighbouring runs of one module each. Judged by pairs, one dark and one light run, because spreading ink changes
// the single runs but not the pair.
struct RegularStretch {
    int first = 0, last = -1;  // run numbers
    double period = 0;         // mean length of a pair

    int RunCount() const { return last - first + 1; }
};

// Allows a quarter to three quarters of the period, or one pixel either side of its half where
// that is wider, below a period of 4. A period of 3 allows 0.5 to 2.5, so runs of 1 and 2 pass.
bool IsHalfOf(double period, double run) {
    return run >= std::min(0.25 * period, period / 2 - 1) && run <= std::max(0.75 * period, period / 2 + 1);
}

// Needs a run behind `first`. A result of one run means that no stretch begins here.
RegularStretch StretchFrom(const Runs& runs, int first) {
    RegularStretch stretch{first, first, 0};
    double sum = runs[first].length + runs[first + 1].length;
    stretch.period = sum;
    if (!IsHalfOf(sum, runs[first].length) || !IsHalfOf(sum, runs[first + 1].length)) return stretch;
    stretch.last = first + 1;
    for (int next = first + 2, pairs = 1; next < static_cast<int>(runs.size()); ++next) {
        // Pairs overlap by one run, and the period is their mean so far, so it follows slowly
        // changing widths. At a period of 8 a pair may be off by 2.4, at 4 by 1.6.
        const double pair = runs[next - 1].length + runs[next].length;
        if (std::abs(pair - stretch.period) > std::max(1.6, 0.3 * stretch.period)) break;
        if (!IsHalfOf(stretch.period, runs[next].length)) break;
        sum += pair;
        stretch.period = sum / ++pairs;
        stretch.last = next;
    }
    return stretch;
}

std::vector<RegularStretch> FindRegularStretches(const Runs& runs) {
    std::vector<RegularStretch> stretches;
    for (int first = 0; first + 1 < static_cast<int>(runs.size());) {
        const RegularStretch stretch = StretchFrom(runs, first);
        if (stretch.RunCount() > 1) stretches.push_back(stretch);
        // The next stretch may begin with the last run of this one; `first + 1` moves on where
        // none was found.
        first = std::max(stretch.last, first + 1);
    }
    return stretches;
}

// The longest stretch with the others of its period.
class RegularPart {
public:
    RegularPart(const Runs& runs, const std::vector<RegularStretch>& stretches)
        : mRuns(runs), mIsRegular(runs.size(), false) {
        constexpr int kLeastRunsToJoin = 4;
        // Needs at least one stretch, which the caller checks.
        mLongest = *std::max_element(stretches.begin(), stretches.end(),
                                     [](const auto& a, const auto& b) { return a.RunCount() < b.RunCount(); });
        for (const RegularStretch& stretch : stretches) {
            const bool isLongest = stretch.first == mLongest.first;
            // A longest period of 8 admits others from 6.8 to 9.2.
            const bool hasItsPeriod =
                std::abs(stretch.period - mLongest.period) <= std::max(1.0, 0.15 * mLongest.period);
            if (!isLongest && (stretch.RunCount() < kLeastRunsToJoin || !hasItsPeriod)) continue;
            std::fill(mIsRegular.begin() + stretch.first, mIsRegular.begin() + stretch.last + 1, true);
        }
    }

    double ModulePixels() const { return mLongest.period / 2; }
    int RunCount() const { return static_cast<int>(std::count(mIsRegular.begin(), mIsRegular.end(), true)); }

    // From 0 to 100. With 90 regular and 10 irregular pixels, a mean deviation of 0.1 and balanced
    // colours it is 100 * 0.9 * 0.8 = 72.
    int Value() const {
        double regular = 0;
        for (std::size_t i = 0; i < mRuns.size(); ++i) regular += mIsRegular[i] ? mRuns[i].length : 0;
        const double evenness = std::max(0.0, 1 - 2 * MeanPeriodDeviation());
        return MathUtils::truncate(
            std::round(100 * regular / (regular + IrregularLength()) * evenness * ColourBalance()));
    }

private:
    // What lies beside the pattern doesn't count: margins, cut modules at the ends, and a finder pattern next to it
    // with everything behind.
    double IrregularLength() const {
        const double module = ModulePixels();
        const auto isFinder = [&](int i) {
            return mRuns[i].colour != kPaper && mRuns[i].length >= 4.5 * module && mRuns[i].length <= 9.5 * module;
        };
        int first = 0, last = static_cast<int>(mRuns.size()) - 1;
        const int firstRegular =
            static_cast<int>(std::find(mIsRegular.begin(), mIsRegular.end(), true) - mIsRegular.begin());
        // The search below ends because the longest stretch is marked.
        int lastRegular = last;
        while (!mIsRegular[lastRegular]) --lastRegular;
        // An ink run of 4.5 to 9.5 modules right beside the regular part keeps itself and
        // everything beyond it out of the sum.
        if (firstRegular > 0 && isFinder(firstRegular - 1)) first = firstRegular;
        if (lastRegular < last && isFinder(lastRegular + 1)) last = lastRegular;

        double length = 0;
        for (int i = first; i <= last; ++i) {
            const bool isEnd = i == 0 || i + 1 == static_cast<int>(mRuns.size());
            const bool isMargin = isEnd && (mRuns[i].colour == kPaper || mRuns[i].length <= 1.6 * module);
            if (!mIsRegular[i] && !isMargin) length += mRuns[i].length;
        }
        return length;
    }

    double MeanPeriodDeviation() const {
        constexpr double kRoundingPixels = 0.5;
        double sum = 0;
        int pairs = 0;
        for (std::size_t i = 1; i < mRuns.size(); ++i) {
            if (!mIsRegular[i - 1] || !mIsRegular[i]) continue;
            const double pair = mRuns[i - 1].length + mRuns[i].length;
            // Half a pixel is forgiven: a pair of 9 against a period of 8 adds 0.5 / 8.
            sum += std::max(0.0, std::abs(pair - mLongest.period) - kRoundingPixels) / mLongest.period;
            ++pairs;
        }
        return pairs == 0 ? 0 : sum / pairs;
    }

    // Below 1 when the dark or the light runs shrink to less than half a module.
    double ColourBalance() const {
        double length[2] = {0, 0};
        int count[2] = {0, 0};
        for (std::size_t i = 0; i < mRuns.size(); ++i) {
            if (!mIsRegular[i]) continue;
            // Index 0 is paper, 1 is ink.
            length[mRuns[i].colour != kPaper] += mRuns[i].length;
            ++count[mRuns[i].colour != kPaper];
        }
        if (count[0] == 0 || count[1] == 0) return 1;
        // Dark runs of 1 pixel on average at a module of 4 give 1 / 2, which halves the value.
        return std::min(1.0, std::min(length[0] / count[0], length[1] / count[1]) / (0.5 * ModulePixels()));
    }

    const Runs& mRuns;
    std::vector<bool> mIsRegular;
    RegularStretch mLongest;
};

// From steps along the main axis to pixels along the line.
double StretchOf(const OV_BinaryImageProbeLine& line) {
    const int steps = line.GetPixelLength() - 1;
    return steps > 0 ? line.GetRealLength() / steps : 1.0;
}

}  // namespace

// The first check that fits decides, so their order matters. The type is both returned and stored
// in `out`, whose other fields keep their defaults unless a branch sets them.
int GetProbeLineFeatureType(const OV_BinaryImageProbeLine& line, ProbeLineFeatureInfo& out, bool shortAllowed) {
    constexpr double kSolidInk = 0.9, kBlankInk = 0.03, kLongRunShare = 0.6;
    constexpr int kLeastValue = 50;
    out = {};
    const Runs& runs = line.GetSegmentInfoVector();
    if (runs.empty()) return out.type = PLFT_NO_RUNS;
    const double ink = line.CalcWhitePixelRatio();
    if (ink >= kSolidInk) {
        out.value = static_cast<int>(std::lround(100 * ink));
        return out.type = PLFT_SOLID_EDGE;
    }
    if (runs.size() < 3 || ink <= kBlankInk) return out.type = PLFT_BLANK;

    if (const std::vector<RegularStretch> stretches = FindRegularStretches(runs); !stretches.empty()) {
        const RegularPart part(runs, stretches);
        const int value = part.Value(), runCount = part.RunCount();
        const bool isLong = runCount >= 5;
        if (value >= kLeastValue && (isLong || (shortAllowed && runCount >= 3))) {
            // Three or four runs get half the value, so 80 becomes 40. The result is at most 50,
            // so a short pattern can't score above a long one, which needs at least 50.
            out.value = isLong ? value : std::min(50, value / 2);
            out.moduleSize = static_cast<float>(part.ModulePixels() * StretchOf(line));
            return out.type = isLong ? PLFT_REGULAR_MODULES : PLFT_SHORT_TIMING_PATTERN;
        }
    }
    const auto longest =
        std::max_element(runs.begin(), runs.end(), [](const auto& a, const auto& b) { return a.length < b.length; });
    const bool isOneRun = longest->length > kLongRunShare * static_cast<double>(line.GetPixels().size());
    return out.type = isOneRun ? PLFT_ONE_LONG_RUN : PLFT_NOTHING_KNOWN;
}

}  // namespace orvane::lvx
