/*
 * Finds the corners of the square round an Aztec symbol's bull's-eye, either from a localized
 * outline or by walking outwards from its centre. FitFromOutline takes the outline for a square of
 * several sizes in turn, lets a grid fit refine each guess, and walks from the centre only when
 * none of them fits. Both ways set compact and nbCenterLayers, which hold good only after a true
 * result. Corners run top right, bottom right, bottom left, top left, and the ring and side code
 * relies on that order. RetryWithRefinedCorners then shifts finished corners by counting pixels
 * along each side.
 */
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "main/lvx_img_readbarcode/aztec_rings.h"
#include "matrix/aztec/aztec_sampler.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovquad.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

using Place = OVPoint_<float>;
using Pixel = OVPoint_<int>;

// The way outwards to each corner.
constexpr Pixel kOutwards[4] = {{1, -1}, {1, 1}, {-1, 1}, {-1, -1}};

Pixel Truncated(const Place& point) { return {MathUtils::truncate(point.x), MathUtils::truncate(point.y)}; }
Pixel Rounded(const Place& point) { return {MathUtils::round(point.x), MathUtils::round(point.y)}; }
Place ToPlace(const Pixel& pixel) { return {float(pixel.x), float(pixel.y)}; }
float Distance(const Place& a, const Place& b) { return static_cast<float>(a.DistanceTo(b)); }

}  // namespace

bool AztecSampler::WalkFromCentre(const OVQuadPoints& located, Corners& corners) {
    Place centre;
    for (const Pixel& corner : located) centre.Set(centre.x + float(corner.x) / 4, centre.y + float(corner.y) / 4);
    const bool isInside =
        centre.x >= 0 && centre.y >= 0 && centre.x < float(imageWidth) && centre.y < float(imageHeight);
    return isInside && FindBullsEyeCorners(centre, corners);
}

// The corners are those of the square through the centres of the modules round the bull's-eye.
bool AztecSampler::FitFromOutline(OVQuadPoints located, Corners& corners) {
    if (!OV_Quad(located).IsClockwise()) std::swap(located[1], located[3]);
    Corners guess;
    // Turns a quad that starts at the top left into the corner order used here, which starts at
    // the top right.
    for (int i = 0; i < 4; ++i) guess[i] = ToPlace(located[(i + 1) % 4]);
    // Localization tells the outline of a bull's-eye of either size, with or without the modules round it.
    for (float radius : {4.5f, 6.5f, 3.5f, 5.5f}) {
        if (FitBullseye(guess, radius, corners)) return true;
    }
    // The walk must come first: it sets nbCenterLayers to 5 or 7, and its corners lie that many
    // modules from the centre, so the number is the radius of the new guess.
    return WalkFromCentre(located, guess) && FitBullseye(guess, float(nbCenterLayers), corners);
}

// In parts of a pixel, which small modules need. The radius is that of the guess, in modules.
bool AztecSampler::FitBullseye(const Corners& guess, float radius, Corners& corners) {
    AztecGridFit grid(*image_, SquareOfRadius(radius), guess);
    const std::optional<AztecRings> rings = FitAztecRings(grid);
    if (!rings) return false;
    // Both members are overwritten even if the fit below fails, so after a false result they may
    // belong to a rejected guess.
    compact = rings->isCompact;
    nbCenterLayers = (compact ? kCompactRadius : kFullRadius) + 1;
    if (!grid.Fit(nbCenterLayers, nbCenterLayers)) return false;
    corners = grid.ToImage(SquareOfRadius(float(nbCenterLayers)));
    return true;
}

// From the middle outwards, ring by ring. The corners are those of the square through the modules beside the last one.
bool AztecSampler::FindBullsEyeCorners(const Place& centre, Corners& corners) {
    constexpr int kMostRings = 8;
    constexpr float kSizeTolerance = 0.25f;
    Corners inner = {centre, centre, centre, centre};
    int colour = kInk;
    // The member itself is the counter: it keeps the number of the ring that ended the walk, or 9
    // if none did, which is refused below.
    for (nbCenterLayers = 1; nbCenterLayers <= kMostRings; ++nbCenterLayers) {
        Corners outer;
        for (int i = 0; i < 4; ++i) outer[i] = GetFirstDifferent(inner[i], colour, kOutwards[i].x, kOutwards[i].y);
        // In the first round the inner corners are all one point, so there is no side to compare
        // with.
        if (nbCenterLayers > 2) {
            const float growth = Distance(outer[3], outer[0]) / Distance(inner[3], inner[0]);
            // Ring n is 2n - 1 modules wide and the one before it 2n - 3. The third should thus
            // grow by 5/3, and 5/3 * 3/5 is 1; the fourth gives 7/5 * 4/6 = 0.93, still within the
            // tolerance.
            const float share = growth * float(nbCenterLayers) / float(nbCenterLayers + 2);
            // The negated comparison also ends the walk on a NaN, which sides of length 0 give.
            if (!(std::abs(share - 1) <= kSizeTolerance) || !IsWhiteOrBlackRectangle(outer)) break;
        }
        inner = outer;
        colour = kInk - colour;
    }
    if (nbCenterLayers != 5 && nbCenterLayers != 7) return false;
    compact = nbCenterLayers == 5;

    // The last accepted ring is 2n - 3 modules wide, and its corners have to move out by 1.5
    // modules. With n = 5 it is 7 wide, so they go from 3.5 to 5 modules off the centre.
    const float ratio = 1.5f / float(2 * nbCenterLayers - 3);
    for (int i : {0, 1}) {
        const int opposite = i + 2;
        const Pixel diagonal = Truncated({inner[i].x - inner[3].x, inner[i].y - inner[opposite].y});
        const Place step(ratio * float(diagonal.x), ratio * float(diagonal.y));
        corners[i] = ToPlace(Rounded({inner[i].x + step.x, inner[i].y + step.y}));
        corners[opposite] = ToPlace(Rounded({inner[opposite].x - step.x, inner[opposite].y - step.y}));
    }
    return std::all_of(corners.begin(), corners.end(), [this](const Place& p) { return IsValid(int(p.x), int(p.y)); });
}

// The outermost pixel of the colour towards a corner.
Place AztecSampler::GetFirstDifferent(const Place& from, int colour, int dx, int dy) const {
    const auto continues = [&](int x, int y) { return IsValid(x, y) && image_->ptr(y)[x] == colour; };
    // Each of the three walks goes one pixel too far and is taken back. In a tilted symbol the
    // diagonal may leave the ring through a side; the walks along x and then y lead on towards the
    // corner.
    Pixel at = Truncated({from.x + float(dx), from.y + float(dy)});
    while (continues(at.x, at.y)) at.Set(at.x + dx, at.y + dy);
    at.Set(at.x - dx, at.y - dy);
    while (continues(at.x, at.y)) at.x += dx;
    at.x -= dx;
    while (continues(at.x, at.y)) at.y += dy;
    return ToPlace({at.x, at.y - dy});
}

// Whether the sides, moved inwards a little, lie in one colour.
bool AztecSampler::IsWhiteOrBlackRectangle(Corners corners) const {
    constexpr float kSmallModule = 4, kMostTries = 3;
    const int tries =
        codeAreaModuleSize <= kSmallModule ? 1 : MathUtils::truncate(std::min(kMostTries, codeAreaModuleSize * 0.5f));
    // The shifts add up, as the corners are changed in place: the tries look 1, 3 and 6 pixels
    // further in. Modules of 5 pixels get two tries, those of 6 or more get three.
    for (int inwards = 1; inwards <= tries; ++inwards) {
        for (int i = 0; i < 4; ++i) {
            // GetColor reads its first pixel without a check, so the corners have to stay inside
            // the image.
            corners[i].Set(std::clamp(corners[i].x - float(kOutwards[i].x * inwards), 0.0f, float(imageWidth - 1)),
                           std::clamp(corners[i].y - float(kOutwards[i].y * inwards), 0.0f, float(imageHeight - 1)));
        }
        const int colour = GetColor(corners[3], corners[0]);
        if (colour != kPaper && GetColor(corners[0], corners[1]) == colour &&
            GetColor(corners[1], corners[2]) == colour && GetColor(corners[2], corners[3]) == colour) {
            return true;
        }
    }
    return false;
}

// 1 for a dark line, -1 for a light one, 0 for a mixed one.
int AztecSampler::GetColor(const Place& from, const Place& to) const {
    constexpr float kStray = 0.1f;
    const float length = Distance(from, to);
    if (!(length > 0)) return 0;
    const Pixel first = Truncated(from);
    const int reference = image_->ptr(first.y)[first.x];
    int different = 0;
    // The last sample may lie just past the end: a length of 10.4 takes 11 samples, the last at a
    // share of 1.06. Hence the clamping below.
    for (int i = 1; float(i - 1) < length; ++i) {
        const float share = float(i) / length;
        const int x = MathUtils::round(from.x + share * (to.x - from.x));
        const int y = MathUtils::round(from.y + share * (to.y - from.y));
        different += image_->ptr(std::clamp(y, 0, imageHeight - 1))[std::clamp(x, 0, imageWidth - 1)] != reference;
    }
    // On a line of 20 pixels, 1 that differs leaves the first pixel's colour, 19 mean that the
    // first pixel was the stray one, and 10 make the line mixed.
    const float ratio = float(different) / length;
    if (ratio > kStray && ratio < 1 - kStray) return 0;
    return (reference == kInk) == (ratio <= kStray) ? 1 : -1;
}

bool AztecSampler::RetryWithRefinedCorners(Corners& corners) {
    const Corners refined = RefineBullsEyeSides(corners);
    if (!ExtractParameters(refined)) return false;
    // Replaced only on success, so after a false result the caller still has its old corners.
    corners = refined;
    return true;
}

// Moves each side to where its modules border best on the ring inside of it.
AztecSampler::Corners AztecSampler::RefineBullsEyeSides(const Corners& corners) const {
    const int reach = MathUtils::truncate(std::max(2.0f, moduleSize * 0.5f + 0.5f));
    const int size[2] = {imageWidth, imageHeight};
    Corners refined;
    for (int side = 0; side < 4; ++side) {
        // Sides 0 to 3 are right, bottom, left and top: even ones move along x, odd ones along y,
        // the first two towards larger coordinates.
        const int axis = side % 2, outwards = side < 2 ? 1 : -1, last = size[axis] - 1;
        const Pixel first = Rounded(corners[side]), second = Rounded(corners[(side + 1) % 4]);
        Pixel p = first, q = second;
        for (Pixel* end : {&p, &q}) (*end)[axis] = std::clamp((*end)[axis] - outwards * reach, 0, last);

        int best = 0, bestScore = -1;
        for (int i = 0; i <= 2 * reach; ++i) {
            if (std::min(p[axis], q[axis]) < 0 || std::max(p[axis], q[axis]) > last) break;
            const int score = CountEdgeTransitions(p, q, side);
            // A tie keeps the position further in.
            if (score > bestScore) {
                bestScore = score;
                best = i;
            }
            p[axis] += outwards;
            q[axis] += outwards;
        }
        // The best line lies best - reach pixels from the old side, and half a module more leads
        // from the border to the module centres. With modules of 9 pixels reach is 5, so best = 1
        // gives 1 + 4 - 5 = 0 and the side stays.
        const int offset = (best + MathUtils::truncate(0.5f * moduleSize) - reach) * outwards;
        // A side sets one coordinate of its two corners; the neighbouring sides supply the other.
        refined[side][axis] = float(std::clamp(first[axis] + offset, 0, last));
        refined[(side + 1) % 4][axis] = float(std::clamp(second[axis] + offset, 0, last));
    }
    return refined;
}

// How often the line is light while it is dark one pixel further in.
int AztecSampler::CountEdgeTransitions(const Pixel& from, const Pixel& to, int side) const {
    const int axis = side % 2, outwards = side < 2 ? 1 : -1;
    // With both ends level on this axis there are no steps, so the division by steps is never
    // reached.
    const int steps = std::abs(to[1 - axis] - from[1 - axis]);
    int count = 0;
    for (int i = 0; i < steps; ++i) {
        const float share = float(i) / float(steps);
        Pixel at =
            Rounded({float(from.x) + share * float(to.x - from.x), float(from.y) + share * float(to.y - from.y)});
        at.Set(std::clamp(at.x, 0, imageWidth - 1), std::clamp(at.y, 0, imageHeight - 1));
        Pixel inside = at;
        // At the image's edge this may be the same pixel as the one outside, which then counts
        // nothing.
        inside[axis] = std::clamp(at[axis] - outwards, 0, (axis == 0 ? imageWidth : imageHeight) - 1);
        count += image_->ptr(at.y)[at.x] == kPaper && image_->ptr(inside.y)[inside.x] == kInk;
    }
    return count;
}

}  // namespace orvane::lvx
