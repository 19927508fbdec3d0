/*
 * Grows a barcode zone towards one of its ends, a bar and a space at a time, by letting several
 * scan lines vote on the next bar. The line whose next bar is closest leads, the others are
 * matched against it, and the step counts when enough of them agree in width. Lines that fall
 * behind or run out of runs leave the working set, and new ones are probed above and below. Runs,
 * scores and corners build up in the shared growth state, while finished lines go to the record.
 */
#include "localization/locators/scans/fast_scan_widen.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <utility>

namespace orvane::lvx {
namespace {

using Line = FastScanSegmentGroup;
// With fewer than six lines, new ones are sought before the next step. When no line can lead,
// growth goes on only with at most seven lines in hand and a successful probe.
constexpr size_t kEnoughLines = 6, kManyLines = 7;
constexpr int kLeastStoredRuns = 8;

// One object handles one side and borrows the image, lines, growth and record, which must outlive
// it. A line's first and last are its outermost runs known to belong to the zone, count is the
// number of steps missed in a row, and flag bars it from leading.
class ZoneWidening {
public:
    // New lines get keys above those in use, so a map with keys 0 to 2 goes on at 3. The probe
    // rows are copies, so probing for one side doesn't move the starting rows of the other.
    ZoneWidening(const FastScanImage& image, bool atStart, FastScanLineMap& lines, FastScanGrowth& growth,
                 FastScanZoneRecord& record)
        : mImage(image),
          mAtStart(atStart),
          mLines(lines),
          mGrowth(growth),
          mRecord(record),
          mTopRow(growth.topRow),
          mBottomRow(growth.bottomRow),
          mNextKey(lines.empty() ? 0 : lines.rbegin()->first + 1) {}

    void Run() {
        while (CompleteLines()) {
            const int key = ChooseReferenceLine();
            if (key >= 0) {
                // The line is still in the map here, since lines are retired only after a
                // successful step. The flag lets another line lead and keeps the loop from
                // choosing this one again.
                if (!FollowReference(key)) mLines[key].flag = true;
                continue;
            }
            if (mLines.size() > kManyLines || !AddProbeLines()) break;
            AddProbeLines();
            // Fresh lines can change the vote, so lines that failed as reference may try again.
            for (auto& [otherKey, line] : mLines) line.flag = false;
        }
        StoreRemainingLines();
    }

private:
    using Selection = std::vector<std::pair<int, int>>;  // line and run

    static int CountRuns(const Line& line) { return static_cast<int>(line.segments.size()); }
    static int RowOf(const Line& line) { return line.segments.front().startY; }
    int EdgeOf(const Line& line) const { return mAtStart ? line.first : line.last; }
    // Bars and spaces alternate, so the next bar is two runs away: from first 6 it is run 4, from
    // last 30 it is run 32. The result may lie outside the line.
    int TargetOf(const Line& line) const { return mAtStart ? line.first - 2 : line.last + 2; }
    bool IsBeyondEdge(const Line& line, int run) const {
        return run >= 0 && (mAtStart ? run < line.first : run > line.last);
    }

    bool CompleteLines() {
        while (mLines.size() < kEnoughLines) {
            if (!AddProbeLines()) return false;
        }
        return true;
    }

    // The line whose next bar lies nearest to the zone.
    int ChooseReferenceLine() const {
        int best = -1;
        int64_t bestPlace = 0;
        for (const auto& [key, line] : mLines) {
            const int target = TargetOf(line);
            if (line.flag || line.count != 0 || target < 0 || target >= CountRuns(line)) continue;
            const SegmentInfo& run = line.segments[target];
            // Adding y times slope takes the lean out, so one bar gets the same place on different
            // rows. With slope 0.5, x 100 in row 40 and x 110 in row 20 both give 120.
            const int64_t place = static_cast<int64_t>(mAtStart ? run.startY * mGrowth.slope + run.startX
                                                                : run.endY * mGrowth.slope + run.endX);
            // At the start the rightmost bar is nearest to the zone, at the end the leftmost.
            // Equal places keep the line with the lower key.
            if (best >= 0 && (mAtStart ? place <= bestPlace : place >= bestPlace)) continue;
            best = key;
            bestPlace = place;
        }
        return best;
    }

    float CalcRunWidthAgreement(const Selection& selection) const {
        std::vector<int> widths;
        for (const auto& [key, run] : selection) widths.push_back(mLines.at(key).segments[run].length);
        // Scaled by the share of lines that take part: widths agreeing by 90 on 4 of 6 lines give
        // 60.
        return CalcWidthAgreement(widths) * selection.size() / mLines.size();
    }

    // Of the run between the zone and its next bar.
    float CalcGapAgreement(int key) const {
        const Line& reference = mLines.at(key);
        // Needs the edges from before the step, as both the gap's index and the test for partners
        // depend on them.
        const int gap = mAtStart ? reference.first - 1 : reference.last + 1;
        Selection selection = FindPartners(key, gap, nullptr);
        selection.emplace_back(key, gap);
        return CalcRunWidthAgreement(selection);
    }

    Selection FindPartners(int key, int run, std::vector<int>* laggards) const {
        const Line& reference = mLines.at(key);
        Selection partners;
        for (const auto& [otherKey, line] : mLines) {
            if (otherKey == key) continue;
            const int match =
                MatchRunOnLine(line.segments, reference.segments, run, mGrowth.slope, mGrowth.moduleSize, false);
            // A match at or inside the line's own edge would pull the zone back, so it counts as a
            // miss, just like no match.
            if (IsBeyondEdge(line, match)) {
                partners.emplace_back(otherKey, match);
            } else if (laggards) {
                laggards->push_back(otherKey);
            }
        }
        return partners;
    }

    // Grows the zone by a bar and a space. False when too few lines agree.
    bool FollowReference(int key) {
        constexpr size_t kLeastPartners = 3;
        constexpr float kLeastAgreement = 50.0f;
        Line& reference = mLines[key];
        const int target = TargetOf(reference);
        std::vector<int> laggards;
        Selection selection = FindPartners(key, target, &laggards);
        if (selection.size() < kLeastPartners) return false;
        // The reference goes last, because the loop over the partners stops one short of the end.
        selection.emplace_back(key, target);
        const float agreement = CalcRunWidthAgreement(selection);
        // Nothing has been changed so far, so a refusal leaves lines, runs and scores as they
        // were.
        if (agreement < kLeastAgreement) return false;

        mGrowth.scores.push_back(CalcGapAgreement(key));
        mGrowth.scores.push_back(agreement);
        // The pair is bar and space at the start, space and bar at the end. Target 4 puts runs 4
        // and 5 in front, target 32 puts runs 31 and 32 at the back.
        AddRuns(mGrowth.zoneRuns, reference.segments, mAtStart ? target : target - 1);
        mRecord.centreLineRuns = mGrowth.zoneRuns;
        // The value places the line's first run relative to where the zone began, so steps to the
        // start give 0, -2, -4. Towards the end, first stays put and the value with it.
        if (mAtStart) reference.value -= 2;
        MoveEdge(reference, target);
        for (size_t i = 0; i + 1 < selection.size(); ++i) {
            const auto& [partnerKey, run] = selection[i];
            Line& partner = mLines[partnerKey];
            if (mAtStart) partner.value = reference.value;
            MoveEdge(partner, run);
            // The first two partners in key order feed the upper and lower runs, whichever rows
            // they lie on.
            if (i < 2) {
                AddRuns(i == 0 ? mRecord.upperLineRuns : mRecord.lowerLineRuns, partner.segments,
                        mAtStart ? run : run - 1);
            }
        }
        // Has to follow the edge moves and precede the retiring, as it reads the new edges of
        // lines that must still be in the map.
        MoveCorners(selection);
        for (int laggard : laggards) RetireIfLost(laggard);
        for (const auto& [selectedKey, run] : selection) {
            const Line& line = mLines[selectedKey];
            if (mAtStart ? line.first == 0 : line.last == CountRuns(line) - 1) Retire(selectedKey);
        }
        return true;
    }

    void MoveEdge(Line& line, int run) {
        (mAtStart ? line.first : line.last) = run;
        // Catching up wipes out an earlier miss, and the line may lead again.
        line.count = 0;
        line.flag = false;
    }

    void AddRuns(RunList& runs, const RunList& source, int first) const {
        if (first < 0 || first + 2 > static_cast<int>(source.size())) return;
        runs.insert(mAtStart ? runs.begin() : runs.end(), source.begin() + first, source.begin() + first + 2);
    }

    // The zone ends at the outermost lines.
    void MoveCorners(const Selection& selection) {
        const Line *lowest = nullptr, *highest = nullptr;
        for (const auto& [key, run] : selection) {
            const Line& line = mLines[key];
            // Rows are numbered downwards, so the lowest line has the largest row.
            if (!lowest || RowOf(line) > RowOf(*lowest)) lowest = &line;
            if (!highest || RowOf(line) < RowOf(*highest)) highest = &line;
        }
        const auto cornerOf = [this](const Line& line) {
            const SegmentInfo& run = line.segments[EdgeOf(line)];
            return mAtStart ? OVPoint_<int>(run.startX, run.startY) : OVPoint_<int>(run.endX, run.endY);
        };
        mGrowth.corners[mAtStart ? 3 : 2] = cornerOf(*lowest);
        mGrowth.corners[mAtStart ? 0 : 1] = cornerOf(*highest);
    }

    void RetireIfLost(int key) {
        constexpr int kMostMisses = 2, kLeastRunsLeft = 3;
        Line& line = mLines[key];
        line.flag = false;
        const int runsLeft = mAtStart ? line.first : CountRuns(line) - 1 - line.last;
        // A second miss in a row ends the line, and so does the first one when fewer than three
        // runs are left to catch up with. Until it matches again, its count keeps it from leading.
        if (++line.count >= kMostMisses || runsLeft < kLeastRunsLeft) Retire(key);
    }

    void Retire(int key) {
        const Line& line = mLines[key];
        const int runs = mAtStart ? CountRuns(line) - line.first + 1 : line.last + 1;
        // Storing comes first, since the line is a reference into the map entry erased next.
        if (runs >= kLeastStoredRuns) Store(line);
        mLines.erase(key);
    }
    void Store(const Line& line) { (mAtStart ? mRecord.startSideLines : mRecord.endSideLines).push_back(line); }

    // Lines that followed to the end come last.
    void StoreRemainingLines() {
        const auto hasFollowed = [](const auto& entry) { return entry.second.count == 0; };
        // If all remaining lines missed the last step, none of them is stored.
        if (std::none_of(mLines.begin(), mLines.end(), hasFollowed)) return;
        for (bool wanted : {false, true}) {
            for (const auto& entry : mLines) {
                const Line& line = entry.second;
                const int runs = mAtStart ? CountRuns(line) - line.first : line.last + 1;
                if (hasFollowed(entry) == wanted && runs >= kLeastStoredRuns) Store(line);
            }
        }
    }

    // Looks for a line further up and one further down. Where the bars lean, only the side counts to which the zone's
    // end reaches furthest.
    bool AddProbeLines() {
        constexpr float kUpright = 0.1f;
        const Line* seed = FindSeed();
        if (!seed) return false;
        const Line copy = *seed;  // new lines move nothing, but the map may
        const bool isUpright = std::abs(mGrowth.slope) <= kUpright;
        const bool goesUp = mAtStart ? mGrowth.slope >= 0 : mGrowth.slope <= 0;
        // With slope 0.05 both sides are probed. With slope 0.3 it is only above for the zone's
        // start and only below for its end.
        const bool isAddedAbove = (goesUp || isUpright) && AddLineBeyond(copy, mTopRow, -1);
        const bool isAddedBelow = (!goesUp || isUpright) && AddLineBeyond(copy, mBottomRow, 1);
        return isAddedAbove || isAddedBelow;
    }

    const Line* FindSeed() const {
        const Line* seed = nullptr;
        int found = 0;
        for (const auto& [key, line] : mLines) {
            if (line.count != 0) continue;
            // Ends up with the second line in key order that missed nothing, or with the only one.
            seed = &line;
            if (++found == 2) break;
        }
        return seed;
    }

    bool AddLineBeyond(const Line& seed, int& row, int direction) {
        constexpr int kMostAttempts = 3;
        const int border = direction < 0 ? 0 : mImage.GetLastRow();
        for (int attempt = 0; attempt < kMostAttempts && row != border; ++attempt) {
            // The row is the member itself, so the next probe goes on from here, even after a
            // failure. Reaching the border ends the search in this direction for good.
            row += direction * mGrowth.rowOffset;
            row = direction < 0 ? mImage.AlignDown(std::max(row, border)) : std::min(mImage.AlignUp(row), border);
            bool isOutside = false;
            if (AddLine(seed, row, isOutside)) return true;
            if (isOutside) break;
        }
        return false;
    }

    bool AddLine(const Line& seed, int row, bool& isOutside) {
        constexpr float kMargin = 4.0f;  // modules
        const int edge = EdgeOf(seed);
        // Steps one block back into the known part, so the runs read for the new line overlap it.
        // A seed too short for that uses its edge.
        int inner = mAtStart ? edge + kBlockRuns : edge - kBlockRuns;
        if (inner < 0 || inner >= CountRuns(seed)) inner = edge;
        // Follows the lean: with slope 0.5, going from row 100 to row 80 gives a shift of -10, so
        // x 200 is expected at 210.
        const float shift = static_cast<float>(row - RowOf(seed)) * mGrowth.slope;
        const auto expectedX = [&](int run) {
            return static_cast<int>((mAtStart ? seed.segments[run].startX : seed.segments[run].endX) - shift);
        };
        const int innerX = expectedX(inner), width = mImage.GetWidth();
        isOutside = innerX < 0 || innerX >= width;
        if (isOutside) return false;
        const int margin = static_cast<int>(kMargin * mGrowth.moduleSize);
        RunList runs =
            mImage.GetZoneRunsOnLine(row, mAtStart ? 0 : innerX - margin, mAtStart ? innerX + margin : width - 1,
                                     expectedX(edge), mGrowth.moduleSize);
        const int match = MatchRunOnLine(runs, seed.segments, edge, mGrowth.slope, mGrowth.moduleSize, true);
        if (match < 0) return false;
        // The new line knows just the one matched run. At the end its value is that of the seed's
        // last run: a seed with value 0, first 4 and last 30 gives 26.
        mLines[mNextKey++] = Line(runs, match, match, mAtStart ? seed.value : seed.value - seed.first + seed.last);
        return true;
    }

    const FastScanImage& mImage;
    const bool mAtStart;
    FastScanLineMap& mLines;
    FastScanGrowth& mGrowth;
    FastScanZoneRecord& mRecord;
    int mTopRow, mBottomRow;  // where further lines were looked for last
    int mNextKey;
};

}  // namespace

// The lines come by value, so each side starts from the same ones, while growth and record collect
// the results of both calls.
void WidenZone(const FastScanImage& image, bool atStart, FastScanLineMap lines, FastScanGrowth& growth,
               FastScanZoneRecord& record) {
    ZoneWidening(image, atStart, lines, growth, record).Run();
}

}  // namespace orvane::lvx
