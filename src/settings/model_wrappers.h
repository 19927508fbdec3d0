#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <vector>

#include "platform/imaging/ov_model.h"

namespace orvane {

// A mode setting's network models. Without a model file they answer 0 formats.
class LVX_DeblurModelWrapper : public OV_ModelWrapper {
public:
    explicit LVX_DeblurModelWrapper(OV_ModelSetting* setting);
    uint64_t GetModelBarcodeFormats();
    int GetUpsamplingFactor();

private:
    std::atomic<OV_DeblurModel*> model{nullptr};
};

class LVX_CTCModelWrapper : public OV_ModelWrapper {
public:
    explicit LVX_CTCModelWrapper(OV_ModelSetting* setting);
    uint64_t GetModelBarcodeFormats();

private:
    std::atomic<OV_CTCModel*> model{nullptr};
};

class LVX_LocalizationModelWrapper : public OV_LocalizationModelWrapper {
public:
    explicit LVX_LocalizationModelWrapper(OV_ModelSetting* setting);
    uint64_t GetModelBarcodeFormats();

    std::vector<uint64_t> labelFormats;  // by the model's labels, 0 for an unknown name

private:
    std::atomic<OV_LocalizationModel*> model{nullptr};
};

// Leaves out the models that serve none of the formats; names that aren't known stay.
std::vector<std::string> FilterModelNamesByFormat(const std::vector<std::string>& names, uint64_t formats);

}  // namespace orvane
