/*
 * Decides from scan lines whether a zone holds evenly spaced bars, and can lengthen the zone until
 * the bars end. One line near each long side must be even, and lines along the bars sort out text
 * when the scores leave doubt. Refinement verifies first, since the mean bar width found there
 * becomes the module size that sets the limits for lengthening. It then moves the short edges
 * outwards in passes and verifies the result once more.
 */
#include "localization/locators/patterns/postal_verification.h"

#include "pipeline/geometry_helpers.h"
#include "pipeline/line_evenness.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

using ProbeLine = OV_BinaryImageProbeLine;

OVPoint_<int> Between(const OVPoint_<int>& a, const OVPoint_<int>& b, double shareOfA) {
    return {static_cast<int>(shareOfA * a.x + (1 - shareOfA) * b.x),
            static_cast<int>(shareOfA * a.y + (1 - shareOfA) * b.y)};
}

struct ScanLine {
    size_t runCount = 0;
    int barCount = 0;
    float meanBar = 0, score = 0;
    bool isEven = false;
};

// Across the bars, at a share of their height above the lower side.
ScanLine ScanAcross(const OVMatrix& image, const LVX_CodeArea& area, double height, bool allowFewBars) {
    constexpr int kLeastCover = 20;  // the bars cover at least so small a part of the line
    const OVQuadPoints& p = area.GetVertices();
    // The height is the share of the upper corners 0 and 1. With the upper side at y = 0 and the
    // lower one at y = 50, a height of 0.2 scans at y = 40.
    ProbeLine::ParameterObject settings(&image, Between(p[0], p[3], height), Between(p[1], p[2], height));
    settings.firstColour = kInk;
    settings.completesFirstRun = settings.completesLastRun = true;
    const ProbeLine line(settings, 0);
    ScanLine scan;
    scan.runCount = line.GetSegmentInfoVector().size();
    int spaceCount = 0;
    float meanSpace = 0;
    // The order of the operands matters: the call fills in the bar count and the mean bar that the
    // length test reads. Ten bars with a mean of 3 pixels allow a line of up to 600 pixels.
    scan.isEven = LocatorScoreLines(line.GetSegmentInfoVector(), &scan.barCount, &spaceCount, &scan.meanBar, &meanSpace,
                                    allowFewBars, &scan.score, 2) &&
                  static_cast<float>(static_cast<int>(line.GetRealLength())) <=
                      kLeastCover * static_cast<float>(scan.barCount) * scan.meanBar;
    return scan;
}

// The line, or when it isn't even another one closer to the side.
ScanLine ScanNearSide(const OVMatrix& image, const LVX_CodeArea& area, bool isLower, bool allowFewBars) {
    ScanLine scan = ScanAcross(image, area, isLower ? 0.2 : 0.8, allowFewBars);
    if (scan.isEven) return scan;
    const size_t runCount = scan.runCount;
    scan = ScanAcross(image, area, isLower ? 0.1 : 0.9, allowFewBars);
    // The run count of the first line is kept, while evenness, score and mean bar come from the
    // second. The choice of the fuller line in VerifyPostalCodeArea therefore compares lines at
    // the same distance from their sides.
    scan.runCount = runCount;
    return scan;
}

// Lines along the bars of a code meet few runs, lines across letters many.
bool ShowsText(const OVMatrix& image, const LVX_CodeArea& area) {
    constexpr size_t kManyRuns = 8, kManyRunsOfAll = 12;
    size_t total = 0;
    for (const double along : {0.2, 0.4, 0.6, 0.8}) {
        ProbeLine::ParameterObject settings(&image, area.CalcPointFromRelativeCoord(along, 0),
                                            area.CalcPointFromRelativeCoord(along, 1));
        settings.firstColour = kInk;
        settings.completesFirstRun = settings.completesLastRun = true;
        const size_t runs = ProbeLine(settings, 0).GetSegmentInfoVector().size();
        total += runs;
        // One line with 8 runs is enough, and so is a sum of 12: three runs on each of the four
        // lines count as text, two on each do not.
        if (runs >= kManyRuns || total >= kManyRunsOfAll) return true;
    }
    return false;
}

// Which runs go on with the rhythm of a code.
struct Rhythm {
    // Small modules get wider limits for bars, as a pixel more or less weighs more there. A module
    // of 4 allows bars of 2 to 6 pixels and spaces of 2 to 10, a module of 10 allows bars of 7 to
    // 13 and spaces of 5 to 25.
    explicit Rhythm(float moduleSize) {
        constexpr float kSmallModule = 6;
        const bool isSmall = moduleSize < kSmallModule;
        const auto toPixels = [moduleSize](float share) { return MathUtils::truncate(share * moduleSize + 0.5f); };
        leastBar = toPixels(isSmall ? 0.4f : 0.7f);
        mostBar = toPixels(isSmall ? 1.5f : 1.3f);
        leastSpace = toPixels(isSmall ? 0.4f : 0.5f);
        mostSpace = toPixels(2.5f);
    }
    bool Fits(const SegmentInfo& run) const {
        return run.colour == kInk ? run.length >= leastBar && run.length <= mostBar
                                  : run.length >= leastSpace && run.length <= mostSpace;
    }
    int leastBar, mostBar, leastSpace, mostSpace;
};

// Moves the far end past the line's end, bar by bar.
void ExtendEnd(ProbeLine& line, const Rhythm& rhythm, OVPoint_<int>& end) {
    constexpr int kReach = 200;
    const size_t count = line.GetSegmentInfoVector().size();
    if (count == 0) return;
    // Copied before the line is extended, because the extension changes the runs.
    const int lastLength = line.GetSegmentInfoVector().back().length;
    line.ExtendProbeLine(kReach);
    const ProbeLine::SegmentVec& runs = line.GetSegmentInfoVector();
    // The old end may have cut through a run. If that run is longer now, it is judged again at its
    // new length, otherwise the check begins with the first new run.
    const bool hasGrown = count <= runs.size() && runs[count - 1].length != lastLength;
    for (size_t i = hasGrown ? count - 1 : count; i < runs.size() && rhythm.Fits(runs[i]); ++i) {
        // Spaces let the loop go on but don't move the end, so it comes to rest on a bar. If no
        // bar fits, it stays where it was.
        if (runs[i].colour == kInk) end = {runs[i].endX, runs[i].endY};
    }
}

void ExtendProbeLineAlongBars(const OVMatrix& image, OV_LineSegmentEnhanced& scan, float moduleSize) {
    const Rhythm rhythm(moduleSize);
    OVPoint_<int> ends[2] = {scan.GetStartPoint(), scan.GetEndPoint()};
    ProbeLine forward(ProbeLine::ParameterObject(&image, ends[0], ends[1]), 0);
    ExtendEnd(forward, rhythm, ends[1]);
    // Starts from the end just moved, so that the start of the scan is now the far end and the
    // same function can extend it.
    ProbeLine backward(ProbeLine::ParameterObject(&image, ends[1], ends[0]), 0);
    ExtendEnd(backward, rhythm, ends[0]);
    scan.SetVertices(ends[0], ends[1]);
}

// The short edges go to the ends of the scan line.
void MoveShortEdges(LVX_CodeArea& area, const OV_LineSegmentEnhanced& scan) {
    OVQuadEdges edges = area.GetEdges();
    edges[1].TranslateToPoint(scan.GetEndPoint(), LSPA_MIDDLE);
    edges[3].TranslateToPoint(scan.GetStartPoint(), LSPA_MIDDLE);
    OVQuadPoints vertices = area.GetVertices();
    // Corner k lies where edge k meets the edge before it. The long edges haven't moved, so the
    // zone grows along their direction.
    for (int k = 0; k < 4; ++k) IntersectLineSegments(edges[k], edges[(k + 3) % 4], vertices[k]);
    area.SetVertices(vertices);
}

void ExtendPostalCodeArea(const OVContourImg& contours, LVX_CodeArea& area) {
    constexpr int kMostPasses = 20, kLeastGrowth = 10;
    if (!(area.moduleSize > 0)) return;
    for (int pass = 0; pass < kMostPasses && !contours.IsNeedExiting(); ++pass) {
        OV_LineSegmentEnhanced scan(area.CalcPointFromRelativeCoord(0, 0.5), area.CalcPointFromRelativeCoord(1, 0.5));
        const int length = static_cast<int>(scan.GetRealLength());
        ExtendProbeLineAlongBars(*contours.GetBinaryImage(), scan, area.moduleSize);
        const int growth = static_cast<int>(scan.GetRealLength()) - length;
        if (growth > 0) MoveShortEdges(area, scan);
        // Tested after the edges have moved, so a small last growth still counts. From a length of
        // 400 pixels, a growth of 100 leads to another pass and 99 ends the loop. One pass reaches
        // at most 200 pixels past each end, hence the repetition.
        if (growth < 0.25 * length || growth < kLeastGrowth) return;
    }
}

}  // namespace

bool AllowsFewBars(const OVContourImg& contours) { return (contours.formatMask & BF_PHARMACODE_TWO_TRACK) != 0; }

bool VerifyPostalCodeArea(const OVMatrix& binaryImage, LVX_CodeArea& area, bool allowFewBars, float* meanBarWidth) {
    constexpr int kMostBars = 80;
    constexpr float kSureScore = 0.82f, kLowBars = 20;
    ScanLine lines[2];
    for (const int i : {0, 1}) {
        lines[i] = ScanNearSide(binaryImage, area, i == 0, allowFewBars);
        if (lines[i].isEven && lines[i].barCount > kMostBars) return false;
    }
    if (!lines[0].isEven || !lines[1].isEven) return false;
    const bool isSure = lines[0].score >= kSureScore && lines[1].score >= kSureScore;
    // Zones with bars of 20 pixels or less skip the text test, and so do those where both lines
    // score at least 0.82.
    if (!isSure && area.GetEdges()[1].GetRealLength() > kLowBars && ShowsText(binaryImage, area)) return false;
    if (!meanBarWidth) return true;
    // With equal run counts the lower line is taken. Its score becomes the confidence in percent,
    // 0.75 giving 75.
    const ScanLine& fuller = lines[lines[1].runCount > lines[0].runCount ? 1 : 0];
    *meanBarWidth = fuller.meanBar;
    area.formats.SetConfidence(BFG_POSTAL, static_cast<uint8_t>(fuller.score * 100));
    return true;
}

bool VerifyAndRefinePostalCodeArea(const OVContourImg& contours, LVX_CodeArea& area) {
    const OVRef<OVMatrix>& image = contours.GetBinaryImage();
    if (!image) return false;
    const auto verify = [&](float& meanBar) {
        const bool isPostal = VerifyPostalCodeArea(*image, area, AllowsFewBars(contours), &meanBar);
        area.postalState = isPostal ? MSK_UNDECIDED : MSK_REFUSED;
        return isPostal;
    };
    float meanBar = 0;
    if (!verify(meanBar)) return false;
    // Has to be set before the extension, which does nothing without a positive module size. The
    // mean bar of the second check doesn't replace it.
    area.moduleSize = meanBar;
    ExtendPostalCodeArea(contours, area);
    return verify(meanBar);
}

}  // namespace orvane::lvx
