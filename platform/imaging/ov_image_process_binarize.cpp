#include <algorithm>
#include <cstdint>
#include <cstring>
#include <opencv2/imgproc.hpp>
#include <vector>

#include "platform/imaging/block_mean.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/ov_blur.h"
#include "platform/imaging/ov_image_process.h"
#include "platform/imaging/ov_matrix_cv.h"
#include "platform/imaging/ov_threshold.h"

namespace orvane {
namespace {

constexpr int kMaxCellSide = 8;
constexpr int kNearBlock = 21, kWideBlock = 2 * kNearBlock;

// A square of pixels: the sum of its grey levels, how many of it are ink for certain or perhaps, and how many as dark
// as their surroundings.
struct Cell {
    int area, grey, ink, dark, flat;
    int GetMean() const { return grey / area; }
};

// The picture in cells, collected while its rows are binarised.
class CellGrid {
public:
    CellGrid(cv::Size image, int cellSide)
        : mSide(cellSide),
          mImage(image),
          mColumns((image.width + cellSide - 1) / cellSide),
          mRows((image.height + cellSide - 1) / cellSide),
          mCells(static_cast<size_t>(mColumns) * mRows),
          mGrey(image.width),
          mInk(image.width),
          mDark(image.width),
          mFlat(image.width) {}

    int side() const { return mSide; }
    int columns() const { return mColumns; }
    int rows() const { return mRows; }
    const Cell& At(int column, int row) const { return mCells[static_cast<size_t>(row) * mColumns + column]; }
    // Part of the cell is as dark as its surroundings, and these are solid ink.
    bool IsInsideInk(int column, int row, int compensation) const {
        if (At(column, row).flat == 0) return false;
        const int limit = mDarkest + compensation / 2;
        for (int y = std::max(row - 1, 0); y <= std::min(row + 1, mRows - 1); ++y) {
            for (int x = std::max(column - 1, 0); x <= std::min(column + 1, mColumns - 1); ++x) {
                const Cell& cell = At(x, y);
                if (cell.flat + cell.dark < cell.area || cell.GetMean() > limit) return false;
            }
        }
        return true;
    }
    // Flat areas below this level are solid ink: hardly lighter than the darkest place.
    int GetSolidLimit(int compensation) const {
        constexpr int kLeastContrast = 3;  // compensations
        return mDarkest + kLeastContrast * std::min(compensation, 255);
    }

    void AddRow(int y, const uint8_t* grey, const uint8_t* mean, const uint8_t* ink, int compensation) {
        const uint8_t limit = static_cast<uint8_t>(std::clamp(compensation, 0, 255));
        const int width = mImage.width;  // a local one lets the compiler do many pixels at a time
        uint16_t* greySum = mGrey.data();
        uint8_t *inkCount = mInk.data(), *darkCount = mDark.data(), *flatCount = mFlat.data();
        for (int x = 0; x < width; ++x) greySum[x] += grey[x];
        for (int x = 0; x < width; ++x) inkCount[x] += ink[x] & 1;
        for (int x = 0; x < width; ++x) darkCount[x] += ink[x] >> 7;
        for (int x = 0; x < width; ++x) {
            const uint8_t difference = std::max(grey[x], mean[x]) - std::min(grey[x], mean[x]);
            flatCount[x] += difference <= limit;
        }
        if ((y + 1) % mSide == 0 || y + 1 == mImage.height) FinishCells(y);
    }

private:
    void FinishCells(int lastPixelRow) {
        const int cellRow = lastPixelRow / mSide, height = lastPixelRow - cellRow * mSide + 1;
        Cell* cell = &mCells[static_cast<size_t>(cellRow) * mColumns];
        for (int x = 0; x < mImage.width; ++cell) {
            const int end = std::min(x + mSide, mImage.width);
            *cell = {(end - x) * height, 0, 0, 0, 0};
            for (; x < end; ++x) {
                cell->grey += mGrey[x];
                cell->ink += mInk[x];
                cell->dark += mDark[x];
                cell->flat += mFlat[x];
            }
            mDarkest = std::min(mDarkest, cell->GetMean());
        }
        std::fill(mGrey.begin(), mGrey.end(), 0);
        std::fill(mInk.begin(), mInk.end(), 0);
        std::fill(mDark.begin(), mDark.end(), 0);
        std::fill(mFlat.begin(), mFlat.end(), 0);
    }

    int mSide;
    cv::Size mImage;
    int mColumns, mRows;
    std::vector<Cell> mCells;
    std::vector<uint16_t> mGrey;  // sums over the rows of the cells that are being collected
    std::vector<uint8_t> mInk, mDark, mFlat;
    int mDarkest = 255;  // mean of a cell
};

// What a connected flat area borders on.
struct FlatArea {
    int inkContacts = 0, lightContacts = 0;
    double inkPixels = 0, lightPixels = 0;  // of the cells around it
    double greyRise = 0;                    // how much lighter than the ink around it, over all ink contacts
    int darkest = 255;                      // mean of a cell

    // Paper borders on cells that are lighter than their mean, a soft shadow on no ink, and a light module
    // inside ink rises sharply.
    bool IsHollow(int compensation) const {
        constexpr int kInkToLight = 3;
        return inkContacts > 0 && inkContacts >= kInkToLight * lightContacts && greyRise < compensation * inkContacts &&
               IsInkBeyondNoise();
    }

    // Noise on paper makes as many dark pixels as light ones, but for chance.
    bool IsInkBeyondNoise() const {
        constexpr double kDeviations = 5;
        const double excess = inkPixels - lightPixels;
        return excess > 0 && excess * excess >= kDeviations * kDeviations * (inkPixels + lightPixels);
    }
};

cv::Mat MarkFlatCells(const CellGrid& cells, int compensation, bool& any) {
    constexpr int kLeastFlatPercent = 90;
    cv::Mat flat(cells.rows(), cells.columns(), CV_8U);
    any = false;
    for (int row = 0; row < cells.rows(); ++row) {
        for (int column = 0; column < cells.columns(); ++column) {
            const Cell& cell = cells.At(column, row);
            const bool isFlat =
                cell.flat * 100 >= kLeastFlatPercent * cell.area || cells.IsInsideInk(column, row, compensation);
            flat.at<uint8_t>(row, column) = isFlat;
            any |= isFlat;
        }
    }
    return flat;
}

void AddContact(const Cell& flat, const Cell& neighbour, bool isDoubtfulInk, FlatArea& area) {
    const int inkPixels = isDoubtfulInk ? neighbour.dark : neighbour.ink;
    const int lightPixels = neighbour.area - inkPixels - neighbour.flat;
    area.inkPixels += inkPixels;
    area.lightPixels += lightPixels;
    area.darkest = std::min(area.darkest, flat.GetMean());
    if (inkPixels < lightPixels) {
        ++area.lightContacts;
        return;
    }
    ++area.inkContacts;
    area.greyRise += static_cast<double>(flat.grey) / flat.area - static_cast<double>(neighbour.grey) / neighbour.area;
}

std::vector<FlatArea> MeasureFlatAreas(const CellGrid& cells, const cv::Mat& labels, int areaCount,
                                       bool isDoubtfulInk) {
    std::vector<FlatArea> areas(areaCount);
    for (int row = 0; row < cells.rows(); ++row) {
        for (int column = 0; column < cells.columns(); ++column) {
            const int label = labels.at<int>(row, column);
            if (label == 0) continue;
            const auto look = [&](int x, int y) {
                if (x < 0 || y < 0 || x >= cells.columns() || y >= cells.rows() || labels.at<int>(y, x) != 0) return;
                AddContact(cells.At(column, row), cells.At(x, y), isDoubtfulInk, areas[label]);
            };
            look(column - 1, row);
            look(column + 1, row);
            look(column, row - 1);
            look(column, row + 1);
        }
    }
    return areas;
}

// By label. Paper in the shade passes for solid ink too, where a hard edge of light runs past: unless it is as dark as
// ink, the border has to be dark all around.
std::vector<uint8_t> FindHollows(const CellGrid& cells, const cv::Mat& labels, int areaCount, int compensation) {
    const std::vector<FlatArea> sure = MeasureFlatAreas(cells, labels, areaCount, false);
    const std::vector<FlatArea> possible = MeasureFlatAreas(cells, labels, areaCount, true);
    const int solidLimit = cells.GetSolidLimit(compensation);
    std::vector<uint8_t> isHollow(areaCount);
    for (int label = 1; label < areaCount; ++label) {
        const bool isEnclosed = possible[label].lightContacts == 0 || possible[label].darkest < solidLimit;
        isHollow[label] = sure[label].IsHollow(compensation) || (isEnclosed && possible[label].IsHollow(compensation));
    }
    return isHollow;
}

void InkCells(const uint8_t* marked, const CellGrid& cells, uint8_t* ink, int width) {
    for (int column = 0; column < cells.columns(); ++column) {
        if (!marked[column]) continue;
        const int x = column * cells.side();
        std::fill(ink + x, ink + std::min(x + cells.side(), width), kInk);
    }
}

void FillHollows(const CellGrid& cells, const cv::Mat& hollow, cv::Mat& ink) {
    cv::Mat grown;
    cv::dilate(hollow, grown, cv::Mat());  // by one cell, to join the ink around it
    for (int row = 0; row < ink.rows; ++row) InkCells(grown.ptr(row / cells.side()), cells, ink.ptr(row), ink.cols);
}

// Beside a hard edge of light, paper in the shade is darker than the mean and passes for ink: a bar that joins whatever
// code lies across the edge. It is no darker than the flat paper that it belongs to.
class PaperInShade {
public:
    PaperInShade(const CellGrid& cells, int compensation)
        : mSide(cells.side()),
          mCompensation(std::min(compensation, 255)),
          mSolidLimit(cells.GetSolidLimit(compensation)),
          mMeans(cells.rows(), cells.columns(), CV_16S),
          mLevels(mMeans.size(), CV_16S, cv::Scalar(kUnknown)) {
        for (int row = 0; row < cells.rows(); ++row) {
            int16_t* means = mMeans.ptr<int16_t>(row);
            for (int column = 0; column < cells.columns(); ++column) {
                means[column] = static_cast<int16_t>(cells.At(column, row).GetMean());
            }
        }
    }

    void Clear(const cv::Mat& flat, const cv::Mat& hollow, const cv::Mat& grey, cv::Mat& ink) {
        StartFromFlatPaper(flat, hollow);
        while (!mOpen.empty()) {
            const cv::Point cell = mOpen.back();
            mOpen.pop_back();
            for (const cv::Point& way : {cv::Point(-1, 0), {1, 0}, {0, -1}, {0, 1}}) Spread(cell, cell + way);
        }
        if (!mFound.empty()) ClearAroundFound(grey, ink);
    }

private:
    static constexpr int kUnknown = -1;

    void StartFromFlatPaper(const cv::Mat& flat, const cv::Mat& hollow) {
        for (int row = 0; row < mMeans.rows; ++row) {
            const int16_t* means = mMeans.ptr<int16_t>(row);
            int16_t* levels = mLevels.ptr<int16_t>(row);
            const uint8_t *isFlat = flat.ptr(row), *isHollow = hollow.ptr(row);
            for (int column = 0; column < mMeans.cols; ++column) {
                if (!isFlat[column]) continue;
                levels[column] = means[column];
                if (!isHollow[column] && means[column] >= mSolidLimit) mOpen.emplace_back(column, row);
            }
        }
    }

    void Spread(const cv::Point& from, const cv::Point& to) {
        if (to.x < 0 || to.y < 0 || to.x >= mMeans.cols || to.y >= mMeans.rows) return;
        int16_t& level = mLevels.at<int16_t>(to);
        if (level != kUnknown) return;
        const int16_t paper = mLevels.at<int16_t>(from);
        if (std::abs(mMeans.at<int16_t>(to) - paper) > mCompensation) return;
        level = paper;
        mOpen.push_back(to);
        mFound.push_back(to);
    }

    // The edge of light, or of the code, runs through the cells beside it.
    void ClearAroundFound(const cv::Mat& grey, cv::Mat& ink) const {
        constexpr uint8_t kNoPaper = 255;  // ink is darker than that
        cv::Mat darkestPaper(mMeans.size(), CV_8U, cv::Scalar(kNoPaper));
        for (const cv::Point& cell : mFound) {
            darkestPaper.at<uint8_t>(cell) =
                static_cast<uint8_t>(std::max(mLevels.at<int16_t>(cell) - mCompensation, 0));
        }
        cv::erode(darkestPaper, darkestPaper, cv::Mat());  // the least of a cell and its neighbours
        std::vector<uint8_t> limits(ink.cols);
        for (int y = 0; y < ink.rows; ++y) {
            if (y % mSide == 0) SpreadCells(darkestPaper.ptr(y / mSide), limits);
            ClearLightPixels(grey.ptr(y), limits.data(), ink.cols, ink.ptr(y));
        }
    }

    void SpreadCells(const uint8_t* cells, std::vector<uint8_t>& row) const {
        const int width = static_cast<int>(row.size());
        for (int x = 0; x < width; x += mSide) std::fill_n(row.begin() + x, std::min(mSide, width - x), *cells++);
    }

    static void ClearLightPixels(const uint8_t* levels, const uint8_t* limits, int width, uint8_t* ink) {
        for (int x = 0; x < width; ++x) ink[x] &= levels[x] >= limits[x] ? 0 : 255;
    }

    const int mSide;  // of a cell
    const int mCompensation;
    const int mSolidLimit;
    cv::Mat mMeans;
    cv::Mat mLevels;                       // of paper, by cell
    std::vector<cv::Point> mOpen, mFound;  // found are those that aren't flat
};

void SettleFlatAreas(const CellGrid& cells, const cv::Mat& grey, int compensation, cv::Mat& ink) {
    bool anyFlat;
    const cv::Mat flat = MarkFlatCells(cells, compensation, anyFlat);
    if (!anyFlat) return;
    cv::Mat labels;
    const int areaCount = cv::connectedComponents(flat, labels, 4, CV_32S);
    const std::vector<uint8_t> isHollow = FindHollows(cells, labels, areaCount, compensation);

    cv::Mat hollow(labels.size(), CV_8U);
    std::transform(labels.begin<int>(), labels.end<int>(), hollow.begin<uint8_t>(),
                   [&](int label) { return isHollow[label]; });
    PaperInShade(cells, compensation).Clear(flat, hollow, grey, ink);
    if (cv::countNonZero(hollow) > 0) FillHollows(cells, hollow, ink);
}

// A wide block sees a small code as a spot on paper and takes the grey between its modules for ink. Ink has to be
// darker than what is near it too. Where it hardly is, the pixel is kDoubtful: it may be noise in solid ink.
constexpr uint8_t kDoubtful = 128;

void ClearBetweenModules(const uint8_t* grey, const uint8_t* mean, const uint8_t* nearMean, int width, uint8_t* ink) {
    // Lighter than the near mean by a sixth of the contrast, but at least by the noise. In bytes, so that a row is done
    // 16 pixels at a time.
    constexpr uint8_t kClearlyDarker = 5, kShareOfContrast = 6, kNoise = 16, kMostShare = 255 / kShareOfContrast;
    for (int x = 0; x < width; ++x) {
        const uint8_t contrast = std::max(mean[x], nearMean[x]) - nearMean[x];
        const uint8_t darker = std::max(grey[x], nearMean[x]) - grey[x];
        const uint8_t lighter = std::max(grey[x], nearMean[x]) - nearMean[x];
        const uint8_t leastContrast = std::min(lighter, kMostShare) * kShareOfContrast;
        const uint8_t isWithinShare = (contrast >= leastContrast ? 255 : 0) & (lighter <= kMostShare ? 255 : 0);
        const uint8_t isDoubtful = isWithinShare | (lighter <= kNoise ? 255 : 0);
        ink[x] &= (darker >= kClearlyDarker ? 255 : 0) | (isDoubtful & kDoubtful);
    }
}

int FindValue(const uint8_t* row, int from, int end, uint8_t value) {
    const void* found = std::memchr(row + from, value, static_cast<size_t>(end - from));
    return found ? static_cast<int>(static_cast<const uint8_t*>(found) - row) : end;
}

// Adds 1 to the counts of the columns that are paper in a row, or takes it away again.
void CountPaper(const uint8_t* ink, int width, bool isAdded, uint8_t* counts) {
    const uint8_t change = isAdded ? 1 : 255;
    for (int x = 0; x < width; ++x) counts[x] += ink[x] == 0 ? change : 0;
}

// Doubtful pixels are ink where there is hardly any paper around them.
void SettleDoubtfulPixels(cv::Mat& ink) {
    constexpr int kReach = 2, kSpecks = 3;
    std::vector<cv::Point> dark;
    std::vector<uint8_t> columnPaper(ink.cols + 2 * kReach);  // in the rows around one, with a border
    uint8_t* const counts = columnPaper.data() + kReach;
    for (int y = 0; y < std::min(kReach, ink.rows); ++y) CountPaper(ink.ptr(y), ink.cols, true, counts);
    for (int y = 0; y < ink.rows; ++y) {
        if (y + kReach < ink.rows) CountPaper(ink.ptr(y + kReach), ink.cols, true, counts);
        if (y > kReach) CountPaper(ink.ptr(y - kReach - 1), ink.cols, false, counts);
        const uint8_t* row = ink.ptr(y);
        for (int x = 0; (x = FindValue(row, x, ink.cols, kDoubtful)) < ink.cols; ++x) {
            int paper = 0;
            for (int u = x - kReach; u <= x + kReach; ++u) paper += counts[u];
            if (paper <= kSpecks) dark.emplace_back(x, y);
        }
    }
    cv::threshold(ink, ink, kDoubtful, kInk, cv::THRESH_BINARY);
    for (const cv::Point& pixel : dark) ink.at<uint8_t>(pixel) = kInk;
}

// A pixel without an ink neighbour is nobody's neighbour either, so the picture can be cleaned in place.
void RemoveSingleInkPixels(cv::Mat& ink) {
    const int width = ink.cols;
    const std::vector<uint8_t> paper(width);
    std::vector<uint8_t> columnInk(width + 2);  // ink in the three rows, with a border
    for (int row = 0; row < ink.rows; ++row) {
        const uint8_t* above = row > 0 ? ink.ptr(row - 1) : paper.data();
        const uint8_t* below = row + 1 < ink.rows ? ink.ptr(row + 1) : paper.data();
        uint8_t *pixels = ink.ptr(row), *joined = columnInk.data() + 1;
        for (int x = 0; x < width; ++x) joined[x] = above[x] | pixels[x] | below[x];
        for (int x = 0; x < width; ++x) pixels[x] &= joined[x - 1] | joined[x + 1] | above[x] | below[x];
    }
}

bool HasMorphology(const OV_BinarizationModeSetting& setting) {
    return setting.GetMorphOperation() >= OVMORPH_ERODE && setting.GetMorphOperation() <= OVMORPH_CLOSE &&
           setting.GetMorphKernelSizeX() >= 1 && setting.GetMorphKernelSizeY() >= 1;
}

}  // namespace

bool OV_ImageProcess::BinarizeImage(const OVMatrix& grey, OVMatrix& out, int blockWidth, int blockHeight,
                                    int compensation) {
    return OVThreshold::AdaptiveThshold(grey, out, blockWidth, blockHeight, compensation);
}

bool OV_ImageProcess::BinImgWithFillInnerSpace(const OVMatrix& grey, OVMatrix& out, int blockWidth, int blockHeight,
                                               int compensation, bool fillInnerSpace) {
    // With a negative compensation no pixel is flat, so no area is hollow.
    if (!fillInnerSpace || compensation < 0) return BinarizeImage(grey, out, blockWidth, blockHeight, compensation);
    if (grey.empty()) return false;

    cv::Mat ink;
    const bool done = GuardCv([&] {
        const cv::Mat levels = ToGrey(grey);
        const cv::Mat mean = GetBlockMean(levels, blockWidth, blockHeight);
        const int blockSide = std::min(OVThreshold::GetBlockSide(blockWidth, levels.cols),
                                       OVThreshold::GetBlockSide(blockHeight, levels.rows));
        cv::Mat nearMean;
        if (blockSide > kWideBlock) nearMean = GetBlockMean(levels, kNearBlock, kNearBlock);
        CellGrid cells(levels.size(), std::clamp(blockSide / 5, 1, kMaxCellSide));
        ink.create(levels.size(), CV_8U);
        for (int row = 0; row < levels.rows; ++row) {
            MarkDarkerThanMean(levels.ptr(row), mean.ptr(row), levels.cols, compensation, ink.ptr(row));
            if (!nearMean.empty()) {
                ClearBetweenModules(levels.ptr(row), mean.ptr(row), nearMean.ptr(row), levels.cols, ink.ptr(row));
            }
            cells.AddRow(row, levels.ptr(row), mean.ptr(row), ink.ptr(row), compensation);
        }
        SettleFlatAreas(cells, levels, compensation, ink);
        if (!nearMean.empty()) SettleDoubtfulPixels(ink);
    });
    if (!done) return false;
    out = FromMat(ink);
    return true;
}

OVRef<OVMatrix> OV_ImageProcess::BinarizeImageByThresholdValue(const OVMatrix& grey, int threshold) {
    cv::Mat ink;
    const bool done =
        !grey.empty() && GuardCv([&] { cv::threshold(ToGrey(grey), ink, threshold, kInk, cv::THRESH_BINARY_INV); });
    return done ? MakeOVRefOfObject<OVMatrix>(FromMat(ink)) : nullptr;
}

OVRef<OVMatrix> OV_ImageProcess::BinarizeImgByMode(const OV_BinarizationModeSetting& setting, const OVMatrix& grey) {
    OVRef<OVMatrix> binary = MakeOVRefOfObject<OVMatrix>();
    if (!BinImgWithFillInnerSpace(grey, *binary, setting.GetBlockSizeX(), setting.GetBlockSizeY(),
                                  setting.GetThresholdCompensation(), setting.GetEnableFillBinaryVacancy() != 0)) {
        return nullptr;
    }
    cv::Mat ink = AsMat(*binary);
    RemoveSingleInkPixels(ink);
    if (!HasMorphology(setting)) return binary;
    return OVBlur::Morphology(*binary, setting.GetMorphOperation(), setting.GetMorphShape(),
                              setting.GetMorphKernelSizeX(), setting.GetMorphKernelSizeY());
}

}  // namespace orvane
