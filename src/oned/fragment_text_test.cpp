/*
 * Checks how character values become text, without any picture or row. Helpers for each code turn
 * a short notation into start, character and stop units, and the fragment decoder then works on
 * those units. The tables of cases cover code sets, shifts, check characters and number sets, with
 * refusals beside the readings. Most expected texts follow from the arithmetic of the code in
 * question, so a new case needs matching check characters.
 */
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "oned/characters/character_candidates.h"
#include "oned/characters/fragment_ean_upc.h"
#include "oned/oned_decoder_base.h"
#include "oned/sequence/unit_sequence.h"
#include "settings/format_families.h"
#include "settings/format_specification.h"

namespace orvane::lvx {
namespace {

// A complete unit sequence made of character values, decoded without any row.
class Sequence {
public:
    // `format` chooses the fragment decoder, while `requested` is what the caller is said to have
    // asked for; they differ where one decoder serves several formats. The decoder points to
    // `hints`, and `hints` to `specifications`, so a specification pushed later still reaches the
    // next decoding.
    explicit Sequence(uint64_t format, uint64_t requested = 0) {
        hints.formats = requested != 0 ? requested : format;
        hints.specifications = &specifications;
        decoder.mHints = &hints;
        decoder.mBarcodeFormat = format;
        decoder.GetFragmentDecoder(true)->FillFragmentParams(params, 0, 0);
    }
    void Add(int kind, int value, int score = 90) {
        int index = -1;
        OnedUnit& unit = decoder.NewUnit(index);
        unit.mKind = kind;
        AddChoice(unit, value, score);
        decoder.mUnitSequence.push_back(index);
    }
    void AddChoice(OnedUnit& unit, int value, int score) {
        // Takes the first free place, so candidates keep the order in which they were added, and
        // that place is the index `Decode` is given.
        OnedPattern& pattern = unit.mCandidates[CountCandidates(unit)];
        pattern.mSymbolValue = value;
        pattern.mScore = pattern.mMatchScore = score;
        // The table is flat, one run of widths per value. Start, stop and guard units get no
        // widths, nor do values beyond the table.
        if (params.patternTable && unit.mKind == OUK_CHARACTER && value < params.patternCount) {
            pattern.mElementCount = params.elementsPerPattern;
            std::copy_n(params.patternTable + value * params.elementsPerPattern, params.elementsPerPattern,
                        pattern.mValues);
        }
    }
    // `choices` tells which candidate to take, counted from the first character; without it the
    // first candidates count. The results are members that aren't cleared here between two calls.
    bool Decode(const std::vector<int>& choices = {}) {
        RefreshPatternCharacters(decoder);
        return decoder.mFragmentDecoder->DecodeCharacters(&decoder, text, rawText, choices, modules, flag, score, mean);
    }

    LVX_BarcodeFormatSpecification specification;
    std::vector<LVX_BarcodeFormatSpecification*> specifications;
    DecodeHints hints;
    LVXOnedDecoderBase decoder;
    OnedFragmentParams params;
    std::string text, rawText;
    std::vector<int> modules;
    bool flag = false;
    int score = 100, mean = 0;
};

// Start rows 3 to 5 are sets A to C; the check character is added.
Sequence Code128(int startRow, const std::vector<int>& values) {
    // The start character counts as 100 + `startRow`, and each value is weighted by its position.
    // For "Aa" in set B that is 104 + 1 * 33 + 2 * 65 = 267, and 267 % 103 gives the check
    // character 61.
    Sequence sequence(BF_CODE_128);
    sequence.Add(OUK_START, startRow);
    int sum = 100 + startRow, position = 0;
    for (int value : values) {
        sum += ++position * value;
        sequence.Add(OUK_CHARACTER, value);
    }
    sequence.Add(OUK_CHARACTER, sum % 103);
    sequence.Add(OUK_STOP, 3);
    return sequence;
}

TEST(Code128Text, FollowsCodeSets) {
    struct Case {
        const char* name;
        int startRow;
        std::vector<int> values;
        std::string text;
    };
    // The meaning of a value depends on the set in force: 65 is "a" in set B but the control
    // character 1 in set A, and 99 changes to set C except within set C, where it is the pair
    // "99".
    constexpr int kA = 33, kLowerA = 65, kShift = 98, kFnc1 = 102, kFnc4InB = 100, kCodeAInB = 101, kCodeC = 99;
    // FNC4 adds 128 to one character, so "a" (97) becomes 0xE1; given twice it holds on, and a
    // single one then exempts one character. FNC1 shows as {GS} in a text that begins with it, and
    // is left out otherwise. Some literals are split because a hex escape would swallow the digits
    // or letters behind it.
    for (const Case& c : std::vector<Case>{
             {"set B", 4, {kA, kLowerA}, "Aa"},
             {"set A has controls", 3, {kA, 77, 74}, "A\r\n"},
             {"set C has pairs", 5, {0, 99}, "0099"},
             {"shift lasts for one character", 4, {kShift, 74, 74}, "\nj"},
             {"change of set",
              4,
              {kLowerA, kCodeAInB, 65, kCodeC, 12},
              "a\x01"
              "12"},
             {"one character of the upper half",
              4,
              {kFnc4InB, kLowerA, kLowerA},
              "\xE1"
              "a"},
             {"upper half until further notice",
              4,
              {kFnc4InB, kFnc4InB, kLowerA, kFnc4InB, kLowerA, kLowerA},
              "\xE1"
              "a\xE1"},
             {"GS1", 5, {kFnc1, 1, kFnc1, 2}, "{GS}01{GS}02"},
             {"function inside", 5, {1, kFnc1, 2}, "0102"},
         }) {
        Sequence sequence = Code128(c.startRow, c.values);
        EXPECT_TRUE(sequence.Decode()) << c.name;
        EXPECT_EQ(sequence.text, c.text) << c.name;
    }
}

TEST(Code128Text, WrongCheckCharacterRefuses) {
    Sequence sequence = Code128(4, {33, 34});
    // Index 0 is the start unit, so this is the first character. Its value 35 instead of 33 raises
    // the weighted sum by 2, which no longer fits the check character; the second candidate puts
    // that right.
    OnedUnit& character = sequence.decoder.mUnits[sequence.decoder.mUnitSequence[1]];
    character.mCandidates[0].mSymbolValue = 35;
    EXPECT_FALSE(sequence.Decode());
    EXPECT_TRUE(sequence.modules.empty());
    sequence.AddChoice(character, 33, 80);
    EXPECT_FALSE(sequence.Decode({0}));
    EXPECT_TRUE(sequence.Decode({1}));
    EXPECT_EQ(sequence.text, "AB");
}

TEST(Code128Text, RawTextHasSeparatorsAndTheCheckCharacterOnRequest) {
    Sequence sequence = Code128(5, {102, 12});
    ASSERT_TRUE(sequence.Decode());
    // Just the beginning is compared, as the check character may follow. With a default
    // specification in the list, the raw text has to end with the data.
    EXPECT_EQ(sequence.rawText.substr(0, 3),
              "\x1D"
              "12");
    const std::string checked = sequence.rawText;
    sequence.specifications.push_back(&sequence.specification);
    ASSERT_TRUE(sequence.Decode());
    EXPECT_EQ(sequence.rawText,
              "\x1D"
              "12");
    EXPECT_GE(checked.size(), sequence.rawText.size());
}

Sequence Code39(const std::string& characters, uint64_t requested) {
    // The place in the alphabet is the character's value, so `characters` may hold nothing that is
    // missing here.
    const std::string alphabet = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ-. $/+%";
    Sequence sequence(BF_CODE_39, requested);
    sequence.Add(OUK_START, 7);
    for (char c : characters) sequence.Add(OUK_CHARACTER, static_cast<int>(alphabet.find(c)));
    sequence.Add(OUK_STOP, 5);
    return sequence;
}

TEST(Code39Text, ReadsFullAsciiOnlyWhereItIsValid) {
    struct Case {
        const char* name;
        uint64_t requested;
        std::string characters, text;
        uint64_t format = BF_CODE_39;
    };
    // With both formats asked for, full ASCII is taken if every shift is valid, else the
    // characters stay as they are. Code 32 is a number to base 32 without vowels: 0, C, S, S, B, D
    // are 0, 11, 24, 24, 10, 12, which make 12345676, padded to nine digits behind an "A".
    for (const Case& c : std::vector<Case>{
             {"plain", BF_CODE_39, "+A+B", "+A+B"},
             {"full ASCII", BF_CODE_39_EXTENDED, "+A/AB$M$J", "a!B\r\n"},
             {"both, valid", kCode39Formats, "+A+B", "ab"},
             {"both, a shift that changes nothing", kCode39Formats, "A$1", "A$1"},
             {"both, a shift at the end", kCode39Formats, "AB+", "AB+"},
             {"full ASCII, a shift at the end", BF_CODE_39_EXTENDED, "AB+", "AB"},
             {"Code 32", kCode39Formats | BF_CODE_32, "0CSSBD", "A012345676", BF_CODE_32},
             {"Code 32 not asked for", kCode39Formats, "0CSSBD", "0CSSBD"},
             {"no Code 32 of two characters", kCode39Formats | BF_CODE_32, "14", "14"},
         }) {
        Sequence sequence = Code39(c.characters, c.requested);
        EXPECT_TRUE(sequence.Decode()) << c.name;
        EXPECT_EQ(sequence.text, c.text) << c.name;
        EXPECT_EQ(sequence.decoder.mBarcodeFormat, c.format) << c.name;
    }
}

Sequence Digits(uint64_t format, const std::string& digits) {
    Sequence sequence(format);
    sequence.Add(OUK_START, 0);
    // The dash is a character of Code 11, where it counts as 10 in the check sum.
    for (char c : digits) sequence.Add(OUK_CHARACTER, c == '-' ? 10 : c - '0');
    sequence.Add(OUK_STOP, 0);
    return sequence;
}

TEST(CheckDigits, AreVerifiedAsAsked) {
    struct Case {
        uint64_t format;
        int scheme;  // of MSI; of Code 11 whether to verify
        std::string text;
        bool isRight;
    };
    // The check digits stay in the text. For "123-45" Code 11 weights from the right: 5 * 1 + 4 *
    // 2 + 10 * 3 + 3 * 4 + 2 * 5 + 1 * 6 = 71, and 71 % 11 = 5 is the last digit.
    for (const Case& c : std::vector<Case>{
             {BF_MSI_CODE, MSICCDC_MOD_10, "12345674", true},
             {BF_MSI_CODE, MSICCDC_MOD_10, "12345675", false},
             {BF_MSI_CODE, MSICCDC_NO_CHECK_DIGIT, "12345675", true},
             {BF_MSI_CODE, MSICCDC_MOD_11, "9438", false},
             {BF_MSI_CODE, MSICCDC_MOD_11, "943457840", true},
             {BF_MSI_CODE, MSICCDC_MOD_1010, "123456741", true},
             {BF_MSI_CODE, MSICCDC_MOD_1010, "123456742", false},
             {BF_MSI_CODE, MSICCDC_MOD_1110, "12", false},
             {BF_CODE_11, 1, "123-455", true},
             {BF_CODE_11, 1, "123-456", false},
             {BF_CODE_11, 0, "123-456", true},
         }) {
        Sequence sequence = Digits(c.format, c.text);
        sequence.specifications.push_back(&sequence.specification);
        if (c.format == BF_MSI_CODE) sequence.specification.msiCodeCheckDigitCalculation = c.scheme;
        if (c.format == BF_CODE_11) sequence.specification.verifyCheckDigit = c.scheme;
        EXPECT_EQ(sequence.Decode(), c.isRight) << c.text << ", scheme " << c.scheme;
        if (c.isRight) {
            EXPECT_EQ(sequence.text, c.text);
        }
    }
}

// The characters as printed: a to d are the shifts, the last two the check characters.
Sequence Code93(const std::string& characters) {
    const std::string alphabet = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ-. $/+%abcd";
    Sequence sequence(BF_CODE_93);
    sequence.Add(OUK_START, 2);
    for (char c : characters) sequence.Add(OUK_CHARACTER, static_cast<int>(alphabet.find(c)));
    sequence.Add(OUK_STOP, 2);
    return sequence;
}

TEST(Code93Text, ResolvesShiftsOfCheckedText) {
    struct Case {
        const char* name;
        std::string characters, text;  // empty = refused
    };
    // Both check characters are weighted sums modulo 47. For "TEST93" the first sum is 464, which
    // leaves 41, the "+"; with that included the second is 617, which leaves 6. A shift with
    // nothing behind it stays in the text as its own letter.
    for (const Case& c : std::vector<Case>{
             {"plain", "TEST93+6", "TEST93"},
             {"shifted characters", "dAcZaJBW", "a:\n"},
             {"a shift at the end", "12d6E", "12d"},
             {"wrong second check character", "TEST93+7", ""},
             {"wrong first check character", "TEST93-1", ""},
             {"no first check character", "A", ""},
         }) {
        Sequence sequence = Code93(c.characters);
        EXPECT_EQ(sequence.Decode(), !c.text.empty()) << c.name;
        if (!c.text.empty()) {
            EXPECT_EQ(sequence.text, c.text) << c.name;
        }
    }
}

TEST(TelepenText, ReadsPairsOfDigits) {
    struct Case {
        const char* name;
        uint64_t requested;
        std::vector<int> values;
        std::string text;  // empty = refused
        uint64_t format = 0;
    };
    // As numbers, 27 to 126 are the pairs 00 to 99, 18 is "1X", and 16 changes to ASCII for the
    // rest. A 5 is no pair, so it is refused unless plain Telepen was asked for too.
    for (const Case& c : std::vector<Case>{
             {"plain", BF_TELEPEN, {'A', '\n', 'b'}, "A\nb", BF_TELEPEN},
             {"pairs", BF_TELEPEN_NUMERIC, {27, 36, 126, 18}, "0009991X", BF_TELEPEN_NUMERIC},
             {"ASCII behind the pairs", BF_TELEPEN_NUMERIC, {28, 16, 'A', 'b'}, "01Ab", BF_TELEPEN_NUMERIC},
             {"no pairs", BF_TELEPEN_NUMERIC, {5}, ""},
             {"pairs, plain asked for too", kTelepenFormats, {28}, "01", BF_TELEPEN_NUMERIC},
             {"no pairs, plain asked for too", kTelepenFormats, {5}, "\x05", BF_TELEPEN},
         }) {
        Sequence sequence(BF_TELEPEN, c.requested);
        // Set after the constructor has chosen the decoder by plain Telepen. Where both formats
        // are set here, decoding has to settle on one of them.
        sequence.decoder.mBarcodeFormat = c.requested;
        sequence.Add(OUK_START, 13);
        int sum = 0;
        for (int value : c.values) {
            sum += value;
            sequence.Add(OUK_CHARACTER, value);
        }
        // Brings the sum of all values to a multiple of 127: 65 + 10 + 98 = 173 leaves 46, so the
        // check character is 81.
        sequence.Add(OUK_CHARACTER, 127 - sum % 127);
        sequence.Add(OUK_STOP, 10);
        ASSERT_EQ(sequence.Decode(), !c.text.empty()) << c.name;
        if (c.text.empty()) continue;
        EXPECT_EQ(sequence.text, c.text) << c.name;
        EXPECT_EQ(sequence.decoder.mBarcodeFormat, c.format) << c.name;
    }
}

TEST(TextOfAnyCode, NeedsCharactersBetweenStartAndStop) {
    for (uint64_t format : {BF_CODE_128, BF_CODE_39, BF_CODE_93, BF_CODABAR, BF_ITF, BF_INDUSTRIAL_25, BF_MATRIX_25,
                            BF_EAN_13, BF_EAN_8, BF_UPC_E, BF_CODE_11, BF_MSI_CODE, BF_TELEPEN}) {
        Sequence sequence(format);
        sequence.Add(OUK_START, 3);
        sequence.Add(OUK_STOP, 3);
        EXPECT_FALSE(sequence.Decode()) << std::hex << format;
    }
}

TEST(ItfText, PairsShareTheirElements) {
    Sequence sequence = Digits(BF_ITF, "08");
    ASSERT_TRUE(sequence.Decode());
    EXPECT_EQ(sequence.text, "08");
    // Skips the four elements of the start. The bars of the pair are the 0 (1 1 3 3 1), the spaces
    // between them the 8 (3 1 1 3 1).
    const std::vector<int> pair(sequence.modules.begin() + 4, sequence.modules.begin() + 14);
    EXPECT_EQ(pair, (std::vector<int>{1, 3, 1, 1, 3, 1, 3, 3, 1, 1}));
}

TEST(EanUpcText, NumberSetsTellWhatIsntPrinted) {
    struct Case {
        const char* name;
        uint64_t format;
        std::vector<int> rows;  // digit, +10 for number set B; -1 middle guard
        std::string text;       // empty = refused
    };
    // The sets A B B A A B of the left half stand for the first digit 5, and no digit has a
    // pattern that begins with B. For UPC-E they give the check digit, here 5, which the digits
    // must confirm. Add-ons are checked by their sets too: 12 % 4 = 0 wants A A.
    for (const Case& c : std::vector<Case>{
             {"EAN-13", BF_EAN_13, {9, 10, 11, 2, 3, 14, -1, 1, 2, 3, 4, 5, 7}, "5901234123457"},
             {"unknown first digit", BF_EAN_13, {19, 0, 1, 2, 3, 4, -1, 1, 2, 3, 4, 5, 7}, ""},
             {"eight digits after all", BF_EAN_13, {9, 6, 3, 8, -1, 5, 0, 7, 4}, "96385074"},
             {"EAN-8 upside down", BF_EAN_8, {19, 16, 13, 18, -1, 5, 0, 7, 4}, ""},
             {"UPC-E", BF_UPC_E, {11, 2, 3, 14, 15, 6}, "01234565"},
             {"UPC-E, wrong digit", BF_UPC_E, {11, 2, 3, 14, 15, 7}, ""},
             {"two-digit add-on", kAddOnFormats, {1, 2}, "12"},
             {"two-digit add-on, wrong number set", kAddOnFormats, {1, 12}, ""},
             {"five-digit add-on", kAddOnFormats, {15, 2, 14, 9, 5}, "52495"},
         }) {
        Sequence sequence(c.format);
        sequence.Add(OUK_START, 0);
        for (int row : c.rows) sequence.Add(row < 0 ? OUK_MIDDLE_GUARD : OUK_CHARACTER, row < 0 ? 1000 : row);
        // Add-ons have no stop pattern.
        if (c.format != kAddOnFormats) sequence.Add(OUK_STOP, 0);
        EXPECT_EQ(sequence.Decode(), !c.text.empty()) << c.name;
        if (!c.text.empty()) {
            EXPECT_EQ(sequence.text, c.text) << c.name;
        }
    }
    // The sixth digit behind the leading 0 tells where zeros were left out: 6 stands itself behind
    // four zeros, while 1 moves up behind the first two digits, with four zeros after it.
    EXPECT_EQ(ExpandUpcEToUpcA("01234565"), "012345000065");
    EXPECT_EQ(ExpandUpcEToUpcA("04252614"), "042100005264");
}

TEST(FragmentChoice, IsByExactFormat) {
    // Two formats joined at will have no decoder, even though each has one of its own. Related
    // formats share a single object, hence the comparison of addresses.
    EXPECT_EQ(SelectFragmentDecoder(BF_CODE_39 | BF_CODE_128), nullptr);
    EXPECT_EQ(SelectFragmentDecoder(BF_GS1_DATABAR_TRUNCATED), nullptr);
    EXPECT_EQ(SelectFragmentDecoder(BF_CODE_32), SelectFragmentDecoder(BF_CODE_39));
    EXPECT_EQ(SelectFragmentDecoder(kEanUpcAFormats), SelectFragmentDecoder(BF_UPC_E));
}

}  // namespace
}  // namespace orvane::lvx
