/*
 * Draws small synthetic pictures and compares what OV_ImageProcess, OVThreshold and OVTransform
 * make of them with results worked out from the drawing itself. The binarisation tests count
 * pixels in the result, where 255 is ink and 0 is paper, so one wrong pixel often fails them; a
 * slow reference threshold backs the fast one. Later tests straighten tilted quads, measure grey
 * levels and look for a fine weave. Random pictures come from fixed seeds, so a failure repeats
 * from run to run, and the tests share no state.
 */
#include "platform/imaging/ov_image_process.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "platform/imaging/ov_threshold.h"
#include "platform/imaging/ov_transform.h"
#include "testing/small_image.h"

namespace orvane {
namespace {
using testing::CountValue;
using testing::FillRect;
using testing::GetRowsOf;
using testing::MakeGrey;
using testing::Rows;

// The limit is the rounded block mean less the compensation. With centre 84 the mean is (100 + 84
// + 100) / 3 = 94.67, rounded to 95, so the limit is 85 and 84 is ink. With centre 85 the mean is
// exactly 95 and 85 is not below 85. A compensation of 9.5 lifts the limit to 85.5, which shows
// that fractions count.
TEST(Binarisation, InkIsStrictlyDarkerThanTheLimit) {
    struct Case {
        int centre;
        double compensation;
        int ink;
    };
    for (const Case& c : std::vector<Case>{{84, 10, 255}, {85, 10, 0}, {85, 9.5, 255}, {84, -10, 255}, {100, 0, 0}}) {
        OVMatrix out;
        ASSERT_TRUE(
            OVThreshold::AdaptiveThshold(MakeGrey({{100, 100, c.centre, 100, 100}}), out, 3, 3, c.compensation));
        EXPECT_EQ(out.ptr(0)[2], c.ink) << c.centre << " " << c.compensation;
    }
}

// The definition, pixel by pixel.
OVMatrix ThresholdSlowly(const OVMatrix& grey, int blockWidth, int blockHeight, int compensation) {
    OVMatrix out(grey.GetRows(), grey.GetCols(), OVMatrix::k8U);
    for (int y = 0; y < grey.GetRows(); ++y) {
        for (int x = 0; x < grey.GetCols(); ++x) {
            double sum = 0;
            // The loops cover blockHeight by blockWidth pixels only for odd sizes: 9 runs from -4
            // to 4. An even 4 would visit 5 positions and no longer match the divisor below, so
            // callers pass the size that is really used.
            for (int dy = -blockHeight / 2; dy <= blockHeight / 2; ++dy) {
                // Clamping repeats the edge pixels outwards, so a block at the border still has
                // its full number of samples.
                const unsigned char* row = grey.ptr(std::clamp(y + dy, 0, grey.GetRows() - 1));
                for (int dx = -blockWidth / 2; dx <= blockWidth / 2; ++dx) {
                    sum += row[std::clamp(x + dx, 0, grey.GetCols() - 1)];
                }
            }
            // The mean is rounded before the compensation is taken off. Leaving out the rounding
            // would move the limit by up to half a grey level and change pixels that lie right at
            // it.
            const double mean = std::round(sum / (blockWidth * blockHeight));
            out.ptr(y)[x] = grey.ptr(y)[x] < mean - compensation ? 255 : 0;
        }
    }
    return out;
}

TEST(Binarisation, BlocksOfEverySizeWork) {
    std::mt19937 random(1);
    OVMatrix grey(33, 41, OVMatrix::k8U);
    for (int y = 0; y < grey.GetRows(); ++y) {
        for (int x = 0; x < grey.GetCols(); ++x) grey.ptr(y)[x] = random() % 256;
    }
    struct Case {
        int width, height, usedWidth, usedHeight;
    };
    // The last two numbers are the block the first two must lead to. Even sides grow to the next
    // odd one (4 to 5), sides below 3 become 3, and 0 asks for an automatic side, which is 21 for
    // this picture. Width and height are settled separately, as {0, 101} shows.
    for (const Case& c : std::vector<Case>{
             {5, 9, 5, 9}, {4, 8, 5, 9}, {1, -7, 3, 3}, {0, 0, 21, 21}, {61, 3, 61, 3}, {0, 101, 21, 101}}) {
        OVMatrix out;
        ASSERT_TRUE(OV_ImageProcess::BinarizeImage(grey, out, c.width, c.height, 10));
        EXPECT_EQ(GetRowsOf(out), GetRowsOf(ThresholdSlowly(grey, c.usedWidth, c.usedHeight, 10))) << c.width;
    }
    EXPECT_EQ(OVThreshold::GetBlockSide(0, 1152), 73);
    EXPECT_EQ(OVThreshold::GetBlockSide(0, 4000), 121);
    // A refused picture must leave the output as it was, so it starts with a recognisable pixel.
    OVMatrix out = MakeGrey({{3}});
    EXPECT_FALSE(OV_ImageProcess::BinarizeImage(OVMatrix(), out, 5, 5, 10));
    EXPECT_EQ(GetRowsOf(out), Rows{{3}});
}

// A block of this size has about 10^10 samples once the edges are repeated, and their sum is near
// 2.5 * 10^12, both beyond 32 bits. The mean stays close to 250, so the single pixel of 100 is the
// only ink.
TEST(Binarisation, HugeBlocksDontOverflow) {
    OVMatrix grey(3000, 40, OVMatrix::k8U, 250), out;
    grey.ptr(1500)[20] = 100;
    ASSERT_TRUE(OV_ImageProcess::BinarizeImage(grey, out, 100000, 100000, 10));
    EXPECT_EQ(CountValue(out, 255), 1);
}

// Without filling, a wide square keeps only a rim, since deep inside it the mean equals the ink.
// Ink of 35 needs a rounded mean of at least 46. One column of paper in a block of 21 adds 8.6 and
// two add 17, so the rim is 9 pixels wide: 6400 - 62 * 62 = 2556, and the four inner corner
// pixels, which see paper on two sides, make 2560.
TEST(Binarisation, HollowsAreFilledAndPaperStaysLight) {
    constexpr int kPaperGrey = 215, kInkGrey = 35;
    OVMatrix square(200, 200, OVMatrix::k8U, kPaperGrey), ring(200, 200, OVMatrix::k8U, kPaperGrey);
    FillRect(square, 60, 60, 80, 80, kInkGrey);
    FillRect(ring, 60, 60, 80, 80, kInkGrey);
    // The hole is wider than a block, so filling must not take it for the inside of solid ink:
    // 6400 - 900 = 5500 pixels remain.
    FillRect(ring, 85, 85, 30, 30, kPaperGrey);
    // The ramp loses one level every five columns, far too little within a block to reach the
    // compensation of 10. The uniform picture is as dark as ink but has nothing lighter to stand
    // out from. Filling must leave both empty.
    OVMatrix ramp(100, 600, OVMatrix::k8U), uniform(200, 200, OVMatrix::k8U, 30);
    for (int x = 0; x < 600; ++x) FillRect(ramp, x, 0, 1, 100, 220 - x / 5);
    struct Case {
        const char* name;
        // The table holds references, so the pictures have to outlive it.
        const OVMatrix& grey;
        bool fill;
        int ink, centre;
    };
    for (const Case& c : std::vector<Case>{
             {"hollow square", square, false, 2560, 0},
             {"filled square", square, true, 6400, 255},
             {"ring", ring, true, 5500, 0},
             {"ramp", ramp, true, 0, 0},
             {"uniform", uniform, true, 0, 0},
         }) {
        OVMatrix out;
        ASSERT_TRUE(OV_ImageProcess::BinImgWithFillInnerSpace(c.grey, out, 21, 21, 10, c.fill));
        EXPECT_EQ(CountValue(out, 255), c.ink) << c.name;
        EXPECT_EQ(out.ptr(out.GetRows() / 2)[out.GetCols() / 2], c.centre) << c.name;
    }
}

// Filling may add no more than 50 pixels of false ink to noisy paper at any of these noise levels.
// That the square comes out at least 99% solid is asked only up to a sigma of 4.
TEST(Binarisation, FillingTellsInkFromNoisyPaper) {
    for (const double sigma : {2.0, 4.0, 6.0, 8.0, 12.0}) {
        std::mt19937 random(5);
        std::normal_distribution<double> noise(0, sigma);
        OVMatrix page(600, 600, OVMatrix::k8U, 190), hollow, filled;
        FillRect(page, 100, 100, 100, 100, 50);
        for (int y = 0; y < 600; ++y) {
            // The sum is stored in a byte, so the base greys keep their distance from both ends:
            // at sigma 12, the ink's 50 is still more than four deviations above 0.
            for (int x = 0; x < 600; ++x) page.ptr(y)[x] += static_cast<int>(std::lround(noise(random)));
        }
        ASSERT_TRUE(OV_ImageProcess::BinImgWithFillInnerSpace(page, hollow, 21, 21, 10, false));
        ASSERT_TRUE(OV_ImageProcess::BinImgWithFillInnerSpace(page, filled, 21, 21, 10, true));
        const auto inSquare = [](const OVMatrix& ink) { return CountValue(OVMatrix(ink, {100, 100, 100, 100}), 255); };
        const auto onPaper = [&](const OVMatrix& ink) { return CountValue(ink, 255) - inSquare(ink); };
        EXPECT_LE(onPaper(filled), onPaper(hollow) + 50) << sigma;
        if (sigma <= 4) {
            EXPECT_GE(inSquare(filled), 9900) << sigma;
        }
    }
}

// The exact count forbids both holes in the ink and specks on the paper: the square gives 200 *
// 200 and the bar 200 * 10, together 42000. The bar is black even when the square is grey, so two
// strengths of ink share a page. Zero block sides let the function choose them from the page.
TEST(Binarisation, LargeModulesAreSolidOnPagesOfEverySize) {
    constexpr int kPaperGrey = 255, kBlack = 0, kGrey = 90, kModule = 200, kBar = 10;
    for (const int side : {600, 800, 1600, 3000}) {
        for (const int ink : {kBlack, kGrey}) {
            OVMatrix page(side, side, OVMatrix::k8U, kPaperGrey), binary;
            FillRect(page, side / 3, side / 3, kModule, kModule, ink);
            FillRect(page, kBar, kBar, kModule, kBar, kBlack);
            ASSERT_TRUE(OV_ImageProcess::BinImgWithFillInnerSpace(page, binary, 0, 0, 10, true));
            EXPECT_EQ(CountValue(binary, 255), kModule * (kModule + kBar)) << side << ", ink " << ink;
        }
    }
}

// Widths from 20 to 59 are tried one by one, because a bar about as wide as a block is where the
// hollow inside first appears and is only a few pixels across.
TEST(Binarisation, BarsHardlyWiderThanABlockAreSolid) {
    constexpr int kPaperGrey = 230, kInkGrey = 30, kSide = 460, kHeight = 100;
    for (int width = 20; width < 60; ++width) {
        OVMatrix page(kSide, kSide, OVMatrix::k8U, kPaperGrey), binary;
        FillRect(page, 101, 103, width, kHeight, kInkGrey);
        ASSERT_TRUE(OV_ImageProcess::BinImgWithFillInnerSpace(page, binary, 0, 0, 10, true));
        EXPECT_EQ(CountValue(binary, 255), width * kHeight) << width;
    }
}

// On a large page blocks are wide: stripes that blur has left grey still come apart, and solid ink stays solid.
TEST(Binarisation, SmallModulesComeApartOnALargePage) {
    constexpr int kPaperGrey = 230, kDark = 90, kBetween = 160, kInkGrey = 40, kStripe = 2;
    std::mt19937 random(3);
    std::normal_distribution<double> noise(0, 6);
    OVMatrix page(1600, 1600, OVMatrix::k8U, kPaperGrey), binary;
    // Stripes two pixels wide alternate between 90 and 160. Both are darker than the paper of 230,
    // so a block that takes in much paper would turn the whole patch into ink; only the contrast
    // between neighbours tells them apart.
    for (int x = 0; x < 60; ++x) FillRect(page, 300 + x, 300, 1, 60, x / kStripe % 2 ? kBetween : kDark);
    FillRect(page, 800, 800, 60, 60, kInkGrey);
    for (int y = 800; y < 860; ++y) {
        for (int x = 800; x < 860; ++x) page.ptr(y)[x] += static_cast<int>(std::lround(noise(random)));
    }
    ASSERT_TRUE(OV_ImageProcess::BinImgWithFillInnerSpace(page, binary, 0, 0, 10, true));
    // The window stays 10 pixels inside the patch, away from the paper. Ten of its twenty stripes
    // are dark, which makes 20 * 40 = 800 pixels of ink, with 5% allowed either way.
    EXPECT_NEAR(CountValue(OVMatrix(binary, {310, 310, 40, 40}), 255), 800, 40);
    EXPECT_GE(CountValue(OVMatrix(binary, {800, 800, 60, 60}), 255), 3580);
    // Filling must leave only 0 and 255 behind: other values would make this sum fall short.
    EXPECT_EQ(CountValue(binary, 255) + CountValue(binary, 0), 1600 * 1600);
}

// The size of the picture around a small label on a dark table doesn't matter.
TEST(Binarisation, FaintBarsOfASmallLabel) {
    // The faint ink is lighter than the table. A block that reaches over the label's edge takes in
    // pixels of 80, which pull its mean down towards the ink's 130, and then the bars are easily
    // lost.
    constexpr int kTable = 80, kPaperGrey = 230, kFaintInk = 130, kBar = 4, kMiddle = 56;
    for (const int side : {800, 4000}) {
        const OVRect_<int> label(side / 2, side / 2, 140, 140);
        OVMatrix photo(side, side, OVMatrix::k8U, kTable), binary;
        FillRect(photo, label.x, label.y, label.width, label.height, kPaperGrey);
        for (int x = 2 * kBar; x < label.width - 2 * kBar; x += 2 * kBar) {
            FillRect(photo, label.x + x, label.y + 2 * kBar, kBar, label.height - 4 * kBar, kFaintInk);
        }
        ASSERT_TRUE(OV_ImageProcess::BinImgWithFillInnerSpace(photo, binary, 0, 0, 10, true));
        // The window skips 42 pixels at each side of the label. Its 56 columns are seven whole
        // periods of bar and gap, so exactly half of them are ink wherever the first period
        // begins.
        const int margin = (label.width - kMiddle) / 2;
        const OVMatrix bars(binary, {label.x + margin, label.y + margin, kMiddle, kMiddle});
        EXPECT_EQ(CountValue(bars, 255), kMiddle * kMiddle / 2) << side;
    }
}

// Where the light changes, half of a block can be 230 and half 105. Its mean is then about 168,
// and plain shaded paper of 105 would fall below the limit of 158. The bars cross this edge, so
// real ink has to survive on both sides of it.
TEST(Binarisation, PaperBesideAHardEdgeOfLightIsNoInk) {
    constexpr int kLight = 230, kShade = 105, kInkGrey = 10, kBar = 10;
    for (const int side : {300, 1300}) {  // of narrow and of wide blocks
        const int middle = side / 2, length = side / 5;
        OVMatrix page(side, side, OVMatrix::k8U, kLight), binary;
        FillRect(page, middle, 0, side - middle, side, kShade);
        for (int i = 0; i < 3; ++i) FillRect(page, middle - length / 2, middle + 2 * i * kBar, length, kBar, kInkGrey);
        ASSERT_TRUE(OV_ImageProcess::BinImgWithFillInnerSpace(page, binary, 0, 0, 10, true));
        // This strip holds the three bars and the two gaps between them. Some ink in the gaps is
        // tolerated, but none outside the strip.
        const OVMatrix bars(binary, {middle - length / 2, middle, length, 5 * kBar});
        EXPECT_GE(CountValue(bars, 255), 3 * kBar * length) << side;
        EXPECT_EQ(CountValue(binary, 255), CountValue(bars, 255)) << side;
    }
}

// Here a pixel equal to the level is ink, unlike in the adaptive threshold, where the comparison
// is strict.
TEST(Binarisation, FixedThresholdIncludesItsLevel) {
    const OVRef<OVMatrix> out = OV_ImageProcess::BinarizeImageByThresholdValue(MakeGrey({{99, 100, 101}}), 100);
    EXPECT_EQ(GetRowsOf(*out), (Rows{{255, 255, 0}}));
}

TEST(BarcodeImgNormalized, UprightQuadIsTheExactRegion) {
    std::mt19937 random(2);
    OVMatrix image(120, 150, OVMatrix::k8U);
    for (int y = 0; y < 120; ++y) {
        for (int x = 0; x < 150; ++x) image.ptr(y)[x] = random() % 256;
    }
    // Corners are the outermost pixels themselves, clockwise from the top left: columns 10 to 109
    // are 100 wide and rows 20 to 79 are 60 high. At this scale every pixel must be copied
    // unchanged, and in random pixels a shift or any smoothing would show.
    const OVQuadPoints quad = {OVPoint_<int>(10, 20), {109, 20}, {109, 79}, {10, 79}};
    OVMatrix out;
    OVQuadPoints corners;
    ASSERT_TRUE(OV_ImageProcess::BarcodeImgNormalized(image, quad, {100, 60, 0, 0}, out, nullptr, &corners));
    EXPECT_EQ(GetRowsOf(out), GetRowsOf(OVMatrix(image, {10, 20, 100, 60})));
    // A border of 4 columns and 0 rows widens the region to start at column 6 and be 108 wide. The
    // code's corners move by the border, to (4, 0) and (103, 59).
    ASSERT_TRUE(OV_ImageProcess::BarcodeImgNormalized(image, quad, {100, 60, 4, 0}, out, nullptr, &corners));
    EXPECT_EQ(GetRowsOf(out), GetRowsOf(OVMatrix(image, {6, 20, 108, 60})));
    EXPECT_EQ(corners[0], OVPoint_<int>(4, 0));
    EXPECT_EQ(corners[2], OVPoint_<int>(103, 59));
}

// A chessboard of 4 x 4 fields between the corners, light around it.
OVMatrix MakeTiltedBoard(const OVQuadPoints& quad, int side) {
    OVMatrix image(side, side, OVMatrix::k8U, 200);
    const OVQuadPoints fields = {OVPoint_<int>(0, 0), {400, 0}, {400, 400}, {0, 400}};
    // Each pixel of the picture is mapped back to the board rather than the other way round, so
    // the tilted board has no gaps.
    const OVRef<OVMatrix> toFields = OVTransform::GetPerspectiveTransform(quad, fields);
    for (int y = 0; y < side; ++y) {
        for (int x = 0; x < side; ++x) {
            OVPoint_<int> p;
            OVTransform::OVPerspectiveTransform({x, y}, p, toFields.get());
            // This test must come before the division: -50 / 100 is 0 in C++, so points just
            // outside would otherwise count as part of the first field.
            const bool inside = p.x >= 0 && p.y >= 0 && p.x < 400 && p.y < 400;
            if (inside && (p.x / 100 + p.y / 100) % 2 == 0) image.ptr(y)[x] = 40;
        }
    }
    return image;
}

TEST(BarcodeImgNormalized, TiltedCodeIsDrawnUprightInsideItsBorder) {
    struct Case {
        const char* name;
        int scale;
    };
    for (const Case& c : std::vector<Case>{{"same size", 1}, {"reduced", 5}}) {
        const int s = c.scale;
        // At scale 5 the quad is five times larger but is still drawn at 100 x 100, so the picture
        // has to be reduced while it is straightened.
        const OVQuadPoints quad = {
            OVPoint_<int>(70 * s, 20 * s), {170 * s, 60 * s}, {130 * s, 165 * s}, {25 * s, 120 * s}};
        const OVMatrix image = MakeTiltedBoard(quad, 200 * s);
        OVMatrix out, sourceToOut;
        OVQuadPoints corners;
        ASSERT_TRUE(OV_ImageProcess::BarcodeImgNormalized(image, quad, {100, 100}, out, &sourceToOut, &corners));
        // The border left unset comes out as 12 pixels on each side: 100 + 2 * 12.
        EXPECT_EQ(out.GetCols(), 124) << c.name;
        EXPECT_EQ(OVTransform::CalOperatePts(quad, &sourceToOut), corners) << c.name;
        for (int field = 0; field < 16; ++field) {
            const int x = field % 4, y = field / 4;
            // Fields are 25 pixels wide in the result. The sample skips the border of 12 and
            // another 12 to reach the middle of a field, where blending along the edges has no
            // effect.
            EXPECT_NEAR(out.ptr(12 + 12 + y * 25)[12 + 12 + x * 25], (x + y) % 2 == 0 ? 40 : 200, 2) << c.name << field;
        }
        EXPECT_EQ(out.ptr(5)[5], 200) << c.name;

        OVMatrix part;
        // The wanted part is given in coordinates of the whole drawing, border included. Drawing
        // only that part must give the same pixels as cutting it out afterwards.
        const OVRect_<int> wanted(30, 50, 70, 20);
        ASSERT_TRUE(OV_ImageProcess::BarcodeImgNormalized(image, quad, {100, 100, -1, -1, wanted}, part));
        EXPECT_EQ(GetRowsOf(part), GetRowsOf(OVMatrix(out, wanted))) << c.name;
    }
}

TEST(BarcodeImgNormalized, RepeatsThePictureBeyondItsBorder) {
    const OVMatrix image(50, 50, OVMatrix::k8U, 180);
    // The quad reaches 5 pixels beyond the picture on each side. If anything but repeated edge
    // pixels were read there, values other than 180 would appear, whether drawn at the same size,
    // reduced or enlarged.
    const OVQuadPoints quad = {OVPoint_<int>(-5, -5), {54, -5}, {54, 54}, {-5, 54}};
    for (int side : {60, 20, 1000}) {
        OVMatrix out;
        ASSERT_TRUE(OV_ImageProcess::BarcodeImgNormalized(image, quad, {side, side}, out)) << side;
        EXPECT_EQ(CountValue(out, 180), out.GetRows() * out.GetCols()) << side;
    }
}

TEST(BarcodeImgNormalized, RefusesWhatItCantDraw) {
    const OVMatrix image(50, 50, OVMatrix::k8U, 180);
    const OVQuadPoints quad = {OVPoint_<int>(5, 5), {44, 5}, {44, 44}, {5, 44}};
    // All four points lie on one diagonal, so they enclose no area and no perspective mapping
    // exists.
    const OVQuadPoints line = {OVPoint_<int>(5, 5), {10, 10}, {20, 20}, {30, 30}};
    OVMatrix out;
    EXPECT_FALSE(OV_ImageProcess::BarcodeImgNormalized(image, line, {40, 40}, out));
    EXPECT_FALSE(OV_ImageProcess::BarcodeImgNormalized(image, quad, {0, 40}, out));
    EXPECT_FALSE(OV_ImageProcess::BarcodeImgNormalized(image, quad, {10000, 10000}, out));
    // Adding this border on both sides overflows an int, so the size has to be checked in a wider
    // type.
    EXPECT_FALSE(OV_ImageProcess::BarcodeImgNormalized(image, quad, {40, 40, INT32_MAX, 0}, out));
    EXPECT_TRUE(out.empty());
}

// Each value is the mean of a column over the given rows, both ends included: (100 + 50) / 2 = 75,
// or 255 - 75 = 180 when bars are to be high. Ranges are cut to the picture, and one that is
// reversed or wholly outside gives no values.
TEST(ImageMeasures, ColumnProjection) {
    const OVMatrix image = MakeGrey({{0, 255, 100}, {0, 255, 50}, {9, 9, 9}});
    struct Case {
        int firstColumn, lastColumn, firstRow, lastRow;
        bool barsHigh;
        std::vector<double> expected;
    };
    for (const Case& c : std::vector<Case>{
             {0, 2, 0, 1, false, {0, 255, 75}},
             {0, 2, 0, 1, true, {255, 0, 180}},
             {-5, 1, 0, 0, false, {0, 255}},
             {2, 99, 2, 99, false, {9}},
             {3, 5, 0, 1, false, {}},
             {0, 2, 2, 1, false, {}},
         }) {
        const auto p = OV_ImageProcess::GetImgGrayProjection(image, c.firstColumn, c.lastColumn, c.firstRow, c.lastRow,
                                                             c.barsHigh);
        EXPECT_EQ(std::vector<double>(p->data(), p->data() + p->size()), c.expected);
    }
}

// Both ramps spread their pixels evenly, so only the span of levels differs: 100 asks for
// equalizing and 200 doesn't. A picture of one level counts as narrow too.
TEST(ImageMeasures, NarrowLevelsNeedEqualizing) {
    const auto ramp = [](int low, int high) {
        OVMatrix image(100, 400, OVMatrix::k8U);
        for (int x = 0; x < 400; ++x) FillRect(image, x, 0, 1, 100, low + (high - low) * x / 399);
        return image;
    };
    EXPECT_TRUE(OV_ImageProcess::IsImgNeedGrayEqualized(ramp(60, 160), 6));
    EXPECT_FALSE(OV_ImageProcess::IsImgNeedGrayEqualized(ramp(20, 220), 6));
    EXPECT_TRUE(OV_ImageProcess::IsImgNeedGrayEqualized(OVMatrix(10, 10, OVMatrix::k8U, 255), 6));
}

// The ratio is the share of 255 among the pixels from one end to the other, both included: 2 of 8
// is 0.25. Mode 1 first skips the 255s at the start: from 2 to 7 it skips two, answers 2 and finds
// none in the remaining four. If nothing is left, or an end lies outside, the answer is -1 and the
// ratio isn't written.
TEST(ImageMeasures, ShareOfInkAlongALine) {
    const OVMatrix image = MakeGrey({{0, 0, 255, 255, 0, 0, 0, 0}});
    struct Case {
        int from, to, mode, answer;
        float ratio;
    };
    constexpr float kUntouched = 7;
    for (const Case& c : std::vector<Case>{{0, 7, 0, 0, 0.25f},
                                           {2, 7, 1, 2, 0},
                                           {0, 3, 1, 0, 0.5f},
                                           {2, 3, 1, -1, kUntouched},
                                           {0, 8, 0, -1, kUntouched},
                                           {-1, 3, 0, -1, kUntouched}}) {
        float ratio = kUntouched;
        EXPECT_EQ(OV_ImageProcess::LineWRatio(image, OV_LineSegment({c.from, 0}, {c.to, 0}), ratio, c.mode), c.answer);
        EXPECT_EQ(ratio, c.ratio) << c.from << " " << c.to;
    }
}

TEST(ImageMeasures, ContourRangeIsClearedWithItsBorder) {
    OVMatrix image(6, 6, OVMatrix::k8U, 255);
    OV_ImageProcess::ClearContourRange(image, std::vector<OVPoint_<int>>{{1, 1}, {1, 3}, {4, 3}, {4, 1}});
    // Columns 1 to 4 and rows 1 to 3 are 4 * 3 = 12 pixels, so the outline belongs to the range.
    EXPECT_EQ(CountValue(image, 0), 12);
    EXPECT_EQ(image.ptr(3)[4], 0);
    // Points outside the picture are allowed; the range is cut to it and all 36 pixels are
    // cleared.
    OV_ImageProcess::ClearContourRange(image, std::vector<OVPoint_<int>>{{-9, -9}, {-9, 90}, {90, 90}, {90, -9}});
    EXPECT_EQ(CountValue(image, 0), 36);
}

TEST(Texture, WeaveIsFoundAndDenseSymbolIsNot) {
    // Pixels beyond the area stay 0, as the matrix starts cleared. An area of 400 in a side of 512
    // covers about 61% of the picture, which is not enough to be reported.
    const auto chequered = [](int side, int cell, int area) {
        OVMatrix image(side, side, OVMatrix::k8U);
        for (int y = 0; y < area; ++y) {
            for (int x = 0; x < area; ++x) image.ptr(y)[x] = (x / cell + y / cell) % 2 ? 255 : 0;
        }
        return image;
    };
    float run = -1;
    EXPECT_TRUE(OV_ImageProcess::DetectTexture(chequered(512, 2, 512), run));
    EXPECT_NEAR(run, 2, 0.1);
    EXPECT_FALSE(OV_ImageProcess::DetectTexture(chequered(512, 4, 512), run)) << "modules of a readable code";
    EXPECT_FALSE(OV_ImageProcess::DetectTexture(chequered(512, 2, 400), run)) << "most of the picture is free of it";
    EXPECT_FALSE(OV_ImageProcess::DetectTexture(chequered(255, 2, 255), run)) << "small picture";

    OVRef<OVMatrix> weave = MakeOVRefOfObject<OVMatrix>(chequered(512, 2, 512));
    const OVRef<OVMatrix> smooth = OV_ImageProcess::RemoveTexture(weave, 2);
    // Smoothing over the weave must bring 0 and 255 close to their mean of 127. The source has to
    // stay untouched, so its pixel is still one of the two extremes.
    EXPECT_NEAR(smooth->ptr(100)[100], 127, 25);
    EXPECT_EQ(weave->ptr(100)[100] % 255, 0);
}

}  // namespace
}  // namespace orvane
