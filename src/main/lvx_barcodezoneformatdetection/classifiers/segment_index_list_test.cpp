#include "main/lvx_barcodezoneformatdetection/classifiers/segment_index_list.h"

#include <gtest/gtest.h>

namespace orvane::lvx {
namespace {

TEST(SegmentIndexList, MeasuresTheStretchThatHoldsTheFinders) {
    struct Case {
        const char* name;
        std::vector<int> list, finders;
        bool found;
        int span, gapsBefore;
    };
    for (const Case& c : std::vector<Case>{
             {"alone behind a gap", {5, 7, -1, 9}, {9}, true, 1, 1},
             {"in two stretches", {5, 7, -1, 9}, {5, 9}, false, 0, 0},
             {"both ends, last first", {1, 2, 3, -1}, {3, 1}, true, 3, 0},
             {"in the middle only", {1, 2, 3, -1}, {2}, true, -99, 0},
             {"unknown", {1, -1, 2, -1}, {3}, false, 0, 2},
             {"empty list", {}, {3}, false, 0, 0},
         }) {
        std::vector<DataBarFinderItem> finders(c.finders.size());
        for (size_t i = 0; i < finders.size(); ++i) finders[i].value = c.finders[i];
        int span = 7, gapsBefore = 7;
        EXPECT_EQ(FindIdInSegmentIndexList(finders, c.list, span, gapsBefore), c.found) << c.name;
        EXPECT_EQ(span, c.span) << c.name;
        EXPECT_EQ(gapsBefore, c.gapsBefore) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
