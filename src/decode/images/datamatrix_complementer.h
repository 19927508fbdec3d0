#pragma once

#include <array>
#include <vector>

#include "pipeline/code_area.h"
#include "platform/base/ovlinesegment.h"
#include "platform/base/ovref.h"
#include "platform/imaging/contour_image.h"
#include "platform/imaging/ov_matrix.h"

namespace matrixcore::datamatrix {
class DMVersion;
}

namespace orvane::lvx {

// Puts the edges of a DataMatrix code that are covered or cut off where the opposite edge and the size of the symbol
// say that they are. Edge k runs from vertex k to the next one.
class DataMatrixCodeComplementer {
public:
    DataMatrixCodeComplementer(const OVRef<OVMatrix>& image, LVX_CodeArea* codeArea, OVContourImg* contourImage,
                               float moduleSize);
    bool Complement();  // false when it stopped early

private:
    struct Probe {
        std::vector<int> runs;  // pixels
        float inkShare = 0;
    };

    struct TimingPattern {
        float moduleSize = 0;    // 0 when the edge doesn't show one along its whole length
        float irregularity = 1;  // share of its runs
    };

    bool Prepare();
    TimingPattern MeasureTimingPattern(int edge) const;
    void CheckAlternatingEdges();
    int CountModules();
    void SnapToSymbolSize(int pairToComplete);
    bool MeasureDataRegionSize();
    void TakeSizeWithMeasuredRegions();
    void MeasureModuleSizesOfKnownPairs();
    OV_LineSegmentEnhanced PlaceOppositeEdge(int edge) const;
    OV_LineSegmentEnhanced FindLastInnerLine(OV_LineSegmentEnhanced line, float distance, float moduleSize) const;
    OV_LineSegmentEnhanced CentreOnInkLine(const OV_LineSegmentEnhanced& line, float moduleSize) const;
    void WriteCodeArea();
    int FindTurn() const;

    bool IsMissing(int edge) const;
    bool IsTimingSide(int edge) const;
    int CountMissingEdges() const;
    template <class Filter>
    OVRef<matrixcore::datamatrix::DMVersion> FindNearestSize(const Filter& isAllowed) const;
    void TakeSize(const matrixcore::datamatrix::DMVersion& size);
    bool IsStopped() const;
    Probe MakeProbe(const OV_LineSegmentEnhanced& line) const;

    OVRef<OVMatrix> image;
    OVMatrix binaryImage;
    LVX_CodeArea* codeArea;
    OVContourImg* contourImage;
    OVQuadEdges edges;
    int moduleCount[2] = {-1, -1};  // between edges 0 and 2, between edges 1 and 3
    float moduleSize[2];            // likewise
    int regionCount = -1;
    int regionColumns = -1;
    bool hasDataRegions = false;
};

}  // namespace orvane::lvx
