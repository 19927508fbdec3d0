#include "localization/marks/mark_matrix_context.h"

namespace orvane::lvx {

MarkMatrixLocatorContext::MarkMatrixLocatorContext(const OVMatrix& image, OVContourImg* source, int markKind,
                                                   LVX_BarcodeReaderTaskSetting* task)
    : binaryImage(image),
      sourceContourImage(source),
      kind(markKind),
      taskSetting(task),
      index(image.GetRows(), image.GetCols(), 5) {}

IndexRegion ToFinestLevel(const OVSpatialIndexOfMarkMatrix& index, IndexRegion region) {
    const int shift = std::max(region.level, 0);
    const int lastRow = index.GetLevelRowsByLevel(0) - 1, lastColumn = index.GetLevelColsByLevel(0) - 1;
    return {region.firstRow << shift, std::min(((region.lastRow + 1) << shift) - 1, lastRow),
            region.firstColumn << shift, std::min(((region.lastColumn + 1) << shift) - 1, lastColumn), 0};
}

std::vector<int> CollectRegionEntries(const OVSpatialIndexOfMarkMatrix& index, const IndexRegion& region) {
    const IndexRegion cells = ToFinestLevel(index, region);
    std::vector<int> entries;
    for (int column = cells.firstColumn; column <= cells.lastColumn; ++column) {
        for (int row = cells.firstRow; row <= cells.lastRow; ++row) {
            const std::vector<int>& found = index.GetCell(row, column).entries;
            entries.insert(entries.end(), found.begin(), found.end());
        }
    }
    return entries;
}

}  // namespace orvane::lvx
