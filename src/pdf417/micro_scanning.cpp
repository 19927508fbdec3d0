/*
 * Reads MicroPDF417 symbols and CC-A components in a binary image by following their codewords
 * from image row to image row. DecodeMicroPDF417 tries the image as it stands and, unless both
 * sides of the first symbol agree in more than half of its image rows, a copy turned upside down;
 * the orientation with more agreement is kept. For each set of corners the outer row addresses are
 * read first, as they settle the symbol's size, and the inner columns after them. The corners are
 * then drawn in where the detected area reaches beyond what was read. The context gathers facts
 * during a scan, so each orientation gets its own.
 */
#include "pdf417/micro_scanning.h"

#include <algorithm>

#include "pdf417/micro_detector.h"
#include "pdf417/micro_row_address.h"
#include "pdf417/micro_structure.h"
#include "pdf417/start_prediction.h"
#include "pdf417/turned_image.h"

namespace matrixcore::pdf417 {
namespace {

constexpr int kDataModules = 17;

struct ZoneBounds {
    int top, bottom, left, right;
};

// The rectangle around the zone; of a composite component the one within, as the linear code lies beside it.
ZoneBounds BoundsOf(const orvane::OV_Quad& zone, const OVMatrix& image, bool isInner) {
    // std::minmax returns references, so `p` has to live until the return. Clamping needs at least
    // one row and one column, and DecodeMicroPDF417 has turned away empty images.
    const orvane::OVQuadPoints& p = zone.GetVertices();
    const auto [leastTop, mostTop] = std::minmax(p[0].y, p[1].y);
    const auto [leastBottom, mostBottom] = std::minmax(p[2].y, p[3].y);
    const auto [leastLeft, mostLeft] = std::minmax(p[0].x, p[3].x);
    const auto [leastRight, mostRight] = std::minmax(p[1].x, p[2].x);
    const int lastRow = image.GetRows() - 1, lastColumn = image.GetCols() - 1;
    // Upper corners at heights 10 and 14 give a top of 10, or of 14 for the inner rectangle.
    return {std::clamp(isInner ? mostTop : leastTop, 0, lastRow),
            std::clamp(isInner ? leastBottom : mostBottom, 0, lastRow),
            std::clamp(isInner ? mostLeft : leastLeft, 0, lastColumn),
            std::clamp(isInner ? leastRight : mostRight, 0, lastColumn)};
}

// The corner at the top left comes first again.
orvane::OV_Quad TurnZone(const orvane::OV_Quad& zone, const OVMatrix& image) {
    const orvane::OVQuadPoints p = TurnUpsideDown(zone, image).GetVertices();
    return orvane::OV_Quad(orvane::OVQuadPoints{p[2], p[3], p[0], p[1]});
}

PointSet ClampInto(const PointSet& corners, const ZoneBounds& bounds) {
    const auto clamp = [](float value, int low, int high) {
        return std::max(std::min(value, static_cast<float>(high)), static_cast<float>(low));
    };
    PointSet inside;
    for (const OVRef<ResultPoint>& corner : corners) {
        inside.push_back(orvane::MakeOVRefOfObject<ResultPoint>(clamp(corner->getX(), bounds.left, bounds.right),
                                                                clamp(corner->getY(), bounds.top, bounds.bottom)));
    }
    return inside;
}

// Reads the inner columns of a symbol whose outer row addresses are known.
class InnerColumnReader {
public:
    // Only references are kept, so the context, the result and the widths must outlive the reader.
    // The widths grow while it reads, and the caller uses them afterwards.
    InnerColumnReader(const MicroPDF417Context& context, DetectionResult& result, CodewordWidths& widths,
                      int samplingStep)
        : mContext(context), mResult(result), mWidths(widths), mSamplingStep(samplingStep) {}

    // False when the reading is to stop.
    bool ReadAll() {
        const int count = mResult.columnCount;
        for (int i = 1; i <= count; ++i) {
            // Reading starts beside an outer column that exists: without a left one, three columns
            // are read in the order 3, 2, 1. Each prediction is given the result as filled so far.
            if (!Read(mResult.leftToRight ? i : count + 1 - i)) return false;
        }
        return true;
    }

private:
    bool Read(int index) {
        const bool isCentre = index == mResult.clusterColumn;
        // The centre column holds row addresses instead of data, so it's made as an indicator
        // column and gets its row numbers as soon as it's read.
        if (isCentre) {
            mResult.columns[index] =
                orvane::MakeOVRefOfObject<DetectionResultRowIndicatorColumn>(*mResult.box, -1, -1, false);
        } else {
            mResult.columns[index] = orvane::MakeOVRefOfObject<DetectionResultColumn>(*mResult.box, -1, -1);
        }
        DetectionResultColumn& column = *mResult.columns[index];
        if (!ReadRows(index, isCentre, column)) return false;
        if (isCentre) AssignCentreRowNumbers(mContext, mResult.metadata->rowCount, column);
        return true;
    }

    bool ReadRows(int index, bool isCentre, DetectionResultColumn& column) {
        constexpr int kRowsBetweenPolls = 8;
        const BoundingBox& box = *mResult.box;
        SampledRows sampled(mSamplingStep);
        int previousStart = -1;
        for (int row = box.minY; row <= box.maxY; ++row) {
            if ((row - box.minY) % kRowsBetweenPolls == 0 && mContext.IsStopped()) return false;
            // Asked once for each image row, before any row can be skipped, so that the sampling
            // keeps pace with the rows.
            const bool isSampled = sampled.IsNextSampled();
            OVRef<Codeword>& codeword = column.codewords[row - box.minY];
            int start = PredictCodewordStart(mResult, index, row);
            // A prediction that is negative or beyond the right edge gives way to the start used
            // for the last valid codeword. Until there is one, the slot gets an invalid codeword
            // instead of a null, so later code can ask it.
            if (start < 0 || start > box.maxX) start = previousStart;
            if (start < 0) {
                codeword = orvane::MakeOVRefOfObject<Codeword>();
                continue;
            }
            codeword = ReadCodeword(isCentre, start, row);
            if (!codeword->IsValid()) continue;
            previousStart = start;
            if (isSampled && codeword->score >= 0) sampled.Add(codeword->score);
            // Row addresses are narrower than data and would falsify the range.
            if (!isCentre) IncludeWidth(codeword->endX - codeword->startX);
        }
        column.meanWidthDeviation = sampled.Mean();
        return true;
    }

    OVRef<Codeword> ReadCodeword(bool isCentre, int start, int row) const {
        const BoundingBox& box = *mResult.box;
        const CodewordWidths widths = isCentre ? mWidths.Scaled(kRowAddressModules, kDataModules) : mWidths;
        const CodewordSearch search{box.minX, box.maxX, mResult.leftToRight, widths.minimum, widths.maximum,
                                    false,    false};
        return DetectMicroPDF417Codeword(mContext, *box.image, search, start, row,
                                         isCentre ? MicroCodewordKind::kRowAddress : MicroCodewordKind::kData);
    }

    void IncludeWidth(int width) {
        constexpr int kTolerance = 2;
        // A range of 30 to 34 takes widths from 28 to 36. A width that joins can widen the range,
        // so it follows a gradual change but keeps out a badly misread codeword.
        if (width >= mWidths.minimum - kTolerance && width <= mWidths.maximum + kTolerance) mWidths.Include(width);
    }

    const MicroPDF417Context& mContext;
    DetectionResult& mResult;
    CodewordWidths& mWidths;
    const int mSamplingStep;
};

// How evenly wide the codewords are, 0 to 100.
float CalcWidthConsistency(const DetectionResult& result, const CodewordWidths& widths) {
    // A third of the range plus one mean module. For widths of 32 to 36 that is 4 / 3 + 68 / 34 =
    // 3.3 pixels, and a mean deviation of 1 then scores 70.
    const float tolerance = static_cast<float>(widths.maximum - widths.minimum) / 3 +
                            static_cast<float>(widths.maximum + widths.minimum) / (2 * kDataModules);
    float sum = 0;
    int count = 0;
    for (const OVRef<DetectionResultColumn>& column : result.columns) {
        if (!column || column->meanWidthDeviation < 0) continue;
        sum += column->meanWidthDeviation;
        ++count;
    }
    const float mean = count > 0 ? sum / static_cast<float>(count) : 0;
    return tolerance > 0 && mean <= tolerance ? 100 * (tolerance - mean) / tolerance : 0;
}

OVRef<DetectionResult> MicroPDF417ScanningDecodeOne(MicroPDF417Context& context, const OVRef<OVMatrix>& image,
                                                    const PointSet& corners) {
    constexpr int kSampledRows = 100, kInnerColumnsOfWideCcA = 4;
    const auto box =
        orvane::MakeOVRefOfObject<BoundingBox>(image, corners[0], corners[3], corners[1], corners[2], -1, -1);
    if (!box->valid || box->maxY < box->minY) return {};
    // Aims at about a hundred sampled rows: a box of 250 rows gives a step of 2, one of fewer than
    // 100 a step of 0.
    const int samplingStep = (box->maxY - box->minY + 1) / kSampledRows;

    CodewordWidths leftWidths;
    auto left = ReadRowAddressColumn(context, *box, *corners[0], true, leftWidths, samplingStep);
    // Outside a composite both sides share one range of widths, so the left side guides the search
    // on the right. In a composite the left pattern may not exist, and what was taken for it must
    // not steer the right side.
    CodewordWidths addressWidths = context.composite ? CodewordWidths() : leftWidths;
    const auto right = ReadRowAddressColumn(context, *box, *corners[1], false, addressWidths, samplingStep);
    if (context.IsStopped()) return {};
    const OVRef<DetectionResult> result =
        MergeMicroPDF417Columns(context, left, right, box, addressWidths.Scaled(kDataModules, kRowAddressModules));
    if (!result || result->columnCount < 1 || result->metadata->rowCount < 1) return {};
    // Worked out after the merge, which sets ccA. Four inner columns of a CC-A are three of data
    // and a centre pattern; such a symbol has no left pattern, so any left widths came from
    // something else.
    const bool hasOwnLeftWidths =
        context.composite && leftWidths.IsKnown() && !(context.ccA && result->columnCount == kInnerColumnsOfWideCcA);
    CodewordWidths widths = (hasOwnLeftWidths ? leftWidths : addressWidths).Scaled(kDataModules, kRowAddressModules);

    result->columns.front() = left;
    result->columns.back() = right;
    result->leftIndicator = left;
    result->rightIndicator = right;
    // The inner columns are read by this and by clusterColumn, so both have to be set before the
    // reader runs.
    result->leftToRight = static_cast<bool>(left);
    result->clusterColumn = GetCentreColumn(result->columnCount);
    if (!InnerColumnReader(context, *result, widths, samplingStep).ReadAll()) return {};

    result->minCodewordWidth = widths.minimum;
    result->maxCodewordWidth = widths.maximum;
    result->widthConsistency = CalcWidthConsistency(*result, widths);
    result->composite = context.composite;
    result->ccA = context.ccA;
    return result;
}

// The last image row that shows the address of the symbol's last row, -1 without one. A single one may be chance.
int FindEndOfLastRow(const DetectionResultColumn& column, int rows) {
    const auto isOfLastRow = [rows](const OVRef<Codeword>& codeword) {
        return codeword && codeword->IsValid() && codeword->rowNumber == rows - 1;
    };
    // Two neighbouring slots are compared, so the search ends at slot 1, and a column with fewer
    // than two slots gives -1. Hits at 40, 41 and 60 end the row at 41.
    for (size_t i = column.codewords.size(); i-- > 1;) {
        if (isOfLastRow(column.codewords[i]) && isOfLastRow(column.codewords[i - 1])) return static_cast<int>(i);
    }
    return -1;
}

// A linear code below the symbol, as composite ones have it, looks like more of it.
void EndAtLastRow(const DetectionResult& result, PointSet& corners) {
    const int rows = result.metadata->rowCount;
    int end = FindEndOfLastRow(*result.rightIndicator, rows);
    if (result.leftIndicator) end = std::max(end, FindEndOfLastRow(*result.leftIndicator, rows));
    const int bottom = result.box->minY + end,
              twoModules = (result.minCodewordWidth + result.maxCodewordWidth) / kDataModules;
    // At codeword widths of 34 the allowance is 68 / 17 = 4 pixels. The lower corners move up only
    // when the box goes further than that below the last row.
    if (end < 0 || result.box->maxY - bottom <= twoModules) return;
    for (const int i : {2, 3}) {
        corners[i] = orvane::MakeOVRefOfObject<ResultPoint>(corners[i]->getX(), static_cast<float>(bottom));
    }
}

// The end of a neighbour looks like that of the symbol, which was read from its start.
void EndAtLastColumn(const DetectionResult& result, PointSet& corners) {
    constexpr int kModulesBehindData = kRowAddressModules + 1;
    if (!result.leftIndicator) return;
    int endOfData = -1;
    for (const OVRef<Codeword>& codeword : result.columns[result.columnCount]->codewords) {
        if (codeword && codeword->IsValid()) endOfData = std::max(endOfData, codeword->endX);
    }
    const int codewordWidth = (result.minCodewordWidth + result.maxCodewordWidth) / 2;
    // Behind the data come a row address and the last bar. With codewords of 34 pixels and data up
    // to 200, the symbol ends at 200 + 11 * 34 / 17 = 222. A right corner at 260 moves there,
    // while one at 250 is less than a codeword away and stays.
    const auto right = static_cast<float>(endOfData + kModulesBehindData * codewordWidth / kDataModules);
    if (endOfData < 0 || corners[1]->getX() - right <= static_cast<float>(codewordWidth)) return;
    for (const int i : {1, 2}) corners[i] = orvane::MakeOVRefOfObject<ResultPoint>(right, corners[i]->getY());
}

struct Scan {
    std::vector<OVRef<DetectionResult>> results;
    OVRef<PDF417DetectorResult> detectorResult;
};

Scan MicroPDF417ScanningDecode(MicroPDF417Context& context, const OVRef<OVMatrix>& image, const orvane::OV_Quad& zone,
                               float moduleSize) {
    Scan scan;
    const ZoneBounds bounds = BoundsOf(zone, *image, context.composite);
    scan.detectorResult = MicroPDF417Detector::detect(
        image, {bounds.top, bounds.bottom, context.composite, context.compositeColumns, moduleSize});
    if (!scan.detectorResult) return scan;
    // Taken by reference, so that clamping and trimming show in the detector result handed to the
    // caller. A stop ends the loop but keeps the symbols read so far.
    for (PointSet& corners : scan.detectorResult->pointSets) {
        if (context.IsStopped()) return scan;
        if (!context.composite) corners = ClampInto(corners, bounds);
        const auto result = MicroPDF417ScanningDecodeOne(context, image, corners);
        if (!result) continue;
        EndAtLastRow(*result, corners);
        EndAtLastColumn(*result, corners);
        scan.results.push_back(result);
    }
    return scan;
}

// Image rows for which both sides tell the same symbol row. A symbol that stands upside down may pass for another one,
// but hardly has any.
int CountAgreedRows(const DetectionResult& result) {
    int agreed = 0;
    for (size_t i = 0; i < result.rightIndicator->codewords.size(); ++i) {
        const int index = static_cast<int>(i);
        const Codeword* right = result.rightIndicator->GetCodeword(index);
        // Without a left column the right one is compared with itself, so each of its numbered
        // rows counts as agreed.
        const Codeword* left = result.leftIndicator ? result.leftIndicator->GetCodeword(index) : right;
        if (left && right && right->rowNumber >= 0 && left->rowNumber == right->rowNumber) ++agreed;
    }
    return agreed;
}

}  // namespace

void DecodeMicroPDF417(std::vector<OVRef<DetectionResult>>& out, OVRef<PDF417DetectorResult>& detectorResult,
                       const OVRef<OVMatrix>& binaryImage, orvane::lvx::DecodeHints* hints,
                       orvane::lvx::LVX_CodeArea* codeArea, OVRef<PDF417DecodeInfo>& decodeInfo, bool composite) {
    out.clear();
    if (!binaryImage || binaryImage->empty() || binaryImage->type() != OVMatrix::k8U || !codeArea) return;
    int mostAgreed = -1;
    for (const bool isTurned : {false, true}) {
        // The merge writes ccA and the address starts into the context, and those of one
        // orientation would mislead the other.
        MicroPDF417Context context;
        context.scanning.hints = hints;
        context.composite = composite;
        if (composite) context.compositeColumns = codeArea->pdf417.compositeColumnCount;
        // The caller's picture is shared with other readers: a copy is turned.
        const OVRef<OVMatrix> image = isTurned ? TurnUpsideDown(*binaryImage) : binaryImage;
        const Scan scan = MicroPDF417ScanningDecode(
            context, image, isTurned ? TurnZone(*codeArea, *binaryImage) : *codeArea, codeArea->moduleSize);
        if (scan.results.empty()) continue;
        const DetectionResult& first = *scan.results.front();
        const int agreed = CountAgreedRows(first);
        // Since the count starts at -1, an upright reading is kept even with no agreed rows. On a
        // tie it stays, and the turned one is dropped.
        if (agreed <= mostAgreed) continue;
        mostAgreed = agreed;
        out = scan.results;
        detectorResult = scan.detectorResult;
        // With the turned copy, the corners are positions in that copy, so the flag has to go with
        // them.
        detectorResult->rotated = isTurned;
        decodeInfo = orvane::MakeOVRefOfObject<PDF417DecodeInfo>();
        // In a box 101 rows high, 51 agreed rows make the turned pass unnecessary; with 50 it's
        // still tried.
        if (2 * agreed > first.box->maxY - first.box->minY) return;
    }
}

}  // namespace matrixcore::pdf417
