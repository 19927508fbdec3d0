#pragma once

#include <array>
#include <optional>
#include <vector>

#include "main/lvx_img_readbarcode/module_sampler.h"
#include "main/lvx_img_readbarcode/sampler_result.h"
#include "pipeline/code_area.h"
#include "platform/base/ovlinesegment.h"

namespace orvane::lvx {

// Finds the grid of a DotCode symbol in a binary image and samples it. One object serves one attempt at one zone.
class DotCodeSmapler : public LVXBarocdeModuleSampler {
public:
    DotCodeSmapler(const OVRef<OVMatrix>& binaryImage, const OVRef<OVMatrix>& greyImage, DecodeHints* hints);
    OVRef<OVMatrix> CreateTransform(Point topLeft, Point topRight, Point bottomLeft, Point bottomRight, int columns,
                                    int rows) override;  // the points are the outer corners

    // Empty when the zone has no module size or the time is up. Without a plausible grid size it holds `dotMatrix`.
    OVRef<LVXSamplerResult> CreateDotCodeSamplerResult(const LVX_CodeArea& codeArea);
    bool SampleDotCodeModules(const OVRef<LVXSamplerResult>& result, OVRef<OVMatrix>& greyValues);

    // The outer corners of the grid inside a zone; nothing when a side holds no line of dots.
    std::optional<OVQuadPoints> FindDotGridEdges(const OVQuadPoints& zone, float pitch);

    OVRef<matrixcore::BitMatrix> dotMatrix;    // of the dots that were seen, when these make a grid
    OVQuadPoints cornerPoints;                 // clockwise from the top left, in the image that came in
    int dotRunLengthSum = 0, dotRunCount = 0;  // of dots along the lines

private:
    struct Sweep;
    struct EdgeSearch;
    struct DotGrid {
        int columns = 0, rows = 0;
        std::optional<OVQuadPoints> corners;
    };

    bool CollectDotsOnLine(OV_LineSegmentEnhanced& line, float pitch, bool pivotSearch, bool nearLineOnly);
    bool SwingLineToDots(OV_LineSegmentEnhanced& line, const OVPoint_<int>& dot, float pitch);
    // True when the line holds no row of dots. Else it is moved onto the row, and the ten-thousandths of the line at
    // which its dots lie are appended to `positions` (may be null).
    bool ScanDotRow(OV_LineSegmentEnhanced& line, std::vector<int>* positions, float step);
    std::optional<OV_LineSegmentEnhanced> FindDotGridEdge(const EdgeSearch& search, float pitch);

    // Of the top, bottom, left and right line, moved outwards; nothing when one lies outside the image.
    std::optional<OVQuadPoints> MakeCorners(std::array<OV_LineSegmentEnhanced, 4> lines, int margin) const;

    DotGrid EstimateDotGrid(const OVQuadPoints& zone, float pitch);
    bool SweepLines(Sweep& sweep, float pitch);
    void BuildDotMatrix(const std::vector<std::vector<int>>& lines, bool areRows, float tolerance);
    void RectifyImage(const OVQuadPoints& corners, OVQuadPoints& upright);

    float mMeanDotSize[2] = {0, 0};           // width, height
    std::vector<float> mLineDotSizes[2];      // means of the lines
    OVRef<OVMatrix> mRectifiedToUnrectified;  // empty when the image is as it came in
};

// Moves the ends of a line so that it runs through the outermost dots on it. `axis`: 0 when the line is read along x.
void AlignLineToDots(const OVMatrix& image, OVPoint_<int>& a, OVPoint_<int>& b, int axis, float step);

}  // namespace orvane::lvx
