/*
 * Sends a located code area through the deformation, complement and scale steps and checks the
 * image, vertices, formats, scale and use counts that they hand on. A test calls Localize, then
 * changes the barcode if it needs to, then calls Run, which chains the steps. The data is computed
 * when a test first calls GetEntityData(true). The last test replaces such data from outside.
 */
#include <gtest/gtest.h>

#include "decode/images/scaled_image_step.h"
#include "platform/base/errorcodes.h"
#include "platform/imaging/ov_transform.h"
#include "settings/barcode_format.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

constexpr double kIdentity[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};

// The three image steps of the decoding tree over a grey page with one localized barcode.
class BarcodeImageSteps : public ::testing::Test {
protected:
    // The code is a square of 100 x 100 pixels at (100, 100) on the page; the sizes expected in
    // the tests follow from it. Barcode changes have to come after this call, which makes a new
    // barcode.
    void Localize(uint32_t groups, float moduleSize) {
        LVX_CodeArea area(400, 400);
        area.SetVertices({{{100, 100}, {200, 100}, {200, 200}, {100, 200}}});
        area.angle = 0;
        area.moduleSize = moduleSize;
        area.formats.AddFormats(groups);
        barcode = MakeOVRefOfObject<LocalizedBarcodeObject>(area, BF_ALL,
                                                            MakeOVRefOfObject<OVRegionImageInfo>(page, kIdentity), 2);
        barcode->locatedImage = located;
    }
    void Run() {
        const auto grayStep = MakeOVRefOfObject<DP_GrayTransformImage>(
            nullptr, GrayscaleTransformation{OV_GrayscaleTransformationModeSetting(0)});
        // Without this the gray step has no image to give and the steps after it stay empty.
        if (hasGrayImage) grayStep->SetEntityData(page);
        resisted = MakeOVRefOfObject<DP_DeformationResistedBarcodeImage>(barcode, grayStep, nullptr, &resistingMode);
        complemented = MakeOVRefOfObject<DP_ComplementedBarcodeImage>(resisted, &complementMode);
        scaled = MakeOVRefOfObject<DP_ScaleBarcodeImage>(complemented, &scaleMode);
    }

    DeformationResistingModeSetting resistingMode{DRM_SKIP};
    BarcodeComplementModeSetting complementMode{BCM_SKIP};
    BarcodeScaleModeSetting scaleMode{BSM_AUTO};
    OVRef<OVMatrix> page = MakeOVRefOfObject<OVMatrix>(400, 400, OVMatrix::k8U, 99);
    // A matrix apart from the page, so that comparing pointers shows which of the two a step
    // handed on.
    OVRef<OVMatrix> located = MakeOVRefOfObject<OVMatrix>(400, 400, OVMatrix::k8U, 255);
    OVRef<LocalizedBarcodeObject> barcode;
    bool hasGrayImage = true;
    OVRef<DP_DeformationResistedBarcodeImage> resisted;
    OVRef<DP_ComplementedBarcodeImage> complemented;
    OVRef<DP_ScaleBarcodeImage> scaled;
};

TEST_F(BarcodeImageSteps, CutsAndScalesTheCode) {
    Localize(BFG_QR, 2);
    Run();
    const OVRef<LVXCodeAreaInfo> info = scaled->GetEntityData(true);
    ASSERT_TRUE(info);
    EXPECT_DOUBLE_EQ(info->scale, 2);
    // The code is cut with 10 pixels on each side, 100 + 2 * 10 = 120 columns, and then doubled.
    EXPECT_EQ(info->image->GetCols(), 240);
    EXPECT_EQ(info->codeArea->GetVertices()[0], (OVPoint_<int>{20, 20}));
    // The transform collected over the steps has to agree with the vertices: the corner at 100
    // lies 10 pixels into the cut, and doubling makes that 20.
    const OVQuadPoints mapped =
        OVTransform::CalOperatePts(barcode->GetVertices(), scaled->GetTransformMatFromSection().get());
    EXPECT_EQ(mapped, info->codeArea->GetVertices());

    // False fetches what the call on the last step has already computed. Each step's data was used
    // once, by the step after it.
    const OVRef<LVXCodeAreaInfo> cut = resisted->GetEntityData(false);
    EXPECT_EQ(cut->image->GetCols(), 120);
    EXPECT_EQ(cut->complementUses, 1);
    EXPECT_EQ(complemented->GetEntityData(false)->scaleUses, 1);
    // The barcode itself keeps its page coordinates, since the steps move the corners of their own
    // area.
    EXPECT_EQ(barcode->GetVertices()[0], (OVPoint_<int>{100, 100}));
}

TEST_F(BarcodeImageSteps, ScannedCodesStayInTheImageTheyWereLocatedIn) {
    Localize(BFG_LINEAR, 1);
    // With run lists the image is handed on uncut and at scale 1, though a module is only one
    // pixel wide.
    barcode->scanRunLists = {{1, 2, 1}};
    Run();
    const OVRef<LVXCodeAreaInfo> info = scaled->GetEntityData(true);
    ASSERT_TRUE(info);
    EXPECT_EQ(info->image, located);
    EXPECT_DOUBLE_EQ(info->scale, 1);
}

TEST_F(BarcodeImageSteps, DotPrintedCodesLoseTheirGroupsInTheTreeOnly) {
    Localize(BFG_DATAMATRIX, 4);
    barcode->dpmBinaryImage = located;
    Run();
    // The format comparison with 0 holds once no group is left. The barcode outside the tree must
    // still have its group.
    EXPECT_TRUE(scaled->GetEntityData(true)->codeArea->formats.IsFormat(0));
    EXPECT_TRUE(barcode->formats.IsFormat(BFG_DATAMATRIX));
}

TEST_F(BarcodeImageSteps, DeblurredLinearCodesKeepTheWholeImage) {
    Localize(BFG_LINEAR, 4);
    barcode->deblurredArea = true;
    Run();
    // The same pointer as the page means that the step neither cut nor copied it.
    EXPECT_EQ(resisted->GetEntityData(true)->image, page);
}

TEST_F(BarcodeImageSteps, WithoutAnImageThereIsNoData) {
    Localize(BFG_QR, 2);
    // Has to be set before Run, which reads it when it fills the gray step.
    hasGrayImage = false;
    Run();
    EXPECT_FALSE(scaled->GetEntityData(true));
    // With no data of its own and none from the parent, a setter has nothing to write into and
    // reports that by its code.
    EXPECT_EQ(scaled->SetImageData(*page), EC_NULL_ARGUMENT);
    EXPECT_EQ(complemented->SetCodeAreaLocation({{{{1, 1}, {9, 1}, {9, 9}, {1, 9}}}}, nullptr), EC_NULL_ARGUMENT);
}

TEST_F(BarcodeImageSteps, ReceiversMayReplaceWhatAStepMade) {
    Localize(BFG_QR, 4);
    Run();
    ASSERT_TRUE(scaled->GetEntityData(true));
    // The second and third corners are swapped, so two sides cross and the quadrilateral is
    // refused.
    EXPECT_EQ(complemented->SetCodeAreaLocation({{{{1, 1}, {9, 9}, {9, 1}, {1, 9}}}}, nullptr),
              EC_QUADRILATERAL_INVALID);
    EXPECT_EQ(complemented->SetCodeAreaLocation({{{{100, 100}, {150, 100}, {150, 150}, {100, 150}}}}, nullptr), EC_OK);

    const OVMatrix replacement(50, 60, OVMatrix::k8U, 7);
    EXPECT_EQ(scaled->SetImageData(replacement), EC_OK);
    EXPECT_EQ(scaled->GetEntityData(false)->image->GetCols(), 60);
    // The page keeps its value, which shows that the replacement was not written into the page's
    // pixels.
    EXPECT_EQ(page->ptr(0)[0], 99);

    const CDeformationResistedBarcode straight(&replacement, nullptr, {{{{5, 5}, {45, 5}, {45, 45}, {5, 45}}}},
                                               BF_AZTEC);
    EXPECT_EQ(resisted->SetEntityFromBarcode(straight, kIdentity), EC_OK);
    // The public format given above arrives in the area as its format group.
    EXPECT_TRUE(resisted->GetEntityData(false)->codeArea->formats.IsFormat(BFG_AZTEC));
    EXPECT_EQ(resisted->GetEntityData(false)->image->GetRows(), 50);
}

}  // namespace
}  // namespace orvane::lvx
