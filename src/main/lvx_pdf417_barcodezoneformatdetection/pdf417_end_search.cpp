/*
 * Looks for a start or stop pattern at one end of a zone. SearchEnd lays a few lines across the
 * end, has the matchers collect candidates on each, and groups candidates that show the widest bar
 * at the same place. Groups are tried best first, and the first one to pass the checks becomes the
 * hit. Candidates refer to lines, and groups to candidates, by index, so those lists may only grow
 * during a search. The probing settings belong to the caller and carry what one search learns
 * about small modules to the next.
 */
#include "main/lvx_pdf417_barcodezoneformatdetection/pdf417_end_search.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "main/lvx_barcodezoneformatdetection/classifiers/bar_probes.h"
#include "main/lvx_barcodezoneformatdetection/classifiers/format_classifier.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

// The matchers don't look past 15 runs either, and 8 is the number of elements in a whole start
// pattern.
constexpr int kRunsOfEnd = 15, kRunsOfPattern = 8;

OV_BinaryImageProbeLine ProbeEnd(const OVMatrix* image, const OV_LineSegment& line, bool fineProbing) {
    return ProbeBars(image, line, fineProbing ? Specks::kKept : Specks::kFolded, kRunsOfEnd);
}

// A line that ends within the pattern goes on for its own length, within the image.
OV_LineSegmentEnhanced DoubleLength(const OVMatrix& image, const OV_LineSegmentEnhanced& line) {
    const OVPoint_<int>&start = line.GetStartPoint(), &end = line.GetEndPoint();
    // The differences are taken as double, so that far apart coordinates can't overflow an int.
    const bool isSteep =
        std::abs(static_cast<double>(end.x) - start.x) < std::abs(static_cast<double>(end.y) - start.y);
    // A line from 10 to 60 goes on to 110, or to 99 in an image 100 pixels wide. It is worked out
    // on the longer axis, where rounding turns the line least.
    const auto doubled = [&](int axis, int size) {
        return static_cast<int>(std::clamp<double>(2.0 * end[axis] - start[axis], 0, size - 1));
    };
    bool exists;
    if (isSteep) {
        const int y = doubled(1, image.GetRows());
        const float x = line.CalcX(y, &exists);
        // Where the line has no point at that coordinate, the caller keeps the line it had.
        return exists ? OV_LineSegmentEnhanced(start, {MathUtils::round(x), y}) : line;
    }
    const int x = doubled(0, image.GetCols());
    const float y = line.CalcY(x, &exists);
    return exists ? OV_LineSegmentEnhanced(start, {x, MathUtils::round(y)}) : line;
}

}  // namespace

bool PDF417EndSearchRegion::Group::Matches(const std::vector<PDF417PatternCandidate>& candidates, int index) const {
    const PDF417PatternCandidate& candidate = candidates[index];
    // At least 2 pixels, or one module if that is more: with modules of 5 pixels the bar's edges
    // may lie 5 pixels off the group's mean.
    const int tolerance = std::max(2, MathUtils::round(avgModule));
    const auto isNear = [&](int place, float share) {
        return std::abs(place - candidate.lineLength * share) <= tolerance;
    };
    // Looking at the last member is enough to keep two candidates of one line apart, because
    // candidates are stored line by line. A group's size is therefore its number of lines.
    return candidate.kind == kind && candidate.lineIndex != candidates[members.back()].lineIndex &&
           isNear(candidate.barStart, relStart) && isNear(candidate.barEnd, relEnd);
}

void PDF417EndSearchRegion::Group::Add(const std::vector<PDF417PatternCandidate>& candidates, int index) {
    const PDF417PatternCandidate& candidate = candidates[index];
    const float count = static_cast<float>(members.size());
    // A running mean: two shares that average 0.11 and a new one of 0.14 give (2 * 0.11 + 0.14) /
    // 3 = 0.12. It needs the count from before this member, so the index is pushed last.
    const auto average = [&](float& mean, float value) { mean = (count * mean + value) / (count + 1); };
    const float length = static_cast<float>(candidate.lineLength);
    average(relStart, candidate.barStart / length);
    average(relEnd, candidate.barEnd / length);
    average(avgModule, candidate.moduleSize);
    // The first member sets the minimum, since the initial 0 would otherwise stay the smallest.
    minModule = members.empty() ? candidate.moduleSize : std::min(minModule, candidate.moduleSize);
    maxModule = std::max(maxModule, candidate.moduleSize);
    allSplit = allSplit && candidate.splitBar;
    kind = candidate.kind;
    startPointSum = {startPointSum.x + candidate.startPoint.x, startPointSum.y + candidate.startPoint.y};
    endPointSum = {endPointSum.x + candidate.endPoint.x, endPointSum.y + candidate.endPoint.y};
    members.push_back(index);
}

// Nothing gathered here is cleared, so each search needs a region of its own. An empty result
// means that no group passed.
std::optional<PDF417PatternHit> PDF417EndSearchRegion::SearchEnd(bool claimedPDF417, bool isFarEnd,
                                                                 PDF417Probing& probing) {
    mHeight = MathUtils::truncate(mQuad.GetEdges()[3].GetRealLength());
    // The height is a divisor later on, for the line places and for the score.
    if (mHeight < 1) return std::nullopt;
    LayLines(probing);
    GroupCandidates(0);
    // Groups are sorted by size, so one member in the first means that no two lines agree.
    // VerifyGroup would turn all of them down; a zone claimed to be PDF417 gets four more lines
    // first.
    if (claimedPDF417 && !mGroups.empty() && mGroups[0].members.size() == 1) ProbeBesideOnlyLine(probing);
    for (const Group& group : mGroups) {
        if (!VerifyGroup(group)) continue;
        if (group.members.size() == 2 && !CheckTwoLineGroup(group, probing)) continue;
        return MakeHit(group, isFarEnd);
    }
    return std::nullopt;
}

// Three to five lines, as the height allows; the others stay empty.
std::array<std::optional<OV_LineSegmentEnhanced>, 5> PDF417EndSearchRegion::PlanLines() {
    const int margin = std::max(3, mHeight / 30);
    // With a margin of 3, heights up to 12 get three lines, up to 15 four, and from 16 on five.
    const int lineCount = mHeight <= 2 * margin + 6 ? 3 : mHeight <= 2 * margin + 9 ? 4 : 5;
    mFirstLine = static_cast<double>(margin) / mHeight;
    // A height of 90 gives a first line at 0.033 and a step of 0.233, so five lines end at 0.967.
    mLineStep = (1 - 2 * mFirstLine) / (lineCount - 1);

    std::array<std::optional<OV_LineSegmentEnhanced>, 5> lines;
    lines[0] = mQuad.GetTranslatedEdge(0, QED_INWARD, margin);
    lines[4] = mQuad.GetTranslatedEdge(2, QED_INWARD, margin);
    // Edge 2 runs the other way round. Swapped, its line starts at edge 3 as the others do, and
    // offsets on all lines count from the same end.
    lines[4]->SwapVertices();
    int laid = 0;
    for (int place = 1; place <= 3; ++place) {
        // Three lines take places 0, 2 and 4, and four leave out the middle. Since `laid` counts
        // just the lines really laid, they stay evenly spaced.
        const bool isLeftOut = lineCount == 3 ? place != 2 : lineCount == 4 && place == 2;
        if (!isLeftOut) lines[place] = LineAcrossQuad(mQuad, mFirstLine + ++laid * mLineStep);
    }
    return lines;
}

void PDF417EndSearchRegion::LayLines(PDF417Probing& probing) {
    const auto lines = PlanLines();
    // Four lines have no place 2, so place 3 stands in for the centre.
    const int centre = lines[2] ? 2 : 3;
    std::optional<OV_BinaryImageProbeLine> testedCentre;
    if (probing.strokeTestPending) {
        testedCentre = RunStrokeTest(*lines[centre], probing.fineProbing);
        // The test runs once; the search of the other end goes by its finding.
        probing.strokeTestPending = false;
    }
    for (int place = 0; place < 5; ++place) {
        if (!lines[place]) continue;
        OV_LineSegmentEnhanced line = *lines[place];
        // The tested probe has its specks folded. Once specks count, the centre line has to be
        // probed again like the rest.
        const bool takesTested = place == centre && testedCentre && !probing.fineProbing;
        OV_BinaryImageProbeLine probe = takesTested ? *testedCentre : ProbeEnd(mImage, line, probing.fineProbing);
        // Fewer runs than a start pattern has elements can't hold a whole one, so the line is made
        // longer and probed once more.
        if (probe.GetSegmentInfoVector().size() < kRunsOfPattern) {
            line = DoubleLength(*mImage, line);
            probe = ProbeEnd(mImage, line, probing.fineProbing);
        }
        // The candidates' lineIndex must be the position this probe gets in mProbeLines below. It
        // differs from the place when places are left out: of three lines, the one at place 2 has
        // index 1.
        const int index = static_cast<int>(mProbeLines.size());
        if (place == centre) mCentreIndex = index;
        const bool isOuter = place == 0 || place == 4;
        if (probing.fineProbing) {
            MatchStartPattern(probe, index, isOuter, nullptr, mCandidates);
        } else {
            // The same line with its specks kept lets the matcher measure a narrow bar on finer
            // runs. In fine probing the probe already is that line.
            const OV_BinaryImageProbeLine alternative = ProbeEnd(mImage, line, true);
            MatchStartPattern(probe, index, isOuter, &alternative, mCandidates);
        }
        MatchStopPattern(probe, index, isOuter, mCandidates);
        mPlaces.push_back(place);
        mProbeLines.push_back(std::move(probe));
    }
}

// Finds out whether the specks on a line are modules.
OV_BinaryImageProbeLine PDF417EndSearchRegion::RunStrokeTest(const OV_LineSegmentEnhanced& line,
                                                             bool& fineProbing) const {
    constexpr int kSmallRun = 15, kFewestSpecks = 2;
    OV_BinaryImageProbeLine probe = ProbeBars(mImage, line, Specks::kFoldedAndListed);
    const std::vector<SegmentInfo> runs = probe.GetSortedSegmentInfoVector();
    const std::vector<OVPoint_<int>>& specks = probe.GetSuppressedPixels();
    // At least three specks, and more than one for every 20 runs.
    const bool hasSpecks = specks.size() > kFewestSpecks && specks.size() > 0.05 * runs.size();
    // An early return leaves fineProbing as it was. Long runs mean large modules, and then specks
    // can't be modules.
    if (runs.empty() || runs[runs.size() / 5].length >= kSmallRun || !hasSpecks) return probe;

    const auto thin = std::count_if(specks.begin(), specks.end(),
                                    [&](const OVPoint_<int>& pixel) { return IsThinStrokePixel(*mImage, pixel); });
    // Of 12 specks 10 must be thin strokes, as 9.6 is rounded up.
    if (thin >= std::ceil(0.8 * specks.size())) {
        // With fewer thin specks the pattern itself decides: the line is read from both ends with
        // specks kept, and an unbroken pattern with modules below 2 pixels settles it. Nothing
        // found leaves the setting off.
        fineProbing = true;
    } else if (!fineProbing && thin > 0) {
        constexpr float kSmallModule = 2;
        std::vector<PDF417PatternCandidate> found;
        OV_LineSegmentEnhanced way = line;
        for (int i = 0; i < 2; ++i, way.SwapVertices()) {
            const OV_BinaryImageProbeLine fine = ProbeEnd(mImage, way, true);
            MatchStartPattern(fine, i, false, nullptr, found);
            MatchStopPattern(fine, i, false, found);
        }
        fineProbing = std::any_of(found.begin(), found.end(), [](const PDF417PatternCandidate& candidate) {
            return !candidate.splitBar && candidate.moduleSize < kSmallModule;
        });
    }
    return probe;
}

// The first group that a candidate fits takes it.
void PDF417EndSearchRegion::GroupCandidates(size_t firstCandidate) {
    // Starting at firstCandidate keeps earlier candidates from being added a second time.
    for (size_t i = firstCandidate; i < mCandidates.size(); ++i) {
        const int index = static_cast<int>(i);
        auto group = std::find_if(mGroups.begin(), mGroups.end(),
                                  [&](const Group& group) { return group.Matches(mCandidates, index); });
        if (group == mGroups.end()) group = mGroups.insert(mGroups.end(), Group());
        group->Add(mCandidates, index);
    }
    // More lines come first, then groups with at least one unbroken bar, then those nearer to the
    // start of the line.
    std::stable_sort(mGroups.begin(), mGroups.end(), [](const Group& a, const Group& b) {
        return std::make_tuple(b.members.size(), a.allSplit, a.relStart) <
               std::make_tuple(a.members.size(), b.allSplit, b.relStart);
    });
}

// Lays four more lines at other heights and sorts what they show into the existing groups, so that
// the single candidate may find company.
void PDF417EndSearchRegion::ProbeBesideOnlyLine(const PDF417Probing& probing) {
    const int lineIndex = mCandidates[mGroups[0].members[0]].lineIndex;
    const auto middleLines = std::count_if(mPlaces.begin(), mPlaces.end(),
                                           [&](int place) { return place >= 1 && place <= std::min(lineIndex, 3); });
    const double base = mFirstLine + static_cast<double>(middleLines) * mLineStep;
    const size_t known = mCandidates.size();
    // Places past the end wrap round to the top. A base of 0.5 gives 0.83, 0.92, 0.08 and 0.17.
    for (int twelfths : {4, 5, 7, 8}) {
        double place = base + twelfths / 12.0;
        while (place > 1) place -= 1;
        // These lines follow the planned ones in mProbeLines but get no entry in mPlaces.
        const int index = static_cast<int>(mProbeLines.size());
        mProbeLines.push_back(ProbeEnd(mImage, LineAcrossQuad(mQuad, place), probing.fineProbing));
        // They don't count as outer lines, so with small modules a pair that includes one of them
        // isn't enough for VerifyGroup.
        MatchStartPattern(mProbeLines.back(), index, false, nullptr, mCandidates);
        MatchStopPattern(mProbeLines.back(), index, false, mCandidates);
    }
    GroupCandidates(known);
}

// Small modules match by chance more easily and need three lines. Two are enough if both are the
// outer ones, which lie far apart: at 1.8 pixels a module places 0 and 4 pass, while places 1 and
// 2 don't.
bool PDF417EndSearchRegion::VerifyGroup(const Group& group) const {
    constexpr float kSmallModule = 2;
    const size_t count = group.members.size();
    if (group.avgModule > kSmallModule) {
        if (count < 2) return false;
    } else if (count < 3) {
        const bool areOuter = std::all_of(group.members.begin(), group.members.end(),
                                          [&](int member) { return mCandidates[member].outerLine; });
        if (count < 2 || !areOuter) return false;
    }
    // One member with an unbroken bar spares the group these two tests of the image.
    return !group.allSplit || (!HasThinStrokes(group) && HasSolidBar(group));
}

// What looks like a broken bar may be a row of thin strokes.
bool PDF417EndSearchRegion::HasThinStrokes(const Group& group) const {
    constexpr int kWideBar = 21, kMostRuns = 20, kThinRun = 3;
    const auto lineAt = [&](double v) {
        return OV_LineSegmentEnhanced(mQuad.CalcPointFromRelativeCoord(group.relStart, v),
                                      mQuad.CalcPointFromRelativeCoord(group.relEnd, v));
    };
    // A bar this wide isn't taken for a group of strokes.
    if (lineAt(0.5).GetRealLength() >= kWideBar) return false;
    int thinGaps = 0;
    for (double v : {0.25, 0.5, 0.75}) {
        OV_BinaryImageProbeLine::ParameterObject settings(mImage, lineAt(v));
        settings.mostRuns = kMostRuns;
        settings.firstColour = kInk;
        const OV_BinaryImageProbeLine probe(settings, 0);
        const std::vector<SegmentInfo>& runs = probe.GetSegmentInfoVector();
        // The first run is ink and the colours alternate, so odd indices are the gaps.
        for (size_t i = 1; i < runs.size(); i += 2) {
            thinGaps += runs[i].length < kThinRun && IsThinStrokePixel(*mImage, {runs[i].startX, runs[i].startY});
        }
    }
    return thinGaps >= 2;
}

bool PDF417EndSearchRegion::HasSolidBar(const Group& group) const {
    constexpr int kLines = 10, kMostRuns = 30;
    constexpr size_t kRunsOfPieces = 7;
    constexpr float kBlank = 0.0909f, kHalf = 0.5f;
    int lightLines = 0;
    for (int k = 1; k <= kLines; ++k) {
        // Ten lines run down the bar from edge 0 to edge 2, evenly spread and clear of its sides.
        // A bar from 0 to 0.22 is cut at 0.02, 0.04 and so on up to 0.20.
        const double u = (k * group.relEnd + (kLines + 1 - k) * group.relStart) / (kLines + 1);
        const OV_LineSegment line(mQuad.CalcPointFromRelativeCoord(u, 0), mQuad.CalcPointFromRelativeCoord(u, 1));
        const OV_BinaryImageProbeLine probe = ProbeBars(mImage, line, Specks::kFolded, kMostRuns);
        const float ink = probe.CalcWhitePixelRatio();
        // A line under half ink still passes if it falls into seven or more runs, as a bar broken
        // in many places does. One light line is tolerated.
        lightLines += ink < kBlank || (ink < kHalf && probe.GetSegmentInfoVector().size() < kRunsOfPieces);
    }
    return lightLines < 2;
}

// Two lines may agree by chance: lines between them must show the widest bar in its place.
bool PDF417EndSearchRegion::CheckTwoLineGroup(const Group& group, const PDF417Probing& probing) const {
    constexpr int kMostLines = 5, kLongDistance = 12;
    const PDF417PatternCandidate &a = mCandidates[group.members[0]], &b = mCandidates[group.members[1]];
    const int distance = std::min(MathUtils::truncate(a.startPoint.DistanceTo(b.startPoint)),
                                  MathUtils::truncate(a.endPoint.DistanceTo(b.endPoint)));
    const int count = distance > kLongDistance ? kMostLines : distance / 2;
    if (count <= 0) return true;

    const float moduleSize = (a.moduleSize + b.moduleSize) / 2;
    const bool isStart = group.kind == PPK_START;
    // The widest bar has 8 modules in the start pattern and 7 in the stop pattern; both may be off
    // by two.
    const int leastModules = isStart ? 6 : 5, mostModules = isStart ? 10 : 9;
    // The other bars of both patterns are one module wide, so more than three modules singles out
    // the widest.
    const auto isWide = [&](const SegmentInfo& run) { return run.colour == kInk && run.length > 3 * moduleSize; };
    const auto isInPlace = [&](const SegmentInfo& bar, double pixelsFromEnd) {
        return bar.length >= leastModules * moduleSize && bar.length <= mostModules * moduleSize &&
               pixelsFromEnd <= 2 * moduleSize;
    };
    int agreeing = 0;
    for (int j = 1; j <= count; ++j) {
        const auto between = [&](const OVPoint_<int>& from, const OVPoint_<int>& to) {
            // With 4 lines between y = 10 and y = 30, the first lies at 10 + 1 * 20 / 5 = 14.
            return OVPoint_<int>(from.x + j * (to.x - from.x) / (count + 1),
                                 from.y + j * (to.y - from.y) / (count + 1));
        };
        OV_BinaryImageProbeLine::ParameterObject settings(
            mImage, OV_LineSegment(between(a.startPoint, b.startPoint), between(a.endPoint, b.endPoint)));
        settings.specks = static_cast<int>(probing.fineProbing ? Specks::kKept : Specks::kFolded);
        settings.mostRuns = kRunsOfEnd;
        settings.completesLastRun = true;  // the stop pattern's widest bar is its last one
        const OV_BinaryImageProbeLine probe(settings, 0);
        const std::vector<SegmentInfo>& runs = probe.GetSegmentInfoVector();
        if (isStart) {
            const auto bar = std::find_if(runs.begin(), runs.end(), isWide);
            agreeing += bar != runs.end() &&
                        isInPlace(*bar, probe.GetStartPoint().DistanceTo(OVPoint_<int>(bar->startX, bar->startY)));
        } else if (!runs.empty()) {
            // The stop pattern ends with its widest bar, so the search goes backwards. It leaves
            // out the first run, and `rend() - 1` needs a list that isn't empty.
            const auto bar = std::find_if(runs.rbegin(), runs.rend() - 1, isWide);
            agreeing += bar != runs.rend() - 1 &&
                        isInPlace(*bar, probe.GetEndPoint().DistanceTo(OVPoint_<int>(bar->endX, bar->endY)));
        }
    }
    // Three of five lines are enough, or two of four.
    return agreeing >= (count + 1) / 2;
}

// The score is the distance between the group's outermost lines, measured along the end from
// corner 0. Lines at 3 and 87 pixels of a height of 90 give 84 * 100 / 90 = 93.
int PDF417EndSearchRegion::MeasureCover(const Group& group) const {
    int nearest = INT_MAX, farthest = 0;
    for (int member : group.members) {
        const OVPoint_<int>& start = mProbeLines[mCandidates[member].lineIndex].GetStartPoint();
        const int distance = MathUtils::truncate(start.DistanceTo(mQuad.GetVertices()[0]));
        nearest = std::min(nearest, distance);
        farthest = std::max(farthest, distance);
    }
    return static_cast<int>(int64_t{farthest - nearest} * 100 / mHeight);
}

PDF417PatternHit PDF417EndSearchRegion::MakeHit(const Group& group, bool isFarEnd) const {
    // Shares of lines of different lengths become pixels on the centre line, one common scale.
    const int length = mProbeLines[mCentreIndex].GetPixelLength();
    const auto placeOf = [&](float share) {
        const int place = MathUtils::truncate(length * share);
        // A search of the far end counts from there, so the place is mirrored: on 200 pixels a
        // share of 0.25 is 50, and 149 from the near end. For a far end barStart is therefore the
        // larger of the two.
        return isFarEnd ? length - place - 1 : place;
    };
    const auto meanOf = [&](const OVPoint_<double>& sum) {
        const double count = static_cast<double>(group.members.size());
        // Adding a half before truncating rounds to the nearest pixel for coordinates that aren't
        // negative.
        return OVPoint_<int>(MathUtils::truncate(sum.x / count + 0.5), MathUtils::truncate(sum.y / count + 0.5));
    };
    PDF417PatternHit hit;
    hit.kind = group.kind;
    hit.barStart = placeOf(group.relStart);
    hit.barEnd = placeOf(group.relEnd);
    hit.minModule = group.minModule;
    hit.maxModule = group.maxModule;
    hit.moduleSize = group.avgModule;
    hit.startPoint = meanOf(group.startPointSum);
    hit.endPoint = meanOf(group.endPointSum);
    // Rows run from start to stop, so a stop pattern at the near end or a start pattern at the far
    // end means they run backwards.
    hit.reversed = isFarEnd != (group.kind == PPK_STOP);
    hit.score = MeasureCover(group);
    return hit;
}

}  // namespace orvane::lvx
