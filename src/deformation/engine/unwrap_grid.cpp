/*
 * Lays a grid over a bent code and weighs its columns by the length along the curved top and
 * bottom. The corners come first, since ComputeCornersFromSides sets what BuildUnwrapGrid reads
 * for the size and the horizontal range. That range is cut into columns once, and AppendRow uses
 * the same cuts for each row, adding to gridPoints and arcWeights in step. Neither list is
 * cleared, so a grid is built once per object.
 */
#include "deformation/engine/unwrap_grid.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

constexpr int kStrips = 10;  // columns and rows of cells, about

// Where a curve turns back: the place at which it sticks out farthest.
double VertexOf(const SideModel& side) {
    const auto& c = side.coefficients;
    if (side.type == SideModel::kArc) return c[0];
    // The slope c1 + 2 c2 r is zero at the vertex: c1 = -4 and c2 = 0.02 give 100. Without a
    // square term there is no vertex, and 0 is answered.
    return c[2] == 0 ? 0 : -c[1] / (2 * c[2]);
}

// Its coordinate there, when that lies between the two ends.
std::optional<int> BulgeOf(const SideModel& side, double first, double last) {
    const double vertex = VertexOf(side);
    if (!(first < vertex && vertex < last)) return std::nullopt;
    return MathUtils::round(SideModelAt(side, MathUtils::truncate(vertex)));
}

}  // namespace

bool UnwrapGrid::ComputeCornersFromSides(const OVQuadPoints& start) {
    for (int side = 0; side < 4; ++side) {
        const int last = (IsHorizontal(side) ? mWidth : mHeight) - 1;
        float cross = 0;
        // An arc covers one unbroken stretch, so points at both ends mean points at every pixel
        // between them.
        if (!EvaluateSideModel(mSides[size_t(side)].model, 0, cross) ||
            !EvaluateSideModel(mSides[size_t(side)].model, last, cross)) {
            return false;
        }
    }
    for (int corner = 0; corner < 4; ++corner) {
        if (!CrossSides(mSides, corner, start[size_t(corner)].x, {mWidth, mHeight}, corners[size_t(corner)]))
            return false;
    }
    return true;
}

void UnwrapGrid::SetHorizontalRange(int& first, int& last) const {
    int left = MathUtils::truncate(std::min(corners[0].x, corners[3].x));
    int right = MathUtils::truncate(std::max(corners[1].x, corners[2].x));
    const auto leftBulge = BulgeOf(mSides[CSI_LEFT].model, corners[0].y, corners[3].y);
    const auto rightBulge = BulgeOf(mSides[CSI_RIGHT].model, corners[1].y, corners[2].y);
    // A bulge can only widen the range; a side that bends inwards is ignored by the min and max.
    if (leftBulge) left = std::min(left, *leftBulge);
    if (rightBulge) right = std::max(right, *rightBulge);
    first = std::max(MathUtils::truncate(float(left) - margin), 0);
    last = std::min(MathUtils::truncate(float(right) + margin), mWidth - 1);
}

// Cuts count from xOffset, while last is an image column. With xOffset 12 and a step of 30.5 the
// cuts after the first fall at columns 43 and 74 and are stored as 31 and 62.
std::vector<int> UnwrapGrid::CutColumns(int last, float columnStep) const {
    constexpr int kNarrowestStrip = 10;
    std::vector<int> cuts{0};
    int previous = xOffset;
    for (int x = xOffset; x < last - 1; ++x) {
        if (!(float(x - previous) > columnStep)) continue;
        // The cuts made here are evenly spaced, so this is met at the first one or not at all.
        if (x - previous < kNarrowestStrip) {  // a small code is a single strip
            cuts.back() = x - xOffset;
            break;
        }
        cuts.push_back(x - xOffset);
        previous = x;
    }
    if (last - previous > kNarrowestStrip) cuts.push_back(last - xOffset);
    return cuts;
}

// `share`: how far down the row lies, 0 top to 1 bottom. Answers the row's length.
float UnwrapGrid::AppendRow(const std::vector<int>& cuts, float y, float share) {
    const size_t first = arcWeights.size();
    float sum = 0;
    OVPoint_<float> top, bottom;
    for (size_t i = 0; i < cuts.size(); ++i) {
        const int x = xOffset + cuts[i];
        const OVPoint_<float> previousTop = top, previousBottom = bottom;
        top = {float(x), SideModelAt(mSides[CSI_TOP].model, x)};
        bottom = {float(x), SideModelAt(mSides[CSI_BOTTOM].model, x)};
        const float length =
            i == 0 ? 0 : float((1 - share) * top.DistanceTo(previousTop) + share * bottom.DistanceTo(previousBottom));
        gridPoints.emplace_back(cuts[i], MathUtils::truncate(y));
        arcWeights.push_back(length);
        sum += length;
    }
    // Makes the weights of a row add up to 1. This needs two cuts at different columns, or the sum
    // would be 0.
    for (size_t i = first; i < arcWeights.size(); ++i) arcWeights[i] /= sum;
    ++rowCount;
    return sum;
}

bool UnwrapGrid::BuildUnwrapGrid() {
    constexpr int kSmallestSide = 20;
    const int width = MathUtils::truncate(std::max(corners[1].x - corners[0].x, corners[2].x - corners[3].x));
    const int height = MathUtils::truncate(std::max(corners[3].y - corners[0].y, corners[2].y - corners[1].y));
    if (width < kSmallestSide || height < kSmallestSide) return false;
    const float columnStep = float(width) / kStrips, rowStep = float(height) / kStrips;
    const int lastRow = std::min(MathUtils::truncate(2 * margin + float(height)), mHeight - 1);

    int last = 0;
    SetHorizontalRange(xOffset, last);
    const std::vector<int> cuts = CutColumns(last, columnStep);
    columnCount = int(cuts.size());
    if (columnCount < 2) return false;
    float topLength = 0;
    // One more row is added when the last lies 2 pixels or more above lastRow, and the min puts it
    // there. With height 100, margin 7 and a tall enough image, lastRow is 114 and the rows are
    // 0.5, 10.5 and so on to 110.5, then 114.
    for (float y = 0; y <= float(lastRow) || y - float(lastRow) <= rowStep - 2; y += rowStep) {
        const float row = std::min(y + 0.5f, float(lastRow));
        const float length = AppendRow(cuts, row, y == 0 ? 0 : row / float(lastRow));
        if (y == 0) topLength = length;
    }
    // A curve that runs off between two cuts would ask for an image of any width.
    if (!(topLength <= 4 * float(mWidth + mHeight))) return false;
    unwrappedWidth = MathUtils::truncate(topLength + 1);
    unwrappedHeight = lastRow;
    return true;
}

}  // namespace orvane::lvx
