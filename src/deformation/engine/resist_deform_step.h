#pragma once

#include "main/lvx_img_readbarcode/records/result.h"
#include "pipeline/code_area.h"
#include "platform/base/ovref.h"
#include "platform/imaging/contour_image.h"
#include "platform/imaging/ov_matrix.h"
#include "settings/deformation_complement_settings.h"
#include "settings/settings_forward.h"

namespace orvane::lvx {

// Straightens a deformed QR or DataMatrix code. On success there is an upright image, or a result where the modules
// could be read at once; the zone and the region's operate matrix then lead to that image. Otherwise nothing changes.
void CalcResistDeformImgInfo(const OVRef<OVMatrix>& image, OVRef<OVMatrix>& outImage, OVRef<LVX_CodeArea>& codeArea,
                             OVMatrix& operateMatrix, LVX_BarcodeReaderTaskSetting* taskSetting,
                             const DeformationResistingModeSetting* modeSetting, OVRef<matrixcore::Result>& outResult,
                             OVContourImg* contourImage);

}  // namespace orvane::lvx
