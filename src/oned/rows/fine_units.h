#pragma once

#include <cstdint>

#include "platform/imaging/probe_line.h"

// Positions and lengths on a scan row in ten-thousandths of its reference length.
namespace orvane::lvx {

// Half away from zero; 0 for a row without length.
inline int ScaleRounded(int64_t value, int64_t numerator, int64_t denominator) {
    if (denominator <= 0) return 0;
    const int64_t twice = 2 * value * numerator;
    return static_cast<int>((twice + (twice < 0 ? -denominator : denominator)) / (2 * denominator));
}

inline int ToFine(int pixels, int rowPixels) { return ScaleRounded(pixels, 10000, rowPixels); }

inline int FineEnd(const SegmentInfo& element) { return element.finerStart + element.finerLength; }

}  // namespace orvane::lvx
