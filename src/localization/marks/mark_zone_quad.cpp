#include "localization/marks/mark_zone_quad.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "platform/base/angles.h"
#include "platform/base/ovquad.h"
#include "settings/barcode_format.h"
#include "settings/format_specification.h"
#include "settings/task_setting.h"

namespace orvane::lvx {
namespace {

// Places across a direction, from 0 at the corner of the region that it reaches last.
class Projection {
public:
    Projection(const OVRect_<int>& box, int degrees, int binWidth)
        : mBox(box),
          mSine(static_cast<float>(std::sin(ToRadians(degrees)))),
          mCosine(static_cast<float>(std::abs(std::cos(ToRadians(degrees))))),
          mIsFalling(degrees > 90),
          mBinWidth(std::max(binWidth, 1)) {}

    int PlaceOf(const OVPoint_<int>& p) const {
        const int y = mIsFalling ? p.y - mBox.y : mBox.y + mBox.height - p.y;
        return static_cast<int>(y * mCosine + (p.x - mBox.x) * mSine);
    }
    int BinOf(int place) const { return place / mBinWidth; }
    int CountBins() const {
        const float extent = mBox.height * mCosine + mBox.width * mSine + (mIsFalling ? 0 : 0.5f);
        return static_cast<int>(extent) / mBinWidth + 1;
    }

    // The line of all points at a boundary between bins: normal (x, y) and distance.
    struct Line {
        double x, y, distance;
    };
    Line LineAt(int bin) const {
        const double place = double(bin) * mBinWidth;
        if (mIsFalling) return {mSine, mCosine, place + mBox.y * mCosine + mBox.x * mSine};
        return {mSine, -mCosine, place - (mBox.y + mBox.height) * mCosine + mBox.x * mSine};
    }
    static OVPoint_<int> Cross(const Line& a, const Line& b) {
        const double determinant = a.x * b.y - b.x * a.y;
        if (std::abs(determinant) < 1e-6) return {};
        return {static_cast<int>((a.distance * b.y - b.distance * a.y) / determinant),
                static_cast<int>((a.x * b.distance - b.x * a.distance) / determinant)};
    }

private:
    const OVRect_<int> mBox;
    const float mSine, mCosine;
    const bool mIsFalling;
    const int mBinWidth;
};

struct Band {
    int low = 0, high = 0;  // bins, the last one not included
    int Width() const { return high - low; }
};

// Marks by row, and the places of each row's outermost ones.
class RowHistogram {
public:
    RowHistogram(const Projection& projection, const std::vector<OVPoint_<int>>& marks, const std::vector<int>& entries,
                 const OV_Quad& inside)
        : mRows(projection.CountBins()) {
        for (int entry : entries) {
            const OVPoint_<int>& mark = marks[entry];
            if (inside.CalcPointPositionRelation(mark) == QPR_OUTSIDE) continue;
            const int place = projection.PlaceOf(mark), bin = projection.BinOf(place);
            if (place < 0 || bin >= static_cast<int>(mRows.size())) continue;
            Row& row = mRows[bin];
            row.first = row.count == 0 ? place : std::min(row.first, place);
            row.last = row.count == 0 ? place : std::max(row.last, place);
            ++row.count;
        }
    }

    // Around the fullest row, up to gaps wider than the quiet zone.
    Band FindRowBandExtent(int widestGap) {
        return FindBand([&](int peak, int step) {
            int bound = peak, filled = peak;
            for (int i = peak + step; i >= 0 && i < Count(); i += step) {
                int next = i;
                while (next >= 0 && next < Count() && mRows[next].count == 0) next += step;
                if (next < 0 || next >= Count()) break;
                bound = i;
                const Row &previous = mRows[filled], &row = mRows[next];
                if ((step > 0 ? row.first - previous.last : previous.first - row.last) > widestGap) break;
                filled = next;
            }
            return bound;
        });
    }
    // The same for a code without empty rows. A single mark at the end doesn't make a row.
    Band FindDenseBand() {
        return FindBand([&](int peak, int step) {
            int bound = peak;
            bool isAfterSingle = false;
            for (int i = peak + step; i >= 0 && i < Count() && mRows[i].count > 0; i += step) {
                isAfterSingle = !isAfterSingle && mRows[i].count < 2;
                if (!isAfterSingle) bound = i;
            }
            return bound;
        });
    }

    // Full rows inside the band, empty ones outside.
    bool IsClean(const Band& band) const {
        constexpr int kFull = 4;
        for (int i = 0; i < Count(); ++i) {
            const bool isInside = i >= band.low && i < band.high;
            if (isInside ? mRows[i].count < kFull : mRows[i].count > 0) return false;
        }
        return true;
    }

private:
    struct Row {
        int count = 0, first = 0, last = 0;
    };
    int Count() const { return static_cast<int>(mRows.size()); }

    template <class FindBound>
    Band FindBand(FindBound findBound) {
        constexpr int kLeastMarks = 3, kLeastRows = 3;
        for (;;) {
            const auto peak = std::max_element(mRows.begin(), mRows.end(),
                                               [](const Row& a, const Row& b) { return a.count < b.count; });
            if (peak == mRows.end() || peak->count < kLeastMarks) return {};
            const int at = static_cast<int>(peak - mRows.begin());
            const Band band{findBound(at, -1), findBound(at, 1) + 1};
            if (band.Width() >= kLeastRows) return band;
            peak->count = 0;
        }
    }

    std::vector<Row> mRows;
};

OVQuadPoints ZoneCornersFromBands(const Projection& a, const Band& bandA, const Projection& b, const Band& bandB) {
    const Projection::Line aLow = a.LineAt(bandA.low), aHigh = a.LineAt(bandA.high);
    const Projection::Line bLow = b.LineAt(bandB.low), bHigh = b.LineAt(bandB.high);
    return {Projection::Cross(aLow, bHigh), Projection::Cross(aLow, bLow), Projection::Cross(aHigh, bLow),
            Projection::Cross(aHigh, bHigh)};
}

int GetQuietZone(const MarkMatrixLocatorContext& context) {
    constexpr int kUsual = 4, kMost = 1000;  // wider than any page; settings may ask for more than an int can scale
    const uint64_t format = context.IsDotCode() ? BF_DOTCODE : BF_DATAMATRIX;
    const LVX_BarcodeFormatSpecification* specification =
        context.taskSetting ? context.taskSetting->FindFormatSpecification(format) : nullptr;
    return specification ? std::min(specification->GetMinQuietZoneWidth(), kMost) : kUsual;
}

// Corners around the marks' rows; false without any.
bool FitQuad(const MarkMatrixLocatorContext& context, const std::vector<OVPoint_<int>>& marks,
             const std::vector<int>& entries, const OVRect_<int>& box, const CodeAreaRefinedBounds& zone,
             const int (&widths)[2], OVQuadPoints& corners) {
    constexpr int kManyRows = 40;
    const int quiet = GetQuietZone(context);
    const Projection acrossA(box, zone.directionA, widths[1]), acrossB(box, zone.directionB, widths[0]);
    const int right = box.x + box.width, bottom = box.y + box.height;
    RowHistogram rowsA(acrossA, marks, entries,
                       OV_Quad({box.x, box.y}, {right, box.y}, {right, bottom}, {box.x, bottom}));
    Band bandA = rowsA.FindRowBandExtent(widths[1] * quiet);
    if (bandA.Width() <= 0) return false;

    RowHistogram rowsB(acrossB, marks, entries,
                       OV_Quad(ZoneCornersFromBands(acrossA, bandA, acrossB, {0, acrossB.CountBins()})));
    Band bandB = rowsB.FindRowBandExtent(widths[0] * quiet);
    if (bandB.Width() <= 0) return false;
    // A long DotCode fills all its rows: an empty one ends it.
    if (context.IsDotCode() && bandB.Width() > kManyRows && rowsB.IsClean(bandB)) {
        const Band dense = rowsA.FindDenseBand();
        if (dense.Width() > 0) bandA = dense;
    }
    if (context.IsDotCode() && bandA.Width() > kManyRows && rowsA.IsClean(bandA)) {
        const Band dense = rowsB.FindDenseBand();
        if (dense.Width() > 0) bandB = dense;
    }
    corners = ZoneCornersFromBands(acrossA, bandA, acrossB, bandB);
    return true;
}

}  // namespace

void FitZoneQuadByProjection(const MarkMatrixLocatorContext& context, const MarkSizeClass& sizeClass,
                             std::vector<int> entries, const IndexRegion& region, CodeAreaRefinedBounds& zone) {
    constexpr int kMostRounds = 16;
    constexpr float kLeastArea = 25;
    constexpr size_t kFewMarks = 12;
    const IndexRegion cells = ToFinestLevel(context.index, region);
    const int side = context.index.GetBlockSide();
    const OVRect_<int> box(cells.firstColumn * side, cells.firstRow * side,
                           (cells.lastColumn - cells.firstColumn + 1) * side,
                           (cells.lastRow - cells.firstRow + 1) * side);
    int widths[2] = {zone.pitchA, zone.pitchB};
    if (context.IsDotCode()) {
        for (int& width : widths) width = (width + 1) / 2;
    }

    // Marks that the corners leave out change the rows, and these the corners.
    for (int round = 0; round < kMostRounds; ++round) {
        OVQuadPoints corners;
        if (!FitQuad(context, sizeClass.marks, entries, box, zone, widths, corners)) return;
        OV_Quad quad(corners);
        if ((context.IsDotCode() && quad.GetArea() < kLeastArea) || corners == zone.vertices) return;
        zone.vertices = corners;
        quad.ExpandQuad((widths[0] + widths[1]) / 2);
        std::erase_if(entries,
                      [&](int entry) { return quad.CalcPointPositionRelation(sizeClass.marks[entry]) != QPR_INSIDE; });
        if (entries.size() <= kFewMarks) return;
    }
}

}  // namespace orvane::lvx
