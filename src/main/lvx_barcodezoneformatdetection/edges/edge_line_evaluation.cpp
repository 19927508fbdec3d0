/*
 * Decides whether a line lies on the border of a code, inside it or outside it, from the ink on
 * pixel rows parallel to the line. The line is turned into sample points once, and each row is
 * counted by shifting those points inward or outward. The judge first fills the ink shares of the
 * two neighbouring rows, then runs its tests in a fixed order, looking at the row behind the outer
 * one only in doubt. Its findings go straight into the result that the caller gets.
 */
#include "main/lvx_barcodezoneformatdetection/edges/edge_line_evaluation.h"

#include <climits>
#include <vector>

#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/probe_line.h"

namespace orvane::lvx {
namespace {

// Long lines are sampled at 128 to 256 pixels.
int SamplingStep(const OV_LineSegmentEnhanced& line) { return line.GetPixelLength() / 256 + 1; }

struct InkCount {
    int ink = 0;
    int changes = 0;  // of the value from pixel to pixel
};

// A line of one pixel has a first half of length 0, which gives a share of 0 here.
float ShareOf(int part, int whole) { return whole > 0 ? static_cast<float>(part) / whole : 0.0f; }

// The rows of pixels beside an edge line.
class EdgeRows {
public:
    // Codes 0 and 1 shift the points in y, 2 and 3 in x. Even codes lead outward to smaller
    // coordinates, odd ones to larger.
    EdgeRows(const OVMatrix& image, const OV_LineSegmentEnhanced& line, int sideCode)
        : mImage(image), mAxis(sideCode < 2 ? 1 : 0), mOutward(sideCode & 1 ? 1 : -1) {
        line.Pixelate(mPoints, 0, SamplingStep(line));
    }
    int Size() const { return static_cast<int>(mPoints.size()); }

    // Covers the positions from up to, but not including, to. The first valid pixel sets the value
    // to compare with and is no change itself, so a change between two separately counted ranges
    // is lost.
    InkCount Count(int outwardOffset, int from, int to) const {
        InkCount count;
        int previous = -1;
        for (int i = from; i < to; ++i) {
            OVPoint_<int> point = mPoints[i];
            point[mAxis] += outwardOffset * mOutward;
            if (!mImage.isValidPoint(point)) continue;
            const int value = mImage.ptr(point.y)[point.x];
            count.ink += value == kInk;
            count.changes += previous >= 0 && value != previous;
            previous = value;
        }
        return count;
    }

    // Text beside a code has more bars on a line than the code itself.
    bool IsBusierOutside() const {
        constexpr double kClearlyBusier = 1.7;
        int inside = 0, outside = 0;
        for (int offset : {2, 4, 8}) {
            inside += Count(-offset, 0, Size()).changes;
            outside += Count(offset, 0, Size()).changes;
        }
        // The sums over three rows are averaged in whole numbers: 20 against 10 changes becomes 6
        // > 5.1 and is busier, while 17 against 10 becomes 5 and isn't.
        return outside / 3 > kClearlyBusier * (inside / 3);
    }

private:
    const OVMatrix& mImage;
    int mAxis, mOutward;
    std::vector<OVPoint_<int>> mPoints;
};

// Finds the place of a line from the ink on its two neighbours and, in doubt, on the row behind the outer one.
class EdgeLineJudge {
public:
    EdgeLineJudge(const EdgeRows& rows, EdgeLineEvaluation& result)
        : mRows(rows), mResult(result), mCount(rows.Size()), mHalf(mCount / 2), mThird(mCount / 3) {}

    void Judge() {
        const InkCount innerFirst = mRows.Count(-1, 0, mHalf), innerSecond = mRows.Count(-1, mHalf, mCount);
        const InkCount outerFirst = mRows.Count(1, 0, mHalf), outerSecond = mRows.Count(1, mHalf + 1, mCount);
        mInnerInk = innerFirst.ink + innerSecond.ink;
        mOuterInk = outerFirst.ink + outerSecond.ink;
        mResult.inner = {ShareOf(innerFirst.ink, mHalf), ShareOf(innerSecond.ink, mHalf)};
        mResult.outer = {ShareOf(outerFirst.ink, mCount - mHalf), ShareOf(outerSecond.ink, mCount - mHalf)};

        // The tests read the ink sums and the profiles, so those must be filled before this call.
        mResult.place = FindPlace();
        // A speckled outer row is replaced by the row behind it, which has been counted whenever
        // the flag is set. The tilt was already chosen from the first row.
        if (mIsSpeckled) mResult.outer = {ShareOf(mBehindFirst, mHalf), ShareOf(mBehindSecond, mCount - mHalf)};
        constexpr int kManyChanges = 40;
        // Overrules the verdict when the ink outside looks like text. The tilt stays 0, as it is
        // sought only at the end of FindPlace.
        if (mResult.place == EdgePlace::kInsideCode && outerFirst.changes + outerSecond.changes > kManyChanges &&
            mRows.IsBusierOutside()) {
            mResult.place = EdgePlace::kOnBorder;
        }
    }

private:
    EdgePlace FindPlace() {
        if (MiddleIsCovered()) return EdgePlace::kInsideCode;
        const SideProfile &inner = mResult.inner, &outer = mResult.outer;
        constexpr float kBlank = 0.1f;
        // One half that is blank on both sides is enough, however dark the other is. The ink on
        // the line itself then decides.
        if ((inner.firstHalf < kBlank && outer.firstHalf < kBlank) ||
            (inner.secondHalf < kBlank && outer.secondHalf < kBlank)) {
            return mRows.Count(0, 0, mCount).ink > 0.8 * mCount ? EdgePlace::kOnBorder : EdgePlace::kOutsideCode;
        }
        if (OuterSideIsCovered()) return EdgePlace::kInsideCode;
        if (mInnerInk < 0.2 * mCount) return EdgePlace::kOutsideCode;
        mResult.tilt = FindTilt();
        return EdgePlace::kOnBorder;
    }

    bool MiddleIsCovered() {
        const int length = mCount - 2 * mThird;
        // Ink beyond a fifth of the middle third. For 150 points the third has 50, so 30 ink leave
        // an excess of 20 and cover it, while 15 leave 5 and the row behind has to decide.
        const int excess = MathUtils::truncate(mRows.Count(1, mThird, mCount - mThird).ink - 0.2 * length);
        if (excess < 1) return false;
        if ((excess >= 10 || excess >= 0.25 * length) && excess >= 0.05 * length) return true;
        CountBehind();
        if (mRows.Count(2, mThird, mCount - mThird).ink > 0.2 * length) return true;
        mIsSpeckled = true;
        return false;
    }

    bool OuterSideIsCovered() {
        // When the middle test has already found the row behind nearly blank, ink on the outer row
        // alone doesn't count as cover.
        if (mBehindIsCounted && mBehindFirst + mBehindSecond < 0.1 * mCount) return false;
        // For 200 points, 35 ink leave an excess of 15 over the tenth and are enough. With 25 the
        // excess is 5, and the row behind must have more than 20.
        const int excess = MathUtils::truncate(mOuterInk - 0.1 * mCount);
        if (excess < 1) return false;
        if (excess >= 10 && excess >= 0.05 * mCount) return true;
        CountBehind();
        if (mBehindFirst + mBehindSecond > 0.1 * mCount) return true;
        mIsSpeckled = true;
        return false;
    }

    void CountBehind() {
        // Both cover tests may ask for this row, but it is counted once.
        if (mBehindIsCounted) return;
        mBehindFirst = mRows.Count(2, 0, mHalf).ink;
        mBehindSecond = mRows.Count(2, mHalf + 1, mCount).ink;
        mBehindIsCounted = true;
    }

    int FindTilt() const {
        constexpr float kClearlyMore = 1.5f, kLeastOuterDifference = 0.08f;
        const SideProfile &inner = mResult.inner, &outer = mResult.outer;
        // Ink outside one half means that this end still cuts through the code, so it is to move
        // outward. The added 0.08 keeps traces from deciding: 0.05 against 0 gives no tilt, 0.1
        // does.
        if (outer.firstHalf > kClearlyMore * outer.secondHalf + kLeastOuterDifference) return 1;
        if (outer.secondHalf > kClearlyMore * outer.firstHalf + kLeastOuterDifference) return -1;
        // The inner row counts only when the outer one shows no clear difference: 0.9 against 0.5
        // exceeds 0.75 and tilts to the first end.
        if (inner.firstHalf > kClearlyMore * inner.secondHalf) return 1;
        return inner.secondHalf > kClearlyMore * inner.firstHalf ? -1 : 0;
    }

    const EdgeRows& mRows;
    EdgeLineEvaluation& mResult;
    int mCount, mHalf, mThird;
    int mInnerInk = 0, mOuterInk = 0;
    int mBehindFirst = 0, mBehindSecond = 0;  // ink two pixels outside
    bool mBehindIsCounted = false;
    bool mIsSpeckled = false;  // what the outer side shows ends with its first row
};

}  // namespace

EdgeLineEvaluation EvaluateEdgeLine(const OVMatrix& image, const OV_LineSegmentEnhanced& line, int sideCode) {
    EdgeLineEvaluation result;
    result.line = line;
    // The judge refers to the temporary rows, which live until the end of this statement, so Judge
    // has to be called within it.
    EdgeLineJudge(EdgeRows(image, line, sideCode), result).Judge();
    return result;
}

float MeasureInkShare(const OVMatrix& image, const OV_LineSegmentEnhanced& line) {
    // Uses the same sampling as the evaluation and skips the runs, since only a ratio is read.
    const ProbeLineSettings settings{.pixelStep = SamplingStep(line), .wantsRuns = false};
    return OV_BinaryImageProbeLine({&image, line, settings}, 0).CalcWhitePixelRatio();
}

}  // namespace orvane::lvx
