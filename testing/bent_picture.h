#pragma once

#include <cmath>
#include <opencv2/imgproc.hpp>
#include <vector>

#include "pipeline/code_area.h"
#include "platform/base/ovref.h"
#include "testing/picture_matrix.h"
#include "testing/symbol_picture.h"

namespace orvane::testing {

// A code drawn on paper that bends in two waves, up to `bendPixels` away from its place.
class BentPicture {
public:
    BentPicture(const DrawnSymbol& symbol, int modulePixels, double bendPixels, int marginPixels = 60)
        : mModulePixels(modulePixels),
          mBend(bendPixels),
          mMargin(marginPixels),
          mColumns(symbol.modules.cols),
          mRows(symbol.modules.rows) {
        cv::Mat flat;
        cv::resize(symbol.modules, flat, {}, modulePixels, modulePixels, cv::INTER_NEAREST);
        cv::copyMakeBorder(flat, flat, marginPixels, marginPixels, marginPixels, marginPixels, cv::BORDER_CONSTANT,
                           cv::Scalar(255));
        cv::Mat x(flat.size(), CV_32F), y(flat.size(), CV_32F);
        mSize = flat.size();
        for (int row = 0; row < flat.rows; ++row) {
            for (int column = 0; column < flat.cols; ++column) {
                const cv::Point2d from = FlatPlaceOf({double(column), double(row)});
                x.at<float>(row, column) = float(from.x);
                y.at<float>(row, column) = float(from.y);
            }
        }
        cv::remap(flat, image, x, y, cv::INTER_LINEAR, cv::BORDER_REPLICATE);
    }

    // Where the corner between modules lies, in pixels.
    cv::Point2d PlaceOf(double column, double row) const {
        const cv::Point2d flat(mMargin + column * mModulePixels - 0.5, mMargin + row * mModulePixels - 0.5);
        cv::Point2d place = flat;
        for (int i = 0; i < 30; ++i) place += 0.7 * (flat - FlatPlaceOf(place));
        return place;
    }

    OVRef<lvx::LVX_CodeArea> MakeZone(uint32_t groups) const {
        auto area = MakeOVRefOfObject<lvx::LVX_CodeArea>(image.cols, image.rows);
        OVQuadPoints vertices;
        const cv::Point2d corners[4] = {PlaceOf(0, 0), PlaceOf(mColumns, 0), PlaceOf(mColumns, mRows),
                                        PlaceOf(0, mRows)};
        for (size_t i = 0; i < 4; ++i) vertices[i] = {int(std::lround(corners[i].x)), int(std::lround(corners[i].y))};
        area->SetVertices(vertices);
        area->formats.AddFormats(groups);
        area->moduleSize = float(mModulePixels);
        area->angle = 0;
        return area;
    }

    cv::Mat image;

private:
    cv::Point2d FlatPlaceOf(const cv::Point2d& p) const {
        return {p.x + mBend * std::sin(8.2 * p.y / mSize.height), p.y + mBend * std::sin(6.9 * p.x / mSize.width)};
    }

    int mModulePixels;
    double mBend;
    int mMargin, mColumns, mRows;
    cv::Size mSize;
};

}  // namespace orvane::testing
