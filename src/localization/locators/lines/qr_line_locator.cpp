/*
 * Recognises a QR finder pattern from a seed line and a neighbour at each of its ends, which form
 * three sides of a square. The number of lines inside and the side of the ink tell which of the
 * three nested squares was found, and an inner one is widened to the outer one. A score of the
 * nested lines decides, with the pixel runs as a second opinion in doubtful cases. The steps hand
 * on and change one Square, so their order matters: the kind needs the line count, and the closing
 * line needs corners that still match the neighbours.
 */
#include "localization/locators/lines/qr_line_locator.h"

#include <algorithm>
#include <cmath>

#include "localization/shapes/bar_line_geometry.h"
#include "pipeline/geometry_helpers.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/ov_image_process.h"

namespace orvane::lvx {
namespace {

using Point = OVPoint_<int>;
using Segment = OV_LineSegmentEnhanced;

// Width of the outer square; the ring's inner edge is five modules wide and the innermost square
// three.
constexpr float kOuterModules = 7;
constexpr float kLeastSide = 3;
constexpr int kParallel = 13;  // degrees

// Expects undirected angles from 0 to 179. 175 and 4 differ by 171, which gives a turn of 9.
int TurnBetween(int a, int b) {
    const int turn = std::abs(a - b);
    return std::min(turn, 180 - turn);
}

bool AreParallel(const Segment& a, const Segment& b) {
    return TurnBetween(a.GetAngle(180), b.GetAngle(180)) < kParallel;
}

// At least 1, whichever length is greater. FrameSquare tests its lengths against the least side
// first, so it does not divide by zero.
float RatioOf(float a, float b) { return std::max(a, b) / std::min(a, b); }

// True when the way from the point to the middle of the line is within 90 degrees of the angle;
// the second comparison covers the wrap at 360.
bool IsPointOnAngleSide(const Point& point, const Segment& line, int angle) {
    const int turn = std::abs(Segment(point, line.GetMidPoint()).GetAngle(360) - angle);
    return turn < 90 || turn > 270;
}

// Whether the pixels show the runs 1:1:3:1:1 between their first and last ink.
bool MatchFinderRunsOnLine(const OVMatrix& binary, const Point& from, const Point& to) {
    constexpr int kFewestPixels = 10;
    constexpr double kLeastScore = 375;  // of 500
    std::vector<Point> points;
    Segment(from, to).Pixelate(points, 0, 1, -1);
    std::vector<uint8_t> pixels;
    for (const Point& p : points) {
        if (p.x >= 0 && p.y >= 0 && p.x < binary.GetCols() && p.y < binary.GetRows())
            pixels.push_back(binary.ptr(p.y)[p.x]);
    }
    const int count = static_cast<int>(pixels.size()), quarter = static_cast<int>(0.25 * count + 0.5);
    if (count < kFewestPixels) return false;
    const auto first = std::find(pixels.begin(), pixels.end(), kInk) - pixels.begin();
    const auto end = pixels.rend() - std::find(pixels.rbegin(), pixels.rend(), kInk);
    // The ink has to begin in about the first quarter and end in the last. Without any ink, first
    // equals the count and end is 0, which fails here, so the module below is above zero.
    if (first > quarter + 1 || end < count - quarter || end <= first) return false;
    const float module = static_cast<float>(end - first) / kOuterModules;
    const float borders[6] = {static_cast<float>(first),
                              static_cast<float>(first) + module,
                              static_cast<float>(first) + 2 * module,
                              static_cast<float>(end) - 2 * module,
                              static_cast<float>(end) - module,
                              static_cast<float>(end)};
    double score = 0;
    for (int i = 0; i < 5; ++i) {
        const int wanted = i % 2 == 0 ? kInk : 0;
        int matches = 0;
        for (int k = static_cast<int>(borders[i] + 0.5f); k < static_cast<int>(borders[i + 1] + 0.5f); ++k) {
            matches += pixels[k] == wanted;
        }
        const float width = borders[i + 1] - borders[i];
        // A run with fewer than half of its pixels right ends the scoring, and the runs after it
        // add nothing however well they match.
        if (static_cast<int>(width) > 2 * matches) break;
        // With 14 pixels from first to last ink the module is 2. One wrong pixel in a single
        // narrow run costs 50 of its 100 points, and the total of 450 still passes.
        score = static_cast<int>(score + matches / width * 100 + 0.5);
    }
    return score >= kLeastScore;
}

}  // namespace

// Corners 0 and 1 are the seed's ends, 2 and 3 the far ends of its neighbours.
struct LVXQRLineLocator::Square {
    int seed;
    EndNeighbourRecord neighbours[2];
    Point corners[4]{};
    Point centre{};
    int neighbourAngle = 0;          // 0..179
    // In pixels. FrameSquare assumes a width of seven modules, and IdentifySquare corrects the
    // sizes once the kind is known.
    float modules[2] = {0, 0};       // along the seed, along the neighbours
    // ScoreLines does not count a line for a direction when it is more than a tenth longer than
    // this.
    float longestSides[2] = {0, 0};  // likewise
    // The nested square that the seed belongs to; it stays as found when the corners are widened.
    enum Kind { kOuter, kRing, kCentre } kind = kOuter;
    OVQuadPoints GetQuad() const { return {corners[0], corners[1], corners[2], corners[3]}; }
    float ModuleSize() const { return std::max(modules[0], modules[1]); }
};

// A line within the square.
struct LVXQRLineLocator::ListedLine {
    int index;
    int direction;  // along the seed 0, along its neighbours 1, neither -1
};

bool LVXQRLineLocator::Locate(const SeedNeighbours& neighbours, std::vector<QRPatternInfo>& patterns,
                              OVSpatialIndexOfPolygons& index, int seed) const {
    constexpr int kMostLines = 10, kFewestLines = 4, kGoodScore = 70, kLeastScore = 60;
    Square square{.seed = seed, .neighbours = {neighbours.ends[0], neighbours.ends[1]}};
    if (!FrameSquare(neighbours, square)) return false;
    const OV_ContourLine &one = Line(neighbours.ends[0].line), &other = Line(neighbours.ends[1].line);
    const float length = Line(seed).GetRealLength();
    QRPatternInfo pattern;
    // The class comes from the neighbour closer in length to the seed, on a tie from the second
    // one.
    pattern.aspectClass = std::fabs(other.GetRealLength() - length) > std::fabs(one.GetRealLength() - length)
                              ? neighbours.ends[0].angleClass
                              : neighbours.ends[1].angleClass;

    std::vector<ListedLine> listed;
    std::optional<int> count = CountLinesInSquare(square, &listed);
    // An empty count means that the time is up. The kind has to be settled before the ink test,
    // which chooses its window by it.
    if (!count || *count > kMostLines || !IdentifySquare(square, *count) || !HasInkInCentre(square)) return false;
    // Comes before the swap below, because it finds a neighbour's far corner by the number of its
    // end.
    const float closingSide = FindClosingLine(square);
    if (contourImage->IsNeedExiting()) return false;
    // FindOuterSideLines steps to the left of each side to get outside, so the corners need one
    // sense of rotation. Swapping both pairs keeps the seed's side between corners 0 and 1, but
    // the neighbours are not swapped and no longer match their corners.
    if (!IsClockwiseTurn(square.corners[0], square.corners[1], square.corners[2])) {
        std::swap(square.corners[0], square.corners[1]);
        std::swap(square.corners[2], square.corners[3]);
    }
    square.longestSides[0] = std::max(closingSide, length);
    square.longestSides[1] = std::max(one.GetRealLength(), other.GetRealLength());
    if (square.kind != Square::kOuter) {
        if (!WidenToOuterSquare(square)) return false;
        // Counting only appends, so the lines of the smaller square would otherwise be listed
        // twice.
        listed.clear();
        count = CountLinesInSquare(square, &listed);
        if (!count || *count < kFewestLines || *count > kMostLines) return false;
        const OVQuadEdges sides = OV_Quad(square.GetQuad()).GetEdges();
        // Without the sides of the widened square, limits taken from a seed on an inner square
        // could make lines of the outer one seem too long.
        square.longestSides[0] = std::max({square.longestSides[0], sides[0].GetRealLength(), sides[2].GetRealLength()});
        square.longestSides[1] = std::max({square.longestSides[1], sides[1].GetRealLength(), sides[3].GetRealLength()});
    }
    const int score = ScoreLines(square, listed, pattern);
    // Above 70 the lines suffice; from 60 to 70 the pixels must agree. Four lines along the seed
    // (50), two along the neighbours (30) and one stray line of middle length (-15) give 65 and
    // need that test.
    if (score < kLeastScore || (score <= kGoodScore && !ShowsFinderRuns(square))) return false;
    if (!MarkLinesInQuad(square.GetQuad(), LS_IN_FINDER, false)) return false;

    pattern.vertices = square.GetQuad();
    pattern.centre = square.centre;
    pattern.blockValue = score;
    pattern.moduleSize = (square.modules[0] + square.modules[1]) / 2;
    AnalyzeQRPatternSides(pattern);
    patterns.push_back(pattern);
    // The index stores the position in patterns, so the pattern has to be appended first. Those of
    // Micro QR stay out of the index.
    if (pattern.kind != QRPatternKind::kMicroQr) {
        index.InsertCentralPointOfPolygonsToSpatialIndex(pattern.centre, static_cast<int>(patterns.size()) - 1);
    }
    return true;
}

bool LVXQRLineLocator::FrameSquare(const SeedNeighbours& neighbours, Square& square) const {
    constexpr float kLargestShare = 0.33f, kMostUnequalNeighbours = 1.2f, kMostUnequalSides = 1.5f;
    constexpr int kMostTurn = 12;
    const int first = neighbours.ends[0].line, second = neighbours.ends[1].line;
    if (first < 0 || second < 0 || first == second) return false;
    const OV_ContourLine &seed = Line(square.seed), &a = Line(first), &b = Line(second);
    // In an image of 640 by 480 pixels a side may be up to 158 pixels long.
    const float largest = kLargestShare * static_cast<float>(std::min(mWidth, mHeight));
    const auto fits = [largest](float length) { return length >= kLeastSide && length <= largest; };
    const float lengthA = a.GetRealLength(), lengthB = b.GetRealLength(), length = seed.GetRealLength();
    if (!fits(length) || !fits(lengthA) || !fits(lengthB) || RatioOf(lengthA, lengthB) > kMostUnequalNeighbours)
        return false;

    const auto junctionOf = [](const EndNeighbourRecord& record) { return record.junctionAtFirstVertex ? 0 : 1; };
    // The junction is vertex 0 or 1, so one minus it is the end away from the seed.
    const Point farA = a.GetVertex(1 - junctionOf(neighbours.ends[0]));
    const Point farB = b.GetVertex(1 - junctionOf(neighbours.ends[1]));
    // With far ends on opposite sides of the seed the three lines would form a Z and not a square.
    if (seed.CalcPointPositionStatus(farA, 1) != seed.CalcPointPositionStatus(farB, 1)) return false;
    const int angleA = a.GetAngle(180), angleB = b.GetAngle(180), turn = std::abs(angleA - angleB);
    if (turn > kMostTurn && turn < 180 - kMostTurn) return false;
    // Past the limit the angles lie on either side of the wrap, where a plain mean would be 90
    // degrees off: 176 and 4 give 176 + 4 = 180 and thus 0, not 90.
    square.neighbourAngle =
        turn > kMostTurn ? (std::max(angleA, angleB) + (180 - turn) / 2) % 180 : (angleA + angleB) / 2;

    square.corners[0] = seed.GetVertex(0);
    square.corners[1] = seed.GetVertex(1);
    square.corners[2] = farB;
    square.corners[3] = farA;
    // A neighbour may end short of the seed or run past it; the corner is then where the two lines
    // cross.
    if (!neighbours.ends[0].sharesVertex) CalcLinesIntersection(seed, a, square.corners[0]);
    if (!neighbours.ends[1].sharesVertex) CalcLinesIntersection(seed, b, square.corners[1]);
    const auto closing = static_cast<float>(farA.DistanceTo(farB));
    const auto isInside = [this](const Point& p) { return p.x >= 0 && p.y >= 0 && p.x < mWidth && p.y < mHeight; };
    // The fourth side is only implied by the far ends, so its length is held to the same limits,
    // and before the ratio divides by it.
    if (!fits(closing) || RatioOf(length, closing) >= kMostUnequalSides || !isInside(farA) || !isInside(farB))
        return false;
    square.modules[0] = length / kOuterModules;
    square.modules[1] = (lengthA + lengthB) / (2 * kOuterModules);

    // The half turns the truncation below into rounding to the nearest pixel.
    float x = 0.5f, y = 0.5f;
    for (const Point& corner : square.corners) {
        x += static_cast<float>(corner.x) / 4;
        y += static_cast<float>(corner.y) / 4;
    }
    square.centre = {static_cast<int>(x), static_cast<int>(y)};
    return isInside(square.centre);
}

// The ink lies within the outer and the innermost square, and outside of the ring between them.
bool LVXQRLineLocator::IdentifySquare(Square& square, int lineCount) const {
    constexpr int kInkSide = 3;
    constexpr float kRingModules = 5, kCentreModules = 3;
    float modules = kOuterModules;
    // Three complete squares have twelve sides. Without the seed and its neighbours, nine belong
    // to the outer square, five to the ring and one to the innermost square; the ranges leave room
    // for missing and stray lines. When the ink is on the centre's side, two to five lines fit
    // neither kind and are refused.
    if (Line(square.seed).CalcPointPositionStatus(square.centre, 1) != kInkSide) {
        if (lineCount < 3 || lineCount > 8) return false;
        square.kind = Square::kRing;
        modules = kRingModules;
    } else if (lineCount < 2) {
        square.kind = Square::kCentre;
        modules = kCentreModules;
    } else if (lineCount < 6) {
        return false;
    }
    // Corrects the assumption of seven modules: a ring side of 30 pixels was first taken as 4.3
    // pixels a module and now gives 6.
    for (float& module : square.modules) module *= kOuterModules / modules;
    const float module = square.ModuleSize();
    const auto x = static_cast<float>(square.centre.x), y = static_cast<float>(square.centre.y);
    return x - module >= 0 && y - module >= 0 && x + module < static_cast<float>(mWidth) &&
           y + module < static_cast<float>(mHeight);
}

bool LVXQRLineLocator::HasInkInCentre(const Square& square) const {
    constexpr float kMostPaper = 0.15f;
    const Point* v = square.corners;
    OVQuadPoints window = square.GetQuad();
    if (square.kind != Square::kCentre) {
        const bool isOuter = square.kind == Square::kOuter;
        // The window is set out along the diagonals and stays inside the innermost square. In the
        // outer square it spans 2.3 to 4.7 of seven modules, where that square covers 2 to 5; in
        // the ring 1.2 to 3.8 of five, where it covers 1 to 4.
        const float module = isOuter ? 0.143f : 0.2f, near = isOuter ? 2.3f : 1.2f, far = isOuter ? 4.7f : 3.8f;
        const auto along = [module](const Point& from, const Point& to, float modules) {
            return Point(
                static_cast<int>(static_cast<float>(from.x) + modules * (module * static_cast<float>(to.x - from.x))),
                static_cast<int>(static_cast<float>(from.y) + modules * (module * static_cast<float>(to.y - from.y))));
        };
        window = {along(v[0], v[2], near), along(v[1], v[3], near), along(v[0], v[2], far), along(v[1], v[3], far)};
    }
    return !(CalcZeroPixelRatioInQuad(window) > kMostPaper);
}

// Appends the lines that lie wholly within the slightly expanded square, except the seed and its
// neighbours, and counts those that may be sides of nested squares. The result is empty when the
// time is up, though some lines may be listed by then.
std::optional<int> LVXQRLineLocator::CountLinesInSquare(const Square& square, std::vector<ListedLine>* listed) const {
    constexpr int kLeastMargin = 2;
    constexpr float kShortLine = 13, kLeastModules = 1.6f;
    OV_Quad around;
    around.SetVerticesToClockWise(square.GetQuad());
    const std::vector<Point> cells = GetCellsOf(around.GetVertices(), mLineIndex->GetBlockExponent());
    // The margin admits lines that lie on the sides themselves. The cells were collected before
    // it, from the square as it is.
    around.ExpandQuad(std::max(static_cast<int>(0.25f * std::min(square.modules[0], square.modules[1])), kLeastMargin));
    const int seedAngle = Line(square.seed).GetAngle(180);
    int count = 0;
    TimePoll poll(*contourImage);
    for (const Point& cell : cells) {
        for (const OVSpatialIndexOfLines::Entry& entry : mLineIndex->GetCell(0, cell.y, cell.x)) {
            if (poll.IsTimeUp()) return {};
            // A line can have entries in several cells; this test keeps it from being listed for
            // each of them.
            const bool beginsHere = entry.code >> 4 != 0;
            if (!beginsHere || entry.line == square.seed || entry.line == square.neighbours[0].line ||
                entry.line == square.neighbours[1].line) {
                continue;
            }
            const OV_ContourLine& line = Line(entry.line);
            if (!IsPointInQuad(line.GetVertex(0), around.GetVertices()) ||
                !IsPointInQuad(line.GetVertex(1), around.GetVertices())) {
                continue;
            }
            const float length = line.GetRealLength();
            const int tolerance = length < kShortLine ? 20 : 15, angle = line.GetAngle(180);
            // The seed is tried first, so a line within tolerance of both directions counts as
            // along the seed. Short lines get more tolerance, as few pixels give only a coarse
            // angle.
            const int direction = TurnBetween(angle, seedAngle) <= tolerance               ? 0
                                  : TurnBetween(angle, square.neighbourAngle) <= tolerance ? 1
                                                                                           : -1;
            // Lines that are short or lie in neither direction are listed as well, because
            // ScoreLines counts them against the pattern.
            listed->push_back({entry.line, direction});
            if (direction >= 0 && length > kLeastModules * square.modules[direction]) ++count;
        }
    }
    return count;
}

// Goes to the far end of each neighbour and takes the first line there that is nearly parallel to
// the seed and comparable in length. It returns that line's length, or 0 when there is none.
// Corners may move to where the lines cross, while the centre and the module sizes keep their
// values.
float LVXQRLineLocator::FindClosingLine(Square& square) const {
    constexpr float kMostUnequal = 1.9f;
    const OV_ContourLine& seed = Line(square.seed);
    for (const int end : {0, 1}) {
        const EndNeighbourRecord& record = square.neighbours[end];
        std::vector<EndNeighbourRecord> beyond;
        CollectEndNeighbourLines(record.line, record.junctionAtFirstVertex ? 1 : 0, beyond);
        for (const EndNeighbourRecord& found : beyond) {
            const OV_ContourLine& line = Line(found.line);
            if (found.line == square.seed || !AreParallel(line, seed) ||
                RatioOf(line.GetRealLength(), seed.GetRealLength()) >= kMostUnequal) {
                continue;
            }
            // End 0 belongs to corner 3 and end 1 to corner 2, so the two always add up to 5.
            const int ownCorner = end == 0 ? 3 : 2, otherCorner = 5 - ownCorner;
            if (!record.sharesVertex) CalcLinesIntersection(line, Line(record.line), square.corners[ownCorner]);
            CalcLinesIntersection(line, Line(square.neighbours[1 - end].line), square.corners[otherCorner]);
            // The mark stays even when a later step rejects the square.
            StatusOf(found.line) |= LS_IN_FINDER;
            return line.GetRealLength();
        }
    }
    return 0;
}

// Lines one or two modules outside of the sides.
void LVXQRLineLocator::FindOuterSideLines(const Square& square, const OVQuadEdges& sides, int found[4]) const {
    constexpr int kMostPaperMode = 3;
    constexpr float kLeastInk = 0.2f;
    const bool isRing = square.kind == Square::kRing;
    for (int i = 0; i < 4; ++i) {
        found[i] = -1;
        // Even sides run along the seed, so the distance across them is measured in modules along
        // the neighbours. The outer edge is one module away from the ring's and two from the
        // innermost square's.
        const float distance = square.modules[i % 2 == 0 ? 1 : 0] * (isRing ? 1 : 2);
        const Point place = sides[i].CalcTranslatedPoint(LSTD_LEFT, static_cast<int>(distance + 0.5f));
        if (place.x < 0 || place.y < 0 || place.x >= mWidth || place.y >= mHeight) continue;
        // Seven modules against five or three. An innermost side of 15 pixels with modules of 5
        // expects about 35 pixels at a distance of 10; lengths between about 18 and 45 and
        // distances between 4 and 15 are accepted.
        const float expected = sides[i].GetRealLength() * (isRing ? 1.4f : 2.333f);
        const Point cell = mLineIndex->CalcPosition(place, -1);
        for (const OVSpatialIndexOfLines::Entry& entry : mLineIndex->GetCell(0, cell.y, cell.x)) {
            const OV_ContourLine& line = Line(entry.line);
            const float length = line.GetRealLength(),
                        away = std::fabs(sides[i].CalcDistanceToPoint(line.GetVertex(1)));
            if (!AreParallel(line, sides[i]) || length <= 0.5f * expected || length >= 1.3f * expected ||
                away <= 0.4f * distance || away >= 1.5f * distance) {
                continue;
            }
            if (!isRing) {
                // The way from the innermost square to the outer edge crosses one module of paper
                // and one of ink, so a line with hardly any ink before it is not that edge.
                float ink = 0;
                OV_ImageProcess::LineWRatio(*contourImage->GetBinaryImage(),
                                            {sides[i].GetMidPoint(), line.GetMidPoint()}, ink, kMostPaperMode);
                if (ink < kLeastInk) continue;
            }
            found[i] = entry.line;
            StatusOf(entry.line) |= LS_IN_FINDER;
            break;
        }
    }
}

bool LVXQRLineLocator::WidenToOuterSquare(Square& square) const {
    const OVQuadEdges sides = OV_Quad(square.GetQuad()).GetEdges();
    int found[4];
    FindOuterSideLines(square, sides, found);
    // The squared diagonal of one module for the ring and of two for the innermost square. With a
    // module of 5 the corners move outwards by 7 or 14 pixels.
    const double module = square.ModuleSize(), diagonals = square.kind == Square::kRing ? 2 : 8;
    for (int i = 0; i < 4; ++i) {
        // Corner i lies between side i and the side before it. Only when both have an outer line
        // can these be crossed; otherwise the corner is pushed away from the centre.
        const int previous = (i + 3) % 4;
        if (found[i] >= 0) {
            float& longest = square.longestSides[i % 2 == 0 ? 0 : 1];
            longest = std::max(longest, Line(found[i]).GetRealLength());
        }
        if (found[i] >= 0 && found[previous] >= 0) {
            CalcLinesIntersection(Line(found[i]), Line(found[previous]), square.corners[i]);
            continue;
        }
        // A corner on the centre gives no direction to stretch in.
        if (square.corners[i] == square.centre) return false;
        const Segment outward(square.centre, square.corners[i]);
        const double distance =
            outward.GetRealLength() + static_cast<int>(std::sqrt(diagonals * module * module) + 0.5);
        Segment stretched = outward;
        stretched.StretchLength(LSPA_SECOND, distance - outward.GetRealLength(), LSLTM_PIXELS);
        square.corners[i] = stretched.GetEndPoint();
    }
    return true;
}

// The nested squares have three sides on each side of the centre; anything else counts against the pattern.
int LVXQRLineLocator::ScoreLines(const Square& square, const std::vector<ListedLine>& listed,
                                 QRPatternInfo& pattern) const {
    struct Slot {
        int count = 0;
        float longest = 0;
        void Add(float length) {
            ++count;
            longest = std::max(longest, length);
        }
    };
    Slot slots[2][2];  // along the seed, along its neighbours; on either side of the centre
    int sideAngles[2] = {-1, -1}, counts[2] = {0, 0}, tooLong = 0, middle = 0, shortOnes = 0;
    const float least[2] = {1.6f * square.modules[0], 1.6f * square.modules[1]};
    const float most[2] = {1.1f * square.longestSides[0], 1.1f * square.longestSides[1]};
    const auto add = [&](int direction, const Segment& line) {
        // The first line added in a direction decides which side of the centre is slot 0; lines on
        // the opposite side go to slot 1.
        if (sideAngles[direction] < 0) sideAngles[direction] = Segment(square.centre, line.GetMidPoint()).GetAngle(360);
        const bool isSameSide = IsPointOnAngleSide(square.centre, line, sideAngles[direction]);
        slots[direction][isSameSide ? 0 : 1].Add(line.GetRealLength());
    };
    for (const ListedLine& entry : listed) {
        const OV_ContourLine& line = Line(entry.index);
        const float length = line.GetRealLength();
        if (entry.direction >= 0 && length > least[entry.direction] && length <= most[entry.direction]) {
            ++counts[entry.direction];
            add(entry.direction, line);
        } else if (length > std::max(most[0], most[1])) {
            ++tooLong;
        } else {
            // Lines in neither direction end up here, as do those outside the limits of their own
            // direction, unless they were too long for both.
            ++(length > std::max(least[0], least[1]) ? middle : shortOnes);
        }
    }
    // The seed and its neighbours fill the slots but not the counts. A complete pattern so has
    // counts of 5 and 4, both in the best range.
    add(0, Line(square.seed));
    add(1, Line(square.neighbours[0].line));
    add(1, Line(square.neighbours[1].line));
    int score = (shortOnes > 9 ? -25 : 0) - 15 * middle - 25 * tooLong;
    for (int direction : {0, 1}) {
        const Slot *own = slots[direction], &a = own[0], &b = own[1];
        // A pattern needs lines on both sides of the centre; 0 is below the least score in Locate.
        // Past this point no slot is empty, so the division below has a length above zero.
        if (a.count == 0 || b.count == 0) return 0;
        const int count = counts[direction];
        score += count >= 3 && count <= 5 ? 50 : count >= 2 && count <= 7 ? 30 : 0;
    }
    if (counts[0] + counts[1] < 8) {
        int unequal = 0;
        for (int direction : {0, 1}) {
            const float a = slots[direction][0].longest, b = slots[direction][1].longest;
            // In percent of the shorter one: longest lines of 35 and 28 pixels differ by 7, which
            // takes 25 from the weight.
            unequal = std::max(unequal, std::min(100, static_cast<int>(std::fabs(a - b) / std::min(a, b) * 100)));
        }
        pattern.weight = static_cast<uint8_t>(pattern.weight - unequal);
    }
    return score;
}

bool LVXQRLineLocator::ShowsFinderRuns(const Square& square) const {
    const Point* v = square.corners;
    const auto middle = [this](const Point& a, const Point& b) {
        const Point point = Truncated(MiddleOf(a, b));
        // Widened corners may lie outside of the image, and the middle of a side with them.
        return Point(std::clamp(point.x, 0, mWidth - 1), std::clamp(point.y, 0, mHeight - 1));
    };
    const OVMatrix& binary = *contourImage->GetBinaryImage();
    // The runs need to show in one direction only, either between the seed's side and the opposite
    // one or between the other two.
    return MatchFinderRunsOnLine(binary, middle(v[2], v[3]), middle(v[0], v[1])) ||
           MatchFinderRunsOnLine(binary, middle(v[3], v[0]), middle(v[1], v[2]));
}

}  // namespace orvane::lvx
