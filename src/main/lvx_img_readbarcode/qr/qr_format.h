#pragma once

#include <string>

#include "main/lvx_img_readbarcode/records/bit_matrix.h"

namespace matrixcore::qrcode {

struct ErrorCorrectionLevel {
    int ordinal = 0;  // index into QRVersion::ecBlocks: L, M, Q, H
    int bits = 0;     // level indicator; Micro QR: symbol number 0..7
    std::string name;
};

// What the 15 format bits of a symbol say.
class FormatInformation : public OVObjectBase {
public:
    FormatInformation(int value, bool isMicro);

    // Two copies of the word are printed in a QR code, one in a Micro QR code. Empty when no word is near.
    static OVRef<FormatInformation> decodeFormatInformation(int maskedBits1, int maskedBits2, bool model1);
    static OVRef<FormatInformation> decodeMicroFormatInformation(int maskedBits);

    ErrorCorrectionLevel level;
    int dataMask;  // QR mask reference 0..7, also for Micro QR
    bool isMicro;
};

class DataMask : public OVObjectBase {
public:
    static void buildDataMasks();
    static const DataMask& forReference(int reference);  // 0..7

    virtual bool isMasked(int row, int column) const = 0;
    // Flips the masked modules; a second call restores them.
    virtual void unmaskBitMatrix(BitMatrix& bits, int dimension) const = 0;
};

}  // namespace matrixcore::qrcode
