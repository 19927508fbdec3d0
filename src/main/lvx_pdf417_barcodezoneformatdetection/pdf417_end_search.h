#pragma once

#include <array>
#include <optional>
#include <vector>

#include "main/lvx_pdf417_barcodezoneformatdetection/pdf417_pattern_match.h"
#include "platform/base/ovquad.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// The start or stop pattern found at one end of a zone.
struct PDF417PatternHit {
    int kind = PPK_START;
    int barStart = 0, barEnd = 0;  // the widest bar, in pixels from the near end of the zone
    float minModule = 0, maxModule = 0, moduleSize = 0;
    OVPoint_<int> startPoint, endPoint;
    bool reversed = false;  // the rows run from the far end to the near one
    int score = 0;          // percent of the end's height that shows the pattern
};

// How lines are laid. The searches of both ends share it.
struct PDF417Probing {
    bool strokeTestPending = false;  // the next search finds out whether modules are as small as specks
    bool fineProbing = false;        // they are: specks count
};

// Searches the end of a zone at edge 3 of the quad; the rows run along edge 0.
class PDF417EndSearchRegion {
public:
    PDF417EndSearchRegion(const OVMatrix* image, const OV_Quad& quad) : mImage(image), mQuad(quad) {}
    std::optional<PDF417PatternHit> SearchEnd(bool claimedPDF417, bool isFarEnd, PDF417Probing& probing);

private:
    // Candidates of several lines that show one pattern, by index.
    struct Group {
        bool Matches(const std::vector<PDF417PatternCandidate>& candidates, int index) const;
        void Add(const std::vector<PDF417PatternCandidate>& candidates, int index);

        std::vector<int> members;
        float relStart = 0, relEnd = 0;  // the widest bar, shares of the line
        bool allSplit = true;
        int kind = PPK_START;
        float minModule = 0, maxModule = 0, avgModule = 0;
        OVPoint_<double> startPointSum, endPointSum;
    };

    void LayLines(PDF417Probing& probing);
    std::array<std::optional<OV_LineSegmentEnhanced>, 5> PlanLines();
    OV_BinaryImageProbeLine RunStrokeTest(const OV_LineSegmentEnhanced& line, bool& fineProbing) const;
    void ProbeBesideOnlyLine(const PDF417Probing& probing);
    void GroupCandidates(size_t firstCandidate);
    bool VerifyGroup(const Group& group) const;
    bool HasThinStrokes(const Group& group) const;
    bool HasSolidBar(const Group& group) const;
    bool CheckTwoLineGroup(const Group& group, const PDF417Probing& probing) const;
    int MeasureCover(const Group& group) const;
    PDF417PatternHit MakeHit(const Group& group, bool isFarEnd) const;

    const OVMatrix* mImage;  // binary, borrowed
    OV_Quad mQuad;
    int mHeight = 0;                       // pixels
    double mFirstLine = 0, mLineStep = 0;  // shares of the height
    int mCentreIndex = 0;
    std::vector<int> mPlaces;  // of the first lines, 0 to 4 from edge 0 to edge 2
    std::vector<OV_BinaryImageProbeLine> mProbeLines;
    std::vector<PDF417PatternCandidate> mCandidates;
    std::vector<Group> mGroups;  // best first
};

}  // namespace orvane::lvx
