#include "pdf417/turned_image.h"

#include <algorithm>

namespace matrixcore::pdf417 {

using orvane::OVPoint_;

OVRef<OVMatrix> TurnUpsideDown(const OVMatrix& image) {
    auto turned = orvane::MakeOVRefOfObject<OVMatrix>(image.GetRows(), image.GetCols(), OVMatrix::k8U, 0, false);
    for (int y = 0; y < image.GetRows(); ++y) {
        const unsigned char* row = image.ptr(image.GetRows() - 1 - y);
        std::reverse_copy(row, row + image.GetCols(), turned->ptr(y));
    }
    return turned;
}

orvane::OV_Quad TurnUpsideDown(const orvane::OV_Quad& codeArea, const OVMatrix& image) {
    orvane::OVQuadPoints points = codeArea.GetVertices();
    for (OVPoint_<int>& point : points) point = {image.GetCols() - 1 - point.x, image.GetRows() - 1 - point.y};
    return orvane::OV_Quad(points);
}

}  // namespace matrixcore::pdf417
