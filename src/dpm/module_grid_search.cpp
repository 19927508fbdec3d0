/*
 * Builds the strips of columns and rows and one pitch for each axis in the decode context. The
 * gaps between dots are tried first if wanted; if they give too few strips, the strips are
 * searched anew in grey projections, and what the dots gave is overwritten. Pitches are then
 * estimated from the strips, corrected and stored as whole pixels before the strips' edges are
 * equalised, fitted, extended and clipped. Axis 0 stands for columns and axis 1 for rows
 * throughout.
 */
#include "dpm/module_grid_search.h"

#include <algorithm>
#include <array>

#include "dpm/dot_grid.h"
#include "dpm/strip_consolidation.h"
#include "dpm/strip_fitting.h"
#include "dpm/strip_search.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

using Pitches = std::array<float, 2>;  // columns, rows

// Mean of the spacings that most others agree with; 0 without any.
float EstimatePitch(const std::vector<ModuleStrip>& strips, int axis) {
    // Spacings of 10, 10, 11 and 22 give 10 as the usual one, which three agree with, and 31 / 3 =
    // 10.3 as the result; 22 is left out as a double step.
    constexpr float kMostRatio = 1.5f;
    std::vector<float> spacings;
    for (size_t i = 1; i < strips.size(); ++i) {
        for (auto line : {&ModuleStrip::leadingLine, &ModuleStrip::trailingLine}) {
            spacings.push_back(
                static_cast<float>(PositionOf(strips[i].*line, axis) - PositionOf(strips[i - 1].*line, axis)));
        }
    }
    // Ascending order lets the smallest spacing win when several have equally many that agree.
    std::sort(spacings.begin(), spacings.end());
    const auto isAlike = [](float a, float b) {
        return a > 0 && b > 0 && std::max(a, b) < kMostRatio * std::min(a, b);
    };
    float usual = 0;
    int most = 1;  // a spacing agrees with itself
    for (float spacing : spacings) {
        const int alike = static_cast<int>(
            std::count_if(spacings.begin(), spacings.end(), [&](float other) { return isAlike(spacing, other); }));
        // If no spacing has another that agrees, usual stays 0, which isAlike refuses, and the
        // result is 0.
        if (alike <= most) continue;
        most = alike;
        usual = spacing;
    }
    float sum = 0;
    int count = 0;
    for (float spacing : spacings) {
        if (!isAlike(usual, spacing)) continue;
        sum += spacing;
        ++count;
    }
    return count == 0 ? 0 : sum / count;
}

// An axis that doesn't tell takes the other one's pitch, or keeps its own.
void EstimateModulePitches(const DPMDecodeContext& context, Pitches& pitches) {
    const Pitches found = {EstimatePitch(context.strips[0], 0), EstimatePitch(context.strips[1], 1)};
    for (int axis = 0; axis < 2; ++axis) {
        if (found[axis] > 0) {
            pitches[axis] = found[axis];
        } else if (found[1 - axis] > 0) {
            pitches[axis] = found[1 - axis];
        }
    }
}

// The standardizer keeps pitches by the edges they cross.
void InitPitches(DPMDecodeContext& context) {
    const CodeAreaStandardizer& standardizer = context.standardizer;
    // Needs at least one edge in the standardizer. Its direction decides which of the two sizes
    // belongs to the columns.
    const bool isFirstEdgeHorizontal = standardizer.edges.front().line.GetLineDirectionStatus() == 0;
    context.pitches[0].fill(standardizer.edgeModuleSizes[isFirstEdgeHorizontal ? 1 : 0]);
    context.pitches[1].fill(standardizer.edgeModuleSizes[isFirstEdgeHorizontal ? 0 : 1]);
}

// Reads only the first entry of each axis; the functions here fill all entries with the same
// value.
Pitches PitchesOf(const DPMDecodeContext& context) {
    return {static_cast<float>(context.pitches[0][0]), static_cast<float>(context.pitches[1][0])};
}

void StorePitches(DPMDecodeContext& context, const Pitches& pitches) {
    // At least 1, because a stored 0 would make the next search take the pitches as not yet set.
    for (int axis = 0; axis < 2; ++axis) context.pitches[axis].fill(std::max(1, MathUtils::round(pitches[axis])));
}

// Pitches far larger than the dots, or of one axis alone, come from strips that hold several modules or parts of one.
void CorrectPitches(DPMDecodeContext& context, Pitches& pitches) {
    constexpr float kMostDots = 2.5f, kMostAnisotropy = 1.9f;
    const float dot = context.standardizer.dotScale;
    if (context.standardizer.noMarks) {
        for (int axis = 0; axis < 2; ++axis) {
            // With dots of 6 the limit is 15. An axis with a pitch of 16 loses its strips and goes
            // on with a pitch of 7.
            if (!(pitches[axis] > kMostDots * dot)) continue;
            context.strips[axis].clear();
            pitches[axis] = dot + 1;
        }
        return;
    }
    const int finer = pitches[1] <= pitches[0] ? 1 : 0;
    // Pitches of 10 and 20 differ too much (20 > 19), so the strips of the finer axis are thinned
    // to 20. Both pitches are then estimated again from what is left.
    if (!(pitches[1 - finer] > kMostAnisotropy * pitches[finer])) return;
    ThinModuleStripsToPitch(context, finer, MathUtils::round(pitches[1 - finer]));
    EstimateModulePitches(context, pitches);
}

void KeepInsidePicture(DPMDecodeContext& context) {
    for (int axis = 0; axis < 2; ++axis) {
        if (context.strips[axis].empty()) continue;
        const int last = (axis == 0 ? context.Grey().GetCols() : context.Grey().GetRows()) - 1;
        OV_LineSegmentEnhanced& lowest = context.strips[axis].front().leadingLine;
        OV_LineSegmentEnhanced& highest = context.strips[axis].back().trailingLine;
        // Each end of the line moves by itself: with a start at -3 and an end at 2, only the start
        // moves, by 3. Only the two outermost lines of an axis are looked at.
        ShiftLine(lowest, axis, std::max(0, -lowest.GetStartPoint()[axis]), std::max(0, -lowest.GetEndPoint()[axis]));
        ShiftLine(highest, axis, std::min(0, last - highest.GetStartPoint()[axis]),
                  std::min(0, last - highest.GetEndPoint()[axis]));
    }
}

bool FindDotGrid(DPMDecodeContext& context) {
    constexpr size_t kFewestStrips = 8;
    FitDotGrid(context);
    // The axis with fewer strips decides; eight are enough, as in a code of 18 by 8.
    if (std::min(context.strips[0].size(), context.strips[1].size()) < kFewestStrips) return false;
    Pitches pitches = PitchesOf(context);
    EstimateModulePitches(context, pitches);
    StorePitches(context, pitches);
    return true;
}

}  // namespace

void SearchModuleGrid(DPMDecodeContext& context, bool& useDotGrid) {
    if (context.pitches[0][0] == 0) InitPitches(context);  // a second search begins with what the first one found
    if (useDotGrid && FindDotGrid(context)) return;
    // Tells the caller that the strips below don't come from the dots, even though it asked for
    // them.
    useDotGrid = false;

    for (int axis = 0; axis < 2; ++axis) {
        context.strips[axis] = SearchModuleStripCandidates(
            context, ProjectGrey(context.Grey(), context.code.boundingBox, axis), axis, context.Grey(), false);
    }
    RetryModuleStripSearch(context);
    Pitches pitches = PitchesOf(context);
    EstimateModulePitches(context, pitches);
    // Works on the unrounded pitches and may clear or thin strips, so it has to come before the
    // strips' edges are worked on.
    CorrectPitches(context, pitches);
    StorePitches(context, pitches);

    EqualiseStripBoundaries(context);
    FitStripEdgesToImage(context);
    ExtendModuleStrips(context);
    // Clipping comes last, so that it meets the final outermost lines.
    KeepInsidePicture(context);
}

}  // namespace orvane::lvx
