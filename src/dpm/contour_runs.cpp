/*
 * Splits a closed contour into the runs between leaving its bounding box and coming back to it.
 * Find looks for a first point on the box, skips to the end of that stretch, then alternates
 * between FindReturn, which ends a run, and SkipStretch, which finds the start of the next. Along
 * the picture's border being on the box isn't enough to end a run, so there the direction of
 * travel decides as well. That direction is kept in mDirection, which FindReturn sets and
 * SkipStretch reads, so their order matters.
 */
#include "dpm/contour_runs.h"

namespace orvane::lvx {
namespace {

using Point = OVPoint_<int>;

Point StepBetween(const Point& from, const Point& to) { return {to.x - from.x, to.y - from.y}; }

class RunSearch {
public:
    RunSearch(ContourPoints contour, const OVRect_<int>& box, int width, int height)
        : mContour(contour), mCount(static_cast<int>(contour.size())), mBox(box), mWidth(width), mHeight(height) {}

    // In a box from (10, 10) to (14, 14), a contour that starts (14, 10), (13, 10), (12, 11), (11,
    // 10) gives the run {1, 3}: both ends are on the box, the points between them off it.
    std::vector<ContourRun> Find() {
        std::vector<ContourRun> runs;
        int first = 0;
        while (first < mCount && !IsOnBox(At(first))) ++first;
        if (first == mCount) return runs;
        mDirection = StepBetween(At(first), At(first + 1));
        int anchor = SkipFirstStretch(first);
        if (anchor < 0) return runs;

        // One full round from the anchor. Run indices can therefore reach beyond the contour's
        // size and must be wrapped as At does.
        const int last = anchor + mCount;
        while (anchor < last) {
            const int end = FindReturn(anchor, last);
            if (end < 0) break;
            runs.push_back({anchor, end});
            anchor = SkipStretch(end, last);
        }
        return runs;
    }

private:
    const Point& At(int i) const { return mContour[i % mCount]; }
    bool IsOnBox(const Point& p) const {
        return p.x == mBox.x || p.y == mBox.y || p.x == mBox.x + mBox.width - 1 || p.y == mBox.y + mBox.height - 1;
    }
    bool IsOnPictureBorder(const Point& p) const {
        return p.x == 0 || p.y == 0 || p.x == mWidth - 1 || p.y == mHeight - 1;
    }
    // Left along the top, right along the bottom, down at the left and up at the right side.
    bool FitsHorizontal(const Point& p, int dx) const { return p.y == (dx < 0 ? 0 : mHeight - 1); }
    // A step of 0 would pass for upward here, and for rightward in FitsHorizontal.
    bool FitsVertical(const Point& p, int dy) const { return p.x == (dy > 0 ? 0 : mWidth - 1); }

    // The last point of the stretch that the first point on the box belongs to; -1 when that is the whole contour.
    int SkipFirstStretch(int first) {
        for (int i = first + 1; i <= first + mCount; ++i) {
            const Point &point = At(i), &previous = At(i - 1);
            if (!IsOnBox(point)) return i - 1;
            // Away from the picture's border only leaving the box ends the stretch; on it, a
            // change of direction that doesn't fit the side does too.
            if (!IsOnPictureBorder(point) && !IsOnPictureBorder(previous)) continue;
            const Point step = StepBetween(previous, point);
            if (mDirection.x != 0 && step.x != mDirection.x) {
                mDirection = step;
                if (!FitsHorizontal(point, step.x)) return i - 1;
            }
            if (mDirection.y != 0 && step.y != mDirection.y) {
                mDirection = step;
                if (!FitsVertical(point, step.y)) return i - 1;
            }
        }
        return -1;
    }

    // Where the contour comes back to the box, or turns round on the picture's border.
    int FindReturn(int anchor, int last) {
        // The run's first step sets the direction that the border checks below compare with.
        mDirection = StepBetween(At(anchor), At(anchor + 1));
        for (int i = anchor + 1; i <= last; ++i) {
            const Point& point = At(i);
            const Point step = StepBetween(At(i - 1), point);
            if (!IsOnPictureBorder(point)) {
                if (IsOnBox(point)) return i;
                continue;
            }
            const bool turnsRound =
                (mDirection.x != 0 && step.x == -mDirection.x) || (mDirection.y != 0 && step.y == -mDirection.y);
            // Setting out to the right along the top and then stepping left ends the run at the
            // turning point. The point after the anchor is excluded, as the run would otherwise
            // have no length and Find wouldn't advance.
            if (turnsRound && i - 1 > anchor) return i - 1;
            const bool fits = (mDirection.x == 0 || (FitsHorizontal(point, mDirection.x) &&
                                                     (step.x == 0 || FitsHorizontal(point, step.x)))) &&
                              (mDirection.y == 0 ||
                               (FitsVertical(point, mDirection.y) && (step.y == 0 || FitsVertical(point, step.y))));
            if (fits && IsOnBox(point)) return i;
        }
        return -1;
    }

    // The last point on the box after a return to it.
    int SkipStretch(int end, int last) const {
        // When the very next point is off the box, this returns the end itself, and the next run
        // starts where the last one stopped.
        for (int i = end + 1; i <= last; ++i) {
            const Point& point = At(i);
            if (!IsOnBox(point)) return i - 1;
            if (!IsOnPictureBorder(point)) continue;
            const Point step = StepBetween(At(i - 1), point);
            if (mDirection.x != 0 && step.x == mDirection.x && !FitsHorizontal(point, step.x)) return i - 1;
            if (mDirection.y != 0 && step.y == mDirection.y && !FitsVertical(point, step.y)) return i - 1;
        }
        // The rest of the round stays on the box; returning last ends the loop in Find.
        return last;
    }

    const ContourPoints mContour;
    const int mCount;
    const OVRect_<int> mBox;
    const int mWidth, mHeight;
    Point mDirection;
};

}  // namespace

std::vector<ContourRun> FindBoundingBoxRuns(ContourPoints contour, const OVRect_<int>& box, int width, int height) {
    return contour.size() < 2 ? std::vector<ContourRun>() : RunSearch(contour, box, width, height).Find();
}

}  // namespace orvane::lvx
