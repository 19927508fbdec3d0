/*
 * Holds a condition on barcodes made of a set of formats and a text pattern, and reads and writes
 * both as JSON. A new condition starts with the mask below, so formats are restricted only by a
 * text that lists them.
 */
#include "platform/imaging/parameters/reference_object_filter.h"

#include <json/json.h>

#include "platform/base/errorcodes.h"

namespace orvane {
namespace {

const std::string kFormatsKey = "BarcodeFormatIds", kPatternKey = "BarcodeTextRegExPattern";
// Each of the 64 bits is set except bit 32.
constexpr uint64_t kAllFormats = 0xFFFFFFFEFFFFFFFF;

}  // namespace

OV_BarcodeFilteringConditionSetting::OV_BarcodeFilteringConditionSetting() : mFormats(kAllFormats) {}

void OV_BarcodeFilteringConditionSetting::UpdateJsonValue(bool) {
    UpdateJsonValueWithStringList(this, kFormatsKey, mFormats.GetFormatStrArray());
    UpdateJsonValueInner(kPatternKey, mPattern);
}

void OV_BarcodeFilteringConditionSetting::BindSetter() {
    // The set of formats is an object of its own; the code it returns for a bad list is recorded
    // under this key by ReadAllMembers.
    BindStringArraySetter(
        {{kFormatsKey, [this](const std::vector<std::string>& names) { return mFormats.SetBarcodeFormats(names); }}});
    BindStringSetter({{kPatternKey, [this](const std::string& pattern) -> int {
                           mPattern = pattern;
                           return EC_OK;
                       }}});
}

}  // namespace orvane
