/*
 * Decodes a sampled symbol from its module matrix. CreateBitMatrixParser checks the size,
 * DecodeInMirrorMode chooses between the matrix as it is and its transposed form, and DecodeParsed
 * goes from format and version through codewords and error correction to the text. The parser
 * unmasks and transposes the caller's matrix in place and notes both in flags. Masking is put back
 * in either case, but the transposition is undone only on failure. The format has to be read
 * before the version, because it can change the model.
 */
#include "main/lvx_img_readbarcode/qr/qr_decoder.h"

#include <algorithm>
#include <utility>

#include "main/lvx_img_readbarcode/qr/qr_bit_stream.h"
#include "main/lvx_img_readbarcode/reed_solomon.h"
#include "settings/mode_values.h"

namespace matrixcore::qrcode {

using orvane::MakeOVRefOfObject;

namespace {

// Column 6 holds the vertical timing pattern, so column groups step over it. Version information
// is read from version 7 on; smaller symbols are told by their size.
constexpr int kTimingColumn = 6;
constexpr int kFirstVersionWithInformation = 7;
constexpr int kLastModel1Version = 14;

// Model 1 symbols are read in groups of columns, each from the bottom up.
void AddModel1Groups(const BitMatrix& modules, const BitMatrix& functionPattern, CodewordCollector& codewords) {
    constexpr int kNarrowGroups = 2;      // at the right edge
    constexpr int kNarrowFromColumn = 8;  // and at the left one
    const int dimension = int(modules.height);
    int group = 0;
    for (int right = dimension - 1; right >= 0; group++) {
        if (right == kTimingColumn) right--;
        // The two groups at the right edge and those from column 8 on to the left are two columns
        // wide, the others four. With dimension 21 the groups start at columns 20, 18, 16, 12, 8,
        // 5, 3 and 1.
        const int width = group < kNarrowGroups || right <= kNarrowFromColumn ? 2 : 4;
        for (int row = dimension - 1; row >= 0; row--) {
            for (int column = right; column > right - width; column--) {
                if (!functionPattern.get(column, row)) codewords.add(modules.get(column, row));
            }
        }
        right -= width;
    }
}

// Unused codewords at the end: some levels of Model 1 symbols don't fill the last ones.
int MostUnusedCodewords(const QRVersion& version) { return version.isModel1() ? 4 : 0; }

OVRef<DecoderResult> DecodeParsed(const Decoder& decoder, BitMatrixParser& parser) {
    // Comes first because it may clear the parser's model1, on which readVersion depends.
    const OVRef<FormatInformation> format = parser.readFormatInformation();
    if (!format) return {};
    const QRVersion* version = parser.readVersion();
    if (!version) return {};
    const OVRef<OVArray<unsigned char>> codewords = parser.readCodewords();
    if (!codewords) return {};

    std::vector<std::vector<int>> positions;
    const std::vector<OVRef<DataBlock>> blocks =
        DataBlock::getDataBlocks(*codewords, *version, format->level, positions);
    // If the blocks couldn't be laid out the list is empty, and CorrectBlocks then returns no
    // data.
    const CorrectedBlocks corrected = CorrectBlocks(decoder.field, blocks);
    if (!corrected.data) return {};
    OVRef<DecoderResult> result = DecodedBitStreamParser::decode(corrected.data, *version, format->level);
    if (!result) return {};

    // Writes the corrected values back in symbol order, using the index each one was taken from.
    // This relies on the correction having changed the blocks' own arrays.
    for (size_t b = 0; b < blocks.size(); b++) {
        for (size_t i = 0; i < positions[b].size(); i++) (*codewords)[positions[b][i]] = (*blocks[b]->codewords)[i];
    }
    result->codewords = codewords;
    result->setErrorCapacity(corrected.totalCodewords);
    result->setErrorsCorrected(corrected.errorsCorrected);
    result->dataMask = format->dataMask;
    return result;
}

}  // namespace

// Collects modules into codewords, highest bit first. The codeword at half.index is complete after
// four bits, which go to its high or low half.
void CodewordCollector::add(bool dark) {
    value = value << 1 | int(dark);
    const bool isHalf = count == half.index;
    if (++bits < (isHalf ? 4 : 8)) return;
    if (isHalf && half.inHighBits) value <<= 4;
    // Codewords past the end are counted but not stored, so finish can tell that there were too
    // many.
    if (count < int(codewords->size())) (*codewords)[count] = static_cast<unsigned char>(value);
    count++;
    bits = value = 0;
}

// Walks pairs of columns from the right, alternating between up and down, and takes the right
// module before the left one. The direction changes with each pair, also across the timing column.
void CodewordCollector::addColumnPairs(const BitMatrix& modules, const BitMatrix& functionPattern, int timingColumn) {
    const int dimension = int(modules.height);
    bool upwards = true;
    for (int right = dimension - 1; right > 0; right -= 2, upwards = !upwards) {
        if (right == timingColumn) right--;
        for (int step = 0; step < dimension; step++) {
            const int row = upwards ? dimension - 1 - step : step;
            if (!functionPattern.get(right, row)) add(modules.get(right, row));
            if (!functionPattern.get(right - 1, row)) add(modules.get(right - 1, row));
        }
    }
}

// Too few or too many codewords both give an empty result. Single bits left over after the last
// full codeword are ignored.
OVRef<OVArray<unsigned char>> CodewordCollector::finish() const {
    return count == int(codewords->size()) ? codewords : OVRef<OVArray<unsigned char>>();
}

// Appends one module to the word. With mirrored set the coordinates are swapped, which lets format
// and version be read before the matrix itself is transposed.
int BitMatrixParser::copyBit(int i, int j, int word) const {
    return word << 1 | int(mirrored ? bitMatrix->get(j, i) : bitMatrix->get(i, j));
}

OVRef<FormatInformation> BitMatrixParser::readFormatInformation() {
    if (parsedFormatInfo) return parsedFormatInfo;

    // First copy of the 15 format bits, 6 + 3 + 6, skipping row and column 6 because the timing
    // patterns run there.
    int aroundTopLeft = 0;
    for (int i = 0; i < 6; i++) aroundTopLeft = copyBit(i, 8, aroundTopLeft);
    aroundTopLeft = copyBit(7, 8, aroundTopLeft);
    aroundTopLeft = copyBit(8, 8, aroundTopLeft);
    aroundTopLeft = copyBit(8, 7, aroundTopLeft);
    for (int j = 5; j >= 0; j--) aroundTopLeft = copyBit(8, j, aroundTopLeft);

    const int dimension = int(bitMatrix->height);
    // Second copy, split into 7 and 8 bits. With dimension 21 it takes rows 20 to 14 of column 8,
    // then columns 13 to 20 of row 8.
    int besideOthers = 0;
    for (int j = dimension - 1; j >= dimension - 7; j--) besideOthers = copyBit(8, j, besideOthers);
    for (int i = dimension - 8; i < dimension; i++) besideOthers = copyBit(i, 8, besideOthers);

    parsedFormatInfo = FormatInformation::decodeFormatInformation(aroundTopLeft, besideOthers, model1);
    // A symbol that doesn't read as Model 1 gets a second try as an ordinary one. Clearing model1
    // then switches version lookup and codeword order too.
    if (!parsedFormatInfo && model1) {
        parsedFormatInfo = FormatInformation::decodeFormatInformation(aroundTopLeft, besideOthers, false);
        if (parsedFormatInfo) model1 = false;
    }
    return parsedFormatInfo;
}

const QRVersion* BitMatrixParser::readVersionInformation() {
    const int dimension = int(bitMatrix->height);
    const auto isOfThisSize = [&](const QRVersion* version) {
        return version && version->getDimensionForVersion() == dimension;
    };

    // The two copies are 6 by 3 modules each and transposed to one another, so one loop with
    // swapped coordinates reads both.
    int topRight = 0, bottomLeft = 0;
    for (int far = 5; far >= 0; far--) {
        for (int near = dimension - 9; near >= dimension - 11; near--) {
            topRight = copyBit(near, far, topRight);
            bottomLeft = copyBit(far, near, bottomLeft);
        }
    }
    const QRVersion* version = QRVersion::decodeVersionInformation(topRight);
    // The second copy is also used when the first decodes to a version of another size, since the
    // matrix dimension is known.
    if (!isOfThisSize(version)) version = QRVersion::decodeVersionInformation(bottomLeft);
    return isOfThisSize(version) ? version : nullptr;
}

const QRVersion* BitMatrixParser::readVersion() {
    if (parsedVersion) return parsedVersion;
    // The side is 17 + 4 * version modules long, so 45 gives 7.
    const int provisional = (int(bitMatrix->height) - 17) / 4;
    if (model1) {
        return provisional >= 1 && provisional <= kLastModel1Version
                   ? QRVersion::getVersionForNumber(provisional + QRVersion::kModel1Offset)
                   : nullptr;
    }
    // Here the size alone decides, either because the symbol is too small or because the caller
    // asked for it.
    if (provisional < kFirstVersionWithInformation || noVersionInformation) {
        return QRVersion::getProvisionalVersionForDimension(int(bitMatrix->height));
    }
    parsedVersion = readVersionInformation();
    return parsedVersion;
}

OVRef<BitMatrix> BitMatrixParser::uncoverData() {
    if (!readFormatInformation()) return {};
    const QRVersion* version = readVersion();  // the format decides between the models
    if (!version) return {};
    const OVRef<BitMatrix> functionPattern = version->buildFunctionPattern();
    // Unmasking comes last, after everything that can fail, so a failure here leaves the matrix as
    // it was.
    if (functionPattern) unmask();
    return functionPattern;
}

OVRef<OVArray<unsigned char>> BitMatrixParser::readCodewords() {
    const OVRef<BitMatrix> functionPattern = uncoverData();
    if (!functionPattern) return {};
    const uint32_t totalCodewords = readVersion()->totalCodewords;
    if (model1) {
        // The first codeword of Model 1 has four bits and keeps them in its low half, which
        // matches the bit stream decoder starting at bit 4.
        CodewordCollector codewords(totalCodewords, {0, false});
        AddModel1Groups(*bitMatrix, *functionPattern, codewords);
        return codewords.finish();
    }
    CodewordCollector codewords(totalCodewords, {});
    codewords.addColumnPairs(*bitMatrix, *functionPattern, kTimingColumn);
    return codewords.finish();
}

// Masking is an exclusive or, so the same call applies and removes it. It needs parsedFormatInfo,
// so remask has to run before setMirror clears that.
void BitMatrixParser::unmask() {
    DataMask::forReference(parsedFormatInfo->dataMask).unmaskBitMatrix(*bitMatrix, int(bitMatrix->width));
    unmasked = !unmasked;
}

void BitMatrixParser::remask() {
    if (unmasked) unmask();
}

void BitMatrixParser::setMirror() {
    parsedVersion = nullptr;
    parsedFormatInfo.Reset();
    mirrored = true;
}

// Transposes the matrix along its main diagonal. Starting y at x + 1 visits each pair once, and
// flipping both modules of an unequal pair swaps them.
void BitMatrixParser::mirror() {
    for (uint64_t x = 0; x < bitMatrix->width; x++) {
        for (uint64_t y = x + 1; y < bitMatrix->height; y++) {
            if (bitMatrix->get(x, y) == bitMatrix->get(y, x)) continue;
            bitMatrix->flip(x, uint32_t(y));
            bitMatrix->flip(y, uint32_t(x));
        }
    }
    transposed = !transposed;
}

void BitMatrixParser::undoChanges() {
    // Must precede the transposition, because the mask is tied to row and column and some patterns
    // aren't symmetric.
    remask();
    if (transposed) mirror();
}

OVRef<BitMatrixParser> CreateBitMatrixParser(const OVRef<BitMatrix>& bits, bool model1, bool noVersionInformation) {
    // Sizes are 21, 25, 29 and so on, always 1 more than a multiple of 4. The column walks rely on
    // this.
    if (!bits || bits->width != bits->height || bits->height < 21 || bits->height % 4 != 1) return {};
    return MakeOVRefOfObject<BitMatrixParser>(bits, model1, noVersionInformation);
}

// Undoes the interleaving of the codewords and notes in positions where each one came from. The
// result is empty when the level has no structure or the number of codewords doesn't fit.
std::vector<OVRef<DataBlock>> DataBlock::getDataBlocks(const OVArray<unsigned char>& rawCodewords,
                                                       const QRVersion& version, const ErrorCorrectionLevel& level,
                                                       std::vector<std::vector<int>>& positions) {
    positions.clear();
    const OVRef<ECBlocks> structure = version.ecBlocks[level.ordinal];
    if (!structure) return {};

    std::vector<OVRef<DataBlock>> blocks;
    int needed = 0, longestData = 0;
    for (const OVRef<ECB>& group : structure->ecBlocks) {
        const int size = structure->ecCodewordsPerBlock + group->dataCodewords;
        for (int i = 0; i < group->count; i++) {
            blocks.push_back(MakeOVRefOfObject<DataBlock>(group->dataCodewords, size));
            positions.emplace_back(size);
        }
        needed += size * group->count;
        longestData = std::max(longestData, group->dataCodewords);
    }
    const int unused = int(rawCodewords.size()) - needed;
    if (unused < 0 || unused > MostUnusedCodewords(version)) return {};

    int position = 0;
    const auto takeNextFor = [&](size_t block, int index) {
        (*blocks[block]->codewords)[index] = rawCodewords[position];
        positions[block][index] = position++;
    };
    for (int i = 0; i < longestData; i++) {
        for (size_t b = 0; b < blocks.size(); b++) {
            // Blocks can differ in data length. With 15 and 16 data codewords, the last round
            // takes from the longer blocks only.
            if (i < blocks[b]->numDataCodewords) takeNextFor(b, i);
        }
    }
    // Error correction codewords follow all the data and are equally many in each block, so no
    // length check is needed.
    for (int i = 0; i < structure->ecCodewordsPerBlock; i++) {
        for (size_t b = 0; b < blocks.size(); b++) takeNextFor(b, blocks[b]->numDataCodewords + i);
    }
    return blocks;
}

CorrectedBlocks CorrectBlocks(const GenericGF* field, const std::vector<OVRef<DataBlock>>& blocks) {
    const ReedSolomonDecoder decoder{field};
    CorrectedBlocks corrected;
    int dataCodewords = 0;
    for (const OVRef<DataBlock>& block : blocks) {
        int errors = 0;
        OVRef<OVArray<unsigned char>> codewords = block->codewords;
        // One block that can't be corrected fails the whole symbol.
        if (!CorrectCodewordErrors(decoder, codewords, block->numDataCodewords, &errors)) return {};
        corrected.errorsCorrected += errors;
        corrected.totalCodewords += int(block->codewords->size());
        dataCodewords += block->numDataCodewords;
    }
    // Also catches an empty list of blocks.
    if (dataCodewords == 0) return {};

    corrected.data = MakeOVRefOfObject<OVArray<unsigned char>>(dataCodewords);
    unsigned char* end = corrected.data->data();
    for (const OVRef<DataBlock>& block : blocks) {
        end = std::copy_n(block->codewords->data(), block->numDataCodewords, end);
    }
    return corrected;
}

// Tries the readings that mirrorMode allows, the plain one first. The decoding step is a
// parameter, so the order of masking and transposing is kept in one place.
OVRef<DecoderResult> DecodeInMirrorMode(const Decoder& decoder, BitMatrixParser& parser,
                                        OVRef<DecoderResult> (*decodeParsed)(const Decoder&, BitMatrixParser&)) {
    OVRef<DecoderResult> result;
    const int mode = decoder.mirrorMode;
    if (mode == orvane::MM_NORMAL || mode == orvane::MM_BOTH) {
        result = decodeParsed(decoder, parser);
        // Needed before a mirrored attempt, which must start from the masked matrix.
        parser.remask();
    }
    const bool readMirrored = mode == orvane::MM_MIRROR || (mode == orvane::MM_BOTH && !decoder.noMirrorRetry);
    if (!result && readMirrored) {
        // The plain attempt may have cleared the parser's model1, so the decoder's setting is
        // restored.
        if (decoder.model1) parser.model1 = true;
        parser.setMirror();
        // Both are read with swapped coordinates and then cached. After mirror() such a read would
        // swap twice, so DecodeParsed depends on the cached values.
        if (parser.readFormatInformation() && parser.readVersion()) {
            parser.mirror();
            result = decodeParsed(decoder, parser);
        }
    }
    if (!result) {
        parser.undoChanges();
        return {};
    }
    parser.remask();
    result->mirroredSymbol = parser.mirrored;
    return result;
}

OVRef<DecoderResult> Decoder::decode(OVRef<BitMatrix> bits, bool noVersionInformation) {
    const OVRef<BitMatrixParser> parser = CreateBitMatrixParser(bits, model1, noVersionInformation);
    if (!parser) return {};
    OVRef<DecoderResult> result = DecodeInMirrorMode(*this, *parser, DecodeParsed);
    // Carries a fallback from Model 1 over to later calls on this decoder, even if this decoding
    // failed.
    model1 = parser->model1;
    return result;
}

// Transposing exchanges the two corners off the diagonal, so points 0 and 2 trade places and point
// 1 stays. Lists with fewer than three points are left alone.
void ApplyMirroredCorrection(bool mirrored, std::vector<OVRef<ResultPoint>>& points) {
    if (mirrored && points.size() >= 3) std::swap(points[0], points[2]);
}

}  // namespace matrixcore::qrcode
