/*
 * Cuts the picture of a code into modules and redraws it upright with even spacing. Split directs
 * the work: the format's class finds the grid and may decode it at once; otherwise the borders are
 * fitted along rows and columns, the grid is built and rendered, and ReadModules tries to decode
 * it. The steps share mScans, mCorners, mPitch and mResult, so their order matters. The helpers
 * below serve the fitting steps and the format classes.
 */
#include "deformation/splitter/module_splitter.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "main/lvx_img_readbarcode/matrix_result.h"
#include "main/lvx_img_readbarcode/qr/qr_decoder.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/image_limits.h"
#include "platform/imaging/ov_image_process.h"
#include "settings/barcode_format.h"
#include "settings/format_specification.h"
#include "settings/mode_values.h"

namespace orvane::lvx {

ModuleSplitter::ModuleSplitter(OVRef<OVMatrix> codeImage, float moduleSize, ModuleSplitterContext& context)
    : mCodeImage(std::move(codeImage)),
      mBinaryImage(MakeOVRefOfObject<OVMatrix>()),
      mModuleSize(moduleSize),
      mContext(context) {}

// True does not mean that the code was decoded: mResult may still be empty when an upright image
// was made. If the sampler's grid decodes directly, outImage is left untouched.
bool ModuleSplitter::Split(LVX_CodeArea& codeArea, OVRef<OVMatrix>& outImage, int scale) {
    constexpr int kMostModules = 200;
    if (!mCodeImage || mCodeImage->empty() || scale < 1) return false;
    InitGrid(codeArea);
    if (mColumns < 1 || mRows < 1 || mColumns > kMostModules || mRows > kMostModules || !mGridTransform) return false;
    if (TryDecodeSamplerGrid(codeArea, scale)) {
        codeArea.SetVertices(mCorners);
        return true;
    }
    mPitch = MathUtils::round(mModuleSize / float(scale));
    // A margin of one module surrounds the code, hence the two extra: 21 modules at a pitch of 6
    // make 138 pixels a side. The product is formed in 64 bits and checked before any image is
    // allocated.
    const int64_t pixels = int64_t{mRows + 2} * mPitch * (int64_t{mColumns + 2} * mPitch);
    if (mPitch < 1 || mPitch > std::max(Last(0), Last(1)) || pixels > kMaxEnlargedPixels) return false;

    // Axis 0 has one scan for each row, axis 1 one for each column.
    mScans[0].resize(mRows);
    mScans[1].resize(mColumns);
    if (!FitScans(0) || !FitScans(1) || !BuildModuleGrid() || IsTimeUp()) return false;
    const auto image = MakeOVRefOfObject<OVMatrix>((mRows + 2) * mPitch, (mColumns + 2) * mPitch, OVMatrix::k8U);
    if (!RenderUprightImage(*image)) return false;
    MeasureSpareCorners();
    mResult = ReadModules(codeArea);
    if (!mResult) DrawMargin(*image);
    UpdateCodeArea(codeArea, *image);
    outImage = image;
    return true;
}

// First what the picture shows, then what neighbouring scans tell, then even spacing in between.
bool ModuleSplitter::FitScans(int axis) {
    const size_t count = mScans[axis].size();
    std::vector<Mismatches> mismatches(count);
    std::vector<std::vector<IntervalFit>> fits(count);
    EstimateScans(axis);
    if (!IsTimeUp()) AnchorLines(axis);
    if (!IsTimeUp()) FillScanGaps(axis);
    if (!IsTimeUp()) RegulariseScans(axis, mismatches);
    if (IsTimeUp()) return false;
    // A second round starts from the borders that were seen, including those that the first round
    // confirmed near a guess. The mismatches refer to the old borders and go with them.
    DropGuesses(axis, mismatches);
    FillScanGaps(axis);
    if (!IsTimeUp()) RegulariseScans(axis, mismatches);
    if (!IsTimeUp()) ResolveMismatches(axis, mismatches, fits);
    if (!IsTimeUp()) CorrectCounts(axis, mismatches, fits);
    return !IsTimeUp();
}

void ModuleSplitter::DropGuesses(int axis, std::vector<Mismatches>& mismatches) {
    for (size_t i = 0; i < mScans[axis].size(); ++i) {
        mismatches[i].clear();
        std::erase_if(mScans[axis][i], [](const ModuleLineEntry& entry) { return entry.origin > LO_VERIFIED; });
    }
}

// The scan must be sorted. Gives -1 only for an empty one, and the later border when two are
// equally near: with 10 and 20, 14 gives index 0 and 15 gives 1. MatchInNeighbour builds its test
// for ties on this.
int ModuleSplitter::FindNearestLine(const Scan& scan, int position) {
    if (scan.empty()) return -1;
    const auto next =
        std::lower_bound(scan.begin(), scan.end(), position,
                         [](const ModuleLineEntry& entry, int wanted) { return entry.position < wanted; });
    const int index = int(next - scan.begin());
    if (next == scan.end()) return index - 1;
    if (index == 0) return 0;
    return position - scan[index - 1].position < next->position - position ? index - 1 : index;
}

// Callers mark borders with kRemoved and append new ones in any order; this restores the ascending
// order that the searches need. Borders at equal positions are all kept.
void ModuleSplitter::SortAndClean(Scan& scan) {
    std::erase_if(scan, [](const ModuleLineEntry& entry) { return entry.position == kRemoved; });
    std::stable_sort(scan.begin(), scan.end(), [](auto& a, auto& b) { return a.position < b.position; });
}

// Between alignment patterns the modules may be smaller or larger than elsewhere in the code.
float ModuleSplitter::LocalModuleSize(int along, int cross, int axis) const {
    constexpr float kMostSpread = 2;
    const int n = mReferenceCount;
    // n points a side enclose n - 1 cells, so at least two are needed; without complete tables the
    // overall size is used.
    if (n < 2 || std::ssize(mReferencePoints) < n * n || std::ssize(mLocalModuleSizes) < (n - 1) * (n - 1)) {
        return mModuleSize;
    }
    const float x = float(axis == 0 ? along : cross), y = float(axis == 0 ? cross : along);
    int column = 0, row = 0;
    // Places that were only predicted have their x negated.
    while (column < n && std::abs(mReferencePoints[column].x) < x) ++column;
    while (row < n && mReferencePoints[size_t(row) * n].y < y) ++row;
    // The loops counted the points before the place, so the cell is one less. With points at 10,
    // 50 and 90, 60 gives 2 and thus cell 1. Places outside all points take the nearest cell.
    column = std::clamp(column - 1, 0, n - 2);
    row = std::clamp(row - 1, 0, n - 2);
    const OVPoint_<float>& sizes = mLocalModuleSizes[size_t(row) * (n - 1) + column];
    const float size = axis == 0 ? sizes.x : sizes.y;
    // A local size is believed only between half and double the overall one: for 10, above 5 and
    // below 20.
    return size > mModuleSize / kMostSpread && size < mModuleSize * kMostSpread ? size : mModuleSize;
}

bool ModuleSplitter::BinariseCodeImage(float moduleSize) {
    constexpr int64_t kMostPixelsToFill = 40'000'000;
    constexpr int kCompensation = 10;
    // Five modules wide, so that a block usually holds both colours; a size of 4.5 gives 22
    // pixels.
    const int block = std::max(3, MathUtils::truncate(5.0 * moduleSize));
    const bool fillsInnerSpace = int64_t{mCodeImage->GetRows()} * mCodeImage->GetCols() <= kMostPixelsToFill;
    return OV_ImageProcess::BinImgWithFillInnerSpace(*mCodeImage, *mBinaryImage, block, block, kCompensation,
                                                     fillsInnerSpace);
}

bool ModuleSplitter::TakeSamplerCorners(const LVXSamplerResult& sampled, int scale) {
    const LVXSamplerResult::Points points = sampled.GetCornerPoints();
    if (points.size() < 4) return false;
    for (size_t i = 0; i < 4; ++i) {
        // Truncated before the integer division: 101.7 at scale 2 becomes 50.
        mCorners[i] = {MathUtils::truncate(points[i]->getX()) / scale, MathUtils::truncate(points[i]->getY()) / scale};
    }
    return true;
}

OVRef<matrixcore::Result> ModuleSplitter::MakeResult(const matrixcore::DecoderResult& decoded, uint64_t format,
                                                     const OVRef<matrixcore::BitMatrix>& modules, int moduleSize,
                                                     int angle) const {
    std::vector<OVRef<matrixcore::ResultPoint>> points;
    for (const OVPoint_<int>& corner : mCorners) {
        // Only the points are kept from going negative; width and height below use the corners as
        // they are.
        points.push_back(
            MakeOVRefOfObject<matrixcore::ResultPoint>(float(std::max(corner.x, 0)), float(std::max(corner.y, 0))));
    }
    if (format == BF_QR_CODE) matrixcore::qrcode::ApplyMirroredCorrection(decoded.isMirroredSymbol(), points);
    const OVRef<matrixcore::Result> result = matrixcore::MakeMatrixResult(
        decoded, points, format, moduleSize, mCorners[1].x - mCorners[0].x, mCorners[3].y - mCorners[0].y, angle);
    result->setModuleMatrix(modules);
    return result;
}

int ModuleSplitter::GetMirrorMode() const {
    return mContext.specification ? mContext.specification->GetMirrorModeValue() : int(MM_BOTH);
}

// The finder centres lie three and a half modules inside the code, the code one module inside the image.
void ModuleSplitter::UpdateCodeArea(LVX_CodeArea& codeArea, const OVMatrix& outImage) const {
    constexpr float kCentre = 4.5f;
    constexpr int kFinders[3] = {0, 1, 3};
    codeArea.imageWidth = outImage.GetCols();
    codeArea.imageHeight = outImage.GetRows();
    codeArea.SetVertices(mCorners);
    codeArea.moduleSize = float(mPitch);
    codeArea.angle = 0;
    for (FinderPatternRecord& record : codeArea.finderPatterns) {
        record.moduleSize = float(mPitch);
        // A centre of -1 stands for no finder. Corner 2, the bottom right, keeps it, as only the
        // other three are filled in below.
        record.centreX = record.centreY = -1;
    }
    for (int corner : kFinders) {
        FinderPatternRecord& record = codeArea.finderPatterns[corner];
        // With 21 columns at a pitch of 6, the centres lie at 27 and 111.
        record.centreX = (corner == 1 ? float(mColumns + 2) - kCentre : kCentre) * float(mPitch);
        record.centreY = (corner == 3 ? float(mRows + 2) - kCentre : kCentre) * float(mPitch);
    }
}

}  // namespace orvane::lvx
