/*
 * Refines the four corners of a square module grid by hill climbing on a binary image. Each trial
 * moves one corner, builds a GridReader for the shifted grid and counts the places that agree in
 * colour with their module's centre; a higher count keeps the move. The step shrinks from half a
 * module to about an eighth, and the corners are changed in place.
 */
#include "main/lvx_img_readbarcode/grid_fit.h"

#include <algorithm>
#include <cmath>

#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

// How many places around the centres of all modules have the centre's colour.
int CountEvenPlaces(const OVMatrix& binary, int dimension, const GridCorners& corners) {
    // Places at 0.2 and 0.8 of a module still lie inside it, so a perfect fit counts 4 * dimension
    // * dimension.
    constexpr float kAside = 0.3f;  // modules
    const GridReader modules(binary, dimension, corners);
    int count = 0;
    for (int row = 0; row < dimension; row++) {
        for (int column = 0; column < dimension; column++) {
            const double x = column + 0.5, y = row + 0.5;
            const int colour = modules.GetColour(x, y);
            count += colour == modules.GetColour(x - kAside, y - kAside);
            count += colour == modules.GetColour(x + kAside, y - kAside);
            count += colour == modules.GetColour(x + kAside, y + kAside);
            count += colour == modules.GetColour(x - kAside, y + kAside);
        }
    }
    return count;
}

}  // namespace

GridReader::GridReader(const OVMatrix& binary, int dimension, const GridCorners& corners)
    : mBinary(binary), mColumns(binary.GetCols()), mRows(binary.GetRows()) {
    const float side = float(dimension);
    // Must match the order of the corners: round the square from (0, 0), so that index 2 lies
    // opposite index 0.
    const GridCorners modules = {{{0, 0}, {side, 0}, {side, side}, {0, side}}};
    std::copy_n(OVTransform::GetPerspectiveTransform(modules, corners)->GetMat(), 9, mTransform);
}

void FitGridCorners(const OVMatrix& binary, int dimension, GridCorners& corners) {
    constexpr float kSteps[] = {0.5f, 0.25f, 0.12f};  // modules
    constexpr int kMostRounds = 3;
    if (binary.empty() || dimension < 1) return;
    // Diagonal over module count: 21 modules with corners 84 pixels apart each way give 118.8 /
    // 29.7 = 4 pixels, so the first step is 2 pixels.
    const float modulePixels =
        std::hypot(corners[2].x - corners[0].x, corners[2].y - corners[0].y) / (float(dimension) * std::sqrt(2.0f));
    int best = CountEvenPlaces(binary, dimension, corners);
    for (const float step : kSteps) {
        const float pixels = step * modulePixels;
        bool hasMoved = true;
        for (int round = 0; hasMoved && round < kMostRounds; round++) {
            hasMoved = false;
            for (OVPoint_<float>& corner : corners) {
                const OVPoint_<float> start = corner;
                OVPoint_<float> chosen = start;
                for (const auto& [dx, dy] : {OVPoint_<float>(-1, 0), {1, 0}, {0, -1}, {0, 1}}) {
                    corner.Set(start.x + dx * pixels, start.y + dy * pixels);
                    const int count = CountEvenPlaces(binary, dimension, corners);
                    // A tie keeps the earlier place, so corners do not drift where the count stays
                    // level.
                    if (count <= best) continue;
                    best = count;
                    chosen = corner;
                }
                hasMoved = hasMoved || chosen.x != start.x || chosen.y != start.y;
                corner = chosen;
            }
        }
    }
}

}  // namespace orvane::lvx
