/*
 * Looks for an alignment pattern near an expected point in two ways. The first traces lines to
 * quads and wants one inside another around ink, which yields the centre and the edge lines
 * together. If that leaves the centre unset, the second probes rows and columns for a closed dark
 * ring and refines the centre module on the grey image. With a line index at hand the ring is
 * sought in a window around the point, and edge lines are then matched by distance; otherwise the
 * whole image is binarised first. A centre with x below 1 means not found, so a probe must come in
 * that way.
 */
#include "localization/shapes/alignment_pattern_search.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdlib>
#include <optional>

#include "deblur/grid/deblur_types.h"
#include "localization/shapes/contour_quads.h"
#include "pipeline/decode_hints.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovquad.h"
#include "platform/imaging/image_line_set.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/line_image_region.h"
#include "platform/imaging/ov_blur.h"
#include "platform/imaging/ov_threshold.h"
#include "platform/imaging/probe_line.h"

namespace orvane::lvx {
namespace {

// Given as the first colour where only the ratio of a probe is read, so that the order of its runs
// does not matter.
constexpr int kAnyColour = 2;

int Rounded(float value) { return MathUtils::round(value); }

OVPoint_<int> MeanOf(const OVQuadPoints& corners) {
    OVPoint_<int> sum;
    for (const OVPoint_<int>& corner : corners) sum = {sum.x + corner.x, sum.y + corner.y};
    return {sum.x / 4, sum.y / 4};
}

// Pixels of one colour in a square, and all of it that lie in the image.
struct SquareCount {
    SquareCount(const OVMatrix& binary, const OVPoint_<int>& centre, int halfSide, int colour) {
        // The square has 2 * halfSide + 1 pixels a side, so 1 gives 3 by 3. Parts beyond the image
        // are left out of both counts, and a square wholly outside has zero in both.
        for (int y = std::max(centre.y - halfSide, 0); y <= std::min(centre.y + halfSide, binary.GetRows() - 1); ++y) {
            const uint8_t* row = binary.ptr(y);
            for (int x = std::max(centre.x - halfSide, 0); x <= std::min(centre.x + halfSide, binary.GetCols() - 1);
                 ++x) {
                ++all;
                ofColour += row[x] == colour;
            }
        }
    }
    int ofColour = 0, all = 0;
};

// Lines in the index cells that a square covers, ascending.
std::vector<int> CollectLines(const OVSpatialIndexOfLines& index, const OVPoint_<int>& centre, int halfSide) {
    const int side = index.GetBlockSide();
    // Cells are clamped to the grid. With a side of 32, centre 100 and half side 12 cover 88 to
    // 112, cells 2 and 3. A line may be listed in several cells, hence the removal of duplicates
    // below.
    const int firstRow = std::max(centre.y - halfSide, 0) / side, firstColumn = std::max(centre.x - halfSide, 0) / side;
    const int lastRow = std::min((centre.y + halfSide) / side, index.GetLevelRowsByLevel(0) - 1);
    const int lastColumn = std::min((centre.x + halfSide) / side, index.GetLevelColsByLevel(0) - 1);
    std::vector<int> lines;
    for (int row = firstRow; row <= lastRow; ++row) {
        for (int column = firstColumn; column <= lastColumn; ++column) {
            for (const auto& entry : index.GetCell(0, row, column)) lines.push_back(entry.line);
        }
    }
    std::sort(lines.begin(), lines.end());
    lines.erase(std::unique(lines.begin(), lines.end()), lines.end());
    return lines;
}

bool IsInside(const LineQuad& inner, const OV_Quad& outer) {
    return std::all_of(inner.corners.begin(), inner.corners.end(), [&](const OVPoint_<int>& corner) {
        return outer.CalcPointPositionRelation(corner) == QPR_INSIDE;
    });
}

void FindNestedLineQuads(AlignmentPatternProbe& probe, const OVMatrix& binary, const OVSpatialIndexOfLines& index,
                         const std::vector<OV_ContourLine>& lines, float moduleSize) {
    const OVPoint_<int>& expected = probe.expected;
    if (expected.x < 0 || expected.y < 0 || expected.x > binary.GetCols() || expected.y > binary.GetRows()) return;
    const std::vector<LineQuad> quads =
        TraceLineQuads(lines, CollectLines(index, expected, Rounded(3 * moduleSize)), int(moduleSize / 3));
    for (size_t i = 0; i < quads.size(); ++i) {
        const OV_Quad outer(quads[i].corners);
        for (size_t j = i + 1; j < quads.size(); ++j) {
            // Only later quads are tried as the inner one, so a pair is found only when the list
            // has the outer quad first.
            if (!IsInside(quads[j], outer)) continue;
            const SquareCount centre(binary, MeanOf(quads[j].corners), int(moduleSize / 4), kInk);
            // More than half of the middle must be ink. A square without pixels fails as well,
            // since 0 <= 0.
            if (2 * centre.ofColour <= centre.all) continue;

            const auto pick = [&](int side, size_t outerSlot, size_t innerSlot) {
                probe.edgeLines[outerSlot] = quads[i].FindLine(side);
                probe.edgeLines[innerSlot] = quads[j].FindLine(side);
            };
            // Slots run across the pattern as outer, inner, inner, outer: 0 to 3 from top to
            // bottom, 4 to 7 from left to right. AssignPatternEdgeLines fills them in the same
            // order.
            pick(QS_TOP, 0, 1);
            pick(QS_BOTTOM, 3, 2);
            pick(QS_LEFT, 4, 5);
            pick(QS_RIGHT, 7, 6);
            probe.centre = MeanOf(quads[i].corners);
            probe.hasEdgeLines = true;
            return;
        }
    }
}

// Searches the dark ring of a pattern by probing rows and columns.
class RingSearch {
public:
    // Modules of 3 pixels or more are searched in steps of half a module, smaller ones pixel by
    // pixel. mStep reads mFoldsSpecks, which therefore has to be declared before it.
    RingSearch(const OVMatrix& binary, float moduleSize)
        : mBinary(binary),
          mModuleSize(moduleSize),
          mFoldsSpecks(moduleSize >= 3),
          mStep(mFoldsSpecks ? std::max(Rounded(moduleSize / 2), 1) : 1) {}

    std::optional<PixelRect> Run(const OVContourImg* contourImage) const {
        const int lastColumn = mBinary.GetCols() - 1;
        for (int top = 1; top < mBinary.GetRows() - Rounded(3 * mModuleSize); top += mStep) {
            if (IsTimeUp(contourImage)) return {};
            for (const Span& span : FindInkSpans({0, top}, {lastColumn, top})) {
                if (const std::optional<PixelRect> box = FindBelow(top, span)) return box;
            }
        }
        return {};
    }

private:
    struct Span {
        int from, to;
    };

    OV_BinaryImageProbeLine Probe(OVPoint_<int> from, OVPoint_<int> to, int firstColour) const {
        return {{&mBinary, from, to, {.specks = mFoldsSpecks, .firstColour = firstColour}}, 0};
    }
    float InkShare(OVPoint_<int> from, OVPoint_<int> to) const {
        // Whatever its name says, the ratio is used as the share of ink; CloseRing takes 1 minus
        // it as the share of paper.
        return Probe(from, to, kAnyColour).CalcWhitePixelRatio();
    }

    std::vector<Span> FindInkSpans(OVPoint_<int> from, OVPoint_<int> to) const {
        const int leastLength = Rounded(3.5f * mModuleSize);
        const OV_BinaryImageProbeLine line = Probe(from, to, kInk);
        const OV_BinaryImageProbeLine::SegmentVec& runs = line.GetSegmentInfoVector();
        std::vector<Span> spans;
        // The probe was asked to begin with ink, and colours alternate, so the even runs are the
        // ink ones.
        for (size_t i = 0; i < runs.size(); i += 2) {
            if (runs[i].length < leastLength) continue;
            spans.push_back({runs[i].startX, std::min(runs[i].startX + runs[i].length, mBinary.GetCols() - 1)});
        }
        return spans;
    }

    std::optional<PixelRect> FindBelow(int top, const Span& upper) const {
        // The lower side is sought 2 to 5 modules below the upper one: with a module of 4 and top
        // 10, rows 18 to 30. It is probed only within the columns of the upper span.
        const int first = int(float(top) + 2 * mModuleSize);
        const int last = std::min(top + Rounded(5 * mModuleSize), mBinary.GetRows() - 1);
        for (int bottom = first; bottom <= last; bottom += mStep) {
            for (const Span& lower : FindInkSpans({upper.from, bottom}, {upper.to, bottom})) {
                for (int left = lower.from; left < lower.to - Rounded(3 * mModuleSize); left += mStep) {
                    if (const std::optional<PixelRect> box = CloseRing(top, bottom, left)) return box;
                }
            }
        }
        return {};
    }

    // Takes the first solid column 2 to 5 modules to the right of a solid left side, then checks
    // that the box is hollow. Up to 5 percent of paper is forgiven in a side.
    std::optional<PixelRect> CloseRing(int top, int bottom, int left) const {
        constexpr float kSolid = 0.95f;
        if (InkShare({left, top}, {left, bottom}) < kSolid) return {};
        const int last = std::min(left + Rounded(5 * mModuleSize), mBinary.GetCols() - 1);
        int right = int(float(left) + 2 * mModuleSize);
        while (right <= last && InkShare({right, top}, {right, bottom}) < kSolid) right += mStep;
        if (right > last) return {};

        const OV_BinaryImageProbeLine column = Probe({left + mStep, top}, {left + mStep, bottom}, kPaper);
        const OV_BinaryImageProbeLine row = Probe({left, top + mStep}, {right, top + mStep}, kPaper);
        const int leastPaper = int(2 * mModuleSize);
        const auto hasPaper = [&](const OV_BinaryImageProbeLine& line, int length) {
            return !line.GetSegmentInfoVector().empty() &&
                   (1 - line.CalcWhitePixelRatio()) * float(length) >= float(leastPaper);
        };
        // One step inside the left and the upper side there must be 2 modules of paper in total,
        // so a solid dark area is refused. The test for empty runs also guards the access to
        // element 0 below.
        if (!hasPaper(column, bottom - top) || !hasPaper(row, right - left)) return {};

        PixelRect box = {top, bottom, left, right};
        const SegmentInfo &down = column.GetSegmentInfoVector()[0], &across = row.GetSegmentInfoVector()[0];
        // The probes begin with paper, so run 0 can give the inner border of the ring. If it is
        // too short, for instance cut by a speck, the box keeps the probed sides.
        if (down.endY - down.startY > leastPaper) box.top = down.startY, box.bottom = down.endY;
        if (across.endX - across.startX > leastPaper) box.left = across.startX, box.right = across.endX;
        return box;
    }

    const OVMatrix& mBinary;
    float mModuleSize;
    bool mFoldsSpecks;
    int mStep;
};

// The centre module of a pattern within the ring that closes first.
bool LocatePatternInWindow(const OVMatrix& grey, const OVMatrix& binary, float moduleSize, OVContourImg* contourImage,
                           OVPoint_<int>& centre) {
    const int kernel = std::max(Rounded(moduleSize / 3), 2);
    // The closed copy serves the ring search alone; the test of the centre below reads the binary
    // image as it came.
    const OVRef<OVMatrix> closed = OVBlur::Morphology(binary, OVMORPH_CLOSE, 0, kernel, kernel);
    if (!closed || closed->empty()) return false;
    const std::optional<PixelRect> ring = RingSearch(*closed, moduleSize).Run(contourImage);
    if (!ring) return false;

    const int halfModule = Rounded(moduleSize) / 2;
    // From the inner border of the ring, half a module inward lies in the paper around the centre
    // module. With a module of 8, sides at 20 and 44 become 24 and 40.
    const PixelRect box = {ring->top + halfModule, ring->bottom - halfModule, ring->left + halfModule,
                           ring->right - halfModule};
    BoundaryRefineContext context(&grey, contourImage);
    float refined[4][2];
    if (!RefineCodeRegionBoundary(context, box, {.band = Rounded(moduleSize), .thresholded = false}, refined))
        return false;
    OVQuadPoints corners;
    for (size_t i = 0; i < 4; ++i) corners[i] = {Rounded(refined[i][0]), Rounded(refined[i][1])};

    constexpr int kMostPaperAtCentre = 6;
    const OVPoint_<int> found = MeanOf(corners);
    // Seven or more paper pixels of the nine refuse the place. The caller's centre is written only
    // after this last test.
    if (SquareCount(binary, found, 1, kPaper).ofColour > kMostPaperAtCentre) return false;
    centre = found;
    return true;
}

void AssignPatternEdgeLines(AlignmentPatternProbe& probe, const OVSpatialIndexOfLines& index,
                            const std::vector<OV_ContourLine>& lines, float moduleSize) {
    constexpr float kOffsets[4] = {-1.5f, -0.5f, 0.5f, 1.5f};  // modules
    float distances[8];
    std::fill_n(distances, 8, 0.5f * moduleSize);
    for (const int i : CollectLines(index, probe.centre, Rounded(2 * moduleSize))) {
        const OV_ContourLine& line = lines[size_t(i)];
        const int direction = line.GetLineDirectionStatus();
        const int along = probe.centre[direction];
        // Relies on lines that run from the smaller to the larger coordinate along their axis; one
        // stored the other way round would be dropped.
        if (along < line.GetStartPoint()[direction] || along > line.GetEndPoint()[direction]) continue;
        const float offset =
            direction == 0 ? line.CalcY(along) - float(probe.centre.y) : line.CalcX(along) - float(probe.centre.x);
        for (size_t k = 0; k < 4; ++k) {
            const size_t slot = size_t(4 * direction) + k;
            const float distance = std::abs(offset - kOffsets[k] * moduleSize);
            if (!(distance < distances[slot])) continue;
            distances[slot] = distance;
            probe.edgeLines[slot] = i;
        }
    }
    // Set even if some slot got no line; such a slot keeps the value it had.
    probe.hasEdgeLines = true;
}

void SearchWholeImage(AlignmentPatternProbe& probe, float moduleSize, const OVMatrix& grey,
                      OVContourImg* contourImage) {
    constexpr int kBlock = 21, kCompensation = 10, kLeastLineLength = 4, kWidestGap = 6;
    const auto binary = MakeOVRefOfObject<OVMatrix>();
    if (!OVThreshold::AdaptiveThshold(grey, *binary, kBlock, kBlock, kCompensation)) return;
    const auto contours = MakeOVRefOfObject<ContourptsAndHierarchySet>(binary);
    OVLineImgRegion region(contours, MakeOVRefOfObject<OVImgLineSet>(contours), kLeastLineLength, INT_MAX);
    region.FindAllContourLines(true, nullptr, kWidestGap);
    std::vector<OV_ContourLine>& lines = region.GetLineSet();
    // Has to come before the lines go into the index and are traced to quads.
    OrientAlongAxes(lines);
    OVSpatialIndexOfLines index(grey.GetRows(), grey.GetCols(), BlockExponentFor(moduleSize));
    PutLinesToSpatialIndex(index, lines, false);
    FindNestedLineQuads(probe, *binary, index, lines, moduleSize);
    if (probe.centre.x < 1) LocatePatternInWindow(grey, *binary, moduleSize, contourImage, probe.centre);
}

}  // namespace

// Two to this power stays above the module size up to 256: a module of 40 gives 6, and 64.
int BlockExponentFor(float moduleSize) { return moduleSize < 32 ? 5 : moduleSize < 64 ? 6 : moduleSize < 128 ? 7 : 8; }

void ExtractContoursAndLines(AlignmentPatternProbe& probe, float moduleSize, const OVMatrix& greyImage,
                             const OVMatrix* binaryImage, OVContourImg* contourImage,
                             const OVSpatialIndexOfLines* lineIndex, const std::vector<OV_ContourLine>* lines) {
    // The negated comparison catches a module size that is not a number, and isfinite an infinite
    // one.
    if (!(moduleSize > 0) || !std::isfinite(moduleSize) || greyImage.empty()) return;
    if (!lineIndex || !lines || !binaryImage) {
        SearchWholeImage(probe, moduleSize, greyImage, contourImage);
        return;
    }
    FindNestedLineQuads(probe, *binaryImage, *lineIndex, *lines, moduleSize);
    if (probe.centre.x >= 1) return;

    const int side = Rounded(8 * moduleSize);
    const OVRect_<int> window(probe.expected.x - side / 2, probe.expected.y - side / 2, side, side);
    // Both cuts use the same window, so a place found in one holds in the other.
    const OVMatrix grey(greyImage, window, false), binary(*binaryImage, window, false);
    if (grey.empty() || !LocatePatternInWindow(grey, binary, moduleSize, contourImage, probe.centre)) return;
    // Back to coordinates of the whole image, which the lines use, so this must precede the
    // assignment. A window from 120 with a find at 30 gives 150; one that begins at -5 is cut at
    // the border and adds 0.
    probe.centre = {probe.centre.x + std::max(window.x, 0), probe.centre.y + std::max(window.y, 0)};
    AssignPatternEdgeLines(probe, *lineIndex, *lines, moduleSize);
}

}  // namespace orvane::lvx
