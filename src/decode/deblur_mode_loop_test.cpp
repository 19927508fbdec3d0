/*
 * Builds the decoding tree from the colour page down to the deblur modes, gives it one located QR
 * zone and checks the decoded text. DrawZone makes the zone, ZoneTree puts the tree and the
 * barcode around it, and Decode asks the last node for its data.
 */
#include "decode/deblur_mode_loop.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "pipeline/deblur_modes_node.h"
#include "pipeline/decoded_barcode.h"
#include "platform/imaging/regions/data_cache.h"
#include "platform/imaging/steps/parameter_tree.h"
#include "settings/format_specification.h"
#include "settings/mode_values.h"
#include "testing/qr_zone.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

// The region is the whole page, so region and page coordinates agree.
constexpr double kIdentity[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};

// By default one mode runs on one thread, with no other mode to fall back on.
struct Decoding {
    std::vector<int> modes = {DM_DIRECT_BINARIZATION};
    int threads = 1;
    uint64_t formats = BF_ALL;
};

// The decoding tree over one page with one located zone.
class ZoneTree {
public:
    ZoneTree(const QRZone& zone, const Decoding& decoding) : page(zone.grey) {
        tree->Attach(&pool, nullptr);
        // Nodes are pushed from the root down, because each one takes its parent as an argument.
        auto* colour = PushNode<PN_ColourImage>(*tree);
        auto* scaledColour = PushNode<PN_ColourImageAfterScaling>(*tree, colour, OV_ImageScaleSetting(IST_NONE), 0);
        auto* gray = PushNode<PN_GrayscaleImage>(*tree, scaledColour, OV_ColourConversionModeSetting());
        auto* transformed =
            PushNode<PN_TransformedGrayscaleImage>(*tree, gray, OV_GrayscaleTransformationModeSetting());
        auto* resisted = PushNode<PN_DeformationResistedBarcodeImage>(
            *tree, transformed, DeformationResistingModeSetting(DRM_SKIP), nullptr);
        auto* complemented =
            PushNode<PN_ComplementedBarcodeImage>(*tree, resisted, BarcodeComplementModeSetting(BCM_SKIP));
        auto* scaled = PushNode<PN_ScaleBarcodeImage>(*tree, complemented, BarcodeScaleModeSetting(BSM_AUTO));
        std::vector<DeblurModeSetting> modes;
        for (int mode : decoding.modes) modes.emplace_back(mode);
        // The node receives the address of the specification list, whose entry points to another
        // member; both live as long as the ZoneTree.
        node = PushNode<PN_DeblurModes>(*tree, scaled, modes, &specifications, decoding.formats, decoding.threads, 0,
                                        "", nullptr);
        // The barcode is made by hand instead of by a localization step, with a binary image
        // computed from the page.
        barcode = MakeOVRefOfObject<LocalizedBarcodeObject>(
            source, BF_ALL, *zone.area, AdaptiveBinary(*page, 31, 10), OVRef<OVMatrix>(), nullptr, int(GTM_ORIGINAL),
            MakeOVRefOfObject<OVRegionImageInfo>(page, kIdentity), nullptr, nullptr);
    }
    OVRef<DecodeBarcodeObject> Decode() {
        // A node without data gives a null unit, which Decode turns into a null barcode.
        const OVRef<DW_DeblurModes> unit = node->GetData(barcode.get(), nullptr, true);
        return unit ? unit->GetData(false)->GetEntityData(true) : nullptr;
    }

    // Stands before source and barcode: members are initialized in the order of their declaration,
    // and both are built from the page.
    OVRef<OVMatrix> page;
    OVRef<OVSourceImageObject> source = MakeOVRefOfObject<OVSourceImageObject>(page, 0);
    // Declared before the tree that is attached to it, so it is destroyed after the tree.
    OVDataManagerPool pool;
    OVRef<OVParameterTree> tree = MakeOVRefOfObject<OVParameterTree>("roi", "task", 3);
    LVX_BarcodeFormatSpecification specification;
    std::vector<LVX_BarcodeFormatSpecification*> specifications{&specification};
    PN_DeblurModes* node;
    OVRef<LocalizedBarcodeObject> barcode;
};

// The default option asks for QR version 3, which has 29 x 29 modules, so short texts give symbols
// of one size.
QRZone DrawZone(const std::string& text, const Look& look, std::vector<std::string> options = {"--vers=3"}) {
    // The fixed seed repeats the same random numbers on every run.
    std::mt19937 random(5);
    const DrawnSymbol symbol = DrawSymbol({"58", text, std::move(options)});
    return CutZone(MakePicture(symbol, look, random), symbol.modules.cols, Upright::kAsItLies, {}, random);
}

TEST(DeblurModeLoop, ReadsACleanCode) {
    ZoneTree tree(DrawZone("one road", {}), {});
    const OVRef<DecodeBarcodeObject> barcode = tree.Decode();
    // Stops the test on a null barcode, as the next check reads through it.
    ASSERT_TRUE(barcode);
    EXPECT_EQ(barcode->payload.text, "one road");
}

}  // namespace
}  // namespace orvane::lvx
