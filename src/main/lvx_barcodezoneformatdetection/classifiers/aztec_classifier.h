#pragma once

#include "main/lvx_barcodezoneformatdetection/classifiers/format_classifier.h"
#include "main/lvx_img_readbarcode/aztec_rings.h"

namespace orvane::lvx {

// Looks for the rings in the middle of an Aztec code, unless the locator has measured them.
class AztecCodeClassifier : public SingleFormatClassifier {
public:
    AztecCodeClassifier(const OVMatrix* image, const LVX_CodeArea& codeArea)
        : SingleFormatClassifier(image, codeArea), mBullseye(codeArea.aztec) {}
    void ComputeFeatures() override;
    bool UpdateCodeArea(LVX_CodeArea& codeArea) override;

private:
    bool FindRings(float columns, float rows);  // of the zone, in modules
    void TakeBullseye(const AztecGridFit& grid, const AztecRings& rings);

    AztecInfo mBullseye;
    uint8_t mConfidence = 0;
};

}  // namespace orvane::lvx
