#include "pipeline/code_area.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>

#include "pipeline/geometry_helpers.h"
#include "platform/imaging/ov_draw.h"

namespace orvane::lvx {
namespace {

bool IsNearRightAngle(int degrees) { return std::abs(degrees - 90) <= 2; }

bool HasTwoRightAnglesInARow(const std::array<int, 4>& angles) {
    for (int i = 0; i < 4; ++i) {
        if (IsNearRightAngle(angles[i]) && IsNearRightAngle(angles[(i + 1) % 4])) return true;
    }
    return false;
}

double RelativeDifference(double a, double b) { return a == b ? 0 : std::abs(a - b) / std::min(a, b); }

}  // namespace

LVX_CodeArea::LVX_CodeArea(int imageWidth, int imageHeight) : imageWidth(imageWidth), imageHeight(imageHeight) {}
LVX_CodeArea::LVX_CodeArea(const LVX_CodeArea& other) = default;
LVX_CodeArea& LVX_CodeArea::operator=(const LVX_CodeArea& source) = default;
LVX_CodeArea::~LVX_CodeArea() = default;

void LVX_CodeArea::Init() { maxEdgeLength = INT_MIN; }

void LVX_CodeArea::CalcIntersectionsOfEdges() {
    const auto clampInside = [](int value, int size) { return std::min(std::max(value, 1), std::max(size - 2, 0)); };
    const OVQuadEdges edges = mEdges;
    for (int i = 0; i < 4; ++i) {
        OVPoint_<int>& vertex = mVertices[i];  // stays where the edges are parallel
        CalcLinesIntersection(edges[(i + 3) % 4], edges[i], vertex);
        vertex.x = clampInside(vertex.x, imageWidth);
        vertex.y = clampInside(vertex.y, imageHeight);
    }
    SetEdges();
}

const std::string& LVX_CodeArea::ToText() {
    const OVQuadPoints& v = mVertices;
    char buffer[256];
    std::snprintf(buffer, sizeof buffer, "(%d,%d) (%d,%d) (%d,%d) (%d,%d), %.2f, format %u", v[0].x, v[0].y, v[1].x,
                  v[1].y, v[2].x, v[2].y, v[3].x, v[3].y, static_cast<double>(moduleSize), formats.groups);
    text = buffer;
    return text;
}

OVRef<LVX_CodeArea> LVX_CodeArea::Clone() const { return MakeOVRefOfObject<LVX_CodeArea>(*this); }

void LVX_CodeArea::AssignKeepRefCount(LVX_CodeArea* target) const { *target = *this; }

bool LVX_CodeArea::IsInsideImage() const {
    return std::all_of(mVertices.begin(), mVertices.end(), [this](const OVPoint_<int>& v) {
        return v.x >= 0 && v.x < imageWidth && v.y >= 0 && v.y < imageHeight;
    });
}

bool LVX_CodeArea::CheckRectangular() const {
    if (formats.IsFormat(BFG_DATABAR) || formats.HasAnyFormat(BFG_MAXICODE | BFG_POSTAL)) return false;
    const std::array<int, 4> angles = GetInteriorAngles();
    double sides[4];
    for (int i = 0; i < 4; ++i) sides[i] = mVertices[i].DistanceTo(mVertices[(i + 1) % 4]);

    bool worthRectifying = formats.HasAnyFormat(BFG_LINEAR | BFG_PDF417) || !HasTwoRightAnglesInARow(angles);
    if (formats.HasAnyFormat(BFG_QR)) {
        const bool allEdgesVerified =
            std::all_of(edgeVerified, edgeVerified + 4, [](bool verified) { return verified; });
        worthRectifying = worthRectifying || std::abs(sides[0] - sides[3]) > 5 * moduleSize ||
                          !IsNearRightAngle(angles[0]) || allEdgesVerified;
    } else if (formats.HasAnyFormat(BFG_MICRO_QR) && std::abs(angles[0] - 90) <= 1) {
        worthRectifying = false;
    }
    if (!worthRectifying) return false;

    const int maxAngleError = formats.HasAnyFormat(BFG_LINEAR) ? 10 : 3;
    const bool skewed =
        std::any_of(angles.begin(), angles.end(), [=](int degrees) { return std::abs(degrees - 90) > maxAngleError; });
    constexpr double kMaxSideDifference = 0.25;
    return skewed || RelativeDifference(sides[0], sides[2]) > kMaxSideDifference ||
           RelativeDifference(sides[1], sides[3]) > kMaxSideDifference;
}

int LVX_CodeArea::GetMaxEdgeLength() {
    if (maxEdgeLength >= 0) return maxEdgeLength;
    for (const OV_LineSegmentEnhanced& edge : mEdges) {
        maxEdgeLength = std::max(maxEdgeLength, static_cast<int>(std::floor(edge.GetRealLength() + 0.5f)));
    }
    return maxEdgeLength;
}

bool LVX_CodeArea::IsProcessedBy(const std::string& key) const {
    const auto entry = processedBy.find(key);
    return entry != processedBy.end() && entry->second;
}

void DrawCodeAreaQuad(OVMatrix* canvas, const LVX_CodeArea& area) {
    if (!canvas) return;
    struct GroupColour {
        uint32_t groups;
        int colour[3];
    };
    static constexpr GroupColour kColours[] = {
        {BFG_LINEAR, {0, 255, 0}}, {BFG_PDF417, {255, 0, 0}},  {BFG_DATAMATRIX, {255, 255, 0}},
        {BFG_QR, {0, 0, 255}},     {BFG_AZTEC, {0, 255, 255}}, {0, {177, 66, 33}},
    };
    const auto* entry =
        std::find_if(std::begin(kColours), std::end(kColours) - 1,
                     [&area](const GroupColour& candidate) { return area.formats.IsFormat(candidate.groups); });

    const OVQuadPoints& vertices = area.GetVertices();
    OVDraw::DrawPolygon(*canvas, {vertices.begin(), vertices.end()}, entry->colour, true);
    constexpr int kGreen[3] = {0, 255, 0};
    for (int i = 0; i < 4; ++i) OVDraw::DrawTextStr(*canvas, std::to_string(i), vertices[i], 0.5, kGreen);
}

}  // namespace orvane::lvx
