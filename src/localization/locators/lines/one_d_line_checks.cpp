/*
 * Weighs the evidence for zones made of parallel bar edges. One path takes a group with few edges,
 * looks for two typical distances between edges that look the same way, asks for a texture of
 * small lines inside a pair of each width, and appends a MicroPDF417 area if both are there. The
 * other path judges a small zone by the contours inside it and tells whether compact shapes fill
 * it. The first path also reorders its members and sets their flags.
 */
#include <algorithm>
#include <cmath>
#include <set>

#include "localization/locators/lines/one_d_line_locator.h"
#include "localization/shapes/bar_line_geometry.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

// Places of the edges whose distance to the next one is about as given.
std::vector<int> FindPairs(const std::vector<float>& distances, float wanted, float tolerance) {
    // Place i stands for the pair of edges i and i + 1, so a caller may read place + 1 without a
    // check.
    std::vector<int> places;
    for (size_t i = 0; i < distances.size(); ++i) {
        if (std::fabs(distances[i] - wanted) <= tolerance) places.push_back(static_cast<int>(i));
    }
    return places;
}

}  // namespace

// A few long edges: codewords at the full distance, row-address patterns at 10/17 of it, and modules in between.
void LVX1DLineLocator::LocateMicroPdf417FromShortGroup(Areas& areas, std::vector<GroupMember>& members, int seed,
                                                       int level) const {
    constexpr size_t kFewestEdges = 4;
    constexpr float kTolerance = 0.05882f, kAddressShare = 0.5882f, kModules = 17;
    constexpr int kPixelsOfDeviation = 64;
    SortByKeyAscending(members.begin(), members.end());
    std::vector<GroupMember> edges[2];  // by kind
    for (GroupMember& member : members) {
        // The limit is one pixel for each full 64 pixels of length and at least one: a line of 200
        // pixels gets 3.
        member.flag = IsClean(member.index, std::max(Line(member.index).GetPixelLength() / kPixelsOfDeviation, 1));
        if (member.flag) edges[member.sameDirection].push_back(member);
    }
    const std::vector<GroupMember>& kind = edges[1].size() > edges[0].size() ? edges[1] : edges[0];
    if (kind.size() < kFewestEdges) return;
    std::vector<float> distances;
    for (size_t i = 0; i + 1 < kind.size(); ++i) distances.push_back(kind[i + 1].offset - kind[i].offset);
    // With a widest distance of 170 pixels the tolerance is about 10, one module of 17. Full pairs
    // then measure 160 to 170 and address pairs about 90 to 110.
    const float widest = *std::max_element(distances.begin(), distances.end()), tolerance = kTolerance * widest;
    // Both distances must occur, each with modules in at least one of its pairs. The widest
    // distance finds at least its own pair, while the list for the shorter one may be empty, which
    // also ends the attempt.
    for (const bool isWide : {true, false}) {
        const std::vector<int> pairs = FindPairs(distances, isWide ? widest : kAddressShare * widest, tolerance);
        const bool hasModules = std::any_of(pairs.begin(), pairs.end(), [&](int place) {
            return HasModulesBetween(kind[place + 1].index, kind[place].index, seed, level, tolerance, isWide);
        });
        if (!hasModules) return;
    }
    const bool isReversed = edges[1].size() < edges[0].size();
    const OV_ContourLine& first = Line((isReversed ? members.back() : members.front()).index);
    const OV_ContourLine& last = Line((isReversed ? members.front() : members.back()).index);
    auto area = MakeOVRefOfObject<LVX_CodeArea>(mWidth, mHeight);
    // This order suits end lines that look opposite ways, where the start of one faces the end of
    // the other. The first edge of the quad then crosses the bars and the second follows one.
    area->SetVertices(
        OVQuadPoints{last.GetStartPoint(), first.GetEndPoint(), first.GetStartPoint(), last.GetEndPoint()});
    area->directionState = RD_ALONG_FIRST_EDGE;
    area->angle = area->GetOrientationAngle(360);
    area->localizationMode = LM_LINES;
    area->pdf417.locatedByScan = true;
    area->pdf417.minCodewordWidth = area->pdf417.maxCodewordWidth = widest;
    area->moduleSize = widest / kModules;
    area->formats.groups = BFG_MICRO_PDF417;
    for (const GroupMember& member : members) area->sourceLines.push_back(member.index);
    areas.push_back(area);
    MarkLinesInQuad(area->GetVertices(), LS_IN_BARS, false);
}

// Between two long edges: short clean lines along and across them, and hardly any others.
bool LVX1DLineLocator::HasModulesBetween(int lineA, int lineB, int seed, int level, float tolerance,
                                         bool isWidePair) const {
    constexpr int kLevelsBelow = 5, kFewestLines = 50, kPixelsOfDeviation = 64, kLeastMargin = 3;
    const OV_ContourLine &a = Line(lineA), &b = Line(lineB);
    OV_Quad between;
    between.SetVerticesToClockWise(OVQuadPoints{a.GetVertex(0), a.GetVertex(1), b.GetVertex(0), b.GetVertex(1)});
    const int searchLevel = std::max(level - kLevelsBelow, 0);
    const std::vector<OVPoint_<int>> cells =
        GetCellsOf(between.GetVertices(), mLineIndex->GetBlockExponent() + searchLevel);
    const float shorter = std::min(between.GetEdges()[0].GetRealLength(), between.GetEdges()[1].GetRealLength());
    between.ExpandQuad(std::max(static_cast<int>(0.125f * shorter), kLeastMargin));

    const float shortest = std::max(5.0f, 0.7f * tolerance);
    int parallel = 0, perpendicular = 0, oblique = 0;
    float parallelLength = 0;
    TimePoll poll(*contourImage);
    for (const OVPoint_<int>& cell : cells) {
        for (const OVSpatialIndexOfLines::Entry& entry : mLineIndex->GetCell(searchLevel, cell.y, cell.x)) {
            if (poll.IsTimeUp()) return false;
            const bool beginsHere = entry.code >> 4 != 0;
            if (!beginsHere || entry.line == lineA || entry.line == lineB) continue;
            const OV_ContourLine& line = Line(entry.line);
            if (line.GetRealLength() < shortest ||
                !IsClean(entry.line, std::max(line.GetPixelLength() / kPixelsOfDeviation, 1)) ||
                !IsPointInQuad(line.GetVertex(0), between.GetVertices()) ||
                !IsPointInQuad(line.GetVertex(1), between.GetVertices())) {
                continue;
            }
            // Angles wrap at 180 degrees: 3 and 176 differ by 173 and still count as parallel,
            // which is why both ends of the range are accepted.
            const int turn = std::abs(line.GetAngle(180) - Line(seed).GetAngle(180));
            if (turn <= 10 || turn >= 170) {
                ++parallel;
                parallelLength += line.GetRealLength();
            } else {
                ++(turn >= 80 && turn <= 100 ? perpendicular : oblique);
            }
        }
    }
    const float edges = a.GetRealLength() + b.GetRealLength();
    const int right = parallel + perpendicular;
    // With two edges of 100 pixels a wide pair needs more than 400 pixels of parallel lines and a
    // narrow one more than 300. At 50 lines along or across, a wide pair tolerates 16 oblique
    // ones.
    return isWidePair ? right >= 3 * oblique && right >= kFewestLines && parallelLength > 2 * edges
                      : right >= 2 * oblique && parallelLength > 1.5f * edges;
}

// Letters and pictures are compact blots, bars are drawn out.
bool LVX1DLineLocator::IsZoneCoveredByBlobs(const LVX_CodeArea& area, const std::vector<WideGap>& gaps) const {
    constexpr size_t kManyGaps = 20;
    constexpr int kElongatedContours = 4, kIndexExponent = 6;
    constexpr float kElongated = 3.4f, kCompact = 2.5f, kMostPaper = 0.15f;
    if (gaps.size() >= kManyGaps) return false;
    const auto isNarrow = [this](const WideGap& gap) {
        // With lines of 80 and 60 pixels a gap counts as narrow below 10 pixels. An empty list of
        // gaps passes both tests on gaps and leaves the decision to the contours.
        return (Line(gap.firstLine).GetRealLength() + Line(gap.secondLine).GetRealLength()) / 2 > 7 * gap.width;
    };
    const auto narrow = std::count_if(gaps.begin(), gaps.end(), isNarrow);
    if (static_cast<double>(narrow) > 0.6 * static_cast<double>(gaps.size())) return false;

    const float barHeight = (area.GetEdges()[1].GetRealLength() + area.GetEdges()[3].GetRealLength()) / 2;
    contourImage->CreateContourSpatialIndex();
    const OVSpatialIndexOfPolygons& index = *contourImage->GetContourSpatialIndex();
    const std::vector<int>& outlines = contourImage->GetOutContourIdxSet();
    // The -1 put in beforehand makes contours whose outline is -1 drop out by the same test that
    // skips outlines met in an earlier cell.
    std::set<int> seen{-1};
    int elongated = 0;
    float covered = 0;
    for (const OVPoint_<int>& cell : GetCellsOf(area.GetVertices(), kIndexExponent)) {
        for (const int contour : index.GetCell(cell.y, cell.x)) {
            const int outline = outlines[contour];
            if (!seen.insert(outline).second) continue;
            const ContourInfo& info = contourImage->GetContourInfoSet()[outline];
            const OVPoint_<int> centre(info.box.x + info.box.width / 2, info.box.y + info.box.height / 2);
            if (!IsPointInQuad(centre, area.GetVertices())) continue;
            contourImage->GetContourQuadVertices(outline);
            float shortSide, longSide;
            info.CalculateShortAndLongOppositeSides(shortSide, longSide);
            const float ratio = longSide / std::max(shortSide, 1.0f);
            if ((info.flags & ContourInfo::kElongated) || ratio > kElongated) {
                if (++elongated == kElongatedContours) return false;
            }
            if (ratio >= kCompact) continue;
            // A compact contour longer than the bars are high may merely overlap the zone, so it
            // counts only if its quad, shrunk by a quarter of the bar height, lies inside.
            if (longSide > 1.2f * barHeight) {
                OV_Quad inner(info.corners);
                inner.ExpandQuad(-static_cast<int>(0.25f * barHeight + 0.5f));
                const OVQuadPoints& p = inner.GetVertices();
                const bool isInside = std::all_of(p.begin(), p.end(), [&area](const OVPoint_<int>& point) {
                    return IsPointInQuad(point, area.GetVertices());
                });
                if (!isInside) continue;
            }
            if (!(CalcZeroPixelRatioInQuad(info.corners) > kMostPaper)) continue;
            const auto half = static_cast<float>(info.pointCount / 2);
            // Half the point count is compared with the diagonal, both squared. For sides of 30
            // and 40 the diagonal is 50, so a half count between 40 and 60 is passed over, while
            // 70 gives 1.96 and adds 1200 to the covered area.
            const float roundness = half * half / (shortSide * shortSide + longSide * longSide);
            if (roundness <= 0.64f || roundness >= 1.44f) covered += shortSide * longSide;
        }
    }
    return covered > 0.4f * area.GetArea();
}

}  // namespace orvane::lvx
