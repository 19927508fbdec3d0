#pragma once

#include <opencv2/core.hpp>
#include <random>

#include "testing/symbol_picture.h"

namespace orvane::testing {

// How somebody photographs a label with a phone.
struct Shot {
    cv::Size size{4000, 3000};
    double modulePixels = 5;  // in the middle of the code
    double tiltDegrees = 0;   // of the label against the picture
    double blurPixels = 1;    // sigma of the defocus
    double noiseSigma = 4;
    int jpegQuality = 85;
};

struct LabelPhoto {
    std::string jpeg;  // a file's bytes
    Corners corners;
};

// A white label on a table, in true perspective and turned at random, with the soft shadow of a hand.
LabelPhoto PhotographLabel(const DrawnSymbol& symbol, const Shot& shot, std::mt19937& random);

}  // namespace orvane::testing
