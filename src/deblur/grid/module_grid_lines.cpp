#include "deblur/grid/module_grid_lines.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

struct AxisSpan {
    int start, end;
};

AxisSpan SpanOf(const PixelRect& rect, size_t axis) {
    return axis == 0 ? AxisSpan{rect.top, rect.bottom} : AxisSpan{rect.left, rect.right};
}

std::vector<int> ImageCoordinates(const ProfilePositions& positions, int firstCoordinate) {
    std::vector<int> coordinates;
    coordinates.reserve(positions.size());
    for (const ProfilePosition& entry : positions) coordinates.push_back(entry.position + firstCoordinate);
    return coordinates;
}

// Ascending places, asked for the neighbours on both sides of a point.
class Neighbours {
public:
    explicit Neighbours(std::vector<int> places) : mPlaces(std::move(places)) {}

    bool Find(float at, int& before, int& after) const {
        const auto next = std::lower_bound(mPlaces.begin(), mPlaces.end(), at,
                                           [](int place, float value) { return float(place) < value; });
        if (next == mPlaces.begin() || next == mPlaces.end()) return false;
        before = *(next - 1);
        after = *next;
        return true;
    }
    const std::vector<int>& GetPlaces() const { return mPlaces; }

private:
    std::vector<int> mPlaces;
};

// Lines in the middle between neighbouring module centres.
std::vector<int> WalkBetweenCentres(AxisSpan span, float moduleSize, const Neighbours& centres, bool integerStepping) {
    std::vector<int> lines = {span.start};
    float position = float(span.start), unsnapped = position;
    for (;;) {
        unsnapped += moduleSize;
        position = integerStepping ? float(MathUtils::round(unsnapped)) : position + moduleSize;
        int before, after;
        if (centres.Find(position, before, after) && position - float(before) < 0.9f * moduleSize &&
            float(after) - position < 0.9f * moduleSize && float(after - before) < 1.3f * moduleSize) {
            position = float(MathUtils::round(float(before + after) * 0.5f));
        }
        const int line = MathUtils::round(position);
        if (position >= float(span.end) - 0.5f * moduleSize || line <= lines.back()) break;
        lines.push_back(line);
    }
    lines.push_back(span.end);
    return lines;
}

// The step of a walk along borders: the mean of the last spacings, so that it follows a module size that drifts.
class DriftingStep {
public:
    explicit DriftingStep(float moduleSize) { mSpacings.fill(moduleSize); }
    void Add(float spacing) {
        mSpacings[mNext++ % mSpacings.size()] = spacing;
        mStep = std::accumulate(mSpacings.begin(), mSpacings.end(), 0.0f) / float(mSpacings.size());
    }
    float Get() const { return mStep; }

private:
    std::array<float, 4> mSpacings{};
    size_t mNext = 0;
    float mStep = 0;
};

class BorderWalk {
public:
    BorderWalk(AxisSpan span, float moduleSize, const Neighbours& borders, bool integerStepping, int expectedCount)
        : mSpan(span),
          mBorders(borders),
          mIntegerStepping(integerStepping),
          mExpectedCount(expectedCount),
          mStep(moduleSize),
          mLines{span.start} {}

    std::vector<int> Run() {
        const std::vector<int>& places = mBorders.GetPlaces();
        if (HasExpectedCount() && std::ssize(places) - 1 == mExpectedCount) {
            mLines.insert(mLines.end(), places.begin() + 1, places.end());
            return std::move(mLines);
        }
        DriftingStep drift(mStep);
        float position = float(mSpan.start), unsnapped = position;
        for (;;) {
            unsnapped = std::trunc(unsnapped + mStep);
            position = Snapped(mIntegerStepping ? unsnapped : position + mStep);
            const int line = MathUtils::round(position);
            if (position >= float(mSpan.end) - 0.2f * mStep || line <= mLines.back()) break;
            if (HasExpectedCount()) {
                drift.Add(position - float(mLines.back()));
                mStep = drift.Get();
            }
            mLines.push_back(line);
        }
        const bool isComplete = HasExpectedCount() && std::ssize(mLines) == mExpectedCount + 1;
        if (!isComplete || std::abs(float(mLines.back() - mSpan.end)) > 0.5f * mStep) mLines.push_back(mSpan.end);
        return std::move(mLines);
    }

private:
    bool HasExpectedCount() const { return mExpectedCount >= 0; }

    float Snapped(float position) const {
        int before, after;
        if (!mBorders.Find(position, before, after)) return position;
        const float toBefore = position - float(before), toAfter = float(after) - position;
        if (toBefore < toAfter && toBefore < 0.5f * mStep) return float(before);
        if (toBefore >= toAfter && toAfter < 0.5f * mStep) return float(after);
        if (!HasExpectedCount()) return position;
        const float sinceLine = std::min(position - float(mLines.back()), toBefore);
        return sinceLine + toAfter > 1.5f * mStep ? position + (toAfter - sinceLine) * 0.5f : position;
    }

    AxisSpan mSpan;
    const Neighbours& mBorders;
    bool mIntegerStepping;
    int mExpectedCount;  // -1 = unknown
    float mStep;
    std::vector<int> mLines;
};

std::vector<int> EvenLines(AxisSpan span, int count) {
    std::vector<int> lines;
    const float step = float(span.end - span.start) / float(count);
    for (int i = 0; i <= count; ++i) lines.push_back(MathUtils::round(float(span.start) + float(i) * step));
    return lines;
}

// The lines of the finder patterns at both ends are sure; those between them are spread evenly.
std::vector<int> EvenLinesBetweenEnds(const std::vector<int>& lines, int count, int kept) {
    const int last = lines[size_t(kept - 1)], next = lines[lines.size() - size_t(kept)];
    const int gaps = count + 2 - 2 * kept;
    std::vector<int> result(lines.begin(), lines.begin() + kept);
    const float step = float(next - last) / float(gaps);
    for (int i = 1; i < gaps; ++i) result.push_back(MathUtils::round(float(last) + float(i) * step));
    result.insert(result.end(), lines.end() - kept, lines.end());
    return result;
}

}  // namespace

bool LocateModuleGridLines(const PixelRect& codeRect, const ModuleSizes& moduleSizes, const EdgeRegions& regions,
                           GridLines& lines, bool edgeMode, bool integerStepping, const ModuleCounts* expectedCounts) {
    lines = {};
    for (size_t axis = 0; axis < 2; ++axis) {
        const AxisSpan span = SpanOf(codeRect, axis);
        if (span.start >= span.end || !std::isfinite(moduleSizes[axis]) || !(moduleSizes[axis] > 0)) return false;
    }
    for (size_t axis = 0; axis < 2; ++axis) {
        const AxisSpan span = SpanOf(codeRect, axis);
        const RegionOfInterest1D& region = regions[axis];
        const ProfilePositions& positions = edgeMode ? region.GetPeaks() : region.GetValleys();
        const Neighbours places(ImageCoordinates(positions, region.GetFirstCoordinate()));
        const int expected = expectedCounts ? (*expectedCounts)[axis] : -1;
        lines[axis] = edgeMode ? BorderWalk(span, moduleSizes[axis], places, integerStepping, expected).Run()
                               : WalkBetweenCentres(span, moduleSizes[axis], places, integerStepping);
    }
    return true;
}

void CompleteGridLines(const PixelRect& codeRect, const ModuleCounts& counts, GridLines& lines, int keptAtEnds) {
    for (size_t axis = 0; axis < 2; ++axis) {
        const int count = counts[axis];
        if (count < 1 || std::ssize(lines[axis]) == count + 1) continue;
        const bool hasEnds = keptAtEnds > 0 && std::ssize(lines[axis]) >= 2 * keptAtEnds && count + 2 > 2 * keptAtEnds;
        lines[axis] =
            hasEnds ? EvenLinesBetweenEnds(lines[axis], count, keptAtEnds) : EvenLines(SpanOf(codeRect, axis), count);
    }
}

bool BuildUniformGridLines(const PixelRect& rect, const ModuleCounts& counts, GridLines& lines) {
    lines = {};
    if (rect.bottom <= rect.top || rect.right <= rect.left || counts[0] < 1 || counts[1] < 1) return false;
    for (size_t axis = 0; axis < 2; ++axis) lines[axis] = EvenLines(SpanOf(rect, axis), counts[axis]);
    return true;
}

}  // namespace orvane::lvx
