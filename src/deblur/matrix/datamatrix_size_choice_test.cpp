/*
 * Checks the choice of symbol sizes with a table of estimates, each row giving the expected size,
 * the expected alternative and whether the fit is exact; one estimate out of range is tested
 * apart.
 */
#include "deblur/matrix/datamatrix_size_choice.h"

#include <gtest/gtest.h>

namespace orvane::lvx {
namespace {

TEST(DataMatrixSizeChoice, TakesTheNearestSize) {
    struct Case {
        const char* name;
        DataMatrixSizeQuery query;
        ModuleCounts size, alternative;
        bool isExact;
    };
    // An alternative of {0, 0} is the default and stands for none. Only a query that asks for one
    // gets it: 11 by 11 is 2 modules away from both 10 by 10 and 12 by 12.
    for (const Case& c : std::vector<Case>{
             {"exact", {.estimate = {40, 40}}, {40, 40}, {0, 0}, true},
             {"a row too many", {.estimate = {41.2f, 40}}, {40, 40}, {0, 0}, false},
             {"between two", {.estimate = {11, 11}, .wantsAlternative = true}, {10, 10}, {12, 12}, false},
             {"between two, without asking", {.estimate = {11, 11}}, {10, 10}, {0, 0}, false},
             {"the hint decides",
              {.estimate = {11, 11}, .hint = {12, 12}, .wantsAlternative = true},
              {12, 12},
              {0, 0},
              false},
             {"lying", {.estimate = {12, 22}}, {12, 26}, {0, 0}, false},
             {"upright", {.estimate = {48, 16}}, {48, 16}, {0, 0}, true},
             {"odd square", {.estimate = {20.6f, 21.4f}, .isEcc000To140 = true}, {21, 21}, {0, 0}, true},
             {"odd, not square", {.estimate = {21, 23}, .isEcc000To140 = true}, {21, 23}, {0, 0}, false},
         }) {
        const DataMatrixSizeChoice choice = ChooseSymbolSize(c.query);
        EXPECT_TRUE(choice.isFound) << c.name;
        EXPECT_EQ(choice.size.modules, c.size) << c.name;
        EXPECT_EQ(choice.alternative.modules, c.alternative) << c.name;
        EXPECT_EQ(choice.isExact, c.isExact) << c.name;
    }
    // The upper limit is excluded: 149 rows would still be accepted.
    EXPECT_FALSE(ChooseSymbolSize({.estimate = {150, 20}}).isFound);
}

}  // namespace
}  // namespace orvane::lvx
