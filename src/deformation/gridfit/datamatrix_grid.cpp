/*
 * Runs the whole search from the constructor: lines are grouped and joined, then crossed into a
 * grid that is published for the caller. If the line road isn't taken, only the code bounds are
 * detected. The grid is built from the lines of the data regions where these are complete, and
 * otherwise from all long lines trimmed to the four borders.
 */
#include "deformation/gridfit/datamatrix_grid.h"

#include <algorithm>

namespace orvane::lvx {

ResistDeformationDataMatrix::ResistDeformationDataMatrix(const OVRef<OVMatrix>& greyImage, float moduleSize,
                                                         const LVX_CodeArea& codeArea, int scale,
                                                         const DeformationResistingModeSetting& modeSetting,
                                                         const OVContourImg* contourImage)
    : ResistDeformationByLines(greyImage, moduleSize, codeArea, scale, modeSetting, contourImage) {
    if (!TakesLineRoad()) {
        DetectCodeBounds(codeArea, false);
        return;
    }
    GroupAndTraceLines();
    TraceLineGroups();
    LinkGroupEnds();
    if (!mContext.IsNeedExiting()) BuildCrossingGrid();
}

// The structure is looked for while the lines are long enough to carry it, but before wide gaps are bridged.
void ResistDeformationDataMatrix::GroupAndTraceLines() {
    SeedGroups();
    mOrientationField.BuildFromLines();
    GrowGroups(1, 1);
    SplitIntoRegions();
    CollectRegionLines();
    GrowGroups(2, 5);
}

void ResistDeformationDataMatrix::BuildCrossingGrid() {
    if (!TakeRegionLines()) {
        // TakeRegionLines may have rewritten some entries before it gave up, so the fallback
        // starts from empty lists.
        for (std::vector<int>& list : mLineLists) list.clear();
        CollectLongLines();
        SortLinesAcross();
        TrimToBorders(mLineLists[0], mTopTimingLine, mBottomFinderLine);
        TrimToBorders(mLineLists[1], mLeftFinderLine, mRightTimingLine);
    }
    InterpolateBetweenAnchors();
    const OVRef<GridPointPositionInfo> grid = CrossLines();
    if (!grid) return;
    // One missing border is enough to leave the output corners alone; this relies on kNone being
    // below every group index.
    if (std::min({mTopTimingLine, mBottomFinderLine, mLeftFinderLine, mRightTimingLine}) != kNone) {
        mOutputCorners = CornersOf(*grid);
    }
    PublishGrid(*grid, false);
}

// False when the regions didn't give every line, or two of them have become one since.
bool ResistDeformationDataMatrix::TakeRegionLines() {
    if (!mLineListsReady) return false;
    for (std::vector<int>& list : mLineLists) {
        for (int& line : list) line = mContext.Representative(line);
        // If 9 was joined to 7, the list 4, 7, 9 becomes 4, 7, 7 and is refused.
        if (std::adjacent_find(list.begin(), list.end()) != list.end()) return false;
    }
    return true;
}

}  // namespace orvane::lvx
