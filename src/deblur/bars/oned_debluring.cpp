/*
 * Keeps the grey image in several scales and derives the brightness profile of the selected one.
 * SelectScaledImage and Rescale choose the image but leave the profile pointers alone, so
 * ComputeProfile has to run after them. It stores its result with the image, which spares the work
 * when a scale is selected again.
 */
#include "deblur/bars/oned_debluring.h"

#include <cmath>

#include "platform/imaging/image_limits.h"
#include "platform/imaging/ov_image_process.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {

OneD_Debluring::OneD_Debluring(OVRef<OVMatrix> greyImage) : m_srcImage(std::move(greyImage)) {
    // The original must be in the list before Reset, which selects entry 0 and would otherwise
    // select nothing.
    m_scaledImages.push_back({m_srcImage, 1, {}, {}});
    Reset();
}

// Scaled images and their stored profiles survive, so a new attempt can reuse them.
void OneD_Debluring::Reset() {
    m_formatMethod = kNarrowWidths;
    m_estimateMode = kPlain;
    m_method3Done = false;
    m_decodeContext = nullptr;
    m_direction = 0;
    m_targetFormat = 0;
    m_skipBrightBarTest = false;
    m_meanEdgeStrength = 0;
    m_useOddGreyClasses = true;
    m_barWidthDeficit = 0;
    m_targetModuleWidth = 4;
    m_wideEvenBright = false;
    m_profileArray = nullptr;
    m_profile = nullptr;
    m_edgeSteepness = -1;
    m_darkestValley = 0;
    m_brightestPeak = 255;
    m_maxBarModules = m_maxSpaceModules = 4;
    m_codeArea = nullptr;
    SelectScaledImage(0);
}

void OneD_Debluring::SelectScaledImage(int index) {
    if (index < 0 || static_cast<size_t>(index) >= m_scaledImages.size()) return;
    m_curImageIndex = index;
    m_curScale = m_scaledImages[index].scale;
    m_curImage = m_scaledImages[index].image;
}

bool OneD_Debluring::Rescale(double factor) {
    const auto newScale = static_cast<float>(m_curScale * factor);
    for (size_t i = 0; i < m_scaledImages.size(); ++i) {
        // The factor applies to the current scale, and a stored scale less than 0.1 away is good
        // enough: 2 times 1.02 gives 2.04 and reuses 2.
        if (std::abs(m_scaledImages[i].scale - newScale) >= 0.1) continue;
        SelectScaledImage(static_cast<int>(i));
        return true;
    }
    // Checked before any memory is taken for the enlarged image.
    if (!m_curImage || m_curImage->GetRows() * factor * (m_curImage->GetCols() * factor) > kMaxEnlargedPixels) {
        return false;
    }

    const auto scaled = MakeOVRefOfObject<OVMatrix>();
    // Linear interpolation would bring grey values into a binary image.
    const int interpolation = m_curImage->IsBinary() ? OVTransform::kNearest : OVTransform::kLinear;
    if (!OVTransform::Scale(*m_curImage, *scaled, factor, factor, interpolation)) return false;
    m_scaledImages.push_back({scaled, newScale, {}, {}});
    SelectScaledImage(static_cast<int>(m_scaledImages.size()) - 1);
    return true;
}

void OneD_Debluring::ComputeProfile() {
    ScaledImageEntry& entry = m_scaledImages[m_curImageIndex];
    if (!entry.profile) {
        const OVMatrix& image = *entry.image;
        entry.profile = OV_ImageProcess::GetImgGrayProjection(image, 0, image.GetCols() - 1, 0, image.GetRows() - 1,
                                                              /*barsHigh=*/true);
        const OVArray<double>& profile = *entry.profile;
        OVArray<double>::Create(entry.derivative, static_cast<std::ptrdiff_t>(profile.size()));
        // A forward difference: entry i is the step from i to i + 1, so the last entry gets no
        // step.
        for (size_t i = 0; i + 1 < profile.size(); ++i) (*entry.derivative)[i] = profile[i + 1] - profile[i];
    }
    m_profileArray = entry.profile;
    m_derivativeArray = entry.derivative;
    // The raw pointers lead into the arrays held by the two members above, so they must change
    // together.
    m_profile = m_profileArray->data();
    m_derivative = m_derivativeArray->data();
    m_profileCount = m_derivativeCount = static_cast<int>(m_profileArray->size());
}

}  // namespace orvane::lvx
