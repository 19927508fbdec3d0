/*
 * Rates how well groups of scan rows stand for the printed rows of a code and keeps the best
 * grouping in mGroupInfo, with heights in percent of the code area. AssembleSegmentRows does the
 * rating, either of given groups or of groups found by likeness, and writes nothing unless the
 * score beats the one on record. Its callers fill in the finder details only after it has
 * succeeded. Two further helpers search an area for a row of a known length and match units across
 * rows at the ends of a code.
 */
#include "oned/databar/databar_segment_assembly.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <iterator>
#include <numeric>

#include "oned/characters/element_pattern.h"
#include "oned/oned_decoder_base.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

using Rows = LVXOnedDecoderBase::Rows;

// Where the rows of a code area lie across it.
struct HeightSpan {
    explicit HeightSpan(const LVX_CodeArea& area) {
        const OVQuadEdges& edges = area.GetEdges();
        const int tolerance = MathUtils::round(4 * std::max(area.moduleSize, 0.0f));
        OVPoint_<int> a = edges[0].GetMidPoint(), b = edges[2].GetMidPoint();
        // Edges 0 and 2 at nearly the same height, less than four modules apart, lie beside each
        // other and not one above the other. The other pair then gives top and bottom.
        if (std::abs(a.y - b.y) < tolerance) {
            a = edges[1].GetMidPoint();
            b = edges[3].GetMidPoint();
        }
        top = std::min(a.y, b.y);
        bottom = std::max(a.y, b.y);
        // The distance between the midpoints, which exceeds bottom - top when the area is slanted.
        height = MathUtils::round(static_cast<float>(a.DistanceTo(b)));
    }
    // With top 100, bottom 300 and height 200, row 150 gives 25. A row beyond the area is replaced
    // by the limit that the caller names. The height must not be 0, which AssembleSegmentRows
    // checks first.
    uint8_t ToPercent(int y, int outside) const {
        if (y < top || y > bottom) y = outside;
        return static_cast<uint8_t>(std::clamp(MathUtils::round(100.0f * (y - top) / height), 0, 100));
    }
    int top, bottom, height;
};

struct FinderCount {
    int finders = 0, meanScore = 0;
};

// Of the row that shows the most finders.
FinderCount CountFinders(const OnedUnits& units, const Rows& rows) {
    FinderCount best;
    for (const OVRef<LVXOnedRowDecoder>& row : rows) {
        int finders = 0, scores = 0;
        for (int unit : row->mUnitList) {
            // Finders are told from characters by the number of elements in their best candidate.
            if (units[unit].mCandidates[0].mElementCount != kFinderElements) continue;
            ++finders;
            scores += units[unit].mScore;
        }
        // Of rows with equally many finders the first one stays. As the best count starts at 0,
        // the division is reached only with at least one finder.
        if (finders > best.finders) best = {finders, scores / finders};
    }
    return best;
}

int CountRows(const std::vector<Rows>& groups) {
    return std::accumulate(groups.begin(), groups.end(), 0,
                           [](int sum, const Rows& rows) { return sum + static_cast<int>(rows.size()); });
}

}  // namespace

bool LVXOnedDecoderBase::AssembleSegments(bool reverse) {
    if ((mBarcodeFormat & BF_ONED) || mBarcodeFormat == BF_MATRIX_25 || mBarcodeFormat == BF_GS1_DATABAR_LIMITED ||
        mBarcodeFormat == BF_PHARMACODE_ONE_TRACK) {
        return false;
    }
    // All rows together are taken as one printed row.
    std::vector<Rows> groups{mRows};
    if (!AssembleSegmentRows(groups, false)) return false;
    DataBarRowRecord& row = mGroupInfo.rows[0];
    mGroupInfo.format = static_cast<int>(mBarcodeFormat);
    // The single row covers the full height, so the limits measured from the scan rows are
    // replaced.
    row.top = 0;
    row.bottom = 100;
    MeasureFinderElements(mUnitSequence, mRows, row);
    if (reverse) MirrorSegmentRecords(row);
    return true;
}

bool LVXOnedDecoderBase::AssembleSegmentRows(std::vector<Rows>& groups, bool regroup) {
    constexpr int kBestScore = 100;
    const LVX_CodeArea* area = mSource.area;
    if (!area) return false;
    // Must come before the groups are counted, because regrouping adds to them.
    int score = regroup ? RegroupRowsBySimilarity(*this, groups) : ScoreSegmentGroups(*this, groups);
    const int count = static_cast<int>(groups.size()), knownRows = area->dataBar.rowCount;
    if (count < 1 || count > static_cast<int>(std::size(mGroupInfo.rows))) return false;
    // Scan rows count extra when the number of printed rows fits what is known of the area: a
    // score of 60 with 25 scan rows becomes 85. The limit of 100 is applied afterwards.
    if (knownRows >= 2 && count >= 2 && count <= knownRows) score += CountRows(groups);
    score = std::min(score, kBestScore);
    const bool isAnyThin = std::any_of(groups.begin(), groups.end(), [](const Rows& rows) { return rows.size() < 2; });
    const HeightSpan span(*area);
    // An equal score doesn't replace the earlier record. Refusing groups of fewer than two rows
    // also makes front and back below valid.
    if (score <= mGroupInfo.bestScore || isAnyThin || span.height <= 0) return false;

    mGroupInfo.bestScore = score;
    mGroupInfo.rowCount = 0;
    for (const Rows& rows : groups) {
        DataBarRowRecord& record = mGroupInfo.rows[mGroupInfo.rowCount++];
        record = {};
        record.top = span.ToPercent(rows.front()->mRowNumber, span.top);
        record.bottom = span.ToPercent(rows.back()->mRowNumber, span.bottom);
    }
    return true;
}

int ScoreSegmentGroups(const LVXOnedDecoderBase& decoder, const std::vector<Rows>& groups) {
    constexpr int kWeights[] = {0, 5, 10, 15, 50, 55, 60, 65, 80, 90, 95, 100};  // by number of finders
    constexpr int kManyRows = 10, kScoreOfManyRows = 10;
    const bool isStacked = decoder.mBarcodeFormat == BF_GS1_DATABAR_EXPANDED_STACKED;
    // A stacked symbol with just one printed row can't be right, so it scores nothing.
    if (groups.empty() || (groups.size() == 1 && isStacked)) return 0;
    int finders = 0, scores = 0;
    for (const Rows& rows : groups) {
        const FinderCount count = CountFinders(decoder.mUnits, rows);
        finders += count.finders;
        scores += count.meanScore;
    }
    const int weight = kWeights[std::min(finders, static_cast<int>(std::size(kWeights)) - 1)];
    // The quality of the finders counts four times as much as their number. Two groups with two
    // finders each and mean scores of 90 and 80 give 0.2 * 50 + 0.8 * 85 = 78; with more than ten
    // scan rows in a stacked symbol it is 88. The sum can pass 100, which AssembleSegmentRows cuts
    // off.
    const int score = static_cast<int>(0.2 * weight + 0.8 * (scores / static_cast<int>(groups.size())));
    return isStacked && CountRows(groups) > kManyRows ? score + kScoreOfManyRows : score;
}

// Appends to the groups without clearing them. Groups that were added stay there even when the
// answer is 0.
int RegroupRowsBySimilarity(const LVXOnedDecoderBase& decoder, std::vector<Rows>& groups) {
    constexpr int kLeastRows = 3, kAlike = 76;
    constexpr size_t kLeastRowsOfGroup = 4;
    const LVX_CodeArea* area = decoder.mSource.area;
    if (!area || decoder.mRowsByPosition.size() < 2) return 0;
    const auto [top, bottom] = std::minmax({area->GetEdges()[0].GetMidPoint().y, area->GetEdges()[2].GetMidPoint().y});
    const auto isInside = [top = top, bottom = bottom](const OVRef<LVXOnedRowDecoder>& row) {
        return row->mRowNumber >= top && row->mRowNumber <= bottom;
    };
    const auto first = std::find_if(decoder.mRowsByPosition.begin(), decoder.mRowsByPosition.end(), isInside);
    // The base of the reverse iterator is one past the last row inside. If no row is inside, the
    // difference below isn't positive and the search ends there.
    const auto end = std::find_if(decoder.mRowsByPosition.rbegin(), decoder.mRowsByPosition.rend(), isInside).base();
    if (end - first < kLeastRows) return 0;

    // Rows of one printed row look like its first one.
    std::vector<std::pair<Rows, int>> found;  // with the sum of their likenesses
    ElementPattern seed;
    for (auto row = first; row != end; ++row) {
        const ElementPattern pattern((*row)->mElements);
        // Each row is held against the first row of its group, not against its neighbour, so small
        // changes can't add up unnoticed. The very first row gets 0 and thereby opens a group.
        const int score = found.empty() ? 0 : seed.CompareTo(pattern);
        if (score < kAlike) {
            found.emplace_back();
            seed = pattern;
        } else {
            found.back().second += score;
        }
        found.back().first.push_back(*row);
    }
    int scores = 0;
    for (const auto& [rows, likeness] : found) {
        if (rows.size() < kLeastRowsOfGroup) continue;
        // The first row has no likeness of its own, hence one less: five rows with a sum of 340
        // give 85. Groups of fewer than four rows were skipped, so the divisor is at least 3.
        scores += likeness / static_cast<int>(rows.size() - 1);
        groups.push_back(rows);
    }
    return groups.size() < 2 ? 0 : std::min(100, scores / static_cast<int>(groups.size()));
}

// Turns the contents of each finder but leaves the finders in their order. The index of the widest
// element is counted from the other end to go with the reversed positions.
void MirrorSegmentRecords(DataBarRowRecord& row) {
    for (int i = 0; i < row.finderCount && i < static_cast<int>(std::size(row.finders)); ++i) {
        DataBarFinderRecord& finder = row.finders[i];
        std::reverse(std::begin(finder.positions), std::end(finder.positions));
        finder.widest = static_cast<uint8_t>(kFinderElements - 1 - finder.widest);
    }
}

int FindRowWithElementCount(LVXOnedDecoderBase& decoder, int from, int to, int direction, int expectedCount,
                            bool reverse) {
    constexpr int kLeastStep = 3, kLargeStep = 10;
    const int distance = to - from;
    int step = std::max(static_cast<int>(std::lround(distance / 16.0)), kLeastStep);
    // Large steps are refined at most twice: a distance of 320 goes from 20 to 10 and stops, 800
    // goes from 50 over 25 to 12.
    for (int parts = 32; parts <= 64 && step > kLargeStep; parts *= 2) step = std::max(distance / parts, kLeastStep);
    if (direction != 1 && direction != -1) return 0;

    const int start = direction == 1 ? from : to;
    // Begins one step inside the range and never tests its far end.
    for (int y = start + direction * step; direction == 1 ? y < to : y > from; y += direction * step) {
        const OVRef<LVXOnedRowDecoder> row = MakeRowDecoderAlongLine(&decoder, y, reverse);
        const double count = static_cast<double>(row->mElements.size());
        // Allows less than a tenth either way: 42 to 50 elements when 46 are expected.
        if (count > 0.9 * expectedCount && count < 1.1 * expectedCount) {
            // The middle of the row as it was really laid, which can differ from y on a slanted
            // line.
            return (row->mStartPoint.y + row->mEndPoint.y) >> 1;
        }
    }
    return 0;
}

bool LVXOnedDecoderBase::MatchExpandedRowUnits(OnedPositionRecord& first, OnedPositionRecord& last) {
    if (first.unit == -1 && last.unit == -1) return false;
    std::vector<std::pair<int, int>> firstUnits, lastUnits;  // row, unit
    for (int i = 0; i < static_cast<int>(mRows.size()); ++i) {
        std::pair<int, int> units{-1, -1};
        FillSegmentValues(*mRows[i], first, last, units);
        if (units.first >= 0) firstUnits.emplace_back(i, units.first);
        // A unit that already stands for the first position doesn't count for the last one as
        // well.
        if (units.second >= 0 && units.second != units.first) lastUnits.emplace_back(i, units.second);
    }
    if (firstUnits.empty() && lastUnits.empty()) return false;
    const int firstMatch = MatchUnitsAcrossRows(first, firstUnits), lastMatch = MatchUnitsAcrossRows(last, lastUnits);

    // Beyond the outermost characters there is nothing left to find.
    if (firstMatch > 0) {
        const bool isInner = first.direction == 1;
        // The four slots run from left to right: outside and inside of the first position, then
        // inside and outside of the last.
        mMatchedEndUnits[isInner ? 1 : 0] = firstMatch;
        if (!isInner) DropOuterGap(true);
    }
    if (lastMatch > 0) {
        const bool isOuter = last.direction == 1;
        mMatchedEndUnits[isOuter ? 3 : 2] = lastMatch;
        if (isOuter) DropOuterGap(false);
    }
    return firstMatch > 0 || lastMatch > 0;
}

}  // namespace orvane::lvx
