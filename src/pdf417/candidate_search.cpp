/*
 * Tries to correct and decode a symbol with its best values, then swaps doubtful codewords for
 * lower-ranked ones until an attempt decodes. Two steps call each other: one replaces a single
 * codeword at the current rank, the other fixes a set of codewords at that rank and goes one rank
 * deeper for the rest. Both work on the caller's codewords in place and undo what failed, so these
 * are corrected on success and as they came after a failure. A shared count of failures and the
 * hints' stop flag bound the effort.
 */
#include "pdf417/candidate_search.h"

#include <algorithm>

#include "pdf417/pdf417_types.h"
#include "pipeline/decode_hints.h"
#include "platform/base/ovdatapriorselector.h"

namespace matrixcore::pdf417 {
namespace {

class CandidateSearch {
public:
    CandidateSearch(const CorrectionRequest& request, const CodewordDoubts& doubts, CodewordVector& codewords)
        : mRequest(request), mDoubts(doubts), mCodewords(codewords) {
        for (const CodewordCandidate& candidate : doubts.candidates) {
            mMostValues = std::max(mMostValues, candidate.values.size());
        }
    }

    OVRef<DecoderResult> Run() {
        const int count = static_cast<int>(mCodewords.size()), checkWords = mRequest.checkWords;
        // Erasures meet two limits, here and in Attempt, and the lower one counts: with 32 check
        // words 30 are allowed here, but 32 / 2 + 3 = 19 there.
        if (count < 3 || checkWords > count || static_cast<int>(mDoubts.erasures.size()) > checkWords - 2 ||
            count > kMostCodewords) {
            return {};
        }
        OVRef<DecoderResult> result = Attempt();
        if (!result && !mDoubts.candidates.empty()) result = SearchLevel(0);
        return result;
    }

private:
    // Shared by all levels, so going deeper brings no further attempts.
    static constexpr int kMostFailures = 102;

    bool IsStopped() const { return mRequest.hints && mRequest.hints->skip; }
    bool IsOver() const { return mFailures >= kMostFailures || IsStopped(); }

    OVRef<DecoderResult> Attempt() {
        constexpr int kMostCheckWords = 512, kSpareErasures = 3;
        const int checkWords = mRequest.checkWords;
        if (IsStopped() || checkWords > kMostCheckWords ||
            static_cast<int>(mDoubts.erasures.size()) > checkWords / 2 + kSpareErasures) {
            return {};
        }
        // Correction may change the vector and decoding still fail, so it gets a copy.
        CodewordVector corrected = mCodewords;
        int errors = 0;
        const ErrorCorrection correction(ModulusGF::PDF417_GF, mRequest.reserve);
        if (!correction.decode(corrected, checkWords, mDoubts.erasures, &errors)) return {};
        const OVRef<DecoderResult> result = mRequest.decode(corrected);
        if (!result) return {};
        const int count = static_cast<int>(corrected.size());
        result->setErrorCapacity(count);
        result->setErrorsCorrected(errors);
        result->setErasures(static_cast<int>(mDoubts.erasures.size()));
        result->setDataCodewords(count - checkWords);
        mCodewords = std::move(corrected);
        return result;
    }

    bool MayReplace(size_t candidate, size_t rank) const {
        return mDoubts.candidates[candidate].values.size() > rank &&
               std::find(mFixed.begin(), mFixed.end(), candidate) == mFixed.end();
    }

    // Each level takes its values one rank farther down.
    OVRef<DecoderResult> SearchLevel(size_t level) {
        const size_t rank = level + 1;
        for (size_t i = 0; i < mDoubts.candidates.size() && !IsOver(); ++i) {
            if (!MayReplace(i, rank)) continue;
            // Stays valid while attempts fail; success replaces the whole vector, and the
            // reference isn't used after that.
            std::pair<int, int>& codeword = mCodewords[mDoubts.candidates[i].codeword];
            const std::pair<int, int> previous = codeword;
            // Candidates keep no symbols for their values, so it is set to 0.
            codeword = {mDoubts.candidates[i].values[rank], 0};
            if (const OVRef<DecoderResult> result = Attempt()) return result;
            codeword = previous;
            ++mFailures;
        }
        // With at most 3 values, level 0 takes the second, level 1 the third, and there it ends.
        const bool isDeepest = rank + 1 >= mMostValues;
        return isDeepest ? OVRef<DecoderResult>() : SearchBesideFixedSets(level);
    }

    OVRef<DecoderResult> SearchBesideFixedSets(size_t level) {
        const size_t rank = level + 1;
        orvane::OVDataPriorSelector selector;
        selector.Init(static_cast<int>(mDoubts.candidates.size()));
        while (!IsOver() && !selector.UpdateFixedIndex()) {
            const std::vector<int>& set = selector.fixedIndexes;
            // Skips sets with a codeword that has no value of this rank or is held by an outer
            // level already; the loop's condition then moves on to the next set.
            if (!std::all_of(set.begin(), set.end(), [&](int i) { return MayReplace(i, rank); })) continue;
            const CodewordVector previous = mCodewords;
            for (int i : set) {
                const CodewordCandidate& candidate = mDoubts.candidates[i];
                mCodewords[candidate.codeword] = {candidate.values[rank], 0};
                mFixed.push_back(i);
            }
            if (const OVRef<DecoderResult> result = SearchLevel(level + 1)) return result;
            // Only this level's entries go; those of outer levels stand before them.
            mFixed.resize(mFixed.size() - set.size());
            mCodewords = previous;
        }
        return {};
    }

    const CorrectionRequest& mRequest;
    const CodewordDoubts& mDoubts;
    CodewordVector& mCodewords;
    std::vector<size_t> mFixed;
    size_t mMostValues = 0;
    int mFailures = 0;
};

}  // namespace

// Needs at least one ranked value; a lone one is taken without becoming a candidate.
void CodewordDoubts::Add(size_t codeword, const std::vector<RankedValue>& ranked, CodewordVector& codewords) {
    codewords[codeword] = {ranked.front().value, ranked.front().symbol};
    if (ranked.size() == 1) return;
    CodewordCandidate candidate{codeword, {}, ranked[1].votes};
    for (const RankedValue& value : ranked) candidate.values.push_back(value.value);
    candidates.push_back(std::move(candidate));
}

void CodewordDoubts::SortCandidates() {
    // The more votes the second value has, the earlier it is tried; ties keep their reading order.
    std::stable_sort(candidates.begin(), candidates.end(),
                     [](const CodewordCandidate& a, const CodewordCandidate& b) { return a.priority > b.priority; });
}

OVRef<DecoderResult> SearchCandidates(const CorrectionRequest& request, const CodewordDoubts& doubts,
                                      CodewordVector& codewords) {
    return CandidateSearch(request, doubts, codewords).Run();
}

}  // namespace matrixcore::pdf417
