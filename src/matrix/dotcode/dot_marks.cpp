/*
 * Keeps the dots found in a zone and measures the checkerboard that they form. The spacing comes
 * from distances between neighbours, and the same pass counts the directions of close pairs, whose
 * two peaks become the diagonals. Dots are known by their index, so a caller can move a point or
 * mark it as assigned, and later searches along a line take that into account.
 */
#include "matrix/dotcode/dot_marks.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>
#include <numeric>

#include "oned/rows/noisy_rows.h"

namespace orvane::lvx {
namespace {

constexpr int kHalfTurn = 180;

// For 0 to 180 this gives -89 to 90: 135 becomes -45.
int FoldOrientation(int degrees) { return degrees > 90 ? degrees - kHalfTurn : degrees; }

// The middle of the first peak within 30 degrees.
int FindPeak(const std::vector<int>& profile, int first) {
    constexpr int kRange = 30;
    // Angles wrap at 180, and the two added half turns keep the index positive for a negative
    // start.
    const auto at = [&](int degrees) { return profile[(degrees + 2 * kHalfTurn) % kHalfTurn]; };
    int best = first, equal = 1;
    for (int degrees = first + 1; degrees < first + kRange; ++degrees) {
        if (at(degrees) > at(best)) {
            best = degrees;
            equal = 1;
        } else if (at(degrees) == at(best)) {
            ++equal;
        }
    }
    // A plateau at 40, 41 and 42 gives 41. A flat profile gives first + 15, which puts the two
    // diagonals at 45 and 135 degrees from the zone's orientation.
    return best + equal / 2;
}

}  // namespace

DotMarks::DotMarks(const LVX_CodeArea& codeArea) {
    for (const OVPoint_<int>& mark : codeArea.refinedBounds.marks) {
        if (codeArea.CalcPointPositionRelation(mark) != QPR_OUTSIDE) points.push_back(mark);
    }
    // records[i] belongs to points[i], so neither may be reordered alone.
    records.resize(points.size());
}

// A quarter of the way up the distances from each dot to the nearest one on its right: diagonal neighbours.
double DotMarks::EstimateDotSpacing(double expected, std::vector<int>& directions) const {
    constexpr double kReach = 4, kNeighbour = 2.5;
    std::vector<int> order(points.size());
    std::iota(order.begin(), order.end(), 0);
    // With the dots in order of x, the inner loop can stop at the first one out of reach. Indices
    // are sorted because the points must keep their places.
    std::sort(order.begin(), order.end(), [this](int a, int b) {
        return points[a].x != points[b].x ? points[a].x < points[b].x : points[a].y < points[b].y;
    });
    const int reach = static_cast<int>(kReach * expected);
    std::vector<double> distances;
    for (size_t i = 0; i + 1 < order.size(); ++i) {
        const OVPoint_<int>& mark = points[order[i]];
        double nearest = INT_MAX;
        for (size_t j = i + 1; j < order.size() && points[order[j]].x - mark.x <= reach; ++j) {
            const OVPoint_<int>& other = points[order[j]];
            if (std::abs(other.y - mark.y) > reach) continue;
            const double distance = mark.DistanceTo(other);
            nearest = std::min(nearest, distance);
            if (distance < kNeighbour * expected) {
                ++directions[OV_LineSegmentEnhanced(mark, other).GetAngle(kHalfTurn) % kHalfTurn];
            }
        }
        // INT_MAX marks a dot without a neighbour in reach and sorts behind the real distances.
        distances.push_back(nearest);
    }
    if (distances.empty()) return expected;
    std::nth_element(distances.begin(), distances.begin() + distances.size() / 4, distances.end());
    return distances[distances.size() / 4];
}

DotLattice DotMarks::MeasureLattice(const LVX_CodeArea& codeArea) const {
    constexpr double kDiagonal = 1.414;
    std::vector<int> counts(kHalfTurn), smoothed(kHalfTurn);
    DotLattice lattice;
    // This call also fills the counts that are smoothed next.
    lattice.pitch = EstimateDotSpacing(codeArea.moduleSize, counts) / kDiagonal;
    SmoothCountProfile(counts.data(), smoothed.data(), kHalfTurn, 5, 0.5f);

    const int orientation = FoldOrientation(codeArea.GetOrientationAngle(kHalfTurn));
    lattice.directions[0] = FindPeak(smoothed, orientation + 30);
    lattice.directions[1] = FindPeak(smoothed, orientation + 120);
    const int topEdge = FoldOrientation(codeArea.GetEdges()[0].GetAngle(kHalfTurn));
    // With a pitch of 10, an angle of 45 degrees gives 10 for both columns and rows; 40 degrees
    // gives 10.8 and 9.1.
    const double angle = std::abs(lattice.directions[0] - topEdge) * std::numbers::pi / kHalfTurn;
    lattice.columnPitch = lattice.pitch * kDiagonal * std::cos(angle);
    lattice.rowPitch = lattice.pitch * kDiagonal * std::sin(angle);
    return lattice;
}

std::vector<int> DotMarks::CollectMarksNearLine(const OV_LineSegmentEnhanced& line, double distance,
                                                Choice choice) const {
    const OVPoint_<int>&a = line.GetStartPoint(), &b = line.GetEndPoint();
    const auto [left, right] = std::minmax(a.x, b.x);
    const auto [top, bottom] = std::minmax(a.y, b.y);
    const double dx = b.x - a.x, dy = b.y - a.y, limit = distance * std::hypot(dx, dy);
    std::vector<int> marks;
    for (size_t i = 0; i < points.size(); ++i) {
        const OVPoint_<int>& p = points[i];
        if (choice == kUnassigned ? records[i].assigned : choice == kOfRows && !records[i].assigned) continue;
        if (p.x < left - distance || p.x > right + distance || p.y < top - distance || p.y > bottom + distance)
            continue;
        // The cross product is the distance times the line's length, which saves a division: for a
        // length of 100 and a distance of 3 the limit is 300, and a dot 2 away gives 200. A line
        // of no length collects nothing.
        if (std::abs(dx * (p.y - a.y) - dy * (p.x - a.x)) < limit) marks.push_back(static_cast<int>(i));
    }
    return marks;
}

}  // namespace orvane::lvx
