/*
 * Locates a QR symbol by its three finder patterns and turns them into candidates, each with a
 * perspective transform from module coordinates to image coordinates. For each usable set of
 * finder centres the dimension is estimated, corrected by the printed version where possible, and
 * matched to a version. An alignment pattern, once found, is shared by the candidates that follow
 * and fixes the fourth point of their transforms. Module sizes have to be measured before
 * candidates are collected, because the estimates divide by them. The candidates are finally
 * ordered by their key.
 */
#include "main/lvx_img_readbarcode/qr/qr_sampler.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "main/lvx_img_readbarcode/qr/alignment_finder.h"
#include "main/lvx_img_readbarcode/qr/finder_search.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovlog.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/ov_transform.h"
#include "settings/mode_values.h"

namespace orvane::lvx {

using matrixcore::AlignPatternRingPoints;
using matrixcore::ResultPoint;
using matrixcore::qrcode::AlignmentPattern;
using matrixcore::qrcode::FinderPattern;
using matrixcore::qrcode::QRVersion;

namespace {

constexpr float kFinderCentre = 3.5f;  // modules from the corner of the symbol

using PointF = OVPoint_<float>;

// A point of the symbol and where it lies in the image.
struct Anchor {
    PointF module, image;
};

// topLeft, topRight and bottomLeft are centres of finder patterns; the anchor lies near the fourth corner. Without one
// the symbol is taken for a parallelogram.
OVRef<OVMatrix> FitFinderCentres(PointF topLeft, PointF topRight, PointF bottomLeft, const Anchor* anchor, int columns,
                                 int rows) {
    // With 25 columns and rows this is 21.5, the distance of the far finder centres from the
    // symbol's top left corner.
    const float far = float((columns + rows) >> 1) - kFinderCentre;
    const Anchor opposite{{far, far}, {topRight.x - topLeft.x + bottomLeft.x, topRight.y - topLeft.y + bottomLeft.y}};
    const Anchor& bottomRight = anchor ? *anchor : opposite;
    const std::array<PointF, 4> modules = {
        {{kFinderCentre, kFinderCentre}, {far, kFinderCentre}, bottomRight.module, {kFinderCentre, far}}};
    // Same order as the module points above: top left, top right, bottom right, bottom left. The
    // transform pairs them by index, so both lists have to change together.
    const std::array<PointF, 4> image = {topLeft, topRight, bottomRight.image, bottomLeft};
    return OVTransform::GetPerspectiveTransform(modules, image);
}

Anchor AnchorAtAlignmentPattern(PointF centre, int columns, int rows) {
    constexpr float kFromCorner = 6.5f;
    // The centre of the alignment pattern nearest the fourth corner: in a symbol of 25 modules it
    // is module 18, whose middle lies at 18.5.
    const float place = float((columns + rows) >> 1) - kFromCorner;
    return {{place, place}, centre};
}

PointF PositionOf(const ResultPoint& point) { return {point.getX(), point.getY()}; }

}  // namespace

LVXQRModuleSampler::LVXQRModuleSampler(OVRef<OVMatrix> binaryImage, OVRef<OVMatrix> greyImage, DecodeHints* hints,
                                       bool model1Enabled)
    : LVXBarocdeModuleSampler(hints), model1Enabled_(model1Enabled) {
    image_ = binaryImage;
    secondImage_ = greyImage;
}

OVRef<OVMatrix> LVXQRModuleSampler::CreateTransform(Point topLeft, Point topRight, Point bottomLeft, Point alignment,
                                                    int columns, int rows) {
    // Without an alignment pattern the anchor is built from a dummy point and never used, as the
    // null pointer below selects the parallelogram instead.
    const Anchor anchor = AnchorAtAlignmentPattern(alignment ? PositionOf(*alignment) : PointF(), columns, rows);
    return FitFinderCentres(PositionOf(*topLeft), PositionOf(*topRight), PositionOf(*bottomLeft),
                            alignment ? &anchor : nullptr, columns, rows);
}

OVRef<AlignmentPattern> FindAlignmentInRegion(const LVXQRModuleSampler& sampler, float moduleSize, int estimatedX,
                                              int estimatedY, float allowanceFactor) {
    const OVRef<OVMatrix>& image = sampler.image_;
    // The window reaches this many pixels to each side of the estimate. The sums below are done in
    // 64 bits, so an estimate near the limits of int can't overflow before it is clipped to the
    // image.
    const int64_t allowance = MathUtils::truncate(allowanceFactor * moduleSize);
    const int64_t left = std::max<int64_t>(estimatedX - allowance, 0);
    const int64_t right = std::min<int64_t>(estimatedX + allowance, image->GetCols() - 1);
    const int64_t top = std::max<int64_t>(estimatedY - allowance, 0);
    const int64_t bottom = std::min<int64_t>(estimatedY + allowance, image->GetRows() - 1);
    const float leastSide = 3 * moduleSize;
    // A window cut below three modules by the image border is not searched. With modules of 4
    // pixels and a factor of 3, an estimate of x = -2 leaves columns 0 to 10, less than the 12
    // needed. An estimate far outside gives right <= left.
    if (right <= left || bottom <= top || float(right - left) < leastSide || float(bottom - top) < leastSide) return {};
    return matrixcore::qrcode::AlignmentPatternFinder(image, int(left), int(top), int(right - left), int(bottom - top),
                                                      moduleSize)
        .find();
}

namespace {

// How many sets of finder centres are tried; large symbols get fewer.
enum class CentreLimit { kUnset, kFirstOnly, kFirstTwo, kAllThree };

constexpr int kLargeDimension = 50;  // from here on version blocks are read and centre sets limited

// Called only for dimensions above 50. From 51 to 80 the answer is kAllThree, which admits the
// same sets as kUnset but still differs from it: addCandidates tries the second alignment centre
// only while the limit is unset.
CentreLimit LimitFor(int dimension) {
    if (dimension > 100) return CentreLimit::kFirstOnly;
    return dimension > 80 ? CentreLimit::kFirstTwo : CentreLimit::kAllThree;
}

bool IsWithinLimit(int centreSet, CentreLimit limit) {
    if (limit == CentreLimit::kFirstOnly) return centreSet == 0;
    return limit != CentreLimit::kFirstTwo || centreSet <= 1;
}

bool SameCentre(const ResultPoint& a, const ResultPoint& b) { return a.getX() == b.getX() && a.getY() == b.getY(); }

// Reads the 18 bits of a version block straight from the image: six positions from one point to the other,
// three modules at each, moving on by `step`.
QRVersion* ReadVersionBlock(const OVMatrix& image, OVPoint_<int> from, OVPoint_<int> to, PointF step) {
    int bits = 0;
    for (int i = 5; i >= 0; i--) {
        for (int j = 0; j < 3; j++) {
            // Both loops start at the far end: the first bit comes from `to` and ends up as bit
            // 17, the last from `from`, moved back by two steps, as bit 0.
            const double x = from.x + double(to.x - from.x) * i / 5.0 - j * step.x;
            const double y = from.y + double(to.y - from.y) * i / 5.0 - j * step.y;
            // A block that reaches beyond the image reads border pixels instead of memory outside
            // it.
            const int column = std::clamp(MathUtils::round(float(x)), 0, image.GetCols() - 1);
            const int row = std::clamp(MathUtils::round(float(y)), 0, image.GetRows() - 1);
            bits = bits << 1 | int(image.ptr(row)[column] == kInk);
        }
    }
    return QRVersion::decodeVersionInformation(bits);
}

OVPoint_<int> Truncated(float x, float y) { return {MathUtils::truncate(x), MathUtils::truncate(y)}; }

// The block stands left of the finder pattern: columns 5 to 7 modules from its centre, rows from 3
// above to 2 below. The steps follow the image axes and use this pattern's own module sizes, not
// the mean of the three.
QRVersion* ReadVersionTopRight(const OVMatrix& image, const FinderPattern& topRight) {
    const float moduleX = topRight.moduleSizes[0], moduleY = topRight.moduleSizes[1];
    const OVPoint_<int> from = Truncated(topRight.getX() - 5 * moduleX, topRight.getY() - 3 * moduleY);
    const OVPoint_<int> to(from.x, MathUtils::truncate(topRight.getY() + 2 * moduleY));
    return ReadVersionBlock(image, from, to, {moduleX, 0});
}

// The same block with rows and columns swapped: it lies above the finder pattern, 5 to 7 modules
// from its centre.
QRVersion* ReadVersionBottomLeft(const OVMatrix& image, const FinderPattern& bottomLeft) {
    const float moduleX = bottomLeft.moduleSizes[0], moduleY = bottomLeft.moduleSizes[1];
    const OVPoint_<int> from = Truncated(bottomLeft.getX() - 3 * moduleX, bottomLeft.getY() - 5 * moduleY);
    const OVPoint_<int> to(MathUtils::truncate(bottomLeft.getX() + 2 * moduleX), from.y);
    return ReadVersionBlock(image, from, to, {0, moduleY});
}

// Where the alignment patterns of a symbol lie in the image, as far as they were confirmed.
struct AlignmentGrid {
    // Index into the table of alignment positions, version minus 2. It stays -1 when the grid was
    // not searched or too few patterns were confirmed, and the caller then ignores the points.
    int tableId = -1;
    std::vector<PointF> points;  // x negated where no pattern was confirmed
    // One entry for each point. Unconfirmed places share a single empty object, so an entry is
    // replaced as a whole and not written into.
    std::vector<OVRef<AlignPatternRingPoints>> ringPoints;
    std::vector<PointF> localModuleSizes;
};

// Builds the candidates for one set of finder patterns. Call measureModuleSizes first and go on
// only if it returns true. collectCandidates moves the results out, so an object serves for one
// run.
class QRSampling {
public:
    QRSampling(LVXQRModuleSampler& sampler, const matrixcore::qrcode::FinderPatternInfo& info, bool takenAsIs,
               bool keepDetails, int options)
        : sampler(sampler),
          topLeft(*info.topLeft),
          topRight(*info.topRight),
          bottomLeft(*info.bottomLeft),
          patterns{info.topLeft, info.topRight, info.bottomLeft},
          takenAsIs(takenAsIs),
          keepDetails(keepDetails),
          options(options) {}

    bool measureModuleSizes();
    std::vector<OVRef<LVXSamplerResult>> collectCandidates();

private:
    bool isCentreSetUsable(int centreSet) const;
    int estimateDimension(int centreSet) const;
    int readPrintedDimension(int estimated) const;
    void addCandidates(int centreSet, int dimension);
    void searchAlignmentPattern(const QRVersion& version, int dimension);
    void addCandidate(int centreSet, int variant, const QRVersion& version, int dimension);
    AlignmentGrid searchAlignmentGrid(const QRVersion& version, const OVMatrix& transform) const;
    void keepFinderDetails(LVXSamplerResult& result) const;

    LVXQRModuleSampler& sampler;
    const FinderPattern &topLeft, &topRight, &bottomLeft;
    // The order top left, top right, bottom left decides the slots that keepFinderDetails fills.
    const std::array<OVRef<FinderPattern>, 3> patterns;
    const bool takenAsIs, keepDetails;
    const int options;

    float moduleSizeX = 0, moduleSizeY = 0, moduleSize = 0;
    CentreLimit limit = CentreLimit::kUnset;
    OVRef<AlignmentPattern> alignment;  // found once, used for all candidates
    std::vector<OVRef<LVXSamplerResult>> results;
};

bool QRSampling::measureModuleSizes() {
    const auto mean = [this](int axis) {
        return (topLeft.moduleSizes[axis] + topRight.moduleSizes[axis] + bottomLeft.moduleSizes[axis]) / 3;
    };
    moduleSizeX = mean(0);
    moduleSizeY = mean(1);
    // An axis measured below one pixel takes over the size of the other: 0.5 and 3 become 3 and 3.
    // If both are below one, they stay so and the function returns false.
    if (moduleSizeX < 1) moduleSizeX = moduleSizeY;
    if (moduleSizeY < 1) moduleSizeY = moduleSizeX;
    moduleSize = (moduleSizeX + moduleSizeY) * 0.5f;
    return moduleSizeX >= 1 && moduleSizeY >= 1;
}

// A set of centres is worth a try when it differs from the earlier ones.
bool QRSampling::isCentreSetUsable(int centreSet) const {
    const auto all = [this](auto condition) { return std::all_of(patterns.begin(), patterns.end(), condition); };
    // One negative x among the three patterns rules the whole set out.
    if (!all([&](const auto& pattern) { return pattern->centers[centreSet].getX() >= 0; })) return false;
    if (centreSet == 0) return true;
    if (!IsWithinLimit(centreSet, limit)) return false;
    // Sets are equal only if all three centres match exactly; one centre that moved slightly is
    // enough for another try.
    const auto sameAs = [&](int other) {
        return all([&](const auto& p) { return SameCentre(p->centers[centreSet], p->centers[other]); });
    };
    if (sameAs(0)) return false;
    // The third set also has to differ from the second, unless one of its x coordinates is 0.
    return centreSet == 1 || !sameAs(1) || !all([](const auto& pattern) { return pattern->centers[2].getX() > 0; });
}

int QRSampling::estimateDimension(int centreSet) const {
    constexpr int kBetweenCentres = 7;  // modules outside the two finder centres
    const auto modulesTo = [&](const FinderPattern& other, float size) {
        const float distance = ResultPoint::distance(topLeft.centers[centreSet], other.centers[centreSet]);
        return MathUtils::truncate(double(distance / size) + 0.5);
    };
    constexpr int64_t kFarTooMany = 10000;
    // Both sides are rounded to whole modules and averaged. The sum is 64 bits wide and capped, so
    // a huge distance can't overflow the int.
    const int64_t sum = int64_t(modulesTo(topRight, moduleSizeX)) + modulesTo(bottomLeft, moduleSizeY);
    const int dimension = int(std::min(sum >> 1, kFarTooMany)) + kBetweenCentres;
    // Dimensions of QR symbols leave a remainder of 1 when divided by 4. So 24 becomes 25 and 22
    // becomes 21, while 23 lies equally far from both and is returned unchanged for addCandidates
    // to try 21 and 25.
    if (dimension % 4 == 0) return dimension + 1;
    return dimension % 4 == 2 ? dimension - 1 : dimension;
}

// The dimension that both version blocks name, else the estimated one.
int QRSampling::readPrintedDimension(int estimated) const {
    const QRVersion* first = ReadVersionTopRight(*sampler.image_, topRight);
    const QRVersion* second = ReadVersionBottomLeft(*sampler.image_, bottomLeft);
    // Both blocks have to decode to the same version object. If one fails or they disagree, the
    // estimate stands.
    return first && first == second ? first->getDimensionForVersion() : estimated;
}

std::vector<OVRef<LVXSamplerResult>> QRSampling::collectCandidates() {
    for (int centreSet = 0; centreSet < 3; centreSet++) {
        OVLog::m_instance.WriteTextLog(9, "centerIndex %d", centreSet);
        if (!isCentreSetUsable(centreSet)) continue;
        int dimension = estimateDimension(centreSet);
        // The first usable set estimated above 50 fixes the limit for the sets after it. If set 0
        // gives 105, sets 1 and 2 are no longer tried. The estimate decides here, before the
        // printed dimension replaces it.
        if (limit == CentreLimit::kUnset && dimension > kLargeDimension) limit = LimitFor(dimension);
        OVLog::m_instance.WriteTextLog(9, "dimension %d", dimension);
        if (dimension > kLargeDimension) dimension = readPrintedDimension(dimension);
        addCandidates(centreSet, dimension);
    }
    std::stable_sort(results.begin(), results.end(), [](const auto& a, const auto& b) {
        const auto key = [](const auto& result) {
            // The alignment variant weighs more than the centre set: keys 0x00, 0x01, 0x10, 0x11
            // are ordered 0x00, 0x10, 0x01, 0x11. Two dimensions tried for the same set share a
            // key and keep their order because the sort is stable.
            return std::pair(result->candidateKey_ & 15, result->candidateKey_ >> 4);
        };
        return key(a) < key(b);
    });
    return std::move(results);
}

void QRSampling::addCandidates(int centreSet, int dimension) {
    constexpr int kSmallest = 21, kLargest = 177;
    std::vector<int> dimensions;
    // This test comes first, so 179 yields 177 and 181 and not just the largest size. The branches
    // below pull estimates slightly outside the valid range, such as 17 or 181, back to 21 or 177.
    if (dimension % 4 == 3) {
        dimensions = {dimension - 2, dimension + 2};
    } else if (dimension >= kSmallest - 4 && dimension <= kSmallest) {
        dimensions = {kSmallest};
    } else if (dimension > kLargest && dimension <= kLargest + 4) {
        dimensions = {kLargest};
    } else {
        dimensions = {dimension};
    }
    OVLog::m_instance.WriteTextLog(9, "iLoop %d", int(dimensions.size()));

    for (size_t k = 0; k < dimensions.size(); k++) {
        OVLog::m_instance.WriteTextLog(9, "k %d", int(k));
        const QRVersion* version = QRVersion::getProvisionalVersionForDimension(dimensions[k]);
        if (!version) continue;
        const bool hasAlignment = !sampler.model1Enabled_ && !version->alignmentPatternCenters.empty();
        // A failed search leaves the pointer empty and is repeated for the next dimension or
        // centre set, whose version may predict another place.
        if (hasAlignment && !alignment) searchAlignmentPattern(*version, dimensions[k]);
        addCandidate(centreSet, 0, *version, dimensions[k]);
        // Small symbols get a second candidate, provided the pattern's two centres differ; equal
        // centres would only repeat the same transform.
        if (limit == CentreLimit::kUnset && alignment && !SameCentre(alignment->centers[0], alignment->centers[1])) {
            addCandidate(centreSet, 1, *version, dimensions[k]);
        }
    }
}

// Near the place that the three finder patterns predict, in growing windows.
void QRSampling::searchAlignmentPattern(const QRVersion& version, int dimension) {
    const float modulesBetween = float(version.getDimensionForVersion() - 7);
    // The alignment pattern lies 3 modules nearer to the top left than a fourth finder centre
    // would. With 25 modules there are 18 between the centres, so the factor is 15 / 18. Finder
    // centres at x = 10, 46 and 10 then predict about 40.
    const float correction = 1 - 3 / modulesBetween;
    const auto estimate = [correction](float corner, float a, float b) {
        return MathUtils::truncate(corner + correction * (a - corner + b - corner));
    };
    const int x = estimate(topLeft.getX(), topRight.getX(), bottomLeft.getX());
    const int y = estimate(topLeft.getY(), topRight.getY(), bottomLeft.getY());
    // A symbol of 25 modules is searched with allowance 4 only, one of 33 with 4 and 8, and from
    // 64 on 16 is added. The first hit ends the search, so a pattern close to the prediction is
    // preferred to one farther off.
    const int widest = std::min(dimension / 4, 16);
    for (int allowance = 4; allowance <= widest && !alignment; allowance *= 2) {
        alignment = FindAlignmentInRegion(sampler, moduleSize, x, y, float(allowance));
    }
}

// Variants 0 and 1 are the two centres of the alignment pattern.
void QRSampling::addCandidate(int centreSet, int variant, const QRVersion& version, int dimension) {
    constexpr int kFirstVersionWithGrid = 7;
    const OVRef<OVMatrix> transform = matrixcore::qrcode::CreateTransform(
        topLeft.centers[centreSet], topRight.centers[centreSet], bottomLeft.centers[centreSet],
        alignment ? &alignment->centers[variant] : nullptr, dimension, dimension);
    AlignmentGrid grid;
    // Version 7 is the first with more than one alignment pattern. Smaller versions are searched
    // only when details are wanted.
    if ((options & PM_ALIGNMENT_PARTITION) && (version.versionNumber >= kFirstVersionWithGrid || keepDetails)) {
        grid = searchAlignmentGrid(version, *transform);
    }

    const float side = float(dimension);
    std::vector<PointF> corners;
    OVTransform::OVPerspectiveTransform({{0, 0}, {side, 0}, {side, side}, {0, side}}, corners, transform.get());
    LVXSamplerResult::Points points;
    for (const PointF& corner : corners) {
        points.push_back(MakeOVRefOfObject<AlignmentPattern>(corner.x, corner.y, moduleSize));
    }
    const auto extent = [&](const FinderPattern& other) {
        // The finder centres are side - 7 modules apart, so the distance is scaled up to the full
        // side: 36 pixels in a symbol of 25 modules give 36 / 18 * 25 = 50.
        return MathUtils::truncate(ResultPoint::distance(topLeft, other) / (side - 7) * side);
    };

    auto result = MakeOVRefOfObject<LVXSamplerResult>(points, transform, moduleSize, extent(topRight),
                                                      extent(bottomLeft), takenAsIs);
    result->SetModuleGridSize(dimension, 0);
    // collectCandidates sorts by this key, with the variant in the low four bits and the centre
    // set above them.
    result->candidateKey_ = centreSet << 4 | variant;
    if (grid.tableId >= 0) {
        result->alignPatternTableID_ = grid.tableId;
        result->alignmentGridPoints_ = std::move(grid.points);
        result->alignmentRingPoints_ = std::move(grid.ringPoints);
    }
    if (keepDetails) {
        result->localModuleSizes_ = std::move(grid.localModuleSizes);
        keepFinderDetails(*result);
    }
    results.push_back(result);
}

void QRSampling::keepFinderDetails(LVXSamplerResult& result) const {
    for (size_t i = 0; i < patterns.size(); i++) {
        result.finderPatterns_[i] = patterns[i];
        // Each pattern takes two neighbouring slots, horizontal before vertical; those of the
        // bottom left one are 4 and 5.
        result.finderRingPoints_[2 * i] = patterns[i]->horizontalRingPoints;
        result.finderRingPoints_[2 * i + 1] = patterns[i]->verticalRingPoints;
    }
}

// Module size along both axes in each cell between four neighbouring alignment positions.
std::vector<PointF> MeasureLocalModuleSizes(const std::vector<PointF>& points, const std::vector<int>& positions) {
    const size_t n = positions.size();
    std::vector<PointF> sizes;
    for (size_t row = 0; row + 1 < n; row++) {
        for (size_t column = 0; column + 1 < n; column++) {
            // Points are stored row by row, n to a row, so the neighbour below is n entries on.
            // Three positions give four cells.
            const PointF* top = &points[row * n + column];
            const PointF* bottom = top + n;
            const float modulesX = float(positions[column + 1] - positions[column]);
            const float modulesY = float(positions[row + 1] - positions[row]);
            // Places that were only predicted have their x negated.
            const float widths =
                std::abs(top[1].x) - std::abs(top[0].x) + std::abs(bottom[1].x) - std::abs(bottom[0].x);
            // Mean of the two opposite edges per module: edges of 32 and 34 pixels over 16 modules
            // give 66 / 16 * 0.5 = 2.0625. Positions have to ascend strictly, or the divisor
            // becomes zero.
            sizes.emplace_back(widths / modulesX * 0.5f,
                               ((bottom[0].y - top[0].y) + (bottom[1].y - top[1].y)) / modulesY * 0.5f);
        }
    }
    return sizes;
}

AlignmentGrid QRSampling::searchAlignmentGrid(const QRVersion& version, const OVMatrix& transform) const {
    constexpr float kAllowanceModules = 3;
    AlignmentGrid grid;
    const int tableId = version.versionNumber - 2;
    const std::vector<int>& positions = matrixcore::qrcode::AlignmentPatternPositions(tableId);
    const size_t n = positions.size();
    // Version 1 ends here: its table id is -1, for which the list of positions is empty.
    if (n == 0) return grid;

    std::vector<PointF> modules;
    for (int row : positions) {
        // Half a module is added because a position names a module, while the transform needs its
        // middle.
        for (int column : positions) modules.emplace_back(float(column) + 0.5f, float(row) + 0.5f);
    }
    OVTransform::OVPerspectiveTransform(modules, grid.points, &transform);
    // The transform counts from the border of a pixel, centres of found patterns from its middle. At two pixels a
    // module half a pixel decides whether a code is read.
    for (PointF& point : grid.points) point.Set(point.x - 0.5f, point.y - 0.5f);
    grid.ringPoints.assign(n * n, MakeOVRefOfObject<AlignPatternRingPoints>());

    // The search window extends three modules to each side, so it can return a pattern farther off
    // than these two modules. Such a find is rejected and the predicted place kept.
    const float farthest = 2 * std::min(moduleSizeX, moduleSizeY);
    int found = 0;
    for (size_t i = 0; i < n * n; i++) {
        // Only three corners are skipped; the bottom right one has an alignment pattern and is
        // searched.
        if (i == 0 || i == n - 1 || i == (n - 1) * n) continue;  // finder patterns
        PointF& point = grid.points[i];
        const OVRef<AlignmentPattern> pattern = FindAlignmentInRegion(sampler, moduleSize, MathUtils::truncate(point.x),
                                                                      MathUtils::truncate(point.y), kAllowanceModules);
        if (pattern) {
            const PointF centre = PositionOf(pattern->centers[1]);
            if (MathUtils::distance(point.x, point.y, centre.x, centre.y) <= farthest) {
                point = centre;
                grid.ringPoints[i] = pattern->ringPoints;
                found++;
                continue;
            }
        }
        // The sign marks the place as predicted only, while its size remains usable; readers have
        // to take the absolute value of x. The y coordinate is left alone.
        point.x = -point.x;
    }
    const int searched = int(n * n) - 3;
    // At least half of the places searched have to be confirmed. Version 7 has 3 x 3 positions, 6
    // of them searched, so 3 are needed; version 2 has a single one, which must be found.
    if (2 * found < searched) return grid;
    grid.tableId = tableId;
    if (keepDetails) grid.localModuleSizes = MeasureLocalModuleSizes(grid.points, positions);
    return grid;
}

}  // namespace

void RunQRModuleSampling(LVXQRModuleSampler& sampler, std::vector<OVRef<LVXSamplerResult>>& results,
                         const LVX_CodeArea& codeArea, bool keepDetails, int options) {
    // Cleared before any early return, so a missing image, no finder patterns or module sizes
    // below one pixel all leave an empty list.
    results.clear();
    if (!sampler.image_ || sampler.image_->empty()) return;
    OVRef<matrixcore::qrcode::FinderPatternInfo> info;
    bool takenAsIs = false;
    matrixcore::qrcode::FinderPatternFinder(sampler.image_, false).findEx(info, codeArea, &takenAsIs);
    OVLog::m_instance.WriteTextLog(9, "fpFinder.findEx");
    if (!info) return;

    QRSampling sampling(sampler, *info, takenAsIs, keepDetails, options);
    if (sampling.measureModuleSizes()) results = sampling.collectCandidates();
}

}  // namespace orvane::lvx

namespace matrixcore::qrcode {

OVRef<OVMatrix> CreateTransform(const ResultPoint& topLeft, const ResultPoint& topRight, const ResultPoint& bottomLeft,
                                const ResultPoint* alignment, int columns, int rows) {
    using namespace orvane::lvx;
    // Half a pixel is added to the alignment centre only; the finder centres go in as they are.
    // The member function of the same name adds nothing to either.
    const PointF centre = alignment ? PointF(alignment->getX() + 0.5f, alignment->getY() + 0.5f) : PointF();
    const Anchor anchor = AnchorAtAlignmentPattern(centre, columns, rows);
    return FitFinderCentres(PositionOf(topLeft), PositionOf(topRight), PositionOf(bottomLeft),
                            alignment ? &anchor : nullptr, columns, rows);
}

const std::vector<int>& AlignmentPatternPositions(int tableId) {
    constexpr int kRows = 39;  // versions 2 to 40
    static const std::vector<int> none;
    // Table 0 belongs to version 2 and table 38 to version 40. Any other id gives the static empty
    // list, so the returned reference stays valid and callers can simply test for emptiness.
    return tableId >= 0 && tableId < kRows ? QRVersion::getVersionForNumber(tableId + 2)->alignmentPatternCenters
                                           : none;
}

}  // namespace matrixcore::qrcode
