/*
 * Finds the border of a code near a given line in a binary image. DetectEdge runs an EdgeSearch,
 * which repeats one cycle: move the line, evaluate the ink beside it, then choose the next step
 * and turn. Large steps lead to the border, halved ones close in once it has been crossed, and
 * turns in place correct the direction. The best-scoring line may replace the last one in the end,
 * and DetectEdge then decides whether the result counts as confirmed.
 */
#include "main/lvx_barcodezoneformatdetection/edges/pixel_bound_detector.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "main/lvx_barcodezoneformatdetection/edges/edge_line_evaluation.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

// Zero counts as positive, so a step made from the result is never 0.
int SignOf(int value) { return value < 0 ? -1 : 1; }

// Walks one line outward or inward in large steps until it has crossed the border, then back and forth in ever
// smaller ones, and turns it into the border's direction.
class EdgeSearch {
public:
    EdgeSearch(const OVMatrix& image, const OV_LineSegmentEnhanced& line, int sideCode, int baseStep)
        : mImage(image), mSideCode(sideCode), mAxis(sideCode < 2 ? 1 : 0), mOutward(sideCode & 1 ? 1 : -1) {
        // A horizontal line from x 60 to 239 with baseStep 0 has length 179. That gives a base
        // step of 17, a slow-down after 51 pixels, a tilt step of 3 and a width excess of 35.
        for (int i = 0; i < 2; ++i) mEnds[i] = {double(line.GetVertex(i).x), double(line.GetVertex(i).y)};
        const double along = mEnds[1][1 - mAxis] - mEnds[0][1 - mAxis], across = mEnds[1][mAxis] - mEnds[0][mAxis];
        mSlope = along == 0 ? 0 : across / along;

        const int length = MathUtils::truncate(std::abs(along)), width = MathUtils::truncate(std::abs(across));
        mLargestWidthExcess = std::max(3, MathUtils::truncate(0.2 * length)) + std::max(0, width - length);
        mBaseStep = baseStep >= 1 ? baseStep : std::max(2, length / 10);
        mSlowDownTravel = std::min(3 * int64_t{mBaseStep}, int64_t{MathUtils::truncate(0.35 * length)});
        mTiltStep = std::clamp(MathUtils::truncate(0.02 * length), 1, 5);
        // A search that can't even make its first move answers the given line.
        mBest.line = mCurrent.line = line;
    }

    EdgeLineEvaluation Run() {
        while (Pass()) {
        }
        if (BestIsBetter()) mResult = mBest;
        return mResult;
    }

private:
    enum class Crossing { kNone, kInside, kOutside };  // where a pass left the line, unless it is being turned

    // False when the search has ended; then the result is set.
    bool Pass() {
        if (!MoveLine()) return EndWith(mCurrent);
        mCurrent = EvaluateEdgeLine(mImage, mLine, mSideCode);
        int tilt = mCurrent.tilt;
        if (mIsFirstPass) mStartedOutside = mCurrent.place == EdgePlace::kOutsideCode;
        mIsFirstPass = false;

        if (mCurrent.place == EdgePlace::kOnBorder) {
            if (SettlesOnBorder(tilt)) return EndWith(mCurrent);
        } else {
            const bool isOutside = mCurrent.place == EdgePlace::kOutsideCode;
            mMovesOutward = !isOutside;
            mIsTurning = false;
            mCrossing = isOutside ? Crossing::kOutside : Crossing::kInside;
            mHasCrossed = mHasCrossed || isOutside != mStartedOutside;
        }
        // Runs only once steps are down to one pixel, and may replace the tilt that the evaluation
        // gave.
        if (mUnitSteps > 0 && SettlesBetweenRows(tilt)) return EndWith(mCurrent);
        constexpr int kMostTurns = 15;
        if (mUnitSteps > (mStartedOutside ? 30 : 25) || mTurns > kMostTurns) return EndWith(mCurrent);

        ChooseNextStep();
        // Stored only now, as the tests above compare this pass with the one before.
        mLastCrossing = mCrossing;
        mLastImbalance = InnerImbalance();
        if (mCurrent.Score() > mBestScore) {
            mBestScore = mCurrent.Score();
            mBest = mCurrent;
        }
        ChooseNextTilt(tilt);
        return !RunsThroughSolidInk();
    }

    bool EndWith(const EdgeLineEvaluation& evaluation) {
        mResult = evaluation;
        return false;
    }

    float InnerImbalance() const { return std::abs(mCurrent.inner.secondHalf - mCurrent.inner.firstHalf); }

    // False when the line can't go there; the border of the image may stop it a few times.
    bool MoveLine() {
        constexpr int kMostClips = 4;
        const int size[2] = {mImage.GetCols(), mImage.GetRows()};
        const int step = mOutward * mStep;
        OVPoint_<int> points[2];
        bool isClipped = false;
        for (int i = 0; i < 2; ++i) {
            // A positive tilt moves the start outward and the end inward by the same amount, which
            // turns the line about its middle.
            mEnds[i][mAxis] += step + (i == 0 ? mTilt : -mTilt) * mOutward;
            // Shifting along the line as well, by the slope, makes the move run at right angles to
            // the given line.
            mEnds[i][1 - mAxis] -= step * mSlope;
            for (int axis = 0; axis < 2; ++axis) {
                const int coordinate = MathUtils::truncate(mEnds[i][axis] + 0.5);
                points[i][axis] = std::clamp(coordinate, 0, size[axis] - 1);
                if (points[i][axis] == coordinate) continue;
                // The clipped place is kept, so the next move starts from the image's border. A
                // pass counts as one clip even if both ends are stopped, and the fifth ends the
                // search.
                mEnds[i][axis] = points[i][axis];
                isClipped = true;
            }
        }
        mClips += isClipped;
        mLine.SetVertices(points[0], points[1]);
        const auto extent = [&](int axis) { return std::abs(points[1][axis] - points[0][axis]); };
        return mClips <= kMostClips && extent(mAxis) < extent(1 - mAxis) + mLargestWidthExcess;
    }

    bool SettlesOnBorder(int tilt) {
        // Once the border has been met, steps are single pixels; the sign keeps their direction.
        mBaseStep = SignOf(mBaseStep);
        if (tilt == 0) return true;
        const SideProfile &inner = mCurrent.inner, &outer = mCurrent.outer;
        constexpr float kHasInk = 0.2f;
        if (inner.firstHalf > kHasInk && inner.secondHalf > kHasInk) {
            // Balanced means that neither half has twice the ink of the other. A turn is then
            // pointless if the half it would move outward shows no more ink outside than the other
            // half.
            const bool isBalanced = 2 * inner.secondHalf > inner.firstHalf && 2 * inner.firstHalf > inner.secondHalf;
            if (!isBalanced) {
                mTiltStep = 1;
            } else if (tilt > 0 ? outer.secondHalf >= outer.firstHalf : outer.firstHalf >= outer.secondHalf) {
                return true;
            }
        }
        if (HasTurnedTooFar(tilt)) return true;
        StartTurning();
        return false;
    }

    // The border lies between two neighbouring rows: what is left is the line's direction.
    bool SettlesBetweenRows(int& tilt) {
        const bool isNewCrossing = mCrossing != Crossing::kNone && mLastCrossing != Crossing::kNone;
        // Two passes in a row ended on opposite sides. Outer halves of 0.10 and 0.05 give tilt 1,
        // as 1.5 * 0.05 + 0.02 is only 0.095.
        if (isNewCrossing && mCrossing != mLastCrossing) {
            constexpr float kClearlyMore = 1.5f, kLeastDifference = 0.02f;
            const SideProfile &inner = mCurrent.inner, &outer = mCurrent.outer;
            if (outer.firstHalf > kClearlyMore * outer.secondHalf + kLeastDifference) {
                tilt = 1;
            } else if (outer.secondHalf > kClearlyMore * outer.firstHalf + kLeastDifference) {
                tilt = -1;
            } else if (inner.firstHalf == inner.secondHalf) {
                return true;
            } else {
                tilt = inner.firstHalf > inner.secondHalf ? 1 : -1;
            }
            StartTurning();
        }
        // Tilt 0 has to be ruled out first, as it would match an mTilt of 0.
        return tilt != 0 && HasTurnedTooFar(tilt);
    }

    // Turned back by one pixel, and better for it.
    bool HasTurnedTooFar(int tilt) const { return mTilt == -tilt && mLastImbalance > InnerImbalance(); }

    void StartTurning() {
        mIsTurning = true;
        // The line turns in place. With the crossing cleared, SettlesBetweenRows needs a new pair
        // of crossings before it decides again.
        mStep = 0;
        mCrossing = Crossing::kNone;
    }

    void ChooseNextStep() {
        // Travel is signed, so steps inward count against the limit. The slow-down happens once: a
        // base step of 17 becomes 3, and one of 8 becomes 2.
        mTravel += mStep;
        if (!mHasSlowedDown && mTravel >= mSlowDownTravel) {
            mHasSlowedDown = true;
            mBaseStep = std::abs(mBaseStep) < 10 ? 2 * SignOf(mBaseStep) : mBaseStep / 5;
        }
        if (mIsTurning) {
            ++mTurns;
            return;
        }
        // After the crossing a base step of 17 shrinks to 8, 4, 2 and 1, and only then are unit
        // steps counted.
        if (mHasCrossed) {
            if (std::abs(mBaseStep) <= 1) {
                ++mUnitSteps;
            } else {
                mBaseStep /= 2;
            }
        }
        // The sign of mBaseStep follows mMovedOutward, so both have to change together.
        if (mMovesOutward != mMovedOutward) mBaseStep = -mBaseStep;
        mMovedOutward = mMovesOutward;
        mStep = mBaseStep;
    }

    void ChooseNextTilt(int tilt) {
        if (tilt != 0 && mFirstTilt == 0) mFirstTilt = tilt;
        // The first turn the other way makes all later ones single pixels.
        if (tilt * mFirstTilt < 0) mTiltStep = 1;
        mTilt = mTiltStep * tilt;
    }

    // A line that moves on through solid ink has left the code for a dark surrounding: back to where that began.
    bool RunsThroughSolidInk() {
        constexpr float kSolid = 1.6f;
        if (mCurrent.outer.Sum() <= kSolid) {
            mSolidPasses = mSolidTravel = 0;
            return false;
        }
        if (mSolidPasses++ == 0) {
            mFirstSolid = mCurrent;
        } else {
            // mStep is already that of the next move, and steps inward count as negative. Giving
            // up takes at least 11 passes in a row and more than 40 pixels outward.
            mSolidTravel += mStep;
        }
        if (mSolidPasses <= 10 || mSolidTravel <= 40) return false;
        mResult = mFirstSolid;
        return true;
    }

    // If the search ends off the border with a score of 0.4 and the best line lies on it with 0.7,
    // the gain of 0.3 is enough. Had the last pass been on the border, the gain would have to
    // exceed 1.
    bool BestIsBetter() const {
        const float gain = mBestScore - mResult.Score();
        const bool bestIsOnBorder = mBest.place == EdgePlace::kOnBorder;
        const bool isCandidate = (mCurrent.place != EdgePlace::kOnBorder && gain > 0) || (bestIsOnBorder && gain > 1);
        return isCandidate && (gain > 1 || (bestIsOnBorder ? gain > 0.2f : mBestScore > 0.5f));
    }

    const OVMatrix& mImage;
    const int mSideCode, mAxis, mOutward;
    // Fractions are kept here between passes; mLine holds the rounded ends.
    OVPoint_<double> mEnds[2];
    double mSlope;
    int mLargestWidthExcess;
    int64_t mSlowDownTravel;

    OV_LineSegmentEnhanced mLine;
    EdgeLineEvaluation mCurrent, mBest, mFirstSolid, mResult;
    float mBestScore = -100;
    bool mIsFirstPass = true, mStartedOutside = false;

    int mBaseStep, mStep = 0;  // pixels, positive outward
    int64_t mTravel = 0;
    bool mHasSlowedDown = false;
    bool mMovesOutward = true, mMovedOutward = true;
    bool mHasCrossed = false;  // the border, so that steps are halved
    Crossing mCrossing = Crossing::kNone, mLastCrossing = Crossing::kNone;
    int mUnitSteps = 0, mClips = 0;

    bool mIsTurning = false;
    int mTiltStep, mTilt = 0, mFirstTilt = 0, mTurns = 0;
    float mLastImbalance = 100;
    int mSolidPasses = 0, mSolidTravel = 0;
};

// Inner halves of 0.9 and 0.85 with an outer sum of 0.5 fail the first test but pass the second.
// The last test accepts a line that is inked itself, with hardly any ink on either side.
bool IsConfirmed(const OVMatrix& image, const EdgeLineEvaluation& edge) {
    const SideProfile &inner = edge.inner, &outer = edge.outer;
    if (inner.Sum() > 0.2f && outer.Sum() < 0.2f) return true;
    if (inner.firstHalf > 0.8f && inner.secondHalf > 0.8f && outer.Sum() < 0.65f) return true;
    return inner.Sum() < 0.1f && outer.Sum() < 0.1f && MeasureInkShare(image, edge.line) > 0.8f;
}

}  // namespace

bool PixBoundDetectorSet::DetectEdge(const OV_LineSegmentEnhanced& line, int sideCode, int baseStep,
                                     OV_LineSegmentEnhanced& outLine, float& innerRatio, uint8_t& confirmed) {
    constexpr float kOnPaper = 0.1f;
    innerRatio = 0;
    confirmed = false;
    // A caller may pass one object as line and outLine: this copy then changes nothing, and
    // outLine isn't written again until the search is over.
    outLine = line;
    if (mImage->empty()) return true;

    EdgeLineEvaluation edge = EdgeSearch(*mImage, line, sideCode, baseStep).Run();
    innerRatio = edge.inner.Sum() / 2;
    // The search may settle on the blank row just outside of the border. The line then goes one
    // pixel inward and is evaluated anew, so that the confirmation judges the line that is
    // answered.
    if (MeasureInkShare(*mImage, edge.line) < kOnPaper) {
        const int axis = sideCode < 2 ? 1 : 0, inward = sideCode & 1 ? -1 : 1;
        const int last = (axis == 1 ? mImage->GetRows() : mImage->GetCols()) - 1;
        OVPoint_<int> start = edge.line.GetStartPoint(), end = edge.line.GetEndPoint();
        for (OVPoint_<int>* point : {&start, &end}) (*point)[axis] = std::clamp((*point)[axis] + inward, 0, last);
        edge = EvaluateEdgeLine(*mImage, {start, end}, sideCode);
    }
    outLine = edge.line;
    confirmed = IsConfirmed(*mImage, edge);
    return true;
}

}  // namespace orvane::lvx
