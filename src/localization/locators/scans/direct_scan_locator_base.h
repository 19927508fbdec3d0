#pragma once

#include <array>
#include <optional>
#include <vector>

#include "localization/locators/patterns/qr_pattern_analysis.h"
#include "localization/locators/scans/direct_scan_run_window.h"
#include "pipeline/barcode_size_settings.h"
#include "pipeline/code_area.h"
#include "platform/base/ovlinesegment.h"
#include "platform/base/ovobjectbase.h"
#include "platform/base/ovref.h"
#include "platform/imaging/contour_image.h"
#include "platform/imaging/probe_line.h"

namespace orvane::lvx {

// A pattern on a probe line, from its first to its last pixel.
struct PatternCandidate {
    OV_LineSegmentEnhanced extent;
    float score = 0;
};

// What a probe line across a finder pattern may show.
struct FinderExpectation {
    int width = -1;             // of the whole pattern in pixels, -1 unknown
    bool narrowRatios = false;  // little room around that width
    bool allowsBorder = false;  // also the pattern's outer rows: 1:5:1, and one run as wide as the pattern
};

// Six runs of a probe line that equal a run window.
struct RunWindowMatch {
    OVPoint_<int> before, behind;  // the pixels beside the runs
    std::array<int, DirectScanRunWindow::kRuns> runs{};
    int width = 0;       // of the runs, pixels
    int quietLimit = 0;  // wider runs lie outside of the code
};

// How alike two widths are, 1 = equal.
inline float WidthLikeness(float a, float b) { return a < b ? a / b : b / a; }
// Likeness of five runs to 1:1:3:1:1; 0 when the middle one reaches less than its least likeness.
float ScoreFinderRuns(const std::array<int, 5>& runs, float leastMiddle);

// Common to the locators that look at single rows of a page: they confirm what a row shows by probe lines around it.
class LVXDirectScanLocatorBase : public OVObjectBase {
public:
    explicit LVXDirectScanLocatorBase(const OVRef<OVContourImg>& image,
                                      const BarcodeSizeSettings* sizeSettings = nullptr);

    void ClearZones();

    OVRef<OVContourImg> image;
    OVRef<LVX_CodeArea> currentZone;  // confirmed last, may be null

protected:
    // In a bull's-eye of rings the windows begin on paper, in a finder pattern on ink.
    bool mSeeksRings = false;
    const BarcodeSizeSettings* mSizeSettings;  // borrowed, may be null

    const OVMatrix& GetBinaryImage() const { return *image->GetBinaryImage(); }
    OV_BinaryImageProbeLine Probe(const OV_LineSegment& segment, bool toleratesSpecks = false) const;
    OVRef<LVX_CodeArea> MakeZone(uint32_t group) const;
    // False when the same zone was found before.
    bool AppendCurrentIfNew();

    bool CheckFinderOnProbe(const OV_LineSegmentEnhanced& segment, const FinderExpectation& expected,
                            OV_LineSegmentEnhanced& found, int* runCount = nullptr) const;
    std::vector<PatternCandidate> ListFindersOnProbe(const OV_LineSegmentEnhanced& segment,
                                                     const FinderExpectation& expected) const;  // best first

    // Rings around the middle of the segment, and anywhere along it. The middle run may be left out: it isn't a module
    // wide in every symbology.
    bool CheckBullsEyeOnProbe(const OV_LineSegmentEnhanced& segment, OV_LineSegmentEnhanced& found,
                              bool skipsCentre) const;
    // The list stays as it was when the segment has too few or too many runs.
    void FindBullsEyeCandidates(const OV_LineSegmentEnhanced& segment, std::vector<PatternCandidate>& candidates,
                                bool skipsCentre) const;

    // Turns two crossing diameters while they get shorter.
    void RefineDiameters(OV_LineSegmentEnhanced& first, OV_LineSegmentEnhanced& second) const;

    // Makes a pattern of two crossing diameters: a finder pattern for the list, or else an Aztec zone.
    bool BuildZoneFromCross(const OV_LineSegmentEnhanced& first, const OV_LineSegmentEnhanced& second,
                            const LVXQRLocatorBase* qrLocator = nullptr,
                            std::vector<QRPatternInfo>* patterns = nullptr);

    // Moves edges 0 and 2 of a zone of bars onto the ends of the bars.
    void FitEndEdges(LVX_CodeArea& zone, const DirectScanRunWindow* window, int step) const;
    std::optional<RunWindowMatch> MatchProbeToRunWindow(const OV_LineSegmentEnhanced& segment,
                                                        const DirectScanRunWindow& window) const;

private:
    struct Slide;
    bool ShortenByTurning(OV_LineSegmentEnhanced& diameter, int degrees) const;
    Slide SlideAcrossPattern(OV_LineSegmentEnhanced segment, int angle, int step, int expectedWidth, bool mayRetry,
                             bool stretchesWide) const;
    // Two copies of each diameter move to the pattern's borders.
    bool FindCrossBorders(std::array<OV_LineSegmentEnhanced, 4>& copies) const;
    bool CheckOuterRing(const OVQuadPoints& vertices) const;
    bool BuildAztecZone(const OVQuadPoints& vertices);
    bool FindRingBeyondEdge(int edge, float moduleSize, OV_LineSegmentEnhanced& line) const;
    bool FitEdgeLine(OV_LineSegmentEnhanced& line, int step, int outwardAngle) const;
    float ScoreProbeByRunWindow(const OV_LineSegmentEnhanced& segment, const DirectScanRunWindow& window) const;

    std::vector<OVRef<LVX_CodeArea>> mFoundZones;
};

}  // namespace orvane::lvx
