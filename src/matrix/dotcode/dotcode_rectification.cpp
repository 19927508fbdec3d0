/*
 * Redraws the request's image so that the four sides of a symbol land on chosen corners and its
 * modules measure the same along x and y. Each side of the zone is first fitted to its outermost
 * dots, which gives a line and a module size. The sizes decide which axis is rescaled, the
 * crossings of the lines are the source corners, and the corners found by DotCodeSmapler, rescaled
 * likewise, are the target.
 */
#include "matrix/dotcode/dotcode_rectification.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

#include "matrix/datamatrix/dm_run_helpers.h"
#include "matrix/dotcode/dotcode_sampler.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/ov_transform.h"
#include "platform/imaging/probe_line.h"

namespace orvane::lvx {
namespace {

using Runs = OV_BinaryImageProbeLine::SegmentVec;

Runs ProbeLine(const OVMatrix& binary, const OVPoint_<int>& a, const OVPoint_<int>& b) {
    return OV_BinaryImageProbeLine({&binary, a, b}, 0).GetSegmentInfoVector();
}

// Mean length of the dots on a line; 0 without any.
float MeanInkLength(const Runs& runs) {
    int sum = 0, count = 0;
    for (const SegmentInfo& run : runs) {
        if (run.colour != kInk) continue;
        sum += run.length;
        ++count;
    }
    return count > 0 ? static_cast<float>(sum) / count : 0;
}

// From neighbouring runs of dots and gaps that are about as long; 0 without any.
float MeasureSideModuleSize(const Runs& runs, float expected) {
    const auto isAbout = [](int length, float wanted, float most) {
        return length >= 0.7f * wanted && length <= most * wanted;
    };
    // The shortest plausible dot becomes the yardstick for the pairs below; INT_MAX stands for
    // none found.
    int shortest = INT_MAX;
    for (const SegmentInfo& run : runs) {
        if (run.colour == kInk && isAbout(run.length, expected, 1.5f)) shortest = std::min(shortest, run.length);
    }
    if (shortest == INT_MAX) return 0;
    float sum = 0;
    int count = 0;
    for (size_t i = 0; i + 1 < runs.size(); ++i) {
        if (!isAbout(runs[i].length, shortest, 1.5f) || !isAbout(runs[i + 1].length, shortest, 1.5f)) continue;
        // Half of a dot and its gap, so that ink spread cancels out: a dot of 11 and a gap of 9
        // give 10.
        sum += (runs[i].length + runs[i + 1].length) / 2.0f;
        ++count;
    }
    return count > 0 ? sum / count : 0;
}

struct FittedSide {
    OV_LineSegmentEnhanced line;
    float moduleSize = 0;  // 0 = not measured
};

// The line through the outermost dots beside a side of the zone, moved out to the border of their modules.
FittedSide FitDotCodeSideLine(const DotCodeDecodeRequest& request, const OVMatrix& binary, int side) {
    const OVQuadPoints& v = *request.vertices;
    // Sides run clockwise from the top: 0 and 2 move along y, 1 and 3 along x.
    const int axis = side % 2 == 0 ? 1 : 0, inwards = side == 0 || side == 3 ? 1 : -1;
    const int reach = MathUtils::round(request.moduleSize);
    OVPoint_<int> a = v[side], b = v[(side + 1) % 4];
    float best = 0;
    // Tries each pair of end shifts below one module, 100 lines for a module of 10. The longest
    // mean run wins, as a line through the middle of round dots cuts them at their widest. On
    // running out of time the best line so far is used.
    for (int s = 0; s < reach; ++s) {
        if (IsTimeUp(request.hints)) break;
        for (int t = 0; t < reach; ++t) {
            OVPoint_<int> start = v[side], end = v[(side + 1) % 4];
            start[axis] += inwards * s;
            end[axis] += inwards * t;
            const float length = MeanInkLength(ProbeLine(binary, start, end));
            if (length <= best) continue;
            best = length;
            a = start;
            b = end;
        }
    }
    FittedSide fitted{{a, b}};
    if (best <= 0) return fitted;
    // The module size is measured before the line moves out by half a module, while it still runs
    // through the dots.
    AlignLineToDots(binary, a, b, 1 - axis, request.moduleSize);
    fitted.moduleSize = MeasureSideModuleSize(ProbeLine(binary, a, b), request.moduleSize);
    const int margin = MathUtils::round(request.moduleSize / 2);
    a[axis] -= inwards * margin;
    b[axis] -= inwards * margin;
    fitted.line.SetVertices(a, b);
    return fitted;
}

float CombineModuleSizes(float a, float b) { return a > 0 && b > 0 ? (a + b) / 2 : std::max(a, b); }

}  // namespace

void RectifyDotCodeArea(DotCodeDecodeRequest& request, const OVRef<OVMatrix>& binary) {
    constexpr float kLargeModule = 16;
    const std::optional<OVQuadPoints> edges =
        DotCodeSmapler(binary, {}, request.hints).FindDotGridEdges(*request.vertices, request.moduleSize);
    request.quad = edges.value_or(*request.vertices);
    std::array<FittedSide, 4> sides;
    // Has to precede the change of request.moduleSize below, which sets the reach and margin of
    // the fit.
    for (int i = 0; i < 4; ++i) sides[i] = FitDotCodeSideLine(request, *binary, i);

    // Along x and y. Small modules are made larger, large ones smaller.
    const float sizes[2] = {CombineModuleSizes(sides[0].moduleSize, sides[2].moduleSize),
                            CombineModuleSizes(sides[1].moduleSize, sides[3].moduleSize)};
    const bool isLarge = std::min(sizes[0], sizes[1]) > kLargeModule;
    // Sizes of 8 and 10 scale x by 1.25 to reach 10; sizes of 20 and 25 scale y by 0.8 to reach
    // 20. If one size is 0, the other is taken and the ratio stays 1.
    const int scaled = isLarge ? (sizes[0] < sizes[1] ? 1 : 0) : (sizes[1] <= sizes[0] ? 1 : 0);
    const float wanted = sizes[1 - scaled];
    float ratio = 1;
    if (sizes[0] > 0 && sizes[1] > 0) {
        ratio = wanted / sizes[scaled];
        for (OVPoint_<int>& corner : request.quad) corner[scaled] = MathUtils::round(corner[scaled] * ratio);
    }
    if (wanted > 0) request.moduleSize = wanted;

    std::array<OVPoint_<float>, 4> source, target;
    for (int i = 0; i < 4; ++i) {
        // Corner i lies where side i meets the side before it, so corner 0 is top and left.
        ClassifySegmentIntersection(sides[i].line, sides[(i + 3) % 4].line, source[i]);
        target[i].Set(request.quad[i].x, request.quad[i].y);
    }
    // The canvas is scaled by the same ratio as the corners, so the symbol keeps its relative
    // place in it.
    const int width = MathUtils::truncate(request.image->GetCols() * (scaled == 0 ? ratio : 1));
    const int height = MathUtils::truncate(request.image->GetRows() * (scaled == 1 ? ratio : 1));
    request.rectifiedImage = MakeOVRefOfObject<OVMatrix>();
    OVTransform::OVWarpPerspective(*request.image, *request.rectifiedImage,
                                   *OVTransform::GetPerspectiveTransform(source, target), width, height);
}

}  // namespace orvane::lvx
