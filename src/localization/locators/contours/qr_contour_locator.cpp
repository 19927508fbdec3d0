#include "localization/locators/contours/qr_contour_locator.h"

#include "pipeline/function_log.h"

namespace orvane::lvx {
namespace {

QRPatternInfo PatternFromBlock(const CodeConnBlock& block) {
    constexpr float kModulesOfBothSides = 14.0f;
    QRPatternInfo pattern;
    pattern.vertices = block.vertices;
    pattern.centre = block.centre;
    pattern.aspectClass = CalcAspectClass(static_cast<float>(block.shortSide) / static_cast<float>(block.longSide));
    pattern.moduleSize = static_cast<float>(block.longSide + block.shortSide) / kModulesOfBothSides;
    pattern.blockValue = block.blockValue;
    return pattern;
}

}  // namespace

void LVXQRContourLocator::GetAssembledQRCodeArea(std::vector<OVRef<LVX_CodeArea>>& areas,
                                                 OVSpatialIndexOfPolygons& index) const {
    const FunctionLog log(5, "GetAssembledQRCodeArea");
    index.ClearSpatialIndex();
    std::vector<QRPatternInfo> patterns;
    patterns.reserve(contourImage->qrBlocks.size());
    for (const CodeConnBlock& block : contourImage->qrBlocks) {
        if (contourImage->IsNeedExiting()) return;
        QRPatternInfo& pattern = patterns.emplace_back(PatternFromBlock(block));
        AnalyzeQRPatternSides(pattern);
        if (pattern.kind == QRPatternKind::kMicroQr) continue;
        index.InsertCentralPointOfPolygonsToSpatialIndex(pattern.centre, static_cast<int>(patterns.size()) - 1);
    }
    AssembleQRPatterns(patterns, areas, index, true);
}

}  // namespace orvane::lvx
