#include "main/lvx_main/entry/located_zone_network.h"

namespace orvane::lvx {

void DecodeLocatedZonesByNetwork(OVSectionProcessorBase&, LVX_CodeAreaDecoder&, SectionResultUnitBase&,
                                 SectionOutputStruct*) {}

}  // namespace orvane::lvx
