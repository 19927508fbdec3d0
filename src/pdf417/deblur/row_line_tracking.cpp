/*
 * Follows the edges between rows across the columns of a symbol, from the first line found
 * downwards. For the next line it expects an edge about one pitch further down in each column and
 * accepts the matches that neighbouring columns or the line before bear out. The accepted places
 * correct the expectation, which is kept by group of columns so that a slanted line can be
 * followed. Gaps are then filled and the ends extended, which leaves the columns with equally many
 * lines. The steps share the tracker's state and depend on this order.
 */
#include "pdf417/deblur/row_line_tracking.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numeric>

namespace matrixcore::pdf417 {
namespace {

constexpr int kUnknown = -1;

// Without the smallest and the largest value.
float MeanOfInner(std::vector<float> values) {
    // Needs at least three values, since two would make the divisor 0. The callers pass four or
    // more.
    std::sort(values.begin(), values.end());
    return std::accumulate(values.begin() + 1, values.end() - 1, 0.0f) / (values.size() - 2);
}

class LineTracker {
public:
    // A pitch of 12 gives a tolerance of 2 rows between level edges and a window of 7 to either
    // side of the expected place. Edges and start are held by reference and must outlive the
    // tracker.
    LineTracker(const ColumnEdges& edges, const TrackingStart& start)
        : mEdges(edges),
          mStart(start),
          mColumns(static_cast<int>(edges.size())),
          mTolerance(static_cast<int>(0.1f * start.pitch + 1)),
          mWindow(static_cast<int>(0.5f * start.pitch + 1)),
          mNext(edges.size()),
          mMatches(edges.size(), kUnknown),
          mLines(edges.size(), std::vector<int>(start.mostLines, kUnknown)) {
        const int groups = static_cast<int>(start.seeds.size());
        // Rounded up so that column / mGroupSize stays below the number of groups: 10 columns in 3
        // groups make 4, 4 and 2.
        mGroupSize = (mColumns + groups - 1) / groups;
        for (int seed : start.seeds) mGroups.push_back({seed});
    }

    // Gaps are filled while the columns still have mostLines entries, as the index check there
    // assumes. The tail that tracking did not reach is cut off after that.
    ColumnEdges Track() {
        if (!FindFirstLine()) return {};
        AcceptMatches(0);
        const int lines = FollowLines();
        FillGridGaps();
        for (std::vector<int>& column : mLines) column.resize(lines);
        ExtrapolateColumnLines();
        return std::move(mLines);
    }

private:
    struct Group {
        int expected;
        int sum = 0, count = 0;  // of the edges accepted for the line
    };
    Group& GroupOf(int column) { return mGroups[column / mGroupSize]; }

    // Takes the first unused edge strictly inside the window: an expected place of 100 and a
    // window of 7 allow 94 to 106. The cursor moves past edges above the window and past the one
    // taken, so an edge serves at most one line and lines must be asked for from top to bottom.
    int MatchLine() {
        int matched = 0;
        for (int column = 0; column < mColumns; ++column) {
            const std::vector<int>& edges = mEdges[column];
            size_t& next = mNext[column];
            const int expected = GroupOf(column).expected;
            while (next < edges.size() && edges[next] <= expected - mWindow) ++next;
            const bool isMatched = next < edges.size() && edges[next] < expected + mWindow;
            mMatches[column] = isMatched ? edges[next++] : kUnknown;
            matched += isMatched;
        }
        return matched;
    }

    // Moves the expected places down by a pitch until some column matches, then gives all groups
    // the mean of the matches. Fails once no window can reach the lowest edge.
    bool FindFirstLine() {
        int lowest = 0;
        for (const std::vector<int>& edges : mEdges) lowest = std::max(lowest, edges.empty() ? 0 : edges.back());
        const auto isBelowAll = [&](const Group& group) { return group.expected - mWindow >= lowest; };
        while (MatchLine() == 0) {
            if (std::all_of(mGroups.begin(), mGroups.end(), isBelowAll)) return false;
            for (Group& group : mGroups) group.expected += mStart.pitch;
            std::fill(mNext.begin(), mNext.end(), 0);
        }
        int sum = 0, count = 0;
        for (int match : mMatches) {
            if (match == kUnknown) continue;
            sum += match;
            ++count;
        }
        for (Group& group : mGroups) group.expected = sum / count;
        return true;
    }

    int FollowLines() {
        const int mostUnmatched =
            mStart.hasBothPatterns ? mColumns - 1 : static_cast<int>(mColumns - 0.2f * mColumns - 1);
        for (int line = 1; line < mStart.mostLines; ++line) {
            // Must come before MatchLine, which overwrites the matches of the line before.
            for (size_t i = 0; i < mGroups.size(); ++i) ExpectNextLine(static_cast<int>(i));
            if (mColumns - MatchLine() < mostUnmatched) {
                AcceptMatches(line);
            } else if (line >= mStart.mostLines * 0.5f - 2) {
                return line;
            }
        }
        return mStart.mostLines;
    }

    // Accepted edges at 100 and 101 with a pitch of 8 give 109. Without accepted edges, four or
    // more raw matches pull the old expectation halfway towards them; fewer are ignored and the
    // old place moves on by a pitch.
    void ExpectNextLine(int index) {
        Group& group = mGroups[index];
        if (group.count > 0) {
            group.expected = static_cast<int>(float(group.sum) / group.count + 0.5f + mStart.pitch);
        } else {
            std::vector<float> matches;
            for (int column = index * mGroupSize; column < std::min((index + 1) * mGroupSize, mColumns); ++column) {
                if (mMatches[column] != kUnknown) matches.push_back(static_cast<float>(mMatches[column]));
            }
            const float place = matches.size() < 4 ? static_cast<float>(group.expected)
                                                   : (MeanOfInner(matches) + group.expected + 1) / 2;
            group.expected = static_cast<int>(place + mStart.pitch);
        }
        group.sum = group.count = 0;
    }

    bool AreLevel(int a, int b) const { return std::abs(mMatches[a] - mMatches[b]) <= mTolerance; }
    // A pitch below the line before.
    bool FollowsLine(int column, int line) const {
        if (line == 0 || mLines[column][line - 1] == kUnknown) return false;
        return std::abs(std::abs(mMatches[column] - mLines[column][line - 1]) - mStart.pitch) <= mTolerance;
    }
    void Accept(int column, int line) {
        mLines[column][line] = mMatches[column];
        GroupOf(column).sum += mMatches[column];
        ++GroupOf(column).count;
    }
    int FindMatchedFrom(int column) const {
        while (column < mColumns && mMatches[column] == kUnknown) ++column;
        return column;
    }

    // Three matches on one level begin a stretch of the line, which others on its level join.
    void AcceptMatches(int line) {
        // Once a column is accepted, the next match joins if it is level with it or a pitch below
        // its own edge in the line before. A refused match starts the test of three again from the
        // column before it. With a tolerance of 2, matches 50 51 50 58 accept the first three at
        // once.
        int first = 0, cursor = 0;
        while (first < mColumns - 2 && cursor < mColumns) {
            if (mLines[cursor][line] != kUnknown) {
                const int next = FindMatchedFrom(cursor + 1);
                if (next >= mColumns) break;
                if (AreLevel(cursor, next) || FollowsLine(next, line)) Accept(next, line);
                first = cursor;
                cursor = next;
                continue;
            }
            const int a = FindMatchedFrom(first), b = FindMatchedFrom(a + 1), c = FindMatchedFrom(b + 1);
            if (c >= mColumns) break;
            const bool areLevel = AreLevel(a, b) && AreLevel(b, c);
            for (int column : {a, b, c}) {
                // The first of the three may be accepted already; adding it again would count it
                // twice in the mean of its group.
                if (mLines[column][line] == kUnknown && (areLevel || FollowsLine(column, line))) Accept(column, line);
            }
            first = b;
            cursor = c;
        }
        FillFromNeighbourColumns(line);
    }

    // Picks up matches level with an accepted column one or two places away. One sweep goes right
    // and looks left, the other the reverse, so a filled column helps the next. These edges stay
    // out of the group's sum and do not shift the next expectation.
    void FillFromNeighbourColumns(int line) {
        const auto joins = [&](int column, int neighbour) {
            return neighbour >= 0 && neighbour < mColumns && mLines[neighbour][line] != kUnknown &&
                   std::abs(mLines[neighbour][line] - mMatches[column]) <= mTolerance;
        };
        for (int step : {-1, 1}) {
            for (int i = 1; i < mColumns; ++i) {
                const int column = step < 0 ? i : mColumns - 1 - i;
                if (mLines[column][line] != kUnknown || mMatches[column] == kUnknown) continue;
                if (joins(column, column + step) || joins(column, column + 2 * step)) {
                    mLines[column][line] = mMatches[column];
                }
            }
        }
    }

    // From lines above and below, else from columns beside it.
    void FillGridGaps() {
        // Read from a copy so that a filled place does not spread into further gaps.
        const ColumnEdges found = mLines;
        const auto at = [&](int column, int line) {
            const bool isInside = column >= 0 && column < mColumns && line >= 0 && line < mStart.mostLines;
            return isInside ? found[column][line] : kUnknown;
        };
        for (int column = 0; column < mColumns; ++column) {
            for (int line = 0; line < mStart.mostLines; ++line) {
                int& place = mLines[column][line];
                if (place != kUnknown) continue;
                const int above = at(column, line - 1), below = at(column, line + 1);
                const int left = at(column - 1, line), right = at(column + 1, line);
                if (above != kUnknown && below != kUnknown) {
                    place = (above + below) / 2;
                } else if (left != kUnknown && right != kUnknown) {
                    place = (left + right) / 2;
                } else {
                    // As unknown is -1, the maximum picks the side that is known, or stays
                    // unknown.
                    place = std::max(left, right);
                }
            }
        }
    }

    // One known line is enough to fill a whole column, so a column that still begins with unknown
    // has none. It is copied from the right if possible, else from the left.
    void ExtrapolateColumnLines() {
        for (std::vector<int>& column : mLines) ExtrapolateColumn(column);
        const auto isEmpty = [](const std::vector<int>& column) { return column.empty() || column[0] == kUnknown; };
        for (int i = mColumns - 2; i >= 0; --i) {
            if (isEmpty(mLines[i])) mLines[i] = mLines[i + 1];
        }
        for (int i = 1; i < mColumns; ++i) {
            if (isEmpty(mLines[i])) mLines[i] = mLines[i - 1];
        }
    }
    // Gaps between known lines are interpolated: 100, two unknown, 130 gives 110 and 120. Beyond
    // the known lines the pitch continues, held inside the picture.
    void ExtrapolateColumn(std::vector<int>& column) const {
        const int count = static_cast<int>(column.size());
        int previous = -1;
        for (int i = 0; i < count; ++i) {
            if (column[i] == kUnknown) continue;
            for (int k = previous + 1; k < i; ++k) {
                column[k] = previous < 0
                                ? std::max(column[i] - (i - k) * mStart.pitch, 0)
                                : static_cast<int>(
                                      column[previous] +
                                      float(k - previous) * (column[i] - column[previous]) / (i - previous) + 0.5f);
            }
            previous = i;
        }
        if (previous < 0) return;
        for (int i = previous + 1; i < count; ++i) {
            column[i] = std::min(column[previous] + (i - previous) * mStart.pitch, mStart.imageRows - 1);
        }
    }

    const ColumnEdges& mEdges;
    const TrackingStart& mStart;
    const int mColumns, mTolerance, mWindow;
    int mGroupSize = 1;
    std::vector<Group> mGroups;
    std::vector<size_t> mNext;  // edge to look at, by column
    std::vector<int> mMatches;  // edge that may belong to the line
    ColumnEdges mLines;
};

}  // namespace

ColumnEdges TrackRowLines(const ColumnEdges& edges, const TrackingStart& start) {
    // Without seeds the group size would divide by 0, and a pitch below 1 would stop the search
    // for the first line from moving down.
    if (edges.empty() || start.seeds.empty() || start.mostLines < 1 || start.pitch < 1) return {};
    return LineTracker(edges, start).Track();
}

// Uses the first and last line of a column, so inner lines have no influence. Gives 0 if a column
// has fewer than two lines.
float EstimateRowHeight(const ColumnEdges& lines) {
    constexpr size_t kFewColumns = 5;
    std::vector<float> heights;
    for (const std::vector<int>& column : lines) {
        if (column.size() < 2) return 0;
        heights.push_back(float(column.back() - column.front()) / (column.size() - 1));
    }
    if (heights.empty()) return 0;
    if (heights.size() >= kFewColumns) return MeanOfInner(std::move(heights));
    return std::accumulate(heights.begin(), heights.end(), 0.0f) / heights.size();
}

}  // namespace matrixcore::pdf417
