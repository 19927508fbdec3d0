#pragma once

#include "oned/characters/element_pattern.h"
#include "oned/oned_decoder_base.h"

namespace orvane::lvx {

// A line over the bars of a code, moved across them for as long as it crosses the same ones.
class SlidingLine {
public:
    // `countTolerance`: by how much the number of elements may change, as a share. `firstColour`: 2 = any.
    SlidingLine(const OVMatrix* image, const OV_LineSegmentEnhanced& line, float countTolerance, int firstColour = 2);

    // Steps on, halving the step whenever the bars are lost, until it is below the least one. Tells whether it moved.
    bool Slide(int direction, int& step, int leastStep);
    // The same for a code that may lean: the line is turned as the upper or the lower edge of the area stands,
    // whichever lets it get farther.
    bool SlideOut(int direction, int step, int leastStep, const LVX_CodeArea& area);
    void CompareTurned(double degrees);                   // with what the line crosses turned at its first place
    int CompareAt(int direction, double distance) const;  // 0..100

    const OV_LineSegmentEnhanced& GetLine() const { return mLine; }

private:
    ElementPattern Probe(const OV_LineSegmentEnhanced& line) const;

    const OVMatrix* mImage;
    OV_LineSegmentEnhanced mFirstPlace, mLine;
    float mCountTolerance;
    int mFirstColour;
    ElementPattern mReference;
};

// Corners of a code that was read along two lines which the caller had found.
void LocateCornersByGivenLines(const LVXOnedDecoderBase& decoder, OVQuadPoints& corners, bool reversed, bool isDataBar);

// By how many degrees a nearly level line is tilted, whichever way it runs; 0 for any other.
double GetSmallTilt(const OV_LineSegment& line);

// The corners begin where the code is read from.
OVQuadPoints InReadingOrder(const OVQuadPoints& corners, bool reversed);

}  // namespace orvane::lvx
