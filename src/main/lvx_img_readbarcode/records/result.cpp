/*
 * Builds results of two kinds, decoded ones with text and corner points and mere progress records
 * for later attempts, and stores format-specific details in them. A progress record has confidence
 * 0 and decodeInfoOnly set, which tells it apart from a decoded result. CombineConfidence blends
 * two confidence values into one.
 */
#include "main/lvx_img_readbarcode/records/result.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "platform/base/mathutils.h"
#include "settings/barcode_format.h"

namespace matrixcore {

using orvane::MathUtils;

Result::Result(const std::string& text, Bytes&& rawBytes, Bytes&& extraBytes,
               const std::vector<OVRef<ResultPoint>>& points, uint64_t format, const ResultSize& size)
    : text(text),
      rawBytes(std::move(rawBytes)),
      extraBytes(std::move(extraBytes)),
      resultPoints(points),
      format(format),
      moduleSize(size.moduleSize),
      width(size.width),
      height(size.height),
      orientation(size.orientation) {}

// A null info is allowed and leaves the level at -1.
Result::Result(const OVRef<PDF417DecodeInfo>& info)
    : confidence(0), decodeInfoOnly(true), pdf417DecodeInfo(info), errorCorrectionLevel(info ? info->ecLevel : -1) {}

Result::Result(const OVRef<DataMatrixDecodeInfo>& info)
    : confidence(0), decodeInfoOnly(true), dataMatrixDecodeInfo(info) {}

// Copies member by member, so objects held through OVRef, such as the points, are shared with the
// original.
Result::Result(const Result& other) = default;

void Result::setText(const std::string& value) { text = value; }
void Result::setRawBytes(const Bytes& value) { rawBytes = value; }
void Result::setAttachedObjects(const std::vector<OVRef<Result>>& value) { attachedObjects = value; }
void Result::setModuleMatrix(OVRef<BitMatrix> value) { moduleMatrix = std::move(value); }
void Result::setModuleWidths(const std::vector<int>& value) { moduleWidths = value; }

// The parameter hides the member of the same name, which stays unchanged. The casts are unchecked,
// so details of another class would be undefined behaviour.
void Result::setFormatDetails(uint64_t format, const orvane::lvx::CBarcodeDetails& details) {
    using namespace orvane::lvx;
    switch (format) {
        case orvane::BF_PDF417:
            pdf417Details = static_cast<const CPDF417Details&>(details);
            break;
        case orvane::BF_QR_CODE:
            qrDetails = static_cast<const CQRCodeDetails&>(details);
            break;
        case orvane::BF_DATAMATRIX:
            dataMatrixDetails = static_cast<const CDataMatrixDetails&>(details);
            break;
        case orvane::BF_AZTEC:
            aztecDetails = static_cast<const CAztecDetails&>(details);
            break;
        default:
            break;
    }
}

// When a exceeds the reference, its weight grows by the same ratio, up to 1, where b no longer
// counts. With a 90, b 60, weight 0.5 and reference 60, the weight becomes 0.75 and the result is
// 68 + 15 = 83.
int CombineConfidence(float a, float b, float weight, float reference) {
    const float ratio = a / reference;
    if (ratio > 1) weight = std::min(ratio * weight, 1.0f);
    // Each share is rounded on its own, so the sum can differ by one from rounding the total.
    const int confidence =
        MathUtils::truncate(weight * a + 0.5f) + MathUtils::truncate(std::abs(1 - weight) * b + 0.5f);
    return std::min(confidence, 100);
}

}  // namespace matrixcore
