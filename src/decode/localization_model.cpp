/*
 * Accepts every code area without consulting the model and leaves the output list untouched.
 */
#include "decode/localization_model.h"

namespace orvane::lvx {

bool DnnFilterCodeArea(const LVX_DnnModel&, const OVRef<OVMatrix>&, const LVX_CodeArea&,
                       std::vector<OVRef<LVX_CodeArea>>*, LVX_LocalizationModelWrapper*) {
    return true;
}

}  // namespace orvane::lvx
