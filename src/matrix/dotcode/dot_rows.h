#pragma once

#include <vector>

#include "matrix/dotcode/dot_marks.h"
#include "pipeline/decode_hints.h"

namespace orvane::lvx {

struct DotRow {
    OV_LineSegmentEnhanced line;      // from the left to the right side of the zone
    std::vector<int> marks;           // located dots
    std::vector<OVPoint_<int>> dots;  // these and what was added between them, from left to right

    void Sort();
    int GetY(int x) const;  // of the line, truncated
};

// Gathers located dots into rows, and adds dots that weren't located where the picture shows them.
class DotRowFinder {
public:
    DotRowFinder(const OVMatrix& grey, const LVX_CodeArea& codeArea, DotMarks& marks, const DotLattice& lattice,
                 const DecodeHints* hints)
        : mGrey(grey), mArea(codeArea), mMarks(marks), mLattice(lattice), mHints(hints) {}

    // From the top down, a module apart. Empty when they make no grid.
    std::vector<DotRow> FindRows();

private:
    bool SweepRows();
    bool AddRow(const OV_LineSegmentEnhanced& sweep, const std::vector<int>& marks);
    OV_LineSegmentEnhanced MakeFirstLine() const;
    void FillGapsOfRow(DotRow& row) const;

    // The diagonals of the checkerboard run through dots of every row.
    bool SweepDiagonals();
    struct Diagonal {
        OV_LineSegmentEnhanced line;
        std::vector<int> marks;
    };
    bool SweepDiagonals(OV_LineSegmentEnhanced line, int family, bool isForward);
    Diagonal FitDiagonal(const OV_LineSegmentEnhanced& line) const;
    void StoreDiagonal(int family, const Diagonal& diagonal);
    void AddMissingDiagonals(int family);
    void AddDotsOfDiagonal(const Diagonal& diagonal);
    void ProposeDot(int row, const OVPoint_<int>& a, const OVPoint_<int>& b, const OVPoint_<int>& candidate);
    void RemoveDoubleMarks();
    bool CutAtZone(OV_LineSegmentEnhanced& line) const;  // at its upper and lower side

    bool HasDotNear(const DotRow& row, int x) const;
    bool IsDotAt(const OVPoint_<int>& a, const OVPoint_<int>& b, const OVPoint_<int>& candidate) const;
    double MeanGreyAt(const OVPoint_<int>& p) const;
    bool IsStopped() const { return IsTimeUp(mHints); }

    const OVMatrix& mGrey;
    const LVX_CodeArea& mArea;
    DotMarks& mMarks;
    const DotLattice& mLattice;
    const DecodeHints* mHints;
    std::vector<DotRow> mRows;
    std::vector<Diagonal> mDiagonals[2];  // by direction, sorted from left to right
    double mDiagonalStep = 0;
};

}  // namespace orvane::lvx
