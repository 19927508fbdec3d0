#pragma once

#include <cstdint>
#include <optional>

#include "main/lvx_barcodezoneformatdetection/classifiers/format_classifier.h"
#include "main/lvx_barcodezoneformatdetection/classifiers/linear_scan.h"

namespace orvane::lvx {

// Zones of bars and spaces: lines across them look alike, and their widths are mixed.
class OneDBarcodeClassifier : public SingleFormatClassifier {
public:
    OneDBarcodeClassifier(const OVMatrix* image, const LVX_CodeArea& codeArea, uint64_t enabledFormats);
    void ComputeFeatures() override;
    bool UpdateCodeArea(LVX_CodeArea& codeArea) override;

protected:
    uint64_t enabledFormats;
    bool fromLinearLocator;
    bool directionDecided;    // by an earlier classification
    bool readAlongFirstEdge;  // else along the fourth

private:
    void Scan();
    void AddLinear(LVX_CodeArea& codeArea) const;
    void RemoveLinear(BarcodeFormatContainer& formats) const;

    std::optional<OneDScanRecord> mScan;  // in the direction that the zone is read
};

}  // namespace orvane::lvx
