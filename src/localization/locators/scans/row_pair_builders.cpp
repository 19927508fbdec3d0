#include "localization/locators/scans/row_pair_builders.h"

#include <algorithm>
#include <cstdlib>
#include <numeric>

#include "localization/locators/scans/run_window_match.h"
#include "localization/shapes/bar_line_geometry.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovlinesegment.h"

namespace orvane::lvx {
namespace {

constexpr int kWindowRuns = DirectScanRunWindow::kRuns;
constexpr int kThickBars = 40;  // quiet limit from which specks don't end a run
constexpr int kLeastSideRuns = 11, kManyRuns = 40;
constexpr float kLeastSimilarity = 0.75f, kLeastSimilarityOfFewRuns = 0.64f;

// Widths of bars and of spaces, over all runs of a pair of rows.
class WidthStatistics {
public:
    explicit WidthStatistics(const RowPair& pair) {
        for (const auto& runs : pair.windowRuns) {
            for (int k = 0; k < kWindowRuns; ++k) Add(runs[k], pair.startsWithInk == (k % 2 == 0));
        }
    }
    void Add(int width, bool isInk) { (isInk ? mInk : mPaper).push_back(width); }
    void Sort() {
        std::sort(mInk.begin(), mInk.end());
        std::sort(mPaper.begin(), mPaper.end());
    }
    int GetNarrowWidth(float share) const {
        const auto at = [share](const std::vector<int>& widths) {
            return widths[static_cast<size_t>(share * widths.size())];
        };
        return (at(mPaper) + at(mInk)) >> 1;
    }

private:
    std::vector<int> mPaper, mInk;
};

// Neighbouring bars and spaces that differ too much belong to no code.
int CountUnequalPairs(const std::vector<int>& runs, size_t count, bool firstIsInk) {
    int unequal = 0;
    for (size_t i = 0; i + 1 < count; i += 2) {
        const float ink = runs[firstIsInk ? i : i + 1] + 1.0f, paper = runs[firstIsInk ? i + 1 : i] + 1.0f;
        unequal += ink > 5 * paper || 5 * ink < paper;
    }
    return unequal;
}
constexpr int kMostUnequalPairs = 2;

int CountMatchingRuns(const std::vector<int>& a, const std::vector<int>& b) {
    const size_t count = std::min(a.size(), b.size());
    for (size_t i = 0; i < count; ++i) {
        const int difference = std::abs(a[i] - b[i]);
        if (difference > 3 && std::min(a[i], b[i]) <= 5 * difference) return static_cast<int>(i);
    }
    return static_cast<int>(count);
}

struct MatchedSides {
    int left = 0, right = 0;
    bool isMatched = false;
};

// Whether the inner runs of two long rows are alike, the outer ones left aside.
MatchedSides MatchInnerRuns(const std::vector<int> (&first)[2], const std::vector<int> (&second)[2]) {
    constexpr float kMostUnmatched = 0.2f, kAlike = 0.85f;
    MatchedSides result{CountMatchingRuns(first[0], second[0]), CountMatchingRuns(first[1], second[1])};
    const int matched = result.left + result.right;
    const int shorter =
        static_cast<int>(std::min(first[0].size(), second[0].size()) + std::min(first[1].size(), second[1].size()));
    if (matched < kManyRuns || shorter - matched >= kMostUnmatched * matched) return result;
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
    std::vector<int> runs(left.rbegin(), left.rend());
    runs.insert(runs.end(), pair.windowRuns[row].begin(), pair.windowRuns[row].end());
    runs.insert(runs.end(), right.begin(), right.end());
    // Without runs beside it, the window itself may begin or end with a space.
    if (left.empty() && !pair.startsWithInk) {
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

// The runs of a pixel row beside the window, from the inside outwards.
struct SideRuns {
    std::vector<int> runs;
    int extent = 0;
    bool firstIsInk = false;
    bool isCutOff = false;

    bool EndsOnPaper() const { return !runs.empty() && firstIsInk == (runs.size() % 2 == 0); }
    void Shorten(size_t count) {
        for (; runs.size() > count; runs.pop_back()) extent -= runs.back();
    }
};

class UprightRows {
public:
    UprightRows(const OVMatrix& binary, const RowPair& pair, PixelRows& place)
        : mBinary(binary), mPair(pair), mPlace(place), mWidths(pair) {}

    RowPairFindings Build() {
        RowPairFindings findings;
        for (int row : {0, 1}) {
            mSides[row][0] = WalkOutwards(mPlace.rows[row], mPlace.first[row] - 1, -1);
            mSides[row][1] = WalkOutwards(mPlace.rows[row], mPlace.last[row] + 1, 1);
        }
        mWidths.Sort();
        findings.isRefused = IsUnequal();
        if (findings.isRefused) return findings;

        CutAtWideRuns();
        bool areMatched = AlignSides();
        if (!areMatched) areMatched = TrimOuterRuns();
        findings.isMatched = CompareSides(areMatched, findings.confidence);
        if (!findings.isMatched || mSides[0][0].isCutOff || mSides[0][1].isCutOff) return findings;
        for (int row : {0, 1}) {
            AddRow(mPair, row, mSides[row][0].runs, mSides[row][1].runs,
                   {{mPlace.first[row], mPlace.rows[row]}, {mPlace.last[row], mPlace.rows[row]}}, findings);
        }
        return findings;
    }

private:
    SideRuns WalkOutwards(int row, int x, int step) {
        SideRuns side;
        const int columns = mBinary.GetCols();
        side.isCutOff = true;
        if (x < 0 || x >= columns) return side;
        const bool toleratesSpecks = mPair.quietLimit >= kThickBars;
        const uint8_t* pixels = mBinary.ptr(row);
        const uint8_t* above = toleratesSpecks && row > 0 ? mBinary.ptr(row - 1) : pixels;
        const uint8_t* below = toleratesSpecks && row + 1 < mBinary.GetRows() ? mBinary.ptr(row + 1) : pixels;
        uint8_t colour = pixels[x];
        side.firstIsInk = colour == 255;
        int width = 0;
        for (; x >= 0 && x < columns; x += step) {
            if (pixels[x] == colour || above[x] == colour || below[x] == colour) {
                ++width;
                continue;
            }
            if (width > mPair.quietLimit) break;
            side.runs.push_back(width);
            side.extent += width;
            colour = pixels[x];
            width = 1;
        }
        side.isCutOff = IsCutOff(width, colour == 255, mPair.quietLimit);
        if (side.EndsOnPaper()) side.Shorten(side.runs.size() - 1);
        for (size_t i = 0; i < side.runs.size(); ++i) mWidths.Add(side.runs[i], side.firstIsInk == (i % 2 == 0));
        return side;
    }

    bool IsUnequal() const {
        if (!mPair.doubtful) return false;
        int unequal = 0;
        for (const SideRuns& side : mSides[0]) {
            unequal += CountUnequalPairs(side.runs, side.runs.size(), side.firstIsInk);
        }
        return unequal > kMostUnequalPairs;
    }

    void CutAtWideRuns() {
        constexpr float kNarrowShare = 0.2f;
        constexpr int kWidestElement = 6, kLeastNarrowWidth = 4;
        const int narrow = mWidths.GetNarrowWidth(kNarrowShare), widest = kWidestElement * narrow;
        if (widest >= mPair.quietLimit || narrow <= kLeastNarrowWidth) return;
        for (auto& row : mSides) {
            for (SideRuns& side : row) {
                const auto wide =
                    std::find_if(side.runs.begin(), side.runs.end(), [=](int run) { return run > widest; });
                const size_t index = wide - side.runs.begin();
                if (index == 0 || index == side.runs.size()) continue;
                side.isCutOff = side.isCutOff || side.firstIsInk == (index % 2 == 0);
                side.Shorten((side.runs.size() - index) % 2 == 0 ? index : index - 1);  // ends on ink as before
            }
        }
    }

    // True when both rows reach equally far on both sides, with the same number of runs.
    bool AlignSides() {
        const int tolerance = std::max(mPair.quietLimit >> 2, 2);
        bool areMatched = true;
        for (int side : {0, 1}) {
            SideRuns &a = mSides[0][side], &b = mSides[1][side];
            mIsAligned[side] = true;
            if (std::abs(a.extent - b.extent) <= tolerance) continue;
            areMatched = false;
            if (a.runs.empty() || b.runs.empty()) {
                a.Shorten(0);
                b.Shorten(0);
            } else {
                mIsAligned[side] = EndTogether(a.extent < b.extent ? a : b, a.extent < b.extent ? b : a, tolerance);
            }
        }
        return areMatched && mSides[0][0].runs.size() == mSides[1][0].runs.size() &&
               mSides[0][1].runs.size() == mSides[1][1].runs.size() && CountRuns(0) >= kLeastSideRuns;
    }

    static bool EndTogether(SideRuns& shorter, SideRuns& longer, int tolerance) {
        int shorterExtent = shorter.extent;
        for (int i = static_cast<int>(shorter.runs.size()) - 1; i > 0; i -= 2) {
            int longerExtent = longer.extent;
            for (int j = static_cast<int>(longer.runs.size()) - 1; j > 0; j -= 2) {
                if (std::abs(shorterExtent - longerExtent) <= tolerance) {
                    shorter.Shorten(i + 1);
                    longer.Shorten(j + 1);
                    return true;
                }
                longerExtent -= longer.runs[j] + longer.runs[j - 1];
            }
            shorterExtent -= shorter.runs[i] + shorter.runs[i - 1];
        }
        return false;
    }

    int CountRuns(int row) const { return static_cast<int>(mSides[row][0].runs.size() + mSides[row][1].runs.size()); }

    bool TrimOuterRuns() {
        if (std::min(CountRuns(0), CountRuns(1)) < kManyRuns) return false;
        const std::vector<int> first[2] = {mSides[0][0].runs, mSides[0][1].runs},
                               second[2] = {mSides[1][0].runs, mSides[1][1].runs};
        const MatchedSides match = MatchInnerRuns(first, second);
        if (!match.isMatched) return false;
        for (auto& row : mSides) {
            row[0].Shorten(match.left);
            row[1].Shorten(match.right);
            for (SideRuns& side : row) {
                if (side.EndsOnPaper()) side.Shorten(side.runs.size() - 1);
            }
        }
        mIsAligned[0] = mIsAligned[1] = true;
        return true;
    }

    bool CompareSides(bool areMatched, float& confidence) {
        constexpr size_t kFewRuns = 4;
        for (int side : {0, 1}) {
            if (!mIsAligned[side]) continue;
            for (int row : {0, 1}) {
                if (side == 0) mPlace.first[row] -= mSides[row][0].extent;
                if (side == 1) mPlace.last[row] += mSides[row][1].extent;
            }
            if (!areMatched) continue;
            const SideRuns &a = mSides[0][side], &b = mSides[1][side];
            if (a.runs.empty()) continue;
            const float similarity = CalcRunSimilarity(a.runs, a.extent, b.runs, b.extent);
            confidence += similarity / 2;
            areMatched =
                similarity > kLeastSimilarity || (a.runs.size() < kFewRuns && similarity > kLeastSimilarityOfFewRuns);
        }
        return areMatched && mIsAligned[0] && mIsAligned[1];
    }

    const OVMatrix& mBinary;
    const RowPair& mPair;
    PixelRows& mPlace;
    WidthStatistics mWidths;
    SideRuns mSides[2][2];  // by row; left, right
    bool mIsAligned[2] = {};
};

// Where the line of a segment leaves the image on the left or right, or above or below before that.
OVPoint_<int> FindBorderPoint(const OV_LineSegmentEnhanced& line, int side, int lastColumn, int lastRow) {
    const int column = side == 0 ? 0 : lastColumn;
    bool exists = false;
    const float y = line.CalcY(column, &exists);
    if (!exists) return {line.GetVertex(side).x, line.GetVertex(side).y < line.GetVertex(1 - side).y ? 0 : lastRow};
    if (y >= 0 && y <= static_cast<float>(lastRow)) return {column, static_cast<int>(y)};
    const int row = y > 0 ? lastRow : 0;
    return {MathUtils::truncate(line.CalcX(row)), row};
}

class LeaningLines {
public:
    LeaningLines(const OVMatrix& binary, const RowPair& pair, std::array<OVPoint_<int>, 4>& points)
        : mPair(pair), mPoints(points), mWidths(pair) {
        const int lastColumn = binary.GetCols() - 1, lastRow = binary.GetRows() - 1;
        const OV_LineSegmentEnhanced lines[2] = {{points[0], points[1]}, {points[3], points[2]}};
        const bool toleratesSpecks = pair.quietLimit >= kThickBars;
        for (int line : {0, 1}) {
            for (int side : {0, 1}) {
                const OVPoint_<int> border = FindBorderPoint(lines[line], side, lastColumn, lastRow);
                SideLine& sideLine = mSides[line][side] =
                    SideLine(binary, lines[line].GetVertex(side), border, toleratesSpecks);
                sideLine.EndBeforeWideRun(pair.quietLimit);
                for (int i = 0; i <= sideLine.last; ++i) {
                    mWidths.Add(sideLine.runs[i].length, sideLine.runs[i].colour == 255);
                }
            }
        }
        mWidths.Sort();
    }

    RowPairFindings Build() {
        RowPairFindings findings;
        findings.isRefused = IsUnequal();
        if (findings.isRefused) return findings;

        CutAtWideRuns();
        bool areMatched = AlignSides(findings.isRealigned);
        if (!areMatched) areMatched = TrimOuterRuns();
        findings.isMatched = CompareSides(areMatched, findings.confidence);
        if (!findings.isMatched || mSides[0][0].isCutOff || mSides[0][1].isCutOff) return findings;
        const OV_LineSegmentEnhanced lines[2] = {{mPoints[0], mPoints[1]}, {mPoints[3], mPoints[2]}};
        for (int line : {0, 1}) {
            AddRow(mPair, line, WidthsOf(mSides[line][0]), WidthsOf(mSides[line][1]), lines[line], findings);
        }
        return findings;
    }

private:
    static std::vector<int> WidthsOf(const SideLine& side) {
        std::vector<int> widths;
        for (int i = 0; i <= side.last; ++i) widths.push_back(side.runs[i].length);
        return widths;
    }

    bool IsUnequal() const {
        if (!mPair.doubtful) return false;
        int unequal = 0;
        for (const SideLine& side : mSides[0]) {
            const std::vector<int> widths = WidthsOf(side);
            if (!widths.empty()) unequal += CountUnequalPairs(widths, widths.size(), side.runs[0].colour == 255);
        }
        return unequal > kMostUnequalPairs;
    }

    void CutAtWideRuns() {
        constexpr float kNarrowShare = 0.4f;
        constexpr int kWidestElement = 6;
        const int widest = kWidestElement * mWidths.GetNarrowWidth(kNarrowShare);
        if (widest >= mPair.quietLimit) return;
        for (auto& line : mSides) {
            for (SideLine& side : line) {
                const auto wide = std::find_if(side.runs.begin(), side.runs.end(),
                                               [=](const SegmentInfo& run) { return run.length > widest; });
                if (wide == side.runs.begin() || wide == side.runs.end()) continue;
                const int index = static_cast<int>(wide - side.runs.begin());
                side.last = wide->colour == 255 ? index : index - 1;
                side.isCutOff = side.isCutOff || wide->colour == 255;
            }
        }
    }

    bool AlignSides(bool& isRealigned) {
        const int tolerance = std::max(mPair.quietLimit >> 2, 2);
        bool areMatched = true;
        for (int side : {0, 1}) {
            const SideAlignment alignment = AlignSideEnds(mSides[0][side], mSides[1][side], tolerance, &isRealigned);
            mIsAligned[side] = alignment == SideAlignment::kAligned || alignment == SideAlignment::kRealigned;
            areMatched = areMatched && (alignment == SideAlignment::kAligned || alignment == SideAlignment::kNone);
        }
        return areMatched && mSides[0][0].last == mSides[1][0].last && mSides[0][1].last == mSides[1][1].last &&
               CountRuns(0) >= kLeastSideRuns;
    }

    int CountRuns(int line) const { return mSides[line][0].last + mSides[line][1].last + 2; }

    bool TrimOuterRuns() {
        if (std::min(CountRuns(0), CountRuns(1)) < kManyRuns) return false;
        const std::vector<int> first[2] = {WidthsOf(mSides[0][0]), WidthsOf(mSides[0][1])},
                               second[2] = {WidthsOf(mSides[1][0]), WidthsOf(mSides[1][1])};
        const MatchedSides match = MatchInnerRuns(first, second);
        if (!match.isMatched) return false;
        for (auto& line : mSides) {
            line[0].last = match.left - 1;
            line[1].last = match.right - 1;
            for (SideLine& side : line) {
                if (side.last >= 0 && side.runs[side.last].colour == 0) --side.last;
            }
        }
        mIsAligned[0] = mIsAligned[1] = true;
        return true;
    }

    bool CompareSides(bool areMatched, float& confidence) {
        constexpr int kFewRuns = 5;
        for (int side : {0, 1}) {
            const SideLine &a = mSides[0][side], &b = mSides[1][side];
            if (!mIsAligned[side] || a.last < 0 || b.last < 0) continue;
            mPoints[side == 0 ? 0 : 1] = a.GetEndPoint();
            mPoints[side == 0 ? 3 : 2] = b.GetEndPoint();
            if (!areMatched) continue;
            const float similarity = CalcSegmentListSimilarity(a.runs, b.runs, a.last + 1);
            confidence += similarity / 2;
            areMatched = similarity > kLeastSimilarity || (a.last < kFewRuns && similarity > kLeastSimilarityOfFewRuns);
        }
        return areMatched;
    }

    const RowPair& mPair;
    std::array<OVPoint_<int>, 4>& mPoints;
    WidthStatistics mWidths;
    SideLine mSides[2][2];  // by line; left, right
    bool mIsAligned[2] = {};
};

}  // namespace

SideLine::SideLine(const OVMatrix& binary, const OVPoint_<int>& from, const OVPoint_<int>& to, bool toleratesSpecks) {
    OV_BinaryImageProbeLine::ParameterObject settings(&binary, from, to);
    settings.specks = toleratesSpecks;
    runs = std::move(OV_BinaryImageProbeLine(settings, 0).GetSegmentInfoVector());
}

void SideLine::EndBeforeWideRun(int widest) {
    const auto wide =
        std::find_if(runs.begin(), runs.end(), [=](const SegmentInfo& run) { return run.length > widest; });
    const SegmentInfo* beside = wide != runs.end() ? &*wide : runs.empty() ? nullptr : &runs.back();
    isCutOff = !beside || IsCutOff(beside->length, beside->colour == 255, widest);
    last = static_cast<int>(wide - runs.begin()) - 1;
    if (last >= 0 && runs[last].colour == 0) --last;
}

SideAlignment AlignSideEnds(SideLine& a, SideLine& b, int tolerance, bool* isShifted) {
    constexpr int kMuchDifferent = 5;
    if (a.last < 0 || b.last < 0) {
        a.last = b.last = -1;
        return SideAlignment::kNone;
    }
    if (std::abs(a.GetEnd() - b.GetEnd()) <= tolerance) return SideAlignment::kAligned;
    SideLine &shorter = a.GetEnd() < b.GetEnd() ? a : b, &longer = &shorter == &a ? b : a;
    for (int i = shorter.last; i >= 0; i -= 2) {
        for (int j = longer.last; j >= 0; j -= 2) {
            if (std::abs(shorter.runs[i].endOffset - longer.runs[j].endOffset) > tolerance) continue;
            const int before = std::abs(a.last - b.last);
            shorter.last = i;
            longer.last = j;
            if (isShifted && std::abs(std::abs(a.last - b.last) - before) >= kMuchDifferent) *isShifted = true;
            return SideAlignment::kRealigned;
        }
    }
    return SideAlignment::kApart;
}

RowPairFindings BuildZoneFromRows(const OVMatrix& binary, const RowPair& pair, PixelRows& place) {
    return UprightRows(binary, pair, place).Build();
}

RowPairFindings BuildZoneFromProbeLines(const OVMatrix& binary, const RowPair& pair,
                                        std::array<OVPoint_<int>, 4>& points) {
    return LeaningLines(binary, pair, points).Build();
}

}  // namespace orvane::lvx
