/*
 * Turns the picture of a code that bends around a cylinder into a flat one and moves the code's
 * zone along. The constructor prepares a binary image and the corners in image pixels; for input
 * it can't use it leaves the binary image empty, which makes Run give up. Run fits a curve or a
 * line to each of the four sides, crosses them to get the corners and has UnrollCylinder draw the
 * result. The zone is written only once that has worked, so a failed run leaves it alone.
 */
#include "deformation/engine/cylinder_parser.h"

#include <algorithm>
#include <array>
#include <ctime>
#include <vector>

#include "deformation/engine/cylinder_curves.h"
#include "deformation/engine/cylinder_unrolling.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ov_threshold.h"

namespace orvane::lvx {
namespace {

constexpr float kSmallestModule = 4;

// From the zone's coordinates back into the image, by the linear part of the transform.
OVPoint_<int> ToImage(const OVPoint_<int>& p, const OVMatrix& transform, const OVPoint_<int>* offset, int scale,
                      const OVMatrix& image) {
    // Solves the two linear equations for the point, after taking off the shift in m[2] and m[5].
    // With an identity matrix, scale 2 and offset (5, 5), the zone's (30, 40) becomes (60, 80) and
    // then (55, 75).
    const double* m = transform.GetMat();
    const double determinant = m[0] * m[4] - m[3] * m[1];
    const double x = double(p.x) * scale - m[2], y = double(p.y) * scale - m[5];
    const double imageX = (x * m[4] - y * m[1]) / determinant - (offset ? offset->x : 0);
    const double imageY = (y * m[0] - x * m[3]) / determinant - (offset ? offset->y : 0);
    return {std::clamp(MathUtils::truncate(imageX), 0, image.GetCols() - 1),
            std::clamp(MathUtils::truncate(imageY), 0, image.GetRows() - 1)};
}

// With slope and curvature at zero, the unrolling cuts its columns at even steps along such a top.
SideModel LevelLineAt(int y) { return {SideModel::kLine, {double(y), 0, 0, 0}}; }

}  // namespace

CylinderDeformationParser::CylinderDeformationParser(const OVMatrix* greyImage, LVX_CodeArea* codeArea,
                                                     const OVMatrix* transform, const OVPoint_<int>* offset, int scale,
                                                     int sides)
    : mGreyImage(greyImage), mCodeArea(codeArea), mCurvedSides(sides == 0 ? int(kAllSides) : sides) {
    constexpr float kBlockModules = 4;
    constexpr double kCompensation = 10;
    if (!greyImage || greyImage->empty() || !codeArea) return;
    mModuleSize = float(scale) * codeArea->moduleSize;
    // Negated so that a NaN module size also ends here, with mBinaryImage still empty.
    if (!(mModuleSize >= kSmallestModule)) return;
    // Modules of 10 pixels give blocks of 40; the limit above keeps a block at 16 pixels or more.
    const int block = MathUtils::truncate(kBlockModules * mModuleSize);
    OVThreshold::AdaptiveThshold(*greyImage, mBinaryImage, block, block, kCompensation);
    // A copy: the zone keeps its own corners until Run succeeds.
    mCorners = codeArea->GetVertices();
    for (OVPoint_<int>& corner : mCorners) {
        // Offset and scale count for the corners only together with a transform; without one they
        // are taken as image pixels and just clamped.
        if (transform) corner = ToImage(corner, *transform, offset, scale, *greyImage);
        corner = {std::clamp(corner.x, 0, greyImage->GetCols() - 1), std::clamp(corner.y, 0, greyImage->GetRows() - 1)};
    }
}

// Sides that aren't curved are straight. The ends of a lying can are also level, through the outermost corners.
bool CylinderDeformationParser::FitSides(uint32_t seed, CodeSides& sides) const {
    constexpr float kWindowModules = 5;
    // Modules of 10 pixels give a window of 50 and a step of 3.
    const int window = MathUtils::truncate(kWindowModules * mModuleSize);
    const int step = std::max(MathUtils::truncate(mModuleSize / 3), 1);
    // All four sides get a line first, which left and right keep when they aren't curved.
    ComputeSideLines(mCorners, sides);
    CylinderCode code{mBinaryImage, mModuleSize, mCodeArea->formats.IsFormat(BFG_DATAMATRIX), {}};
    for (int side = 0; side < 4; ++side) {
        bool& isCurved = code.isCurved[size_t(side)];
        isCurved = mCurvedSides & (IsHorizontal(side) ? kTopAndBottom : kLeftAndRight);
        if (isCurved && !CollectOuterEdgePoints(mBinaryImage, mCorners, side, window, step, sides[size_t(side)])) {
            return false;
        }
    }
    if (!(mCurvedSides & kTopAndBottom)) {
        // Corners at y 52 and 48 put the top at 48, so neither of them is cut off.
        sides[CSI_TOP].model = LevelLineAt(std::min(mCorners[0].y, mCorners[1].y));
        sides[CSI_BOTTOM].model = LevelLineAt(std::max(mCorners[2].y, mCorners[3].y));
    }
    return FitCylinderSides(code, seed, sides);
}

bool CylinderDeformationParser::Run(uint32_t seed) {
    // Also keeps a null image or zone, which the constructor lets pass, from being used below.
    if (mBinaryImage.empty()) return false;
    CodeSides sides;
    if (!FitSides(seed, sides)) return false;
    std::array<OVPoint_<double>, 4> corners;
    for (int i = 0; i < 4; ++i) {
        const OVPoint_<int> size(mBinaryImage.GetCols(), mBinaryImage.GetRows());
        if (!CrossSides(sides, i, mCorners[size_t(i)].x, size, corners[size_t(i)])) return false;
    }
    std::vector<OVPoint_<int>> tracked;
    // The order matters: the code's four corners come first, then the four of the Aztec part, and
    // the copies after the unrolling rely on it.
    for (const auto& corner : corners)
        tracked.emplace_back(MathUtils::truncate(corner.x), MathUtils::truncate(corner.y));
    const bool isAztec = mCodeArea->formats.HasAnyFormat(BFG_AZTEC);
    if (isAztec) tracked.insert(tracked.end(), mCodeArea->aztec.corners.begin(), mCodeArea->aztec.corners.end());

    const OVRef<OVMatrix> image = UnrollCylinder(*mGreyImage, sides, corners, tracked);
    if (!image) return false;
    mOutputImage = image;
    // From here on mCorners lies in the output image, while mGreyImage and mBinaryImage still show
    // the source.
    std::copy_n(tracked.begin(), 4, mCorners.begin());
    if (isAztec) std::copy_n(tracked.begin() + 4, 4, mCodeArea->aztec.corners.begin());
    mCodeArea->imageWidth = image->GetCols();
    mCodeArea->imageHeight = image->GetRows();
    mCodeArea->SetVertices(mCorners);
    return true;
}

void CreateCylinderDeformationParser(OVRef<CylinderDeformationParser>* out, const OVMatrix* greyImage,
                                     LVX_CodeArea* codeArea, const OVMatrix* transform, const OVPoint_<int>* offset,
                                     int scale, int sides) {
    *out = MakeOVRefOfObject<CylinderDeformationParser>(greyImage, codeArea, transform, offset, scale, sides);
}

// The seed is the clock's time in seconds, so two calls on the same picture may draw differently.
// A repeatable result needs Run with a fixed seed.
bool RunCylinderDeformationParser(OVRef<CylinderDeformationParser> parser) {
    return parser && parser->Run(uint32_t(std::time(nullptr)));
}

void GetCylinderDeformationResult(OVRef<CylinderDeformationParser> parser, OVRef<OVMatrix>* outImage) {
    *outImage = parser ? parser->GetOutputImage() : nullptr;
}

}  // namespace orvane::lvx
