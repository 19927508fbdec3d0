/*
 * Finds the start and stop patterns of a symbol in a binarized picture and returns their corners.
 * For each pattern a GuardSearch spreads five probe rows over the search area and lets a
 * GuardScanner move along them window by window, until the pattern shows on enough rows. Rows that
 * don't agree with the others are dropped, and the pattern is followed up and down from the
 * remaining ones to its ends. Probe rows keep their range and counters between passes, so a scan
 * can go on where it stopped. If neither pattern turns up, the same is tried on the picture turned
 * upside down.
 */
#include "pdf417/guard_detector.h"

#include <algorithm>
#include <array>
#include <climits>
#include <cmath>
#include <cstdlib>
#include <span>

#include "pdf417/turned_image.h"
#include "pipeline/corner_measures.h"
#include "platform/base/ovrect.h"
#include "platform/imaging/ink.h"

namespace matrixcore::pdf417 {
namespace {

using orvane::kInk;
using orvane::OVRect_;

constexpr int kProbeRows = 5;
constexpr int kMargin = 20;        // pixels around a match on the next row
constexpr int kMaxVariance = 107;  // of 256 to a module

using Counters = std::array<int, 9>;

// A guard pattern and the side that it is looked for from.
struct Guard {
    // Listed from left to right for both directions. A backward scan collects its counters in the
    // opposite order, which CalcVariance undoes.
    std::span<const int> modules;
    bool forward;
    int Step() const { return forward ? 1 : -1; }
};
// Bars and spaces alternate, beginning with a bar. This one ends with a space, so a match is
// complete only when the next bar begins; the stop pattern begins and ends with a bar.
constexpr int kStartPattern[] = {8, 1, 1, 1, 1, 1, 1, 3};
constexpr int kStopPattern[] = {7, 1, 1, 3, 1, 1, 1, 2, 1};

// Left and right edge of a match, or how far a row has been searched.
struct Range {
    int left = 0, right = 0;
    bool IsFinished() const { return left == -1; }
    int Width() const { return std::abs(right - left); }
    int Near(const Guard& guard) const { return guard.forward ? left : right; }  // the edge that is met first
    int Far(const Guard& guard) const { return guard.forward ? right : left; }
    static Range Between(int a, int b) { return {std::min(a, b), std::max(a, b)}; }
};

// Moves the window on by a bar and a space, so that bars stay at even places: 8, 1, 1, 1, 1, 1, 1,
// 3 becomes 1, 1, 1, 1, 1, 3, 0, 0.
void DropFirstPair(Counters& counters, size_t length) {
    std::copy(counters.begin() + 2, counters.begin() + static_cast<std::ptrdiff_t>(length), counters.begin());
    counters[length - 2] = counters[length - 1] = 0;
}

// Mean deviation of the elements, 256 for a whole module; INT_MAX when they can't be the pattern. A strict comparison
// allows no element far off.
int CalcVariance(const Counters& counters, const Guard& guard, bool strict) {
    constexpr int kWhole = 8, kMaxElementVariance = 204, kAllowedOutliers = 2;  // 204: 0.8 of a module
    const int count = static_cast<int>(guard.modules.size());
    int total = 0, length = 0;
    for (int i = 0; i < count; ++i) {
        total += counters[i];
        length += guard.modules[i];
    }
    // Less than a pixel per module can't be told apart. This also keeps the divisions below from a
    // zero total.
    if (total < length) return INT_MAX;
    // Lengths are in 256ths of a pixel from here on. Example: 17, 1, 2, 2, 2, 2, 2, 6 against the
    // start pattern is 34 pixels for 17 modules, so a unit is 512 and the limit 408. The first two
    // elements are off by 256 each, and 512 / 34 gives 15, well below kMaxVariance.
    const int unit = (total << kWhole) / length, limit = unit * kMaxElementVariance >> kWhole;
    int sum = 0, outliers = 0;
    for (int i = 0; i < count; ++i) {
        const int counter = counters[guard.forward ? i : count - 1 - i];
        const int variance = std::abs((counter << kWhole) - guard.modules[i] * unit);
        // A zero counter is an element that the scan hasn't seen, as when it began on a space. Up
        // to two elements may exceed the limit unless the comparison is strict.
        if (counter == 0 || (variance > limit && (strict || ++outliers > kAllowedOutliers))) return INT_MAX;
        sum += variance;
    }
    return sum / total;
}

// Searches image rows for one of the patterns.
class GuardScanner {
public:
    GuardScanner(const OVMatrix& image, const Guard& guard) : mImage(image), mGuard(guard) {}

    // Looks at the next window from `column` on. A resumed scan goes on where the row's last one ended, one window at a
    // time. `score` adds up how well matches fit; once there was one, the next must fit strictly.
    bool ScanRow(int row, int column, int limit, bool resume, Range& range, Counters& counters, int& score) const {
        const unsigned char* pixels = mImage.ptr(row);
        const int step = mGuard.Step(), last = static_cast<int>(mGuard.modules.size()) - 1;
        // -1 lets a backward scan reach column 0, and the column count lets a forward one reach
        // the last pixel, since the limit itself isn't read.
        limit = std::clamp(limit, -1, mImage.GetCols());
        int x = BackUpToEdge(pixels, std::clamp(column, 0, mImage.GetCols() - 1));
        int start = x, element = 0;
        if (!resume) counters.fill(0);
        // Takes up the window that an earlier call left: its near edge is in the range, its
        // elements in the counters, with the first pair dropped. Six elements or more are filled.
        // For the start pattern the next one is number 6, a bar. For the stop pattern number 6 is
        // a full bar, and the first pixel, a space, moves the scan on to 7. Empty counters mean
        // that the row is at its beginning.
        if (resume && score == 0) {
            constexpr int kFirstUnread = 6;
            start = mGuard.forward ? range.left : range.right;
            if (counters[0] != 0) element = kFirstUnread;
        }
        bool isBar = true;
        for (; mGuard.forward ? x < limit : x > limit; x += step) {
            if ((pixels[x] == kInk) == isBar) {
                ++counters[element];
                continue;
            }
            if (element == last) {
                if (Match(counters, start, x, range, score)) return true;
                // A window that began on a space has an empty first bar and isn't a real try, so
                // the scan goes on to the next one within the same call.
                const bool isWindowDone = counters[0] != 0 || counters[1] == 0;
                start += step * (counters[0] + counters[1]);
                DropFirstPair(counters, mGuard.modules.size());
                if (resume && score == 0) {
                    range = Range::Between(start, x);
                    if (isWindowDone) return false;
                }
                // The elements have moved down by two, so the one that begins at this pixel is the
                // last but one.
                --element;
            } else {
                ++element;
            }
            counters[element] = 1;
            isBar = !isBar;
        }
        // The pattern may reach up to the limit, with no change of colour to close its last
        // element.
        if (element == last && Match(counters, start, x, range, score)) return true;
        // Marks the row as finished. With a score from earlier matches the range is left alone.
        if (score == 0) range = {-1, -1};
        return false;
    }

private:
    bool Match(const Counters& counters, int start, int end, Range& range, int& score) const {
        const int variance = CalcVariance(counters, mGuard, score > 0);
        if (variance >= kMaxVariance) return false;
        range = Range::Between(start, end);
        // At least 1 is added for a match, so a positive score means that there was one.
        score += kMaxVariance - variance;
        return true;
    }

    // A scan that begins within a bar starts at the bar's edge, if that is near.
    int BackUpToEdge(const unsigned char* pixels, int column) const {
        // Example for a forward scan: a bar covers 50 to 57. From column 52 it steps back to 49,
        // finds a space and begins at 50. From column 56 it stops at 53, still within the bar.
        constexpr int kFarthest = 3;
        int x = column, steps = 0;
        while (pixels[x] == kInk && steps < kFarthest && x > 0 && x < mImage.GetCols() - 1) {
            x -= mGuard.Step();
            ++steps;
        }
        return steps > 0 && pixels[x] != kInk ? x + mGuard.Step() : x;
    }

    const OVMatrix& mImage;
    const Guard mGuard;
};

struct ProbeRow {
    int row = 0;
    Range range;
    Counters counters{};
    bool isFound = false;
};
using Probes = std::array<ProbeRow, kProbeRows>;

int CountFound(const Probes& probes) {
    return static_cast<int>(std::count_if(probes.begin(), probes.end(), [](const ProbeRow& p) { return p.isFound; }));
}

// The row that lies farthest from the mean; its distance, and the spread of all.
struct Outlier {
    ProbeRow* row = nullptr;
    double deviation = 0, sigma = 0;
};

// Needs at least one found row, or the mean is a division by zero. Of equal deviations the upper
// row is taken.
template <class Measure>
Outlier FindOutlier(Probes& probes, const Measure& measure, bool isWhole) {
    const int count = CountFound(probes);
    double mean = 0;
    for (const ProbeRow& p : probes) mean += p.isFound ? measure(p) : 0;
    mean /= count;
    if (isWhole) mean = std::trunc(mean);
    Outlier outlier;
    for (ProbeRow& p : probes) {
        if (!p.isFound) continue;
        const double deviation = std::abs(measure(p) - mean);
        outlier.sigma += deviation * deviation;
        if (!outlier.row || deviation > outlier.deviation) {
            outlier.row = &p;
            outlier.deviation = deviation;
        }
    }
    outlier.sigma = std::sqrt(outlier.sigma / count);
    return outlier;
}

template <class Measure>
void RejectOutliers(Probes& probes, const Measure& measure, bool isWidth) {
    // Drops one row at a time and measures anew, since an outlier distorts the mean. Left edges at
    // 100, 100, 101, 100 and 140 have a truncated mean of 108 and a spread of 15.9, so 140 goes;
    // the others then lie within a pixel.
    constexpr double kTolerance = 3;  // pixels
    for (int count = CountFound(probes); count > 1; --count) {
        const Outlier outlier = FindOutlier(probes, measure, !isWidth);
        // A moderate spread without a standout is tolerated, except for widths while all five rows
        // are there. Widths of 34, 34, 34, 34 and 39 have a mean of 35, a deviation of 4 and a
        // spread of 2: the last is dropped, though as positions they would pass.
        const bool isEven = kTolerance * outlier.sigma >= outlier.deviation && outlier.sigma < kTolerance;
        if (outlier.deviation < kTolerance || (isEven && (!isWidth || count < kProbeRows))) return;
        outlier.row->isFound = false;
        // One row is always left, which ExtendAndMeasure relies on when it divides by the number
        // of rows.
        if (count == 2) return;
    }
}

// Corners of a pattern: left and right of its top row, then of its bottom row; empty without one.
using GuardCorners = std::array<OVRef<ResultPoint>, 4>;

// Looks for one guard pattern; made for a single call of Find, because probes and score keep their
// state.
class GuardSearch {
public:
    GuardSearch(const OVMatrix& image, const Guard& guard, const OVRect_<int>& area)
        : mImage(image), mGuard(guard), mScanner(image, guard), mArea(area) {}

    GuardCorners Find(int bottomRow, int columnLimit, int startRow, int startColumn) {
        if (columnLimit > mImage.GetCols()) columnLimit = mImage.GetCols() / 2;
        // Divides the height by six, so that no probe lies on the first row: from 0 to 599 the
        // step is 99 and the rows are 99, 198, 297, 396 and 495.
        const int step = (std::min(bottomRow, mImage.GetRows()) - startRow) / (kProbeRows + 1);
        for (int i = 0; i < kProbeRows; ++i) {
            mProbes[i].row = std::clamp(startRow + (i + 1) * step, 0, mImage.GetRows() - 1);
            mProbes[i].range = {startColumn, startColumn};
        }
        return FindOnProbes(columnLimit) ? ExtendAndMeasure() : GuardCorners();
    }

private:
    bool HasEnoughRows() const {
        // Three rows will do, or two with another probe between them: the first and third count,
        // the first and second don't.
        constexpr int kEnough = 3;
        const auto isFound = [](const ProbeRow& p) { return p.isFound; };
        const auto first = std::find_if(mProbes.begin(), mProbes.end(), isFound);
        const auto last = std::find_if(mProbes.rbegin(), mProbes.rend(), isFound);
        return CountFound(mProbes) >= kEnough || (first != mProbes.end() && &*last - &*first > 1);
    }

    // All rows advance together, one window at a time, until the pattern stands on several.
    bool FindOnProbes(int columnLimit) {
        // Ends with the pattern found, or when every row is finished; the number of passes is
        // bounded by the picture's width in any case.
        for (int pass = 0; pass <= mImage.GetCols(); ++pass) {
            bool isSearching = false;
            for (int k = 0; k < kProbeRows; ++k) {
                ProbeRow& probe = mProbes[k];
                if (probe.range.IsFinished()) continue;
                isSearching = true;
                // ConfirmOnNeighbours overwrites other rows, so RollBack needs their state from
                // before the match.
                const Probes before = mProbes;
                mScore = 0;
                if (!mScanner.ScanRow(probe.row, probe.range.Far(mGuard), columnLimit, true, probe.range,
                                      probe.counters, mScore)) {
                    continue;
                }
                probe.isFound = true;
                ConfirmOnNeighbours(k, columnLimit);
                if (HasEnoughRows()) return true;
                RollBack(before, k);
            }
            if (!isSearching) return false;
        }
        return false;
    }

    void ConfirmOnNeighbours(int k, int columnLimit) {
        // Goes up and then down from the match. The window reaches 20 pixels beyond it on both
        // sides, so a match from 100 to 134 is looked for from 80 to 154. After each hit it is
        // centred on the new match, which lets it follow a slanted pattern; a row without one is
        // passed over.
        for (const int direction : {-1, 1}) {
            const Range& own = mProbes[k].range;
            int column = own.Near(mGuard) - mGuard.Step() * kMargin, limit = own.Far(mGuard) + mGuard.Step() * kMargin;
            limit = mGuard.forward ? std::min(limit, columnLimit) : std::max(limit, columnLimit);
            for (int i = k + direction; i >= 0 && i < kProbeRows; i += direction) {
                // Works on copies: a failed scan marks its range as finished and fills the
                // counters, which would lose the position where the row is to go on.
                Range range = mProbes[i].range;
                mScore = 0;
                Counters counters{};
                if (!mScanner.ScanRow(mProbes[i].row, column, limit, false, range, counters, mScore)) continue;
                mProbes[i] = {mProbes[i].row, range, counters, true};
                column = range.Near(mGuard) - mGuard.Step() * kMargin;
                limit = std::max(range.Far(mGuard) + mGuard.Step() * kMargin, 0);
            }
        }
    }

    // The match was a chance: its rows go on behind its first bar and space.
    void RollBack(const Probes& before, int k) {
        for (int i = 0; i < kProbeRows; ++i) {
            ProbeRow& probe = mProbes[i];
            if (!probe.isFound) continue;
            const Range& old = before[i].range;
            // A neighbour's match may lie before the point that its own row had reached. Going on
            // from there would repeat windows that were already tried, so that row gets its old
            // state back.
            const bool hasMoved = mGuard.forward ? probe.range.left >= old.left : probe.range.right <= old.right;
            if (i == k || probe.range.Width() == 0 || hasMoved) {
                // Leaves the row in the state that ScanRow has after a window without a match, so
                // it can be resumed in the same way.
                const int passed = probe.counters[0] + probe.counters[1];
                (mGuard.forward ? probe.range.left : probe.range.right) += mGuard.Step() * passed;
                DropFirstPair(probe.counters, mGuard.modules.size());
            } else {
                probe = before[i];
            }
            probe.isFound = false;
        }
    }

    // One end of the pattern, as far as it has been followed.
    struct End {
        int row;
        Range range;
        int width;
    };

    // Whether the pattern stands on the row as it did on the end's; `isThere` tells of any match.
    bool ExtendTo(int row, End& end, bool& isThere) {
        constexpr int kWidthTolerance = 3;
        // Scans with a copy, so the end keeps its last good row when nothing is found. The score
        // isn't reset here: after the first match the following rows have to fit strictly. Each
        // row is compared with the width of the one before it, so a slow change is accepted, a
        // jump of 3 pixels isn't.
        Range range = end.range;
        Counters counters{};
        isThere = mScanner.ScanRow(row, range.Near(mGuard), range.Far(mGuard) + mGuard.Step() * kMargin, true, range,
                                   counters, mScore);
        if (!isThere || std::abs(range.Width() - end.width) >= kWidthTolerance) return false;
        end = {row, range, range.Width()};
        return true;
    }

    // Follows the pattern row by row, every second row where it is clear.
    void Extend(End& end, int direction, int lastRow) {
        // Misses are counted in rows, two for each failed step: 13 failures in a row exceed 25,
        // and 3 exceed 5. The smaller number holds above the search area, where the pattern is
        // followed only if it continues nearly unbroken.
        constexpr int kMostMisses = 25, kMostMissesOutside = 5;
        const int finalRow = direction < 0 ? 1 : mImage.GetRows() - 2;
        int misses = 0, allowed = kMostMisses;
        for (int row = end.row + 2 * direction; direction < 0 ? row >= lastRow : row <= lastRow; row += 2 * direction) {
            if (direction < 0 && row < mArea.y) allowed = kMostMissesOutside;
            bool isThere = false;
            // When nothing at all is on the row, the skipped one before it gets a try. A pattern
            // of another width counts as a miss at once.
            if (ExtendTo(row, end, isThere) || (!isThere && ExtendTo(row - direction, end, isThere))) {
                misses = 0;
            } else {
                misses += 2;
            }
            if (misses > allowed || row == finalRow || (direction > 0 && end.row == finalRow)) {
                // With steps of two the true end may be one row further, so that row is tried
                // last.
                const int next = end.row + direction;
                if (next >= 0 && next < mImage.GetRows()) ExtendTo(next, end, isThere);
                return;
            }
        }
    }

    GuardCorners ExtendAndMeasure() {
        constexpr int kLeastHeight = 10, kLargestWidthDifference = 10;
        // Widths come first, so that false matches don't distort the mean of the positions.
        RejectOutliers(
            mProbes, [](const ProbeRow& p) { return double(p.range.Width()); }, true);
        RejectOutliers(
            mProbes, [this](const ProbeRow& p) { return double(p.range.Near(mGuard)); }, false);
        int width = 0;
        const ProbeRow *first = nullptr, *last = nullptr;
        for (const ProbeRow& probe : mProbes) {
            if (!probe.isFound) continue;
            width += probe.range.Width();
            if (!first) first = &probe;
            last = &probe;
        }
        width /= CountFound(mProbes);
        // Upper and lower end begin at the outermost rows that are left, both with the mean width,
        // which evens out a single row's error.
        End top{first->row, first->range, width}, bottom{last->row, last->range, width};
        Extend(top, -1, 0);
        // Downwards the search stops just below the area, upwards it may go on to the first row of
        // the picture.
        Extend(bottom, 1, std::min(mArea.y + mArea.height, mImage.GetRows() - 1));
        // A height of 11 rows is the least that passes. Ends of very different width don't belong
        // to one pattern.
        if (bottom.row - top.row <= kLeastHeight ||
            std::abs(top.range.Width() - bottom.range.Width()) >= kLargestWidthDifference) {
            return {};
        }
        // Both directions yield the first pixel on the left and the one after the last on the
        // right. For a pattern on pixels 100 to 117 a backward scan has the range 99 to 117, which
        // becomes 100 and 118, as a forward scan would have it.
        const int side = mGuard.forward ? 0 : 1;  // a backward scan ends one pixel before the edge
        const auto makePoint = [side](int x, int y) { return orvane::MakeOVRefOfObject<ResultPoint>(x + side, y); };
        return {makePoint(top.range.left, top.row), makePoint(top.range.right, top.row),
                makePoint(bottom.range.left, bottom.row), makePoint(bottom.range.right, bottom.row)};
    }

    const OVMatrix& mImage;
    const Guard mGuard;
    const GuardScanner mScanner;
    const OVRect_<int> mArea;
    Probes mProbes{};
    int mScore = 0;
};

// Bounding box of the quadrilateral, cut to the picture. The edges are inclusive, hence + 1: 10 to
// 49 is 40 wide. At least one pixel remains, even if the code area lies outside.
OVRect_<int> CalcSearchArea(const OVMatrix& image, const orvane::OV_Quad& codeArea) {
    const orvane::PointBounds<int> box(codeArea.GetVertices());
    const int x = std::clamp(box.left, 0, image.GetCols() - 1), y = std::clamp(box.top, 0, image.GetRows() - 1);
    return {x, y, std::clamp(box.right, x, image.GetCols() - 1) - x + 1,
            std::clamp(box.bottom, y, image.GetRows() - 1) - y + 1};
}

// The eight corners of both patterns; empty when the stop or the start pattern isn't there, no point when both are
// missing.
PointSet LocateStartStopVertices(const OVMatrix& image, const orvane::OV_Quad& codeArea) {
    const OVRect_<int> area = CalcSearchArea(image, codeArea);
    const int right = area.x + area.width - 1, bottom = area.y + area.height - 1, middle = right / 2;
    PointSet points(8);
    const GuardCorners start = GuardSearch(image, {kStartPattern, true}, area).Find(bottom, middle, area.y, area.x);
    // The top of the start pattern, if there is one, is where the rows for the stop pattern begin.
    const int stopRow = start[1] ? static_cast<int>(start[1]->getY()) : area.y;
    const GuardCorners stop = GuardSearch(image, {kStopPattern, false}, area).Find(bottom, middle, stopRow, right);
    // In the order of GuardCorners: top left, top right, bottom left, bottom right. The left edge
    // is the outer one for the start pattern and the inner one for the stop pattern, so the two
    // lists differ.
    const int startIndexes[] = {PV_START_OUTER_TOP, PV_START_INNER_TOP, PV_START_OUTER_BOTTOM, PV_START_INNER_BOTTOM};
    const int stopIndexes[] = {PV_STOP_INNER_TOP, PV_STOP_OUTER_TOP, PV_STOP_INNER_BOTTOM, PV_STOP_OUTER_BOTTOM};
    for (int i = 0; i < 4; ++i) {
        points[startIndexes[i]] = start[i];
        points[stopIndexes[i]] = stop[i];
    }
    return points;
}

}  // namespace

OVRef<PDF417DetectorResult> DetectPDF417Symbol(const OVRef<OVMatrix>& image, const orvane::OV_Quad& codeArea,
                                               const orvane::lvx::DecodeHints* hints) {
    // Rows are read as one byte per pixel, so other types are refused.
    if (!image || image->empty() || image->type() != OVMatrix::k8U) return {};
    auto result = orvane::MakeOVRefOfObject<PDF417DetectorResult>();
    for (const bool isTurned : {false, true}) {
        if (hints && hints->skip) return {};
        // The caller's picture is shared with other readers: a copy is turned.
        result->image = isTurned ? TurnUpsideDown(*image) : image;
        // Tells the caller that the points belong to the turned picture in the result, not to the
        // one passed in.
        result->rotated = isTurned;
        const PointSet points =
            LocateStartStopVertices(*result->image, isTurned ? TurnUpsideDown(codeArea, *image) : codeArea);
        // The four corners of a pattern are set together, so one of them tells whether it was
        // found. A single pattern is enough to return.
        if (!points[PV_START_OUTER_TOP] && !points[PV_STOP_OUTER_BOTTOM]) continue;
        result->pointSets.push_back(points);
        return result;
    }
    return {};
}

}  // namespace matrixcore::pdf417
