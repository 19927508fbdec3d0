#include "oned/symbol_profile.h"

#include <algorithm>
#include <limits>
#include <numeric>

#include "oned/character_candidates.h"
#include "oned/format_families.h"
#include "oned/oned_decoder_base.h"

namespace orvane::lvx {
namespace {

// Element widths by module counts: a line for the bars and one for the spaces, which ink spread sets apart but doesn't
// turn.
class WidthModel {
public:
    void Add(int element, int modules, double width) {
        Sums& sums = mSums[element % 2];
        ++sums.count;
        sums.modules += modules;
        sums.widths += width;
        sums.squares += modules * modules;
        sums.products += modules * width;
    }

    // False when the widths don't grow with the modules.
    bool Fit() {
        double variance = 0, covariance = 0;
        for (const Sums& sums : mSums) {
            if (sums.count == 0) continue;
            variance += sums.squares - sums.modules * sums.modules / sums.count;
            covariance += sums.products - sums.modules * sums.widths / sums.count;
        }
        if (variance <= 0 || covariance <= 0) return false;
        mModule = covariance / variance;
        for (int colour = 0; colour < 2; ++colour) {
            const Sums& sums = mSums[colour];
            if (sums.count > 0) mSpread[colour] = (sums.widths - mModule * sums.modules) / sums.count;
        }
        return true;
    }

    double CountModules(int element, double width) const { return (width - mSpread[element % 2]) / mModule; }

private:
    struct Sums {
        int count = 0;
        double modules = 0, widths = 0, squares = 0, products = 0;
    };
    Sums mSums[2];
    double mModule = 0, mSpread[2] = {0, 0};
};

// Of the middle half, so that a speck on a few rows doesn't count.
double MeanOfMiddle(std::vector<double>& values) {
    std::sort(values.begin(), values.end());
    const auto cut = static_cast<std::ptrdiff_t>(values.size() / 4);
    const double sum = std::accumulate(values.begin() + cut, values.end() - cut, 0.0);
    return sum / static_cast<double>(values.size() - 2 * cut);
}

}  // namespace

SymbolProfile::Layout SymbolProfile::LayoutOf(uint64_t format) {
    switch (format) {
        case BF_CODE_39:
            return {9, 10};
        case BF_CODABAR:
            return {7, 8};
        case BF_CODE_11:
        case BF_MATRIX_25:
            return {5, 6};
        case BF_CODE_93:
        case BF_CODE_128:
            return {6, 6};
        case BF_MSI_CODE:
            return {8, 8};
        case BF_INDUSTRIAL_25:
            return {5, 10, 2};
        case BF_ITF:
            return {5, 10, 2, true};
        default:
            return {};
    }
}

SymbolProfile::SymbolProfile(const LVXOnedDecoderBase& decoder)
    : mDecoder(decoder),
      mLayout(LayoutOf(decoder.mBarcodeFormat)),
      mCharacters(static_cast<int>(decoder.mUnitSequence.size()) - 2) {
    constexpr size_t kLeastRows = 3;
    if (mLayout.elements == 0 || mCharacters < 1) return;
    const int count = mLayout.CountElements(mCharacters);
    std::vector<std::vector<double>> widths(count);  // by element, then by row
    for (const OVRef<LVXOnedRowDecoder>& row : decoder.mScanRows) {
        if (row->mStartUnit < 0 || row->mStopUnit < 0) continue;
        const int first = decoder.mUnits[row->mStartUnit].mLastElement + 1;
        if (decoder.mUnits[row->mStopUnit].mFirstElement - first != count) continue;
        const SegmentInfo* elements = row->mElements.data() + first;
        const double pixels = std::accumulate(elements, elements + count, 0,
                                              [](int sum, const SegmentInfo& element) { return sum + element.length; });
        for (int i = 0; i < count; ++i) widths[i].push_back(elements[i].length / pixels);
    }
    if (count == 0 || widths.front().size() < kLeastRows) return;
    mWidths.resize(count);
    std::transform(widths.begin(), widths.end(), mWidths.begin(), MeanOfMiddle);
}

bool SymbolProfile::Contradicts(const std::vector<int>& choices) const {
    // Sums of squares over a character's elements, in the step from one width to the next.
    constexpr double kLargestErrorOfTruth = 0.5, kClearDifference = 0.4, kDoubtfulDifference = 0.3;
    const OnedFragmentParams& params = mDecoder.mFragmentParams[0];
    if (mWidths.empty() || !params.patternTable || params.elementsPerPattern != mLayout.elements) return false;

    CandidateChooser chooser(choices);
    std::vector<const int*> characters;
    WidthModel model;
    for (int i = 0; i < mCharacters; ++i) {
        const OnedPattern* pattern = chooser.Next(mDecoder.mUnits[mDecoder.mUnitSequence[i + 1]]);
        if (!pattern) return false;
        characters.push_back(pattern->mValues);
        for (int k = 0; k < mLayout.elements; ++k) {
            const int element = mLayout.FirstElement(i) + k * mLayout.stride;
            model.Add(element, pattern->mValues[k], mWidths[element]);
        }
    }
    if (!model.Fit()) return false;

    const double step = mDecoder.mBarcodeFormat & kTwoWidthFormats ? 2 : 1;  // modules
    const auto measureError = [&](int character, const int* modules) {
        double error = 0;
        for (int k = 0; k < mLayout.elements; ++k) {
            const int element = mLayout.FirstElement(character) + k * mLayout.stride;
            const double difference = (model.CountModules(element, mWidths[element]) - modules[k]) / step;
            error += difference * difference;
        }
        return error;
    };
    int doubtful = 0;
    for (int i = 0; i < mCharacters; ++i) {
        double rivalError = std::numeric_limits<double>::max();
        for (int row = 0; row < params.patternCount; ++row) {
            const int* modules = params.patternTable + static_cast<std::ptrdiff_t>(row) * mLayout.elements;
            if (std::equal(modules, modules + mLayout.elements, characters[i])) continue;
            rivalError = std::min(rivalError, measureError(i, modules));
        }
        const double lead = rivalError - measureError(i, characters[i]);
        if (lead < -kClearDifference && rivalError < kLargestErrorOfTruth) return true;
        if (lead < kDoubtfulDifference) ++doubtful;
    }
    // The check digit of Code 11 settles one doubtful character, not two.
    return mDecoder.mBarcodeFormat == BF_CODE_11 && doubtful > 1;
}

}  // namespace orvane::lvx
