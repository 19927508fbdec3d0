/*
 * Confirms a PDF417 start or stop pattern from eight runs of one row and makes a zone of it. The
 * pattern is judged first, and its span leaves out the widest bar; FindColumn then follows that
 * span over the rows above and below. From there currentZone carries the state: its edges are
 * fitted, moved out over the widest bar, and the rows beyond the pattern are compared so that a
 * linear code is turned down. The order matters, as each step measures the edges that the one
 * before has left.
 */
#include "localization/locators/scans/pdf417_direct_scan_locator.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numeric>

#include "localization/shapes/bar_line_geometry.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

using Code = DirectScanHitCode;
// In modules, from the widest bar on; both add up to kPatternModules. The thin bar that closes a
// stop pattern is not among the eight runs, so VerifyWideBar looks for it separately.
constexpr std::array<int, 8> kStart{8, 1, 1, 1, 1, 1, 1, 3}, kStop{7, 1, 1, 3, 1, 1, 1, 2};
constexpr float kPatternModules = 17;

bool IsStart(Code code) { return code == Code::kPdf417Start || code == Code::kPdf417StartReversed; }
bool IsReversed(Code code) { return code == Code::kPdf417StartReversed || code == Code::kPdf417StopReversed; }
// Width of the widest bar, as a share of the pattern without it.
float WideBarShare(Code code) { return IsStart(code) ? 0.89f : 0.7f; }

float CalcPDF417PatternScore(const std::array<int, 8>& runs, int width, Code code) {
    const std::array<int, 8>& modules = IsStart(code) ? kStart : kStop;
    const float unit = width / kPatternModules;
    float sum = 0;
    for (int i = 0; i < 8; ++i) {
        sum += WidthLikeness(static_cast<float>(runs[i]), modules[IsReversed(code) ? 7 - i : i] * unit);
    }
    return sum / 8;
}

struct Span {
    int first, last;
};

Span SpanOf(const StartStopPattern& pattern) { return {pattern.first, pattern.last}; }

}  // namespace

StartStopPattern JudgePDF417StartStop(const std::array<int, 8>& runs, int x) {
    constexpr float kLeastScore = 0.65f, kSureScore = 0.9f;
    constexpr float kWideBarOfStart = 8 / kPatternModules, kWideBarOfStop = 7 / kPatternModules;
    const int width = std::accumulate(runs.begin(), runs.end(), 0);
    const bool isReversed = runs[7] > runs[0];
    const int widest = isReversed ? runs[7] : runs[0];
    const float share = static_cast<float>(widest) / width;
    // The widest bar has 8 of 17 modules in a start and 7 in a stop; about 6.1 to 8.9 are let
    // through. The negated form also turns down runs that are all 0, whose share is not a number.
    if (!(share > 0.3567647f && share < 0.5255882f)) return {};

    const Code start = isReversed ? Code::kPdf417StartReversed : Code::kPdf417Start,
               stop = isReversed ? Code::kPdf417StopReversed : Code::kPdf417Stop;
    const bool looksLikeStart = std::abs(share - kWideBarOfStart) < std::abs(share - kWideBarOfStop);
    const Code likely = looksLikeStart ? start : stop, other = looksLikeStart ? stop : start;
    const float likelyScore = CalcPDF417PatternScore(runs, width, likely);
    Code code = likelyScore >= kLeastScore ? likely : Code::kNothing;
    // Close to its nominal share the likely pattern stands alone: from about 7.9 modules for a
    // start, up to about 7.1 for a stop. If it scores too low there, the other is not tried. In
    // between, as at 7.6 modules, the other is scored too unless the likely one reaches
    // kSureScore.
    const bool isSure = likelyScore >= kSureScore || (looksLikeStart ? share >= 0.46676472f : share <= 0.41558823f);
    if (!isSure) {
        const float otherScore = CalcPDF417PatternScore(runs, width, other);
        if (otherScore >= kLeastScore &&
            (otherScore > likelyScore || (otherScore == likelyScore && other == stop) || otherScore >= kSureScore)) {
            code = other;
        }
    }
    if (code == Code::kNothing) return {};
    // Leaves out the widest bar: a start of 16, 2, 2, 2, 2, 2, 2 and 6 pixels at x 100 gives 116
    // to 133, which is 9 modules of 2 pixels.
    return {code, x + (isReversed ? 0 : widest), x + width - 1 - (isReversed ? widest : 0)};
}

// The rows over which the pattern repeats.
struct LVXPDF417DirectScanLocator::Column {
    int top, bottom;
    Span above, below;
};

// Slides a window of eight runs along the row and returns the first that passes. A row outside the
// image gives an empty result, which is also what stops the growing in FindColumn at the border.
StartStopPattern LVXPDF417DirectScanLocator::FindStartStopOnRow(int row, int fromX, int toX, bool startsWithInk,
                                                                int widestRun) const {
    constexpr float kMostDeviation = 0.2f;
    const OVMatrix& binary = GetBinaryImage();
    if (row < 0 || row >= binary.GetRows()) return {};
    const int columns = binary.GetCols();
    const uint8_t* pixels = binary.ptr(row);
    const int end = std::min(toX + 1, columns);
    int x = std::max(fromX, 0);
    const auto skipRun = [&] {
        const uint8_t colour = pixels[x];
        while (x < end && pixels[x] == colour) ++x;
    };
    if (x >= end) return {};
    // The run at fromX may have begun before it, so its width is unknown. With a negative fromX it
    // begins at the image's border and counts as whole.
    if (fromX >= 0) skipRun();
    while (x < end && (pixels[x] == kInk) != startsWithInk) ++x;

    std::array<int, 8> runs{};
    int start = x;  // of the oldest run
    for (int count = 1; x < end; ++count) {
        const int from = x;
        skipRun();
        if (x == end && toX < columns) break;  // cut off
        std::shift_left(runs.begin(), runs.end(), 1);
        runs[7] = x - from;
        if (count < 8) continue;
        const int widest = *std::max_element(runs.begin(), runs.end());
        const bool isWidestOuter = widest == runs[0] || widest == runs[7];
        // Tests the widest run before the costlier scoring: it must be an outer one and within a
        // fifth of the hit's, so 32 to 48 pixels for 40.
        if (isWidestOuter && std::abs(widest - widestRun) <= kMostDeviation * widestRun) {
            const StartStopPattern found = JudgePDF417StartStop(runs, start);
            if (found.code != Code::kNothing) return found;
        }
        start += runs[0];
    }
    return {};
}

std::optional<LVXPDF417DirectScanLocator::Column> LVXPDF417DirectScanLocator::FindColumn(
    const StartStopPattern& pattern, int row, int widestRun) const {
    const Span hit = SpanOf(pattern);
    const int width = hit.last - hit.first + 1;
    const int margin = static_cast<int>(std::max(2.0f, 0.2f * width)), reach = static_cast<int>(0.4f * width),
              step = static_cast<int>(std::max(6.0f, 0.15f * width));
    const bool isReversed = IsReversed(pattern.code);
    // The spans lack the widest bar but the search needs it, so the range is extended on its side.
    // The runs alternate, so a pattern with that bar in front starts with ink and a reversed one
    // with paper.
    const auto search = [&](int y, Span span, int spanMargin) {
        const float wideBar = WideBarShare(pattern.code) * (span.last - span.first + 1);
        if (isReversed) span.last = static_cast<int>(span.last + wideBar);
        if (!isReversed) span.first = static_cast<int>(span.first - wideBar);
        return FindStartStopOnRow(y, span.first - spanMargin, span.last + spanMargin, !isReversed, widestRun);
    };
    const auto searchSame = [&](int y, const Span& span, int spanMargin) {
        StartStopPattern found = search(y, span, spanMargin);
        if (found.code != pattern.code) found.code = Code::kNothing;
        return found;
    };

    std::optional<Column> column;
    for (int side : {-1, 1}) {
        const StartStopPattern near = searchSame(row + side * step, {hit.first - reach, hit.last + reach}, 0);
        if (near.code == Code::kNothing) continue;
        if (side < 0) {
            const StartStopPattern below =
                searchSame(row + step, {2 * hit.first - near.first, 2 * hit.last - near.last}, margin);
            if (below.code != Code::kNothing) {
                column = {row - step, row + step, SpanOf(near), SpanOf(below)};
                break;
            }
        }
        // Without a row on the other side, a third one is tried beyond the near row and then
        // halfway to it. If the near row lies 4 pixels to the left of the hit, 6 and then 2 are
        // expected.
        for (float distance : {1.5f, 0.5f}) {
            const auto expected = [&](int nearX, int hitX) {
                return static_cast<int>(hitX + distance * (nearX - hitX));
            };
            const int farRow = static_cast<int>(row + side * distance * step);
            const StartStopPattern far =
                searchSame(farRow, {expected(near.first, hit.first), expected(near.last, hit.last)}, margin);
            if (far.code == Code::kNothing) continue;
            column = side < 0 ? Column{farRow, row, SpanOf(far), hit} : Column{row, farRow, hit, SpanOf(far)};
            break;
        }
        break;
    }
    if (!column) return {};

    // Taken before the loops change the column. The height is at least 3, so each pass moves on.
    // From 50 on row 100 and 52 on row 120 follow 54 on row 140 and 48 on row 80.
    const int height = column->bottom - column->top;
    const int shiftFirst = column->above.first - column->below.first,
              shiftLast = column->above.last - column->below.last;
    for (int direction : {-1, 1}) {
        int& y = direction < 0 ? column->top : column->bottom;
        Span& span = direction < 0 ? column->above : column->below;
        while (!image->IsNeedExiting()) {
            const StartStopPattern next =
                search(y + direction * height, {span.first - direction * shiftFirst, span.last - direction * shiftLast},
                       margin);
            if (next.code == Code::kNothing) break;
            y += direction * height;
            span = SpanOf(next);
        }
    }
    return column;
}

bool LVXPDF417DirectScanLocator::LocateFromPattern(const StartStopPattern& pattern, int row, int widestRun) {
    const std::optional<Column> column = FindColumn(pattern, row, widestRun);
    if (!column) return false;
    currentZone = MakeZone(BFG_PDF417);
    LVX_CodeArea& zone = *currentZone;
    zone.SetVertices({OVPoint_<int>(column->above.first - 1, column->top),
                      {column->above.last + 1, column->top},
                      {column->below.last + 1, column->bottom},
                      {column->below.first - 1, column->bottom}});
    zone.directionState = RD_ALONG_FIRST_EDGE;
    FitEndEdges(zone, nullptr, std::max(4, (column->bottom - column->top) >> 2));
    if (!VerifyWideBar(pattern.code)) return false;
    // Read after VerifyWideBar, when the edges take in the widest bar; before, they would hold 9
    // modules of a start or 10 of a stop.
    zone.moduleSize = (zone.GetEdges()[2].GetRealLength() + zone.GetEdges()[0].GetRealLength()) / (2 * kPatternModules);
    zone.angle = zone.GetOrientationAngle(360);
    return CheckRowsDifferBeyondPattern() && AppendCurrentIfNew();
}

// Widens the zone over the pattern's widest bar. Behind the thin line at the end of a stop pattern a code is over.
bool LVXPDF417DirectScanLocator::VerifyWideBar(DirectScanHitCode code) const {
    const OVQuadEdges& edges = currentZone->GetEdges();
    // Measured before an edge moves, so that both fits below use the length without the widest
    // bar.
    const float length = (edges[2].GetRealLength() + edges[0].GetRealLength()) / 2;
    const int backwards = OV_LineSegmentEnhanced(edges[1].GetMidPoint(), edges[3].GetMidPoint()).GetAngle(360);
    const int edge = IsReversed(code) ? 1 : 3, outwards = IsReversed(code) ? backwards - 180 : backwards;
    // The probe must pass the bar to see it end. With modules of 4 pixels a start has a length of
    // 36, a bar of 32 and a reach of 36; a stop has 40, 28 and 32.
    const float reach = IsStart(code) ? length : 0.8f * length;
    if (!FitWideBarEdge(edge, static_cast<int>(reach + 0.5f), outwards, WideBarShare(code) * length)) return false;
    return IsStart(code) ||
           FitWideBarEdge(4 - edge, static_cast<int>(0.25f * length + 0.5f), outwards - 180, 0.1f * length);
}

// Moves one edge to the far side of the bar beside it. The zone stays as it was when a probe
// fails; const covers the locator, not the zone it points to.
bool LVXPDF417DirectScanLocator::FitWideBarEdge(int edge, int distance, int angle, float expectedWidth) const {
    constexpr int kThickBars = 40;
    LVX_CodeArea& zone = *currentZone;
    const OV_LineSegmentEnhanced inner = zone.GetEdges()[edge];
    OV_LineSegmentEnhanced outer = inner;
    outer.TranslateBasedOnAngle(angle, distance);
    const int inset = static_cast<int>(0.25f * outer.GetRealLength() + 0.5f);
    OVPoint_<int> ends[2];
    for (int i : {0, 1}) {
        bool isFound = false;
        // The probes are moved in from the corners along the edge, by 10 and then 15 pixels for an
        // edge of 40. Both stay short of the middle, so the two ends keep their order.
        for (int offset : {inset, static_cast<int>(1.5f * inset)}) {
            OV_LineSegmentEnhanced line(inner.GetVertex(i), outer.GetVertex(i));
            line.TranslateBasedOnAngle(outer.GetAngle(360) - (i == 0 ? 0 : 180), offset);
            OV_BinaryImageProbeLine::ParameterObject settings(&GetBinaryImage(), line);
            settings.specks = distance >= kThickBars;
            settings.firstColour = kInk;
            const OV_BinaryImageProbeLine probe(settings, 0);
            const auto& runs = probe.GetSegmentInfoVector();
            // The first run is the bar itself. Without a second one it does not end within the
            // distance, and the other offset is not tried.
            if (runs.size() < 2) return false;
            ends[i] = {runs[0].endX, runs[0].endY};
            const double width = OVPoint_<int>(runs[0].startX, runs[0].startY).DistanceTo(ends[i]) + 1;
            isFound = width > 0.5 * expectedWidth && width < 2 * expectedWidth;
            if (isFound) break;
        }
        if (!isFound) return false;
    }
    zone.GetEdges()[edge] = {ends[0], ends[1]};
    zone.InitQuad();
    return true;
}

// Beside a PDF417 pattern each row has other runs; beside a linear code all are alike.
bool LVXPDF417DirectScanLocator::CheckRowsDifferBeyondPattern() const {
    constexpr size_t kLeastRuns = 6, kLeastComparedRuns = 11;
    constexpr int kMostCountDifference = 4;
    constexpr float kAlike = 0.85f;
    const OVQuadEdges& edges = currentZone->GetEdges();
    const int offset = static_cast<int>((edges[3].GetRealLength() + edges[1].GetRealLength()) * 0.125f);
    // The code may lie on either side of the pattern. Moving the line's start to its end lays it
    // beyond the pattern; a side outside the image or with too few runs tells nothing.
    for (int from : {3, 1}) {
        OV_LineSegmentEnhanced line(edges[from].GetMidPoint(), edges[4 - from].GetMidPoint());
        line.TranslateToPoint(line.GetEndPoint(), LSPA_FIRST);
        line.StretchLength(LSPA_SECOND, 1.0, LSLTM_FRACTION);
        if (line.IsOutOfBounds(image->GetWidth(), image->GetHeight())) continue;
        std::vector<SegmentInfo> rows[3];
        rows[0] = Probe(line).GetSegmentInfoVector();
        if (rows[0].size() < kLeastRuns) continue;
        line.TranslateBasedOnDirection(LSTD_LEFT, offset);
        rows[1] = Probe(line).GetSegmentInfoVector();
        // Twice the offset, as the line already stands one offset to the left of the middle.
        line.TranslateBasedOnDirection(LSTD_RIGHT, 2 * offset);
        rows[2] = Probe(line).GetSegmentInfoVector();
        for (const auto& [a, b] : {std::pair(0, 1), {0, 2}, {1, 2}}) {
            const int countA = static_cast<int>(rows[a].size()), countB = static_cast<int>(rows[b].size());
            // Rows whose counts differ by more than 4 are taken as different, and those with few
            // runs are not compared.
            if (std::abs(countA - countB) > kMostCountDifference || rows[a].size() < kLeastComparedRuns) continue;
            if (CalcSegmentListSimilarity(rows[a], rows[b], std::min(countA, countB) - 1) > kAlike) return false;
        }
    }
    // Also reached when no pair could be compared, so a zone is refused on likeness found, not for
    // want of rows.
    return true;
}

}  // namespace orvane::lvx
