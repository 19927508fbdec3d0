#include "oned/rows/picture_end.h"

#include <gtest/gtest.h>

#include <vector>

namespace orvane::lvx {
namespace {

TEST(PictureEnd, IsToldFromCloseCrops) {
    struct Case {
        const char* name;
        int before, behind, above, below;  // pixels around the zone
        bool runsOut;
    };
    for (const Case& c : std::vector<Case>{
             {"amid the picture", 16, 15, 16, 15, false},
             {"cut off before", 1, 15, 16, 15, true},
             {"cut off behind", 16, 0, 16, 15, true},
             {"with its quiet zone", 16, 11, 16, 15, false},
             {"cropped closely at both ends", 1, 0, 16, 15, false},
             {"cropped closely all around", 1, 5, 2, 0, false},
             {"cropped closely above", 1, 15, 3, 15, false},
             {"turned and cut off", 1, 24, 0, 0, true},
         }) {
        constexpr int kLength = 200, kHeight = 80;
        const int right = c.before + kLength, bottom = c.above + kHeight;
        LVX_CodeArea area(right + c.behind + 1, bottom + c.below + 1);
        area.SetVertices({OVPoint_<int>(c.before, c.above), {right, c.above}, {right, bottom}, {c.before, bottom}});
        EXPECT_EQ(RunsOutOfPicture(area), c.runsOut) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
