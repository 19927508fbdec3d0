/*
 * Finds the bars of a postal four-state code in a picture and gives each a state and a confidence,
 * from which DecodeStates works out format and text. Decode first compares three scan lines: the
 * middle one supplies the bars, those above and below show which bars reach up or down. If that
 * gives no result, the outlines of the bars are measured, typical heights are derived, and each
 * bar gets its state from its neighbour, beginning at a known tracker. DecodeWithBarGroups
 * compares lines in the same way, but between points that the caller passes in.
 */
#include "oned/postal/four_state_reading.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovlog.h"
#include "platform/base/ovstatisticalindicator.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

// Places in scanLines, not rows of the picture.
constexpr int kUpperLine = 0, kMiddleLine = 1, kLowerLine = 3;

// Records for the bars of the middle line, by whether the others meet them too.
BarStates CompareLines(const ScanRuns& middle, const ScanRuns& upper, const ScanRuns& lower, int barWidth,
                       bool alwaysAverages) {
    BarStates records;
    // Kept outside of the loop and advanced from bar to bar: the bars come in order, so the search
    // in an outer line need not begin anew for each.
    size_t upperCursor = 0, lowerCursor = 0;
    for (const SegmentInfo& run : middle) {
        if (!IsBar(run)) continue;
        int upperScore = 0, lowerScore = 0;
        const bool ascends = MeasureBarCoverage(run.finerStart, EndOf(run), upper, upperCursor, upperScore);
        const bool descends = MeasureBarCoverage(run.finerStart, EndOf(run), lower, lowerCursor, lowerScore);
        // A side that the bar does not reach scores 0 and must not halve the other: 80 and 0 give
        // 80, while 80 and 60 give 70.
        const int score =
            upperScore == 0 || lowerScore == 0 ? std::max(upperScore, lowerScore) : (upperScore + lowerScore) >> 1;
        int confidence = ScoreBarWidth(run.finerLength + 1, barWidth);
        // A tracker meets neither outer line, so its score is 0. Unless the caller wants the mean
        // in any case, its width alone decides then. A width score of 90 with a coverage of 80
        // gives 85.
        if (alwaysAverages || score > 0) confidence = (confidence + score) >> 1;
        records.push_back({MakeFourState(ascends, descends), ascends, descends, confidence});
    }
    return records;
}

struct BarOutline {
    OVPoint_<int> top, bottom;
    OVRect_<int> box;
};

// Heights are counted in rows of the scaled picture; Collect puts anything above 69 into the last
// bin.
constexpr int kMostRows = 60, kFewestRows = 40, kHeightBins = 70;
using HeightCounts = std::array<int, kHeightBins>;

// The bars of a code by their outlines, in a picture of 40 to 60 rows.
class BarOutlines {
public:
    // If scaling fails, bars stays empty and trackerHeight stays 0, which the caller takes as
    // nothing found.
    explicit BarOutlines(const OVMatrix& image) {
        const OVRef<OVMatrix> scaled = ScaleImage(image);
        if (!scaled) return;
        const ContourptsAndHierarchySet contours(scaled);
        const std::vector<ContourPoints>& all = contours.GetContourSet();
        std::vector<ContourPoints> outlines;
        for (size_t i = 0; i < all.size(); ++i) {
            // Outer edges and holes alternate with the depth of nesting, so an odd level is the
            // inside of something and no bar.
            const bool isHole = contours.GetContourLevelIdx(static_cast<int>(i)) % 2 != 0;
            if (!isHole) outlines.push_back(all[i]);
        }
        Collect(outlines, scaled->GetRows());
    }

    std::vector<BarOutline> bars;
    int trackerHeight = 0, fullHeight = 0;

private:
    static OVRef<OVMatrix> ScaleImage(const OVMatrix& image) {
        constexpr int kBorder = 2;
        const int rows = image.GetRows();
        // 20 rows are doubled to 40, 120 are halved to 60, and 50 stay as they are. This lets
        // fixed limits such as the least tolerance and the bins suit pictures of different sizes.
        const double factor = rows < kFewestRows ? double(kFewestRows) / rows
                              : rows > kMostRows ? double(kMostRows) / rows
                                                 : 1;
        auto scaled = MakeOVRefOfObject<OVMatrix>(image);
        // The nearest pixel is taken, so that no grey values arise between black and white.
        if (factor != 1 && !OVTransform::Scale(image, *scaled, factor, factor, OVTransform::kNearest)) return {};
        auto framed = MakeOVRefOfObject<OVMatrix>();
        return OVTransform::MakeBorder(*scaled, *framed, kBorder, kBorder, 0, 0, 0) ? framed : OVRef<OVMatrix>();
    }

    void Collect(const std::vector<ContourPoints>& outlines, int rows) {
        constexpr size_t kFewOutlines = 65;
        // How far the centre of a bar may lie from the middle row. With 50 outlines in 60 rows it
        // is 15, so centres from row 15 to 45 pass; many outlines get more room.
        const int tolerance = static_cast<int>(rows * (outlines.size() < kFewOutlines ? 0.25 : 0.35));
        HeightCounts counts{};
        for (const ContourPoints& points : outlines) {
            if (points.size() < 2) continue;
            BarOutline bar;
            GetBoundingRectOfPoints(bar.box, points.data(), static_cast<int>(points.size()));
            if (std::abs(bar.box.y + bar.box.height / 2 - rows / 2) > tolerance) continue;
            const auto byRow = [](const OVPoint_<int>& a, const OVPoint_<int>& b) { return a.y < b.y; };
            // The points themselves are kept besides the box, because EndLevels measures their
            // distance to lines that may lean.
            bar.top = *std::min_element(points.begin(), points.end(), byRow);
            bar.bottom = *std::max_element(points.begin(), points.end(), byRow);
            bars.push_back(bar);
            ++counts[std::min(bar.box.height, kHeightBins - 1)];
        }
        MeasureHeights(counts, static_cast<double>(outlines.size()), rows);
    }

    void MeasureHeights(const HeightCounts& counts, double outlines, int rows) {
        constexpr int kLeastDistance = 3;
        OVStatisticalIndicator indicator(counts.data(), kHeightBins, 1, false, false, true);
        const OVStatisticalIndicator::PeakList& peaks = indicator.CalcPeaksOrValleys(-1, kLeastDistance, 0);
        // A tenth of all outlines, those that Collect has rejected included.
        const double many = 0.1 * outlines;
        // The lowest peak stands for the trackers if it is high enough and lies in the lower 40
        // percent: with 60 rows, below a height of 24.
        const bool hasLowPeak = !peaks.empty() && peaks.front().second > many && peaks.front().first < 0.4 * rows;
        const bool hasHighPeak = !peaks.empty() && peaks.back().second > many;
        trackerHeight = hasLowPeak ? FindBelow(counts, peaks.front().first) : FindFirstFrequent(counts, many);
        fullHeight =
            hasHighPeak ? FindAbove(counts, peaks.back().first, peaks.front().first) : FindLastFrequent(counts, many);
    }

    static int FindBelow(const HeightCounts& counts, int peak) {
        // Steps down to a height that some bar really has, since ReadFourStateBarsByContours looks
        // for a bar of exactly this height.
        for (int height = peak; height > 0; --height) {
            if (counts[height] > 0) return height;
        }
        return peak + 1 < kHeightBins && counts[peak + 1] > 0 ? peak + 1 : 0;
    }
    static int FindAbove(const HeightCounts& counts, int peak, int firstPeak) {
        for (int height = peak; height < kMostRows; ++height) {
            if (counts[height] > 0) return height;
        }
        return firstPeak > 0 && counts[firstPeak - 1] > 0 ? firstPeak - 1 : 0;
    }
    static int FindFirstFrequent(const HeightCounts& counts, double many) {
        for (int height = 0; height <= kMostRows; ++height) {
            if (counts[height] >= many) return height;
            // Tracker heights may spread over three adjoining rows. With 50 outlines a frequent
            // height needs 5 bars; counts of 2, 2 and 1 at 12, 13 and 14 reach that together and
            // give 14.
            if (height > 2 && counts[height - 2] + counts[height - 1] + counts[height] >= static_cast<int>(many)) {
                return height;
            }
        }
        return 0;
    }
    static int FindLastFrequent(const HeightCounts& counts, double many) {
        for (int height = kMostRows + 1; height > 0; --height) {
            if (counts[height] > many) return height;
        }
        return 0;
    }
};

BarExtent ExtentOf(const BarOutline& bar) { return {bar.box.y, bar.box.height}; }

// States from bar to bar, beginning at a tracker. Bars that can't belong to the code are taken out.
BarStates ClassifyBars(std::vector<BarOutline>& bars, size_t tracker, int tolerance, int fullHeight) {
    // Runs parallel to bars, index by index, and must stay so for the scoring that follows.
    BarStates records(bars.size());
    std::vector<bool> isForeign(bars.size(), false);
    records[tracker].state = FS_TRACKER;
    // Walks away from the tracker in one direction, comparing each bar with the last one that was
    // accepted. A foreign bar is passed over and so can't mislead the bars behind it.
    const auto pass = [&](int step) {
        FourState state = FS_TRACKER;
        BarExtent neighbour = ExtentOf(bars[tracker]);
        // Going left from 0, the unsigned index wraps around and fails the comparison, which ends
        // the walk.
        for (size_t i = tracker + step; i < bars.size(); i += step) {
            if (step < 0 && bars[i].box.width > 2 * bars[tracker].box.width) continue;
            const BarExtent extent = ExtentOf(bars[i]);
            const auto found = ClassifyBarAgainstNeighbour(state, neighbour, extent, tolerance, fullHeight);
            isForeign[i] = !found;
            if (!found) continue;
            state = *found;
            neighbour = extent;
            // The confidence stays 0 until ScoreFourStateBars fills it in.
            records[i] = {state, state == FS_FULL || state == FS_ASCENDER, state == FS_FULL || state == FS_DESCENDER,
                          0};
        }
    };
    pass(1);
    pass(-1);
    // From the back, so that erasing does not shift the indices still to be visited. The tracker
    // is never marked as foreign, so at least one bar remains.
    for (size_t i = bars.size(); i-- > 0;) {
        if (!isForeign[i]) continue;
        bars.erase(bars.begin() + static_cast<ptrdiff_t>(i));
        records.erase(records.begin() + static_cast<ptrdiff_t>(i));
    }
    return records;
}

bool HasHighTop(const BarStateRecord& record) { return record.state == FS_FULL || record.state == FS_ASCENDER; }
bool HasLowBottom(const BarStateRecord& record) { return record.state == FS_FULL || record.state == FS_DESCENDER; }

// Where the ends of the bars lie in the mean.
class EndLevels {
public:
    // Averages the rows of the bar ends in four groups, top or bottom and inner or outer, and lays
    // a line through each mean across the width of the code. Needs at least one bar.
    EndLevels(const BarStates& records, const std::vector<BarOutline>& bars, int angle) {
        int64_t sums[2][2] = {};
        int counts[2][2] = {};
        for (size_t i = 0; i < bars.size(); ++i) {
            const bool ends[2] = {HasHighTop(records[i]), HasLowBottom(records[i])};
            const int rows[2] = {bars[i].box.y, bars[i].box.y + bars[i].box.height - 1};
            for (int end : {0, 1}) {
                // The bool picks the group: 1 for an end that reaches out, 0 for one that stops at
                // the height of a tracker.
                sums[end][ends[end]] += rows[end];
                ++counts[end][ends[end]];
            }
        }
        const int first = bars.front().box.x, last = bars.back().box.x + bars.back().box.width - 1;
        // The lines follow a slight lean of up to four degrees from the horizontal; at other
        // angles they stay level.
        const bool leans =
            (angle >= 1 && angle <= 4) || (angle >= 176 && angle <= 184) || (angle >= 356 && angle <= 359);
        for (int end : {0, 1}) {
            for (int isOuter : {0, 1}) {
                const int count = counts[end][isOuter];
                // A group without bars gets row 0. No bar of this list asks for that line, since
                // the distances pick their group by the same states.
                const int row = count > 0 ? static_cast<int>(sums[end][isOuter] / count) : 0;
                mLines[end][isOuter].SetVertices({first, row}, {last, row});
                if (leans) mLines[end][isOuter].Rotate(LSPA_MIDDLE, angle);
            }
        }
    }
    float DistanceOfTop(const BarStateRecord& record, const BarOutline& bar) const {
        return std::fabs(mLines[0][HasHighTop(record)].CalcDistanceToPoint(bar.top));
    }
    float DistanceOfBottom(const BarStateRecord& record, const BarOutline& bar) const {
        return std::fabs(mLines[1][HasLowBottom(record)].CalcDistanceToPoint(bar.bottom));
    }

private:
    OV_LineSegmentEnhanced mLines[2][2];  // top and bottom; inner and outer
};

// Confidence is four fifths how near the two ends lie to their mean levels and one fifth how near
// the width is to the mean width. Expects the bars and records that ClassifyBars has left, which
// are never empty, or the mean width would divide by zero.
void ScoreFourStateBars(BarStates& records, const std::vector<BarOutline>& bars, int tolerance, int angle) {
    constexpr float kEndWeight = 0.8f;
    const EndLevels levels(records, bars, angle);
    int64_t widths = 0;
    for (const BarOutline& bar : bars) widths += bar.box.width;
    const int meanWidth = static_cast<int>(widths / static_cast<int64_t>(bars.size()));
    const auto reach = static_cast<float>(tolerance + 2);
    for (size_t i = 0; i < bars.size(); ++i) {
        int ends = 0;
        for (const float distance :
             {levels.DistanceOfTop(records[i], bars[i]), levels.DistanceOfBottom(records[i], bars[i])}) {
            // An end on its line scores 100, one at the full reach or beyond scores 0. With a
            // tolerance of 3 the reach is 5, so distances of 1 and 2.5 add 80 and 50.
            ends = static_cast<int>(static_cast<float>(ends) + std::max(0.0f, (reach - distance) / reach * 100));
        }
        const int width = ScoreBarWidth(bars[i].box.width, meanWidth);
        // Ends of 130 in sum count as 65; with a width score of 90 the confidence is about 70.
        records[i].confidence =
            static_cast<int>(kEndWeight * static_cast<float>(ends >> 1) + (1 - kEndWeight) * static_cast<float>(width));
    }
}

void LogStates(const BarStates& records) {
    constexpr int kLogLevel = 9;
    // Returns before the strings are built, so that normal runs don't pay for them.
    if (!AllowLogging(kLogLevel, LOG_MODE_TEXT)) return;
    std::string states, ascenders, descenders;
    for (const BarStateRecord& record : records) {
        states += std::to_string(record.state);
        ascenders += record.ascender ? '1' : '0';
        descenders += record.descender ? '1' : '0';
    }
    OVLog::m_instance.WriteTextLog(kLogLevel, "barStateInfos : %s", states.c_str());
    OVLog::m_instance.WriteTextLog(kLogLevel, "ascendValue : %s", ascenders.c_str());
    OVLog::m_instance.WriteTextLog(kLogLevel, "descendValue : %s", descenders.c_str());
}

}  // namespace

// Derives a state from the change against a neighbour whose state is known. The result is empty if
// the change contradicts that state, which marks the bar as not part of the code. Rows grow
// downwards, so a smaller top lies higher.
std::optional<FourState> ClassifyBarAgainstNeighbour(FourState neighbourState, const BarExtent& neighbour,
                                                     const BarExtent& bar, int tolerance, int fullHeight) {
    // A bar of full height needs no neighbour to be told, so this holds even where the neighbour
    // was judged wrongly.
    if (bar.height >= fullHeight) return FS_FULL;
    // Differences within the tolerance count as none, so the bar then takes over that end from its
    // neighbour.
    const auto significant = [tolerance](int difference) { return std::abs(difference) > tolerance ? difference : 0; };
    const int lowerTop = significant(bar.top - neighbour.top);
    const int higherBottom = significant(neighbour.top + neighbour.height - (bar.top + bar.height));
    const bool ascended = neighbourState == FS_FULL || neighbourState == FS_ASCENDER;
    const bool descended = neighbourState == FS_FULL || neighbourState == FS_DESCENDER;
    // A top can sink only from an ascended neighbour and rise only from one that has not ascended;
    // there is no third level. The bottoms follow the same rule.
    if ((lowerTop > 0 && !ascended) || (lowerTop < 0 && ascended)) return {};
    if ((higherBottom > 0 && !descended) || (higherBottom < 0 && descended)) return {};
    // Beside a tracker at top 20 with height 10, a bar at top 10 with height 20 rises by 10 and
    // ends at the same row 30, so it is an ascender, given a tolerance of 3 and a full height
    // above 20.
    return MakeFourState(lowerTop == 0 ? ascended : lowerTop < 0, higherBottom == 0 ? descended : higherBottom < 0);
}

OVRef<matrixcore::Result> LVXFourStateBarcodeDecoder::Decode() {
    if (!image || image->empty()) return {};
    // The outlines are tried just when the scan lines give no result at all.
    const OVRef<matrixcore::Result> result = ReadFourStateBarsByScanLines();
    return result ? result : ReadFourStateBarsByContours();
}

// Lines that the caller has probed stay, unless they run along the ends of the bars and meet slivers of them.
void LVXFourStateBarcodeDecoder::ProbeOuterLine(int line, int row, int inwardStep, int barWidth) {
    constexpr size_t kFewestRuns = 11;
    constexpr int kManySlivers = 3;
    ScanRuns& runs = (*scanLines)[line];
    // Moves row as well, so that the next probe goes one step further in. In 64 rows the upper
    // line starts at 16, is read at 20 and, if need be, again at 24.
    if (runs.size() < kFewestRuns) CollectScanLine(row += inwardStep, runs);
    int slivers = 0;
    // A sliver is a run narrower than a third of a bar. The first and last runs are left out, and
    // a width of 0 finds no slivers.
    for (size_t i = 1; i + 1 < runs.size(); ++i) slivers += 3 * runs[i].finerLength < barWidth;
    if (slivers >= kManySlivers) CollectScanLine(row + inwardStep, runs);
}

OVRef<matrixcore::Result> LVXFourStateBarcodeDecoder::ReadFourStateBarsByScanLines() {
    const int height = image->GetRows();
    const ScanRuns& middle = (*scanLines)[kMiddleLine];
    // The middle line comes first, as bars of all four states cross it and its bar width is the
    // measure for slivers in the outer lines.
    CollectScanLine(height / 2, (*scanLines)[kMiddleLine]);
    const int middleBar = WidthOfMiddleBar(middle);
    ProbeOuterLine(kUpperLine, height / 2 - height / 4, height / 16, middleBar);
    // The step is negative because inward means upwards for the lower line.
    ProbeOuterLine(kLowerLine, height / 2 + height / 4, -(height / 16), middleBar);
    const int barWidth = MeanBarWidth(middle, middle.size());
    if (barWidth == 0) return {};
    BarStates records = CompareLines(middle, (*scanLines)[kUpperLine], (*scanLines)[kLowerLine], barWidth, false);
    TrimStrayBarRecords(middle, records, barWidth);
    return DecodeStates(std::move(records));
}

// Needs six points, two for each line, in the order middle, lower, upper.
OVRef<matrixcore::Result> LVXFourStateBarcodeDecoder::DecodeWithBarGroups(const std::vector<OVPoint_<int>>& points) {
    ScanRuns middle, lower, upper;
    CollectScanLineBetween(points[0], points[1], middle, true);
    CollectScanLineBetween(points[2], points[3], lower, true);
    CollectScanLineBetween(points[4], points[5], upper, true);
    const int barWidth = MeanBarWidth(middle, middle.size());
    if (barWidth == 0) return {};
    // Here the coverage goes into the confidence even when it is 0, so a bar that meets neither
    // outer line loses half of its width score.
    BarStates records = CompareLines(middle, upper, lower, barWidth, true);
    TrimStrayBarRecords(middle, records, barWidth);
    return DecodeStates(std::move(records));
}

OVRef<matrixcore::Result> LVXFourStateBarcodeDecoder::ReadFourStateBarsByContours() {
    constexpr int kLeastTolerance = 3;
    BarOutlines outlines(*image);
    if (outlines.trackerHeight < 1) return {};
    // A tracker height of 10 gives 3 and one of 20 gives 6; smaller trackers stay at 3.
    const int tolerance =
        std::max(MathUtils::round(0.3f * static_cast<float>(outlines.trackerHeight)), kLeastTolerance);
    std::vector<BarOutline>& bars = outlines.bars;
    // Specks no taller than the tolerance go before the sort, as they could not be told from noise
    // in the ends of other bars.
    std::erase_if(bars, [tolerance](const BarOutline& bar) { return bar.box.height <= tolerance; });
    // From left to right, since ClassifyBars compares each bar with the one beside it.
    std::stable_sort(bars.begin(), bars.end(), [](const auto& a, const auto& b) { return a.box.x < b.box.x; });
    size_t tracker = bars.size();
    while (tracker > 0 && bars[tracker - 1].box.height != outlines.trackerHeight) --tracker;
    if (tracker < 2) return {};  // none, or the first bar alone
    // The index found above is one too high, hence the subtraction. This also removes foreign bars
    // from the list, so the scoring has to come after it.
    BarStates records = ClassifyBars(bars, tracker - 1, tolerance, outlines.fullHeight);
    LogStates(records);
    ScoreFourStateBars(records, bars, tolerance, GetAngle());
    return DecodeStates(std::move(records));
}

}  // namespace orvane::lvx
