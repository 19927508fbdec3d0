/*
 * Collects the lines that look like further edges of the same row of bars as a seed. Run probes
 * outwards on both sides in turn; lines that resemble the seed are taken, and the outermost one
 * becomes the start of the next probe. Once enough lines are there, a fitted centre line can
 * replace the right angle to the bars as the way to go. Taken lines carry a temporary status in
 * the shared table, which is put back before the group is framed and returned. When time runs out,
 * an empty group comes back.
 */
#include <algorithm>
#include <cmath>
#include <optional>

#include "localization/locators/lines/line_segs_locator_base.h"
#include "localization/locators/patterns/quad_cells.h"
#include "localization/shapes/bar_line_geometry.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovlinesegmentalgorithm.h"

namespace orvane::lvx {
namespace {

using Line = OV_LineSegmentEnhanced;

bool LooksAlong(int a, int b) {
    const int difference = std::abs(a - b);
    return difference < 91 || difference > 270;
}

// Looks for the next bar edges on both sides of a seed, again and again, until there are no more.
class ParallelGroupGrowth {
public:
    // The values are worked out from one another, so the order of the member declarations counts:
    // mSeed comes before mLength, and mLength and mMostReach before mStep. In a large image a seed
    // of 40 pixels gives a step of 24, a half width of 10, a centre tolerance of 4 and an angle
    // tolerance of 10 degrees; from 60 pixels on the last stays at 8.
    ParallelGroupGrowth(const OVContourImg& contours, const std::vector<OV_ContourLine>& lines,
                        const OVSpatialIndexOfLines& index, int level, int seed, std::vector<uint8_t>& status)
        : mContours(contours),
          mLines(lines),
          mIndex(index),
          mLevel(level),
          mSeedIndex(seed),
          mSeed(lines[seed]),
          mSeedAngle(mSeed.GetAngle(180)),
          mStatus(status),
          mPoll(contours),
          mLength(mSeed.GetRealLength()),
          mMostReach(std::min(contours.GetWidth(), contours.GetHeight()) - 1),
          mStep(std::min(MathUtils::round(0.6f * mLength), mMostReach)),
          mHalfWidth(std::min(MathUtils::round(0.25f * mLength), mMostReach / 2)),
          mAngleTolerance(14 - (mLength > 60 ? 6 : static_cast<int>(mLength / 10))),
          mCentreTolerance(0.1f * mLength) {}

    ParallelLineGroup Run() {
        // The seed is not put in beforehand; a probe takes it like other lines, which the test for
        // growth has to allow for.
        while ((mIsOpen[0] || mIsOpen[1]) && !mIsStopped) {
            FitCentreLine();
            for (const int direction : {0, 1}) {
                if (mIsOpen[direction] && !mIsStopped) GrowInDirection(direction);
            }
        }
        // The saved values match the members by place, so this must run before anything reorders
        // them, and also after a stop, or the lines would stay taken.
        for (size_t i = 0; i < mGroup.members.size(); ++i) mStatus[mGroup.members[i].index] = mSavedStatus[i];
        if (mIsStopped) return {};
        FrameGroup();
        return std::move(mGroup);
    }

private:
    std::vector<GroupMember>& Members() { return mGroup.members; }

    // In a long group the middles of its typical lines tell how the row runs.
    void FitCentreLine() {
        constexpr size_t kFewestLines = 10;
        constexpr float kGoodScore = 70;
        if (mIsFitted || Members().size() < kFewestLines) return;
        if (mGroup.median < 0) mGroup.median = FindMedian();
        const float median = mLines[mGroup.median].GetRealLength();
        std::vector<OVPoint_<int>> middles;
        for (const GroupMember& member : Members()) {
            const float length = mLines[member.index].GetRealLength();
            if (length > 0.9f * median && length < 1.1f * median) middles.push_back(mLines[member.index].GetMidPoint());
        }
        if (middles.size() < kFewestLines) return;
        // With fewer typical lines the fit is left to a later round. Past this point it is not
        // tried again, even if it fails.
        mIsFitted = true;
        OV_LineSegment fitted;
        if (!OVLineSegmentAlgorithm::FitLine(fitted, middles, mContours.GetWidth(), mContours.GetHeight())) return;
        const Line line(fitted.GetStartPoint(), fitted.GetEndPoint());
        float score = 0;
        for (const OVPoint_<int>& middle : middles) {
            const float distance = std::fabs(line.CalcDistanceToPoint(middle));
            if (distance < mCentreTolerance) {
                // Each middle adds up to 100 / n, falling to 0 at the tolerance. If all middles
                // lie within it, a sum above 70 means a mean distance below 30 percent of the
                // tolerance: 1.5 pixels for a seed of 50.
                score += (mCentreTolerance - distance) / mCentreTolerance * 100 / static_cast<float>(middles.size());
            }
        }
        if (!(score > kGoodScore)) return;
        mCentreTolerance *= 2;
        mCentre = line;
        mIsOpen[0] = mIsOpen[1] = true;
        mIsExtended = false;
    }

    int FindMedian() {
        std::vector<std::pair<float, int>> lengths;
        for (const GroupMember& member : Members()) {
            lengths.emplace_back(mLines[member.index].GetRealLength(), member.index);
        }
        const auto median = lengths.begin() + static_cast<ptrdiff_t>(lengths.size() / 2);
        std::nth_element(lengths.begin(), median, lengths.end(),
                         [](const auto& a, const auto& b) { return a.first > b.first; });
        return median->second;
    }

    void GrowInDirection(int direction) {
        const size_t count = Members().size();
        const auto hasOnlySeed = [this] { return Members().size() == 1 && Members()[0].index == mSeedIndex; };
        Probe(direction);
        // The step doubles once for both directions together, to get across a gap wider than
        // usual, and a new centre line permits it again. Finding the seed alone is not progress. A
        // step of 24 becomes 48 and stays so.
        if ((Members().size() == count || hasOnlySeed()) && !mIsExtended && !mIsStopped) {
            mIsExtended = true;
            mStep *= 2;
            Probe(direction);
        }
        const size_t grown = Members().size() - count;
        if (grown == 0 || (grown == 1 && Members().back().index == mSeedIndex)) {
            mIsOpen[direction] = false;
        } else {
            mFrontier[direction] = ExtremeOf(direction);
        }
    }

    int ExtremeOf(int direction) const { return direction == 0 ? mLeastLine : mMostLine; }

    // Away from the lines that were found.
    int OutwardAngle(int direction) const {
        const int angle = mLines[mFrontier[direction]].GetAngle(360);
        // With the seed at 90 degrees, direction 0 leads to 0 and direction 1 to 180. A frontier
        // at 270 looks the other way, and the opposite sign gives 360 and 180, the same two ways.
        return mLooksAlong[direction] == (direction == 0) ? angle - 90 : angle + 90;
    }

    Line MakeProbe(int direction) const {
        const Line& frontier = mLines[mFrontier[direction]];
        const OVPoint_<int> middle = frontier.GetMidPoint();
        const int outward = (OutwardAngle(direction) + 360) % 360;
        if (!mCentre) return {middle, outward, static_cast<double>(mStep)};
        OVPoint_<int> start = middle;
        if (std::fabs(mCentre->CalcDistanceToPoint(middle)) > 0.2f * mLength) {
            IntersectLineSegments(*mCentre, frontier, start);
        }
        const int along = mCentre->GetAngle(360);
        return {start, LooksAlong(along, outward) ? along : (along + 180) % 360, static_cast<double>(mStep)};
    }

    void Probe(int direction) {
        const Line probe = MakeProbe(direction);
        Line left = probe, right = probe;
        left.TranslateBasedOnDirection(LSTD_LEFT, mHalfWidth);
        right.TranslateBasedOnDirection(LSTD_RIGHT, mHalfWidth);
        const OVQuadPoints narrow{left.GetStartPoint(), left.GetEndPoint(), right.GetEndPoint(), right.GetStartPoint()};
        const Line& frontier = mLines[mFrontier[direction]];
        const int dx = probe.GetEndPoint().x - probe.GetStartPoint().x;
        const int dy = probe.GetEndPoint().y - probe.GetStartPoint().y;
        const auto beyond = [dx, dy](const OVPoint_<int>& p) { return OVPoint_<int>(p.x + dx, p.y + dy); };
        // The narrow region is half a seed length wide around the probe; the wide one is the area
        // the frontier sweeps over the step. Cells come from the narrow one in both cases, and the
        // wide one tests the middles as long as no centre line is known.
        const OVQuadPoints wide{frontier.GetStartPoint(), beyond(frontier.GetStartPoint()),
                                beyond(frontier.GetEndPoint()), frontier.GetEndPoint()};
        const QuadCells covered = CollectQuadCellsByDistance(mContours.GetWidth(), mContours.GetHeight(), frontier,
                                                             narrow, mIndex.GetBlockExponent() + mLevel, false);
        for (const CellDistance& cell : covered.cells) {
            for (const OVSpatialIndexOfLines::Entry& entry : mIndex.GetCell(mLevel, cell.cell.y, cell.cell.x)) {
                if (mStatus[entry.line] == LS_TAKEN) continue;
                if (mPoll.IsTimeUp()) {
                    mIsStopped = true;
                    return;
                }
                if (IsAlike(entry.line, direction, mCentre ? narrow : wide)) Take(entry.line, direction);
            }
        }
    }

    bool IsAlike(int index, int direction, const OVQuadPoints& region) const {
        const Line &line = mLines[index], &extreme = mLines[ExtremeOf(direction)];
        const float length = line.GetRealLength(), difference = std::fabs(length - mLength);
        if (difference > 0.35f * mLength || !IsPointInQuad(line.GetMidPoint(), region)) return false;
        // For a seed of 100, a length of 125 passes only if the outermost line so far is longer
        // than 113 and shorter than 137.
        if (difference >= 0.2f * mLength && std::fabs(length - extreme.GetRealLength()) >= 0.12f * mLength)
            return false;
        const int angle = line.GetAngle(180), toSeed = std::abs(angle - mSeedAngle);  // costs most, so it comes last
        if (toSeed >= 15 && toSeed <= 165) return false;
        const int toExtreme = std::abs(angle - extreme.GetAngle(180));
        return std::min(toSeed, toExtreme) <= mAngleTolerance || std::max(toSeed, toExtreme) >= 180 - mAngleTolerance;
    }

    void Take(int index, int direction) {
        const Line& line = mLines[index];
        const OVPoint_<int> middle = line.GetMidPoint();
        const OVPoint_<int>&first = mSeed.GetStartPoint(), &second = mSeed.GetEndPoint();
        // The sign tells the side of the seed. For a seed from (0,0) to (10,0), a middle at (5,-7)
        // gives -70 and so the position -7; 64 bits keep the products from overflowing.
        const int64_t side =
            int64_t{middle.y - first.y} * (second.x - first.x) - int64_t{middle.x - first.x} * (second.y - first.y);
        const float distance = std::fabs(mSeed.CalcDistanceToPoint(middle)), position = side < 0 ? -distance : distance;
        const bool looksAlong = LooksAlong(line.GetAngle(360), mSeed.GetAngle(360));
        Members().push_back({index, position, looksAlong, false, -1});
        if (position > mMostPosition) {
            mMostPosition = position;
            mMostLine = index;
            if (direction == 1) mLooksAlong[1] = looksAlong;
        }
        if (position < mLeastPosition) {
            mLeastPosition = position;
            mLeastLine = index;
            if (direction == 0) mLooksAlong[0] = looksAlong;
        }
        mSavedStatus.push_back(mStatus[index]);
        mStatus[index] = LS_TAKEN;
    }

    // The outermost lines, cut off at the ends of the median one.
    void FrameGroup() {
        constexpr double kAnyLength = 100;
        const Line& reference = mGroup.median >= 0 ? static_cast<const Line&>(mLines[mGroup.median]) : mSeed;
        const int along = mCentre ? mCentre->GetAngle(360) : (mSeed.GetAngle(360) + 270) % 360;
        const int firstEnd = LooksAlong(reference.GetAngle(360), mSeed.GetAngle(360)) ? 0 : 1;
        Line across(reference.GetMidPoint(), along, kAnyLength);
        const Line &most = mLines[mMostLine], &least = mLines[mLeastLine];
        // LVX1DLineLocator::FindCorners reads corners 0 and 1, and 2 and 3, as the two lines
        // across the bars, so the order most, least, least, most has to stay.
        mGroup.quad = {most.GetVertex(0), least.GetVertex(0), least.GetVertex(1), most.GetVertex(1)};
        across.TranslateToPoint(reference.GetVertex(firstEnd), LSPA_MIDDLE);
        CalcLinesIntersection(across, most, mGroup.quad[0]);
        CalcLinesIntersection(across, least, mGroup.quad[1]);
        across.TranslateToPoint(reference.GetVertex(1 - firstEnd), LSPA_MIDDLE);
        CalcLinesIntersection(across, least, mGroup.quad[2]);
        CalcLinesIntersection(across, most, mGroup.quad[3]);
    }

    const OVContourImg& mContours;
    const std::vector<OV_ContourLine>& mLines;
    const OVSpatialIndexOfLines& mIndex;
    const int mLevel, mSeedIndex;
    const Line& mSeed;
    const int mSeedAngle;  // of 180 degrees
    std::vector<uint8_t>& mStatus;
    TimePoll mPoll;
    const float mLength;
    const int mMostReach;
    int mStep;
    const int mHalfWidth, mAngleTolerance;
    float mCentreTolerance;

    ParallelLineGroup mGroup;
    std::vector<uint8_t> mSavedStatus;
    std::optional<Line> mCentre;
    bool mIsFitted = false, mIsExtended = false, mIsStopped = false;
    bool mIsOpen[2] = {true, true}, mLooksAlong[2] = {true, true};
    int mFrontier[2] = {mSeedIndex, mSeedIndex};
    int mMostLine = mSeedIndex, mLeastLine = mSeedIndex;
    // The least position starts high so that the first line taken becomes the least one, even the
    // seed itself; the other side starts from the seed at 0.
    float mMostPosition = 0, mLeastPosition = 99999;
};

}  // namespace

ParallelLineGroup LVXLineSegsLocatorBase::GrowParallelLineGroup(int seed, int level) const {
    constexpr float kLeastSeed = 10;
    constexpr int kLevelsBelow = 2;
    if (!mLineIndex || Line(seed).GetRealLength() < kLeastSeed) return {};
    // Searches two levels lower but not below 0: level 5 becomes 3. The object serves for one run,
    // since Run moves its group out.
    return ParallelGroupGrowth(*contourImage, *lines, *mLineIndex, std::max(level - kLevelsBelow, 0), seed, *mStatus)
        .Run();
}

}  // namespace orvane::lvx
