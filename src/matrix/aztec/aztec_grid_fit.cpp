/*
 * Refines a perspective mapping from module coordinates to image pixels until the borders between
 * dark and light modules fall halfway between module centres. Fit repeats Improve over a growing
 * square round the origin; each pass collects the borders' offsets, solves for a small correction
 * and works it into mToImage. The mapping has to be roughly right at the start, since a border is
 * looked for only between two neighbouring centres. A failed Fit may leave mToImage partly
 * improved.
 */
#include "matrix/aztec/aztec_grid_fit.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

constexpr int kUnknowns = 8;
using Row = std::array<double, kUnknowns>;

}  // namespace

// Least squares for a small correction of the grid: x grows by a0 + a1 x + a2 y + a6 x^2 + a7 xy, and
// y by a3 + a4 x + a5 y + a6 xy + a7 y^2.
struct AztecGridFit::Equations {
    std::array<Row, kUnknowns> matrix{};
    Row right{};

    // Sums up the normal equations, so memory doesn't grow with the number of borders.
    void Add(const Row& factors, double wanted) {
        for (int i = 0; i < kUnknowns; ++i) {
            if (factors[i] == 0) continue;
            right[i] += factors[i] * wanted;
            for (int k = 0; k < kUnknowns; ++k) matrix[i][k] += factors[i] * factors[k];
        }
    }

    // The first `count` unknowns; the others stay 0.
    bool Solve(int count, Row& solution) {
        constexpr double kLeastPivot = 1e-6;
        solution = {};
        for (int i = 0; i < count; ++i) {
            int pivot = i;
            for (int k = i + 1; k < count; ++k) {
                if (std::abs(matrix[k][i]) > std::abs(matrix[pivot][i])) pivot = k;
            }
            if (!(std::abs(matrix[pivot][i]) > kLeastPivot)) return false;
            std::swap(matrix[i], matrix[pivot]);
            std::swap(right[i], right[pivot]);
            for (int k = i + 1; k < count; ++k) {
                const double share = matrix[k][i] / matrix[i][i];
                for (int column = i; column < count; ++column) matrix[k][column] -= share * matrix[i][column];
                right[k] -= share * right[i];
            }
        }
        for (int i = count - 1; i >= 0; --i) {
            double rest = right[i];
            for (int k = i + 1; k < count; ++k) rest -= matrix[i][k] * solution[k];
            solution[i] = rest / matrix[i][i];
        }
        return true;
    }
};

AztecGridFit::AztecGridFit(const OVMatrix& image, const Quad& grid, const Quad& inImage)
    : mImage(image), mToImage(OVTransform::GetPerspectiveTransform(grid, inImage)) {}

bool AztecGridFit::Fit(int firstRadius, int lastRadius) {
    constexpr double kGrowth = 1.2;
    constexpr double kLeastInPlace = 0.75;  // half of them would be by chance
    // Shift, scale and shear come first; the perspective terms join once the grid is nearly in
    // place.
    if (!Improve(firstRadius, true)) return false;
    // The + 1 makes even small radii grow; from 7 they go 9, 11, 14, until lastRadius cuts them
    // off. Each ring added is thus reached with a grid already fitted close to it.
    for (int radius = firstRadius;; radius = std::min(lastRadius, static_cast<int>(radius * kGrowth) + 1)) {
        if (!Improve(radius, false)) return false;
        if (radius == lastRadius) break;
    }
    // Improve counts the borders before it corrects the grid, so this extra pass judges the
    // mapping that the loop ended with.
    return Improve(lastRadius, false) && mBordersInPlace >= kLeastInPlace * mBorders;
}

AztecGridFit::Quad AztecGridFit::ToImage(const Quad& grid) const {
    std::vector<OVPoint_<float>> mapped;
    OVTransform::OVPerspectiveTransform({grid.begin(), grid.end()}, mapped, mToImage.get());
    return {mapped[0], mapped[1], mapped[2], mapped[3]};
}

bool AztecGridFit::Improve(int radius, bool isAffine) {
    constexpr int kMostLines = 40;  // in each direction; more don't make the grid better
    // Radius 19 gives step 1 and 39 lines, radius 20 gives step 2 and 21 lines.
    const int step = (2 * radius + kMostLines) / kMostLines;
    Equations equations;
    mBorders = mBordersInPlace = 0;
    CollectBorders(radius, step, true, equations);
    CollectBorders(radius, step, false, equations);

    Row a;
    // Asks for at least 16 borders, twice the full number of unknowns, even for the affine pass.
    if (mBorders < 2 * kUnknowns || !equations.Solve(isAffine ? 6 : kUnknowns, a)) return false;
    const double r = radius;  // the equations count in radii
    // The squared terms become the bottom row with their signs turned, as x / (1 - e) is about x +
    // x * e for small e.
    const double correction[9] = {1 + a[1], a[2], a[0] * r, a[4], 1 + a[5], a[3] * r, -a[6] / r, -a[7] / r, 1};
    const OVRef<OVMatrix> corrected = OVTransform::CreateOperateMatFromValue(correction);
    // The correction leads from present to true grid positions, while mToImage needs true ones to
    // start from, hence the inverse. Until it exists mToImage stays as it was.
    if (!corrected->Invert()) return false;
    OVTransform::AddPrespectiveMatToOperateMat(*corrected, *mToImage);
    mToImage = corrected;
    return true;
}

// Every border between neighbours of different colour tells how far the grid is off there.
void AztecGridFit::CollectBorders(int radius, int step, bool isAlongRows, Equations& equations) {
    constexpr double kInPlace = 0.25;  // modules
    for (int line = -radius + radius % step; line <= radius; line += step) {
        mCentres.clear();
        for (int i = -radius; i <= radius; ++i) {
            mCentres.emplace_back(float(isAlongRows ? i : line), float(isAlongRows ? line : i));
        }
        OVTransform::OVPerspectiveTransform(mCentres, mMapped, mToImage.get());
        for (int i = 0; i < 2 * radius; ++i) {
            const OVPoint_<float>&from = mMapped[i], &to = mMapped[i + 1];
            if (!IsInside(from) || !IsInside(to) || IsDark(from) == IsDark(to)) continue;
            // A border should lie at 0.5. If the start's colour fills only 0.3 of the way, the
            // grid position there has to grow by 0.2.
            const double off = 0.5 - MeasureBorder(from, to);
            ++mBorders;
            mBordersInPlace += std::abs(off) < kInPlace;
            // Positions count in radii, from -1 to 1, which keeps the squared terms on the scale
            // of the others.
            const double along = (i - radius + 0.5) / radius, across = double(line) / radius;
            const double x = isAlongRows ? along : across, y = isAlongRows ? across : along;
            equations.Add(isAlongRows ? Row{1, x, y, 0, 0, 0, x * x, x * y} : Row{0, 0, 0, 1, x, y, x * y, y * y},
                          off / radius);
        }
    }
}

// The part of the way that has the colour of its start.
double AztecGridFit::MeasureBorder(const OVPoint_<float>& from, const OVPoint_<float>& to) const {
    const float dx = to.x - from.x, dy = to.y - from.y;
    // About three samples a pixel: a way of 10 pixels takes 30. Counting them all, not stopping at
    // the first change, lets a speck shift the border only a little.
    const int samples = std::clamp(static_cast<int>(3 * std::hypot(dx, dy)), 6, 48);
    const bool isDark = IsDark(from);
    int same = 0;
    for (int i = 0; i < samples; ++i) {
        const float share = (float(i) + 0.5f) / float(samples);
        same += IsDark({from.x + share * dx, from.y + share * dy}) == isDark;
    }
    return double(same) / samples;
}

bool AztecGridFit::IsInside(const OVPoint_<float>& point) const {
    // The limit of size - 1 keeps the rounding in IsDark within the image. Points between two
    // inside points are inside too, so MeasureBorder needs no check.
    return point.x >= 0 && point.y >= 0 && point.x <= float(mImage.GetCols() - 1) &&
           point.y <= float(mImage.GetRows() - 1);
}

bool AztecGridFit::IsDark(const OVPoint_<float>& point) const {
    return mImage.ptr(static_cast<int>(point.y + 0.5f))[static_cast<int>(point.x + 0.5f)] != 0;
}

}  // namespace orvane::lvx
