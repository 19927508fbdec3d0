#include "pipeline/datamatrix_complementer.h"

namespace orvane::lvx {

DataMatrixCodeComplementer::DataMatrixCodeComplementer(const OVRef<OVMatrix>& image, LVX_CodeArea* codeArea,
                                                       OVContourImg* contourImage, float moduleSize)
    : image(image), codeArea(codeArea), contourImage(contourImage), moduleSize(moduleSize) {}

bool DataMatrixCodeComplementer::Complement() { return false; }

}  // namespace orvane::lvx
