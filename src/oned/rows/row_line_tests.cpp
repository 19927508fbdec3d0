/*
 * Tests where lines and rows lie, and measures the finders of a DataBar code. IsLineMostlyBar
 * walks the pixels between two points of the source image, while HasVerticalRowPair compares the
 * end points of two row groups without looking at the image. MeasureFinderElements goes from the
 * units of a sequence to the rows: FindFinder looks for the same finder in a row, and
 * MeasureFinder writes the places of its elements into the caller's record. The decoder's units
 * and rows are only read here.
 */
#include <algorithm>
#include <cmath>
#include <iterator>

#include "oned/characters/element_structure.h"
#include "oned/oned_decoder_base.h"
#include "oned/rows/bar_pixels.h"
#include "pipeline/pixel_walk.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
bool LVXOnedDecoderBase::IsLineMostlyBar(OVPoint_<int> a, OVPoint_<int> b, bool skipEdgePixels) const {
    constexpr float kLargestSpaceShare = 0.1f;
    const OVMatrix& image = *mSource.image;
    const int length = std::max(std::abs(b.x - a.x), std::abs(b.y - a.y)) + 1;
    // Rounded down: a line of 25 pixels may hold 2 spaces, one of fewer than 10 none.
    const int mostSpaces = static_cast<int>(kLargestSpaceShare * float(length));
    int spaces = 0;
    // Most lines lie inside the image, where no pixel needs a check of its own.
    if (!skipEdgePixels && image.isValidPoint(a) && image.isValidPoint(b)) {
        const uint8_t* const pixels = image.ptr(0);
        const ptrdiff_t step = image.GetStep();
        WalkPixels(a, b, true, [&](int x, int y) {
            spaces += pixels[y * step + x] != 255;
            // The count never falls, so the answer is settled at the first space too many.
            return spaces <= mostSpaces;
        });
        return spaces <= mostSpaces;
    }
    int previous = a.x;  // column
    WalkPixels(a, b, true, [&](int x, int y) {
        // A bar of a pixel or two wanders beside the line without being interrupted.
        const auto continues = [&](int column) {
            // previous is the line's own column one pixel earlier. Where the line steps from
            // column 10 to 11, a bar in 10 continues it, but one in 12 is two columns away and
            // doesn't. Where the line keeps its column, both sides count.
            return IsBarPixel(image, column, y) && std::abs(column - previous) < 2;
        };
        // The first pixel has none before it to continue from, so it counts as a space unless it
        // is bar itself.
        const bool isFirst = x == a.x && y == a.y;
        const bool isBar =
            IsBarPixel(image, x, y) || (skipEdgePixels && !isFirst && (continues(x - 1) || continues(x + 1)));
        spaces += !isBar;
        previous = x;
        return spaces <= mostSpaces;
    });
    return spaces <= mostSpaces;
}

bool LVXOnedDecoderBase::HasVerticalRowPair(const RowGroup& a, const RowGroup& b, int endIndex) const {
    constexpr int kLargestTilt = 3;  // degrees
    const auto isWhole = [](const RowGroupEntry& entry) { return HoldsWholeCharacters(*entry.row); };
    const auto endOf = [endIndex](const RowGroupEntry& entry) {
        return endIndex == 0 ? entry.row->mStartPoint : entry.row->mEndPoint;
    };
    for (const RowGroupEntry& first : a) {
        if (!isWhole(first)) continue;
        for (const RowGroupEntry& second : b) {
            if (!isWhole(second)) continue;
            const int angle = OV_LineSegmentEnhanced(endOf(first), endOf(second)).GetAngle(360);
            // Modulo 180 the order of the two points doesn't matter: 88 and 268 degrees are both 2
            // off the vertical.
            if (std::abs(angle % 180 - 90) <= kLargestTilt) return true;
        }
    }
    return false;
}

namespace {

// The unit of a row that holds the finder, else null.
const OnedUnit* FindFinder(const LVXOnedDecoderBase& decoder, const LVXOnedRowDecoder& row, int finder) {
    for (int index : row.mUnitList) {
        const OnedPattern& pattern = decoder.mUnits[index].mCandidates[0];
        if (pattern.mElementCount == kFinderElements && pattern.mAuxValue == finder) return &decoder.mUnits[index];
    }
    return nullptr;
}

// Positions are percentages of the code's width from its left side.
void MeasureFinder(const LVXOnedRowDecoder& row, const OnedUnit& finder, int left, int width,
                   DataBarFinderRecord& record) {
    int widest = 0;
    for (int i = 0; i < kFinderElements && finder.mFirstElement + i <= finder.mLastElement; ++i) {
        const SegmentInfo& element = row.mElements[finder.mFirstElement + i];
        const int centre = (element.startX + element.endX) / 2;
        const int percent = width > 0 ? MathUtils::round(100.0f * (centre - left) / width) : 0;
        // A centre may lie beyond the measured sides, hence the clamp. With left at 40 and a width
        // of 200, a centre at 90 gives 25.
        record.positions[i] = static_cast<uint8_t>(std::clamp(percent, 0, 100));
        if (element.length <= widest) continue;
        widest = element.length;
        record.widest = static_cast<uint8_t>(i);
    }
}

}  // namespace

void LVXOnedDecoderBase::MeasureFinderElements(const std::vector<int>& unitSequence, const Rows& rows,
                                               DataBarRowRecord& out) {
    const OVQuadEdges& edges = mSource.area->GetEdges();
    const OVPoint_<int> right = edges[1].GetMidPoint(), left = edges[3].GetMidPoint();
    const int width = MathUtils::round(left.DistanceTo(right));
    for (int index : unitSequence) {
        const OnedPattern& pattern = mUnits[index].mCandidates[0];
        if (pattern.mElementCount != kFinderElements || pattern.mAuxValue < 0) continue;
        if (out.finderCount >= std::size(out.finders)) return;
        // The slot is taken before the rows are searched, so a finder that no row holds still gets
        // a record, with nothing measured in it, and the records keep the order of the sequence.
        DataBarFinderRecord& record = out.finders[out.finderCount++];
        record = {};
        for (const OVRef<LVXOnedRowDecoder>& row : rows) {
            const OnedUnit* finder = FindFinder(*this, *row, pattern.mAuxValue);
            if (!finder) continue;
            MeasureFinder(*row, *finder, std::min(left.x, right.x), width, record);
            break;
        }
    }
}

}  // namespace orvane::lvx
