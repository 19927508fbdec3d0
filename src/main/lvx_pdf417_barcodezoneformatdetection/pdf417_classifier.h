#pragma once

#include "main/lvx_barcodezoneformatdetection/format_classifier.h"

namespace orvane::lvx {

// PDF417, by its start and stop patterns.
class PDF417Classifier : public SingleFormatClassifier {
public:
    using SingleFormatClassifier::SingleFormatClassifier;
    void ComputeFeatures() override;
    bool UpdateCodeArea(LVX_CodeArea& codeArea) override;
};

}  // namespace orvane::lvx
