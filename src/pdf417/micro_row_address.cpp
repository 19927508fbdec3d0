/*
 * Reads the row-address patterns of a MicroPDF417 symbol and works out from them its size and
 * which symbol row each image row shows. ReadRowAddressColumn collects the addresses of one side,
 * then MergeMicroPDF417Columns looks for the longest run of consecutive addresses on both sides
 * and picks the size whose starts and row count match best. That size gives the addresses their
 * row numbers. The merge also stores the size's address starts in the context, and
 * AssignCentreRowNumbers needs them later.
 */
#include "pdf417/micro_row_address.h"

#include <algorithm>
#include <array>

#include "pdf417/micro_structure.h"

namespace matrixcore::pdf417 {
namespace {

constexpr int kDataModules = 17;

// Consecutive row addresses; `start` is -1 without a run of at least three.
struct AddressRun {
    int start = -1, length = 0;
};

AddressRun FindRowAddressRun(const DetectionResultColumn* column) {
    constexpr int kLastStart = 49, kLeastLength = 3;
    if (!column) return {-1, -1};
    std::array<int, kRowAddresses + 1> counts{};
    for (const OVRef<Codeword>& codeword : column->codewords) {
        if (codeword && codeword->IsValid()) ++counts[codeword->value];
    }
    AddressRun longest;
    // An address is seen in several image rows, so only its presence counts. Runs continue from
    // the last address to the first, and among equally long ones the lowest start wins: 7, 8, 9,
    // 20, 21 and 22 give start 7 and length 3.
    for (int start = 1; start <= kLastStart; ++start) {
        int length = 0;
        while (length < kRowAddresses && counts[(start - 1 + length) % kRowAddresses + 1] > 0) ++length;
        if (length > longest.length) longest = {start, length};
    }
    return longest.length >= kLeastLength ? longest : AddressRun();
}

struct ChosenSize {
    const MicroPDF417Size* size = nullptr;
    bool ccA = false;
};

// Up to five points: one when either run is as long as the size has rows, one for each matching
// start and one for each matching end. Ends help when the top rows weren't read: for 11 rows from
// address 1, a run of 9 from address 3 ends right, as 9 + 3 = 11 + 1.
int ScoreSize(const MicroPDF417Size& size, const AddressRun& left, const AddressRun& right) {
    return (left.length == size.rows || right.length == size.rows) + (left.start == size.left) +
           (right.start == size.right) + (left.length + left.start == size.rows + size.left) +
           (right.length + right.start == size.rows + size.right);
}

// The size that agrees best with what was read on both sides; none where nothing agrees, as with a symbol that stands
// upside down.
ChosenSize FindMicroPDF417RowCount(const MicroPDF417Context& context, const AddressRun& left, const AddressRun& right,
                                   int dataColumns) {
    ChosenSize chosen;
    int best = 0;
    for (const bool ccA : {false, true}) {
        // CC-A sizes are tried only for composite symbols, and the others are left out once the
        // context says CC-A.
        if (ccA ? !context.composite : context.ccA) continue;
        for (const MicroPDF417Size& size : GetMicroPDF417Sizes(dataColumns, ccA)) {
            const int score = ScoreSize(size, left, right);
            if (score <= best) continue;
            best = score;
            chosen = {&size, ccA};
        }
    }
    return chosen;
}

int MeasureDataColumns(const MicroPDF417Context& context, const DetectionResultColumn* left,
                       const DetectionResultColumn& right, const CodewordWidths& widths) {
    const int codeword = (widths.minimum + widths.maximum + 1) / 2;
    const int address = kRowAddressModules * codeword / kDataModules;
    int width = right.box->maxX - (left ? left->box->minX + 1 + address : 0);
    if (left || !context.composite) width -= address;
    if (codeword < 1 || width < address) return 0;
    // With codewords of 34 pixels and addresses of 20, a left edge at 9 and a right one at 120
    // leave 120 - 30 - 20 = 70 pixels. That is above 1.5 codewords but not above 3, so there are
    // two columns. A centre pattern is still part of the width, which is why three columns measure
    // more than 3 codewords.
    if (width > 4 * codeword) return 4;
    if (width > 3 * codeword) return 3;
    return width > 1.5f * static_cast<float>(codeword) ? 2 : 1;
}

// Which symbol row the addresses of one column stand for.
class RowNumbering {
public:
    RowNumbering(const DetectionResultColumn& column, int rows, int start, int observedStart)
        : mRows(rows), mStart(start), mOffset(observedStart - start) {
        // A run that starts late means that the top rows are missing. With 11 rows from address 1
        // and a run from address 3, 9 rows remain, and 90 slots make 10 for each.
        const int seenRows = rows - mOffset;
        mDensity = seenRows < 1 ? 0 : static_cast<float>(column.codewords.size()) / static_cast<float>(seenRows);
    }

    // -1 when the address doesn't belong to the symbol; false when it lies where its row can't be.
    bool FindRow(int slot, int address, bool wraps, int& row) const {
        row = address - mStart;
        // Addresses go round after 52: from a start of 50, address 2 is row 2 - 50 + 52 = 4. Left
        // columns are numbered without this.
        if (row < 0 && wraps) row += kRowAddresses;
        if (row < 0) return true;
        return row <= mRows && IsNear(slot, row);
    }

private:
    bool IsNear(int slot, int row) const {
        constexpr float kMostRowsAbove = 3;
        if (!(mDensity > 0)) return true;
        // The slot tells roughly which row to expect, and an address is refused when its row lies
        // three or more above that. At 10 slots a row and 2 missing rows, slot 60 expects row 8:
        // row 6 passes, row 5 doesn't.
        return static_cast<float>(slot) / mDensity + static_cast<float>(mOffset - row) < kMostRowsAbove;
    }

    const int mRows, mStart, mOffset;
    float mDensity;
};

void AssignRowNumbers(DetectionResultColumn& column, const RowNumbering& numbering, int leftStart, bool isLeft) {
    for (size_t slot = 0; slot < column.codewords.size(); ++slot) {
        Codeword* codeword = column.codewords[slot].get();
        int row = -1;
        if (!codeword || !codeword->IsValid() ||
            !numbering.FindRow(static_cast<int>(slot), codeword->value, !isLeft, row)) {
            continue;
        }
        codeword->rowNumber = row;
        // The cluster follows the row's left address, which the other columns don't show: with a
        // left start of 8, row 1 gets (8 - 1 + 1) % 3 * 3 = 6.
        if (!isLeft) codeword->cluster = (leftStart - 1 + row) % 3 * 3;
    }
}

OVRef<BarcodeMetadata> MakeMetadata(const MicroPDF417Size& size, int dataColumns) {
    auto metadata = orvane::MakeOVRefOfObject<BarcodeMetadata>();
    // This counts the columns between the outer ones, so from three data columns on the centre
    // pattern adds one: 3 become 4.
    metadata->columnCount = dataColumns > 2 ? dataColumns + 1 : dataColumns;
    metadata->ecLevel = size.checkWords;
    metadata->rowCount = metadata->rowCountHigh = metadata->rowCountLow = size.rows;
    return metadata;
}

OVRef<BarcodeMetadata> GetMicroPDF417Metadata(MicroPDF417Context& context,
                                              OVRef<DetectionResultRowIndicatorColumn>& left,
                                              DetectionResultRowIndicatorColumn& right, const CodewordWidths& widths) {
    constexpr int kColumnsWithoutLeftPattern = 3;
    int dataColumns = MeasureDataColumns(context, left.get(), right, widths);
    if (dataColumns < 1) return {};
    AddressRun leftRun = FindRowAddressRun(left.get()), rightRun = FindRowAddressRun(&right);
    if (context.composite && context.compositeColumns > 0) {
        // Three columns are expected but the measured width is too small for them, as in a CC-A
        // without a left pattern. The left run then borrows the right one's length and has no
        // start.
        if (context.compositeColumns == kColumnsWithoutLeftPattern && dataColumns < kColumnsWithoutLeftPattern) {
            context.ccA = true;
            leftRun = {-1, rightRun.length};
        }
        dataColumns = context.compositeColumns;
    }
    const ChosenSize chosen = FindMicroPDF417RowCount(context, leftRun, rightRun, dataColumns);
    if (!chosen.size) return {};
    context.ccA = chosen.ccA;
    context.rapStarts = chosen.size->PackStarts();
    // Given up before the numbering, so that nothing read there gets a row. The caller's pointer
    // becomes null too.
    if (chosen.ccA && dataColumns == kColumnsWithoutLeftPattern) left = {};

    const MicroPDF417Size& size = *chosen.size;
    if (left) AssignRowNumbers(*left, {*left, size.rows, size.left, leftRun.start}, size.left, true);
    AssignRowNumbers(right, {right, size.rows, size.right, rightRun.start}, size.left, false);
    return MakeMetadata(size, dataColumns);
}

}  // namespace

OVRef<DetectionResultRowIndicatorColumn> ReadRowAddressColumn(const MicroPDF417Context& context, const BoundingBox& box,
                                                              const ResultPoint& corner, bool isLeft,
                                                              CodewordWidths& widths, int samplingStep) {
    constexpr int kCodewordsBeforeWidths = 3;
    auto column = orvane::MakeOVRefOfObject<DetectionResultRowIndicatorColumn>(box, -1, -1, isLeft);
    int unmeasured = context.composite ? 0 : kCodewordsBeforeWidths;
    const int startRow = context.composite ? box.minY + (box.maxY - box.minY) / 3 : static_cast<int>(corner.getY());
    SampledRows sampled(samplingStep);
    for (const int step : {1, -1}) {
        int startColumn = static_cast<int>(corner.getX());
        // The way up starts one row higher, so no image row is read twice. Both ways begin at the
        // corner's column and then follow the last valid pattern, which keeps to a slanted side.
        for (int row = step > 0 ? startRow : startRow - 1; row >= box.minY && row <= box.maxY; row += step) {
            const bool isSampled = sampled.IsNextSampled();
            const CodewordSearch search{0, box.image->GetCols(), isLeft, widths.minimum, widths.maximum, false, false};
            const OVRef<Codeword> codeword = DetectMicroPDF417Codeword(context, *box.image, search, startColumn, row,
                                                                       MicroCodewordKind::kRowAddress);
            column->codewords[row - box.minY] = codeword;
            if (!codeword->IsValid()) continue;
            if (isSampled && codeword->score >= 0) sampled.Add(codeword->score);
            if (unmeasured > 0) {
                --unmeasured;
            } else {
                widths.Include(codeword->endX - codeword->startX);
            }
            startColumn = isLeft ? codeword->startX : codeword->endX;
        }
    }
    column->meanWidthDeviation = sampled.Mean();
    return column;
}

OVRef<DetectionResult> MergeMicroPDF417Columns(MicroPDF417Context& context,
                                               OVRef<DetectionResultRowIndicatorColumn>& left,
                                               const OVRef<DetectionResultRowIndicatorColumn>& right,
                                               const OVRef<BoundingBox>& box, const CodewordWidths& codewordWidths) {
    if (!right) return {};
    const OVRef<BarcodeMetadata> metadata = GetMicroPDF417Metadata(context, left, *right, codewordWidths);
    if (!metadata) return {};
    auto result = orvane::MakeOVRefOfObject<DetectionResult>(metadata, box, context.scanning.hints, true);
    result->rapStarts = context.rapStarts;
    return result;
}

void AssignCentreRowNumbers(const MicroPDF417Context& context, int rows, DetectionResultColumn& column) {
    // The starts are packed one to a byte: 0x010907 holds 1 for the left side and 9 for the
    // centre. MergeMicroPDF417Columns has to run first, as it sets them.
    const int leftStart = context.rapStarts >> 16 & 0xFF, centreStart = context.rapStarts >> 8 & 0xFF;
    const AddressRun run = FindRowAddressRun(&column);
    AssignRowNumbers(column, {column, rows, centreStart, run.start}, leftStart, false);
}

}  // namespace matrixcore::pdf417
