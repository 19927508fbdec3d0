/*
 * Confirms a bull's-eye from a vertical segment or from a train of runs in a row, and makes a zone
 * of it. Either way a window of seven runs is centred on a possible middle, a second probe crosses
 * it at a right angle, and BuildZone refines the two diameters before building the zone from their
 * cross. The search ends at the first middle that yields a zone.
 */
#include "localization/locators/scans/aztec_direct_scan_locator.h"

#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

using Runs = OV_BinaryImageProbeLine::SegmentVec;
constexpr int kRingsBesideCentre = 3;

// The default is empty: with last at -1 the caller's loop over centres does not run.
struct Stretch {
    int first = 0, last = -1;
};

// The first long stretch of runs that are about a module wide, from paper to paper.
Stretch FindModuleWideRuns(const Runs& runs, float moduleSize) {
    const int count = static_cast<int>(runs.size());
    Stretch stretch;
    // Run 0 and the last run are left out, as the ends of the probe may cut them short. The search
    // begins at the first paper run after run 0.
    int first = runs[0].colour == kInk ? 1 : 2;
    for (int i = first; i <= count - 2; ++i) {
        const float width = static_cast<float>(runs[i].length);
        if (width >= 0.5f * moduleSize && width <= 1.5f * moduleSize) {
            stretch = {first, i};
            continue;
        }
        // A misfit ends the search once half of the runs have matched, such as 10 of 20; a shorter
        // stretch is dropped and a new one starts behind the misfit.
        if (i - first >= count / 2) break;
        first = i + 1;
        stretch = {};
    }
    if (stretch.last < 0) return stretch;
    if (runs[stretch.first].colour == kInk) ++stretch.first;
    if (runs[stretch.last].colour == kInk) --stretch.last;
    return stretch;
}

}  // namespace

bool LVXAztecDirectScanLocator::BuildZone(OV_LineSegmentEnhanced horizontal, OV_LineSegmentEnhanced vertical) {
    RefineDiameters(horizontal, vertical);
    return BuildZoneFromCross(horizontal, vertical);
}

bool LVXAztecDirectScanLocator::CheckBullsEye(const OV_LineSegmentEnhanced& vertical, float moduleSize) {
    constexpr size_t kLeastRuns = 9;
    const OV_BinaryImageProbeLine line = Probe(vertical);
    const Runs& runs = line.GetSegmentInfoVector();
    if (runs.size() < kLeastRuns) return false;
    const Stretch stretch = FindModuleWideRuns(runs, moduleSize);
    const auto startOf = [&](int run) { return line.GetPixels()[runs[run].startOffset]; };
    // The stretch begins with paper, so three runs on is ink, and steps of two stay on ink.
    for (int centre = stretch.first + kRingsBesideCentre; centre <= stretch.last - kRingsBesideCentre; centre += 2) {
        const OVPoint_<int> middle = OV_LineSegmentEnhanced(startOf(centre), startOf(centre + 1)).GetMidPoint();
        const int halfLength = static_cast<int>(4 * moduleSize);
        OV_LineSegmentEnhanced across(middle, 0, halfLength), horizontal;
        // Adds the other half, so the probe is centred on the middle and spans 8 modules, one more
        // than the rings.
        across.StretchLength(LSPA_FIRST, halfLength, LSLTM_PIXELS);
        if (!CheckBullsEyeOnProbe(across, horizontal, false)) continue;
        // This run exists because the stretch never includes the last run. The pixel before its
        // start is the last one of the outer ring.
        const int behind = runs[centre + kRingsBesideCentre + 1].startOffset;
        if (BuildZone(horizontal, {startOf(centre - kRingsBesideCentre), line.GetPixels()[behind - 1]})) return true;
    }
    return false;
}

bool LVXAztecDirectScanLocator::CheckModuleTrain(const ModuleTrain& train) {
    const int halfLength = static_cast<int>(4 * train.moduleSize + 0.5f);
    std::vector<int> starts{train.firstX};
    // Holds one entry more than the runs, so the end of the last window can be read too. A train
    // from 100 with runs 5, 6, 5 gives 100, 105, 111, 116.
    for (int run : train.runs) starts.push_back(starts.back() + run);
    std::vector<PatternCandidate> candidates;
    for (size_t first = 0; first + ModuleTrain::kLeastRuns <= train.runs.size(); first += 2) {
        const size_t centre = first + kRingsBesideCentre;
        const int x = starts[centre] + train.runs[centre] / 2;
        OV_LineSegmentEnhanced vertical({x, train.row - halfLength}, {x, train.row + halfLength});
        vertical.StretchLength(LSPA_MIDDLE, 0.1, LSLTM_FRACTION);
        FindBullsEyeCandidates(vertical, candidates, false);
        const OV_LineSegmentEnhanced horizontal({starts[first], train.row},
                                                {starts[first + ModuleTrain::kLeastRuns] - 1, train.row});
        for (const PatternCandidate& candidate : candidates) {
            if (BuildZone(horizontal, candidate.extent)) return true;
        }
    }
    return false;
}

}  // namespace orvane::lvx
