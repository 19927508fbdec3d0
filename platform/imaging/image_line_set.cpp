#include "platform/imaging/image_line_set.h"

#include <algorithm>
#include <tuple>

namespace orvane {
namespace {

struct PlacedEnd {
    int32_t contour;
    ContourChain::LineEnd end;
};

std::vector<PlacedEnd> SortEndsByPlace(const std::vector<OV_ContourLine>& lines) {
    std::vector<PlacedEnd> ends;
    ends.reserve(2 * lines.size());
    for (int32_t line = 0; line < static_cast<int32_t>(lines.size()); ++line) {
        int start, end;
        lines[line].GetStartEndIndexsOfContour(start, end);
        ends.push_back({lines[line].GetStartContourId(), {start, -1, line}});
        ends.push_back({lines[line].GetEndContourId(), {end, line, -1}});
    }
    std::sort(ends.begin(), ends.end(), [](const PlacedEnd& a, const PlacedEnd& b) {
        return std::tie(a.contour, a.end.point, a.end.ending) < std::tie(b.contour, b.end.point, b.end.ending);
    });
    return ends;
}

}  // namespace

void OVImgLineSet::TakeLines(std::vector<OV_ContourLine> lines) {
    mLines = std::move(lines);
    mChains.clear();
    mLineEnds.clear();
    {
        const std::lock_guard lock(mIndexMutex);
        mIndexes.clear();
    }
    if (!mContours) return;

    const std::vector<PlacedEnd> ends = SortEndsByPlace(mLines);
    mLineEnds.reserve(ends.size());  // the chains point into it
    const std::vector<ContourPoints>& contours = mContours->GetContourSet();
    mChains.reserve(contours.size());
    auto next = ends.begin();
    for (int32_t contour = 0; contour < static_cast<int32_t>(contours.size()); ++contour) {
        const size_t first = mLineEnds.size();
        for (; next != ends.end() && next->contour == contour; ++next) {
            const bool isSamePoint = mLineEnds.size() > first && mLineEnds.back().point == next->end.point;
            if (!isSamePoint) {
                mLineEnds.push_back(next->end);
            } else if (next->end.ending >= 0) {
                mLineEnds.back().ending = next->end.ending;
            } else {
                mLineEnds.back().starting = next->end.starting;
            }
        }
        mChains.emplace_back(static_cast<int>(contours[contour].size()),
                             std::span(mLineEnds).subspan(first, mLineEnds.size() - first));
    }
}

const OVRef<OVMatrix>& OVImgLineSet::GetBinaryImage() const {
    static const OVRef<OVMatrix> kNone;
    return mContours ? mContours->GetBinaryImage() : kNone;
}

const OVSpatialIndexOfLines* OVImgLineSet::GetSpatialIndexOfLines(int exponent) {
    const OVRef<OVMatrix>& image = GetBinaryImage();
    if (!image) return nullptr;
    const std::lock_guard lock(mIndexMutex);
    for (const auto& [builtExponent, index] : mIndexes) {
        if (builtExponent == exponent) return index.get();
    }
    const auto index = MakeOVRefOfObject<OVSpatialIndexOfLines>(image->GetRows(), image->GetCols(), exponent);
    PutLinesToSpatialIndex(*index, mLines, true);
    mIndexes.emplace_back(exponent, index);
    return index.get();
}

void PutLinesToSpatialIndex(OVSpatialIndexOfLines& index, const std::vector<OV_ContourLine>& lines, bool byLength) {
    if (index.noInsert) return;
    std::vector<OVPoint_<int>> cells;
    for (int line = 0; line < static_cast<int>(lines.size()); ++line) {
        const int highest = byLength ? index.CalcMaxInsertLevelByLen(lines[line].GetRealLength()) : 0;
        for (int level = 0; level <= highest; ++level) {
            index.CalcSpatialIndexsThroughLine(lines[line], cells, level);
            index.PutLineInfoToSpatailIndex(cells, lines[line].GetStartPoint(), lines[line].GetEndPoint(), line, level);
        }
    }
    index.holdsLines = true;
}

}  // namespace orvane
