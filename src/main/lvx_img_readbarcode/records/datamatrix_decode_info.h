#pragma once

#include "main/lvx_img_readbarcode/records/bit_matrix.h"

namespace matrixcore {

class DataMatrixDecodeInfo : public OVObjectBase {
public:
    int columns = -1;  // grid size that was sampled and did not decode
    int rows = -1;
};

}  // namespace matrixcore
