#pragma once

#include <array>
#include <vector>

#include "localization/locators/scans/direct_scan_run_window.h"
#include "platform/base/ovpoint.h"
#include "platform/imaging/ov_matrix.h"
#include "platform/imaging/probe_line.h"

namespace orvane::lvx {

// Two measured rows of a linear code: where its ends are looked for.
struct RowPair {
    std::array<std::array<int, DirectScanRunWindow::kRuns>, 2> windowRuns{};
    bool startsWithInk = false;
    int quietLimit = 0;  // a wider run ends the code
    bool doubtful = false;
};

// What the rows tell about the zone.
struct RowPairFindings {
    bool isRefused = false;    // no barcode at all
    bool isMatched = false;    // both rows show the same runs: the lists and ends are filled, if the code is whole
    bool isRealigned = false;  // on one side, a row lost many more runs than the other one
    float confidence = 0;      // 0 to 1
    std::vector<std::vector<int>> runLists;
    std::vector<std::array<OVPoint_<int>, 2>> ends;  // of the measured rows
};

// For rows across upright bars: `first` and `last` are the ends of the windows, and move to those of the code.
struct PixelRows {
    std::array<int, 2> rows{}, first{}, last{};
};
RowPairFindings BuildZoneFromRows(const OVMatrix& binary, const RowPair& pair, PixelRows& place);

// For lines across leaning bars. The points are the start and end of the first line, then the end and start of the
// second, and move outwards as well.
RowPairFindings BuildZoneFromProbeLines(const OVMatrix& binary, const RowPair& pair,
                                        std::array<OVPoint_<int>, 4>& points);

// One side of a code on a probe line that goes outwards: the runs up to `last` belong to it, -1 none.
struct SideLine {
    SideLine() = default;
    SideLine(const OVMatrix& binary, const OVPoint_<int>& from, const OVPoint_<int>& to, bool toleratesSpecks);

    std::vector<SegmentInfo> runs;
    int last = -1;
    bool isCutOff = false;  // by the picture's border or a blot

    void EndBeforeWideRun(int widest);  // and on ink
    int GetEnd() const { return runs[last].endOffset; }
    OVPoint_<int> GetEndPoint() const { return {runs[last].endX, runs[last].endY}; }
};

enum class SideAlignment { kNone, kAligned, kRealigned, kApart };
// Ends both lines of a side at the same distance, if two of their runs do.
SideAlignment AlignSideEnds(SideLine& a, SideLine& b, int tolerance);

}  // namespace orvane::lvx
