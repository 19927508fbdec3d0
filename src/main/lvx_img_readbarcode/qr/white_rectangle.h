#pragma once

#include <vector>

#include "main/lvx_img_readbarcode/records/bit_matrix.h"
#include "main/lvx_img_readbarcode/records/result_point.h"
#include "pipeline/shared_value.h"

namespace matrixcore {

// Grows a rectangle in a binary image until all its borders run through white, and finds the extreme
// black points of what it holds.
class WhiteRectangleDetector : public OVObjectBase {
public:
    using Points = std::vector<OVRef<ResultPoint>>;
    using StopFlag = orvane::lvx::SharedValue<bool>;  // may be null

    WhiteRectangleDetector(OVRef<OVMatrix> image, int initSize, int x, int y);
    // Empty when the start square does not leave the first column free or does not lie in the image.
    static OVRef<WhiteRectangleDetector> Create(const OVRef<OVMatrix>& image, int initSize, int x, int y);

    // minSize: white borders of a smaller rectangle still move on.
    bool ExpandBorders(int* left, int* right, int* up, int* down, const StopFlag* stop, int minSize,
                       bool allowPartial) const;
    // Top left, bottom left, top right, bottom right; empty when one is missing.
    Points detect(const StopFlag* stop, int left, int right, int up, int down, bool expandFirst) const;
    // Moves the points of detect, in its order, towards the inside.
    Points centerEdges(const OVRef<ResultPoint>& t, const OVRef<ResultPoint>& z, const OVRef<ResultPoint>& x,
                       const OVRef<ResultPoint>& y, float correction) const;
    OVRef<ResultPoint> getBlackPointOnSegment(float aX, float aY, float bX, float bY) const;

private:
    bool hasBlackInColumn(int column, int top, int bottom) const;
    bool hasBlackInRow(int row, int left, int right) const;

    OVRef<OVMatrix> image;
    int width, height;
    int leftInit, rightInit, upInit, downInit;
    bool valid;
};

}  // namespace matrixcore
