#pragma once

#include <optional>

#include "deblur/grid/image_module_info.h"
#include "deblur/grid/line_shade.h"
#include "deblur/grid/region_of_interest.h"
#include "deblur/matrix/deblur_frame.h"

namespace orvane::lvx {

// What the samplers of blurred QR and Micro QR codes share: the finder patterns give the module size, the profiles
// between them the grid lines, and their grey levels tell dark modules from light ones.
class DeblurQRBase : public Deblur2DBase {
public:
    explicit DeblurQRBase(const DeblurRequest& request, Sides sides = Sides::kRefined);

protected:
    struct FinderPattern {
        PixelRect box;
        OVQuadPoints corners{};  // top right, top left, bottom left, bottom right
        ModuleSizes moduleSizes{-1, -1};
    };

    // Upright and in a handy scale. False for a zone that can't hold such a code; sizes are in modules.
    bool PrepareCodeRegion(int formatGroup, int mostModulesOfImage, int leastModulesOfCode);
    int GetFinderSide() const;  // pixels
    // Moves the box onto the finder pattern and measures its modules. False when its border isn't found.
    bool RefineFinderPatternBox(FinderPattern& finder, int bandModules, bool thresholded);
    // Finds the module borders between the sides of the code rectangle; also sets the blurred flag.
    bool LocateGridLines();
    bool HasTwoPixelsAModule() const;

    // Samples and decodes, and once more with sharpened values when the modules are large. False when stopped.
    bool ReadModuleInfo();
    bool SampleModulesToBitMatrix();
    virtual ModuleGreyLevels MarkAndMeasure(ImageModuleInfo& info) const = 0;
    virtual void DecodeSampledMatrix() = 0;

    OVRef<matrixcore::ResultPoint> GetModuleCentre(int row, int column) const;

    const float mGivenModuleSize;  // in the source image
    float mFinderModuleSize = 0;
    bool mIsBlurred = false;  // borders are wider than half a module
    GridLines mLines;
    std::optional<ImageModuleInfo> mModuleInfo;

private:
    // The dark runs through the finder pattern nearest to both ends of its box, -1 without any.
    struct OuterLines {
        int low = -1, high = -1;
    };
    OuterLines FindOuterLines(const RegionOfInterest1D& region, LineDirection direction, const PixelRect& box) const;
};

}  // namespace orvane::lvx
