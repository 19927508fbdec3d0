#include "pdf417/micro_structure.h"

#include <algorithm>
#include <array>

#include "pdf417/module_writer.h"

namespace matrixcore::pdf417 {
namespace {

constexpr int kSymbolModules = 17;

constexpr std::array<int, kRowAddresses> kSidePatterns{
    0x322, 0x3A2, 0x3B2, 0x332, 0x372, 0x37A, 0x33A, 0x3BA, 0x39A, 0x3DA, 0x3CA, 0x38A, 0x30A,
    0x31A, 0x312, 0x392, 0x3D2, 0x3D6, 0x3D4, 0x394, 0x3B4, 0x3A4, 0x3A6, 0x3AE, 0x3AC, 0x3A8,
    0x328, 0x32C, 0x32E, 0x326, 0x336, 0x3B6, 0x396, 0x316, 0x314, 0x334, 0x374, 0x364, 0x366,
    0x36E, 0x36C, 0x368, 0x348, 0x358, 0x35C, 0x35E, 0x34E, 0x34C, 0x344, 0x346, 0x342, 0x362};
constexpr std::array<int, kRowAddresses> kCentrePatterns{
    0x2CE, 0x24E, 0x26E, 0x22E, 0x226, 0x236, 0x216, 0x212, 0x21A, 0x23A, 0x232, 0x222, 0x262,
    0x272, 0x27A, 0x2FA, 0x2F2, 0x2F6, 0x276, 0x274, 0x264, 0x266, 0x246, 0x242, 0x2C2, 0x2E2,
    0x2E6, 0x2E4, 0x2EC, 0x26C, 0x22C, 0x228, 0x268, 0x2E8, 0x2C8, 0x2CC, 0x2C4, 0x2C6, 0x286,
    0x28E, 0x28C, 0x29C, 0x298, 0x2B8, 0x2B0, 0x290, 0x2D0, 0x250, 0x258, 0x25C, 0x2DC, 0x2DE};

constexpr MicroPDF417Size kOneColumn[] = {{11, 7, 1, 0, 9},   {14, 7, 8, 0, 8},  {17, 7, 36, 0, 36},
                                          {20, 8, 19, 0, 19}, {24, 8, 9, 0, 17}, {28, 8, 25, 0, 33}};
constexpr MicroPDF417Size kTwoColumns[] = {{8, 8, 1, 0, 1},     {11, 9, 1, 0, 9},    {14, 9, 8, 0, 8},
                                           {17, 10, 36, 0, 36}, {20, 11, 19, 0, 19}, {23, 13, 9, 0, 17},
                                           {26, 15, 27, 0, 35}};
constexpr MicroPDF417Size kFourColumns[] = {{4, 8, 47, 19, 43},   {6, 12, 1, 1, 1},     {8, 14, 7, 7, 7},
                                            {10, 16, 15, 15, 15}, {12, 18, 25, 25, 25}, {15, 21, 37, 37, 37},
                                            {20, 26, 1, 17, 33},  {26, 32, 1, 9, 17},   {32, 38, 21, 29, 37},
                                            {38, 44, 15, 31, 47}, {44, 50, 1, 25, 49}};
constexpr std::span<const MicroPDF417Size> kThreeColumns = std::span(kFourColumns).subspan(1);
constexpr MicroPDF417Size kTwoColumnsOfCcA[] = {{5, 4, 39, 0, 19}, {6, 4, 1, 0, 33},  {7, 5, 32, 0, 12},
                                                {8, 5, 8, 0, 40},  {9, 6, 14, 0, 46}, {10, 6, 43, 0, 23},
                                                {12, 7, 20, 0, 52}};
constexpr MicroPDF417Size kThreeColumnsOfCcA[] = {
    {4, 4, 11, 43, 23}, {5, 5, 1, 33, 13}, {6, 6, 5, 37, 17}, {7, 7, 15, 47, 27}, {8, 7, 21, 1, 33}};
constexpr MicroPDF417Size kFourColumnsOfCcA[] = {
    {3, 4, 40, 20, 52}, {4, 5, 43, 23, 3}, {5, 6, 46, 26, 6}, {6, 7, 34, 14, 46}, {7, 8, 29, 9, 41}};

struct RowAddressStarts {
    int left, centre, right;
};

constexpr RowAddressStarts Unpack(int starts) { return {starts >> 16 & 0xFF, starts >> 8 & 0xFF, starts & 0xFF}; }

// No starts are shared by a CC-A symbol and another one of as many rows.
bool HasLeftPattern(int dataColumns, int rows, int rapStarts) {
    constexpr int kColumnsWithoutLeftPattern = 3;
    if (dataColumns != kColumnsWithoutLeftPattern) return true;
    return std::none_of(std::begin(kThreeColumnsOfCcA), std::end(kThreeColumnsOfCcA), [=](const MicroPDF417Size& size) {
        return size.rows == rows && size.PackStarts() == rapStarts;
    });
}

int PatternOfRow(const std::array<int, kRowAddresses>& patterns, int start, int row) {
    return patterns[(std::max(start, 1) - 1 + row) % kRowAddresses];
}

}  // namespace

std::span<const MicroPDF417Size> GetMicroPDF417Sizes(int dataColumns, bool ccA) {
    switch (dataColumns) {
        case 1:
            return ccA ? std::span<const MicroPDF417Size>() : kOneColumn;
        case 2:
            return ccA ? std::span<const MicroPDF417Size>(kTwoColumnsOfCcA) : kTwoColumns;
        case 3:
            return ccA ? std::span<const MicroPDF417Size>(kThreeColumnsOfCcA) : kThreeColumns;
        case 4:
            return ccA ? std::span<const MicroPDF417Size>(kFourColumnsOfCcA) : kFourColumns;
        default:
            return {};
    }
}

int GetMicroPDF417RowAddressStarts(int innerColumns, int rows, bool ccA) {
    const std::span<const MicroPDF417Size> sizes = GetMicroPDF417Sizes(CountDataColumns(innerColumns), ccA);
    if (sizes.empty()) return 0;
    const auto size = std::find_if(sizes.begin(), sizes.end() - 1,
                                   [rows](const MicroPDF417Size& candidate) { return candidate.rows == rows; });
    return size->PackStarts();
}

int FindRowAddress(int pattern) {
    constexpr int kSecondModule = 1 << (kRowAddressModules - 2);
    const std::array<int, kRowAddresses>& patterns = pattern & kSecondModule ? kSidePatterns : kCentrePatterns;
    const auto found = std::find(patterns.begin(), patterns.end(), pattern);
    return found == patterns.end() ? 0 : static_cast<int>(found - patterns.begin()) + 1;
}

OVRef<BitMatrix> BuildMicroPDF417ModuleMatrix(const DetectionResult* detection, const ValueVotes* votes,
                                              const CodewordVector& codewords, int innerColumns, int rows,
                                              int rapStarts) {
    const int dataColumns = CountDataColumns(innerColumns), centreColumn = GetCentreColumn(innerColumns);
    if (rows < 1 || dataColumns < 1 || codewords.size() < static_cast<size_t>(rows) * dataColumns) return {};
    if (detection) rapStarts = detection->rapStarts;
    const RowAddressStarts starts = Unpack(rapStarts);
    const bool hasLeftPattern = HasLeftPattern(dataColumns, rows, rapStarts);
    const int addresses = (hasLeftPattern ? 2 : 1) + (centreColumn > 0 ? 1 : 0);
    const int width = kSymbolModules * dataColumns + kRowAddressModules * addresses + 1;
    auto matrix = orvane::MakeOVRefOfObject<BitMatrix>(width, rows);
    size_t next = 0;
    for (int row = 0; row < rows; ++row) {
        const int cluster = (starts.left - 1 + row) % 3 * 3;
        ModuleWriter writer(*matrix, row);
        if (hasLeftPattern) writer.Write(PatternOfRow(kSidePatterns, starts.left, row), kRowAddressModules);
        for (int column = 1; column <= innerColumns; ++column) {
            if (column == centreColumn) {
                writer.Write(PatternOfRow(kCentrePatterns, starts.centre, row), kRowAddressModules);
                continue;
            }
            const bool hasVotes = votes && row < votes->rows && column < votes->columns;
            writer.Write(FindDataSymbol(codewords[next++], hasVotes ? &votes->Row(row)[column] : nullptr, cluster),
                         kSymbolModules);
        }
        writer.Write(PatternOfRow(kSidePatterns, starts.right, row), kRowAddressModules);
        writer.Write(1, 1);
    }
    return matrix;
}

void RebuildMicroPDF417ModuleMatrix(OVRef<BitMatrix>& out, const DetectionResult* detection, const ValueVotes* votes,
                                    const CodewordVector& codewords, int innerColumns, int rows, int rapStarts) {
    out = BuildMicroPDF417ModuleMatrix(detection, votes, codewords, innerColumns, rows, rapStarts);
}

}  // namespace matrixcore::pdf417
