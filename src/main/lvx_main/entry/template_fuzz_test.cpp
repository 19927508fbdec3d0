/*
 * Changes a valid template at random and checks that whatever is still accepted can be used and
 * saved. Template reads a text and keeps the resulting code, WriteAll turns the settings back into
 * text, and FindDifference names the first place where two such texts part. Each round changes a
 * fresh copy of the valid text, skips it if it is refused, builds the tasks, and then writes and
 * reads the settings twice. The random source of the run is handed through all the changing
 * functions, so one sequence drives every choice.
 */
#include <gtest/gtest.h>
#include <json/json.h>

#include <climits>
#include <cstdio>
#include <fstream>
#include <set>
#include <string>
#include <vector>

#include "main/lvx_main/entry/lvx_image.h"
#include "platform/base/errorcodes.h"
#include "platform/imaging/graph/dependency_graph.h"
#include "platform/imaging/parameters/mode_list.h"
#include "settings/parameter_creation.h"
#include "testing/fuzz_run.h"

namespace orvane::lvx {
namespace {

// Reads in stages, and a failure in one stage keeps the later ones from running, so the code tells
// of the first failure. A task name without a setting behind it counts as a failure too.
struct Template {
    explicit Template(const std::string& text) {
        code = parameter.InitParameterFromString(text);
        if (!IsSettingFailure(code)) code = CreateLVXParameters(&parameter, "*");
        for (const std::string& task : parameter.GetTaskNames(OTT_BARCODE_READING, "*")) {
            if (!IsSettingFailure(code) && !GetLVXTaskSetting(parameter, task)) code = EC_VALUE_INVALID;
        }
    }
    OV_LMRParameter parameter;
    int code;
};

// Every member of every setting.
Json::Value WriteAll(OV_LMRParameter& parameter) {
    using Key = OV_LMRParameter;
    // Names are gathered in sets, so a specification or image parameter that several tasks share
    // is written once, and in sorted order. That order makes two outputs comparable.
    Json::Value text;
    const std::string& name = parameter.GetFirstLMRName();
    text[Key::LumoraTemplatesKey].append(parameter.GetParameter(Key::LumoraTemplatesKey, name)->GetJsonValue(true));
    for (const auto& target : parameter.GetTargetROIDefArray()) {
        text[Key::TargetROIDefOptionsKey].append(target->GetJsonValue(true));
    }
    // The default image parameter is put in first, because it has to be written even when no
    // section names it.
    std::set<std::string> specifications, imageParameters{parameter.GetDefaultImageParameterName(OTT_BARCODE_READING)};
    for (const std::string& taskName : parameter.GetTaskNames(OTT_BARCODE_READING, "*")) {
        const auto task = GetLVXTaskSetting(parameter, taskName);
        Json::Value& written = text[Key::BarcodeReaderTaskSettingOptionsKey].append(task->GetJsonValue(true));
        written.removeMember("BaseBarcodeReaderTaskSettingName");  // it holds what the base gave
        specifications.insert(task->GetFormatSpecificationNames().begin(), task->GetFormatSpecificationNames().end());
        for (const auto& section : task->GetSections()) imageParameters.insert(section->GetImageParameterName());
    }
    for (const std::string& specification : specifications) {
        const auto object = GetLVXFormatSpecification(parameter, specification);  // a text without any may name some
        if (object) text[Key::BarcodeFormatSpecificationOptionsKey].append(object->GetJsonValue(true));
    }
    for (const std::string& images : imageParameters) {
        text[Key::ImageParameterOptionsKey].append(parameter.GetImageParameter(images)->GetJsonValue(true));
    }
    return text;
}

// Where two texts first differ; empty when they don't.
std::string FindDifference(const Json::Value& a, const Json::Value& b) {
    // Follows the first differing member downwards and puts its path together on the way back. For
    // {"a":[1,2]} against {"a":[1,3]} the result starts with "/a/1: 2" and then tells what it
    // became.
    if (a == b) return "";
    if (a.type() != b.type() || a.size() != b.size() || !(a.isObject() || a.isArray())) {
        return ": " + Json::FastWriter().write(a) + "became " + Json::FastWriter().write(b);
    }
    for (auto member = a.begin(); member != a.end(); ++member) {
        // Sizes are equal here, so an index valid in one array is valid in the other. A name that
        // the other object lacks yields null.
        const Json::Value& other = a.isArray() ? b[member.index()] : b[member.name()];
        if (*member != other) return '/' + member.key().asString() + FindDifference(*member, other);
    }
    // Reached when a null member on one side is absent on the other: {"a":null} and {"b":1} have
    // equal sizes, and looking up "a" in the second gives null as well.
    return ": other members";
}

// Lists the value itself and then everything below it. The pointers lead into the tree and hold
// only until its structure changes, which is why each change collects them anew.
void CollectValues(Json::Value& value, std::vector<Json::Value*>& values) {
    values.push_back(&value);
    if (value.isArray() || value.isObject()) {
        for (Json::Value& member : value) CollectValues(member, values);
    }
}

void ChangeOneValue(Json::Value& text, std::mt19937& random) {
    // Values at the edges of what a setting can hold: other types, the limits of int and a number
    // beyond them, empty containers, and texts that are hard on a pattern parser through length or
    // nesting.
    static const std::vector<Json::Value> telling{Json::nullValue,
                                                  true,
                                                  0,
                                                  1,
                                                  -1,
                                                  2,
                                                  100,
                                                  INT_MAX,
                                                  INT_MIN,
                                                  Json::Int64(1) << 40,
                                                  1.5,
                                                  1e300,
                                                  "",
                                                  "*",
                                                  std::string(5000, '('),
                                                  "(?:(?!(?:(?!.*x).)*y).)*z",
                                                  Json::arrayValue,
                                                  Json::objectValue};
    std::vector<Json::Value*> values;
    CollectValues(text, values);
    // The root is in the list too, so the whole text can become a single number or an empty list.
    Json::Value& value = *values[random() % values.size()];
    switch (random() % 5) {
        case 0:
            value = telling[random() % telling.size()];
            break;
        case 1:
            // The copy is complete before the assignment, so a value can replace one that contains
            // it, or one inside itself.
            value = Json::Value(*values[random() % values.size()]);
            break;
        case 2:
            if (value.isObject() && !value.empty()) {
                value.removeMember(value.getMemberNames()[random() % value.size()]);
            } else if (value.isArray() && !value.empty()) {
                // An array loses its last element, whereas an object above loses a random member.
                value.resize(value.size() - 1);
            }
            break;
        case 3:
            if (value.isArray() && !value.empty()) {
                // Repeats an element, which can give a list two entries with the same name.
                value.append(Json::Value(value[Json::ArrayIndex(random() % value.size())]));
            }
            break;
        case 4:
            // Gives -1000 to 999: the remainder runs from 0 to 1999.
            if (value.isInt()) value = static_cast<int>(random() % 2000) - 1000;
            break;
    }
}

std::string ChangeTemplate(const Json::Value& valid, std::mt19937& random) {
    Json::Value changed = valid;
    // Makes one to four changes. Some do nothing, such as removing from a plain number, so a text
    // can come out unchanged.
    for (unsigned changes = 1 + random() % 4; changes > 0; --changes) ChangeOneValue(changed, random);
    const std::string text = Json::FastWriter().write(changed);
    // One text in four is also damaged as plain characters, so that the reader meets broken JSON
    // and not just odd values.
    return random() % 4 ? text : testing::Damage(text, random);
}

// The trees of every task, as for reading a page.
void PrepareTasks(OV_LMRParameter& parameter) {
    // Declared outside the loop, so the pool outlives each task that was given its address.
    OVDataManagerPool pool;
    for (const std::string& name : parameter.GetTaskNames(OTT_BARCODE_READING, "*")) {
        const auto setting = GetLVXTaskSetting(parameter, name);
        // A fatal failure leaves only this function; the caller's loop ends because it asks
        // HasFailure.
        ASSERT_TRUE(setting) << name;
        const auto task = MakeOVRefOfObject<LVXImage>();
        task->SetDataManagerPool(&pool);
        EXPECT_EQ(task->InitTaskSetting(static_cast<OV_TaskSettingBase*>(setting.get()), "target", name), EC_OK);
    }
}

// A changed template is refused, or its tasks can be made and written as they were read.
TEST(SlowTemplates, ChangedTemplatesNeverHarm) {
    const std::string path = std::string(ORVANE_SOURCE_FOLDER) + "/platform/host/default_template.json";
    std::ifstream file(path);
    Template standard(std::string(std::istreambuf_iterator<char>(file), {}));
    ASSERT_EQ(standard.code, EC_OK) << standard.parameter.GetErrorString();
    Json::Value valid = WriteAll(standard.parameter);
    // Puts a pattern into the text, so that the changes have a regular expression to hit.
    valid[OV_LMRParameter::TargetROIDefOptionsKey][0]["BarcodeFilteringCondition"]["BarcodeTextRegExPattern"] = ".+";

    int texts = 0, read = 0;
    // Stops at the first failure, so the text printed with it is the one that caused it.
    for (testing::FuzzRun run(2); run.HasTime() && !HasFailure(); ++texts) {
        const std::string text = ChangeTemplate(valid, run.random);
        Template changed(text);
        // Refusal is a proper outcome for a changed text and ends its round.
        if (IsSettingFailure(changed.code)) continue;
        ++read;
        PrepareTasks(changed.parameter);
        // An empty list is written as none, which stands for the default: only what was read once more stays the same.
        Template saved(Json::FastWriter().write(WriteAll(changed.parameter)));
        ASSERT_FALSE(IsSettingFailure(saved.code)) << text << saved.parameter.GetErrorString();
        // The comparison is between the second and the third writing; the first only brings the
        // settings into their saved form.
        const Json::Value written = WriteAll(saved.parameter);
        Template again(Json::FastWriter().write(written));
        EXPECT_EQ(FindDifference(written, WriteAll(again.parameter)), "") << text;
    }
    std::printf("%d texts, %d of them readable\n", texts, read);
    // If all texts were refused, the checks above would never have run and the test would pass
    // without showing anything.
    EXPECT_GT(read, 0);
}

}  // namespace
}  // namespace orvane::lvx
