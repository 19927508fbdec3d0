/*
 * Judges from finder patterns whether a zone holds a DataBar symbol, and how surely.
 * ComputeFeatures lays lines across the whole zone first and splits it into row bands only if that
 * gave no strong level. What either search finds is grouped into rows and rated, and the level,
 * score, rows and items stay in members. UpdateCodeArea writes these to the zone, so it must be
 * called after ComputeFeatures. A zone confirmed by an earlier pass starts at the strong level,
 * and the searches can raise a level but not lower it.
 */
#include "main/lvx_barcodezoneformatdetection/classifiers/databar_classifier.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "main/lvx_barcodezoneformatdetection/classifiers/databar_aligned_lines.h"
#include "main/lvx_barcodezoneformatdetection/classifiers/databar_layout.h"
#include "main/lvx_barcodezoneformatdetection/classifiers/databar_row_bands.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

// Compared strictly, so 75 itself is not sure. It is held against the score of one finder, the
// mean of a group without rows apart, and the score of the whole group.
constexpr int kSureScore = 75;

// The direction counts only together with the confirmation, since UpdateCodeArea sets it only for
// a strong level.
bool IsReadReversed(const CodeAreaGroupInfo& record) { return record.confirmed && record.reversed; }

DataBarFinderRecord DescribeFinder(const DataBarFinderItem& item) {
    DataBarFinderRecord record;
    record.start = item.startPoint;
    record.end = item.endPoint;
    record.firstPoint = item.firstPoint;
    record.lastPoint = item.lastPoint;
    return record;
}

// Two rows with one omnidirectional finder each: the two halves of a symbol that was cut in the
// middle and stacked.
bool IsStackedPair(const std::vector<DataBarFinderRow>& rows) {
    return rows.size() == 2 && std::all_of(rows.begin(), rows.end(), [](const DataBarFinderRow& row) {
               return row.items.size() == 1 && row.items[0].tableKind == DFK_OMNIDIRECTIONAL;
           });
}

}  // namespace

DataBarClassifier::DataBarClassifier(const OVMatrix* image, const LVX_CodeArea& codeArea, uint64_t enabledFormats)
    : OneDBarcodeClassifier(image, codeArea, enabledFormats),
      mIsReversed(codeArea.dataBar.reversed),
      mLevel(codeArea.dataBar.confirmed ? kStrong : kNone),
      mBestScore(codeArea.dataBar.dataBarScore),
      mRowSearch(fromLinearLocator, enabledFormats,
                 !fromLinearLocator && codeArea.formats.HasAnyFormat(BFG_LINEAR_UNDECIDED), codeArea.moduleSize) {}

void DataBarClassifier::ComputeFeatures() {
    if (!workArea.formats.HasAnyFormat(BFG_LINEAR | BFG_DATABAR | BFG_LINEAR_UNDECIDED)) {
        mLevel = kNone;
        return;
    }
    DataBarScanRecord scan = MakeScan();
    mLevel = std::max(mLevel, SearchWholeScan(scan));
    // A strong level skips the bands, even when it comes from an earlier pass. The whole scan has
    // still run by then, so rows and module size are measured anew.
    if (mLevel != kStrong && MayHaveLowRows(scan)) mLevel = std::max(mLevel, SearchRowBands(scan));
}

// Along the code, in the direction in which it was read before.
DataBarScanRecord DataBarClassifier::MakeScan() const {
    constexpr float kWideModule = 3.5f;
    const CodeAreaGroupInfo& known = workArea.dataBar;
    // Starting two vertices further turns the quad by half a turn. A zone read along its second
    // edge and reversed thus starts at vertex 1 + 2 = 3.
    const int firstVertex = (readAlongFirstEdge ? 0 : 1) + (IsReadReversed(known) ? 2 : 0);
    DataBarScanRecord scan(image, OV_Quad(workArea, firstVertex), readAlongFirstEdge ? workArea.moduleSize : -1,
                           workArea.moduleSize > kWideModule);
    // This is a pointer into workArea and no copy, so the record has to outlive the scan.
    if (known.confirmed) scan.groupInfo = &known;
    return scan;
}

DataBarClassifier::Level DataBarClassifier::SearchWholeScan(DataBarScanRecord& scan) {
    // The lines are kept in the scan because MayBeBlurred counts the runs on them later.
    scan.lines = LayDataBarProbeLines(scan, scan.quad);
    std::vector<DataBarFinderItem> items;
    const bool showsWholeFinders = FindFinderItems(scan, scan.lines, DBL_WHOLE, items);
    for (DataBarLineKind kind : {DBL_AT_START, DBL_AT_END}) FindFinderItemsOnAlignedLines(scan, kind, items);
    if (items.empty()) return MayBeBlurred(scan) ? kWeak : kNone;
    Level level = JudgeFinders(scan, items);
    // JudgeWithCutFinders reads items[0], which exists here because an empty list has returned
    // above.
    if (level == kNone && showsWholeFinders) level = JudgeWithCutFinders(scan, items);
    return level == kNone ? JudgeSingleFinders(items) : level;
}

// Blur takes thin bars and spaces, and the finders with them. What is left of a row has fewer elements than were
// printed, of all widths, while in clear codes many are a module wide.
bool DataBarClassifier::MayBeBlurred(const DataBarScanRecord& scan) const {
    // An omnidirectional symbol is printed with 46 bars and spaces; 23 to 46 runs still pass as a
    // blurred one.
    constexpr int kPrintedElements = 46, kLeastElements = kPrintedElements / 2;
    constexpr float kModuleTolerance = 0.2f, kClearShare = 0.35f;
    if (workArea.linearClassificationState != LCS_EXCLUDES_MATRIX_CODES || workArea.linearRunCount < kLeastElements ||
        workArea.linearRunCount > kPrintedElements) {
        return false;
    }
    // The tolerance is at least one pixel. With a module of 4 the runs from 3 to 5 count as thin,
    // with a module of 10 those from 8 to 12.
    const float module = workArea.moduleSize, tolerance = std::max(kModuleTolerance * module, 1.0f);
    size_t all = 0, thin = 0;
    for (const DataBarProbeEntry& entry : scan.lines) {
        const std::vector<SegmentInfo>& runs = entry.lines[DBL_WHOLE].GetSegmentInfoVector();
        all += runs.size();
        thin += std::count_if(runs.begin(), runs.end(), [=](const SegmentInfo& run) {
            return std::abs(static_cast<float>(run.length) - module) <= tolerance;
        });
    }
    // Multiplying instead of dividing copes with lines that have no runs: 0 < 0 is false, so they
    // are not taken for blurred.
    return static_cast<float>(thin) < kClearShare * static_cast<float>(all);
}

DataBarClassifier::Level DataBarClassifier::SearchRowBands(const DataBarScanRecord& scan) {
    std::vector<DataBarFinderItem> items;
    // The call also writes mIsStacked and mBestScore. JudgeFinders later only adds to the first,
    // but replaces the second.
    if (SplitIntoRowBands(scan, items, mIsStacked, mBestScore) == 0) return kNone;
    const Level level = JudgeFinders(scan, items);
    return level == kNone ? JudgeSingleFinders(items) : level;
}

// Lines across the whole zone may miss them. A zone that was judged before is searched again only when DataBar is what
// it was located for.
bool DataBarClassifier::MayHaveLowRows(const DataBarScanRecord& scan) const {
    constexpr int kLongestShape = 10;  // widths to a height
    const CodeAreaGroupInfo& known = workArea.dataBar;
    if (known.classified && !known.confirmed && !workArea.formats.IsFormat(BFG_DATABAR)) return false;
    const OVQuadEdges& edges = scan.quad.GetEdges();
    // Both sides are sums of two opposite edges, so the halves cancel out. A zone of 400 by 40
    // just passes, as 10 * 80 >= 800, while 400 by 39 does not.
    return kLongestShape * (edges[1].GetRealLength() + edges[3].GetRealLength()) >=
           edges[0].GetRealLength() + edges[2].GetRealLength();
}

DataBarClassifier::Level DataBarClassifier::JudgeFinders(const DataBarScanRecord& scan,
                                                         std::vector<DataBarFinderItem>& items) {
    // Kept before anything is refused, so that MeasureModuleSize has finders to go by even if no
    // group is accepted.
    if (mItems.empty()) mItems = items;
    // GroupFinderItems starts each symbol from the first finder left in the list, so the best must
    // come first. Finders of equal score keep the order in which they were found.
    std::stable_sort(items.begin(), items.end(),
                     [](const DataBarFinderItem& a, const DataBarFinderItem& b) { return a.score > b.score; });
    const CodeAreaGroupInfo& known = workArea.dataBar;
    const bool isReversed = IsReadReversed(known);
    // The search may append finders of a neighbouring row to the items, so it has to run before
    // they are grouped.
    const bool hasNeighbours = mRowSearch.Search(scan, isReversed, known.confirmed ? known.rowHeightHint : -1, items);
    const DataBarGroup group = GroupFinderItems(items);
    mBestScore = group.score;
    // A neighbouring row is enough without a group. mRows is then left empty, and the module size
    // comes from mItems.
    if (!hasNeighbours && !group.isFound) return kNone;

    mIsReversed = isReversed;
    // SplitIntoRowBands may have found rows already, and a group in a single row must not undo
    // that.
    mIsStacked |= group.rowsApart;
    mItems = items;
    mRows = group.rows;
    return RateFinders(group, hasNeighbours || group.rowsApart);
}

// The other finder may be cut off by an end of the zone.
DataBarClassifier::Level DataBarClassifier::JudgeWithCutFinders(DataBarScanRecord& scan,
                                                                std::vector<DataBarFinderItem>& items) {
    constexpr double kLowestShape = 0.05;  // height to width
    const OVQuadEdges& edges = scan.quad.GetEdges();
    const int width = MathUtils::round((edges[0].GetRealLength() + edges[2].GetRealLength()) / 2);
    const int height = MathUtils::round((edges[1].GetRealLength() + edges[3].GetRealLength()) / 2);
    // With a width of 400, a height of 20 is given up and 21 is still searched.
    if (height <= kLowestShape * width) return kNone;

    // The direction of the first finder picks the end that is tried first. The other end is
    // searched only if that one shows nothing.
    const bool startsAtEnd = !items[0].reversed;
    if (!FindFinderItemsOnAlignedLines(scan, startsAtEnd ? DBL_AT_END : DBL_AT_START, items) &&
        !FindFinderItemsOnAlignedLines(scan, startsAtEnd ? DBL_AT_START : DBL_AT_END, items)) {
        return kNone;
    }
    const DataBarGroup group = GroupFinderItems(items);
    mBestScore = group.score;
    if (!group.isFound) return kNone;
    mIsReversed = IsReadReversed(workArea.dataBar);
    mFoundOnAlignedLines = true;
    mItems = items;
    mRows = group.rows;
    return RateFinders(group, group.rowsApart);
}

// Five bars and spaces of another linear code, or of the one above or below, may pass for a finder. They are narrower
// than its 15 modules.
DataBarClassifier::Level DataBarClassifier::RateFinders(const DataBarGroup& group, bool hasRows) const {
    constexpr int kSureScoreOfRows = 50;
    constexpr float kLeastShareOfModule = 0.75f;
    // MeasureModuleSize reads mRows and mItems, so callers must store both before they rate. For a
    // zone module of 4, finders with a mean below 3 are narrow.
    const bool isNarrow = MeasureModuleSize() < kLeastShareOfModule * workArea.moduleSize;
    if (isNarrow && workArea.formats.HasAnyFormat(BFG_LINEAR)) return kWeak;
    // Rows above each other support the finding, so a mean of 60 is strong with them and weak
    // without.
    return group.meanFinderScore > (hasRows ? kSureScoreOfRows : kSureScore) ? kStrong : kWeak;
}

// Gives the weak level at best, since no second finder bears these out.
DataBarClassifier::Level DataBarClassifier::JudgeSingleFinders(const std::vector<DataBarFinderItem>& items) const {
    const bool hasSureFinder =
        std::any_of(items.begin(), items.end(), [](const DataBarFinderItem& item) { return item.score > kSureScore; });
    return hasSureFinder || workArea.linearClassificationState == LCS_EXCLUDES_MATRIX_CODES ? kWeak : kNone;
}

bool DataBarClassifier::UpdateCodeArea(LVX_CodeArea& codeArea) {
    BarcodeFormatContainer& formats = codeArea.formats;
    CodeAreaGroupInfo& record = codeArea.dataBar;
    if (mLevel == kNone) {
        formats.RemoveFormats(BFG_DATABAR);
        // Resetting the whole record also drops rows and flags of earlier passes. The classified
        // mark is set again because MayHaveLowRows uses it to avoid a repeated band search.
        record = CodeAreaGroupInfo();
        record.classified = true;
        record.dataBarScore = 0;
        return false;
    }
    record.classified = true;
    record.dataBarScore = mBestScore;
    // DescribeRows appends from this count on, so it must start at zero.
    record.rowCount = 0;
    record.confirmed = mLevel == kStrong;
    // Once a record is stacked it stays so, along with its row height. Both must be settled before
    // ConfirmDataBar, which reads the flag.
    if (!record.stacked) {
        record.stacked = mIsStacked;
        record.rowHeightHint = workArea.dataBar.confirmed ? workArea.dataBar.rowHeightHint : -1;
    }
    if (mLevel == kStrong) {
        ConfirmDataBar(codeArea);
    } else {
        // While a linear format is still possible, the zone keeps the module size it was located
        // with.
        if (!formats.HasAnyFormat(BFG_LINEAR)) codeArea.moduleSize = MeasureModuleSize();
        formats.RemoveFormats(BFG_DATAMATRIX | BFG_QR | BFG_AZTEC | BFG_MAXICODE);
        formats.AddFormats(BFG_DATABAR);
    }
    // The fraction is cut off, so 74.6 becomes 74. Negative scores become 0, as they would wrap
    // around in the unsigned type.
    formats.SetConfidence(BFG_DATABAR, static_cast<uint8_t>(std::max(0, MathUtils::truncate(mBestScore))));
    return true;
}

void DataBarClassifier::ConfirmDataBar(LVX_CodeArea& codeArea) const {
    CodeAreaGroupInfo& record = codeArea.dataBar;
    codeArea.moduleSize = MeasureModuleSize();
    record.reversed = mIsReversed;
    record.foundOnAlignedLines = mFoundOnAlignedLines;
    record.rowAFound = mRowSearch.rowA.has_value();
    if (mRowSearch.rowA) record.rowAFinder = DescribeFinder(*mRowSearch.rowA);
    record.rowBFound = mRowSearch.rowB.has_value();
    if (mRowSearch.rowB) record.rowBFinder = DescribeFinder(*mRowSearch.rowB);
    // Comes after the row search results, because for a stacked pair it replaces both found flags.
    DescribeRows(codeArea.GetEdges(), record);

    codeArea.formats.RemoveFormats(BFG_LINEAR | BFG_LINEAR_UNDECIDED | BFG_DATAMATRIX | BFG_QR | BFG_AZTEC |
                                   BFG_MAXICODE | BFG_MICRO_PDF417);
    // PDF417 has stacked rows as well and is ruled out only by a high score. Four finders with a
    // mean of 80 score 74, which leaves it in.
    if (record.stacked && record.dataBarScore > kSureScore) codeArea.formats.RemoveFormats(BFG_PDF417);
}

void DataBarClassifier::DescribeRows(const OVQuadEdges& edges, CodeAreaGroupInfo& record) const {
    if (mRows.empty()) return;
    record.finderKind = mRows[0].items[0].tableKind;
    if (record.stacked && record.finderKind == DFK_EXPANDED) {
        const DataBarLayout layout = JudgeExpandedLayout(mRows);
        record.layoutFlags[1] = layout.showsRowWidth;
        record.layoutFlags[3] = layout.showsFullRow;
    }
    // For a stacked pair the place of the finders decides: a row counts as found when the middle
    // of some finder lies left of the edge in question.
    if (record.stacked && IsStackedPair(mRows)) {
        const auto hasRowBeyond = [&](int edge) {
            return std::any_of(mRows.begin(), mRows.end(), [&](const DataBarFinderRow& row) {
                const OV_LineSegmentEnhanced finder(row.items[0].startPoint, row.items[0].endPoint);
                return edges[edge].CalcPointPositionStatus(finder.GetMidPoint()) == LSTD_LEFT;
            });
        };
        std::fill(std::begin(record.layoutFlags), std::end(record.layoutFlags), 1);
        // Picks the two opposite edges that run along the rows: 0 and 2, or 1 and 3.
        const int alongRows = readAlongFirstEdge ? 0 : 1;
        record.rowBFound = hasRowBeyond(alongRows);
        record.rowAFound = hasRowBeyond(alongRows + 2);
    }
    for (const DataBarFinderRow& row : mRows) {
        // The record has a fixed number of places. Rows beyond it are dropped here, and surplus
        // finders of a row by the minimum below.
        if (record.rowCount == static_cast<int>(std::size(record.rows))) break;
        DataBarRowRecord& described = record.rows[record.rowCount++];
        described.finderCount = static_cast<uint8_t>(std::min(row.items.size(), std::size(described.finders)));
        std::transform(row.items.begin(), row.items.begin() + described.finderCount, described.finders, DescribeFinder);
    }
}

float DataBarClassifier::MeasureModuleSize() const {
    float sum = 0;
    int count = 0;
    const auto add = [&](const std::vector<DataBarFinderItem>& items) {
        for (const DataBarFinderItem& item : items) {
            // Finders without a positive module are left out, as they would pull the mean down.
            if (item.module <= 0) continue;
            sum += item.module;
            ++count;
        }
    };
    for (const DataBarFinderRow& row : mRows) add(row.items);
    // The loose finders count only when there is no group. If they give nothing either, the zone's
    // own module size is returned.
    if (mRows.empty()) add(mItems);
    return count > 0 ? sum / count : workArea.moduleSize;
}

}  // namespace orvane::lvx
