/*
 * Holds what a decoder hands on: the text, the bytes behind it, correction figures and
 * symbol-specific extras, together with the bit reader for walking through codeword bytes.
 * DecoderResult starts with defaults that mean nothing is known, and its fields are public, so
 * they can be filled in by setter or directly. The segment lists refer to byte positions in the
 * text, so a change to the text makes them stale.
 */
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "main/lvx_img_readbarcode/records/bit_matrix.h"
#include "main/lvx_img_readbarcode/records/result.h"

namespace matrixcore {

namespace pdf417 {
class PDF417ResultMetadata : public OVObjectBase {
public:
    int segmentIndex = -1;
    int segmentCount = 0;
    // While this is empty, GetTextWithMacroPrefix returns the plain text.
    std::string fileId;
    std::vector<int> optionalData;
    bool lastSegment = false;
};
}  // namespace pdf417

class DecoderResult : public OVObjectBase {
public:
    using ByteSegments = ArrayRef<ArrayRef<unsigned char>>;

    // Takes over the caller's reference to rawBytes, while the text, segments and level are
    // copied.
    DecoderResult(OVRef<OVArray<unsigned char>>&& rawBytes, const std::string& text, const ByteSegments& byteSegments,
                  const std::string& ecLevel, int structuredAppendParity, int structuredAppendSequence);
    DecoderResult(OVRef<OVArray<unsigned char>>&& rawBytes, const std::string& text);

    OVRef<OVArray<unsigned char>> getRawBytes() const { return rawBytes; }
    const std::string& getText() const { return text; }
    int getErrorsCorrected() const { return errorsCorrected; }
    void setErrorsCorrected(int value) { errorsCorrected = value; }
    int getErrorCapacity() const { return errorCapacity; }
    void setErrorCapacity(int value) { errorCapacity = value; }
    int getDataCodewords() const { return dataCodewords; }
    void setDataCodewords(int value) { dataCodewords = value; }
    int getErasures() const { return erasures; }
    void setErasures(int value) { erasures = value; }
    // Despite its name, this sets rows, and the next setter sets columns.
    void setDeblurIntA(int value) { rows = value; }
    void setDeblurIntB(int value) { columns = value; }
    void setDeblurScore(float value) { score = value; }
    // The conversion drops the fraction: 87.9 gives 87.
    int getDeblurRawScoreRounded() const { return int(rawScore); }
    std::string getECLevel() const { return ecLevel; }
    int getStructuredAppendParity() const { return structuredAppendParity; }
    int getStructuredAppendSequence() const { return structuredAppendSequence; }
    // Comes back as the base type, so the caller must know which class was stored before casting.
    OVRef<OVObjectBase> getExtraData() const { return extraData; }
    void setECISegments(const std::vector<ECISegment>& value);
    bool isMirroredSymbol() const { return mirroredSymbol; }
    OVRef<OVArray<unsigned char>> GetTextWithMacroPrefix() const;

    OVRef<OVArray<unsigned char>> rawBytes;
    std::string text;
    ByteSegments byteSegments;
    std::string ecLevel;                      // "L", "M", "Q", "H"; a digit for DataMatrix ECC 000-140
    OVRef<OVArray<unsigned char>> codewords;  // after correction, in stream order
    int errorCapacity = 0;                    // all codewords of the symbol; DataMatrix: weighted by block
    int dataCodewords = 0;
    int errorsCorrected = 0;
    int erasures = 0;
    int dataMask = 0;                   // QR
    int structuredAppendParity = -1;    // -1 = none
    // With mode 3, position 1 and 4 symbols this is 768 + 16 + 3 = 787.
    int structuredAppendSequence = -1;  // mode << 8 | position << 4 | count - 1
    OVRef<pdf417::PDF417ResultMetadata> pdf417Metadata;
    OVRef<OVObjectBase> extraData;  // DataMatrix: the symbol's DMVersion
    int rows = 0, columns = 0;      // PDF417 deblurring
    bool decoderFlag = false;       // PDF417: a linked composite component
    bool mirroredSymbol = false;
    float score = 0;     // PDF417 deblurring, 0..100
    float rawScore = 0;  // PDF417 deblurring
    std::vector<ECISegment> eciSegments, charsetRuns;
};

// Reads bit fields in sequence from an array it holds by reference. The next bit is given by
// byteOffset and bitOffset together, and readBits moves both on.
class BitSource : public OVObjectBase {
public:
    // Reading begins in byte 0, so bitOffset skips leading bits of that byte. It is not checked
    // here, and a value outside 0..7 would spoil the shifts in readBits.
    BitSource(const OVRef<OVArray<unsigned char>>& bytes, int bitOffset) : bytes(bytes), bitOffset(bitOffset) {}
    bool readBits(int numBits, uint32_t* out);

    OVRef<OVArray<unsigned char>> bytes;
    uint64_t byteOffset = 0;
    int bitOffset;  // 0..7
};

// Wraps a text in an OVObjectBase so that it can be passed where such an object is expected.
class String : public OVObjectBase {
public:
    explicit String(const std::string& text) : text(text) {}
    const std::string& getText() const { return text; }

private:
    std::string text;
};

// Needs the segments in ascending order of start and overwrites their lengths. Starts count bytes,
// not characters, and an empty list is left as it is.
void ComputeSegmentLengths(std::vector<ECISegment>& segments, const std::string& text);

}  // namespace matrixcore
