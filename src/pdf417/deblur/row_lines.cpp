/*
 * Finds the lines between rows from grey values alone, without a known row count. In each column
 * the change from one image row to the next forms a profile, whose peaks become edges. The usual
 * distance between edges gives the pitch, which the later steps need: edges are added where the
 * symbol runs into the picture's border, close ones are merged, and the tracker joins them across
 * the columns. A stop request, or a result too poor to use, ends in a grid without lines.
 */
#include "pdf417/deblur/row_lines.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>

#include "pdf417/deblur/row_line_tracking.h"

namespace matrixcore::pdf417 {
namespace {

class RowEdgeSearch {
public:
    // mBottom is at most the last image row, so reading row y + 1 for a y below it stays inside
    // the picture.
    RowEdgeSearch(const SymbolPicture& picture, const std::vector<int>& boundaries, int margin, int reach)
        : mPicture(picture), mImage(*picture.image), mBoundaries(boundaries), mReach(reach) {
        const auto& c = picture.corners;
        const int last = mImage.GetRows() - 1;
        mTop = std::clamp(static_cast<int>(std::min(c[0].y, c[1].y)) - margin, 0, last);
        mBottom = std::clamp(static_cast<int>(std::max(c[2].y, c[3].y)) + margin, 0, last);
    }

    // Must succeed before the other steps, which rely on mPitch. Edges count from mTop while they
    // are verified and become image rows afterwards. Fails when there are too few rows for one
    // smoothing window, on a stop request, or without a usable pitch.
    bool Find() {
        const int rows = mBottom - mTop;
        if (rows < 2 * mReach + 1) return false;
        for (int column = 0; column < CountColumns(); ++column) {
            if (mPicture.IsStopped()) return false;
            const std::vector<float> profile = SmoothChanges(MeasureChanges(column));
            mEdges.push_back(FindProfilePeaks(profile, ChooseThreshold(profile), mReach));
            VerifyColumnEdges(column);
            for (int& edge : mEdges.back()) edge += mTop;
        }
        return EstimateEdgePitch();
    }

    void CompleteEdges() {
        if (mTop == 0 || mBottom == mImage.GetRows() - 1) AddBorderEdges();
        for (std::vector<int>& edges : mEdges) MergeCloseEdges(edges);
    }

    // 400 rows at a pitch of 10 allow 44 lines. Seeds lie on the upper side of the symbol at the
    // middle of each group's share of the width: with upper corners at rows 20 and 60, two groups
    // start at 30 and 50.
    ColumnEdges Track() const {
        TrackingStart start{mPitch, (mBottom - mTop) / mPitch + 4, {}, mPicture.HasBothPatterns(), mImage.GetRows()};
        const int span = mBoundaries.back() - mBoundaries.front(), columns = CountColumns();
        const int groups = start.mostLines >= 45 && columns >= 15 && span > 125 * mPitch ? 3
                           : start.mostLines >= 15 && columns >= 8 && span > 85 * mPitch ? 2
                                                                                         : 1;
        const float left = mPicture.corners[0].y, right = mPicture.corners[1].y;
        for (int k = 0; k < groups; ++k) {
            start.seeds.push_back(static_cast<int>((right - left) * (2 * k + 1) / (2 * groups) + left));
        }
        return TrackRowLines(mEdges, start);
    }

private:
    int CountColumns() const { return static_cast<int>(mBoundaries.size()) - 1; }

    // Mean change from each row to the next one.
    std::vector<float> MeasureChanges(int column) const {
        const int x0 = mBoundaries[column], x1 = mBoundaries[column + 1];
        std::vector<float> changes;
        for (int y = mTop; y < mBottom; ++y) {
            const uint8_t *pixels = mImage.ptr(y), *next = mImage.ptr(y + 1);
            int sum = 0;
            for (int x = x0; x < x1; ++x) sum += std::abs(next[x] - pixels[x]);
            changes.push_back(static_cast<float>(sum) / std::max(x1 - x0, 1));
        }
        return changes;
    }
    std::vector<float> SmoothChanges(const std::vector<float>& changes) const {  // the middle counts twice
        std::vector<float> smooth(changes.size());
        // Places within mReach of an end lack a full window and stay 0. With a reach of 1, changes
        // 4, 8, 0 give (4 + 16 + 0) / 4 = 5 in the middle.
        for (size_t i = mReach; i + mReach < changes.size(); ++i) {
            float sum = changes[i];
            for (size_t j = i - mReach; j <= i + mReach; ++j) sum += changes[j];
            smooth[i] = sum / (2 * mReach + 2);
        }
        return smooth;
    }

    // By the spread of the changes.
    static float ChooseThreshold(const std::vector<float>& profile) {
        // The spread runs from the 10th to the 90th percentile, or from the 5th to the 95th when a
        // long profile is sampled; 700 values are read in steps of 2. A spread of 5 gives 0.6 * (5
        // - 20) + 15 = 6.
        constexpr size_t kMostSamples = 600;
        const size_t step = profile.size() <= kMostSamples ? 1 : profile.size() / kMostSamples + 1;
        const float share = step == 1 ? 0.1f : 0.05f;
        std::vector<float> sorted;
        for (size_t i = 0; i < profile.size(); i += step) sorted.push_back(profile[i]);
        std::sort(sorted.begin(), sorted.end());
        const float spread = sorted[static_cast<size_t>((1 - share) * sorted.size())] -
                             sorted[static_cast<size_t>(share * sorted.size())];
        if (spread < 0.1f) return 3;
        if (spread <= 10) return 0.6f * (spread - 20) + 15;
        if (spread <= 20) return 0.8f * spread;
        return spread <= 30 ? 0.7f * (spread - 10) + 8 : 0.6f * (spread - 20) + 15;
    }

    // Compares the rows just above and just below an edge and drops the edge if their differences
    // add up to less than 2. The margins left out at both sides mean that an interval under three
    // pixels wide keeps no edge.
    void VerifyColumnEdges(int column) {
        const int x0 = mBoundaries[column], x1 = mBoundaries[column + 1],
                  inset = static_cast<int>(0.1f * (x1 - x0) + 1);
        std::erase_if(mEdges.back(), [&](int edge) {
            const int above = mTop + edge - 1, below = std::min(mTop + edge + 1, mImage.GetRows() - 1);
            const uint8_t *before = mImage.ptr(above), *behind = mImage.ptr(below);
            int sum = 0;
            for (int x = x0 + inset; x < x1 - inset; ++x) sum += std::abs(behind[x] - before[x]);
            return sum < 2;
        });
    }

    // From the usual distances between edges, without those of edges that were found twice.
    bool EstimateEdgePitch() {
        constexpr int kLeastPitch = 3;
        constexpr size_t kFew = 20, kTooFew = 10;
        std::vector<int> distances;
        for (const std::vector<int>& edges : mEdges) {
            for (size_t i = 1; i < edges.size(); ++i) distances.push_back(edges[i] - edges[i - 1]);
        }
        const size_t count = distances.size();
        if (count < kTooFew || (count < kFew && distances.back() - distances.front() > 1)) return false;
        std::sort(distances.begin(), distances.end());
        const int median = distances[count / 2];
        const auto firstAbove = [&](int limit) {
            return size_t(std::upper_bound(distances.begin(), distances.end(), limit) - distances.begin());
        };
        // Distances up to half the median are taken as doubles, and the pitch is the middle of the
        // rest. Sorted distances 2 2 2 9 10 11 11 12 12 12 have the median 11, three doubles and
        // at first the pitch 11.
        const size_t first = firstAbove(median / 2);
        mPitch = distances[(first + count) / 2];
        // Many doubles also pull the median down. If they are over a fifth and the pitch did not
        // move, the middle of the larger distances replaces it, which is 12 in that example.
        if (5 * first > count && mPitch == median) {
            const size_t larger = firstAbove(mPitch);
            mPitch = distances[((larger < count ? larger : first) + count) / 2];
        }
        return mPitch >= kLeastPitch;
    }

    // Bars and spaces show as a difference of at least 51 between the 20th and the 80th percentile
    // of the row's grey values. A row outside the picture counts as having none.
    bool RowHasContrast(int y, int column) const {
        constexpr int kLeastContrast = 51;
        const int x0 = mBoundaries[column], x1 = std::min(mBoundaries[column + 1], mImage.GetCols() - 1);
        if (y < 0 || y >= mImage.GetRows() || x1 - x0 < 2) return false;
        std::vector<uint8_t> pixels(mImage.ptr(y) + x0, mImage.ptr(y) + x1);
        std::sort(pixels.begin(), pixels.end());
        return pixels[static_cast<size_t>(0.8f * pixels.size())] - pixels[static_cast<size_t>(0.2f * pixels.size())] >=
               kLeastContrast;
    }

    // Where the symbol ends on the border of the picture there is no paper to make an edge.
    void AddBorderEdges() {
        const auto& c = mPicture.corners;
        // lineAt divides by the horizontal extent of these two sides.
        if (std::abs(c[1].x - c[0].x) < 0.1f || std::abs(c[2].x - c[3].x) < 0.1f) return;
        const auto lineAt = [](const OVPoint_<float>& a, const OVPoint_<float>& b, int x) {
            return static_cast<int>(a.y + (b.y - a.y) * (x - a.x) / (b.x - a.x) + 0.5f);
        };
        // At a pitch of 10 the new edge must be 5 to 15 rows from the nearest one found.
        const auto isARowAway = [this](int distance) { return 2 * distance >= mPitch && distance <= 1.5f * mPitch; };
        for (int column = 0; column < CountColumns(); ++column) {
            std::vector<int>& edges = mEdges[column];
            if (edges.empty()) continue;
            const int x = mBoundaries[column], top = lineAt(c[0], c[1], x), bottom = lineAt(c[3], c[2], x);
            const int inset = static_cast<int>((mBoundaries[column + 1] - x) / 34.0f);
            if (mTop == 0 && isARowAway(edges.front() - top) &&
                (RowHasContrast(top, column) || RowHasContrast(top + inset, column))) {
                edges.insert(edges.begin(), top);
            }
            if (mBottom == mImage.GetRows() - 1 && isARowAway(bottom - edges.back()) &&
                (RowHasContrast(bottom, column) || RowHasContrast(bottom - inset, column))) {
                edges.push_back(bottom);
            }
        }
    }

    // The same index is tried again after a merge, so a run shrinks step by step: at a pitch of
    // 10, 40 43 44 becomes 41 44 and then 42.
    void MergeCloseEdges(std::vector<int>& edges) const {
        for (size_t i = 1; i < edges.size();) {
            if (edges[i] - edges[i - 1] >= mPitch / 2) {
                ++i;
                continue;
            }
            edges[i - 1] = (edges[i - 1] + edges[i]) / 2;
            edges.erase(edges.begin() + i);
        }
    }

    const SymbolPicture& mPicture;
    const OVMatrix& mImage;
    const std::vector<int>& mBoundaries;
    const int mReach;
    int mTop, mBottom;  // of what is looked at
    ColumnEdges mEdges;
    int mPitch = 0;
};

}  // namespace

// Goes from one turning point to the next and reports a peak once the profile has risen and fallen
// by a third of the threshold; smaller wobbles are passed over. Threshold 9 and reach 1 turn 0 0 9
// 1 0 0 0 0 into the single edge 3: index 2 is the change from row 2 to row 3, and the lower row
// is reported.
std::vector<int> FindProfilePeaks(const std::vector<float>& profile, float threshold, int reach) {
    const float change = threshold / 3;
    const int end = static_cast<int>(profile.size()) - reach - 2;
    std::vector<int> edges;
    int anchor = reach, candidate = reach + 1, i = reach + 1;
    if (i >= end) return edges;
    for (; i < end; ++i) {
        const float rise = profile[candidate] - profile[anchor], fall = profile[candidate] - profile[i + 1];
        // A negative product means that the profile still runs in the same direction, so the
        // turning point moves along.
        if (std::abs(rise) < change || rise * fall < 0) {
            candidate = i + 1;
        } else if (std::abs(fall) >= change) {
            if (rise > 0) {
                const auto first = profile.begin();
                edges.push_back(static_cast<int>(std::max_element(first + anchor, first + i + 1) - first) + 1);
            }
            anchor = candidate;
            candidate = i + 1;
        }
    }
    // A rise that is still open at the end counts as an edge too.
    const int last = candidate < i && profile[i] > profile[candidate] ? i : candidate;
    if (profile[last] > change + profile[anchor]) edges.push_back(last + 1);
    return edges;
}

// Four lines enclose three rows, the fewest accepted. The tracker gets no means to notice a stop
// request, so the picture is asked again afterwards. Lines arrive by column and are stored by
// line, with y alone filled in.
RowLineGrid EstimateRowLines(const SymbolPicture& picture, const std::vector<int>& boundaries, int margin,
                             bool isEnlarged) {
    constexpr size_t kLeastLines = 4;
    constexpr float kLeastHeight = 3;
    const int columns = static_cast<int>(boundaries.size()) - 1;
    const RowLineGrid nothing(0, columns);
    RowEdgeSearch search(picture, boundaries, margin, isEnlarged ? 2 : 1);
    if (!search.Find()) return nothing;
    search.CompleteEdges();
    const ColumnEdges lines = search.Track();
    if (picture.IsStopped() || lines.empty() || lines[0].size() < kLeastLines || lines[0][0] < 0) return nothing;
    if (EstimateRowHeight(lines) < kLeastHeight) return nothing;
    RowLineGrid grid(static_cast<int>(lines[0].size()), columns);
    for (int line = 0; line < grid.GetLineCount(); ++line) {
        for (int column = 0; column < columns; ++column) grid.At(line, column).y = lines[column][line];
    }
    return grid;
}

}  // namespace matrixcore::pdf417
