#pragma once

#include <random>
#include <vector>

#include "pipeline/code_area.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"
#include "testing/symbol_picture.h"

// Codes of separate dots, as they are marked on parts.
namespace orvane::testing {

struct DotLook {
    double diameter = 0.7;     // modules
    double missingShare = 0;   // of the dots
    double textureLevels = 0;  // brushed ground: standard deviation in grey levels
    bool isLight = false;      // dots lighter than the ground
};

struct DotPicture {
    SymbolPicture picture;
    std::vector<cv::Point2f> dots;  // their centres
};
DotPicture MakeDotPicture(const DrawnSymbol& symbol, Look look, const DotLook& dots, std::mt19937& random);

// A picture with its zone as the locator of marks reports it. Every corner is up to `modulesOff` modules away.
struct DotZone {
    DotZone(const DotPicture& dots, const DotLook& look, double modulesOff, std::mt19937& random);

    OVRef<OVMatrix> grey, binary;  // marks are dark; ink is 255
    OVRef<lvx::LVX_CodeArea> area;
};

// The largest distance between corners, in modules.
double CornersOff(const DotPicture& dots, const OVQuadPoints& corners);

}  // namespace orvane::testing
