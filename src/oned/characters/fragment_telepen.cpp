/*
 * Reads Telepen, whose characters are the 128 ASCII values, each sixteen modules wide but of
 * varying element count. DecodeCharacterWindow compares a window only with patterns of its own
 * element count and keeps the best. DecodeCharacters joins the chosen values, tests their sum,
 * drops the check character and, if the hints ask for the numeric form, has ConvertToNumeric turn
 * the rest into digits. The table is built at compile time, and the decoder class has no fields,
 * so all results go to the arguments, the context and the decoder object.
 */
#include <algorithm>
#include <array>
#include <numeric>

#include "oned/characters/character_candidates.h"
#include "oned/characters/fragment_selection.h"
#include "oned/characters/sequence_reader.h"
#include "oned/characters/width_scoring.h"
#include "oned/oned_decoder_base.h"

namespace orvane::lvx {
namespace {

constexpr int kCharacters = 128, kMostElements = 16, kModules = 16;
constexpr int kWidestCharacter = 127;  // sixteen elements of one module

// Only the first `elements` entries of `modules` count; the others stay 0.
struct CharacterPattern {
    int modules[kMostElements] = {};
    int elements = 0;
};

// Characters are as wide as each other, with six to sixteen elements. By ASCII value.
constexpr std::array<CharacterPattern, kCharacters> kPatterns = [] {
    // A space moves on to the next value, so the position in the list is the ASCII value. The
    // literals are joined without a separator, hence the space at the end of each but the last. A
    // pattern of more than sixteen elements, or one pattern too many, would index past an array
    // and fail to compile.
    std::array<CharacterPattern, kCharacters> patterns;
    int value = 0;
    for (
        const char* text =
            "31313131 1131313111 33313111 1111313131 3111313111 11333131 13133131 111111313111 31333111 1131113131 "
            "33113131 1111333111 3111113131 1113133111 1311133111 111111113131 3131113111 11313331 333331 111131113111 "
            "31113331 1133113111 1313113111 1111113331 31131331 113111113111 3311113111 1111131331 311111113111 "
            "1113111331 "
            "1311111331 11111111113111 31313311 1131311131 33311131 1111313311 3111311131 11333311 13133311 "
            "111111311131 "
            "31331131 1131113311 33113311 1111331131 3111113311 1113131131 1311131131 111111113311 3131111131 "
            "1131131311 "
            "33131311 111131111131 3111131311 1133111131 1313111131 111111131311 3113111311 113111111131 3311111131 "
            "111113111311 311111111131 111311111311 131111111311 11111111111131 3131311111 11313133 333133 "
            "111131311111 "
            "31113133 1133311111 1313311111 1111113133 313333 113111311111 3311311111 11113333 311111311111 11131333 "
            "13111333 11111111311111 31311133 1131331111 33331111 1111311133 3111331111 11331133 13131133 111111331111 "
            "3113131111 1131111133 33111133 111113131111 3111111133 111311131111 131111131111 111111111133 31311313 "
            "113131111111 3331111111 1111311313 311131111111 11331313 13131313 11111131111111 3133111111 1131111313 "
            "33111313 111133111111 3111111313 111313111111 131113111111 111111111313 313111111111 1131131113 33131113 "
            "11113111111111 3111131113 113311111111 131311111111 111111131113 3113111113 11311111111111 331111111111 "
            "111113111113 31111111111111 111311111113 131111111113 1111111111111111";
        *text; ++text) {
        if (*text == ' ') {
            ++value;
        } else {
            patterns[value].modules[patterns[value].elements++] = *text - '0';
        }
    }
    return patterns;
}();
// Catches a lost separator or a missing pattern, since either would leave the last entry empty.
static_assert(kPatterns[kWidestCharacter].elements == kMostElements);

// Pairs of digits, as one character each. False where the text isn't of that kind.
bool ConvertToNumeric(const std::string& text, std::string& digits) {
    // Values 27 to 126 are the pairs 00 to 99, so 69 gives 42. Values 17 to 26 are a digit and an
    // X: 17 gives 0X, 26 gives 9X. After a 16 the remaining text is taken over unchanged. `digits`
    // is appended to, and may hold a part of the result when false is returned.
    constexpr int kAsciiFollows = 16, kFirstOddDigit = 17, kFirstPair = 27, kLastPair = 126;
    for (size_t i = 0; i < text.size(); ++i) {
        const int value = static_cast<unsigned char>(text[i]);
        if (value == kAsciiFollows) {
            // A 16 at the very end appends nothing, as a start equal to the length is allowed.
            digits.append(text, i + 1);
            return true;
        }
        if (value < kFirstOddDigit || value > kLastPair) return false;
        if (value < kFirstPair) {
            digits += static_cast<char>('0' + value - kFirstOddDigit);
            digits += 'X';
        } else {
            digits += static_cast<char>('0' + (value - kFirstPair) / 10);
            digits += static_cast<char>('0' + (value - kFirstPair) % 10);
        }
    }
    return true;
}

class LVXTelepenFragmentDecoder final : public LVXIFragmentDecoder {
    // The caller writes the number of elements of each window into the block.
    void FillFragmentParams(OnedFragmentParams& params, int, int) const override { params = {}; }

    // Offers no candidates: DecodeCharacterWindow compares the widths with the patterns itself.
    bool MatchCharacterWindow(OnedFragmentContext&, const CharacterWindow&, std::vector<OnedPattern>&, OnedPattern&,
                              bool&) const override {
        return false;
    }

    bool DecodeCharacterWindow(OnedFragmentContext& context, const int*, const int* widths, bool&, bool& scaleFlag,
                               int&, OnedUnit& unit, OnedUnit*) const override {
        const int elements = context.params->elementsPerPattern;
        if (!context.options->edgeMode) {
            // Works for any element count, as all characters have sixteen modules: a total of 50
            // gives a module width of 3.
            context.options->moduleWidth = std::accumulate(widths, widths + elements, 0) / kModules;
            scaleFlag = true;
        }
        std::vector<OnedPattern> candidates;
        for (int value = 0; value < kCharacters; ++value) {
            const CharacterPattern& pattern = kPatterns[value];
            // A window of six elements, say, meets only the patterns of six.
            if (pattern.elements != elements) continue;
            // Sixteen elements in sixteen modules must all be one module wide, so this is the only
            // pattern of that count. It has no rival to be measured against and gets the full
            // score.
            const int score = value == kWidestCharacter
                                  ? 100
                                  : std::min(NormalizeElementWidths(context, widths, elements, pattern.modules), 100);
            if (score > 0) AddCandidate(candidates, pattern.modules, elements, value, score);
        }
        return KeepBestCandidates(candidates, unit);
    }

    int SetCharacterOfValue(OnedPattern& pattern, int, bool, char) const override {
        // The symbol value is already the ASCII value, so no lookup is needed.
        pattern.mText[0] = static_cast<uint8_t>(pattern.mSymbolValue);
        return 0;
    }

    bool DecodeCharacters(LVXOnedDecoderBase* decoder, std::string& text, std::string& rawText,
                          const std::vector<int>& choices, std::vector<int>& moduleCounts, bool&, int& score,
                          int& meanScore) const override {
        constexpr int kStartElements = 12, kStopElements = 11, kCheckModulus = 127, kWeakScore = 50;
        text.clear();
        moduleCounts.clear();
        SequenceReader reader(*decoder, choices, moduleCounts);
        // One character of text and the check character are the least.
        if (reader.GetCharacterCount() < 2) return false;
        reader.AppendEnd(reader.GetStart(), kStartElements);
        int sum = 0;
        for (int position = 1; position <= reader.GetCharacterCount(); ++position) {
            const OnedPattern* character = reader.Read(position);
            if (!character) return false;
            reader.AppendModules(*character, character->mElementCount);
            // The check character is summed too. For A and B, 65 + 66 = 131; a check character of
            // 123 makes 254, twice 127.
            sum += character->mSymbolValue;
            text += static_cast<char>(character->mSymbolValue);
        }
        // The check character brings the sum to a multiple of the modulus.
        if (sum % kCheckModulus != 0) {
            moduleCounts.clear();
            return false;
        }
        // The raw text keeps the check character, which then leaves the text, so that the numeric
        // conversion doesn't take it for data.
        rawText = text;
        text.pop_back();

        // Without hints the text stays ASCII. If both forms are asked for, numeric wins wherever
        // the conversion succeeds: A and B, 65 and 66, become 3839. The conversion writes to a
        // string of its own, so after a failure the text is still whole for the ASCII form.
        const uint64_t formats = decoder->mHints ? decoder->mHints->formats : 0;
        if (formats & BF_TELEPEN_NUMERIC) {
            std::string digits;
            if (ConvertToNumeric(text, digits)) {
                text = digits;
                decoder->ReadAs(BF_TELEPEN_NUMERIC);
            } else if (formats & BF_TELEPEN) {
                decoder->ReadAs(BF_TELEPEN);
            } else {
                return false;
            }
        }
        decoder->mConfidenceFactor = FactorOfCheckedText(reader);
        reader.AppendEnd(reader.GetStop(), kStopElements);
        meanScore = reader.GetMeanScore();
        score = LessenForWeakCharacters(reader.GetLowestScore(), 0.5, reader.CountBelow(kWeakScore),
                                        reader.GetUnitCount() - 1);
        // Numeric text can end up empty: a 16 with nothing but the check character after it yields
        // no digits.
        return !text.empty();
    }
};

}  // namespace

const LVXIFragmentDecoder& GetTelepenFragment() {
    // Built on the first call and shared by all callers; its methods are const and it keeps
    // nothing between calls.
    static const LVXTelepenFragmentDecoder instance;
    return instance;
}

}  // namespace orvane::lvx
