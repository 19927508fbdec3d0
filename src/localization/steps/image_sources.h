#pragma once

#include "pipeline/localization_section_records.h"
#include "pipeline/localized_barcode_object.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

// The grey images that were made for a region's zones.
namespace orvane::lvx {

// Notes the images that the decode section has for the zone.
void RegisterAreaImageSources(LVX_CodeAreaDecoder& decoder, LVX_CodeArea& area);

// Both empty when there is no such image.
struct ImageOfRegion {
    OVRef<OVMatrix> image, transform;  // region to image
};

// A grey image, at full scale if possible.
ImageOfRegion GetGreyscaleImage(const LVX_CodeAreaDecoder& decoder);
// The same with the object's zone mapped into it; without an image through `transform`, which may be empty.
void GetGrayscaleImageForArea(const LVX_CodeAreaDecoder& decoder, const LocalizedBarcodeObject& object,
                              OVRef<LVX_CodeArea>& areaInImage, OVRef<OVMatrix>& image, OVRef<OVMatrix>& transform);
// The grey image at full scale that zones are located on now.
ImageOfRegion GetUnscaledTransformedGrayImage(const LVX_CodeAreaDecoder& decoder);

}  // namespace orvane::lvx
