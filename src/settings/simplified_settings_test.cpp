#include <gtest/gtest.h>

#include <algorithm>
#include <climits>
#include <utility>

#include "platform/base/errorcodes.h"
#include "platform/imaging/parameters/simplified_settings_record.h"
#include "settings/barcode_stages.h"
#include "settings/parameter_creation.h"

namespace orvane {
namespace {

struct DefaultTask {
    DefaultTask() {
        parameter.InitParameterFromString("{}");
        CreateLVXParameters(&parameter, "*");
        task = GetLVXTaskSetting(parameter, GetDefaultTaskSettingName());
        std::fill(std::begin(record.localizationModes), std::end(record.localizationModes), -1);
        std::fill(std::begin(record.deblurModes), std::end(record.deblurModes), -1);
        EXPECT_EQ(task->GetSimplifiedSettings(&record), EC_OK);
    }
    int Update() { return task->UpdateSimplifiedSettings(&record, message, sizeof(message)); }

    OV_LMRParameter parameter;
    OVRef<LVX_BarcodeReaderTaskSetting> task;
    SimplifiedBarcodeReaderSettings record{};
    char message[200] = "";
};

TEST(SimplifiedSettings, UnchangedRecordKeepsEveryArgument) {
    DefaultTask t;
    auto* stage = GetLocalizeCandidateBarcodesStage(t.task->GetSection(2));
    stage->localizationModes[1].scanStride = 9;
    const std::vector<LocalizationModeSetting> before = stage->localizationModes;
    ASSERT_EQ(t.Update(), EC_OK) << t.message;
    EXPECT_EQ(stage->localizationModes, before);

    t.record.localizationModes[0] = LM_CENTRE;
    ASSERT_EQ(t.Update(), EC_OK) << t.message;
    EXPECT_EQ(stage->localizationModes[0].GetMode(), LM_CENTRE);
    EXPECT_TRUE(std::equal(before.begin() + 1, before.end(), stage->localizationModes.begin() + 1));
}

TEST(SimplifiedSettings, ValuesReachEverySpecification) {
    DefaultTask t;
    t.record.barcodeFormatIds = BF_QR_CODE;
    t.record.minBarcodeTextLength = 3;
    t.record.minResultConfidence = 50;
    std::fill(std::begin(t.record.barcodeTextRegExPattern), std::end(t.record.barcodeTextRegExPattern), 'a');
    ASSERT_EQ(t.Update(), EC_OK) << t.message;
    EXPECT_EQ(t.task->GetBarcodeFormatIds(), BF_QR_CODE);
    for (const LVX_BarcodeFormatSpecification* specification : t.task->GetFormatSpecifications()) {
        EXPECT_EQ(specification->GetMinResultConfidence(), 50);
        EXPECT_EQ(specification->barcodeTextLengthRangeArray,
                  std::vector<OV_RangeSetting>{OV_RangeSetting(3, INT_MAX, {0, INT_MAX})});
    }
    ASSERT_EQ(t.task->GetSimplifiedSettings(&t.record), EC_OK);
    EXPECT_EQ(std::string(t.record.barcodeTextRegExPattern), std::string(255, 'a'));
}

TEST(SimplifiedSettings, RangesOfTextLengthsStayValid) {
    constexpr std::pair<int, int> kAnyLength{0, INT_MAX};
    DefaultTask t;
    LVX_BarcodeFormatSpecification& specification = *t.task->GetFormatSpecifications().front();
    specification.SetBarcodeTextLengthRangeArray({{2, 5, kAnyLength}, {4, 12, kAnyLength}});
    t.record.minBarcodeTextLength = 8;
    ASSERT_EQ(t.Update(), EC_OK) << t.message;
    EXPECT_EQ(specification.barcodeTextLengthRangeArray,
              (std::vector<OV_RangeSetting>{{8, 8, kAnyLength}, {8, 12, kAnyLength}}));
}

TEST(SimplifiedSettings, FailuresNameTheirField) {
    struct Case {
        const char* field;
        void (*spoil)(SimplifiedBarcodeReaderSettings&);
    };
    for (const Case& c : std::vector<Case>{
             {"barcodeFormatIds", [](SimplifiedBarcodeReaderSettings& r) { r.barcodeFormatIds = 0; }},
             {"expectedBarcodesCount", [](SimplifiedBarcodeReaderSettings& r) { r.expectedBarcodesCount = -1; }},
             {"maxThreadsInOneTask", [](SimplifiedBarcodeReaderSettings& r) { r.maxThreadsInOneTask = 0; }},
             {"minResultConfidence", [](SimplifiedBarcodeReaderSettings& r) { r.minResultConfidence = 101; }},
             {"minBarcodeTextLength", [](SimplifiedBarcodeReaderSettings& r) { r.minBarcodeTextLength = -1; }},
         }) {
        DefaultTask t;
        c.spoil(t.record);
        EXPECT_EQ(t.Update(), EC_VALUE_INVALID) << c.field;
        const std::string start = std::string("SimplifiedBarcodeReaderSettings: ") + c.field + ": ";
        EXPECT_EQ(std::string(t.message).rfind(start, 0), 0u) << t.message;
    }

    DefaultTask t;  // a refused mask doesn't keep the rest back
    t.record.barcodeFormatIds = 0;
    t.record.expectedBarcodesCount = 4;
    EXPECT_NE(t.Update(), EC_OK);
    EXPECT_EQ(t.task->GetBarcodeFormatIds(), BF_DEFAULT);
    EXPECT_EQ(t.task->GetExpectedBarcodesCount(), 4);
    EXPECT_EQ(t.task->UpdateSimplifiedSettings(nullptr, t.message, sizeof(t.message)), EC_NULL_ARGUMENT);
}

}  // namespace
}  // namespace orvane
