/*
 * Sizes a QR code from its timing points, predicts where its alignment patterns lie, probes those
 * places for edge lines and joins the lines that run between neighbouring patterns. The finders
 * and timing points have to be known first: finder borders stand in for patterns at the corners,
 * and the timing points give one row and one column of centres from which the others are reached.
 * The results are kept in mAlignmentPatterns as line groups by axis and slot, and linking replaces
 * these by their representatives as groups merge.
 */
#include <algorithm>
#include <cstdlib>

#include "deformation/gridfit/qr_grid.h"
#include "localization/shapes/alignment_pattern_search.h"
#include "main/lvx_img_readbarcode/qr/qr_sampler.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {

// Empty timing lists, or two of different length, end this before mModuleCount is set. A code too
// small for alignment patterns still gets its size.
void ResistDeformationQRCode::LocateAlignmentPatterns() {
    constexpr int kBesideTiming = 13;  // modules of the finder patterns, less the points at their edges
    const int count = int(mTimingPoints[0].size());
    if (count == 0 || mTimingPoints[1].size() != mTimingPoints[0].size()) return;
    mModuleCount = count + kBesideTiming;
    // 12 points give 12 + 13 = 25 modules and index (12 - 8) / 4 = 1, so the positions are read at
    // 0. 8 points give 21 modules and index 0, which ends here.
    const int versionIndex = (count - 8) / 4;
    if (versionIndex < 1) return;
    const std::vector<int>& positions = matrixcore::qrcode::AlignmentPatternPositions(versionIndex - 1);
    if (positions.empty()) return;

    mAlignmentCount = int(positions.size());
    mAlignmentPatterns.assign(positions.size() * positions.size(), {});
    const int last = mAlignmentCount - 1;
    // Column and row of the corner cells, in the order of mFinders. A corner without a finder
    // stays an ordinary cell and may be probed below.
    const OVPoint_<int> cells[4] = {{0, 0}, {last, 0}, {last, last}, {0, last}};
    for (int corner = 0; corner < 4; ++corner) {
        if (mFinders[corner].found) TakeFinderGroups(corner, Alignment(cells[corner].y, cells[corner].x));
    }
    PredictAlignmentCentres(positions);
    for (AlignPatternWithGroupIndex& cell : mAlignmentPatterns) {
        // A coordinate of -1 means that stepping along the lines never got there.
        if (cell.isOnFinder || cell.predictedCentre.x == -1 || cell.predictedCentre.y == -1) continue;
        if (mContext.IsNeedExiting()) return;
        AlignmentPatternProbe probe;
        probe.expected = cell.predictedCentre;
        ExtractContoursAndLines(probe, mContext.moduleSize, *mContext.sourceImage, mContext.binaryImage.get(),
                                mContourImage, mContext.spatialIndex.get(), &mContext.lines);
        if (!probe.hasEdgeLines) continue;
        // Slots 0 to 3 belong to axis 0 and 4 to 7 to axis 1, so slot 6 goes to groups[1][2].
        for (int slot = 0; slot < 8; ++slot) {
            const int line = probe.edgeLines[slot];
            if (line != kNone) cell.groups[slot / 4][slot % 4] = mContext.GroupOf(line);
        }
    }
}

// The borders beside the pattern's last row or column of modules towards the middle of the code.
void ResistDeformationQRCode::TakeFinderGroups(int corner, AlignPatternWithGroupIndex& cell) const {
    cell.isOnFinder = true;
    for (int axis : {0, 1}) {
        const bool isFar =
            axis == 0 ? corner == kBottomLeft || corner == kBottomRight : corner == kTopRight || corner == kBottomRight;
        // Around a centre on module 6 the slots stand for borders 5 to 8. The finder knows 5, 6
        // and 7, which fill slots 0 to 2. On the far side its borders 0, 1 and 2 fill slots 1 to
        // 3, and slot 0 would lie one module before it.
        for (int i = 0; i < 3; ++i)
            cell.groups[axis][isFar ? i + 1 : i] = mFinders[corner].groups[axis][isFar ? i : i + 5];
    }
}

// Module by module, towards smaller coordinates for negative counts; false where the lines aren't known.
bool ResistDeformationQRCode::StepAlongLines(OVPoint_<int>& place, int axis, int modules) const {
    for (int steps = std::abs(modules); steps > 0; --steps) {
        // Read again at every place, so the path bends with the lines. On failure place keeps the
        // steps already taken.
        int heading = mContext.GetOrientationAt(place, axis);
        if (heading == OrientationVectorField::kUnknown) return false;
        if (modules < 0) heading = (heading + 180) % 360;
        place = OV_LineSegmentEnhanced(place, heading, MathUtils::truncate(mContext.moduleSize)).GetEndPoint();
    }
    return true;
}

// From the timing patterns, module by module along the lines of the code.
void ResistDeformationQRCode::PredictAlignmentCentres(const std::vector<int>& positions) {
    const bool topLeft = mFinders[kTopLeft].found, topRight = mFinders[kTopRight].found,
               bottomRight = mFinders[kBottomRight].found, bottomLeft = mFinders[kBottomLeft].found;
    // The code may lie turned in the image, so the timing patterns run between whichever finders
    // were found.
    const bool isFar[2] = {
        bottomLeft && bottomRight && !(topLeft && topRight),   // the first row is the bottom one
        !bottomLeft || (!topLeft && topRight && bottomRight),  // the first column is the right one
    };
    const int count = mAlignmentCount, first = positions.front(), lastPoint = int(mTimingPoints[0].size()) - 1;
    const int firstRow = isFar[0] ? count - 1 : 0, firstColumn = isFar[1] ? count - 1 : 0;
    for (int i = 0; i < count; ++i) {
        // Points count modules from the first position. With positions 6, 22 and 38 and 32 points
        // the indices are 0, 16 and 32; the last one is beyond the list and becomes 31.
        const int point = std::clamp(positions[i] - first, 0, lastPoint);
        Alignment(firstRow, i).predictedCentre = mTimingPoints[0][point];
        Alignment(i, firstColumn).predictedCentre = mTimingPoints[1][point];
    }
    // Along the other rows the steps give the heights, along the other columns the places from left to right.
    for (int axis : {0, 1}) {
        // The line along the timing pattern is skipped because its centres are complete already.
        const int start = axis == 0 ? firstColumn : firstRow, skipped = axis == 0 ? firstRow : firstColumn;
        const int step = isFar[1 - axis] ? -1 : 1;
        for (int line = 0; line < count; ++line) {
            if (line == skipped) continue;
            const auto cellAt = [&](int i) -> AlignPatternWithGroupIndex& {
                return axis == 0 ? Alignment(line, i) : Alignment(i, line);
            };
            OVPoint_<int> place = cellAt(start).predictedCentre;
            for (int i = start + step; i >= 0 && i < count; i += step) {
                // From the far side the difference is negative, which makes StepAlongLines turn
                // round. After a break the cells beyond lack this coordinate and aren't probed.
                if (!StepAlongLines(place, axis, positions[i] - positions[i - step])) break;
                cellAt(i).predictedCentre[1 - axis] = place[1 - axis];
            }
        }
    }
}

// Going in rising order carries a group joined across one gap on into the next.
void ResistDeformationQRCode::LinkAlignmentPatternLines() {
    for (int axis : {0, 1}) {
        for (int line = 0; line < mAlignmentCount; ++line) {
            for (int i = 1; i < mAlignmentCount && !mContext.IsNeedExiting(); ++i) {
                if (axis == 0) {
                    LinkAlignmentPatterns(Alignment(line, i - 1), Alignment(line, i), axis);
                } else {
                    LinkAlignmentPatterns(Alignment(i - 1, line), Alignment(i, line), axis);
                }
            }
        }
    }
}

// Joins the lines that cross both patterns; one that was joined leads the others.
void ResistDeformationQRCode::LinkAlignmentPatterns(AlignPatternWithGroupIndex& first,
                                                    AlignPatternWithGroupIndex& second, int axis) {
    constexpr int kSlots = 4, kMostVisits = 5;
    auto &from = first.groups[axis], &to = second.groups[axis];
    // Merging leaves old indices in the cells, so they are brought up to date before each
    // comparison.
    const auto resolve = [this](int& group) { return group = mContext.Representative(group); };
    for (int slot = 0; slot < kSlots; ++slot) {
        if (resolve(from[slot]) == kNone || resolve(to[slot]) == kNone || from[slot] == to[slot]) continue;
        // The first pattern's line grows forward; if the two haven't met, the second one's grows
        // back. MostSteps bounds both loops.
        int steps = mContext.MostSteps();
        while (steps-- > 0 && mContext.groups[from[slot]].ExtendAtEnd(to[slot])) {
        }
        if (resolve(to[slot]) == from[slot]) continue;
        steps = mContext.MostSteps();
        while (steps-- > 0 && mContext.groups[to[slot]].ExtendAtStart(from[slot])) {
        }
        resolve(from[slot]);
    }
    // The first slot whose two ends share a group; without one, nothing can lead the others.
    int joined = 0;
    while (joined < kSlots && (from[joined] == kNone || resolve(from[joined]) != resolve(to[joined]))) ++joined;
    if (joined == kSlots) return;

    // For slot 1 the order is 1, 0, 1, 2, 3. The second visit puts the reference back on the
    // joined line before the walk turns to the higher slots.
    std::vector<int> visits;
    for (int slot = joined; slot >= 0; --slot) visits.push_back(slot);
    for (int slot = joined; slot < kSlots; ++slot) visits.push_back(slot);
    visits.resize(std::min<size_t>(visits.size(), kMostVisits));
    int reference = from[joined];
    for (int slot : visits) {
        if (resolve(from[slot]) == kNone || resolve(to[slot]) == kNone) continue;
        if (from[slot] != to[slot]) {
            GroupedLine& line = mContext.groups[from[slot]];
            const std::vector<OVPoint_<int>>& traced = line.endPoints;
            const OVPoint_<int> start = traced.size() > 1 ? traced[traced.size() - 2] : line.LastPoint();
            line.ExtendTowards(start, mContext.groups[to[slot]].FirstPoint(), to[slot],
                               mContext.Representative(reference), kNone, kNone);
            resolve(to[slot]);
        }
        // Each line leads the next one visited; a slot without lines leaves the reference as it
        // was.
        reference = from[slot];
    }
}

}  // namespace orvane::lvx
