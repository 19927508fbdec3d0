#pragma once

#include <cstdint>
#include <vector>

#include "main/lvx_img_readbarcode/records/bit_matrix.h"
#include "main/lvx_img_readbarcode/records/decoder_result.h"
#include "main/lvx_img_readbarcode/reed_solomon.h"

namespace matrixcore::qrcode {

class ECB : public OVObjectBase {
public:
    ECB(int count, int dataCodewords) : count(count), dataCodewords(dataCodewords) {}
    int count;
    int dataCodewords;
};

class ECBlocks : public OVObjectBase {
public:
    ECBlocks(int ecCodewordsPerBlock, OVRef<ECB> blocks);
    ECBlocks(int ecCodewordsPerBlock, OVRef<ECB> blocks1, OVRef<ECB> blocks2);
    int ecCodewordsPerBlock;
    std::vector<OVRef<ECB>> ecBlocks;
};

class QRVersion : public OVObjectBase {
public:
    static void buildVersions();
    int getDimensionForVersion() const;
    static QRVersion* getProvisionalVersionForDimension(int dimension);
    static QRVersion* decodeVersionInformation(int versionBits);
    static QRVersion* getVersionForNumber(int versionNumber);
    OVRef<BitMatrix> buildFunctionPattern() const;

    bool isModel1() const { return versionNumber > kModel1Offset; }

    static constexpr int kModel1Offset = 40;  // Model 1 versions are numbered from here on
    int versionNumber = 0;                    // 1..40; 41..54 Model 1; -1..-4 Micro QR M1..M4
    std::vector<int> alignmentPatternCenters;
    std::vector<OVRef<ECBlocks>> ecBlocks;  // L, M, Q, H; empty where the level does not exist
    uint32_t totalCodewords = 0;
    bool isMicro = false;
};

// Built by the caller before each decode.
struct Decoder {
    Decoder(int mirrorMode, bool model1) : model1(model1), mirrorMode(mirrorMode) {}
    OVRef<DecoderResult> decode(OVRef<BitMatrix> bits, bool noVersionInformation);

    const GenericGF* field = &GenericGF::QR_CODE_FIELD_256;
    bool noMirrorRetry = false;
    bool model1;  // in: try Model 1 first; out: the symbol was read as Model 1
    int mirrorMode;
};

}  // namespace matrixcore::qrcode
