/*
 * Checks how a settings text turns into parameter objects: what an empty text falls back on, which
 * code and message a bad one yields, and how an element inherits from its base. Whole texts go
 * through InitParameterFromString, while the tests on bases hand a parsed list to AddParameter,
 * with NamedNumber as a small element of two numbers. Each case that needs an OV_LMRParameter gets
 * a fresh one, so neither elements nor errors carry over. The sets of barcode formats are tested
 * on their own at the end.
 */
#include "platform/imaging/parameters/lmr_parameter.h"

#include <gtest/gtest.h>
#include <json/json.h>

#include "platform/base/errorcodes.h"
#include "platform/imaging/parameters/image_stages.h"

namespace orvane {
namespace {

TEST(LMRParameter, EmptyTextHasATemplateForTheWholePage) {
    OV_LMRParameter parameter;
    ASSERT_EQ(parameter.InitParameterFromString("{}"), EC_OK);
    const auto definitions = parameter.GetRelatedTargetROIDefs(parameter.GetFirstLMRName());
    // Stops the test here, since the checks below index the first definition.
    ASSERT_EQ(definitions.size(), 1u);
    EXPECT_TRUE(definitions[0]->IsDefault());
    EXPECT_EQ(parameter.GetTaskNames(1, "*"), std::vector<std::string>{"lvx_task_default"});
    // The corners are pixels inside the image, so a page of 200 by 100 ends at (199, 99), not at
    // (200, 100).
    EXPECT_EQ(definitions[0]->CalcTargetQuad(200, 100).GetVertices()[2], OVPoint_<int>(199, 99));
}

TEST(LMRParameter, ReportsWhatIsWrongInAText) {
    struct Case {
        const char* name;
        const char* text;
        int code;
        const char* message;
    };
    // The code and the message are separate results. An unknown name in "Tasks" leaves the code at
    // EC_OK and still has to show up in the text. Where a misspelt key stands beside a wrong kind,
    // the code is that of the wrong kind, but the message must name the misspelt key too, because
    // it may explain the failure.
    for (const Case& c : std::vector<Case>{
             {"no JSON", "{", EC_JSON_KIND_INVALID, ""},
             {"a list", "[]", EC_JSON_KIND_INVALID, ""},
             {"comment", "{ /* why */ }", EC_OK, ""},
             {"misspelt key", R"({"LumoraTemplate": []})", EC_WARNING, "LumoraTemplate: "},
             {"unknown definition", R"({"LumoraTemplates": [{"Name": "a", "TargetROIDefs": ["b"]}]})",
              EC_NAME_IN_ARRAY_INVALID, "b is an invalid name."},
             {"double name", R"({"TargetROIDefOptions": [{"Name": "a"}, {"Name": "a"}]})", EC_VALUE_INVALID, "twice"},
             {"empty region", R"({"TargetROIDefOptions": [{"Name": "a", "Region": {"Left": 60, "Right": 50}}]})",
              EC_VALUE_INVALID, "TargetROIDefOptions[0].Region"},
             {"wrong kind", R"({"LumoraTemplates": [{"Name": "a", "Timeout": "soon"}]})", EC_JSON_KIND_INVALID,
              "LumoraTemplates[0].Timeout"},
             {"misspelt key beside a wrong kind", R"({"LumoraTemplates": [{"Timeuot": 1, "Timeout": "soon"}]})",
              EC_JSON_KIND_INVALID, "LumoraTemplates[0].Timeuot"},
             {"no list of tasks", R"({"TargetROIDefOptions": [{"Name": "a", "Tasks": ["b"]}]})", EC_OK,
              "TargetROIDefOptions[0].Tasks: b is an invalid name"},
             {"no list of specifications",
              R"({"BarcodeReaderTaskSettingOptions": [{"Name": "a", "BarcodeFormatSpecificationNameArray": ["b"]}]})",
              EC_OK, "BarcodeReaderTaskSettingOptions[0].BarcodeFormatSpecificationNameArray: b is an invalid name"},
             {"out of range", R"({"GlobalParameter": {"ImageDimension": 0}})", EC_VALUE_INVALID, "ImageDimension"},
             {"unknown stage", R"({"ImageParameterOptions": [{"Name": "a", "StageArray": [{"Stage": "Nothing"}]}]})",
              EC_VALUE_INVALID, "StageArray[0]"},
         }) {
        OV_LMRParameter parameter;
        EXPECT_EQ(parameter.InitParameterFromString(c.text), c.code) << c.name;
        // An empty message is found in every string, so the cases with "" check the code alone.
        EXPECT_NE(parameter.GetErrorString().find(c.message), std::string::npos)
            << c.name << ": " << parameter.GetErrorString();
    }
}

TEST(LMRParameter, TellsWhatNothingUses) {
    OV_LMRParameter parameter;
    // Being used can be indirect. "base" is named only by the task "own" and "usual" only by the
    // specification "strict", yet neither is reported. "DefaultImageParameter" isn't reported
    // either, although no section here names it.
    EXPECT_EQ(parameter.InitParameterFromString(R"({
        "LumoraTemplates": [{"Name": "a", "TargetROIDefs": ["page", "nothing"]}],
        "TargetROIDefOptions": [{"Name": "page", "Tasks": ["own"]}, {"Name": "nothing"}],
        "BarcodeReaderTaskSettingOptions": [
            {"Name": "own", "BaseBarcodeReaderTaskSettingName": "base"}, {"Name": "other"},
            {"Name": "base", "BarcodeFormatSpecificationNameArray": ["strict"],
             "SectionArray": [{"Section": "RegionPredetection", "ImageParameterName": "sharp"}]}],
        "BarcodeFormatSpecificationOptions": [
            {"Name": "loose"}, {"Name": "strict", "BaseBarcodeFormatSpecification": "usual"}, {"Name": "usual"}],
        "ImageParameterOptions": [{"Name": "DefaultImageParameter"}, {"Name": "sharp"}, {"Name": "dull"}]})"),
              EC_OK);
    // The whole string is compared, so the order counts as well: regions, tasks, specifications,
    // image parameters. The indexes are places in each list of the text, such as 1 for "nothing"
    // and 2 for "dull".
    EXPECT_EQ(
        parameter.GetErrorString(),
        "TargetROIDefOptions[1]: It has no \"Tasks\": nothing is read there.\n"
        "BarcodeReaderTaskSettingOptions[1]: No template uses this task.\n"
        "BarcodeFormatSpecificationOptions[0]: No task names it in its \"BarcodeFormatSpecificationNameArray\": it "
        "has no effect.\n"
        "ImageParameterOptions[2]: No section names it as its \"ImageParameterName\": it has no effect.");
}

TEST(LMRParameter, DefaultImageParameterIsReplacedStageByStage) {
    OV_LMRParameter parameter;
    ASSERT_EQ(parameter.InitParameterFromString(R"({"ImageParameterOptions": [{"Name": "DefaultImageParameter",
        "StageArray": [{"Stage": "TransformGrayscale", "GrayscaleTransformationModes": [{"Mode": "GTM_INVERTED"}]}]}]})"),
              EC_OK)
        << parameter.GetErrorString();
    // The section owns no grayscale or scaling stage, so both lookups below have to go on to the
    // image parameter that it names.
    OV_RegionPredetectionSection section(&parameter);
    section.SetImageParameterName("DefaultImageParameter");
    auto* transform = GetStageAs<OV_TransformGrayscaleStage>(&section);
    auto* scale = GetStageAs<OV_ScaleImageStage>(&section);
    ASSERT_TRUE(transform && scale);
    EXPECT_EQ(transform->GetGrayscaleTransformationModes()[0].GetMode(), GTM_INVERTED);
    // The text doesn't mention this stage, so its value shows that replacing one stage leaves the
    // others of the default in place.
    EXPECT_EQ(scale->GetImageScaleSetting()->GetEdgeLengthThreshold(), 2560);
}

// A minimal element with a base: "A" and "B" each take 0 to 9, and "Base" names the element that
// supplies what is left out.
class NamedNumber : public OV_ParaWithBaseName {
public:
    void BindSetter() override {
        // Binds "Name". Without it the key would count as unknown and the element would stay
        // nameless.
        OV_ParaWithBaseName::BindSetter();
        BindStringSetter({{"Base", [this](const std::string& name) { return SetBaseName(name); }}});
        BindIntSetter({{"A",
                        [this](int value) {
                            return CommonIntSetter(a, value, {0, 9}, "A");
                        }},
                       {"B", [this](int value) {
                            return CommonIntSetter(b, value, {0, 9}, "B");
                        }}});
    }
    // Both start at 0, so a 3 in an element that sets no "B" can only come from its base.
    int a = 0, b = 0;
};

TEST(LMRParameter, TakesFromTheBaseWhatAnElementLeavesOut) {
    Json::Value options;
    // By index: 0 builds on 1, 2 and 3 build on each other in a circle, and 4 names a base that
    // isn't in the list.
    const std::string text = R"([{"Name": "x", "Base": "y", "A": 1}, {"Name": "y", "A": 2, "B": 3},
                                 {"Name": "p", "Base": "q"}, {"Name": "q", "Base": "p"}, {"Name": "r", "Base": "none"}])";
    std::string errors;
    Json::CharReaderBuilder builder;
    std::unique_ptr<Json::CharReader>(builder.newCharReader())
        ->parse(text.data(), text.data() + text.size(), &options, &errors);
    OV_LMRParameter parameter;
    const ParameterFactory<NamedNumber> factory;
    // Only index 0 is asked for, yet "y" must be there afterwards as well, since "x" builds on it.
    ASSERT_EQ(parameter.AddParameter(&factory, options, 0, "Numbers", "Base"), EC_OK) << parameter.GetErrorString();
    const auto x = OVRefCast<NamedNumber>(parameter.GetParameter("Numbers", "x"));
    const auto y = OVRefCast<NamedNumber>(parameter.GetParameter("Numbers", "y"));
    ASSERT_TRUE(x && y);
    // The element's own 1 wins over the 2 of its base, while "B" is taken over.
    EXPECT_EQ(x->a, 1);
    EXPECT_EQ(x->b, 3);
    EXPECT_EQ(x->GetBaseObject(), y.get());
    // The circle of "p" and "q" must end in an error rather than in endless recursion. A base that
    // can't be found has a code of its own.
    EXPECT_EQ(parameter.AddParameter(&factory, options, 2, "Numbers", "Base"), EC_VALUE_INVALID);
    EXPECT_EQ(parameter.AddParameter(&factory, options, 4, "Numbers", "Base"), EC_NAME_IN_ARRAY_INVALID);
}

TEST(LMRParameter, RefusesALongChainOfBasesAtOnce) {
    // Element i has i bases below it, so index 32 is the last one accepted and 33 the first one
    // refused.
    constexpr int kLongest = 32;
    Json::Value options;
    for (int i = 0; i < 4000; ++i) {
        options[i]["Name"] = std::to_string(i);
        // Element 0 names no base and so ends the chain.
        if (i > 0) options[i]["Base"] = std::to_string(i - 1);
    }
    const ParameterFactory<NamedNumber> factory;
    OV_LMRParameter parameter;
    EXPECT_EQ(parameter.AddParameter(&factory, options, kLongest, "Numbers", "Base"), EC_OK);
    // The first index is just over the limit, the second far beyond it; both must give the same
    // error.
    for (int index : {kLongest + 1, 3999}) {
        OV_LMRParameter other;
        EXPECT_EQ(other.AddParameter(&factory, options, index, "Numbers", "Base"), EC_VALUE_INVALID);
        EXPECT_NE(other.GetErrorString().find("build on each other"), std::string::npos) << other.GetErrorString();
    }
}

TEST(BarcodeFormatSetting, NamesAndMasks) {
    OV_BarcodeFormatSetting formats(1);
    // Blanks and case don't matter in the names. The new set replaces the mask 1 from the
    // constructor, whose bit is missing from the result.
    EXPECT_EQ(formats.SetBarcodeFormats(std::vector<std::string>{" bf_qr_code ", "BF_GS1_DATABAR"}), EC_OK);
    // Eight bits are set for two names, so a name can stand for a group of formats. The names come
    // back in another order than they were given.
    EXPECT_EQ(formats.GetBarcodeFormatIds(), 0x403F800u);
    EXPECT_EQ(formats.GetFormatStrArray(), (std::vector<std::string>{"BF_GS1_DATABAR", "BF_QR_CODE"}));
    // A refused list, be it unknown or empty, leaves the former mask as it was, which the last
    // line checks.
    EXPECT_EQ(formats.SetBarcodeFormats(std::vector<std::string>{"QR"}), EC_VALUE_INVALID);
    EXPECT_EQ(formats.SetBarcodeFormats(std::vector<std::string>{}), EC_VALUE_INVALID);
    EXPECT_EQ(formats.GetBarcodeFormatIds(), 0x403F800u);
}

}  // namespace
}  // namespace orvane
