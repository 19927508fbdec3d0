#pragma once

#include <ctime>

namespace orvane::testing {

// What work costs since this was made, in seconds of all threads: nothing that a busy machine does meanwhile counts,
// and of a build with sanitizers no more than a plain build would take.
class ProcessorTime {
public:
    double GetSeconds() const { return double(std::clock() - mStart) / CLOCKS_PER_SEC / kSanitizerCost; }

private:
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    static constexpr double kSanitizerCost = 20;
#else
    static constexpr double kSanitizerCost = 1;
#endif
    const std::clock_t mStart = std::clock();
};

}  // namespace orvane::testing
