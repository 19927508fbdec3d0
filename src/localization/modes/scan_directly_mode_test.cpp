#include "localization/modes/scan_directly_mode.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace orvane::lvx {
namespace {

TEST(ScanRowPlan, GoesFromCoarseToFine) {
    struct Case {
        const char* name;
        int height, stride, step;
        std::vector<int> firstRows;
        size_t rowCount;
    };
    for (const Case& c : std::vector<Case>{
             {"bands of their own", 320, 0, 10, {159, 79, 239, 39, 119, 199, 279}, 31},
             {"a stride as high as the image", 100, 100, 3, {47, 23, 71}, 31},
             {"every row", 100, 1, 1, {49, 24, 74}, 99},
             {"fewer rows than bands", 10, 0, 1, {15, 7, 23}, 31},
             {"a large stride", 100, 40, 40, {39}, 1},
         }) {
        ScanRowPlan plan = PlanScanRows(c.height, c.stride);
        EXPECT_EQ(plan.step, c.step) << c.name;
        ASSERT_EQ(plan.rows.size(), c.rowCount) << c.name;
        EXPECT_TRUE(std::equal(c.firstRows.begin(), c.firstRows.end(), plan.rows.begin())) << c.name;
        std::sort(plan.rows.begin(), plan.rows.end());
        EXPECT_EQ(std::unique(plan.rows.begin(), plan.rows.end()), plan.rows.end()) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
