#include <algorithm>
#include <string_view>

#include "oned/postal/four_state_standards.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

constexpr size_t kBarsOfCharacter = 4, kMatrixSide = 6;
constexpr std::string_view kCharacters = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ";  // the check matrix, row by row

// The states of the four bars, in the order of the characters.
constexpr std::string_view kBars =
    "3300"
    "3210"
    "3201"
    "2310"
    "2301"
    "2211"
    "3120"
    "3030"
    "3021"
    "2130"
    "2121"
    "2031"
    "3102"
    "3012"
    "3003"
    "2112"
    "2103"
    "2013"
    "1320"
    "1230"
    "1221"
    "0330"
    "0321"
    "0231"
    "1302"
    "1212"
    "1203"
    "0312"
    "0303"
    "0213"
    "1122"
    "1032"
    "1023"
    "0132"
    "0123"
    "0033";

int FindCharacter(const BarStateRecord* bars) {
    for (size_t i = 0; i < kCharacters.size(); ++i) {
        const std::string_view states = kBars.substr(i * kBarsOfCharacter, kBarsOfCharacter);
        if (std::equal(states.begin(), states.end(), bars,
                       [](char state, const BarStateRecord& bar) { return state - '0' == bar.state; })) {
            return static_cast<int>(i);
        }
    }
    return -1;
}

// Rows and columns of the characters in the check matrix are summed; the last one of each counts as 0.
bool CheckRoyalMailChecksum(std::string& text) {
    if (text.size() < 2) return false;
    size_t rows = 0, columns = 0;
    for (size_t i = 0; i + 1 < text.size(); ++i) {
        const size_t place = kCharacters.find(text[i]);
        rows += (place / kMatrixSide + 1) % kMatrixSide;
        columns += (place % kMatrixSide + 1) % kMatrixSide;
    }
    const size_t row = (rows + kMatrixSide - 1) % kMatrixSide, column = (columns + kMatrixSide - 1) % kMatrixSide;
    if (text.back() != kCharacters[row * kMatrixSide + column]) return false;
    text.pop_back();
    return true;
}

}  // namespace

bool LVXUKRoyalMailDecoder::DecodeStates(std::string& text, BarStates& records, const std::string&, bool&) {
    confidences.clear();
    text.clear();
    if (!RoyalMailBarsToText(text, records)) return false;
    // Nothing but its length tells a code from a piece of one: it begins with a postcode.
    constexpr size_t kPostcode = 6;
    if (format == BF_KIX) return records.size() % kBarsOfCharacter == 0 && text.size() >= kPostcode;
    if (CheckRoyalMailChecksum(text)) return true;
    text.clear();
    return false;
}

bool LVXUKRoyalMailDecoder::RoyalMailBarsToText(std::string& text, const BarStates& records) {
    const size_t first = format == BF_KIX ? 0 : 1;  // behind the start bar
    for (size_t i = first; i + kBarsOfCharacter <= records.size(); i += kBarsOfCharacter) {
        const BarStateRecord* bars = &records[i];
        const int character = FindCharacter(bars);
        if (character < 0) return false;
        text += kCharacters[character];
        int sum = 0, lowest = bars[0].confidence;
        for (size_t k = 0; k < kBarsOfCharacter; ++k) {
            sum += bars[k].confidence;
            lowest = std::min(lowest, bars[k].confidence);
        }
        confidences.push_back((lowest + (sum >> 2)) >> 1);
    }
    return !text.empty();
}

}  // namespace orvane::lvx
