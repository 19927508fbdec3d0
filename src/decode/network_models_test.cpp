#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "decode/networks/ctc_decoding.h"
#include "localization/networks/deblur_model_step.h"
#include "localization/networks/localization_model.h"
#include "platform/imaging/ov_transform.h"
#include "testing/linear_codes.h"
#include "testing/picture_matrix.h"
#include "testing/symbol_zone.h"
#include "testing/tiny_network.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

OVRef<LVX_CodeArea> MakeArea(int left, int top, int right, int bottom, uint32_t group) {
    const auto area = MakeOVRefOfObject<LVX_CodeArea>(400, 400);
    area->SetVertices({{{left, top}, {right, top}, {right, bottom}, {left, bottom}}});
    area->formats.groups = group;
    return area;
}

TEST(LocalizationModel, ZonesPassWhereTheNetworkFindsACode) {
    const ModelFolder folder("localization");
    TinyNetwork network;  // the lower right quarter of every picture
    network.AddAnswer("regions", {1, 1, 11}, {50, 50, 97, 50, 97, 97, 50, 97, 0.9f, 0, 1}, 1);
    const std::string file = network.Write({1, 1, 100, 100});
    const std::string size = R"({"Kind": "localization", "InputWidth": 100, "InputHeight": 100,
                                 "ResultConfidenceThreshold": 50, "BarcodeFormats": ["BF_QR_CODE"], )";
    LVX_LocalizationModelWrapper wrapper(
        folder.Add("locate", file, size + R"("Labels": ["BF_CODE_128", "BF_QR_CODE"]})"));
    const LVX_DnnModel models;
    const auto image = MakeOVRefOfObject<OVMatrix>(400, 400, OVMatrix::k8U, 200);

    std::vector<OVRef<LVX_CodeArea>> found;
    LVX_DnnModel_LocatedBarcode(models, *image, wrapper, found);
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(found[0]->GetVertices()[0], (OVPoint_<int>{200, 200}));
    EXPECT_TRUE(found[0]->formats.IsFormat(BFG_QR));
    EXPECT_EQ(found[0]->formats.GetConfidence(BFG_QR), 90);

    // The network sees the zone's surroundings: their quarter holds the centre of a zone at the image's lower right.
    found.clear();
    EXPECT_FALSE(DnnFilterCodeArea(models, image, *MakeArea(0, 0, 180, 180, BFG_QR), &found, &wrapper));
    EXPECT_TRUE(DnnFilterCodeArea(models, image, *MakeArea(220, 220, 399, 399, BFG_QR), &found, &wrapper));
    ASSERT_EQ(found.size(), 2u);
    EXPECT_GT(found[1]->GetVertices()[0].x, 290);
    EXPECT_TRUE(DnnFilterCodeArea(models, image, *MakeArea(0, 0, 180, 180, BFG_QR)));  // nobody to ask

    const LVX_LocalizationModelWrapper unnamed(folder.Add("unnamed", file, size + R"("Labels": ["BF_CODE_128"]})"));
    found.clear();
    LVX_DnnModel_LocatedBarcode(models, *image, unnamed, found);
    EXPECT_TRUE(found.empty());  // its label stands for nothing
}

TEST(DeblurModel, ZonesComeOutUprightInTheInputOfTheNetwork) {
    const ModelFolder folder("deblur");
    TinyNetwork network;  // changes nothing
    network.AddOutput("out", {1, 3, 96, 400});
    LVX_DnnModel models;
    models.deblurModels.push_back(MakeOVRefOfObject<LVX_DeblurModelWrapper>(
        folder.Add("deblur", network.Write({1, 3, 96, 400}),
                   R"({"Kind": "deblur", "InputWidth": 400, "InputHeight": 96, "BarcodeFormats": ["BF_ONED"]})")));
    std::mt19937 random(3);
    const DrawnSymbol symbol = DrawSymbol(GetLinearCode(BF_CODE_128).request);
    for (double degrees : {0, 30, 200}) {
        const SymbolPicture picture = MakePicture(symbol, {.modulePixels = 3, .degrees = degrees}, random);
        const SymbolZone zone(picture, BFG_LINEAR);
        const OVRef<OVMatrix> steps = OVTransform::GetIdentityMatrix();
        const DeblurredArea sharp = BarcodeAreaDeblur(models, ToMatrix(picture.image), *zone.area, *steps, {});
        ASSERT_TRUE(sharp.image) << degrees;
        EXPECT_EQ(sharp.image->GetCols(), 400);
        const OVQuadPoints expected = OVTransform::CalOperatePts(zone.area->GetVertices(), steps.get());
        EXPECT_NEAR(sharp.area->GetVertices()[0].x, expected[0].x, 6) << degrees;
        EXPECT_NEAR(sharp.area->GetVertices()[1].x, expected[1].x, 6) << degrees;
        EXPECT_NEAR(expected[0].y, expected[1].y, 3) << degrees;
        EXPECT_FALSE(sharp.hasOtherWidths) << degrees;
    }
    const OVRef<OVMatrix> steps = OVTransform::GetIdentityMatrix();
    const auto image = MakeOVRefOfObject<OVMatrix>(400, 400, OVMatrix::k8U, 200);
    EXPECT_FALSE(BarcodeAreaDeblur(models, image, *MakeArea(50, 50, 150, 150, BFG_QR), *steps, {}).image);
}

TEST(DeblurModel, MadeUpElementsAreNoticed) {
    constexpr int kWidth = 400, kHeight = 96, kStripe = 8;
    std::vector<float> stripes;
    for (int i = 0; i < 3 * kWidth * kHeight; ++i) stripes.push_back(float(i % kWidth / kStripe % 2));
    const ModelFolder folder("made-up");
    TinyNetwork network;  // sees even stripes everywhere
    network.AddAnswer("out", {1, 3, kHeight, kWidth}, stripes, 3);
    LVX_DnnModel models;
    models.deblurModels.push_back(MakeOVRefOfObject<LVX_DeblurModelWrapper>(
        folder.Add("deblur", network.Write({1, 3, kHeight, kWidth}),
                   R"({"Kind": "deblur", "InputWidth": 400, "InputHeight": 96, "BarcodeFormats": ["BF_ONED"]})")));
    std::mt19937 random(3);
    const SymbolPicture picture =
        MakePicture(DrawSymbol(GetLinearCode(BF_CODE_128).request), {.modulePixels = 3}, random);
    const OVRef<OVMatrix> steps = OVTransform::GetIdentityMatrix();
    const DeblurredArea made =
        BarcodeAreaDeblur(models, ToMatrix(picture.image), *SymbolZone(picture, BFG_LINEAR).area, *steps, {});
    ASSERT_TRUE(made.image);
    EXPECT_TRUE(made.hasOtherWidths);
}

TEST(DeblurModel, ZonesAreFittedBetweenTheFirstAndTheLastRow) {
    const OVMatrix image(100, 300, OVMatrix::k8U, 0);
    struct Case {
        const char* name;
        OVQuadPoints vertices, expected;
    };
    for (const Case& c : std::vector<Case>{
             {"inside", {{{20, 10}, {200, 10}, {200, 90}, {20, 90}}}, {{{20, 10}, {200, 10}, {200, 90}, {20, 90}}}},
             {"too high", {{{20, -40}, {200, -40}, {200, 140}, {20, 140}}}, {{{20, 0}, {200, 0}, {200, 99}, {20, 99}}}},
             {"one corner",
              {{{20, -10}, {200, 10}, {200, 90}, {20, 90}}},
              {{{20, 0}, {200, 20}, {200, 90}, {20, 90}}}}}) {
        LVX_CodeArea area(300, 100);
        area.SetVertices(c.vertices);
        EXPECT_TRUE(FitCodeAreaIntoImage(area, image)) << c.name;
        EXPECT_EQ(area.GetVertices(), c.expected) << c.name;
    }
}

// Networks that always see the same code.
class SequenceModel : public ::testing::Test {
protected:
    OVRef<matrixcore::Result> Read(const LinearCode& code, uint64_t modelFormats, int labels) {
        std::mt19937 random(1);
        const DrawnSymbol symbol = DrawSymbol(code.request);
        std::vector<int> elements[2];
        int index = 0;
        for (int width : MeasureWidths(symbol, 1, 0, random)) {
            elements[index++ % 2].push_back(labels == 3 ? (width > 1 ? 2 : 1) : width);
        }
        TinyNetwork network;
        for (int colour : {0, 1}) {
            const std::vector<float> head = WriteHead(elements[colour], labels, 9, colour);
            network.AddAnswer(colour ? "spaces" : "bars", {1, static_cast<int>(head.size()) / labels, labels}, head, 1);
        }
        const std::string name = "ctc" + std::to_string(++count);
        const LVX_CTCModelWrapper wrapper(folder.Add(name, network.Write({1, 1, 32, 256}),
                                                     R"({"Kind": "ctc", "InputWidth": 256, "InputHeight": 32})"));
        const SymbolPicture picture = MakePicture(symbol, {.modulePixels = 2}, random);
        const SymbolZone zone(picture, BFG_LINEAR);
        return DecodeBarcodeByCTC(modelFormats, code.format, ToMatrix(picture.image), *zone.area, wrapper, {});
    }

    const ModelFolder folder{"ctc"};
    int count = 0;
};

TEST_F(SequenceModel, WidthsGiveTheText) {
    constexpr int kFourWidths = 5, kTwoWidths = 3;
    for (const auto& [format, labels] : std::initializer_list<std::pair<uint64_t, int>>{
             {BF_CODE_128, kFourWidths}, {BF_EAN_13, kFourWidths}, {BF_CODE_39, kTwoWidths}}) {
        const LinearCode& code = GetLinearCode(format);
        const auto result = Read(code, format, labels);
        ASSERT_TRUE(result) << code.name;
        EXPECT_EQ(result->text, code.text);
        EXPECT_GE(result->confidence, 50) << code.name;
        EXPECT_EQ(result->resultPoints.size(), 4u);
        EXPECT_FALSE(Read(code, format, labels + 1)) << code.name;  // a head of another shape
    }
}

CTCElements ElementsOf(const std::vector<int>& widths) {
    CTCElements elements;
    for (int width : widths) elements.push_back({width, 9, 0, 0, static_cast<int>(elements.size())});
    return elements;
}

TEST(CTCElements, OneWrongWidthOfACharacterIsRepaired) {
    std::mt19937 random(1);
    const std::vector<int> widths = MeasureWidths(DrawSymbol(GetLinearCode(BF_CODE_128).request), 1, 0, random);
    for (size_t wrong : {size_t(2), size_t(14)}) {
        CTCElements elements = ElementsOf(widths);
        elements[wrong] = {widths[wrong] + 1, 6, widths[wrong], 4, 0};
        EXPECT_EQ(RepairCode128Widths(elements), wrong >= 6) << wrong;  // not in the start character
        EXPECT_EQ(elements[wrong].width == widths[wrong], wrong >= 6) << wrong;
    }
}

}  // namespace
}  // namespace orvane::lvx
