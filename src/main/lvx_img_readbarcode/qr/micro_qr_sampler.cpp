/*
 * Finds one Micro QR symbol in a binary image and reads its modules into a bit matrix.
 * LocateSymbol takes the finder pattern and its module size, looks for the outline by a white
 * rectangle and, failing that, by growing a box from the finder pattern, then derives the
 * dimension and a perspective transform. SampleModules reads the grid through that transform and
 * stores matrix and confidence in the same result. Corners are kept in row order, pixel bounds
 * include their last column and row, and the step from pixels to outer borders is made once, after
 * the dimension is known.
 */
#include "main/lvx_img_readbarcode/qr/micro_qr_sampler.h"

#include <algorithm>
#include <array>
#include <cstdint>

#include "main/lvx_img_readbarcode/grid_sampler.h"
#include "main/lvx_img_readbarcode/qr/finder_search.h"
#include "main/lvx_img_readbarcode/qr/white_rectangle.h"
#include "pipeline/decode_hints.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {

using matrixcore::ResultPoint;
using matrixcore::WhiteRectangleDetector;
using matrixcore::qrcode::FinderPattern;

namespace {

// Inclusive pixel positions. FindOutlineFromFinder unpacks them by position, so the order of the
// members matters.
struct Bounds {
    int left = -1, right = -1, top = -1, bottom = -1;
};

// Image points of the module points (0, 0), (n, 0), (0, n), (n, n).
using Corners = std::array<OVRef<ResultPoint>, 4>;

// The corners may be read only when found is set: the white rectangle search can return before
// filling them.
struct Outline {
    Bounds bounds;
    Corners corners;
    bool found = false;
};

// The white border around the symbol, which is in the middle of the image.
Outline FindOutlineByWhiteRectangle(const LVXMicroQRModuleSampler& sampler, float moduleSize) {
    const OVRef<OVMatrix>& image = sampler.image_;
    const int width = image->GetCols(), height = image->GetRows();
    const float leastStart = 0.2f * float(std::min(width, height));
    const int pattern = MathUtils::round(3 * moduleSize);
    // At least a fifth of the shorter side. In an image of 300 by 200 a module size of 6 gives 18,
    // below 40, so the search starts at 40; a module size of 15 gives 45, which is used.
    const int startSize = float(pattern) >= leastStart ? pattern : int(leastStart);
    const OVRef<WhiteRectangleDetector> detector =
        WhiteRectangleDetector::Create(image, startSize, width >> 1, height >> 1);
    const WhiteRectangleDetector::StopFlag* stop = sampler.hints_ ? &sampler.hints_->skip : nullptr;
    Outline outline;
    Bounds& bounds = outline.bounds;
    if (!detector ||
        !detector->ExpandBorders(&bounds.left, &bounds.right, &bounds.top, &bounds.bottom, stop, 0, false)) {
        return outline;
    }
    const WhiteRectangleDetector::Points points =
        detector->detect(stop, bounds.left, bounds.right, bounds.top, bounds.bottom, false);
    if (points.empty()) return outline;

    // The corner opposite the finder pattern may be light: the other three make it up.
    outline.corners = {points[0], points[2], points[1], points[3]};
    const int acrossX = int(points[2]->getX() - points[0]->getX()),
              acrossY = int(points[2]->getY() - points[0]->getY());
    // The points are shared with outline.corners, so moving points[3] moves the fourth corner too.
    // From (10, 10), (76, 12) and (8, 76) the step across is (66, 2), which puts it at (74, 78).
    points[3]->setX(points[1]->getX() + float(acrossX));
    points[3]->setY(points[1]->getY() + float(acrossY));
    outline.found = true;
    return outline;
}

bool HasDarkInColumn(const OVMatrix& image, int column, int top, int end) {
    for (int y = top; y < end; y++) {
        if (image.ptr(y)[column] == kInk) return true;
    }
    return false;
}

// The test left < end keeps std::find from running past an empty or reversed range; the loop in
// HasDarkInColumn needs no such test. Neither checks that the row or column is within the image,
// which is up to the caller.
bool HasDarkInRow(const OVMatrix& image, int row, int left, int end) {
    const uint8_t* pixels = image.ptr(row);
    return left < end && std::find(pixels + left, pixels + end, kInk) != pixels + end;
}

// Grows a box from the finder pattern over the symbol until its borders are light.
Bounds GrowMicroQRBounds(const OVMatrix& image, const FinderPattern& finder, float moduleSize) {
    // The centre of the finder pattern lies 3.5 modules inside the symbol. The box therefore
    // starts one module in from the left and top, and ends 10 modules in, still within the
    // smallest symbol of 11. With modules of 10 pixels and the centre at 135, it runs from 110 to
    // 200 in a symbol from 100 to 210.
    constexpr float kInside = 2.5f, kBeyond = 6.5f, kSpan = 10.5f;  // modules
    const int width = image.GetCols(), height = image.GetRows();
    const float centreX = float(int(finder.getX())), centreY = float(int(finder.getY()));
    Bounds bounds;
    bounds.top = int(std::max(centreY - kInside * moduleSize, 0.0f));
    bounds.left = int(std::max(centreX - kInside * moduleSize, 0.0f));
    // Clamped to the width, not to the last column: a box that reaches this value is turned down
    // by FindOutlineFromFinder.
    bounds.right = int(std::min(centreX + kBeyond * moduleSize, float(width)));
    bounds.bottom = int(std::min(centreY + kBeyond * moduleSize, float(height)));
    const int span = MathUtils::round(kSpan * moduleSize);

    // Added in 64 bits, so that a huge span cannot overflow before it is cut to the height.
    const int rowsEnd = int(std::min<int64_t>(int64_t(bounds.top) + span, height)), rowsTop = bounds.top;
    while (bounds.left >= 1 && HasDarkInColumn(image, bounds.left - 1, rowsTop, rowsEnd)) bounds.left--;
    while (bounds.right + 1 < width && HasDarkInColumn(image, bounds.right + 1, rowsTop, rowsEnd)) bounds.right++;

    // Has to follow the growth to the left, since the span of columns is counted from the final
    // left border.
    const int columnsEnd = int(std::min<int64_t>(int64_t(bounds.left) + span, width));
    while (bounds.top >= 1 && HasDarkInRow(image, bounds.top - 1, bounds.left, columnsEnd)) bounds.top--;
    while (bounds.bottom + 1 < height && HasDarkInRow(image, bounds.bottom + 1, bounds.left, columnsEnd)) {
        bounds.bottom++;
    }
    return bounds;
}

// The corners are those of an upright box, so a tilt of the symbol is not followed here.
Outline FindOutlineFromFinder(const OVMatrix& image, const FinderPattern& finder, float moduleSize) {
    Outline outline;
    outline.bounds = GrowMicroQRBounds(image, finder, moduleSize);
    const auto& [left, right, top, bottom] = outline.bounds;
    outline.found = left >= 0 && top >= 0 && right < image.GetCols() && bottom < image.GetRows();
    outline.corners = {MakeOVRefOfObject<ResultPoint>(left, top), MakeOVRefOfObject<ResultPoint>(right, top),
                       MakeOVRefOfObject<ResultPoint>(left, bottom), MakeOVRefOfObject<ResultPoint>(right, bottom)};
    return outline;
}

// The nearest of the four sizes of the code; 0 when the outline is too small.
int DimensionOf(const Corners& corners, float moduleSize) {
    constexpr int kDimensions[4] = {11, 13, 15, 17};
    const auto modules = [&](int a, int b, int c, int d) {
        const float sides =
            ResultPoint::distance(*corners[a], *corners[b]) + ResultPoint::distance(*corners[c], *corners[d]);
        return MathUtils::truncate(std::max(9.0f, sides / moduleSize * 0.5f + 0.5f));
    };
    // The longer direction decides. Sides of 65 pixels at module size 6 give 65 / 6 + 0.5 = 11.3,
    // cut to 11, and (11 - 8) >> 1 = 1 means 11 modules. A count of 12 goes up to 13, one of 9
    // gives version 0, and anything larger than 17 is held at 17.
    const int version = std::max((modules(2, 3, 0, 1) - 8) >> 1, (modules(1, 3, 0, 2) - 8) >> 1);
    return version < 1 ? 0 : kDimensions[std::min(version, 4) - 1];
}

// The corners found are pixels of the symbol; it ends at the far side of the last ones.
void MoveCornersToInkBorder(Corners& corners) {
    // Call it once per outline, as each call adds a pixel. Columns 100 to 165 become the borders
    // 100 and 166, the full 66 pixels of 11 modules of 6.
    for (int right : {1, 3}) corners[right]->setX(corners[right]->getX() + 1);
    for (int bottom : {2, 3}) corners[bottom]->setY(corners[bottom]->getY() + 1);
}

OVRef<LVXSamplerResult> LocateSymbol(LVXMicroQRModuleSampler& sampler, const LVX_CodeArea& codeArea) {
    OVRef<matrixcore::qrcode::FinderPatternInfo> info;
    matrixcore::qrcode::FinderPatternFinder(sampler.image_, true).findEx(info, codeArea, nullptr);
    if (!info) return {};
    const FinderPattern& finder = *info->topLeft;
    const float moduleSize = finder.getEstimatedModuleSize();
    // Written as a negation so that NaN is refused too. DimensionOf divides by this size.
    if (!(moduleSize >= 1)) return {};

    Outline outline = FindOutlineByWhiteRectangle(sampler, moduleSize);
    int dimension = outline.found ? DimensionOf(outline.corners, moduleSize) : 0;
    // Light all around, the finder pattern alone can look like the whole of a small symbol.
    if (dimension == 0) {
        outline = FindOutlineFromFinder(*sampler.image_, finder, moduleSize);
        dimension = outline.found ? DimensionOf(outline.corners, moduleSize) : 0;
    }
    if (dimension == 0) return {};
    MoveCornersToInkBorder(outline.corners);
    const auto& [first, second, third, fourth] = outline.corners;

    const OVRef<OVMatrix> transform = sampler.CreateTransform(first, second, third, fourth, dimension, dimension);
    // The result takes the corners going round the symbol, whereas CreateTransform takes them row
    // by row. The bounds were not moved with the corners, so the pixel size still needs the + 1.
    auto result = MakeOVRefOfObject<LVXSamplerResult>(LVXSamplerResult::Points{first, second, fourth, third}, transform,
                                                      moduleSize, outline.bounds.right - outline.bounds.left + 1,
                                                      outline.bounds.bottom - outline.bounds.top + 1, false);
    // The symbol is square: SampleModules uses the column count for the rows as well.
    result->SetModuleGridSize(dimension, 0);
    return result;
}

void SampleModules(const LVXMicroQRModuleSampler& sampler, LVXSamplerResult& result, OVRef<OVMatrix>& moduleGrey) {
    constexpr float kMajorityModuleSize = 5;  // below it nine pixels reach into the neighbours
    const int dimension = result.GetModuleColumns();
    int confidence = 0;
    OVRef<matrixcore::BitMatrix> modules;
    SampleModuleGrid(sampler, modules, sampler.image_, moduleGrey, {dimension, dimension, result.GetTransform()},
                     {.majority3x3 = result.GetModuleSize() >= kMajorityModuleSize, .truncateCoordinates = true},
                     &confidence);
    result.SetBitMatrix(modules);
    result.SetConfidence(confidence);
}

}  // namespace

LVXMicroQRModuleSampler::LVXMicroQRModuleSampler(OVRef<OVMatrix> binaryImage, OVRef<OVMatrix> greyImage,
                                                 DecodeHints* hints)
    : LVXBarocdeModuleSampler(hints) {
    image_ = binaryImage;
    secondImage_ = greyImage;
}

// Maps module coordinates to image coordinates: with 11 columns and rows, (11, 11) lands on
// bottomRight. Both arrays must keep the same corner order, and no corner may be null.
OVRef<OVMatrix> LVXMicroQRModuleSampler::CreateTransform(Point topLeft, Point topRight, Point bottomLeft,
                                                         Point bottomRight, int columns, int rows) {
    const float width = float(columns), height = float(rows);
    const std::array<OVPoint_<float>, 4> modules = {{{0, 0}, {width, 0}, {0, height}, {width, height}}};
    std::array<OVPoint_<float>, 4> image;
    const ResultPoint* corners[4] = {topLeft.get(), topRight.get(), bottomLeft.get(), bottomRight.get()};
    for (int i = 0; i < 4; i++) image[i] = {corners[i]->getX(), corners[i]->getY()};
    return OVTransform::GetPerspectiveTransform(modules, image);
}

void SampleMicroQRCode(std::vector<OVRef<LVXSamplerResult>>& results, OVRef<OVMatrix>& binaryImage,
                       OVRef<OVMatrix>& greyImage, OVRef<OVMatrix>& moduleGrey, LVX_CodeArea* codeArea,
                       DecodeHints* hints) {
    // Cleared before the checks, so a call that gives up leaves no results of an earlier one.
    results.clear();
    if (!binaryImage || binaryImage->empty() || !codeArea) return;
    LVXMicroQRModuleSampler sampler(binaryImage, greyImage, hints);
    const OVRef<LVXSamplerResult> result = LocateSymbol(sampler, *codeArea);
    if (!result) return;
    SampleModules(sampler, *result, moduleGrey);
    if (result->GetBitMatrix()) results.push_back(result);
}

}  // namespace orvane::lvx
