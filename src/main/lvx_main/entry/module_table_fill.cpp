#include "main/lvx_main/entry/module_table_fill.h"

#include "main/lvx_img_readbarcode/micro_qr_decoder.h"
#include "main/lvx_img_readbarcode/micro_qr_sampler.h"

namespace orvane::lvx {

void FillModuleFunctionTable(ModuleFunctionTable& table) {
    table.RunDecodeMicroQR = matrixcore::qrcode::RunDecodeMicroQR;
    table.SampleMicroQRCode = SampleMicroQRCode;
}

}  // namespace orvane::lvx
