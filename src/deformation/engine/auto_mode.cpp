/*
 * Decides from the directions of contour lines whether a code is too distorted to be followed by
 * lines. The quad of the working corners is cut into a grid of blocks about seven modules wide,
 * and the lines found in a block give their angles to two groups by direction status. The larger
 * variance of the two groups stands for the block and is held against two thresholds. The answer
 * rests on how many blocks exceed them, so one bad spot in a large code doesn't tip it.
 */
#include <algorithm>
#include <array>
#include <vector>

#include "deformation/engine/line_engine.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

constexpr int kBlockModules = 7;

// Divides by the number of values, so a single value gives 0 just as an empty list does. 10 and 30
// have the mean 20 and the variance 100.
float VarianceOf(const std::vector<int>& values) {
    if (values.empty()) return 0;
    int sum = 0;
    for (int value : values) sum += value;
    const float mean = float(sum) / values.size();
    float squares = 0;
    for (int value : values) squares += (value - mean) * (value - mean);
    return squares / values.size();
}

// At least 1, because the caller divides by the result. 210 pixels at a module size of 10 make 3
// blocks.
int BlocksBetween(const OVPoint_<int>& a, const OVPoint_<int>& b, float moduleSize) {
    return std::max(MathUtils::round(float(a.DistanceTo(b)) / moduleSize / kBlockModules), 1);
}

}  // namespace

// Whether the directions of the lines scatter too much within the blocks of the code for lines to be followed.
bool ResistDeformationByLines::AssessAutoMode() const {
    constexpr int kFewBlocks = 20;
    constexpr float kLargeVariance = 150, kNotableVariance = 75, kShortestModules = 0.6f;
    const int right = mContext.Width() - 1, bottom = mContext.Height() - 1;
    const OVQuadPoints imageCorners{OVPoint_<int>(0, 0), {right, 0}, {right, bottom}, {0, bottom}};
    OVQuadPoints corners = mWorkingCorners;
    for (size_t i = 0; i < 4; ++i) {
        // The image corner of the same index takes its place, which keeps the clockwise order.
        if (!mContext.IsInImage(corners[i])) corners[i] = imageCorners[i];
    }
    const int columns = BlocksBetween(corners[0], corners[1], mContext.moduleSize),
              rows = BlocksBetween(corners[1], corners[2], mContext.moduleSize), blocks = columns * rows;
    const OV_Quad zone(corners);
    const auto cornerAt = [&](int column, int row) {
        return zone.CalcPointFromRelativeCoord(double(column) / columns, double(row) / rows);
    };

    int largeCount = 0, notableCount = 0;
    for (int row = 0; row < rows; ++row) {
        for (int column = 0; column < columns; ++column) {
            const OV_Quad block(cornerAt(column, row), cornerAt(column + 1, row), cornerAt(column + 1, row + 1),
                                cornerAt(column, row + 1));
            std::array<std::vector<int>, 2> angles;
            for (int index : mContext.FindLinesIn(block, true)) {
                const OV_ContourLine& line = mContext.lines[index];
                if (blocks < kFewBlocks && line.GetRealLength() < kShortestModules * mContext.moduleSize) continue;
                const int direction = line.GetLineDirectionStatus(), angle = line.CalcAngle() % 360;
                // Brings angles on both sides of 0 together: 350 becomes -10, which with 10 gives
                // a variance of 100 instead of 28900.
                angles[direction].push_back(direction == 0 && angle > 180 ? angle - 360 : angle);
            }
            const float variance = std::max(VarianceOf(angles[0]), VarianceOf(angles[1]));
            largeCount += variance > kLargeVariance;
            notableCount += variance > kNotableVariance;
        }
    }
    // Integer division sets the limits: of 9 blocks, 4 must scatter largely or 7 notably, while a
    // single block decides alone.
    return largeCount > blocks / 3 || notableCount > 2 * blocks / 3;
}

}  // namespace orvane::lvx
