/*
 * Records where the elements of each recognised finder lie across the code and which of them is
 * the widest. MeasureFinderElements goes through the unit sequence, opens a record in `out` for
 * each finder and measures it in the first row that has it; FindFinder looks it up there and
 * MeasureFinder fills the record.
 */
#include <algorithm>
#include <iterator>

#include "oned/oned_decoder_base.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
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
    // A unit may end early; the positions behind its last element then stay as the caller cleared
    // them.
    for (int i = 0; i < kFinderElements && finder.mFirstElement + i <= finder.mLastElement; ++i) {
        const SegmentInfo& element = row.mElements[finder.mFirstElement + i];
        const int centre = (element.startX + element.endX) / 2;
        const int percent = width > 0 ? MathUtils::round(100.0f * (centre - left) / width) : 0;
        record.positions[i] = static_cast<uint8_t>(std::clamp(percent, 0, 100));
        // Of equally long elements the first counts.
        if (element.length <= widest) continue;
        widest = element.length;
        record.widest = static_cast<uint8_t>(i);
    }
}

}  // namespace

void LVXOnedDecoderBase::MeasureFinderElements(const std::vector<int>& unitSequence, const Rows& rows,
                                               DataBarRowRecord& out) {
    const OVQuadEdges& edges = mSource.area->GetEdges();
    // The smaller x of these two middles serves as the left side below, so it doesn't matter which
    // edge lies there.
    const OVPoint_<int> right = edges[1].GetMidPoint(), left = edges[3].GetMidPoint();
    const int width = MathUtils::round(left.DistanceTo(right));
    for (int index : unitSequence) {
        const OnedPattern& pattern = mUnits[index].mCandidates[0];
        if (pattern.mElementCount != kFinderElements || pattern.mAuxValue < 0) continue;
        // A full record array ends the work; further finders are dropped.
        if (out.finderCount >= std::size(out.finders)) return;
        DataBarFinderRecord& record = out.finders[out.finderCount++];
        // Cleared before the search, as the record counts even when no row holds the finder.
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
