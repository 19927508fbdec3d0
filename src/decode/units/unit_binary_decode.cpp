#include "decode/units/unit_binary_decode.h"

#include "decode/readers/multi_format_reader.h"
#include "decode/units/unit_binarization.h"
#include "pipeline/function_log.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

// A zone that may hold several matrix codes has no one way of being binarised.
bool AdmitsBinarization(const BarcodeFormatContainer& formats) {
    return formats.HasAnyFormat(BFG_LINEAR | BFG_DATABAR | BFG_POSTAL | BFG_DOTCODE) || IsOneGroup(formats.groups);
}

}  // namespace

void BinarizeDecodeUnitImage(int deblurMode, bool levelIsThreshold, MultiThreadUnit& unit, UnitBuildingState& state) {
    if (deblurMode == DM_BASED_ON_LOC_BIN || unit.deblurMode == DM_DEEP_ANALYSIS) return;
    if (unit.binLevel <= 0 || unit.binaryImage || !AdmitsBinarization(unit.codeArea->formats)) return;
    // Nobody writes into a shared image; the reference only keeps it alive.
    const OVRef<OVMatrix> grey(const_cast<OVMatrix*>(unit.grayImage));
    unit.binaryImage = BinarizeUnitImage({unit.binLevel, levelIsThreshold, unit.binFlag}, deblurMode, grey,
                                         *unit.codeArea, &unit.hints, state);
}

OVRef<matrixcore::Result> DirectDecodeBinImg(const OVRef<OVMatrix>& binaryImage, const OVRef<OVMatrix>& grayImage,
                                             OVRef<OVMatrix>& threadImage, LVX_CodeArea& area, DecodeHints& hints) {
    const FunctionLog log(5, "DirectDecodeBinImg");
    OVRef<matrixcore::Result> result;
    if (binaryImage) {
        const auto reader = MakeOVRefOfObject<MultiFormatReader>(&area, hints.contourImage.get(), &hints);
        reader->decode(result, binaryImage, grayImage, threadImage);
    }
    return result;
}

}  // namespace orvane::lvx
