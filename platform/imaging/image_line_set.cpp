#include "platform/imaging/image_line_set.h"

#include <algorithm>

namespace orvane {

void OVImgLineSet::TakeLines(std::vector<OV_ContourLine> lines) {
    mLines = std::move(lines);
    {
        const std::lock_guard lock(mIndexMutex);
        mIndexes.clear();
    }
    BuildChains();
}

void OVImgLineSet::BuildChains() {
    mChains.clear();
    mLineEnds.clear();
    if (!mContours) return;
    mLineEnds.reserve(2 * mLines.size());  // the chains point into it
    const std::vector<ContourPoints>& contours = mContours->GetContourSet();
    mChains.reserve(contours.size());
    int32_t line = 0;
    for (int32_t contour = 0; contour < static_cast<int32_t>(contours.size()); ++contour) {
        const size_t first = mLineEnds.size();
        for (; line < static_cast<int32_t>(mLines.size()) && mLines[line].GetStartContourId() == contour; ++line) {
            int start, end;
            mLines[line].GetStartEndIndexsOfContour(start, end);
            mLineEnds.push_back({start, -1, line});
            mLineEnds.push_back({end, line, -1});
        }
        MergeEndsAtOnePoint(first);
        mChains.emplace_back(static_cast<int>(contours[contour].size()),
                             std::span(mLineEnds).subspan(first, mLineEnds.size() - first));
    }
}

void OVImgLineSet::MergeEndsAtOnePoint(size_t first) {
    std::sort(mLineEnds.begin() + first, mLineEnds.end(),
              [](const ContourChain::LineEnd& a, const ContourChain::LineEnd& b) { return a.point < b.point; });
    size_t last = first;
    for (size_t i = first + 1; i < mLineEnds.size(); ++i) {
        if (mLineEnds[i].point != mLineEnds[last].point) {
            mLineEnds[++last] = mLineEnds[i];
            continue;
        }
        mLineEnds[last].ending = std::max(mLineEnds[last].ending, mLineEnds[i].ending);
        mLineEnds[last].starting = std::max(mLineEnds[last].starting, mLineEnds[i].starting);
    }
    if (first < mLineEnds.size()) mLineEnds.resize(last + 1);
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
