#pragma once

#include <array>
#include <vector>

#include "platform/base/ovpoint.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Lays the module grid of a symbol over a binary image (255 = ink), in parts of a pixel. It starts in the middle and
// follows the borders between dark and light modules outwards. Module centres are whole numbers, the middle one (0, 0).
class AztecGridFit {
public:
    using Quad = std::array<OVPoint_<float>, 4>;

    AztecGridFit(const OVMatrix& image, const Quad& grid, const Quad& inImage);

    // Radii in modules. False when the borders don't lie on a grid.
    bool Fit(int firstRadius, int lastRadius);

    Quad ToImage(const Quad& grid) const;

private:
    struct Equations;

    bool Improve(int radius, bool isAffine);
    void CollectBorders(int radius, int step, bool isAlongRows, Equations& equations);
    double MeasureBorder(const OVPoint_<float>& from, const OVPoint_<float>& to) const;
    bool IsInside(const OVPoint_<float>& point) const;
    bool IsDark(const OVPoint_<float>& point) const;

    const OVMatrix& mImage;
    OVRef<OVMatrix> mToImage;
    int mBorders = 0, mBordersInPlace = 0;  // of the last round
    std::vector<OVPoint_<float>> mCentres, mMapped;
};

}  // namespace orvane::lvx
