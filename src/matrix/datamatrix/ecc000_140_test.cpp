/*
 * Draws symbols with the test encoder and reads them back through one helper that turns a null
 * result into a plain word. Damaged and mirrored symbols are made by flipping or moving modules of
 * the drawn ones, and the placement table tells which module holds a given stream bit. Refusals
 * are tested with blank matrices of wrong sizes and with a stream that holds zeros after its
 * identifier.
 */
#include "matrix/datamatrix/ecc000_140.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "settings/mode_values.h"
#include "testing/old_datamatrix.h"

namespace matrixcore::datamatrix {
namespace {

using orvane::MakeOVRefOfObject;
using orvane::testing::OldDataMatrixEncoder;

// Reflects across the diagonal from bottom left to top right: on a side of 9, (0, 0) goes to (8,
// 8) and (8, 0) stays. The width bounds both loops, so the symbol must be square.
OVRef<BitMatrix> Mirrored(const BitMatrix& symbol) {
    const auto last = static_cast<uint32_t>(symbol.width - 1);
    auto mirrored = MakeOVRefOfObject<BitMatrix>(symbol.width, symbol.height);
    for (uint32_t y = 0; y <= last; ++y) {
        for (uint32_t x = 0; x <= last; ++x) {
            if (symbol.get(x, y)) mirrored->set(last - y, last - x);
        }
    }
    return mirrored;
}

std::string Decode(const OVRef<BitMatrix>& symbol, uint32_t mirrorMode, std::string* level = nullptr) {
    Ecc000To140State state{.mirrorMode = mirrorMode};
    const OVRef<DecoderResult> result = DecodeDataMatrixEcc000To140(state, symbol);
    if (result && level) *level = result->getECLevel();
    return result ? result->getText() : "nothing";
}

TEST(Ecc000To140, PlacesTheSmallestSymbolAsPublished) {
    const std::vector<uint16_t> published{2,  45, 10, 38, 24, 21, 1,  12, 40, 26, 5,  33, 19, 47, 22, 31, 29,
                                          15, 43, 8,  36, 34, 20, 48, 13, 41, 27, 6,  44, 9,  37, 23, 17, 30,
                                          16, 39, 25, 4,  32, 18, 46, 11, 0,  28, 14, 42, 7,  35, 3};
    EXPECT_EQ(GetEcc000To140Placement(9), published);
}

TEST(Ecc000To140, ReadsEveryLevelWithTheErrorsThatItCorrects) {
    struct Case {
        uint32_t level;
        const char* name;
        int errors;
    };
    const std::string text = "Old 42";
    for (const Case& c :
         {Case{ECC_000, "0", 0}, {ECC_050, "1", 1}, {ECC_080, "2", 2}, {ECC_100, "3", 3}, {ECC_140, "4", 3}}) {
        const OVRef<BitMatrix> symbol = OldDataMatrixEncoder(c.level, text).Draw();
        std::string level;
        EXPECT_EQ(Decode(symbol, orvane::MM_NORMAL, &level), text) << "level " << c.name;
        EXPECT_EQ(level, c.name);
        // The mirrored copies are taken before the flips below, which change the symbol in place.
        EXPECT_EQ(Decode(Mirrored(*symbol), orvane::MM_NORMAL), "nothing") << "level " << c.name;
        EXPECT_EQ(Decode(Mirrored(*symbol), orvane::MM_BOTH), text) << "level " << c.name;
        // Far apart in the stream, and behind the identifier.
        const std::vector<uint16_t>& places = GetEcc000To140Placement(static_cast<int>(symbol->width));
        for (int i = 0; i < c.errors; ++i) {
            // On a side of 9, bit 25 is at index 36 = 5 * 7 + 1, which is module (2, 6) once the
            // border is added. The symbol must be big enough to hold the bit, or find returns the
            // end and the flip hits the bottom border.
            const auto at = std::find(places.begin(), places.end(), 25 + 30 * i) - places.begin();
            const auto inner = static_cast<ptrdiff_t>(symbol->width - 2);
            symbol->flip(1 + at % inner, static_cast<uint32_t>(1 + at / inner));
        }
        EXPECT_EQ(Decode(symbol, orvane::MM_NORMAL), text) << c.errors << " errors at level " << c.name;
    }
}

// With eight successors a path, the right one often waits for its slot.
TEST(Ecc000To140, ReadsCleanSymbolsOfAnyText) {
    constexpr int kTexts = 200;
    std::mt19937 random(4);
    int read = 0;
    for (int i = 0; i < kTexts; ++i) {
        // Lengths run from 1 to 20 and characters from '0' to 'z'. The fixed seed gives the same
        // texts on each run.
        std::string text(1 + i % 20, ' ');
        for (char& letter : text) letter = static_cast<char>('0' + random() % 75);
        read += Decode(OldDataMatrixEncoder(ECC_050, text).Draw(), orvane::MM_NORMAL) == text;
    }
    EXPECT_EQ(read, kTexts);
}

TEST(Ecc000To140, RefusesWhatIsNoSuchSymbol) {
    // An even side, one above 49, unequal sides and one below 9.
    for (const auto& [width, height] : {std::pair{10, 10}, {51, 51}, {9, 11}, {7, 7}}) {
        EXPECT_EQ(Decode(MakeOVRefOfObject<BitMatrix>(width, height), orvane::MM_BOTH), "nothing") << width;
    }
    // An identifier with nothing behind it.
    auto identifierAlone = MakeOVRefOfObject<BitMatrix>(9, 9);
    const std::vector<uint16_t>& places = GetEcc000To140Placement(9);
    for (size_t i = 0; i < places.size(); ++i) {
        const size_t bit = places[i];
        const bool isSet = bit < 19 && (0x38E3F >> (18 - bit) & 1);
        // An exclusive or with the pattern, highest bit first, so taking the pattern off again
        // leaves the 19 identifier bits and then zeros.
        if (isSet != ((GetEcc000To140Pattern(bit / 8) >> (7 - bit % 8) & 1) != 0)) {
            identifierAlone->set(1 + i % 7, static_cast<uint32_t>(1 + i / 7));
        }
    }
    EXPECT_EQ(Decode(identifierAlone, orvane::MM_NORMAL), "nothing");
}

}  // namespace
}  // namespace matrixcore::datamatrix
