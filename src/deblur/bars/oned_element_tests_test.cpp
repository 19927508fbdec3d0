/*
 * Pins down the small numeric helpers of OneD_Debluring with values that can be worked out by
 * hand. The static helpers get plain numbers; the member functions get a tiny image from ImageOf,
 * whose profile the test chooses. ComputeProfile has to run before an element is judged, and again
 * after each Rescale, because these members work on the profile of the current scale.
 */
#include <gtest/gtest.h>

#include "deblur/bars/oned_debluring.h"

namespace orvane::lvx {
namespace {

TEST(EvaluateModuleCandidates, TakesTheNearestCount) {
    EXPECT_EQ(OneD_Debluring::EvaluateModuleCandidates(9, 2, false, 9), 4);  // 4 and 5 are equally near
    EXPECT_EQ(OneD_Debluring::EvaluateModuleCandidates(9, 2, false, 3), 3);
    // With true, a ratio of 1.95 gives 1, and a ratio of 2, as near to 1 as to 3, gives 3. The tie
    // with false above goes to the lower count instead.
    EXPECT_EQ(OneD_Debluring::EvaluateModuleCandidates(3.9f, 2, true, 9), 1);
    EXPECT_EQ(OneD_Debluring::EvaluateModuleCandidates(4, 2, true, 9), 3);
}

TEST(GetPossibleFormatsByElementCount, FollowsTheStructureOfTheFormats) {
    using Formats = std::vector<uint64_t>;
    // The counts follow from the symbologies: Code 39 has 10n - 1 elements with its gaps, so 29 is
    // three characters; Code 128 and Code 93 have 6n + 1, which fits 37 and 43; ITF has 10n + 7,
    // which fits only 37 of these two. EAN-13 has 3 + 24 + 5 + 24 + 3 = 59.
    for (const auto& [count, formats] : std::vector<std::pair<int, Formats>>{
             {13, {}},
             {29, {BF_CODE_39}},
             {33, {BF_UPC_E}},
             {37, {BF_CODE_128, BF_CODE_93, BF_ITF}},
             {43, {BF_CODE_128, BF_CODE_93}},
             {59, {BF_EAN_13 | BF_UPC_A, BF_CODE_39}},
         }) {
        EXPECT_EQ(OneD_Debluring::GetPossibleFormatsByElementCount(count), formats) << count;
    }
}

TEST(QuantileMean, StaysInTheList) {
    EXPECT_EQ(OneD_Debluring::QuantileMean({}, 0, 0.2f), 0);
    EXPECT_EQ(OneD_Debluring::QuantileMean({7}, 0.5f, 1), 7);
    EXPECT_EQ(OneD_Debluring::QuantileMean({1, 2, 3, 4, 5}, 0.2f, 0.6f), 3);
}

// An image whose profile is the given one.
OVRef<OVMatrix> ImageOf(const std::vector<int>& profile) {
    auto image = MakeOVRefOfObject<OVMatrix>(2, static_cast<int>(profile.size()), OVMatrix::k8U);
    for (int row = 0; row < 2; ++row) {
        // Dark pixels stand high in a profile, so a wanted 200 is drawn as grey level 55.
        for (size_t x = 0; x < profile.size(); ++x) image->ptr(row)[x] = static_cast<uint8_t>(255 - profile[x]);
    }
    return image;
}

TEST(IsElementSplit, SeesTwoBarsThatRanIntoOne) {
    struct Case {
        const char* name;
        std::vector<int> profile;
        int extremumIndex;
        bool isSplit;
    };
    for (const Case& c : std::vector<Case>{
             {"one bar", {0, 40, 120, 180, 200, 200, 180, 120, 40, 0}, 4, false},
             {"off its middle", {0, 40, 190, 180, 170, 160, 150, 120, 40, 0}, 1, true},
             {"dip inside", {0, 60, 160, 190, 170, 180, 190, 160, 60, 0}, 4, true},
         }) {
        OneD_Debluring engine(ImageOf(c.profile));
        engine.ComputeProfile();
        OneDDeblurElement element;
        element.start = 1;
        // Ten samples give an element from 1 to 7 with its middle at 4. The second case puts the
        // extremum at 1, far from it; the third dips to 170 between two tops of 190.
        element.end = static_cast<int>(c.profile.size()) - 3;
        element.chosenWidth = 7;
        element.extremumIndex = c.extremumIndex;
        EXPECT_EQ(engine.IsElementSplit(element), c.isSplit) << c.name;
    }
}

TEST(OneD_Debluring, ReturnsToScalesThatItKnows) {
    OneD_Debluring engine(ImageOf({1, 2, 3, 4, 5, 6}));
    const auto profileAfter = [&engine](double factor, bool isScaled) {
        EXPECT_EQ(engine.Rescale(factor), isScaled) << factor;
        engine.ComputeProfile();
        return engine.m_profile;
    };
    const double* atTwo = profileAfter(2, true);
    EXPECT_EQ(engine.m_profileCount, 12);
    profileAfter(2, true);
    EXPECT_EQ(engine.m_profileCount, 24);
    // Factors apply to the current scale, so halving 4 leads back to 2. The pointers are compared,
    // not the values: a known scale must hand out the same profile buffer again, and a refused
    // factor must leave it in place.
    EXPECT_EQ(profileAfter(0.5, true), atTwo);
    EXPECT_EQ(profileAfter(10000, false), atTwo);
}

}  // namespace
}  // namespace orvane::lvx
