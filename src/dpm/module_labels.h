#pragma once

#include <vector>

#include "dpm/cell_features.h"
#include "dpm/uncertain_modules.h"

namespace orvane::lvx {

// Labels the modules of a grid by one feature. Those between dark and light are uncertain.
ModuleMatrix LabelModules(const FeatureGrid& grid, const FeatureVerdict& verdict, bool isQR);

// The same by the thresholds alone; what lies between them is settled by the neighbours' values.
ModuleMatrix BuildModuleMatrixFromFeature(const FeatureGrid& grid, const FeatureVerdict& verdict,
                                          const BorderRoles& roles, bool isQR);

// Writes the solid and the alternating borders of a DataMatrix code.
void ApplyDataMatrixBorderPattern(ModuleMatrix& modules, const BorderRoles& roles);

// Turns the solid borders to the left and the bottom, and writes the borders as they must be. Without two smooth
// neighbouring borders nothing changes.
void OrientDataMatrixModules(ModuleMatrix& modules);

// Turns the corner of a QR code that looks least like a finder pattern to the bottom right.
void OrientQRModules(ModuleMatrix& modules);

// Cuts off light lines at the borders: one where the number of lines is odd, else one on either side.
void TrimLightBorderLines(ModuleMatrix& modules);

// Settles uncertain modules whose value is near that of the dark or of the light modules beside them.
ModuleMatrix ResolveUncertainByNeighbours(const ModuleMatrix& modules, const FeatureGrid& grid, CellFeature feature);

// What a feature says of the uncertain modules, compared with the modules around each.
struct LocalFeatureCandidate {
    CellFeature feature;
    ModuleMatrix primary, alternative;  // careful, and without uncertain modules where possible
};
// Settles uncertain modules by what most features say.
std::vector<LocalFeatureCandidate> ResolveUncertainByLocalFeatures(ModuleMatrix& modules, const FeatureGrid& grid);

}  // namespace orvane::lvx
