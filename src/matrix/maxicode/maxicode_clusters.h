#pragma once

#include <array>

#include "platform/base/ovpoint.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Six groups of modules around the bull's-eye tell how a MaxiCode symbol is turned. Each has an anchor module.
constexpr int kMaxiCodeClusters = 6;
constexpr std::array<OVPoint_<int>, kMaxiCodeClusters> kClusterAnchors{
    {{11, 10}, {17, 10}, {20, 16}, {17, 22}, {11, 22}, {8, 16}}};  // column, row
constexpr OVPoint_<int> kBullseyeModule{14, 16};

struct MaxiCodeOrientation {
    int angle = -1;  // degrees by which the symbol is turned clockwise; -1 = not found
    bool mirrored = false;
    std::array<OVPoint_<int>, kMaxiCodeClusters> points;  // anchors in the image, (-1, -1) = not found
    std::array<int, kMaxiCodeClusters> ranking{};         // clusters, best first; 0 behind the found ones
};

// Looks around a bull's-eye of that centre, width and height. `mirrorMode` is a mirror mode of the settings.
MaxiCodeOrientation FindMaxiCodeOrientation(const OVMatrix& binary, const OVPoint_<int>& centre, int width, int height,
                                            int mirrorMode);

}  // namespace orvane::lvx
