/*
 * Draws EAN/UPC symbols with known digits and checks what ReadGoodsRow, ViewGoodsCode and
 * FindGoodsCodeAround make of them. The first test takes edges straight from a row of modules; the
 * others render a picture, derive a quad from its true corners and compare text or corners with
 * the print. Corners run clockwise from the print's own top left one, however the picture is
 * turned, so a result that starts at another corner fails where corners are compared. The pictures
 * of a test draw from one seeded generator in turn, so adding or reordering cases can change the
 * noise of those behind them.
 */
#include "oned/goods_code_view.h"

#include <gtest/gtest.h>

#include <cmath>
#include <opencv2/imgproc.hpp>

#include "oned/goods_row.h"
#include "platform/imaging/ov_transform.h"
#include "settings/barcode_format.h"
#include "testing/picture_matrix.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

// Without a descent the guard bars end level with the others, which makes the symbol's outline the
// plain rectangle that corners are compared with.
const std::vector<std::string> kFlat{"--guarddescent=0"};

// The data goes to the symbol's drawing without a check digit, while the text that has to be read
// ends with it.
struct Code {
    uint64_t format;
    const char *symbology, *data, *text;
};
// Example: the digits of 590123412345, weighted 1, 3, 1, 3 and so on, add up to 83, so 7 completes
// them to 90 and the text is 5901234123457.
constexpr Code kCodes[] = {
    {BF_EAN_13, "13", "590123412345", "5901234123457"},
    {BF_EAN_13, "13", "978030640615", "9780306406157"},
    {BF_EAN_8, "13", "9638507", "96385074"},
    {BF_UPC_A, "34", "72527270270", "725272702703"},
    {BF_UPC_E, "37", "0123456", "01234565"},
    {BF_UPC_E, "37", "1123456", "11234562"},
};

// Edges of a printed row, pixels wide modules, with bars wider than their modules by as much.
std::vector<float> FindEdges(const cv::Mat& row, float growth) {
    // The first edge of a bar moves left by half the growth and its last one right: with 0.3 a bar
    // over column 3 runs from 2.85 to 4.15, and a space between two bars loses 0.3.
    std::vector<float> edges;
    // The step beyond the last column counts as light and so closes a bar that touches the right
    // border. The column before the first counts as light too, which opens a bar at 0.
    for (int x = 0; x <= row.cols; ++x) {
        const bool isBar = x < row.cols && row.at<uint8_t>(x)<128, wasBar = x> 0 && row.at<uint8_t>(x - 1) < 128;
        if (isBar != wasBar) edges.push_back(static_cast<float>(x) + (isBar ? -growth : growth) / 2);
    }
    return edges;
}

// Codes and add-ons are read from exact edges, first with bars grown or shrunk, then with a single
// wrong module, which has to empty the text it belongs to.
TEST(GoodsRow, SaysWhatThePrinterWasToldOrNothing) {
    for (const Code& code : kCodes) {
        for (const std::string addOn : {"", "07", "52495"}) {
            const std::string data = code.data + (addOn.empty() ? "" : "+" + addOn);
            const cv::Mat modules = testing::DrawSymbol({code.symbology, data, kFlat}).modules;
            // So near the bottom the row crosses the add-on as well, whose bars are shorter than
            // those of the code.
            const cv::Mat row = modules.row(modules.rows - 5);
            // A digit keeps its whole width when bars grow, because its first and last edge move
            // alike. Its inner edges and the guard elements are off by 0.3 modules, less than the
            // 0.45 and 0.6 that the row reader tolerates.
            for (float growth : {-0.3f, 0.0f, 0.3f}) {
                const GoodsRow read = ReadGoodsRow(code.format, FindEdges(row, growth));
                EXPECT_EQ(read.text, code.text) << data << " " << growth;
                EXPECT_EQ(read.addOn, addOn) << data << " " << growth;
            }
            cv::Mat scratched = row.clone();  // through a digit of the code, then through one of the add-on
            // Three guard modules and the seven of the first digit come before, so column 12 lies
            // in the second digit, which covers columns 10 to 16 in each of these formats.
            scratched.at<uint8_t>(12) = static_cast<uint8_t>(255 - scratched.at<uint8_t>(12));
            EXPECT_EQ(ReadGoodsRow(code.format, FindEdges(scratched, 0)).text, "") << data;
            // Without an add-on the third column from the end belongs to the code's own end guard,
            // so there is no add-on digit to scratch.
            if (addOn.empty()) continue;
            scratched = row.clone();
            uint8_t& last = scratched.at<uint8_t>(row.cols - 3);
            last = static_cast<uint8_t>(255 - last);
            EXPECT_EQ(ReadGoodsRow(code.format, FindEdges(scratched, 0)).addOn, "") << data;
        }
    }
}

// The located place: the printed code's own corners, each moved by some modules.
OV_Quad MakeQuad(const testing::SymbolPicture& picture, double lengthShare, double shiftModules) {
    const auto& c = picture.corners;
    const cv::Point2f along = (c[1] - c[0]) * lengthShare;
    const cv::Point2f shift(static_cast<float>(shiftModules * picture.modulePixels), 0);
    OVQuadPoints points;
    // Top left and bottom right move towards each other along the picture's x axis, whatever the
    // code's angle, which leaves the place slightly askew. The bottom edge reuses the vector of
    // the top one, so this holds for prints that are turned but not seen in perspective.
    const cv::Point2f places[] = {c[0] + shift, c[0] + along, c[3] + along - shift, c[3]};
    for (int i = 0; i < 4; ++i) points[i] = {cvRound(places[i].x), cvRound(places[i].y)};
    return OV_Quad(points);
}

struct Sight {
    const char* name;
    const char* addOn;
    testing::Look look;
    double lengthShare;  // of code and add-on that the located place covers
    // Whether a spot of ink covers a part of the add-on, which spoils the rows that run through
    // it.
    bool isBlotted = false;
};

testing::Look MakeLook(double modulePixels, double degrees, double blur, double noise) {
    testing::Look look;
    look.modulePixels = modulePixels;
    look.degrees = degrees;
    look.blurModules = blur;
    look.noiseSigma = noise;
    return look;
}

// Where the place ends with the code, the add-on has to be found beyond the quad's end; where it
// covers both, the two still have to be told apart.
TEST(GoodsCodeView, ReadsTheAddOnBesideThePlaceOfItsCode) {
    // In modules: the code, then 7 of gap with 20 for two digits or 47 for five, so 95 + 7 + 20 =
    // 122 and 95 + 7 + 47 = 149. The share 95 / 122 therefore ends the place at the code's last
    // bar.
    constexpr double kCode = 95, kWithTwo = 122, kWithFive = 149;
    std::mt19937 random(testing::TestSeed(1));
    for (const Sight& sight : std::vector<Sight>{
             {"turned", "57", MakeLook(3, 35, 0, 0), kCode / kWithTwo},
             {"place holds the add-on", "82", MakeLook(3, 200, 0.2, 6), 1},
             {"blurred", "07", MakeLook(4, 120, 0.6, 6), kCode / kWithTwo},
             {"small", "52495", MakeLook(1.7, 80, 0, 3), kCode / kWithFive},
             {"blotted", "52495", MakeLook(4, 300, 0.2, 6), 1, true},
         }) {
        testing::DrawnSymbol symbol = testing::DrawSymbol({"13", std::string("590123412345+") + sight.addOn, kFlat});
        // The spot covers columns 119 to 131 and rows 24 to 36. The add-on begins at column 102,
        // so the code stays whole and the rows above and below the spot have to give the add-on.
        if (sight.isBlotted) cv::circle(symbol.modules, {125, 30}, 6, 0, cv::FILLED);
        const testing::SymbolPicture picture = testing::MakePicture(symbol, sight.look, random);
        const auto view = ViewGoodsCode(*testing::ToMatrix(picture.image), *OVTransform::GetIdentityMatrix(),
                                        MakeQuad(picture, sight.lengthShare, 1), BF_EAN_13);
        ASSERT_TRUE(view) << sight.name;
        EXPECT_EQ(view->text, "5901234123457") << sight.name;
        EXPECT_EQ(view->addOnText, sight.addOn) << sight.name;
        // The add-on's bottom right corner is the far end of the whole print, so a wrong length or
        // a wrong turn shows here.
        const double end = cv::norm(picture.corners[2] - cv::Point2f(static_cast<float>(view->addOnCorners[2].x),
                                                                     static_cast<float>(view->addOnCorners[2].y)));
        EXPECT_LE(end, 2 * picture.modulePixels) << sight.name;
    }
}

testing::Corners ToCorners(const OVQuadPoints& points) {
    testing::Corners corners;
    for (int i = 0; i < 4; ++i) {
        corners[i] = {static_cast<float>(points[i].x), static_cast<float>(points[i].y)};
    }
    return corners;
}

// The quad may cover a part of the height only, yet the corners have to reach the ends of the
// bars.
TEST(GoodsCodeView, CornersAreThoseOfTheBars) {
    struct Place {
        const char* name;
        double modulePixels, degrees;
        double firstRow, lastRow;  // that the located place covers, as shares of the height
    };
    std::mt19937 random(testing::TestSeed(1));
    for (const Place& place : std::vector<Place>{{"small", 1.5, 23, 0, 1},
                                                 {"small, along the pixels", 1.7, 90, 0, 1},
                                                 {"upper rows", 3, 140, 0, 0.3},
                                                 {"lower rows", 6, 310, 0.6, 0.9}}) {
        const testing::SymbolPicture picture =
            testing::MakePicture(testing::DrawSymbol({"13", "590123412345+52495", kFlat}),
                                 MakeLook(place.modulePixels, place.degrees, 0.2, 3), random);
        const testing::Corners& c = picture.corners;
        const cv::Point2f down = c[3] - c[0];
        OVQuadPoints quad;
        for (int i = 0; i < 4; ++i) {
            // The first two corners lie on the first row and the other two on the last, in the
            // order 0, 1, 1, 0 of the print's ends, so the quad runs clockwise. With 0.6 and 0.9
            // it is a strip in the lower part of the bars.
            const cv::Point2f corner = (i < 2 ? c[i] : c[3 - i]) + down * (i < 2 ? place.firstRow : place.lastRow);
            quad[i] = {cvRound(corner.x), cvRound(corner.y)};
        }
        const auto view = ViewGoodsCode(*testing::ToMatrix(picture.image), *OVTransform::GetIdentityMatrix(),
                                        OV_Quad(quad), BF_EAN_13);
        ASSERT_TRUE(view) << place.name;
        // The left corners come from the code and the right ones from the add-on; together they
        // have to give the outline of the whole print.
        const testing::Corners whole =
            ToCorners({view->corners[0], view->addOnCorners[1], view->addOnCorners[2], view->corners[3]});
        constexpr double kRounding = 1.5;  // pixels, with half a pixel between a pixel's middle and its border
        // At 1.5 pixels a module this allows 1.65 pixels, at 6 it allows 2.1: the rounding weighs
        // more than the size of the code.
        EXPECT_LE(testing::LargestCornerDistance(c, whole), kRounding + 0.1 * place.modulePixels) << place.name;
    }
}

// FindGoodsCodeAround gives a place without any text, and ViewGoodsCode then has to read code and
// add-on from that place. This is the order in which the two work together.
TEST(GoodsCodeView, ACodeIsFoundFromAnyPartOfIt) {
    struct Place {
        const char* name;
        double first, last;  // of the length of code and add-on; the first is larger when it is turned around
    };
    std::mt19937 random(testing::TestSeed(1));
    const testing::SymbolPicture picture =
        testing::MakePicture(testing::DrawSymbol({"13", "590123412345+12", kFlat}), MakeLook(2.5, 64, 0.3, 4), random);
    const OVRef<OVMatrix> page = testing::ToMatrix(picture.image);
    const OVRef<OVMatrix> toRegion = OVTransform::GetIdentityMatrix();
    for (const Place& place :
         std::vector<Place>{{"start", 0, 0.4}, {"middle", 0.2, 0.6}, {"end, turned around", 1, 0.6}}) {
        // A point on the top edge with corners 0 and 1, or on the bottom edge with 3 and 2, at a
        // share of the length.
        const auto cornerAt = [&](int left, int right, double share) {
            const testing::Corners& c = picture.corners;
            const cv::Point2f corner = c[left] + (c[right] - c[left]) * share;
            return OVPoint_<int>(cvRound(corner.x), cvRound(corner.y));
        };
        OV_Quad quad(cornerAt(0, 1, place.first), cornerAt(0, 1, place.last), cornerAt(3, 2, place.last),
                     cornerAt(3, 2, place.first));
        // With the shares swapped the four points run anticlockwise, like a mirror image.
        // Reversing them gives a clockwise quad again that begins at the print's bottom right,
        // which is a place turned by 180 degrees.
        if (place.first > place.last)
            quad = OV_Quad(quad.GetVertices()[3], quad.GetVertices()[2], quad.GetVertices()[1], quad.GetVertices()[0]);
        // The shorter formats are wanted as well, so that a part of the EAN-13 code could pass for
        // one of them; the format is checked below.
        const auto found = FindGoodsCodeAround(*page, *toRegion, quad, BF_EAN_13 | BF_EAN_8 | BF_UPC_E);
        ASSERT_TRUE(found) << place.name;
        const auto view = ViewGoodsCode(*page, *toRegion, *found, BF_EAN_13 | BF_EAN_8 | BF_UPC_E);
        ASSERT_TRUE(view) << place.name;
        EXPECT_EQ(view->text + "-" + view->addOnText, "5901234123457-12") << place.name;
        EXPECT_EQ(view->format, BF_EAN_13) << place.name;
    }
}

// The bars run out of the picture at the top and the bottom, so there are no bar ends to find and
// the corners have to stop at the border.
TEST(GoodsCodeView, CornersStayInAPictureThatCutsTheCodeOff) {
    std::mt19937 random(testing::TestSeed(1));
    const testing::SymbolPicture picture =
        testing::MakePicture(testing::DrawSymbol({"13", "590123412345", kFlat}), MakeLook(3, 0, 0.2, 3), random);
    const float left = picture.corners[0].x, right = picture.corners[1].x;
    // The cut lies 30 pixels inside the bars at both ends. The code isn't turned, so the x of its
    // left and right end is the same in each row that remains.
    const int top = cvRound(picture.corners[0].y) + 30, bottom = cvRound(picture.corners[3].y) - 30;
    const cv::Mat cut = picture.image.rowRange(top, bottom).clone();
    const auto height = static_cast<float>(cut.rows);
    // The true corners lie on the picture's borders, 0 and its height, while the quad below names
    // pixels and therefore ends at the last row, one less.
    const testing::Corners truth{{{left, 0}, {right, 0}, {right, height}, {left, height}}};
    const auto view = ViewGoodsCode(
        *testing::ToMatrix(cut), *OVTransform::GetIdentityMatrix(),
        OV_Quad({cvRound(left), 0}, {cvRound(right), 0}, {cvRound(right), cut.rows - 1}, {cvRound(left), cut.rows - 1}),
        BF_EAN_13);
    ASSERT_TRUE(view);
    EXPECT_LE(testing::LargestCornerDistance(truth, ToCorners(view->corners)), 2);
}

struct Neighbours {
    const char* name;
    double quadShare;           // of both codes together, from the left
    int scratchedRows[2] = {};  // of the left code from the top, of the right one from the bottom
};

// A scratched row of one code may show the whole other one.
TEST(GoodsCodeView, EqualCodesSideBySideKeepTheirPlaces) {
    // In modules: the white between the two codes, and how far from the outer ends the scratches
    // lie.
    constexpr int kGap = 14, kScratch = 30;
    const cv::Mat code = testing::DrawSymbol({"13", "590123412345", kFlat}).modules;
    // With 95 modules a code, both take 2 * 95 + 14 = 204, so the place of the left one is a share
    // of about 0.47.
    const int width = code.cols, both = 2 * width + kGap;
    std::mt19937 random(testing::TestSeed(1));
    for (const Neighbours& c : std::vector<Neighbours>{{"place of the left one", double(width) / both, {24, 0}},
                                                       {"place of both", 1, {22, 22}}}) {
        cv::Mat page(code.rows, both, CV_8U, cv::Scalar(255));
        code.copyTo(page.colRange(0, width));
        code.copyTo(page.colRange(width + kGap, both));
        // Top rows of the left code and bottom rows of the right one get a black stroke. With 22
        // and 22 the top rows show only the right code whole and the bottom rows only the left
        // one, and corners mixed from both would belong to neither.
        page(cv::Rect(kScratch, 0, 3, c.scratchedRows[0])) = 0;
        page(cv::Rect(both - kScratch, code.rows - c.scratchedRows[1], 3, c.scratchedRows[1])) = 0;
        const testing::SymbolPicture picture = testing::MakePicture({page, ""}, MakeLook(3, 5, 0, 3), random);
        const auto view = ViewGoodsCode(*testing::ToMatrix(picture.image), *OVTransform::GetIdentityMatrix(),
                                        MakeQuad(picture, c.quadShare, 0), BF_EAN_13);
        ASSERT_TRUE(view) << c.name;
        double nearest = 1e9;
        for (int first : {0, width + kGap}) {
            // A place on the left code accepts only that one's corners. A place on both accepts
            // either code, as the two hold the same text.
            if (first > 0 && c.quadShare < 1) continue;
            testing::Corners truth;
            for (int i = 0; i < 4; ++i) {
                // The right code spans 109 / 204 to 1 of the picture's length, the left one 0 to
                // 95 / 204.
                const float share = static_cast<float>(first + (i == 1 || i == 2 ? width : 0)) / both;
                const int left = i < 2 ? 0 : 3, right = i < 2 ? 1 : 2;
                truth[i] = picture.corners[left] + (picture.corners[right] - picture.corners[left]) * share;
            }
            nearest = std::min(nearest, testing::LargestCornerDistance(truth, ToCorners(view->corners)));
        }
        EXPECT_LE(nearest, 2 * picture.modulePixels) << c.name;
    }
}

struct Light {
    const char* name;
    double shade;  // of what is left behind a hard shadow's edge
    bool isInverted;
};

// No add-on is printed here, so an edge of the light that is taken for one fails the test.
TEST(GoodsCodeView, ReadsCodesInAnyLightAndInventsNoAddOn) {
    std::mt19937 random(testing::TestSeed(1));
    for (const Light& light :
         std::vector<Light>{{"even", 1, false}, {"half shadow", 0.45, false}, {"inverted", 1, true}}) {
        testing::SymbolPicture picture =
            testing::MakePicture(testing::DrawSymbol({"37", "0816625", kFlat}), MakeLook(5, 278, 0.4, 0), random);
        // At 278 degrees the code stands nearly upright, so the border between the halves crosses
        // its bars' sequence and not just some of its rows. The header shares its pixels with the
        // picture, and the conversion to the same type writes into them.
        cv::Mat half = picture.image.rowRange(0, picture.image.rows / 2);
        half.convertTo(half, -1, light.shade);
        if (light.isInverted) cv::bitwise_not(picture.image, picture.image);
        const auto view = ViewGoodsCode(*testing::ToMatrix(picture.image), *OVTransform::GetIdentityMatrix(),
                                        MakeQuad(picture, 1, 0), BF_UPC_E);
        ASSERT_TRUE(view) << light.name;
        EXPECT_EQ(view->text, "08166258") << light.name;
        EXPECT_EQ(view->addOnText, "") << light.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
