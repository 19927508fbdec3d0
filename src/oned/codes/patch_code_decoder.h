#pragma once

#include <string>
#include <vector>

#include "oned/oned_decoder_base.h"
#include "settings/small_mode_settings.h"

namespace orvane::lvx {

// Empty for a type that there isn't. The widths of the seven elements are appended.
void GetPatchCodeInfo(std::string& name, int type, std::vector<int>& widths);

// Finds a patch code, four wide bars that separate documents, in the margins of a page.
class LVXPatchCodeDecoder : public LVXOnedDecoderBase {
public:
    // Ink is 255. Without margins a fifth of the page is searched on each side.
    LVXPatchCodeDecoder(const OVRef<OVMatrix>& binaryPage, const PatchCodeSearchingMarginSetting* margins);

    OVRef<matrixcore::Result> Decode();  // null when there is none

private:
    const PatchCodeSearchingMarginSetting* mMargins;
};

}  // namespace orvane::lvx
