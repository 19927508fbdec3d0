/*
 * Turns one scanned row over evenly spaced bars into the area of a postal code. The row is moved
 * and turned while that gains bars or shortens their spacing, then pushed to either side until too
 * few bars remain, and a line midway between these two edges is measured anew. Beyond each edge a
 * search looks for the longer bars going on alone, and the sides that have them decide the state
 * and the corners of the area. A row that fails leaves its image and edges behind, so that later
 * rows between those edges are turned down before this work starts again.
 */
#include "localization/locators/scans/postal_direct_scan_locator.h"

#include <algorithm>
#include <cmath>

#include "localization/locators/patterns/postal_verification.h"
#include "pipeline/line_evenness.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

using Point = OVPoint_<int>;
using Segment = OV_LineSegmentEnhanced;

// Index 0 is the right of a line's direction and index 1 its left, which on a row read from left
// to right means below and above. The arrays edges, sides and isFound share this order, so it
// can't be changed in one place alone.
constexpr int kSides[2] = {LSTD_RIGHT, LSTD_LEFT};

Point StartOf(const SegmentInfo& run) { return {run.startX, run.startY}; }
Point EndOf(const SegmentInfo& run) { return {run.endX, run.endY}; }

// Four times as long, about its middle.
Segment Stretched(const Segment& line) {
    // The fraction is what gets added, not the resulting factor: 3 on a line of 100 gives 400.
    // IsRefused undoes this with -0.75, so the two numbers belong together.
    Segment stretched = line;
    stretched.StretchLength(LSPA_MIDDLE, 3, LSLTM_FRACTION);
    return stretched;
}

}  // namespace

// Even bars along a line.
struct LVXPostCodeDirectScanLocator::BarTrain {
    bool isEven = false;
    Segment extent;
    // A barCount of -1 marks a train that could not be measured. It is below any count a fitting
    // holds, so TakeLonger turns it down without a special case.
    int barCount = 0, spaceCount = 0;
    float meanBar = 0, meanSpace = 0, score = 0;
    float pitch = 0;  // from bar to bar
    // Still has the space behind the last bar that Judge drops from its own copy of the runs. Code
    // that indexes these runs must therefore expect an even number of them as well as an odd one.
    OV_BinaryImageProbeLine line;
};

OV_BinaryImageProbeLine LVXPostCodeDirectScanLocator::Probe(const Segment& line) const {
    OV_BinaryImageProbeLine::ParameterObject settings(image->GetBinaryImage().get(), line);
    settings.specks = 1;
    settings.firstColour = kInk;
    settings.completesFirstRun = settings.completesLastRun = true;
    return {settings, 0};
}

// The extent is set only for an even train and reaches from the outer edge of the first bar to
// that of the last. Check isEven before using it or the measured widths.
LVXPostCodeDirectScanLocator::BarTrain LVXPostCodeDirectScanLocator::Judge(const OV_BinaryImageProbeLine& line,
                                                                           bool allowFewBars) const {
    BarTrain train;
    train.line = line;
    OV_BinaryImageProbeLine::SegmentVec runs = line.GetSegmentInfoVector();
    // The paper behind the last bar is no space between bars.
    if (!runs.empty() && runs.back().colour != kInk) runs.pop_back();
    train.isEven = !runs.empty() && LocatorScoreLines(runs, &train.barCount, &train.spaceCount, &train.meanBar,
                                                      &train.meanSpace, allowFewBars, &train.score, 0);
    if (train.isEven) train.extent.SetVertices(StartOf(runs.front()), EndOf(runs.back()));
    return train;
}

// Past both ends, as far as bars and spaces of the measured widths go on.
void LVXPostCodeDirectScanLocator::ExtendAndMeasurePostalScan(BarTrain& train) const {
    constexpr int kReach = 200;
    const auto atLeast = [](float width) { return static_cast<int>(std::max(1.0f, width)); };
    // The limits leave room for rounding on small widths. A mean bar of 5 pixels admits bars of 4
    // to 7, and a mean space of 4 admits spaces of 2 to 5. Spaces may shrink further than bars
    // before the walk stops.
    const int leastBar = atLeast(0.8f * train.meanBar), mostBar = static_cast<int>(1.2f * train.meanBar + 1);
    const int leastSpace = atLeast(0.5f * train.meanSpace), mostSpace = static_cast<int>(1.2f * train.meanSpace + 1);
    const OV_BinaryImageProbeLine::SegmentVec& measured = train.line.GetSegmentInfoVector();
    const size_t count = measured.size();
    if (count < 2) {
        train.barCount = -1;
        train.pitch = 0;
        return;
    }
    Point ends[2] = {train.extent.GetStartPoint(), train.extent.GetEndPoint()};
    // The pitch is taken from the start of the first bar to the end of the last space, which makes
    // a whole number of bar and space pairs. With an odd number of runs the last one is a bar, so
    // the space before it is used.
    Point pitchEnds[2] = {ends[0], EndOf(measured[count % 2 != 0 ? count - 2 : count - 1])};
    for (const int pass : {0, 1}) {
        // The second pass probes backwards, from the end that the first may have moved, so that
        // the same extension now runs past the start. Its runs count from there, hence a known
        // number of its own.
        OV_BinaryImageProbeLine line = pass == 0 ? train.line : Probe({ends[1], ends[0]});
        const size_t known = line.GetSegmentInfoVector().size();
        line.ExtendProbeLine(kReach);
        const OV_BinaryImageProbeLine::SegmentVec& runs = line.GetSegmentInfoVector();
        for (size_t i = known; i < runs.size(); ++i) {
            const bool isBar = runs[i].colour == kInk;
            if (runs[i].length < (isBar ? leastBar : leastSpace) || runs[i].length > (isBar ? mostBar : mostSpace))
                break;
            if (!isBar) {
                ++train.spaceCount;
                continue;
            }
            ++train.barCount;
            ends[1 - pass] = EndOf(runs[i]);
            // Going forward, the space before the new bar closes the last full pair. Going
            // backward, the far end of the bar is the new beginning of the first pair, so the bar
            // itself is included.
            pitchEnds[1 - pass] = pass == 0 && i > 0 ? EndOf(runs[i - 1]) : EndOf(runs[i]);
        }
        // A space is counted before it is known whether a fitting bar follows. If none did, the
        // space lies outside the train and is taken back, or it would make the pitch too small.
        if (train.spaceCount >= train.barCount) --train.spaceCount;
    }
    train.extent.SetVertices(ends[0], ends[1]);
    train.pitch = train.spaceCount > 0
                      ? static_cast<float>(pitchEnds[0].DistanceTo(pitchEnds[1])) / static_cast<float>(train.spaceCount)
                      : 0;
}

// Moves and turns a scan line until it runs across as many bars as possible.
class LVXPostCodeDirectScanLocator::TrainFitting {
public:
    TrainFitting(const LVXPostCodeDirectScanLocator& locator, const Segment& scan, int barCount, float pitch)
        : mLocator(locator), mScan(scan), mBase(Stretched(scan)), mBarCount(barCount), mPitch(pitch) {}

    void Run() {
        constexpr int kMostPasses = 64;
        // The first move is a whole pitch, later ones are finer the more bars are known: a pitch
        // of 12 with 8 bars gives 24 / 8 + 0.5, cut to 3 pixels.
        int step = static_cast<int>(mPitch);
        for (int pass = 0; pass < kMostPasses && !mLocator.image->IsNeedExiting(); ++pass) {
            // Both are tried in every pass, and turning starts from the line that moving may just
            // have replaced. The loop ends when neither helps, and the limit on passes bounds it
            // in any case.
            const bool isMoved = Translate(step), isTurned = Turn();
            if (!isMoved && !isTurned) return;
            step = static_cast<int>(2 * mPitch / static_cast<float>(mBarCount) + 0.5f);
        }
    }
    const Segment& GetScan() const { return mScan; }
    int GetBarCount() const { return mBarCount; }

private:
    // Takes a line on which more bars stand.
    bool TakeLonger(BarTrain& train) {
        mLocator.ExtendAndMeasurePostalScan(train);
        // Demanding strictly more bars keeps the fitting from swapping between equal lines for
        // ever. The negated comparison also turns down a pitch that is not a number.
        if (train.barCount <= mBarCount || !(train.pitch > 0)) return false;
        mBarCount = train.barCount;
        mPitch = train.pitch;
        mScan = mBase = Stretched(train.extent);
        return true;
    }

    bool Translate(int step) {
        // The value -1 stands for no move at all, so the lengthened line is first judged where it
        // lies. The first direction that gains bars wins, and the others are left for the next
        // pass.
        for (const int direction : {-1, int{LSTD_LEFT}, int{LSTD_RIGHT}}) {
            Segment line = mBase;
            if (direction >= 0) line.TranslateBasedOnDirection(direction, step);
            BarTrain train = mLocator.Judge(mLocator.Probe(line), false);
            if (train.isEven && TakeLonger(train)) return true;
        }
        return false;
    }

    bool Turn() {
        constexpr int kMostTurns = 64;
        bool isImproved = false;
        for (const int sense : {1, -1}) {
            for (int i = 0; i < kMostTurns && !mLocator.image->IsNeedExiting(); ++i) {
                Segment line = mBase;
                // More bars make a longer line, whose ends swing further, so the turn gets
                // smaller: 3 at 20 bars, 1 above 40. The count starts at 3 or more and never
                // falls, so it can't divide by zero.
                line.Rotate(LSPA_MIDDLE, sense * (40 / mBarCount + 1));
                // Turning a line of four times the length can swing its ends out of the image.
                line.MakeLineInBounds(mLocator.image->GetWidth(), mLocator.image->GetHeight());
                BarTrain train = mLocator.Judge(mLocator.Probe(line), false);
                if (!train.isEven || !TakeShorterPitch(train)) break;
                isImproved = true;
            }
        }
        return isImproved;
    }

    // The bars stand closest where the line crosses them at right angles.
    bool TakeShorterPitch(BarTrain& train) {
        const OV_BinaryImageProbeLine::SegmentVec& runs = train.line.GetSegmentInfoVector();
        // Bars and spaces alternate from a bar at index 0, so the n-th space has index 2n - 1.
        // With 9 spaces the span ends at run 17 and holds 9 whole pitches.
        const int last = 2 * train.spaceCount - 1;
        if (last < 0 || last >= static_cast<int>(runs.size())) return false;
        const float pitch = static_cast<float>(StartOf(runs.front()).DistanceTo(EndOf(runs[last]))) /
                            static_cast<float>(train.spaceCount);
        // A line without a shorter pitch, or with fewer bars, can still win if following the bars
        // past its ends brings the count above the best so far.
        if (!(pitch < mPitch) || train.barCount < mBarCount) return TakeLonger(train);
        mPitch = pitch;
        mBarCount = train.barCount;
        mBase = Stretched(train.extent);
        return true;
    }

    const LVXPostCodeDirectScanLocator& mLocator;
    // mScan is the result and changes only when bars are gained. mBase is where the next trial
    // starts and also follows a turn that merely shortened the pitch.
    Segment mScan, mBase;
    int mBarCount;
    float mPitch;
};

// Moves the scan line to either side as far as both of its halves meet enough bars.
bool LVXPostCodeDirectScanLocator::FindPostalEdgeLines(const Segment& scan, int barCount, Segment edges[2]) const {
    constexpr int kFirstStep = 8, kMostTurn = 10, kMostMoves = 4096;
    constexpr size_t kFewestRuns = 20;
    // Not reset between the sides: the second search sets out from the first edge and crosses the
    // bars again on its way to the other.
    Segment base = scan;
    for (const int side : {0, 1}) {
        int step = kFirstStep;
        for (int move = 0; step > 0 && move < kMostMoves && !image->IsNeedExiting(); ++move) {
            Segment line = base;
            line.TranslateBasedOnDirection(kSides[side], step);
            bool isTaken = false;
            if (Probe(line).GetSegmentInfoVector().size() >= kFewestRuns) {
                const auto passes = [&](const Point& end) {
                    // Judging from each outer end to the middle shows which end has left the bars.
                    // Of 30 bars, each half must show at least 13.
                    const BarTrain half = Judge(Probe({end, line.GetMidPoint()}), false);
                    return half.isEven && half.barCount >= static_cast<int>(0.45 * barCount);
                };
                const bool halves[2] = {passes(line.GetStartPoint()), passes(line.GetEndPoint())};
                isTaken = halves[0] && halves[1];
                // One good half means that the line leaves the bars at a slant. It is turned about
                // its middle by the current step and then judged as a whole, where 21 of 30 bars
                // are enough.
                if (halves[0] != halves[1]) {
                    line.RotateBasedOnDistance(step, halves[side], LSPA_MIDDLE);
                    const BarTrain turned = Judge(Probe(line), false);
                    isTaken = turned.isEven && turned.barCount >= 0.7 * barCount;
                }
            }
            if (isTaken) {
                base = line;
            } else {
                // Halving closes in on the edge to the pixel. For one 21 pixels away the line goes
                // to 8 and 16, fails at 24, takes 20, fails at 24 and 22, takes 21, fails at 22
                // and stops.
                step /= 2;
            }
        }
        edges[side] = base;
    }
    const int turn = std::abs(edges[0].GetAngle(360) - edges[1].GetAngle(360));
    // The smaller way round counts, so angles of 358 and 3 differ by 5 and not by 355.
    return std::min(turn, 360 - turn) < kMostTurn;
}

// Beyond the middle part of a code, where the longer bars alone go on evenly.
bool LVXPostCodeDirectScanLocator::FindSideOfBars(const Segment& centre, const BarTrain& train, int direction,
                                                  int height, Segment& found) const {
    // For a height of 12 the reference lies 12 from the centre line, and the trial lines follow at
    // 16, 20 and so on up to 48.
    const int step = static_cast<int>(std::max(1.0, height / 3 + 0.5)), limit = 3 * height;
    const float tolerance = 0.1f * train.meanBar;
    const auto half = static_cast<int>(0.5f * centre.GetRealLength());
    Segment base = centre;
    base.TranslateBasedOnDirection(direction, height);
    OV_BinaryImageProbeLine reference = Probe(base);
    Point previousStart(-1, -1);
    for (int distance = step; distance <= limit; distance += step) {
        const OV_BinaryImageProbeLine::SegmentVec& runs = reference.GetSegmentInfoVector();
        const auto count = static_cast<int>(runs.size());
        if (count < 1 || count < 0.2 * train.barCount || StartOf(runs.front()).DistanceTo(EndOf(runs.back())) < half) {
            return false;
        }
        Segment line = base;
        line.TranslateBasedOnDirection(direction, distance);
        const OV_BinaryImageProbeLine probe = Probe(line);
        const auto probed = static_cast<int>(probe.GetSegmentInfoVector().size());
        // Close to twice as many runs as bars means that the line still crosses nearly all bars,
        // long and short. Such a line is passed over and does not become the reference.
        if (line.GetStartPoint() == previousStart || probed > 1.8 * train.barCount) continue;
        previousStart = line.GetStartPoint();
        const int difference = std::abs(reference.CountWhitePixelNumber() - probe.CountWhitePixelNumber());
        // Two successive lines must agree, in their number of runs and in their white pixels per
        // run, before the place is taken as a field of bars.
        if (std::abs(probed - count) <= 1 && static_cast<float>(difference) / static_cast<float>(count) <= tolerance) {
            found = line;
            return true;
        }
        reference = probe;
    }
    return false;
}

// All places on one field of bars lead to the same edges.
bool LVXPostCodeDirectScanLocator::IsRefused(const Segment& scan) const {
    if (image != mRefusedImage) return false;
    Segment upper = mRefusedEdges[1], lower = mRefusedEdges[0];
    for (Segment* edge : {&upper, &lower}) {
        edge->StretchLength(LSPA_MIDDLE, -0.75,
                            LSLTM_FRACTION);  // a fitted line is four times as long as the bars reach
    }
    const auto isBetweenEdges = [&](const Point& point) {
        const float place = lower.CalcRelativeCoordFromPoint(point);
        const float above = upper.CalcDistanceToPoint(point), below = lower.CalcDistanceToPoint(point);
        return place >= 0 && place <= 1 &&
               (std::min(std::abs(above), std::abs(below)) < 1 || (above > 0) != (below > 0));
    };
    return isBetweenEdges(scan.GetStartPoint()) && isBetweenEdges(scan.GetEndPoint());
}

bool LVXPostCodeDirectScanLocator::Locate(int row, int firstX, int lastX) {
    constexpr int kFewestRuns = 7;
    const Segment scan({firstX, row}, {lastX, row});
    if (IsRefused(scan)) return false;
    const OV_BinaryImageProbeLine line = Probe(scan);
    const OV_BinaryImageProbeLine::SegmentVec& runs = line.GetSegmentInfoVector();
    const auto count = static_cast<int>(runs.size());
    if (count < kFewestRuns) return false;
    const bool endsWithBar = runs.back().colour == kInk;
    const Point pitchEnd = EndOf(runs[endsWithBar ? count - 2 : count - 1]);
    const int barCount = endsWithBar ? (count + 1) / 2 : count / 2;
    const float pitch = 2 * static_cast<float>(StartOf(runs.front()).DistanceTo(pitchEnd)) /
                        static_cast<float>(endsWithBar ? count - 1 : count);
    TrainFitting fitting(*this, scan, barCount, pitch);
    fitting.Run();
    // Both edges begin as the fitted line. If BuildZone gives up before searching for them, the
    // refusal still covers that line.
    Segment edges[2] = {fitting.GetScan(), fitting.GetScan()};
    if (BuildZone(fitting.GetScan(), fitting.GetBarCount(), edges)) return true;
    mRefusedImage = image;
    std::copy(edges, edges + 2, mRefusedEdges);
    return false;
}

bool LVXPostCodeDirectScanLocator::BuildZone(const Segment& scan, int barCount, Segment edges[2]) {
    constexpr int kFewestBars = 20, kMostBars = 80, kFewestBarsOfCode = 30;
    if (barCount < kFewestBars || barCount > kMostBars || !FindPostalEdgeLines(scan, barCount, edges)) return false;
    const Segment centreLine(Truncated(MiddleOf(edges[0].GetStartPoint(), edges[1].GetStartPoint())),
                             Truncated(MiddleOf(edges[0].GetEndPoint(), edges[1].GetEndPoint())));
    BarTrain train = Judge(Probe(centreLine), AllowsFewBars(*image));
    if (!train.isEven) return false;
    ExtendAndMeasurePostalScan(train);
    if (train.barCount < kFewestBarsOfCode) return false;

    // The current zone is replaced before the sides are known. When the search below fails it is
    // left without corners, so only a true result makes it usable.
    currentZone = MakeOVRefOfObject<LVX_CodeArea>(image->GetWidth(), image->GetHeight());
    LVX_CodeArea& zone = *currentZone;
    zone.moduleSize = train.meanBar;
    zone.formats.AddFormats(BFG_POSTAL);
    zone.formats.SetConfidence(BFG_POSTAL, static_cast<uint8_t>(std::clamp(train.score * 100, 0.0f, 100.0f)));
    const Point start = train.extent.GetStartPoint(), end = train.extent.GetEndPoint();
    zone.postalPoints = {start, end};
    // Half the mean distance of the edges, plus 1.5, so that the search begins just past them:
    // distances of 20 and 22 give 10.5 + 1.5 = 12.
    const auto height = static_cast<int>((edges[0].GetEndPoint().DistanceTo(edges[1].GetEndPoint()) +
                                          edges[0].GetStartPoint().DistanceTo(edges[1].GetStartPoint())) *
                                             0.25 +
                                         1.5);
    Segment sides[2];
    bool isFound[2];
    for (const int side : {0, 1}) {
        isFound[side] = FindSideOfBars(train.extent, train, kSides[side], height, sides[side]);
        if (!isFound[side]) continue;
        zone.postalPoints.push_back(sides[side].GetStartPoint());
        zone.postalPoints.push_back(sides[side].GetEndPoint());
    }
    if (!isFound[0] && !isFound[1]) return false;
    zone.postalState = isFound[0] && isFound[1] ? MSK_FOUR_STATE : MSK_TWO_STATE;
    // Where no longer bars were found, the measured centre line itself bounds the area on that
    // side.
    const Segment& upper = isFound[1] ? sides[1] : train.extent;
    const Segment& lower = isFound[0] ? sides[0] : train.extent;
    zone.SetVertices(
        OVQuadPoints{upper.GetStartPoint(), upper.GetEndPoint(), lower.GetEndPoint(), lower.GetStartPoint()});
    zone.angle = zone.GetOrientationAngle(360);
    return true;
}

}  // namespace orvane::lvx
