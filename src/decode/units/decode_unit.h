#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "main/lvx_img_readbarcode/records/datamatrix_decode_info.h"
#include "main/lvx_img_readbarcode/records/pdf417_decode_info.h"
#include "main/lvx_img_readbarcode/records/result.h"
#include "oned/rows/scan_row_cache.h"
#include "pipeline/code_area.h"
#include "pipeline/decode_hints.h"
#include "pipeline/shared_value.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"
#include "settings/barcode_format.h"
#include "settings/settings_forward.h"

namespace orvane::lvx {

enum DecodeUnitType : int {
    DUT_PLAIN = 0,
    DUT_DEBLUR = 1,
    DUT_EAN_UPC_DEBLUR = 2,  // beside the plain units of a mode
};

// One way of decoding one zone.
struct MultiThreadUnit {
    MultiThreadUnit(LVX_CodeArea* codeArea, int deblurMode, int unitType)
        : codeArea(codeArea), deblurMode(deblurMode), unitType(unitType) {
        hints.formats = BF_DEFAULT;
    }

    uint64_t unitFormat = BF_DEFAULT;  // what the unit was built for
    int binLevel = 0;                  // exponent of the block size, or a grey threshold
    int binIndex = 0;                  // of the level within its mode
    int statisticsIndex = -1;          // into LVX_CodeArea::linearDecodeRecords
    uint8_t binFlag = 0;               // morphology after a threshold: 0 none, 1, 2
    LVX_CodeArea* codeArea;            // shared by all units of a mode
    bool success = false;
    int unitId = 0;    // mode index << 8 | queue id
    int queueId = -1;  // place in the mode's list
    const OVMatrix* grayImage = nullptr;
    OVRef<OVMatrix> binaryImage;
    OVRef<ScanRowCache> rowCache;  // shared by the units of a mode
    OVRef<matrixcore::Result> result;
    int deblurMode;  // DM_ value
    int unitType;    // DecodeUnitType
    int directionConfidence = 0;
    std::array<unsigned, 2> scanDirections{0, 1};  // in order of trying; 2 = none
    bool noStartStop = false;
    SharedValue<bool> force;  // runs even after the stop flag
    DecodeHints hints;
    OVRef<OVMatrix> sectionTransform;  // region to the unit's image
    LinearRelay linearRelay;
    std::shared_ptr<const CodeAreaGroupInfo> dataBar;  // a better record than the zone's, empty without one

    std::vector<OVRef<matrixcore::PDF417DecodeInfo>>* pdf417DecodeInfos = nullptr;  // these four: of the zone
    std::vector<OVRef<matrixcore::DataMatrixDecodeInfo>>* dataMatrixDecodeInfos = nullptr;
    SharedValue<int>* bestConfidence = nullptr;
    SharedValue<uint64_t>* decodedFormat = nullptr;
};

// What linear deblurring has tried for a group of deblur modes.
struct CodeAreaGrayImgHistInfo {
    int eanUpcUnitBuilt = 0;
    int elementVerdict = -1;  // of that unit: -1 nothing to try, 0 no such code, 1 elements settled
    OVRef<OVMatrix> image;
};

const LVX_BarcodeFormatSpecification* FindUnitFormatSpecification(
    uint64_t format, const std::vector<LVX_BarcodeFormatSpecification*>& specifications);  // null = none

}  // namespace orvane::lvx
