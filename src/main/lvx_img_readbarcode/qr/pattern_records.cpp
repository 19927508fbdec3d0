/*
 * Builds and combines the records of finder and alignment patterns that a QR search collects. A
 * negative x marks a ring point or centre without an estimate, and module sizes measured along
 * rows and columns are averaged into one.
 */
#include "main/lvx_img_readbarcode/qr/pattern_records.h"

#include <cmath>

namespace matrixcore {

FinderPatternRingPoints::FinderPatternRingPoints() {
    for (OVPoint_<int>& point : points) point.x = -1;
}

AlignPatternRingPoints::AlignPatternRingPoints() {
    for (OVPoint_<int>& point : points) point.x = -1;
}

namespace qrcode {

// Knows one centre only, so the other two are marked as missing. The third argument of a centre
// lets it keep negative coordinates, which the position itself does not.
FinderPattern::FinderPattern(float x, float y, const float moduleSizes[2], int /*tag*/, bool /*flag*/)
    : ResultPoint(x, y),
      estimatedModuleSize((moduleSizes[0] + moduleSizes[1]) * 0.5f),
      moduleSizes{moduleSizes[0], moduleSizes[1]},
      centers{{x, y, true}, {-1.f, -1.f, true}, {-1.f, -1.f, true}} {}

FinderPattern::FinderPattern(const float xs[3], const float ys[3], const float moduleSizes[2])
    : ResultPoint(xs[0], ys[0]),
      estimatedModuleSize((moduleSizes[0] + moduleSizes[1]) * 0.5f),
      moduleSizes{moduleSizes[0], moduleSizes[1]},
      centers{{xs[0], ys[0], true}, {xs[1], ys[1], true}, {xs[2], ys[2], true}} {}

AlignmentPattern::AlignmentPattern(float x, float y, float estimatedModuleSize)
    : ResultPoint(x, y),
      estimatedModuleSize(estimatedModuleSize),
      ringPoints(orvane::MakeOVRefOfObject<AlignPatternRingPoints>()) {}

AlignmentPattern::AlignmentPattern(const float xs[2], const float ys[2], float estimatedModuleSize)
    : ResultPoint(xs[0], ys[0]),
      estimatedModuleSize(estimatedModuleSize),
      centers{{xs[0], ys[0], true}, {xs[1], ys[1], true}},
      ringPoints(orvane::MakeOVRefOfObject<AlignPatternRingPoints>()) {}

bool AlignmentPattern::isNearPattern(float moduleSize, float i, float j) const {
    if (!(std::abs(i - getY()) <= moduleSize && std::abs(j - getX()) <= moduleSize)) return false;
    const float difference = std::abs(moduleSize - estimatedModuleSize);
    // The sizes may differ by one pixel or by this pattern's own size. With an estimate of 6 a
    // size of 10 passes, the difference being 4; with an estimate of 4 it fails, the difference
    // being 6.
    return difference <= 1.0f || difference <= estimatedModuleSize;
}

OVRef<AlignmentPattern> AlignmentPattern::mergeEstimate(const float is[2], const float js[2],
                                                        float newModuleSize) const {
    float xs[2], ys[2];
    for (int k = 0; k < 2; ++k) {
        // Old and new weigh the same, so earlier estimates fade with each merge: 10 merged with 14
        // gives 12, and that with 16 gives 14.
        xs[k] = (centers[k].getX() + js[k]) * 0.5f;
        ys[k] = (centers[k].getY() + is[k]) * 0.5f;
    }
    auto merged = orvane::MakeOVRefOfObject<AlignmentPattern>(xs, ys, (newModuleSize + estimatedModuleSize) * 0.5f);
    // Shared, not copied: a change to the points shows in both patterns.
    merged->ringPoints = ringPoints;
    return merged;
}

FinderPatternInfo::FinderPatternInfo(const std::vector<OVRef<FinderPattern>>& patterns, bool micro) {
    if (micro) {
        if (!patterns.empty()) topLeft = patterns[0];
    } else if (patterns.size() >= 3) {
        bottomLeft = patterns[0];
        topLeft = patterns[1];
        topRight = patterns[2];
    }
}

}  // namespace qrcode
}  // namespace matrixcore
