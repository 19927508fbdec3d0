/*
 * Derives a reading direction from the votes of earlier reads, and passes a given EAN/UPC
 * hypothesis on to its reader with emptied outputs. Success is 0, failure -1.
 */
#include <algorithm>
#include <climits>

#include "deblur/eanupc_driver.h"
#include "deblur/oned_debluring.h"

namespace orvane::lvx {

// 1 forward, -1 reversed, 0 undecided: what earlier reads of the zone say.
int OneD_Debluring::DirectionFromVotes() {
    if (!m_decodeContext) return 0;
    const bool isCode128 = m_targetFormat == BF_CODE_128;
    if (!isCode128 && m_targetFormat != BF_CODE_93 && m_targetFormat != BF_CODE_39) return 0;
    // Code 128 accepts any vote; for Code 93 and Code 39 the stronger direction needs at least 21.
    const int leastVotes = isCode128 ? INT_MIN : 21;
    for (const FormatDecodeStat& vote : *m_decodeContext) {
        const int forward = vote.confidences[0], reversed = vote.confidences[1];
        if (vote.format != m_targetFormat || std::max(forward, reversed) < leastVotes) continue;
        if (!isCode128) m_method3Done = false;
        // The first vote that qualifies decides alone: 30 against 25 gives 1, and a tie gives 0
        // without looking at later votes.
        return (forward > reversed) - (forward < reversed);
    }
    return 0;
}

int OneD_Debluring::DeblurOnedByFormat(LVX_CodeArea* /*codeArea*/, uint32_t* outTwoWidth,
                                       std::vector<ModuleCountEntry>* outEntries,
                                       std::vector<CandidateGroup>* outGroups,
                                       std::vector<DeblurredElementInfo>* outElements, int* outModuleSize,
                                       const uint64_t* /*formatMask*/, int /*dataBarArg*/,
                                       EanUpcHypothesis* hypothesis) {
    // Without an image the outputs keep their old content; without a hypothesis they are already
    // cleared when -1 is returned.
    if (!m_curImage) return -1;
    outEntries->clear();
    outGroups->clear();
    outElements->clear();
    *outTwoWidth = 0;
    *outModuleSize = 0;
    if (!hypothesis) return -1;
    return ReadEanUpcHypothesis(*this, *hypothesis, *outEntries, *outElements, *outModuleSize) ? 0 : -1;
}

}  // namespace orvane::lvx
