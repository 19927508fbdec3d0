#pragma once

#include <vector>

#include "platform/base/ovpoint.h"
#include "platform/imaging/probe_line.h"

namespace orvane::lvx {

enum PDF417PatternKind : int { PPK_START = 0, PPK_STOP = 1 };

// A start or stop pattern as one line shows it, crossed from the symbol's end inward.
struct PDF417PatternCandidate {
    int kind = PPK_START;
    bool splitBar = false;         // the widest bar is put together from pieces
    int barStart = 0, barEnd = 0;  // the widest bar; pixels from the line's start
    OVPoint_<int> startPoint, endPoint;
    float moduleSize = 0;  // pixels
    int lineLength = 0;
    int lineIndex = 0;
    bool outerLine = false;  // the first or last line across the symbol's end
};

// Both append what the line's first runs show. The alternative line has the same ends and keeps specks; narrow start
// patterns are measured on it.
void MatchStartPattern(const OV_BinaryImageProbeLine& line, int lineIndex, bool outerLine,
                       const OV_BinaryImageProbeLine* alternative, std::vector<PDF417PatternCandidate>& candidates);
void MatchStopPattern(const OV_BinaryImageProbeLine& line, int lineIndex, bool outerLine,
                      std::vector<PDF417PatternCandidate>& candidates);

}  // namespace orvane::lvx
