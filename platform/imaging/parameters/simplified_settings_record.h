#pragma once

#include <cstdint>

#include "platform/base/exported.h"

namespace ORVANE_EXPORTED orvane {

// The most-used barcode settings of a task as a flat record that applications fill. In the mode arrays -1 holds no
// mode.
struct SimplifiedBarcodeReaderSettings {
    uint64_t barcodeFormatIds;
    int32_t expectedBarcodesCount;
    int32_t grayscaleTransformationModes[8];
    int32_t grayscaleEnhancementModes[8];
    int32_t localizationModes[8];
    int32_t deblurModes[10];
    int32_t minResultConfidence;
    int32_t minBarcodeTextLength;
    char barcodeTextRegExPattern[256];
    int32_t maxThreadsInOneTask;
    int32_t scaleDownThreshold;
};

}  // namespace orvane
