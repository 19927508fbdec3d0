/*
 * Settles how many columns a PDF417 or MicroPDF417 symbol has and where each one begins. Medians
 * of the pattern points fix the symbol's ends, and the distance between them, together with the
 * votes of earlier attempts, fixes the number of intervals. A walk then steps from one expected
 * boundary to the next and corrects each step to the sharpest change from light to dark nearby.
 * SymbolMeasures carries the results between the steps, so ends and counts should be settled
 * before the boundaries are scanned. Negative positions and widths stand for values that weren't
 * measured.
 */
#include "pdf417/deblur/column_geometry.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <functional>
#include <numeric>

namespace matrixcore::pdf417 {
namespace {

using orvane::lvx::PDF417PatternInfo;

constexpr float kShortPatternShare = 10.0f / kSymbolModules;  // of a codeword's width

// Averages the points two by two before taking the median; an odd last one is paired with itself.
// Positions 10, 12, 20, 22, 11, 13 become 11, 21 and 12, so 12. The list must not be empty, which
// the caller checks.
float MedianOfPairs(const Points& points) {
    std::vector<float> values;
    for (size_t i = 0; i < points.size(); i += 2) {
        const OVPoint_<float>& partner = points[std::min(i + 1, points.size() - 1)];
        values.push_back((points[i].x + partner.x) / 2);
    }
    std::sort(values.begin(), values.end());
    const size_t middle = values.size() / 2;
    return values.size() % 2 == 1 ? values[middle] : (values[middle - 1] + values[middle]) / 2;
}

// Smallest and largest width are averaged while they differ by at most 40 percent of the smaller:
// 60 and 80 give 70. Otherwise one of them is taken as an outlier, and the one nearer to the
// codeword width is used: 60 and 90 with a codeword width of 85 give 90.
float GetPatternWidth(const PDF417PatternInfo& patterns, float codewordWidth) {
    const float w1 = patterns.minCodewordWidth, w2 = patterns.maxCodewordWidth, mean = (w1 + w2) / 2;
    if (mean < 0) return codewordWidth;
    if (w2 - w1 <= 0.4f * w1) return mean;
    return std::abs(w2 - codewordWidth) < std::abs(w1 - codewordWidth) ? w2 : w1;
}

// The count that the distance tells, or that of earlier attempts which agrees best with it.
void SettleColumnCount(SymbolMeasures& symbol, int measured) {
    symbol.intervals = measured;
    symbol.dataColumns = measured - kIndicatorColumns;
    int best = 0;
    for (auto& [columns, votes] : symbol.columnVotes) {
        // Counts within two columns of the measured one gain a vote and others start again from 0.
        // When 8 data columns are measured, the entries for 6 to 10 gain. On equal votes the entry
        // met first wins, and without any votes the measured count stands.
        votes = std::abs(measured - columns - kIndicatorColumns) > 2 ? 0 : votes + 1;
        if (votes <= best) continue;
        best = votes;
        symbol.intervals = columns + kIndicatorColumns;
        symbol.dataColumns = columns;
    }
}

// How a symbol is walked through from one column boundary to the next.
struct ColumnScan {
    bool isForward = true;
    float start = 0, end = 0;  // of the walk
    float codewordWidth = 0;
    std::function<float(int)> intervalWidth;  // by number, counted from where the walk starts
    size_t wantedCount = 0;                   // of boundaries; 0 = up to the end
    size_t largestCount = SIZE_MAX;           // more are no symbol
};

// Looks for boundaries in a fixed band of rows. It keeps a reference to the image, which must
// outlive it.
class BoundaryFinder {
public:
    BoundaryFinder(const SymbolPicture& picture, int reach) : mImage(*picture.image), mReach(reach) {
        const float height = picture.GetHeight(), centre = (picture.corners[0].y + picture.corners[2].y) / 2;
        // The band reaches a tenth of the height past the symbol on either side. A height of 50
        // around row 100 gives rows 70 to 130, before clipping to the image.
        const float half = height / 2 + std::trunc(0.1f * height);
        mTop = std::max(static_cast<int>(centre - half + 0.5f), 0);
        mBottom = std::min(static_cast<int>(centre + half + 0.5f), mImage.GetRows() - 1);
    }
    // Must hold before a search, because the number of rows is the divisor of the mean.
    bool HasRows() const { return mBottom > mTop; }

    // Where the columns of pixels near a place turn dark most suddenly: the first bar of a codeword.
    int Find(float place, float& rise) const {
        std::vector<float> darkness;
        for (int i = -mReach; i <= mReach; ++i) {
            const int x = static_cast<int>(place + i);
            if (x >= mImage.GetCols()) break;
            // Left of the image, column 0 is repeated, which shows no rise.
            darkness.push_back(MeasureDarkness(std::max(x, 0)));
        }
        // Columns missing on the right become 0, the lightest value, so the image's edge can't
        // pass for a bar.
        darkness.resize(2 * mReach + 1);
        const int found = ArgMaxRise(darkness, &rise);
        // Turns the index back into a column: with a reach of 5 around 200, index 7 means 202.
        // Where nothing rises, the expected place itself is kept.
        return static_cast<int>(std::clamp<float>((found >= 1 ? found : mReach) + place - mReach, 0,
                                                  static_cast<float>(mImage.GetCols() - 1)));
    }

private:
    float MeasureDarkness(int x) const {
        int64_t sum = 0;
        for (int y = mTop; y < mBottom; ++y) sum += mImage.ptr(y)[x];
        return 255 - static_cast<float>(sum) / (mBottom - mTop);
    }

    const OVMatrix& mImage;
    const int mReach;
    int mTop, mBottom;
};

// Collects boundaries until the wanted count or the end of the walk is reached. Gives an empty
// list when there are too many, when the band has no rows or when the work was stopped; the mean
// rise is then left untouched.
std::vector<int> WalkBoundaries(const ColumnScan& scan, const SymbolPicture& picture, int knownIntervals,
                                float* meanRise) {
    const int reach = static_cast<int>(0.1f * scan.codewordWidth + 0.5f), sense = scan.isForward ? 1 : -1;
    const BoundaryFinder finder(picture, reach);
    if (!finder.HasRows()) return {};
    std::vector<int> boundaries;
    float place = scan.start, rises = 0;
    int widest = 0;
    while (!picture.IsStopped()) {
        float rise = 0;
        boundaries.push_back(finder.Find(place, rise));
        rises += rise;
        const size_t count = boundaries.size();
        if (count > scan.largestCount) return {};
        if (count > 1) widest = std::max(widest, std::abs(boundaries[count - 1] - boundaries[count - 2]));
        if (count == scan.wantedCount) break;
        // Steps on from the boundary that was found, not from the expected place, so that small
        // errors in the width don't add up.
        place = boundaries.back() + sense * scan.intervalWidth(static_cast<int>(count) - 1);
        if ((place - scan.end) * sense <= reach) continue;
        // The last boundary may be missing because the end was measured badly.
        const bool misses =
            static_cast<int>(count) == knownIntervals && std::abs(boundaries.back() - scan.end) > widest / 2.0f;
        // As many boundaries as intervals means that one is missing. If the last lies more than
        // half the widest interval from the end, the walk goes on for one more.
        if (!misses) break;
    }
    if (picture.IsStopped()) return {};
    if (meanRise) *meanRise = rises / boundaries.size();
    // A backward walk found them from right to left.
    std::sort(boundaries.begin(), boundaries.end());
    return boundaries;
}

// Intervals are enclosed by one boundary more than their number. A result of 0 lets the walk run
// to its end instead, as the distance then tells more than the count.
size_t GetWantedCount(const SymbolMeasures& symbol, const SymbolPicture& picture) {
    const bool isCountKnown = symbol.intervals >= 1 && picture.HasNoPattern() && symbol.indicatorSides < 3;
    return isCountKnown ? symbol.intervals + 1 : 0;
}

// `inset`: how far inside the symbol's sides its codewords begin.
void SetScanEnds(ColumnScan& scan, const SymbolMeasures& symbol, const SymbolPicture& picture, float inset) {
    const bool hasStart = picture.patterns.startFound, hasStop = picture.patterns.stopFound;
    const float centre = (picture.corners[0].x + picture.corners[2].x) / 2, half = picture.GetWidth() / 2;
    const float left = centre - half + inset, right = centre + half - inset;
    const float length = symbol.codewordWidth * (symbol.intervals + 0.5f);
    // Walks from a measured end where there is one, preferring the start. With neither measured it
    // goes forward, unless the stop pattern alone was found.
    scan.isForward = symbol.startX >= 0 || (symbol.stopX < 0 && (hasStart || !hasStop));
    if (scan.isForward) {
        scan.start = symbol.startX >= 0 ? symbol.startX : hasStart ? left : 0;
        // With nothing to mark the far end, it is reckoned from the count, with half a codeword to
        // spare.
        scan.end = symbol.stopX >= 0 ? symbol.stopX : hasStop ? right : hasStart ? centre + half : scan.start + length;
    } else {
        scan.start = symbol.stopX >= 0 ? symbol.stopX : right;
        scan.end = hasStart ? left : hasStop ? std::abs(centre - half) : scan.start - length;
    }
    const float last = static_cast<float>(picture.image->GetCols() - 1);
    scan.start = std::clamp(scan.start, 0.0f, last);
    scan.end = std::clamp(scan.end, 0.0f, last);
}

}  // namespace

// Gives the index behind the largest step, so 10, 12, 40, 41 yields 2 with a rise of 28. The first
// of equal steps wins. Without any rise the result is -1 and the rise 0.
int ArgMaxRise(const std::vector<float>& values, float* largest) {
    int best = -1;
    float most = 0;
    for (size_t i = 1; i < values.size(); ++i) {
        const float rise = values[i] - values[i - 1];
        if (rise <= most) continue;
        most = rise;
        best = static_cast<int>(i);
    }
    if (largest) *largest = most;
    return best;
}

void ComputePatternMedians(SymbolMeasures& symbol, const Points& startPoints, const Points& stopPoints) {
    if (!startPoints.empty()) symbol.startX = MedianOfPairs(startPoints);
    if (!stopPoints.empty()) symbol.stopX = MedianOfPairs(stopPoints);
    // Keeps the start on the left, which later distances and walks count on. An unmeasured stop is
    // negative and isn't swapped.
    if (symbol.stopX > 0 && symbol.stopX < symbol.startX) std::swap(symbol.startX, symbol.stopX);
}

// Estimates the count twice from the distance between the ends, by the codeword width and by the
// pattern width. The pattern estimate replaces the present count if it lies nearer to the other
// estimate: with 8 by codeword width, 9 by patterns and 11 so far, 9 is taken. Equal distances
// keep the present count.
void RefineColumnCount(SymbolMeasures& symbol, const PDF417PatternInfo& patterns,
                       const std::function<int(float)>& countIntervals) {
    if (symbol.indicatorSides != 3) return;
    if (symbol.intervals < kIndicatorColumns) {
        symbol.intervals = -1;
        return;
    }
    const float span = symbol.stopX - symbol.startX, width = GetPatternWidth(patterns, symbol.codewordWidth);
    // Written as negations so that widths that are not a number are turned away too.
    if (!(symbol.codewordWidth > 0) || !(width > 0)) return;
    const int byVotes = countIntervals(span / symbol.codewordWidth), byPatterns = countIntervals(span / width);
    const bool isCloser = std::abs(byVotes - byPatterns) < std::abs(byVotes - symbol.intervals);
    SettleColumnCount(symbol, isCloser ? byPatterns : symbol.intervals);
}

std::vector<int> ScanColumnBoundaries(SymbolMeasures& symbol, const SymbolPicture& picture) {
    constexpr size_t kMostBoundaries = 65;
    constexpr float kStrongRise = 10;
    const float patternWidth = (picture.patterns.minCodewordWidth + picture.patterns.maxCodewordWidth) / 2;
    ColumnScan scan;
    // The codewords begin behind the start pattern and end before the stop pattern, hence the
    // inset by a pattern's width.
    SetScanEnds(scan, symbol, picture, std::max(patternWidth, 0.0f));
    const bool isMeasured = symbol.indicatorSides == 3 && symbol.intervals > 0;
    scan.codewordWidth = isMeasured         ? std::abs(scan.end - scan.start + 1) / symbol.intervals
                         : patternWidth < 0 ? symbol.codewordWidth
                                            : patternWidth;
    // Below about one pixel per module there is nothing to be told apart, and a codeword wider
    // than the image can't be right.
    if (!(scan.codewordWidth > kSymbolModules) || scan.codewordWidth > picture.image->GetCols()) return {};
    scan.intervalWidth = [width = scan.codewordWidth](int) { return width; };
    scan.wantedCount = GetWantedCount(symbol, picture);
    scan.largestCount = kMostBoundaries;
    float rise = 0;
    std::vector<int> boundaries = WalkBoundaries(scan, picture, symbol.intervals, &rise);
    // Stays false when the walk gave nothing, because the rise is then still 0.
    symbol.hasStrongEdges = rise > kStrongRise;
    return boundaries;
}

// Turns the symbol's width, in codewords, into a number of intervals. Row address patterns take 10
// modules against a codeword's 17, so two of them beside one codeword make about 2.2, hence 3
// intervals. Two codewords make 3.2, hence 4; three codewords with three patterns make 4.8, hence
// 6. Component A with three codewords has two patterns, which makes 4.2, hence 5.
int EstimateMicroIntervals(float codewords, bool isComponentA) {
    if (codewords < 2.6f) return 3;
    if (codewords < 3.6f) return 4;
    if (isComponentA && codewords < 4.6f) return 5;
    return codewords < 5.2f ? 6 : 7;
}

std::vector<int> ScanMicroColumnBoundaries(SymbolMeasures& symbol, const SymbolPicture& picture) {
    ColumnScan scan;
    scan.codewordWidth = (picture.patterns.minCodewordWidth + picture.patterns.maxCodewordWidth) / 2;
    if (scan.codewordWidth < kSymbolModules) scan.codewordWidth = symbol.codewordWidth;
    if (!(scan.codewordWidth >= kSymbolModules) || scan.codewordWidth > picture.image->GetCols()) return {};
    if (symbol.intervals < 1) {
        symbol.intervals = EstimateMicroIntervals(picture.GetWidth() / scan.codewordWidth, false);
    }
    const bool beginsWithCodeword = symbol.isComponentA && symbol.intervals == 5;
    if (symbol.intervals > 4) symbol.centreInterval = beginsWithCodeword ? 1 : symbol.intervals == 6 ? 2 : 3;

    SymbolPicture sides = picture;
    // Changed in a copy, as the count below still has to know that the picture showed no pattern.
    if (picture.HasNoPattern())
        sides.patterns.startFound = sides.patterns.stopFound = true;  // the zone is all there is
    SetScanEnds(scan, symbol, sides, 0);
    const int intervals = symbol.intervals;
    // Numbers run from where the walk starts, so a backward walk is first turned into positions
    // from the left. With six intervals and a codeword width of 51, the widths are 30, 51, 30, 51,
    // 51, 30. The function refers to the scan that holds it, so the scan mustn't be copied and
    // outlived.
    scan.intervalWidth = [&symbol, &scan, intervals, beginsWithCodeword](int number) {
        const int interval = scan.isForward ? number : intervals - 1 - number;
        const bool isRowAddress =
            interval == symbol.centreInterval || interval == intervals - 1 || (interval == 0 && !beginsWithCodeword);
        return scan.codewordWidth * (isRowAddress ? kShortPatternShare : 1);
    };
    scan.wantedCount = GetWantedCount(symbol, picture);
    return WalkBoundaries(scan, picture, intervals, nullptr);
}

}  // namespace matrixcore::pdf417
