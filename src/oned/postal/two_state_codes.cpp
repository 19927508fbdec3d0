#include "oned/postal/two_state_codes.h"

#include <algorithm>
#include <cmath>

#include "settings/barcode_format.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

constexpr int kUpperLine = 0, kLowerLine = 3;  // one crosses all bars, the other the tall ones
constexpr int kBarsOfDigit = 5;

// A tall bar with a whole digit behind it; a stray mark has none.
bool StartsCode(const BarStates& records, size_t index, int step, int tallBarsOfDigit) {
    if (records[index].state != 1) return false;
    int tall = 0;
    for (int i = 1; i <= kBarsOfDigit; ++i) tall += records[index + i * step].state;
    return tall == tallBarsOfDigit;
}

// The outermost tall bar that may begin the code, or end it with a step of -1, and others close behind, as the first
// may be a mark beside the code. Farther on a part of the code would pass for a shorter one.
std::vector<size_t> FindFrameBars(const BarStates& records, int step, int tallBarsOfDigit) {
    const size_t outermost = step > 0 ? 0 : records.size() - 1, middle = records.size() / 2;
    std::vector<size_t> bars;
    for (size_t i = outermost; i != middle; i += step) {
        if (!bars.empty() && i == bars[0] + kBarsOfDigit * step) break;
        if (StartsCode(records, i, step, tallBarsOfDigit)) bars.push_back(i);
    }
    if (bars.empty()) bars.push_back(outermost);
    return bars;
}

// The code between each of these that holds whole digits.
std::vector<BarStates> CutToFrame(const BarStates& records, int tallBarsOfDigit) {
    std::vector<BarStates> cuts;
    const std::vector<size_t> starts = FindFrameBars(records, 1, tallBarsOfDigit);
    for (const size_t last : FindFrameBars(records, -1, tallBarsOfDigit)) {
        for (const size_t first : starts) {
            if (last <= first + kBarsOfDigit || (last - first - 1) % kBarsOfDigit != 0) continue;
            cuts.emplace_back(records.begin() + static_cast<ptrdiff_t>(first),
                              records.begin() + static_cast<ptrdiff_t>(last) + 1);
        }
    }
    return cuts;
}

// Weights 7, 4, 2, 1, 0 of the two marks; 11 stands for 0.
int DigitOfMarks(int first, int second) {
    constexpr int kWeights[kBarsOfDigit] = {7, 4, 2, 1, 0};
    const int sum = kWeights[first] + kWeights[second];
    return sum == 11 ? 0 : sum;
}

bool HasLengthOf(uint64_t format, size_t digits) {
    if (format == BF_PLANET) return digits == 12 || digits == 14;
    return digits == 6 || digits == 7 || digits == 10 || digits == 12;
}

bool IsSound(uint64_t format, const std::string& text) {
    int sum = 0;
    for (const char digit : text) sum += digit - '0';
    return HasLengthOf(format, text.size()) && sum % 10 == 0;
}

ptrdiff_t CountTall(const BarStates& records) {
    return std::count_if(records.begin(), records.end(), [](const auto& record) { return record.state == 1; });
}

// Records for the bars of one line, by whether the other line meets them too.
BarStates CompareLines(const ScanRuns& allBars, const ScanRuns& tallBars, int barWidth) {
    BarStates records;
    size_t cursor = 0;
    for (const SegmentInfo& run : allBars) {
        if (!IsBar(run)) continue;
        int score = 0;
        const bool isTall = MeasureBarCoverage(run.finerStart, EndOf(run), tallBars, cursor, score);
        int confidence = ScoreBarWidth(run.finerLength + 1, barWidth);
        if (score > 0) confidence = (confidence + score) >> 1;
        records.push_back({isTall ? 1 : 0, isTall, false, confidence});
    }
    return records;
}

// Where bars lean, the tall ones don't stand above themselves any more, but both lines begin and end with the frame's.
ScanRuns LayOnFrame(ScanRuns tallBars, const ScanRuns& allBars) {
    const auto middlesOfEnds = [](const ScanRuns& line) {
        const auto first = std::find_if(line.begin(), line.end(), IsBar);
        const auto last = std::find_if(line.rbegin(), line.rend(), IsBar);
        if (first == line.end()) return std::pair(0.0, 0.0);
        return std::pair(first->finerStart + first->finerLength / 2.0, last->finerStart + last->finerLength / 2.0);
    };
    const std::pair<double, double> tall = middlesOfEnds(tallBars), all = middlesOfEnds(allBars);
    if (tall.second <= tall.first || all.second <= all.first) return tallBars;
    const double scale = (all.second - all.first) / (tall.second - tall.first);
    const auto move = [&](int place) {
        return static_cast<int>(std::lround(all.first + (place - tall.first) * scale));
    };
    for (SegmentInfo& run : tallBars) {
        const int end = move(EndOf(run));
        run.finerStart = move(run.finerStart);
        run.finerLength = end - run.finerStart;
    }
    return tallBars;
}

bool HasRunLongerThan(const ScanRuns& line, int length) {
    for (size_t i = 1; i + 1 < line.size(); ++i) {
        if (line[i].finerLength > length) return true;
    }
    return false;
}

}  // namespace

void LVXTwoStateBarcodeDecoder::ProbeLines() {
    constexpr size_t kFewestRuns = 11, kManyRuns = 50;
    constexpr int kWideRun = 20;  // bars
    ScanRuns &upper = (*scanLines)[kUpperLine], &lower = (*scanLines)[kLowerLine];
    const int angle = GetAngle(), height = image->GetRows();
    const bool leans = (angle >= 4 && angle < 177) || (angle >= 184 && angle < 357);
    const int quarter = height >> (leans ? 2 : 3);
    int upperRow = height / 2 - quarter, lowerRow = height / 2 + quarter;
    if (upper.size() < kFewestRuns) CollectScanLine(upperRow += quarter >> 1, upper);
    if (lower.size() < kFewestRuns) CollectScanLine(lowerRow -= quarter >> 1, lower);
    if (upper.size() == lower.size()) {
        if (upper.size() >= kManyRuns) {
            CollectScanLine(upperRow -= quarter >> 2, upper);
        } else {
            CollectScanLine(lowerRow += quarter >> 2, lower);
        }
    }
    const int widest = kWideRun * WidthOfMiddleBar(upper);
    if (HasRunLongerThan(upper, widest)) CollectScanLine(upperRow + (quarter >> 2), upper);
    if (HasRunLongerThan(lower, widest)) CollectScanLine(lowerRow - (quarter >> 2), lower);
}

OVRef<matrixcore::Result> LVXTwoStateBarcodeDecoder::Decode() {
    if (!image || image->empty()) return {};
    ProbeLines();
    const ScanRuns &upper = (*scanLines)[kUpperLine], &lower = (*scanLines)[kLowerLine];
    const int barWidth = upper.empty() ? 0 : MeanBarWidth(upper, upper.size() - 1);
    if (barWidth == 0) return {};
    const bool isUpsideDown = lower.size() <= upper.size();
    const ScanRuns &allBars = isUpsideDown ? upper : lower, &tallBars = isUpsideDown ? lower : upper;
    const auto decode = [&](BarStates records) {
        if (isUpsideDown) std::reverse(records.begin(), records.end());
        return DecodeStates(records, false, isUpsideDown, *scanLines);
    };
    if (const OVRef<matrixcore::Result> result = decode(CompareLines(allBars, tallBars, barWidth))) return result;
    // Unless each tall bar then stands above one bar, the lines end at different ones.
    const BarStates records = CompareLines(allBars, LayOnFrame(tallBars, allBars), barWidth);
    const bool areLaidWell = CountTall(records) == std::count_if(tallBars.begin(), tallBars.end(), IsBar);
    return areLaidWell ? decode(records) : OVRef<matrixcore::Result>();
}

OVRef<matrixcore::Result> LVXTwoStateBarcodeDecoder::DecodeWithBarGroups(const std::vector<OVPoint_<int>>& points) {
    MultiStateScanLines lines;
    ScanRuns &tallBars = lines[0], &allBars = lines[1];
    CollectScanLineBetween(points[0], points[1], allBars, true);
    CollectScanLineBetween(points[2], points[3], tallBars, true);
    const int barWidth = WidthOfMiddleBar(tallBars);
    if (barWidth == 0 || allBars.empty()) return {};
    const OV_LineSegmentEnhanced upward({allBars[0].startX, allBars[0].startY},
                                        {tallBars[0].startX, tallBars[0].startY});
    const bool isUpsideDown = upward.GetAngle(360) < 180;
    BarStates records = CompareLines(allBars, tallBars, barWidth);
    TrimStrayBarRecords(allBars, records, barWidth);
    if (isUpsideDown) std::reverse(records.begin(), records.end());
    return DecodeStates(records, true, isUpsideDown, lines);
}

OVRef<matrixcore::Result> LVXTwoStateBarcodeDecoder::DecodeStates(const BarStates& records, bool fromGroups,
                                                                  bool isUpsideDown, const MultiStateScanLines& lines) {
    constexpr size_t kFewestBars = 20;
    if (records.size() < kFewestBars) return {};
    const bool isPlanet = 2 * CountTall(records) > static_cast<ptrdiff_t>(records.size());
    MultiStateReading reading{{}, isPlanet ? BF_PLANET : BF_POSTNET, isUpsideDown};
    if (!IsWanted(reading.format)) return {};
    for (BarStates& code : CutToFrame(records, isPlanet ? 3 : 2)) {
        if (!DecodeFramed(code, reading)) continue;
        const OVQuadPoints corners =
            fromGroups ? GetCornersOfGroups(lines, isUpsideDown) : GetCornersOfArea(isUpsideDown);
        return MakeResult(reading, reading.text, corners, StatesOf(code), true);
    }
    return {};
}

// In the directions that the mirror mode allows.
bool LVXTwoStateBarcodeDecoder::DecodeFramed(BarStates& records, MultiStateReading& reading) {
    confidences.clear();
    const int mirrorMode = GetMirrorMode(reading.format);
    if (mirrorMode != MM_MIRROR && DecodeTwoStateDigits(records, reading.format, reading.text)) return true;
    if (mirrorMode == MM_NORMAL) return false;
    std::reverse(records.begin(), records.end());
    return DecodeTwoStateDigits(records, reading.format, reading.text);
}

bool LVXTwoStateBarcodeDecoder::DecodeTwoStateDigits(const BarStates& records, uint64_t format, std::string& text) {
    const int mark = format == BF_POSTNET ? 1 : 0;
    text.clear();
    for (size_t first = 1; first + kBarsOfDigit < records.size(); first += kBarsOfDigit) {
        std::vector<int> marks;
        int sum = 0, lowest = 100;
        for (int i = 0; i < kBarsOfDigit; ++i) {
            const BarStateRecord& record = records[first + i];
            if (record.state == mark) marks.push_back(i);
            sum += record.confidence;
            lowest = std::min(lowest, record.confidence);
        }
        // A damaged group must not pass for the end of a shorter code.
        if (marks.size() != 2) return false;
        confidences.push_back((sum / kBarsOfDigit + lowest) >> 1);
        text += static_cast<char>('0' + DigitOfMarks(marks[0], marks[1]));
    }
    return IsSound(format, text);
}

OVQuadPoints LVXTwoStateBarcodeDecoder::GetCornersOfGroups(const MultiStateScanLines& lines, bool isUpsideDown) const {
    const ScanRuns &upper = lines[isUpsideDown ? 1 : 0], &lower = lines[isUpsideDown ? 0 : 1], &allBars = lines[1];
    OVQuadPoints corners{
        OVPoint_<int>{upper.front().startX, upper.front().startY}, OVPoint_<int>{upper.back().endX, upper.back().endY},
        OVPoint_<int>{lower.back().endX, lower.back().endY}, OVPoint_<int>{lower.front().startX, lower.front().startY}};
    const auto firstBar = std::find_if(allBars.begin(), allBars.end(), IsBar);
    const auto lastBar = std::find_if(allBars.rbegin(), allBars.rend(), IsBar);
    const auto shift = [&corners](int corner, int dx, int dy) {
        corners[corner].x += dx;
        corners[corner].y += dy;
    };
    for (const int corner : {0, 3}) {
        shift(corner, firstBar->startX - allBars.front().startX, firstBar->startY - allBars.front().startY);
    }
    for (const int corner : {1, 2}) {
        shift(corner, lastBar->endX - allBars.back().endX, lastBar->endY - allBars.back().endY);
    }
    ExtendCorners(corners, static_cast<int>(upper.size()), static_cast<int>(lower.size()));
    return corners;
}

}  // namespace orvane::lvx
