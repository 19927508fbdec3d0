/*
 * Builds the grid of codewords between the guard patterns of a symbol. The corners give a bounding
 * box, the row indicator columns on its sides are read and merged into a result, and then the
 * other columns are read image row by image row, beginning beside an indicator that is already
 * there. Codeword widths are shared by all columns: each valid codeword can adjust the limits that
 * the next search gets. The cluster runs gathered on the way yield row height and orientation. A
 * set skip hint ends the work with a null result.
 */
#include "pdf417/detection_result.h"

#include <algorithm>

#include "pdf417/codeword_reader.h"
#include "pdf417/row_indicators.h"
#include "pdf417/start_prediction.h"
#include "pipeline/decode_hints.h"

namespace matrixcore::pdf417 {
namespace {

bool IsStopped(const PDF417ScanningContext& context) { return context.hints && context.hints->skip; }

// Runs of one cluster down the columns: they tell how high a row is, and which way up the symbol stands.
class ClusterRuns {
public:
    void BeginColumn() {
        mLastCluster = -1;
        mRun = 1;
    }
    // Also called for an invalid codeword. The last cluster is kept then, so a change across the
    // gap still counts towards the direction.
    void EndRun() {
        mLongest = std::max(mLongest, mRun);
        mRun = 1;
    }
    void Add(int cluster) {
        if (mLastCluster == cluster) {
            ++mRun;
        } else if (mLastCluster != -1) {
            EndRun();
            const int change = cluster - mLastCluster;
            // Clusters go 0, 3, 6, 0 down an upright symbol, so a step is +3 or, at the wrap, -6.
            // Upside down they go 6, 3, 0, 6, with steps of -3 and +6.
            ++(change == 3 || change == -6 ? mForward : mReverse);
        }
        mLastCluster = cluster;
    }
    int GetLongest() const { return mLongest; }
    // A few misread codewords must not turn the symbol, so the changes have to outnumber half the
    // codewords: with 10 rows and 4 columns, at least 21 are needed.
    bool IsReversed(int codewords) const { return mReverse > mForward && mForward + mReverse > codewords * 0.5; }

private:
    int mLastCluster = -1, mRun = 1, mLongest = 1, mForward = 0, mReverse = 0;
};

// Widths of codewords so far, and how far they may drift.
struct WidthLimits {
    int minimum, maximum, lower, upper;
    // Widths beyond the tolerance are ignored, others move the limits, but never past `lower` and
    // `upper`. With a minimum of 100, a tolerance of 2 and a `lower` of 90, a width of 98 becomes
    // the minimum, after which 96 is accepted too; repeated steps of this kind end at 90.
    void Include(int width, int tolerance) {
        if (width < minimum - tolerance || width > maximum + tolerance) return;
        minimum = std::max(std::min(minimum, width), lower);
        maximum = std::min(std::max(maximum, width), upper);
    }
};

// False when the reading is to stop.
bool ReadColumn(const PDF417ScanningContext& context, DetectionResult& result, int columnIndex, WidthLimits& widths,
                ClusterRuns& runs) {
    constexpr int kRowsBetweenPolls = 8;
    const BoundingBox& box = *result.box;
    DetectionResultColumn& column = *result.columns[columnIndex];
    const int base = column.box->BaseRow();
    int previousStart = -1;
    runs.BeginColumn();
    for (int row = box.minY; row <= box.maxY; ++row) {
        if ((row - box.minY) % kRowsBetweenPolls == 0 && IsStopped(context)) return false;
        const int index = row - base;
        if (index < 0 || index >= static_cast<int>(column.codewords.size())) continue;
        int start = PredictCodewordStart(result, columnIndex, row);
        // Without a usable prediction, the start of the last valid codeword in this column serves
        // again. It is -1 until there was one, and such rows get an empty codeword.
        if (start < 0 || start > box.maxX) start = previousStart;
        if (start == -1) {
            column.codewords[index] = orvane::MakeOVRefOfObject<Codeword>();
            continue;
        }
        const CodewordSearch search{box.minX,
                                    box.maxX,
                                    result.leftToRight,
                                    widths.minimum,
                                    widths.maximum,
                                    false,
                                    columnIndex == result.columnCount};
        const OVRef<Codeword> codeword = ReadCodewordAt(context, *box.image, search, start, row);
        column.codewords[index] = codeword;
        if (!codeword->IsValid()) {
            runs.EndRun();
            continue;
        }
        previousStart = start;
        runs.Add(codeword->cluster);
        widths.Include(codeword->endX - codeword->startX, context.widthTolerance);
    }
    // The last run reaches the bottom of the box without a change of cluster to close it.
    runs.EndRun();
    return true;
}

void SetColumnCount(DetectionResult& result, int count) {
    // Metadata and result must agree on the count. The two extra columns are the row indicators at
    // either end.
    result.columnCount = result.metadata->columnCount = count;
    result.columns.resize(static_cast<size_t>(std::max(count, 0)) + 2);
}

// The indicators' column count gives way to what fits between the guard patterns.
void CheckColumnCount(DetectionResult& result, int boxWidth, int minWidth, int maxWidth) {
    constexpr float kTolerance = 2;
    const float most = static_cast<float>(boxWidth) / static_cast<float>(minWidth);
    const float least = static_cast<float>(boxWidth) / static_cast<float>(maxWidth);
    const auto counted = static_cast<float>(result.columnCount + 2);
    // Both indicator columns lie between the guard patterns, hence the 2. Example: a box of 600
    // pixels and widths of 95 to 105 give 6.3 and 5.7 columns. A count of 10 makes 12, more than
    // 8.3, so it is replaced by 6 - 2 = 4.
    if (most > kTolerance && least > kTolerance && (counted < least - kTolerance || most + kTolerance < counted)) {
        SetColumnCount(result, static_cast<int>((most + least) * 0.5f + 0.5f) - 2);
    }
}

// A side without a pattern stays empty, so the point set still tells which patterns were found.
void TakeCorners(PointSet& points, const BoundingBox& box) {
    if (points[PV_START_INNER_TOP]) {
        points[PV_START_INNER_TOP] = box.topLeft;
        points[PV_START_INNER_BOTTOM] = box.bottomLeft;
    }
    if (points[PV_STOP_INNER_TOP]) {
        points[PV_STOP_INNER_TOP] = box.topRight;
        points[PV_STOP_INNER_BOTTOM] = box.bottomRight;
    }
}

bool ReadDataColumns(const PDF417ScanningContext& context, DetectionResult& result, WidthLimits& widths) {
    const int last = result.columnCount + 1;
    ClusterRuns runs;
    for (int i = 1; i <= last; ++i) {
        // Runs away from the indicator that exists. With three data columns the order is 1, 2, 3,
        // 4, or 3, 2, 1, 0 when only the right one was read. An indicator that is already there is
        // skipped.
        const int index = result.leftToRight ? i : last - i;
        if (result.columns[index]) continue;
        if (index == 0 || index == last) {
            result.columns[index] =
                orvane::MakeOVRefOfObject<DetectionResultRowIndicatorColumn>(*result.box, -1, -1, index == 0);
        } else {
            result.columns[index] = orvane::MakeOVRefOfObject<DetectionResultColumn>(*result.box, -1, -1);
        }
        if (!ReadColumn(context, result, index, widths, runs)) return false;
    }
    result.rowHeight = runs.GetLongest();
    result.reversed = runs.IsReversed(result.metadata->rowCount * result.columnCount);
    return true;
}

}  // namespace

DetectionResult::DetectionResult(OVRef<BarcodeMetadata> metadata, OVRef<BoundingBox> box,
                                 orvane::lvx::DecodeHints* hints, bool micro)
    : metadata(metadata),
      box(box),
      columnCount(metadata->columnCount),
      columns(static_cast<size_t>(std::max(metadata->columnCount, 0)) + 2),
      micro(micro),
      hints(hints) {}

OVRef<DetectionResult> BuildDetectionResult(PDF417ScanningContext& context, const OVRef<OVMatrix>& image,
                                            PointSet& points, OVRef<PDF417DecodeInfo>& decodeInfo, int minWidth,
                                            int maxWidth, int areaMinRow, int areaMaxRow) {
    const auto box = orvane::MakeOVRefOfObject<BoundingBox>(image, points[PV_START_INNER_TOP],
                                                            points[PV_START_INNER_BOTTOM], points[PV_STOP_INNER_TOP],
                                                            points[PV_STOP_INNER_BOTTOM], areaMinRow, areaMaxRow);
    if (!box->valid) return {};
    // The area is widened to hold the whole box; a negative first row leaves both values as they
    // are.
    if (areaMinRow >= 0) {
        areaMinRow = std::min(areaMinRow, box->minY);
        areaMaxRow = std::max(areaMaxRow, box->maxY);
    }
    const auto readIndicators = [&](PDF417Vertex corner, bool isLeft) {
        return points[corner] ? ReadRowIndicatorColumn(context, *box, *points[corner], isLeft, minWidth, maxWidth,
                                                       areaMinRow, areaMaxRow)
                              : OVRef<DetectionResultRowIndicatorColumn>();
    };
    const auto left = readIndicators(PV_START_INNER_TOP, true), right = readIndicators(PV_STOP_INNER_TOP, false);
    if (IsStopped(context)) return {};
    const OVRef<DetectionResult> result = MergeRowIndicatorColumns(left, right, context.hints);
    if (!result || IsStopped(context)) return {};
    // The merged box is used only if it is valid and reaches further up or down than the one from
    // the corners.
    const bool isBoxLarger =
        result->box && result->box->valid && (result->box->minY < box->minY || result->box->maxY > box->maxY);
    if (!isBoxLarger) result->box = box;

    if (left && right && minWidth > 0 && maxWidth > 0) {
        CheckColumnCount(*result, result->box->maxX - result->box->minX, minWidth, maxWidth);
    }
    // Rejects a count that the picture has no room for even at the smallest width: 7 columns of
    // 100 pixels don't fit into 640. The product is taken in 64 bits so that it can't overflow.
    if (result->columnCount < 1 || image->GetCols() < int64_t(result->columnCount) * minWidth) return {};
    // Has to follow CheckColumnCount: resizing the columns afterwards would leave the right
    // indicator somewhere in the middle or drop it.
    result->columns.front() = left;
    result->columns.back() = right;
    result->leftIndicator = left;
    result->rightIndicator = right;
    result->leftToRight = static_cast<bool>(left);
    TakeCorners(points, *result->box);

    WidthLimits widths{minWidth, maxWidth, static_cast<int>(minWidth * 0.9), static_cast<int>(maxWidth * 1.1)};
    // The decode information is replaced only after a full reading, whereas the points have
    // already changed when this fails.
    if (!ReadDataColumns(context, *result, widths)) return {};
    decodeInfo = orvane::MakeOVRefOfObject<PDF417DecodeInfo>();
    decodeInfo->codewordWidth = static_cast<float>(widths.minimum + widths.maximum) * 0.5f;
    result->minCodewordWidth = widths.minimum;
    result->maxCodewordWidth = widths.maximum;
    return result;
}

}  // namespace matrixcore::pdf417
