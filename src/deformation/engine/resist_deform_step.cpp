#include "deformation/engine/resist_deform_step.h"

#include <algorithm>
#include <climits>
#include <cmath>

#include "deformation/gridfit/datamatrix_grid.h"
#include "deformation/gridfit/qr_grid.h"
#include "deformation/splitter/dm_module_splitter.h"
#include "deformation/splitter/qr_module_splitter.h"
#include "main/lvx_barcodezoneformatdetection/classifiers/datamatrix_edge_probe.h"
#include "main/lvx_barcodezoneformatdetection/edges/code_area_edge_set.h"
#include "pipeline/barcode_image_scaling.h"
#include "pipeline/code_area_transform.h"
#include "pipeline/function_log.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ov_transform.h"
#include "settings/barcode_format.h"
#include "settings/mode_values.h"
#include "settings/task_setting.h"

namespace orvane::lvx {
namespace {

// The code cut out of the picture, and what was made of it.
struct BentCode {
    OVRef<LVX_CodeArea> codeArea;  // moves from the cut into the upright image
    OVRef<OVMatrix> toCut = OVTransform::GetIdentityMatrix();
    OVRef<OVMatrix> image = MakeOVRefOfObject<OVMatrix>();  // the cut, enlarged
    int scale = 1;
    OVQuadPoints cutVertices;                               // not enlarged
    OVQuadPoints corners{OVPoint_<int>(INT_MIN, INT_MIN)};  // found in the enlarged cut; INT_MIN: none
    OVRef<OVMatrix> upright;
    OVRef<matrixcore::Result> result;

    bool IsQr() const { return codeArea->formats.IsFormat(BFG_QR); }
    float ModuleSize() const { return codeArea->moduleSize * float(scale); }
};

// Enlarges small codes to about ten pixels a module.
int ChooseScale(float moduleSize, const OVMatrix& cut) {
    constexpr float kWantedModule = 10;
    constexpr int kAlwaysAllowed = 2, kLargestSide = 12000;
    if (!(moduleSize > 0 && moduleSize < kWantedModule)) return 1;
    const int scale = MathUtils::truncate(std::ceil(kWantedModule / moduleSize));
    const int side = std::max(cut.GetCols(), cut.GetRows());
    return scale > kAlwaysAllowed && scale > kLargestSide / side ? 1 : scale;
}

// The line engine expects the solid sides of a DataMatrix code at the left and at the bottom. On bent codes they are
// seldom both recognised, so every side that was tells where they meet.
void PutFinderAtLowerLeft(LVX_CodeArea& area) {
    constexpr int kLowerLeft = 3;
    const auto votesFor = [&area](int corner) {
        return CountEdgesOfFinder(corner, [&area](int edge) { return area.edgeStates[edge].status; });
    };
    int best = kLowerLeft;
    for (int corner = 0; corner < kLowerLeft; ++corner) {
        if (votesFor(corner) > votesFor(best)) best = corner;
    }
    if (best == kLowerLeft) return;
    CodeAreaEdgeSet(&area).ReorderVertices(best + 1);
    std::rotate(area.edgeVerified, area.edgeVerified + best + 1, std::end(area.edgeVerified));
    area.SetAngle(area.GetOrientationAngle(360));
}

bool CutOut(const OVMatrix& image, BentCode& code) {
    constexpr float kMarginModules = 5;
    constexpr int kAngleTolerance = 3;
    LVX_CodeArea& area = *code.codeArea;
    const int margin = MathUtils::truncate(kMarginModules * area.moduleSize);
    if (!CropBarcodeRegion(&image, area, code.image.get(), margin, 0, code.toCut.get(), 1, kAngleTolerance) ||
        code.image->empty()) {
        return false;
    }
    area.imageWidth = code.image->GetCols();
    area.imageHeight = code.image->GetRows();
    area.SetVertices(OVTransform::CalOperatePts(area.GetVertices(), code.toCut.get()));
    code.cutVertices = area.GetVertices();
    code.scale = ChooseScale(area.moduleSize, *code.image);
    return code.scale == 1 ||
           OVTransform::Scale(*code.image, *code.image, code.scale, code.scale, OVTransform::kLinear);
}

// Else the module size is none, and the lines would be searched in steps of no length.
bool HasPlausibleModules(const BentCode& code) {
    constexpr float kFewest = 4, kMost = 400;
    const float modules = float(code.codeArea->GetMaxEdgeLength()) / code.codeArea->moduleSize;
    return modules >= kFewest && modules <= kMost;
}

// By the lines between the modules, or by the outer borders. Answers the mode that the engine ended in.
template <class Engine>
int FollowLines(const DeformationResistingModeSetting& modeSetting, OVContourImg* contourImage, BentCode& code) {
    const Engine engine(code.image, code.ModuleSize(), *code.codeArea, code.scale, modeSetting, contourImage);
    engine.GenerateDeskewedImage(*code.codeArea, code.upright, code.scale);
    code.corners = engine.GetOutputCorners();
    return engine.GetMode();
}

// Module by module. Codes that were read hand back their result.
template <class Splitter>
void SplitModules(uint64_t format, const LVX_BarcodeReaderTaskSetting& taskSetting, OVContourImg* contourImage,
                  BentCode& code) {
    ModuleSplitterContext context;
    context.specification = taskSetting.FindFormatSpecification(format);
    context.contourImage = OVRef<OVContourImg>(contourImage);
    const OVRef<LVX_CodeArea> enlarged = code.codeArea->Clone();
    ScaleCodeAreaQuad(*enlarged, float(code.scale));
    enlarged->imageWidth = code.image->GetCols();
    enlarged->imageHeight = code.image->GetRows();
    Splitter splitter(code.image, code.ModuleSize(), context);
    if (!splitter.Split(*enlarged, code.upright, code.scale)) return;
    code.result = splitter.GetResult();
    code.corners = splitter.GetSpareCorners();
    // The modules lie in the upright image; codes that were read before that stay in the cut.
    if (code.upright) code.codeArea = enlarged;
}

void StraightenOut(const DeformationResistingModeSetting& modeSetting, const LVX_BarcodeReaderTaskSetting& taskSetting,
                   OVContourImg* contourImage, BentCode& code) {
    int mode = modeSetting.GetMode();
    if (mode == DRM_AUTO || mode == DRM_BROAD_WARP || mode == DRM_DEWRINKLE) {
        if (HasPlausibleModules(code)) {
            mode = code.IsQr() ? FollowLines<ResistDeformationQRCode>(modeSetting, contourImage, code)
                               : FollowLines<ResistDeformationDataMatrix>(modeSetting, contourImage, code);
        }
        if (code.upright || mode != DRM_BROAD_WARP) return;
    } else if (mode != DRM_LOCAL_REFERENCE) {
        return;
    }
    if (code.IsQr()) {
        SplitModules<QRModuleSplitter>(BF_QR_CODE, taskSetting, contourImage, code);
    } else {
        SplitModules<DMModuleSplitter>(BF_DATAMATRIX, taskSetting, contourImage, code);
    }
}

void AppendTransform(const BentCode& code, OVMatrix& operateMatrix) {
    OVQuadPoints from = code.cutVertices;
    if (code.corners[0].x != INT_MIN) {
        for (size_t i = 0; i < from.size(); ++i) {
            from[i] = {code.corners[i].x / code.scale, code.corners[i].y / code.scale};
        }
    }
    OVTransform::AddPrespectiveMatToOperateMat(operateMatrix, *code.toCut);
    OVTransform::AddPrespectiveMatToOperateMat(
        operateMatrix, *OVTransform::GetPerspectiveTransform(from, code.codeArea->GetVertices()));
}

}  // namespace

void CalcResistDeformImgInfo(const OVRef<OVMatrix>& image, OVRef<OVMatrix>& outImage, OVRef<LVX_CodeArea>& codeArea,
                             OVMatrix& operateMatrix, LVX_BarcodeReaderTaskSetting* taskSetting,
                             const DeformationResistingModeSetting* modeSetting, OVRef<matrixcore::Result>& outResult,
                             OVContourImg* contourImage) {
    const FunctionLog log(5, "CalcResistDeformImgInfo");
    const int mode = modeSetting->GetMode();
    if (mode == DRM_SKIP || mode == DRM_GENERAL) return;
    if (!codeArea->formats.IsFormat(BFG_DATAMATRIX) && !codeArea->formats.IsFormat(BFG_QR)) return;

    BentCode code;
    code.codeArea = codeArea->Clone();
    if (mode == DRM_BROAD_WARP) std::ranges::fill(code.codeArea->edgeVerified, false);  // every side may be curved
    if (!code.IsQr()) PutFinderAtLowerLeft(*code.codeArea);
    if (!CutOut(*image, code)) return;
    StraightenOut(*modeSetting, *taskSetting, contourImage, code);
    if (!code.upright && !code.result) return;
    AppendTransform(code, operateMatrix);
    code.codeArea->deformationResisted = true;
    codeArea = code.codeArea;
    outImage = code.upright;
    if (code.result) outResult = code.result;
}

}  // namespace orvane::lvx
