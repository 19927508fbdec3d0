#pragma once

#include <vector>

#include "main/lvx_img_readbarcode/records/bit_matrix.h"
#include "main/lvx_img_readbarcode/records/result_point.h"

namespace matrixcore {

class FinderPatternRingPoints : public OVObjectBase {
public:
    FinderPatternRingPoints();  // every x -1
    int tag = -1;               // module line of the probe, 1..5; 3 through the centre
    OVPoint_<int> points[6];    // ends of the whole pattern, of its inner runs, of its middle run
};

class AlignPatternRingPoints : public OVObjectBase {
public:
    AlignPatternRingPoints();  // every x -1
    OVPoint_<int> points[4];   // above, below, left, right of the light ring
};

namespace qrcode {

class FinderPattern : public ResultPoint {
public:
    FinderPattern(float x, float y, const float moduleSizes[2], int tag, bool flag);
    FinderPattern(const float xs[3], const float ys[3], const float moduleSizes[2]);
    float getEstimatedModuleSize() const { return estimatedModuleSize; }

    float estimatedModuleSize;
    float moduleSizes[2];    // along rows, along columns
    ResultPoint centers[3];  // outer extent, inner extent, middle run; negative x = no estimate
    std::vector<OVRef<FinderPatternRingPoints>> horizontalRingPoints, verticalRingPoints;
};

class AlignmentPattern : public ResultPoint {
public:
    AlignmentPattern(float x, float y, float estimatedModuleSize);
    AlignmentPattern(const float xs[2], const float ys[2], float estimatedModuleSize);
    float getEstimatedModuleSize() const { return estimatedModuleSize; }
    bool isNearPattern(float moduleSize, float i, float j) const;  // i row, j column
    OVRef<AlignmentPattern> mergeEstimate(const float is[2], const float js[2], float newModuleSize) const;

    float estimatedModuleSize;
    ResultPoint centers[2];
    OVRef<AlignPatternRingPoints> ringPoints;
};

class FinderPatternInfo : public OVObjectBase {
public:
    FinderPatternInfo(const std::vector<OVRef<FinderPattern>>& patterns, bool micro);
    OVRef<FinderPattern> bottomLeft, topLeft, topRight;
};

}  // namespace qrcode
}  // namespace matrixcore
