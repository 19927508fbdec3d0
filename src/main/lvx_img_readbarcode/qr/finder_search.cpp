/*
 * Chooses the finder patterns of a code area: three for a QR symbol, one for a Micro QR symbol.
 * The area's records are measured in the image first; when they don't suffice, windows around the
 * corners of the area are scanned. Both ways fill the same four slots and flags of CornerSlots,
 * and the counts and size sums left by the records steer the scan. So the steps have to run in the
 * order of findEx: records, test, search, selection.
 */
#include "main/lvx_img_readbarcode/qr/finder_search.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <vector>

#include "main/lvx_img_readbarcode/qr/finder_refinement.h"
#include "main/lvx_img_readbarcode/qr/finder_window_scan.h"
#include "platform/base/mathutils.h"
#include "platform/base/point_bounds.h"

namespace matrixcore::qrcode {

using orvane::MakeOVRefOfObject;
using orvane::MathUtils;
using orvane::lvx::LVX_CodeArea;

namespace {

constexpr int kCorners = 4;  // of the image, clockwise from the top left

using RecordOfArea = orvane::lvx::FinderPatternRecord;

struct Box {
    int left, top, width, height;
};

struct ModuleSizes {
    float x = 0, y = 0;
};

// The patterns known so far, one for each corner of the image.
class CornerSlots {
public:
    CornerSlots(const OVMatrix& image, bool isMicro) : image(image), isMicro(isMicro) {}

    void takeRecords(const LVX_CodeArea& codeArea, bool* takenAsIs);
    bool isCornerSearchNeeded() const;
    bool searchCorners(const LVX_CodeArea& codeArea);
    OVRef<FinderPatternInfo> selectPatterns() const;

private:
    bool takeRecord(const RecordOfArea& record, int index, bool* takenAsIs);
    bool isInImage(const RecordOfArea& record) const;
    int nearestImageCorner(float x, float y) const;
    ModuleSizes measuredModuleSizes() const;
    void narrowSearchBox(Box& box, const ModuleSizes& sizes) const;
    void searchWindows(const Box& box, const ModuleSizes& sizes, float knownModuleSize, int marginModules);
    int weakestCorner() const;

    const OVMatrix& image;
    bool isMicro;
    std::array<FinderCornerSlot, kCorners> slots;
    // A slot can be filled while its flag is still false: takeRecord keeps a good record that
    // could not be measured, but leaves its corner open to the search.
    std::array<bool, kCorners> accepted{};  // holds a pattern that counts
    // Counts records that led to no accepted pattern, not empty corners. Two records near one
    // corner can both succeed and fill a single slot.
    int missingRecords = 0;
    int refinedRecords = 0;
    ModuleSizes refinedSizes;  // summed up
};

// Clearing the slot drops what a failed measurement may have left. Record scores are percentages,
// slot scores fractions: 75 becomes 0.75.
void TakeOver(FinderCornerSlot& slot, const RecordOfArea& record) {
    slot = {};
    slot.position = {record.centreX, record.centreY};
    slot.moduleSize = record.moduleSize;
    slot.score = float(record.score) / 100;
    slot.state = FinderCornerSlot::kTakenOver;
}

bool CornerSlots::isInImage(const RecordOfArea& record) const {
    const float width = float(image.GetCols()), height = float(image.GetRows());
    return record.centreX >= 0 && record.centreX < width && record.centreY >= 0 && record.centreY < height &&
           record.moduleSize > 0 && record.moduleSize < std::max(width, height);
}

int CornerSlots::nearestImageCorner(float x, float y) const {
    const float width = float(image.GetCols()), height = float(image.GetRows());
    const OVPoint_<float> corners[kCorners] = {{0, 0}, {width, 0}, {width, height}, {0, height}};
    int nearest = 0;
    float shortest = 0;
    for (int corner = 0; corner < kCorners; corner++) {
        const float distance = MathUtils::distance(x, y, corners[corner].x, corners[corner].y);
        if (corner > 0 && !(distance < shortest)) continue;
        nearest = corner;
        shortest = distance;
    }
    return nearest;
}

// True when a corner has a pattern through this record.
bool CornerSlots::takeRecord(const RecordOfArea& record, int index, bool* takenAsIs) {
    constexpr int kLeastScore = 55, kTrustedScore = 75, kLeastReliability = 40;
    if (record.score < kLeastScore || !isInImage(record)) return false;
    // A caller that passes takenAsIs accepts doubtful records unmeasured. The slot is then chosen
    // by the record's index, whereas measured records go to the image corner they lie nearest to.
    if (takenAsIs && record.reliability < kLeastReliability) {
        *takenAsIs = true;
        TakeOver(slots[index], record);
        return accepted[index] = true;
    }
    const int corner = nearestImageCorner(record.centreX, record.centreY);
    FinderCornerSlot& slot = slots[corner];
    if (RefinePatternAt(image, slot, record.centreX, record.centreY, record.moduleSize, record.moduleSize)) {
        refinedRecords++;
        refinedSizes.x += slot.horizontal.moduleSize;
        refinedSizes.y += slot.vertical.moduleSize;
        return accepted[corner] = true;
    }
    // Kept although the measurement failed, unless the corner has an accepted pattern already. The
    // record still counts as missing, but if a later scan finds nothing better, searchWindows
    // accepts the slot for its score.
    if (record.score >= kTrustedScore && !accepted[corner]) TakeOver(slot, record);
    return false;
}

void CornerSlots::takeRecords(const LVX_CodeArea& codeArea, bool* takenAsIs) {
    for (int i = 0; i < kCorners; i++) {
        if (!takeRecord(codeArea.finderPatterns[i], i, takenAsIs)) missingRecords++;
    }
}

// A QR symbol leaves exactly one corner without a pattern. Other numbers call for the search, four
// accepted corners included. For Micro QR one usable record is enough.
bool CornerSlots::isCornerSearchNeeded() const {
    if (isMicro) return missingRecords == kCorners;
    return std::count(accepted.begin(), accepted.end(), false) != 1;
}

// A tenth of the dark runs inside the box are shorter.
int EstimateModuleSize(const OVMatrix& image, const Box& box) {
    constexpr int kNothingMeasured = 9999;
    std::vector<int> lengths;
    // Rows lie a sixteenth of the height apart and keep off both edges: a box from row 0 with
    // height 160 is read at rows 10, 20, up to 140.
    const int step = std::max(1, box.height >> 4);
    for (int row = box.top + step; row < box.top + box.height - step; row += step) {
        const uint8_t* pixels = image.ptr(row);
        const int end = std::min(box.left + box.width, image.GetCols() - 1);
        for (int x = box.left; x <= end;) {
            while (x <= end && pixels[x] == 0) x++;
            const int start = x;
            while (x <= end && pixels[x] != 0) x++;
            // A run that goes on past the end of the box has an unknown length and is dropped.
            // Testing x first avoids reading beyond the row.
            const bool isComplete = x < image.GetCols() && pixels[x] == 0;
            if (x > start && isComplete) lengths.push_back(x - start);
        }
    }
    // With 9999 as module size, searchWindows cuts its margins at the image borders and its reach
    // at the box centre, so in images smaller than that the windows become four quarters.
    if (lengths.empty()) return kNothingMeasured;
    // With 25 runs this is index 2, the third shortest, so a few specks don't set the result. The
    // index stays below the size.
    const auto tenth = lengths.begin() + int(float(lengths.size()) * 0.1f);
    std::nth_element(lengths.begin(), tenth, lengths.end());
    return *tenth;
}

ModuleSizes CornerSlots::measuredModuleSizes() const {
    return {refinedSizes.x / float(refinedRecords), refinedSizes.y / float(refinedRecords)};
}

// Two patterns tell how large the symbol is: the box shrinks to what it can cover.
void CornerSlots::narrowSearchBox(Box& box, const ModuleSizes& sizes) const {
    constexpr int kMarginModules = 8, kLeastSide = 20;
    std::vector<int> found;
    for (int corner = 0; corner < kCorners && found.size() < 2; corner++) {
        if (slots[corner].state != FinderCornerSlot::kEmpty) found.push_back(corner);
    }
    if (found.size() < 2) return;
    const OVPoint_<float>&a = slots[found[0]].position, &b = slots[found[1]].position;
    const auto isFound = [&found](int corner) { return found[0] == corner || found[1] == corner; };

    const float area = float(box.width) * float(box.height);
    // Corners were collected in ascending order, so a difference of 2 means opposite corners, 1 or
    // 3 neighbours. Neighbours span one side of the square symbol, and their distance serves for
    // both directions.
    const bool isDiagonal = found[1] - found[0] == 2;
    const float distance = MathUtils::distance(a.x, a.y, b.x, b.y);
    const float extentX = isDiagonal ? std::fabs(a.x - b.x) : distance;
    const float extentY = isDiagonal ? std::fabs(a.y - b.y) : distance;
    // Narrowing has to pay: in a box of 200 by 200, neighbours 150 apart (22500 against 20000)
    // leave it as it is, neighbours 100 apart go on.
    if (extentX * extentY > area / 2) return;

    const float marginX = kMarginModules * sizes.x, marginY = kMarginModules * sizes.y;
    const float width = 2 * marginX + extentX, height = 2 * marginY + extentY;
    float left = 0, top = 0;
    if (isFound(0)) {
        left = slots[0].position.x - marginX;
        top = slots[0].position.y - marginY;
    } else if (isFound(3)) {
        left = slots[3].position.x - marginX;
        top = slots[3].position.y - height;
    } else {
        left = std::min(a.x, b.x) - width;
        top = std::min(a.y, b.y) - marginY;
    }

    Box narrowed{MathUtils::truncate(std::max(0.0f, left)), MathUtils::truncate(std::max(0.0f, top)),
                 MathUtils::truncate(width), MathUtils::truncate(height)};
    const int lastColumn = image.GetCols() - 1, lastRow = image.GetRows() - 1;
    if (int64_t(narrowed.left) + narrowed.width - 1 > lastColumn) {
        narrowed.width = lastColumn - narrowed.left;
    } else if (int64_t(narrowed.top) + narrowed.height - 1 > lastRow) {
        narrowed.height = lastRow - narrowed.top;
    }
    const bool isSmaller = int64_t(narrowed.width) * narrowed.height <= int64_t(box.width) * box.height;
    if (narrowed.width > kLeastSide && narrowed.height > kLeastSide && isSmaller) box = narrowed;
}

void CornerSlots::searchWindows(const Box& box, const ModuleSizes& sizes, float knownModuleSize, int marginModules) {
    const float marginX = float(marginModules) * sizes.x, marginY = float(marginModules) * sizes.y;
    const int left = MathUtils::truncate(std::max(0.0f, float(box.left) - marginX));
    const int top = MathUtils::truncate(std::max(0.0f, float(box.top) - marginY));
    const int right = MathUtils::truncate(std::min(float(box.left + box.width) + marginX, float(image.GetCols())));
    const int bottom = MathUtils::truncate(std::min(float(box.top + box.height) + marginY, float(image.GetRows())));
    const int centreX = box.left + box.width / 2, centreY = box.top + box.height / 2;
    // The reach counts from the widened edge: with a margin of 3 it is 14 modules, 11 of them
    // inside the box, with 17 it is 42, 25 of them inside. 64 bits keep the sums below from
    // overflowing.
    const int64_t reachX = MathUtils::truncate(float(2 * marginModules + 8) * sizes.x);
    const int64_t reachY = MathUtils::truncate(float(2 * marginModules + 8) * sizes.y);

    const int leftEnd = int(std::min<int64_t>(left + reachX, centreX));
    const int rightStart = int(std::max<int64_t>(right - reachX, centreX));
    const int topEnd = int(std::min<int64_t>(top + reachY, centreY));
    const int bottomStart = int(std::max<int64_t>(bottom - reachY, centreY));
    const SearchWindow windows[kCorners] = {{top, topEnd, left, leftEnd},
                                            {top, topEnd, rightStart, right},
                                            {bottomStart, bottom, rightStart, right},
                                            {bottomStart, bottom, left, leftEnd}};
    for (int corner = 0; corner < kCorners; corner++) {
        if (slots[corner].score > 0 && slots[corner].state == FinderCornerSlot::kRefined) continue;
        SearchFinderInWindow(image, slots[corner], windows[corner], knownModuleSize);
        // An empty slot has score -1. A taken over one passes here even when the scan left it
        // alone.
        accepted[corner] = slots[corner].score >= 0;
    }
}

// False when the code area reaches beyond the image.
bool CornerSlots::searchCorners(const LVX_CodeArea& codeArea) {
    const orvane::PointBounds<int> area(codeArea.GetVertices());
    // The last column and row count as outside too: in an image 100 pixels wide, a right edge of
    // 98 passes and 99 fails.
    if (area.left < 0 || area.top < 0 || area.right >= image.GetCols() - 1 || area.bottom >= image.GetRows() - 1) {
        return false;
    }
    Box box{area.left, area.top, area.Width() + 1, area.Height() + 1};

    ModuleSizes sizes;
    float knownModuleSize = -1;
    if (refinedRecords > 0) {
        sizes = measuredModuleSizes();
        knownModuleSize = (sizes.x + sizes.y) * 0.5f;
    } else {
        sizes.x = sizes.y = float(EstimateModuleSize(image, box));
    }
    if (!isMicro && missingRecords == 2) narrowSearchBox(box, sizes);

    for (int marginModules : {3, 17, 3}) {
        searchWindows(box, sizes, knownModuleSize, marginModules);
        const auto missing = std::count(accepted.begin(), accepted.end(), false);
        // One open corner is right for a QR symbol, three for a Micro QR symbol with its single
        // pattern. Otherwise the next margin is tried, and corners already refined are skipped.
        if (missing <= 1 || (isMicro && missing == 3)) break;
    }
    return true;
}

OVRef<FinderPattern> MakePattern(const FinderCornerSlot& slot) {
    OVRef<FinderPattern> pattern;
    if (slot.state == FinderCornerSlot::kRefined) {
        const float moduleSizes[2] = {slot.horizontal.moduleSize, slot.vertical.moduleSize};
        float xs[3], ys[3];
        for (int k = 0; k < 3; k++) {
            // A centre counts when both axes have crossed that part of the pattern. Lines through
            // the light ring, for example, show no middle run.
            const bool isMeasured = slot.horizontal.centerCounts[k] > 0 && slot.vertical.centerCounts[k] > 0;
            xs[k] = isMeasured ? slot.horizontal.centers[k] : -1;
            ys[k] = isMeasured ? slot.vertical.centers[k] : -1;
        }
        pattern = MakeOVRefOfObject<FinderPattern>(xs, ys, moduleSizes);
    } else {
        const float moduleSizes[2] = {slot.moduleSize, slot.moduleSize};
        pattern = MakeOVRefOfObject<FinderPattern>(slot.position.x, slot.position.y, moduleSizes, -1, true);
    }
    pattern->horizontalRingPoints = slot.horizontal.ringPoints;
    pattern->verticalRingPoints = slot.vertical.ringPoints;
    return pattern;
}

// Asked for when all four corners are accepted, though a symbol has three patterns: scores of 0.9,
// 0.8, 0.6 and 0.85 give corner 2, which is then treated as the empty one.
int CornerSlots::weakestCorner() const {
    int weakest = 0;
    float lowest = 1;
    for (int corner = 0; corner < kCorners; corner++) {
        if (slots[corner].score >= lowest) continue;
        weakest = corner;
        lowest = slots[corner].score;
    }
    return weakest;
}

OVRef<FinderPatternInfo> CornerSlots::selectPatterns() const {
    if (isMicro) {
        const auto best = std::max_element(slots.begin(), slots.end(),
                                           [](const auto& a, const auto& b) { return a.score < b.score; });
        return MakeOVRefOfObject<FinderPatternInfo>(std::vector{MakePattern(*best)}, true);
    }
    const auto missing = std::count(accepted.begin(), accepted.end(), false);
    if (missing > 1) return {};
    const int corner =
        missing == 0 ? weakestCorner() : int(std::find(accepted.begin(), accepted.end(), false) - accepted.begin());
    // Clockwise from the empty corner: bottom left, top left, top right of the symbol.
    std::vector<OVRef<FinderPattern>> patterns;
    // With corner 2 empty, as in an upright symbol, the order is 3, 0, 1. The modulo carries the
    // walk past the last corner, so rotated symbols come out in the same sense.
    for (int step = 1; step < kCorners; step++) patterns.push_back(MakePattern(slots[(corner + step) % kCorners]));
    return MakeOVRefOfObject<FinderPatternInfo>(patterns, false);
}

}  // namespace

void FinderPatternFinder::findEx(OVRef<FinderPatternInfo>& result, const LVX_CodeArea& codeArea,
                                 bool* takenAsIs) const {
    // Reset first, so that each early return leaves an empty result. takenAsIs is set to true at
    // most and not cleared, so its start value is up to the caller.
    result.Reset();
    if (!image || image->empty()) return;
    CornerSlots slots(*image, isMicro);
    slots.takeRecords(codeArea, takenAsIs);
    if (slots.isCornerSearchNeeded() && !slots.searchCorners(codeArea)) return;
    result = slots.selectPatterns();
}

}  // namespace matrixcore::qrcode
