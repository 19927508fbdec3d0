#include "main/lvx_img_readbarcode/eciconv/eciconv.h"

#include <gtest/gtest.h>
#include <iconv.h>

#include <cstring>
#include <map>
#include <set>
#include <string>
#include <vector>

namespace {

struct Converted {
    int result;
    std::string text;
    bool operator==(const Converted&) const = default;
};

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

class SystemConverter {
public:
    explicit SystemConverter(const char* name) : mHandle(iconv_open("UTF-8", name)) {}
    ~SystemConverter() { iconv_close(mHandle); }
    // Empty when the bytes are no text of the set.
    std::string operator()(std::string bytes) {
        iconv(mHandle, nullptr, nullptr, nullptr, nullptr);
        char target[32];
        char *from = bytes.data(), *to = target;
        size_t left = bytes.size(), room = sizeof target;
        if (iconv(mHandle, &from, &left, &to, &room) == static_cast<size_t>(-1) || left) return {};
        return {target, sizeof target - room};
    }

private:
    iconv_t mHandle;
};

TEST(Eciconv, SingleByteSetsMatchTheSystem) {
    const std::map<int, const char*> names{
        {0, "CP437"},        {1, "ISO-8859-1"},   {4, "ISO-8859-2"},   {5, "ISO-8859-3"},   {6, "ISO-8859-4"},
        {7, "ISO-8859-5"},   {8, "ISO-8859-6"},   {9, "ISO-8859-7"},   {10, "ISO-8859-8"},  {11, "ISO-8859-9"},
        {12, "ISO-8859-10"}, {13, "ISO-8859-11"}, {15, "ISO-8859-13"}, {16, "ISO-8859-14"}, {17, "ISO-8859-15"},
        {18, "ISO-8859-16"}, {21, "CP1250"},      {22, "CP1251"},      {23, "CP1252"},      {24, "CP1256"}};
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

struct PairSet {
    int eci;
    const char* name;
    int firstLead;               // below it the system knows control characters of one byte
    std::set<int> leadsLeftOut;  // the system's table goes further there
};

TEST(Eciconv, PairsMatchTheSystem) {
    for (const PairSet& set : std::vector<PairSet>{{20, "SHIFT_JIS", 0x81, {}},
                                                   {28, "BIG5", 0x81, {0xC8}},
                                                   {29, "EUC-CN", 0xA1, {}},
                                                   {30, "EUC-KR", 0xA1, {}},
                                                   {31, "GBK", 0x81, {}},
                                                   {32, "GB18030", 0x81, {}}}) {
        SystemConverter system(set.name);
        int different = 0;
        for (int lead = set.firstLead; lead < 0xFF; ++lead) {
            if (set.eci == 20 && lead >= 0xA0 && lead < 0xE0) continue;  // one byte is a whole character there
            if (set.eci == 20 && lead >= 0xF0) continue;                 // users' own characters
            for (int trail = 0x40; trail < 0xFF; ++trail) {
                const std::string pair{static_cast<char>(lead), static_cast<char>(trail)};
                std::string expected = system(pair);
                if (set.leadsLeftOut.count(lead)) expected.clear();
                const Converted found = Convert(set.eci, pair);
                if (expected.empty() ? found.result != ECICONV_REPLACED : found != Converted{0, expected}) {
                    ADD_FAILURE() << set.name << ' ' << std::hex << lead << ' ' << trail;
                    if (++different == 20) return;
                }
            }
        }
    }
}

TEST(Eciconv, FourByteCodesMatchTheSystem) {
    SystemConverter system("GB18030");
    for (int position = 0; position < 16 * 12600; ++position) {
        const std::string code{static_cast<char>(0x81 + position / 12600),
                               static_cast<char>('0' + position / 1260 % 10),
                               static_cast<char>(0x81 + position / 10 % 126), static_cast<char>('0' + position % 10)};
        const std::string expected = system(code);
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

TEST(Eciconv, RefusesUnknownSetsBeforeNullPointers) {
    unsigned char byte = 'A', dest[8];
    int length = 0;
    for (int eci : {-1, 14, 19, 36, 169, 171, 900}) {
        EXPECT_EQ(eciconv_eci_to_utf8(eci, nullptr, 1, 0, 0, nullptr, nullptr), ECICONV_INVALID_ECI) << eci;
    }
    EXPECT_EQ(eciconv_eci_to_utf8(26, nullptr, 1, 0, 0, dest, &length), ECICONV_NULL_ARGUMENT);
    EXPECT_EQ(eciconv_eci_to_utf8(26, &byte, 1, 0, 0, nullptr, &length), ECICONV_NULL_ARGUMENT);
    EXPECT_EQ(eciconv_dest_len_utf8(26, &byte, 1, 0, 0, nullptr), ECICONV_NULL_ARGUMENT);
}

}  // namespace
