/*
 * Searches an image for bar codes and yields at most one zone per call. Rows are visited from
 * coarse to fine; a band of up to three lines around each is cut into runs, and stretches of
 * blocks that look like bars become candidates, longest first. CreateCodeAreas tries one candidate
 * at a time: its runs must show up again on nearby rows before a zone is built from them.
 * ScanLines marks a zone in the labels that later candidates are checked against, so it has to be
 * called before the next search to keep the zone from being tried again.
 */
#include "localization/locators/scans/fast_scan_locator.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdlib>
#include <numbers>
#include <utility>

#include "localization/locators/scans/fast_scan_zone.h"
#include "pipeline/geometry_helpers.h"

namespace orvane::lvx {
namespace {

constexpr float kLeastSimilarity = 0.64f;

// Rows above and below a candidate that show the same sixteen runs: a piece of the code, as a quad.
class QuadSearch {
public:
    // The profile reaches half its runs to each side of `start`. If it doesn't fit into the line,
    // mReference stays empty, which makes Find fail.
    QuadSearch(const FastScanImage& image, const RunList& runs, int start) : mImage(image) {
        const int first = start - kProfileRuns / 2;
        if (first < 0 || first + kProfileRuns > static_cast<int>(runs.size())) return;
        mReference = LengthsOf(std::span(runs).subspan(first, kProfileRuns));
        mWidest = std::max_element(mReference.begin(), mReference.end()) - mReference.begin();
        mFirst = runs[first];
        mLast = runs[first + kProfileRuns - 1];
    }

    bool Find(OVQuadPoints& quad) {
        constexpr int kLeastRows = 3;
        if (mReference.empty()) return false;
        // The quad begins flat, on the candidate's own row and between the inner edges of the
        // outermost runs. Searching down moves the lower corners, searching up the upper ones.
        quad[0] = quad[3] = {mFirst.endX, mFirst.startY};
        quad[1] = quad[2] = {mLast.startX, mLast.startY};
        const int rows = Search(1, quad[3], quad[2]) + Search(-1, quad[0], quad[1]);
        // Rows that match only with specks joined count but don't move a corner, so enough rows
        // can still leave a flat quad; the second test turns that down.
        return rows >= kLeastRows && quad[0].y != quad[3].y;
    }

private:
    struct Match {
        float score = 0;
        int first = -1, last = -1;  // runs; -1 when the row has fewer than sixteen
        bool isPlain = false;       // no specks had to be joined
    };

    int Search(int direction, OVPoint_<int>& left, OVPoint_<int>& right) {
        constexpr int kMostRows = 3;
        // A 16th of the candidate's width: 320 pixels give steps of 20 rows.
        const int step = std::max((mLast.endX - mFirst.startX + 1) >> 4, 1);
        int from = std::max(mFirst.startX - step, 0), to = std::min(mLast.endX + step, mImage.GetWidth());
        int y = mFirst.startY;
        for (int found = 0; found < kMostRows; ++found) {
            y = direction > 0 ? mImage.AlignUp(y + step) : y - step;
            // Has to come before AlignDown, whose division rounds towards zero: with a row step of
            // 2, row -1 would become row 0.
            if (y < 0 || y >= mImage.GetHeight()) return found;
            if (direction < 0) y = mImage.AlignDown(y);
            const RunList runs = mImage.GetRuns(ScanLine(y, from, to));
            const Match match = FindProfile(runs);
            if (!(match.score > kLeastSimilarity)) return found;
            // A row with fewer than sixteen runs was compared as a whole. It counts as found but
            // gives no position for the corners.
            if (match.first < 0) {
                from = std::max(runs.front().startX, 0);
                to = std::min(runs.back().endX, mImage.GetWidth());
                continue;
            }
            // The next row is read only around this match, one step wider on each side, so the
            // search can follow bars that lean.
            from = std::max(runs[match.first].startX - step, 0);
            to = std::min(runs[match.last].endX + step, mImage.GetWidth());
            if (!match.isPlain) continue;
            left = {runs[match.first].endX, y};
            right = {runs[match.last].startX, y};
        }
        return kMostRows;
    }

    Match FindProfile(const RunList& runs) const {
        constexpr float kMostWidestDeviation = 0.4f;
        Match best;
        if (runs.empty()) return best;
        const std::vector<int> lengths = LengthsOf(runs);
        const int count = static_cast<int>(runs.size());
        const auto isFirstColour = [&](int run) { return runs[run].colour == mFirst.colour; };
        if (count < kProfileRuns) {
            const std::span<const int> all(lengths);
            best.score = CalcMergedProfileSimilarity(mReference, isFirstColour(0) ? all : all.subspan(1), true);
            return best;
        }
        // Joining specks is tried only when no plain window is similar enough.
        for (bool isPlain : {true, false}) {
            for (int first = isFirstColour(0) ? 0 : 1; first + kProfileRuns <= count; first += 2) {
                const std::span<const int> window = std::span(lengths).subspan(first, kProfileRuns);
                const float ratio = static_cast<float>(window[mWidest]) / mReference[mWidest];
                // A cheap test before the full comparison: a widest run of 10 pixels lets 7 to 13
                // through and turns 5 or 15 away.
                if (isPlain && !(std::abs(ratio - 1) < kMostWidestDeviation)) continue;
                const float score = isPlain ? CalcRunProfileSimilarity(mReference, window, false)
                                            : CalcMergedProfileSimilarity(mReference, window, true);
                if (score > best.score) best = {score, first, first + kProfileRuns - 1, isPlain};
            }
            if (best.score > kLeastSimilarity) break;
        }
        return best;
    }

    const FastScanImage& mImage;
    std::vector<int> mReference;
    std::ptrdiff_t mWidest = 0;
    SegmentInfo mFirst, mLast;
};

// How far a zone's bars go on above and below it.
class BarFollower {
public:
    BarFollower(const FastScanImage& image, const FastScanZoneRecord& zone)
        : mImage(image),
          mModuleSize(zone.moduleSize),
          mSlope(zone.slope),
          mRunCount(static_cast<int>(zone.runLengths.size())),
          mReference(WithFinerValues(zone.zoneRuns)) {}

    // Moves the upper (direction -1) or the lower ends of the zone's sides.
    void Follow(int direction, OVPoint_<int>& left, OVPoint_<int>& right, bool isTilted) const {
        constexpr int kLargeStep = 4, kMostStepsBack = 3;
        const int step = std::max(1, static_cast<int>(kLargeStep * mModuleSize)),
                  stepBack = std::max(1, static_cast<int>(mModuleSize));
        const std::pair<OVPoint_<int>, OVPoint_<int>> start(left, right);
        bool isOnBars = true;
        // Goes out by about four modules at a time until a line no longer shows the code. If the
        // image ends first, the ends stay on the last line that did.
        while (isOnBars && Move(direction * step, left, right, isTilted))
            isOnBars = BelongsToCode(left, right, isTilted, true);
        if (isOnBars) return;
        // Comes back by about a module at a time to the first line that fits. For upright bars
        // with modules of 3 pixels, a first step of 12 rows that fails leads to rows 9, 6 and 3,
        // and then back to the start. Tilted ends get three tries and stay where the third leaves
        // them.
        for (int i = 0; isTilted ? i < kMostStepsBack : direction * (left.y - start.first.y) > stepBack; ++i) {
            if (!Move(-direction * stepBack, left, right, isTilted) || BelongsToCode(left, right, isTilted, false))
                return;
        }
        if (!isTilted) std::tie(left, right) = start;
    }

private:
    // Lengths become shares of 10000, so that lines of different widths can be compared: 10 pixels
    // of 400 make 250. Shares are rounded down, so their sum may fall a little short. Offsets
    // count from 0 again, wherever in the line the runs were.
    static RunList WithFinerValues(RunList runs) {
        constexpr int kWholeLine = 10000;
        int length = 0;
        for (const SegmentInfo& run : runs) length += run.length;
        int offset = 0, finer = 0;
        for (SegmentInfo& run : runs) {
            run.startOffset = offset;
            run.endOffset = offset + run.length - 1;
            run.finerStart = finer;
            run.finerLength = static_cast<int>(int64_t{run.length} * kWholeLine / std::max(length, 1));
            offset += run.length;
            finer += run.finerLength;
        }
        return runs;
    }

    // False, and nothing moved, when that leads out of the image. Rows of upright bars may be cut short.
    bool Move(int rows, OVPoint_<int>& left, OVPoint_<int>& right, bool isTilted) const {
        const auto moved = [&](const OVPoint_<int>& p) {
            // Going down moves x against the slope: 12 rows at slope 0.5 take 6 pixels off.
            const int x = static_cast<int>(p.x - rows * mSlope);
            return OVPoint_<int>(isTilted ? x : std::clamp(x, 0, mImage.GetWidth() - 1), p.y + rows);
        };
        const OVPoint_<int> newLeft = moved(left), newRight = moved(right);
        const auto isInside = [&](const OVPoint_<int>& p) {
            return p.x >= 0 && p.x < mImage.GetWidth() && p.y >= 0 && p.y < mImage.GetHeight();
        };
        if (!isInside(newLeft) || !isInside(newRight)) return false;
        left = newLeft;
        right = newRight;
        return true;
    }

    bool BelongsToCode(const OVPoint_<int>& left, const OVPoint_<int>& right, bool isTilted, bool checksCount) const {
        constexpr int kLeastScore = 70;
        std::vector<OVPoint_<int>> path;
        // Leaning bars are crossed along the line between both ends, upright ones along the row of
        // `left`.
        if (isTilted) OV_LineSegmentEnhanced(left, right).Pixelate(path);
        const ScanLine line = isTilted ? ScanLine(std::move(path)) : ScanLine(left.y, left.x, right.x + 1);
        const RunList runs = WithFinerValues(mImage.GetMergedRuns(line, mModuleSize));
        // The number of runs may differ by a quarter at most: for 59 runs, a difference of 14
        // passes and 15 doesn't. This is tested only on the way out.
        if (checksCount && 4 * std::abs(static_cast<int>(runs.size()) - mRunCount) > mRunCount) return false;
        return OV_BinaryImageProbeLine::GetSimilarityScoreForSegmet(mReference, runs, 1.0f, isTilted ? 0.4f : 0.2f,
                                                                    2) >= kLeastScore;
    }

    const FastScanImage& mImage;
    const float mModuleSize, mSlope;
    const int mRunCount;
    const RunList mReference;
};

// Where a row crosses a quad: from its first column to behind the last one.
std::pair<int, int> FindColumnsOfRow(const OV_Quad& quad, int row) {
    // If no edge crosses the row, these values remain and make an empty range, for which nothing
    // is marked.
    int first = INT_MAX, last = INT_MIN;
    for (const OV_LineSegmentEnhanced& edge : quad.GetEdges()) {
        const auto [top, bottom] = std::minmax(edge.GetStartPoint().y, edge.GetEndPoint().y);
        if (row < top || row > bottom || top == bottom) continue;
        const int x = static_cast<int>(edge.CalcX(row));
        first = std::min(first, x);
        last = std::max(last, x + 1);
    }
    return {first, last};
}

// About 5 degrees. Bars that lean no more than this are read along rows.
constexpr float kUprightSlope = 0.09f;

}  // namespace

FastScanRowPlan BuildScanRows(int height, int scanStride) {
    constexpr int kMostLevels = 4, kLeastSpacing = 3, kFineSpacing = 6;
    FastScanRowPlan plan;
    // Adds a row at the new spacing and one that far below each earlier row, which halves the
    // gaps. A height of 480 gives 240, then 120 and 360, then 60, 300, 180 and 420.
    const auto addLevel = [&](int spacing) {
        const size_t count = plan.rows.size();
        plan.rows.push_back(spacing);
        for (size_t i = 0; i < count; ++i) plan.rows.push_back(plan.rows[i] + spacing);
    };
    if (scanStride > 0 && scanStride <= height / 2) {
        // The step is held to about a sixth of the height. Levels go on while the spacing is at
        // least three steps, the span of a band: height 480 with stride 10 ends at spacing 30, and
        // the bands then meet every tenth row.
        plan.bandStep = std::max(1, height < 6 * scanStride - 2 ? (height + 2) / 6 : scanStride);
        for (int spacing = height / 2; spacing > 3 * plan.bandStep - 1; spacing /= 2) addLevel(spacing);
    } else {
        int spacing = height / 2;
        for (int level = 1; spacing >= kLeastSpacing; spacing /= 2, ++level) {
            addLevel(spacing);
            // The finest level sets the step: 480 rows end at spacing 30 with step 10.
            plan.bandStep = std::max(spacing / 3, 1);
            if (spacing < kFineSpacing || level == kMostLevels) break;
        }
    }
    // For heights that allow no level. A height of 3 gives row 1 and step 0, with which ScanBand
    // reads a single line.
    if (plan.rows.empty()) plan = {{height / 2}, height > 3 ? height / 4 : 0};
    return plan;
}

void FindCandidateStretches(const RunList& runs, int bandLine, std::vector<FastScanCandidate>& candidates) {
    constexpr int kLeastBlocks = 2;
    const int count = static_cast<int>(runs.size());
    int blocks = 0;
    const auto closeStretch = [&](int behind) {
        // The run stored is the start of the last good block, not of the stretch: good blocks at
        // 8, 16 and 24 before a bad one at 32 give 24 and a count of 3. Code that uses candidates
        // counts back from there.
        if (blocks >= kLeastBlocks) candidates.push_back({behind - kBlockRuns, bandLine, blocks});
        blocks = 0;
    };
    int first = 0;
    for (; first + kBlockRuns < count; first += kBlockRuns) {
        if (IsBarBlock(runs, first)) {
            ++blocks;
        } else {
            closeStretch(first);
        }
    }
    closeStretch(first);
}

OVQuadPoints BuildLeaningQuad(const OVQuadPoints& quad, float slope, int width, int height) {
    constexpr double kLineLength = 200;
    const int degrees = static_cast<int>(std::atan(std::abs(slope)) * 180 / std::numbers::pi);
    const bool leansRight = slope > 0;
    // Both directions stay at right angles. A slope of 0.2 gives 11 degrees, hence 281 along and
    // 11 across; -0.2 gives 259 and 349.
    const int along = leansRight ? 270 + degrees : 270 - degrees, across = leansRight ? degrees : 360 - degrees;
    const OV_LineSegmentEnhanced left(quad[leansRight ? 0 : 3], along, kLineLength),
        right(quad[leansRight ? 2 : 1], along, kLineLength), top(quad[leansRight ? 1 : 0], across, kLineLength),
        bottom(quad[leansRight ? 3 : 2], across, kLineLength);
    OVQuadPoints corners = quad;
    const std::pair<const OV_LineSegmentEnhanced*, const OV_LineSegmentEnhanced*> sides[] = {
        {&left, &top}, {&right, &top}, {&right, &bottom}, {&left, &bottom}};
    for (int i = 0; i < 4; ++i) {
        CalcLinesIntersection(*sides[i].first, *sides[i].second, corners[i]);
        corners[i] = {std::clamp(corners[i].x, 0, width - 1), std::clamp(corners[i].y, 0, height - 1)};
    }
    // ScanLines moves corners 0 and 1 up and corners 3 and 2 down, so the upper pair must come
    // first.
    if (corners[0].y > corners[3].y) {
        std::swap(corners[0], corners[3]);
        std::swap(corners[1], corners[2]);
    }
    return corners;
}

FastScanLocator::FastScanLocator(const OVRef<OVMatrix>& grey, const OV_BinarizationModeSetting& setting, int scanStride,
                                 bool isTurned)
    : mImage(grey, setting, isTurned), mLabels(mImage) {
    FastScanRowPlan plan = BuildScanRows(mImage.GetHeight(), scanStride);
    mRows = std::move(plan.rows);
    mBandStep = plan.bandStep;
}

void FastScanLocator::ScanBand() {
    mBandRuns.clear();
    mCandidates.clear();
    const int lines = mBandStep == 0 ? 1 : 3;
    for (int line = 0; line < lines; ++line) {
        const int row = mRows[mCurrentRow] + (lines == 1 ? 0 : (line - 1) * mBandStep);
        const int aligned = std::clamp(mImage.AlignDown(std::max(row, 0)), 0, mImage.GetLastRow());
        mBandRuns.push_back(mImage.GetRuns(ScanLine(aligned, 0, mImage.GetWidth())));
        FindCandidateStretches(mBandRuns.back(), line, mCandidates);
    }
    // Equal stretches keep their order by line and column. Candidates hold indexes into mBandRuns,
    // so the two lists are only valid together.
    std::stable_sort(mCandidates.begin(), mCandidates.end(),
                     [](const auto& a, const auto& b) { return a.blockCount > b.blockCount; });
}

// By samples from all over the stretch.
bool FastScanLocator::IsCandidateTaken(const FastScanCandidate& candidate) const {
    const RunList& runs = mBandRuns[candidate.bandLine];
    // Counts back from the last block: ten blocks with firstRun 80 are sampled at runs 76, 68, 52
    // and 36.
    const int last = candidate.firstRun, beyondTwo = candidate.blockCount - 2, quarter = beyondTwo >> 2;
    for (int run : {last - 4, last - 8 * quarter + 4, last - 8 * (beyondTwo >> 1) + 4, last - 24 * quarter + 4}) {
        const SegmentInfo& sample = runs[std::clamp(run, 0, static_cast<int>(runs.size()) - 1)];
        if (mLabels.IsTaken(sample.startX, sample.startY)) return true;
    }
    return false;
}

void FastScanLocator::GoToNextCandidate() {
    // A band without candidates ends here too, as 1 isn't below 0. Index 0 then makes
    // CreateCodeAreas read the next band.
    if (++mNextCandidate < mCandidates.size()) return;
    mNextCandidate = 0;
    ++mCurrentRow;
}

// False may mean just that this candidate gave no zone; HasMore tells whether the scan is over.
bool FastScanLocator::CreateCodeAreas(const Records& records, FastScanZoneRecord& record) {
    if (!HasMore()) return false;
    if (mNextCandidate == 0) ScanBand();
    bool isFound = false;
    // The labels are checked now, not when the band was read, because zones may have been marked
    // between calls.
    if (!mCandidates.empty() && !IsCandidateTaken(mCandidates[mNextCandidate])) {
        const FastScanCandidate& candidate = mCandidates[mNextCandidate];
        const RunList& runs = mBandRuns[candidate.bandLine];
        // A block near the middle of the stretch: six blocks with firstRun 48 give 32.
        const int middle = candidate.firstRun - 8 * ((candidate.blockCount - 2) >> 1);
        OVQuadPoints quad;
        if (QuadSearch(mImage, runs, middle).Find(quad) || QuadSearch(mImage, runs, candidate.firstRun).Find(quad)) {
            isFound = BuildFastScanZone(mImage, mLabels, records, quad, record);
        }
    }
    GoToNextCandidate();
    return isFound;
}

void FastScanLocator::ScanLines(FastScanZoneRecord& zone, int number, bool refinesArea) {
    constexpr int kMarginModules = 30;
    LVX_CodeArea& area = *zone.codeArea;
    OVQuadPoints c = area.GetVertices();
    const int lastRow = mImage.GetHeight() - 1;
    // Takes `to` as exclusive, cuts the range to the image and visits only rows that have labels.
    // Ranges that meet therefore don't overlap, as MarkMargin needs.
    const auto forRows = [&](int from, int to, const auto& mark) {
        for (int y = mImage.AlignUp(std::max(from, 0)); y < std::min(to, lastRow + 1); y += mImage.GetRowStep())
            mark(y);
    };
    const bool isTilted = std::abs(zone.slope) > kUprightSlope;
    if (isTilted && !zone.isDecoded) {
        // In modules, by the tilt in tens of degrees: the height that a code may have beyond what was found.
        constexpr int kReach[] = {98, 96, 90, 81, 70};
        const int degrees = static_cast<int>(std::atan(std::abs(zone.slope)) * 180 / std::numbers::pi);
        // A tilt of 25 degrees picks 90 modules. At 4 pixels each the reach is 360, so the core
        // goes 28 rows beyond the corners and the margin 108. Tilts from 40 degrees on use the
        // last value.
        const float reach = kReach[std::min<size_t>(degrees / 10, std::size(kReach) - 1)] * zone.moduleSize;
        const int margin = static_cast<int>(reach * 0.30f), core = static_cast<int>(reach * 0.08f);
        const int top = std::min(c[0].y, c[1].y), bottom = std::max(c[2].y, c[3].y);
        // Columns shift with the row by the same rule as in BarFollower::Move, so the marked strip
        // leans with the bars.
        const auto first = [&](int y) { return static_cast<int>(c[0].x + (c[0].y - y) * zone.slope); };
        const auto last = [&](int y) { return static_cast<int>(c[1].x + (c[1].y - y) * zone.slope); };
        const auto markMargin = [&](int y) { mLabels.MarkMargin(y, first(y), last(y), number, false); };
        forRows(top - margin, top - core, markMargin);
        forRows(top - core, bottom + core, [&](int y) { mLabels.MarkCore(y, first(y), last(y), number, false); });
        forRows(bottom + core, bottom + margin, markMargin);
        return;
    }

    if (isTilted) c = BuildLeaningQuad(c, zone.slope, mImage.GetWidth(), mImage.GetHeight());
    const BarFollower follower(mImage, zone);
    follower.Follow(-1, c[0], c[1], isTilted);
    follower.Follow(1, c[3], c[2], isTilted);
    const int top = std::min(c[0].y, c[1].y), bottom = std::max(c[2].y, c[3].y);
    const int left = std::min({c[0].x, c[1].x, c[2].x, c[3].x}), right = std::max({c[0].x, c[1].x, c[2].x, c[3].x});
    if (zone.isDecoded) {
        // Must come before the marking, since FindColumnsOfRow reads the edges of this area.
        area.SetVertices(c);
        // With a margin of 0, both margin ranges below are empty.
        const int margin = refinesArea && !isTilted ? static_cast<int>(15 * zone.moduleSize) : 0;
        const auto markMargin = [&](int y) { mLabels.MarkMargin(y, left, right, number, true); };
        forRows(top - margin, top, markMargin);
        forRows(top, bottom + 1, [&](int y) {
            int first = left, last = right + 1;
            if (isTilted) std::tie(first, last) = FindColumnsOfRow(area, y);
            mLabels.MarkCore(y, first, last, number, true);
        });
        forRows(bottom + 1, bottom + margin, markMargin);
        return;
    }
    // Only the band around the centre row becomes core. The margin goes at least 30 modules each
    // way, farther if the bars did: modules of 2 pixels around row 240 give rows 180 to 299.
    // Margin labels don't count as taken, so candidates there are still tried.
    const int margin = static_cast<int>(kMarginModules * zone.moduleSize), centre = zone.centreRow;
    const OVQuadPoints& v = area.GetVertices();
    // The columns come from the unchanged area; the ends that were followed only serve to extend
    // the rows.
    const int first = std::min(v[0].x, v[3].x), last = std::max(v[1].x, v[2].x);
    const auto markMargin = [&](int y) { mLabels.MarkMargin(y, first, last, number, false); };
    forRows(std::min(top, centre - margin), centre - mBandStep, markMargin);
    forRows(centre - mBandStep, centre + mBandStep, [&](int y) { mLabels.MarkCore(y, first, last, number, false); });
    forRows(centre + mBandStep, std::max(bottom, centre + margin), markMargin);
}

}  // namespace orvane::lvx
