#include "oned/postal/two_track_pharmacode.h"

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <utility>

#include "oned/codes/pharmacode_widths.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

constexpr int kLowerTrack = 1, kUpperTrack = 2, kBothTracks = 3;

struct TrackBar {
    int centre = 0;  // ten-thousandths of the line
    int state = 0;
};

std::vector<TrackBar> BarsOfTrack(const ScanRuns& line, int track) {
    std::vector<TrackBar> bars;
    for (const SegmentInfo& run : line) {
        if (IsBar(run)) bars.push_back({run.finerStart + run.finerLength / 2, track});
    }
    return bars;
}

// The bars of two lines, one through either track. Together they lack none: the centres of neighbours stand one pitch
// apart, however much the ink has spread.
class TwoTracks {
public:
    TwoTracks(const ScanRuns& upper, const ScanRuns& lower) {
        std::vector<TrackBar> bars = BarsOfTrack(upper, kUpperTrack);
        const std::vector<TrackBar> lowerBars = BarsOfTrack(lower, kLowerTrack);
        bars.insert(bars.end(), lowerBars.begin(), lowerBars.end());
        std::sort(bars.begin(), bars.end(), [](const auto& a, const auto& b) { return a.centre < b.centre; });
        for (size_t i = 1; i < bars.size(); ++i) mPitch = std::max(mPitch, bars[i].centre - bars[i - 1].centre);
        for (const TrackBar& bar : bars) Add(bar);
    }

    const std::vector<int>& GetStates() const { return mStates; }  // from left to right
    bool AreEven() const { return mIsEven; }
    bool IsAtOnePlace(int a, int b) const { return std::abs(a - b) < kOnePlace * mPitch; }

    bool HasBarsOfWidth(int width) const {
        constexpr double kNarrowest = 0.3, kWidest = 0.8;  // half of the pitch where ink doesn't spread
        return width >= kNarrowest * mPitch && width <= kWidest * mPitch;
    }
    bool StandsFree(const ScanRuns& line) const {
        constexpr double kLeastPaper = 0.5;
        return !line.empty() && !IsBar(line.front()) && !IsBar(line.back()) &&
               std::min(line.front().finerLength, line.back().finerLength) >= kLeastPaper * mPitch;
    }

private:
    static constexpr double kOnePlace = 0.3, kLeastDistance = 0.6;  // pitches

    void Add(const TrackBar& bar) {
        if (!mStates.empty() && IsAtOnePlace(bar.centre, mLastCentre)) {
            mIsEven = mIsEven && mStates.back() + bar.state == kBothTracks;
            mStates.back() = kBothTracks;
            return;
        }
        if (!mStates.empty() && bar.centre - mLastCentre < kLeastDistance * mPitch) mIsEven = false;
        mStates.push_back(bar.state);
        mLastCentre = bar.centre;
    }

    std::vector<int> mStates;
    int mPitch = 0, mLastCentre = 0;
    bool mIsEven = true;
};

std::vector<int> PixelWidthsOfBars(const ScanRuns& upper, const ScanRuns& lower) {
    std::vector<int> widths;
    for (const ScanRuns* line : {&upper, &lower}) {
        for (const SegmentInfo& run : *line) {
            if (IsBar(run)) widths.push_back(run.length);
        }
    }
    return widths;
}

// Letters change from line to line, the bars of a track don't.
bool HasSameBars(const TwoTracks& tracks, const ScanRuns& inner, const ScanRuns& outer) {
    const std::vector<TrackBar> innerBars = BarsOfTrack(inner, 0), outerBars = BarsOfTrack(outer, 0);
    return std::equal(innerBars.begin(), innerBars.end(), outerBars.begin(), outerBars.end(),
                      [&](const TrackBar& a, const TrackBar& b) { return tracks.IsAtOnePlace(a.centre, b.centre); });
}

// Fences and words like "hill" stand as evenly, but hardly a bar of theirs differs from the others.
bool LookLikeLetters(const std::vector<int>& states) {
    constexpr std::ptrdiff_t kFewestOthers = 2;
    int changes = 0;
    for (size_t i = 1; i < states.size(); ++i) changes += states[i] != states[i - 1];
    std::ptrdiff_t most = 0;
    for (const int state : {kLowerTrack, kUpperTrack, kBothTracks}) {
        most = std::max(most, std::count(states.begin(), states.end(), state));
    }
    return changes < 2 || std::ssize(states) - most < kFewestOthers;
}

// States of the bars from left to right; none when the lines don't show two tracks.
std::vector<int> ReadTwoTracks(const MultiStateScanLines& lines, int barWidth) {
    constexpr size_t kFewestBars = 3, kMostBars = 16;
    constexpr double kSpreadOfBars = 0.75;  // blur makes bars of one track thinner than those of both
    const auto& [outerUpper, upper, lower, outerLower] = lines;
    const TwoTracks tracks(upper, lower);
    const std::vector<int>& states = tracks.GetStates();
    if (!tracks.AreEven() || states.size() < kFewestBars || states.size() > kMostBars) return {};
    if (!tracks.HasBarsOfWidth(barWidth) || !AreEquallyWide(PixelWidthsOfBars(upper, lower), kSpreadOfBars)) return {};
    if (!std::all_of(lines.begin(), lines.end(), [&](const ScanRuns& line) { return tracks.StandsFree(line); })) {
        return {};
    }
    if (!HasSameBars(tracks, upper, outerUpper) || !HasSameBars(tracks, lower, outerLower)) return {};
    return states;
}

// Pieces of POSTNET and PLANET codes: all bars stand on one line. Few pharmacodes of some length do.
bool LookLikePostalBars(const std::vector<int>& states) {
    constexpr size_t kFewestBars = 8;
    const auto lacks = [&](int state) { return std::find(states.begin(), states.end(), state) == states.end(); };
    return states.size() >= kFewestBars && (lacks(kLowerTrack) || lacks(kUpperTrack));
}

bool AreAlike(const std::vector<int>& states) {
    return std::adjacent_find(states.begin(), states.end(), std::not_equal_to<>()) == states.end();
}

}  // namespace

OVRef<matrixcore::Result> LVXTwoTrackPharmaCodeDecoder::Decode() {
    constexpr int kFewestRows = 15;
    constexpr float kLeastModule = 1.6f;
    if (!IsWanted(BF_PHARMACODE_TWO_TRACK) || !image || image->GetRows() < kFewestRows) return {};
    if (!(codeArea->moduleSize >= kLeastModule)) return {};
    std::vector<int> states = ReadTwoTracks(*scanLines, moduleWidth);
    if (AreAlike(states)) return {};
    if (!hints->readsShortPharmacodes && (LookLikeLetters(states) || LookLikePostalBars(states))) return {};
    for (const int inner : {1, 2}) {
        for (const SegmentInfo& run : (*scanLines)[inner]) {
            if (IsBar(run)) confidences.push_back(ScoreBarWidth(run.finerLength, moduleWidth));
        }
    }
    const OVRef<matrixcore::Result> result = BuildTwoTrackPharmaResult(states, false);
    // Nothing tells which way up the code stands.
    std::reverse(states.begin(), states.end());
    for (int& state : states) state = state == kBothTracks ? state : kBothTracks - state;
    result->setAttachedObjects({BuildTwoTrackPharmaResult(states, true)});
    return result;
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
