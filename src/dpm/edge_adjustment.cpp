/*
 * Searches for the border of a code by sampling lines parallel to each edge. AdjustEdgesOutward
 * takes the edges in turn and repeats ProbeOutward until no line further out shows modules or a
 * border is recognised. Each line is first measured by IsUniformLine, which stores its findings in
 * the EdgeRecord; the tests of BorderSearch read them from there, so they need a line that was
 * measured before. Edges recognised as border are noted in axisEdges or timingEdges for the later
 * choice of the solid ones.
 */
#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "dpm/code_area_standardizer.h"
#include "dpm/mark_statistics.h"
#include "dpm/standardizer_helpers.h"
#include "dpm/valley_modules.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovquad.h"

// Moves edges outward while lines further out still show modules, up to the border of the code.
namespace orvane::lvx {
namespace {

constexpr int kInverted = 250;  // from here on a side is empty

float MeanOf(const std::vector<float>& values) { return CalcMeanAndStdDev(values).mean; }

bool HasEmptyDepth(const EdgeRecord& line) {
    return std::any_of(line.depthMeansA.begin(), line.depthMeansA.end(), [](float mean) { return mean > kInverted; });
}

// Only whole modules count: 100 pixels at 12 a module are 8.
int CountModules(const EdgeRecord& edge, float moduleSize) {
    return MathUtils::truncate(edge.line.GetRealLength() / moduleSize);
}

// Valleys a whole number of modules apart.
ValleyList SelectPeriodicValleys(const ValleyList& valleys, float moduleSize) {
    ValleyList periodic;
    if (valleys.positions.empty()) return periodic;
    std::vector<int> byDepth(valleys.positions.size());
    std::iota(byDepth.begin(), byDepth.end(), 0);
    std::stable_sort(byDepth.begin(), byDepth.end(),
                     [&](int a, int b) { return valleys.depths[a] < valleys.depths[b]; });
    // The grid starts from the second deepest valley, so a single outlier can't set it: of depths
    // 20, 60, 35 and 90 it is the one of 60. A lone valley is its own seed.
    const int seed = byDepth.size() < 2 ? 0 : byDepth[byDepth.size() - 2];
    periodic.positions = SelectPeriodicPositions(valleys.positions, seed, moduleSize);
    std::sort(periodic.positions.begin(), periodic.positions.end());
    for (int position : periodic.positions) {
        // Finds the depth that belongs to a position, which requires ascending valley positions
        // that contain each selected one.
        const auto found = std::lower_bound(valleys.positions.begin(), valleys.positions.end(), position);
        periodic.depths.push_back(valleys.depths[found - valleys.positions.begin()]);
    }
    return periodic;
}

// Many positions with uneven gaps are texture.
bool HasUnevenGaps(const std::vector<int>& positions, float moduleSize) {
    constexpr size_t kManyPositions = 8;
    constexpr float kMostDifference = 0.2f, kMostPixels = 2.5f;
    const int whole = MathUtils::truncate(moduleSize);
    // The second condition also keeps the remainder below from dividing by 0.
    if (positions.size() < kManyPositions || whole < 1) return false;
    std::vector<int> gaps;
    for (size_t i = 1; i < positions.size(); ++i) {
        int gap = positions[i] - positions[i - 1];
        const float modules = gap / moduleSize;
        // Folds a gap over several modules down to about one, so that missing dots don't count as
        // unevenness. At 10 pixels a module, 32 becomes 2 + 10 = 12 and 28 becomes 8.
        if (modules > 1.5f) gap = gap % whole + (modules - std::floor(modules) <= 0.5f ? whole : 0);
        gaps.push_back(gap);
    }
    std::vector<float> differences;
    for (size_t i = 1; i < gaps.size(); ++i) differences.push_back(static_cast<float>(std::abs(gaps[i] - gaps[i - 1])));
    ExtremeMeans means;
    CalcExtremePartMeans(differences, 1, means);
    // Both limits must be passed: at modules of 10 pixels the 2.5 pixels decide, at 20 the share
    // does with 4 pixels.
    return means.high / moduleSize > kMostDifference && means.high > kMostPixels;
}

// Pass 0 holds the grid of all valleys, pass 1 that of the deep ones alone. Only the first is
// thrown away as texture, and only the second gives the mean used to compare lines.
void FillGrid(EdgeRecord& line, const std::vector<double>& profile, float contrast, float moduleSize, int modules) {
    const ValleyModules valleys = FindValleyModulePositions(profile, contrast, moduleSize, modules);
    for (int pass = 0; pass < 2; ++pass) {
        ValleyList periodic = SelectPeriodicValleys(pass == 0 ? valleys.all : valleys.deep, moduleSize);
        if (pass == 0 && HasUnevenGaps(periodic.positions, moduleSize)) periodic = {};
        const std::vector<int>& positions = periodic.positions;
        // From 12 to 92 on a profile of 100 covers 0.8. Worked out before the positions are moved
        // away below.
        line.gridCoverage[pass] =
            positions.size() < 2 ? 0 : static_cast<float>(positions.back() - positions.front()) / profile.size();
        line.gridPositions[pass] = std::move(periodic.positions);
        line.gridValues[pass] = std::move(periodic.depths);
    }
    line.gridValueMean = MeanOf(line.gridValues[1]);
}

}  // namespace

// True when the line shows no modules. Callers also rely on the measures it leaves in `line`, even
// where they ignore the answer. The rules after the measuring are tried in order and the first
// that applies decides, so moving one changes the outcome.
bool CodeAreaStandardizer::IsUniformLine(EdgeRecord& line, const EdgeRecord& reference, float contrast,
                                         float lowReference, float moduleSize) {
    const float covered = dotScale / moduleSize;
    const int modules = CountModules(line, moduleSize);
    std::vector<OVPoint_<int>> pixels;
    line.line.Pixelate(pixels);
    if (markRefinement) EraseIrregularBlobsOnLine(pixels);
    std::vector<double> profile = ReadProfile(pixels);
    if (profile.empty()) return true;

    // A copy, because the profile is needed below in its order along the line.
    std::vector<double> sorted = profile;
    ExtremeMeans means;
    // The share of pixels averaged at each end follows the dots: with dots of 6 in modules of 10
    // it is 0.3, or 0.15 when refining marks.
    CalcExtremePartMeans(sorted, markRefinement ? std::max(0.1f, 0.25f * covered) : std::max(1.0f / 6, 0.5f * covered),
                         means);
    line.lowMean = means.low;
    line.highMean = means.high;
    SideProfiles sides = SampleEdgeSideProfiles(line.line, pixels, MathUtils::truncate(0.25 * moduleSize), moduleSize);
    // Positive where the outer side is brighter than the inner one, as at a dark border on bright
    // ground.
    line.sideContrast = sides.outside[0] - sides.inside[0];
    line.sideContrast2 = sides.outside[1] - sides.inside[1];
    line.depthMeansA = std::move(sides.outsideByDepth);
    line.depthMeansB = std::move(sides.insideByDepth);
    // Blank throughout, so there are no extremes to look for.
    if (markRefinement && line.lowMean == 255 && line.highMean == 255 &&
        std::min(sides.outside[0], sides.outside[1]) > kInverted) {
        line.peakCount = line.valleyCount = 0;
        return true;
    }

    // The low and high means above come from the raw profile, while the levels, extremes and grid
    // below come from the smoothed one.
    SmoothProfileMovingAverage(profile, MathUtils::truncate(0.5 * moduleSize));
    const MeanAndDeviation levels = CalcMeanAndStdDev(profile);
    line.profileMean = levels.mean;
    line.profileStdDev = levels.deviation;
    const int separation = GetLeastExtremeSeparation(static_cast<int>(profile.size()));
    const ProfileExtremes extremes = FindProfilePeaksAndValleys(profile, contrast, separation);
    line.peakCount = static_cast<int>(extremes.peaks.size());
    line.valleyCount = static_cast<int>(extremes.valleys.size());
    // Read before FillGrid, because `reference` may be the very record measured here, whose grid
    // mean is then overwritten.
    const float referenceGridValue = reference.gridValueMean, referenceMean = reference.profileMean;
    FillGrid(line, profile, contrast, moduleSize, modules);

    // Much weaker dots than on the reference, with no clear step to the outside: for a reference
    // of 80 the grid mean must be below 36.
    if (!noMarks && 0.45f * referenceGridValue > line.gridValueMean &&
        std::max(30.0f, 1.5f * contrast) > line.sideContrast) {
        return true;
    }
    if (projectionMean < 200 && HasEmptyDepth(line)) return true;
    if (line.sideContrast > 0.8f * contrast && (markRefinement || line.lowMean - lowReference < 30)) return false;
    // Hardly a step between the sides, but clearly brighter than the reference: the line has
    // reached the ground.
    if (0.3f * contrast > line.sideContrast && line.profileMean - referenceMean > 0.8f * contrast) return true;

    // Between two nearly black sides a lack of peaks and valleys doesn't mean that the line is
    // empty.
    const bool hasDarkSides = noMarks && sides.outside[0] < 10 && sides.inside[0] < 10;
    if (line.peakCount < 3 && line.valleyCount < 3) return !hasDarkSides;
    // On 20 modules, (10 - 2) * 0.5 = 4, so five positions on the grid are enough to show modules.
    const int expected = MathUtils::truncate(std::max(1.0, (0.5 * modules - 2) * 0.5));
    if (static_cast<int>(line.gridPositions[0].size()) > expected) return false;
    // A last look with a higher threshold: on 20 modules, fewer than 6 strong peaks or fewer than
    // 6 strong valleys count as uniform.
    const ProfileExtremes strong = FindProfilePeaksAndValleys(profile, 1.5f * contrast, separation);
    return std::min(strong.peaks.size(), strong.valleys.size()) < 0.3 * modules && !hasDarkSides;
}

namespace {

// Recognises border lines for one edge, with the contrast, module size and low level that belong
// to it. A new one is made for each edge, as the module size can differ.
class BorderSearch {
public:
    BorderSearch(CodeAreaStandardizer& standardizer, float contrast, int moduleSize, float lowReference)
        : mStandardizer(standardizer), mContrast(contrast), mModuleSize(moduleSize), mLowReference(lowReference) {}

    bool IsUniform(EdgeRecord& line, const EdgeRecord& reference) const {
        return mStandardizer.IsUniformLine(line, reference, mContrast, mLowReference, static_cast<float>(mModuleSize));
    }

    // A solid border: dark all along or a dot at every module, and nothing beyond.
    bool IsSolidBorderEdge(const EdgeRecord& edge) const {
        const int modules = CountModules(edge, static_cast<float>(mModuleSize));
        const int positions = static_cast<int>(edge.gridPositions[0].size());
        const int extremes = std::max(edge.peakCount, edge.valleyCount);
        const bool hasDots =
            positions > 0.8 * modules && edge.gridCoverage[0] > 0.8f && edge.valleyCount > 0.5 * modules;
        const bool isFlat = 0.3f * mContrast > std::abs(edge.profileMean - mLowReference) &&
                            0.2f * mContrast > edge.highMean - edge.lowMean;
        // Either nearly every module has its dot, or there are so few extremes that the line is
        // dark throughout.
        const bool hasStrongSide = edge.sideContrast2 > 2 * mContrast &&
                                   (positions > 0.8 * modules || 0.2 * modules > extremes) &&
                                   !(mStandardizer.projectionMean < 200 && HasEmptyDepth(edge));
        // With a dot at practically every module the line is accepted without looking beyond: on
        // 20 modules this takes 19 positions and 16 extremes.
        if (hasDots && positions >= modules - 1 && extremes >= 0.8 * modules) return true;
        if (!hasDots && !isFlat && !hasStrongSide) return false;
        // Known by its side alone, the line may lie off the middle of the dots, so the look beyond
        // starts nearer: at 10 - 3 = 7 pixels for modules of 10 and dots of 7.
        const int distance =
            hasDots || isFlat ? mModuleSize : mModuleSize - MathUtils::truncate(mStandardizer.dotScale) / 2;
        // Beyond a row of dots it must also get brighter by half the contrast; minus infinity
        // waives this.
        return IsUniformBeyond(edge, distance, hasDots ? 0.5f * mContrast : -HUGE_VALF);
    }

    // A border of alternating modules: dots two modules apart all along, and nothing beyond.
    bool IsAlternatingBorderEdge(const EdgeRecord& edge, const EdgeRecord& reference) const {
        // Dots less than half as deep as on the reference are not taken for a border.
        if (0.5f * reference.gridValueMean > edge.gridValueMean) return false;
        for (int pass = 0; pass < 2; ++pass) {
            if (edge.gridCoverage[pass] > 0.8f && HasAlternatingGaps(edge.gridPositions[pass]) &&
                IsUniformBeyond(edge, mModuleSize, -HUGE_VALF)) {
                return true;
            }
        }
        return false;
    }

    // Goes on to the last line within the border's dots.
    EdgeRecord PushEdgeToLastModuleRow(const EdgeRecord& edge, bool isSolid) const {
        // Dots of 10 pixels give a reach of 6 in steps of 1, dots of 50 a reach of 30 in steps of
        // 3. The 1 added keeps the step above 0.
        const int reach = MathUtils::round(0.6f * mStandardizer.dotScale), step = reach / 15 + 1;
        const float depth = MeanOf(edge.gridValues[isSolid ? 0 : 1]);
        const int expected = MathUtils::truncate(edge.line.GetRealLength() / static_cast<float>(mModuleSize) - 2.0);
        const bool hasEveryDot = isSolid && edge.gridPositions[0].size() > 0.8 * expected;
        EdgeRecord last = edge, probe = edge;
        // The distance counts from the last line taken and starts again with each, so the edge can
        // go further than one reach. The number of moves is what ends the loop if line after line
        // is taken.
        for (int distance = 0, moves = 0; distance < reach && moves <= 3 * reach; ++moves, distance += step) {
            probe.line.TranslateBasedOnDirection(LSTD_LEFT, step);
            if (!mStandardizer.IsInsideFrame(probe.line)) break;
            bool isUniform = IsUniform(probe, edge);
            // Inside a row of dots both sides look alike, which can pass for uniform. Enough deep
            // dots on the grid overrule that.
            if (0.3f * mContrast > std::abs(probe.sideContrast) &&
                expected <= static_cast<int>(probe.gridPositions[0].size()) && probe.gridValueMean > 0.8f * mContrast) {
                isUniform = false;
            }
            // The dots of a complete row are fading here, so the line already lies at their rim
            // and isn't taken, but the search goes on.
            if (hasEveryDot && 0.65f * depth > MeanOf(probe.gridValues[0]) &&
                probe.profileMean > 0.8f * edge.profileMean) {
                continue;
            }
            if (isUniform) continue;
            last = probe;
            distance = 0;
        }
        return last;
    }

private:
    // Parallel lines half a module, a module and a little more further out, where they lie in the picture.
    bool IsUniformBeyond(const EdgeRecord& edge, int distance, float leastBrightening) const {
        for (double share : {0.5, 1.0, 1.2}) {
            EdgeRecord probe = edge;
            probe.line.TranslateBasedOnDirection(LSTD_LEFT, MathUtils::truncate(share * distance));
            // Lines outside the picture are skipped, so an edge close to its border isn't refused
            // for lack of room.
            if (!mStandardizer.IsInsideFrame(probe.line)) continue;
            const float before = edge.profileMean;
            if (!mStandardizer.IsUniformLine(probe, edge, mContrast, edge.lowMean, static_cast<float>(mModuleSize)) ||
                !(probe.profileMean - before > leastBrightening)) {
                return false;
            }
        }
        return true;
    }

    bool HasAlternatingGaps(const std::vector<int>& positions) const {
        // At modules of 10 pixels the period is 20 and the tolerance 4. Gaps from 16 to 24 fit,
        // and where there are marks also multiples such as 36 to 44, which a missing dot leaves. A
        // list without gaps would pass too, but its coverage of 0 keeps the caller from asking.
        const int period = 2 * mModuleSize, tolerance = MathUtils::round(0.2f * period);
        for (size_t i = 1; i < positions.size(); ++i) {
            const int gap = positions[i] - positions[i - 1], rest = gap % period;
            const bool fits =
                mStandardizer.noMarks ? gap <= period + tolerance : rest <= tolerance || rest >= period - tolerance;
            if (gap < period - tolerance || !fits) return false;
        }
        return true;
    }

    CodeAreaStandardizer& mStandardizer;
    const float mContrast;
    const int mModuleSize;
    const float mLowReference;
};

// Cuts ends off that lie outside the picture. False when too little would be left.
bool ShortenIntoFrame(OV_LineSegmentEnhanced& line, const OVMatrix& image, int step) {
    const int cut = 5 * step;
    for (int end : {LSPA_FIRST, LSPA_SECOND}) {
        const OVPoint_<int>& p = line.GetVertex(end);
        if (p.x >= 1 && p.y >= 1 && p.x < image.GetCols() - 1 && p.y < image.GetRows() - 1) continue;
        if (line.GetRealLength() <= cut) return false;
        line.StretchLength(end, -cut, LSLTM_PIXELS);
    }
    return true;
}

// Joins the edges first, since the quad is built from their start points, which are its corners
// only then. Outward is the side of the edge away from the middle.
int FindOutwardDirection(std::vector<EdgeRecord>& edges, int index) {
    JoinEdges(edges);
    const OV_Quad quad(edges[0].line.GetStartPoint(), edges[1].line.GetStartPoint(), edges[2].line.GetStartPoint(),
                       edges[3].line.GetStartPoint());
    return edges[index].line.CalcPointPositionStatus(quad.GetCentralPoint()) == LSTD_LEFT ? LSTD_RIGHT : LSTD_LEFT;
}

// After kMoved another round starts from the new line; kFailed gives up the whole code.
enum class Outcome { kDone, kMoved, kFailed };

// One round of lines further out: to the next one that shows modules, or to the border.
Outcome ProbeOutward(CodeAreaStandardizer& standardizer, const BorderSearch& search, EdgeRecord& edge,
                     const EdgeRecord& reference, int index, int outward, float darkestQuiet) {
    // Modules of 10 pixels give a reach of 18 in steps of 2. Where that is more than 0.6 of a dot,
    // lines could step over it, so the step is taken from the dots: 1 pixel for dots of 2.
    const int moduleSize = standardizer.ModuleSizeAt(index), reach = MathUtils::round(1.8f * moduleSize);
    int step = reach / 15 + 1;
    if (step / standardizer.dotScale > 0.6f) step = MathUtils::truncate(standardizer.dotScale / 15 + 1);
    int quiet = 0;
    // Quiet lines over about one module in a row end the round early, five of them at modules of
    // 10 and steps of 2.
    for (int distance = step; distance <= reach && quiet < moduleSize / step; distance += step) {
        EdgeRecord probe = edge;
        probe.line.TranslateBasedOnDirection(outward, distance);
        if (!ShortenIntoFrame(probe.line, *standardizer.secondaryImage, step)) return Outcome::kFailed;
        if (!standardizer.IsInsideFrame(probe.line)) continue;
        const bool isUniform = search.IsUniform(probe, reference);
        // While marks are refined no border is looked for, and both lists stay empty.
        if (!standardizer.markRefinement) {
            const bool isSolid = search.IsSolidBorderEdge(probe);
            if (isSolid || search.IsAlternatingBorderEdge(probe, reference)) {
                (isSolid ? standardizer.axisEdges : standardizer.timingEdges).push_back(index);
                edge = search.PushEdgeToLastModuleRow(probe, isSolid);
                edge.score = 0;
                return Outcome::kDone;
            }
        }
        // Any line with more peaks or a darker low part starts the count anew.
        quiet = probe.peakCount <= 2 && probe.lowMean > darkestQuiet ? quiet + 1 : 0;
        if (!isUniform) {
            // The probe replaces the edge together with its measures, and the next round counts
            // its distances from here.
            edge = probe;
            edge.score = 0;
            return Outcome::kMoved;
        }
    }
    return Outcome::kDone;
}

}  // namespace

bool CodeAreaStandardizer::AdjustEdgesOutward(std::vector<EdgeRecord>& edges, float contrast,
                                              const EdgeFlags& enabled) {
    axisEdges.clear();
    timingEdges.clear();
    // The longer pair of edges goes first. If edge 1 is at least as long as edge 0, the order is
    // 1, 3, 0, 2.
    const int longer = edges[0].line.GetRealLength() <= edges[1].line.GetRealLength() ? 1 : 0;
    for (int index : {longer, longer + 2, 1 - longer, 3 - longer}) {
        if (!enabled[index]) continue;
        EdgeRecord& edge = edges[index];
        // Must be read before the edge is measured anew below, which overwrites both.
        const float low = edge.lowMean, high = edge.highMean;
        const int outward = FindOutwardDirection(edges, index);
        const BorderSearch search(*this, contrast, ModuleSizeAt(index), low);
        // Called for the measures alone; the answer doesn't matter for the edge itself.
        search.IsUniform(edge, edge);
        // A copy, because the edge is replaced as it moves while all lines are compared with its
        // start.
        const EdgeRecord reference = edge;
        Outcome outcome = Outcome::kMoved;
        while (outcome == Outcome::kMoved) {
            if (IsTimeUp()) return false;
            // With a low mean of 40 and a high one of 160 a line is quiet only if its low part is
            // above 100, halfway between them.
            outcome = ProbeOutward(*this, search, edge, reference, index, outward, high - 0.5f * std::abs(low - high));
        }
        if (outcome == Outcome::kFailed) return false;
    }
    // The last edge has moved since the previous joining, so the corners are put together once
    // more.
    JoinEdges(edges);
    return true;
}

}  // namespace orvane::lvx
