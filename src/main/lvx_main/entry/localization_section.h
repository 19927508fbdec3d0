#pragma once

#include "platform/imaging/sections/section_processor.h"

namespace orvane::lvx {

// Finds the barcodes of a region by one localization mode after another and has each zone read at once.
class BarcodeLocalizationSectionProcesser : public OVSectionProcessorBase {
public:
    using OVSectionProcessorBase::OVSectionProcessorBase;
    int ExecuteSection(OVRef<OVRegionObject> region, OVRef<SectionResultUnitBase>& unit, SectionOutputStruct* output,
                       bool clearCache) override;
};

}  // namespace orvane::lvx
