/*
 * Moves a roughly known side of a symbol onto its true place in a binary image. Normally parallels
 * around the side are measured, by their share of ink for a solid side or by regular colour
 * changes for a timing side, and the side goes to the middle of the places that score about as
 * well as the best. When the hints ask for resistance to deformation, both ends are moved
 * separately instead, and each pair is scored by the change of colour across the line.
 */
#include "matrix/datamatrix/dm_edge_refiner.h"

#include <algorithm>
#include <array>
#include <climits>
#include <cmath>

#include "matrix/datamatrix/dm_corner_detector.h"
#include "matrix/datamatrix/dm_run_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {

using matrixcore::ResultPoint;

namespace {

// Eight places on either side of the start, so index i lies (i - 8) steps to the right of the
// given side.
constexpr int kPositions = 17, kStart = 8;

// Places of a side in parallel steps: before kStart those outside a clockwise quad.
struct Position {
    // A solid side fills only `inkShare` and a timing side only `transitions`; the other one stays
    // 0.
    OV_LineSegmentEnhanced line;
    int transitions = 0;
    float inkShare = 0;
};
using Positions = std::array<Position, kPositions>;

// From 0 to 1. The ends are pulled into the image first, so a line that reaches outside is
// measured up to the edge only.
float MeasureColourShare(const OVMatrix& image, const OV_LineSegment& line, uint8_t colour) {
    int length = 0, matching = 0;
    WalkPixels(ClampIntoImage(image, line.GetVertex(0)), ClampIntoImage(image, line.GetVertex(1)), false,
               [&](int x, int y) {
                   ++length;
                   matching += image.ptr(y)[x] == colour;
               });
    return length == 0 ? 0 : float(matching) / float(length);
}

ResultPoint ToResultPoint(const OVPoint_<int>& point) { return {point.x, point.y}; }

// Scores the side at one place; true when it looks more like a timing side than one of so many transitions.
bool MeasureTiming(const OVMatrix& image, Position& position, int mostTransitions, int shortRunLimit,
                   float& moduleWidth) {
    std::vector<int> runs;
    uint8_t startColour = 0;
    // Stored even if the place is refused below: the fallback of the caller picks by this count
    // when no place is regular.
    position.transitions =
        CountTransitionsBetween(image, ToResultPoint(ClampIntoImage(image, position.line.GetVertex(0))),
                                ToResultPoint(ClampIntoImage(image, position.line.GetVertex(1))), &runs, &startColour);
    // The run that the line starts in isn't among them.
    return position.transitions > mostTransitions &&
           IsRegularTimingRuns(runs, uint8_t(~startColour), shortRunLimit, moduleWidth);
}

// The neighbours of the best place that score nearly as well; the side goes to their middle.
OV_LineSegmentEnhanced ChooseEdgePlateauCentre(const Positions& positions, int best, int sideKind) {
    const auto belongs = [&](int i) {
        if (i < 0 || i >= kPositions) return false;
        if (sideKind == DMSK_SOLID) return std::abs(positions[i].inkShare - positions[best].inkShare) < 0.2f;
        // With 25 transitions the tolerance is 5, so 21 to 25 belong; with 12 it is 3, so 10 to 12
        // do. Places with more transitions than the best one were refused as irregular and end the
        // plateau.
        const int most = positions[best].transitions, tolerance = most >= 20 ? most / 5 : 3;
        return positions[i].transitions <= most && most - positions[i].transitions < tolerance;
    };
    int low = best, high = best;
    while (belongs(low - 1)) --low;
    while (belongs(high + 1)) ++high;
    const OV_LineSegmentEnhanced &first = positions[low].line, &last = positions[high].line;
    // From 5 to 9 the middle is place 7. From 5 to 8 there is none, so the ends of both outer
    // lines are averaged.
    if ((high - low) % 2 == 0) return positions[(low + high) / 2].line;
    const auto middle = [&](int vertex) {
        const OVPoint_<int>&a = first.GetVertex(vertex), &b = last.GetVertex(vertex);
        return OVPoint_<int>(MathUtils::round(float(a.x + b.x) / 2), MathUtils::round(float(a.y + b.y) / 2));
    };
    return {middle(0), middle(1)};
}

// A place lies on the border when there is a clean change of colour across it: 0 and less is no border.
int ScoreEdgePosition(const OVMatrix& image, const OV_LineSegment& line, int axis, int sideKind) {
    // One pixel to the right or up. That leads into the symbol from the left and bottom solid
    // sides, but out of it from the right and top timing sides. So for a timing side `inside` is
    // the line beyond the border and has to be paper, while `outside` crosses the modules and
    // mustn't be mostly paper.
    const OVPoint_<int> offset = axis == 0 ? OVPoint_<int>(1, 0) : OVPoint_<int>(0, -1);
    const OVPoint_<int>&a = line.GetVertex(0), &b = line.GetVertex(1);
    const OV_LineSegment inside({a.x + offset.x, a.y + offset.y}, {b.x + offset.x, b.y + offset.y});
    const OV_LineSegment outside({a.x - offset.x, a.y - offset.y}, {b.x - offset.x, b.y - offset.y});
    const bool isTiming = sideKind == DMSK_TIMING;
    const float share = MeasureColourShare(image, inside, isTiming ? kPaper : kInk);
    if (share < 0.8f || (isTiming && MeasureColourShare(image, outside, kPaper) > 0.7f)) return INT_MIN;
    int contrast = 0;
    WalkPixels(ClampIntoImage(image, a), ClampIntoImage(image, b), false, [&](int x, int y) {
        const OVPoint_<int> before = ClampIntoImage(image, OVPoint_<int>(x - offset.x, y - offset.y));
        const OVPoint_<int> behind = ClampIntoImage(image, OVPoint_<int>(x + offset.x, y + offset.y));
        // Neighbours lie on opposite sides of the symbol's border for the two kinds; the sign is
        // turned for a timing side below, so that the sum is the outer value minus the inner one
        // for both.
        contrast += image.ptr(before.y)[before.x] - image.ptr(behind.y)[behind.x];
    });
    return MathUtils::truncate(float(isTiming ? -contrast : contrast) * share);
}

// On a bent symbol a side isn't parallel to where it was expected: both ends are tried apart.
bool RefineEdgeByExhaustiveSearch(const OVMatrix& image, OV_LineSegmentEnhanced& side, int axis, float moduleSize,
                                  int sideKind, const OVContourImg* context) {
    constexpr int kTriesBetweenTimeChecks = 100;
    const int limit = (axis == 0 ? image.GetCols() : image.GetRows()) - 1;
    // The window reaches five modules to either side: with modules of 4 pixels an end at 100 is
    // tried from 81 to 120. Near the image's start it slides instead of shrinking, so an end at 10
    // is tried from 1 to 40.
    const int span = MathUtils::truncate(10 * moduleSize), shift = MathUtils::truncate(5 * moduleSize);
    OVPoint_<int> ends[2] = {side.GetVertex(0), side.GetVertex(1)};
    const int starts[2] = {std::max(ends[0][axis] - shift, 0), std::max(ends[1][axis] - shift, 0)};
    int best = 0;
    OV_LineSegment found;
    for (int a = starts[0] + 1; a <= std::min(starts[0] + span, limit); ++a) {
        for (int b = starts[1] + 1; b <= std::min(starts[1] + span, limit); ++b) {
            // Checked at the first try of each inner loop and every 100 tries after it. Running
            // out of time leaves the side where it was.
            if ((b - starts[1]) % kTriesBetweenTimeChecks == 1 && IsTimeUp(context)) return false;
            ends[0][axis] = a;
            ends[1][axis] = b;
            const int score = ScoreEdgePosition(image, {ends[0], ends[1]}, axis, sideKind);
            // Since `best` begins at 0, places without a border are dropped here, INT_MIN
            // included.
            if (score <= best) continue;
            best = score;
            found.SetVertices(ends[0], ends[1]);
        }
    }
    if (best > 0) side.SetVertices(found.GetVertex(0), found.GetVertex(1));
    return best > 0;
}

}  // namespace

bool RefineDataMatrixCorners(const OVMatrix& image, const DecodeHints* hints, OV_LineSegmentEnhanced& side, int axis,
                             float moduleSize, int sideKind, const OVContourImg* context) {
    constexpr int kFewestTransitions = 11;
    constexpr float kLeastInk = 0.7f;
    if (hints && hints->deformationResisted) {
        return RefineEdgeByExhaustiveSearch(image, side, axis, moduleSize, sideKind, context);
    }
    // Quarter modules, up to two modules away: size 8 gives 8 steps of 2 pixels, size 3 gives 6
    // steps of 1 pixel. Larger modules are held to the 8 steps that the array has room for.
    const int step = std::max(MathUtils::round(moduleSize / 4), 1);
    const int steps = std::clamp(MathUtils::round(2 * moduleSize), 0, kStart);
    const int shortRunLimit = moduleSize > 4 ? 2 : 1;

    Positions positions;
    // Places beyond `steps` aren't measured. They keep the side itself and scores of 0, so a
    // choice that falls on them still has a valid line.
    for (Position& position : positions) position.line = side;
    int best = -1;
    float moduleWidth = moduleSize;
    const auto measure = [&](int index) {
        Position& position = positions[index];
        position.line = side;
        position.line.TranslateBasedOnDirection(LSTD_RIGHT, (index - kStart) * step);
        if (sideKind == DMSK_SOLID) {
            position.inkShare = MeasureColourShare(image, position.line, kInk);
            if (best < 0 || position.inkShare > positions[best].inkShare) best = index;
        } else if (MeasureTiming(image, position, best < 0 ? -1 : positions[best].transitions, shortRunLimit,
                                 moduleWidth)) {
            best = index;
        }
    };
    // From the start outwards. As a later place must score strictly higher, a tie goes to the one
    // nearer to the start.
    measure(kStart);
    for (int i = 1; i <= steps; ++i) {
        measure(kStart - i);
        measure(kStart + i);
    }
    // Only timing sides get here, as the first measurement of a solid side sets `best`. If no
    // place has a transition, index 0 is taken, the plateau spans 0 to 16, and its centre is place
    // 8, the side as given.
    if (best < 0) {
        const auto most = std::max_element(positions.begin(), positions.end(),
                                           [](const auto& a, const auto& b) { return a.transitions < b.transitions; });
        best = int(most - positions.begin());
    }
    const Position chosen = positions[best];
    side = ChooseEdgePlateauCentre(positions, best, sideKind);
    // Judged by the best place; the centre line isn't measured again.
    return sideKind == DMSK_SOLID ? chosen.inkShare >= kLeastInk : chosen.transitions >= kFewestTransitions;
}

}  // namespace orvane::lvx
