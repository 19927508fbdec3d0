#include "decode/modes/deblur_result_selection.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "decode/images/scaled_image_step.h"
#include "pipeline/decoded_barcode.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

using matrixcore::Result;
using matrixcore::ResultPoint;

struct Code {
    uint64_t format;
    std::string text;
    int confidence;
    int left = 10, width = 95;  // pixels in the region
};

OVRef<Result> MakeResult(const Code& code, double scale = 1) {
    std::vector<OVRef<ResultPoint>> corners;
    const int right = code.left + code.width;
    for (const OVPoint_<int>& p : OVQuadPoints{{{code.left, 20}, {right, 20}, {right, 60}, {code.left, 60}}}) {
        corners.push_back(MakeOVRefOfObject<ResultPoint>(float(p.x * scale), float(p.y * scale)));
    }
    auto result = MakeOVRefOfObject<Result>(code.text, nullptr, nullptr, corners, code.format,
                                            matrixcore::ResultSize{1, code.width, 40});
    result->confidence = code.confidence;
    return result;
}

struct HandedBack {
    std::string text, bytes;
    int right = 0;
    size_t parts = 0;
    int confidence = 0;
};

// The second result is read in an image of twice the size.
class Selection {
public:
    Selection() {
        wrapper->localizedBarcode =
            MakeOVRefOfObject<LocalizedBarcodeObject>(LVX_CodeArea(200, 100), BF_ALL, OVRef<OVRegionImageInfo>(), 2);
        wrapper->grayImageRecords = {{1, {1, 7, {}}}};
        OVTransform::AddScaleTimeToOperateMat(*doubled, 2, 2);
    }
    void Add(const Code& code, const std::vector<OVRef<Result>>& attached = {}) {
        const bool isSecond = records.size() == 1;
        const OVRef<Result> result = MakeResult(code, isSecond ? 2 : 1);
        result->attachedObjects = attached;
        records.emplace_back(result, MakeOVRefOfObject<OVMatrix>(200, 400, OVMatrix::k8U), isSecond ? *doubled : *same);
    }
    HandedBack Run() {
        HandBackBestResult(*wrapper, *processor, records);
        const OVRef<DecodeBarcodeObject> barcode = processor->GetEntityData(false);
        if (!barcode) return {};
        const auto& bytes = barcode->payload.bytes;
        return {barcode->payload.text, bytes ? std::string(bytes->data(), bytes->data() + bytes->size()) : "",
                barcode->GetVertices()[1].x, barcode->extendedResults.size() - 1, barcode->GetConfidence()};
    }

    OVRef<DW_DeblurModes> wrapper = MakeOVRefOfObject<DW_DeblurModes>();
    OVRef<DP_DeblurModes> processor = MakeOVRefOfObject<DP_DeblurModes>(OVRef<OVSourceImageObject>());
    OVRef<OVMatrix> same = OVTransform::GetIdentityMatrix(), doubled = OVTransform::GetIdentityMatrix();
    std::vector<DecodeResultImageRecord> records;
};

const Code kEan13{BF_EAN_13, "4006381333931", 60};
const Code kAddOn{BF_TWO_DIGIT_ADD_ON, "12", 80, 114, 20};

TEST(DeblurResultSelection, AddOnBesideItsCodeIsJoined) {
    Selection selection;
    selection.Add(kEan13);
    selection.Add(kAddOn);
    const HandedBack barcode = selection.Run();
    EXPECT_EQ(barcode.text, "4006381333931-12");
    EXPECT_EQ(barcode.bytes, "400638133393112");
    EXPECT_EQ(barcode.parts, 2u);
    EXPECT_NEAR(barcode.right, 134, 1) << "reaches over the add-on";
    EXPECT_EQ(selection.wrapper->localizedBarcode->networkCheckState, NCS_CONFIRMED);
    EXPECT_TRUE(selection.wrapper->grayImageRecords.empty());
}

TEST(DeblurResultSelection, WithoutAPair) {
    struct Case {
        const char* name;
        std::vector<Code> codes;
        std::string text;
    };
    for (const Case& c : std::vector<Case>{
             {"doubtful add-on", {kEan13, {BF_TWO_DIGIT_ADD_ON, "12", 50, 114, 20}}, "4006381333931"},
             {"add-on on the code", {kEan13, {BF_TWO_DIGIT_ADD_ON, "12", 55, 40, 20}}, "4006381333931"},
             {"add-on of the next code", {kEan13, {BF_TWO_DIGIT_ADD_ON, "12", 80, 170, 20}}, "4006381333931"},
             {"surest code", {{BF_CODE_128, "a", 40}, {BF_CODE_39, "B", 70}, {BF_CODE_39, "C", 50}}, "B"},
             {"surer code beside a pair that isn't one",
              {{BF_CODE_128, "a", 90}, {BF_TWO_DIGIT_ADD_ON, "12", 80, 40, 20}, {BF_EAN_8, "96385074", 45}},
              "a"},
             {"lone add-on", {{BF_FIVE_DIGIT_ADD_ON, "52495", 95}}, "52495"},
             {"add-on seen in another code",
              {{BF_FIVE_DIGIT_ADD_ON, "17822", 84}, {BF_PHARMACODE_ONE_TRACK, "110725", 83}},
              "110725"},
             {"clear add-on that passes for another code",
              {{BF_TWO_DIGIT_ADD_ON, "57", 96}, {BF_PHARMACODE_ONE_TRACK, "169", 90}},
              "57"},
             {"add-on that passes for a longer code", {{BF_TWO_DIGIT_ADD_ON, "57", 84}, {BF_CODE_11, "11", 83}}, "57"},
         }) {
        Selection selection;
        for (const Code& code : c.codes) selection.Add(code);
        EXPECT_EQ(selection.Run().text, c.text) << c.name;
    }
}

TEST(DeblurResultSelection, PiecesOfAWholeReadingGo) {
    Selection selection;
    selection.Add({BF_EAN_13, "4006381333931", 99});
    selection.Add({BF_TWO_DIGIT_ADD_ON, "34", 90, 114, 20});
    selection.Add({BF_EAN_13, "4006381333931-12", 80}, {MakeResult(kEan13), MakeResult(kAddOn)});
    EXPECT_EQ(selection.Run().text, "4006381333931-34") << "the add-on that was read alone is surer";
    EXPECT_EQ(selection.records.size(), 1u);
}

// Else a reading without the add-on, from another zone, would win.
TEST(DeblurResultSelection, AWholeReadingIsAsSureAsTheSameDigitsAlone) {
    struct Case {
        const char *name, *text;
        int confidence, expected;
    };
    for (const Case& c : std::vector<Case>{{"the same digits", "4006381333931", 70, 64},
                                           {"the same digits, hardly read as well", "4006381333931", 40, 40},
                                           {"other digits", "4006381333900", 70, 20}}) {
        Selection selection;
        selection.Add({BF_EAN_13, c.text, c.confidence});
        selection.Add({BF_EAN_13, "4006381333931-12", 20},
                      {MakeResult({BF_EAN_13, "4006381333931", 20}), MakeResult({BF_TWO_DIGIT_ADD_ON, "12", 64})});
        EXPECT_EQ(selection.Run().confidence, c.expected) << c.name;
    }
}

TEST(DeblurResultSelection, NothingRead) {
    Selection selection;
    EXPECT_EQ(selection.Run().text, "");
    EXPECT_EQ(selection.wrapper->localizedBarcode->linearDeblurVerdict, 7);
    EXPECT_EQ(selection.wrapper->localizedBarcode->networkCheckState, NCS_NOT_RUN);
}

}  // namespace
}  // namespace orvane::lvx
