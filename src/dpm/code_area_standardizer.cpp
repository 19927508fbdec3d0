#include "dpm/code_area_standardizer.h"

namespace orvane::lvx {

struct EdgeRecord {};

CodeAreaStandardizer::CodeAreaStandardizer(const OVRef<OVMatrix>& primaryImage, const OVRef<OVMatrix>& secondaryImage,
                                           OVContourImg* contourImage, const OVRef<LVX_CodeArea>& codeArea)
    : primaryImage(primaryImage), secondaryImage(secondaryImage), contourImage(contourImage), codeArea(codeArea) {}

CodeAreaStandardizer::~CodeAreaStandardizer() = default;

bool CodeAreaStandardizer::RefineEdges() { return false; }

}  // namespace orvane::lvx
