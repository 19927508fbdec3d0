/*
 * Holds the working frame of a code: a binary and a grey picture with the bounds, module sizes and
 * scale that belong to them. EnlargeFrame cuts out the code's surroundings and passes them to
 * ScaleWorkingFrame, which scales pictures and bounds together; the offset and scale then lead
 * back to the earlier coordinates. The code area is changed in place, so whoever shares it sees
 * the new coordinates. The free functions at the end work on lists of four edges in order round
 * the quad.
 */
#include "dpm/code_area_standardizer.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "dpm/mark_statistics.h"
#include "dpm/standardizer_helpers.h"
#include "pipeline/decode_hints.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovquad.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

// Sizes pass an origin of 0, places that of the cut-out: 15 with origin 5 and factor 2 becomes 20.
int ScaledPixel(int coordinate, int origin, float factor) {
    return MathUtils::truncate((double{static_cast<double>(coordinate)} - origin) * factor);
}

}  // namespace

CodeAreaStandardizer::CodeAreaStandardizer(const OVRef<OVMatrix>& primaryImage, const OVRef<OVMatrix>& secondaryImage,
                                           OVContourImg* contourImage, const OVRef<LVX_CodeArea>& codeArea)
    : primaryImage(primaryImage), secondaryImage(secondaryImage), contourImage(contourImage), codeArea(codeArea) {}

CodeAreaStandardizer::~CodeAreaStandardizer() = default;

bool CodeAreaStandardizer::IsTimeUp() const { return lvx::IsTimeUp(contourImage); }

bool CodeAreaStandardizer::IsInsideFrame(const OV_LineSegment& line) const {
    return !line.IsOutOfBounds(secondaryImage->GetCols(), secondaryImage->GetRows());
}

void CodeAreaStandardizer::InitEdgeModuleSizes() {
    constexpr float kMostAnisotropy = 2;
    constexpr int kAngleTolerance = 2;
    const CodeAreaRefinedBounds& bounds = codeArea->refinedBounds;
    const auto [smaller, larger] = std::minmax(bounds.pitchA, bounds.pitchB);
    // Pitches this far apart aren't both believed: 8 and 20 give 8 for both edges, since 20 > 16.
    if (larger > kMostAnisotropy * smaller) {
        std::fill_n(edgeModuleSizes, 2, smaller);
        return;
    }
    const OV_LineSegmentEnhanced firstEdge(bounds.vertices[0], bounds.vertices[1]);
    const int difference = std::abs(firstEdge.GetAngle(180) - bounds.directionA % 180);
    // Directions wrap at 180 degrees: 179 and 1 differ by 178, which counts as 2. An edge that
    // doesn't run along A is taken to run along B. Each entry gets the pitch that crosses its
    // edge, hence B for an edge along A.
    const bool runsAlongA = std::min(difference, 180 - difference) <= kAngleTolerance;
    edgeModuleSizes[0] = runsAlongA ? bounds.pitchB : bounds.pitchA;
    edgeModuleSizes[1] = runsAlongA ? bounds.pitchA : bounds.pitchB;
}

void CodeAreaStandardizer::RaiseModuleSizesToDots() {
    // Makes a module larger than a dot: a dotScale of 7.5 asks for at least 8, one of 8 for at
    // least 9.
    for (int& size : edgeModuleSizes) size = std::max(size, MathUtils::truncate(dotScale + 1));
}

// The pictures must already be cut at the origin, which is given in pixels before scaling. The
// offset, scaleFactor, edgeModuleSizes and dotScale are left to the caller. Both pictures are
// scaled before either is replaced, so a failure changes nothing here.
bool CodeAreaStandardizer::ScaleWorkingFrame(float factor, OVPoint_<int> origin) {
    const auto binary = MakeOVRefOfObject<OVMatrix>(), grey = MakeOVRefOfObject<OVMatrix>();
    if (!OVTransform::Scale(*primaryImage, *binary, factor, factor, OVTransform::kArea) ||
        !OVTransform::Scale(*secondaryImage, *grey, factor, factor, OVTransform::kArea)) {
        return false;
    }
    primaryImage = binary;
    secondaryImage = grey;
    mOwnsSecondaryImage = true;

    CodeAreaRefinedBounds& bounds = codeArea->refinedBounds;
    for (int* size : {&bounds.pitchA, &bounds.pitchB, &bounds.peakMarkWidth, &bounds.peakMarkHeight}) {
        *size = ScaledPixel(*size, 0, factor);
    }
    // Shrinking can truncate a mark size to 0; the pitch, scaled just above, then takes its place.
    if (bounds.peakMarkWidth < 1) bounds.peakMarkWidth = bounds.pitchA;
    if (bounds.peakMarkHeight < 1) bounds.peakMarkHeight = bounds.pitchB;
    const auto move = [&](OVPoint_<int>& p) {
        p = {ScaledPixel(p.x, origin.x, factor), ScaledPixel(p.y, origin.y, factor)};
    };
    std::for_each(bounds.vertices.begin(), bounds.vertices.end(), move);
    std::for_each(bounds.marks.begin(), bounds.marks.end(), move);
    return true;
}

bool CodeAreaStandardizer::EnlargeFrame() {
    constexpr int kFactor = 2;
    CodeAreaRefinedBounds& bounds = codeArea->refinedBounds;
    const PointsExtent code = GetPointsExtent(bounds.vertices);
    const int width = code.Width(), height = code.Height();
    // Leaves half the code's size as a margin: a code 100 wide from x = 300 gives a region from
    // 250, 200 wide.
    const OVPoint_<int> origin(std::max(0, code.minX - width / 2), std::max(0, code.minY - height / 2));
    if (width < 1 || height < 1) return false;

    const OVRect_<int> region(origin.x, origin.y, 2 * width, 2 * height);
    const auto binary = MakeOVRefOfObject<OVMatrix>(*primaryImage, region);
    const auto grey = MakeOVRefOfObject<OVMatrix>(*secondaryImage, region);
    if (binary->empty() || grey->empty()) return false;
    primaryImage = binary;
    secondaryImage = grey;
    if (!ScaleWorkingFrame(kFactor, origin)) return false;

    // The origin is in pixels of the frame before this enlargement, so it is divided by the old
    // scaleFactor, which must be raised only afterwards. At scale 2 an origin of 100 adds 50.
    offset = {offset.x + origin.x / scaleFactor, offset.y + origin.y / scaleFactor};
    scaleFactor *= kFactor;
    for (int& size : edgeModuleSizes) size *= kFactor;
    // The mark sizes were already doubled with the bounds, so no factor here.
    dotScale = static_cast<float>(std::max(bounds.peakMarkWidth, bounds.peakMarkHeight));
    codeArea->imageWidth = secondaryImage->GetCols();
    codeArea->imageHeight = secondaryImage->GetRows();
    return true;
}

std::vector<double> CodeAreaStandardizer::ReadProfile(const std::vector<OVPoint_<int>>& pixels) const {
    std::vector<double> profile;
    profile.reserve(pixels.size());
    for (const OVPoint_<int>& p : pixels) {
        // Places outside the picture are left out, so the profile can be shorter than the pixels
        // and its indices needn't match theirs.
        if (!secondaryImage->isValidPoint(p)) continue;
        const int level = secondaryImage->ptr(p.y)[p.x];
        profile.push_back(markRefinement ? 255 - level : level);
    }
    return profile;
}

// Needs four edges; only their lines are replaced, by those of the quad they form together.
void JoinEdges(std::vector<EdgeRecord>& edges) {
    const OV_Quad quad(OVQuadEdges{edges[0].line, edges[1].line, edges[2].line, edges[3].line});
    for (int i = 0; i < 4; ++i) edges[i].line = quad.GetEdges()[i];
}

bool HasShortEdge(const std::vector<EdgeRecord>& edges) {
    constexpr int kShortestPixels = 3;
    return std::any_of(edges.begin(), edges.end(),
                       [](const EdgeRecord& edge) { return edge.line.GetPixelLength() < kShortestPixels; });
}

// Tells whether edges 0 and 1 still have edges 2 and 3 on the same side as before. An edge that
// moved across its opposite one changes the answer.
bool KeepsOppositeSides(const std::vector<EdgeRecord>& before, const std::vector<EdgeRecord>& after) {
    const auto sideOf = [](const std::vector<EdgeRecord>& edges, int i) {
        return edges[i].line.CalcPointPositionStatus(edges[i + 2].line.GetMidPoint());
    };
    return sideOf(before, 0) == sideOf(after, 0) && sideOf(before, 1) == sideOf(after, 1);
}

}  // namespace orvane::lvx
