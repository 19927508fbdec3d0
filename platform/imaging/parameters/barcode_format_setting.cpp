#include "platform/imaging/parameters/barcode_format_setting.h"

#include <algorithm>

#include "platform/base/errorcodes.h"
#include "platform/imaging/parameters/named_value.h"

namespace orvane {
namespace {

struct FormatRow {
    const char* name;
    uint64_t value;
};

// Single formats by their bit, then the combinations.
constexpr int kSingleFormats = 45;
constexpr FormatRow kFormats[] = {
    {"BF_CODE_39", 0x1},
    {"BF_CODE_128", 0x2},
    {"BF_CODE_93", 0x4},
    {"BF_CODABAR", 0x8},
    {"BF_ITF", 0x10},
    {"BF_EAN_13", 0x20},
    {"BF_EAN_8", 0x40},
    {"BF_UPC_A", 0x80},
    {"BF_UPC_E", 0x100},
    {"BF_INDUSTRIAL_25", 0x200},
    {"BF_CODE_39_EXTENDED", 0x400},
    {"BF_GS1_DATABAR_OMNIDIRECTIONAL", 0x800},
    {"BF_GS1_DATABAR_TRUNCATED", 0x1000},
    {"BF_GS1_DATABAR_STACKED", 0x2000},
    {"BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL", 0x4000},
    {"BF_GS1_DATABAR_EXPANDED", 0x8000},
    {"BF_GS1_DATABAR_EXPANDED_STACKED", 0x10000},
    {"BF_GS1_DATABAR_LIMITED", 0x20000},
    {"BF_PATCHCODE", 0x40000},
    {"BF_MICRO_PDF417", 0x80000},
    {"BF_MSI_CODE", 0x100000},
    {"BF_CODE_11", 0x200000},
    {"BF_TWO_DIGIT_ADD_ON", 0x400000},
    {"BF_FIVE_DIGIT_ADD_ON", 0x800000},
    {"BF_CODE_32", 0x1000000},
    {"BF_PDF417", 0x2000000},
    {"BF_QR_CODE", 0x4000000},
    {"BF_DATAMATRIX", 0x8000000},
    {"BF_AZTEC", 0x10000000},
    {"BF_MAXICODE", 0x20000000},
    {"BF_MICRO_QR", 0x40000000},
    {"BF_GS1_COMPOSITE", 0x80000000},
    {"BF_NONSTANDARD_BARCODE", 0x100000000},
    {"BF_DOTCODE", 0x200000000},
    {"BF_PHARMACODE_ONE_TRACK", 0x400000000},
    {"BF_PHARMACODE_TWO_TRACK", 0x800000000},
    {"BF_MATRIX_25", 0x1000000000},
    {"BF_TELEPEN", 0x2000000000},
    {"BF_TELEPEN_NUMERIC", 0x4000000000},
    {"BF_USPSINTELLIGENTMAIL", 0x10000000000000},
    {"BF_POSTNET", 0x20000000000000},
    {"BF_PLANET", 0x40000000000000},
    {"BF_AUSTRALIANPOST", 0x80000000000000},
    {"BF_RM4SCC", 0x100000000000000},
    {"BF_KIX", 0x200000000000000},
    {"BF_ALL", 0xFFFFFFFEFFFFFFFF},
    {"BF_ONED", 0x3007FF},
    {"BF_DEFAULT", 0xFE3BFFFF},
    {"BF_GS1_DATABAR", 0x3F800},
    {"BF_POSTALCODE", 0x3F0000000000000},
    {"BF_PHARMACODE", 0xC00000000},
};
constexpr int kFormatCount = sizeof kFormats / sizeof kFormats[0];

}  // namespace

const char* const PARAEXPORT_sOVBarcodeFormats[] = {
    kFormats[0].name,  kFormats[1].name,  kFormats[2].name,  kFormats[3].name,  kFormats[4].name,  kFormats[5].name,
    kFormats[6].name,  kFormats[7].name,  kFormats[8].name,  kFormats[9].name,  kFormats[10].name, kFormats[11].name,
    kFormats[12].name, kFormats[13].name, kFormats[14].name, kFormats[15].name, kFormats[16].name, kFormats[17].name,
    kFormats[18].name, kFormats[19].name, kFormats[20].name, kFormats[21].name, kFormats[22].name, kFormats[23].name,
    kFormats[24].name, kFormats[25].name, kFormats[26].name, kFormats[27].name, kFormats[28].name, kFormats[29].name,
    kFormats[30].name, kFormats[31].name, kFormats[32].name, kFormats[33].name, kFormats[34].name, kFormats[35].name,
    kFormats[36].name, kFormats[37].name, kFormats[38].name, kFormats[39].name, kFormats[40].name, kFormats[41].name,
    kFormats[42].name, kFormats[43].name, kFormats[44].name, kFormats[45].name, kFormats[46].name, kFormats[47].name,
    kFormats[48].name, kFormats[49].name, kFormats[50].name,
};
const uint64_t PARAEXPORT_iOVBarcodeFormats[] = {
    kFormats[0].value,  kFormats[1].value,  kFormats[2].value,  kFormats[3].value,  kFormats[4].value,
    kFormats[5].value,  kFormats[6].value,  kFormats[7].value,  kFormats[8].value,  kFormats[9].value,
    kFormats[10].value, kFormats[11].value, kFormats[12].value, kFormats[13].value, kFormats[14].value,
    kFormats[15].value, kFormats[16].value, kFormats[17].value, kFormats[18].value, kFormats[19].value,
    kFormats[20].value, kFormats[21].value, kFormats[22].value, kFormats[23].value, kFormats[24].value,
    kFormats[25].value, kFormats[26].value, kFormats[27].value, kFormats[28].value, kFormats[29].value,
    kFormats[30].value, kFormats[31].value, kFormats[32].value, kFormats[33].value, kFormats[34].value,
    kFormats[35].value, kFormats[36].value, kFormats[37].value, kFormats[38].value, kFormats[39].value,
    kFormats[40].value, kFormats[41].value, kFormats[42].value, kFormats[43].value, kFormats[44].value,
    kFormats[45].value, kFormats[46].value, kFormats[47].value, kFormats[48].value, kFormats[49].value,
    kFormats[50].value,
};
const int PARAEXPORT_BARCODE_FORMAT_COUNT = kFormatCount;

OV_BarcodeFormatSetting::OV_BarcodeFormatSetting(uint64_t mask) : mMask(mask) {}

int OV_BarcodeFormatSetting::SetBarcodeFormats(uint64_t mask) {
    if (mask == 0) return EC_VALUE_INVALID;
    mMask = mask;
    return EC_OK;
}

int OV_BarcodeFormatSetting::SetBarcodeFormats(const std::vector<std::string>& names) {
    uint64_t mask = 0;
    for (const std::string& name : names) {
        const FormatRow* row = std::find_if(std::begin(kFormats), std::end(kFormats),
                                            [&name](const FormatRow& format) { return IsSameName(name, format.name); });
        if (row == std::end(kFormats)) return EC_VALUE_INVALID;
        mask |= row->value;
    }
    return SetBarcodeFormats(mask);
}

std::vector<std::string> OV_BarcodeFormatSetting::GetFormatStrArray() const {
    for (const FormatRow& row : kFormats) {
        if (row.value == mMask) return {row.name};
    }
    std::vector<std::string> names;
    uint64_t left = mMask;
    for (int i = kSingleFormats; i < kFormatCount; ++i) {
        if ((mMask & kFormats[i].value) != kFormats[i].value) continue;
        names.push_back(kFormats[i].name);
        left &= ~kFormats[i].value;
    }
    for (int i = 0; i < kSingleFormats; ++i) {
        if (left & kFormats[i].value) names.push_back(kFormats[i].name);
    }
    return names;
}

}  // namespace orvane
