#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <random>
#include <string>
#include <vector>

#include "settings/barcode_format.h"
#include "testing/symbol_picture.h"

namespace orvane::testing {

// A code to draw, and what it says.
struct LinearCode {
    const char* name;
    uint64_t format;
    SymbolRequest request;
    std::string text;
    uint64_t requested = 0;  // formats to ask for, 0 = its own alone
};

inline const std::vector<LinearCode>& GetLinearCodes() {
    static const std::vector<LinearCode> codes{
        {"Code 128 set B", BF_CODE_128, {"20", "Hello, World 42", {}}, "Hello, World 42"},
        {"Code 128 set C", BF_CODE_128, {"20", "0123456789012345", {}}, "0123456789012345"},
        {"Code 128 set A", BF_CODE_128, {"20", "A\\r\\nB\\tC", {"--esc"}}, "A\r\nB\tC"},
        {"GS1-128", BF_CODE_128, {"16", "[01]98898765432106[10]AB12", {}}, "{GS}019889876543210610AB12"},
        {"Code 39", BF_CODE_39, {"8", "CODE-39 $/+%", {}}, "CODE-39 $/+%"},
        {"full ASCII", BF_CODE_39, {"9", "Code-39?", {}}, "Code-39?", BF_CODE_39 | BF_CODE_39_EXTENDED},
        {"Code 32", BF_CODE_39, {"129", "01234567", {}}, "A012345676", BF_CODE_32},
        {"Code 93", BF_CODE_93, {"25", "Code 93 abc", {}}, "Code 93 abc"},
        {"Codabar", BF_CODABAR, {"18", "A40156-7:8B", {}}, "40156-7:8"},
        {"ITF", BF_ITF, {"3", "0123456789", {}}, "0123456789"},
        {"Industrial 2 of 5", BF_INDUSTRIAL_25, {"7", "0123456789", {}}, "0123456789"},
        {"Matrix 2 of 5", BF_MATRIX_25, {"2", "0123456789", {}}, "0123456789"},
        {"EAN-13", BF_EAN_13, {"13", "590123412345", {"--guarddescent=0"}}, "5901234123457"},
        {"EAN-8", BF_EAN_8, {"13", "9638507", {"--guarddescent=0"}}, "96385074"},
        {"UPC-A", BF_UPC_A, {"34", "72527270270", {"--guarddescent=0"}}, "725272702703"},
        {"UPC-E", BF_UPC_E, {"37", "123456", {"--guarddescent=0"}}, "01234565"},
        {"MSI", BF_MSI_CODE, {"47", "1234567", {"--vers=1"}}, "12345674"},
        {"Telepen", BF_TELEPEN, {"32", "Telepen 12", {}}, "Telepen 12"},
        {"Telepen character of sixteen elements", BF_TELEPEN, {"32", "AB\\x7FXY", {"--esc"}}, "AB\x7FXY"},
        {"Code 11", BF_CODE_11, {"1", "123-45678", {}}, "123-45678-2"},
    };
    return codes;
}

// The first code of each format.
inline const std::vector<LinearCode>& PlainLinearCodes() {
    static const std::vector<LinearCode> codes = [] {
        std::vector<LinearCode> plain;
        for (const LinearCode& code : GetLinearCodes()) {
            const bool isKnown = std::any_of(plain.begin(), plain.end(),
                                             [&code](const LinearCode& other) { return other.format == code.format; });
            if (!isKnown) plain.push_back(code);
        }
        return plain;
    }();
    return codes;
}

inline const LinearCode& GetLinearCode(uint64_t format) {
    return *std::find_if(PlainLinearCodes().begin(), PlainLinearCodes().end(),
                         [format](const LinearCode& code) { return code.format == format; });
}

// Pixels of each bar and space along a line through a symbol. The edges lie off their place by a Gaussian's sigma of
// `unevenness` pixels.
inline std::vector<int> MeasureWidths(const DrawnSymbol& symbol, double modulePixels, double unevenness,
                                      std::mt19937& random) {
    std::normal_distribution<> shift(0, 1);
    const double phase = std::uniform_real_distribution<>(0, 1)(random);
    const uint8_t* row = symbol.modules.ptr(symbol.modules.rows / 2);
    std::vector<int> widths;
    int start = static_cast<int>(std::lround(phase));
    for (int x = 1; x <= symbol.modules.cols; ++x) {
        if (x < symbol.modules.cols && row[x] == row[x - 1]) continue;
        const int edge = static_cast<int>(std::lround(x * modulePixels + phase + shift(random) * unevenness));
        widths.push_back(std::max(edge - start, 1));
        start = edge;
    }
    return widths;
}

// Bars and spaces of so many modules each, a bar first.
inline DrawnSymbol DrawElements(const std::vector<int>& modules) {
    cv::Mat row(1, 0, CV_8U);
    for (size_t i = 0; i < modules.size(); ++i) {
        cv::hconcat(row, cv::Mat(1, modules[i], CV_8U, cv::Scalar(i % 2 == 0 ? 0 : 255)), row);
    }
    return {cv::repeat(row, 40, 1), {}};
}

}  // namespace orvane::testing
