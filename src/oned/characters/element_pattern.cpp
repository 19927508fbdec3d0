#include "oned/characters/element_pattern.h"

#include <utility>

#include "platform/imaging/ink.h"

namespace orvane::lvx {

std::vector<SegmentInfo> GetRunsAlong(const OVMatrix& image, const OV_LineSegment& line, int firstColour) {
    OV_BinaryImageProbeLine::ParameterObject settings(&image, line);
    settings.firstColour = firstColour;
    return std::move(OV_BinaryImageProbeLine(settings, 0).GetSegmentInfoVector());
}

OV_LineSegmentEnhanced GetInkSpan(const std::vector<SegmentInfo>& runs) {
    const bool beginsWithPaper = runs.front().colour == kPaper && runs.size() > 1;
    const bool endsWithPaper = runs.back().colour == kPaper && runs.size() > 1;
    const SegmentInfo &first = runs[beginsWithPaper ? 1 : 0], &last = runs[runs.size() - (endsWithPaper ? 2 : 1)];
    return {{first.startX, first.startY}, {last.endX, last.endY}};
}

ElementPattern::ElementPattern(std::vector<SegmentInfo> elements) : mElements(std::move(elements)) {}

int ElementPattern::CompareTo(const ElementPattern& other, float countTolerance) const {
    constexpr float kWidthTolerance = 0.2f;
    if (mElements.empty() || other.mElements.empty()) return 0;
    return OV_BinaryImageProbeLine::GetSimilarityScoreForSegmet(mElements, other.mElements, countTolerance,
                                                                kWidthTolerance, 2);
}

}  // namespace orvane::lvx
