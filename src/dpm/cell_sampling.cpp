/*
 * Turns each crossing of a column strip and a row strip into a ModuleCellSample of grey sums, ink
 * counts and dot contrasts. SampleModuleCells walks the grid with one CellSampler, whose pixel
 * lists are refilled for every cell. Within a cell the sides come first, then the inside; both
 * feed the same sums and the same list. Only when the lists are sorted by grey can the tails and
 * dots be read off their ends. One cell that fails ends the whole grid.
 */
#include "dpm/cell_sampling.h"

#include <algorithm>
#include <cmath>

#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

using Point = OVPoint_<int>;

// Keeps the place beside the grey, so that after sorting by grey the darkest and brightest pixels
// can still be located.
struct GreyPixel {
    Point place;
    uint8_t grey;
};

Point Middle(const Point& a, const Point& b) { return {(a.x + b.x) / 2, (a.y + b.y) / 2}; }

// A quad that tells most pixels by the upright rectangle in it.
class QuadRegion {
public:
    // Expects the corners clockwise from the top left. The rectangle stays one pixel inside the
    // innermost corners, so its pixels need no test against the slanted sides. In a strongly
    // tilted quad it may be empty (mLeft > mRight), and then the quad decides for every point.
    explicit QuadRegion(const OVQuadPoints& p)
        : mQuad(p),
          mLeft(std::max(p[0].x, p[3].x) + 1),
          mRight(std::min(p[1].x, p[2].x) - 1),
          mTop(std::max(p[0].y, p[1].y) + 1),
          mBottom(std::min(p[2].y, p[3].y) - 1) {}
    // The tolerance reaches only the quad's own test, as the rectangle lies within the quad
    // anyway.
    bool Holds(const Point& p, int tolerance = 0) const {
        return (p.x >= mLeft && p.x <= mRight && p.y >= mTop && p.y <= mBottom) ||
               mQuad.CalcPointPositionRelation(p, tolerance) == QPR_INSIDE;
    }

private:
    OV_Quad mQuad;
    int mLeft, mRight, mTop, mBottom;
};

// The cell's sides moved inward by a quarter of its size.
OVQuadPoints ComputeInnerQuad(const OVQuadPoints& p) {
    const int width = (p[1].x - p[0].x + p[2].x - p[3].x) / 2, height = (p[3].y - p[0].y + p[2].y - p[1].y) / 2;
    // At least one pixel, or the sides of a tiny cell would stay where they are. An upright cell
    // from (0, 0) to (12, 12) moves each side by 3 and gives (3, 3) to (9, 9).
    const int dx = std::max(1, MathUtils::round(0.25f * width)), dy = std::max(1, MathUtils::round(0.25f * height));
    OV_LineSegmentEnhanced sides[4] = {{p[0], p[1]}, {p[1], p[2]}, {p[2], p[3]}, {p[3], p[0]}};
    sides[0].TranslateBasedOnDirection(LSTD_LARGER_Y, dy);
    sides[1].TranslateBasedOnDirection(LSTD_SMALLER_X, dx);
    sides[2].TranslateBasedOnDirection(LSTD_SMALLER_Y, dy);
    sides[3].TranslateBasedOnDirection(LSTD_LARGER_X, dx);
    OVQuadPoints inner = p;
    // Corner i is where side i - 1 meets side i; for corner 0 the index wraps to side 3, so the
    // left side meets the top one.
    for (int i = 0; i < 4; ++i) CalcLinesIntersection(sides[(i + 3) & 3], sides[i], inner[i]);
    return inner;
}

struct DotMeans {
    GreySum disc, ring;
};

// The disc reaches to half the radius, the ring from there to the radius, both cut off at the
// picture's border. With radius 12, a pixel 5 away is disc (25 < 36), one 6 away is ring, and one
// 12 away is neither.
DotMeans MeasureDiscAndRing(const OVMatrix& grey, const Point& centre, float radius) {
    const int left = std::max(0, MathUtils::round(centre.x - radius));
    const int right = std::min(grey.GetCols() - 1, MathUtils::round(centre.x + radius));
    const int top = std::max(0, MathUtils::round(centre.y - radius));
    const int bottom = std::min(grey.GetRows() - 1, MathUtils::round(centre.y + radius));
    DotMeans means;
    for (int y = top; y <= bottom; ++y) {
        const uint8_t* row = grey.ptr(y);
        for (int x = left; x <= right; ++x) {
            const float squared = static_cast<float>((x - centre.x) * (x - centre.x) + (y - centre.y) * (y - centre.y));
            if (squared < 0.25f * radius * radius) {
                means.disc.Add(row[x]);
            } else if (squared < radius * radius) {
                means.ring.Add(row[x]);
            }
        }
    }
    return means;
}

// Positive when the disc is darker than its ring. Fails when either has no pixels, which also
// happens with a radius of 1 or less: the ring then finds no pixel, since even the nearest one has
// a squared distance of 1.
bool MeasureDotContrast(const OVMatrix& grey, const Point& centre, float radius, float& ringLessDisc) {
    const DotMeans means = MeasureDiscAndRing(grey, centre, radius);
    ringLessDisc = means.ring.Mean() - means.disc.Mean();
    return means.disc.count > 0 && means.ring.count > 0;
}

bool MeasureNineBlockMeans(const OVMatrix& grey, const Point& centre, int halfSize, std::array<float, 9>& means) {
    // The rounding remainder goes to the middle blocks. With halfSize 12 the window has 25 pixels
    // and a third is 8, so the limits are -12, -4, +5 and +13 around the middle: blocks of 8, 9
    // and 8. Upper limits are exclusive.
    const int third = MathUtils::round((2 * halfSize + 1) / 3.0f);
    const auto limitsAround = [&](int middle, int size) {
        std::array<int, 4> limits = {middle - halfSize, middle - halfSize + third, middle + halfSize + 1 - third,
                                     middle + halfSize + 1};
        for (int& limit : limits) limit = std::clamp(limit, 0, size);
        return limits;
    };
    const std::array<int, 4> xs = limitsAround(centre.x, grey.GetCols()), ys = limitsAround(centre.y, grey.GetRows());
    for (int block = 0; block < 9; ++block) {
        GreySum levels;
        for (int y = ys[block / 3]; y < ys[block / 3 + 1]; ++y) {
            const uint8_t* row = grey.ptr(y);
            for (int x = xs[block % 3]; x < xs[block % 3 + 1]; ++x) levels.Add(row[x]);
        }
        // Clamping can leave a block empty near the picture's border: with halfSize 12 and a
        // middle of 4, the first two limits are both 0. The means are then only partly filled.
        if (levels.count == 0) return false;
        means[block] = levels.Mean();
    }
    return true;
}

template <class Iterator>
Point MeanPlace(Iterator first, Iterator end) {
    int64_t x = 0, y = 0;
    // The range must not be empty, as the sums are divided by its length; MeasureDots checks that
    // beforehand.
    const float count = static_cast<float>(end - first);
    for (; first != end; ++first) {
        x += first->place.x;
        y += first->place.y;
    }
    return {MathUtils::round(x / count), MathUtils::round(y / count)};
}

template <class Iterator>
float MeanGrey(Iterator first, Iterator end) {
    GreySum levels;
    for (; first != end; ++first) levels.Add(first->grey);
    return levels.Mean();
}

class CellSampler {
public:
    CellSampler(const DPMDecodeContext& context, float markSize)
        : mGrey(context.Grey()), mBinary(context.Binary()), mMarkSize(markSize) {}

    // Expects a fresh cell: only the pixel lists are cleared here, while the sums and counts in
    // the cell are added to.
    bool Sample(const ModuleStrip& column, const ModuleStrip& row, ModuleCellSample& cell) {
        cell.corners = CellCorners(column, row);
        mPixels.clear();
        mInnerPixels.clear();
        SampleEdges(cell);
        SampleInside(cell);
        const auto isDarker = [](const GreyPixel& a, const GreyPixel& b) { return a.grey < b.grey; };
        // Equal greys come out in no fixed order, so in a flat cell it is arbitrary which pixels
        // count as the darkest.
        std::sort(mPixels.begin(), mPixels.end(), isDarker);
        std::sort(mInnerPixels.begin(), mInnerPixels.end(), isDarker);
        MeasureTails(cell);
        return MeasureDots(cell);
    }

private:
    // Points outside the picture are no ink, so ink on its border lacks a neighbour and counts as
    // edge.
    bool IsInk(const Point& p) const { return mBinary.isValidPoint(p) && mBinary.ptr(p.y)[p.x] == kInk; }

    // Reads the grey picture without a check; callers pass only points inside it.
    int TakePixel(const Point& p, ModuleCellSample& cell) {
        const uint8_t grey = mGrey.ptr(p.y)[p.x];
        mPixels.push_back({p, grey});
        cell.all.Add(grey);
        if (IsInk(p)) ++cell.darkPixelCount;
        return grey;
    }

    // Pixels on the sides count once more when the inside is sampled: the modules' borders weigh double.
    void SampleEdges(ModuleCellSample& cell) {
        // By side: the half that its first part belongs to, that of the second part, and its own.
        GreySum* const halves[4][3] = {{&cell.left, &cell.right, &cell.top},
                                       {&cell.top, &cell.bottom, &cell.right},
                                       {&cell.right, &cell.left, &cell.bottom},
                                       {&cell.bottom, &cell.top, &cell.left}};
        const OV_Quad quad(cell.corners);
        for (int side = 0; side < 4; ++side) {
            quad.GetEdges()[side].Pixelate(mLine);
            mLine.pop_back();  // the next side's first one
            for (size_t i = 0; i < mLine.size(); ++i) {
                if (!mGrey.isValidPoint(mLine[i])) continue;
                const int grey = TakePixel(mLine[i], cell);
                if (IsInk(mLine[i])) ++cell.darkEdgePixelCount;
                cell.ring.Add(grey);
                // With 12 points left, 0 to 6 are the first part and 7 to 11 the second.
                const bool isSecondPart = i > mLine.size() / 2;
                halves[side][isSecondPart]->Add(grey);
                // Side i runs from corner i to corner i + 1, so its second part belongs to the
                // next quadrant; the remainder leads from side 3 back to quadrant 0.
                cell.quadrants[(side + isSecondPart) % 4].Add(grey);
                halves[side][2]->Add(grey);
            }
        }
    }

    void SampleInside(ModuleCellSample& cell) {
        const OVQuadPoints& p = cell.corners;
        const Point top = Middle(p[0], p[1]), right = Middle(p[1], p[2]), bottom = Middle(p[2], p[3]),
                    left = Middle(p[3], p[0]);
        // The halves list their corners clockwise from the top left too, as QuadRegion needs.
        // Pixels that a half doesn't hold go to the opposite one, so each pixel lands in exactly
        // one of top and bottom and one of left and right.
        const QuadRegion whole(p), inner(ComputeInnerQuad(p)), topHalf({p[0], p[1], right, left}),
            leftHalf({p[0], top, bottom, p[3]});
        const PointsExtent extent = GetPointsExtent(p);
        int64_t sumX = 0, sumY = 0;
        int count = 0;
        for (int y = std::max(extent.minY, 0); y <= std::min(extent.maxY, mGrey.GetRows() - 1); ++y) {
            for (int x = std::max(extent.minX, 0); x <= std::min(extent.maxX, mGrey.GetCols() - 1); ++x) {
                const Point at(x, y);
                if (!whole.Holds(at, 1)) continue;
                const int grey = TakePixel(at, cell);
                if (IsInk(at)) {
                    const int neighbours =
                        IsInk({x, y - 1}) + IsInk({x, y + 1}) + IsInk({x - 1, y}) + IsInk({x + 1, y});
                    if (neighbours < 4) ++cell.darkEdgePixelCount;
                    // A single ink pixel without upright neighbours is taken for a speck: it
                    // counts as edge but doesn't pull the centroid. With nothing but specks the
                    // centroid stays unset.
                    if (neighbours > 0) {
                        sumX += x;
                        sumY += y;
                        ++count;
                    }
                }
                if (inner.Holds(at)) {
                    mInnerPixels.push_back({at, static_cast<uint8_t>(grey)});
                    cell.inner.Add(grey);
                } else {
                    cell.ring.Add(grey);
                }
                const bool isTop = topHalf.Holds(at), isLeft = leftHalf.Holds(at);
                (isTop ? cell.top : cell.bottom).Add(grey);
                (isLeft ? cell.left : cell.right).Add(grey);
                // Clockwise like the corners: top left 0, top right 1, bottom right 2, bottom left
                // 3.
                cell.quadrants[isTop ? !isLeft : 2 + isLeft].Add(grey);
            }
        }
        if (count > 0) cell.darkCentroid = {static_cast<float>(sumX) / count, static_cast<float>(sumY) / count};
    }

    void MeasureTails(ModuleCellSample& cell) const {
        if (mPixels.empty()) return;
        // Truncated, but at least one pixel: 150 pixels give 22 in each tail, 5 give 1.
        const size_t count = std::max<size_t>(1, static_cast<size_t>(0.15 * mPixels.size()));
        cell.darkTailMean = MeanGrey(mPixels.begin(), mPixels.begin() + count);
        cell.brightTailMean = MeanGrey(mPixels.end() - count, mPixels.end());
    }

    bool MeasureDots(ModuleCellSample& cell) const {
        // The dark place is sought in the inner quad only, so that dark neighbours don't draw it
        // to the rim. Below 3 inner pixels, or 34 pixels in all, the count truncates to 0; that
        // half is skipped and its fields keep their values, which is no failure.
        const size_t darkest = static_cast<size_t>(0.4 * mInnerPixels.size());
        const size_t brightest = static_cast<size_t>(0.03 * mPixels.size());
        if (darkest > 0) {
            const Point place = MeanPlace(mInnerPixels.begin(), mInnerPixels.begin() + darkest);
            if (!MeasureDotContrast(mGrey, place, mMarkSize, cell.darkDotContrast) ||
                !MeasureNineBlockMeans(mGrey, place, MathUtils::round(mMarkSize), cell.blockMeans)) {
                return false;
            }
        }
        if (brightest > 0) {
            const Point place = MeanPlace(mPixels.end() - brightest, mPixels.end());
            if (!MeasureDotContrast(mGrey, place, 0.6f * mMarkSize, cell.lightDotContrast)) return false;
            // Ring less disc is negative for a bright dot; turned round, both contrasts are
            // positive when the dot stands out.
            cell.lightDotContrast = -cell.lightDotContrast;
        }
        return true;
    }

    // References, so the pictures must outlive the sampler.
    const OVMatrix &mGrey, &mBinary;
    const float mMarkSize;
    std::vector<GreyPixel> mPixels, mInnerPixels;
    std::vector<Point> mLine;
};

}  // namespace

bool SampleModuleCells(const DPMDecodeContext& context, ModuleCells& cells) {
    const CodeAreaRefinedBounds& bounds = context.standardizer.codeArea->refinedBounds;
    CellSampler sampler(context, (bounds.peakMarkWidth + bounds.peakMarkHeight) * 0.5f);
    // Replaces whatever the caller passed in and gives each cell fresh sums. Rows come from
    // strips[1], columns from strips[0].
    cells.assign(context.strips[1].size(), std::vector<ModuleCellSample>(context.strips[0].size()));
    for (size_t row = 0; row < cells.size(); ++row) {
        // Running out of time gives false as well, and in either case the cells are only partly
        // filled.
        if (context.standardizer.IsTimeUp()) return false;
        for (size_t column = 0; column < cells[row].size(); ++column) {
            if (!sampler.Sample(context.strips[0][column], context.strips[1][row], cells[row][column])) return false;
        }
    }
    return true;
}

}  // namespace orvane::lvx
