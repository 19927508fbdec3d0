/*
 * Checks the picture operations that a mode setting chooses, from grey conversion and enhancement
 * to binarisation, and the scale factor. Settings are built with a mode number and, where more is
 * needed, filled through JSON by one helper. Larger pictures come from a repeatable pattern of
 * noisy fields whose true dark pixels are known, so a binarised result can be scored against them.
 * Small hand-made pictures have results that can be worked out on paper.
 */
#include <gtest/gtest.h>
#include <json/json.h>

#include <functional>
#include <random>

#include "platform/imaging/ov_image_process.h"
#include "testing/small_image.h"

namespace orvane {
namespace {
using testing::CountValue;
using testing::GetRowsOf;
using testing::MakeGrey;
using testing::Rows;

// Loads the values through ReadJson into a copy of the setting and returns it. A failed read is
// reported but doesn't stop the test, which goes on with whatever the setting then holds.
template <class Setting>
Setting Read(Setting setting, const std::map<std::string, int>& values) {
    Json::Value object(Json::objectValue);
    for (const auto& [key, value] : values) object[key] = value;
    EXPECT_EQ(setting.ReadJson(object), 0);
    return setting;
}

// Fields of 4 x 4 pixels, dark ones in a regular pattern, with noise; the dark pixels are told by `isDark`.
bool IsDark(int x, int y) { return (x / 4 * 3 + y / 4 * 5) % 7 < 3; }

// The fixed seed gives the same noise on each run, so thresholds on the results don't flicker.
// Levels must stay within 0 to 255 with their noise, since the cast doesn't clamp.
OVRef<OVMatrix> MakeNoisyFields(int dark, int light, double sigma) {
    std::mt19937 random(3);
    std::normal_distribution<double> noise;
    const OVRef<OVMatrix> image = MakeOVRefOfObject<OVMatrix>(200, 200, OVMatrix::k8U);
    for (int y = 0; y < 200; ++y) {
        for (int x = 0; x < 200; ++x) {
            image->ptr(y)[x] = static_cast<unsigned char>((IsDark(x, y) ? dark : light) + sigma * noise(random));
        }
    }
    return image;
}

TEST(OperationsByMode, NothingToDoHandsBackTheSameImage) {
    const OVRef<OVMatrix> clear = MakeNoisyFields(40, 200, 3), blank = MakeNoisyFields(150, 150, 1);
    const OVRef<OVMatrix> faint = MakeNoisyFields(120, 150, 1);
    const OVRef<OVMatrix> dots = MakeOVRefOfObject<OVMatrix>(96, 96, OVMatrix::k8U, 255);  // of one pixel each
    // One black pixel in each 4 x 4 square: i = 25 lands on row 4, column 4.
    for (int i = 0; i < 24 * 24; ++i) dots->ptr(i / 24 * 4)[i % 24 * 4] = 0;
    const OV_GrayscaleEnhancementModeSetting general(2), none(0);
    EXPECT_EQ(OV_ImageProcess::PreprocessGrayImgByMode(general, clear), clear);
    EXPECT_EQ(OV_ImageProcess::PreprocessGrayImgByMode(general, blank), blank);
    EXPECT_EQ(OV_ImageProcess::PreprocessGrayImgByMode(general, dots), dots);
    EXPECT_EQ(OV_ImageProcess::PreprocessGrayImgByMode(none, faint), faint);
    EXPECT_EQ(OV_ImageProcess::ConversionToGrayImageByMode(OV_ColourConversionModeSetting(1), clear), clear);
    // Mode 1 is left out because it inverts, as the next test shows.
    for (int mode : {0, 2, 4}) {
        const OV_GrayscaleTransformationModeSetting asItIs(mode);
        EXPECT_EQ(OV_ImageProcess::GrayscaleTransformedImageByMode(asItIs, clear), clear) << mode;
    }
}

TEST(OperationsByMode, InvertedPictureIsANewOne) {
    const OVRef<OVMatrix> image = MakeOVRefOfObject<OVMatrix>(MakeGrey({{0, 100, 255}}));
    const OV_GrayscaleTransformationModeSetting inverted(1);
    EXPECT_EQ(GetRowsOf(*OV_ImageProcess::GrayscaleTransformedImageByMode(inverted, image)), (Rows{{255, 155, 0}}));
    // The source must keep its levels, as the caller still holds it.
    EXPECT_EQ(GetRowsOf(*image), (Rows{{0, 100, 255}}));
}

TEST(OperationsByMode, GreyFromWeightsOrOneChannel) {
    OVRef<OVMatrix> image = MakeOVRefOfObject<OVMatrix>(1, 1, OVMatrix::k8UC3);
    for (int channel = 0; channel < 3; ++channel) image->ptr(0)[channel] = 40 * (channel + 1);  // blue, green, red
    struct Case {
        const char* name;
        std::map<std::string, int> values;
        int expected;
    };
    // The usual weights give 0.299 * 120 + 0.587 * 80 + 0.114 * 40 = 87.4, so 87. Own weights are
    // divided by their sum: (1 * 120 + 3 * 40) / 4 = 60. They win over ReferChannel, and when all
    // are zero the standard ones apply.
    for (const Case& c : std::vector<Case>{
             {"standard", {}, 87},
             {"red", {{"ReferChannel", 0}}, 120},
             {"blue", {{"ReferChannel", 2}}, 40},
             {"weights", {{"RedChannelWeight", 1}, {"GreenChannelWeight", 0}, {"BlueChannelWeight", 3}}, 60},
             {"weights first",
              {{"ReferChannel", 1}, {"RedChannelWeight", 5}, {"GreenChannelWeight", 0}, {"BlueChannelWeight", 0}},
              120},
             {"no weight", {{"RedChannelWeight", 0}, {"GreenChannelWeight", 0}, {"BlueChannelWeight", 0}}, 87},
         }) {
        const OV_ColourConversionModeSetting setting = Read(OV_ColourConversionModeSetting(1), c.values);
        EXPECT_EQ(OV_ImageProcess::ConversionToGrayImageByMode(setting, image)->ptr(0)[0], c.expected) << c.name;
    }
}

// Share of pixels whose binarisation disagrees with IsDark, counting missed ink and false ink
// alike. It divides by 200 * 200, so it fits only pictures from MakeNoisyFields.
double GetWrongShare(const OVMatrix& grey) {
    OVMatrix binary;
    EXPECT_TRUE(OV_ImageProcess::BinarizeImage(grey, binary, 21, 21, 10));
    int wrong = 0;
    for (int y = 0; y < binary.GetRows(); ++y) {
        for (int x = 0; x < binary.GetCols(); ++x) wrong += (binary.ptr(y)[x] == 255) != IsDark(x, y);
    }
    return wrong / 40000.0;
}

TEST(OperationsByMode, FaintPictureBecomesReadable) {
    const OVRef<OVMatrix> faint = MakeNoisyFields(130, 160, 5);
    const auto enhanced = OV_ImageProcess::PreprocessGrayImgByMode(OV_GrayscaleEnhancementModeSetting(2), faint);
    ASSERT_NE(enhanced, faint);
    EXPECT_LT(GetWrongShare(*enhanced), 0.6 * GetWrongShare(*faint));
    const OVRef<OVMatrix> light = MakeNoisyFields(225, 250, 0);  // stretching must not cut the paper off
    const auto stretched = OV_ImageProcess::PreprocessGrayImgByMode(OV_GrayscaleEnhancementModeSetting(2), light);
    // Column 10 is in a light field and column 2 in a dark one. They start 25 levels apart,
    // without noise, and have to end more than twice as far apart.
    EXPECT_GT(stretched->ptr(2)[10] - stretched->ptr(2)[2], 50);
}

// The lone pixels lie in a corner, on the right edge and inside, to cover the border handling.
// Diagonal neighbours count as joined, so the pair survives.
TEST(OperationsByMode, BinarisationByModeRemovesSingleInkPixels) {
    OVMatrix image(60, 60, OVMatrix::k8U, 200);
    for (const auto& [x, y] : {std::pair{0, 0}, {59, 20}, {30, 30}}) image.ptr(y)[x] = 20;  // alone
    for (const auto& [x, y] : {std::pair{10, 10}, {11, 11}}) image.ptr(y)[x] = 20;          // touch at a corner
    const OVRef<OVMatrix> binary = OV_ImageProcess::BinarizeImgByMode(OV_BinarizationModeSetting(), image);
    EXPECT_EQ(CountValue(*binary, 255), 2);

    const OV_BinarizationModeSetting growing =
        Read(OV_BinarizationModeSetting(),
             {{"MorphOperation", 1}, {"MorphShape", 0}, {"MorphKernelSizeX", 3}, {"MorphKernelSizeY", 1}});
    // Each pixel of the pair grows to three in its own row, 2 * 3 = 6. Had the lone pixels been
    // removed only after growing, they would have survived and added to the count.
    EXPECT_EQ(CountValue(*OV_ImageProcess::BinarizeImgByMode(growing, image), 255), 6);
}

TEST(OperationsByMode, ScaleFactorHalvesOrDoublesTheEdge) {
    struct Case {
        int type, edge, threshold, width, height;
        double expected;
    };
    // Type 0 halves until the edge is no longer than the threshold: 3000, 1500, 750 gives 0.25.
    // Type 1 doubles until it is at least that long: 300, 600, 1200 gives 4. Edge 0 is the shorter
    // one, 1 the longer. From 1 to INT32_MAX takes 2^31, which no int holds, and a zero width
    // can't grow, so the factor stays 1.
    for (const Case& c : std::vector<Case>{
             {0, 0, 1000, 4000, 3000, 0.25},
             {0, 1, 1000, 4000, 3000, 0.25},
             {0, 1, 2000, 4000, 900, 0.5},
             {0, 0, 2000, 4000, 900, 1},
             {1, 0, 1000, 400, 300, 4},
             {1, 0, INT32_MAX, 1, 1, 2147483648.0},
             {1, 0, 1000, 0, 300, 1},
             {2, 0, 10, 4000, 3000, 1},
         }) {
        OV_ImageScaleSetting setting(c.type);
        if (c.type < 2) {
            setting =
                Read(setting, {{"ScaleType", c.type}, {"ReferenceEdge", c.edge}, {"EdgeLengthThreshold", c.threshold}});
        }
        // Exact comparison works because powers of two have no rounding error in a double.
        EXPECT_EQ(OV_ImageProcess::CalcImageScaleFactor(setting, c.width, c.height), c.expected)
            << c.type << " " << c.width;
    }
}

}  // namespace
}  // namespace orvane
