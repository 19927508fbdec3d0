/*
 * Confirms two kinds of matrix code from a train, a row of runs about one module wide. For
 * MaxiCode, runs of the train are tried as the centre of the bull's eye, first with a vertical
 * line and then on both diagonals. For Data Matrix, the train counts as one alternating side, and
 * three walks along the other sides supply the lines whose intersections are the corners. Either
 * way the result is left in the current zone.
 */
#include "localization/locators/scans/maxi_dm_direct_scan_locator.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "pipeline/geometry_helpers.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

// Rounds to the nearest only from zero upwards, so 2.5 gives 3 but -1.4 gives 0. It is used here
// for sizes and lengths.
int Rounded(float value) { return static_cast<int>(value + 0.5f); }

enum Direction { kLeft = 0, kUp = 1, kRight = 2, kDown = 3 };
// Indexed by Direction. Rows grow downwards, so up is -1 in y.
constexpr OVPoint_<int> kSteps[] = {{-1, 0}, {0, -1}, {1, 0}, {0, 1}};

// A code with a solid and an alternating side lies in one of four ways around the train.
struct Layout {
    std::array<uint8_t, 4> sideCodes;
    int firstVertex;
};
// Entries 0 and 3 are for a train at the top, 1 and 2 for one at the bottom. 0 and 1 have a solid
// left side, 2 and 3 an alternating one.
constexpr Layout kLayouts[] = {{{0, 3, 1, 2}, 0}, {{3, 1, 2, 0}, 1}, {{1, 2, 0, 3}, 2}, {{2, 0, 3, 1}, 3}};

}  // namespace

bool LVXMaxicodeDirectScanLocator::CheckBullsEyeAt(int centreX, int row, int halfLength) {
    return ConfirmBullsEye({{centreX, row - halfLength}, {centreX, row + halfLength}});
}

bool LVXMaxicodeDirectScanLocator::ConfirmBullsEye(const OV_LineSegmentEnhanced& segment) {
    constexpr float kRings = 9.0f;
    std::vector<PatternCandidate> candidates;
    FindBullsEyeCandidates(segment, candidates, true);
    for (const PatternCandidate& candidate : candidates) {
        OV_LineSegmentEnhanced diameter = candidate.extent, found;
        // Makes the line a little longer than the candidate, leaving room at both ends for the
        // probe.
        diameter.StretchLength(LSPA_MIDDLE, 0.1, LSLTM_FRACTION);
        diameter.Rotate(LSPA_MIDDLE, 45);
        if (!CheckBullsEyeOnProbe(diameter, found, true)) continue;
        // Already turned by 45 degrees, the line now lies on the other diagonal. Both must show
        // the rings, and the second overwrites what the first found.
        diameter.Rotate(LSPA_MIDDLE, 90);
        if (!CheckBullsEyeOnProbe(diameter, found, true)) continue;

        const OVPoint_<int>&a = found.GetStartPoint(), &b = found.GetEndPoint();
        const float width = found.GetRealLength();
        currentZone = MakeZone(BFG_MAXICODE);
        LVX_CodeArea& zone = *currentZone;
        // The ends of the diagonal are opposite corners, which gives an upright box around the
        // rings.
        zone.SetVertices({a, {b.x, a.y}, b, {a.x, b.y}});
        // A width of 90 gives modules of 10, a margin of 30, a ring scale of 55 and extents of
        // 110.
        zone.moduleSize = width / kRings;
        zone.ExpandQuad(static_cast<int>(3 * zone.moduleSize));
        zone.maxiCode.centre = found.GetMidPoint();
        zone.maxiCode.ringScale = width * 0.5f + zone.moduleSize;
        zone.maxiCode.extentX = zone.maxiCode.extentY = static_cast<int>(2 * zone.maxiCode.ringScale);
        return true;
    }
    return false;
}

bool LVXMaxicodeDirectScanLocator::CheckModuleTrain(const ModuleTrain& train) {
    constexpr int kFirstCentre = 4;
    // Five modules to both sides make a line of ten, slightly more than the nine the rings take
    // up.
    const int halfLength = Rounded(5 * train.moduleSize);
    // Longer trains leave more places for the centre. Up to 3 extra runs allow run 4 alone, 5
    // extra runs allow 4 and 6. Even numbers keep to one colour.
    const int lastCentre = kFirstCentre + std::max(0, train.GetExtraRuns() - 2) / 2 * 2;
    int start = train.firstX;
    for (int run = 0; run <= lastCentre && run < static_cast<int>(train.runs.size()); ++run) {
        const bool isCentre = run >= kFirstCentre && run % 2 == 0;
        if (isCentre && CheckBullsEyeAt(start + train.runs[run] / 2, train.row, halfLength)) return true;
        // Skipped runs have to be added too, since the start of the next run is the sum of the
        // widths so far.
        start += train.runs[run];
    }
    return false;
}

bool LVXDMDirectScanLocator::LocateFromTrain(const ModuleTrain& train) {
    const int halfModule = Rounded(0.5f * train.moduleSize), module = Rounded(train.moduleSize),
              moduleAndHalf = Rounded(1.5f * train.moduleSize);
    // Two modules are added for what the train may not cover. From 100 to 179 with modules of 5
    // that makes 90, so walks may measure up to 108, the first at least 22 and the second at least
    // 72.
    const int length = train.lastX + 1 + Rounded(2 * train.moduleSize) - train.firstX;
    const int longest = static_cast<int>(1.2f * length);
    int leastFirst = length / 4, leastSecond = static_cast<int>(0.8f * length);
    const float ratio = mSizeSettings ? mSizeSettings->minDataMatrixRatio : 0;
    // Without size settings the ratio is 0 and the normal limits hold. A ratio of 0.2 lowers the
    // limits for a length of 90 to 10 and 18.
    const bool mayBeFlat = ratio > 0 && ratio < 0.25f;
    if (mayBeFlat) {
        leastFirst = static_cast<int>(0.6f * length * ratio);
        leastSecond = static_cast<int>(length * ratio);
    }

    // From the train's left end, up or down along the neighbouring edge.
    const auto probeFirst = [&](int direction) {
        // Starts a module on the other side of the train's row, so the walk crosses the row and
        // finds where the edge really begins.
        const int y = train.row + (direction == kDown ? -module : module);
        ProbedEdge edge;
        // The neighbouring edge may lie in the column next to the train or one further, so the
        // middles of both are tried, the outer one first.
        for (int offset : {moduleAndHalf, halfModule}) {
            edge = ProbeEdge({{train.firstX - offset, y}, direction, leastFirst, longest, EdgeKind::kUnknown, false},
                             train);
            if (edge.kind != EdgeKind::kUnknown) break;
        }
        return edge;
    };
    ProbedEdge first = probeFirst(kDown);
    const bool isDownwards = first.kind != EdgeKind::kUnknown;
    // The train may be the upper or the lower side of the code. Up is tried only if nothing was
    // found downwards.
    if (!isDownwards) first = probeFirst(kUp);
    if (first.kind == EdgeKind::kUnknown) return false;
    const int inwards = isDownwards ? -1 : 1;  // from the far edge back to the train

    // Starts a module to the left of the first edge and half a module inside the far side, so it
    // enters the code from outside and runs through the middle of its modules.
    const ProbedEdge second = ProbeEdge({{first.last.x - module, first.last.y + inwards * halfModule},
                                         kRight,
                                         leastSecond,
                                         longest,
                                         EdgeKind::kUnknown,
                                         true},
                                        train);
    if (second.kind == EdgeKind::kUnknown) return false;

    const int height = std::abs(first.last.y - first.first.y + 1);
    const bool isFirstSolid = first.kind == EdgeKind::kSolid;
    const int leastThird = mayBeFlat ? static_cast<int>(length * ratio) : static_cast<int>(0.8f * height);
    // Returns from beyond the far side towards the train. Solid and alternating sides face each
    // other, so the kind wanted is the opposite of the first edge's.
    const ProbedEdge third = ProbeEdge({{second.last.x - halfModule, second.last.y - inwards * module},
                                        isDownwards ? kUp : kDown,
                                        leastThird,
                                        static_cast<int>(1.2f * height),
                                        isFirstSolid ? EdgeKind::kAlternating : EdgeKind::kSolid,
                                        true},
                                       train);
    if (third.kind == EdgeKind::kUnknown) return false;

    // The upright walks ran through the middle of the modules, so their ends are moved half a
    // module outwards to reach the code's outline.
    OVQuadEdges edges{OV_LineSegmentEnhanced(second.first, {first.first.x - halfModule, first.first.y}),
                      OV_LineSegmentEnhanced(first.first, third.last),
                      OV_LineSegmentEnhanced({third.last.x + halfModule, third.last.y}, second.last),
                      OV_LineSegmentEnhanced(third.first, first.last)};
    // Afterwards the order is left, top, right, bottom, whichever way the walks went. Neighbouring
    // lines then meet in the corners from the upper left clockwise.
    if (!isDownwards) std::swap(edges[1], edges[3]);
    OVQuadPoints corners;
    for (int i = 0; i < 4; ++i) {
        if (!CalcLinesIntersection(edges[i], edges[(i + 1) % 4], corners[i], image->GetWidth(), image->GetHeight(),
                                   0.1f)) {
            return false;
        }
    }

    const Layout& layout = kLayouts[isDownwards ? (isFirstSolid ? 0 : 3) : (isFirstSolid ? 1 : 2)];
    orientation = layout.sideCodes;
    // Brings the corner of the two solid sides to vertex 3. With a train at the top and an
    // alternating left side that is the lower right corner, which moves from 2 to 3.
    std::rotate(corners.begin(), corners.begin() + layout.firstVertex, corners.end());
    currentZone = MakeZone(BFG_DATAMATRIX);
    LVX_CodeArea& zone = *currentZone;
    for (int i = 0; i < 4; ++i) {
        const bool isAlternating = i < 2;  // the solid sides meet at vertex 3
        zone.edgeStates[i].status = isAlternating ? DMES_ALTERNATING : DMES_SOLID;
        if (isAlternating) zone.edgeStates[i].moduleSize = train.moduleSize;
    }
    zone.SetVertices(corners);
    zone.moduleSize = train.moduleSize;
    return AppendCurrentIfNew();
}

// Gives an edge of unknown kind when the walk finds nothing fitting. A solid edge is tried first,
// unless only an alternating one is wanted.
LVXDMDirectScanLocator::ProbedEdge LVXDMDirectScanLocator::ProbeEdge(Walk walk, const ModuleTrain& train) const {
    constexpr int kBorder = 5;
    const OVMatrix& binary = GetBinaryImage();
    const int columns = binary.GetCols(), rows = binary.GetRows();
    const OVPoint_<int> step = kSteps[walk.direction];
    OVPoint_<int> p(std::clamp(walk.start.x, 0, columns - 1), std::clamp(walk.start.y, 0, rows - 1));
    const int mostSkipped = Rounded(3 * train.moduleSize);
    // Passes over light pixels before the edge, up to three modules: 15 with modules of 5.
    for (int skipped = 0; binary.ptr(p.y)[p.x] != kInk; ++skipped) {
        p = {p.x + step.x, p.y + step.y};
        if (skipped >= mostSkipped || !binary.isValidPoint(p)) return {};
    }
    const OVPoint_<int> farPoint(p.x + kBorder * step.x, p.y + kBorder * step.y);
    // Too close to the border there is no room for an edge worth measuring.
    if (!binary.isValidPoint(farPoint)) return {};

    ProbedEdge edge;
    edge.first = p;
    if (walk.wanted != EdgeKind::kAlternating) {
        int length = 0;
        for (; binary.isValidPoint(p) && binary.ptr(p.y)[p.x] == kInk; ++length) p = {p.x + step.x, p.y + step.y};
        if (length >= walk.shortest && length <= walk.longest) {
            edge.kind = EdgeKind::kSolid;
            // The walk has gone one pixel past the ink, so the end is a step back.
            edge.last = {p.x - step.x, p.y - step.y};
            return edge;
        }
    }
    // Measures again from the first ink pixel, as the edge's start is still where the solid
    // attempt began.
    if (walk.wanted != EdgeKind::kSolid && MeasureAlternatingEdge(walk, train, edge))
        edge.kind = EdgeKind::kAlternating;
    return edge;
}

bool LVXDMDirectScanLocator::MeasureAlternatingEdge(const Walk& walk, const ModuleTrain& train,
                                                    ProbedEdge& edge) const {
    constexpr int kLeastRuns = 5;
    constexpr float kLeastLikeness = 0.8f;
    const OVMatrix& binary = GetBinaryImage();
    const OVPoint_<int> step = kSteps[walk.direction];
    // With modules of 5, runs of 3 to 8 pixels pass.
    const int shortestRun = Rounded(0.5f * train.moduleSize), longestRun = Rounded(1.5f * train.moduleSize);
    const size_t mostRuns = train.runs.size() + 1;

    int count = 0, total = 0;
    float likeness = 0;
    OVPoint_<int> p = edge.first;
    for (size_t run = 0; run < mostRuns; ++run) {
        const int colour = binary.ptr(p.y)[p.x];
        OVPoint_<int> next = p;
        int length = 0;
        // May go one pixel past the longest run allowed, which is enough to tell that the run is
        // too long.
        for (; length <= longestRun && binary.isValidPoint(next) && binary.ptr(next.y)[next.x] == colour; ++length) {
            next = {next.x + step.x, next.y + step.y};
        }
        // The first unfitting run ends the edge without spoiling what was counted before.
        if (length < shortestRun || length > longestRun) break;
        ++count;
        total += length;
        likeness += WidthLikeness(static_cast<float>(length), train.moduleSize);
        p = next;
        if (!binary.isValidPoint(p)) break;
    }
    if (count < kLeastRuns) return false;
    const int meanRun = Rounded(static_cast<float>(total) / count);
    // One mean run is added for the light corner: 9 runs with 45 pixels are checked as 50. The
    // likeness must reach 0.8 on average over the runs counted.
    if (total + meanRun < walk.shortest || total + meanRun > walk.longest || likeness < kLeastLikeness * count) {
        return false;
    }

    // The code's light corner shows no run: a module is added where the edge ends in it, or begins.
    const int beyond = walk.endsInCorner ? meanRun - 1 : -1;
    // The position is one past the last run. A mean run of 5 puts the end 4 pixels further on,
    // while without a corner it goes back to the last pixel of the run.
    edge.last = {p.x + step.x * beyond, p.y + step.y * beyond};
    // Moving y is enough, because walks that begin in the corner go up or down. A downward one
    // from row 100 with a mean run of 5 then starts at 95.
    if (!walk.endsInCorner) edge.first.y -= step.y * meanRun;
    return true;
}

}  // namespace orvane::lvx
