/*
 * Lets all rows vote on each character of the unit sequence and rewrites its three candidates with
 * the outcome. For one character, the candidates of the matching units are gathered row by row,
 * characters that a row did not list are scored on that row's widths, and the sums become a
 * ranking. The scores are then spread, or replaced by match scores for add-ons. For EAN-13 formats
 * weak alternatives are pruned across the whole sequence at the end, and last of all the quality
 * goes into the hints.
 */
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <iterator>

#include "oned/characters/fragment_context.h"
#include "oned/characters/width_scoring.h"
#include "oned/oned_decoder.h"
#include "platform/base/ovlog.h"
#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

// Gaps, guards, start and stop patterns carry no character to vote on. In GS1 DataBar, finders are
// told by their element count and left out as well.
bool IsVoted(const OnedUnit& unit, uint64_t format) {
    if (unit.mKind == OUK_GAP || unit.mKind == OUK_MIDDLE_GUARD || (unit.mKind & (OUK_START | OUK_STOP))) return false;
    return !(format & BF_GS1_DATABAR) || unit.mCandidates[0].mElementCount != kFinderElements;
}

// What the rows say about one character of the sequence.
class CharacterVote {
public:
    CharacterVote(LVXOnedDecoderBase& decoder, int unitIndex)
        : mDecoder(decoder), mFormat(decoder.mBarcodeFormat), mUnit(unitIndex) {}

    void Collect() {
        for (const OVRef<LVXOnedRowDecoder>& row : mDecoder.mRows) {
            const OnedUnit* found = FindOnRow(*row);
            if (!found) continue;
            // Counted before the candidates are looked at, so a row whose unit has no usable
            // candidate still lowers the mean.
            ++mRowsMatched;
            for (const OnedPattern& candidate : found->mCandidates) {
                // The first candidate without a positive score ends the list of this row.
                if (candidate.mScore < 1) break;
                mProposals.push_back({row.get(), candidate, found->mKind});
                Add(candidate);
            }
        }
    }

    // A row may simply not have listed a character among its best ones.
    void ScoreOnOtherRows(const OnedFragmentParams& params) {
        constexpr uint64_t kNotScoredByPattern =
            BF_GS1_DATABAR | BF_CODE_11 | kAddOnFormats | BF_MATRIX_25 | kTelepenFormats;
        // For these formats the proposals of the rows alone decide.
        if (mFormat & kNotScoredByPattern) return;
        for (Voted& voted : mVoted) {
            const LVXOnedRowDecoder* seen = nullptr;
            for (size_t i = 0; i < mProposals.size(); ++i) {
                const Proposal& proposal = mProposals[i];
                const bool isOwn = proposal.pattern.mSymbolValue == voted.pattern.mSymbolValue;
                // Each row may add at most one score to a character, though it can have several
                // proposals. Collect puts a row's proposals side by side. If a row lists A, B, C,
                // then for B its A is skipped because B comes later, B itself marks the row as
                // seen, and C is skipped. For D the row is scored once, at A.
                if (!isOwn && (proposal.row == seen || IsProposedLater(i, voted.pattern.mSymbolValue))) continue;
                seen = proposal.row;
                if (isOwn) continue;
                const int score = ScoreOnRow(proposal, voted.pattern.mSymbolValue, params);
                if (score <= 0) continue;
                // The score joins the sums but not the number of proposals, so GetRanking can tell
                // rows that named the character from rows that merely fit it.
                voted.pattern.mScore += score;
                voted.pattern.mMatchScore += score;
                ++voted.scores;
            }
        }
    }

    // The mean score, the lower the fewer rows proposed the character themselves.
    std::vector<OnedPattern> GetRanking() const {
        constexpr int kDivisorOfSingleRow = 3;
        std::vector<OnedPattern> ranking;
        for (const Voted& voted : mVoted) {
            OnedPattern& pattern = ranking.emplace_back(voted.pattern);
            if (pattern.mScore == 0) continue;
            // The match score is divided by the scores that went into it, while the score below is
            // divided by all matched rows.
            pattern.mMatchScore /= voted.scores;
            // These two formats rank by the mean match score alone, without regard to the number
            // of proposals.
            if (mFormat & (BF_CODE_11 | BF_MATRIX_25)) {
                pattern.mScore = pattern.mMatchScore;
                continue;
            }
            // With a single matched row a sum of 90 becomes 30, since no other row confirms it.
            // mRowsMatched cannot be zero here, because a character gets into mVoted just from a
            // matched row.
            const int mean = pattern.mScore / (mRowsMatched == 1 ? kDivisorOfSingleRow : mRowsMatched);
            const float voteRatio = static_cast<float>(voted.proposals) / mRowsMatched;
            // Four matched rows with a sum of 240 give a mean of 60. If two of them proposed the
            // character, the ratio is 0.5 and the score 0.75 * 60 = 45; with all four it stays 60.
            pattern.mScore = static_cast<int>((voteRatio * 0.5f + 0.5f) * mean);
        }
        SortPatternsByScore(ranking);
        return ranking;
    }

private:
    struct Proposal {
        // Borrowed from the decoder's mRows, which must not change while the vote is going on.
        LVXOnedRowDecoder* row;
        OnedPattern pattern;
        int kind;
    };
    struct Voted {
        OnedPattern pattern;  // its scores are sums
        // Both start at 1, because an entry is created by its first proposal.
        int proposals = 1, scores = 1;
    };

    const OnedUnit* FindOnRow(const LVXOnedRowDecoder& row) const {
        const OnedUnit& wanted = mDecoder.mUnits[mUnit];
        // In a unit of the sequence these two are positions on the fine scale, whereas in a unit
        // of a row they are indices into the row's elements. Hence the lookup of finerStart and
        // finerLength below.
        const int first = wanted.mFirstElement, last = wanted.mLastElement;
        // A fifth of the character's width. From 1000 to 1200 the tolerance is 40, so an edge that
        // is 39 off matches and one that is 40 off does not. Below a width of 5 it drops to zero
        // and nothing matches.
        const int tolerance = static_cast<int>(std::abs(first - last) * 0.2f);
        for (int index : row.mUnitList) {
            const OnedUnit& unit = mDecoder.mUnits[index];
            if (unit.mKind != wanted.mKind) continue;
            const SegmentInfo &begin = row.mElements[unit.mFirstElement], &end = row.mElements[unit.mLastElement];
            if (std::abs(begin.finerStart - first) < tolerance &&
                std::abs(end.finerStart + end.finerLength - last) < tolerance) {
                return &unit;
            }
        }
        return nullptr;
    }

    void Add(const OnedPattern& candidate) {
        // Candidates are the same character when their symbol values agree; the text plays no
        // part.
        const auto voted = std::find_if(mVoted.begin(), mVoted.end(), [&candidate](const Voted& other) {
            return other.pattern.mSymbolValue == candidate.mSymbolValue;
        });
        if (voted == mVoted.end()) {
            mVoted.push_back({candidate});
            return;
        }
        voted->pattern.mScore += candidate.mScore;
        voted->pattern.mMatchScore += candidate.mMatchScore;
        ++voted->proposals;
        ++voted->scores;
    }

    bool IsProposedLater(size_t proposal, int value) const {
        return std::any_of(mProposals.begin() + proposal + 1, mProposals.end(), [&](const Proposal& later) {
            return later.row == mProposals[proposal].row && later.pattern.mSymbolValue == value;
        });
    }

    int ScoreOnRow(const Proposal& proposal, int value, const OnedFragmentParams& params) const {
        constexpr int kMostElements = 16;
        const std::vector<SegmentInfo>& elements = proposal.row->mElements;
        // ITF writes one character in the bars and the other in the spaces, Industrial 2 of 5 in the bars alone.
        const int stride = mFormat & (BF_ITF | BF_INDUSTRIAL_25) ? 2 : 1;
        // With a first element of 10 and a stride of 2, the first character of a pair reads
        // elements 10, 12, 14 and so on, the second 11, 13, 15.
        const int offset = proposal.kind & OUK_PAIR_SECOND ? 1 : 0;
        // The pattern may reach beyond the end of the row, so the last index is limited to it.
        const int last = std::min(proposal.pattern.mLastElement, static_cast<int>(elements.size()) - 1);
        int widths[kMostElements] = {}, count = 0;
        for (int i = proposal.pattern.mFirstElement + offset; i <= last && count < kMostElements; i += stride) {
            widths[count++] = elements[i].finerLength;
        }
        // Too few widths for a full pattern give 0, which the caller does not count as a score.
        if (count < params.elementsPerPattern) return 0;
        OnedMatchOptions options = MakeCharacterOptions(*proposal.row);
        OnedFragmentContext context = MakeFragmentContext(*proposal.row, params, options);
        return ScoreWindowAgainstRow(context, widths, value);
    }

    LVXOnedDecoderBase& mDecoder;
    uint64_t mFormat;
    int mUnit;
    int mRowsMatched = 0;
    std::vector<Proposal> mProposals;
    std::vector<Voted> mVoted;
};

// Of an add-on's digits, the one that fits best wins, however few rows proposed it.
void RankByMatchScore(OnedPattern (&candidates)[3]) {
    for (OnedPattern& candidate : candidates) {
        // The ranking is sorted and empty slots have score zero, so the first zero ends the list.
        if (candidate.mScore == 0) break;
        candidate.mScore = candidate.mMatchScore;
    }
    // Stable, so that equal match scores keep the order of the vote.
    std::stable_sort(std::begin(candidates), std::end(candidates),
                     [](const OnedPattern& a, const OnedPattern& b) { return a.mScore > b.mScore; });
}

// Moves the scores apart, so that a clear winner stands out.
void SpreadScores(OnedPattern (&candidates)[3], size_t position) {
    // Sum and best are taken before the loop, which overwrites the scores they come from.
    const int sum = candidates[0].mScore + candidates[1].mScore + candidates[2].mScore;
    const int best = std::max({candidates[0].mScore, candidates[1].mScore, candidates[2].mScore, 0});
    for (int i = 0; i < 3 && candidates[i].mScore != 0; ++i) {
        const int score = candidates[i].mScore;
        // Each score becomes the mean of itself and its squared share of the sum, times the best.
        // Scores of 80 and 20 have shares of 51 and 3 and end up at 65 and 11. A lone candidate
        // has the whole share and keeps its score. The loop ends at a score of zero, so the sum is
        // not zero here.
        const float share = static_cast<float>(score) * score * best / (static_cast<float>(sum) * sum);
        candidates[i].mScore = static_cast<int>(score * 0.5f + std::lround(share) * 0.5f);
        OVLog::m_instance.WriteTextLog(9, "decodeResult id :%d , surelyCandidatePatterns :%d,Score:%d",
                                       static_cast<int>(position), i, candidates[i].mScore);
    }
}

// Alternatives of EAN-13 and UPC-A digits that hardly anything speaks for. They only cost combinations; the best one
// stays when its digit is uncertain.
class WeakAlternatives {
public:
    explicit WeakAlternatives(OnedUnits& units) : mUnits(units) {}

    void Note(int unit) {
        constexpr int kWeakScore = 20;
        // Slot 0 is never noted, so each digit keeps its best candidate. Empty slots score zero
        // and are noted too.
        for (int slot : {1, 2}) {
            if (mUnits[unit].mCandidates[slot].mScore < kWeakScore) mSlots.emplace_back(unit, slot);
        }
    }

    void Prune() {
        constexpr int kUncertainLead = 30;
        // A single weak slot costs little and stays.
        if (mSlots.size() < 2) return;
        // The order must be settled before any slot is cleared, because ScoreOf reads the live
        // candidates.
        std::stable_sort(mSlots.begin(), mSlots.end(),
                         [this](const Slot& a, const Slot& b) { return ScoreOf(a) > ScoreOf(b); });
        if (ScoreOf(mSlots[0]) == ScoreOf(mSlots[1]) && BestScoreOf(mSlots[0]) < BestScoreOf(mSlots[1])) {
            std::swap(mSlots[0], mSlots[1]);
        }
        // An alternative with 15 stays if the best candidate of its digit has less than 45. All
        // other noted slots are cleared.
        const bool keepsFirst = BestScoreOf(mSlots[0]) < ScoreOf(mSlots[0]) + kUncertainLead;
        for (size_t i = keepsFirst ? 1 : 0; i < mSlots.size(); ++i) At(mSlots[i]) = OnedPattern();
    }

private:
    using Slot = std::pair<int, int>;  // unit, candidate
    OnedPattern& At(const Slot& slot) const { return mUnits[slot.first].mCandidates[slot.second]; }
    int ScoreOf(const Slot& slot) const { return At(slot).mScore; }
    int BestScoreOf(const Slot& slot) const { return mUnits[slot.first].mCandidates[0].mScore; }

    OnedUnits& mUnits;
    std::vector<Slot> mSlots;
};

void ReportQuality(const LVXOnedDecoderBase& decoder, DecodeHints& hints) {
    int covered = 0, scores = 0, count = 0;
    for (int index : decoder.mUnitSequence) {
        const OnedUnit& unit = decoder.mUnits[index];
        // Units without a positive score count neither as covered nor in the mean.
        if (unit.mScore <= 0) continue;
        covered += unit.mLastElement - unit.mFirstElement;
        scores += unit.mCandidates[0].mScore;
        ++count;
    }
    // The units of the sequence hold positions on the fine scale, so their widths add up to a part
    // of kFineRowLength.
    hints.coveredFraction = static_cast<float>(covered) / kFineRowLength;
    hints.meanBestScore = count > 0 ? scores / count : 0;
}

}  // namespace

void LVXOnedDecoder::VoteCandidatePatterns() {
    WeakAlternatives weakAlternatives(mUnits);
    bool isBehindGuard = false;
    for (size_t position = 0; position < mUnitSequence.size(); ++position) {
        const int index = mUnitSequence[position];
        // Has to come before the test below, which skips the guard itself. The characters behind
        // it use other fragment parameters.
        if (mUnits[index].mKind == OUK_MIDDLE_GUARD) isBehindGuard = true;
        if (!IsVoted(mUnits[index], mBarcodeFormat)) continue;

        CharacterVote vote(*this, index);
        vote.Collect();
        vote.ScoreOnOtherRows(GetFragmentParams(isBehindGuard, 0, 0));

        OnedPattern(&candidates)[3] = mUnits[index].mCandidates;
        // Clearing must wait until the vote is over, because the vote reads these units. The
        // auxiliary value stays with its slot, whichever character moves in.
        for (OnedPattern& candidate : candidates) {
            const int auxValue = candidate.mAuxValue;
            candidate = {};
            candidate.mAuxValue = auxValue;
        }
        std::vector<OnedPattern> ranking = vote.GetRanking();
        // The ranking can hold more characters than there are slots, and copying them all would
        // write past the array. With fewer, the remaining slots stay empty.
        if (ranking.size() > std::size(candidates)) ranking.resize(std::size(candidates));
        std::copy(ranking.begin(), ranking.end(), candidates);
        if (mBarcodeFormat == kAddOnFormats) {
            RankByMatchScore(candidates);
        } else {
            SpreadScores(candidates, position);
        }
        // Noted after the scores were spread, so the limit for weak ones applies to the new
        // values: 20 beside 80 has become 11 by now.
        if (mBarcodeFormat & kEan13Formats) weakAlternatives.Note(index);
    }
    // Runs after the loop because it compares the alternatives of all digits. For other formats
    // nothing was noted and it returns at once.
    weakAlternatives.Prune();
    // Comes last, so that the mean is taken from the voted scores.
    if (mHints) ReportQuality(*this, *mHints);
}

}  // namespace orvane::lvx
