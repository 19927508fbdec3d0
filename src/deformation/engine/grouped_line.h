#pragma once

#include <vector>

#include "platform/base/ovobjectbase.h"
#include "platform/base/ovpoint.h"
#include "platform/base/ovquad.h"
#include "platform/base/ovref.h"
#include "platform/imaging/contour_line.h"

namespace orvane::lvx {

class GroupedLine;
struct LineContext;

// Walks the polyline that a group had when the walker was made.
class GroupLineSegmentTracer : public OVObjectBase {
public:
    explicit GroupLineSegmentTracer(const GroupedLine& group);
    bool CanMove() const { return mCanMove; }
    void RestartWhenStuck();
    // Moves on until its piece reaches `other` as far as that is known at this place; whether it moved.
    bool MoveTowards(const GroupLineSegmentTracer& other, const GroupedLine& otherGroup);
    OV_LineSegmentEnhanced CurrentPiece() const { return {mPoints[mPosition], mPoints[mPosition + 1]}; }

private:
    bool Advance();
    bool StepBack();

    std::vector<OVPoint_<int>> mPoints;
    size_t mPosition = 0;
    int mAxis;
    bool mCanMove = true;
};

// One candidate grid line of a bent code: contour lines of one direction that follow each other, and the points that
// were traced beyond them. "Along" coordinates run with the line (x for direction 0, y for direction 1), "cross"
// coordinates the other way. A group that was joined into another names that one by its id.
class GroupedLine {
public:
    static constexpr int kNone = -1;
    static constexpr int kNoCoordinate = -1;

    GroupedLine(LineContext* context, int id, int line);

    // The end of the contour lines, without traced points.
    const OVPoint_<int>& FirstPoint() const;
    const OVPoint_<int>& LastPoint() const;
    const OVPoint_<int>& EndPoint(bool atStart) const { return atStart ? FirstPoint() : LastPoint(); }
    const OV_ContourLine& FirstSegment() const;
    const OV_ContourLine& LastSegment() const;
    const OV_ContourLine& EndSegment(bool atStart) const { return atStart ? FirstSegment() : LastSegment(); }
    int EndLine(bool atStart) const { return atStart ? segments.front() : segments.back(); }
    // With traced points.
    const OVPoint_<int>& OuterPoint(bool atStart) const;
    std::vector<OVPoint_<int>> PolylinePoints() const;
    bool IsUnblocked() const { return startBlockers.empty() && endBlockers.empty(); }
    bool IsShortPiece() const;  // too short to be followed on its own

    void AppendSegment(int line);
    void PrependSegment(int line);
    void MergeGroup(int group, bool atFront);
    bool TryExtendWith(const OV_LineSegmentEnhanced& bridge, bool atFront);

    float DistanceToPoint(const OVPoint_<int>& point) const;       // below 0: beyond an end
    float AverageDistanceTo(const GroupedLine& other) const;       // below 0: not beside each other
    int GetCoordAt(int along) const;                               // held at the ends
    int GetExtendedCoordAt(int along) const;                       // kNoCoordinate beyond what was traced
    bool Intersect(const GroupedLine& other, OVPoint_<int>& out);  // both need a tracer
    float ChainLength() const;
    bool PointAtFraction(OVPoint_<int>& out, float fraction) const;
    // Both ends and the points between shares of the length; gaps don't count.
    std::vector<OVPoint_<int>> PointsAtFractions(const std::vector<float>& shares) const;
    // Lays the traced points between two neighbours of the list that all three positions refer to.
    void InterpolateExtensionPoints(int position, const GroupedLine& before, int positionBefore,
                                    const GroupedLine& after, int positionAfter);

    // Joins what continues the line within `reach` pixels, until nothing does.
    void ExtendByBridges(bool atStart, int reach, int wedgeDegrees);
    int FindBridgeSegment(bool atStart, int reach, int wedgeDegrees);
    std::vector<int> FindCandidateSegments(const OV_LineSegmentEnhanced& bridge, bool atStart) const;
    // One module further along the orientation field; false at the end of the way.
    bool ExtendAtStart(int other) { return ExtendByStep(true, other); }
    bool ExtendAtEnd(int other) { return ExtendByStep(false, other); }
    void ExtendToEnds();

    // Follows reference lines at a distance of `modules`, on the side of greater cross coordinates or the other one.
    // The last reference is the nearest; false when there is none.
    bool ExtendAlongReference(const std::vector<int>& references, bool atStart, bool onGreaterSide, int modules,
                              bool isStrict);
    void ExtendTowards(OVPoint_<int> from, const OVPoint_<int>& to, int target, int reference, int excluded,
                       int alsoExcluded);

    LineContext* context;
    int id;
    int direction;
    std::vector<int> segments;                          // line indices in order
    std::vector<OVPoint_<int>> startPoints, endPoints;  // each next one farther away
    std::vector<int> startBlockers, endBlockers;        // parallel groups that stopped the trace
    std::vector<int> startLinks, endLinks;              // groups that may continue this one
    std::vector<int> referenceNeighbours;               // unblocked groups beside this one
    std::vector<int> neighbourLinesA, neighbourLinesB;  // contour lines beside it, on its left and its right
    OVRef<GroupLineSegmentTracer> tracer;

private:
    struct ScoredLine {
        int line;
        int score;
    };
    enum class NextGroup { kNothing, kBlocked, kFound };

    size_t ChainPointCount() const { return 2 * segments.size(); }
    const OVPoint_<int>& ChainPoint(size_t index) const;
    OV_LineSegmentEnhanced ChainPieceAt(int along) const;
    std::vector<OVPoint_<int>>& TracedPoints(bool atStart) { return atStart ? startPoints : endPoints; }
    OVQuadPoints MakeBridgeWedge(bool atStart, int orientation, int reach, int wedgeDegrees) const;
    float DistanceToLine(int line, bool atStart) const;
    int ScoreContinuation(int line, bool atStart, const OV_Quad& wedge);
    int ScoreBridge(const std::vector<ScoredLine>& candidates, size_t index, bool atStart, int orientation,
                    int angleLimit) const;
    bool ExtendByStep(bool atStart, int other);
    void EndAtBorder(bool atStart, const OVPoint_<int>& from, const OVPoint_<int>& outside);
    NextGroup FindNextGroup(const OVPoint_<int>& place, bool atStart, int other, int& found);
    int ScoreParallel(const GroupedLine& reference, const GroupedLine& candidate, bool atStart, int modules,
                      bool isStrict, float referenceDistance) const;
    float ReferenceDistanceTo(const GroupedLine& reference) const;
};

// Distance to the segment itself; `isBeside` tells whether the point's foot lies on it.
float PointToSegmentDistance(const OVPoint_<int>& point, const OV_LineSegmentEnhanced& segment,
                             bool* isBeside = nullptr);
// Of the infinite line at an x (axis 0) or a y (axis 1).
float CrossCoordinateAt(const OV_LineSegmentEnhanced& line, int axis, double along);
int AngleDifference(int a, int b);  // degrees from b to a, -179 to 180
void SortUnique(std::vector<int>& values);

}  // namespace orvane::lvx
