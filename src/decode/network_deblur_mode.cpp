#include "decode/network_deblur_mode.h"

#include <algorithm>

#include "settings/deblur_mode_setting.h"
#include "settings/mode_values.h"

namespace orvane::lvx {

SequenceModels CollectSequenceModels(const DW_DeblurModes& wrapper, uint64_t formats) {
    SequenceModels models;
    for (DeblurModeSetting& setting : *wrapper.deblurModes) {
        if (setting.GetMode() != DM_NEURAL_NETWORK) continue;
        for (const OVRef<LVX_CTCModelWrapper>& model : setting.CreateCTCModelWrapper()) {
            const uint64_t modelFormats = model->GetModelBarcodeFormats();
            if (!(modelFormats & formats)) continue;
            models.formats |= modelFormats;
            models.records.emplace_back().format = modelFormats;
        }
    }
    return models;
}

void RaiseModelConfidences(SequenceModels& models, const std::vector<FormatDecodeStat>& statistics) {
    for (FormatDecodeStat& model : models.records) {
        for (const FormatDecodeStat& found : statistics) {
            if (!(found.format & model.format)) continue;
            for (int i = 0; i < 2; ++i) model.confidences[i] = std::max(model.confidences[i], found.confidences[i]);
        }
    }
}

bool RunNetworkDeblurMode(DW_DeblurModes&, DP_DeblurModes&, const OVRef<OVContourImg>&, const LinearRelay&, uint64_t,
                          SequenceModels&) {
    return false;
}

}  // namespace orvane::lvx
