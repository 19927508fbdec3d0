/*
 * Tests how uncertain characters are collected and how their combinations are searched, on
 * sequences built by hand. ChosenText stands in for the fragment decoder, accepts one list of
 * choices and counts how often it is asked. The fixture adds units to a bare decoder, collects the
 * ambiguities and then decodes them. Each case starts with a reset, because the cases of a test
 * share one decoder.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "oned/oned_decoder_base.h"

namespace orvane::lvx {
namespace {

// A fragment decoder that accepts one combination of choices.
class ChosenText : public LVXIFragmentDecoder {
public:
    // Equals the number of edges and of elements in the width test, so that an accepted text
    // passes there as whole.
    static constexpr size_t kModuleCounts = 20;

    explicit ChosenText(std::vector<int> accepted) : mAccepted(std::move(accepted)) {}
    bool DecodeCharacterWindow(OnedFragmentContext&, const int*, const int*, bool&, bool&, int&, OnedUnit&,
                               OnedUnit*) const override {
        return false;
    }
    bool MatchCharacterWindow(OnedFragmentContext&, const CharacterWindow&, std::vector<OnedPattern>&, OnedPattern&,
                              bool&) const override {
        return false;
    }
    void FillFragmentParams(OnedFragmentParams&, int, int) const override {}
    void SelectEndPatternRow(OnedFragmentContext&, OnedPattern&, bool) const override {}
    bool DecodeCharacters(LVXOnedDecoderBase* decoder, std::string& text, std::string&, const std::vector<int>& choices,
                          std::vector<int>& moduleCounts, bool&, int&, int&) const override {
        // Refused tries count too, which lets the tests see where the search gave up.
        ++mTries;
        moduleCounts.resize(kModuleCounts);
        // Changed even when the text is refused below, so that the tests notice if a refused text
        // leaves its format behind.
        decoder->mBarcodeFormat = BF_CODE_93;  // as a text does that belongs to another format
        text = "text";
        return choices == mAccepted;
    }
    mutable int mTries = 0;

private:
    std::vector<int> mAccepted;
};

// Candidates by character and score.
using Candidates = std::vector<std::pair<char, int>>;

class UncertainSequence : public ::testing::Test {
protected:
    // The first three candidates fill the main slots and the rest the alternative ones. An empty
    // list makes a unit without candidates, which the width test uses for the ends.
    int Add(const Candidates& candidates) {
        int index = -1;
        OnedUnit& unit = decoder.NewUnit(index);
        unit.mKind = OUK_CHARACTER;
        for (size_t i = 0; i < candidates.size(); ++i) {
            OnedPattern& pattern = i < 3 ? unit.mCandidates[i] : unit.mAltCandidates[i - 3];
            pattern.mText[0] = candidates[i].first;
            pattern.mScore = candidates[i].second;
        }
        decoder.mUnitSequence.push_back(index);
        return index;
    }
    void Collect() {
        std::vector<int> scratch;
        // CollectUnitPatterns just raises the maximum and appends to the list, so both must be
        // emptied first.
        maxCandidates = 0;
        ambiguities.clear();
        decoder.CollectUnitPatterns(maxCandidates, ambiguities, scratch);
    }
    bool Decode(const LVXIFragmentDecoder& fragment, const LVXOnedDecoderBase::Edges& edges = {},
                const LVXOnedDecoderBase::Elements& elements = {}) {
        // The decoder keeps a pointer to an object of the caller, so it is set anew for each call.
        decoder.mFragmentDecoder = &fragment;
        SequenceText text;
        // Width checks are not forced, so they take place for EAN and UPC formats with edges and
        // for nothing else.
        return decoder.DecodeAmbiguousCharacters(ambiguities, maxCandidates, edges, elements, false, text);
    }

    LVXOnedDecoderBase decoder;
    int maxCandidates = 0;
    LVXOnedDecoderBase::Ambiguities ambiguities;
};

TEST_F(UncertainSequence, ClearCharactersAreSettled) {
    struct Case {
        const char* name;
        uint64_t format;
        Candidates candidates;
        int priority;  // 0 = settled
    };
    // A best score of 65 settles a Code 39 character, whose limit is 60, but not a Code 128 one,
    // whose limit is 72. Unsettled characters get 100 less the best score, as in 100 - 59 = 41.
    // The pair 1 and 7 adds another 100 if the best candidate is one of the confusable digits, as
    // in 20 + 100 = 120.
    for (const Case& c : std::vector<Case>{
             {"one candidate", BF_CODE_39, {{'A', 30}}, 0},
             {"clear", BF_CODE_39, {{'A', 65}, {'B', 20}}, 0},
             {"unclear", BF_CODE_39, {{'A', 59}, {'B', 20}}, 41},
             {"not clear enough for Code 128", BF_CODE_128, {{'A', 65}, {'B', 20}}, 35},
             {"digits that ink makes alike", BF_EAN_13, {{'1', 80}, {'7', 78}}, 120},
             {"other digits", BF_EAN_13, {{'1', 80}, {'2', 78}}, 0},
             {"alike, but not the best one", BF_EAN_13, {{'5', 80}, {'1', 78}, {'7', 70}}, 20},
             {"alternatives", BF_CODE_39, {{'A', 65}, {'B', 30}, {'C', 30}, {'D', 30}}, 0},
         }) {
        decoder.Reset(false);
        decoder.mUnitSequence.clear();
        decoder.mBarcodeFormat = c.format;
        const int unit = Add(c.candidates);
        Collect();
        // An entry has a priority of at least 1, so 0 is free to stand for an empty list.
        EXPECT_EQ(ambiguities.empty() ? 0 : ambiguities[0].priority, c.priority) << c.name;
        // Settled characters count towards the maximum as well.
        EXPECT_EQ(maxCandidates, static_cast<int>(c.candidates.size())) << c.name;
        if (c.priority == 0 && c.candidates.size() > 1) {
            // Settling must clear the other main slots and also the alternative ones, where the
            // fourth candidate of the last case sits.
            EXPECT_EQ(decoder.mUnits[unit].mCandidates[1].mScore, 0) << c.name;
            EXPECT_EQ(decoder.mUnits[unit].mAltCandidates[0].mScore, 0) << c.name;
        }
    }
}

TEST_F(UncertainSequence, CombinationsAreTriedUntilOneIsAccepted) {
    struct Case {
        const char* name;
        uint64_t format;
        std::vector<int> accepted;
        bool isRead;
        int tries;
    };
    // Five characters with two candidates each make 32 combinations, more than any format may try,
    // so the refused cases end at the limit of their format. The list {9} can never equal five
    // choices.
    for (const Case& c : std::vector<Case>{
             {"best candidates", BF_CODE_39, {0, 0, 0, 0, 0}, true, 1},
             {"never", BF_CODE_39, {9}, false, 16},
             {"never, GS1 DataBar", BF_GS1_DATABAR_OMNIDIRECTIONAL, {9}, false, 8},
             {"never, one check character", BF_CODE_128, {9}, false, 1},
         }) {
        decoder.Reset(false);
        decoder.mUnitSequence.clear();
        decoder.mBarcodeFormat = c.format;
        // A best score of 50 lies below both limits, so that all five characters stay uncertain.
        for (int i = 0; i < 5; ++i) Add({{'A', 50}, {'B', 40}});
        Collect();
        const ChosenText fragment(c.accepted);
        EXPECT_EQ(Decode(fragment), c.isRead) << c.name;
        EXPECT_EQ(fragment.mTries, c.tries) << c.name;
        // A text that was read brings its own format along; after a failure the format must be the
        // one from before the search.
        EXPECT_EQ(decoder.mBarcodeFormat, c.isRead ? BF_CODE_93 : c.format) << c.name;
    }
}

// Deblurred lines tell the module count of every element: a text may contradict a few of them, not more.
TEST_F(UncertainSequence, ModuleCountsOfTheLineRefuseATextOfGoodsCodes) {
    constexpr int kModules[] = {1, 2, 2, 2}, kDigits = 5;
    struct Case {
        const char* name;
        int swapped, off;  // digits with a module on the wrong side of an edge, with an element that is no whole number
        bool isRead;
    };
    // EAN-13 tolerates two swapped and three deviating digits. Two swapped and one off make three
    // deviating ones, which just passes. Three swapped break the first limit, four off the second.
    for (const Case& c : std::vector<Case>{{"as counted", 0, 0, true},
                                           {"three digits differ", 2, 1, true},
                                           {"three digits have swapped modules", 3, 0, false},
                                           {"four digits differ", 0, 4, false}}) {
        decoder.Reset(false);
        decoder.mUnitSequence.clear();
        // The width check skips the first and the last unit, so empty ones on both sides leave all
        // five digits to be compared.
        Add({});
        decoder.mBarcodeFormat = BF_EAN_13;
        LVXOnedDecoderBase::Elements elements(4 * kDigits);
        for (int digit = 0; digit < kDigits; ++digit) {
            OnedUnit& unit = decoder.mUnits[Add({{'1', 80}, {'7', 78}})];
            // All candidates get the same modules, so the outcome depends on the line and not on
            // the choice.
            for (OnedPattern& candidate : unit.mCandidates) {
                std::copy_n(kModules, 4, candidate.mValues);
                candidate.mFirstElement = 4 * digit;
                candidate.mElementCount = 4;
            }
            for (int i = 0; i < 4; ++i) elements[4 * digit + i].finerLength = 10 * kModules[i];
            // The line shows two modules where the pattern has one, and the next element is exact:
            // a swap.
            if (digit < c.swapped) elements[4 * digit].finerLength = 20;
            // One and a half modules deviate without being a swap.
            if (digit >= c.swapped && digit < c.swapped + c.off) elements[4 * digit].finerLength = 15;
        }
        Add({});
        Collect();
        const ChosenText fragment({0, 0, 0, 0, 0});
        // The contents of the edges do not matter here, since the search compares just their
        // number with the module counts.
        const LVXOnedDecoderBase::Edges edges(ChosenText::kModuleCounts);
        EXPECT_EQ(Decode(fragment, edges, elements), c.isRead) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
