#pragma once

#include <array>

#include "platform/base/ovpoint.h"
#include "platform/base/transform.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane {
class LeastSquares;
}

namespace orvane::lvx {

// Lays the module grid of a symbol over a binary image (255 = ink), in parts of a pixel. It starts in the middle and
// follows the borders between dark and light modules outwards. Module centres are whole numbers, the middle one (0, 0).
class AztecGridFit {
public:
    using Quad = std::array<OVPoint_<float>, 4>;

    // About (0, 0), in the order of a zone's vertices.
    static Quad Rectangle(float halfWidth, float halfHeight) {
        return {
            {{-halfWidth, -halfHeight}, {halfWidth, -halfHeight}, {halfWidth, halfHeight}, {-halfWidth, halfHeight}}};
    }

    AztecGridFit(const OVMatrix& image, const Quad& grid, const Quad& inImage);

    // Radii in modules. False when the borders don't lie on a grid.
    bool Fit(int firstRadius, int lastRadius);
    // The grid stays where it is in the image, its numbers change: (column, row) becomes (0, 0).
    void MoveOrigin(double column, double row);

    OVPoint_<float> ToImage(double column, double row) const;
    Quad ToImage(const Quad& grid) const;
    bool IsDark(double column, double row) const;  // light outside the image

private:
    bool Improve(int radius, bool isAffine);
    void CollectBorders(int radius, int step, bool isAlongRows, LeastSquares& equations);
    double MeasureBorder(const OVPoint_<float>& from, const OVPoint_<float>& to) const;
    bool IsInside(const OVPoint_<float>& point) const;
    bool IsMostlyDark(const OVPoint_<float>& point) const;

    const OVMatrix* mImage;
    Transform mToImage;
    int mBorders = 0, mBordersInPlace = 0;  // of the last round
};

}  // namespace orvane::lvx
