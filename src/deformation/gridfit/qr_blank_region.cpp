#include <algorithm>
#include <cmath>

#include "deformation/gridfit/qr_grid.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

enum Side { kUpper, kLower, kLeft, kRight };
constexpr int kOutward[4] = {270, 90, 180, 0};  // degrees

// One side of the region on its way outward from the middle of the code.
struct MovingSide {
    int offset = 0;
    int background = 0;  // pixels on the last place that was blank
    bool isFound = false, isDone = false;
    OV_LineSegmentEnhanced line;
};

}  // namespace

// The blank pixels of a segment whose middle is blank.
std::optional<int> ResistDeformationQRCode::CountBackground(const OV_LineSegmentEnhanced& segment) const {
    constexpr double kMargin = 0.15;
    const OVPoint_<int>&start = segment.GetStartPoint(), &end = segment.GetEndPoint();
    if (!mContext.IsInImage(start) || !mContext.IsInImage(end)) return std::nullopt;
    const int axis = segment.GetLineDirectionStatus();
    std::vector<OVPoint_<int>> pixels;
    segment.Pixelate(pixels);
    int count = 0, runStart = -1, runEnd = -1;
    bool isInRun = false;
    for (const OVPoint_<int>& p : pixels) {
        const bool isBlank = mContext.binaryImage->ptr(p.y)[p.x] == 0;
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

// Something printed over the middle of a code leaves a blank part with straight sides. They are pushed outward until
// all are blank, and then as far as they stay so.
void ResistDeformationQRCode::FindCentralRegion() {
    const OVQuadPoints& corners = mWorkingCorners;
    const OVPoint_<int> centre = OV_Quad(corners).GetCentralPoint();
    const int width = std::max(corners[1].x - corners[0].x, corners[2].x - corners[3].x),
              height = std::max(corners[2].y - corners[1].y, corners[3].y - corners[0].y);
    const int reach[2] = {MathUtils::round(0.2f * float(width)), MathUtils::round(0.2f * float(height))};
    const float moduleSize = mContext.moduleSize;
    const int margin = MathUtils::round(2 * moduleSize);
    mContext.orientationField = &mOrientationField;
    mOrientationField.RefreshInsideQuad(BoxAround(centre, reach[0] + margin, reach[1] + margin));

    MovingSide sides[4];
    for (int i = 0; i < 4; ++i) sides[i].offset = MathUtils::round(0.05f * float(i < kLeft ? width : height));
    const auto mostOffset = [&](int side) { return side < kLeft ? reach[1] : reach[0]; };
    bool isStuck = false, isBlank = false;
    for (int rounds = 2 * (reach[0] + reach[1]) + 8; rounds > 0 && !mContext.IsNeedExiting(); --rounds) {
        OV_LineSegmentEnhanced carriers[4];
        OVPoint_<int> anchors[4];
        for (int i = 0; i < 4; ++i) {
            const int axis = i < kLeft ? 0 : 1;
            const bool isSmaller = i == kUpper || i == kLeft;
            anchors[i] = centre;
            anchors[i][1 - axis] += isSmaller ? -sides[i].offset : sides[i].offset;
            int tolerance = 0;
            const int angle = mOrientationField.GetOrientationOnSide(anchors[i], axis, tolerance, isSmaller);
            carriers[i] = {anchors[i], angle, double(reach[axis])};
        }
        OVQuadPoints region;
        if (!CalcLinesIntersection(carriers[kUpper], carriers[kLeft], region[0]) ||
            !CalcLinesIntersection(carriers[kUpper], carriers[kRight], region[1]) ||
            !CalcLinesIntersection(carriers[kLower], carriers[kRight], region[2]) ||
            !CalcLinesIntersection(carriers[kLower], carriers[kLeft], region[3])) {
            return;
        }
        sides[kUpper].line = {region[0], region[1]};
        sides[kLower].line = {region[3], region[2]};
        sides[kLeft].line = {region[0], region[3]};
        sides[kRight].line = {region[1], region[2]};

        for (int i = 0; i < 4; ++i) {
            MovingSide& side = sides[i];
            if (side.isDone) continue;
            const std::optional<int> count = CountBackground(side.line);
            side.isFound = count.has_value();
            if (count) side.background = *count;
            if (!isBlank) {
                if (!count) side.offset = MathUtils::truncate(side.offset + std::max(0.25f * moduleSize, 1.0f));
                continue;
            }
            if (count) {
                side.offset += std::max(MathUtils::truncate(0.5f * moduleSize), 1);
                continue;
            }
            if (!isStuck) continue;
            // Beyond a thin line the blank part may go on.
            const int step = std::max(MathUtils::truncate(0.25f * moduleSize), 1);
            for (int k = step; k < mostOffset(i) - side.offset && !side.isFound; k += step) {
                const int axis = i < kLeft ? 0 : 1;
                OVPoint_<int> place = anchors[i];
                place[1 - axis] += i == kUpper || i == kLeft ? -k : k;
                if (!mContext.IsInImage(place) || mContext.binaryImage->ptr(place.y)[place.x] != 0) continue;
                OV_LineSegmentEnhanced moved = side.line;
                moved.TranslateBasedOnAngle(kOutward[i], k);
                const std::optional<int> there = CountBackground(moved);
                if (!there || (side.background > *there && k > 2 * step)) continue;
                side.offset += k;
                side.isFound = true;
            }
            if (side.isFound) continue;
            OV_LineSegmentEnhanced inner = side.line;
            inner.TranslateBasedOnAngle((kOutward[i] + 180) % 360, 2);
            if (CountBackground(inner)) {
                side.offset += 2;
            } else {
                side.isDone = true;
            }
        }
        const auto all = [&sides](bool MovingSide::*flag) {
            return std::all_of(sides, sides + 4, [flag](const MovingSide& side) { return side.*flag; });
        };
        if (isBlank) {
            isStuck |= std::none_of(sides, sides + 4, [](const MovingSide& side) { return side.isFound; });
            if (all(&MovingSide::isDone)) {
                mHasCentralRegion = true;
                mCentralRegion = OV_Quad(region);
                break;
            }
        } else if (all(&MovingSide::isFound)) {
            isBlank = true;
            continue;
        }
        for (int i = 0; i < 4; ++i) {
            if (sides[i].offset > mostOffset(i)) return;
        }
    }
    if (!mHasCentralRegion) return;
    for (int line : mContext.FindLinesIn(mCentralRegion)) {
        const OV_ContourLine& segment = mContext.lines[line];
        if (mCentralRegion.CalcPointPositionRelation(segment.GetStartPoint()) != QPR_OUTSIDE &&
            mCentralRegion.CalcPointPositionRelation(segment.GetEndPoint()) != QPR_OUTSIDE) {
            mContext.lineInfos[line].eligible = false;
        }
    }
}

}  // namespace orvane::lvx
