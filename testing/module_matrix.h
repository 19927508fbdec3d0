/*
 * Converts between drawn symbols, whose modules are grey bytes, and bit matrices, in which a set
 * bit is a dark module, and compares or turns such matrices.
 */
#pragma once

#include <opencv2/core.hpp>

#include "main/lvx_img_readbarcode/records/bit_matrix.h"
#include "platform/base/ovref.h"
#include "testing/symbol_picture.h"

namespace orvane::testing {

// The drawn modules as a decoder gets them from a perfect sampler.
inline OVRef<matrixcore::BitMatrix> ToBitMatrix(const DrawnSymbol& symbol) {
    const cv::Mat& modules = symbol.modules;
    auto bits = MakeOVRefOfObject<matrixcore::BitMatrix>(modules.cols, modules.rows);
    for (int y = 0; y < modules.rows; ++y) {
        for (int x = 0; x < modules.cols; ++x) {
            // Grey below 128 counts as dark: 127 sets the bit, 128 leaves it clear.
            if (modules.at<uint8_t>(y, x) < 128) bits->set(x, y);
        }
    }
    return bits;
}

inline DrawnSymbol ToSymbol(const matrixcore::BitMatrix& bits) {
    DrawnSymbol symbol{cv::Mat(int(bits.height), int(bits.width), CV_8U, cv::Scalar(255)), {}};
    for (int y = 0; y < symbol.modules.rows; ++y) {
        for (int x = 0; x < symbol.modules.cols; ++x) {
            if (bits.get(x, y)) symbol.modules.at<uint8_t>(y, x) = 0;
        }
    }
    return symbol;
}

inline bool IsSameMatrix(const matrixcore::BitMatrix& a, const matrixcore::BitMatrix& b) {
    if (a.width != b.width || a.height != b.height) return false;
    // The sizes have to be equal by now, because the storage of b is indexed by the length of that
    // of a.
    for (size_t i = 0; i < a.bits->size(); ++i) {
        if ((*a.bits)[i] != (*b.bits)[i]) return false;
    }
    return true;
}

inline OVRef<matrixcore::BitMatrix> Transposed(const matrixcore::BitMatrix& bits) {
    auto turned = MakeOVRefOfObject<matrixcore::BitMatrix>(bits.height, bits.width);
    for (uint64_t y = 0; y < bits.height; ++y) {
        for (uint64_t x = 0; x < bits.width; ++x) {
            // Column and row trade places, as the sizes did above: the module at x = 5, y = 2 goes
            // to x = 2, y = 5.
            if (bits.get(x, y)) turned->set(y, uint32_t(x));
        }
    }
    return turned;
}

}  // namespace orvane::testing
