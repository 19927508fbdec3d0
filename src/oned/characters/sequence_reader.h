#pragma once

#include <cstdint>
#include <vector>

#include "oned/characters/character_candidates.h"
#include "oned/oned_records.h"

namespace orvane::lvx {

class LVXOnedDecoderBase;

constexpr uint8_t kNoCharacter = 10;  // in a pattern's text

// Takes the characters of a complete unit sequence one after another, each as the candidate that the choices name, and
// keeps the figures that the score of the text is made of.
class SequenceReader {
public:
    SequenceReader(const LVXOnedDecoderBase& decoder, const std::vector<int>& choices, std::vector<int>& moduleCounts);

    bool HasCharacters() const { return GetCharacterCount() > 0; }  // between a start and a stop unit
    int GetUnitCount() const;
    int GetCharacterCount() const { return GetUnitCount() - 2; }
    const OnedUnit& GetUnit(int position) const;
    const OnedPattern& GetStart() const { return GetUnit(0).mCandidates[0]; }
    const OnedPattern& GetStop() const { return GetUnit(GetUnitCount() - 1).mCandidates[0]; }

    const OnedPattern* Read(int position);  // null when the unit has no candidate
    // `spaceBehind` above 0 is added after each count.
    void AppendModules(const OnedPattern& pattern, int count, int spaceBehind = 0);
    // The start or stop pattern, which the settings may have replaced by one of another length.
    void AppendEnd(const OnedPattern& end, int usualCount, int spaceBehind = 0);

    int GetLowestScore() const { return mLowestScore; }  // start and stop included
    int GetEndScore() const { return (GetStart().mScore + GetStop().mScore) >> 1; }
    int GetMeanScore() const;  // of the characters read
    int GetLastScore() const { return mScores.empty() ? 0 : mScores.back(); }
    int CountBelow(int score) const;

private:
    const LVXOnedDecoderBase& mDecoder;
    CandidateChooser mChooser;
    std::vector<int>& mModuleCounts;
    std::vector<int> mScores;
    int mLowestScore = 0;
};

// A score less the share of it that weak characters cost.
int LessenForWeakCharacters(int score, double share, int weakCharacters, int characters);

// How far the confidence of a text with check characters is raised: the better its last character was read, the more.
float FactorOfCheckedText(const SequenceReader& reader);

// Scores gain a little on a zone as it was printed, and not on one that a network sharpened.
bool IsReadAsPrinted(const LVXOnedDecoderBase& decoder);

}  // namespace orvane::lvx
