#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/imaging/parameters/barcode_format_setting.h"
#include "platform/imaging/parameters/task_setting_base.h"
#include "settings/barcode_format.h"
#include "settings/format_specification.h"
#include "settings/small_mode_settings.h"

namespace orvane {

// What one barcode-reading task looks for, and the settings of its sections.
class LVX_BarcodeReaderTaskSetting : public OV_TaskSettingBase {
public:
    LVX_BarcodeReaderTaskSetting();
    LVX_BarcodeReaderTaskSetting(const LVX_BarcodeReaderTaskSetting&) = delete;
    ~LVX_BarcodeReaderTaskSetting() override;
    void UpdateJsonValue(bool writeAll) override;
    int ReadAllMembers(const Json::Value& object, const std::vector<std::string>& handledKeys, bool flag) override;
    void BindSetter() override;
    int GetSimplifiedSettings(SimplifiedBarcodeReaderSettings* settings) override;
    int UpdateSimplifiedSettings(const SimplifiedBarcodeReaderSettings* settings, char* message,
                                 int messageLength) override;
    const std::vector<std::string>& GetFormatSpecificationNames() const override;
    const std::vector<const char*>& GetResourceNames() override;
    OVRef<OV_SectionBase> CreateSection(int sectionType, int index) override;

    int SetExpectedBarcodesCount(int count);
    int SetBarcodeFormatIds(const std::vector<std::string>& names);
    int SetBarcodeFormatSpecificationNameArray(const std::vector<std::string>& names);
    int SetDPMCodeReadingModes(const std::vector<DPMCodeReadingModeSetting>& modes);
    int SetTextResultOrderModes(const std::vector<TextResultOrderModeSetting>& modes);

    uint64_t GetBarcodeFormatIds() const { return barcodeFormatIds.GetBarcodeFormatIds(); }
    int GetExpectedBarcodesCount() const { return expectedBarcodesCount; }  // 0 = no limit
    const std::vector<DPMCodeReadingModeSetting>& GetDPMCodeReadingModes() const { return dpmCodeReadingModes; }
    const std::vector<TextResultOrderModeSetting>& GetTextResultOrderModes() const { return textResultOrderModes; }
    bool ComplementsBarcodes() const;                 // reads incomplete codes, too
    bool ResistsDeformation(uint64_t formats) const;  // reads bent codes of one of the formats, too

    // The named ones first, then the two defaults: never empty. A format is governed by the first one that has it.
    const std::vector<LVX_BarcodeFormatSpecification*>& GetFormatSpecifications() const;
    LVX_BarcodeFormatSpecification* FindFormatSpecification(uint64_t formats) const;

private:
    int MarkFormats(int code);  // after a set that answered the code

    int expectedBarcodesCount = 0;
    OV_BarcodeFormatSetting barcodeFormatIds{BF_DEFAULT};
    std::vector<DPMCodeReadingModeSetting> dpmCodeReadingModes;
    std::vector<TextResultOrderModeSetting> textResultOrderModes;
    mutable std::vector<LVX_BarcodeFormatSpecification*> formatSpecifications;  // cache
    std::vector<LVX_BarcodeFormatSpecification> defaultFormatSpecifications;
    std::vector<std::string> formatSpecificationNames;
};

}  // namespace orvane
