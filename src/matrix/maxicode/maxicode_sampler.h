#pragma once

#include "main/lvx_img_readbarcode/module_sampler.h"
#include "main/lvx_img_readbarcode/sampler_result.h"
#include "matrix/maxicode/maxicode_picture.h"
#include "pipeline/code_area.h"

namespace orvane::lvx {

// Finds the modules of a MaxiCode symbol around its bull's-eye.
class MXSampler : public LVXBarocdeModuleSampler {
public:
    enum Status { kNothingFound = -1, kSampled = 0, kMaySampleAgain = 1 };

    MXSampler(const OVRef<OVMatrix>& greyImage, const OVRef<OVMatrix>& binaryImage, const OVRef<OVMatrix>& image,
              const OVRef<OVMatrix>& secondImage, DecodeHints* hints);
    // MaxiCode modules lie on no square grid: always empty.
    OVRef<OVMatrix> CreateTransform(Point, Point, Point, Point, int, int) override { return {}; }

    // `retry`: samples what the first run left in another way. `refine`: may look beyond the zone's image.
    Status SampleModules(OVRef<LVXSamplerResult>& out, OVRef<OVMatrix>& moduleGrey, const LVX_CodeArea& codeArea,
                         bool retry, bool refine);
    bool IsMirrored() const { return mPicture.orientation.mirrored; }

private:
    struct Bullseye {
        OVPoint_<int> centre;
        int width, height;
        float radius;
    };

    Status SampleAround(const Bullseye& eye, OVRef<LVXSamplerResult>& out, OVRef<OVMatrix>& moduleGrey,
                        const MaxiCodeInfo* wider);
    void CropToSurroundings(const Bullseye& eye);
    bool Straighten(const Bullseye& eye);
    void CropToWhiteBorders(float radius, int largestSide);
    void FitBorders();
    bool TakeWiderPicture(const MaxiCodeInfo& symbol);

    MaxiCodePicture mPicture;
    OVRef<OVMatrix> mGrey, mBinary;
    int mMirrorMode = 0;
};

void CreateMaxiCodeSampler(OVRef<MXSampler>& out, OVRef<OVMatrix> greyImage, OVRef<OVMatrix> binaryImage,
                           OVRef<OVMatrix> image, OVRef<OVMatrix> secondImage, DecodeHints* hints);
int RunMaxiCodeSampler(OVRef<MXSampler> sampler, OVRef<LVXSamplerResult>& out, OVRef<OVMatrix>& moduleGrey,
                       LVX_CodeArea* codeArea, DecodeHints* hints, bool retry, bool refine);

}  // namespace orvane::lvx
