#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "main/lvx_img_readbarcode/records/bit_matrix.h"
#include "platform/base/ovpoint.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Outer corners in the image of the module points (0, 0), (n, 0), (n, n), (0, n).
using GridCorners = std::array<OVPoint_<float>, 4>;

// Reads a binary image by places of the grid.
class GridReader {
public:
    GridReader(const OVMatrix& binary, int dimension, const GridCorners& corners);
    OVPoint_<float> GetPlace(double column, double row) const {
        const double w = mTransform[6] * column + mTransform[7] * row + mTransform[8];
        const double scale = 1 / w;
        return {float((mTransform[0] * column + mTransform[1] * row + mTransform[2]) * scale),
                float((mTransform[3] * column + mTransform[4] * row + mTransform[5]) * scale)};
    }
    int GetColour(double column, double row) const {  // -1 outside the image
        const OVPoint_<float> place = GetPlace(column, row);
        const bool isInside = place.x >= 0 && place.y >= 0 && place.x < float(mColumns) && place.y < float(mRows);
        return isInside ? mBinary.ptr(int(place.y))[int(place.x)] : -1;
    }

private:
    const OVMatrix& mBinary;
    const int mColumns, mRows;
    double mTransform[9];
};

// What is known of a square symbol's modules before it is read, row by row: 1 dark, -1 light, 0 unknown.
using KnownModules = std::vector<int8_t>;
constexpr int kFinderWithSeparator = 8;
int8_t GetFinderModule(int column, int row);  // counted from the symbol's corner

// Moves the corners of a square grid to where its modules are most of one colour each. The corners must be right to
// about a module.
void FitGridCorners(const OVMatrix& binary, int dimension, const KnownModules& known, GridCorners& corners);

}  // namespace orvane::lvx
