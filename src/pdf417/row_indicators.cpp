/*
 * Reads the row indicators at both sides of a symbol and derives the symbol's size, level and box
 * from them. ReadRowIndicatorColumn fills one column per side, with a slot for each image row.
 * MergeRowIndicatorColumns then lets the valid codewords of both columns vote, replaces those that
 * contradict the winner, and only afterwards measures how far the remaining indicators reach
 * beyond the box. The columns are changed in place along the way, so a later user sees the row
 * numbers and the replaced codewords.
 */
#include "pdf417/row_indicators.h"

#include <algorithm>
#include <array>

namespace matrixcore::pdf417 {
namespace {

constexpr int kValuesPerRowTriple = 30, kMinRows = 3, kMaxRows = 90;

// Rows count from 0: value 36 in cluster 3 gives 36 / 30 * 3 + 3 / 3 = row 4.
int IndicatorRowNumber(const Codeword& codeword) {
    return codeword.value / kValuesPerRowTriple * 3 + codeword.cluster / 3;
}

// What an indicator tells of the symbol besides its row; three rows share the facts.
enum Fact { kRowCountHigh, kLevelAndRowCountLow, kColumnCount };

// The right column carries the same three facts shifted by one row. Row 0 tells the high part of
// the row count on the left but the column count on the right, since (0 + 2) % 3 is 2.
Fact FactOf(const Codeword& codeword, bool isLeft) {
    return static_cast<Fact>((IndicatorRowNumber(codeword) + (isLeft ? 0 : 2)) % 3);
}

// The row count less one is split into thirds and remainder. For 12 rows the high value is 3, read
// as 3 * 3 + 1 = 10, and the low part is 2, which add up to 12 again.
int RowCountHigh(const Codeword& codeword) { return codeword.value % kValuesPerRowTriple * 3 + 1; }
int Level(const Codeword& codeword) { return codeword.value % kValuesPerRowTriple / 3; }
int RowCountLow(const Codeword& codeword) { return codeword.value % kValuesPerRowTriple % 3; }
int ColumnCount(const Codeword& codeword) { return codeword.value % kValuesPerRowTriple + 1; }

using VoteMap = std::map<int, BarcodeValue::Votes>;
struct IndicatorVotes {
    VoteMap columnCount, rowCountHigh, rowCountLow, level;
    bool IsComplete() const {
        return !columnCount.empty() && !rowCountHigh.empty() && !rowCountLow.empty() && !level.empty();
    }
};

// Also stores the row number in each valid codeword, which Agrees reads later. A column that
// misses even one of the four facts contributes nothing, so at least one column must supply them
// all by itself.
IndicatorVotes CollectIndicatorVotes(const DetectionResultRowIndicatorColumn& column) {
    BarcodeValue columnCount, high, low, level;
    for (const OVRef<Codeword>& codeword : column.codewords) {
        if (!codeword || !codeword->IsValid()) continue;
        codeword->rowNumber = IndicatorRowNumber(*codeword);
        const auto vote = [&codeword](BarcodeValue& votes, int value) {
            votes.AddVote(value, codeword->symbol, codeword->startX, codeword->imageRow);
        };
        switch (FactOf(*codeword, column.isLeft)) {
            case kRowCountHigh:
                vote(high, RowCountHigh(*codeword));
                break;
            case kLevelAndRowCountLow:
                vote(level, Level(*codeword));
                vote(low, RowCountLow(*codeword));
                break;
            case kColumnCount:
                vote(columnCount, ColumnCount(*codeword));
                break;
        }
    }
    const IndicatorVotes votes{columnCount.MajorityCounts(), high.MajorityCounts(), low.MajorityCounts(),
                               level.MajorityCounts()};
    return votes.IsComplete() ? votes : IndicatorVotes();
}

void AddVotes(VoteMap& votes, const VoteMap& others) {
    // Only the counts are added up; a value that just the other column has gets a new entry.
    for (const auto& [value, other] : others) votes[value].count += other.count;
}

// The map must not be empty, as the end iterator would be dereferenced. On equal counts the
// smallest key wins, because the map is sorted and max_element keeps the first maximum.
int MostVotedKey(const VoteMap& votes) {
    return std::max_element(votes.begin(), votes.end(),
                            [](const auto& a, const auto& b) { return a.second.count < b.second.count; })
        ->first;
}

bool Agrees(const Codeword& codeword, bool isLeft, const BarcodeMetadata& metadata) {
    if (!codeword.IsValid() || codeword.rowNumber > metadata.rowCount) return false;
    switch (FactOf(codeword, isLeft)) {
        case kRowCountHigh:
            return RowCountHigh(codeword) == metadata.rowCountHigh;
        case kLevelAndRowCountLow:
            return Level(codeword) == metadata.ecLevel && RowCountLow(codeword) == metadata.rowCountLow;
        default:
            return ColumnCount(codeword) == metadata.columnCount;
    }
}

void DropInconsistentIndicators(DetectionResultRowIndicatorColumn* column, const BarcodeMetadata& metadata) {
    if (!column) return;
    for (OVRef<Codeword>& codeword : column->codewords) {
        // A fresh codeword takes the slot instead of the slot being erased, so the index still
        // maps to the same image row.
        if (codeword && !Agrees(*codeword, column->isLeft, metadata)) codeword = orvane::MakeOVRefOfObject<Codeword>();
    }
}

// Either column may be null. The size must be settled from all votes before anything is dropped;
// when the votes are incomplete or out of range, the codewords stay in place and null is returned.
OVRef<BarcodeMetadata> VoteBarcodeMetadata(DetectionResultRowIndicatorColumn* left,
                                           DetectionResultRowIndicatorColumn* right) {
    IndicatorVotes votes = left ? CollectIndicatorVotes(*left) : IndicatorVotes();
    const IndicatorVotes others = right ? CollectIndicatorVotes(*right) : IndicatorVotes();
    AddVotes(votes.columnCount, others.columnCount);
    AddVotes(votes.rowCountHigh, others.rowCountHigh);
    AddVotes(votes.rowCountLow, others.rowCountLow);
    AddVotes(votes.level, others.level);
    if (!votes.IsComplete()) return {};
    auto metadata = orvane::MakeOVRefOfObject<BarcodeMetadata>();
    metadata->columnCount = MostVotedKey(votes.columnCount);
    metadata->rowCountHigh = MostVotedKey(votes.rowCountHigh);
    metadata->rowCountLow = MostVotedKey(votes.rowCountLow);
    metadata->ecLevel = MostVotedKey(votes.level);
    metadata->rowCount = metadata->rowCountHigh + metadata->rowCountLow;
    constexpr int kMaxLevel = 8;
    if (metadata->rowCount < kMinRows || metadata->rowCount > kMaxRows || metadata->ecLevel > kMaxLevel) return {};
    DropInconsistentIndicators(left, *metadata);
    DropInconsistentIndicators(right, *metadata);
    return metadata;
}

// The box up to the outermost area rows that hold an indicator; null when it needn't grow.
OVRef<BoundingBox> ExtendBoxToIndicatorRows(const DetectionResultRowIndicatorColumn* column) {
    if (!column || column->box->areaMinRow < 0) return {};
    const BoundingBox& box = *column->box;
    const auto isMissing = [column](int index) {
        const Codeword* codeword = column->GetCodeword(index);
        return !codeword || !codeword->IsValid();
    };
    // Starts from the full reach of the area and takes off one row for each missing indicator at
    // that end. With minY 100 and areaMinRow 90, above is 10; if the first 4 slots are missing, it
    // ends at 6.
    int above = box.minY - box.areaMinRow, below = box.areaMaxRow - box.maxY;
    const int count = static_cast<int>(column->codewords.size());
    for (int i = 0; above > 0 && isMissing(i); ++i) --above;
    for (int i = count - 1; below > 0 && isMissing(i); --i) --below;
    return above <= 0 && below <= 0 ? OVRef<BoundingBox>() : box.ExtendRows(above, below, column->isLeft);
}

}  // namespace

OVRef<DetectionResultRowIndicatorColumn> ReadRowIndicatorColumn(const PDF417ScanningContext& context,
                                                                const BoundingBox& box, const ResultPoint& start,
                                                                bool isLeft, int minWidth, int maxWidth, int areaMinRow,
                                                                int areaMaxRow) {
    auto column = orvane::MakeOVRefOfObject<DetectionResultRowIndicatorColumn>(box, areaMinRow, areaMaxRow, isLeft);
    const bool hasArea = areaMinRow >= 0 && areaMaxRow >= 0;
    const int firstRow = hasArea ? std::min(areaMinRow, box.minY) : box.minY;
    const int lastRow = hasArea ? std::max(areaMaxRow, box.maxY) : box.maxY;
    const int baseRow = column->box->BaseRow();
    const CodewordSearch search{0, box.image->GetCols(), isLeft, minWidth, maxWidth, true, false};
    // Both passes begin at the corner, so its row is read twice and the upward pass has the last
    // word. The column is reset in between, as the drift followed downwards doesn't hold upwards.
    for (const int step : {1, -1}) {
        int startColumn = static_cast<int>(start.getX());
        for (int row = static_cast<int>(start.getY()); row >= firstRow && row <= lastRow; row += step) {
            const OVRef<Codeword> codeword = ReadCodewordAt(context, *box.image, search, startColumn, row);
            const int index = row - baseRow;
            // Rows without a slot are still read, since they can move startColumn for the next
            // row.
            if (index >= 0 && index < static_cast<int>(column->codewords.size())) column->codewords[index] = codeword;
            // The next row starts at the edge found here, which lets the search follow a slanted
            // symbol. A codeword of doubtful width is kept but doesn't steer.
            if (codeword->IsValid() && codeword->widthInTolerance) {
                startColumn = isLeft ? codeword->startX : codeword->endX;
            }
        }
    }
    return column;
}

// Rows from the indicators that agree with the symbol's size; the result is the mean height of a row.
int DetectionResultRowIndicatorColumn::AssignIndicatorRowNumbers(OVRef<BarcodeMetadata>* metadata) {
    for (const OVRef<Codeword>& codeword : codewords) {
        if (codeword && codeword->symbol > 0) codeword->rowNumber = IndicatorRowNumber(*codeword);
    }
    const int base = box->BaseRow(), count = static_cast<int>(codewords.size());
    const int first = static_cast<int>((isLeft ? box->topLeft : box->topRight)->getY()) - base;
    const int last = std::min(static_cast<int>((isLeft ? box->bottomLeft : box->bottomRight)->getY()) - base, count);
    // Adding 0.5 rounds to the nearest whole: 95 image rows over 10 symbol rows give 9.5 and so
    // 10, while 94 give 9. The row count must not be 0, which the range check in
    // VoteBarcodeMetadata ensures for voted sizes.
    return static_cast<int>(static_cast<float>(last - first) / static_cast<float>((*metadata)->rowCount) + 0.5f);
}

OVRef<DetectionResult> MergeRowIndicatorColumns(const OVRef<DetectionResultRowIndicatorColumn>& left,
                                                const OVRef<DetectionResultRowIndicatorColumn>& right,
                                                orvane::lvx::DecodeHints* hints) {
    const OVRef<BarcodeMetadata> metadata = VoteBarcodeMetadata(left.get(), right.get());
    if (!metadata) return {};
    const OVRef<BoundingBox> leftBox = ExtendBoxToIndicatorRows(left.get());
    const OVRef<BoundingBox> rightBox = ExtendBoxToIndicatorRows(right.get());
    // With one grown box, that box serves for the whole symbol; with none, the result is created
    // with a null box.
    OVRef<BoundingBox> box = leftBox ? leftBox : rightBox;
    if (leftBox && rightBox) {
        // Each side's corners come from its own box. The two -1 stand for no area, as in
        // ExtendBoxToIndicatorRows.
        box = orvane::MakeOVRefOfObject<BoundingBox>(leftBox->image, leftBox->topLeft, leftBox->bottomLeft,
                                                     rightBox->topRight, rightBox->bottomRight, -1, -1);
    }
    return orvane::MakeOVRefOfObject<DetectionResult>(metadata, box, hints, false);
}

}  // namespace matrixcore::pdf417
