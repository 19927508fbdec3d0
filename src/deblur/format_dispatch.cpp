#include "deblur/oned_debluring.h"

namespace orvane::lvx {

int OneD_Debluring::DeblurOnedByFormat(LVX_CodeArea* /*codeArea*/, uint32_t* /*outTwoWidth*/,
                                       std::vector<ModuleCountEntry>* /*outEntries*/,
                                       std::vector<CandidateGroup>* /*outGroups*/,
                                       std::vector<DeblurredElementInfo>* /*outElements*/, int* /*outModuleSize*/,
                                       const uint64_t* /*formatMask*/, int /*dataBarArg*/,
                                       EanUpcHypothesis* /*hypothesis*/) {
    return -1;
}

}  // namespace orvane::lvx
