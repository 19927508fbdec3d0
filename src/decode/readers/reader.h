#pragma once

#include "main/lvx_img_readbarcode/records/result.h"
#include "pipeline/code_area.h"
#include "pipeline/decode_hints.h"
#include "platform/base/ovobjectbase.h"
#include "platform/base/ovref.h"
#include "platform/imaging/contour_image.h"
#include "platform/imaging/ov_matrix.h"
#include "settings/mode_values.h"

namespace orvane::lvx {

class Reader : public OVObjectBase {
public:
    // out stays empty when nothing decodes; moduleSamples is the thread's reusable buffer of module grey values.
    virtual void decode(OVRef<matrixcore::Result>& out, OVRef<OVMatrix> binaryImage, OVRef<OVMatrix> grayImage,
                        OVRef<OVMatrix>& moduleSamples) = 0;

    OVContourImg* decodeContext = nullptr;
    LVX_CodeArea* codeArea = nullptr;
    int mirrorMode = MM_BOTH;  // MaxiCode: MM_NORMAL
    DecodeHints* hints = nullptr;
    int partitionMask = PM_WHOLE_BARCODE | PM_ALIGNMENT_PARTITION;
};

}  // namespace orvane::lvx
