/*
 * Keeps a map of 16-bit labels that tells a scan where zones lie. Labels below 32768 mark taken
 * pixels, by zone number or 0 for known codes; 65535 is free, and 65534 less the zone number is
 * that zone's margin. A taken pixel settles a query by itself, while in a margin the bars are
 * compared with the side lines in the zone's record. The records must therefore be indexed by the
 * numbers used for marking.
 */
#include "localization/locators/scans/fast_scan_labels.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>

#include "platform/base/point_bounds.h"

namespace orvane::lvx {
namespace {

using Lines = std::vector<FastScanSegmentGroup>;

// Cut to whole degrees: a slope of 0.2 gives 11.
int DegreesOf(float slope) { return static_cast<int>(std::atan(slope) * 180 / std::numbers::pi); }

bool AnyLineMatches(const Lines& lines, const RunList& runs, int first, float slope) {
    return std::any_of(lines.begin(), lines.end(), [&](const FastScanSegmentGroup& line) {
        return MatchRunBlock(line.segments, runs, first, slope) >= 0;
    });
}

const SegmentInfo& MiddleRunOf(const FastScanSegmentGroup& line) {
    return line.segments[std::clamp((line.first + line.last) / 2, 0, static_cast<int>(line.segments.size()) - 1)];
}

// Whether the new zone doesn't reach beyond the old one, by the ends of their last lines.
bool LiesWithin(const FastScanZoneRecord& zone, const FastScanZoneRecord& known, float moduleSize) {
    // Carries a point along the known slope to another row, so that ends found on different rows
    // can be compared: at slope 0.1, going 20 rows down takes 2 pixels off x.
    const auto shifted = [&](int x, int y, int row) { return x - (row - y) * known.slope; };
    const FastScanSegmentGroup &start = zone.startSideLines.back(), &knownStart = known.startSideLines.back();
    const SegmentInfo &first = start.segments[start.first], &knownFirst = knownStart.segments[knownStart.first];
    if (shifted(first.startX, first.startY, knownFirst.startY) < knownFirst.startX - 2 * moduleSize) return false;
    const FastScanSegmentGroup &end = zone.endSideLines.back(), &knownEnd = known.endSideLines.back();
    const SegmentInfo &last = end.segments[end.last], &knownLast = knownEnd.segments[knownEnd.last];
    return shifted(last.endX, last.endY, knownLast.startY) <= knownLast.endX + 2 * moduleSize;
}

}  // namespace

// The number of label rows is rounded up: 1081 rows with a step of 2 need 541, as row 1080 is
// looked at too.
FastScanLabels::FastScanLabels(const FastScanImage& image)
    : mWidth(image.GetWidth()),
      mHeight(image.GetHeight()),
      mRowStep(image.GetRowStep()),
      mLabels((mHeight + mRowStep - 1) / mRowStep, mWidth, OVMatrix::k16U, kFree) {}

template <class NewLabel>
void FastScanLabels::Mark(int row, int first, int last, const NewLabel& newLabel) {
    // Without the last test, a row between two that are looked at would write to the labels of the
    // one above.
    if (row < 0 || row >= mHeight || row % mRowStep != 0) return;
    uint16_t* labels = mLabels.ptr<uint16_t>(row / mRowStep);
    for (int x = std::max(first, 0); x < std::min(last, mWidth); ++x)
        labels[x] = static_cast<uint16_t>(newLabel(labels[x]));
}

void FastScanLabels::MarkKnownRegion(const OVQuadPoints& corners) {
    const PointBounds<int> box(corners);
    const int lastRow = std::min(box.bottom + mRowStep, mHeight - 1);
    for (int row = std::max(box.top, 0) / mRowStep * mRowStep; row <= lastRow; row += mRowStep) {
        Mark(row, box.left, box.right + 1, [](int) { return kKnown; });
    }
}

void FastScanLabels::MarkCore(int row, int first, int last, int zone, bool overwrites) {
    // Without overwriting, pixels in another zone's core stay as they are; free ones and margins
    // are taken.
    Mark(row, first, last, [=](int label) { return overwrites || label >= kFirstMargin ? zone : label; });
}

void FastScanLabels::MarkMargin(int row, int first, int last, int zone, bool overwrites) {
    // Zone 3 writes 65531. Without overwriting, any margin that is met becomes kKnown, the zone's
    // own too, so the ranges marked for one zone in a pass mustn't overlap.
    Mark(row, first, last, [=](int label) {
        if (overwrites || label == kFree) return kFirstZoneMargin - zone;
        return label >= kFirstMargin ? kKnown : label;  // between two zones
    });
}

bool FastScanLabels::IsRunBlockInKnownZone(const Records& records, const RunList& runs, int block) const {
    // The start of the fifth run stands for the whole block, so `runs` must reach at least that
    // far.
    const SegmentInfo& run = runs[block + 4];
    const int label = At(run.startX, run.startY);
    if (label == kFree) return false;
    if (label < kFirstMargin) return true;
    const size_t index = kFirstZoneMargin - label;
    if (index >= records.size() || records[index].runLengths.size() != runs.size()) return false;
    const FastScanZoneRecord& known = records[index];
    return AnyLineMatches(known.startSideLines, runs, block, known.slope) ||
           AnyLineMatches(known.endSideLines, runs, block, known.slope);
}

bool FastScanLabels::IsCoveredByKnownZone(const Records& records, const FastScanZoneRecord& zone,
                                          float moduleSize) const {
    constexpr int kMostTurned = 20;
    const FastScanSegmentGroup &start = zone.startSideLines.front(), &end = zone.endSideLines.front();
    const SegmentInfo& middle = MiddleRunOf(start);
    const int label = At(middle.startX, middle.startY);
    if (label == kFree) return false;
    if (label < kFirstMargin) return true;
    const size_t index = kFirstZoneMargin - label;
    if (index >= records.size()) return false;
    const FastScanZoneRecord& known = records[index];
    if (std::abs(DegreesOf(zone.slope) - DegreesOf(known.slope)) > kMostTurned) return false;
    // The lists have to be tested before LiesWithin takes the last line of each.
    if (known.startSideLines.empty() || known.endSideLines.empty() || !LiesWithin(zone, known, moduleSize))
        return false;

    const FastScanSegmentGroup &lastStart = zone.startSideLines.back(), &lastEnd = zone.endSideLines.back();
    const auto middleBlock = [](const FastScanSegmentGroup& line) {
        // Leaves room for eight runs up to `last`: with first 0 and last 9, the middle 4 moves
        // back to 2.
        return std::max(std::min((line.first + line.last) / 2, line.last - 7), 0);
    };
    return AnyLineMatches(known.startSideLines, lastStart.segments, lastStart.first, known.slope) ||
           AnyLineMatches(known.endSideLines, lastEnd.segments, lastEnd.last - 7, known.slope) ||
           AnyLineMatches(known.endSideLines, end.segments, middleBlock(end), known.slope) ||
           AnyLineMatches(known.startSideLines, start.segments, middleBlock(start), known.slope);
}

bool FastScanLabels::IsLabelAccepted(const Records& records, const FastScanZoneRecord& zone, int firstNewRecord) const {
    if (zone.startSideLines.empty() || zone.endSideLines.empty()) return false;
    const RunList& runs = zone.startSideLines.front().segments;
    const SegmentInfo& middle = runs[runs.size() / 2];
    const int label = At(middle.startX, middle.startY), index = kFirstZoneMargin - label;
    // One index tests both kinds of label. With firstNewRecord 5, margin label 65530 gives 4 and
    // core label 3 gives 65531, which is above 65529, so both are rejected. A free pixel gives -1
    // and is rejected as well.
    if (index < firstNewRecord || index > kFirstZoneMargin - firstNewRecord) return false;
    if (label < kFirstMargin) return true;
    if (index >= static_cast<int>(records.size())) return false;
    const FastScanZoneRecord& known = records[index];
    const RunList &start = zone.startSideLines.back().segments, &end = zone.endSideLines.back().segments;
    // Anchored at the ends of the lines: the first block is compared with the start side, the last
    // one with the end side.
    return AnyLineMatches(known.startSideLines, start, 0, known.slope) ||
           AnyLineMatches(known.endSideLines, end, static_cast<int>(end.size()) - kBlockRuns, known.slope);
}

}  // namespace orvane::lvx
