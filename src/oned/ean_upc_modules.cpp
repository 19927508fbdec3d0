/*
 * Builds the ideal bar and space modules of an EAN/UPC text and tells where its digits stand among
 * them. MakeEanUpcModules validates the text and picks the digit sets, then the helpers join
 * guards and digits from the table of GetDigitModules. GetDigitPlaces computes the same layout
 * from the format alone, so a change to guards or digit order must be made in both.
 */
#include "oned/ean_upc_modules.h"

#include <algorithm>

#include "oned/fragment_ean_upc.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

using Modules = std::vector<uint8_t>;

// Which of six digits are of set B: of an EAN-13 code by its first digit, of a UPC-E code of number system 0 by its
// check digit. Number system 1 exchanges the sets.
constexpr const char* kEan13Sets[] = {"AAAAAA", "AABABB", "AABBAB", "AABBBA", "ABAABB",
                                      "ABBAAB", "ABBBAA", "ABABAB", "ABABBA", "ABBABA"};
constexpr const char* kUpcESets[] = {"BBBAAA", "BBABAA", "BBAABA", "BBAAAB", "BABBAA",
                                     "BAABBA", "BAAABB", "BABABA", "BABAAB", "BAABAB"};

void Append(Modules& modules, const Modules& more) { modules.insert(modules.end(), more.begin(), more.end()); }

void AppendDigit(Modules& modules, char digit, char set) {
    // Set C has no rows of its own: it inverts those of set A. A zero is 0001101 in A and 1110010
    // in C.
    const Modules& row = GetDigitModules()[digit - '0' + (set == 'B' ? 10 : 0)];
    for (uint8_t module : row) modules.push_back(set == 'C' ? 1 - module : module);
}

Modules MakeTwoHalves(const std::string& digits, const std::string& leftSets) {
    Modules modules{1, 0, 1};
    // The length of leftSets fixes the split. Six letters and 12 digits give 3 + 42 + 5 + 42 + 3 =
    // 95 modules; four letters and 8 digits give 67.
    for (size_t i = 0; i < leftSets.size(); ++i) AppendDigit(modules, digits[i], leftSets[i]);
    Append(modules, {0, 1, 0, 1, 0});
    for (size_t i = leftSets.size(); i < digits.size(); ++i) AppendDigit(modules, digits[i], 'C');
    Append(modules, {1, 0, 1});
    return modules;
}

Modules MakeUpcE(const std::string& text) {
    Modules modules{1, 0, 1};
    // The first and last digits aren't drawn, they only choose the sets. Check digit 0 gives
    // BBBAAA in number system 0 and AAABBB in system 1. The total is 3 + 42 + 6 = 51 modules.
    const std::string sets = kUpcESets[text[7] - '0'];
    for (int i = 0; i < 6; ++i) {
        AppendDigit(modules, text[i + 1], (sets[i] == 'B') == (text[0] == '0') ? 'B' : 'A');
    }
    Append(modules, {0, 1, 0, 1, 0, 1});
    return modules;
}

}  // namespace

const std::vector<std::vector<uint8_t>>& GetDigitModules() {
    // Built on the first call and kept for the whole run, so the returned reference stays valid.
    static const std::vector<std::vector<uint8_t>> digits = [] {
        std::vector<std::vector<uint8_t>> rows;
        for (const auto& widths : GetEanUpcDigitPatterns()) {
            std::vector<uint8_t>& row = rows.emplace_back();
            // Widths alternate from a space, so 3, 2, 1, 1 becomes 0001101.
            for (int i = 0; i < 4; ++i) row.insert(row.end(), widths[i], static_cast<uint8_t>(i % 2));
        }
        return rows;
    }();
    return digits;
}

std::vector<uint8_t> MakeEanUpcModules(uint64_t format, const std::string& text) {
    // Must come first, since the digits below serve as table indexes. An empty text gets past it
    // but fails the length tests.
    if (std::any_of(text.begin(), text.end(), [](char c) { return c < '0' || c > '9'; })) return {};
    // The first digit isn't drawn; it is carried by the choice of sets for the next six.
    if (format == BF_EAN_13 && text.size() == 13) return MakeTwoHalves(text.substr(1), kEan13Sets[text[0] - '0']);
    if (format == BF_UPC_A && text.size() == 12) return MakeTwoHalves(text, kEan13Sets[0]);
    if (format == BF_EAN_8 && text.size() == 8) return MakeTwoHalves(text, "AAAA");
    if (format == BF_UPC_E && text.size() == 8 && text[0] <= '1') return MakeUpcE(text);
    return {};
}

std::vector<DigitPlace> GetDigitPlaces(uint64_t format) {
    constexpr int kGuardModules = 3, kMiddleModules = 5;
    const int half = format == BF_EAN_8 ? 4 : 6;
    std::vector<DigitPlace> places;
    for (int i = 0; i < half; ++i) places.push_back({kGuardModules + i * kDigitModules, false});
    if (format == BF_UPC_E) return places;
    // The right half starts at 3 + 42 + 5 = 50 for six digits a side and at 3 + 28 + 5 = 36 for
    // EAN-8.
    const int middle = kGuardModules + half * kDigitModules + kMiddleModules;
    for (int i = 0; i < half; ++i) places.push_back({middle + i * kDigitModules, true});
    return places;
}

}  // namespace orvane::lvx
