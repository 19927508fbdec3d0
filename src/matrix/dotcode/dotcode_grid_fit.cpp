/*
 * Fits a whole DotCode grid to rows of located dots, some of which may be missing.
 * FitDotGridFromMarks measures the lattice, finds the rows and hands them to DotGridBuilder, whose
 * steps change one shared list of rows in a fixed order: fill holes in each row, then holes that
 * the row beside it reveals, line up the row starts, count columns and compute a position for each
 * grid place. Neighbouring rows hold their dots in alternate columns, and the later steps rely on
 * that. MakeResult belongs after a successful Build.
 */
#include "matrix/dotcode/dotcode_grid_fit.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "matrix/dotcode/dot_rows.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

using Sizes = std::vector<std::pair<int, int>>;  // rows, columns

int RoundTo(double value) { return MathUtils::round(static_cast<float>(value)); }

// Makes rows of dots a whole grid.
class DotGridBuilder {
public:
    DotGridBuilder(std::vector<DotRow> rows, double columnPitch) : mRows(std::move(rows)), mPitch(columnPitch) {}

    // Needs at least two rows: row 0 takes row 1 for its neighbour, and AlignRows compares the
    // two.
    bool Build() {
        for (DotRow& row : mRows) {
            if (row.dots.empty()) return false;
            CompleteRow(row);
        }
        for (size_t r = 0; r < mRows.size(); ++r) {
            if (!AddDotsOfNeighbour(mRows[r], mRows[r > 0 ? r - 1 : 1])) return false;
        }
        AlignRows();
        CountColumns();
        return FillGridPoints();
    }

    OVRef<LVXSamplerResult> MakeResult(const DotMarks& marks) {
        std::vector<DotMark> records = marks.records;
        std::vector<int> indices;
        Sizes sizes{{GetRowCount(), mColumns}};
        // Reads mGridPoints, so it has to come before they are moved into the result. The fitted
        // size stands first in the list.
        MatchMarks(marks.points, records, indices, sizes);
        AddUsualSize(sizes);
        AddSizeOfUnevenRows(sizes);
        const int gridSize[2] = {GetRowCount(), mColumns}, offset[2] = {0, 0};
        const auto result = MakeOVRefOfObject<LVXSamplerResult>(std::move(mGridPoints), std::move(records), gridSize,
                                                                mStartsLeft, std::move(indices), offset);
        result->SetSampleValues(sizes);
        return result;
    }

private:
    int GetRowCount() const { return static_cast<int>(mRows.size()); }
    double DotDistance() const { return 2 * mPitch; }

    // Up to both sides of the zone.
    void CompleteRow(DotRow& row) const {
        // Gathered apart and inserted at the end, because `from` refers into row.dots and the loop
        // below measures the gaps between the dots as they came.
        std::vector<OVPoint_<int>> added;
        const auto add = [&](const OVPoint_<int>& from, int count, int sense, int limit) {
            for (int i = 1; i <= count; ++i) {
                const int x = from.x + sense * RoundTo(i * DotDistance());
                // Rounding can ask for one dot too many. With a pitch of 10 and 32 pixels before
                // the first dot, round(1.6) gives 2 dots, 12 and -8 from the side; the second is
                // dropped here.
                if ((limit - x) * sense > 0) added.emplace_back(x, row.GetY(x));
            }
        };
        const int left = row.line.GetVertex(0).x, right = row.line.GetVertex(1).x;
        const int before = row.dots.front().x - left, behind = right - row.dots.back().x;
        if (before > 2.5 * mPitch) add(row.dots.front(), RoundTo(before / DotDistance()), -1, left);
        if (behind > 2.5 * mPitch) add(row.dots.back(), RoundTo(behind / DotDistance()), 1, right);
        for (size_t i = 0; i + 1 < row.dots.size(); ++i) {
            const int gap = row.dots[i + 1].x - row.dots[i].x;
            // Dots of a row stand two pitches apart. With a pitch of 10, a gap of 41 gives
            // round(2.05) - 1 = 1 dot, 20 behind the left one.
            if (gap > 3 * mPitch) add(row.dots[i], RoundTo(gap / DotDistance()) - 1, 1, row.dots[i + 1].x);
        }
        row.dots.insert(row.dots.end(), added.begin(), added.end());
        row.Sort();
    }

    // Where two dots of the neighbour stand between two of the row, one is missing there.
    bool AddDotsOfNeighbour(DotRow& row, const DotRow& neighbour) const {
        if (neighbour.dots.empty()) return false;
        std::vector<OVPoint_<int>> added;
        for (size_t i = 0; i + 1 < row.dots.size(); ++i) {
            const int from = row.dots[i].x, to = row.dots[i + 1].x;
            // Catches narrower holes that CompleteRow left. With a pitch of 10, row dots at 0 and
            // 29 and neighbour dots at 5 and 25 give a new dot at 15.
            if (to - from <= DotDistance()) continue;
            for (size_t k = 0; k + 1 < neighbour.dots.size(); ++k) {
                const int a = neighbour.dots[k].x, b = neighbour.dots[k + 1].x;
                if (a >= from && b <= to) added.emplace_back((a + b) / 2, row.GetY((a + b) / 2));
            }
        }
        row.dots.insert(row.dots.end(), added.begin(), added.end());
        row.Sort();
        return true;
    }

    // Each row begins a module before or behind the one above, by turns.
    void AlignRows() {
        mStartsLeft = mRows[0].dots[0].x < mRows[1].dots[0].x;
        for (size_t r = 1; r < mRows.size(); ++r) {
            std::vector<OVPoint_<int>>& dots = mRows[r].dots;
            const bool isBehind = (r % 2 == 1) == mStartsLeft;
            // Measured from the row above after that one was aligned itself, so the rows must be
            // taken from top to bottom.
            const double start = mRows[r - 1].dots[0].x + (isBehind ? mPitch : -mPitch);
            while (dots.size() > 1 && dots[0].x < start - mPitch) dots.erase(dots.begin());
            // With a pitch of 10 and a start of 100, a first dot at 121 gets one before it at 101.
            // The step of at least 1 makes the loop end.
            while (dots[0].x > start + mPitch) {
                dots.insert(dots.begin(), {dots[0].x - std::max(1, RoundTo(DotDistance())), dots[0].y});
            }
        }
    }

    void CountColumns() {
        const int count = GetRowCount();
        // With an even number of rows the last two stand in the same phase as the first two.
        // Twelve dots in row 0 make 24 columns; if the last two rows begin in the opposite order,
        // it is 23 when row 0 begins left and 25 otherwise.
        const bool endsAlike = (mRows[count - 2].dots[0].x < mRows[count - 1].dots[0].x) == mStartsLeft;
        mColumns = 2 * static_cast<int>(mRows[0].dots.size());
        if (!endsAlike && count % 2 == 0) mColumns -= mStartsLeft ? 1 : -1;
    }

    bool FillGridPoints() {
        for (int r = 0; r < GetRowCount(); ++r) {
            const bool hasDotsAtEven = (r % 2 == 0) == mStartsLeft;
            std::vector<OVPoint_<float>> points(mColumns);
            for (int c = 0; c < mColumns; ++c) {
                const bool isOwn = (c % 2 == 0) == hasDotsAtEven;
                if (!(isOwn ? PlaceDot(r, c / 2, points[c]) : PlaceGap(r, c / 2, points[c]))) return false;
            }
            // Gap positions are means from other rows and can land out of order, while MatchMarks
            // takes the place within the row as the column.
            std::sort(points.begin(), points.end(), [](const auto& a, const auto& b) { return a.x < b.x; });
            mGridPoints.insert(mGridPoints.end(), points.begin(), points.end());
        }
        return true;
    }
    bool PlaceDot(int r, int k, OVPoint_<float>& point) const {
        const std::vector<OVPoint_<int>>& dots = mRows[r].dots;
        const int count = static_cast<int>(dots.size());
        // With 24 columns k goes up to 11: a row of 11 dots is lengthened by one step, while one
        // of 10 ends the build.
        if (k > count) return false;  // one more than the row has may lie at the border
        const OVPoint_<int>& last = dots[count - 1];
        const OVPoint_<int>& previous = dots[std::max(count - 2, 0)];
        const OVPoint_<int> place =
            k < count ? dots[k] : OVPoint_<int>(2 * last.x - previous.x, 2 * last.y - previous.y);
        point.Set(place.x, place.y);
        return true;
    }
    // Under and above the dots of the rows beside it.
    bool PlaceGap(int r, int k, OVPoint_<float>& point) const {
        float sum = 0;
        int count = 0;
        // Dot k of the rows beside it stands in the same column as gap k here. One neighbour is
        // enough, as for the first and last row.
        for (int neighbour : {r - 1, r + 1}) {
            OVPoint_<float> dot;
            if (neighbour < 0 || neighbour >= GetRowCount() || !PlaceDot(neighbour, k, dot)) continue;
            sum += dot.x;
            ++count;
        }
        if (count == 0) return false;
        const int x = RoundTo(sum / count);
        point.Set(x, mRows[r].GetY(x));
        return true;
    }

    // Gives the located dots their places on the grid. The part of it that they cover may be the whole symbol.
    void MatchMarks(const std::vector<OVPoint_<int>>& marks, std::vector<DotMark>& records, std::vector<int>& indices,
                    Sizes& sizes) const {
        int firstRow = GetRowCount(), lastRow = -1, firstColumn = mColumns, lastColumn = -1;
        for (int r = 0; r < GetRowCount(); ++r) {
            const auto begin = mGridPoints.begin() + size_t(r) * mColumns, end = begin + mColumns;
            for (int mark : mRows[r].marks) {
                // Compared in whole pixels. A mark without a place, such as one whose dot
                // AlignRows took off, keeps its record unchanged.
                const auto place = std::find_if(begin, end, [&](const OVPoint_<float>& point) {
                    return RoundTo(point.x) == marks[mark].x && RoundTo(point.y) == marks[mark].y;
                });
                if (place == end) continue;
                const int column = static_cast<int>(place - begin);
                records[mark].row = r;
                records[mark].column = column;
                indices.push_back(mark);
                firstRow = std::min(firstRow, r);
                lastRow = std::max(lastRow, r);
                firstColumn = std::min(firstColumn, column);
                lastColumn = std::max(lastColumn, column);
            }
        }
        const int rows = lastRow - firstRow + 1, columns = lastColumn - firstColumn + 1;
        // Rows and columns of a DotCode symbol add up to an odd number. Marks over rows 1 to 7 and
        // columns 2 to 21 cover 7 x 20, a sum of 27, so that size is added.
        if (!indices.empty() && (rows + columns) % 2 != 0) AddSize(sizes, {rows, columns});
    }

    static void AddSize(Sizes& sizes, const std::pair<int, int>& size) {
        if (std::find(sizes.begin(), sizes.end(), size) == sizes.end()) sizes.push_back(size);
    }
    // Printers on production lines mostly draw this size.
    static void AddUsualSize(Sizes& sizes) {
        constexpr std::pair<int, int> kUsual(7, 58);
        // That is 6 to 8 rows and 49 to 67 columns: a fitted 7 x 56 also brings in 7 x 58.
        const bool isNear = std::any_of(sizes.begin(), sizes.end(), [&](const std::pair<int, int>& size) {
            return std::abs(size.first - kUsual.first) <= 1 && std::abs(size.second - kUsual.second) <= 9;
        });
        if (isNear) AddSize(sizes, kUsual);
    }
    // Rows of a grid with an even number of rows hold dots by turns, those of an odd number the same.
    void AddSizeOfUnevenRows(Sizes& sizes) const {
        const int count = GetRowCount();
        const bool isEven = count % 2 == 0;
        // True for a pair of neighbouring rows that goes against the pattern above. With 7 rows
        // six pairs are looked at, and four such pairs are enough to offer a wider grid.
        const auto score = [&](int r) { return (mRows[r - 1].dots.size() == mRows[r].dots.size()) == isEven; };
        int sum = 0;
        for (int r = 2; r < count; r += 2) sum += int(score(r - 1)) + int(score(r));
        if (sum < (count + 1) / 2) return;
        // Keeps the sum of rows and columns odd: 7 x 56 becomes 7 x 58, and 8 x 56 becomes 8 x 57.
        AddSize(sizes, {count, mColumns + ((count + mColumns) % 2 == 0 ? 1 : 2)});
    }

    std::vector<DotRow> mRows;
    const double mPitch;
    bool mStartsLeft = false;  // row 0 begins left of row 1
    int mColumns = 0;
    std::vector<OVPoint_<float>> mGridPoints;
};

}  // namespace

OVRef<LVXSamplerResult> FitDotGridFromMarks(const OVMatrix& grey, const LVX_CodeArea& codeArea,
                                            const DecodeHints* hints) {
    if (!codeArea.IsValid() || !codeArea.IsConvex() || !(codeArea.moduleSize > 0)) return {};
    DotMarks marks(codeArea);
    if (marks.points.empty()) return {};
    const DotLattice lattice = marks.MeasureLattice(codeArea);
    // The builder divides by the column pitch, so it must not be 0.
    if (std::min({lattice.pitch, lattice.columnPitch, lattice.rowPitch}) < 1) return {};
    std::vector<DotRow> rows = DotRowFinder(grey, codeArea, marks, lattice, hints).FindRows();
    if (rows.size() < 2 || IsTimeUp(hints)) return {};
    DotGridBuilder builder(std::move(rows), lattice.columnPitch);
    return builder.Build() ? builder.MakeResult(marks) : OVRef<LVXSamplerResult>();
}

}  // namespace orvane::lvx
