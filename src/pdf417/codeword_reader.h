#pragma once

#include <vector>

#include "main/lvx_img_readbarcode/records/pdf417_decode_info.h"
#include "pdf417/pdf417_types.h"

namespace matrixcore::pdf417 {

// How codewords of one column are read: from their left edge to the right, or the other way round.
struct CodewordSearch {
    int minColumn = 0, maxColumn = 0;  // the last one is outside
    bool leftToRight = true;
    int minWidth = 0, maxWidth = 0;  // of a codeword, pixels
    bool allowClosest = false;       // take the nearest symbol for widths that are none
    bool shrinkLast = false;         // the last space may have run into what follows
};

// Moves the start to the nearest edge where a codeword can begin, if that is near.
int AlignCodewordStart(const PDF417ScanningContext& context, const unsigned char* pixels, int width,
                       const CodewordSearch& search, int start);

// Within the search's widths, give or take.
bool HasAllowedWidth(const PDF417ScanningContext& context, const CodewordSearch& search, int width);

// Widths of as many elements in scanning order; empty when there aren't as many. The last one may end at the bound.
std::vector<int> MeasureElementWidths(const unsigned char* pixels, const CodewordSearch& search, int start,
                                      int elements);

// The codeword that begins near the column on the image row; never null, but invalid when none is there.
OVRef<Codeword> ReadCodewordAt(const PDF417ScanningContext& context, const OVMatrix& image,
                               const CodewordSearch& search, int startColumn, int imageRow);

}  // namespace matrixcore::pdf417
