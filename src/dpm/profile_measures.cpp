#include "dpm/profile_measures.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numeric>

#include "dpm/mark_statistics.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

// Mean difference between the largest and the smallest `count` values; 0 for none.
double CalcExtremeDifference(const std::vector<double>& sorted, size_t count) {
    double sum = 0;
    for (size_t i = 0; i < count; ++i) sum += sorted[sorted.size() - 1 - i] - sorted[i];
    return count == 0 ? 0 : sum / count;
}

double MeanOf(std::vector<double>::const_iterator first, std::vector<double>::const_iterator end) {
    return first == end ? 0 : std::accumulate(first, end, 0.0) / (end - first);
}

std::vector<double> ValuesAt(const std::vector<double>& values, const std::vector<int>& positions) {
    std::vector<double> chosen;
    chosen.reserve(positions.size());
    for (int position : positions) chosen.push_back(values[position]);
    return chosen;
}

bool IsContrasted(const ValuesContrast& values, const ContrastLimits& limits) {
    const float sureDeviation = limits.deviation == 0 ? 1000 : 1.5f * limits.deviation;
    return ((values.twoClass >= limits.twoClass || values.deviation >= sureDeviation) &&
            values.deviation >= limits.deviation) ||
           values.extreme >= limits.extreme;
}

bool IsFlat(const ValuesContrast& values, const ContrastLimits& limits) {
    return (values.twoClass < limits.twoClass || values.deviation < limits.deviation) &&
           values.extreme < limits.extreme;
}

}  // namespace

ScanLineContrast MeasureScanLineContrast(const OVMatrix& grey, int axis, int position, int first, int last) {
    constexpr float kLeastProminence = 5;
    const int length = axis == 1 ? grey.GetCols() : grey.GetRows();
    if (position < 0 || position >= (axis == 1 ? grey.GetRows() : grey.GetCols())) return {};
    std::vector<double> levels;
    for (int i = std::max(first, 0); i <= std::min(last, length - 1); ++i) {
        levels.push_back(axis == 1 ? grey.ptr(position)[i] : grey.ptr(i)[position]);
    }
    const MeanAndDeviation all = CalcMeanAndStdDev(levels);
    std::vector<double> sorted = levels;
    std::sort(sorted.begin(), sorted.end());
    const float prominence =
        std::max(kLeastProminence, static_cast<float>(0.6 * CalcExtremeDifference(sorted, sorted.size() / 4)));
    const ProfileExtremes extremes = FindProfilePeaksAndValleys(levels, prominence, 2);
    return {all.deviation,
            std::abs(CalcMeanAndStdDev(ValuesAt(levels, extremes.peaks)).mean -
                     CalcMeanAndStdDev(ValuesAt(levels, extremes.valleys)).mean),
            all.mean};
}

ValuesContrast MeasureValuesContrast(const std::vector<double>& values) {
    std::vector<double> sorted = values;
    std::sort(sorted.begin(), sorted.end());
    const size_t fifth = sorted.size() / 5;
    const double extreme = CalcExtremeDifference(sorted, fifth);
    const ProfileExtremes extremes =
        FindProfilePeaksAndValleys(values, static_cast<float>(std::max(3.0, 0.2 * extreme)), 2);
    const std::vector<double> peaks = ValuesAt(values, extremes.peaks), valleys = ValuesAt(values, extremes.valleys);

    double peakLevel = MeanOf(sorted.end() - fifth, sorted.end()), highest = peakLevel;
    double valleyLevel = MeanOf(sorted.begin(), sorted.begin() + fifth), lowest = valleyLevel;
    if (!peaks.empty()) {
        peakLevel = MeanOf(peaks.begin(), peaks.end());
        highest = *std::max_element(peaks.begin(), peaks.end());
    }
    if (!valleys.empty()) {
        valleyLevel = MeanOf(valleys.begin(), valleys.end());
        lowest = *std::min_element(valleys.begin(), valleys.end());
    }
    return {static_cast<float>(std::abs(peakLevel - valleyLevel)), static_cast<float>(highest - lowest),
            CalcMeanAndStdDev(values).deviation, static_cast<float>(extreme)};
}

std::vector<double> ReadGreyLevels(const OVMatrix& grey, const OV_LineSegmentEnhanced& line) {
    std::vector<OVPoint_<int>> pixels;
    line.Pixelate(pixels);
    std::vector<double> levels;
    levels.reserve(pixels.size());
    for (const OVPoint_<int>& p : pixels) {
        if (grey.isValidPoint(p)) levels.push_back(grey.ptr(p.y)[p.x]);
    }
    return levels;
}

int StepUntilContrastChange(const OVMatrix& grey, OV_LineSegmentEnhanced& probe, int steps, int direction,
                            const ContrastLimits& limits) {
    bool beganFlat = true;
    int lastFlat = -1;
    for (int i = 0; i < steps; ++i) {
        probe.TranslateBasedOnDirection(direction, 1);
        if (probe.IsOutOfBounds(grey.GetCols(), grey.GetRows())) return 0;
        const bool isContrasted = IsContrasted(MeasureValuesContrast(ReadGreyLevels(grey, probe)), limits);
        if (i == 0) beganFlat = !isContrasted;
        if (beganFlat && isContrasted) return i;
        if (!beganFlat && isContrasted && lastFlat >= 0) break;
        if (!isContrasted) lastFlat = i;
    }
    return beganFlat ? steps : lastFlat + 1;
}

int StepUntilFlat(const OVMatrix& grey, OV_LineSegmentEnhanced& probe, int steps, int direction,
                  const ContrastLimits& limits) {
    for (int i = 0; i < steps; ++i) {
        probe.TranslateBasedOnDirection(direction, 1);
        if (probe.IsOutOfBounds(grey.GetCols(), grey.GetRows())) return 0;
        if (IsFlat(MeasureValuesContrast(ReadGreyLevels(grey, probe)), limits)) return -(i + 1);
    }
    return 0;
}

ValuesContrast MeasureBestInteriorLine(const OVMatrix& grey, const ModuleStrip& strip, int startShift, int endShift,
                                       int axis) {
    ValuesContrast best;
    for (double share : {0.5, 0.25, 0.75}) {
        OV_LineSegmentEnhanced line = LineWithin(strip, share);
        ShiftLine(line, axis, startShift, endShift);
        if (line.IsOutOfBounds(grey.GetCols(), grey.GetRows())) break;
        const ValuesContrast contrast = MeasureValuesContrast(ReadGreyLevels(grey, line));
        if (contrast.deviation > best.deviation) best = contrast;
    }
    return best;
}

void RefineStripEnds(const OVMatrix& grey, ModuleStrip& strip, int axis, const std::pair<float, float>& pitch) {
    constexpr int kNarrow = 6;  // pixels
    constexpr float kMostDifference = 1.25f;
    const ValuesContrast inside = MeasureBestInteriorLine(grey, strip, 0, 0, axis);
    const ContrastLimits limits{0.5f * inside.twoClass, 0.5f * inside.deviation, 0.55f * inside.extreme};
    const ContrastLimits flatLimits{0.55f * inside.twoClass, 0.55f * inside.deviation, 0.55f * inside.extreme};
    const int towardHigher = axis == 0 ? LSTD_LARGER_X : LSTD_LARGER_Y;
    const int towardLower = axis == 0 ? LSTD_SMALLER_X : LSTD_SMALLER_Y;
    const float pitches[2] = {pitch.first, pitch.second};
    int widths[2];
    for (int end = 0; end < 2; ++end) {
        widths[end] = strip.trailingLine.GetVertex(end)[axis] - strip.leadingLine.GetVertex(end)[axis];
    }

    const auto findShift = [&](const OV_LineSegmentEnhanced& line, int end, int inward, int outward) {
        const int steps = widths[end] < kNarrow ? 0 : widths[end] == kNarrow ? 1 : 2;
        OV_LineSegmentEnhanced probe = line;
        const int shift = StepUntilContrastChange(grey, probe, steps, inward, limits);
        return shift != 0 ? shift : StepUntilFlat(grey, probe, pitches[end] > kNarrow ? 2 : 1, outward, flatLimits);
    };
    OV_LineSegmentEnhanced &leading = strip.leadingLine, &trailing = strip.trailingLine;
    for (int end = 0; end < 2; ++end) {
        const int shift = findShift(leading, end, towardHigher, towardLower);
        ShiftLine(leading, axis, end == 0 ? shift : 0, end == 1 ? shift : 0);
    }
    for (int end = 0; end < 2; ++end) {
        const int shift = -findShift(trailing, end, towardLower, towardHigher);
        ShiftLine(trailing, axis, end == 0 ? shift : 0, end == 1 ? shift : 0);
    }
    for (int end = 0; end < 2; ++end) {
        const float width = static_cast<float>(widths[end]);
        if (!(std::max(width, pitches[end]) > kMostDifference * std::min(width, pitches[end])) ||
            MathUtils::truncate(width - pitches[end]) <= 2) {
            continue;
        }
        ShiftLine(leading, axis, end == 0, end == 1);
        ShiftLine(trailing, axis, end == 0 ? -1 : 0, end == 1 ? -1 : 0);
    }
}

void EstimateLocalStripPitch(const std::vector<ModuleStrip>& strips, int axis, bool atEnd,
                             std::pair<float, float>& pitch) {
    constexpr int kMostSamples = 6;
    constexpr float kMostRatio = 1.8f, kMostPixels = 20;
    const int count = static_cast<int>(strips.size());
    float startSum = 0, endSum = 0;
    int samples = 0;
    const auto accepts = [&](float distance, float sum) {
        if (samples == 0) return true;
        const float mean = sum / samples;
        return !(distance / mean > kMostRatio) && std::abs(distance - mean) <= kMostPixels;
    };
    const int pairs = atEnd ? count - 1 : count - 2;  // the last strip is left to the other end
    for (int i = 0; i < pairs && samples < kMostSamples; ++i) {
        const ModuleStrip& lower = strips[atEnd ? count - 2 - i : i];
        const ModuleStrip& higher = strips[atEnd ? count - 1 - i : i + 1];
        for (auto line : {&ModuleStrip::leadingLine, &ModuleStrip::trailingLine}) {
            const float atStarts =
                static_cast<float>((higher.*line).GetStartPoint()[axis] - (lower.*line).GetStartPoint()[axis]);
            const float atEnds =
                static_cast<float>((higher.*line).GetEndPoint()[axis] - (lower.*line).GetEndPoint()[axis]);
            if (i > 0 && (!accepts(atStarts, startSum) || !accepts(atEnds, endSum))) break;
            startSum += atStarts;
            endSum += atEnds;
            ++samples;
        }
    }
    if (samples > 0) pitch = {startSum / samples, endSum / samples};
}

ProfileValleyStep ClassifyFirstValleyStep(const std::vector<double>& profile, ProfileExtremes& extremes,
                                          float contrast) {
    const int tolerance = MathUtils::truncate(std::max(5.0, 0.2 * contrast));
    std::vector<int>&peaks = extremes.peaks, &valleys = extremes.valleys;
    if (valleys[0] < peaks[0]) {
        peaks.insert(peaks.begin(),
                     static_cast<int>(std::max_element(profile.begin(), profile.begin() + 3) - profile.begin()));
    }
    ProfileValleyStep step;
    step.firstPosition = valleys[0];
    if (valleys[0] <= peaks[0] || valleys[0] >= peaks[1]) return step;
    const double between = profile[peaks[1]];
    if (between > profile[peaks[0]] - tolerance || between > profile[peaks[2]] - tolerance) return step;
    step.isStrip = true;
    step.secondPosition = valleys[1];
    step.isSecondDarker = profile[valleys[1]] <= profile[valleys[0]];
    step.nextValleyIndex = 1;
    return step;
}

bool ClassifyValleyStep(const std::vector<double>& profile, const ProfileExtremes& extremes, int valleyIndex,
                        float contrast, ProfileValleyStep& step) {
    const double tolerance = std::max(5.0, 0.16 * contrast);
    const std::vector<int>&peaks = extremes.peaks, &valleys = extremes.valleys;
    const int after =
        static_cast<int>(std::upper_bound(peaks.begin(), peaks.end(), valleys[valleyIndex]) - peaks.begin());
    const int before = after - 1, peakCount = static_cast<int>(peaks.size());
    if (before < 0 || after >= peakCount) return false;

    step = {};
    step.firstPosition = valleys[valleyIndex];
    const double levelBefore = profile[peaks[before]], levelAfter = profile[peaks[after]];
    if (std::abs(levelBefore - levelAfter) < tolerance) return true;
    const bool isAfterHigher = levelBefore <= levelAfter;
    const int beyond = isAfterHigher ? after + 1 : before - 1;
    if (beyond < 0 || beyond >= peakCount) return false;
    if (profile[peaks[beyond]] < std::min(levelBefore, levelAfter) + tolerance) return true;

    const int first = isAfterHigher ? valleyIndex : valleyIndex - 1;
    if (first < 0 || first + 1 >= static_cast<int>(valleys.size())) return false;
    step.isStrip = true;
    step.firstPosition = valleys[first];
    step.secondPosition = valleys[first + 1];
    step.isSecondDarker = profile[step.secondPosition] <= profile[step.firstPosition];
    step.nextValleyIndex = first + 1;
    return true;
}

void ExtendStripToContrastEdge(const OVMatrix& grey, ProfileValleyStep& step, int axis, const PointsExtent& code,
                               int pitch) {
    if (!step.isStrip) return;
    const int width = step.secondPosition - step.firstPosition, offset = code.Low(axis);
    const int steps = MathUtils::truncate(std::max(2.0, std::min<double>(width, 0.8 * (pitch - width))));
    const auto measure = [&](int position) {
        return MeasureScanLineContrast(grey, axis, position + offset, code.Low(1 - axis), code.High(1 - axis));
    };
    const ScanLineContrast first = measure(step.firstPosition), second = measure(step.secondPosition);
    const float leastDeviation = std::max(25.0f, 0.3f * (first.deviation + second.deviation));
    const float leastContrast = std::max(30.0f, 0.3f * (first.twoClass + second.twoClass));
    const auto extend = [&](int position, int direction) {
        for (int i = 1; i <= steps; ++i) {
            const ScanLineContrast line = measure(position + direction * i);
            if (line.deviation < leastDeviation || line.twoClass < leastContrast) return position + direction * i;
        }
        return position + direction * steps;
    };
    step.firstPosition = extend(step.firstPosition, -1);
    step.secondPosition = extend(step.secondPosition, 1);
}

std::vector<std::vector<int>> GroupRegularPositions(const std::vector<int>& positions, int lowest, int highest) {
    constexpr double kMostPixels = 2, kMostRatio = 1.28;
    const size_t leastLength = std::max(4, MathUtils::round(0.4f * positions.size()));
    std::vector<std::vector<int>> groups;
    std::vector<int> run;
    double spacing = 0;  // mean of the run
    const auto keep = [&] {
        if (run.size() >= leastLength) groups.push_back(run);
    };
    for (int position : positions) {
        if (position < lowest || position > highest) continue;
        if (!run.empty()) {
            const double distance = position - run.back();
            const bool fits = run.size() == 1 || std::abs(distance - spacing) <= kMostPixels ||
                              std::max(distance, spacing) < kMostRatio * std::min(distance, spacing);
            if (!fits) {
                keep();
                run = {run.back()};
            }
            const double spacings = static_cast<double>(run.size());
            spacing = ((spacings - 1) * spacing + distance) / spacings;
        }
        run.push_back(position);
    }
    keep();
    return groups;
}

std::vector<int> ChooseMidpointPositions(const OVMatrix& grey, const std::vector<int>& positions, int axis,
                                         const PointsExtent& code) {
    constexpr float kLeastDifference = 20;
    std::vector<int> middles;
    for (size_t i = 1; i < positions.size(); ++i) middles.push_back((positions[i - 1] + positions[i]) / 2);
    if (middles.empty()) return {};
    const auto measure = [&](const std::vector<int>& lines) {
        std::vector<float> deviations, contrasts;
        for (int position : lines) {
            const ScanLineContrast line =
                MeasureScanLineContrast(grey, axis, position + code.Low(axis), code.Low(1 - axis), code.High(1 - axis));
            deviations.push_back(line.deviation);
            contrasts.push_back(line.twoClass);
        }
        return std::pair(CalcLeadingPartMean(deviations), CalcLeadingPartMean(contrasts));
    };
    const auto atPositions = measure(positions), atMiddles = measure(middles);
    const bool isBetter =
        atPositions.first > atMiddles.first && atPositions.second - atMiddles.second > kLeastDifference;
    return isBetter ? middles : std::vector<int>();
}

}  // namespace orvane::lvx
