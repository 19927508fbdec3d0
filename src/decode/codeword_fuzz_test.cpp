/*
 * Runs the Data Matrix, QR and PDF417 decoders on random or damaged input, each test for a fixed
 * time. The stream tests pass codewords straight to the bit stream decoders; the last test flips
 * modules in drawn symbols and goes through the matrix decoders. Decoded texts are not compared
 * with anything: what counts is that the calls return.
 */
#include <gtest/gtest.h>

#include <functional>

#include "main/lvx_img_readbarcode/qr/micro_qr_decoder.h"
#include "main/lvx_img_readbarcode/qr/qr_bit_stream.h"
#include "main/lvx_img_readbarcode/qr/qr_decoder.h"
#include "matrix/datamatrix/dm_bit_matrix_parser.h"
#include "matrix/datamatrix/dm_bit_stream.h"
#include "matrix/datamatrix/dm_decoder.h"
#include "pdf417/pdf417_bit_stream.h"
#include "settings/mode_values.h"
#include "testing/fuzz_run.h"
#include "testing/module_matrix.h"

// What a damaged or hostile symbol may hold: every reading ends without a text or with one, never in a crash.
namespace matrixcore {
namespace {

using orvane::MakeOVRefOfObject;
using orvane::testing::Damage;
using orvane::testing::DrawSymbol;
using orvane::testing::FuzzRun;
using orvane::testing::ToBitMatrix;

// Each test makes its own run with this limit, so the four add up.
constexpr int kSeconds = 5;

using Bytes = OVRef<OVArray<unsigned char>>;

Bytes ToBytes(const std::string& text) {
    auto bytes = MakeOVRefOfObject<OVArray<unsigned char>>(std::ptrdiff_t(text.size()));
    std::copy(text.begin(), text.end(), bytes->data());
    return bytes;
}

// Digits, capitals, mixed text, bytes above 127 and a single letter give streams of different
// make-up and length.
std::vector<std::string> SampleTexts() {
    return {"0123456789012345", "HELLO WORLD 42", "lower, Mixed & 12345678", "\x81\x82 bytes \xfe\xff", "A"};
}

// Also streams that no encoder writes: any mode may follow any other.
std::string RandomCodewords(std::mt19937& random) {
    std::string codewords;
    // Between 1 and 60 codewords, so a stream is never empty.
    for (int n = 1 + int(random() % 60); n > 0; --n) codewords += char(random());
    return codewords;
}

void FuzzStreams(const std::vector<std::string>& samples, const std::function<void(const std::string&)>& read) {
    FuzzRun run(kSeconds);
    while (run.HasTime()) {
        // About one stream in four is new, the others are damaged samples. Without samples all are
        // new, which also keeps the modulo below from dividing by zero.
        const bool isNew = samples.empty() || run.random() % 4 == 0;
        read(isNew ? RandomCodewords(run.random) : Damage(samples[run.random() % samples.size()], run.random));
    }
}

void FlipModules(BitMatrix& bits, std::mt19937& random) {
    // Up to 39 flips; a module that is hit twice turns back.
    for (int n = int(random() % 40); n > 0; --n) bits.flip(random() % bits.width, uint32_t(random() % bits.height));
}

TEST(SlowCodewordFuzz, DataMatrix) {
    std::vector<std::string> samples;
    for (const std::string& text : SampleTexts()) {
        datamatrix::BitMatrixParser parser(ToBitMatrix(DrawSymbol({"71", text, {"--binary"}})));
        ASSERT_TRUE(parser.prepare()) << text;
        // Codewords are read back from a drawn symbol, so the damage starts from a stream that an
        // encoder wrote.
        const Bytes codewords = parser.readCodewords();
        samples.emplace_back(codewords->data(), codewords->data() + codewords->size());
    }
    FuzzStreams(samples, [](const std::string& codewords) {
        std::vector<ECISegment> segments;
        datamatrix::DecodedBitStreamParser(segments).decode(ToBytes(codewords));
    });
}

TEST(SlowCodewordFuzz, QRCode) {
    FuzzStreams({}, [](const std::string& codewords) {
        // QR character count fields have different widths in versions 1 to 9, 10 to 26 and 27 to
        // 40. One version from each range makes the same bytes split up differently.
        for (const int version : {1, 10, 40}) {
            qrcode::DecodedBitStreamParser::decode(ToBytes(codewords), *qrcode::QRVersion::getVersionForNumber(version),
                                                   {});
        }
    });
}

TEST(SlowCodewordFuzz, PDF417) {
    FuzzRun run(kSeconds);
    while (run.HasTime()) {
        CodewordVector codewords;
        const int count = 1 + int(run.random() % 80);
        // The first codeword of a PDF417 symbol tells its length. Three times in four it agrees
        // with the count, otherwise it is a random value up to 928.
        codewords.emplace_back(run.random() % 4 ? count : int(run.random() % 929), 0);
        for (int i = 1; i < count; ++i) {
            // One codeword in five is drawn from 900 to 928, where the mode latches lie; an even
            // draw would land there only about 3 times in 100.
            const bool isLatch = run.random() % 5 == 0;
            codewords.emplace_back(isLatch ? 900 + int(run.random() % 29) : int(run.random() % 929), 0);
        }
        const bool isMicro = run.random() % 2;
        pdf417::DecodePDF417BitStream(codewords, int(run.random() % 9), isMicro ? count : 0, isMicro, run.random() % 2);
    }
}

TEST(SlowCodewordFuzz, SampledModules) {
    const OVRef<BitMatrix> qr = ToBitMatrix(DrawSymbol({"58", "Some text", {}}));
    const OVRef<BitMatrix> micro = ToBitMatrix(DrawSymbol({"97", "TEXT", {}}));
    const OVRef<BitMatrix> dataMatrix = ToBitMatrix(DrawSymbol({"71", "Some text", {}}));
    FuzzRun run(kSeconds);
    while (run.HasTime()) {
        // The flips stay in the matrices, so the damage adds up from round to round.
        for (const OVRef<BitMatrix>& bits : {qr, micro, dataMatrix}) FlipModules(*bits, run.random);
        qrcode::Decoder(orvane::MM_BOTH, false).decode(qr, false);
        datamatrix::Decoder(orvane::MM_BOTH).decode(dataMatrix);
        // Sides from 0 to 59 also cover empty and oblong matrices.
        datamatrix::Decoder(orvane::MM_BOTH).decode(MakeOVRefOfObject<BitMatrix>(run.random() % 60, run.random() % 60));
    }
}

}  // namespace
}  // namespace matrixcore
