/*
 * Reads MSI, a code in which each digit takes eight elements. DecodeCharacterWindow scores one
 * window of widths against the ten digit patterns and leaves the best of them in a unit.
 * DecodeCharacters later strings the chosen digits together and accepts them only if the weakest
 * scored well enough and VerifyCheckCharacters agrees. The decoder class has no fields: the module
 * width passes through the context's options, while check digits and confidence go to the decoder
 * object.
 */
#include <algorithm>
#include <numeric>

#include "oned/characters/character_candidates.h"
#include "oned/characters/fragment_selection.h"
#include "oned/characters/pattern_table.h"
#include "oned/characters/sequence_reader.h"
#include "oned/characters/width_scoring.h"
#include "oned/oned_decoder_base.h"
#include "settings/format_specification.h"

namespace orvane::lvx {
namespace {

// Each of the four bits takes 1 + 2 modules, so a window's total width gives the module width
// before its digit is known.
constexpr int kDigits = 10, kElements = 8, kModules = 12;

// Four bits a digit: 0 is a bar of one module and a space of two, 1 the other way round.
constexpr PatternTable<kDigits, kElements> kPatterns(
    "12121212 12121221 12122112 12122121 12211212 12211221 12212112 12212121 21121212 21121221");

int DigitAt(const std::string& text, size_t position) { return text[position] - '0'; }

// Whether the digit at the position checks those before it. Every second one is doubled, and its digits added.
bool IsCheckedModulo10(const std::string& text, size_t checkPosition) {
    int sum = DigitAt(text, checkPosition);
    for (size_t i = 0; i < checkPosition; ++i) {
        // Counted back from the check digit, so that the digit beside it is doubled whatever the
        // length. In 12344, checked at position 4, 1 + 2*2 + 3 + 4*2 = 16, and the 4 brings it to
        // 20.
        const bool isDoubled = (checkPosition - i) % 2 == 1;
        const int digit = DigitAt(text, i) * (isDoubled ? 2 : 1);
        // A doubled digit is at most 18, so taking off 9 adds its two digits: 7 gives 14, then 5.
        sum += digit > 9 ? digit - 9 : digit;
    }
    return sum % 10 == 0;
}

// Weights 2 to 7 from the last digit on, again and again.
bool IsCheckedModulo11(const std::string& text, size_t checkPosition) {
    int sum = DigitAt(text, checkPosition);
    for (size_t i = 0; i < checkPosition; ++i) {
        // For 12343, checked at position 4: 5*1 + 4*2 + 3*3 + 2*4 = 30, and the 3 brings it to 33.
        // Where the digits before leave a remainder of 1, the check value would be ten and no
        // single digit passes.
        sum += (static_cast<int>(checkPosition - 1 - i) % 6 + 2) * DigitAt(text, i);
    }
    return sum % 11 == 0;
}

// Also true of an empty text.
bool IsZero(const std::string& text) { return text.find_first_not_of('0') == std::string::npos; }

class LVXMSICodeFragmentDecoder final : public LVXIFragmentDecoder {
    void FillFragmentParams(OnedFragmentParams& params, int, int) const override { params = kPatterns.Describe(); }

    // Offers no candidates: DecodeCharacterWindow compares the widths with the patterns itself.
    bool MatchCharacterWindow(OnedFragmentContext&, const CharacterWindow&, std::vector<OnedPattern>&, OnedPattern&,
                              bool&) const override {
        return false;
    }

    bool DecodeCharacterWindow(OnedFragmentContext& context, const int*, const int* widths, bool&, bool& scaleFlag,
                               int&, OnedUnit& unit, OnedUnit*) const override {
        // In edge mode the module width in the options stays as it is. Otherwise it is renewed
        // from this window, rounded down (a total of 41 gives 3), before the scoring below, which
        // is handed the same context.
        if (!context.options->edgeMode) {
            context.options->moduleWidth = std::accumulate(widths, widths + kElements, 0) / kModules;
            scaleFlag = true;
        }
        std::vector<OnedPattern> candidates;
        for (int digit = 0; digit < kDigits; ++digit) {
            const int score = std::min(NormalizeElementWidths(context, widths, kElements, kPatterns.Row(digit)), 100);
            if (score > 0) AddCandidate(candidates, kPatterns.Row(digit), kElements, digit, score);
        }
        return KeepBestCandidates(candidates, unit);
    }

    bool VerifyCheckCharacters(LVXOnedDecoderBase* decoder, const std::string& text, int) const override {
        const LVX_BarcodeFormatSpecification* specification = decoder->GetFormatSpecification();
        // Without a specification the text must pass modulo 10.
        const int scheme = specification ? specification->msiCodeCheckDigitCalculation : MSICCDC_MOD_10;
        if (scheme == MSICCDC_NO_CHECK_DIGIT) return true;
        const bool hasTwo = scheme == MSICCDC_MOD_1110 || scheme == MSICCDC_MOD_1010;
        // At least one digit must remain beside the check digits.
        if (text.size() < (hasTwo ? 3u : 2u)) return false;

        const size_t last = text.size() - 1;
        bool isChecked = false;
        switch (scheme) {
            case MSICCDC_MOD_10:
                isChecked = IsCheckedModulo10(text, last);
                break;
            case MSICCDC_MOD_11:
                isChecked = IsCheckedModulo11(text, last);
                break;
            case MSICCDC_MOD_1110:
                // The second check digit covers the first as well: 1234 gets 3 by modulo 11, then
                // 12343 gets 0 by modulo 10, which makes 123430.
                isChecked = IsCheckedModulo11(text, last - 1) && IsCheckedModulo10(text, last);
                break;
            case MSICCDC_MOD_1010:
                isChecked = IsCheckedModulo10(text, last - 1) && IsCheckedModulo10(text, last);
                break;
        }
        if (!isChecked) return false;
        decoder->mResultMarks[0] = text[hasTwo ? last - 1 : last];
        if (hasTwo) decoder->mResultMarks[1] = text[last];
        return true;
    }

    bool DecodeCharacters(LVXOnedDecoderBase* decoder, std::string& text, std::string& rawText,
                          const std::vector<int>& choices, std::vector<int>& moduleCounts, bool&, int& score,
                          int& meanScore) const override {
        // Empty paper with a few lines reads as zeros: such a text must be printed well.
        constexpr int kLeastLowest = 15, kLeastLowestForZeros = 35;
        constexpr int kStartElements = 2, kStopElements = 3, kWeakScore = 50;
        text.clear();
        moduleCounts.clear();
        SequenceReader reader(*decoder, choices, moduleCounts);
        if (!reader.HasCharacters()) return false;
        reader.AppendEnd(reader.GetStart(), kStartElements);
        for (int position = 1; position <= reader.GetCharacterCount(); ++position) {
            const OnedPattern* digit = reader.Read(position);
            if (!digit) return false;
            reader.AppendModules(*digit, kElements);
            text += static_cast<char>(digit->mText[0]);
        }
        const int lowest = reader.GetLowestScore();
        // The check comes second, so a text refused for its score leaves no check digits in
        // mResultMarks.
        if (lowest < (IsZero(text) ? kLeastLowestForZeros : kLeastLowest) || !VerifyCheckCharacters(decoder, text, 0)) {
            moduleCounts.clear();
            return false;
        }
        decoder->mConfidenceFactor = FactorOfCheckedText(reader);
        // Both texts keep their check digits.
        rawText = text;
        reader.AppendEnd(reader.GetStop(), kStopElements);
        meanScore = reader.GetMeanScore();
        score = LessenForWeakCharacters(lowest, 0.5, reader.CountBelow(kWeakScore), reader.GetUnitCount() - 1);
        if (IsZero(text)) score /= 2;
        return true;
    }
};

}  // namespace

const LVXIFragmentDecoder& GetMsiFragment() {
    static const LVXMSICodeFragmentDecoder instance;
    return instance;
}

}  // namespace orvane::lvx
