// From grid lines that were found to those of a symbol size, and the attempts at reading them.
#include <algorithm>
#include <cstdlib>

#include "deblur/grid/module_grid_lines.h"
#include "deblur/matrix/deblur_datamatrix.h"
#include "platform/base/mathutils.h"
#include "settings/mode_values.h"

namespace orvane::lvx {

// Works from the current mCodeRect and mModuleSizes. Whoever changes these has to call it again
// before relying on mLines.
void DeblurDataMatrix::LocateLines(bool edgeMode, bool integerStepping) {
    LocateModuleGridLines(mCodeRect, mModuleSizes, mRegions, mLines, edgeMode, integerStepping);
}

// Goes from lines to a symbol size, makes the lines fit it, then samples the whole grid and,
// failing that, the data regions. True means that there is a result, not merely a sampled grid.
bool DeblurDataMatrix::ReadOneFamily() {
    LocateLines(mIsBlurred, false);
    if (mLines[0].empty() || mLines[1].empty()) return false;
    // Lines are borders, so 25 of them enclose 24 modules. The check for empty lines above keeps
    // this from becoming -1.
    DataMatrixSizeQuery query = QueryFor({float(mLines[0].size() - 1), float(mLines[1].size() - 1)});
    query.wantsAlternative = true;
    const DataMatrixSizeChoice choice = ChooseSymbolSize(query);
    if (!choice.isFound) return false;
    mSize = choice.size;
    mModuleSizes = SizesFor(mSize.modules);
    if (!choice.isExact && !FitLinesToSize(choice)) return false;

    mModuleSize = (mModuleSizes[0] + mModuleSizes[1]) / 2;
    // If the whole grid yields no modules at all, the data regions aren't tried either. A grid
    // that was sampled but not decoded does go on to them.
    if ((mPartitionModes & PM_WHOLE_BARCODE) && !SampleWholeGrid()) return false;
    if (!mResult && (mPartitionModes & PM_ALIGNMENT_PARTITION) && !mIsEcc000 && !IsTimeUp()) ReadByDataRegions();
    return mResult.get() != nullptr;
}

// Strong blur hides most borders between modules, and with them the size of the code. What is left is the zone's own
// module size.
bool DeblurDataMatrix::ReadWithEverySize() {
    constexpr float kMostStretch = 1.2f, kMostDifference = 1.3f;
    // Beyond a solid line all is light, behind it only half of the modules: blurred, its border seems to lie farther
    // out.
    constexpr float kSolidLineExcess = 0.15f;
    if (!(mPartitionModes & PM_WHOLE_BARCODE)) return false;
    // This and the cleared hint stay in force after the return, for all sizes tried here.
    mIsEcc000 = false;
    mHint = {-1, -1};
    for (const DataMatrixSize& size : GetDataMatrixSizes()) {
        // Rectification stretches oblong codes.
        const auto [least, most] = std::minmax(
            {float(mInitialHeight) / float(size.modules[0]), float(mInitialWidth) / float(size.modules[1])});
        // Sum of both sides, to compare with mZoneModules. For 24 x 24 modules it is 48: a zone of
        // 60 is within the factor 1.3 (62.4), one of 64 is not. A rectangle of 240 x 150 pixels is
        // refused too, as modules of 10 x 6.25 differ by 1.6.
        const float modules = float(size.modules[0] + size.modules[1]);
        if (most > kMostStretch * least || modules > kMostDifference * mZoneModules ||
            mZoneModules > kMostDifference * modules) {
            continue;
        }
        // Checked after the cheap filter, right before sampling and decoding take time.
        if (IsTimeUp()) return false;
        mSize = size;
        mModuleSizes = SizesFor(size.modules);
        // A copy, so that the shift doesn't add up from size to size. Only the left and the bottom
        // move, where the solid lines are: by 3 pixels for modules of 20.
        PixelRect inner = mCodeRect;
        inner.left += MathUtils::round(kSolidLineExcess * mModuleSizes[1]);
        inner.bottom -= MathUtils::round(kSolidLineExcess * mModuleSizes[0]);
        if (!BuildUniformGridLines(inner, size.modules, mLines) || !SampleAndDecode()) continue;
        if (!mResult) {
            // Sharpens the values just measured and samples them again. SampleAndDecode would
            // build mModuleInfo anew and lose the sharpening.
            mModuleInfo->SharpenModuleValues();
            if (SampleModules()) DecodeModuleMatrix();
        }
        if (mResult) return true;
    }
    return false;
}

// Corrects in stages: drop surplus lines, widen the rectangle and search again, add a single line.
// If that isn't enough, one more search follows, with the alternative size or else with integer
// stepping.
bool DeblurDataMatrix::FitLinesToSize(const DataMatrixSizeChoice& choice) {
    bool isTrimmed;
    TrimSurplusLines(isTrimmed);
    // Negative for a surplus. 24 modules need 25 lines, so 23 lines give 2.
    const auto missing = [&](size_t axis) { return mSize.modules[axis] + 1 - int(mLines[axis].size()); };
    if (missing(0) != 0 || missing(1) != 0) {
        // Has to come before LocateLines, which searches in the widened rectangle.
        if (mDoubtfulSide != Doubtful::kNoSide) ExtendToMissingModules();
        LocateLines(false, false);
        AddOneMissingLine({int(mModuleSizes[0] / 2), int(mModuleSizes[1] / 2)});
    }
    if (HasAcceptableLines()) return true;
    if (choice.alternative.IsSet()) {
        mSize = choice.alternative;
        mModuleSizes = SizesFor(mSize.modules);
        LocateLines(mIsBlurred, false);
    } else {
        LocateLines(mIsBlurred, true);
    }
    // One pixel outside the outermost line is enough to complete the count.
    AddOneMissingLine({1, 1});
    return HasAcceptableLines();
}

// The right surplus is 1, as n modules have n + 1 lines. One line too few or too many is
// tolerated, but not one too many on both axes: for 24 x 24 modules 26 and 25 lines pass, 26 and
// 26 don't.
bool DeblurDataMatrix::HasAcceptableLines() const {
    const int surplusRows = int(mLines[0].size()) - mSize.modules[0];
    const int surplusColumns = int(mLines[1].size()) - mSize.modules[1];
    return surplusRows >= 0 && surplusRows < 3 && surplusColumns >= 0 && surplusColumns < 3 &&
           !(surplusRows == 2 && surplusColumns == 2);
}

void DeblurDataMatrix::TrimSurplusLines(bool& isTrimmed) {
    isTrimmed = false;
    if (mDoubtfulSide == Doubtful::kNoSide) return;
    const bool isHorizontal = mDoubtfulSide == Doubtful::kTop || mDoubtfulSide == Doubtful::kBottom;
    const bool isAtStart = mDoubtfulSide == Doubtful::kTop || mDoubtfulSide == Doubtful::kLeft;
    const size_t axis = isHorizontal ? 0 : 1;
    std::vector<int>& lines = mLines[axis];
    const std::ptrdiff_t surplus = std::ssize(lines) - (mSize.modules[axis] + 1);
    if (surplus <= 0) return;
    // All surplus lines go from the doubtful side: with 27 lines for 24 modules, two. At least
    // modules + 1 lines remain, so front() and back() below are valid. The rectangle follows,
    // since uniform lines may later be built from it.
    lines.erase(isAtStart ? lines.begin() : lines.end() - surplus, isAtStart ? lines.begin() + surplus : lines.end());
    if (axis == 0) {
        (isAtStart ? mCodeRect.top : mCodeRect.bottom) = isAtStart ? lines.front() : lines.back();
    } else {
        (isAtStart ? mCodeRect.left : mCodeRect.right) = isAtStart ? lines.front() : lines.back();
    }
    isTrimmed = true;
}

void DeblurDataMatrix::ExtendToMissingModules() {
    // After TrimSurplusLines the doubtful axis has no surplus, so the distance isn't negative. Two
    // missing lines with modules of 9.5 pixels give 19.
    const auto missingPixels = [&](size_t axis) {
        return int(float(mSize.modules[axis] + 1 - int(mLines[axis].size())) * mModuleSizes[axis]);
    };
    switch (mDoubtfulSide) {
        case Doubtful::kTop:
            mCodeRect.top -= missingPixels(0);
            break;
        case Doubtful::kRight:
            mCodeRect.right += missingPixels(1);
            break;
        case Doubtful::kBottom:
            mCodeRect.bottom += missingPixels(0);
            break;
        case Doubtful::kLeft:
            mCodeRect.left -= missingPixels(1);
            break;
        case Doubtful::kNoSide:
            break;
    }
    mCodeRect = ClampedToImage(mCodeRect);
    mModuleSizes = SizesFor(mSize.modules);
}

void DeblurDataMatrix::AddOneMissingLine(const ModuleCounts& distance) {
    const ModuleCounts extents = {mWorkImage->GetRows(), mWorkImage->GetCols()};
    for (size_t axis = 0; axis < 2; ++axis) {
        std::vector<int>& lines = mLines[axis];
        // Acts on an axis that lacks exactly one line; larger gaps are left for HasAcceptableLines
        // to refuse.
        if (lines.empty() || std::ssize(lines) != mSize.modules[axis]) continue;
        // Without a doubtful side the line is added at the top or on the right, the sides with the
        // timing patterns.
        const bool isAtEnd = axis == 0 ? mDoubtfulSide == Doubtful::kBottom : mDoubtfulSide != Doubtful::kLeft;
        if (isAtEnd) {
            lines.push_back(std::min(lines.back() + distance[axis], extents[axis]));
        } else {
            lines.insert(lines.begin(), std::max(lines.front() - distance[axis], 0));
        }
    }
}

// False when no modules could be sampled.
bool DeblurDataMatrix::SampleWholeGrid() {
    // Up to four attempts on the same size: lines as found, lines without surplus, uniform lines,
    // sharpened values. Each runs only if there is no result yet.
    if (!SampleAndDecode()) return false;
    if (mResult) return true;
    bool isTrimmed;
    TrimSurplusLines(isTrimmed);
    if (isTrimmed && !SampleAndDecode()) return false;
    if (mResult || IsTimeUp()) return true;

    // ECC 000 to 140 symbols have odd side lengths, ECC 200 symbols even ones.
    const int parity = mIsEcc000 ? 1 : 0;
    if (mSize.modules[0] % 2 == parity && mSize.modules[1] % 2 == parity &&
        BuildUniformGridLines(mCodeRect, mSize.modules, mLines)) {
        // The return value doesn't matter here: modules have been sampled before, so the caller
        // may go on to the data regions.
        SampleAndDecode();
    }
    if (mResult || IsTimeUp() || !mModuleInfo->HasLargeModules()) return true;
    mModuleInfo->SharpenModuleValues();
    if (SampleModules()) DecodeModuleMatrix();
    return true;
}

// Builds the module values anew from the current mLines, so changed lines take effect. True tells
// that modules were sampled; whether they could be read shows in mResult.
bool DeblurDataMatrix::SampleAndDecode() {
    mModuleInfo.emplace(*mWorkImage, mLines, mIsEcc000);
    if (!SampleModules()) return false;
    DecodeModuleMatrix();
    return true;
}

}  // namespace orvane::lvx
