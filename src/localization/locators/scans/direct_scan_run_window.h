#pragma once

#include <array>

namespace orvane::lvx {

// The last eight runs of a scanned row; `oldest` names the one that began first, the others follow around the ring.
using RunRing = std::array<int, 8>;
constexpr int RingPlace(int oldest, int offset) { return (oldest + offset) & 7; }

// Six runs of a row that look like a piece of a linear code.
struct DirectScanRunWindow {
    static constexpr int kRuns = 6;

    RunRing ring{};
    int width = 0;  // of the six runs, pixels
    int oldest = 0;
    int x = 0;  // first pixel of the oldest run
    int row = 0;
    bool startsWithInk = false;
    bool doubtful = false;

    int GetRun(int index) const { return ring[RingPlace(oldest, index)]; }
};

}  // namespace orvane::lvx
