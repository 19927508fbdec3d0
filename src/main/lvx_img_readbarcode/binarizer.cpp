/*
 * Turns 8-bit grey images into black and white, as bit rows, a BitMatrix or, with outputToMatrix,
 * an image in matrix. GlobalHistogramBinarizer takes one threshold from a histogram, for a row or
 * for the whole image. HybridBinarizer works in its constructor: it gives each block a black
 * point, averages those of the blocks around it into thresholds, and leaves images too small for
 * that to the histogram. BinarizerToNothing uses a fixed level. Images that IsGreyImage refuses
 * give empty or false results.
 */
#include "main/lvx_img_readbarcode/binarizer.h"

#include <algorithm>
#include <cstdint>
#include <numeric>
#include <utility>
#include <vector>

#include "platform/imaging/ink.h"

namespace matrixcore {

using orvane::kInk;
using orvane::kPaper;
using orvane::MakeOVRefOfObject;

namespace {

// Eight neighbouring grey values share a bucket, so indices run from 0 to 31.
constexpr int kBucketShift = 3;
constexpr int kNoBlackPoint = -1;

bool IsGreyImage(const OVRef<OVMatrix>& image) { return image && !image->empty() && image->type() == OVMatrix::k8U; }

OVRef<OVMatrix> NewImageLike(const OVMatrix& source) {
    return MakeOVRefOfObject<OVMatrix>(source.GetRows(), source.GetCols(), OVMatrix::k8U);
}

// Cleared, and at least as long as a row of the image.
void PrepareRow(OVRef<BitArray>& row, int width) {
    if (row && row->size >= uint64_t(width)) {
        row->clear();
    } else {
        row = MakeOVRefOfObject<BitArray>(width);
    }
}

// The level in the valley between the two peaks of the histogram.
template <class Buckets>
int EstimateBlackPoint(const Buckets& buckets) {
    constexpr int kCount = int(std::tuple_size_v<Buckets>);
    constexpr int kLeastPeakDistance = kCount >> 4;
    int firstPeak = int(std::max_element(buckets.begin(), buckets.end()) - buckets.begin());
    const int64_t maxCount = buckets[firstPeak];

    int secondPeak = firstPeak;  // of a single level there is none
    int64_t secondScore = 0;
    for (int x = 0; x < kCount; x++) {
        // The squared distance keeps the shoulder of the first peak from winning: 900 pixels one
        // bucket away score 900, but 50 pixels 23 buckets away score 50 * 529 = 26450.
        const int64_t score = int64_t(buckets[x]) * (x - firstPeak) * (x - firstPeak);
        if (score > secondScore) {
            secondPeak = x;
            secondScore = score;
        }
    }
    if (firstPeak > secondPeak) std::swap(firstPeak, secondPeak);
    // Peaks this close mean too little contrast to tell ink from paper; with 32 buckets they must
    // be at least 3 apart.
    if (secondPeak - firstPeak <= kLeastPeakDistance) return kNoBlackPoint;

    int valley = secondPeak - 1;
    int64_t valleyScore = -1;
    for (int x = secondPeak - 1; x > firstPeak; x--) {
        const int64_t fromFirst = x - firstPeak;
        // Prefers thinly filled buckets, and among equally empty ones those nearer the brighter
        // peak: with peaks at 6 and 24 and nothing between, bucket 18 wins with 12 * 12 * 6, and
        // the result is 18 << 3 = 144.
        const int64_t score = fromFirst * fromFirst * (secondPeak - x) * (maxCount - buckets[x]);
        if (score > valleyScore) {
            valley = x;
            valleyScore = score;
        }
    }
    return valley << kBucketShift;
}

// Marks what is black in the output that was asked for; the test gets a grey value.
template <class IsBlack>
void MarkBlackPixels(const OVMatrix& source, OVMatrix* image, BitMatrix* bits, IsBlack isBlack) {
    const int width = source.GetCols();
    for (int y = 0; y < source.GetRows(); y++) {
        const uint8_t* row = source.ptr(y);
        if (image) {
            uint8_t* imageRow = image->ptr(y);
            for (int x = 0; x < width; x++) imageRow[x] = isBlack(row[x]) ? kInk : kPaper;
        }
        for (int x = 0; bits && x < width; x++) {
            if (isBlack(row[x])) bits->set(x, y);
        }
    }
}

}  // namespace

bool GlobalHistogramBinarizer::getBlackRow(int y, OVRef<BitArray>& row) {
    if (!IsGreyImage(source) || y < 0 || y >= source->GetRows()) return false;
    const int width = source->GetCols();
    const uint8_t* pixels = source->ptr(y);
    PrepareRow(row, width);
    // The calls on one object share buckets, so it is emptied first.
    buckets.fill(0);
    for (int x = 0; x < width; x++) buckets[pixels[x] >> kBucketShift]++;
    const int blackPoint = EstimateBlackPoint(buckets);
    if (blackPoint == kNoBlackPoint) return false;

    // Sharpened, so that narrow bars stay apart.
    for (int x = 1; x < width - 1; x++) {
        // An even area keeps its value, as (4p - 2p) / 2 = p, but a thin bar of 120 between pixels
        // of 200 becomes 40. The first and last pixel lack a neighbour and stay white.
        if ((4 * pixels[x] - pixels[x - 1] - pixels[x + 1]) >> 1 < blackPoint) row->set(x);
    }
    return true;
}

OVRef<BitMatrix> GlobalHistogramBinarizer::getBlackMatrix() {
    if (!IsGreyImage(source)) return {};
    const int width = source->GetCols(), height = source->GetRows();
    OVRef<BitMatrix> bits;
    // With outputToMatrix the result is left in matrix, and the returned reference is empty even
    // on success.
    if (outputToMatrix) {
        matrix = NewImageLike(*source);
    } else {
        bits = MakeOVRefOfObject<BitMatrix>(width, height);
    }

    buckets.fill(0);
    for (int fifth = 1; fifth < 5; fifth++) {
        // Four rows, through the middle three fifths of the width, stand for the image: of 100 by
        // 100 pixels, rows 20, 40, 60 and 80 from column 20 to 79.
        const uint8_t* row = source->ptr(int(int64_t(height) * fifth / 5));
        for (int x = width / 5; x < int64_t(width) * 4 / 5; x++) buckets[row[x] >> kBucketShift]++;
    }
    const int blackPoint = EstimateBlackPoint(buckets);
    if (blackPoint == kNoBlackPoint) return {};
    MarkBlackPixels(*source, outputToMatrix ? matrix.get() : nullptr, bits.get(),
                    [blackPoint](int grey) { return grey < blackPoint; });
    return bits;
}

OVRef<Binarizer> GlobalHistogramBinarizer::createBinarizer(OVRef<OVMatrix> source) const {
    return MakeOVRefOfObject<GlobalHistogramBinarizer>(source);
}

namespace {

// A range of grey values up to this is no print, only paper or ink.
constexpr int kMinDynamicRange = 24;
constexpr int kNeighbours = 2;  // blocks on each side that share in a threshold

// The image in square blocks; the last ones of a row or column lie flush with the border.
struct BlockGrid {
    // With a width of 20 and blocks of 8 there are 3 columns, starting at 0, 8 and 12, so pixels
    // 12 to 15 belong to two blocks. An image narrower than a block gets one column of its own
    // width.
    BlockGrid(const OVMatrix& image, int power)
        : size(1 << power),
          columns((image.GetCols() + size - 1) >> power),
          rows((image.GetRows() + size - 1) >> power),
          blockWidth(std::min(size, image.GetCols())),
          blockHeight(std::min(size, image.GetRows())),
          lastLeft(image.GetCols() - blockWidth),
          lastTop(image.GetRows() - blockHeight) {}
    int left(int column) const { return std::min(column * size, lastLeft); }
    int top(int row) const { return std::min(row * size, lastTop); }

    // Initialised in this order, which the constructor needs: blockWidth is worked out from size,
    // and lastLeft from blockWidth.
    int size, columns, rows;
    int blockWidth, blockHeight;
    int lastLeft, lastTop;
};

struct BlockLevels {
    int sum = 0, darkest = 255, brightest = 0;
};

// The levels of each pixel column in a row of blocks: whole image rows are added up faster than blocks.
class ColumnLevels {
public:
    explicit ColumnLevels(int width) : mSums(width), mShortSums(width), mDarkest(width), mBrightest(width) {}

    void Measure(const OVMatrix& image, const BlockGrid& grid, int blockRow) {
        // 256 rows of 255 add up to 65280, which still fits 16 bits. After that many the short
        // sums are moved into mSums and start again at zero.
        constexpr int kRowsOfShortSum = 256;
        std::fill(mSums.begin(), mSums.end(), 0);
        std::fill(mDarkest.begin(), mDarkest.end(), uint8_t(255));
        std::fill(mBrightest.begin(), mBrightest.end(), uint8_t(0));
        const int end = grid.top(blockRow) + grid.blockHeight;
        for (int y = grid.top(blockRow); y < end;) {
            std::fill(mShortSums.begin(), mShortSums.end(), uint16_t(0));
            const int limit = std::min(end, y + kRowsOfShortSum);
            for (; y + 1 < limit; y += 2) AddRows(image.ptr(y), image.ptr(y + 1));
            if (y < limit) AddRow(image.ptr(y++));
            for (size_t x = 0; x < mSums.size(); x++) mSums[x] += mShortSums[x];
        }
    }
    // Valid for the row of blocks last measured, as Measure overwrites the levels.
    BlockLevels MeasureBlock(int left, int width) const {
        BlockLevels levels;
        for (int x = left; x < left + width; x++) {
            levels.sum += mSums[x];
            levels.darkest = std::min<int>(levels.darkest, mDarkest[x]);
            levels.brightest = std::max<int>(levels.brightest, mBrightest[x]);
        }
        return levels;
    }

private:
    void AddRow(const uint8_t* row) {
        for (size_t x = 0; x < mSums.size(); x++) {
            mShortSums[x] += row[x];
            mDarkest[x] = std::min(mDarkest[x], row[x]);
            mBrightest[x] = std::max(mBrightest[x], row[x]);
        }
    }
    void AddRows(const uint8_t* a, const uint8_t* b) {
        const size_t width = mSums.size();
        uint16_t* const sums = mShortSums.data();
        uint8_t *const darkest = mDarkest.data(), *const brightest = mBrightest.data();
        for (size_t x = 0; x < width; x++) {
            sums[x] += static_cast<uint16_t>(a[x] + b[x]);
            darkest[x] = std::min(darkest[x], std::min(a[x], b[x]));
            brightest[x] = std::max(brightest[x], std::max(a[x], b[x]));
        }
    }

    std::vector<int> mSums;
    std::vector<uint16_t> mShortSums;  // of rows that can't exceed them
    std::vector<uint8_t> mDarkest, mBrightest;
};

std::vector<int> CalculateBlackPoints(const OVMatrix& image, const BlockGrid& grid) {
    std::vector<int> points(size_t(grid.columns) * grid.rows);
    ColumnLevels columns(image.GetCols());
    // Goes from top to bottom and left to right, as a flat block reads the points already found
    // above and to its left.
    for (int row = 0; row < grid.rows; row++) {
        int* current = &points[size_t(row) * grid.columns];
        const int* above = current - grid.columns;
        columns.Measure(image, grid, row);
        for (int column = 0; column < grid.columns; column++) {
            const BlockLevels levels = columns.MeasureBlock(grid.left(column), grid.blockWidth);
            if (levels.brightest - levels.darkest > kMinDynamicRange) {
                current[column] = levels.sum / (grid.blockWidth * grid.blockHeight);
                continue;
            }
            // A flat block is paper, unless it is darker than its neighbours' black points.
            current[column] = levels.darkest / 2;
            if (row == 0 || column == 0) continue;
            // The left block counts twice. Where all three have 120, a flat block of 40 takes over
            // 120 and so counts as ink, while one of 200 keeps 100 and counts as paper.
            const int neighbours = (above[column] + 2 * current[column - 1] + above[column - 1]) / 4;
            if (levels.darkest < neighbours) current[column] = neighbours;
        }
    }
    return points;
}

struct Range {
    int first, end;
};

// The blocks around one that decide with it; all of them where the image is thinner than that.
Range NeighbourRange(int index, int count) {
    // Near a border the window is pushed inwards rather than cut: of 10 blocks, index 0 gets 0 to
    // 4 and index 9 gets 5 to 9.
    if (count < 2 * kNeighbours + 1) return {0, count};
    const int middle = std::clamp(index, kNeighbours, count - kNeighbours - 1);
    return {middle - kNeighbours, middle + kNeighbours + 1};
}

// The mean of up to 25 grey levels from their sum, as a division gives it.
class MeanOf {
public:
    // The + 1 makes up for the remainder cut off. For 25 levels of 255, the sum 6375 times 41944
    // gives 255 after the shift; with 41943 it would give 254. The product stays near 255 * 2^20,
    // which fits an int.
    explicit MeanOf(int count) : mReciprocal((1 << kBits) / count + 1) {}
    int operator()(int sum) const { return sum * mReciprocal >> kBits; }

private:
    static constexpr int kBits = 20;
    const int mReciprocal;
};

// The threshold of each pixel in a row of blocks. What two blocks share is black by either of them.
void FillThresholds(const std::vector<int>& points, const BlockGrid& grid, int row, std::vector<int>& columnSums,
                    std::vector<uint8_t>& thresholds) {
    const Range rows = NeighbourRange(row, grid.rows);
    columnSums.assign(grid.columns, 0);
    for (int y = rows.first; y < rows.end; y++) {
        const int* line = &points[size_t(y) * grid.columns];
        for (int column = 0; column < grid.columns; column++) columnSums[column] += line[column];
    }
    Range columns = NeighbourRange(0, grid.columns);
    int sum =
        std::accumulate(&columnSums[columns.first], &columnSums[columns.first] + (columns.end - columns.first), 0);
    const MeanOf mean((columns.end - columns.first) * (rows.end - rows.first));
    for (int column = 0; column < grid.columns; column++) {
        // The window slides only where its range moves, so near the borders several blocks share
        // one sum. A step adds the column that enters and takes off the one that leaves.
        if (NeighbourRange(column, grid.columns).first > columns.first) {
            sum += columnSums[columns.end++] - columnSums[columns.first++];
        }
        const uint8_t threshold = static_cast<uint8_t>(mean(sum));
        const auto block = thresholds.begin() + grid.left(column);
        const auto shared = thresholds.begin() + column * grid.size;  // the last block's part up to here
        // For the last block this covers the pixels it shares with the one before, whose threshold
        // must already be there, so blocks are filled from left to right. For the others the range
        // is empty.
        std::for_each(block, shared, [=](uint8_t& other) { other = std::max(other, threshold); });
        std::fill(shared, block + grid.blockWidth, threshold);
    }
}

}  // namespace

HybridBinarizer::HybridBinarizer(OVRef<OVMatrix> source, int blockSizePower, bool outputToMatrix)
    : GlobalHistogramBinarizer(source), blockSizePower(blockSizePower) {
    // Must be set before the work below, which chooses its output by it.
    this->outputToMatrix = outputToMatrix;
    if (!IsGreyImage(source)) return;

    constexpr int kLargeImage = 1024;
    const int width = source->GetCols(), height = source->GetRows();
    // The parameter hides the member, so this-> is needed; the plain name would still be 0. Blocks
    // get 64 pixels a side in large images, else 8.
    if (blockSizePower == 0) this->blockSizePower = width >= kLargeImage && height >= kLargeImage ? 6 : 3;
    const int leastSide = 5 << this->blockSizePower;
    // With blocks of 8, one side of 40 pixels is enough for blocks to be used. Along a shorter
    // side NeighbourRange takes in all there are.
    if (width < leastSide && height < leastSide) {
        blackMatrix = GlobalHistogramBinarizer::getBlackMatrix();
    } else {
        binarizeBlocks();
    }
}

void HybridBinarizer::binarizeBlocks() {
    const OVMatrix& image = *source;
    const BlockGrid grid(image, blockSizePower);
    const std::vector<int> points = CalculateBlackPoints(image, grid);
    if (outputToMatrix) {
        matrix = NewImageLike(image);
    } else {
        blackMatrix = MakeOVRefOfObject<BitMatrix>(image.GetCols(), image.GetRows());
    }

    const int width = image.GetCols();
    std::vector<int> columnSums;
    std::vector<uint8_t> thresholds(width);
    for (int row = 0; row < grid.rows; row++) {
        FillThresholds(points, grid, row, columnSums, thresholds);
        // The last row of blocks lies flush with the border, so some pixel rows may come twice:
        // with a height of 20 and blocks of 8, rows 12 to 15.
        for (int y = grid.top(row); y < grid.top(row) + grid.blockHeight; y++) {
            const uint8_t* pixels = image.ptr(y);
            if (outputToMatrix) {
                uint8_t* out = matrix->ptr(y);
                const uint8_t* threshold = thresholds.data();
                // Added with |=, so that a pixel which was ink by the row of blocks above stays
                // ink.
                for (int x = 0; x < width; x++) out[x] |= pixels[x] <= threshold[x] ? kInk : kPaper;
            } else {
                for (int x = 0; x < width; x++) {
                    if (pixels[x] <= thresholds[x]) blackMatrix->set(x, y);
                }
            }
        }
    }
}

bool HybridBinarizer::getBlackRow(int y, OVRef<BitArray>& row) {
    // There is no blackMatrix when the source was refused, when the histogram gave no black point,
    // or when the output went to matrix.
    if (!blackMatrix || y < 0 || uint64_t(y) >= blackMatrix->height) return false;
    row = blackMatrix->getRow(y, row);
    return true;
}

OVRef<Binarizer> HybridBinarizer::createBinarizer(OVRef<OVMatrix> source) const {
    // Whatever this one was set to, the new one chooses its block size itself and makes bits.
    return MakeOVRefOfObject<HybridBinarizer>(source, 0, false);
}

namespace {

// A fixed level needs no histogram, so even a row of a single colour gives a result, where
// GlobalHistogramBinarizer returns false.
bool IsBlackOfTwoLevels(int grey) { return grey < 100; }

}  // namespace

BinarizerToNothing::BinarizerToNothing(OVRef<OVMatrix> source, bool outputToMatrix) : Binarizer(source) {
    this->outputToMatrix = outputToMatrix;
    if (!outputToMatrix || !IsGreyImage(source)) return;
    matrix = NewImageLike(*source);
    MarkBlackPixels(*source, matrix.get(), nullptr, IsBlackOfTwoLevels);
}

bool BinarizerToNothing::getBlackRow(int y, OVRef<BitArray>& row) {
    if (!IsGreyImage(source) || y < 0 || y >= source->GetRows()) return false;
    const int width = source->GetCols();
    const uint8_t* pixels = source->ptr(y);
    PrepareRow(row, width);
    // Leaves out the first and last pixel, which getBlackMatrix does mark.
    for (int x = 1; x < width - 1; x++) {
        if (IsBlackOfTwoLevels(pixels[x])) row->set(x);
    }
    return true;
}

OVRef<BitMatrix> BinarizerToNothing::getBlackMatrix() {
    if (!IsGreyImage(source)) return {};
    auto bits = MakeOVRefOfObject<BitMatrix>(source->GetCols(), source->GetRows());
    MarkBlackPixels(*source, nullptr, bits.get(), IsBlackOfTwoLevels);
    return bits;
}

OVRef<Binarizer> BinarizerToNothing::createBinarizer(OVRef<OVMatrix> source) const {
    return MakeOVRefOfObject<BinarizerToNothing>(source, false);
}

}  // namespace matrixcore
