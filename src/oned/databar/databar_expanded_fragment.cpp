#include <algorithm>
#include <cmath>
#include <numeric>

#include "oned/characters/character_candidates.h"
#include "oned/characters/width_scoring.h"
#include "oned/databar/databar_element_string.h"
#include "oned/databar/databar_finders.h"
#include "oned/databar/databar_fragment_base.h"
#include "oned/databar/databar_values.h"
#include "oned/oned_decoder_base.h"

namespace orvane::lvx {
namespace {

constexpr int kElements = kDataBarCharacterElements, kModules = 17;

// What a unit holds: the characters left of a finder are printed from left to right, those right of it the other way.
enum Segment : int { FINDER = 0, RIGHT_CHARACTER = 1, LEFT_CHARACTER = 2 };

struct CharacterGroup {
    int oddModules, widestOdd, widestEven, multiplier, firstValue;
};
constexpr CharacterGroup kGroups[] = {
    {12, 7, 2, 4, 0}, {10, 5, 4, 20, 348}, {8, 4, 5, 52, 1388}, {6, 3, 6, 104, 2948}, {4, 1, 8, 204, 3988}};

const CharacterGroup* FindGroup(const int* modules) {  // null = no character has so many odd modules
    const int odd = modules[0] + modules[2] + modules[4] + modules[6];
    const auto group = std::find_if(std::begin(kGroups), std::end(kGroups),
                                    [odd](const CharacterGroup& entry) { return entry.oddModules == odd; });
    return group == std::end(kGroups) ? nullptr : group;
}

int CountModules(const int* modules) { return std::accumulate(modules, modules + kElements, 0); }

// The weights of a character go on from those of the one before it: the powers of 3.
int ChecksumPortion(int finder, int segment, const int* modules) {
    constexpr int kModulus = 211;
    const int exponent = 2 * kElements * finder - (segment == LEFT_CHARACTER ? kElements : 0);
    if (exponent < 0) return 0;  // the check character itself
    int weight = 1, sum = 0;
    for (int i = 0; i < exponent; ++i) weight = 3 * weight % kModulus;
    for (int i = 0; i < kElements; ++i) {
        sum += modules[i] * weight;
        weight = 3 * weight % kModulus;
    }
    return sum;
}

// Reads one data character from its widths, in its own direction. Where they are ambiguous, so is the character.
class CharacterReading {
public:
    CharacterReading(const OnedFragmentContext& context, const LVXDatabarFragmentDecoder& fragment, const int* widths,
                     int segment)
        : mContext(context), mFragment(fragment), mWidths(widths), mSegment(segment) {}

    const std::vector<OnedPattern>& Read() {
        constexpr double kEdgeModule = 10;
        const int length = CountModules(mWidths);
        const bool isEdgeMode = mContext.options->edgeMode;
        mModuleWidth = isEdgeMode ? kEdgeModule : length / static_cast<double>(kModules);
        mContext.options->moduleWidth = static_cast<int>(mModuleWidth);
        if (mModuleWidth < 1) return mCandidates;

        int modules[kElements];
        for (int i = 0; i < kElements; ++i) {
            modules[i] = std::max(static_cast<int>(std::lround(mWidths[i] / mModuleWidth)), 1);
        }
        if (isEdgeMode && std::abs(kModules - CountModules(modules)) == 2) CorrectWorstRounding(length, modules);
        const int missing = kModules - CountModules(modules);
        if (std::abs(missing) == 1) {
            TryCorrections(missing, modules);
        } else if (missing != 0 || !Accept(modules)) {
            ReadByPairSums();
        }
        return mCandidates;
    }

private:
    // The element whose rounding went farthest the wrong way.
    void CorrectWorstRounding(int length, int* modules) const {
        const int change = CountModules(modules) >= kModules ? -1 : 1;
        const double moduleWidth = length / static_cast<double>(kModules);
        int worst = 0;
        double worstError = 0;
        for (int i = 0; i < kElements; ++i) {
            const double error = change * (mWidths[i] / moduleWidth - modules[i]);
            if (error <= worstError) continue;
            worst = i;
            worstError = error;
        }
        modules[worst] += change;
    }

    // A module too many or too few: any element of the kind that isn't right may have it.
    void TryCorrections(int missing, int* modules) {
        for (int i = FindGroup(modules) ? 1 : 0; i < kElements; i += 2) {
            if (modules[i] + missing < 1) continue;
            modules[i] += missing;
            Accept(modules);
            modules[i] -= missing;
        }
    }

    // By the sums of neighbours, which ink spread doesn't change. Sums near a half may be rounded the other way.
    void ReadByPairSums() {
        constexpr double kNearHalf = 0.08;
        constexpr int kPairs = 6, kLeastSum = 2, kLargestSum = 9, kLeastScore = 15;
        int sums[kPairs];
        std::vector<std::pair<int, int>> alternatives;  // pair, change
        for (int i = 0; i < kPairs; ++i) {
            const double sum = (mWidths[i] + mWidths[i + 1]) / mModuleWidth;
            sums[i] = static_cast<int>(std::lround(sum));
            if (sums[i] < kLeastSum || sums[i] > kLargestSum) return;
            const double overHalf = sum - std::floor(sum) - 0.5;
            if (std::abs(overHalf) < kNearHalf) alternatives.emplace_back(i, overHalf >= 0 ? -1 : 1);
        }
        for (size_t next = 0;; ++next) {
            int modules[kElements];
            ModulesFromSums(sums, modules);
            if (FindGroup(modules) && CountModules(modules) == kModules &&
                NormalizeElementWidths(mContext, mWidths, kElements, modules) > kLeastScore) {
                Accept(modules);
                return;
            }
            if (next == alternatives.size()) return;
            sums[alternatives[next].first] += alternatives[next].second;
        }
    }

    static void ModulesFromSums(const int* sums, int* modules) {
        constexpr int kWidest = 8, kLast = kElements - 1;
        modules[0] = kWidest;
        for (int i = 0; i < kLast - 1; ++i) modules[i + 1] = sums[i] - modules[i];
        modules[kLast] = kModules - std::accumulate(modules, modules + kLast, 0);
        const int narrowest = std::min({modules[0], modules[2], modules[4], modules[6]});
        if (narrowest > 1) {
            for (int i = 0; i < kElements; ++i) modules[i] += i % 2 == 0 ? 1 - narrowest : narrowest - 1;
        }
        for (int i = 0; i < kLast; ++i) {
            if (modules[i] != 0) continue;
            modules[i] = 1;
            for (int k = i + 1; k < kLast; ++k) modules[k] += (k - i) % 2 == 1 ? -1 : 1;
        }
    }

    bool Accept(const int* modules) {
        constexpr int kLeastScore = 20;
        const CharacterGroup* group = FindGroup(modules);
        const int score = group ? NormalizeElementWidths(mContext, mWidths, kElements, modules) : 0;
        if (score < kLeastScore) return false;
        const int odd[] = {modules[0], modules[2], modules[4], modules[6]};
        const int even[] = {modules[1], modules[3], modules[5], modules[7]};
        const int value = mFragment.ComputeCharacterValue(
            static_cast<int>(group - kGroups), DataBarSubsetValue(even, 4, group->widestEven, true),
            DataBarSubsetValue(odd, 4, group->widestOdd, false), mSegment);
        AddCandidate(mCandidates, modules, kElements, value, score);
        return true;
    }

    const OnedFragmentContext& mContext;
    const LVXDatabarFragmentDecoder& mFragment;
    const int* mWidths;
    int mSegment;
    double mModuleWidth = 0;
    std::vector<OnedPattern> mCandidates;
};

class LVXDatabarExpandedFragmentDecoder final : public LVXDatabarFragmentDecoder {
public:
    const int* GetFinderTable() const override { return kDataBarExpandedFinders[0]; }
    int ComputeCharacterValue(int group, int evenValue, int oddValue, int) const override {
        return oddValue * kGroups[group].multiplier + evenValue + kGroups[group].firstValue;
    }
    bool HasStartAndStop(const LVXOnedDecoderBase* decoder) const override {
        constexpr size_t kLeastUnits = 6;
        return decoder->mUnitSequence.size() >= kLeastUnits;
    }
    // The finders may stand anywhere.
    void FindElementAtPosition(std::pair<int, int>& range, const Elements&, int first, int last, bool, uint64_t,
                               float) const override {
        range = {first, last};
    }

    bool DecodeCharacterWindow(OnedFragmentContext& context, const int*, const int* measured, bool&, bool&, int&,
                               OnedUnit& unit, OnedUnit*) const override {
        if (unit.mSegmentKind == FINDER) return DecodeFinder(context, measured, unit);
        int widths[kElements];
        std::copy_n(measured, kElements, widths);
        if (unit.mSegmentKind == RIGHT_CHARACTER) std::reverse(widths, widths + kElements);
        CharacterReading reading(context, *this, widths, unit.mSegmentKind);
        std::vector<OnedPattern> candidates = reading.Read();
        if (candidates.empty()) return false;
        unit.mKind = OUK_CHARACTER;
        unit.mScore = candidates.back().mScore;
        SortPatternsByScore(candidates);
        std::copy_n(candidates.begin(), std::min(candidates.size(), std::size(unit.mCandidates)), unit.mCandidates);
        return true;
    }

    float GetFactorOfChecks() const override { return 1.5f; }

    bool DecodeCharacters(LVXOnedDecoderBase* decoder, std::string& text, std::string& rawText,
                          const std::vector<int>& choices, std::vector<int>& moduleCounts, bool& flag, int& score,
                          int& meanScore) const override {
        constexpr int kModulus = 211, kLeastCharacters = 4, kBits = 12;
        if (HasUnsureEnds(*decoder)) return false;
        text.clear();
        std::vector<const OnedUnit*> finders;
        std::vector<OnedUnit*> characters;
        moduleCounts.clear();
        for (int index : decoder->mUnitSequence) {
            OnedUnit& unit = decoder->mUnits[index];
            const bool isCharacter = unit.mCandidates[0].mElementCount == kElements;
            if (isCharacter) {
                characters.push_back(&unit);
            } else {
                finders.push_back(&unit);
            }
            const int count = isCharacter ? kElements : kFinderElements;
            const int* modules = unit.mCandidates[0].mValues;
            const auto begin = moduleCounts.insert(moduleCounts.end(), modules, modules + count);
            if (isCharacter && unit.mSegmentKind != LEFT_CHARACTER) std::reverse(begin, moduleCounts.end());
        }
        // Every symbol begins with the same finder; other rows of a stacked one begin with others.
        const bool beginsSymbol = !finders.empty() && finders[0]->mCandidates[0].mAuxValue == 0;
        if (characters.size() < kLeastCharacters || !beginsSymbol) return false;

        CandidateChooser chooser(choices);
        std::string bits;
        int checkValue = -1, checksum = 0;
        for (size_t i = 0; i < characters.size(); ++i) {
            const OnedPattern* character = chooser.Next(*characters[i]);
            if (!character || character->mSymbolValue < 0) return false;
            score = std::min(score, character->mScore);
            if (i == 0) {
                checkValue = character->mSymbolValue;
                continue;
            }
            const size_t finder = i / 2;  // a finder stands between every two characters
            if (finder >= finders.size()) return false;
            checksum += ChecksumPortion(finders[finder]->mCandidates[0].mAuxValue, characters[i]->mSegmentKind,
                                        character->mValues);
            for (int bit = kBits - 1; bit >= 0; --bit) bits += character->mSymbolValue >> bit & 1 ? '1' : '0';
        }
        const int countValue = kModulus * static_cast<int>(characters.size() - kLeastCharacters);
        if (checksum % kModulus + countValue != checkValue) return false;
        flag = bits[0] == '1';
        if (!DecodeExpandedElementString(text, bits)) return false;
        rawText = text;
        meanScore = score;
        return true;
    }

private:
    // Without its first character the sequence has a finder too many, and where the outermost finders may be other ones
    // too, nothing tells which symbol it is.
    static bool HasUnsureEnds(const LVXOnedDecoderBase& decoder) {
        const std::vector<int>& sequence = decoder.mUnitSequence;
        if (sequence.size() < 2) return true;
        const auto isFinder = [&](size_t place) {
            return decoder.mUnits[sequence[place]].mCandidates[0].mElementCount == kFinderElements;
        };
        const auto isDoubtfulFinder = [&](size_t place) {
            return isFinder(place) && decoder.mUnits[sequence[place]].mCandidates[1].mScore != 0;
        };
        if (decoder.mUnits[sequence[0]].mKind == OUK_GAP && isFinder(1)) return true;
        return isDoubtfulFinder(1) && (isDoubtfulFinder(sequence.size() - 1) || isDoubtfulFinder(sequence.size() - 2));
    }

    // Left to right or mirrored; every second finder is.
    static bool DecodeFinder(const OnedFragmentContext& context, const int* widths, OnedUnit& unit) {
        constexpr int kFinderModules = 15, kLeastScore = 35, kFinders = 2 * std::size(kDataBarExpandedFinders);
        const int moduleWidth = (std::accumulate(widths, widths + kFinderElements, 0) - 1) / kFinderModules;
        context.options->moduleWidth = moduleWidth;
        OnedPattern best;
        for (int value = 0; value < kFinders; ++value) {
            int modules[kFinderElements];
            std::copy_n(kDataBarExpandedFinders[value / 2], kFinderElements, modules);
            if (value % 2 == 1) std::reverse(modules, modules + kFinderElements);
            const int score = NormalizeElementWidths(context, widths, kFinderElements, modules);
            if (score <= best.mScore) continue;
            std::copy_n(modules, kFinderElements, best.mValues);
            best.mSymbolValue = best.mAuxValue = value;
            best.mScore = best.mMatchScore = score;
        }
        if (best.mScore < kLeastScore) return false;
        best.mElementCount = kFinderElements;
        best.mAuxFlags = moduleWidth;
        unit.mCandidates[0] = best;
        unit.mKind = OUK_CHARACTER;
        unit.mScore = best.mScore;
        return true;
    }
};

}  // namespace

const LVXDatabarFragmentDecoder& GetDataBarExpandedFragment() {
    static const LVXDatabarExpandedFragmentDecoder instance;
    return instance;
}

}  // namespace orvane::lvx
