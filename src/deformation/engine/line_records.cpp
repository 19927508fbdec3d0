/*
 * Learns from contour lines which way rows and columns run at each place of a picture, and answers
 * the searches by place that the line grouping depends on. The field lays a raster of cells over
 * the image; BuildFromLines samples the lines near each cell and stores weighted mean directions,
 * and the orientation queries average the cells around a point. UpdateCellVectors weighs the
 * stored samples again once groups have grown, so it needs an earlier BuildFromLines. The field
 * and the searches work on one shared LineContext, which must outlive the field. Groups that were
 * merged are looked up through their representative.
 */
#include "deformation/engine/line_records.h"

#include <algorithm>
#include <cmath>

#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

// Along a line, in hundredths.
OVPoint_<int> DirectionOf(const OV_LineSegmentEnhanced& line) {
    // The lower bound keeps a line without length from dividing by zero; it yields (0, 0). A line
    // from (0, 0) to (30, 40) is 50 long and yields (60, 80).
    const double length = std::max<double>(line.GetRealLength(), 1e-6);
    const OVPoint_<int>&from = line.GetStartPoint(), &to = line.GetEndPoint();
    return {MathUtils::round(float(100.0 * (to.x - from.x) / length)),
            MathUtils::round(float(100.0 * (to.y - from.y) / length))};
}

}  // namespace

struct OrientationVectorField::Sums {
    void Add(const OVPoint_<int>& vector, float weight) {
        // The sum is kept in whole numbers and cut towards zero at each addition, so the order of
        // the samples can change the result slightly.
        sum = {MathUtils::truncate(sum.x + vector.x * weight), MathUtils::truncate(sum.y + vector.y * weight)};
        total += weight;
    }
    bool StoreIn(OVPoint_<int>& vector) const {
        // Without any weight the caller's vector stays as it was, and false tells that nothing was
        // learnt.
        if (!(total > 0)) return false;
        vector = {MathUtils::truncate(sum.x / total), MathUtils::truncate(sum.y / total)};
        return true;
    }
    OVPoint_<int> sum;
    float total = 0;
};

OrientationVectorField::OrientationVectorField(const LineContext* context, int width, int height) : mContext(context) {
    constexpr float kCellsAcross = 40;
    // Without a module size or an image there are no cells, and later queries then answer
    // kUnknown.
    if (!(context->moduleSize > 0) || width < 1 || height < 1) return;
    // A cell is a fortieth of the shorter side, but no smaller than a module. An image of 400 by
    // 200 with modules of 10 gets cells of 10, so 20 rows and 40 columns.
    const float cell = std::max(std::min(width, height) / kCellsAcross, context->moduleSize);
    mRowCount = MathUtils::round(height / cell);
    mColumnCount = MathUtils::round(width / cell);
    mCells.resize(size_t(mRowCount) * mColumnCount);
    // One more than the number of columns, so that the cell positions keep clear of both borders:
    // 400 / 41 is about 9.8, and they run from 10 to 390.
    mCellWidth = std::max(1.0f, float(width) / (mColumnCount + 1));
    mCellHeight = std::max(1.0f, float(height) / (mRowCount + 1));
    float y = 0;
    for (int row = 0; row < mRowCount; ++row) {
        y += mCellHeight;
        float x = 0;
        for (int column = 0; column < mColumnCount; ++column) {
            x += mCellWidth;
            mCells[size_t(row) * mColumnCount + column].position = {MathUtils::round(x), MathUtils::round(y)};
        }
    }
}

std::vector<OrientationVectorField::OrientationSample> OrientationVectorField::SampleLinesNear(
    const PointOrientationInfo& cell) const {
    constexpr float kReachModules = 2.5f, kShortestModules = 0.6f;
    const float moduleSize = mContext->moduleSize;
    std::vector<OrientationSample> samples;
    // The search returns lines of all the index cells that the box touches, so the true distance
    // is tested again below. With modules of 10 the reach is 25 pixels, and lines shorter than 6
    // are passed over.
    for (int index : mContext->FindLinesIn(BoxAround(cell.position, MathUtils::round(kReachModules * moduleSize)))) {
        const OV_ContourLine& line = mContext->lines[index];
        if (line.GetRealLength() < kShortestModules * moduleSize) continue;
        const float distance = PointToSegmentDistance(cell.position, line);
        if (distance > kReachModules * moduleSize) continue;
        samples.push_back({index, line.GetLineDirectionStatus(), DirectionOf(line), distance});
    }
    return samples;
}

float OrientationVectorField::WeightOf(const PointOrientationInfo& cell, const OrientationSample& sample,
                                       bool countsGroup) const {
    // The weight falls with the distance in modules. At a count of 5 the base is 3, so a line at
    // the cell weighs 9, one a module away 3 and one two modules away 1. Higher counts raise the
    // base and favour near lines more strongly.
    const float base = float(std::max(3, cell.counts[sample.slot] / 2));
    const float weight = std::pow(base, 2 - sample.distance / mContext->moduleSize);
    if (!countsGroup) return weight;
    // Asked anew at each call, so that samples taken earlier profit from groups that have grown
    // since. Loose lines and groups of up to three lines count alike.
    const int group = mContext->GroupOf(sample.lineIndex);
    return weight * (group < 0 ? 3 : std::max<size_t>(3, mContext->groups[group].segments.size()));
}

namespace {

// The directions of a quad's opposite sides, the nearer one counting more.
struct SideDirections {
    explicit SideDirections(const OV_Quad& quad) : quad(quad) {
        for (int side = 0; side < 4; ++side) {
            OV_LineSegmentEnhanced edge = quad.GetEdges()[side];
            if (side >= 2) edge.SwapVertices();  // opposite sides point the same way
            directions[side] = DirectionOf(edge);
        }
    }
    float DistanceTo(int side, const OVPoint_<int>& place) const {
        // Sides 0 and 2 are followed along x, sides 1 and 3 along y. The distance is measured
        // straight along the other axis, not at right angles to the side.
        const int axis = side & 1;
        return std::abs(CrossCoordinateAt(quad.GetEdges()[side], axis, place[axis]) - place[1 - axis]);
    }
    const OV_Quad& quad;
    OVPoint_<int> directions[4];
};

}  // namespace

void OrientationVectorField::BuildFromLines(const OV_Quad* centre) {
    for (PointOrientationInfo& cell : mCells) {
        if (mContext->IsNeedExiting()) return;
        Sums sums[2];
        // Cells inside the centre keep no samples, so UpdateCellVectors finds no weight for them
        // and leaves the directions taken from the sides alone.
        cell.samples.clear();
        if (centre && centre->CalcPointPositionRelation(cell.position) == QPR_INSIDE) {
            const SideDirections sides(*centre);
            for (int slot = 0; slot < 2; ++slot) {
                const float first = sides.DistanceTo(slot, cell.position),
                            second = sides.DistanceTo(slot + 2, cell.position);
                // The bound avoids a division by zero where both sides meet. At distances of 10
                // and 30 the mean is 20 and the weights are 3^1.5 and 3^0.5: the nearer side
                // counts three times as much.
                const float mean = std::max((first + second) / 2, 1e-3f);
                sums[slot].Add(sides.directions[slot], std::pow(3.0f, 2 - first / mean));
                sums[slot].Add(sides.directions[slot + 2], std::pow(3.0f, 2 - second / mean));
            }
        } else {
            cell.samples = SampleLinesNear(cell);
            for (const OrientationSample& sample : cell.samples) {
                sums[sample.slot].Add(sample.vector, WeightOf(cell, sample, true));
            }
        }
        for (int slot = 0; slot < 2; ++slot) {
            // The count also serves as the tolerance in degrees that AverageOrientation reports.
            // It starts at 5 and grows to 7 and 9 with each pass that finds directions.
            if (sums[slot].StoreIn(cell.vectors[slot])) cell.counts[slot] += 2;
        }
    }
}

void OrientationVectorField::RefreshInsideQuad(const OV_Quad& quad) {
    for (PointOrientationInfo& cell : mCells) {
        if (quad.CalcPointPositionRelation(cell.position) == QPR_OUTSIDE) continue;
        Sums sums[2];
        // Samples afresh, so lines added since BuildFromLines count here too. Neither the stored
        // samples nor the counts change, and a direction without lines nearby keeps its former
        // vector.
        for (const OrientationSample& sample : SampleLinesNear(cell)) {
            sums[sample.slot].Add(sample.vector, WeightOf(cell, sample, false));
        }
        for (int slot = 0; slot < 2; ++slot) sums[slot].StoreIn(cell.vectors[slot]);
    }
}

void OrientationVectorField::UpdateCellVectors() {
    for (PointOrientationInfo& cell : mCells) {
        Sums sums[2];
        for (const OrientationSample& sample : cell.samples) {
            sums[sample.slot].Add(sample.vector, WeightOf(cell, sample, true));
        }
        for (int slot = 0; slot < 2; ++slot) {
            if (sums[slot].StoreIn(cell.vectors[slot])) cell.counts[slot] += 2;
        }
    }
}

OVPoint_<int> OrientationVectorField::CellBefore(const OVPoint_<int>& point) const {
    // Cell 0 lies one cell width inside the image, hence the 1 taken off. With cells 10 wide, x =
    // 25 gives column 1, whose position is 20. Left of the first column it gives -1, which
    // AverageOrientation clips.
    return {MathUtils::truncate(std::floor(point.x / mCellWidth) - 1),
            MathUtils::truncate(std::floor(point.y / mCellHeight) - 1)};
}

int OrientationVectorField::GetOrientationAt(const OVPoint_<int>& point, int slot, int& tolerance) const {
    const OVPoint_<int> cell = CellBefore(point);
    // The end is exclusive: four rows and four columns, two on either side of the point.
    return AverageOrientation(point, slot, tolerance, cell.y - 1, cell.y + 3, cell.x - 1, cell.x + 3);
}

int OrientationVectorField::GetOrientationOnSide(const OVPoint_<int>& point, int slot, int& tolerance,
                                                 bool onSmallerSide) const {
    const OVPoint_<int> cell = CellBefore(point);
    const int shift = onSmallerSide ? -1 : 1;
    if (slot == 0) {
        // With a shift of -1 these are the two rows at or above the point, with 1 the two below
        // it.
        return AverageOrientation(point, slot, tolerance, cell.y + shift, cell.y + shift + 2, cell.x - 1, cell.x + 3);
    }
    return AverageOrientation(point, slot, tolerance, cell.y - 1, cell.y + 3, cell.x + shift, cell.x + shift + 2);
}

int OrientationVectorField::AverageOrientation(const OVPoint_<int>& point, int slot, int& tolerance, int firstRow,
                                               int endRow, int firstColumn, int endColumn) const {
    const float reach = 2 * std::hypot(mCellWidth, mCellHeight);
    int64_t x = 0, y = 0;
    int toleranceSum = 0;
    float total = 0;
    for (int row = std::max(firstRow, 0); row < std::min(endRow, mRowCount); ++row) {
        for (int column = std::max(firstColumn, 0); column < std::min(endColumn, mColumnCount); ++column) {
            const PointOrientationInfo& cell = mCells[size_t(row) * mColumnCount + column];
            // A zero vector carries no direction and would only dilute the mean.
            if (cell.vectors[slot] == OVPoint_<int>()) continue;
            // Falls evenly to 0 at two cell diagonals from the point.
            const float weight = std::max(0.0f, reach - float(point.DistanceTo(cell.position)));
            x += MathUtils::round(cell.vectors[slot].x * weight);
            y += MathUtils::round(cell.vectors[slot].y * weight);
            toleranceSum = MathUtils::truncate(toleranceSum + cell.counts[slot] * weight);
            total += weight;
        }
    }
    if (!(total > 0)) return kUnknown;
    tolerance = MathUtils::truncate(toleranceSum / total);
    const OVPoint_<int> mean(MathUtils::truncate(double(x) / total), MathUtils::truncate(double(y) / total));
    return OV_LineSegmentEnhanced({0, 0}, mean).CalcAngle() % 360;
}

PointSpatialIndex::PointSpatialIndex(int cellSize, int width, int height)
    : mCellSize(std::max(cellSize, 1)), mWidth(std::max(width, 0)), mHeight(std::max(height, 0)) {
    mColumnCount = (mWidth + mCellSize - 1) / mCellSize;
    // Rounded up, so that the rest at the right and lower border gets cells too: a width of 105
    // with cells of 10 makes 11 columns.
    mCells.resize(size_t(mColumnCount) * ((mHeight + mCellSize - 1) / mCellSize));
}

void PointSpatialIndex::Add(const PointEntry& entry) {
    const OVPoint_<int>& p = entry.point;
    if (p.x < 0 || p.y < 0 || p.x >= mWidth || p.y >= mHeight) return;
    mCells[size_t(p.y / mCellSize) * mColumnCount + p.x / mCellSize].push_back(entry);
}

const std::vector<PointSpatialIndex::PointEntry>& PointSpatialIndex::GetCell(int row, int column) const {
    static const std::vector<PointEntry> kNothing;
    const size_t number = size_t(row) * mColumnCount + column;
    // The column needs its own test, since too large a one would land in the next row; too large a
    // row shows in the number. The empty list is static, so that the returned reference stays
    // valid.
    return row < 0 || column < 0 || column >= mColumnCount || number >= mCells.size() ? kNothing : mCells[number];
}

// Follows the ids of merged groups up to the one that names itself; the ids must therefore never
// form a ring. If group 4 has id 2 and group 2 has id 2, both yield 2. A negative index comes back
// unchanged.
int LineContext::Representative(int group) const {
    while (group >= 0 && groups[group].id != group) group = groups[group].id;
    return group;
}

std::vector<int> LineContext::Representatives() const {
    std::vector<int> found;
    for (int group = 0; group < int(groups.size()); ++group) {
        if (IsRepresentative(group)) found.push_back(group);
    }
    return found;
}

std::vector<OVPoint_<int>> LineContext::CellsOf(const OV_Quad& quad) const {
    std::vector<OVPoint_<int>> cells;
    // Without an index the list stays empty, which is why the searches below can use the index
    // inside their loops without asking.
    if (spatialIndex) {
        quad.GetAllPixels(cells, PIXELATE_COVERED, spatialIndex->GetBlockExponent(), Width(), Height());
    }
    return cells;
}

std::vector<int> LineContext::FindLinesIn(const OV_Quad& quad, bool endsOnly) const {
    std::vector<int> found;
    for (const OVPoint_<int>& cell : CellsOf(quad)) {
        for (const OVSpatialIndexOfLines::Entry& entry : spatialIndex->GetCell(0, cell.y, cell.x)) {
            if (lineInfos[entry.line].eligible && (!endsOnly || entry.code != 0)) found.push_back(entry.line);
        }
    }
    // A line is entered in several cells, so it may have been found more than once. The order by
    // index also makes ties between candidates fall the same way each time.
    SortUnique(found);
    return found;
}

std::vector<int> LineContext::FindGroupsIn(const OV_Quad& quad, int direction) const {
    std::vector<int> found;
    for (const OVPoint_<int>& cell : CellsOf(quad)) {
        for (const OVSpatialIndexOfLines::Entry& entry : spatialIndex->GetCell(0, cell.y, cell.x)) {
            // GroupOf yields representatives, so groups that were merged appear as one.
            const int group = GroupOf(entry.line);
            if (group >= 0 && groups[group].direction == direction) found.push_back(group);
        }
    }
    SortUnique(found);
    return found;
}

bool LineContext::HasForegroundNear(const OVPoint_<int>& place, int radius) const {
    int pixels = 0, ink = 0;
    for (int y = std::max(place.y - radius, 0); y <= std::min(place.y + radius, Height() - 1); ++y) {
        const uint8_t* row = binaryImage->ptr(y);
        for (int x = std::max(place.x - radius, 0); x <= std::min(place.x + radius, Width() - 1); ++x) {
            ++pixels;
            ink += row[x] == kInk;
        }
    }
    // More than half is needed: 5 of 9 pixels at radius 1, or 3 of the 4 that remain in a corner
    // of the image. A window wholly outside has no pixels and gives false.
    return pixels < 2 * ink;
}

int LineContext::GetOrientationAt(const OVPoint_<int>& place, int slot) const {
    return orientationField ? orientationField->GetOrientationAt(place, slot) : OrientationVectorField::kUnknown;
}

OV_Quad BoxAround(const OVPoint_<int>& centre, int halfWidth, int halfHeight) {
    // Clockwise from the upper left corner, with y running down.
    return {{centre.x - halfWidth, centre.y - halfHeight},
            {centre.x + halfWidth, centre.y - halfHeight},
            {centre.x + halfWidth, centre.y + halfHeight},
            {centre.x - halfWidth, centre.y + halfHeight}};
}

}  // namespace orvane::lvx
