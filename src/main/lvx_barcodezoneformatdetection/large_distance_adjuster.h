#pragma once

#include <vector>

#include "main/lvx_barcodezoneformatdetection/small_step_adjuster.h"

namespace orvane::lvx {

// Moves edges that lie far inside of a code out to its border.
class LargeDisExtendBdAdjuster : public SmallStepBoundAdjuster {
public:
    LargeDisExtendBdAdjuster(CodeAreaEdgeSet* edgeSet, const OVMatrix* image);

    void ResetLines();  // before each pass
    void InitExtension(bool isRepeatPass);
    const std::vector<int>& ClassifyEdges();
    void SetMaxExtension();
    // The reference edges are the edge and its neighbours as they were before others moved. Answers how far the edge's
    // middle moved, whole pixels.
    int ExtendEdge(int edgeIndex, const OVQuadEdges& referenceEdges);
    void TrimExtendedEdges();  // after a pass that lost the zone's format

    // By edge, pixels. A wider gap ends the code.
    float maxBlackInterval[4], extensionUnit[4];
    int maxExtension[4];  // -1 = none
    std::vector<int> edgesToExtend, edgesKept;

private:
    float GetExtensionUnit(int edgeIndex, int* longestRun = nullptr) const;

    OVQuadEdges mSavedEdges;
    bool mIsRepeatPass = false;
};

}  // namespace orvane::lvx
