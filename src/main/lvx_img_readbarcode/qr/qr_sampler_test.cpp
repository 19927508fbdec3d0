/*
 * Measures how well the sampler, the finder search and the choice of alignment cells cope with
 * pictures drawn from known symbols. A drawn symbol supplies the true modules, MakePicture and
 * CutZone turn it into a grey image with a code area, and SampleBest runs the sampler on that and
 * counts the modules that differ. The finder tests edit the stored finder records before the
 * search and then check the centres it returns. Where pictures are drawn, one generator with a
 * fixed seed is handed on from case to case, so adding or reordering cases can change the pictures
 * of later ones.
 */
#include "main/lvx_img_readbarcode/qr/qr_sampler.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

#include "main/lvx_img_readbarcode/qr/finder_search.h"
#include "main/lvx_img_readbarcode/qr/qr_grid_sampling.h"
#include "settings/mode_values.h"
#include "testing/module_matrix.h"
#include "testing/qr_zone.h"

namespace orvane::lvx {
namespace {

using matrixcore::BitMatrix;
using namespace orvane::testing;

constexpr int kAllPartitions = PM_WHOLE_BARCODE | PM_ALIGNMENT_PARTITION;

// The loops run over the size of a, so b must be at least as large. SampleBest compares the widths
// before it calls this.
int WrongModules(const BitMatrix& a, const BitMatrix& b) {
    int wrong = 0;
    for (uint64_t y = 0; y < a.height; y++) {
        for (uint64_t x = 0; x < a.width; x++) wrong += a.get(x, uint32_t(y)) != b.get(x, uint32_t(y));
    }
    return wrong;
}

// Modules that the best candidate of a zone gets wrong; -1 when there is none of the right size.
int SampleBest(const QRZone& zone, const BitMatrix& truth) {
    // The window spans about seven modules, the width of a finder pattern, and | 1 makes it odd: 4
    // pixels per module give 28, hence 29.
    const OVRef<OVMatrix> binary = AdaptiveBinary(*zone.grey, int(zone.modulePixels * 7) | 1, 10);
    LVXQRModuleSampler sampler(binary, zone.grey, nullptr, false);
    std::vector<OVRef<LVXSamplerResult>> candidates;
    RunQRModuleSampling(sampler, candidates, *zone.area, false, kAllPartitions);
    int best = -1;
    OVRef<OVMatrix> moduleGrey;
    // The smallest count over all candidates is returned, so one correct reading is enough,
    // whatever its rank in the list.
    for (OVRef<LVXSamplerResult>& candidate : candidates) {
        SampleQRCandidate(sampler, candidate, moduleGrey, false);
        // The candidate is passed by reference and tested again after sampling. A reading of
        // another width is skipped, which leaves -1 if no candidate fits.
        if (!candidate || candidate->GetBitMatrix()->width != truth.width) continue;
        const int wrong = WrongModules(*candidate->GetBitMatrix(), truth);
        if (best < 0 || wrong < best) best = wrong;
    }
    return best;
}

TEST(QRSampler, DrawnSymbols) {
    struct Case {
        const char* name;
        double degrees, shear;
        Upright upright;
    };
    std::mt19937 random(5);
    // Version 1 has no alignment pattern, 2 has a single one, 7 is the first with version
    // information, and 14 is the first with four alignment positions on an axis.
    for (const char* version : {"1", "2", "7", "14"}) {
        const DrawnSymbol symbol = DrawSymbol({"58", "SAMPLED", {std::string("--vers=") + version}});
        const OVRef<BitMatrix> truth = ToBitMatrix(symbol);
        for (const Case& c : std::vector<Case>{{"straight", 0, 0, Upright::kAsItLies},
                                               {"slightly turned", 7, 0, Upright::kTurned},
                                               {"on its side", 90, 0, Upright::kAsItLies},
                                               {"upside down", 180, 0, Upright::kAsItLies},
                                               {"sheared", 0, 0.05, Upright::kAsItLies}}) {
            for (double modulePixels : {2.5, 4.0, 10.0}) {
                Look look;
                look.modulePixels = modulePixels;
                look.degrees = c.degrees;
                look.shear = c.shear;
                const QRZone zone =
                    CutZone(MakePicture(symbol, look, random), symbol.modules.cols, c.upright, {}, random);
                const int wrong = SampleBest(zone, *truth);
                EXPECT_GE(wrong, 0) << c.name << ", version " << version << ", " << modulePixels << " pixels";
                // Below 4 pixels per module, one module in fifty may be wrong: 441 / 50 = 8 for
                // version 1 with its 21 x 21 modules. Larger modules must all be right.
                EXPECT_LE(wrong, modulePixels < 4 ? truth->width * truth->width / 50 : 0)
                    << c.name << ", version " << version << ", " << modulePixels << " pixels";
            }
        }
    }
}

TEST(QRSampler, AlignmentPatternPaintedOver) {
    std::mt19937 random(5);
    const DrawnSymbol drawn = DrawSymbol({"58", "SAMPLED", {"--vers=7"}});
    // Version 7 has alignment positions 6, 22 and 38. The three cases are the bottom-right
    // pattern, the middle one, and one that lies on the timing row 6.
    for (const cv::Point centre : {cv::Point(38, 38), cv::Point(22, 22), cv::Point(22, 6)}) {
        DrawnSymbol symbol = drawn;
        // Copying a matrix header shares its pixels. Without the clone, the painting would stay in
        // drawn and add up from one centre to the next.
        symbol.modules = drawn.modules.clone();
        symbol.modules(cv::Rect(centre.x - 2, centre.y - 2, 5, 5)) = 255;
        Look look;
        look.shear = 0.02;
        const QRZone zone = CutZone(MakePicture(symbol, look, random), 45, Upright::kAsItLies, {}, random);
        // The truth comes from the painted symbol, so the overpainted square is expected as
        // painted and any error must come from a displaced grid.
        const int wrong = SampleBest(zone, *ToBitMatrix(symbol));
        EXPECT_EQ(wrong, 0) << centre;
    }
}

// What is known of the finder patterns when the search begins.
TEST(FinderPatternFinder, StartsFromAnyRecords) {
    std::mt19937 random(5);
    const DrawnSymbol symbol = DrawSymbol({"58", "FINDERS", {"--vers=3"}});
    // Index 0 is the top-left pattern, 1 the top-right and 3 the bottom-left; 2 is the corner
    // without a finder pattern.
    const auto record = [](QRZone& zone, int vertex) -> FinderPatternRecord& {
        return zone.area->finderPatterns[vertex];
    };
    struct Case {
        const char* name;
        std::function<void(QRZone&)> change;
    };
    for (const Case& c : std::vector<Case>{
             {"three good records", [&](QRZone&) {}},
             {"no record",
              [&](QRZone& zone) {
                  for (int i : {0, 1, 3}) record(zone, i) = {};
              }},
             {"one record", [&](QRZone& zone) { record(zone, 0) = record(zone, 1) = {}; }},
             {"two records", [&](QRZone& zone) { record(zone, 1) = {}; }},
             {"stored from another vertex on",
              [&](QRZone& zone) {
                  // Rotating by one puts the top-left record at index 3 and the top-right one at
                  // index 0, so the search has to tell the corners apart by geometry, not by
                  // index.
                  std::rotate(zone.area->finderPatterns, zone.area->finderPatterns + 1, zone.area->finderPatterns + 4);
              }},
             {"a false fourth record",
              [&](QRZone& zone) {
                  // The false record completes the square: it takes its x from the top-right
                  // pattern and its y from the bottom-left one.
                  record(zone, 2) = record(zone, 0);
                  record(zone, 2).centreX = record(zone, 1).centreX;
                  record(zone, 2).centreY = record(zone, 3).centreY;
              }},
             {"two records at one pattern", [&](QRZone& zone) { record(zone, 2) = record(zone, 1); }},
         }) {
        Look look;
        QRZone zone = CutZone(MakePicture(symbol, look, random), 29, Upright::kAsItLies, {}, random);
        const cv::Point2f topLeft = zone.corners[0];
        c.change(zone);
        OVRef<matrixcore::qrcode::FinderPatternInfo> info;
        bool takenAsIs = false;
        matrixcore::qrcode::FinderPatternFinder(AdaptiveBinary(*zone.grey, int(zone.modulePixels * 7) | 1, 10), false)
            .findEx(info, *zone.area, &takenAsIs);
        ASSERT_TRUE(info) << c.name;
        // A finder centre lies 3.5 modules from the symbol's edge. With 29 modules of 4 pixels,
        // that is 14 pixels on the near side and 29 - 3.5 = 25.5 modules, or 102 pixels, on the
        // far side.
        const float near = 3.5f * 4, far = 25.5f * 4;
        EXPECT_NEAR(info->topLeft->getX() - topLeft.x, near, 1.5) << c.name;
        EXPECT_NEAR(info->topLeft->getY() - topLeft.y, near, 1.5) << c.name;
        EXPECT_NEAR(info->topRight->getX() - topLeft.x, far, 1.5) << c.name;
        EXPECT_NEAR(info->bottomLeft->getY() - topLeft.y, far, 1.5) << c.name;
        EXPECT_NEAR(info->topLeft->getEstimatedModuleSize(), 4, 0.3) << c.name;
        EXPECT_FALSE(takenAsIs);
    }
}

TEST(FinderPatternFinder, DoubtfulRecordsAreTakenAsTheyAre) {
    std::mt19937 random(5);
    const DrawnSymbol symbol = DrawSymbol({"58", "FINDERS", {"--vers=3"}});
    QRZone zone = CutZone(MakePicture(symbol, {}, random), 29, Upright::kAsItLies, {}, random);
    // Reliability 10 on all the records is what separates this test from the one above, where the
    // search must not report its input as taken over.
    for (FinderPatternRecord& record : zone.area->finderPatterns) record.reliability = 10;
    // The shift of two pixels serves as a marker: it survives into the result only if the centre
    // is not measured again.
    zone.area->finderPatterns[0].centreX += 2;
    OVRef<matrixcore::qrcode::FinderPatternInfo> info;
    bool takenAsIs = false;
    matrixcore::qrcode::FinderPatternFinder(AdaptiveBinary(*zone.grey, 31, 10), false)
        .findEx(info, *zone.area, &takenAsIs);
    ASSERT_TRUE(info);
    EXPECT_TRUE(takenAsIs);
    EXPECT_EQ(info->topLeft->getX(), zone.area->finderPatterns[0].centreX);
    // The further centres of a pattern taken from a record hold negative coordinates, as nothing
    // was measured for them.
    EXPECT_LT(info->topLeft->centers[1].getX(), 0);
}

TEST(FindAlignmentCellRectangle, AvoidsUnconfirmedPatterns) {
    constexpr int kPositions = 3;
    // Nine points stand for a grid of 3 x 3 alignment positions. Positive coordinates count as
    // confirmed.
    std::vector<OVPoint_<float>> points(9, {10, 10});
    AlignmentRectangle rectangle;
    ASSERT_TRUE(FindAlignmentCellRectangle(0, 0, kPositions, kPositions, points, rectangle));
    EXPECT_EQ((std::vector{rectangle.top, rectangle.bottom, rectangle.left, rectangle.right}),
              (std::vector{0, 1, 0, 1}));
    // A negative x marks a point as unconfirmed. Index 4 is a corner of cell (0, 0), whose corners
    // are the points 0, 1, 3 and 4.
    points[4].x = -10;  // the one in the middle
    ASSERT_TRUE(FindAlignmentCellRectangle(0, 0, kPositions, kPositions, points, rectangle));
    EXPECT_TRUE(rectangle.inner);
    // The smallest way round the middle point is a rectangle of two cells, for instance over the
    // points 0, 1, 6 and 7. Either direction is accepted, so only the area is compared.
    EXPECT_EQ((rectangle.bottom - rectangle.top) * (rectangle.right - rectangle.left), 2);
}

}  // namespace
}  // namespace orvane::lvx
