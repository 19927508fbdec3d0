#pragma once

#include <array>

#include "main/lvx_barcodezoneformatdetection/classifiers/datamatrix_edge_probe.h"
#include "main/lvx_barcodezoneformatdetection/classifiers/datamatrix_timing_walk.h"
#include "main/lvx_barcodezoneformatdetection/classifiers/format_classifier.h"

namespace orvane::lvx {

// A DataMatrix symbol has two solid edges side by side, and timing patterns on the other two.
class DataMatrixClassifier : public SingleFormatClassifier {
public:
    // The task setting may be null.
    DataMatrixClassifier(const OVMatrix* image, LVX_CodeArea* codeArea,
                         const LVX_BarcodeReaderTaskSetting* taskSetting);
    void ComputeFeatures() override;  // writes the verdict already
    bool UpdateCodeArea(LVX_CodeArea& codeArea) override { return codeArea.formats.groups != 0; }

private:
    struct Edge {
        explicit Edge(DataMatrixEdgeProbe probe) : probe(std::move(probe)) {}
        int GetStatus() const { return probe.finding.status; }

        DataMatrixEdgeProbe probe;
        int expectedStatus = DMES_UNDECIDED;
        int bestDistance = 0;  // where the status was found
    };
    using Mode = DataMatrixEdgeProbe::Mode;
    static constexpr int kNoCorner = -1;

    bool TryFinderCorner(int corner);
    void TryLikelyCorners();
    void SetStartingStatuses();
    void ExpectFinderAt(int corner);

    bool ProbeEdge(Edge& edge, int distance, Mode mode);
    void ProbeAllDistances();
    void PromoteDarkestEdge();
    void ProbeWithSpecks();
    void LookForSolidEdges();
    void DropEdgesBesidePaper();
    void RecognizeShortTimingSide();
    void FollowBentEdges();
    void LookForMeltedTiming();

    bool Decide();
    bool AcceptFinder(const std::vector<int>& solid, std::vector<int> timing);
    bool AcceptWithoutFinder(const std::vector<int>& solid, const std::vector<int>& timing);
    bool Refuse();
    bool IsOddSquare() const;
    void CompareTimingModules(int first, int second);

    int CountEdges(int status) const;
    std::vector<int> FindEdges(int status) const;
    float SumModuleSizesOfTiming() const;
    float CalcTrueModuleSize(int edge) const;  // pixels

    LVX_CodeArea* mCodeArea;
    uint32_t mSimilarGroups;  // that the zone had; a DataMatrix code excludes them
    std::array<int, DataMatrixTimingWalk::kDistanceCount> mDistances;  // from the edge to half a module
    std::vector<Edge> mEdges;
    Mode mMode = DataMatrixEdgeProbe::kWithoutSpecks;
    int mTimingCount = 0;  // findings of timing patterns, over all tries
    bool mIsTimingMelted = false;
    bool mMayBeBent = false, mMayBeIncomplete = false, mReadsEcc000 = false;
};

}  // namespace orvane::lvx
