#include "oned/symbol_profile.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <map>
#include <numeric>

#include "oned/character_candidates.h"
#include "oned/format_families.h"
#include "oned/oned_decoder_base.h"

namespace orvane::lvx {
namespace {

// Formats whose end patterns also stand inside of characters.
constexpr uint64_t kEndsInsideOfCharacters = BF_ITF | BF_INDUSTRIAL_25 | BF_MATRIX_25 | BF_MSI_CODE;

// Of the middle third, so that damage to a third of the rows doesn't count.
double MeanOfMiddle(std::vector<double>& values) {
    std::sort(values.begin(), values.end());
    const auto cut = static_cast<std::ptrdiff_t>(values.size() / 3);
    const double sum = std::accumulate(values.begin() + cut, values.end() - cut, 0.0);
    return sum / static_cast<double>(values.size() - 2 * cut);
}

// The bar that begins next to a place on the row, in fine units; -1 when the row has no bar.
int FindBarAt(const LVXOnedRowDecoder& row, int place) {
    int nearest = -1, least = std::numeric_limits<int>::max();
    for (int i = row.mSpanFirst; i <= row.mSpanLast; ++i) {
        const int distance = std::abs(row.mElements[i].finerStart - place);
        if (row.mElements[i].colour == 0 || distance >= least) continue;
        nearest = i;
        least = distance;
    }
    return nearest;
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
      mCharacters(static_cast<int>(decoder.mUnitSequence.size()) - 2),
      mStep(decoder.mBarcodeFormat & kTwoWidthFormats ? 2 : 1) {
    const bool isHalfPair = mLayout.isInterleaved && mCharacters % 2 != 0;
    if (mLayout.elements == 0 || mCharacters < 1 || isHalfPair || decoder.mNoStartStop) return;
    CollectRows();
    if (!mRows.empty()) AverageWidths();
}

// Rows on which a blot hides a whole character look like a shorter text, but others show them all.
void SymbolProfile::CollectRows() {
    const std::vector<int>& sequence = mDecoder.mUnitSequence;
    const int count = mLayout.CountElements(mCharacters);
    std::map<int, size_t> rowsOfLongerText;  // by number of elements
    for (const OVRef<LVXOnedRowDecoder>& row : mDecoder.mScanRows) {
        const std::vector<SegmentInfo>& elements = row->mElements;
        const int first = FindBarAt(*row, mDecoder.mUnits[sequence[1]].mFirstElement);
        const int stop = FindBarAt(*row, mDecoder.mUnits[sequence.back()].mFirstElement);
        if (first < 0 || count <= 0) continue;
        if (stop - first != count) {
            if (stop - first > count && (stop - first) % mLayout.pitch == 0) ++rowsOfLongerText[stop - first];
            continue;
        }
        const double pixels = std::accumulate(elements.begin() + first, elements.begin() + stop, 0,
                                              [](int sum, const SegmentInfo& element) { return sum + element.length; });
        if (pixels > 0) mRows.push_back({elements, first, stop, pixels});
    }
    const bool needsRow = (mDecoder.mBarcodeFormat & kEndsInsideOfCharacters) != 0;
    mHasOtherLength = (needsRow && mRows.empty()) ||
                      std::any_of(rowsOfLongerText.begin(), rowsOfLongerText.end(),
                                  [this](const auto& length) { return length.second >= mRows.size(); });
}

void SymbolProfile::AverageWidths() {
    std::vector<double> widths(mRows.size());
    for (int i = 0; i < mLayout.CountElements(mCharacters); ++i) {
        std::transform(mRows.begin(), mRows.end(), widths.begin(),
                       [i](const Row& row) { return row.elements[row.first + i].length / row.pixels; });
        mWidths.push_back(MeanOfMiddle(widths));
    }
}

SymbolProfile::Characters SymbolProfile::GetCharacters(const std::vector<int>& choices) const {
    CandidateChooser chooser(choices);
    Characters characters;
    for (int i = 0; i < mCharacters; ++i) {
        const OnedPattern* pattern = chooser.Next(mDecoder.mUnits[mDecoder.mUnitSequence[i + 1]]);
        if (!pattern) return {};
        characters.push_back(pattern->mValues);
    }
    return characters;
}

double SymbolProfile::MeasureError(const WidthModel& model, int character, const int* modules) const {
    PatternError error;
    for (int i = 0; i < mLayout.elements; ++i) {
        const int element = mLayout.FirstElement(character) + i * mLayout.stride;
        error.Add(element, (model.CountModules(element, mWidths[element]) - modules[i]) / mStep);
    }
    return error.Get();
}

const int* SymbolProfile::FindNearest(const WidthModel& model, int character, const int* except) const {
    const OnedFragmentParams& params = mDecoder.mFragmentParams[0];
    const int* nearest = nullptr;
    double leastError = std::numeric_limits<double>::max();
    for (int row = 0; row < params.patternCount; ++row) {
        const int* modules = params.patternTable + static_cast<std::ptrdiff_t>(row) * mLayout.elements;
        if (except && std::equal(modules, modules + mLayout.elements, except)) continue;
        const double error = MeasureError(model, character, modules);
        if (error >= leastError) continue;
        nearest = modules;
        leastError = error;
    }
    return nearest;
}

// The characters given set the scale only to begin with: those that the widths speak for take their places.
bool SymbolProfile::FitFreely(Characters characters, WidthModel& model) const {
    constexpr int kMostRounds = 5;
    for (int round = 0; round < kMostRounds; ++round) {
        model = {};
        for (int i = 0; i < mCharacters; ++i) {
            for (int k = 0; k < mLayout.elements; ++k) {
                const int element = mLayout.FirstElement(i) + k * mLayout.stride;
                model.Add(element, characters[i][k], mWidths[element]);
            }
        }
        if (!model.Fit()) return false;
        Characters nearest;
        for (int i = 0; i < mCharacters; ++i) nearest.push_back(FindNearest(model, i));
        if (nearest == characters) break;
        characters = std::move(nearest);
    }
    return true;
}

bool SymbolProfile::AreCharactersDoubtful(const WidthModel& model, const Characters& characters) const {
    constexpr size_t kLeastRows = 3;
    constexpr double kClearDifference = 0.25, kDoubtfulDifference = 0.3;
    // Any wide and narrow bits are a digit of MSI: nothing else tells a wrong one.
    const double leastLead = mDecoder.mBarcodeFormat == BF_MSI_CODE ? 0.1 : -kClearDifference;
    if (mRows.size() < kLeastRows) return false;
    int doubtful = 0;
    for (int i = 0; i < mCharacters; ++i) {
        const int* rival = FindNearest(model, i, characters[i]);
        const double lead = MeasureError(model, i, rival) - MeasureError(model, i, characters[i]);
        if (lead < leastLead) return true;
        if (lead < kDoubtfulDifference) ++doubtful;
    }
    // The check digit of Code 11 settles one doubtful character, not two.
    return mDecoder.mBarcodeFormat == BF_CODE_11 && doubtful > 1;
}

const OnedPattern& SymbolProfile::GetEnd(bool atStart) const {
    const std::vector<int>& sequence = mDecoder.mUnitSequence;
    return mDecoder.mUnits[atStart ? sequence.front() : sequence.back()].mCandidates[0];
}

int SymbolProfile::FindEndElement(const Row& row, bool atStart) const {
    if (!atStart) return row.stop;
    const int span = (GetEnd(true).mElementCount - 1) * mLayout.GetEndStride() + 1;
    return row.first - (span + 1) / 2 * 2;  // a space stands between the last bar and the first character
}

// Zeros of MSI are narrow bars and wide spaces without exception, like a fence. The start pattern is the other way
// round.
bool SymbolProfile::StartStandsOut() const {
    constexpr double kLeastContrast = 1.5;  // true codes have 2
    std::vector<double> contrasts;
    for (const Row& row : mRows) {
        const int start = FindEndElement(row, true);
        if (start < 0) continue;
        double pixels[2] = {0, 0};  // of bars and spaces
        for (int i = row.first; i < row.stop; ++i) pixels[(i - row.first) % 2] += row.elements[i].length;
        const double bars = pixels[0], spaces = pixels[1], pairs = (row.stop - row.first) / 2;
        contrasts.push_back(
            (row.elements[start].length * pairs / bars + spaces / pairs / row.elements[start + 1].length) / 2);
    }
    return !contrasts.empty() && MeanOfMiddle(contrasts) >= kLeastContrast;
}

// By how much the pattern is off its widths.
double SymbolProfile::MeasureEnd(const WidthModel& model, const Row& row, bool atStart) const {
    const OnedPattern& pattern = GetEnd(atStart);
    const int first = FindEndElement(row, atStart), stride = mLayout.GetEndStride();
    const int last = first + (pattern.mElementCount - 1) * stride;
    if (first < 0 || last >= static_cast<int>(row.elements.size())) return std::numeric_limits<double>::max();
    PatternError error;
    for (int i = 0; i < pattern.mElementCount; ++i) {
        const double width = row.elements[first + i * stride].length / row.pixels;
        error.Add(i * stride, (model.CountModules(i * stride, width) - pattern.mValues[i]) / mStep);
    }
    return error.Get();
}

// Paper is wider than any space inside of the symbol. Less of it where the row ends is as good as nothing.
SymbolProfile::Beside SymbolProfile::LookBeside(const Row& row, bool atStart) const {
    constexpr float kLeastPaper = 1.2f;  // of the widest space inside
    const int first = FindEndElement(row, atStart), count = static_cast<int>(row.elements.size());
    const int beside = atStart ? first - 1 : first + (GetEnd(false).mElementCount - 1) * mLayout.GetEndStride() + 1;
    if (beside < 0 || beside >= count) return Beside::kNothing;
    int widest = 0;
    for (int i = row.first + 1; i < row.stop; i += 2) widest = std::max(widest, row.elements[i].length);
    if (row.elements[beside].length >= kLeastPaper * widest) return Beside::kPaper;
    return beside == 0 || beside == count - 1 ? Beside::kNothing : Beside::kAnything;
}

// A blot may hide an end on many rows, but not on all: one row of `leastShare` has to show it.
template <class IsEnd>
bool SymbolProfile::HasBothEnds(const WidthModel& model, int leastShare, const IsEnd& isEnd) const {
    const auto hasEnd = [&](bool atStart) {
        const auto rows = std::count_if(mRows.begin(), mRows.end(), [&](const Row& row) {
            return isEnd(MeasureEnd(model, row, atStart), LookBeside(row, atStart));
        });
        return leastShare * rows >= static_cast<std::ptrdiff_t>(mRows.size());
    };
    return hasEnd(true) && hasEnd(false);
}

// The paper around a code tells it from a part of a longer one. A picture cut close to its code has none at either end,
// one that cuts a code off has it at the other. Where the end pattern also stands inside of characters, these two are
// all that can be told apart; other patterns only have to be clear where paper is missing.
bool SymbolProfile::EndsAsRead(const WidthModel& model) const {
    constexpr uint64_t kShortEnds = BF_CODABAR | BF_CODE_11;
    constexpr int kFewCharacters = 5;      // more aren't read from other codes by chance
    constexpr double kLargestError = 1.5;  // what damage and blur do to true patterns stays below
    constexpr double kClearError = 0.7;    // one misread element makes 1
    const uint64_t format = mDecoder.mBarcodeFormat;
    const bool isPicture{mDecoder.mBinaryImage};  // lines that are given as widths end with the symbol

    if (format & kEndsInsideOfCharacters) {
        const auto hasBothBeside = [&](Beside wanted) {
            return HasBothEnds(model, 2,
                               [=](double error, Beside beside) { return error < kLargestError && beside == wanted; });
        };
        return hasBothBeside(Beside::kPaper) || hasBothBeside(Beside::kNothing);
    }
    const bool needsPaper = isPicture && ((format & kShortEnds) || mCharacters <= kFewCharacters);
    return HasBothEnds(model, 4, [=](double error, Beside beside) {
        if (!needsPaper || beside == Beside::kPaper) return error < kLargestError;
        return beside == Beside::kNothing && error < kClearError;
    });
}

bool SymbolProfile::Contradicts(const std::vector<int>& choices) const {
    if (mHasOtherLength) return true;
    const OnedFragmentParams& params = mDecoder.mFragmentParams[0];
    if (mWidths.empty() || !params.patternTable || params.elementsPerPattern != mLayout.elements) return false;
    const Characters characters = GetCharacters(choices);
    WidthModel model;
    if (characters.empty()) return false;
    if (!FitFreely(characters, model)) return !StartStandsOut();
    return AreCharactersDoubtful(model, characters) || !EndsAsRead(model);
}

}  // namespace orvane::lvx
