/*
 * Works out how far a linear code reaches on both sides of two windows that lie on it, one on each
 * of two rows. Each side is first turned into a list of runs that goes outwards from its window,
 * by walking pixels for upright bars or by probe lines for leaning ones. One matcher then does the
 * rest for both kinds, with a small table of rules for what differs. It cuts the lists at runs
 * that are too wide, makes both rows end at the same distance and compares their widths. These
 * steps share the `last` of each side, so their order matters, and the ends move outwards only
 * where a side could be aligned.
 */
#include "localization/locators/scans/row_pair_builders.h"

#include <algorithm>
#include <cstdlib>
#include <numeric>
#include <utility>

#include "localization/locators/scans/run_window_match.h"
#include "localization/shapes/bar_line_geometry.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovlinesegment.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

constexpr int kWindowRuns = DirectScanRunWindow::kRuns;
constexpr int kThickBars = 40;  // quiet limit from which specks don't end a run
// Both sides together need at least 11 runs beside the window for a plain match, and each row 40
// before its outer runs may be given up.
constexpr int kLeastSideRuns = 11, kManyRuns = 40;
constexpr float kLeastSimilarity = 0.75f, kLeastSimilarityOfFewRuns = 0.64f;

// Widths of bars and of spaces, over all runs of a pair of rows.
class WidthStatistics {
public:
    // Even places have the colour that the window starts with, odd ones the other.
    explicit WidthStatistics(const RowPair& pair) {
        for (const auto& runs : pair.windowRuns) {
            for (int k = 0; k < kWindowRuns; ++k) Add(runs[k], pair.startsWithInk == (k % 2 == 0));
        }
    }
    void Add(int width, bool isInk) { (isInk ? mInk : mPaper).push_back(width); }
    // The mean of both colours' widths at this share of their numbers.
    int GetNarrowWidth(float share) {
        // With a share of 0.2 and ten widths, this is the one at place 2 in ascending order. The
        // list must not be empty and gets reordered, which does no harm as only the widths count.
        const auto at = [share](std::vector<int>& widths) {
            const auto place = widths.begin() + static_cast<std::ptrdiff_t>(share * widths.size());
            std::nth_element(widths.begin(), place, widths.end());
            return *place;
        };
        // Ink that spreads makes bars wider and spaces narrower by the same amount, which the mean
        // evens out: 6 and 4 give 5, as 5 and 5 do.
        return (at(mPaper) + at(mInk)) >> 1;
    }

private:
    std::vector<int> mPaper, mInk;
};

// Neighbouring bars and spaces that differ too much belong to no code.
int CountUnequalPairs(const std::vector<int>& runs, bool firstIsInk) {
    int unequal = 0;
    // Runs are taken two by two, so the last one of an odd number isn't looked at.
    for (size_t i = 0; i + 1 < runs.size(); i += 2) {
        // The added pixel softens the test for thin runs: a bar of 9 beside a space of 1 gives 10
        // and 2, which still passes, while a bar of 10 gives 11 and fails.
        const float ink = runs[firstIsInk ? i : i + 1] + 1.0f, paper = runs[firstIsInk ? i + 1 : i] + 1.0f;
        unequal += ink > 5 * paper || 5 * ink < paper;
    }
    return unequal;
}
constexpr int kMostUnequalPairs = 2;

// Counts from the start of both lists up to the first two runs that differ by more than 3 pixels
// and by at least a fifth of the narrower one. 20 and 24 end the count, 21 and 25 don't.
int CountMatchingRuns(const std::vector<int>& a, const std::vector<int>& b) {
    const size_t count = std::min(a.size(), b.size());
    for (size_t i = 0; i < count; ++i) {
        const int difference = std::abs(a[i] - b[i]);
        if (difference > 3 && std::min(a[i], b[i]) <= 5 * difference) return static_cast<int>(i);
    }
    return static_cast<int>(count);
}

// The counts go outwards from the windows and are filled in even if the rows don't match.
struct MatchedSides {
    int left = 0, right = 0;
    bool isMatched = false;
};

// Whether the inner runs of two long rows are alike, the outer ones left aside.
MatchedSides MatchInnerRuns(const std::vector<int> (&first)[2], const std::vector<int> (&second)[2]) {
    constexpr float kMostUnmatched = 0.2f, kAlike = 0.85f;
    MatchedSides result{CountMatchingRuns(first[0], second[0]), CountMatchingRuns(first[1], second[1])};
    const int matched = result.left + result.right;
    // Each side can match no more runs than its shorter list has, so the two minima are added.
    const int shorter =
        static_cast<int>(std::min(first[0].size(), second[0].size()) + std::min(first[1].size(), second[1].size()));
    // With 50 matched runs, 9 unmatched ones are still accepted and 10 are not.
    if (matched < kManyRuns || shorter - matched >= kMostUnmatched * matched) return result;
    // Both rows are cut to the same counts, so that equal places in the joined lists mean the same
    // bar or space.
    const auto join = [&](const std::vector<int>(&sides)[2]) {
        std::vector<int> runs(sides[0].begin(), sides[0].begin() + result.left);
        runs.insert(runs.end(), sides[1].begin(), sides[1].begin() + result.right);
        return runs;
    };
    const std::vector<int> a = join(first), b = join(second);
    result.isMatched = CalcRunSimilarity(a, std::accumulate(a.begin(), a.end(), 0), b,
                                         std::accumulate(b.begin(), b.end(), 0)) > kAlike;
    return result;
}

// Adds a measured row, from its first bar to its last.
void AddRow(const RowPair& pair, int row, const std::vector<int>& left, const std::vector<int>& right,
            OV_LineSegmentEnhanced ends, RowPairFindings& findings) {
    // The left runs were collected outwards from the window, so they are turned round to read from
    // left to right.
    std::vector<int> runs(left.rbegin(), left.rend());
    runs.insert(runs.end(), pair.windowRuns[row].begin(), pair.windowRuns[row].end());
    runs.insert(runs.end(), right.begin(), right.end());
    // Without runs beside it, the window itself may begin or end with a space.
    if (left.empty() && !pair.startsWithInk) {
        // The end moves inwards by the width of the space that is dropped, so that the point and
        // the run list still agree. `ends` is a copy, and the caller's points stay.
        ends.StretchLength(LSPA_FIRST, -runs.front(), LSLTM_PIXELS);
        runs.erase(runs.begin());
    }
    if (right.empty() && pair.startsWithInk) {
        ends.StretchLength(LSPA_SECOND, -runs.back(), LSLTM_PIXELS);
        runs.pop_back();
    }
    findings.runLists.push_back(std::move(runs));
    findings.ends.push_back({ends.GetStartPoint(), ends.GetEndPoint()});
}

// Whether a row ends within a code, at the picture's border or a blot, by the run that ended it: there is neither a
// quiet zone nor some paper in its place. What is left of a code may look like a shorter one, so its widths alone don't
// do.
bool IsCutOff(int run, bool isInk, int quietLimit) { return isInk || 2 * run < quietLimit; }

// Runs behind `last` are left out; a side with a `last` of -1 gives an empty list.
std::vector<int> WidthsOf(const SideLine& side) {
    std::vector<int> widths;
    for (int i = 0; i <= side.last; ++i) widths.push_back(side.runs[i].length);
    return widths;
}

// The runs of a pixel row from the given place on, up to a wide one.
SideLine WalkRow(const OVMatrix& binary, const OVPoint_<int>& start, int step, int quietLimit) {
    SideLine side;
    // A window that touches the picture's border leaves nothing to walk, which counts as cut off.
    side.isCutOff = true;
    const int row = start.y, columns = binary.GetCols();
    if (start.x < 0 || start.x >= columns) return side;
    const bool toleratesSpecks = quietLimit >= kThickBars;
    const uint8_t* pixels = binary.ptr(row);
    // At the first or last row, and when specks aren't tolerated, the row stands in for its
    // missing neighbour, so the test below needs no special case.
    const uint8_t* above = toleratesSpecks && row > 0 ? binary.ptr(row - 1) : pixels;
    const uint8_t* below = toleratesSpecks && row + 1 < binary.GetRows() ? binary.ptr(row + 1) : pixels;
    uint8_t colour = pixels[start.x];
    int width = 0, extent = 0;
    for (int x = start.x; x >= 0 && x < columns; x += step) {
        // A run goes on as long as one of the three rows still shows its colour. A speck must
        // therefore cover all three to end it.
        if (pixels[x] == colour || above[x] == colour || below[x] == colour) {
            ++width;
            continue;
        }
        // The wide run is not stored, but its width and colour are kept for the test behind the
        // loop.
        if (width > quietLimit) break;
        extent += width;
        SegmentInfo& run = side.runs.emplace_back();
        run.length = width;
        run.colour = colour;
        // Counted from 0 at the start: runs of 3 and 2 pixels end at 2 and 4.
        run.endOffset = extent - 1;
        run.endX = x - step;
        run.endY = row;
        colour = pixels[x];
        width = 1;
    }
    // This judges the run that was not stored, either a wide one or the one that reaches the
    // border. With a limit of 20, paper of 10 pixels up to the border still passes for a quiet
    // zone, and 9 don't.
    side.isCutOff = IsCutOff(width, colour == kInk, quietLimit);
    // A code ends with a bar. Colours alternate, so dropping one space is enough.
    if (!side.runs.empty() && side.runs.back().colour == kPaper) side.runs.pop_back();
    side.last = static_cast<int>(side.runs.size()) - 1;
    return side;
}

// Ends both lines at the outermost runs, from `innermost` on, that reach equally far.
bool EndTogether(SideLine& a, SideLine& b, int tolerance, int innermost) {
    // Both sides need a run at `last`, which the callers make sure of before.
    SideLine &shorter = a.GetEnd() < b.GetEnd() ? a : b, &longer = &shorter == &a ? b : a;
    // Steps of two keep to the colour of the outermost run, so an end on a bar stays on a bar. The
    // search begins at the far ends to give up as few runs as possible, and changes nothing if it
    // fails.
    for (int i = shorter.last; i >= innermost; i -= 2) {
        for (int j = longer.last; j >= innermost; j -= 2) {
            if (std::abs(shorter.runs[i].endOffset - longer.runs[j].endOffset) > tolerance) continue;
            shorter.last = i;
            longer.last = j;
            return true;
        }
    }
    return false;
}

// As `AlignSideEnds`, for pixel rows: a side without runs ends at the window.
SideAlignment AlignRowEnds(SideLine& a, SideLine& b, int tolerance) {
    // An offset counts from 0, so one is added to get pixels, and a side without runs has 0. Thus
    // a row that ends at its window is aligned with one that goes on for no more than the
    // tolerance.
    const auto extentOf = [](const SideLine& side) { return side.last < 0 ? 0 : side.GetEnd() + 1; };
    if (std::abs(extentOf(a) - extentOf(b)) <= tolerance) return SideAlignment::kAligned;
    // Only one row goes on, and by more than the tolerance, so both fall back to their windows.
    if (a.last < 0 || b.last < 0) {
        a.last = b.last = -1;
        return SideAlignment::kRealigned;
    }
    // The run right beside the window is not accepted as a common end here, unlike on probe lines.
    return EndTogether(a, b, tolerance, 1) ? SideAlignment::kRealigned : SideAlignment::kApart;
}

// What differs between pixel rows and lines that lean.
struct RowPairRules {
    SideAlignment (*align)(SideLine& a, SideLine& b, int tolerance);
    float narrowShare;     // of all widths: there lies a narrow one
    int leastNarrowWidth;  // pixels; thinner ones don't tell which runs are too wide
    int lastAtWideBar;     // the run that ends a side, counted from a bar that is too wide
    int fewRuns;           // so many on a side may be less alike
};
// A bar that is too wide is left out along with the space before it, hence -2.
constexpr RowPairRules kPixelRowRules{
    .align = AlignRowEnds, .narrowShare = 0.2f, .leastNarrowWidth = 5, .lastAtWideBar = -2, .fewRuns = 4};
// Here the bar that is too wide stays as the last one, and no narrow width is too small to judge
// by.
constexpr RowPairRules kProbeLineRules{
    .align = AlignSideEnds, .narrowShare = 0.4f, .leastNarrowWidth = 0, .lastAtWideBar = 0, .fewRuns = 6};

using RowEnds = std::array<std::array<OVPoint_<int>, 2>, 2>;  // by row; left, right
using RowSides = std::array<std::array<SideLine, 2>, 2>;

// Tells from the runs beside both windows where the code ends, and whether it is one.
class RowPairMatcher {
public:
    // The pair and the rules are only referred to, so they must outlive the matcher.
    RowPairMatcher(const RowPair& pair, const RowPairRules& rules, RowSides sides)
        : mPair(pair), mRules(rules), mSides(std::move(sides)) {}

    // Moves the ends from those of the windows to those of the code.
    RowPairFindings Match(RowEnds& ends) {
        RowPairFindings findings;
        // A refused pair leaves the ends at the windows.
        findings.isRefused = IsUnequal();
        if (findings.isRefused) return findings;

        CutAtWideRuns();
        // Trimming is tried only if the aligned sides don't match as they are, and it then sets
        // `last` anew on all four sides.
        const bool areMatched = AlignSides(findings.isRealigned) || TrimOuterRuns();
        findings.isMatched = CompareSides(areMatched, ends, findings.confidence);
        if (!findings.isMatched || mSides[0][0].isCutOff || mSides[0][1].isCutOff) return findings;
        for (int row : {0, 1}) {
            AddRow(mPair, row, WidthsOf(mSides[row][0]), WidthsOf(mSides[row][1]), {ends[row][0], ends[row][1]},
                   findings);
        }
        return findings;
    }

private:
    bool IsUnequal() const {
        if (!mPair.doubtful) return false;
        int unequal = 0;
        for (const SideLine& side : mSides[0]) {
            // Either colour may lie beside the window, so each side tells its own first one.
            if (side.last >= 0) unequal += CountUnequalPairs(WidthsOf(side), side.runs[0].colour == kInk);
        }
        return unequal > kMostUnequalPairs;
    }

    // The windows and the sides up to `last` of both rows are pooled, which gives short sides
    // enough widths to judge by.
    int GetNarrowWidth() const {
        WidthStatistics widths(mPair);
        for (const auto& row : mSides) {
            for (const SideLine& side : row) {
                for (int i = 0; i <= side.last; ++i) widths.Add(side.runs[i].length, side.runs[i].colour == kInk);
            }
        }
        return widths.GetNarrowWidth(mRules.narrowShare);
    }

    void CutAtWideRuns() {
        constexpr int kWidestElement = 6;  // narrow ones
        const int narrow = GetNarrowWidth(), widest = kWidestElement * narrow;
        // If the limit would not be stricter than the quiet zone's, there is nothing to gain. On
        // pixel rows, a narrow width of 5 and a quiet limit of 40 cut at runs above 30, while a
        // width of 4 changes nothing.
        if (widest >= mPair.quietLimit || narrow < mRules.leastNarrowWidth) return;
        for (auto& row : mSides) {
            for (SideLine& side : row) {
                const auto wide = std::find_if(side.runs.begin(), side.runs.end(),
                                               [=](const SegmentInfo& run) { return run.length > widest; });
                // At place 0 the sum below could give -2, but -1 is the least that `last` may be.
                if (wide == side.runs.begin() || wide == side.runs.end()) continue;
                const bool isInk = wide->colour == kInk;
                // If the wide run is at place 6, a space ends the side at 5. A bar ends it at 4 on
                // pixel rows and at 6 on probe lines. Each of these is a bar.
                side.last = static_cast<int>(wide - side.runs.begin()) + (isInk ? mRules.lastAtWideBar : -1);
                side.isCutOff = side.isCutOff || isInk;
            }
        }
    }

    // True when both rows reach equally far on both sides, with the same number of runs.
    bool AlignSides(bool& isRealigned) {
        constexpr int kManyMore = 5;
        // A quarter of the quiet limit: 30 gives 7 pixels.
        const int tolerance = std::max(mPair.quietLimit >> 2, 2);
        bool areMatched = true;
        for (int side : {0, 1}) {
            SideLine &a = mSides[0][side], &b = mSides[1][side];
            const auto countUnshared = [&] { return std::abs(a.last - b.last); };
            const int before = countUnshared();
            const SideAlignment alignment = mRules.align(a, b, tolerance);
            // If the rows ended at runs 20 and 8 and now both end at 8, the difference went from
            // 12 to 0, and one row lost far more than the other.
            if (alignment == SideAlignment::kRealigned && std::abs(countUnshared() - before) >= kManyMore) {
                isRealigned = true;
            }
            mIsAligned[side] = alignment == SideAlignment::kAligned || alignment == SideAlignment::kRealigned;
            // A side that had to be realigned moves its ends but doesn't count as matched, so the
            // rows then need `TrimOuterRuns` to pass.
            areMatched = areMatched && (alignment == SideAlignment::kAligned || alignment == SideAlignment::kNone);
        }
        return areMatched && mSides[0][0].last == mSides[1][0].last && mSides[0][1].last == mSides[1][1].last &&
               CountRuns(0) >= kLeastSideRuns;
    }

    // `last` is a place and not a number, so each side adds one; an empty side adds 0.
    int CountRuns(int row) const { return mSides[row][0].last + mSides[row][1].last + 2; }

    bool TrimOuterRuns() {
        if (std::min(CountRuns(0), CountRuns(1)) < kManyRuns) return false;
        const std::vector<int> first[2] = {WidthsOf(mSides[0][0]), WidthsOf(mSides[0][1])},
                               second[2] = {WidthsOf(mSides[1][0]), WidthsOf(mSides[1][1])};
        const MatchedSides match = MatchInnerRuns(first, second);
        if (!match.isMatched) return false;
        for (auto& row : mSides) {
            // Only the runs that both rows share stay, and a space at the end is dropped below.
            row[0].last = match.left - 1;
            row[1].last = match.right - 1;
            for (SideLine& side : row) {
                if (side.last >= 0 && side.runs[side.last].colour == kPaper) --side.last;
            }
        }
        // `CompareSides` passes over sides that aren't aligned, so those that were apart must be
        // marked again.
        mIsAligned[0] = mIsAligned[1] = true;
        return true;
    }

    bool CompareSides(bool areMatched, RowEnds& ends, float& confidence) const {
        for (int side : {0, 1}) {
            if (!mIsAligned[side]) continue;
            const SideLine &a = mSides[0][side], &b = mSides[1][side];
            // The ends move even when the rows don't match, so a caller can get wider points
            // without a match.
            if (a.last >= 0) ends[0][side] = a.GetEndPoint();
            if (b.last >= 0) ends[1][side] = b.GetEndPoint();
            if (!areMatched || a.last < 0 || b.last < 0) continue;
            const int count = a.last + 1;
            const float similarity = CalcSegmentListSimilarity(a.runs, b.runs, count);
            // Each side gives up to one half: likenesses of 0.9 and 0.8 make 0.85. A side without
            // runs adds nothing.
            confidence += similarity / 2;
            // On pixel rows, 3 runs with a likeness of 0.7 pass and 4 runs don't.
            areMatched =
                similarity > kLeastSimilarity || (count < mRules.fewRuns && similarity > kLeastSimilarityOfFewRuns);
        }
        return areMatched;
    }

    const RowPair& mPair;
    const RowPairRules& mRules;
    RowSides mSides;
    bool mIsAligned[2] = {};
};

// Where the line of a segment leaves the image on the left or right, or above or below before that.
OVPoint_<int> FindBorderPoint(const OV_LineSegmentEnhanced& line, int side, int lastColumn, int lastRow) {
    const int column = side == 0 ? 0 : lastColumn;
    bool exists = false;
    const float y = line.CalcY(column, &exists);
    // An upright line has no y for a column. It leaves at the top if this vertex is the upper one,
    // else at the bottom.
    if (!exists) return {line.GetVertex(side).x, line.GetVertex(side).y < line.GetVertex(1 - side).y ? 0 : lastRow};
    if (y >= 0 && y <= static_cast<float>(lastRow)) return {column, static_cast<int>(y)};
    // If the line would reach the last column at y = 120 in a picture whose last row is 99, it
    // ends on row 99, at the x it has there.
    const int row = y > 0 ? lastRow : 0;
    return {MathUtils::truncate(line.CalcX(row)), row};
}

}  // namespace

// `last` stays -1, as if there were no runs, until `EndBeforeWideRun` is called.
SideLine::SideLine(const OVMatrix& binary, const OVPoint_<int>& from, const OVPoint_<int>& to, bool toleratesSpecks) {
    OV_BinaryImageProbeLine::ParameterObject settings(&binary, from, to);
    settings.specks = toleratesSpecks;
    runs = std::move(OV_BinaryImageProbeLine(settings, 0).GetSegmentInfoVector());
}

void SideLine::EndBeforeWideRun(int widest) {
    const auto wide =
        std::find_if(runs.begin(), runs.end(), [=](const SegmentInfo& run) { return run.length > widest; });
    // The run that tells how the side ended is the wide one or, without it, the last before the
    // border. A line without any runs counts as cut off.
    const SegmentInfo* beside = wide != runs.end() ? &*wide : runs.empty() ? nullptr : &runs.back();
    isCutOff = !beside || IsCutOff(beside->length, beside->colour == kInk, widest);
    // With a limit of 20, a bar of 3, a space of 2, a bar of 4 and a space of 25 give a `last` of
    // 2. Without a wide run, all runs stay but a space at the end.
    last = static_cast<int>(wide - runs.begin()) - 1;
    if (last >= 0 && runs[last].colour == kPaper) --last;
}

SideAlignment AlignSideEnds(SideLine& a, SideLine& b, int tolerance) {
    // If one row has nothing here, the other one's runs can't be confirmed and are dropped too.
    if (a.last < 0 || b.last < 0) {
        a.last = b.last = -1;
        return SideAlignment::kNone;
    }
    if (std::abs(a.GetEnd() - b.GetEnd()) <= tolerance) return SideAlignment::kAligned;
    return EndTogether(a, b, tolerance, 0) ? SideAlignment::kRealigned : SideAlignment::kApart;
}

RowPairFindings BuildZoneFromRows(const OVMatrix& binary, const RowPair& pair, PixelRows& place) {
    RowSides sides;
    RowEnds ends;
    for (int row : {0, 1}) {
        const int y = place.rows[row];
        // The walks begin one pixel outside the window, so its own runs aren't counted twice.
        sides[row] = {WalkRow(binary, {place.first[row] - 1, y}, -1, pair.quietLimit),
                      WalkRow(binary, {place.last[row] + 1, y}, 1, pair.quietLimit)};
        ends[row] = {OVPoint_<int>(place.first[row], y), OVPoint_<int>(place.last[row], y)};
    }
    RowPairFindings findings = RowPairMatcher(pair, kPixelRowRules, std::move(sides)).Match(ends);
    // Only the columns are written back, since the ends stay on their rows.
    for (int row : {0, 1}) {
        place.first[row] = ends[row][0].x;
        place.last[row] = ends[row][1].x;
    }
    return findings;
}

RowPairFindings BuildZoneFromProbeLines(const OVMatrix& binary, const RowPair& pair,
                                        std::array<OVPoint_<int>, 4>& points) {
    const int lastColumn = binary.GetCols() - 1, lastRow = binary.GetRows() - 1;
    RowSides sides;
    // The second line is given from end to start, so its points are swapped here, and swapped back
    // at the end.
    RowEnds ends{{{points[0], points[1]}, {points[3], points[2]}}};
    for (int row : {0, 1}) {
        const OV_LineSegmentEnhanced line(ends[row][0], ends[row][1]);
        for (int side : {0, 1}) {
            const OVPoint_<int> border = FindBorderPoint(line, side, lastColumn, lastRow);
            sides[row][side] = SideLine(binary, ends[row][side], border, pair.quietLimit >= kThickBars);
            // This must come before the matcher, which relies on `last` and `isCutOff`.
            sides[row][side].EndBeforeWideRun(pair.quietLimit);
        }
    }
    RowPairFindings findings = RowPairMatcher(pair, kProbeLineRules, std::move(sides)).Match(ends);
    points = {ends[0][0], ends[0][1], ends[1][1], ends[1][0]};
    return findings;
}

}  // namespace orvane::lvx
