/*
 * Collects the lines from which the search for a zone's edge can start. The first pass offers just
 * the edge itself; later passes replace an unverified edge by guesses, made by shifting the
 * verified opposite edge or by squaring up from a verified neighbour. The shift needs a direction,
 * taken from the neighbouring edges, and a distance, taken from what the format tells of the
 * symbol's size. In those later passes new lines are then clipped to the image and dropped when a
 * similar one is already listed.
 */
#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdlib>

#include "main/lvx_barcodezoneformatdetection/classifiers/datamatrix_edge_score.h"
#include "main/lvx_barcodezoneformatdetection/code_area_bound_detector.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

using Lines = std::vector<OV_LineSegmentEnhanced>;

// Edges are numbered 0 to 3 around the quad, each starting at the corner of its own number and
// ending at the next one.
int Opposite(int edgeIndex) { return (edgeIndex + 2) % 4; }
// Adding 3 instead of subtracting 1 keeps the index from going negative: the edge before 0 is (0 +
// 3) % 4 = 3.
int Before(int edgeIndex) { return (edgeIndex + 3) % 4; }
int After(int edgeIndex) { return (edgeIndex + 1) % 4; }

OVPoint_<int> Difference(const OVPoint_<int>& a, const OVPoint_<int>& b) { return {a.x - b.x, a.y - b.y}; }

// Puts a point outside of the image on the image's border, along the line as far as that has such points.
OVPoint_<int> ClipAlong(const OV_LineSegmentEnhanced& line, OVPoint_<int> point, int width, int height) {
    // Shared by all four clips: once the line has no crossing with a border, the point stays as it
    // is and the later tests are skipped. A point (-4, 10) on a line that rises one pixel per
    // column becomes (0, 14), and the tests that follow see that moved point.
    bool exists = true;
    const auto clip = [&](int axis, int border) {
        const float other = axis == 0 ? line.CalcY(border, &exists) : line.CalcX(border, &exists);
        if (!exists) return;
        point[axis] = border;
        point[1 - axis] = MathUtils::truncate(other);
    };
    if (point.x < 0) clip(0, 0);
    if (exists && point.y < 0) clip(1, 0);
    if (exists && point.x >= width) clip(0, width - 1);
    if (exists && point.y >= height) clip(1, height - 1);
    return point;
}

// A rough normal of an edge, of any length, towards the point.
OVPoint_<int> RoughNormal(const OV_LineSegmentEnhanced& edge, const OVPoint_<int>& from, const OVPoint_<int>& towards) {
    // Integer division makes this coarse. An edge 30 wide and 70 high gives (2, 1), one flatter
    // than 45 degrees gives (0, 1) and an upright one (1, 0); the signs come from the point alone.
    const int width = std::abs(edge.GetStartPoint().x - edge.GetEndPoint().x);
    const int height = std::abs(edge.GetStartPoint().y - edge.GetEndPoint().y);
    const int x = width == 0 ? 1 : height / width, y = width == 0 ? 0 : 1;
    return {towards.x < from.x ? -x : x, towards.y < from.y ? -y : y};
}

}  // namespace

void CodeAreaBoundDetector::AppendCandidateLines(int edgeIndex) {
    constexpr float kLeastDistance = 3;
    Lines& lines = mStartLines[edgeIndex].lines;
    // Lines before this index come from earlier calls; they are compared with the new ones but not
    // replaced.
    const size_t first = lines.size();
    lines.push_back(GetFirstStartLine(edgeIndex));
    if (mPassCount < 2) return;

    if (!IsVerified(edgeIndex)) {
        const bool isSolidEdge = mCodeArea->formats.IsFormat(BFG_DATAMATRIX) && !IsDataMatrixTimingEdge(edgeIndex);
        // Solid Data Matrix edges, and edges with a finder pattern at both corners, get no guesses
        // and keep the line just added.
        if (isSolidEdge || (HasFinderPattern(edgeIndex) && HasFinderPattern(After(edgeIndex)))) return;
        Lines guesses;
        if (IsVerified(Opposite(edgeIndex))) {
            OVPoint_<int> way;
            if (!GetWayFromOppositeEdge(edgeIndex, way)) return;
            const OV_LineSegmentEnhanced& opposite = mCodeArea->GetEdges()[Opposite(edgeIndex)];
            // The opposite edge runs the other way round the quad, so its end lies across from
            // this edge's start.
            const OVPoint_<int>&start = opposite.GetEndPoint(), &end = opposite.GetStartPoint();
            guesses.push_back({{start.x + way.x, start.y + way.y}, {end.x + way.x, end.y + way.y}});
        }
        AppendSquareLines(edgeIndex, guesses);
        for (OV_LineSegmentEnhanced& guess : guesses) {
            // Each guess is fitted between the neighbouring edges in a copy of the quad, so the
            // zone itself stays unchanged.
            OV_Quad quad(mCodeArea->GetVertices());
            quad.GetEdges()[edgeIndex] = guess;
            quad.InitQuad();
            guess = quad.GetEdges()[edgeIndex];
        }
        if (!guesses.empty()) {
            // Guesses take the place of the unverified edge, which is removed from the list again.
            lines.resize(first);
            lines.insert(lines.end(), guesses.begin(), guesses.end());
        }
    }

    const float leastDistance = std::max(mCodeArea->moduleSize, kLeastDistance);
    // The index stays put after an erase, since the next line slides into its place. Both ends
    // must be near for a line to count as known, and all new lines may be dropped.
    for (size_t i = first; i < lines.size();) {
        const OV_LineSegmentEnhanced line = lines[i];
        lines[i].SetVertices(ClipAlong(line, line.GetStartPoint(), imageWidth, imageHeight),
                             ClipAlong(line, line.GetEndPoint(), imageWidth, imageHeight));
        const bool isKnown = std::any_of(lines.begin(), lines.end(), [&](const OV_LineSegmentEnhanced& other) {
            return &other != &lines[i] && other.GetStartPoint().DistanceTo(lines[i].GetStartPoint()) <= leastDistance &&
                   other.GetEndPoint().DistanceTo(lines[i].GetEndPoint()) <= leastDistance;
        });
        if (isKnown) {
            lines.erase(lines.begin() + i);
        } else {
            ++i;
        }
    }
}

// The edge; an end of a zone that must not grow is cut to the long edges as they were found.
OV_LineSegmentEnhanced CodeAreaBoundDetector::GetFirstStartLine(int edgeIndex) const {
    const OV_LineSegmentEnhanced& edge = mCodeArea->GetEdges()[edgeIndex];
    // Even indices are the long edges, odd ones the ends; only the ends are cut.
    if (mCodeArea->allowEdgeExtension || edgeIndex % 2 == 0) return edge;
    OVPoint_<int> start = edge.GetStartPoint(), end = edge.GetEndPoint();
    IntersectLineSegments(edgeSet->snapshotEdges[Before(edgeIndex)], edge, start);
    IntersectLineSegments(edgeSet->snapshotEdges[After(edgeIndex)], edge, end);
    return {start, end};
}

// From the verified opposite edge to where this one should lie.
bool CodeAreaBoundDetector::GetWayFromOppositeEdge(int edgeIndex, OVPoint_<int>& way) const {
    const int opposite = Opposite(edgeIndex), before = Before(edgeIndex), after = After(edgeIndex);
    const OV_LineSegmentEnhanced &edge = mCodeArea->GetEdges()[edgeIndex], &far = mCodeArea->GetEdges()[opposite];
    // Both vectors lead from the opposite edge to this one, along the neighbour at its start and
    // the neighbour at its end.
    const OVPoint_<int> alongBefore = Difference(edge.GetStartPoint(), far.GetEndPoint());
    const OVPoint_<int> alongAfter = Difference(edge.GetEndPoint(), far.GetStartPoint());
    const bool hasFindersBefore = HasFinderPattern(edgeIndex) && HasFinderPattern(before);
    const bool hasFindersAfter = HasFinderPattern(after) && HasFinderPattern(opposite);
    // A verified neighbour between two finder patterns gives direction and length at once. With
    // finders on both sides, the vector at the start has precedence.
    if ((hasFindersBefore && IsVerified(before)) || (hasFindersAfter && IsVerified(after))) {
        way = hasFindersBefore ? alongBefore : alongAfter;
        return way != OVPoint_<int>();
    }

    int source = -1;
    // Of two verified neighbours, edge 2 or 3 is preferred to 0 or 1: for edge 0, edge 3 is tried
    // before edge 1. Without one the source stays -1 and the direction falls back to a rough
    // normal.
    for (int candidate : {2, 3, 0, 1}) {
        if (source < 0 && IsVerified(candidate) && (candidate == before || candidate == after)) source = candidate;
    }
    const OVPoint_<int> direction = source == before  ? alongBefore
                                    : source == after ? alongAfter
                                                      : RoughNormal(far, far.GetEndPoint(), edge.GetStartPoint());
    const int distance = hasFindersBefore || hasFindersAfter
                             ? MathUtils::truncate((hasFindersBefore ? alongBefore : alongAfter).DistanceTo({}))
                             : GetExpectedDistance(edgeIndex, source);
    const double length = direction.DistanceTo({});
    if (distance <= 0 || length == 0) return false;
    // Scales the direction to the distance: (30, 40) has length 50, so a distance of 100 gives
    // (60, 80). The test above keeps a zero length out of the division.
    way = {MathUtils::truncate(direction.x / length * distance), MathUtils::truncate(direction.y / length * distance)};
    return way != OVPoint_<int>();
}

// By what the zone's format tells of its size; 0 = unknown.
int CodeAreaBoundDetector::GetExpectedDistance(int edgeIndex, int sourceEdge) const {
    constexpr int kClearlyTilted = 10, kGoodScore = 200;
    constexpr double kCautious = 0.8;
    const uint32_t groups = mCodeArea->formats.groups;
    const OV_LineSegmentEnhanced& edge = mCodeArea->GetEdges()[edgeIndex];
    const OV_LineSegmentEnhanced& opposite = mCodeArea->GetEdges()[Opposite(edgeIndex)];
    // A distance of -1 means that no format gave a measure. For MaxiCode only a lower limit is
    // set, so it goes on to the estimate below.
    int distance = -1, least = 0;
    if (groups == BFG_DATAMATRIX) {
        if (sourceEdge >= 2 && IsVerified(Opposite(sourceEdge))) distance = MeasureDataMatrixDepth(sourceEdge);
    } else if (IsQRFamily(groups)) {
        distance = MeasureQRDepth(edgeIndex);
    } else if (groups == BFG_MAXICODE) {
        least = MathUtils::truncate(std::abs(opposite.CalcDistanceToPoint(mInitialEdges[edgeIndex].GetMidPoint())));
    }
    if (distance >= 0) return distance;
    // No estimate is made when this angle is at most 10 or when the edge's own bound already
    // scores 200 or more.
    if (edge.CalcAngleBetweenLines(opposite, 90) <= kClearlyTilted ||
        mCodeArea->edgeBounds[edgeIndex].score >= kGoodScore) {
        return 0;
    }
    const double mean = (edge.GetEndPoint().DistanceTo(opposite.GetStartPoint()) +
                         edge.GetStartPoint().DistanceTo(opposite.GetEndPoint())) /
                        2;
    // Sides of 100 and 120 pixels have a mean of 110 and give 88, unless the lower limit is
    // greater.
    return std::max(least, MathUtils::truncate(kCautious * mean));
}

// Along a solid edge and along the timing pattern opposite to it; -1 when neither has a length.
int CodeAreaBoundDetector::MeasureDataMatrixDepth(int solidEdge) const {
    int smallest = INT_MAX;
    for (int edgeIndex : {solidEdge, Opposite(solidEdge)}) {
        OV_LineSegmentEnhanced line = mCodeArea->GetEdges()[edgeIndex];
        // After the swap edges 2 and 3 both start at the corner they share, and 0 and 1 run the
        // same way as the solid edge opposite to them.
        if (edgeIndex == 1 || edgeIndex == 2) line.SwapVertices();
        if (line.GetPixelLength() <= 1) continue;
        const float moduleSize = mCodeArea->moduleSize;
        int depth;
        if (edgeIndex == solidEdge) {
            const OVPoint_<int> end = FindDataMatrixSolidEdgeEnd(line, moduleSize, *image, solidEdge);
            depth = MathUtils::truncate(end.DistanceTo(line.GetStartPoint()));
        } else {
            const OVPoint_<int> end = FindDataMatrixTimingEnd(line, moduleSize, *image);
            // One module is added to the truncated distance: 57.8 pixels with a module of 4.5 give
            // 57 + 4.5, cut to 61.
            depth = MathUtils::truncate(MathUtils::truncate(end.DistanceTo(line.GetStartPoint())) + moduleSize);
        }
        // Neither measure may fall below the length of its line; the smaller of the two then wins.
        smallest = std::min(smallest, std::max(depth, line.GetPixelLength()));
    }
    return smallest == INT_MAX ? -1 : smallest;
}

// By an edge that joins two finder patterns, or by those beside this edge; -1 without them.
int CodeAreaBoundDetector::MeasureQRDepth(int edgeIndex) const {
    const FinderPatternRecord(&finders)[4] = mCodeArea->finderPatterns;
    // Any side will do, since the symbol is square. A length of 210 between corners with modules
    // of 4 and 6 gives 210 - 5 = 205.
    for (int i = 0; i < 4; ++i) {
        const float first = finders[i].moduleSize, second = finders[After(i)].moduleSize;
        if (!IsVerified(i) || !(first > 0 && second > 0)) continue;
        const int length = MathUtils::truncate(mCodeArea->GetEdges()[i].GetRealLength());
        if (length > 0) return MathUtils::truncate(length - (first + second) / 2);
        // Only the first edge that qualifies is tried; if its length is 0, the finder centres
        // below decide.
        break;
    }
    const OV_LineSegmentEnhanced& opposite = mCodeArea->GetEdges()[Opposite(edgeIndex)];
    int sum = 0, count = 0;
    for (int corner : {edgeIndex, After(edgeIndex)}) {
        const FinderPatternRecord& finder = finders[corner];
        if (!(finder.moduleSize > 0)) continue;
        const OVPoint_<int> centre(MathUtils::truncate(finder.centreX), MathUtils::truncate(finder.centreY));
        // Measured to the finder's centre, not to its outer border, and averaged when both corners
        // of this edge have one.
        sum += MathUtils::truncate(std::abs(opposite.CalcDistanceToPoint(centre)));
        ++count;
    }
    return count > 0 ? sum / count : -1;
}

// Square symbols: lines at right angles to a verified neighbour, as long as that.
void CodeAreaBoundDetector::AppendSquareLines(int edgeIndex, Lines& lines) const {
    if (!mCodeArea->formats.IsFormat(BFG_MAXICODE) && !IsQRFamily(mCodeArea->formats.groups)) return;
    const int before = Before(edgeIndex), after = After(edgeIndex);
    const OVPoint_<int> middle = mInitialEdges[edgeIndex].GetMidPoint();
    const auto append = [&](const OVPoint_<int>& start, int degrees, float length) {
        OV_LineSegmentEnhanced line(start, degrees, MathUtils::truncate(length));
        // The line is moved to the middle of the initial edge, so the neighbour contributes its
        // angle and length, not its position.
        line.TranslateToPoint(middle, LSPA_MIDDLE);
        lines.push_back(line);
    };
    const OV_LineSegmentEnhanced &edgeBefore = mCodeArea->GetEdges()[before], &edgeAfter = mCodeArea->GetEdges()[after];
    const int angleBefore = edgeBefore.GetAngle(360), angleAfter = edgeAfter.GetAngle(360);
    if (IsVerified(before)) append(edgeBefore.GetEndPoint(), angleBefore + 90, edgeBefore.GetRealLength());
    // Neighbours in exactly opposite directions would give the same angle twice: with 270 before
    // and 90 after, 270 + 90 and 90 - 90 are both 0 degrees. The line from the edge before is then
    // enough.
    if (IsVerified(after) && !(IsVerified(before) && (angleBefore + 180) % 360 == angleAfter)) {
        append(edgeAfter.GetStartPoint(), angleAfter - 90, edgeAfter.GetRealLength());
    }
}

bool CodeAreaBoundDetector::HasFinderPattern(int corner) const {
    return mCodeArea->formats.IsFormat(BFG_QR) && mCodeArea->finderPatterns[corner].moduleSize > 0;
}

}  // namespace orvane::lvx
