/*
 * Decides whether a located zone goes on to the decoder, and carries out the handover.
 * HandOverLocatedArea tests the distance to the borders, then linear and DataBar zones, then
 * MicroPDF417 zones; a failed test returns before the output or the unit is touched. The shape
 * tests cut the zone out of the binary image, or binarize it anew from the larger grey image, and
 * let a contour classifier judge the picture. A picture that can't be drawn lets the zone pass.
 * The linear test may also take format groups away from the object, which the later steps then
 * see.
 */
#include "localization/reading/area_admission.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "localization/steps/image_sources.h"
#include "oned/codes/pharmacode_decoder.h"
#include "pipeline/code_area_transform.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/contour_classifier.h"
#include "platform/imaging/ov_blur.h"
#include "platform/imaging/ov_image_process.h"
#include "platform/imaging/ov_transform.h"
#include "platform/imaging/probe_line.h"
#include "settings/task_setting.h"

namespace orvane::lvx {
namespace {

constexpr uint32_t kLinearOrDataBar = BFG_LINEAR | BFG_DATABAR;
constexpr float kLargeModule = 10.0f;  // pixels; clear enough in the binary image as it is

// The zone's own source image goes before the decoder's binary image. Without a transform the
// full-scale image counts as not reduced, and the tiny margin absorbs rounding errors in a scale
// of 1.
struct LocatedImages {
    LocatedImages(const LVX_CodeAreaDecoder& decoder, const LVX_CodeArea& area)
        : binary(area.sourceImage ? area.sourceImage : decoder.binaryImage),
          fullScale(GetUnscaledTransformedGrayImage(decoder)) {
        constexpr float kScaleRounding = 1e-6f;
        isReduced = fullScale.transform && GetTransformScale(fullScale.transform.get()) < 1 - kScaleRounding;
    }

    OVRef<OVMatrix> binary;
    ImageOfRegion fullScale;
    bool isReduced;  // the full-scale image is smaller than the region itself
};

bool CropZone(const OVMatrix& image, LVX_CodeArea& area, OVMatrix& out, OVMatrix* operateMatrix) {
    constexpr int kMarginByFormat = -1, kUnscaled = 1, kAngleTolerance = 3;
    return CropBarcodeRegion(&image, area, &out, kMarginByFormat, 0, operateMatrix, kUnscaled, kAngleTolerance);
}

bool CropAndBinarize(const OVMatrix& grey, LVX_CodeArea& area, float moduleSize, OVMatrix& out,
                     OVMatrix* operateMatrix) {
    constexpr float kBlockModules = 7.0f;
    constexpr int kLeastBlock = 3, kCompensation = 10;
    OVMatrix crop;
    if (!CropZone(grey, area, crop, operateMatrix)) return false;
    // The block spans seven modules, rounded, and at least 3 pixels: a module of 2.5 gives 18, one
    // of 0.3 would give 2 and is raised to 3.
    const int block = std::max(static_cast<int>(kBlockModules * moduleSize + 0.5f), kLeastBlock);
    return OV_ImageProcess::BinImgWithFillInnerSpace(crop, out, block, block, kCompensation, false);
}

bool CanBeJudged(const OVMatrix& picture) {
    constexpr int kMostRows = 99999;
    return !picture.empty() && picture.GetRows() <= kMostRows && picture.GetCols() <= kMostRows;
}

// Joins the bars of low codes that were printed in dots.
OVRef<OVMatrix> CloseLowCode(const OVMatrix& picture, const OVMatrix& page, const LVX_CodeArea& shape,
                             float moduleSize) {
    constexpr float kLowShare = 0.02f, kLeastModule = 2.0f;
    constexpr int kLeastKernel = 3;
    const OVQuadPoints& v = shape.GetVertices();
    const bool isHorizontal = std::abs(int64_t{v[0].y} - v[1].y) < std::abs(int64_t{v[0].x} - v[1].x);
    const int pageSide = isHorizontal ? page.GetRows() : page.GetCols();
    const int height = static_cast<int>(std::min(v[0].DistanceTo(v[1]), v[1].DistanceTo(v[2])));
    // Taller codes, and modules of up to 2 pixels, keep their picture as it is. On a page side of
    // 1000 pixels, low means under 20. A module of 10 gives a kernel of 5, and modules under 8 get
    // the least one of 3.
    if (height >= pageSide * kLowShare || moduleSize <= kLeastModule) return MakeOVRefOfObject<OVMatrix>(picture);
    const int kernel = std::max(kLeastKernel, static_cast<int>(moduleSize * 0.5f));
    return OVBlur::Morphology(picture, OVMORPH_CLOSE, OVMORPH_RECT, kernel, kernel);
}

// The zone in a binary picture of its own; empty when it can't be cut out.
OVMatrix DrawLinearZone(const LocatedImages& images, const LocalizedBarcodeObject& object, LVX_CodeArea& inRegion,
                        LVX_CodeArea& located) {
    const OVRef<OVMatrix>& grey = images.fullScale.image;
    // Whole multiples count: a grey image 2000 wide over a binary one of 1000 gives 2, while 1500
    // gives 1 and is handled like equal sizes. A missing grey image gives 1 too.
    const int scale = grey ? grey->GetCols() / images.binary->GetCols() : 1;
    const float moduleSize = inRegion.moduleSize;
    OVMatrix picture;
    if (!images.isReduced && scale > 1 && moduleSize > 0 && moduleSize < kLargeModule) {
        CropAndBinarize(*grey, inRegion, moduleSize, picture, nullptr);
        return picture;
    }
    const OVRef<OVSourceImageObject> source = object.GetSourceImageObject();
    const bool isPage =
        source && source->GetImageData() && source->GetImageData()->GetCols() == images.binary->GetCols();
    // The corners must match the image that is cut. Those in the region fit the binary image if
    // the region's source image has the same width; otherwise the corners of the located copy are
    // used.
    CropZone(*images.binary, !images.isReduced && scale <= 1 && isPage ? inRegion : located, picture, nullptr);
    return picture;
}

bool LooksLinear(const LocatedImages& images, const LocalizedBarcodeObject& object, const LVX_CodeArea& located) {
    const OVRef<LVX_CodeArea> inRegion = object.LVX_CodeArea::Clone(), toCrop = located.Clone();
    const float moduleSize = inRegion->moduleSize;
    const OVMatrix picture = DrawLinearZone(images, object, *inRegion, *toCrop);
    if (!CanBeJudged(picture)) return true;
    OVContourImg contours(CloseLowCode(picture, *images.binary, located, moduleSize), INT_MAX, nullptr, 1);
    return LVXContourClassifier(&contours).RejudgeOneDCodeBlock(&contours, -1);
}

// Takes away what the contours refute; false when nothing is left.
bool KeepsAGroup(const LocatedImages& images, LocalizedBarcodeObject& object, const LVX_CodeArea& located) {
    if (!LooksLinear(images, object, located)) {
        // A quarter of the two summed edges is half their mean length: 40 and 44 give 21. A zone
        // with linear formats loses just those here and keeps DataBar; the row height matters
        // where DataBar stands without them.
        const int barLengths = located.GetEdges()[1].GetPixelLength() + located.GetEdges()[3].GetPixelLength();
        if (object.formats.HasAnyFormat(BFG_LINEAR)) {
            object.formats.RemoveFormats(BFG_LINEAR);
        } else if (barLengths / 4 < object.dataBar.rowHeightHint) {
            object.formats.RemoveFormats(BFG_DATABAR);
        }
    }
    return !object.formats.IsFormat(0);
}

bool HasBarCountWithin(const OVMatrix& binary, const LVX_CodeArea& located, int least, int most) {
    constexpr double kHeights[] = {0.25, 0.5, 0.75};
    int bars = 0;
    for (double height : kHeights) {
        const OV_BinaryImageProbeLine line(
            {&binary, located.CalcPointFromRelativeCoord(0, height), located.CalcPointFromRelativeCoord(1, height)}, 0);
        // Bars and spaces alternate, so 59 segments that begin and end with a bar give 30 bars.
        // The mean of the three heights is cut to a whole number: 30, 30 and 29 give 29.
        bars += static_cast<int>(line.GetSegmentInfoVector().size() + 1) / 2;
    }
    const int mean = bars / static_cast<int>(std::size(kHeights));
    return mean >= least && mean <= most;
}

bool PassesAsLinear(const LVX_CodeAreaDecoder& decoder, const OVRef<LocalizedBarcodeObject>& object) {
    constexpr int kSureZone = 75;
    int leastBars = 0, mostBars = 0;
    if (!CheckBarcodeSizeRange(object, *decoder.taskSetting, &leastBars, &mostBars)) return false;
    const LocatedImages images(decoder, *object);
    if (!images.binary) return true;
    const OVRef<LVX_CodeArea> located = object->CopyCodeArea();
    const bool mayHaveFewBars = ReadsShortPharmacodes(decoder.taskSetting->GetBarcodeFormatIds());
    // Where short Pharmacodes may be read, low confidence alone refuses nothing and the contours
    // aren't asked. Otherwise a zone below 75 needs admitLowConfidence and a format group left
    // after KeepsAGroup, which changes the object's formats.
    if (object->localizationConfidence < kSureZone && !mayHaveFewBars &&
        (!object->admitLowConfidence || !KeepsAGroup(images, *object, *located))) {
        return false;
    }
    return leastBars <= 0 || mostBars <= 0 || HasBarCountWithin(*images.binary, *located, leastBars, mostBars);
}

float PerimeterOf(const LVX_CodeArea& area) {
    float perimeter = 0;
    for (const OV_LineSegmentEnhanced& edge : area.GetEdges()) perimeter += edge.GetRealLength();
    return perimeter;
}

}  // namespace

bool RejudgeMicroPdf417Area(const LVX_CodeAreaDecoder& decoder, const LocalizedBarcodeObject& object) {
    const LocatedImages images(decoder, object);
    if (!images.binary) return false;
    const OVRef<LVX_CodeArea> inRegion = object.LVX_CodeArea::Clone(), located = object.CopyCodeArea();
    // Compares the sizes of the same zone in the region and in the located image: perimeters of
    // 1200 and 600 pixels give 2, so the region counts as enlarged.
    const int ratio = MathUtils::round(PerimeterOf(*inRegion) / PerimeterOf(*located));
    const float moduleSize = static_cast<float>(object.GetModuleSize());
    const bool isEnlarged = !images.isReduced && ratio >= 2;
    const bool needsGrey = isEnlarged && moduleSize > 0 && moduleSize < kLargeModule && images.fullScale.image;

    // The corners go with the picture: the region's for the grey image or for equal scales, the
    // located ones when the binary image is smaller than the region or the full-scale image is
    // reduced.
    LVX_CodeArea& area = needsGrey || (!images.isReduced && !isEnlarged) ? *inRegion : *located;
    const OVRef<OVMatrix> toPicture = OVTransform::GetIdentityMatrix();
    // Taken before the crop, which may change the area. Afterwards the matrix filled by the crop
    // carries these corners into the picture, where the classifier needs them.
    const OVQuadPoints vertices = area.GetVertices();
    OVMatrix picture;
    const bool isDrawn = needsGrey
                             ? CropAndBinarize(*images.fullScale.image, area, moduleSize, picture, toPicture.get())
                             : CropZone(*images.binary, area, picture, toPicture.get());
    if (!isDrawn || !CanBeJudged(picture)) return true;
    const OVQuadPoints inPicture = OVTransform::CalOperatePts(vertices, toPicture.get());
    area.SetVertices(inPicture);
    area.moduleSize = moduleSize;
    OVContourImg contours(CloseLowCode(picture, *images.binary, area, moduleSize), INT_MAX, nullptr, 1);
    return LVXContourClassifier(&contours).ReJudgeMicroPdf417Area(area.GetOrientationAngle(360), inPicture) != 0;
}

void HandOverLocatedArea(LVX_CodeAreaDecoder& decoder, const OVRef<LocalizedBarcodeObject>& object,
                         const OVRef<SourceImagePhaseCache>& phaseCache, OVRef<SectionResultUnitBase>* unit) {
    const OVRef<OVRegionImageInfo> info = object->GetRegionImageInfo();
    const OVRef<OVMatrix> regionImage = info ? info->GetImage() : nullptr;
    if (regionImage && !CheckBarcodeZoneDistanceToBorders(object, *decoder.taskSetting, regionImage->GetCols(),
                                                          regionImage->GetRows())) {
        return;
    }
    if (!object->deblurredArea && object->formats.HasAnyFormat(kLinearOrDataBar) && !PassesAsLinear(decoder, object)) {
        return;
    }
    if (object->formats.HasAnyFormat(BFG_MICRO_PDF417) && object->pdf417.locatorScore == 0 &&
        !RejudgeMicroPdf417Area(decoder, *object)) {
        return;
    }

    // From here on the zone is accepted. The next section has to exist, and the unit pointer must
    // not be null, though the unit it points to may be: the cache is then cleared with an empty
    // list.
    ZoneReader& next = *decoder.nextSectionProcessor;
    decoder.sectionOutput->PushBackSectionResult(decoder.sectionType, object);
    if (phaseCache) next.AddPendingRegionToSection(phaseCache->GetSectionDependencyGraph(), object);
    next.ExecuteSection(object, *unit, decoder.sectionOutput, false);
    RegisterAreaImageSources(decoder, *object);
    next.ClearDecodeSectionCache(object, *unit ? (*unit)->GetElementsVec() : std::vector<OVRef<OVRegionObject>>());
}

}  // namespace orvane::lvx
