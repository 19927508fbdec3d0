#include "main/lvx_main/entry/result_validation.h"

#include <algorithm>

#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

template <class Range>
bool IsInOneOf(const std::vector<Range>& ranges, int value) {
    return ranges.empty() || std::any_of(ranges.begin(), ranges.end(), [value](const Range& range) {
               return range.GetMinValue() <= value && value <= range.GetMaxValue();
           });
}

int MeanDistance(const OVPoint_<int>& a, const OVPoint_<int>& b, const OVPoint_<int>& c, const OVPoint_<int>& d) {
    return static_cast<int>((a.DistanceTo(b) + c.DistanceTo(d)) * 0.5);
}

bool HasAllowedSize(const OVQuadPoints& p, const LVX_BarcodeFormatSpecification& specification) {
    const int width = MeanDistance(p[0], p[1], p[2], p[3]), height = MeanDistance(p[1], p[2], p[0], p[3]);
    const auto& ratios = specification.widthToHeightRatioBounds;
    const float ratio = width > 0 && height > 0 ? static_cast<float>(width) / static_cast<float>(height) : 0;
    return IsInOneOf(specification.barcodeWidthRangeArray, width) &&
           IsInOneOf(specification.barcodeHeightRangeArray, height) &&
           (ratios.empty() || std::any_of(ratios.begin(), ratios.end(), [ratio](const auto& bounds) {
                return bounds.first <= ratio && ratio <= bounds.second;
            }));
}

OVTimeoutChecker GetClock(const DecodeBarcodeObject& object) {
    const OVRef<OVSourceImageObject> page = object.GetSourceImageObject();
    return page ? OVTimeoutChecker(page->GetStopState()) : OVTimeoutChecker();
}

// The text, or else the bytes as they were read.
bool MatchesPattern(const DecodeBarcodeObject& object, const TextPattern& pattern) {
    const OVTimeoutChecker clock = GetClock(object);
    if (pattern.Matches(object.payload.text, clock)) return true;
    std::string bytes(reinterpret_cast<const char*>(object.GetBytes()), object.GetBytesLength());
    bytes.resize(std::min(bytes.size(), bytes.find('\0')));
    return pattern.Matches(bytes, clock);
}

bool IsWanted(uint64_t format, uint64_t requested) {
    if (requested == BF_UPC_A && format == BF_EAN_13) return false;
    return (format & requested) != 0;
}

}  // namespace

bool PassesFormatSpecification(const DecodeBarcodeObject& object, const LVX_BarcodeFormatSpecification* specification) {
    if (!specification) return true;
    const int length = static_cast<int>(object.payload.text.size());
    const auto pattern = specification->GetTextRegex();
    return IsInOneOf(specification->barcodeBytesLengthRangeArray, length) &&
           IsInOneOf(specification->barcodeTextLengthRangeArray, length) &&
           IsInOneOf(specification->moduleSizeRangeArray, object.GetModuleSize()) &&
           specification->AllowsAngle(object.GetAngle()) && HasAllowedSize(object.GetVertices(), *specification) &&
           (!pattern || MatchesPattern(object, *pattern));
}

int ValidateDecodedBarcode(DecodeBarcodeObject& object, const LVX_BarcodeReaderTaskSetting& task) {
    constexpr size_t kShortText = 4;
    if (object.isValidated) return VA_SHORT_OR_REPEATED;
    object.isValidated = true;
    const uint64_t requested = task.GetBarcodeFormatIds(), format = object.payload.format;
    const LVX_BarcodeFormatSpecification* specification = task.FindFormatSpecification(format);
    if (!PassesFormatSpecification(object, specification) ||
        object.GetConfidence() < specification->GetMinResultConfidence()) {
        return VA_REFUSED;
    }
    const bool isShort = (format & BF_ONED) && object.payload.text.size() < kShortText;
    if (!isShort && (format & kAddOnFormats)) return VA_ACCEPTED;
    if (!IsWanted(format, requested)) return VA_REFUSED;
    return isShort ? VA_SHORT_OR_REPEATED : VA_ACCEPTED;
}

LVXBarcodeFilterCondition::LVXBarcodeFilterCondition(const OVRef<OV_BarcodeFilteringConditionSetting>& setting)
    : mSetting(setting) {}

bool LVXBarcodeFilterCondition::Check(OVRegionObject* region) {
    const auto* barcode = dynamic_cast<const DecodeBarcodeObject*>(region);
    if (!barcode || !mSetting) return true;
    if (!(barcode->payload.format & mSetting->GetBarcodeFormat()->GetBarcodeFormatIds())) return false;
    const auto pattern = mPattern.Get(mSetting->GetBarcodeTextRegExPattern());
    return !pattern || pattern->Matches(barcode->payload.text, GetClock(*barcode));
}

}  // namespace orvane::lvx
