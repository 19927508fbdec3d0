/*
 * Picks one result for a zone from several reads and joins an article number with its add-on.
 * Doubtful Industrial 2 of 5 reads are weakened or removed first; then equal texts count as votes,
 * weak partial results go, and the rest is sorted by confidence plus votes. PDF417 zones can end
 * earlier, with a certain result or, without any agreement, with the earliest one. The steps
 * change confidence, vote counts and order in the caller's list, so a second run over the same
 * list starts from other values.
 */
#include "main/lvx_main/entry/candidate_choice.h"

#include <algorithm>

#include "main/lvx_main/entry/add_on_join.h"
#include "pipeline/decoded_barcode.h"
#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

using Candidate = OVRef<LVXDecodeResultAndTransformMat>;
using Candidates = std::vector<Candidate>;
constexpr size_t kLongestAddOn = 5;

const std::string& TextOf(const Candidate& candidate) { return candidate->result->payload.text; }
uint64_t FormatOf(const Candidate& candidate) { return candidate->result->payload.format; }

template <class Test>
void RemoveUntilOneIsLeft(Candidates& candidates, const Test& isRemoved) {
    // The index stays after an erase, as the next candidate moves into its place. If the test fits
    // all of them, the last one survives, so a filled list does not become empty.
    for (size_t i = 0; i < candidates.size() && candidates.size() > 1;) {
        if (isRemoved(candidates[i])) {
            candidates.erase(candidates.begin() + static_cast<std::ptrdiff_t>(i));
        } else {
            ++i;
        }
    }
}

// Every Code 39 symbol holds bars that look like Industrial 2 of 5.
void HalveIndustrial25BesideCode39(Candidates& candidates) {
    const bool hasCode39 = std::any_of(candidates.begin(), candidates.end(),
                                       [](const Candidate& c) { return (FormatOf(c) & kCode39Formats) != 0; });
    if (!hasCode39) return;
    for (const Candidate& candidate : candidates) {
        if (FormatOf(candidate) != BF_INDUSTRIAL_25) continue;
        // This has to come before the votes: 50 becomes 25, which is below the 30 that AddVotes
        // asks for.
        candidate->result->SetConfidence(candidate->result->GetConfidence() / 2);
    }
}

struct Votes {
    std::vector<int> counts;  // other candidates with the same text
    Candidate certain;        // a PDF417 result without any doubt ends the counting
};

Votes CountVotes(const Candidates& candidates) {
    // The counts run parallel to the list: the texts A, B, A give 1, 0, 1. The order of the
    // candidates must not change until AddVotes has used them.
    Votes votes{std::vector<int>(candidates.size()), {}};
    for (size_t i = 0; i < candidates.size(); ++i) {
        if (candidates[i]->result->GetConfidence() == 100 && FormatOf(candidates[i]) == BF_PDF417) {
            votes.certain = candidates[i];
            break;
        }
        for (size_t j = 0; j < candidates.size(); ++j) {
            if (j != i && TextOf(candidates[j]) == TextOf(candidates[i])) ++votes.counts[i];
        }
    }
    return votes;
}

Candidate FindEarliest(const Candidates& candidates) {
    // Needs at least one candidate. Of equal order values the first in the list wins.
    return *std::min_element(candidates.begin(), candidates.end(), [](const Candidate& a, const Candidate& b) {
        return a->result->resultOrderValue < b->result->resultOrderValue;
    });
}

void AddVotes(const Candidates& candidates, const Votes& votes) {
    constexpr int kLeastConfidence = 30;
    for (size_t i = 0; i < candidates.size(); ++i) {
        if (candidates[i]->result->GetConfidence() >= kLeastConfidence) {
            candidates[i]->result->occurrenceCount += votes.counts[i];
        }
    }
}

// A result with a row range must be clearly surer than one of the whole code.
void RemoveWeakPartialResults(Candidates& candidates) {
    constexpr int kLead = 10;
    int best = 0;
    for (const Candidate& candidate : candidates) {
        if (!candidate->result->resultFieldSet) best = std::max(best, candidate->result->GetConfidence());
    }
    // With a best whole result of 60, a partial one of 69 goes and one of 70 stays. Without a
    // whole result best is 0, so just those below 10 go.
    RemoveUntilOneIsLeft(candidates, [best](const Candidate& candidate) {
        return candidate->result->resultFieldSet && candidate->result->GetConfidence() < best + kLead;
    });
}

void SortBySupport(Candidates& candidates) {
    // One occurrence weighs as much as one point of confidence: 60 with a count of 2 stands before
    // 61 with a count of 0. Equal sums keep their order.
    const auto support = [](const Candidate& c) { return c->result->GetConfidence() + c->result->occurrenceCount; };
    std::stable_sort(candidates.begin(), candidates.end(),
                     [&support](const Candidate& a, const Candidate& b) { return support(a) > support(b); });
}

// The joined result stands first, with the transform of the picture that its main part was read from.
void JoinMainAndAddOn(Candidates& candidates) {
    const auto addOn = std::find_if(candidates.begin(), candidates.end(), [](const Candidate& c) {
        return TextOf(c).size() <= kLongestAddOn && (FormatOf(c) & kAddOnFormats);
    });
    const auto main = std::find_if(candidates.begin(), candidates.end(),
                                   [](const Candidate& c) { return (FormatOf(c) & kEanUpcFormats) != 0; });
    if (addOn == candidates.end() || main == candidates.end()) return;
    // A main text with a dash counts as joined already and is moved to the front unchanged.
    const bool isJoined = TextOf(*main).find('-') != std::string::npos;
    if (!isJoined) JoinAddOn(*(*main)->result, *(*addOn)->result);
    std::iter_swap(candidates.begin(), main);
}

}  // namespace

OVRef<LVXDecodeResultAndTransformMat> ChooseCandidateResult(Candidates& candidates,
                                                            const BarcodeFormatContainer& zoneFormats) {
    constexpr size_t kShortestIndustrial25 = 4;
    if (candidates.empty()) return {};
    HalveIndustrial25BesideCode39(candidates);
    RemoveUntilOneIsLeft(candidates, [](const Candidate& c) {
        return FormatOf(c) == BF_INDUSTRIAL_25 && TextOf(c).size() < kShortestIndustrial25;
    });
    if (candidates.size() > 1) {
        const Votes votes = CountVotes(candidates);
        if (zoneFormats.IsFormat(BFG_PDF417)) {
            // Both exits here come before votes and sorting, so the list keeps its order.
            if (votes.certain) return votes.certain;
            const bool agree = std::any_of(votes.counts.begin(), votes.counts.end(), [](int n) { return n > 0; });
            if (!agree) return FindEarliest(candidates);
        }
        AddVotes(candidates, votes);
        RemoveWeakPartialResults(candidates);
        SortBySupport(candidates);
    }
    const DecodeBarcodeObject& first = *candidates.front()->result;
    if (first.payload.format != kEanUpcFormats || first.extendedResults.size() <= 1) JoinMainAndAddOn(candidates);
    return candidates.front();
}

}  // namespace orvane::lvx
