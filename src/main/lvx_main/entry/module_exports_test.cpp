/*
 * Calls the exported functions the way a framework would and checks return codes, the caller's
 * buffers and the ownership of objects. The settings tests load JSON into an OV_LMRParameter and
 * then call LVX_CreateParameters, since the lookups by name depend on what it created. The width
 * test paints bars into a PNG file and compares the text that comes back, also after the file is
 * gone.
 */
#include "main/lvx_main/entry/module_exports.h"

#include <gtest/gtest.h>
#include <json/json.h>

#include <filesystem>
#include <string>
#include <vector>

#include "pipeline/decoded_barcode.h"
#include "platform/base/errorcodes.h"
#include "platform/imaging/parameters/lmr_parameter.h"
#include "settings/barcode_format.h"
#include "settings/parameter_creation.h"
#include "testing/png_files.h"

namespace orvane::lvx {
namespace {

// "page" names both tasks and "part" only the second, so the formats and the DPM answer differ
// between the two names.
constexpr const char* kTwoTasks = R"({
    "TargetROIDefOptions": [{"Name": "page", "Tasks": ["a", "b"]}, {"Name": "part", "Tasks": ["b"]}],
    "BarcodeReaderTaskSettingOptions": [
        {"Name": "a", "BarcodeFormatIds": ["BF_CODE_39"], "DPMCodeReadingModes": [{"Mode": "DPMCRM_GENERAL"}]},
        {"Name": "b", "BarcodeFormatIds": ["BF_QR_CODE"]}]
})";

TEST(ModuleExports, TaskSettingsAreReadByName) {
    OV_LMRParameter parameter;
    ASSERT_EQ(parameter.InitParameterFromString(kTwoTasks), EC_OK);
    char message[200] = "untouched";
    ASSERT_EQ(LVX_CreateParameters(&parameter, "page", message, sizeof(message)), EC_OK);
    EXPECT_STREQ(message, "untouched");
    EXPECT_EQ(LVX_GetContainBarcodeFormats(&parameter, "page"), BF_CODE_39 | BF_QR_CODE);
    EXPECT_EQ(LVX_GetContainBarcodeFormats(&parameter, "part"), BF_QR_CODE);
    EXPECT_EQ(LVX_ContainDPM(&parameter, "page"), 1);
    EXPECT_EQ(LVX_ContainDPM(&parameter, "part"), 0);

    // Task "a" exists, so the code keeps the 7 it was given; "c" doesn't, so the error takes its
    // place. For "c" both settings compared below are null.
    for (const auto& [name, answer] : std::vector<std::pair<std::string, int>>{{"a", 7}, {"c", EC_VALUE_INVALID}}) {
        OVTargetTaskSetting target(OTT_BARCODE_READING, name);
        OV_TaskSettingBase* setting = nullptr;
        int code = 7;
        EXPECT_EQ(LVX_ReadTaskSetting(&parameter, &target, &code, &setting), answer);
        EXPECT_EQ(code, answer);
        EXPECT_EQ(setting, GetLVXTaskSetting(parameter, name).get());
    }
}

TEST(ModuleExports, TaskObjectIsRetainedForTheCaller) {
    const OVRef<OV_TaskObjectBase> task(LVX_CreateTaskAlgEntity());
    ASSERT_TRUE(task);
    // One reference comes from the export and one from the OVRef above. The release below gives
    // back the first, and the OVRef's destructor then frees the object.
    EXPECT_EQ(task->GetRefCount(), 2);
    task->release();
}

TEST(ModuleExports, FilterLetsTheWantedBarcodesPass) {
    const auto wanted = MakeOVRefOfObject<OV_BarcodeFilteringConditionSetting>();
    Json::Value text;
    text["BarcodeFormatIds"].append("BF_CODE_39");
    ASSERT_EQ(wanted->ReadJson(text), EC_OK);
    const auto barcode = MakeOVRefOfObject<DecodeBarcodeObject>();
    // With the condition only Code 39 passes; with an empty reference in its place the QR code
    // passes as well.
    for (const auto& [condition, passes] :
         std::vector<std::pair<OVRef<OV_BarcodeFilteringConditionSetting>, bool>>{{wanted, false}, {{}, true}}) {
        OVReferenceFilter filter(MakeOVRefOfObject<OV_ReferenceObjectFilter>(condition));
        LVX_CreateTargetRoiDefConditionFilter(&filter);
        barcode->payload.format = BF_CODE_39;
        EXPECT_TRUE(filter.Check(barcode.get()));
        // The same barcode is checked again with another format, so the filter has to look at the
        // payload at each check.
        barcode->payload.format = BF_QR_CODE;
        EXPECT_EQ(filter.Check(barcode.get()), passes);
    }
}

TEST(ModuleExports, FailureIsTold) {
    OV_LMRParameter parameter;
    // The text itself loads without error, although "page" names a task "a" that isn't defined.
    // The missing name comes to light only in LVX_CreateParameters.
    ASSERT_EQ(parameter.InitParameterFromString(R"({"TargetROIDefOptions": [{"Name": "page", "Tasks": ["a"]}],
                                                     "BarcodeReaderTaskSettingOptions": [{"Name": "b"}]})"),
              EC_OK);
    char message[200] = "";
    EXPECT_EQ(LVX_CreateParameters(&parameter, "page", message, sizeof(message)), EC_NAME_IN_ARRAY_INVALID);
    EXPECT_NE(std::string(message).find("a is an invalid name."), std::string::npos) << message;

    EXPECT_EQ(LVX_CreateParameters(nullptr, "page", message, sizeof(message)), EC_NULL_ARGUMENT);
    EXPECT_EQ(LVX_CreateParameters(&parameter, nullptr, message, sizeof(message)), EC_NULL_ARGUMENT);
    // The null check has to come before any write through these pointers.
    EXPECT_EQ(LVX_ReadTaskSetting(nullptr, nullptr, nullptr, nullptr), EC_NULL_ARGUMENT);
    EXPECT_EQ(LVX_GetContainBarcodeFormats(nullptr, "page"), 0u);
    EXPECT_EQ(LVX_ContainDPM(nullptr, "page"), 0);
    LVX_CreateTargetRoiDefConditionFilter(nullptr);
}

// A row of bars and spaces, dark first; the outer ones are margin.
std::string WritePicture(const std::string& name, const std::vector<int>& widths) {
    int columns = 0;
    for (int width : widths) columns += width;
    // All rows are alike, so it doesn't matter which of them counts as the middle one.
    cv::Mat picture(30, columns, CV_8UC1, cv::Scalar(255));
    int x = 0;
    // x moves on before i does, so it grows by the width of the stripe just handled; swapping the
    // two would add the next one's width.
    for (size_t i = 0; i < widths.size(); x += widths[i], ++i) {
        // Only odd stripes are painted, the even ones stay white. The widths 30, 3, 1, 1, 3, 1, 30
        // put bars at columns 30 to 32, 34 and 38.
        if (i % 2) picture.colRange(x, x + widths[i]).setTo(0);
    }
    const std::string path = (std::filesystem::temp_directory_path() / name).string();
    EXPECT_TRUE(testing::WritePng(path, picture));
    return path;
}

TEST(ModuleExports, WidthsOfTheMiddleRow) {
    struct Case {
        const char* name;
        std::vector<int> widths;
        std::string text;
        int count;
    };
    std::string mostWidths;
    for (int i = 0; i < 1024; ++i) mostWidths += "2, ";
    // The first and last runs are never listed: 7 stripes give 5 widths, while 2 stripes or 1 give
    // none.
    for (const Case& c : std::vector<Case>{
             {"code", {30, 3, 1, 1, 3, 1, 30}, "3, 1, 1, 3, 1, ", 5},
             {"edge", {30, 4}, "", 0},
             {"paper", {30}, "", 0},
             {"too many for the buffer", std::vector<int>(3000, 2), mostWidths, 1024},
         }) {
        const std::string path = WritePicture("module_exports_test.png", c.widths);
        // Exactly the promised size, filled without a terminator, so the function has to write one
        // itself.
        std::vector<char> text(13313, 'x');
        // No case expects -1, so a count that was never written shows up.
        int count = -1;
        ScanStdOnedBarcodeModuleSizeVals(path.c_str(), text.data(), &count);
        std::filesystem::remove(path);
        EXPECT_EQ(std::string(text.data()), c.text) << c.name;
        EXPECT_EQ(count, c.count) << c.name;

        // The file is gone by now and the text still holds the last list, so the call must clear
        // both text and count.
        count = -1;
        ScanStdOnedBarcodeModuleSizeVals(path.c_str(), text.data(), &count);
        EXPECT_EQ(std::string(text.data()), "") << "no such file";
        EXPECT_EQ(count, 0) << "no such file";
    }
}

}  // namespace
}  // namespace orvane::lvx
