/*
 * Measures the share of ink and the mean grey of each module, works out which way the symbol is
 * turned and sets the dark modules in upright coordinates. The constructor samples first, since
 * the orientation is read from the ink shares of the outer rows and columns. DecideModules then
 * takes its dark and light references from the alternating borders and classifies the modules
 * inside the data regions. Those that the ink share can't settle are decided by contours and also
 * handed back to the caller. Cells are stored by strip, so symbol coordinates pass through the
 * mapping for the current orientation.
 */
#include "dpm/cell_decisions.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "dpm/contour_scoring.h"
#include "dpm/mark_statistics.h"
#include "matrix/datamatrix/dm_version.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/probe_line.h"

namespace orvane::lvx {
namespace {

using matrixcore::BitMatrix;

// Sum of the differences within pairs of neighbours: high along a border of alternating modules.
template <class ShareAt>
float CalcAlternation(int count, ShareAt shareAt) {
    float sum = 0;
    // Pairs don't overlap, and an odd last module is ignored. Shares of 1, 0, 1, 0 give 2, while a
    // solid border of 1, 1, 1, 1 gives 0.
    for (int i = 0; i + 1 < count; i += 2) sum += std::abs(shareAt(i + 1) - shareAt(i));
    return sum;
}

// Positive amounts shrink the quad and negative ones enlarge it, which HasMarkAround uses to look
// beyond the cell.
OV_Quad Inset(const OVQuadPoints& p, int dx, int dy) {
    return {OVPoint_<int>(p[0].x + dx, p[0].y + dy), OVPoint_<int>(p[1].x - dx, p[1].y + dy),
            OVPoint_<int>(p[2].x - dx, p[2].y - dy), OVPoint_<int>(p[3].x + dx, p[3].y - dy)};
}

// The outer border is known: solid at the left and at the bottom, alternating at the top and at the right.
void ImposeBorder(BitMatrix& bits) {
    // Bits are only set here, never cleared, so the border must still be blank when this runs.
    // DecideModules ensures that by skipping the region borders.
    const int columns = static_cast<int>(bits.width), rows = static_cast<int>(bits.height);
    for (int x = 0; x < columns; ++x) {
        bits.set(x, rows - 1);
        if (x % 2 == 0) bits.set(x, 0);
    }
    // The bottom row is already solid and the top row done, so both corner rows are left out. With
    // 10 rows the right side gets 1, 3, 5 and 7.
    for (int y = 1; y + 1 < rows; ++y) {
        bits.set(0, y);
        if (y % 2 != 0) bits.set(columns - 1, y);
    }
}

}  // namespace

OV_Quad GetCellQuad(const DPMDecodeContext& context, const CellPlace& place, float inset) {
    const OVQuadPoints p = CellCorners(context.strips[0][place.column], context.strips[1][place.row]);
    if (inset >= 1) return Inset(p, MathUtils::truncate(inset), MathUtils::truncate(inset));
    // Shares above a half are mirrored, so that opposite sides don't cross: 0.7 acts as 0.3. The
    // shorter of two opposite sides counts; sides of 20 and 18 with a share of 0.25 move by 4
    // pixels.
    const float share = inset > 0.5f ? 1 - inset : inset;
    return Inset(p, MathUtils::truncate(std::min(p[1].x - p[0].x, p[2].x - p[3].x) * share),
                 MathUtils::truncate(std::min(p[3].y - p[0].y, p[2].y - p[1].y) * share));
}

std::vector<int> ReadQuadLevels(const OVMatrix& grey, const OV_Quad& quad) {
    std::vector<OVPoint_<int>> pixels;
    quad.GetAllPixels(pixels, PIXELATE_COVERED, 0, grey.GetCols(), grey.GetRows());
    std::vector<int> levels;
    levels.reserve(pixels.size());
    for (const OVPoint_<int>& p : pixels) levels.push_back(grey.ptr(p.y)[p.x]);
    return levels;
}

DPMCellGrid::DPMCellGrid(const DPMDecodeContext& context)
    : mContext(context),
      mColumns(static_cast<int>(context.strips[0].size())),
      mRows(static_cast<int>(context.strips[1].size())),
      mCells(mRows, std::vector<DPMCell>(mColumns)) {
    // The order matters: the orientation compares ink shares, which are all zero until the cells
    // are sampled.
    SampleCells();
    mOrientation = DecideGridOrientation();
}

void DPMCellGrid::SampleCells() {
    for (int row = 0; row < mRows; ++row) {
        for (int column = 0; column < mColumns; ++column) {
            const OV_Quad quad = GetCellQuad(mContext, {row, column}, 1);
            const std::vector<int> ink = ReadQuadLevels(mContext.Binary(), quad);
            DPMCell& cell = mCells[row][column];
            // The orientation is still 0 at this point, so these are plain strip coordinates.
            // DecideModules writes them again once the turn is known.
            MapCellToSymbol({row, column}, cell.x, cell.y);
            // A quad without pixels keeps its zeros, which also avoids dividing by a size of zero.
            if (ink.empty()) continue;
            cell.foregroundShare = static_cast<float>(std::count(ink.begin(), ink.end(), kInk)) / ink.size();
            cell.meanGrey = CalcMeanAndStdDev(ReadQuadLevels(mContext.Grey(), quad)).mean;
        }
    }
}

int DPMCellGrid::DecideGridOrientation() const {
    const auto alternationOfRow = [this](int row) {
        return CalcAlternation(mColumns, [&](int i) { return mCells[row][i].foregroundShare; });
    };
    const auto alternationOfColumn = [this](int column) {
        return CalcAlternation(mRows, [&](int i) { return mCells[i][column].foregroundShare; });
    };
    // The more alternating of two opposite borders is taken as the timing border. On a tie the top
    // and the left win.
    const bool isTimingAtBottom = alternationOfRow(mRows - 1) > alternationOfRow(0);
    const bool isTimingAtRight = alternationOfColumn(mColumns - 1) > alternationOfColumn(0);
    // Upright, the timing borders are at the top and right. Each result is the index of the
    // mapping that brings them there: 1 for bottom and right, 2 for bottom and left, 3 for top and
    // left.
    if (isTimingAtBottom) return isTimingAtRight ? 1 : 2;
    return isTimingAtRight ? 0 : 3;
}

void DPMCellGrid::MapCellToSymbol(const CellPlace& place, int& x, int& y) const {
    const int row = place.row, column = place.column;
    // Entry i serves orientation i. With 12 by 12 strips and orientation 1, the cell in row 11 and
    // column 11 becomes x 11, y 0, the corner where the timing borders meet.
    const int xs[4] = {column, row, mColumns - 1 - column, mRows - 1 - row};
    const int ys[4] = {row, mColumns - 1 - column, mRows - 1 - row, column};
    x = xs[mOrientation];
    y = ys[mOrientation];
}

CellPlace DPMCellGrid::MapSymbolToCell(int x, int y) const {
    // Must stay the exact inverse of MapCellToSymbol, or the references would be read from the
    // wrong border.
    const CellPlace places[4] = {{y, x}, {x, mColumns - 1 - y}, {mRows - 1 - y, mColumns - 1 - x}, {mRows - 1 - x, y}};
    return places[mOrientation];
}

const DPMCell& DPMCellGrid::CellAt(int x, int y) const {
    const CellPlace place = MapSymbolToCell(x, y);
    return mCells[place.row][place.column];
}

// Strip places will do here, as a quarter turn maps the outer ring onto itself.
bool DPMCellGrid::IsInterior(const CellPlace& place) const {
    return place.row > 0 && place.row < mRows - 1 && place.column > 0 && place.column < mColumns - 1;
}

// The borders of alternating modules hold as many dark as light ones.
DPMCellGrid::References DPMCellGrid::MeasureTimingModules() const {
    std::vector<float> shares[2], greys[2];  // light, dark
    for (int y = 0; y < GetRows(); ++y) {
        const DPMCell& cell = CellAt(GetColumns() - 1, y);
        // On the right border odd rows are dark, on the top border even columns. That is why the
        // loop over the top flips the index, and it leaves out both corners, the right one being
        // counted already.
        shares[y % 2].push_back(cell.foregroundShare);
        greys[y % 2].push_back(cell.meanGrey);
    }
    for (int x = 1; x + 1 < GetColumns(); ++x) shares[1 - x % 2].push_back(CellAt(x, 0).foregroundShare);
    // Averaging two means keeps the grey threshold midway even if one colour has more samples: 180
    // and 60 give 120.
    return {CalcMeanAndStdDev(shares[1]).mean, CalcMeanAndStdDev(shares[0]).mean,
            (CalcMeanAndStdDev(greys[0]).mean + CalcMeanAndStdDev(greys[1]).mean) / 2};
}

DPMCellGrid::Colour DPMCellGrid::Classify(const CellPlace& place, const References& references) const {
    const float share = mCells[place.row][place.column].foregroundShare;
    const float belowDark = references.dark - share, aboveLight = share - references.light;
    // With references of 0.8 and 0.1, a share above about 0.57 is dark and one from about 0.31 up
    // to there is uncertain. Below that, up to 0.2 is light, and the gap between depends on
    // HasMarkAround.
    if (belowDark <= 2.3f * aboveLight) {
        if (aboveLight > 2 * belowDark) return Colour::kDark;
        return IsInterior(place) ? Colour::kUncertain : Colour::kLight;
    }
    if (share <= 2 * references.light) return Colour::kLight;
    return HasMarkAround(place) ? Colour::kUncertain : Colour::kLight;
}

// Whether the middle is rough, or ink lies at an even distance all around it: a hollow mark.
bool DPMCellGrid::HasMarkAround(const CellPlace& place) const {
    constexpr float kRough = 20;
    constexpr size_t kFewestDistances = 4;
    const OV_Quad quad = GetCellQuad(mContext, place, 1);
    const OVQuadPoints& q = quad.GetVertices();
    const int width = (q[1].x - q[0].x + q[2].x - q[3].x) / 2, height = (q[3].y - q[0].y + q[2].y - q[1].y) / 2;
    const int dx = width / 3, dy = height / 3;
    // Only the middle third in each direction is read, so the cell's edges don't add to the
    // roughness.
    if (CalcMeanAndStdDev(ReadQuadLevels(mContext.Grey(), Inset(q, dx, dy))).deviation > kRough) return true;

    const OV_Quad around = Inset(q, -dx, -dy);
    const OVQuadPoints& corners = around.GetVertices();
    const OVQuadEdges& edges = around.GetEdges();
    const OVPoint_<int> centre = quad.GetCentralPoint();
    // Two lines through the middles of opposite sides and two diagonals, all reaching a third of a
    // cell beyond the module.
    const OV_LineSegment lines[4] = {{edges[3].GetMidPoint(), edges[1].GetMidPoint()},
                                     {edges[0].GetMidPoint(), edges[2].GetMidPoint()},
                                     {corners[0], corners[2]},
                                     {corners[3], corners[1]}};
    const auto isBetween = [](int value, int a, int b) { return (a < value && value < b) || (b < value && value < a); };
    std::vector<double> distances;
    for (const OV_LineSegment& line : lines) {
        const OV_BinaryImageProbeLine probe({&mContext.Binary(), line}, 0);
        const auto& runs = probe.GetSegmentInfoVector();
        for (size_t i = 0; i < runs.size(); ++i) {
            const OVPoint_<int> start(runs[i].startX, runs[i].startY), end(runs[i].endX, runs[i].endY);
            // Keeps only runs that pass the centre in x or y; their ends tell how far away the ink
            // changes.
            if (!isBetween(centre.x, start.x, end.x) && !isBetween(centre.y, start.y, end.y)) continue;
            distances.push_back(centre.DistanceTo(start));
            if (i + 1 < runs.size()) distances.push_back(centre.DistanceTo(end));
        }
    }
    if (distances.empty()) return false;
    // One pixel at most, and less for cells under three pixels, where a whole pixel would accept
    // nearly anything.
    const double mostDeviation = std::min(1.0, std::min(width, height) / 3.0);
    for (;;) {
        const MeanAndDeviation spread = CalcMeanAndStdDev(distances);
        if (spread.deviation < mostDeviation) return true;
        if (distances.size() <= kFewestDistances) return false;
        // Drops the distance farthest from the mean and tries again, down to four. Seven distances
        // of 5 and one of 9 spread by more than 1; without the 9 the spread is 0 and the mark is
        // accepted.
        distances.erase(std::max_element(distances.begin(), distances.end(), [&](double a, double b) {
            return std::abs(a - spread.mean) < std::abs(b - spread.mean);
        }));
    }
}

OVRef<BitMatrix> DPMCellGrid::DecideModules(std::vector<DPMCell>& uncertain) {
    const int columns = GetColumns(), rows = GetRows();
    // The shorter side goes first in the lookup, so a symbol with more rows than columns swaps its
    // region sizes below. Unknown dimensions return an empty reference and leave `uncertain`
    // untouched.
    const auto version =
        matrixcore::datamatrix::DMVersion::getVersionForDimensions(std::min(columns, rows), std::max(columns, rows));
    if (!version) return {};
    const bool isTurned = rows > columns;
    // The region size leaves out its own border, one module on each side. A region of 14 gives 16,
    // so positions 0, 15, 16 and 31 are borders.
    const int regionColumns = (isTurned ? version->dataRegionSizeRows : version->dataRegionSizeColumns) + 2;
    const int regionRows = (isTurned ? version->dataRegionSizeColumns : version->dataRegionSizeRows) + 2;
    const auto isOnRegionBorder = [](int position, int size) {
        return position % size == 0 || position % size == size - 1;
    };

    const auto bits = MakeOVRefOfObject<BitMatrix>(columns, rows);
    const References references = MeasureTimingModules();
    const float middle = (references.dark + references.light) / 2;
    std::vector<CellPlace> doubtful;
    for (int row = 0; row < mRows; ++row) {
        for (int column = 0; column < mColumns; ++column) {
            DPMCell& cell = mCells[row][column];
            MapCellToSymbol({row, column}, cell.x, cell.y);
            if (isOnRegionBorder(cell.x, regionColumns) || isOnRegionBorder(cell.y, regionRows)) continue;
            // A high score means unclear: with a middle of 0.45, a share of 0.4 scores 0.95 and a
            // share of 0.9 scores 0.55.
            cell.score = 1 - std::abs(cell.foregroundShare - middle);
            const Colour colour = Classify({row, column}, references);
            if (colour == Colour::kDark) bits->set(cell.x, cell.y);
            if (colour == Colour::kUncertain && IsInterior({row, column})) doubtful.push_back({row, column});
        }
    }
    ImposeBorder(*bits);
    for (const CellPlace& place : doubtful) {
        DPMCell& cell = mCells[place.row][place.column];
        cell.contourDark = IsDarkByContours(mContext, place, cell.meanGrey, references.greyThreshold);
        if (cell.contourDark) bits->set(cell.x, cell.y);
        // Stored as a copy, so the contour verdict and the symbol coordinates must be in place
        // before this.
        uncertain.push_back(cell);
    }
    std::stable_sort(uncertain.begin(), uncertain.end(),
                     [](const DPMCell& a, const DPMCell& b) { return a.score < b.score; });
    return bits;
}

}  // namespace orvane::lvx
