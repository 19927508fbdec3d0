/*
 * Imitates localization for tests: CutZone takes a drawn symbol, shifts its true corners by random
 * errors and cuts the picture along the shifted ones. One matrix carries the picture, the found
 * corners and the true corners into the cut, so they can be compared there. The area record gets
 * the found corners, while its finder centres start from the true ones and get errors of their
 * own.
 */
#pragma once

#include <algorithm>
#include <cmath>
#include <opencv2/imgproc.hpp>
#include <random>
#include <vector>

#include "pipeline/code_area.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"
#include "testing/symbol_picture.h"

namespace orvane::testing {

// How far the located zone is from the truth, in modules.
struct ZoneErrors {
    // The largest offset of each coordinate: 0.5 at 4 pixels a module moves x and y by up to 2
    // pixels each.
    double corners = 0, finderCentres = 0;
    double moduleSizeShare = 0;  // of the finder patterns
};

// A QR or Micro QR code cut out and turned upright, as the reader gets it from localization.
struct QRZone {
    OVRef<OVMatrix> grey;
    OVRef<lvx::LVX_CodeArea> area;
    Corners corners;  // the true ones, in the cut
    double modulePixels = 0;
};

// Copies row by row, since a Mat that is part of a larger one has gaps between its rows. The
// picture must have one channel of 8 bits.
inline OVRef<OVMatrix> ToOVMatrix(const cv::Mat& grey) {
    auto image = MakeOVRefOfObject<OVMatrix>(grey.rows, grey.cols, OVMatrix::k8U);
    for (int y = 0; y < grey.rows; ++y) std::copy_n(grey.ptr(y), grey.cols, image->ptr(y));
    return image;
}

inline cv::Mat ToMat(const OVMatrix& image) {
    cv::Mat mat(image.GetRows(), image.GetCols(), CV_8U);
    for (int y = 0; y < mat.rows; ++y) std::copy_n(image.ptr(y), mat.cols, mat.ptr(y));
    return mat;
}

// Dark pixels as 255.
inline OVRef<OVMatrix> AdaptiveBinary(const OVMatrix& grey, int block, int constant) {
    // block must be odd and above 1. With a mean of 120 around a pixel and a constant of 10,
    // values up to 110 become 255.
    cv::Mat binary;
    cv::adaptiveThreshold(ToMat(grey), binary, 255, cv::ADAPTIVE_THRESH_MEAN_C, cv::THRESH_BINARY_INV, block, constant);
    return ToOVMatrix(binary);
}

enum class Upright { kAsItLies, kTurned, kRectified };  // the last takes perspective out as well

// modules: of one side of the symbol.
inline QRZone CutZone(const SymbolPicture& picture, int modules, Upright upright, const ZoneErrors& errors,
                      std::mt19937& random) {
    std::uniform_real_distribution<float> unit(-1, 1);
    const auto disturbed = [&](cv::Point2f point, double modulesOff) {
        const float reach = float(modulesOff * picture.modulePixels);
        return point + cv::Point2f(unit(random) * reach, unit(random) * reach);
    };
    std::vector<cv::Point2f> found, truth(picture.corners.begin(), picture.corners.end());
    for (const cv::Point2f& corner : truth) found.push_back(disturbed(corner, errors.corners));

    // The identity stays for kAsItLies, which then gets only the shift further down.
    cv::Mat toCut = cv::Mat::eye(3, 3, CV_64F);
    if (upright == Upright::kRectified) {
        const float side = float(std::max(cv::boundingRect(found).width, cv::boundingRect(found).height));
        const std::vector<cv::Point2f> square = {{0, 0}, {side, 0}, {side, side}, {0, side}};
        toCut = cv::getPerspectiveTransform(found, square);
    } else if (upright == Upright::kTurned) {
        const cv::Point2f edge = found[1] - found[0];
        // Rounded to whole degrees, so up to half a degree of tilt stays in the cut.
        const double degrees = std::round(std::atan2(edge.y, edge.x) * 180 / CV_PI);
        cv::getRotationMatrix2D(found[0], degrees, 1).copyTo(toCut.rowRange(0, 2));
    }
    const int margin = upright == Upright::kRectified ? 16 : std::max(10, int(picture.modulePixels));
    std::vector<cv::Point2f> inCut;
    cv::perspectiveTransform(found, inCut, toCut);
    const cv::Rect box = cv::boundingRect(inCut);
    // Multiplied from the left, the shift acts last: with box.x at 30 and a margin of 16
    // everything moves 14 pixels left, and the box begins at 16.
    toCut = (cv::Mat_<double>(3, 3) << 1, 0, margin - box.x, 0, 1, margin - box.y, 0, 0, 1) * toCut;

    QRZone zone;
    cv::Mat cut;
    cv::warpPerspective(picture.image, cut, toCut, cv::Size(box.width + 2 * margin, box.height + 2 * margin));
    zone.grey = ToOVMatrix(cut);
    // Mapped a second time because inCut was computed before the shift was part of the matrix.
    cv::perspectiveTransform(found, inCut, toCut);
    std::vector<cv::Point2f> corners;
    cv::perspectiveTransform(truth, corners, toCut);
    std::copy(corners.begin(), corners.end(), zone.corners.begin());

    const std::vector<cv::Point2f> grid = {
        {0, 0}, {float(modules), 0}, {float(modules), float(modules)}, {0, float(modules)}};
    // Built on the true corners, so perspective left in the cut moves the finder centres as it
    // moves the picture.
    const cv::Mat fromModules = cv::getPerspectiveTransform(grid, corners);
    zone.modulePixels = cv::norm(corners[1] - corners[0]) / modules;

    zone.area = MakeOVRefOfObject<lvx::LVX_CodeArea>(cut.cols, cut.rows);
    zone.area->formats.groups = modules < 21 ? lvx::BFG_MICRO_QR : lvx::BFG_QR;
    zone.area->angle = 0;
    zone.area->moduleSize = float(zone.modulePixels);
    OVQuadPoints vertices;
    for (int i = 0; i < 4; ++i) vertices[i] = {int(std::lround(inCut[i].x)), int(std::lround(inCut[i].y))};
    zone.area->SetVertices(vertices);

    // A finder pattern is 7 modules wide, so its centre lies 3.5 from the edges; at 21 modules far
    // is 17.5.
    const float near = 3.5f, far = float(modules) - 3.5f;
    std::vector<cv::Point2f> centres = {{near, near}};
    if (modules >= 21) centres = {{near, near}, {far, near}, {near, far}};
    cv::perspectiveTransform(centres, centres, fromModules);
    // Records are indexed by the vertex they lie at. Vertex 2 has no finder pattern, and Micro QR
    // fills only the record of vertex 0.
    const int vertexOf[3] = {0, 1, 3};
    for (size_t i = 0; i < centres.size(); ++i) {
        lvx::FinderPatternRecord& record = zone.area->finderPatterns[vertexOf[i]];
        const cv::Point2f centre = disturbed(centres[i], errors.finderCentres);
        record.centreX = centre.x;
        record.centreY = centre.y;
        record.moduleSize = float(zone.modulePixels * (1 + errors.moduleSizeShare * unit(random)));
        record.score = 90;
    }
    return zone;
}

}  // namespace orvane::testing
