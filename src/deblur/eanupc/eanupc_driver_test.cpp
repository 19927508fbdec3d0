/*
 * Checks the EAN/UPC deblurring on drawn pictures: a symbol is rendered with blur and noise, a
 * band of its rows goes to the engine, and the module counts read back are compared with the runs
 * of the clean drawing. RefineElements has to run before a reading, because it supplies the
 * hypotheses and the extrema that readings start from. Other tests enter lower down, with a
 * hypothesis or a module grid built by hand, to check that a wrong symbol is turned down.
 */
#include "deblur/eanupc/eanupc_driver.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "deblur/eanupc/eanupc_layout.h"
#include "deblur/eanupc/eanupc_profile_fit.h"
#include "testing/qr_zone.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

// Empty counts mean that no hypothesis passed, which the test with other pictures relies on.
struct Reading {
    std::vector<int> counts;  // of the last hypothesis that read as a symbol
    int moduleSize = 0;
};

// What the hypotheses about a band make of it; `wanted` ends the search.
Reading ReadBand(const cv::Mat& band, const std::vector<int>& wanted) {
    const auto engine = MakeOVRefOfObject<OneD_Debluring>(testing::ToOVMatrix(band));
    std::vector<EanUpcHypothesis> hypotheses;
    engine->RefineElements(hypotheses);
    Reading reading;
    // A later success overwrites an earlier one, so when nothing matches `wanted`, a failure
    // message shows the counts of the last hypothesis that passed.
    for (EanUpcHypothesis& hypothesis : hypotheses) {
        const DeblurredWidths widths = ReadEanUpcHypothesis(*engine, hypothesis);
        if (widths.IsEmpty() || hypothesis.succeeded != 1) continue;
        reading = {{}, widths.moduleSize};
        for (const ModuleCountEntry& entry : widths.entries) reading.counts.push_back(entry.moduleCount);
        if (reading.counts == wanted) break;
    }
    return reading;
}

// Run lengths along the middle row: 0 0 1 0 0 gives 2, 1, 2. The first module is counted before
// the loop, so the drawing needs at least one column. Colours are dropped.
std::vector<int> CountModules(const cv::Mat& modules) {
    std::vector<int> counts = {1};
    const uint8_t* row = modules.ptr(modules.rows / 2);
    for (int x = 1; x < modules.cols; ++x) {
        if (row[x] == row[x - 1]) {
            ++counts.back();
        } else {
            counts.push_back(1);
        }
    }
    return counts;
}

TEST(EanUpcDeblurring, BlurredBarsGetTheirModuleCounts) {
    struct Case {
        const char* name;
        const char* digits;
        double modulePixels, blurModules;
        bool isTurned;
        int dark = 20, light = 235;
    };
    std::mt19937 random(testing::TestSeed(3));
    for (const Case& c : std::vector<Case>{{"sharp", "590123412345", 3, 0, false},
                                           {"guards hardly visible", "590123412345", 4, 0.75, false},
                                           {"upside down", "590123412345", 4, 0.75, true},
                                           {"small modules", "400638133393", 2.3, 0.7, false},
                                           {"faint print", "978020137962", 4, 0.7, false, 120, 200},
                                           {"EAN-8", "9638507", 3.5, 0.75, false},
                                           {"few runs of two modules", "3860596", 4, 0.8, false}}) {
        // Twelve digits leave out the check digit of an EAN-13, seven that of an EAN-8. The
        // expected counts come from the drawing, so they include it.
        const auto symbol = testing::DrawSymbol({"13", c.digits, {"--guarddescent=0"}}, 20);
        testing::Look look;
        look.modulePixels = c.modulePixels;
        look.blurModules = c.blurModules;
        look.dark = c.dark;
        look.light = c.light;
        look.marginModules = 2;
        cv::Mat band = testing::MakePicture(symbol, look, random).image;
        // Takes the middle third, rows 100 to 199 of 300; the clone gives the band a continuous
        // block of its own.
        band = band.rowRange(band.rows / 3, band.rows * 2 / 3).clone();
        std::vector<int> wanted = CountModules(symbol.modules);
        if (c.isTurned) {
            cv::rotate(band, band, cv::ROTATE_180);
            // Half a turn puts the last bar first. The symbol starts and ends with a bar, so the
            // reversed list still begins with one.
            std::reverse(wanted.begin(), wanted.end());
        }
        const Reading reading = ReadBand(band, wanted);
        EXPECT_EQ(reading.counts, wanted) << c.name;
        // The module size is a whole number while some cases have 2.3 or 3.5 pixels per module,
        // hence the tolerance of one pixel.
        EXPECT_NEAR(reading.moduleSize, c.modulePixels, 1) << c.name;
    }
}

// Supposed to lie between the outermost peaks, the middles of the first and the last bar.
TEST(EanUpcDeblurring, UpcEIsReadInBothDirections) {
    struct Case {
        const char* name;
        const char* digits;
        double blurModules;
        bool isTurned;
        float shift = 0;  // modules
    };
    for (const Case& c : std::vector<Case>{{"sharp", "0123456", 0, false},
                                           {"blurred", "0783491", 0.75, false},
                                           {"upside down", "1906328", 0.75, true},
                                           {"off the guards", "0783491", 0.5, false, 1}}) {
        const auto symbol = testing::DrawSymbol({"37", c.digits, {"--guarddescent=0"}}, 20);
        std::mt19937 random(3);
        cv::Mat band = testing::MakePicture(symbol, {.blurModules = c.blurModules, .marginModules = 2}, random).image;
        std::vector<int> wanted = CountModules(symbol.modules);
        if (c.isTurned) {
            cv::rotate(band, band, cv::ROTATE_180);
            std::reverse(wanted.begin(), wanted.end());
        }
        const auto engine = MakeOVRefOfObject<OneD_Debluring>(testing::ToOVMatrix(band.rowRange(30, 50).clone()));
        std::vector<EanUpcHypothesis> proposed;
        // Run for the extrema it leaves in the engine; the proposals are not used, as the
        // hypothesis is set by hand below.
        engine->RefineElements(proposed);
        const std::vector<OneDDeblurElement>& extrema = engine->m_peaksAndDips;
        EanUpcHypothesis hypothesis(0, static_cast<int>(extrema.size()) - 1);
        hypothesis.format = BF_UPC_E;
        hypothesis.startPixel = extrema.front().extremumIndex;
        hypothesis.endPixel = extrema.back().extremumIndex;
        // UPC-E is 51 modules wide, so the first bar has its middle at 0.5 and the last at 50.5. A
        // shift of 1 claims 1.5 and 49.5 for the same pixels, a grid two modules short, which must
        // be refused.
        hypothesis.startModule = 0.5f + c.shift;
        hypothesis.endModule = 50.5f - c.shift;
        hypothesis.startIsLow = hypothesis.endIsLow = 0;

        const DeblurredWidths widths = ReadEanUpcHypothesis(*engine, hypothesis);
        const bool isRead = !widths.IsEmpty();
        EXPECT_EQ(isRead, c.shift == 0) << c.name;
        EXPECT_EQ(hypothesis.succeeded, c.shift == 0 ? 1 : -1) << c.name;
        if (!isRead) continue;
        std::vector<int> counts;
        for (const ModuleCountEntry& entry : widths.entries) counts.push_back(entry.moduleCount);
        EXPECT_EQ(counts, wanted) << c.name;
    }
}

TEST(EanUpcDeblurring, OtherPicturesGiveNoSymbol) {
    std::mt19937 random(testing::TestSeed(4));
    cv::Mat noise(20, 400, CV_8U), stripes(20, 400, CV_8U);
    cv::randu(noise, 0, 255);
    // Stripes four pixels wide, 0 and 200 in turn. Their edges are strong, but all runs are equal,
    // which the four runs of a seven-module digit cannot be.
    for (int x = 0; x < stripes.cols; ++x) stripes.col(x) = x / 4 % 2 * 200;
    const cv::Mat code128 = testing::MakePicture(testing::DrawSymbol({"20", "Hello, World", {}}, 20), {}, random).image;
    // Thirty columns are fewer than the 67 modules of an EAN-8, and a single pixel has no edge at
    // all.
    for (const cv::Mat& band : {noise, stripes, code128, cv::Mat(20, 400, CV_8U, cv::Scalar(255)),
                                cv::Mat(1, 1, CV_8U, cv::Scalar(0)), cv::Mat(noise.colRange(0, 30).clone())}) {
        EXPECT_TRUE(ReadBand(band, {}).counts.empty());
    }
}

// The profile of a blurred symbol, one module every four pixels, against grids with the right and with a wrong digit.
TEST(EanUpcDeblurring, ADigitThatAnotherExplainsBetterIsRefused) {
    std::mt19937 random(testing::TestSeed(5));
    const auto symbol = testing::DrawSymbol({"13", "590123412345", {"--guarddescent=0"}}, 20);
    testing::Look look;
    look.blurModules = 0.8;
    look.noiseSigma = 3;
    const testing::SymbolPicture picture = testing::MakePicture(symbol, look, random);
    OneD_Debluring engine(testing::ToOVMatrix(picture.image.rowRange(50, 100).clone()));
    engine.ComputeProfile();

    std::vector<EanUpcModule> modules(95);
    const std::vector<OneDDeblurElement> none;
    EanUpcGrid grid(modules, none, none, BF_EAN_13);
    grid.profile = engine.m_profile;
    grid.profileCount = engine.m_profileCount;
    // The grid looks at this vector itself, so filling it now and swapping colours later both
    // reach ExplainsProfile. The end pixel of a module is the start pixel of the next.
    for (int m = 0; m < 95; ++m) {
        modules[m].colour = symbol.modules.at<uint8_t>(10, m) < 128 ? 1 : 0;
        modules[m].startPixel = static_cast<int>(picture.corners[0].x) + 4 * m;
        modules[m].endPixel = modules[m].startPixel + 4;
    }
    EXPECT_TRUE(ExplainsProfile(grid));
    for (int section : {1, 6, 8, 13}) {
        const std::vector<EanUpcModule> right = modules;
        const int first = EanUpcSectionModuleRange(section, BF_EAN_13).first;
        // Turns 0001011, a 9, into 0010011, a 2. When the third and fourth modules share a colour,
        // the fifth is swapped instead; if that has the same colour too, nothing changes and the
        // digit must still be explained.
        std::swap(modules[first + 2].colour,
                  modules[first + (modules[first + 3].colour == modules[first + 2].colour ? 4 : 3)].colour);
        const bool hasChanged = !std::equal(right.begin(), right.end(), modules.begin(),
                                            [](const auto& a, const auto& b) { return a.colour == b.colour; });
        EXPECT_EQ(ExplainsProfile(grid), !hasChanged) << section;
        // Restored so that the next section is tried with one wrong digit only.
        std::copy(right.begin(), right.end(), modules.begin());
    }
}

TEST(EanUpcDeblurring, FewExtremaLeaveTheHypothesisOpen) {
    const auto engine = MakeOVRefOfObject<OneD_Debluring>(testing::ToOVMatrix(cv::Mat(20, 400, CV_8U, cv::Scalar(9))));
    engine->ComputeProfile();
    // Even the 33 runs of a UPC-E, the shortest of these symbols, need far more than nine extrema.
    std::vector<OneDDeblurElement> extrema(9);
    std::vector<EanUpcHypothesis> hypotheses;
    EXPECT_EQ(engine->FindEanUpcHypotheses(extrema, hypotheses), 2);
    EXPECT_TRUE(hypotheses.empty());

    EanUpcHypothesis hypothesis(0, 8);
    engine->DeblurEanUpc(engine->m_modules, engine->m_refinedElements, extrema, hypothesis);
    EXPECT_EQ(hypothesis.succeeded, -1);
    // The modules are laid out even though the reading is refused.
    EXPECT_EQ(engine->m_modules.size(), 95u);
}

}  // namespace
}  // namespace orvane::lvx
