#include "platform/imaging/least_squares.h"

#include <opencv2/core.hpp>

namespace orvane {

void LeastSquares::Add(std::span<const double> factors, double wanted) {
    for (int i = 0; i < mUnknowns; ++i) {
        if (factors[i] == 0) continue;
        mRight[i] += factors[i] * wanted;
        for (int k = 0; k < mUnknowns; ++k) mMatrix[i * mUnknowns + k] += factors[i] * factors[k];
    }
}

std::vector<double> LeastSquares::Solve(int count) const {
    const cv::Mat matrix(mUnknowns, mUnknowns, CV_64F, const_cast<double*>(mMatrix.data()));
    const cv::Mat right(mUnknowns, 1, CV_64F, const_cast<double*>(mRight.data()));
    std::vector<double> solution(mUnknowns);
    cv::Mat first(count, 1, CV_64F, solution.data());
    const cv::Range settled(0, count);
    if (!cv::solve(matrix(settled, settled), right.rowRange(settled), first, cv::DECOMP_CHOLESKY)) return {};
    return solution;
}

}  // namespace orvane
