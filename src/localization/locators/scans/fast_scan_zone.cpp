/*
 * Turns a quad over a few bars into a complete zone record for a linear code. Three rows through
 * the quad are read and aligned on run blocks they share. If they show the same number of runs
 * from end to end, they are taken as they are; otherwise the zone shrinks to the part where the
 * widths agree and is widened from there to both sides. The result must then pass checks on
 * length, skew, height and overlap with known zones. The steps depend on their order, as each
 * reads rows, lines or growth data that an earlier one left behind.
 */
#include "localization/locators/scans/fast_scan_zone.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>
#include <numeric>

#include "localization/locators/scans/fast_scan_widen.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

// A row needs at least one whole block, or there would be nothing to match the rows by.
constexpr int kLeastRuns = kBlockRuns;

// Cuts off the fraction: slope 0.5 is about 26.6 degrees and gives 26.
int DegreesOf(float slope) { return static_cast<int>(std::atan(slope) * 180 / std::numbers::pi); }

// Mean of the shortest ones, up to the given share.
float MeanOfShortest(const std::vector<int>& sorted, float share) {
    // Takes one more than the share, so 20 lengths at 0.3 give the mean of the 7 shortest. The
    // list must be in ascending order and not empty, and the share below 1.
    const size_t last = static_cast<size_t>(share * sorted.size());
    return std::accumulate(sorted.begin(), sorted.begin() + last + 1, 0.0f) / (last + 1);
}

std::vector<int> SortedLengths(std::initializer_list<const RunList*> lists) {
    std::vector<int> lengths;
    for (const RunList* runs : lists) {
        for (const SegmentInfo& run : *runs) lengths.push_back(run.length);
    }
    std::sort(lengths.begin(), lengths.end());
    return lengths;
}

// Of the narrow elements, bars and spaces apart.
float EstimateModuleSize(const RunList& runs) {
    constexpr float kNarrowShare = 0.3f;
    float narrow[2];
    for (size_t colour : {0, 1}) {
        std::vector<int> lengths;
        for (size_t i = colour; i < runs.size(); i += 2) lengths.push_back(runs[i].length);
        std::sort(lengths.begin(), lengths.end());
        const size_t last = static_cast<size_t>(kNarrowShare * lengths.size());
        // Averages the mean of the shortest lengths with the longest of them, which softens the
        // pull of a few tiny runs.
        narrow[colour] = (MeanOfShortest(lengths, kNarrowShare) + lengths[last]) / 2;
    }
    // Bars and spaces may differ, as ink spread widens one and narrows the other, so their mean
    // counts. At 2 and 3 that is 2.5. Once spaces are three times as wide as bars, the larger
    // value is used: 1 and 4 give 4.
    const float size = 3 * narrow[0] > narrow[1] ? (narrow[0] + narrow[1]) / 2 : std::max(narrow[0], narrow[1]);
    // The floor of 1 keeps later divisions and pixel distances from meeting a zero.
    return std::max(size, 1.0f);
}

// Serves a single Build call, since rows, lines and growth are kept in members and never reset.
class ZoneBuilder {
public:
    ZoneBuilder(const FastScanImage& image, const FastScanLabels& labels,
                const std::vector<FastScanZoneRecord>& records, FastScanZoneRecord& record)
        : mImage(image), mLabels(labels), mRecords(records), mRecord(record) {}

    bool Build(const OVQuadPoints& quad) {
        if (!FindRows(quad) || !AlignRows()) return false;
        // A zone that isn't clean leaves lines and record untouched, so the widening can start
        // from the same aligned rows.
        if (!TakeCleanZone() && !WidenRows()) return false;
        return IsPlausible() && Finish();
    }

private:
    // The values double as keys of the line map, which therefore runs centre, above, below. Lines
    // added during widening get higher keys.
    enum Row { kCentre = 0, kAbove = 1, kBelow = 2 };
    static int CountRuns(const RunList& runs) { return static_cast<int>(runs.size()); }

    // The code on three rows of about the middle of the quad.
    bool FindRows(const OVQuadPoints& q) {
        const int centreRow = mImage.AlignDown((q[0].y + q[2].y) / 2),
                  centreX = (q[0].x + q[1].x + q[2].x + q[3].x) / 4;
        // The slope is divided by this height.
        if (q[2].y == q[0].y) return false;
        // Mean x of the upper corners minus that of the lower ones, over the height. Upper corners
        // at 110 and 210, lower ones at 100 and 200 and a height of 20 give 10 / 20 = 0.5.
        mGrowth.slope = mRecord.slope =
            static_cast<float>(q[1].x - q[2].x - q[3].x + q[0].x) / (2.0f * (q[2].y - q[0].y));
        // This first reading serves to estimate the module size, which the proper reading of the
        // row needs.
        const RunList span = FindBarcodeSpan(mImage.GetRuns(ScanLine(centreRow, 0, mImage.GetWidth())), centreX);
        if (CountRuns(span) < kLeastRuns) return false;
        mGrowth.moduleSize = mRecord.moduleSize = EstimateModuleSize(span);
        mRecord.score = -1;

        RunList& centre = mRows[kCentre] = FindZoneRuns(centreRow, centreX);
        const int count = CountRuns(centre);
        // Tests a block from the middle of the row, moved back if it would run past the end.
        // Dropping known codes here saves the work on the other rows.
        if (count < kLeastRuns ||
            mLabels.IsRunBlockInKnownZone(mRecords, centre, std::min(count / 2, count - kBlockRuns))) {
            return false;
        }
        const double length = centre.back().endX - centre.front().startX + 1, slope = mGrowth.slope;
        // Length by count is the mean run width, and leaning codes get larger steps. For 300
        // pixels and 60 runs that is 2 rows when upright and 7 at slope 1. At least 1, or the rows
        // would coincide.
        mGrowth.rowOffset = std::max(1, static_cast<int>((slope * slope + 0.5) * length / count));
        return FindRowBeside(kAbove, centreRow, centreX) && FindRowBeside(kBelow, centreRow, centreX);
    }

    RunList FindZoneRuns(int row, int x) const {
        return mImage.GetZoneRunsOnLine(row, 0, mImage.GetWidth(), x, mGrowth.moduleSize);
    }

    bool FindRowBeside(Row row, int centreRow, int centreX) {
        constexpr int kMostSteps = 4;
        for (int step = 1; step <= kMostSteps; ++step) {
            const int offset = step * mGrowth.rowOffset;
            int y = row == kAbove ? centreRow - offset : centreRow + offset;
            // The first step may be pulled back to the image border, while later ones give up
            // there.
            if (step > 1 && (y < 0 || y >= mImage.GetHeight())) return false;
            y = row == kAbove ? mImage.AlignDown(std::max(y, 0)) : std::min(mImage.AlignUp(y), mImage.GetLastRow());
            // The x moves along the lean, so the reading starts at about the same bar as in the
            // centre row.
            mRows[row] = FindZoneRuns(y, static_cast<int>(centreX + (centreRow - y) * mGrowth.slope));
            (row == kAbove ? mGrowth.topRow : mGrowth.bottomRow) = y;
            if (CountRuns(mRows[row]) >= kLeastRuns) return true;
        }
        return false;
    }

    // Finds the outermost runs that all three rows show.
    bool AlignRows() {
        const RunList& centre = mRows[kCentre];
        const int count = CountRuns(centre), sixteenth = count / 16;
        // Long codes move in larger steps: 40 runs give 2, 80 runs give 6. The step is even, so a
        // block keeps starting on the same colour.
        const int step = sixteenth < 3 ? 2 : (sixteenth + 1) / 2 * 2;
        int first = 0, lastBlock = count - kBlockRuns;
        int starts[3] = {}, ends[3] = {};
        while (true) {
            bool hasStart = true, hasEnd = true;
            for (Row row : {kAbove, kBelow}) {
                starts[row] = MatchRunBlock(mRows[row], centre, first, mGrowth.slope);
                // A failed match is negative and stays below kBlockRuns - 1 after the addition,
                // which is what the check on the end relies on.
                ends[row] = MatchRunBlock(mRows[row], centre, lastBlock, mGrowth.slope) + kBlockRuns - 1;
                hasStart = hasStart && starts[row] >= 0;
                hasEnd = hasEnd && ends[row] >= kBlockRuns - 1;
            }
            if (hasStart && hasEnd) break;
            // Both ends move inwards independently, but a block counts only when the rows above
            // and below both show it.
            if (!hasStart) first += step;
            if (!hasEnd) lastBlock -= step;
            if (lastBlock <= first) return false;
        }
        starts[kCentre] = first;
        ends[kCentre] = lastBlock + kBlockRuns - 1;
        for (Row row : {kCentre, kAbove, kBelow}) {
            // The shared first run is the origin for all three lines, hence the value 0.
            mLines[row] = FastScanSegmentGroup(mRows[row], starts[row], ends[row], 0);
        }
        return true;
    }

    RunList RunsOf(Row row) const {
        const FastScanSegmentGroup& line = mLines.at(row);
        // The last run belongs to the line, so the range ends one behind it.
        return {line.segments.begin() + line.first, line.segments.begin() + line.last + 1};
    }

    void TakeRowsOfLines() {
        mRecord.centreLineRuns = mGrowth.zoneRuns = RunsOf(kCentre);
        mRecord.upperLineRuns = RunsOf(kAbove);
        mRecord.lowerLineRuns = RunsOf(kBelow);
        const auto startOf = [](const RunList& runs) {
            return OVPoint_<int>(runs.front().startX, runs.front().startY);
        };
        const auto endOf = [](const RunList& runs) { return OVPoint_<int>(runs.back().endX, runs.back().endY); };
        // Corners run clockwise from the upper left, the order in which the widening replaces
        // them.
        mGrowth.corners = {startOf(mRecord.upperLineRuns), endOf(mRecord.upperLineRuns), endOf(mRecord.lowerLineRuns),
                           startOf(mRecord.lowerLineRuns)};
    }

    // All three rows show the same from one end to the other.
    bool TakeCleanZone() {
        const size_t count = mRows[kCentre].size();
        for (Row row : {kCentre, kAbove, kBelow}) {
            const FastScanSegmentGroup& line = mLines[row];
            // Compares ends and counts, not the widths in between. The aligned blocks already
            // matched at both ends.
            if (line.first != 0 || line.last + 1 != CountRuns(line.segments) || line.segments.size() != count)
                return false;
        }
        TakeRowsOfLines();
        for (const auto& [key, line] : mLines) {
            mRecord.startSideLines.push_back(line);
            mRecord.endSideLines.push_back(line);
        }
        mRecord.score = 100;
        return true;
    }

    // Keeps the middle, where the rows agree, and follows the bars from there.
    bool WidenRows() {
        constexpr float kLeastAgreement = 80.0f;
        const auto lengthOf = [&](Row row) { return mLines[row].last - mLines[row].first; };
        // Widths are compared run by run, which makes sense only if the rows have equally many
        // runs between their ends.
        if (lengthOf(kAbove) != lengthOf(kCentre) || lengthOf(kBelow) != lengthOf(kCentre)) return false;
        std::vector<float> scores;
        for (int i = 0; i <= lengthOf(kCentre); ++i) {
            std::vector<int> widths;
            for (const auto& [key, line] : mLines) widths.push_back(line.segments[line.first + i].length);
            scores.push_back(CalcWidthAgreement(widths));
        }
        // Trims in pairs, so the zone still ends on the colour it began with. Scores of 60, 90 and
        // 85 at the front move first from 0 to 2.
        int first = 0, last = static_cast<int>(scores.size()) - 1;
        while (first < static_cast<int>(scores.size()) && scores[first] < kLeastAgreement) first += 2;
        while (last >= 0 && scores[last] < kLeastAgreement) last -= 2;
        if (first > last) return false;
        for (auto& [key, line] : mLines) {
            // The last run has to be set before first moves, as both offsets count from the old
            // first. With first 4 and offsets 2 and 20, the line becomes 6 to 24.
            line.last = line.first + last;
            line.first += first;
        }
        TakeRowsOfLines();
        mGrowth.scores.assign(scores.begin() + first, scores.begin() + last + 1);
        // Both calls get the same trimmed lines, and the second adds to the runs and scores of the
        // first.
        for (bool atStart : {true, false}) WidenZone(mImage, atStart, mLines, mGrowth, mRecord);

        const std::vector<float>& all = mGrowth.scores;
        const float mean = std::accumulate(all.begin(), all.end(), 0.0f) / all.size();
        // One poor run lowers the score without ruining it: a mean of 90 and a minimum of 50 give
        // 82. The list holds at least the trimmed middle's scores, so it isn't empty.
        mRecord.score = 0.8f * mean + 0.2f * std::min(100.0f, *std::min_element(all.begin(), all.end()));
        return true;
    }

    bool IsPlausible() {
        constexpr size_t kLeastZoneRuns = 19;
        constexpr int kMostSkewed = 30;
        // Set before the checks, since the comparison with known zones receives the record, and
        // finishing needs the runs too.
        mRecord.zoneRuns = mGrowth.zoneRuns;
        if (mRecord.startSideLines.empty() || mRecord.endSideLines.empty() ||
            mRecord.zoneRuns.size() < kLeastZoneRuns ||
            mLabels.IsCoveredByKnownZone(mRecords, mRecord, mGrowth.moduleSize)) {
            return false;
        }
        const OVQuadPoints& c = mGrowth.corners;
        // Both end edges need some height, or their lean would be a division by zero.
        if (c[0].y == c[3].y || c[1].y == c[2].y) return false;
        const auto leaning = [](const OVPoint_<int>& top, const OVPoint_<int>& bottom) {
            return DegreesOf(static_cast<float>(top.x - bottom.x) / (bottom.y - top.y));
        };
        const auto [least, most] = std::minmax({DegreesOf(mGrowth.slope), leaning(c[0], c[3]), leaning(c[1], c[2])});
        // The general lean and both end edges must lie within 30 degrees: 2, 5 and -20 pass with
        // 25, while -30 instead of -20 fails with 35.
        return most - least <= kMostSkewed;
    }

    // Rows of one code have narrow elements of one width.
    float CalcWidthConsistency() const {
        const auto narrowOf = [](const std::vector<int>& lengths) {
            return (lengths[static_cast<size_t>(0.2f * lengths.size())] + MeanOfShortest(lengths, 0.3f)) / 2;
        };
        const float difference = narrowOf(SortedLengths({&mRecord.centreLineRuns, &mRecord.lowerLineRuns})) -
                                 narrowOf(SortedLengths({&mRecord.upperLineRuns}));
        // A factor between 0.5 and 1 for the score. With modules of 3 pixels, narrow widths 1.5
        // pixels apart give 0.75.
        return std::max(0.5f, 1 - std::abs(difference) / (2 * mGrowth.moduleSize));
    }

    bool Finish() {
        constexpr float kLeastHeight = 4.0f, kUpright = 0.13f, kSmallModule = 4.0f;  // height in modules
        constexpr int kFarStep = 8;
        const OVQuadPoints& c = mGrowth.corners;
        mRecord.score *= CalcWidthConsistency();
        // Has to come before any extension, which compares its rows with this number of runs.
        mRecord.runLengths = LengthsOf(mRecord.zoneRuns);
        mRecord.centreRow = (std::min(c[0].y, c[1].y) + std::max(c[2].y, c[3].y)) / 2;
        mRecord.codeArea = MakeOVRefOfObject<LVX_CodeArea>(mImage.GetWidth(), mImage.GetHeight());
        LVX_CodeArea& zone = *mRecord.codeArea;
        zone.formats = BarcodeFormatContainer(BFG_LINEAR | BFG_DATABAR);
        zone.localizationMode = LM_ONED_FAST_SCAN;
        zone.linearClassificationState = LCS_EXCLUDES_MATRIX_CODES;
        zone.moduleSize = mGrowth.moduleSize;

        const auto isLow = [&] {
            return kLeastHeight * mGrowth.moduleSize >= std::max(c[3].y - c[0].y, c[2].y - c[1].y);
        };
        // A low zone first grows in steps of one module. With modules of 3 pixels, 12 rows or
        // fewer count as low.
        if (isLow()) ExtendZoneVertically(1);
        // Decided before the far extension, so that one can't rescue a zone that is still too low.
        const bool isHighEnough = !isLow();
        // Steps of eight modules are tried only on nearly upright codes with small modules. They
        // add to the area and don't affect the result.
        if (std::abs(mGrowth.slope) < kUpright && mGrowth.moduleSize <= kSmallModule) ExtendZoneVertically(kFarStep);
        zone.SetVertices(c);
        return isHighEnough;
    }

    // As far as rows have about as many runs as the zone.
    void ExtendZoneVertically(int stepModules) {
        constexpr int kMostSteps = 4, kMostDifference = 10;  // a tenth
        const int distance = std::max(1, static_cast<int>(stepModules * mGrowth.moduleSize));
        const int expected = static_cast<int>(mRecord.runLengths.size());
        for (bool isTop : {true, false}) {
            OVPoint_<int>&left = mGrowth.corners[isTop ? 0 : 3], &right = mGrowth.corners[isTop ? 1 : 2];
            for (int step = 0; step < kMostSteps; ++step) {
                // Starts from the outer corner. Both corners then move to one row, so an extended
                // edge is level.
                const int from = isTop ? std::min(left.y, right.y) : std::max(left.y, right.y);
                const int wanted = isTop ? from - distance : from + distance;
                if (wanted < 0 || wanted >= mImage.GetHeight()) break;
                const int y = isTop ? mImage.AlignDown(wanted) : std::min(mImage.AlignUp(wanted), mImage.GetLastRow());
                const auto follow = [&](const OVPoint_<int>& corner) {
                    const int x = static_cast<int>(corner.x + (corner.y - y) * mGrowth.slope);
                    return OVPoint_<int>(std::clamp(x, 0, mImage.GetWidth() - 1), y);
                };
                const OVPoint_<int> newLeft = follow(left), newRight = follow(right);
                const int count =
                    CountRuns(mImage.GetMergedRuns(ScanLine(y, newLeft.x, newRight.x + 1), mGrowth.moduleSize));
                // Tolerates a tenth: with 60 runs expected, 66 pass and 67 end the extension. The
                // corners keep their last accepted place.
                if (kMostDifference * std::abs(count - expected) > expected) break;
                left = newLeft;
                right = newRight;
            }
        }
    }

    const FastScanImage& mImage;
    const FastScanLabels& mLabels;
    const std::vector<FastScanZoneRecord>& mRecords;
    FastScanZoneRecord& mRecord;
    RunList mRows[3];
    FastScanLineMap mLines;
    FastScanGrowth mGrowth;
};

}  // namespace

// The record is filled as the work goes on, so it may hold partial data after false.
bool BuildFastScanZone(const FastScanImage& image, const FastScanLabels& labels,
                       const std::vector<FastScanZoneRecord>& records, const OVQuadPoints& quad,
                       FastScanZoneRecord& record) {
    return ZoneBuilder(image, labels, records, record).Build(quad);
}

}  // namespace orvane::lvx
