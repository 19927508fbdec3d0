/*
 * Pulls the sides of a code area inward onto rows of modules. LocateEdges measures the distances
 * between opposite edges, then hands the enabled edges one by one to an EdgeLocation, whose Locate
 * works in two stages. It shifts the line until both it and a line further in show modules, then
 * sweeps a fan of slightly turned copies inward and keeps the record with the best score.
 * EdgeScoring selects whether lines are judged by marks of the binary picture or by the profile of
 * levels beneath them. Locate sets the index, module size and inward side first, because both
 * stages read them. The first edge that fails ends the run, and edges handled before it stay
 * changed.
 */
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "dpm/code_area_standardizer.h"
#include "dpm/mark_statistics.h"
#include "dpm/standardizer_helpers.h"
#include "platform/base/mathutils.h"

// Moves edges inward until they lie on modules, then turns them to the best line nearby.
namespace orvane::lvx {
namespace {

using Points = std::vector<OVPoint_<int>>;

// Modules of the border and of a row further in must not lie apart by most of a module: the line would still be
// outside.
bool LieOnDifferentRows(const std::vector<int>& positions, const std::vector<int>& positionsInside, int moduleSize) {
    constexpr int kFarthest = 1000;
    constexpr float kLeastMeanDistance = 0.7f, kMostAligned = 0.65f;
    // The shorter list is measured against the longer one, so surplus positions in the longer one
    // cost nothing. With a module of 12 the limit is 8.4: {10, 40} against {20, 50, 80} gives
    // distances of 10 and 10, a mean of 10 with none aligned, hence different rows.
    const bool isShorter = positions.size() <= positionsInside.size();
    const std::vector<int>&few = isShorter ? positions : positionsInside,
          &many = isShorter ? positionsInside : positions;
    // An empty list is no evidence of another row. Scoring by marks relies on this, since it
    // leaves both lists empty.
    if (few.empty()) return false;
    int sum = 0, aligned = 0;
    for (int position : few) {
        int nearest = kFarthest;
        for (int other : many) nearest = std::min(nearest, std::abs(other - position));
        sum += nearest;
        if (nearest <= 1) ++aligned;
    }
    const float count = static_cast<float>(few.size());
    return sum / count >= kLeastMeanDistance * moduleSize && aligned / count <= kMostAligned;
}

// Marks in a row along the inner side of the line.
Points CollectMarksNearEdge(const Points& marks, const OV_LineSegmentEnhanced& line, float mostDistance) {
    constexpr size_t kFewestToGroup = 4;
    constexpr float kRowSpread = 0.2f;
    std::vector<std::pair<float, OVPoint_<int>>> near;
    Points row;
    for (const OVPoint_<int>& mark : marks) {
        if (line.CalcPointPositionStatus(mark) != LSTD_RIGHT) continue;
        const float distance = std::abs(line.CalcDistanceToPoint(mark));
        if (distance >= mostDistance) continue;
        near.emplace_back(distance, mark);
        row.push_back(mark);
    }
    // With so few marks no row can be told from the rest, so all that lie near are returned in the
    // order given.
    if (near.size() < kFewestToGroup) return row;

    // Farthest first, and a tie below doesn't replace the best, so of two equally full rows the
    // one further from the line wins. With distances 6, 5, 2 and 1 and a mostDistance of 8.4 the
    // tolerance is 1.68, both pairs have two members, and 6 and 5 are kept.
    std::stable_sort(near.begin(), near.end(), [](const auto& a, const auto& b) { return a.first > b.first; });
    const auto isInRowOf = [&](size_t i, size_t j) {
        return std::abs(near[i].first - near[j].first) <= kRowSpread * mostDistance;
    };
    size_t best = 0, most = 0;
    for (size_t i = 0; i < near.size(); ++i) {
        size_t members = 0;
        for (size_t j = 0; j < near.size(); ++j) members += isInRowOf(i, j);
        if (members <= most) continue;
        most = members;
        best = i;
    }
    row.clear();
    for (size_t j = 0; j < near.size(); ++j) {
        if (isInRowOf(best, j)) row.push_back(near[j].second);
    }
    return row;
}

// Compares every pair, so the order of the points doesn't matter; fewer than two points give 0.
double CalcGreatestDistance(const Points& points) {
    double greatest = 0;
    for (size_t i = 0; i < points.size(); ++i) {
        for (size_t j = i + 1; j < points.size(); ++j) greatest = std::max(greatest, points[i].DistanceTo(points[j]));
    }
    return greatest;
}

// Handles one edge at a time for LocateEdges. What the measures give holds for all edges, while
// the index, module size and inward side are replaced on every call of Locate. It keeps a
// reference to the standardizer, which must outlive it.
class EdgeLocation {
public:
    EdgeLocation(CodeAreaStandardizer& standardizer, const ProjectionMeasures& measures, EdgeScoring scoring)
        : mStandardizer(standardizer),
          mScoring(scoring),
          mContrast(measures.contrast),
          mHalfCount(std::min(measures.moduleCounts[0], measures.moduleCounts[1]) / 2) {}

    // The checks run in this order because later ones need the earlier: a module size of 0 would
    // make the divisions by it meaningless, and the sweep starts from where MoveOntoModuleRow has
    // left the line. On failure the line may already have been shifted.
    bool Locate(EdgeRecord& edge, int index, const OVPoint_<int>& centre, const std::array<int, 2>& extents) {
        mIndex = index;
        mModuleSize = mStandardizer.ModuleSizeAt(index);
        // Taken once, before the line moves, so that all later shifts go the same way.
        mInward = edge.line.CalcPointPositionStatus(centre);
        return mModuleSize > 0 && mStandardizer.IsInsideFrame(edge.line) && MoveOntoModuleRow(edge.line) &&
               SweepInward(edge, extents);
    }

private:
    // Marks of the binary picture give no positions.
    bool IsOnModuleRow(const OV_LineSegmentEnhanced& line, std::vector<int>& positions) const {
        if (mScoring == EdgeScoring::kMarks) return mStandardizer.IsEdgeOnMarkRow(line);
        return mStandardizer.IsEdgeOnModuleRow(line, mContrast, mHalfCount, mModuleSize, positions);
    }

    // Shifts the caller's line itself, by scaleFactor each time, and tests it before the first
    // shift, so a line that already lies on modules stays put. Finding no row in 100 attempts, or
    // running out of time, is a failure of the edge.
    bool MoveOntoModuleRow(OV_LineSegmentEnhanced& line) {
        constexpr int kMostAttempts = 100;
        std::vector<int> positions;
        for (int attempt = 0; attempt < kMostAttempts; ++attempt) {
            if (mStandardizer.IsTimeUp()) return false;
            if (IsOnModuleRow(line, positions) && HasModuleRowInside(line, positions)) return true;
            line.TranslateBasedOnDirection(mInward, mStandardizer.scaleFactor);
        }
        return false;
    }

    // A single speck or a stray stroke can look like a row, so a second row must follow within
    // mModuleSize further shifts. The line is taken by value: these trial shifts must not move the
    // edge.
    bool HasModuleRowInside(OV_LineSegmentEnhanced line, const std::vector<int>& positions) {
        std::vector<int> positionsInside;
        for (int i = 0; i < mModuleSize && !mStandardizer.IsTimeUp(); ++i) {
            line.TranslateBasedOnDirection(mInward, mStandardizer.scaleFactor);
            if (IsOnModuleRow(line, positionsInside) && !LieOnDifferentRows(positions, positionsInside, mModuleSize)) {
                return true;
            }
        }
        return false;
    }

    Points CollectMarks(const OV_LineSegmentEnhanced& line) const {
        return CollectMarksNearEdge(mStandardizer.codeArea->refinedBounds.marks, line, 0.7f * mModuleSize);
    }

    // Tells whether turning the line would gain nothing. Either enough marks spread over more than
    // half of the edge, or a well-filled grid has an angle that the line already shares.
    bool IsAligned(const OV_LineSegmentEnhanced& line, const Points& marks) const {
        constexpr size_t kFewestMarks = 5;
        constexpr double kLeastSpread = 0.5;  // of the edge
        constexpr int kSureGrid = 95, kFewestMarksOfGrid = 15, kFewestMarksOfBinaryGrid = 20;
        const bool isBinary = mStandardizer.markRefinement;
        if (!isBinary && marks.size() >= kFewestMarks &&
            CalcGreatestDistance(marks) > kLeastSpread * line.GetRealLength()) {
            return true;
        }
        const CodeAreaRefinedBounds& bounds = mStandardizer.codeArea->refinedBounds;
        const EdgeAlignment& alignment = bounds.edgeAlignment[mIndex];
        if (alignment.count < (isBinary ? kFewestMarksOfBinaryGrid : kFewestMarksOfGrid) ||
            bounds.gridScore < kSureGrid) {
            return false;
        }
        // Angles wrap at 180 degrees: a line at 179 and a grid at 0 differ by 179, and the other
        // way round by 1, so they count as aligned.
        const int difference = std::abs(line.GetAngle(180) - alignment.angle);
        return std::min(difference, std::abs(180 - difference)) <= 1;
    }

    // Gives the greatest turn in degrees to try to either side, where 0 leaves only the line as it
    // is.
    int ChooseRotationRange(const OV_LineSegmentEnhanced& line, const Points& marks) const {
        constexpr int kDegrees = 3, kDegreesOfBinary = 5;
        constexpr float kManyModules = 40, kModulesAMark = 5;
        const float modules = line.GetRealLength() / mModuleSize;
        const bool isBinary = mStandardizer.markRefinement;
        // Comes before the test of alignment, since a long edge with few marks near it is turned
        // even if it agrees with the grid. With 50 modules, 9 marks are too few, as 50 / 5 is more
        // than 9, and 10 are enough.
        if (isBinary && modules > kManyModules && modules / kModulesAMark > marks.size()) return kDegreesOfBinary;
        if (IsAligned(line, marks)) return 0;
        return isBinary ? kDegreesOfBinary : kDegrees;
    }

    // Looks a module further in, and another one while nothing is found. False when that leads through half the
    // picture.
    bool SweepInward(EdgeRecord& edge, const std::array<int, 2>& extents) {
        const float leastScore = mScoring == EdgeScoring::kMarks ? 10 : 5;
        const bool isBinary = mStandardizer.markRefinement, isOuterPair = mIndex == 0 || mIndex == 3;
        const int width = mStandardizer.primaryImage->GetCols(), height = mStandardizer.primaryImage->GetRows();
        // Bounds how far the window may grow. With markRefinement, an extent of 240 gives a limit
        // of 40, so for a module of 12 the windows 12, 24 and 36 are swept, and 48 ends the loop.
        // If the first window already reaches the limit, nothing is swept and the edge stays as it
        // came.
        const float limit = static_cast<float>(std::min(extents[isOuterPair == isBinary], std::max(width, height))) /
                            (isBinary ? 6.0f : 1.0f);
        const int step = 1 + mModuleSize / 15;

        Points marks = CollectMarks(edge.line);
        std::vector<OV_LineSegmentEnhanced> candidates =
            GenerateRotatedEdgeCandidates(edge.line, ChooseRotationRange(edge.line, marks));
        EdgeRecord best;
        // Counts steps of the loop rather than pixels. Running out fails the edge, even when a
        // good candidate has been found.
        int budget = (isOuterPair ? width : height) / 2;
        for (int moved = 0, window = mModuleSize; moved < window && window < limit;) {
            if (budget-- == 0 || mStandardizer.IsTimeUp()) return false;
            // Only a strictly better score replaces the best, and the unturned line comes first,
            // so ties go to the line that moved less and then to the unturned one.
            for (const OV_LineSegmentEnhanced& line : candidates) {
                EdgeRecord candidate;
                candidate.line = line;
                if (mStandardizer.IsInsideFrame(line) && BeatsScore(candidate, marks, best.score)) best = candidate;
            }
            TranslateEdgeCandidates(candidates, mInward, step);
            moved += step;
            if (moved == window && best.score < leastScore) {
                window += mModuleSize;
                // The nearby marks belong to the place of the line, so they are collected again
                // around the unturned candidate, which is always the first.
                marks = CollectMarks(candidates.front());
            }
        }
        // Below the least score the edge keeps the line from MoveOntoModuleRow, and this still
        // counts as success.
        if (best.score >= leastScore) edge = best;
        return true;
    }

    // The score to beat is passed down so that ScoreByProfile can stop early. When scoring by
    // marks the score alone decides, not the returned verdict on the row.
    bool BeatsScore(EdgeRecord& candidate, const Points& marks, float scoreToBeat) const {
        if (mScoring == EdgeScoring::kGrid) return ScoreByProfile(candidate, marks, scoreToBeat);
        mStandardizer.ScoreEdgeCandidateByMarks(candidate, marks, mModuleSize);
        return candidate.score > scoreToBeat;
    }

    // Averages the darkest and the brightest part of the profile, which must not be empty. With a
    // dotScale of 6 and a module of 12 the share is 0.25, so 50 of 200 levels go into each mean.
    // The clamp keeps the count within the profile.
    void FillLevels(EdgeRecord& candidate, const std::vector<double>& profile) const {
        const float share = std::clamp(mStandardizer.dotScale / mModuleSize * 0.5f, 1.0f / 6, 1.0f);
        const size_t count = std::max<size_t>(1, static_cast<size_t>(profile.size() * share));
        std::vector<double> sorted = profile;
        std::sort(sorted.begin(), sorted.end());
        double low = 0, high = 0;
        for (size_t i = 0; i < count; ++i) {
            low += sorted[i];
            high += sorted[sorted.size() - 1 - i];
        }
        candidate.lowMean = static_cast<float>(low / count);
        candidate.highMean = static_cast<float>(high / count);
    }

    // The mean is passed in and need not be that of the whole profile: ScoreByProfile gives one
    // taken before smoothing.
    static float CalcDeviation(const std::vector<double>& profile, float mean) {
        double squares = 0;
        for (double level : profile) squares += (level - mean) * (level - mean);
        return static_cast<float>(std::sqrt(squares / profile.size()));
    }

    // Grey steps beside the line, as far as modules reach.
    float MeasurePenalty(const OV_LineSegmentEnhanced& line) const {
        constexpr float kPixelsAcross = 5, kStrongestShare = 0.1f;  // the module's part looked at, the line's part
        const float share = mStandardizer.markRefinement ? 2 * kStrongestShare : kStrongestShare;
        // A module of 12 gives a depth of 2 pixels.
        const int depth = MathUtils::round(mModuleSize / kPixelsAcross);
        return MeasureCrossLineContrast(mStandardizer.Grey(), line, depth, share) / 10;
    }

    // False when the line shows no modules, or can't beat that score.
    bool ScoreByProfile(EdgeRecord& candidate, const Points& marks, float scoreToBeat) const {
        const bool isBinary = mStandardizer.markRefinement;
        Points pixels;
        candidate.line.Pixelate(pixels);
        std::vector<double> profile = mStandardizer.ReadProfile(pixels);
        if (profile.empty()) return false;
        // Must come before the smoothing, which changes the profile in place.
        const float mean = CalcLeadingPartMean(profile);
        SmoothProfileMovingAverage(profile, mModuleSize / 4);
        candidate.profileMean = mean;
        candidate.profileStdDev = CalcDeviation(profile, mean);
        // Low levels score high: a mean of 50 gives 20, and a deviation of 40 adds 5. The first
        // part is capped at 100, reached at a mean of 10, which also covers a mean of 0.
        candidate.score = 10 * std::min(10.0f, 100 / mean) + 0.125f * candidate.profileStdDev;
        if (isBinary) {  // what follows only takes from the score
            constexpr float kGrid = 8;
            candidate.score += kGrid;
            if (candidate.score <= scoreToBeat) return false;
            candidate.score -= MeasurePenalty(candidate.line);
            if (candidate.score <= scoreToBeat) return false;
        }

        const int length = static_cast<int>(profile.size());
        const ProfileExtremes extremes =
            FindProfilePeaksAndValleys(profile, mContrast, GetLeastExtremeSeparation(length));
        candidate.peakCount = static_cast<int>(extremes.peaks.size());
        // With an mHalfCount of 9 the bound 6.3 is cut to 6, so seven peaks or seven valleys are
        // needed. Below the bound a line is dropped, unless markRefinement is set; then it goes on
        // without a contrast.
        if (extremes.MoreOfOneKind() > static_cast<size_t>(std::max(2.0, 0.7 * mHalfCount))) {
            candidate.peakValleyContrast =
                std::abs(MeanLevelAt(profile, extremes.peaks) - MeanLevelAt(profile, extremes.valleys));
            if (MathUtils::truncate(mContrast / 3) > candidate.peakValleyContrast) return false;
        } else if (!isBinary) {
            return false;
        }

        if (!isBinary) {
            candidate.score += 0.125f * candidate.peakValleyContrast + CountPeriodic(profile, extremes) -
                               CalcDistanceOfMarks(candidate.line, marks);
            candidate.score -= MeasurePenalty(candidate.line);
        } else if (CalcSpan(extremes) < length / 2) {
            candidate.score /= 2;
        }
        if (candidate.score <= scoreToBeat) return false;
        // Sorting the profile is left to candidates that have won.
        FillLevels(candidate, profile);
        return true;
    }

    static float MeanLevelAt(const std::vector<double>& profile, const std::vector<int>& positions) {
        std::vector<int> levels;
        for (int position : positions) levels.push_back(static_cast<int>(profile[position]));
        return CalcMeanAndStdDev(levels).mean;
    }

    // Counts how many peaks or valleys follow each other at the distance of a module, starting
    // from the most marked one, and takes the better of the two. The start is an index into the
    // list, not a position in the profile. Levels are compared as whole numbers, and the first of
    // equals is taken.
    size_t CountPeriodic(const std::vector<double>& profile, const ProfileExtremes& extremes) const {
        const auto isLower = [&](int a, int b) { return int(profile[a]) < int(profile[b]); };
        const std::vector<int>&peaks = extremes.peaks, &valleys = extremes.valleys;
        const float period = static_cast<float>(mModuleSize);
        const auto highest = std::max_element(peaks.begin(), peaks.end(), isLower) - peaks.begin();
        const auto lowest = std::min_element(valleys.begin(), valleys.end(), isLower) - valleys.begin();
        return std::max(SelectPeriodicPositions(peaks, static_cast<int>(highest), period).size(),
                        SelectPeriodicPositions(valleys, static_cast<int>(lowest), period).size());
    }

    // Weighs more when many marks say so.
    static float CalcDistanceOfMarks(const OV_LineSegmentEnhanced& line, const Points& marks) {
        if (marks.empty()) return 0;
        float sum = 0;
        for (const OVPoint_<int>& mark : marks) sum += std::abs(line.CalcDistanceToPoint(mark));
        const float count = static_cast<float>(marks.size());
        // Ten marks that lie 1.5 off on average give 3, while up to five such marks give 1.5.
        return sum / count * std::max(1.0f, count / 5);
    }

    static int CalcSpan(const ProfileExtremes& extremes) {
        // With neither peaks nor valleys these starting values make the span negative, so that
        // ScoreByProfile halves the score.
        int first = 99999, last = -1;
        for (const std::vector<int>* positions : {&extremes.peaks, &extremes.valleys}) {
            if (positions->empty()) continue;
            first = std::min(first, positions->front());
            last = std::max(last, positions->back());
        }
        return last - first;
    }

    CodeAreaStandardizer& mStandardizer;
    const EdgeScoring mScoring;
    const float mContrast;
    const int mHalfCount;  // of the modules of the shorter side
    // Valid only after Locate has set them for the current edge.
    int mIndex = 0, mModuleSize = 0, mInward = 0;
};

}  // namespace

// Turns are spaced by the travel of the end points, so neighbouring candidates differ by about a
// pixel at the ends whatever the length. For a line of 200 pixels and 3 degrees the ends travel
// about 5 pixels, which gives the line itself and five turns to each side, 11 in all. With 0
// degrees only the line is returned.
std::vector<OV_LineSegmentEnhanced> GenerateRotatedEdgeCandidates(const OV_LineSegmentEnhanced& line, int degrees) {
    OV_LineSegmentEnhanced turned = line;
    turned.Rotate(LSPA_MIDDLE, degrees);
    const int reach = MathUtils::truncate(std::max(line.GetStartPoint().DistanceTo(turned.GetStartPoint()),
                                                   line.GetEndPoint().DistanceTo(turned.GetEndPoint())));
    std::vector<OV_LineSegmentEnhanced> candidates = {line};
    for (bool counterClockwise : {true, false}) {
        for (int distance = 1; distance <= reach; ++distance) {
            candidates.push_back(line);
            candidates.back().RotateBasedOnDistance(distance, counterClockwise, LSPA_MIDDLE);
        }
    }
    return candidates;
}

// Shifts the first line along its own direction and the others by the same offset in whole pixels.
// Shifting each by its own direction would let the fan drift apart over many steps. The list must
// not be empty.
void TranslateEdgeCandidates(std::vector<OV_LineSegmentEnhanced>& candidates, int direction, int distance) {
    const OVPoint_<int> before = candidates.front().GetStartPoint();
    candidates.front().TranslateBasedOnDirection(direction, distance);
    const OVPoint_<int> after = candidates.front().GetStartPoint();
    const auto moved = [&](const OVPoint_<int>& p) {
        return OVPoint_<int>(p.x + after.x - before.x, p.y + after.y - before.y);
    };
    for (size_t i = 1; i < candidates.size(); ++i) {
        candidates[i].SetVertices(moved(candidates[i].GetStartPoint()), moved(candidates[i].GetEndPoint()));
    }
}

bool CodeAreaStandardizer::LocateEdges(std::vector<EdgeRecord>& edges, const OVPoint_<int>& centre,
                                       const ProjectionMeasures& measures, const EdgeFlags& enabled,
                                       EdgeScoring scoring) {
    // Measured before any edge moves, because Locate changes the lines. All four edges are read
    // here, including those not enabled, and i and i + 2 are opposite.
    std::array<int, 2> extents;
    for (int i = 0; i < 2; ++i) {
        extents[i] = MathUtils::truncate(edges[i].line.GetMidPoint().DistanceTo(edges[i + 2].line.GetMidPoint()));
    }
    EdgeLocation location(*this, measures, scoring);
    for (int i = 0; i < 4; ++i) {
        if (enabled[i] && !location.Locate(edges[i], i, centre, extents)) return false;
    }
    return true;
}

}  // namespace orvane::lvx
