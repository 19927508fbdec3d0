#pragma once

#include <array>
#include <utility>
#include <vector>

#include "pipeline/code_area.h"
#include "pipeline/format_groups.h"
#include "platform/base/ovpoint.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Points that a caller wants carried along into a picture.
using PointLists = std::pair<std::vector<OVPoint_<float>>, std::vector<OVPoint_<float>>>;

// A picture of one code on its way to lying upright. Each step moves the corners, the caller's points and the
// transform along; one that fails changes nothing.
struct CodePicture {
    bool Turn(double degrees);  // counter-clockwise: what points at this angle then points right
    bool IsAxisAligned() const;
    bool Rectify(int margin, const BarcodeFormatContainer& formats);  // QR and DataMatrix become squares
    bool CutOut(const OVMatrix& source, int margin);                  // the corners lie in the source

    OVMatrix image;
    std::array<OVPoint_<float>, 4> corners;
    PointLists* lists = nullptr;
    OVMatrix* transform = nullptr;  // to the picture; gets every step appended

private:
    void MapPoints(const OVMatrix& step);
    void ShiftOrigin(int x, int y);
};

// An upright picture of a PDF417 or MicroPDF417 zone, with its corners as x0, y0, .., x3, y3. The lists may
// be null.
bool GetNormalizedCodeAreaImage(const OVMatrix& image, const LVX_CodeArea& codeArea, OVMatrix* out, float outCorners[8],
                                PointLists* lists);

// How many times wider an image is than the one that the zone was found on, at least 1.
int GetSourceImageRatio(const OVMatrix& image, const LVX_CodeArea& codeArea);

}  // namespace orvane::lvx
