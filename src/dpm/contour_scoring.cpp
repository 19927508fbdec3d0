/*
 * Judges one module by the contours in a small window of the binary image around it.
 * IsDarkByContours cuts out the window and CountVotes turns each contour into an Outline, whose
 * tests add weights for dark or for light. Two tests look at the contours together: AngleCover
 * gathers the directions they take up, and BendAroundCentre compares their nearest points. The
 * grey level is asked only when dark isn't ahead after that, so contours come first and grey
 * settles the rest.
 */
#include "dpm/contour_scoring.h"

#include <algorithm>
#include <array>
#include <climits>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "dpm/contour_runs.h"
#include "dpm/mark_statistics.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/contour_image.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

using Point = OVPoint_<int>;
using PointF = OVPoint_<float>;

// Only sums are compared, so two likely findings (60) outweigh a sure one (50), and three hints
// merely equal a likely one.
constexpr int kSure = 50, kLikely = 30, kHint = 10;  // what a finding counts

// Zero has a sign of its own here: it matches zero only.
bool HaveSameSign(int a, int b) { return (a > 0) == (b > 0) && (a < 0) == (b < 0); }

int AngleFrom(const Point& a, const Point& b) { return OV_LineSegmentEnhanced(a, b).GetAngle(360); }

double DistanceBetween(const PointF& a, const PointF& b) { return std::hypot(double{a.x} - b.x, double{a.y} - b.y); }

// Directions in which a mark lies, seen from the module's centre.
class AngleCover {
public:
    // Both ends are inclusive and cut to 0..359. With first behind last nothing is flagged, so a
    // span across zero must be passed in two parts, as CoverAngles does.
    void Flag(int first, int last) {
        for (int angle = std::max(first, 0); angle <= std::min(last, 359); ++angle) mFlags[angle] = true;
    }
    // Walks the circle twice so that a gap across zero is counted in one piece. With 90 to 269
    // flagged, the free degrees 270 to 359 and 0 to 89 give 180, not 90. Without flags the walk
    // stops at 360.
    int FindWidestGap() const {
        int widest = 0, gap = 0;
        for (int i = 0; i < 2 * 360 && gap < 360; ++i) {
            gap = mFlags[i % 360] ? 0 : gap + 1;
            widest = std::max(widest, gap);
        }
        return widest;
    }

private:
    std::array<bool, 360> mFlags = {};
};

// One contour in the window around the module.
class Outline {
public:
    Outline(ContourPoints points, const OVMatrix& window)
        : mPoints(points),
          mCount(static_cast<int>(points.size())),
          mWidth(window.GetCols()),
          mHeight(window.GetRows()),
          mCentre(mWidth * 0.5f, mHeight * 0.5f),
          mCentrePixel(mWidth / 2, mHeight / 2) {
        // The box must come first: both sides and the runs are derived from it.
        GetBoundingRectOfPoints(mBox, points.data(), mCount);
        mHorizontalSide = SideOf(mBox.x, Right(), mCentre.x, mWidth);
        mVerticalSide = SideOf(mBox.y, Bottom(), mCentre.y, mHeight);
        mRuns = FindBoundingBoxRuns(points, mBox, mWidth, mHeight);
    }

    // Tests the box, not the outline itself. The number of points keeps specks on the centre out:
    // in a window of 20 by 24 at least 25 are needed.
    bool EnclosesCentre() const {
        return mCount > std::max(mWidth, mHeight) && mBox.x < mCentre.x && mCentre.x < Right() && mBox.y < mCentre.y &&
               mCentre.y < Bottom();
    }

    void CoverAngles(AngleCover& cover) const {
        const Point left(mBox.x, mBox.y + mBox.height / 2), right(mBox.x + mBox.width, left.y);
        const Point top(mBox.x + mBox.width / 2, mBox.y), bottom(top.x, mBox.y + mBox.height);
        // The list form of minmax returns values. The form with two arguments would return
        // references to temporaries that are gone after this line.
        const auto [first, last] = std::minmax({AngleFrom(mCentrePixel, left), AngleFrom(mCentrePixel, right)});
        cover.Flag(first, last);
        const int toTop = AngleFrom(mCentrePixel, top), toBottom = AngleFrom(mCentrePixel, bottom);
        // A mark on the right may have its ends on both sides of angle zero. With 300 to the top
        // and 60 to the bottom it covers 300 to 359 and 0 to 60; the plain interval would flag the
        // opposite 60 to 300.
        if (top.x >= mCentre.x && std::max(toTop, toBottom) >= 180 && std::min(toTop, toBottom) <= 180) {
            cover.Flag(toTop, 359);
            cover.Flag(0, toBottom);
        } else {
            cover.Flag(std::min(toTop, toBottom), std::max(toTop, toBottom));
        }
    }

    // Needs at least one point; CountVotes has dropped short contours before it asks. Of equally
    // near points the first is taken.
    Point FindNearestPoint() const {
        return *std::min_element(mPoints.begin(), mPoints.end(), [this](const Point& a, const Point& b) {
            return a.DistanceTo(mCentrePixel) < b.DistanceTo(mCentrePixel);
        });
    }

    // A round stretch that lies around the centre belongs to a mark in the module.
    bool HasRunAroundCentre() const {
        // Shorter runs are refused before LiesAroundCentre looks at their shape.
        const int shortest = std::min(mWidth, mHeight) / 2;
        return std::any_of(mRuns.begin(), mRuns.end(),
                           [&](const ContourRun& run) { return run.Length() >= shortest && LiesAroundCentre(run); });
    }

    // A long stretch that bends inward lies between marks.
    bool HasInwardBend() const {
        if (mRuns.empty()) return false;
        const ContourRun longest =
            *std::max_element(mRuns.begin(), mRuns.end(),
                              [](const ContourRun& a, const ContourRun& b) { return a.Length() < b.Length(); });
        // In a window of 20 by 24 the run needs at least 40 points.
        if (longest.Length() <= 0.9 * (mWidth + mHeight)) return false;
        const OV_LineSegmentEnhanced fromStart(At(longest.start), mCentrePixel), fromEnd(At(longest.end), mCentrePixel);
        const int angle = fromStart.CalcAngleBetweenLines(fromEnd, 360);
        // The angle between the lines from the run's ends to the centre is the divisor below, so
        // zero must leave here.
        if (angle == 0) return false;
        // The wider the opening between the ends, the fewer chords are laid along the run: 90
        // degrees give 3, 120 give 2, and large angles still give one.
        const int chords = std::max(1, MathUtils::round((360.0f - angle) / angle));
        int inward = 0;
        for (int i = 0; i < chords; ++i) {
            // Multiplying before dividing spreads the remainder and makes the last chord end
            // exactly at the run's end: 10 to 50 in three parts gives 10, 23, 36 and 50.
            const int start = longest.start + (longest.end - longest.start) * i / chords;
            const int end = longest.start + (longest.end - longest.start) * (i + 1) / chords;
            inward += SideOfLine(start, end, At((start + end) / 2)) == LSTD_RIGHT ? 1 : -1;
        }
        // As many chords bending one way as the other still count as inward.
        return inward >= 0;
    }

    // A mark cut off by the window, with the module's centre on its hollow side.
    bool TurnsHollowSideToCentre() const {
        const bool touchesBorder = mBox.x == 0 || mBox.y == 0 || Right() == mWidth - 1 || Bottom() == mHeight - 1;
        // The mark must lie to one side of the centre on exactly one axis. Off on both it is in a
        // corner, off on neither it surrounds the centre.
        if (!touchesBorder || (mHorizontalSide != 0) == (mVerticalSide != 0) || mRuns.size() < 2) return false;
        const Point first = ChordOf(mRuns[0]);
        // The contour's sense fixes which way the first chord may run: rightward for a mark above,
        // leftward below, upward on the left, downward on the right. A chord without extent on
        // that axis passes.
        if ((mVerticalSide < 0 && first.x < 0) || (mVerticalSide > 0 && first.x > 0) ||
            (mHorizontalSide < 0 && first.y > 0) || (mHorizontalSide > 0 && first.y < 0)) {
            return false;
        }
        // Joins the following runs while their chords keep the first one's direction, and stops at
        // the first that turns, since the contour then starts on its way back.
        ContourRun group = mRuns[0];
        for (size_t i = 1; i < mRuns.size(); ++i) {
            const Point chord = ChordOf(mRuns[i]);
            if (mHorizontalSide != 0 ? !HaveSameSign(chord.y, first.y) : !HaveSameSign(chord.x, first.x)) break;
            group.end = mRuns[i].end;
        }
        // A group that comes round to its first point has no chord to take sides of: in a contour
        // of 40 points, 5 and 45 are the same.
        if (group.start % mCount == group.end % mCount) return false;
        return SideOfLine(group.start, group.end, At((group.start + group.end) / 2)) ==
               SideOfLine(group.start, group.end, mCentrePixel);
    }

private:
    // The last column inside the box: x 3 and width 5 give 7.
    int Right() const { return mBox.x + mBox.width - 1; }
    int Bottom() const { return mBox.y + mBox.height - 1; }
    // Run ends may exceed the number of points, hence the wrap. Each access by a run's index must
    // go through here.
    const Point& At(int i) const { return mPoints[i % mCount]; }

    // -1: before the centre or cut off at the low border, 1: behind it or cut off at the high one, 0: around it.
    static int SideOf(int low, int high, float centre, int size) {
        // The order matters, as the low border wins. With size 20 and centre 10, 0 to 19 gives -1,
        // 3 to 19 gives 1 and 3 to 15 gives 0.
        if (high < centre || low == 0) return -1;
        return centre < low || high == size - 1 ? 1 : 0;
    }
    // Left and right depend on the direction from start to end; exchanging the two turns the
    // answer round.
    int SideOfLine(int start, int end, const Point& point) const {
        return OV_LineSegmentEnhanced(At(start), At(end)).CalcPointPositionStatus(point);
    }
    Point ChordOf(const ContourRun& run) const {
        const Point &start = At(run.start), &end = At(run.end);
        return {end.x - start.x, end.y - start.y};
    }

    // The mean of the run's points, both ends included, not of the area they enclose.
    PointF CentroidOf(const ContourRun& run) const {
        double x = 0, y = 0;
        for (int i = run.start; i <= run.end; ++i) {
            x += At(i).x;
            y += At(i).y;
        }
        return {static_cast<float>(x / run.Length()), static_cast<float>(y / run.Length())};
    }

    // To the chord, or to its nearer end when the centre lies beside it.
    double DistanceToChord(const ContourRun& run) const {
        const OV_LineSegmentEnhanced chord(At(run.start), At(run.end));
        const OV_LineSegmentEnhanced across(mCentrePixel, chord.GetAngle(360) + 90, 100);
        const Point &start = At(run.start), &end = At(run.end);
        Point foot;
        const int relation = IntersectLineSegments(chord, across, foot);
        // The foot lies outside the chord when both ends are on the same side of it. With ends at
        // x 2 and 6, a foot at 9 gives (-3) * (-7) > 0, one at 4 gives 2 * (-2) < 0.
        const bool isBeside = relation != SI_PARALLEL && relation != SI_SAME_LINE &&
                              ((end.x - foot.x) * (start.x - foot.x) > 0 || (end.y - foot.y) * (start.y - foot.y) > 0);
        if (isBeside) return std::min(start.DistanceTo(mCentrePixel), end.DistanceTo(mCentrePixel));
        return std::abs(chord.CalcDistanceToPoint(mCentrePixel));
    }

    bool LiesAroundCentre(const ContourRun& run) const {
        const OV_LineSegmentEnhanced chord(At(run.start), At(run.end));
        // Where the box spans the centre on an axis, a closed run is refused, and so is one whose
        // chord has the centre on its left and the point half a contour further on its right.
        if (mHorizontalSide == 0 || mVerticalSide == 0) {
            const bool isClosed = At(run.start) == At(run.end);
            const bool liesBehind = chord.CalcPointPositionStatus(mCentrePixel) == LSTD_LEFT &&
                                    chord.CalcPointPositionStatus(At(run.start + mCount / 2)) == LSTD_RIGHT;
            if (isClosed || liesBehind) return false;
        }
        // Three points at the quarters stand for the whole run: for 10 to 50 they are 20, 30 and
        // 40. Being three, their votes can't cancel out.
        const int step = (run.end - run.start) / 4;
        double distances = 0;
        int balance = 0;
        for (int i = 1; i <= 3; ++i) {
            const Point& point = At(run.start + i * step);
            distances += point.DistanceTo(mCentrePixel);
            balance += chord.CalcPointPositionStatus(point) == LSTD_RIGHT ? 1 : -1;
        }
        // The chord must be no farther from the centre than these points are on average, and at
        // least two of them must not lie on its right.
        if (DistanceToChord(run) > distances / 3 || balance > 0) return false;

        const PointF centroid = CentroidOf(run);
        const float quarterWidth = (mWidth + 1) * 0.25f, quarterHeight = (mHeight + 1) * 0.25f;
        const OV_LineSegmentEnhanced toCentre(Point(MathUtils::truncate(centroid.x), MathUtils::truncate(centroid.y)),
                                              mCentrePixel);
        // True for 26 to 64 degrees. The centroid may then lie farther out: in a window of 19 by
        // 23 the reach is hypot(5, 6), about 7.8, instead of 6.
        const bool isDiagonal = std::abs(toCentre.GetAngle(90) - 45) < 20;
        const double reach =
            isDiagonal ? std::hypot(quarterWidth, quarterHeight) : std::max(quarterWidth, quarterHeight);
        return DistanceBetween(centroid, mCentre) < reach;
    }

    const ContourPoints mPoints;
    // The sizes must stay declared before the two centres, whose initialisers read them.
    const int mCount, mWidth, mHeight;
    const PointF mCentre;
    const Point mCentrePixel;
    OVRect_<int> mBox;
    int mHorizontalSide = 0, mVerticalSide = 0;
    std::vector<ContourRun> mRuns;
};

// Points of the marks nearest to the centre, by angle: whether they bend around it.
bool BendAroundCentre(std::vector<std::pair<int, Point>> nearest) {
    constexpr size_t kFewest = 4;
    if (nearest.size() < kFewest) return false;
    // Neighbours in the list must be neighbours around the centre, because each point is measured
    // against the chord between the two beside it. The ends of the list are joined in a circle.
    std::stable_sort(nearest.begin(), nearest.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
    const size_t count = nearest.size();
    int inward = 0, outward = 0;
    for (size_t i = 0; i < count; ++i) {
        const OV_LineSegmentEnhanced chord(nearest[(i + count - 1) % count].second, nearest[(i + 1) % count].second);
        if (chord.CalcPointPositionStatus(nearest[i].second) == LSTD_RIGHT) {
            inward += kLikely;
        } else {
            outward += kHint;
        }
    }
    // With weights of 10 and 30, more than three quarters of the points must lie off the chord's
    // right side: three against one is a tie and gives false.
    return outward > inward;
}

struct Votes {
    int dark = 0, light = 0;
};

Votes CountVotes(const OVRef<OVMatrix>& window) {
    constexpr size_t kFewestPoints = 7;
    constexpr int kWideGap = 110;  // degrees
    Votes votes;
    AngleCover cover;
    std::vector<std::pair<int, Point>> nearest;
    const Point centre(window->GetCols() / 2, window->GetRows() / 2);
    // In a window one pixel wide the half may round up to 1, beyond the only index 0. The window
    // mustn't be empty here.
    const Point middle(std::min(MathUtils::round(window->GetCols() * 0.5f), window->GetCols() - 1),
                       std::min(MathUtils::round(window->GetRows() * 0.5f), window->GetRows() - 1));
    const bool isInkAtCentre = window->ptr(middle.y)[middle.x] == kInk;
    const OVContourImg contours(window, INT_MAX, nullptr, 1);
    for (const ContourPoints& points : contours.GetContourSet(true)) {
        if (points.size() < kFewestPoints) continue;
        const Outline outline(points, *window);
        if (isInkAtCentre && outline.EnclosesCentre()) votes.dark += kSure;
        outline.CoverAngles(cover);
        const Point point = outline.FindNearestPoint();
        nearest.emplace_back(AngleFrom(centre, point), point);
        if (outline.HasRunAroundCentre()) votes.dark += kSure;
        if (outline.HasInwardBend()) votes.light += kSure;
        if (outline.TurnsHollowSideToCentre()) votes.light += kLikely;
    }
    // Fewer than four points must not vote at all: BendAroundCentre would return false for them,
    // and that counts as light.
    if (nearest.size() > 3) (BendAroundCentre(std::move(nearest)) ? votes.dark : votes.light) += kLikely;
    // Takes back a narrow lead when marks leave a wide direction free. 50 to 0 becomes a tie,
    // which leaves the choice to the grey level, while 100 to 0 stays dark.
    if (votes.dark > votes.light && cover.FindWidestGap() > kWideGap) votes.light += kSure;
    return votes;
}

}  // namespace

bool IsDarkByContours(const DPMDecodeContext& context, const CellPlace& place, float meanGrey, float greyThreshold) {
    OV_Quad quad = GetCellQuad(context, place, 1);
    const OVQuadPoints& cell = quad.GetVertices();
    // Mean of the upper and lower edge, taken before the quad is expanded below.
    const int width = (cell[1].x - cell[0].x + cell[2].x - cell[3].x) / 2;
    const int height = (cell[3].y - cell[0].y + cell[2].y - cell[1].y) / 2;
    quad.ExpandQuad(MathUtils::round((width + 1) * 0.25f), MathUtils::round((height + 1) * 0.25f));
    const OVQuadPoints& q = quad.GetVertices();
    const int left = std::min(q[0].x, q[3].x), right = std::min(q[1].x, q[2].x);
    const int top = std::min(q[0].y, q[1].y), bottom = std::min(q[2].y, q[3].y);
    const auto window = MakeOVRefOfObject<OVMatrix>(
        context.Binary(), OVRect_<int>(left, top, std::max(right - left + 1, 0), std::max(bottom - top + 1, 0)));
    // Must come before CountVotes, which reads the pixel at the centre.
    if (window->empty()) return false;

    Votes votes = CountVotes(window);
    // The grey level breaks ties and can overturn a small lead of light: 0 to 30 becomes 50 to 30.
    // Against a lead of 50 it only reaches a tie, and a tie returns false. A lead of dark isn't
    // questioned.
    if (votes.light >= votes.dark) {
        const std::vector<int> levels = ReadQuadLevels(context.Grey(), GetCellQuad(context, place, 0.25f));
        const bool isDarkGrey = MathUtils::round(meanGrey) < MathUtils::round(greyThreshold) ||
                                CalcMeanAndStdDev(levels).mean <= greyThreshold;
        (isDarkGrey ? votes.dark : votes.light) += kSure;
    }
    return votes.dark > votes.light;
}

}  // namespace orvane::lvx
