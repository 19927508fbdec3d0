#include "main/lvx_barcodezoneformatdetection/databar_classifier.h"

namespace orvane::lvx {

void DataBarClassifier::ComputeFeatures() {}

bool DataBarClassifier::UpdateCodeArea(LVX_CodeArea&) { return true; }

}  // namespace orvane::lvx
