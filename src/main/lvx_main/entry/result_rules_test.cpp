#include <gtest/gtest.h>

#include <algorithm>
#include <climits>
#include <memory>

#include "main/lvx_main/entry/candidate_choice.h"
#include "main/lvx_main/entry/linear_result_merge.h"
#include "main/lvx_main/entry/result_dedup.h"
#include "main/lvx_main/entry/result_validation.h"
#include "platform/imaging/image_data.h"
#include "platform/imaging/ov_transform.h"

// What becomes of a zone's and a page's results before the application sees them.
namespace orvane::lvx {
namespace {

struct Barcode {
    uint64_t format;
    std::string text;
    int confidence = 90;
    OVRect_<int> box{0, 0, 100, 40};
    int regionLeft = 0;  // where its region begins on the page
    bool readsDown = false;
};

OVRef<DecodeBarcodeObject> Make(const Barcode& b) {
    using matrixcore::ResultPoint;
    std::vector<OVRef<ResultPoint>> points;
    const int right = b.box.x + b.box.width, bottom = b.box.y + b.box.height;
    for (const auto& [x, y] : {std::pair{b.box.x, b.box.y}, {right, b.box.y}, {right, bottom}, {b.box.x, bottom}}) {
        points.push_back(MakeOVRefOfObject<ResultPoint>(x, y));
    }
    if (b.readsDown) std::rotate(points.begin(), points.begin() + 1, points.end());
    OVRef<matrixcore::Result> result =
        MakeOVRefOfObject<matrixcore::Result>(b.text, OVRef<OVArray<unsigned char>>(), OVRef<OVArray<unsigned char>>(),
                                              points, b.format, matrixcore::ResultSize{2, b.box.width, b.box.height});
    result->confidence = b.confidence;
    const double pageToRegion[9] = {1, 0, -double(b.regionLeft), 0, 1, 0, 0, 0, 1};
    auto info = MakeOVRefOfObject<OVRegionImageInfo>(OVRef<OVMatrix>(), pageToRegion);
    return MakeOVRefOfObject<DecodeBarcodeObject>(info, result, false);
}

SectionOutputStruct MakeOutput(const std::vector<Barcode>& barcodes) {
    SectionOutputStruct output("", nullptr, nullptr);
    for (const Barcode& barcode : barcodes) output.PushBackSectionResult(OST_DECODING, Make(barcode));
    return output;
}

std::vector<std::string> TextsOf(const SectionOutputStruct& output) {
    std::vector<std::string> texts;
    for (const OVRef<OVRegionObject>& result : output.GetSectionResults(OST_DECODING)) {
        texts.push_back(dynamic_cast<const DecodeBarcodeObject&>(*result).payload.text);
    }
    return texts;
}

using Texts = std::vector<std::string>;

TEST(CandidateChoice, PicksTheBestSupportedResult) {
    struct Case {
        const char* name;
        std::vector<Barcode> candidates;
        int zoneGroups;
        const char* text;
    };
    for (const Case& c : std::vector<Case>{
             {"two agree",
              {{BF_CODE_128, "BBBB", 90}, {BF_CODE_128, "AAAA", 90}, {BF_CODE_128, "AAAA", 90}},
              1,
              "AAAA"},
             {"surest", {{BF_CODE_128, "AAAA", 40}, {BF_CODE_128, "BBBB", 90}}, 1, "BBBB"},
             {"Industrial 2 of 5 in a Code 39", {{BF_INDUSTRIAL_25, "1234", 80}, {BF_CODE_39, "XY", 60}}, 1, "XY"},
             {"PDF417 without agreement", {{BF_PDF417, "first", 40}, {BF_PDF417, "second", 90}}, BFG_PDF417, "first"},
             {"PDF417 beyond doubt", {{BF_PDF417, "first", 40}, {BF_PDF417, "second", 100}}, BFG_PDF417, "second"},
         }) {
        std::vector<OVRef<LVXDecodeResultAndTransformMat>> records;
        for (const Barcode& candidate : c.candidates) {
            records.push_back(MakeOVRefOfObject<LVXDecodeResultAndTransformMat>());
            records.back()->result = Make(candidate);
        }
        const auto chosen = ChooseCandidateResult(records, BarcodeFormatContainer(c.zoneGroups));
        EXPECT_EQ(chosen->result->payload.text, c.text) << c.name;
    }
}

TEST(ResultValidation, FollowsTaskAndSpecification) {
    const auto validate = [](const Barcode& barcode, const std::vector<std::string>& formats, auto&& change) {
        LVX_BarcodeReaderTaskSetting task;
        task.SetBarcodeFormatIds(formats);
        for (LVX_BarcodeFormatSpecification* specification : task.GetFormatSpecifications()) change(*specification);
        const auto object = Make(barcode);
        const int answer = ValidateDecodedBarcode(*object, task);
        EXPECT_EQ(ValidateDecodedBarcode(*object, task), VA_SHORT_OR_REPEATED);
        return answer;
    };
    const auto nothing = [](LVX_BarcodeFormatSpecification&) {};
    EXPECT_EQ(validate({BF_QR_CODE, "a"}, {"BF_QR_CODE"}, nothing), VA_ACCEPTED);
    EXPECT_EQ(validate({BF_QR_CODE, "a"}, {"BF_CODE_39"}, nothing), VA_REFUSED);
    EXPECT_EQ(validate({BF_CODE_39, "ab"}, {"BF_CODE_39"}, nothing), VA_SHORT_OR_REPEATED);
    EXPECT_EQ(validate({BF_TWO_DIGIT_ADD_ON, "12"}, {"BF_EAN_13"}, nothing), VA_ACCEPTED);
    EXPECT_EQ(validate({BF_EAN_13, "0123456789012"}, {"BF_UPC_A"}, nothing), VA_REFUSED);
    EXPECT_EQ(validate({BF_QR_CODE, "a", 29}, {"BF_QR_CODE"}, nothing), VA_REFUSED);
    const auto digits = [](LVX_BarcodeFormatSpecification& s) { s.SetBarcodeTextRegExPattern("[0-9]+"); };
    EXPECT_EQ(validate({BF_QR_CODE, "12a"}, {"BF_QR_CODE"}, digits), VA_REFUSED);
    EXPECT_EQ(validate({BF_QR_CODE, "12"}, {"BF_QR_CODE"}, digits), VA_ACCEPTED);
    const auto wide = [](LVX_BarcodeFormatSpecification& s) { s.widthToHeightRatioBounds = {{3.f, 4.f}}; };
    EXPECT_EQ(validate({BF_QR_CODE, "12"}, {"BF_QR_CODE"}, wide), VA_REFUSED);
    const auto upright = [](LVX_BarcodeFormatSpecification& s) { s.barcodeAngleRangeArray = {{350, 358, {0, 360}}}; };
    EXPECT_EQ(validate({BF_QR_CODE, "12"}, {"BF_QR_CODE"}, upright), VA_ACCEPTED);
    EXPECT_EQ(validate({.format = BF_QR_CODE, .text = "12", .readsDown = true}, {"BF_QR_CODE"}, upright), VA_REFUSED);
}

TEST(ResultDedup, LeavesOneResultOnEachPlaceInOrder) {
    LVX_BarcodeReaderTaskSetting task;
    auto output = MakeOutput({{BF_QR_CODE, "lower left", 90, {0, 500, 100, 100}},
                              {BF_QR_CODE, "upper right", 90, {500, 10, 100, 100}},
                              {BF_QR_CODE, "upper left", 90, {0, 0, 100, 100}},
                              {BF_QR_CODE, "weak", 50, {5, 5, 90, 90}},
                              {BF_QR_CODE, "surest", 95, {500, 500, 100, 100}}});
    CleanAndOrderResults(output, task);
    EXPECT_EQ(TextsOf(output), (Texts{"surest", "upper left", "upper right", "lower left"}));

    auto addOn = MakeOutput({{BF_EAN_13, "4006381333931", 90}, {BF_TWO_DIGIT_ADD_ON, "12", 90, {60, 5, 30, 30}}});
    CleanAndOrderResults(addOn, task);
    EXPECT_EQ(TextsOf(addOn), Texts{"4006381333931"});

    auto twoRegions = MakeOutput({{BF_QR_CODE, "a", 90, {10, 0, 50, 50}, 300},
                                  {BF_QR_CODE, "b", 80, {10, 0, 50, 50}, 200},
                                  {BF_QR_CODE, "a again", 70, {110, 0, 50, 50}, 200}});
    CleanAndOrderResults(twoRegions, task);
    EXPECT_EQ(TextsOf(twoRegions), (Texts{"a", "b"}));

    auto huge = MakeOutput({{BF_QR_CODE, "a", 90, {0, 0, 60000, 60000}}, {BF_QR_CODE, "b", 91, {0, 0, 50000, 50000}}});
    CleanAndOrderResults(huge, task);
    EXPECT_EQ(TextsOf(huge), Texts{"b"});
}

TEST(ResultDedup, KindAndSupportDecideWhichOneGoes) {
    const OVRect_<int> onPage{10, 10, 100, 40};
    struct Case {
        const char* name;
        std::vector<Barcode> results;
        Texts texts;
    };
    for (const Case& c : std::vector<Case>{
             {"composite", {{BF_EAN_13, "ean", 95}, {BF_GS1_COMPOSITE, "whole", 40}}, {"whole"}},
             {"patch code", {{BF_PATCHCODE, "T", 95, onPage}, {BF_CODE_39, "39", 40, onPage}}, {"39"}},
             {"patch code without a place", {{BF_PATCHCODE, "T", 95}, {BF_CODE_39, "39", 40}}, {"T", "39"}},
             {"pharmacode", {{BF_PHARMACODE_ONE_TRACK, "7", 95}, {BF_CODE_39, "39", 30}}, {"39"}},
             {"pharmacode beside a doubtful code", {{BF_PHARMACODE_ONE_TRACK, "7", 95}, {BF_CODE_39, "39", 29}}, {"7"}},
             {"pharmacodes", {{BF_PHARMACODE_TWO_TRACK, "2", 30}, {BF_PHARMACODE_ONE_TRACK, "1", 95}}, {"2"}},
             {"equal support", {{BF_CODE_39, "earlier"}, {BF_CODE_39, "later"}}, {"later"}},
             {"three on one place", {{BF_CODE_39, "a", 70}, {BF_CODE_39, "b", 90}, {BF_CODE_39, "c", 80}}, {"b"}},
         }) {
        auto output = MakeOutput(c.results);
        CleanAndOrderResults(output, LVX_BarcodeReaderTaskSetting());
        EXPECT_EQ(TextsOf(output), c.texts) << c.name;
    }
}

TEST(ResultDedup, KeepsTheFirstOnesThatTheSpecificationExpects) {
    LVX_BarcodeReaderTaskSetting task;
    for (LVX_BarcodeFormatSpecification* each : task.GetFormatSpecifications()) each->expectedBarcodesCount = 2;
    auto output = MakeOutput({{BF_QR_CODE, "a", 50, {0, 0, 50, 50}},
                              {BF_QR_CODE, "b", 60, {100, 0, 50, 50}},
                              {BF_AZTEC, "other format", 40, {200, 0, 50, 50}},
                              {BF_QR_CODE, "c", 99, {300, 0, 50, 50}}});
    CleanAndOrderResults(output, task);
    EXPECT_EQ(TextsOf(output), (Texts{"b", "a", "other format"}));
}

TEST(ResultDedup, PagesOfAFileStayInOrder) {
    SectionOutputStruct output("", nullptr, nullptr);
    for (int page : {2, 1}) {
        const auto image = MakeOVRefOfObject<OVMatrix>(1, 1, OVMatrix::k8U);
        image->SetImageTag(std::make_shared<basic_structures::CFileImageTag>(page));
        const auto result = Make({BF_QR_CODE, std::to_string(page), 40 * page, {100 * page, 0, 50, 50}});
        result->SetSourceImageObject(MakeOVRefOfObject<OVSourceImageObject>(image, 0));
        output.PushBackSectionResult(OST_DECODING, result);
    }
    CleanAndOrderResults(output, LVX_BarcodeReaderTaskSetting());
    EXPECT_EQ(TextsOf(output), (Texts{"1", "2"}));
}

TEST(LinearResultMerge, JoinsPartsAndAddOns) {
    constexpr int kWidth = 400, kHeight = 200;
    const auto binary = MakeOVRefOfObject<OVMatrix>(kHeight, kWidth, OVMatrix::k8U);
    for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < kWidth; x += 4) binary->ptr(y)[x] = binary->ptr(y)[x + 1] = 255;
    }
    struct Case {
        const char* name;
        std::vector<Barcode> results;
        Texts texts;
    };
    for (const Case& c : std::vector<Case>{
             {"bars between two parts",
              {{BF_CODE_128, "abcd", 70, {0, 0, 200, 30}}, {BF_CODE_128, "abcd", 80, {0, 60, 200, 30}}},
              {"abcd"}},
             {"two codes side by side",
              {{BF_CODE_128, "abcd", 70, {0, 0, 100, 30}}, {BF_CODE_128, "abcd", 80, {200, 0, 100, 30}}},
              {"abcd", "abcd"}},
             {"two equal labels, and one read again with a box over both",
              {{BF_CODE_128, "abcd", 70, {0, 0, 200, 30}},
               {BF_CODE_128, "abcd", 80, {40, 60, 200, 30}},
               {BF_CODE_128, "abcd", 90, {0, 0, 240, 90}}},
              {"abcd", "abcd"}},
             {"add-on; the same number on the spot and elsewhere",
              {{BF_EAN_13, "4006381333931", 90, {0, 0, 190, 60}},
               {BF_FIVE_DIGIT_ADD_ON, "51234", 90, {200, 10, 100, 50}},
               {BF_EAN_13, "4006381333931", 60, {2, 10, 180, 40}},
               {BF_QR_CODE, "4006381333931", 90, {0, 100, 60, 60}}},
              {"4006381333931-51234", "4006381333931"}},
             {"digits of the code read as an add-on",
              {{BF_EAN_13, "4006381333931", 90, {0, 0, 190, 60}}, {BF_TWO_DIGIT_ADD_ON, "12", 90, {140, 10, 30, 50}}},
              {"4006381333931"}},
             {"digits of the next code read as an add-on",
              {{BF_EAN_13, "4006381333931", 90, {0, 0, 190, 60}},
               {BF_TWO_DIGIT_ADD_ON, "12", 90, {210, 10, 40, 50}},
               {BF_GS1_DATABAR_STACKED, "04503107540029", 90, {210, 0, 100, 60}}},
              {"4006381333931", "04503107540029"}},
             {"number below the code, read as an add-on",
              {{BF_EAN_13, "4006381333931", 90, {0, 0, 190, 60}},
               {BF_TWO_DIGIT_ADD_ON, "12", 90, {90, 62, 16, 20}, 0, true}},
              {"4006381333931"}},
             {"a format that has no parts",
              {{BF_QR_CODE, "abcd", 70, {0, 0, 200, 30}}, {BF_QR_CODE, "abcd", 80, {0, 30, 200, 30}}},
              {"abcd", "abcd"}},
             {"a light line through a Matrix 2 of 5 code",
              {{BF_MATRIX_25, "1234", 70, {0, 0, 200, 30}}, {BF_MATRIX_25, "1234", 80, {0, 33, 200, 30}}},
              {"1234"}},
         }) {
        auto output = MakeOutput(c.results);
        MergeLinearResults(binary, OVTransform::GetIdentityMatrix(), &output);
        EXPECT_EQ(TextsOf(output), c.texts) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
