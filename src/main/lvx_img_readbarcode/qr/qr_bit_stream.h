#pragma once

#include "main/lvx_img_readbarcode/qr/qr_format.h"
#include "main/lvx_img_readbarcode/qr/qr_version.h"
#include "main/lvx_img_readbarcode/records/bit_matrix.h"
#include "main/lvx_img_readbarcode/records/decoder_result.h"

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
