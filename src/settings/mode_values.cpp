#include "settings/mode_values.h"

#include "platform/base/errorcodes.h"

namespace orvane {
namespace {

constexpr NamedValue kLocalizationModes[] = {
    {"LM_CONNECTED_BLOCKS", LM_CONNECTED_BLOCKS},
    {"LM_STATISTICS", LM_STATISTICS},
    {"LM_LINES", LM_LINES},
    {"LM_SCAN_DIRECTLY", LM_SCAN_DIRECTLY},
    {"LM_STATISTICS_MARKS", LM_STATISTICS_MARKS},
    {"LM_STATISTICS_POSTAL_CODE", LM_STATISTICS_POSTAL_CODE},
    {"LM_CENTRE", LM_CENTRE},
    {"LM_ONED_FAST_SCAN", LM_ONED_FAST_SCAN},
    {"LM_NEURAL_NETWORK", LM_NEURAL_NETWORK},
    {"LM_END", LM_END},
    {"LM_SKIP", LM_SKIP},
};

constexpr NamedValue kDeblurModes[] = {
    {"DM_DIRECT_BINARIZATION", DM_DIRECT_BINARIZATION},
    {"DM_THRESHOLD_BINARIZATION", DM_THRESHOLD_BINARIZATION},
    {"DM_GRAY_EQUALIZATION", DM_GRAY_EQUALIZATION},
    {"DM_SMOOTHING", DM_SMOOTHING},
    {"DM_MORPHING", DM_MORPHING},
    {"DM_DEEP_ANALYSIS", DM_DEEP_ANALYSIS},
    {"DM_SHARPENING", DM_SHARPENING},
    {"DM_BASED_ON_LOC_BIN", DM_BASED_ON_LOC_BIN},
    {"DM_SHARPENING_SMOOTHING", DM_SHARPENING_SMOOTHING},
    {"DM_NEURAL_NETWORK", DM_NEURAL_NETWORK},
    {"DM_END", DM_END},
    {"DM_SKIP", DM_SKIP},
};

constexpr NamedValue kDeblurMethods[] = {
    {"OneDGeneral", DEBLUR_ONED_GENERAL},
    {"TwoDGeneral", DEBLUR_TWOD_GENERAL},
    {"EAN13Enhanced", DEBLUR_EAN13_ENHANCED},
};

constexpr NamedValue kDeformationResistingModes[] = {
    {"DRM_AUTO", DRM_AUTO},
    {"DRM_GENERAL", DRM_GENERAL},
    {"DRM_BROAD_WARP", DRM_BROAD_WARP},
    {"DRM_LOCAL_REFERENCE", DRM_LOCAL_REFERENCE},
    {"DRM_DEWRINKLE", DRM_DEWRINKLE},
    {"DRM_SKIP", DRM_SKIP},
};

constexpr NamedValue kBarcodeComplementModes[] = {
    {"BCM_AUTO", BCM_AUTO},
    {"BCM_GENERAL", BCM_GENERAL},
    {"BCM_SKIP", BCM_SKIP},
};

constexpr NamedValue kBarcodeScaleModes[] = {
    {"BSM_SKIP", BSM_SKIP},
    {"BSM_AUTO", BSM_AUTO},
    {"BSM_LINEAR_INTERPOLATION", BSM_LINEAR_INTERPOLATION},
    {"BSM_NEAREST_NEIGHBOUR_INTERPOLATION", BSM_NEAREST_NEIGHBOUR_INTERPOLATION},
};

constexpr NamedValue kTextResultOrderModes[] = {
    {"TROM_CONFIDENCE", TROM_CONFIDENCE},
    {"TROM_POSITION", TROM_POSITION},
    {"TROM_FORMAT", TROM_FORMAT},
    {"TROM_SKIP", TROM_SKIP},
};

constexpr NamedValue kDPMCodeReadingModes[] = {
    {"DPMCRM_AUTO", DPMCRM_AUTO},
    {"DPMCRM_GENERAL", DPMCRM_GENERAL},
    {"DPMCRM_SKIP", DPMCRM_SKIP},
};

constexpr NamedValue kMirrorModes[] = {
    {"MM_NORMAL", MM_NORMAL},
    {"MM_MIRROR", MM_MIRROR},
    {"MM_BOTH", MM_BOTH},
};

constexpr NamedValue kPartitionModes[] = {
    {"PM_WHOLE_BARCODE", PM_WHOLE_BARCODE},
    {"PM_ALIGNMENT_PARTITION", PM_ALIGNMENT_PARTITION},
};

constexpr NamedValue kMSICodeCheckDigitCalculations[] = {
    {"MSICCDC_NO_CHECK_DIGIT", MSICCDC_NO_CHECK_DIGIT},
    {"MSICCDC_MOD_10", MSICCDC_MOD_10},
    {"MSICCDC_MOD_11", MSICCDC_MOD_11},
    {"MSICCDC_MOD_1110", MSICCDC_MOD_1110},
    {"MSICCDC_MOD_1010", MSICCDC_MOD_1010},
};

constexpr NamedValue kDataMatrixSizeOptions[] = {
    {"DMS_DEFAULT", 0},
    {"DMS_ALL", 1},
    {"DMS_SQUARE", 2},
    {"DMS_RECTANGLE", 3},
    {"DMS_DMRE", 4},
    {"DMS_SQUARE_10_10", 5},
    {"DMS_SQUARE_12_12", 6},
    {"DMS_SQUARE_14_14", 7},
    {"DMS_SQUARE_16_16", 8},
    {"DMS_SQUARE_18_18", 9},
    {"DMS_SQUARE_20_20", 10},
    {"DMS_SQUARE_22_22", 11},
    {"DMS_SQUARE_24_24", 12},
    {"DMS_SQUARE_26_26", 13},
    {"DMS_SQUARE_32_32", 14},
    {"DMS_SQUARE_36_36", 15},
    {"DMS_SQUARE_40_40", 16},
    {"DMS_SQUARE_44_44", 17},
    {"DMS_SQUARE_48_48", 18},
    {"DMS_SQUARE_52_52", 19},
    {"DMS_SQUARE_64_64", 20},
    {"DMS_SQUARE_72_72", 21},
    {"DMS_SQUARE_80_80", 22},
    {"DMS_SQUARE_88_88", 23},
    {"DMS_SQUARE_96_96", 24},
    {"DMS_SQUARE_104_104", 25},
    {"DMS_SQUARE_120_120", 26},
    {"DMS_SQUARE_132_132", 27},
    {"DMS_SQUARE_144_144", 28},
    {"DMS_RECTANGLE_8_18", 29},
    {"DMS_RECTANGLE_8_32", 30},
    {"DMS_RECTANGLE_12_26", 31},
    {"DMS_RECTANGLE_12_36", 32},
    {"DMS_RECTANGLE_16_36", 33},
    {"DMS_RECTANGLE_16_48", 34},
    {"DMS_DMRE_8_48", 35},
    {"DMS_DMRE_8_64", 36},
    {"DMS_DMRE_8_80", 37},
    {"DMS_DMRE_8_96", 38},
    {"DMS_DMRE_8_120", 39},
    {"DMS_DMRE_8_144", 40},
    {"DMS_DMRE_12_64", 41},
    {"DMS_DMRE_12_88", 42},
    {"DMS_DMRE_16_64", 43},
    {"DMS_DMRE_20_36", 44},
    {"DMS_DMRE_20_44", 45},
    {"DMS_DMRE_20_64", 46},
    {"DMS_DMRE_22_48", 47},
    {"DMS_DMRE_24_48", 48},
    {"DMS_DMRE_24_64", 49},
    {"DMS_DMRE_26_40", 50},
    {"DMS_DMRE_26_48", 51},
    {"DMS_DMRE_26_64", 52},
};

}  // namespace

std::span<const NamedValue> LocalizationModeNames() { return kLocalizationModes; }
std::span<const NamedValue> DeblurModeNames() { return kDeblurModes; }
std::span<const NamedValue> DeblurMethodNames() { return kDeblurMethods; }
std::span<const NamedValue> DeformationResistingModeNames() { return kDeformationResistingModes; }
std::span<const NamedValue> BarcodeComplementModeNames() { return kBarcodeComplementModes; }
std::span<const NamedValue> BarcodeScaleModeNames() { return kBarcodeScaleModes; }
std::span<const NamedValue> TextResultOrderModeNames() { return kTextResultOrderModes; }
std::span<const NamedValue> DPMCodeReadingModeNames() { return kDPMCodeReadingModes; }
std::span<const NamedValue> MirrorModeNames() { return kMirrorModes; }
std::span<const NamedValue> PartitionModeNames() { return kPartitionModes; }
std::span<const NamedValue> MSICodeCheckDigitCalculationNames() { return kMSICodeCheckDigitCalculations; }
std::span<const NamedValue> DataMatrixSizeOptionNames() { return kDataMatrixSizeOptions; }

const char* ModeValueToName(int value, std::span<const NamedValue> names) {
    const char* name = FindNameOfValue(names, value);
    return *name ? name : names.front().name;
}

const char* GetLocalizationModeShortName(int mode) {
    constexpr int kLogged = LM_CONNECTED_BLOCKS | LM_STATISTICS | LM_LINES | LM_SCAN_DIRECTLY;
    const char* name = (mode & ~kLogged) == 0 ? FindNameOfValue(kLocalizationModes, mode) : "";
    return *name ? name : "unkown";
}

int ReadNamedValues(OV_ParameterFieldBase& field, const std::string& key, std::span<const NamedValue> names,
                    const std::vector<std::string>& texts, std::vector<int>& values) {
    std::vector<int> found;
    for (const std::string& text : texts) {
        const NamedValue* value = FindNamedValue(names, text);
        if (!value) return field.HandleError(key, EC_VALUE_INVALID, "");
        found.push_back(value->value);
    }
    values = found;
    return EC_OK;
}

void WriteNamedValues(OV_ParameterFieldBase& field, const std::string& key, std::span<const NamedValue> names,
                      const std::vector<int>& values) {
    std::vector<std::string> texts;
    for (int value : values) texts.push_back(ModeValueToName(value, names));
    UpdateJsonValueWithStringList(&field, key, texts);
}

}  // namespace orvane
