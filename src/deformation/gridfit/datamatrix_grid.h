#pragma once

#include <vector>

#include "deformation/engine/line_engine.h"
#include "deformation/gridfit/module_line_walker.h"

namespace orvane::lvx {

// Finds the module grid of a bent DataMatrix code by its solid sides, its alternating sides and its data regions, or
// else by all long lines. The solid sides are expected at the left and at the bottom.
class ResistDeformationDataMatrix : public ResistDeformationByLines {
public:
    ResistDeformationDataMatrix(const OVRef<OVMatrix>& greyImage, float moduleSize, const LVX_CodeArea& codeArea,
                                int scale, const DeformationResistingModeSetting& modeSetting,
                                const OVContourImg* contourImage);

private:
    static constexpr int kNone = GroupedLine::kNone;

    struct TracedLine {
        bool found = false;
        int group = kNone;
        std::vector<OVPoint_<int>> points;
        bool ascending = true;  // towards growing coordinates
    };
    struct DataMatrixRegion {
        int topLine = kNone, rightLine = kNone;
        std::vector<int> columnLines, rowLines;  // groups that cross those two
        OVPoint_<int> corner{-1, -1};            // top right
        bool HasCorner() const { return corner.x != -1; }
    };

    void GroupAndTraceLines();
    void BuildCrossingGrid();
    bool TakeRegionLines();

    void FindFinderLines();
    int FindFinderLineIn(const OV_Quad& area, int direction) const;
    void TraceTimingLines();

    void SplitIntoRegions();
    void TraceRegionLines(int side);
    bool TraceRegionLine(int side, const OVPoint_<int>& start, bool fromTimingSide, int leastPoints, TracedLine& line);
    void MeasureRegions();
    void FindRegionCorners();
    void CompleteCorners(int axis);
    void CompleteCornersAcross(int axis, int line, int position, const OVPoint_<int>& corner, bool isInner);
    OVPoint_<int> EstimateCorner(int axis, const TracedLine& line, int position, bool& isInner) const;
    OVPoint_<int> CrossPolylines(const TracedLine& level, const TracedLine& upright) const;
    bool TraceThroughCorner(const OVPoint_<int>& corner, int axis, bool isInner, TracedLine& before, TracedLine& after);
    void WalkRegionSides(int row, int column);
    void CollectRegionLines();
    void CollectLinesOf(int axis, std::vector<int>& lines);
    void LinkRegionLines(DataMatrixRegion& region, int axis, bool atStart);
    DataMatrixRegion& Region(int row, int column) { return mRegions[size_t(row) * mRegionCount[0] + column]; }

    // Groups; joined ones are resolved when they are used.
    int mBottomFinderLine = kNone, mLeftFinderLine = kNone, mTopTimingLine = kNone, mRightTimingLine = kNone;
    TracedLine mTimingLines[2];               // top, right
    std::vector<TracedLine> mRegionLines[2];  // tops of the region rows, right sides of the region columns
    int mRegionCount[2] = {-1, -1};           // along x, along y; so are the next two
    int mModulesPerRegion[2] = {-1, -1};
    int mModuleCount[2] = {-1, -1};
    std::vector<DataMatrixRegion> mRegions;  // row after row
    bool mLineListsReady = false;            // the regions gave every line
};

}  // namespace orvane::lvx
