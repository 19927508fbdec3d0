/*
 * Keeps the ECC 200 symbol sizes in one table and turns its rows into version objects. A version's
 * number is its place in the table plus one. The full list is built once and shared, whereas a
 * lookup by dimensions searches the table itself and makes a new object. Code that tells squares,
 * rectangles and extension sizes apart by list index depends on the order of the rows, so
 * inserting or moving one shifts those limits.
 */
#include "matrix/datamatrix/dm_version.h"

#include <array>
#include <utility>

namespace matrixcore::datamatrix {
namespace {

using orvane::MakeOVRefOfObject;

// Symbol sizes include the borders of the regions, region sizes don't. The error correction
// codewords are per block: 52 x 52 has 2 blocks of 102 data and 42 correction codewords, 288
// together, which fill its 4 regions of 24 x 24 modules at 8 modules a codeword.
struct VersionRow {
    int symbolRows, symbolColumns;
    int regionRows, regionColumns;
    int ecCodewords;
    int blocks, dataCodewords;
    int furtherBlocks = 0, furtherDataCodewords = 0;  // 144 x 144 only
};

// Square sizes, the rectangular ones of the first standard, then its rectangular extension.
constexpr std::array<VersionRow, 48> kVersions = {{
    {10, 10, 8, 8, 5, 1, 3},        {12, 12, 10, 10, 7, 1, 5},      {14, 14, 12, 12, 10, 1, 8},
    {16, 16, 14, 14, 12, 1, 12},    {18, 18, 16, 16, 14, 1, 18},    {20, 20, 18, 18, 18, 1, 22},
    {22, 22, 20, 20, 20, 1, 30},    {24, 24, 22, 22, 24, 1, 36},    {26, 26, 24, 24, 28, 1, 44},
    {32, 32, 14, 14, 36, 1, 62},    {36, 36, 16, 16, 42, 1, 86},    {40, 40, 18, 18, 48, 1, 114},
    {44, 44, 20, 20, 56, 1, 144},   {48, 48, 22, 22, 68, 1, 174},   {52, 52, 24, 24, 42, 2, 102},
    {64, 64, 14, 14, 56, 2, 140},   {72, 72, 16, 16, 36, 4, 92},    {80, 80, 18, 18, 48, 4, 114},
    {88, 88, 20, 20, 56, 4, 144},   {96, 96, 22, 22, 68, 4, 174},   {104, 104, 24, 24, 56, 6, 136},
    {120, 120, 18, 18, 68, 6, 175}, {132, 132, 20, 20, 62, 8, 163}, {144, 144, 22, 22, 62, 8, 156, 2, 155},
    {8, 18, 6, 16, 7, 1, 5},        {8, 32, 6, 14, 11, 1, 10},      {12, 26, 10, 24, 14, 1, 16},
    {12, 36, 10, 16, 18, 1, 22},    {16, 36, 14, 16, 24, 1, 32},    {16, 48, 14, 22, 28, 1, 49},
    {8, 48, 6, 22, 15, 1, 18},      {8, 64, 6, 14, 18, 1, 24},      {8, 80, 6, 18, 22, 1, 32},
    {8, 96, 6, 22, 28, 1, 38},      {8, 120, 6, 18, 32, 1, 49},     {8, 144, 6, 22, 36, 1, 63},
    {12, 64, 10, 14, 27, 1, 43},    {12, 88, 10, 20, 36, 1, 64},    {16, 64, 14, 14, 36, 1, 62},
    {20, 36, 18, 16, 28, 1, 44},    {20, 44, 18, 20, 34, 1, 56},    {20, 64, 18, 14, 42, 1, 84},
    {22, 48, 20, 22, 38, 1, 72},    {24, 48, 22, 22, 41, 1, 80},    {24, 64, 22, 14, 46, 1, 108},
    {26, 40, 24, 18, 38, 1, 70},    {26, 48, 24, 22, 42, 1, 90},    {26, 64, 24, 14, 50, 1, 118},
}};

// Takes the number from 1 to 48, unchecked. A second run of blocks is added only where the row has
// one, so that loops over the runs meet no empty entry.
OVRef<DMVersion> MakeVersion(int number) {
    const VersionRow& row = kVersions[number - 1];
    const auto first = MakeOVRefOfObject<ECB>(row.blocks, row.dataCodewords);
    const auto blocks =
        row.furtherBlocks == 0
            ? MakeOVRefOfObject<ECBlocks>(row.ecCodewords, first)
            : MakeOVRefOfObject<ECBlocks>(row.ecCodewords, first,
                                          MakeOVRefOfObject<ECB>(row.furtherBlocks, row.furtherDataCodewords));
    return MakeOVRefOfObject<DMVersion>(number, row.symbolRows, row.symbolColumns, row.regionRows, row.regionColumns,
                                        blocks);
}

// Made on first use, read by every thread afterwards.
const std::vector<OVRef<DMVersion>>& Versions() {
    static const std::vector<OVRef<DMVersion>> versions = [] {
        std::vector<OVRef<DMVersion>> made;
        for (size_t i = 0; i < kVersions.size(); ++i) made.push_back(MakeVersion(static_cast<int>(i) + 1));
        return made;
    }();
    return versions;
}

}  // namespace

ECBlocks::ECBlocks(int ecCodewords, OVRef<ECB> blocks) : ecCodewords(ecCodewords), ecBlocks{std::move(blocks)} {}

ECBlocks::ECBlocks(int ecCodewords, OVRef<ECB> blocks1, OVRef<ECB> blocks2)
    : ecCodewords(ecCodewords), ecBlocks{std::move(blocks1), std::move(blocks2)} {}

DMVersion::DMVersion(int versionNumber, int symbolSizeRows, int symbolSizeColumns, int dataRegionSizeRows,
                     int dataRegionSizeColumns, OVRef<ECBlocks> blocks)
    : versionNumber(versionNumber),
      symbolSizeRows(symbolSizeRows),
      symbolSizeColumns(symbolSizeColumns),
      dataRegionSizeRows(dataRegionSizeRows),
      dataRegionSizeColumns(dataRegionSizeColumns),
      ecBlocks(std::move(blocks)),
      totalCodewords(0) {
    // Reads the member, as the parameter has been moved from. For 144 x 144 this gives 8 * (156 +
    // 62) + 2 * (155 + 62) = 2178.
    for (const OVRef<ECB>& run : ecBlocks->ecBlocks) {
        totalCodewords += run->count * (run->dataCodewords + ecBlocks->ecCodewords);
    }
}

// Returns the number of versions; the first use of the list, here or elsewhere, builds it.
int DMVersion::buildVersions() { return static_cast<int>(Versions().size()); }

// Needs an exact match with the rows first. Rectangles are listed lying, so 8 rows by 18 columns
// are found but 18 by 8 give a null reference, as does an unknown size.
OVRef<DMVersion> DMVersion::getVersionForDimensions(int rows, int columns) {
    for (size_t i = 0; i < kVersions.size(); ++i) {
        if (kVersions[i].symbolRows == rows && kVersions[i].symbolColumns == columns) {
            return MakeVersion(static_cast<int>(i) + 1);
        }
    }
    return {};
}

// Copies the vector at each call; frequent callers do well to keep their copy, as the searches in
// dm_sizes.cpp do.
std::vector<OVRef<DMVersion>> DMVersion::getAllVersions() { return Versions(); }

// Each region carries a border of one module on each side, hence the 2. For 32 x 32 with regions
// of 14 x 14 this is 32 / 16 = 2 each way, so 4; for 8 x 32 it is 1 * 2 = 2.
int DMVersion::getDataRegionCount() const {
    return symbolSizeRows / (dataRegionSizeRows + 2) * (symbolSizeColumns / (dataRegionSizeColumns + 2));
}

}  // namespace matrixcore::datamatrix
