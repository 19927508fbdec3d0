#include "pipeline/format_groups.h"

#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

struct FormatGroup {
    uint32_t group;
    uint64_t formats;
};
constexpr FormatGroup kFormatGroups[kFormatGroupCount] = {
    // by group index
    {BFG_LINEAR, BF_ONED},           {BFG_PDF417, BF_PDF417},
    {BFG_DATAMATRIX, BF_DATAMATRIX}, {BFG_QR, BF_QR_CODE},
    {BFG_AZTEC, BF_AZTEC},           {BFG_DATABAR, BF_GS1_DATABAR},
    {BFG_MAXICODE, BF_MAXICODE},     {BFG_MICRO_PDF417, BF_MICRO_PDF417},
    {BFG_MICRO_QR, BF_MICRO_QR},     {BFG_POSTAL, BF_POSTALCODE},
    {BFG_DOTCODE, BF_DOTCODE},
};

}  // namespace

int BarcodeFormatContainer::GetFormatIndex(uint32_t groups) {
    for (int index = 0; index < kFormatGroupCount; ++index) {
        if (groups & kFormatGroups[index].group) return index;
    }
    return -1;
}

void BarcodeFormatContainer::SetConfidence(uint32_t group, uint8_t value) {
    const int index = GetFormatIndex(group);
    if (index >= 0) confidences[index] = value;
}

uint8_t BarcodeFormatContainer::GetConfidence(uint32_t group) const {
    const int index = GetFormatIndex(group);
    return index >= 0 ? confidences[index] : 0;
}

uint32_t PublicFormatsToGroupMask(uint64_t formats, BarcodeFormatContainer& container) {
    container.groups = 0;
    for (const FormatGroup& entry : kFormatGroups) {
        if (formats & entry.formats) container.groups |= entry.group;
    }
    return container.groups;
}

void GroupMaskToPublicFormats(BarcodeFormatContainer container, uint64_t* formats) {
    *formats = 0;
    for (const FormatGroup& entry : kFormatGroups) {
        if (container.groups & entry.group) *formats |= entry.formats;
    }
}

uint64_t MapDeblurFormatFlagsToBarcodeFormat(const BarcodeFormatContainer& container) {
    uint64_t formats = 0;
    for (uint32_t group : {BFG_LINEAR, BFG_DATAMATRIX, BFG_PDF417, BFG_QR, BFG_AZTEC, BFG_DATABAR, BFG_MAXICODE,
                           BFG_MICRO_PDF417, BFG_MICRO_QR, BFG_POSTAL, BFG_DOTCODE}) {
        if (!container.HasAnyFormat(group)) continue;
        GroupMaskToPublicFormats(BarcodeFormatContainer(static_cast<int>(group)), &formats);
        break;
    }
    return formats;
}

}  // namespace orvane::lvx
