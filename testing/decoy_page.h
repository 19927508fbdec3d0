#pragma once

#include <opencv2/core.hpp>
#include <random>
#include <vector>

namespace orvane::testing {

// Pages without any code, as they are printed or photographed: what a reader must answer nothing for, and what it
// spends most time on.
struct DecoyPage {
    const char* name;
    cv::Mat (*draw)(cv::Size, std::mt19937&);
};
const std::vector<DecoyPage>& GetDecoyPages();

cv::Mat DrawDecoyPage(const DecoyPage& decoy, cv::Size size, std::mt19937& random);  // grey, slightly blurred and noisy

}  // namespace orvane::testing
