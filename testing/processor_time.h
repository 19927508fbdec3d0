#pragma once

#include <algorithm>
#include <ctime>
#include <random>
#include <vector>

namespace orvane::testing {

// What work costs since this was made, in seconds of all threads on an idle machine: a busy or slow one is measured
// by a piece of known work, and of a build with sanitizers no more counts than a plain build would take.
class ProcessorTime {
public:
    double GetSeconds() const {
        const std::clock_t end = std::clock();
        return double(end - mStart) / CLOCKS_PER_SEC / kSanitizerCost / std::max(1.0, MeasureSlowness());
    }

private:
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    static constexpr double kSanitizerCost = 20;
#else
    static constexpr double kSanitizerCost = 1;
#endif

    static double MeasureSlowness() {
        constexpr double kIdleSeconds = 0.04;
        std::mt19937 random(1);
        std::vector<unsigned> values(600000);
        const std::clock_t start = std::clock();
        std::generate(values.begin(), values.end(), random);
        std::sort(values.begin(), values.end());
        return double(std::clock() - start) / CLOCKS_PER_SEC / kSanitizerCost / kIdleSeconds;
    }

    const std::clock_t mStart = std::clock();
};

}  // namespace orvane::testing
