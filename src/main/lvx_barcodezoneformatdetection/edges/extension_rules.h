#pragma once

#include <utility>
#include <vector>

#include "main/lvx_barcodezoneformatdetection/edges/extension_context.h"

namespace orvane::lvx {

// Finds the end of the code on each line. With `checkInk`, lines of linear zones whose share of ink changes on the way
// have none.
void CalculateExtensionDistance(const ExtensionContext& context, const std::vector<ExtensionLineRecord*>& lines,
                                bool checkInk);

// Indexes of the context's lines, the farthest end of the code first.
std::vector<int> SortByDistance(const ExtensionContext& context, std::vector<int> lines);

// Whether nothing like a code follows on the line from that pixel on.
bool IsExtensionEndClear(const ExtensionContext& context, const OV_BinaryImageProbeLine& outward, int startPixel);

struct ExtensionDistance {
    int distance = 0, line = 0;
    bool isAgreed = false;      // by all three lines
    std::vector<int> byLength;  // the three lines, farthest first; empty when they couldn't be built
};
// By the lines at the quarters of the edge.
ExtensionDistance extendDisBeforeLargeInterval(ExtensionContext& context);

// Ranges of all five lines, farthest first, that end at much the same distance; each by its first and last line.
std::vector<std::pair<int, int>> GroupConsistentLines(const ExtensionContext& context,
                                                      const std::vector<int>& byLength);

// Whether most lines between two others end at that distance too.
bool CheckExtensionOnIntermediateLines(const ExtensionContext& context, int lineA, int lineB, int distance);

}  // namespace orvane::lvx
