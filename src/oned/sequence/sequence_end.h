#pragma once

#include <utility>
#include <vector>

#include "oned/oned_records.h"

namespace orvane::lvx {

// One of the four places where the unit sequence may grow: from its start, on either side of the middle guard of an
// EAN/UPC code, and from its stop.
struct SequenceEnd {
    void DropPending() {
        pendingUnit = -1;
        pendingRows.clear();
    }

    // What it stood on isn't an end of the symbol.
    void Leave() { position = {}; }
    // A row with one finder begins and ends with it.
    void ShareUnitOf(const SequenceEnd& other) { position.unit = other.position.unit; }

    OnedPositionRecord position;
    int characterCount = 0;                        // read from the start on, or from the stop on
    int pendingUnit = -1;                          // might come next, though too few rows agree on it
    std::vector<std::pair<int, int>> pendingRows;  // those that do: row, unit
};

}  // namespace orvane::lvx
