#include <cctype>
#include <cstdint>
#include <string_view>

#include "oned/characters/character_candidates.h"
#include "oned/characters/fragment_selection.h"
#include "oned/characters/full_ascii.h"
#include "oned/characters/pattern_table.h"
#include "oned/characters/sequence_reader.h"
#include "oned/oned_decoder_base.h"
#include "settings/format_specification.h"

namespace orvane::lvx {
namespace {

constexpr int kCharacters = 43, kElements = 9, kWide = 3;
constexpr std::string_view kCharacterSet = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ-. $/+%";
constexpr PatternTable<kCharacters, kElements> kPatterns(
    "111331311 311311113 113311113 313311111 111331113 311331111 113331111 111311313 311311311 113311311 311113113 "
    "113113113 313113111 111133113 311133111 113133111 111113313 311113311 113113311 111133311 311111133 113111133 "
    "313111131 111131133 311131131 113131131 111111333 311111331 113111331 111131331 331111113 133111113 333111111 "
    "131131113 331131111 133131111 131111313 331111311 133111311 131313111 131311131 131113131 111313131");
constexpr char kStartStop = '*';

bool IsShift(char c) { return c == '$' || c == '%' || c == '+' || c == '/'; }

// The wide elements of a character: two bars and a space, or three spaces. 0 when they can't be told apart.
class WideElements {
public:
    // `order` lists the bars by width, then the spaces.
    WideElements(const int* widths, const int* order, int narrowWidth)
        : mWidths(widths), mBars(order), mSpaces(order + 5), mShift(narrowWidth >= 2 ? 2 : 1) {}

    unsigned FindMask() const {
        const int barSum = Bar(0) + Bar(1), spaceSum = Space(1) + Space(2);
        if (barSum > spaceSum) return Space(1) - Bar(0) <= Tolerance(Space(1)) ? TwoBarsAndSpace() : 0;
        if (barSum < spaceSum) return Bar(0) - Space(1) <= Tolerance(Bar(0)) ? ThreeSpaces() : 0;
        if (Bar(0) != Space(1)) return Bar(0) > Space(1) ? TwoBarsAndSpace() : ThreeSpaces();
        if (Bar(1) != Space(2)) return Bar(1) > Space(2) ? TwoBarsAndSpace() : ThreeSpaces();
        return 0;
    }

private:
    int Bar(int rank) const { return mWidths[mBars[rank]]; }
    int Space(int rank) const { return mWidths[mSpaces[rank]]; }
    int Tolerance(int width) const { return width >> mShift; }

    unsigned TwoBarsAndSpace() const {
        const bool isClear = Bar(1) - Bar(2) >= Tolerance(Bar(2)) && Space(0) - Space(1) >= Tolerance(Space(1)) &&
                             Bar(2) - Space(0) <= Tolerance(Bar(2)) && Space(1) - Bar(1) <= Tolerance(Space(1));
        return isClear ? 1u << mBars[0] | 1u << mBars[1] | 1u << mSpaces[0] : 0;
    }
    unsigned ThreeSpaces() const {
        const bool isClear = Space(2) - Space(3) >= Tolerance(Space(3)) && Bar(0) - Space(2) <= Tolerance(Bar(0));
        return isClear ? 1u << mSpaces[0] | 1u << mSpaces[1] | 1u << mSpaces[2] : 0;
    }

    const int *mWidths, *mBars, *mSpaces;
    int mShift;
};

enum class Reading {
    kPlain,
    kFullAscii,
    kFullAsciiIfValid,  // plain when a shift stands before a character that it doesn't change
};

Reading ChooseForFormats(LVXOnedDecoderBase& decoder) {
    const uint64_t formats = decoder.mHints ? decoder.mHints->formats : BF_CODE_39;
    if (formats & BF_CODE_39_EXTENDED) {
        decoder.mExtendedCode39 = true;
        return formats & BF_CODE_39 ? Reading::kFullAsciiIfValid : Reading::kFullAscii;
    }
    return decoder.mExtendedCode39 && formats != BF_CODE_39 ? Reading::kFullAscii : Reading::kPlain;
}

// A code without start and stop characters follows the specification that allows it.
Reading ChooseForSpecifications(LVXOnedDecoderBase& decoder) {
    const LVX_BarcodeFormatSpecification* plain = decoder.FindFormatSpecification(BF_CODE_39);
    const LVX_BarcodeFormatSpecification* extended = decoder.FindFormatSpecification(BF_CODE_39_EXTENDED);
    if (extended && !plain) return Reading::kFullAscii;
    if (extended && extended->requireStartStopChars == 0) {
        return plain->requireStartStopChars == 0 ? Reading::kFullAsciiIfValid : Reading::kFullAscii;
    }
    decoder.mExtendedCode39 = false;
    return Reading::kPlain;
}

// Code 32 is a number of nine digits, the last of them a check digit, written to base 32.
constexpr size_t kCode32Length = 6;

bool HasCode32CheckDigit(const std::string& digits) {
    int sum = 0;
    for (int i = 0; i < 8; ++i) {
        const int value = (digits[i] - '0') * (i % 2 + 1);
        sum += value / 10 + value % 10;
    }
    return sum % 10 == digits[8] - '0';
}

void ConvertCode39ToCode32(const std::string& rawText, std::string& text, LVXOnedDecoderBase& decoder) {
    constexpr std::string_view kAlphabet = "0123456789BCDFGHJKLMNPQRSTUVWXYZ";
    constexpr int64_t kLargestNumber = 999999999;
    if (!decoder.mHints || !(decoder.mHints->formats & BF_CODE_32) || rawText.size() != kCode32Length) return;
    int64_t value = 0;
    for (char c : rawText) {
        const size_t digit = kAlphabet.find(c);
        if (digit == std::string_view::npos) return;
        value = value * 32 + static_cast<int64_t>(digit);
    }
    if (value < 1 || value > kLargestNumber) return;
    std::string digits = std::to_string(value);
    digits.insert(0, 9 - digits.size(), '0');
    if (!HasCode32CheckDigit(digits)) return;
    text = "A" + digits;
    decoder.ReadAs(BF_CODE_32);
}

class LVXCode39FragmentDecoder final : public LVXIFragmentDecoder {
    void FillFragmentParams(OnedFragmentParams& params, int, int) const override { params = kPatterns.Describe(); }

    void FindElementAtPosition(std::pair<int, int>& range, const Elements& elements, int first, int last,
                               bool fromStart, uint64_t format, float) const override {
        constexpr int kLeastReach = 11;
        LVXIFragmentDecoder::FindElementAtPosition(range, elements, first, last, fromStart, format, 4);
        if (range.first < 0) return;
        if (fromStart) range.second = std::min(std::max(range.second, first + kLeastReach), last);
        if (!fromStart) range.first = std::max(std::min(range.first, last - kLeastReach), first);
    }

    bool DecodeCharacterWindow(OnedFragmentContext& context, const int* edgeWidths, const int* widths, bool&, bool&,
                               int&, OnedUnit& unit, OnedUnit*) const override {
        int order[kElements];
        ClusterElementWidths(widths, 5, 4, order);
        return FindStartCandidates(context, {{widths, kElements, edgeWidths}, order}, unit);
    }

    bool MatchCharacterWindow(OnedFragmentContext& context, const CharacterWindow& window,
                              std::vector<OnedPattern>& candidates, OnedPattern& pattern, bool&) const override {
        const unsigned mask = WideElements(window.widths, window.order, context.options->narrowWidth).FindMask();
        const int row = mask != 0 ? kPatterns.FindByElements(kWide, mask) : -1;
        if (row < 0) return false;
        pattern.mElementCount = kElements;
        pattern.mWidthTable = kPatterns.Row(row);
        pattern.mSymbolValue = row;
        return AppendBestMatch(context, window, pattern, candidates);
    }

    int SetCharacterOfValue(OnedPattern& pattern, int, bool isExtended, char pendingShift) const override {
        if (pattern.mSymbolValue < 0 || pattern.mSymbolValue >= kCharacters) return 0;
        const char character = kCharacterSet[pattern.mSymbolValue];
        pattern.mText[0] = isExtended ? ApplyFullAsciiShift(pendingShift, character) : static_cast<uint8_t>(character);
        pattern.mText[1] = character;
        return 0;
    }

    bool DecodeCharacters(LVXOnedDecoderBase* decoder, std::string& text, std::string& rawText,
                          const std::vector<int>& choices, std::vector<int>& moduleCounts, bool& flag, int& score,
                          int& meanScore) const override;

    // A symbol that starts or stops with a character of the set, not with '*', shows it in the unit's text.
    char ReadEndCharacter(OnedUnit& unit, bool isExtended) const {
        OnedPattern& pattern = unit.mCandidates[0];
        const int row = kPatterns.Find(pattern.mValues);
        pattern.mText[0] = kStartStop;
        if (row >= 0) {
            pattern.mSymbolValue = row;
            SetCharacterOfValue(pattern, 0, isExtended, ' ');
        }
        return static_cast<char>(pattern.mText[0]);
    }
};

constexpr char kNoShift = ' ';

// Puts characters together, each shift with the one behind it.
class TextBuilder {
public:
    explicit TextBuilder(bool isFullAscii) : mIsFullAscii(isFullAscii) {}

    // False when a shift that is written in the text doesn't change the character.
    bool Add(char character) {
        if (!mIsFullAscii) {
            mText += character;
            return true;
        }
        if (mPendingShift == kNoShift && IsShift(character)) {
            mPendingShift = character;
            mIsShiftInText = true;
            return true;
        }
        const char converted = static_cast<char>(ApplyFullAsciiShift(mPendingShift, character));
        const bool isLost = mIsShiftInText && converted == character;
        if (isLost) mText += mPendingShift;
        mText += converted;
        mPendingShift = kNoShift;
        mIsShiftInText = false;
        return !isLost;
    }
    void StartWith(char character) {
        if (mIsFullAscii && IsShift(character)) mPendingShift = character;
    }
    bool HasPendingShift() const { return mPendingShift != kNoShift; }
    const std::string& GetText() const { return mText; }

private:
    bool mIsFullAscii;
    char mPendingShift = kNoShift;
    bool mIsShiftInText = false;
    std::string mText;
};

bool IsValidFullAscii(const std::string& rawText, char startCharacter) {
    TextBuilder builder(true);
    builder.StartWith(startCharacter);
    for (char character : rawText) {
        if (!builder.Add(character)) return false;
    }
    return !builder.HasPendingShift();
}

bool LVXCode39FragmentDecoder::DecodeCharacters(LVXOnedDecoderBase* decoder, std::string& text, std::string& rawText,
                                                const std::vector<int>& choices, std::vector<int>& moduleCounts, bool&,
                                                int& score, int& meanScore) const {
    constexpr int kWeakScore = 50, kDeblurredLoss = 5;
    text.clear();
    rawText.clear();
    moduleCounts.clear();
    SequenceReader reader(*decoder, choices, moduleCounts);
    if (!reader.HasCharacters()) return false;
    reader.AppendEnd(reader.GetStart(), kElements);
    moduleCounts.push_back(1);
    for (int position = 1; position <= reader.GetCharacterCount(); ++position) {
        const OnedPattern* character = reader.Read(position);
        if (!character || character->mSymbolValue < 0 || character->mSymbolValue >= kCharacters) return false;
        reader.AppendModules(*character, kElements);
        moduleCounts.push_back(1);
        rawText += kCharacterSet[character->mSymbolValue];
    }
    reader.AppendEnd(reader.GetStop(), kElements);

    Reading reading = decoder->mNoStartStop ? ChooseForSpecifications(*decoder) : ChooseForFormats(*decoder);
    const std::vector<int>& sequence = decoder->mUnitSequence;
    const char start = ReadEndCharacter(decoder->mUnits[sequence.front()], reading != Reading::kPlain);
    ReadEndCharacter(decoder->mUnits[sequence.back()], reading != Reading::kPlain);
    if (reading == Reading::kFullAsciiIfValid && !IsValidFullAscii(rawText, start)) {
        reading = Reading::kPlain;
        decoder->mExtendedCode39 = false;
    }
    TextBuilder builder(reading != Reading::kPlain);
    builder.StartWith(start);
    for (char character : rawText) builder.Add(character);
    text = builder.GetText();
    ConvertCode39ToCode32(rawText, text, *decoder);

    meanScore = reader.GetMeanScore();
    score = static_cast<int>(0.7 * reader.GetLowestScore() + 0.3 * meanScore);
    score = LessenForWeakCharacters(score, 0.5, reader.CountBelow(kWeakScore), reader.GetUnitCount() - 1);
    if (decoder->mSource.area && decoder->mSource.area->deblurredArea) score = std::max(score - kDeblurredLoss, 0);
    return !text.empty();
}

}  // namespace

const LVXIFragmentDecoder& GetCode39Fragment() {
    static const LVXCode39FragmentDecoder instance;
    return instance;
}

}  // namespace orvane::lvx
