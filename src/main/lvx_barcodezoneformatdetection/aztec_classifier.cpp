/*
 * Finds the bullseye of an Aztec code in a zone's binary image and measures its corners, centre
 * and module size. ComputeFeatures probes lines across the zone, records matching run patterns as
 * findings and groups those that may belong to one bullseye; the groups are then probed at right
 * angles and measured until one passes. Groups refer to findings by index, so mFindings may grow
 * but must not be reordered. Places on lines and edges are parts of kWholeLine, while lengths are
 * pixels. UpdateCodeArea writes the outcome into a code area and so comes after ComputeFeatures.
 */
#include "main/lvx_barcodezoneformatdetection/aztec_classifier.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "main/lvx_barcodezoneformatdetection/finder_runs.h"
#include "main/lvx_barcodezoneformatdetection/zone_lines.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/probe_line_feature.h"

namespace orvane::lvx {
namespace {

enum BullseyeKind : int { kFullRange = 0, kCompact = 1, kNotMeasured = 2 };  // values of AztecInfo::compact

constexpr float kLeastTolerance = 3;  // pixels of a run's width

OV_BinaryImageProbeLine::ParameterObject MakeSettings(const OVMatrix* image, const OV_LineSegment& line,
                                                      bool ignoresSpecks, int firstColour) {
    OV_BinaryImageProbeLine::ParameterObject settings(image, line);
    settings.s2 = ignoresSpecks;
    settings.s6 = firstColour;
    return settings;
}

constexpr int kPaper = 0, kAnyColour = 2;

// Opposite edges of a skewed zone differ in length. The longer one sets how far to probe and
// converts distances to places; ShorterOf serves to turn modules into fractions of the zone.
int LongerOf(const OVQuadEdges& edges, int a, int b) {
    return std::max(edges[a].GetPixelLength(), edges[b].GetPixelLength());
}
int ShorterOf(const OVQuadEdges& edges, int a, int b) {
    return std::min(edges[a].GetPixelLength(), edges[b].GetPixelLength());
}

}  // namespace

void AztecCodeClassifier::ComputeFeatures() {
    constexpr uint8_t kMeasuredByLocator = 100;
    // A kind other than kNotMeasured means that the bullseye's values are there already, so the
    // image isn't probed.
    if (mBullseye.compact != kNotMeasured) {
        mConfidence = kMeasuredByLocator;
        return;
    }
    ProbeAcross();
    for (Group& group : GroupFindings()) {
        CheckOuterRings(group);
        if (!Verify(group)) continue;
        // Mean score per line: 270 from two lines across and one along gives 90. A verified group
        // has at least three members, so the divisor isn't zero.
        mConfidence = static_cast<uint8_t>(group.score / static_cast<int>(group.across.size() + group.along.size()));
        return;
    }
}

// Works outwards from the middle, every third pixel, up to a sixth of the height on either side.
// With edges of 120 pixels the offsets are 0, 3 and so on up to 18, which makes 13 lines; the
// middle line is taken once.
void AztecCodeClassifier::ProbeAcross() {
    constexpr int kStep = 3, kProbedPart = 6;
    const OVQuadEdges& edges = workArea.GetEdges();
    const OV_LineSegmentEnhanced middle(edges[3].GetMidPoint(), edges[1].GetMidPoint());
    for (int offset = 0; offset < LongerOf(edges, 1, 3) / kProbedPart; offset += kStep) {
        for (int side : {-1, 1}) {
            if (offset == 0 && side > 0) continue;
            // Clipping to the two edges makes a place on the line double as a place across the
            // zone, which is how group centres are used later.
            const OV_LineSegmentEnhanced line = TranslateAndClipLine(middle, edges[3], edges[1], side * offset);
            const float fromBelow = edges[3].CalcRelativeCoordFromPoint(line.GetStartPoint());
            ProbeLine(MakeSettings(image, line, true, kPaper), true, MathUtils::truncate((1 - fromBelow) * kWholeLine),
                      false);
        }
    }
}

// Each window of five neighbouring runs is tried as the inner part of a bullseye, and each match
// becomes a finding. Windows start at every second run, so that they all begin with the same
// colour.
void AztecCodeClassifier::ProbeLine(const OV_BinaryImageProbeLine::ParameterObject& settings, bool isAcross,
                                    int position, bool mayBeFullRange) {
    const OV_BinaryImageProbeLine& line = mLines.emplace_back(settings, 0);
    const std::vector<SegmentInfo>& runs = line.GetSegmentInfoVector();
    const int count = static_cast<int>(runs.size());
    for (int first = 0; first + 5 <= count; first += 2) {
        int widths[5], length = 0;
        for (int i = 0; i < 5; ++i) length += widths[i] = runs[first + i].length;
        const FinderRunMatch match = MatchFinderRuns(widths, kLeastTolerance);
        if (match.score < 0) continue;

        Finding finding;
        finding.isAcross = isAcross;
        finding.lineIndex = static_cast<int>(mLines.size()) - 1;
        finding.position = position;
        finding.score = match.score;
        finding.length = length;
        finding.modules = 7;
        int firstRun = first;
        const bool hasOuterRuns = first >= 2 && first + 6 < count;
        // The five runs span seven modules. Two more on either side make eleven, but count as
        // rings of a full-range code only if each is about one module wide. A length of 35 gives
        // modules of 5, and four outer runs of 5 bring 55 / 11 = 5.
        if (hasOuterRuns) {
            const int outer[4] = {first - 2, first - 1, first + 5, first + 6};
            const RunWidthBand single(length / 7.0f, 1, kLeastTolerance);
            finding.isFullRange = mayBeFullRange;
            for (int i = 0; i < 4; ++i) {
                finding.outerRuns[i] = runs[outer[i]].length;
                finding.isFullRange = finding.isFullRange && single.Holds(finding.outerRuns[i]);
            }
        }
        if (finding.isFullRange) {
            firstRun = first - 2;
            for (int run : finding.outerRuns) finding.length += run;
            finding.modules = 11;
        }
        finding.moduleSize = static_cast<float>(finding.length) / finding.modules;
        // Start of the first run plus half the length, both as parts of kWholeLine: 40 pixels on a
        // line of 200, starting at a quarter, are centred at 0.25 + 0.1 = 0.35. The 64-bit product
        // avoids overflow.
        finding.centre = GetStartOnLine(line, runs[firstRun]) +
                         static_cast<int>(int64_t{finding.length} * (kWholeLine / 2) / line.GetPixelLength());
        mFindings.push_back(finding);
    }
}

// Only the first new finding that fits the group joins it; -1 means that none did. The others stay
// in mFindings without a group.
int AztecCodeClassifier::ProbeForGroup(Group& group, const OV_BinaryImageProbeLine::ParameterObject& settings,
                                       bool isAcross, int position) {
    const size_t known = mFindings.size();
    ProbeLine(settings, isAcross, position, true);
    for (size_t i = known; i < mFindings.size(); ++i) {
        if (!CanJoin(group, mFindings[i])) continue;
        Join(group, static_cast<int>(i));
        return static_cast<int>(i);
    }
    return -1;
}

std::vector<AztecCodeClassifier::Group> AztecCodeClassifier::GroupFindings() const {
    std::vector<Group> groups;
    for (size_t i = 0; i < mFindings.size(); ++i) {
        auto group = std::find_if(groups.begin(), groups.end(),
                                  [&](const Group& group) { return CanJoin(group, mFindings[i]); });
        if (group == groups.end()) group = groups.insert(groups.end(), Group());
        Join(*group, static_cast<int>(i));
    }
    std::stable_sort(groups.begin(), groups.end(), [](const Group& a, const Group& b) {
        return a.isFullRange != b.isFullRange ? a.isFullRange : a.score > b.score;
    });
    return groups;
}

// The group needs at least one line across already, since its rows are what the finding is
// compared with.
bool AztecCodeClassifier::CanJoin(const Group& group, const Finding& finding) const {
    const std::vector<int>& members = finding.isAcross ? group.across : group.along;
    if (!members.empty() && mFindings[members.back()].lineIndex == finding.lineIndex) return false;

    const OVQuadEdges& edges = workArea.GetEdges();
    const int width = LongerOf(edges, 0, 2), height = LongerOf(edges, 1, 3);
    const int firstRow = mFindings[group.across.front()].position, lastRow = mFindings[group.across.back()].position;
    const auto isNearRows = [&](int place, float distance) {
        return std::abs(place - firstRow) <= distance && std::abs(place - lastRow) <= distance;
    };
    const float length = finding.modules * group.moduleSize;
    if (!finding.isAcross) {
        // Half to twice the expected length passes, which leaves room for modules that aren't
        // square.
        return finding.length >= 0.5f * length && finding.length <= 2 * length &&
               isNearRows(finding.centre, 2 * finding.moduleSize * kWholeLine / height);
    }
    // For seven modules of 5 pixels a length of 25 to 45 passes. The row must lie within four
    // modules of both the first and the last, so a group can't creep down the zone line by line.
    return std::abs(finding.length - length) <= 2 * group.moduleSize &&
           std::abs(finding.centre - group.centre) <= 2 * group.moduleSize * kWholeLine / width &&
           isNearRows(finding.position, 4 * group.moduleSize * kWholeLine / height);
}

void AztecCodeClassifier::Join(Group& group, int findingIndex) const {
    const Finding& finding = mFindings[findingIndex];
    // A finding along the zone adds only its score; centre and module size stay means of the lines
    // across.
    group.score += finding.score;
    if (!finding.isAcross) {
        group.along.push_back(findingIndex);
        return;
    }
    const int count = static_cast<int>(group.across.size());
    // Kept in order of position, so that front and back are the outermost rows CanJoin measures
    // from.
    const auto behind = std::find_if(group.across.begin(), group.across.end(),
                                     [&](int member) { return mFindings[member].position > finding.position; });
    group.across.insert(behind, findingIndex);
    // Running mean, which also covers the first member, where count is 0. Two lines with a mean
    // module of 4, joined by one of 7, give (4 * 2 + 7) / 3 = 5.
    group.centre = static_cast<int>((int64_t{group.centre} * count + finding.centre) / (count + 1));
    group.moduleSize = (group.moduleSize * count + finding.moduleSize) / (count + 1);
    group.isFullRange = group.isFullRange || finding.isFullRange;
}

// The outer rings of a full-range code, in the mean of all lines.
void AztecCodeClassifier::CheckOuterRings(Group& group) const {
    const int count = static_cast<int>(group.across.size());
    if (count < 2) return;
    int sums[4] = {};
    float moduleSize = 0;
    for (int member : group.across) {
        const Finding& finding = mFindings[member];
        // One line without outer runs leaves the group as it is, since the mean needs all four
        // widths from each line.
        if (finding.outerRuns[0] == 0) return;
        for (int i = 0; i < 4; ++i) sums[i] += finding.outerRuns[i];
        moduleSize += finding.moduleSize / count;
    }
    const RunWidthBand single(moduleSize, 1, kLeastTolerance);
    group.isFullRange =
        group.isFullRange || std::all_of(sums, sums + 4, [&](int sum) { return single.Holds(sum / count); });
}

// Passes a group with two lines across once a line at right angles joins it and the bullseye can
// be measured there.
bool AztecCodeClassifier::Verify(Group& group) {
    if (group.across.size() < 2) ProbeBesideOnlyLine(group);
    if (group.across.size() < 2) return false;

    const OVQuadEdges& edges = workArea.GetEdges();
    // Steps of 0.6 modules, at least one pixel: modules of 5 pixels give offsets of 3 and 6 on
    // both sides of the centre.
    const int step = std::max(1, MathUtils::round(3 * group.moduleSize / 5));
    const double centre = static_cast<double>(group.centre) / kWholeLine;
    const OV_LineSegmentEnhanced middle(workArea.CalcPointFromRelativeCoord(centre, 0),
                                        workArea.CalcPointFromRelativeCoord(centre, 1));
    const int row = mFindings[group.across.front()].position;
    bool isFullRange = group.isFullRange;
    for (int offset : {-2 * step, -step, step, 2 * step}) {
        const OV_LineSegmentEnhanced line = TranslateAndClipLine(middle, edges[0], edges[2], offset);
        const float reach = 7 * group.moduleSize * kWholeLine / line.GetPixelLength();
        auto settings = MakeSettings(image, line, group.moduleSize > 3, kPaper);
        settings.s8 = MathUtils::truncate(row - reach);
        settings.s9 = MathUtils::truncate(row + reach);
        const float position = edges[0].CalcRelativeCoordFromPoint(line.GetStartPoint()) * kWholeLine;
        const int found = ProbeForGroup(group, settings, false, MathUtils::truncate(position));
        if (found < 0) continue;
        isFullRange = isFullRange || mFindings[found].isFullRange;
        if (MeasureBullseye(group, mFindings[found], isFullRange)) return true;
    }
    return false;
}

// Tries the two nearest pixel rows on each side, because the steps of ProbeAcross can meet a small
// bullseye only once. What fits joins the group and raises its number of lines across.
void AztecCodeClassifier::ProbeBesideOnlyLine(Group& group) {
    const OVQuadEdges& edges = workArea.GetEdges();
    const double row = static_cast<double>(mFindings[group.across.front()].position) / kWholeLine;
    const OV_LineSegmentEnhanced middle(workArea.CalcPointFromRelativeCoord(0, row),
                                        workArea.CalcPointFromRelativeCoord(1, row));
    for (int offset : {-2, -1, 1, 2}) {
        const OV_LineSegmentEnhanced line = TranslateAndClipLine(middle, edges[3], edges[1], offset);
        const float reach = 5 * group.moduleSize * kWholeLine / line.GetPixelLength();
        auto settings = MakeSettings(image, line, group.moduleSize > 3, kPaper);
        settings.s8 = MathUtils::truncate(group.centre - reach);
        settings.s9 = MathUtils::truncate(group.centre + reach);
        const float fromBelow = edges[3].CalcRelativeCoordFromPoint(line.GetStartPoint());
        ProbeForGroup(group, settings, true, MathUtils::truncate((1 - fromBelow) * kWholeLine));
    }
}

// The rings are solid along their sides and regular through their centre.
bool AztecCodeClassifier::MeasureBullseye(const Group& group, const Finding& along, bool isFullRange) {
    const OVQuadEdges& edges = workArea.GetEdges();
    const double width = ShorterOf(edges, 0, 2), height = ShorterOf(edges, 1, 3);
    const double x = static_cast<double>(group.centre) / kWholeLine, y = static_cast<double>(along.centre) / kWholeLine;
    const double moduleX = group.moduleSize / width, moduleY = along.moduleSize / height;
    const auto pointAt = [&](double u, double v) { return workArea.CalcPointFromRelativeCoord(u, v); };
    const auto hasFeature = [&](const OVPoint_<int>& start, const OVPoint_<int>& end, int feature) {
        const auto settings = MakeSettings(image, {start, end}, group.moduleSize > 3, kAnyColour);
        ProbeLineFeatureInfo info;
        return GetProbeLineFeatureType(OV_BinaryImageProbeLine(settings, 0), info, false) == feature;
    };
    const auto hasRing = [&](int ring) {
        const double left = x - ring * moduleX, top = y - ring * moduleY;
        return hasFeature(pointAt(left, top), pointAt(x + ring * moduleX, top), PLFT_SOLID_EDGE) &&
               hasFeature(pointAt(left, top), pointAt(left, y + ring * moduleY), PLFT_SOLID_EDGE);
    };
    const auto hasModulesThroughCentre = [&](double reach) {
        return hasFeature(pointAt(x, y - reach * moduleY), pointAt(x, y + reach * moduleY), PLFT_REGULAR_MODULES) &&
               hasFeature(pointAt(x - reach * moduleX, y), pointAt(x + reach * moduleX, y), PLFT_REGULAR_MODULES);
    };

    constexpr int kFullRangeRing = 6, kCompactRing = 4;  // modules from the centre
    bool hasItsRing = isFullRange && hasRing(kFullRangeRing);
    if (hasItsRing) {
        // Full-range codes have a line of single modules through the centre, from edge to edge.
        isFullRange = hasFeature(pointAt(x, 0), pointAt(x, 1), PLFT_REGULAR_MODULES) &&
                      hasFeature(pointAt(0, y), pointAt(1, y), PLFT_REGULAR_MODULES);
    } else {
        isFullRange = false;
        hasItsRing = hasRing(kCompactRing);
    }
    // A compact code is held to single modules out to 4.5 from the centre; a full-range one has
    // passed the longer test already.
    if (!hasItsRing || (!isFullRange && !hasModulesThroughCentre(kCompactRing + 0.5))) return false;

    // From the centre to the outer border of the ring: 6.5 or 4.5 modules, thus 13 or 9 across.
    // Right and bottom give up one pixel, so that the corners are the last pixels inside.
    const double reach = (isFullRange ? kFullRangeRing : kCompactRing) + 0.5;
    const double left = x - reach * moduleX, right = x + reach * moduleX - 1 / width;
    const double top = y - reach * moduleY, bottom = y + reach * moduleY - 1 / height;
    const OVPoint_<int> centre = pointAt(x, y);
    mBullseye.corners = {pointAt(left, top), pointAt(right, top), pointAt(right, bottom), pointAt(left, bottom)};
    float sides = 0;
    for (int i = 0; i < 4; ++i) {
        sides += static_cast<float>(mBullseye.corners[i].DistanceTo(mBullseye.corners[(i + 1) & 3]));
    }
    mBullseye.centreX = static_cast<float>(centre.x);
    mBullseye.centreY = static_cast<float>(centre.y);
    // Adds back the pixel taken off at the right and bottom: a compact bullseye of 45 pixels has
    // corners 44 apart, and (44 + 1) / 9 = 5.
    mBullseye.moduleSize = (sides / 4 + 1) / static_cast<float>(2 * reach);
    mBullseye.score = group.score;
    mBullseye.compact = isFullRange ? kFullRange : kCompact;
    return true;
}

// Without a bullseye the Aztec format is withdrawn and the rest of the area stays. With one, QR is
// withdrawn instead, and the bullseye's module size replaces the area's.
bool AztecCodeClassifier::UpdateCodeArea(LVX_CodeArea& codeArea) {
    if (mBullseye.compact == kNotMeasured) {
        codeArea.formats.RemoveFormats(BFG_AZTEC);
        return false;
    }
    codeArea.formats.AddFormats(BFG_AZTEC);
    codeArea.formats.SetConfidence(BFG_AZTEC, mConfidence);
    codeArea.formats.RemoveFormats(BFG_QR);
    codeArea.aztec = mBullseye;
    codeArea.moduleSize = mBullseye.moduleSize;
    return true;
}

}  // namespace orvane::lvx
