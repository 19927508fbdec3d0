#pragma once

#include <algorithm>

namespace orvane {

// The upper one of an even number. The values, of which there must be one, change places.
template <class Values>
auto MedianOf(Values& values) {
    const auto middle = values.begin() + values.size() / 2;
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
}

}  // namespace orvane
