/*
 * Sets the run count of a zone to a fixed 100 if linear codes are among its formats, and leaves
 * the count alone otherwise. The answer is true in both cases.
 */
#include "main/lvx_barcodezoneformatdetection/linear_classifier.h"

namespace orvane::lvx {

OneDBarcodeClassifier::OneDBarcodeClassifier(const OVMatrix* image, const LVX_CodeArea& codeArea,
                                             uint64_t enabledFormats)
    : SingleFormatClassifier(image, codeArea), enabledFormats(enabledFormats) {}

void OneDBarcodeClassifier::ComputeFeatures() {}

bool OneDBarcodeClassifier::UpdateCodeArea(LVX_CodeArea& codeArea) {
    constexpr int kManyRuns = 100;
    if (codeArea.formats.HasAnyFormat(BFG_LINEAR)) codeArea.linearRunCount = kManyRuns;
    return true;
}

}  // namespace orvane::lvx
