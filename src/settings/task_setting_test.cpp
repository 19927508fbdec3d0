#include "settings/task_setting.h"

#include <gtest/gtest.h>
#include <json/json.h>

#include <sstream>

#include "platform/base/errorcodes.h"
#include "settings/barcode_stages.h"
#include "settings/parameter_creation.h"

namespace orvane {
namespace {

Json::Value Parse(const std::string& text) {
    Json::Value value;
    std::istringstream(text) >> value;
    return value;
}

std::vector<std::string> NamesOf(const std::vector<LVX_BarcodeFormatSpecification*>& specifications) {
    std::vector<std::string> names;
    for (const auto* specification : specifications) names.push_back(specification->GetName());
    return names;
}

// A template text, read as the framework and the module read it.
struct Template {
    explicit Template(const std::string& text, const std::string& target = "*") {
        code = parameter.InitParameterFromString(text);
        if (code == EC_OK) code = CreateLVXParameters(&parameter, target);
    }
    OV_LMRParameter parameter;
    int code;
};

TEST(TaskSetting, DefaultsGovernEveryFormat) {
    const LVX_BarcodeReaderTaskSetting task;
    EXPECT_EQ(NamesOf(task.GetFormatSpecifications()), (std::vector<std::string>{"bfs1_default", "bfs2_default"}));
    EXPECT_EQ(task.FindFormatSpecification(BF_QR_CODE)->GetName(), "bfs1_default");
    EXPECT_EQ(task.FindFormatSpecification(BF_QR_CODE)->GetMirrorModeValue(), MM_BOTH);
    EXPECT_EQ(task.FindFormatSpecification(BF_CODE_39)->GetName(), "bfs2_default");
    EXPECT_EQ(task.FindFormatSpecification(0)->GetName(), "bfs2_default");
}

TEST(TaskSetting, RefusedValuesLeaveTheOldOnes) {
    const Json::Value before = LVX_BarcodeReaderTaskSetting().GetJsonValue(true);
    struct Case {
        const char* text;
        int code;
    };
    for (const Case& c : std::vector<Case>{
             {R"({"ExpectedBarcodesCount": -1})", EC_VALUE_INVALID},
             {R"({"TextResultOrderModes": []})", EC_VALUE_INVALID},
             {R"({"TextResultOrderModes": {}})", EC_JSON_KIND_INVALID},
             {R"({"DPMCodeReadingModes": [{"Mode": "DPMCRM_AUTO"}, {"BarcodeFormat": "BF_CODE_39"}]})",
              EC_VALUE_INVALID},
             {R"({"BarcodeFormatSpecificationNameArray": []})", EC_VALUE_INVALID},
             {R"({"ExpectedBarcodesCount": 5, "BarcodeFormatIds": ["BF_NOTHING"]})", EC_VALUE_INVALID},
         }) {
        LVX_BarcodeReaderTaskSetting task;
        EXPECT_EQ(task.ReadJson(Parse(c.text)), c.code) << c.text;
        EXPECT_EQ(task.GetJsonValue(true), before) << c.text;
    }
}

TEST(ParameterCreation, DefaultTargetGetsOneDefaultTask) {
    Template t("{}");
    ASSERT_EQ(t.code, EC_OK) << t.parameter.GetErrorString();
    const auto task = GetLVXTaskSetting(t.parameter, "lvx_task_default");
    ASSERT_TRUE(task);
    ASSERT_EQ(task->GetSections().size(), 3u);
    EXPECT_TRUE(GetLocalizeCandidateBarcodesStage(task->GetSection(2))->isDefaultList);
    EXPECT_TRUE(GetDecodeBarcodesStage(task->GetSection(3))->isDefaultList);
    EXPECT_EQ(CreateLVXParameters(&t.parameter, "*"), EC_OK);
    EXPECT_EQ(GetLVXTaskSetting(t.parameter, "lvx_task_default"), task);
}

constexpr const char* kTwoTasks = R"({
    "LumoraTemplates": [{"Name": "T", "TargetROIDefs": ["left", "right"]}],
    "TargetROIDefOptions": [{"Name": "left", "Tasks": ["b"]}, {"Name": "right", "Tasks": ["a", "b"]}],
    "BarcodeReaderTaskSettingOptions": [
        {"Name": 5}, {}, null,
        {"Name": "a", "ExpectedBarcodesCount": 1},
        {"Name": "b", "BarcodeFormatSpecificationNameArray": ["s1", "s2"], "BarcodeFormatIds": ["BF_QR_CODE"],
         "MaxThreadsInOneTask": 1, "SectionArray": [
            {"Section": "RegionPredetection"},
            {"Section": "BarcodeLocalization", "StageArray": [
                {"Stage": "LocalizeCandidateBarcodes", "LocalizationModes": [{"Mode": "LM_LINES"}]}]},
            {"Section": "BarcodeDecoding", "StageArray": [
                {"Stage": "DecodeBarcodes", "DeblurModes": [{"Mode": "DM_SMOOTHING"}]}]}]},
        {"Name": "a", "BaseBarcodeReaderTaskSettingName": "b", "ExpectedBarcodesCount": 2}],
    "BarcodeFormatSpecificationOptions": [
        {"Name": "s2", "MinResultConfidence": 60},
        {"Name": "s1", "BaseBarcodeFormatSpecification": "s2", "MirrorMode": "MM_MIRROR"}]
})";

TEST(ParameterCreation, NamedTasksAreReadWithTheirSpecificationsAndBases) {
    Template t(kTwoTasks, "T");
    ASSERT_EQ(t.code, EC_OK) << t.parameter.GetErrorString();
    const auto a = GetLVXTaskSetting(t.parameter, "a");
    ASSERT_TRUE(a);
    EXPECT_EQ(a->GetExpectedBarcodesCount(), 2);  // the last of that name
    EXPECT_EQ(a->GetBarcodeFormatIds(), BF_QR_CODE);
    EXPECT_EQ(NamesOf(a->GetFormatSpecifications()),
              (std::vector<std::string>{"s1", "s2", "bfs1_default", "bfs2_default"}));
    EXPECT_EQ(a->GetFormatSpecifications()[0]->GetMinResultConfidence(), 60);
    ASSERT_EQ(GetLocalizeCandidateBarcodesStage(a->GetSection(2))->GetLocalizationModes().size(), 1u);
    EXPECT_EQ(GetDecodeBarcodesStage(a->GetSection(3))->GetDeblurModes().front().GetMode(), DM_SMOOTHING);

    // What was written is read as the same settings.
    Json::Value root;
    root["LumoraTemplates"] = t.parameter.GetJsonValue(OV_LMRParameter::LumoraTemplatesKey);
    root["TargetROIDefOptions"] = t.parameter.GetJsonValue(OV_LMRParameter::TargetROIDefOptionsKey);
    root["BarcodeReaderTaskSettingOptions"].append(a->GetJsonValue(false));
    root["BarcodeReaderTaskSettingOptions"].append(GetLVXTaskSetting(t.parameter, "b")->GetJsonValue(false));
    for (const char* name : {"s1", "s2"}) {
        root["BarcodeFormatSpecificationOptions"].append(
            GetLVXFormatSpecification(t.parameter, name)->GetJsonValue(false));
    }
    const Template again(root.toStyledString(), "T");
    ASSERT_EQ(again.code, EC_OK) << again.parameter.GetErrorString();
    EXPECT_EQ(GetLVXTaskSetting(again.parameter, "a")->GetJsonValue(true), a->GetJsonValue(true));
}

TEST(ParameterCreation, TellsWhatIsWrongInATemplate) {
    const std::string target = R"("TargetROIDefOptions": [{"Name": "d", "Tasks": ["a"]}], )";
    struct Case {
        const char* name;
        std::string text;
        int code;
        const char* message;
    };
    for (const Case& c : std::vector<Case>{
             {"unknown task", R"("BarcodeReaderTaskSettingOptions": [{"Name": "b"}])", EC_NAME_IN_ARRAY_INVALID,
              "TargetROIDefOptions[0].Tasks: The name is invalid. a is an invalid name."},
             {"options are no list", R"("BarcodeReaderTaskSettingOptions": {"Name": "a"})", EC_JSON_KIND_INVALID,
              "BarcodeReaderTaskSettingOptions"},
             {"unknown specification",
              R"("BarcodeReaderTaskSettingOptions": [{"Name": "a", "BarcodeFormatSpecificationNameArray": ["s"]}],
                 "BarcodeFormatSpecificationOptions": [{"Name": "t"}])",
              EC_NAME_IN_ARRAY_INVALID, "BarcodeReaderTaskSettingOptions[0].BarcodeFormatSpecificationNameArray: "},
             {"own patterns without a character set",
              R"("BarcodeReaderTaskSettingOptions": [{"Name": "a", "BarcodeFormatSpecificationNameArray": ["s"]}],
                 "BarcodeFormatSpecificationOptions": [
                    {"Name": "patterns", "BarcodeFormatIds": ["BF_NONSTANDARD_BARCODE"], "HeadModuleRatio": "211214"},
                    {"Name": "s", "BaseBarcodeFormatSpecification": "patterns", "StandardFormat": "BF_CODE_128"}])",
              EC_OK, "BarcodeFormatSpecificationOptions[1]: It has no \"Code128Subset\": "},
             {"circle of bases",
              R"("BarcodeReaderTaskSettingOptions": [{"Name": "a", "BaseBarcodeReaderTaskSettingName": "a"}])",
              EC_VALUE_INVALID, "BaseBarcodeReaderTaskSettingName"},
             {"bad mode",
              R"("BarcodeReaderTaskSettingOptions": [{"Name": "a", "TextResultOrderModes": [{"Mode": "X"}]}])",
              EC_VALUE_INVALID, "TextResultOrderModes[0]"},
             {"unknown image parameter",
              R"("BarcodeReaderTaskSettingOptions": [{"Name": "a", "SectionArray": [
                    {"Section": "RegionPredetection"}, {"Section": "BarcodeLocalization"},
                    {"Section": "BarcodeDecoding", "ImageParameterName": "i"}]}])",
              EC_NAME_IN_ARRAY_INVALID, "i is an invalid name."},
         }) {
        const Template t("{" + target + c.text + "}", "d");
        EXPECT_EQ(t.code, c.code) << c.name;
        EXPECT_NE(t.parameter.GetErrorString().find(c.message), std::string::npos)
            << c.name << ": " << t.parameter.GetErrorString();
    }
}

TEST(ParameterCreation, WarnsOfAFilterPatternThatCantBeUsed) {
    const Template t(R"({"TargetROIDefOptions": [{"Name": "d", "Tasks": ["a"],
                             "BarcodeFilteringCondition": {"BarcodeTextRegExPattern": "[0-9"}}],
                         "BarcodeReaderTaskSettingOptions": [{"Name": "a"}]})",
                     "d");
    EXPECT_EQ(t.code, EC_WARNING);
    EXPECT_NE(t.parameter.GetErrorString().find("[0-9"), std::string::npos) << t.parameter.GetErrorString();
}

}  // namespace
}  // namespace orvane
