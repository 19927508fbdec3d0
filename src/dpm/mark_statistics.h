#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <type_traits>
#include <vector>

#include "platform/base/mathutils.h"

namespace orvane::lvx {

// Mean of the first `share` of the values in their present order; -1 without values, not a number when the share holds
// none. The sum loses its fraction after every addition: the limits that callers compare with were found that way.
template <class T>
float CalcLeadingPartMean(const std::vector<T>& values, float share = 1) {
    using Sum = std::conditional_t<std::is_integral_v<T>, int64_t, T>;
    if (values.empty()) return -1;
    const int count = std::min(MathUtils::truncate(static_cast<float>(values.size()) * share), int(values.size()));
    int sum = 0;
    for (int i = 0; i < count; ++i) sum = MathUtils::truncate(static_cast<Sum>(sum) + values[i]);
    return static_cast<float>(sum) / static_cast<float>(count);
}

struct MeanAndDeviation {
    float mean = 0, deviation = 0;
};

template <class T>
MeanAndDeviation CalcMeanAndStdDev(const std::vector<T>& values) {
    if (values.empty()) return {};
    const float count = static_cast<float>(values.size());
    float sum = 0, squares = 0;
    for (const T& value : values) sum = static_cast<float>(sum + value);
    const float mean = sum / count;
    for (const T& value : values) squares = static_cast<float>(squares + (value - mean) * (value - mean));
    return {mean, std::sqrt(squares / count)};
}

struct ExtremeMeans {
    float low = 0, high = 0;
};

// Means of the smallest and of the largest `share` of the values, at least two each, which get sorted. Up to two values
// say nothing: they and the means stay as they are.
template <class T>
void CalcExtremePartMeans(std::vector<T>& values, float share, ExtremeMeans& means) {
    if (values.size() <= 2) return;
    if (share > 1) share = 1 / share;
    std::sort(values.begin(), values.end());
    const size_t count = static_cast<size_t>(std::max(2.0f, static_cast<float>(values.size()) * share));
    means = {};
    for (size_t i = 0; i < count; ++i) {
        means.low = static_cast<float>(means.low + values[i]);
        means.high = static_cast<float>(means.high + values[values.size() - 1 - i]);
    }
    means.low /= static_cast<float>(count);
    means.high /= static_cast<float>(count);
}

// Compares with the whole part of the best value so far: of values that differ by a fraction the last one wins. -1
// without values.
inline int FindMaxValueIndex(const std::vector<double>& values) {
    if (values.empty()) return -1;
    int best = 0, largest = -1000000;
    for (size_t i = 0; i < values.size(); ++i) {
        if (!(values[i] > largest)) continue;
        largest = MathUtils::truncate(values[i]);
        best = static_cast<int>(i);
    }
    return best;
}

}  // namespace orvane::lvx
