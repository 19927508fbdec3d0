/*
 * Runs tree steps on small drawn pages and checks what they share and find. The fixture builds the
 * common chain from the colour image to the transformed grey image, and each test pushes its own
 * steps behind it. A request to the last step with true as its final argument lets the steps
 * before it compute as well. The tests cover requests from several threads, hashes of differing
 * modes, and the way from a drawn symbol to its corners.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <thread>
#include <utility>
#include <vector>

#include "decode/images/scaled_image_step.h"
#include "main/lvx_main/entry/zone_steps.h"
#include "platform/imaging/regions/data_cache.h"
#include "platform/imaging/regions/source_image_object.h"
#include "platform/imaging/steps/parameter_tree.h"
#include "settings/barcode_format.h"
#include "settings/mode_values.h"
#include "testing/image_steps.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

constexpr double kIdentity[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};

// A tree over a white page with one black square from 100 to 199.
class StepNodes : public ::testing::Test {
protected:
    void SetUp() override {
        // Fills columns 100 to 199 of each row; the page's other pixels stay at 255.
        for (int y = 100; y < 200; ++y) std::fill_n(page->ptr(y) + 100, 100, 0);
        tree->Attach(&pool, nullptr);
        colour = Push<PN_ColourImage>();
        scaledColour = Push<PN_ColourImageAfterScaling>(colour, OV_ImageScaleSetting(IST_NONE), 0);
        grey = Push<PN_GrayscaleImage>(scaledColour, OV_ColourConversionModeSetting());
        transformedGrey = Push<PN_TransformedGrayscaleImage>(grey, OV_GrayscaleTransformationModeSetting());
    }
    template <class PN, class... Args>
    PN* Push(Args&&... args) {
        // The plain pointer that is returned holds no reference, so the node lives on only through
        // the tree that took it.
        const auto node = MakeOVRefOfObject<PN>(tree.get(), std::forward<Args>(args)...);
        EXPECT_TRUE(tree->PushBackNode(node));
        return node.get();
    }

    OVRef<OVMatrix> page = MakeOVRefOfObject<OVMatrix>(400, 400, OVMatrix::k8U, 255);
    OVRef<OVRegionImageInfo> info = MakeOVRefOfObject<OVRegionImageInfo>(page, kIdentity);
    OVRef<OVSourceImageObject> source = MakeOVRefOfObject<OVSourceImageObject>(page, 0);
    // Declared before the tree, so it is destroyed after it: the tree is given this pool's
    // address.
    OVDataManagerPool pool;
    OVRef<OVParameterTree> tree = MakeOVRefOfObject<OVParameterTree>("roi", "task", 1);
    PN_ColourImage* colour;
    PN_ColourImageAfterScaling* scaledColour;
    PN_GrayscaleImage* grey;
    PN_TransformedGrayscaleImage* transformedGrey;
};

TEST_F(StepNodes, ManyReadersShareOneCodeImage) {
    auto* resisted =
        Push<PN_DeformationResistedBarcodeImage>(transformedGrey, DeformationResistingModeSetting(DRM_SKIP), nullptr);
    auto* complemented = Push<PN_ComplementedBarcodeImage>(resisted, BarcodeComplementModeSetting(BCM_SKIP));
    auto* scaled = Push<PN_ScaleBarcodeImage>(complemented, BarcodeScaleModeSetting(BSM_AUTO));

    LVX_CodeArea area(400, 400);
    // Corners name the last pixel inside, so a square 100 pixels wide ends at 199, not 200.
    area.SetVertices({{{100, 100}, {199, 100}, {199, 199}, {100, 199}}});
    area.moduleSize = 2;
    area.formats.AddFormats(BFG_QR);
    const auto barcode = MakeOVRefOfObject<LocalizedBarcodeObject>(area, BF_ALL, info, 2);
    barcode->SetSourceImageObject(source);

    // The vector has its full size before the threads start, so each one writes to its own element
    // and no element moves.
    std::vector<OVRef<DW_ScaleBarcodeImage>> units(8);
    std::vector<std::thread> readers;
    for (auto& unit : units) {
        readers.emplace_back([&] { unit = scaled->GetData(barcode.get(), nullptr, true); });
    }
    // The units may be read only after all threads have ended, as the threads write to them
    // without a lock.
    for (std::thread& reader : readers) reader.join();
    ASSERT_TRUE(units[0]);
    for (const auto& unit : units) EXPECT_EQ(unit, units[0]);
    // The square is 100 pixels wide, so the automatic scale must at least double it.
    EXPECT_GT(units[0]->GetImageData()->GetWidth(), 200);

    const auto cut = resisted->GetData(barcode.get(), nullptr, true);
    // Eight readers asked for the scaled image, yet the cut may have been used once only; a step
    // computed anew for each reader would raise the count.
    EXPECT_EQ(cut->GetData(false)->GetEntityData(false)->complementUses, 1);
    const auto corrected = complemented->GetData(barcode.get(), nullptr, true);
    EXPECT_EQ(corrected->GetData(false)->GetEntityData(false)->scaleUses, 1);
    // The corner at (100, 100) on the page must lie at (10, 10) in the cut, which leaves room
    // around the symbol.
    EXPECT_EQ(corrected->GetLocation().points[0], (OVPoint_<int>{10, 10}));
}

TEST_F(StepNodes, OtherModesMakeOtherData) {
    const DeformationResistingModeSetting skip(DRM_SKIP), general(DRM_GENERAL);
    // Both nodes have the same parent and differ in their mode alone, so only the mode can tell
    // their hashes apart.
    const auto* plain = Push<PN_DeformationResistedBarcodeImage>(transformedGrey, skip, nullptr);
    const auto* straightened = Push<PN_DeformationResistedBarcodeImage>(transformedGrey, general, nullptr);
    EXPECT_NE(plain->GetNodeHashId(), straightened->GetNodeHashId());
}

TEST_F(StepNodes, RegionsGetTheirLocalizedBarcodes) {
    constexpr int kModulePixels = 6, kModules = 21;
    // The symbol has 21 modules of 6 pixels each, 126 pixels in all, and so covers the fixture's
    // black square completely.
    const testing::DrawnSymbol symbol = testing::DrawSymbol({"58", "1", {}});
    ASSERT_EQ(symbol.modules.cols, kModules) << symbol.error;
    for (int y = 0; y < kModules * kModulePixels; ++y) {
        for (int x = 0; x < kModules * kModulePixels; ++x) {
            // Whole division spreads each module over 6 x 6 pixels: x from 6 to 11 reads module 1.
            page->ptr(100 + y)[100 + x] = symbol.modules.at<uchar>(y / kModulePixels, x / kModulePixels);
        }
    }
    auto* lines = testing::PushStepsToLines(*tree, transformedGrey);
    auto* zones = Push<PN_CandidateBarcodeZones>(lines, LocalizationModeSetting(LM_CONNECTED_BLOCKS), BF_ALL, nullptr);
    auto* barcodes = Push<PN_TypedBarcodeZones>(zones, BF_ALL, nullptr);

    const auto region = MakeOVRefOfObject<OVRegionObject>();
    // The region spans the whole page, so region and page coordinates agree and the corners below
    // can be compared directly.
    region->InitOVRegionObject(info, OV_Quad({{{0, 0}, {399, 0}, {399, 399}, {0, 399}}}));
    region->SetSourceImageObject(source);
    // The zone steps cast their extra argument back to this very class without a check, so nothing
    // else may be passed there.
    const auto record = MakeOVRefOfObject<LVX_CodeAreaDecoder>();
    record->regionObject = region;
    record->sourceImageObject = source;

    const auto found = barcodes->GetData(region.get(), record.get(), true);
    ASSERT_TRUE(found);
    ASSERT_EQ(found->GetCount(), 1);
    const CQuadrilateral location = found->GetLocalizedBarcode(0)->GetLocation();
    EXPECT_EQ(location.points[0], (OVPoint_<int>{100, 100}));
    // The last pixel of the symbol is 100 + 126 - 1 = 225.
    EXPECT_EQ(location.points[2], (OVPoint_<int>{225, 225}));
}

}  // namespace
}  // namespace orvane::lvx
