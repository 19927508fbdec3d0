#include "oned/results/databar_sides.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "platform/base/median.h"
#include "platform/imaging/ink.h"
#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

using Points = std::vector<OVPoint_<int>>;

constexpr int kCharacterElements = 8, kGuardElements = 2;
// How many elements of the symbol stand before its first finder and behind its last one.
std::pair<int, int> CountOuterElements(const LVXOnedDecoderBase& decoder) {
    const std::vector<int>& sequence = decoder.mUnitSequence;
    // Where a row is known by its outermost characters, nothing but the guards is left.
    if (decoder.mBarcodeFormat == BF_GS1_DATABAR_LIMITED || sequence.empty()) return {kGuardElements, kGuardElements};
    const bool endsWithFinder = decoder.mBarcodeFormat == BF_GS1_DATABAR_EXPANDED &&
                                decoder.mUnits[sequence.back()].mCandidates[0].mElementCount == kFinderElements;
    return {kCharacterElements + kGuardElements, (endsWithFinder ? 0 : kCharacterElements) + kGuardElements};
}

// The outer end of the last bar that stands at most `reach` elements away.
bool FindOuterBar(const LVXOnedRowDecoder& row, int element, int reach, int step, bool isStacked, OVPoint_<int>& end) {
    const int count = static_cast<int>(row.mElements.size());
    const int outermost = element + step * reach;
    const auto isBar = [&](int i) { return i >= 0 && i < count && row.mElements[i].colour != kPaper; };
    const bool endsWithSpace = !isBar(outermost);
    const int outer = endsWithSpace ? outermost - step : outermost;
    if (!isBar(outer)) return false;
    const SegmentInfo& bar = row.mElements[outer];
    end = {bar.endX, bar.endY};
    OVPoint_<int> inner(bar.startX, bar.startY);
    if (step < 0) std::swap(end, inner);
    // Of two printed rows one ends with a bar where the other one has a space of the same width.
    if (isStacked && endsWithSpace) end = end * 2 - inner;
    return true;
}

OVPoint_<int> MedianOf(Points::iterator first, Points::iterator end) {
    const auto middle = first + (end - first) / 2;
    std::nth_element(first, middle, end, [](const auto& a, const auto& b) { return a.y < b.y; });
    const int y = middle->y;
    std::nth_element(first, middle, end, [](const auto& a, const auto& b) { return a.x < b.x; });
    return {middle->x, y};
}

struct RowEnds {
    OVPoint_<int> left, right;
    int Width() const { return right.x - left.x; }
};

// A finder pattern in the next code may pass for the last one of some rows.
void DropRowsOfOtherWidth(std::vector<RowEnds>& rows) {
    constexpr float kTolerance = 0.05f;
    if (rows.empty()) return;
    std::vector<int> widths;
    for (const RowEnds& row : rows) widths.push_back(row.Width());
    const int usual = orvane::MedianOf(widths);
    std::erase_if(rows, [usual](const RowEnds& row) {
        return std::abs(row.Width() - usual) > kTolerance * static_cast<float>(usual);
    });
}

// Through the middle of the upper points and that of the lower ones. Points too close together tell nothing of the
// slant; the line then stands square to the lower edge of the code area.
void FitSide(Points& points, const OV_LineSegment& lowerEdge, OV_LineSegmentEnhanced& side) {
    constexpr float kLeastShare = 0.3f;  // of the side
    if (points.empty()) return;
    std::sort(points.begin(), points.end(), [](const auto& a, const auto& b) { return a.y < b.y; });
    const auto half = static_cast<std::ptrdiff_t>((points.size() + 1) / 2);
    const OVPoint_<int> lower = MedianOf(points.end() - half, points.end());
    const OVPoint_<int> upper = MedianOf(points.begin(), points.begin() + half);
    if (upper.DistanceTo(lower) >= kLeastShare * side.GetRealLength()) {
        side = {upper, lower};
        return;
    }
    const OVPoint_<int> middle = MedianOf(points.begin(), points.end());
    const OVPoint_<int> along = lowerEdge.GetEndPoint() - lowerEdge.GetStartPoint();
    side = {middle, middle + OVPoint_<int>(-along.y, along.x)};
}

}  // namespace

DataBarSides::DataBarSides(const LVXOnedDecoderBase& decoder, const LVXOnedDecoderBase::Rows& rows)
    : left(decoder.mSource.area->GetEdges()[3]), right(decoder.mSource.area->GetEdges()[1]) {
    if (left.GetMidPoint().x > right.GetMidPoint().x) std::swap(left, right);
    const auto [before, behind] = CountOuterElements(decoder);
    const bool isStacked = (decoder.mBarcodeFormat & kStackedDataBarFormats) != 0;
    std::vector<RowEnds> ends;
    for (const OVRef<LVXOnedRowDecoder>& row : rows) {
        OVPoint_<int> start, end;
        if (row->mStartUnit < 0 || row->mStopUnit < 0) continue;
        if (!FindOuterBar(*row, decoder.mUnits[row->mStartUnit].mFirstElement, before, -1, isStacked, start)) continue;
        if (!FindOuterBar(*row, decoder.mUnits[row->mStopUnit].mLastElement, behind, 1, isStacked, end)) continue;
        if (start.x > end.x) std::swap(start, end);
        ends.push_back({start, end});
    }
    DropRowsOfOtherWidth(ends);
    Points leftEnds, rightEnds;
    for (const RowEnds& row : ends) {
        leftEnds.push_back(row.left);
        rightEnds.push_back(row.right);
    }
    const OV_LineSegment& lowerEdge = decoder.mSource.area->GetEdges()[2];
    FitSide(leftEnds, lowerEdge, left);
    FitSide(rightEnds, lowerEdge, right);
}

}  // namespace orvane::lvx
