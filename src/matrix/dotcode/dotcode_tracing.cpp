/*
 * Locates the lines of a DotCode grid by looking for blobs the size of a dot under probe lines.
 * For the outer edges, a line steps inwards from each side of a rough zone until it crosses dots
 * and is laid through their centres; the four lines then meet in corners moved half a pitch
 * outwards. Scanning a single row starts from a line that is already close, fits it to the dots
 * and gives their positions along it. Both paths share the same blob measurement and collect mean
 * dot sizes in mLineDotSizes.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

#include "matrix/dotcode/dotcode_sampler.h"
#include "pipeline/decode_hints.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/contour.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/probe_line.h"

namespace orvane::lvx {
namespace {

// As first colour, it leaves open which colour the runs begin with, so the code that walks them
// has to check.
constexpr int kAnyColour = 2;
using Runs = OV_BinaryImageProbeLine::SegmentVec;

OV_BinaryImageProbeLine MakeProbe(const OVMatrix& image, const OVPoint_<int>& a, const OVPoint_<int>& b, bool hasSpecks,
                                  int firstColour, bool completesLastRun) {
    const ProbeLineSettings settings{
        .specks = hasSpecks, .firstColour = firstColour, .completesLastRun = completesLastRun};
    return {{&image, a, b, settings}, 0};
}

OVPoint_<int> MiddleOf(const SegmentInfo& run) { return {(run.startX + run.endX) / 2, (run.startY + run.endY) / 2}; }

// Lengths in pixels that pass for a dot of a nominal size, both limits included. A size of 10
// gives 6 to 14; a size of 2 gives 3 to 7 because of the floors.
struct DotLimits {
    explicit DotLimits(float size)
        : shortest(std::max(3, MathUtils::round(size * 0.6))), longest(std::max(7, MathUtils::round(size * 1.4))) {}
    bool Fits(int length) const { return length >= shortest && length <= longest; }
    int shortest, longest;
};

// Ink through a pixel along an axis, which counts itself; not counted on beyond `most`.
int MeasureRun(const OVMatrix& image, const OVPoint_<int>& seed, int axis, int most) {
    const int extent = axis == 0 ? image.GetCols() : image.GetRows();
    const auto isInk = [&](int position) {
        return axis == 0 ? image.ptr(seed.y)[position] != 0 : image.ptr(position)[seed.x] != 0;
    };
    int length = 0;
    // The length can reach most + 1 and no more, which is enough to show that a run is too long.
    // The outermost pixels of the picture aren't counted.
    for (int p = seed[axis]; p > 0 && length <= most && isInk(p); --p) ++length;
    for (int p = seed[axis] + 1; p < extent - 1 && length <= most && isInk(p); ++p) ++length;
    return length;
}

// A blob as large, filled and compact as a dot of that width. Moves the seed to its centre; the size is written as soon
// as the box fits.
bool MeasureDot(const OVMatrix& image, OVPoint_<int>& seed, int directionStatus, std::array<float, 2>& size) {
    // size[0] comes in as the expected dot size, so the limits must be taken before size is
    // overwritten below.
    const DotLimits limits(size[0]);
    // The two runs through the seed turn long bars away before a contour has to be traced.
    if (!image.isValidPoint(seed) || MeasureRun(image, seed, 0, limits.longest) > limits.longest ||
        MeasureRun(image, seed, 1, limits.longest) > limits.longest) {
        return false;
    }
    OVRect_<int> box;
    OVContour::FindAndGetOneContourRect(&image, seed, box, 4 * limits.longest, nullptr, 3, 1, false);
    if (!limits.Fits(box.width) || !limits.Fits(box.height)) return false;
    int ink = 0;
    for (int y = box.y; y < box.y + box.height; ++y) {
        const uint8_t* row = image.ptr(y) + box.x;
        ink += static_cast<int>(std::count(row, row + box.width, kInk));
    }
    // At least half of the box must be ink: a box of 8 by 8 needs 32 pixels.
    if (2 * ink < box.width * box.height) return false;

    seed = box.centre;
    size = {float(box.width), float(box.height)};
    // The blob must also fit when measured through its new centre. Status 0 is a line along x, so
    // `axis` points across the line; that run replaces the box size there, while the other axis
    // keeps the box size.
    const int axis = directionStatus != 0 ? 0 : 1, length = MeasureRun(image, seed, axis, limits.longest);
    if (!limits.Fits(length) || !limits.Fits(MeasureRun(image, seed, 1 - axis, limits.longest))) return false;
    size[axis] = static_cast<float>(length);
    return true;
}

}  // namespace

// Replaces the line by the one from its first to its last dot and records their mean size for each
// axis. On false the line is unchanged, so a caller can move it on and try again. In a pivot
// search, a lone dot or dots too close together go to SwingLineToDots, which may keep the line as
// it is and records no size then.
bool DotCodeSmapler::CollectDotsOnLine(OV_LineSegmentEnhanced& line, float pitch, bool pivotSearch, bool nearLineOnly) {
    constexpr float kLargeDots = 6, kNear = 0.4f;
    const OVMatrix& image = *image_;
    const OV_BinaryImageProbeLine probe =
        MakeProbe(image, line.GetVertex(0), line.GetVertex(1), pitch >= kLargeDots, kInk, !pivotSearch);
    const Runs& runs = probe.GetSegmentInfoVector();
    const int status = line.GetLineDirectionStatus();

    std::vector<OVPoint_<int>> dots;
    float sums[2] = {0, 0};
    // The probe is told to begin with ink, so the even entries are the ink runs.
    for (size_t i = 0; i < runs.size(); i += 2) {
        OVPoint_<int> dot = MiddleOf(runs[i]);
        std::array<float, 2> size{pitch, pitch};
        if (!image.isValidPoint(dot) || !MeasureDot(image, dot, status, size)) continue;
        if (nearLineOnly && std::abs(line.CalcDistanceToPoint(dot)) >= kNear * pitch) continue;
        for (int axis : {0, 1}) sums[axis] += size[axis];
        dots.push_back(dot);
    }
    if (dots.empty()) return false;
    // Dots that lie close together don't tell the direction.
    const float leastShare = pivotSearch ? 0.4f : 0.2f;
    // On a line of 100 pixels the outer dots must be at least 40 apart in a pivot search,
    // otherwise 20.
    if (dots.size() == 1 || dots.front().DistanceTo(dots.back()) < leastShare * line.GetRealLength()) {
        return pivotSearch && SwingLineToDots(line, dots.front(), pitch);
    }
    if (dots.front() == dots.back()) return false;
    line.SetVertices(dots.front(), dots.back());
    for (int axis : {0, 1}) mLineDotSizes[axis].push_back(sums[axis] / dots.size());
    return true;
}

// Turns the line about a dot until it runs through more of them; succeeds in any case.
bool DotCodeSmapler::SwingLineToDots(OV_LineSegmentEnhanced& line, const OVPoint_<int>& dot, float pitch) {
    constexpr int kSteps = 6;
    const int near = dot.DistanceTo(line.GetVertex(0)) < dot.DistanceTo(line.GetVertex(1)) ? 0 : 1;
    const int axis = line.GetLineDirectionStatus() == 0 ? 1 : 0;
    const OVPoint_<int> farEnd = line.GetVertex(1 - near);
    // The far end moves across the line by half a pitch more each round, to both sides: with a
    // pitch of 10 by 5, then 10, up to 30.
    for (int k = 1; k <= kSteps; ++k) {
        for (int sense : {-1, 1}) {
            OVPoint_<int> end = farEnd;
            end[axis] = MathUtils::truncate(farEnd[axis] + sense * k * pitch * 0.5);
            OV_LineSegmentEnhanced swung(dot, end);
            // The pivot search is off here, which keeps the two methods from calling each other
            // without end.
            if (!CollectDotsOnLine(swung, pitch, false, false) || !(swung.GetRealLength() > 0)) continue;
            // The swung line starts at the dot. If that lies near the second vertex, the swap
            // restores the direction of the original line.
            if (near == 1) swung.SwapVertices();
            line = swung;
            return true;
        }
    }
    return true;
}

// Lays a and b on the line through the outermost dots found between them. Both stay as they are
// when too few ink runs have the length of a dot.
void AlignLineToDots(const OVMatrix& image, OVPoint_<int>& a, OVPoint_<int>& b, int axis, float step) {
    constexpr float kLargeDots = 6, kLeastSpan = 0.4f;
    const OV_BinaryImageProbeLine probe = MakeProbe(image, a, b, step >= kLargeDots, kAnyColour, false);
    const Runs& runs = probe.GetSegmentInfoVector();
    const int count = static_cast<int>(runs.size());
    if (count == 0) return;
    const auto isDotLong = [&](int i) { return runs[i].length <= 2 * step && runs[i].length >= 0.5f * step; };
    // Both indexes start on an ink run and move by two, so they stay on ink.
    int first = runs[0].colour == kPaper ? 1 : 0, last = runs[count - 1].colour != kPaper ? count - 1 : count - 2;
    while (first < count && !isDotLong(first)) first += 2;
    if (first >= count - 1) return;
    while (last > 0 && !isDotLong(last)) last -= 2;
    if (last < 1) return;

    const int status = probe.GetLineDirectionStatus();
    std::array<float, 2> size{step, step};  // goes on from the last candidate
    OVPoint_<int> dots[2];
    bool isFound = false;
    for (; first < count && !isFound; first += 2) {
        dots[0] = MiddleOf(runs[first]);
        isFound = MeasureDot(image, dots[0], status, size);
    }
    // The loop has already stepped past the run that matched.
    if (isFound) first -= 2;
    if (!isFound || last <= first) return;
    for (isFound = false; last > first && !isFound; last -= 2) {
        dots[1] = MiddleOf(runs[last]);
        isFound = MeasureDot(image, dots[1], status, size);
    }
    // Equal coordinates of the two dots would make the slope below divide by zero.
    if (dots[0][axis] == a[axis] || dots[1][axis] == b[axis] || dots[0][axis] == dots[1][axis]) return;

    const int across = 1 - axis;
    if (dots[0].DistanceTo(dots[1]) >= kLeastSpan * a.DistanceTo(b)) {
        // Dots at (10, 20) and (50, 24) give a slope of 0.1 along x, so ends at x = 0 and x = 60
        // get y = 19 and y = 25.
        const double slope = double(dots[1][across] - dots[0][across]) / (dots[1][axis] - dots[0][axis]);
        for (OVPoint_<int>* end : {&a, &b}) {
            (*end)[across] = MathUtils::round(dots[0][across] + ((*end)[axis] - dots[0][axis]) * slope);
        }
        return;
    }
    const OV_LineSegmentEnhanced line(a, b);
    const int lineAxis = line.GetLineDirectionStatus() == 0 ? 0 : 1;
    float offset = 0;
    for (const OVPoint_<int>& dot : dots) {
        // Dots this close together give no reliable slope. The line keeps its direction and shifts
        // by their mean distance: 2 and 4 pixels off move it by 3.
        offset += 0.5f * (lineAxis == 0 ? dot.y - line.CalcY(dot.x) : dot.x - line.CalcX(dot.y));
    }
    for (OVPoint_<int>* end : {&a, &b}) (*end)[1 - lineAxis] = MathUtils::round((*end)[1 - lineAxis] + offset);
}

// Answers true when the row shows no usable dots, and then leaves the line alone. Otherwise the
// line is fitted in place and, if `positions` is given, the middles of its dot-sized ink runs are
// appended.
bool DotCodeSmapler::ScanDotRow(OV_LineSegmentEnhanced& line, std::vector<int>* positions, float step) {
    OV_LineSegmentEnhanced traced = line;
    if (!CollectDotsOnLine(traced, step, false, true)) return true;
    OVPoint_<int> a = line.GetVertex(0), b = line.GetVertex(1);
    const bool isAlongX = line.GetLineDirectionStatus() == 0;
    // The traced line ends at its outer dots. Taking only its coordinate across the line keeps the
    // full length of the row.
    for (OVPoint_<int>* end : {&a, &b}) {
        if (isAlongX) {
            end->y = MathUtils::round(traced.CalcY(end->x));
        } else {
            end->x = MathUtils::truncate(traced.CalcX(end->y));
        }
    }
    AlignLineToDots(*image_, a, b, isAlongX ? 0 : 1, step);
    line.SetVertices(a, b);
    if (!positions) return false;

    OV_BinaryImageProbeLine probe = MakeProbe(*image_, a, b, false, kAnyColour, false);
    probe.CalcNormalizedValueInSegmentInfoForOneDClassifier(false);
    for (const SegmentInfo& run : probe.GetSegmentInfoVector()) {
        // With a step of 10, runs longer than 4 and shorter than 16 pixels count. Their lengths
        // add up over all calls.
        if (run.colour != kInk || run.length <= 0.4f * step || run.length >= 1.6f * step) continue;
        positions->push_back(run.finerLength / 2 + run.finerStart);
        dotRunLengthSum += run.length;
        ++dotRunCount;
    }
    return false;
}

// One side of the grid: a line moves from outside the zone to the first dots.
struct DotCodeSmapler::EdgeSearch {
    OV_LineSegmentEnhanced start;
    int outwards, inwards;                        // translation directions
    const OV_LineSegmentEnhanced *sideA, *sideB;  // that the line ends on
    int axis, from, to;                           // coordinates of the near and far side of the zone
};

// Starts half a pitch outside the zone and moves inwards until dots turn up: with a pitch of 10,
// from 5 pixels outside to 95 inside in 21 tries, or less if the far side comes first. The result
// runs from sideA to sideB. It is empty when time is up, no dots are met, a side isn't crossed or
// the first crossing lies outside the zone.
std::optional<OV_LineSegmentEnhanced> DotCodeSmapler::FindDotGridEdge(const EdgeSearch& search, float pitch) {
    constexpr int kTries = 21;
    // At least one pixel, or the line would stand still for a pitch below 2.
    const int step = MathUtils::truncate(std::max(pitch * 0.5f, 1.0f)), sense = search.to > search.from ? 1 : -1;
    const auto [least, most] = std::minmax(search.from, search.to);
    OV_LineSegmentEnhanced line = search.start;
    line.TranslateBasedOnDirection(search.outwards, MathUtils::truncate(pitch * 0.5f));
    for (int tries = 0; tries < kTries && (search.to - line.GetVertex(0)[search.axis]) * sense > 0; ++tries) {
        if (IsTimeUp(hints_)) return {};
        if (!CollectDotsOnLine(line, pitch, true, false)) {
            line.TranslateBasedOnDirection(search.inwards, step);
            continue;
        }
        OVPoint_<int> a, b;
        if (!CalcLinesIntersection(line, *search.sideA, a) || !CalcLinesIntersection(line, *search.sideB, b)) return {};
        if (a[search.axis] < least || a[search.axis] > most) return {};
        return OV_LineSegmentEnhanced(a, b);
    }
    return {};
}

// The order matters: the bottom search takes its direction from the top edge and the right search
// from the left edge. One edge without a result ends the whole search.
std::optional<OVQuadPoints> DotCodeSmapler::FindDotGridEdges(const OVQuadPoints& zone, float pitch) {
    const auto& [p0, p1, p2, p3] = zone;
    const OV_LineSegmentEnhanced topSide(p0, p1), bottomSide(p3, p2), leftSide(p0, p3), rightSide(p1, p2);
    const int top = std::min(p0.y, p1.y), bottom = std::max(p2.y, p3.y);
    const int left = std::min(p0.x, p3.x), right = std::max(p1.x, p2.x);
    constexpr int kUp = LSTD_SMALLER_Y, kDown = LSTD_LARGER_Y, kLeft = LSTD_SMALLER_X, kRight = LSTD_LARGER_X;

    auto topLine = FindDotGridEdge({topSide, kUp, kDown, &leftSide, &rightSide, 1, top, bottom}, pitch);
    if (!topLine) return {};
    OV_LineSegmentEnhanced start = *topLine;
    // Starting at the lower of the two bottom corners puts the line at the outer end of a slanted
    // zone.
    start.TranslateToPoint(p3.y < p2.y ? p2 : p3, p3.y < p2.y ? LSPA_SECOND : LSPA_FIRST);
    auto bottomLine = FindDotGridEdge({start, kDown, kUp, &leftSide, &rightSide, 1, bottom, top}, pitch);
    if (!bottomLine) return {};
    auto leftLine = FindDotGridEdge({leftSide, kLeft, kRight, &topSide, &bottomSide, 0, left, right}, pitch);
    if (!leftLine) return {};
    start = *leftLine;
    start.TranslateToPoint(p1.x < p2.x ? p2 : p1, p1.x < p2.x ? LSPA_SECOND : LSPA_FIRST);
    auto rightLine = FindDotGridEdge({start, kRight, kLeft, &topSide, &bottomSide, 0, right, left}, pitch);
    if (!rightLine) return {};
    // The edges run through dot centres, so half a pitch is added to take in the whole dots.
    return MakeCorners({*topLine, *bottomLine, *leftLine, *rightLine}, MathUtils::round(pitch * 0.5));
}

// Gives the corners in the order of the zone: top left, top right, bottom right, bottom left.
// Empty if one of them falls outside the picture after the lines have moved outwards.
std::optional<OVQuadPoints> DotCodeSmapler::MakeCorners(std::array<OV_LineSegmentEnhanced, 4> lines, int margin) const {
    constexpr int kOutwards[4] = {LSTD_SMALLER_Y, LSTD_LARGER_Y, LSTD_SMALLER_X, LSTD_LARGER_X};
    for (int i = 0; i < 4; ++i) lines[i].TranslateBasedOnDirection(kOutwards[i], margin);
    const auto& [top, bottom, left, right] = lines;
    OVQuadPoints corners;
    IntersectLineSegments(top, left, corners[0]);
    IntersectLineSegments(top, right, corners[1]);
    IntersectLineSegments(bottom, right, corners[2]);
    IntersectLineSegments(bottom, left, corners[3]);
    const bool isInside = std::all_of(corners.begin(), corners.end(),
                                      [this](const OVPoint_<int>& corner) { return image_->isValidPoint(corner); });
    return isInside ? std::optional(corners) : std::nullopt;
}

}  // namespace orvane::lvx
