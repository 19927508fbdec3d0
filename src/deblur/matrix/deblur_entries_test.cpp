/*
 * Draws symbols with known text, blurs them and checks that the deblurring entries read the text
 * back. A Blurred row describes one symbol and its damage, BlurredZone turns it into a grey image
 * with a bounding rectangle, and the tests pass both to an entry and compare through TextOf. Bend
 * additionally shifts the rows of such a zone sideways. The last test goes the other way: it
 * offers plain grey and unusable rectangles and expects empty results. Hints and contour image are
 * null throughout.
 */
#include "deblur/matrix/deblur_entries.h"

#include <gtest/gtest.h>

#include <cmath>

#include "testing/picture_matrix.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

using testing::Corners;
using testing::Look;

struct Blurred {
    const char* name;
    testing::SymbolRequest symbol;
    double modulePixels, blurModules;
    double degrees = 0, marginModules = 4;
};

// The zone as localization hands it over: the symbol's bounding box in a grey image of its own.
struct BlurredZone {
    explicit BlurredZone(const Blurred& blurred) {
        Look look;
        look.modulePixels = blurred.modulePixels;
        look.blurModules = blurred.blurModules;
        look.degrees = blurred.degrees;
        look.marginModules = blurred.marginModules;
        // The fixed seed gives the same picture in each run, so a failure can be repeated.
        std::mt19937 random(11);
        const testing::SymbolPicture picture = MakePicture(testing::DrawSymbol(blurred.symbol), look, random);
        grey = testing::ToMatrix(picture.image);
        const Corners& corners = picture.corners;
        // The order is top, bottom, left, right. Corners run clockwise from the top left, so each
        // side takes the outer one of its two corners; for a turned symbol the box therefore
        // encloses the whole of it. The 1 taken off makes bottom and right the last pixel inside
        // instead of the first one beyond.
        rect = {int(std::lround(std::min(corners[0].y, corners[1].y))),
                int(std::lround(std::max(corners[2].y, corners[3].y))) - 1,
                int(std::lround(std::min(corners[0].x, corners[3].x))),
                int(std::lround(std::max(corners[1].x, corners[2].x))) - 1};
    }

    OVRef<OVMatrix> grey;
    PixelRect rect;
};

// Keeps an empty result from being dereferenced and gives a failed comparison a readable text that
// matches none of the expected ones.
std::string TextOf(const OVRef<matrixcore::Result>& result) { return result ? result->text : "(not read)"; }

TEST(DeblurEntries, ReadBlurredQRCodes) {
    // The module sizes reach both branches of ScaleToWorkingModuleSize: 3 pixels are doubled to 6,
    // 30 are halved to 15.
    for (const Blurred& c : std::vector<Blurred>{
             {"version 1", {"58", "0123456789", {"--vers=1", "--secure=4"}}, 4, 0.55},
             {"version 2", {"58", "Hello, World", {"--vers=2", "--secure=4"}}, 3, 0.5},
             {"version 7", {"58", "Hello, World 42", {"--vers=7", "--secure=4"}}, 4, 0.6},
             {"turned", {"58", "Hello, World", {"--vers=2", "--secure=4"}}, 6, 0.5, 2},
             {"large modules", {"58", "Hello, World", {"--vers=3", "--secure=4"}}, 30, 0.55},
             {"borders drawn inwards by blur", {"58", "jumps 2026 seven boil a", {"--secure=1"}}, 8, 0.6},
             {"modules too small to sharpen", {"58", "jumps 2026 seven boil a", {"--secure=1"}}, 5, 0.57},
             {"light modules at the ends of a side", {"58", "light modules 0", {"--secure=1"}}, 8, 0.55},
         }) {
        const BlurredZone zone(c);
        OVRef<matrixcore::Result> result;
        RunDeblurQRCode(result, zone.grey.get(), zone.rect, float(c.modulePixels), false, nullptr, nullptr, false);
        EXPECT_EQ(TextOf(result), c.symbol.data) << c.name;
    }
}

// Bent sideways by a module or more: straight grid lines miss the modules.
BlurredZone Bend(const Blurred& request, double modules, double waves) {
    BlurredZone zone(request);
    // The loop reads rows from here while it overwrites zone.grey. Shifting within one row would
    // read pixels that were already moved.
    const OVMatrix straight(*zone.grey);
    for (int y = 0; y < straight.GetRows(); ++y) {
        // With waves = 1 the rows swing to one side in the upper half and to the other in the
        // lower; with 0.5 they bulge to one side only. For 1.2 modules of 4 pixels the largest
        // shift is 4.8, rounded to 5 pixels.
        const double share = std::sin(2 * CV_PI * waves * y / straight.GetRows());
        const int shift = int(std::lround(modules * request.modulePixels * share));
        for (int x = 0; x < straight.GetCols(); ++x) {
            // Clamping repeats the border pixel where the shifted row would read outside the
            // image.
            zone.grey->ptr(y)[x] = straight.ptr(y)[std::clamp(x - shift, 0, straight.GetCols() - 1)];
        }
    }
    // The bent code reaches further out on both sides, so the rectangle grows along, here by
    // int(4.8) = 4 pixels each way. The callers ask for a margin of 12 modules, which leaves room
    // for that.
    zone.rect.left -= int(modules * request.modulePixels);
    zone.rect.right += int(modules * request.modulePixels);
    return zone;
}

TEST(DeblurEntries, ReadBentCodesPieceByPiece) {
    const Blurred qr = {"QR", {"58", "Hello", {"--vers=7", "--secure=4"}}, 4, 0.4, 0, 12};
    const BlurredZone bentQR = Bend(qr, 1.2, 1);
    OVRef<matrixcore::Result> result;
    RunDeblurQRCode(result, bentQR.grey.get(), bentQR.rect, float(qr.modulePixels), false, nullptr, nullptr, false);
    EXPECT_EQ(TextOf(result), qr.symbol.data);

    const Blurred dataMatrix = {"DataMatrix", {"71", "Hello", {"--vers=20"}}, 4, 0.4, 0, 12};
    const BlurredZone bentDataMatrix = Bend(dataMatrix, 1.2, 0.5);
    const int noHint[2] = {-1, -1};
    // Both symbols hold the same text, yet the QR result cannot pass for this one: the entry
    // overwrites result even when it reads nothing.
    RunDeblurDataMatrix(result, bentDataMatrix.grey.get(), bentDataMatrix.rect, float(dataMatrix.modulePixels), false,
                        noHint, nullptr, nullptr);
    EXPECT_EQ(TextOf(result), dataMatrix.symbol.data);
}

TEST(DeblurEntries, ReadBlurredMicroQRCodes) {
    // The texts follow what the versions can hold: M1 takes digits only, M2 has no lower case
    // letters.
    for (const Blurred& c : std::vector<Blurred>{
             {"M1", {"97", "12345", {"--vers=1"}}, 4, 0.5},
             {"M2", {"97", "A1B2", {"--vers=2"}}, 4, 0.5},
             {"M3", {"97", "Hello", {"--vers=3"}}, 6, 0.5},
             {"M4", {"97", "Hello 42", {"--vers=4"}}, 3, 0.5},
         }) {
        const BlurredZone zone(c);
        OVRef<matrixcore::Result> result;
        RunDeblurMicroQRCode(result, zone.grey.get(), zone.rect, float(c.modulePixels), nullptr, nullptr);
        EXPECT_EQ(TextOf(result), c.symbol.data) << c.name;
    }
}

TEST(DeblurEntries, ReadBlurredDataMatrixCodes) {
    const char* const kLongText = "The quick brown fox jumps over the lazy dog. 0123456789 The quick brown fox.";
    for (const Blurred& c : std::vector<Blurred>{
             {"10 x 10", {"71", "123456", {"--vers=1"}}, 4, 0.55},
             {"26 x 26", {"71", "Hello, World 42 and more", {"--vers=9"}}, 4, 0.55},
             {"32 x 32, four regions", {"71", "Hello, World 42 and more", {"--vers=10"}}, 3, 0.5},
             {"8 x 32", {"71", "Hello", {"--vers=26"}}, 4, 0.5},
             {"16 x 48", {"71", "Hello, World 42 and more", {"--vers=30"}}, 6, 0.5},
             {"64 x 64, sixteen regions", {"71", kLongText, {"--vers=16"}}, 4, 0.5},
         }) {
        const BlurredZone zone(c);
        // A wrong size from failed attempts must not hide the true one.
        for (const auto& hint : {std::array{-1, -1}, std::array{20, 20}}) {
            // A hint of 20 x 20 fits none of the symbols above, so the second round passes only if
            // the sampler also looks beyond the hint. The result is new in each round.
            OVRef<matrixcore::Result> result;
            RunDeblurDataMatrix(result, zone.grey.get(), zone.rect, float(c.modulePixels), false, hint.data(), nullptr,
                                nullptr);
            EXPECT_EQ(TextOf(result), c.symbol.data) << c.name << ", hint " << hint[0];
        }
    }
}

// The outer corners of the bull's-eye's outermost dark ring.
OVQuadPoints BullsEyeOf(const BlurredZone& zone, int modules, float modulePixels) {
    // The bull's-eye sits in the middle of an Aztec symbol, so the centre of the bounding box
    // serves as its centre. Half its width leads to the corners: 13 modules of 3 pixels give 19.5,
    // rounded to 20 pixels each way. The corners stay upright even for the symbol turned by 1
    // degree, which leaves them slightly off.
    const int middleX = (zone.rect.left + zone.rect.right) / 2, middleY = (zone.rect.top + zone.rect.bottom) / 2;
    const int reach = int(std::lround(float(modules) * modulePixels / 2));
    return {{{middleX - reach, middleY - reach},
             {middleX + reach, middleY - reach},
             {middleX + reach, middleY + reach},
             {middleX - reach, middleY + reach}}};
}

TEST(DeblurEntries, ReadBlurredAztecCodes) {
    struct Case {
        Blurred symbol;
        bool isFullRange;
    };
    for (const Case& c : std::vector<Case>{
             {{"compact, 1 layer", {"92", "12345", {"--vers=1"}}, 4, 0.5}, false},
             {{"compact, 4 layers", {"92", "Hello, World 42", {"--vers=4"}}, 6, 0.5}, false},
             {{"full range, 4 layers", {"92", "Hello, World 42", {"--vers=8"}}, 4, 0.45}, true},
             {{"full range, 5 layers", {"92", "Hello, World 42", {"--vers=9"}}, 4, 0.45}, true},
             {{"full range, 12 layers", {"92", "Hello, World 42", {"--vers=16"}}, 3, 0.4}, true},
             {{"a quarter turn", {"92", "Hello, World 42", {"--vers=3", "--rotate=90"}}, 6, 0.45}, false},
             {{"no module of full contrast", {"92", "Hello, World 42 and more text", {"--vers=4"}}, 8, 0.6}, false},
             {{"sides half a module off", {"92", "Hello, World 42", {"--vers=4"}}, 2, 0.45, 1}, false},
         }) {
        const BlurredZone zone(c.symbol);
        const float pixels = float(c.symbol.modulePixels);
        OVRef<matrixcore::Result> result;
        // The outermost dark ring of the bull's-eye is 9 modules wide in compact symbols and 13 in
        // full range ones.
        RunDeblurAztecCode(result, zone.grey.get(), zone.rect, BullsEyeOf(zone, c.isFullRange ? 13 : 9, pixels),
                           c.isFullRange, nullptr, nullptr);
        // Must stop the test on failure, because the lines below dereference the result.
        ASSERT_EQ(TextOf(result), c.symbol.symbol.data) << c.symbol.name;
        // Expected in pixels of the source image, whatever scale the sampler worked at.
        EXPECT_EQ(result->moduleSize, c.symbol.modulePixels) << c.symbol.name;
        for (const auto& corner : result->resultPoints) {
            const float x = corner->getX(), y = corner->getY();
            // Measures to the nearer of the two sides, so a corner may miss by less than one
            // module and the order of the corners does not matter, as for the symbol drawn with a
            // quarter turn.
            EXPECT_LT(std::min(std::abs(x - float(zone.rect.left)), std::abs(x - float(zone.rect.right))), pixels);
            EXPECT_LT(std::min(std::abs(y - float(zone.rect.top)), std::abs(y - float(zone.rect.bottom))), pixels);
        }
    }
}

TEST(DeblurEntries, RefuseZonesThatHoldNoCode) {
    const OVMatrix grey(100, 100, OVMatrix::k8U, 200);
    OVRef<matrixcore::Result> result;
    // A zone inside the plain image, one wholly above it, and one whose top and bottom as well as
    // left and right are swapped.
    for (const PixelRect& rect : {PixelRect{10, 90, 10, 90}, PixelRect{-50, -10, 0, 90}, PixelRect{90, 10, 90, 10}}) {
        // In ScaleToWorkingModuleSize -1 is refused, 0.8 grows to 6.4, 4 to 8, and 70 shrinks to
        // 17.5.
        for (const float moduleSize : {-1.0f, 0.8f, 4.0f, 70.0f}) {
            RunDeblurQRCode(result, &grey, rect, moduleSize, false, nullptr, nullptr, false);
            EXPECT_FALSE(result);
            RunDeblurMicroQRCode(result, &grey, rect, moduleSize, nullptr, nullptr);
            EXPECT_FALSE(result);
            const int noHint[2] = {-1, -1};
            RunDeblurDataMatrix(result, &grey, rect, moduleSize, true, noHint, nullptr, nullptr);
            EXPECT_FALSE(result);
            const OVQuadPoints corners = {
                {{rect.left, rect.top}, {rect.right, rect.top}, {rect.right, rect.bottom}, {rect.left, rect.bottom}}};
            // The Aztec entry takes no module size; its sign merely picks compact or full range
            // here, so both kinds get tried.
            RunDeblurAztecCode(result, &grey, rect, corners, moduleSize > 0, nullptr, nullptr);
            EXPECT_FALSE(result);
        }
    }
}

}  // namespace
}  // namespace orvane::lvx
