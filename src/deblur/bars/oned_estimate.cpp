/*
 * Turns the profile of the image into elements, at a scale that suits the width of a module.
 * EstimateElements finds the extrema, has the elements cut and a module measured, and does both
 * again if the image was rescaled, since the old positions belong to the old scale. It then saves
 * the borders, so that a later call with restoreOnly can reset the elements without reading the
 * image.
 */
#include <algorithm>
#include <cmath>

#include "deblur/bars/oned_debluring.h"

namespace orvane::lvx {
namespace {

void RestoreEstimate(std::vector<OneDDeblurElement>& elements) {
    for (OneDDeblurElement& element : elements) {
        // The start comes back one column behind the saved one in each mode, not just in kEan13,
        // where the estimate itself moved it by one.
        element.start = element.savedStart + 1;
        element.end = element.savedEnd;
        element.chosenModuleCount = element.altModuleCount = element.baseModuleCount = 0;
        element.chosenWidth = element.altWidth = 0;
        element.positionChanged = true;
        element.characterLocked = element.locked = element.wideByGrey = false;
    }
}

}  // namespace

void OneD_Debluring::FindExtremaOfProfile() {
    ComputeProfile();
    FindProfileExtrema(m_profile, m_profileCount, m_profileMaxima, m_profileMinima, /*prune=*/true, /*minGap=*/3);
}

// False when the image stays as it is.
bool OneD_Debluring::RescaleForModuleWidth(double moduleWidth, double widest) {
    if (moduleWidth < m_targetModuleWidth) {
        constexpr int kLargestFactor = 8;
        int factor = 2;
        if (moduleWidth >= 0.1)
            factor = static_cast<int>(std::ceil(static_cast<float>(m_targetModuleWidth / moduleWidth)));
        // A module of 1.5 pixels gives a factor of 3, which stays; one of 0.7 gives 6, lowered to
        // 5. Below 0.1 the quotient isn't formed at all and the factor stays 2.
        if (factor > 3) --factor;
        return Rescale(std::min(factor, kLargestFactor));
    }
    return moduleWidth > widest && Rescale(0.5);
}

void OneD_Debluring::EstimateElements(EstimateMode mode, bool restoreOnly) {
    constexpr double kWidestModule = 10;
    m_estimateMode = mode;
    m_targetModuleWidth = 4;
    m_barWidthDeficit = 0;
    if (restoreOnly) return RestoreEstimate(m_elements);

    m_targetFormat = 0;
    double moduleWidth = 0;
    FindExtremaOfProfile();
    const bool isMeasured = BuildElementsFromEdges(moduleWidth);
    // Without a measurement moduleWidth may still be 0, which would count as a tiny module and
    // enlarge the image.
    if (isMeasured && !IsTightEstimate() && RescaleForModuleWidth(moduleWidth, kWidestModule)) {
        FindExtremaOfProfile();
        BuildElementsFromEdges(moduleWidth);
    }

    for (OneDDeblurElement& element : m_elements) {
        element.savedStart = element.start;
        element.savedEnd = element.end;
        if (m_estimateMode == kEan13) ++element.start;
    }
}

}  // namespace orvane::lvx
