/*
 * Translates between 64-bit masks of public barcode formats and the 32-bit groups of a
 * BarcodeFormatContainer, with the table kFormatGroups as the key. A group's place in that table
 * is also its place in the container's confidences, so SetConfidence and GetConfidence both go
 * through GetFormatIndex. Going to groups and back can widen a mask, because one format sets its
 * group and the way back returns the formats of the whole group.
 */
#include "pipeline/format_groups.h"

#include "settings/format_families.h"

namespace orvane::lvx {

static_assert(
    [] {
        constexpr uint64_t kWithoutGroup = kLinearFormatMask | BF_PATCHCODE | kAddOnFormats | BF_GS1_COMPOSITE |
                                           BF_NONSTANDARD_BARCODE | BF_PHARMACODE;
        uint64_t named = 0;
        for (int i = 0; i < kSingleBarcodeFormats; ++i) named |= kBarcodeFormatNames[i].formats;
        // The exclusive or keeps the formats that stand in just one of the two tables, and the
        // mask then takes out those that may lack a group.
        return ((named ^ FormatsOf(kAllGroups)) & ~kWithoutGroup) == 0;
    }(),
    "a format has a name but no group, or a group but no name");

// With several bits set, the entry nearest the front of the table decides.
int BarcodeFormatContainer::GetFormatIndex(uint32_t groups) {
    for (int index = 0; index < kFormatGroupCount; ++index) {
        if (groups & kFormatGroups[index].group) return index;
    }
    return -1;
}

// A value for a group without an index is dropped, and GetConfidence reads such a group as 0.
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
    *formats = FormatsOf(container.groups);
}

// The answer covers one group even if the container holds several: with linear and QR both set,
// the linear formats alone come back, as BFG_LINEAR stands first in kInOrder.
uint64_t MapDeblurFormatFlagsToBarcodeFormat(const BarcodeFormatContainer& container) {
    static constexpr uint32_t kInOrder[] = {BFG_LINEAR,   BFG_DATAMATRIX, BFG_PDF417,   BFG_QR,
                                            BFG_AZTEC,    BFG_DATABAR,    BFG_MAXICODE, BFG_MICRO_PDF417,
                                            BFG_MICRO_QR, BFG_POSTAL,     BFG_DOTCODE};
    static_assert(GroupsIn(kInOrder) == kAllGroups, "no network model would serve the missing group");
    for (uint32_t group : kInOrder) {
        if (container.HasAnyFormat(group)) return FormatsOf(group);
    }
    return 0;
}

}  // namespace orvane::lvx
