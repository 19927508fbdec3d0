/*
 * Finds horizontal edges inside one column of a grey image, either close to an expected row or at
 * the upper or lower end of the symbol. The search for an end walks outwards from a row inside, in
 * steps, until a row no longer looks like part of the symbol, and then refines the edge near that
 * place. What counts as ink is derived from a few sample rows of the same column. The score of a
 * result is either a measured change of grey or one of the markers, so callers must look at it
 * before they trust the position.
 */
#include "pdf417/deblur/row_edges.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>

namespace matrixcore::pdf417 {
namespace {

// Grey levels of a column, from some of its rows.
class ColumnLevels {
public:
    ColumnLevels(const OVMatrix& image, int row, int reach, const ColumnRange& column)
        : mImage(image), mColumn(column), mWidth(column.x1 - column.x0) {
        const int middle = image.GetRows() / 2;
        // Rows outside of the image are clamped to its border, so a sample may be taken twice. The
        // column must not be empty, as the darkest and lightest pixels are dereferenced.
        for (int y : {middle - reach, middle, middle + reach, row}) {
            const uint8_t* pixels = image.ptr(std::clamp(y, 0, image.GetRows() - 1));
            const auto [low, high] = std::minmax_element(pixels + column.x0, pixels + column.x1);
            mLow = std::min<int>(mLow, *low);
            mHigh = std::max<int>(mHigh, *high);
        }
        mHalfRange = (mHigh - mLow + 1) / 2;
    }

    // With levels from 40 to 200 the half range is 80, so pixels below 120 are ink. Of 85 pixels
    // 20 must be.
    bool HasInk(int y) const { return CountBelow(y, mLow + mHalfRange) >= static_cast<int>(mWidth * kLeastInk); }
    bool IsInsideSymbol(int y) const {
        constexpr int kLeastContrast = 15, kBlack = 4;
        const uint8_t* pixels = mImage.ptr(y);
        const auto [low, high] = std::minmax_element(pixels + mColumn.x0, pixels + mColumn.x1);
        // Three things must hold: enough ink, a contrast of a quarter of the half range but at
        // least 15, and no more than 80% of the pixels close to the darkest level. The last one
        // rules out rows that are nearly all dark.
        return HasInk(y) && *high - *low >= std::max(mHalfRange / 4, kLeastContrast) &&
               CountBelow(y, mLow + kBlack) <= static_cast<int>(mWidth * 0.8f);
    }
    // More than half of the pixels beside it have levels that the column doesn't have.
    bool IsForeign(int y) const {
        int foreign = 0;
        for (int row : {std::max(y - 1, 0), std::min(y + 1, mImage.GetRows() - 1)}) {
            const uint8_t* pixels = mImage.ptr(row);
            foreign += static_cast<int>(std::count_if(pixels + mColumn.x0, pixels + mColumn.x1,
                                                      [this](uint8_t p) { return p < mLow || p > mHigh; }));
        }
        return 2 * foreign > mWidth;
    }

private:
    // Slightly more than 4 / 17, so that 17 pixels give 4.0001, which is cut to 4 and not to 3.
    static constexpr float kLeastInk = 0.2353f;  // four modules of seventeen
    int CountBelow(int y, int level) const {
        const uint8_t* pixels = mImage.ptr(y);
        return static_cast<int>(
            std::count_if(pixels + mColumn.x0, pixels + mColumn.x1, [level](uint8_t p) { return p < level; }));
    }

    const OVMatrix& mImage;
    const ColumnRange mColumn;
    const int mWidth;
    int mLow = 255, mHigh = 0, mHalfRange = 0;
};

}  // namespace

std::vector<float> SmoothProfile(const std::vector<float>& values, int radius) {
    const int count = static_cast<int>(values.size());
    if (radius < 1 || count < 3) return values;
    // The window reaches no further than half the profile, so one mirroring at an end is enough to
    // stay inside.
    const int reach = std::min((count - 1) / 2, radius);
    std::vector<float> smooth(count);
    for (int i = 0; i < count; ++i) {
        int sum = 0;
        for (int k = -reach; k <= reach; ++k) {
            int j = std::abs(i + k);
            // With 5 values, index 6 is mirrored to 8 - 6 = 2.
            if (j > count - 1) j = 2 * (count - 1) - j;
            sum = static_cast<int>(sum + (1 - 0.5f * std::abs(k) / reach) * values[j]);
        }
        smooth[i] = static_cast<float>(sum);
    }
    return smooth;
}

EdgeCell RefineEdgeRow(const OVMatrix& image, int row, int reach, const ColumnRange& column) {
    // One row more above than below makes the changes symmetric around the expected row. For row
    // 20 and a reach of 4, rows 15 to 24 give nine changes, and the middle one, index 4, leads
    // back to row 20.
    const int first = std::max(row - reach - 1, 0), last = std::min(row + reach, image.GetRows() - 1);
    const int width = column.x1 - column.x0;
    if (first >= last || width < 1) return {row, EdgeCell::kNotFound};
    std::vector<float> changes;  // from a row to the next one
    for (int y = first; y < last; ++y) {
        const uint8_t *pixels = image.ptr(y), *next = image.ptr(y + 1);
        int sum = 0;
        for (int x = column.x0; x < column.x1; ++x) sum += std::abs(next[x] - pixels[x]);
        changes.push_back(static_cast<float>(sum) / width);
    }
    const std::vector<float> smooth = SmoothProfile(changes, (2 * reach + 1) / 8);
    const auto peak = std::max_element(smooth.begin(), smooth.end());
    // The plateau is what lies within 1% of the peak. In a window without changes the limit is 0
    // and nothing is lower, so the result is the middle of the window with a score of 0, the same
    // as kNotFound.
    const auto isLower = [limit = 0.99f * *peak](float value) { return value < limit; };
    const int right = static_cast<int>(std::find_if(peak, smooth.end(), isLower) - smooth.begin());
    int left = static_cast<int>(peak - smooth.begin());
    while (left >= 0 && !isLower(smooth[left])) --left;
    const int middle = (left + right) / 2;  // of the plateau
    // The row is the first one below the edge. The score comes from the unsmoothed change, as the
    // smoothed sums grow with the window.
    return {first + middle + 1, static_cast<int>(changes[middle] * 10 + 0.5f)};
}

EdgeCell FindCodeEdgeInColumn(const OVMatrix& image, int row, bool isUpwards, int reach, const ColumnRange& column) {
    if (row < 0 || row >= image.GetRows() || column.x1 <= column.x0) return {-1, EdgeCell::kEstimated};
    const ColumnLevels levels(image, row, reach, column);
    if (!levels.HasInk(row)) return {-1, EdgeCell::kNotFound};
    // Steps are shorter than the window of RefineEdgeRow: a reach of 4 steps 7 rows and searches
    // 9, so an edge between two steps can't be missed by the window.
    const int step = std::max(2 * reach - 1, 1), border = isUpwards ? 0 : image.GetRows() - 1;
    for (int y = row; y != border;) {
        y = isUpwards ? std::max(y - step, border) : std::min(y + step, border);
        if (levels.IsInsideSymbol(y)) continue;
        // The row at y is already outside and the one a step before was inside, so the window is
        // centred between them.
        const EdgeCell edge = RefineEdgeRow(image, isUpwards ? y + reach : y - reach, reach, column);
        // If the rows at the edge have foreign levels, the row where the walk ended is returned as
        // an estimate.
        return levels.IsForeign(edge.y) ? EdgeCell{y, EdgeCell::kEstimated} : edge;
    }
    // Reached when the border row still looks like the symbol, or when the search starts on it.
    return {border, EdgeCell::kOnImageBorder};
}

}  // namespace matrixcore::pdf417
