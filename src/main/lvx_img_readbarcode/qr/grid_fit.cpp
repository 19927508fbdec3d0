/*
 * Fits the outline of a module grid to a binary image. FitGridCorners hands MoveCorners a score
 * that reads the corners by reference, so shifting a corner in place is what changes the next
 * score; each score builds a GridReader with a new transform from modules to pixels. The search
 * climbs from the given corners and can stop at a nearby maximum.
 */
#include "main/lvx_img_readbarcode/qr/grid_fit.h"

#include <algorithm>
#include <cmath>

#include "main/lvx_img_readbarcode/grid_sampler.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

OVRef<OVMatrix> MakeTransform(int dimension, const GridCorners& corners) {
    const float side = float(dimension);
    const GridCorners modules = {{{0, 0}, {side, 0}, {side, side}, {0, side}}};
    return OVTransform::GetPerspectiveTransform(modules, corners);
}

// How many places around the centres of all modules have the centre's colour, those of known modules their own. Gives
// up where these can't be more than `countToBeat`.
int CountEvenPlaces(const OVMatrix& binary, int dimension, const KnownModules& known, const GridCorners& corners,
                    int countToBeat) {
    // 0.35 off the centre leaves 0.15 to the module's edge, so small shifts of the grid already
    // bring places into a neighbour of the other colour.
    constexpr float kAside = 0.35f;  // modules
    constexpr int kPlaces = 4;
    const GridReader modules(binary, dimension, corners);
    int count = 0;
    for (int row = 0; row < dimension; row++) {
        // Four matches for each module left is the most that can come: at dimension 21 that is
        // 1764 before the first row. The partial count returned is not above countToBeat, so the
        // caller sees no gain.
        if (count + kPlaces * dimension * (dimension - row) <= countToBeat) return count;
        for (int column = 0; column < dimension; column++) {
            const double x = column + 0.5, y = row + 0.5;
            const int sign = known[size_t(row) * dimension + column];
            const int colour = sign == 0 ? modules.GetColour(x, y) : sign > 0 ? kInk : kPaper;
            count += colour == modules.GetColour(x - kAside, y - kAside);
            count += colour == modules.GetColour(x + kAside, y - kAside);
            count += colour == modules.GetColour(x + kAside, y + kAside);
            count += colour == modules.GetColour(x - kAside, y + kAside);
        }
    }
    return count;
}

// One corner after the other, in smaller and smaller steps, to where the score of all is highest.
template <class Score>
void MoveCorners(int dimension, GridCorners& corners, const Score& score) {
    constexpr float kSteps[] = {0.5f, 0.25f, 0.12f};  // modules
    constexpr int kMostRounds = 3;
    // Mean side of a module, from one diagonal: 297 pixels at 21 modules give 10, so the steps are
    // 5, 2.5 and 1.2 pixels.
    const float modulePixels =
        std::hypot(corners[2].x - corners[0].x, corners[2].y - corners[0].y) / (float(dimension) * std::sqrt(2.0f));
    int best = score(0);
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
                    const int moved = score(best);
                    if (moved <= best) continue;
                    best = moved;
                    chosen = corner;
                }
                hasMoved = hasMoved || chosen.x != start.x || chosen.y != start.y;
                // The last trial has left the corner displaced; this sets it to the best place, or
                // back to the start.
                corner = chosen;
            }
        }
    }
}

}  // namespace

GridReader::GridReader(const OVMatrix& binary, int dimension, const GridCorners& corners)
    : mBinary(binary), mColumns(binary.GetCols()), mRows(binary.GetRows()) {
    std::copy_n(MakeTransform(dimension, corners)->GetMat(), 9, mTransform);
}

int8_t GetFinderModule(int column, int row) {
    // Rings around the centre at (3, 3): 0 and 1 are dark, 2 light, 3 dark, 4 the light separator.
    // This holds for columns and rows from 0 to 7.
    const int ring = std::max(std::abs(column - 3), std::abs(row - 3));
    return ring == 2 || ring == 4 ? -1 : 1;
}

void FitGridCorners(const OVMatrix& binary, int dimension, const KnownModules& known, GridCorners& corners) {
    // known is indexed without checks, so a wrong size has to end here, with the corners
    // unchanged.
    if (binary.empty() || dimension < 1 || known.size() != size_t(dimension) * dimension) return;
    MoveCorners(dimension, corners,
                [&](int countToBeat) { return CountEvenPlaces(binary, dimension, known, corners, countToBeat); });
}

}  // namespace orvane::lvx
