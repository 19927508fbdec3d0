/*
 * Judges measured contours as bars and makes a CodeConnBlock of each one accepted, with BlockOf as
 * the common start. FindBar tests a single contour; AppendLightBars applies it to the holes of an
 * outline and keeps those that are many and agree in length. BarsWithCompany takes bars already
 * found, looks up their neighbours through BarPlaces and keeps those that stand among their like.
 * FindMarkedBlock and FindJaggedBar each judge a contour on their own. A contour's index is its
 * place in both the points and the borders of the scene.
 */
#include "platform/imaging/bar_blocks.h"

#include <algorithm>
#include <cmath>

#include "platform/base/infiniteline.h"
#include "platform/base/median.h"

namespace orvane {
namespace {

constexpr double kLeastLongBar = 10;  // shorter ones are bars of postal codes

// The short strokes of specks that stick to a bar lengthen its contour; the steps of a turned side do not.
bool HasStraightContour(const ContourMeasure& bar, std::size_t points) {
    // For an upright bar of 40 by 4 the box may be 7.6 wide, the greater of 1.9 * 4 and 4 + 3.5,
    // and the contour may have 2.16 * 44 + 4 = 99 points.
    const double width = bar.MeanWidth();
    // A diagonal step takes one point like a straight one, so a side at 45 degrees has only about
    // 0.71 points per pixel of its length.
    const double steepness = std::max(std::abs(bar.box.along.x), std::abs(bar.box.along.y));
    return bar.length >= 3 * width && bar.width <= std::max(1.9 * width, width + 3.5) &&
           static_cast<double>(points) <= 2.16 * (bar.length + width) * steepness + 4;
}

// The corners of a bar whose long sides lie at the median place of their points, so that a speck doesn't widen it.
std::array<RealPoint, 4> CornersWithoutSpecks(const LeastBox& box, ContourPoints contour) {
    std::vector<double> places[2];
    for (const OVPoint_<int>& p : contour) {
        const double place = (p.y - box.centre.y) * box.along.x - (p.x - box.centre.x) * box.along.y;
        places[place > 0].push_back(place);
    }
    if (places[0].empty() || places[1].empty()) return CornersAround(box, box.length / 2, box.width / 2);
    const double low = MedianOf(places[0]), high = MedianOf(places[1]);
    LeastBox narrowed = box;
    // The medians need not lie evenly about the axis, so the centre moves too: for -2 and 3 by
    // 0.5, with a half width of 2.5.
    narrowed.centre = box.At(0, (low + high) / 2);
    return CornersAround(narrowed, box.length / 2, (high - low) / 2);
}

int LongerSide(const TracedBorder& border) { return std::max(border.right - border.left, border.bottom - border.top); }

int RoundSide(double pixels) { return std::max(1, static_cast<int>(std::lround(pixels))); }

CodeConnBlock BlockOf(const ContourMeasure& measure, const std::array<RealPoint, 4>& corners) {
    CodeConnBlock block;
    block.contourIndex = measure.contour;
    block.vertices = RoundCorners(corners);
    block.centre = OV_Quad(block.vertices).GetCentralPoint();
    block.longSide = RoundSide(measure.length);
    block.shortSide = RoundSide(measure.MeanWidth());
    block.angle = CalcDegreesOfVector(measure.Across().x, measure.Across().y, 180);
    block.sideAngleOffset = -1;
    return block;
}

}  // namespace

// Directions repeat after 180 degrees: 175 and 5 differ by 170, which is a turn of 10.
int TurnBetween(int firstDegrees, int secondDegrees) {
    const int difference = std::abs(firstDegrees - secondDegrees) % 180;
    return std::min(difference, 180 - difference);
}

std::optional<Bar> FindBar(const ContourScene& scene, const ContourMeasure& measure) {
    constexpr double kLeastLength = 5, kLeastSlenderness = 1.5;
    const double width = measure.MeanWidth();
    if (measure.length < kLeastLength || measure.length < kLeastSlenderness * width) return std::nullopt;
    const ContourPoints contour = scene.points[measure.contour];
    // A box little wider than the mean width serves as it is. The slack is 1.5 up to a box width
    // of 6 and a quarter of the width beyond: 8 against a mean of 6.2 passes, while 8 against 5
    // must first show a straight contour.
    if (measure.width - width <= std::max(1.5, 0.25 * measure.width)) {
        return Bar{measure,
                   BlockOf(measure, CornersAround(measure.box, measure.box.length / 2, measure.box.width / 2))};
    }
    if (!HasStraightContour(measure, contour.size())) return std::nullopt;
    return Bar{measure, BlockOf(measure, CornersWithoutSpecks(measure.box, contour))};
}

// Short and stubby at once: 8 by 5 is small, 8 by 3 is not.
bool IsSmallBar(const Bar& bar) {
    return bar.measure.length < kLeastLongBar && bar.measure.length < 2 * bar.measure.MeanWidth();
}

std::optional<CodeConnBlock> FindMarkedBlock(const ContourScene& scene, const ContourMeasure& measure,
                                             const std::vector<StraightSide>& sides) {
    constexpr double kLeastContact = 0.86, kMostContactOpposite = 0.75, kLeastLength = 10;
    constexpr double kAsLong = 0.95;  // the chord over the jagged side may be a little longer
    double longestLength = 0;
    // Taken over all sides, also those with little contact, so that a short solid side can't win
    // beside a much longer one. With a longest of 100, a solid side of 96 passes and one of 94
    // doesn't.
    for (const StraightSide& side : sides) longestLength = std::max(longestLength, side.Length());
    const StraightSide* longest = nullptr;
    for (const StraightSide& side : sides) {
        const bool isSolid = side.contact >= kLeastContact && side.Length() >= kLeastLength;
        const bool isLongest = side.Length() >= kAsLong * longestLength;
        if (isSolid && isLongest && (!longest || side.Length() > longest->Length())) longest = &side;
    }
    if (!longest) return std::nullopt;

    const ContourPoints contour = scene.points[measure.contour];
    const double length = longest->Length(), depth = DepthBehind(contour, *longest);
    // The second case is for blobs that are wide across the side: in one of length 100, a side of
    // 60 will do with a depth of up to 108.
    const bool spansBlob = length >= 0.8 * measure.length || (length >= 0.5 * measure.length && depth <= 1.8 * length);
    // With as good a contact on the far side too, nothing would mark one side as the start of the
    // codewords.
    if (!spansBlob || ContactAtDepth(contour, *longest, depth) >= kMostContactOpposite) return std::nullopt;

    const RealPoint along = longest->Direction(), inward(-along.y * depth, along.x * depth);
    const RealPoint &start = longest->start, &end = longest->end;
    CodeConnBlock block = BlockOf(measure, {end, RealPoint(end.x + inward.x, end.y + inward.y),
                                            RealPoint(start.x + inward.x, start.y + inward.y), start});
    // The edge from the fourth corner back to the first is the solid side; the order of the
    // corners above must stay in step with this.
    block.sideIndex = 3;
    block.longSide = RoundSide(length);
    block.shortSide = RoundSide(depth + 1);
    block.angle = CalcDegreesOfVector(along.x, along.y, 180);
    return block;
}

std::optional<CodeConnBlock> FindJaggedBar(const ContourScene& scene, const ContourMeasure& measure) {
    const double width = measure.MeanWidth();
    const bool isSlender = measure.length >= 3 * width && measure.width <= 0.5 * measure.length;
    // Steps in the sides add points, so more are allowed than in HasStraightContour: a bar of 60
    // by 6 may have 178.
    const bool isSmooth = static_cast<double>(scene.points[measure.contour].size()) <= 2.7 * (measure.length + width);
    const TracedBorder& border = scene.borders[measure.contour];
    const bool hasHole = border.enclosedPixels > border.inkPixels;
    if (!isSlender || !isSmooth || hasHole) return std::nullopt;
    return BlockOf(measure, CornersAround(measure.box, measure.box.length / 2, measure.box.width / 2));
}

void AppendLightBars(const ContourScene& scene, std::vector<CodeConnBlock>& blocks) {
    constexpr int kLeastBars = 6;
    // Filled in a pass of its own, since the complete count of an outline is needed before the
    // first of its holes can be judged.
    std::vector<int32_t> holesOf(scene.borders.size(), 0);
    std::vector<bool> isCell(scene.borders.size(), false);  // of a table: a hole with print of its own
    for (const TracedBorder& border : scene.borders) {
        if (border.parent < 0) continue;
        if (border.IsHole()) {
            ++holesOf[border.parent];
        } else if (LongerSide(border) >= kLeastLongBar) {
            // The parent of an outline is the hole it lies in. Shorter print is passed over, so
            // that a speck doesn't rule out a light bar.
            isCell[border.parent] = true;
        }
    }
    // Holes follow their outline, but those of several blobs mix.
    std::vector<std::pair<int32_t, Bar>> barsByOutline;
    for (int32_t i = 0; i < static_cast<int32_t>(scene.borders.size()); ++i) {
        const TracedBorder& border = scene.borders[i];
        if (!border.IsHole() || border.parent < 0 || holesOf[border.parent] < kLeastBars || isCell[i]) continue;
        // Spares measuring small holes and loses no bar: one of length 10 at 45 degrees still
        // spans about 7 in x and y.
        if (LongerSide(border) < kLeastLongBar / 2) continue;
        const std::optional<Bar> bar = FindBar(scene, MeasureContour(scene, i));
        if (!bar || bar->measure.length < std::max(kLeastLongBar, 3 * bar->measure.MeanWidth())) continue;
        barsByOutline.emplace_back(border.parent, *bar);
    }
    // The loop below ends a group where the outline changes, so the holes of one outline must
    // stand together.
    std::stable_sort(barsByOutline.begin(), barsByOutline.end(),
                     [](const auto& a, const auto& b) { return a.first < b.first; });

    for (auto first = barsByOutline.begin(); first != barsByOutline.end();) {
        const auto last =
            std::find_if(first, barsByOutline.end(), [&](const auto& entry) { return entry.first != first->first; });
        std::vector<double> lengths;
        for (auto entry = first; entry != last; ++entry) lengths.push_back(entry->second.measure.length);
        // A few odd holes hardly move the median. At 50, lengths from 40 to 60 are typical, and
        // six of these are needed, as holes have dropped out since the first count.
        const double median = MedianOf(lengths);
        const auto isTypical = [=](const auto& entry) {
            return std::abs(entry.second.measure.length - median) <= 0.2 * median;
        };
        if (std::count_if(first, last, isTypical) >= kLeastBars) {
            for (auto entry = first; entry != last; ++entry) {
                if (!isTypical(*entry)) continue;
                blocks.push_back(entry->second.block);
                blocks.back().kindFlag = 0;
            }
        }
        first = last;
    }
}

BarPlaces::BarPlaces(const ContourScene& scene, const std::vector<Bar>& bars)
    : mWidth(scene.binary.GetCols()), mHeight(scene.binary.GetRows()) {
    constexpr int kCellExponent = 6;
    mIndex = MakeOVRefOfObject<OVSpatialIndexOfPolygons>(mHeight, mWidth, kCellExponent);
    for (const Bar& bar : bars) {
        if (bar.measure.length < std::max(kLeastLongBar, 2 * bar.measure.MeanWidth())) continue;
        // The index holds places in mBars, not in `bars`, as short bars are left out. The pointers
        // lead into `bars`, which must outlive this object and not be reallocated.
        mIndex->InsertCentralPointOfPolygonsToSpatialIndex(bar.block.centre, static_cast<int>(mBars.size()));
        mBars.push_back(&bar);
    }
}

void BarPlaces::FindNear(const OV_Quad& area, std::vector<const Bar*>& found) const {
    found.clear();
    std::vector<OVPoint_<int>> cells;
    // Rastered at the block exponent of the index, so these are its cells. Whole cells are
    // searched, so callers get bars outside of the area too and must test them.
    area.GetAllPixels(cells, PIXELATE_COVERED, mIndex->GetBlockExponent(), mWidth, mHeight);
    for (const OVPoint_<int>& cell : cells) {
        for (int bar : mIndex->GetCell(cell.y, cell.x)) found.push_back(mBars[bar]);
    }
}

std::vector<CodeConnBlock> BarsWithCompany(const ContourScene& scene, const std::vector<Bar>& bars) {
    constexpr int kLeastCompany = 3, kLargestTurn = 12;
    constexpr double kReadingReach = 2, kAcrossReach = 0.3, kLengthTolerance = 0.2;
    const BarPlaces places(scene, bars);
    std::vector<CodeConnBlock> accompanied;
    std::vector<const Bar*> near;
    for (const Bar* bar : places.GetBars()) {
        const double length = bar->measure.length;
        const RealPoint along = bar->measure.box.along, centre = bar->measure.box.centre;
        // For a bar of 50, another counts when it is 40 to 60 long and its centre lies at most 15
        // off along the bar and 100 across it. Company need not be mutual: 40 suits a bar of 50,
        // but 50 doesn't suit one of 40.
        const auto isCompany = [&](const Bar* other) {
            const double dx = other->measure.box.centre.x - centre.x, dy = other->measure.box.centre.y - centre.y;
            return other != bar && std::abs(other->measure.length - length) <= kLengthTolerance * length &&
                   TurnBetween(other->block.angle, bar->block.angle) <= kLargestTurn &&
                   std::abs(dx * along.x + dy * along.y) <= kAcrossReach * length &&
                   std::abs(dy * along.x - dx * along.y) <= kReadingReach * length;
        };
        // Half sides with the same reach as isCompany tests; a smaller area here would miss
        // company.
        const auto corners = CornersAround(bar->measure.box, kAcrossReach * length, kReadingReach * length);
        places.FindNear(OV_Quad(RoundCorners(corners)), near);
        if (std::count_if(near.begin(), near.end(), isCompany) >= kLeastCompany) accompanied.push_back(bar->block);
    }
    return accompanied;
}

}  // namespace orvane
