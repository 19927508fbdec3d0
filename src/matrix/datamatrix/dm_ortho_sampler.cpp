/*
 * Finds the exact edges and the module counts of a located Data Matrix symbol and makes from them
 * the transform used for sampling. On a copy of the code area the edges are first put onto the
 * symbol's border; then the modules are counted along the top and right timing sides, and the
 * counts are checked against the sizes that exist. A side that can't be counted is looked for
 * again, or derived, from the other one. With a size given beforehand the transform comes straight
 * from the corners; otherwise it is fitted to the module centres.
 */
#include "matrix/datamatrix/dm_ortho_sampler.h"

#include <algorithm>
#include <array>
#include <climits>
#include <cmath>
#include <optional>

#include "main/lvx_barcodezoneformatdetection/edges/code_area_edge_set.h"
#include "main/lvx_barcodezoneformatdetection/edges/small_step_adjuster.h"
#include "matrix/datamatrix/dm_centre_fit.h"
#include "matrix/datamatrix/dm_sizes.h"
#include "oned/rows/run_profile_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovlog.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/probe_line.h"

namespace orvane::lvx {

using matrixcore::ResultPoint;

namespace {

// These values index the area's edges, and the first two also `counts` and `chosen`, where `1 -
// edge` gives the other timing side.
enum Edge { kTop, kRight, kBottom, kLeft };  // the first two are the timing sides

// Counts the modules of a located symbol and checks them. Works on its own copy of the code area.
class ModuleGridLocator {
public:
    // Keeps references to the sampler and the source, so both must outlive it. The size counts as
    // known only when both columns and rows are given.
    ModuleGridLocator(const DMSampler& sampler, const LVX_CodeArea& source)
        : sampler(sampler),
          image(*sampler.image_),
          source(source),
          area(source.Clone()),
          moduleSize(source.moduleSize),
          isSizeKnown(source.dataMatrixColumns >= 1 && source.dataMatrixRows >= 1) {}

    // The order matters: modules are counted along the adjusted edges, and the size check needs
    // both counts.
    bool Locate() { return AdjustEdges() && !sampler.IsStopped() && CountModules() && CheckSize(); }

    const DMSampler& sampler;
    const OVMatrix& image;
    const LVX_CodeArea& source;
    OVRef<LVX_CodeArea> area;
    float moduleSize;
    bool isSizeKnown;
    int counts[2] = {0, 0};  // modules along the timing sides: columns and rows

private:
    // A parallel of a timing side that shows regular modules.
    struct EdgeCandidate {
        OV_LineSegmentEnhanced line;
        RunWidthEstimate profile;
        int moduleCount;
    };

    // Such an edge is neither moved nor counted; its count comes from the known size.
    bool IsPlaced(int edge) const { return isSizeKnown && !source.edgeFlags[edge]; }

    // Onto the border of the symbol, solid sides first. False when one of these lies far from any border; an edge that
    // turns or moves too much for the module size puts all of them back.
    bool AdjustEdges() {
        constexpr int kMostDegrees = 5;
        CodeAreaEdgeSet edges(area.get());
        SmallStepBoundAdjuster adjuster(&edges, &image);
        for (const int edge : {kBottom, kLeft, kTop, kRight}) {
            if (IsPlaced(edge)) continue;
            const OV_LineSegmentEnhanced before = area->GetEdges()[edge];
            const float moved = float(adjuster.AdjustEdge(edge, 1, 1));
            // From kBottom on these are the solid sides. A timing side that moves this far isn't a
            // failure, but puts the edges back below.
            if (edge >= kBottom && moved > 4 * moduleSize) return false;
            if (moved <= moduleSize && area->GetEdges()[edge].CalcAngleBetweenLines(before, 90) <= kMostDegrees)
                continue;
            // Still a success, with the given edges. DeriveFromOther refuses to work from them,
            // though, so both timing sides then have to show their modules.
            area->SetVertices(OVQuadPoints(source.GetVertices()));
            isPutBack = true;
            return true;
        }
        area->InitQuad();
        return true;
    }

    bool CountModules() {
        for (const int edge : {kTop, kRight}) {
            if (IsPlaced(edge)) {
                counts[edge] = edge == kTop ? source.dataMatrixColumns : source.dataMatrixRows;
            } else {
                // A failure leaves the count at 0 and is dealt with below.
                CountAlong(edge, area->GetEdges()[edge]);
            }
        }
        // The modules of one side tell how deep the other one lies.
        if ((counts[0] > 0) != (counts[1] > 0)) {
            const int missing = counts[kTop] > 0 ? kRight : kTop;
            if (CountBesideOther(missing)) {
                area->GetEdges()[missing] = chosen[missing]->line;
                area->InitQuad();
            }
        }
        // With neither side counted this fails, as there is no other side to derive from.
        return (counts[kTop] > 0 || DeriveFromOther(kTop)) && (counts[kRight] > 0 || DeriveFromOther(kRight));
    }

    bool CountBesideOther(int edge) {
        const std::optional<EdgeCandidate>& other = chosen[1 - edge];
        // Empty when the other count came from the known size, because nothing was probed there.
        if (!other) return false;
        OV_LineSegmentEnhanced line = area->GetEdges()[edge];
        const float width = other->profile.regularWidth;
        int depth = int(std::abs(line.CalcDistanceToPoint(other->profile.end)));
        if (other->profile.last % 2 == 0) depth = int(float(depth) - width);
        // Accepted between one and three module widths: with a width of 4 that is a depth of 5 to
        // 11 pixels. Nearer ones were already covered by the parallels of the first count.
        if (!(float(depth) > width && float(depth) < 3 * width)) return false;
        line.TranslateBasedOnDirection(LSTD_RIGHT, depth);
        return CountAlong(edge, line);
    }

    // Tries parallels up to a module further in and takes the middle one of those with regular modules.
    bool CountAlong(int edge, OV_LineSegmentEnhanced line) {
        constexpr int kParallels = 8;
        // An eighth of a module, but at least one pixel. Modules of 16 pixels give the offsets 0,
        // 2 and so on to 14; modules of 4 give 0 to 4, where the module size ends the loop early.
        const int step = std::max(1, int(0.125f * moduleSize));
        std::vector<EdgeCandidate> candidates;
        for (int i = 0; i < kParallels && float(i * step) <= moduleSize; ++i) {
            // The line is the method's own copy, and each move adds to the one before.
            if (i > 0) line.TranslateBasedOnDirection(LSTD_RIGHT, step);
            if (auto candidate = ProbeModules(edge, line)) candidates.push_back(std::move(*candidate));
        }
        if (candidates.empty()) return false;
        // The median keeps single misreadings out: the counts 17, 18, 18, 24 give index 2, so 18.
        // The line and profile of that same candidate are kept with it.
        std::stable_sort(candidates.begin(), candidates.end(),
                         [](const EdgeCandidate& a, const EdgeCandidate& b) { return a.moduleCount < b.moduleCount; });
        chosen[edge] = candidates[candidates.size() / 2];
        counts[edge] = chosen[edge]->moduleCount;
        return true;
    }

    std::optional<EdgeCandidate> ProbeModules(int edge, const OV_LineSegmentEnhanced& line) const {
        constexpr int kLeastScore = 70, kFewestModules = 6;
        OV_BinaryImageProbeLine::ParameterObject settings(&image, line);
        // Edges run clockwise, so the right one starts at the top, away from the solid bottom
        // side. Turned round, its first run begins at a corner of ink like that of the top edge.
        if (edge == kRight) std::swap(settings.start, settings.end);  // both begin at a solid corner
        settings.firstColour = kInk;
        const OV_BinaryImageProbeLine probe(settings, 0);
        const OV_BinaryImageProbeLine::SegmentVec& runs = probe.GetSegmentInfoVector();
        if (runs.empty()) return {};
        // Ink that begins more than two modules from the corner doesn't belong to the start of
        // this side.
        if (settings.start.DistanceTo({runs[0].startX, runs[0].startY}) > 2 * moduleSize) return {};
        EdgeCandidate candidate{line, {}, 0};
        // Hides the member of the same name, the code area, for the rest of the method.
        RunWidthSource source{&runs, nullptr, {}};
        ProbeGrayProfile(source, candidate.profile, -1, -1, 0, 1, false);
        if (candidate.profile.score <= kLeastScore || !(candidate.profile.regularWidth > 0)) return {};
        // Taken from the length of the whole side, not from the number of runs: 100 pixels at a
        // width of 5.1 give 19.6, so 20 modules.
        candidate.moduleCount = MathUtils::round(line.GetRealLength() / candidate.profile.regularWidth);
        if (candidate.moduleCount < kFewestModules) return {};
        return candidate;
    }

    // A side whose modules don't show gets those of the other side's width.
    bool DeriveFromOther(int edge) {
        constexpr int kShortestSide = 8;
        const int other = 1 - edge;
        // Needs at least eight counted modules, and edges that weren't put back, as the lengths
        // below are measured on them.
        if (counts[other] < kShortestSide || isPutBack) return false;
        const float length = area->GetEdges()[edge].GetRealLength();
        const float otherLength = area->GetEdges()[other].GetRealLength();
        const float width = otherLength / float(counts[other]);
        // A width beyond twice the expected one means that the other count was too low to build
        // on.
        if (!(width > 0) || width > 2 * moduleSize) return false;
        if (counts[other] == kShortestSide && otherLength > length) return false;  // always the shorter side
        // If the other side has 20 modules on 80 pixels, the width is 4, and a side of 48 pixels
        // gets 12 modules.
        counts[edge] = MathUtils::round(length / width);
        return counts[edge] > 0;
    }

    bool CheckSize() {
        // These older symbols are squares with an odd number of modules, and the counts are only
        // checked, not corrected.
        if (sampler.isEcc000To140) return counts[0] == counts[1] && counts[0] % 2 == 1;
        constexpr int kMostOffKnownSize = 3;
        int distance = 0;
        const DataMatrixGridSize size = FindNearestDataMatrixSize(counts[0], counts[1], distance);
        // The nearest size is taken however far away it is, unless the size was known: then more
        // than 3 modules of difference refuse the symbol.
        if (isSizeKnown && distance > kMostOffKnownSize) return false;
        counts[0] = size.columns;
        counts[1] = size.rows;
        return SnapToDataMatrixSize(source.sizeSettings.get(), counts[0], counts[1]);
    }

    bool isPutBack = false;
    // Set only for a side that was probed and showed regular modules.
    std::optional<EdgeCandidate> chosen[2];
};

LVXSamplerResult::Points MakeCorners(const OVQuadPoints& vertices, bool keepNegative) {
    LVXSamplerResult::Points corners;
    // Clockwise vertices in the row order that CreateTransform takes: top left, top right, bottom
    // left, bottom right.
    for (const int i : {0, 1, 3, 2}) {
        corners.push_back(MakeOVRefOfObject<ResultPoint>(vertices[i].x, vertices[i].y, keepNegative));
    }
    return corners;
}

// A picture's part behind the border may have been completed: corners outside it are right then.
void KeepInnerCorners(LVX_CodeArea& area, int columns, int rows, LVXSamplerResult::Points& corners) {
    const OVQuadEdges& edges = area.GetEdges();
    // The mean module size of both timing sides, measured before the edges move: 100 / 20 = 5 and
    // 104 / 26 = 4 give 4.5. Each edge then goes in by int(2.25) = 2 pixels, which puts the
    // corners near the centres of the corner modules.
    const float pitch =
        (edges[kTop].GetRealLength() / float(columns) + edges[kRight].GetRealLength() / float(rows)) / 2;
    for (int edge = 0; edge < 4; ++edge) area.TranslateEdge(edge, QED_INWARD, int(0.5f * pitch));
    area.InitQuad();
    for (const OVRef<ResultPoint>& corner : MakeCorners(area.GetVertices(), true)) corners.push_back(corner);
}

}  // namespace

// All four corners are dereferenced and must be set.
OVRef<OVMatrix> DMOrthoSampler::CreateTransform(Point topLeft, Point topRight, Point bottomLeft, Point bottomRight,
                                                int columns, int rows) {
    return CreateGridTransform(*topLeft, *topRight, *bottomLeft, *bottomRight, columns, rows);
}

OVRef<LVXSamplerResult> DMOrthoSampler::SupplementLocationInfo(const LVX_CodeArea& codeArea) {
    if (!image_ || image_->empty()) return {};
    ModuleGridLocator locator(*this, codeArea);
    const bool isLocated = locator.Locate();
    OVLog::m_instance.WriteTextLog(9, "DMOrthoSampler::SupplementLocationInfo corners size %d", isLocated ? 4 : 0);
    if (!isLocated) return {};

    // Taken before KeepInnerCorners, which moves the edges of the same area inwards.
    const LVXSamplerResult::Points corners = MakeCorners(locator.area->GetVertices(), locator.isSizeKnown);
    const int columns = locator.counts[0], rows = locator.counts[1];
    OVRef<OVMatrix> transform;
    // A known size may belong to a symbol that lies partly outside the image, so its corners are
    // used as they are, and the result below permits places outside. Without one, the grid is
    // fitted to the module centres found in the image.
    if (locator.isSizeKnown) {
        transform = CreateTransform(corners[0], corners[1], corners[2], corners[3], columns, rows);
        KeepInnerCorners(*locator.area, columns, rows, cornerList);
    } else {
        transform = FitGridToModuleCentres(*image_, *locator.area, columns, rows);
    }
    const OVRef<LVXSamplerResult> result = MakeDataMatrixSamplerResult(corners, transform, columns, rows);
    result->allowOutsideImage_ = locator.isSizeKnown;
    result->cornerHints_ = cornerList;
    return result;
}

}  // namespace orvane::lvx
