#pragma once

#include <span>
#include <vector>

#include "platform/base/exported.h"

namespace ORVANE_EXPORTED orvane {
// Unknowns that fit many linear equations best.
class LeastSquares {
public:
    explicit LeastSquares(int unknowns) : mUnknowns(unknowns), mMatrix(unknowns * unknowns), mRight(unknowns) {}
    void Add(std::span<const double> factors, double wanted);  // one factor an unknown
    // With the unknowns from `count` on left at 0. Empty when the equations don't settle the others.
    std::vector<double> Solve(int count) const;

private:
    int mUnknowns;
    std::vector<double> mMatrix, mRight;  // of the normal equations
};

}  // namespace orvane
