/*
 * Checks the side curves from both ends: a fit must pass near the points it was made from or fail
 * without touching the model, and evaluation must report where an arc has run out. The fitted
 * cases are read back through EvaluateSideModel, so the first test covers both functions together.
 */
#include "deformation/engine/side_model.h"

#include <gtest/gtest.h>

#include <vector>

namespace orvane::lvx {
namespace {

TEST(SideModel, CurvesGoThroughTheirPoints) {
    using Points = std::vector<OVPoint_<int>>;
    const struct {
        const char* name;
        SideModel::Type type;
        Points points;
        bool isFitted;
    } cases[] = {
        {"line", SideModel::kLine, {{0, 5}, {10, 25}, {40, 85}}, true},
        {"line without extent", SideModel::kLine, {{7, 5}, {7, 25}}, false},
        {"parabola", SideModel::kParabola, {{0, 0}, {10, 100}, {20, 400}, {30, 900}}, true},
        {"parabola through two places", SideModel::kParabola, {{0, 0}, {0, 1}, {5, 3}, {5, 4}}, false},
        {"upper half of a circle", SideModel::kArc, {{0, 500}, {100, 400}, {190, 456}, {40, 420}}, true},
        {"lower half of a circle", SideModel::kArc, {{30, 571}, {180, 560}, {100, 600}, {190, 544}}, true},
        {"circle through a straight side", SideModel::kArc, {{0, 9}, {10, 9}, {20, 9}, {30, 9}}, false},
    };
    for (const auto& [name, type, points, isFitted] : cases) {
        SideModel model;
        // A mark that a failed fit has to leave in place.
        model.coefficients[0] = 77;
        ASSERT_EQ(FitSideModel(points, type, model), isFitted) << name;
        if (!isFitted) {
            EXPECT_EQ(model.coefficients[0], 77) << name;
            continue;
        }
        for (const auto& p : points) {
            float cross = 0;
            ASSERT_TRUE(EvaluateSideModel(model, p.x, cross)) << name;
            // The circle points are rounded to whole pixels, so the curve can't meet them exactly.
            EXPECT_NEAR(cross, p.y, 3) << name << " at " << p.x;
        }
    }
}

TEST(SideModel, AnArcEndsAtItsRadius) {
    // Centre (100, 500), radius 100, smaller branch: at 100 the cross is 500 - 100 = 400, while
    // 201 lies 101 from the centre, one past the end.
    const SideModel arc{SideModel::kArc, {100, 500, 100 * 100, -1}};
    float cross = 0;
    EXPECT_TRUE(EvaluateSideModel(arc, 100, cross));
    EXPECT_EQ(cross, 400);
    EXPECT_FALSE(EvaluateSideModel(arc, 201, cross));
    EXPECT_EQ(cross, 500);
}

}  // namespace
}  // namespace orvane::lvx
