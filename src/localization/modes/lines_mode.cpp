/*
 * Turns the lines of the contour image into candidate zones and appends them to the step's own
 * list. The locator fills a local list first, and each zone is given the binary image as its
 * source before it joins the others. The contour image, a binary image and the parent's line set
 * are all needed; if one is absent the list stays as it was.
 */
#include "localization/modes/lines_mode.h"

#include <algorithm>

#include "localization/locators/lines/zone_line_locator.h"
#include "localization/steps/candidate_zones_processor.h"
#include "localization/steps/mode_helpers.h"
#include "pipeline/localization_section_records.h"
#include "platform/base/ovlog.h"
#include "platform/imaging/ov_color.h"
#include "platform/imaging/ov_draw.h"
#include "settings/barcode_format.h"
#include "settings/task_setting.h"

namespace orvane::lvx {
namespace {

// Codes without paper above and below their bars may be joined to what is printed there.
bool MayLackVerticalQuietZone(const LVX_BarcodeReaderTaskSetting* task) {
    // Without a task there are no specifications to consult, and the search runs without the
    // tolerance.
    if (!task) return false;
    const auto& specifications = task->GetFormatSpecifications();
    return std::any_of(specifications.begin(), specifications.end(), [](const auto& specification) {
        // One linear format with a value below 1 switches the tolerance on for the whole search,
        // because the locator takes a single flag and not one per format.
        return (specification->GetBarcodeFormatIds() & BF_ONED) != 0 && specification->hasVerticalQuietZone < 1;
    });
}

void LogZones(const std::vector<OVRef<LVX_CodeArea>>& areas, const OVMatrix& binary) {
    constexpr int kLogLevel = 1, kGreyToColour = 8;
    constexpr const char* kName = "[D270]Lines_Assembled_Zones.png";
    if (!AllowLogging(kLogLevel, LOG_MODE_IMAGE)) return;
    OVMatrix canvas;
    OVColor::ConvertColor(binary, canvas, kGreyToColour);
    for (const OVRef<LVX_CodeArea>& area : areas) DrawCodeAreaQuad(&canvas, *area);
    OVLog::m_instance.WriteTextLog(kLogLevel, "%s", kName);
    WriteImgLog(OVMatrixWrite(), canvas, kLogLevel, kName);
}

}  // namespace

void LocalizeByLines(DP_CandidateBarcodeZones& zones) {
    constexpr int kIndexExponent = 4;
    const OVRef<OVContourImg> contours = zones.contourStep ? zones.contourStep->GetEntityData(true) : nullptr;
    const OVRef<OVMatrix> binary = GetZoneBinaryImage(zones);
    if (!contours || !binary) return;
    EnsureZoneTransform(zones);
    contours->formatMask = zones.formats;
    const OVRef<OVImgLineSet> lineSet = zones.GetParentProcessor()->GetEntityData(true);
    if (!lineSet || !contours->GetBinaryImage()) return;

    // Holds one byte per line, zero at the start, and must match the line vector in length.
    std::vector<uint8_t> status(lineSet->GetLinesVec().size(), 0);
    OVSpatialIndexOfPolygons index(contours->GetHeight(), contours->GetWidth(), kIndexExponent);
    std::vector<OVRef<LVX_CodeArea>> found;
    LVXBarcodeZoneLineLocator(contours.get(), lineSet.get(), status, zones.formats, zones.sizeSettings.get())
        .IterateLinesToAssembleCode(found, index, MayLackVerticalQuietZone(zones.taskSetting));
    for (const OVRef<LVX_CodeArea>& area : found) {
        area->sourceImage = binary;
        zones.GetEntityData(false)->push_back(area);
    }
    // Draws the step's whole list, so zones that were in it before this call appear as well.
    LogZones(*zones.GetEntityData(false), *binary);
}

}  // namespace orvane::lvx
