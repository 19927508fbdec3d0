#pragma once

#include "main/lvx_barcodezoneformatdetection/linear_classifier.h"

namespace orvane::lvx {

// GS1 DataBar, by its finder patterns.
class DataBarClassifier : public OneDBarcodeClassifier {
public:
    using OneDBarcodeClassifier::OneDBarcodeClassifier;
    void ComputeFeatures() override;
    bool UpdateCodeArea(LVX_CodeArea& codeArea) override;
};

}  // namespace orvane::lvx
