#include "decode/modes/deblur_mode_loop.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "main/lvx_main/entry/deblur_modes_node.h"
#include "pipeline/decoded_barcode.h"
#include "platform/imaging/ov_color.h"
#include "platform/imaging/ov_transform.h"
#include "platform/imaging/regions/data_cache.h"
#include "platform/imaging/steps/parameter_tree.h"
#include "settings/format_specification.h"
#include "settings/mode_values.h"
#include "testing/qr_zone.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

constexpr double kIdentity[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};

struct Decoding {
    std::vector<int> modes = {DM_BASED_ON_LOC_BIN, DM_THRESHOLD_BINARIZATION, DM_DIRECT_BINARIZATION, DM_DEEP_ANALYSIS,
                              DM_SMOOTHING,        DM_GRAY_EQUALIZATION};
    int threads = 1;
    uint64_t formats = BF_ALL;
    bool isInverted = false;  // light codes on dark ground
};

// The decoding tree over one page with one located zone.
class ZoneTree {
public:
    ZoneTree(const QRZone& zone, const Decoding& decoding)
        : page(decoding.isInverted ? OVColor::InvertColor(*zone.grey) : zone.grey) {
        tree->Attach(&pool, nullptr);
        auto* colour = PushNode<PN_ColourImage>(*tree);
        auto* scaledColour = PushNode<PN_ColourImageAfterScaling>(*tree, colour, OV_ImageScaleSetting(IST_NONE), 0);
        auto* greyNode = PushNode<PN_GrayscaleImage>(*tree, scaledColour, OV_ColourConversionModeSetting());
        const int greyMode = decoding.isInverted ? GTM_INVERTED : GTM_ORIGINAL;
        auto* transformed =
            PushNode<PN_TransformedGrayscaleImage>(*tree, greyNode, OV_GrayscaleTransformationModeSetting(greyMode));
        auto* resisted = PushNode<PN_DeformationResistedBarcodeImage>(
            *tree, transformed, DeformationResistingModeSetting(DRM_SKIP), nullptr);
        auto* complemented =
            PushNode<PN_ComplementedBarcodeImage>(*tree, resisted, BarcodeComplementModeSetting(BCM_SKIP));
        auto* scaled = PushNode<PN_ScaleBarcodeImage>(*tree, complemented, BarcodeScaleModeSetting(BSM_AUTO));
        std::vector<DeblurModeSetting> modes;
        for (int mode : decoding.modes) modes.emplace_back(mode);
        node = PushNode<PN_DeblurModes>(*tree, scaled, modes,
                                        ZoneDecodingRequest{&specifications, decoding.formats, decoding.threads}, "");
        const LocatingImage image{.locatedImage = AdaptiveBinary(*zone.grey, 31, 10),
                                  .locatedTransform = OVTransform::GetIdentityMatrix(),
                                  .grayscaleTransformationMode = greyMode};
        barcode = MakeOVRefOfObject<LocalizedBarcodeObject>(
            *zone.area, BF_ALL, image, MakeOVRefOfObject<OVRegionImageInfo>(page, kIdentity), source);
    }

    // The corners come in the page's coordinates.
    OVRef<DecodeBarcodeObject> Decode(Corners* corners = nullptr) {
        const OVRef<DW_DeblurModes> unit = node->GetData(barcode.get(), nullptr, true);
        const OVRef<DP_DeblurModes> processor = unit ? unit->GetData(false) : nullptr;
        const OVRef<DecodeBarcodeObject> decoded = processor ? processor->GetEntityData(true) : nullptr;
        if (decoded && corners) {
            const OVQuadPoints inPage =
                OVTransform::CalOperatePts(decoded->GetVertices(), processor->GetTransformMatToSection().get());
            for (int i = 0; i < 4; ++i) (*corners)[i] = {float(inPage[i].x), float(inPage[i].y)};
        }
        return decoded;
    }

    OVRef<OVMatrix> page;
    OVRef<OVSourceImageObject> source = MakeOVRefOfObject<OVSourceImageObject>(page, 0);
    OVDataManagerPool pool;
    OVRef<OVParameterTree> tree = MakeOVRefOfObject<OVParameterTree>("roi", "task", 3);
    LVX_BarcodeFormatSpecification specification;
    std::vector<LVX_BarcodeFormatSpecification*> specifications{&specification};
    PN_DeblurModes* node;
    OVRef<LocalizedBarcodeObject> barcode;
};

QRZone DrawZone(const std::string& text, const Look& look, std::vector<std::string> options = {"--vers=3"}) {
    std::mt19937 random(5);
    const DrawnSymbol symbol = DrawSymbol({"58", text, std::move(options)});
    return CutZone(MakePicture(symbol, look, random), symbol.modules.cols, Upright::kAsItLies, {}, random);
}

// A linear code as localization sees it, uncut.
QRZone DrawBars(const SymbolRequest& request, const Look& look) {
    std::mt19937 random(5);
    const SymbolPicture picture = MakePicture(DrawSymbol(request), look, random);
    QRZone zone;
    zone.grey = ToOVMatrix(picture.image);
    zone.area = MakeOVRefOfObject<LVX_CodeArea>(picture.image.cols, picture.image.rows);
    zone.area->formats.groups = BFG_LINEAR;
    zone.area->moduleSize = static_cast<float>(picture.modulePixels);
    OVQuadPoints vertices;
    for (int i = 0; i < 4; ++i) vertices[i] = {cvRound(picture.corners[i].x), cvRound(picture.corners[i].y)};
    zone.area->SetVertices(vertices);
    zone.area->angle = zone.area->GetOrientationAngle(360);
    return zone;
}

struct Picture {
    const char* name;
    Look look;
    bool isInverted = false;
};

std::vector<Picture> MakePictures() {
    Look turned, small, large, blurred, noisy, uneven, faint;
    turned.degrees = 33;
    small.modulePixels = 2.5;
    large.modulePixels = 14;
    blurred.blurModules = 0.5;
    noisy.noiseSigma = 12;
    uneven.lightFallOff = 0.75;
    faint.dark = 110;
    faint.light = 150;
    return {{"clean", {}},    {"turned", turned}, {"small", small}, {"large", large},      {"blurred", blurred},
            {"noisy", noisy}, {"uneven", uneven}, {"faint", faint}, {"inverted", {}, true}};
}

TEST(DeblurModeLoop, ReadsWhatACameraSees) {
    for (const Picture& picture : MakePictures()) {
        const QRZone zone = DrawZone(picture.name, picture.look);
        Decoding decoding;
        decoding.isInverted = picture.isInverted;
        Corners corners;
        const OVRef<DecodeBarcodeObject> barcode = ZoneTree(zone, decoding).Decode(&corners);
        ASSERT_TRUE(barcode) << picture.name;
        EXPECT_EQ(barcode->payload.text, picture.name);
        EXPECT_LT(LargestCornerDistance(zone.corners, corners), std::max(2.5, zone.modulePixels / 2)) << picture.name;
    }
}

// Every mode alone has to read a plain code, and to find its way back to the page.
TEST(DeblurModeLoop, EachModeMapsItsResultToThePage) {
    Look turned;
    turned.degrees = 20;
    turned.modulePixels = 3;
    const QRZone zone = DrawZone("each mode", turned);
    for (int mode : {DM_BASED_ON_LOC_BIN, DM_THRESHOLD_BINARIZATION, DM_DIRECT_BINARIZATION, DM_SMOOTHING,
                     DM_GRAY_EQUALIZATION, DM_SHARPENING, DM_SHARPENING_SMOOTHING}) {
        Decoding decoding;
        decoding.modes = {mode};
        Corners corners;
        const OVRef<DecodeBarcodeObject> barcode = ZoneTree(zone, decoding).Decode(&corners);
        ASSERT_TRUE(barcode) << mode;
        EXPECT_EQ(barcode->payload.text, "each mode");
        EXPECT_LT(LargestCornerDistance(zone.corners, corners), 3) << mode;
    }
}

TEST(DeblurModeLoop, AnyNumberOfThreadsAnswersTheSame) {
    for (const Picture& picture : MakePictures()) {
        const QRZone zone = DrawZone(picture.name, picture.look);
        Decoding decoding;
        decoding.isInverted = picture.isInverted;
        Corners expectedCorners;
        const OVRef<DecodeBarcodeObject> expected = ZoneTree(zone, decoding).Decode(&expectedCorners);
        ASSERT_TRUE(expected) << picture.name;
        for (int threads : {2, 8}) {
            decoding.threads = threads;
            Corners corners;
            const OVRef<DecodeBarcodeObject> barcode = ZoneTree(zone, decoding).Decode(&corners);
            ASSERT_TRUE(barcode) << picture.name;
            EXPECT_EQ(barcode->payload.text, expected->payload.text);
            EXPECT_EQ(barcode->GetConfidence(), expected->GetConfidence()) << picture.name;
            EXPECT_EQ(corners, expectedCorners) << picture.name;
        }
    }
}

TEST(DeblurModeLoop, ReadsBarsAmongAllLinearFormats) {
    Look turned, blurred, uneven;
    turned.degrees = 25;
    blurred.blurModules = 0.5;
    uneven.lightFallOff = 0.7;
    Decoding decoding;
    decoding.formats = BF_ONED;
    for (const Picture& picture :
         std::vector<Picture>{{"clean", {}}, {"turned", turned}, {"blurred", blurred}, {"uneven", uneven}}) {
        for (const auto& [symbology, text, printed] : std::vector<std::array<const char*, 3>>{
                 {"20", "Code 128", "Code 128"}, {"8", "CODE39", "CODE39"}, {"13", "400638133393", "4006381333931"}}) {
            const QRZone zone = DrawBars({symbology, text, {}}, picture.look);
            for (int threads : {1, 8}) {
                decoding.threads = threads;
                const OVRef<DecodeBarcodeObject> barcode = ZoneTree(zone, decoding).Decode();
                ASSERT_TRUE(barcode) << picture.name << " " << text;
                EXPECT_EQ(barcode->payload.text, printed) << picture.name;
            }
        }
    }
}

// It may be a part of something longer: the result stands, but other modes have their try.
TEST(DeblurModeLoop, BarsThatFillHalfTheirZoneDecideNothing) {
    Look look;
    look.marginModules = 60;
    for (int widenedModules : {0, 55}) {
        QRZone zone = DrawBars({"20", "half", {}}, look);
        const int more = widenedModules * 4;
        OVQuadPoints v = zone.area->GetVertices();
        for (int i : {0, 3}) v[i].x -= more;
        for (int i : {1, 2}) v[i].x += more;
        zone.area->SetVertices(v);
        Decoding decoding;
        decoding.formats = BF_CODE_128;
        ZoneTree tree(zone, decoding);
        const OVRef<DecodeBarcodeObject> barcode = tree.Decode();
        ASSERT_TRUE(barcode);
        EXPECT_EQ(barcode->payload.text, "half");
        EXPECT_EQ(tree.barcode->bestConfidence > 0, widenedModules == 0);
    }
}

TEST(DeblurModeLoop, ReadsWantedFormatsOnly) {
    const QRZone zone = DrawZone("not wanted", {});
    Decoding decoding;
    decoding.formats = BF_DATAMATRIX | BF_CODE_128;
    EXPECT_FALSE(ZoneTree(zone, decoding).Decode());

    ZoneTree tree(zone, {});
    tree.specification.barcodeAngleRangeArray = {BarcodeAngleRange(90, 120, {0, 360})};
    EXPECT_FALSE(tree.Decode()) << "the task wants no upright codes";
}

// The binary image of localization is read once for a zone, however many trees ask.
TEST(DeblurModeLoop, LocalizationImageIsReadOnce) {
    const QRZone zone = DrawZone("once", {});
    Decoding decoding;
    decoding.modes = {DM_BASED_ON_LOC_BIN};
    ZoneTree tree(zone, decoding);
    tree.barcode->locBinTried = true;
    EXPECT_FALSE(tree.Decode());
}

TEST(DeblurModeLoop, OnlyPoorContrastIsEqualized) {
    Look faint;
    faint.dark = 110;
    faint.light = 150;
    for (const bool isFaint : {false, true}) {
        Decoding decoding;
        decoding.modes = {DM_BASED_ON_LOC_BIN, DM_GRAY_EQUALIZATION};
        ZoneTree tree(DrawZone("contrast", isFaint ? faint : Look{}), decoding);
        tree.barcode->locBinTried = true;
        EXPECT_EQ(static_cast<bool>(tree.Decode()), isFaint);
    }
}

TEST(DeblurModeLoop, TheUnitHoldsOneBarcode) {
    ZoneTree tree(DrawZone("one barcode", {}), {});
    ASSERT_TRUE(tree.Decode());
    const OVRef<DW_DeblurModes> unit = tree.node->GetData(tree.barcode.get(), nullptr, true);
    EXPECT_EQ(unit->GetCount(), 1);
    EXPECT_FALSE(unit->GetDecodedBarcode(1));
    auto* copy = static_cast<DW_DeblurModes*>(unit->Clone());
    EXPECT_NE(unit->RemoveDecodedBarcode(5), 0);
    EXPECT_EQ(unit->GetCount(), 1);
    unit->RemoveAllDecodedBarcodes();
    EXPECT_EQ(unit->GetCount(), 0);
    ASSERT_EQ(copy->GetCount(), 1);
    EXPECT_STREQ(copy->GetDecodedBarcode(0)->GetText(), "one barcode");
    copy->Release();
}

TEST(DeblurModeLoop, BlankAndTinyZones) {
    for (int size : {1, 3, 40}) {
        QRZone zone = DrawZone("gone", {});
        for (int y = 0; y < zone.grey->GetRows(); ++y) std::fill_n(zone.grey->ptr(y), zone.grey->GetCols(), 200);
        zone.area->SetVertices({{{5, 5}, {5 + size, 5}, {5 + size, 5 + size}, {5, 5 + size}}});
        Decoding decoding;
        decoding.modes.insert(decoding.modes.end(), {DM_MORPHING, DM_SHARPENING, DM_NEURAL_NETWORK, DM_SKIP});
        for (uint32_t groups : {0u, uint32_t(BFG_QR), uint32_t(BFG_LINEAR), uint32_t(BFG_POSTAL), 0xFFFu}) {
            zone.area->formats.groups = groups;
            EXPECT_FALSE(ZoneTree(zone, decoding).Decode()) << size << " " << groups;
        }
    }
}

}  // namespace
}  // namespace orvane::lvx
