#pragma once

#include "testing/symbol_picture.h"

namespace orvane::testing {

// How far waves push the paper, in pixels: points move along x by their row and along y by their column.
struct Bend {
    double alongX = 0, alongY = 0;
    // Of a wave across the whole picture; pi makes a single arc.
    double wavesX = 8.2, wavesY = 6.9;
};
// Where a point of the flat picture lies on the bent paper.
cv::Point2f BentPlaceOf(cv::Point2f flat, cv::Size picture, const Bend& bend);
// The picture on bent paper, with the corners where they then lie.
SymbolPicture BendPicture(const SymbolPicture& flat, const Bend& bend);

// Fills an upright picture with lines of text, except for the code and this much around it.
void PutTextAround(SymbolPicture& flat, double quietModules, std::mt19937& random);

}  // namespace orvane::testing
