/*
 * Checks which formats the QR classifier keeps, which it confirms and which pattern records it
 * leaves in the area. Symbols drawn at several angles and sizes exercise its own search of the
 * image, while hand-made records on a blank image show how given evidence is weighed. Both kinds
 * go through Classify, which computes the features before it updates the same area.
 */
#include "main/lvx_barcodezoneformatdetection/classifiers/qr_classifier.h"

#include <gtest/gtest.h>

#include "testing/symbol_zone.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

bool Classify(const OVMatrix& image, LVX_CodeArea& area) {
    QRCodeClassifier classifier(&image, area, nullptr);
    classifier.ComputeFeatures();
    return classifier.UpdateCodeArea(area);
}

TEST(QRClassifier, FindsFinderPatternsThatLocatorsMissed) {
    std::mt19937 random(TestSeed(7));
    const DrawnSymbol symbol = DrawSymbol({"58", "ORVANE QR 12345", {"--vers=4"}});
    const int size = symbol.modules.cols;
    for (int firstCorner = 0; firstCorner < 4; ++firstCorner) {
        for (double degrees : {0, 12, 45}) {
            Look look;
            look.modulePixels = 5;
            look.degrees = degrees;
            const SymbolPicture picture = MakePicture(symbol, look, random);
            const SymbolZone zone(picture, BFG_QR | BFG_DATAMATRIX, firstCorner);
            ASSERT_TRUE(Classify(*zone.image, *zone.area));
            EXPECT_EQ(zone.area->formats.groups, BFG_QR) << firstCorner << " at " << degrees;
            EXPECT_EQ(zone.area->formats.confirmedGroups, BFG_QR) << firstCorner << " at " << degrees;
            for (int vertex = 0; vertex < 4; ++vertex) {
                // The zone's vertices start at printed corner firstCorner. With firstCorner 1,
                // vertex 1 is printed corner 2, the one corner of a QR code without a finder
                // pattern.
                const int printedCorner = (vertex + firstCorner) % 4;
                const FinderPatternRecord& found = zone.area->finderPatterns[vertex];
                EXPECT_EQ(found.score > 0, printedCorner != 2) << vertex << " at " << degrees;
                if (printedCorner == 2) continue;
                const cv::Point2f corner = picture.corners[printedCorner];
                const cv::Point2f opposite = picture.corners[(printedCorner + 2) % 4];
                // A finder pattern is 7 modules wide, so its centre lies 3.5 modules from both
                // sides, which is 3.5 / size of the way along the diagonal.
                const cv::Point2f centre = corner + (opposite - corner) * (3.5 / size);
                EXPECT_LT(cv::norm(centre - cv::Point2f(found.centreX, found.centreY)), 5) << vertex;
                EXPECT_NEAR(found.moduleSize, 5, 0.7);
            }
            // Seen from both of their ends.
            const PatternLineRecord* timings = zone.area->patternLines;
            // The vertex at printed corner 0: with firstCorner 1 it is vertex 3. Entry 2 * v holds
            // the timing line that leaves vertex v, entry 2 * v + 1 the one seen back along the
            // edge before it, so one line appears in both with its ends exchanged.
            const int topLeft = (4 - firstCorner) % 4;
            EXPECT_GE(timings[2 * topLeft].count, 80) << firstCorner << " at " << degrees;
            EXPECT_EQ(timings[2 * topLeft].start, timings[2 * ((topLeft + 1) % 4) + 1].end);
        }
    }
}

// Lines along the border of a tilted pattern cross its pixel steps.
TEST(QRClassifier, FinderPatternsAreClearAtMostAngles) {
    constexpr int kSureScore = 50;
    std::mt19937 random(TestSeed(7));
    const DrawnSymbol symbol = DrawSymbol({"58", "TILTED", {}});
    int clear = 0, all = 0;
    for (int degrees = 0; degrees < 90; degrees += 3) {
        for (double modulePixels : {4.3, 5.6, 7.5}) {
            Look look;
            look.modulePixels = modulePixels;
            look.degrees = degrees;
            const SymbolZone zone(MakePicture(symbol, look, random), BFG_QR | BFG_DATAMATRIX, 0);
            Classify(*zone.image, *zone.area);
            for (int corner : {0, 1, 3}) clear += zone.area->finderPatterns[corner].score > kSureScore;
            all += 3;
        }
    }
    // 30 angles, 3 sizes and 3 corners make 270 patterns, of which at least 216 must score above
    // 50.
    EXPECT_GE(clear, 0.8 * all) << all;
}

// Records of a locator on a blank image, so that nothing is added to them.
struct KnownPatterns {
    // -1 stands for a corner without a finder pattern, 0 for a pattern that is present but
    // unrated.
    int finderScores[4];
    int timingScores[4];  // on the edge behind the corner
    // Index of the finder whose quad is 24 pixels wide but 70 high, or -1.
    int narrowFinder = -1;
    // Index of the finder whose module size is given as 30 although its quad stays as large as the
    // others, or -1.
    int largeFinder = -1;
};

LVX_CodeArea MakeArea(const KnownPatterns& known) {
    // A side of 210 pixels with modules of 10 makes 21 modules, the smallest QR code. Half of a
    // 7-module pattern is the 35 pixels from a vertex to its finder's centre.
    constexpr int kSide = 210, kModule = 10;
    LVX_CodeArea area(300, 300);
    area.SetVertices({{{45, 45}, {45 + kSide, 45}, {45 + kSide, 45 + kSide}, {45, 45 + kSide}}});
    area.formats.groups = BFG_QR | BFG_MICRO_QR;
    for (int i = 0; i < 4; ++i) {
        area.patternLines[2 * i].count = known.timingScores[i];
        if (known.finderScores[i] < 0) continue;
        const OVPoint_<int> vertex = area.GetVertices()[i];
        const int x = vertex.x < 150 ? vertex.x + 35 : vertex.x - 35,
                  y = vertex.y < 150 ? vertex.y + 35 : vertex.y - 35;
        const int halfWidth = i == known.narrowFinder ? 12 : 35;
        FinderPatternRecord& finder = area.finderPatterns[i];
        finder.centreX = static_cast<float>(x);
        finder.centreY = static_cast<float>(y);
        finder.corners = {
            {{x - halfWidth, y - 35}, {x + halfWidth, y - 35}, {x + halfWidth, y + 35}, {x - halfWidth, y + 35}}};
        finder.moduleSize = i == known.largeFinder ? 3 * kModule : kModule;
        finder.score = known.finderScores[i];
    }
    return area;
}

TEST(QRClassifier, WeighsTheEvidence) {
    struct Case {
        const char* name;
        KnownPatterns known;
        bool isConfirmed;
        int missingCorner = -1;
    };
    const OVMatrix blank(300, 300, OVMatrix::k8U);
    // Three scores of 49 suffice alone, three of 41 need a timing pattern. A misshapen finder
    // spoils even scores of 90.
    for (const Case& c : std::vector<Case>{
             {"three finders", {{50, 50, 50, -1}, {}}, true, 3},
             {"unrated finders", {{0, 0, -1, 0}, {}}, true, 2},
             {"weak finders", {{49, 49, 49, -1}, {}}, true, 3},
             {"weaker finders", {{41, 41, 41, -1}, {}}, false},
             {"weaker finders with a timing pattern", {{41, 41, 41, -1}, {30, 0, 0, 0}}, true, 3},
             {"weak finders of very different size", {{49, 49, 49, -1}, {30, 0, 0, 0}, -1, 2}, false},
             {"one finder squeezed", {{90, 90, 90, -1}, {}, 1}, false},
             {"best three of four", {{60, 90, 90, 90}, {}}, true, 0},
             {"two finders", {{90, 90, -1, -1}, {0, 90, 0, 0}}, false},
         }) {
        LVX_CodeArea area = MakeArea(c.known);
        EXPECT_TRUE(Classify(blank, area)) << c.name;
        EXPECT_EQ(area.formats.confirmedGroups, c.isConfirmed ? BFG_QR : 0u) << c.name;
        EXPECT_EQ(area.formats.groups, c.isConfirmed ? BFG_QR : BFG_QR | BFG_MICRO_QR) << c.name;
        // The finder left over loses its record: of 60, 90, 90, 90 the one at corner 0 ends with
        // score -1.
        EXPECT_TRUE(c.missingCorner < 0 || area.finderPatterns[c.missingCorner].score == -1) << c.name;
    }
}

TEST(QRClassifier, TurnsTheLocatorsRecordsToTheVertices) {
    const OVMatrix blank(300, 300, OVMatrix::k8U);
    LVX_CodeArea area = MakeArea({{70, 80, 90, -1}, {}});
    // The scores now stand as 80, 90, -1, 70 while the centres are unchanged, so only the
    // positions tell which vertex a record belongs to.
    std::rotate(std::begin(area.finderPatterns), std::begin(area.finderPatterns) + 1, std::end(area.finderPatterns));
    Classify(blank, area);
    for (int i = 0; i < 4; ++i) EXPECT_EQ(area.finderPatterns[i].score, i == 3 ? -1 : 70 + 10 * i);
    EXPECT_EQ(area.formats.GetConfidence(BFG_QR), 90);
}

TEST(QRClassifier, ZonesWithoutFinderAreRefused) {
    const OVMatrix blank(300, 300, OVMatrix::k8U);
    LVX_CodeArea area = MakeArea({{-1, -1, -1, -1}, {}});
    EXPECT_FALSE(Classify(blank, area));
    EXPECT_EQ(area.formats.groups, 0u);
}

}  // namespace
}  // namespace orvane::lvx
