#include "localization/search/postal_statistics.h"

#include <gtest/gtest.h>

#include <cmath>

namespace orvane::lvx {
namespace {

// Bars with a line along either edge, one down and one up, turned about the middle of the picture.
std::vector<OV_ContourLine> MakeBarEdges(double degrees) {
    constexpr int kBars = 30;
    constexpr double kPitch = 5, kHalfHeight = 10;
    const double cosine = std::cos(degrees * M_PI / 180), sine = std::sin(degrees * M_PI / 180);
    const auto at = [&](double x, double y) {
        return OVPoint_<int>(static_cast<int>(std::lround(100 + x * cosine - y * sine)),
                             static_cast<int>(std::lround(100 + x * sine + y * cosine)));
    };
    std::vector<OV_ContourLine> lines;
    for (int i = 0; i < 2 * kBars; ++i) {
        const double x = (i - kBars) * kPitch / 2, end = i % 2 == 0 ? kHalfHeight : -kHalfHeight;
        lines.emplace_back().InitContourStrLine(at(x, -end), at(x, end), 0, 1, 2, 0);
    }
    return lines;
}

// The line locator goes on from both ends of a group: to the left of its first line offsets are negative.
TEST(PostalLineStatistics, OffsetsTellTheSideOfTheFirstLine) {
    constexpr int kLeft = 3;
    for (const double degrees : {0, 4, 20, 45, 70, 90, 91, 130, 160, 178}) {
        const auto binary = MakeOVRefOfObject<OVMatrix>(200, 200, OVMatrix::k8U);
        OVImgLineSet lineSet(MakeOVRefOfObject<OVContourImg>(binary, INT32_MAX, nullptr, 1));
        lineSet.GetLinesVec() = MakeBarEdges(degrees);
        std::vector<GroupMember> members;
        ASSERT_TRUE(PostalLineStatistics(lineSet).NextLineGroup(members)) << degrees;
        const OV_ContourLine& first = lineSet.GetLinesVec()[members.front().index];
        for (const GroupMember& member : members) {
            const OVPoint_<int> middle = lineSet.GetLinesVec()[member.index].GetMidPoint();
            const float distance = std::fabs(first.CalcDistanceToPoint(middle));
            const bool isLeft = first.CalcPointPositionStatus(middle, 1) == kLeft;
            EXPECT_NEAR(member.offset, isLeft ? -distance : distance, 6) << degrees;
        }
    }
}

}  // namespace
}  // namespace orvane::lvx
