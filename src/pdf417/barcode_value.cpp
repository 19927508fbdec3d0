/*
 * Counts the votes that image rows cast for the values of one codeword and ranks them. Votes and
 * the places they were read at are kept in two maps under the same value, so code that moves or
 * erases a value has to treat both. A symbol comes along with each value; 0 means that none is
 * known yet, and a negative one keeps the value out of the ranking.
 */
#include <algorithm>

#include "pdf417/pdf417_types.h"

namespace matrixcore::pdf417 {
namespace {

// A value that lags behind the best by half or more is no alternative.
constexpr float kLeastShareOfBest = 0.5f;

// What a confirmed value gains, so that further image rows can't outvote it.
constexpr int kConfirmedVotes = 20;

}  // namespace

void BarcodeValue::AddVote(int value, int symbol, int x, int imageRow) {
    Votes& entry = votes[value];
    ++entry.count;
    if (entry.symbol == 0) entry.symbol = symbol;
    positions[value].emplace_back(x, imageRow);
}

std::vector<RankedValue> BarcodeValue::RankedValues(std::vector<Positions>* rankedPositions) const {
    int best = 0;
    for (const auto& [value, entry] : votes) {
        if (entry.symbol >= 0) best = std::max(best, entry.count);
    }
    // A lone value needs a real symbol, several need not: their votes confirm each other.
    const int leastSymbol = votes.size() == 1 ? 1 : 0;

    std::vector<RankedValue> ranked;
    if (rankedPositions) rankedPositions->clear();
    for (const auto& [value, entry] : votes) {
        // A best of 10 drops 5 and keeps 6.
        if (entry.symbol < leastSymbol || static_cast<float>(entry.count) / best <= kLeastShareOfBest) continue;
        // Only a value with fewer votes makes way, so equal ones stay in ascending order.
        const auto place = std::find_if(ranked.begin(), ranked.end(), [count = entry.count](const RankedValue& other) {
            return other.votes < count;
        });
        // The places go in first, at the same index, since inserting into the ranking invalidates
        // the iterator.
        if (rankedPositions) {
            const auto found = positions.find(value);
            rankedPositions->insert(rankedPositions->begin() + (place - ranked.begin()),
                                    found == positions.end() ? Positions() : found->second);
        }
        ranked.insert(place, {value, entry.count, entry.symbol});
    }
    return ranked;
}

void BarcodeValue::BoostVotes(const std::vector<RankedValue>& list) {
    // Taken before the loop, as the first entry added there ends the emptiness.
    const bool isEmpty = votes.empty();
    for (const RankedValue& entry : list) {
        if (isEmpty) {
            votes[entry.value] = {entry.votes, entry.symbol};
        } else if (const auto known = votes.find(entry.value); known != votes.end() && known->second.count > 0) {
            known->second.count += kConfirmedVotes;
        }
    }
}

std::map<int, BarcodeValue::Votes> BarcodeValue::MajorityCounts() const {
    int best = -1;
    for (const auto& [value, entry] : votes) best = std::max(best, entry.count);
    std::map<int, Votes> majority;
    for (const auto& [value, entry] : votes) {
        // A best of 5 needs more than 3; a best of 1 gives no majority at all.
        if (entry.count > (best + 1) / 2) majority[value] = entry;
    }
    return majority;
}

void BarcodeValue::TransferVotes(int fromValue, int toValue) {
    const auto source = votes.find(fromValue);
    if (source == votes.end() || fromValue == toValue) return;
    const Votes moved = source->second;
    const bool isKnown = votes.count(toValue) > 0;
    Votes& target = votes[toValue];
    // One vote ahead of the source, which stays beside a target that was known already.
    target.count = moved.count + 1;
    if (!isKnown) target.symbol = moved.symbol;

    Positions& targetPositions = positions[toValue];
    const Positions sourcePositions = positions[fromValue];
    targetPositions.insert(targetPositions.end(), sourcePositions.begin(), sourcePositions.end());
    if (!isKnown) {
        votes.erase(fromValue);
        positions.erase(fromValue);
    }
}

int BarcodeValue::VotePercent(int value) const {
    int total = 0;
    for (const auto& [other, entry] : votes) total += entry.count;
    const auto found = votes.find(value);
    // Rounds down: 2 of 3 votes give 66.
    return total == 0 || found == votes.end() ? 0 : found->second.count * 100 / total;
}

}  // namespace matrixcore::pdf417
