/*
 * Refines a perspective transform from grid places to image pixels. Each round walks along rows
 * and columns of module centres, measures where the colour changes between neighbours, and solves
 * these offsets together for one small correction to mToImage. Fit repeats this with a growing
 * radius, so that a grid already fitted near the middle leads the way outwards. ToImage and IsDark
 * then read the same transform.
 */
#include "main/lvx_img_readbarcode/aztec_grid_fit.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "platform/imaging/least_squares.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

// Of a small correction of the grid: x grows by a0 + a1 x + a2 y + a6 x^2 + a7 xy, and y by
// a3 + a4 x + a5 y + a6 xy + a7 y^2.
constexpr int kUnknowns = 8;
using Row = std::array<double, kUnknowns>;

}  // namespace

AztecGridFit::AztecGridFit(const OVMatrix& image, const Quad& grid, const Quad& inImage)
    : mImage(&image), mToImage(OVTransform::GetPerspectiveTransform(grid, inImage)->GetMat()) {}

bool AztecGridFit::Fit(int firstRadius, int lastRadius) {
    constexpr double kGrowth = 1.2;
    constexpr double kLeastInPlace = 0.75;  // half of them would be by chance
    if (!Improve(firstRadius, true)) return false;
    // The + 1 keeps the radius growing where the factor alone wouldn't: 3 * 1.2 is cut to 3, but
    // becomes 4. From 10 it goes on to 13, 16 and 20.
    for (int radius = firstRadius;; radius = std::min(lastRadius, static_cast<int>(radius * kGrowth) + 1)) {
        if (!Improve(radius, false)) return false;
        if (radius >= lastRadius) break;
    }
    // A round counts its borders before it corrects the grid, so one more is needed for counts
    // that show what the earlier rounds have reached.
    return Improve(lastRadius, false) && mBordersInPlace >= kLeastInPlace * mBorders;
}

// The shift stands on the right, so it acts on grid numbers before they are mapped.
void AztecGridFit::MoveOrigin(double column, double row) { mToImage = mToImage * Transform::Shift(column, row); }

OVPoint_<float> AztecGridFit::ToImage(double column, double row) const {
    const OVPoint_<double> place = mToImage.Map(column, row);
    return {static_cast<float>(place.x), static_cast<float>(place.y)};
}

AztecGridFit::Quad AztecGridFit::ToImage(const Quad& grid) const {
    Quad mapped;
    for (int i = 0; i < 4; ++i) mapped[i] = ToImage(grid[i].x, grid[i].y);
    return mapped;
}

bool AztecGridFit::IsDark(double column, double row) const {
    const OVPoint_<float> point = ToImage(column, row);
    return IsInside(point) && IsMostlyDark(point);
}

bool AztecGridFit::Improve(int radius, bool isAffine) {
    constexpr int kMostLines = 20;  // in each direction; more don't make the grid better
    const int step = (2 * radius + kMostLines) / kMostLines;
    LeastSquares equations(kUnknowns);
    mBorders = mBordersInPlace = 0;
    CollectBorders(radius, step, true, equations);
    CollectBorders(radius, step, false, equations);

    if (mBorders < 2 * kUnknowns) return false;
    const std::vector<double> a = equations.Solve(isAffine ? 6 : kUnknowns);
    if (a.empty()) return false;
    const double r = radius;  // the equations count in radii
    // As 1 / (1 - e) is about 1 + e, the last matrix row yields the square terms: with r = 10 and
    // a[6] = 0.01, x = 10 is divided by 0.99 and grows by about 0.1. An affine round reads a[6]
    // and a[7] too, so it relies on Solve giving zeros there.
    const Transform correction({1 + a[1], a[2], a[0] * r, a[4], 1 + a[5], a[3] * r, -a[6] / r, -a[7] / r, 1});
    const std::optional<Transform> toOld = correction.Inverse();
    // The correction leads from old grid places to true ones, but mToImage takes the new numbers
    // as input, so they must first be turned back into old ones.
    if (toOld) mToImage = mToImage * *toOld;
    return toOld.has_value();
}

// Every border between neighbours of different colour tells how far the grid is off there.
void AztecGridFit::CollectBorders(int radius, int step, bool isAlongRows, LeastSquares& equations) {
    constexpr double kInPlace = 0.25;  // modules
    for (int line = -radius + radius % step; line <= radius; line += step) {
        const auto placeAt = [&](int i) { return isAlongRows ? ToImage(i, line) : ToImage(line, i); };
        OVPoint_<float> to = placeAt(-radius);
        bool isToInside = IsInside(to), isToDark = isToInside && IsMostlyDark(to);
        for (int i = -radius; i < radius; ++i) {
            const OVPoint_<float> from = to;
            const bool isFromInside = isToInside, isFromDark = isToDark;
            to = placeAt(i + 1);
            isToInside = IsInside(to);
            isToDark = isToInside && IsMostlyDark(to);
            if (!isFromInside || !isToInside || isFromDark == isToDark) continue;

            // From dark to light, a dark share of 0.7 puts the border 0.2 past the middle, so the
            // grid numbers there must shrink: off is -0.2. From light to dark the same border has
            // a share of 0.3 and gives -0.2 as well.
            const double dark = MeasureBorder(from, to), off = isFromDark ? 0.5 - dark : dark - 0.5;
            ++mBorders;
            mBordersInPlace += std::abs(off) < kInPlace;
            const double along = (i + 0.5) / radius, across = double(line) / radius;
            const double x = isAlongRows ? along : across, y = isAlongRows ? across : along;
            equations.Add(isAlongRows ? Row{1, x, y, 0, 0, 0, x * x, x * y} : Row{0, 0, 0, 1, x, y, x * y, y * y},
                          off / radius);
        }
    }
}

// The dark part of the way.
double AztecGridFit::MeasureBorder(const OVPoint_<float>& from, const OVPoint_<float>& to) const {
    const float dx = to.x - from.x, dy = to.y - from.y;
    // Three samples a pixel, within limits. Both ends must be inside the image, since the rounded
    // pixels are read unchecked.
    const int samples = std::clamp(static_cast<int>(3 * std::hypot(dx, dy)), 6, 48);
    int dark = 0;
    for (int i = 0; i < samples; ++i) {
        const float share = (float(i) + 0.5f) / float(samples);
        const int x = static_cast<int>(from.x + share * dx + 0.5f), y = static_cast<int>(from.y + share * dy + 0.5f);
        dark += mImage->ptr(y)[x] != 0;
    }
    return double(dark) / samples;
}

bool AztecGridFit::IsInside(const OVPoint_<float>& point) const {
    return point.x >= 0 && point.y >= 0 && point.x <= float(mImage->GetCols() - 1) &&
           point.y <= float(mImage->GetRows() - 1);
}

// By the four pixels about the point.
bool AztecGridFit::IsMostlyDark(const OVPoint_<float>& point) const {
    constexpr float kHalf = 127.5f;
    const int x = static_cast<int>(point.x), y = static_cast<int>(point.y);
    // On the last column or row the neighbour is the pixel itself, so nothing outside the image is
    // read.
    const int right = std::min(x + 1, mImage->GetCols() - 1), below = std::min(y + 1, mImage->GetRows() - 1);
    const float u = point.x - float(x), v = point.y - float(y);
    const uint8_t *upper = mImage->ptr(y), *lower = mImage->ptr(below);
    return (1 - v) * ((1 - u) * upper[x] + u * upper[right]) + v * ((1 - u) * lower[x] + u * lower[right]) > kHalf;
}

}  // namespace orvane::lvx
