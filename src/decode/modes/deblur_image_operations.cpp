#include "decode/modes/deblur_image_operations.h"

#include <algorithm>

#include "pipeline/barcode_image_scaling.h"
#include "pipeline/function_log.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/image_limits.h"
#include "platform/imaging/ov_blur.h"
#include "platform/imaging/ov_draw.h"
#include "platform/imaging/ov_histogram.h"
#include "platform/imaging/ov_image_process.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

void LogPreparedImage(const OVMatrix& image, int level, const char* nameFormat) {
    WriteImgLog(OVMatrixWrite(), image, level, nameFormat, "", 0);
}

// DataMatrix codes that are nearly square count as square, the other codes always do.
UprightFrame FrameOfUprightCode(const LVX_CodeArea& area) {
    const OVQuadPoints& v = area.GetVertices();
    const int width = MathUtils::truncate(std::max(v[0].DistanceTo(v[1]), v[2].DistanceTo(v[3])));
    const int height = MathUtils::truncate(std::max(v[1].DistanceTo(v[2]), v[0].DistanceTo(v[3])));
    const int larger = std::max(width, height);
    if (!area.formats.IsFormat(BFG_DATAMATRIX)) return {larger, larger};
    const double ratio = height > 0 ? double(width) / height : 0;
    return ratio > 0.9 && ratio < 1.1 ? UprightFrame{larger, larger} : UprightFrame{width, height};
}

bool IsMatrixCodeToNormalize(const BarcodeFormatContainer& formats) {
    return formats.IsFormat(BFG_DATAMATRIX) || formats.IsFormat(BFG_QR) || formats.IsFormat(BFG_AZTEC) ||
           formats.IsFormat(BFG_MICRO_QR);
}

// A small code with fine bars is enlarged to modules of six pixels; 0 when it stays as it is.
double ChooseEnlargement(const LVX_CodeArea& area, const OVMatrix& image, double scale) {
    constexpr float kFineModule = 5, kWantedModule = 6;
    const BarcodeFormatContainer& formats = area.formats;
    const bool hasBars = formats.IsFormat(BFG_LINEAR) || formats.IsFormat(BFG_DATABAR) ||
                         formats.IsFormat(BFG_LINEAR | BFG_DATABAR) || formats.IsFormat(BFG_POSTAL);
    const bool isUnscaled = scale > 0.9 && scale < 1.1;
    if (!hasBars || !isUnscaled || !(area.moduleSize > 0 && area.moduleSize < kFineModule)) return 0;

    OVRect_<int> bounds;
    GetBoundingRectOfPoints(bounds, area.GetVertices().data(), 4);
    const float modulesAcross = bounds.width / area.moduleSize;
    constexpr double kFactorLimit = 1024;
    const double factor = kWantedModule / area.moduleSize;
    if (!(modulesAcross > 20 && modulesAcross < 200) || !(factor < kFactorLimit)) return 0;
    return image.GetRows() * factor * (image.GetCols() * factor) <= kMaxEnlargedPixels ? factor : 0;
}

OVRef<OVMatrix> Enlarge(LVX_CodeArea& area, const OVRef<OVMatrix>& image, double factor, double& scale,
                        OVMatrix& operateMatrix) {
    const auto enlarged = MakeOVRefOfObject<OVMatrix>();
    const int interpolation = image->IsBinary() ? OVTransform::kNearest : OVTransform::kLinear;
    if (!OVTransform::Scale(*image, *enlarged, image->GetCols() > area.moduleSize ? factor : 1.0,
                            image->GetRows() > area.moduleSize ? factor : 1.0, interpolation)) {
        return image;
    }
    OVTransform::AddScaleTimeToOperateMat(operateMatrix, factor, factor);
    ScaleCodeAreaQuad(area, static_cast<float>(factor));
    scale *= factor;
    return enlarged;
}

}  // namespace

OVRef<OVMatrix> PrepareDeblurGrayImg(LVX_CodeArea& area, const OVRef<OVMatrix>& image, OVMatrix& operateMatrix) {
    const FunctionLog log(5, "PrepareDeblurGrayImg");
    if (!image || image->empty()) return {};
    const bool isDotCode = area.formats.IsFormat(BFG_DOTCODE);
    if (!isDotCode && !IsMatrixCodeToNormalize(area.formats)) {
        area.SetVertices(OVQuadPoints(area.GetVertices()));  // edges may have been moved
        return image;
    }

    const auto prepared = MakeOVRefOfObject<OVMatrix>();
    if (isDotCode) {
        image->CopyTo(*prepared);
    } else {
        OVMatrix toUpright;
        OVQuadPoints corners;
        if (!OV_ImageProcess::BarcodeImgNormalized(*image, area.GetVertices(), FrameOfUprightCode(area), *prepared,
                                                   &toUpright, &corners)) {
            return {};
        }
        OVTransform::AddPrespectiveMatToOperateMat(operateMatrix, toUpright);
        area.SetVertices(corners);
        if (area.formats.IsFormat(BFG_AZTEC)) {
            for (OVPoint_<int>& corner : area.aztec.corners) {
                const OVPoint_<int> located = corner;
                OVTransform::OVPerspectiveTransform(located, corner, &toUpright);
            }
        }
    }
    LogPreparedImage(*prepared, 2, "[%s]CodeAreaPreProImg_Deblur_%d.png");
    return prepared;
}

OVRef<OVMatrix> MorphDeblurImage(const LVX_CodeArea& area, const OVRef<OVMatrix>& image) {
    if (!image || !image->IsBinary()) return {};
    const int kernel = std::max(3, MathUtils::truncate(area.moduleSize) / 2);
    const OVRef<OVMatrix> morphed = OVBlur::Morphology(*image, OVMORPH_DILATE, OVMORPH_RECT, kernel, kernel);
    if (morphed) LogPreparedImage(*morphed, 5, "[%s]Decode_MorphImg_%d.png");
    return morphed;
}

OVRef<OVMatrix> SmoothDeblurImage(LVX_CodeArea& area, const OVRef<OVMatrix>& image) {
    constexpr int kMostModules = 200, kKernel = 3;
    const bool isWorthWhile = area.formats.HasAnyFormat(BFG_LINEAR) ||
                              (area.moduleSize > 0 && area.GetMaxEdgeLength() / area.moduleSize < kMostModules);
    if (!image || !isWorthWhile) return {};
    const OVRef<OVMatrix> smoothed = OVBlur::blur(*image, kKernel, kKernel);
    if (smoothed) LogPreparedImage(*smoothed, 5, "[%s]Decode_SmoothImg_%d.png");
    return smoothed;
}

OVRef<OVMatrix> EqualizeDeblurImage(LVX_CodeArea& area, const OVRef<OVMatrix>& image, double& scale,
                                    OVMatrix& operateMatrix) {
    constexpr int kDarkest = 10, kBrightest = 245;
    if (!image || image->empty()) return {};
    const double factor = ChooseEnlargement(area, *image, scale);
    const OVRef<OVMatrix> source = factor > 0 ? Enlarge(area, image, factor, scale, operateMatrix) : image;
    const auto equalized = MakeOVRefOfObject<OVMatrix>();
    if (!OVHistogram::EqualizeHist(*source, *equalized, kDarkest, kBrightest)) return {};
    LogPreparedImage(*equalized, 5, "[%s]Decode_EqualizedGrayImg_%d.png");
    return equalized;
}

}  // namespace orvane::lvx
