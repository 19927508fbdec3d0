#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "pipeline/localization_section_records.h"
#include "pipeline/localized_barcode_object.h"
#include "platform/base/ovlinesegment.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"
#include "platform/imaging/regions/phase_cache.h"
#include "platform/imaging/sections/section_output.h"
#include "platform/imaging/sections/section_result_unit.h"
#include "settings/task_setting.h"

// What the algorithms of the localization modes share.
namespace orvane::lvx {

class DP_BarcodeLocaterBase;
class DP_CandidateBarcodeZones;

// The binary image that a mode searches; the step takes over the geometry of the one that made it.
OVRef<OVMatrix> GetZoneBinaryImage(DP_CandidateBarcodeZones& zones);
void EnsureZoneTransform(DP_CandidateBarcodeZones& zones);

// Formats of the task that haven't been read as often as expected.
uint64_t GetRemainingFormats(const LVX_BarcodeReaderTaskSetting& task, const SectionOutputStruct& output);
uint64_t GetRemainingFormats(const DP_BarcodeLocaterBase& locater);

// Those that the mode's own setting names.
std::vector<OVRef<LVX_LocalizationModelWrapper>> GetLocalizationModels(const DP_CandidateBarcodeZones& zones);

OVRef<SourceImagePhaseCache> GetPhaseCache(const LVX_CodeAreaDecoder& decoder);

// Under which a task's findings are shown to the others.
struct PublicationNames {
    std::string targetRoi, task, unit;
};
PublicationNames GetPublicationNames(const LVX_CodeAreaDecoder& decoder);
void PublishRegion(const LVX_CodeAreaDecoder& decoder, const OVRef<OVRegionObject>& region);

// What the next section reads and later modes see of a zone in an image of the localization. The matrix leads from the
// region to that image. Only with a decoder record.
OVRef<LocalizedBarcodeObject> MakeLocatedObject(const DP_CandidateBarcodeZones& zones, const LVX_CodeArea& area,
                                                const OVRef<OVMatrix>& image, const OVRef<OVMatrix>& transform);
// The barcodes that were located (ORT_LOCALIZED) or read (ORT_DECODED_BARCODE) on this page so far, where they lie
// within an image of the step.
std::vector<OVQuadPoints> GetShownBarcodes(const DP_CandidateBarcodeZones& zones, const OVMatrix& image, int kind);
// Has a zone decoded at once, if anything decodes here.
void DecodeLocatedZoneAtOnce(DP_CandidateBarcodeZones& zones, const OVRef<LocalizedBarcodeObject>& object,
                             OVRef<SectionResultUnitBase>* unit);
// The same, and shows the zone to later modes. True when a barcode was read in it.
bool PublishLocatedObject(DP_CandidateBarcodeZones& zones, const OVRef<LocalizedBarcodeObject>& object);
// Appends a zone to the step's list, has it decoded and shows it to later modes. True when a barcode was read in it.
bool PublishLocatedArea(DP_CandidateBarcodeZones& zones, const OVRef<LVX_CodeArea>& area);
// Marks the step's zones as done with for its task and target region.
void FinishLocatedAreas(DP_CandidateBarcodeZones& zones);

bool HasModelForCodeArea(const LVX_CodeAreaDecoder& decoder, const LVX_CodeArea& area);

// Whether two lines lie on each other, at least in part.
bool EdgesCoincide(const OV_LineSegmentEnhanced& a, const OV_LineSegmentEnhanced& b, float maxDistance, float maxAngle);

struct CoincidentEdges {
    int count = 0;
    bool flags[4] = {};       // by edge of the first zone
    bool isReversed = false;  // the zones look in opposite directions
};
// The distance is `factor` modules. Of linear zones only the long edges count.
CoincidentEdges CountCoincidentEdges(const LVX_CodeArea& a, const LVX_CodeArea& b, float factor, float maxAngle);

// Share of ink, from a sample of the line's pixels.
float WhiteRatioAlongLine(const OVMatrix& binary, const OV_LineSegmentEnhanced& line);
// Moves the short edges of a linear zone outwards while they run along bars: the points of edge 0, then of edge 2
// backwards.
OVQuadPoints ExtendLinearZoneEnds(const OVMatrix& binary, const LVX_CodeArea& area);

}  // namespace orvane::lvx
