/*
 * Starts from one bar edge, or from a group of edges, and gathers similar, nearly parallel lines
 * outwards until the group stops growing at its ends. The group, ordered by signed offset from the
 * seed, is what the steps share: growth fills it, a cut at wide gaps trims it, pairing follows,
 * and the flagged lines give the rectangle that is verified as a zone. During growth the status
 * table marks the lines already taken; their old values come back before the later steps run.
 */
#include "localization/locators/lines/postal_line_locator.h"

#include <algorithm>
#include <cmath>

#include "localization/locators/patterns/postal_verification.h"
#include "localization/locators/patterns/quad_cells.h"
#include "localization/shapes/bar_line_geometry.h"
#include "platform/base/mathutils.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

// Angles run round the full circle, so two that point almost the same way may differ by nearly
// 360: 350 and 10 differ by 340 and count as alike, 10 and 190 differ by 180 and do not.
bool LooksAlong(int a, int b) {
    const int difference = std::abs(a - b);
    return difference < 91 || difference > 270;
}

// Locate compares this with lines, BuildPostalAreaFromLines with end points. At two points per
// line, 15 means at least eight lines there and 5 at least three.
size_t FewestLines(const OVContourImg& contours) { return AllowsFewBars(contours) ? 5 : 15; }

// Ends the sorted group at the nearest wide gap on either side of the seed, as a neighbouring code may lie behind it.
void KeepCodeOfSeed(std::vector<GroupMember>& group, int seed, float barLength) {
    // Relies on ascending offsets. With bars of 20 pixels, a seed at 0 and lines at 12 and 60, the
    // last one goes, as its gap of 48 is above 40.
    const auto isWide = [barLength](const GroupMember& a, const GroupMember& b) {
        return b.offset - a.offset > 2 * barLength;
    };
    const auto at = std::find_if(group.begin(), group.end(), [seed](const GroupMember& m) { return m.index == seed; });
    if (at == group.end()) return;
    const auto after = std::adjacent_find(at, group.end(), isWide);
    if (after != group.end()) group.erase(after + 1, group.end());
    const auto isWideBefore = [isWide](const GroupMember& b, const GroupMember& a) { return isWide(a, b); };
    // The reverse iterator made from at + 1 refers to the seed itself, so the gap right before the
    // seed is examined too.
    const auto before = std::adjacent_find(std::make_reverse_iterator(at + 1), group.rend(), isWideBefore);
    // base() lies one past the member that the reverse iterator refers to. One step back gives the
    // near member of the wide pair, which is kept.
    if (before != group.rend()) group.erase(group.begin(), before.base() - 1);
}

}  // namespace

// Where the next bar edges are sought: along the first vertex of an end line (1), its second (2) or its middle (0).
struct LVXPostalCodeLineLocator::Band {
    int code;
    int angle;  // of the end line
    OVQuadPoints quad;
    QuadCells covered;
    // Cells in a row without a line after which a walk ends.
    int gapLimit;
};

// Extends the caller's group in place. A line it adds is marked as taken at once, so a line met
// again in another cell or band does not join twice.
class LVXPostalCodeLineLocator::Growth {
public:
    // Searches two levels finer than the one the seed was found on, but not below level 0.
    Growth(const LVXPostalCodeLineLocator& locator, std::vector<GroupMember>& group, int seed, int level,
           bool isFromGroup)
        : mLocator(locator),
          mGroup(group),
          mSeed{seed, 0, true, false, -1},
          mLevel(std::max(level - 2, 0)),
          mExponent(locator.mLineIndex->GetBlockExponent() + mLevel),
          mIsFromGroup(isFromGroup),
          mPoll(*locator.contourImage) {}

    // False when the time is up. The lines get their status back.
    bool Run() {
        if (mGroup.empty()) mGroup.push_back(mSeed);
        // Has to precede the loop, which clears the flags and widths that the radius is computed
        // from.
        mRadius = FindRadius();
        for (GroupMember& member : mGroup) {
            member.flag = false;
            member.value = -1;
            Take(member.index);
        }
        const bool isComplete = GrowFromEnds();
        // Runs after a time-out as well. Both vectors are filled in step, so equal positions
        // belong to the same line.
        for (size_t i = 0; i < mTaken.size(); ++i) mLocator.StatusOf(mTaken[i]) = mSavedStatus[i];
        return isComplete;
    }

private:
    void Take(int line) {
        mTaken.push_back(line);
        mSavedStatus.push_back(mLocator.StatusOf(line));
        mLocator.StatusOf(line) = LS_TAKEN;
    }

    // Cells that may hold no bar before the search ends, by the mean width of the bars.
    int FindRadius() const {
        constexpr int kLeastRadius = 6;
        constexpr float kBarsOfReach = 6.5f;
        float sum = 0;
        int count = 0;
        for (const GroupMember& member : mGroup) {
            if (!member.flag) continue;
            sum += member.value;
            ++count;
        }
        if (count == 0) return kLeastRadius;
        int slant = mLocator.Line(mSeed.index).GetAngle(90);
        if (slant > 45) slant = 90 - slant;
        // The slant, folded to 0..45, stretches the reach up to twice. A mean width of 4 pixels
        // gives 26 pixels for an upright code and 52 at 45 degrees; with cells of 4 pixels that is
        // 6 and 13 cells.
        const float reach = sum / static_cast<float>(count) * kBarsOfReach * (static_cast<float>(slant) / 45 + 1);
        return std::max(MathUtils::round(reach) >> mExponent, kLeastRadius);
    }

    bool GrowFromEnds() {
        int first = mIsFromGroup ? mGroup.front().index : mSeed.index;
        int last = mIsFromGroup ? mGroup.back().index : mSeed.index;
        for (bool isFirstPass = true;; isFirstPass = false) {
            SortByKeyAscending(mGroup.begin(), mGroup.end());
            // Copies, because the searches append to mGroup and may move its storage while an end
            // is still in use.
            const GroupMember front = mGroup.front(), back = mGroup.back();
            if (!isFirstPass && front.index == first && back.index == last) return true;
            const bool startsAtSeed = isFirstPass && !mIsFromGroup;
            // The first pass starts from both ends of a given group, or once from the seed, which
            // is searched both ways. Later passes take only an end that has moved.
            const bool searchesFront = isFirstPass || front.index != first;
            const bool searchesBack = isFirstPass ? mIsFromGroup && front.index != back.index : back.index != last;
            first = front.index;
            last = back.index;
            const size_t count = mGroup.size();
            if (searchesFront && !SearchFrom(startsAtSeed ? mSeed : front)) return false;
            if (searchesBack && !SearchFrom(back)) return false;
            if (mGroup.size() == count) return true;
        }
    }

    bool SearchFrom(const GroupMember& end) {
        // Bars of different heights may share only their top, foot or middle with the end line, so
        // each of these is searched.
        for (const int code : {1, 0, 2}) {
            if (!CollectBandLines(MakeBand(end, code), end)) return false;
        }
        return true;
    }

    // A strip across the bars, twice and a half as high as the tolerance.
    Band MakeBand(const GroupMember& end, int code) const {
        constexpr float kReach = 16;
        const OV_ContourLine& line = mLocator.Line(end.index);
        const float length = line.GetRealLength();
        const int tolerance = static_cast<int>(length * 0.2f + 0.5f), along = line.GetAngle(360);
        OVQuadPoints around;
        BuildRectAroundSegment(line, around, kReach * length);
        OV_LineSegmentEnhanced upper(around[0], around[1]), lower(around[2], around[3]);
        upper.MakeLineInBounds(mLocator.mWidth, mLocator.mHeight);
        lower.MakeLineInBounds(mLocator.mWidth, mLocator.mHeight);
        const auto middle = [](const OVPoint_<int>& a, const OVPoint_<int>& b) {
            return OVPoint_<int>((a.x + b.x) / 2, (a.y + b.y) / 2);
        };
        // The two sides run in opposite directions round the rectangle, so the start of one is
        // paired with the end of the other.
        OV_LineSegmentEnhanced centre =
            code == 1   ? upper
            : code == 2 ? lower
                        : OV_LineSegmentEnhanced(middle(upper.GetStartPoint(), lower.GetEndPoint()),
                                                 middle(upper.GetEndPoint(), lower.GetStartPoint()));
        Band band{code, along, {}, {}, 0};
        centre.TranslateBasedOnAngle(along, static_cast<int>(1.5 * tolerance));
        band.quad[0] = centre.GetStartPoint();
        band.quad[1] = centre.GetEndPoint();
        // For a line of 20 pixels the tolerance is 4: the centre moves 6 along the line and then
        // 10 back, so the band spans from 6 on one side to 4 on the other.
        centre.TranslateBasedOnAngle(along, static_cast<int>(-2.5 * tolerance));
        band.quad[2] = centre.GetEndPoint();
        band.quad[3] = centre.GetStartPoint();
        band.covered = CollectQuadCellsByDistance(mLocator.mWidth, mLocator.mHeight, line, band.quad, mExponent, true);
        band.gapLimit = std::max(band.covered.result, 1) * mRadius;
        return band;
    }

    // Walks the cells of the band away from the end line, on the side where the code may go on.
    bool CollectBandLines(const Band& band, const GroupMember& end) {
        const std::vector<CellDistance>& cells = band.covered.cells;
        const int count = static_cast<int>(cells.size());
        if (count == 0) return true;
        int start = 0;
        while (start + 1 < count && cells[start].distance < 0) ++start;
        // The seed lies at offset 0 and the code may go on at either side of it, so both steps
        // run.
        const bool isSeed = std::fabs(end.offset) <= 0.001f, goesBack = end.offset < 0 && end.sameDirection;
        for (const int step : {-1, 1}) {
            if (!band.covered.isDegenerate && !isSeed && (step < 0) != goesBack) continue;
            int gap = 0;
            for (int i = step < 0 ? start - 1 : start; i >= 0 && i < count && gap < band.gapLimit; i += step) {
                bool isTimeUp = false;
                const bool hasLine = SearchCell(cells[i].cell, band, end, isTimeUp);
                if (isTimeUp) return false;
                // A line already taken resets the gap too, so the walk can pass known bars to
                // reach new ones.
                gap = hasLine ? 0 : gap + 1;
            }
        }
        return true;
    }

    bool SearchCell(const OVPoint_<int>& cell, const Band& band, const GroupMember& end, bool& isTimeUp) {
        bool hasLine = false;
        for (const OVSpatialIndexOfLines::Entry& entry : mLocator.mLineIndex->GetCell(mLevel, cell.y, cell.x)) {
            if (entry.code == 0) continue;
            if (mPoll.IsTimeUp()) {
                isTimeUp = true;
                return hasLine;
            }
            // The compound assignment evaluates its right side each time, so the remaining entries
            // are tried even after a line was found.
            hasLine |= mLocator.StatusOf(entry.line) == LS_TAKEN || TakeWhenAlike(entry.line, band, end);
        }
        return hasLine;
    }

    bool TakeWhenAlike(int index, const Band& band, const GroupMember& end) {
        constexpr int kLeftSide = 3, kRightSide = 1;
        const OV_ContourLine &line = mLocator.Line(index), &endLine = mLocator.Line(end.index);
        const float length = line.GetRealLength(), endLength = endLine.GetRealLength();
        if (length <= 0.2f * endLength || length >= 5 * endLength) return false;
        // Taken modulo 180, since opposite edges of a bar may run in opposite directions. 178 and
        // 3 differ by 175 and pass as nearly parallel.
        const int angle = line.GetAngle(360), turn = std::abs(angle % 180 - band.angle % 180);
        if (turn >= 13 && turn <= 167) return false;
        const bool looksAlong = LooksAlong(angle, band.angle);
        int side = 0;
        OVPoint_<int> anchor = line.GetMidPoint();
        if (band.code != 0) {
            if (IsPointInQuad(line.GetVertex(0), band.quad)) {
                side = 1;
                anchor = line.GetVertex(0);
            } else if (IsPointInQuad(line.GetVertex(1), band.quad)) {
                side = 2;
                anchor = line.GetVertex(1);
            }
            if ((side == band.code) != looksAlong) return false;
        }
        if (side == 0 && !IsPointInQuad(anchor, band.quad)) return false;
        float distance = std::fabs(endLine.CalcDistanceToPoint(anchor));
        if (endLine.CalcPointPositionStatus(anchor, 1) == (end.sameDirection ? kLeftSide : kRightSide)) {
            distance = -distance;
        }
        // The direction is kept relative to the seed: a line opposed to an end that is itself
        // opposed to the seed points as the seed does.
        mGroup.push_back({index, end.offset + distance, looksAlong == end.sameDirection, false, -1});
        Take(index);
        return true;
    }

    const LVXPostalCodeLineLocator& mLocator;
    std::vector<GroupMember>& mGroup;
    const GroupMember mSeed;
    // mLevel must stay declared before mExponent, whose initialiser reads it.
    const int mLevel, mExponent;
    const bool mIsFromGroup;
    TimePoll mPoll;
    int mRadius = 0;
    std::vector<int> mTaken;
    std::vector<uint8_t> mSavedStatus;  // of the taken lines
};

bool LVXPostalCodeLineLocator::Locate(std::vector<OVRef<LVX_CodeArea>>& areas, std::vector<GroupMember>& group,
                                      int seed, int level, bool isFromGroup) {
    constexpr float kLeastSeed = 12;
    constexpr size_t kMostLines = 160;
    const float length = Line(seed).GetRealLength();
    if (!mLineIndex || (!isFromGroup && length < kLeastSeed)) return false;
    if (!Growth(*this, group, seed, level, isFromGroup).Run()) return false;
    // Growth leaves the group sorted, as the cut needs. Cutting before the count keeps lines of a
    // neighbouring code from helping to reach the minimum.
    KeepCodeOfSeed(group, seed, length);
    if (group.size() < FewestLines(*contourImage)) return false;
    SortByKeyAscending(group.begin(), group.end());
    PairBarEdges(*contourImage, *lineSet, group);
    auto area = MakeOVRefOfObject<LVX_CodeArea>(mWidth, mHeight);
    if (!BuildPostalAreaFromLines(*area, group)) return false;
    if (!MarkLinesInQuad(area->GetVertices(), LS_IN_BARS, false) || group.size() > kMostLines) return false;
    area->linearClassificationState = LCS_MAY_BE_MATRIX_CODE;
    area->localizationMode = LM_LINES;
    area->formats.groups = BFG_POSTAL;
    areas.push_back(area);
    return true;
}

bool LVXPostalCodeLineLocator::BuildPostalAreaFromLines(LVX_CodeArea& area,
                                                        const std::vector<GroupMember>& group) const {
    constexpr size_t kManyPoints = 60;
    std::vector<OVPoint_<int>> points;
    int64_t angles = 0;
    for (const GroupMember& member : group) {
        if (!member.flag) continue;
        points.push_back(Line(member.index).GetStartPoint());
        points.push_back(Line(member.index).GetEndPoint());
        angles += Line(member.index).GetAngle(360) % 180;
    }
    if (points.size() < FewestLines(*contourImage)) return false;
    // Two points per line; the check above also rules out a division by zero.
    const int barAngle = static_cast<int>(angles / static_cast<int64_t>(points.size() / 2));
    const int codeAngle = barAngle < 90 ? barAngle + 90 : barAngle - 90;
    const OVRotatedRect rect = CalcMinAreaRectOfPoints(points);
    if (rect.width <= 1 || rect.height <= 1) return false;
    OVQuadPoints vertices;
    GetRotatedRectVertices(rect, vertices);
    area.SetVertices(vertices);
    // A code of few bars may be higher than long, so up to 60 points, or 30 lines, the longer edge
    // is not taken for the direction of the code.
    const bool mayBeHigh = AllowsFewBars(*contourImage) && points.size() <= kManyPoints;
    if (!mayBeHigh && area.GetEdges()[1].GetRealLength() > area.GetEdges()[0].GetRealLength()) area.ReorderVertices(1);
    // A first edge roughly at right angles to the code runs along the bars, so the vertices are
    // turned by one. Upright bars at 90 give a code angle of 0: an orientation of 90 is corrected,
    // one of 2 or 178 is kept.
    const int difference = std::abs(area.GetOrientationAngle(360) % 180 - codeAngle);
    if (difference >= 81 && difference <= 99) {
        area.angle = codeAngle;
        area.ReorderVertices(1);
    } else {
        area.angle = area.GetOrientationAngle(360);
    }
    return VerifyAndRefinePostalCodeArea(*contourImage, area);
}

}  // namespace orvane::lvx
