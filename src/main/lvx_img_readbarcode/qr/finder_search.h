#pragma once

#include "main/lvx_img_readbarcode/qr/pattern_records.h"
#include "pipeline/code_area.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

namespace matrixcore::qrcode {

// Finds the finder patterns of a code area in its binary image, starting from the area's own records.
class FinderPatternFinder {
public:
    FinderPatternFinder(OVRef<OVMatrix> image, bool isMicro) : image(image), isMicro(isMicro) {}

    // result is empty when no usable set of patterns was found. takenAsIs, where given, is set when a doubtful
    // record was used without measuring it.
    void findEx(OVRef<FinderPatternInfo>& result, const orvane::lvx::LVX_CodeArea& codeArea, bool* takenAsIs) const;

private:
    OVRef<OVMatrix> image;
    bool isMicro;
};

}  // namespace matrixcore::qrcode
