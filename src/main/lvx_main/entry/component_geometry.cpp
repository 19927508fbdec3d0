/*
 * Works out where the parts of a composite symbol lie by moving lines over the binary image and
 * measuring the ink along them. One path enlarges a zone above a linear code; another climbs from
 * an EAN/UPC code over a light band into the component. The left and right sides are set through
 * FindRoomBeside, which walks outwards until a gap sets off a neighbour. Corners run clockwise,
 * with edge 0 on top and edge 3 on the left, so left of an edge's direction is outside. InitQuad
 * has to follow a change of edges, as it brings the corners in line with them.
 */
#include "main/lvx_main/entry/component_geometry.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "main/lvx_barcodezoneformatdetection/edges/format_feature_bounds.h"
#include "main/lvx_barcodezoneformatdetection/edges/large_distance_adjuster.h"
#include "oned/characters/element_pattern.h"
#include "oned/results/result_corners.h"
#include "oned/rows/run_profile_helpers.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {

OV_LineSegmentEnhanced FindBorderNear(const OVMatrix& image, LVX_CodeArea& area, int edge,
                                      const OV_LineSegmentEnhanced& line, int tolerance) {
    CodeAreaEdgeSet set(line, CodeAreaEdgeSet(&area).sideCodes[edge]);
    // A tolerance of 0, as from module / 2 with module 1, is raised to 1.
    SmallStepBoundAdjuster(&set, &image).SearchBoundLine(line, 0, std::max(tolerance, 1));
    return set.GetEdges()[0];
}

void RefineLinearEdgesByPattern(OVQuadPoints& code, int module, const LVX_CodeArea& zone, const OVMatrix& image) {
    constexpr size_t kLeastRuns = 30;
    constexpr int kNearModules = 4, kLeastStep = 2;
    constexpr float kCountTolerance = 0.25f;
    const OV_LineSegmentEnhanced upper(code[0], code[1]), lower(code[2], code[3]);
    const auto isNear = [&](const OV_LineSegmentEnhanced& line, int zoneEdge) {
        return std::abs(line.CalcDistanceToPoint(zone.GetEdges()[zoneEdge].GetMidPoint())) < kNearModules * module;
    };
    // One edge near the zone's border is enough for both to be slid. With module 3, near means
    // less than 12 pixels; with module 0 nothing is near and the code stays as it is.
    if (!isNear(upper, 0) && !isNear(lower, 2)) return;
    for (int first : {0, 2}) {
        const OV_LineSegmentEnhanced edge(code[first], code[first + 1]);
        if (GetRunsAlong(image, edge).size() < kLeastRuns) continue;
        SlidingLine line(&image, edge, kCountTolerance);
        int step = 2 * module;
        // Edge 0 and edge 2 run in opposite directions, so left is outwards for both.
        line.Slide(LSTD_LEFT, step, kLeastStep);
        line.GetLine().GetVertices(code[first], code[first + 1]);
    }
}

namespace {

// The code as far down as the zone reaches.
OVQuadPoints ReachBottomOfZone(const LVX_CodeArea& zone, const OVQuadPoints& code) {
    const OV_LineSegmentEnhanced top(code[0], code[1]), bottom(code[2], code[3]);
    const auto distanceTo = [&](int edge) {
        return zone.GetEdges()[edge].GetMidPoint().DistanceTo(bottom.GetMidPoint());
    };
    // The zone may be turned the other way round than the code, so its lower edge is the one
    // nearer to the code's.
    const OV_LineSegmentEnhanced& lower = zone.GetEdges()[distanceTo(2) < distanceTo(0) ? 2 : 0];
    // The smaller distance keeps the new upper edge from rising above either upper corner of the
    // code.
    const float distance = std::min(std::abs(lower.CalcDistanceToPoint(top.GetStartPoint())),
                                    std::abs(lower.CalcDistanceToPoint(top.GetEndPoint())));
    OV_LineSegmentEnhanced upper = lower;
    upper.TranslateBasedOnDirection(LSTD_RIGHT, distance);
    OV_Quad reached(code);
    // The end points are swapped, as the upper edge has to run against the lower one to keep the
    // corners clockwise.
    reached.GetEdges()[0] = {upper.GetEndPoint(), upper.GetStartPoint()};
    reached.GetEdges()[2] = lower;
    reached.InitQuad();
    return reached.GetVertices();
}

// The part of a line that runs through the component.
OV_LineSegmentEnhanced FindComponentOn(const OVMatrix& image, const OV_LineSegmentEnhanced& line, int module) {
    constexpr size_t kLeastRuns = 21;
    constexpr int kGapModules = 20;
    std::vector<SegmentInfo> runs = GetRunsAlong(image, line, kInk);
    if (runs.size() < kLeastRuns) return line;
    // Behind a wide gap another print begins.
    runs.erase(std::find_if(runs.begin() + 2, runs.end(),
                            [=](const SegmentInfo& run) { return run.length > kGapModules * module; }),
               runs.end());
    return GetInkSpan(runs);
}

float GetHeight(const OV_Quad& quad) {
    return std::abs(quad.GetEdges()[0].CalcDistanceToPoint(quad.GetEdges()[2].GetMidPoint()));
}

}  // namespace

void EnlargeZoneAboveLinear(LVX_CodeArea& zone, const OVQuadPoints& code, int module, const OVMatrix& image) {
    constexpr int kModulesAbove = 6, kLeastDistance = 3;
    LVX_CodeArea enlarged(image.GetCols(), image.GetRows());
    enlarged.SetVertices(code);
    if (enlarged.GetArea() < zone.GetArea()) enlarged.SetVertices(ReachBottomOfZone(zone, code));
    enlarged.formats = BarcodeFormatContainer(BFG_DATABAR);
    enlarged.directionState = RD_ALONG_FIRST_EDGE;
    // Module 2 gives 12 pixels. Without a module a tenth of the side counts: 85 pixels give 8, and
    // 20 give 2, which is raised to 3 below.
    const int distance =
        module >= 1 ? kModulesAbove * module : static_cast<int>(0.1f * zone.GetEdges()[3].GetRealLength());
    enlarged.TranslateEdge(0, QED_OUTWARD, std::max(distance, kLeastDistance));

    const OV_LineSegmentEnhanced line = FindComponentOn(image, enlarged.GetEdges()[0], std::max(module, 1));
    enlarged.GetEdges()[0] = FindBorderNear(image, enlarged, 0, line, module / 2);
    enlarged.InitQuad();
    // Up to here the zone is unchanged; it gives way only to a higher one.
    if (GetHeight(zone) >= GetHeight(enlarged)) return;
    zone.SetVertices(enlarged.GetVertices());
    zone.SetAngle(enlarged.GetOrientationAngle(360));
}

namespace {

bool IsInImage(const OVMatrix& image, const OV_LineSegment& line) {
    return !line.IsOutOfBounds(image.GetCols(), image.GetRows());
}

float GetInkShare(const OVMatrix& image, const OV_LineSegmentEnhanced& line) {
    return CalcLineBandRatio(image, line, true, 1);
}

// Whether there is print above a part of the code, and room for a component.
bool HasPrintAbove(const OVMatrix& image, OV_LineSegmentEnhanced line, int module) {
    constexpr int kMoves = 5, kMostEmpty = 1;
    // Module 20 gives steps of 6 pixels, so the five moves look through 30. One empty line is
    // allowed; a second one, or the border of the image, ends the test.
    const int step = static_cast<int>(std::max(2.0, 0.3 * module));
    int empty = 0;
    for (int i = 0; i < kMoves; ++i) {
        line.TranslateBasedOnDirection(LSTD_LEFT, step);
        if (!IsInImage(image, line) || (GetInkShare(image, line) == 0 && ++empty > kMostEmpty)) return false;
    }
    return true;
}

// Climbs from the code over a light band into the component, and out of it again. The borders are passed in large steps
// first and looked for again in single modules.
class ComponentClimb {
public:
    ComponentClimb(const OVMatrix& image, const OV_LineSegmentEnhanced& line, int module)
        : mImage(image), mLine(line), mModule(std::max(module, 1)), mStep(mModule) {}

    // Looks for the light band first, then for the lower border of the component, then for its
    // end. With module 3 and light lines at 3, 9 and 18 pixels the steps grow from 3 to 9. A dark
    // line at 27 sends the climb back to 18, and it goes on through 21 and 24 until 27 is
    // confirmed as the lower border. The result is empty when the steps or the image run out.
    std::optional<OVQuadPoints> Run() {
        constexpr int kLimit = 20, kLimitBehindBand = 40;
        constexpr float kBlank = 0.01f, kLight = 0.1f;
        int limit = kLimit;
        for (int count = 1; count <= limit; ++count) {
            mPrevious = mLine;
            if (!StepUp()) return {};
            const float ink = GetInkShare(mImage, mLine);
            const bool isLight = ink > kBlank && ink < kLight;
            if (isLight) {
                mHasSeenBand = true;
                // The limit rises while the count goes on; the count starts anew at the
                // component's lower border.
                limit = kLimitBehindBand;
                if (!mRefines && !mIsClamped && mStep < kLargeStep * mModule) mStep += mModule;
            } else if (mHasSeenBand && !mHasBegun) {
                if (PassBorder(ink > kComponent)) {
                    mLower = mLine;
                    mHasBegun = true;
                    if (!mIsClamped) mStep = kLargeStep * mModule;
                    count = 0;
                }
            } else if (mHasBegun && PassBorder(ink < kAboveComponent)) {
                return OVQuadPoints{mPrevious.GetStartPoint(), mPrevious.GetEndPoint(), mLower.GetEndPoint(),
                                    mLower.GetStartPoint()};
            }
        }
        return {};
    }

private:
    static constexpr int kLargeStep = 3;
    static constexpr float kComponent = 0.35f, kAboveComponent = 0.15f;

    // True when the border was passed in single modules.
    bool PassBorder(bool isPassed) {
        if (!isPassed) return false;
        if (mRefines) {
            mRefines = false;
            return true;
        }
        // The first crossing may have jumped over the border by up to three modules, so the climb
        // repeats from the line before it. The second crossing clears the flag, ready for the next
        // border.
        mRefines = true;
        mLine = mPrevious;
        mStep = mModule;
        return false;
    }

    // False at the border of the image, which is reached in single modules.
    bool StepUp() {
        mLine.TranslateBasedOnDirection(LSTD_LEFT, mStep);
        if (IsInImage(mImage, mLine)) return true;
        if (mStep <= mModule) return false;
        mLine = mPrevious;
        mStep = mModule;
        // From here on large steps are barred, as they would leave the image again.
        mIsClamped = true;
        mLine.TranslateBasedOnDirection(LSTD_LEFT, mStep);
        return IsInImage(mImage, mLine);
    }

    const OVMatrix& mImage;
    OV_LineSegmentEnhanced mLine, mPrevious, mLower;
    // mStep is initialized from mModule, so mModule has to stay declared before it.
    int mModule, mStep;
    bool mHasSeenBand = false, mRefines = false, mHasBegun = false, mIsClamped = false;
};

}  // namespace

std::optional<OVQuadPoints> FindCompositeAboveEanUpc(const OVMatrix& image, const OVQuadPoints& code, int module) {
    OV_LineSegmentEnhanced edge(code[0], code[1]);
    edge.StretchLength(LSPA_MIDDLE, 2 * module, LSLTM_PIXELS);
    const auto pointAt = [&edge](int fifths) {
        const OVPoint_<int>&a = edge.GetStartPoint(), &b = edge.GetEndPoint();
        // Multiplying before dividing puts five fifths exactly on the end point: with a difference
        // of 12, 5 * 12 / 5 is 12, while 12 / 5 * 5 would be 10.
        return OVPoint_<int>(a.x + fifths * (b.x - a.x) / 5, a.y + fifths * (b.y - a.y) / 5);
    };
    if (!HasPrintAbove(image, {pointAt(0), pointAt(1)}, module) &&
        !HasPrintAbove(image, {pointAt(4), pointAt(5)}, module)) {
        return {};
    }
    return ComponentClimb(image, edge, module).Run();
}

namespace {

struct SideMargins {
    int left, right;  // of edges 3 and 1
};

// As much as the image leaves room for, however the component is turned.
SideMargins FindMargins(const OVQuadPoints& p, const OVMatrix& image) {
    constexpr double kShare = 0.16;
    constexpr int kPixelsAtBorder = 3;
    const int wanted = static_cast<int>(kShare * p[0].DistanceTo(p[1]));
    const int right = image.GetCols() - 1, bottom = image.GetRows() - 1;
    SideMargins margins;
    if (p[0].x <= p[1].x && p[0].y >= p[1].y) {
        // With a level upper edge 200 pixels long, 32 are wanted; with both left corners at x = 20
        // that shrinks to 17, which then limits the right side too.
        const int margin = std::min(wanted, std::min(p[0].x, p[3].x) - kPixelsAtBorder);
        margins = {std::min(margin, bottom - p[3].y), std::min({margin, right - p[2].x, p[1].y})};
    } else if (p[0].x <= p[1].x) {
        const int margin = std::min(wanted, p[3].x);
        margins = {std::min(margin, p[0].y), std::min({margin, right - p[1].x, bottom - p[2].y})};
    } else if (p[0].y <= p[1].y) {
        const int margin = std::min(wanted, right - p[0].x);
        margins = {std::min(margin, p[3].y), std::min({margin, p[2].x, bottom - p[1].y})};
    } else {
        const int margin = std::min(wanted, right - p[3].x);
        margins = {std::min(margin, bottom - p[0].y), std::min({margin, p[1].x, p[2].y})};
    }
    return {std::max(margins.left, 0), std::max(margins.right, 0)};
}

bool HasInkAlong(const OVMatrix& image, const OV_LineSegmentEnhanced& side) {
    constexpr float kLeastInk = 0.15f;
    return SampleAlongLineBand(image, side, kInk, 1, 1) > kLeastInk;
}

// How far a side may move, of the margin: into the middle of a gap behind which a neighbour stands.
int FindRoomBeside(const OV_Quad& part, int side, const OVMatrix& image, int module, int margin, int leastGap) {
    // The module must be at least 1, or the loop would not advance; the callers see to that.
    int gap = 0;
    for (int distance = 0; distance < margin + module; distance += module) {
        const int reached = std::min(distance, margin);
        if (!HasInkAlong(image, part.GetTranslatedEdge(side, QED_OUTWARD, reached))) {
            gap += module;
        } else if (gap >= leastGap * module) {
            // With module 2 and leastGap 4, ink at 4, blank lines from 6 to 14 and ink at 16 give
            // a gap of 10, which is at least 8. The result is 16 - 12 / 2 = 10, halfway between
            // the two lines with ink.
            return distance - (gap + module) / 2;
        } else {
            gap = 0;
        }
    }
    return margin;
}

}  // namespace

void WidenComponentQuad(OVQuadPoints& part, const OVMatrix& image, int module, int leastGap) {
    constexpr int kMostGap = 4;  // modules
    const SideMargins margins = FindMargins(part, image);
    LVX_CodeArea area(image.GetCols(), image.GetRows());
    area.SetVertices(part);
    // Both sides are measured on the same quad before either of them moves.
    const int left = FindRoomBeside(area, 3, image, std::max(module, 1), margins.left, leastGap);
    const int right = FindRoomBeside(area, 1, image, std::max(module, 1), margins.right, leastGap);
    area.TranslateEdge(3, QED_OUTWARD, left);
    area.InitQuad();
    area.TranslateEdge(1, QED_OUTWARD, right);
    area.InitQuad();
    area.formats = BarcodeFormatContainer(BFG_PDF417);
    area.moduleSize = static_cast<float>(module);
    for (int edge : {1, 3}) {
        // Ink along the side means that it still cuts through print, so it is extended further.
        if (!HasInkAlong(image, area.GetEdges()[edge])) continue;
        CodeAreaEdgeSet edges(&area);
        LargeDisExtendBdAdjuster adjuster(&edges, &image);
        adjuster.ResetLines();
        adjuster.maxBlackInterval[edge] = static_cast<float>(kMostGap * module);
        adjuster.extensionUnit[edge] = static_cast<float>(module);
        const OVQuadEdges reference = area.GetEdges();
        adjuster.ExtendEdge(edge, reference);
        area.InitQuad();
    }
    part = area.GetVertices();
}

void LeaveOutNeighbours(LVX_CodeArea& component, const OVQuadPoints& core, const OVMatrix& image, int module) {
    const OV_Quad inner(core);
    for (int side : {1, 3}) {
        // The walk starts at the core's side and goes as far as the component's side lies now. A
        // margin of 30 with room for 22 takes the side back by 8; without a neighbour the room
        // equals the margin and the side stays.
        const auto margin =
            static_cast<int>(component.GetEdges()[side].GetMidPoint().DistanceTo(inner.GetEdges()[side].GetMidPoint()));
        const int room = FindRoomBeside(inner, side, image, std::max(module, 1), margin, kGapBesideComponent);
        if (room < margin) component.TranslateEdge(side, QED_INWARD, margin - room);
    }
    component.InitQuad();
}

}  // namespace orvane::lvx
