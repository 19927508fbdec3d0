/*
 * Reads a blurred QR code from the grid that its three finder patterns span. Run refines the
 * finder patterns, completes a square grid of lines and decodes the whole code from it. If that
 * brings no result, a code whose sides are taken as located is drawn again on an even grid, while
 * other codes are tried between their alignment patterns. The ways share mLines, mFinders and
 * mModuleInfo and leave a decoded code in mResult, which each later way checks first. Run can
 * return true with mResult empty.
 */
#include "deblur/matrix/deblur_qr.h"

#include <algorithm>
#include <vector>

#include "deblur/grid/module_grid_lines.h"
#include "main/lvx_img_readbarcode/qr/qr_decoder.h"
#include "main/lvx_img_readbarcode/qr/qr_result.h"
#include "main/lvx_img_readbarcode/qr/qr_sampler.h"
#include "pipeline/format_groups.h"
#include "platform/base/mathutils.h"
#include "settings/barcode_format.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

constexpr int kFinderModules = 7;

}  // namespace

DeblurQRCode::DeblurQRCode(const DeblurRequest& request, bool model1, bool keepsOuterLines, Sides sides)
    : DeblurQRBase(request, sides), mIsModel1(model1), mKeepsOuterLines(keepsOuterLines), mSides(sides) {}

bool DeblurQRCode::Run() {
    constexpr int kMostModulesOfImage = 300, kLeastModules = 16;
    if (!PrepareCodeRegion(BFG_QR, kMostModulesOfImage, kLeastModules) || !FindFinderPatterns()) return false;
    if (!LocateGridLines() || !CompleteSquareGrid() || IsTimeUp() || !HasTwoPixelsAModule()) return false;
    mModuleInfo.emplace(*mWorkImage, mLines, false);
    if (IsTimeUp()) return false;
    // A failed decode doesn't stop the run here; false means that the time ran out or that no
    // matrix could be made.
    if ((mPartitionModes & PM_WHOLE_BARCODE) && !ReadModuleInfo()) return false;
    if (mSides == Sides::kAsLocated) {
        if (!mResult) ReadByEvenLines();
        return true;
    }
    // The test has to come after the whole reading, because DecodeSampledMatrix can change
    // mIsModel1.
    if ((mPartitionModes & PM_ALIGNMENT_PARTITION) && !mResult && !mIsModel1) {
        ReadVersionInformation();
        DecodeByAlignmentPartition();
    }
    return true;
}

bool DeblurQRCode::FindFinderPatterns() {
    constexpr int kBandModules = 3, kMostModules = 200;
    // The side is taken before the loop, as each refinement overwrites mModuleSize. All three
    // boxes thus start with the same size, while the search band of a later one follows the size
    // measured last.
    const int side = GetFinderSide();
    const auto [top, bottom, left, right] = mCodeRect;
    mFinders[0].box = {top, top + side, left, left + side};
    mFinders[1].box = {top, top + side, right - side, right};
    mFinders[2].box = {bottom - side, bottom, left, left + side};
    std::vector<float> moduleSizes;
    for (FinderPattern& finder : mFinders) {
        if (!RefineFinderPatternBox(finder, kBandModules, true)) return false;
        moduleSizes.insert(moduleSizes.end(), finder.moduleSizes.begin(), finder.moduleSizes.end());
    }
    mFinderModuleSize = RobustMeanOfPositive(moduleSizes);
    if (!(mFinderModuleSize > 0)) return false;

    const PixelRect &topLeft = mFinders[0].box, &topRight = mFinders[1].box, &bottomLeft = mFinders[2].box;
    mCodeRect = {(topLeft.top + topRight.top) / 2, bottomLeft.bottom, (bottomLeft.left + topLeft.left) / 2,
                 topRight.right};
    const float between = float(bottomLeft.top - topLeft.bottom + topRight.left - topLeft.right);
    // Between the finder patterns lie 4 * version + 3 modules on each axis, so both gaps together
    // hold 8 * version + 6. Version 7 has gaps of 31 modules: 62 / 8 - 0.75 = 7.
    const int version = MathUtils::round(between * (0.125f / mFinderModuleSize) - 0.75f);
    return 4 * version + 17 <= kMostModules;
}

bool DeblurQRCode::CompleteSquareGrid() {
    constexpr int kLeastModules = 21, kMostModules = 181, kFinderLines = 8;
    for (std::vector<int>& lines : mLines) {
        const size_t count = lines.size();
        const bool isOdd = count % 2 != 0;  // a code has an even number
        // A last line less than 0.4 modules behind its neighbour can't bound a module of its own;
        // left in, it would raise the count below.
        if (isOdd && float(lines[count - 1] - lines[count - 2]) < 0.4f * mFinderModuleSize) lines.pop_back();
    }
    // Sides grow in steps of four modules. For 45 modules both axes have 46 lines, and (92 - 4) /
    // 8 = 11 gives 4 * 11 + 1 = 45. Three missed lines give 10.625, which still rounds to 11.
    const int modules = 4 * MathUtils::round(float(mLines[0].size() + mLines[1].size() - 4) * 0.125f) + 1;
    if (modules > kMostModules) return false;
    const int side = std::max(modules, kLeastModules);
    CompleteGridLines(mCodeRect, {side, side}, mLines, mKeepsOuterLines ? kFinderLines : 0);
    return true;
}

// Blur moves the borders of a finder pattern, but not the centre of its ink.
OVPoint_<float> DeblurQRCode::MeasureFinderMiddle(const PixelRect& box) const {
    constexpr int kRounds = 3;  // each looks around the middle that the last one found
    const float half = mFinderModuleSize * kFinderModules / 2;
    OVPoint_<float> middle(float(box.left + box.right) / 2, float(box.top + box.bottom) / 2);
    for (int round = 0; round < kRounds; ++round) {
        const PixelRect window = ClampedToImage({MathUtils::round(middle.y - half), MathUtils::round(middle.y + half),
                                                 MathUtils::round(middle.x - half), MathUtils::round(middle.x + half)});
        int64_t ink = 0, inkTimesX = 0, inkTimesY = 0;
        for (int y = window.top; y <= window.bottom; ++y) {
            const uint8_t* row = mWorkImage->ptr(y);
            for (int x = window.left; x <= window.right; ++x) {
                // Each pixel pulls by its darkness: 255 at x = 10 and 85 at x = 14 put the middle
                // at (2550 + 1190) / 340 = 11.
                const int darkness = 255 - row[x];
                ink += darkness;
                inkTimesX += int64_t{darkness} * x;
                inkTimesY += int64_t{darkness} * y;
            }
        }
        // A purely white window has no centre of ink; the last middle stays and nothing is divided
        // by zero.
        if (ink == 0) break;
        middle = {float(double(inkTimesX) / double(ink)), float(double(inkTimesY) / double(ink))};
    }
    return middle;
}

void DeblurQRCode::ReadByEvenLines() {
    const OVPoint_<float> topLeft = MeasureFinderMiddle(mFinders[0].box),
                          topRight = MeasureFinderMiddle(mFinders[1].box),
                          bottomLeft = MeasureFinderMiddle(mFinders[2].box);
    // The fourth corner has no finder pattern, so it completes a parallelogram: (20, 20), (100,
    // 22) and (18, 100) lead to (98, 102). The points are centres of finder patterns, 3.5 modules
    // inside the code, which the call below is told.
    const OVPoint_<float> bottomRight(topRight.x + bottomLeft.x - topLeft.x, topRight.y + bottomLeft.y - topLeft.y);
    const int modules = int(mLines[0].size()) - 1;
    if (!DrawOnEvenGrid({topLeft, topRight, bottomRight, bottomLeft}, kFinderModules / 2.0f, modules, mLines)) return;
    // The module information was made from the earlier lines and must be built anew before the
    // next reading.
    mModuleInfo.emplace(*mWorkImage, mLines, false);
    ReadModuleInfo();
}

ModuleGreyLevels DeblurQRCode::MarkAndMeasure(ImageModuleInfo& info) const {
    info.MarkQRFinderPatterns();
    return info.MeasureQRGreyLevels();
}

void DeblurQRCode::DecodeSampledMatrix() {
    using matrixcore::qrcode::CreateBitMatrixParser;
    matrixcore::qrcode::Decoder decoder(mMirrorMode, mIsModel1);
    const OVRef<matrixcore::DecoderResult> decoded = decoder.decode(CopyOf(*mBitMatrix), false);
    if (!decoded) {
        if (!mIsModel1) return;
        // The format information may show that the code isn't model 1 after all. The flag taken
        // from it counts for the next decode and decides whether Run goes on to the alignment
        // patterns.
        const auto parser = CreateBitMatrixParser(CopyOf(*mBitMatrix), true, false);
        if (!parser) return;
        parser->readFormatInformation();
        mIsModel1 = parser->model1;
        return;
    }
    constexpr int kFinderCentre = 3, kAlignmentFromEnd = 7, kLeastWithAlignment = 25;
    const int side = int(mBitMatrix->width), far = side - 1 - kFinderCentre;
    // Codes of 21 modules have no alignment pattern, so the transform gets none. From 25 modules
    // on, its centre is the seventh module from the end, which is module 18 of 25.
    const OVRef<matrixcore::ResultPoint> alignment =
        side < kLeastWithAlignment ? nullptr : GetModuleCentre(side - kAlignmentFromEnd, side - kAlignmentFromEnd);
    const LVXQRModuleSampler sampler(mWorkImage, mWorkImage, mHints, false);
    const int samplingScore =
        ScoreSampling(sampler, matrixcore::qrcode::CreateTransform(
                                   *GetModuleCentre(kFinderCentre, kFinderCentre), *GetModuleCentre(kFinderCentre, far),
                                   *GetModuleCentre(far, kFinderCentre), alignment.get(), side, side));
    mResult = MakeResult(*decoded, BF_QR_CODE);
    matrixcore::qrcode::CompleteQRResult(*mResult, *decoded, side, decoder.model1, samplingScore);
}

}  // namespace orvane::lvx
