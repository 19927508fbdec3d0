/*
 * Declares the two localization steps that lead from line segments to candidate zones and from
 * there to localized barcodes. Each step is a pair: a DW_ class holds one region's result and lets
 * it be edited, and a PN_ class is the node of the parameter tree that supplies it through
 * CalcData. Both kinds form the same chain, with the candidate zones as parent of the typed zones.
 * Settings and the results of earlier steps reach a wrapper through its public fields, so these
 * have to be set before CreateData uses them.
 */
#pragma once

#include <cstdint>
#include <string>

#include "localization/steps/candidate_zones_processor.h"
#include "localization/steps/typed_zones_processor.h"
#include "main/lvx_main/entry/public/barcode_elements.h"
#include "pipeline/localization_section_records.h"
#include "pipeline/step_unit.h"
#include "platform/base/ovref.h"
#include "platform/imaging/steps/image_steps.h"
#include "settings/localization_mode_setting.h"
#include "settings/settings_forward.h"

namespace orvane::lvx {

// The candidate zones of one region. The steps that its localization mode reads are held until the processor has them.
class DW_CandidateBarcodeZones
    : public StepUnit<DW_CandidateBarcodeZones, intermediate_results::CCandidateBarcodeZonesUnit,
                      DP_CandidateBarcodeZones, DW_LineSegments> {
public:
    int GetType() const override { return IRUT_CANDIDATE_BARCODE_ZONES; }
    int GetCount() const override;
    int GetCandidateBarcodeZone(int index, CCandidateBarcodeZone* zone) const override;
    void RemoveAllCandidateBarcodeZones() override;
    int RemoveCandidateBarcodeZone(int index) override;
    // The matrix leads from the source to the picture in which the caller measured the zone, so
    // its inverse is applied on storing: with a scale of 2, the corner (60, 60) is kept as (30,
    // 30). Null takes the corners as they are, and a matrix without an inverse is refused with
    // EC_QUADRILATERAL_INVALID.
    int AddCandidateBarcodeZone(const CCandidateBarcodeZone& zone, const double matrix[9]) override;
    int SetCandidateBarcodeZone(int index, const CCandidateBarcodeZone& zone, const double matrix[9]) override;

    void CreateData() override;
    void PrepareInputData() override;
    void UpdateLogJson() override;
    void CopySettings(const DW_CandidateBarcodeZones& other);

    // Not owned. It points into the node, which has its own copy of the setting, so the node has
    // to outlive each use of this pointer.
    const LocalizationModeSetting* modeSetting = nullptr;  // the node's
    uint64_t formatIds = 0;
    LVX_BarcodeReaderTaskSetting* taskSetting = nullptr;
    OVRef<DW_Contours> contours;
    OVRef<DW_TextRemovedBinaryImage> textRemoved;
    OVRef<DW_TextureRemovedGrayscaleImage> textureRemovedGrey;
    OVRef<DW_EnhancedGrayscaleImage> enhancedGrey;
    OVRef<DW_TextureRemovedBinaryImage> textureRemovedBinary;
    // Not owned either, unlike the steps held by OVRef around it.
    const OV_BinarizationModeSetting* binarizationSetting = nullptr;  // of the node above
    OVRef<LVX_CodeAreaDecoder> decoderRecord;
};

// The localized barcodes of one region.
class DW_TypedBarcodeZones : public StepUnit<DW_TypedBarcodeZones, intermediate_results::CLocalizedBarcodesUnit,
                                             DP_TypedBarcodeZones, DW_CandidateBarcodeZones> {
public:
    int GetType() const override { return IRUT_LOCALIZED_BARCODES; }
    int GetCount() const override;
    // Answers an index past the end with null, where the editing methods return EC_INDEX_INVALID.
    const intermediate_results::CLocalizedBarcodeElement* GetLocalizedBarcode(int index) const override;
    const intermediate_results::CLocalizedBarcodeElement* operator[](int index) const override;
    void RemoveAllLocalizedBarcodes() override;
    int RemoveLocalizedBarcode(int index) override;
    // Treats the matrix as AddCandidateBarcodeZone does. The element may be one that this same
    // object handed out.
    int AddLocalizedBarcode(const intermediate_results::CLocalizedBarcodeElement* element,
                            const double matrix[9]) override;
    int SetLocalizedBarcode(int index, const intermediate_results::CLocalizedBarcodeElement* element,
                            const double matrix[9]) override;

    void CreateData() override;
    void UpdateLogJson() override;
    void CopySettings(const DW_TypedBarcodeZones& other);

    // A set of BF_ bits, so several formats can be wanted at once; BF_ALL asks for all of them.
    uint64_t formatIds = 0;
    LVX_BarcodeReaderTaskSetting* taskSetting = nullptr;
    OVRef<OVMatrix> sourceImage;
    OVRef<DW_ColourImage> colour;
    OVRef<DW_GrayscaleImage> grey;
    OVRef<DW_TransformedGrayscaleImage> transformedGrey;
    OVRef<DW_BinaryImage> binary;
    OVRef<DW_TextureDetectionResult> textureDetection;
    OVRef<DW_TextRemovedBinaryImage> textRemoved;
    OVRef<LVX_CodeAreaDecoder> decoderRecord;
};

// Both nodes want the region's LVX_CodeAreaDecoder as the extra object.
class PN_CandidateBarcodeZones : public OVDelayObj<DW_CandidateBarcodeZones, PN_LineSegments> {
public:
    PN_CandidateBarcodeZones(OVParameterTree* tree, PN_LineSegments* parent, const LocalizationModeSetting& modeSetting,
                             uint64_t formatIds, LVX_BarcodeReaderTaskSetting* taskSetting);
    OVRef<DW_Base> CalcData(const std::string& hashId, OVRegionObject* region, void* extra) override;
    // Since extra is a void pointer, the compiler doesn't notice an object of another type; the
    // caller has to pass the right one.
    void SetRequiredData(OVRegionObject* region, void* extra, DW_Base* wrapper) override;
    void PrepareParentData(OVRegionObject* region, void* extra) override;

    // Kept by value although the constructor takes a reference, so the caller's setting may go
    // away while wrappers still point to this one.
    LocalizationModeSetting modeSetting;
    // Fixed for the life of the node: another set of formats needs another node.
    const uint64_t formatIds;
    LVX_BarcodeReaderTaskSetting* const taskSetting;
};

class PN_TypedBarcodeZones : public OVDelayObj<DW_TypedBarcodeZones, PN_CandidateBarcodeZones> {
public:
    PN_TypedBarcodeZones(OVParameterTree* tree, PN_CandidateBarcodeZones* parent, uint64_t formatIds,
                         LVX_BarcodeReaderTaskSetting* taskSetting);
    OVRef<DW_Base> CalcData(const std::string& hashId, OVRegionObject* region, void* extra) override;
    void SetRequiredData(OVRegionObject* region, void* extra, DW_Base* wrapper) override;

    const uint64_t formatIds;
    LVX_BarcodeReaderTaskSetting* const taskSetting;
};

// Whether a step works on the inverted picture behind another one: that is for light codes on a dark ground.
bool IsForLightCodes(const ParameterNodeBase& node);

}  // namespace orvane::lvx
