#pragma once

#include <vector>

#include "pipeline/code_area.h"
#include "platform/imaging/contour_image.h"

// MicroPDF417 codes that stand side by side come as one zone: the paper between them may be narrower than the spaces of
// their codewords. Their start and stop patterns tell where one ends and the next begins.
namespace orvane::lvx {

// The paper between two codes, from the last bar of one to the first bar of the other.
struct MicroPdf417Gap {
    OVPoint_<int> from, to;
    float patternLength;  // pixels
};

// By the bars that the zones were made of.
std::vector<MicroPdf417Gap> FindMicroPdf417Gaps(const OVContourImg& contours,
                                                const std::vector<OVRef<LVX_CodeArea>>& zones);

// The codes of a zone; none when no gap lies in it.
std::vector<OVRef<LVX_CodeArea>> CutAtMicroPdf417Gaps(const LVX_CodeArea& zone,
                                                      const std::vector<MicroPdf417Gap>& gaps);

}  // namespace orvane::lvx
