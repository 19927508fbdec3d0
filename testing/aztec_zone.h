#pragma once

#include <opencv2/imgproc.hpp>
#include <random>
#include <vector>

#include "testing/qr_zone.h"

namespace orvane::testing {

// An Aztec code cut out, with its bull's-eye as the classifier reports it, in whole pixels and up to `modulesOff`
// modules away. modules: of one side of the symbol.
inline QRZone CutAztecZone(const SymbolPicture& picture, int modules, bool compact, Upright upright, double modulesOff,
                           std::mt19937& random) {
    QRZone zone = CutZone(picture, modules, upright, {modulesOff, 0, 0}, random);
    zone.area->formats.groups = lvx::BFG_AZTEC;
    const float side = float(modules), near = side / 2 - (compact ? 4.5f : 6.5f), far = side - near;
    const std::vector<cv::Point2f> grid = {{0, 0}, {side, 0}, {side, side}, {0, side}};
    const cv::Mat fromModules =
        cv::getPerspectiveTransform(grid, std::vector(zone.corners.begin(), zone.corners.end()));
    std::vector<cv::Point2f> corners = {{near, near}, {far, near}, {far, far}, {near, far}};
    cv::perspectiveTransform(corners, corners, fromModules);

    const float reach = float(modulesOff * zone.modulePixels);
    std::uniform_real_distribution<float> off(-reach, reach);
    const cv::Point2f shift(off(random), off(random));
    lvx::AztecInfo& record = zone.area->aztec;
    for (int i = 0; i < 4; ++i) {
        record.corners[i].Set(int(std::lround(corners[i].x + shift.x)), int(std::lround(corners[i].y + shift.y)));
    }
    record.compact = compact;
    record.moduleSize = float(zone.modulePixels);
    return zone;
}

}  // namespace orvane::testing
