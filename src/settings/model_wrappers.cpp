#include "settings/model_wrappers.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "platform/base/errorcodes.h"
#include "platform/imaging/parameters/barcode_format_setting.h"
#include "settings/deblur_mode_setting.h"
#include "settings/format_families.h"
#include "settings/localization_mode_setting.h"

namespace orvane {
namespace {

constexpr uint64_t kLinearModelFormats = kLinearFormatMask | BF_PHARMACODE_ONE_TRACK;

const std::map<std::string, uint64_t>& FormatsOfModels() {
    static const std::map<std::string, uint64_t> formats{
        {"OneDLocalization", kLinearModelFormats},
        {"OneDDeblur", kLinearModelFormats},
        {"PDF417Localization", BF_PDF417},
        {"PDF417Deblur", BF_PDF417},
        {"DataMatrixQRCodeLocalization", BF_QR_CODE | BF_DATAMATRIX},
        {"DataMatrixQRCodeDeblur", BF_QR_CODE | BF_DATAMATRIX},
        {"EAN13Decoder", BF_EAN_13 | BF_UPC_A},
        {"Code128Decoder", BF_CODE_128},
        {"Code39ITFDecoder", BF_CODE_39 | BF_ITF | BF_CODE_39_EXTENDED},
    };
    return formats;
}

// Guards the wrapper lists of the mode settings, which tasks share.
std::mutex& ModelMutex() {
    static std::mutex mutex;
    return mutex;
}

template <class Model>
Model* FindModel(OV_ModelSetting* setting) {
    return setting ? dynamic_cast<Model*>(setting->GetModel("", true)) : nullptr;
}

// Two first queries at once find the same model.
template <class Model>
Model* Resolve(std::atomic<Model*>& cached, OV_ModelSetting* setting) {
    Model* model = cached.load(std::memory_order_acquire);
    if (!model) {
        model = FindModel<Model>(setting);
        cached.store(model, std::memory_order_release);
    }
    return model;
}

uint64_t FormatsOf(const OV_ModelObject* model) { return model ? model->GetModelConfig()->GetBarcodeFormats() : 0; }

template <class Model, class Wrapper>
std::vector<OVRef<Wrapper>>& MakeWrappers(const std::vector<OVRef<OV_ModelWrapper>>& models,
                                          std::vector<OVRef<Wrapper>>& wrappers) {
    std::lock_guard lock(ModelMutex());
    if (!wrappers.empty()) return wrappers;
    for (const OVRef<OV_ModelWrapper>& model : models) {
        OV_ModelSetting* setting = model ? model->GetModelSetting() : nullptr;
        if (FindModel<Model>(setting)) wrappers.push_back(MakeOVRefOfObject<Wrapper>(setting));
    }
    return wrappers;
}

}  // namespace

LVX_DeblurModelWrapper::LVX_DeblurModelWrapper(OV_ModelSetting* setting) : OV_ModelWrapper(setting) {}
uint64_t LVX_DeblurModelWrapper::GetModelBarcodeFormats() { return FormatsOf(Resolve(model, GetModelSetting())); }

int LVX_DeblurModelWrapper::GetUpsamplingFactor() {
    const OV_DeblurModel* deblur = Resolve(model, GetModelSetting());
    return deblur ? deblur->GetModelConfig()->GetUpsamplingFactor() : 1;
}

LVX_CTCModelWrapper::LVX_CTCModelWrapper(OV_ModelSetting* setting) : OV_ModelWrapper(setting) {}
uint64_t LVX_CTCModelWrapper::GetModelBarcodeFormats() { return FormatsOf(Resolve(model, GetModelSetting())); }

LVX_LocalizationModelWrapper::LVX_LocalizationModelWrapper(OV_ModelSetting* setting)
    : OV_LocalizationModelWrapper(setting) {
    const OV_ModelConfig* config = GetModelConfig();
    if (!config) return;
    for (const std::string& label : config->GetLabels()) {
        OV_BarcodeFormatSetting format(0);
        labelFormats.push_back(format.SetBarcodeFormats(std::vector{label}) == EC_OK ? format.GetBarcodeFormatIds()
                                                                                     : 0);
    }
}
uint64_t LVX_LocalizationModelWrapper::GetModelBarcodeFormats() { return FormatsOf(Resolve(model, GetModelSetting())); }

std::vector<OVRef<LVX_LocalizationModelWrapper>>& LocalizationModeSetting::CreateLocalizationModelWrapper() {
    return MakeWrappers<OV_LocalizationModel>(modelWrappers, localizationModelWrappers);
}

std::vector<OVRef<LVX_DeblurModelWrapper>>& DeblurModeSetting::CreateDeblurModelWrapper() {
    return MakeWrappers<OV_DeblurModel>(modelWrappers, deblurModelWrappers);
}

std::vector<OVRef<LVX_CTCModelWrapper>>& DeblurModeSetting::CreateCTCModelWrapper() {
    return MakeWrappers<OV_CTCModel>(modelWrappers, ctcModelWrappers);
}

std::vector<std::string> FilterModelNamesByFormat(const std::vector<std::string>& names, uint64_t formats) {
    std::vector<std::string> kept;
    for (const std::string& name : names) {
        const auto known = FormatsOfModels().find(name);
        if (known == FormatsOfModels().end() || (known->second & formats)) kept.push_back(name);
    }
    return kept;
}

}  // namespace orvane
