/*
 * Frames a symbol in the image by its four corners and sizes the codeword columns after it. A side
 * that wasn't found is replaced by the image's edge at the heights of the other side, so that
 * later steps have four corners to work with. Extending a box leaves it as it is and makes a new
 * one.
 */
#include <algorithm>

#include "pdf417/pdf417_types.h"

namespace matrixcore::pdf417 {

BoundingBox::BoundingBox(const OVRef<OVMatrix>& image, const Point& topLeft, const Point& bottomLeft,
                         const Point& topRight, const Point& bottomRight, int areaMinRow, int areaMaxRow)
    : image(image), areaMinRow(areaMinRow), areaMaxRow(areaMaxRow) {
    // At least one side is needed, and a side must have both of its corners or neither. Otherwise
    // the limits aren't computed.
    valid = image && (topLeft || topRight) && !topLeft == !bottomLeft && !topRight == !bottomRight;
    if (!valid) return;
    const auto onEdge = [](int x, const Point& other) {
        return orvane::MakeOVRefOfObject<ResultPoint>(static_cast<float>(x), other->getY());
    };
    const int lastColumn = image->GetCols() - 1;
    // The bare names mean the parameters, so a side filled in here isn't mistaken for a given one.
    this->topLeft = topLeft ? topLeft : onEdge(0, topRight);
    this->bottomLeft = topLeft ? bottomLeft : onEdge(0, bottomRight);
    this->topRight = topRight ? topRight : onEdge(lastColumn, topLeft);
    this->bottomRight = topRight ? bottomRight : onEdge(lastColumn, bottomLeft);
    minX = static_cast<int>(std::min(this->topLeft->getX(), this->bottomLeft->getX()));
    maxX = static_cast<int>(std::max(this->topRight->getX(), this->bottomRight->getX()));
    minY = static_cast<int>(std::min(this->topLeft->getY(), this->topRight->getY()));
    maxY = static_cast<int>(std::max(this->bottomLeft->getY(), this->bottomRight->getY()));
}

OVRef<BoundingBox> BoundingBox::ExtendRows(int above, int below, bool isLeft) const {
    Point top = isLeft ? topLeft : topRight, bottom = isLeft ? bottomLeft : bottomRight;
    if (above > 0) {
        // Kept inside the image: 30 rows above a corner at 20 end at 0.
        const int row = std::max(static_cast<int>(top->getY()) - above, 0);
        top = orvane::MakeOVRefOfObject<ResultPoint>(top->getX(), static_cast<float>(row));
    }
    if (below > 0) {
        const int row = std::min(static_cast<int>(bottom->getY()) + below, image->GetRows() - 1);
        bottom = orvane::MakeOVRefOfObject<ResultPoint>(bottom->getX(), static_cast<float>(row));
    }
    // The new box gets -1 for both area rows, so an area isn't carried over.
    return isLeft ? orvane::MakeOVRefOfObject<BoundingBox>(image, top, bottom, topRight, bottomRight, -1, -1)
                  : orvane::MakeOVRefOfObject<BoundingBox>(image, topLeft, bottomLeft, top, bottom, -1, -1);
}

DetectionResultColumn::DetectionResultColumn(const BoundingBox& symbolBox, int areaMinRow, int areaMaxRow)
    : box(orvane::MakeOVRefOfObject<BoundingBox>(symbolBox.image, symbolBox.topLeft, symbolBox.bottomLeft,
                                                 symbolBox.topRight, symbolBox.bottomRight, areaMinRow, areaMaxRow)) {
    const bool hasArea = areaMinRow >= 0 && areaMaxRow >= 0;
    // Both ends count: rows 10 to 14 make 5.
    const int rows = hasArea ? areaMaxRow - areaMinRow + 1 : box->maxY - box->minY + 1;
    // A reversed area gives an empty column.
    codewords.resize(static_cast<size_t>(std::max(rows, 0)));
}

int DetectionResultColumn::AssignIndicatorRowNumbers(OVRef<BarcodeMetadata>*) { return 0; }

}  // namespace matrixcore::pdf417
