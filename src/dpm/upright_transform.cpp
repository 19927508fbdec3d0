/*
 * Builds the perspective from a quad to an upright rectangle. The chosen corner is put first, a
 * rectangle is laid out from its two edges, turned by quarters until that corner is at the top
 * left, and shifted into the picture. Source and target are paired by index, so a change of order
 * has to be made in both.
 */
#include "dpm/upright_transform.h"

#include <algorithm>
#include <utility>

#include "platform/base/ovlinesegment.h"
#include "platform/base/ovquad.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

void TurnFirstCornerToTopLeft(OVQuadPoints& rectangle) {
    const OVPoint_<int> corner = rectangle[0], opposite = rectangle[2];
    // The corner is on the right if two of the other three lie to its left; the test for the
    // bottom is alike.
    const bool isRight = std::count_if(rectangle.begin() + 1, rectangle.end(),
                                       [&](const OVPoint_<int>& p) { return p.x < corner.x; }) >= 2;
    const bool isBottom = std::count_if(rectangle.begin() + 1, rectangle.end(),
                                        [&](const OVPoint_<int>& p) { return p.y < corner.y; }) >= 2;
    if (!isRight && !isBottom) return;
    // Top right takes one quarter turn, bottom right two, bottom left three.
    const int quarterTurns = !isRight ? 3 : isBottom ? 2 : 1;
    const OVPoint_<float> centre((corner.x + opposite.x) / 2, (corner.y + opposite.y) / 2);
    const auto turn = OVTransform::GetRotationMatrix(centre, quarterTurns * 90, 1);
    rectangle = OVTransform::CalOperatePts(rectangle, turn.get());
}

void MoveInsidePicture(OVQuadPoints& rectangle) {
    constexpr int kMargin = 5;
    // Starting from 0, only negative coordinates move the rectangle back: a lowest x of -12
    // becomes 5, one of 30 becomes 35.
    OVPoint_<int> low(0, 0);
    for (const OVPoint_<int>& p : rectangle) low = {std::min(low.x, p.x), std::min(low.y, p.y)};
    for (OVPoint_<int>& p : rectangle) p = {p.x - low.x + kMargin, p.y - low.y + kMargin};
}

}  // namespace

OVQuadPoints LayOutRectangle(const OVPoint_<int>& corner, const OVPoint_<int>& next, const OVPoint_<int>& last) {
    OV_LineSegmentEnhanced along(corner, next), across(corner, last);
    int between = across.GetAngle(360) - along.GetAngle(360);
    if (between < 0) between += 360;
    // Goes to the nearer right angle on the same side: 80 degrees become 90, 280 become 270.
    across.Rotate(LSPA_FIRST, (between < 180 ? 90 : 270) - between);

    const int angle = along.GetAngle(360);
    // Takes the shorter way to horizontal, so an edge pointing left stays so: 170 turns by 10 to
    // 180, 20 turns back to 0.
    const int turn = angle >= 91 && angle <= 269 ? 180 - angle : -angle;
    along.Rotate(LSPA_FIRST, turn);
    across.Rotate(LSPA_FIRST, turn);
    const OVPoint_<int>&a = along.GetEndPoint(), &b = across.GetEndPoint();
    return {corner, a, OVPoint_<int>(a.x + b.x - corner.x, a.y + b.y - corner.y), b};
}

OVRef<OVMatrix> ComputeUprightQuadTransform(const OVQuadPoints& vertices, const std::array<int, 2>& cornerEdges) {
    const auto [first, second] = std::minmax(cornerEdges[0], cornerEdges[1]);
    // Edges 1 and 2 meet at corner 2, with 1 as next and 3 as last. Edges 0 and 3 differ by 3 and
    // meet at corner 0.
    const int corner = second - first == 1 ? second & 3 : 0;
    const int next = second - first == 1 ? (corner + 3) & 3 : 1;
    const int last = second - first == 1 ? (corner + 1) & 3 : 3;
    OVQuadPoints source = {vertices[corner], vertices[next], vertices[(corner + 2) & 3], vertices[last]};

    OVQuadPoints rectangle = LayOutRectangle(source[0], source[1], source[3]);
    if (!OV_Quad(rectangle).IsClockwise()) {
        std::swap(source[1], source[3]);
        std::swap(rectangle[1], rectangle[3]);
    }
    TurnFirstCornerToTopLeft(rectangle);
    MoveInsidePicture(rectangle);
    return OVTransform::GetPerspectiveTransform(source, rectangle);
}

}  // namespace orvane::lvx
