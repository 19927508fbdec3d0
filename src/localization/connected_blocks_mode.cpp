#include "localization/connected_blocks_mode.h"

#include "localization/locators/qr_contour_locator.h"
#include "platform/base/ovlog.h"
#include "platform/imaging/spatial_index_of_polygons.h"
#include "settings/barcode_format.h"
#include "settings/mode_values.h"

namespace orvane::lvx {

void LocateByConnectedBlocks(DP_CandidateBarcodeZones& zones) {
    constexpr int kCellExponent = 4;
    if (!zones.contourStep) return;
    zones.contourImage = zones.contourStep->GetEntityData(true);
    zones.InheritTransformMat(*zones.contourStep);
    if (!zones.contourImage) return;
    OVContourImg& contours = *zones.contourImage;
    contours.formatMask = zones.formats;
    contours.ClassifyContours(zones.sizeSettings->minDataMatrixRatio);

    OVSpatialIndexOfPolygons index(contours.GetHeight(), contours.GetWidth(), kCellExponent);
    std::vector<OVRef<LVX_CodeArea>> found;
    if (zones.formats & (BF_QR_CODE | BF_MICRO_QR)) LVXQRContourLocator(&contours).GetAssembledQRCodeArea(found, index);
    for (const OVRef<LVX_CodeArea>& area : found) {
        area->localizationMode = LM_CONNECTED_BLOCKS;
        area->sourceImage = contours.GetBinaryImage();
        zones.GetEntityData(false)->push_back(area);
    }
}

}  // namespace orvane::lvx
