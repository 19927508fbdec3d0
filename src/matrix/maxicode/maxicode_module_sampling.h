#pragma once

#include "main/lvx_img_readbarcode/sampler_result.h"
#include "matrix/maxicode/maxicode_grid.h"
#include "matrix/maxicode/maxicode_picture.h"

namespace orvane::lvx {

// Whether the symbol fills its picture from edge to edge, as far as its clusters tell.
bool IsSymbolFillingImage(const MaxiCodePicture& picture);

// The ways from an upright picture to 30 x 33 modules; corners come out in the zone's image.
// Through detected lines. Grey values of the modules go into `moduleGrey`, made anew when it is too small.
OVRef<LVXSamplerResult> SampleAlongGridLines(const MaxiCodePicture& picture, const MaxiCodeGrid& grid,
                                             OVRef<OVMatrix>& moduleGrey);
// From the best cluster on. `leavesImage`: some modules lie outside.
OVRef<LVXSamplerResult> SampleFromClusterGrid(const MaxiCodePicture& picture, bool& leavesImage);
// Evenly over all ink.
OVRef<LVXSamplerResult> SampleWholeSymbol(const MaxiCodePicture& picture);

}  // namespace orvane::lvx
