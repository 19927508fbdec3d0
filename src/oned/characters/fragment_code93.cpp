/*
 * Turns the measured widths of Code 93 bars and spaces into characters, and those into the final
 * text. A window of six widths is reduced to a module width, an order of its elements and a
 * balance key; the key picks the few table rows that are scored as candidates. Later,
 * DecodeCharacters strings the chosen characters together, tests the two check characters,
 * resolves the shifts and works out a score. A row number in the pattern table is at the same time
 * the character's value and its place in the character set, so these tables must keep one order.
 */
#include "oned/characters/fragment_code93.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <string_view>

#include "oned/characters/character_candidates.h"
#include "oned/characters/fragment_selection.h"
#include "oned/characters/full_ascii.h"
#include "oned/characters/pattern_table.h"
#include "oned/characters/sequence_reader.h"
#include "oned/oned_decoder_base.h"

namespace orvane::lvx {
namespace {

constexpr int kCharacters = 47, kElements = 6, kModules = 9;
// Row 10, for example, is 2 1 1 1 1 3 and belongs to 'A', the eleventh entry of kCharacterSet.
// Elements alternate between bar and space, beginning with a bar.
constexpr PatternTable<kCharacters, kElements> kPatterns(
    "131112 111213 111312 111411 121113 121212 121311 111114 131211 141111 211113 211212 211311 221112 221211 "
    "231111 112113 112212 112311 122112 132111 111123 111222 111321 121122 131121 212112 212211 211122 211221 "
    "221121 222111 112122 112221 122121 123111 121131 311112 311211 321111 112131 113121 211131 121221 312111 "
    "311121 122211");
constexpr RankTable<kCharacters> kRanks(kPatterns);

// The last four are the shifts ($), (%), (/) and (+).
constexpr std::string_view kCharacterSet = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ-. $/+%abcd";
constexpr char kStartStop = '*';

char ShiftOf(char character) {
    // The letters a to d index this string directly, so 'b' gives '%'. The space returned
    // otherwise means that the character is no shift.
    constexpr std::string_view kShifts = "$%/+";
    return character >= 'a' && character <= 'd' ? kShifts[character - 'a'] : ' ';
}

// A character's key tells how its halves and how its bars and spaces are balanced.
constexpr unsigned BalanceClass(float balance) {
    // Sets bit 0 for a balance above 0, bit 1 from 0 down to just above -2, and bit 2 from -2
    // down. The clamp keeps the shift count within 0 to 2: a balance of -7 counts as -3, and (2 +
    // 3) * 0.5 is cut to 2. Nine modules split into two parts always differ by an odd number, so
    // the table's own rows stay off the borders.
    return 1u << static_cast<int>((2 - std::clamp(balance, -3.0f, 1.0f)) * 0.5f);
}
// Bars against spaces take the low three bits, the halves the next three. Row 0, 1 3 1 1 1 2, has
// 3 modules of bars and 6 of spaces, so -3 and bit 2; its halves are 5 and 4, so 1 and bit 0,
// moved to bit 3. Its key is 4 + 8 = 12.
constexpr unsigned MakeKey(const int* widths, float module) {
    const int firstHalf = widths[0] + widths[1] + widths[2], secondHalf = widths[3] + widths[4] + widths[5];
    const int bars = widths[0] + widths[2] + widths[4], spaces = widths[1] + widths[3] + widths[5];
    return BalanceClass((bars - spaces) / module) | BalanceClass((firstHalf - secondHalf) / module) << 3;
}

constexpr std::array<unsigned, kCharacters> kKeys = [] {
    std::array<unsigned, kCharacters> keys{};
    for (int row = 0; row < kCharacters; ++row) keys[row] = MakeKey(kPatterns.Row(row), 1);
    return keys;
}();

// Two characters stand so near the border of their class that they are also looked for beyond it.
bool HasKey(int row, unsigned key) { return kKeys[row] == key || (row == 9 && key == 10) || (row == 6 && key == 36); }

int ValueOf(char character) { return static_cast<int>(kCharacterSet.find(character)); }

// Weights run from 1 at the last character to the largest one and begin again.
int WeightedSum(const std::string& text, size_t count, int largestWeight) {
    int sum = 0;
    for (size_t i = 0; i < count; ++i) {
        // With 22 characters and a largest weight of 20, the first two weigh 2 and 1, the third 20
        // and the last 1.
        const int weight = static_cast<int>(count - 1 - i) % largestWeight + 1;
        sum += weight * ValueOf(text[i]);
    }
    return sum % kCharacters;
}

class LVXCode93FragmentDecoder final : public LVXIFragmentDecoder {
    void FillFragmentParams(OnedFragmentParams& params, int, int) const override { params = kPatterns.Describe(); }

    bool DecodeCharacterWindow(OnedFragmentContext& context, const int* edgeWidths, const int* widths, bool&,
                               bool& scaleFlag, int&, OnedUnit& unit, OnedUnit*) const override {
        OnedMatchOptions& options = *context.options;
        // A module width that is already set is kept. Otherwise the sum of the six widths gives it
        // in whole units: a sum of 26 gives 2, and one below 9 gives 0 and ends the attempt.
        if (options.moduleWidth <= 0) {
            options.moduleWidth = std::accumulate(widths, widths + kElements, 0) / kModules;
            scaleFlag = true;
            if (options.moduleWidth <= 0) return false;
        }
        int order[kElements];
        ClusterElementWidths(widths, 3, 3, order);
        const unsigned key = MakeKey(widths, static_cast<float>(options.moduleWidth));
        return FindStartCandidates(context, {{widths, kElements, edgeWidths}, order, key}, unit);
    }

    bool MatchCharacterWindow(OnedFragmentContext& context, const CharacterWindow& window,
                              std::vector<OnedPattern>& candidates, OnedPattern& pattern,
                              bool& useTable) const override {
        constexpr int kSmallModule = 3;
        const bool isSmall = context.options->moduleWidth < kSmallModule;
        pattern.mElementCount = kElements;
        for (int row = 0; row < kCharacters; ++row) {
            // Row 9 has key 12 and is also tried for 10, where the bars look a class heavier. Row
            // 6 has key 20 and is also tried for 36, where the first half looks a class lighter.
            if (!HasKey(row, window.key)) continue;
            if (CheckStopPosition(kRanks.Row(row), window.order, kPatterns.Row(row), isSmall)) {
                continue;
            }
            pattern.mWidthTable = kPatterns.Row(row);
            pattern.mSymbolValue = row;
            AppendBestMatch(context, window, pattern, candidates);
        }
        useTable = candidates.empty();
        return true;
    }

    int SetCharacterOfValue(OnedPattern& pattern, int, bool, char pendingShift) const override {
        // A value outside the table leaves the text as it was; the test must come before the value
        // serves as an index.
        if (pattern.mSymbolValue < 0 || pattern.mSymbolValue >= kCharacters) return 0;
        pattern.mText[0] = ApplyFullAsciiShift(pendingShift, kCharacterSet[pattern.mSymbolValue]);
        return 0;
    }

    bool DecodeCharacters(LVXOnedDecoderBase* decoder, std::string& text, std::string& rawText,
                          const std::vector<int>& choices, std::vector<int>& moduleCounts, bool& flag, int& score,
                          int& meanScore) const override;
};

// Both check characters, C and K, must fit the characters before them.
bool HasCheckCharacters(const std::string& text) {
    // C is weighed over the data alone, K over the data and C, hence the two lengths. The text
    // needs at least two characters, as the unsigned length - 2 would wrap; DecodeCharacters
    // passes on no fewer than three.
    constexpr int kLargestWeightC = 20, kLargestWeightK = 15;
    const size_t length = text.size();
    return WeightedSum(text, length - 2, kLargestWeightC) == ValueOf(text[length - 2]) &&
           WeightedSum(text, length - 1, kLargestWeightK) == ValueOf(text[length - 1]);
}

// A shift as the last character has nothing to change and stays.
std::string ResolveShifts(const std::string& characters) {
    std::string text;
    for (size_t i = 0; i < characters.size(); ++i) {
        const char shift = ShiftOf(characters[i]);
        const bool isShift = shift != ' ' && i + 1 < characters.size();
        // The increment consumes the character after the shift: 'd' and 'A' go in as '+' and 'A'
        // and come out as one character. A second shift in a row is taken as that next character
        // and starts no pair of its own.
        text += isShift ? static_cast<char>(ApplyFullAsciiShift(shift, characters[++i])) : characters[i];
    }
    return text;
}

bool LVXCode93FragmentDecoder::DecodeCharacters(LVXOnedDecoderBase* decoder, std::string& text, std::string& rawText,
                                                const std::vector<int>& choices, std::vector<int>& moduleCounts, bool&,
                                                int& score, int& meanScore) const {
    constexpr int kLeastCharacters = 3, kStopElements = 7, kWeakScore = 50;
    constexpr float kConfidenceFactor = 2.0f;
    text.clear();
    rawText.clear();
    moduleCounts.clear();
    SequenceReader reader(*decoder, choices, moduleCounts);
    if (reader.GetCharacterCount() < kLeastCharacters) return false;
    decoder->mConfidenceFactor = kConfidenceFactor;
    reader.AppendEnd(reader.GetStart(), kElements);
    std::string characters;
    for (int position = 1; position <= reader.GetCharacterCount(); ++position) {
        const OnedPattern* character = reader.Read(position);
        if (!character || character->mSymbolValue < 0 || character->mSymbolValue >= kCharacters) return false;
        reader.AppendModules(*character, kElements);
        characters += kCharacterSet[character->mSymbolValue];
    }
    if (!HasCheckCharacters(characters)) {
        moduleCounts.clear();
        return false;
    }
    decoder->mResultMarks[0] = characters[characters.size() - 2];
    decoder->mResultMarks[1] = characters.back();
    // Start and stop have no place in kCharacterSet, so their asterisk is written here.
    for (int end : {decoder->mUnitSequence.front(), decoder->mUnitSequence.back()}) {
        decoder->mUnits[end].mCandidates[0].mText[0] = kStartStop;
    }
    reader.AppendEnd(reader.GetStop(), kStopElements);

    // The check characters come off first; otherwise a shift at the end of the data would swallow
    // the first of them.
    text = ResolveShifts(characters.substr(0, characters.size() - 2));
    rawText = text;
    meanScore = reader.GetMeanScore();
    // The weakest character weighs most: a lowest score of 60, a mean of 80 and an end score of 70
    // give 24 + 24 + 21 = 69.
    score = static_cast<int>(0.4 * reader.GetLowestScore() + 0.3 * meanScore + 0.3 * reader.GetEndScore());
    score = LessenForWeakCharacters(score, 0.5, reader.CountBelow(kWeakScore), reader.GetUnitCount() - 1);
    return true;
}

}  // namespace

const LVXIFragmentDecoder& GetCode93Fragment() {
    static const LVXCode93FragmentDecoder instance;
    return instance;
}

int Code93PatternIndex(const int* modules) { return kPatterns.Find(modules); }

}  // namespace orvane::lvx
