/*
 * Joins analysed finder patterns into code areas. AssembleQRPatterns lets a TripleSearch look
 * outwards from unused patterns: index cells in a fan beyond a side give candidates,
 * ScorePartnerAlongSide links one of them, and two links at neighbouring sides may form a triple
 * with the pattern at the right angle. The patterns themselves carry the state of the search, in
 * used, partners and the linked sides, so the order of the calls matters and a dropped triple must
 * be released. Triples become areas first; whole Micro QR codes, pairs and single patterns then
 * take what is left.
 */
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <vector>

#include "localization/locators/patterns/code_corners.h"
#include "localization/locators/patterns/qr_pattern_analysis.h"
#include "pipeline/function_log.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/angles.h"

namespace orvane::lvx {
namespace {

constexpr int kLinkedScore = 75;
constexpr float kMostOutside = 0.1f;  // of a corner, in image sizes
constexpr int kAxisTolerance = 13;    // degrees between a side's probe and the line to the partner behind it

// A leaning square spoils the angles and lengths that its neighbours are judged by.
struct ShapeTolerance {
    int degrees;
    float armRatio;
};
// Indexed by the aspect class. For a square corner pattern the angle may be 60 to 120 degrees and
// one arm up to 1.5 times the other; within 1.5 - 0.3 = 1.2 the arms count as equal.
constexpr ShapeTolerance kToleranceByAspect[] = {{30, 1.5f}, {40, 1.7f}, {50, 1.9f}};
constexpr float kEqualArmsMargin = 0.3f;

const ShapeTolerance& ToleranceOf(const QRPatternInfo& pattern) {
    return kToleranceByAspect[std::clamp(pattern.aspectClass, 0, 2)];
}

int AngleBetween(int a, int b) {
    // Goes the short way round: 350 and 10 differ by 340, which becomes 20. Both angles must come
    // from one full turn.
    const int difference = std::abs(a - b);
    return std::min(difference, 360 - difference);
}

OV_LineSegmentEnhanced CentreLine(const QRPatternInfo& from, const QRPatternInfo& to) {
    return OV_LineSegmentEnhanced(from.centre, to.centre);
}

void Release(QRPatternInfo& pattern) {
    pattern.used = false;
    pattern.firstLinkedSide = pattern.secondLinkedSide = -1;
    std::fill_n(pattern.partners, 4, -1);
}

// The side of a candidate that faces the asking pattern best.
struct FacingSide {
    int side = -1;
    int deviation = 180;  // degrees
};

FacingSide FindFacingSide(const QRPatternInfo& candidate, int probeAngle) {
    FacingSide best;
    for (int side : candidate.sideOrder) {
        if (candidate.sideScores[side] <= 0) continue;
        // Sides that face each other have probes 180 degrees apart: 10 and 200 differ by 190, a
        // deviation of 10. Equal deviations keep the side that comes first in sideOrder.
        const int deviation = std::abs(std::abs(probeAngle - candidate.probes[side].GetAngle(360)) - 180);
        if (deviation < best.deviation) best = {side, deviation};
    }
    return best;
}

// 0..100 from how the two squares look to each other; nearer candidates are preferred.
int ScorePair(const QRPatternInfo& self, const QRPatternInfo& candidate, int side, const FacingSide& facing,
              double distance, double nearest, double farthest) {
    constexpr int kMostDeviation = 50;
    constexpr float kMostAreaRatio = 2.5f;
    if (facing.side == -1 || facing.deviation > kMostDeviation) return 0;
    const int angleScore = 2 * (kMostDeviation - facing.deviation);
    const float areaRatio = std::max(self.area, candidate.area) / std::min(self.area, candidate.area);
    const int areaScore = areaRatio <= kMostAreaRatio ? static_cast<int>(100 / areaRatio) : 0;
    // The nearest candidate gets 100 and the score falls steeply: with distances from 100 to 200,
    // the one at 200 gets 100 - 100 * 210 / 101 = -107. The added 1 keeps the divisor above zero
    // when a single candidate is nearest and farthest at once.
    const int distanceScore = static_cast<int>(100 - (distance - nearest) * 210 / (farthest + 1 - nearest));
    const int sideScore = (candidate.sideScores[facing.side] + self.sideScores[side]) >> 1;
    // Equal areas, a deviation of 5 degrees, side scores 100 and 20 and the nearest place give 6 +
    // 35 + 18 + 35 = 94. The same candidate at the distance 200 above gets 21 and isn't linked.
    return static_cast<int>(0.1 * sideScore + 0.35 * distanceScore + 0.2 * angleScore + 0.35 * areaScore);
}

// Whether a timing pattern of the pattern runs towards `angle`.
bool HasTimingPatternToward(const QRPatternInfo& pattern, int timing, int angle) {
    if (pattern.timingProbes[timing].count <= 0) return false;
    const int side = timing == 0 ? (pattern.codeCorner + 3) % 4 : pattern.codeCorner;
    return AngleBetween(pattern.probes[side].GetAngle(360), angle) < kAxisTolerance;
}

bool HasTimingPatternBetween(const QRPatternInfo& self, const QRPatternInfo& other, int angle) {
    for (int timing : {0, 1}) {
        if (HasTimingPatternToward(self, timing, angle) || HasTimingPatternToward(other, timing, (angle + 180) % 360)) {
            return true;
        }
    }
    return false;
}

float SumOfSides(const QRPatternInfo& pattern) {
    float sum = 0;
    for (const OV_LineSegmentEnhanced& edge : pattern.sides) sum += edge.GetRealLength();
    return sum;
}

// Writes both ends of the link. firstLinkedSide is overwritten on both patterns and so names the
// latest link, which CheckPatternTriple relies on. Neither is marked as used; that waits for a
// triple.
void Link(std::vector<QRPatternInfo>& patterns, int selfIndex, int side, int partnerIndex, int partnerSide, int score) {
    QRPatternInfo &self = patterns[selfIndex], &partner = patterns[partnerIndex];
    partner.partners[partnerSide] = selfIndex;
    self.partners[side] = partnerIndex;
    partner.firstLinkedSide = partnerSide;
    self.firstLinkedSide = side;
    partner.pairingScore = self.pairingScore = score;
}

// Whether the pixels of a line are mostly runs of one module.
bool LineLooksLikeModuleRuns(const OVMatrix& binary, const OV_LineSegmentEnhanced& line, float moduleSize) {
    constexpr float kLongestRunShare = 0.4f, kGoodShare = 0.6f;
    constexpr int kMostBadRunsInRow = 2;
    std::vector<OVPoint_<int>> pixels;
    line.Pixelate(pixels);
    const auto valueAt = [&](std::size_t i) { return binary.ptr(pixels[i].y)[pixels[i].x]; };
    std::size_t first = 0;
    while (first < pixels.size() && valueAt(first) != 0) ++first;
    if (first == pixels.size()) return false;

    const int count = static_cast<int>(pixels.size());
    const float longestRun = kLongestRunShare * (count - static_cast<int>(first) - 1);
    // Half of the modules that fit into the line: 102 pixels and modules of 5 give 20 modules, so
    // 10 good runs are enough.
    const int enough = static_cast<int>((count - 2) / moduleSize + 0.5f) / 2;
    int good = 0, bad = 0, closed = 0, length = 1;
    for (std::size_t i = first + 1; i < pixels.size(); ++i) {
        if (valueAt(i) == valueAt(i - 1)) {
            ++length;
            continue;
        }
        if (length > longestRun) return false;
        // Modules of 5 pixels make runs of 3 to 9 good. A good run clears the count of bad ones,
        // and the third bad one in a row ends the test.
        if (length > 0.5f * moduleSize && length < 2 * moduleSize) {
            ++good;
            bad = 0;
        } else if (++bad > kMostBadRunsInRow) {
            return false;
        }
        if (good >= enough) return true;
        ++closed;
        length = 1;
    }
    // Reached when the line has ended before enough good runs. The last run has no end within the
    // line and isn't counted. A line without a change of colour has closed 0 and fails before the
    // division.
    return closed > 0 && static_cast<float>(good) / closed > kGoodShare;
}

// Finds the triples of one image.
class TripleSearch {
public:
    // The search writes links and flags into the caller's patterns, and triples hold indices into
    // that vector, so its size and order must stay as they are.
    TripleSearch(const LVXQRLocatorBase& locator, std::vector<QRPatternInfo>& patterns,
                 const OVSpatialIndexOfPolygons& index, bool checkInnerPatterns)
        : mLocator(locator),
          mPatterns(patterns),
          mIndex(index),
          mChecksInnerPatterns(checkInnerPatterns),
          mLargestRadius(std::max(locator.contourImage->GetWidth(), locator.contourImage->GetHeight()) - 1) {}

    std::vector<AssembledQRPatternIndex> Run() {
        if (mPatterns.size() == 1) mPatterns[0].pairingScore = 100;
        bool hasChanged = true;
        // A second pass follows when the first one replaced or rejected a triple, because that set
        // patterns free which others may now join.
        for (int pass = 0; pass < 2 && hasChanged; ++pass) {
            hasChanged = false;
            for (int i = 0; i < PatternCount(); ++i) {
                // Asked to stop, the search hands over what it has. The triples are moved out, so
                // one object serves for one Run.
                if (mLocator.contourImage->IsNeedExiting()) return std::move(mTriples);
                const QRPatternInfo& pattern = mPatterns[i];
                if (pattern.used || pattern.kind == QRPatternKind::kMicroQr || pattern.moduleSize <= 0) continue;
                hasChanged |= SearchAround(i);
            }
        }
        return std::move(mTriples);
    }

private:
    int PatternCount() const { return static_cast<int>(mPatterns.size()); }

    // True when a triple was replaced or rejected.
    bool SearchAround(int self) {
        // Twenty pattern widths of 7 modules: with modules of 4 pixels the fan grows by 560 pixels
        // a round.
        constexpr float kModulesPerStep = 20 * 7;
        const std::int64_t step =
            std::max<std::int64_t>(static_cast<std::int64_t>(mPatterns[self].moduleSize * kModulesPerStep), 1);
        std::int64_t radius = std::min<std::int64_t>(mLargestRadius, step);
        int good = 0, best = 0;
        // Grows the radius until some side has candidates or the image's longer side is reached.
        // The least step of 1 makes sure that this ends.
        for (bool isDone = false; !isDone; radius = std::min<std::int64_t>(radius + step, mLargestRadius)) {
            isDone = radius >= mLargestRadius;
            for (int k = 0; k < 4; ++k) {
                const int side = mPatterns[self].sideOrder[k];
                if (mPatterns[self].sideScores[side] <= 0) continue;
                const std::vector<int>& candidates = FindCandidates(self, side, static_cast<int>(radius));
                if (candidates.empty()) continue;
                // Rules out a wider round, but the other sides are still tried in this one, since
                // a triple needs two partners.
                isDone = true;
                const int score = mLocator.ScorePartnerAlongSide(candidates, mPatterns, self, side, PatternCount() > 3);
                if (score >= kLinkedScore) {
                    ++good;
                    best = std::max(best, score);
                }
                AssembledQRPatternIndex triple;
                if (good < 2 || !LVXQRLocatorBase::AssembleTripleAtPattern(mPatterns, triple, self)) continue;
                const bool hasChanged = Accept(triple);
                // Written after Accept, as links made in there set new scores on the patterns.
                mPatterns[self].pairingScore = best;
                return hasChanged;
            }
        }
        mPatterns[self].pairingScore = best;
        return false;
    }

    const std::vector<int>& FindCandidates(int self, int side, int radius) {
        mLocator.CollectPatternsInFan(mPatterns[self].probes[side], radius, mCells);
        mCandidates.clear();
        for (const OVPoint_<int>& cell : mCells) {
            for (int pattern : mIndex.GetCell(cell.y, cell.x)) {
                if (pattern != self) mCandidates.push_back(pattern);
            }
        }
        return mCandidates;
    }

    bool Accept(const AssembledQRPatternIndex& triple) {
        mTriples.push_back(triple);
        if (PatternCount() < 4) return false;
        bool hasChanged = triple.balance != 0 && ReplaceByEvenTriple(triple);
        // Looks at the stored triple, not at the parameter, since the line above may have
        // exchanged it. A rejected triple frees its three patterns, and the true answer asks for a
        // second pass.
        if (mChecksInnerPatterns && !mLocator.CheckNoInnerPattern(mPatterns, mTriples.back(), nullptr)) {
            const AssembledQRPatternIndex rejected = mTriples.back();
            mTriples.pop_back();
            for (int i : {rejected.second, rejected.corner, rejected.first}) Release(mPatterns[i]);
            hasChanged = true;
        }
        return hasChanged;
    }

    // Uneven arms: the farther pattern may belong to another code, and the nearer one may be the true corner.
    bool ReplaceByEvenTriple(const AssembledQRPatternIndex& triple) {
        const int corner = triple.corner;
        // With balance -1 the arm to second is longer, so first is the nearer pattern. It is tried
        // as the corner, with the old corner as one of its partners.
        const int nearer = triple.balance == -1 ? triple.first : triple.second;
        const QRPatternInfo savedNearer = mPatterns[nearer], savedCorner = mPatterns[corner];
        // A partner within this reach can make the arms equal by CheckPatternTriple's measure:
        // with a square corner pattern and 100 pixels between the two, 1.5 - 0.3 = 1.2 gives a
        // radius of 120.
        const float reach = ToleranceOf(savedCorner).armRatio - kEqualArmsMargin;
        const int radius = static_cast<int>(savedNearer.centre.DistanceTo(savedCorner.centre) * reach);
        // The old corner becomes a partner, and CheckPatternTriple judges a partner by its
        // firstLinkedSide. That must be the side towards the nearer pattern, which for balance 1
        // is the second linked one.
        if (triple.balance == 1) mPatterns[corner].firstLinkedSide = savedCorner.secondLinkedSide;
        mPatterns[corner].secondLinkedSide = -1;

        for (int side = 0; side < 4; ++side) {
            const std::vector<int>& candidates = FindCandidates(nearer, side, radius);
            if (candidates.empty()) continue;
            if (mLocator.ScorePartnerAlongSide(candidates, mPatterns, nearer, side, false) < kLinkedScore) continue;
            AssembledQRPatternIndex other;
            // The link between nearer and corner still stands in partners, so one new link on a
            // neighbouring side is enough.
            if (!LVXQRLocatorBase::AssembleTripleAtPattern(mPatterns, other, nearer)) continue;
            if (other.balance == 0) {
                mTriples.back() = other;
                ReleaseAllBut(other, triple);
                return true;
            }
            ReleaseAllBut(triple, other);
        }
        // Nothing better was found. The copies bring back links and flags that the attempts have
        // changed on these two patterns.
        mPatterns[nearer] = savedNearer;
        mPatterns[corner] = savedCorner;
        return false;
    }

    // Gives back the patterns of a dropped triple that the kept one doesn't have.
    void ReleaseAllBut(const AssembledQRPatternIndex& kept, const AssembledQRPatternIndex& dropped) {
        for (int i : {dropped.second, dropped.corner, dropped.first}) {
            if (i != kept.second && i != kept.corner && i != kept.first) Release(mPatterns[i]);
        }
    }

    const LVXQRLocatorBase& mLocator;
    std::vector<QRPatternInfo>& mPatterns;
    const OVSpatialIndexOfPolygons& mIndex;
    const bool mChecksInnerPatterns;
    const int mLargestRadius;
    std::vector<AssembledQRPatternIndex> mTriples;
    std::vector<OVPoint_<int>> mCells;
    std::vector<int> mCandidates;
};

}  // namespace

void LVXQRLocatorBase::CollectPatternsInFan(const OV_LineSegmentEnhanced& probe, int radius,
                                            std::vector<OVPoint_<int>>& cells) const {
    constexpr double kHalfOpening = 10;
    const OVPoint_<int>& start = probe.GetStartPoint();
    const int angle = probe.GetAngle(360);
    const auto corner = [&](double degrees) {
        const double radians = ToRadians(degrees);
        return OVPoint_<int>(static_cast<int>(start.x + radius * std::cos(radians)),
                             static_cast<int>(start.y + radius * std::sin(radians)));
    };
    // Start stands at both ends of the list, which makes the quad a triangle with an opening of 20
    // degrees. At a radius of 500 pixels it is about 174 wide.
    const OV_Quad fan(start, corner(angle - kHalfOpening), corner(angle + kHalfOpening), start);
    const int exponent = contourImage->GetSpatialIndexOfPolygons()->GetBlockExponent();
    fan.GetAllPixels(cells, PIXELATE_COVERED, exponent, contourImage->GetWidth(), contourImage->GetHeight());
}

int LVXQRLocatorBase::ScorePartnerAlongSide(std::vector<int> candidates, std::vector<QRPatternInfo>& patterns,
                                            int selfIndex, int side, bool manyPatterns) const {
    constexpr int kTimingPatternGain = 5;
    constexpr float kModulesWithoutCheck = 6.0f, kLeastDistanceInSides = 1.7f;
    QRPatternInfo& self = patterns[selfIndex];
    if (self.kind == QRPatternKind::kMicroQr || candidates.empty()) return 0;

    const auto distanceTo = [&](int candidate) { return self.centre.DistanceTo(patterns[candidate].centre); };
    // Nearest first, because the loop below takes the first candidate that scores 75, not the best
    // of them.
    std::stable_sort(candidates.begin(), candidates.end(), [&](int a, int b) { return distanceTo(a) < distanceTo(b); });
    const double nearest = distanceTo(candidates.front()), farthest = distanceTo(candidates.back());
    const int probeAngle = self.probes[side].GetAngle(360);
    int partnerIndex = -1, total = 0;
    FacingSide facing;
    for (int candidate : candidates) {
        QRPatternInfo& other = patterns[candidate];
        if (other.used) continue;
        for (int otherSide : other.sideOrder) {
            // The two are linked already. Both linked sides are set again, since later links may
            // have moved them and CheckPatternTriple reads them.
            if (other.partners[otherSide] != selfIndex) continue;
            other.firstLinkedSide = otherSide;
            self.firstLinkedSide = side;
            return 100;
        }
        facing = FindFacingSide(other, probeAngle);
        total = ScorePair(self, other, side, facing, distanceTo(candidate), nearest, farthest);
        if (total < kLinkedScore) continue;
        partnerIndex = candidate;
        break;
    }
    if (partnerIndex == -1) return 0;

    const QRPatternInfo& partner = patterns[partnerIndex];
    const int centreAngle = CentreLine(self, partner).GetAngle(360);
    // Two probes may point in opposite directions and yet run past each other, so the line between
    // the centres must also follow the probe, to less than 13 degrees.
    if (AngleBetween(centreAngle, probeAngle) >= kAxisTolerance) return 0;
    if (manyPatterns) {
        if (HasTimingPatternBetween(self, partner, centreAngle)) {
            // A timing pattern between the two replaces the check of the pixels. For two modules
            // of 4 pixels, centres up to 48 pixels apart pass without either.
            total += kTimingPatternGain;
        } else if (distanceTo(partnerIndex) > (partner.moduleSize + self.moduleSize) * kModulesWithoutCheck &&
                   !CheckModulesBetweenPatterns(self, partner, side, facing.side)) {
            return 0;
        }
    }
    if (partner.kind == QRPatternKind::kMicroQr) return 0;
    const float meanSide = (SumOfSides(self) + SumOfSides(partner)) / 8;
    // The smallest QR Code has its centres 14 modules apart, twice a pattern's side. With sides of
    // 28 pixels, centres closer than 1.7 * 28 = 47.6 are refused.
    if (meanSide * kLeastDistanceInSides > distanceTo(partnerIndex)) return 0;
    // Comes after the last test, so a return of 0 leaves the patterns as they were.
    Link(patterns, selfIndex, side, partnerIndex, facing.side, total);
    return total;
}

// Lines between the facing corners of two patterns, moved a little towards the middle, run through the code.
bool LVXQRLocatorBase::CheckModulesBetweenPatterns(const QRPatternInfo& self, const QRPatternInfo& other, int side,
                                                   int otherSide) const {
    const float moduleSize = (self.moduleSize + other.moduleSize) * 0.5f;
    const int step = static_cast<int>(0.25f * moduleSize + 0.5f);
    // Facing sides run in opposite directions, so the start of one lies across from the end of the
    // other; joined otherwise, the two lines would cross.
    const OV_LineSegmentEnhanced lines[] = {{self.vertices[side], other.vertices[(otherSide + 1) % 4]},
                                            {self.vertices[(side + 1) % 4], other.vertices[otherSide]}};
    for (OV_LineSegmentEnhanced line : lines) {
        if (line.GetStartPoint() == line.GetEndPoint()) return false;
        const int inwards = line.CalcPointPositionStatus(self.centre);
        for (int i = 0; i < 3; ++i) {
            // The same line moves on from round to round: with modules of 8 pixels it is tested 2,
            // 4 and 6 pixels inwards.
            line.TranslateBasedOnDirection(inwards, step);
            // LineLooksLikeModuleRuns reads pixels without a bounds check, so a line that leaves
            // the image is passed over.
            if (line.IsOutOfBounds(contourImage->GetWidth(), contourImage->GetHeight())) continue;
            if (LineLooksLikeModuleRuns(GetBinaryImage(), line, moduleSize)) return true;
        }
    }
    return false;
}

int LVXQRLocatorBase::CheckPatternTriple(const std::vector<QRPatternInfo>& patterns, int corner, int second,
                                         int first) {
    constexpr int kMostProbeDeviation = 45;
    if (first == second) return kNoTriple;
    const ShapeTolerance& tolerance = ToleranceOf(patterns[corner]);
    const OV_LineSegmentEnhanced armToSecond = CentreLine(patterns[second], patterns[corner]);
    const OV_LineSegmentEnhanced armToFirst = CentreLine(patterns[first], patterns[corner]);
    // Undirected angles are enough: 170 and 80 differ by 90, while 170 and 10 differ by 160 and
    // fail.
    const int angle = std::abs(armToFirst.GetAngle(180) - armToSecond.GetAngle(180));
    if (std::abs(angle - 90) > tolerance.degrees) return kNoTriple;
    const auto looksAway = [&](const QRPatternInfo& pattern, const OV_LineSegmentEnhanced& arm) {
        return pattern.firstLinkedSide < 0 || AngleBetween(pattern.probes[pattern.firstLinkedSide].GetAngle(360),
                                                           arm.GetAngle(360)) >= kMostProbeDeviation;
    };
    if (looksAway(patterns[second], armToSecond) || looksAway(patterns[first], armToFirst)) return kNoTriple;

    const float toSecond = armToSecond.GetRealLength(), toFirst = armToFirst.GetRealLength();
    const float longer = std::max(toSecond, toFirst), shorter = std::min(toSecond, toFirst);
    // For a square corner pattern, arms of 100 and 110 give 0, 100 and 140 give -1 or 1, and 100
    // and 160 are no triple.
    if (longer > tolerance.armRatio * shorter) return kNoTriple;
    if (longer <= (tolerance.armRatio - kEqualArmsMargin) * shorter) return 0;
    return toSecond > toFirst ? -1 : 1;
}

bool LVXQRLocatorBase::AssembleTripleAtPattern(std::vector<QRPatternInfo>& patterns, AssembledQRPatternIndex& triple,
                                               int corner) {
    QRPatternInfo& pattern = patterns[corner];
    for (int side = 0; side < 4; ++side) {
        const int first = pattern.partners[side], second = pattern.partners[(side + 1) % 4];
        if (first < 0 || second < 0) continue;
        const int balance = CheckPatternTriple(patterns, corner, second, first);
        if (balance == kNoTriple) continue;
        // The second linked side follows the first, so its number is also that of the vertex where
        // both meet, the one that points into the code. BuildCodeAreaFromTriple uses it as such.
        // Sides 3 and 0 meet at vertex 0.
        pattern.firstLinkedSide = side;
        pattern.secondLinkedSide = (side + 1) % 4;
        pattern.used = patterns[first].used = patterns[second].used = true;
        triple = {second, corner, first, balance};
        return true;
    }
    return false;
}

bool LVXQRLocatorBase::CheckNoInnerPattern(const std::vector<QRPatternInfo>& patterns,
                                           const AssembledQRPatternIndex& triple, const OV_Quad* quad) const {
    constexpr float kSmallest = 0.8f, kLargest = 1.2f;
    LVX_CodeArea area(contourImage->GetWidth(), contourImage->GetHeight());
    if (!quad) {
        // Without a quad there is nothing that a pattern could lie in, so the triple isn't refused
        // here.
        if (!BuildCodeAreaFromTriple(area, triple, patterns)) return true;
        quad = &area;
    }
    const float meanArea =
        (patterns[triple.second].area + patterns[triple.corner].area + patterns[triple.first].area) / 3;
    for (int i = 0; i < static_cast<int>(patterns.size()); ++i) {
        if (i == triple.second || i == triple.corner || i == triple.first) continue;
        const bool isAlike = patterns[i].area > kSmallest * meanArea && patterns[i].area < kLargest * meanArea;
        if (isAlike && quad->CalcPointPositionRelation(patterns[i].centre) == QPR_INSIDE) return false;
    }
    return true;
}

void FillFinderPatternSlot(LVX_CodeArea& area, int slot, const QRPatternInfo& pattern, int innerCorner) {
    FinderPatternRecord& record = area.finderPatterns[slot];
    record.moduleSize = pattern.moduleSize;
    record.centreX = static_cast<float>(pattern.centre.x);
    record.centreY = static_cast<float>(pattern.centre.y);
    record.corners = pattern.vertices;
    record.cornerIndex = innerCorner;
    std::copy_n(pattern.sideOrder, 4, record.sideOrder);
    record.score = pattern.blockValue;
    record.reliability = pattern.weight;
    for (int i = 0; i < 2; ++i) {
        // Two lines belong to a slot: slot 3 fills entries 6 and 7. Lines not found leave the
        // entry alone, so the caller has to clear the entries before.
        if (pattern.timingProbes[i].count > 0) area.patternLines[2 * slot + i] = pattern.timingProbes[i];
    }
}

bool LVXQRLocatorBase::BuildCodeAreaFromTriple(LVX_CodeArea& area, const AssembledQRPatternIndex& triple,
                                               const std::vector<QRPatternInfo>& patterns) const {
    constexpr uint8_t kAllPatternsFound = 100;
    const QRPatternInfo &corner = patterns[triple.corner], &first = patterns[triple.first],
                        &second = patterns[triple.second];
    // Slots have the numbers of the area's vertices; 2 is the one without a finder pattern.
    area.finderPatterns[0].corners = corner.vertices;
    area.finderPatterns[1].corners = first.vertices;
    area.finderPatterns[3].corners = second.vertices;

    // The side turned away from the corner pattern lies on the code's border.
    const auto outerSide = [](const QRPatternInfo& pattern) {
        const int side = (pattern.firstLinkedSide + 2) % 4;
        return OV_LineSegment(pattern.vertices[(side + 1) % 4], pattern.vertices[side]);
    };
    OVPoint_<int> fourth;
    if (!CalcLinesIntersection(outerSide(second), outerSide(first), fourth, contourImage->GetWidth(),
                               contourImage->GetHeight(), kMostOutside)) {
        return false;
    }
    const auto innerCorner = [&](const QRPatternInfo& pattern) {
        const int a = pattern.firstLinkedSide, b = (a + 1) % 4;
        // Of the two ends of the side towards the corner pattern, the one nearer to the fourth
        // vertex points into the code.
        return pattern.vertices[b].DistanceTo(fourth) < pattern.vertices[a].DistanceTo(fourth) ? b : a;
    };
    const auto opposite = [](int vertex) { return (vertex + 2) % 4; };
    const int firstInner = innerCorner(first), secondInner = innerCorner(second);

    // Has to come before the slots are filled, which write no more than the timing patterns found.
    for (PatternLineRecord& timing : area.patternLines) timing.count = -1;
    FillFinderPatternSlot(area, 0, corner, corner.secondLinkedSide);
    FillFinderPatternSlot(area, 1, first, firstInner);
    FillFinderPatternSlot(area, 3, second, secondInner);
    area.formats.AddFormats(BFG_QR);
    area.formats.SetConfidence(BFG_QR, kAllPatternsFound);
    area.moduleSize = (corner.moduleSize + first.moduleSize + second.moduleSize) / 3;
    area.SetVertices({corner.vertices[opposite(corner.secondLinkedSide)], first.vertices[opposite(firstInner)], fourth,
                      second.vertices[opposite(secondInner)]});
    return true;
}

void LVXQRLocatorBase::AssembleQRPatterns(std::vector<QRPatternInfo>& patterns, std::vector<OVRef<LVX_CodeArea>>& areas,
                                          const OVSpatialIndexOfPolygons& index, bool checkInnerPatterns) const {
    const FunctionLog log(5, "AssembleQRPatterns");
    const int patternCount = static_cast<int>(patterns.size());
    OVLog::m_instance.WriteTextLog(9, "patternSize %d", patternCount);
    if (patterns.empty()) return;

    const std::vector<AssembledQRPatternIndex> triples = TripleSearch(*this, patterns, index, checkInnerPatterns).Run();
    OVLog::m_instance.WriteTextLog(9, "threePatternsNum %d", static_cast<int>(triples.size()));
    int codes = 0;
    for (const AssembledQRPatternIndex& triple : triples) {
        const auto area = MakeOVRefOfObject<LVX_CodeArea>(contourImage->GetWidth(), contourImage->GetHeight());
        if (BuildCodeAreaFromTriple(*area, triple, patterns)) {
            areas.push_back(area);
            ++codes;
        } else {
            // The search for pairs may still make a code of two of them.
            for (int i : {triple.second, triple.corner, triple.first}) patterns[i].used = false;
        }
    }
    OVLog::m_instance.WriteTextLog(9, "patternSize %d, AssembledQRPatternIndexs size %d", patternCount, codes);

    // On sheets of Micro QR codes two neighbours look like the patterns of one QR Code. Pages of dots hold hundreds of
    // patterns and no code.
    constexpr int kMostInVain = 40;
    // Counts failures in a row: a Micro QR code found starts it anew. When the loop breaks, the
    // patterns left stay unused for the steps below.
    int inVain = 0;
    for (QRPatternInfo& pattern : patterns) {
        if (pattern.used) continue;
        if (inVain == kMostInVain || contourImage->IsNeedExiting()) break;
        pattern.used = AddWholeMicroQr(pattern, areas);
        inVain = pattern.used ? 0 : inVain + 1;
    }
    const auto isAnyLeft = [&patterns] {
        return std::any_of(patterns.begin(), patterns.end(),
                           [](const QRPatternInfo& pattern) { return !pattern.used; });
    };
    if (isAnyLeft()) SupplementPatternForType1(patterns, areas);
    if (isAnyLeft()) SupplementPatternForType3(patterns, areas);
}

}  // namespace orvane::lvx
