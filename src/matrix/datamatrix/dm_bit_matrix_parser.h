#pragma once

#include <vector>

#include "main/lvx_img_readbarcode/records/bit_matrix.h"
#include "matrix/datamatrix/dm_version.h"

namespace matrixcore::datamatrix {

// Takes the codewords out of a sampled symbol, as it stands or mirrored.
class BitMatrixParser : public OVObjectBase {
public:
    explicit BitMatrixParser(const OVRef<BitMatrix>& bits) : bitMatrix(bits) {}

    bool prepare();  // for the current `mirrored`; false when no symbol has such a matrix
    OVRef<OVArray<unsigned char>> readCodewords();

    OVRef<BitMatrix> mappingBitMatrix;  // data regions joined without their borders
    OVRef<BitMatrix> bitMatrix;
    OVRef<DMVersion> version;
    OVRef<BitMatrix> readMappingMatrix;  // modules that the walk has used
    bool mirrored = false;
    bool failed = false;  // the last prepare, kept here by the decoder

private:
    struct Position {
        int row, column;
    };

    OVRef<BitMatrix> extractDataRegion() const;
    bool isSymbolModuleSet(int row, int column) const;
    bool readModule(int row, int column);
    unsigned char readCodeword(const Position (&modules)[8]);
    unsigned char readUtah(int row, int column);
    bool readCorner(int row, int column, unsigned& cornersRead, unsigned char& codeword);
    bool isFree(int row, int column) const;

    int mRows = 0, mColumns = 0;  // of the mapping matrix
};

// One error-correction block: its data codewords, then its check codewords.
class DataBlock : public OVObjectBase {
public:
    DataBlock(int numDataCodewords, int length)
        : numDataCodewords(numDataCodewords), codewords(orvane::MakeOVRefOfObject<OVArray<unsigned char>>(length)) {}

    // Empty when the codewords don't fill the version's blocks exactly.
    static std::vector<OVRef<DataBlock>> getDataBlocks(const OVArray<unsigned char>& rawCodewords,
                                                       const DMVersion& version);

    int numDataCodewords;
    OVRef<OVArray<unsigned char>> codewords;
};

}  // namespace matrixcore::datamatrix
