/*
 * Judges a square that may be a finder pattern by what lies beyond its four sides and writes the
 * findings into its QRPatternInfo. A SideAnalysis turns the vertices into the working frame,
 * measures ink along probes that leave the sides, and fills two Family records, one for QR Code
 * and one for Micro QR. Within a family the steps build on one another: quiet sides, ranking by
 * ink, then timing patterns at the corners still possible. DecideKind picks a family, TakeResult
 * turns its values into scores, and the probes go back to the source frame last.
 */
#include "localization/locators/patterns/qr_pattern_analysis.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <vector>

#include "platform/imaging/ov_image_process.h"
#include "platform/imaging/ov_transform.h"
#include "platform/imaging/probe_line.h"
#include "platform/imaging/probe_line_feature.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

// Far above a true ratio, which ends at 1, so that quiet sides sort last: RankSides makes 99.5 of
// it and TakeResult the score -99.
constexpr float kQuietRatio = 100.0f;                // in place of an ink ratio
constexpr int kFullLine = 0, kBehindLeadingInk = 1;  // what LineWRatio measures

struct Measurement {
    int leadingInk = -1;  // pixels, -1 = nothing measured
    float inkRatio = 0;

    bool Failed() const { return leadingInk == -1; }
};

Measurement MeasureInk(const OVMatrix& binary, const OV_LineSegment& line, int mode) {
    Measurement measured;
    measured.leadingInk = OV_ImageProcess::LineWRatio(binary, line, measured.inkRatio, mode);
    return measured;
}

struct SideMeasure {
    bool isQuiet = false;
    // savedRatio keeps the ratio from before ScanBesideSide, so that RestoreSides can undo a side
    // made quiet there.
    float ratio = kQuietRatio, savedRatio = kQuietRatio;
    int leadingInk = 0;
    float modulesSeen = 0;  // sum over the lines beside the side

    void MakeQuiet() {
        isQuiet = true;
        ratio = kQuietRatio;
    }
};

// Sorts first what looks most like a side towards the code. A timing pattern found makes the value minus its score.
struct SideValue {
    int side;
    float value;
};
// Thresholds in the gaps between the groups of values: -10 parts timing scores, which are -70 and
// lower, from -1, and 5 parts sides with ink, 0 to 0.5, from the quiet ones at 99.5.
constexpr float kBesideTimingPattern = -1, kLeastTimingValue = -10, kMostOfModules = 5;

// One kind of code that the pattern may belong to, with all that speaks for it.
struct Family {
    bool isWanted = false, isMicro = false;
    SideMeasure sides[4];
    SideValue order[4] = {{0, kQuietRatio}, {1, kQuietRatio}, {2, kQuietRatio}, {3, kQuietRatio}};
    int codeCorner = -1;
    // Entry 0 belongs to the side that ends at the code corner, entry 1 to the side that begins
    // there.
    PatternLineRecord timing[2];

    int CountQuietSides() const {
        return static_cast<int>(std::count_if(sides, sides + 4, [](const SideMeasure& side) { return side.isQuiet; }));
    }
    int LargerScore() const { return std::max(timing[0].count, timing[1].count); }
    int SmallerScore() const { return std::min(timing[0].count, timing[1].count); }
    void SortSides() {
        std::stable_sort(order, order + 4, [](const SideValue& a, const SideValue& b) { return a.value < b.value; });
    }
};

// The vertex where two neighbouring sides meet.
int CornerBetween(int sideA, int sideB) { return std::abs(sideA - sideB) == 3 ? 0 : std::max(sideA, sideB); }

class SideAnalysis {
public:
    SideAnalysis(const OVContourImg& source, QRPatternInfo& pattern)
        : mSource(source), mBinary(*source.GetBinaryImage()), mPattern(pattern), mVertices(pattern.vertices) {
        mQr.isWanted = (source.formatMask & BF_QR_CODE) != 0;
        mMicroQr.isWanted = (source.formatMask & BF_MICRO_QR) != 0;
        mMicroQr.isMicro = true;
    }

    // The order matters: sides come before probes, probes before ink, and the ends of the modules
    // before DecideKind, which asks for the Micro QR version. Measuring needs the working frame,
    // so turning back comes last.
    void Run() {
        MeasureSquare();
        for (int side = 0; side < 4; ++side) {
            LayProbes(side);
            FindQuietSide(mQr, side);
            FindQuietSide(mMicroQr, side);
        }
        for (int side = 0; mMicroQr.isWanted && side < 4; ++side) mPattern.endOfModules[side] = FindEndOfModules(side);
        for (Family* family : {&mQr, &mMicroQr}) {
            if (!family->isWanted) continue;
            AddNearlyQuietSides(*family);
            for (int side = 0; side < 4; ++side) ScanBesideSide(*family, side);
            RestoreSides(*family);
            RankSides(*family);
            FindTimingPatterns(*family);
        }
        TakeResult(DecideKind());
        TurnProbesBack();
    }

private:
    void MeasureSquare() {
        if (mSource.forwardRotation) {
            for (int i = 0; i < 4; ++i) {
                OVTransform::CalRotatePts(*mSource.forwardRotation, mPattern.vertices[i], mVertices[i]);
            }
        }
        float perimeter = 0;
        for (int i = 0; i < 4; ++i) {
            mPattern.sides[i].SetVertices(mVertices[i], mVertices[(i + 1) % 4]);
            perimeter += mPattern.sides[i].GetRealLength();
        }
        mPattern.area = OV_Quad(mVertices).GetArea();
        if (mPattern.aspectClass == -1) {
            const auto length = [this](int side) { return mPattern.sides[side].GetRealLength(); };
            mPattern.aspectClass = CalcAspectClass((length(2) + length(0)) / (length(3) + length(1)));
        }
        constexpr float kModulesAround = 28;
        // A finder pattern is 7 modules wide, so 4 * 7 = 28 lie around it: a perimeter of 140
        // pixels gives 5 per module. Sizes below 1, such as the default -1, count as unknown.
        if (mPattern.moduleSize < 1.0f) mPattern.moduleSize = perimeter / kModulesAround;
    }

    // Outwards over the 14 modules that the smallest QR Code has beside the pattern; a Micro QR code has 4 or more.
    void LayProbes(int side) {
        constexpr double kPatternWidthsBeyond = 2.0, kMicroProbeCut = -0.68;
        const OVPoint_<int> middle = mPattern.sides[side].GetMidPoint();
        OV_LineSegmentEnhanced across(mPattern.sides[(side + 2) % 4].GetMidPoint(), middle);
        // The line from the opposite side is 7 modules long, so twice its length beyond this side
        // makes the 14.
        across.StretchLength(LSPA_SECOND, kPatternWidthsBeyond, LSLTM_FRACTION);
        mPattern.probes[side].SetVertices(middle, across.GetEndPoint());
        mShortProbes[side] = mPattern.probes[side];
        // Takes 0.68 of the 14 modules off the outer end, which leaves 14 * 0.32 = 4.5, just over
        // the 4 of the smallest Micro QR code.
        mShortProbes[side].StretchLength(LSPA_SECOND, kMicroProbeCut, LSLTM_FRACTION);
    }
    const OV_LineSegmentEnhanced& ProbeOf(const Family& family, int side) const {
        return family.isMicro ? mShortProbes[side] : mPattern.probes[side];
    }

    void FindQuietSide(Family& family, int side) const {
        // One dark module on the 14 of a long probe makes about 0.07, so a side counts as quiet
        // when that probe meets less than a module of ink.
        constexpr float kLeastInk = 0.06f;
        const Measurement measured =
            family.isMicro ? MeasureAcrossMicroQr(side) : MeasureInk(mBinary, mPattern.probes[side], kBehindLeadingInk);
        if (measured.Failed() || measured.inkRatio < kLeastInk) {
            family.sides[side].MakeQuiet();
        } else {
            family.sides[side].ratio = measured.inkRatio;
            family.sides[side].leadingInk = measured.leadingInk;
        }
    }

    // Four modules may all be light on one line: the best of three counts.
    Measurement MeasureAcrossMicroQr(int side) const {
        OV_LineSegmentEnhanced probe = mShortProbes[side];
        Measurement best = MeasureInk(mBinary, probe, kBehindLeadingInk);
        if (best.Failed()) return best;
        const OV_LineSegmentEnhanced& opposite = mPattern.sides[(side + 2) % 4];
        const int along = opposite.GetAngle(360);
        const auto lengths = [&](double factor) { return std::trunc(factor * opposite.GetRealLength() + 0.5); };
        // The moves add up: with a side of 40 pixels the probe goes 10 one way, then 20 back to
        // -10. So the three lines lie in the middle and a quarter of the pattern's width to both
        // sides of it.
        for (const auto& [angle, distance] : {std::pair(along, lengths(0.25)), std::pair(along + 180, lengths(0.5))}) {
            probe.TranslateBasedOnAngle(angle, distance);
            const Measurement next = MeasureInk(mBinary, probe, kBehindLeadingInk);
            // One failed line decides for failure, which FindQuietSide reads as a quiet side, even
            // if an earlier line met ink.
            if (next.Failed()) return next;
            if (next.inkRatio > best.inkRatio) best = next;
        }
        return best;
    }

    // A code has two quiet sides at every finder pattern. Specks may hide them from the first test.
    static void AddNearlyQuietSides(Family& family) {
        constexpr float kLittleInk = 0.1f;
        SideMeasure* byRatio[4] = {&family.sides[0], &family.sides[1], &family.sides[2], &family.sides[3]};
        std::stable_sort(byRatio, byRatio + 4,
                         [](const SideMeasure* a, const SideMeasure* b) { return a->ratio < b->ratio; });
        int quietSides = family.CountQuietSides();
        for (SideMeasure* side : byRatio) {
            // The list rises, so the first side with too much ink ends the search; a quiet side
            // has ratio 100 and ends it too. Ratios 0.07, 0.09, 0.4 and 0.5 make the first two
            // quiet.
            if (quietSides >= 2 || side->ratio >= kLittleInk) break;
            side->MakeQuiet();
            ++quietSides;
        }
        // Saved after the step above: sides that are quiet by now save 100, which puts them out of
        // RestoreSides' reach.
        for (SideMeasure& side : family.sides) side.savedRatio = side.ratio;
    }

    // Lines along the side, further and further out, meet light and dark modules where the code is.
    void ScanBesideSide(Family& family, int side) const {
        constexpr float kLeastInk = 0.1f, kMostInk = 0.96f;
        SideMeasure& measure = family.sides[side];
        if (measure.isQuiet) return;
        const int oneModule = static_cast<int>(mPattern.moduleSize + 0.5f);
        const int moreModules = static_cast<int>(1.5f * mPattern.moduleSize + 0.5f);
        const int steps[] = {moreModules, oneModule, moreModules, oneModule};
        const int stepCount = family.isMicro ? 3 : 4;

        OV_LineSegmentEnhanced line = mPattern.sides[side];
        const int outwards = mPattern.probes[side].GetAngle(360);
        int uniformLines = 0;
        for (int i = 0; i < stepCount; ++i) {
            line.TranslateBasedOnAngle(outwards, measure.leadingInk + steps[i]);
            const float ink = MeasureInk(mBinary, line, kFullLine).inkRatio;
            measure.modulesSeen += std::min(ink, 1 - ink);
            if (ink >= kLeastInk && ink <= kMostInk) continue;
            // One line of a single colour is forgiven, the second settles it. modulesSeen keeps
            // the sum up to here, for RestoreSides.
            if (++uniformLines == 2) return measure.MakeQuiet();
        }
    }

    // No pattern has more than two quiet sides.
    static void RestoreSides(Family& family) {
        // Below the 100 of sides that were quiet before the scan, so these are not brought back.
        constexpr float kLargestRatio = 99.0f;
        while (family.CountQuietSides() > 2) {
            const auto bestBy = [&](float SideMeasure::*value, float above, float limit) {
                SideMeasure* best = nullptr;
                for (SideMeasure& side : family.sides) {
                    if (!side.isQuiet || side.*value <= above || side.*value > limit) continue;
                    best = &side;
                    above = side.*value;
                }
                return best;
            };
            // The most mixed neighbourhood comes back first; the ink on the probe decides when the
            // scan saw none.
            SideMeasure* side = bestBy(&SideMeasure::modulesSeen, 0.0f, kLargestRatio);
            if (!side) side = bestBy(&SideMeasure::savedRatio, -1.0f, kLargestRatio);
            if (!side) return;
            side->isQuiet = false;
            side->ratio = side->savedRatio;
        }
    }

    // Half of a code's modules are dark.
    static void RankSides(Family& family) {
        for (int i = 0; i < 4; ++i) family.order[i] = {i, std::abs(family.sides[i].ratio - 0.5f)};
        family.SortSides();
        // A code lies at two neighbouring sides. If the best two are opposite, the third is next
        // to the first and takes the second place.
        if (std::abs(family.order[0].side - family.order[1].side) == 2) std::swap(family.order[1], family.order[2]);
    }

    void FindTimingPatterns(Family& family) const {
        constexpr int kSurely = 80;
        // Collected before the probing, because ProbeCorner rewrites the values that the choice
        // rests on.
        std::vector<int> corners;
        for (int a = 0; a < 4; ++a) {
            for (int b = a + 1; b < 4; ++b) {
                const SideValue &first = family.order[a], &second = family.order[b];
                const bool areNeighbours = std::abs(first.side - second.side) != 2;
                if (first.value <= kMostOfModules && second.value <= kMostOfModules && areNeighbours) {
                    // Side i begins at vertex i, so sides 1 and 2 meet at 2, the larger number,
                    // while 3 and 0 meet at 0. Opposite sides share no vertex.
                    corners.push_back(CornerBetween(first.side, second.side));
                }
            }
        }
        for (int corner : corners) {
            ProbeCorner(family, corner);
            if ((family.isMicro ? family.SmallerScore() : family.LargerScore()) > kSurely) return;
        }
    }

    void ProbeCorner(Family& family, int corner) const {
        // The side before the corner ends there and the other begins there. At corner 0 these are
        // sides 3 and 0, with vertices 3 and 1 at their far ends.
        const int sides[2] = {(corner + 3) % 4, corner};
        PatternLineRecord found[2] = {ProbeTimingPattern(family, corner, sides[0], (corner + 3) % 4),
                                      ProbeTimingPattern(family, corner, sides[1], (corner + 1) % 4)};
        if (family.isMicro && (found[0].count == -1 || found[1].count == -1)) return;
        if (std::max(found[0].count, found[1].count) <= family.LargerScore()) return;

        family.codeCorner = corner;
        for (int j = 0; j < 2; ++j) {
            family.timing[j] = found[j];
            if (found[j].count == -1) continue;
            for (SideValue& entry : family.order) {
                // A side that has a timing score keeps it. Scores 85 and 90 at corner 2: the first
                // pass sets side 1 to -85 and side 2 to -1, the second sets side 2 to -90 and
                // leaves side 1.
                if (entry.value < kLeastTimingValue) continue;
                if (entry.side == sides[j]) entry.value = static_cast<float>(-found[j].count);
                if (entry.side == sides[1 - j]) entry.value = kBesideTimingPattern;
            }
        }
    }

    // The timing pattern of a QR Code runs on from the module row next to the code corner, that of a Micro QR code from
    // the outermost one.
    PatternLineRecord ProbeTimingPattern(const Family& family, int corner, int side, int neighbour) const {
        constexpr float kHalfModulesAlongSide = 14.0f;
        constexpr int kLeastScore = 70;
        constexpr float kMostSizeRatio = 1.35f;  // of its modules to the finder pattern's
        const OVPoint_<int>&inner = mVertices[corner], &outer = mVertices[neighbour];
        // A side is 7 modules long, so a fourteenth is half a module, and the start falls on the
        // middle of a module row. From inner (0, 0) to outer (70, 0) a QR Code's line starts at
        // (5, 0), a Micro QR code's at (65, 0).
        const OVPoint_<int> halfModule(static_cast<int>((outer.x - inner.x) / kHalfModulesAlongSide + 0.5f),
                                       static_cast<int>((outer.y - inner.y) / kHalfModulesAlongSide + 0.5f));
        const OVPoint_<int> start = family.isMicro ? OVPoint_<int>(outer.x - halfModule.x, outer.y - halfModule.y)
                                                   : OVPoint_<int>(inner.x + halfModule.x, inner.y + halfModule.y);
        const OV_LineSegmentEnhanced& probe = ProbeOf(family, side);
        const OVPoint_<int> end(start.x + probe.GetEndPoint().x - probe.GetStartPoint().x,
                                start.y + probe.GetEndPoint().y - probe.GetStartPoint().y);

        OV_BinaryImageProbeLine::ParameterObject settings(&mBinary, start, end);
        settings.specks = mPattern.moduleSize > 10.0f ? 1 : 0;
        settings.mostRuns = 16;
        settings.firstColour = 0;
        settings.completesFirstRun = true;
        ProbeLineFeatureInfo feature;
        const int type = GetProbeLineFeatureType(OV_BinaryImageProbeLine(settings, 0), feature, true);
        int score = type == PLFT_REGULAR_MODULES ? feature.value : 0;
        if (family.isMicro && type == PLFT_SHORT_TIMING_PATTERN) score = 2 * feature.value;
        const float sizeRatio = feature.moduleSize / mPattern.moduleSize;
        // With a finder module of 10 pixels, timing modules from 7.4 to 13.5 pixels pass.
        if (score < kLeastScore || sizeRatio < 1 / kMostSizeRatio || sizeRatio > kMostSizeRatio) return {};
        // The record's length carries the module size and its count the score; DecideKind reads
        // them so.
        return {start, end, feature.moduleSize, score};
    }

    // Where the first light row behind the modules beside a side begins. A separator lies next to the pattern, and no
    // Micro QR code has more than ten modules there.
    float FindEndOfModules(int side) const {
        constexpr float kFirst = 3, kLast = 13.5f, kStep = 0.5f, kSpecks = 0.1f;
        constexpr int kLightRows = 3;  // half modules, more than one row of a code
        const int outwards = mPattern.probes[side].GetAngle(360);
        int lightRows = 0;
        for (float distance = kFirst; distance <= kLast; distance += kStep) {
            OV_LineSegmentEnhanced line = mPattern.sides[side];
            line.TranslateBasedOnAngle(outwards, distance * mPattern.moduleSize);
            const Measurement measured = MeasureInk(mBinary, line, kFullLine);
            const bool isLight = measured.Failed() || measured.inkRatio <= kSpecks;
            lightRows = isLight ? lightRows + 1 : 0;
            // Half a step before the first light row: dark at 3.5 and light at 4, 4.5 and 5 give 5
            // - 1.5 + 0.25 = 3.75. A side that is light from the start gives 2.75.
            if (lightRows == kLightRows) return distance - kStep * kLightRows + kStep / 2;
        }
        return -1;
    }

    // The Micro QR score has to be tested before FindMicroQrVersion is called: with 70 or more a
    // corner has been accepted, while codeCorner -1 would index outside endOfModules. With one
    // wanted format, that format wins whatever the scores say.
    Family& DecideKind() {
        constexpr int kLeastMicroScore = 70, kSureQrScore = 81;
        // Random modules of a QR Code may look like the short timing patterns. But a Micro QR code ends soon behind
        // them.
        bool isMicro = mMicroQr.SmallerScore() >= kLeastMicroScore && mQr.LargerScore() < kSureQrScore &&
                       mPattern.FindMicroQrVersion(mMicroQr.codeCorner) != 0;
        if (!mQr.isWanted) {
            isMicro = true;
            mPattern.kind = QRPatternKind::kMicroQr;
        }
        if (!mMicroQr.isWanted) {
            isMicro = false;
            mPattern.kind = QRPatternKind::kQr;
        }
        Family& chosen = isMicro ? mMicroQr : mQr;
        if (mQr.codeCorner == -1 && mMicroQr.codeCorner == -1) return chosen;

        std::copy_n(chosen.timing, 2, mPattern.timingProbes);
        const PatternLineRecord& measured = chosen.timing[chosen.timing[0].count >= 1 ? 0 : 1];
        if (measured.count >= 1) mPattern.moduleSize = measured.length;
        if (isMicro) {
            mPattern.kind = QRPatternKind::kMicroQr;
        } else if (chosen.SmallerScore() >= 1 || chosen.LargerScore() >= kSureQrScore) {
            // Takes two timing patterns, or one of at least 81. A single one of 75 leaves the kind
            // as it was when both formats are wanted.
            mPattern.kind = QRPatternKind::kQr;
        }
        mPattern.codeCorner = chosen.codeCorner;
        return chosen;
    }

    void TakeResult(Family& chosen) {
        chosen.SortSides();
        for (int i = 0; i < 4; ++i) {
            const auto& [side, value] = chosen.order[i];
            mPattern.sideOrder[i] = side;
            int& score = mPattern.sideScores[side];
            if (value > kMostOfModules) {
                score = static_cast<int>(-value);
            } else if (value < kLeastTimingValue) {
                score = 100;
            } else {
                score = value == kBesideTimingPattern ? 60 : 20;
            }
        }
    }

    // The edges in mPattern.sides aren't turned and stay in the working frame.
    void TurnProbesBack() {
        if (!mSource.backRotation) return;
        const auto turn = [this](const OVPoint_<int>& point) {
            OVPoint_<int> turned;
            OVTransform::CalRotatePts(*mSource.backRotation, point, turned);
            return turned;
        };
        for (OV_LineSegmentEnhanced& probe : mPattern.probes) {
            probe.SetVertices(turn(probe.GetStartPoint()), turn(probe.GetEndPoint()));
        }
        for (PatternLineRecord& timing : mPattern.timingProbes) {
            timing.start = turn(timing.start);
            timing.end = turn(timing.end);
        }
    }

    const OVContourImg& mSource;
    const OVMatrix& mBinary;
    QRPatternInfo& mPattern;
    OVQuadPoints mVertices;  // in the working frame
    OVQuadEdges mShortProbes;
    Family mQr, mMicroQr;
};

}  // namespace

// Ends of 8.75 and 9.25 modules have the mean 9. Versions 3 and 4 end at 8 and 10, both 1 away,
// and the strict comparison keeps 3; 1 is within 0.2 * 9 = 1.8. The corner must be 0 to 3.
int QRPatternInfo::FindMicroQrVersion(int corner) const {
    constexpr float kMostDifference = 0.25f, kMostDeviation = 0.2f;  // perspective stretches the farther modules
    const float a = endOfModules[(corner + 3) % 4], b = endOfModules[corner], beyond = (a + b) / 2;
    if (a < 0 || b < 0 || std::abs(a - b) > kMostDifference * beyond) return 0;
    const auto deviation = [beyond](int version) { return std::abs(beyond - MicroQrModulesBeyondPattern(version)); };
    int nearest = 1;
    for (int version : {2, 3, 4}) {
        if (deviation(version) < deviation(nearest)) nearest = version;
    }
    return deviation(nearest) <= kMostDeviation * beyond ? nearest : 0;
}

int QRPatternInfo::FindMicroQrCorner() const {
    // Of the ends that FindEndOfModules returns, 2.75 is the one between 0 and 3, so the two sides
    // away from the corner must be light from the first line on.
    constexpr float kQuiet = 3;  // modules
    for (int corner = 0; corner < 4; ++corner) {
        const float a = endOfModules[(corner + 1) % 4], b = endOfModules[(corner + 2) % 4];
        if (FindMicroQrVersion(corner) != 0 && a > 0 && a < kQuiet && b > 0 && b < kQuiet) return corner;
    }
    return -1;
}

int CalcAspectClass(float ratio) {
    constexpr float kSquare = 1.19f, kOblong = 1.61f;
    if (ratio < 1) ratio = 1 / ratio;
    if (ratio < kSquare) return 0;
    return ratio < kOblong ? 1 : 2;
}

void LVXQRLocatorBase::AnalyzeQRPatternSides(QRPatternInfo& pattern) const {
    SideAnalysis(*contourImage, pattern).Run();
}

}  // namespace orvane::lvx
