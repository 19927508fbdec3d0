#pragma once

namespace orvane::lvx {

// Run lengths that count as a number of modules.
struct RunWidthBand {
    RunWidthBand(float moduleSize, int modules, float leastTolerance);
    bool Holds(int length) const { return length >= low && length <= high; }

    float tolerance;  // pixels
    int low, high;
};

// Lines through a finder pattern or a bull's-eye cross runs of 1, 1, 3, 1 and 1 modules.
struct FinderRunMatch {
    bool isFound = false;
    int score = 0;           // up to 100, below 0 for runs that only just fit
    bool isInPairs = false;  // ink has spread: the outer runs only fit two by two
};
FinderRunMatch MatchFinderRuns(const int widths[5], float leastTolerance);

}  // namespace orvane::lvx
