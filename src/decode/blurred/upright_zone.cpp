/*
 * Draws a quad of a grey image upright, at first only the middle rows if the zone is tall enough,
 * and adds outer rows when a cut asks for them. The rows marked as drawn form one run from
 * firstDrawn to endDrawn, which grows at its ends. Trim narrows the image and moves left along
 * with it, so that later draws and the way back to the source still fit.
 */
#include "decode/blurred/upright_zone.h"

#include <algorithm>
#include <utility>

#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

// With 100 rows the middle runs from 25 up to, but not including, 76.
int FirstOfMiddle(int rows) { return rows / 4; }
int EndOfMiddle(int rows) { return 3 * rows / 4 + 1; }

}  // namespace

UprightZone::UprightZone(const OVMatrix& grey, const OVQuadPoints& quad, const UprightFrame& frame)
    : grey(grey), quad(quad), frame(frame) {
    constexpr int kFewRows = 60;
    const int rows = frame.height, columns = frame.width + 2 * frame.borderX;
    if (grey.type() != OVMatrix::k8U || rows < 1) return;
    // A much larger quad is reduced as a whole before it is drawn.
    const bool isReduced = quad[0].DistanceTo(quad[1]) >= 2.0 * frame.width;
    const bool isWhole = rows < kFewRows || isReduced;
    firstDrawn = isWhole ? 0 : FirstOfMiddle(rows);
    endDrawn = isWhole ? rows : EndOfMiddle(rows);
    this->frame.part = {0, firstDrawn, columns, endDrawn - firstDrawn};
    OVMatrix middle;
    if (!OV_ImageProcess::BarcodeImgNormalized(grey, quad, this->frame, middle, &greyToDrawn)) return;
    if (isWhole) {
        image = std::move(middle);
        return;
    }
    // Rows outside the middle hold no picture yet; CutRows has them drawn before it copies.
    image = OVMatrix(rows, columns, OVMatrix::k8U);
    Insert(middle, firstDrawn);
}

OVMatrix UprightZone::GetMiddle() const {
    const int first = FirstOfMiddle(GetRows());
    return OVMatrix(image, OVRect_<int>(0, first, GetCols(), EndOfMiddle(GetRows()) - first), false);
}

void UprightZone::Insert(const OVMatrix& part, int top) {
    for (int y = 0; y < part.GetRows(); ++y) std::copy_n(part.ptr(y), part.GetCols(), image.ptr(top + y));
}

void UprightZone::Draw(int first, int end) {
    if (first >= end) return;
    frame.part = {left, first, GetCols(), end - first};
    OVMatrix part;
    if (OV_ImageProcess::BarcodeImgNormalized(grey, quad, frame, part)) Insert(part, first);
    firstDrawn = std::min(first, firstDrawn);
    endDrawn = std::max(end, endDrawn);
}

OVRef<OVMatrix> UprightZone::CutRows(int top, int height) {
    // Only the gaps next to the drawn run are filled: with rows 25 to 75 drawn, CutRows(10, 80)
    // draws 10 to 24 and 76 to 89. A cut inside the run draws nothing.
    Draw(std::max(top, 0), firstDrawn);
    Draw(endDrawn, std::min(top + height, GetRows()));
    return MakeOVRefOfObject<OVMatrix>(image, OVRect_<int>(0, top, GetCols(), height));
}

void UprightZone::Trim(int columns) {
    image = OVMatrix(image, OVRect_<int>(columns, 0, GetCols() - 2 * columns, GetRows()), false);
    left += columns;
}

bool UprightZone::MapToSource(OVMatrix& toSource) const {
    // The matrix belongs to the untrimmed zone, so the trimmed columns go in before it is
    // inverted.
    toSource = greyToDrawn.Clone();
    OVTransform::AddShiftToOperateMat(toSource, left, 0);
    return toSource.Invert();
}

}  // namespace orvane::lvx
