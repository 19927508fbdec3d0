#pragma once

#include <cstdint>

#include "platform/imaging/parameters/section_setting.h"

namespace orvane {

// The module's sections of a task, with their default stages.
class BarcodeLocalizationSection : public OV_SectionBase {
public:
    static constexpr int kSectionType = 2;
    BarcodeLocalizationSection(OV_LMRParameter* parameter, uint64_t barcodeFormats);
};

class BarcodeDecodingSection : public OV_SectionBase {
public:
    static constexpr int kSectionType = 3;
    BarcodeDecodingSection(OV_LMRParameter* parameter, uint64_t barcodeFormats);
};

}  // namespace orvane
