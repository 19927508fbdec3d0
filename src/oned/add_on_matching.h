#pragma once

#include <string>
#include <vector>

namespace orvane::lvx {

// How a row of modules shows in a picture: 0 for paper, 1 for ink, measured at a constant number of samples a module.
struct ModuleProfile {
    std::vector<float> sums;  // of the samples up to each one
    float samplesPerModule;
    float spill;  // share of a module's ink that blur moves to each neighbour

    float GetSum(float module) const;  // up to there
    float GetMean(float firstModule, float lastModule) const;
};

struct MatchedAddOn {
    std::string text;                    // empty: none
    float firstModule = 0, modules = 0;  // its place in the profile, in modules of the profile
    float error = 0;                     // mean squared error of a module
    float lead = 0;                      // by which any other text fits worse, as a sum of squared errors
    bool isSure() const;
};

// The add-on whose bars fit best when it begins between the two places.
MatchedAddOn MatchAddOn(const ModuleProfile& profile, float firstPlace, float lastPlace);

}  // namespace orvane::lvx
