#include "main/lvx_pdf417_barcodezoneformatdetection/pdf417_classifier.h"

namespace orvane::lvx {

void PDF417Classifier::ComputeFeatures() {}

bool PDF417Classifier::UpdateCodeArea(LVX_CodeArea&) { return true; }

}  // namespace orvane::lvx
