/*
 * Fits a line, a parabola or a circle to points by least squares and tells the cross position of
 * such a curve at a running position. FitSideModel picks the solver by type and stores its four
 * coefficients, which EvaluateSideModel reads by the same type: for lines and parabolas they are
 * the factors of 1, r and r squared, for arcs the centre, the squared radius and the sign of the
 * half in use.
 */
#include "deformation/engine/side_model.h"

#include <algorithm>
#include <cmath>

namespace orvane::lvx {
namespace {

constexpr double kSingular = 1e-5;

using Coefficients = std::array<double, 4>;
using Points = std::span<const OVPoint_<int>>;

// The divisor is zero when all points share one x. For (0,1) and (2,5) it is -4, which gives 1 +
// 2x.
bool FitLineLeastSquares(Points points, Coefficients& out) {
    const double n = double(points.size());
    double sx = 0, sy = 0, sxx = 0, sxy = 0;
    for (const auto& [px, py] : points) {
        const double x = px, y = py;
        sx += x;
        sy += y;
        sxx += x * x;
        sxy += x * y;
    }
    const double d = sx * sx - n * sxx;
    if (points.size() < 2 || std::abs(d) < kSingular) return false;
    out = {(sxy * sx - sxx * sy) / d, (sy * sx - n * sxy) / d, 0, 0};
    return true;
}

// Gaussian elimination; the matrix holds the right-hand side in its last column.
template <size_t N>
bool SolveLinearSystem(std::array<std::array<double, N + 1>, N>& m, std::array<double, N>& solution) {
    // Rows aren't swapped, so a zero pivot ends the solving. The sums from FitParabola have pivots
    // above zero, rounding aside, once there are three different x. The matrix is overwritten.
    for (size_t pivot = 0; pivot < N; ++pivot) {
        if (m[pivot][pivot] == 0) return false;
        for (size_t row = pivot + 1; row < N; ++row) {
            const double factor = m[row][pivot] / m[pivot][pivot];
            for (size_t column = pivot; column <= N; ++column) m[row][column] -= factor * m[pivot][column];
        }
    }
    for (size_t row = N; row-- > 0;) {
        double value = m[row][N];
        for (size_t column = row + 1; column < N; ++column) value -= m[row][column] * solution[column];
        solution[row] = value / m[row][row];
    }
    return std::ranges::all_of(solution, [](double value) { return std::isfinite(value); });
}

bool FitParabola(Points points, Coefficients& out) {
    std::array<std::array<double, 4>, 3> m{};
    for (const auto& [px, py] : points) {
        const double x = px, powers[5] = {1, x, x * x, x * x * x, x * x * x * x};
        for (int row = 0; row < 3; ++row) {
            for (int column = 0; column < 3; ++column) m[row][column] += powers[row + column];
            m[row][3] += py * powers[row];
        }
    }
    std::array<double, 3> solution{};
    if (!SolveLinearSystem(m, solution)) return false;
    out = {solution[0], solution[1], solution[2], 0};
    return true;
}

// Least squares of x^2 + y^2 + ax + by + c.
bool FitCircleAlgebraic(Points points, Coefficients& out) {
    const double n = double(points.size());
    double sx = 0, sy = 0, sxx = 0, syy = 0, sxy = 0, sxxx = 0, syyy = 0, sxyy = 0, sxxy = 0;
    for (const auto& [px, py] : points) {
        const double x = px, y = py;
        sx += x;
        sy += y;
        sxx += x * x;
        syy += y * y;
        sxy += x * y;
        sxxx += x * x * x;
        syyy += y * y * y;
        sxyy += x * y * y;
        sxxy += x * x * y;
    }
    const double d = n * sxy - sx * sy;
    // With all points at the same cross this is zero, so a level side has no circle. The second
    // check, on q, turns away points on a slanted line.
    if (points.size() < 3 || std::abs(d) < kSingular) return false;
    const double spreadX = (n * sxx - sx * sx) / d, spreadY = (n * syy - sy * sy) / d;
    const double momentX = (n * (sxxx + sxyy) - (sxx + syy) * sx) / d;
    const double momentY = (n * (sxxy + syyy) - (sxx + syy) * sy) / d;
    const double q = spreadX * spreadY - 1;
    if (std::abs(q) < kSingular) return false;
    const double a = (momentY - spreadY * momentX) / q, b = (momentX - spreadX * momentY) / q;
    const double c = -(a * sx + b * sy + sxx + syy) / n;
    // The sign picks the half of the circle on which the points lie. For (0,0), (1,0) and (0,1)
    // the centre is (0.5, 0.5), the squared radius 0.5 and the sign -1, as 0.5 is above the mean
    // of 1/3.
    out = {-a / 2, -b / 2, (a * a + b * b - 4 * c) / 4, -b / 2 > sy / n ? -1.0 : 1.0};
    return true;
}

}  // namespace

bool EvaluateSideModel(const SideModel& model, int running, float& cross) {
    const Coefficients& c = model.coefficients;
    const double r = running;
    if (model.type != SideModel::kArc) {
        cross = float(c[0] + c[1] * r + c[2] * r * r);
        return true;
    }
    // Negative beyond the circle's ends, where the centre's cross stands in and false is returned.
    const float rest = float(c[2] - (r - c[0]) * (r - c[0]));
    const bool isDefined = rest >= 0;
    cross = float(isDefined ? std::sqrt(rest) * c[3] + c[1] : c[1]);
    return isDefined;
}

bool FitSideModel(Points points, SideModel::Type type, SideModel& model) {
    Coefficients fitted{};
    const bool isFitted = type == SideModel::kLine       ? FitLineLeastSquares(points, fitted)
                          : type == SideModel::kParabola ? FitParabola(points, fitted)
                                                         : FitCircleAlgebraic(points, fitted);
    // A failed fit leaves the caller's model as it was, type included.
    if (isFitted) model = {type, fitted};
    return isFitted;
}

}  // namespace orvane::lvx
