/*
 * Tests the DataBar classifier and the steps it is built from. Drawn symbols go through the finder
 * search, the row search, the row bands and the whole classifier, while grouping and layout get
 * finders made by hand, so that their places and scores are exact. SymbolZone holds both the
 * picture and the zone, and the classifier writes its results back to that same zone, where the
 * tests read them.
 */
#include "main/lvx_barcodezoneformatdetection/classifiers/databar_classifier.h"

#include <gtest/gtest.h>

#include "main/lvx_barcodezoneformatdetection/classifiers/databar_layout.h"
#include "main/lvx_barcodezoneformatdetection/classifiers/databar_row_bands.h"
#include "oned/databar/databar_finders.h"
#include "settings/barcode_format.h"
#include "testing/symbol_zone.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

// The formats a zone starts with. Other groups than DataBar are among them so that the tests can
// see which ones a result removes.
constexpr uint32_t kGroups = BFG_LINEAR | BFG_DATABAR | BFG_PDF417 | BFG_QR;

// Runs both steps in the order they need and returns whether DataBar is still possible. The zone
// is const, but the area it points to is changed.
bool Classify(const SymbolZone& zone) {
    DataBarClassifier classifier(zone.image.get(), *zone.area, 0);
    classifier.ComputeFeatures();
    return classifier.UpdateCodeArea(*zone.area);
}

// Works on a copy, so the caller's order by score is left alone. Sorting by the first point gives
// the order along the line.
std::vector<int> ValuesInOrder(std::vector<DataBarFinderItem> items) {
    std::sort(items.begin(), items.end(), [](const auto& a, const auto& b) { return a.firstPoint < b.firstPoint; });
    std::vector<int> values;
    for (const DataBarFinderItem& item : items) values.push_back(item.value);
    return values;
}

TEST(DataBarFinders, StandInTheStandardsSequences) {
    std::mt19937 random(TestSeed(4));
    for (int length : {2, 7, 10, 12, 17, 22, 27}) {
        std::string data = "[91]";
        for (int i = 0; i < length; ++i) data += static_cast<char>('A' + i % 26);
        const DrawnSymbol symbol = DrawSymbol({"31", data, {}}, 34);
        ASSERT_FALSE(symbol.modules.empty()) << symbol.error;
        const SymbolZone zone(MakePicture(symbol, {}, random), BFG_DATABAR);
        const DataBarScanRecord scan(zone.image.get(), *zone.area, zone.area->moduleSize, true);
        std::vector<DataBarFinderItem> items;
        EXPECT_TRUE(FindFinderItems(scan, LayDataBarProbeLines(scan, scan.quad), DBL_WHOLE, items));
        // GroupFinderItems expects the best finder first.
        std::sort(items.begin(), items.end(), [](const auto& a, const auto& b) { return a.score > b.score; });
        const DataBarGroup group = GroupFinderItems(items);
        ASSERT_EQ(group.rows.size(), 1u) << data;
        constexpr int kGuardModules = 4, kModulesPerFinder = 49;  // the last character may be missing
        // Rounds up, because a finder at the end may have one character instead of two. With 5
        // characters there are 4 + 5 * 17 + 3 * 15 = 134 modules, and (130 + 48) / 49 gives 3
        // finders.
        const int finders = (symbol.modules.cols - kGuardModules + kModulesPerFinder - 1) / kModulesPerFinder;
        // The shortest sequence has two finders and stands at index 0.
        const int* sequence = kDataBarExpandedSequences[finders - 2];
        EXPECT_EQ(ValuesInOrder(group.rows[0].items), std::vector<int>(sequence, sequence + finders)) << data;
    }
}

TEST(DataBarClassifier, DescribesTheSymbol) {
    std::mt19937 random(TestSeed(4));
    struct Case {
        const char* name;
        SymbolRequest request;
        int barHeight;
        int kind;
        // One entry for each row, so its size also tells whether the symbol is stacked.
        std::vector<int> findersOfRows;
    };
    for (const Case& c : std::vector<Case>{
             {"omnidirectional", {"29", "1234567890123", {}}, 33, DFK_OMNIDIRECTIONAL, {2}},
             {"stacked", {"79", "1234567890123", {}}, 13, DFK_OMNIDIRECTIONAL, {1, 1}},
             {"stacked omnidirectional", {"80", "1234567890123", {}}, 69, DFK_OMNIDIRECTIONAL, {1, 1}},
             {"expanded", {"31", "[10]ORVANE1", {}}, 34, DFK_EXPANDED, {3}},
             {"expanded stacked", {"81", "[10]ORVANE12345", {"--cols=2"}}, 71, DFK_EXPANDED, {2, 2}},
         }) {
        // The same picture is read from each corner, so both directions and both pairs of edges
        // get used.
        for (int firstCorner : {0, 1, 2, 3}) {
            const SymbolZone zone(MakePicture(DrawSymbol(c.request, c.barHeight), {}, random), kGroups, firstCorner);
            // With a state that excludes matrix codes, a single poor finder would already give a
            // weak level. This one leaves the result to the finders.
            zone.area->linearClassificationState = LCS_MAY_BE_MATRIX_CODE;
            // The direction has to turn with the corner: from an odd one, the bars are crossed
            // along the second edge.
            zone.area->directionState = firstCorner % 2 == 0 ? RD_ALONG_FIRST_EDGE : RD_ALONG_SECOND_EDGE;
            ASSERT_TRUE(Classify(zone)) << c.name << firstCorner;
            // PDF417 is masked out because it goes only for stacked symbols with a high score,
            // which not all of these cases are.
            EXPECT_EQ(zone.area->formats.groups & ~BFG_PDF417, BFG_DATABAR) << c.name << firstCorner;
            EXPECT_NEAR(zone.area->moduleSize, 4, 0.1) << c.name << firstCorner;
            const CodeAreaGroupInfo& record = zone.area->dataBar;
            EXPECT_TRUE(record.confirmed) << c.name << firstCorner;
            EXPECT_EQ(record.stacked, c.findersOfRows.size() > 1) << c.name << firstCorner;
            EXPECT_EQ(record.finderKind, c.kind) << c.name << firstCorner;
            std::vector<int> findersOfRows;
            for (int i = 0; i < record.rowCount; ++i) findersOfRows.push_back(record.rows[i].finderCount);
            EXPECT_EQ(findersOfRows, c.findersOfRows) << c.name << firstCorner;
        }
    }
}

TEST(DataBarClassifier, RefusesOtherLinearCodes) {
    std::mt19937 random(TestSeed(4));
    const SymbolZone zone(MakePicture(DrawSymbol({"8", "NO DATABAR", {}}), {}, random), kGroups);
    // Set beforehand to show that a refusal clears what an earlier pass left.
    zone.area->dataBar.stacked = true;
    EXPECT_FALSE(Classify(zone));
    EXPECT_EQ(zone.area->formats.groups, kGroups & ~BFG_DATABAR);
    EXPECT_TRUE(zone.area->dataBar.classified);
    EXPECT_FALSE(zone.area->dataBar.stacked);
}

// Places are given in modules of 4 pixels, and a finder is 15 modules wide: one at module 45
// reaches from 180 to 240. Rows start 100 apart and are 50 high, so finders of different rows
// never overlap across the lines.
DataBarFinderItem MakeFinder(DataBarFinderKind kind, int value, int firstModule, int row, bool firstIsSpace = true) {
    constexpr int kModule = 4, kRowHeight = 100;
    DataBarFinderItem item;
    item.tableKind = kind;
    item.value = value;
    item.score = 80;
    item.firstIsSpace = firstIsSpace;
    item.module = item.pixelModule = kModule;
    item.firstPoint = firstModule * kModule;
    item.lastPoint = (firstModule + 15) * kModule;
    item.minPosition = row * kRowHeight;
    item.maxPosition = row * kRowHeight + kRowHeight / 2;
    return item;
}

TEST(DataBarGrouping, JoinsFindersThatStandAsInASymbol) {
    const auto omni = [](int firstModule, int row, bool firstIsSpace) {
        return MakeFinder(DFK_OMNIDIRECTIONAL, 3, firstModule, row, firstIsSpace);
    };
    const auto expanded = [](int value, int firstModule, int row) {
        return MakeFinder(DFK_EXPANDED, value, firstModule, row);
    };
    struct Case {
        const char* name;
        std::vector<DataBarFinderItem> items;
        std::vector<int> findersOfRows;
        bool rowsApart;
        // All finders score 80. Two of them give 80 * 0.7 + 15 * 0.3 = 60.5, cut to 60, and four
        // give 56 + 60 * 0.3 = 74. One alone gets half its score, 40.
        int score;
    };
    // Omnidirectional finders must leave 25 to 35 modules between them. Starts at 45, 35 and 55
    // leave 30, 20 and 40, so only the first pair is joined. Expanded finders stand 49 modules
    // apart for each step in the sequence, which 147 = 3 * 49 fits and 75 does not.
    for (const Case& c : std::vector<Case>{
             {"one", {omni(0, 0, true)}, {}, false, 40},
             {"side by side", {omni(0, 0, true), omni(45, 0, false)}, {2}, false, 60},
             {"too close", {omni(0, 0, true), omni(35, 0, false)}, {}, false, 0},
             {"too far", {omni(0, 0, true), omni(55, 0, false)}, {}, false, 0},
             {"two left ones", {omni(0, 0, true), omni(45, 0, true)}, {}, false, 0},
             {"above each other", {omni(0, 0, true), omni(0, 1, false)}, {1, 1}, true, 60},
             {"A1 A2", {expanded(0, 0, 0), expanded(1, 49, 0)}, {2}, false, 60},
             {"A1 A2 with a gap", {expanded(0, 0, 0), expanded(1, 75, 0)}, {}, false, 0},
             {"A1 . . D2", {expanded(0, 0, 0), expanded(7, 147, 0)}, {2}, false, 60},
             {"A1 C2 over B1 D2",
              {expanded(0, 0, 0), expanded(5, 49, 0), expanded(2, 0, 1), expanded(7, 49, 1)},
              {2, 2},
              true,
              74},
         }) {
        const DataBarGroup group = GroupFinderItems(c.items);
        std::vector<int> findersOfRows;
        for (const DataBarFinderRow& row : group.rows) findersOfRows.push_back(static_cast<int>(row.items.size()));
        EXPECT_EQ(findersOfRows, c.findersOfRows) << c.name;
        EXPECT_EQ(group.isFound, !c.findersOfRows.empty()) << c.name;
        EXPECT_EQ(group.rowsApart, c.rowsApart) << c.name;
        EXPECT_EQ(group.score, c.score) << c.name;
    }
}

TEST(DataBarLayout, NeedsARowFromEndToEnd) {
    const auto row = [](int id, const std::vector<int>& values) {
        DataBarFinderRow row;
        row.rowId = id;
        // The size is taken before the finder is added, so the finders of a row start at modules
        // 0, 49, 98 and so on.
        for (int value : values) row.items.push_back(MakeFinder(DFK_EXPANDED, value, 49 * row.items.size(), id));
        return row;
    };
    struct Case {
        const char* name;
        std::vector<DataBarFinderRow> rows;
        bool showsRowWidth, showsFullRow;
    };
    // One finder in each row leaves open how long the rows are, so neither flag may be set. Values
    // that no sequence has in common must not set them either.
    for (const Case& c : std::vector<Case>{
             {"A1 C2 over B1 D2", {row(1, {0, 5}), row(2, {2, 7})}, true, true},
             {"A1 over C1, of rows of any length", {row(1, {0}), row(2, {4})}, false, false},
             {"no sequence holds both", {row(1, {1}), row(2, {3, 5}), row(3, {4, 11})}, false, false},
         }) {
        const DataBarLayout layout = JudgeExpandedLayout(c.rows);
        EXPECT_EQ(layout.showsRowWidth, c.showsRowWidth) << c.name;
        EXPECT_EQ(layout.showsFullRow, c.showsFullRow) << c.name;
    }
}

// A locator may report one row of a stacked symbol.
TEST(DataBarRowSearch, FindsTheOtherRow) {
    std::mt19937 random(TestSeed(4));
    const SymbolPicture picture = MakePicture(DrawSymbol({"81", "[10]ORVANE12345", {"--cols=2"}}, 71), {}, random);
    for (bool isUpperRow : {true, false}) {
        for (bool isReversed : {false, true}) {
            SymbolZone zone(picture, BFG_DATABAR);
            const int separator = static_cast<int>(2 * zone.area->moduleSize);
            // Half the height and two modules more are cut off, so that the separator between the
            // rows goes too. A zone 400 high with a module of 4 loses 200 + 8 = 208.
            const int height = (zone.area->GetVertices()[3].y - zone.area->GetVertices()[0].y) / 2 + separator;
            // Moving edge 2 inward keeps the upper row, moving edge 0 the lower one.
            zone.area->TranslateEdge(isUpperRow ? 2 : 0, QED_INWARD, height);
            zone.area->InitQuad();
            DataBarScanRecord scan(zone.image.get(), *zone.area, zone.area->moduleSize, true);
            std::vector<DataBarFinderItem> items;
            ASSERT_TRUE(FindFinderItems(scan, LayDataBarProbeLines(scan, scan.quad), DBL_WHOLE, items));
            // The search appends to the same list, so only growth beyond this count shows a new
            // row.
            const size_t known = items.size();
            DataBarRowSearch search(true, BF_GS1_DATABAR, false, zone.area->moduleSize);
            EXPECT_TRUE(search.Search(scan, isReversed, -1, items)) << isUpperRow;
            EXPECT_GT(items.size(), known);
            // The row below the upper one is reported as rowA. Reading in reverse swaps the two
            // sides, hence the comparison of both flags.
            EXPECT_EQ(search.rowA.has_value(), isUpperRow != isReversed);
            EXPECT_EQ(search.rowB.has_value(), isUpperRow == isReversed);
        }
    }
}

TEST(DataBarRowBands, EndWhereTheBarsChange) {
    std::mt19937 random(TestSeed(4));
    struct Case {
        SymbolRequest request;
        int barHeight, rows;
    };
    for (const Case& c : std::vector<Case>{
             {{"29", "1234567890123", {}}, 33, 1},
             {{"80", "1234567890123", {}}, 69, 2},
             {{"8", "NO DATABAR", {}}, 40, 0},
         }) {
        const SymbolZone zone(MakePicture(DrawSymbol(c.request, c.barHeight), {}, random), BFG_DATABAR);
        std::vector<DataBarFinderItem> items;
        bool isStacked = false;
        // Starts above zero so that the case without rows shows that the score is overwritten and
        // not just left alone.
        float score = 7;
        // The returned count is 0 for a code without finders. The list, the flag and the score
        // must agree with it.
        EXPECT_EQ(SplitIntoRowBands(DataBarScanRecord(zone.image.get(), *zone.area, 4, true), items, isStacked, score),
                  c.rows);
        EXPECT_EQ(isStacked, c.rows == 2);
        EXPECT_EQ(items.empty(), c.rows == 0);
        EXPECT_EQ(score > 0, c.rows > 0);
    }
}

}  // namespace
}  // namespace orvane::lvx
