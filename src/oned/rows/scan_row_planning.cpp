/*
 * Chooses the rows of a code area to scan and makes row decoders for them. PlanScanRows derives
 * the rows from the image height and the format and orders them so that the first few already
 * spread over the height. BuildScanRowDecoders walks that plan up to a limit and leaves the rows
 * in planned order in mScanRows and from top to bottom in mRowsByPosition. The functions at the
 * end make a single row decoder from an image row, from given elements or from bare widths.
 */
#include <algorithm>
#include <numeric>

#include "oned/oned_decoder_base.h"
#include "oned/rows/fine_units.h"
#include "platform/base/ovlog.h"
#include "platform/imaging/ink.h"
#include "settings/format_specification.h"

namespace orvane::lvx {
namespace {

// Rows of a code area are this share of its height apart, closer where several printed rows lie above each other.
constexpr int kRowsPerHeight = 16, kStackedRowsPerHeight = 32, kMostRowsPerHeight = 64;
constexpr int kWidestRowStep = 20;  // pixels

// Doubles the number of rows while the step is too wide. A height of 2000 starts with 16 rows and
// a step of 125, goes on to 62 and ends at 31 with 64 rows, although 31 is still above the limit.
// The step is at least 1, so low images work too.
int RowStepFor(int height, uint64_t format) {
    int rows = format == BF_GS1_DATABAR_EXPANDED_STACKED ? kStackedRowsPerHeight : kRowsPerHeight;
    int step = std::max(height / rows, 1);
    while (step > kWidestRowStep && rows < kMostRowsPerHeight) {
        rows *= 2;
        step = std::max(height / rows, 1);
    }
    return step;
}

// Index of the row above the widest gap, the upper one of equals; -1 when no gap exceeds the limit.
int FindWidestGap(const std::vector<int>& sortedRows, float limit) {
    int widest = -1, width = 0;
    for (size_t i = 1; i < sortedRows.size(); ++i) {
        const int gap = sortedRows[i] - sortedRows[i - 1];
        if (gap > width) {
            width = gap;
            widest = static_cast<int>(i) - 1;
        }
    }
    return width > limit ? widest : -1;
}

// Lays the widths end to end from 0, beginning with ink. Widths of 2, 1 and 3 cover 0 to 1, 2 to 2
// and 3 to 5, since the ends are inclusive.
std::vector<SegmentInfo> ElementsOf(const std::vector<int>& widths, int total) {
    std::vector<SegmentInfo> elements(widths.size());
    int start = 0;
    for (size_t i = 0; i < widths.size(); ++i) {
        SegmentInfo& element = elements[i];
        element.index = static_cast<int>(i);
        element.length = widths[i];
        element.finerLength = ToFine(widths[i], total);
        element.startOffset = element.startX = start;
        element.finerStart = ToFine(start, total);
        element.colour = i % 2 == 0 ? kInk : kPaper;
        start += widths[i];
        element.endOffset = element.endX = start - 1;
        element.startY = element.endY = 1;
    }
    return elements;
}

}  // namespace

void LVXOnedDecoderBase::PlanScanRows() {
    const int height = mSource.image->GetRows();
    OVLog::m_instance.WriteTextLog(9, "codeAreaBinImg height:%d,width:%d", height, mSource.image->GetCols());
    if (mSource.area && !mSource.area->IsConvex()) return;
    if (height == 1) {
        mPlannedRows.push_back(0);
        return;
    }

    const int step = RowStepFor(height, mBarcodeFormat);
    // Further rows fall between these two.
    const std::vector<int> seeds{step, height - step};
    mPlannedRows.clear();
    std::vector<int> sortedRows = seeds;

    // The middle first, then the middles of what is left: a pass that stops early has still seen the whole height.
    const float gapLimit = std::max(2.0f, 1.5f * step);
    // The limit of at least 2 means that a gap to be split is 3 or wider, so the new row can't
    // coincide with one of its neighbours and the loop ends. With a height of 160 the step is 10
    // and the limit 15: the gap from 10 to 150 gives 80, then 45 and 115 follow.
    for (int above; (above = FindWidestGap(sortedRows, gapLimit)) >= 0;) {
        const int row = sortedRows[above] + (sortedRows[above + 1] - sortedRows[above]) / 2;
        mPlannedRows.push_back(row);
        // FindWidestGap needs the list sorted, so the row goes in right between its neighbours.
        sortedRows.insert(sortedRows.begin() + above + 1, row);
    }
    // The outermost rows come last and are the first to drop out when fewer rows are built.
    mPlannedRows.insert(mPlannedRows.end(), seeds.begin(), seeds.end());
}

void LVXOnedDecoderBase::BuildScanRowDecoders(bool reversed, int maxRows) {
    mScanRows.clear();
    for (int rowNumber : mPlannedRows) {
        // A limit of 0 or less lets the whole plan through.
        if (maxRows > 0 && static_cast<int>(mScanRows.size()) >= maxRows) break;
        const OVRef<LVXOnedRowDecoder> row = MakeRowDecoderAlongLine(this, rowNumber, reversed);
        row->mElementCount = static_cast<int>(row->mElements.size());
        row->mBarWidthSum = 0;
        for (const SegmentInfo& element : row->mElements) {
            if (element.colour == kInk) row->mBarWidthSum += element.length;
        }
        mScanRows.push_back(row);
    }
    // Both lists refer to the same decoders, so a row changed through one is changed in the other.
    mRowsByPosition = mScanRows;
    std::stable_sort(mRowsByPosition.begin(), mRowsByPosition.end(),
                     [](const OVRef<LVXOnedRowDecoder>& a, const OVRef<LVXOnedRowDecoder>& b) {
                         return a->mRowNumber < b->mRowNumber;
                     });
}

void LVXOnedDecoderBase::RefreshMinQuietZoneWidth() {
    const LVX_BarcodeFormatSpecification* specification = GetFormatSpecification();
    mMinQuietZone = specification ? specification->GetMinQuietZoneWidth() : 0;
}

OVRef<LVXOnedRowDecoder> MakeRowDecoderAlongLine(LVXOnedDecoderBase* decoder, int row, bool reversed) {
    const auto [firstX, lastX] = decoder->mAddOnRange.value_or(ColumnRange{0, decoder->GetImage()->GetCols() - 1});
    auto rowDecoder =
        MakeOVRefOfObject<LVXOnedRowDecoder>(decoder, OVPoint_<int>(firstX, row), OVPoint_<int>(lastX, row), reversed);
    rowDecoder->mRowNumber = row;
    return rowDecoder;
}

// Appends the decoder to mScanRows as well as returning it; mRowsByPosition isn't updated here.
OVRef<LVXOnedRowDecoder> MakeRowDecoderAlongSegment(LVXOnedDecoderBase* decoder, int lastX,
                                                    const std::vector<SegmentInfo>& elements) {
    decoder->mScanRows.push_back(MakeOVRefOfObject<LVXOnedRowDecoder>(decoder, 0, 0, lastX, 0, elements));
    return decoder->mScanRows.back();
}

// Needs no image: the widths themselves make up the line. Each call adds to mScanLength and takes
// the next value of mLineCounter as row number. For a reversed row only the end points swap, while
// the elements stay in the order given.
OVRef<LVXOnedRowDecoder> MakeRowDecoderFromWidths(LVXOnedDecoderBase* decoder, const std::vector<int>& widths,
                                                  bool reversed) {
    const int length = std::accumulate(widths.begin(), widths.end(), 0);
    const int lastX = std::max(length - 1, 0);
    decoder->mScanLength += length;
    // Without any width there are no elements, which also keeps a total of 0 away from ToFine.
    const std::vector<SegmentInfo> elements = length > 0 ? ElementsOf(widths, length) : std::vector<SegmentInfo>();
    auto rowDecoder =
        MakeOVRefOfObject<LVXOnedRowDecoder>(decoder, reversed ? lastX : 0, 0, reversed ? 0 : lastX, 0, elements);
    rowDecoder->mRowNumber = decoder->mLineCounter++;
    return rowDecoder;
}

}  // namespace orvane::lvx
