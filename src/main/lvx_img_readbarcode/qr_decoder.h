#pragma once

#include <vector>

#include "main/lvx_img_readbarcode/bit_matrix.h"
#include "main/lvx_img_readbarcode/decoder_result.h"
#include "main/lvx_img_readbarcode/qr_format.h"
#include "main/lvx_img_readbarcode/qr_version.h"
#include "main/lvx_img_readbarcode/result_point.h"

namespace matrixcore::qrcode {

// Reads format, version and codewords from the modules of a symbol. Works on the caller's matrix in place.
class BitMatrixParser : public OVObjectBase {
public:
    BitMatrixParser(OVRef<BitMatrix> bits, bool model1, bool noVersionInformation);

    virtual OVRef<FormatInformation> readFormatInformation();
    virtual const QRVersion* readVersion();
    virtual OVRef<OVArray<unsigned char>> readCodewords();

    void remask();     // puts the mask back that readCodewords removed
    void setMirror();  // format and version are read mirrored from now on
    void mirror();     // transposes the matrix; the codewords are read from it as it lies

    OVRef<BitMatrix> bitMatrix;
    const QRVersion* parsedVersion = nullptr;
    OVRef<FormatInformation> parsedFormatInfo;
    bool mirrored = false;
    bool noVersionInformation;  // the size alone gives the version
    bool model1;

protected:
    int copyBit(int i, int j, int word) const;
    void unmask();

private:
    const QRVersion* readVersionInformation();
    int readAlternatingPairs(const BitMatrix& functionPattern, OVArray<unsigned char>& codewords) const;
    int readModel1Groups(const BitMatrix& functionPattern, OVArray<unsigned char>& codewords) const;

    bool unmasked = false;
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

// Corner points of a symbol read as its mirror image go back into reading order.
void ApplyMirroredCorrection(bool mirrored, std::vector<OVRef<ResultPoint>>& points);

}  // namespace matrixcore::qrcode
