/*
 * Translates between sets of barcode formats held as 64-bit masks and the names used for them in
 * settings. Both directions search the kBarcodeFormatNames table, which also supplies the exported
 * arrays of names and masks. Each setter validates its whole input before it replaces the stored
 * mask.
 */
#include "platform/imaging/parameters/barcode_format_setting.h"

#include <algorithm>

#include "platform/base/barcode_format_names.h"
#include "platform/base/errorcodes.h"
#include "platform/imaging/parameters/named_value.h"

namespace orvane {
namespace {

constexpr int kFormatCount = kBarcodeFormatsOfSettings;
constexpr const auto& kFormats = kBarcodeFormatNames;

}  // namespace

// Exported as plain arrays, which no loop can fill before the program starts.
#define TEN_FORMATS(first, member)                                                                              \
    kFormats[first].member, kFormats[first + 1].member, kFormats[first + 2].member, kFormats[first + 3].member, \
        kFormats[first + 4].member, kFormats[first + 5].member, kFormats[first + 6].member,                     \
        kFormats[first + 7].member, kFormats[first + 8].member, kFormats[first + 9].member
// Five blocks of ten rows plus row 50 make 51 entries. When the table changes length, this list
// must change too; the static_assert below stops the build if the counts differ.
#define ALL_FORMATS(member)                                                                            \
    TEN_FORMATS(0, member), TEN_FORMATS(10, member), TEN_FORMATS(20, member), TEN_FORMATS(30, member), \
        TEN_FORMATS(40, member), kFormats[50].member
const char* const PARAEXPORT_sOVBarcodeFormats[] = {ALL_FORMATS(inSettings)};
const uint64_t PARAEXPORT_iOVBarcodeFormats[] = {ALL_FORMATS(formats)};
static_assert(std::size(PARAEXPORT_sOVBarcodeFormats) == kFormatCount);
const int PARAEXPORT_BARCODE_FORMAT_COUNT = kFormatCount;

OV_BarcodeFormatSetting::OV_BarcodeFormatSetting(uint64_t mask) : mMask(mask) {}

// An empty mask is refused and the old one stays. Bits are not checked against the table.
int OV_BarcodeFormatSetting::SetBarcodeFormats(uint64_t mask) {
    if (mask == 0) return EC_VALUE_INVALID;
    mMask = mask;
    return EC_OK;
}

// Joins the masks of the names, so order and repeats do not matter. One unknown name rejects the
// list before mMask changes, and an empty list fails through the zero check of the other overload.
int OV_BarcodeFormatSetting::SetBarcodeFormats(const std::vector<std::string>& names) {
    uint64_t mask = 0;
    for (const std::string& name : names) {
        const BarcodeFormatNames* end = kFormats + kFormatCount;
        const BarcodeFormatNames* row = std::find_if(
            kFormats, end, [&name](const BarcodeFormatNames& names) { return IsSameName(name, names.inSettings); });
        if (row == end) return EC_VALUE_INVALID;
        mask |= row->formats;
    }
    return SetBarcodeFormats(mask);
}

// A mask equal to one table row gives just that name. Otherwise the rows from
// kSingleBarcodeFormats on come first, if all their bits are set, and the single formats fill in
// the rest.
std::vector<std::string> OV_BarcodeFormatSetting::GetFormatStrArray() const {
    for (int i = 0; i < kFormatCount; ++i) {
        if (kFormats[i].formats == mMask) return {kFormats[i].inSettings};
    }
    std::vector<std::string> names;
    uint64_t left = mMask;
    for (int i = kSingleBarcodeFormats; i < kFormatCount; ++i) {
        // Compared with mMask, not with left, so rows that overlap are listed side by side.
        if ((mMask & kFormats[i].formats) != kFormats[i].formats) continue;
        names.push_back(kFormats[i].inSettings);
        left &= ~kFormats[i].formats;
    }
    for (int i = 0; i < kSingleBarcodeFormats; ++i) {
        // Only formats not covered by a row named above are added; bits that no row knows are
        // dropped.
        if (left & kFormats[i].formats) names.push_back(kFormats[i].inSettings);
    }
    return names;
}

}  // namespace orvane
