#pragma once

#include <cstdint>
#include <vector>

#include "main/lvx_barcodezoneformatdetection/classifiers/format_classifier.h"
#include "main/lvx_barcodezoneformatdetection/edges/code_area_edge_set.h"
#include "main/lvx_barcodezoneformatdetection/edges/large_distance_adjuster.h"
#include "main/lvx_barcodezoneformatdetection/edges/small_step_adjuster.h"
#include "pipeline/code_area.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"
#include "settings/task_setting.h"

namespace orvane::lvx {

// The groups that bound detection can judge. Zones of the statistics mode never hold MaxiCode or MicroPDF417.
void SetAllowedFromBarcodeFormat(uint64_t formats, BarcodeFormatContainer& container, bool isStatisticsZone);

// Fits a zone's edges to the border of its code, and narrows down what it can hold. Serves one zone once.
class CodeAreaBoundDetector : public BdAdjusterBase {
public:
    // Borrows everything. The classification image is the image unless it is given; the transform leads from it to the
    // zone's coordinates. `carried` is held while the detector lives.
    CodeAreaBoundDetector(CodeAreaEdgeSet* edgeSet, const OVMatrix* image, const OVMatrix* classificationImage,
                          const OVMatrix* transform, uint64_t barcodeFormats,
                          const LVX_BarcodeReaderTaskSetting* taskSetting, OVRef<OVObjectBase> carried);

    // False when the zone can't be a code; its groups are then cleared, unless it was refused at once or came out
    // crossed. Status: 0 came out crossed, 1 some edge not verified, 2 all verified; not written for a zone refused at
    // once.
    bool DetectBound(uint32_t& status);
    void ClassifyBarcodeFormat();  // does nothing while neither groups nor vertices have changed
    bool JudgeGood();
    void AdjustBoundsBySmallStep();

private:
    struct StartLines {
        std::vector<OV_LineSegmentEnhanced> lines;
        size_t firstUntried = 0;
    };
    // What edges were extended on which zone.
    struct ExtensionRequest {
        std::vector<int> edges, others;
        int intervals[4] = {};
        OVQuadPoints vertices{};
        bool operator==(const ExtensionRequest&) const = default;
    };
    struct EdgeFlags {
        bool isSet[4] = {};
    };

    void PrepareInitialEdges();
    void PlaceCrossInStatisticsZone();
    bool SettleWithoutLargeStep();
    void StraightenTimingEdges();
    bool HasKeptSides() const;
    bool VerifyAllEdges();
    bool AreAllEdgesVerified() const;
    bool IsVerified(int edgeIndex) const { return mCodeArea->edgeBounds[edgeIndex].status == 1; }
    int CountFinderPatterns() const;

    void ClassifyInImageFrame(BarcodeFormatClassifier& classifier, const BarcodeFormatContainer& allowed);

    void ComputeEdgeSteps();
    void DefaultEdgeSteps();
    void SetEdgeSteps(int step);
    void SearchEdge(int edgeIndex);
    bool ShouldTryEdge(int edgeIndex) const;
    void StartAtTimingPattern(int edgeIndex);
    bool SmallStepShouldStop(const EdgeFlags& verifiedBefore) const;
    bool IsSmallStepDone(const EdgeFlags& verifiedBefore) const;
    bool CopyVerifiedEnd(const EdgeFlags& verifiedBefore);
    bool HasGrownOutOfLinearCode();
    void UpdateBdLinesPostionAndConfidence(const EdgeFlags& skipped);
    void SearchTrimmedEdge(int edgeIndex, bool wasVerified);

    void AppendCandidateLines(int edgeIndex);
    OV_LineSegmentEnhanced GetFirstStartLine(int edgeIndex) const;
    bool GetWayFromOppositeEdge(int edgeIndex, OVPoint_<int>& way) const;
    int GetExpectedDistance(int edgeIndex, int sourceEdge) const;
    int MeasureDataMatrixDepth(int solidEdge) const;
    int MeasureQRDepth(int edgeIndex) const;
    void AppendSquareLines(int edgeIndex, std::vector<OV_LineSegmentEnhanced>& lines) const;
    bool HasFinderPattern(int corner) const;

    void AdjustBoundsByLargeStep();
    void FindLastRows();
    bool MoveBeyondRow(int edgeIndex);
    bool MoveBeyondShortRow(int edgeIndex);
    bool ExtendEdges();
    void LimitExtension();
    bool AdjustBounds(const std::vector<int>& edges, const std::vector<int>& others);
    int AdjustEdgeByExtension(int edgeIndex, const OVQuadEdges& edgesAtStart);
    void ReconsiderGroups(const BarcodeFormatContainer& entryFormats);
    void RestoreGroups(const BarcodeFormatContainer& saved);
    bool HasBetterDataMatrixEdges(std::vector<BdProbeLineWithNeighbour>& entryProbes) const;

    void AdjustBoundsByBarcodeFormatFeature(const OVQuadEdges* edgesAtPassStart);
    void PlaceDataBarEdges(const OVQuadEdges& edgesAtPassStart);
    void ReachStackedRows();
    EdgeFlags StretchBdForBetterAdjust_DataBar();
    bool ShrinkDataBarEdge(const OV_LineSegmentEnhanced& edge, const OV_LineSegmentEnhanced& opposite,
                           OV_LineSegmentEnhanced& out, bool isAcrossBars) const;

    void PrepareMaxiCodeBounds();
    void RefineQRByFinders();
    void RefineLinearByHalves();

    LVX_CodeArea* mCodeArea;
    const OVMatrix* mTransform;
    uint64_t mBarcodeFormats;
    const LVX_BarcodeReaderTaskSetting* mTaskSetting;
    OVRef<OVObjectBase> mCarried;
    BarcodeFormatClassifier mClassifier;
    BarcodeFormatContainer mAllowedGroups;

    OVQuadPoints mClassifiedVertices{};
    BarcodeFormatContainer mClassifierInput, mClassifierResult;  // of the latest classification

    OVRef<SmallStepBoundAdjuster> mSmallStepAdjuster;
    OVRef<LargeDisExtendBdAdjuster> mLargeDistanceAdjuster;
    OVQuadEdges mInitialEdges, mPassEdges;  // once prepared; when the present pass began
    int mSteps[4] = {}, mMaxSteps[4] = {};  // by edge, pixels
    StartLines mStartLines[4];
    int mPassCount = 0;
    bool mIsFirstPassDone = false;
    ExtensionRequest mLastRequest;
};

}  // namespace orvane::lvx
