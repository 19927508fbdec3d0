/*
 * Replaces the rough corners of a square code by the crossings of four border lines traced in the
 * binary image. Side i runs from corner i to corner i + 1, so corner i is where sides i - 1 and i
 * meet. Sides that touch a finder pattern are traced first, because their ends supply the estimate
 * from which the remaining sides are traced. If two neighbouring sides give no crossing, the
 * corners passed in come back unchanged.
 */
#include "localization/locators/patterns/code_corners.h"

#include "pipeline/geometry_helpers.h"
#include "platform/imaging/code_border.h"

namespace orvane::lvx {
namespace {

// The sides of a code, clockwise.
class CodeSides {
public:
    CodeSides(const OVMatrix& binary, const OVQuadPoints& corners, const bool (&hasFinderPattern)[4],
              double modulePixels)
        : mBinary(binary), mCorners(corners), mHasPattern(hasFinderPattern), mModule(modulePixels) {}

    OVQuadPoints Fit() {
        constexpr double kUnsureModules = 1.5;  // how far the sides without patterns may be off
        for (int side = 0; side < 4; ++side) {
            if (mHasPattern[side] || mHasPattern[Next(side)]) TraceFromPattern(side);
        }
        // Has to follow the first loop: it may read sides 0 and 3, which are traced there because
        // corner 0 has a pattern.
        const OVQuadPoints estimate = EstimateFarCorners();
        for (int side = 0; side < 4; ++side) {
            if (mHasPattern[side] || mHasPattern[Next(side)]) continue;
            const OV_LineSegmentEnhanced whole(estimate[side], estimate[Next(side)]);
            mSides[side] = TraceCodeBorder(mBinary, whole, LSTD_RIGHT, mModule, whole.GetRealLength(),
                                           {kUnsureModules, kUnsureModules});
        }
        OVQuadPoints fitted;
        for (int i = 0; i < 4; ++i) {
            if (!Cross(Previous(i), i, fitted[i])) return mCorners;
        }
        return fitted;
    }

private:
    static int Next(int i) { return (i + 1) % 4; }
    static int Previous(int i) { return (i + 3) % 4; }

    // With patterns at both ends the whole side is nearly known.
    void TraceFromPattern(int side) {
        constexpr double kPatternModules = 7;
        // The trace starts at an end that has a pattern. If that is the side's second corner, the
        // segment is swapped, and right becomes left so that the search stays on the same side of
        // the border.
        const bool isForward = mHasPattern[side];
        OV_LineSegmentEnhanced known(mCorners[side], mCorners[Next(side)]);
        const double length = known.GetRealLength();
        if (!isForward) known.SwapVertices();
        if (!mHasPattern[side] || !mHasPattern[Next(side)]) {
            // With one pattern, just its 7 modules are kept: a side of 100 pixels with modules of
            // 3 is stretched by 21 - 100 = -79 to 21 pixels. The full length still goes to the
            // trace.
            known.StretchLength(LSPA_SECOND, kPatternModules * mModule - length, LSLTM_PIXELS);
        }
        mSides[side] = TraceCodeBorder(mBinary, known, isForward ? LSTD_RIGHT : LSTD_LEFT, mModule, length);
    }

    bool Cross(int sideA, int sideB, OVPoint_<int>& corner) const {
        constexpr float kMostOutside = 0.1f;  // image sizes
        return CalcLinesIntersection(mSides[sideA], mSides[sideB], corner, mBinary.GetCols(), mBinary.GetRows(),
                                     kMostOutside);
    }

    // Where the traced sides end.
    OVQuadPoints EstimateFarCorners() const {
        OVQuadPoints estimate = mCorners;
        for (int i : {1, 3}) {
            if (!mHasPattern[i]) estimate[i] = mSides[i == 1 ? 0 : 3].GetEndPoint();
        }
        if (mHasPattern[1] != mHasPattern[3]) {
            estimate[2] = mSides[mHasPattern[1] ? 1 : 2].GetEndPoint();
        } else if (!mHasPattern[1]) {
            // No side was traced towards corner 2, so it completes a parallelogram: (10,10),
            // (50,12) and (8,50) at 0, 1 and 3 give (48,52).
            estimate[2] = {estimate[1].x + estimate[3].x - estimate[0].x,
                           estimate[1].y + estimate[3].y - estimate[0].y};
        }
        return estimate;
    }

    const OVMatrix& mBinary;
    const OVQuadPoints mCorners;
    // A reference like the image, so the object must not outlive the arguments it was made from.
    const bool (&mHasPattern)[4];
    const double mModule;
    OV_LineSegment mSides[4];
};

}  // namespace

OVQuadPoints FitCodeCorners(const OVMatrix& binary, const OVQuadPoints& corners, const bool (&hasFinderPattern)[4],
                            double modulePixels) {
    return CodeSides(binary, corners, hasFinderPattern, modulePixels).Fit();
}

}  // namespace orvane::lvx
