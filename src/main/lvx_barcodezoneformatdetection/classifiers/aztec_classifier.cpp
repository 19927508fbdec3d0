#include "main/lvx_barcodezoneformatdetection/classifiers/aztec_classifier.h"

#include <algorithm>

#include "pipeline/corner_measures.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

enum BullseyeKind : int { kFullRange = 0, kCompact = 1, kNotMeasured = 2 };  // values of AztecInfo::compact

}  // namespace

// The module size is tried out: rings that are fitted as a whole show where no single line through them has clean
// runs, because the modules are small or the zone is a little off.
void AztecCodeClassifier::ComputeFeatures() {
    constexpr uint8_t kMeasuredByLocator = 100;
    constexpr int kFewestModules = 14, kMostModules = 155;  // of a side, in a zone that may be off
    constexpr float kLeastModulePixels = 1.3f, kStep = 1.08f, kLargestRatio = 1.5f;
    if (mBullseye.compact != kNotMeasured) {
        mConfidence = kMeasuredByLocator;
        return;
    }
    const float width = MeanLength(workArea.GetEdges(), 0), height = MeanLength(workArea.GetEdges(), 1);
    const auto [shorter, longer] = std::minmax(width, height);
    if (longer > kLargestRatio * shorter) return;
    const float least = std::max(kLeastModulePixels, longer / kMostModules);
    for (float modulePixels = shorter / kFewestModules; modulePixels >= least; modulePixels /= kStep) {
        if (FindRings(width / modulePixels, height / modulePixels)) return;
    }
}

// In the middle of the zone, which may lack a part of the symbol on its shorter side.
bool AztecCodeClassifier::FindRings(float columns, float rows) {
    constexpr float kStep = 0.5f;  // modules
    const float reachX = 1 + std::max(0.0f, rows - columns) / 2, reachY = 1 + std::max(0.0f, columns - rows) / 2;
    AztecGridFit::Quad zone;
    for (int i = 0; i < 4; ++i) {
        const OVPoint_<int>& vertex = workArea.GetVertices()[i];
        zone[i].Set(static_cast<float>(vertex.x), static_cast<float>(vertex.y));
    }
    const AztecGridFit modules(*image, AztecGridFit::Rectangle(columns / 2, rows / 2), zone);
    for (float y = -reachY; y <= reachY; y += kStep) {
        for (float x = -reachX; x <= reachX; x += kStep) {
            if (!HasInnerRings(modules, {x, y})) continue;
            AztecGridFit grid = modules;
            grid.MoveOrigin(x, y);
            if (const auto rings = FitAztecRings(grid)) {
                TakeBullseye(grid, *rings);
                return true;
            }
        }
    }
    return false;
}

void AztecCodeClassifier::TakeBullseye(const AztecGridFit& grid, const AztecRings& rings) {
    const float reach = static_cast<float>(rings.isCompact ? kCompactRadius : kFullRadius) + 0.5f;
    const AztecGridFit::Quad corners = grid.ToImage(AztecGridFit::Rectangle(reach, reach));
    float sides = 0;
    for (int i = 0; i < 4; ++i) {
        sides += static_cast<float>(corners[i].DistanceTo(corners[(i + 1) & 3]));
        mBullseye.corners[i] = {MathUtils::round(corners[i].x), MathUtils::round(corners[i].y)};
    }
    const OVPoint_<float> centre = grid.ToImage(0, 0);
    mBullseye.centreX = centre.x;
    mBullseye.centreY = centre.y;
    mBullseye.moduleSize = sides / (8 * reach);
    mConfidence = static_cast<uint8_t>(100 * rings.alike);
    mBullseye.score = mConfidence;
    mBullseye.compact = rings.isCompact ? kCompact : kFullRange;
}

bool AztecCodeClassifier::UpdateCodeArea(LVX_CodeArea& codeArea) {
    if (mBullseye.compact == kNotMeasured) {
        codeArea.formats.RemoveFormats(BFG_AZTEC);
        return false;
    }
    codeArea.formats.AddFormats(BFG_AZTEC);
    codeArea.formats.SetConfidence(BFG_AZTEC, mConfidence);
    // No other code has such rings in its middle.
    codeArea.formats.RemoveFormats(BFG_LINEAR | BFG_PDF417 | BFG_DATAMATRIX | BFG_QR | BFG_MICRO_QR | BFG_DATABAR);
    codeArea.formats.confirmedGroups |= BFG_AZTEC;
    codeArea.aztec = mBullseye;
    codeArea.moduleSize = mBullseye.moduleSize;
    return true;
}

}  // namespace orvane::lvx
