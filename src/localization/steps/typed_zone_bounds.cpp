/*
 * Judges the borders of a candidate zone and gives doubtful zones of the statistics mode a second
 * verdict on a binary picture made for that zone. DetectCodeBound runs the base class's check
 * first and picks out the doubtful cases. BinarizeZone or DrawZoneUpright then fills a
 * ZonePicture, the first from the grey step's image as it is, the second rectified from full-scale
 * grey, and ClassifyOnPicture runs the format classifier on it. The results are scaled back and
 * written into the caller's code area.
 */
#include <algorithm>
#include <cmath>

#include "localization/steps/image_sources.h"
#include "localization/steps/typed_zones_processor.h"
#include "main/lvx_barcodezoneformatdetection/code_area_bound_detector.h"
#include "main/lvx_barcodezoneformatdetection/edges/code_area_edge_set.h"
#include "pipeline/corner_measures.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ov_image_process.h"
#include "platform/imaging/ov_transform.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

constexpr float kScaleRounding = 1e-6f;

// Both sides must exceed 80 percent of the image, the longer one measured against the larger
// dimension, so a quarter turn makes no difference. For an image of 1000 by 600 the sides must be
// above 800 and 480.
bool CoversImage(const OV_Quad& zone, const OVMatrix& image) {
    constexpr float kLeastShare = 0.8f;
    const auto [shorter, longer] =
        std::minmax({zone.GetEdges()[0].GetRealLength(), zone.GetEdges()[1].GetRealLength()});
    const auto [smaller, larger] = std::minmax({image.GetCols(), image.GetRows()});
    return longer > kLeastShare * larger && shorter > kLeastShare * smaller;
}

// What of a linear zone the classifier has refuted already.
void RemoveUnlikelyGroups(LVX_CodeArea& area) {
    constexpr int kSurePattern = 50;
    CheckQrOrMicroQr(area, kSurePattern);
    // Linear formats go only when all these signs agree; one verified edge among 0 and 2 is enough
    // to keep them.
    if (area.linearClassificationState == LCS_MAY_BE_MATRIX_CODE && !area.edgeVerified[0] && !area.edgeVerified[2] &&
        area.linearCheckResult == BSV_BORDERLINE) {
        area.formats.RemoveFormats(BFG_LINEAR);
    }
}

OVQuadPoints Scaled(const OVQuadPoints& points, float factor) {
    OVQuadPoints scaled;
    std::transform(points.begin(), points.end(), scaled.begin(), [factor](const OVPoint_<int>& p) {
        return OVPoint_<int>(MathUtils::truncate(p.x * factor), MathUtils::truncate(p.y * factor));
    });
    return scaled;
}

}  // namespace

// A picture of one zone, binarized for it alone.
struct DP_TypedBarcodeZones::ZonePicture {
    OVRef<OVMatrix> binary;
    // A corner's index here is also used as an index into the area's vertices, so the order has to
    // match.
    OVQuadPoints corners;
    OVMatrix fromFullScale;  // empty when the zone wasn't drawn upright
};

// The statistics mode finds dark regions, not codes: doubtful ones are judged once more on a picture of their own.
bool DP_TypedBarcodeZones::DetectCodeBound(OVRef<LVXCodeAreaUnit> unit, uint32_t* status, OVRef<OVMatrix> image) {
    constexpr uint8_t kSureLinear = 50;
    const bool isCode = DP_BarcodeLocaterBase::DetectCodeBound(unit, status, image);
    LVX_CodeArea& area = *unit->codeArea;
    if (area.localizationMode != LM_STATISTICS || !textureDetectStep) return isCode;

    const OVRef<TextureDetectionResult> texture = textureDetectStep->GetEntityData(true);
    // An image reduced to half has a scale of 0.5 and gives 2, the factor that takes corners to
    // full scale.
    const float enlargement = 1 / GetTransformScale(GetTransformMatFromSection().get());
    const bool isReduced = enlargement > 1 + kScaleRounding;
    const bool areAllEdgesVerified = *status == 2;
    const bool isWorthAnotherLook = areAllEdgesVerified && (isReduced || (texture && texture->textureDetected));
    // Comes before the doubt is judged, since it can take the linear formats away.
    RemoveUnlikelyGroups(area);
    const bool isDoubtful =
        isWorthAnotherLook && area.formats.IsFormat(BFG_LINEAR) && area.formats.GetConfidence(BFG_LINEAR) < kSureLinear;
    // A zone that the base class refused goes on as well and may still pass on its own picture.
    if (isCode && !area.formats.IsFormat(0) && !isDoubtful) return true;

    const auto refuse = [&area] {
        area.formats.ClearFormats();
        return false;
    };
    // From this step to the section and on to the texture image. BinarizeZone uses the resulting
    // corners on the grey image as they are, so both images must share one geometry.
    OVMatrix toTexture(*GetTransformMatToSection());
    OVTransform::AddPrespectiveMatToOperateMat(toTexture, *textureDetectStep->GetTransformMatFromSection());
    const OV_Quad inTexture(OVTransform::CalOperatePts(area.GetVertices(), &toTexture));
    // Without all edges verified, a zone gets its second chance only when it is convex and fills
    // most of its source image.
    if (!isWorthAnotherLook &&
        (!area.IsConvex() || *status == 0 || !area.sourceImage || !CoversImage(inTexture, *area.sourceImage))) {
        return refuse();
    }
    if (IsNeedExiting()) return refuse();

    const bool isUpright = isWorthAnotherLook || std::abs(enlargement - 1) > kScaleRounding;
    ZonePicture picture;
    if (!(isUpright ? DrawZoneUpright(area, inTexture, enlargement, picture)
                    : BinarizeZone(area, inTexture, picture))) {
        return false;
    }
    return ClassifyOnPicture(area, picture, enlargement);
}

// The largest of ten modules, twice the step's block and 3: a module size of 4.7 and a step block
// of 15 give 47, a module size of 0 gives 30. Callers check binaryStep first, as it is
// dereferenced here.
int DP_TypedBarcodeZones::GetBlockSizeFor(const LVX_CodeArea& area) const {
    constexpr int kBlockModules = 10, kLeastBlock = 3;
    return std::max({static_cast<int>(kBlockModules * area.moduleSize), 2 * binaryStep->GetBlockSize(), kLeastBlock});
}

// Leaves fromFullScale empty, which tells ClassifyOnPicture that there is no rectification to
// undo.
bool DP_TypedBarcodeZones::BinarizeZone(const LVX_CodeArea& area, const OV_Quad& zone, ZonePicture& picture) const {
    const OVRef<OVMatrix> grey = transformedGrayStep ? transformedGrayStep->GetEntityData(true) : nullptr;
    if (!grey || !binaryStep) return false;
    const int block = GetBlockSizeFor(area);
    picture.binary = MakeOVRefOfObject<OVMatrix>();
    picture.corners = zone.GetVertices();
    return OV_ImageProcess::BinImgWithFillInnerSpace(*grey, *picture.binary, block, block,
                                                     binaryStep->GetMode()->GetThresholdCompensation(), false);
}

// With a decoder record the area itself is set up as a region with image sources, so the call
// changes it. Without one, or when the record yields no image, the grey image is made anew from
// the colour image with the modes of the two grey steps.
OVRef<OVMatrix> DP_TypedBarcodeZones::GetFullScaleGrey(LVX_CodeArea& area) const {
    if (decoderRecord) {
        area.InitOVRegionObject(
            MakeOVRefOfObject<OVRegionImageInfo>(
                area.sourceImage, const_cast<DP_TypedBarcodeZones*>(this)->GetValueOfTransMatFromOriginalImage()),
            OV_Quad(area.GetVertices()));
        area.SetSourceImageObject(decoderRecord->sourceImageObject);
        RegisterAreaImageSources(*decoderRecord, area);
        if (const ImageOfRegion found = GetUnscaledTransformedGrayImage(*decoderRecord); found.image)
            return found.image;
    }
    const OVRef<OVMatrix> colour = colourStep ? colourStep->GetEntityData(true) : nullptr;
    if (!colour || !grayStep || !transformedGrayStep) return {};
    const OVRef<OVMatrix> grey = OV_ImageProcess::ConversionToGrayImageByMode(*grayStep->GetMode(), colour);
    return grey ? OV_ImageProcess::GrayscaleTransformedImageByMode(*transformedGrayStep->GetMode(), grey) : nullptr;
}

bool DP_TypedBarcodeZones::DrawZoneUpright(LVX_CodeArea& area, const OV_Quad& zone, float enlargement,
                                           ZonePicture& picture) const {
    const OVRef<OVMatrix> grey = GetFullScaleGrey(area);
    if (!grey || !binaryStep) return false;
    const OV_Quad atFullScale(Scaled(zone.GetVertices(), enlargement));
    const OVQuadEdges& edges = atFullScale.GetEdges();
    const UprightFrame frame{static_cast<int>(MeanLength(edges, 0)), static_cast<int>(MeanLength(edges, 1))};
    OVMatrix upright;
    if (!OV_ImageProcess::BarcodeImgNormalized(*grey, atFullScale.GetVertices(), frame, upright, &picture.fromFullScale,
                                               &picture.corners)) {
        return false;
    }
    const OV_BinarizationModeSetting& mode = *binaryStep->GetMode();
    const int block = GetBlockSizeFor(area);
    picture.binary = MakeOVRefOfObject<OVMatrix>();
    return OV_ImageProcess::BinImgWithFillInnerSpace(upright, *picture.binary, block, block,
                                                     mode.GetThresholdCompensation(),
                                                     mode.GetEnableFillBinaryVacancy() != 0);
}

bool DP_TypedBarcodeZones::ClassifyOnPicture(LVX_CodeArea& area, const ZonePicture& picture, float enlargement) const {
    constexpr int kSurePattern = 60;
    LVX_CodeArea judged(picture.binary->GetCols(), picture.binary->GetRows());
    judged.SetVertices(picture.corners);
    SetAllowedFromBarcodeFormat(formatIds, judged.formats, true);
    CodeAreaEdgeSet edgeSet(&judged);
    CodeAreaBoundDetector detector(&edgeSet, picture.binary.get(), picture.binary.get(), nullptr, formatIds,
                                   taskSetting, {});
    detector.ClassifyBarcodeFormat();
    // The classifier may start the zone at another corner. If its first vertex is corner 2 of the
    // picture, the area is turned by 2 as well; if it matches none, the order stays. The angle is
    // taken after the turn.
    const auto first = std::find(picture.corners.begin(), picture.corners.end(), judged.GetVertices()[0]);
    if (first != picture.corners.end()) {
        area.ReorderVertices(static_cast<int>(first - picture.corners.begin()));
        area.SetAngle(area.GetOrientationAngle(360));
    }
    CheckQrOrMicroQr(judged, kSurePattern);
    if (!detector.JudgeGood()) return false;

    area.formats = judged.formats;
    // Pixels of the picture become pixels at the area's scale: a module of 6 at an enlargement of
    // 2 is stored as 3.
    area.moduleSize = judged.moduleSize / enlargement;
    area.pdf417 = judged.pdf417;
    area.pdf417.minCodewordWidth /= enlargement;
    area.pdf417.maxCodewordWidth /= enlargement;
    area.aztec = judged.aztec;
    OVMatrix toFullScale(picture.fromFullScale);
    // Back through the inverse rectification to full scale, then down by the enlargement. The
    // inversion works on a copy, as the picture is const.
    if (area.formats.IsFormat(BFG_AZTEC) && !toFullScale.empty() && toFullScale.Invert()) {
        area.aztec.corners = Scaled(OVTransform::CalOperatePts(area.aztec.corners, &toFullScale), 1 / enlargement);
    }
    return !area.formats.IsFormat(0);
}

}  // namespace orvane::lvx
