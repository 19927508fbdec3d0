/*
 * Checks segment geometry on small whole-pixel lines, mixing tables of exact results with sweeps
 * over many angles. The sweeps compare methods with each other, for instance the side of a point
 * with the movement towards it, so sign conventions cannot drift apart unnoticed. Expected values
 * assume that y grows downwards. The last tests cover clipping and coordinates at the limits of
 * int.
 */
#include "platform/base/ovlinesegment.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <limits>
#include <ostream>

namespace orvane {

// Lets GoogleTest print lines readably when a check fails. It stands outside the unnamed namespace
// because argument-dependent lookup searches the namespace of the line type.
static std::ostream& operator<<(std::ostream& out, const OV_LineSegment& line) {
    const OVPoint_<int>&a = line.GetStartPoint(), &b = line.GetEndPoint();
    return out << '(' << a.x << ',' << a.y << ")-(" << b.x << ',' << b.y << ')';
}

namespace {

using Line = OV_LineSegmentEnhanced;
using Point = OVPoint_<int>;

Line Of(int x1, int y1, int x2, int y2) { return {Point(x1, y1), Point(x2, y2)}; }

TEST(LineSegment, Movements) {
    struct Case {
        const char* name;
        Line line;
        std::function<bool(Line&)> move;
        Line expected;
        // The value move must return. It is false only where a turn changes nothing.
        bool moves = true;
    };
    const auto toward = [](int direction, double distance) {
        // The translation returns nothing, so the comma expression supplies the true that the
        // table expects; stretched does the same.
        return [=](Line& line) { return line.TranslateBasedOnDirection(direction, distance), true; };
    };
    const auto atAngle = [](int degrees) { return [=](Line& line) { return line.TranslateBasedOnAngle(degrees, 5); }; };
    // Alignment 0 is the first end, 1 the second, 2 the middle. Here it names the point that stays
    // fixed.
    const auto turned = [](int alignment, double degrees) {
        return [=](Line& line) { return line.Rotate(alignment, degrees); };
    };
    // Here, as in stretched, the alignment names the end that moves, not the fixed one.
    const auto travelled = [](int distance, bool counterClockwise, int alignment) {
        return [=](Line& line) { return line.RotateBasedOnDistance(distance, counterClockwise, alignment); };
    };
    const auto stretched = [](int alignment, double amount, int mode) {
        return [=](Line& line) { return line.StretchLength(alignment, amount, mode), true; };
    };
    const Line flat = Of(0, 0, 10, 0);
    // Some results depend on rounding. One pixel off the diagonal is a step of (-0.71, 0.71),
    // which becomes (-1, 1). Turning a length of 5 by 3 degrees moves the end by only 0.26, so
    // nothing changes. A third of 30 is computed as 30 * 0.3333 = 9.999 and rounds to 10.
    const std::vector<Case> cases = {
        {"right of a flat line", flat, toward(1, 5), Of(0, 5, 10, 5)},
        {"left of a flat line", flat, toward(3, 5), Of(0, -5, 10, -5)},
        {"left of a steep line", Of(10, 0, 10, 10), toward(3, 5), Of(15, 0, 15, 10)},
        {"right of a slanted line", Of(0, 0, 30, 40), toward(1, 5), Of(-4, 3, 26, 43)},
        {"left of a slanted line", Of(0, 0, 30, 40), toward(3, 5), Of(4, -3, 34, 37)},
        {"one pixel off a diagonal", Of(0, 0, 10, 10), toward(1, 1), Of(-1, 1, 9, 11)},
        {"up at 270 degrees", flat, atAngle(270), Of(0, -5, 10, -5)},
        {"up at -90 degrees", flat, atAngle(-90), Of(0, -5, 10, -5)},
        {"turn about the first end", flat, turned(0, 90), Of(0, 0, 0, 10)},
        {"turn about the second end", flat, turned(1, 90), Of(10, -10, 10, 0)},
        {"turn about the middle", flat, turned(2, 90), Of(5, -5, 5, 5)},
        {"turn too small to show", Of(0, 0, 5, 0), turned(0, 3), Of(0, 0, 5, 0), false},
        {"both ends travel counter-clockwise", Of(0, 0, 100, 0), travelled(5, true, 2), Of(0, 5, 100, -5)},
        {"both ends travel clockwise", Of(0, 0, 100, 0), travelled(5, false, 2), Of(0, -5, 100, 5)},
        {"second end travels", Of(0, 0, 100, 0), travelled(5, true, 1), Of(0, 0, 100, -5)},
        {"first end travels", Of(0, 0, 100, 0), travelled(5, true, 0), Of(0, 5, 100, 0)},
        {"longer at the second end", flat, stretched(1, 5, 0), Of(0, 0, 15, 0)},
        {"longer at the first end", flat, stretched(0, 5, 0), Of(-5, 0, 10, 0)},
        {"longer at both ends", flat, stretched(2, 10, 0), Of(-5, 0, 15, 0)},
        {"three times as long", flat, stretched(1, 2.0, 1), Of(0, 0, 30, 0)},
        {"a third as long", Of(0, 0, 30, 0), stretched(2, -0.6667, 1), Of(10, 0, 20, 0)},
        {"never below nothing", flat, stretched(1, -50, 0), Of(0, 0, 0, 0)},
    };
    for (const Case& c : cases) {
        // Each case moves its own copy, because flat is shared by many rows and the table is
        // const.
        Line line = c.line;
        EXPECT_EQ(c.move(line), c.moves) << c.name;
        EXPECT_EQ(line, c.expected) << c.name;
    }
}

TEST(LineSegment, SideNumbersOfPointsAndMovementsAgree) {
    for (int degrees = 0; degrees < 360; degrees += 45) {
        const Line line(Point(50, 50), degrees, 40);
        for (int across : {90, -90}) {
            // Places a point 20 pixels to one side of the middle. Adding 90 degrees leads to the
            // right side, since positive angles turn clockwise on screen.
            const Point point = Line(line.GetMidPoint(), degrees + across, 20).GetEndPoint();
            const int side = line.CalcPointPositionStatus(point);
            const float distance = line.CalcDistanceToPoint(point);
            EXPECT_EQ(side, across > 0 ? LSTD_RIGHT : LSTD_LEFT) << degrees;
            EXPECT_EQ(distance > 0, side == LSTD_RIGHT) << degrees;
            Line moved = line;
            moved.TranslateBasedOnDirection(side, 5);
            // Feeding the reported side back as a direction must bring the line closer. The full
            // gain would be 5; asking for more than 3 leaves room for rounding the step to whole
            // pixels.
            EXPECT_LT(std::abs(moved.CalcDistanceToPoint(point)), std::abs(distance) - 3) << degrees;
        }
    }
    // Beyond the second end, but still on the endless line, so neither side is reported.
    EXPECT_EQ(Of(0, 0, 10, 0).CalcPointPositionStatus(Point(30, 0)), 0);
    EXPECT_FLOAT_EQ(Of(0, 0, 10, 0).CalcDistanceToPoint(Point(3, 4)), 4);
}

TEST(LineSegment, EveryStepMovesAndLeadsBack) {
    for (int degrees = 0; degrees < 360; ++degrees) {
        const Line line(Point(100, 100), degrees, 57);
        for (int direction = 0; direction < 4; ++direction) {
            Line moved = line;
            // At any angle one component of a unit step is at least 0.7, so it rounds to a whole
            // pixel and the line must move. Steps of 1 and -1 must round to exact opposites for
            // the way back to match.
            moved.TranslateBasedOnDirection(direction, 1);
            EXPECT_NE(moved, line) << degrees;
            moved.TranslateBasedOnDirection(direction, -1);
            EXPECT_EQ(moved, line) << degrees;
        }
    }
}

TEST(LineSegment, TurningByTheMissingAngleMakesLinesPerpendicular) {
    const Line reference = Of(0, 0, 200, 0);
    for (int degrees : {50, 80, 100, 130}) {
        Line line(Point(50, 50), degrees, 200);
        // The angle over 360 degrees keeps its sense, so a line at 50 turns on by 40 and one at
        // 130 turns back by 40. At a length of 200, rounding the ends shifts the angle by well
        // under a degree.
        line.Rotate(LSPA_MIDDLE, 90 - reference.CalcAngleBetweenLines(line, 360));
        EXPECT_EQ(reference.CalcAngleBetweenLines(line, 90), 90) << degrees;
    }
}

TEST(LineSegment, Angles) {
    EXPECT_EQ(Of(0, 0, 0, 10).GetAngle(360), 90);
    EXPECT_EQ(Of(0, 0, 100, 1).GetAngle(360), 1);
    EXPECT_EQ(Of(0, 0, 100, -1).GetAngle(360), 359);
    // About -0.17 degrees must round to 0, not to 360.
    EXPECT_EQ(Of(0, 0, 1000, -3).GetAngle(360), 0);
    // Half a turn wraps to 0 in the domain of 180.
    EXPECT_EQ(Of(10, 0, 0, 0).GetAngle(180), 0);
    // The direction is about 168.7 degrees, which is 11.3 away from the x axis.
    EXPECT_EQ(Of(0, 0, -10, 2).GetAngle(90), 11);
    EXPECT_EQ(Of(4, 4, 4, 4).GetAngle(360), 0);

    // The line called up has a negative y difference, so from right it is reached by 270 degrees,
    // or 90 without sense. The line called left lies at 174.3 degrees, which leaves 5.7 in the
    // domain of 90.
    const Line right = Of(0, 0, 10, 0), up = Of(0, 0, 0, -10), left = Of(0, 0, -10, 1);
    EXPECT_EQ(right.CalcAngleBetweenLines(up, 360), 270);
    EXPECT_EQ(right.CalcAngleBetweenLines(up, 180), 90);
    EXPECT_EQ(right.CalcAngleBetweenLines(up, 90), 90);
    EXPECT_EQ(right.CalcAngleBetweenLines(left, 180), 174);
    EXPECT_EQ(right.CalcAngleBetweenLines(left, 90), 6);
}

TEST(LineSegment, LinesWithoutAValueSaySo) {
    // The largest float marks a missing value. A vertical line has no y, a horizontal one no x,
    // and a single point neither.
    const float none = std::numeric_limits<float>::max();
    const Line steep = Of(7, 0, 7, 9), flat = Of(0, 3, 9, 3), point = Of(5, 5, 5, 5);
    bool exists = false;
    EXPECT_EQ(steep.CalcX(4, &exists), 7.0f);
    EXPECT_TRUE(exists);
    EXPECT_EQ(steep.CalcY(4, &exists), none);
    EXPECT_FALSE(exists);
    EXPECT_EQ(flat.CalcY(40, &exists), 3.0f);
    EXPECT_TRUE(exists);
    // Without the pointer, the returned value alone must show that there is no result.
    EXPECT_EQ(flat.CalcX(3), none);
    EXPECT_EQ(point.CalcX(5), none);
    EXPECT_EQ(point.CalcY(5), none);
}

TEST(LineSegment, PixelsLeadFromEndToEndWithoutGaps) {
    std::vector<Point> pixels, shifted;
    Of(0, 0, 4, 2).Pixelate(pixels);
    // The y offsets 0, 0.5, 1, 1.5 and 2 round to 0, 1, 1, 2, 2.
    EXPECT_EQ(pixels, (std::vector<Point>{{0, 0}, {1, 1}, {2, 1}, {3, 2}, {4, 2}}));

    for (int degrees = 0; degrees < 360; degrees += 7) {
        const Line line(Point(3, -4), degrees, 61);
        line.Pixelate(pixels);
        // Asserted rather than expected, because the checks below index into the list.
        ASSERT_EQ(static_cast<int>(pixels.size()), line.GetPixelLength());
        EXPECT_EQ(pixels.front(), line.GetStartPoint());
        EXPECT_EQ(pixels.back(), line.GetEndPoint());
        Line parallel = line;
        parallel.TranslateToPoint(Point(20, 30));
        parallel.Pixelate(shifted);
        for (std::size_t i = 0; i < pixels.size(); ++i) {
            // The first end goes from (3,-4) to (20,30), so each pixel must shift by exactly
            // (17,34): the pattern may not depend on the position.
            EXPECT_EQ(shifted[i], Point(pixels[i].x + 17, pixels[i].y + 34));
            if (i == 0) continue;
            // A larger coordinate change of exactly 1 means neighbouring pixels touch, at least
            // diagonally, and none repeats.
            EXPECT_EQ(std::max(std::abs(pixels[i].x - pixels[i - 1].x), std::abs(pixels[i].y - pixels[i - 1].y)), 1);
        }
        std::vector<Point> sparse;
        // Every third pixel, at most five of them: indices 0, 3, 6, 9 and 12 of the full list.
        line.Pixelate(sparse, 0, 3, 5);
        ASSERT_EQ(sparse.size(), 5u);
        EXPECT_EQ(sparse[4], pixels[12]);
    }
}

TEST(LineSegment, ClipsToTheImage) {
    // The slanted line leaves through the bottom, where y stops at 9, before it reaches the right
    // edge. The border line lies in column 0, which still belongs to the image.
    Line crossing = Of(-10, 5, 30, 5), slanted = Of(-5, -5, 40, 40), border = Of(0, -9, 0, 99),
         outside = Of(-9, 0, -1, 9);
    EXPECT_TRUE(crossing.MakeLineInBounds(20, 10));
    EXPECT_EQ(crossing, Of(0, 5, 19, 5));
    EXPECT_TRUE(slanted.MakeLineInBounds(20, 10));
    EXPECT_EQ(slanted, Of(0, 0, 9, 9));
    EXPECT_TRUE(border.MakeLineInBounds(20, 10));
    EXPECT_EQ(border, Of(0, 0, 0, 9));
    EXPECT_FALSE(outside.MakeLineInBounds(20, 10));
    // A line with no visible part must keep its ends.
    EXPECT_EQ(outside, Of(-9, 0, -1, 9));
}

TEST(LineSegment, CoordinatesThatNoImageHasStayDefined) {
    const int least = std::numeric_limits<int>::min(), most = std::numeric_limits<int>::max();
    // The difference of these ends does not fit an int, and their sum of -1 halves to 0.
    Line line = Of(least, least, most, most);
    EXPECT_EQ(line.GetAngle(360), 45);
    EXPECT_EQ(line.GetMidPoint(), Point(0, 0));
    // The step is far beyond int, so the end must stop at the largest value instead of wrapping
    // round.
    line.TranslateBasedOnAngle(0, 1e12);
    EXPECT_EQ(line.GetEndPoint().x, most);
}

}  // namespace
}  // namespace orvane
