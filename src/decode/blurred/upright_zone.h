#pragma once

#include "platform/base/ovpoint.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_image_process.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// A linear zone with its bars from top to bottom. Rows are drawn when they are wanted: many of a false zone never are.
class UprightZone {
public:
    // Empty when the quad can't be drawn. The grey image has to outlive the zone. No border above and below.
    UprightZone(const OVMatrix& grey, const OVQuadPoints& quad, const UprightFrame& frame);

    bool IsEmpty() const { return image.empty(); }
    int GetRows() const { return image.GetRows(); }
    int GetCols() const { return image.GetCols(); }
    OVMatrix GetMiddle() const;                    // a view of the rows between the outer quarters
    OVRef<OVMatrix> CutRows(int top, int height);  // a copy

    void Trim(int columns);                      // on each side
    bool MapToSource(OVMatrix& toSource) const;  // from what is left; false: there is no way back

private:
    void Draw(int first, int end);
    void Insert(const OVMatrix& part, int top);

    const OVMatrix& grey;
    const OVQuadPoints quad;
    UprightFrame frame;
    OVMatrix greyToDrawn;
    OVMatrix image;
    int left = 0;                      // columns trimmed
    int firstDrawn = 0, endDrawn = 0;  // rows
};

}  // namespace orvane::lvx
