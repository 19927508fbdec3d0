/*
 * Checks the conversion to UTF-8 against the system's iconv, and against fixed results where the
 * two are meant to differ or the input is broken. Convert runs the measuring and the writing
 * function on the same bytes and expects them to agree, so each test that uses it covers both.
 * SystemConverter supplies the expected text for single codes, and Translate for whole texts. The
 * tests go through single bytes, pairs, four-byte codes and the Unicode encodings, then through
 * damaged input and refused arguments.
 */
#include "main/lvx_img_readbarcode/eciconv/eciconv.h"

#include <gtest/gtest.h>
#include <iconv.h>

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <map>
#include <string>
#include <vector>

namespace {

// The default comparison takes in both members, so a right text with a wrong result code still
// fails.
struct Converted {
    int result;
    std::string text;
    bool operator==(const Converted&) const = default;
};

// Measures, allocates exactly that much and converts. The string carries its length, so `bytes`
// may contain zeros.
Converted Convert(int eci, const std::string& bytes) {
    const auto* source = reinterpret_cast<const unsigned char*>(bytes.data());
    int length = 0, written = 0;
    const int counted = eciconv_dest_len_utf8(eci, source, static_cast<int>(bytes.size()), 0, 0, &length);
    std::string text(static_cast<size_t>(length), '?');
    const int result = eciconv_eci_to_utf8(eci, source, static_cast<int>(bytes.size()), 0, 0,
                                           reinterpret_cast<unsigned char*>(text.data()), &written);
    EXPECT_EQ(counted, result);
    EXPECT_EQ(length, written);
    return {result, text};
}

// Owns one iconv handle for a set and converts one code per call.
class SystemConverter {
public:
    explicit SystemConverter(const char* name) : mHandle(iconv_open("UTF-8", name)) {}
    ~SystemConverter() { iconv_close(mHandle); }
    // Empty when the bytes are no text of the set.
    std::string operator()(std::string bytes) {
        // A call with null buffers puts the handle back into its initial state, so a failed code
        // can't affect the next one.
        iconv(mHandle, nullptr, nullptr, nullptr, nullptr);
        char target[32];
        // iconv wants pointers that it can move and that aren't const, so `from` walks through the
        // copy in the parameter.
        char *from = bytes.data(), *to = target;
        size_t left = bytes.size(), room = sizeof target;
        // -1 covers invalid and incomplete input. An empty answer is therefore the sign for no
        // character; a zero byte would give a string of length 1.
        if (iconv(mHandle, &from, &left, &to, &room) == static_cast<size_t>(-1) || left) return {};
        return {target, sizeof target - room};
    }

private:
    iconv_t mHandle;
};

TEST(Eciconv, SingleByteSetsMatchTheSystem) {
    const std::map<int, const char*> names{
        {0, "CP437"},        {1, "ISO-8859-1"},   {2, "CP437"},        {3, "ISO-8859-1"},   {4, "ISO-8859-2"},
        {5, "ISO-8859-3"},   {6, "ISO-8859-4"},   {7, "ISO-8859-5"},   {8, "ISO-8859-6"},   {9, "ISO-8859-7"},
        {10, "ISO-8859-8"},  {11, "ISO-8859-9"},  {12, "ISO-8859-10"}, {13, "ISO-8859-11"}, {15, "ISO-8859-13"},
        {16, "ISO-8859-14"}, {17, "ISO-8859-15"}, {18, "ISO-8859-16"}, {21, "CP1250"},      {22, "CP1251"},
        {23, "CP1252"},      {24, "CP1256"},      {27, "ISO-8859-1"},  {170, "ISO-8859-1"}, {899, "ISO-8859-1"}};
    for (const auto& [eci, name] : names) {
        SystemConverter system(name);
        for (int value = 1; value < 256; ++value) {
            const std::string byte(1, static_cast<char>(value));
            const std::string expected = system(byte);
            // What the standard leaves undefined stands for itself.
            EXPECT_EQ(Convert(eci, byte), (Converted{0, expected.empty() ? Convert(1, byte).text : expected}))
                << name << ' ' << value;
        }
    }
}

// Codes that we don't read as the system's set of that name does.
struct Difference {
    int eci;
    int first, last;
    const char* otherSet;  // whose characters they are; null = none
};
constexpr Difference kDifferences[] = {
    {20, 0x5C, 0x5C, "CP932"},     {20, 0x7E, 0x7E, "CP932"},  // signs of ASCII, not yen and overline
    {20, 0xF000, 0xF9FF, "CP932"},                             // users' own characters
    {28, 0x80, 0x80, nullptr},     {28, 0xC800, 0xC8FF, nullptr}, {30, 0x80, 0x9F, nullptr}, {31, 0x80, 0x80, nullptr},
};

const Difference* FindDifference(int eci, int code) {
    const auto* found = std::find_if(std::begin(kDifferences), std::end(kDifferences), [&](const Difference& each) {
        return each.eci == eci && code >= each.first && code <= each.last;
    });
    return found == std::end(kDifferences) ? nullptr : found;
}

// All codes of one byte, and all of two whose first byte is none by itself.
TEST(Eciconv, EveryCodeMatchesTheSystem) {
    const std::map<int, const char*> names{{20, "SHIFT_JIS"}, {28, "BIG5"}, {29, "EUC-CN"},
                                           {30, "EUC-KR"},    {31, "GBK"},  {32, "GB18030"}};
    for (const auto& [eci, name] : names) {
        SystemConverter system(name);
        std::string allCodes, allCharacters;
        // Compares one code, and collects the codes that have a character for the check of the
        // whole text.
        const auto isRight = [&, eci = eci](int code, const std::string& bytes) {
            const Difference* difference = FindDifference(eci, code);
            // Stays empty for a difference without another set, which means that the code must be
            // refused.
            std::string expected;
            if (!difference) expected = system(bytes);
            if (difference && difference->otherSet) expected = SystemConverter(difference->otherSet)(bytes);
            const Converted found = Convert(eci, bytes);
            // For refused codes only the result counts. The number of replacement characters is
            // left open, because a bad trail may be read again as a character.
            if (expected.empty()) return found.result == ECICONV_REPLACED;
            allCodes += bytes;
            allCharacters += expected;
            return found == Converted{0, expected};
        };
        int wrong = 0;
        // Stops after 20 failures in a set, or one shifted table row would flood the log.
        for (int first = 1; first < 0x100 && wrong < 20; ++first) {
            const std::string byte(1, static_cast<char>(first));
            if (!isRight(first, byte)) ADD_FAILURE() << name << ' ' << std::hex << first << ", " << ++wrong;
            // A first byte that is a character by itself, for us or for the system, would make the
            // pair two characters. Only the others are tried as leads.
            if (Convert(eci, byte).result == ECICONV_OK || !system(byte).empty()) continue;
            for (int second = 1; second < 0x100 && wrong < 20; ++second) {
                const int code = first << 8 | second;
                if (isRight(code, byte + static_cast<char>(second))) continue;
                ADD_FAILURE() << name << ' ' << std::hex << code << ", " << ++wrong;
            }
        }
        // In one long text each code must use up exactly its own bytes, or what follows goes out
        // of step. EXPECT_TRUE keeps the long texts out of the failure message.
        EXPECT_TRUE(Convert(eci, allCodes) == (Converted{0, allCharacters})) << name << ", as one text";
    }
}

std::string Translate(const char* from, const char* to, std::string text) {
    const iconv_t handle = iconv_open(to, from);
    // An ASCII byte in UTF-8 takes four bytes in UTF-32, so four times the size is enough for the
    // translations here.
    std::string result(4 * text.size() + 4, ' ');
    char *source = text.data(), *target = result.data();
    size_t left = text.size(), room = result.size();
    EXPECT_NE(iconv(handle, &source, &left, &target, &room), static_cast<size_t>(-1)) << from << " to " << to;
    iconv_close(handle);
    // `room` is what iconv left unused at the end.
    result.resize(result.size() - room);
    return result;
}

TEST(Eciconv, UnicodeTextOfAllCharactersMatchesTheSystem) {
    std::string codePoints;
    for (uint32_t point = 0; point <= 0x10FFFF; ++point) {
        // Surrogates are no characters and can't be encoded, so 0x110000 - 0x800 = 1112064 code
        // points remain.
        if (point >= 0xD800 && point < 0xE000) continue;
        // Lowest byte first, as UTF-32LE wants it: U+1F600 is 00 F6 01 00.
        for (int i = 0; i < 4; ++i) codePoints += static_cast<char>(point >> 8 * i);
    }
    const std::string text = Translate("UTF-32LE", "UTF-8", codePoints);
    const std::map<int, const char*> names{
        {25, "UTF-16BE"}, {26, "UTF-8"}, {33, "UTF-16LE"}, {34, "UTF-32BE"}, {35, "UTF-32LE"}};
    for (const auto& [eci, name] : names) {
        // The system encodes the text and our conversion must bring it back unchanged, without a
        // replacement.
        EXPECT_TRUE(Convert(eci, Translate("UTF-8", name, text)) == (Converted{0, text})) << name;
    }
}

TEST(Eciconv, FourByteCodesMatchTheSystem) {
    // Leads 0x81 to 0xE3 are 99, with 10 * 126 * 10 codes each: 1247400 in all.
    constexpr int kCodesOfLead = 12600, kLeads = 0xE3 - 0x80;
    SystemConverter system("GB18030");
    for (int position = 0; position < kLeads * kCodesOfLead; ++position) {
        // Splits the position into the four bytes, the reverse of the sum in the converter. 7457
        // gives 81, then 5, then 745 % 126 = 115 for F4, then 7: 81 35 F4 37.
        const std::string code{static_cast<char>(0x81 + position / kCodesOfLead),
                               static_cast<char>('0' + position / 1260 % 10),
                               static_cast<char>(0x81 + position / 10 % 126), static_cast<char>('0' + position % 10)};
        const std::string expected = system(code);
        // One replacement for the whole code: the converter must pass over all four bytes at once.
        const Converted wanted = expected.empty() ? Converted{1, "\xEF\xBF\xBD"} : Converted{0, expected};
        ASSERT_EQ(Convert(32, code), wanted) << position;
    }
}

TEST(Eciconv, BrokenInputIsReplacedAndTheRestSurvives) {
    struct Case {
        const char* name;
        int eci;
        std::string bytes;
        Converted expected;
    };
    using namespace std::string_literals;
    const std::string replacement = "\xEF\xBF\xBD";
    // A literal is split where the next letter would be read as part of the hex escape, as in
    // "\xC3" "B". The suffix s keeps zero bytes, at which a plain literal would end.
    for (const Case& c : std::vector<Case>{
             {"ASCII after a broken sequence",
              26,
              "A\xC3"
              "B",
              {1, "A" + replacement + "B"}},
             {"sequence cut by the end", 26, "\xE2\x82", {1, replacement}},
             {"overlong form", 26, "\xC0\x80z", {1, replacement + "z"}},
             {"surrogate", 26, "\xED\xA0\x80", {1, replacement}},
             {"four bytes", 26, "\xF0\x9F\x98\x80", {0, "\xF0\x9F\x98\x80"}},
             {"lone high surrogate",
              25,
              "\xD8\x00\x00"
              "A"s,
              {1, replacement + "A"}},
             {"surrogate pair", 33, "\x3D\xD8\x00\xDE"s, {0, "\xF0\x9F\x98\x80"}},
             {"half a unit", 25, "\x00"s, {1, replacement}},
             {"beyond the last code point", 34, "\x00\x11\x00\x00"s, {1, replacement}},
             {"missing trail byte", 20, "\x81", {1, replacement}},
             {"backslash", 20, "\\~", {0, "\\~"}},
             {"users' area", 20, "\xF0\x40", {0, "\xEE\x80\x80"}},
             {"half-width katakana", 20, "\xB1", {0, "\xEF\xBD\xB1"}},
             {"undefined byte", 5, "\xA5", {0, "\xC2\xA5"}},
             {"binary", 899, "\x80\xFF", {0, "\xC2\x80\xC3\xBF"}},
             {"private four-byte code", 32, "\x81\x35\xF4\x37", {0, "\xEE\x9F\x87"}},
             {"unassigned four-byte code",
              32,
              "\x84\x31\xA5\x30"
              "A",
              {1, replacement + "A"}},
         }) {
        EXPECT_EQ(Convert(c.eci, c.bytes), c.expected) << c.name;
    }
}

// Null pointers are given together with unknown values to show which error wins.
TEST(Eciconv, RefusesUnknownSetsBeforeNullPointers) {
    unsigned char byte = 'A', dest[8];
    int length = 0;
    // Below zero, the two gaps in the table, the first value behind it, and neighbours of 170 and
    // 899.
    for (int eci : {-1, 14, 19, 36, 169, 171, 900}) {
        EXPECT_EQ(eciconv_eci_to_utf8(eci, nullptr, 1, 0, 0, nullptr, nullptr), ECICONV_INVALID_ECI) << eci;
    }
    // One null at a time: the source, the destination, and the length in the measuring function.
    EXPECT_EQ(eciconv_eci_to_utf8(26, nullptr, 1, 0, 0, dest, &length), ECICONV_NULL_ARGUMENT);
    EXPECT_EQ(eciconv_eci_to_utf8(26, &byte, 1, 0, 0, nullptr, &length), ECICONV_NULL_ARGUMENT);
    EXPECT_EQ(eciconv_dest_len_utf8(26, &byte, 1, 0, 0, nullptr), ECICONV_NULL_ARGUMENT);
}

}  // namespace
