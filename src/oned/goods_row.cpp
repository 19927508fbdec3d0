/*
 * Reads an EAN/UPC code and its add-on from the edges of one row by comparing distances with the
 * module counts of each layout. ReadGoodsRow tries edge after edge as a start; ReadSymbol checks
 * the quiet space, the guards and the digits from there. The first symbol that fits is taken, and
 * ReadAddOn then looks behind it. A single element out of tolerance drops the symbol.
 */
#include "oned/goods_row.h"

#include <cmath>
#include <string_view>
#include <vector>

#include "oned/fragment_ean_upc.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

constexpr int kDigitElements = 4, kDigitModules = 7;

struct Layout {
    uint64_t formats;
    size_t elements;
    int modules;
    std::string_view order;  // the modules of each element, 'd' for the four of a digit
};
// Example: 11 guard elements and 12 digits of 4 give 59 elements, and 11 + 12 * 7 gives 95
// modules. Both numbers have to follow any change of the order.
constexpr Layout kCodes[] = {
    {BF_EAN_13 | BF_UPC_A, 59, 95, "111dddddd11111dddddd111"},
    {BF_EAN_8, 43, 67, "111dddd11111dddd111"},
    {BF_UPC_E, 33, 51, "111dddddd111111"},
};
constexpr Layout kAddOns[] = {
    {BF_TWO_DIGIT_ADD_ON, 13, 20, "112d11d"},
    {BF_FIVE_DIGIT_ADD_ON, 31, 47, "112d11d11d11d11d"},
};

// The row of the table of digits, -1 when the edges lie between two of them.
int ReadDigit(const float* edges, float moduleSize) {
    constexpr float kTolerance = 0.45f;  // modules
    const float ownModule = (edges[kDigitElements] - edges[0]) / kDigitModules;
    // The whole digit may be off by one module: at 3 pixels a module it has to be 18 to 24 pixels
    // wide.
    if (std::abs(ownModule - moduleSize) * kDigitModules > moduleSize) return -1;
    int row = 0;
    for (const auto& widths : GetEanUpcDigitPatterns()) {
        int place = 0, fitting = 0;
        // The last element needs no check of its own, since the digit's width sets its end.
        for (int i = 1; i < kDigitElements; ++i) {
            place += widths[i - 1];
            if (std::abs((edges[i] - edges[0]) / ownModule - place) < kTolerance) ++fitting;
        }
        if (fitting == kDigitElements - 1) return row;
        ++row;
    }
    return -1;
}

bool IsQuiet(std::span<const float> edges, size_t firstEdge, float moduleSize) {
    constexpr float kLeastModules = 5;  // more than any space of a code has
    // When no edge follows, the space reaches the end of the row and counts as quiet.
    return firstEdge + 1 >= edges.size() || edges[firstEdge + 1] - edges[firstEdge] > kLeastModules * moduleSize;
}

// The text of the elements from this edge on, empty unless they are a whole symbol.
std::string ReadSymbol(const Layout& layout, uint64_t format, std::span<const float> edges, size_t first) {
    constexpr float kTolerance = 0.6f;  // modules
    const size_t last = first + layout.elements;
    if (last >= edges.size()) return {};
    const float moduleSize = (edges[last] - edges[first]) / layout.modules;
    if (!IsQuiet(edges, last, moduleSize) || (first > 0 && !IsQuiet(edges, first - 1, moduleSize))) return {};
    std::vector<int> digits;
    const float* edge = &edges[first];
    for (char element : layout.order) {
        if (element == 'd') {
            digits.push_back(ReadDigit(edge, moduleSize));
            if (digits.back() < 0) return {};
            edge += kDigitElements;
        } else {
            if (std::abs((edge[1] - edge[0]) / moduleSize - (element - '0')) > kTolerance) return {};
            ++edge;
        }
    }
    return ReadEanUpcDigits(format, digits);
}

void ReadAddOn(std::span<const float> edges, float moduleSize, GoodsRow& row) {
    constexpr float kFarthest = 16, kLargestDifference = 0.15f;
    // The next edge behind the code's last one, so nothing may be printed in the gap.
    const size_t first = row.firstEdge + row.edgeCount;
    if (first >= edges.size() || edges[first] - row.last > kFarthest * moduleSize) return;
    for (const Layout& layout : kAddOns) {
        const std::string text = ReadSymbol(layout, layout.formats, edges, first);
        if (text.empty()) continue;
        const float last = edges[first + layout.elements], ownModule = (last - edges[first]) / layout.modules;
        // With a code of 2 pixels a module, the add-on's own module has to be 1.7 to 2.3 pixels.
        if (std::abs(ownModule - moduleSize) > kLargestDifference * moduleSize) continue;
        row.addOn = text;
        row.addOnFirst = edges[first];
        row.addOnLast = last;
    }
}

}  // namespace

GoodsRow ReadGoodsRow(uint64_t formats, std::span<const float> edges) {
    GoodsRow row;
    for (const Layout& layout : kCodes) {
        const uint64_t format = layout.formats & formats;
        if (!format) continue;
        // Edges carry no colour, so an inverted code is read in the same way.
        for (size_t first = 0; first + layout.elements < edges.size(); ++first) {
            row.text = ReadSymbol(layout, format, edges, first);
            if (row.text.empty()) continue;
            row.format = format;
            row.modules = layout.modules;
            row.firstEdge = first;
            row.edgeCount = layout.elements + 1;
            row.first = edges[first];
            row.last = edges[first + layout.elements];
            ReadAddOn(edges, (row.last - row.first) / layout.modules, row);
            return row;
        }
    }
    return row;
}

}  // namespace orvane::lvx
