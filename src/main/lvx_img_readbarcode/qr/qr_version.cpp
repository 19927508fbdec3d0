/*
 * Supplies the properties of QR symbol versions: size, error correction blocks, alignment
 * positions and the map of function modules. Compact constant tables for Micro QR, Model 2 and
 * Model 1 are turned once, on first use, into a list of version objects that lasts for the rest of
 * the program. The lookups by number, by dimension and by version information all end in
 * getVersionForNumber, which translates the signed version number into an index of that list. They
 * return plain pointers to the shared objects, so a change made through one is seen by every user.
 * The function pattern is not stored but worked out anew from the dimension and the alignment
 * positions at each call.
 */
#include "main/lvx_img_readbarcode/qr/qr_version.h"

#include <bit>
#include <utility>

namespace matrixcore::qrcode {

using orvane::MakeOVRefOfObject;

namespace {

constexpr int kMicroVersions = 4;
constexpr int kModel2Versions = 40;
constexpr int kModel1Versions = 14;
// Serves both as the start of the search in decodeVersionInformation and as the limit from which
// FunctionRegions reserves the two version blocks.
constexpr int kFirstVersionWithInformation = 7;

// One error correction level of one version. Version 5 at level Q is {18, 2, 15, 2}: two blocks of
// 15 data codewords and two of 16, each with 18 more for correction, so 2 x 33 + 2 x 34 = 134
// codewords.
struct BlockStructure {
    uint8_t ecCodewords;  // of every block; 0 = the level does not exist
    uint8_t blocks;
    uint8_t dataCodewords;  // of each of these blocks
    uint8_t longerBlocks;   // with one data codeword more
};

struct Model2Layout {
    BlockStructure levels[4];     // L, M, Q, H
    uint8_t alignmentCenters[7];  // 0 = none
};

// Row i describes version i + 1. The levels of a row divide the same number of codewords
// differently: in version 7, L gives 2 x 98, M 4 x 49 and H 4 x 39 + 40, each 196. MakeVersion
// relies on this and counts level L alone, so an edited row has to keep the sums equal.
constexpr Model2Layout kModel2[kModel2Versions] = {
    {{{7, 1, 19, 0}, {10, 1, 16, 0}, {13, 1, 13, 0}, {17, 1, 9, 0}}, {}},
    {{{10, 1, 34, 0}, {16, 1, 28, 0}, {22, 1, 22, 0}, {28, 1, 16, 0}}, {6, 18}},
    {{{15, 1, 55, 0}, {26, 1, 44, 0}, {18, 2, 17, 0}, {22, 2, 13, 0}}, {6, 22}},
    {{{20, 1, 80, 0}, {18, 2, 32, 0}, {26, 2, 24, 0}, {16, 4, 9, 0}}, {6, 26}},
    {{{26, 1, 108, 0}, {24, 2, 43, 0}, {18, 2, 15, 2}, {22, 2, 11, 2}}, {6, 30}},
    {{{18, 2, 68, 0}, {16, 4, 27, 0}, {24, 4, 19, 0}, {28, 4, 15, 0}}, {6, 34}},
    {{{20, 2, 78, 0}, {18, 4, 31, 0}, {18, 2, 14, 4}, {26, 4, 13, 1}}, {6, 22, 38}},
    {{{24, 2, 97, 0}, {22, 2, 38, 2}, {22, 4, 18, 2}, {26, 4, 14, 2}}, {6, 24, 42}},
    {{{30, 2, 116, 0}, {22, 3, 36, 2}, {20, 4, 16, 4}, {24, 4, 12, 4}}, {6, 26, 46}},
    {{{18, 2, 68, 2}, {26, 4, 43, 1}, {24, 6, 19, 2}, {28, 6, 15, 2}}, {6, 28, 50}},
    {{{20, 4, 81, 0}, {30, 1, 50, 4}, {28, 4, 22, 4}, {24, 3, 12, 8}}, {6, 30, 54}},
    {{{24, 2, 92, 2}, {22, 6, 36, 2}, {26, 4, 20, 6}, {28, 7, 14, 4}}, {6, 32, 58}},
    {{{26, 4, 107, 0}, {22, 8, 37, 1}, {24, 8, 20, 4}, {22, 12, 11, 4}}, {6, 34, 62}},
    {{{30, 3, 115, 1}, {24, 4, 40, 5}, {20, 11, 16, 5}, {24, 11, 12, 5}}, {6, 26, 46, 66}},
    {{{22, 5, 87, 1}, {24, 5, 41, 5}, {30, 5, 24, 7}, {24, 11, 12, 7}}, {6, 26, 48, 70}},
    {{{24, 5, 98, 1}, {28, 7, 45, 3}, {24, 15, 19, 2}, {30, 3, 15, 13}}, {6, 26, 50, 74}},
    {{{28, 1, 107, 5}, {28, 10, 46, 1}, {28, 1, 22, 15}, {28, 2, 14, 17}}, {6, 30, 54, 78}},
    {{{30, 5, 120, 1}, {26, 9, 43, 4}, {28, 17, 22, 1}, {28, 2, 14, 19}}, {6, 30, 56, 82}},
    {{{28, 3, 113, 4}, {26, 3, 44, 11}, {26, 17, 21, 4}, {26, 9, 13, 16}}, {6, 30, 58, 86}},
    {{{28, 3, 107, 5}, {26, 3, 41, 13}, {30, 15, 24, 5}, {28, 15, 15, 10}}, {6, 34, 62, 90}},
    {{{28, 4, 116, 4}, {26, 17, 42, 0}, {28, 17, 22, 6}, {30, 19, 16, 6}}, {6, 28, 50, 72, 94}},
    {{{28, 2, 111, 7}, {28, 17, 46, 0}, {30, 7, 24, 16}, {24, 34, 13, 0}}, {6, 26, 50, 74, 98}},
    {{{30, 4, 121, 5}, {28, 4, 47, 14}, {30, 11, 24, 14}, {30, 16, 15, 14}}, {6, 30, 54, 78, 102}},
    {{{30, 6, 117, 4}, {28, 6, 45, 14}, {30, 11, 24, 16}, {30, 30, 16, 2}}, {6, 28, 54, 80, 106}},
    {{{26, 8, 106, 4}, {28, 8, 47, 13}, {30, 7, 24, 22}, {30, 22, 15, 13}}, {6, 32, 58, 84, 110}},
    {{{28, 10, 114, 2}, {28, 19, 46, 4}, {28, 28, 22, 6}, {30, 33, 16, 4}}, {6, 30, 58, 86, 114}},
    {{{30, 8, 122, 4}, {28, 22, 45, 3}, {30, 8, 23, 26}, {30, 12, 15, 28}}, {6, 34, 62, 90, 118}},
    {{{30, 3, 117, 10}, {28, 3, 45, 23}, {30, 4, 24, 31}, {30, 11, 15, 31}}, {6, 26, 50, 74, 98, 122}},
    {{{30, 7, 116, 7}, {28, 21, 45, 7}, {30, 1, 23, 37}, {30, 19, 15, 26}}, {6, 30, 54, 78, 102, 126}},
    {{{30, 5, 115, 10}, {28, 19, 47, 10}, {30, 15, 24, 25}, {30, 23, 15, 25}}, {6, 26, 52, 78, 104, 130}},
    {{{30, 13, 115, 3}, {28, 2, 46, 29}, {30, 42, 24, 1}, {30, 23, 15, 28}}, {6, 30, 56, 82, 108, 134}},
    {{{30, 17, 115, 0}, {28, 10, 46, 23}, {30, 10, 24, 35}, {30, 19, 15, 35}}, {6, 34, 60, 86, 112, 138}},
    {{{30, 17, 115, 1}, {28, 14, 46, 21}, {30, 29, 24, 19}, {30, 11, 15, 46}}, {6, 30, 58, 86, 114, 142}},
    {{{30, 13, 115, 6}, {28, 14, 46, 23}, {30, 44, 24, 7}, {30, 59, 16, 1}}, {6, 34, 62, 90, 118, 146}},
    {{{30, 12, 121, 7}, {28, 12, 47, 26}, {30, 39, 24, 14}, {30, 22, 15, 41}}, {6, 30, 54, 78, 102, 126, 150}},
    {{{30, 6, 121, 14}, {28, 6, 47, 34}, {30, 46, 24, 10}, {30, 2, 15, 64}}, {6, 24, 50, 76, 102, 128, 154}},
    {{{30, 17, 122, 4}, {28, 29, 46, 14}, {30, 49, 24, 10}, {30, 24, 15, 46}}, {6, 28, 54, 80, 106, 132, 158}},
    {{{30, 4, 122, 18}, {28, 13, 46, 32}, {30, 48, 24, 14}, {30, 42, 15, 32}}, {6, 32, 58, 84, 110, 136, 162}},
    {{{30, 20, 117, 4}, {28, 40, 47, 7}, {30, 43, 24, 22}, {30, 10, 15, 67}}, {6, 26, 54, 82, 110, 138, 166}},
    {{{30, 19, 118, 6}, {28, 18, 47, 31}, {30, 34, 24, 34}, {30, 20, 15, 61}}, {6, 30, 58, 86, 114, 142, 170}},
};

// The total is stored here because it can't be derived from the blocks: version 7 holds 212
// codewords, but level H uses only 3 x 70 = 210.
struct Model1Layout {
    BlockStructure levels[4];
    uint16_t totalCodewords;  // that fit into the symbol; some levels leave up to four unused
};

constexpr Model1Layout kModel1[kModel1Versions] = {
    {{{7, 1, 19, 0}, {10, 1, 16, 0}, {13, 1, 13, 0}, {17, 1, 9, 0}}, 26},
    {{{10, 1, 36, 0}, {16, 1, 30, 0}, {22, 1, 24, 0}, {30, 1, 16, 0}}, 46},
    {{{15, 1, 57, 0}, {28, 1, 44, 0}, {36, 1, 36, 0}, {48, 1, 24, 0}}, 72},
    {{{20, 1, 80, 0}, {40, 1, 60, 0}, {50, 1, 50, 0}, {66, 1, 34, 0}}, 100},
    {{{26, 1, 108, 0}, {52, 1, 82, 0}, {66, 1, 68, 0}, {44, 2, 23, 0}}, 134},
    {{{34, 1, 136, 0}, {32, 2, 53, 0}, {42, 2, 43, 0}, {56, 2, 29, 0}}, 170},
    {{{42, 1, 170, 0}, {40, 2, 66, 0}, {52, 2, 54, 0}, {46, 3, 24, 0}}, 212},
    {{{24, 2, 104, 0}, {48, 2, 80, 0}, {64, 2, 64, 0}, {56, 3, 29, 0}}, 256},
    {{{30, 2, 123, 0}, {60, 2, 93, 0}, {50, 3, 52, 0}, {68, 3, 34, 0}}, 306},
    {{{34, 2, 145, 0}, {68, 2, 111, 0}, {58, 3, 61, 0}, {58, 4, 31, 0}}, 358},
    {{{40, 2, 168, 0}, {40, 4, 64, 0}, {52, 4, 52, 0}, {54, 5, 29, 0}}, 416},
    {{{46, 2, 192, 0}, {46, 4, 73, 0}, {58, 4, 61, 0}, {62, 5, 33, 0}}, 476},
    {{{36, 3, 144, 0}, {52, 4, 83, 0}, {66, 4, 69, 0}, {58, 6, 32, 0}}, 542},
    {{{40, 3, 163, 0}, {60, 4, 92, 0}, {60, 5, 62, 0}, {66, 6, 35, 0}}, 610},
};

// Row i describes M(i + 1). The empty entries keep the remaining levels at their L, M, Q, H index.
constexpr BlockStructure kMicro[kMicroVersions][4] = {
    {{2, 1, 3, 0}, {}, {}, {}},
    {{5, 1, 5, 0}, {6, 1, 4, 0}, {}, {}},
    {{6, 1, 11, 0}, {8, 1, 9, 0}, {}, {}},
    {{8, 1, 16, 0}, {10, 1, 14, 0}, {14, 1, 10, 0}, {}},
};

// Zero correction codewords mean that the level does not exist, and the reference stays empty. The
// longer blocks form a second group after the shorter ones, with one data codeword more.
OVRef<ECBlocks> MakeBlocks(const BlockStructure& structure) {
    if (structure.ecCodewords == 0) return {};
    auto blocks = MakeOVRefOfObject<ECB>(structure.blocks, structure.dataCodewords);
    if (structure.longerBlocks == 0) return MakeOVRefOfObject<ECBlocks>(structure.ecCodewords, blocks);
    return MakeOVRefOfObject<ECBlocks>(structure.ecCodewords, blocks,
                                       MakeOVRefOfObject<ECB>(structure.longerBlocks, structure.dataCodewords + 1));
}

// The byte-sized fields are widened to int before they are added, so large versions do not wrap:
// version 40 at level L gives 148 x 19 + 149 x 6 = 3706.
uint32_t CountCodewords(const BlockStructure& structure) {
    return (structure.ecCodewords + structure.dataCodewords) * structure.blocks +
           (structure.ecCodewords + structure.dataCodewords + 1) * structure.longerBlocks;
}

OVRef<QRVersion> MakeVersion(int number, const BlockStructure (&levels)[4]) {
    auto version = MakeOVRefOfObject<QRVersion>();
    version->versionNumber = number;
    version->isMicro = number < 0;
    version->totalCodewords = CountCodewords(levels[0]);
    // Missing levels are pushed as empty references too, so that an index into ecBlocks always
    // means the same level.
    for (const BlockStructure& level : levels) version->ecBlocks.push_back(MakeBlocks(level));
    return version;
}

// M1 to M4, versions 1 to 40, Model 1 versions 1 to 14.
const std::vector<OVRef<QRVersion>>& Versions() {
    // A local static is initialised once, even when several threads arrive together. The list
    // isn't resized afterwards, and the objects it holds stay alive, so pointers to them remain
    // valid.
    static const std::vector<OVRef<QRVersion>> versions = [] {
        std::vector<OVRef<QRVersion>> table;
        // The order of the three groups is fixed by the index formula in getVersionForNumber: M1
        // to M4 take the places 0 to 3, versions 1 to 40 the places 4 to 43, and Model 1 the
        // places 44 to 57.
        for (int i = 0; i < kMicroVersions; i++) table.push_back(MakeVersion(-1 - i, kMicro[i]));
        for (int i = 0; i < kModel2Versions; i++) {
            table.push_back(MakeVersion(i + 1, kModel2[i].levels));
            for (int center : kModel2[i].alignmentCenters) {
                // Zeros only pad the row of seven; version 1 ends up with an empty list.
                if (center != 0) table.back()->alignmentPatternCenters.push_back(center);
            }
        }
        for (int i = 0; i < kModel1Versions; i++) {
            table.push_back(MakeVersion(QRVersion::kModel1Offset + i + 1, kModel1[i].levels));
            // Replaces the sum over level L, which can be too small: version 14 has 3 x 203 = 609
            // codewords in its blocks but room for 610.
            table.back()->totalCodewords = kModel1[i].totalCodewords;
        }
        return table;
    }();
    return versions;
}

// The version in the upper bits, protected by a BCH code.
constexpr int VersionWord(int version) {
    constexpr int kGenerator = 0x1F25;
    int remainder = version << 12;
    // Polynomial division without carries, over the six version bits. For version 7 the start is
    // 0x7000; bit 14 is set, so 0x1F25 << 2 = 0x7C94 is subtracted by XOR and 0x0C94 remains.
    // Appended to the version, that gives the word 0x07C94.
    for (int bit = 17; bit >= 12; bit--) {
        if (remainder >> bit & 1) remainder ^= kGenerator << (bit - 12);
    }
    return version << 12 | remainder;
}

// A rectangle of function modules, in module coordinates from the top-left corner of the symbol.
struct Region {
    int left, top, width, height;
};

// Patterns stand at every crossing of the positions except the three under finder patterns: two
// positions leave 4 - 3 = 1, three leave 9 - 3 = 6. An empty list makes last wrap round, but then
// neither loop runs.
void AddAlignmentPatterns(const std::vector<int>& centers, std::vector<Region>& regions) {
    const size_t last = centers.size() - 1;
    for (size_t row = 0; row < centers.size(); row++) {
        for (size_t column = 0; column < centers.size(); column++) {
            const bool onFinderPattern = (row == 0 && (column == 0 || column == last)) || (row == last && column == 0);
            if (!onFinderPattern) regions.push_back({centers[column] - 2, centers[row] - 2, 5, 5});
        }
    }
}

// Model 1 has strips of 4 x 2 modules along the bottom and right edges, eight modules apart, and a
// 2 x 2 corner. Version 4 has 33 modules and strips at 13 and 21; version 3 has 29 and one strip
// at 17. With either start, the last strip ends eight modules before the edge. Version 1 has just
// the corner.
void AddModel1Extensions(int model1Version, int dimension, std::vector<Region>& regions) {
    int offset = model1Version % 2 == 0 ? 13 : 17;
    for (int pair = 0; pair < model1Version / 2; pair++, offset += 8) {
        regions.push_back({offset, dimension - 2, 4, 2});
        regions.push_back({dimension - 2, offset, 2, 4});
    }
    regions.push_back({dimension - 2, dimension - 2, 2, 2});
}

// Regions may overlap, since they are only used to set bits: alignment patterns at position 6, for
// instance, lie across the timing lines.
std::vector<Region> FunctionRegions(const QRVersion& version, int dimension) {
    std::vector<Region> regions = {{0, 0, 9, 9}};  // finder pattern, separator and format information
    if (version.isMicro) {
        // Micro symbols have their timing lines on the outer edges and a single finder pattern, so
        // nothing else is reserved.
        regions.push_back({0, 9, 1, dimension - 9});
        regions.push_back({9, 0, dimension - 9, 1});
        return regions;
    }
    regions.push_back({dimension - 8, 0, 8, 9});
    regions.push_back({0, dimension - 8, 9, 8});
    AddAlignmentPatterns(version.alignmentPatternCenters, regions);
    regions.push_back({6, 9, 1, dimension - 17});
    regions.push_back({9, 6, dimension - 17, 1});
    // Model 1 must be tested first, because its numbers from 41 on would also pass the comparison
    // with 7.
    if (version.isModel1()) {
        AddModel1Extensions(version.versionNumber - QRVersion::kModel1Offset, dimension, regions);
    } else if (version.versionNumber >= kFirstVersionWithInformation) {
        // Two copies of the version information, next to the top-right and bottom-left finder
        // patterns. In version 7, with 45 modules, the first covers columns 34 to 36 and rows 0 to
        // 5.
        regions.push_back({dimension - 11, 0, 3, 6});
        regions.push_back({0, dimension - 11, 6, 3});
    }
    return regions;
}

}  // namespace

ECBlocks::ECBlocks(int ecCodewordsPerBlock, OVRef<ECB> blocks)
    : ecCodewordsPerBlock(ecCodewordsPerBlock), ecBlocks{std::move(blocks)} {}

ECBlocks::ECBlocks(int ecCodewordsPerBlock, OVRef<ECB> blocks1, OVRef<ECB> blocks2)
    : ecCodewordsPerBlock(ecCodewordsPerBlock), ecBlocks{std::move(blocks1), std::move(blocks2)} {}

// Lets a caller have the list built ahead of the first lookup; repeated calls change nothing.
void QRVersion::buildVersions() { Versions(); }

// Returns null for 0 and for numbers outside -4 to 54. The list keeps ownership of the object.
QRVersion* QRVersion::getVersionForNumber(int versionNumber) {
    if (versionNumber < -kMicroVersions || versionNumber == 0 || versionNumber > kModel1Offset + kModel1Versions) {
        return nullptr;
    }
    // -4 becomes index 3, 1 becomes 4 and 41 becomes 44.
    return Versions()[versionNumber < 0 ? -1 - versionNumber : versionNumber + kMicroVersions - 1].get();
}

// Micro numbers are negative, so subtracting makes the symbol grow: -1 gives 11 modules and -4
// gives 17. Number 54 is Model 1 version 14 and gives 17 + 56 = 73.
int QRVersion::getDimensionForVersion() const {
    if (isMicro) return 9 - 2 * versionNumber;
    return 17 + 4 * (isModel1() ? versionNumber - kModel1Offset : versionNumber);
}

QRVersion* QRVersion::getProvisionalVersionForDimension(int dimension) {
    if (dimension % 4 != 1) return nullptr;
    const int number = (dimension - 17) / 4;
    // The upper limit matters: 181 modules would give 41, which getVersionForNumber would take for
    // Model 1. The 17 modules of an M4 symbol give 0 and therefore null.
    return number >= 1 && number <= kModel2Versions ? getVersionForNumber(number) : nullptr;
}

// Compares the bits with the word of each version from 7 to 40 and keeps the nearest. Valid words
// differ in at least eight bits, so at most one lies within three; with four or more wrong bits
// the result is null.
QRVersion* QRVersion::decodeVersionInformation(int versionBits) {
    constexpr int kMostWrongBits = 3;  // what the code corrects
    int fewest = kMostWrongBits + 1;
    QRVersion* best = nullptr;
    for (int number = kFirstVersionWithInformation; number <= kModel2Versions; number++) {
        const int wrongBits = std::popcount(uint32_t(versionBits ^ VersionWord(number)));
        if (wrongBits >= fewest) continue;
        fewest = wrongBits;
        best = getVersionForNumber(number);
    }
    return best;
}

// Set bits mark modules that carry no data. Each call returns a new matrix, or an empty reference
// if a region is refused.
OVRef<BitMatrix> QRVersion::buildFunctionPattern() const {
    const int dimension = getDimensionForVersion();
    auto pattern = MakeOVRefOfObject<BitMatrix>(dimension, dimension);
    for (const Region& region : FunctionRegions(*this, dimension)) {
        if (!pattern->setRegion(region.left, region.top, region.width, region.height)) return {};
    }
    return pattern;
}

}  // namespace matrixcore::qrcode
