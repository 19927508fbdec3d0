#pragma once

#include <utility>
#include <vector>

#include "pipeline/code_area.h"
#include "pipeline/code_area_records.h"
#include "pipeline/format_groups.h"
#include "platform/base/ovpoint.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Points that a caller wants carried along into the picture.
using PointLists = std::pair<std::vector<OVPoint_<float>>, std::vector<OVPoint_<float>>>;

// An upright picture of a PDF417 or MicroPDF417 zone, with its corners as x0, y0, .., x3, y3. Lists may be null, here
// and below. False leaves the picture as it was.
bool GetNormalizedCodeAreaImage(const OVMatrix& image, const LVX_CodeArea& codeArea, int scale, OVMatrix* out,
                                float outCorners[8], PointLists* lists);

// The zone's neighbourhood. The image is `scale` times as large as the one that the zone lies in.
void CropCodeAreaWithMargin(const OVMatrix& image, const LVX_CodeArea& codeArea, int scale, OVMatrix& crop,
                            OVPoint_<int> corners[4], PointLists* lists);

// Turns the crop upright and rectifies it when the code still is no rectangle. Changes the corners.
bool NormalizeCodeAreaImage(const OVMatrix& crop, int scale, const BarcodeFormatContainer& formats, float corners[8],
                            OVMatrix* out, float outCorners[8], PointLists* lists);

// Maps the code onto a rectangle, or a square for QR and DataMatrix, and cuts it out. Patterns (their centres move
// along) and transform (gets the steps appended) may be null.
bool WarpCodeAreaToRectangle(const OVMatrix& image, const float corners[8], int margin,
                             const BarcodeFormatContainer& formats, OVMatrix* out, float outCorners[8],
                             std::vector<FinderPatternRecord>* patterns, OVMatrix* transform, PointLists* lists);

}  // namespace orvane::lvx
