#pragma once

#include <string>

#include "main/lvx_img_readbarcode/qr/qr_decoder.h"
#include "main/lvx_img_readbarcode/qr/qr_version.h"
#include "main/lvx_img_readbarcode/records/bit_matrix.h"
#include "main/lvx_img_readbarcode/records/decoder_result.h"

namespace matrixcore::qrcode {

class MicroQRBitMatrixParser : public BitMatrixParser {
public:
    explicit MicroQRBitMatrixParser(OVRef<BitMatrix> bits);

    OVRef<FormatInformation> readFormatInformation() override;
    const QRVersion* readVersion() override;
    OVRef<OVArray<unsigned char>> readCodewords() override;
};

// Empty when the modules are no readable Micro QR symbol. A symbol read mirrored leaves the matrix transposed.
OVRef<DecoderResult> DecodeMicroQR(const Decoder& decoder, const OVRef<BitMatrix>& bits);

int ScoreOfMicroQRLevel(const std::string& level);  // part of a result's confidence

// Entry of the module function table.
void RunDecodeMicroQR(OVRef<DecoderResult>& out, int mirrorMode, bool noMirrorRetry, OVRef<BitMatrix> bits);

}  // namespace matrixcore::qrcode
