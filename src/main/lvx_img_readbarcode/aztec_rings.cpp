/*
 * Recognises a bull's-eye by comparing modules with the colour of the square ring they lie on.
 * FitAztecRings finds the middle on the rough grid, makes it (0, 0), lets the grid fit itself to
 * the borders, and scores the rings again. HasInnerRings is a cheaper test that leaves the grid as
 * it is.
 */
#include "main/lvx_img_readbarcode/aztec_rings.h"

#include <algorithm>
#include <cstdlib>

namespace orvane::lvx {
namespace {

using Place = OVPoint_<float>;

// Share of the modules that have the colour of their ring, about a middle that may lie between modules.
float ScoreRings(const AztecGridFit& grid, int first, int last, const Place& middle = {}) {
    int alike = 0, count = 0;
    for (int row = -last; row <= last; ++row) {
        for (int column = -last; column <= last; ++column) {
            // The larger distance names the ring: (3, -1) lies on ring 3, which is light.
            const int ring = std::max(std::abs(column), std::abs(row));
            if (ring < first) continue;
            alike += grid.IsDark(middle.x + float(column), middle.y + float(row)) == (ring % 2 == 0);
            ++count;
        }
    }
    return float(alike) / float(count);
}

// Up to a module away; of equally good places the nearest.
Place FindMiddle(const AztecGridFit& grid) {
    constexpr float kStep = 0.5f, kDistanceCost = 0.01f;
    float best = 0;
    Place middle;
    for (int row = -2; row <= 2; ++row) {
        for (int column = -2; column <= 2; ++column) {
            const Place place(float(column) * kStep, float(row) * kStep);
            // A half step costs 0.01, less than the 1/81 = 0.012 of a single module, so one more
            // match outweighs it.
            const float cost = kDistanceCost * float(std::abs(column) + std::abs(row));
            const float score = ScoreRings(grid, 0, kCompactRadius, place) - cost;
            if (score <= best) continue;
            best = score;
            middle = place;
        }
    }
    return middle;
}

}  // namespace

std::optional<AztecRings> FitAztecRings(AztecGridFit& grid) {
    constexpr int kFirstRadius = 3;
    constexpr float kLeastAlike = 0.8f, kSurelyAlike = 0.9f, kLeastAlikeOuter = 0.85f;
    const Place middle = FindMiddle(grid);
    // From here on the caller's grid is changed, even when no rings are returned.
    grid.MoveOrigin(middle.x, middle.y);
    const bool isOnGrid = grid.Fit(kFirstRadius, kCompactRadius);
    const float alike = ScoreRings(grid, 0, kCompactRadius);
    // Borders between modules of two pixels hardly tell where the grid is.
    if (alike < (isOnGrid ? kLeastAlike : kSurelyAlike)) return {};
    // Rings 5 and 6 have 88 modules; with fewer than 75 of them alike the symbol counts as
    // compact.
    return AztecRings{ScoreRings(grid, kCompactRadius + 1, kFullRadius) < kLeastAlikeOuter, alike};
}

bool HasInnerRings(const AztecGridFit& grid, const Place& middle) {
    constexpr int kRadius = 2;
    int mostErrors = 4;  // of 25
    for (int row = -kRadius; row <= kRadius; ++row) {
        for (int column = -kRadius; column <= kRadius; ++column) {
            const bool isDarkRing = std::max(std::abs(column), std::abs(row)) % 2 == 0;
            const bool isDark = grid.IsDark(middle.x + float(column), middle.y + float(row));
            // The fifth mismatch ends the search.
            if (isDark != isDarkRing && mostErrors-- == 0) return false;
        }
    }
    return true;
}

}  // namespace orvane::lvx
