#pragma once

#include <cstdint>
#include <vector>

#include "dpm/dpm_records.h"
#include "main/lvx_img_readbarcode/records/bit_matrix.h"

namespace orvane::lvx {

// A module as the binary picture shows it.
struct DPMCell {
    float foregroundShare = 0;  // of ink
    float meanGrey = 0;
    float score = 0;           // 1: halfway between dark and light
    bool contourDark = false;  // by the outlines of the marks around it
    int x = 0, y = 0;          // in the symbol
};

struct CellPlace {
    int row, column;
};

// The modules of a DataMatrix code, in the order of the strips, and where the symbol's top left lies among them.
class DPMCellGrid {
public:
    explicit DPMCellGrid(const DPMDecodeContext& context);

    int GetColumns() const { return mOrientation % 2 == 0 ? mColumns : mRows; }  // of the symbol
    int GetRows() const { return mOrientation % 2 == 0 ? mRows : mColumns; }
    int GetOrientation() const { return mOrientation; }  // quarter turns

    // Sets the dark modules. The places of those that could be either go into `uncertain`, the clearest first.
    OVRef<matrixcore::BitMatrix> DecideModules(std::vector<DPMCell>& uncertain);

private:
    struct References {
        float dark = 0, light = 0;  // shares of ink
        float greyThreshold = 0;
    };
    enum class Colour { kDark, kLight, kUncertain };

    void SampleCells();
    int DecideGridOrientation() const;
    void MapCellToSymbol(const CellPlace& place, int& x, int& y) const;
    CellPlace MapSymbolToCell(int x, int y) const;
    const DPMCell& CellAt(int x, int y) const;
    References MeasureTimingModules() const;
    Colour Classify(const CellPlace& place, const References& references) const;
    bool HasMarkAround(const CellPlace& place) const;
    bool IsInterior(const CellPlace& place) const;

    const DPMDecodeContext& mContext;
    const int mColumns, mRows;  // strips
    std::vector<std::vector<DPMCell>> mCells;
    int mOrientation = 0;
};

// The module where two strips cross, each side moved inward: by pixels from 1 on, else by a share of its size.
OV_Quad GetCellQuad(const DPMDecodeContext& context, const CellPlace& place, float inset);

// Grey levels of the pixels of a quad that lie in the picture.
std::vector<int> ReadQuadLevels(const OVMatrix& grey, const OV_Quad& quad);

}  // namespace orvane::lvx
