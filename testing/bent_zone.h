#pragma once

#include <cmath>
#include <random>

#include "deformation/gridfit/grid_point_positions.h"
#include "pipeline/code_area.h"
#include "platform/base/ovref.h"
#include "testing/bent_picture.h"
#include "testing/picture_matrix.h"
#include "testing/symbol_picture.h"

namespace orvane::testing {

// A matrix code on bent paper, cut out, with the zone that names its corners. Text may reach up to its quiet zone.
struct BentZone {
    BentZone(const DrawnSymbol& symbol, double modulePixels, double bendPixels, uint32_t groups,
             double quietModules = 0)
        : bend{bendPixels, bendPixels}, columns(symbol.modules.cols), rows(symbol.modules.rows) {
        std::mt19937 random(3);
        Look look;
        look.modulePixels = modulePixels;
        look.marginModules = 6 + quietModules;
        flat = MakePicture(symbol, look, random);
        if (quietModules > 0) PutTextAround(flat, quietModules, random);
        picture = BendPicture(flat, bend);
        grey = ToMatrix(picture.image);
        area = MakeOVRefOfObject<lvx::LVX_CodeArea>(grey->GetCols(), grey->GetRows());
        OVQuadPoints vertices;
        for (size_t i = 0; i < 4; ++i) {
            vertices[i] = {int(std::lround(picture.corners[i].x)), int(std::lround(picture.corners[i].y))};
        }
        area->SetVertices(vertices);
        area->formats.AddFormats(groups);
        area->moduleSize = float(modulePixels);
        area->angle = 0;
    }

    // Where the corner between modules lies.
    cv::Point2f PlaceOf(int column, int row) const {
        const cv::Point2f place = flat.corners[0] + (flat.corners[1] - flat.corners[0]) * (float(column) / columns) +
                                  (flat.corners[3] - flat.corners[0]) * (float(row) / rows);
        return BentPlaceOf(place, flat.image.size(), bend);
    }

    // The share of a fitted grid's crossings that lie where they belong; its outer ring doesn't count.
    double ShareInPlace(const lvx::GridPointPositionInfo& grid) const {
        constexpr double kModulesOff = 0.35;
        int inPlace = 0;
        for (int row = 1; row + 1 < grid.rowCount; ++row) {
            for (int column = 1; column + 1 < grid.columnCount; ++column) {
                const cv::Point2f truth = PlaceOf(column - 1, row - 1);
                const OVPoint_<int>& found = grid[row][column];
                inPlace += std::hypot(found.x - truth.x, found.y - truth.y) <= kModulesOff * picture.modulePixels;
            }
        }
        return double(inPlace) / ((grid.rowCount - 2) * (grid.columnCount - 2));
    }

    Bend bend;
    int columns, rows;
    SymbolPicture flat, picture;
    OVRef<OVMatrix> grey;
    OVRef<lvx::LVX_CodeArea> area;
};

}  // namespace orvane::testing
