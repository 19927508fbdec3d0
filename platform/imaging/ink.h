#pragma once

#include <cstdint>

namespace orvane {

// Levels of binary images, and colours of the runs across them. Grey pictures of black on white have it the other way
// round: their levels have names of their own.
constexpr uint8_t kInk = 255, kPaper = 0;

}  // namespace orvane
