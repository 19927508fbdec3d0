/*
 * Finds the four outer points of a dark shape by growing a rectangle around a starting place until
 * its borders run through white. Create checks that the starting square lies in the image,
 * ExpandBorders moves the borders, and detect then searches from each corner of the rectangle
 * inwards for the first ink. centerEdges is a separate last step that shifts four found points by
 * a fixed amount. Pixels other than zero count as black, and rows are counted downwards.
 */
#include "main/lvx_img_readbarcode/qr/white_rectangle.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

#include "platform/base/mathutils.h"

namespace matrixcore {

using orvane::MakeOVRefOfObject;
using orvane::MathUtils;

// The image is read at once for its size, so it must not be null. An initSize of 10 at x = 50
// gives the borders 45 and 55.
WhiteRectangleDetector::WhiteRectangleDetector(OVRef<OVMatrix> image, int initSize, int x, int y)
    : image(image), width(image->GetCols()), height(image->GetRows()) {
    const int halfSize = initSize / 2;
    leftInit = x - halfSize;
    rightInit = x + halfSize;
    upInit = y - halfSize;
    downInit = y + halfSize;
    valid = upInit >= 0 && leftInit >= 0 && downInit < height && rightInit < width;
}

OVRef<WhiteRectangleDetector> WhiteRectangleDetector::Create(const OVRef<OVMatrix>& image, int initSize, int x, int y) {
    if (!image) return {};
    auto detector = MakeOVRefOfObject<WhiteRectangleDetector>(image, initSize, x, y);
    // On the left, one free column is required beyond what valid already checks.
    return detector->valid && detector->leftInit >= 1 ? detector : OVRef<WhiteRectangleDetector>();
}

// Both ends are included and cut to the image. A column outside the image counts as white.
bool WhiteRectangleDetector::hasBlackInColumn(int column, int top, int bottom) const {
    if (column < 0 || column >= width) return false;
    for (int y = std::max(top, 0); y <= std::min(bottom, height - 1); y++) {
        if (image->ptr(y)[column] != 0) return true;
    }
    return false;
}

bool WhiteRectangleDetector::hasBlackInRow(int row, int left, int right) const {
    if (row < 0 || row >= height) return false;
    left = std::max(left, 0);
    right = std::min(right, width - 1);
    const unsigned char* pixels = image->ptr(row);
    // The comparison comes first because a reversed range would make any_of run past the end of
    // the row.
    return left <= right && std::any_of(pixels + left, pixels + right + 1, [](unsigned char p) { return p != 0; });
}

// Moves each border outwards while it touches ink. A move lengthens the neighbouring borders,
// which may then meet new ink, so the rounds go on until one passes without a move. Returns false
// if a border reaches the image edge or if none ever met ink. The four outputs are written even
// then.
bool WhiteRectangleDetector::ExpandBorders(int* left, int* right, int* up, int* down, const StopFlag* stop, int minSize,
                                           bool allowPartial) const {
    *left = leftInit;
    *right = rightInit;
    *up = upInit;
    *down = downInit;
    bool anyMove = false;
    // A stop request is only noticed between rounds; the result then tells whether a border had
    // moved so far.
    for (bool moved = true; moved && !(stop && *stop);) {
        moved = false;
        for (; *right < width && hasBlackInColumn(*right, *up, *down); ++*right) moved = true;
        if (*right >= width) return false;
        for (; *down < height && hasBlackInRow(*down, *left, *right); ++*down) moved = true;
        if (*down >= height) return false;
        for (; *left >= 0 && hasBlackInColumn(*left, *up, *down); --*left) moved = true;
        if (*left < 0) return false;
        for (; *up >= 0 && hasBlackInRow(*up, *left, *right); --*up) moved = true;
        if (*up < 0) return false;

        if (moved) {
            anyMove = true;
            continue;
        }
        // The borders are white but too close together, as in a gap within the shape. One step out
        // on both sides forces another round. This growth doesn't count as a move for the result.
        if (std::abs(*right - *left) < minSize) {
            --*left;
            ++*right;
            moved = true;
        }
        if (std::abs(*down - *up) < minSize) {
            --*up;
            ++*down;
            moved = true;
        }
        if (*up < 0 || *left < 0 || *down >= height || *right >= width) {
            if (!allowPartial) return false;
            // With allowPartial, the borders may lie one pixel outside the image when the loop
            // ends.
            break;
        }
    }
    return anyMove;
}

OVRef<ResultPoint> WhiteRectangleDetector::getBlackPointOnSegment(float aX, float aY, float bX, float bY) const {
    const float distance = MathUtils::distance(aX, aY, bX, bY);
    if (std::isnan(distance)) return {};
    // One sample per pixel of length, and at least one, which avoids a division by zero. From (0,
    // 0) to (3, 4) there are five steps of (0.6, 0.8); the end point itself is not sampled.
    const int steps = std::max(1, MathUtils::round(distance));
    const float xStep = (bX - aX) / float(steps);
    const float yStep = (bY - aY) / float(steps);
    for (int i = 0; i < steps; i++) {
        // Clamping lets a segment leave the image; its samples then fall on the nearest edge
        // pixel.
        const int x = std::clamp(MathUtils::round(aX + float(i) * xStep), 0, width - 1);
        const int y = std::clamp(MathUtils::round(aY + float(i) * yStep), 0, height - 1);
        if (image->ptr(y)[x] != 0) return MakeOVRefOfObject<ResultPoint>(x, y);
    }
    return {};
}

WhiteRectangleDetector::Points WhiteRectangleDetector::detect(const StopFlag* stop, int left, int right, int up,
                                                              int down, bool expandFirst) const {
    // With expandFirst the given borders are overwritten by the search; otherwise they are used as
    // they are.
    if (expandFirst && !ExpandBorders(&left, &right, &up, &down, stop, 0, false)) return {};
    const int maxSize = right - left;
    if (left >= right || up >= down || maxSize < 2) return {};

    // A diagonal moves from each corner of the rectangle inwards until it meets ink.
    const auto firstPoint = [&](int cornerX, int cornerY, int inwardX, int inwardY) {
        // For the corner (10, 10) at the upper left and i = 3, the segment runs from (10, 13) to
        // (13, 10). The limit comes from the width alone, even for a tall rectangle.
        for (int i = 1; i < maxSize; i++) {
            const float sideX = float(cornerX), sideY = float(cornerY + i * inwardY);
            const float endX = float(cornerX + i * inwardX), endY = float(cornerY);
            OVRef<ResultPoint> point = getBlackPointOnSegment(sideX, sideY, endX, endY);
            if (point) return point;
        }
        return OVRef<ResultPoint>();
    };
    Points points;
    for (auto [x, y, inwardX, inwardY] :
         {std::array{left, up, 1, 1}, {left, down, 1, -1}, {right, up, -1, 1}, {right, down, -1, -1}}) {
        points.push_back(firstPoint(x, y, inwardX, inwardY));
        // The result has four points or none, in the order upper left, lower left, upper right,
        // lower right.
        if (!points.back()) return {};
    }
    return points;
}

// Returns new points, each shifted diagonally by correction; a positive value moves them inwards.
// The position of y alone selects the layout: in the left half, y is taken as the lower-left point
// and t as the upper-right one. Otherwise t, z, x, y follow the order in which detect returns its
// points.
WhiteRectangleDetector::Points WhiteRectangleDetector::centerEdges(const OVRef<ResultPoint>& t,
                                                                   const OVRef<ResultPoint>& z,
                                                                   const OVRef<ResultPoint>& x,
                                                                   const OVRef<ResultPoint>& y,
                                                                   float correction) const {
    const auto moved = [correction](const OVRef<ResultPoint>& point, float directionX, float directionY) {
        return MakeOVRefOfObject<ResultPoint>(point->getX() + directionX * correction,
                                              point->getY() + directionY * correction);
    };
    if (y->getX() < float(width) / 2) return {moved(t, -1, 1), moved(z, 1, 1), moved(x, -1, -1), moved(y, 1, -1)};
    return {moved(t, 1, 1), moved(z, 1, -1), moved(x, -1, 1), moved(y, -1, -1)};
}

}  // namespace matrixcore
