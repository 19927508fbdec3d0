#pragma once

#include <array>
#include <vector>

#include "platform/base/ovlinesegment.h"
#include "platform/imaging/ov_matrix.h"
#include "platform/imaging/probe_line.h"

namespace orvane::lvx {

// Follows a timing pattern that may be bent, in short steps along an edge of the zone.
class DataMatrixTimingWalk {
public:
    static constexpr int kDistanceCount = 7;

    // Edge numbers of a clockwise zone. The distances from the edge at which modules are looked for grow inward.
    DataMatrixTimingWalk(const OVMatrix* image, const OV_LineSegmentEnhanced& edge, int edgeNumber,
                         const std::array<int, kDistanceCount>& distances);
    bool Run();  // true when the edge alternates
    float GetModuleSize() const { return mModuleSize; }

private:
    bool RefitStep(const OVPoint_<int>& from, OVPoint_<int>& to, bool& isLost);
    bool CheckStep(const OVPoint_<int>& from, const OVPoint_<int>& to);
    bool HasRegularRuns(const std::vector<SegmentInfo>& runs);  // the last one doesn't count
    void TakeSlopeOf(const OV_LineSegment& line);

    const OVMatrix* mImage;
    OV_LineSegmentEnhanced mEdge;  // runs toward greater coordinates
    int mEdgeNumber;
    int mAxis;  // that the edge runs along: 0 x, 1 y
    const std::array<int, kDistanceCount>& mDistances;
    double mSlope = 0;  // of the other axis
    bool mIsFirstStep = true;
    float mModuleSize = 0;
    int mWeight = 0;  // runs behind the module size
};

}  // namespace orvane::lvx
