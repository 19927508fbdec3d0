/*
 * Looks for the alternating modules that join the finder patterns of a QR code and enters them in
 * the structure. Lines between neighbouring finders come first, as both of their ends are known;
 * only if these leave too little evidence are lines sent out from single finders. One line
 * classifier judges both kinds.
 */
#include "main/lvx_barcodezoneformatdetection/classifiers/qr_timing_probe.h"

#include <algorithm>

#include "platform/base/mathutils.h"
#include "platform/imaging/probe_line.h"
#include "platform/imaging/probe_line_feature.h"

namespace orvane::lvx {
namespace {

// Half a module from a finder pattern's corner towards the next one on its outer square.
OVPoint_<int> HalfModuleFrom(const OVPoint_<int>& corner, const OVPoint_<int>& next) {
    // A side is 7 modules, so a fourteenth of it is half a module: from 70 towards 0 the result is
    // 65. The line thus runs through the middle of the pattern's border modules.
    return {MathUtils::round((13.0f * corner.x + next.x) / 14), MathUtils::round((13.0f * corner.y + next.y) / 14)};
}

// A timing pattern on the line, or up to two fifths of a module beside it.
bool FindTimingPattern(const OVMatrix* image, const OVPoint_<int>& start, const OVPoint_<int>& end, float moduleSize,
                       PatternLineRecord& record) {
    constexpr float kModulesForSpecks = 6;
    const int step = std::max(1, MathUtils::round(0.2f * moduleSize));
    // Modules of 10 pixels are tried at 0, 2, -2, 4 and -4 pixels. Solid, blank or single-run
    // lines end the search at once, other irregular ones go on to the next offset.
    for (int offset : {0, step, -step, 2 * step, -2 * step}) {
        OV_LineSegmentEnhanced line(start, end);
        line.TranslateBasedOnDirection(LSTD_RIGHT, offset);
        OV_BinaryImageProbeLine::ParameterObject settings(image, line);
        settings.specks = moduleSize >= kModulesForSpecks;
        ProbeLineFeatureInfo info;
        switch (GetProbeLineFeatureType(OV_BinaryImageProbeLine(settings, 0), info, false)) {
            case PLFT_REGULAR_MODULES:
                // The ends are stored without the offset, so both views of a line share exactly
                // the same points.
                record.start = start;
                record.end = end;
                record.length = info.moduleSize;
                record.count = info.value;
                return true;
            case PLFT_SOLID_EDGE:
            case PLFT_BLANK:
            case PLFT_ONE_LONG_RUN:
                return false;
            default:
                break;
        }
    }
    return false;
}

void ProbeBetweenFinders(const OVMatrix* image, QRStructure& structure, int corner) {
    const QRFinderEntry &first = structure.Finder(corner), &second = structure.Finder(corner + 1);
    if (!first.IsPresent() || !second.IsPresent()) return;
    QRTimingEntry &there = structure.TimingAfter(corner), &back = structure.TimingBefore(corner + 1);
    const int i = first.GetInnerCorner(), k = second.GetInnerCorner();
    const OVQuadPoints &p = first.record.corners, &q = second.record.corners;
    // A start already on record takes precedence over the one derived from the finder's inner
    // corner.
    const OVPoint_<int> start = there.isPresent ? there.record.start : HalfModuleFrom(p[i & 3], p[(i + 3) & 3]);
    const OVPoint_<int> end = back.isPresent ? back.record.start : HalfModuleFrom(q[k & 3], q[(k + 1) & 3]);
    const float moduleSize = (first.record.moduleSize + second.record.moduleSize) / 2;
    PatternLineRecord record;
    if (!FindTimingPattern(image, start, end, moduleSize, record)) return;
    there = {true, true, record};
    std::swap(record.start, record.end);
    back = {true, true, record};
}

void ProbeBesideFinder(const OVMatrix* image, QRStructure& structure, int corner) {
    const FinderPatternRecord& finder = structure.Finder(corner).record;
    const OVQuadPoints& p = finder.corners;
    const auto probe = [&](const OVPoint_<int>& next, const OVPoint_<int>& opposite, QRTimingEntry& entry) {
        const OVPoint_<int> start = HalfModuleFrom(p[2], next);
        // Goes on for two pattern sides, about 14 modules. With p[3] at (0, 70), p[2] at (70, 70)
        // and p[1] at (70, 0), the first probe runs from (70, 65) to (210, 65).
        const OVPoint_<int> end(start.x + 2 * (p[2].x - opposite.x), start.y + 2 * (p[2].y - opposite.y));
        PatternLineRecord record;
        if (FindTimingPattern(image, start, end, finder.moduleSize, record)) entry = {true, false, record};
    };
    probe(p[1], p[3], structure.TimingAfter(corner));
    probe(p[3], p[1], structure.TimingBefore(corner));
}

}  // namespace

void ProbeTimingPatterns(const OVMatrix* image, QRStructure& structure) {
    for (int corner = 0; corner < 4; ++corner) ProbeBetweenFinders(image, structure, corner);
    // Three finders or two edges with timing patterns are evidence enough to spare the less
    // certain probes.
    if (structure.CountFinders() >= 3 || structure.CountTimingEdges() >= 2) return;
    for (int corner = 0; corner < 4; ++corner) {
        // Only the search orders a pattern's corners by the zone's.
        if (structure.Finder(corner).source == QREvidenceSource::kSearch) ProbeBesideFinder(image, structure, corner);
    }
}

}  // namespace orvane::lvx
