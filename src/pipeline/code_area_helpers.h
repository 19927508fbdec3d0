#pragma once

#include "main/lvx_img_readbarcode/records/bit_matrix.h"
#include "pipeline/code_area.h"
#include "pipeline/format_groups.h"
#include "pipeline/localization_section_records.h"
#include "platform/base/ovpoint.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"
#include "settings/settings_forward.h"

namespace orvane::lvx {

// First model of the task for the container's first group; empty when none covers it.
OVRef<LVX_DeblurModelWrapper> FindModelByFormat(const LVX_DnnModel& models, const BarcodeFormatContainer& formats);
OVRef<LVX_LocalizationModelWrapper> FindLocalizationModelByFormat(const LVX_DnnModel& models,
                                                                  const BarcodeFormatContainer& formats);

// Draws dark modules as squares of 255, `factor` pixels wide.
OVRef<OVMatrix> ModuleMatrixToImage(const OVRef<matrixcore::BitMatrix>& bits, int factor);

// Whether the first point, once mapped, lies right of and below the middle of the four.
bool TransformPoints(const OVPoint_<int> points[4], const OVMatrix* operateMatrix);

// Sort order of a zone's linear formats, most likely first.
bool CompareLinearRecords(const FormatDecodeStat& a, const FormatDecodeStat& b);

}  // namespace orvane::lvx
