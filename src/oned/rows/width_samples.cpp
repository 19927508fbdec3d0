#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "oned/characters/linear_formats.h"
#include "oned/oned_decoder_base.h"
#include "oned/rows/width_estimates.h"
#include "platform/imaging/ink.h"
#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

// Elements of one to several modules.
constexpr uint64_t kModularFormats = BF_CODE_128 | BF_CODE_93 | kEanUpcFormats | BF_GS1_DATABAR | BF_MSI_CODE;

constexpr int kLeastElements = 10;  // of a row that says anything

enum ColourMask : int { kSpaces = 1, kBars = 2, kBothColours = 3 };
enum QuarterMask : int {
    kEnds = 0b1001,
    kMiddle = 0b0110,
    kFirstHalf = 0b0011,
    kSecondHalf = 0b1100,
    kWholeRow = 0b1111
};

int CountElements(const LVXOnedRowDecoder& row) { return row.mSpanLast - row.mSpanFirst + 1; }

// Pixel widths of the rows' elements by quarter of the row and colour.
class QuarterWidths {
public:
    explicit QuarterWidths(const std::vector<const LVXOnedRowDecoder*>& rows) {
        int elements = 0;
        for (const LVXOnedRowDecoder* row : rows) elements += std::max(CountElements(*row), 0);
        // About an eighth of the elements each; neighbouring quarters share one element of each row.
        for (auto& quarter : mWidths) {
            for (std::vector<int>& widths : quarter) widths.reserve(elements / 8 + rows.size());
        }
        for (const LVXOnedRowDecoder* row : rows) Add(*row);
    }
    std::vector<int> Pool(int quarters, int colours) const {
        size_t count = 0;
        ForEach(quarters, colours, [&](const std::vector<int>& widths) { count += widths.size(); });
        std::vector<int> pool;
        pool.reserve(count);
        ForEach(quarters, colours,
                [&](const std::vector<int>& widths) { pool.insert(pool.end(), widths.begin(), widths.end()); });
        return pool;
    }

private:
    // The outermost elements of a row may be cut off and don't count.
    void Add(const LVXOnedRowDecoder& row) {
        const float quarter = CountElements(row) * 0.25f;
        for (int j = 0; j < 4; ++j) {
            const float end = std::min<float>(row.mSpanFirst + (j + 1) * quarter, row.mSpanLast);
            for (int i = static_cast<int>(row.mSpanFirst + j * quarter); i <= end; ++i) {
                if (i == row.mSpanFirst || i == row.mSpanLast) continue;
                const SegmentInfo& element = row.mElements[i];
                mWidths[j][element.colour == kInk ? 1 : 0].push_back(element.length);
            }
        }
    }
    template <class Visit>
    void ForEach(int quarters, int colours, const Visit& visit) const {
        for (int j = 0; j < 4; ++j) {
            for (int colour = 0; colour < 2; ++colour) {
                if ((quarters >> j & 1) && (colours >> colour & 1)) visit(mWidths[j][colour]);
            }
        }
    }

    std::vector<int> mWidths[4][2];
};

// Measures widths and writes them to the samples of some quarters and colours.
class SampleWriter {
public:
    SampleWriter(LVXOnedDecoderBase& decoder, const QuarterWidths& widths, bool useLower)
        : mDecoder(decoder), mWidths(widths), mUseLower(useLower), mFormat(decoder.mBarcodeFormat) {}

    // Industrial 2 of 5 says nothing in its spaces.
    int GetUsedColours() const { return mFormat == BF_INDUSTRIAL_25 ? kBars : kBothColours; }

    void Measure(int quarters, int colours, bool updateFlag = false) {
        MeasureModule(quarters, colours, updateFlag);
        MeasureNarrowWide(quarters, colours, updateFlag);
    }
    // The format isn't settled yet: both kinds of samples are wanted.
    void WriteAllKinds() { mWritesAll = true; }

private:
    void MeasureModule(int quarters, int colours, bool updateFlag) {
        if (!mWritesAll && !(mFormat & kModularFormats)) return;
        float module = 0;
        EstimateWidthByPercentile(mDecoder, mWidths.Pool(quarters, colours & GetUsedColours()),
                                  {20, false, mUseLower, -1}, updateFlag, module);
        Write(quarters, colours, WC_MODULE, module);
    }
    void MeasureNarrowWide(int quarters, int colours, bool updateFlag) {
        if (!mWritesAll && !(mFormat & kTwoWidthFormats)) return;
        const std::vector<int> widths = mWidths.Pool(quarters, colours & GetUsedColours());
        float narrow = 0, wide = 0;
        EstimateWidthByPercentile(mDecoder, widths, {30, false, true, -1}, updateFlag, narrow);
        EstimateWidthByPercentile(mDecoder, widths, {15, true, true, 1.5f * narrow}, updateFlag, wide);
        const int written = mFormat == BF_INDUSTRIAL_25 ? colours & kBars : colours;
        Write(quarters, written, WC_WIDE, wide);
        Write(quarters, written, WC_NARROW, narrow);
    }
    void Write(int quarters, int colours, int column, float value) {
        for (int j = 0; j < 4; ++j) {
            for (int colour = 0; colour < 2; ++colour) {
                if ((quarters >> j & 1) && (colours >> colour & 1)) {
                    mDecoder.mWidths.samples[j][column + colour] = value;
                }
            }
        }
    }

    LVXOnedDecoderBase& mDecoder;
    const QuarterWidths& mWidths;
    bool mUseLower;
    uint64_t mFormat;
    bool mWritesAll = false;
};

// The usual number of elements of the rows through the middle of the image; the least int when no row is long enough.
int FindTypicalCount(const LVXOnedDecoderBase& decoder) {
    constexpr int kSmallHeight = 100;
    const int height = decoder.mSource.image ? decoder.mSource.image->GetRows() : 0;
    const bool isTall = height > kSmallHeight;
    const int top = isTall ? static_cast<int>(0.25 * height) : INT_MIN;
    const int bottom = isTall ? static_cast<int>(0.75 * height) : INT_MAX;
    int elements = 0, rows = 0;
    for (const OVRef<LVXOnedRowDecoder>& row : decoder.mScanRows) {
        if (row->mRowNumber < top || row->mRowNumber > bottom || CountElements(*row) < kLeastElements) continue;
        elements += CountElements(*row);
        ++rows;
    }
    return rows > 0 ? static_cast<int>(std::lround(static_cast<float>(elements) / rows)) : INT_MIN;
}

// Rows that run from bar to bar over whole Code 128 characters hold the symbol alone, and their narrowest elements are
// sure to be modules.
bool HoldWholeCharacters(const std::vector<const LVXOnedRowDecoder*>& rows) {
    constexpr int kCharacterElements = 6;
    constexpr float kMostRows = 0.7f;
    int whole = 0;
    for (const LVXOnedRowDecoder* row : rows) {
        if (row->mSpanLast < row->mSpanFirst) continue;
        const int first = row->mSpanFirst + (row->mElements[row->mSpanFirst].colour == kPaper ? 1 : 0);
        const int last = row->mSpanLast - (row->mElements[row->mSpanLast].colour == kPaper ? 1 : 0);
        if ((last - first) % kCharacterElements == 0) ++whole;
    }
    return whole > kMostRows * rows.size();
}

// Whether the narrow elements of two lots are of different widths.
bool HaveDifferentModules(LVXOnedDecoderBase& decoder, const std::vector<int>& first, const std::vector<int>& second,
                          bool updateFlag, bool useLower) {
    constexpr size_t kLeastWidths = 175;
    constexpr float kLargestDifference = 0.25f;
    if (!decoder.mUseAltImage && std::min(first.size(), second.size()) < kLeastWidths) return false;
    const WidthBand band{20, false, useLower, -1};
    float a = 0, b = 0;
    EstimateWidthByPercentile(decoder, first, band, false, a);
    EstimateWidthByPercentile(decoder, second, band, updateFlag, b);
    return std::abs(a - b) > kLargestDifference * std::min(a, b);
}

// Measures apart what differs: the colours, the halves of the rows, or their ends and their middle.
unsigned MeasureWhatDiffers(LVXOnedDecoderBase& decoder, const QuarterWidths& widths, SampleWriter& writer,
                            bool useLower, bool coloursOnly) {
    unsigned differences = 0;
    if (HaveDifferentModules(decoder, widths.Pool(kWholeRow, kSpaces), widths.Pool(kWholeRow, kBars), coloursOnly,
                             useLower)) {
        differences |= WD_COLOURS;
    }
    std::vector<int> quarters{kWholeRow};
    if (coloursOnly) {
        writer.WriteAllKinds();
    } else {
        const int colours = writer.GetUsedColours();
        if (HaveDifferentModules(decoder, widths.Pool(kMiddle, colours), widths.Pool(kEnds, colours), false,
                                 useLower)) {
            differences |= WD_ENDS;
            quarters = {kEnds, kMiddle};
        }
        if (HaveDifferentModules(decoder, widths.Pool(kFirstHalf, colours), widths.Pool(kSecondHalf, colours), false,
                                 useLower)) {
            differences |= WD_HALVES;
            quarters = {1, 2, 4, 8};
        }
    }
    for (int part : quarters) {
        if (differences & WD_COLOURS) {
            writer.Measure(part, kSpaces);
            writer.Measure(part, kBars);
        } else {
            writer.Measure(part, kBothColours, coloursOnly);
        }
    }
    return differences;
}

// Whether enough of the spaces are about as wide as the narrow ones; with small modules fewer are. The bars don't
// count: blurred narrow bars are thinner than the spaces beside them.
bool AreSpacesRegular(LVXOnedDecoderBase& decoder, const std::vector<int>& spaces) {
    float narrow = decoder.GetAverageWidthSample(-1);
    EstimateWidthByPercentile(decoder, spaces, {30, false, true, -1}, false, narrow);
    const float tolerance = std::max(0.25f * narrow, 1.0f);  // widths are whole pixels
    const auto isNarrow = [&](int width) { return std::abs(width - narrow) <= tolerance; };
    const float leastShare = 0.6f * std::clamp(0.2f * narrow + 0.2f, 0.2f, 1.0f);
    const auto regular = std::count_if(spaces.begin(), spaces.end(), isNarrow);
    return !spaces.empty() && static_cast<float>(regular) / spaces.size() >= leastShare;
}

}  // namespace

void LVXOnedDecoderBase::MeasureWidthSamples(bool detailed, bool coloursOnly, int* areSpacesRegular) {
    if (mScanRows.empty()) return;
    if (detailed) mWidths.differences = 0;
    const int typicalCount = FindTypicalCount(*this);
    std::vector<const LVXOnedRowDecoder*> rows;
    rows.reserve(mScanRows.size());
    for (const OVRef<LVXOnedRowDecoder>& row : mScanRows) {
        if (CountElements(*row) >= typicalCount) rows.push_back(row.get());
    }
    if (rows.size() == 1) return;
    const QuarterWidths widths(rows);
    const bool useLower = mBarcodeFormat != BF_CODE_128 || !HoldWholeCharacters(rows);

    SampleWriter writer(*this, widths, useLower);
    if (detailed) {
        mWidths.differences = MeasureWhatDiffers(*this, widths, writer, useLower, coloursOnly);
    } else {
        writer.Measure(kWholeRow, kBothColours);
    }
    if (areSpacesRegular) *areSpacesRegular = AreSpacesRegular(*this, widths.Pool(kWholeRow, kSpaces)) ? 1 : 0;
}

}  // namespace orvane::lvx
