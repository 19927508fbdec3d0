#pragma once

#include <vector>

#include "deformation/engine/grouped_line.h"
#include "platform/base/ovpoint.h"
#include "platform/base/ovquad.h"
#include "platform/base/ovref.h"
#include "platform/imaging/contour_image.h"
#include "platform/imaging/contour_line.h"
#include "platform/imaging/ov_matrix.h"
#include "platform/imaging/spatial_index_of_lines.h"

namespace orvane::lvx {

// The use of one contour line.
struct LineInfo {
    int groupIndex = GroupedLine::kNone;
    bool eligible = true;  // a line kept out of the searches never comes back
};

// The directions in which the rows (slot 0) and columns (slot 1) of a bent code run near each place, learnt from the
// contour lines.
class OrientationVectorField {
public:
    static constexpr int kUnknown = -1;

    OrientationVectorField() = default;  // without cells
    OrientationVectorField(const LineContext* context, int width, int height);

    // `centre`: cells inside it take the directions of its sides.
    void BuildFromLines(const OV_Quad* centre = nullptr);
    void RefreshInsideQuad(const OV_Quad& quad);
    void UpdateCellVectors();  // after groups grew: long ones count more

    // Degrees, with the deviation to be allowed there; kUnknown leaves the tolerance alone.
    int GetOrientationAt(const OVPoint_<int>& point, int slot, int& tolerance) const;
    int GetOrientationAt(const OVPoint_<int>& point, int slot) const {
        int tolerance = 0;
        return GetOrientationAt(point, slot, tolerance);
    }
    // From the cells above (slot 0) or left of (slot 1) the point only, or from those on the other side.
    int GetOrientationOnSide(const OVPoint_<int>& point, int slot, int& tolerance, bool onSmallerSide) const;

private:
    struct OrientationSample {
        int lineIndex;
        int slot;
        OVPoint_<int> vector;
        float distance;
    };
    struct PointOrientationInfo {
        OVPoint_<int> position{-1, -1};
        OVPoint_<int> vectors[2] = {{100, 0}, {0, 100}};
        int counts[2] = {5, 5};
        std::vector<OrientationSample> samples;
    };
    struct Sums;

    std::vector<OrientationSample> SampleLinesNear(const PointOrientationInfo& cell) const;
    float WeightOf(const PointOrientationInfo& cell, const OrientationSample& sample, bool countsGroup) const;
    int AverageOrientation(const OVPoint_<int>& point, int slot, int& tolerance, int firstRow, int endRow,
                           int firstColumn, int endColumn) const;
    OVPoint_<int> CellBefore(const OVPoint_<int>& point) const;

    const LineContext* mContext = nullptr;
    int mRowCount = 0, mColumnCount = 0;
    float mCellWidth = 1, mCellHeight = 1;
    std::vector<PointOrientationInfo> mCells;
};

// Finds traced ends of groups by place.
class PointSpatialIndex {
public:
    struct PointEntry {
        OVPoint_<int> point;
        int groupIndex;
        bool atStart;
    };

    PointSpatialIndex() = default;
    PointSpatialIndex(int cellSize, int width, int height);
    void Add(const PointEntry& entry);  // outside the image: not at all
    const std::vector<PointEntry>& GetCell(int row, int column) const;

private:
    int mCellSize = 1, mWidth = 0, mHeight = 0, mColumnCount = 0;
    std::vector<std::vector<PointEntry>> mCells;
};

// What the groups, the orientation field and the engine share. Lines and groups are named by index: both lists grow.
struct LineContext {
    int Width() const { return binaryImage ? binaryImage->GetCols() : 0; }
    int Height() const { return binaryImage ? binaryImage->GetRows() : 0; }
    int Size(int axis) const { return axis == 0 ? Width() : Height(); }
    bool IsInImage(const OVPoint_<int>& p) const { return p.x >= 0 && p.y >= 0 && p.x < Width() && p.y < Height(); }
    bool IsNeedExiting() const { return contourImage && contourImage->IsNeedExiting(); }

    int GroupOf(int line) const { return Representative(lineInfos[line].groupIndex); }
    int Representative(int group) const;
    bool IsRepresentative(int group) const { return groups[group].id == group; }
    std::vector<int> Representatives() const;

    std::vector<OVPoint_<int>> CellsOf(const OV_Quad& quad) const;
    // Eligible lines in the cells that the quad touches, by index. `endsOnly`: those that begin or end there.
    std::vector<int> FindLinesIn(const OV_Quad& quad, bool endsOnly = false) const;
    // Groups of that direction with a line in those cells, by index.
    std::vector<int> FindGroupsIn(const OV_Quad& quad, int direction) const;
    // Whether most pixels of the small window are ink.
    bool HasForegroundNear(const OVPoint_<int>& place, int radius) const;
    int GetOrientationAt(const OVPoint_<int>& place, int slot) const;
    int MostSteps() const { return 2 * (Width() + Height()) / std::max(roundedModuleSize, 1) + 1; }

    OVRef<OVMatrix> sourceImage;  // grey
    OVRef<OVMatrix> binaryImage;  // 255 = ink
    std::vector<OV_ContourLine> lines;
    std::vector<LineInfo> lineInfos;  // by line
    std::vector<GroupedLine> groups;
    OVRef<OVSpatialIndexOfLines> spatialIndex;
    const OrientationVectorField* orientationField = nullptr;  // none before the first grouping pass
    PointSpatialIndex pointIndex;
    float moduleSize = -1;  // pixels of the source image
    int roundedModuleSize = -1;
    const OVContourImg* contourImage = nullptr;  // carries the time limit
};

// The square of the given half width around a point.
OV_Quad BoxAround(const OVPoint_<int>& centre, int halfWidth, int halfHeight);
inline OV_Quad BoxAround(const OVPoint_<int>& centre, int halfSide) { return BoxAround(centre, halfSide, halfSide); }

}  // namespace orvane::lvx
