/*
 * Supplies what locators working on contour lines share: marking the lines of a zone, measuring
 * its paper, pairing bar edges and finding the lines that meet a seed's end. A spatial index
 * yields candidate lines from the cells near a vertex or under a quad, and exact tests then
 * decide. Locators learn of each other's results through the borrowed status bytes, where the
 * first mark stays. The loops over index cells poll the time limit and return false when it is up,
 * leaving what was done so far.
 */
#include "localization/locators/lines/line_segs_locator_base.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "localization/shapes/bar_line_geometry.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

constexpr int kBlockExponent = 4;  // of the index of lines
constexpr int kMostDeviation = 45;

// Degrees off the right angle between two lines.
int DeviationFromRightAngle(const OV_LineSegmentEnhanced& a, const OV_LineSegmentEnhanced& b) {
    return std::abs(std::abs(a.GetAngle(180) - b.GetAngle(180)) - 90);
}

// Both callers refuse 45 degrees and more first, so class 2 covers 20 to 44.
int ClassOfDeviation(int degrees) { return degrees <= 9 ? 0 : degrees <= 19 ? 1 : 2; }

// How far the seed's end and the neighbour's are from where the lines cross; 0 where that lies on neither.
double DistanceToCrossing(const OV_LineSegmentEnhanced& seed, const OV_LineSegmentEnhanced& neighbour,
                          const OVPoint_<int>& seedEnd, const OVPoint_<int>& neighbourEnd, int& where) {
    OVPoint_<int> crossing;
    where = IntersectLineSegments(seed, neighbour, crossing);
    double distance = 0;
    // Only a crossing on a segment leaves an overhang beyond it. The 0 for a crossing on neither
    // lets MeetsEnd judge such lines by gap and angle alone.
    if (where == SI_ON_BOTH || where == SI_ON_FIRST) distance += crossing.DistanceTo(seedEnd);
    if (where == SI_ON_BOTH || where == SI_ON_SECOND) distance += crossing.DistanceTo(neighbourEnd);
    return distance;
}

bool MeetsEnd(const OV_LineSegmentEnhanced& seed, float seedLength, const OV_LineSegmentEnhanced& neighbour, int end) {
    constexpr double kMostGap = 0.2, kMostOverhang = 0.05, kFewPixels = 2.1, kLeastForPixels = 16;
    const OVPoint_<int>&seedEnd = seed.GetVertex(end), &neighbourEnd = neighbour.GetVertex(1 - end);
    // Nearly all lines are far away, which shows without a root.
    const int gap = std::max(std::abs(seedEnd.x - neighbourEnd.x), std::abs(seedEnd.y - neighbourEnd.y));
    // The larger offset never exceeds the true distance, so this drops no line that the exact test
    // below would keep.
    if (gap >= kMostGap * seedLength) return false;
    const double shorter = std::min(seedLength, neighbour.GetRealLength());
    if (seedEnd.DistanceTo(neighbourEnd) >= kMostGap * shorter ||
        DeviationFromRightAngle(seed, neighbour) >= kMostDeviation) {
        return false;
    }
    int where;
    const double distance = DistanceToCrossing(seed, neighbour, seedEnd, neighbourEnd, where);
    // Five percent is very little for short lines, so a crossing on both has a fixed allowance: at
    // a length of 30 the limit is 1.5, yet an overhang of 2 passes. From 42 pixels on, the
    // percentage is at least as generous.
    return distance < kMostOverhang * shorter ||
           (where == SI_ON_BOTH && distance < kFewPixels && shorter > kLeastForPixels);
}

bool Holds(const std::vector<EndNeighbourRecord>& records, int line) {
    return std::any_of(records.begin(), records.end(), [line](const auto& record) { return record.line == line; });
}

// Whether hardly any paper lies on the segment.
bool RunsOverInk(const OVMatrix& binary, const OV_LineSegmentEnhanced& segment) {
    constexpr double kMostPaper = 0.167;
    std::vector<OVPoint_<int>> pixels;
    segment.Pixelate(pixels, 0, 1, -1);
    const auto isPaper = [&binary](const OVPoint_<int>& p) {
        return p.x >= 0 && p.y >= 0 && p.x < binary.GetCols() && p.y < binary.GetRows() && binary.ptr(p.y)[p.x] == 0;
    };
    // The limit is rounded down: of 20 pixels 3 may be paper, of 5 none. Pixels outside the image
    // are not paper but count in the total.
    return std::count_if(pixels.begin(), pixels.end(), isPaper) <=
           static_cast<ptrdiff_t>(kMostPaper * static_cast<double>(pixels.size()));
}

}  // namespace

// The zone base is virtual, so for a derived locator the initialiser in that class counts and the
// one here is skipped.
LVXLineSegsLocatorBase::LVXLineSegsLocatorBase(OVContourImg* contourImage, OVImgLineSet* lineSet,
                                               std::vector<uint8_t>& status, uint64_t formats)
    : LVXBarcodeZoneLocatorBase(contourImage, lineSet),
      mStatus(&status),
      mFormats(formats),
      mLineIndex(lineSet->GetSpatialIndexOfLines(kBlockExponent)),
      mWidth(contourImage->GetWidth()),
      mHeight(contourImage->GetHeight()) {}

bool LVXLineSegsLocatorBase::IsClean(int line, int limit) const {
    return LineCountsBelowThresholds(*this, line, limit, limit + 1);
}

std::vector<OVPoint_<int>> LVXLineSegsLocatorBase::GetCellsOf(const OVQuadPoints& quad, int exponent) const {
    constexpr int kSpareCells = 10;
    const OV_Quad area(quad);
    std::vector<OVPoint_<int>> cells;
    cells.reserve(area.GetAllPixelsReserveSize(exponent, mWidth, mHeight) + kSpareCells);
    area.GetAllPixels(cells, PIXELATE_COVERED, exponent, mWidth, mHeight);
    return cells;
}

bool LVXLineSegsLocatorBase::MarkLinesInQuad(const OVQuadPoints& quad, uint8_t mark, bool alsoReconsider) const {
    if (!mLineIndex) return true;
    OV_Quad around(quad);
    const bool isOfBars = mark == LS_IN_BARS;
    if (isOfBars) {
        const OVQuadEdges& e = around.GetEdges();
        const float shorter =
            std::min(e[1].GetRealLength() + e[3].GetRealLength(), e[0].GetRealLength() + e[2].GetRealLength()) / 2;
        // A zone of 200 by 40 grows by 10. The grown quad only filters lines; the cells searched
        // are still those of the quad as given.
        around.ExpandQuad(MathUtils::round(0.25f * shorter));
    }
    TimePoll poll(*contourImage);
    for (const OVPoint_<int>& cell : GetCellsOf(quad, mLineIndex->GetBlockExponent())) {
        for (const OVSpatialIndexOfLines::Entry& entry : mLineIndex->GetCell(0, cell.y, cell.x)) {
            if (poll.IsTimeUp()) return false;
            uint8_t& status = StatusOf(entry.line);
            // Also skips a line met again in its next cell. The lower bits survive marking: a bar
            // seed 0x02 marked LS_IN_BARS becomes 0x22, or 0x23 if it may be reconsidered.
            if (status >= LS_EXAMINED) continue;
            if (isOfBars && !IsPointInQuad(Line(entry.line).GetMidPoint(), around.GetVertices())) continue;
            status |= mark | (alsoReconsider ? LS_RECONSIDER : 0);
        }
    }
    return true;
}

float LVXLineSegsLocatorBase::CalcZeroPixelRatioInQuad(const OVQuadPoints& quad) const {
    const OVMatrix& binary = *contourImage->GetBinaryImage();
    std::vector<OVPoint_<int>> pixels;
    OV_Quad(quad).GetAllPixels(pixels, PIXELATE_INSIDE, 0, binary.GetCols(), binary.GetRows());
    // Ordered comparisons with NaN are false, so a caller's threshold test has to allow for an
    // empty quad.
    if (pixels.empty()) return std::numeric_limits<float>::quiet_NaN();
    const auto paper = std::count_if(pixels.begin(), pixels.end(),
                                     [&binary](const OVPoint_<int>& p) { return binary.ptr(p.y)[p.x] == 0; });
    return static_cast<float>(paper) / static_cast<float>(pixels.size());
}

void LVXLineSegsLocatorBase::PairBarEdges(const OVContourImg& contourImage, OVImgLineSet& lineSet,
                                          std::vector<GroupMember>& group) {
    constexpr size_t kFewestEdges = 6;
    constexpr float kMostUnequal = 1.2f, kLeastUnequal = 0.8f;
    // Smaller groups come back unsorted and unpaired.
    if (group.size() < kFewestEdges) return;
    SortByKeyAscending(group.begin(), group.end());
    const std::vector<OV_ContourLine>& lines = lineSet.GetLinesVec();
    for (size_t i = 0; i + 1 < group.size(); ++i) {
        GroupMember &one = group[i], &other = group[i + 1];
        // The two edges of a bar run in opposite directions. A member paired with the one before
        // it is passed over, so no edge joins two pairs.
        if (one.flag || one.sameDirection == other.sameDirection) continue;
        const OV_ContourLine &a = lines[one.index], &b = lines[other.index];
        const float lengthA = a.GetRealLength(), lengthB = b.GetRealLength();
        // The limits are not symmetric: 50 against 60 passes, as 0.8 times 60 is 48, but 50
        // against 40 fails, as 1.2 times 40 is 48.
        if (lengthA > kMostUnequal * lengthB || kLeastUnequal * lengthB > lengthA) continue;
        // Opposite directions put vertex 0 of one edge across from vertex 1 of the other. If no
        // link runs over ink, the gap is no bar, and the second edge can still pair with the next.
        std::array<OV_LineSegmentEnhanced, 3> links{OV_LineSegmentEnhanced(a.GetMidPoint(), b.GetMidPoint()),
                                                    OV_LineSegmentEnhanced(a.GetVertex(0), b.GetVertex(1)),
                                                    OV_LineSegmentEnhanced(a.GetVertex(1), b.GetVertex(0))};
        std::stable_sort(links.begin(), links.end(),
                         [](const auto& x, const auto& y) { return x.GetRealLength() > y.GetRealLength(); });
        const auto link = std::find_if(links.begin(), links.end(), [&contourImage](const auto& segment) {
            return RunsOverInk(*contourImage.GetBinaryImage(), segment);
        });
        if (link == links.end()) continue;
        one.flag = other.flag = true;
        // Each link ends on b, so this is the bar's width, measured square to a.
        one.value = other.value = std::fabs(a.CalcDistanceToPoint(link->GetEndPoint()));
    }
}

bool LVXLineSegsLocatorBase::CollectEndNeighbourLines(int seed, int end, std::vector<EndNeighbourRecord>& out) const {
    constexpr size_t kMostNeighbours = 3;
    constexpr float kLeastForChain = 10;
    constexpr int kInside = 0xF;
    if (!mLineIndex) return true;
    const OV_ContourLine& line = Line(seed);
    const OVPoint_<int> cell = mLineIndex->CalcPosition(line.GetVertex(end), 0);
    std::vector<OVPoint_<int>> cells{cell};
    for (const OVSpatialIndexOfLines::Entry& entry : mLineIndex->GetCell(0, cell.y, cell.x)) {
        if (entry.line != seed) continue;
        for (const int nibble : {entry.code >> 4, entry.code & 0xF}) {
            // Codes of 0 and 15 add no cells; others bring in cells across the nearby boundary,
            // where a neighbour may start.
            if (nibble == 0 || nibble == kInside) continue;
            OVSpatialIndexOfLines::CalcBoundaryNearbyBlockIndexs(
                nibble, cell, cells, mLineIndex->GetLevelRowsByLevel(0), mLineIndex->GetLevelColsByLevel(0));
        }
        break;
    }
    const float length = line.GetRealLength();
    TimePoll poll(*contourImage);
    for (const OVPoint_<int>& near : cells) {
        for (const OVSpatialIndexOfLines::Entry& entry : mLineIndex->GetCell(0, near.y, near.x)) {
            if (poll.IsTimeUp()) return false;
            if (entry.code == 0 || entry.line == seed) continue;
            const OV_ContourLine& neighbour = Line(entry.line);
            if (!MeetsEnd(line, length, neighbour, end) || Holds(out, entry.line)) continue;
            out.push_back({entry.line, end == 1, neighbour.GetVertex(1 - end) == line.GetVertex(end),
                           ClassOfDeviation(DeviationFromRightAngle(line, neighbour))});
            // The fourth record ends the search and stays in out. Records that were in out on
            // entry count too.
            if (out.size() > kMostNeighbours) return false;
        }
    }
    // Lines found along the contour do not pass through MeetsEnd, so its gap limit does not bind
    // them; the angle limit still does.
    if (length >= kLeastForChain && lineLinks) CollectAlongChain(seed, end, out);
    return out.size() <= kMostNeighbours;
}

// Lines that begin or end within some points of the contour behind the seed's end.
void LVXLineSegsLocatorBase::CollectAlongChain(int seed, int end, std::vector<EndNeighbourRecord>& out) const {
    constexpr int kSteps = 10;
    const OV_ContourLine& line = Line(seed);
    const OV_ContourLine::ChainPlace& place = line.GetChainPlace(end);
    if (place.chain < 0 || place.chain >= static_cast<int>(lineLinks->size())) return;
    const ContourChain& chain = (*lineLinks)[place.chain];
    int position = place.position;
    for (int step = 0; step < kSteps; ++step, position += place.direction) {
        if (position < 0 || position >= chain.size()) {
            // Wraps round the chain: the loop's own increment then leads from the size to the last
            // point, or from -1 to 0. This uses up a step, so going up from 97 in a chain of 100
            // visits 97 to 99, then 0 to 5.
            position = position < 0 ? chain.size() : -1;
            continue;
        }
        const auto [ending, starting] = chain[position];
        const int found = place.direction < 0 ? ending : starting;
        if (found < 0 || found == seed || Holds(out, found)) continue;
        const OV_ContourLine& neighbour = Line(found);
        const int deviation = DeviationFromRightAngle(line, neighbour);
        if (deviation >= kMostDeviation) continue;
        const OVPoint_<int>& vertex = line.GetVertex(end);
        const bool isFirstNearer =
            neighbour.GetVertex(0).DistanceTo(vertex) < neighbour.GetVertex(1).DistanceTo(vertex);
        // The vertex is never reported as shared, so LVXDMLineLocator takes the corner from where
        // the lines cross.
        out.push_back({found, isFirstNearer, false, ClassOfDeviation(deviation)});
    }
}

}  // namespace orvane::lvx
