/*
 * Sorts dots from successive scan lines into grid columns, relying on the checkerboard: dots of
 * one column lie an even number of lines apart, and dots on adjacent lines lie in different
 * columns. The first line opens a track for each of its dots; each later dot is compared with the
 * line before and then continues a track or opens a new one between its neighbours. Once all lines
 * are in, gaps between tracks are measured in modules and filled with empty columns. Any
 * contradiction gives an empty result.
 */
#include "matrix/dotcode/dotcode_tracks.h"

#include <algorithm>
#include <climits>
#include <cstdlib>

namespace orvane::lvx {
namespace {

bool IsEven(int value) { return value % 2 == 0; }

// The tracks beside a place, -1 without one.
struct Neighbours {
    int low = -1, high = -1;
};

class TrackBuilder {
public:
    TrackBuilder(const std::vector<int>& firstLine, float tolerance) : mTolerance(tolerance) {
        for (int place : firstLine) mTracks.push_back({{0, place}});
    }

    // Lines must come in order and places in ascending order, as the search for each dot starts at
    // the low neighbour of the one before. A line without dots passes, but the next line with dots
    // then finds no neighbours and fails.
    bool AddLine(int line, const std::vector<int>& places) {
        mLine = line;
        mIndex = -1;
        int previous = -1, start = 0;
        for (int place : places) {
            const Neighbours beside = FindNeighbourTracksOnLine(line - 1, place, start);
            const int nearest = ChooseNearer(beside, line - 1, place);
            if (nearest < 0) return false;
            const int distance = place - mTracks[nearest].at(line - 1);
            // With a tolerance of 10, a dot less than 20 from the nearest one on the line before
            // is taken as one column beside it. Failing that, less than 30 from the previous dot
            // of the same line ties it to that one.
            if (std::abs(distance) < 2 * mTolerance) {
                AddBesideDot(nearest, distance, place);
            } else if (previous >= 0 && std::abs(place - previous) < 3 * mTolerance) {
                AddBesideLastDot(place);
            } else if (line == 1) {
                Insert(beside.high, place);
                if (beside.high < 0) mIndex = beside.low + 1;
            } else {
                AddFarDot(place, beside.low);
            }
            start = beside.low;
            previous = place;
        }
        return true;
    }
    std::vector<DotTrack> Take() { return std::move(mTracks); }

private:
    int Count() const { return static_cast<int>(mTracks.size()); }
    int LastLineOf(int track) const { return mTracks[track].rbegin()->first; }
    int LastPlaceOf(int track) const { return mTracks[track].rbegin()->second; }
    // Dots of one column lie two lines apart, or a multiple of it.
    bool Continues(int track, int place) const {
        return IsEven(mLine - LastLineOf(track)) && std::abs(place - LastPlaceOf(track)) < mTolerance;
    }
    void Continue(int track, int place) {
        mTracks[track][mLine] = place;
        mIndex = track;
    }
    void Insert(int track, int place) {  // before it, -1 at the end
        const int at = track < 0 ? Count() : track;
        mTracks.insert(mTracks.begin() + at, DotTrack{{mLine, place}});
        mIndex = at;
    }
    void ContinueOrInsert(int track, int place) {
        if (Continues(track, place)) {
            Continue(track, place);
        } else {
            Insert(track, place);
        }
    }

    // Only tracks with a dot on the given line count. `low` ends up as the last one at or before
    // the place, `high` as the first one behind it, where the search stops.
    Neighbours FindNeighbourTracksOnLine(int line, int place, int start) const {
        Neighbours found;
        for (int i = std::max(start, 0); i < Count() && found.high < 0; ++i) {
            const auto dot = mTracks[i].find(line);
            if (dot != mTracks[i].end()) (dot->second > place ? found.high : found.low) = i;
        }
        return found;
    }
    int ChooseNearer(const Neighbours& beside, int line, int place) const {
        // With one neighbour missing its index is -1, so the maximum picks the other, or -1 if
        // both are missing.
        if (beside.low < 0 || beside.high < 0) return std::max(beside.low, beside.high);
        const int toLow = place - mTracks[beside.low].at(line), toHigh = mTracks[beside.high].at(line) - place;
        return toLow >= toHigh ? beside.high : beside.low;
    }
    // Compares with the last dot of each track, whichever line it is on, so columns that skipped
    // the line before are found too.
    Neighbours FindNeighbourTracksByLastDot(int place, int start) const {
        Neighbours found;
        for (int i = std::max(start, 0); i < Count() && found.high < 0; ++i) {
            (LastPlaceOf(i) > place ? found.high : found.low) = i;
        }
        return found;
    }

    // On the line before, a dot lies one column beside it.
    void AddBesideDot(int track, int distance, int place) {
        // A negative distance puts the dot in the column before the nearest track, otherwise in
        // the one behind it. If the track there doesn't continue, a new one goes in between, which
        // keeps the tracks in order.
        if (distance < 0) {
            if (track > 0 && Continues(track - 1, place)) {
                Continue(track - 1, place);
            } else {
                Insert(track, place);
            }
        } else if (track + 1 == Count()) {
            Insert(-1, place);
        } else {
            ContinueOrInsert(track + 1, place);
        }
    }
    void AddBesideLastDot(int place) {
        // No track lies behind that of the previous dot, so this one opens a new last column.
        if (mIndex >= Count() - 1) {
            Insert(-1, place);
            return;
        }
        const Neighbours beside = FindNeighbourTracksByLastDot(place, mIndex + 1);
        int nearest = std::max(beside.low, beside.high);
        if (beside.low >= 0 && beside.high >= 0) {
            const bool isHighNearer = place - LastPlaceOf(beside.low) >= LastPlaceOf(beside.high) - place;
            nearest = isHighNearer ? beside.high : beside.low;
        }
        if (nearest >= 0 && Continues(nearest, place)) {
            Continue(nearest, place);
        } else {
            Insert(beside.high, place);
        }
    }
    // Handles a dot with no close neighbour on the line before or on its own line. The tracks
    // around it are judged by their last dots alone.
    void AddFarDot(int place, int start) {
        const Neighbours beside = FindNeighbourTracksByLastDot(place, start);
        const int lowLine = beside.low < 0 ? 0 : LastLineOf(beside.low);
        const int highLine = beside.high < 0 ? 0 : LastLineOf(beside.high);
        int toLow = beside.low < 0 ? INT_MAX : place - LastPlaceOf(beside.low);
        int toHigh = beside.high < 0 ? INT_MAX : LastPlaceOf(beside.high) - place;
        if (!IsEven(highLine - lowLine)) (IsEven(mLine - lowLine) ? toHigh : toLow) = INT_MAX;

        const int nearer = toLow < toHigh ? beside.low : beside.high;
        if (nearer >= 0 && std::min(toLow, toHigh) < mTolerance && IsEven(mLine - LastLineOf(nearer))) {
            Continue(nearer, place);
        } else {
            Insert(beside.high, place);
        }
    }

    const float mTolerance;
    std::vector<DotTrack> mTracks;
    int mLine = 0;
    int mIndex = -1;  // track of the last dot
};

int LargestPlaceOf(const DotTrack& track) {
    int largest = 0;
    for (const auto& [line, place] : track) largest = std::max(largest, place);
    return largest;
}
int SmallestPlaceOf(const DotTrack& track) {
    int smallest = INT_MAX;
    for (const auto& [line, place] : track) smallest = std::min(smallest, place);
    return smallest;
}

// Columns without any dot between two tracks: as many as the gap is wide, in a number that keeps the checkerboard.
int CountMissingColumns(float gapInColumns, bool isOddWanted) {
    const float missing = std::max(gapInColumns, 1.0f) - 1;
    int count = isOddWanted ? 1 : 2;
    while (missing > count) count += 2;
    // The larger count needs to be nearer and less than 0.6 above the gap. For an even count, a
    // gap of 2.5 columns means 1.5 missing and gives 2; a gap of 2.3 means 1.3 missing and gives
    // 0.
    const bool isCloser = count - missing < missing + 2 - count && count - missing < 0.6f;
    return isCloser ? count : std::max(count - 2, isOddWanted ? 1 : 0);
}

// False when the dots can't be the columns of one grid.
bool FillMissingColumns(std::vector<DotTrack>& tracks, int lineCount, float tolerance) {
    constexpr int kMostMissing = 2;
    constexpr size_t kMostDots = 3424;
    float module = tolerance, count = 1;
    for (size_t i = 1; i < tracks.size(); ++i) {
        if (tracks[i].begin()->second < 0) continue;
        const float gap = std::abs(SmallestPlaceOf(tracks[i]) - LargestPlaceOf(tracks[i - 1]));
        // Tracks whose last dots lie on lines of different parity can be direct neighbours, or
        // have an even number of columns between them. With equal parity the number must be odd.
        const bool isStaggered = !IsEven(tracks[i - 1].rbegin()->first + tracks[i].rbegin()->first);
        if (gap < 1.5f * module && isStaggered) {
            if (gap <= 0.6f * module) continue;
            // A running mean lets the module follow the real spacing: a module of 10 from one
            // column and a gap of 12 give 11.
            module = (count * module + gap) / (count + 1);
            ++count;
            continue;
        }
        const int missing = CountMissingColumns(gap / module, !isStaggered);
        if (missing > kMostMissing) return false;
        // The entry {0, -1} marks a column without dots.
        tracks.insert(tracks.begin() + i, missing, DotTrack{{0, -1}});
        if (tracks.size() * lineCount > kMostDots) return false;
        if (missing > 0) {
            // The gap spans one column more than are missing. A module of 11 from two columns and
            // a gap of 24 with one missing give (22 + 24) / 4 = 11.5.
            module = (module * count + gap) / (missing + count + 1);
            count += missing;
        }
        // Skips the inserted columns, so the next gap is measured from the track that was just
        // compared.
        i += missing;
    }
    return true;
}

}  // namespace

std::vector<DotTrack> GroupDotsIntoTracks(const std::vector<std::vector<int>>& lines, float tolerance) {
    if (lines.empty()) return {};
    TrackBuilder builder(lines[0], tolerance);
    for (size_t i = 1; i < lines.size(); ++i) {
        if (!builder.AddLine(static_cast<int>(i), lines[i])) return {};
    }
    std::vector<DotTrack> tracks = builder.Take();
    if (!FillMissingColumns(tracks, static_cast<int>(lines.size()), tolerance)) tracks.clear();
    return tracks;
}

}  // namespace orvane::lvx
