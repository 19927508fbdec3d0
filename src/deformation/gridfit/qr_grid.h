#pragma once

#include <array>
#include <optional>
#include <vector>

#include "deformation/engine/line_engine.h"
#include "localization/shapes/contour_quads.h"
#include "platform/base/ovquad.h"

namespace orvane::lvx {

// Finds the module grid of a bent QR code by its finder, timing and alignment patterns, or else by all long lines.
class ResistDeformationQRCode : public ResistDeformationByLines {
public:
    ResistDeformationQRCode(const OVRef<OVMatrix>& greyImage, float moduleSize, const LVX_CodeArea& codeArea, int scale,
                            const DeformationResistingModeSetting& modeSetting, OVContourImg* contourImage);

    // Moves the finder patterns' records of the zone as well.
    bool GenerateDeskewedImage(LVX_CodeArea& codeArea, OVRef<OVMatrix>& outImage, int scale) const;

private:
    static constexpr int kNone = GroupedLine::kNone;
    static constexpr int kHole = -2;  // in a list of references: no line at that distance
    static constexpr int kFinderModules = 7;
    enum Corner { kTopLeft, kTopRight, kBottomRight, kBottomLeft };

    // A finder pattern as it was found. Axis 0: borders between rows from the top; axis 1: columns from the left.
    struct FinderLines {
        using Slots = std::array<std::array<int, kFinderModules + 1>, 2>;  // by axis and border
        bool found = false;
        Slots lines, groups;
        // Where the timing patterns leave the pattern: along the row, along the column.
        OVPoint_<int> anchors[2];
        int spans[2] = {0, 0};   // module size there
        int angles[2] = {0, 0};  // directions there
    };
    struct FinderPoints;

    struct AlignPatternWithGroupIndex {
        OVPoint_<int> predictedCentre{-1, -1};
        bool isOnFinder = false;
        // The borders one module before its middle module, at that, behind it and one further.
        std::array<std::array<int, 4>, 2> groups{{{kNone, kNone, kNone, kNone}, {kNone, kNone, kNone, kNone}}};
    };

    void TakePatternRecords(const LVX_CodeArea& codeArea, int scale);
    void FitLines();
    void ResolvePatternGroups();

    void FindCentralRegion();

    bool FitFinderPatternLines();
    std::optional<std::array<LineQuad, 3>> FindNestedSquares(const std::vector<int>& candidates,
                                                             float moduleSize) const;
    bool NameSides(const std::array<LineQuad, 3>& squares, FinderLines& finder);
    FinderPoints CutFinderLines(const FinderLines& finder) const;
    void AddFinderLines(const FinderPoints& points, FinderLines& finder);
    static void FindTimingExits(int corner, const FinderPoints& points, FinderLines& finder);
    int AddLine(const OVPoint_<int>& from, const OVPoint_<int>& to);

    void RegroupLines();
    void TraceTimingPatterns();
    void TraceTimingPattern(int from, int to, int axis);
    void JoinFinderPatternLines();
    void JoinBorder(int from, int to, int axis, int border, bool fromTheEnd, int reference);
    void AssembleLineLists();
    void CompleteTimingLines();
    void CompleteTimingLinesOf(int axis);
    void ExtendFromChain(int group, std::vector<int>& chain, bool atStart, bool onGreaterSide, bool isTiming);

    void LocateAlignmentPatterns();
    void PredictAlignmentCentres(const std::vector<int>& positions);
    bool StepAlongLines(OVPoint_<int>& place, int axis, int modules) const;
    void TakeFinderGroups(int corner, AlignPatternWithGroupIndex& cell) const;
    void LinkAlignmentPatternLines();
    void LinkAlignmentPatterns(AlignPatternWithGroupIndex& first, AlignPatternWithGroupIndex& second, int axis);
    AlignPatternWithGroupIndex& Alignment(int row, int column) {
        return mAlignmentPatterns[size_t(row) * mAlignmentCount + column];
    }

    void BuildQRCrossingGrid();
    void TrimToFinders();
    void DropDuplicates(std::vector<int>& list) const;
    void EqualiseCounts();
    int CoverageOf(GroupedLine& line, int firstBorder, int lastBorder);
    int FinderBorder(int corner, int otherCorner, int axis, int border) const;
    std::array<int, 2> BordersOf(int axis) const;
    bool HasAllBorders() const;

    FinderPatternRecord mPatternRecords[4];       // in the grey image
    FinderLines mFinders[4];                      // by corner
    std::vector<OVPoint_<int>> mTimingPoints[2];  // along the row, along the column
    std::vector<int> mTimingGroups[2];            // what crosses there: columns, rows
    bool mTimingIsAtBottom = false, mTimingIsAtRight = false;
    int mModuleCount = -1;
    bool mLineListsReady = false;
    bool mHasCentralRegion = false;
    OV_Quad mCentralRegion;                                      // a blank part in the middle
    int mAlignmentCount = 0;                                     // on a side
    std::vector<AlignPatternWithGroupIndex> mAlignmentPatterns;  // row after row
    OVContourImg* mContourImage;
};

}  // namespace orvane::lvx
