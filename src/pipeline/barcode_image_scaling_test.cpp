#include "pipeline/barcode_image_scaling.h"

#include <gtest/gtest.h>

#include "platform/imaging/ov_transform.h"
#include "settings/mode_values.h"
#include "settings/small_mode_settings.h"

namespace orvane::lvx {
namespace {

TEST(ScaleFactor, GrowsInEvenSteps) {
    struct Case {
        int target;
        float measure;
        double factor;
    };
    for (const Case& c : std::initializer_list<Case>{{6, 6, 1},
                                                     {6, 3, 2},
                                                     {6, 2.5f, 4},
                                                     {6, 10, 0.5},
                                                     {6, 100, 1 / 18.0},
                                                     {2, 100, 1 / 32.0},
                                                     {6, -1, 2},
                                                     {6, 0, 2},
                                                     {100, 1, 32}}) {
        EXPECT_DOUBLE_EQ(CalcScaleFactor(c.target, c.measure), c.factor) << c.target << " " << c.measure;
    }
}

TEST(ScaleBarcodeImage, BringsModulesToAReadableSize) {
    struct Case {
        const char* name;
        int mode, threshold, target;
        uint32_t groups;
        float moduleSize;
        int kind, megapixels;
        double factor;
    };
    for (const Case& c : {
             Case{"small QR modules", BSM_AUTO, 0, 0, BFG_QR, 2, 0, 0, 2},
             Case{"QR modules at the limit", BSM_AUTO, 0, 0, BFG_QR, 3.5f, 0, 0, 1},
             Case{"large QR modules", BSM_AUTO, 0, 0, BFG_QR, 14, 0, 0, 6 / 14.0},
             Case{"thin bars", BSM_AUTO, 0, 0, BFG_LINEAR, 1.6f, 0, 0, 2.5},
             Case{"bars of two pixels", BSM_AUTO, 0, 0, BFG_LINEAR, 2, 0, 0, 2},
             Case{"postal bars of two pixels", BSM_AUTO, 0, 0, BFG_POSTAL, 2, 0, 0, 1},
             Case{"bars of three pixels", BSM_AUTO, 0, 0, BFG_LINEAR, 3, 0, 0, 1},
             Case{"bars at the limit", BSM_AUTO, 0, 0, BFG_LINEAR, 10, 0, 0, 1},
             Case{"DotCode", BSM_AUTO, 0, 0, BFG_DOTCODE, 4, 0, 0, 2},
             Case{"MaxiCode", BSM_AUTO, 0, 0, BFG_MAXICODE, 1, 0, 0, 1},
             Case{"not measured", BSM_AUTO, 0, 0, BFG_QR, -1, 0, 0, 1},
             Case{"skipped", BSM_SKIP, 0, 0, BFG_QR, 2, 0, 0, 1},
             Case{"target only: even steps", BSM_LINEAR_INTERPOLATION, 0, 6, BFG_QR, 2, 0, 0, 4},
             Case{"threshold and target: exact", BSM_NEAREST_NEIGHBOUR_INTERPOLATION, 5, 5, BFG_QR, 2, 0, 0, 2.5},
             Case{"reductions only: enlarging", BSM_AUTO, 0, 0, BFG_QR, 2, kReductionsOnly, 0, 1},
             Case{"reductions only: reducing", BSM_AUTO, 0, 0, BFG_QR, 24, kReductionsOnly, 0, 0.25},
             Case{"over the size limit", BSM_AUTO, 0, 0, BFG_QR, 1, 0, 1, 1},
             Case{"boundless target", BSM_LINEAR_INTERPOLATION, 2000000000, 2000000000, BFG_QR, 2.1e6f, 0, 0, 1},
         }) {
        BarcodeScaleModeSetting setting(c.mode);
        setting.moduleSizeThreshold = c.threshold;
        setting.targetModuleSize = c.target;
        const auto image = MakeOVRefOfObject<OVMatrix>(400, 400, OVMatrix::k8U, 99);
        const auto area = MakeOVRefOfObject<LVX_CodeArea>(400, 400);
        area->SetVertices({{{40, 40}, {80, 40}, {80, 80}, {40, 80}}});
        area->formats.AddFormats(c.groups);
        area->moduleSize = c.moduleSize;

        OVRef<OVMatrix> scaled;
        const OVRef<OVMatrix> transform = OVTransform::GetIdentityMatrix();
        double product = 1;
        ScaleBarcodeImage(setting, image, scaled, *transform, c.kind, area, product, c.megapixels);
        EXPECT_NEAR(product, c.factor, 1e-5) << c.name;
        EXPECT_NEAR(transform->GetMat()[0], c.factor, 1e-5) << c.name;
        EXPECT_NEAR(area->moduleSize, c.moduleSize * c.factor, 1e-4) << c.name;
        EXPECT_NEAR(area->GetVertices()[2].x, 80 * c.factor, 1) << c.name;
        EXPECT_EQ(bool(scaled), c.factor != 1) << c.name;
        EXPECT_NEAR(scaled ? scaled->GetCols() : 400, 400 * c.factor, 1) << c.name;
    }
}

TEST(BinaryInQuad, LooksInsideTheZoneOnly) {
    OVMatrix image(100, 100, OVMatrix::k8U);
    const OV_Quad quad({{{20, 20}, {60, 20}, {60, 60}, {20, 60}}});
    image.ptr(5)[5] = 100;
    EXPECT_EQ(IsBinaryInQuad(image, quad), 1);
    image.ptr(20)[30] = 100;
    EXPECT_EQ(IsBinaryInQuad(image, quad), 0);
}

}  // namespace
}  // namespace orvane::lvx
