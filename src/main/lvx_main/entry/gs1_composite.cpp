#include "main/lvx_main/entry/gs1_composite.h"

namespace orvane::lvx {

void CompleteGS1Composite(BarcodeDecodeSectionProcesser&, OVRef<DecodeBarcodeObject>&,
                          const OVRef<LVXDecodeResultAndTransformMat>&, LocalizedBarcodeObject&) {}

}  // namespace orvane::lvx
