#pragma once

#include <array>
#include <span>

#include "platform/base/ovpoint.h"

namespace orvane::lvx {

// An outer side of a bent code as a curve: its cross coordinate by the running one, which is x for the top and bottom
// sides and y for the left and right ones.
struct SideModel {
    enum Type { kLine, kParabola, kArc };

    Type type = kLine;
    // c0 + c1 r + c2 r^2; of an arc the centre (running, cross), the squared radius and the branch, -1 or 1.
    std::array<double, 4> coefficients{};
};

// False where an arc has no point; the value is then that of its centre.
bool EvaluateSideModel(const SideModel& model, int running, float& cross);
inline float SideModelAt(const SideModel& model, int running) {
    float cross = 0;
    EvaluateSideModel(model, running, cross);
    return cross;
}

// Least squares through points (running, cross). False, and the model unchanged, when they don't determine the curve.
bool FitSideModel(std::span<const OVPoint_<int>> points, SideModel::Type type, SideModel& model);

}  // namespace orvane::lvx
