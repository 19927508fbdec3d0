/*
 * Cuts a code out of an image and lays it upright, while its corners, the caller's points and an
 * optional transform move along. GetNormalizedCodeAreaImage first cuts out a box with room to
 * turn, then turns it by the reading angle, and last either crops it or, when the sides are still
 * slanted, removes the perspective. CutOut, Turn and Rectify each replace the picture and map the
 * points by the same step, so the next one can take the corners as lying in the current image. A
 * new step has to keep that pairing, and has to check for failure before it changes anything.
 */
#include "pipeline/normalized_code_image.h"

#include <algorithm>
#include <cmath>

#include "pipeline/corner_measures.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovrect.h"
#include "platform/imaging/image_limits.h"
#include "platform/imaging/ov_image_process.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

using Corners = std::array<OVPoint_<float>, 4>;

using Box = PointBounds<float>;

// The box around the corners and a margin, as far as it lies in the image; no width when nothing does.
OVRect_<int> FindCutOut(const Corners& corners, int margin, const OVMatrix& image) {
    const Box box(corners);
    const int left = std::max(MathUtils::truncate(box.left) - margin, 0);
    const int top = std::max(MathUtils::truncate(box.top) - margin, 0);
    // Limited to the last column. A box from 100 to 200 with margin 16 in an image 210 wide runs
    // from 84 to 209.
    const int right = std::min(MathUtils::truncate(box.right) + margin, image.GetCols() - 1);
    const int bottom = std::min(MathUtils::truncate(box.bottom) + margin, image.GetRows() - 1);
    // A box that keeps just one row or column counts as empty too.
    if (left >= right || top >= bottom) return {};
    // Both end pixels belong to the cut, hence the 1: 84 to 209 is 126 wide.
    return {left, top, right - left + 1, bottom - top + 1};
}

// Linear interpolation would put grey values between the two values of a binary image.
int InterpolationFor(const OVMatrix& image) { return image.IsBinary() ? OVTransform::kNearest : OVTransform::kLinear; }

// Where the corners of an upright code go in a unit square, and which corners come top left, top right, bottom right
// and bottom left. QR and DataMatrix codes start at the corner that their finders leave for last.
struct UprightShape {
    // Indexed by stored corner, whereas clockwise lists stored corners by their place in the
    // picture. The two must agree: in kQrShape corner 1 has target (0, 0) and so comes first in
    // clockwise.
    OVPoint_<float> targets[4];
    int clockwise[4];
    bool isSquare;
};
constexpr UprightShape kQrShape = {{{1, 0}, {0, 0}, {0, 1}, {1, 1}}, {1, 0, 3, 2}, true};
constexpr UprightShape kDataMatrixShape = {{{0, 1}, {0, 0}, {1, 0}, {1, 1}}, {1, 2, 3, 0}, true};
constexpr UprightShape kPlainShape = {{{0, 0}, {1, 0}, {1, 1}, {0, 1}}, {0, 1, 2, 3}, false};

const UprightShape& ShapeOf(const BarcodeFormatContainer& formats) {
    // QR is asked first, so it decides when the formats hold DataMatrix as well.
    if (formats.HasAnyFormat(BFG_QR | BFG_MICRO_QR)) return kQrShape;
    return formats.HasAnyFormat(BFG_DATAMATRIX) ? kDataMatrixShape : kPlainShape;
}

struct WarpedImage {
    OVMatrix image;
    OVMatrix step;  // original to image
};

// The whole image, so that the code keeps its surroundings. False when perspective would blow it up.
bool WarpWholeImage(const OVMatrix& image, const OVMatrix& step, const Box& extent, WarpedImage& out) {
    // Checked before the warp, which would have to allocate this many pixels.
    if (double(extent.Width()) * extent.Height() > kMaxWarpPixels) return false;
    out.step = step.Clone();
    // The mapped image may begin at negative coordinates. Moving the origin to its top left keeps
    // all of it, and since the shift is part of out.step, points mapped later fit the picture.
    OVTransform::AddShiftToOperateMat(out.step, extent.left, extent.top);
    return OVTransform::OVWarpPerspective(image, out.image, out.step, MathUtils::truncate(extent.Width() + 0.5),
                                          MathUtils::truncate(extent.Height() + 0.5), InterpolationFor(image));
}

bool WarpCodeOnly(const OVMatrix& image, const Corners& corners, const UprightShape& shape, const Box& size, int margin,
                  WarpedImage& out) {
    OVQuadPoints quad;
    for (int i = 0; i < 4; ++i) {
        // Reordered to begin at the top left of the upright code, whatever corner the zone starts
        // with.
        const OVPoint_<float>& corner = corners[shape.clockwise[i]];
        quad[i] = {MathUtils::round(corner.x), MathUtils::round(corner.y)};
    }
    const UprightFrame frame{MathUtils::truncate(size.Width()), MathUtils::truncate(size.Height()), margin, margin};
    return OV_ImageProcess::BarcodeImgNormalized(image, quad, frame, out.image, &out.step);
}

double ReadingAngle(const Corners& c) {
    // From the middle of side 0-3 to the middle of side 1-2, so that perspective tilting the upper
    // and lower edges in opposite ways largely cancels out.
    const double dx = (c[1].x + c[2].x - c[0].x - c[3].x) / 2.0, dy = (c[1].y + c[2].y - c[0].y - c[3].y) / 2.0;
    const double degrees = std::atan2(dy, dx) * 180.0 / 3.141592653;
    // Brings the angle to 0 up to 360, so a tilt of -0.5 becomes 359.5.
    return degrees < 0 ? degrees + 360 : degrees;
}

}  // namespace

void CodePicture::MapPoints(const OVMatrix& step) {
    // The input is a copy, because the result is written over the same point.
    for (OVPoint_<float>& corner : corners) TransformPointF(OVPoint_<float>(corner), corner, &step);
    if (!lists) return;
    for (auto* list : {&lists->first, &lists->second}) {
        for (OVPoint_<float>& point : *list) TransformPointF(OVPoint_<float>(point), point, &step);
    }
}

void CodePicture::ShiftOrigin(int x, int y) {
    const OVRef<OVMatrix> step = OVTransform::GetIdentityMatrix();
    // The given point becomes the new origin: with (30, 20) a corner at (50, 40) moves to (20,
    // 20).
    OVTransform::AddShiftToOperateMat(*step, x, y);
    MapPoints(*step);
    if (transform) OVTransform::AddShiftToOperateMat(*transform, x, y);
}

bool CodePicture::Turn(double degrees) {
    // Locals take the result, so a failed rotation leaves the picture as it was.
    OVMatrix turned, rotation;
    if (!OVTransform::Rotate(image, turned, degrees, InterpolationFor(image), &rotation)) return false;
    image = std::move(turned);
    MapPoints(rotation);
    if (transform) OVTransform::AddRotateMatToOperateMat(*transform, rotation);
    return true;
}

bool CodePicture::IsAxisAligned() const {
    constexpr float kMaxSlope = 0.01f;
    for (int i = 0; i < 4; ++i) {
        const float dx = std::abs(corners[(i + 1) % 4].x - corners[i].x);
        const float dy = std::abs(corners[(i + 1) % 4].y - corners[i].y);
        // A side 300 pixels long may stray by just under 3. Written as a negation so that a side
        // of no length, where 0 < 0 is false, counts as not aligned.
        if (!(std::min(dx, dy) < kMaxSlope * std::max(dx, dy))) return false;
    }
    return true;
}

bool CodePicture::CutOut(const OVMatrix& source, int margin) {
    const OVRect_<int> cut = FindCutOut(corners, margin, source);
    if (cut.width < 1) return false;
    // The source may be this very image, as the cut is built before the assignment. The corners
    // still refer to the source here and are shifted next.
    image = OVMatrix(source, cut);
    ShiftOrigin(cut.x, cut.y);
    return true;
}

bool CodePicture::Rectify(int margin, const BarcodeFormatContainer& formats) {
    const UprightShape& shape = ShapeOf(formats);
    const Box size(corners);
    const float longSide = std::max(size.Width(), size.Height());
    Corners targets;
    for (int i = 0; i < 4; ++i) {
        // A box of 80 by 100 becomes 100 by 100 for a square code and keeps its proportions
        // otherwise.
        targets[i] = {shape.targets[i].x * (shape.isSquare ? longSide : size.Width()),
                      shape.targets[i].y * (shape.isSquare ? longSide : size.Height())};
    }
    const OVRef<OVMatrix> step = OVTransform::GetPerspectiveTransform(corners, targets);
    // Three corners on a line give a step that cannot be undone. The test inverts a temporary,
    // because step is needed as it is below.
    if (!OVMatrix(*step).Invert()) return false;

    const float width = static_cast<float>(image.GetCols()), height = static_cast<float>(image.GetRows());
    std::vector<OVPoint_<float>> mapped;
    // Mapping the image's own corners tells how large the whole picture would become.
    OVTransform::OVPerspectiveTransform({{0, 0}, {0, height}, {width, 0}, {width, height}}, mapped, step.get());
    const Box extent(mapped);
    constexpr int kMaxGrowth = 4;
    // A 400 by 400 image may reach 1600 on its longer side. Beyond that the perspective is too
    // steep to be believable for a code.
    if (std::max(extent.Width(), extent.Height()) > kMaxGrowth * std::max(width, height)) return false;

    WarpedImage warped;
    // Below twice the size in both directions the surroundings are kept, otherwise just the code
    // and its margin are drawn.
    const bool staysSmall = MathUtils::truncate(extent.Width() + 0.5) < 2 * image.GetCols() &&
                            MathUtils::truncate(extent.Height() + 0.5) < 2 * image.GetRows();
    if (!(staysSmall ? WarpWholeImage(image, *step, extent, warped)
                     : WarpCodeOnly(image, corners, shape, size, margin, warped))) {
        return false;
    }
    Corners cornersAfter;
    for (int i = 0; i < 4; ++i) TransformPointF(corners[i], cornersAfter[i], &warped.step);
    // The same test that the last CutOut makes, on copied corners, so that a refusal still comes
    // before the picture, the points or the transform change.
    if (FindCutOut(cornersAfter, margin, warped.image).width < 1) return false;

    image = std::move(warped.image);
    MapPoints(warped.step);
    if (transform) OVTransform::AddPrespectiveMatToOperateMat(*transform, warped.step);
    return CutOut(image, margin);
}

int GetSourceImageRatio(const OVMatrix& image, const LVX_CodeArea& codeArea) {
    if (!codeArea.sourceImage || codeArea.sourceImage->empty()) return 1;
    // Rounded, so 1600 against 800 columns gives 2 and 1000 against 800 gives 1. A smaller image
    // also gives 1.
    return std::max(1, MathUtils::round(static_cast<float>(image.GetCols()) / codeArea.sourceImage->GetCols()));
}

bool GetNormalizedCodeAreaImage(const OVMatrix& image, const LVX_CodeArea& codeArea, OVMatrix* out, float outCorners[8],
                                PointLists* lists) {
    CodePicture picture;
    picture.lists = lists;
    for (int i = 0; i < 4; ++i) {
        const OVPoint_<int>& vertex = codeArea.GetVertices()[i];
        picture.corners[i] = {static_cast<float>(vertex.x), static_cast<float>(vertex.y)};
    }
    constexpr int kRoomToTurn = 32;
    // The room grows with the image: at ratio 2 it is 64 pixels on each side, as far as the image
    // reaches.
    if (!picture.CutOut(image, kRoomToTurn * GetSourceImageRatio(image, codeArea))) return false;

    const double angle = ReadingAngle(picture.corners);
    // Smaller tilts are left to the next step. One of 0.8 degrees has a slope of about 0.014, is
    // not axis aligned and goes to Rectify, while 359.5 is turned here.
    if (angle >= 1 && !picture.Turn(angle)) return false;
    constexpr int kMargin = 16;
    if (!(picture.IsAxisAligned() ? picture.CutOut(picture.image, kMargin)
                                  : picture.Rectify(kMargin, BarcodeFormatContainer(BFG_PDF417)))) {
        return false;
    }

    for (int i = 0; i < 4; ++i) {
        // Written after the last step that can fail, so a false return leaves outCorners and out
        // untouched.
        outCorners[2 * i] = picture.corners[i].x;
        outCorners[2 * i + 1] = picture.corners[i].y;
    }
    *out = std::move(picture.image);
    if (out->IsBinary()) out->SetPixelFormat(basic_structures::IPF_BINARY_8);
    return true;
}

}  // namespace orvane::lvx
