/*
 * Places the module grid of a Micro QR symbol on a binary image by scoring candidate grids against
 * what such a symbol shows whatever its content: the finder pattern with its separator, timing
 * patterns along row 0 and column 0, and light modules around it. FitMicroQRGrid tries four sizes
 * in four rotations on the corners of a zone, while GrowMicroQRGrid starts at the finder pattern
 * and widens the grid two modules at a time. Both let FitGridCorners refine the corners and take
 * the returned match from the refined ones.
 */
#include "main/lvx_img_readbarcode/qr/micro_qr_grid.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

constexpr int kFinderModules = 7;
constexpr int kDimensions[] = {11, 13, 15, 17};

int GetTimingColour(int place) { return place % 2 == 0 ? kInk : kPaper; }

// How many modules of a part are as they must be.
class Match {
public:
    explicit Match(const GridReader& modules) : mModules(modules) {}
    void Add(int column, int row, int colour) {
        ++mCount;
        mMatching += mModules.GetColour(column + 0.5, row + 0.5) == colour;
    }
    // Needs at least one Add before it, as 0 / 0 would give NaN.
    float GetShare() const { return float(mMatching) / float(mCount); }

private:
    const GridReader& mModules;
    int mCount = 0, mMatching = 0;
};

// Row by row, with dark modules above 0. Modules that depend on the content keep the value they
// are constructed with.
KnownModules ListKnownModules(int dimension) {
    KnownModules known(size_t(dimension) * dimension);
    for (int row = 0; row < kFinderWithSeparator; row++) {
        for (int column = 0; column < kFinderWithSeparator; column++) {
            known[row * dimension + column] = GetFinderModule(column, row);
        }
    }
    for (int i = kFinderWithSeparator; i < dimension; i++) {
        known[i] = known[i * dimension] = GetTimingColour(i) == kInk ? 1 : -1;
    }
    return known;
}

float MeasureFinder(const GridReader& modules) {
    Match match(modules);
    for (int row = 0; row < kFinderWithSeparator; row++) {
        for (int column = 0; column < kFinderWithSeparator; column++) {
            match.Add(column, row, GetFinderModule(column, row) > 0 ? kInk : kPaper);
        }
    }
    return match.GetShare();
}

// The end may lie beyond the reader's own dimension: BeginsMicroQR reads up to module 10 on a grid
// of 7, so places there are extrapolated.
float MeasureTiming(const GridReader& modules, int end) {
    Match match(modules);
    for (int i = kFinderWithSeparator; i < end; i++) {
        match.Add(i, 0, GetTimingColour(i));
        match.Add(0, i, GetTimingColour(i));
    }
    return match.GetShare();
}

// One ring of modules just outside the grid, without its corners: 44 of them for dimension 11.
// While a grid is still smaller than its symbol, this ring falls on modules of the symbol, which
// lowers the share.
float MeasureQuietZone(const GridReader& modules, int dimension) {
    Match match(modules);
    for (int i = 0; i < dimension; i++) {
        match.Add(i, -1, kPaper);
        match.Add(i, dimension, kPaper);
        match.Add(-1, i, kPaper);
        match.Add(dimension, i, kPaper);
    }
    return match.GetShare();
}

// The worst part counts: most of the modules are those of the finder pattern.
float MeasureMatch(const OVMatrix& binary, int dimension, const GridCorners& corners) {
    const GridReader modules(binary, dimension, corners);
    return std::min({MeasureFinder(modules), MeasureTiming(modules, dimension), MeasureQuietZone(modules, dimension)});
}

// Beside a vertex, the far side of the last pixel.
GridCorners FindInkBorder(const OVQuadPoints& vertices) {
    double centreX = 0, centreY = 0;
    for (const OVPoint_<int>& vertex : vertices) {
        centreX += vertex.x / 4.0;
        centreY += vertex.y / 4.0;
    }
    GridCorners corners;
    for (size_t i = 0; i < corners.size(); i++) {
        const OVPoint_<int>& vertex = vertices[i];
        // Pixel x covers x to x + 1. With vertices at 10 and 30 the centre is 20, so the left
        // border stays 10 and the right one becomes 31.
        corners[i].Set(float(vertex.x) + (vertex.x > centreX ? 1 : 0), float(vertex.y) + (vertex.y > centreY ? 1 : 0));
    }
    return corners;
}

// The finder pattern is too small to show perspective: its corners' rounding would be mistaken for it.
GridCorners MakeParallelogram(const GridCorners& c) {
    const float centreX = (c[0].x + c[1].x + c[2].x + c[3].x) / 4, centreY = (c[0].y + c[1].y + c[2].y + c[3].y) / 4;
    // Half the mean of two opposite sides, so the centre stays and opposite sides become equal.
    // Corners (0, 0), (7, 0), (8, 7), (0, 7) become (-0.25, 0), (7.25, 0), (7.75, 7), (0.25, 7).
    const float alongX = (c[1].x - c[0].x + c[2].x - c[3].x) / 4, alongY = (c[1].y - c[0].y + c[2].y - c[3].y) / 4;
    const float downX = (c[3].x - c[0].x + c[2].x - c[1].x) / 4, downY = (c[3].y - c[0].y + c[2].y - c[1].y) / 4;
    return {{{centreX - alongX - downX, centreY - alongY - downY},
             {centreX + alongX - downX, centreY + alongY - downY},
             {centreX + alongX + downX, centreY + alongY + downY},
             {centreX - alongX + downX, centreY - alongY + downY}}};
}

// The finder pattern, and beside it the timing patterns as far as its place alone tells where they lie.
bool BeginsMicroQR(const OVMatrix& binary, const GridCorners& finder) {
    constexpr int kSeen = 11;
    constexpr float kLeastFinder = 0.75f, kLeastTiming = 0.66f;
    const GridReader modules(binary, kFinderModules, finder);
    // The 7 by 7 finder pattern looks the same in all four turns, so it is mostly the timing
    // patterns that tell the right one.
    return MeasureTiming(modules, kSeen) >= kLeastTiming && MeasureFinder(modules) >= kLeastFinder;
}

MicroQRGrid Grow(const OVMatrix& binary, GridCorners corners) {
    constexpr int kStep = 2;
    MicroQRGrid best;
    for (int size = kFinderModules; size < kDimensions[3]; size += kStep) {
        const GridReader modules(binary, size, corners);
        // Two modules past the present grid, extrapolated from it. Each size thus starts from the
        // corners fitted for the one before, which keeps the error of a step small enough to
        // refine.
        const double end = size + kStep;
        corners = {modules.GetPlace(0, 0), modules.GetPlace(end, 0), modules.GetPlace(end, end),
                   modules.GetPlace(0, end)};
        FitGridCorners(binary, size + kStep, ListKnownModules(size + kStep), corners);
        // 9 modules are just a step from 7 to 11: the corners are refined there, but no Micro QR
        // code has that size, so it is not scored.
        if (size + kStep < kDimensions[0]) continue;
        const float match = MeasureMatch(binary, size + kStep, corners);
        if (match > best.match) best = {size + kStep, corners, match};
    }
    return best;
}

}  // namespace

OVQuadPoints GetCornerPixels(const GridCorners& corners) {
    const float centreX = (corners[0].x + corners[1].x + corners[2].x + corners[3].x) / 4;
    const float centreY = (corners[0].y + corners[1].y + corners[2].y + corners[3].y) / 4;
    const auto inside = [](float border, float centre) {
        // Undoes FindInkBorder: a right border of 31 gives pixel 30 and one of 31.4 gives pixel
        // 31, while a left border of 10 gives pixel 10. Rounding down on both sides would put the
        // first one outside the code.
        return int(border > centre ? std::ceil(border) - 1 : std::floor(border));
    };
    OVQuadPoints pixels;
    for (size_t i = 0; i < pixels.size(); i++) {
        pixels[i] = {inside(corners[i].x, centreX), inside(corners[i].y, centreY)};
    }
    return pixels;
}

MicroQRGrid FitMicroQRGrid(const OVMatrix& binary, const OVQuadPoints& zone) {
    constexpr float kWorthFitting = 0.6f;
    GridCorners corners = FindInkBorder(zone);
    MicroQRGrid best;
    for (int turn = 0; turn < 4; turn++) {
        for (const int dimension : kDimensions) {
            const float match = MeasureMatch(binary, dimension, corners);
            if (match > best.match) best = {dimension, corners, match};
        }
        // The next corner becomes the one taken for the finder pattern's.
        std::rotate(corners.begin(), corners.begin() + 1, corners.end());
    }
    if (best.match < kWorthFitting) return {};
    FitGridCorners(binary, best.dimension, ListKnownModules(best.dimension), best.corners);
    best.match = MeasureMatch(binary, best.dimension, best.corners);
    return best;
}

MicroQRGrid GrowMicroQRGrid(const OVMatrix& binary, const OVQuadPoints& finder) {
    GridCorners corners = MakeParallelogram(FindInkBorder(finder));
    MicroQRGrid best;
    for (int turn = 0; turn < 4; turn++) {
        if (BeginsMicroQR(binary, corners)) {
            const MicroQRGrid grid = Grow(binary, corners);
            if (grid.match > best.match) best = grid;
        }
        std::rotate(corners.begin(), corners.begin() + 1, corners.end());
    }
    return best;
}

}  // namespace orvane::lvx
