#pragma once

#include <algorithm>
#include <vector>

#include "pipeline/code_area.h"
#include "platform/base/ovref.h"
#include "platform/imaging/contour_image.h"
#include "platform/imaging/ov_matrix.h"
#include "platform/imaging/spatial_index_of_mark_matrix.h"
#include "settings/settings_forward.h"

// Codes whose modules are separate marks: found by groups of marks of one size that lie on a grid.
namespace orvane::lvx {

enum MarkKind : int { MK_DATAMATRIX = 1, MK_DOTCODE = 3 };

// Marks of about the same size, as the modules of one code are. Ranges hold both ends; sizes are pixels.
struct MarkSizeClass {
    int peakWidth = 0, peakHeight = 0;
    int minWidth = 0, maxWidth = 0, minHeight = 0, maxHeight = 0;
    std::vector<OVPoint_<int>> marks;            // centres
    std::vector<int> widthCounts, heightCounts;  // from the least size on
    int GetPeakSize() const { return std::max(peakWidth, peakHeight); }
};

using CodeAreas = OVVector<OVRef<LVX_CodeArea>>;

// What the steps of one search share.
struct MarkMatrixLocatorContext {
    MarkMatrixLocatorContext(const OVMatrix& image, OVContourImg* source, int markKind,
                             LVX_BarcodeReaderTaskSetting* task);
    bool IsStopped() const { return sourceContourImage && sourceContourImage->IsNeedExiting(); }
    bool IsDotCode() const { return kind == MK_DOTCODE; }

    const OVMatrix& binaryImage;
    OVContourImg* sourceContourImage;  // carries the time limit; may be null
    const int kind;
    LVX_BarcodeReaderTaskSetting* taskSetting;  // may be null

    OVRef<OVMatrix> workImage;  // of the current pass
    bool isMorphed = false;     // the marks in it were made thicker or thinner
    OVRef<OVContourImg> contourImage;
    std::vector<MarkSizeClass> sizeClasses;
    OVSpatialIndexOfMarkMatrix index;  // of marks, by their number in the class being looked at
    int zoneCounter = 0;
};

// A region of the index in cells of its finest level.
IndexRegion ToFinestLevel(const OVSpatialIndexOfMarkMatrix& index, IndexRegion region);
std::vector<int> CollectRegionEntries(const OVSpatialIndexOfMarkMatrix& index, const IndexRegion& region);

// Visits the marks of a class on the right of a point, up to `reach` away along each axis, and below it in its column.
// Marks in the same cells that lie a little farther away are visited too.
template <class Visit>
void VisitNeighbours(const MarkMatrixLocatorContext& context, const MarkSizeClass& sizeClass, const OVPoint_<int>& p,
                     int reach, Visit visit) {
    const auto last = context.index.CalcPosition({p.x + reach, p.y + reach}, 0);
    const auto first = context.index.CalcPosition({p.x, p.y - reach}, 0);
    for (int row = first.y; row <= last.y; ++row) {
        for (int column = first.x; column <= last.x; ++column) {
            for (int entry : context.index.GetCell(row, column).entries) {
                const OVPoint_<int>& q = sizeClass.marks[entry];
                if (q.x > p.x || (q.x == p.x && q.y > p.y)) visit(q);
            }
        }
    }
}

}  // namespace orvane::lvx
