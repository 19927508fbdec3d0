#pragma once

#include "deformation/engine/code_side.h"
#include "pipeline/code_area.h"
#include "platform/base/ovobjectbase.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Unrolls a code that is printed around a bottle, a can or a tube.
class CylinderDeformationParser : public OVObjectBase {
public:
    enum CurvedSides : int { kTopAndBottom = 1, kLeftAndRight = 2, kAllSides = 3 };

    // The image and the zone outlive the parser. `transform` leads from the image to the zone's coordinates, which are
    // `scale` times smaller; `offset` is the image's first pixel there. Both may be null. 0 sides means all.
    CylinderDeformationParser(const OVMatrix* greyImage, LVX_CodeArea* codeArea, const OVMatrix* transform,
                              const OVPoint_<int>* offset, int scale, int sides);
    // On true the zone lies in the new image; otherwise it is as it was. The seed decides between curves that fit
    // alike.
    bool Run(uint32_t seed);
    const OVRef<OVMatrix>& GetOutputImage() const { return mOutputImage; }

private:
    bool FitSides(uint32_t seed, CodeSides& sides) const;

    const OVMatrix* mGreyImage;
    LVX_CodeArea* mCodeArea;
    int mCurvedSides;
    float mModuleSize = 0;  // pixels of the image
    OVMatrix mBinaryImage;  // empty when the code can't be unrolled
    OVQuadPoints mCorners;
    OVRef<OVMatrix> mOutputImage;
};

// Entries of the module function table.
void CreateCylinderDeformationParser(OVRef<CylinderDeformationParser>* out, const OVMatrix* greyImage,
                                     LVX_CodeArea* codeArea, const OVMatrix* transform, const OVPoint_<int>* offset,
                                     int scale, int sides);
bool RunCylinderDeformationParser(OVRef<CylinderDeformationParser> parser);
void GetCylinderDeformationResult(OVRef<CylinderDeformationParser> parser, OVRef<OVMatrix>* outImage);

}  // namespace orvane::lvx
