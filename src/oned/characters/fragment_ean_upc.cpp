/*
 * Reads EAN and UPC codes and their add-ons from measured widths. A window of four widths is
 * reduced to a module width and a mask of its one-module elements; the mask picks the digit rows
 * to score, and the best candidate goes into the unit. DecodeCharacters then walks the chosen
 * units, collects digits and number sets, adds the digits that the sets imply and tests the check
 * digit, or the parity for add-ons. Both decoders share one table of 20 rows, where the row number
 * holds the digit and its set. The add-on decoder changes how the ends of a sequence are found and
 * inherits the rest.
 */
#include "oned/characters/fragment_ean_upc.h"

#include <algorithm>
#include <array>
#include <climits>
#include <cmath>
#include <cstdlib>
#include <iterator>
#include <numeric>

#include "oned/characters/character_candidates.h"
#include "oned/characters/fragment_selection.h"
#include "oned/characters/near_patterns.h"
#include "oned/characters/sequence_reader.h"
#include "oned/characters/width_scoring.h"
#include "oned/oned_decoder_base.h"
#include "oned/rows/run_profile_helpers.h"
#include "platform/base/ovlog.h"
#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

constexpr int kElements = 4, kModules = 7, kBothSets = 20;
// Rows 0 to 9 are set A and rows 10 to 19 set B, so row % 10 is the digit. A row of set B is the
// set A row of the same digit read backwards: row 0 is 3 2 1 1, row 10 is 1 1 2 3.
constexpr int kDigitPatterns[kBothSets][kElements] = {
    {3, 2, 1, 1}, {2, 2, 2, 1}, {2, 1, 2, 2}, {1, 4, 1, 1}, {1, 1, 3, 2}, {1, 2, 3, 1}, {1, 1, 1, 4},
    {1, 3, 1, 2}, {1, 2, 1, 3}, {3, 1, 1, 2}, {1, 1, 2, 3}, {1, 2, 2, 2}, {2, 2, 1, 2}, {1, 1, 4, 1},
    {2, 3, 1, 1}, {1, 3, 2, 1}, {4, 1, 1, 1}, {2, 1, 3, 1}, {3, 1, 2, 1}, {2, 1, 1, 3},
};

// Which elements of each digit are one module wide, a bit each.
constexpr auto kNarrowMasks = [] {
    std::array<unsigned, kBothSets> masks{};
    for (int row = 0; row < kBothSets; ++row) {
        // Element 0 is the lowest bit: row 0, 3 2 1 1, gets 0b1100. Several rows can share a mask,
        // as 7 and 8 do with 0b0101, so a mask narrows the choice but scores must settle it.
        for (int i = 0; i < kElements; ++i) masks[row] |= kDigitPatterns[row][i] == 1 ? 1u << i : 0;
    }
    return masks;
}();

// The rows, a bit each, whose element has a number of modules: by element and number.
constexpr int kWidestElement = 4;
constexpr auto kRowsByModules = [] {
    std::array<std::array<unsigned, kWidestElement + 1>, kElements> rows{};
    for (int row = 0; row < kBothSets; ++row) {
        // For instance, a first element of four modules occurs in row 16 alone, so that entry is 1
        // << 16. The entries for 0 modules stay empty.
        for (int i = 0; i < kElements; ++i) rows[i][kDigitPatterns[row][i]] |= 1u << row;
    }
    return rows;
}();

// Rows whose elements are all about as wide as the measured ones, a bit each. No other one gets a score.
unsigned FindCloseRows(const int* widths, int moduleWidth) {
    unsigned close = (1u << kBothSets) - 1;
    for (int i = 0; i < kElements && close != 0; ++i) {
        // Module counts whose tolerances overlap are united here, so a width between one and two
        // modules can keep the rows of both. A row must then survive the intersection over all
        // four elements.
        unsigned rows = 0;
        for (int modules = 1; modules <= kWidestElement; ++modules) {
            const int deviation = std::abs(widths[i] - modules * moduleWidth);
            if (deviation <= GetModuleTolerance(modules, moduleWidth)) rows |= kRowsByModules[i][modules];
        }
        close &= rows;
    }
    return close;
}

// Of the rows the one whose bars begin and end at the measured distances, or the two that share them. These stay when
// ink spreads, while a bar of one module may come out as wide as two. None when others fit about as well: two digits
// have only their number sets to check them.
unsigned KeepNearestByEdges(unsigned rows, const int* widths, int moduleWidth) {
    constexpr float kClearlyNearer = 0.4f;  // modules
    std::array<int, kBothSets> deviations{};
    int least = INT_MAX;
    for (int row = 0; row < kBothSets; ++row) {
        if (!(rows & 1u << row)) continue;
        const int* modules = kDigitPatterns[row];
        for (int i = 0; i + 1 < kElements; ++i) {
            // Adding neighbours cancels the spread, since a bar gains what the space beside it
            // loses. With a module of 10, the widths 32 18 12 8 sum to 50, 30 and 20, which is
            // exactly row 0 with 5, 3 and 2 modules. Digits 1 and 7 of set A share the sums 4, 4
            // and 3, so they come out equal and both stay.
            deviations[row] += std::abs(widths[i] + widths[i + 1] - (modules[i] + modules[i + 1]) * moduleWidth);
        }
        least = std::min(least, deviations[row]);
    }
    unsigned nearest = 0;
    for (int row = 0; row < kBothSets; ++row) {
        if (!(rows & 1u << row)) continue;
        if (deviations[row] == least) {
            nearest |= 1u << row;
        } else if (static_cast<float>(deviations[row] - least) < kClearlyNearer * static_cast<float>(moduleWidth)) {
            // With a module of 10 and a least deviation of 3, another row at 6 makes the choice
            // unclear and drops all rows, while one at 8 is merely left out.
            return 0;
        }
    }
    return nearest;
}

// Every element counts, unless widths come from edges or one of them may be off.
bool IsJudgedStrictly(const OnedMatchOptions& options) {
    return !options.edgeMode && !options.tolerateOne && !options.lenient && options.mode == 0;
}

// Whether a row may be the digit whose one-module elements are those of the mask. Two rows are also tried where their
// second narrowest element is easily taken for one module.
bool IsRowOfMask(int row, unsigned narrowMask, bool hasBothSets) {
    // Row 9, 3 1 1 2, is let in when its last element passes for one module, beside row 16, which
    // has that mask exactly. Row 5, 1 2 3 1, is let in for a mask that no row of set A has.
    return kNarrowMasks[row] == narrowMask || (hasBothSets && narrowMask == 0b1110 && row == 9) ||
           (!hasBothSets && narrowMask == 0b1011 && row == 5);
}

// Widths halfway between two module counts tell nothing.
bool IsAmbiguous(const int* widths, int moduleWidth) {
    int halves = 0;
    for (int i = 0; i < kElements; ++i) {
        const float modules = static_cast<float>(widths[i]) / moduleWidth, rest = modules - std::floor(modules);
        // The widths 15 25 15 15 with a module of 10 have a rest of 0.5 in all four places and are
        // turned away; two such elements are still accepted.
        if (rest >= 0.4f && rest <= 0.6f) ++halves;
    }
    return halves >= 3;
}

// A one-module element leaves five modules more to the other three than to itself, one of two modules leaves three.
struct NarrowElements {
    unsigned certain = 0, doubtful = 0;  // masks
};

NarrowElements FindNarrowElements(const int* widths, int moduleWidth) {
    constexpr float kCertain = 3.9f, kDoubtful = 3.8f;
    NarrowElements narrow;
    const int total = std::accumulate(widths, widths + kElements, 0);
    float nearest = kDoubtful * moduleWidth;
    for (int i = kElements - 1; i >= 0; --i) {
        // With a module of 20 and a total of 141, a width of 31 leaves 79 and is certain, 32
        // leaves 77 and is doubtful, and 33 leaves 75 and is neither.
        const float difference = static_cast<float>(total - 2 * widths[i]);
        if (difference > kCertain * moduleWidth) {
            narrow.certain |= 1u << i;
        } else if (difference > nearest) {
            nearest = difference;
            // Assigned rather than added, so at most one element is doubtful: the one nearest to a
            // single module. On a tie the later element stays, as the loop runs backwards and asks
            // for a greater difference.
            narrow.doubtful = 1u << i;
        }
    }
    return narrow;
}

// Two elements of one module that differ by more than twice.
bool HasUnequalTwins(const OnedPattern& pattern, const int* widths) {
    for (int i : {0, 1}) {
        // Elements two apart are both bars or both spaces, so ink spread changes them alike and
        // cannot explain the difference. Widths of 9 and 4 fail, 8 and 4 pass.
        const int a = widths[i], b = widths[i + 2];
        if (pattern.mValues[i] == 1 && pattern.mValues[i + 2] == 1 && (a > 2 * b || b > 2 * a)) return true;
    }
    return false;
}

struct SequenceLayout {
    uint64_t formats;
    int units, middleGuard;
};
// Units count the start, the digits, the middle guard and the stop: 1 + 6 + 1 + 6 + 1 = 15 for
// EAN-13, with the guard at index 7. A guard of -1 means that the format has none.
constexpr SequenceLayout kLayouts[] = {
    {kEan13Formats, 15, 7},
    {BF_EAN_8, 11, 5},
    {BF_UPC_E, 8, -1},
};

// The first digit of an EAN-13 code, and the check digit of a UPC-E one, by which of six digits are of set B; the first
// digit's bit is the highest.
constexpr unsigned kEan13FirstDigits[] = {0, 11, 13, 14, 19, 25, 28, 21, 22, 26};
constexpr unsigned kUpcECheckDigits[] = {56, 52, 50, 49, 44, 38, 35, 42, 41, 37};

template <size_t N>
int FindDigit(const unsigned (&masks)[N], unsigned mask) {
    const auto place = std::find(std::begin(masks), std::end(masks), mask);
    return place == std::end(masks) ? -1 : static_cast<int>(place - std::begin(masks));
}

unsigned ParityMask(const std::string& parity) {
    unsigned mask = 0;
    // Later letters are ignored, as the right half of an EAN-13 code says nothing about the first
    // digit. "AABABB" gives 8 + 2 + 1 = 11, which is the first digit 1.
    for (int i = 0; i < 6 && i < static_cast<int>(parity.size()); ++i) mask |= parity[i] == 'B' ? 32u >> i : 0;
    return mask;
}

// Adds the digits that are written by number set alone. False when the sets name none.
bool AddImpliedDigits(uint64_t format, const std::string& parity, std::string& text) {
    const unsigned mask = ParityMask(parity);
    if (format & BF_EAN_13) {
        const int first = FindDigit(kEan13FirstDigits, mask);
        if (first < 0) return false;
        text.insert(text.begin(), static_cast<char>('0' + first));
        return true;
    }
    if (format == BF_UPC_E) {
        // Number system 1 swaps the two sets, so its mask is looked up inverted. All masks in the
        // table are 32 or more and their complements below 32, so at most one of the two lookups
        // succeeds. Mask 56 means system 0 and check digit 0, mask 7 means system 1 and check
        // digit 0.
        const int systemZero = FindDigit(kUpcECheckDigits, mask), systemOne = FindDigit(kUpcECheckDigits, 63 - mask);
        if (systemZero < 0 && systemOne < 0) return false;
        // The failed lookup is -1, so the maximum is the digit that was found. Six digits become
        // eight.
        text = (systemZero >= 0 ? '0' : '1') + text + static_cast<char>('0' + std::max(systemZero, systemOne));
        return true;
    }
    // Set B has nothing to say in these codes. Upside down their first half looks like nothing else.
    if (format & (BF_EAN_8 | BF_UPC_A)) return parity.find('B') == std::string::npos;
    return true;
}

class LVXEanUpcFragmentDecoder : public LVXIFragmentDecoder {
public:
    void FillFragmentParams(OnedFragmentParams& params, int variant, int) const override {
        // Set A comes first in the table, so halving the count is enough to leave set B out.
        params = {kDigitPatterns[0], variant != 0 ? kBothSets / 2 : kBothSets, kElements};
    }

    bool HasStartAndStop(const LVXOnedDecoderBase* decoder) const override {
        if (!LVXIFragmentDecoder::HasStartAndStop(decoder)) return false;
        const std::vector<int>& sequence = decoder->mUnitSequence;
        // A format is tested against the layouts it belongs to; one that belongs to none passes on
        // its start and stop alone.
        return std::all_of(std::begin(kLayouts), std::end(kLayouts), [&](const SequenceLayout& layout) {
            if (!(decoder->mBarcodeFormat & layout.formats)) return true;
            if (static_cast<int>(sequence.size()) != layout.units) return false;
            return layout.middleGuard < 0 || decoder->mUnits[sequence[layout.middleGuard]].mKind == OUK_MIDDLE_GUARD;
        });
    }

    bool DecodeCharacterWindow(OnedFragmentContext& context, const int* edgeWidths, const int* widths, bool& kindFlag,
                               bool& scaleFlag, int& decodedCount, OnedUnit& unit, OnedUnit*) const override {
        OnedMatchOptions& options = *context.options;
        // The row count chosen in FillFragmentParams is what tells here whether set B may occur.
        if (context.params->patternCount == kBothSets) options.bothParities = kindFlag = true;
        if (!options.edgeMode || options.moduleWidth <= 0) {
            constexpr float kLargestGrowth = 2.5f;
            // Kept from before the new measurement as a bound: with 10 expected, a module of 26 is
            // refused, because such a window probably spans more than one digit.
            const int expected = options.moduleWidth;
            options.moduleWidth = std::accumulate(widths, widths + kElements, 0) / kModules;
            scaleFlag = true;
            if (options.moduleWidth <= 0) return false;
            if (expected > 0 && options.moduleWidth > kLargestGrowth * expected) return false;
        }
        if (!options.edgeMode && IsAmbiguous(widths, options.moduleWidth)) return false;

        const NarrowElements narrow = FindNarrowElements(widths, options.moduleWidth);
        OnedPattern best;
        TakeBetterCandidate(context, edgeWidths, widths, narrow.certain, unit, best);
        constexpr float kFewPixels = 3.0f;
        // The second attempt counts the doubtful element as narrow too. It is made for thin
        // modules, where one pixel more or less can tip an element over the limit.
        if (narrow.doubtful != 0 && !options.edgeMode && context.decoder->GetAverageWidthSample(-1) <= kFewPixels) {
            TakeBetterCandidate(context, edgeWidths, widths, narrow.certain | narrow.doubtful, unit, best);
        }
        if (best.mScore <= 0) return false;
        // Unequal twins keep the best candidate out of the unit, yet the window still counts as
        // decoded.
        if (!HasUnequalTwins(best, widths)) unit.mCandidates[0] = best;
        ++decodedCount;
        return true;
    }

    bool MatchCharacterWindow(OnedFragmentContext& context, const CharacterWindow& window,
                              std::vector<OnedPattern>& candidates, OnedPattern& pattern,
                              bool& useTable) const override {
        const int rowCount = context.params->patternCount;
        const bool hasBothSets = rowCount == kBothSets, isStrict = IsJudgedStrictly(*context.options);
        unsigned close = isStrict ? FindCloseRows(window.widths, context.options->moduleWidth) : ~0u;
        // An add-on has no check digit, so a wrong digit would be hard to notice later; the choice
        // is cut down to clear cases before scoring.
        if (isStrict && (context.decoder->mBarcodeFormat & kAddOnFormats)) {
            close = KeepNearestByEdges(close, window.widths, context.options->moduleWidth);
        }
        const auto append = [&](int row) {
            if (!(close & 1u << row)) return;
            pattern.mWidthTable = kDigitPatterns[row];
            pattern.mSymbolValue = row;
            AppendBestMatch(context, window, pattern, candidates);
        };
        bool isKnown = false;
        pattern.mElementCount = kElements;
        for (int row = 0; row < rowCount; ++row) {
            if (!IsRowOfMask(row, window.key, hasBothSets)) continue;
            isKnown = true;
            append(row);
        }
        // No row belongs to this mask, so nothing has been scored. This differs from rows that
        // were tried and gave no candidate, which go on below.
        if (!isKnown) return false;
        if (!candidates.empty()) return true;
        // No likely digit fits. The caller tries all rows then, which is left out where the close ones are known.
        useTable = !isStrict;
        // Strict matching falls back on the close rows whatever their mask. With set B left out,
        // rowCount keeps rows 10 to 19 from being tried even if they are close.
        for (int row = 0; row < rowCount && isStrict && close != 0; ++row) append(row);
        return true;
    }

    void MatchCharacterLoosely(std::vector<OnedPattern>& patterns, OnedFragmentContext& context, const int* widths,
                               int score, const int excludedValues[3], const float*) const override {
        constexpr int kModuleTenths = 10;
        AppendNearPatterns({*context.params, kModuleTenths}, widths, score, excludedValues, patterns);
    }

    bool DecodeCharacters(LVXOnedDecoderBase* decoder, std::string& text, std::string& rawText,
                          const std::vector<int>& choices, std::vector<int>& moduleCounts, bool& flag, int& score,
                          int& meanScore) const override;

    bool VerifyCheckCharacters(LVXOnedDecoderBase* decoder, const std::string& text, int) const override {
        const uint64_t format = decoder->mBarcodeFormat;
        if (!(format & kEanUpcFormats)) return true;
        const bool isUpcE = format == BF_UPC_E;
        const size_t length = format & BF_EAN_8 || isUpcE ? 8 : format & BF_UPC_A ? 12 : 13;
        // The check digit of a UPC-E code belongs to the UPC-A number it abbreviates, so the text
        // is expanded first. A text of the wrong length fails before that.
        if (text.size() != length || !CheckEanUpcDigit(isUpcE ? ExpandUpcEToUpcA(text) : text)) return false;
        decoder->mResultMarks[0] = text.back();
        return true;
    }

private:
    // The unit only carries the candidates over: what it holds in the end is decided by the best of all.
    void TakeBetterCandidate(OnedFragmentContext& context, const int* edgeWidths, const int* widths,
                             unsigned narrowMask, OnedUnit& unit, OnedPattern& best) const {
        if (!FindStartCandidates(context, {{widths, kElements, edgeWidths}, nullptr, narrowMask}, unit)) return;
        // On equal scores the earlier attempt stays, which is the one with the certain elements
        // alone.
        if (unit.mCandidates[0].mScore > best.mScore) best = unit.mCandidates[0];
        // Cleared so that the next attempt begins with an empty unit and leftovers cannot pass for
        // its result.
        std::fill(std::begin(unit.mCandidates), std::end(unit.mCandidates), OnedPattern());
    }
};

bool LVXEanUpcFragmentDecoder::DecodeCharacters(LVXOnedDecoderBase* decoder, std::string& text, std::string& rawText,
                                                const std::vector<int>& choices, std::vector<int>& moduleCounts, bool&,
                                                int& score, int& meanScore) const {
    constexpr int kGuardElements = 3, kUpcEStopElements = 6, kEan8Units = 11;
    constexpr float kExpectedFactor = 1.7f, kLeastUpcEFactor = 1.2f;
    constexpr int kWeakScore = 50, kPoorScore = 36, kBonus = 5;
    text.clear();
    moduleCounts.clear();
    if (decoder->mBarcodeFormat != BF_UPC_E || decoder->mConfidenceFactor < kLeastUpcEFactor) {
        decoder->mConfidenceFactor = kExpectedFactor;
    }
    const bool isAddOn = (decoder->mBarcodeFormat & kAddOnFormats) != 0;
    SequenceReader reader(*decoder, choices, moduleCounts);
    // Unit 0 is the start. An EAN-13 code with 15 units has its last digit at 13, an add-on with 3
    // units at 2.
    const int lastDigit = reader.GetUnitCount() - (isAddOn ? 1 : 2);  // add-ons have no stop pattern
    if (lastDigit < 1) return false;
    if (decoder->mBarcodeFormat & BF_EAN_13) {
        if (reader.GetUnitCount() < kEan8Units) return false;
        // Eleven units are the length of an EAN-8 code, so the format is changed on the decoder.
        // The local copy of the format must be taken after this, or the checks below would still
        // apply the EAN-13 rules.
        if (reader.GetUnitCount() == kEan8Units) decoder->ReadAs(BF_EAN_8);
    }
    const uint64_t format = decoder->mBarcodeFormat;

    reader.AppendEnd(reader.GetStart(), kGuardElements);
    std::string parity;
    for (int position = 1; position <= lastDigit; ++position) {
        const OnedPattern* digit = reader.Read(position);
        if (!digit) return false;
        OVLog::m_instance.WriteTextLog(9, "patternScore : %d", digit->mScore);
        reader.AppendModules(*digit, digit->mElementCount);
        // The separator between two add-on digits is a space and a bar of one module each. It is
        // no unit of its own, so its counts are added here, and not after the last digit.
        if (isAddOn && position < lastDigit) moduleCounts.insert(moduleCounts.end(), {1, 1});
        // The middle guard adds its modules, with its own element count, but no digit and no
        // letter to the parity.
        if (reader.GetUnit(position).mKind == OUK_MIDDLE_GUARD) continue;
        parity += digit->mSymbolValue < kBothSets / 2 ? 'A' : 'B';
        text += static_cast<char>(digit->mText[0]);
    }
    // The implied digits must be added first: the check sum of EAN-13 includes the first digit,
    // and UPC-E gets its check digit from the parity in the first place. Add-ons are judged by the
    // parity itself.
    if (!AddImpliedDigits(format, parity, text) ||
        !(isAddOn ? CheckAddOnParity(text, parity) : VerifyCheckCharacters(decoder, text, 0))) {
        moduleCounts.clear();
        return false;
    }

    // Replaces the factor used during reading: a last score of 80 gives 1.4.
    decoder->mConfidenceFactor = 1 + 0.5f * reader.GetLastScore() / 100;
    rawText = text;
    if (!isAddOn) reader.AppendEnd(reader.GetStop(), format == BF_UPC_E ? kUpcEStopElements : kGuardElements);
    meanScore = reader.GetMeanScore();
    // The weakest character decides almost alone: a mean of 80 and a lowest score of 60 give 8 +
    // 54 = 62.
    score = static_cast<int>(0.1 * meanScore + 0.9 * reader.GetLowestScore());
    if (reader.CountBelow(kPoorScore) < 2 && IsReadAsPrinted(*decoder)) score += kBonus;
    score = LessenForWeakCharacters(score, 0.2, reader.CountBelow(kWeakScore), lastDigit + 1);
    OVLog::m_instance.WriteTextLog(9, "score:%d", score);
    return !text.empty();
}

// A bar of one module, a space of one and a bar of two. However much ink spreads, two modules lie between the bars'
// first edges and three between their last ones.
bool IsAddOnStart(const int* widths) {
    constexpr float kLeastRatio = 0.5f, kLargestRatio = 0.85f;
    // Nominal widths 1 1 2 give 2 / 3, or about 0.67. With bars 0.3 wider they are 1.3 0.7 2.3 and
    // the ratio stays the same. The plain guard 1 1 1 gives 1 and is refused.
    const float ratio = static_cast<float>(widths[0] + widths[1]) / static_cast<float>(widths[1] + widths[2]);
    return ratio > kLeastRatio && ratio < kLargestRatio;
}

// Two or five digits, each behind a separator, and no stop pattern: the last digit takes its place.
class LVXEanUpcAddOnFragmentDecoder final : public LVXEanUpcFragmentDecoder {
    void FillFragmentParams(OnedFragmentParams& params, int, int) const override {
        params = {kDigitPatterns[0], kBothSets, kElements};
    }

    bool HasStartAndStop(const LVXOnedDecoderBase* decoder) const override {
        // The start with two digits or with five. Kinds of units are not asked for, since the last
        // one is a digit.
        return decoder->mUnitSequence.size() == 3 || decoder->mUnitSequence.size() == 6;
    }

    bool MatchStartStop(OnedFragmentContext& context, const std::vector<int>& widths,
                        const std::vector<int>& pairWidths, OnedPattern& pattern, std::vector<OnedPattern>& patterns,
                        bool atStart) const override {
        // Patterns already in the list are the caller's: filtering, bonus and sorting below begin
        // at this index, and the result tells whether this call added any.
        const size_t earlier = patterns.size();
        if (!atStart) {
            const int count = static_cast<int>(widths.size());
            const int last = count - kElements;
            if (last < 0) return false;
            pattern.mElementCount = kElements;
            const int* digit = widths.data() + last;
            // Measured from the last four widths alone, so a change of scale along the code does
            // not disturb the final digit.
            const int moduleWidth = std::accumulate(digit, digit + kElements, 0) / kModules;
            const unsigned close = IsJudgedStrictly(*context.options)
                                       ? KeepNearestByEdges(FindCloseRows(digit, moduleWidth), digit, moduleWidth)
                                       : ~0u;
            for (int row = 0; row < kBothSets; ++row) {
                if (!(close & 1u << row)) continue;
                pattern.mWidthTable = kDigitPatterns[row];
                pattern.mSymbolValue = row;
                MatchPatternAt(context, {widths.data(), count}, last, pattern, patterns, count);  // there alone
            }
            return patterns.size() > earlier;
        }
        constexpr int kOutermostBonus = 20;
        LVXIFragmentDecoder::MatchStartStop(context, widths, pairWidths, pattern, patterns, atStart);
        const auto isOther = [&widths](const OnedPattern& start) {
            return !IsAddOnStart(&widths[start.mFirstElement]);
        };
        patterns.erase(std::remove_if(patterns.begin() + static_cast<std::ptrdiff_t>(earlier), patterns.end(), isOther),
                       patterns.end());
        // Of several places that look like a start, the one at the very first element is
        // preferred. The bonus can change the ranking, so the sort has to follow it.
        for (size_t i = earlier; i < patterns.size(); ++i) {
            if (patterns[i].mFirstElement == 0) patterns[i].mScore += kOutermostBonus;
        }
        SortPatternsByScore(patterns, earlier);
        return patterns.size() > earlier;
    }
};

}  // namespace

const LVXIFragmentDecoder& GetEanUpcFragment() {
    // Created at the first call and shared by all callers; the reference stays valid until the
    // program ends.
    static const LVXEanUpcFragmentDecoder instance;
    return instance;
}

const LVXIFragmentDecoder& GetAddOnFragment() {
    static const LVXEanUpcAddOnFragmentDecoder instance;
    return instance;
}

// Returned as a reference to the whole array, so the row and element counts remain part of the
// type.
const int (&GetEanUpcDigitPatterns())[20][4] { return kDigitPatterns; }

bool CheckEanUpcDigit(const std::string& text) {
    int sum = 0, weight = 1;  // 1 and 3 in turn, from the check digit on
    // Counting from the right makes one loop serve all lengths. For 96385074 the sum is 4 + 21 + 0
    // + 15 + 8 + 9 + 6 + 27 = 90, which fits. An empty text fails.
    for (auto digit = text.rbegin(); digit != text.rend(); ++digit, weight = 4 - weight) {
        if (*digit < '0' || *digit > '9') return false;
        sum += weight * (*digit - '0');
    }
    return !text.empty() && sum % 10 == 0;
}

std::string ExpandUpcEToUpcA(const std::string& text) {
    // Needs the number system, six digits and the check digit. Any other length gives an empty
    // text, which CheckEanUpcDigit refuses.
    if (text.size() != 8) return {};
    const std::string digits = text.substr(1, 6);
    // The last of the six digits tells where zeros were left out; all branches rebuild ten digits.
    // With 0 to 2 it is also part of the number: 123452 becomes 12 2 0000 345.
    const char last = digits[5];
    std::string number;
    if (last <= '2') {
        number = digits.substr(0, 2) + last + "0000" + digits.substr(2, 3);
    } else if (last == '3') {
        // Here, as with 4 below, the last digit is a mere sign and is dropped: 123453 becomes 123
        // 00000 45.
        number = digits.substr(0, 3) + "00000" + digits.substr(3, 2);
    } else if (last == '4') {
        number = digits.substr(0, 4) + "00000" + digits[4];
    } else {
        // From 5 on the last digit is kept as the final one: 123456 becomes 12345 0000 6.
        number = digits.substr(0, 5) + "0000" + last;
    }
    return text.front() + number + text.back();
}

bool CheckAddOnParity(const std::string& text, const std::string& parity) {
    static const char* const kTwoDigits[] = {"AA", "AB", "BA", "BB"};
    static const char* const kFiveDigits[] = {"BBAAA", "BABAA", "BAABA", "BAAAB", "ABBAA",
                                              "AABBA", "AAABB", "ABABA", "ABAAB", "AABAB"};
    const auto digit = [&text](int i) { return text[i] - '0'; };
    // Comes before the sums, which take every character for a digit.
    if (std::any_of(text.begin(), text.end(), [](char c) { return c < '0' || c > '9'; })) return false;
    // The value modulo 4 picks the sets: 53 leaves 1 and must be written as "AB".
    if (text.size() == 2) return parity == kTwoDigits[(10 * digit(0) + digit(1)) % 4];
    if (text.size() == 5) {
        // For 12345 the sum is 3 * 9 + 9 * 6 = 81, so the last digit, 1, asks for "BABAA". Lengths
        // other than two and five are refused.
        return parity == kFiveDigits[(3 * (digit(0) + digit(2) + digit(4)) + 9 * (digit(1) + digit(3))) % 10];
    }
    return false;
}

}  // namespace orvane::lvx
