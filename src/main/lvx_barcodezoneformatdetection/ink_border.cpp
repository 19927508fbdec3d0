/*
 * Finds the border of ink beside an edge by reading a band across it into one 64-bit word per
 * sampled place, so that the search becomes counting and masking bits. The constructor samples the
 * places and removes specks, FindTops() looks for an offset that is nearly free of ink, and
 * GetTops() takes the highest ink bit inside of it. FindOutermostInk() turns these offsets back
 * into image points.
 */
#include "main/lvx_barcodezoneformatdetection/ink_border.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <vector>

#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

// The outermost ink at one place of the edge: pixels outward.
struct InkTop {
    int place, offset;
};

// Which pixels across the edge are ink, one bit each, the innermost first. Offsets count in steps.
class InkAcrossEdge {
public:
    InkAcrossEdge(const OVMatrix& image, const OV_LineSegment& edge, const InkBorderSearch& search) {
        constexpr int kMostPlaces = 256, kLargestReach = 31;
        // Side codes 0 and 1 look along y, 2 and 3 along x; the odd ones go outward to larger
        // coordinates.
        const int axis = search.sideCode < 2 ? 1 : 0, outward = search.sideCode & 1 ? 1 : -1;
        const OV_LineSegmentEnhanced line(edge.GetStartPoint(), edge.GetEndPoint());
        // Keeps the number of places bounded: a length of 600 gives a step of 3 and about 200
        // places.
        mPlaceStep = line.GetPixelLength() / kMostPlaces + 1;
        line.Pixelate(mPixels, 0, mPlaceStep);
        const int alongExtent = std::abs(edge.GetEndPoint()[1 - axis] - edge.GetStartPoint()[1 - axis]);
        // Offsets run along an image axis, not at right angles to the edge. At 45 degrees the
        // slant is about 1.41, so a reach of 10 becomes 14 pixels.
        mSlant = line.GetRealLength() / std::max(alongExtent, 1);
        const double reach = search.reach * mSlant;
        // At most 31 steps to each side and the line itself make 63 bits, which fit one word. A
        // reach of 40 gives steps of 2 pixels and 20 of them.
        mOffsetStep = MathUtils::truncate(reach / (kLargestReach + 1)) + 1;
        mReach = std::min(MathUtils::truncate(reach / mOffsetStep), kLargestReach);
        mColumns.reserve(mPixels.size());
        const int thinnest = std::max(search.thinnestInk / mOffsetStep, 1);
        for (const OVPoint_<int>& pixel : mPixels) {
            mColumns.push_back(WithoutSpecks(Read(image, pixel, axis, outward * mOffsetStep), thinnest));
        }
    }

    int GetReach() const { return mReach; }
    int GetOffsetStep() const { return mOffsetStep; }
    const OVPoint_<int>& GetPixel(int place) const { return mPixels[place]; }
    int GetPlaceCount() const { return static_cast<int>(mColumns.size()); }

    int CountInk(int offset) const {
        // Offset -mReach is bit 0 and the edge itself is bit mReach, so offsets must stay within
        // the reach.
        const uint64_t bit = uint64_t{1} << (offset + mReach);
        return static_cast<int>(
            std::count_if(mColumns.begin(), mColumns.end(), [bit](uint64_t column) { return (column & bit) != 0; }));
    }

    // Inside of the offset.
    std::vector<InkTop> GetTops(int offset) const {
        const uint64_t below = (uint64_t{1} << (offset + mReach)) - 1;
        std::vector<InkTop> tops;
        tops.reserve(mColumns.size());
        for (int i = 0; i < GetPlaceCount(); ++i) {
            const uint64_t ink = mColumns[i] & below;
            // Places without ink inside of the offset are left out, so there may be fewer tops
            // than places. With a reach of 10, highest bit 12 means offset 2.
            if (ink) tops.push_back({i, 63 - std::countl_zero(ink) - mReach});
        }
        return tops;
    }

private:
    uint64_t Read(const OVMatrix& image, const OVPoint_<int>& pixel, int axis, int step) const {
        const int extents[] = {image.GetCols(), image.GetRows()}, extent = extents[axis], beside = pixel[1 - axis];
        if (beside < 0 || beside >= extents[1 - axis]) return 0;
        const uint8_t* line = axis == 1 ? image.ptr(0) + beside : image.ptr(beside);
        const size_t stride = axis == 1 ? image.GetStep() : 1;
        uint64_t column = 0;
        int place = pixel[axis] - mReach * step;
        for (int bit = 0; bit <= 2 * mReach; ++bit, place += step) {
            // Pixels beyond the image count as paper.
            if (place >= 0 && place < extent) column |= uint64_t{line[place * stride] == 255} << bit;
        }
        return column;
    }

    // Leaves whole runs: a module with paper inside of it is ink from its first pixel on.
    static uint64_t WithoutSpecks(uint64_t column, int thinnest) {
        uint64_t thick = column;
        // A bit survives if the thinnest - 1 bits inside of it are ink too. The filled low bits
        // let a run that the inner end of the band cuts off count as thick enough.
        for (int i = 1; i < thinnest; ++i) thick &= column << i | ((uint64_t{1} << i) - 1);
        uint64_t runs = thick;
        // Gives the surviving runs back their inner pixels. For a thinnest of 3, ink at bits 4, 6,
        // 7 and 8 shrinks to bit 8 and grows back to 6, 7 and 8; bit 4 is gone.
        for (int i = 1; i < thinnest; ++i) runs |= thick >> i;
        return runs;
    }

    int mReach = 0;
    int mOffsetStep = 1, mPlaceStep = 1;  // pixels
    double mSlant = 1;                    // offsets are longer than distances from the edge
    std::vector<OVPoint_<int>> mPixels;   // of the edge, by place
    std::vector<uint64_t> mColumns;
};

// Empty without clear paper beyond.
std::vector<InkTop> FindTops(const InkAcrossEdge& ink, bool wantsOutermost) {
    constexpr double kClear = 0.02;
    const int reach = ink.GetReach();
    const int mostInk = MathUtils::truncate(kClear * ink.GetPlaceCount());
    // The nearest border is sought from the edge outward; for the outermost one only the far end
    // of the reach is tested.
    int clear = wantsOutermost ? reach : 0;
    while (clear <= reach && ink.CountInk(clear) > mostInk) ++clear;
    return clear > reach ? std::vector<InkTop>() : ink.GetTops(clear);
}

}  // namespace

size_t GetCornerSize(size_t places) {
    constexpr size_t kPart = 16, kFewestPlaces = 6;
    // 5 places give 0, 6 give 1 and 60 give 4.
    return places < kFewestPlaces ? 0 : places / kPart + 1;
}

std::vector<OVPoint_<int>> FindOutermostInk(const OVMatrix& image, const OV_LineSegment& edge,
                                            const InkBorderSearch& search) {
    // The band needs at least one step to each side, and a negative reach would make the shifts
    // invalid.
    if (search.reach < 1) return {};
    const InkAcrossEdge ink(image, edge, search);
    const int axis = search.sideCode < 2 ? 1 : 0, step = (search.sideCode & 1 ? 1 : -1) * ink.GetOffsetStep();
    std::vector<OVPoint_<int>> points;
    for (const InkTop& top : FindTops(ink, search.wantsOutermost)) {
        points.push_back(ink.GetPixel(top.place));
        points.back()[axis] += step * top.offset;
    }
    return points;
}

}  // namespace orvane::lvx
