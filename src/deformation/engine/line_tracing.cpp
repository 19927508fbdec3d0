/*
 * Lengthens a group of contour lines at either end, in two ways. ExtendByBridges looks in a wedge
 * ahead of the end for the line that best continues the group, scores the candidates first singly
 * and then against each other, and joins the winner; it also works before there is an orientation
 * field. ExtendToEnds instead walks module by module in the direction that the field gives, leaves
 * traced points behind and merges the groups it meets, until it is blocked or reaches the border.
 * Both change the shared context, so groups have to be looked up again after each join. On the way
 * they note neighbouring lines and blocking groups.
 */
#include <algorithm>
#include <cmath>

#include "deformation/engine/grouped_line.h"
#include "deformation/engine/line_records.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"

// How the contour lines of one group grow into a line across the whole code.
namespace orvane::lvx {
namespace {

constexpr int kUnknown = OrientationVectorField::kUnknown;

bool IsOutside(const OV_Quad& quad, const OVPoint_<int>& point) {
    return quad.CalcPointPositionRelation(point) == QPR_OUTSIDE;
}

// The gap between two lines that follow each other, from the end of the earlier one.
OV_LineSegmentEnhanced BridgeBetween(const OVPoint_<int>& own, const OVPoint_<int>& next, bool atStart) {
    // Lines run towards larger coordinates, and a bridge has to do the same at both ends to be
    // compared with them. At the start, an own end at (50, 20) and a next line ending at (40, 21)
    // give a bridge from (40, 21) to (50, 20).
    return atStart ? OV_LineSegmentEnhanced(next, own) : OV_LineSegmentEnhanced(own, next);
}

}  // namespace

void GroupedLine::ExtendByBridges(bool atStart, int reach, int wedgeDegrees) {
    // The number of lines bounds the rounds, so that the loop ends even if a join should bring no
    // progress.
    for (size_t rounds = context->lines.size(); rounds > 0; --rounds) {
        const int next = FindBridgeSegment(atStart, reach, wedgeDegrees);
        if (next == kNone) return;
        // The near end is the last point of a line before the start, or the first point of a line
        // after the end. It is a reference into the shared list and must not be used once lines
        // have been added.
        const OVPoint_<int>& nearEnd = context->lines[next].GetVertex(atStart ? 1 : 0);
        TryExtendWith(BridgeBetween(EndPoint(atStart), nearEnd, atStart), atStart);
        // Asked only after the bridge was tried, since that may have changed the line's group.
        const int group = context->GroupOf(next);
        if (group == id) continue;  // the bridge took it along
        if (group != kNone) {
            MergeGroup(group, atStart);
        } else if (atStart) {
            PrependSegment(next);
        } else {
            AppendSegment(next);
        }
    }
}

// Opens a third of a module inside the end of the line.
OVQuadPoints GroupedLine::MakeBridgeWedge(bool atStart, int orientation, int reach, int wedgeDegrees) const {
    const OV_LineSegmentEnhanced& end = EndSegment(atStart);
    const float length = end.GetRealLength();
    // The axis takes the field's direction where it is known, as a single short line may be
    // tilted. At the far end it is built backwards from the end point and then turned round, so
    // that it points forward in both cases.
    OV_LineSegmentEnhanced axis = end;
    if (orientation != kUnknown) {
        if (atStart) {
            axis = {end.GetStartPoint(), orientation, double(MathUtils::round(length))};
        } else {
            axis = {end.GetEndPoint(), (orientation + 180) % 360, double(MathUtils::round(length))};
            axis.SwapVertices();
        }
    }
    // Slides the axis outwards until its inner point lies a third of a module inside the line's
    // end. A line of 30 pixels ending at x = 100, with modules of 12, moves by 26 and the pivot
    // comes to 96.
    const int shift = MathUtils::round(axis.GetRealLength() - context->moduleSize / 3);
    axis.TranslateBasedOnDirection(atStart ? LSTD_BACKWARD : LSTD_FORWARD, shift);
    const int fixedEnd = atStart ? LSPA_SECOND : LSPA_FIRST, freeEnd = atStart ? LSPA_FIRST : LSPA_SECOND;
    const OVPoint_<int> pivot = axis.GetVertex(fixedEnd);
    // Half the wedge's width at the pivot; the sign makes the corners run clockwise.
    const int half = MathUtils::round(0.3f * context->moduleSize) * (atStart ? -1 : 1);

    OVQuadPoints wedge;
    wedge[0] = direction == 0 ? OVPoint_<int>(pivot.x, pivot.y + half) : OVPoint_<int>(pivot.x - half, pivot.y);
    wedge[1] = direction == 0 ? OVPoint_<int>(pivot.x, pivot.y - half) : OVPoint_<int>(pivot.x + half, pivot.y);
    // Brings the axis to the length of the reach, counted from the pivot and not from the line's
    // end.
    axis.StretchLength(freeEnd, reach - axis.GetRealLength(), LSLTM_PIXELS);
    axis.Rotate(fixedEnd, -wedgeDegrees);
    wedge[2] = axis.GetVertex(freeEnd);
    // Twice the angle, because the axis is still turned the other way: with 10 degrees it goes
    // from -10 to +10.
    axis.Rotate(fixedEnd, 2 * wedgeDegrees);
    wedge[3] = axis.GetVertex(freeEnd);
    return wedge;
}

int GroupedLine::FindBridgeSegment(bool atStart, int reach, int wedgeDegrees) {
    constexpr int kWidestDeviation = 20, kLeastLimit = 5;
    const OV_LineSegmentEnhanced end = EndSegment(atStart);
    int orientation = kUnknown, angleLimit = kLeastLimit;
    if (context->orientationField) {
        int tolerance = -1;
        orientation = context->orientationField->GetOrientationAt(EndPoint(atStart), direction, tolerance);
        // A group whose end already strays from the field by more than its tolerance isn't
        // continued, as a bridge would follow the wrong direction.
        if (orientation == kUnknown || std::abs(AngleDifference(end.CalcAngle(), orientation)) > tolerance) {
            return kNone;
        }
        // The more deviation the field allows for lines, the less is left to a bridge: a tolerance
        // of 7 leaves 13 degrees, one of 15 or more leaves 5.
        angleLimit = std::max(kLeastLimit, kWidestDeviation - tolerance);
    }

    const OV_Quad wedge(MakeBridgeWedge(atStart, orientation, reach, wedgeDegrees));
    std::vector<ScoredLine> candidates;
    for (int line : context->FindLinesIn(wedge, true)) {
        // Rows are only continued by row lines and columns by column lines, and a line of this
        // very group can't continue it.
        if (context->GroupOf(line) == id || context->lines[line].GetLineDirectionStatus() != direction) continue;
        const int score = ScoreContinuation(line, atStart, wedge);
        if (score >= 0) candidates.push_back({line, score});
    }
    for (size_t i = 0; i < candidates.size(); ++i) {
        if (candidates[i].score == 0) continue;
        // The scores are replaced in place, so a candidate that has dropped to 0 no longer counts
        // as a line in the way for those after it.
        candidates[i].score = ScoreBridge(candidates, i, atStart, orientation, angleLimit);
    }
    const auto best =
        std::max_element(candidates.begin(), candidates.end(), [](auto& a, auto& b) { return a.score < b.score; });
    // Deductions can bring a score below 0, which means no continuation just as 0 does. Among
    // equal scores the lowest line index wins.
    return best == candidates.end() || best->score <= 0 ? kNone : best->line;
}

// From this group to a line or to the whole group that it belongs to.
float GroupedLine::DistanceToLine(int line, bool atStart) const {
    const int group = context->GroupOf(line);
    const OV_ContourLine& segment = context->lines[line];
    if (group != kNone) {
        // A distance below 0 is taken as no answer; then the same question is put from the other
        // group's side.
        const float distance = AverageDistanceTo(context->groups[group]);
        return distance < 0 ? context->groups[group].AverageDistanceTo(*this) : distance;
    }
    const float distance = DistanceToPoint(segment.GetMidPoint());
    return distance < 0 ? segment.CalcDistanceToPoint(EndSegment(atStart).GetMidPoint()) : distance;
}

// By the offset of the line from the straight continuation; below 0 for lines that don't continue this group. Notes
// lines that run beside it.
int GroupedLine::ScoreContinuation(int line, bool atStart, const OV_Quad& wedge) {
    constexpr int kOverlapPixels = 3;
    const float moduleSize = context->moduleSize;
    const OV_ContourLine& next = context->lines[line];
    const OV_ContourLine& end = EndSegment(atStart);

    const float distance = DistanceToLine(line, atStart);
    // Noted before the tests below, so that lines which can't continue the group are still
    // remembered as neighbours. Up to 1.3 modules allow for the stretching of a bent code, and
    // each line is entered once.
    if (distance > 0 && distance < 1.3f * moduleSize) {
        const bool isLeft = end.CalcPointPositionStatus(next.GetMidPoint()) == LSTD_LEFT;
        std::vector<int>& neighbours = isLeft ? neighbourLinesA : neighbourLinesB;
        if (std::find(neighbours.begin(), neighbours.end(), line) == neighbours.end()) neighbours.push_back(line);
    }

    const OVPoint_<int>&own = EndPoint(atStart), &nearEnd = next.GetVertex(atStart ? 1 : 0);
    const int ahead = atStart ? own[direction] - nearEnd[direction] : nearEnd[direction] - own[direction];
    // The next line may begin up to 3 pixels before this one ends: with an end at 100, a start at
    // 98 passes and one at 96 doesn't.
    if (ahead < -kOverlapPixels || IsOutside(wedge, nearEnd)) return -1;
    const float offset = std::max(std::abs(end.CalcDistanceToPoint(next.GetStartPoint())),
                                  std::abs(end.CalcDistanceToPoint(next.GetEndPoint())));
    // Over a gap of at most 0.3 modules the offset is excused here and only lowers the score
    // below.
    if (own.DistanceTo(nearEnd) > 0.3f * moduleSize && offset > 0.8f * moduleSize) return -1;

    const int group = context->GroupOf(line);
    // Within a group only the line at the facing end can be joined; one from the middle would make
    // the groups overlap.
    if (group != kNone && context->groups[group].EndLine(!atStart) != line) return 0;
    // A line half a module off the straight continuation gets 90, one exactly on it 100.
    return std::max(0, 100 - MathUtils::round(20 * offset / moduleSize));
}

namespace {

// Two lines that bend the same way at a bridge, or only one: percent of the score that is kept.
float KeptForBend(int first, int second) {
    constexpr int kSharpestBend = 20;
    // Both angles are taken against the bridge. A steady curve gives them opposite signs, while a
    // sideways jog between parallel lines gives them the same sign and is judged more strictly.
    if (std::abs(first) >= kSharpestBend || std::abs(second) >= kSharpestBend) return 0;
    const bool bendsAlike = (first > 0 && second > 0) || (first < 0 && second < 0) || (first == 0 && second == 0);
    // 5 and -5 differ by 10 and keep everything; 5 and -8 differ by 13 and keep three quarters. A
    // bend at only one line is judged here too.
    if (!bendsAlike) return std::abs(first - second) > 10 ? 0.75f : 1;
    const int larger = std::max(std::abs(first), std::abs(second)), together = std::abs(first + second);
    if (together > kSharpestBend) return 0;
    if (larger <= 5 || together <= 6) return 1;
    // 12 and 3 keep half, 8 and 5 three quarters; 12 and 9 add up to more than 20 and were refused
    // above.
    return larger > 10 && together > 10 ? 0.5f : 0.75f;
}

// What a line between both ends of the bridge costs: much when it lies well off the bridge.
int ScoreAfterCrossing(int score, float distance, float moduleSize) {
    // With modules of 12, a distance of 3 costs 5 points, 5 costs 10 and 8 costs 20; from 12 on
    // the score is halved.
    if (moduleSize > 3 * distance) return score - 5;
    if (moduleSize > 2 * distance) return score - 10;
    if (moduleSize > distance) return score - 20;
    return score / 2;
}

}  // namespace

int GroupedLine::ScoreBridge(const std::vector<ScoredLine>& candidates, size_t index, bool atStart, int orientation,
                             int angleLimit) const {
    const float moduleSize = context->moduleSize;
    const OV_LineSegmentEnhanced end = EndSegment(atStart), next = context->lines[candidates[index].line];
    const OVPoint_<int>&own = EndPoint(atStart), &nearEnd = next.GetVertex(atStart ? 1 : 0);
    const OV_LineSegmentEnhanced bridge = BridgeBetween(own, nearEnd, atStart);
    const int gapAlong = std::abs(own[direction] - nearEnd[direction]);
    const int gapAcross = std::abs(own[1 - direction] - nearEnd[1 - direction]);
    int score = candidates[index].score;

    // Over so few pixels the angle of the bridge says little: 2 pixels along and 1 across already
    // make 27 degrees. Short gaps are therefore judged by the two lines, longer ones by the
    // bridge.
    const bool isShort = (gapAlong < 0.6f * moduleSize && gapAcross < 0.3f * moduleSize) ||
                         (gapAlong < 0.3f * moduleSize && gapAcross < 0.6f * moduleSize);
    if (isShort) {
        const int angle = next.CalcAngleBetweenLines(end, 180);
        if (gapAlong == 0 || gapAcross == 0) {
            if (angle > 20) score -= 10;
        } else {
            // Two module edges that meet at a corner have ink on different sides.
            const auto isInkBeside = [&](OV_LineSegmentEnhanced line) {
                // Moves its own copy of the line by half a module, down for rows and to the right
                // for columns, and looks at the single pixel in its middle.
                line.TranslateBasedOnDirection(direction == 0 ? LSTD_LARGER_Y : LSTD_LARGER_X,
                                               MathUtils::truncate(0.5f * moduleSize));
                return context->HasForegroundNear(line.GetMidPoint(), 0);
            };
            const int contour = context->lines[candidates[index].line].GetStartContourId();
            // Pieces of a contour that bends: their ends don't quite touch.
            const bool isOneContour = contour >= 0 && contour == EndSegment(atStart).GetStartContourId();
            // Ink on the same side is accepted only for pieces of one contour. Lines without a
            // contour number never count as one.
            if (!isOneContour && isInkBeside(next) == isInkBeside(end)) return 0;
        }
        // At exactly 45 degrees a line belongs to rows as much as to columns, so it gives no
        // direction to follow.
        if (angle > 35 || next.CalcAngle() % 90 == 45) return 0;
    } else {
        if (orientation != kUnknown) {
            // A known orientation implies that there is a field, so the pointer is set in the
            // lines below.
            if (std::abs(AngleDifference(bridge.CalcAngle(), orientation)) >= angleLimit) return 0;
            int tolerance = -1;
            const int there = context->orientationField->GetOrientationAt(nearEnd, direction, tolerance);
            if (there != kUnknown &&
                std::abs(AngleDifference(bridge.CalcAngle(), there)) >= std::max(5, 20 - tolerance)) {
                // The bridge must suit the far end as well, with the limit that follows from the
                // tolerance there. Where the field knows nothing, the near end decides alone.
                return 0;
            }
        }
        const int angle = bridge.CalcAngle();
        score = MathUtils::truncate(
            score * KeptForBend(AngleDifference(end.CalcAngle(), angle), AngleDifference(next.CalcAngle(), angle)));
        if (score == 0) return 0;
    }

    const auto [low, high] = std::minmax(own[direction], nearEnd[direction]);
    // The limits are copied by name because a lambda can't capture structured bindings directly in
    // C++17.
    const auto isBetween = [&, low = low, high = high](int along) { return along >= low && along <= high; };
    for (size_t i = 0; i < candidates.size(); ++i) {
        const OV_ContourLine& line = context->lines[candidates[i].line];
        OVPoint_<int> crossing;
        // Only lines that lie wholly within the gap and cross the bridge there count against it.
        // Each takes its toll from what the ones before have left.
        if (i == index || candidates[i].score == 0 || !isBetween(line.GetStartPoint()[direction]) ||
            !isBetween(line.GetEndPoint()[direction]) || !CalcLinesIntersection(bridge, line, crossing) ||
            !isBetween(crossing[direction])) {
            continue;
        }
        score = ScoreAfterCrossing(score, std::abs(bridge.CalcDistanceToPoint(line.GetMidPoint())), moduleSize);
    }
    return score;
}

std::vector<int> GroupedLine::FindCandidateSegments(const OV_LineSegmentEnhanced& bridge, bool atStart) const {
    std::vector<int> found;
    if (!context->spatialIndex) return found;
    const float moduleSize = context->moduleSize;
    std::vector<OVPoint_<int>> cells;
    context->spatialIndex->CalcSpatialIndexsThroughLine(bridge, cells, 0);
    for (const OVPoint_<int>& cell : cells) {
        for (const OVSpatialIndexOfLines::Entry& entry : context->spatialIndex->GetCell(0, cell.y, cell.x)) {
            const OV_ContourLine& line = context->lines[entry.line];
            // The bridge has to run towards larger coordinates, as BridgeBetween makes it, or no
            // line would lie between its ends.
            if (!context->lineInfos[entry.line].eligible || line.GetLineDirectionStatus() != direction ||
                line.GetStartPoint()[direction] < bridge.GetStartPoint()[direction] ||
                line.GetEndPoint()[direction] > bridge.GetEndPoint()[direction]) {
                continue;
            }
            const int group = context->GroupOf(entry.line);
            // Loose lines and groups of a single line qualify; a longer group isn't to be taken
            // apart line by line.
            if (group != kNone && context->groups[group].segments.size() > 1) continue;
            const float first = std::abs(bridge.CalcDistanceToPoint(line.GetStartPoint())),
                        second = std::abs(bridge.CalcDistanceToPoint(line.GetEndPoint()));
            // One end must lie within a third of a module and the other within half, so a slight
            // slant is allowed: 4 and 6 pixels with modules of 12.
            if (std::min(first, second) <= moduleSize / 3 && std::max(first, second) <= moduleSize / 2) {
                found.push_back(entry.line);
            }
        }
    }
    SortUnique(found);
    // Outwards from the group: falling coordinates at its start, rising ones at its end. Lines
    // that begin level stay in order of index.
    std::stable_sort(found.begin(), found.end(), [&](int a, int b) {
        const int alongA = context->lines[a].GetStartPoint()[direction],
                  alongB = context->lines[b].GetStartPoint()[direction];
        return atStart ? alongA > alongB : alongA < alongB;
    });
    return found;
}

void GroupedLine::ExtendToEnds() {
    for (bool atStart : {true, false}) {
        // The limit is needed because the field can lead round in a circle. An image of 300 by 300
        // with modules of 10 allows 121 steps, about twice the way along two sides.
        for (int steps = context->MostSteps(); steps > 0 && ExtendByStep(atStart, kNone); --steps) {
            if (context->IsNeedExiting()) return;
        }
    }
}

// Walks one module outwards and tells whether to go on. With `other` given, the walk aims at that
// group and ends when it is merged or its facing end is passed; otherwise it ends only at the
// border, at a blocker or where no orientation is known.
bool GroupedLine::ExtendByStep(bool atStart, int other) {
    const OVPoint_<int> from = OuterPoint(atStart);
    const int sign = atStart ? -1 : 1;
    OVPoint_<int> limit;
    if (other != kNone) limit = context->groups[other].EndPoint(!atStart);
    const int orientation = context->GetOrientationAt(from, direction);
    if (orientation == kUnknown) return false;
    // The field's directions run towards larger coordinates, so the start has to walk against
    // them.
    const int heading = atStart ? (orientation + 180) % 360 : orientation;
    const OVPoint_<int> place =
        OV_LineSegmentEnhanced(from, heading, std::max(context->roundedModuleSize, 1)).GetEndPoint();
    if (!context->IsInImage(place)) {
        EndAtBorder(atStart, from, place);
        return false;
    }

    int found = kNone;
    const NextGroup next = FindNextGroup(place, atStart, other, found);
    // Added only now, since FindNextGroup counts the traced points and measures from the outer
    // one. The place is kept even if the way turns out to be blocked there.
    TracedPoints(atStart).push_back(place);
    if (next == NextGroup::kBlocked) return false;
    // Something may be found without a group to merge, when the best is a loose line or scored 0;
    // the walk then simply goes on.
    if (next == NextGroup::kFound && found != kNone) {
        const int farEnd = context->groups[found].EndPoint(atStart)[direction];
        // A group reaching past the one aimed at would overlap it. The sign turns the comparison
        // for the start: a far end at 30 against a limit of 50 gives -30 > -50, which is too far.
        if (other != kNone && other != found && sign * farEnd > sign * limit[direction]) return false;
        MergeGroup(found, atStart);
        if (found == other) return false;
    }
    // Towards a limit of 200, a place at 195 goes on and one at 205 stops.
    return other == kNone || sign * place[direction] <= sign * limit[direction];
}

// Only lines that leave the image at the border they run to get a point there.
void GroupedLine::EndAtBorder(bool atStart, const OVPoint_<int>& from, const OVPoint_<int>& outside) {
    const int border = atStart ? 0 : context->Size(direction) - 1;
    // A start already at the border needs no second point there, and a line that left by a side
    // border doesn't end at this one.
    if (from[direction] == border || (atStart ? outside[direction] >= 0 : outside[direction] <= border)) return;
    // In an image 200 wide, a step from (195, 40) to (205, 42) crosses the border column 199 at
    // 40.8, and the point becomes (199, 40).
    const int cross = MathUtils::truncate(CrossCoordinateAt({from, outside}, direction, border));
    TracedPoints(atStart).push_back(direction == 0 ? OVPoint_<int>(border, cross) : OVPoint_<int>(cross, border));
}

GroupedLine::NextGroup GroupedLine::FindNextGroup(const OVPoint_<int>& place, bool atStart, int other, int& found) {
    const float moduleSize = context->moduleSize;
    const int halfAlong = MathUtils::round(2 * moduleSize / 3), halfAcross = MathUtils::round(0.5f * moduleSize);
    const OV_Quad window =
        direction == 0 ? BoxAround(place, halfAlong, halfAcross) : BoxAround(place, halfAcross, halfAlong);
    // Where the field knows nothing this stays -1, no line passes the turn test, and only the
    // group aimed at can still be found. The field itself exists, as ExtendByStep has already got
    // a direction from it.
    int tolerance = -1;
    const int orientation = context->orientationField->GetOrientationAt(place, direction, tolerance);
    const OVPoint_<int> own = OuterPoint(atStart);
    const int tracedCount = int(TracedPoints(atStart).size()), band = MathUtils::truncate(0.5f * moduleSize);

    std::vector<ScoredLine> scored;
    std::vector<int> crossing;
    for (int line : context->FindLinesIn(window)) {
        const OV_ContourLine& segment = context->lines[line];
        const int group = context->GroupOf(line);
        if (segment.GetLineDirectionStatus() != direction) continue;
        if (group != kNone && context->groups[group].IsShortPiece()) continue;
        // Lines of other groups that pass beside the place, with half a module to spare at both
        // ends, stand in the way unless a continuation is found after all.
        if (group != id && segment.GetStartPoint()[direction] - band <= place[direction] &&
            place[direction] <= segment.GetEndPoint()[direction] + band &&
            std::abs(segment.CalcDistanceToPoint(place)) < 0.5f * moduleSize) {
            crossing.push_back(group);
        }
        const OVPoint_<int>& nearEnd = segment.GetVertex(atStart ? 1 : 0);
        if (group == id || IsOutside(window, nearEnd)) continue;
        if (group != kNone && context->groups[group].EndLine(!atStart) != line) continue;
        if (other != kNone && group == other) {
            // The highest score that the formula below can reach, so the search needn't go on.
            scored.push_back({line, 100});
            break;
        }
        const int turn = std::abs(AngleDifference(segment.CalcAngle(), orientation));
        if (turn > tolerance) continue;
        const float distance = float(place.DistanceTo(nearEnd));
        // The longer the traced way, the less a bridge may turn aside. At a tolerance of 7 it may
        // deviate by 19 degrees at first, by 9 after five points and by 5 from seven points on.
        int angleLimit = std::max(5, 2 * (13 - tracedCount) - tolerance);
        // Close by, a pixel more or less changes the angle greatly, so the limit is widened below
        // two sevenths of a module.
        if (3.5f * distance < moduleSize) angleLimit *= 3;
        const int bridgeAngle = BridgeBetween(own, nearEnd, atStart).CalcAngle();
        if (std::abs(AngleDifference(bridgeAngle, orientation)) > angleLimit) continue;
        const int nearness = std::max(0, 50 - MathUtils::round(50 * distance / moduleSize));
        const int size = group == kNone ? 0 : std::min<int>(5, int(context->groups[group].segments.size()));
        // Size and nearness give up to 50 each. Three lines half a module away get 30 + 25 = 55,
        // and 41 if they turn by more than 10 degrees.
        scored.push_back({line, MathUtils::truncate((10 * size + nearness) * (turn > 10 ? 0.75f : 1))});
    }
    if (!scored.empty()) {
        const auto best =
            std::max_element(scored.begin(), scored.end(), [](auto& a, auto& b) { return a.score < b.score; });
        if (best->score != 0) found = context->GroupOf(best->line);
        return NextGroup::kFound;
    }
    std::vector<int>& blockers = atStart ? startBlockers : endBlockers;
    // Entered per line, so a group can be listed repeatedly, and a loose line stands as kNone.
    blockers.insert(blockers.end(), crossing.begin(), crossing.end());
    return crossing.empty() ? NextGroup::kNothing : NextGroup::kBlocked;
}

}  // namespace orvane::lvx
