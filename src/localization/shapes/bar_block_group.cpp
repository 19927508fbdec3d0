/*
 * Grows a row of roughly parallel bars outwards from a seed block, first to one side and then to
 * the other. Each step takes the side of the current bar that faces the walk, lays a search band
 * beside it for each spatial index, and takes in the blocks there that resemble the row; one of
 * them may become the start of the next step. The first step fixes the angle that the rest of both
 * passes is measured against. Linear bars are also kept as members with their distances and cut
 * off at a wide gap, while postal bars, whose lengths vary, go only into the index list.
 */
#include "localization/shapes/bar_block_group.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "localization/shapes/bar_line_geometry.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovlog.h"
#include "platform/base/ovquad.h"

namespace orvane::lvx {
namespace {

using Point = OVPoint_<int>;

bool HasMarkedEdge(const CodeConnBlock& block) { return block.sideIndex >= 0; }

// Angles may lie outside 0 to 359 by a quarter turn.
bool IsOpposite(int a, int b) {
    // Above 270 the two are within a quarter turn again: 350 and -90 differ by 440, which is
    // really 80, so they are not opposite.
    const int difference = std::abs(a - b);
    return difference >= 91 && difference <= 270;
}

// One object serves one walk. It holds references to the contours, the entries and the used flags,
// so these must outlive it, and used needs an element for each block index that the entries can
// yield.
class BarGroupWalk {
public:
    BarGroupWalk(const OVContourImg& contours, int seed, BarBlockGroup& group,
                 const std::vector<SpatialIndexEntry>& entries, bool isPostal, std::vector<uint8_t>& used)
        : mContours(contours),
          mSeed(seed),
          mSeedBlock(GetBarBlock(contours, seed)),
          mGroup(group),
          mEntries(entries),
          mIsPostal(isPostal),
          mUsed(used) {}

    void Run() {
        constexpr int kMostSlender = 128;  // a linear bar is less long than this many of its widths
        // A postal walk needs a seed without a marked edge, any other a linear seed that is not
        // too slender: at 4 pixels wide it may be up to 511 long. The product is taken in 64 bits
        // so that it cannot overflow.
        if (mIsPostal ? HasMarkedEdge(mSeedBlock)
                      : !IsLinear(mSeed) || mSeedBlock.longSide >= int64_t{kMostSlender} * mSeedBlock.shortSide) {
            return;
        }
        AddSeed();
        for (mPass = 0; mPass < 2; ++mPass) {
            // A postal group may arrive with blocks in it, so each pass goes on from its own end
            // of the list. Other rows return to the seed for the second pass.
            mStart = mCurrent = !mIsPostal   ? mSeed
                                : mPass == 0 ? mGroup.blockIndices.back()
                                             : mGroup.blockIndices.front();
            if (mPass == 1) {
                // The first step of pass 0 has set mLineAngle by now, even if it found no bar, so
                // the passes cannot change places.
                mWalkAngle = mLineAngle + 90;
            } else {
                mWalkAngle = mGroup.angleHint < 0 ? kUnknownAngle : BaseAngle() - 90;
            }
            mAdvance = 0;
            mIsSwapped = false;
            for (mIsFirstStep = true; Step(); mIsFirstStep = false) {
            }
        }
    }

private:
    // The block that the next step starts from.
    struct NextBlock {
        int index;
        bool isSwapped;
        float farthest = -1;  // distance of the farthest block of this step
        float length = 0, offset = 0;
    };
    // A place in the band of one index.
    struct Band {
        OVQuadPoints quad;
        int anchorKind = 0;
        Point anchor;
        int lineAngle = 0;  // 0..179
        // Exclusive limits for the long side of a block.
        float shortest = 0, longest = 0;
    };

    bool IsLinear(int index) const { return size_t(index) < mContours.linearPdf417Blocks.size(); }
    int BaseAngle() const { return (mGroup.angleHint + 90) % 360; }

    void AddSeed() {
        const float length = float(mSeedBlock.longSide);
        mSearchWidth = std::max(int(0.4f * length), mIsPostal ? 2 : 7);
        // Hints take the place of the seed's own length. Accept only ever spreads these two limits
        // further apart.
        mShortest = mGroup.minBarLengthHint > 0 ? mGroup.minBarLengthHint : length;
        mLongest = mGroup.maxBarLengthHint > 0 ? mGroup.maxBarLengthHint : length;
        mWidest = mSeedBlock.shortSide;
        mGroup.hasEdgeBlock = HasMarkedEdge(mSeedBlock);
        // With -1 the width has no say in CutAtWideGap, and the gap limit comes from the line
        // length alone.
        mWidestUnmarked = mGroup.hasEdgeBlock ? -1 : mSeedBlock.shortSide;
        mStepLength = StepLengthFrom(mSeedBlock);
        mUsed[size_t(mSeed)] |= BBU_GROUPED;
        if (!mIsPostal || mGroup.blockIndices.empty()) mGroup.blockIndices.push_back(mSeed);
        if (!mIsPostal) mGroup.members.push_back({mSeed, 0, true, false, -1});
    }

    int StepLengthFrom(const CodeConnBlock& block) const {
        if (mIsPostal && mGroup.barWidthHint > 0) return int(std::max(4.0f, mGroup.barWidthHint) * 8);
        const int byWidth = mIsPostal ? MathUtils::round(5.5f * float(block.shortSide)) : 2 * block.shortSide;
        // A linear bar 4 wide and 100 long gives max(8, 35) = 35, under the cap of 40. At 3 wide
        // the cap of 30 applies, so that a long thin bar does not reach far past its neighbours.
        const int step = std::max(byWidth, int(0.35f * float(block.longSide)));
        return std::min(step, 10 * block.shortSide);
    }

    // Takes the bars in a band beside the current one. False at the end of the row.
    bool Step() {
        OV_LineSegmentEnhanced line;
        ContourLocatorExtendLine(GetBarBlock(mContours, mCurrent), line, mWalkAngle);
        if (mIsSwapped) line.SwapVertices();
        if (mIsPostal) KeepBarLength(line);
        // This must come before the bands are built, since they are compared with mLineAngle and
        // laid out along mWalkAngle.
        if (mIsFirstStep && mPass == 0) FixDirection(line);
        if (mIsPostal) {
            // Bars of 10 to 20 pixels give min(7, 5) * 4.5, cut to 22. The width is worked out
            // anew at each step, as the limits spread, whereas linear rows keep the width from the
            // seed.
            mSearchWidth =
                int(float(std::min(MathUtils::round(0.74f * mShortest), MathUtils::round(0.26f * mLongest))) * 4.5f);
        }
        // When the last step went past the bar it chose to go on from, mAdvance makes up the
        // difference, so that the band reaches beyond bars already taken.
        int searchLength = int(float(mStepLength) + mAdvance);
        if (mIsPostal && mIsFirstStep) searchLength = int(float(searchLength) * 1.5f);

        const size_t blocksBefore = mGroup.blockIndices.size(), membersBefore = mGroup.members.size();
        // Should no block qualify as the next start, the walk stays at the current bar and only
        // the reach grows.
        NextBlock next{mCurrent, mIsSwapped};
        bool hasBand = false;
        for (const SpatialIndexEntry& entry : mEntries) {
            Band band;
            // No band is built for a line that has turned too far from mLineAngle, which keeps the
            // row from bending away.
            if (!entry.index || !BuildBandQuadAroundLine(line, band.quad, mSearchWidth, searchLength, mLineAngle,
                                                         mWalkAngle, entry.anchorKind, mIsPostal)) {
                continue;
            }
            hasBand = true;
            band.anchorKind = entry.anchorKind;
            band.anchor = entry.anchorKind == 0 ? line.CalcMiddlePointCoord() : line.GetVertex(entry.anchorKind - 1);
            band.lineAngle = line.GetAngle(180);
            // Linear bars must be close to the current one in length: beside a line of 100, those
            // between 80 and 120. Postal limits are wide because tall and short bars mix.
            band.shortest = mIsPostal ? 0.1f * mLongest : 0.8f * line.GetRealLength();
            band.longest = mIsPostal ? 10 * mShortest : 1.2f * line.GetRealLength();
            SearchBand(band, *entry.index, line, next);
        }
        const bool isCut = !mIsPostal && CutAtWideGap(membersBefore, line.GetRealLength());
        // Each further step requires a newly taken block, and a taken block is not taken again, so
        // the walk comes to an end.
        if (!hasBand || isCut || mGroup.blockIndices.size() == blocksBefore) return false;
        mCurrent = next.index;
        mIsSwapped = next.isSwapped;
        return true;
    }

    // Postal bars differ in length: short ones stand for their long neighbours.
    void KeepBarLength(OV_LineSegmentEnhanced& line) {
        const float length = line.GetRealLength();
        if (mIsFirstStep) {
            mReferenceLength = length;
        } else if (0.5f * mReferenceLength > length) {
            // With a reference of 30, a bar of 12 is lengthened by 18 about its middle. A bar
            // reached from a line's end keeps its length, since the band hangs from that end.
            if (mIsFromMiddle) line.StretchLength(LSPA_MIDDLE, mReferenceLength - length, LSLTM_PIXELS);
        } else {
            mReferenceLength = std::max(mReferenceLength, length);
        }
    }

    void FixDirection(const OV_LineSegmentEnhanced& line) {
        if (!mIsPostal) mGroup.baseLine = line;
        mLineAngle = line.GetAngle(360);
        // The same line can be read in two directions; the hint decides which, so that pass 0 sets
        // out on the expected side.
        if (mGroup.angleHint >= 0 && IsOpposite(mLineAngle, BaseAngle())) mLineAngle = (mLineAngle + 180) % 360;
        mWalkAngle = mLineAngle - 90;
        // Snaps a nearly level walk to exactly 0: a line at 93 degrees gives 3, which becomes 0.
        if (mIsPostal && std::abs(mWalkAngle) < 5) mWalkAngle = 0;
        if (!mIsPostal && mGroup.hasEdgeBlock) CountMarkedEdge(mSeedBlock);
    }

    void CountMarkedEdge(const CodeConnBlock& block) {
        // Both passes compare with the direction of pass 0, so the two counts stay comparable over
        // the whole row.
        ++(ContourLocatorIsEdgeOpposite(block, mLineAngle - 90) ? mGroup.edgeOppositeCount : mGroup.edgeAlongCount);
    }

    void SearchBand(const Band& band, const OVSpatialIndexOfPolygons& index, const OV_LineSegmentEnhanced& line,
                    NextBlock& next) {
        const OV_Quad quad(band.quad);
        quad.GetAllPixels(mCells, PIXELATE_COVERED, index.GetBlockExponent(), mContours.GetWidth(),
                          mContours.GetHeight());
        for (const Point& cell : mCells) {
            for (const int candidate : index.GetCell(cell.y, cell.x)) {
                const CodeConnBlock& block = GetBarBlock(mContours, candidate);
                // A block can be listed in several cells and reached through several entries; the
                // grouped mark lets it in once.
                if ((mUsed[size_t(candidate)] & BBU_GROUPED) || !IsAlike(candidate, block, band)) continue;
                float offset = 0;
                bool isSwapped = false;
                if (mIsPostal) {
                    // A block refused here stays unmarked, so a band with another anchor can still
                    // take it.
                    if (!FindPostalOffset(block, band, line, offset, isSwapped)) continue;
                } else {
                    offset = AddLinearMember(candidate, block);
                }
                mUsed[size_t(candidate)] |= BBU_GROUPED;
                Accept(candidate, block, offset, isSwapped, band.anchorKind, next);
            }
        }
    }

    bool IsAlike(int index, const CodeConnBlock& block, const Band& band) const {
        if (block.kindFlag != mSeedBlock.kindFlag) return false;
        if (mIsPostal) {
            const CodeConnBlock& current = GetBarBlock(mContours, mCurrent);
            const int widest = mWidest < 1 ? current.shortSide : mWidest;
            // With a width hint of 8 and a widest bar of 8, widths from 5 to 13 pass. A lower
            // limit under 3 drops to 0.9, as a proportion means little for bars of one or two
            // pixels.
            float thinnest = 0.55f * (mWidest < 1 ? float(current.shortSide) : mGroup.barWidthHint);
            if (thinnest < 3) thinnest = 0.9f;
            const float thickest = (widest < 5 ? 2 : 1.67f) * float(widest);
            if (float(block.shortSide) < thinnest || float(block.shortSide) > thickest) return false;
        } else if (!IsLinear(index) || !IsPointInQuad(block.centre, band.quad)) {
            return false;
        }
        // Drops specks, which are both much shorter and much thinner than the row. A block that is
        // only short or only thin goes on to the next test.
        if (float(block.longSide) < 0.25f * mLongest && block.shortSide < mWidest / 2) return false;
        return IsParallel(block, band) && float(block.longSide) > band.shortest && float(block.longSide) < band.longest;
    }

    // The angle of a marked block is that of its short sides, unless the current one stands the same way.
    bool IsParallel(const CodeConnBlock& block, const Band& band) const {
        int difference = std::abs(block.angle - band.lineAngle);
        if (!HasMarkedEdge(block) || block.longSidesFlag != GetBarBlock(mContours, mCurrent).longSidesFlag) {
            difference = std::abs(difference - 90);
        }
        // The angle of a tiny block is coarse, so it gets twice the tolerance. Angles wrap at 180:
        // 178 against 5 differs by 173, which is within 12 of a half turn and so parallel.
        const int tolerance = block.longSide >= 7 && (!mIsPostal || block.shortSide >= 3) ? 12 : 24;
        return difference <= tolerance || difference >= 180 - tolerance;
    }

    float AddLinearMember(int index, const CodeConnBlock& block) {
        const float offset = mGroup.baseLine.CalcDistanceToPoint(block.centre);
        if (HasMarkedEdge(block)) {
            CountMarkedEdge(block);
            mGroup.hasEdgeBlock = true;
        } else {
            mWidestUnmarked = std::max(mWidestUnmarked, block.shortSide);
        }
        mGroup.members.push_back({index, offset, true, false, -1});
        return offset;
    }

    // From the band's anchor to the near side of a postal bar, or to the end of that side that lies in the band.
    bool FindPostalOffset(const CodeConnBlock& block, const Band& band, const OV_LineSegmentEnhanced& line,
                          float& offset, bool& isSwapped) const {
        const OVQuadPoints& v = block.vertices;
        const bool isFlagged = block.longSidesFlag != 0;
        // These are the sides that ContourLocatorExtendLine calls near and far, with their ends in
        // the same order, so that isSwapped fits the line which the next step gets from it.
        const Point& first = mPass == 1 ? (isFlagged ? v[1] : v[2]) : (isFlagged ? v[0] : v[1]);
        const Point& second = mPass == 1 ? (isFlagged ? v[2] : v[3]) : (isFlagged ? v[3] : v[0]);
        Point place = Truncated(MiddleOf(first, second));
        if (band.anchorKind != 0) {
            const int difference = std::abs(OV_LineSegmentEnhanced(first, second).GetAngle(360) - line.GetAngle(360));
            // Only sides within 15 degrees of the line pass, whichever way they run.
            if ((difference >= 16 && difference <= 164) || (difference >= 196 && difference <= 344)) return false;
            const bool isFirstIn = IsPointInQuad(first, band.quad), isSecondIn = IsPointInQuad(second, band.quad);
            if (!isFirstIn && !isSecondIn) return false;
            // If both ends lie in the band, the one matching the anchor wins: the second for kind
            // 2, the first for kind 1.
            isSwapped = isSecondIn && (band.anchorKind == 2 || !isFirstIn);
            place = isSwapped ? second : first;
        } else if (!IsPointInQuad(place, band.quad)) {
            return false;
        }
        offset = float(band.anchor.DistanceTo(place));
        if (mPass == 1) offset = -offset;
        return true;
    }

    void Insert(int index, bool isFarthest) {
        std::vector<int>& indices = mGroup.blockIndices;
        // Keeps the farthest bar of the step at the outer end. In pass 0, taking 8 and then the
        // nearer 7 turns {5} into {5, 8} and then {5, 7, 8}. A third, nearer still, also goes just
        // before 8, so the inner ones follow the order of finding, not of distance.
        const ptrdiff_t fromEnd = isFarthest || indices.empty() ? 0 : 1;
        indices.insert(mPass == 0 ? indices.end() - fromEnd : indices.begin() + fromEnd, index);
    }

    void Accept(int index, const CodeConnBlock& block, float signedOffset, bool isSwapped, int anchorKind,
                NextBlock& next) {
        const float length = float(block.longSide), offset = std::abs(signedOffset);
        if (block.shortSide > mWidest) {
            mWidest = block.shortSide;
            // A wider bar may lengthen the reach for the steps to come, but the reach never
            // shrinks during a walk.
            mStepLength = std::max(mStepLength, StepLengthFrom(block));
        }
        mShortest = std::min(mShortest, length);
        mLongest = std::max(mLongest, length);

        const bool isFarthest = offset > next.farthest;
        Insert(index, isFarthest);
        bool isNext = false;
        if (!isFarthest) {
            // A nearer bar takes over only if it is clearly longer than the choice so far, as a
            // longer line gives a steadier direction. The reach then grows by the distance it lies
            // behind the farthest bar.
            isNext = length > 1.2f * mReferenceLength && length > 1.25f * next.length;
            if (isNext) mAdvance = next.farthest - offset;
        } else {
            next.farthest = offset;
            // With a longest bar of 40, one must exceed 14 to carry the walk on. In linear rows
            // mReferenceLength stays at -1, so there the comparison with 0.8 of the last choice
            // decides.
            isNext = (IsLinear(index) || mIsPostal) &&
                     (1.2f * mReferenceLength > next.length || length > 0.8f * next.length) &&
                     length > (mLongest > 12 ? 0.35f : 0.5f) * mLongest;
            // If the walk goes on from a bar at 10 though a short one at 18 was taken, the next
            // band is 8 longer.
            mAdvance = isNext ? 0 : offset - next.offset;
        }
        if (!isNext) return;
        next.index = index;
        next.length = length;
        next.offset = offset;
        if (isFarthest) next.isSwapped = isSwapped;
        mIsFromMiddle = anchorKind == 0;
    }

    // Where the row breaks off, the bars behind belong to something else. True when there was such a gap.
    bool CutAtWideGap(size_t firstNew, float lineLength) {
        std::vector<GroupMember>& members = mGroup.members;
        const auto added = members.begin() + ptrdiff_t(firstNew);
        // The cells yield bars in no useful order, and the gaps below are measured between
        // neighbours. Only the new members are sorted, as those of earlier steps are settled.
        std::stable_sort(added, members.end(), [](const GroupMember& a, const GroupMember& b) {
            return std::abs(a.offset) < std::abs(b.offset);
        });
        // For a line of 100 and a widest unmarked bar of 10, centres may be 50 apart, or 165 if
        // either block has a marked edge.
        const float linearGap = std::max(0.5f * lineLength, float(mWidestUnmarked) * 2.5f);
        const float stackedGap = 1.65f * lineLength;
        OVLog::m_instance.WriteTextLog(99, "distanceOneDThresholdTmp %d, distancePdf417ThresholdTmp %d", int(linearGap),
                                       int(stackedGap));
        // At the start of the second pass the last member belongs to the far end of the first, so
        // the gap has to be measured from the seed instead.
        const CodeConnBlock* before = &GetBarBlock(mContours, mIsFirstStep ? mStart : members[firstNew - 1].index);
        for (auto member = added; member != members.end(); ++member) {
            const CodeConnBlock& block = GetBarBlock(mContours, member->index);
            const float limit = HasMarkedEdge(block) || HasMarkedEdge(*before) ? stackedGap : linearGap;
            if (float(before->centre.DistanceTo(block.centre)) > limit) {
                // Frees the bars behind the gap for other groups by clearing the grouped mark,
                // while a consumed mark survives.
                for (auto cut = member; cut != members.end(); ++cut) mUsed[size_t(cut->index)] &= BBU_CONSUMED;
                members.erase(member, members.end());
                return true;
            }
            before = &block;
        }
        return false;
    }

    const OVContourImg& mContours;
    int mSeed;
    const CodeConnBlock& mSeedBlock;
    BarBlockGroup& mGroup;
    const std::vector<SpatialIndexEntry>& mEntries;
    bool mIsPostal;
    std::vector<uint8_t>& mUsed;

    int mSearchWidth = 0, mStepLength = 0;
    float mShortest = 0, mLongest = 0;  // bars so far
    float mReferenceLength = -1;        // postal
    int mWidest = 0, mWidestUnmarked = 0;

    int mPass = 0, mStart = 0, mCurrent = 0;
    bool mIsFirstStep = true;
    int mLineAngle = 0, mWalkAngle = kUnknownAngle;
    float mAdvance = 0;
    bool mIsSwapped = false, mIsFromMiddle = true;
    std::vector<Point> mCells;
};

}  // namespace

// One index runs through both lists, linear blocks first: with 10 of those, index 12 is
// smallBlocks[2]. It must not be negative.
const CodeConnBlock& GetBarBlock(const OVContourImg& contours, int index) {
    const size_t linear = contours.linearPdf417Blocks.size();
    return size_t(index) < linear ? contours.linearPdf417Blocks[size_t(index)]
                                  : contours.smallBlocks[size_t(index) - linear];
}

void ContourLocatorJudgeDistance(const OVContourImg& contours, int seed, BarBlockGroup& group,
                                 const std::vector<SpatialIndexEntry>& entries, bool isPostal,
                                 std::vector<uint8_t>& used) {
    BarGroupWalk(contours, seed, group, entries, isPostal, used).Run();
}

void ContourLocatorExtendLine(const CodeConnBlock& block, OV_LineSegmentEnhanced& line, int angle) {
    const OVQuadPoints& v = block.vertices;
    if (HasMarkedEdge(block)) {
        const int k = block.sideIndex & 3;
        line.SetVertices(v[k], v[(k + 1) & 3]);
        if (angle == kUnknownAngle) angle = line.GetAngle(360) - 90;
        // A marked edge already on the side of the walk is used as it is. Otherwise it is shifted
        // across the block by the larger distance of the two other corners, so 8.2 and 9.6 give
        // 10, and the line keeps the marked edge's direction.
        if (!ContourLocatorIsEdgeOpposite(block, angle)) return;
        const float before = std::abs(line.CalcDistanceToPoint(v[(k + 2) & 3]));
        const float behind = std::abs(line.CalcDistanceToPoint(v[(k + 3) & 3]));
        line.TranslateBasedOnAngle(block.sideAngleOffset == -1 ? angle : angle - 90 + block.sideAngleOffset,
                                   MathUtils::round(std::max(before, behind)));
        return;
    }
    // The side that looks towards the angle, always named from the same end of the bar.
    const bool isFlagged = block.longSidesFlag != 0;
    const OV_LineSegmentEnhanced near =
        isFlagged ? OV_LineSegmentEnhanced(v[0], v[3]) : OV_LineSegmentEnhanced(v[1], v[0]);
    const OV_LineSegmentEnhanced far =
        isFlagged ? OV_LineSegmentEnhanced(v[1], v[2]) : OV_LineSegmentEnhanced(v[2], v[3]);
    const OV_LineSegmentEnhanced across =
        isFlagged ? OV_LineSegmentEnhanced(v[0], v[1]) : OV_LineSegmentEnhanced(v[1], v[2]);
    if (angle == kUnknownAngle) angle = near.GetAngle(360) - 90;
    // If the way from near to far runs against the angle, near is the side that faces it.
    line = IsOpposite(across.GetAngle(360), angle) ? near : far;
}

// Compares the direction across the block towards its marked side with the angle. Call it only for
// a block with a marked edge, since masking would turn an index of -1 into side 3.
bool ContourLocatorIsEdgeOpposite(const CodeConnBlock& block, int angle) {
    const int k = block.sideIndex & 3;
    const OV_LineSegmentEnhanced towards(block.vertices[(k + 3) & 3], block.vertices[k]);
    return IsOpposite(towards.GetAngle(360), angle);
}

}  // namespace orvane::lvx
