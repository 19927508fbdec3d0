/*
 * Pins down the results of the morphology, blur, grey conversion and level spreading on pictures
 * small enough to check by hand. The morphology tests also hold the row loops for low columns
 * against OpenCV's own results, by comparing a picture with its transposed twin. Expected pixels
 * are exact, so a change of rounding or of border handling shows up here.
 */
#include "platform/imaging/ov_blur.h"

#include <gtest/gtest.h>

#include <random>

#include "platform/imaging/ov_color.h"
#include "platform/imaging/ov_histogram.h"
#include "testing/small_image.h"

namespace orvane {
namespace {
using testing::FillRect;
using testing::GetRowsOf;
using testing::MakeGrey;
using testing::Rows;

TEST(Morphology, OpenAndCloseKeepASquareInPlace) {
    OVMatrix image(20, 20, OVMatrix::k8U);
    FillRect(image, 4, 3, 8, 7, 255);
    for (int operation : {OVMORPH_OPEN, OVMORPH_CLOSE}) {
        // Even sizes would reveal a shift by one pixel between the two passes. The 1 by 4 kernel
        // takes the route for low columns, and 0 by 0 is raised to a single pixel, which leaves
        // the picture as it is.
        for (const auto& [width, height] : {std::pair{2, 2}, {4, 4}, {1, 4}, {3, 3}, {0, 0}}) {
            const OVRef<OVMatrix> out = OVBlur::Morphology(image, operation, OVMORPH_RECT, width, height);
            EXPECT_EQ(GetRowsOf(*out), GetRowsOf(image)) << operation << width << height;
        }
    }
}

TEST(Morphology, DilationGrowsInkAndErosionShrinksIt) {
    OVMatrix dot(5, 5, OVMatrix::k8U), full(5, 5, OVMatrix::k8U, 255);
    dot.ptr(2)[2] = 255;
    EXPECT_EQ(testing::CountValue(*OVBlur::Morphology(dot, OVMORPH_DILATE, OVMORPH_RECT, 3, 1), 255), 3);
    EXPECT_EQ(testing::CountValue(*OVBlur::Morphology(dot, OVMORPH_ERODE, OVMORPH_RECT, 3, 1), 255), 0);
    // What lies outside the picture neither eats nor adds ink.
    EXPECT_EQ(testing::CountValue(*OVBlur::Morphology(full, OVMORPH_ERODE, OVMORPH_RECT, 3, 3), 255), 25);
}

// Needs at least one row, and rows of equal length, as the first one sets the number of columns.
Rows Transposed(const Rows& rows) {
    Rows columns(rows.front().size(), std::vector<int>(rows.size()));
    for (size_t y = 0; y < rows.size(); ++y) {
        for (size_t x = 0; x < rows[y].size(); ++x) columns[x][y] = rows[y][x];
    }
    return columns;
}

TEST(Morphology, ColumnsAreTreatedAsRowsAre) {
    std::mt19937 random(6);
    Rows picture(7, std::vector<int>(40));
    for (std::vector<int>& row : picture) {
        for (int& pixel : row) pixel = random() % 256;
    }
    const OVMatrix lying = MakeGrey(picture), upright = MakeGrey(Transposed(picture));
    for (int operation : {OVMORPH_ERODE, OVMORPH_DILATE, OVMORPH_OPEN, OVMORPH_CLOSE}) {
        // Lying kernels longer than 1 go through OpenCV, while upright ones of 2 to 9 rows go
        // through the loops in OVBlur. Lengths from 10 on cross the limit, so both sides of it are
        // covered.
        for (int length = 1; length < 14; ++length) {
            const OVRef<OVMatrix> ofRows = OVBlur::Morphology(lying, operation, OVMORPH_RECT, length, 1);
            const OVRef<OVMatrix> ofColumns = OVBlur::Morphology(upright, operation, OVMORPH_RECT, 1, length);
            EXPECT_EQ(GetRowsOf(*ofColumns), Transposed(GetRowsOf(*ofRows))) << operation << " " << length;
        }
    }
}

TEST(Filters, SmoothAndSharpenAnEdge) {
    const OVMatrix edge = MakeGrey({{50, 50, 50, 200, 200, 200}});
    // The kernel of 3 weighs 1/4, 1/2, 1/4: (50 + 2 * 50 + 200) / 4 = 87.5 gives 88, and (50 + 2 *
    // 200 + 200) / 4 = 162.5 gives 163.
    EXPECT_EQ(GetRowsOf(*OVBlur::blur(edge, 3, 3)), (Rows{{50, 50, 88, 163, 200, 200}}));
    EXPECT_EQ(GetRowsOf(*OVBlur::Sharpen(edge, 3, 3)), (Rows{{50, 50, 0, 250, 200, 200}}));
    EXPECT_EQ(GetRowsOf(*OVBlur::Sharpen(edge, 2, 0)), (Rows{{50, 50, 0, 250, 200, 200}}));
}

TEST(Colours, GreyLevelsOfTheChannels) {
    OVRef<OVMatrix> colours = MakeOVRefOfObject<OVMatrix>(1, 3, OVMatrix::k8UC3);
    // Pixel n has nothing but channel n at 255, so the three pixels are pure blue, green and red.
    // Their weights 0.114, 0.587 and 0.299 give 29, 150 and 76.
    for (int channel = 0; channel < 3; ++channel) colours->ptr(0)[3 * channel + channel] = 255;
    const OVRef<OVMatrix> grey = OVColor::Gray(colours);
    EXPECT_EQ(GetRowsOf(*grey), (Rows{{29, 150, 76}}));
    // Compares the references: a picture that is grey already comes back as the same object.
    EXPECT_EQ(OVColor::Gray(grey), grey);
    OVMatrix coloured;
    ASSERT_TRUE(OVColor::ConvertColor(MakeGrey({{9}}), coloured, OVColor::kGreyToColour));
    EXPECT_EQ(GetRowsOf(coloured), (Rows{{9, 9, 9}}));
}

TEST(Histogram, LevelsAreSpreadOverTheRange) {
    const OVMatrix grey = MakeGrey({{100, 100, 150, 200}});
    OVMatrix out;
    ASSERT_TRUE(OVHistogram::EqualizeHist(grey, out, 0, 255));
    EXPECT_EQ(GetRowsOf(out), (Rows{{0, 0, 128, 255}}));
    ASSERT_TRUE(OVHistogram::EqualizeHist(grey, out, 10, 245));
    // Half of the pixels above the darkest level lie at or below 150, so it gets 10 + 0.5 * 235 =
    // 127.5, rounded up to 128.
    EXPECT_EQ(GetRowsOf(out), (Rows{{10, 10, 128, 245}}));
    OVMatrix flat(2, 2, OVMatrix::k8U, 77);
    // A single level leaves nothing to spread and must survive, here with the same matrix as input
    // and output.
    ASSERT_TRUE(OVHistogram::EqualizeHist(flat, flat, 0, 255));
    EXPECT_EQ(testing::CountValue(flat, 77), 4);
}

}  // namespace
}  // namespace orvane
