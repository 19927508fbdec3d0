/*
 * Reduces a module grid to one mean grey per module and decides from these which modules are dark.
 * The Mark methods settle the modules a symbology fixes, the Measure methods derive grey levels,
 * and AssignModuleVotes compares each module with them and stores them in mLevels.
 * ResolveUncertainModules then turns firm votes into colours and judges the rest by level and
 * surroundings. It needs the votes and mLevels, so it has to run after them. MakeBitMatrix reads
 * the outcome. Sharpening replaces the greys and drops statuses and votes, after which the
 * sequence has to begin again.
 */
#include "deblur/grid/image_module_info.h"

#include <algorithm>
#include <cstdlib>
#include <numeric>

#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

constexpr int kFinderSide = 7;
// Row and column offsets, beginning above and going round by the left. The order matters:
// SettleByNeighbourhood adopts the colour of the first settled neighbour it meets.
constexpr int kNeighbours[8][2] = {{-1, 0}, {-1, -1}, {0, -1}, {1, -1}, {1, 0}, {1, 1}, {0, 1}, {-1, 1}};

// An empty range gives 0 instead of a division by zero, so a caller for whom 0 would be misleading
// has to test for emptiness first.
int MeanOf(const std::vector<uint8_t>& values, size_t from, size_t to) {
    if (from >= to) return 0;
    const auto first = values.begin();
    return std::accumulate(first + std::ptrdiff_t(from), first + std::ptrdiff_t(to), 0) / int(to - from);
}
int MeanOf(const std::vector<uint8_t>& values) { return MeanOf(values, 0, values.size()); }

// Counts how often each of the 256 values occurs and writes them back in ascending order: 9, 4, 9
// becomes 4, 9, 9.
void SortByCounting(std::vector<uint8_t>& values) {
    size_t counts[256] = {};
    for (const uint8_t value : values) ++counts[value];
    auto next = values.begin();
    for (int value = 0; value < 256; ++value) next = std::fill_n(next, counts[value], uint8_t(value));
}

void KeepMiddle(int& from, int& to) {
    // Moves each end inwards by about a quarter. The second step already uses the new start: 1 to
    // 8 becomes 3 (11 / 4 = 2.75), then 7 (27 / 4 = 6.75).
    from = MathUtils::round(float(to + 3 * from) * 0.25f);
    to = MathUtils::round(float(from + 3 * to) * 0.25f);
}

// Neighbours bleed into a module's outer pixels. Of a large one, only the middle counts.
void KeepMiddleOfLargeModule(int& from, int& to) {
    constexpr int kLargeModule = 5;
    if (to - from > kLargeModule) KeepMiddle(from, to);
}

struct PixelSpan {  // end exclusive
    // Clipping can put the end before the beginning when a module lies outside the image. Such a
    // span counts as empty.
    int GetLength() const { return std::max(end - begin, 0); }
    int begin, end;
};

// The pixels of a module between two grid lines that count, as far as the image has them.
PixelSpan SpanBetween(int line, int nextLine, int extent) {
    // The pixel on the line itself is left out, as it lies on the border of two modules.
    int from = line + 1, to = nextLine;
    KeepMiddleOfLargeModule(from, to);
    // Clipped after trimming, so that the middle is that of the whole module and not of its
    // visible part.
    return {std::max(from, 0), std::min(to, extent)};
}

struct CellWindow {  // ends exclusive
    int top, bottom, left, right;

    void KeepMiddleOfLargeCell() {
        KeepMiddleOfLargeModule(top, bottom);
        KeepMiddleOfLargeModule(left, right);
    }
    int MeanIn(const OVMatrix& image) const {
        // The ends may lie outside the image and are clipped for reading only; the window keeps
        // its values. With no pixel left the mean is 0, the same as black.
        const int firstRow = std::max(top, 0), endRow = std::min(bottom, image.GetRows());
        const int firstColumn = std::max(left, 0), endColumn = std::min(right, image.GetCols());
        if (firstRow >= endRow || firstColumn >= endColumn) return 0;
        int sum = 0;
        for (int y = firstRow; y < endRow; ++y) {
            const uint8_t* row = image.ptr(y);
            for (int x = firstColumn; x < endColumn; ++x) sum += row[x];
        }
        return sum / ((endRow - firstRow) * (endColumn - firstColumn));
    }
};

// Takes the dark values by copy because it sorts them. The brightest third gives brightestDark and
// the rest darkerDark: of seven values the upper three and the lower four.
ModuleGreyLevels LevelsOf(std::vector<uint8_t> dark, int light) {
    SortByCounting(dark);
    const size_t count = dark.size(), twoThirds = 2 * count / 3;
    ModuleGreyLevels levels;
    levels.light = light;
    levels.brightestDark = MeanOf(dark, twoThirds, count);
    levels.meanDark = MeanOf(dark);
    // A single value leaves nothing below the upper third, so it serves for both levels. Without
    // any value the dark levels are 0 and the threshold is half of light.
    levels.darkerDark = count == 0 ? 0 : twoThirds > 0 ? MeanOf(dark, 0, twoThirds) : dark[0];
    levels.threshold = (levels.brightestDark + light) / 2;
    return levels;
}

// Levels from finder patterns: the sides of their outer rings have light on one side only, as most dark modules do.
class FinderLevels {
public:
    FinderLevels(const ImageModuleInfo& info) : mInfo(info) {}

    void AddFinderPattern(int row, int column) {
        const int last = kFinderSide - 1;
        std::vector<uint8_t> sides[4];
        // The corners of the outer ring are left out: each side gives five modules and forms a
        // group of its own.
        for (int i = 1; i < last; ++i) {
            sides[0].push_back(mInfo.GetGreyValue(row, column + i));
            sides[1].push_back(mInfo.GetGreyValue(row + i, column));
            sides[2].push_back(mInfo.GetGreyValue(row + last, column + i));
            sides[3].push_back(mInfo.GetGreyValue(row + i, column + last));
            for (int j = 1; j < last; ++j) {
                // True for the ring just inside the outer one, 16 modules; the 3 x 3 core is not
                // used.
                const bool isLight = i == 1 || i == last - 1 || j == 1 || j == last - 1;
                if (isLight) AddLight(row + i, column + j);
            }
        }
        for (const std::vector<uint8_t>& side : sides) AddDarkGroup(side);
    }
    void AddLight(int row, int column) { mLight.push_back(mInfo.GetGreyValue(row, column)); }
    void AddDarkGroup(const std::vector<uint8_t>& group) {
        // An empty group would have a mean of 0 and pass for the darkest one in Get.
        if (group.empty()) return;
        mGroupMeans.push_back(MeanOf(group));
        mDark.insert(mDark.end(), group.begin(), group.end());
    }

    ModuleGreyLevels Get() const {
        // Dereferences both results, so at least one group must have been added. Both users add a
        // finder pattern before they call this.
        const auto [darkest, brightest] = std::minmax_element(mGroupMeans.begin(), mGroupMeans.end());
        ModuleGreyLevels levels;
        levels.light = MeanOf(mLight);
        levels.brightestDark = *brightest;
        // The mean of the single values, whereas the levels above and below it are those of whole
        // groups. One outlier therefore moves them less than a plain minimum or maximum would.
        levels.meanDark = MeanOf(mDark);
        levels.darkerDark = *darkest;
        levels.threshold = (levels.brightestDark + levels.light) / 2;
        return levels;
    }

private:
    const ImageModuleInfo& mInfo;
    std::vector<uint8_t> mLight, mDark;
    std::vector<int> mGroupMeans;
};

}  // namespace

// Negative counts become 0 before they are converted to size_t, where they would turn into huge
// sizes. mCounts is declared before mModules and so is ready when the size is calculated.
ImageModuleInfo::ImageModuleInfo(const ModuleCounts& counts, std::vector<uint8_t> greyValues)
    : mCounts{std::max(counts[0], 0), std::max(counts[1], 0)}, mModules(size_t(mCounts[0]) * size_t(mCounts[1])) {
    for (size_t i = 0; i < mModules.size(); ++i) {
        mModules[i].grey = i < greyValues.size() ? greyValues[i] : 0;
        // A weak vote for light. ResolveUncertainModules passes over votes of 0, so this lets it
        // judge the modules even if no levels were assigned.
        mModules[i].vote = 1;
    }
}

ImageModuleInfo::ImageModuleInfo(const OVMatrix& greyImage, const GridLines& lines, bool parityFlag)
    : mGreyImage(&greyImage),
      mCounts{std::max(int(lines[0].size()) - 1, 0), std::max(int(lines[1].size()) - 1, 0)},
      mLines(lines),
      mParityFlag(parityFlag),
      mModules(size_t(mCounts[0]) * size_t(mCounts[1])) {
    for (size_t axis = 0; axis < 2; ++axis) {
        // A positive count means at least two lines, so front and back are not called on an empty
        // vector.
        if (mCounts[axis] > 0) mExtent[axis] = lines[axis].back() - lines[axis].front();
    }
    SampleModuleGreyValues(nullptr);
}

ImageModuleInfo::ImageModuleInfo(const OVMatrix& greyImage, const GridBlockMap& blocks)
    : mGreyImage(&greyImage),
      mCounts(blocks.GetModuleCounts()),
      mLines(blocks.GetBlocks().at(0).lines),
      mModules(size_t(mCounts[0]) * size_t(mCounts[1])) {
    if (!mModules.empty()) {
        // The extent runs from the outer edge of the first cell to that of the last, as there may
        // be several blocks with lines of their own.
        const PixelRect first = blocks.GetModuleCellBounds(0, 0);
        const PixelRect last = blocks.GetModuleCellBounds(mCounts[0] - 1, mCounts[1] - 1);
        mExtent = {last.bottom - first.top, last.right - first.left};
    }
    // One block is fully described by its lines and can use the faster way with shared row sums.
    SampleModuleGreyValues(blocks.GetBlocks().size() > 1 ? &blocks : nullptr);
}

void ImageModuleInfo::SampleModuleGreyValues(const GridBlockMap* blocks) {
    if (!blocks) return SampleBetweenLines();
    for (int row = 0; row < mCounts[0]; ++row) {
        for (int column = 0; column < mCounts[1]; ++column) {
            const PixelRect cell = blocks->GetModuleCellBounds(row, column);
            CellWindow window = {cell.top, cell.bottom, cell.left, cell.right};
            window.KeepMiddleOfLargeCell();
            ModuleAt(row, column).grey = uint8_t(window.MeanIn(*mGreyImage));
        }
    }
}

// All modules of a row share their pixel rows, which are added up first.
void ImageModuleInfo::SampleBetweenLines() {
    if (mModules.empty()) return;
    std::vector<PixelSpan> columns;
    for (size_t i = 0; i < size_t(mCounts[1]); ++i) {
        // The column spans are the same for each row of modules and are worked out once.
        columns.push_back(SpanBetween(mLines[1][i], mLines[1][i + 1], mGreyImage->GetCols()));
    }
    // One total per image column, cleared for each row of modules. The spans are clipped to the
    // image, so their positions are valid indexes here.
    std::vector<int> sums(size_t(mGreyImage->GetCols()));
    for (int row = 0; row < mCounts[0]; ++row) {
        const PixelSpan rows = SpanBetween(mLines[0][size_t(row)], mLines[0][size_t(row) + 1], mGreyImage->GetRows());
        std::fill(sums.begin(), sums.end(), 0);
        for (int y = rows.begin; y < rows.end; ++y) {
            const uint8_t* const pixels = mGreyImage->ptr(y);
            int* const rowSums = sums.data();
            const size_t width = sums.size();
            for (size_t x = 0; x < width; ++x) rowSums[x] += pixels[x];
        }
        for (int column = 0; column < mCounts[1]; ++column) {
            const PixelSpan& span = columns[size_t(column)];
            const int area = rows.GetLength() * span.GetLength();
            int sum = 0;
            for (int x = span.begin; x < span.end; ++x) sum += sums[size_t(x)];
            ModuleAt(row, column).grey = uint8_t(area > 0 ? sum / area : 0);
        }
    }
}

template <class Visit>
void ImageModuleInfo::VisitNeighbours(int row, int column, Visit visit) const {
    for (const auto& offset : kNeighbours) {
        if (Contains(row + offset[0], column + offset[1])) visit(ModuleAt(row + offset[0], column + offset[1]));
    }
}

void ImageModuleInfo::MarkFinderPattern(int firstRow, int firstColumn) {
    for (int i = 0; i < kFinderSide; ++i) {
        for (int j = 0; j < kFinderSide; ++j) {
            // Distance from the centre in rings: 0 and 1 are the dark core, 2 is light, 3 is the
            // dark outer ring. Mark changes the status but not the vote, and ignores positions
            // outside the grid.
            const int ring = std::max(std::abs(i - kFinderSide / 2), std::abs(j - kFinderSide / 2));
            Mark(firstRow + i, firstColumn + j, ring != 2);
        }
    }
}

void ImageModuleInfo::MarkQRFinderPatterns() {
    MarkFinderPattern(0, 0);
    MarkFinderPattern(0, mCounts[1] - kFinderSide);
    MarkFinderPattern(mCounts[0] - kFinderSide, 0);
}

void ImageModuleInfo::MarkMicroQRFixedPatterns() {
    MarkFinderPattern(0, 0);
    // The timing patterns go on from the finder pattern along the top row and left column, dark at
    // even positions: 8, 10 and so on.
    for (int i = kFinderSide; i < mCounts[0]; ++i) {
        Mark(0, i, i % 2 == 0);
        Mark(i, 0, i % 2 == 0);
    }
}

// Calls visit(module, expected dark) along the timing patterns.
template <class Visit>
void ImageModuleInfo::VisitTimingPatterns(size_t axis, const ModuleCounts& regionSize, Visit visit) {
    // The size is also the step of the loop and must be at least 1, or the loop would not end. The
    // callers check this.
    const int size = regionSize[axis];
    for (int line = axis == 0 ? 0 : size - 1; line < mCounts[axis]; line += size) {
        for (int i = 0; i < mCounts[1 - axis]; ++i) {
            // The top row begins dark. In the right column even sizes begin light and end dark,
            // while odd sizes are dark at both ends, in agreement with the corners they share.
            const bool isDark = axis == 0 ? i % 2 == 0 : i % 2 != int(mParityFlag);
            visit(axis == 0 ? ModuleAt(line, i) : ModuleAt(i, line), isDark);
        }
    }
}

template <class Visit>
void ImageModuleInfo::VisitSolidLines(size_t axis, const ModuleCounts& regionSize, Visit visit) {
    const int size = regionSize[axis];
    // The counterpart of the timing patterns: the bottom row of each region for axis 0, its left
    // column for axis 1. A region size of 10 in 20 rows gives rows 9 and 19.
    for (int line = axis == 0 ? size - 1 : 0; line < mCounts[axis]; line += size) {
        for (int i = 0; i < mCounts[1 - axis]; ++i) visit(axis == 0 ? ModuleAt(line, i) : ModuleAt(i, line));
    }
}

void ImageModuleInfo::MarkDataMatrixFixedPatterns(const ModuleCounts& regionSize) {
    mIsDataMatrix = true;
    if (regionSize[0] < 1 || regionSize[1] < 1) return;
    for (size_t axis = 0; axis < 2; ++axis) {
        // A count of the wrong parity means a line too many or too few, so the position of the
        // pattern on this axis is not known and nothing is marked.
        if (!HasWholeRegions(axis)) continue;
        VisitTimingPatterns(axis, regionSize, [](Module& module, bool isDark) {
            module.status = isDark ? MCS_DARK : MCS_LIGHT;
            // Firm votes survive AssignModuleVotes, so these modules can serve as reference for
            // their neighbours whatever their grey.
            module.vote = isDark ? kFirmDark : kFirmLight;
        });
        // Sets only the status. The votes of solid lines come from their grey values later, unless
        // a timing pattern has already given them a firm one.
        VisitSolidLines(axis, regionSize, [](Module& module) { module.status = MCS_DARK; });
    }
}

void ImageModuleInfo::MarkAztecFixedPatterns(bool isFullRange, const ModulePositions& darkMarks,
                                             const ModulePositions& lightMarks) {
    // The rings alternate around the centre, dark at even distances, out to 6 or 4. Rows alone
    // give the centre, so the grid is taken to be square.
    const int centre = mCounts[0] / 2, outermostRing = isFullRange ? 6 : 4;
    for (int i = -outermostRing; i <= outermostRing; ++i) {
        for (int j = -outermostRing; j <= outermostRing; ++j) {
            Mark(centre + i, centre + j, std::max(std::abs(i), std::abs(j)) % 2 == 0);
        }
    }
    for (const auto& [row, column] : darkMarks) Mark(row, column, true);
    for (const auto& [row, column] : lightMarks) Mark(row, column, false);
    if (!isFullRange) return;

    constexpr int kReferenceGridPeriod = 16;
    // The grid lines run through the centre, every 16 modules: 37 rows have their centre at 18 and
    // lines at 2, 18 and 34. On the centre lines the colours agree with the rings, so drawing over
    // them changes nothing.
    for (int line = centre % kReferenceGridPeriod; line < mCounts[0]; line += kReferenceGridPeriod) {
        for (int i = 0; i < mCounts[0]; ++i) {
            Mark(line, i, (i - centre) % 2 == 0);
            Mark(i, line, (i - centre) % 2 == 0);
        }
    }
}

ModuleGreyLevels ImageModuleInfo::MeasureQRGreyLevels() const {
    // The default levels have a threshold of 255 and dark levels of 0. With them each module votes
    // dark, but firmly only at grey 0.
    if (std::min(mCounts[0], mCounts[1]) < kFinderSide) return {};
    FinderLevels levels(*this);
    levels.AddFinderPattern(0, 0);
    levels.AddFinderPattern(0, mCounts[1] - kFinderSide);
    levels.AddFinderPattern(mCounts[0] - kFinderSide, 0);
    return levels.Get();
}

ModuleGreyLevels ImageModuleInfo::MeasureMicroQRGreyLevels() const {
    const int side = std::min(mCounts[0], mCounts[1]);
    if (side < kFinderSide) return {};
    FinderLevels levels(*this);
    levels.AddFinderPattern(0, 0);
    std::vector<uint8_t> timingRow, timingColumn;
    // Beyond the finder pattern odd positions are light and even ones dark. The two dark arms are
    // separate groups, since blur may affect them differently; at side 7 both are empty and are
    // ignored.
    for (int i = kFinderSide; i < side; ++i) {
        if (i % 2 != 0) {
            levels.AddLight(0, i);
            levels.AddLight(i, 0);
        } else {
            timingRow.push_back(GetGreyValue(0, i));
            timingColumn.push_back(GetGreyValue(i, 0));
        }
    }
    levels.AddDarkGroup(timingRow);
    levels.AddDarkGroup(timingColumn);
    return levels.Get();
}

// The grey values that are expected to be dark. With a line too many on the other axis, the pattern may begin at either
// end: then its own levels tell, and the marks are turned round.
std::vector<uint8_t> ImageModuleInfo::MeasureTimingPatterns(size_t axis, const ModuleCounts& regionSize) {
    std::vector<uint8_t> dark, light;
    VisitTimingPatterns(axis, regionSize,
                        [&](const Module& module, bool isDark) { (isDark ? dark : light).push_back(module.grey); });
    // The marks are kept if the other axis has the expected parity or the supposedly light modules
    // are indeed at least as bright as the dark ones.
    if (HasWholeRegions(1 - axis) || MeanOf(light) >= MeanOf(dark)) return dark;

    // Cleared before this axis is marked again, so that the module where both patterns cross ends
    // with the marks of this axis.
    VisitTimingPatterns(1 - axis, regionSize, [](Module& module, bool) {
        module.status = MCS_UNCERTAIN;
        module.vote = -1;
    });
    VisitTimingPatterns(axis, regionSize, [](Module& module, bool isDark) {
        module.status = isDark ? MCS_LIGHT : MCS_DARK;
        module.vote = isDark ? kFirmLight : kFirmDark;
    });
    // After the turn these are the modules that count as dark.
    return light;
}

// Call it after MarkDataMatrixFixedPatterns, which would undo a turned pattern, and before
// AssignModuleVotes. The grid is changed only through MeasureTimingPatterns.
ModuleGreyLevels ImageModuleInfo::MeasureDataMatrixGreyLevels(const ModuleCounts& regionSize) {
    if (mModules.empty() || regionSize[0] < 1 || regionSize[1] < 1) return {};
    std::vector<uint8_t> dark;
    for (size_t axis = 0; axis < 2; ++axis) {
        if (!HasWholeRegions(axis)) continue;
        VisitSolidLines(axis, regionSize, [&](const Module& module) { dark.push_back(module.grey); });
        const std::vector<uint8_t> timing = MeasureTimingPatterns(axis, regionSize);
        dark.insert(dark.end(), timing.begin(), timing.end());
    }
    std::vector<uint8_t> all;
    for (const Module& module : mModules) all.push_back(module.grey);
    SortByCounting(all);
    // Light is the mean of the brightest third of the whole grid: of 100 modules, the 34 from
    // index 66 on. The timing patterns serve for the dark levels only.
    return LevelsOf(std::move(dark), MeanOf(all, 2 * all.size() / 3, all.size()));
}

ModuleGreyLevels ImageModuleInfo::MeasureAztecGreyLevels() const {
    std::vector<uint8_t> dark, light;
    for (const Module& module : mModules) {
        // Has to run between marking and resolving: modules settled by resolving would count as
        // known ones too.
        if (module.status != MCS_UNCERTAIN) (module.status == MCS_DARK ? dark : light).push_back(module.grey);
    }
    return LevelsOf(std::move(dark), MeanOf(light));
}

void ImageModuleInfo::AssignModuleVotes(const ModuleGreyLevels& levels) {
    constexpr double kClearlyLight = 0.96;  // of the threshold
    mLevels = levels;
    const int darkLevels[4] = {levels.threshold, levels.brightestDark, levels.meanDark, levels.darkerDark};
    const int lightLevels[2] = {levels.threshold, levels.light};
    for (Module& module : mModules) {
        const int grey = module.grey;
        if (module.vote == kFirmLight || module.vote == kFirmDark) {
            // A light timing module that is too dark loses its firm vote but keeps its status. It
            // stays light itself, yet no longer serves as a light reference for its neighbours. At
            // threshold 100 this happens to grey 95, not to 97.
            const bool isDoubtful =
                mIsDataMatrix && module.vote == kFirmLight && grey < kClearlyLight * levels.threshold;
            if (isDoubtful) module.vote = 1;
            continue;
        }
        // Each level passed makes the vote stronger, and the first one missed ends the loop. With
        // dark levels 120, 90, 40 and 30, grey 35 passes three and gets -3; only 30 or less gets
        // the firm -4.
        for (int8_t k = 0; k < 4 && grey <= darkLevels[k]; ++k) module.vote = int8_t(-(k + 1));
        for (int8_t k = 0; k < 2 && grey > lightLevels[k]; ++k) module.vote = int8_t(k + 1);
    }
}

void ImageModuleInfo::ResolveUncertainModules() {
    // Firm votes are settled throughout the grid first, so that the second pass finds them on each
    // side of a module and not only above and to the left.
    for (Module& module : mModules) {
        if (module.status != MCS_UNCERTAIN) continue;
        if (module.vote >= kFirmLight) module.status = MCS_LIGHT;
        if (module.vote <= kFirmDark) module.status = MCS_DARK;
    }
    for (int row = 0; row < mCounts[0]; ++row) {
        for (int column = 0; column < mCounts[1]; ++column) {
            const Module& module = ModuleAt(row, column);
            // Settled in place, row by row: a colour decided here counts as settled for the
            // modules that follow, so the order affects the result. Votes of 0 leave a module
            // uncertain.
            if (module.status != MCS_UNCERTAIN || module.vote == 0) continue;
            if (!SettleByFirmNeighbours(row, column)) SettleByNeighbourhood(row, column);
        }
    }
}

bool ImageModuleInfo::SettleByFirmNeighbours(int row, int column) {
    constexpr int kWideContrast = 150, kNearLevel = 20;
    Module& module = ModuleAt(row, column);
    const int grey = module.grey;
    const int aboveDark = grey - mLevels.meanDark, belowLight = mLevels.light - grey;
    const bool isNearLevel = (aboveDark >= 0 && aboveDark < kNearLevel) || (belowLight >= 0 && belowLight < kNearLevel);
    // With a wide contrast, a grey less than 20 above the mean dark level or below the light one
    // is clear enough without looking at the neighbours.
    if (mLevels.light - mLevels.meanDark > kWideContrast && isNearLevel) {
        module.status = grey > mLevels.threshold ? MCS_LIGHT : MCS_DARK;
        return true;
    }
    int lightSum = 0, lightCount = 0, darkSum = 0, darkCount = 0;
    VisitNeighbours(row, column, [&](const Module& neighbour) {
        // Goes by votes, not by status, so colours that were merely inferred from neighbours do
        // not serve as reference.
        if (neighbour.vote >= kFirmLight) {
            lightSum += neighbour.grey;
            ++lightCount;
        } else if (neighbour.vote <= kFirmDark) {
            darkSum += neighbour.grey;
            ++darkCount;
        }
    });
    // Both colours are needed for a comparison; otherwise SettleByNeighbourhood decides.
    if (lightCount == 0 || darkCount == 0) return false;
    const int toLight = std::abs(grey - lightSum / lightCount), toDark = std::abs(grey - darkSum / darkCount);
    module.status = toDark > toLight ? MCS_LIGHT : MCS_DARK;
    return true;
}

// Compares the module with those around it. One that hardly differs from them takes their colour, unless it stands out
// of them all.
void ImageModuleInfo::SettleByNeighbourhood(int row, int column) {
    int sum = 0, count = 0, settledSum = 0, settledCount = 0, smallest = 255, largest = 0;
    ModuleColorStatus colour = MCS_UNCERTAIN;
    VisitNeighbours(row, column, [&](const Module& neighbour) {
        sum += neighbour.grey;
        ++count;
        smallest = std::min<int>(smallest, neighbour.grey);
        largest = std::max<int>(largest, neighbour.grey);
        if (neighbour.status == MCS_UNCERTAIN) return;
        settledSum += neighbour.grey;
        ++settledCount;
        if (colour == MCS_UNCERTAIN) colour = neighbour.status;
    });
    Module& module = ModuleAt(row, column);
    const int grey = module.grey, contrast = mLevels.light - mLevels.meanDark;
    // The first verdict: brighter than the average of the neighbours is light. Multiplying by the
    // count avoids the rounding of a division.
    module.status = grey * count > sum ? MCS_LIGHT : MCS_DARK;
    // The verdict stands if no neighbour is settled or the difference is at least a tenth of the
    // contrast. At contrast 190 that is 19 grey levels.
    if (colour == MCS_UNCERTAIN || std::abs(grey * count - sum) >= contrast * count / 10) return;

    const bool standsOut = colour == MCS_DARK ? grey > largest : grey < smallest;
    if (!standsOut) {
        // Only grids without an image adopt the neighbours' colour here. With an image the
        // comparison with the average stands.
        if (!mGreyImage) module.status = colour;
        return;
    }
    // Measured again, against settled neighbours only. If the module is close to these as well, it
    // takes their colour provided its centre is within a fifth of its grey, which means that no
    // small spot is hidden in it.
    const bool differsFromSettled = std::abs(grey * settledCount - settledSum) >= contrast * settledCount / 10;
    if (differsFromSettled) {
        module.status = colour == MCS_DARK ? MCS_LIGHT : MCS_DARK;
    } else if (std::abs(MeasureCentre(row, column) - grey) < grey / 5) {
        module.status = colour;
    }
}

int ImageModuleInfo::MeasureCentre(int row, int column) const {
    if (!mGreyImage) return GetGreyValue(row, column);
    const size_t y = size_t(row), x = size_t(column);
    CellWindow window = {mLines[0][y] + 1, mLines[0][y + 1], mLines[1][x] + 1, mLines[1][x + 1]};
    window.KeepMiddleOfLargeCell();
    // Trims a second time, to the core of the module. Lines at 0 and 8 give 1 to 8, then 3 to 7,
    // then 4 to 6; with the end included, three pixels are read.
    if (window.bottom - window.top > 3) KeepMiddle(window.top, window.bottom);
    if (window.right - window.left > 3) KeepMiddle(window.left, window.right);
    ++window.bottom;  // both ends count here
    ++window.right;
    return window.MeanIn(*mGreyImage);
}

void ImageModuleInfo::SetCheckerboardModules(int startParity, const ModulePositions& darkModules) {
    for (int row = 0; row < mCounts[0]; ++row) {
        // Row 0 begins at startParity and each further row is shifted by one: with parity 1
        // columns 1, 3 in row 0 and 0, 2 in row 1.
        for (int column = (startParity + row) % 2; column < mCounts[1]; column += 2) Mark(row, column, false);
    }
    std::vector<uint8_t> dark, light;
    for (const auto& [row, column] : darkModules) {
        if (!Contains(row, column)) continue;
        Mark(row, column, true);
        dark.push_back(GetGreyValue(row, column));
        // On a checkerboard the modules left and right of a dark position are light ones, which
        // gives the light level close to the dark samples.
        for (const int beside : {column - 1, column + 1}) {
            if (Contains(row, beside)) light.push_back(GetGreyValue(row, beside));
        }
    }
    // Without a sample of both colours there is no usable threshold, and the votes stay as they
    // were.
    if (!dark.empty() && !light.empty()) AssignModuleVotes(LevelsOf(std::move(dark), MeanOf(light)));
}

bool ImageModuleInfo::HasLargeModules() const {
    constexpr int kLargeModule = 5;
    // Compares the average module size without dividing. Objects made from grey values alone have
    // an extent of 0 and thus no large modules.
    return kLargeModule * mCounts[0] < mExtent[0] || kLargeModule * mCounts[1] < mExtent[1];
}

// Grey of a module's width beside the grid; in an image that ends there, that of the module.
int ImageModuleInfo::MeasureBesideGrid(int row, int column, int greyOfModule) const {
    if (!mGreyImage) return greyOfModule;
    const auto lineAt = [&](size_t axis, int line) {
        const std::vector<int>& lines = mLines[axis];
        // Extends the grid by one module as wide as the outermost one: lines at 10 and 16 put line
        // -1 at 4. The last line is extended likewise.
        if (line < 0) return 2 * lines.front() - lines[1];
        if (line > mCounts[axis]) return 2 * lines.back() - lines[lines.size() - 2];
        return lines[size_t(line)];
    };
    CellWindow window = {lineAt(0, row) + 1, lineAt(0, row + 1), lineAt(1, column) + 1, lineAt(1, column + 1)};
    window.KeepMiddleOfLargeCell();
    const bool isInImage = window.top >= 0 && window.left >= 0 && window.top < window.bottom &&
                           window.left < window.right && window.bottom <= mGreyImage->GetRows() &&
                           window.right <= mGreyImage->GetCols();
    return isInImage ? window.MeanIn(*mGreyImage) : greyOfModule;
}

void ImageModuleInfo::SharpenModuleValues() {
    // Collected apart from the modules, because later ones still need the unsharpened greys of
    // their neighbours.
    std::vector<uint8_t> sharpened;
    sharpened.reserve(mModules.size());
    for (int row = 0; row < mCounts[0]; ++row) {
        for (int column = 0; column < mCounts[1]; ++column) {
            const int grey = GetGreyValue(row, column);
            // Nine times the grey minus the eight neighbours: an even area keeps its value (900 -
            // 800 = 100), while differences grow ninefold and are clamped to 0 to 255.
            int value = 9 * grey;
            if (row > 0 && column > 0 && row + 1 < mCounts[0] && column + 1 < mCounts[1]) {
                value += grey;  // is subtracted with its neighbours
                for (int y = row - 1; y <= row + 1; ++y) {
                    // The three modules lie side by side in mModules. This holds only away from
                    // the border, which the condition above ensures.
                    const Module* const left = &ModuleAt(y, column - 1);
                    value -= left[0].grey + left[1].grey + left[2].grey;
                }
            } else {
                for (const auto& offset : kNeighbours) {
                    const int y = row + offset[0], x = column + offset[1];
                    value -= Contains(y, x) ? GetGreyValue(y, x) : MeasureBesideGrid(y, x, grey);
                }
            }
            sharpened.push_back(uint8_t(std::clamp(value, 0, 255)));
        }
    }
    // Status and vote return to their defaults, uncertain and 0, so marks and votes have to be set
    // again before resolving.
    for (size_t i = 0; i < mModules.size(); ++i) mModules[i] = {.grey = sharpened[i]};
}

OVRef<matrixcore::BitMatrix> ImageModuleInfo::MakeBitMatrix(const ModuleCounts& skippedAtStart,
                                                            const ModuleCounts& skippedAtEnd) const {
    const int firstRow = skippedAtStart[0], endRow = mCounts[0] - skippedAtEnd[0];
    const int firstColumn = skippedAtStart[1], endColumn = mCounts[1] - skippedAtEnd[1];
    // Returns a null reference if nothing is left after skipping, so callers have to check.
    if (firstRow >= endRow || firstColumn >= endColumn) return {};
    auto bits = MakeOVRefOfObject<matrixcore::BitMatrix>(endColumn - firstColumn, endRow - firstRow);
    for (int row = firstRow; row < endRow; ++row) {
        for (int column = firstColumn; column < endColumn; ++column) {
            // Modules that are still uncertain stay unset, like light ones. Positions count from
            // the first row and column kept, and the bit matrix takes the column first.
            if (GetStatus(row, column) == MCS_DARK) bits->set(column - firstColumn, row - firstRow);
        }
    }
    return bits;
}

}  // namespace orvane::lvx
