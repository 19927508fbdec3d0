/*
 * Fits a line to points and stores it as the segment that spans the image. LineFit supplies the
 * centre and direction, and places along the line are distances from that centre. If the image
 * shows none of the line, the segment covers the points' own extent and the result is false.
 */
#include "platform/base/ovlinesegmentalgorithm.h"

#include <algorithm>
#include <limits>

#include "platform/base/infiniteline.h"
#include "platform/base/linefit.h"

namespace orvane {
namespace {

// From the first point towards the last one.
struct FittedLine {
    OVPoint_<double> centroid;
    OVPoint_<double> direction;  // of length 1

    explicit FittedLine(const std::vector<OVPoint_<int>>& points) {
        LineFit fit;
        for (const OVPoint_<int>& p : points) fit.Add(p);
        centroid = fit.GetCentre();
        direction = fit.GetDirection();
        if (PlaceOf(points.back()) < PlaceOf(points.front())) direction = direction * -1;
    }

    double PlaceOf(const OVPoint_<int>& p) const { return Dot(p.Real() - centroid, direction); }
    OVPoint_<int> PixelAt(double place) const { return Rounded(centroid + direction * place); }
};

}  // namespace

bool OVLineSegmentAlgorithm::FitLine(OV_LineSegment& out, const std::vector<OVPoint_<int>>& points, int width,
                                     int height) {
    if (points.empty()) return false;
    // Equal points define no direction, so they give a segment of length zero.
    if (std::all_of(points.begin(), points.end(), [&](const OVPoint_<int>& p) { return p == points[0]; })) {
        out.SetVertices(points[0], points[0]);
        return false;
    }

    const FittedLine line(points);
    double from = -std::numeric_limits<double>::max(), to = std::numeric_limits<double>::max();
    const bool isVisible = ClipToImage(line.centroid, line.direction, width, height, from, to);
    if (!isVisible) {
        // Restarts the range, since the clipping may have changed it. The outermost points need
        // not be the first and last.
        from = to = line.PlaceOf(points[0]);
        for (const OVPoint_<int>& p : points) {
            from = std::min(from, line.PlaceOf(p));
            to = std::max(to, line.PlaceOf(p));
        }
    }
    out.SetVertices(line.PixelAt(from), line.PixelAt(to));
    return isVisible;
}

}  // namespace orvane
