/*
 * Declares the classifier for linear codes, which fits the common classifier interface by
 * overriding its feature step and its update of the zone.
 */
#pragma once

#include <cstdint>

#include "main/lvx_barcodezoneformatdetection/format_classifier.h"

namespace orvane::lvx {

// Zones of bars and spaces.
class OneDBarcodeClassifier : public SingleFormatClassifier {
public:
    OneDBarcodeClassifier(const OVMatrix* image, const LVX_CodeArea& codeArea, uint64_t enabledFormats);
    void ComputeFeatures() override;
    bool UpdateCodeArea(LVX_CodeArea& codeArea) override;

protected:
    uint64_t enabledFormats;
};

}  // namespace orvane::lvx
