#pragma once

#include "main/lvx_img_readbarcode/bit_matrix.h"
#include "main/lvx_img_readbarcode/decoder_result.h"
#include "main/lvx_img_readbarcode/qr_format.h"
#include "main/lvx_img_readbarcode/qr_version.h"

namespace matrixcore::qrcode {

// Turns the corrected data codewords into text. Character sets are recorded, not converted.
class DecodedBitStreamParser {
public:
    // Empty when the stream is malformed or holds no text.
    static OVRef<DecoderResult> decode(const OVRef<OVArray<unsigned char>>& bytes, const QRVersion& version,
                                       const ErrorCorrectionLevel& level);
    static OVRef<DecoderResult> decodeMicro(const OVRef<OVArray<unsigned char>>& bytes, const QRVersion& version,
                                            const ErrorCorrectionLevel& level);
};

}  // namespace matrixcore::qrcode
