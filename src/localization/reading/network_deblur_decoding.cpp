/*
 * Reads a located zone a second time from a picture that a network has sharpened, and brings the
 * barcode back into the source image. The sharpened picture becomes a zone of its own, which goes
 * through the usual hand-over for reading. A barcode found there is mapped back with the inverse
 * matrix and replaces the first one in the section output. For linear codes it also takes over the
 * long edges of the original zone, which is then linked to it.
 */
#include "localization/reading/network_deblur_decoding.h"

#include <algorithm>
#include <vector>

#include "localization/networks/deblur_model_step.h"
#include "localization/reading/area_admission.h"
#include "localization/reading/immediate_decoding.h"
#include "localization/steps/image_sources.h"
#include "localization/steps/mode_helpers.h"
#include "pipeline/decoded_barcode.h"
#include "pipeline/function_log.h"
#include "pipeline/geometry_helpers.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

// The sharpened picture as a zone of its own.
OVRef<LocalizedBarcodeObject> MakeSharpenedZone(const LVX_CodeAreaDecoder& decoder,
                                                const LocalizedBarcodeObject& object, const DeblurredArea& sharpened,
                                                const OVMatrix& operateMatrix, bool isRectangular) {
    double values[9];
    OVTransform::ConvertOperateMatToValue(operateMatrix, values);
    const auto zone = MakeOVRefOfObject<LocalizedBarcodeObject>(
        *sharpened.area, object.remainingFormats, MakeOVRefOfObject<OVRegionImageInfo>(sharpened.image, values),
        decoder.grayscaleTransformationMode);
    zone->SetSourceImageObject(decoder.sourceImageObject);
    zone->scanRunLists.clear();
    zone->deblurredArea = true;
    // The shape is judged on the area in the gray image, before sharpening, and not on the new
    // area.
    zone->nonRectangular = !isRectangular;
    return zone;
}

// A side that lies level is no end of a linear code.
void TiltLevelEnds(DecodeBarcodeObject& barcode) {
    OVQuadPoints v = barcode.GetVertices();
    // The second line sees the corner that the first one moved, so two level ends tilt the same
    // way. With corners (40, 10), (40, 110), (20, 110), (20, 10), corner 1 goes to y = 109; as 110
    // isn't below 109, corner 0 goes to y = 9 and the ends stay parallel.
    if (v[1].y == v[2].y) v[1].y += v[3].y < v[0].y ? 1 : -1;
    if (v[0].y == v[3].y) v[0].y += v[2].y < v[1].y ? 1 : -1;
    if (v != barcode.GetVertices()) barcode.SetVertices(v);
}

// The barcode in the source image takes the place of the one in the sharpened picture.
OVRef<DecodeBarcodeObject> MapToSource(const LVX_CodeAreaDecoder& decoder, const LocalizedBarcodeObject& object,
                                       const DecodeBarcodeObject& read, const OVMatrix& operateMatrix) {
    // Inverts a copy, as the matrix itself leads from the source to the sharpened picture. If it
    // can't be inverted, the result is empty and the output stays as it was.
    OVMatrix toSource(operateMatrix);
    if (!toSource.Invert()) return {};
    OVRef<OVSourceImageObject> source = decoder.sourceImageObject;
    OVRef<OVRegionImageInfo> info = object.GetRegionImageInfo();
    const auto mapped = MakeOVRefOfObject<DecodeBarcodeObject>(source, &read, &toSource, info);
    TiltLevelEnds(*mapped);
    std::vector<OVRef<OVRegionObject>> results = decoder.sectionOutput->GetSectionResults(OST_DECODING);
    const auto place = std::find_if(results.begin(), results.end(), [&read](const OVRef<OVRegionObject>& result) {
        // Compares addresses and not contents, so another result with the same text or place is
        // never replaced.
        return result.get() == static_cast<const OVRegionObject*>(&read);
    });
    if (place != results.end()) {
        *place = mapped;
        decoder.sectionOutput->SetSectionResults(OST_DECODING, results);
    }
    return mapped;
}

// The network's window is lower than the code: the long edges are those of the located zone.
void TakeLongEdges(DecodeBarcodeObject& barcode, const LocalizedBarcodeObject& object) {
    const OVQuadEdges &read = barcode.GetEdges(), &located = object.GetEdges();
    const auto directionOf = [](const OV_LineSegmentEnhanced& edge) {
        // Widened to 64 bits before subtracting, so that neither the differences nor their
        // products below overflow.
        return OVPoint_<int64_t>(int64_t{edge.GetEndPoint().x} - edge.GetStartPoint().x,
                                 int64_t{edge.GetEndPoint().y} - edge.GetStartPoint().y);
    };
    const auto a = directionOf(read[0]), b = directionOf(located[0]);
    // The two quads may start at opposite corners. Directions (200, 0) and (-198, 4) give -39600,
    // so the located edge 2 pairs with the read edge 0.
    const bool runsAlike = a.x * b.x + a.y * b.y >= 1;
    const OV_LineSegmentEnhanced &first = located[runsAlike ? 0 : 2], &second = located[runsAlike ? 2 : 0];
    OVQuadPoints v = barcode.GetVertices();
    // The ends come from the reading, the long edges from the locator. Ends at x = 100 and 300
    // with long edges at y = 100 and 160 give a box of 200 by 60, however low the read one was.
    // The barcode is changed last, because its edges are still needed here.
    CalcLinesIntersection(read[3], first, v[0]);
    CalcLinesIntersection(read[1], first, v[1]);
    CalcLinesIntersection(read[1], second, v[2]);
    CalcLinesIntersection(read[3], second, v[3]);
    barcode.SetVertices(v);
}

}  // namespace

void DnnDeblurDecodeArea(LVX_CodeAreaDecoder& decoder, OVRef<LocalizedBarcodeObject>& result,
                         OVRef<LocalizedBarcodeObject> object, OVRef<SectionResultUnitBase>* unit) {
    const FunctionLog log(1, "DnnDeblurDecodeArea");
    // Set before the first return, so the caller gets the original zone on every way out.
    result = object;
    OVRef<LVX_CodeArea> inImage;
    OVRef<OVMatrix> image, transform;
    GetGrayscaleImageForArea(decoder, *object, inImage, image, transform);
    if (!image || !inImage || !decoder.dnnModel || !decoder.nextSectionProcessor) return;
    if (AllowLogging(9, LOG_MODE_TEXT))
        OVLog::m_instance.WriteTextLog(9, "targetArea is %s", inImage->ToText().c_str());

    const OVRef<OVMatrix> operateMatrix = OVTransform::GetIdentityMatrix();
    if (transform && !transform->empty()) OVTransform::AddPrespectiveMatToOperateMat(*operateMatrix, *transform);
    const DeblurredArea sharpened = BarcodeAreaDeblur(*decoder.dnnModel, image, *inImage, *operateMatrix, {});
    if (!sharpened.image) return;
    const OVRef<LocalizedBarcodeObject> zone =
        MakeSharpenedZone(decoder, *object, sharpened, *operateMatrix, inImage->CheckRectangular());
    HandOverLocatedArea(decoder, zone, GetPhaseCache(decoder), unit);

    // Borrowed from the zone, so it mustn't be used after the zone is linked to the mapped
    // barcode.
    const DecodeBarcodeObject* read = GetLinkedBarcode(*zone);
    const OVRef<DecodeBarcodeObject> barcode =
        read ? MapToSource(decoder, *object, *read, *operateMatrix) : OVRef<DecodeBarcodeObject>();
    // Empty when nothing was read and also when the matrix couldn't be inverted.
    if (!barcode) return;
    zone->SetLinkedObject(barcode);
    if (!object->formats.IsFormat(BFG_LINEAR)) return;
    // The section output shares this object, so the new corners show there as well.
    TakeLongEdges(*barcode, *object);
    object->SetLinkedObject(barcode);
}

}  // namespace orvane::lvx
