/*
 * Builds, combines and applies 2x3 and 3x3 matrices of doubles that map source pixels to
 * destination pixels, and uses OpenCV to resize, turn, warp and frame pictures. Matrix edits read
 * the OVMatrix through TransformOf, multiply as Transform values and write back through
 * MakeMatrix. The picture operations first check emptiness and size limits, then work into a local
 * cv::Mat and assign the destination last. A refused or failed call therefore leaves the
 * destination as it was, and a caller may pass one object as both source and destination.
 */
#include "platform/imaging/ov_transform.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <numbers>
#include <opencv2/imgproc.hpp>

#include "platform/imaging/image_limits.h"
#include "platform/imaging/ov_matrix_cv.h"

namespace orvane {
namespace {

// Serves as null check and shape check in one: a null pointer, another element type or another
// size gives false. TransformOf relies on it before reading three doubles from each row.
bool IsTransform(const OVMatrix* m) {
    return m && m->type() == OVMatrix::k64F && m->GetCols() == 3 && (m->GetRows() == 2 || m->GetRows() == 3);
}

// Copies the first 3 * rows values in row order. With two rows the last three values are dropped,
// so a caller may ask for two only when they are 0 0 1.
OVMatrix MakeMatrix(const Transform& transform, int rows) {
    OVMatrix m(rows, 3, OVMatrix::k64F);
    std::copy_n(transform.GetValues().data(), 3 * rows, m.GetMat());
    return m;
}

// The new step goes on the left, so it acts after the steps already held in m: a point p ends at
// left(m(p)). An m of another type or shape is left unchanged.
void MultiplyFromLeft(OVMatrix& m, const Transform& left) {
    if (!IsTransform(&m)) return;
    const Transform product = left * TransformOf(m);
    // Two rows imply a last row of 0 0 1. An affine product can still end in a value other than 1,
    // hence the separate test; if two rows would lose something, m grows to 3x3.
    const bool fits = m.GetRows() == 3 || (product.IsAffine() && product.GetValues()[8] == 1);
    m = MakeMatrix(product, fits ? m.GetRows() : 3);
}

// 0 to 3 for multiples of 90 degrees, -1 for every other angle.
int GetQuarterTurns(double degrees) {
    const double turns = degrees / 90;
    // The negated comparison also catches NaN, and the bound keeps the cast below within range.
    // Turn counts of 1e9 and more are treated as ordinary angles.
    if (!(std::abs(turns) < 1e9) || turns != std::floor(turns)) return -1;
    // The mask also wraps negative counts: -90 degrees is -1 turn and gives 3, the same as 270;
    // 450 degrees is 5 turns and gives 1.
    return static_cast<int>(static_cast<int64_t>(turns) & 3);
}

struct Direction {
    double cosine, sine;
};

// Exact at quarter turns: callers truncate products with these values.
Direction GetDirection(double degrees) {
    // Indexed by the number of quarter turns. std::cos at 90 degrees would give about 6e-17
    // instead of 0.
    constexpr Direction kQuarters[4] = {{1, 0}, {0, 1}, {-1, 0}, {0, -1}};
    const int turns = GetQuarterTurns(degrees);
    if (turns >= 0) return kQuarters[turns];
    const double radians = degrees * (std::numbers::pi / 180);
    return {std::cos(radians), std::sin(radians)};
}

// With y pointing down, positive degrees turn the picture counterclockwise. The third and sixth
// values keep (x, y) fixed. For centre (50, 50), 90 degrees and scale 1 the rows are 0 1 0 and -1
// 0 100, so (50, 0) goes to (0, 50).
Transform RotationAbout(double x, double y, double degrees, double scale) {
    const Direction d = GetDirection(degrees);
    const double c = d.cosine * scale, s = d.sine * scale;
    return Transform({c, s, (1 - c) * x - s * y, -s, c, s * x + (1 - c) * y, 0, 0, 1});
}

// Size of the upright box around the turned picture. 100 by 50 at 30 degrees gives 86.6 + 25 =
// 111.6, so 112 wide, and 50 + 43.3 = 93.3, so 93 high. The result stays in doubles so that Rotate
// can compare the area with its limit before converting to int.
cv::Size2d GetRotatedSize(int width, int height, double degrees) {
    const double c = std::abs(GetDirection(degrees).cosine), s = std::abs(GetDirection(degrees).sine);
    return {std::round(c * width + s * height), std::round(s * width + c * height)};
}

Transform RotationOfImage(int width, int height, double degrees) {
    const double w = width, h = height;
    // Turning about (w / 2, h / 2) would be one pixel off here: for a width of 4 at 90 degrees,
    // column 0 would land on row 4 of a picture whose last row is 3. With w - 1 it lands on row 3.
    switch (GetQuarterTurns(degrees)) {  // pixel centres land on pixel centres
        case 0:
            return {};
        case 1:
            return Transform({0, 1, 0, -1, 0, w - 1, 0, 0, 1});
        case 2:
            return Transform({-1, 0, w - 1, 0, -1, h - 1, 0, 0, 1});
        case 3:
            return Transform({0, -1, h - 1, 1, 0, 0, 0, 0, 1});
    }
    const cv::Size2d size = GetRotatedSize(width, height, degrees);
    // The right factor acts first: turn about the centre of the picture, then move that centre to
    // the middle of the larger canvas. For 100 by 50 at 30 degrees the shift is (6, 21.5).
    return Transform::Shift((size.width - w) / 2, (size.height - h) / 2) * RotationAbout(w / 2, h / 2, degrees, 1);
}

// Leaves out one corner at a time and tests the other three by their cross product, which is twice
// the area of their triangle. Expects exactly four points, because the indices wrap with & 3. For
// (0, 0), (5, 5), (10, 10) the product is 5 * 10 - 5 * 10 = 0, so the quad is rejected.
bool HasCollinearPoints(std::span<const OVPoint_<float>> quad) {
    constexpr double kLeastCrossProduct = 0.001;
    for (int left = 0; left < 4; ++left) {
        const auto &a = quad[(left + 1) & 3], &b = quad[(left + 2) & 3], &c = quad[(left + 3) & 3];
        const double cross = (double{b.x} - a.x) * (double{c.y} - a.y) - (double{b.y} - a.y) * (double{c.x} - a.x);
        // Written as a negated comparison so that NaN coordinates count as collinear too.
        if (!(std::abs(cross) >= kLeastCrossProduct)) return true;
    }
    return false;
}

std::array<OVPoint_<float>, 4> ToFloat(const OVQuadPoints& quad) {
    std::array<OVPoint_<float>, 4> points;
    for (int i = 0; i < 4; ++i) points[i].Set(quad[i].x, quad[i].y);
    return points;
}

// Values without a case of their own fall back to linear.
int ToCvInterpolation(int interpolation) {
    switch (interpolation) {
        case OVTransform::kNearest:
            return cv::INTER_NEAREST;
        case OVTransform::kCubic:
            return cv::INTER_CUBIC;
        case OVTransform::kArea:
            return cv::INTER_AREA;
    }
    return cv::INTER_LINEAR;
}

// Area averaging belongs to resizing, so warps use linear in its place.
int ToCvWarpInterpolation(int interpolation) {
    return interpolation == OVTransform::kArea ? cv::INTER_LINEAR : ToCvInterpolation(interpolation);
}

// OpenCV addresses the source of a warp with 16 bits.
constexpr int kMaxWarpSide = 32766;

bool FitsWarp(const OVMatrix& source) { return std::max(source.GetRows(), source.GetCols()) <= kMaxWarpSide; }

}  // namespace

// A matrix that fails IsTransform is read as the identity, so callers that must tell the two apart
// check IsTransform themselves. A 2x3 matrix keeps the 0 0 1 of the identity as its last row.
Transform TransformOf(const OVMatrix& m) {
    Transform::Values values = Transform().GetValues();
    if (!IsTransform(&m)) return {};
    // Copied through row pointers, so the rows of m need not follow each other directly in memory.
    for (int row = 0; row < m.GetRows(); ++row) std::copy_n(m.ptr<double>(row), 3, &values[3 * row]);
    return Transform(values);
}

OVRef<OVMatrix> OVTransform::GetIdentityMatrix() { return MakeOVRefOfObject<OVMatrix>(MakeMatrix({}, 3)); }

// Takes nine values in row order and does not check them; the array must hold all nine.
OVRef<OVMatrix> OVTransform::CreateOperateMatFromValue(const double values[9]) {
    OVRef<OVMatrix> m = MakeOVRefOfObject<OVMatrix>(3, 3, OVMatrix::k64F);
    std::copy_n(values, 9, m->GetMat());
    return m;
}

// Writes nine values in every case: a 2x3 matrix is completed with 0 0 1, and an unsuitable matrix
// comes out as the identity.
void OVTransform::ConvertOperateMatToValue(const OVMatrix& m, double values[9]) {
    const Transform transform = TransformOf(m);
    std::copy_n(transform.GetValues().data(), 9, values);
}

// x and y are the new origin, not the distance moved, hence the minus signs. After cropping at
// (10, 20), the same numbers are passed here and the old point (15, 25) becomes (5, 5).
void OVTransform::AddShiftToOperateMat(OVMatrix& m, double x, double y) {
    MultiplyFromLeft(m, Transform::Shift(-x, -y));
}

void OVTransform::AddScaleTimeToOperateMat(OVMatrix& m, double sx, double sy) {
    MultiplyFromLeft(m, Transform::Scale(sx, sy));
}

void OVTransform::AddRotateMatToOperateMat(OVMatrix& m, const OVMatrix& rotation2x3) {
    AddPrespectiveMatToOperateMat(m, rotation2x3);
}

// A p of the wrong type or shape leaves m unchanged. A p with a real perspective row turns a 2x3 m
// into 3x3.
void OVTransform::AddPrespectiveMatToOperateMat(OVMatrix& m, const OVMatrix& p) {
    if (IsTransform(&p)) MultiplyFromLeft(m, TransformOf(p));
}

OVRef<OVMatrix> OVTransform::GetRotationMatrix(const OVPoint_<float>& centre, double degrees, double scale) {
    return MakeOVRefOfObject<OVMatrix>(MakeMatrix(RotationAbout(centre.x, centre.y, degrees, scale), 2));
}

// Gives the same matrix that Rotate reports for a picture of this size, without touching pixels.
OVRef<OVMatrix> OVTransform::CalRotateTransformMat(int width, int height, double degrees) {
    return MakeOVRefOfObject<OVMatrix>(MakeMatrix(RotationOfImage(width, height, degrees), 2));
}

// Returns null when the matrix cannot be inverted, so callers must test the result before using
// it.
OVRef<OVMatrix> OVTransform::GetRotateInvertedMatrix(const OVMatrix& rotation2x3) {
    OVRef<OVMatrix> inverse = MakeOVRefOfObject<OVMatrix>(rotation2x3);
    return inverse->Invert() ? inverse : nullptr;
}

// Pairs the corners by index. A wrong point count, three corners in line, an OpenCV failure or a
// non-finite value gives the placeholder matrix instead of null. That matrix cannot be inverted,
// so OVWarpPerspective refuses it.
OVRef<OVMatrix> OVTransform::GetPerspectiveTransform(std::span<const OVPoint_<float>> source,
                                                     std::span<const OVPoint_<float>> destination) {
    OVRef<OVMatrix> nowhere = MakeOVRefOfObject<OVMatrix>(3, 3, OVMatrix::k64F);
    if (source.size() != 4 || destination.size() != 4) return nowhere;
    if (HasCollinearPoints(source) || HasCollinearPoints(destination)) return nowhere;

    cv::Point2f from[4], to[4];
    for (int i = 0; i < 4; ++i) {
        from[i] = {source[i].x, source[i].y};
        to[i] = {destination[i].x, destination[i].y};
    }
    OVRef<OVMatrix> transform = MakeOVRefOfObject<OVMatrix>();
    // When the solver fails, the matrix has no nine values to read; the test of solved below must
    // therefore come before the scan for non-finite values.
    const bool solved = GuardCv([&] { *transform = FromMat(cv::getPerspectiveTransform(from, to)); });
    if (!solved ||
        !std::all_of(transform->GetMat(), transform->GetMat() + 9, [](double v) { return std::isfinite(v); }))
        return nowhere;
    return transform;
}

OVRef<OVMatrix> OVTransform::GetPerspectiveTransform(const OVQuadPoints& source, const OVQuadPoints& destination) {
    return GetPerspectiveTransform(ToFloat(source), ToFloat(destination));
}

// Without a usable matrix the points pass through unchanged, unlike the vector overload of
// OVPerspectiveTransform, which then clears its output.
void OVTransform::CalOperatePts(const OVPoint_<int>* in, OVPoint_<int>* out, int count, const OVMatrix* m) {
    if (!in || !out) return;
    if (!IsTransform(m)) {
        // A negative count copies nothing. Copying an array onto itself is skipped, since
        // std::copy_n does not allow it.
        if (in != out) std::copy_n(in, std::max(count, 0), out);
        return;
    }
    const Transform transform = TransformOf(*m);
    // Each point is read before the same index is written, so in and out may be the same array.
    for (int i = 0; i < count; ++i) out[i] = Rounded(transform.Map(in[i]));
}

OVQuadPoints OVTransform::CalOperatePts(const OVQuadPoints& points, const OVMatrix* m) {
    OVQuadPoints mapped;
    CalOperatePts(points.data(), mapped.data(), 4, m);
    return mapped;
}

void OVTransform::CalRotatePts(const OVMatrix& rotation2x3, const OVPoint_<int>& in, OVPoint_<int>& out) {
    CalOperatePts(&in, &out, 1, &rotation2x3);
}

void OVTransform::OVPerspectiveTransform(const std::vector<OVPoint_<float>>& in, std::vector<OVPoint_<float>>& out,
                                         const OVMatrix* m) {
    if (!IsTransform(m)) {
        out.clear();
        return;
    }
    const Transform transform = TransformOf(*m);
    out.resize(in.size());
    for (size_t i = 0; i < in.size(); ++i) {
        // The result is held in a local before writing, so in and out may be the same vector; the
        // resize above then changes nothing.
        const OVPoint_<double> mapped = transform.Map(in[i]);
        out[i].Set(mapped.x, mapped.y);
    }
}

// Without a usable matrix, out keeps its old value.
void OVTransform::OVPerspectiveTransform(const OVPoint_<int>& in, OVPoint_<int>& out, const OVMatrix* m) {
    if (IsTransform(m)) out = Rounded(TransformOf(*m).Map(in));
}

bool OVTransform::Scale(const OVMatrix& source, OVMatrix& destination, double fx, double fy, int interpolation) {
    // The negated comparisons refuse NaN factors along with zero and negative ones.
    if (source.empty() || !(fx > 0) || !(fy > 0)) return false;
    // Rounded to the nearest pixel but at least 1: a side of 5 at 0.5 gives 3, and a side of 3 at
    // 0.01 gives 1. Doubles hold even the result of a huge or infinite factor, so the limit is
    // tested before the cast to int.
    const double width = std::max(1.0, std::round(source.GetCols() * fx));
    const double height = std::max(1.0, std::round(source.GetRows() * fy));
    if (!(width * height <= kMaxImagePixels)) return false;

    // Below half the size a linear interpolation would skip pixels.
    if (interpolation == kLinear && fx <= 0.5 && fy <= 0.5) interpolation = kArea;
    cv::Mat scaled;
    const cv::Size size(static_cast<int>(width), static_cast<int>(height));
    // OpenCV gets the rounded size and derives the factors from it, so the effective factor can
    // differ from fx: 5 to 3 pixels is 0.6, not 0.5.
    if (!GuardCv([&] { cv::resize(AsMat(source), scaled, size, 0, 0, ToCvInterpolation(interpolation)); }))
        return false;
    destination = FromMat(scaled);
    return true;
}

// Quarter turns only move pixels; other angles enlarge the canvas and interpolate. The optional
// matrix is 2x3 and is set only on success.
bool OVTransform::Rotate(const OVMatrix& source, OVMatrix& destination, double degrees, int interpolation,
                         OVMatrix* sourceToDestination) {
    if (source.empty() || !std::isfinite(degrees)) return false;
    const Transform m = RotationOfImage(source.GetCols(), source.GetRows(), degrees);
    const cv::Mat image = AsMat(source);
    cv::Mat turned;
    const int quarterTurns = GetQuarterTurns(degrees);
    if (quarterTurns == 0) {
        // A clone, so that the result does not share pixels with the source.
        turned = image.clone();
    } else if (quarterTurns > 0) {
        // The index is the number of quarter turns; entry 0 is a filler, since no turn is handled
        // above.
        constexpr int kCodes[4] = {0, cv::ROTATE_90_COUNTERCLOCKWISE, cv::ROTATE_180, cv::ROTATE_90_CLOCKWISE};
        if (!GuardCv([&] { cv::rotate(image, turned, kCodes[quarterTurns]); })) return false;
    } else {
        const cv::Size2d size = GetRotatedSize(source.GetCols(), source.GetRows(), degrees);
        // The area is compared as a double, before the size is converted to int for the warp.
        if (!FitsWarp(source) || size.area() > kMaxImagePixels || size.empty()) return false;
        // Wraps the first six values of m without copying them, so m must outlive the warp. The
        // const_cast only satisfies the constructor; the warp reads the matrix as input.
        const cv::Mat affine(2, 3, CV_64F, const_cast<double*>(m.GetValues().data()));
        if (!GuardCv(
                [&] { cv::warpAffine(image, turned, affine, cv::Size(size), ToCvWarpInterpolation(interpolation)); }))
            return false;
    }
    destination = FromMat(turned);
    if (sourceToDestination) *sourceToDestination = MakeMatrix(m, 2);
    return true;
}

bool OVTransform::OVWarpPerspective(const OVMatrix& source, OVMatrix& destination, const OVMatrix& sourceToDestination,
                                    int width, int height, int interpolation, int borderMode, int borderValue) {
    if (source.empty() || !IsTransform(&sourceToDestination)) return false;
    // Multiplied in 64 bits, because the product of two int sides can overflow.
    if (width < 1 || height < 1 || int64_t{width} * height > kMaxWarpPixels) return false;
    OVMatrix inverse(sourceToDestination);
    if (!inverse.Invert()) return false;
    Transform toSource = TransformOf(inverse);

    OVMatrix part;
    const OVMatrix* used = &source;
    if (!FitsWarp(source)) {
        // A source too wide or high for OpenCV is cut to the region this output can read. If that
        // region is still too large, the call fails.
        const OVRect_<int> region = GetSourceOfWarp(source, inverse, width, height);
        part = OVMatrix(source, region, false);
        if (!FitsWarp(part)) return false;
        used = &part;
        // Coordinates must now count from the corner of the region. With an output of 30 by 10
        // whose origin is (39000, 5), the region starts at (38998, 3), so output pixel (0, 0)
        // reads (2, 2) of the part.
        toSource = Transform::Shift(-region.x, -region.y) * toSource;
    }

    // The matrix already leads from destination to source; without WARP_INVERSE_MAP OpenCV would
    // invert it again.
    const int flags = ToCvWarpInterpolation(interpolation) | cv::WARP_INVERSE_MAP;
    const int border = borderMode == kReplicate ? cv::BORDER_REPLICATE : cv::BORDER_CONSTANT;
    const cv::Scalar value = cv::Scalar::all(borderValue);
    const cv::Size size(width, height);
    cv::Mat warped;
    const bool done = GuardCv([&] {
        Transform::Values values = toSource.GetValues();
        if (toSource.IsAffine()) {
            // warpAffine takes six values and assumes a last value of 1, so the scale in values[8]
            // is divided out first.
            for (int i = 0; i < 6; ++i) values[i] /= values[8];
            cv::warpAffine(AsMat(*used), warped, cv::Mat(2, 3, CV_64F, values.data()), size, flags, border, value);
        } else {
            cv::warpPerspective(AsMat(*used), warped, cv::Mat(3, 3, CV_64F, values.data()), size, flags, border, value);
        }
    });
    if (!done) return false;
    destination = FromMat(warped);
    return true;
}

// Maps the four corners of the output back into the source and returns their bounding box, widened
// for interpolation and cut to the picture. Returns the whole picture when the box cannot be
// trusted to cover all pixels read.
OVRect_<int> OVTransform::GetSourceOfWarp(const OVMatrix& source, const OVMatrix& destinationToSource, int width,
                                          int height) {
    const OVRect_<int> whole(0, 0, source.GetCols(), source.GetRows());
    if (source.empty() || !IsTransform(&destinationToSource)) return whole;
    const Transform toSource = TransformOf(destinationToSource);
    // Cubic interpolation reads up to two pixels beyond the mapped position.
    constexpr int kInterpolationReach = 2;
    const int lastColumn = source.GetCols() - 1, lastRow = source.GetRows() - 1;
    // Starts inside out, so that the first corners set the bounds.
    double left = lastColumn, top = lastRow, right = 0, bottom = 0;
    bool anyBefore = false, anyBehind = false;  // a horizon through the picture spreads it over the whole plane
    for (const auto& [x, y] :
         {OVPoint_<int>(0, 0), OVPoint_<int>(width, 0), OVPoint_<int>(width, height), OVPoint_<int>(0, height)}) {
        (toSource.GetDepth(x, y) > 0 ? anyBefore : anyBehind) = true;
        const OVPoint_<double> p = toSource.Map(x, y);
        left = std::min(left, p.x);
        right = std::max(right, p.x);
        top = std::min(top, p.y);
        bottom = std::max(bottom, p.y);
    }
    // With corners on both sides of the horizon, the points between them run off to infinity and
    // the corners no longer bound the region.
    if (anyBefore && anyBehind) return whole;

    const int x0 = std::clamp<int>(std::floor(left) - kInterpolationReach, 0, lastColumn);
    const int y0 = std::clamp<int>(std::floor(top) - kInterpolationReach, 0, lastRow);
    // The lower limit is x0, so the region is at least one pixel wide even when the output lies
    // wholly beside the source.
    const int x1 = std::clamp<int>(std::ceil(right) + kInterpolationReach, x0, lastColumn);
    const int y1 = std::clamp<int>(std::ceil(bottom) + kInterpolationReach, y0, lastRow);
    return {x0, y0, x1 - x0 + 1, y1 - y0 + 1};
}

bool OVTransform::MakeBorder(const OVMatrix& source, OVMatrix& destination, int top, int bottom, int left, int right,
                             int value) {
    if (source.empty() || std::min({top, bottom, left, right}) < 0) return false;
    // Summed in 64 bits, so large borders cannot overflow. Each side is tested on its own before
    // the two are multiplied.
    const int64_t width = int64_t{source.GetCols()} + left + right, height = int64_t{source.GetRows()} + top + bottom;
    if (width > kMaxImagePixels || height > kMaxImagePixels || width * height > kMaxImagePixels) return false;

    cv::Mat framed;
    // Isolated: a view of a larger picture gets the value too, not its neighbours.
    constexpr int kBorder = cv::BORDER_CONSTANT | cv::BORDER_ISOLATED;
    if (!GuardCv([&] {
            cv::copyMakeBorder(AsMat(source), framed, top, bottom, left, right, kBorder, cv::Scalar::all(value));
        }))
        return false;
    destination = FromMat(framed);
    return true;
}

}  // namespace orvane
