#include "localization/marks/mark_size_classes.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

namespace orvane::lvx {
namespace {

constexpr size_t kLeastMarks = 20;

// Counts by size.
class SizeHistogram {
public:
    struct Range {
        int peak, low, high;
    };

    explicit SizeHistogram(const std::vector<int>& sizes) {
        if (sizes.empty()) return;
        const auto [least, most] = std::minmax_element(sizes.begin(), sizes.end());
        mFirst = *least;
        mCounts.resize(*most - *least + 1);
        for (int size : sizes) ++mCounts[size - mFirst];
    }

    // Around its peaks, the highest first. Near ones are one.
    std::vector<Range> FindRanges() const {
        std::vector<Range> ranges;
        while (FindNextHistogramPeak(ranges)) continue;
        for (Range& range : ranges) range = {range.peak + mFirst, range.low + mFirst, range.high + mFirst};
        MergeNearbyPeaks(ranges);
        return ranges;
    }

private:
    bool FindNextHistogramPeak(std::vector<Range>& ranges) const {
        constexpr int kLeastHalf = 3;
        const int count = static_cast<int>(mCounts.size());
        int peak = -1;
        for (int bin = 0; bin < count; ++bin) {
            const bool isTaken = std::any_of(ranges.begin(), ranges.end(),
                                             [bin](const Range& r) { return bin >= r.low && bin <= r.high; });
            if (!isTaken && (peak < 0 || mCounts[bin] >= mCounts[peak])) peak = bin;
        }
        if (peak < 0 || mCounts[peak] / 2 < kLeastHalf) return false;
        int leftLimit = 0, rightLimit = count - 1;
        for (const Range& range : ranges) {
            if (range.low > peak) rightLimit = std::min(rightLimit, range.low);
            if (range.high < peak) leftLimit = std::max(leftLimit, range.high);
        }
        const int half = mCounts[peak] / 2;
        const auto isFoot = [&](int bin, int next) {
            return mCounts[bin] <= half && (mCounts[bin] < mCounts[next] || mCounts[next] < kLeastHalf);
        };
        int low = peak, high = peak;
        while (high < rightLimit && !isFoot(high, high + 1)) ++high;
        while (low > leftLimit && !isFoot(low, low - 1)) --low;
        ranges.push_back({peak, low, high});
        return true;
    }

    static void MergeNearbyPeaks(std::vector<Range>& ranges) {
        for (size_t i = 0; i < ranges.size(); ++i) {
            for (size_t j = i + 1; j < ranges.size();) {
                const float ratio = static_cast<float>(ranges[i].peak) / ranges[j].peak;
                if (!(ratio > 0.8f && ratio < 1.2f)) {
                    ++j;
                    continue;
                }
                ranges[i].low = std::min(ranges[i].low, ranges[j].low);
                ranges[i].high = std::max(ranges[i].high, ranges[j].high);
                ranges.erase(ranges.begin() + j);
            }
        }
    }

    int mFirst = 0;
    std::vector<int> mCounts;
};

struct MarkSize {
    int width, height;
};

// The range of a class reaches as far as its marks do, but not far from the usual size.
void LimitRange(int peak, int first, int last, int& least, int& most) {
    least = first > 0.6 * peak ? first : (peak + first) / 2;
    most = last < peak + peak / 2 ? last : (last + 1 + peak) / 2;
}

bool Fits(const MarkSizeClass& sizeClass, const OVRect_<int>& box) {
    return box.width >= sizeClass.minWidth && box.width <= sizeClass.maxWidth && box.height >= sizeClass.minHeight &&
           box.height <= sizeClass.maxHeight;
}

std::vector<MarkSizeClass> FindSizeClasses(const std::vector<MarkSize>& sizes) {
    std::vector<int> widths;
    for (const MarkSize& size : sizes) widths.push_back(size.width);
    std::vector<MarkSizeClass> classes;
    for (const SizeHistogram::Range& width : SizeHistogram(widths).FindRanges()) {
        std::vector<MarkSize> members;
        std::vector<int> heights;
        for (const MarkSize& size : sizes) {
            if (size.width < width.low || size.width > width.high) continue;
            members.push_back(size);
            heights.push_back(size.height);
        }
        for (const SizeHistogram::Range& height : SizeHistogram(heights).FindRanges()) {
            std::vector<int> counts(width.high - width.low + 1);
            for (const MarkSize& size : members) {
                if (size.height >= height.low && size.height <= height.high) ++counts[size.width - width.low];
            }
            const auto isFilled = [](int count) { return count > 0; };
            const auto first = std::find_if(counts.begin(), counts.end(), isFilled);
            if (first == counts.end()) continue;
            const auto last = std::find_if(counts.rbegin(), counts.rend(), isFilled);
            const auto peak = std::max_element(counts.rbegin(), counts.rend());  // the last of equal ones

            MarkSizeClass found;
            found.peakWidth = width.low + static_cast<int>(counts.rend() - peak) - 1;
            found.peakHeight = height.peak;
            LimitRange(found.peakWidth, width.low + static_cast<int>(first - counts.begin()),
                       width.low + static_cast<int>(counts.rend() - last) - 1, found.minWidth, found.maxWidth);
            LimitRange(found.peakHeight, height.low, height.high, found.minHeight, found.maxHeight);
            found.widthCounts.resize(std::max(found.maxWidth - found.minWidth + 1, 0));
            found.heightCounts.resize(std::max(found.maxHeight - found.minHeight + 1, 0));
            classes.push_back(std::move(found));
        }
    }
    return classes;
}

}  // namespace

CollectedMarks CollectMarks(MarkMatrixLocatorContext& context) {
    constexpr int kBorder = 2;
    constexpr float kLeastFilling = 0.42f;
    const std::vector<ContourPoints>& contours = context.contourImage->GetContourSet();
    const std::vector<ContourInfo>& infos = context.contourImage->GetContourInfoSet();
    const int columns = context.workImage->GetCols(), rows = context.workImage->GetRows();
    const size_t leastSide = std::min(columns, rows);

    CollectedMarks marks;
    for (size_t i = 0; i < contours.size(); ++i) {
        const size_t points = contours[i].size();
        if (infos[i].level % 2 != 0 || points < 2 || points >= leastSide) continue;
        const OVRect_<int>& box = infos[i].box;
        const bool isAtBorder = box.x < kBorder || box.y < kBorder || box.x + box.width - 1 >= columns - kBorder ||
                                box.y + box.height > rows - kBorder;
        if (context.IsDotCode() && isAtBorder) continue;
        const OVPoint_<int> centre(box.x + box.width / 2, box.y + box.height / 2);
        context.index.InsertBadContourIntoSpatialIndex(static_cast<int>(i), centre);

        if (box.width > 3 * box.height || box.height > 3 * box.width) continue;
        if (points > 4 * static_cast<size_t>(std::max(box.width, box.height))) continue;
        if (!context.isMorphed) {
            if (box.width == 1 || box.height == 1) continue;
            const float area = static_cast<float>(OVContour::CalcContourArea(contours[i], false));
            if (area / (box.height - 1) / (box.width - 1) < kLeastFilling) continue;
        }
        context.index.InsertSelectedContourIntoSpatialIndex(static_cast<int>(marks.centres.size()), centre);
        marks.centres.push_back(centre);
        marks.contours.push_back(static_cast<int>(i));
        marks.leastWidth = std::min(marks.leastWidth, box.width);
    }
    return marks;
}

void BuildMarkSizeClasses(MarkMatrixLocatorContext& context, const CollectedMarks& marks) {
    constexpr int kUsualNeed = 128, kLeastNeed = 20;
    constexpr size_t kFewRest = 128, kManyRest = 1000;
    context.index.InsertSelectedContourSetIntoSpatialIndex(marks.centres);
    IndexRegion region;
    int needed = std::max(static_cast<int>(marks.centres.size()) / 4, kUsualNeed), found = -1;
    while (found < 0 && needed >= kLeastNeed) {
        found = context.index.GetMaxScoreNeededNum(needed, region, true, false);
        if (found < 0) needed /= 2;
    }
    if (found < 0) return;

    const std::vector<ContourInfo>& infos = context.contourImage->GetContourInfoSet();
    std::vector<MarkSize> sizes;
    for (int entry : CollectRegionEntries(context.index, region)) {
        if (static_cast<int>(sizes.size()) == found) break;
        const OVRect_<int>& box = infos[marks.contours[entry]].box;
        sizes.push_back({box.width, box.height});
    }
    if (sizes.size() < kLeastMarks) return;
    std::vector<MarkSizeClass> classes = FindSizeClasses(sizes);
    if (classes.empty()) return;

    CollectedMarks rest;
    for (size_t i = 0; i < marks.centres.size(); ++i) {
        const OVRect_<int>& box = infos[marks.contours[i]].box;
        bool isTaken = false;
        for (MarkSizeClass& sizeClass : classes) {
            if (!Fits(sizeClass, box)) continue;
            isTaken = true;
            sizeClass.marks.push_back(marks.centres[i]);
            ++sizeClass.widthCounts[box.width - sizeClass.minWidth];
            ++sizeClass.heightCounts[box.height - sizeClass.minHeight];
        }
        if (isTaken) continue;
        rest.centres.push_back(marks.centres[i]);
        rest.contours.push_back(marks.contours[i]);
    }
    std::move(classes.begin(), classes.end(), std::back_inserter(context.sizeClasses));
    if (rest.centres.size() > kFewRest && rest.centres.size() < kManyRest) BuildMarkSizeClasses(context, rest);
}

}  // namespace orvane::lvx
