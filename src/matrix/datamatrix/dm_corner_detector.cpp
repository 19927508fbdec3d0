/*
 * Finds the corners of a symbol and its numbers of columns and rows from a binary image. Four
 * extreme points of ink come first, then the two sides with the fewest colour changes are taken as
 * the solid L, and the remaining point becomes the top right corner. That corner is only rough, so
 * the modules are counted once to choose how to correct it and again afterwards. The counts then
 * have to match a known size, except for ECC 000 to 140 symbols. The sampler supplies the image
 * and any given corners, and keeps the result.
 */
#include "matrix/datamatrix/dm_corner_detector.h"

#include <algorithm>
#include <array>

#include "main/lvx_img_readbarcode/qr/white_rectangle.h"
#include "matrix/datamatrix/dm_run_helpers.h"
#include "matrix/datamatrix/dm_sizes.h"
#include "pipeline/corner_measures.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {

using matrixcore::ResultPoint;
using matrixcore::WhiteRectangleDetector;
using Point = OVRef<ResultPoint>;
using Points = LVXSamplerResult::Points;

namespace {

// One side of the quadrilateral between the extreme points.
struct ResultPointsAndTransitions {
    Point from, to;
    int transitions;
};

struct Corners {
    Point topLeft, topRight, bottomLeft, bottomRight;
    OVPoint_<int> outward;  // one module and a pixel, from the top right corner
};

// Four extreme points of ink, moved to the middle of the modules they lie on: two pairs of opposite ones, at 0 and 3
// and at 1 and 2.
Points FindExtremePoints(const DMSampler& sampler, const LVX_CodeArea& codeArea, int margin) {
    const OVRef<OVMatrix>& image = sampler.image_;
    const float share = 0.2f * float(std::min(image->GetCols(), image->GetRows()));
    int size = MathUtils::round(3 * codeArea.moduleSize);
    // The larger of three modules and a fifth of the shorter image side wins: for 200 by 300
    // pixels and modules of 8, that is 40 and not 24. It also limits how far the search window may
    // reach beyond the area.
    if (share > float(size)) size = int(share);
    const auto detector = WhiteRectangleDetector::Create(image, size, image->GetCols() / 2, image->GetRows() / 2);
    if (!detector) return {};
    const DataMatrixSearchWindow window = FindDataMatrixSearchWindow(sampler, size, codeArea);
    if (window.left >= window.right || window.top >= window.bottom) return {};
    const Points points = detector->detect(sampler.hints_ ? &sampler.hints_->skip : nullptr, window.left, window.right,
                                           window.top, window.bottom, false);
    if (points.size() != 4) return {};
    return detector->centerEdges(points[0], points[1], points[2], points[3], float(margin));
}

// The two sides with the fewest changes make the solid L: their ends, the corner between them in the middle.
std::vector<Point> FindSolidSides(const OVMatrix& image, const Points& points) {
    std::array<ResultPointsAndTransitions, 4> sides;
    // The four pairs are the sides. The diagonals, 0 to 3 and 1 to 2, are left out.
    constexpr int kEnds[4][2] = {{0, 1}, {0, 2}, {1, 3}, {2, 3}};
    for (int i = 0; i < 4; ++i) {
        const Point &from = points[kEnds[i][0]], &to = points[kEnds[i][1]];
        sides[i] = {from, to, CountTransitionsBetween(image, *from, *to)};
    }
    // Stable, so sides with equal counts stay in the order of kEnds and the choice is repeatable.
    std::stable_sort(sides.begin(), sides.end(),
                     [](const auto& a, const auto& b) { return a.transitions < b.transitions; });
    const ResultPointsAndTransitions &one = sides[0], &two = sides[1];
    if (two.from->equals(one.from)) return {one.to, one.from, two.to};
    if (two.to->equals(one.from)) return {one.to, one.from, two.from};
    if (two.from->equals(one.to)) return {one.from, one.to, two.to};
    if (two.to->equals(one.to)) return {one.from, one.to, two.from};
    // The two sides lie opposite each other and share no end. Three different points are still
    // returned, for the caller to put in order.
    return {one.to, two.from, one.from};
}

// False when each point equals one of the three on the solid sides, as may happen when two extreme
// points coincide.
bool OrderCorners(const DMSampler& sampler, const Points& points, int margin, Corners& corners) {
    std::vector<Point> solid = FindSolidSides(*sampler.image_, points);
    ResultPoint::orderBestPatterns(solid);
    corners.bottomRight = solid[0];
    corners.bottomLeft = solid[1];
    corners.topLeft = solid[2];
    // Compared by position, so a different object at the same place counts as the same corner.
    const auto opposite = std::find_if(points.begin(), points.end(), [&solid](const Point& point) {
        return std::none_of(solid.begin(), solid.end(), [&point](const Point& other) { return point->equals(other); });
    });
    if (opposite == points.end()) return false;
    corners.topRight = *opposite;
    const int index = int(opposite - points.begin()), distance = margin + 1;
    // Points 0 and 1 go left, 2 and 3 right; 0 and 2 go up, 1 and 3 down. With a margin of 4,
    // point 3 gives (5, 5).
    corners.outward = {index < 2 ? -distance : distance, index % 2 == 0 ? -distance : distance};
    if (sampler.cornerList.size() >= 2) {
        corners.topRight = sampler.cornerList[1];
        // A given corner was not moved inwards with the extreme points, so there is nothing to
        // undo.
        corners.outward = {};
    }
    return true;
}

int RoundUpToEven(int count) { return count + count % 2; }

// Modules along the top and the right side, a few too many: the corner between them may still lie too far in.
void CountModulesRoughly(const DMSampler& sampler, const Corners& corners, int& top, int& right) {
    const OVMatrix& image = *sampler.image_;
    const ResultPoint aboveTopLeft(corners.topLeft->getX(), corners.topLeft->getY() - 1);
    const ResultPoint pushedOut(corners.topRight->getX() + float(corners.outward.x),
                                corners.topRight->getY() + float(corners.outward.y));
    top = CountTransitionsBetween(image, aboveTopLeft, pushedOut);
    right = CountTransitionsBetween(image, *corners.bottomRight, *corners.topRight);
    if (sampler.isEcc000To140) {
        // These symbols have odd sizes: 12 becomes 13, and 13 stays.
        top |= 1;
        right |= 1;
        return;
    }
    // Changes are one fewer than alternating modules, so 17 of them become 18, and 20 with the
    // allowance. A given corner needs no allowance.
    const int added = sampler.cornerList.empty() ? 2 : 0;
    top = RoundUpToEven(top) + added;
    right = RoundUpToEven(right) + added;
}

// Puts the fourth corner right and counts again. Takes the rough counts, gives columns and rows.
void CorrectFourthCorner(const OVMatrix& image, Corners& corners, int& columns, int& rows) {
    // Rectangular from a ratio of 3 to 2: 20 by 12 is, as 40 >= 36, but 20 by 16 is not, as 40 <
    // 48. Without the tests for zero, 0 by 0 would count as rectangular.
    const bool isRectangular = columns > 0 && rows > 0 && (2 * columns >= 3 * rows || 2 * rows >= 3 * columns);
    const Point corrected = isRectangular
                                ? CorrectTopRightRectangular(image, *corners.bottomLeft, *corners.bottomRight,
                                                             *corners.topLeft, corners.topRight, columns, rows)
                                : CorrectTopRight(image, *corners.bottomLeft, *corners.bottomRight, *corners.topLeft,
                                                  *corners.topRight, std::min(columns, rows));
    // Without a correction the rough corner stays and is counted again.
    if (corrected) corners.topRight = corrected;
    columns = CountTransitionsBetween(image, *corners.topLeft, *corners.topRight);
    rows = CountTransitionsBetween(image, *corners.bottomRight, *corners.topRight);
    // A square takes the larger count for both sides, so changes missed along one side do no harm:
    // 15 and 17 give 18 by 18.
    if (!isRectangular) columns = rows = std::max(columns, rows) + 1;
    columns = RoundUpToEven(columns);
    rows = RoundUpToEven(rows);
}

}  // namespace

// Callers have to test the returned points and not the counts, which may be filled in although no
// corners are returned.
Points DetectDataMatrixCorners(const DMSampler& sampler, int& columns, int& rows, const LVX_CodeArea& codeArea) {
    columns = rows = 0;
    if (!sampler.image_ || sampler.image_->empty()) return {};
    // About half a module, in whole pixels: a module size of 8 gives 4, and 3 gives 1.
    const int margin = std::max(MathUtils::truncate(0.5f * codeArea.moduleSize + 0.4f), 0);
    const Points points = FindExtremePoints(sampler, codeArea, margin);
    Corners corners;
    if (points.empty() || !OrderCorners(sampler, points, margin, corners)) return {};

    CountModulesRoughly(sampler, corners, columns, rows);
    if (sampler.isEcc000To140) {
        columns = rows = std::max(columns, rows);
    } else {
        CorrectFourthCorner(*sampler.image_, corners, columns, rows);
        int distance = 0;
        FindNearestDataMatrixSize(columns, rows, distance);
        // Counts that are off the nearest size are refused, not rounded to it.
        if (distance > 0 || !SnapToDataMatrixSize(codeArea.sizeSettings.get(), columns, rows)) return {};
    }
    return {corners.topLeft, corners.topRight, corners.bottomLeft, corners.bottomRight};
}

OVRef<LVXSamplerResult> BuildDataMatrixSamplerResult(DMSampler& sampler, const LVX_CodeArea& codeArea) {
    int columns = 0, rows = 0;
    const Points corners = DetectDataMatrixCorners(sampler, columns, rows, codeArea);
    // Corners that were given may be moved later, and then others are detected.
    sampler.areCornersDetected = sampler.cornerList.empty();
    // Cleared before the early return, so that a failed search leaves no corners from an earlier
    // one.
    sampler.detectedCorners.reset();
    if (corners.empty()) return {};
    sampler.detectedCorners = {
        {ToPixel(*corners[0]), ToPixel(*corners[1]), ToPixel(*corners[2]), ToPixel(*corners[3])}, columns, rows};
    const OVRef<OVMatrix> transform =
        sampler.CreateTransform(corners[0], corners[1], corners[2], corners[3], columns, rows);
    return MakeDataMatrixSamplerResult(corners, transform, columns, rows);
}

}  // namespace orvane::lvx
