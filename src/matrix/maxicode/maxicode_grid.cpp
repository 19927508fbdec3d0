/*
 * Finds the lines between the modules of a MaxiCode symbol whose rows run horizontally. Rows come
 * first, from the light of each pixel row and its change to the next: boundaries where a module
 * row is more than four pixels high, otherwise centres. The pixel rows of even and of odd module
 * rows are then gathered in two stripes, and each stripe is turned so that its columns can be
 * searched like rows. Missing lines are added at dark outer rows and in wide gaps. Without rows
 * the search for columns is left out.
 */
#include "matrix/maxicode/maxicode_grid.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <map>
#include <numeric>

#include "matrix/maxicode/maxicode_decoder.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

using matrixcore::maxicode::kColumns;
using matrixcore::maxicode::kRows;

// Light of every row, and the change from it to the next one.
struct RowProfile {
    std::vector<int64_t> sums, changes;

    // Entry y of changes is the step from row y to y + 1, so there is one less than in sums, and
    // none for a single row.
    explicit RowProfile(const OVMatrix& image) : sums(image.GetRows()), changes(std::max(image.GetRows() - 1, 0)) {
        const int width = image.GetCols();
        for (int y = 0; y < image.GetRows(); ++y) {
            const uint8_t* row = image.ptr(y);
            sums[y] = std::accumulate(row, row + width, int64_t{0});
            if (y + 1 == image.GetRows()) break;
            const uint8_t* next = image.ptr(y + 1);
            for (int x = 0; x < width; ++x) changes[y] += std::abs(row[x] - next[x]);
        }
    }

    // From `from` to `end` (not included) in either direction, up to the first black row; `from` without any change.
    int FindLargestChange(int from, int end) const {
        constexpr int kBlack = 5;
        int best = from;
        int64_t largest = 0;
        for (int y = from, step = end < from ? -1 : 1; y != end; y += step) {
            if (y < 0 || y >= static_cast<int>(changes.size()) || sums[y] < kBlack) break;
            // Only a greater change replaces the best, so of equal ones the nearest to `from`
            // wins.
            if (changes[y] <= largest) continue;
            largest = changes[y];
            best = y;
        }
        return best;
    }
};

// Indices, greatest value first. The stable sort keeps equal values in image order.
std::vector<int> OrderByValue(const std::vector<int64_t>& values) {
    std::vector<int> order(values.size());
    std::iota(order.begin(), order.end(), 0);
    std::stable_sort(order.begin(), order.end(), [&](int a, int b) { return values[a] > values[b]; });
    return order;
}

// Callers go through the rows from the best down and take those for which this holds, so a row
// keeps weaker ones near it out. An empty list lets the first one in.
template <class Entries, class GetRow>
bool IsApart(const Entries& taken, int row, double distance, GetRow getRow) {
    return std::all_of(taken.begin(), taken.end(),
                       [&](const auto& entry) { return std::abs(getRow(entry) - row) >= distance; });
}

// Topmost and bottommost row, between those given, with at least `least` dark pixels; -1 without one.
int FindDarkRow(const OVMatrix& grey, int from, int end, int least) {
    constexpr int kDark = 50;
    for (int y = from, step = end < from ? -1 : 1; y != end; y += step) {
        if (y < 0 || y >= grey.GetRows()) continue;
        const uint8_t* row = grey.ptr(y);
        if (std::count_if(row, row + grey.GetCols(), [](uint8_t pixel) { return pixel <= kDark; }) >= least) return y;
    }
    return -1;
}

// A border of the symbol against paper shows less than the lines inside it.
void ExtendBoundariesToEdges(std::vector<int>& boundaries, const OVMatrix& grey, int pitch, int wanted, int firstRow,
                             int endRow) {
    constexpr size_t kLeast = 3;
    const int least = std::max(pitch, 1);
    if (boundaries.size() < kLeast || static_cast<int>(boundaries.size()) >= wanted) return;
    const int first = boundaries.front();
    // The search runs inwards and may reach the known line, which then gives a distance of 0 or
    // less and adds nothing. With pitch 10 and a first line at 30, a dark row at 19 is added, one
    // at 26 is not.
    if (2 * first > pitch && firstRow <= first + 1) {
        const int top = FindDarkRow(grey, firstRow, first + 2, least);
        if (top >= 0 && 2 * (first - top) > pitch) boundaries.insert(boundaries.begin(), top);
    }
    const int last = boundaries.back();
    if (static_cast<int>(boundaries.size()) < wanted && 2 * (grey.GetRows() - last) >= pitch && endRow - 1 > last) {
        const int bottom = FindDarkRow(grey, endRow - 1, last, least);
        // A miss is -1 and makes the difference negative, so it needs no test of its own.
        if (2 * (bottom - last) > pitch) boundaries.push_back(bottom);
    }
}

class RowFinder {
public:
    RowFinder(const OVMatrix& grey, const OVMatrix& binary, int rowPitch, int columnPitch)
        : mGrey(grey), mBinary(binary), mProfile(grey), mPitch(rowPitch), mColumnPitch(columnPitch) {}

    std::vector<int> FindRowBoundaries() const {
        constexpr int kWanted = kRows + 1;
        std::vector<Mark> marks = CollectMarks();
        std::vector<int> boundaries = RefineRowBoundaries(marks);
        if (static_cast<int>(boundaries.size()) < kWanted) {
            // Edges come first, as FillMissingBoundaries only splits gaps between lines and can't
            // add one outside them.
            ExtendBoundariesToEdges(boundaries, mGrey, mPitch, kWanted, 0, mGrey.GetRows());
            FillMissingBoundaries(boundaries, mPitch, kWanted);
        }
        // CollectStripe indexes by module row and tells boundaries from centres by their number,
        // so a wrong number counts as none.
        if (boundaries.size() != kWanted) boundaries.clear();
        return boundaries;
    }

    std::vector<int> FindRowCentres() const {
        std::vector<int> centres;
        for (int y : OrderByValue(mProfile.sums)) {
            if (centres.size() == kRows) break;
            if (IsCandidate(y) && IsApart(centres, y, std::max(1, mPitch), [](int row) { return row; })) {
                centres.push_back(y);
            }
        }
        // The rows were taken in order of light; filling and moving need them from top to bottom.
        std::sort(centres.begin(), centres.end());
        if (centres.size() < kRows) {
            FillMissingBoundaries(centres, mPitch, kRows);
            MoveToLightRows(centres);
        }
        if (centres.size() != kRows) centres.clear();
        return centres;
    }

private:
    struct Mark {
        int row;
        bool isWeak;  // somewhere between two boundaries
    };

    // Leaves out rows that are wholly black, nearly white on average (a sum over 70500 at 300
    // pixels) or have less black than the width of a module. Both images need the same size.
    bool IsCandidate(int y) const {
        constexpr int kPaperGrey = 235;
        if (mProfile.sums[y] == 0 || mProfile.sums[y] > int64_t{kPaperGrey} * mGrey.GetCols()) return false;
        const uint8_t* row = mBinary.ptr(y);
        return std::count(row, row + mBinary.GetCols(), 0) >= mColumnPitch;
    }

    // Mean change of a pixel from the row before and to the row behind.
    int GetEdgeStrength(int y) const {
        // The first row has nothing before it and counts its one change twice; the last has only
        // the change before it. At width 100, changes of 3000 and 5000 give 8000 / 200 = 40.
        const std::vector<int64_t>& changes = mProfile.changes;
        const int last = static_cast<int>(changes.size()), width = mGrey.GetCols();
        if (last == 0) return 0;
        if (y == last) return static_cast<int>(changes[y - 1] / width);
        return static_cast<int>((changes[y == 0 ? 0 : y - 1] + changes[y]) / (2 * width));
    }

    std::vector<Mark> CollectMarks() const {
        std::vector<int64_t> sorted = mProfile.changes;
        std::sort(sorted.begin(), sorted.end(), std::greater<>());
        sorted.erase(std::find(sorted.begin(), sorted.end(), 0), sorted.end());
        if (sorted.size() < 3) return {};
        // The thresholds come from the image itself: of 100 changes above zero, greatest first,
        // they are those at index 30 and 70, per pixel.
        const int64_t high = sorted[sorted.size() * 3 / 10] / mGrey.GetCols();
        const int64_t low = sorted[sorted.size() * 7 / 10] / mGrey.GetCols();
        const int distance = std::max(1, MathUtils::round(0.7f * mPitch));

        std::vector<Mark> marks;
        for (int y : OrderByValue(mProfile.sums)) {
            if (marks.size() == kRows) break;
            if (!IsCandidate(y) || !IsApart(marks, y, distance, [](const Mark& mark) { return mark.row; })) continue;
            const int strength = GetEdgeStrength(y);
            // Strong rows are taken for boundaries, weak ones for the even inside of a module row.
            // Those in between aren't stored, so they don't keep their neighbours out either.
            if (strength > high || strength < low) marks.push_back({y, strength <= high});
        }
        std::sort(marks.begin(), marks.end(), [](const Mark& a, const Mark& b) { return a.row < b.row; });
        return marks;
    }

    std::vector<int> RefineRowBoundaries(const std::vector<Mark>& marks) const {
        std::vector<int> boundaries;
        // Keeps the lines strictly ascending: a row found a second time, from the next mark, is
        // dropped.
        const auto add = [&boundaries](int row) {
            if (boundaries.empty() || row > boundaries.back()) boundaries.push_back(row);
        };
        for (size_t i = 0; i < marks.size(); ++i) {
            const int row = marks[i].row;
            const int last = boundaries.empty() ? -1 : boundaries.back();
            if (!marks[i].isWeak) {
                // A mark one pitch behind the last line, give or take a row, is taken as it
                // stands. Others move to the strongest change nearby.
                const bool isInPlace = !boundaries.empty() && std::abs(row - last - mPitch) <= 1;
                add(isInPlace ? row : FindBoundaryNear(row));
                continue;
            }
            // A weak mark can yield two lines, one on each side. The upper one is looked for only
            // if the last line is too far away to be it.
            if (i == 0 || row - last > mPitch) {
                add(mProfile.FindLargestChange(row, std::min(row, std::max(row - mPitch, last))));
            }
            const bool isLast = i + 1 == marks.size();
            const bool isBeforeWeak = !isLast && marks[i + 1].isWeak;
            // A strong mark close behind gives the lower line itself. Before another weak mark the
            // search ends there, so that the line falls between the two.
            if (isLast || isBeforeWeak || marks[i + 1].row - row > mPitch) {
                const int end = row + mPitch;
                add(mProfile.FindLargestChange(row, isBeforeWeak ? std::min(end, marks[i + 1].row) : end));
            }
        }
        return boundaries;
    }
    int FindBoundaryNear(int row) const {
        // Looks less than a quarter pitch each way: row 50 with pitch 10 covers 48 to 51. At the
        // bottom the range can be empty, and the row stays.
        const int begin = std::max(0, MathUtils::truncate(row - mPitch / 4.0) + 1);
        const int end =
            std::min<int>(static_cast<int>(mProfile.changes.size()), MathUtils::truncate(row + mPitch / 4.0));
        if (begin >= end) return row;
        const auto first = mProfile.changes.begin();
        const auto largest = std::max_element(first + begin, first + end);
        return *largest > 0 ? static_cast<int>(largest - first) : row;
    }

    void MoveToLightRows(std::vector<int>& centres) const {
        const std::vector<int64_t>& sums = mProfile.sums;
        for (size_t i = 0; i < centres.size(); ++i) {
            int& centre = centres[i];
            // Filled centres are only evenly spaced, so each may move one row towards the light,
            // if its neighbour stays a pitch away. After a step up the row below is darker, so the
            // next test doesn't undo it.
            if (centre > 0 && sums[centre - 1] > sums[centre] && (i == 0 || centre - centres[i - 1] > mPitch)) --centre;
            const bool hasRoom = i + 1 == centres.size() || centres[i + 1] - centre > mPitch;
            if (centre + 1 < static_cast<int>(sums.size()) && sums[centre + 1] > sums[centre] && hasRoom) ++centre;
        }
    }

    const OVMatrix &mGrey, &mBinary;
    const RowProfile mProfile;
    const int mPitch, mColumnPitch;
};

// The pixel rows of every second module row, one below the other.
OVMatrix CollectStripe(const OVMatrix& grey, const std::vector<int>& rows, int parity) {
    std::vector<int> pixelRows;
    // 33 entries are centres and give one pixel row each; 34 are boundaries and give all rows up
    // to the next one.
    const bool areMiddles = rows.size() == kRows;
    for (int row = parity; row < kRows; row += 2) {
        const int end = areMiddles ? rows[row] + 1 : rows[row + 1];
        for (int y = rows[row]; y < std::min(end, grey.GetRows()); ++y) pixelRows.push_back(y);
    }
    OVMatrix stripe(static_cast<int>(pixelRows.size()), grey.GetCols(), OVMatrix::k8U);
    for (int y = 0; y < stripe.GetRows(); ++y) {
        std::copy_n(grey.ptr(pixelRows[y]), grey.GetCols(), stripe.ptr(y));
    }
    return stripe;
}

std::vector<int> FindStripeBoundaries(const OVMatrix& stripe, int pitch, bool isOdd) {
    constexpr int kLeastChange = 254;
    // Even rows have 30 modules and so 31 lines, odd rows 29 modules and 30 lines.
    const int wanted = isOdd ? kColumns : kColumns + 1;
    OVMatrix turned;  // columns become rows
    if (stripe.empty() || !OVTransform::Rotate(stripe, turned, -90, OVTransform::kNearest)) return {};

    const RowProfile profile(turned);
    std::vector<int> boundaries;
    for (int y : OrderByValue(profile.changes)) {
        // The changes come in falling order, so the first one too small ends the search.
        if (static_cast<int>(boundaries.size()) == wanted || profile.changes[y] <= kLeastChange) break;
        if (IsApart(boundaries, y, 0.8 * pitch, [](int row) { return row; })) boundaries.push_back(y);
    }
    std::sort(boundaries.begin(), boundaries.end());
    // Odd rows begin half a module further in.
    if (isOdd && !boundaries.empty() && 2 * boundaries[0] < pitch) boundaries.erase(boundaries.begin());
    // Keeps the search for edges out of the half module that odd rows leave free on either side.
    // Pitch 9 gives 4 and 5.
    const int margin = isOdd ? pitch / 2 : 0, farMargin = isOdd ? pitch / 2 + 1 : 0;
    ExtendBoundariesToEdges(boundaries, turned, pitch, wanted, margin, turned.GetRows() - farMargin);
    FillMissingBoundaries(boundaries, pitch, wanted);
    return boundaries;
}

}  // namespace

void FillMissingBoundaries(std::vector<int>& boundaries, int pitch, int wanted) {
    constexpr int kMostUntouched = 3;
    const int count = static_cast<int>(boundaries.size());
    if (count <= kMostUntouched || count >= wanted) return;

    // Widest gap first: max_element returns the first of equals, so a tie goes to the wider gap.
    std::map<int, int, std::greater<>> frequencies;  // of gaps
    std::vector<int> gaps(count - 1);
    for (int i = 0; i + 1 < count; ++i) ++frequencies[gaps[i] = boundaries[i + 1] - boundaries[i]];
    const int usual = std::max_element(frequencies.begin(), frequencies.end(), [](const auto& a, const auto& b) {
                          return a.second < b.second;
                      })->first;
    const float unit = (usual + pitch) / 2.0f;
    if (!(unit > 0)) return;

    std::vector<int> order(gaps.size());
    std::iota(order.begin(), order.end(), 0);
    std::stable_sort(order.begin(), order.end(), [&](int a, int b) { return gaps[a] > gaps[b]; });
    // New lines go into a copy, as `order` and `gaps` refer to places in the old list.
    std::vector<int> filled = boundaries;
    for (int i : order) {
        const int missing = wanted - static_cast<int>(filled.size());
        if (missing <= 0 || gaps[i] < 1.5f * unit) break;
        // One part more than lines are missing is the limit, so the result never exceeds `wanted`.
        const int parts = std::min(MathUtils::round(gaps[i] / unit), missing + 1);
        for (int part = 1; part < parts; ++part) filled.push_back(boundaries[i] + gaps[i] * part / parts);
    }
    std::sort(filled.begin(), filled.end());
    boundaries = std::move(filled);
}

bool MaxiCodeGrid::IsComplete() const {
    // Rows are either complete or cleared, but columns can come out short and have to be counted.
    return !rows.empty() && evenColumns.size() == kColumns + 1 && oddColumns.size() == kColumns;
}

MaxiCodeGrid FindMaxiCodeGrid(const OVMatrix& grey, const OVMatrix& binary, const OVPoint_<float>& pitch) {
    constexpr float kSmallPitch = 4;
    const int columnPitch = MathUtils::truncate(pitch.x), rowPitch = MathUtils::truncate(pitch.y);
    const RowFinder finder(grey, binary, rowPitch, columnPitch);
    MaxiCodeGrid grid;
    grid.rows = pitch.y > kSmallPitch ? finder.FindRowBoundaries() : finder.FindRowCentres();
    // CollectStripe would read past the end of an empty list.
    if (grid.rows.empty()) return grid;
    grid.evenColumns = FindStripeBoundaries(CollectStripe(grey, grid.rows, 0), columnPitch, false);
    grid.oddColumns = FindStripeBoundaries(CollectStripe(grey, grid.rows, 1), columnPitch, true);
    return grid;
}

}  // namespace orvane::lvx
