/*
 * Finds the rectangle that the ink in and close round a zone fills, and puts the zone's corners on
 * it. Ink pixels are gathered from the zone grown by the margin, and the search ends at once if
 * ink also lies in a narrow strip beyond. The rotated rectangle round those pixels gives the
 * corners, unless the zone itself fits the ink better.
 */
#include "main/lvx_barcodezoneformatdetection/small_zone_outline.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/contour.h"

namespace orvane::lvx {
namespace {

using Pixels = std::vector<OVPoint_<float>>;

OV_Quad Grown(const OV_Quad& zone, int margin) {
    OV_Quad grown(zone);
    for (int i = 0; i < 4; ++i) grown.TranslateEdge(i, QED_OUTWARD, static_cast<float>(margin));
    grown.InitQuad();
    return grown;
}

// False when ink reaches over the border.
bool CollectInk(const OVMatrix& image, const OV_Quad& zone, int margin, Pixels& ink) {
    // With a margin of 3, ink up to 3 pixels outside the zone is gathered, while ink between 3 and
    // 5 shows that something runs on past the margin.
    constexpr int kBorder = 2;  // edges turn to whole pixels
    const OV_Quad around = Grown(zone, margin), outside = Grown(zone, margin + kBorder);
    OVRect_<int> box;
    GetBoundingRectOfPoints(box, outside.GetVertices().data(), 4);
    // Clipped to the image, as a grown zone may reach over its edge.
    const int bottom = std::min(box.y + box.height, image.GetRows());
    const int right = std::min(box.x + box.width, image.GetCols());
    for (int y = std::max(box.y, 0); y < bottom; ++y) {
        const uint8_t* row = image.ptr(y);
        for (int x = std::max(box.x, 0); x < right; ++x) {
            if (row[x] != 255 || !outside.IsPointInQuadrilateral({x, y})) continue;
            if (!around.IsPointInQuadrilateral({x, y})) return false;
            ink.emplace_back(static_cast<float>(x), static_cast<float>(y));
        }
    }
    return true;
}

// Turns the half sides by the angle, given in degrees, about the centre: at 90 degrees a 10 by 4
// rectangle has its first corner at the centre + (2, -5).
OVQuadPoints GetCorners(const OVRotatedRect& rect) {
    const double angle = rect.angle * std::numbers::pi / 180, cosine = std::cos(angle), sine = std::sin(angle);
    constexpr int kSides[4][2] = {{-1, -1}, {1, -1}, {1, 1}, {-1, 1}};
    OVQuadPoints corners;
    for (int i = 0; i < 4; ++i) {
        const double along = kSides[i][0] * rect.width / 2, across = kSides[i][1] * rect.height / 2;
        corners[i].Set(MathUtils::round(static_cast<float>(rect.centreX + along * cosine - across * sine)),
                       MathUtils::round(static_cast<float>(rect.centreY + along * sine + across * cosine)));
    }
    return corners;
}

}  // namespace

std::optional<OVQuadPoints> FindSmallZoneOutline(const OVMatrix& image, const OV_Quad& zone, int margin) {
    constexpr size_t kFewestPixels = 20;
    constexpr float kSmallerArea = 0.95f;
    Pixels ink;
    if (!CollectInk(image, zone, margin, ink) || ink.size() < kFewestPixels) return {};
    const OVQuadPoints found = GetCorners(OVContour::OVMinRect(ink));
    // A clearly smaller quad round all ink is a rectangle seen from the side.
    const OV_Quad enclosing = Grown(zone, 1);
    // A trapezium of area 780 whose rectangle has 900 stays below 0.95 * 900 = 855, so it is left
    // alone if no ink lies more than a pixel outside it.
    const bool isTight = zone.GetArea() < kSmallerArea * OV_Quad(found).GetArea() &&
                         std::all_of(ink.begin(), ink.end(), [&enclosing](const OVPoint_<float>& pixel) {
                             return enclosing.IsPointInQuadrilateral({int(pixel.x), int(pixel.y)});
                         });
    if (isTight) return {};
    OVQuadPoints outline = zone.GetVertices();  // keeps the order of the corners
    // Each corner goes to the nearest one found, so the order in which GetCorners lists them
    // doesn't matter.
    for (OVPoint_<int>& corner : outline) {
        corner = *std::min_element(found.begin(), found.end(), [&corner](const auto& a, const auto& b) {
            return a.DistanceTo(corner) < b.DistanceTo(corner);
        });
    }
    return outline;
}

}  // namespace orvane::lvx
