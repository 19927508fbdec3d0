/*
 * Turns a seed line and a neighbour that meets it at about a right angle into a DataMatrix zone.
 * The two arms give a corner and two far ends, and a fourth point completes the parallelogram. The
 * zone is stored only if lines parallel to the arms cross both ink and paper and the inside holds
 * few long straight lines. The status bytes updated on the way are shared with other locators.
 */
#include "localization/locators/lines/dm_line_locator.h"

#include <algorithm>
#include <cmath>

#include "localization/shapes/bar_line_geometry.h"
#include "pipeline/geometry_helpers.h"
#include "platform/imaging/ov_image_process.h"
#include "settings/mode_values.h"

namespace orvane::lvx {

bool LVXDMLineLocator::Locate(std::vector<OVRef<LVX_CodeArea>>& areas, const SeedNeighbours& neighbours,
                              int seed) const {
    constexpr float kLeastSeed = 20;
    constexpr int kLeftSide = 3;
    // Cleared before the first check, so a seed that fails is closed as well: 0x81 becomes 0x80,
    // which IsConsumed accepts.
    StatusOf(seed) &= ~LS_RECONSIDER;
    const OV_ContourLine& line = Line(seed);
    const float length = line.GetRealLength();
    if (length < kLeastSeed) return false;
    const auto difference = [&](int end) {
        return std::fabs(Line(neighbours.ends[end].line).GetRealLength() - length);
    };
    const bool hasBoth = neighbours.ends[0].line >= 0 && neighbours.ends[1].line >= 0;
    // The neighbour closer in length wins: for a seed of 50, one of 46 beats one of 58. Without
    // any, end 1 is chosen, whose line is -1, and the check below gives up.
    const int end = hasBoth ? (difference(1) < difference(0) ? 1 : 0) : neighbours.ends[0].line >= 0 ? 0 : 1;
    const EndNeighbourRecord& record = neighbours.ends[end];
    if (record.line < 0) return false;
    const OV_ContourLine& partner = Line(record.line);

    const int junction = record.junctionAtFirstVertex ? 0 : 1;
    OVPoint_<int> corner = partner.GetVertex(junction), seedEnd;
    if (record.sharesVertex) {
        seedEnd = line.GetVertex(line.GetVertex(0) == corner ? 1 : 0);
    } else {
        IntersectLineSegments(line, partner, corner);
        seedEnd = line.GetVertex(line.GetVertex(0).DistanceTo(corner) > line.GetVertex(1).DistanceTo(corner) ? 0 : 1);
    }
    OVPoint_<int> partnerEnd = partner.GetVertex(1 - junction);
    float partnerLength = partner.GetRealLength();
    std::vector<int> arms{seed, record.line};
    if (neighbours.continuation >= 0) {
        partnerEnd = Line(neighbours.continuation).GetVertex(neighbours.isFirstVertexNearer ? 1 : 0);
        partnerLength = static_cast<float>(partnerEnd.DistanceTo(corner));
        arms.push_back(neighbours.continuation);
    }
    // The sign of this cross product tells which way the L turns. With the corner at (0,0),
    // seedEnd (10,0) and partnerEnd (0,10) it is 100 and the ends stay; the other way round it is
    // -100 and they swap. After that, seedEnd may belong to the partner, but the quad has one
    // sense of rotation.
    const int64_t turn = int64_t{corner.y - partnerEnd.y} * (partnerEnd.x - seedEnd.x) -
                         int64_t{corner.x - partnerEnd.x} * (partnerEnd.y - seedEnd.y);
    if (turn < 1) std::swap(seedEnd, partnerEnd);
    const OVPoint_<int> middle((seedEnd.x + partnerEnd.x) >> 1, (seedEnd.y + partnerEnd.y) >> 1);
    if (line.CalcPointPositionStatus(middle, 1) != kLeftSide) return false;

    // Both segments start at the corner, so the angle of one points inward from the other.
    // hasEmptyLine is carried through both calls, which share one allowance.
    const OV_LineSegmentEnhanced one(corner, seedEnd), other(corner, partnerEnd);
    bool hasEmptyLine = false;
    if (!ShowsModules(one, other, hasEmptyLine) || !ShowsModules(other, one, hasEmptyLine)) return false;
    const OVPoint_<int> opposite(seedEnd.x + partnerEnd.x - corner.x, seedEnd.y + partnerEnd.y - corner.y);
    const OVQuadPoints quad{seedEnd, opposite, partnerEnd, corner};
    if (HoldsLongLines(quad, arms, partnerLength, length)) return false;

    auto area = MakeOVRefOfObject<LVX_CodeArea>(mWidth, mHeight);
    area->SetVertices(quad);
    area->formats.groups = BFG_DATAMATRIX;
    area->localizationMode = LM_LINES;
    areas.push_back(area);
    StatusOf(record.line) &= ~LS_RECONSIDER;
    return true;
}

// Lines beside an arm meet ink and paper; one of all may meet hardly any ink.
bool LVXDMLineLocator::ShowsModules(const OV_LineSegmentEnhanced& arm, const OV_LineSegmentEnhanced& other,
                                    bool& hasEmptyLine) const {
    constexpr float kHardlyAny = 0.1f, kNearlyAll = 0.9f;
    const OVMatrix& binary = *contourImage->GetBinaryImage();
    const int length = static_cast<int>(other.GetRealLength() + 0.5f), inward = other.GetAngle(360);
    OV_LineSegmentEnhanced line = arm;
    // The shifts add up: for a length of 50 they are 13, 19 and 10, so the lines lie 13, 32 and 42
    // pixels from the arm.
    for (const double step : {0.26, 0.38, 0.2}) {
        const int offset = static_cast<int>(step * length);
        line.TranslateBasedOnAngle(inward, offset);
        float ink = 0;
        if (OV_ImageProcess::LineWRatio(binary, line, ink, 0) == -1) return false;
        if (ink < kHardlyAny) {
            if (hasEmptyLine) return false;
            hasEmptyLine = true;
        }
        if (ink <= kNearlyAll) continue;
        // A line that is nearly all ink gets a second try a quarter of the shift nearer the arm,
        // without the allowance for an empty line. It stays there: after 13 it goes back 3, and
        // the next shift starts from 10.
        line.TranslateBasedOnAngle(inward, -(offset >> 2));
        if (OV_ImageProcess::LineWRatio(binary, line, ink, 0) == -1 || ink < kHardlyAny || ink > kNearlyAll)
            return false;
    }
    return true;
}

std::vector<std::pair<int, float>> LVXDMLineLocator::CollectLinesInQuad(const OVQuadPoints& quad) const {
    std::vector<std::pair<int, float>> found;
    for (const OVPoint_<int>& cell : GetCellsOf(quad, mLineIndex->GetBlockExponent())) {
        for (const OVSpatialIndexOfLines::Entry& entry : mLineIndex->GetCell(0, cell.y, cell.x)) {
            const OV_ContourLine& line = Line(entry.line);
            // A line can be listed in several cells; taking it just where it begins avoids
            // counting it twice.
            const bool beginsHere = entry.code >> 4 != 0;
            if (beginsHere && IsPointInQuad(line.GetVertex(0), quad) && IsPointInQuad(line.GetVertex(1), quad)) {
                found.emplace_back(entry.line, line.GetRealLength());
            }
        }
    }
    return found;
}

// A DataMatrix code holds many lines, but few long straight ones beside its solid sides.
bool LVXDMLineLocator::HoldsLongLines(const OVQuadPoints& quad, const std::vector<int>& arms, float armLength,
                                      float seedLength) const {
    constexpr int kFewestLines = 30, kFewLines = 3, kPixelsOfDeviation = 64;
    constexpr float kLargeCode = 100, kLongLine = 0.45f;
    std::vector<std::pair<int, float>> found = CollectLinesInQuad(quad);
    const int count = static_cast<int>(found.size());
    // A seed of 100 or more needs at least 30 lines inside, while a shorter one with three or
    // fewer passes without further checks.
    if (seedLength >= kLargeCode && count < kFewestLines) return true;
    if (count <= kFewLines) return false;
    std::sort(found.begin(), found.end(), [](const auto& a, const auto& b) { return a.second > b.second; });
    int clean = 0;
    for (const auto& [index, length] : found) {
        if (std::find(arms.begin(), arms.end(), index) != arms.end()) continue;
        if (length <= kLongLine * std::min(armLength, seedLength)) break;
        if (!IsClean(index, std::max(Line(index).GetPixelLength() / kPixelsOfDeviation, 1))) continue;
        // With 12 lines inside, the fifth clean long one refuses the zone; with 4 or 5, the first
        // does.
        if (++clean >= (count - 2) / 2) return true;
    }
    return false;
}

}  // namespace orvane::lvx
