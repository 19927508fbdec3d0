/*
 * Builds the list of zones in a region where a barcode may lie, using the function that the mode
 * table holds for the localization mode. PrepareInputs has that mode's input computed, and
 * CalcEntityData then stores an empty list, picks the image and lets the mode function fill the
 * list. AddZone fills the same list from outside and sets up list and image itself if there is no
 * list yet. Both paths share zoneImage, which ChooseZoneImage takes from results that already
 * exist, so the optional steps have to be set and computed beforehand.
 */
#include "localization/steps/candidate_zones_processor.h"

#include <algorithm>

#include "localization/modes/localization_modes.h"
#include "localization/reading/immediate_decoding.h"
#include "pipeline/function_log.h"
#include "platform/base/errorcodes.h"
#include "settings/barcode_format.h"
#include "settings/localization_mode_setting.h"
#include "settings/task_setting.h"

namespace orvane::lvx {
namespace {

// Smallest rows / columns of a size; a category stands for all its sizes and replaces what was there.
void UpdateDataMatrixRatio(const DataMatrixSize& size, float& ratio) {
    constexpr float kCategoryRatios[] = {0.25f, 1 / 18.0f, 1.0f, 0.25f, 1 / 18.0f};
    // Row values 0 to 4 are category numbers that index the table above, not real sizes.
    if (size.rows < static_cast<int>(std::size(kCategoryRatios))) {
        ratio = kCategoryRatios[size.rows];
    } else {
        // The cast keeps the fraction: 8 rows by 18 columns gives about 0.44, where integer
        // division would give 0.
        ratio = std::min(ratio, static_cast<float>(size.rows) / size.columns);
    }
}

// Without a task, or without a specification that includes Data Matrix, the settings keep their
// defaults. Only the first matching specification is read.
OVRef<BarcodeSizeSettings> BuildSizeSettings(const LVX_BarcodeReaderTaskSetting* taskSetting) {
    const auto settings = MakeOVRefOfObject<BarcodeSizeSettings>();
    if (!taskSetting) return settings;
    const auto& specifications = taskSetting->GetFormatSpecifications();
    const auto dataMatrix = std::find_if(specifications.begin(), specifications.end(), [](const auto* specification) {
        return specification->GetBarcodeFormatIds() & BF_DATAMATRIX;
    });
    if (dataMatrix == specifications.end()) return settings;

    // Starts far above real ratios so that the first size wins the minimum: 10x10 brings it to
    // 1.0, and 8x18 after that to about 0.44. It stays at this value if no option is valid.
    settings->minDataMatrixRatio = 99999.0f;
    for (int option : (*dataMatrix)->dataMatrixSizeOptions) {
        // Options index the table directly, so values outside it are dropped.
        if (option < 0 || option >= static_cast<int>(std::size(DataMatrixSizeTable))) continue;
        settings->dataMatrixSizes.push_back(&DataMatrixSizeTable[option]);
        UpdateDataMatrixRatio(DataMatrixSizeTable[option], settings->minDataMatrixRatio);
    }
    return settings;
}

}  // namespace

DP_CandidateBarcodeZones::DP_CandidateBarcodeZones(const OVRef<DP_ProcessLineSet>& parent,
                                                   const LocalizationModeSetting* modeSetting, uint64_t formats,
                                                   LVX_BarcodeReaderTaskSetting* taskSetting)
    : DP_ListStep(parent), modeSetting(modeSetting), formats(formats), sizeSettings(BuildSizeSettings(taskSetting)) {
    SetTypeName("DP_CandidateBarcodeZones");
    formatIds = formats;
    this->taskSetting = taskSetting;
}

// The steps, the image and the size settings are shared with the source, while each zone is
// cloned, so changing a zone in one list leaves the other alone. A source without a list gives a
// copy without one, which differs from an empty list.
DP_CandidateBarcodeZones::DP_CandidateBarcodeZones(const DP_CandidateBarcodeZones& other)
    : DP_ListStep(other),
      DP_BarcodeLocaterBase(other),
      modeSetting(other.modeSetting),
      formats(other.formats),
      contourStep(other.contourStep),
      textFilterStep(other.textFilterStep),
      textureEnhanceStep(other.textureEnhanceStep),
      grayEnhanceStep(other.grayEnhanceStep),
      textureBinarizeStep(other.textureBinarizeStep),
      binarizationSetting(other.binarizationSetting),
      sizeSettings(other.sizeSettings),
      zoneImage(other.zoneImage) {
    decoderRecord = other.decoderRecord;
    const OVRef<List> source = const_cast<DP_CandidateBarcodeZones&>(other).GetEntityData(false);
    if (!source) return;
    const auto zones = MakeOVRefOfObject<List>();
    for (const OVRef<LVX_CodeArea>& zone : *source) zones->push_back(zone->Clone());
    SetEntityData(zones);
}

DP_CandidateBarcodeZones::~DP_CandidateBarcodeZones() = default;

// Without a decoder record there are no published barcodes to compare with, so each area counts as
// outside.
bool DP_CandidateBarcodeZones::IsOutsideDecodedBarcodes(LVX_CodeArea* area) {
    return !decoderRecord || IsOutsidePublishedBarcodes(*decoderRecord, *area);
}

// Computes just the one input that the mode table names, and nothing if its step is not set. Line
// segments come from the parent step, not from a member of this class.
void DP_CandidateBarcodeZones::PrepareInputs() {
    const auto compute = [](const auto& step) {
        if (step) step->GetEntityData(true);
    };
    switch (FindLocalizationMode(modeSetting->GetMode()).input) {
        case ZoneInput::kNone:
            break;
        case ZoneInput::kEnhancedGrey:
            return compute(grayEnhanceStep);
        case ZoneInput::kBinaryImage:
            return compute(textureBinarizeStep);
        case ZoneInput::kContours:
            return compute(contourStep);
        case ZoneInput::kTextRemoved:
            return compute(textFilterStep);
        case ZoneInput::kLineSegments:
            return compute(GetParentProcessor());
    }
}

void DP_CandidateBarcodeZones::ReleaseInputs() {
    // The parent lock is held while the references are dropped, covering the base class's release
    // too.
    const std::lock_guard lock(mParentLock);
    DP_ListStep::ReleaseInputs();
    contourStep.Reset();
    textFilterStep.Reset();
    textureBinarizeStep.Reset();
    textureEnhanceStep.Reset();
    grayEnhanceStep.Reset();
    // Belongs to the node of textureBinarizeStep, so it is cleared together with that step.
    binarizationSetting = nullptr;
}

// The first step that is set decides, in the order text filter, texture binarization, grey
// enhancement. A chosen step without data makes zoneImage null; there is no fallback to the next
// one. If no step is set, zoneImage keeps its value.
DP_CommonBase* DP_CandidateBarcodeZones::ChooseZoneImage() {
    if (textFilterStep) {
        const OVRef<ContourImgAndTextFilter> filtered = textFilterStep->GetEntityData(false);
        zoneImage = filtered ? filtered->GetBinaryImage() : nullptr;
        return textFilterStep.get();
    }
    if (textureBinarizeStep) {
        zoneImage = textureBinarizeStep->GetEntityData(false);
        return textureBinarizeStep.get();
    }
    if (grayEnhanceStep) zoneImage = grayEnhanceStep->GetEntityData(false);
    return grayEnhanceStep.get();
}

void DP_CandidateBarcodeZones::CalcEntityData() {
    const FunctionLog log(1, "DP_CandidateBarcodeZones::CalcEntityData()");
    const auto zones = MakeOVRefOfObject<List>();
    // The list must be in place before the mode function runs, because PublishLocatedArea appends
    // to it through GetEntityData(false).
    SetEntityData(zones);
    ChooseZoneImage();
    if (const auto findZones = FindLocalizationMode(modeSetting->GetMode()).function) findZones(*this);
    for (const OVRef<LVX_CodeArea>& zone : *zones) {
        // Size settings that the mode function gave a zone are kept.
        if (!zone->sizeSettings) zone->sizeSettings = sizeSettings;
    }
}

// Returns an error without adding anything if there is no image to locate on or the location does
// not convert to a valid quadrilateral.
int DP_CandidateBarcodeZones::AddZone(const CCandidateBarcodeZone& zone, const double matrix[9]) {
    if (!GetEntityData(false)) {
        const DP_CommonBase* step = ChooseZoneImage();
        if (!step || !zoneImage) return EC_NULL_ARGUMENT;
        // Gives this step the coordinates of the image that the zones will refer to.
        InheritTransformMat(*step);
        SetEntityData(MakeOVRefOfObject<List>());
    }
    // Also covers a list that was made earlier while the image was null.
    if (!zoneImage) return EC_NULL_ARGUMENT;
    OV_Quad quad;
    if (!ConvertInputQuadrilateralToOVQuad(zone.GetLocation(), matrix, quad)) return EC_QUADRILATERAL_INVALID;

    const auto area = MakeOVRefOfObject<LVX_CodeArea>(zoneImage->GetCols(), zoneImage->GetRows());
    area->SetVertices(quad.GetVertices());
    area->sourceImage = zoneImage;
    PublicFormatsToGroupMask(zone.GetPossibleFormats(), area->formats);
    AppendItem(area);
    return EC_OK;
}

}  // namespace orvane::lvx
