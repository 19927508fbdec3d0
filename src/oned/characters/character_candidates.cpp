/*
 * Picks the likely characters of a window and turns the units of a symbol into text. Matched
 * patterns are sorted by score and the best go into the slots of a unit, through
 * KeepBestCandidates or FindStartCandidates; the latter goes through the pattern table when
 * MatchCharacterWindow asks for it. DecodeCharacters walks the units with a list of choices,
 * collects text and module counts, and has the check characters verified before it works out a
 * score. A score of 0 marks an empty slot.
 */
#include "oned/characters/character_candidates.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <numeric>

#include "oned/characters/sequence_reader.h"
#include "oned/characters/width_scoring.h"
#include "oned/oned_decoder_base.h"

namespace orvane::lvx {
namespace {

// Positions of `count` widths, each second one from `first` on when `stride` is 2.
void SortByWidth(const int* widths, int first, int stride, int count, int* order) {
    // An insertion sort that moves an entry only past strictly narrower ones, so equal widths keep
    // their order: 2, 3, 3, 1 give the positions 1, 2, 0, 3.
    for (int i = 0; i < count; ++i) {
        const int position = first + i * stride;
        int place = i;
        for (; place > 0 && widths[order[place - 1]] < widths[position]; --place) order[place] = order[place - 1];
        order[place] = position;
    }
}

}  // namespace

int CountCandidates(const OnedUnit& unit) {
    const auto isFilled = [](const OnedPattern& pattern) { return pattern.mScore != 0; };
    return static_cast<int>(std::count_if(std::begin(unit.mCandidates), std::end(unit.mCandidates), isFilled) +
                            std::count_if(std::begin(unit.mAltCandidates), std::end(unit.mAltCandidates), isFilled));
}

// Empty slots are passed over in the count: with slots 0 and 2 and the first alternative filled,
// choice 1 is slot 2. Null if no slot is filled. The pointer leads into the unit and lasts no
// longer than it.
const OnedPattern* GetCandidate(const OnedUnit& unit, int choice) {
    const OnedPattern* first = nullptr;
    int index = 0;
    for (const auto& triple : {unit.mCandidates, unit.mAltCandidates}) {
        for (int i = 0; i < 3; ++i) {
            if (triple[i].mScore == 0) continue;
            if (index++ == choice) return &triple[i];
            if (!first) first = &triple[i];
        }
    }
    return first;
}

// A unit with fewer than two candidates uses up no choice, while a choice that is too high is used
// up and gives 0. The choices 1, 2 for units of 1, 3 and 2 candidates become 0, 1, 0. The list
// thus fits only units that are visited in the same order.
int CandidateChooser::NextChoice(const OnedUnit& unit) {
    const int count = CountCandidates(unit);
    if (count < 2 || mTaken >= mChoices.size()) return 0;
    const int choice = mChoices[mTaken++];
    return choice < count ? choice : 0;
}

// The last element is counted from the window's first one, not from the start of the row. mValues
// must have room for the elements.
void AddCandidate(std::vector<OnedPattern>& candidates, const int* modules, int elements, int value, int score) {
    OnedPattern& candidate = candidates.emplace_back();
    std::copy_n(modules, elements, candidate.mValues);
    candidate.mElementCount = elements;
    candidate.mLastElement = elements - 1;
    candidate.mSymbolValue = value;
    candidate.mScore = candidate.mMatchScore = score;
}

// Slots beyond the kept candidates aren't cleared, so the unit has to come with empty ones.
bool KeepBestCandidates(std::vector<OnedPattern>& candidates, OnedUnit& unit) {
    if (candidates.empty()) return false;
    SortPatternsByScore(candidates);
    const int best = candidates.front().mScore;
    for (size_t i = 0; i < candidates.size() && i < std::size(unit.mCandidates); ++i) {
        // With a best score of 80, 41 stays and 40 goes. The list is sorted, so the first that
        // fails ends it.
        if (2 * candidates[i].mScore <= best) break;
        unit.mCandidates[i] = candidates[i];
    }
    unit.mKind = OUK_CHARACTER;
    unit.mScore = best;
    return true;
}

void SortElementWidths(const int* widths, int count, int* order) { SortByWidth(widths, 0, 1, count, order); }

// order holds positions in the whole character, not within a colour: for six elements, bars at
// places 0 to 2 and spaces at 3 to 5, on which CheckStopPosition relies.
void ClusterElementWidths(const int* widths, int evenCount, int oddCount, int* order) {
    SortByWidth(widths, 0, 2, evenCount, order);
    SortByWidth(widths, 1, 2, oddCount, order + evenCount);
}

bool CheckStopPosition(const int* rankRow, const int* order, const int* modules, bool isSmallModule) {
    // Places in the order: the element that is tested, the widest of its colour, and the neighbours in rank whose
    // difference tells whether the order is certain.
    struct Rank {
        int tested, widest, wider, narrower;
    };
    // Widest bar, narrowest bar, widest space and narrowest space, in the order of the four groups
    // in rankRow.
    static constexpr Rank kRanks[] = {{0, 0, 0, 1}, {2, 0, 1, 2}, {3, 3, 3, 4}, {5, 3, 4, 5}};
    constexpr int kAny = -1, kTie = 0, kWidestCount = 4;
    for (const Rank& rank : kRanks) {
        const int kind = rankRow[0], element = rankRow[1], second = rankRow[2];
        rankRow += 3;
        const int measured = order[rank.tested];
        if (kind == kAny || measured == element) continue;
        // The order is certain if the widest element of the colour has 4 modules or the two
        // neighbours in rank differ by more than one.
        const bool isCertain = modules[order[rank.widest]] == kWidestCount ||
                               modules[order[rank.wider]] - modules[order[rank.narrower]] > 1;
        // Say bars 0, 2 and 4 have 2 modules each, the group is a tie of 2 and 4, and 0 was sorted
        // first. That contradicts the character, but not with small modules, where a difference of
        // 0 isn't certain.
        if (isSmallModule ? measured != second && isCertain : kind != kTie || measured != second) return true;
    }
    return false;
}

bool LVXIFragmentDecoder::FindStartCandidates(OnedFragmentContext& context, const CharacterWindow& window,
                                              OnedUnit& unit) const {
    constexpr int kLeastScoreGap = 5;  // between the best of a whole Code 128 table and its rivals
    const OnedFragmentParams& params = *context.params;
    if (params.patternCount < 1) return false;

    OnedPattern pattern;
    // The list belongs to the decoder and is reused from call to call, so it must be emptied
    // before patterns are added.
    std::vector<OnedPattern>& candidates = context.decoder->mWorkingLists.characters;
    candidates.clear();
    bool useTable = false;
    if (!MatchCharacterWindow(context, window, candidates, pattern, useTable)) return false;
    if (useTable) {
        if (!params.patternTable) return false;
        pattern.mElementCount = params.elementsPerPattern;
        // Each row adds at most one candidate, so one character can't take several slots.
        for (int row = 0; row < params.patternCount; ++row) {
            pattern.mWidthTable = params.patternTable + static_cast<ptrdiff_t>(row) * params.elementsPerPattern;
            pattern.mSymbolValue = row;
            AppendBestMatch(context, window, pattern, candidates);
        }
    }
    if (candidates.empty()) return false;

    SortPatternsByScore(candidates);
    const int best = candidates.front().mScore;
    const bool dropsRivals = useTable && context.options->format == BF_CODE_128;
    for (size_t i = 0; i < candidates.size() && i < std::size(unit.mCandidates); ++i) {
        // With a best score of 80, 75 stays and 74 ends the list. Other formats, and matches made
        // without the table, fill the slots whatever the distance.
        if (dropsRivals && candidates[i].mScore < best - kLeastScoreGap) break;
        unit.mCandidates[i] = candidates[i];
    }
    unit.mKind = OUK_CHARACTER;
    unit.mScore = best;
    return true;
}

// Of the matches that one pattern adds, the first stays; candidates from earlier patterns aren't
// touched. A matcher that returns true must have added at least one, or the erase would begin
// beyond the end.
bool LVXIFragmentDecoder::AppendBestMatch(OnedFragmentContext& context, const ElementWidths& elements,
                                          const OnedPattern& pattern, std::vector<OnedPattern>& candidates) {
    const size_t earlier = candidates.size();
    const bool isMatched = context.options->edgeMode
                               ? MatchPatternForward(context, elements, 0, pattern, candidates, 2, false)
                               : MatchPatternAt(context, elements, 0, pattern, candidates, 2);
    if (isMatched) candidates.erase(candidates.begin() + static_cast<ptrdiff_t>(earlier) + 1, candidates.end());
    return isMatched;
}

void LVXIFragmentDecoder::MatchCharacterLoosely(std::vector<OnedPattern>& patterns, OnedFragmentContext& context,
                                                const int* widths, int, const int*, const float*) const {
    const OnedFragmentParams& params = *context.params;
    // At a module width of 10, two elements may be off by 10 each, which makes 20, but a single
    // one off by 20 is too much.
    const int allowed = 2 * context.options->moduleWidth;
    // The character that leads the list already isn't added a second time.
    const int present = patterns.empty() ? -1 : patterns.front().mSymbolValue;
    const int count = params.elementsPerPattern;
    for (int row = 0; row < params.patternCount; ++row) {
        if (row == present) continue;
        const int* modules = params.patternTable + static_cast<ptrdiff_t>(row) * count;
        int difference = 0;
        bool isClose = true;
        for (int i = 0; i < count && isClose; ++i) {
            const int single = std::abs(widths[i] - modules[i] * context.options->moduleWidth);
            difference += single;
            isClose = single < allowed && difference <= allowed;
        }
        if (isClose) std::copy_n(modules, count, patterns.emplace_back().mValues);
    }
}

namespace {

// How the codes without rules of their own lay out their module counts.
struct SymbolLayout {
    int startElements, stopElements;
    bool hasGaps;        // between characters
    bool hasThinSpaces;  // bars alone carry the data
    bool isInterleaved;
};

// Formats not named here get a start and a stop of three elements and neither gaps nor pairs.
SymbolLayout LayoutOf(uint64_t format) {
    switch (format) {
        case BF_MATRIX_25:
            return {5, 5, true, false, false};
        case BF_CODABAR:
            return {7, 7, true, false, false};
        case BF_ITF:
            return {4, 3, false, false, true};
        case BF_INDUSTRIAL_25:
            return {3, 3, false, true, false};
        default:
            return {3, 3, false, false, false};
    }
}

// The first character of a pair has the bars, the second the spaces between them.
void AppendInterleaved(const OnedPattern& pattern, bool isFirst, std::vector<int>& moduleCounts) {
    // The first character leaves zeros for the spaces: 1, 1, 3 becomes 1, 0, 1, 0, 3, 0. The
    // second, 3, 1, 1, fills them: 1, 3, 1, 1, 3, 1. So the two must come one right after the
    // other.
    const int count = pattern.mElementCount;
    if (isFirst) {
        for (int i = 0; i < count; ++i) moduleCounts.insert(moduleCounts.end(), {pattern.mValues[i], 0});
        return;
    }
    const size_t pairStart = moduleCounts.size() - std::min<size_t>(moduleCounts.size(), 2 * count);
    for (int i = 0; i < count && pairStart + 2 * i + 1 < moduleCounts.size(); ++i) {
        moduleCounts[pairStart + 2 * i + 1] = pattern.mValues[i];
    }
}

}  // namespace

bool LVXIFragmentDecoder::DecodeCharacters(LVXOnedDecoderBase* decoder, std::string& text, std::string& rawText,
                                           const std::vector<int>& choices, std::vector<int>& moduleCounts, bool&,
                                           int& score, int& meanScore) const {
    constexpr int kWeakScore = 50;
    const uint64_t format = decoder->mBarcodeFormat;
    const SymbolLayout layout = LayoutOf(format);
    text.clear();
    moduleCounts.clear();
    // The reader holds moduleCounts too, so what it appends and what is pushed here go into one
    // list and must keep the order of the symbol.
    SequenceReader reader(*decoder, choices, moduleCounts);
    if (!reader.HasCharacters()) return false;

    const int thinSpace = layout.hasThinSpaces ? 1 : 0;
    reader.AppendEnd(reader.GetStart(), layout.startElements, thinSpace);
    // One gap follows the start and one each character, so the last of them stands before the
    // stop.
    if (layout.hasGaps) moduleCounts.push_back(1);
    for (int position = 1; position <= reader.GetCharacterCount(); ++position) {
        const OnedPattern* character = reader.Read(position);
        if (!character) return false;
        if (layout.isInterleaved) {
            AppendInterleaved(*character, position % 2 == 1, moduleCounts);
        } else {
            reader.AppendModules(*character, character->mElementCount, thinSpace);
        }
        if (layout.hasGaps) moduleCounts.push_back(1);
        // A character without text still has its modules in the list.
        if (character->mText[0] != kNoCharacter) text += static_cast<char>(character->mText[0]);
    }
    // The check comes before the scores and the stop, and a failure takes the collected counts
    // back. rawText is copied after it and so equals text.
    if (!VerifyCheckCharacters(decoder, text, 0)) {
        moduleCounts.clear();
        return false;
    }

    rawText = text;
    meanScore = reader.GetMeanScore();
    const bool hasTwoWidths = format == BF_ITF || format == BF_INDUSTRIAL_25;
    // The lowest score weighs most, so that one bad character shows: with two widths, a mean of 80
    // and a lowest of 60 give 16 + 48 = 64. For those formats the score of the ends isn't counted.
    score =
        static_cast<int>(hasTwoWidths ? 0.2 * meanScore + 0.8 * reader.GetLowestScore()
                                      : 0.3 * meanScore + 0.4 * reader.GetLowestScore() + 0.3 * reader.GetEndScore());
    score = LessenForWeakCharacters(score, 0.5, reader.CountBelow(kWeakScore), reader.GetCharacterCount());
    reader.AppendEnd(reader.GetStop(), layout.stopElements, thinSpace);
    if (layout.hasThinSpaces) moduleCounts.pop_back();
    return !text.empty();
}

}  // namespace orvane::lvx
