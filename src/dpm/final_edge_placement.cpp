#include <algorithm>
#include <utility>

#include "dpm/code_area_standardizer.h"
#include "platform/base/mathutils.h"

// The refined edges run through the outer marks; the written ones enclose them.
namespace orvane::lvx {

void CodeAreaStandardizer::PlaceFinalEdge(int index, float contrast) {
    const EdgeRecord& edge = edges[index];
    OV_LineSegmentEnhanced& placed = codeArea->GetEdges()[index];
    const int reach = std::max(2, MathUtils::round(0.5f * dotScale)), step = reach / 15 + 1;
    EdgeRecord probe = edge;
    bool isPlaced = false;
    for (int distance = step; distance < reach; distance += step) {
        probe.line.TranslateBasedOnDirection(LSTD_LEFT, step);
        if (!IsInsideFrame(probe.line)) break;
        const bool wasUniform = isPlaced;
        isPlaced = IsUniformLine(probe, edge, contrast, edge.lowMean, static_cast<float>(ModuleSizeAt(index)));
        if (isPlaced && wasUniform) break;
        if (isPlaced) placed = probe.line;
    }
    if (isPlaced) return;

    placed = edge.line;
    placed.TranslateBasedOnDirection(LSTD_LEFT, reach);
    if (IsInsideFrame(placed)) return;
    constexpr int kStepBack = 3;
    const auto isWellInside = [this](const OVPoint_<int>& p) {
        return p.x >= 2 && p.y >= 2 && p.x < Grey().GetCols() - 1 && p.y < Grey().GetRows() - 1;
    };
    for (int moved = 0; moved < dotScale; moved += kStepBack) {
        placed.TranslateBasedOnDirection(LSTD_RIGHT, kStepBack);
        if (isWellInside(placed.GetStartPoint()) && isWellInside(placed.GetEndPoint())) return;
    }
}

void CodeAreaStandardizer::FinalizeCodeAreaEdges(float contrast) {
    for (int i = 0; i < 4; ++i) PlaceFinalEdge(i, contrast);
    // The corners are kept inside the area's image, which is the frame for the moment.
    const int width = std::exchange(codeArea->imageWidth, Grey().GetCols());
    const int height = std::exchange(codeArea->imageHeight, Grey().GetRows());
    codeArea->InitQuad();
    codeArea->imageWidth = width;
    codeArea->imageHeight = height;
}

}  // namespace orvane::lvx
