/*
 * Finds the outer border of the blob that a seed pixel belongs to, and wraps OpenCV calls for
 * boxes and fills. FindAndGetOneContourRect walks left from the seed to the end of the ink, and
 * FollowBorder traces the border there, with NextDirection choosing each step. The sign of
 * CalcContourArea tells whether that was the outer border or a hole's, which depends on the order
 * of kNeighbours.
 */
#include "platform/imaging/contour.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <opencv2/imgproc.hpp>

#include "platform/imaging/ov_matrix_cv.h"

namespace orvane {
namespace {

using Point = OVPoint_<int>;

// The eight neighbours of a pixel, anticlockwise as displayed, from the left one on.
constexpr Point kNeighbours[8] = {{-1, 0}, {-1, 1}, {0, 1}, {1, 1}, {1, 0}, {1, -1}, {0, -1}, {-1, -1}};

bool IsInk(const OVMatrix& binary, const Point& p) { return binary.isValidPoint(p) && binary.ptr(p.y)[p.x] != 0; }

bool HasAllNeighbours(const OVMatrix& binary, const Point& p) {
    return p.x > 0 && p.y > 0 && p.x < binary.GetCols() - 1 && p.y < binary.GetRows() - 1;
}

// Direction of the first ink around `at`, from `first` on; -1 for a single pixel.
int NextDirection(const OVMatrix& binary, const Point& at, int first) {
    if (HasAllNeighbours(binary, at)) {
        const uint8_t* const pixel = binary.ptr(at.y) + at.x;
        const auto step = static_cast<std::ptrdiff_t>(binary.GetStep());
        for (int i = 0; i < 8; ++i) {
            // Wraps both ways: `first` may be -1, and -1 & 7 is 7.
            const int direction = (first + i) & 7;
            if (pixel[kNeighbours[direction].y * step + kNeighbours[direction].x] != 0) return direction;
        }
        return -1;
    }
    for (int i = 0; i < 8; ++i) {
        const int direction = (first + i) & 7;
        if (IsInk(binary, {at.x + kNeighbours[direction].x, at.y + kNeighbours[direction].y})) return direction;
    }
    return -1;
}

// The border that the pixel left of `start` belongs to. False when it is longer than `maxLength`.
bool FollowBorder(const OVMatrix& binary, const Point& start, int maxLength, std::vector<Point>& border) {
    border.clear();
    const int firstDirection = NextDirection(binary, start, 0);
    border.push_back(start);
    if (firstDirection < 0) return true;
    Point at = start;
    for (int direction = firstDirection;;) {
        at = {at.x + kNeighbours[direction].x, at.y + kNeighbours[direction].y};
        // The neighbour looked at before this one was paper; the search goes on behind it.
        direction = NextDirection(binary, at, direction + (direction % 2 == 0 ? -1 : -2));
        // The place alone is not enough: where a blob is thin, its border passes the start more
        // than once.
        if (at == start && direction == firstDirection) return true;
        // A negative limit means none; a border of just `maxLength` points still passes.
        if (maxLength >= 0 && static_cast<int64_t>(border.size()) >= maxLength) return false;
        border.push_back(at);
    }
}

}  // namespace

double OVContour::CalcContourArea(ContourPoints contour, bool oriented) {
    double twice = 0;
    if (contour.empty()) return 0;
    Point previous = contour.back();
    for (const Point& p : contour) {
        twice += static_cast<double>(previous.x) * p.y - static_cast<double>(previous.y) * p.x;
        previous = p;
    }
    return (oriented ? twice : std::abs(twice)) / 2;
}

OVRotatedRect OVContour::OVMinRect(const std::vector<OVPoint_<float>>& points) {
    if (points.empty()) return {};
    std::vector<cv::Point2f> copy;
    copy.reserve(points.size());
    for (const OVPoint_<float>& p : points) copy.emplace_back(p.x, p.y);
    const cv::RotatedRect box = cv::minAreaRect(copy);
    return {box.center.x, box.center.y, box.size.width, box.size.height, box.angle};
}

bool OVContour::FindAndGetOneContourRect(const OVMatrix* binary, OVPoint_<int> seed, OVRect_<int>& out, int maxLength,
                                         std::vector<OVPoint_<int>>* points, int, int, bool) {
    out = OVRect_<int>();
    if (points) points->clear();
    if (!binary || binary->type() != OVMatrix::k8U || !IsInk(*binary, seed)) return false;

    constexpr int kUsualLength = 128;
    std::vector<Point> border;
    border.reserve(kUsualLength);
    // After a hole the walk goes on from the leftmost pixel of its border, left of the hole, so x
    // keeps falling and the loop ends.
    for (Point start = seed;;) {
        while (IsInk(*binary, {start.x - 1, start.y})) --start.x;
        if (!FollowBorder(*binary, start, maxLength, border)) return false;
        // Only the border of a hole runs clockwise: around a single paper pixel it has 4 points
        // and an area of 2.
        if (CalcContourArea(border, true) <= 0) break;
        // The border of a hole: the blob goes on beyond its far side.
        start =
            *std::min_element(border.begin(), border.end(), [](const Point& a, const Point& b) { return a.x < b.x; });
    }

    Point low = border[0], high = border[0];
    for (const Point& p : border) {
        low = {std::min(low.x, p.x), std::min(low.y, p.y)};
        high = {std::max(high.x, p.x), std::max(high.y, p.y)};
    }
    // Both ends belong to the blob: columns 3 to 7 are 5 wide.
    out = OVRect_<int>(low.x, low.y, high.x - low.x + 1, high.y - low.y + 1);
    if (points) points->swap(border);
    return true;
}

void OVContour::FloodFill(OVMatrix* image, OVPoint_<int> seed, int value, int connectivity) {
    if (!image || image->empty() || !image->isValidPoint(seed)) return;
    cv::Mat pixels = AsMat(*image);
    // Without tolerances the fill spreads only over pixels of the seed's own value.
    GuardCv([&] { cv::floodFill(pixels, {seed.x, seed.y}, value, nullptr, {}, {}, connectivity == 4 ? 4 : 8); });
}

// Pairs edge 0 with 2 and edge 1 with 3. Their lengths aren't compared, so the corners must come
// with a short edge first.
void ContourInfo::CalculateShortAndLongOppositeSides(float& shortSide, float& longSide) const {
    const auto meanOf = [&](int edge) {
        return static_cast<float>(
            (corners[edge].DistanceTo(corners[edge + 1]) + corners[edge + 2].DistanceTo(corners[(edge + 3) & 3])) / 2);
    };
    shortSide = meanOf(0);
    longSide = meanOf(1);
}

}  // namespace orvane
