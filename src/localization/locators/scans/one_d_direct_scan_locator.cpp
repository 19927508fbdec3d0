/*
 * Turns six runs hit on one row into the zone of a linear code. Locate proves that the window
 * repeats on two further rows, extends that stretch unless codes are stacked, and hands it to the
 * upright or the leaning builder. Both look for the window again on lines inside the stretch and
 * work on currentZone, which Locate must have made before; the leaning one also needs its vertices
 * set and its edges fitted. The zone is appended last, once a builder has accepted it.
 */
#include "localization/locators/scans/one_d_direct_scan_locator.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "localization/locators/scans/stacked_zone_builder.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

constexpr int kThickBars = 40;

struct Span {
    int first = 0, last = 0;
    explicit Span(const DirectScanRunWindow& window) : first(window.x), last(window.x + window.width - 1) {}
    explicit Span(const RowWindow& found) : first(found.first), last(found.last) {}
};

// Scales with the print without the module width being known: runs of 2, 2, 4, 2, 6 and 2 pixels
// give 2 * (2 + 6) = 16.
int QuietLimitOf(const std::array<int, DirectScanRunWindow::kRuns>& runs) {
    const auto [shortest, longest] = std::minmax_element(runs.begin(), runs.end());
    return 2 * (*shortest + *longest);
}

std::array<int, DirectScanRunWindow::kRuns> RunsOf(const DirectScanRunWindow& window) {
    std::array<int, DirectScanRunWindow::kRuns> runs;
    for (int k = 0; k < DirectScanRunWindow::kRuns; ++k) runs[k] = window.GetRun(k);
    return runs;
}

// Between a point of the first edge and one of the opposite edge, in eighths.
OVPoint_<int> Between(const OVPoint_<int>& a, const OVPoint_<int>& b, int eighthsOfA) {
    const int eighthsOfB = 8 - eighthsOfA;
    return {(eighthsOfA * a.x + eighthsOfB * b.x) >> 3, (eighthsOfA * a.y + eighthsOfB * b.y) >> 3};
}

}  // namespace

// The rows over which the window repeats.
struct LVX1DDirectScanLocator::Stretch {
    int top, bottom;
    Span above, below;  // the window on them
    int margin;         // pixels that a window may move between rows
    // Height as FindStretch proved it. GrowStretch leaves it alone, so it can still serve as the
    // step between lines after top and bottom have moved.
    int confirmedHeight = 0;
    int grownRows = 0;

    int Height() const { return bottom - top; }
    // Clockwise from the top left, so edge 0 of the zone lies on the top row and edges 1 and 3 on
    // the window's ends.
    OVQuadPoints Corners() const {
        return {OVPoint_<int>(above.first, top), {above.last, top}, {below.last, bottom}, {below.first, bottom}};
    }
};

// The window on two lines across leaning bars.
struct LVX1DDirectScanLocator::LineMatches {
    std::array<std::optional<RunWindowMatch>, 2> matches;
    std::array<OV_LineSegmentEnhanced, 2> lines;  // between the pixels beside the window
};

// One end inside a found region is enough, as a window may start in a stacked code and run out of
// it. A window that spans a region with both ends outside is not excluded.
bool LVX1DDirectScanLocator::IsExcluded(const DirectScanRunWindow& window) const {
    if (!mOptions.readsStackedCodes) return false;
    const Span span(window);
    return std::any_of(excludedRegions.begin(), excludedRegions.end(), [&](const std::vector<int>& region) {
        const auto isBetween = [&](int x) { return x >= region[2] && x <= region[3]; };
        return window.row >= region[0] && window.row <= region[1] && (isBetween(span.first) || isBetween(span.last));
    });
}

bool LVX1DDirectScanLocator::Locate(const DirectScanRunWindow& window) {
    constexpr int kLeastHeight = 10, kLeastStackedHeight = 8, kLongBarGroup = 85, kMostLeaning = 2;
    if (IsExcluded(window)) return false;
    std::optional<Stretch> stretch = FindStretch(window);
    if (!stretch) return false;
    // Stacked codes lie close above each other, so growing could carry the stretch on into a
    // neighbour.
    if (!mOptions.isStacked) GrowStretch(*stretch, window);
    if (stretch->Height() < (mOptions.isStacked ? kLeastStackedHeight : kLeastHeight)) return false;

    currentZone = MakeZone(mOptions.readsDataBar ? BFG_LINEAR | BFG_DATABAR : BFG_LINEAR);
    currentZone->directionState = RD_ALONG_FIRST_EDGE;
    currentZone->localizationConfidence = kLongBarGroup;
    // Mean sideways shift of both window ends between the bottom and the top row. Up to a twelfth
    // of the height, about 5 degrees, counts as upright: 5 pixels at a height of 60, and still 1
    // pixel below 24.
    const int shift = (stretch->above.first - stretch->below.first + stretch->above.last - stretch->below.last) / 2;
    bool isUpright = mOptions.isStacked || std::abs(shift) <= std::max(stretch->Height() / 12, 1);
    if (!isUpright) {
        currentZone->SetVertices(stretch->Corners());
        // The shift rests on two rows, so the leaning is judged again by edge 0 after the fit. The
        // upright path then sets the vertices anew.
        FitEndEdges(*currentZone, &window, std::max(1, stretch->confirmedHeight / 4));
        isUpright = currentZone->GetEdges()[0].GetAngle(180) < kMostLeaning;
    }
    const bool isBuilt =
        isUpright ? BuildUprightZone(*stretch, window) : BuildLeaningZone(stretch->confirmedHeight, window);
    return isBuilt && AppendCurrentIfNew();
}

// The window must repeat on two more rows: one on each side, or two on the same side.
std::optional<LVX1DDirectScanLocator::Stretch> LVX1DDirectScanLocator::FindStretch(
    const DirectScanRunWindow& window) const {
    const OVMatrix& binary = GetBinaryImage();
    const Span hit(window);
    // Distances follow the window: width 50 gives a reach of 20, and a margin and a step of 10. At
    // width 15 a fifth is 3, so the least values apply, a margin of 3 and a step of 6.
    const int reach = MathUtils::round(0.4f * window.width), fifth = MathUtils::round(0.2f * window.width);
    const int margin = fifth >= 4 ? fifth : 3, step = std::max(fifth, 6);
    const auto find = [&](int row, int fromX, int toX) {
        return FindWindowOnRow(binary, row, fromX, toX, window, {false, hit.first, hit.last});
    };
    // The near row is searched with the wide reach, as the leaning is still unknown. Its shift
    // then predicts the third row, where the margin will do: a hit at 100 and 97 above lead to 103
    // below. If no third row confirms a near one, the search ends without trying the other side.
    for (int side : {-1, 1}) {
        const std::optional<RowWindow> near = find(window.row + side * step, hit.first - reach, hit.last + reach);
        if (!near) continue;
        const Span nearSpan(*near);
        const auto make = [&](int farRow, const Span& far, int nearRow, const Span& other) {
            const bool isAbove = farRow < nearRow;
            Stretch stretch{isAbove ? farRow : nearRow, isAbove ? nearRow : farRow, isAbove ? far : other,
                            isAbove ? other : far, margin};
            stretch.confirmedHeight = stretch.Height();
            return stretch;
        };
        if (side < 0) {
            if (const auto below = find(window.row + step, 2 * hit.first - nearSpan.first - margin,
                                        2 * hit.last - nearSpan.last + margin)) {
                return make(window.row - step, nearSpan, window.row + step, Span(*below));
            }
        }
        // One and a half steps away the shift is one and a half times as large: from 100 at the
        // hit and 96 on the near row, 94 is expected. The stretch runs from this row to the hit's,
        // and the near row drops out.
        const int farRow = static_cast<int>(window.row + side * 1.5f * step);
        const auto further = [](int nearX, int hitX) { return static_cast<int>(nearX + 0.5f * (nearX - hitX)); };
        const auto far =
            find(farRow, further(nearSpan.first, hit.first) - margin, further(nearSpan.last, hit.last) + margin);
        if (!far) return {};
        return make(farRow, Span(*far), window.row, hit);
    }
    return {};
}

void LVX1DDirectScanLocator::GrowStretch(Stretch& stretch, const DirectScanRunWindow& window) const {
    constexpr int kLeastStep = 3;
    const Span hit(window);
    // Step and shifts are taken before the loops, which change the rows and spans they come from.
    // A stretch 20 rows high grows by 10 rows at a time.
    const int half = stretch.Height() / 2, step = half < kLeastStep ? 2 : half;
    const int shiftFirst = stretch.above.first - stretch.below.first,
              shiftLast = stretch.above.last - stretch.below.last;
    for (int direction : {-1, 1}) {
        int& row = direction < 0 ? stretch.top : stretch.bottom;
        Span& span = direction < 0 ? stretch.above : stretch.below;
        while (!image->IsNeedExiting()) {
            const auto found = FindWindowOnRow(
                GetBinaryImage(), row + direction * step, span.first - direction * shiftFirst - stretch.margin,
                span.last - direction * shiftLast + stretch.margin, window, {true, hit.first, hit.last});
            if (!found) break;
            row += direction * step;
            span = Span(*found);
            ++stretch.grownRows;
        }
    }
}

// Writes to place as rows are found, so it may be half filled when nothing is returned.
std::optional<std::array<RowWindow, 2>> LVX1DDirectScanLocator::FindInnerRows(const Stretch& stretch,
                                                                              const DirectScanRunWindow& window,
                                                                              PixelRows& place) const {
    constexpr int kMuchGrown = 2;
    const OVQuadPoints corners = stretch.Corners();
    // For a stretch from row 100 to 180, 5 eighths give the rows 130 and 150, and 7 eighths give
    // 110 and 170. The outer pair is tried only if GrowStretch made at least two steps.
    for (int eighths : {5, 7}) {
        std::array<RowWindow, 2> rows;
        bool areFound = true;
        for (int i = 0; i < 2 && areFound; ++i) {
            const int share = i == 0 ? eighths : 8 - eighths;
            const OVPoint_<int> first = Between(corners[0], corners[3], share),
                                last = Between(corners[1], corners[2], share);
            const auto found = FindWindowOnRow(GetBinaryImage(), first.y, first.x - stretch.margin,
                                               last.x + stretch.margin, window, {});
            areFound = found.has_value();
            if (!areFound) break;
            rows[i] = *found;
            place.rows[i] = first.y;
            place.first[i] = found->first;
            place.last[i] = found->last;
        }
        if (areFound) return rows;
        if (stretch.grownRows < kMuchGrown) break;
    }
    return {};
}

// The inner rows must be found for stacked codes too, as a check, though BuildStackedRow works
// from the stretch itself. Rows that are neither refused nor matched still make a zone, without
// run lists.
bool LVX1DDirectScanLocator::BuildUprightZone(const Stretch& stretch, const DirectScanRunWindow& window) {
    PixelRows place;
    const auto rows = FindInnerRows(stretch, window, place);
    if (!rows) return false;
    const int quietLimit = QuietLimitOf(RunsOf(window));
    LVX_CodeArea& zone = *currentZone;
    zone.moduleSize = window.width / 6.0f;
    if (mOptions.isStacked) return BuildStackedRow(stretch, quietLimit);

    const RowPair pair{{(*rows)[0].runs, (*rows)[1].runs}, window.startsWithInk, quietLimit, window.doubtful};
    const RowPairFindings findings = BuildZoneFromRows(GetBinaryImage(), pair, place);
    if (findings.isRefused) return false;
    // Takes x from the inner rows and y from the ends of the stretch. The vertices must be set
    // before TakeFindings, whose angle is read from the zone.
    zone.SetVertices({OVPoint_<int>(place.first[0], stretch.top),
                      {place.last[0], stretch.top},
                      {place.last[1], stretch.bottom},
                      {place.first[1], stretch.bottom}});
    if (findings.isMatched) TakeFindings(findings, quietLimit, zone.GetOrientationAngle(360));
    return true;
}

bool LVX1DDirectScanLocator::BuildStackedRow(const Stretch& stretch, int quietLimit) {
    constexpr int kLeastQuietLimit = 6, kDegreesAPixel = 6;
    const OV_LineSegmentEnhanced axis({(stretch.above.first + stretch.above.last) >> 1, stretch.top},
                                      {(stretch.below.first + stretch.below.last) >> 1, stretch.bottom});
    // Upright bars give 0. Six degrees of leaning take one pixel off the quiet limit, so 12
    // degrees turn 16 into 14, but it does not fall below 6.
    const int angle = axis.GetAngle(360) - 90;
    quietLimit = std::max(kLeastQuietLimit, quietLimit - std::abs(angle) / kDegreesAPixel);
    OVQuadPoints corners = stretch.Corners();
    const RowPairFindings findings = BuildStackedZone(GetBinaryImage(), corners, quietLimit, angle);
    if (!findings.isMatched) return false;
    currentZone->SetVertices(corners);
    if (!findings.runLists.empty()) TakeFindings(findings, quietLimit, currentZone->GetOrientationAngle(360));
    return true;
}

void LVX1DDirectScanLocator::TakeFindings(const RowPairFindings& findings, int quietLimit, int angle) {
    LVX_CodeArea& zone = *currentZone;
    zone.scanRunLists = findings.runLists;
    zone.scanLineEnds = findings.ends;
    for (uint32_t group : {BFG_LINEAR, BFG_DATABAR}) {
        if (zone.formats.HasAnyFormat(group)) {
            zone.formats.SetConfidence(group, static_cast<uint8_t>(MathUtils::round(100 * findings.confidence)));
        }
    }
    zone.linearHint = quietLimit >= kThickBars;
    zone.angle = angle;
}

// Looks for the window on two lines within the fitted zone, or on one of them and further lines beside it.
bool LVX1DDirectScanLocator::FindLeaningLines(int rowStep, const DirectScanRunWindow& window, LineMatches& found) {
    constexpr float kFirstLineShare = 0.375f;
    LVX_CodeArea& zone = *currentZone;
    const OVQuadPoints& q = zone.GetVertices();
    std::array<OV_LineSegmentEnhanced, 2> probes;
    for (int i : {0, 1}) {
        // The lines lie three and five eighths of the way down the zone.
        const int share = i == 0 ? 5 : 3;
        probes[i] = {Between(q[0], q[3], share), Between(q[1], q[2], share)};
        probes[i].StretchLength(LSPA_MIDDLE, 0.25, LSLTM_FRACTION);
    }
    // Makes the second line parallel to the first, so that both cross the bars at the same angle:
    // 12 against 10 degrees turns it by 2.
    const int turn = probes[0].GetAngle(360) - probes[1].GetAngle(360);
    if (turn != 0) probes[1].Rotate(LSPA_FIRST, turn);
    for (int i : {0, 1}) {
        found.matches[i] = MatchProbeToRunWindow(probes[i], window);
        if (found.matches[i]) found.lines[i] = {found.matches[i]->before, found.matches[i]->behind};
    }
    if (found.matches[0] && found.matches[1]) return true;
    if (!found.matches[0] && !found.matches[1]) return false;

    const int known = found.matches[0] ? 0 : 1;
    const OVQuadEdges& edges = zone.GetEdges();
    const int beside =
        OV_LineSegmentEnhanced(edges[0].GetMidPoint(), edges[2].GetMidPoint()).GetAngle(360) + (known == 0 ? 180 : 0);
    std::vector<OV_LineSegmentEnhanced> lines{found.lines[known]};
    OV_LineSegmentEnhanced& line = probes[known];
    while (!image->IsNeedExiting() && line.TranslateBasedOnAngle(beside, rowStep) &&
           !line.IsOutOfBounds(image->GetWidth(), image->GetHeight())) {
        const auto match = MatchProbeToRunWindow(line, window);
        if (!match) break;
        // A further hit replaces the one before, so the match kept is that of the line farthest
        // from the known one.
        found.matches[1 - known] = match;
        lines.emplace_back(match->before, match->behind);
    }
    const int count = static_cast<int>(lines.size());
    // A single line would give first 0 and second 1, an index past the end.
    if (count < 2) return false;
    // The lines were found from the known one on: upwards from the first, downwards from the second.
    if (known == 0) std::reverse(lines.begin(), lines.end());
    zone.SetVertices({lines.front().GetStartPoint(), lines.front().GetEndPoint(), lines.back().GetEndPoint(),
                      lines.back().GetStartPoint()});
    // Picks lines about three eighths in from either end: 8 lines give 3 and 4, 5 lines give 1 and
    // 3. With 3 lines both would be 1, so the second becomes 2.
    const int first = static_cast<int>(kFirstLineShare * count);
    const int second = count - 1 - first == first ? first + 1 : count - 1 - first;
    found.lines = {lines[first], lines[second]};
    return true;
}

bool LVX1DDirectScanLocator::BuildLeaningZone(int rowStep, const DirectScanRunWindow& window) {
    constexpr float kLeastHeight = 6.0f;
    constexpr double kLineLength = 100;
    LineMatches found;
    if (!FindLeaningLines(rowStep, window, found)) return false;

    LVX_CodeArea& zone = *currentZone;
    const int angle = found.lines[0].GetAngle(360);
    zone.moduleSize = found.matches[0]->width / 6.0f;
    const int quietLimit = std::max(found.matches[0]->quietLimit, found.matches[1]->quietLimit);
    std::array<OVPoint_<int>, 4> points{found.lines[0].GetStartPoint(), found.lines[0].GetEndPoint(),
                                        found.lines[1].GetEndPoint(), found.lines[1].GetStartPoint()};
    const RowPair pair{
        {found.matches[0]->runs, found.matches[1]->runs}, window.startsWithInk, quietLimit, window.doubtful};
    const RowPairFindings findings = BuildZoneFromProbeLines(GetBinaryImage(), pair, points);
    if (findings.isRefused) return false;

    const double height = (points[1].DistanceTo(points[2]) + points[0].DistanceTo(points[3])) / 2;
    if (findings.isRealigned && height >= kLeastHeight) {
        zone.SetVertices(points);
    } else {
        OVQuadEdges& edges = zone.GetEdges();
        const OV_LineSegmentEnhanced sides[2] = {{points[1], points[2]}, {points[3], points[0]}};
        for (int i : {0, 1}) {
            OV_LineSegmentEnhanced& edge = edges[2 * i + 1];
            // Lines closer than 6 pixels give no dependable direction: at a distance of 4, one
            // pixel off turns a side by 14 degrees. The side then keeps the angle of the fitted
            // edge, read before that edge is overwritten, and is laid through the middle of the
            // found points. Edges 0 and 2 stay as they were.
            edge = height >= kLeastHeight
                       ? sides[i]
                       : OV_LineSegmentEnhanced(sides[i].GetMidPoint(), edge.GetAngle(360), kLineLength);
        }
        zone.InitQuad();
    }
    if (findings.isMatched) TakeFindings(findings, quietLimit, angle);
    return true;
}

}  // namespace orvane::lvx
