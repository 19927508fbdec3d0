#include "matrix/maxicode/maxicode_cluster_geometry.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "platform/base/ovlinesegment.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

constexpr int kFitted = 4;  // the best clusters, always found

class Hexagon {
public:
    explicit Hexagon(const std::array<OVPoint_<int>, kMaxiCodeClusters>& points) {
        for (int i = 0; i < kMaxiCodeClusters; ++i) {
            const OVPoint_<int>& next = points[(i + 1) % kMaxiCodeClusters];
            mSides[i] = static_cast<float>(points[i].DistanceTo(next));
            mAngles[i] = OV_LineSegmentEnhanced(points[i], next).GetAngle(360);
        }
    }

    bool HasEqualSides() const {
        constexpr int kPairs[][2] = {{0, 3}, {1, 4}, {2, 5}, {1, 2}, {1, 5}, {4, 2},
                                     {4, 5}, {0, 1}, {0, 5}, {3, 2}, {3, 4}};
        return std::all_of(std::begin(kPairs), std::end(kPairs),
                           [this](const int(&pair)[2]) { return AreSidesAlike(pair[0], pair[1], 20); });
    }
    bool AreSidesAlike(int a, int b, int share) const {
        return std::abs(mSides[a] - mSides[b]) < (mSides[a] + mSides[b]) / share;
    }
    bool HasRegularAngles() const {
        constexpr int kSameTurn = 4, kLikeTurn = 7;
        for (int i = 0; i < 3; ++i) {
            if (!IsParallelToOpposite(i) || std::abs(TurnAt(i) - TurnAt(i + 3)) >= kSameTurn) return false;
        }
        for (int a : {0, 3}) {
            for (int b : {1, 4}) {
                if (std::abs(TurnAt(a) - TurnAt(b)) >= kLikeTurn) return false;
            }
        }
        return true;
    }

private:
    int TurnAt(int corner) const {
        return (mAngles[corner] - mAngles[(corner + kMaxiCodeClusters - 1) % kMaxiCodeClusters] + 360) % 360;
    }
    bool IsParallelToOpposite(int side) const {
        const int difference = mAngles[side] - mAngles[side + 3] + 180;
        return std::abs(difference > 180 ? difference - 360 : difference) < 4;
    }

    std::array<float, kMaxiCodeClusters> mSides;
    std::array<int, kMaxiCodeClusters> mAngles;
};

// From the two clusters farthest apart along that axis.
float EstimatePitch(const MaxiCodeOrientation& orientation, int axis) {
    int best = 0;
    float pitch = 0;
    for (int i = 0; i < kFitted; ++i) {
        for (int j = i + 1; j < kFitted; ++j) {
            const int a = orientation.ranking[i], b = orientation.ranking[j];
            const int modules = kClusterAnchors[b][axis] - kClusterAnchors[a][axis];
            if (std::abs(modules) <= best) continue;
            best = std::abs(modules);
            pitch = static_cast<float>(orientation.points[b][axis] - orientation.points[a][axis]) / modules;
        }
    }
    return std::abs(pitch);
}

}  // namespace

bool IsRegularClusterHexagon(const MaxiCodeOrientation& orientation) {
    for (int rank : {4, 5}) {
        if (orientation.points[orientation.ranking[rank]].x < 0) return true;
    }
    const Hexagon hexagon(orientation.points);
    if (hexagon.HasEqualSides()) return true;
    return hexagon.AreSidesAlike(0, 1, 6) && hexagon.HasRegularAngles();
}

OVRef<OVMatrix> GetClusterRectifyingTransform(const MaxiCodeOrientation& orientation, int side) {
    // The symbol with a margin of three modules before it and two behind.
    const float pitchX = side / 35.0f, pitchY = side / 38.0f;
    std::array<OVPoint_<float>, kFitted> from, to;
    for (int rank = 0; rank < kFitted; ++rank) {
        const int cluster = orientation.ranking[rank];
        const OVPoint_<int>& module = kClusterAnchors[cluster];
        from[rank].Set(orientation.points[cluster].x, orientation.points[cluster].y);
        to[rank].Set((module.x + 3) * pitchX, (module.y + 3) * pitchY);
        if (orientation.mirrored) to[rank].x = side - to[rank].x;
    }
    return OVTransform::GetPerspectiveTransform(from, to);
}

OVPoint_<float> EstimateModulePitch(const MaxiCodeOrientation& orientation) {
    return {EstimatePitch(orientation, 0), EstimatePitch(orientation, 1)};
}

}  // namespace orvane::lvx
