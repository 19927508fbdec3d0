/*
 * Declares the step that makes localized barcodes of a region's candidate zones, acting as a list
 * step of the pipeline and as a barcode locater at once. The public image steps are its inputs and
 * are set from outside; the code tests for absent ones and then goes without the work that depends
 * on them.
 */
#pragma once

#include <cstdint>

#include "localization/steps/barcode_locater_base.h"
#include "localization/steps/candidate_zones_processor.h"
#include "main/lvx_main/entry/public/barcode_elements.h"
#include "pipeline/list_step.h"
#include "pipeline/localized_barcode_object.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"
#include "platform/imaging/steps/image_steps.h"
#include "settings/settings_forward.h"

namespace orvane::lvx {

// Fits the borders of a region's candidate zones and makes localized barcodes of those that pass.
class DP_TypedBarcodeZones : public DP_ListStep<LocalizedBarcodeObject, DP_CandidateBarcodeZones>,
                             public DP_BarcodeLocaterBase {
public:
    DP_TypedBarcodeZones(const OVRef<DP_CandidateBarcodeZones>& parent, uint64_t formats,
                         LVX_BarcodeReaderTaskSetting* taskSetting);
    DP_TypedBarcodeZones(const DP_TypedBarcodeZones& other);  // own copies of the localized barcodes
    ~DP_TypedBarcodeZones() override;

    // Besides the verdict it can change the unit's code area: its formats, module size, vertex
    // order and angle.
    bool DetectCodeBound(OVRef<LVXCodeAreaUnit> unit, uint32_t* status, OVRef<OVMatrix> image) override;

    // A barcode from outside; the matrix maps the source image to the coordinates of its location.
    int AddElement(const intermediate_results::CLocalizedBarcodeElement* element, const double matrix[9]);
    // Writes the result only on EC_OK; the new object is tied to zoneImage, which has to be set by
    // then.
    int MakeObjectFromElement(OVRef<LocalizedBarcodeObject>& result,
                              const intermediate_results::CLocalizedBarcodeElement* element, const double matrix[9]);

    OVRef<OVMatrix> sourceImage;
    OVRef<DP_ColourImage> colourStep;
    OVRef<DP_ColourConvertImage> grayStep;
    OVRef<DP_GrayTransformImage> transformedGrayStep;
    OVRef<DP_BinarizeImage> binaryStep;
    OVRef<DP_TextureDetectImage> textureDetectStep;
    OVRef<DP_TextFilteringImage> textRemovedStep;
    OVRef<OVMatrix> zoneImage;  // of the candidate zones

    bool IsOutsideDecodedBarcodes(LVX_CodeArea* area) override;

protected:
    void CalcEntityData() override;
    void ReleaseInputs() override;

private:
    // Passed by reference only, so its definition can stay with the methods that fill and read it.
    struct ZonePicture;
    void EnsureZoneTransform();
    int GetBlockSizeFor(const LVX_CodeArea& area) const;
    OVRef<OVMatrix> GetFullScaleGrey(LVX_CodeArea& area) const;
    bool BinarizeZone(const LVX_CodeArea& area, const OV_Quad& zone, ZonePicture& picture) const;
    bool DrawZoneUpright(LVX_CodeArea& area, const OV_Quad& zone, float enlargement, ZonePicture& picture) const;
    bool ClassifyOnPicture(LVX_CodeArea& area, const ZonePicture& picture, float enlargement) const;
};

}  // namespace orvane::lvx
