#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numeric>

#include "matrix/dotcode/dotcode_sampler.h"
#include "matrix/dotcode/dotcode_tracks.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

int MeanLength(const OVPoint_<int>& a0, const OVPoint_<int>& a1, const OVPoint_<int>& b0, const OVPoint_<int>& b1) {
    return MathUtils::truncate((a0.DistanceTo(a1) + b0.DistanceTo(b1)) * 0.5);
}

}  // namespace

// Lines across the zone, a module apart.
struct DotCodeSmapler::Sweep {
    OV_LineSegmentEnhanced line;          // begins at a side of the zone
    int axis;                             // along which it moves
    int end;                              // coordinate of the other side
    int triesAfterDots;                   // empty lines that end the sweep
    std::vector<std::vector<int>>* dots;  // places of the dots by line, may be null

    int count = 0;
    float step = 0;
    std::vector<OV_LineSegmentEnhanced> outer{};  // the first line, and the last one with dots
};

// False when the lines don't get on or are too many.
bool DotCodeSmapler::SweepLines(Sweep& sweep, float pitch) {
    constexpr int kTriesBeforeDots = 10, kMostLines = 200;
    const int axis = sweep.axis, direction = axis == 0 ? LSTD_LARGER_X : LSTD_LARGER_Y;
    OV_LineSegmentEnhanced& line = sweep.line;
    const float meanSize = mMeanDotSize[axis];
    sweep.step = meanSize > pitch ? meanSize : pitch;
    float sum = sweep.step;
    int previous[2] = {line.GetVertex(0)[axis], line.GetVertex(1)[axis]};
    line.TranslateBasedOnDirection(direction, MathUtils::truncate(pitch * 0.5f));

    bool isEmpty = false;
    for (int tries = kTriesBeforeDots; line.GetMidPoint()[axis] < sweep.end && tries > 0 && sweep.count <= kMostLines;
         ++sweep.count) {
        std::vector<int>* dots = sweep.dots ? &sweep.dots->emplace_back() : nullptr;
        isEmpty = ScanDotRow(line, dots, sweep.step);
        const int places[2] = {line.GetVertex(0)[axis], line.GetVertex(1)[axis]};
        if (sweep.count > 0) {
            sum += std::abs((places[1] - previous[1] - previous[0] + places[0]) / 2);
            sweep.step = sum / (sweep.count + 1);
        }
        if (places[0] <= previous[0]) return false;
        std::copy_n(places, 2, previous);

        if (isEmpty) --tries;
        if (sweep.count == 0) {
            sweep.outer.push_back(line);
        } else if (!isEmpty) {
            sweep.outer.resize(1);
            sweep.outer.push_back(line);
            tries = sweep.triesAfterDots;
        }
        line.TranslateBasedOnDirection(direction, MathUtils::round(sweep.step));
    }
    if (isEmpty) --sweep.count;
    if (sweep.count > kMostLines) sweep.count = -1;
    for (int i : {0, 1}) {
        const std::vector<float>& sizes = mLineDotSizes[i];
        mMeanDotSize[i] = sizes.empty() ? 0 : std::accumulate(sizes.begin(), sizes.end(), 0.0f) / sizes.size();
    }
    return sweep.count >= 0;
}

void DotCodeSmapler::BuildDotMatrix(const std::vector<std::vector<int>>& lines, bool areRows, float tolerance) {
    const std::vector<DotTrack> tracks = GroupDotsIntoTracks(lines, tolerance);
    if (tracks.empty() || (lines.size() + tracks.size()) % 2 == 0) return;
    const size_t columns = areRows ? tracks.size() : lines.size(), rows = areRows ? lines.size() : tracks.size();
    dotMatrix = MakeOVRefOfObject<matrixcore::BitMatrix>(columns, rows);
    for (int i = 0; i < static_cast<int>(tracks.size()); ++i) {
        for (const auto& [line, place] : tracks[i]) {
            if (place >= 0) dotMatrix->set(areRows ? i : line, areRows ? line : i);
        }
    }
}

DotCodeSmapler::DotGrid DotCodeSmapler::EstimateDotGrid(const OVQuadPoints& zone, float pitch) {
    constexpr int kTriesAfterRow = 3, kTriesAfterColumn = 6, kUnits = 10000;
    const auto& [p0, p1, p2, p3] = zone;
    const int width = MeanLength(p0, p1, p2, p3), height = MeanLength(p0, p3, p1, p2);
    const bool isWide = width >= height;  // dots are listed along the longer side
    std::vector<std::vector<int>> dots;

    DotGrid grid;
    Sweep rows{{p0, p1}, 1, p3.y, kTriesAfterRow, isWide ? &dots : nullptr};
    const bool haveRows = SweepLines(rows, pitch);
    grid.rows = rows.count;
    if (!haveRows || (rows.outer.size() < 2 && width > height)) return grid;
    Sweep columns{{p0, p3}, 0, p2.x, kTriesAfterColumn, isWide ? nullptr : &dots};
    const bool haveColumns = SweepLines(columns, pitch);
    grid.columns = columns.count;
    if (!haveColumns) return grid;

    const float module = width > height ? rows.step : columns.step;
    if (std::max(width, height) > 0) {
        BuildDotMatrix(dots, isWide, std::floor(module * kUnits / std::max(width, height)));
    }
    if (rows.outer.size() < 2 || columns.outer.size() < 2) {
        grid.columns = -1;
        return grid;
    }
    grid.corners = MakeCorners({rows.outer[0], rows.outer[1], columns.outer[0], columns.outer[1]},
                               MathUtils::truncate(pitch * 0.5f));
    return grid;
}

}  // namespace orvane::lvx
