#pragma once

#include <climits>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "platform/imaging/parameters/mode_list.h"
#include "settings/format_specification.h"
#include "settings/mode_values.h"

// The members of a format specification and their keys: reading and writing walk these tables.
namespace orvane {

inline const std::string kMinResultConfidenceKey = "MinResultConfidence";
inline const std::string kBarcodeTextRegExPatternKey = "BarcodeTextRegExPattern";
inline const std::string kMirrorModeKey = "MirrorMode";
inline const std::string kBarcodeFormatIdsKey = "BarcodeFormatIds";
inline const std::string kBarcodeTextLengthRangeArrayKey = "BarcodeTextLengthRangeArray";
inline const std::string kCode128SubsetKey = "Code128Subset";
inline const std::string kHeadModuleRatioKey = "HeadModuleRatio";
inline const std::string kStandardFormatKey = "StandardFormat";
inline const std::string kPatchCodeSearchingMarginsKey = "PatchCodeSearchingMargins";

using FormatSpecification = LVX_BarcodeFormatSpecification;

struct SpecificationNumber {
    std::string key;
    int FormatSpecification::*member;
    std::pair<int, int> range;
};
inline const SpecificationNumber kSpecificationNumbers[] = {
    {"AllModuleDeviation", &FormatSpecification::allModuleDeviation, {0, INT_MAX}},
    {"BarcodeZoneMinDistanceToImageBorders", &FormatSpecification::barcodeZoneMinDistanceToImageBorders, {0, INT_MAX}},
    {"EnableDataMatrixECC000-140", &FormatSpecification::enableDataMatrixECC000_140, {0, 1}},
    {"EnableQRCodeModel1", &FormatSpecification::enableQRCodeModel1, {0, 1}},
    {"FindUnevenModuleBarcode", &FormatSpecification::findUnevenModuleBarcode, {0, 1}},
    {"MinQuietZoneWidth", &FormatSpecification::minQuietZoneWidth, {0, INT_MAX}},
    {kMinResultConfidenceKey, &FormatSpecification::minResultConfidence, {0, 100}},
    {"RequireStartStopChars", &FormatSpecification::requireStartStopChars, {0, 1}},
    {"ReturnPartialBarcodeValue", &FormatSpecification::returnPartialBarcodeValue, {0, 1}},
    {"VerifyCheckDigit", &FormatSpecification::verifyCheckDigit, {0, 1}},
    {"EnableAddOnCode", &FormatSpecification::enableAddOnCode, {0, 1}},
    {"IncludeTrailingCheckDigit", &FormatSpecification::includeTrailingCheckDigit, {0, 1}},
    {"IncludeImpliedAI01", &FormatSpecification::includeImpliedAI01, {0, 1}},
    {"ExpectedBarcodesCount", &FormatSpecification::expectedBarcodesCount, {1, INT_MAX}},
    {"HasVerticalQuietZone", &FormatSpecification::hasVerticalQuietZone, {0, 1}},
};

struct SpecificationText {
    std::string key;
    std::string FormatSpecification::*member;
};
inline const SpecificationText kSpecificationTexts[] = {
    {"AustralianPostEncodingTable", &FormatSpecification::australianPostEncodingTable},
    {kBarcodeTextRegExPatternKey, &FormatSpecification::barcodeTextRegExPattern},
    {kCode128SubsetKey, &FormatSpecification::code128Subset},
    {kHeadModuleRatioKey, &FormatSpecification::headModuleRatio},
    {kStandardFormatKey, &FormatSpecification::standardFormat},
    {"TailModuleRatio", &FormatSpecification::tailModuleRatio},
};

struct SpecificationName {
    std::string key;
    int FormatSpecification::*member;
    std::span<const NamedValue> (*names)();
};
inline const SpecificationName kSpecificationNames[] = {
    {kMirrorModeKey, &FormatSpecification::mirrorMode, MirrorModeNames},
    {"MSICodeCheckDigitCalculation", &FormatSpecification::msiCodeCheckDigitCalculation,
     MSICodeCheckDigitCalculationNames},
};

struct SpecificationNameList {
    std::string key;
    std::vector<int> FormatSpecification::*member;
    std::span<const NamedValue> (*names)();
};
inline const SpecificationNameList kSpecificationNameLists[] = {
    {"PartitionModes", &FormatSpecification::partitionModes, PartitionModeNames},
    {"DataMatrixSizeOptions", &FormatSpecification::dataMatrixSizeOptions, DataMatrixSizeOptionNames},
};

// Calls visit(key, member, what an element is before its own members are read) for every list of objects.
template <class Visitor>
void ForEachObjectList(const Visitor& visit) {
    constexpr std::pair<int, int> kAnyNumber{0, INT_MAX};
    const OV_RangeSetting anyLength(0, INT_MAX, kAnyNumber);
    visit("BarcodeAngleRangeArray", &FormatSpecification::barcodeAngleRangeArray, BarcodeAngleRange(0, 360, {0, 360}));
    visit("BarcodeBytesLengthRangeArray", &FormatSpecification::barcodeBytesLengthRangeArray, anyLength);
    visit("BarcodeComplementModes", &FormatSpecification::barcodeComplementModes,
          BarcodeComplementModeSetting(BCM_SKIP));
    visit("BarcodeHeightRangeArray", &FormatSpecification::barcodeHeightRangeArray, anyLength);
    visit(kBarcodeTextLengthRangeArrayKey, &FormatSpecification::barcodeTextLengthRangeArray, anyLength);
    visit("BarcodeWidthRangeArray", &FormatSpecification::barcodeWidthRangeArray, anyLength);
    visit("BarcodeZoneBarCountRangeArray", &FormatSpecification::barcodeZoneBarCountRangeArray,
          BarcodeZoneBarCountRange(1, 128, kAnyNumber));
    visit("DeformationResistingModes", &FormatSpecification::deformationResistingModes,
          DeformationResistingModeSetting(DRM_GENERAL));
    visit("ModuleSizeRangeArray", &FormatSpecification::moduleSizeRangeArray, ModuleSizeRange(3, 20, kAnyNumber));
    visit("BarcodeZoneWidthToHeightRatioRangeArray", &FormatSpecification::barcodeZoneWidthToHeightRatioRangeArray,
          BarcodeZoneWidthToHeightRatioRange(0, 100, {0, 10000}));
}

}  // namespace orvane
