#include "deformation/engine/resist_deform_step.h"

namespace orvane::lvx {

void CalcResistDeformImgInfo(const OVRef<OVMatrix>&, OVRef<OVMatrix>&, OVRef<LVX_CodeArea>&, OVMatrix&,
                             LVX_BarcodeReaderTaskSetting*, const DeformationResistingModeSetting*,
                             OVRef<matrixcore::Result>&, OVContourImg*) {}

}  // namespace orvane::lvx
