/*
 * Works out two sorts of key for binarizing a zone's image: grey thresholds and exponents of block
 * sides. For thresholds, the zone's corners become row and column bounds, grey levels are counted
 * on a sample of those rows, and the histogram's critical levels are taken. For block sides, a
 * list is first made from the image size, then topped up for bars or overwritten for other codes
 * once a module size is known.
 */
#include "decode/units/binarization_keys.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "platform/base/mathutils.h"
#include "platform/base/ovstatisticalindicator.h"

namespace orvane::lvx {
namespace {

constexpr int kGreyLevels = 256;

// A first index outside the image becomes 0 and, below, a negative last index becomes the far
// edge, so a zone wholly outside widens to the full image instead of giving an empty range.
int FirstInImage(int value, int size) { return value < 0 || value >= size ? 0 : value; }
int LastInImage(int value, int size) { return value < 0 ? size - 1 : std::min(value, size - 1); }

// The inner rows lie between the zone's slanting ends, the outer ones hold them.
ThresholdStatistics MeasureBounds(const OVMatrix& grey, const OVQuadPoints& v) {
    // Corners 0 and 1 are the upper pair while corner 0 lies above corner 3; otherwise 2 and 3
    // are, and left and right swap with them.
    const bool isUpright = v[0].y < v[3].y;
    const OVPoint_<int>&upperA = v[isUpright ? 0 : 2], &upperB = v[isUpright ? 1 : 3];
    const OVPoint_<int>&lowerA = v[isUpright ? 2 : 0], &lowerB = v[isUpright ? 3 : 1];
    const OVPoint_<int>&leftA = v[isUpright ? 0 : 1], &leftB = v[isUpright ? 3 : 2];
    const OVPoint_<int>&rightA = v[isUpright ? 1 : 3], &rightB = v[isUpright ? 2 : 0];

    const int rows = grey.GetRows(), columns = grey.GetCols();
    ThresholdStatistics bounds;
    bounds.innerTop = FirstInImage(std::max(upperA.y, upperB.y), rows);
    bounds.innerBottom = LastInImage(std::min(lowerA.y, lowerB.y), rows);
    bounds.outerTop = FirstInImage(std::min(upperA.y, upperB.y), rows);
    bounds.outerBottom = LastInImage(std::max(lowerA.y, lowerB.y), rows);
    bounds.left = FirstInImage(std::min(leftA.x, leftB.x), columns);
    bounds.right = LastInImage(std::max(rightA.x, rightB.x), columns);
    bounds.rowStep = std::max(1, (bounds.innerBottom - bounds.innerTop) >> 4);
    return bounds;
}

std::vector<int> CountGreyLevels(const OVMatrix& grey, const ThresholdStatistics& bounds) {
    std::vector<int> counts(kGreyLevels, 0);
    // One step is left out at both ends. Inner rows 20 to 79 give a step of 59 >> 4 = 3, so rows
    // 23, 26 and so on to 74 are read.
    for (int y = bounds.innerTop + bounds.rowStep; y < bounds.innerBottom - bounds.rowStep; y += bounds.rowStep) {
        const uint8_t* row = grey.ptr(y);
        for (int x = bounds.left; x <= bounds.right; ++x) ++counts[row[x]];
    }
    return counts;
}

bool Contains(const std::vector<int>& values, int value) {
    return std::find(values.begin(), values.end(), value) != values.end();
}

// Powers from the image alone: a middling block first, then small ones, then one that nearly fills the image.
void AddPowersForImage(int shorterSide, std::vector<int>& powers) {
    constexpr int kLeastBlocks = 5;  // that the largest block leaves room for, one step below
    int doublings = 0;
    if (shorterSide >= kLeastBlocks) {
        while ((int64_t(kLeastBlocks) << doublings) <= shorterSide) ++doublings;
    }
    // The greatest exponent at which five blocks still fit, or -1 for a side under 5. For 100
    // pixels 5 << 4 = 80 fits, so the list becomes 2, 3, 4, 6.
    const int largest = doublings - 1;
    if (largest >= 2) {
        const int middle = (largest + 1) / 2;
        powers.push_back(middle);
        int power = 2;
        for (int i = 2; i < std::min(largest, 4); ++i) {
            if (power == middle) ++power;
            powers.push_back(power++);
        }
    }
    powers.push_back(doublings + 1);
}

// Blocks of a few modules, until there are four.
void AddPowersForBars(int moduleSize, std::vector<int>& powers) {
    constexpr size_t kPowers = 4;
    // A side of 80 pixels or more has already filled the list. Otherwise 4 modules of 2 pixels
    // make 8, whose bit width 4 stands for the next larger side, 16.
    for (uint64_t modules = 4; powers.size() < kPowers; modules += 2) {
        int power = std::bit_width(modules * moduleSize);
        while (Contains(powers, power)) ++power;
        powers.push_back(power);
    }
}

// The more modules a matrix code has, the more of them belong into a block.
void ReplacePowersForModules(const LVX_CodeArea& area, int moduleSize, std::vector<int>& powers) {
    constexpr double kLargestBlock = 99999;  // modules
    const OVQuadPoints& v = area.GetVertices();
    const double extent =
        std::min(std::abs(double(v[0].x) - double(v[2].x)), std::abs(double(v[2].y) - double(v[0].y)));
    const double modules = extent / moduleSize;
    const bool isQR = area.formats.IsFormat(BFG_QR);
    const double fewestModules = isQR ? 12 : 8, mostModules = isQR ? 177 : 144;
    // A QR code of 70 modules gets 58 * 17.5 / 165 = 6.15 modules a block. At 3 pixels a module
    // that is 18 pixels, nearer to 16 than to 32, so best is 4.
    const double blockModules =
        (modules - fewestModules) * std::max(0.25 * modules, 14.0) / (mostModules - fewestModules);
    if (!(blockModules <= kLargestBlock)) return;

    const int64_t blockPixels = MathUtils::truncate(moduleSize * blockModules + 0.5);
    int above = 2;
    while ((int64_t(1) << above) <= blockPixels) ++above;
    const int64_t lowerSide = int64_t(1) << (above - 1), upperSide = int64_t(1) << above;
    const int best = std::max(blockPixels - lowerSide < upperSide - blockPixels ? above - 1 : above, 2);

    // The list keeps its length and has at least one entry from AddPowersForImage. Smaller sides
    // follow while the side before them exceeds a module, then larger ones fill the rest.
    powers.front() = best;
    size_t count = 1;
    while (count < powers.size() && (int64_t(1) << powers[count - 1]) > moduleSize) {
        powers[count] = powers[count - 1] - 1;
        ++count;
    }
    for (int larger = best + 1; count < powers.size(); ++count) powers[count] = larger++;
}

}  // namespace

int CalcCodeAreaGreyThresholds(const OVMatrix& grey, const LVX_CodeArea& area, std::vector<int>& thresholds,
                               std::vector<uint8_t>& morphologyKinds, ThresholdStatistics& statistics) {
    constexpr int kSmoothingWindow = 5;
    statistics = MeasureBounds(grey, area.GetVertices());
    const OVStatisticalIndicator levels(CountGreyLevels(grey, statistics).data(), kGreyLevels, kSmoothingWindow);
    levels.identifyCriticalGreyScale(statistics.firstThreshold, statistics.secondThreshold, true, true,
                                     &statistics.upperGrey, &statistics.lowerGrey, &statistics.flag, &thresholds);
    // Keeps the list from being empty, as its first entry is read below.
    if (thresholds.empty()) thresholds = {(statistics.firstThreshold + statistics.secondThreshold) >> 1};

    // A lower threshold loses ink, a higher one gains some.
    morphologyKinds.assign(1, 0);
    // Thresholds 110, 90, 130 get the kinds 0, 2, 1; one equal to the first gets 2.
    for (size_t i = 1; i < thresholds.size(); ++i) morphologyKinds.push_back(thresholds[i] <= thresholds[0] ? 2 : 1);
    return static_cast<int>(thresholds.size());
}

void BuildBinarizationBlockPowers(int rows, int columns, std::vector<int>& powers, const LVX_CodeArea& area) {
    constexpr int kLeastSide = 3;
    // Returning before the clear leaves the caller's list as it was.
    if (rows < kLeastSide || columns < kLeastSide) return;
    powers.clear();
    AddPowersForImage(std::min(rows, columns), powers);
    const int moduleSize = MathUtils::round(area.moduleSize);
    if (moduleSize < 1) return;
    if (area.formats.HasAnyFormat(BFG_LINEAR)) {
        AddPowersForBars(moduleSize, powers);
    } else {
        ReplacePowersForModules(area, moduleSize, powers);
    }
}

}  // namespace orvane::lvx
