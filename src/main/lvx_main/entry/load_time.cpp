#include "main/lvx_main/entry/load_time.h"

#include "main/lvx_img_readbarcode/qr/qr_format.h"
#include "main/lvx_img_readbarcode/qr/qr_version.h"
#include "matrix/datamatrix/dm_version.h"

namespace orvane::lvx {

void BuildSharedTables() {
    matrixcore::datamatrix::DMVersion::buildVersions();
    matrixcore::qrcode::QRVersion::buildVersions();
    matrixcore::qrcode::DataMask::buildDataMasks();
}

}  // namespace orvane::lvx
