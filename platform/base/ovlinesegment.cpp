/*
 * Measures, moves, turns, stretches, clips and rasterises segments between two whole-pixel ends.
 * The arithmetic runs mainly in double on the difference of the ends, and results go back to int
 * through Rounded or MathUtils::truncate. Both translations round one step and apply it to both
 * ends, so the slope does not change with the position. Y grows downwards: positive angles turn
 * clockwise on screen, and the right of a line pointing along +x is +y. The order of the ends
 * gives the line its direction, on which sides, signs and angles depend.
 */
#include "platform/base/ovlinesegment.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "platform/base/angles.h"
#include "platform/base/infiniteline.h"
#include "platform/base/mathutils.h"

namespace orvane {
namespace {

using Vector = OVPoint_<double>;

// The subtraction is done in double because the difference of two ints may not fit an int.
Vector Between(const OVPoint_<int>& from, const OVPoint_<int>& to) { return to.Real() - from.Real(); }

double Length(const Vector& v) { return std::sqrt(Dot(v, v)); }

// A zero vector yields (1, 0), so a segment with equal ends acts as if it pointed along +x instead
// of dividing by zero.
Vector UnitOf(const Vector& v) {
    const double length = Length(v);
    return length == 0 ? Vector(1, 0) : Vector(v.x / length, v.y / length);
}

// Exact for multiples of 90 degrees.
Vector UnitAt(double degrees) {
    // The remainder lies in -180 to 180, so 270 becomes -90 and matches a case below. A half turn
    // can come out with either sign, hence the abs for 180.
    const double turn = std::remainder(degrees, 360.0);
    if (turn == 0) return {1, 0};
    if (turn == 90) return {0, 1};
    if (turn == -90) return {0, -1};
    if (std::abs(turn) == 180) return {-1, 0};
    const double radians = ToRadians(turn);
    return {std::cos(radians), std::sin(radians)};
}

// The turn is a (cosine, sine) pair, multiplied as complex numbers: (1, 0) turned by (0, 1) gives
// (0, 1).
Vector Turned(const Vector& v, const Vector& turn) {
    return {v.x * turn.x - v.y * turn.y, v.x * turn.y + v.y * turn.x};
}

OVPoint_<int> Moved(const OVPoint_<int>& point, const OVPoint_<int>& step) {
    return {MathUtils::truncate(static_cast<double>(point.x) + step.x),
            MathUtils::truncate(static_cast<double>(point.y) + step.y)};
}

// Subtracts instead of passing a negated step to Moved, because the smallest int has no negation.
OVPoint_<int> MovedBack(const OVPoint_<int>& point, const OVPoint_<int>& step) {
    return {MathUtils::truncate(static_cast<double>(point.x) - step.x),
            MathUtils::truncate(static_cast<double>(point.y) - step.y)};
}

// Rounding the step rather than each moved end lets both ends shift by the same whole pixels.
OVPoint_<int> StepToward(const Vector& direction, double distance) { return Rounded(direction * distance); }

// The first four directions depend on the line, the last four on the image axes. An unknown
// direction gives a zero step, so nothing moves.
Vector DirectionVector(const Vector& unit, int direction) {
    switch (direction) {
        case LSTD_FORWARD:
            return unit;
        case LSTD_RIGHT:
            return {-unit.y, unit.x};
        case LSTD_BACKWARD:
            return {-unit.x, -unit.y};
        case LSTD_LEFT:
            return {unit.y, -unit.x};
        case LSTD_SMALLER_Y:
            return {0, -1};
        case LSTD_LARGER_Y:
            return {0, 1};
        case LSTD_SMALLER_X:
            return {-1, 0};
        case LSTD_LARGER_X:
            return {1, 0};
        default:
            return {0, 0};
    }
}

// The offsets i * distance / steps for i = 0, stride, 2 * stride ..., rounded half away from zero.
class AxisWalk {
public:
    // Works in halves of a step: with the divisor at 2 * steps, the starting rest of half a
    // divisor is a whole number and does the rounding. For distance 2, steps 4, stride 1, the
    // divisor is 8, the rest starts at 4 and grows by 4, giving offsets 0, 1, 1, 2, 2. At least
    // one step is assumed, so a single point does not divide by zero.
    AxisWalk(std::int64_t distance, std::int64_t steps, std::int64_t stride)
        : mIsBackward(distance < 0), mDivisor(2 * std::max<std::int64_t>(steps, 1)), mRest(mDivisor / 2) {
        const std::int64_t advance = 2 * std::abs(distance) * stride;
        mWholeAdvance = advance / mDivisor;
        mRestAdvance = advance % mDivisor;
    }
    std::int64_t Offset() const { return mIsBackward ? -mSize : mSize; }
    void Advance() {
        mSize += mWholeAdvance;
        mRest += mRestAdvance;
        // The rest and its advance are both below the divisor, so their sum holds at most one
        // whole divisor and one subtraction is enough.
        if (mRest < mDivisor) return;
        mRest -= mDivisor;
        ++mSize;
    }

private:
    bool mIsBackward;
    // The constructor derives mRest from mDivisor, so mDivisor must stay declared before it.
    std::int64_t mDivisor, mRest, mWholeAdvance, mRestAdvance, mSize = 0;
};

double DistanceToSegment(const OV_LineSegment& segment, const OVPoint_<int>& point) {
    const Vector along = Between(segment.GetStartPoint(), segment.GetEndPoint());
    const Vector toPoint = Between(segment.GetStartPoint(), point);
    const double squaredLength = Dot(along, along);
    // Clamping keeps the foot on the segment, where CalcDistanceToPoint measures to the endless
    // line. For (0,0)-(10,0) and point (13,4) the foot 1.3 becomes 1 and the distance is 5.
    const double foot = squaredLength == 0 ? 0 : std::clamp(Dot(toPoint, along) / squaredLength, 0.0, 1.0);
    return Length({toPoint.x - foot * along.x, toPoint.y - foot * along.y});
}

}  // namespace

bool OV_LineSegment::IsOutOfBounds(int width, int height) const {
    const auto isOutside = [=](const OVPoint_<int>& p) { return p.x < 0 || p.y < 0 || p.x >= width || p.y >= height; };
    return isOutside(mFirst) || isOutside(mSecond);
}

// The second end is rounded to a pixel, so the real length and angle can differ slightly from
// those given. A negative length goes the opposite way.
OV_LineSegmentEnhanced::OV_LineSegmentEnhanced(const OVPoint_<int>& first, int degrees, double length)
    : OV_LineSegment(first, Moved(first, StepToward(UnitAt(degrees), length))) {}

float OV_LineSegmentEnhanced::GetRealLength() const { return static_cast<float>(mFirst.DistanceTo(mSecond)); }

// Counts both end pixels, as Pixelate does with step 1: (0,0)-(4,2) has 5, a single point 1.
int OV_LineSegmentEnhanced::GetPixelLength() const {
    const Vector d = Between(mFirst, mSecond);
    return MathUtils::truncate(std::max(std::abs(d.x), std::abs(d.y)) + 1);
}

int OV_LineSegmentEnhanced::GetAngle(int domain) const {
    const Vector d = Between(mFirst, mSecond);
    return CalcDegreesOfVector(d.x, d.y, domain);
}

int OV_LineSegmentEnhanced::CalcAngleBetweenLines(const OV_LineSegmentEnhanced& other, int domain) const {
    // With unit vectors the cross and dot products are the sine and cosine of the turn from this
    // line to the other.
    const Vector from = UnitOf(Between(mFirst, mSecond)), to = UnitOf(Between(other.mFirst, other.mSecond));
    const double sine = Cross(from, to), cosine = Dot(from, to);
    if (domain == 360) return CalcDegreesOfVector(cosine, sine, 360);
    // Without sense: the upper half plane holds 0 to 180 degrees, its right half 0 to 90.
    return CalcDegreesOfVector(domain == 90 ? std::abs(cosine) : cosine, std::abs(sine), 360);
}

// 0 means x changes at least as much as y, which includes exact diagonals and equal ends; 1 means
// y changes more.
int OV_LineSegmentEnhanced::GetLineDirectionStatus() const {
    const Vector d = Between(mFirst, mSecond);
    return std::abs(d.x) >= std::abs(d.y) ? 0 : 1;
}

// The sum is taken in 64 bits because two ints can overflow. Halves are cut towards zero, so the
// sum -5 gives -2.
OVPoint_<int> OV_LineSegmentEnhanced::GetMidPoint() const {
    return {static_cast<int>((std::int64_t{mFirst.x} + mSecond.x) / 2),
            static_cast<int>((std::int64_t{mFirst.y} + mSecond.y) / 2)};
}

// The values a, b, c satisfy a * x + b * y + c = 0 at both ends. They are not normalised:
// (0,3)-(9,3) gives 0, 9, -27. Equal ends give three zeros.
OV_LineEquation OV_LineSegmentEnhanced::CalcEquation() const {
    const double x1 = mFirst.x, y1 = mFirst.y, x2 = mSecond.x, y2 = mSecond.y;
    return {static_cast<float>(y1 - y2), static_cast<float>(x2 - x1), static_cast<float>(x1 * y2 - x2 * y1)};
}

// Signed distance to the endless line, positive on the LSTD_RIGHT side: for (0,0)-(10,0) and (3,4)
// it is 40 / 10 = 4. With equal ends it is the plain distance to that point.
float OV_LineSegmentEnhanced::CalcDistanceToPoint(const OVPoint_<int>& point) const {
    const Vector along = Between(mFirst, mSecond), toPoint = Between(mFirst, point);
    const double length = Length(along);
    return static_cast<float>(length == 0 ? Length(toPoint) : Cross(along, toPoint) / length);
}

// Returns 0 for a point anywhere on the endless line, even beyond the ends, and for any point when
// the ends are equal.
int OV_LineSegmentEnhanced::CalcPointPositionStatus(const OVPoint_<int>& point, int) const {
    const double cross = Cross(Between(mFirst, mSecond), Between(mFirst, point));
    if (cross == 0) return 0;
    return cross > 0 ? LSTD_RIGHT : LSTD_LEFT;
}

// A horizontal line has no single x for a y, so it returns the largest float and sets exists to
// false. The pointer may be null.
float OV_LineSegmentEnhanced::CalcX(double y, bool* exists) const {
    const Vector d = Between(mFirst, mSecond);
    if (exists) *exists = d.y != 0;
    if (d.y == 0) return std::numeric_limits<float>::max();
    return static_cast<float>(mFirst.x + (y - mFirst.y) * d.x / d.y);
}

float OV_LineSegmentEnhanced::CalcY(double x, bool* exists) const {
    const Vector d = Between(mFirst, mSecond);
    if (exists) *exists = d.x != 0;
    if (d.x == 0) return std::numeric_limits<float>::max();
    return static_cast<float>(mFirst.y + (x - mFirst.x) * d.y / d.x);
}

// Position of the point's foot along the line: 0 at the first end, 1 at the second, below 0 or
// above 1 beyond them. Equal ends give 0.
float OV_LineSegmentEnhanced::CalcRelativeCoordFromPoint(const OVPoint_<int>& point) const {
    const Vector along = Between(mFirst, mSecond);
    const double squaredLength = Dot(along, along);
    return squaredLength == 0 ? 0.0f : static_cast<float>(Dot(along, Between(mFirst, point)) / squaredLength);
}

// Forward steps start at the second end, backward ones at the first, all others at the middle:
// (0,0)-(10,0) with LSTD_RIGHT and 5 gives (5,5).
OVPoint_<int> OV_LineSegmentEnhanced::CalcTranslatedPoint(int direction, double distance) const {
    const OVPoint_<int> step = StepToward(DirectionVector(UnitOf(Between(mFirst, mSecond)), direction), distance);
    if (direction == LSTD_FORWARD) return Moved(mSecond, step);
    return Moved(direction == LSTD_BACKWARD ? mFirst : GetMidPoint(), step);
}

int OV_LineSegmentEnhanced::CalcPositionStatusOfInputLine(const OV_LineSegmentEnhanced& other, int tolerance) const {
    const auto separates = [](const OV_LineSegmentEnhanced& line, const OV_LineSegmentEnhanced& ends) {
        const int first = line.CalcPointPositionStatus(ends.mFirst),
                  second = line.CalcPointPositionStatus(ends.mSecond);
        return first != 0 && second != 0 && first != second;
    };
    // Both tests are needed: the ends of one segment can lie on either side of the other's
    // extension without the segments meeting. Mere touching fails here but gives distance 0 below.
    if (separates(*this, other) && separates(other, *this)) return 0;
    // Segments that do not cross are closest at one of their four ends, so these distances are
    // enough.
    const double distance = std::min({DistanceToSegment(*this, other.mFirst), DistanceToSegment(*this, other.mSecond),
                                      DistanceToSegment(other, mFirst), DistanceToSegment(other, mSecond)});
    return distance <= std::max(tolerance, 0) ? 0 : 1;
}

std::int64_t OV_LineSegmentEnhanced::CalcVectorCrossProductOfTwoLines(const OV_LineSegmentEnhanced& a,
                                                                      const OV_LineSegmentEnhanced& b) {
    constexpr double kLargest = 9e18;  // keeps the conversion defined for coordinates no image has
    // Parallel lines give 0; a along (10,0) and b along (0,10) give 100.
    const double cross = Cross(Between(a.mFirst, a.mSecond), Between(b.mFirst, b.mSecond));
    return static_cast<std::int64_t>(std::clamp(cross, -kLargest, kLargest));
}

void OV_LineSegmentEnhanced::Pixelate(std::vector<OVPoint_<int>>& out, int, int step, int limit) const {
    out.clear();
    const std::int64_t dx = std::int64_t{mSecond.x} - mFirst.x, dy = std::int64_t{mSecond.y} - mFirst.y;
    // Walking along the longer axis moves one pixel on it per step, which leaves no gaps. A step
    // below 1 counts as 1.
    const std::int64_t steps = std::max(std::abs(dx), std::abs(dy)), stride = std::max(step, 1);
    std::int64_t count = steps / stride + 1;
    // A negative limit means no limit, and 0 leaves the list empty. With a step above 1 the second
    // end is listed only if the step divides the longer difference.
    if (limit >= 0) count = std::min<std::int64_t>(count, limit);
    out.reserve(count);
    AxisWalk x(dx, steps, stride), y(dy, steps, stride);
    for (; count > 0; --count) {
        out.emplace_back(static_cast<int>(mFirst.x + x.Offset()), static_cast<int>(mFirst.y + y.Offset()));
        x.Advance();
        y.Advance();
    }
}

void OV_LineSegmentEnhanced::TranslateBasedOnDirection(int direction, double distance) {
    // For (0,0)-(30,40), right by 5, the unit (0.6, 0.8) becomes (-0.8, 0.6) and the step (-4, 3).
    const OVPoint_<int> step = StepToward(DirectionVector(UnitOf(Between(mFirst, mSecond)), direction), distance);
    SetVertices(Moved(mFirst, step), Moved(mSecond, step));
}

bool OV_LineSegmentEnhanced::TranslateBasedOnAngle(int degrees, double distance) {
    const OVPoint_<int> step = StepToward(UnitAt(degrees), distance);
    SetVertices(Moved(mFirst, step), Moved(mSecond, step));
    // False means the step rounded to nothing, as with a distance of 0.4 at 0 degrees.
    return step != OVPoint_<int>();
}

void OV_LineSegmentEnhanced::TranslateToPoint(const OVPoint_<int>& point, int alignment) {
    const OVPoint_<int> named = alignment == LSPA_MIDDLE ? GetMidPoint() : GetVertex(alignment);
    const Vector step = Between(named, point);
    const OVPoint_<int> pixels = Rounded(step);
    SetVertices(Moved(mFirst, pixels), Moved(mSecond, pixels));
}

bool OV_LineSegmentEnhanced::TurnAbout(const OVPoint_<double>& centre, const OVPoint_<double>& turn) {
    const OV_LineSegment before = *this;
    const Vector along = Turned(Between(mFirst, mSecond), turn);
    const Vector first = Turned({mFirst.x - centre.x, mFirst.y - centre.y}, turn);
    // Only the first end is placed from the centre; the second follows from the turned difference,
    // so the centre's position cannot alter the length. Turning (0,0)-(10,0) by 90 degrees about
    // (5,0) puts the first end at (5,-5) and the second 10 below it.
    mFirst = Rounded(centre + first);
    mSecond = Moved(mFirst, Rounded(along));
    return before != *this;
}

bool OV_LineSegmentEnhanced::TurnAboutNamedPoint(int alignment, const OVPoint_<double>& turn) {
    if (alignment == LSPA_MIDDLE) {
        // Uses the exact middle, which may lie on half a pixel, rather than the cut value of
        // GetMidPoint.
        return TurnAbout(
            {(static_cast<double>(mFirst.x) + mSecond.x) / 2, (static_cast<double>(mFirst.y) + mSecond.y) / 2}, turn);
    }
    const OV_LineSegment before = *this;
    const Vector along = Turned(Between(mFirst, mSecond), turn);
    const OVPoint_<int> pixels = Rounded(along);
    if (alignment == LSPA_SECOND) {
        mFirst = MovedBack(mSecond, pixels);
    } else {
        mSecond = Moved(mFirst, pixels);
    }
    // Turns too small to move an end by a pixel are lost, not saved up, so many tiny calls do not
    // add up to a large one.
    return before != *this;
}

bool OV_LineSegmentEnhanced::Rotate(int alignment, double degrees) {
    return TurnAboutNamedPoint(alignment, UnitAt(degrees));
}

bool OV_LineSegmentEnhanced::Rotate(const OVPoint_<int>& centre, double degrees) {
    return TurnAbout({static_cast<double>(centre.x), static_cast<double>(centre.y)}, UnitAt(degrees));
}

// Here the alignment names the end that travels, and the opposite end stays fixed; for the middle
// both ends travel.
bool OV_LineSegmentEnhanced::RotateBasedOnDistance(int distance, bool counterClockwise, int alignment) {
    const double radius = mFirst.DistanceTo(mSecond) / (alignment == LSPA_MIDDLE ? 2 : 1);
    if (radius == 0) return false;
    // Arc length divided by radius is the angle in radians. A line of 100 turned about its middle
    // by 5 has radius 50 and turns by 0.1. Counter-clockwise is negative because y grows
    // downwards.
    const double clockwise = (counterClockwise ? -distance : distance) / radius;
    const int fixedPoint = alignment == LSPA_MIDDLE ? LSPA_MIDDLE : alignment == LSPA_SECOND ? LSPA_FIRST : LSPA_SECOND;
    return TurnAboutNamedPoint(fixedPoint, {std::cos(clockwise), std::sin(clockwise)});
}

void OV_LineSegmentEnhanced::StretchLength(int alignment, double amount, int mode) {
    const Vector unit = UnitOf(Between(mFirst, mSecond));
    const double length = mFirst.DistanceTo(mSecond);
    // In pixel mode the amount is added; otherwise it is a fraction of the length, so 2.0 makes
    // the line three times as long. The length stops at 0, after which the old direction is lost.
    const double stretched = std::max(0.0, mode == LSLTM_PIXELS ? length + amount : length * (1 + amount));
    const OVPoint_<int> along = StepToward(unit, stretched);
    if (alignment == LSPA_SECOND) {
        mSecond = Moved(mFirst, along);
    } else if (alignment == LSPA_FIRST) {
        mFirst = MovedBack(mSecond, along);
    } else {
        // Must run while mSecond still holds the old end, since both give the middle. Growing
        // (0,0)-(10,0) by 10 puts the first end at (10 - 20) / 2 = -5 and the second at 15.
        mFirst = Rounded((mFirst.Real() + mSecond.Real() - unit * stretched) / 2);
        mSecond = Moved(mFirst, along);
    }
}

void OV_LineSegmentEnhanced::SwapVertices() { std::swap(mFirst, mSecond); }

bool OV_LineSegmentEnhanced::MakeLineInBounds(int width, int height) {
    if (!IsOutOfBounds(width, height)) return true;
    const Vector start(mFirst.x, mFirst.y), along = Between(mFirst, mSecond);
    // The range 0 to 1 covers just the segment, so clipping can shorten it but not extend it. If
    // nothing is visible, the ends stay as they were.
    double from = 0, to = 1;
    if (!ClipToImage(start, along, width, height, from, to)) return false;
    const auto at = [&](double t) { return Rounded(start + along * t); };
    SetVertices(at(from), at(to));
    return true;
}

}  // namespace orvane
