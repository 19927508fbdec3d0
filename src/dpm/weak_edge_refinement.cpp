/*
 * Moves edges with few peaks to where the outside is brightest against the inside. Each such edge
 * goes through three passes, each starting from the line found before: two inward with slightly
 * turned lines, then one outward without turning. The edges are joined only after all four are
 * done, so an early return leaves them unjoined.
 */
#include <algorithm>
#include <vector>

#include "dpm/code_area_standardizer.h"
#include "dpm/mark_statistics.h"
#include "dpm/standardizer_helpers.h"
#include "platform/base/mathutils.h"

// An edge without a row of dots to hold on to goes where the grey level changes most.
namespace orvane::lvx {
namespace {

// Positive when the outside is brighter. Each side is averaged per pixel of the line over `depth`,
// then sorted so that the darker half counts; light gaps between dots thus weigh less.
float MeasureSideContrast(const OVMatrix& grey, const OV_LineSegmentEnhanced& line, int depth) {
    constexpr float kDarkestShare = 0.5f;
    const OVPoint_<int> step = StepAcrossLine(line.GetAngle(360));
    std::vector<OVPoint_<int>> pixels;
    line.Pixelate(pixels);
    std::vector<int> outside, inside;
    for (const OVPoint_<int>& pixel : pixels) {
        int sumOutside = 0, sumInside = 0, count = 0;
        ForEachPairAcross(grey, pixel, step, depth, [&](int, int outsideLevel, int insideLevel) {
            sumOutside += outsideLevel;
            sumInside += insideLevel;
            ++count;
        });
        // A pixel without any pair counts as level 0 on both sides instead of dividing by zero.
        outside.push_back(sumOutside / std::max(count, 1));
        inside.push_back(sumInside / std::max(count, 1));
    }
    std::sort(outside.begin(), outside.end());
    std::sort(inside.begin(), inside.end());
    return CalcLeadingPartMean(outside, kDarkestShare) - CalcLeadingPartMean(inside, kDarkestShare);
}

struct Pass {
    float reach;  // modules
    int degrees;
    bool isInward;
};
constexpr Pass kPasses[] = {{0.6f, 6, true}, {0.2f, 6, true}, {1.1f, 0, false}};

EdgeRecord FindStrongestLine(const CodeAreaStandardizer& standardizer, const OV_LineSegmentEnhanced& line,
                             const Pass& pass, int inward, int moduleSize) {
    const float reach = pass.reach * moduleSize;
    // Keeps a pass to 15 positions at most: a reach of 40 pixels is walked in steps of 3.
    const int step = 1 + MathUtils::truncate(reach / 15);
    // The sides are coded so that 4 less one gives the other; 0 has no opposite and stays.
    const int direction = pass.isInward || inward == 0 ? inward : 4 - inward;
    std::vector<OV_LineSegmentEnhanced> candidates = GenerateRotatedEdgeCandidates(line, pass.degrees);
    EdgeRecord best;
    best.line = line;
    for (int moved = 0; moved < reach; moved += step) {
        for (const OV_LineSegmentEnhanced& candidate : candidates) {
            if (!standardizer.IsInsideFrame(candidate)) continue;
            const float contrast = MeasureSideContrast(standardizer.Grey(), candidate, moduleSize / 4);
            // On a tie the earlier candidate stays, which is the one moved less. If none is
            // stronger, the original line is returned.
            if (!(contrast > best.sideContrast)) continue;
            best.sideContrast = contrast;
            best.line = candidate;
        }
        TranslateEdgeCandidates(candidates, direction, step);
    }
    return best;
}

}  // namespace

void CodeAreaStandardizer::RefineWeakEdgesBySideContrast(std::vector<EdgeRecord>& edges, const OVPoint_<int>& centre,
                                                         float contrast) {
    constexpr int kManyPeaks = 6;
    const float strongSide = std::max(120.0f, 1.2f * contrast);
    for (int i = 0; i < 4; ++i) {
        EdgeRecord& edge = edges[i];
        if (edge.peakCount > kManyPeaks) continue;
        const int inward = edge.line.CalcPointPositionStatus(centre);
        if (!IsInsideFrame(edge.line)) return;
        if (edge.sideContrast > strongSide) continue;
        for (const Pass& pass : kPasses) {
            if (IsTimeUp()) return;
            // The whole record is replaced, so of the old one only the line lives on.
            edge = FindStrongestLine(*this, edge.line, pass, inward, ModuleSizeAt(i));
        }
    }
    JoinEdges(edges);
}

}  // namespace orvane::lvx
