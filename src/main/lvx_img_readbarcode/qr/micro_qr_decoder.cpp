/*
 * Decodes a Micro QR symbol from its sampled modules. DecodeMicroQR checks the size and lets
 * DecodeInMirrorMode work with DecodeMicroQRParsed, which reads version, format and codewords,
 * corrects errors and decodes the bits. The order matters, as readCodewords uses the version and
 * the format without checking them again. A failed step gives an empty result.
 */
#include "main/lvx_img_readbarcode/qr/micro_qr_decoder.h"

#include "main/lvx_img_readbarcode/qr/qr_bit_stream.h"

namespace matrixcore::qrcode {

namespace {

constexpr int kNoTimingColumn = -1;  // the timing pattern lies on the edge of the symbol

const QRVersion* VersionOfSize(uint64_t height) {
    // Sides of 11, 13, 15 and 17 give 1 to 4; Micro versions are looked up as negative numbers.
    // Even sides would round down, so DecodeMicroQR turns them away first.
    const int number = (int(height) - 9) >> 1;
    return number >= 1 && number <= 4 ? QRVersion::getVersionForNumber(-number) : nullptr;
}

// The last data codeword of M1 and M3 has four bits.
HalfCodeword FindHalfCodeword(const QRVersion& version, const ErrorCorrectionLevel& level) {
    // M1 has three data codewords, hence index 2; M3 has eleven at level L and nine at M, hence 10
    // and 8.
    if (version.versionNumber == -1) return {2, true};
    if (version.versionNumber == -3) return {level.name == "M" ? 8 : 10, true};
    return {};
}

// Symbol numbers count the levels of all versions in turn. One of a larger version tells that the grid is wrong.
bool IsSymbolNumberUpTo(int symbolNumber, const QRVersion& version) {
    // M1 has number 0, M2 has 1 and 2, M3 has 3 and 4, M4 has 5 to 7. So number 4 on a grid of M2
    // size fails, being above 2.
    constexpr int kLastOfVersion[4] = {0, 2, 4, 7};
    return symbolNumber <= kLastOfVersion[-version.versionNumber - 1];
}

// The two check codewords of M1 find errors. Used to mend one, they would turn every fiftieth damaged symbol into a
// wrong text.
bool CanMend(const QRVersion& version) { return version.versionNumber != -1; }

OVRef<DecoderResult> DecodeMicroQRParsed(const Decoder& decoder, BitMatrixParser& parser) {
    const QRVersion* version = parser.readVersion();
    if (!version) return {};
    const OVRef<FormatInformation> format = parser.readFormatInformation();
    if (!format || !IsSymbolNumberUpTo(format->level.bits, *version)) return {};
    const OVRef<OVArray<unsigned char>> codewords = parser.readCodewords();
    if (!codewords) return {};

    std::vector<std::vector<int>> positions;
    const CorrectedBlocks corrected =
        CorrectBlocks(decoder.field, DataBlock::getDataBlocks(*codewords, *version, format->level, positions));
    if (!corrected.data || (corrected.errorsCorrected > 0 && !CanMend(*version))) return {};
    OVRef<DecoderResult> result = DecodedBitStreamParser::decodeMicro(corrected.data, *version, format->level);
    if (!result) return {};
    result->setErrorCapacity(corrected.totalCodewords);
    result->setErrorsCorrected(corrected.errorsCorrected);
    return result;
}

}  // namespace

MicroQRBitMatrixParser::MicroQRBitMatrixParser(OVRef<BitMatrix> bits) : BitMatrixParser(bits, false, false) {}

OVRef<FormatInformation> MicroQRBitMatrixParser::readFormatInformation() {
    if (parsedFormatInfo) return parsedFormatInfo;
    // Eight modules along one side of the finder pattern and seven along the other make 15 bits;
    // the module at (8, 8), where both meet, is read once.
    int word = 0;
    for (int i = 1; i <= 8; i++) word = copyBit(i, 8, word);
    for (int j = 7; j >= 1; j--) word = copyBit(8, j, word);
    parsedFormatInfo = FormatInformation::decodeMicroFormatInformation(word);
    return parsedFormatInfo;
}

const QRVersion* MicroQRBitMatrixParser::readVersion() { return VersionOfSize(bitMatrix->height); }

OVRef<OVArray<unsigned char>> MicroQRBitMatrixParser::readCodewords() {
    const OVRef<BitMatrix> functionPattern = uncoverData();
    if (!functionPattern) return {};
    const QRVersion& version = *readVersion();
    CodewordCollector codewords(version.totalCodewords, FindHalfCodeword(version, parsedFormatInfo->level));
    codewords.addColumnPairs(*bitMatrix, *functionPattern, kNoTimingColumn);
    return codewords.finish();
}

OVRef<DecoderResult> DecodeMicroQR(const Decoder& decoder, const OVRef<BitMatrix>& bits) {
    // The smallest symbol, M1, has 11 modules a side and each version adds two, so valid sides are
    // odd.
    if (!bits || bits->width != bits->height || bits->height < 11 || bits->height % 2 == 0) return {};
    MicroQRBitMatrixParser parser(bits);
    return DecodeInMirrorMode(decoder, parser, DecodeMicroQRParsed);
}

int ScoreOfMicroQRLevel(const std::string& level) {
    if (level == "Q") return 100;
    if (level == "M") return 90;
    // A level of another name ranks below L.
    return level == "L" ? 80 : 70;
}

void RunDecodeMicroQR(OVRef<DecoderResult>& out, int mirrorMode, bool noMirrorRetry, OVRef<BitMatrix> bits) {
    Decoder decoder(mirrorMode, false);
    decoder.noMirrorRetry = noMirrorRetry;
    out = DecodeMicroQR(decoder, bits);
}

}  // namespace matrixcore::qrcode
