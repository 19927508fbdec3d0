/*
 * Starts a record with all eight detector vertices marked as missing.
 */
#include "main/lvx_img_readbarcode/records/pdf417_decode_info.h"

namespace matrixcore {

PDF417DecodeInfo::PDF417DecodeInfo() {
    for (OVPoint_<int>& point : points) point.x = -1;
}

}  // namespace matrixcore
