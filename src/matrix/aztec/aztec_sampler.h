#pragma once

#include <array>

#include "main/lvx_img_readbarcode/module_sampler.h"
#include "matrix/aztec/aztec_sampler_result.h"
#include "pipeline/code_area.h"

namespace orvane::lvx {

// Finds the module grid of one Aztec symbol from its bull's-eye.
class AztecSampler : public LVXBarocdeModuleSampler {
public:
    // Clockwise from the top right of an upright symbol, anticlockwise for a mirrored one.
    using Corners = std::array<OVPoint_<float>, 4>;

    AztecSampler(OVRef<OVMatrix> binaryImage, OVRef<OVMatrix> secondImage, DecodeHints* hints);
    OVRef<OVMatrix> CreateTransform(Point topLeft, Point topRight, Point bottomLeft, Point bottomRight, int columns,
                                    int rows) override;

    // Empty when there is no symbol. A rune gets no transform.
    OVRef<AztecSamplerResult> RunAztecSampler(const LVX_CodeArea& codeArea);
    // In parts of a pixel, for symbols whose modules are too small or blurred to be followed pixel by pixel.
    OVRef<AztecSamplerResult> FitModuleGrid(const LVX_CodeArea& codeArea);

    // The two other ways to the grid of a full-range symbol whose modules don't decode: a new transform from lines
    // through the centre, ...
    OVRef<AztecSamplerResult> RefitWholeSymbol(const AztecSamplerResult& first) const;
    // ... or the crossings of the reference grid, which are added to the first result. False when one isn't found.
    bool LocateReferenceGrid(AztecSamplerResult& first) const;
    bool SampleByReferenceGrid(AztecSamplerResult& result, OVRef<OVMatrix>& moduleGrey) const;

private:
    // About the middle module, in modules.
    static Corners SquareOfRadius(float r) { return {{{r, -r}, {r, r}, {-r, r}, {-r, -r}}}; }

    OVRef<AztecSamplerResult> MakeResult(const Corners& symbol, const Corners* modeMessage) const;
    OVRef<AztecSamplerResult> FinishResult(Corners symbol, const Corners& modeMessage) const;
    void Begin(const LVX_CodeArea& codeArea);
    bool ReadModeMessage(Corners& corners, bool isFitted);
    bool TryReading(Corners& corners, bool isFitted);
    bool StandsAlone(const Corners& modeMessage) const;
    bool ExtractParameters(const Corners& corners);
    bool FindOrientation(const OVRef<matrixcore::BitArray> (&sides)[4]);
    OVRef<matrixcore::BitArray> SampleLine(const OVPoint_<float>& from, const OVPoint_<float>& to, int size);
    Corners GetMatrixCornerPoints(const Corners& modeMessage) const;
    int GetHalfSide() const;

    bool WalkFromCentre(const OVQuadPoints& located, Corners& corners);
    bool FitFromOutline(OVQuadPoints located, Corners& corners);
    bool FindBullsEyeCorners(const OVPoint_<float>& centre, Corners& corners);
    OVPoint_<float> GetFirstDifferent(const OVPoint_<float>& from, int colour, int dx, int dy) const;
    bool IsWhiteOrBlackRectangle(Corners corners) const;
    int GetColor(const OVPoint_<float>& from, const OVPoint_<float>& to) const;
    bool FitBullseye(const Corners& guess, float radius, Corners& corners);
    bool RetryWithRefinedCorners(Corners& corners);
    Corners RefineBullsEyeSides(const Corners& corners) const;
    int CountEdgeTransitions(const OVPoint_<int>& from, const OVPoint_<int>& to, int side) const;
    bool IsValid(int x, int y) const { return x >= 0 && x < imageWidth && y >= 1 && y < imageHeight; }

    bool compact = false;
    int nbLayers = 0;        // 0 for a rune
    int nbDataBlocks = 0;    // the value of a rune
    int nbCenterLayers = 0;  // rings of the bull's-eye, its middle included
    float moduleSize = 0;    // along the mode message
    float codeAreaModuleSize = 0;
    bool mirrored = false;
    bool isMessageSure = false;  // more words could have been corrected
    int imageWidth, imageHeight;
    int shift = 0;  // side of the bull's-eye that has the full orientation mark
};

}  // namespace orvane::lvx
