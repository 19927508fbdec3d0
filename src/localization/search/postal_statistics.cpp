/*
 * Groups bars by votes. A crowded cell of the spatial index supplies candidates, a histogram of
 * angles picks those of one direction, and a histogram of their places across that direction keeps
 * those in one band, which are then sorted. Blocks and contour lines take the same path with
 * thresholds of their own. Both work on the bar table and index of the base class, where a bar is
 * known by its position. A group that is returned stays counted there until it is erased.
 */
#include "localization/search/postal_statistics.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "pipeline/corner_measures.h"
#include "platform/base/angles.h"

namespace orvane::lvx {
namespace {

constexpr int kHalfTurn = 180;
constexpr int kFewestInBand = 10;

int Wrapped(int degrees) { return (degrees % kHalfTurn + kHalfTurn) % kHalfTurn; }

// Bins across a direction, from one corner of the box around all bars.
class Projection {
public:
    // Points on one line of the direction, with y growing down, share a place. The cosine loses
    // its sign and mIsSteep picks the edge to measure from instead, so no point of the box gets a
    // negative place. This needs a direction of 0..179 and at least one point.
    Projection(int direction, const std::vector<OVPoint_<int>>& points, float binWidth)
        : mIsSteep(direction > 90),
          mCosine(std::fabs(std::cos(ToRadians(direction)))),
          mSine(std::sin(ToRadians(direction))),
          mBinWidth(binWidth) {
        const PointBounds<int> box(points);
        mLow = {box.left, box.top};
        mHigh = {box.right, box.bottom};
        // The farthest corner sets the number of bins. A box 100 wide at direction 90 has an
        // extent of 100, and bins of 2 make 51, the last one for place 100 itself.
        const double extent = (mHigh.y - mLow.y) * mCosine + (mHigh.x - mLow.x) * mSine;
        mCounts.resize(static_cast<size_t>(static_cast<float>(static_cast<int>(extent + 0.5)) / mBinWidth + 1));
    }

    double Project(const OVPoint_<int>& p) const {
        return (mIsSteep ? p.y - mLow.y : mHigh.y - p.y) * mCosine + (p.x - mLow.x) * mSine;
    }
    std::pair<int, int> GetBins(double from, double to) const {
        const auto toBin = [this](double place) {
            const auto bin = static_cast<int>(static_cast<float>(static_cast<int>(place)) / mBinWidth);
            return std::clamp(bin, 0, static_cast<int>(mCounts.size()) - 1);
        };
        // std::minmax answers with references to temporaries. The declared return type copies them
        // in time; with auto they would dangle.
        return std::minmax(toBin(from), toBin(to));
    }
    void Count(const std::pair<int, int>& bins) {
        for (int bin = bins.first; bin <= bins.second; ++bin) ++mCounts[bin];
    }

    // Around the fullest bin; false when it holds too few bars.
    bool FindBand(int& first, int& last) const {
        const auto peak = std::max_element(mCounts.begin(), mCounts.end());
        if (*peak < kFewestInBand) return false;
        // Neighbours join while they hold more than a quarter of the peak. For a peak of 30 the
        // limit 7.5 is cut to 7, so a bin of 8 still belongs to the band.
        const int least = static_cast<int>(std::max(2.0, 0.25 * *peak));
        first = last = static_cast<int>(peak - mCounts.begin());
        while (first > 0 && mCounts[first - 1] > least) --first;
        while (last + 1 < static_cast<int>(mCounts.size()) && mCounts[last + 1] > least) ++last;
        return true;
    }

private:
    const bool mIsSteep;
    const double mCosine, mSine;
    const float mBinWidth;
    OVPoint_<int> mLow, mHigh;
    std::vector<int> mCounts;
};

// Bars of one direction fill a few neighbouring degrees.
bool HasDominantAngle(const std::array<int, kHalfTurn>& counts, int peak, size_t total) {
    int near = 0;
    // Nine degrees are added up, across the wrap as well: around 178 they are 174 to 179 and 0 to
    // 2.
    for (int offset = -4; offset <= 4; ++offset) near += counts[Wrapped(peak + offset)];
    return near >= 0.6 * static_cast<double>(total);
}

}  // namespace

void PostalStatistics::Erase(const std::vector<int>& bars) {
    for (const int index : bars) {
        PostalBar& bar = mBars[index];
        // A bar may be named again by a later call or an overlapping region. The flag keeps it
        // from leaving the index counts twice.
        if (bar.isErased) continue;
        bar.isErased = true;
        mIndex.EraseGivenPolygonsCountInfo(bar.centre);
    }
}

void PostalStatistics::EraseInRegion(const OVQuadPoints& region) {
    std::vector<OVPoint_<int>> cells;
    // Bars go by index cell: their own centres are not compared with the region.
    OV_Quad(region).GetAllPixels(cells, PIXELATE_INSIDE, mIndex.GetBlockExponent(), mWidth, mHeight);
    for (const OVPoint_<int>& cell : cells) Erase(mIndex.GetPolygonIndexSetInBlock(0, cell.y, cell.x));
}

std::vector<int> PostalStatistics::GetDensestCell(int leastCount, PolygonBlock& cell) {
    if (!mIndex.GetMinBlockWithGivenNumOfPolygons(leastCount, cell)) return {};
    std::vector<int> members = mIndex.GetPolygonIndexSetInBlock(cell.level, cell.row, cell.column);
    std::erase_if(members, [this](int index) { return mBars[index].isErased; });
    return members;
}

int PostalStatistics::RefineDirection(const std::vector<int>& bars, int reference) const {
    constexpr int kMostDeviation = 15;
    std::array<int, 2 * kMostDeviation + 1> counts{};
    for (size_t i = 0; i < bars.size(); ++i) {
        for (size_t j = i + 1; j < bars.size(); ++j) {
            const PostalBar &a = mBars[bars[i]], &b = mBars[bars[j]];
            const float ratio = a.length / b.length;
            // The negated test also skips 0 / 0, which is not a number, so two bars without length
            // cast no vote.
            if (!(ratio >= 0.9f && ratio <= 1.1f)) continue;
            int deviation = OV_LineSegmentEnhanced(a.centre, b.centre).GetAngle(kHalfTurn) - reference;
            if (std::abs(kHalfTurn - deviation) < std::abs(deviation)) deviation = kHalfTurn - deviation;
            if (std::abs(deviation) <= kMostDeviation) ++counts[deviation + kMostDeviation];
        }
    }
    const auto peak = std::max_element(counts.begin(), counts.end());
    // The slots stand for -15 to 15: with reference 90, a peak in slot 18 gives 93. Without votes
    // the reference comes back unchanged.
    return *peak == 0 ? reference : Wrapped(reference + static_cast<int>(peak - counts.begin()) - kMostDeviation);
}

// A position in mBars also serves as the number for GetBarBlock and the index, so the linear
// blocks have to come first: after 40 of them, small block 0 is bar 40. The contours are held by
// reference and must outlive this object.
PostalBlockStatistics::PostalBlockStatistics(const OVContourImg& contours)
    : PostalStatistics(contours.GetWidth(), contours.GetHeight(), 4), mContours(contours) {
    for (const std::vector<CodeConnBlock>* blocks : {&contours.linearPdf417Blocks, &contours.smallBlocks}) {
        for (const CodeConnBlock& block : *blocks) {
            mBars.push_back({block.centre, Wrapped(block.angle), static_cast<float>(block.longSide)});
        }
    }
    mIndex.InsertBlocksToSpatialIndex(contours.linearPdf417Blocks, 1, &contours.smallBlocks);
}

bool PostalBlockStatistics::NextBlockGroup(BarBlockGroup& group) {
    constexpr int kFewestInCell = 15, kMostTurn = 10;
    PolygonBlock cell;
    std::vector<int> blocks = GetDensestCell(kFewestInCell, cell);
    if (blocks.empty()) return false;
    const std::vector<int> all = blocks;
    std::array<int, kHalfTurn> counts{};
    for (const int block : blocks) ++counts[mBars[block].angle];
    const int angle = static_cast<int>(std::max_element(counts.begin(), counts.end()) - counts.begin());
    if (HasDominantAngle(counts, angle, blocks.size())) {
        std::erase_if(blocks, [&](int block) {
            const int turn = std::abs(mBars[block].angle - angle);
            // Angles wrap at 180: 178 and 3 differ by 175, which is not below 170, so that block
            // counts as 5 degrees away and stays.
            return turn > kMostTurn && turn < kHalfTurn - kMostTurn;
        });
        const int direction = RefineDirection(blocks, angle);
        group.blockIndices = SelectBandByProjection(direction, blocks);
        group.angleHint = OrderGroupAlongDirection((angle + 90) % kHalfTurn, group.blockIndices);
        if (group.blockIndices.size() > kFewestInBand) return true;
    }
    // The cell gave no group, so all its blocks leave the counts, those of other directions too,
    // and cannot bring the search back here.
    Erase(all);
    return false;
}

// A block counts in each bin that one of its sides covers, but is chosen by the middle bin of that
// stretch alone. So a bar that sticks out of the band at either end is kept.
std::vector<int> PostalBlockStatistics::SelectBandByProjection(int direction, const std::vector<int>& blocks) const {
    constexpr float kBinWidth = 2;
    std::vector<OVPoint_<int>> corners;
    for (const int index : blocks) {
        const OVQuadPoints& vertices = GetBarBlock(mContours, index).vertices;
        corners.insert(corners.end(), vertices.begin(), vertices.end());
    }
    if (corners.empty()) return {};
    Projection projection(direction, corners, kBinWidth);
    std::vector<int> middles;
    for (const int index : blocks) {
        const CodeConnBlock& block = GetBarBlock(mContours, index);
        const int first = block.longSidesFlag ? 1 : 0;
        const auto bins = projection.GetBins(projection.Project(block.vertices[first]),
                                             projection.Project(block.vertices[first + 1]));
        projection.Count(bins);
        middles.push_back((bins.first + bins.second) / 2);
    }
    int first, last;
    std::vector<int> selected;
    if (!projection.FindBand(first, last)) return selected;
    for (size_t i = 0; i < blocks.size(); ++i) {
        if (middles[i] >= first && middles[i] <= last) selected.push_back(blocks[i]);
    }
    return selected;
}

// Answers the way that the first bar looks, -1 for few blocks.
int PostalBlockStatistics::OrderGroupAlongDirection(int direction, std::vector<int>& blocks) const {
    if (blocks.size() < kFewestInBand) return -1;
    const CodeConnBlock& block = GetBarBlock(mContours, blocks.front());
    // The flag is read the other way round than in SelectBandByProjection: b to c is the side
    // projected there or the one opposite, and a to b, next to it, gives the sense of the order.
    const int first = block.longSidesFlag ? 0 : 1;
    const OVPoint_<int>&a = block.vertices[first], &b = block.vertices[first + 1], &c = block.vertices[first + 2];
    const double slope = direction == 90 ? 0 : std::tan(ToRadians(direction));
    const auto keyOf = [&](const OVPoint_<int>& p) {
        // Near 90 degrees the slope grows very steep; the clamp keeps the key within an int, and
        // at 90 x replaces it.
        return direction == 90 ? p.x : static_cast<int>(std::clamp(p.x * slope - p.y, -1e9, 1e9));
    };
    const bool isAscending = keyOf(a) < keyOf(b);
    std::stable_sort(blocks.begin(), blocks.end(), [&](int x, int y) {
        const int keyX = keyOf(mBars[x].centre), keyY = keyOf(mBars[y].centre);
        return isAscending ? keyX < keyY : keyX > keyY;
    });
    return (OV_LineSegmentEnhanced(b, c).GetAngle(360) + 270) % 360;
}

// A range of degrees that may run over 179.
struct PostalLineStatistics::AnglePeak {
    int peak, low, high, count;
    bool Holds(int angle) const { return low <= high ? angle >= low && angle <= high : angle >= low || angle <= high; }
};

// Bars keep the positions of their lines, so one number serves mBars, mLines and the index. The
// line vector is held by reference and must not change while groups are taken. The set needs a
// binary image.
PostalLineStatistics::PostalLineStatistics(OVImgLineSet& lineSet)
    : PostalStatistics(lineSet.GetBinaryImage()->GetCols(), lineSet.GetBinaryImage()->GetRows(), 5),
      mLines(lineSet.GetLinesVec()) {
    for (const OV_ContourLine& line : mLines) {
        mBars.push_back({line.GetMidPoint(), line.GetAngle(kHalfTurn), line.GetRealLength()});
        mIndex.InsertCentralPointOfPolygonsToSpatialIndex(mBars.back().centre, static_cast<int>(mBars.size()) - 1);
    }
}

bool PostalLineStatistics::NextLineGroup(std::vector<GroupMember>& members) {
    constexpr int kFewestInCell = 40;
    PolygonBlock cell;
    for (;;) {
        const std::vector<int> lines = GetDensestCell(kFewestInCell, cell);
        if (lines.empty()) return false;
        int angle = 0;
        const std::vector<int> group = SelectLineGroupInCell(lines, angle);
        if (!group.empty()) {
            OrderLineGroup(angle, group, members);
            return true;
        }
        // Lines outside the tried angle peaks are still counted, so without this mark the loop
        // could get the same cell for ever.
        mIndex.SetBlockExhausted(cell);
    }
}

std::vector<PostalLineStatistics::AnglePeak> PostalLineStatistics::FindAnglePeaks(const std::vector<int>& lines) const {
    constexpr int kLeastCount = 3, kSamePeak = 6;
    std::array<int, kHalfTurn> counts{};
    for (const int line : lines) ++counts[mBars[line].angle];
    std::array<bool, kHalfTurn> isTaken{};
    std::vector<AnglePeak> peaks;
    for (;;) {
        int peak = -1;
        for (int angle = 0; angle < kHalfTurn; ++angle) {
            if (!isTaken[angle] && (peak < 0 || counts[angle] >= counts[peak])) peak = angle;
        }
        if (peak < 0 || counts[peak] < kLeastCount) break;
        // A slope ends where the counts rise again, or fall to almost nothing, below half of the peak.
        const auto grow = [&](int step) {
            // Beside a peak of 20 let the counts be 12, 13, 9, 4 and 0. The rise to 13 does not
            // stop the walk, because 12 is more than half of 20. It ends on 4, which is low and
            // has nothing behind it.
            int angle = peak;
            for (int steps = 1; steps < kHalfTurn; ++steps) {
                const int next = Wrapped(angle + step);
                const bool isLow = 2 * counts[angle] <= counts[peak] || angle == peak;
                const bool ends = counts[next] > counts[angle] || 2 * counts[next] < kLeastCount;
                if (isTaken[next] || (ends && isLow)) break;
                angle = next;
            }
            return angle;
        };
        AnglePeak found{peak, grow(-1), grow(1), 0};
        for (int angle = found.low;; angle = Wrapped(angle + 1)) {
            isTaken[angle] = true;
            if (angle == found.high) break;
        }
        const auto near = std::find_if(peaks.begin(), peaks.end(), [peak](const AnglePeak& other) {
            const int distance = std::abs(other.peak - peak);
            return std::min(distance, kHalfTurn - distance) < kSamePeak;
        });
        if (near == peaks.end()) {
            peaks.push_back(found);
            continue;
        }
        // A peak close to an earlier one only widens it, each end on its own side. If 20 holds 18
        // to 22 and 25 holds 23 to 27, then 23 is no low end for 20, but 27 becomes its high.
        if (Wrapped(near->peak - found.low) <= 90 && !near->Holds(found.low)) near->low = found.low;
        if (Wrapped(found.high - near->peak) <= 90 && !near->Holds(found.high)) near->high = found.high;
    }
    for (AnglePeak& peak : peaks) {
        for (int angle = 0; angle < kHalfTurn; ++angle) peak.count += peak.Holds(angle) ? counts[angle] : 0;
    }
    return peaks;
}

std::vector<int> PostalLineStatistics::SelectLineGroupInCell(const std::vector<int>& cell, int& angle) {
    for (const AnglePeak& peak : FindAnglePeaks(cell)) {
        if (peak.count < kFewestInBand) continue;
        std::vector<int> lines;
        std::copy_if(cell.begin(), cell.end(), std::back_inserter(lines),
                     [&](int line) { return peak.Holds(mBars[line].angle); });
        const int direction = RefineDirection(lines, (peak.peak + 90) % kHalfTurn);
        std::vector<int> group = SelectLineBandByProjection(direction, lines);
        if (group.size() >= kFewestInBand) {
            angle = peak.peak;
            return group;
        }
        Erase(lines);
    }
    return {};
}

std::vector<int> PostalLineStatistics::SelectLineBandByProjection(int direction, const std::vector<int>& lines) const {
    constexpr float kBinWidth = 5;
    std::vector<OVPoint_<int>> ends;
    for (const int line : lines) {
        ends.push_back(mLines[line].GetStartPoint());
        ends.push_back(mLines[line].GetEndPoint());
    }
    if (ends.empty()) return {};
    Projection projection(direction, ends, kBinWidth);
    std::vector<std::pair<int, int>> bins;
    for (const int line : lines) {
        // The length is laid straight across the band, whatever the tilt of the line. Middle 52
        // and length 20 reach from 42 to 62, bins 8 to 12.
        const double middle = projection.Project(mBars[line].centre), half = 0.5 * mBars[line].length;
        bins.push_back(projection.GetBins(middle - half, middle + half));
        projection.Count(bins.back());
    }
    int first, last;
    std::vector<int> selected;
    if (!projection.FindBand(first, last)) return selected;
    for (size_t i = 0; i < lines.size(); ++i) {
        // Stricter than for blocks: the whole stretch must lie in the band, so a line running
        // beyond it is dropped.
        if (bins[i].first >= first && bins[i].second <= last) selected.push_back(lines[i]);
    }
    return selected;
}

// Sorts from left to right, or from bottom to top for level lines. The group must not be empty, as
// its first line is the zero of the offsets.
void PostalLineStatistics::OrderLineGroup(int angle, std::vector<int> group, std::vector<GroupMember>& members) const {
    const double slope = angle == 90 ? 0 : std::tan(ToRadians(angle));
    const auto keyOf = [&](int line) {
        const OVPoint_<int>& p = mBars[line].centre;
        return angle == 90 ? p.x : static_cast<int>(std::clamp(p.y - p.x * slope, -1e9, 1e9));
    };
    // At 45 degrees the key is y - x and falls to the right; at 135 it is y + x and rises. Turning
    // the sort round keeps left to right in both.
    const bool isDescending = angle < 90;
    std::stable_sort(group.begin(), group.end(),
                     [&](int a, int b) { return isDescending ? keyOf(a) > keyOf(b) : keyOf(a) < keyOf(b); });
    const int first = mLines[group.front()].GetAngle(360), firstKey = keyOf(group.front());
    double across = first == 90 || first == 270 ? 1 : std::fabs(std::cos(ToRadians(first)));
    // The other lines lie to the right of the first one, or above a level one. With y growing
    // down, that is the left side of a line pointing below 180 degrees, where offsets are
    // negative.
    if (first < 180) across = -across;
    members.clear();
    for (const int line : group) {
        // A difference over 270 is a small turn across the wrap: 5 and 355 agree in sense, 95 and
        // 275 do not.
        const int turn = std::abs(mLines[line].GetAngle(360) - first);
        members.push_back(
            {line, static_cast<float>(std::abs(keyOf(line) - firstKey) * across), turn < 91 || turn > 270, false, -1});
    }
}

}  // namespace orvane::lvx
