#pragma once

#include <vector>

#include "main/lvx_img_readbarcode/qr/pattern_records.h"
#include "platform/base/ovpoint.h"
#include "platform/imaging/ov_matrix.h"

namespace matrixcore::qrcode {

// Looks for an alignment pattern in a window of a binary image.
class AlignmentPatternFinder {
public:
    // The window lies inside the image.
    AlignmentPatternFinder(OVRef<OVMatrix> image, int startX, int startY, int width, int height, float moduleSize)
        : image(image), startX(startX), startY(startY), width(width), height(height), moduleSize(moduleSize) {}

    OVRef<AlignmentPattern> find();  // empty when there is none

private:
    struct Runs {
        int before = 0, middle = 0, after = 0;  // light, dark, light
        int total() const { return before + middle + after; }
    };
    struct ColumnCheck {
        float rows[2];          // centre of the whole run, of its middle
        OVPoint_<int> ends[2];  // pixels beside the run
    };

    OVRef<AlignmentPattern> scanRow(int row);
    bool checkStateRatios(const Runs& runs) const;
    OVRef<AlignmentPattern> confirmCandidate(const Runs& runs, int row, int endColumn);
    bool crossCheckColumn(int startRow, int column, int maxCount, int originalTotal, ColumnCheck& out) const;
    bool crossCheckDiagonals(int column, int row, int maxCount, int originalTotal) const;

    OVRef<OVMatrix> image;
    std::vector<OVRef<AlignmentPattern>> possibleCenters;  // seen once
    int startX, startY, width, height;
    float moduleSize;
};

}  // namespace matrixcore::qrcode
