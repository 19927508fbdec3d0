/*
 * Holds a minimum and a maximum that are read from JSON, each checked against the same bounds.
 * Their order is compared only once both are read, so the result doesn't depend on which comes
 * first.
 */
#include "platform/imaging/parameters/range_setting.h"

#include <json/json.h>

#include "platform/base/errorcodes.h"

namespace orvane {
namespace {

const std::string kMinimumKey = "MinValue", kMaximumKey = "MaxValue";

}  // namespace

OV_RangeSetting::OV_RangeSetting(int minimum, int maximum, std::pair<int, int> bounds)
    : mMinimum(minimum), mMaximum(maximum), mBounds(bounds) {}

void OV_RangeSetting::UpdateJsonValue(bool) {
    UpdateJsonValueInner(kMinimumKey, mMinimum);
    UpdateJsonValueInner(kMaximumKey, mMaximum);
}

void OV_RangeSetting::BindSetter() {
    BindIntSetter({{kMinimumKey, [this](int value) { return SetMinValue(value); }},
                   {kMaximumKey, [this](int value) { return SetMaxValue(value); }}});
}

int OV_RangeSetting::CheckMembers() {
    // Equal ends are fine. If the text gives just one end, it is compared with the value already
    // held for the other.
    if (mMinimum <= mMaximum) return EC_OK;
    return HandleError(
        kMinimumKey, EC_VALUE_INVALID,
        std::to_string(mMinimum) + " is above the \"" + kMaximumKey + "\" " + std::to_string(mMaximum) + ".");
}

int OV_RangeSetting::SetMinValue(int value) { return CommonIntSetter(mMinimum, value, mBounds, kMinimumKey); }

int OV_RangeSetting::SetMaxValue(int value) { return CommonIntSetter(mMaximum, value, mBounds, kMaximumKey); }

}  // namespace orvane
