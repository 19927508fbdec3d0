/*
 * Cuts a zone into bands of unchanged bars and searches those with high enough bars for DataBar
 * finders. A reference line at the start of a band is compared with lines further on until the
 * bars differ, and finer steps back then place the change. The height of a band becomes the step
 * for the next. The highest band gives the estimated row count, which is finally checked against
 * the number of bands.
 */
#include "main/lvx_barcodezoneformatdetection/classifiers/databar_row_bands.h"

#include <algorithm>
#include <cstdlib>

#include "main/lvx_barcodezoneformatdetection/classifiers/bar_probes.h"
#include "main/lvx_barcodezoneformatdetection/classifiers/databar_finder_grouping.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

constexpr double kLowestBand = 0.1, kStepBehindBand = 0.05;  // shares of the scan's height

// Where a line crosses the scan: 0 on its edge 0, 1 on its edge 2.
class BandWalk {
public:
    explicit BandWalk(const DataBarScanRecord& scan) : mScan(scan) {}

    // Follows the bars from `start` on. `next` becomes a place behind the change where the next bars have begun.
    double FindEndOfBand(const OV_BinaryImageProbeLine& reference, double start, double step, double& next) const {
        constexpr int kAlike = 75;
        double end = start;
        for (; end + step <= 1; end += step) {
            const OV_BinaryImageProbeLine line = Probe(end + step);
            if (Compare(reference, line) > kAlike) continue;

            constexpr int kMostSteps = 4, kPixelsPerStep = 3;
            const int steps = MathUtils::round(static_cast<float>(step * mScan.height / kPixelsPerStep));
            // In a zone 300 high, a step of 0.2 is split into finer ones of 0.06. A change between
            // 0.05 and 0.25 is then looked for at 0.19, 0.13 and 0.07.
            const double fineStep = step / std::clamp(steps, 1, kMostSteps) + 0.01;
            for (double place = end + step - fineStep; place > end; place -= fineStep) {
                const OV_BinaryImageProbeLine between = Probe(place);
                if (Compare(between, reference) > kAlike) return place + fineStep;
                // The walk goes backwards, so the last place stored is the earliest one with the
                // next bars. Without any, `next` stays as the caller set it.
                if (Compare(between, line) > kAlike) next = place;
            }
            return end;
        }
        return end;
    }

    OV_BinaryImageProbeLine Probe(double place) const {
        return ProbeBars(mScan.image, LineAcrossQuad(mScan.quad, place),
                         mScan.wideModule ? Specks::kFolded : Specks::kKept);
    }

private:
    static int Compare(const OV_BinaryImageProbeLine& a, const OV_BinaryImageProbeLine& b) {
        return CompareRuns(a.GetSegmentInfoVector(), b.GetSegmentInfoVector(), kStrictCount, RunAlignment::kNear);
    }

    const DataBarScanRecord& mScan;
};

// Bars are much higher than wide.
bool HasHighBars(const OV_BinaryImageProbeLine& reference, float height) {
    constexpr double kPlaceOfNarrowRun = 0.7;
    constexpr int kLeastRatio = 5;
    const std::vector<SegmentInfo> runs = reference.GetSortedSegmentInfoVector();
    // The runs come longest first, so of 10 runs the eighth longest is measured. If it has 4
    // pixels, the band must be higher than 20.
    return !runs.empty() && kLeastRatio * runs[static_cast<size_t>(kPlaceOfNarrowRun * runs.size())].length < height;
}

}  // namespace

int SplitIntoRowBands(const DataBarScanRecord& scan, std::vector<DataBarFinderItem>& items, bool& stacked,
                      float& bestScore) {
    const BandWalk walk(scan);
    double start = kStepBehindBand, step = 0.2, highest = 0;
    int bandCount = 0, bandsWithFinders = 0;
    while (start + step <= 1) {
        const OV_BinaryImageProbeLine reference = walk.Probe(start);
        double next = 0;
        const double end = walk.FindEndOfBand(reference, start, step, next);
        if (end - start >= kLowestBand) {
            highest = std::max(highest, end - start);
            ++bandCount;
            step = end - start;
            const auto corner = [&](double u, double v) { return scan.quad.CalcPointFromRelativeCoord(u, v); };
            // The unknown module size gives the band the least number of lines, five.
            DataBarScanRecord band(scan.image,
                                   OV_Quad(corner(0, start), corner(1, start), corner(1, end), corner(0, end)), -1,
                                   scan.wideModule);
            // Makes positions count from the whole scan, so finders of different bands can be told
            // apart by height.
            band.referenceQuad = &scan.quad;
            if (HasHighBars(reference, band.height)) {
                band.lines = LayDataBarProbeLines(band, band.quad);
                bandsWithFinders += FindFinderItems(band, band.lines, DBL_WHOLE, items);
            }
        }
        start = next > end ? next : end + kStepBehindBand;
        // What is left may hold a row that is a little lower.
        constexpr double kLastPlace = 0.999;
        // At 0.7 with a step of 0.35 the full step no longer fits, but 0.28 is less than the
        // remaining 0.299, so the step shrinks to that and the loop goes on.
        if (start + step >= 1 && 0.8 * step < kLastPlace - start) step = kLastPlace - start;
    }
    if (bandsWithFinders == 0) {
        stacked = false;
        bestScore = 0;
        return 0;
    }

    // The highest band plus the gap stands for one row: 0.28 + 0.05 gives 1 / 0.33, so 3 rows.
    const int rowCount = std::max(1, MathUtils::round(static_cast<float>(1 / (highest + kStepBehindBand))));
    bestScore = GroupFinderItems(items).score;
    if (bandsWithFinders > 1) stacked = true;
    // Five bands against three estimated rows don't fit together, so a score of 80 falls to 56.
    if (std::abs(bandCount - rowCount) >= 2) {
        stacked = false;
        bestScore *= 0.7f;
    }
    return rowCount;
}

}  // namespace orvane::lvx
