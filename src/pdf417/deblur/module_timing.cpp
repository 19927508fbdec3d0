/*
 * Turns the measured elements of a cell into candidate sequences of module widths and answers
 * questions about them. The constructor collects the sequences, rescales their scores and, when a
 * row is known, completes those with too few elements. The other methods only read that list, as
 * votes, codewords, edges or a deviation in length.
 */
#include "pdf417/deblur/module_timing.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numeric>

namespace matrixcore::pdf417 {
namespace {

constexpr int kNoUpperLimit = 999;

// The weakest reading gets 1.5.
void NormalizeScores(std::vector<WidthSequenceCandidate>& sequences) {
    // Scores of 0.2 and 0.5 become 1.5 and 4.5, so only the distance to the weakest one counts
    // afterwards.
    float least = kNoUpperLimit;
    for (const WidthSequenceCandidate& sequence : sequences) least = std::min(least, sequence.score);
    for (WidthSequenceCandidate& sequence : sequences) sequence.score = (sequence.score - least) * 10 + 1.5f;
}

}  // namespace

CellTiming::CellTiming(const CellElements& cell, float moduleWidth, float correction, WidthLists& narrowWidths, int row)
    : mRow(row), mSequences(FindWidthSequences(cell, moduleWidth, correction, narrowWidths)) {
    NormalizeScores(mSequences);
    // The first sequence decides for the whole list. The scores are rescaled before this, so the
    // splitting gets the new ones.
    const bool isIncomplete = !mSequences.empty() && mSequences[0].moduleCounts.size() < size_t(kBoundaries - 1);
    if (row >= 0 && isIncomplete) mSequences = SplitMergedElements(mSequences, cell, moduleWidth, row);
}

void CellTiming::Vote(BarcodeValue& votes) const {
    constexpr int kLeastVotes = 3;
    for (const WidthSequenceCandidate& sequence : mSequences) {
        if (!IsCodewordPattern(sequence.moduleCounts, mRow)) continue;
        const CodewordPair codeword = LookupCodewordBySymbol(PatternOfModuleCounts(sequence.moduleCounts));
        if (codeword.symbol < 0) continue;
        BarcodeValue::Votes& vote = votes.votes[codeword.value];
        // Rescaled scores of 1.5 and 4.5 count as 3 and 4 votes, so weak readings still have a
        // say. Sequences that give the same value add up.
        vote.count += std::max(kLeastVotes, static_cast<int>(sequence.score));
        vote.symbol = codeword.symbol;
    }
}

std::vector<std::pair<int, int>> CellTiming::CollectCodewords() const {
    std::vector<std::pair<int, int>> codewords;
    for (const WidthSequenceCandidate& sequence : mSequences) {
        const std::vector<int>& counts = sequence.moduleCounts;
        // The pattern is tested against its own cluster, as no row is needed here. The size is
        // checked before the cluster is computed.
        if (counts.size() != size_t(kBoundaries - 1) || !IsCodewordPattern(counts, ClusterOf(counts) / 3)) continue;
        const CodewordPair codeword = LookupCodewordBySymbol(PatternOfModuleCounts(counts));
        if (codeword.symbol >= 0) codewords.emplace_back(codeword.value, ClusterOf(counts));
    }
    return codewords;
}

std::vector<std::vector<int>> CellTiming::CollectEdges() const {
    std::vector<std::vector<int>> edges;
    for (const WidthSequenceCandidate& sequence : mSequences) {
        if (sequence.edges.size() == kBoundaries) edges.push_back(sequence.edges);
    }
    return edges;
}

float CellTiming::MeasureDeviation(float codewordWidth) const {
    const auto best = std::max_element(mSequences.begin(), mSequences.end(),
                                       [](const auto& a, const auto& b) { return a.score < b.score; });
    // The first of equally good readings is used. One without edges gives -1 too, which can't be
    // mistaken for a deviation, as those aren't negative.
    if (best == mSequences.end() || best->edges.empty()) return -1;
    return std::abs(codewordWidth - (best->edges.back() - best->edges.front()));
}

}  // namespace matrixcore::pdf417
