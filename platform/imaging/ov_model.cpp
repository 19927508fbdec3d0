/*
 * Finds models by name, reads and checks their JSON descriptions and loads their networks on
 * demand. SetModels turns names into wrappers through Find, which keeps one setting for each path
 * in a table that lives as long as the process. The network itself is read later, when GetModel is
 * asked to load and passes on to Load. The table's mutex guards the folder and the map, while a
 * once flag in each setting guards its loading.
 */
#include "platform/imaging/ov_model.h"

#include <json/json.h>

#include <algorithm>
#include <cctype>
#include <filesystem>
#include <fstream>
#include <map>

#include "platform/base/errorcodes.h"
#include "platform/base/ovlog.h"
#include "platform/base/pathhelper.h"
#include "platform/imaging/image_limits.h"
#include "platform/imaging/ov_model_network.h"
#include "platform/imaging/parameters/barcode_format_setting.h"

namespace orvane {
namespace {

constexpr int kLargestSide = 8192, kLargestUpsampling = 8;

// A missing or null member is fine and leaves the value as it was, so the caller's default holds.
// A wrong type or a number out of range gives false, also without touching the value. The object
// must be a JSON object or null, since jsoncpp throws on a member of anything else.
bool ReadInt(const Json::Value& object, const char* key, int minimum, int maximum, int& value) {
    const Json::Value& member = object[key];
    if (member.isNull()) return true;
    if (!member.isInt() || member.asInt() < minimum || member.asInt() > maximum) return false;
    value = member.asInt();
    return true;
}

std::vector<std::string> ReadTexts(const Json::Value& list) {
    std::vector<std::string> texts;
    if (!list.isArray()) return texts;
    // An entry that is no text becomes an empty one instead of being skipped, because labels are
    // known by their index: in ["a", 5, "b"] the "b" must stay number 2.
    for (const Json::Value& text : list) texts.push_back(text.isString() ? text.asString() : "");
    return texts;
}

// Names come from templates: they may not lead out of the folder.
bool IsModelName(const std::string& name) {
    // Neither dot nor slash passes, so "../x" and "a/b" fail. The limit of 0x80 keeps out bytes
    // that some locales count as letters.
    return !name.empty() && name.size() <= kMaxModelName && std::all_of(name.begin(), name.end(), [](unsigned char c) {
        return (c < 0x80 && std::isalnum(c)) || c == '_' || c == '-';
    });
}

bool IsFileOfAtMost(const std::string& path, int64_t bytes) {
    std::error_code error;
    if (!std::filesystem::is_regular_file(path, error)) return false;
    const uintmax_t size = std::filesystem::file_size(path, error);
    return !error && size <= static_cast<uintmax_t>(bytes);
}

}  // namespace

bool OV_ModelConfig::Read(const Json::Value& description) {
    const std::vector<std::string> formats = ReadTexts(description["BarcodeFormats"]);
    OV_BarcodeFormatSetting mask(0);
    if (!formats.empty() && mask.SetBarcodeFormats(formats) != EC_OK) return false;
    mBarcodeFormats = mask.GetBarcodeFormatIds();
    mLabels = ReadTexts(description["Labels"]);
    const Json::Value& ratio = description["HasValidRatioInput"];
    mHasValidRatioInput = ratio.isBool() && ratio.asBool();
    // The chain stops at the first bad number, with earlier members already set. Find throws such
    // a half-read setting away.
    return ReadInt(description, "InputWidth", 1, kLargestSide, mInputWidth) &&
           ReadInt(description, "InputHeight", 1, kLargestSide, mInputHeight) &&
           ReadInt(description, "InputModuleSize", 0, kLargestSide, mInputModuleSize) &&
           ReadInt(description, "MaxInputWidth", 1, kLargestSide, mMaxInputWidth) &&
           ReadInt(description, "MaxInputHeight", 1, kLargestSide, mMaxInputHeight) &&
           ReadInt(description, "UpsamplingFactor", 1, kLargestUpsampling, mUpsamplingFactor) &&
           ReadInt(description, "ResultConfidenceThreshold", 0, 100, mResultConfidenceThreshold);
}

void OV_ModelArgs::Read(const Json::Value& arguments) {
    if (!arguments.isObject()) return;
    const Json::Value& threshold = arguments["ResultConfidenceThreshold"];
    if (threshold.isNumeric()) mResultConfidenceThreshold = threshold.asFloat();
    // The result is ignored on purpose of the defaults: a bad threshold here keeps its old value
    // and doesn't cost the model, unlike a bad number in the config.
    ReadInt(arguments, "FormatConfidenceThreshold", 0, 100, mFormatConfidenceThreshold);
}

// The mutex guards both other members. No entry is erased here, so the plain pointers that Find
// hands out stay valid after a change of folder.
struct OV_ModelSetting::Table {
    std::mutex mutex;
    std::string folder;                                 // set by the host
    std::map<std::string, OVRef<OV_ModelSetting>> all;  // by path without extension; empty for one without files
};

OV_ModelSetting::~OV_ModelSetting() = default;

OV_ModelSetting::Table& OV_ModelSetting::GetTable() {
    static Table& table = *new Table;  // threads may still ask while the process ends
    return table;
}

void OV_ModelSetting::SetModelFolder(const std::string& folder) {
    Table& table = GetTable();
    std::lock_guard lock(table.mutex);
    table.folder = folder;
}

bool OV_ModelSetting::ReadDescription(const std::string& path) {
    if (!IsFileOfAtMost(path, kMaxModelConfig)) return false;
    std::ifstream file(path, std::ios::binary);
    Json::Value description;
    std::string errors;
    try {
        if (!Json::parseFromStream(Json::CharReaderBuilder(), file, &description, &errors)) return false;
    } catch (const Json::Exception&) {  // nested too deeply
        return false;
    }
    // This must come before the members are read: jsoncpp would throw on an array or a number, and
    // the try block has ended.
    if (!description.isObject() || !description["Kind"].isString()) return false;
    mKind = description["Kind"].asString();
    mArgs.Read(description["Args"]);
    // Load makes a model for these three kinds and then writes to it without a check, so a kind
    // added here needs its line there too.
    return (mKind == "localization" || mKind == "deblur" || mKind == "ctc") && mConfig.Read(description);
}

// The lock is held while the files are read, so two threads can't read the same description at
// once. Failures are kept as well, as an empty reference: a model whose files arrive after the
// first question for that path stays unknown, and the log tells of it once.
OV_ModelSetting* OV_ModelSetting::Find(const std::string& name) {
    if (!IsModelName(name)) return nullptr;
    Table& table = GetTable();
    std::lock_guard lock(table.mutex);
    std::string description = table.folder + "/" + name + ".json";
    if (table.folder.empty() && !PathHelper::GetINIPath("models/" + name + ".json", "", description)) {
        description = "models/" + name + ".json";  // there is none
    }
    // Both files share this stem: "models/x.json" gives "models/x", the key in the table, and from
    // it "models/x.onnx". The cut relies on the description's path ending in ".json".
    const std::string path = description.substr(0, description.size() - std::string(".json").size());
    const auto known = table.all.find(path);
    if (known != table.all.end()) return known->second.get();

    auto setting = MakeOVRefOfObject<OV_ModelSetting>();
    setting->mNetworkPath = path + ".onnx";
    if (!IsFileOfAtMost(setting->mNetworkPath, kMaxModelFile) || !setting->ReadDescription(description)) {
        OVLog::m_instance.WriteTextLog(1, "There is no model %s", name.c_str());
        setting = {};
    }
    return table.all.emplace(path, setting).first->second.get();
}

OV_ModelObject* OV_ModelSetting::Load() {
    std::call_once(mIsLoaded, [this] {
        const std::shared_ptr<OV_ModelObject::Network> network = OV_ModelObject::Network::Read(mNetworkPath);
        // Returning normally uses up the once flag, so an unreadable network isn't tried again and
        // later calls get null. Threads that come during the first load wait for its end.
        if (!network) return;
        if (mKind == "localization") mModel = MakeOVRefOfObject<OV_LocalizationModel>();
        if (mKind == "deblur") mModel = MakeOVRefOfObject<OV_DeblurModel>();
        if (mKind == "ctc") mModel = MakeOVRefOfObject<OV_CTCModel>();
        mModel->mNetwork = network;
        mModel->mConfig = mConfig;
    });
    return mModel.get();
}

// An empty name means this setting itself. Without load the answer is null until a Load has
// succeeded.
OV_ModelObject* OV_ModelSetting::GetModel(const std::string& name, bool load) {
    OV_ModelSetting* setting = name.empty() ? this : Find(name);
    if (!setting) return nullptr;
    return load ? setting->Load() : setting->mModel.get();
}

// Missing files are no error: the default modes name models.
int OV_ModelSetting::SetModels(OV_LMRParameter*, OV_ParameterFieldBase*,
                               const std::function<std::vector<std::string>()>& names,
                               const std::function<void(const std::vector<OVRef<OV_ModelWrapper>>&)>& receiver) {
    std::vector<OVRef<OV_ModelWrapper>> wrappers;
    // Wrappers keep the order of the names, and a name given twice gets two wrappers on one
    // setting. The receiver is called even when nothing was found.
    for (const std::string& name : names()) {
        if (OV_ModelSetting* setting = Find(name)) wrappers.push_back(MakeOVRefOfObject<OV_ModelWrapper>(setting));
    }
    receiver(wrappers);
    return EC_OK;
}

const OV_ModelArgs& OV_ModelWrapper::GetModelArgs() const {
    // A static object, because the caller gets a reference that must outlive this call.
    static const OV_ModelArgs standard;
    return mSetting ? mSetting->GetModelArgs() : standard;
}

}  // namespace orvane
