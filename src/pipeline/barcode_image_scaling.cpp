#include "pipeline/barcode_image_scaling.h"

#include <algorithm>

#include "pipeline/code_area_transform.h"
#include "pipeline/corner_measures.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/image_limits.h"
#include "platform/imaging/ov_transform.h"
#include "settings/mode_values.h"
#include "settings/small_mode_settings.h"

namespace orvane::lvx {
namespace {

constexpr int kLargestFactor = 32;

// Module sizes from which on a code is reduced, or below which it is enlarged, and the size it then gets.
struct ModuleSizeLimits {
    float reduceAbove, reducedSize;
    float enlargeBelow, enlargedSize;
};
constexpr float kNever = 1e9f;

ModuleSizeLimits LimitsFor(uint32_t groups) {
    switch (groups) {
        case BFG_LINEAR:
        case BFG_DATABAR:
        case BFG_LINEAR | BFG_DATABAR:
            // With two pixels a module and edges in the middle of pixels thin bars are one or three pixels wide.
            return {10, 6, 3, 4};
        case BFG_POSTAL:
            return {10, 6, 2, 4};
        case BFG_DATAMATRIX:
        case BFG_QR:
        case BFG_AZTEC:
        case BFG_MICRO_QR:
            return {12, 6, 3.5f, 4};
        case BFG_PDF417:
        case BFG_MICRO_PDF417:
            return {12, 6, 1.98f, 4};
        case BFG_DOTCODE:
            return {kNever, 0, 8, 8};
        default:
            return {kNever, 0, 0, 0};
    }
}

// Threshold and target that the setting leaves open come from the kind of code.
void FillUnset(float& threshold, float& target, uint32_t groups, float moduleSize) {
    const ModuleSizeLimits limits = LimitsFor(groups);
    const auto fill = [](float& value, float standard) {
        if (!(value > 0)) value = standard;
    };
    if (moduleSize > limits.reduceAbove) {
        fill(threshold, limits.reduceAbove);
        fill(target, limits.reducedSize);
    } else if (moduleSize > 0 && moduleSize < limits.enlargeBelow) {
        fill(threshold, limits.enlargeBelow);
        fill(target, limits.enlargedSize);
    }
}

// 0 when the module size is fine as it is.
double ChooseFactor(const BarcodeScaleModeSetting& setting, const LVX_CodeArea& codeArea) {
    const bool isAutomatic = setting.GetMode() == BSM_AUTO;
    float threshold = isAutomatic ? -1.0f : static_cast<float>(setting.GetModuleSizeThreshold());
    float target = isAutomatic ? -1.0f : static_cast<float>(setting.GetTargetModuleSize());
    const bool isStepped = !isAutomatic && (threshold == 0 || target == 0);

    const float moduleSize = codeArea.moduleSize;
    FillUnset(threshold, target, codeArea.formats.groups, moduleSize);
    if (!(threshold > 0 && target > 0)) return 0;
    const bool enlarge = threshold > moduleSize && target >= threshold;
    const bool reduce = moduleSize > threshold && threshold >= target;
    if (!enlarge && !reduce) return 0;
    if (isStepped) return CalcScaleFactor(MathUtils::truncate(target), moduleSize);
    return moduleSize > 0 ? target / moduleSize : 0;
}

bool IsAllowedSize(const OVMatrix& image, double factor, int maxMegapixels) {
    const double pixels = image.GetRows() * factor * (image.GetCols() * factor);
    if (maxMegapixels > 0 && pixels > maxMegapixels * 1e6) return false;
    return factor <= 1 || pixels <= kMaxEnlargedPixels;
}

}  // namespace

double CalcScaleFactor(int target, float measure) {
    if (measure == target) return 1.0;
    if (measure <= 0) return 2.0;
    const bool reduce = measure > target;
    int steps = 2;
    while (steps < kLargestFactor && (reduce ? measure / steps > target : measure * steps < target)) steps += 2;
    return reduce ? 1.0 / steps : steps;
}

void ScaleBarcodeImage(const BarcodeScaleModeSetting& setting, const OVRef<OVMatrix>& source, OVRef<OVMatrix>& scaled,
                       OVMatrix& operateMatrix, int kind, const OVRef<LVX_CodeArea>& codeArea, double& scaleProduct,
                       int maxMegapixels) {
    const int mode = setting.GetMode();
    if (!source || source->empty() || mode == BSM_SKIP) return;
    if (mode == BSM_AUTO && codeArea->formats.HasAnyFormat(BFG_MAXICODE)) return;

    constexpr double kFactorLimit = 1024;
    const double factor = ChooseFactor(setting, *codeArea);
    if (!(factor > 0 && factor < kFactorLimit)) return;
    if ((kind == kReductionsOnly && factor >= 1) || !IsAllowedSize(*source, factor, maxMegapixels)) return;

    int interpolation = source->IsBinary() ? OVTransform::kNearest : OVTransform::kLinear;
    if (mode == BSM_LINEAR_INTERPOLATION) interpolation = OVTransform::kLinear;
    if (mode == BSM_NEAREST_NEIGHBOUR_INTERPOLATION || kind == kReductionsOnly) interpolation = OVTransform::kNearest;
    const float moduleSize = codeArea->moduleSize;
    const auto result = MakeOVRefOfObject<OVMatrix>();
    if (!OVTransform::Scale(*source, *result, source->GetCols() > moduleSize ? factor : 1.0,
                            source->GetRows() > moduleSize ? factor : 1.0, interpolation)) {
        return;
    }
    scaled = result;
    OVTransform::AddScaleTimeToOperateMat(operateMatrix, factor, factor);
    ScaleCodeAreaQuad(*codeArea, static_cast<float>(factor));
    scaleProduct *= factor;
}

void ScaleCodeAreaQuad(LVX_CodeArea& codeArea, float factor) {
    OVQuadPoints vertices = codeArea.GetVertices();
    for (OVPoint_<int>& vertex : vertices) {
        vertex = {MathUtils::truncate(vertex.x * factor), MathUtils::truncate(vertex.y * factor)};
    }
    codeArea.SetVertices(vertices);
    codeArea.moduleSize *= factor;

    const OVRef<OVMatrix> transform = OVTransform::GetIdentityMatrix();
    OVTransform::AddScaleTimeToOperateMat(*transform, factor, factor);
    ScaleFormatRecords(codeArea, *transform, factor, true);
}

int IsBinaryInQuad(const OVMatrix& image, const OV_Quad& quad) {
    const PointBounds<int> box(quad.GetVertices());
    const int rowStep = std::max((box.Height() + 1) / 16, 1);
    const int left = std::max(box.left, 0), right = std::min(box.right, image.GetCols() - 1);
    for (int y = std::max(box.top, 0); y < std::min(box.bottom, image.GetRows() - 1); y += rowStep) {
        const unsigned char* row = image.ptr(y);
        for (int x = left; x < right; ++x) {
            if (row[x] != 0 && row[x] != 255) return 0;
        }
    }
    return 1;
}

}  // namespace orvane::lvx
