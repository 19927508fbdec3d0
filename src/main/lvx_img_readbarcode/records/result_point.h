/*
 * A point with float coordinates that starts at 0, 0 and can be overridden in how it reads and
 * writes them.
 */
#pragma once

#include <vector>

#include "main/lvx_img_readbarcode/records/bit_matrix.h"

namespace matrixcore {

class ResultPoint : public OVObjectBase {
public:
    ResultPoint() = default;
    ResultPoint(float x, float y, bool keepNegative = false);  // without it a negative coordinate becomes 0
    ResultPoint(int x, int y, bool keepNegative = false);
    virtual float getX() const { return x; }
    virtual float getY() const { return y; }
    // Takes negative values as they are; only the constructors turn them into 0.
    virtual void setX(float value) { x = value; }
    virtual void setY(float value) { y = value; }

    bool equals(const OVRef<ResultPoint>& other) const;
    static float distance(const ResultPoint& a, const ResultPoint& b);
    // A list of any size but three stays as it was; the three entries must not be null.
    static void orderBestPatterns(std::vector<OVRef<ResultPoint>>& threePoints);

protected:
    float x = 0, y = 0;
};

}  // namespace matrixcore
