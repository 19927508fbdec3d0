#pragma once

#include <climits>
#include <memory>
#include <vector>

#include "deformation/engine/code_bounds.h"
#include "deformation/engine/line_records.h"
#include "deformation/gridfit/grid_point_positions.h"
#include "pipeline/code_area.h"
#include "platform/base/ovobjectbase.h"
#include "platform/base/ovref.h"
#include "platform/imaging/contour_image.h"
#include "platform/imaging/ov_matrix.h"
#include "settings/deformation_complement_settings.h"

namespace orvane::lvx {

// Everything that is known of one bent code: its contour lines, the grid lines that they make up, and at last the
// crossings of those. Each symbology derives an engine that looks for its own structure. All happens in constructors.
class ResistDeformationByLines : public OVObjectBase {
public:
    // A grey code image, enlarged `scale` times since the zone was measured. The module size is in its pixels.
    // `runPipeline`: finds the grid or the borders by the lines alone, of whatever matrix code it is.
    ResistDeformationByLines(const OVRef<OVMatrix>& greyImage, float moduleSize, const LVX_CodeArea& codeArea,
                             int scale, const DeformationResistingModeSetting& modeSetting,
                             const OVContourImg* contourImage, bool runPipeline = false);
    ResistDeformationByLines(const ResistDeformationByLines&) = delete;  // the groups point at their engine
    ResistDeformationByLines& operator=(const ResistDeformationByLines&) = delete;

    int GetMode() const { return mMode; }  // DRM_AUTO becomes DRM_BROAD_WARP or DRM_DEWRINKLE
    const OVRef<GridPointPositionInfo>& GetCrossingGrid() const { return mCrossingGrid; }
    // Draws the code upright, without the enlargement and with modules of at most `largestModule` pixels, and moves the
    // zone there. False, and nothing changed, when the code's grid or borders weren't found.
    bool GenerateDeskewedImage(LVX_CodeArea& codeArea, OVRef<OVMatrix>& outImage, int scale,
                               int largestModule = kLargestModule) const;
    // In the grey image; an x of INT_MIN in the first: not known.
    const OVQuadPoints& GetOutputCorners() const { return mOutputCorners; }
    bool HasOutputCorners() const { return mOutputCorners[0].x != INT_MIN; }

protected:
    static constexpr int kLargestModule = 10;

    bool TakesLineRoad() const;
    // The other road: by the outer borders alone. Further points are followed into the upright image.
    void DetectCodeBounds(const LVX_CodeArea& codeArea, bool isSquare,
                          const std::vector<OVPoint_<int>>& furtherPoints = {});

    // Grouping passes: the first makes a group of every line, later ones bridge wider gaps.
    void PutLinesToSpatialIndex();  // again after lines were added
    void SeedGroups();
    void GrowGroups(int firstPass, int lastPass);
    void TraceLineGroups();
    void LinkGroupEnds();

    void CollectLongLines();
    void SortLinesAcross();
    // Drops what lies beyond the code's own outermost lines, as far as those are known.
    void TrimToBorders(std::vector<int>& list, int first, int last) const;
    void InterpolateBetweenAnchors();
    OVRef<GridPointPositionInfo> CrossLines();
    static OVQuadPoints CornersOf(const GridPointPositionInfo& grid);
    // With a ring of points one module outside the grid.
    void PublishGrid(const GridPointPositionInfo& grid, bool staysInImage);

    // Groups one module beside the segment, which moves there.
    std::vector<int> FindParallelGroups(const GroupedLine& group, OV_LineSegmentEnhanced& segment, int side) const;
    void FindBorderLines();
    // Whether ink runs along the group, above or left of it or on the other side.
    bool CheckLinesNearEdge(const GroupedLine& group, bool onSmallerSide) const;

    LineContext mContext;
    OrientationVectorField mOrientationField;
    OVQuadPoints mWorkingCorners;    // of the zone, in the grey image
    std::vector<int> mLineLists[2];  // groups: rows from the top, columns from the left
    OVRef<GridPointPositionInfo> mCrossingGrid;
    OVQuadPoints mOutputCorners{OVPoint_<int>(INT_MIN, INT_MIN)};
    std::unique_ptr<CodeBounds> mBounds;  // once they were found
    int mMode;
    bool mFallBack = false;  // to the outer borders: the lines inside can't be followed

private:
    struct LinkRecord {
        int fromGroup, toGroup, score;
    };
    struct LinkChain {
        std::vector<LinkRecord> records;
        int total = 0;
    };

    void FitPlainGrid();

    void Binarise(const DeformationResistingModeSetting& modeSetting);
    void ExtractLines();
    void ChooseRoad();
    bool AssessAutoMode() const;

    void ExtendLinesBeside(int group, OV_LineSegmentEnhanced segment, int side);

    bool ContinuesAtStart(int group, int other) const;
    void CollectEndNeighbours(int group);
    std::vector<LinkChain> CollectLinkChains(int group);
    void WalkLinkChain(int from, int to, bool scoresFirst, std::vector<LinkRecord>& records) const;
    int ScoreLink(int from, int to) const;
    int ChooseNextLink(int previous, int current, bool atStart, bool scoresFirst,
                       const std::vector<LinkRecord>& records) const;
};

}  // namespace orvane::lvx
