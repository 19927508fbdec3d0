// The second way to a blurred QR code: between its alignment patterns, for prints that are bent as well.
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "deblur/grid/module_grid_lines.h"
#include "deblur/matrix/deblur_qr.h"
#include "deblur/matrix/deblur_qr_cells.h"
#include "localization/shapes/alignment_pattern_search.h"
#include "main/lvx_img_readbarcode/grid_sampler.h"
#include "main/lvx_img_readbarcode/qr/qr_sampler.h"
#include "main/lvx_img_readbarcode/qr/qr_version.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/image_limits.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/ov_image_process.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

constexpr int kFirstTableVersion = 2;  // version 1 has no alignment patterns
// Index 38 is version 40, since index 0 stands for version 2.
constexpr int kMostTableIndex = 38;

// The order in which RefineFinderPatternBox stores the corners of a finder pattern.
enum FinderCorner { kTopRight, kTopLeft, kBottomLeft, kBottomRight };

OVRef<OVMatrix> Binarized(const OVMatrix& grey) {
    constexpr int kBlock = 21, kCompensation = 10;
    auto binary = MakeOVRefOfObject<OVMatrix>();
    // Filling is left out for images above the pixel limit. The product is taken in 64 bits, so
    // large images don't overflow it.
    const bool fillsInnerSpace = int64_t{grey.GetRows()} * grey.GetCols() <= kMaxFillPixels;
    if (!OV_ImageProcess::BinImgWithFillInnerSpace(grey, *binary, kBlock, kBlock, kCompensation, fillsInnerSpace)) {
        return {};
    }
    return binary;
}

// The 18 version modules beside a finder pattern: three steps away from it, six along it.
struct VersionBlock {
    OVPoint_<float> first, last;  // nearest to the finder pattern, at the code's edge and at the data
    OVPoint_<float> outward;      // a module away from the finder pattern
    OVRect_<int> window;
};

// kDone only says that the window was large enough; the version is 0 if the bits named none.
enum class Reading { kWindowTooSmall, kDone };

// Samples the 18 modules one by one and looks their bits up as a version. If the window is too
// small, the version isn't touched at all.
Reading ReadVersion(const OVMatrix& image, const VersionBlock& block, int& version) {
    constexpr int kLeastSide = 7, kAlong = 6, kAcross = 3;
    const OVMatrix cut(image, block.window, false);
    if (cut.GetRows() < kLeastSide || cut.GetCols() < kLeastSide) return Reading::kWindowTooSmall;
    version = 0;
    const OVRef<OVMatrix> binary = Binarized(cut);
    if (!binary) return Reading::kDone;
    // A window may begin outside the image, but the cut can't, so its origin is taken as 0 there.
    // The sample points are in image coordinates and are shifted by this origin.
    const float left = float(std::max(block.window.x, 0)), top = float(std::max(block.window.y, 0));
    int bits = 0;
    // The highest bit comes first: the module at the data end next to the finder pattern becomes
    // bit 17, and the outermost one at the code's edge becomes bit 0.
    for (int i = kAlong - 1; i >= 0; --i) {
        const float share = float(i) / float(kAlong - 1);
        for (int j = 0; j < kAcross; ++j) {
            const float x = block.first.x + (block.last.x - block.first.x) * share + float(j) * block.outward.x;
            const float y = block.first.y + (block.last.y - block.first.y) * share + float(j) * block.outward.y;
            const int column = std::clamp(MathUtils::round(x - left), 0, binary->GetCols() - 1);
            const int row = std::clamp(MathUtils::round(y - top), 0, binary->GetRows() - 1);
            bits = bits << 1 | (binary->ptr(row)[column] == kInk);
        }
    }
    const matrixcore::qrcode::QRVersion* found = matrixcore::qrcode::QRVersion::decodeVersionInformation(bits);
    if (found) version = found->versionNumber;
    return Reading::kDone;
}

struct FinderModule {  // of a finder pattern's outline
    // Two opposite sides of seven modules each make 14, so widths of 70 and 72 pixels give about
    // 10.1 a module.
    explicit FinderModule(const OVQuadPoints& c)
        : width(float(c[kTopRight].x - c[kTopLeft].x + c[kBottomRight].x - c[kBottomLeft].x) / 14),
          height(float(c[kBottomLeft].y - c[kTopLeft].y + c[kBottomRight].y - c[kTopRight].y) / 14) {}
    float width, height;
};

// The corners may be skewed, so the outermost ones set the box. Both ends belong to it, hence the
// added 1.
OVRect_<int> BoxAround(const OVQuadPoints& c, int toLeft, int toTop, int toOthers) {
    const int left = std::min(c[kTopLeft].x, c[kBottomLeft].x) - toLeft;
    const int top = std::min(c[kTopLeft].y, c[kTopRight].y) - toTop;
    const int right = std::max(c[kTopRight].x, c[kBottomRight].x) + toOthers;
    const int bottom = std::max(c[kBottomLeft].y, c[kBottomRight].y) + toOthers;
    return {left, top, right - left + 1, bottom - top + 1};
}

OVPoint_<int> CentreOf(const OVQuadPoints& corners) {
    OVPoint_<int> sum;
    for (const OVPoint_<int>& corner : corners) sum = {sum.x + corner.x, sum.y + corner.y};
    return {sum.x / 4, sum.y / 4};
}

int LineCountOf(const GridLines& lines) { return int(lines[0].size()); }

}  // namespace

// Both blocks name the version; where they disagree, what lies nearest to the counted lines holds.
void DeblurQRCode::ReadVersionInformation() {
    // A code of version v has 4 * v + 18 lines: 46 lines give 44 / 4 - 4 = 7. The division drops a
    // remainder, so surplus lines don't raise the version until there are four.
    const int fromLines = (LineCountOf(mLines) - 2) / 4 - 4;
    // Five modules reach over the light separator and the three version modules, with one to
    // spare.
    const int near = MathUtils::round(mFinderModuleSize), far = 5 * near;
    const OVQuadPoints &right = mFinders[1].corners, &below = mFinders[2].corners;
    const FinderModule rightModule(right), belowModule(below);
    // The separator is half a module past at 0.5, so the nearest version modules have their
    // centres 1.5 modules from the finder pattern. Along it they run from row 0, at 0.5 modules,
    // to row 5, which is 1.5 modules above its lower edge.
    const VersionBlock topRight = {
        {float(right[kTopLeft].x) - 1.5f * rightModule.width, float(right[kTopLeft].y) + 0.5f * rightModule.height},
        {float(right[kBottomLeft].x) - 1.5f * rightModule.width,
         float(right[kBottomLeft].y) - 1.5f * rightModule.height},
        {-rightModule.width, 0},
        BoxAround(right, far, near, near)};
    // The same block mirrored at the diagonal: it runs along x and steps upwards, away from the
    // finder pattern.
    const VersionBlock bottomLeft = {
        {float(below[kTopLeft].x) + 0.5f * belowModule.width, float(below[kTopLeft].y) - 1.5f * belowModule.height},
        {float(below[kTopRight].x) - 1.5f * belowModule.width, float(below[kTopRight].y) - 1.5f * belowModule.height},
        {0, -belowModule.height},
        BoxAround(below, near, far, near)};
    int first = 0, second = 0;
    // Without two usable windows mVersionIndex keeps its -1, and DecodeByAlignmentPartition goes
    // by the lines alone.
    if (ReadVersion(*mWorkImage, topRight, first) == Reading::kWindowTooSmall ||
        ReadVersion(*mWorkImage, bottomLeft, second) == Reading::kWindowTooSmall) {
        return;
    }
    int version = fromLines;
    // Two equal readings outweigh the counted lines, however far apart they are. If both are 0,
    // neither block was readable and the counted version stays.
    if (first == second) {
        if (first != 0) version = first;
    } else {
        const float counted = float(LineCountOf(mLines) - 18) / 4;
        for (const int candidate : {first, second}) {
            // On a tie the reading wins over the count. 48 lines count as 7.5 and are cut to
            // version 7, so a block that reads 8 is just as near and is taken.
            if (std::abs(float(candidate) - counted) <= std::abs(float(version) - counted)) version = candidate;
        }
    }
    mVersionIndex = version - kFirstTableVersion;
}

void DeblurQRCode::DecodeByAlignmentPartition() {
    const int indexFromLines = (LineCountOf(mLines) - 2) / 4 - 4 - kFirstTableVersion;
    if (mVersionIndex == -1) mVersionIndex = indexFromLines;
    // Version 1 ends here with index -1, as it has no alignment patterns to work with.
    if (mVersionIndex < 0 || mVersionIndex > kMostTableIndex) return;
    // Index 5 is version 7 and has 45 modules.
    const int modules = 4 * mVersionIndex + 25;
    if (mVersionIndex != indexFromLines) {  // too many borders were missed to complete the others
        GridLines even;
        if (!BuildUniformGridLines(mCodeRect, {modules, modules}, even)) return;
        // Only an axis with the wrong number of lines gets even ones; measured lines that fit are
        // kept. The steps below take the number of modules from mLines, so it must agree with
        // mVersionIndex.
        for (size_t axis = 0; axis < 2; ++axis) {
            if (std::ssize(mLines[axis]) != modules + 1) mLines[axis] = std::move(even[axis]);
        }
    }

    const int positions = int(matrixcore::qrcode::AlignmentPatternPositions(mVersionIndex).size());
    AlignmentGrid grid(positions, positions);
    LocateAlignmentPatterns(grid);
    constexpr int kFinderPatterns = 3;
    int locatedCount = 0, straightCount = 0;
    for (int row = 0; row < positions; ++row) {
        for (int column = 0; column < positions; ++column) {
            const AlignmentNode& node = grid.NodeAt(row, column);
            if (!node.IsLocated()) continue;
            ++locatedCount;
            // Counts the patterns that lie within a quarter of mGivenModuleSize of the place the
            // grid lines predict.
            straightCount += 4 * node.located.DistanceTo(node.predicted) < mGivenModuleSize;
        }
    }
    // At least half of the alignment patterns must be found. With 3 positions a side there are 9 -
    // 3 = 6, so three are enough and two aren't.
    if (2 * locatedCount < positions * positions - kFinderPatterns) return;
    // Set only after the count, which must not include the finder patterns.
    grid.NodeAt(0, 0).located = CentreOf(mFinders[0].corners);
    grid.NodeAt(0, positions - 1).located = CentreOf(mFinders[1].corners);
    grid.NodeAt(positions - 1, 0).located = CentreOf(mFinders[2].corners);

    const bool followsBorders = mHints && mHints->deformationResisted;
    const AlignmentGrid::Rectification rectification = {.outwardPush = 5 * MathUtils::round(mGivenModuleSize),
                                                        .snapsToLines = followsBorders};
    if (!grid.RectifyCellsPiecewise(*mWorkImage, mLines, rectification, mContourImage)) return;
    if (SampleCellsDirectly(grid)) DecodeSampledMatrix();
    // If every located pattern lies where the lines predicted it, the code isn't bent, and fitting
    // the cells one by one is skipped.
    if (mResult || straightCount == locatedCount) return;
    ReadByGridBlocks(grid, followsBorders);
}

void DeblurQRCode::LocateAlignmentPatterns(AlignmentGrid& grid) const {
    constexpr int kReach = 6, kFinderCentre = 3;  // modules
    const std::vector<int>& positions = matrixcore::qrcode::AlignmentPatternPositions(mVersionIndex);
    const int last = grid.GetNodeRows() - 1, modules = int(mLines[0].size()) - 1;
    for (int i = 0; i <= last; ++i) {
        // Stopping early leaves the remaining nodes without a located place, and the caller's
        // count decides whether enough were found.
        if (IsTimeUp()) return;
        for (int j = 0; j <= last; ++j) {
            AlignmentNode& node = grid.NodeAt(i, j);
            const bool isFinder = (i == 0 && (j == 0 || j == last)) || (i == last && j == 0);
            node.module = {positions[size_t(i)], positions[size_t(j)]};
            // At the corners the node is the centre of the finder pattern instead of a table
            // position: module 3 at the start and, for 45 modules, module 41 at the end.
            if (isFinder) {
                node.module = {i == 0 ? kFinderCentre : modules - 1 - kFinderCentre,
                               j == 0 ? kFinderCentre : modules - 1 - kFinderCentre};
            }
            const auto [row, column] = node.module;
            const OVRef<matrixcore::ResultPoint> centre = GetModuleCentre(row, column);
            node.predicted = {int(centre->getX()), int(centre->getY())};
            if (isFinder) continue;

            // Patterns near the edge would ask for lines outside the grid; they get the outermost
            // line instead.
            const auto lineAt = [](const std::vector<int>& lines, int index) {
                return lines[size_t(std::clamp(index, 0, int(lines.size()) - 1))];
            };
            // The window spans six modules on both sides of the predicted one. The far border of
            // module column + 6 is line column + 7.
            const int left = std::max(lineAt(mLines[1], column - kReach), 0),
                      right = lineAt(mLines[1], column + kReach + 1);
            const int top = std::max(lineAt(mLines[0], row - kReach), 0), bottom = lineAt(mLines[0], row + kReach + 1);
            const OVMatrix window(*mWorkImage, {left, top, right - left + 1, bottom - top + 1}, false);
            // The probe works in coordinates of the window, so its origin is subtracted here and
            // added again to the centre found.
            AlignmentPatternProbe probe{.expected = {node.predicted.x - left, node.predicted.y - top}};
            ExtractContoursAndLines(probe, mFinderModuleSize, window, nullptr, mContourImage, nullptr, nullptr);
            if (probe.IsFound()) node.located = {probe.centre.x + left, probe.centre.y + top};
        }
    }
}

// Each cell's modules through a perspective of its own, from one binary image.
bool DeblurQRCode::SampleCellsDirectly(const AlignmentGrid& grid) {
    // From this many pixels a module on, the sampling uses a 3 by 3 majority.
    constexpr float kMajorityModuleSize = 5;
    const OVRef<OVMatrix> binary = Binarized(*mWorkImage);
    if (!binary) return false;
    const LVXQRModuleSampler sampler(binary, {}, mHints, mIsModel1);
    const int modules = int(mLines[0].size()) - 1, last = grid.GetCellRows() - 1;
    // All cells write into this one matrix, each into its own range of modules.
    auto bits = MakeOVRefOfObject<matrixcore::BitMatrix>(modules, modules);
    for (int i = 0; i <= last; ++i) {
        for (int j = 0; j <= last; ++j) {
            std::vector<OVPoint_<float>> inSymbol, inImage;
            for (const AlignmentNode* node : grid.GetCornerNodes(i, j)) {
                // Nodes stand for module centres, hence the added half. The x coordinate comes
                // from the column, which is the second entry of a node's module.
                inSymbol.emplace_back(float(node->module[1]) + 0.5f, float(node->module[0]) + 0.5f);
                inImage.emplace_back(float(node->GetPlace().x), float(node->GetPlace().y));
            }
            const AlignmentNode &first = grid.NodeAt(i, j), &end = grid.NodeAt(i + 1, j + 1);
            // Modules on a shared node go to the upper or left cell, so none is sampled twice. For
            // 45 modules with a node at 22, the first cell takes rows 0 to 22 and the second
            // starts at 23. Nodes on finder patterns never set a bound, as the outer cells run to
            // the edge of the code.
            const int top = i == 0 ? 0 : first.module[0] + 1, left = j == 0 ? 0 : first.module[1] + 1;
            const int bottom = i == last ? modules : end.module[0] + 1, right = j == last ? modules : end.module[1] + 1;
            OVRef<matrixcore::BitMatrix> sampled;
            OVRef<OVMatrix> moduleGrey;
            int confidence = 0;
            SampleModuleGrid(
                sampler, sampled, binary, moduleGrey,
                {right - left, bottom - top, OVTransform::GetPerspectiveTransform(inSymbol, inImage), left, top},
                {.majority3x3 = mFinderModuleSize >= kMajorityModuleSize, .truncateCoordinates = true}, &confidence,
                bits);
            // One cell without a sample spoils the whole matrix; mBitMatrix isn't replaced then.
            if (!sampled) return false;
        }
    }
    mBitMatrix = bits;
    return true;
}

// Fits the lines cell by cell and reads the modules from the resulting blocks. The outcome is only
// seen in mResult.
void DeblurQRCode::ReadByGridBlocks(const AlignmentGrid& grid, bool measuresCells) {
    const int last = grid.GetCellRows() - 1;
    // The finder patterns were measured in the work image, while the fitter wants them in the
    // block image. Each is mapped by the transform of the corner cell it lies in.
    const auto inBlockImage = [&](size_t finder, int cellRow, int cellColumn) {
        return OVTransform::CalOperatePts(mFinders[finder].corners, grid.CellAt(cellRow, cellColumn).transform.get());
    };
    GridBlockMap blocks;
    blocks.InitGridBlockMap(GridBlock(mLines));
    QRCellFitter fitter(
        {grid, blocks, {mFinderModuleSize, mFinderModuleSize}, mIsBlurred || mKeepsOuterLines, false, mContourImage},
        {inBlockImage(0, 0, 0), inBlockImage(1, 0, last), inBlockImage(2, last, 0)}, measuresCells);
    // With the outer lines kept, the seams between the blocks aren't reconciled; otherwise a
    // failure there ends the attempt.
    if (!fitter.Run() || (!mKeepsOuterLines && !fitter.ReconcileGridBlockSeams(mGivenModuleSize))) return;
    // A single block still refers to the work image, whereas several blocks have their coordinates
    // in the rectified block image.
    mModuleInfo.emplace(blocks.GetBlocks().size() == 1 ? *mWorkImage : *grid.GetBlockImage(), blocks);
    ReadModuleInfo();
}

}  // namespace orvane::lvx
