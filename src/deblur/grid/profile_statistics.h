#pragma once

#include <span>
#include <vector>

namespace orvane::lvx {

// A place of a grey profile. Extrema carry their contrast, grid lines put in by estimate have 0.
struct ProfilePosition {
    int position = 0;
    int contrast = 0;  // above 0 for peaks, below for valleys
    int score = 0;     // how well other profiles of the code confirm it
};
using ProfilePositions = std::vector<ProfilePosition>;

struct ProfileExtrema {
    ProfilePositions peaks, valleys;
};

struct MeanAndDeviation {
    float mean = 0, deviation = 0;  // of the whole population
};
MeanAndDeviation MeasureSpread(std::span<const int> values);
MeanAndDeviation MeasureSpread(std::span<const float> values);

// A least width that isn't positive lets extrema of any width pass.
ProfileExtrema FindProfileExtrema(std::span<const int> profile, int leastContrast, float leastWidth);

// How many samples the profile takes on average to climb out of the valleys, both sides together; 0 without a valley
// narrower than `mostWidth`.
float EstimateEdgeTransitionWidth(std::span<const int> profile, const ProfilePositions& valleys, float mostWidth);

// Mean distance of neighbours without outliers: without the largest ones, or without those at both ends.
// -1 for no position, 0 for one.
float RobustMeanSpacing(const ProfilePositions& positions);
float RobustMeanSpacingTwoSided(const ProfilePositions& positions);
float RobustMeanOfInts(std::span<const int> values);           // -1 for less than two
float RobustMeanOfPositive(std::span<const float> estimates);  // of those above 0; -1 without any

std::vector<int> SmoothProfile3(std::span<const int> profile);  // sums of three neighbours

// Puts lines into gaps of two to four modules, and one before the first and after the last line when these lie a good
// module from the ends 0 and `endPosition`. A reference that was measured keeps lines away from its place.
void InsertMissingGridLines(ProfilePositions& lines, const ProfilePositions& references, float moduleSize,
                            int endPosition);

}  // namespace orvane::lvx
