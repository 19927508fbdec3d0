/*
 * Checks that the stacked DataBar reader leaves its result empty when the module counts form no
 * symbol. Two rows of forty equal entries go in, one of them with a second candidate.
 */
#include "decode/blurred/stacked_databar_rows.h"

#include <gtest/gtest.h>

#include "deblur/bars/oned_debluring.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

TEST(StackedDataBarRows, UnreadableSegmentsLeaveTheResultAlone) {
    std::vector<std::vector<ModuleCountEntry>> rows(2, std::vector<ModuleCountEntry>(40, {1, 0}));
    std::vector<std::vector<CandidateGroup>> candidates(2, std::vector<CandidateGroup>(1));
    candidates[0][0].candidateCount = 2;
    candidates[0][0].candidates[1].moduleCounts = {1, 2, 3};
    std::vector<int> sequence;
    OVRef<matrixcore::Result> result;
    // Code 39 lies outside the two stacked formats that the reader takes.
    for (uint64_t format : {BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL, BF_GS1_DATABAR_EXPANDED_STACKED, BF_CODE_39}) {
        DecodeStackedDataBarFromSegments(result, sequence, 0, rows, candidates, static_cast<int>(format), nullptr);
        EXPECT_FALSE(result);
    }
}

}  // namespace
}  // namespace orvane::lvx
