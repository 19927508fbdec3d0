/*
 * Draws one cell of a target image by looking up, for a target pixel, its place in the source
 * through the inverted transform. CellWarp holds the inverse and fills one row at a time; the two
 * free functions choose the rows. One takes an upright rectangle and clips it to the target, the
 * other takes a quad, stretches it to the image borders where asked and fills it in runs of
 * pixels. Both must check IsRegular before they fill, since without an inverse there is nothing to
 * look up with.
 */
#include "deformation/engine/cell_warp.h"

#include <algorithm>

#include "platform/base/mathutils.h"
#include "platform/base/ovquad.h"

namespace orvane::lvx {
namespace {

// The cell with its outer sides on the image's borders; false when a side runs along a border that it should meet.
bool StretchToBorders(OVQuadPoints& cell, const CellBorders& borders, int width, int height) {
    // The sides are taken from this copy, since the loop moves corners that later sides would
    // start from.
    const OVQuadPoints inner = cell;
    const auto edge = [&](int index) { return OV_LineSegmentEnhanced(inner[index], inner[(index + 1) % 4]); };
    for (int i = 0; i < 4; ++i) {
        const bool isTop = i < 2, isLeft = i == 0 || i == 3;
        const bool reachesRow = isTop ? borders.top : borders.bottom;
        const bool reachesColumn = isLeft ? borders.left : borders.right;
        const int x = isLeft ? 0 : width - 1, y = isTop ? 0 : height - 1;
        bool exists = true;
        if (reachesRow && reachesColumn) {
            cell[i] = {x, y};
        } else if (reachesRow) {
            // The corner slides along the cell's own side until it meets the border row. A left
            // side through (20, 10) and (20, 30) puts the top corner at (20, 0).
            cell[i] = {MathUtils::truncate(edge(isLeft ? 3 : 1).CalcX(y, &exists)), y};
        } else if (reachesColumn) {
            cell[i] = {x, MathUtils::truncate(edge(isTop ? 0 : 2).CalcY(x, &exists))};
        }
        if (!exists) return false;
    }
    return true;
}

}  // namespace

CellWarp::CellWarp(const OVMatrix& source, OVMatrix& target, const OVMatrix& sourceToTarget)
    : mSource(source), mTarget(target) {
    // Going from target to source gives each target pixel at most one lookup, where the forward
    // direction could leave holes between drawn pixels.
    OVMatrix inverse(sourceToTarget);
    mIsRegular = inverse.Invert();
    if (mIsRegular) std::copy_n(inverse.GetMat(), mToSource.size(), mToSource.begin());
}

void CellWarp::FillRow(int y, int firstX, int endX) const {
    const std::array<double, 9>& h = mToSource;
    uint8_t* row = mTarget.ptr(y);
    for (int x = firstX; x < endX; ++x) {
        // The divisor depends on x and y in a perspective transform, so it is worked out anew for
        // each pixel.
        const double scale = 1 / (h[6] * x + h[7] * y + h[8]);
        const OVPoint_<int> from(MathUtils::truncate((h[0] * x + h[1] * y + h[2]) * scale),
                                 MathUtils::truncate((h[3] * x + h[4] * y + h[5]) * scale));
        if (mSource.isValidPoint(from)) row[x] = mSource.ptr(from.y)[from.x];
    }
}

bool WarpCellByPerspective(const OVMatrix& source, OVMatrix& target, const OVMatrix& sourceToTarget, int x0, int y0,
                           int x1, int y1) {
    const CellWarp warp(source, target, sourceToTarget);
    if (!warp.IsRegular()) return false;
    // FillRow checks neither its row nor its columns against the target, so both ranges are
    // clipped here.
    for (int y = std::max(y0, 0); y < std::min(y1, target.GetRows()); ++y) {
        warp.FillRow(y, std::max(x0, 0), std::min(x1, target.GetCols()));
    }
    return true;
}

bool WarpQuadCellByPerspective(const OVMatrix& source, OVMatrix& target, const OVMatrix& sourceToTarget,
                               const OVQuadPoints& cell, const CellBorders& borders) {
    const CellWarp warp(source, target, sourceToTarget);
    if (!warp.IsRegular()) return false;
    OVQuadPoints stretched = cell;
    // Nothing is drawn, yet the result is true: false is kept for a transform without an inverse.
    if (!StretchToBorders(stretched, borders, target.GetCols(), target.GetRows())) return true;
    std::vector<OVPoint_<int>> pixels;
    OV_Quad(stretched).GetAllPixels(pixels, PIXELATE_COVERED, 0, target.GetCols(), target.GetRows());
    // Joins neighbours in the list that share a row into one run, which needs the pixels ordered
    // by row and then by x. Pixels 3, 4 and 5 of row 8 become FillRow(8, 3, 6).
    for (size_t first = 0, end = 0; first < pixels.size(); first = end) {
        while (end < pixels.size() && pixels[end].y == pixels[first].y) ++end;
        warp.FillRow(pixels[first].y, pixels[first].x, pixels[end - 1].x + 1);
    }
    return true;
}

}  // namespace orvane::lvx
