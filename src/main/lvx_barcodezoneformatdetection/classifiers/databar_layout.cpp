/*
 * Decides what the seen rows of finders tell about the row length of a stacked symbol. Each
 * sequence of the table is broken into rows of every length from the longest seen row up to nine,
 * and the seen rows are looked up in that arrangement. A flag survives only if all arrangements
 * that fit agree on it.
 */
#include "main/lvx_barcodezoneformatdetection/classifiers/databar_layout.h"

#include <algorithm>
#include <iterator>
#include <map>

#include "main/lvx_barcodezoneformatdetection/classifiers/segment_index_list.h"
#include "oned/databar/databar_finders.h"

namespace orvane::lvx {
namespace {

// A finder sequence, broken into rows.
struct Arrangement {
    // Five finders in rows of two become a, b, gap, c, d, gap, e, with lastRow 2 and lastLength 1.
    Arrangement(const std::vector<int>& sequence, int rowLength) : rowLength(rowLength) {
        for (size_t i = 0; i < sequence.size(); ++i) {
            if (i > 0 && i % rowLength == 0) {
                values.push_back(kSegmentGap);
                ++lastRow;
                lastLength = 0;
            }
            values.push_back(sequence[i]);
            ++lastLength;
        }
    }

    // False when the rows can't stand so.
    bool Judge(const std::vector<DataBarFinderRow>& rows, DataBarLayout& layout) const {
        std::map<int, int> rowIds;  // by place in the arrangement
        for (const DataBarFinderRow& row : rows) {
            int span, place;
            if (!FindIdInSegmentIndexList(row.items, values, span, place)) return false;
            // Pieces of one row may share a place, but two different rows can't.
            if (rowIds.emplace(place, row.rowId).first->second != row.rowId) return false;
            const bool isFull = span == (place == lastRow ? lastLength : rowLength);
            layout.showsFullRow |= isFull;
            // A symbol of one row with four finders is full at row lengths 4 to 9 alike, but shows
            // the width just at 4.
            layout.showsRowWidth |= isFull && (place != lastRow || lastLength == rowLength);
        }
        return true;
    }

    std::vector<int> values;
    int rowLength, lastRow = 0, lastLength = 0;
};

}  // namespace

DataBarLayout JudgeExpandedLayout(std::vector<DataBarFinderRow> rows) {
    constexpr size_t kLongestRow = 9;
    size_t longestRow = 1;
    for (DataBarFinderRow& row : rows) {
        std::sort(row.items.begin(), row.items.end(),
                  [](const DataBarFinderItem& a, const DataBarFinderItem& b) { return a.firstPoint > b.firstPoint; });
        longestRow = std::max(longestRow, row.items.size());
    }
    DataBarLayout layout{true, true};
    bool isPossible = false;
    for (const auto& entries : kDataBarExpandedSequences) {
        const std::vector<int> sequence(std::begin(entries), std::find(std::begin(entries), std::end(entries), -1));
        for (size_t rowLength = longestRow; rowLength <= kLongestRow; ++rowLength) {
            DataBarLayout found;
            if (!Arrangement(sequence, static_cast<int>(rowLength)).Judge(rows, found)) continue;
            isPossible = true;
            layout.showsRowWidth &= found.showsRowWidth;
            layout.showsFullRow &= found.showsFullRow;
        }
    }
    // When nothing fits, the flags still have their starting value of true and mean nothing, so
    // both are returned as false.
    return isPossible ? layout : DataBarLayout();
}

}  // namespace orvane::lvx
