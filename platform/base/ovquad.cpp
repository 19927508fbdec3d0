/*
 * Keeps a quadrilateral as four vertices and four edges, where edge i runs from vertex i to vertex
 * i + 1. Moving edges leaves the vertices alone until InitQuad intersects neighbouring edges and
 * rebuilds both; SetVertices goes the other way and derives the edges. Area, convexity, point
 * position and cell coverage read the vertices, so code that moves edges must call InitQuad before
 * it asks for them. Indexes wrap with & 3, so (i + 3) & 3 is the previous corner or edge.
 */
#include "platform/base/ovquad.h"

#include <algorithm>
#include <cmath>

#include "platform/base/hash.h"
#include "platform/base/infiniteline.h"
#include "platform/base/point_bounds.h"

namespace orvane {
namespace {

// Positive when the way from a to b turns clockwise around the corner as displayed: corner (0,0),
// a (10,0), b (10,10) gives 100.
double CrossAt(const OVPoint_<int>& corner, const OVPoint_<int>& a, const OVPoint_<int>& b) {
    return Cross(a.Real() - corner.Real(), b.Real() - corner.Real());
}

// Twice the area, positive for quads that run clockwise as displayed.
double SignedDoubleArea(const OVQuadPoints& v) { return CrossAt(v[0], v[1], v[2]) + CrossAt(v[0], v[2], v[3]); }

// The sums are 64 bits wide because four int coordinates can exceed an int. The division truncates
// toward zero.
OVPoint_<int> MeanOf(const OVQuadPoints& v) {
    std::int64_t x = 0, y = 0;
    for (const OVPoint_<int>& p : v) {
        x += p.x;
        y += p.y;
    }
    return {static_cast<int>(x / 4), static_cast<int>(y / 4)};
}

// The projection of the point decides whether an end or the line itself is nearest. A side of
// length 0 has along == 0 and returns at the first test, before the division. For point (5,2) and
// side (0,0)-(10,0), across is -20 and the result 400 / 100 = 4.
double SquaredDistanceToSide(const OVPoint_<int>& point, const OVPoint_<int>& a, const OVPoint_<int>& b) {
    const double dx = static_cast<double>(b.x) - a.x, dy = static_cast<double>(b.y) - a.y;
    const double px = static_cast<double>(point.x) - a.x, py = static_cast<double>(point.y) - a.y;
    const double squaredLength = dx * dx + dy * dy, along = px * dx + py * dy;
    if (along <= 0) return px * px + py * py;
    if (along >= squaredLength) return (px - dx) * (px - dx) + (py - dy) * (py - dy);
    const double across = px * dy - py * dx;
    return across * across / squaredLength;
}

bool IsInsideByCrossings(const OVQuadPoints& v, const OVPoint_<int>& point) {
    bool isInside = false;
    for (int i = 0; i < 4; ++i) {
        const OVPoint_<int>&a = v[i], &b = v[(i + 1) & 3];
        // A vertex exactly on the point's row counts as not below it, so a ray through a vertex is
        // not counted twice, and horizontal sides are skipped.
        if ((a.y > point.y) == (b.y > point.y)) continue;
        // A ray to the right passes the side when the point lies left of it.
        const double side = CrossAt(point, a, b);
        if (b.y > a.y ? side > 0 : side < 0) isInside = !isInside;
    }
    return isInside;
}

struct Span {
    // Starts reversed, so the first Add sets both ends.
    double low = HUGE_VAL, high = -HUGE_VAL;
    void Add(double x) {
        low = std::min(low, x);
        high = std::max(high, x);
    }
};

// Everything between the quad's sides within a band of rows.
Span SpanInBand(const OVQuadPoints& v, double top, double bottom) {
    // Just the outermost crossings are kept, so a notch in a concave quad counts as covered.
    Span span;
    for (int i = 0; i < 4; ++i) {
        const OVPoint_<int>*upper = &v[i], *lower = &v[(i + 1) & 3];
        if (upper->y > lower->y) std::swap(upper, lower);
        // A horizontal side gets past this test when it lies within the band; both ends are then
        // taken as they are, and the division by dy == 0 is not reached.
        if (lower->y < top || upper->y > bottom) continue;
        const double dx = static_cast<double>(lower->x) - upper->x, dy = static_cast<double>(lower->y) - upper->y;
        // Ends outside the band are replaced by the crossing with its edge. Side (0,0)-(10,20) in
        // the band 5 to 10 adds 2.5 and 5.
        span.Add(upper->y >= top ? upper->x : upper->x + dx * (top - upper->y) / dy);
        span.Add(lower->y <= bottom ? lower->x : upper->x + dx * (bottom - upper->y) / dy);
    }
    return span;
}

// Rows and columns of cells that hold the quad's bounding box.
struct CellRange {
    std::int64_t firstRow, lastRow, firstColumn, lastColumn;

    // Cells are 2^exponent pixels wide. The shift rounds down, so with exponent 4 pixel -1 falls
    // in cell -1, not in cell 0. A negative width or height means no limit in that direction.
    CellRange(const OVQuadPoints& v, int exponent, int width, int height) {
        const PointBounds<int> box(v);
        firstRow = box.top >> exponent;
        lastRow = box.bottom >> exponent;
        firstColumn = box.left >> exponent;
        lastColumn = box.right >> exponent;
        if (height >= 0) Clip(firstRow, lastRow, height, exponent);
        if (width >= 0) Clip(firstColumn, lastColumn, width, exponent);
    }
    // A box beyond the image leaves last below first. Without the clamps, two negative extents
    // would multiply to a positive count.
    std::int64_t Count() const {
        return std::max<std::int64_t>(lastRow - firstRow + 1, 0) *
               std::max<std::int64_t>(lastColumn - firstColumn + 1, 0);
    }

private:
    // Size 0 gives last = -1, hence an empty range.
    static void Clip(std::int64_t& first, std::int64_t& last, int size, int exponent) {
        first = std::max<std::int64_t>(first, 0);
        last = std::min<std::int64_t>(last, (size - 1) >> exponent);
    }
};

}  // namespace

OV_Quad::OV_Quad(const OVQuadPoints& vertices) : mVertices(vertices), mIsValid(true) { SetEdges(); }

OV_Quad::OV_Quad(const OVPoint_<int>& p0, const OVPoint_<int>& p1, const OVPoint_<int>& p2, const OVPoint_<int>& p3)
    : OV_Quad(OVQuadPoints{p0, p1, p2, p3}) {}

OV_Quad::OV_Quad(const OVQuadEdges& edges) : mEdges(edges) {
    // The start points are stored first because a vertex between parallel edges keeps the value it
    // already has.
    for (int i = 0; i < 4; ++i) mVertices[i] = edges[i].GetStartPoint();
    OV_Quad::InitQuad();
}

OV_Quad::OV_Quad(const OV_Quad& quad, int firstVertex) : OV_Quad(quad) { ReorderVertices(firstVertex); }

// Parts with opposite winding cancel out: the crossed quad (0,0), (10,10), (10,0), (0,10) has area
// 0.
float OV_Quad::GetArea(int, int) const { return static_cast<float>(std::abs(SignedDoubleArea(mVertices)) / 2); }

// A point on the border counts as inside.
bool OV_Quad::IsPointInQuadrilateral(const OVPoint_<int>& point) const {
    return CalcPointPositionRelation(point, 0) != QPR_OUTSIDE;
}

std::string OV_Quad::toString() const {
    std::string text;
    for (const OVPoint_<int>& p : mVertices) {
        if (!text.empty()) text += ' ';
        text += '(' + std::to_string(p.x) + ',' + std::to_string(p.y) + ')';
    }
    return text;
}

// Vertex i lies where edge i - 1 meets edge i. The edges are rebuilt after the loop, since the
// later crossings still need the moved lines, and they then end at the rounded vertices.
void OV_Quad::CalcIntersectionsOfEdges() {
    for (int i = 0; i < 4; ++i) {
        OVPoint_<double> crossing;
        if (CrossInfiniteLines(mEdges[(i + 3) & 3], mEdges[i], crossing)) {
            mVertices[i] = Rounded(crossing);
        }
    }
    SetEdges();
}

// Unlike InitQuad, this marks the quad valid without testing for parallel neighbours. Init runs
// last, when vertices, edges and flag are in place.
void OV_Quad::SetVertices(const OVQuadPoints& vertices) {
    mVertices = vertices;
    SetEdges();
    mIsValid = true;
    Init();
}

// A negative firstVertex counts as 0.
void OV_Quad::SetVerticesToClockWise(int firstVertex) {
    SetVertices(SortPointsClockwise(mVertices, std::max(firstVertex, 0)));
}

void OV_Quad::SetVerticesToClockWise(const OVQuadPoints& points) { SetVertices(SortPointsClockwise(points)); }

void OV_Quad::SetEdges() {
    for (int i = 0; i < 4; ++i) mEdges[i].SetVertices(mVertices[i], mVertices[(i + 1) & 3]);
}

// Validity is tested before the intersections, because those overwrite the edges the test looks
// at. One parallel pair of neighbours makes the quad invalid.
void OV_Quad::InitQuad() {
    mIsValid = true;
    for (int i = 0; i < 4; ++i) {
        OVPoint_<double> crossing;
        mIsValid = mIsValid && CrossInfiniteLines(mEdges[i], mEdges[(i + 1) & 3], crossing);
    }
    CalcIntersectionsOfEdges();
    Init();
}

// Both arrays turn together, which keeps edge i at vertex i. The index wraps: 5 acts as 1 and -1
// as 3.
void OV_Quad::ReorderVertices(int firstVertex) {
    std::rotate(mVertices.begin(), mVertices.begin() + (firstVertex & 3), mVertices.end());
    std::rotate(mEdges.begin(), mEdges.begin() + (firstVertex & 3), mEdges.end());
}

bool OV_Quad::IsClockwise() const { return SignedDoubleArea(mVertices) > 0; }

// The corners that turn must turn the same way. A straight corner sets neither flag and is
// accepted; four equal points set no flag at all and fail.
bool OV_Quad::IsConvex() const {
    bool turnsRight = false, turnsLeft = false;
    for (int i = 0; i < 4; ++i) {
        const double turn = CrossAt(mVertices[i], mVertices[(i + 1) & 3], mVertices[(i + 2) & 3]);
        turnsRight |= turn > 0;
        turnsLeft |= turn < 0;
    }
    return turnsRight != turnsLeft && SignedDoubleArea(mVertices) != 0;
}

bool OV_Quad::QuadHasExtremelyShortEdge() const {
    constexpr double kShortestEdgePixels = 5;
    for (int i = 0; i < 4; ++i) {
        if (mVertices[i].DistanceTo(mVertices[(i + 1) & 3]) < kShortestEdgePixels) return true;
    }
    return false;
}

int OV_Quad::GetOrientationAngle(int domain) const {
    // This is twice the vector from the middle of side 3-0 to the middle of side 1-2, and the
    // factor does not change the angle. For (10,0), (10,10), (0,10), (0,0) it is (0,20), which is
    // 90 degrees.
    const OVQuadPoints& v = mVertices;
    return CalcDegreesOfVector(static_cast<double>(v[1].x) + v[2].x - v[3].x - v[0].x,
                               static_cast<double>(v[1].y) + v[2].y - v[3].y - v[0].y, domain);
}

float OV_Quad::GetOrientationLength() const {
    const OVQuadPoints& v = mVertices;
    return static_cast<float>(std::hypot(static_cast<double>(v[1].x) + v[2].x - v[3].x - v[0].x,
                                         static_cast<double>(v[1].y) + v[2].y - v[3].y - v[0].y) /
                              2);
}

// Renumbering a copy from vertex 1 makes the measured vector run from the middle of side 0-1 to
// that of side 2-3.
float OV_Quad::GetVerticalLength() const { return OV_Quad(*this, 1).GetOrientationLength(); }

std::array<int, 4> OV_Quad::GetInteriorAngles() const {
    std::array<int, 4> angles;
    for (int i = 0; i < 4; ++i) {
        // Both segments start at the corner, so the angle measured is the one that opens there.
        const OV_LineSegmentEnhanced toNext(mVertices[i], mVertices[(i + 1) & 3]);
        const OV_LineSegmentEnhanced toPrevious(mVertices[i], mVertices[(i + 3) & 3]);
        angles[i] = toNext.CalcAngleBetweenLines(toPrevious, 180);
    }
    return angles;
}

OVPoint_<int> OV_Quad::GetCentralPoint() const { return MeanOf(mVertices); }

// Blends along sides 0-1 and 3-2 by u, then between them by v. Values outside 0 to 1 extrapolate:
// on a 100 by 50 box, (1.1, -0.2) gives (110,-10).
OVPoint_<int> OV_Quad::CalcPointFromRelativeCoord(double u, double v) const {
    const auto blend = [&](int axis) {
        const double upper = mVertices[0][axis] * (1 - u) + mVertices[1][axis] * u;
        const double lower = mVertices[3][axis] * (1 - u) + mVertices[2][axis] * u;
        return upper * (1 - v) + lower * v;
    };
    return Rounded(OVPoint_<double>(blend(0), blend(1)));
}

int OV_Quad::CalcPointPositionRelation(const OVPoint_<int>& point, int tolerance) const {
    const OVQuadPoints& v = mVertices;
    const PointBounds<int> box(v);
    // The 64-bit margin keeps the box limits from overflowing with a large tolerance; a negative
    // one counts as 0.
    const std::int64_t margin = std::max(tolerance, 0);
    if (point.x < box.left - margin || point.x > box.right + margin || point.y < box.top - margin ||
        point.y > box.bottom + margin) {
        return QPR_OUTSIDE;
    }

    double squaredDistance = HUGE_VAL;
    for (int i = 0; i < 4; ++i) {
        squaredDistance = std::min(squaredDistance, SquaredDistanceToSide(point, v[i], v[(i + 1) & 3]));
    }
    // Tested before the margin, because with tolerance 0 a point on a side could otherwise pass as
    // inside.
    if (squaredDistance == 0) return QPR_ON_BORDER;
    const double squaredMargin = static_cast<double>(margin) * margin;
    // A distance equal to the tolerance is inside on the inner side but border on the outer one.
    // With tolerance 1 on a square from 0 to 10, (5,1) is inside, (5,-1) border and (5,-2)
    // outside.
    if (IsInsideByCrossings(v, point)) return squaredDistance >= squaredMargin ? QPR_INSIDE : QPR_ON_BORDER;
    return squaredDistance > squaredMargin ? QPR_OUTSIDE : QPR_ON_BORDER;
}

// The side on which the centre of the stored vertices lies; edges may run either way.
int OV_Quad::InwardSideOf(int edge) const {
    const OVPoint_<int>&start = mEdges[edge & 3].GetStartPoint(), &end = mEdges[edge & 3].GetEndPoint();
    double sumX = 0, sumY = 0;
    for (const OVPoint_<int>& p : mVertices) {
        sumX += p.x;
        sumY += p.y;
    }
    // The cross product uses four times the centre, which saves dividing. Edge (0,0)-(10,0) of a
    // square from 0 to 10 gives 10 * 20 = 200, so inward is right. When the centre lies on the
    // edge's line, the winding decides.
    const double side = (static_cast<double>(end.x) - start.x) * (sumY - 4.0 * start.y) -
                        (static_cast<double>(end.y) - start.y) * (sumX - 4.0 * start.x);
    const bool isOnTheRight = side == 0 ? IsClockwise() : side > 0;
    return isOnTheRight ? LSTD_RIGHT : LSTD_LEFT;
}

// The vertices stay put, so the inward side of further edges is still judged from the old shape. A
// negative distance moves the opposite way.
void OV_Quad::TranslateEdge(int edge, int direction, double distance) {
    mEdges[edge & 3].TranslateBasedOnDirection(InwardSideOf(edge), direction == QED_INWARD ? distance : -distance);
}

OV_LineSegmentEnhanced OV_Quad::GetTranslatedEdge(int edge, int direction, double distance) const {
    OV_LineSegmentEnhanced moved = mEdges[edge & 3];
    moved.TranslateBasedOnDirection(InwardSideOf(edge), direction == QED_INWARD ? distance : -distance);
    OVPoint_<int> start = moved.GetStartPoint(), end = moved.GetEndPoint();
    OVPoint_<double> crossing;
    // Each end slides along to the line of its neighbouring edge; where that is parallel, the end
    // keeps its moved position.
    if (CrossInfiniteLines(moved, mEdges[(edge + 3) & 3], crossing)) start = Rounded(crossing);
    if (CrossInfiniteLines(moved, mEdges[(edge + 1) & 3], crossing)) end = Rounded(crossing);
    return {start, end};
}

OV_LineSegmentEnhanced OV_Quad::GetRotatedEdge(int edge, bool counterClockwise, int alignment, int distance) const {
    OV_LineSegmentEnhanced turned = mEdges[edge & 3];
    turned.RotateBasedOnDistance(distance, counterClockwise, alignment);
    return turned;
}

void OV_Quad::ExpandQuad(int distance) { ExpandQuad(distance, distance); }

void OV_Quad::ExpandQuad(int dx, int dy) {
    // Edges with status 1 move by dx and the others by dy. On a square from 10 to 20, (3, 1) gives
    // 7 to 23 across and 9 to 21 down.
    for (int i = 0; i < 4; ++i) TranslateEdge(i, QED_OUTWARD, mEdges[i].GetLineDirectionStatus() == 1 ? dx : dy);
    InitQuad();
}

int OV_Quad::GetAllPixelsReserveSize(int exponent, int width, int height) const {
    // The cap bounds what a caller reserves, so the result can be smaller than the number of
    // cells.
    constexpr std::int64_t kLargestReserve = 1 << 20;
    return static_cast<int>(std::min(CellRange(mVertices, exponent, width, height).Count(), kLargestReserve));
}

int OV_Quad::GetAllPixels(std::vector<OVPoint_<int>>& out, int mode, int exponent, int width, int height) const {
    out.clear();
    const CellRange range(mVertices, exponent, width, height);
    if (range.Count() == 0) return 0;
    // With larger cells the inside mode falls back to coverage.
    const bool wantsPointsInside = mode == PIXELATE_INSIDE && exponent == 0;
    const double side = static_cast<double>(std::int64_t{1} << exponent);
    for (std::int64_t row = range.firstRow; row <= range.lastRow; ++row) {
        std::int64_t first, last;
        if (wantsPointsInside) {
            // The rows come from the bounding box, so some side meets each of them and the span is
            // finite; an infinite one must not be cast.
            const Span span = SpanInBand(mVertices, row, row);
            first = static_cast<std::int64_t>(std::ceil(span.low));
            last = static_cast<std::int64_t>(std::floor(span.high));
        } else {
            // A pixel is the unit square around its point, so a cell begins half a pixel before its first one.
            const Span span = SpanInBand(mVertices, row * side - 0.5, (row + 1) * side - 0.5);
            // With 16 pixel cells, a span from 15 to 16 gives 15.5 / 16 and 16.5 / 16, hence
            // columns 0 and 1.
            first = static_cast<std::int64_t>(std::floor((span.low + 0.5) / side));
            last = static_cast<std::int64_t>(std::floor((span.high + 0.5) / side));
        }
        first = std::max(first, range.firstColumn);
        last = std::min(last, range.lastColumn);
        for (; first <= last; ++first) out.emplace_back(static_cast<int>(first), static_cast<int>(row));
    }
    return out.empty() ? 0 : 1;
}

std::string OV_Quad::CalcHashID() const {
    // The raw bytes are hashed in order, so the same shape started at another vertex is different
    // input. The edges do not take part.
    return GenerateHashId(reinterpret_cast<const char*>(mVertices.data()), sizeof(mVertices));
}

CQuadrilateral OV_Quad::ConvertToQuadrilateral() const {
    CQuadrilateral quad;
    quad.points = mVertices;
    return quad;
}

}  // namespace orvane
