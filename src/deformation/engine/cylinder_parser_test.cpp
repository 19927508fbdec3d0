/*
 * Bends drawn Data Matrix symbols around a can, unrolls them and compares the colour of every
 * module with the original. The helpers bend pixels and corners by the same formula, so the zone
 * handed to the parser fits the bent code. Further tests run one parser twice and feed it input
 * that can't be unrolled, where the zone must keep its corners. Where a run has to succeed, the
 * seed is fixed, so the result is repeatable.
 */
#include "deformation/engine/cylinder_parser.h"

#include <gtest/gtest.h>

#include <cmath>
#include <opencv2/imgproc.hpp>

#include "testing/picture_matrix.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

// The picture around an upright can that is seen from a little above.
SymbolPicture WrapAroundCan(const SymbolPicture& flat, double radius, double drop) {
    SymbolPicture can = flat;
    const double centre = flat.image.cols / 2.0;
    cv::Mat places(flat.image.size(), CV_32FC2);
    // remap asks for each target pixel where its colour comes from, so this is the way back: asin
    // undoes the sine of the projection, and the drop is taken off. Beyond the can's outline the
    // clamp holds the place at a quarter turn.
    for (int y = 0; y < places.rows; ++y) {
        for (int x = 0; x < places.cols; ++x) {
            const double across = std::clamp((x - centre) / radius, -1.0, 1.0);
            places.at<cv::Point2f>(y, x) = {float(centre + radius * std::asin(across)),
                                            float(y - drop * std::sqrt(1 - across * across))};
        }
    }
    can.image.release();  // else both would share their pixels
    cv::remap(flat.image, can.image, places, {}, cv::INTER_LINEAR, cv::BORDER_REPLICATE);
    for (cv::Point2f& corner : can.corners) {
        // The way forward, the inverse of the places above. With radius 240 and drop 30, a corner
        // 120 pixels right of the centre has the angle 0.5 and lands about 115 right of it and 26
        // further down.
        const double angle = (corner.x - centre) / radius;
        corner = {float(centre + radius * std::sin(angle)), float(corner.y + drop * std::cos(angle))};
    }
    return can;
}

OVRef<LVX_CodeArea> ZoneOf(const SymbolPicture& picture) {
    const auto area = MakeOVRefOfObject<LVX_CodeArea>(picture.image.cols, picture.image.rows);
    OVQuadPoints corners;
    for (size_t i = 0; i < 4; ++i) corners[i] = {int(picture.corners[i].x), int(picture.corners[i].y)};
    area->SetVertices(corners);
    area->formats.AddFormats(BFG_DATAMATRIX);
    area->moduleSize = float(picture.modulePixels);
    return area;
}

SymbolPicture Transposed(SymbolPicture picture) {
    // A matrix of its own, so the caller's picture, which shares its pixels with the parameter,
    // stays as it is.
    picture.image = cv::Mat(picture.image.t());
    for (cv::Point2f& corner : picture.corners) std::swap(corner.x, corner.y);
    // Swapping x and y reverses the way round, so the second and the fourth corner change places
    // to restore top left, top right, bottom right, bottom left. Transposing twice gives the first
    // picture back.
    std::swap(picture.corners[1], picture.corners[3]);
    return picture;
}

// The share of modules whose middles have the wrong colour.
double ShareWrong(const cv::Mat& modules, const OVMatrix& upright, const OVQuadPoints& corners) {
    int wrong = 0;
    for (int row = 0; row < modules.rows; ++row) {
        for (int column = 0; column < modules.cols; ++column) {
            // The middles are laid bilinearly between the four corners: in 20 columns the first
            // one has u = 0.025.
            const double u = (column + 0.5) / modules.cols, v = (row + 0.5) / modules.rows;
            const auto at = [&](int axis) {
                return int((1 - v) * ((1 - u) * corners[0][axis] + u * corners[1][axis]) +
                           v * ((1 - u) * corners[3][axis] + u * corners[2][axis]));
            };
            // A middle outside the image counts as wrong, and this is tested first so that no
            // pixel is read there.
            wrong += !upright.isValidPoint({at(0), at(1)}) ||
                     (upright.ptr(at(1))[at(0)] < 128) != (modules.at<uint8_t>(row, column) < 128);
        }
    }
    return wrong / double(modules.total());
}

TEST(CylinderParser, ACodeAroundACanIsUnrolled) {
    std::mt19937 random(1);
    Look look;
    look.modulePixels = 10;
    const DrawnSymbol symbol = DrawSymbol({"71", "AROUND THE CAN 0123456789", {"--vers=9"}});
    // Bending between two transpositions curves the left and right sides without mirroring the
    // symbol, so both pictures compare with the same modules.
    const SymbolPicture flat = MakePicture(symbol, look, random), upright = WrapAroundCan(flat, 240, 30),
                        lying = Transposed(WrapAroundCan(Transposed(flat), 240, 30));
    for (const auto& [picture, sides] : {std::pair(&upright, CylinderDeformationParser::kTopAndBottom),
                                         std::pair(&lying, CylinderDeformationParser::kLeftAndRight)}) {
        const OVRef<OVMatrix> grey = ToMatrix(picture->image);
        // The curve fit draws at random, so the limit has to hold for each of several seeds.
        for (uint32_t seed : {0, 1, 7919, 1766579000}) {
            const std::string name = std::to_string(sides) + " with seed " + std::to_string(seed);
            // A fresh zone each time, as a successful run moves it into the output image.
            const OVRef<LVX_CodeArea> area = ZoneOf(*picture);
            CylinderDeformationParser parser(grey.get(), area.get(), nullptr, nullptr, 1, sides);
            ASSERT_TRUE(parser.Run(seed)) << name;
            EXPECT_EQ(parser.GetOutputImage()->GetCols(), parser.GetOutputImage()->GetRows()) << name;
            EXPECT_LE(ShareWrong(symbol.modules, *parser.GetOutputImage(), area->GetVertices()), 0.05) << name;
        }
    }
}

// The first run leaves the zone in its own, square image, which is higher than the first one.
TEST(CylinderParser, ASecondRunStaysInsideTheImage) {
    std::mt19937 random(1);
    const SymbolPicture flat = MakePicture(DrawSymbol({"71", "AROUND", {"--vers=30"}}), {.modulePixels = 10}, random);
    const OVRef<OVMatrix> grey = ToMatrix(flat.image);
    const OVRef<LVX_CodeArea> area = ZoneOf(flat);
    CylinderDeformationParser parser(grey.get(), area.get(), nullptr, nullptr, 1, CylinderDeformationParser::kAllSides);
    ASSERT_TRUE(parser.Run(1));
    // Makes sure the case is real: the bottom of the new zone must lie below the last row of the
    // first image.
    ASSERT_GE(area->GetVertices()[2].y, grey->GetRows());
    // This run starts from the corners that the first one left in the parser, while the image is
    // still the first one.
    EXPECT_FALSE(parser.Run(1));
}

// Without an image, or with modules of 3.8 pixels, the constructor gives up. The blank picture has
// a usable size and module, but no edges to fit. The thin one has 4 rows, so clamping puts all
// four corners on row 3.
TEST(CylinderParser, WhatCannotBeUnrolledStaysAsItWas) {
    const OVMatrix blank(300, 300, OVMatrix::k8U, 200), thin(4, 300, OVMatrix::k8U, 200);
    const struct {
        const char* name;
        const OVMatrix* image;
        float moduleSize;
    } cases[] = {
        {"no image", nullptr, 8}, {"small modules", &blank, 3.8f}, {"no code", &blank, 8}, {"thin image", &thin, 8}};
    for (const auto& [name, image, moduleSize] : cases) {
        LVX_CodeArea area(300, 300);
        const OVQuadPoints corners = {{{50, 50}, {290, 50}, {290, 290}, {50, 290}}};
        area.SetVertices(corners);
        area.moduleSize = moduleSize;
        OVRef<CylinderDeformationParser> parser;
        CreateCylinderDeformationParser(&parser, image, &area, nullptr, nullptr, 1, 0);
        // Seeded by the clock, so these cases must fail whatever the draw.
        EXPECT_FALSE(RunCylinderDeformationParser(parser)) << name;
        OVRef<OVMatrix> upright;
        GetCylinderDeformationResult(parser, &upright);
        EXPECT_FALSE(upright) << name;
        EXPECT_EQ(area.GetVertices(), corners) << name;
    }
}

}  // namespace
}  // namespace orvane::lvx
