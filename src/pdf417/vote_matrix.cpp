#include "pdf417/vote_matrix.h"

#include <algorithm>

#include "pdf417/row_numbers.h"
#include "pipeline/decode_hints.h"

namespace matrixcore::pdf417 {

bool FillVotes(DetectionResult& detection, int rows, VoteMatrix& votes) {
    constexpr int kCodewordsBetweenPolls = 3;
    AdjustRowNumbers(detection);
    DetectionResultColumn *left = detection.columns.front().get(), *right = detection.columns.back().get();
    if (!detection.micro && left && right) FillIndicatorRowGaps(*left, *right, rows);
    const int boxHeight = detection.box->maxY - detection.box->minY;
    const int rowHeight = detection.rowHeight >= 1 ? detection.rowHeight : boxHeight / rows;
    for (size_t column = 0; column < detection.columns.size(); ++column) {
        if (!detection.columns[column]) continue;
        int ordinal = 0;
        for (const OVRef<Codeword>& codeword : detection.columns[column]->codewords) {
            if (++ordinal % kCodewordsBetweenPolls == 0 && detection.hints && detection.hints->skip) return false;
            if (!codeword) continue;
            const int row = codeword->rowNumber;
            if (row >= 0 && row < rows) {
                votes.Row(row)[column].AddVote(codeword->value, codeword->symbol, codeword->startX, codeword->imageRow);
            } else if (rowHeight >= 1) {
                votes.Row(std::min(ordinal / rowHeight, rows - 1))[column].AddVote(
                    codeword->symbol, -1, codeword->startX, codeword->imageRow);
            }
        }
    }
    return true;
}

}  // namespace matrixcore::pdf417
