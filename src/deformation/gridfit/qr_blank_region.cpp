#include <algorithm>
#include <cmath>
#include <optional>

#include "deformation/gridfit/qr_grid.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"

// Something printed over the middle of a code leaves a blank part with straight sides.
namespace orvane::lvx {
namespace {

enum Side { kUpper, kLower, kLeft, kRight };
constexpr int kOutward[4] = {270, 90, 180, 0};  // degrees

int AxisOf(int side) { return side < kLeft ? 0 : 1; }
bool IsOnSmallerSide(int side) { return side == kUpper || side == kLeft; }

// The blank pixels of a segment whose middle is blank.
std::optional<int> CountBackground(const LineContext& context, const OV_LineSegmentEnhanced& segment) {
    constexpr double kMargin = 0.15;  // of the length, at either end
    const OVPoint_<int>&start = segment.GetStartPoint(), &end = segment.GetEndPoint();
    if (!context.IsInImage(start) || !context.IsInImage(end)) return std::nullopt;
    const int axis = segment.GetLineDirectionStatus();
    std::vector<OVPoint_<int>> pixels;
    segment.Pixelate(pixels);
    int count = 0, runStart = -1, runEnd = -1;
    bool isInRun = false;
    for (const OVPoint_<int>& p : pixels) {
        const bool isBlank = context.binaryImage->ptr(p.y)[p.x] == 0;
        if (isBlank) {
            ++count;
            if (!isInRun) runStart = p[axis];
            runEnd = p[axis];
        }
        isInRun = isBlank;
    }
    const double length = end[axis] - start[axis];
    const double first = start[axis] + kMargin * length, last = end[axis] - kMargin * length;
    if (count == 0 || runStart >= std::round(first) || runEnd <= std::round(last)) return std::nullopt;
    return count;
}

// Pushes four sides outward from the middle of the code until all are blank, and then as far as they stay so.
class BlankRegionSearch {
public:
    // How far the sides may go along x and y, and how far from the centre those along x and along y begin.
    BlankRegionSearch(const LineContext& context, const OVPoint_<int>& centre, const OVPoint_<int>& reach,
                      const OVPoint_<int>& startOffsets)
        : mContext(context), mCentre(centre), mReach(reach) {
        for (int i = 0; i < 4; ++i) mSides[i].offset = startOffsets[AxisOf(i)];
    }

    std::optional<OV_Quad> Run() {
        for (int rounds = 2 * (mReach.x + mReach.y) + 8; rounds > 0 && !mContext.IsNeedExiting(); --rounds) {
            if (!PlaceSides()) return std::nullopt;
            for (int i = 0; i < 4; ++i) {
                if (!mSides[i].isDone) Push(i);
            }
            if (mAreAllBlank) {
                mIsStuck |= std::none_of(mSides, mSides + 4, [](const MovingSide& side) { return side.isBlank; });
                if (HaveAll(&MovingSide::isDone)) return OV_Quad(mCorners);
            } else if (HaveAll(&MovingSide::isBlank)) {
                mAreAllBlank = true;
                continue;
            }
            for (int i = 0; i < 4; ++i) {
                if (mSides[i].offset > MostOffset(i)) return std::nullopt;
            }
        }
        return std::nullopt;
    }

private:
    struct MovingSide {
        int offset = 0;               // from the middle of the code
        int blankPixels = 0;          // on the last place that was blank
        bool isBlank = false;         // where it lies
        bool isDone = false;          // it lies on the region's border
        OVPoint_<int> anchor;         // where it passes the middle of the code
        OV_LineSegmentEnhanced line;  // from corner to corner
    };

    int MostOffset(int side) const { return mReach[1 - AxisOf(side)]; }

    bool HaveAll(bool MovingSide::*flag) const {
        return std::all_of(mSides, mSides + 4, [flag](const MovingSide& side) { return side.*flag; });
    }

    OVPoint_<int> MoveOutward(OVPoint_<int> place, int side, int distance) const {
        place[1 - AxisOf(side)] += IsOnSmallerSide(side) ? -distance : distance;
        return place;
    }

    // Along the lines of the code there; false when the sides enclose nothing.
    bool PlaceSides() {
        OV_LineSegmentEnhanced carriers[4];
        for (int i = 0; i < 4; ++i) {
            const int axis = AxisOf(i);
            mSides[i].anchor = MoveOutward(mCentre, i, mSides[i].offset);
            int tolerance = 0;
            const int angle =
                mContext.orientationField->GetOrientationOnSide(mSides[i].anchor, axis, tolerance, IsOnSmallerSide(i));
            carriers[i] = {mSides[i].anchor, angle, double(mReach[axis])};
        }
        if (!CalcLinesIntersection(carriers[kUpper], carriers[kLeft], mCorners[0]) ||
            !CalcLinesIntersection(carriers[kUpper], carriers[kRight], mCorners[1]) ||
            !CalcLinesIntersection(carriers[kLower], carriers[kRight], mCorners[2]) ||
            !CalcLinesIntersection(carriers[kLower], carriers[kLeft], mCorners[3])) {
            return false;
        }
        mSides[kUpper].line = {mCorners[0], mCorners[1]};
        mSides[kLower].line = {mCorners[3], mCorners[2]};
        mSides[kLeft].line = {mCorners[0], mCorners[3]};
        mSides[kRight].line = {mCorners[1], mCorners[2]};
        return true;
    }

    void Push(int i) {
        constexpr float kSearchStep = 0.25f, kGrowthStep = 0.5f;  // modules
        MovingSide& side = mSides[i];
        const std::optional<int> count = CountBackground(mContext, side.line);
        side.isBlank = count.has_value();
        if (count) side.blankPixels = *count;
        if (!mAreAllBlank) {
            const float step = std::max(kSearchStep * mContext.moduleSize, 1.0f);
            if (!count) side.offset = MathUtils::truncate(side.offset + step);
        } else if (count) {
            side.offset += std::max(MathUtils::truncate(kGrowthStep * mContext.moduleSize), 1);
        } else if (mIsStuck && !LeapOverLine(i)) {
            Settle(i);
        }
    }

    // Beyond a thin line the blank part may go on.
    bool LeapOverLine(int i) {
        constexpr float kStep = 0.25f;  // modules
        MovingSide& side = mSides[i];
        const int step = std::max(MathUtils::truncate(kStep * mContext.moduleSize), 1);
        const int room = MostOffset(i) - side.offset;
        for (int distance = step; distance < room; distance += step) {
            const OVPoint_<int> place = MoveOutward(side.anchor, i, distance);
            if (!mContext.IsInImage(place) || mContext.binaryImage->ptr(place.y)[place.x] != 0) continue;
            const std::optional<int> there = CountBackground(mContext, Moved(side.line, kOutward[i], distance));
            // Farther away it has to be as wide as on this side of the line.
            if (!there || (side.blankPixels > *there && distance > 2 * step)) continue;
            side.offset += distance;
            side.isBlank = true;
            return true;
        }
        return false;
    }

    // The border lies here, unless the side hasn't quite reached it.
    void Settle(int i) {
        constexpr int kSlack = 2;  // pixels
        MovingSide& side = mSides[i];
        if (CountBackground(mContext, Moved(side.line, (kOutward[i] + 180) % 360, kSlack))) {
            side.offset += kSlack;
        } else {
            side.isDone = true;
        }
    }

    static OV_LineSegmentEnhanced Moved(OV_LineSegmentEnhanced line, int angle, int distance) {
        line.TranslateBasedOnAngle(angle, distance);
        return line;
    }

    const LineContext& mContext;
    const OVPoint_<int> mCentre, mReach;
    MovingSide mSides[4];
    OVQuadPoints mCorners;
    bool mAreAllBlank = false;
    bool mIsStuck = false;  // no side can simply go on
};

}  // namespace

void ResistDeformationQRCode::FindCentralRegion() {
    constexpr float kReach = 0.2f, kStart = 0.05f;  // of the code's size, from its middle
    constexpr float kFieldMargin = 2;               // modules
    const OVQuadPoints& corners = mWorkingCorners;
    const OVPoint_<int> centre = OV_Quad(corners).GetCentralPoint();
    const float width = float(std::max(corners[1].x - corners[0].x, corners[2].x - corners[3].x)),
                height = float(std::max(corners[2].y - corners[1].y, corners[3].y - corners[0].y));
    const auto shareOfSize = [&](float share) {
        return OVPoint_<int>(MathUtils::round(share * width), MathUtils::round(share * height));
    };
    const OVPoint_<int> reach = shareOfSize(kReach);
    const int margin = MathUtils::round(kFieldMargin * mContext.moduleSize);
    mContext.orientationField = &mOrientationField;
    mOrientationField.RefreshInsideQuad(BoxAround(centre, reach.x + margin, reach.y + margin));

    const std::optional<OV_Quad> region = BlankRegionSearch(mContext, centre, reach, shareOfSize(kStart)).Run();
    if (!region) return;
    mHasCentralRegion = true;
    mCentralRegion = *region;
    for (int line : mContext.FindLinesIn(mCentralRegion)) {
        const OV_ContourLine& segment = mContext.lines[line];
        if (mCentralRegion.CalcPointPositionRelation(segment.GetStartPoint()) != QPR_OUTSIDE &&
            mCentralRegion.CalcPointPositionRelation(segment.GetEndPoint()) != QPR_OUTSIDE) {
            mContext.lineInfos[line].eligible = false;
        }
    }
}

}  // namespace orvane::lvx
