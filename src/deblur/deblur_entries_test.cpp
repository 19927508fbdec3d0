/*
 * Draws QR and Micro QR symbols, blurs them and checks that the deblurring entries return the text
 * they were drawn from, while zones without a code must give no result. BlurredZone makes the grey
 * picture and the box around the symbol, and the reading tests pass both on with the module size
 * used for drawing. One test also bends the picture first.
 */
#include "deblur/deblur_entries.h"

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
        // A fixed seed gives the same random numbers in each run, so a failure can be repeated.
        std::mt19937 random(11);
        const testing::SymbolPicture picture = MakePicture(testing::DrawSymbol(blurred.symbol), look, random);
        grey = testing::ToMatrix(picture.image);
        const Corners& corners = picture.corners;
        // The bounds come in the order top, bottom, left, right, and the last pixel is included:
        // edges at 16 and 100 give 16 to 99. The outer one of two corners is taken so that a
        // slightly turned symbol still lies inside.
        rect = {int(std::lround(std::min(corners[0].y, corners[1].y))),
                int(std::lround(std::max(corners[2].y, corners[3].y))) - 1,
                int(std::lround(std::min(corners[0].x, corners[3].x))),
                int(std::lround(std::max(corners[1].x, corners[2].x))) - 1};
    }

    OVRef<OVMatrix> grey;
    PixelRect rect;
};

// An empty result becomes text too, so a failed read shows up as a mismatch instead of a null
// access.
std::string TextOf(const OVRef<matrixcore::Result>& result) { return result ? result->text : "(not read)"; }

TEST(DeblurEntries, ReadBlurredQRCodes) {
    for (const Blurred& c : std::vector<Blurred>{
             {"version 1", {"58", "0123456789", {"--vers=1", "--secure=4"}}, 4, 0.55},
             {"version 2", {"58", "Hello, World", {"--vers=2", "--secure=4"}}, 3, 0.5},
             {"version 7", {"58", "Hello, World 42", {"--vers=7", "--secure=4"}}, 4, 0.6},
             {"turned", {"58", "Hello, World", {"--vers=2", "--secure=4"}}, 6, 0.5, 2},
             {"large modules", {"58", "Hello, World", {"--vers=3", "--secure=4"}}, 30, 0.55},
         }) {
        const BlurredZone zone(c);
        OVRef<matrixcore::Result> result;
        RunDeblurQRCode(result, zone.grey.get(), zone.rect, float(c.modulePixels), false, nullptr, nullptr, false);
        EXPECT_EQ(TextOf(result), c.symbol.data) << c.name;
    }
}

// A print that is bent sideways: straight grid lines miss its modules, those between alignment patterns don't.
TEST(DeblurEntries, ReadBentQRCodes) {
    const Blurred request = {"bent", {"58", "Hello", {"--vers=7", "--secure=4"}}, 4, 0.4, 0, 12};
    BlurredZone zone(request);
    const OVMatrix straight(*zone.grey);
    for (int y = 0; y < straight.GetRows(); ++y) {
        // One full wave over the picture's height: 1.2 modules of 4 pixels move a row by up to 5
        // pixels. Pixels are read from straight while zone.grey is written, so the two must not
        // share their memory.
        const int shift = int(std::lround(1.2 * request.modulePixels * std::sin(2 * CV_PI * y / straight.GetRows())));
        for (int x = 0; x < straight.GetCols(); ++x) {
            zone.grey->ptr(y)[x] = straight.ptr(y)[std::clamp(x - shift, 0, straight.GetCols() - 1)];
        }
    }
    // The box was measured on the straight picture, and the bend pushes modules out on both sides.
    zone.rect.left -= 4;
    zone.rect.right += 4;
    OVRef<matrixcore::Result> result;
    RunDeblurQRCode(result, zone.grey.get(), zone.rect, float(request.modulePixels), false, nullptr, nullptr, false);
    EXPECT_EQ(TextOf(result), request.symbol.data);
}

TEST(DeblurEntries, ReadBlurredMicroQRCodes) {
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

TEST(DeblurEntries, RefuseZonesThatHoldNoCode) {
    const OVMatrix grey(100, 100, OVMatrix::k8U, 200);
    OVRef<matrixcore::Result> result;
    // A plain grey zone, one wholly above the picture and one whose bounds run backwards, each
    // with module sizes from a negative one to 70 pixels, nearly the 80 of the first zone.
    for (const PixelRect& rect : {PixelRect{10, 90, 10, 90}, PixelRect{-50, -10, 0, 90}, PixelRect{90, 10, 90, 10}}) {
        for (const float moduleSize : {-1.0f, 0.8f, 4.0f, 70.0f}) {
            RunDeblurQRCode(result, &grey, rect, moduleSize, false, nullptr, nullptr, false);
            EXPECT_FALSE(result);
            RunDeblurMicroQRCode(result, &grey, rect, moduleSize, nullptr, nullptr);
            EXPECT_FALSE(result);
        }
    }
}

}  // namespace
}  // namespace orvane::lvx
