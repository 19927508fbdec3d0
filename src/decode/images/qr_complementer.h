#pragma once

#include <array>
#include <optional>
#include <vector>

#include "pipeline/code_area.h"
#include "platform/base/ovlinesegment.h"
#include "platform/base/ovref.h"
#include "platform/imaging/contour_image.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Estimates the centres of finder patterns that are covered or cut off, from those that were found, and writes them
// into the zone's records. Patterns and lines are numbered by the vertex that they belong to.
class QRCodeComplementer {
public:
    QRCodeComplementer(const OVRef<OVMatrix>& image, LVX_CodeArea* codeArea, OVContourImg* contourImage);
    void Complement();

private:
    struct Candidate {
        int vertex;
        bool isSure;
    };
    struct Probe {
        OV_LineSegmentEnhanced line;
        std::vector<int> runs;  // pixels, from the first ink on
        int GetRunCount() const { return static_cast<int>(runs.size()); }
    };

    void CollectPatterns();
    bool MeasureModuleSizes();
    bool Binarize();
    bool IsStopped() const;

    void ConfirmDoubtfulPatterns();
    void ConfirmAdjacentPair(const Candidate& first, const Candidate& second);
    void ConfirmDiagonalPattern(const Candidate& candidate);

    void ComplementFromOne(int found);
    std::optional<OV_LineSegmentEnhanced> FollowPatternLines(int found, float distance, int& reached);
    OV_LineSegmentEnhanced GuessNeighbour(int found, float distance, int& reached);
    void FindOppositeOfEdge(int found, int reached, OV_LineSegmentEnhanced edge);
    void SearchNeighbourCentre(int found, int target, OVPoint_<int>& centre);

    void ComplementFromTwo(int first, int second);
    void ComplementBesideEdge(int first, int second);
    void ComplementBetweenDiagonal(int first, int second);
    OV_LineSegmentEnhanced MakeTimingLine(int vertex, int towards) const;

    Probe MakeProbe(const OV_LineSegmentEnhanced& line) const;
    void RefineModuleSize(const Probe& probe);
    float& SizeAlong(const OV_LineSegmentEnhanced& line);
    float& SizeAcross(const OV_LineSegmentEnhanced& line);
    OV_LineSegmentEnhanced GetSide(int from, int to) const;
    OVPoint_<int> GetCentre(int vertex) const;
    OVPoint_<int> GetInnerCornerModule(int vertex) const;
    void SetCentre(int vertex, const OVPoint_<int>& centre);
    void WriteEstimate(int vertex, const OVPoint_<int>& centre);

    OVRef<OVMatrix> image;
    OVMatrix binaryImage;
    LVX_CodeArea* codeArea;
    OVContourImg* contourImage;
    FinderPatternRecord* patterns;
    PatternLineRecord* patternLines;  // two a vertex: toward the next vertex, then toward the previous one
    std::array<std::optional<OVQuadPoints>, 4> outlines;  // of the sure patterns, from the top left corner on
    std::vector<Candidate> candidates;
    std::vector<int> surePatterns;
    float moduleSizeX = 0, moduleSizeY = 0;
    float commonModuleSize = 0;
};

}  // namespace orvane::lvx
