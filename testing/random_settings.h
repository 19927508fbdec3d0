#pragma once

#include <random>
#include <string>

namespace orvane::testing {

// A settings template that the system accepts: every other one the usual one, the rest with any modes, formats and
// ranges. The number of threads is always chosen.
std::string MakeRandomSettings(int timeLimitMs, std::mt19937& random);

}  // namespace orvane::testing
