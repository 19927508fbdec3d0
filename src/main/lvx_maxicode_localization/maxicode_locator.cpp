#include "main/lvx_maxicode_localization/maxicode_locator.h"

#include <algorithm>
#include <cassert>
#include <chrono>

#include "main/lvx_maxicode_localization/bullseye_runs.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovlog.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

constexpr int kFunctionLevel = 5, kDetailLevel = 6;
constexpr float kModulesPerRadius = 5.5f;

std::vector<OV_Quad> ExpandFoundZones(const LVXMaxiCodeLocator::Areas& found) {
    constexpr int kMargin = 3;
    std::vector<OV_Quad> quads;
    for (const OVRef<LVX_CodeArea>& area : found) {
        if (!area || area->decodedFormat == BF_PATCHCODE) continue;
        quads.emplace_back(area->GetVertices()).ExpandQuad(kMargin);
    }
    return quads;
}

int MeasureExtent(const OVMatrix& binary, const CodeConnBlock& block, const OVPoint_<int>& direction) {
    // Rings of a large bull's-eye are told from specks by their width.
    constexpr float kLargeRing = 5, kLeastShare = 0.3f;
    const float ring = block.radius / 6, specks = ring < kLargeRing ? 0 : kLeastShare * ring;
    // Where blur joins a module to the outer ring, the walk goes on through it.
    const int most = MathUtils::round(1.1f * block.radius);
    return std::min(most, WalkFromBullseye(binary, block.centre, direction, specks).length) +
           std::min(most, WalkFromBullseye(binary, block.centre, {-direction.x, -direction.y}, specks).length);
}

}  // namespace

LVXMaxiCodeLocator::LVXMaxiCodeLocator(OVContourImg* contourImage)
    : LVXBarcodeZoneLocatorBase(contourImage, nullptr), mBinary(*contourImage->GetBinaryImage()) {}

const LVXMaxiCodeLocator::Areas& LVXMaxiCodeLocator::Locate(const Areas& found) {
    const auto begin = std::chrono::steady_clock::now();
    OVLog::m_instance.WriteFuncStartLog(kFunctionLevel, "LVXMaxiCodeLocator");
    const std::vector<CodeConnBlock>& blocks = contourImage->maxiCodeBlocks;
    OVLog::m_instance.WriteTextLog(kDetailLevel, "mxcontour.size = %d", static_cast<int>(blocks.size()));

    const std::vector<OV_Quad> known = ExpandFoundZones(found);
    for (const CodeConnBlock& block : blocks) {
        const bool isKnown = std::any_of(known.begin(), known.end(), [&block](const OV_Quad& quad) {
            return quad.CalcPointPositionRelation(block.centre) != QPR_OUTSIDE;
        });
        if (isKnown) continue;
        if (const OVRef<LVX_CodeArea> area = MakeArea(block)) mAreas.push_back(area);
    }

    OVLog::m_instance.WriteTextLog(kDetailLevel, "mxresult.size = %d", static_cast<int>(mAreas.size()));
    const auto elapsed = std::chrono::steady_clock::now() - begin;
    OVLog::m_instance.WriteFuncEndLog(kFunctionLevel, "LVXMaxiCodeLocator",
                                      std::chrono::duration_cast<std::chrono::milliseconds>(elapsed).count());
    return mAreas;
}

OVRef<LVX_CodeArea> LVXMaxiCodeLocator::MakeArea(const CodeConnBlock& block) const {
    constexpr int kCertainGrade = 5, kLeastScore = 60;
    const auto area = MakeOVRefOfObject<LVX_CodeArea>(mBinary.GetCols(), mBinary.GetRows());
    MaxiCodeInfo& bullseye = area->maxiCode;
    bullseye.centre = block.centre;
    int confidence = 100;
    if (block.grade >= kCertainGrade) {
        bullseye.ringScale = block.radius;
        bullseye.extentX = MeasureExtent(mBinary, block, {1, 0});
        bullseye.extentY = MeasureExtent(mBinary, block, {0, 1});
        area->SetVertices(block.vertices);
    } else {
        confidence = ScoreBullseyeCandidate(mBinary, block.centre, bullseye.ringScale);
        if (confidence <= kLeastScore) return {};
        const float radius = bullseye.ringScale;
        const int left = MathUtils::truncate(block.centre.x - radius),
                  right = MathUtils::truncate(block.centre.x + radius);
        const int top = MathUtils::truncate(block.centre.y - radius),
                  bottom = MathUtils::truncate(block.centre.y + radius);
        area->SetVertices({{{left, top}, {right, top}, {right, bottom}, {left, bottom}}});
    }
    area->moduleSize = bullseye.ringScale / kModulesPerRadius;
    area->formats = BarcodeFormatContainer(BFG_MAXICODE);
    area->formats.SetConfidence(BFG_MAXICODE, static_cast<uint8_t>(std::clamp(confidence, 0, 100)));
    return area;
}

void LocateMaxiCodes(LVXMaxiCodeLocator::Areas& out, OVContourImg* contourImage,
                     const LVXMaxiCodeLocator::Areas& found) {
    assert(contourImage != nullptr);
    if (!contourImage || !contourImage->GetBinaryImage()) return;
    out = LVXMaxiCodeLocator(contourImage).Locate(found);
}

}  // namespace orvane::lvx
