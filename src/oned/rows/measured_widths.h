#pragma once

#include <array>

namespace orvane::lvx {

// Columns of a quarter's samples: that of the spaces, the bars follow.
enum WidthColumn { WC_MODULE = 0, WC_WIDE = 2, WC_NARROW = 4, WIDTH_COLUMNS = 6 };

enum WidthDifference : unsigned { WD_COLOURS = 1, WD_HALVES = 2, WD_ENDS = 4 };

// How wide the elements of a code are printed, by all of its scan rows.
struct MeasuredWidths {
    using Samples = std::array<std::array<float, WIDTH_COLUMNS>, 4>;  // by quarter of the rows

    MeasuredWidths() { ForgetSamples(); }
    void ForgetSamples() {
        for (auto& quarter : samples) quarter.fill(-1);
        differences = 0;
    }
    // A pass measures anew, or goes on with the samples of the one before.
    void BeginPass(bool keepSamples) {
        if (!keepSamples) *this = {};
        isBanded = false;
    }
    // Of the elements as printed, after a trial altered them and measured again.
    void RestoreSamples(const Samples& printed) { samples = printed; }

    Samples samples;                    // pixels, -1 = none
    unsigned differences = 0;           // what has samples of its own, WidthDifference
    float inkSpread[2] = {0, 0};        // pixels, at the start and at the stop; 0 = not measured
    int relativeInkSpread[2] = {0, 0};  // the same in fine units
    bool isBanded = false;              // too few widths lie apart for a code
};

}  // namespace orvane::lvx
