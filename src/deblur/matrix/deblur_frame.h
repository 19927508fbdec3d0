#pragma once

#include <array>

#include "deblur/grid/deblur_types.h"
#include "main/lvx_img_readbarcode/module_sampler.h"
#include "main/lvx_img_readbarcode/records/bit_matrix.h"
#include "main/lvx_img_readbarcode/records/decoder_result.h"
#include "main/lvx_img_readbarcode/records/result.h"
#include "pipeline/decode_hints.h"

namespace orvane::lvx {

struct DeblurRequest {
    const OVMatrix* greyImage;
    PixelRect codeRect;
    float moduleSize;  // pixels
    DecodeHints* hints = nullptr;
    OVContourImg* contourImage = nullptr;  // time limit
};

// What the samplers of blurred matrix codes share: an image of a handy scale in which the code stands upright.
class Deblur2DBase {
public:
    enum class Shape { kAny, kSquare };
    // Where the last modules of a side are light, a tilted line shows more of the border than the true side does.
    enum class Sides { kRefined, kAsLocated };
    Deblur2DBase(const DeblurRequest& request, int rectificationPasses, Shape shape);
    virtual ~Deblur2DBase() = default;
    Deblur2DBase(const Deblur2DBase&) = delete;

    virtual bool Run() = 0;
    const OVRef<matrixcore::Result>& GetResult() const { return mResult; }  // empty = not decoded

protected:
    // Makes a module between 4 and 20 pixels large. False when the image would become too large.
    bool ScaleToWorkingModuleSize();
    // Turns and warps the image until the code's sides are upright. Measured module sizes go along.
    bool RectifyCodeRegion(int formatGroup, ModuleSizes* moduleSizes = nullptr);
    // Draws a square code anew, with every module in its place on an even grid. The found square lies so many modules
    // within the code's sides, its corners run clockwise from the top left. Gives the transform; empty = not drawn.
    OVRef<OVMatrix> DrawOnEvenGrid(const std::array<OVPoint_<float>, 4>& square, float modulesWithin, int modules,
                                   GridLines& lines);

    virtual void OnImageScaled() {}
    virtual void OnImageRectified([[maybe_unused]] const OVMatrix& transform) {}

    bool IsTimeUp() const { return lvx::IsTimeUp(mContourImage); }
    PixelRect ClampedToImage(const PixelRect& rect) const;
    void UseSourceImage();  // as it is, without a copy
    // Decoders change the matrix they read.
    static OVRef<matrixcore::BitMatrix> CopyOf(const matrixcore::BitMatrix& bits);

    // How well the sampled modules agree with the image, 0 to 100; the transform leads from them to it.
    int ScoreSampling(const LVXBarocdeModuleSampler& sampler, const OVRef<OVMatrix>& transform) const;
    // A result without places: it gets the corners of its zone.
    OVRef<matrixcore::Result> MakeResult(const matrixcore::DecoderResult& decoded, uint64_t format) const;

    const OVMatrix& mSourceImage;
    DecodeHints* mHints;
    OVContourImg* mContourImage;
    int mMirrorMode, mPartitionModes;
    int mInitialWidth, mInitialHeight;

    OVRef<OVMatrix> mWorkImage;  // the rest is in its coordinates
    float mModuleSize;
    PixelRect mCodeRect;
    OVQuadPoints mImageCorners{};  // of the picture before it was warped, clockwise from the top left
    double mScale = 1;             // from the source image
    BoundaryRefineContext mBoundary;

    OVRef<matrixcore::BitMatrix> mBitMatrix;
    OVRef<matrixcore::Result> mResult;

private:
    bool IsUpright(const OVQuadPoints& corners, int moduleSize) const;
    bool FillsImage(const OVQuadPoints& corners) const;
    bool WarpUpright(const OVQuadPoints& corners, ModuleSizes* moduleSizes);

    int mRectificationPasses;
    Shape mShape;
};

}  // namespace orvane::lvx
