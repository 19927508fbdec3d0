/*
 * Connects the members of the image mode settings to their JSON form and to a text that identifies
 * their values. In each class with JSON support, BindSetter ties a key to a member and its
 * accepted range, UpdateJsonValue writes the members back under the same keys, and GetHashText
 * joins the values into one string. A new parameter therefore has to be added in all three places,
 * with the same key in the first two.
 */
#include "platform/imaging/parameters/image_mode_settings.h"

#include <json/json.h>

#include <climits>
#include <initializer_list>

#include "platform/base/errorcodes.h"
#include "platform/imaging/parameters/named_value.h"

namespace orvane {
namespace {

// These tables serve both directions: BindMode passes them on for reading names, and WriteMode
// searches them by value. A mode missing here has no name to be written or read.
constexpr NamedValue kColourConversionModes[] = {{"CCM_GENERAL", CCM_GENERAL}};
constexpr NamedValue kGrayscaleTransformationModes[] = {
    {"GTM_SKIP", GTM_SKIP}, {"GTM_INVERTED", GTM_INVERTED}, {"GTM_ORIGINAL", GTM_ORIGINAL}, {"GTM_BOTH", GTM_BOTH}};
constexpr NamedValue kGrayscaleEnhancementModes[] = {{"GEM_SKIP", GEM_SKIP}, {"GEM_GENERAL", GEM_GENERAL}};
constexpr NamedValue kBinarizationModes[] = {{"BM_LOCAL", BM_LOCAL}};
constexpr NamedValue kRegionPredetectionModes[] = {{"RPM_SKIP", RPM_SKIP}, {"RPM_DENSE_BLOCKS", RPM_DENSE_BLOCKS}};

// The brackets keep neighbouring numbers apart: 1 and 12 give [1][12], while 11 and 2 give
// [11][2]. Without them both would read 112.
std::string TextOf(std::initializer_list<int> values) {
    std::string text;
    for (int value : values) text += '[' + std::to_string(value) + ']';
    return text;
}

// Holds on to no copy of the mode: the member itself is passed by reference, together with the
// names it may take.
void BindMode(OV_ParameterFieldBase& field, std::span<const NamedValue> names, int& mode) {
    BindNamedMember(field, OV_ParameterFieldBase::ModeKey, names, mode);
}

// Counterpart of BindMode; the table passed must be the same in both, or a written name could not
// be read back.
void WriteMode(OV_ParameterFieldBase& field, std::span<const NamedValue> names, int mode) {
    field.UpdateJsonValueInner(OV_ParameterFieldBase::ModeKey, FindNameOfValue(names, mode));
}

}  // namespace

OV_ImageScaleSetting::OV_ImageScaleSetting(int scaleType) : mScaleType(scaleType) {}

void OV_ImageScaleSetting::UpdateJsonValue(bool) {
    UpdateJsonValueInner("ScaleType", mScaleType);
    UpdateJsonValueInner("ReferenceEdge", mReferenceEdge);
    UpdateJsonValueInner("EdgeLengthThreshold", mEdgeLengthThreshold);
}

void OV_ImageScaleSetting::BindSetter() {
    // The pair is a range, so IST_REDUCE must not be greater than IST_NONE.
    BindIntMember(*this, "ScaleType", mScaleType, {IST_REDUCE, IST_NONE});
    BindIntMember(*this, "ReferenceEdge", mReferenceEdge, {0, 1});
    BindIntMember(*this, "EdgeLengthThreshold", mEdgeLengthThreshold, {1, INT_MAX});
}

// Values are told apart by position alone, so the order has to stay fixed.
const std::string& OV_ImageScaleSetting::GetHashText() {
    return SetString(TextOf({mScaleType, mReferenceEdge, mEdgeLengthThreshold}));
}

// Reports the threshold only while reduction is on. Thresholds start at 1, so -1 cannot be
// mistaken for one.
int OV_ImageScaleSetting::GetSimplifiedSettingVal() const {
    return mScaleType == IST_REDUCE ? mEdgeLengthThreshold : -1;
}

// Setting a threshold also switches reduction on, so that GetSimplifiedSettingVal returns the same
// value afterwards. Values below 1 are refused before anything changes, matching the lower bound
// in BindSetter; the reference edge keeps its value.
int OV_ImageScaleSetting::SetSimplifiedSettingVal(int value) {
    if (value < 1) return EC_SIMPLIFIED_VALUE_INVALID;
    mScaleType = IST_REDUCE;
    mEdgeLengthThreshold = value;
    SetModeHash("");
    return EC_OK;
}

OV_ColourConversionModeSetting::OV_ColourConversionModeSetting(int mode) : mMode(mode) {}

void OV_ColourConversionModeSetting::UpdateJsonValue(bool) {
    WriteMode(*this, kColourConversionModes, mMode);
    UpdateJsonValueInner("ReferChannel", mReferChannel);
    UpdateJsonValueInner("RedChannelWeight", mRedWeight);
    UpdateJsonValueInner("GreenChannelWeight", mGreenWeight);
    UpdateJsonValueInner("BlueChannelWeight", mBlueWeight);
}

void OV_ColourConversionModeSetting::BindSetter() {
    // Shared by the three weights. -1 lies below the weights proper and is accepted as well.
    constexpr std::pair<int, int> kWeights{-1, 1000};
    BindMode(*this, kColourConversionModes, mMode);
    // Accepts -1 besides the three channel indices 0 to 2.
    BindIntMember(*this, "ReferChannel", mReferChannel, {-1, 2});
    BindIntMember(*this, "RedChannelWeight", mRedWeight, kWeights);
    BindIntMember(*this, "GreenChannelWeight", mGreenWeight, kWeights);
    BindIntMember(*this, "BlueChannelWeight", mBlueWeight, kWeights);
}

const std::string& OV_ColourConversionModeSetting::GetHashText() {
    // The mode comes first, then the channel and the weights in the order red, green, blue;
    // swapping two would make different settings look alike only by chance but would change every
    // existing text.
    return SetString(TextOf({mMode, mReferChannel, mRedWeight, mGreenWeight, mBlueWeight}));
}

OV_GrayscaleTransformationModeSetting::OV_GrayscaleTransformationModeSetting(int mode) : mMode(mode) {}

void OV_GrayscaleTransformationModeSetting::UpdateJsonValue(bool) {
    WriteMode(*this, kGrayscaleTransformationModes, mMode);
}

void OV_GrayscaleTransformationModeSetting::BindSetter() { BindMode(*this, kGrayscaleTransformationModes, mMode); }

const std::string& OV_GrayscaleTransformationModeSetting::GetHashText() { return SetString(TextOf({mMode})); }

OV_GrayscaleEnhancementModeSetting::OV_GrayscaleEnhancementModeSetting(int mode) : mMode(mode) {}

void OV_GrayscaleEnhancementModeSetting::UpdateJsonValue(bool) { WriteMode(*this, kGrayscaleEnhancementModes, mMode); }

void OV_GrayscaleEnhancementModeSetting::BindSetter() { BindMode(*this, kGrayscaleEnhancementModes, mMode); }

const std::string& OV_GrayscaleEnhancementModeSetting::GetHashText() { return SetString(TextOf({mMode})); }

// Writes every bound member, including those that still hold their defaults. The keys must match
// those in BindSetter letter for letter.
void OV_BinarizationModeSetting::UpdateJsonValue(bool) {
    WriteMode(*this, kBinarizationModes, mValues.mode);
    UpdateJsonValueInner("BlockSizeX", mValues.blockSizeX);
    UpdateJsonValueInner("BlockSizeY", mValues.blockSizeY);
    UpdateJsonValueInner("EnableFillBinaryVacancy", mValues.fillVacancy);
    UpdateJsonValueInner("GrayscaleEnhancementModesIndex", mValues.enhancementIndex);
    UpdateJsonValueInner("ThresholdCompensation", mValues.compensation);
    UpdateJsonValueInner("MorphOperation", mValues.morphOperation);
    UpdateJsonValueInner("MorphShape", mValues.morphShape);
    UpdateJsonValueInner("MorphKernelSizeX", mValues.morphKernelSizeX);
    UpdateJsonValueInner("MorphKernelSizeY", mValues.morphKernelSizeY);
}

void OV_BinarizationModeSetting::BindSetter() {
    // Block sides and kernel sides have separate limits, each shared by the X and Y member. Zero
    // is accepted for both.
    constexpr std::pair<int, int> kBlockSides{0, 65535}, kKernelSides{0, 1000};
    BindMode(*this, kBinarizationModes, mValues.mode);
    BindIntMember(*this, "BlockSizeX", mValues.blockSizeX, kBlockSides);
    BindIntMember(*this, "BlockSizeY", mValues.blockSizeY, kBlockSides);
    BindIntMember(*this, "EnableFillBinaryVacancy", mValues.fillVacancy, {0, 1});
    // The lower bound of -1 lets the setting hold a value that is no position in a list; the upper
    // end is open, since the length of that list is not known here.
    BindIntMember(*this, "GrayscaleEnhancementModesIndex", mValues.enhancementIndex, {-1, INT_MAX});
    // Symmetric, so the threshold can be moved either way by up to the full range of an 8-bit grey
    // value.
    BindIntMember(*this, "ThresholdCompensation", mValues.compensation, {-255, 255});
    BindIntMember(*this, "MorphOperation", mValues.morphOperation, {0, 5});
    BindIntMember(*this, "MorphShape", mValues.morphShape, {0, 2});
    BindIntMember(*this, "MorphKernelSizeX", mValues.morphKernelSizeX, kKernelSides);
    BindIntMember(*this, "MorphKernelSizeY", mValues.morphKernelSizeY, kKernelSides);
}

const std::string& OV_BinarizationModeSetting::GetHashText() {
    const Values& v = mValues;
    // The reserved member takes part in the text although neither BindSetter nor UpdateJsonValue
    // handles it, so two settings that differ only there still get different texts.
    return SetString(TextOf({v.mode, v.blockSizeX, v.blockSizeY, v.fillVacancy, v.enhancementIndex, v.compensation,
                             v.reserved, v.morphOperation, v.morphShape, v.morphKernelSizeX, v.morphKernelSizeY}));
}

// The mode is the only value in the text, so two settings with the same mode are indistinguishable
// by it. The same holds for the line assembly and region predetection settings below.
const std::string& OV_ShortlineDetectionSetting::GetHashText() { return SetString(TextOf({mMode})); }

const std::string& OV_LineAssemblySetting::GetHashText() { return SetString(TextOf({mMode})); }

OV_RegionPredetectionModeSetting::OV_RegionPredetectionModeSetting(int mode) : mMode(mode) {}

void OV_RegionPredetectionModeSetting::UpdateJsonValue(bool) { WriteMode(*this, kRegionPredetectionModes, mMode); }

void OV_RegionPredetectionModeSetting::BindSetter() { BindMode(*this, kRegionPredetectionModes, mMode); }

const std::string& OV_RegionPredetectionModeSetting::GetHashText() { return SetString(TextOf({mMode})); }

}  // namespace orvane
