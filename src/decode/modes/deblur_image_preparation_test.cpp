#include "decode/modes/deblur_image_preparation.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "decode/modes/deblur_image_operations.h"
#include "platform/imaging/ov_transform.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

ZonePicture MakePicture(uint32_t groups, float moduleSize, const OVQuadPoints& vertices, uint8_t level = 0) {
    ZonePicture picture;
    picture.image = MakeOVRefOfObject<OVMatrix>(200, 400, OVMatrix::k8U, level);
    picture.codeArea = MakeOVRefOfObject<LVX_CodeArea>(400, 200);
    picture.codeArea->formats.groups = groups;
    picture.codeArea->moduleSize = moduleSize;
    picture.codeArea->angle = 0;
    picture.codeArea->SetVertices(vertices);
    picture.transform = OVTransform::GetIdentityMatrix();
    return picture;
}

OVQuadPoints Box(int left, int top, int width, int height) {
    return {{{left, top}, {left + width, top}, {left + width, top + height}, {left, top + height}}};
}

void ExpectMovedAlong(const ZonePicture& picture, const OVQuadPoints& before, const char* name) {
    const OVQuadPoints moved = OVTransform::CalOperatePts(before, picture.transform.get());
    for (int i = 0; i < 4; ++i) {
        EXPECT_LE(moved[i].DistanceTo(picture.codeArea->GetVertices()[i]), 1.5) << name << " corner " << i;
    }
}

TEST(DeblurImagePreparation, GeometryOfTheModes) {
    struct Case {
        const char* name;
        int mode;
        uint32_t groups;
        float moduleSize;
        double scale;
        OVQuadPoints vertices;
        int width, height;  // of the code in the prepared image; 0: no image
    };
    for (const Case& c : std::vector<Case>{
             {"grey image as it is", DM_DIRECT_BINARIZATION, BFG_QR, 3, 1, Box(20, 20, 90, 90), 90, 90},
             {"fine bars are enlarged", DM_GRAY_EQUALIZATION, BFG_LINEAR, 2.5f, 1, Box(20, 20, 300, 60), 720, 144},
             {"scaled before", DM_GRAY_EQUALIZATION, BFG_LINEAR, 2.5f, 2, Box(20, 20, 300, 60), 300, 60},
             {"QR becomes a square",
              DM_DEEP_ANALYSIS,
              BFG_QR,
              3,
              1,
              {{{20, 20}, {100, 20}, {100, 101}, {21, 105}}},
              84,
              84},
             {"nearly square DataMatrix", DM_DEEP_ANALYSIS, BFG_DATAMATRIX, 3, 1, Box(20, 20, 104, 98), 103, 103},
             {"rectangular DataMatrix", DM_DEEP_ANALYSIS, BFG_DATAMATRIX, 3, 1, Box(20, 20, 100, 50), 99, 49},
             {"smoothing wants a module size", DM_SMOOTHING, BFG_QR, 0, 1, Box(20, 20, 90, 90), 0, 0},
             {"morphology wants two colours", DM_MORPHING, BFG_QR, 3, 1, Box(20, 20, 90, 90), 0, 0},
             {"no such mode", DM_NEURAL_NETWORK, BFG_QR, 3, 1, Box(20, 20, 90, 90), 0, 0},
         }) {
        ZonePicture picture = MakePicture(c.groups, c.moduleSize, c.vertices, 100);
        picture.scale = c.scale;
        const OVRef<OVMatrix> image = PrepareDeblurModeImage(c.mode, BarcodeScaleModeSetting(), picture);
        ASSERT_EQ(bool(image), c.width > 0) << c.name;
        if (!image) continue;
        const OVQuadPoints& v = picture.codeArea->GetVertices();
        EXPECT_NEAR(v[0].DistanceTo(v[1]), c.width, 1.5) << c.name;
        EXPECT_NEAR(v[0].DistanceTo(v[3]), c.height, 1.5) << c.name;
        ExpectMovedAlong(picture, c.vertices, c.name);
    }
}

// Bars of 4 pixels; those of the upper rows may be wider.
TEST(DeblurImagePreparation, LocalizationImagesOfBars) {
    const auto prepare = [](int additionalInk, const OVQuadPoints& zone, ZonePicture& picture) {
        picture = MakePicture(BFG_LINEAR, 4, zone);
        for (int y = 40; y < 160; ++y) {
            uint8_t* row = picture.image->ptr(y);
            const int bar = 4 + (y < 80 ? additionalInk : 0);
            for (int x = 100; x < 300; x += 10) std::fill_n(row + x, bar, uint8_t(255));
        }
        return PrepareDeblurModeImage(DM_BASED_ON_LOC_BIN, BarcodeScaleModeSetting(BSM_AUTO), picture);
    };
    ZonePicture picture;
    const OVQuadPoints zone = Box(100, 40, 194, 119);
    const OVRef<OVMatrix> cut = prepare(0, zone, picture);
    ASSERT_TRUE(cut);
    EXPECT_LT(cut->GetRows(), 170);
    ExpectMovedAlong(picture, zone, "cut");
    EXPECT_FALSE(prepare(2, zone, picture)) << "ends have run together";
    EXPECT_FALSE(prepare(0, Box(500, 500, 50, 50), picture)) << "outside the image";
    EXPECT_FALSE(prepare(0, Box(-90, -90, 50, 50), picture));
}

}  // namespace
}  // namespace orvane::lvx
