/*
 * Settles which candidate each uncertain character of a sequence stands for. CollectUnitPatterns
 * strips clear characters down to their best candidate and lists the others with a priority.
 * DecodeAmbiguousCharacters takes that list, walks through combinations of candidate indices, and
 * keeps a text that the format's own checks accept. For deblurred lines of EAN and UPC codes, or
 * when forced, the module counts of the elements must also agree with the chosen patterns.
 * CollectUnitPatterns has to run first, since its list and maxCandidates steer the search.
 */
#include <algorithm>
#include <array>
#include <cstdlib>

#include "oned/characters/character_candidates.h"
#include "oned/characters/text_reading.h"
#include "oned/oned_decoder_base.h"
#include "oned/sequence/cut_off_code.h"
#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

// EAN/UPC digits that ink spread turns into each other: 1 and 7, 2 and 8.
struct Confusion {
    // Looks through the first candidates of a unit. Candidates 5, 1, 7 form a pair without
    // touching the best one; 1 and 8 form none. A count of zero leaves both flags false.
    explicit Confusion(const OnedUnit& unit, int candidates) {
        constexpr char kDigits[] = {'1', '7', '2', '8'};
        bool isFound[4] = {};
        for (int i = 0; i < candidates; ++i) {
            for (int k = 0; k < 4; ++k) {
                if (GetCandidate(unit, i)->mText[0] != kDigits[k]) continue;
                isFound[k] = true;
                // Set for any of the four digits, so it means something just together with isPair.
                if (i == 0) isBestAffected = true;
            }
        }
        isPair = (isFound[0] && isFound[1]) || (isFound[2] && isFound[3]);
    }
    bool isPair = false, isBestAffected = false;
};

void KeepBestCandidateOnly(OnedUnit& unit) {
    // A copy, because the loop below clears slot 0 as well.
    const OnedPattern best = *GetCandidate(unit, 0);
    for (int i = 0; i < 3; ++i) unit.mCandidates[i] = unit.mAltCandidates[i] = OnedPattern();
    unit.mCandidates[0] = best;
}

}  // namespace

void LVXOnedDecoderBase::CollectUnitPatterns(int& maxCandidates, Ambiguities& ambiguities, std::vector<int>&) {
    constexpr uint64_t kWellChecked = BF_CODE_128 | BF_CODE_93 | BF_GS1_DATABAR;
    constexpr int kMostPriority = 100, kPriorityOfConfusion = 100;
    const int certainScore = mBarcodeFormat & kWellChecked ? 72 : 60;
    // The loop raises maxCandidates and never resets it, so the caller has to start it at zero.
    // Units that are settled below count towards it too.
    for (int index : mUnitSequence) {
        OnedUnit& unit = mUnits[index];
        const bool isFinder =
            (mBarcodeFormat & kExpandedFormats) && unit.mCandidates[0].mElementCount == kFinderElements;
        if (unit.mKind == OUK_START || unit.mKind == OUK_STOP || isFinder) continue;
        const int count = CountCandidates(unit);
        maxCandidates = std::max(maxCandidates, count);
        if (count < 2) continue;

        // Other formats pass a count of zero and so have no confusable pair.
        const Confusion confusion(unit, mBarcodeFormat & kEanUpcFormats ? count : 0);
        const int bestScore = unit.mCandidates[0].mScore;
        // A confusable pair stays open however high its score is, since ink spread can give the
        // wrong digit the better score.
        if (!confusion.isPair && bestScore >= certainScore) {
            KeepBestCandidateOnly(unit);
            continue;
        }
        AmbiguousIndexValuesInfo& entry = ambiguities.emplace_back();
        for (int i = 0; i < count; ++i) entry.values.push_back(i);
        // A best score of 59 gives 41, and one of 100 or more gives 1. A confusable pair with a
        // best score of 80 gets 20 + 100 = 120.
        entry.priority = std::max(1, kMostPriority - bestScore);
        if (confusion.isPair && confusion.isBestAffected) entry.priority += kPriorityOfConfusion;
        // The entry is already in the list, so its own index is the size less one.
        entry.ordinal = static_cast<int>(ambiguities.size()) - 1;
    }
}

namespace {

// Compares a combination of candidates with the module counts of a deblurred line.
class WidthCheck {
public:
    WidthCheck(const LVXOnedDecoderBase& decoder, const std::vector<SegmentInfo>& elements)
        : mDecoder(decoder), mElements(elements) {
        const uint64_t format = decoder.mBarcodeFormat;
        constexpr size_t kShortCode128 = 5;
        // Short Code 128 sequences, of fewer than five units, may contradict the line in one
        // character instead of two.
        if (format == BF_CODE_128 && decoder.mUnitSequence.size() < kShortCode128) {
            mMostSwapped = mMostDeviating = 1;
        } else if (format == BF_EAN_13 || format == BF_UPC_A) {
            mMostDeviating = 3;
        }
    }

    bool Accepts(const std::vector<int>& choices) const {
        CandidateChooser chooser(choices);
        int swapped = 0, deviating = 0;
        // The first and the last unit are not compared. A sequence of one or two units therefore
        // passes.
        for (size_t i = 1; i + 1 < mDecoder.mUnitSequence.size(); ++i) {
            const OnedPattern* pattern = chooser.Next(mDecoder.mUnits[mDecoder.mUnitSequence[i]]);
            if (!pattern) continue;
            bool isSwapped = false;
            // A swapped character has a deviation too, so it counts against both limits.
            if (MeasureDeviation(*pattern, isSwapped) > 0) ++deviating;
            if (isSwapped) ++swapped;
        }
        return swapped <= mMostSwapped && deviating <= mMostDeviating;
    }

private:
    int WidthAt(int element) const {
        // An element beyond the line has width zero, which counts as a deviation from any pattern
        // that expects modules there.
        return element >= 0 && element < static_cast<int>(mElements.size()) ? mElements[element].finerLength : 0;
    }

    int MeasureDeviation(const OnedPattern& pattern, bool& isSwapped) const {
        int deviation = 0;
        for (int i = 0; i < pattern.mElementCount; ++i) {
            const int width = WidthAt(pattern.mFirstElement + i), expected = kModuleUnit * pattern.mValues[i];
            deviation += std::abs(width - expected);
            // The last element has no right neighbour, so it can deviate but not count as swapped.
            if (width == expected || i + 1 >= pattern.mElementCount) continue;
            const bool isNextExact = WidthAt(pattern.mFirstElement + i + 1) == kModuleUnit * pattern.mValues[i + 1];
            // Swapped means that one module was measured for two, or two for one, while the next
            // element is exact. An element of one and a half modules against one sums to 2.5 and
            // does not qualify. The break leaves the deviation incomplete, which is enough because
            // the caller just compares it with zero.
            if (isNextExact && width + expected == 3 * kModuleUnit && std::min(width, expected) == kModuleUnit) {
                isSwapped = true;
                break;
            }
        }
        return deviation;
    }

    // Both are references, so the decoder and the elements must outlive the check.
    const LVXOnedDecoderBase& mDecoder;
    const std::vector<SegmentInfo>& mElements;
    int mMostSwapped = 2, mMostDeviating = 2;
};

// Tries the candidates of uncertain characters until the code's own checks accept a text.
class CombinationSearch {
public:
    CombinationSearch(LVXOnedDecoderBase& decoder, int givenScore)
        : mDecoder(decoder), mFormat(decoder.mBarcodeFormat), mGivenScore(givenScore) {}

    bool Read(const std::vector<int>& choices, TextReading& reading) const {
        return ReadText(mDecoder, choices, mGivenScore, reading);
    }

    bool FindFirst(OVDataPriorIterater& combinations, TextReading& reading) const {
        for (int tries = GetMostTries(); tries > 0; --tries) {
            // The combination is read before the iterator moves on, so the one it starts with is
            // tried as well.
            if (Read(combinations.GetCurAmbiguousWordsArray(), reading)) return true;
            if (!combinations.UpdateCurAmbiguousWordsArray()) break;
        }
        return false;
    }

    // The accepted text that the widths of the line speak for most.
    bool FindBest(OVDataPriorIterater& combinations, const WidthCheck& check, size_t edges, TextReading& best) const {
        constexpr size_t kEan13Elements = 59;
        constexpr int kGoodScore = 60;
        int bestScore = -1;
        for (int tries = GetMostTries(); tries > 0; --tries) {
            TextReading reading;
            int recordedScore = -1;
            const std::vector<int>& choices = combinations.GetCurAmbiguousWordsArray();
            if (Read(choices, reading) && check.Accepts(choices)) {
                const size_t counts = reading.moduleCounts.size();
                // The text must account for every edge of the line. For EAN-13 formats a full
                // symbol of 59 elements will also do.
                const bool isWhole = counts == edges || (counts == kEan13Elements && (mFormat & kEan13Formats));
                // The clamp keeps an accepted text with a negative score apart from the -1 of a
                // refused one.
                if (isWhole) recordedScore = std::max(reading.GetBalancedScore(), 0);
            }
            // Strictly greater, so the earlier of two equal texts stays.
            if (recordedScore > bestScore) {
                bestScore = recordedScore;
                best = reading;
                best.score = recordedScore;
            }
            // A score of 61 ends the search, while one of 60 goes on to the next combination.
            if (recordedScore > kGoodScore || !combinations.UpdateCurAmbiguousWordsArray()) break;
        }
        return bestScore >= 0;
    }

private:
    // One in 103 texts passes the check character of Code 128 by chance, so that only the likeliest one may try.
    int GetMostTries() const { return mFormat == BF_CODE_128 ? 1 : mFormat & BF_GS1_DATABAR ? 8 : 16; }

    LVXOnedDecoderBase& mDecoder;
    uint64_t mFormat;
    int mGivenScore;
};

}  // namespace

bool LVXOnedDecoderBase::DecodeAmbiguousCharacters(Ambiguities& ambiguities, int maxCandidates, const Edges& edges,
                                                   const Elements& elements, bool forceWidthCheck, SequenceText& out) {
    if (!mFragmentDecoder) return false;
    const bool checksWidths = !edges.empty() && ((mBarcodeFormat & kEanUpcFormats) || forceWidthCheck);
    const bool isReadFromRows = edges.empty() && elements.empty();
    if (isReadFromRows && IsPartOfLongerCode(*this)) return false;
    // out is read as well as written: its score on entry is handed to each reading.
    const CombinationSearch search(*this, out.score);
    TextReading reading;
    bool isRead = false;
    // With nothing uncertain there is one reading, and the widths are not compared. Its score is
    // balanced all the same.
    if (ambiguities.empty()) {
        isRead = search.Read({}, reading);
        if (checksWidths) reading.score = reading.GetBalancedScore();
    } else {
        OVDataPriorIterater combinations(maxCandidates, ambiguities);
        isRead = checksWidths ? search.FindBest(combinations, WidthCheck(*this, elements), edges.size(), reading)
                              : search.FindFirst(combinations, reading);
    }
    if (!isRead) return false;
    // AcceptText has to see the reading before the move below takes its contents. On failure out
    // stays untouched.
    AcceptText(*this, reading);
    out = std::move(reading);
    return true;
}

}  // namespace orvane::lvx
