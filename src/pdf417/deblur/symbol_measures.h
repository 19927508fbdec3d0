#pragma once

#include <array>
#include <cmath>
#include <map>
#include <vector>

#include "main/lvx_img_readbarcode/records/bit_matrix.h"
#include "pipeline/code_area_records.h"
#include "platform/base/ovpoint.h"
#include "platform/imaging/contour_image.h"

// Reads PDF417 and MicroPDF417 symbols that are too blurred to be scanned: measures where the columns and rows of
// codewords lie, then the elements of each codeword.
namespace matrixcore::pdf417 {

constexpr int kSymbolModules = 17, kSymbolElements = 8;
constexpr int kIndicatorColumns = 2;

// What is known of a symbol. Its intervals are the codeword columns that lie between two column boundaries, row
// indicators included where the boundaries reach over them.
struct SymbolMeasures {
    int rows = -1;
    int intervals = -1;
    int dataColumns = -1;
    int ecLevel = -1;  // MicroPDF417: number of check words
    std::map<int, int> rowVotes, columnVotes;
    int indicatorSides = 0;  // of earlier attempts; 3 = both
    bool isUpsideDown = false;
    float startX = -1, stopX = -1;  // where the start pattern ends and the stop pattern begins
    float codewordWidth = -1, moduleWidth = -1;
    bool hasStrongEdges = false;
    int centreInterval = -1;    // MicroPDF417: that of the centre row-address pattern
    bool isComponentA = false;  // CC-A
};

// An upright picture of the symbol and what its zone knows of it.
struct SymbolPicture {
    OVRef<OVMatrix> image;                          // grey
    std::array<OVPoint_<float>, 4> corners;         // clockwise from the top left
    orvane::lvx::PDF417PatternInfo patterns;        // widths in pixels of the picture
    const orvane::OVContourImg* context = nullptr;  // tells when to stop

    bool IsStopped() const { return context && context->IsNeedExiting(); }
    bool HasBothPatterns() const { return patterns.startFound && patterns.stopFound; }
    bool HasNoPattern() const { return !patterns.startFound && !patterns.stopFound; }
    float GetWidth() const { return std::abs(corners[0].x - corners[1].x); }
    float GetHeight() const { return std::abs(corners[1].y - corners[2].y); }
};

}  // namespace matrixcore::pdf417
