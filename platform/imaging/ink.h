#pragma once

#include <cstdint>

namespace orvane {

// Levels of binary images, and colours of the runs across them.
constexpr uint8_t kInk = 255, kPaper = 0;

}  // namespace orvane
