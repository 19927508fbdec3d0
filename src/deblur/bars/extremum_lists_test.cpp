#include <gtest/gtest.h>

#include "deblur/bars/oned_debluring.h"

namespace orvane::lvx {
namespace {

// Bars of one and of three modules in turn between alike spaces, and the sentinel.
std::vector<OneDDeblurElement> MixedBars(int count, float narrowLevel, float wideLevel) {
    std::vector<OneDDeblurElement> elements(count + 1);
    for (int i = 0; i < count; ++i) {
        const bool isWide = i % 4 == 2;
        elements[i].baseModuleCount = elements[i].chosenModuleCount = isWide ? 3 : 1;
        elements[i].extremumValue = i % 2 != 0 ? 20 : isWide ? wideLevel : narrowLevel;
        elements[i].inkSum = isWide ? 2000 : 700;
    }
    return elements;
}

TEST(ClassifyByExtremumLevel, ComparesWithBothClasses) {
    const OneD_Debluring engine(MakeOVRefOfObject<OVMatrix>(1, 1, OVMatrix::k8U));
    struct Case {
        float narrowLevel, wideLevel, level;
        int expected;
    };
    for (const Case& c : std::vector<Case>{
             {120, 220, 110, 1},
             {120, 220, 230, 2},
             {120, 220, 130, 1},
             {120, 220, 170, 0},  // halfway
             {120, 124, 130, 0},  // the classes are alike
         }) {
        auto elements = MixedBars(30, c.narrowLevel, c.wideLevel);
        elements[12].extremumValue = c.level;
        EXPECT_EQ(engine.ClassifyByExtremumLevel(elements, 12, 0.3f), c.expected) << c.level;
    }
    EXPECT_EQ(engine.ClassifyByExtremumLevel(MixedBars(5, 120, 220), 2, 0.3f), 0);  // too few to compare with
}

TEST(ClassifyFourModuleInk, LooksForFourModulesInTheWholeCode) {
    auto elements = MixedBars(61, 120, 220);
    elements[2].inkSum = 2650;
    EXPECT_EQ(OneD_Debluring::ClassifyFourModuleInk(elements, 2), 0);
    elements[58].chosenModuleCount = 4;
    elements[58].inkSum = 2700;
    EXPECT_EQ(OneD_Debluring::ClassifyFourModuleInk(elements, 2), 4);
    elements[2].inkSum = 2100;
    EXPECT_EQ(OneD_Debluring::ClassifyFourModuleInk(elements, 2), 3);
}

}  // namespace
}  // namespace orvane::lvx
