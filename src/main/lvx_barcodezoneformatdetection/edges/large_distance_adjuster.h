#pragma once

#include <optional>
#include <vector>

#include "main/lvx_barcodezoneformatdetection/edges/small_step_adjuster.h"

namespace orvane::lvx {

struct ExtensionContext;

// Moves edges that lie far inside of a code out to its border.
class LargeDisExtendBdAdjuster : public SmallStepBoundAdjuster {
public:
    LargeDisExtendBdAdjuster(CodeAreaEdgeSet* edgeSet, const OVMatrix* image);

    void ResetLines();  // before each pass
    void InitExtension(bool isRepeatPass);
    void ClassifyEdges();  // fills the two lists of edges
    void SetMaxExtension();
    // The reference edges are those of the zone before others of them were extended. Answers how far the edge's middle
    // moved, whole pixels.
    int ExtendEdge(int edgeIndex, const OVQuadEdges& referenceEdges);
    void TrimExtendedEdges();  // after a pass that lost the zone's format

    // By edge, pixels. A wider gap ends the code.
    float maxBlackInterval[4], extensionUnit[4];
    int maxExtension[4];  // -1 = none
    std::vector<int> edgesToExtend, edgesKept;

private:
    // Where a code ends beyond an edge, by one of the context's lines.
    struct Reach {
        int distance = -1, line = -1;
        bool isFound = false;
        std::optional<OV_LineSegmentEnhanced> guide;  // along the end of the code
    };
    struct FoundEdge {
        OV_LineSegmentEnhanced line;
        EdgeBoundState bound;
    };

    float GetExtensionUnit(int* longestRun = nullptr) const;
    float GetExtensionUnit(int edgeIndex, int* longestRun) const;
    void ExtendDataBarEdges(bool (&isExtended)[4]);

    Reach MeasureReach(ExtensionContext& context) const;
    Reach MeasureReachOfPDF417(ExtensionContext& context) const;
    Reach TakeSecondChance(ExtensionContext& context, int lineA, int lineB) const;
    int FindCommonBarEdge(const ExtensionContext& context, const std::vector<int>& byLength) const;
    int LimitDistance(int distance, int edgeIndex) const;

    FoundEdge SearchFrom(const OV_LineSegmentEnhanced& line, int edgeIndex);
    void SearchFromHalves(const OV_LineSegmentEnhanced& line, int edgeIndex, FoundEdge& best);
    std::optional<OV_LineSegmentEnhanced> FitToEnds(const ExtensionContext& context, OV_LineSegmentEnhanced line) const;
    bool IsStillOnBorder(const ExtensionContext& context, const FoundEdge& before, int lineIndex, int edgeIndex);

    OVQuadEdges mSavedEdges;
    bool mIsRepeatPass = false;
};

}  // namespace orvane::lvx
