/*
 * Converts between nested lists of numbers and 8-bit images, so that a test can state its pixels
 * as plain rows, and fills or counts values in such images.
 */
#pragma once

#include <vector>

#include "platform/imaging/ov_matrix.h"

// Images small enough to be written down in a test.
namespace orvane::testing {

using Rows = std::vector<std::vector<int>>;

// Needs at least one row, and no row shorter than the first, which sets the width. Values are cut
// to a byte: 256 becomes 0.
inline OVMatrix MakeGrey(const Rows& rows) {
    OVMatrix image(static_cast<int>(rows.size()), static_cast<int>(rows.front().size()), OVMatrix::k8U);
    for (int y = 0; y < image.GetRows(); ++y) {
        for (int x = 0; x < image.GetCols(); ++x) image.ptr(y)[x] = static_cast<unsigned char>(rows[y][x]);
    }
    return image;
}

// Channels one after the other.
inline Rows GetRowsOf(const OVMatrix& image) {
    Rows rows(image.GetRows());
    for (int y = 0; y < image.GetRows(); ++y) {
        const unsigned char* pixels = image.ptr(y);
        rows[y].assign(pixels, pixels + image.GetCols() * image.channels());
    }
    return rows;
}

// Nothing is clipped, so the rectangle must lie inside the image.
inline void FillRect(OVMatrix& image, int left, int top, int width, int height, int value) {
    for (int y = top; y < top + height; ++y) {
        for (int x = left; x < left + width; ++x) image.ptr(y)[x] = static_cast<unsigned char>(value);
    }
}

inline int CountValue(const OVMatrix& image, int value) {
    int count = 0;
    for (const std::vector<int>& row : GetRowsOf(image)) {
        for (int pixel : row) count += pixel == value;
    }
    return count;
}

}  // namespace orvane::testing
