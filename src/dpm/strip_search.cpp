/*
 * Turns a one-dimensional grey profile into strips of modules along one axis. Valleys are chained
 * into runs of even pitch; runs of two-edged modules become strips at once, while runs of single
 * valleys only tell which stretches to search for strips between peaks. Both results are then
 * sorted by position, moved from profile to image coordinates, refined on the image, freed of
 * repeats and checked for even widths. The steps share lists, peaks and contrasts kept in the
 * search object, so their order is fixed and an object serves one search. An empty result stands
 * for a profile without a usable pattern.
 */
#include "dpm/strip_search.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "dpm/grid_line_refinement.h"
#include "dpm/mark_statistics.h"
#include "dpm/profile_measures.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

using StripList = std::vector<StripCandidate>;

// Between the highest and the lowest tenth of the profile without its ends; 0 when it is too short to say.
float MeasureProfileContrast(const std::vector<double>& profile) {
    const double size = static_cast<double>(profile.size());
    // The bound of 0.3 keeps the two cuts from meeting on short profiles: 200 samples lose 4 at
    // each end, 3 samples lose none.
    const int cut = MathUtils::truncate(std::min(std::max(2.0, 0.02 * size), 0.3 * size));
    std::vector<double> sorted(profile.begin() + cut, profile.end() - cut);
    std::sort(sorted.begin(), sorted.end());
    const size_t tenth = sorted.size() / 10;
    float sum = 0;
    // Starts at 1, so the single highest and the single lowest value never count. With fewer than
    // ten values left, `tenth` is 0, the loop is skipped and the division is avoided.
    for (size_t i = 1; i <= tenth; ++i) sum += static_cast<float>(sorted[sorted.size() - 1 - i] - sorted[i]);
    return tenth == 0 ? 0 : sum / tenth;
}

// Runs of valleys at even distances: single ones, or pairs that are the two edges of a module.
class ValleyChains {
public:
    // Profile and extremes are held by reference and have to outlive this object.
    ValleyChains(const std::vector<double>& profile, const ProfileExtremes& extremes, float contrast)
        : mProfile(profile), mExtremes(extremes), mContrast(contrast) {}

    struct Run {
        bool isTwoEdged;
        // For two-edged modules one edge each, parallel to `steps`; otherwise the valleys
        // themselves.
        std::vector<int> positions;
        std::vector<ProfileValleyStep> steps;  // of two-edged modules
    };

    // Needs at least one valley, which Run ensures by asking for three. The runs are moved out at
    // the end, so a second call would not start from a clean state.
    std::vector<Run> Find(const ProfileValleyStep& first) {
        const std::vector<int>& valleys = mExtremes.valleys;
        mKind = first;
        Start(first, valleys[0]);
        for (int i = first.isStrip ? 2 : 1; i < static_cast<int>(valleys.size()); ++i) {
            ProfileValleyStep step;
            if (!ClassifyValleyStep(mProfile, mExtremes, i, mContrast, step)) continue;
            // A run of one position has no pitch yet, so a step of the other kind replaces it and
            // nothing is emitted.
            if (mRun.positions.size() == 1 && step.isStrip != mKind.isStrip) {
                Start(step, valleys[i]);
                mKind = step;
            } else if (step.isStrip == mKind.isStrip && Accepts(step, i)) {
                Append(step, valleys[i]);
            } else {
                // The rhythm is broken or the kind has changed. The old run is closed and a new
                // one begins one valley back, so two runs can share a valley. If that valley is a
                // single one, `continue` brings the loop to the breaking valley again; a run of
                // one position then either accepts it or is replaced by it, so the loop can't get
                // stuck.
                const int last = mRun.positions.back();
                Emit();
                --i;
                mKind = {};
                ClassifyValleyStep(mProfile, mExtremes, i, mContrast, mKind);
                Start(mKind, last);
                if (mKind.isStrip) i = mKind.nextValleyIndex;
                continue;
            }
            // The pair has used the valleys up to this index; the loop's own increment then steps
            // past it.
            if (step.isStrip) i = step.nextValleyIndex;
        }
        Emit();
        return std::move(mRuns);
    }

private:
    // The choice of edge comes from mKind, not from the step passed in, so the result depends on
    // what mKind is at the time of the call.
    int EdgeOf(const ProfileValleyStep& step) const { return step.DarkerPosition(mKind.isSecondDarker); }

    void Start(const ProfileValleyStep& step, int valley) {
        mRun = {step.isStrip, {step.isStrip ? EdgeOf(step) : valley}, {}};
        if (step.isStrip) mRun.steps.push_back(step);
    }

    // The second position is taken unseen because it defines the pitch. Later distances may be off
    // by 2 pixels or by less than a fifth: at pitch 20, 23 passes (below 24) and 25 fails. The
    // pixel rule matters for small pitches, where a fifth is less than the rounding of two
    // positions.
    bool Accepts(const ProfileValleyStep& step, int valleyIndex) const {
        constexpr float kMostPixels = 2, kMostRatio = 1.2f;
        if (mRun.positions.size() == 1) return true;
        const std::vector<int>& valleys = mExtremes.valleys;
        const float distance = static_cast<float>(step.isStrip ? std::abs(EdgeOf(step) - mRun.positions.back())
                                                               : valleys[valleyIndex] - valleys[valleyIndex - 1]);
        return std::abs(distance - mPitch) <= kMostPixels ||
               std::max(distance, mPitch) < kMostRatio * std::min(distance, mPitch);
    }

    void Append(const ProfileValleyStep& step, int valley) {
        const int position = step.isStrip ? EdgeOf(step) : valley;
        const float distances = static_cast<float>(mRun.positions.size());
        const float distance = static_cast<float>(std::abs(position - mRun.positions.back()));
        // Running mean over the run: after two distances averaging 10, a third of 12 gives (2 * 10
        // + 12) / 3 = 10.7. The first distance overwrites the pitch left by the run before, which
        // Start doesn't clear.
        mPitch = distances == 1 ? distance : ((distances - 1) * mPitch + distance) / distances;
        mRun.positions.push_back(position);
        if (step.isStrip) mRun.steps.push_back(step);
    }

    // Runs that are too short are dropped silently. The limit depends on mKind, so this has to be
    // called before mKind changes to that of the next run.
    void Emit() {
        constexpr size_t kFewestValleys = 4, kFewestPairs = 3;
        if (mRun.positions.size() >= (mKind.isStrip ? kFewestPairs : kFewestValleys)) mRuns.push_back(mRun);
    }

    const std::vector<double>& mProfile;
    const ProfileExtremes& mExtremes;
    const float mContrast;
    ProfileValleyStep mKind;  // what the run is made of
    Run mRun;
    // Only meaningful once the run has two positions.
    float mPitch = 0;
    std::vector<Run> mRuns;
};

// Mean distance between neighbours of the same list; 0 without any.
float CalcPitch(const std::vector<StripList>& lists) {
    int sum = 0, pairs = 0;
    for (const StripList& strips : lists) {
        for (size_t i = 1; i < strips.size(); ++i, ++pairs) {
            // Both borders count, so one misplaced border has half the effect: strips 10-18 and
            // 30-40 give (20 + 22) / 2 = 21.
            sum += strips[i].leading - strips[i - 1].leading + strips[i].trailing - strips[i - 1].trailing;
        }
    }
    return pairs == 0 ? 0 : static_cast<float>(sum) / (2 * pairs);
}

// One search along one axis. The strips in its lists count from the start of the profile until
// Merge adds the low border of the code. Context, profile and image are only referenced.
class StripSearch {
public:
    StripSearch(const DPMDecodeContext& context, const std::vector<double>& profile, int axis, const OVMatrix& image,
                bool isFiltered)
        : mContext(context),
          mProfile(profile),
          mAxis(axis),
          mImage(image),
          mIsFiltered(isFiltered),
          mCode(context.code.boundingBox),
          mPitch(context.pitches[axis][0]),
          mDotSize(MathUtils::truncate(context.standardizer.dotScale)),
          mLength(static_cast<int>(profile.size())) {}

    std::vector<ModuleStrip> Run() {
        constexpr size_t kFewestExtremes = 3;
        mContrast = MeasureProfileContrast(mProfile);
        if (mContrast <= 0) return {};
        // A low threshold, to keep faint valleys for the chains: 5 at contrast 100, and 0.5 at any
        // contrast below 10.
        ProfileExtremes extremes = FindProfilePeaksAndValleys(mProfile, std::max(0.5f, 0.05f * mContrast), 1);
        if (std::min(extremes.peaks.size(), extremes.valleys.size()) < kFewestExtremes) return {};

        const ProfileValleyStep first = ClassifyFirstValleyStep(mProfile, extremes, mContrast);
        for (const ValleyChains::Run& run : ValleyChains(mProfile, extremes, mContrast).Find(first)) AddRun(run);
        FillGaps();
        return Merge();
    }

private:
    // Single valleys only mark stretches to be searched.
    void AddRun(const ValleyChains::Run& run) {
        StripList strips;
        if (run.isTwoEdged) {
            // Copied on purpose: the edges are moved outwards here while the run stays as it was
            // found.
            for (ProfileValleyStep step : run.steps) {
                ExtendStripToContrastEdge(mImage, step, mAxis, mCode, mPitch);
                strips.push_back({step.firstPosition, step.secondPosition, true});
            }
        } else {
            for (int position : run.positions) strips.push_back({position, position, false});
        }
        // Never an empty list, since Emit asks for three positions or more. FillGaps and Merge
        // rely on this when they look at front() to tell the kind of a list.
        mLists.push_back(std::move(strips));
    }

    // Looks for extremes again with a higher threshold than Run, 16 instead of 5 at contrast 100,
    // because here the peaks themselves become borders of strips.
    void FillGaps() {
        ProfileExtremes extremes = FindProfilePeaksAndValleys(
            mProfile, std::max(2.0f, static_cast<float>(MathUtils::round(0.16f * mContrast))), 1);
        const auto levelAt = [this](const std::vector<int>& positions) {
            std::vector<double> levels;
            for (int position : positions) levels.push_back(mProfile[position]);
            return CalcLeadingPartMean(levels);
        };
        mPeakContrast = levelAt(extremes.peaks) - levelAt(extremes.valleys);
        mPeaks = std::move(extremes.peaks);
        if (mPeaks.size() >= 2) {
            // Peaks close to the ends are taken for the surroundings of the code: at pitch 20 a
            // peak at 11 goes and one at 13 stays. As there are two or more at the start, front()
            // is still valid after pop_back.
            const float nearest = 0.6f * mPitch;
            if (mLength - mPeaks.back() < nearest) mPeaks.pop_back();
            if (mPeaks.front() < nearest) mPeaks.erase(mPeaks.begin());
        }

        const std::vector<StripList> lists = mLists;
        if (lists.empty()) return SearchRange(0, mLength);
        const auto isTwoEdged = [](const StripList& strips) { return strips.front().isTwoEdged; };
        // With two-edged runs alone, just the stretch behind the last strip is searched. This is
        // the one case that sets mTwoEdgedPitch and so turns on the pitch check in SearchRange.
        if (std::all_of(lists.begin(), lists.end(), isTwoEdged)) {
            mTwoEdgedPitch = CalcPitch(lists);
            return SearchRange(lists.back().back().trailing, mLength - 1);
        }
        // A stretch reaches from the strips before it to the strips behind it.
        int lower = mLength, upper = 0;
        // Neighbouring lists of single valleys are joined into one stretch, searched at the next
        // two-edged list or at the end. For single, two-edged, single: the first search goes from
        // 0 to the first trailing border of the second list, the second one from its last trailing
        // border to the end of the profile.
        for (size_t i = 0; i < lists.size(); ++i) {
            if (!isTwoEdged(lists[i])) {
                lower = std::min(lower, i == 0 ? 0 : lists[i - 1].back().trailing);
                upper = std::max(upper, i + 1 == lists.size() ? mLength - 1 : lists[i + 1].front().trailing);
            }
            // An `upper` of 0 means that no stretch is waiting; both limits are reset after a
            // search so that the next stretch starts afresh.
            if ((isTwoEdged(lists[i]) || i + 1 == lists.size()) && upper > 0) {
                SearchRange(lower, upper);
                lower = mLength;
                upper = 0;
            }
        }
    }

    void SearchRange(int lower, int upper) {
        constexpr size_t kManyPositions = 12;
        constexpr float kMostPitchRatio = 1.6f;
        for (std::vector<int>& group : GroupRegularPositions(mPeaks, lower, upper)) {
            std::vector<int> middles;
            // Only long groups try midpoints. If none come back, the peaks stay; if some do, they
            // replace the peaks and the strips between them aren't widened.
            if (group.size() >= kManyPositions) middles = ChooseMidpointPositions(mImage, group, mAxis, mCode);
            const bool isReplaced = !middles.empty();
            if (isReplaced) group = std::move(middles);
            PlaceLines(group, lower, upper);
            StripList strips = MakeStripsBetween(group, !isReplaced);
            if (strips.empty()) continue;
            if (mTwoEdgedPitch > 0) {
                const float pitch = CalcPitch({strips});
                // At a two-edged pitch of 20, groups with a pitch from 12.5 to 32 stay. A group of
                // one strip has pitch 0 and is dropped as well.
                if (!(std::max(pitch, mTwoEdgedPitch) <= kMostPitchRatio * std::min(pitch, mTwoEdgedPitch))) continue;
            }
            mFoundBetween.push_back(std::move(strips));
        }
    }

    // The lines are refined as a set first and one by one only if that fails. Refinement works in
    // image coordinates, so the offset is added before and taken off again in either case.
    void PlaceLines(std::vector<int>& group, int lower, int upper) const {
        const int offset = mCode.Low(mAxis);
        for (int& position : group) position += offset;
        const bool isPlaced = RefineLineSet(mContext.Grey(), group, mAxis, mCode, mDotSize, mIsFiltered);
        for (int& position : group) position -= offset;
        if (isPlaced) return;

        const int radius = MathUtils::truncate(std::max(2.0, 0.1 * mPitch));
        for (size_t i = 0; i < group.size(); ++i) {
            const int before = group[i];
            const int refined = RefineLinePosition(mImage, before + offset, mAxis, mCode, radius, 0.2f) - offset;
            group[i] = std::clamp(refined, lower, upper);
            // From the fifth line on, a refined position that disturbs the spacing is taken back.
            // Lines before it are already final, so an error isn't carried on by later ones.
            if (i >= 4 && BreaksRhythm(group, i)) group[i] = before;
        }
    }

    // Compares with the mean of the three distances before: lines at 0, 20, 40, 60 make 20 usual,
    // so 95 breaks the rhythm (35 > 30). The 2 pixels of slack spare small pitches, such as 5
    // after 3.
    static bool BreaksRhythm(const std::vector<int>& group, size_t i) {
        const float usual = (group[i - 1] - group[i - 4]) / 3.0f,
                    distance = static_cast<float>(group[i] - group[i - 1]);
        return std::max(usual, distance) > 1.5f * std::min(usual, distance) && std::abs(usual - distance) > 2;
    }

    // Wide bright stretches belong to neither neighbour.
    StripList MakeStripsBetween(const std::vector<int>& group, bool widens) const {
        const double tolerance = std::min(2.0, std::max(1.0, 0.1 * mPeakContrast));
        // Needs at least two positions in the group, as their number less one is the divisor.
        const int pitch = (group.back() - group.front()) / (static_cast<int>(group.size()) - 1);
        const int leastWidth = mIsFiltered ? MathUtils::truncate(0.2 * pitch) : 4;
        // Grows a flat stretch around a position. Levels are compared with the one at the start,
        // not with the last neighbour, so a gentle slope can't carry it along. A stretch narrower
        // than leastWidth counts as the position alone.
        const auto stretchAt = [&](int position) {
            int left = position, right = position;
            if (!widens || position < 0 || position >= mLength) return std::pair(position, position);
            const double level = mProfile[position];
            while (left > 0 && std::abs(mProfile[left - 1] - level) < tolerance) --left;
            while (right + 1 < mLength && std::abs(mProfile[right + 1] - level) < tolerance) ++right;
            return right - left >= leastWidth ? std::pair(left, right) : std::pair(position, position);
        };
        StripList strips;
        for (size_t i = 1; i < group.size(); ++i) {
            // From the right end of one bright stretch to the left end of the next: stretches
            // 18-23 and 38-43 give the strip 23-38.
            strips.push_back({stretchAt(group[i - 1]).second, stretchAt(group[i]).first, false});
        }
        return strips;
    }

    // Lists of single valleys have done their work in FillGaps and go first; found strips take
    // their place. Sorting comes before the numbering, so candidateIndex rises along the axis and
    // is shared by the strips of one list.
    std::vector<ModuleStrip> Merge() {
        std::erase_if(mLists, [](const StripList& strips) { return !strips.front().isTwoEdged; });
        std::move(mFoundBetween.begin(), mFoundBetween.end(), std::back_inserter(mLists));
        std::stable_sort(mLists.begin(), mLists.end(),
                         [](const StripList& a, const StripList& b) { return a.front().leading < b.front().leading; });
        const int offset = mCode.Low(mAxis);
        std::vector<ModuleStrip> merged;
        for (size_t i = 0; i < mLists.size(); ++i) {
            for (StripCandidate& strip : mLists[i]) {
                strip.leading += offset;
                strip.trailing += offset;
            }
            RefineStripCandidateList(mImage, mLists[i], mAxis, mCode, mDotSize);
            for (const StripCandidate& candidate : mLists[i]) {
                ModuleStrip strip;
                strip.leadingLine = LineAcross(mAxis, candidate.leading, mCode);
                strip.trailingLine = LineAcross(mAxis, candidate.trailing, mCode);
                strip.isTwoEdged = candidate.isTwoEdged;
                strip.candidateIndex = static_cast<int>(i);
                merged.push_back(strip);
            }
        }
        DropRepeated(merged);
        // Refinement may leave borders crossed; such strips go before the widths are compared. A
        // width of zero stays.
        std::erase_if(merged, [this](const ModuleStrip& strip) { return WidthOf(strip, mAxis) < 0; });
        // One uneven pair of neighbours discards the whole result, not just that pair.
        return HasEvenWidths(merged) ? merged : std::vector<ModuleStrip>();
    }

    void DropRepeated(std::vector<ModuleStrip>& strips) const {
        const auto isSameLine = [this](const OV_LineSegment& a, const OV_LineSegment& b) {
            return std::abs(PositionOf(a, mAxis) - PositionOf(b, mAxis)) <= 1;
        };
        // Goes backwards so that erasing doesn't shift strips still to be compared; for three
        // strips i is 2, then 1. Of two repeated neighbours the later one goes, and both borders
        // have to agree within a pixel.
        for (size_t i = strips.size(); i-- > 1;) {
            if (isSameLine(strips[i].leadingLine, strips[i - 1].leadingLine) &&
                isSameLine(strips[i].trailingLine, strips[i - 1].trailingLine)) {
                strips.erase(strips.begin() + i);
            }
        }
    }

    // Beside a width of 10, 18 passes and 19 fails. Zero beside any other width fails. Fewer than
    // two strips always pass.
    bool HasEvenWidths(const std::vector<ModuleStrip>& strips) const {
        constexpr double kMostRatio = 1.85;
        for (size_t i = 1; i < strips.size(); ++i) {
            const int a = WidthOf(strips[i - 1], mAxis), b = WidthOf(strips[i], mAxis);
            if (std::max(a, b) > kMostRatio * std::min(a, b)) return false;
        }
        return true;
    }

    const DPMDecodeContext& mContext;
    const std::vector<double>& mProfile;
    const int mAxis;
    const OVMatrix& mImage;
    const bool mIsFiltered;
    const PointsExtent& mCode;
    const int mPitch, mDotSize, mLength;
    // mTwoEdgedPitch stays 0, which means no check, unless all runs are two-edged.
    float mContrast = 0, mPeakContrast = 0, mTwoEdgedPitch = 0;
    std::vector<int> mPeaks;
    // Kept apart until Merge, so that searching a stretch doesn't change the lists that define the
    // stretches.
    std::vector<StripList> mLists, mFoundBetween;
};

}  // namespace

std::vector<ModuleStrip> SearchModuleStripCandidates(const DPMDecodeContext& context,
                                                     const std::vector<double>& profile, int axis,
                                                     const OVMatrix& image, bool isFiltered) {
    if (profile.size() < 3) return {};
    return StripSearch(context, profile, axis, image, isFiltered).Run();
}

}  // namespace orvane::lvx
