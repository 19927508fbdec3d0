#include <algorithm>
#include <cmath>

#include "oned/results/result_corners.h"

namespace orvane::lvx {

SlidingLine::SlidingLine(const OVMatrix* image, const OV_LineSegmentEnhanced& line, float countTolerance,
                         int firstColour)
    : mImage(image), mFirstPlace(line), mLine(line), mCountTolerance(countTolerance), mFirstColour(firstColour) {
    mReference = Probe(line);
}

ElementPattern SlidingLine::Probe(const OV_LineSegmentEnhanced& line) const {
    if (!mImage || mImage->empty()) return {};
    return ElementPattern(GetRunsAlong(*mImage, line, mFirstColour));
}

int SlidingLine::CompareAt(int direction, double distance) const {
    OV_LineSegmentEnhanced line = mLine;
    line.TranslateBasedOnDirection(direction, distance);
    return Probe(line).CompareTo(mReference, mCountTolerance);
}

bool SlidingLine::Slide(int direction, int& step, int leastStep) {
    constexpr int kLeastSimilarity = 75;
    bool hasMoved = false;
    int moves = mImage ? mImage->GetCols() + mImage->GetRows() : 0;  // no line stays in the image for longer
    while (step >= std::max(leastStep, 1) && moves-- > 0) {
        if (CompareAt(direction, step) < kLeastSimilarity) {
            step /= 2;
            continue;
        }
        mLine.TranslateBasedOnDirection(direction, step);
        hasMoved = true;
    }
    return hasMoved;
}

void SlidingLine::CompareTurned(double degrees) {
    OV_LineSegmentEnhanced turned = mFirstPlace;
    turned.Rotate(LSPA_MIDDLE, degrees);
    mReference = Probe(turned);
}

int GetSmallTilt(int angle) {
    constexpr int kLeast = 2, kMost = 5;
    const int tilt = (angle + 90) % 180 - 90;
    return std::abs(tilt) >= kLeast && std::abs(tilt) <= kMost ? tilt : 0;
}

OVQuadPoints InReadingOrder(const OVQuadPoints& corners, bool reversed) {
    return reversed ? OVQuadPoints{corners[2], corners[3], corners[0], corners[1]} : corners;
}

void LocateCornersByGivenLines(const LVXOnedDecoderBase& decoder, OVQuadPoints& corners, bool reversed,
                               bool isDataBar) {
    constexpr float kCountTolerance = 0.25f;
    const LVX_CodeArea* area = decoder.GetCodeArea();
    if (decoder.mScanRows.size() < 2) {
        if (area) corners = InReadingOrder(area->GetVertices(), reversed);
        return;
    }
    const LVXOnedRowDecoder &firstRow = *decoder.mScanRows[0], &secondRow = *decoder.mScanRows[1];
    // Both lines have the outside of the code on the same hand.
    OV_LineSegmentEnhanced first(firstRow.mStartPoint, firstRow.mEndPoint);
    OV_LineSegmentEnhanced second(secondRow.mEndPoint, secondRow.mStartPoint);
    const long distance = std::lround(std::abs(first.CalcDistanceToPoint(second.GetMidPoint())));
    const int leastStep = std::min(static_cast<int>(std::lround(0.05 * distance)), 2);
    if (leastStep == 0) {
        if (!area) return;
        const OVPoint_<int> ends[] = {first.GetStartPoint(), first.GetEndPoint(), second.GetStartPoint(),
                                      second.GetEndPoint()};
        corners = InReadingOrder(area->GetVertices(), reversed && !isDataBar);
        for (int i = 0; i < 4; ++i) corners[i].x = ends[i].x;
        if (isDataBar) corners = InReadingOrder(corners, reversed);
        return;
    }
    const int outward = reversed && !isDataBar ? LSTD_RIGHT : LSTD_LEFT;
    for (OV_LineSegmentEnhanced* line : {&first, &second}) {
        SlidingLine sliding(decoder.GetImage(), *line, kCountTolerance);
        int step = static_cast<int>(std::lround(0.4 * distance));
        sliding.Slide(outward, step, leastStep);
        *line = sliding.GetLine();
    }
    const OVQuadPoints outline{first.GetStartPoint(), first.GetEndPoint(), second.GetStartPoint(),
                               second.GetEndPoint()};
    if (reversed && !isDataBar) {
        corners = {outline[3], outline[2], outline[1], outline[0]};
    } else {
        corners = InReadingOrder(outline, reversed);
    }
}

}  // namespace orvane::lvx
