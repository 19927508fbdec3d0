/*
 * Tests the decoder against words made by an encoder of its own, which multiplies bit by bit and
 * so doesn't share the decoder's tables. Words are encoded, damaged at random places and decoded;
 * the answer must be the word sent, up to half as many errors as check words. Random words far
 * from valid ones test refusal, and the byte wrapper is tested last.
 */
#include "main/lvx_img_readbarcode/reed_solomon.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

namespace matrixcore {
namespace {

using orvane::MakeOVRefOfObject;
using Word = std::vector<int>;

OVRef<OVArray<int>> ToArray(const Word& word) {
    auto array = MakeOVRefOfObject<OVArray<int>>(word.size());
    std::copy(word.begin(), word.end(), array->data());
    return array;
}

bool Decode(const GenericGF& field, Word& word, int checkWords, int* corrected = nullptr) {
    const auto array = ToArray(word);
    const bool decoded = ReedSolomonDecoder{&field}.decode(array, checkWords, corrected);
    // Copied back after a refusal too, so that the tests can see whether the word was left alone.
    word.assign(array->data(), array->data() + array->size());
    return decoded;
}

// Shift and add, reducing whenever a leaves the field. For 9 * 9 with size 16 and 0x13, a runs
// through 9, 1, 2, 4 and the bits of b pick 9 and 4: 9 ^ 4 = 13.
int MultiplyBySchool(const GenericGF& field, int primitive, int a, int b) {
    int product = 0;
    for (; b != 0; b >>= 1) {
        if (b & 1) product ^= a;
        a <<= 1;
        if (a >= field.size) a ^= primitive;
    }
    return product;
}

// Remainder of the division by the generator polynomial, without the tables under test.
Word Encode(const GenericGF& field, int primitive, int base, Word data, int checkWords) {
    Word generator = {1};
    // The first root is 2 to the power of base.
    int root = base == 0 ? 1 : 2;
    for (int i = 0; i < checkWords; ++i, root = MultiplyBySchool(field, primitive, root, 2)) {
        generator.push_back(0);
        // Multiplies the generator by (x + root) in place. Going from the back keeps generator[k -
        // 1] at its old value until it has been used.
        for (size_t k = generator.size() - 1; k > 0; --k) {
            generator[k] ^= MultiplyBySchool(field, primitive, generator[k - 1], root);
        }
    }
    Word remainder = data;
    remainder.insert(remainder.end(), checkWords, 0);
    for (size_t i = 0; i < data.size(); ++i) {
        // The generator's leading coefficient is 1, so the term itself is the factor. Each round
        // clears one data place, and the last checkWords places end up as the remainder.
        const int factor = remainder[i];
        for (size_t k = 0; k < generator.size(); ++k) {
            remainder[i + k] ^= MultiplyBySchool(field, primitive, generator[k], factor);
        }
    }
    std::copy(remainder.begin() + data.size(), remainder.end(), std::back_inserter(data));
    return data;
}

Word Damaged(Word word, int errors, int fieldSize, std::mt19937& random) {
    std::vector<size_t> places(word.size());
    for (size_t i = 0; i < places.size(); ++i) places[i] = i;
    std::shuffle(places.begin(), places.end(), random);
    // The shuffled places are all different and the XOR value runs from 1 to fieldSize - 1, so
    // each error really changes a word. There must be no more errors than places.
    for (int i = 0; i < errors; ++i) word[places[i]] ^= 1 + static_cast<int>(random() % (fieldSize - 1));
    return word;
}

TEST(ReedSolomon, EveryFieldCorrectsHalfAsManyErrorsAsCheckWords) {
    struct Case {
        const char* name;
        const GenericGF* field;
        int primitive, base, dataWords, checkWords;
    };
    // A fixed seed gives the same words on each run.
    std::mt19937 random(7);
    for (const Case& c : {
             Case{"QR", &GenericGF::QR_CODE_FIELD_256, 0x11D, 0, 19, 7},
             Case{"QR, long block", &GenericGF::QR_CODE_FIELD_256, 0x11D, 0, 118, 30},
             Case{"DataMatrix", &GenericGF::DATA_MATRIX_FIELD_256, 0x12D, 1, 62, 36},
             Case{"MaxiCode", &GenericGF::MAXICODE_FIELD_64, 0x43, 1, 10, 10},
             Case{"Aztec mode message", &GenericGF::AZTEC_PARAM, 0x13, 1, 4, 6},
             Case{"Aztec 6 bits", &GenericGF::AZTEC_DATA_6, 0x43, 1, 12, 5},
             Case{"Aztec 8 bits", &GenericGF::AZTEC_DATA_8, 0x12D, 1, 40, 20},
             Case{"Aztec 10 bits", &GenericGF::AZTEC_DATA_10, 0x409, 1, 400, 40},
             Case{"Aztec 12 bits", &GenericGF::AZTEC_DATA_12, 0x1069, 1, 900, 30},
         }) {
        Word data(c.dataWords);
        for (int& value : data) value = static_cast<int>(random() % c.field->size);
        const Word sent = Encode(*c.field, c.primitive, c.base, data, c.checkWords);
        // Rounded down: 7 check words allow 0 to 3 errors.
        for (int errors = 0; errors <= c.checkWords / 2; ++errors) {
            Word received = Damaged(sent, errors, c.field->size, random);
            // A word without errors doesn't write the count, so it must start at 0 to match.
            int corrected = 0;
            EXPECT_TRUE(Decode(*c.field, received, c.checkWords, &corrected)) << c.name << " " << errors;
            EXPECT_EQ(received, sent) << c.name << " " << errors;
            EXPECT_EQ(corrected, errors) << c.name;
        }
    }
}

TEST(ReedSolomon, WordsBeyondRepairAreRefusedAndLeftAsTheyWere) {
    // The syndromes are 1 ^ 2 = 3 and 2 ^ 2 = 0. The locator comes out as a constant with no error
    // places, and only the final syndrome check refuses the word.
    Word short3 = {0, 0, 0, 1, 2};
    EXPECT_FALSE(Decode(GenericGF::QR_CODE_FIELD_256, short3, 2));

    std::mt19937 random(11);
    int refused = 0;
    for (int round = 0; round < 20000; ++round) {
        const GenericGF& field = round % 2 ? GenericGF::QR_CODE_FIELD_256 : GenericGF::AZTEC_PARAM;
        // Runs through 2, 3, 4, 5 and moves on after two rounds, so both fields meet each number.
        const int checkWords = 2 + round / 2 % 4;
        Word received(checkWords + 2);
        for (int& value : received) value = static_cast<int>(random() % field.size);

        Word answer = received;
        if (Decode(field, answer, checkWords)) {
            int untouched = -1;
            // An accepted answer must itself be valid: decoding it again finds nothing to mend and
            // leaves the count at -1.
            EXPECT_TRUE(Decode(field, answer, checkWords, &untouched));
            EXPECT_EQ(untouched, -1) << "the answer is no valid word";
            int changed = 0;
            for (size_t i = 0; i < received.size(); ++i) changed += answer[i] != received[i];
            // Only this field holds the decoder to half the check words; others may mend one more
            // when their number is odd.
            if (&field == &GenericGF::AZTEC_PARAM) {
                EXPECT_LE(changed, checkWords / 2);
            }
        } else {
            ++refused;
            EXPECT_EQ(answer, received);
        }
    }
    // Makes sure that the refusing branch was really exercised.
    EXPECT_GT(refused, 5000);
}

TEST(ReedSolomon, ValuesOutsideTheFieldAreRefused) {
    // 64 is one above the largest value of a field of 64.
    Word received = {3, 64, 1, 0, 0};
    EXPECT_FALSE(Decode(GenericGF::MAXICODE_FIELD_64, received, 2));
    received[1] = -1;
    EXPECT_FALSE(Decode(GenericGF::MAXICODE_FIELD_64, received, 2));
}

TEST(CorrectCodewordErrors, RepairsDataCodewordsOnly) {
    const GenericGF& field = GenericGF::DATA_MATRIX_FIELD_256;
    const Word sent = Encode(field, 0x12D, 1, {142, 164, 186}, 5);
    for (int errors = 0; errors <= 3; ++errors) {
        const auto bytes = MakeOVRefOfObject<OVArray<unsigned char>>(sent.size());
        std::copy(sent.begin(), sent.end(), bytes->data());
        // Damage starts at the last data codeword and goes on into the check codewords, so with
        // two errors there is one of each kind. Five check words can mend two.
        for (int i = 0; i < errors; ++i) (*bytes)[2 + i] ^= 0x55;
        const unsigned char damagedCheckWord = (*bytes)[3];

        // A second reference, since the call empties the one it is given and the bytes are
        // inspected afterwards.
        auto block = bytes;
        int corrected = 0;
        const bool decoded = CorrectCodewordErrors({&field}, block, 3, &corrected);
        EXPECT_FALSE(block);
        EXPECT_EQ(decoded, errors < 3);
        EXPECT_EQ((*bytes)[2], errors < 3 ? 186 : 186 ^ 0x55);
        EXPECT_EQ((*bytes)[3], damagedCheckWord);
        // The mended count includes the check codeword, although its byte isn't written back.
        EXPECT_EQ(corrected, decoded ? errors : 0);
    }
}

}  // namespace
}  // namespace matrixcore
