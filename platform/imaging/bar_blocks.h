#pragma once

#include <optional>
#include <vector>

#include "platform/base/exported.h"
#include "platform/base/ovquad.h"
#include "platform/base/ovref.h"
#include "platform/imaging/code_conn_block.h"
#include "platform/imaging/contour_scene.h"
#include "platform/imaging/spatial_index_of_polygons.h"

// Contours as bars of linear codes and columns of stacked ones.
namespace ORVANE_EXPORTED orvane {

int TurnBetween(int firstDegrees, int secondDegrees);  // of two directions without sense, 0 to 90

struct Bar {
    ContourMeasure measure;
    CodeConnBlock block;
};

// A blob, or a hole between bars joined by a frame, that is a bar.
std::optional<Bar> FindBar(const ContourScene& scene, const ContourMeasure& measure);
bool IsSmallBar(const Bar& bar);

// A column of codewords: one long side is straight through all rows, because every codeword starts with a bar.
std::optional<CodeConnBlock> FindMarkedBlock(const ContourScene& scene, const ContourMeasure& measure,
                                             const std::vector<StraightSide>& sides);

// A row address pattern of MicroPDF417: a bar whose sides move by a module from row to row.
std::optional<CodeConnBlock> FindJaggedBar(const ContourScene& scene, const ContourMeasure& measure);

// Bars of codes whose bars are joined by a frame, as the light blobs between them.
void AppendLightBars(const ContourScene& scene, std::vector<CodeConnBlock>& blocks);

// Long slender bars by the place of their centres.
class BarPlaces {
public:
    BarPlaces(const ContourScene& scene, const std::vector<Bar>& bars);  // lends the bars
    const std::vector<const Bar*>& GetBars() const { return mBars; }
    void FindNear(const OV_Quad& area, std::vector<const Bar*>& found) const;  // in the cells that the area touches

private:
    int mWidth, mHeight;
    std::vector<const Bar*> mBars;
    OVRef<OVSpatialIndexOfPolygons> mIndex;
};

// Bars of stacked codes whose rows touch at the corners of separator modules and make one blob, or a few.
std::vector<Bar> FindBarsOfJoinedStacks(const ContourScene& scene, const std::vector<ContourMeasure>& blobs,
                                        const std::vector<Bar>& loneBars);

// The bars that stand in a row with others of their length; strokes of letters seldom do.
std::vector<CodeConnBlock> BarsWithCompany(const ContourScene& scene, const std::vector<Bar>& bars);

}  // namespace orvane
