#include "oned/postal/two_track_pharmacode.h"

#include <algorithm>

#include "oned/codes/pharmacode_widths.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

constexpr int kLowerTrack = 1, kUpperTrack = 2, kBothTracks = 3;

// Bars of the line that reach into the gap of the other one.
int CountBarsWithin(const ScanRuns& line, int from, int to) {
    int count = 0;
    for (const SegmentInfo& run : line) {
        if (!IsBar(run)) continue;
        if (run.finerStart > to) break;
        if (run.finerStart < to && EndOf(run) - 1 > from) ++count;
    }
    return count;
}

// Bars and spaces are one module wide: an odd number of modules lies between two bars, every other one is a bar.
int CountBarsMissingInGap(int length, int moduleWidth) { return length / (2 * moduleWidth); }

// Whether the line has bars that the other one lacks; empty when it isn't one of a code with two tracks.
std::optional<bool> HasOwnBars(int moduleWidth, const ScanRuns& line, const ScanRuns& other) {
    constexpr int kMostNarrowBars = 2, kManyBars = 3;
    const double half = 0.5 * moduleWidth;
    const int narrowest = static_cast<int>(half), widestSpace = static_cast<int>(2.5 * moduleWidth);
    bool hasOwnBars = false;
    int narrowBars = 0;
    size_t cursor = 0;
    for (size_t i = 1; i + 1 < line.size(); ++i) {
        const SegmentInfo& run = line[i];
        const int from = static_cast<int>(run.finerStart + half), to = static_cast<int>(EndOf(run) - 1 - half);
        if (IsBar(run)) {
            if (run.finerLength > 2 * moduleWidth) return {};
            if (run.finerLength < narrowest) ++narrowBars;
            int score = 0;
            if (!MeasureBarCoverage(from, to, other, cursor, score)) hasOwnBars = true;
        } else if (run.finerLength > widestSpace) {
            const int expected = CountBarsMissingInGap(run.finerLength, moduleWidth);
            const int count = CountBarsWithin(other, from, to);
            if (count != expected && (count < kManyBars || count != expected + 1)) return {};
            hasOwnBars = true;
        }
    }
    return narrowBars > kMostNarrowBars ? std::optional<bool>() : hasOwnBars;
}

}  // namespace

std::optional<TwoTrackLines> CheckTwoTrackLines(int moduleWidth, const ScanRuns& first, const ScanRuns& second) {
    if (moduleWidth <= 0) return {};
    const std::optional<bool> ofFirst = HasOwnBars(moduleWidth, first, second);
    if (!ofFirst) return {};
    const std::optional<bool> ofSecond = HasOwnBars(moduleWidth, second, first);
    if (!ofSecond) return {};
    return TwoTrackLines{*ofFirst, *ofSecond};
}

OVRef<matrixcore::Result> LVXTwoTrackPharmaCodeDecoder::Decode() {
    constexpr int kFewestRows = 15;
    constexpr size_t kFewestBars = 3, kMostBars = 35;
    constexpr float kLeastModule = 1.6f;
    if (!IsWanted(BF_PHARMACODE_TWO_TRACK) || !image || image->GetRows() < kFewestRows) return {};
    const auto lines = CheckTwoTrackLines(moduleWidth, (*scanLines)[1], (*scanLines)[2]);
    if (!lines || (!lines->firstHasOwnBars && !lines->secondHasOwnBars && !forcesTwoTrack)) return {};

    std::vector<int> states;
    if (!ReadBars(states) || states.size() < kFewestBars || states.size() > kMostBars) return {};
    if (!(codeArea->moduleSize >= kLeastModule)) return {};
    const OVRef<matrixcore::Result> result = BuildTwoTrackPharmaResult(states, false);
    // Nothing tells which way up the code stands.
    std::reverse(states.begin(), states.end());
    for (int& state : states) state = state == kBothTracks ? state : kBothTracks - state;
    result->setAttachedObjects({BuildTwoTrackPharmaResult(states, true)});
    return result;
}

bool LVXTwoTrackPharmaCodeDecoder::ReadBars(std::vector<int>& states) {
    const ScanRuns &upper = (*scanLines)[1], &lower = (*scanLines)[2], &lowest = (*scanLines)[3];
    const double half = 0.5 * moduleWidth;
    std::vector<int> widths;
    size_t cursor = 0;
    for (const SegmentInfo& run : upper) {
        const int from = static_cast<int>(run.finerStart + half), to = static_cast<int>(EndOf(run) - 1 - half);
        if (IsBar(run)) {
            int score = 0;
            const bool isInBoth = MeasureBarCoverage(from, to, lowest, cursor, score);
            const int confidence = ScoreBarWidth(run.finerLength, moduleWidth);
            if (score < 1 && confidence < 1) return false;
            states.push_back(isInBoth ? kBothTracks : kUpperTrack);
            widths.push_back(run.length);
            confidences.push_back(confidence);
        } else if (run.finerLength > 2 * moduleWidth) {
            for (const SegmentInfo& bar : lower) {
                if (bar.finerStart > to) break;
                if (!IsBar(bar) || bar.finerLength <= 0.6 * moduleWidth || bar.finerStart >= to || EndOf(bar) <= from) {
                    continue;
                }
                states.push_back(kLowerTrack);
                widths.push_back(bar.length);
                confidences.push_back(ScoreBarWidth(bar.finerLength, moduleWidth));
            }
        }
    }
    constexpr double kSpreadOfBars = 0.75;  // blur makes bars of one track thinner than those of both
    return AreEquallyWide(widths, kSpreadOfBars);
}

OVRef<matrixcore::Result> LVXTwoTrackPharmaCodeDecoder::BuildTwoTrackPharmaResult(const std::vector<int>& states,
                                                                                  bool isUpsideDown) const {
    int64_t value = 0;
    for (const int state : states) value = value * 3 + state;
    const std::string text = std::to_string(value);
    return MakeResult({text, BF_PHARMACODE_TWO_TRACK, isUpsideDown}, text, GetCornersOfArea(isUpsideDown), states,
                      false);
}

}  // namespace orvane::lvx
