#pragma once

#include <array>
#include <optional>

#include "platform/base/exported.h"
#include "platform/imaging/code_conn_block.h"
#include "platform/imaging/contour_scene.h"

namespace ORVANE_EXPORTED orvane {

// A square of a finder pattern as a camera sees it: with the corners of its least rectangle, or, where it leans too
// much for one, with those between its own four sides.
class FinderSquare {
public:
    // Nothing when the contour doesn't fill its corners as a square does.
    static std::optional<FinderSquare> See(const ContourScene& scene, int32_t contour);

    double AspectRatio() const;  // shorter by longer sides
    const RealPoint& GetCentre() const { return mCentre; }
    // From the centre towards the middle of a side, as far as half the side of a square with this
    // one's proportions.
    RealPoint HalfAxis(int side, double sideOfSquare) const;
    // The square of this side around the same centre, in pixels that belong to it.
    CodeConnBlock MakeBlock(int32_t contour, double side) const;

private:
    FinderSquare(const std::array<RealPoint, 4>& corners, const RealPoint& centre);
    bool IsFilledBy(double pixels) const;
    double LengthOf(int side) const;  // mean of two opposite ones

    std::array<RealPoint, 4> mCorners;  // clockwise as displayed
    RealPoint mCentre;
    double mMeanSide;  // of the square with the same area
};

}  // namespace orvane
