/*
 * Determines how many rows a symbol has and where the lines between them run in each column. Each
 * row count that got votes is tried on two probe columns, and the clearness of the lines there is
 * weighed together with the votes. For the chosen count the outer lines are found in all columns
 * and repaired first, because the heights and expected places of the inner lines are derived from
 * them. Inner lines are then placed from both ends inwards and finally compared across the
 * columns. Failure is returned as a grid without rows.
 */
#include "pdf417/deblur/row_line_grid.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <map>
#include <optional>

namespace matrixcore::pdf417 {
namespace {

// These are bits, so that one call can search both sides or only the one that is still open.
constexpr int kTop = 1, kBottom = 2;  // sides

// Rounds to the nearest whole number with halves upwards, so 2.4 gives 2 and 2.5 gives 3. This
// holds for values from 0 on, as the cast cuts towards zero.
int RoundUp(double value) { return static_cast<int>(value + 0.5); }

// One attempt at the lines of a symbol with a given number of rows.
class LineSearch {
public:
    // The grid must be declared before the heights, whose number is taken from it. The picture and
    // the boundaries are only referenced and must outlive the search.
    LineSearch(const SymbolPicture& picture, const std::vector<int>& boundaries, int rows, int reach)
        : grid(rows + 1, static_cast<int>(boundaries.size()) - 1),
          mPicture(picture),
          mBoundaries(boundaries),
          mRows(rows),
          mReach(reach),
          mHeights(grid.GetIntervals()) {}
    RowLineGrid grid;

    // A side that can't be measured in this column keeps what it had.
    void FindColumnEdges(float top, float bottom, float rowHeight, int column, int sides) {
        // The search starts half a row inside: with a top of 100 and a height of 20 it begins at
        // row 110 and walks upwards.
        const float half = rowHeight / 2;
        const int first = RoundUp(top + half), last = RoundUp(bottom - half);
        if (sides & kTop) {
            EdgeCell& cell = grid.At(0, column);
            // The start has passed the other end of the symbol, so only the score changes and the
            // place found earlier is kept.
            if (first > bottom) {
                cell.score = EdgeCell::kEstimated;
            } else {
                cell = FindCodeEdgeInColumn(Image(), first, true, mReach, RangeOf(column));
                // A negative place means that the search had no usable start. The assumed end is
                // kept, and the marker lets callers move inwards and try again.
                if (cell.y < 0) cell = {static_cast<int>(top), EdgeCell::kNotFound};
            }
        }
        if (sides & kBottom) {
            EdgeCell& cell = grid.At(mRows, column);
            if (last < top) {
                cell.score = EdgeCell::kEstimated;
            } else {
                cell = FindCodeEdgeInColumn(Image(), last, false, mReach, RangeOf(column));
                if (cell.y < 1) cell = {static_cast<int>(bottom), EdgeCell::kNotFound};
            }
        }
        // FindInnerLines relies on this height, so it has to follow each change of an end.
        MeasureHeight(column);
    }
    void MeasureHeight(int column) {
        mHeights[column] = static_cast<float>(grid.At(mRows, column).y - grid.At(0, column).y) / mRows;
    }

    // From both ends inwards. A line found with less than the wanted score stays where it is expected.
    void FindInnerLines(int column, float leastScore) {
        const int top = grid.At(0, column).y, bottom = grid.At(mRows, column).y;
        const float height = mHeights[column], gap = 0.4f * height;
        if (top < 0) return;
        for (int k = 1; k <= mRows / 2; ++k) {
            const int upperLimit = grid.At(mRows - k + 1, column).y - RoundUp(gap);
            if (!PlaceLine(k, column, top + RoundUp(k * height), leastScore,
                           [upperLimit](int y) { return y < upperLimit; })) {
                // A line that doesn't fit ends the work on this column, since the limits of the
                // next lines depend on it. RepairInnerLine can fill in places from other columns.
                return;
            }
            if (mRows - k <= k) continue;
            const int lowerLimit = grid.At(k, column).y + RoundUp(gap);
            if (!PlaceLine(mRows - k, column, bottom - RoundUp(k * height), leastScore,
                           [lowerLimit](int y) { return y > lowerLimit; })) {
                return;
            }
        }
    }

    void RepairOuterLine(int line, int leastScore) {
        // Doubtful places are replaced first, so that they don't disturb the levels by which
        // Straighten compares the columns.
        InterpolateDoubtful(line, leastScore);
        Straighten(line);
    }
    void RepairInnerLine(int line);

private:
    template <class Fits>
    bool PlaceLine(int line, int column, int expected, float leastScore, Fits fits) {
        if (expected < 0 || !fits(expected)) return false;
        EdgeCell& cell = grid.At(line, column);
        cell = RefineEdgeRow(Image(), expected, mReach, RangeOf(column));
        // A faint edge is less reliable than the regular spacing, so the expected row is used and
        // marked as an estimate.
        if (cell.score < leastScore) cell = {expected, EdgeCell::kEstimated};
        if (fits(cell.y)) return true;
        // A negative place marks the line as unusable here, and RepairInnerLine leaves it out of
        // its mean.
        cell.y = -1;
        return false;
    }

    // From the nearest columns on both sides that are good; nothing without any.
    template <class IsGood, class GetValue>
    std::optional<float> Interpolate(int column, IsGood isGood, GetValue getValue) const {
        int left = column - 1, right = column + 1;
        while (left >= 0 && !isGood(left)) --left;
        while (right < grid.GetIntervals() && !isGood(right)) ++right;
        const bool hasLeft = left >= 0, hasRight = right < grid.GetIntervals();
        if (!hasLeft && !hasRight) return {};
        if (!hasLeft) return getValue(right);
        if (!hasRight) return getValue(left);
        // For column 2 between column 1 at 100 and column 4 at 106 this gives 100 + 6 * 1 / 3 =
        // 102.
        return getValue(left) + (getValue(right) - getValue(left)) * (column - left) / (right - left);
    }

    void InterpolateDoubtful(int line, int leastScore) {
        // The copy keeps values interpolated for one column from becoming sources for the next.
        const std::vector<EdgeCell> found = CopyLine(line);
        for (int column = 0; column < grid.GetIntervals(); ++column) {
            EdgeCell& cell = grid.At(line, column);
            // Ends on the image border stay, as the symbol can't be followed beyond it. A score
            // equal to the least one is kept too, but doesn't serve as a source.
            if (cell.score == EdgeCell::kOnImageBorder || cell.score >= leastScore) continue;
            const auto y = Interpolate(
                column, [&](int i) { return found[i].score > leastScore; },
                [&](int i) { return static_cast<float>(found[i].y); });
            if (y) cell.y = static_cast<int>(*y);
            // kNotFound survives the interpolation, because SlopeBefore needs it to pass over the
            // column.
            if (cell.score != EdgeCell::kNotFound) cell.score = EdgeCell::kEstimated;
        }
    }

    // Columns that lie a step above or below most of the others are moved between them.
    void Straighten(int line) {
        float meanHeight = 0;
        for (float height : mHeights) meanHeight += height / mHeights.size();
        // Two fifths of a row count as a step: 8 pixels for a mean height of 20. The lower bound
        // of 1 prevents a division by zero.
        const int step = static_cast<int>(std::max(meanHeight * 0.4f + 0.5f, 1.0f));
        const std::vector<EdgeCell> found = CopyLine(line);
        std::vector<int> levels(found.size());
        std::map<int, int> counts;
        for (size_t c = 0; c < found.size(); ++c) {
            // Levels add up the steps from column to column. For places 100, 102, 111, 110, 101
            // and a step of 8 they are 0, 0, 1, 1, 0, so columns 2 and 3 are moved to 102 and 101.
            // A gentle slope stays on one level, as differences below a step divide to 0.
            if (c > 0) levels[c] = levels[c - 1] + SlopeBefore(found, c) / step;
            ++counts[levels[c]];
        }
        const auto usual = std::max_element(counts.begin(), counts.end(),
                                            [](const auto& a, const auto& b) { return a.second < b.second; });
        for (int column = 0; column < grid.GetIntervals(); ++column) {
            if (levels[column] == usual->first) continue;
            const auto y = Interpolate(
                column, [&](int i) { return levels[i] == usual->first; },
                [&](int i) { return static_cast<float>(found[i].y); });
            if (!y) continue;
            grid.At(line, column) = {std::clamp(RoundUp(*y), 0, Image().GetRows() - 1), EdgeCell::kEstimated};
        }
    }
    // A column whose edge wasn't found is passed over.
    static int SlopeBefore(const std::vector<EdgeCell>& line, size_t c) {
        if (line[c - 1].score != EdgeCell::kNotFound) {
            // A column without an edge takes the level of the one before it.
            return line[c].score == EdgeCell::kNotFound ? 0 : line[c].y - line[c - 1].y;
        }
        // The column before has no edge, so the one before that is compared. At the start of the
        // line there is none, and the level stays.
        return c >= 2 ? line[c].y - line[c - 2].y : 0;
    }

    std::vector<EdgeCell> CopyLine(int line) const {
        std::vector<EdgeCell> cells;
        for (int column = 0; column < grid.GetIntervals(); ++column) cells.push_back(grid.At(line, column));
        return cells;
    }
    const OVMatrix& Image() const { return *mPicture.image; }
    ColumnRange RangeOf(int column) const { return {mBoundaries[column], mBoundaries[column + 1]}; }

    const SymbolPicture& mPicture;
    const std::vector<int>& mBoundaries;
    const int mRows, mReach;
    std::vector<float> mHeights;  // of a row, by column
};

// A line lies at about the same share of the symbol's height in all columns.
void LineSearch::RepairInnerLine(int line) {
    constexpr float kTolerance = 0.2f;  // of a row
    const int count = grid.GetIntervals();
    std::vector<float> places(count);  // in rows from the top
    float mean = 0;
    int found = 0;
    for (int column = 0; column < count; ++column) {
        const int y = grid.At(line, column).y;
        // A column skipped here keeps place 0. That is far from the mean of an inner line, so it
        // gets an interpolated place below.
        if (y < 0 || !(mHeights[column] > 0)) continue;
        places[column] = (y - grid.At(0, column).y) / mHeights[column];
        mean += places[column];
        ++found;
    }
    if (found == 0) return;
    mean /= found;
    // With places 3.0, 3.0, 3.0 and 3.4 the mean is 3.1, and only the last one is off by more than
    // 0.2. It becomes 3.0, which is row 160 in a column that starts at 100 with rows of 20.
    const auto isUsual = [&](int i) { return std::abs(places[i] - mean) < kTolerance; };
    for (int column = 0; column < count; ++column) {
        if (isUsual(column)) continue;
        const auto place = Interpolate(column, isUsual, [&](int i) { return places[i]; });
        // Only the place changes, the score stays. Without a usual column the line is left as it
        // is.
        if (place) grid.At(line, column).y = RoundUp(*place * mHeights[column] + grid.At(0, column).y);
    }
}

// How clearly two columns show the lines between so many rows.
float ScoreRowCount(const SymbolPicture& picture, const std::vector<int>& boundaries, int rows) {
    constexpr int kPasses = 10;
    const int columns = static_cast<int>(boundaries.size()) - 1;
    const auto& corners = picture.corners;
    // The height is cut to whole pixels, and a fifth of a row, at least one pixel, is the reach of
    // the edge search.
    const float height = std::trunc((picture.GetHeight() + 1) / rows);
    LineSearch search(picture, boundaries, rows, static_cast<int>(std::max((height + 1) * 0.2f, 1.0f)));
    // The probes lie at a third and two thirds of the width, the first with the left corners of
    // the symbol and the second with the right ones. The limit matters for a single column, where
    // two thirds would round to column 1.
    const struct {
        int column;
        float top, bottom;
    } probes[2] = {{std::min(RoundUp(columns / 3.0), columns - 1), corners[0].y, corners[3].y},
                   {std::min(RoundUp(2 * columns / 3.0), columns - 1), corners[1].y, corners[2].y}};
    int sum = 0, count = 0;
    for (const auto& [column, firstTop, firstBottom] : probes) {
        float top = firstTop, bottom = firstBottom;
        int sides = kTop | kBottom;
        for (int pass = 0; pass < kPasses && sides != 0; ++pass) {
            search.FindColumnEdges(top, bottom, height, column, sides);
            // A side with a measured edge is finished. The other one moves half a row inwards and
            // is searched again, for at most ten passes.
            if (search.grid.At(0, column).score > 0) sides &= ~kTop;
            if (search.grid.At(rows, column).score > 0) sides &= ~kBottom;
            if (sides & kTop) top += height / 2;
            if (sides & kBottom) bottom -= height / 2;
        }
        // A least score of 0 keeps measured edges, however faint, so that the score tells how
        // clear they really are.
        search.FindInnerLines(column, 0);
        for (int line = 1; line < rows; ++line) {
            const int score = search.grid.At(line, column).score;
            if (score <= 0) continue;
            sum += score;
            ++count;
        }
    }
    // Half of the mean score, as BuildRowLineGrid uses the result as the least score of an inner
    // line. A mean of 120 gives 60.5.
    return count > 0 ? 0.5f * sum / count + 0.5f : 0;
}

}  // namespace

RowCountChoice ChooseRowCount(const SymbolMeasures& symbol, const SymbolPicture& picture,
                              const std::vector<int>& boundaries) {
    std::map<int, float> scores;
    float scoreSum = 0, voteSum = 0;
    for (const auto& [rows, votes] : symbol.rowVotes) {
        // Counts below 1 are left out, as the row count is used as a divisor.
        if (rows < 1) continue;
        scoreSum += scores[rows] = ScoreRowCount(picture, boundaries, rows);
        voteSum += votes;
    }
    RowCountChoice choice;
    float best = 0;
    for (const auto& [rows, score] : scores) {
        // Both shares are at most 1 and weigh the same. Scores of 60 and 20 with votes of 3 and 1
        // give merits of 1.5 and 0.5. The lower bound of 1 avoids a division by zero.
        const float merit = (scoreSum > 0 ? score / scoreSum : 0) + symbol.rowVotes.at(rows) / std::max(voteSum, 1.0f);
        // Counts are visited in ascending order, so the smaller one wins a tie. If no merit is
        // above 0, the default choice is returned.
        if (merit <= best) continue;
        best = merit;
        choice = {rows, score};
    }
    return choice;
}

RowLineGrid BuildRowLineGrid(const SymbolPicture& picture, const std::vector<int>& boundaries,
                             const RowCountChoice& choice) {
    constexpr float kLeastHeight = 1.5f;
    constexpr int kPasses = 10;
    const int rows = choice.rows, columns = static_cast<int>(boundaries.size()) - 1;
    const auto& corners = picture.corners;
    float top = (corners[0].y + corners[1].y) / 2, bottom = (corners[2].y + corners[3].y) / 2;
    const float height = (bottom - top) / rows;
    const RowLineGrid nothing(0, columns);
    // Written as a negation so that a height that is not a number is refused as well.
    if (!(height >= kLeastHeight)) return nothing;
    LineSearch search(picture, boundaries, rows, RoundUp(std::max((height + 1) * 0.2f, 1.0f)));

    // Where many columns show no edge, the search began outside of the symbol.
    const int share = columns < 5 ? 3 : 2;
    int withoutTop = 0, withoutBottom = 0;
    for (int pass = 0, sides = kTop | kBottom; pass < kPasses && sides != 0; ++pass) {
        for (int column = 0; column < columns; ++column) {
            search.FindColumnEdges(top, bottom, height, column, sides);
            withoutTop += search.grid.At(0, column).score == EdgeCell::kNotFound;
            withoutBottom += search.grid.At(rows, column).score == EdgeCell::kNotFound;
        }
        sides = 0;
        if (share * withoutTop > columns) {
            top += height / 2;
            sides |= kTop;
            withoutTop = 0;
        }
        if (share * withoutBottom > columns) {
            bottom -= height / 2;
            sides |= kBottom;
            withoutBottom = 0;
        }
    }

    int sum = 0, count = 0;
    for (int line : {0, rows}) {
        for (int column = 0; column < columns; ++column) {
            const int score = search.grid.At(line, column).score;
            if (score <= 0) continue;
            sum += score;
            ++count;
        }
    }
    // An outer edge needs 70% of the mean score of the measured ones: a mean of 150 asks for 105.
    // Markers don't enter the mean, as they aren't above 0.
    const int leastScore = count > 0 ? static_cast<int>(0.7f * sum / count) : 0;
    for (int line : {0, rows}) search.RepairOuterLine(line, leastScore);
    for (int column = 0; column < columns; ++column) {
        if (picture.IsStopped()) return nothing;
        // The repair may have moved the ends, so the height from the search no longer holds.
        search.MeasureHeight(column);
        search.FindInnerLines(column, choice.meanScore);
    }
    // This compares a line across the columns, so all of them must have been placed before.
    for (int line = 1; line < rows; ++line) search.RepairInnerLine(line);
    // The grid is a member and not a local variable, so without the explicit move it would be
    // copied.
    return std::move(search.grid);
}

}  // namespace matrixcore::pdf417
