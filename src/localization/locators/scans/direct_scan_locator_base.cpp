/*
 * Confirms on probe lines whether a finder pattern or a bull's-eye crosses a spot of the binary
 * image, and measures how far it reaches. Each probe is cut into runs of ink and paper, windows of
 * neighbouring runs are scored by their widths, and good windows come back as pixel extents. From
 * crossing diameters the code goes on to shorter ones by turning them, or to the pattern's borders
 * by sliding copies outwards. mSeeksRings changes which runs a window may begin on and how many
 * are needed, so it must be set before a probe is checked. Confirmed zones collect in mFoundZones,
 * which serves to drop duplicates.
 */
#include "localization/locators/scans/direct_scan_locator_base.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "pipeline/code_area_transform.h"
#include "platform/imaging/ink.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

using Runs = OV_BinaryImageProbeLine::SegmentVec;
// A mean likeness, compared with the score of a finder window. The ring limit below is also a
// mean, but ScoreRings returns a sum, so callers multiply that limit by the number of rings
// counted.
constexpr float kLeastPatternScore = 0.74f;
constexpr float kLeastRingScore = 0.82f;

// From the first pixel of a run to the last one before another run.
OV_LineSegmentEnhanced ExtentOfRuns(const OV_BinaryImageProbeLine& line, int first, int behindLast) {
    // The end is read from the start of the run at behindLast, so that run must exist. This is why
    // the window loops leave one run over behind each window.
    const Runs& runs = line.GetSegmentInfoVector();
    return {line.GetPixels()[runs[first].startOffset], line.GetPixels()[runs[behindLast].startOffset - 1]};
}

bool IsWithin(float value, float low, float high) { return value >= low && value <= high; }

// Scores the five runs from start, which must all exist. An expected width above 0 first rules out
// windows of the wrong size, which ratios alone can't tell; with -1 the ratios decide alone.
float ScoreFinderWindow(const Runs& runs, int start, const FinderExpectation& expected) {
    constexpr float kLeastMiddle = 0.69f;
    std::array<int, 5> window;
    int sum = 0;
    for (int i = 0; i < 5; ++i) sum += window[i] = runs[start + i].length;
    if (expected.width > 0) {
        const float width = static_cast<float>(expected.width), middle = static_cast<float>(window[2]);
        // For a width of 70 pixels the middle run may measure 20.4 to 39.6 with narrow ratios and
        // 15 to 45 without, around the ideal 30. With narrow ratios the five runs together must
        // also come to 49 to 91.
        const float low = expected.narrowRatios ? 2.04f / 7 : 1.5f / 7,
                    high = expected.narrowRatios ? 3.96f / 7 : 4.5f / 7;
        if (!IsWithin(middle, width * low, width * high)) return 0;
        if (expected.narrowRatios && !IsWithin(static_cast<float>(sum), 0.7f * width, 1.3f * width)) return 0;
    }
    return ScoreFinderRuns(window, kLeastMiddle);
}

// 1:5:1, as a row beside the pattern's middle shows it.
float ScoreInnerBorder(const Runs& runs, int start, int width) {
    const float outer = static_cast<float>(runs[start].length), middle = static_cast<float>(runs[start + 1].length),
                last = static_cast<float>(runs[start + 2].length);
    // Only the middle run is held against the expected width: 42.5 to 57.5 for 70 pixels. The unit
    // below comes from the three runs themselves, so 10, 50, 10 scores 1.
    if (!IsWithin(middle, width * 4.25f / 7, width * 5.75f / 7)) return 0;
    const float unit = (outer + middle + last) / 7;
    return (WidthLikeness(outer, unit) + WidthLikeness(middle, 5 * unit) + WidthLikeness(last, unit)) / 3;
}

// Evenness of a ring pattern's runs, as their number times their mean likeness; `ringCount` tells how many counted.
float ScoreRings(const Runs& runs, int first, int size, bool skipsCentre, int& ringCount) {
    // The width is taken from start offsets, so a run must follow the window. Runs of 4, 4, 4, 12,
    // 4, 4, 4 without the centre give a unit of 24 / 6 = 4 and a score of 6, above 6 * 0.82. With
    // the centre the unit is 5.14 and the score about 5.1, below 7 * 0.82 = 5.74.
    const int middle = first + size / 2;
    int width = runs[first + size].startOffset - runs[first].startOffset;
    ringCount = size;
    if (skipsCentre) {
        width -= runs[middle].length;
        --ringCount;
    }
    const float unit = static_cast<float>(width) / ringCount;
    float score = 0;
    for (int i = first; i < first + size; ++i) {
        if (!skipsCentre || i != middle) score += WidthLikeness(static_cast<float>(runs[i].length), unit);
    }
    return score;
}

// Stable, so that candidates of equal score keep their order along the probe.
void SortByScore(std::vector<PatternCandidate>& candidates) {
    std::stable_sort(candidates.begin(), candidates.end(),
                     [](const PatternCandidate& a, const PatternCandidate& b) { return a.score > b.score; });
}

}  // namespace

float ScoreFinderRuns(const std::array<int, 5>& runs, float leastMiddle) {
    // The pattern is seven units wide. Runs of 12, 8, 30, 10, 10 give a unit of 10 and likenesses
    // of 0.83, 0.8, 1, 1, 1, so a score of about 0.93.
    const float unit = (runs[0] + runs[1] + runs[2] + runs[3] + runs[4]) / 7.0f;
    const float middle = WidthLikeness(static_cast<float>(runs[2]), 3 * unit);
    // Written as a negation so that NaN fails too: five runs of zero length give 0 / 0 here.
    if (!(middle >= leastMiddle)) return 0;
    float sum = middle;
    for (int i : {0, 1, 3, 4}) sum += WidthLikeness(static_cast<float>(runs[i]), unit);
    return sum / 5;
}

LVXDirectScanLocatorBase::LVXDirectScanLocatorBase(const OVRef<OVContourImg>& image,
                                                   const BarcodeSizeSettings* sizeSettings)
    : image(image), mSizeSettings(sizeSettings) {}

// The duplicate list goes along with the current zone; otherwise zones of an earlier search would
// make AppendCurrentIfNew turn down new ones.
void LVXDirectScanLocatorBase::ClearZones() {
    currentZone.Reset();
    mFoundZones.clear();
}

OV_BinaryImageProbeLine LVXDirectScanLocatorBase::Probe(const OV_LineSegment& segment, bool toleratesSpecks) const {
    OV_BinaryImageProbeLine::ParameterObject settings(&GetBinaryImage(), segment);
    settings.specks = toleratesSpecks;
    return OV_BinaryImageProbeLine(settings, 0);
}

// Sets size, formats and mode but no corners, and neither makes the zone current nor lists it.
OVRef<LVX_CodeArea> LVXDirectScanLocatorBase::MakeZone(uint32_t group) const {
    const auto zone = MakeOVRefOfObject<LVX_CodeArea>(image->GetWidth(), image->GetHeight());
    zone->formats = BarcodeFormatContainer(group);
    zone->localizationMode = LM_SCAN_DIRECTLY;
    return zone;
}

// Needs a current zone, as it is dereferenced without a test once the list has an entry, and again
// when appending. A duplicate leaves currentZone in place, so the result alone tells whether it
// was new.
bool LVXDirectScanLocatorBase::AppendCurrentIfNew() {
    for (const OVRef<LVX_CodeArea>& zone : mFoundZones) {
        if (IsSameCodeArea(*zone, *currentZone, 1, 1, nullptr, false)) return false;
    }
    mFoundZones.push_back(currentZone->Clone());
    return true;
}

// Takes the best window on the probe, or the first that scores 0.8 or more. On success runCount
// receives 5 for a full row, 3 for an inner border row or 1 for an outer one. On failure found and
// runCount stay untouched, which SlideAcrossPattern relies on to keep its last good row.
bool LVXDirectScanLocatorBase::CheckFinderOnProbe(const OV_LineSegmentEnhanced& segment,
                                                  const FinderExpectation& expected, OV_LineSegmentEnhanced& found,
                                                  int* runCount) const {
    constexpr float kClearPattern = 0.8f, kBeyondPattern = 1.2f, kBorder = 0.95f;
    const OV_BinaryImageProbeLine line = Probe(segment);
    const Runs& runs = line.GetSegmentInfoVector();
    const int count = static_cast<int>(runs.size());
    if (!expected.allowsBorder && count < 7) return false;

    float bestScore = 0;
    int bestStart = 0, bestRuns = 0;
    const auto take = [&](float score, int start, int windowRuns) {
        // Equal scores keep the earlier window, and NaN is turned down.
        if (!(score > bestScore)) return;
        bestScore = score;
        bestStart = start;
        bestRuns = windowRuns;
    };
    const bool firstIsInk = line.GetFirstSegmentColour() == kInk;
    // Run 0 is skipped because the probe's end may cut it. The start falls on ink for finder
    // patterns and on paper for rings, and steps of two keep that colour. A probe that begins on
    // ink thus starts at run 2 for finders and at run 1 for rings.
    for (int start = firstIsInk != mSeeksRings ? 2 : 1; start <= count - 2 && bestScore < kClearPattern; start += 2) {
        const bool hasFiveRuns = count >= 7 && start <= count - 6;
        if (!hasFiveRuns && !expected.allowsBorder) break;
        if (hasFiveRuns) take(ScoreFinderWindow(runs, start, expected), start, 5);
        if (!expected.allowsBorder) continue;
        // Border rows need a real width. With -1 the divisor becomes 1, and a run of two pixels
        // already counts as beyond the pattern.
        const float share = static_cast<float>(runs[start].length) / std::max(expected.width, 1);
        // A run this wide ends the whole check, even if an earlier window scored well. For a width
        // of 70, runs of 84 pixels or more do so, while 67 to 83 count as the outer border.
        if (share >= kBeyondPattern) return false;
        if (share > kBorder) {
            // Cleared so that the single run wins over whatever window was best before.
            bestScore = 0;
            take(1.0f, start, 1);
            break;
        }
        if (count >= 5 && start <= count - 4) take(ScoreInnerBorder(runs, start, expected.width), start, 3);
    }
    if (!(bestScore >= kLeastPatternScore)) return false;
    found = ExtentOfRuns(line, bestStart, bestStart + bestRuns);
    if (runCount) *runCount = bestRuns;
    return true;
}

// Unlike CheckFinderOnProbe this keeps every window that reaches the least score, overlapping ones
// included, and looks for full rows of five runs only.
std::vector<PatternCandidate> LVXDirectScanLocatorBase::ListFindersOnProbe(const OV_LineSegmentEnhanced& segment,
                                                                           const FinderExpectation& expected) const {
    const OV_BinaryImageProbeLine line = Probe(segment);
    const Runs& runs = line.GetSegmentInfoVector();
    const bool firstIsInk = line.GetFirstSegmentColour() == kInk;
    std::vector<PatternCandidate> candidates;
    for (int start = firstIsInk != mSeeksRings ? 2 : 1; start + 6 <= static_cast<int>(runs.size()); start += 2) {
        const float score = ScoreFinderWindow(runs, start, expected);
        if (score >= kLeastPatternScore) candidates.push_back({ExtentOfRuns(line, start, start + 5), score});
    }
    SortByScore(candidates);
    return candidates;
}

bool LVXDirectScanLocatorBase::CheckBullsEyeOnProbe(const OV_LineSegmentEnhanced& segment,
                                                    OV_LineSegmentEnhanced& found, bool skipsCentre) const {
    const OV_BinaryImageProbeLine line = Probe(segment);
    const Runs& runs = line.GetSegmentInfoVector();
    const int count = static_cast<int>(runs.size()), leastRuns = mSeeksRings ? 9 : 11;
    // The rings wanted plus one run on either side make 9 or 11, and two more are tolerated. A
    // busier probe reaches too far or crosses something else.
    if (count < leastRuns || count > leastRuns + 2) return false;

    const int middlePixel = segment.GetPixelLength() / 2;
    // Starts at the middle run by number and walks to the run that holds the middle pixel, since
    // uneven outer runs can shift the two apart.
    int centre = count / 2;
    while (centre > 0 && runs[centre].startOffset > middlePixel) --centre;
    while (centre + 1 < count && runs[centre + 1].startOffset <= middlePixel) ++centre;
    const int ringsBeside = mSeeksRings ? 3 : 4;
    const int first = centre - ringsBeside, last = centre + ringsBeside;
    // The outermost rings must be whole: run 0 and the last run may be cut by the probe's ends,
    // and the extent needs a run behind the window.
    if (first < 1 || last >= count - 1) return false;

    int ringCount = 0;
    const float score = ScoreRings(runs, first, 2 * ringsBeside + 1, skipsCentre, ringCount);
    if (!(score >= ringCount * kLeastRingScore)) return false;
    found = ExtentOfRuns(line, first, last + 1);
    return true;
}

void LVXDirectScanLocatorBase::FindBullsEyeCandidates(const OV_LineSegmentEnhanced& segment,
                                                      std::vector<PatternCandidate>& candidates,
                                                      bool skipsCentre) const {
    const OV_BinaryImageProbeLine line = Probe(segment);
    const Runs& runs = line.GetSegmentInfoVector();
    const int count = static_cast<int>(runs.size());
    // Without rings there is no upper limit, because the window moves along the probe: 15 runs
    // that begin on ink are tried from runs 1, 3 and 5. The list is cleared only after this test.
    if (mSeeksRings ? count < 9 || count > 11 : count < 11) return;
    candidates.clear();
    const int size = mSeeksRings ? 7 : 9;
    // Every window begins on paper and has a run behind it.
    for (int first = line.GetFirstSegmentColour() == kInk ? 1 : 2; first + size < count; first += 2) {
        int ringCount = 0;
        const float score = ScoreRings(runs, first, size, skipsCentre, ringCount);
        if (score >= ringCount * kLeastRingScore) {
            candidates.push_back({ExtentOfRuns(line, first, first + size), score});
        }
    }
    SortByScore(candidates);
}

void LVXDirectScanLocatorBase::RefineDiameters(OV_LineSegmentEnhanced& first, OV_LineSegmentEnhanced& second) const {
    constexpr int kTurn = 8;
    const bool isTurnedForwards = ShortenByTurning(first, kTurn);
    if (!isTurnedForwards) ShortenByTurning(first, -kTurn);
    // Both diameters tend to be off by the same lean, so the second one first tries the way that
    // helped the first. If neither way helped, it begins backwards.
    const int turn = isTurnedForwards ? kTurn : -kTurn;
    if (!ShortenByTurning(second, turn)) ShortenByTurning(second, -turn);
}

bool LVXDirectScanLocatorBase::ShortenByTurning(OV_LineSegmentEnhanced& diameter, int degrees) const {
    constexpr float kMargin = 0.1f;  // the probe must reach beyond the pattern
    OV_LineSegmentEnhanced probe = diameter;
    bool isShortened = false;
    for (int failures = 0; failures < 2;) {
        probe.Rotate(LSPA_MIDDLE, degrees);
        // Repeated on each turn until the first success, so a second try after a miss is longer.
        // Afterwards the probe keeps its length and is merely turned.
        if (!isShortened) probe.StretchLength(LSPA_MIDDLE, kMargin, LSLTM_FRACTION);
        OV_LineSegmentEnhanced found;
        const bool isFound = mSeeksRings ? CheckBullsEyeOnProbe(probe, found, false)
                                         : CheckFinderOnProbe(probe, {.narrowRatios = true}, found);
        if (!isFound) {
            ++failures;
            continue;
        }
        // Equal length ends the search as well, or the probe could go on turning without gain.
        if (found.GetRealLength() >= diameter.GetRealLength()) break;
        diameter = found;
        isShortened = true;
        failures = 0;
    }
    return isShortened;
}

// Outcome of moving one row outwards. The border flag speaks of the last accepted row, and the
// extent means something only if isInPattern is set.
struct LVXDirectScanLocatorBase::Slide {
    bool isInPattern = false;
    bool hasReachedBorder = false;
    OV_LineSegmentEnhanced extent;  // of the last row in the pattern
};

LVXDirectScanLocatorBase::Slide LVXDirectScanLocatorBase::SlideAcrossPattern(OV_LineSegmentEnhanced segment, int angle,
                                                                             int step, int expectedWidth, bool mayRetry,
                                                                             bool stretchesWide) const {
    // The row must reach past the pattern to have runs on both sides. A leaning pattern drifts
    // sideways as the row moves, hence the wider reach for finders.
    segment.StretchLength(LSPA_MIDDLE, !mSeeksRings && stretchesWide ? 0.5 : 0.25, LSLTM_FRACTION);
    Slide slide;
    bool isRetried = false;
    for (int current = step; !image->IsNeedExiting();) {
        // Moves before checking, so the first row tested lies one step away from the given one.
        // With a width of 70 and steps of 10, the rows at 10, 20 and 30 show five runs, 1:5:1 and
        // the border; the one at 40 fails and ends the slide.
        segment.TranslateBasedOnAngle(angle, current);
        int runCount = 0;
        const FinderExpectation expected{.width = expectedWidth, .narrowRatios = true, .allowsBorder = true};
        if (CheckFinderOnProbe(segment, expected, slide.extent, &runCount)) {
            slide.hasReachedBorder = runCount == 1;
            // A wide run right beside the middle belongs to no pattern.
            if (slide.hasReachedBorder && !slide.isInPattern && !mayRetry) return {};
            slide.isInPattern = true;
            current = step;
            continue;
        }
        // One retry per slide, to get over a damaged row. Past the border a failure is the
        // expected end.
        if (!mayRetry || isRetried || slide.hasReachedBorder) break;
        isRetried = true;
        // The row isn't moved back, so the retry lies half a step beyond the failed one: after a
        // miss at 30 with steps of 10 it looks at 35. At least two pixels are kept, in the
        // direction of the step.
        if (!mSeeksRings) current = step < 0 ? std::min(step / 2, -2) : std::max(step / 2, 2);
    }
    return slide;
}

// Copies 0 and 1 come from the first diameter, 2 and 3 from the second; each pair slides apart
// along the other diameter. The second pass takes up only copies that haven't reached a border,
// now with a retry. On false some copies may already have moved, so the caller can't go on with
// them.
bool LVXDirectScanLocatorBase::FindCrossBorders(std::array<OV_LineSegmentEnhanced, 4>& copies) const {
    constexpr float kStepShare = 0.15f;  // about one module
    constexpr int kStraight = 5;         // degrees
    struct Diameter {
        int length, angle;
    };
    Diameter diameters[2];
    for (int i = 0; i < 2; ++i) diameters[i] = {copies[2 * i].GetPixelLength(), copies[2 * i].GetAngle(360)};
    // Keeps the extents as they were found, while copies may be turned for further probing. Only
    // these go back to the caller.
    std::array<OV_LineSegmentEnhanced, 4> borders = copies;
    bool hasReachedBorder[4] = {};
    bool stretchesWide = true;
    for (bool isSecondPass : {false, true}) {
        for (int own : {0, 1}) {
            Diameter& other = diameters[1 - own];
            // Rows move along the other diameter, so its length sets the step: 70 pixels give 10,
            // and very small patterns still move by 2.
            const int step = std::max(2, static_cast<int>(kStepShare * other.length));
            bool hasMoved = false;
            for (int side : {0, 1}) {
                const int copy = 2 * own + side;
                if (hasReachedBorder[copy]) continue;
                const Slide slide = SlideAcrossPattern(copies[copy], other.angle, side == 0 ? -step : step,
                                                       diameters[own].length, isSecondPass, stretchesWide);
                if (!slide.isInPattern) continue;
                copies[copy] = borders[copy] = slide.extent;
                hasReachedBorder[copy] = slide.hasReachedBorder;
                hasMoved = true;
            }
            // In the first pass a pattern that can't be followed to either side is given up. In
            // the second, standing still just means nothing more was gained.
            if (!hasMoved) {
                if (!isSecondPass) return false;
                continue;
            }
            if (isSecondPass && own == 1) break;

            // The middles of both rows show how the pattern leans.
            const OV_LineSegmentEnhanced axis(copies[2 * own].GetMidPoint(), copies[2 * own + 1].GetMidPoint());
            // Side 0 went backwards and side 1 forwards, so the axis points the same way as the
            // other diameter and the difference is the lean. Angles wrap around: 358 against 1
            // gives 357, which counts as straight like -3.
            const int turn = axis.GetAngle(360) - other.angle;
            stretchesWide = std::abs(turn) >= kStraight && std::abs(turn) <= 360 - kStraight;
            if (!stretchesWide) continue;
            for (int side : {0, 1}) copies[2 * (1 - own) + side].Rotate(LSPA_MIDDLE, turn);
            // The next slides must follow the leaning axis, or the rows would drift out of the
            // pattern.
            other = {copies[2 * (1 - own)].GetPixelLength(), axis.GetAngle(360)};
        }
    }
    copies = borders;
    return true;
}

}  // namespace orvane::lvx
