#pragma once

#include <cstdint>
#include <vector>

#include "main/lvx_img_readbarcode/records/bit_matrix.h"
#include "main/lvx_img_readbarcode/records/decoder_result.h"

namespace orvane::lvx {

// What is known of a module. Unjudged: the feature looked at tells nothing about it.
enum ModuleValue : uint8_t { kDarkModule = 0, kUncertainModule = 127, kUnjudgedModule = 200, kLightModule = 255 };

struct ModuleMatrix {
    ModuleMatrix() = default;
    ModuleMatrix(int rows, int columns) : rows(rows), columns(columns), values(rows * columns, kUncertainModule) {}
    uint8_t& At(int row, int column) { return values[row * columns + column]; }
    uint8_t At(int row, int column) const { return values[row * columns + column]; }
    int CountUncertain() const;  // unjudged ones as well

    int rows = 0, columns = 0;
    std::vector<uint8_t> values;
    int quarterTurns = 0;  // made since the grid was sampled, counter-clockwise
};

struct DecodedModules {
    OVRef<matrixcore::DecoderResult> decoded;  // empty when nothing was read
    OVRef<matrixcore::BitMatrix> bits;
    int quarterTurns = 0;  // from the grid to the symbol
};

// Decodes with all uncertain modules dark, then with other combinations.
DecodedModules DecodeDPMModuleGrid(const ModuleMatrix& modules, uint32_t formatGroup);

}  // namespace orvane::lvx
