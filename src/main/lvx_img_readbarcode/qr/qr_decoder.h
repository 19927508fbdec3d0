#pragma once

#include <vector>

#include "main/lvx_img_readbarcode/qr/qr_format.h"
#include "main/lvx_img_readbarcode/qr/qr_version.h"
#include "main/lvx_img_readbarcode/records/bit_matrix.h"
#include "main/lvx_img_readbarcode/records/decoder_result.h"
#include "main/lvx_img_readbarcode/records/result_point.h"

namespace matrixcore::qrcode {

// One codeword of a symbol may have four modules only.
struct HalfCodeword {
    int index = -1;
    bool inHighBits = false;  // else in the low ones
};

// Puts modules together to codewords, most significant bit first.
class CodewordCollector {
public:
    CodewordCollector(uint32_t totalCodewords, HalfCodeword half)
        : codewords(orvane::MakeOVRefOfObject<OVArray<unsigned char>>(totalCodewords)), half(half) {}

    void add(bool dark);
    // The data modules in pairs of columns from the right, read up and down in turn.
    void addColumnPairs(const BitMatrix& modules, const BitMatrix& functionPattern, int timingColumn);
    OVRef<OVArray<unsigned char>> finish() const;  // empty when there were too few or too many modules

private:
    OVRef<OVArray<unsigned char>> codewords;
    HalfCodeword half;
    int count = 0;
    int bits = 0;
    int value = 0;
};

// Reads format, version and codewords from the modules of a symbol. Works on the caller's matrix in place.
class BitMatrixParser : public OVObjectBase {
public:
    BitMatrixParser(OVRef<BitMatrix> bits, bool model1, bool noVersionInformation)
        : bitMatrix(bits), noVersionInformation(noVersionInformation), model1(model1) {}

    virtual OVRef<FormatInformation> readFormatInformation();
    virtual const QRVersion* readVersion();
    virtual OVRef<OVArray<unsigned char>> readCodewords();

    void unmask();
    void remask();       // does nothing unless the mask was removed
    void setMirror();    // format and version are read mirrored from now on
    void mirror();       // transposes the matrix; the codewords are read from it as it lies
    void undoChanges();  // after a failure

    OVRef<BitMatrix> bitMatrix;
    const QRVersion* parsedVersion = nullptr;
    OVRef<FormatInformation> parsedFormatInfo;
    bool mirrored = false;
    bool noVersionInformation = false;  // the size alone gives the version
    bool model1 = false;

protected:
    int copyBit(int i, int j, int word) const;
    // Takes the mask away and tells which modules hold no data. Empty without format or version.
    OVRef<BitMatrix> uncoverData();

private:
    const QRVersion* readVersionInformation();

    bool unmasked = false;
    bool transposed = false;
};

// Empty unless the height is at least 21 and 1 more than a multiple of 4, and the matrix square.
OVRef<BitMatrixParser> CreateBitMatrixParser(const OVRef<BitMatrix>& bits, bool model1, bool noVersionInformation);

// One Reed-Solomon block: data codewords, then error-correction codewords.
class DataBlock : public OVObjectBase {
public:
    DataBlock(int numDataCodewords, int size)
        : numDataCodewords(numDataCodewords), codewords(orvane::MakeOVRefOfObject<OVArray<unsigned char>>(size)) {}

    // positions[b][i]: where codeword i of block b stands in the stream. Empty when the stream does not fit.
    static std::vector<OVRef<DataBlock>> getDataBlocks(const OVArray<unsigned char>& rawCodewords,
                                                       const QRVersion& version, const ErrorCorrectionLevel& level,
                                                       std::vector<std::vector<int>>& positions);

    int numDataCodewords;
    OVRef<OVArray<unsigned char>> codewords;
};

// All blocks of a symbol after correction.
struct CorrectedBlocks {
    OVRef<OVArray<unsigned char>> data;  // empty when a block could not be corrected
    int totalCodewords = 0;
    int errorsCorrected = 0;
};
CorrectedBlocks CorrectBlocks(const GenericGF* field, const std::vector<OVRef<DataBlock>>& blocks);

// Reads the symbol as it lies, mirrored, or first the one and then the other, as the decoder's mirror mode says.
// Without a result the matrix is as it was before.
OVRef<DecoderResult> DecodeInMirrorMode(const Decoder& decoder, BitMatrixParser& parser,
                                        OVRef<DecoderResult> (*decodeParsed)(const Decoder&, BitMatrixParser&));

// Corner points of a symbol read as its mirror image go back into reading order.
void ApplyMirroredCorrection(bool mirrored, std::vector<OVRef<ResultPoint>>& points);

}  // namespace matrixcore::qrcode
