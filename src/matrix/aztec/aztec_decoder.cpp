#include "matrix/aztec/aztec_decoder.h"

#include <algorithm>
#include <array>
#include <utility>

#include "main/lvx_img_readbarcode/reed_solomon.h"
#include "matrix/aztec/aztec_text.h"
#include "platform/base/mathutils.h"

namespace matrixcore::aztec {
namespace {

using orvane::MakeOVRefOfObject;

constexpr int kGridDistance = 16;                 // modules between two lines of the reference grid
constexpr int kCompactCore = 11, kFullCore = 14;  // modules of a side inside the data layers, without the grid

int RawBitCount(bool compact, int layers) { return ((compact ? 88 : 112) + 16 * layers) * layers; }

struct CodewordKind {
    int lastLayers, size;
    const GenericGF* field;
};

const CodewordKind& ChooseCodewords(int layers) {
    static const CodewordKind kKinds[] = {{2, 6, &GenericGF::AZTEC_DATA_6},
                                          {8, 8, &GenericGF::AZTEC_DATA_8},
                                          {22, 10, &GenericGF::AZTEC_DATA_10},
                                          {32, 12, &GenericGF::AZTEC_DATA_12}};
    return *std::find_if(std::begin(kKinds), std::end(kKinds) - 1,
                         [layers](const CodewordKind& kind) { return layers <= kind.lastLayers; });
}

// A codeword more than the symbol's mode message tells belongs to its error correction: it obeys one more equation.
bool HasFurtherCheckCodeword(const GenericGF& field, const OVRef<OVArray<int>>& codewords, int numCheckCodewords) {
    const int root = field.expTable[numCheckCodewords + 1];
    return GenericGFPoly(&field, OVRef<OVArray<int>>(codewords)).evaluateAt(root) == 0;
}

}  // namespace

OVRef<DecoderResult> Decoder::decode(OVRef<orvane::lvx::AztecSamplerResult> symbol, int* confidence) {
    if (!symbol || !symbol->GetBitMatrix()) return {};
    compact = symbol->isCompact();
    nbLayers = symbol->getNbLayers();
    nbDataCodewords = symbol->getNbDatablocks();
    isMessageSure = symbol->isMessageSure;
    if (nbLayers < 1 || nbLayers > (compact ? 4 : 32) || nbDataCodewords < 1) return {};

    OVRef<BitMatrix> modules = symbol->GetBitMatrix();
    if (!compact) modules = removeDashedLines(*modules);
    const auto side = static_cast<uint64_t>((compact ? kCompactCore : kFullCore) + 4 * nbLayers);
    if (modules->width != side || modules->height != side) return {};

    int errorsCorrected = 0;
    if (!correctBits(extractBits(*modules), confidence, &errorsCorrected)) return {};
    std::vector<ECISegment> eciSegments;
    const std::string text = getEncodedData(dataBits, dataBitCount, eciSegments);
    if (text.empty()) return {};

    ComputeSegmentLengths(eciSegments, text);
    auto rawBytes = MakeOVRefOfObject<OVArray<unsigned char>>(static_cast<std::ptrdiff_t>(text.size()));
    std::copy(text.begin(), text.end(), rawBytes->data());
    auto result = MakeOVRefOfObject<DecoderResult>(std::move(rawBytes), text);
    result->setECISegments(eciSegments);
    result->setErrorCapacity(numCodewords);
    result->setErrorsCorrected(errorsCorrected);
    return result;
}

OVRef<BitMatrix> Decoder::removeDashedLines(const BitMatrix& modules) const {
    const auto width = static_cast<int>(modules.width), height = static_cast<int>(modules.height);
    const int centre = width / 2;
    std::vector<int> columns, rows;
    for (int x = 0; x < width; ++x) {
        if ((centre - x) % kGridDistance != 0) columns.push_back(x);
    }
    for (int y = 0; y < height; ++y) {
        if ((centre - y) % kGridDistance != 0) rows.push_back(y);
    }
    auto kept = MakeOVRefOfObject<BitMatrix>(columns.size(), rows.size());
    for (size_t y = 0; y < rows.size(); ++y) {
        for (size_t x = 0; x < columns.size(); ++x) {
            if (modules.get(columns[x], rows[y])) kept->set(x, static_cast<uint32_t>(y));
        }
    }
    return kept;
}

// Each layer is two modules thick and is read in pairs: down its left side, then along the bottom, up and back.
BitArray Decoder::extractBits(const BitMatrix& modules) const {
    BitArray raw(RawBitCount(compact, nbLayers));
    uint64_t next = 0;
    const auto take = [&](int x, int y) {
        if (modules.get(x, y)) raw.set(next);
        ++next;
    };
    int first = 0, last = static_cast<int>(modules.height) - 1;
    for (int layer = 0; layer < nbLayers; ++layer, first += 2, last -= 2) {
        const int pairs = last - first - 1;  // the corners belong to one side each
        for (int i = 0; i < pairs; ++i) {
            for (int depth : {0, 1}) take(first + depth, first + i);
        }
        for (int i = 0; i < pairs; ++i) {
            for (int depth : {0, 1}) take(first + i, last - depth);
        }
        for (int i = 0; i < pairs; ++i) {
            for (int depth : {0, 1}) take(last - depth, last - i);
        }
        for (int i = 0; i < pairs; ++i) {
            for (int depth : {0, 1}) take(last - i, first + depth);
        }
    }
    return raw;
}

bool Decoder::correctBits(const BitArray& rawBits, int* confidence, int* errorsCorrected) {
    const CodewordKind& kind = ChooseCodewords(nbLayers);
    codewordSize = kind.size;
    numCodewords = static_cast<int>(rawBits.size) / codewordSize;
    const int numCheckCodewords = numCodewords - nbDataCodewords;
    if (numCheckCodewords < 1) return false;

    auto codewords = MakeOVRefOfObject<OVArray<int>>(numCodewords);
    uint64_t next = rawBits.size % codewordSize;  // the first bits belong to no codeword
    for (int i = 0; i < numCodewords; ++i) {
        for (int bit = 0; bit < codewordSize; ++bit) (*codewords)[i] = (*codewords)[i] << 1 | int(rawBits.get(next++));
    }
    if (!ReedSolomonDecoder{kind.field}.decode(codewords, numCheckCodewords, errorsCorrected)) return false;
    // Without a reserve the corrected word may be another one than was printed.
    if (2 * *errorsCorrected >= numCheckCodewords) return false;
    // A spoilt mode message may pass for that of a symbol with more data, whose text would go on with nonsense.
    if (!isMessageSure && HasFurtherCheckCodeword(*kind.field, codewords, numCheckCodewords)) return false;

    if (confidence) {
        // What the standard recommends: 23 % and three codewords.
        const double recommended = 0.23 * numCodewords + 3.0;
        *confidence = orvane::MathUtils::truncate(100 * std::min(1.0, numCheckCodewords / recommended));
    }
    return removeStuffedBits(*codewords);
}

// A codeword of equal bits but for the last has that one only to keep it from being all equal.
bool Decoder::removeStuffedBits(const OVArray<int>& codewords) {
    const int allOnes = (1 << codewordSize) - 1;
    dataBits = BitArray(static_cast<uint64_t>(nbDataCodewords) * codewordSize);
    dataBitCount = 0;
    for (int i = 0; i < nbDataCodewords; ++i) {
        const int codeword = codewords[i];
        if (codeword == 0 || codeword == allOnes) return false;
        const bool isStuffed = codeword == 1 || codeword == allOnes - 1;
        for (int bit = codewordSize - 1; bit >= (isStuffed ? 1 : 0); --bit, ++dataBitCount) {
            if (codeword >> bit & 1) dataBits.set(dataBitCount);
        }
    }
    return true;
}

}  // namespace matrixcore::aztec
