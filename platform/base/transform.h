#pragma once

#include <algorithm>
#include <array>
#include <optional>

#include "platform/base/exported.h"
#include "platform/base/ovpoint.h"

namespace ORVANE_EXPORTED orvane {
// A 3 x 3 matrix that maps points of the plane. A plain value; `b * a` maps by a first.
class Transform {
public:
    using Values = std::array<double, 9>;  // row after row

    constexpr Transform() = default;  // leaves points where they are
    constexpr explicit Transform(const Values& values) : mValues(values) {}
    explicit Transform(const double* values) {  // nine, or null
        if (values) std::copy_n(values, 9, mValues.begin());
    }
    static constexpr Transform Shift(double x, double y) { return Transform({1, 0, x, 0, 1, y, 0, 0, 1}); }
    static constexpr Transform Scale(double x, double y) { return Transform({x, 0, 0, 0, y, 0, 0, 0, 1}); }

    const Values& GetValues() const { return mValues; }
    bool IsAffine() const { return mValues[6] == 0 && mValues[7] == 0 && mValues[8] != 0; }
    // Below 0 for points behind the horizon, when it is above 0 for those before it.
    double GetDepth(double x, double y) const { return mValues[6] * x + mValues[7] * y + mValues[8]; }

    // A point without a finite image lands at -kOutside or kOutside, beyond every picture.
    static constexpr double kOutside = 1000000;
    OVPoint_<double> Map(double x, double y) const;
    template <class T>
    OVPoint_<double> Map(const OVPoint_<T>& p) const {
        return Map(p.x, p.y);
    }

    std::optional<Transform> Inverse() const;  // none where points fall together
    Transform operator*(const Transform& first) const;

private:
    Values mValues = {1, 0, 0, 0, 1, 0, 0, 0, 1};
};

}  // namespace orvane
