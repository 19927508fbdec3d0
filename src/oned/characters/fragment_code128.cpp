#include "oned/characters/fragment_code128.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "oned/characters/character_candidates.h"
#include "oned/characters/fragment_selection.h"
#include "oned/characters/near_patterns.h"
#include "oned/characters/pattern_table.h"
#include "oned/characters/sequence_reader.h"
#include "oned/characters/width_scoring.h"
#include "oned/oned_decoder_base.h"
#include "settings/format_specification.h"

namespace orvane::lvx {
namespace {

constexpr int kCharacters = 103, kElements = 6, kModules = 11;
constexpr PatternTable<kCharacters, kElements> kPatterns(
    "212222 222122 222221 121223 121322 131222 122213 122312 132212 221213 221312 231212 112232 122132 122231 "
    "113222 123122 123221 223211 221132 221231 213212 223112 312131 311222 321122 321221 312212 322112 322211 "
    "212123 212321 232121 111323 131123 131321 112313 132113 132311 211313 231113 231311 112133 112331 132131 "
    "113123 113321 133121 313121 211331 231131 213113 213311 213131 311123 311321 331121 312113 312311 332111 "
    "314111 221411 431111 111224 111422 121124 121421 141122 141221 112214 112412 122114 122411 142112 142211 "
    "241211 221114 413111 241112 134111 111242 121142 121241 114212 124112 124211 411212 421112 421211 212141 "
    "214121 412121 111143 111341 131141 114113 114311 411113 411311 113141 114131 311141 411131");
constexpr RankTable<kCharacters> kRanks(kPatterns);

// A character's key tells how its bars and its spaces are balanced. Bars have an even number of modules together,
// spaces an odd one, so that each class of a balance holds two counts and the borders lie between possible characters.
constexpr unsigned BalanceClass(float balance, int least, int largest) {
    const float clamped = std::clamp<float>(balance, least, largest);
    return 1u << static_cast<int>((clamped - least + 1) * 0.5f);
}

constexpr unsigned MakeKey(const int* widths, float module) {
    const int *bars = widths, *spaces = widths + 1;
    const unsigned firstBars = BalanceClass((bars[0] + bars[2] - bars[4]) / module, -2, 6);
    const unsigned outerBars = BalanceClass((bars[0] - bars[2] + bars[4]) / module, -2, 6);
    const unsigned firstSpaces = BalanceClass((spaces[0] + spaces[2] - spaces[4]) / module, -1, 5);
    const unsigned outerSpaces = BalanceClass((spaces[0] - spaces[2] + spaces[4]) / module, -1, 5);
    return outerSpaces | firstSpaces << 4 | outerBars << 8 | firstBars << 13;
}

constexpr std::array<unsigned, kCharacters> kKeys = [] {
    std::array<unsigned, kCharacters> keys{};
    for (int row = 0; row < kCharacters; ++row) keys[row] = MakeKey(kPatterns.Row(row), 1);
    return keys;
}();

// The key with each two neighbouring bits joined.
constexpr int JoinClasses(unsigned key) {
    int joined = 0;
    for (int i = 0; i < 9; ++i) joined |= (key >> 2 * i & 3) != 0 ? 1 << i : 0;
    return joined;
}

// Balances beyond those of any character: the window isn't one.
constexpr int kLargestJoinedKey = [] {
    int largest = 0;
    for (unsigned key : kKeys) largest = std::max(largest, JoinClasses(key));
    return largest;
}();
static_assert(kLargestJoinedKey == 298);

enum CodeSet : int { kSetA = 101, kSetB = 100, kSetC = 99 };
enum Control : int { kFnc1, kFnc2, kFnc3, kFnc4InA, kFnc4InB, kShift, kCodeA, kCodeB, kCodeC, kNoControl };

int CodeSetOfStart(int startRow) { return startRow >= 3 && startRow <= 5 ? kSetA + 3 - startRow : -1; }

// Values from 96 on are controls in sets A and B.
Control ControlOf(int value, int codeSet) {
    if (codeSet == kSetC) return value == 100 ? kCodeB : value == 101 ? kCodeA : value == 102 ? kFnc1 : kNoControl;
    switch (value) {
        case 96:
            return kFnc3;
        case 97:
            return kFnc2;
        case 98:
            return kShift;
        case 99:
            return kCodeC;
        case 100:
            return codeSet == kSetB ? kFnc4InB : kCodeB;
        case 101:
            return codeSet == kSetB ? kCodeA : kFnc4InA;
        case 102:
            return kFnc1;
        default:
            return kNoControl;
    }
}

// Which code set the next character is read in, and whether it is one of the upper 128.
class CodeSetState {
public:
    explicit CodeSetState(int codeSet) : mCodeSet(codeSet) {}
    int GetCodeSet() const { return mCodeSet; }
    bool IsExtended() const { return mIsPending != mIsLatched; }

    void Advance(int value, int control) {
        if (value < 96) mIsPending = false;
        if (mIsShifted) mCodeSet = OtherSet();
        mIsShifted = control == kShift;
        if (mIsShifted) mCodeSet = OtherSet();
        if (control == kFnc4InA || control == kFnc4InB) {
            // Two in a row change the latch.
            if (mIsPending) mIsLatched = !mIsLatched;
            mIsPending = !mIsPending;
        }
        if (control == kCodeA) mCodeSet = kSetA;
        if (control == kCodeB) mCodeSet = kSetB;
        if (control == kCodeC) mCodeSet = kSetC;
    }

private:
    int OtherSet() const { return mCodeSet == kSetA ? kSetB : kSetA; }

    int mCodeSet;
    bool mIsShifted = false, mIsPending = false, mIsLatched = false;
};

class LVXCode128FragmentDecoder final : public LVXIFragmentDecoder {
    void FillFragmentParams(OnedFragmentParams& params, int, int) const override { params = kPatterns.Describe(); }

    bool MatchStartStop(OnedFragmentContext& context, const std::vector<int>& widths,
                        const std::vector<int>& pairWidths, OnedPattern& pattern, std::vector<OnedPattern>& patterns,
                        bool atStart) const override {
        constexpr int kStartA = 3, kStartC = 5;
        const bool hasOwnStart =
            context.nonstandard && context.nonstandardStart && context.nonstandardStart->size() > 0;
        const size_t earlier = patterns.size();
        const auto match = [&](int row) {
            pattern.mSymbolValue = row;
            LVXIFragmentDecoder::MatchStartStop(context, widths, pairWidths, pattern, patterns, atStart);
        };
        if (!atStart) {
            match(pattern.mSymbolValue);
        } else if (hasOwnStart) {
            match(context.codeSet);
        } else {
            for (int row = kStartA; row <= kStartC; ++row) match(row);
            SortPatternsByScore(patterns, earlier);
        }
        return patterns.size() > earlier;
    }

    bool DecodeCharacterWindow(OnedFragmentContext& context, const int* edgeWidths, const int* widths, bool&,
                               bool& scaleFlag, int&, OnedUnit& unit, OnedUnit*) const override {
        OnedMatchOptions& options = *context.options;
        if (options.moduleWidth <= 0) {
            options.moduleWidth = std::accumulate(widths, widths + kElements, 0) / kModules;
            scaleFlag = true;
            if (options.moduleWidth <= 0) return false;
        }
        int order[kElements];
        ClusterElementWidths(widths, 3, 3, order);
        const unsigned key = MakeKey(widths, static_cast<float>(options.moduleWidth));
        if (!FindStartCandidates(context, {{widths, kElements, edgeWidths}, order, key}, unit)) return false;
        for (OnedPattern& candidate : unit.mCandidates) {
            if (candidate.mScore != 0) candidate.mAuxFlags = options.moduleWidth;
        }
        return true;
    }

    bool MatchCharacterWindow(OnedFragmentContext& context, const CharacterWindow& window,
                              std::vector<OnedPattern>& candidates, OnedPattern& pattern,
                              bool& useTable) const override {
        constexpr int kSmallModule = 3;
        if (JoinClasses(window.key) > kLargestJoinedKey) return false;
        const bool isSmall = context.options->moduleWidth < kSmallModule;
        pattern.mElementCount = kElements;
        for (int row = 0; row < kCharacters; ++row) {
            if (kKeys[row] != window.key) continue;
            if (CheckStopPosition(kRanks.Row(row), window.order, kPatterns.Row(row), isSmall)) {
                continue;
            }
            pattern.mWidthTable = kPatterns.Row(row);
            pattern.mSymbolValue = row;
            AppendBestMatch(context, window, pattern, candidates);
        }
        if (!context.options->measureScale && !candidates.empty()) AddRivals(context, candidates, window.widths);
        useTable = candidates.empty();
        return true;
    }

    // A character that doesn't fit well isn't certain: others may be as good, whatever their key.
    static void AddRivals(const OnedFragmentContext& context, std::vector<OnedPattern>& candidates, const int* widths) {
        constexpr size_t kEnough = 3;
        constexpr float kRivalShare = 0.8f;
        SortPatternsByScore(candidates);
        const OnedPattern best = candidates.front();
        if (candidates.size() >= kEnough || HasFittingPairs(best, widths, context.options->moduleWidth)) return;
        for (int row = 0; row < kCharacters; ++row) {
            const auto isRow = [row](const OnedPattern& candidate) { return candidate.mSymbolValue == row; };
            if (std::any_of(candidates.begin(), candidates.end(), isRow)) continue;
            const int* modules = kPatterns.Row(row);
            const int score = std::min(NormalizeElementWidthsEx(context, widths, kElements, modules), 100);
            if (score <= kRivalShare * best.mScore || NormalizeElementWidths(context, widths, kElements, modules) < 1) {
                continue;
            }
            OnedPattern& rival = candidates.emplace_back(best);
            std::copy_n(modules, kElements, rival.mValues);
            rival.mScore = rival.mMatchScore = score;
            rival.mSymbolValue = row;
        }
    }
    static bool HasFittingPairs(const OnedPattern& pattern, const int* widths, int moduleWidth) {
        for (int i = 0; i + 1 < kElements; ++i) {
            const int expected = (pattern.mValues[i] + pattern.mValues[i + 1]) * moduleWidth;
            if (2 * std::abs(widths[i] + widths[i + 1] - expected) > moduleWidth) return false;
        }
        return true;
    }

    void MatchCharacterLoosely(std::vector<OnedPattern>& patterns, OnedFragmentContext& context, const int* widths,
                               int score, const int excludedValues[3], const float tValues[5]) const override {
        const int moduleWidth = context.options->moduleWidth;
        const NearPatternRule rule{kPatterns.Describe(), moduleWidth, true};
        AppendNearPatterns(rule, widths, score, excludedValues, patterns);
        for (OnedPattern& pattern : patterns) {
            float difference = 0;
            for (int i = 0; i < 5; ++i)
                difference += std::abs(pattern.mValues[i] + pattern.mValues[i + 1] - tValues[i]);
            const int pairScore = difference <= 6 ? static_cast<int>((1 - difference / 6) * pattern.mScore) : 0;
            pattern.mScore = pattern.mMatchScore = (pattern.mScore + pairScore) / 2;
        }
    }

    int SetCharacterOfValue(OnedPattern& pattern, int codeSet, bool isExtended, char) const override {
        const int value = pattern.mSymbolValue;
        pattern.mControlCode = ControlOf(value, codeSet);
        pattern.mText[0] = pattern.mText[1] = kNoCharacter;
        if (pattern.mControlCode != kNoControl || value < 0) return 0;
        if (codeSet == kSetC) {
            pattern.mText[0] = '0' + value / 10;
            pattern.mText[1] = '0' + value % 10;
            return 0;
        }
        const int character = codeSet == kSetA && value >= 64 ? value - 64 : value + 32;
        pattern.mText[0] = static_cast<uint8_t>(character + (isExtended ? 128 : 0));
        return 0;
    }

    bool DecodeCharacters(LVXOnedDecoderBase* decoder, std::string& text, std::string& rawText,
                          const std::vector<int>& choices, std::vector<int>& moduleCounts, bool& flag, int& score,
                          int& meanScore) const override;
};

// FNC1 in the text is readable, in the raw text it is the separator that GS1 names.
constexpr char kReadableSeparator[] = "{GS}";
constexpr char kSeparator = 0x1D;

// A short text rests on its check character more than a long one.
float GetConfidenceFactor(const SequenceReader& reader) {
    constexpr int kShortSequence = 10;
    return reader.GetUnitCount() <= kShortSequence ? 1 + 0.5f * reader.GetLastScore() / 100 : 1.0f;
}

int ScoreSequence(const LVXOnedDecoderBase& decoder, const SequenceReader& reader) {
    constexpr int kShortSequence = 15, kLeastLowest = 10, kBonus = 20;
    constexpr int kDoubtfulScore = 71, kPoorScore = 36;
    const int doubtful = reader.CountBelow(kDoubtfulScore);
    int score = reader.GetLowestScore();
    if (reader.GetUnitCount() < kShortSequence) {
        const bool isSound = reader.CountBelow(kPoorScore) < 2 && doubtful < reader.GetCharacterCount() &&
                             score > kLeastLowest && IsReadAsPrinted(decoder);
        score = static_cast<int>(0.3 * reader.GetMeanScore() + 0.7 * score + (isSound ? kBonus : 0));
    }
    return LessenForWeakCharacters(score, 0.4, doubtful, reader.GetUnitCount() - 1);
}

bool LVXCode128FragmentDecoder::DecodeCharacters(LVXOnedDecoderBase* decoder, std::string& text, std::string& rawText,
                                                 const std::vector<int>& choices, std::vector<int>& moduleCounts,
                                                 bool& flag, int& score, int& meanScore) const {
    constexpr int kStopElements = 7, kStartValueOffset = 100, kCheckModulus = 103;
    text.clear();
    rawText.clear();
    moduleCounts.clear();
    SequenceReader reader(*decoder, choices, moduleCounts);
    const int characters = reader.GetCharacterCount();
    if (characters < 2 || reader.GetUnit(0).mKind != OUK_START) return false;
    const OnedPattern start = reader.GetStart();
    reader.AppendEnd(start, kElements);

    CodeSetState state(CodeSetOfStart(start.mSymbolValue));
    int sum = kStartValueOffset + start.mSymbolValue;
    bool isGs1 = false;
    OnedPattern character;
    for (int position = 1; position <= characters; ++position) {
        const OnedPattern* chosen = reader.Read(position);
        if (!chosen) return false;
        character = *chosen;
        reader.AppendModules(character, kElements);
        SetCharacterOfValue(character, state.GetCodeSet(), state.IsExtended(), ' ');
        if (position == characters) break;

        const int value = character.mSymbolValue, control = character.mControlCode;
        sum += position * value;
        state.Advance(value, control);
        if (control == kFnc1) {
            isGs1 = isGs1 || position == 1;
            if (isGs1) text += kReadableSeparator;
            rawText += kSeparator;
        } else if (control == kNoControl) {
            const size_t length = state.GetCodeSet() == kSetC ? 2 : 1;
            text.append(character.mText, character.mText + length);
            rawText.append(character.mText, character.mText + length);
        }
        const bool changesSet = control == kCodeA || control == kCodeB || control == kCodeC;
        if (changesSet && position == characters - 1) flag = true;
    }
    if (sum % kCheckModulus != character.mSymbolValue) {
        moduleCounts.clear();
        return false;
    }

    const LVX_BarcodeFormatSpecification* specification = decoder->GetFormatSpecification();
    decoder->mResultMarks[0] = character.mText[0];
    if (character.mControlCode == kNoControl && (!specification || specification->includeTrailingCheckDigit)) {
        rawText += static_cast<char>(character.mText[0]);
    }
    reader.AppendEnd(reader.GetStop(), kStopElements);
    decoder->mConfidenceFactor = GetConfidenceFactor(reader);
    meanScore = reader.GetMeanScore();
    score = ScoreSequence(*decoder, reader);
    return !text.empty();
}

}  // namespace

const LVXIFragmentDecoder& GetCode128Fragment() {
    static const LVXCode128FragmentDecoder instance;
    return instance;
}

int Code128PatternIndex(const int* modules) { return kPatterns.Find(modules); }

}  // namespace orvane::lvx
