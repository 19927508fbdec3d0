#include "main/lvx_main/entry/pharmacode_attempt.h"

namespace orvane::lvx {

void TryTwoTrackPharmacode(BarcodeDecodeSectionProcesser&, OVRef<DecodeBarcodeObject>&, LocalizedBarcodeObject&) {}

}  // namespace orvane::lvx
