#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "platform/base/exported.h"
#include "platform/imaging/contour.h"
#include "platform/imaging/ov_matrix.h"

namespace ORVANE_EXPORTED orvane {

// What following a border tells beside its points.
struct TracedBorder {
    int32_t parent = -1;  // the blob's outline for a hole, the surrounding hole for an outline
    int32_t level = 0;    // 0 outline, 1 hole in it, 2 blob in the hole ...
    int32_t left = 0, top = 0, right = 0, bottom = 0;  // of its points
    int32_t enclosedPixels = 0;                        // of ink and paper, without the points of a hole
    int32_t inkPixels = 0;                             // of the blob itself; 0 for a hole

    bool IsHole() const { return level % 2 != 0; }
};

// All borders of a binary image, by first point from top to bottom and left to right. Blobs of one pixel have none.
class TracedContours {
public:
    TracedContours() = default;
    // Of more than `maxContours`, those with most points stay.
    TracedContours(const OVMatrix& binary, int maxContours);

    const std::vector<ContourPoints>& GetPoints() const { return mPoints; }
    const std::vector<TracedBorder>& GetBorders() const { return mBorders; }

private:
    friend class BorderFollower;
    void KeepLongest(std::size_t count);

    std::vector<ContourPoints> mPoints;  // views into the blocks
    std::vector<TracedBorder> mBorders;
    std::vector<std::unique_ptr<std::byte[]>> mBlocks;
};

}  // namespace orvane
