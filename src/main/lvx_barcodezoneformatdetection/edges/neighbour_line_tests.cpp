#include "main/lvx_barcodezoneformatdetection/edges/neighbour_line_tests.h"

#include <algorithm>
#include <array>

#include "pipeline/format_groups.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovlog.h"

namespace orvane::lvx {
namespace {

using Probe = BdProbeLineWithNeighbour;

constexpr double kInkOfCode = 0.2;  // share of a line, or of a part of it

OuterInk InkOnHalvesOf(const NeighbourRecord& record) {
    return {record.firstHalfRatio > kInkOfCode, record.secondHalfRatio > kInkOfCode};
}

std::array<int, 3> InkOfThirds(const NeighbourRecord& record) {
    return {record.firstThirdInk, record.middleThirdInk, record.lastThirdInk};
}

// Ink in one place is a speck or another object; a code shows it all along the line.
bool HasSpreadWhite(const Probe& probe, const NeighbourRecord& record, int& denseThirds) {
    const int middleThird = probe.GetMiddleThirdLength();
    const int least = MathUtils::truncate(kInkOfCode * middleThird);
    std::array<int, 3> thirds = InkOfThirds(record);
    int thirdsWithExcess = 0, largestExcess = 0;
    for (int ink : thirds) {
        const int excess = ink - least;
        if (excess <= 0) continue;
        ++thirdsWithExcess;
        largestExcess = std::max(largestExcess, excess);
        const bool isFew = excess < 10 && excess < 0.25 * middleThird;
        denseThirds += excess >= least && !isFew && excess >= 0.05 * middleThird;
    }
    if (thirdsWithExcess >= 2 && largestExcess >= 0.1 * middleThird) return true;
    if (record.ink <= 0.1 * probe.GetPixelCount()) return false;
    std::sort(thirds.begin(), thirds.end());
    return thirds[1] > 0.3 * thirds[2];
}

bool HasInkNextToLine(Probe& probe, OuterInk& halves) {
    int denseThirds = 0;
    const double enoughInk = kInkOfCode * probe.GetPixelCount();
    if (!HasSpreadWhite(probe, probe.GetRecord(Probe::kOneOutside), denseThirds)) return false;
    if (denseThirds < 2 && probe.GetRecord(Probe::kOneOutside).ink <= enoughInk) {
        probe.MarkNeeded(Probe::kTwoOutside);
        probe.ComputeNeededRecords();
        const NeighbourRecord& second = probe.GetRecord(Probe::kTwoOutside);
        const int least = MathUtils::truncate(kInkOfCode * probe.GetMiddleThirdLength());
        const std::array<int, 3> thirds = InkOfThirds(second);
        const auto inkyThirds = std::count_if(thirds.begin(), thirds.end(), [=](int ink) { return ink > least; });
        if (second.ink <= enoughInk && inkyThirds < 2) return false;
    }
    halves = InkOnHalvesOf(probe.GetRecord(Probe::kOneOutside));
    if (!halves.IsOnBothHalves()) halves = InkOnHalvesOf(probe.GetRecord(Probe::kTwoOutside));
    return true;
}

bool HasInkAtWidth(const Probe& probe, uint32_t groups) {
    const NeighbourRecord& record = probe.GetRecord(probe.GetWidthIndex());
    double halfShare = kInkOfCode, lineShare = kInkOfCode;
    int denseThirds = 0;
    if (!HasSpreadWhite(probe, record, denseThirds) && groups == BFG_DATAMATRIX) {
        halfShare = 0.35;
        lineShare = 0.4;
    }
    return record.firstHalfInk > halfShare * probe.GetFirstHalfLength() ||
           record.secondHalfInk > halfShare * probe.GetSecondHalfLength() ||
           record.firstHalfInk + record.secondHalfInk > lineShare * probe.GetPixelCount();
}

// Ink anywhere between the line and the width, whichever row of modules it belongs to.
bool HasInkUpToWidth(Probe& probe, OuterInk& halves) {
    constexpr int kMostLines = 5;
    constexpr double kEnoughInk = 0.4;
    const int width = probe.GetWidth(), step = std::max(2, width / 5);
    std::vector<int> records;
    for (int offset = 1; offset < width && records.size() + 1 < kMostLines; offset += step) {
        records.push_back(probe.GetRecordIndex(offset));
    }
    records.push_back(probe.GetRecordIndex(width));
    const NeighbourRecord band = probe.MeasureBand(records);
    const bool hasInk = band.firstHalfInk > kEnoughInk * probe.GetFirstHalfLength() ||
                        band.secondHalfInk > kEnoughInk * probe.GetSecondHalfLength() ||
                        band.firstHalfInk + band.secondHalfInk > kEnoughInk * probe.GetPixelCount();
    if (hasInk) halves = InkOnHalvesOf(band);
    return hasInk;
}

// -1 without a record that has runs.
int MeanRunCount(const Probe& probe, std::initializer_list<int> records) {
    int sum = 0, count = 0;
    for (int index : records) {
        const int runs = probe.GetRecord(index).runCount;
        if (runs < 0) continue;
        sum += runs;
        ++count;
    }
    return count > 0 ? sum / count : -1;
}

}  // namespace

bool IsInsideCode(Probe& probe, uint32_t groups, OuterInk* halves) {
    probe.MarkNeeded(Probe::kOneOutside);
    probe.MarkNeeded(probe.GetWidthIndex());
    probe.ComputeNeededRecords();

    OuterInk found;
    bool isInside = HasInkNextToLine(probe, found);
    const auto isSettled = [&] { return isInside && (!halves || found.IsOnBothHalves()); };
    if (!isSettled() && probe.GetWidth() > 1) {
        if (isInside || HasInkAtWidth(probe, groups)) {
            isInside = true;
            found = InkOnHalvesOf(probe.GetRecord(probe.GetWidthIndex()));
        }
    }
    constexpr int kLeastWidthOfBand = 4;
    if (!isSettled() && probe.GetWidth() >= kLeastWidthOfBand) isInside = HasInkUpToWidth(probe, found) || isInside;
    if (halves) *halves = found;
    return isInside;
}

bool IsOuterBusier(Probe& probe) {
    constexpr double kBusier = 1.7;
    constexpr int kLinesBeyond = 8, kBusyLines = 4;
    const auto inner = {Probe::kTwoInside, Probe::kFourInside, Probe::kEightInside};
    const auto outer = {Probe::kTwoOutside, Probe::kFourOutside, Probe::kEightOutside};
    for (int index : inner) probe.MarkNeeded(index);
    for (int index : outer) probe.MarkNeeded(index);
    probe.ComputeNeededRecords();

    const auto runs = [&](int index) { return probe.GetRecord(index).runCount; };
    OVLog::m_instance.WriteTextLog(9, "whiteBlackChangeCount %d,%d,%d,%d,%d,%d", runs(Probe::kTwoInside),
                                   runs(Probe::kFourInside), runs(Probe::kEightInside), runs(Probe::kTwoOutside),
                                   runs(Probe::kFourOutside), runs(Probe::kEightOutside));
    const int innerRuns = MeanRunCount(probe, {Probe::kTwoInside, Probe::kFourInside, Probe::kEightInside});
    const int outerRuns = MeanRunCount(probe, {Probe::kTwoOutside, Probe::kFourOutside, Probe::kEightOutside});
    if (innerRuns < 1 || outerRuns <= kBusier * innerRuns) return false;

    float meanRun = 0;
    for (int index : inner) meanRun += probe.GetRecord(index).meanRunLength / 3;
    int busyLines = 0;
    for (int k = 0; k < kLinesBeyond; ++k) {
        const int record = probe.GetRecordIndex(MathUtils::truncate((k + 0.5) * meanRun));
        busyLines += probe.GetRecord(record).runCount > kBusier * innerRuns;
    }
    return busyLines > kBusyLines;
}

}  // namespace orvane::lvx
