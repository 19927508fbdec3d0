/*
 * Turns a grid of modules into a decoded result: the parser reads the codewords, they are split
 * into blocks, each block is corrected, and the data is put back in order for the bit stream
 * parser. The mirror mode decides whether the grid is read as it is, mirrored, or mirrored as a
 * second try. Each step that fails ends in a null result, except that a failure at the first block
 * may lead to the mirrored reading.
 */
#include "matrix/datamatrix/dm_decoder.h"

#include <algorithm>
#include <vector>

#include "matrix/datamatrix/dm_bit_matrix_parser.h"
#include "matrix/datamatrix/dm_bit_stream.h"
#include "settings/mode_values.h"

namespace matrixcore::datamatrix {
namespace {

using orvane::MakeOVRefOfObject;

// Printers of 144 x 144 symbols disagree on which block a check codeword belongs to.
constexpr int kAmbiguousVersion = 24;
// With ten blocks, block 0 takes the check codewords of block 2, and block 9 those of block 1.
constexpr size_t kPairingShift = 2;

struct CorrectedSymbol {
    OVRef<OVArray<unsigned char>> data;
    int errorsCorrected = 0;
    int errorCapacity = 0;  // later blocks count less; readers grade confidence by it
};

// Failure at the first block is kept apart because only that one allows a mirrored retry. Once a
// block has been corrected, the direction of reading is not in doubt.
enum class Correction { kDone, kFailedAtFirstBlock, kFailed };

bool PrepareMirrored(BitMatrixParser& parser) {
    parser.mirrored = true;
    parser.failed = !parser.prepare();
    return !parser.failed;
}

// Whether a first reading can start; `mayRetryMirrored` tells whether a second one may follow it.
bool PrepareFirstReading(BitMatrixParser& parser, uint32_t mirrorMode, bool& mayRetryMirrored) {
    parser.failed = !parser.prepare();
    mayRetryMirrored = mirrorMode != orvane::MM_NORMAL && mirrorMode != orvane::MM_MIRROR;
    if (mirrorMode == orvane::MM_MIRROR) return PrepareMirrored(parser);
    if (!parser.failed) return true;
    if (mirrorMode != orvane::MM_BOTH) return false;
    // The mirrored reading is used up here, so decode must not start it again.
    mayRetryMirrored = false;
    return PrepareMirrored(parser);
}

// The block with the check codewords of the block that other printers pair it with.
OVRef<OVArray<unsigned char>> PairOtherwise(const std::vector<OVRef<DataBlock>>& blocks, size_t k) {
    const DataBlock& block = *blocks[k];
    const DataBlock& other = *blocks[(k + kPairingShift) % blocks.size()];
    const auto length = static_cast<std::ptrdiff_t>(block.codewords->size());
    // A new array, so the block keeps its own check codewords for the block that is paired with
    // it.
    auto paired = MakeOVRefOfObject<OVArray<unsigned char>>(length);
    unsigned char* checkCodewords = std::copy_n(block.codewords->data(), block.numDataCodewords, paired->data());
    std::copy_n(other.codewords->data() + other.numDataCodewords, length - block.numDataCodewords, checkCodewords);
    return paired;
}

Correction CorrectBlocks(const ReedSolomonDecoder& decoder, const std::vector<OVRef<DataBlock>>& blocks,
                         bool isAmbiguous, CorrectedSymbol& symbol) {
    int dataCodewords = 0;
    for (const OVRef<DataBlock>& block : blocks) dataCodewords += block->numDataCodewords;
    symbol.data = MakeOVRefOfObject<OVArray<unsigned char>>(dataCodewords);

    bool pairsOtherwise = false;
    for (size_t k = 0; k < blocks.size(); ++k) {
        OVRef<OVArray<unsigned char>> codewords = blocks[k]->codewords;
        const int numData = blocks[k]->numDataCodewords;
        // Three blocks of 10 codewords give 10, then 30, then 70.
        symbol.errorCapacity = static_cast<int>(codewords->size()) + 2 * symbol.errorCapacity;

        int errors = 0;
        // Shares its array with codewords, which is read again below for the corrected data.
        OVRef<OVArray<unsigned char>> lent = codewords;
        bool corrected = !pairsOtherwise && CorrectCodewordErrors(decoder, lent, numData, &errors);
        // The first block settles the pairing for the whole symbol. If it is corrected as read,
        // later blocks never try the other pairing; if not, they use only that one.
        if (!corrected && isAmbiguous && (k == 0 || pairsOtherwise)) {
            codewords = lent = PairOtherwise(blocks, k);
            errors = 0;
            corrected = pairsOtherwise = CorrectCodewordErrors(decoder, lent, numData, &errors);
        }
        if (!corrected) return k == 0 ? Correction::kFailedAtFirstBlock : Correction::kFailed;

        symbol.errorsCorrected += errors;
        // Undoes the interleaving: with ten blocks, codeword 2 of block 3 goes to 23. The index
        // stays inside the array only if longer blocks come first and are longer by no more than
        // one.
        for (int i = 0; i < numData; ++i) (*symbol.data)[k + i * blocks.size()] = (*codewords)[i];
    }
    return Correction::kDone;
}

Correction ReadSymbol(const ReedSolomonDecoder& decoder, BitMatrixParser& parser, CorrectedSymbol& symbol) {
    const OVRef<OVArray<unsigned char>> codewords = parser.readCodewords();
    if (!codewords) return Correction::kFailed;
    const std::vector<OVRef<DataBlock>> blocks = DataBlock::getDataBlocks(*codewords, *parser.version);
    if (blocks.empty()) return Correction::kFailed;
    return CorrectBlocks(decoder, blocks, parser.version->versionNumber == kAmbiguousVersion, symbol);
}

}  // namespace

Decoder::Decoder(uint32_t mirrorMode) : rsDecoder{&GenericGF::DATA_MATRIX_FIELD_256}, mirrorMode(mirrorMode) {}

OVRef<DecoderResult> Decoder::decode(OVRef<BitMatrix> bits) const {
    if (!bits) return {};
    BitMatrixParser parser(bits);
    bool mayRetryMirrored = false;
    if (!PrepareFirstReading(parser, mirrorMode, mayRetryMirrored)) return {};

    CorrectedSymbol symbol;
    Correction correction = ReadSymbol(rsDecoder, parser, symbol);
    if (correction == Correction::kFailedAtFirstBlock && mayRetryMirrored && PrepareMirrored(parser)) {
        // The failed reading has already added to the error capacity, which must not carry over
        // into the second one.
        symbol = {};
        correction = ReadSymbol(rsDecoder, parser, symbol);
    }
    if (correction != Correction::kDone) return {};

    std::vector<ECISegment> eciSegments;
    OVRef<DecoderResult> result = DecodedBitStreamParser(eciSegments).decode(std::move(symbol.data));
    if (!result) return {};
    result->setErrorCapacity(symbol.errorCapacity);
    result->setErrorsCorrected(symbol.errorsCorrected);
    result->extraData = parser.version;
    result->mirroredSymbol = parser.mirrored;
    result->setECISegments(eciSegments);
    return result;
}

}  // namespace matrixcore::datamatrix
