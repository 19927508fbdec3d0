/*
 * Packs a decoded DotCode symbol into a result, with its corners reordered to start at the
 * symbol's own first one, the angle taken from them and a combined confidence.
 */
#include "matrix/dotcode/dotcode_result.h"

#include <cmath>
#include <numbers>
#include <vector>

#include "main/lvx_img_readbarcode/matrix_result.h"
#include "platform/base/mathutils.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {

OVRef<matrixcore::Result> MakeDotCodeResult(const matrixcore::DecoderResult& decoded, const DotCodePlace& place,
                                            int rotation, const OVRef<matrixcore::BitMatrix>& modules) {
    constexpr int kFirstCorners[4] = {0, 2, 3, 1};
    constexpr int kLevelScore = 70;  // the symbols have no levels
    std::vector<OVRef<matrixcore::ResultPoint>> corners;
    for (int i = 0; i < 4; ++i) {
        // The order stays clockwise and only the start changes: rotation 1 gives corners 2, 3, 0,
        // 1.
        const OVPoint_<int>& corner = place.corners[(kFirstCorners[rotation & 3] + i) % 4];
        corners.push_back(MakeOVRefOfObject<matrixcore::ResultPoint>(corner.x, corner.y));
    }
    const double dx = corners[2]->getX() - corners[3]->getX(), dy = corners[2]->getY() - corners[3]->getY();
    // Direction from the fourth corner to the third. Adding 360 before the remainder keeps it from
    // being negative: -90 becomes 270.
    const int angle = MathUtils::truncate(std::atan2(dy, dx) / std::numbers::pi * 180 + 360) % 360;

    const auto result =
        matrixcore::MakeMatrixResult(decoded, corners, BF_DOTCODE, place.moduleSize, place.width, place.height, angle);
    const int codewordScore = matrixcore::ScoreDecodedCodewords(decoded, place.samplingConfidence);
    result->setConfidence(matrixcore::CombineLevelAndCodewordScore(kLevelScore, codewordScore));
    result->setModuleMatrix(modules);
    return result;
}

}  // namespace orvane::lvx
