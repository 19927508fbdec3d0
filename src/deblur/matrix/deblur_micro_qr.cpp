/*
 * Reads a blurred Micro QR code from its single finder pattern in the top left corner of the code
 * rectangle. Run fixes the order: the finder pattern gives the module size, that size leads to the
 * grid lines, and the completed lines bound the modules that ReadModuleInfo samples and hands to
 * DecodeSampledMatrix. A failed step or an expired time ends the run with false, while true only
 * says that the reading was carried through; a decoded code shows in mResult. The steps share the
 * rectangle, the module size and the lines as members, so their order can't change.
 */
#include "deblur/matrix/deblur_micro_qr.h"

#include <string>

#include "deblur/grid/module_grid_lines.h"
#include "main/lvx_img_readbarcode/matrix_result.h"
#include "main/lvx_img_readbarcode/qr/micro_qr_decoder.h"
#include "main/lvx_img_readbarcode/qr/micro_qr_sampler.h"
#include "pipeline/format_groups.h"
#include "platform/base/mathutils.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {

bool DeblurMicroQRCode::Run() {
    constexpr int kMostModulesOfImage = 30, kLeastModules = 10;
    if (!PrepareCodeRegion(BFG_MICRO_QR, kMostModulesOfImage, kLeastModules) || !FindFinderPattern()) return false;
    if (!LocateGridLines() || !CompleteSquareGrid() || IsTimeUp() || !HasTwoPixelsAModule()) return false;
    mModuleInfo.emplace(*mWorkImage, mLines, false);
    return !IsTimeUp() && ReadModuleInfo();
}

bool DeblurMicroQRCode::FindFinderPattern() {
    constexpr int kBandModules = 2, kMostHalfSize = 6;
    const int side = GetFinderSide();
    FinderPattern finder{.box = {mCodeRect.top, mCodeRect.top + side, mCodeRect.left, mCodeRect.left + side}};
    if (!RefineFinderPatternBox(finder, kBandModules, false)) return false;
    mFinderModuleSize = RobustMeanOfPositive(finder.moduleSizes);
    if (!(mFinderModuleSize > 0)) return false;

    mCodeRect.top = finder.box.top;
    mCodeRect.left = finder.box.left;
    const float sides = float(mCodeRect.bottom - mCodeRect.top + mCodeRect.right - mCodeRect.left);
    // This is half the modules a side less 4.5, so 11 modules give 1 and 17 give 4. The limit
    // leaves room for a rough rectangle; CompleteSquareGrid makes the strict choice.
    return MathUtils::round(sides * (0.25f / mFinderModuleSize) - 4.5f) < kMostHalfSize;
}

// 11, 13, 15 or 17 modules a side.
bool DeblurMicroQRCode::CompleteSquareGrid() {
    // N modules have N + 1 lines on each axis: 12 + 12 lines give (24 - 4) / 4 = 5, hence 11
    // modules. With one line missed it is 4.75, which still rounds to 5.
    const int halfSize = MathUtils::round(float(mLines[0].size() + mLines[1].size() - 4) * 0.25f);
    if (halfSize < 5 || halfSize > 8) return false;
    const int modules = 2 * halfSize + 1;
    CompleteGridLines(mCodeRect, {modules, modules}, mLines, 0);
    return true;
}

ModuleGreyLevels DeblurMicroQRCode::MarkAndMeasure(ImageModuleInfo& info) const {
    info.MarkMicroQRFixedPatterns();
    return info.MeasureMicroQRGreyLevels();
}

void DeblurMicroQRCode::DecodeSampledMatrix() {
    const matrixcore::qrcode::Decoder decoder(mMirrorMode, false);
    const OVRef<matrixcore::DecoderResult> decoded = matrixcore::qrcode::DecodeMicroQR(decoder, CopyOf(*mBitMatrix));
    // With mResult still empty, ReadModuleInfo may sharpen the values and call this once more.
    if (!decoded) return;

    const auto cornerAt = [&](int y, int x) { return MakeOVRefOfObject<matrixcore::ResultPoint>(x, y); };
    LVXMicroQRModuleSampler sampler(mWorkImage, mWorkImage, mHints);
    const int top = mLines[0].front(), bottom = mLines[0].back(), left = mLines[1].front(), right = mLines[1].back();
    const int modules = int(mBitMatrix->width);
    const int samplingScore = ScoreSampling(
        sampler, sampler.CreateTransform(cornerAt(top, left), cornerAt(top, right), cornerAt(bottom, left),
                                         cornerAt(bottom, right), modules, modules));
    mResult = MakeResult(*decoded, BF_MICRO_QR);
    mResult->setConfidence(
        matrixcore::CombineLevelAndCodewordScore(matrixcore::qrcode::ScoreOfMicroQRLevel(decoded->getECLevel()),
                                                 matrixcore::ScoreDecodedCodewords(*decoded, samplingScore)));
}

}  // namespace orvane::lvx
