/*
 * Prepares the decoder to read a barcode that follows a standard format but has its own start and
 * stop patterns or wide elements printed too wide. The specification is checked first, then the
 * decoder switches to the standard format, the rows are narrowed and measured again, and the own
 * patterns are stored. The flag for custom patterns is set last, so a setup that fails doesn't
 * turn it on.
 */
#include <algorithm>
#include <cctype>
#include <cmath>
#include <iterator>
#include <string>

#include "oned/oned_decoder_base.h"
#include "oned/rows/fine_units.h"
#include "settings/format_specification.h"

namespace orvane::lvx {
namespace {

// By bit of their format.
constexpr const char* kStandardFormats[] = {
    "BF_CODE_39",
    "BF_CODE_128",
    "BF_CODE_93",
    "BF_CODABAR",
    "BF_ITF",
    "BF_EAN_13",
    "BF_EAN_8",
    "BF_UPC_A",
    "BF_UPC_E",
    "BF_INDUSTRIAL_25",
    "BF_CODE_39_EXTENDED",
    "BF_GS1_DATABAR_OMNIDIRECTIONAL",
    "BF_GS1_DATABAR_TRUNCATED",
    "BF_GS1_DATABAR_STACKED",
    "BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL",
    "BF_GS1_DATABAR_EXPANDED",
    "BF_GS1_DATABAR_EXPANDED_STACKED",
    "BF_GS1_DATABAR_LIMITED",
};

// The place in the table is the number of the format's bit, so the order of the names must follow
// the format constants: the second name gives 2. The name is taken by value because it is changed
// to upper case.
uint64_t FindStandardFormat(std::string name) {  // 0 = unknown
    std::transform(name.begin(), name.end(), name.begin(), [](unsigned char c) { return std::toupper(c); });
    const auto place = std::find(std::begin(kStandardFormats), std::end(kStandardFormats), name);
    return place == std::end(kStandardFormats) ? 0 : uint64_t(1) << (place - std::begin(kStandardFormats));
}

// Each digit is the width of one element in modules, so 0 is refused. With a least length of 0 an
// empty text passes.
bool IsModuleRatio(const std::string& text, size_t leastLength) {
    constexpr size_t kMostElements = 16;
    return text.size() >= leastLength && text.size() <= kMostElements &&
           std::all_of(text.begin(), text.end(), [](char c) { return c >= '1' && c <= '9'; });
}

// Expects digits that IsModuleRatio has accepted; "1121" becomes 1, 1, 2, 1.
OVRef<OVArray<int>> ToModules(const std::string& ratio) {
    auto modules = MakeOVRefOfObject<OVArray<int>>(static_cast<std::ptrdiff_t>(ratio.size()));
    std::transform(ratio.begin(), ratio.end(), modules->data(), [](char c) { return c - '0'; });
    return modules;
}

// Takes the pixels that each wide element is printed too wide; what follows moves up. False when nothing would be left
// of an element or of the row.
bool ShrinkWideElements(LVXOnedRowDecoder& row, double excess) {
    if (row.mElements.empty()) return false;
    // In a row that runs towards smaller x, moving up means adding to x.
    const int direction = row.mElements.front().startX <= row.mElements.back().endX ? 1 : -1;
    int removed = 0, pixels = 0;
    // Goes on behind the span, where elements are moved but keep their length.
    for (int i = row.mSpanFirst; i < static_cast<int>(row.mElements.size()); ++i) {
        SegmentInfo& element = row.mElements[i];
        element.startOffset -= removed;
        element.startX -= direction * removed;
        if (i <= row.mSpanLast && element.length > excess) {
            // The rest is rounded down: 9 pixels with an excess of 2.5 become 6, and 3 pixels are
            // removed. A rest under one pixel gives 0 and fails, with the row already changed in
            // part, so the caller has to restore it.
            const int narrowed = static_cast<int>(element.length - excess);
            if (narrowed <= 0) return false;
            removed += element.length - narrowed;
            element.length = narrowed;
        }
        element.endOffset -= removed;
        element.endX -= direction * removed;
        if (i <= row.mSpanLast) pixels += element.length;
    }
    if (pixels <= 0) return false;
    row.mEndPoint.x -= direction * removed;
    // Fine units are relative to the length of the span, which has changed, so they are computed
    // again for all of its elements, starting at 0.
    int fineStart = 0;
    for (int i = row.mSpanFirst; i <= row.mSpanLast; ++i) {
        SegmentInfo& element = row.mElements[i];
        element.finerLength = ToFine(element.length, pixels);
        element.finerStart = fineStart;
        fineStart += element.finerLength;
    }
    return true;
}

}  // namespace

bool LVXOnedDecoderBase::SetupNonstandardBarcode() {
    const LVX_BarcodeFormatSpecification* specification = FindFormatSpecification(BF_NONSTANDARD_BARCODE);
    if (!specification) return false;
    const uint64_t format = FindStandardFormat(specification->standardFormat);
    if (format == 0) return false;
    if (!IsModuleRatio(specification->headModuleRatio, 1) || !IsModuleRatio(specification->tailModuleRatio, 0))
        return false;

    // Has to come before the deviation is applied, since the widths are judged by the format that
    // is read.
    ReadAs(format);
    mOwnPatterns.moduleDeviation = specification->allModuleDeviation;
    if (mOwnPatterns.moduleDeviation != 0) {
        if (!ApplyModuleDeviation()) return false;
        // The samples were taken from the wider elements and no longer match the rows.
        MeasureWidthSamples(true);
    }
    const std::string& subset = specification->code128Subset;
    // Subsets A, B and C become 3, 4 and 5.
    if (!subset.empty() && subset[0] >= 'A' && subset[0] <= 'C') mOwnPatterns.code128Subset = 3 + subset[0] - 'A';
    // Code 128 with neither a deviation nor a subset has nothing here that sets it apart, so it is
    // refused.
    if (mOwnPatterns.moduleDeviation == 0 && subset.empty() && format == BF_CODE_128) return false;
    mOwnPatterns.head = ToModules(specification->headModuleRatio);
    mOwnPatterns.tail = ToModules(specification->tailModuleRatio);
    mHasCustomPatterns = true;
    return true;
}

// The patterns themselves stay stored; clearing the flag is enough to stop their use.
void LVXOnedDecoderBase::LeaveNonstandardBarcode() { mHasCustomPatterns = false; }

bool LVXOnedDecoderBase::ApplyModuleDeviation() {
    const int deviation = mOwnPatterns.moduleDeviation;
    // The average is taken as deviation + 1 equal parts, of which `deviation` parts are excess: an
    // average of 12 with a deviation of 2 gives 8 pixels.
    const double excess = GetAverageWidthSample(-1) / (deviation + 1.0) * deviation;
    for (const OVRef<LVXOnedRowDecoder>& row : mScanRows) {
        // A copy of the elements is enough to undo a failed row, because its end point is moved
        // only after the last check.
        const Elements printed = row->mElements;
        if (ShrinkWideElements(*row, excess)) continue;
        row->mElements = printed;
        return false;
    }
    return true;
}

}  // namespace orvane::lvx
