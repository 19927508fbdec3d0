/*
 * Runs the reading module inside the test process and turns its results into plain values. The
 * settings functions parse JSON, change a few members and write it back as text; MakeUsualSettings
 * starts from the host's default template, and the more special ones start from its result. A
 * PageReader opens its session with such a text once and can then read many pictures, while a
 * callback gathers the codes of each call. Refused settings and failed readings become exceptions.
 */
#include "testing/page_reader.h"

#include <json/json.h>

#include <sstream>
#include <stdexcept>

#include "main/lvx_main/entry/module_exports.h"
#include "main/lvx_main/entry/public/barcode_result.h"
#include "platform/base/errorcodes.h"
#include "platform/host/default_template.h"
#include "platform/imaging/ov_matrix_cv.h"

namespace orvane::testing {
namespace {

// The functions are matched to the members of ModuleExports by position, so the order has to
// follow that struct.
constexpr host::ModuleExports kExports{LVX_CreateParameters,
                                       LVX_ReadTaskSetting,
                                       LVX_CreateTaskAlgEntity,
                                       LVX_CreateTargetRoiDefConditionFilter,
                                       LVX_CreateBarcodeResultItem,
                                       LVX_CreateDecodedBarcodesResult,
                                       LVX_SetLog};

// The strings of a ReadCode are its own copies, so it stays valid after the result item is gone.
ReadCode Describe(const lvx::CBarcodeResultItem& item) {
    ReadCode code{item.GetFormatString(), item.GetText(), {}};
    const CQuadrilateral location = item.GetLocation();
    for (size_t i = 0; i < code.corners.size(); ++i) {
        code.corners[i] = cv::Point2f(location.points[i].x, location.points[i].y);
    }
    return code;
}

// The callback holds a reference to the list, so the list has to outlive the reading. It ignores
// its first argument: the results of several calls run together in one list, in the order they
// come.
host::ReaderSession::PageReader CollectInto(std::vector<ReadCode>& codes) {
    return [&codes](int, const lvx::CDecodedBarcodesResult& result) {
        for (int i = 0; i < result.GetItemsCount(); ++i) codes.push_back(Describe(*result.GetItem(i)));
    };
}

// Running out of time is no error here: the caller gets the codes that were reported until then.
// Any other code throws, and the codes gathered so far are lost.
void CheckRead(int code) {
    if (code != EC_OK && code != EC_TIMEOUT) throw std::runtime_error(OB_GetErrorString(code));
}

}  // namespace

std::string MakeUsualSettings(int threads, int timeLimitMs) {
    Json::Value settings;
    std::istringstream(host::kDefaultTemplate) >> settings;
    for (Json::Value& lumora : settings["LumoraTemplates"]) lumora["Timeout"] = timeLimitMs;
    Json::Value& task = settings["BarcodeReaderTaskSettingOptions"][0];
    task["MaxThreadsInOneTask"] = threads;
    // A fresh array drops the formats of the template, so that BF_ALL stands alone.
    task["BarcodeFormatIds"] = Json::arrayValue;
    task["BarcodeFormatIds"].append("BF_ALL");
    task["BarcodeFormatSpecificationNameArray"].resize(1);  // texts of any form, and add-ons
    return settings.toStyledString();
}

std::string MakeSettingsFor(const std::vector<const char*>& formats) {
    Json::Value settings;
    std::istringstream(MakeUsualSettings(1)) >> settings;
    Json::Value& wanted = settings["BarcodeReaderTaskSettingOptions"][0]["BarcodeFormatIds"];
    // Clearing removes BF_ALL but keeps the value an array, to which the formats are appended.
    wanted.clear();
    for (const char* format : formats) wanted.append(format);
    return settings.toStyledString();
}

std::string MakeSettingsOfOneMode(const char* localizationMode, const char* deblurMode) {
    Json::Value settings;
    std::istringstream(MakeUsualSettings(1)) >> settings;
    for (Json::Value& section : settings["BarcodeReaderTaskSettingOptions"][0]["SectionArray"]) {
        if (section["Section"] == "BarcodeLocalization") {
            // Only the name of the first mode is replaced, so its other parameters stay as the
            // template has them. The resize then drops the modes after it.
            section["StageArray"][0]["LocalizationModes"][0]["Mode"] = localizationMode;
            section["StageArray"][0]["LocalizationModes"].resize(1);
        } else if (section["Section"] == "BarcodeDecoding" && deblurMode) {
            // Without a deblur mode this branch is skipped and the section stays unchanged.
            Json::Value& stage = section["StageArray"][0];
            stage["Stage"] = "DecodeBarcodes";
            stage["DeblurModes"][0]["Mode"] = deblurMode;
        }
    }
    return settings.toStyledString();
}

std::string WithoutInvertedPicture(const std::string& text) {
    Json::Value settings;
    std::istringstream(text) >> settings;
    for (Json::Value& parameter : settings["ImageParameterOptions"]) {
        for (Json::Value& stage : parameter["StageArray"]) {
            // The first mode of the list is the one that stays, so this depends on the template
            // naming the untransformed picture first.
            if (stage["Stage"] == "TransformGrayscale") stage["GrayscaleTransformationModes"].resize(1);
        }
    }
    return settings.toStyledString();
}

// Throws if the session can't be opened, so every PageReader that exists has settings that were
// accepted.
PageReader::PageReader(const std::string& settings, const std::string& templateName) : mSession(kExports) {
    std::string message;
    const int code = mSession.Open(settings, templateName, message);
    if (code != EC_OK) throw std::runtime_error("settings refused: " + message);
}

std::vector<ReadCode> PageReader::Read(const cv::Mat& picture) {
    std::vector<ReadCode> codes;
    CheckRead(mSession.ReadPage(MakeOVRefOfObject<OVMatrix>(FromMat(picture)), 0, CollectInto(codes)));
    return codes;
}

std::vector<ReadCode> PageReader::ReadFile(const std::string& path) {
    std::vector<ReadCode> codes;
    CheckRead(mSession.ReadFile(path, CollectInto(codes)));
    return codes;
}

}  // namespace orvane::testing
