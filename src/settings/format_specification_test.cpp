#include "settings/format_specification.h"

#include <gtest/gtest.h>
#include <json/json.h>

#include <sstream>

#include "platform/base/errorcodes.h"

namespace orvane {
namespace {

Json::Value Parse(const std::string& text) {
    Json::Value value;
    std::istringstream(text) >> value;
    return value;
}

TEST(FormatSpecification, EveryKeyIsReadAndWrittenBack) {
    const Json::Value text = Parse(R"({
        "Name": "all", "AllModuleDeviation": 2, "BarcodeZoneMinDistanceToImageBorders": 3,
        "EnableDataMatrixECC000-140": 1, "EnableQRCodeModel1": 1, "FindUnevenModuleBarcode": 0,
        "MinQuietZoneWidth": 5, "MinResultConfidence": 40, "RequireStartStopChars": 0,
        "ReturnPartialBarcodeValue": 0, "VerifyCheckDigit": 1, "EnableAddOnCode": 1,
        "IncludeTrailingCheckDigit": 1, "IncludeImpliedAI01": 1, "ExpectedBarcodesCount": 7,
        "HasVerticalQuietZone": 0, "AustralianPostEncodingTable": "N", "BarcodeTextRegExPattern": "[0-9]+",
        "Code128Subset": "B", "HeadModuleRatio": "1:2", "StandardFormat": "x", "TailModuleRatio": "2:1",
        "MirrorMode": "MM_MIRROR", "MSICodeCheckDigitCalculation": "MSICCDC_MOD_11",
        "BarcodeFormatIds": ["BF_CODE_39", "BF_QR_CODE"], "PartitionModes": ["PM_WHOLE_BARCODE"],
        "DataMatrixSizeOptions": ["DMS_SQUARE_10_10", "DMS_DMRE_8_48"],
        "BarcodeAngleRangeArray": [{"MinValue": 10, "MaxValue": 20}],
        "BarcodeBytesLengthRangeArray": [{"MinValue": 1, "MaxValue": 2}],
        "BarcodeTextLengthRangeArray": [{"MinValue": 3, "MaxValue": 4}, {"MinValue": 8, "MaxValue": 9}],
        "BarcodeHeightRangeArray": [{"MinValue": 5, "MaxValue": 6}],
        "BarcodeWidthRangeArray": [{"MinValue": 7, "MaxValue": 8}],
        "BarcodeZoneBarCountRangeArray": [{"MinValue": 9, "MaxValue": 10}],
        "ModuleSizeRangeArray": [{"MinValue": 2, "MaxValue": 4}],
        "BarcodeZoneWidthToHeightRatioRangeArray": [{"MinValue": 50, "MaxValue": 250}],
        "BarcodeComplementModes": [{"Mode": "BCM_GENERAL"}],
        "DeformationResistingModes": [{"Mode": "DRM_DEWRINKLE", "Level": 3}],
        "PatchCodeSearchingMargins": {"Left": 10, "Top": 11, "Right": 12, "Bottom": 13, "MeasuredByPercentage": 0}
    })");
    LVX_BarcodeFormatSpecification specification;
    ASSERT_EQ(specification.ReadJson(text), EC_OK);
    EXPECT_EQ(specification.GetBarcodeFormatIds(), BF_CODE_39 | BF_QR_CODE);
    EXPECT_EQ(specification.widthToHeightRatioBounds, (std::vector<std::pair<float, float>>{{0.5f, 2.5f}}));
    EXPECT_TRUE(specification.GetTextRegex()->Matches("12"));

    const Json::Value written = specification.GetJsonValue(false);
    for (const std::string& key : text.getMemberNames()) {
        EXPECT_TRUE(written.isMember(key)) << key;
    }
    LVX_BarcodeFormatSpecification again;
    ASSERT_EQ(again.ReadJson(written), EC_OK);
    EXPECT_EQ(again.GetJsonValue(true), specification.GetJsonValue(true));
    EXPECT_EQ(LVX_BarcodeFormatSpecification().GetJsonValue(false), Json::Value());
}

TEST(FormatSpecification, RefusedValuesLeaveTheOldOnes) {
    for (const char* text :
         {R"({"MinResultConfidence": 101})", R"({"MinResultConfidence": "30"})", R"({"MirrorMode": "MM_UPSIDE_DOWN"})",
          R"({"BarcodeFormatIds": ["BF_NOTHING"]})",
          R"({"BarcodeAngleRangeArray": [{"MinValue": 0, "MaxValue": 361}]})", R"({"BarcodeAngleRangeArray": {}})",
          R"({"BarcodeAngleRangeArray": [{"MinValue": 50, "MaxValue": 5}]})",
          R"({"BarcodeWidthRangeArray": [{"MinValue": 50, "MaxValue": 5}]})",
          R"({"DataMatrixSizeOptions": ["DMS_SQUARE_9_9"]})", R"({"ExpectedBarcodesCount": 0})"}) {
        LVX_BarcodeFormatSpecification specification;
        const int code = specification.ReadJson(Parse(text));
        EXPECT_TRUE(code == EC_VALUE_INVALID || code == EC_JSON_KIND_INVALID) << text << ": " << code;
        EXPECT_EQ(specification.GetJsonValue(true), LVX_BarcodeFormatSpecification().GetJsonValue(true)) << text;
    }
}

}  // namespace
}  // namespace orvane
