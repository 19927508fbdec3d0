/*
 * Writes a random settings template as JSON, or in half of the cases returns the usual one. The
 * random template is assembled from a target, a task, a specification and an image parameter,
 * which refer to each other by fixed names, so a name changed in one function must be changed
 * where it is referred to. Most keys are set only with some probability, and a key left out keeps
 * its default. The Pick functions draw single values and lists, the Make functions build the
 * objects from them.
 */
#include "testing/random_settings.h"

#include <json/json.h>

#include <iterator>
#include <utility>

#include "platform/imaging/parameters/barcode_format_setting.h"
#include "settings/specification_keys.h"
#include "testing/page_reader.h"

namespace orvane::testing {
namespace {

// True once in count calls on average; a larger count makes a setting rarer.
bool IsOneOf(std::mt19937& random, int count) { return random() % count == 0; }

// Small numbers and both limits are what matters.
int PickNumber(std::pair<int, int> range, std::mt19937& random) {
    // In 64 bits, because a range such as -1 to INT_MAX is longer than an int can hold.
    const int64_t length = int64_t(range.second) - range.first;
    switch (random() % 8) {
        case 0:
            return range.first;
        case 1:
            return range.second;
        case 2:
            // The added 1 lets the upper limit come up too.
            return static_cast<int>(range.first + random() % (length + 1));
        default:
            // Five of eight draws land here, within 30 of the lower limit: 0 to 65535 gives 0 to
            // 30, and -255 to 255 gives -255 to -225. A shorter range is used in full.
            return static_cast<int>(range.first + random() % (std::min<int64_t>(length, 30) + 1));
    }
}

// Sets each number with a chance of one in three, so an object may get none of them. Both ends of
// a range are values that may be written.
void SetNumbers(Json::Value& object, std::initializer_list<std::pair<const char*, std::pair<int, int>>> members,
                std::mt19937& random) {
    for (const auto& [key, range] : members) {
        if (IsOneOf(random, 3)) object[key] = PickNumber(range, random);
    }
}

// names must not be empty, as the remainder is taken by its size.
std::string PickName(std::span<const NamedValue> names, std::mt19937& random) {
    return names[random() % names.size()].name;
}

// One to four names; the same one may appear twice.
Json::Value PickNames(std::span<const NamedValue> names, std::mt19937& random) {
    Json::Value list(Json::arrayValue);
    for (int count = 1 + random() % 4; count > 0; --count) list.append(PickName(names, random));
    return list;
}

Json::Value PickFormats(std::mt19937& random) {
    Json::Value list(Json::arrayValue);
    // Three of four lists ask for all formats, so that the code on a page is usually among them.
    // The others name one to six formats, possibly with repeats.
    if (!IsOneOf(random, 4)) {
        list.append("BF_ALL");
        return list;
    }
    for (int count = 1 + random() % 6; count > 0; --count) {
        list.append(PARAEXPORT_sOVBarcodeFormats[random() % PARAEXPORT_BARCODE_FORMAT_COUNT]);
    }
    return list;
}

// Makes one to longest modes and calls makeMode for each, so modes that draw their own numbers
// differ within a list. With longest at 1 the list has exactly one entry.
template <class MakeMode>
Json::Value PickModes(int longest, std::mt19937& random, const MakeMode& makeMode) {
    Json::Value list(Json::arrayValue);
    for (int count = 1 + random() % longest; count > 0; --count) list.append(makeMode());
    return list;
}

// One to six modes in random order; a mode may come up again with other arguments.
Json::Value MakeLocalizationModes(std::mt19937& random) {
    return PickModes(6, random, [&random] {
        Json::Value mode;
        mode["Mode"] = PickName(LocalizationModeNames(), random);
        SetNumbers(mode,
                   {{"ScanStride", {0, INT_MAX}},
                    {"ScanDirection", {0, 2}},
                    {"ModuleSize", {0, INT_MAX}},
                    {"ConfidenceThreshold", {0, 100}},
                    {"IsOneDStacked", {0, 1}}},
                   random);
        return mode;
    });
}

// A list of up to ten modes, each with its own level and, in one of three cases, its own list of
// methods.
Json::Value MakeDeblurModes(std::mt19937& random) {
    return PickModes(10, random, [&random] {
        Json::Value mode;
        mode["Mode"] = PickName(DeblurModeNames(), random);
        SetNumbers(mode, {{"Level", {1, 9}}}, random);
        if (IsOneOf(random, 3)) mode["Methods"] = PickNames(DeblurMethodNames(), random);
        return mode;
    });
}

// The mode itself is fixed and only its numbers vary. Used for the image parameter as well as
// inside the deformation modes, so a change here reaches both.
Json::Value MakeBinarizationMode(std::mt19937& random) {
    Json::Value mode;
    mode["Mode"] = "BM_LOCAL";
    SetNumbers(mode,
               {{"BlockSizeX", {0, 65535}},
                {"BlockSizeY", {0, 65535}},
                {"EnableFillBinaryVacancy", {0, 1}},
                {"ThresholdCompensation", {-255, 255}},
                {"MorphOperation", {0, 5}},
                {"MorphShape", {0, 2}},
                {"MorphKernelSizeX", {0, 1000}},
                {"MorphKernelSizeY", {0, 1000}}},
               random);
    return mode;
}

// Serves the task's decoding section and the specification alike. One of four modes carries a
// nested binarization mode of its own.
Json::Value MakeDeformationModes(std::mt19937& random) {
    return PickModes(3, random, [&random] {
        Json::Value mode;
        mode["Mode"] = PickName(DeformationResistingModeNames(), random);
        SetNumbers(mode, {{"Level", {1, 9}}}, random);
        if (IsOneOf(random, 4)) mode["BinarizationMode"] = MakeBinarizationMode(random);
        return mode;
    });
}

// For modes that are written with nothing but their name; the caller's table decides which names
// can occur.
Json::Value MakeNamedModes(std::span<const NamedValue> names, std::mt19937& random) {
    return PickModes(3, random, [&] {
        Json::Value mode;
        mode["Mode"] = PickName(names, random);
        return mode;
    });
}

// One or two modes. The angle starts at -1, so PickNumber mostly gives it -1 to 29, and now and
// then the full 90.
Json::Value MakeScaleModes(std::mt19937& random) {
    return PickModes(2, random, [&random] {
        Json::Value mode;
        mode["Mode"] = PickName(BarcodeScaleModeNames(), random);
        SetNumbers(mode,
                   {{"ModuleSizeThreshold", {0, INT_MAX}},
                    {"TargetModuleSize", {0, INT_MAX}},
                    {"AcuteAngleWithXThreshold", {-1, 90}}},
                   random);
        return mode;
    });
}

// A stage is its name plus one setting under a key of its own, as in a Stage of "ScaleImage"
// beside an "ImageScaleSetting".
Json::Value MakeStage(const char* name, const char* key, const Json::Value& value) {
    Json::Value stage;
    stage["Stage"] = name;
    stage[key] = value;
    return stage;
}

// Most stages keep their defaults, or nothing would ever be read.
void AddSomeStages(Json::Value& object, const std::vector<Json::Value>& stages, std::mt19937& random) {
    for (const Json::Value& stage : stages) {
        // The first append creates the array, so when no stage is chosen the object has no
        // StageArray at all. With four stages that happens in about 32 of 100 cases, 0.75 to the
        // fourth power.
        if (IsOneOf(random, 4)) object["StageArray"].append(stage);
    }
}

// The section is listed with its name even if none of its stages was chosen.
Json::Value MakeSection(const char* name, const std::vector<Json::Value>& stages, std::mt19937& random) {
    Json::Value section;
    section["Section"] = name;
    AddSomeStages(section, stages, random);
    return section;
}

// The stages are built in full before AddSomeStages chooses among them, so those left out use up
// random numbers too.
Json::Value MakeSections(std::mt19937& random) {
    Json::Value list(Json::arrayValue), predetection;
    // Drawn once; the lambda below just hands this mode to PickModes.
    predetection["Mode"] = IsOneOf(random, 4) ? "RPM_DENSE_BLOCKS" : "RPM_SKIP";
    list.append(MakeSection(
        "RegionPredetection",
        {MakeStage("PredetectRegions", "RegionPredetectionModes", PickModes(1, random, [&] { return predetection; }))},
        random));
    list.append(MakeSection(
        "BarcodeLocalization",
        {MakeStage("LocalizeCandidateBarcodes", "LocalizationModes", MakeLocalizationModes(random))}, random));
    list.append(MakeSection(
        "BarcodeDecoding",
        {MakeStage("ResistDeformation", "DeformationResistingModes", MakeDeformationModes(random)),
         MakeStage("ComplementBarcode", "BarcodeComplementModes", MakeNamedModes(BarcodeComplementModeNames(), random)),
         MakeStage("ScaleBarcodeImage", "BarcodeScaleModes", MakeScaleModes(random)),
         MakeStage("DecodeBarcodes", "DeblurModes", MakeDeblurModes(random))},
        random));
    return list;
}

Json::Value MakeTask(std::mt19937& random) {
    Json::Value task;
    task["Name"] = "Task";
    task["BarcodeFormatIds"] = PickFormats(random);
    // Set in every task, from 1 to 8, so the thread count is not left to a default.
    task["MaxThreadsInOneTask"] = 1 + random() % 8;
    // Must equal the name given in MakeSpecification. In the other three of four cases the
    // specification is in the template, but the task doesn't name it.
    if (IsOneOf(random, 4)) task["BarcodeFormatSpecificationNameArray"].append("Specification");
    if (IsOneOf(random, 4)) task["DPMCodeReadingModes"] = MakeNamedModes(DPMCodeReadingModeNames(), random);
    if (IsOneOf(random, 4)) task["TextResultOrderModes"] = MakeNamedModes(TextResultOrderModeNames(), random);
    SetNumbers(task, {{"ExpectedBarcodesCount", {0, INT_MAX}}}, random);
    task["SectionArray"] = MakeSections(random);
    return task;
}

Json::Value MakeSpecification(std::mt19937& random) {
    Json::Value specification;
    specification["Name"] = "Specification";
    specification["BarcodeFormatIds"] = PickFormats(random);
    // Keys, ranges and names come from the shared tables, so an entry added there is drawn here
    // without a change. The three loops differ in what a key holds: a number, one name or a list
    // of names.
    for (const SpecificationNumber& number : kSpecificationNumbers) {
        if (IsOneOf(random, 4)) specification[number.key] = PickNumber(number.range, random);
    }
    for (const SpecificationName& name : kSpecificationNames) {
        if (IsOneOf(random, 3)) specification[name.key] = PickName(name.names(), random);
    }
    for (const SpecificationNameList& list : kSpecificationNameLists) {
        if (IsOneOf(random, 4)) specification[list.key] = PickNames(list.names(), random);
    }
    if (IsOneOf(random, 4))
        specification["BarcodeComplementModes"] = MakeNamedModes(BarcodeComplementModeNames(), random);
    if (IsOneOf(random, 4)) specification["DeformationResistingModes"] = MakeDeformationModes(random);
    if (IsOneOf(random, 8)) specification["StandardFormat"] = "CODE_39";
    if (IsOneOf(random, 8)) specification["HeadModuleRatio"] = "131111";
    if (IsOneOf(random, 8)) specification["TailModuleRatio"] = "311111";
    // Digits, capitals and spaces in any number: "CODE 39" fits as a whole, "Code 39" doesn't.
    if (IsOneOf(random, 8)) specification["BarcodeTextRegExPattern"] = "[0-9A-Z ]*";
    return specification;
}

Json::Value MakeImageParameter(std::mt19937& random) {
    constexpr const char* kTransformations[] = {"GTM_SKIP", "GTM_INVERTED", "GTM_ORIGINAL", "GTM_BOTH"};
    // A fixed choice instead of PickNumber, whose draws would mostly stay near 1 and hardly ever
    // reach the sizes of real pictures.
    constexpr int kEdgeLengths[] = {1, 100, 1000, 2560, INT_MAX};
    // Scaling, transformation and enhancement are drawn once here, while the binarization modes
    // are drawn one by one inside their list.
    Json::Value scaling, transformation, enhancement;
    scaling["ScaleType"] = static_cast<int>(random() % 3);
    scaling["ReferenceEdge"] = static_cast<int>(random() % 2);
    scaling["EdgeLengthThreshold"] = kEdgeLengths[random() % std::size(kEdgeLengths)];
    transformation["Mode"] = kTransformations[random() % std::size(kTransformations)];
    enhancement["Mode"] = IsOneOf(random, 2) ? "GEM_GENERAL" : "GEM_SKIP";
    Json::Value parameter;
    parameter["Name"] = "DefaultImageParameter";
    AddSomeStages(
        parameter,
        {MakeStage("ScaleImage", "ImageScaleSetting", scaling),
         MakeStage("TransformGrayscale", "GrayscaleTransformationModes",
                   PickModes(1, random, [&] { return transformation; })),
         MakeStage("EnhanceGrayscale", "GrayscaleEnhancementModes", PickModes(1, random, [&] { return enhancement; })),
         MakeStage("BinarizeImage", "BinarizationModes",
                   PickModes(2, random, [&] { return MakeBinarizationMode(random); }))},
        random);
    return parameter;
}

Json::Value MakeTarget(std::mt19937& random) {
    Json::Value target;
    target["Name"] = "Target";
    target["Tasks"].append("Task");
    if (IsOneOf(random, 4)) {
        // Left is 0 to 49 and Right 50 to 100, so the region is never empty or reversed; the
        // narrowest, 49 to 50, is one percent wide.
        target["Region"]["Left"] = static_cast<int>(random() % 50);
        target["Region"]["Right"] = static_cast<int>(50 + random() % 51);
        target["Region"]["MeasuredByPercentage"] = 1;
    }
    return target;
}

}  // namespace

std::string MakeRandomSettings(int timeLimitMs, std::mt19937& random) {
    // Even the usual settings get a random thread count from 1 to 8, and both ways pass on the
    // time limit.
    if (IsOneOf(random, 2)) return MakeUsualSettings(1 + random() % 8, timeLimitMs);
    Json::Value settings, lumora;
    lumora["Name"] = "Template";
    // The chain goes from the template to "Target" and from there to "Task"; each name must match
    // the one its Make function writes.
    lumora["TargetROIDefs"].append("Target");
    lumora["Timeout"] = timeLimitMs;
    settings["LumoraTemplates"].append(lumora);
    settings["TargetROIDefOptions"].append(MakeTarget(random));
    settings["BarcodeReaderTaskSettingOptions"].append(MakeTask(random));
    settings["BarcodeFormatSpecificationOptions"].append(MakeSpecification(random));
    settings["ImageParameterOptions"].append(MakeImageParameter(random));
    return settings.toStyledString();
}

}  // namespace orvane::testing
