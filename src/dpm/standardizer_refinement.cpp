/*
 * Refines the four corners of a code area whose marks are already known. RefineEdges measures the
 * marks on the working matrix, saves the area's state, lets Standardize rectify the area and
 * adjust its edges in another frame, and then maps the new corners back or restores the old ones.
 * Standardize gives up at the first check that fails. The working matrix, the dot scale and the
 * edges are members handed from step to step, so the order of the steps matters.
 */
#include <algorithm>
#include <functional>
#include <utility>

#include "dpm/code_area_standardizer.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovquad.h"
#include "platform/imaging/contour.h"

namespace orvane::lvx {
namespace {

// Larger than a real mark, so after the descending sort unmeasured marks stand first in both
// lists.
constexpr int kUnmeasured = 99999;
using Sizes = std::vector<std::pair<int, int>>;  // pixels, index of the mark

struct SizeRange {
    int mean;
    // With a mean of 9, sizes from 4 to 18 hold, since the half is cut to a whole number.
    bool Holds(int size) const { return size >= mean / 2 && size <= 2 * mean; }
};

// Of the middle four fifths.
SizeRange CalcTrimmedMean(const Sizes& sizes, const Sizes& otherSizes) {
    const size_t count = sizes.size();
    float sum = 0;
    // Of 20 sizes, indices 2 to 17 count, which are the 16 that the divisor below expects.
    for (size_t i = count / 10; i < 0.9 * count; ++i) {
        if (sizes[i].first != kUnmeasured && otherSizes[i].first != kUnmeasured) sum += sizes[i].first;
    }
    return {MathUtils::truncate(sum / (0.8 * count) + 0.5)};
}

// From an end of the sorted lists inward: first the widths out of range, from there on the heights.
template <class Iterator>
void FlagOutliers(Iterator width, Iterator lastWidth, Iterator height, const SizeRange& widths,
                  const SizeRange& heights, std::vector<bool>& isOutlier) {
    // Both lists advance by rank, and one rank can belong to different marks in each, so flags are
    // set through the stored index. Only the widths are checked for their end, so both lists need
    // the same length.
    for (; width != lastWidth && !widths.Holds(width->first); ++width, ++height) isOutlier[width->second] = true;
    if (width == lastWidth) return;
    for (++width, ++height; width != lastWidth && !heights.Holds(height->first); ++width, ++height) {
        isOutlier[height->second] = true;
    }
}

void DropFlagged(std::vector<OVPoint_<int>>& marks, std::vector<bool>& isOutlier) {
    for (size_t i = 0; i < marks.size();) {
        if (!isOutlier[i]) {
            ++i;
            continue;
        }
        // The last mark fills the gap together with its flag, and `i` stays, since the mark moved
        // in may be flagged too. The order of the marks is not kept.
        marks[i] = marks.back();
        isOutlier[i] = isOutlier.back();
        marks.pop_back();
        isOutlier.pop_back();
    }
}

}  // namespace

void CodeAreaStandardizer::KeepUnchanged(const OVMatrix& binary) {
    workingMatrix = OVMatrix(binary, OVRect_<int>(0, 0, binary.GetCols(), binary.GetRows()), false);
}

// Measures the marks' size again and drops those that differ from the others.
bool CodeAreaStandardizer::MeasureMarks() {
    constexpr int kMostMarkSizes = 5;  // of a border
    CodeAreaRefinedBounds& bounds = codeArea->refinedBounds;
    const int count = static_cast<int>(bounds.marks.size());
    if (count == 0) return true;
    const int mostPixels = kMostMarkSizes * std::max(bounds.peakMarkWidth, bounds.peakMarkHeight);
    Sizes widths(count), heights(count);
    for (int i = 0; i < count; ++i) {
        // Running out of time is the only failure; a mark that cannot be measured just stays at
        // kUnmeasured in both lists.
        if (i % 10 == 0 && IsTimeUp()) return false;
        widths[i] = heights[i] = {kUnmeasured, i};
        OVRect_<int> blob;
        if (!OVContour::FindAndGetOneContourRect(&workingMatrix, bounds.marks[i], blob, mostPixels, nullptr, 3, 1,
                                                 false)) {
            continue;
        }
        const int right = blob.x + blob.width - 1, bottom = blob.y + blob.height - 1;
        // In a picture 100 pixels wide, a box that ends in column 98 or 99 is left out.
        if (std::min(blob.width, blob.height) < 2 || right >= Grey().GetCols() - 2 || bottom >= Grey().GetRows() - 2) {
            continue;
        }
        widths[i].first = blob.width - 1;
        heights[i].first = blob.height - 1;
    }
    std::sort(widths.begin(), widths.end(), std::greater<>());
    std::sort(heights.begin(), heights.end(), std::greater<>());
    const SizeRange width = CalcTrimmedMean(widths, heights), height = CalcTrimmedMean(heights, widths);

    std::vector<bool> isOutlier(count);
    FlagOutliers(widths.cbegin(), widths.cend(), heights.cbegin(), width, height, isOutlier);
    // Walked backwards, the lists begin with the smallest sizes.
    FlagOutliers(widths.crbegin(), widths.crend(), heights.crbegin(), width, height, isOutlier);
    // The flags are numbered like the marks, so the marks must not be reordered before this step.
    DropFlagged(bounds.marks, isOutlier);
    bounds.peakMarkWidth = width.mean;
    bounds.peakMarkHeight = height.mean;
    dotScale = static_cast<float>(std::max(width.mean, height.mean));
    return true;
}

bool CodeAreaStandardizer::Standardize() {
    constexpr int kSmallModule = 8;
    ProjectionMeasures measures = RectifyCodeAreaByPerspective();
    if (IsTimeUp()) return false;
    RaiseModuleSizesToDots();
    if (std::min(edgeModuleSizes[0], edgeModuleSizes[1]) <= kSmallModule) {
        if (!EnlargeFrame()) return false;
        KeepUnchanged(*primaryImage);
    }

    const OV_Quad quad(codeArea->refinedBounds.vertices);
    std::vector<EdgeRecord> refined(4);
    for (int i = 0; i < 4; ++i) refined[i].line = quad.GetEdges()[i];
    const std::vector<EdgeRecord> before = refined;
    if (!LocateEdges(refined, quad.GetCentralPoint(), measures, kAllEdges) || !KeepsOppositeSides(before, refined)) {
        return false;
    }
    JoinEdges(refined);
    if (HasShortEdge(refined) || !AdjustEdgesOutward(refined, measures.contrast, kAllEdges)) return false;
    const bool isVisible = std::all_of(refined.begin(), refined.end(), [this](const EdgeRecord& edge) {
        return Grey().isValidPoint(edge.line.GetStartPoint()) || Grey().isValidPoint(edge.line.GetEndPoint());
    });
    if (!isVisible) return false;

    EdgeFlags isWrong = {};
    DetectWrongEdges(refined, isWrong);
    AdjustWrongEdgeByGrayProjection(refined, measures, isWrong);
    // FinalizeCodeAreaEdges is handed only the contrast, so the member is set first.
    edges = std::move(refined);
    FinalizeCodeAreaEdges(measures.contrast);
    return true;
}

bool CodeAreaStandardizer::RefineEdges() {
    if (!primaryImage || !secondaryImage || secondaryImage->empty() || !codeArea) return false;
    CodeAreaRefinedBounds& bounds = codeArea->refinedBounds;
    markRefinement = true;
    KeepUnchanged(*secondaryImage);
    dotScale = static_cast<float>(std::max(bounds.peakMarkWidth, bounds.peakMarkHeight));
    InitEdgeModuleSizes();
    if (!MeasureMarks()) return false;

    // The steps work in a frame of their own.
    const CodeAreaRefinedBounds kept = bounds;
    const OVQuadPoints corners = codeArea->GetVertices();
    const int width = codeArea->imageWidth, height = codeArea->imageHeight;
    const bool isRefined = Standardize();
    OVQuadPoints refined = codeArea->GetVertices();
    // The copy was made after MeasureMarks, so the thinned marks and their new sizes remain, while
    // changes that Standardize made to the bounds are undone.
    bounds = kept;
    codeArea->imageWidth = width;
    codeArea->imageHeight = height;
    if (!isRefined) {
        codeArea->SetVertices(corners);
        return false;
    }
    // The scale is undone before the shift: with a factor of 2 and an offset of 30, 100 becomes
    // 80.
    for (OVPoint_<int>& p : refined) p = {p.x / scaleFactor + offset.x, p.y / scaleFactor + offset.y};
    // Has to follow the restoring of the bounds, which would bring the old corners back.
    bounds.vertices = refined;
    codeArea->SetVertices(refined);
    return true;
}

}  // namespace orvane::lvx
