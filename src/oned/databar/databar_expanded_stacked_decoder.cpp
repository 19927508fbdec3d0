/*
 * Decodes GS1 DataBar Expanded Stacked symbols by reading each printed row by itself and joining
 * the results into one sequence of units. DecodePass groups the scan rows into printed rows, has
 * ReadSymbolRow merge and vote on each group, then joins the saved sequences and decodes them as
 * one. Members such as mRows and mUnitSequence are reused from row to row, so their contents are
 * set aside before the next row starts. The groups in mSymbolRows also give the outline of the
 * result and the height of the bit matrix.
 */
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <iterator>
#include <tuple>
#include <utility>

#include "oned/characters/unit_list.h"
#include "oned/databar/databar_rows.h"
#include "oned/databar/databar_segment_assembly.h"
#include "oned/databar/databar_values.h"
#include "oned/oned_decoder.h"
#include "oned/results/databar_sides.h"
#include "oned/results/result_corners.h"
#include "oned/rows/end_records.h"
#include "oned/rows/fine_units.h"
#include "oned/sequence/row_collection.h"
#include "pipeline/geometry_helpers.h"

namespace orvane::lvx {
namespace {

// A pair is a character, a finder and a character: 8 + 5 + 8 = 21 elements and 17 + 15 + 17 = 49
// modules.
constexpr int kElementsOfPair = 21, kModulesOfPair = 49;

bool HasBothFinders(const LVXOnedRowDecoder& row) { return row.mStartUnit >= 0 && row.mStopUnit >= 0; }

int MidY(const LVXOnedRowDecoder& row) { return (row.mStartPoint.y + row.mEndPoint.y) / 2; }

}  // namespace

LVXDataBarExpandedStackedDecoder::LVXDataBarExpandedStackedDecoder(ScanSource source, const LinearRequest& request)
    : LVXDatabarExpandedDecoder(std::move(source), request) {
    mScanWindowStart = 1000;
    mScanWindowEnd = 9000;
}

// Gives an empty result as soon as the printed rows can't be planned, one of them can't be read or
// the joined sequence is incomplete. Fewer than two printed rows are refused as well.
OVRef<matrixcore::Result> LVXDataBarExpandedStackedDecoder::DecodePass(bool reverse, bool keepRows) {
    mRowSequences.clear();
    PlanScanRows();
    PrepareScanRows(reverse, keepRows);
    GroupSymbolRows(reverse);
    if (!PlanSymbolRows(reverse) || mSymbolRows.size() < 2) return {};

    Rows rows;
    for (int i = 0; i < static_cast<int>(mSymbolRows.size()); ++i) {
        if (!ReadSymbolRow(i, reverse)) return {};
        rows.insert(rows.end(), mRows.begin(), mRows.end());
        mRowSequences.push_back(mUnitSequence);
        SeedUnitSequence();
    }
    JoinRowSequences(mRowSequences);
    TakeRows(mSymbolRows.front(), rows);
    RefineVotedSequence();
    if (!IsSequenceComplete()) return {};
    MeasureScanLength();
    return DecodeRowPatterns(reverse);
}

// Merges the scan rows of one printed row into mUnitSequence and votes on its patterns. It drops
// lines from mSymbolRows[row], and for the last row it overwrites mPairsPerRow, so the last row
// has to be read after the others.
bool LVXDataBarExpandedStackedDecoder::ReadSymbolRow(int row, bool reverse) {
    constexpr size_t kUnitsOfPair = 3;
    const bool isLast = row == static_cast<int>(mSymbolRows.size()) - 1;
    Rows& scanRows = mSymbolRows[row];
    if (isLast) mPairsPerRow = mLastRowPairs;
    // No value occurs twice in a finder sequence, so in a row of two or more pairs a line with the
    // same value at both ends is dropped. With one pair the same finder serves as both ends, and
    // such lines must stay.
    if (mPairsPerRow >= 2) {
        std::erase_if(scanRows, [this](const OVRef<LVXOnedRowDecoder>& line) {
            return HasBothFinders(*line) && mUnits[line->mStartUnit].mCandidates[0].mAuxValue ==
                                                mUnits[line->mStopUnit].mCandidates[0].mAuxValue;
        });
    }
    if (scanRows.empty()) return false;
    // A last row that reaches beyond the row before it on both sides is no separate printed row:
    // scan rows 30 to 70 around 40 to 60 are refused.
    if (isLast && row > 0) {
        const Rows& previous = mSymbolRows[row - 1];
        if (scanRows.front()->mRowNumber < previous.front()->mRowNumber &&
            scanRows.back()->mRowNumber > previous.back()->mRowNumber) {
            return false;
        }
    }

    ForgetEnds();
    TakeRows(scanRows);
    UpdateAverageRowSpan(mIsRowTurned[row] != reverse);
    SortRowGroups();
    std::stable_partition(mScanRows.begin(), mScanRows.end(),
                          [](const OVRef<LVXOnedRowDecoder>& line) { return HasBothFinders(*line); });
    for (const OVRef<LVXOnedRowDecoder>& line : mScanRows) line->mEndStates[0] = line->mEndStates[3] = kUnreadEnd;
    MergeRowResults(reverse);
    // A full row has three units for each pair, so with 4 pairs fewer than 12 units are a failure.
    // The last row may pass with less.
    if (!isLast && mUnitSequence.size() < kUnitsOfPair * mPairsPerRow) return false;
    VoteCandidatePatterns();
    if (row == 0) {
        // Gaps count like finders here, and WidthsToBitMatrix takes the sum as the number of pairs
        // in a full row.
        mFirstRowFinders =
            static_cast<int>(std::count_if(mUnitSequence.begin(), mUnitSequence.end(), [this](int index) {
                const OnedUnit& unit = mUnits[index];
                return unit.mKind == OUK_GAP || unit.mCandidates[0].mElementCount == kFinderElements;
            }));
    }
    return !IsStopRequested() && !IsTimeUp(mHints);
}

std::pair<int, int> LVXDataBarExpandedStackedDecoder::PairStartStopPatterns(int direction) {
    // What a character and the guard are wide, as a share of the span of the finders, by the number of pairs.
    static constexpr float kMarginRatios[] = {0,     1.2f,  0.3f,  0.2f,   0.12f, 0.09f,
                                              0.07f, 0.06f, 0.05f, 0.045f, 0.04f, 0.035f};
    std::pair<int, int> anchors = LVXOnedDecoder::PairStartStopPatterns(direction);
    // The only finder of the row is both its start and its stop, so both ends must refer to the
    // same unit.
    if (mPairsPerRow == 1) {
        anchors.second = anchors.first;
        mEnds[3].ShareUnitOf(mEnds[0]);
    }
    // The table is indexed by the number of pairs and ends at 11. For two pairs the finders span
    // 15 + 2 * 17 + 15 = 64 modules, and a character with its guard takes 17 + 2 = 19, about 0.3
    // of that.
    const bool isKnown = mPairsPerRow >= 1 && mPairsPerRow < static_cast<int>(std::size(kMarginRatios));
    if (anchors.first >= 0 && anchors.second >= 0 && isKnown) {
        NormalizeRowGeometry(kMarginRatios[mPairsPerRow], anchors);
    }
    return anchors;
}

// Rescales the elements outside the finders so that the margin fills the fine units before
// mScanWindowStart and behind mScanWindowEnd. The margin is measured on one model row that shows
// both anchors; without such a row nothing changes.
void LVXDataBarExpandedStackedDecoder::NormalizeRowGeometry(float ratio, const std::pair<int, int>& anchors) {
    constexpr int kCharacter = kDataBarCharacterElements, kManyRows = 5;
    const auto valueOf = [this](int unit) { return mUnits[unit].mCandidates[0].mAuxValue; };
    const auto model = std::find_if(mRows.begin(), mRows.end(), [&](const OVRef<LVXOnedRowDecoder>& row) {
        return HasBothFinders(*row) && valueOf(row->mStartUnit) == valueOf(anchors.first) &&
               valueOf(row->mStopUnit) == valueOf(anchors.second);
    });
    if (model == mRows.end()) return;
    const int span = std::abs((*model)->mElements[mUnits[(*model)->mStopUnit].mLastElement].endX -
                              (*model)->mElements[mUnits[(*model)->mStartUnit].mFirstElement].startX);
    // A span of 640 with ratio 0.3 gives a margin of 192, and an element of length 10 before the
    // left finder then becomes 10 * 1000 / 192, about 52 fine units.
    const int margin = static_cast<int>(std::lround(span * ratio));
    if (margin < 1) return;

    for (size_t i = mRowCursor >= kManyRows ? mRowCursor : 0; i < mRows.size(); ++i) {
        LVXOnedRowDecoder& row = *mRows[i];
        Elements& elements = row.mElements;
        const int last = static_cast<int>(elements.size()) - 1;
        const int left = row.mStartUnit >= 0 ? mUnits[row.mStartUnit].mFirstElement : -1;
        const int right = row.mStopUnit >= 0 ? mUnits[row.mStopUnit].mLastElement : -1;
        // At least a character, and as far as the margin reaches.
        const auto reachFrom = [&](int finder, int end, int step) {
            int reached = end;
            for (int distance = kCharacter; finder >= 0 && step * (end - finder) >= distance; ++distance) {
                reached = finder + step * distance;
                if (std::abs(elements[reached].startX - elements[finder].startX) >= margin) break;
            }
            return reached;
        };
        const int first = reachFrom(left, 0, -1), end = reachFrom(right, last, 1);
        // Works outward from the finder, each element placed against its inner neighbour: lengths
        // of 52 and 104 start at 999 - 52 = 947 and 947 - 104 = 843. Starts are held at 0 when the
        // elements overrun the margin.
        for (int k = left - 1; k >= first; --k) {
            elements[k].finerLength = ScaleRounded(elements[k].length, mScanWindowStart, margin);
            const int next = k == left - 1 ? mScanWindowStart - 1 : elements[k + 1].finerStart;
            elements[k].finerStart = std::max(next - elements[k].finerLength, 0);
        }
        for (int k = right + 1; right >= 0 && k <= end; ++k) {
            elements[k].finerLength = ScaleRounded(elements[k].length, kFineRowLength - mScanWindowEnd, margin);
            elements[k].finerStart = k == right + 1 ? mScanWindowEnd + 1 : FineEnd(elements[k - 1]);
        }
        // The row starts again with one gap over the whole reach, into which the finders it has
        // are inserted.
        row.mUnitList.clear();
        if (end <= first) continue;
        row.mUnitList.push_back(AddGap(*this, first, end));
        for (int finder : {row.mStartUnit, row.mStopUnit}) {
            if (finder >= 0) row.InsertUnit(this, finder);
        }
    }
}

namespace {

// Where the printed rows at the upper and lower end of the code begin and end.
class StackHeight {
public:
    StackHeight(LVXOnedDecoderBase& decoder, bool reversed) : mDecoder(decoder), mReversed(reversed) {
        const OVQuadPoints& vertices = decoder.mSource.area->GetVertices();
        std::tie(mTop, mBottom) = std::minmax({vertices[0].y, vertices[1].y, vertices[2].y, vertices[3].y});
    }

    // The uppermost scan row with finders, and from there up as far as the rows have as many elements.
    int FindTop(const LVXOnedDecoderBase::Rows& rows) const {
        const auto row = std::find_if(rows.begin(), rows.end(), [this](const OVRef<LVXOnedRowDecoder>& candidate) {
            return HasBothFinders(*candidate) && (mReversed || BeginsSymbol(*candidate));
        });
        if (row == rows.end()) return mTop;
        // The rows must run from top to bottom: the row before this one bounds the search above.
        // The first row has no such bound and gives its own middle.
        return row == rows.begin() ? MidY(**row) : Extend(**row, MidY(**(row - 1)), MidY(**row), 1);
    }
    int FindBottom(const LVXOnedDecoderBase::Rows& rows) const {
        const auto row = std::find_if(rows.rbegin(), rows.rend(), [](const OVRef<LVXOnedRowDecoder>& candidate) {
            return HasBothFinders(*candidate);
        });
        if (row == rows.rend()) return mBottom;
        return row == rows.rbegin() ? MidY(**row) : Extend(**row, MidY(**row), MidY(**(row - 1)), -1);
    }

private:
    // With the first finder, and room for the character before it.
    bool BeginsSymbol(const LVXOnedRowDecoder& row) const {
        const OnedUnit& finder = mDecoder.mUnits[row.mStartUnit];
        return finder.mCandidates[0].mSymbolValue == 0 && finder.mFirstElement >= kDataBarCharacterElements;
    }
    int Extend(const LVXOnedRowDecoder& row, int from, int to, int direction) const {
        const int elements = static_cast<int>(row.mElements.size());
        const int y = FindRowWithElementCount(mDecoder, from, to, direction, elements, mReversed);
        return y != 0 ? y : MidY(row);
    }

    LVXOnedDecoderBase& mDecoder;
    bool mReversed;
    int mTop, mBottom;  // of the code area
};

// Moves the line out of the code for as long as it crosses the same bars.
OV_LineSegmentEnhanced MoveOntoEdge(const LVXOnedDecoderBase& decoder, const OV_LineSegmentEnhanced& line) {
    constexpr float kCountTolerance = 0.25f;
    constexpr int kLeastStep = 2;
    const OVQuadEdges& edges = decoder.mSource.area->GetEdges();
    const int size = static_cast<int>(edges[0].GetMidPoint().DistanceTo(edges[1].GetMidPoint()));
    const int leastStep = std::min(static_cast<int>(std::lround(0.05 * size)), kLeastStep);
    SlidingLine sliding(decoder.mSource.image.get(), line, kCountTolerance);
    sliding.SlideOut(LSTD_LEFT, static_cast<int>(std::lround(0.4 * size)), leastStep, *decoder.mSource.area);
    return sliding.GetLine();
}

}  // namespace

void LVXDataBarExpandedStackedDecoder::LocateResultCorners(OVQuadPoints& corners, int, bool reversed, bool) {
    if (!mSource.area || mSymbolRows.empty()) return;
    // The last printed row may be shorter.
    Rows wholeRows;
    for (size_t i = 0; i == 0 || i + 1 < mSymbolRows.size(); ++i) {
        wholeRows.insert(wholeRows.end(), mSymbolRows[i].begin(), mSymbolRows[i].end());
    }
    const DataBarSides sides(*this, wholeRows);
    const StackHeight height(*this, reversed);
    // In a reversed symbol the last printed row is the upper one in the image.
    const int top = height.FindTop(reversed ? mSymbolRows.back() : mSymbolRows.front());
    const int bottom = height.FindBottom(reversed ? mSymbolRows.front() : mSymbolRows.back());
    const int left = sides.left.GetMidPoint().x, right = sides.right.GetMidPoint().x;
    // The two lines run in opposite directions, so that the left side, to which MoveOntoEdge
    // slides, faces out of the code for both.
    const OV_LineSegmentEnhanced upper = MoveOntoEdge(*this, {{left, top}, {right, top}});
    const OV_LineSegmentEnhanced lower = MoveOntoEdge(*this, {{right, bottom}, {left, bottom}});
    OVQuadPoints outline{upper.GetStartPoint(), upper.GetEndPoint(), lower.GetStartPoint(), lower.GetEndPoint()};
    IntersectLineSegments(upper, sides.left, outline[0]);
    IntersectLineSegments(upper, sides.right, outline[1]);
    IntersectLineSegments(lower, sides.right, outline[2]);
    IntersectLineSegments(lower, sides.left, outline[3]);
    corners = InReadingOrder(outline, reversed);
}

// Draws each printed row one pixel high with a pixel for each module, so 2 rows of 2 pairs give 98
// by 2. A shorter last row leaves the pixels behind it unset.
OVRef<matrixcore::BitMatrix> LVXDataBarExpandedStackedDecoder::WidthsToBitMatrix(const std::vector<int>& moduleCounts) {
    const int rows = static_cast<int>(mSymbolRows.size()), pairs = mFirstRowFinders;
    const int count = static_cast<int>(moduleCounts.size()), rowElements = kElementsOfPair * pairs;
    // The last row needs at least one element: with 2 rows of 2 pairs, 42 elements are too few,
    // while 63 leave it 21.
    if (rows < 1 || pairs < 1 || count <= (rows - 1) * rowElements) return {};
    const auto width = static_cast<uint64_t>(kModulesOfPair * pairs);
    auto matrix = MakeOVRefOfObject<matrixcore::BitMatrix>(width, static_cast<uint64_t>(rows));
    bool isBar = false, wasTurned = false;
    for (int row = 0; row < rows; ++row) {
        const int first = row * rowElements, end = row == rows - 1 ? count : first + rowElements;
        const bool isTurned = pairs % 2 == 0 && row % 2 == 1 && (row < rows - 1 || mLastRowPairs % 2 == 0);
        // An even number of pairs has an even number of elements, 42 for 2, so a row that starts
        // with a space when read forwards starts with a bar when read backwards. The colour is
        // flipped on entering a turned row and again on leaving it.
        if (isTurned || wasTurned) isBar = !isBar;
        wasTurned = isTurned;
        uint64_t x = 0;
        for (int i = first; i < end; ++i, isBar = !isBar) {
            const int modules = moduleCounts[isTurned ? end - 1 - (i - first) : i];
            for (int module = 0; module < modules && x < width; ++module, ++x) {
                if (isBar) matrix->set(x, static_cast<uint64_t>(row));
            }
        }
    }
    return matrix;
}

bool LVXDataBarExpandedStackedDecoder::AssembleSegments(bool reverse) {
    return AssembleStackedSegments(*this, mSymbolRows, mRowSequences, reverse);
}

}  // namespace orvane::lvx
