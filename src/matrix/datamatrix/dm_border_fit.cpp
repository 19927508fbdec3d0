/*
 * Refines the perspective transform from a symbol's module grid to the image by measuring where
 * its four borders really run. From the current transform BorderFit predicts the border modules,
 * searches outwards from each for the turn from ink to paper, and fits a line to the turns of each
 * side. The four lines form a quad whose corners give the next transform. FitGridToBorders repeats
 * this, each round starting from the result of the one before, and finally scores how well the
 * expected border pattern shows in the image.
 */
#include "matrix/datamatrix/dm_border_fit.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "platform/base/median.h"
#include "platform/base/ovlinesegmentalgorithm.h"
#include "platform/base/ovquad.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

// Clockwise from the top. The values index the edges of the quad in Improve.
enum Edge { kTop, kRight, kBottom, kLeft };
using Place = OVPoint_<float>;

// Lines and the points they are fitted to count in parts of a pixel: modules of a few pixels need that precision.
constexpr int kParts = 64;

// Grid coordinates count modules from the upper left corner of the symbol, so module centres lie
// at halves and the far corner is at (columns, rows).
class BorderFit {
public:
    // The sign makes more ink the larger value for either polarity. Dark ink of 40 on paper of 200
    // becomes -40 against -200, a contrast of 160.
    BorderFit(const OVMatrix& image, bool isInkBright, int columns, int rows)
        : mImage(image), mInkSign(isInkBright ? 1.0f : -1.0f), mColumns(float(columns)), mRows(float(rows)) {}

    // Empty when a side can't be followed.
    OVRef<OVMatrix> Improve(const OVMatrix& transform) const {
        OVQuadEdges edges;
        for (int edge = 0; edge < 4; ++edge) {
            // A single side that fails gives up the round, as the quad needs all four lines.
            if (!FitEdge(edge, FindBorder(edge, transform), edges[edge])) return {};
        }
        const OV_Quad quad(edges);
        if (!quad.IsValid()) return {};
        // Each grid corner is paired with the quad vertex of the same index, so both have to run
        // in the same order from the upper left.
        const OVPoint_<float> grid[] = {{0, 0}, {mColumns, 0}, {mColumns, mRows}, {0, mRows}};
        OVPoint_<float> image[4];
        for (int i = 0; i < 4; ++i) {
            // Back from parts to pixels.
            image[i].Set(float(quad.GetVertices()[i].x) / kParts, float(quad.GetVertices()[i].y) / kParts);
        }
        return OVTransform::GetPerspectiveTransform(grid, image);
    }

    // The share, from 0 to 1, of border modules that are clearly darker than their light
    // counterpart; 0 when there is nothing to compare.
    float Score(const OVMatrix& transform) const {
        constexpr float kLeastContrast = 15;
        int right = 0, all = 0;
        for (int edge = 0; edge < 4; ++edge) {
            const bool isTiming = edge == kTop || edge == kRight;
            const std::vector<Place> dark = PlacesAlong(edge, 0, 0.5f, transform);
            // Light are the modules between on a timing side, and the paper outside on a solid one.
            const std::vector<Place> light = PlacesAlong(edge, isTiming ? 1 : 0, isTiming ? 0.5f : -1, transform);
            // With an odd number of modules a timing side has one light place fewer than dark
            // ones, hence the smaller size.
            for (size_t i = 0; i < std::min(dark.size(), light.size()); ++i, ++all) {
                right += InkAt(dark[i]) - InkAt(light[i]) > kLeastContrast;
            }
        }
        return all == 0 ? 0 : float(right) / float(all);
    }

private:
    // How much ink there is, between the pixels.
    float InkAt(const Place& p) const {
        // Places outside the image take the value of its nearest edge.
        const float x = std::clamp(p.x, 0.0f, float(mImage.GetCols() - 1));
        const float y = std::clamp(p.y, 0.0f, float(mImage.GetRows() - 1));
        // Stops one short of the last column so that a right neighbour exists. In an image 100
        // wide, x = 99 gives column 98 with a share of 1, which is pixel 99. An image one pixel
        // wide uses the same pixel twice.
        const int column = std::min(int(x), std::max(mImage.GetCols() - 2, 0));
        const int row = std::min(int(y), std::max(mImage.GetRows() - 2, 0));
        const float right = x - float(column), down = y - float(row);
        const uint8_t *upper = mImage.ptr(row) + column,
                      *lower = mImage.ptr(std::min(row + 1, mImage.GetRows() - 1)) + column;
        const int next = mImage.GetCols() > 1 ? 1 : 0;
        const float above = float(upper[0]) + right * float(upper[next] - upper[0]);
        const float below = float(lower[0]) + right * float(lower[next] - lower[0]);
        return mInkSign * (above + down * (below - above));
    }

    // Where ink turns to paper, from the centre of a border module outwards.
    std::optional<Place> FindTurn(const Place& inside, const Place& outside) const {
        constexpr float kLeastContrast = 25;
        const float ink = InkAt(inside), paper = InkAt(outside), middle = (ink + paper) / 2;
        // Too little contrast leaves no turn to find, so this module contributes no point.
        if (ink - paper < kLeastContrast) return {};
        const float length = std::hypot(outside.x - inside.x, outside.y - inside.y);
        // About four samples a pixel: a way of 3 pixels takes 12 steps.
        const int steps = std::max(2, int(4 * length));
        float before = ink;
        for (int i = 1; i <= steps; ++i) {
            const auto at = [&](float share) {
                return Place(inside.x + (outside.x - inside.x) * share, inside.y + (outside.y - inside.y) * share);
            };
            const float value = InkAt(at(float(i) / float(steps)));
            // Places the turn between two samples. With ink -40 and paper -200 the middle is -120;
            // if the samples go from -40 to -160, the turn lies 80 / 120 of the step on. The
            // divisor can't be zero, since before is above the middle and value is not.
            if (value <= middle) return at((float(i - 1) + (before - middle) / (before - value)) / float(steps));
            before = value;
        }
        return {};
    }

    // Places of the dark modules of a side, that many modules inside the border: all modules of a solid one, every
    // other one of a timing side. With an offset of 1 the modules behind them.
    std::vector<Place> PlacesAlong(int edge, int offset, float depth, const OVMatrix& transform) const {
        const bool isTiming = edge == kTop || edge == kRight;
        const float count = edge == kTop || edge == kBottom ? mColumns : mRows;
        std::vector<Place> grid, places;
        // For 10 columns the top has dark places at 0.5, 2.5 and so on to 8.5, and with an offset
        // of 1 light ones at 1.5 to 9.5. Equal indices are neighbours, which Score relies on.
        for (float i = float(offset); i < count; i += isTiming ? 2 : 1) {
            if (edge == kTop) grid.emplace_back(i + 0.5f, depth);
            if (edge == kRight) grid.emplace_back(mColumns - depth, mRows - 0.5f - i);  // dark from the bottom up
            if (edge == kBottom) grid.emplace_back(i + 0.5f, mRows - depth);
            if (edge == kLeft) grid.emplace_back(depth, i + 0.5f);
        }
        OVTransform::OVPerspectiveTransform(grid, places, &transform);
        return places;
    }

    // Of long sides, some of the modules tell where the border runs.
    size_t GetStep(int edge) const {
        constexpr size_t kMostPlaces = 24;
        // Up to 24 modules the step is 1, for 25 it is 2 and for 144 it is 6. It counts places,
        // and a timing side has places just for its dark modules.
        return (size_t(edge == kTop || edge == kBottom ? mColumns : mRows) - 1) / kMostPlaces + 1;
    }

    std::vector<Place> FindBorder(int edge, const OVMatrix& transform) const {
        const std::vector<Place> inside = PlacesAlong(edge, 0, 0.5f, transform);
        // A depth of -1 is one module beyond the border, where paper is expected.
        const std::vector<Place> outside = PlacesAlong(edge, 0, -1, transform);
        std::vector<Place> border;
        for (size_t i = 0; i < std::min(inside.size(), outside.size()); i += GetStep(edge)) {
            if (const auto turn = FindTurn(inside[i], outside[i])) border.push_back(*turn);
        }
        return border;
    }

    // Points off the others are dropped: there the way outwards has met something else.
    bool FitEdge(int edge, const std::vector<Place>& border, OV_LineSegmentEnhanced& line) const {
        constexpr size_t kFewest = 3;
        constexpr int kFits = 4;
        std::vector<OVPoint_<int>> points;
        for (const Place& p : border)
            points.emplace_back(int(std::lround(p.x * kParts)), int(std::lround(p.y * kParts)));
        // A timing side needs about half of the places looked at: 144 columns have 72 dark
        // modules, a step of 6 takes 12 of them, and 144 / 24 = 6 are wanted. Solid sides need
        // three.
        const size_t wanted = std::max(kFewest, size_t(edge == kTop     ? mColumns
                                                       : edge == kRight ? mRows
                                                                        : 0) /
                                                    (4 * GetStep(edge)));
        for (int i = 0; i < kFits && points.size() >= wanted; ++i) {
            // The image size is scaled like the points, so both are in the same unit.
            if (!OVLineSegmentAlgorithm::FitLine(line, points, mImage.GetCols() * kParts, mImage.GetRows() * kParts)) {
                return false;
            }
            std::vector<float> distances;
            for (const OVPoint_<int>& p : points) distances.push_back(std::abs(line.CalcDistanceToPoint(p)));
            // The limit follows the typical distance but stays at 0.3 pixel or more; otherwise a
            // nearly perfect fit would drop points over rounding.
            const float limit = std::max(3 * MedianOf(distances), 0.3f * kParts);
            const auto removed = std::erase_if(
                points, [&](const OVPoint_<int>& p) { return std::abs(line.CalcDistanceToPoint(p)) > limit; });
            // With nothing removed, the line already rests on exactly the points that are left.
            if (removed == 0) return true;
        }
        // Reached when too few points are left, which fails, or when the last fit still dropped
        // some. In that case its line stands if enough points remain.
        return points.size() >= wanted;
    }

    // Held by reference, so the image has to outlive this object.
    const OVMatrix& mImage;
    float mInkSign;
    float mColumns, mRows;
};

}  // namespace

DataMatrixGridFit FitGridToBorders(const OVMatrix& image, bool isInkBright, int columns, int rows,
                                   OVRef<OVMatrix> transform) {
    constexpr int kRounds = 3;
    const BorderFit fit(image, isInkBright, columns, rows);
    for (int i = 0; i < kRounds; ++i) {
        const OVRef<OVMatrix> better = fit.Improve(*transform);
        // A failed round keeps the last transform that worked, or the one passed in, which must
        // not be null.
        if (!better) break;
        transform = better;
    }
    return {transform, fit.Score(*transform)};
}

}  // namespace orvane::lvx
