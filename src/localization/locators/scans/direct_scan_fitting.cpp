/*
 * Turns what a scan found into exact quads. BuildZoneFromCross makes four edges from two
 * diameters, crosses them into corners and either appends a QR pattern or goes on to
 * BuildAztecZone. That method stores its zone in currentZone before FindRingBeyondEdge reads it,
 * so this order must stay. FitEndEdges works on an existing zone: it shifts and turns the two end
 * edges by the ink under them, and lets run-window scores decide when the fitted edges disagree.
 */
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "localization/locators/scans/direct_scan_locator_base.h"
#include "pipeline/geometry_helpers.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

using Runs = OV_BinaryImageProbeLine::SegmentVec;
constexpr float kOutsideMargin = 0.1f;  // corners may lie that many image sizes outside
constexpr int kWindowRuns = DirectScanRunWindow::kRuns;

bool AreNearlyParallel(const OV_LineSegmentEnhanced& a, const OV_LineSegmentEnhanced& b) {
    constexpr int kMostDegrees = 15;
    const int difference = std::abs(a.GetAngle(180) - b.GetAngle(180));
    // Directions wrap at 180 degrees: 178 and 3 differ by 175, but the smaller way round is 5,
    // which counts as parallel.
    return std::min(difference, 180 - difference) <= kMostDegrees;
}

// Vertex i lies where edges i and i + 1 meet; they run clockwise.
bool CrossEdges(const OVQuadEdges& edges, const OVMatrix& image, OVQuadPoints& vertices) {
    for (int i = 0; i < 4; ++i) {
        if (!CalcLinesIntersection(edges[i], edges[(i + 1) % 4], vertices[i], image.GetCols(), image.GetRows(),
                                   kOutsideMargin)) {
            return false;
        }
    }
    const OV_LineSegmentEnhanced first(vertices[0], vertices[1]), second(vertices[1], vertices[2]);
    // A product below 1 means the corners run the other way. Swapping both pairs turns 0, 1, 2, 3
    // into 1, 0, 3, 2, which is the same outline walked in reverse.
    if (OV_LineSegmentEnhanced::CalcVectorCrossProductOfTwoLines(first, second) < 1) {
        std::swap(vertices[0], vertices[1]);
        std::swap(vertices[2], vertices[3]);
    }
    return true;
}

// Between 0 and 80 this gives 10, a place on the edge that keeps clear of its corner.
OVPoint_<int> PointAtEighth(const OVPoint_<int>& near, const OVPoint_<int>& far) {
    return {(7 * near.x + far.x) / 8, (7 * near.y + far.y) / 8};
}

// What lies under the two halves of an end edge.
enum class EndProbe { kOutside, kEven, kFirstMixed, kSecondMixed, kMixed };

EndProbe ClassifyEdgeProbe(const OVMatrix& image, const OV_LineSegmentEnhanced& line) {
    constexpr float kEven = 0.05f;
    // Must come before the pixels are read, since the count below indexes the image without a
    // check of its own.
    if (line.IsOutOfBounds(image.GetCols(), image.GetRows())) return EndProbe::kOutside;
    std::vector<OVPoint_<int>> pixels;
    line.Pixelate(pixels);
    // A half is mixed when 5 to 95 percent of it is ink. Of 50 pixels, 2 of ink are still even and
    // 3 are mixed. Solid ink is as even as blank paper.
    const auto isMixed = [&](size_t first, size_t last) {
        const auto ink = std::count_if(pixels.begin() + first, pixels.begin() + last,
                                       [&](const OVPoint_<int>& p) { return image.ptr(p.y)[p.x] == kInk; });
        const float share = static_cast<float>(ink) / std::max<size_t>(last - first, 1);
        return share >= kEven && share <= 1 - kEven;
    };
    const bool first = isMixed(0, pixels.size() / 2), second = isMixed(pixels.size() / 2, pixels.size());
    if (first == second) return first ? EndProbe::kMixed : EndProbe::kEven;
    return first ? EndProbe::kFirstMixed : EndProbe::kSecondMixed;
}

// Without a match, first stays -1 and score 0, so test the score before using first as an index.
struct WindowPlace {
    int first = -1;
    int width = 0;
    float score = 0;
};

WindowPlace FindRunWindow(const Runs& runs, const DirectScanRunWindow& window) {
    WindowPlace best;
    // Leaves at least one run on either side of the window, which MatchProbeToRunWindow relies on
    // to step outside it. With too few runs the loop does not start and the score is 0.
    for (int first = 1; first + kWindowRuns < static_cast<int>(runs.size()); ++first) {
        int width = 0;
        for (int k = 0; k < kWindowRuns; ++k) width += runs[first + k].length;
        // Scales the window to the width found, so only proportions count: against a window of
        // width 40, runs that add up to 80 are compared with doubled widths.
        const float scale = static_cast<float>(width) / window.width;
        float score = 0;
        for (int k = 0; k < kWindowRuns; ++k) {
            score += WidthLikeness(static_cast<float>(runs[first + k].length), window.GetRun(k) * scale);
        }
        score /= kWindowRuns;
        if (score > best.score) best = {first, width, score};
    }
    return best;
}

// More runs than a window and its surroundings have belong to something else.
constexpr size_t kMostWindowProbeRuns = 12;

}  // namespace

bool LVXDirectScanLocatorBase::BuildZoneFromCross(const OV_LineSegmentEnhanced& first,
                                                  const OV_LineSegmentEnhanced& second,
                                                  const LVXQRLocatorBase* qrLocator,
                                                  std::vector<QRPatternInfo>* patterns) {
    constexpr float kLeastEdge = 1.0f, kSmallEdge = 7.0f, kMostDrawnOut = 4.0f;
    std::array<OV_LineSegmentEnhanced, 4> copies{first, first, second, second};
    if (!FindCrossBorders(copies)) return false;

    // With the first diameter running rightwards and the second downwards, these are the top,
    // right, bottom and left edges. Each joins the like ends of both copies of one diameter.
    const OVQuadEdges edges{OV_LineSegmentEnhanced(copies[2].GetStartPoint(), copies[3].GetStartPoint()),
                            OV_LineSegmentEnhanced(copies[0].GetEndPoint(), copies[1].GetEndPoint()),
                            OV_LineSegmentEnhanced(copies[2].GetEndPoint(), copies[3].GetEndPoint()),
                            OV_LineSegmentEnhanced(copies[0].GetStartPoint(), copies[1].GetStartPoint())};
    if (!AreNearlyParallel(edges[0], edges[2]) || !AreNearlyParallel(edges[1], edges[3])) return false;
    const float shortestEdge = std::min(
        {edges[0].GetRealLength(), edges[1].GetRealLength(), edges[2].GetRealLength(), edges[3].GetRealLength()});
    OVQuadPoints vertices;
    // An edge shorter than a pixel has no usable direction, so it is refused before the lines are
    // crossed.
    if (shortestEdge < kLeastEdge || !CrossEdges(edges, GetBinaryImage(), vertices)) return false;

    const OV_Quad quad(vertices);
    const auto [shorter, longer] = std::minmax({quad.GetOrientationLength(), quad.GetVerticalLength()});
    if (!quad.IsConvex() || longer > kMostDrawnOut * shorter) return false;
    // This length is that of the edges before crossing. A short one sets its direction from two
    // close points, so the corners are then checked against the image.
    if (shortestEdge < kSmallEdge && !CheckOuterRing(vertices)) return false;
    // Without a list the cross is an Aztec one. With a list, qrLocator must be given too, as it is
    // used below without a check.
    if (!patterns) return BuildAztecZone(vertices);

    QRPatternInfo pattern;
    pattern.vertices = vertices;
    const auto meanOf = [&](int axis) {
        return static_cast<int>((vertices[0][axis] + vertices[1][axis] + vertices[2][axis] + vertices[3][axis]) / 4.0f +
                                0.5f);
    };
    pattern.centre = {meanOf(0), meanOf(1)};
    pattern.blockValue = 100;
    qrLocator->AnalyzeQRPatternSides(pattern);
    patterns->push_back(pattern);
    return true;
}

// Half a module inside, the ring must be of one colour on all sides but one.
bool LVXDirectScanLocatorBase::CheckOuterRing(const OVQuadPoints& vertices) const {
    constexpr int kLeastHalfModule = 3, kMostBroken = 1;
    constexpr double kTwoModulesShorter = -0.286;
    constexpr float kBroken = 0.2f;
    const OVMatrix& binary = GetBinaryImage();
    OVQuadEdges edges;
    for (int i = 0; i < 4; ++i) edges[i] = {vertices[i], vertices[(i + 1) % 4]};
    const OV_LineSegmentEnhanced axes[2] = {{edges[0].GetMidPoint(), edges[2].GetMidPoint()},
                                            {edges[1].GetMidPoint(), edges[3].GetMidPoint()}};
    int halfModules[2];
    for (int i = 0; i < 2; ++i) {
        // The pattern is seven modules across, so a fourteenth is half a module. An axis of 35
        // pixels gives 3 and is checked; one of 34 gives 2 and passes unchecked, as the rows would
        // lie too close to the border.
        halfModules[i] = static_cast<int>(axes[i].GetRealLength() / 14 + 0.5f);
        if (halfModules[i] < kLeastHalfModule) return true;
    }
    const int expected = mSeeksRings ? kPaper : kInk;
    int brokenEdges = 0;
    for (int i = 0; i < 4; ++i) {
        // One broken side is allowed, so after three whole ones the fourth cannot fail by its
        // colour.
        if (i == 3 && brokenEdges == 0) return true;
        OV_LineSegmentEnhanced row = edges[i];
        // Each axis runs from edge i to edge i + 2, which is inwards for the first two edges; the
        // other two need the opposite direction.
        row.TranslateBasedOnAngle(axes[i % 2].GetAngle(360) + (i >= 2 ? 180 : 0), halfModules[i % 2]);
        // Takes off two sevenths, so 70 pixels become 50 and the row keeps clear of the
        // neighbouring sides of the ring.
        row.StretchLength(LSPA_MIDDLE, kTwoModulesShorter, LSLTM_FRACTION);
        if (row.IsOutOfBounds(binary.GetCols(), binary.GetRows())) return false;
        std::vector<OVPoint_<int>> pixels;
        row.Pixelate(pixels);
        const auto wrong = std::count_if(pixels.begin(), pixels.end(),
                                         [&](const OVPoint_<int>& p) { return binary.ptr(p.y)[p.x] != expected; });
        if (static_cast<float>(wrong) < kBroken * pixels.size()) continue;
        if (++brokenEdges > kMostBroken) return false;
    }
    return true;
}

bool LVXDirectScanLocatorBase::BuildAztecZone(const OVQuadPoints& vertices) {
    constexpr float kPatternModules = 7, kQuietModules = 3;
    currentZone = MakeZone(BFG_AZTEC);
    LVX_CodeArea& zone = *currentZone;
    zone.SetVertices(vertices);
    const auto moduleAlong = [&](int edge) {
        // The mean of two opposite edges over seven modules: 70 and 77 pixels give 147 / 14 =
        // 10.5.
        return (zone.GetEdges()[edge].GetPixelLength() + zone.GetEdges()[edge + 2].GetPixelLength()) /
               (2 * kPatternModules);
    };
    const float modules[2] = {moduleAlong(0), moduleAlong(1)};
    AztecInfo& aztec = zone.aztec;
    for (const OVPoint_<int>& vertex : vertices) {
        aztec.centreX += vertex.x / 4.0f;
        aztec.centreY += vertex.y / 4.0f;
    }
    aztec.corners = vertices;
    aztec.score = 100;
    aztec.moduleSize = zone.moduleSize = (modules[0] + modules[1]) / 2;

    // Only a full-range symbol has a further dark and light ring.
    OVQuadEdges outerEdges;
    int ringEdges = 0;
    // Going outwards from an edge follows its neighbours, so the module size along the other pair
    // applies. The first edge without a ring ends the search and makes the symbol compact.
    while (ringEdges < 4 && FindRingBeyondEdge(ringEdges, modules[1 - ringEdges % 2], outerEdges[ringEdges])) {
        ++ringEdges;
    }
    aztec.compact = ringEdges < 4;
    if (ringEdges == 4) {
        OVQuadPoints outer;
        if (!CrossEdges(outerEdges, GetBinaryImage(), outer)) return false;
        // The crossing of edges i and i + 1 is the zone's vertex i + 1.
        std::rotate(outer.begin(), outer.begin() + 3, outer.end());
        // Only the corners change here; the centre and module size stay those measured on the
        // inner pattern.
        zone.SetVertices(outer);
        aztec.corners = outer;
    }
    // Comes after the corners were copied, so those stay tight while the zone grows by three
    // modules, cut to a whole number: 4.5 pixels a module give 13.
    zone.ExpandQuad(static_cast<int>(kQuietModules * zone.moduleSize));
    return AppendCurrentIfNew();
}

bool LVXDirectScanLocatorBase::FindRingBeyondEdge(int edge, float moduleSize, OV_LineSegmentEnhanced& line) const {
    constexpr size_t kLeastRuns = 3, kMostRuns = 6;
    const OVQuadPoints& vertices = currentZone->GetVertices();
    // The edge before this one runs towards its start corner and so points out of the quad.
    const int outwards = currentZone->GetEdges()[(edge + 3) % 4].GetAngle(360);
    const int reach = static_cast<int>(4 * moduleSize + 0.5f);
    // At 10 pixels a module, runs of 8 to 12 pass; at 50 the tolerance grows to 5 and 46 to 54
    // pass.
    const float tolerance = std::max(3.0f, 0.1f * moduleSize);
    const OVPoint_<int>&start = vertices[edge], &end = vertices[(edge + 1) % 4];
    OVPoint_<int> ends[2];
    for (int i = 0; i < 2; ++i) {
        const OVPoint_<int> from = i == 0 ? PointAtEighth(start, end) : PointAtEighth(end, start);
        OV_BinaryImageProbeLine::ParameterObject settings(&GetBinaryImage(),
                                                          OV_LineSegmentEnhanced(from, outwards, reach));
        settings.firstColour = kInk;
        const OV_BinaryImageProbeLine probe(settings, 0);
        const Runs& runs = probe.GetSegmentInfoVector();
        // A third run proves that the second, the light ring, ended before the probe did and that
        // its length is complete.
        if (runs.size() < kLeastRuns || runs.size() > kMostRuns) return false;
        for (int k : {0, 1}) {
            if (!(std::abs(runs[k].length - moduleSize) < tolerance)) return false;
        }
        // The far end of the light ring, found near both ends of the edge, gives two points of the
        // outer border.
        ends[i] = {runs[1].endX, runs[1].endY};
    }
    line = {ends[0], ends[1]};
    return true;
}

void LVXDirectScanLocatorBase::FitEndEdges(LVX_CodeArea& zone, const DirectScanRunWindow* window, int step) const {
    constexpr float kClearWindow = 0.85f;
    OVQuadEdges& edges = zone.GetEdges();
    const std::array<int, 4> angles = zone.GetInteriorAngles();
    // Squares both end edges to the sides first: an angle of 80 at corner 0 turns edge 0 by -10.
    // The other branch measures at the edges' second corners, where the sign is reversed.
    if (angles[0] < 91) {
        edges[0].Rotate(LSPA_FIRST, angles[0] - 90);
        edges[2].Rotate(LSPA_FIRST, angles[2] - 90);
    } else {
        edges[0].Rotate(LSPA_SECOND, 90 - angles[1]);
        edges[2].Rotate(LSPA_SECOND, 90 - angles[3]);
    }
    zone.InitQuad();

    const int along = OV_LineSegmentEnhanced(edges[0].GetMidPoint(), edges[2].GetMidPoint()).GetAngle(360);
    // Fitting works on copies, because FitEdgeLine may fail after it has moved its line; the zone
    // then keeps the squared edge.
    OV_LineSegmentEnhanced first = edges[0], last = edges[2];
    bool isFirstFitted = FitEdgeLine(first, step, along - 180), isLastFitted = FitEdgeLine(last, step, along);
    if (!isFirstFitted && !isLastFitted) return;
    const bool bothFitted = isFirstFitted && isLastFitted;
    if (isFirstFitted) edges[0] = first;
    if (isLastFitted) edges[2] = last;
    zone.InitQuad();
    if (bothFitted && first.CalcPositionStatusOfInputLine(last, 5) == 0) return;

    if (bothFitted && window) {
        // The row is read a fortieth of the side inside the edge but at least 4 pixels: 10 for a
        // side of 400, 4 for one of 100.
        const double inset = std::max(4.0f, 0.025f * edges[1].GetRealLength());
        const auto scoreInside = [&](OV_LineSegmentEnhanced line, int angle) {
            line.TranslateBasedOnAngle(angle, inset);
            line.StretchLength(LSPA_MIDDLE, 0.1, LSLTM_FRACTION);
            return ScoreProbeByRunWindow(line, *window);
        };
        // Edges run round the quad, so the last one is reversed to read the bars in the same order
        // as the first.
        const float firstScore = scoreInside(edges[0], edges[1].GetAngle(360)),
                    lastScore = scoreInside({edges[2].GetEndPoint(), edges[2].GetStartPoint()}, edges[3].GetAngle(360));
        // If either score is unclear, the better edge is kept and the other is treated as not
        // fitted: 0.9 against 0.7 keeps the first. Two clear scores leave both as they are.
        if (firstScore < kClearWindow || lastScore < kClearWindow) {
            isFirstFitted = firstScore > lastScore;
            isLastFitted = !isFirstFitted;
        }
    }
    if (isFirstFitted == isLastFitted) return;

    // Gives the unfitted edge the direction of the fitted one: with the first at 88 degrees and
    // the last at 93, the last turns by -5.
    const bool isFirstSideLonger = edges[1].GetRealLength() > edges[3].GetRealLength();
    if (isFirstFitted) {
        edges[2].Rotate(isFirstSideLonger ? LSPA_SECOND : LSPA_FIRST, edges[0].GetAngle(180) - edges[2].GetAngle(180));
    } else {
        edges[0].Rotate(isFirstSideLonger ? LSPA_FIRST : LSPA_SECOND, edges[2].GetAngle(180) - edges[0].GetAngle(180));
    }
    zone.InitQuad();
}

// Searches by halving. The line starts one step outwards, moves in while it is even, moves out
// while both halves are mixed, and turns while only one half is. A step or turn is halved when it
// changes the class of the probe, and the search ends when either reaches 0; a step of 8 lasts for
// four such changes.
bool LVXDirectScanLocatorBase::FitEdgeLine(OV_LineSegmentEnhanced& line, int step, int outwardAngle) const {
    constexpr int kMostTurned = 48, kMostStepsOutwards = 5, kMostMoves = 4096;
    const OVMatrix& binary = GetBinaryImage();
    int turn = 4, turned = 0, stepsOutwards = 0;
    line.TranslateBasedOnAngle(outwardAngle, step);
    EndProbe probe = ClassifyEdgeProbe(binary, line);
    for (int moves = 0; step != 0 && turn != 0 && moves < kMostMoves; ++moves) {
        const EndProbe before = probe;
        switch (before) {
            case EndProbe::kOutside:
                return false;
            case EndProbe::kFirstMixed:
            case EndProbe::kSecondMixed: {
                const int degrees = before == EndProbe::kFirstMixed ? turn : -turn;
                turned += degrees;
                // Turns are summed with their sign, so swinging to and fro is allowed, but twelve
                // turns of 4 degrees the same way reach 48 and fail.
                if (std::abs(turned) >= kMostTurned) return false;
                if (!line.Rotate(LSPA_MIDDLE, degrees)) return true;
                probe = ClassifyEdgeProbe(binary, line);
                if (probe != before) turn /= 2;
                break;
            }
            case EndProbe::kEven:
                if (!line.TranslateBasedOnAngle(outwardAngle - 180, step)) return true;
                probe = ClassifyEdgeProbe(binary, line);
                if (probe != before) step /= 2;
                break;
            case EndProbe::kMixed:
                if (!line.TranslateBasedOnAngle(outwardAngle, step)) return true;
                probe = ClassifyEdgeProbe(binary, line);
                if (probe != before) {
                    step /= 2;
                    stepsOutwards = 0;
                } else if (++stepsOutwards > kMostStepsOutwards) {
                    return false;
                }
                break;
        }
    }
    return true;
}

float LVXDirectScanLocatorBase::ScoreProbeByRunWindow(const OV_LineSegmentEnhanced& segment,
                                                      const DirectScanRunWindow& window) const {
    constexpr int kLongProbe = 40;  // specks matter less than lost runs
    const OV_BinaryImageProbeLine line = Probe(segment, segment.GetPixelLength() >= kLongProbe);
    const Runs& runs = line.GetSegmentInfoVector();
    // Too few runs for a window with a neighbour on either side also score 0.
    return runs.size() > kMostWindowProbeRuns ? 0 : FindRunWindow(runs, window).score;
}

std::optional<RunWindowMatch> LVXDirectScanLocatorBase::MatchProbeToRunWindow(const OV_LineSegmentEnhanced& segment,
                                                                              const DirectScanRunWindow& window) const {
    constexpr float kLeastScore = 0.64f;
    const OV_BinaryImageProbeLine line = Probe(segment);
    const Runs& runs = line.GetSegmentInfoVector();
    if (runs.size() < kWindowRuns + 2 || runs.size() > kMostWindowProbeRuns) return {};
    const WindowPlace place = FindRunWindow(runs, window);
    // Passing this means a window was found, so place.first is a valid index from here on.
    if (!(place.score > kLeastScore)) return {};

    RunWindowMatch match;
    match.width = place.width;
    // Both points lie just outside the window, one pixel before its first run and the first pixel
    // behind its last.
    match.before = line.GetPixels()[runs[place.first].startOffset - 1];
    match.behind = line.GetPixels()[runs[place.first + kWindowRuns].startOffset];
    for (int k = 0; k < kWindowRuns; ++k) match.runs[k] = runs[place.first + k].length;
    const auto [shortest, longest] = std::minmax_element(match.runs.begin(), match.runs.end());
    // Twice the sum of the narrowest and widest run: 2 and 8 pixels give a limit of 20.
    match.quietLimit = 2 * (*shortest + *longest);
    return match;
}

}  // namespace orvane::lvx
