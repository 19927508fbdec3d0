#pragma once

#include <vector>

#include "pipeline/code_area_records.h"
#include "platform/base/ovquad.h"
#include "platform/imaging/ov_matrix.h"
#include "platform/imaging/probe_line.h"

namespace orvane::lvx {

// Looks for a finder pattern in one corner of a zone.
class QRCornerSearchRegion {
public:
    // The corner is vertex 0 of the quad.
    QRCornerSearchRegion(const OVMatrix* image, const OV_Quad& quad);
    bool SearchFinder(FinderPatternRecord& record);

private:
    // How the runs of a line resemble the ratio 1:1:3:1:1.
    enum Kind : int {
        kStrict = 0,
        kPairs = 1,        // the outer runs only fit in pairs
        kSplitCentre = 2,  // the centre is cut into several runs
    };
    // Positions in ten-thousandths, on lines along edge 0 ("across" the corner) or along edge 3.
    struct Hit {
        Kind kind;
        bool isAcross;
        int linePosition;
        int centre;
        int width;  // pixels
        int lineIndex;
        int firstRun;
        int score;
    };
    // Hits of one pattern, by index.
    struct Cluster {
        std::vector<int> across, along;  // the first ordered by line
        int centre = 0;
        float moduleSize = 0;
        Kind kind = kSplitCentre;
        int score = 0;
    };

    void ProbeAcross();
    bool ProbeLine(const OV_LineSegmentEnhanced& line, bool isAcross, bool ignoresSpecks, int windowBegin,
                   int windowEnd);
    void ScanRuns(bool isAcross, int linePosition);
    void AddHit(Kind kind, int firstRun, int width, int score, bool isAcross, int linePosition);
    std::vector<Cluster> ClusterHits() const;
    bool Matches(const Cluster& cluster, const Hit& hit, int width, int height) const;
    void Add(Cluster& cluster, int hitIndex) const;
    int ScoreOf(const Cluster& cluster) const;
    bool Verify(Cluster& cluster, FinderPatternRecord& record);
    void ProbeBesideOnlyLine(Cluster& cluster);
    void Measure(const Cluster& cluster, const Hit& along, FinderPatternRecord& record) const;
    bool HasSolidSurroundings(const Cluster& cluster, float moduleSize) const;

    const OVMatrix* mImage;
    OV_Quad mQuad;
    int mLongWidth, mLongHeight, mShortWidth, mShortHeight;  // of opposite edges
    std::vector<OV_BinaryImageProbeLine> mLines;
    std::vector<Hit> mHits;
};

}  // namespace orvane::lvx
