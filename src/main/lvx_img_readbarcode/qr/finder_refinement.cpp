/*
 * Refines a rough finder pattern centre by laying probe lines along rows and columns around it.
 * Each line is split into runs, the stretch that fits a finder pattern best is scored and
 * measured, and lines with a deviating module size are dropped. The best lines of each axis are
 * averaged, and RefinePatternAt accepts the result if a line went through the centre square and
 * the measured centre is near the rough one. The slot is written only on success.
 */
#include "main/lvx_img_readbarcode/qr/finder_refinement.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/probe_line.h"

namespace matrixcore::qrcode {

using orvane::kInk;
using orvane::MakeOVRefOfObject;
using orvane::MathUtils;
using orvane::OV_BinaryImageProbeLine;
using orvane::SegmentInfo;

namespace {

constexpr float kLeastScore = 0.55f;  // of a probe line that shows a finder pattern
constexpr float kClearScore = 0.85f;  // no better match is looked for
constexpr int kPatternModules = 7;

bool HasPatternWidth(int length, float expectedWidth) {
    return float(length) >= 0.65f * expectedWidth && float(length) <= 1.5f * expectedWidth;
}

// Runs 1:1:3:1:1, a line through the centre square.
float ScoreFiveRuns(const SegmentInfo* runs, float expectedWidth) {
    constexpr float kLeastMiddleSimilarity = 0.69f;
    int total = 0;
    for (int i = 0; i < 5; i++) total += runs[i].length;
    const float middle = float(runs[2].length);
    // The middle is 3 of 7 modules, about 0.43 of the width, and the bounds are roughly 0.65 and
    // 1.5 times that, the tolerance of HasPatternWidth. For an expected width of 70 it must have
    // 20 to 44 pixels.
    if (middle < 0.2782f * expectedWidth || middle > 0.642f * expectedWidth) return 0;
    if (!HasPatternWidth(total, expectedWidth)) return 0;

    const float unit = float(total) / kPatternModules;
    const float middleSimilarity = LengthSimilarity(middle, 3 * unit);
    // In the mean of five, good thin runs could make up for a poor middle, so it has a limit of
    // its own.
    if (middleSimilarity < kLeastMiddleSimilarity) return 0;
    float sum = middleSimilarity;
    for (int i : {0, 1, 3, 4}) sum += LengthSimilarity(float(runs[i].length), unit);
    return sum / 5;
}

// Runs 1:5:1, a line through the light ring.
float ScoreThreeRuns(const SegmentInfo* runs, float expectedWidth) {
    const int total = runs[0].length + runs[1].length + runs[2].length;
    const float middle = float(runs[1].length);
    // The same tolerance around 5 of 7 modules: 33 to 74 pixels for an expected width of 70.
    if (middle < 0.4641f * expectedWidth || middle > 1.071f * expectedWidth) return 0;
    if (!HasPatternWidth(total, expectedWidth)) return 0;

    const float unit = float(total) / kPatternModules;
    return (LengthSimilarity(float(runs[0].length), unit) + LengthSimilarity(middle, 5 * unit) +
            LengthSimilarity(float(runs[2].length), unit)) /
           3;
}

struct RunMatch {
    float score = 0;
    int first = 0;  // run
    int count = 0;  // 5 or 3
};

// A pattern starts with a dark run and has a light one on either side, unless the image ends there.
RunMatch FindPatternRuns(const OV_BinaryImageProbeLine::SegmentVec& runs, bool startsDark, ProbeEdge edge,
                         float expectedWidth) {
    const int count = int(runs.size());
    RunMatch best;
    const auto keepBetter = [&best](float score, int first, int runCount) {
        if (score > best.score) best = {score, first, runCount};
        return best.score > kClearScore;
    };
    // A dark first run may be cut off by the start of the line unless that is the image border, so
    // the search begins at the next dark run, number 2.
    const int start = !startsDark ? 1 : edge == ProbeEdge::kStartsOnBorder ? 0 : 2;
    // Steps of 2 stay on dark runs. The bound leaves one run after the pattern, whose start
    // ScoreProbeLine needs to find the pattern's last pixel.
    for (int first = start; first <= count - 4; first += 2) {
        const bool hasFiveRuns = count >= 7 && first <= count - 6;
        if (hasFiveRuns && keepBetter(ScoreFiveRuns(&runs[first], expectedWidth), first, 5)) break;
        if (keepBetter(ScoreThreeRuns(&runs[first], expectedWidth), first, 3)) break;
    }
    return best;
}

float MiddleBetween(const OVPoint_<int>& first, const OVPoint_<int>& last, int axis) {
    // Counts from pixel edges: pixels 10 to 16 cover 10 to 17 and give 13.5.
    return float(first[axis] + last[axis] + 1) * 0.5f;
}

}  // namespace

float ScoreProbeLine(const OVMatrix& image, OVPoint_<int> start, OVPoint_<int> end, float expectedWidth, ProbeAxis axis,
                     ProbeEdge edge, PatternAxisMeasure& measure) {
    OV_BinaryImageProbeLine line(OV_BinaryImageProbeLine::ParameterObject(&image, start, end), 0);
    if (edge == ProbeEdge::kEndsOnBorder) line.ExtendSegmentInfoVector();
    const OV_BinaryImageProbeLine::SegmentVec& runs = line.GetSegmentInfoVector();
    if (runs.size() < 5) return 0;
    const RunMatch match = FindPatternRuns(runs, line.GetFirstSegmentColour() == kInk, edge, expectedWidth);
    // `measure` is still untouched here, so a caller must check the score before reading it.
    if (match.score < kLeastScore) return 0;

    const std::vector<OVPoint_<int>>& pixels = line.GetPixels();
    const SegmentInfo* pattern = &runs[match.first];
    OVPoint_<int>(&points)[6] = measure.ringPoints.front()->points;
    // Points 0 and 1 are the outermost pixels of the pattern, 2 and 3 the ones just inside its
    // dark outer runs. Points 4 and 5 bound the centre square and are set only for a match of five
    // runs.
    points[0] = pixels[pattern[0].startOffset];
    points[1] = pixels[pattern[match.count].startOffset - 1];
    points[2] = pixels[pattern[1].startOffset];
    points[3] = pixels[pattern[match.count - 2].endOffset];

    const int coordinate = axis == ProbeAxis::kRow ? 0 : 1;
    measure.centers[0] = MiddleBetween(points[0], points[1], coordinate);
    measure.centers[1] = MiddleBetween(points[2], points[3], coordinate);
    // Stands for "not measured"; AverageBestLines skips it.
    measure.centers[2] = -1;
    if (match.count == 5) {
        points[4] = pixels[pattern[2].startOffset];
        points[5] = pixels[pattern[2].endOffset];
        measure.centers[2] = MiddleBetween(points[4], points[5], coordinate);
    }
    measure.moduleSize = float(points[1][coordinate] - points[0][coordinate] + 1) / kPatternModules;
    measure.runCount = match.count;
    return match.score;
}

namespace {

constexpr int kProbeLines = 9;
constexpr int kFirstAttemptLines = 5;
// The centre square reaches 1.5 modules from the centre and the light ring 2.5, so offsets up to 1
// should meet five runs and those from 1.8 to 2.2 three. The first five lines already hold both
// kinds on both sides.
constexpr float kProbeModules[kProbeLines] = {0, 1, -1, 2.2f, -2.1f, 0.6f, -0.6f, 1.9f, -1.8f};  // from the centre
// In the order of kProbeModules: 3 is the centre line, 2 and 1 lie on the negative side going
// outwards, 4 and 5 on the positive one.
constexpr int kRingPointTags[kProbeLines] = {3, 4, 2, 5, 1, 4, 2, 5, 1};

using Measures = std::vector<PatternAxisMeasure>;

// One axis of the refinement: probe lines run along it, side by side across it.
struct AxisProbe {
    ProbeAxis axis;
    int from, to;           // pixels along the lines
    int length, lineCount;  // of the image, along and across
    int centreLine;
    float alongModuleSize, acrossModuleSize;
};

AxisProbe MakeAxisProbe(ProbeAxis axis, int length, int lineCount, float along, float across, float alongModuleSize,
                        float acrossModuleSize) {
    // Half a pattern is 3.5 modules, which leaves 2 modules at either end for the neighbouring
    // light run. With the centre at 100 and modules of 10 pixels, a line goes from 45 to 155.
    constexpr float kReachModules = 5.5f;
    const auto limited = [length](float position) {
        return std::max(std::min(MathUtils::truncate(position), length - 1), 0);
    };
    return {axis,
            limited(along - kReachModules * alongModuleSize),
            limited(along + kReachModules * alongModuleSize),
            length,
            lineCount,
            MathUtils::truncate(double(across) + 0.5),
            alongModuleSize,
            acrossModuleSize};
}

void MeasureLine(const OVMatrix& image, const AxisProbe& probe, int lineIndex, Measures& measures) {
    const float offset = kProbeModules[lineIndex];
    // Rounds the size of the offset before the sign is applied, so both sides round alike: -2.1
    // with modules of 10 gives the centre line minus 21.
    const int distance = MathUtils::truncate(double(std::fabs(offset) * probe.acrossModuleSize) + 0.5);
    const int64_t line = int64_t(probe.centreLine) + (offset < 0 ? -distance : distance);
    if (line < 0 || line >= probe.lineCount) return;

    const bool isRow = probe.axis == ProbeAxis::kRow;
    const auto at = [&](int along) {
        return isRow ? OVPoint_<int>(along, int(line)) : OVPoint_<int>(int(line), along);
    };
    const ProbeEdge edge = probe.from == 0                ? ProbeEdge::kStartsOnBorder
                           : probe.to == probe.length - 1 ? ProbeEdge::kEndsOnBorder
                                                          : ProbeEdge::kNone;
    PatternAxisMeasure measure;
    measure.score = ScoreProbeLine(image, at(probe.from), at(probe.to), kPatternModules * probe.alongModuleSize,
                                   probe.axis, edge, measure);
    if (measure.score < kLeastScore || measure.moduleSize < 0.7f * probe.alongModuleSize ||
        measure.moduleSize > 1.5f * probe.alongModuleSize) {
        return;
    }
    measure.ringPoints.front()->tag = kRingPointTags[lineIndex];
    measures.push_back(std::move(measure));
}

// Lines whose module size differs from that of most others crossed something else.
void DropOutliers(Measures& measures) {
    std::stable_sort(measures.begin(), measures.end(),
                     [](const auto& a, const auto& b) { return a.moduleSize < b.moduleSize; });
    // Needs at least one measure. For sizes 9.5, 10, 10, 10.2 and 14 the reference is the fourth,
    // 10.2, so 9.384 to 11.016 stay and 14 goes. The reference line itself stays, so the list
    // doesn't become empty.
    const float reference = measures[size_t(float(measures.size()) * 0.7f)].moduleSize;
    std::erase_if(measures, [reference](const PatternAxisMeasure& measure) {
        return measure.moduleSize < 0.92f * reference || measure.moduleSize > 1.08f * reference;
    });
}

bool MeasurePattern(const OVMatrix& image, const AxisProbe& rows, const AxisProbe& columns, Measures& horizontal,
                    Measures& vertical) {
    constexpr size_t kEnoughLines = 3, kLeastLines = 5;
    // The other four lines are probed only if an axis has fewer than 3 left. They join the
    // survivors, and outliers are dropped again from the whole list.
    for (auto [first, end] : {std::pair(0, kFirstAttemptLines), std::pair(kFirstAttemptLines, kProbeLines)}) {
        for (int line = first; line < end; line++) MeasureLine(image, rows, line, horizontal);
        for (int line = first; line < end; line++) MeasureLine(image, columns, line, vertical);
        if (horizontal.empty() || vertical.empty()) return false;
        DropOutliers(horizontal);
        DropOutliers(vertical);
        if (horizontal.size() >= kEnoughLines && vertical.size() >= kEnoughLines) break;
    }
    return !horizontal.empty() && !vertical.empty() && horizontal.size() + vertical.size() >= kLeastLines;
}

// Mean of the lines whose score comes near to the best one.
PatternAxisMeasure AverageBestLines(const Measures& measures) {
    float best = 0;
    for (const PatternAxisMeasure& measure : measures) {
        // A line of three runs with a score of 0.95 counts as 0.855 here and gives a threshold of
        // 0.684. The line that sets `best` passes its own threshold, so `used` is at least 1 for a
        // list that isn't empty.
        best = std::max(best, measure.runCount == 3 ? 0.9f * measure.score : measure.score);
    }
    const float threshold = std::max(0.8f * best, kLeastScore);

    PatternAxisMeasure average;
    average.runCount = 3;
    int used = 0;
    for (const PatternAxisMeasure& measure : measures) {
        if (measure.score < threshold) continue;
        used++;
        average.score += measure.score;
        average.moduleSize += measure.moduleSize;
        for (int k = 0; k < 3; k++) {
            if (measure.centers[k] <= 0) continue;
            average.centers[k] += measure.centers[k];
            average.centerCounts[k]++;
        }
        // A negative tag means that the initial ring points are still in place: the first line
        // used replaces them, later ones are appended.
        if (average.ringPoints.front()->tag < 0) {
            average.ringPoints.front() = measure.ringPoints.front();
        } else {
            average.ringPoints.push_back(measure.ringPoints.front());
        }
        if (measure.runCount == 5) average.runCount = 5;
    }
    average.score /= float(used);
    average.moduleSize /= float(used);
    for (int k = 0; k < 3; k++) {
        if (average.centerCounts[k] > 0) average.centers[k] /= float(average.centerCounts[k]);
    }
    return average;
}

// Distance from the rough centre to the nearest of the three measured ones.
float NearestCentreDistance(const PatternAxisMeasure& horizontal, const PatternAxisMeasure& vertical, float centreX,
                            float centreY) {
    const auto distance = [&](int k) {
        return MathUtils::distance(horizontal.centers[k], vertical.centers[k], centreX, centreY);
    };
    float nearest = std::min(distance(0), distance(1));
    if (horizontal.centerCounts[2] > 0 && vertical.centerCounts[2] > 0) nearest = std::min(nearest, distance(2));
    return nearest;
}

}  // namespace

bool RefinePatternAt(const OVMatrix& image, FinderCornerSlot& slot, float centreX, float centreY, float moduleSizeX,
                     float moduleSizeY) {
    // Written as a negation so that NaN is turned away too.
    if (!(moduleSizeX > 0 && moduleSizeY > 0)) return false;
    const int width = image.GetCols(), height = image.GetRows();
    Measures rows, columns;
    // The column probe swaps the roles of x and y: its lines run along the height and are spaced
    // by moduleSizeX.
    if (!MeasurePattern(image,
                        MakeAxisProbe(ProbeAxis::kRow, width, height, centreX, centreY, moduleSizeX, moduleSizeY),
                        MakeAxisProbe(ProbeAxis::kColumn, height, width, centreY, centreX, moduleSizeY, moduleSizeX),
                        rows, columns)) {
        return false;
    }
    const PatternAxisMeasure horizontal = AverageBestLines(rows), vertical = AverageBestLines(columns);
    const bool crossedCentreSquare = horizontal.runCount == 5 || vertical.runCount == 5;
    // Matches of three runs alone would also fit a dark frame with no square in it.
    if (!crossedCentreSquare) return false;

    // 1.2 times the mean module size, 12 pixels for modules of 10.
    const float farthest = (horizontal.moduleSize + vertical.moduleSize) * 0.6f;
    const float distance = NearestCentreDistance(horizontal, vertical, centreX, centreY);
    if (!(distance <= farthest)) return false;

    const float sizeAgreement =
        (LengthSimilarity(horizontal.moduleSize, moduleSizeX) + LengthSimilarity(vertical.moduleSize, moduleSizeY)) *
        0.5f;
    // Nearness weighs 0.4, agreement with the expected module sizes 0.3 and the line scores 0.3.
    // Nearness falls from 1 at the rough centre to 0.5 at the limit: with a limit of 12, a
    // distance of 6 adds 0.75 * 0.4 = 0.3.
    slot.score = (1 - distance / (2 * farthest)) * 0.4f + sizeAgreement * 0.3f +
                 (horizontal.score + vertical.score) * 0.5f * 0.3f;
    slot.position = {horizontal.centers[0], vertical.centers[0]};
    slot.moduleSize = (horizontal.moduleSize + vertical.moduleSize) * 0.5f;
    slot.horizontal = horizontal;
    slot.vertical = vertical;
    slot.state = FinderCornerSlot::kRefined;
    return true;
}

}  // namespace matrixcore::qrcode
