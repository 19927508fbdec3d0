#include "matrix/dotcode/dotcode_driver.h"

namespace orvane::lvx {

bool DecodeDotCodeArea(DotCodeDecodeRequest*) { return false; }

}  // namespace orvane::lvx
