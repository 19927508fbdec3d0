/*
 * Decodes an Aztec symbol from its bull's-eye outwards. One of three ways places the grid lines:
 * by seen borders, by even division of the located rectangle, or by a grid fitted to the borders.
 * Each fills mLines and mCentreCell and takes the number of layers from the mode message;
 * SampleAndDecode then cuts out the symbol's lines, samples the modules and decodes them. mCut
 * records crops and warps since the scaled image, so that places can be carried between that image
 * and mWorkImage; both have to change together, along with mCentre and mModuleSizes.
 */
#include "deblur/matrix/deblur_aztec.h"

#include <algorithm>

#include "deblur/grid/module_grid_lines.h"
#include "deblur/grid/region_of_interest_2d.h"
#include "main/lvx_img_readbarcode/aztec_rings.h"
#include "main/lvx_img_readbarcode/matrix_result.h"
#include "matrix/aztec/aztec_decoder.h"
#include "matrix/aztec/aztec_sampler.h"
#include "pipeline/format_groups.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ov_threshold.h"
#include "settings/barcode_format.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

constexpr int kRectificationPasses = 1;
constexpr int kMargin = 4;  // modules that stay around the symbol

enum Corner { kTopRight, kTopLeft, kBottomLeft, kBottomRight };

float MeanSide(const OVQuadPoints& quad) {
    double sum = 0;
    for (size_t i = 0; i < 4; ++i) sum += quad[i].DistanceTo(quad[(i + 1) % 4]);
    return float(sum / 4);
}

DeblurRequest WithModuleSize(DeblurRequest request, float moduleSize) {
    request.moduleSize = moduleSize;
    return request;
}

OVPoint_<int> MiddleOf(const OVQuadPoints& corners) {
    float x = 0, y = 0;
    for (const OVPoint_<int>& corner : corners) {
        x += float(corner.x) / 4;
        y += float(corner.y) / 4;
    }
    return {MathUtils::round(x), MathUtils::round(y)};
}

AztecGridFit::Quad ToPlaces(const OVQuadPoints& pixels) {
    AztecGridFit::Quad places;
    for (size_t i = 0; i < 4; ++i) places[i].Set(float(pixels[i].x), float(pixels[i].y));
    return places;
}

// A square of so many modules about a point.
PixelRect SquareAround(const OVPoint_<int>& centre, float halfSide, const ModuleSizes& moduleSizes) {
    const int reachY = MathUtils::round(halfSide * moduleSizes[0]),
              reachX = MathUtils::round(halfSide * moduleSizes[1]);
    return {centre.y - reachY, centre.y + reachY, centre.x - reachX, centre.x + reachX};
}

PixelRect Widened(const PixelRect& rect, int marginY, int marginX) {
    return {rect.top - marginY, rect.bottom + marginY, rect.left - marginX, rect.right + marginX};
}

}  // namespace

// The base class needs the module size before mKind exists, so a temporary AztecKind supplies the
// number of modules: a full-range bull's-eye of 130 pixels a side gives 10 pixels.
DeblurAztecCode::DeblurAztecCode(const DeblurRequest& request, const OVQuadPoints& bullsEye, bool isFullRange,
                                 Grid grid)
    : Deblur2DBase(WithModuleSize(request, MeanSide(bullsEye) / float(AztecKind(isFullRange).GetBullsEyeSide())),
                   kRectificationPasses, Shape::kSquare),
      mGrid(grid),
      mKind(isFullRange),
      mBullsEye(bullsEye) {}

// The corners come in source pixels and are in scaled pixels from here on. The new mCut starts at
// the scaled image, which is what its FromOriginal and ToOriginal refer to; the way back to the
// source also needs a division by mScale.
void DeblurAztecCode::OnImageScaled() {
    for (OVPoint_<int>& corner : mBullsEye) {
        corner = {MathUtils::round(float(corner.x * mScale)), MathUtils::round(float(corner.y * mScale))};
    }
    mCentre = MiddleOf(mBullsEye);
    mCut.emplace(mWorkImage);
}

void DeblurAztecCode::OnImageRectified(const OVMatrix& transform) {
    mCut->AddWarp(mWorkImage, transform);
    mCentre = MiddleOf(mCut->FromOriginal(mBullsEye));
}

// Succeeds only with a result, whereas ReadOnGrid returns true as soon as the modules have been
// sampled. mModuleInfo is filled by then, so a symbol that did not decode gets a second try on
// sharpened values, without new grid lines, if its modules are large enough.
bool DeblurAztecCode::Run() {
    constexpr float kLeastModule = 0.1f;
    const auto isInside = [this](const OVPoint_<int>& corner) { return mSourceImage.isValidPoint(corner); };
    if (!std::all_of(mBullsEye.begin(), mBullsEye.end(), isInside) || !(mModuleSize >= kLeastModule)) return false;
    if (!ScaleToWorkingModuleSize() || !mWorkImage->isValidPoint(mCentre) || IsTimeUp()) return false;

    if (!ReadOnGrid()) return false;
    if (mResult || !mModuleInfo->HasLargeModules()) return mResult.get() != nullptr;
    mModuleInfo->SharpenModuleValues();
    if (SampleSymbol()) DecodeSymbol();
    return mResult.get() != nullptr;
}

bool DeblurAztecCode::ReadOnGrid() {
    switch (mGrid) {
        case Grid::kSeenLines:
            return ReadFromBullsEye();
        case Grid::kBetweenSides:
            return ReadByEvenLines();
        case Grid::kFitted:
            return ReadByFittedGrid();
    }
    return false;
}

bool DeblurAztecCode::ReadFromBullsEye() {
    const OVRef<OVMatrix> image = mWorkImage;
    const Preparation preparation = PrepareSymbolRegion();
    if (preparation == Preparation::kStopped) return false;
    const bool isFromBullsEye = preparation == Preparation::kDone;
    if (!isFromBullsEye) {
        // The failed attempt may have cropped or warped the image, so the other way starts again
        // from the saved one with a fresh mCut.
        mWorkImage = image;
        mCut.emplace(image);
        mCentre = MiddleOf(mBullsEye);
        if (!RectifyWithoutBullsEye()) return false;
    }

    // A copy, because SampleAndDecode overwrites mCodeRect with the extent of its lines and the
    // second try needs the located rectangle.
    const PixelRect symbol = mCodeRect;
    const PixelRect wide =
        Widened(symbol, kMargin * MathUtils::round(mModuleSizes[0]), kMargin * MathUtils::round(mModuleSizes[1]));
    if (!LocateLines(ClampedToImage(wide), true) || !FindCentreCell()) return false;
    // On the way from the bull's-eye the message has already been read, to learn the symbol's
    // size.
    if (!isFromBullsEye && !ReadModeMessage(false)) return false;
    if (!SampleAndDecode()) return false;
    return mResult || !isFromBullsEye || (LocateLines(symbol, true) && FindCentreCell() && SampleAndDecode());
}

// The mode message has the last word on how many layers there are.
bool DeblurAztecCode::ReadByEvenLines() {
    // The zone's corners lie just outside the code, a grid line on the last pixel before its module.
    const PixelRect located = {mCodeRect.top, mCodeRect.bottom - 1, mCodeRect.left, mCodeRect.right - 1};
    const float height = float(located.bottom - located.top), width = float(located.right - located.left);
    const float side = (height + width) / 2 / mModuleSize;
    const int mostLayers = mKind.isFullRange ? 32 : 4;
    // Grows while the side lies beyond the middle between two sizes: sides of 2a + 1 and 2b + 1
    // modules have their middle at a + b + 1. Compact symbols of one and two layers have 15 and 19
    // modules, so a side of 18 passes 17 and makes two layers.
    int layers = 1;
    while (layers < mostLayers && float(mKind.GetHalfSide(layers) + mKind.GetHalfSide(layers + 1) + 1) < side) ++layers;
    // The first try tests the guess from the size. If the message names another number of layers,
    // the lines are laid anew for that number, and the second message must confirm it.
    for (int tries = 0; tries < 2; ++tries) {
        const int halfSide = mKind.GetHalfSide(layers), modules = 2 * halfSide + 1;
        if (!BuildUniformGridLines(located, {modules, modules}, mLines)) return false;
        mCentreCell = {halfSide, halfSide};
        mModuleSizes = {height / float(modules), width / float(modules)};
        if (!ReadModeMessage(false)) return false;
        if (mSymbol.layers == layers) return SampleAndDecode();
        layers = mSymbol.layers;
    }
    return false;
}

// The sides of a code with small modules are located up to a module off. All the borders between its modules together
// tell in parts of a pixel where they lie.
bool DeblurAztecCode::ReadByFittedGrid() {
    constexpr float kBlockModules = 7;  // about half of it is dark, wherever it lies in the code
    OVMatrix ink;
    const int block = MathUtils::round(kBlockModules * mModuleSize);
    if (!OVThreshold::AdaptiveThshold(*mWorkImage, ink, block, block, 0)) return false;
    const float bullsEyeReach = float(mKind.GetBullsEyeSide()) / 2;  // modules
    AztecGridFit grid(ink, AztecGridFit::Rectangle(bullsEyeReach, bullsEyeReach), ToPlaces(mBullsEye));
    const std::optional<AztecRings> rings = FitAztecRings(grid);
    if (!rings || IsTimeUp()) return false;
    mKind.isFullRange = !rings->isCompact;

    const OVRef<OVMatrix> image = mWorkImage;
    const int ring = mKind.GetModeRing();
    // ReadModeMessage cuts out ring + 2 modules on each side of the centre cell, so a first
    // drawing of that reach serves to learn the number of layers.
    if (!grid.Fit(ring, ring) || !DrawAnew(image, grid, ring + 2) || !ReadModeMessage(false)) return false;
    const int halfSide = mKind.GetHalfSide(mSymbol.layers);
    grid.Fit(ring, halfSide);  // blur moves single borders too far for its verdict; the check words have the last word
    return !IsTimeUp() && DrawAnew(image, grid, halfSide) && SampleAndDecode();
}

// As far as so many modules from the middle one.
bool DeblurAztecCode::DrawAnew(const OVRef<OVMatrix>& image, const AztecGridFit& grid, int halfSide) {
    // Starts from the given image and not from an earlier drawing, so that pixels are not
    // resampled twice and mCut holds a single warp.
    mWorkImage = image;
    mCut.emplace(image);
    // Places count from the middle of the centre module, so the outer borders lie half a module
    // beyond the middle of the last one: a halfSide of 9 reaches 9.5 modules, 19 from side to
    // side.
    const float reach = float(halfSide) + 0.5f;
    const AztecGridFit::Quad corners = grid.ToImage(AztecGridFit::Rectangle(reach, reach));
    const OVRef<OVMatrix> transform = DrawOnEvenGrid(corners, 0, 2 * halfSide + 1, mLines);
    if (!transform) return false;
    mCut->AddWarp(mWorkImage, *transform);
    mCentreCell = {halfSide, halfSide};
    mModuleSizes.fill(float(mLines[0][1] - mLines[0][0]));
    return true;
}

// From the bull's-eye to the symbol

DeblurAztecCode::Preparation DeblurAztecCode::PrepareSymbolRegion() {
    if (MeanSide(mBullsEye) < float(3 * MathUtils::round(mModuleSize))) return Preparation::kNotFromBullsEye;
    // kStopped ends the whole attempt; kNotFromBullsEye sends ReadFromBullsEye to the way without
    // the bull's-eye.
    if (!FindLightSquare() || IsTimeUp()) return Preparation::kStopped;
    const auto isInside = [this](const OVPoint_<int>& corner) { return mWorkImage->isValidPoint(corner); };
    if (!std::all_of(mLightSquare.begin(), mLightSquare.end(), isInside)) return Preparation::kNotFromBullsEye;
    ChooseKind();
    if (!(mModuleSizes[0] > 0) || !(mModuleSizes[1] > 0) || !ReadSizeAroundBullsEye()) {
        return IsTimeUp() ? Preparation::kStopped : Preparation::kNotFromBullsEye;
    }
    return CutOutSymbol();
}

// The border between the bull's-eye's outermost dark ring and the light one within: both are whole, whatever the symbol
// holds.
bool DeblurAztecCode::FindLightSquare() {
    constexpr int kLightCode = 1, kBandModules = 3;
    constexpr float kLeastMargin = 2;  // pixels; the search only leads inwards
    const auto& [topLeft, topRight, bottomRight, bottomLeft] = mBullsEye;
    // As the search goes inwards only, the box has to begin outside the bull's-eye even when its
    // corners are a little off. The border sought lies one module within the dark ring's outer
    // edge: sides of 13 and 11 modules differ by one at each end.
    const int margin = int(std::max(mModuleSize / 2, kLeastMargin));
    const PixelRect box = Widened({std::min(topLeft.y, topRight.y), std::max(bottomRight.y, bottomLeft.y),
                                   std::min(topLeft.x, bottomLeft.x), std::max(topRight.x, bottomRight.x)},
                                  margin, margin);
    BoundaryRefineContext context(mWorkImage.get(), mContourImage);
    context.polarityMode = kLightCode;
    const BoundaryRefinement refinement{
        .band = kBandModules * MathUtils::round(mModuleSize), .formatGroup = BFG_AZTEC, .inwardOnly = true};
    float corners[4][2];
    if (!RefineCodeRegionBoundary(context, ClampedToImage(box), refinement, corners)) return false;
    // These corners start at the top right and run anticlockwise, unlike mBullsEye, which runs
    // clockwise from the top left; SetModuleSizes relies on that order.
    for (size_t i = 0; i < 4; ++i) mLightSquare[i] = {MathUtils::round(corners[i][0]), MathUtils::round(corners[i][1])};
    return true;
}

// From the light square as it lies in the working image.
void DeblurAztecCode::SetModuleSizes() {
    // The corners are pixels within the square, so each side is one longer than their difference:
    // two differences of 109 in a full-range square give (218 + 2) / 22 = 10 pixels. The result
    // depends on mKind and on the state of mCut, so it has to be renewed when either changes.
    const auto [topRight, topLeft, bottomLeft, bottomRight] = mCut->FromOriginal(mLightSquare);
    const float modules = 2 * float(mKind.GetLightSquareSide());
    mModuleSizes = {float(bottomLeft.y - topLeft.y + bottomRight.y - topRight.y + 2) / modules,
                    float(topRight.x - topLeft.x + bottomRight.x - bottomLeft.x + 2) / modules};
}

// The square may be that of the other kind of bull's-eye: then it is clearly larger or smaller than expected.
void DeblurAztecCode::ChooseKind() {
    constexpr int kLeastOfFullRange = 10, kMostOfCompact = 8;
    SetModuleSizes();
    const float side = float(mKind.GetLightSquareSide());
    // The measured square, in modules of the size first assumed. If that was 10 pixels, a square
    // of 110 pixels comes to 11 and the kind becomes full-range; a 9 on either axis leaves the
    // kind as it was.
    const int height = int(mModuleSizes[0] * side / mModuleSize + 0.5f);
    const int width = int(mModuleSizes[1] * side / mModuleSize + 0.5f);
    if (std::min(height, width) >= kLeastOfFullRange) mKind.isFullRange = true;
    if (std::max(height, width) <= kMostOfCompact) mKind.isFullRange = false;
    SetModuleSizes();
}

// Has to follow changes to mCut before the working image, the centre or the module sizes are used
// again, since all three are derived from it.
void DeblurAztecCode::TakeCut() {
    mWorkImage = mCut->GetImage();
    mCentre = MiddleOf(mCut->FromOriginal(mLightSquare));
    SetModuleSizes();
}

// In an image of its own, so that a bad bull's-eye costs little.
bool DeblurAztecCode::ReadSizeAroundBullsEye() {
    constexpr float kReach = 6;  // modules beyond the square
    const OVRef<OVMatrix> image = mWorkImage;
    const float halfSquare = float(mKind.GetLightSquareSide()) / 2;
    mCut->Crop(SquareAround(MiddleOf(mLightSquare), halfSquare + kReach, mModuleSizes));
    bool isRead = false;
    if (mCut->WarpToSquare(mCut->FromOriginal(mLightSquare)) && !IsTimeUp()) {
        TakeCut();
        const float halfMessage = float(mKind.GetModeRing()) + 0.5f;
        mCut->Crop(SquareAround(mCentre, halfMessage + 2, mModuleSizes));
        TakeCut();
        const PixelRect message = ClampedToImage(SquareAround(mCentre, halfMessage + 2, mModuleSizes));
        // The crop ends right behind the modules that are needed, so the last line may be missing,
        // which `true` allows.
        isRead = LocateLines(message, false) && FindCentreCell() && ReadModeMessage(true);
    }
    // Whatever the outcome, the image, the cut and the module sizes go back to the state before
    // the crop; what CutOutSymbol needs from here is the number of layers in mSymbol.
    mWorkImage = image;
    mCut.emplace(image);
    SetModuleSizes();
    return isRead;
}

DeblurAztecCode::Preparation DeblurAztecCode::CutOutSymbol() {
    constexpr int kBandModules = 2;
    constexpr float kLargeModule = 8;  // pixels
    constexpr float kTiltCost = 0.2f;  // the border is made of data, whose modules may favour a tilted line by as much
    const float halfSide = float(mKind.GetHalfSide(mSymbol.layers)) + 0.5f;
    mCut->Crop(SquareAround(MiddleOf(mLightSquare), halfSide + kMargin, mModuleSizes));
    TakeCut();

    // The bull's-eye holds a small symbol upright; a large one needs its own borders for that.
    const bool isSmall = 2 * halfSide <= (mKind.isFullRange ? 33 : 21);
    // This holds for full-range symbols of up to 4 layers, 31 modules a side, and for compact ones
    // of up to 2 layers, 19 modules.
    if (isSmall) {
        if (!mCut->WarpToSquare(mCut->FromOriginal(mLightSquare))) return Preparation::kNotFromBullsEye;
        TakeCut();
        mCodeRect = ClampedToImage(SquareAround(mCentre, halfSide, mModuleSizes));
    } else {
        BoundaryRefineContext context(mWorkImage.get(), mContourImage);
        context.tiltCost = kTiltCost;
        const int band = kBandModules * MathUtils::round(std::max(mModuleSizes[0], mModuleSizes[1]));
        float refined[4][2];
        if (!RefineCodeRegionBoundary(context, ClampedToImage(SquareAround(mCentre, halfSide, mModuleSizes)),
                                      {.band = band, .formatGroup = BFG_AZTEC}, refined)) {
            return Preparation::kStopped;
        }
        OVQuadPoints corners;
        for (size_t i = 0; i < 4; ++i) corners[i] = {int(refined[i][0]), int(refined[i][1])};
        if (!mCut->WarpToSquare(corners, &mCodeRect)) return Preparation::kNotFromBullsEye;
        TakeCut();
    }

    const PixelRect wide = ClampedToImage(
        Widened(mCodeRect, MathUtils::round(kMargin * mModuleSizes[0]), MathUtils::round(kMargin * mModuleSizes[1])));
    mCut->Crop(wide);
    // The crop moves the origin to the corner of `wide`, so the symbol's rectangle has to move
    // along.
    mCodeRect = {mCodeRect.top - wide.top, mCodeRect.bottom - wide.top, mCodeRect.left - wide.left,
                 mCodeRect.right - wide.left};
    if (std::min(mModuleSizes[0], mModuleSizes[1]) < kLargeModule) {
        if (!mCut->Enlarge(2)) return Preparation::kNotFromBullsEye;
        mCodeRect = {2 * mCodeRect.top, 2 * mCodeRect.bottom, 2 * mCodeRect.left, 2 * mCodeRect.right};
    }
    TakeCut();
    return IsTimeUp() ? Preparation::kStopped : Preparation::kDone;
}

bool DeblurAztecCode::RectifyWithoutBullsEye() {
    constexpr int kAnyGroup = 0xfff;
    if (!RectifyCodeRegion(BFG_AZTEC)) return false;
    const ModuleGridEstimate estimate =
        EstimateModuleGrid2D(*mWorkImage, mCodeRect, {mModuleSize, mModuleSize}, mContourImage, nullptr, kAnyGroup);
    mModuleSizes = estimate.moduleSizes;
    return estimate.IsFound();
}

// From the symbol to its text

bool DeblurAztecCode::LocateLines(const PixelRect& rect, bool edgeMode) {
    EdgeRegions regions;
    CreateEdgeRegionsOfInterest1D(*mWorkImage, rect, mModuleSizes, regions);
    return !IsTimeUp() && LocateModuleGridLines(rect, mModuleSizes, regions, mLines, edgeMode, false);
}

bool DeblurAztecCode::FindCentreCell() {
    const ModuleCounts place = {mCentre.y, mCentre.x};
    for (size_t axis = 0; axis < 2; ++axis) {
        const std::vector<int>& lines = mLines[axis];
        // Lines at 0, 10, 20 and 30 with the centre at 15 make 20 the next line and 1 the cell. A
        // centre outside the lines is refused, and so is one right on the middle line, where the
        // choice between two cells would be arbitrary.
        const auto next = std::upper_bound(lines.begin(), lines.end(), place[axis]);
        if (next == lines.begin() || next == lines.end() || lines[lines.size() / 2] == place[axis]) return false;
        mCentreCell[axis] = int(next - lines.begin()) - 1;
    }
    return true;
}

bool DeblurAztecCode::ReadModeMessage(bool mayEndEarly) {
    // Cuts out a small grid with the centre cell in the middle, because ReadAztecCentre takes half
    // the number of rows as its centre. Full-range symbols have a reach of 9, so 19 rows with the
    // centre at 9; when the last line is missing there are 18 rows, and the centre is still 9.
    const int reach = mKind.GetModeRing() + 2;
    GridLines lines;
    for (size_t axis = 0; axis < 2; ++axis) {
        const int count = int(mLines[axis].size()), first = mCentreCell[axis] - reach;
        int last = mCentreCell[axis] + reach + 1;
        if (mayEndEarly && last == count) --last;
        if (first < 0 || last >= count) return false;
        lines[axis].assign(mLines[axis].begin() + first, mLines[axis].begin() + last + 1);
    }
    ImageModuleInfo modules(*mWorkImage, lines, false);
    return ReadAztecCentre(modules, mKind, mSymbol);
}

bool DeblurAztecCode::SampleAndDecode() {
    const int halfSide = mKind.GetHalfSide(mSymbol.layers);
    GridLines lines;
    for (size_t axis = 0; axis < 2; ++axis) {
        const int last = int(mLines[axis].size()) - 1;
        for (int i = mCentreCell[axis] - halfSide; i <= mCentreCell[axis] + halfSide + 1; ++i) {
            // Lines beyond the found ones repeat the outermost line. The grid so keeps the number
            // of modules that the layers ask for, those outside having no width.
            lines[axis].push_back(mLines[axis][size_t(std::clamp(i, 0, last))]);
        }
    }
    mCodeRect = {lines[0].front(), lines[0].back(), lines[1].front(), lines[1].back()};
    mModuleInfo.emplace(*mWorkImage, lines, false);
    if (!SampleSymbol()) return false;
    DecodeSymbol();
    return true;
}

bool DeblurAztecCode::SampleSymbol() {
    if (IsTimeUp()) return false;
    // Unless both are wanted, only a symbol of the requested kind, mirrored or not, goes on.
    if (mMirrorMode != MM_BOTH && mSymbol.isMirrored != (mMirrorMode == MM_MIRROR)) return false;
    const AztecOrientationMarks marks(mKind, mModuleInfo->GetRows() / 2, mSymbol);
    mModuleInfo->MarkAztecFixedPatterns(mKind.isFullRange, marks.dark, marks.light);
    mModuleInfo->AssignModuleVotes(mModuleInfo->MeasureAztecGreyLevels());
    mModuleInfo->ResolveUncertainModules();
    mBitMatrix = TurnedToStandard(*mModuleInfo->MakeBitMatrix());
    return !IsTimeUp();
}

OVRef<matrixcore::BitMatrix> DeblurAztecCode::TurnedToStandard(const matrixcore::BitMatrix& bits) const {
    const int side = int(bits.width), last = side - 1;
    auto turned = MakeOVRefOfObject<matrixcore::BitMatrix>(side, side);
    // Goes through the target modules and looks up where each comes from, as {row, column}.
    // Without mirroring, orientation 1 fetches the top left module from row 0 and column `last`,
    // the top right corner.
    for (int y = 0; y < side; ++y) {
        for (int x = 0; x < side; ++x) {
            // Row and column before a quarter turn for each step of the orientation.
            const int places[2][4][2] = {{{y, x}, {x, last - y}, {last - y, last - x}, {last - x, y}},
                                         {{last - x, last - y}, {y, last - x}, {x, y}, {last - y, x}}};
            const int* place = places[mSymbol.isMirrored][mSymbol.orientation];
            if (bits.get(uint64_t(place[1]), uint64_t(place[0]))) turned->set(uint64_t(x), uint32_t(y));
        }
    }
    return turned;
}

std::vector<OVRef<matrixcore::ResultPoint>> DeblurAztecCode::GetCornersInSource() const {
    const auto [top, bottom, left, right] = mCodeRect;
    const OVQuadPoints corners = mCut->ToOriginal({{{left, top}, {right, top}, {right, bottom}, {left, bottom}}});
    std::vector<OVRef<matrixcore::ResultPoint>> points;
    // Goes clockwise from the corner with the three dark marks, which is the top right one of the
    // image at orientation 1.
    for (size_t i = 0; i < 4; ++i) {
        const OVPoint_<int>& corner = corners[(size_t(mSymbol.orientation) + i) % 4];
        points.push_back(
            MakeOVRefOfObject<matrixcore::ResultPoint>(float(corner.x / mScale), float(corner.y / mScale)));
    }
    return points;
}

int DeblurAztecCode::MeasureSamplingConfidence() const {
    const auto middle = [](const std::vector<int>& lines, int module) {
        return MathUtils::round(float(lines[size_t(module)] + lines[size_t(module) + 1]) / 2);
    };
    const int halfSide = mKind.GetHalfSide(mSymbol.layers);
    ModuleCounts first, last;  // places of the outermost modules
    for (size_t axis = 0; axis < 2; ++axis) {
        // There is one line more than modules, so the last module has the index size - 2. Clamping
        // keeps both ends on existing modules where SampleAndDecode had to repeat lines.
        const int lastModule = int(mLines[axis].size()) - 2;
        first[axis] = middle(mLines[axis], std::max(mCentreCell[axis] - halfSide, 0));
        last[axis] = middle(mLines[axis], std::min(mCentreCell[axis] + halfSide, lastModule));
    }
    const OVPoint_<int> corners[4] = {
        {first[1], first[0]}, {last[1], first[0]}, {last[1], last[0]}, {first[1], last[0]}};
    const auto cornerAt = [&](int i) {
        const OVPoint_<int>& corner = corners[(mSymbol.orientation + i) % 4];
        return MakeOVRefOfObject<matrixcore::ResultPoint>(corner.x, corner.y);
    };
    AztecSampler sampler(mWorkImage, mWorkImage, mHints);
    const int side = int(mBitMatrix->width);
    return ScoreSampling(sampler,
                         sampler.CreateTransform(cornerAt(0), cornerAt(1), cornerAt(3), cornerAt(2), side, side));
}

void DeblurAztecCode::DecodeSymbol() {
    auto places = MakeOVRefOfObject<OVArray<OVRef<matrixcore::ResultPoint>>>(4);
    const auto symbol = MakeOVRefOfObject<AztecSamplerResult>(places, !mKind.isFullRange, mSymbol.dataCodewords,
                                                              mSymbol.layers, (mModuleSizes[0] + mModuleSizes[1]) / 2);
    symbol->SetBitMatrix(mBitMatrix);
    int levelScore = 0;
    const OVRef<matrixcore::DecoderResult> decoded = matrixcore::aztec::Decoder().decode(symbol, &levelScore);
    // mResult stays empty here, which is what lets Run try again with sharpened values.
    if (!decoded) return;

    using matrixcore::ResultPoint;
    const std::vector<OVRef<ResultPoint>> corners = GetCornersInSource();
    const auto side = [&](size_t a, size_t b) { return ResultPoint::distance(*corners[a], *corners[b]); };
    // The corners and the module size are given in source pixels, hence the division by mScale;
    // width and height are means of opposite sides.
    mResult = matrixcore::MakeMatrixResult(*decoded, corners, BF_AZTEC, MathUtils::round(float(mModuleSize / mScale)),
                                           int((side(0, 1) + side(2, 3)) / 2), int((side(3, 0) + side(1, 2)) / 2), 0,
                                           decoded->getRawBytes());
    const int modules = int(mBitMatrix->width);
    // The sign tells the kind: 3 is a full-range symbol with three layers, -3 a compact one.
    mResult->aztecDetails = CAztecDetails(modules, modules, mKind.isFullRange ? mSymbol.layers : -mSymbol.layers);
    mResult->setConfidence(matrixcore::CombineLevelAndCodewordScore(
        levelScore, matrixcore::ScoreDecodedCodewords(*decoded, MeasureSamplingConfidence())));
    mResult->setModuleMatrix(mBitMatrix);
    mResult->setMirroredSymbol(mSymbol.isMirrored);
}

}  // namespace orvane::lvx
