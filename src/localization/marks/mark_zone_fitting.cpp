#include "localization/marks/mark_zone_fitting.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <numbers>
#include <optional>

#include "localization/marks/mark_zone_assembly.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

constexpr int kHalfTurn = 180;

double DensityOf(const LVX_CodeArea& area) {
    const float size = area.GetArea();
    return size > 0 ? area.refinedBounds.marks.size() / size : 0;
}

// Zones of one block that lie beside each other are codes of their own.
void SeparateSerials(MarkMatrixLocatorContext& context, CodeAreas& areas) {
    for (size_t i = 0; i + 1 < areas.size(); ++i) {
        ++context.zoneCounter;
        const CodeAreaRefinedBounds& zone = areas[i]->refinedBounds;
        const OVPoint_<int> centre((zone.vertices[0].x + zone.vertices[2].x) / 2,
                                   (zone.vertices[0].y + zone.vertices[2].y) / 2);
        for (size_t j = i + 1; j < areas.size(); ++j) {
            CodeAreaRefinedBounds& other = areas[j]->refinedBounds;
            if (zone.zoneSerial < other.zoneSerial) break;
            if (other.zoneSerial == zone.zoneSerial && !PointInZoneQuad(centre, other.vertices)) {
                other.zoneSerial = context.zoneCounter;
            }
        }
    }
}

// Around the densest of a block's DotCode zones there may be some that took in its surroundings.
void RemoveSparseZones(CodeAreas& areas) {
    constexpr double kLarger = 1.3, kSparser = 0.6;
    for (size_t first = 0; first < areas.size();) {
        size_t end = first + 1;
        while (end < areas.size() && areas[end]->refinedBounds.zoneSerial == areas[first]->refinedBounds.zoneSerial) {
            ++end;
        }
        const auto smallest = *std::min_element(areas.begin() + first, areas.begin() + end,
                                                [](auto& a, auto& b) { return a->GetArea() < b->GetArea(); });
        const int limit = static_cast<int>(smallest->GetArea() * kLarger);
        const double leastDensity = DensityOf(*smallest) * kSparser;
        const auto kept = std::remove_if(areas.begin() + first, areas.begin() + end, [&](const auto& area) {
            return area->GetArea() > limit && DensityOf(*area) < leastDensity;
        });
        const size_t removed = areas.begin() + end - kept;
        areas.erase(kept, areas.begin() + end);
        first = end - removed;
    }
}

bool ShareGrid(const CodeAreaRefinedBounds& a, const CodeAreaRefinedBounds& b) {
    constexpr int kSame = 4;
    const int same[2] = {std::abs(a.directionA - b.directionA), std::abs(a.directionB - b.directionB)};
    const int crossed[2] = {std::abs(a.directionA - b.directionB), std::abs(a.directionB - b.directionA)};
    return (same[0] < kSame && same[1] < kSame) || (crossed[0] < kSame && crossed[1] < kSame) ||
           (crossed[0] > kHalfTurn - kSame && crossed[1] > kHalfTurn - kSame);
}

// Across a direction.
std::pair<int, int> RangeAcross(const OVQuadPoints& vertices, int degrees) {
    const float slope = static_cast<float>(std::tan(degrees * std::numbers::pi / kHalfTurn));
    int places[4];
    for (int i = 0; i < 4; ++i) {
        places[i] = degrees == 90 ? vertices[i].x : static_cast<int>(vertices[i].y - vertices[i].x * slope);
    }
    const auto [low, high] = std::minmax_element(places, places + 4);
    return {*low, *high};
}

bool Overlap(const CodeAreaRefinedBounds& a, const CodeAreaRefinedBounds& b) {
    for (int direction : {a.directionA, a.directionB}) {
        const auto rangeA = RangeAcross(a.vertices, direction), rangeB = RangeAcross(b.vertices, direction);
        if (rangeA.first > rangeB.second || rangeB.first > rangeA.second) return false;
    }
    return true;
}

void RemoveOverlaps(CodeAreas& areas) {
    for (size_t i = 0; i < areas.size(); ++i) {
        for (size_t j = i + 1; j < areas.size();) {
            const CodeAreaRefinedBounds &a = areas[i]->refinedBounds, &b = areas[j]->refinedBounds;
            if (!ShareGrid(a, b) || !Overlap(a, b)) {
                ++j;
                continue;
            }
            const bool isWorse =
                a.gridScore < b.gridScore || (a.gridScore == b.gridScore && a.marks.size() < b.marks.size());
            areas.erase(areas.begin() + (isWorse ? i : j));
            if (isWorse) j = i + 1;
        }
    }
}

// Directions of the lines between marks, as counts of offsets from an edge's one.
class AngleOffsets {
public:
    explicit AngleOffsets(int edgeAngle)
        : mEdgeAngle(edgeAngle),
          mAlong(std::cos(edgeAngle * std::numbers::pi / kHalfTurn),
                 std::sin(edgeAngle * std::numbers::pi / kHalfTurn)) {}
    void Add(const OVPoint_<int>& a, const OVPoint_<int>& b) {
        // Most of them lie far off, which is told without an angle.
        constexpr double kTangentBeyondReach = 0.1;
        const OVPoint_<double> way = (b - a).Real();
        if (std::abs(Cross(mAlong, way)) > kTangentBeyondReach * std::abs(Dot(mAlong, way))) return;
        const int offset = OV_LineSegmentEnhanced(a, b).GetAngle(kHalfTurn) - mEdgeAngle;
        if (std::abs(offset) <= kReach) ++mCounts[offset + kReach];
    }
    std::optional<int> FindPeak() const {
        const auto peak = std::max_element(mCounts.begin(), mCounts.end());
        if (*peak == 0) return {};
        return static_cast<int>(peak - mCounts.begin()) - kReach;
    }
    int CountAround(int offset) const {
        int count = 0;
        for (int i = std::max(offset - 1, -kReach); i <= std::min(offset + 1, kReach); ++i)
            count += mCounts[i + kReach];
        return count;
    }

private:
    static constexpr int kReach = 5;
    const int mEdgeAngle;
    const OVPoint_<double> mAlong;
    std::array<int, 2 * kReach + 1> mCounts{};
};

OV_LineSegmentEnhanced FitEdge(CodeAreaRefinedBounds& zone, int edge) {
    constexpr size_t kLeastMarks = 15;
    constexpr int kLargestTurn = 3;
    OV_LineSegmentEnhanced line(zone.vertices[edge], zone.vertices[(edge + 1) % 4]);
    const int angle = line.GetAngle(kHalfTurn), pitch = edge % 2 == 0 ? zone.pitchA : zone.pitchB,
              pitchAcross = edge % 2 == 0 ? zone.pitchB : zone.pitchA;
    const int half = static_cast<int>(std::abs(line.CalcDistanceToPoint(zone.vertices[(edge + 2) % 4]))) / 2;
    const int near = static_cast<int>(1.2 * pitch);
    std::vector<OVPoint_<int>> halfMarks, nearMarks;
    int nearest = INT32_MAX;
    for (const OVPoint_<int>& mark : zone.marks) {
        const int distance = static_cast<int>(std::abs(line.CalcDistanceToPoint(mark)));
        if (distance > half) continue;
        halfMarks.push_back(mark);
        nearest = std::min(nearest, distance);
        if (distance < near) nearMarks.push_back(mark);
    }

    zone.edgeAlignment[edge] = {};
    if (halfMarks.size() >= kLeastMarks) {
        AngleOffsets farOffsets(angle), nearOffsets(angle);
        const int farApart = zone.pitchA + zone.pitchB;
        for (size_t i = 0; i < halfMarks.size(); ++i) {
            for (size_t j = i + 1; j < halfMarks.size(); ++j) {
                const OVPoint_<int>&a = halfMarks[i], &b = halfMarks[j];
                if (std::max(std::abs(a.x - b.x), std::abs(a.y - b.y)) >= farApart) farOffsets.Add(a, b);
            }
        }
        for (size_t i = 0; i < nearMarks.size(); ++i) {
            for (size_t j = i + 1; j < nearMarks.size(); ++j) nearOffsets.Add(nearMarks[i], nearMarks[j]);
        }
        if (nearMarks.size() >= 2) {
            const int offset = nearOffsets.FindPeak().value_or(0);
            zone.edgeAlignment[edge] = {nearOffsets.CountAround(offset), (angle + offset + kHalfTurn) % kHalfTurn};
        }
        const int turn = farOffsets.FindPeak().value_or(0);
        if (std::abs(turn) <= kLargestTurn) line.Rotate(LSPA_MIDDLE, turn);
        line.TranslateBasedOnAngle(line.GetAngle(360) + 90, nearest - pitchAcross / 2);
    }
    line.StretchLength(LSPA_MIDDLE, 2, LSLTM_FRACTION);
    return line;
}

void FitZoneEdgesToMarks(CodeAreaRefinedBounds& zone) {
    std::array<OV_LineSegmentEnhanced, 4> edges;
    for (int i = 0; i < 4; ++i) edges[i] = FitEdge(zone, i);
    for (int i = 0; i < 4; ++i) IntersectLineSegments(edges[i], edges[(i + 3) % 4], zone.vertices[i]);
}

// Where the line crosses the border of the image beyond which the vertex lies.
std::optional<OVPoint_<int>> CutAtBorder(const OV_LineSegmentEnhanced& line, const OVPoint_<int>& vertex, int width,
                                         int height) {
    bool exists = false;
    const auto clampTo = [](float value, int size) { return std::clamp(MathUtils::truncate(value), 0, size - 1); };
    if (vertex.x < 0 || vertex.x > width - 1) {
        const int x = vertex.x < 0 ? 0 : width - 1, y = clampTo(line.CalcY(x, &exists), height);
        return exists ? std::optional(OVPoint_<int>(x, y)) : std::nullopt;
    }
    const int y = vertex.y < 0 ? 0 : height - 1, x = clampTo(line.CalcX(y, &exists), width);
    return exists ? std::optional(OVPoint_<int>(x, y)) : std::nullopt;
}

// Slides a vertex along the edge that loses less, and keeps the directions of the others.
void ClipVertex(OVQuadPoints& v, int index, int width, int height) {
    OVPoint_<int>&vertex = v[index], &next = v[(index + 1) % 4], &opposite = v[(index + 2) % 4],
    &previous = v[(index + 3) % 4];
    OV_LineSegmentEnhanced toNext(vertex, next), fromPrevious(previous, vertex);
    const auto onNext = CutAtBorder(toNext, vertex, width, height);
    const auto onPrevious = CutAtBorder(fromPrevious, vertex, width, height);
    if (!onNext && !onPrevious) {
        vertex.Set(std::clamp(vertex.x, 0, width - 1), std::clamp(vertex.y, 0, height - 1));
        return;
    }
    const auto costOf = [&](const std::optional<OVPoint_<int>>& point, const OVPoint_<int>& neighbour) {
        return point ? vertex.DistanceTo(neighbour) * vertex.DistanceTo(*point) : HUGE_VAL;
    };
    if (costOf(onNext, previous) < costOf(onPrevious, next)) {
        const OV_LineSegmentEnhanced before(opposite, previous);
        vertex = *onNext;
        fromPrevious.TranslateToPoint(vertex, LSPA_SECOND);
        IntersectLineSegments(fromPrevious, before, previous);
    } else {
        const OV_LineSegmentEnhanced behind(next, opposite);
        vertex = *onPrevious;
        toNext.TranslateToPoint(vertex, LSPA_FIRST);
        IntersectLineSegments(toNext, behind, next);
    }
}

}  // namespace

bool IsGoodZone(const CodeAreaRefinedBounds& zone, int mostLeftover) {
    return zone.gridScore >= 80 && zone.marksPerSide <= 100 && zone.leftoverPercent <= mostLeftover;
}

void FilterAndGroupZones(MarkMatrixLocatorContext& context, CodeAreas& areas) {
    if (areas.size() < 2) return;
    const auto isGood = [](const OVRef<LVX_CodeArea>& area) { return IsGoodZone(area->refinedBounds); };
    if (std::none_of(areas.begin(), areas.end(), isGood)) {
        const OVRef<LVX_CodeArea> best = *std::max_element(areas.begin(), areas.end(), [](auto& a, auto& b) {
            return a->refinedBounds.gridScore < b->refinedBounds.gridScore;
        });
        areas.assign(1, best);
        return;
    }
    std::erase_if(areas, [&](const OVRef<LVX_CodeArea>& area) { return !isGood(area); });
    if (areas.size() < 2) return;
    SeparateSerials(context, areas);
    if (context.IsDotCode()) RemoveSparseZones(areas);
    RemoveOverlaps(areas);
}

void ClipZonesToImage(CodeAreas& areas, int width, int height) {
    constexpr int kMostMovesOfVertex = 4;
    for (const OVRef<LVX_CodeArea>& area : areas) {
        OVQuadPoints& vertices = area->refinedBounds.vertices;
        FitZoneEdgesToMarks(area->refinedBounds);
        const auto isOutside = [&](const OVPoint_<int>& p) {
            return p.x < 0 || p.y < 0 || p.x > width - 1 || p.y > height - 1;
        };
        for (int i = 0; i < 4; ++i) {
            for (int moves = 0; moves < kMostMovesOfVertex && isOutside(vertices[i]); ++moves) {
                ClipVertex(vertices, i, width, height);
            }
        }
        area->SetVertices(vertices);
    }
}

}  // namespace orvane::lvx
