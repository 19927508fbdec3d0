#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "deblur/grid/deblur_types.h"
#include "deblur/grid/grid_blocks.h"
#include "main/lvx_img_readbarcode/records/bit_matrix.h"

namespace orvane::lvx {

enum ModuleColorStatus : uint8_t { MCS_DARK = 0, MCS_LIGHT = 1, MCS_UNCERTAIN = 2 };

// Grey levels of modules whose colour is known. Blur makes dark ones lighter the more light ones lie around.
struct ModuleGreyLevels {
    int threshold = 255;
    int light = 255;
    int brightestDark = 0, meanDark = 0, darkerDark = 0;
};

using ModulePositions = std::vector<std::pair<int, int>>;  // row, column

// Decides which modules of a blurred grid are dark: by the levels of the code's fixed patterns where these are clear,
// by the neighbours elsewhere. Mark the fixed patterns, measure the levels, assign the votes, resolve.
class ImageModuleInfo {
public:
    ImageModuleInfo(const ModuleCounts& counts, std::vector<uint8_t> greyValues);  // row by row
    // The image must outlive the object. The parity flag is set for DataMatrix codes of odd sizes.
    ImageModuleInfo(const OVMatrix& greyImage, const GridLines& lines, bool parityFlag);
    ImageModuleInfo(const OVMatrix& greyImage, const GridBlockMap& blocks);

    void MarkQRFinderPatterns();
    void MarkMicroQRFixedPatterns();
    void MarkDataMatrixFixedPatterns(const ModuleCounts& regionSize);
    void MarkAztecFixedPatterns(bool isFullRange, const ModulePositions& darkMarks, const ModulePositions& lightMarks);

    ModuleGreyLevels MeasureQRGreyLevels() const;
    ModuleGreyLevels MeasureMicroQRGreyLevels() const;
    // Also turns the timing patterns round when they show the other parity: a line too many at one end.
    ModuleGreyLevels MeasureDataMatrixGreyLevels(const ModuleCounts& regionSize);
    ModuleGreyLevels MeasureAztecGreyLevels() const;

    void AssignModuleVotes(const ModuleGreyLevels& levels);
    void ResolveUncertainModules();

    // For codes on a checkerboard: every other module is light, beginning at column `startParity` of row 0. Measures
    // the levels on the listed dark modules and assigns the votes.
    void SetCheckerboardModules(int startParity, const ModulePositions& darkModules);

    bool HasLargeModules() const;  // more than 5 pixels
    void SharpenModuleValues();    // all colours are open again

    int GetRows() const { return mCounts[0]; }
    int GetColumns() const { return mCounts[1]; }
    ModuleColorStatus GetStatus(int row, int column) const { return ModuleAt(row, column).status; }
    uint8_t GetGreyValue(int row, int column) const { return ModuleAt(row, column).grey; }
    // Dark modules as set bits; without the first or last row or column where asked.
    OVRef<matrixcore::BitMatrix> MakeBitMatrix(const ModuleCounts& skippedAtStart = {0, 0},
                                               const ModuleCounts& skippedAtEnd = {0, 0}) const;

private:
    struct Module {
        uint8_t grey = 0;
        ModuleColorStatus status = MCS_UNCERTAIN;
        int8_t vote = 0;  // above 0 light, below 0 dark; kFirmLight and kFirmDark settle the module
    };
    static constexpr int8_t kFirmLight = 2, kFirmDark = -4;

    Module& ModuleAt(int row, int column) { return mModules[size_t(row) * size_t(mCounts[1]) + size_t(column)]; }
    const Module& ModuleAt(int row, int column) const {
        return mModules[size_t(row) * size_t(mCounts[1]) + size_t(column)];
    }
    bool Contains(int row, int column) const {
        return row >= 0 && column >= 0 && row < mCounts[0] && column < mCounts[1];
    }
    template <class Visit>
    void VisitNeighbours(int row, int column, Visit visit) const;

    void SampleModuleGreyValues(const GridBlockMap* blocks);  // null = one block
    void SampleBetweenLines();
    void MarkFinderPattern(int firstRow, int firstColumn);
    void Mark(int row, int column, bool isDark) {
        if (Contains(row, column)) ModuleAt(row, column).status = isDark ? MCS_DARK : MCS_LIGHT;
    }
    // The data regions' timing patterns, along their top rows (axis 0) and right columns (axis 1).
    template <class Visit>
    void VisitTimingPatterns(size_t axis, const ModuleCounts& regionSize, Visit visit);
    template <class Visit>
    void VisitSolidLines(size_t axis, const ModuleCounts& regionSize, Visit visit);
    bool HasWholeRegions(size_t axis) const { return mCounts[axis] % 2 == int(mParityFlag); }
    std::vector<uint8_t> MeasureTimingPatterns(size_t axis, const ModuleCounts& regionSize);
    bool SettleByFirmNeighbours(int row, int column);
    void SettleByNeighbourhood(int row, int column);
    int MeasureCentre(int row, int column) const;
    int MeasureBesideGrid(int row, int column, int greyOfModule) const;

    const OVMatrix* mGreyImage = nullptr;
    ModuleCounts mCounts;
    GridLines mLines;               // of the whole grid
    ModuleCounts mExtent = {0, 0};  // pixels
    bool mParityFlag = false;
    bool mIsDataMatrix = false;
    ModuleGreyLevels mLevels;
    std::vector<Module> mModules;
};

}  // namespace orvane::lvx
