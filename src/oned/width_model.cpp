/*
 * Fits both lines by least squares with one slope in common, each colour measured from its own
 * mean.
 */
#include "oned/width_model.h"

namespace orvane::lvx {

bool WidthModel::Fit() {
    double variance = 0, covariance = 0;
    for (const Sums& sums : mSums) {
        if (sums.count == 0) continue;
        // A colour whose elements all have the same module count adds nothing to the slope.
        variance += sums.squares - sums.modules * sums.modules / sums.count;
        covariance += sums.products - sums.modules * sums.widths / sums.count;
    }
    if (variance <= 0 || covariance <= 0) return false;
    mModule = covariance / variance;
    for (int colour = 0; colour < 2; ++colour) {
        const Sums& sums = mSums[colour];
        if (sums.count > 0) mSpread[colour] = (sums.widths - mModule * sums.modules) / sums.count;
    }
    return true;
}

}  // namespace orvane::lvx
