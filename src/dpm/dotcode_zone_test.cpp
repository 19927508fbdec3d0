#include "dpm/dotcode_zone.h"

#include <gtest/gtest.h>

namespace orvane::lvx {
namespace {

TEST(DotCodeZone, HoldsRoundDotsAsDenseAsACode) {
    struct Case {
        const char* name;
        size_t marks;
        int pitchA, pitchB, markWidth, markHeight;
        bool isDotCode;
    };
    for (const Case& c : {Case{"dots", 110, 5, 5, 4, 4, true}, Case{"dots at 5.9 pixels", 80, 5, 5, 5, 5, true},
                          Case{"letters that stand closer", 110, 9, 12, 8, 8, false},
                          Case{"a few words", 20, 5, 5, 4, 4, false}, Case{"slim letters", 10, 16, 16, 9, 3, false}}) {
        const auto zone = MakeOVRefOfObject<LVX_CodeArea>(200, 200);
        CodeAreaRefinedBounds& bounds = zone->refinedBounds;
        bounds.vertices = {{{50, 50}, {150, 50}, {150, 150}, {50, 150}}};
        bounds.marks.resize(c.marks);
        bounds.pitchA = c.pitchA;
        bounds.pitchB = c.pitchB;
        bounds.peakMarkWidth = c.markWidth;
        bounds.peakMarkHeight = c.markHeight;
        zone->SetVertices(bounds.vertices);
        EXPECT_EQ(CompleteDotCodeZone(nullptr, nullptr, zone), c.isDotCode) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
