/*
 * Maps points through a 3 x 3 matrix, inverts it and multiplies two of them. Results that can't be
 * expressed are turned into a mark or an empty value, so callers need not expect infinities.
 */
#include "platform/base/transform.h"

#include <algorithm>
#include <cmath>

namespace orvane {
namespace {

// A NaN fails the comparison and becomes -kOutside, too.
double KeepFinite(double value) {
    return value >= -Transform::kOutside ? std::min(value, Transform::kOutside) : -Transform::kOutside;
}

}  // namespace

OVPoint_<double> Transform::Map(double x, double y) const {
    constexpr double kLeastDepth = 1e-15;
    const Values& m = mValues;
    const double depth = GetDepth(x, y);
    // Written as a negation so that a NaN depth is caught along with one near 0.
    if (!(std::abs(depth) > kLeastDepth)) return {-kOutside, -kOutside};
    return {KeepFinite((m[0] * x + m[1] * y + m[2]) / depth), KeepFinite((m[3] * x + m[4] * y + m[5]) / depth)};
}

std::optional<Transform> Transform::Inverse() const {
    // What remains of large terms that cancel out is rounding error.
    constexpr double kRoundingShare = 1e-13;
    const Values& m = mValues;
    double determinant = 0, magnitude = 0;
    for (double term : {m[0] * m[4] * m[8], m[1] * m[5] * m[6], m[2] * m[3] * m[7], -m[2] * m[4] * m[6],
                        -m[1] * m[3] * m[8], -m[0] * m[5] * m[7]}) {
        determinant += term;
        magnitude += std::abs(term);
    }
    // Compares with the size of the terms, not with a fixed limit, so the scale of the matrix
    // doesn't matter. Rows 1 2 3, 2 4 6 and 0 0 1 give 4 - 4 = 0 against a magnitude of 8: no
    // inverse.
    if (!std::isfinite(determinant) || !(std::abs(determinant) > kRoundingShare * magnitude)) return {};

    // The transposed cofactors, which become the inverse once divided by the determinant.
    Values inverse = {
        m[4] * m[8] - m[5] * m[7], m[2] * m[7] - m[1] * m[8], m[1] * m[5] - m[2] * m[4],
        m[5] * m[6] - m[3] * m[8], m[0] * m[8] - m[2] * m[6], m[2] * m[3] - m[0] * m[5],
        m[3] * m[7] - m[4] * m[6], m[1] * m[6] - m[0] * m[7], m[0] * m[4] - m[1] * m[3],
    };
    for (double& value : inverse) {
        value /= determinant;
        if (!std::isfinite(value)) return {};
    }
    return Transform(inverse);
}

Transform Transform::operator*(const Transform& first) const {
    const Values &a = mValues, &b = first.mValues;
    Values product;
    for (int row = 0; row < 3; ++row) {
        for (int column = 0; column < 3; ++column) {
            product[3 * row + column] =
                a[3 * row] * b[column] + a[3 * row + 1] * b[3 + column] + a[3 * row + 2] * b[6 + column];
        }
    }
    return Transform(product);
}

}  // namespace orvane
