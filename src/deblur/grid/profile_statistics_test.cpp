/*
 * Checks the statistics of profiles against small lists whose results can be worked out by hand.
 * At turns bare places into positions with contrast and score 0, and PlacesOf turns results back,
 * so that the cases compare plain numbers. The tests share no state.
 */
#include "deblur/grid/profile_statistics.h"

#include <gtest/gtest.h>

namespace orvane::lvx {
namespace {

ProfilePositions At(const std::vector<int>& places) {
    ProfilePositions positions;
    for (const int place : places) positions.push_back({place});
    return positions;
}

std::vector<int> PlacesOf(const ProfilePositions& positions) {
    std::vector<int> places;
    for (const ProfilePosition& entry : positions) places.push_back(entry.position);
    return places;
}

TEST(ProfileExtrema, KeepsWhatHasContrastAndWidth) {
    // The bump of 2 at place 8 is too weak for a contrast of 5, so the dip around it is one
    // valley, reported at 6, the first of its two zeros.
    const std::vector<int> profile = {0, 0, 9, 10, 9, 1, 0, 1, 2, 1, 0, 1, 9, 12, 9, 0, 0, 0, 0};
    const ProfileExtrema all = FindProfileExtrema(profile, 5, -1);
    EXPECT_EQ(PlacesOf(all.peaks), (std::vector<int>{3, 13}));
    EXPECT_EQ(PlacesOf(all.valleys), std::vector<int>{6});
    EXPECT_TRUE(FindProfileExtrema(profile, 5, 40).peaks.empty()) << "narrower than asked";
    EXPECT_TRUE(FindProfileExtrema(std::vector<int>{0, 9, 0}, 0, -1).peaks.empty()) << "too short";
}

TEST(RobustSpacing, LeavesOutliersOut) {
    EXPECT_FLOAT_EQ(RobustMeanSpacing(At({0, 10, 20, 30, 70})), 10);
    EXPECT_FLOAT_EQ(RobustMeanSpacing({}), -1);
    EXPECT_FLOAT_EQ(RobustMeanSpacing(At({7})), 0);
    EXPECT_FLOAT_EQ(RobustMeanSpacingTwoSided(At({0, 1, 11, 21, 31, 41, 51})), 10);
    EXPECT_FLOAT_EQ(RobustMeanOfInts(std::vector<int>{10, 10, 10, 10, 31}), 10);
    // The two 13s are left out as the largest; 10 + 10 + 11 over three remains.
    EXPECT_FLOAT_EQ(RobustMeanOfInts(std::vector<int>{10, 10, 11, 13, 13}), 31.0f / 3) << "still spread";
    EXPECT_FLOAT_EQ(RobustMeanOfInts(std::vector<int>{5}), -1);
}

TEST(MissingGridLines, AreInsertedByTheWidthOfTheGap) {
    struct Case {
        const char* name;
        std::vector<int> lines;
        int end;
        std::vector<int> expected;
    };
    // The gap of 230 holds 2.3 modules of 100 and is cut into three parts of 76.7, which gives 176
    // and 253 without the fractions.
    for (const Case& c : std::vector<Case>{
             {"one missing", {0, 100, 300, 400}, 400, {0, 100, 200, 300, 400}},
             {"two missing", {0, 100, 330}, 330, {0, 100, 176, 253, 330}},
             {"three missing", {0, 400}, 400, {0, 100, 200, 300, 400}},
             {"narrow, but uneven", {0, 180, 280}, 280, {0, 90, 180, 280}},
             {"narrow, without neighbours", {0, 180}, 180, {0, 180}},
             {"too wide", {0, 450}, 450, {0, 450}},
             {"before the first line", {150, 250}, 250, {50, 150, 250}},
             {"after the last line", {0, 100}, 250, {0, 100, 200}},
         }) {
        ProfilePositions lines = At(c.lines);
        InsertMissingGridLines(lines, {}, 100, c.end);
        EXPECT_EQ(PlacesOf(lines), c.expected) << c.name;
    }
    // Without the reference a line would go to 200; the entry with contrast 50 at 210 prevents it.
    ProfilePositions lines = At({0, 100, 300, 400});
    InsertMissingGridLines(lines, {{210, 50}}, 100, 400);
    EXPECT_EQ(lines.size(), 4u) << "a measured extremum of the other kind lies there";
}

}  // namespace
}  // namespace orvane::lvx
