#pragma once

#include <vector>

#include "pipeline/code_area.h"
#include "platform/imaging/sections/section_processor.h"

namespace orvane::lvx {

// The section that reads a zone as soon as it is located, so that what is read spares later modes their work.
class ZoneReader : public OVSectionProcessorBase {
public:
    using OVSectionProcessorBase::OVSectionProcessorBase;

    // False when a barcode that was published already covers the zone, whose coordinates are those of the region image.
    virtual bool NeedDecodeZone(OVRef<SourceImagePhaseCache> phaseCache, const LVX_CodeArea& zone,
                                const OVRef<OVRegionImageInfo>& regionImage, SectionOutputStruct* output) = 0;
    virtual void ClearDecodeSectionCache(const OVRef<OVRegionObject>& region,
                                         const std::vector<OVRef<OVRegionObject>>& elements) = 0;
};

}  // namespace orvane::lvx
