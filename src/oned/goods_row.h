#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace orvane::lvx {

// What one row of a picture says about an EAN/UPC code and its add-on, with their ends in the units of the edges.
struct GoodsRow {
    uint64_t format = 0;      // of those looked for
    std::string text, addOn;  // empty: none
    float first = 0, last = 0, addOnFirst = 0, addOnLast = 0;
    size_t firstEdge = 0, edgeCount = 0;  // of the code
    int modules = 0;                      // of the code
};

// `edges`: where the row changes between light and dark, ascending. Every element has to have the width of its digit,
// and quiet paper has to lie around: a row tells all or nothing, several of them are to agree.
GoodsRow ReadGoodsRow(uint64_t formats, std::span<const float> edges);

}  // namespace orvane::lvx
