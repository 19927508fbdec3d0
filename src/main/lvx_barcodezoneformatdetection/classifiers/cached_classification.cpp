/*
 * Runs the format classifier on a zone and keeps the outcome, so that a repeated call with
 * unchanged vertices and matching formats gets the stored result instead of a new classification.
 * When the detector holds a transform, the zone's geometry is mapped by its inverse before the
 * classifier runs and by the transform itself afterwards. ClassifyBarcodeFormat keeps the stored
 * state; ClassifyInImageFrame does the mapping and settles results that mix PDF417 with linear
 * groups.
 */
#include "main/lvx_barcodezoneformatdetection/code_area_bound_detector.h"
#include "pipeline/decode_stage_helpers.h"
#include "pipeline/function_log.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

void MapPoint(OVPoint_<int>& point, const OVMatrix& transform) {
    PerspectiveTransformPoint(OVPoint_<int>(point), point, &transform);
}

void MapPattern(float& centreX, float& centreY, OVQuadPoints& corners, const OVMatrix& transform) {
    // The centre goes through whole pixels, so 10.6 is mapped as 11 and the fraction is lost.
    OVPoint_<int> centre(MathUtils::round(centreX), MathUtils::round(centreY));
    MapPoint(centre, transform);
    centreX = static_cast<float>(centre.x);
    centreY = static_cast<float>(centre.y);
    for (OVPoint_<int>& corner : corners) MapPoint(corner, transform);
}

// The zone with what the classifiers of the groups read of it.
void MapZone(LVX_CodeArea& area, uint32_t groups, const OVMatrix& transform) {
    area.SetVertices(OVTransform::CalOperatePts(area.GetVertices(), &transform));
    if (groups & BFG_QR) {
        for (FinderPatternRecord& finder : area.finderPatterns) {
            if (finder.score >= 0) MapPattern(finder.centreX, finder.centreY, finder.corners, transform);
        }
        for (PatternLineRecord& timing : area.patternLines) {
            if (timing.count < 0) continue;
            MapPoint(timing.start, transform);
            MapPoint(timing.end, transform);
        }
    }
    if ((groups & BFG_AZTEC) && area.aztec.score >= 0) {
        MapPattern(area.aztec.centreX, area.aztec.centreY, area.aztec.corners, transform);
    }
}

// Linear and stacked groups that the judge would refuse together.
bool IsMixedWithPDF417(uint32_t groups) {
    // Clearing the lowest set bit leaves 0 for a single group: 0b0100 & 0b0011 is 0, but 0b0110 &
    // 0b0101 is 0b0100.
    const bool isSingle = (groups & (groups - 1)) == 0;
    return IsLinearFamily(groups) && (groups & BFG_PDF417) && !isSingle && groups != (BFG_LINEAR | BFG_PDF417);
}

}  // namespace

void CodeAreaBoundDetector::ClassifyBarcodeFormat() {
    const FunctionLog log(5, "ClassifyBarcodeFormat");
    BarcodeFormatContainer& formats = mCodeArea->formats;
    if (formats.IsFormat(mClassifierInput.groups) && mCodeArea->GetVertices() == mClassifiedVertices) {
        formats = mClassifierResult;
        return;
    }
    // Copied before the call, which may rewrite formats in place. The vertices are stored after
    // it, because the mapping and the reordering can change them.
    mClassifierInput = formats;
    ClassifyInImageFrame(mClassifier, mAllowedGroups);
    mClassifierResult = formats;
    mClassifiedVertices = mCodeArea->GetVertices();
}

void CodeAreaBoundDetector::ClassifyInImageFrame(BarcodeFormatClassifier& classifier,
                                                 const BarcodeFormatContainer& allowed) {
    BarcodeFormatContainer& formats = mCodeArea->formats;
    // Fixed before the classifier runs, so that both mappings treat the same groups even when it
    // narrows the formats.
    const uint32_t judged = formats.GetCommonFormats(allowed);
    if (mTransform) {
        OVMatrix toClassificationImage(*mTransform);
        // Without an inverse the classifier gets the zone unmapped, and then nothing may be mapped
        // back.
        const bool isMapped = toClassificationImage.Invert();
        if (isMapped) MapZone(*mCodeArea, judged, toClassificationImage);
        classifier.Classify(mCarried, allowed);
        if (isMapped) MapZone(*mCodeArea, judged, *mTransform);
    } else {
        classifier.Classify(mCarried, allowed);
    }
    const PDF417PatternInfo& patterns = mCodeArea->pdf417;
    if (IsMixedWithPDF417(formats.groups) && (patterns.startFound || patterns.stopFound)) formats.groups = BFG_PDF417;
    edgeSet->NormalizeVertexOrder();
}

}  // namespace orvane::lvx
