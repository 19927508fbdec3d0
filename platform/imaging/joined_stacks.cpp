#include <algorithm>
#include <climits>
#include <opencv2/imgproc.hpp>

#include "platform/base/ovquad.h"
#include "platform/imaging/bar_blocks.h"
#include "platform/imaging/ov_matrix_cv.h"

namespace orvane {
namespace {

// The blob alone, one pixel thinner, so that what touches at corners comes apart. The result's pixel (x, y) stands for
// the blob's between (x - 1, y - 1) and (x, y).
OVMatrix ThinnedBlob(const ContourScene& scene, int32_t contour) {
    constexpr int kBlob = 128;
    const TracedBorder& border = scene.borders[contour];
    const OVRect_<int> box(border.left, border.top, border.right - border.left + 1, border.bottom - border.top + 1);
    OVMatrix thinned(scene.binary, box, true);
    cv::Mat pixels = AsMat(thinned);
    const OVPoint_<int>& seed = scene.points[contour][0];
    cv::floodFill(pixels, {seed.x - box.x, seed.y - box.y}, kBlob, nullptr, {}, {}, 8);
    cv::compare(pixels, kBlob, pixels, cv::CMP_EQ);
    cv::erode(pixels, pixels, cv::Mat::ones(2, 2, CV_8U), {-1, -1}, 1, cv::BORDER_CONSTANT, cv::Scalar::all(0));
    return thinned;
}

// The pieces that are bars, in the coordinates of the whole image and as thick as they were.
std::vector<Bar> FindBarsInPieces(const ContourScene& scene, int32_t contour) {
    constexpr double kLeastLength = 10, kLeastSlenderness = 2;
    const OVMatrix thinned = ThinnedBlob(scene, contour);
    const TracedContours contours(thinned, INT_MAX);
    const ContourScene pieces(thinned, contours);
    std::vector<Bar> bars;
    for (int32_t i = 0; i < static_cast<int32_t>(pieces.points.size()); ++i) {
        const TracedBorder& border = pieces.borders[i];
        if (border.IsHole() || std::max(border.right - border.left, border.bottom - border.top) < kLeastLength / 2)
            continue;
        ContourMeasure measure = MeasureContour(pieces, i);
        const double thinnedWidth = measure.MeanWidth();
        measure.box.length += 1;
        measure.box.width += 1;
        measure.length += 1;
        measure.width += 1;
        measure.pixels = (thinnedWidth + 1) * measure.length;
        std::optional<Bar> bar = FindBar(pieces, measure);
        if (!bar || measure.length < std::max(kLeastLength, kLeastSlenderness * measure.MeanWidth())) continue;

        const OVPoint_<double> shift(scene.borders[contour].left - 0.5, scene.borders[contour].top - 0.5);
        bar->measure.contour = bar->block.contourIndex = contour;
        bar->measure.box.centre = {measure.box.centre.x + shift.x, measure.box.centre.y + shift.y};
        bar->block.vertices =
            RoundCorners(CornersAround(bar->measure.box, measure.box.length / 2, measure.box.width / 2));
        bar->block.centre = OV_Quad(bar->block.vertices).GetCentralPoint();
        bars.push_back(*bar);
    }
    return bars;
}

bool AreAlike(const Bar& a, const Bar& b) {
    constexpr int kLargestTurn = 8;
    const double ratio = b.measure.length / a.measure.length;
    return TurnBetween(a.block.angle, b.block.angle) <= kLargestTurn && ratio >= 0.6 && ratio <= 1.6;
}

int LongBoxSide(const TracedBorder& border) {
    return std::max(border.right - border.left, border.bottom - border.top) + 1;
}
int64_t BoxArea(const TracedBorder& border) {
    return int64_t{border.right - border.left + 1} * (border.bottom - border.top + 1);
}

OV_Quad SurroundingsOf(const TracedBorder& border) {
    const int margin = LongBoxSide(border) / 2;
    const int left = border.left - margin, top = border.top - margin;
    const int right = border.right + margin, bottom = border.bottom + margin;
    return {{left, top}, {right, top}, {right, bottom}, {left, bottom}};
}

// A stack that is one blob has a very ragged outline. A part of one is less ragged, but other bars stand around it.
bool MayBeJoinedStack(const ContourScene& scene, const ContourMeasure& blob, const BarPlaces& loneBars,
                      std::vector<const Bar*>& near) {
    constexpr double kLeastLength = 20, kWholeRaggedness = 3, kPartRaggedness = 1.7;
    constexpr std::size_t kLeastBarsAround = 4;
    const TracedBorder& border = scene.borders[blob.contour];
    const double points = static_cast<double>(scene.points[blob.contour].size());
    const double boxSides = border.right - border.left + 1 + border.bottom - border.top + 1;
    if (blob.length < kLeastLength || points < kPartRaggedness * boxSides) return false;
    if (points >= kWholeRaggedness * boxSides) return true;
    const OV_Quad surroundings = SurroundingsOf(border);
    loneBars.FindNear(surroundings, near);
    std::erase_if(near, [&](const Bar* bar) { return !surroundings.IsPointInQuadrilateral(bar->block.centre); });
    return std::any_of(near.begin(), near.end(), [&](const Bar* bar) {
        return std::count_if(near.begin(), near.end(), [&](const Bar* other) { return AreAlike(*bar, *other); }) >=
               static_cast<std::ptrdiff_t>(kLeastBarsAround);
    });
}

}  // namespace

std::vector<Bar> FindBarsOfJoinedStacks(const ContourScene& scene, const std::vector<ContourMeasure>& blobs,
                                        const std::vector<Bar>& loneBars) {
    constexpr int kLeastAlike = 6;
    const BarPlaces places(scene, loneBars);
    std::vector<const Bar*> near;
    std::vector<int32_t> stacks;
    for (const ContourMeasure& blob : blobs) {
        if (MayBeJoinedStack(scene, blob, places, near)) stacks.push_back(blob.contour);
    }
    std::stable_sort(stacks.begin(), stacks.end(),
                     [&](int32_t a, int32_t b) { return BoxArea(scene.borders[a]) > BoxArea(scene.borders[b]); });

    // Photographs are full of ragged blobs.
    int64_t areaLeft = int64_t{scene.binary.GetRows()} * scene.binary.GetCols();
    std::vector<Bar> found;
    for (int32_t contour : stacks) {
        areaLeft -= BoxArea(scene.borders[contour]);
        if (areaLeft < 0) break;
        const std::vector<Bar> pieces = FindBarsInPieces(scene, contour);
        if (pieces.empty()) continue;
        const OV_Quad surroundings = SurroundingsOf(scene.borders[contour]);
        places.FindNear(surroundings, near);
        for (const Bar& piece : pieces) {
            const auto isAlike = [&](const Bar& bar) { return AreAlike(piece, bar); };
            const auto alike = std::count_if(pieces.begin(), pieces.end(), isAlike) +
                               std::count_if(near.begin(), near.end(), [&](const Bar* bar) {
                                   return isAlike(*bar) && surroundings.IsPointInQuadrilateral(bar->block.centre);
                               });
            if (alike >= kLeastAlike) found.push_back(piece);
        }
    }
    return found;
}

}  // namespace orvane
