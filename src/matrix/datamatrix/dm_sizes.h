#pragma once

#include <vector>

#include "main/lvx_img_readbarcode/sampler_result.h"
#include "pipeline/barcode_size_settings.h"
#include "platform/base/ovref.h"

namespace orvane::lvx {

class DMSampler;

struct DataMatrixGridSize {
    int columns, rows;
};

// The size of an ECC 200 symbol, lying or upright, that is nearest to the measured one. `distance` tells how many
// modules both sides are off together.
DataMatrixGridSize FindNearestDataMatrixSize(int columns, int rows, int& distance);

// Moves a measured size to the nearest one and tells whether the settings allow it; without settings every size is
// fine as it is.
bool SnapToDataMatrixSize(const BarcodeSizeSettings* settings, int& columns, int& rows);

// Samples each data region through its own transform, so that a bent symbol stays readable. Needs the region grid
// points and the sampler's hints; on false the result is as it was.
bool SampleDataMatrixRegions(const DMSampler& sampler, const OVRef<LVXSamplerResult>& result);

}  // namespace orvane::lvx
