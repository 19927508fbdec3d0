#include "main/lvx_main/readercore/reader_run.h"

#include <algorithm>

#include "main/lvx_main/entry/public/barcode_elements.h"
#include "platform/base/ovlog.h"
#include "platform/base/ovsemaphore.h"
#include "platform/imaging/regions/region_object.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

using intermediate_results::CDecodedBarcodeElement;

int GetConfidencePercent(const CDecodedBarcodeElement& barcode) { return std::clamp(barcode.GetConfidence(), 0, 100); }

// A target region that is a part of the page has coordinates of its own.
CQuadrilateral GetLocationOnPage(const CDecodedBarcodeElement& barcode, const OVRegionObject& region) {
    const CQuadrilateral location = barcode.GetLocation();
    double pageToRegion[9];
    region.GetTransMatFromOriginalToLocal(pageToRegion);
    CQuadrilateral onPage;
    return ConvertQuadrilateralWithDiffCoordinates(location, pageToRegion, nullptr, onPage.points) ? onPage : location;
}

void FillLocalization(const CDecodedBarcodeElement& barcode, const CQuadrilateral& location,
                      tagLocalizationRecord& record) {
    const BarcodeFormat format = barcode.GetFormat() & BF_ONED ? BF_ONED : barcode.GetFormat();
    record.format = format;
    record.formatName = GetBarcodeFormatName(format);
    const OVQuadPoints& p = location.points;
    record.x1 = p[0].x, record.y1 = p[0].y;
    record.x2 = p[1].x, record.y2 = p[1].y;
    record.x3 = p[2].x, record.y3 = p[2].y;
    record.x4 = p[3].x, record.y4 = p[3].y;
    record.angle = barcode.GetAngle();
    record.moduleSize = barcode.GetModuleSize();
    record.confidence = GetConfidencePercent(barcode);
    record.regionName = CopyText("regionName");
    record.docName = CopyText("docName");
}

void FillExtended(const CDecodedBarcodeElement& barcode, tagExtendedRecord& record) {
    record.format = barcode.GetFormat();
    record.formatName = GetBarcodeFormatName(barcode.GetFormat());
    record.confidence = GetConfidencePercent(barcode);
    record.bytes = CopyBytes(barcode.GetBytes(), barcode.GetBytesLength());
    record.bytesLength = record.bytes ? barcode.GetBytesLength() : 0;
    record.details = MakeDetails(record.format);
}

OwnedTextResult MakeTextResult(const CDecodedBarcodeElement& barcode, const CQuadrilateral& location) {
    OwnedTextResult result(new tagTextResult{});
    result->localization = new tagLocalizationRecord{};
    FillLocalization(barcode, location, *result->localization);
    result->extended = new tagExtendedRecord* [1] {};
    result->extendedCount = 1;
    tagExtendedRecord& extended = *(result->extended[0] = new tagExtendedRecord{});
    FillExtended(barcode, extended);

    result->format = extended.format;
    result->formatName = extended.formatName;
    result->text = CopyText(barcode.GetText());
    result->bytes = CopyBytes(extended.bytes, extended.bytesLength);
    result->bytesLength = extended.bytesLength;
    result->details = MakeDetails(result->format);
    return result;
}

void AppendTextResults(const OVTaskOutput& output, std::vector<OwnedTextResult>& results) {
    constexpr int kFinished = 1;
    if (output.GetResultStatus() != kFinished) return;
    for (int i = 0; i < output.GetResultCount(); ++i) {
        const OVRef<OVRegionObject> region = output.GetTaskResult(i)->GetRegionObject();
        if (!region || region->GetRegionType() != ORT_DECODED_BARCODE) continue;
        if (const auto* barcode = dynamic_cast<const CDecodedBarcodeElement*>(region.get())) {
            results.push_back(MakeTextResult(*barcode, GetLocationOnPage(*barcode, *region)));
        }
    }
}

}  // namespace

std::vector<OwnedTextResult> DecodeLMRImg(OVDependencyGraph& graph, const OVRef<OVMatrix>& image) {
    OVSemaphore semaphore;
    std::vector<OVRef<OVROIDefOutput>> outputs;
    RunRegionDependencyGraph(graph, image, semaphore, outputs);
    std::vector<OwnedTextResult> results;
    for (const OVRef<OVROIDefOutput>& output : outputs) {
        for (int i = 0; i < output->GetOutputCount(); ++i) AppendTextResults(*output->GetTaskOutput(i), results);
    }
    OVLog::m_instance.WriteTextLog(9, "DecodeLMRImg vecResults %d", static_cast<int>(results.size()));
    graph.GetDataManagerPool()->GetCacheManager().CleanAllCacheMap();
    return results;
}

}  // namespace orvane::lvx
