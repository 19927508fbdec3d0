/*
 * Builds the localization and decoding sections of a barcode task. Both constructors go through
 * one helper, which sets the section type and the image parameter name and then adds a default
 * stage for each listed type. The sections differ just in their type and that list.
 */
#include "settings/barcode_sections.h"

#include <initializer_list>

#include "platform/imaging/parameters/lmr_parameter.h"
#include "settings/barcode_stages.h"

namespace orvane {
namespace {

constexpr int kBarcodeTask = 1;

void SetUp(OV_SectionBase& section, int type, OV_LMRParameter* parameter, uint64_t barcodeFormats,
           std::initializer_list<int> stageTypes) {
    section.SetSection(type);
    section.SetImageParameterName(OV_LMRParameter::GetDefaultImageParameterName(kBarcodeTask));
    // The factory passes the parameter and the formats on to those stages that look up network
    // models.
    LVX_StageFactory stages(parameter, barcodeFormats);
    for (int stageType : stageTypes) section.UpdateStage(stages.CreateStage(stageType));
}

}  // namespace

BarcodeLocalizationSection::BarcodeLocalizationSection(OV_LMRParameter* parameter, uint64_t barcodeFormats)
    : OV_SectionBase(parameter) {
    SetUp(*this, kSectionType, parameter, barcodeFormats,
          {LVX_LocalizeCandidateBarcodesStage::kStageType, OV_StageBase::kBareStageType});
}

BarcodeDecodingSection::BarcodeDecodingSection(OV_LMRParameter* parameter, uint64_t barcodeFormats)
    : OV_SectionBase(parameter) {
    SetUp(*this, kSectionType, parameter, barcodeFormats,
          {LVX_ComplementBarcodeStage::kStageType, LVX_DecodeBarcodesStage::kStageType,
           LVX_ResistDeformationStage::kStageType, LVX_ScaleBarcodeImageStage::kStageType});
}

}  // namespace orvane
