/*
 * Walks through a decoder's unit sequence, picks one candidate for each unit and collects scores
 * and module counts on the way. The module counts go straight into the caller's list, while the
 * scores stay in the reader for the mean, the lowest and the count of weak characters. Helpers
 * below turn such figures into a final score or confidence factor.
 */
#include "oned/characters/sequence_reader.h"

#include <algorithm>
#include <numeric>

#include "oned/oned_decoder_base.h"

namespace orvane::lvx {

SequenceReader::SequenceReader(const LVXOnedDecoderBase& decoder, const std::vector<int>& choices,
                               std::vector<int>& moduleCounts)
    : mDecoder(decoder), mChooser(choices), mModuleCounts(moduleCounts) {
    constexpr size_t kCountsPerUnit = 10;
    // The list is only appended to, so counts that it already holds stay in front. Reader and
    // caller share it by reference, and it must outlive the reader, as must the decoder.
    mModuleCounts.reserve(kCountsPerUnit * decoder.mUnitSequence.size());
    mScores.reserve(decoder.mUnitSequence.size());
    // The ends are never passed through Read for this figure, so they set its first value; an
    // empty sequence has no ends to look at and keeps 0.
    if (!decoder.mUnitSequence.empty()) mLowestScore = std::min(GetStart().mScore, GetStop().mScore);
}

int SequenceReader::GetUnitCount() const { return static_cast<int>(mDecoder.mUnitSequence.size()); }

const OnedUnit& SequenceReader::GetUnit(int position) const {
    return mDecoder.mUnits[mDecoder.mUnitSequence[position]];
}

const OnedPattern* SequenceReader::Read(int position) {
    const OnedPattern* candidate = mChooser.Next(GetUnit(position));
    // A unit without a candidate leaves the scores and the lowest score untouched.
    if (!candidate) return nullptr;
    mScores.push_back(candidate->mScore);
    mLowestScore = std::min(mLowestScore, candidate->mScore);
    return candidate;
}

void SequenceReader::AppendModules(const OnedPattern& pattern, int count, int spaceBehind) {
    // Values 1, 3, 1 with a space of 1 become 1 1 3 1 1 1.
    for (int i = 0; i < count; ++i) {
        mModuleCounts.push_back(pattern.mValues[i]);
        if (spaceBehind > 0) mModuleCounts.push_back(spaceBehind);
    }
}

void SequenceReader::AppendEnd(const OnedPattern& end, int usualCount, int spaceBehind) {
    AppendModules(end, mDecoder.mHasCustomPatterns ? end.mElementCount : usualCount, spaceBehind);
}

int SequenceReader::GetMeanScore() const {
    // Whole numbers: 80 and 81 give 80.
    return mScores.empty() ? 0 : std::accumulate(mScores.begin(), mScores.end(), 0) / static_cast<int>(mScores.size());
}

int SequenceReader::CountBelow(int score) const {
    return static_cast<int>(std::count_if(mScores.begin(), mScores.end(), [score](int s) { return s < score; }));
}

int LessenForWeakCharacters(int score, double share, int weakCharacters, int characters) {
    // Score 80, share 0.5 and 2 weak of 10 characters give 80 - 8 = 72. `characters` must be above
    // 0.
    return static_cast<int>(score - share * score * weakCharacters / characters);
}

// A last score of 100 gives 1.5, one of 50 about 1.25, and 0, also when nothing was read, about 1.
float FactorOfCheckedText(const SequenceReader& reader) { return (0.67f + 0.33f * reader.GetLastScore() / 100) * 1.5f; }

bool IsReadAsPrinted(const LVXOnedDecoderBase& decoder) {
    return decoder.mSource.area && !decoder.mSource.area->deblurredArea;
}

}  // namespace orvane::lvx
