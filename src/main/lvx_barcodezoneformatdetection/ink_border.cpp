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

struct StraightLine {
    double offset = 0, slope = 0;
    double At(double place) const { return offset + slope * place; }
};

// Which pixels across the edge are ink, one bit each, the innermost first. Offsets count in steps.
class InkAcrossEdge {
public:
    InkAcrossEdge(const OVMatrix& image, const OV_LineSegment& edge, const InkBorderSearch& search) {
        constexpr int kMostPlaces = 256, kLargestReach = 31;
        const int axis = search.sideCode < 2 ? 1 : 0, outward = search.sideCode & 1 ? 1 : -1;
        const OV_LineSegmentEnhanced line(edge.GetStartPoint(), edge.GetEndPoint());
        mPlaceStep = line.GetPixelLength() / kMostPlaces + 1;
        line.Pixelate(mPixels, 0, mPlaceStep);
        const int alongExtent = std::abs(edge.GetEndPoint()[1 - axis] - edge.GetStartPoint()[1 - axis]);
        mSlant = line.GetRealLength() / std::max(alongExtent, 1);
        const double reach = search.reach * mSlant;
        mOffsetStep = MathUtils::truncate(reach / (kLargestReach + 1)) + 1;
        mReach = std::min(MathUtils::truncate(reach / mOffsetStep), kLargestReach);
        mColumns.reserve(mPixels.size());
        const int thinnest = std::max(search.thinnestInk / mOffsetStep, 1);
        for (const OVPoint_<int>& pixel : mPixels) {
            mColumns.push_back(WithoutSpecks(Read(image, pixel, axis, outward * mOffsetStep), thinnest));
        }
    }

    int GetReach() const { return mReach; }
    int GetPlaceStep() const { return mPlaceStep; }
    int GetOffsetStep() const { return mOffsetStep; }
    double ToOffset(int distance) const { return distance * mSlant / mOffsetStep; }
    const OVPoint_<int>& GetPixel(int place) const { return mPixels[place]; }
    int GetPlaceCount() const { return static_cast<int>(mColumns.size()); }

    int CountInk(int offset) const {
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
            if (place >= 0 && place < extent) column |= uint64_t{line[place * stride] == 255} << bit;
        }
        return column;
    }

    // Leaves whole runs: a module with paper inside of it is ink from its first pixel on.
    static uint64_t WithoutSpecks(uint64_t column, int thinnest) {
        uint64_t thick = column;
        for (int i = 1; i < thinnest; ++i) thick &= column << i | ((uint64_t{1} << i) - 1);
        uint64_t runs = thick;
        for (int i = 1; i < thinnest; ++i) runs |= thick >> i;
        return runs;
    }

    int mReach = 0;
    int mOffsetStep = 1, mPlaceStep = 1;  // pixels
    double mSlant = 1;                    // offsets are longer than distances from the edge
    std::vector<OVPoint_<int>> mPixels;   // of the edge, by place
    std::vector<uint64_t> mColumns;
};

// The sides of the ink's convex hull.
std::vector<StraightLine> FindTangents(const std::vector<InkTop>& tops) {
    std::vector<InkTop> hull;
    const auto turnsOutward = [](const InkTop& a, const InkTop& b, const InkTop& c) {
        return (b.place - a.place) * (c.offset - a.offset) - (b.offset - a.offset) * (c.place - a.place) >= 0;
    };
    for (const InkTop& top : tops) {
        while (hull.size() >= 2 && turnsOutward(hull[hull.size() - 2], hull.back(), top)) hull.pop_back();
        hull.push_back(top);
    }
    std::vector<StraightLine> tangents;
    for (size_t i = 1; i < hull.size(); ++i) {
        const InkTop &from = hull[i - 1], &to = hull[i];
        const double slope = static_cast<double>(to.offset - from.offset) / (to.place - from.place);
        tangents.push_back({from.offset - slope * from.place, slope});
    }
    return tangents;
}

struct Contact {
    int count = 0, first = -1, last = -1;
    double meanOffset = 0;
    StraightLine fitted;
};

// The places where ink touches the line, and the line through them.
Contact FitToContact(const std::vector<InkTop>& tops, const StraightLine& line, double tolerance) {
    Contact contact;
    double sumPlace = 0, sumOffset = 0, sumSquares = 0, sumProducts = 0;
    for (const InkTop& top : tops) {
        if (std::abs(top.offset - line.At(top.place)) > tolerance) continue;
        if (contact.count++ == 0) contact.first = top.place;
        contact.last = top.place;
        sumPlace += top.place;
        sumOffset += top.offset;
        sumSquares += static_cast<double>(top.place) * top.place;
        sumProducts += static_cast<double>(top.place) * top.offset;
    }
    if (contact.count > 0) contact.meanOffset = sumOffset / contact.count;
    const double spread = contact.count * sumSquares - sumPlace * sumPlace;
    if (spread > 0) {
        contact.fitted.slope = (contact.count * sumProducts - sumPlace * sumOffset) / spread;
        contact.fitted.offset = (sumOffset - contact.fitted.slope * sumPlace) / contact.count;
    }
    return contact;
}

// How much of the border the ink on the line shows, with the rows that end a little inside of it.
int GetSpan(const std::vector<InkTop>& tops, const Contact& contact, double raggedness) {
    if (raggedness <= 0) return contact.last - contact.first;
    StraightLine middle = contact.fitted;
    middle.offset -= raggedness / 2;
    const Contact rows = FitToContact(tops, middle, raggedness / 2 + 1);
    return rows.last - rows.first;
}

// The tangent that touches most ink. Specks make tangents that hardly touch anything else: they are taken away until
// one lies on a border.
bool FitBorder(std::vector<InkTop> tops, int placeCount, double raggedness, StraightLine& border) {
    constexpr double kTolerance = 1.2, kLeastContact = 0.15, kLeastSpan = 0.5, kNearlyAll = 0.9;
    constexpr int kMostSpecks = 6, kFewPlaces = 40;
    for (int specks = 0; specks <= kMostSpecks && tops.size() >= 2; ++specks) {
        Contact best;
        for (const StraightLine& tangent : FindTangents(tops)) {
            const Contact contact = FitToContact(tops, tangent, kTolerance);
            if (contact.count > best.count) best = contact;
        }
        const int outermost = std::max_element(tops.begin(), tops.end(), [](const InkTop& a, const InkTop& b) {
                                  return a.offset < b.offset;
                              })->offset;
        const int span = tops.back().place - tops.front().place;
        if (best.count >= kLeastContact * tops.size() && GetSpan(tops, best, raggedness) >= kLeastSpan * span &&
            span >= kLeastSpan * placeCount) {
            // Few places don't tell a tilt from chance.
            const Contact parallel = FitToContact(tops, {static_cast<double>(outermost), 0}, kTolerance);
            const bool isParallel = best.count < kFewPlaces && parallel.count >= kNearlyAll * best.count;
            border = isParallel ? StraightLine{parallel.meanOffset, 0} : best.fitted;
            return true;
        }
        std::erase_if(tops, [outermost](const InkTop& top) { return top.offset == outermost; });
    }
    return false;
}

// Empty without clear paper beyond.
std::vector<InkTop> FindTops(const InkAcrossEdge& ink, bool wantsOutermost) {
    constexpr double kClear = 0.02;
    const int reach = ink.GetReach();
    const int mostInk = MathUtils::truncate(kClear * ink.GetPlaceCount());
    int clear = wantsOutermost ? reach : 0;
    while (clear <= reach && ink.CountInk(clear) > mostInk) ++clear;
    return clear > reach ? std::vector<InkTop>() : ink.GetTops(clear);
}

}  // namespace

size_t GetCornerSize(size_t places) {
    constexpr size_t kPart = 16, kFewestPlaces = 6;
    return places < kFewestPlaces ? 0 : places / kPart + 1;
}

std::vector<OVPoint_<int>> FindOutermostInk(const OVMatrix& image, const OV_LineSegment& edge,
                                            const InkBorderSearch& search) {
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

std::optional<OV_LineSegmentEnhanced> FindInkBorder(const OVMatrix& image, const OV_LineSegment& edge,
                                                    const InkBorderSearch& search) {
    if (search.reach < 1) return {};
    const InkAcrossEdge ink(image, edge, search);
    std::vector<InkTop> tops = FindTops(ink, search.wantsOutermost);
    const size_t corner = GetCornerSize(tops.size());
    tops.erase(tops.end() - corner, tops.end());
    tops.erase(tops.begin(), tops.begin() + corner);
    StraightLine border;
    if (!FitBorder(tops, ink.GetPlaceCount(), ink.ToOffset(search.raggedness), border)) return {};

    const int axis = search.sideCode < 2 ? 1 : 0, step = (search.sideCode & 1 ? 1 : -1) * ink.GetOffsetStep();
    OVPoint_<int> start = edge.GetStartPoint(), end = edge.GetEndPoint();
    const double length = static_cast<double>(std::max(std::abs(end.x - start.x), std::abs(end.y - start.y)));
    start[axis] += MathUtils::round(static_cast<float>(step * border.At(0)));
    end[axis] += MathUtils::round(static_cast<float>(step * border.At(length / ink.GetPlaceStep())));
    return OV_LineSegmentEnhanced(start, end);
}

}  // namespace orvane::lvx
