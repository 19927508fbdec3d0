/*
 * Draws bent symbols, splits them and checks the text that comes back. `MakeZone` prepares a zone
 * the way both tests need it, and `Split` picks the splitter from the zone's format and gathers
 * what it leaves behind. The zone's area carries data both ways: the splitter takes its input from
 * it, and the first test then reads the new vertices out of the same area.
 */
#include <gtest/gtest.h>

#include "deformation/splitter/dm_module_splitter.h"
#include "deformation/splitter/qr_module_splitter.h"
#include "testing/bent_zone.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

// As the classifiers report it.
BentZone MakeZone(const char* symbology, const char* version, const std::string& text, int modulePixels,
                  double bendPixels) {
    const bool isQR = std::string(symbology) == "58";
    BentZone zone(DrawSymbol({symbology, text, {version}}), modulePixels, bendPixels, isQR ? BFG_QR : BFG_DATAMATRIX);
    for (int i = 0; i < 4; ++i) {
        zone.area->edgeStates[i].status = i < 2 ? DMES_ALTERNATING : DMES_SOLID;
        // A QR code has no finder pattern at its bottom right, so entry 2 is left as it was. With
        // 29 columns, entry 1 lies at column 26, row 3.
        if (!isQR || i == 2) continue;
        const cv::Point2f centre = zone.PlaceOf(i == 1 ? zone.columns - 3 : 3, i == 3 ? zone.rows - 3 : 3);
        zone.area->finderPatterns[i].centreX = centre.x;
        zone.area->finderPatterns[i].centreY = centre.y;
        zone.area->finderPatterns[i].moduleSize = float(modulePixels);
        zone.area->finderPatterns[i].score = 90;
    }
    return zone;
}

struct SplitCode {
    OVRef<matrixcore::Result> result;
    OVRef<OVMatrix> image;
    OVQuadPoints corners;
};

// The splitter's own answer is dropped, since the tests judge by the result, the image and the
// corners. A scale of 1 means that no corner has to be converted.
SplitCode Split(const BentZone& zone, float moduleSize) {
    // The splitter keeps a reference to the context, so this has to outlive it.
    ModuleSplitterContext context;
    SplitCode code;
    const auto run = [&](ModuleSplitter& splitter) {
        splitter.Split(*zone.area, code.image, 1);
        code.result = splitter.GetResult();
        code.corners = splitter.GetSpareCorners();
    };
    if (zone.area->formats.HasAnyFormat(BFG_QR)) {
        QRModuleSplitter splitter(zone.grey, moduleSize, context);
        run(splitter);
    } else {
        DMModuleSplitter splitter(zone.grey, moduleSize, context);
        run(splitter);
    }
    return code;
}

TEST(ModuleSplitter, CodesThatNoEvenGridFitsAreRead) {
    const struct {
        const char *symbology, *version, *text;
        int modulePixels;
        double bendPixels;
        bool needsSplit;
    } cases[] = {
        {"71", "--vers=9", "TX0", 10, 2, false},    {"71", "--vers=9", "TX15838", 14, 8, true},
        {"71", "--vers=5", "TX15838", 14, 9, true}, {"58", "--vers=3", "TX0", 10, 2, false},
        {"58", "--vers=3", "TX31676", 12, 9, true},
    };
    for (const auto& [symbology, version, text, modulePixels, bendPixels, needsSplit] : cases) {
        const std::string name = std::string(symbology) + version + " bent by " + std::to_string(bendPixels);
        const BentZone zone = MakeZone(symbology, version, text, modulePixels, bendPixels);
        const SplitCode code = Split(zone, float(modulePixels));
        ASSERT_TRUE(code.result) << name;
        EXPECT_EQ(code.result->text, text) << name;
        EXPECT_EQ(bool(code.image), needsSplit) << name;
        // A code that was read as it lies has no upright image to measure.
        if (!needsSplit) continue;
        // The code fills the upright image but for a margin of one module.
        const OVQuadPoints& vertices = zone.area->GetVertices();
        EXPECT_EQ(vertices[0], OVPoint_<int>(modulePixels, modulePixels)) << name;
        // For QR version 3 with modules of 12 pixels this is (29 + 1) * 12 = 360: the left margin
        // and 29 modules.
        EXPECT_EQ(vertices[2].x, (zone.columns + 1) * modulePixels) << name;
        for (size_t i = 0; i < 4; ++i) {
            const cv::Point2f truth = zone.picture.corners[i];
            EXPECT_LE(std::hypot(code.corners[i].x - truth.x, code.corners[i].y - truth.y), modulePixels) << name;
        }
    }
}

TEST(ModuleSplitter, OddModuleSizesAreSafe) {
    for (const char* symbology : {"58", "71"}) {
        for (float moduleSize : {-1.0f, 0.0f, 0.01f, 0.3f, 80.0f}) {
            const BentZone zone = MakeZone(symbology, "--vers=3", "12", 8, 9);
            zone.area->moduleSize = moduleSize;
            const SplitCode code = Split(zone, moduleSize);
            // Finding nothing is allowed for such sizes; a wrong text is not.
            if (code.result) {
                EXPECT_EQ(code.result->text, "12");
            }
        }
    }
}

}  // namespace
}  // namespace orvane::lvx
