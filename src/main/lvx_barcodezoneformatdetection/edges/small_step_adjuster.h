#pragma once

#include <climits>
#include <cstdint>
#include <optional>
#include <vector>

#include "main/lvx_barcodezoneformatdetection/edges/bound_probe_line.h"
#include "main/lvx_barcodezoneformatdetection/edges/code_area_edge_set.h"

namespace orvane::lvx {

// How the searched line moves next.
struct MoveRequest {
    int shift = 0;                                // across the line, pixels, positive out of the code
    int rotation = 0;                             // pixels that the moving end travels, positive clockwise
    bool startMayMove = true, endMayMove = true;  // both: about the middle
    std::optional<OV_LineSegment> target;         // taken instead of shift and rotation
};

// Moves single edges of a zone onto the border of its code, a few pixels at a time. Lines run clockwise round the code.
class SmallStepBoundAdjuster : public BdAdjusterBase {
public:
    SmallStepBoundAdjuster(CodeAreaEdgeSet* edgeSet, const OVMatrix* image);

    // Searches from the line, and writes what it finds to the set's edge and the edge's bound state. Limits below 1 are
    // derived from the zone. Answers how far the middle of the edge lies from that of the line, whole pixels.
    int SearchBoundLine(const OV_LineSegmentEnhanced& line, int edgeIndex, int step, int distanceLimit = -1,
                        int rotationStep = -1, int maxStep = -1);
    int AdjustEdge(int edgeIndex, int step, int maxStep);
    bool VerifyEdge(int edgeIndex, int* score = nullptr);

    // Lays edge 1 or 2 of a QR code, which meet where it has no finder pattern, along its finder patterns, unless the
    // found line has clear contrast.
    void RefineQREdgeByFinders(int edgeIndex, BdProbeLineWithNeighbour& found,
                               const OV_LineSegmentEnhanced& line) const;

    int GetProbeWidth() const { return mProbeWidth; }

private:
    static constexpr int kLeastScoreOfBest = 60;  // of a line that lies inside of the code

    enum PivotFlag : int { kTurnedAboutMiddle = 1, kMovedStart = 2, kMovedEnd = 4 };
    struct VisitedLine {
        OV_LineSegment line;
        int pivots = 0;  // PivotFlag bits of the turns by one pixel tried from here
    };
    // Lines outside of which nearly all is ink: the search may have left the code for something dark.
    struct DarkStretch {
        int length = 0, shift = 0;
        int translation = 0;   // of the line before it
        OV_LineSegment start;  // the line before it
    };
    // All that belongs to one search.
    struct Search {
        int edgeIndex = -1;
        OV_LineSegmentEnhanced input;
        uint32_t sideCode = 0;
        int outward = 1;  // sense of y for top and bottom edges, of x for the others
        double slope = 0;
        int alongExtent = 0, acrossExtent = 0;

        int step = 1, maxStep = 1, rotationStep = 1;
        bool mayPivotOnStart = true, mayPivotOnEnd = true;
        MoveRequest next, previous;
        int outwardRoom = 99999, inwardRoom = 99999;  // pixels that the line may still move
        int distanceLimit = -1;                       // the caller's
        int maxDistance = INT_MAX;                    // of the line's middle
        int startLimit = -1, endLimit = -1;           // how far the line may pass from the ends of the input

        OVPoint_<double> start, end;  // the current line
        OV_LineSegmentEnhanced base;  // translations start from it
        int translation = 0;          // since the last turn
        OV_LineSegment previousLine;
        std::vector<VisitedLine> visited;
        int visitedIndex = -1, revisits = 0;

        int iterations = 0, maxIterations = 999;
        int startsOutside = 0, endsOutside = 0, clamps = 0;  // of the image
        int rotations = 0, maxRotations = 15;
        int exhaustedSteps = 0;
        bool wasOutside = false, hasBegunOutside = false;  // of the code
        int accumulatedShift = 0, shiftCap = 0;
        bool hasPassedShiftCap = false;
        int outwardRun = 0;
        int firstHalfChanges = 0, secondHalfChanges = 0;  // most seen outside of a line
        DarkStretch dark;
        int maxDarkShift = 0;

        int bestIteration = 0;
        bool hasLimitProbe = false;
    };

    void BeginSearch(const OV_LineSegmentEnhanced& line, int edgeIndex, int step, int maxStep);
    int ChooseProbeWidth() const;
    bool TakeStep();
    bool ApplyMove();
    void Translate(int shift);
    bool Turn(const MoveRequest& move);
    bool EndsAtFinderPattern(const OV_LineSegment& line) const;
    void PlaceProbe(const OV_LineSegment& line, int width);
    void ClampIntoImage();
    bool HasLostItsWay() const;
    bool IsCycling();
    bool LeaveDarkStretch();
    void RememberMove();
    void WriteBack();

    // What the look at a line leads to; true when a line has been accepted.
    bool DecideNextMove();
    bool CheckDistanceLimits(bool ends[2]) const;
    bool OnDistanceLimit(const bool ends[2]);
    bool DecideByStatus();
    bool OnBoundaryFound();
    bool EndOnBoundary();
    void TurnOnBoundary();
    bool TurnInsteadOfGoingBack();
    bool RefineRotation();
    bool MoveOutOfCode();
    void MoveIntoCode();
    void MoveOutward();
    void MoveInward();
    void HalveStep();
    void KeepAsBest();
    void FinishWithBestLine();
    void AcceptLine(BdProbeLineWithNeighbour probe);
    void InitDistanceLimits();
    int GetReachOfDataBar() const;
    void InitRotationStep();
    void UpdateEdgeVerification();
    void VerifyMaxiCodeEdge();

    bool CalNextIterInSideCodeBoundary_1D();
    BdProbeLineWithNeighbour SearchPivotLine(const BdProbeLineWithNeighbour& probe, int fixedEnd, uint32_t sideCode,
                                             int stepCount, int step, int weight) const;
    void InitQRCornerLimits();

    void UpdateDataMatrixScore(BdProbeLineWithNeighbour& probe) const;
    bool OnDataMatrixFinderSide();
    void VerifyDataMatrixEdge();
    void InitDataMatrixDistanceLimits();

    Search mSearch;
    BdProbeLineWithNeighbour mProbe;
    BdProbeLineWithNeighbour mResult;
    BdProbeLineWithNeighbour mBest, mBestDataMatrix;
    BdProbeLineWithNeighbour mLimitProbe;  // accepted when a distance limit was first hit
    int mProbeWidth = 3;                   // units
    int mUnit = 1;                         // pixels between neighbouring lines
    int mInitialLengths[4];
};

}  // namespace orvane::lvx
