/*
 * Builds and copies the records that tie a zone to its images, its transform and its decode
 * results.
 */
#include "pipeline/code_area_info.h"

#include <utility>

#include "pipeline/decoded_barcode.h"

namespace orvane::lvx {

LVXCodeAreaInfo::LVXCodeAreaInfo(OVRef<OVMatrix> image, OVRef<LVX_CodeArea> codeArea, OVRef<OVMatrix> grayImage,
                                 OVRef<LVX_CodeArea> localizedCodeArea, OVRef<OVMatrix> transform)
    : image(std::move(image)),
      codeArea(std::move(codeArea)),
      grayImage(std::move(grayImage)),
      localizedCodeArea(std::move(localizedCodeArea)),
      transform(std::move(transform)) {}

// Only codeArea is cloned, so a copy can move or reformat its zone without touching the original;
// a null zone stays null. The images, localizedCodeArea and the transform remain shared
// references. The list is written by hand, so a field added to the class has to be added here too,
// or copies silently get its default.
LVXCodeAreaInfo::LVXCodeAreaInfo(const LVXCodeAreaInfo& other)
    : OVObjectBase(other),
      image(other.image),
      codeArea(other.codeArea ? other.codeArea->Clone() : nullptr),
      scale(other.scale),
      grayImage(other.grayImage),
      localizedCodeArea(other.localizedCodeArea),
      transform(other.transform),
      pdf417DecodeInfos(other.pdf417DecodeInfos),
      dataMatrixDecodeInfos(other.dataMatrixDecodeInfos),
      duplicateState(other.duplicateState),
      decodedResult(other.decodedResult),
      contourImage(other.contourImage),
      complementUses(other.complementUses),
      scaleUses(other.scaleUses),
      imageDimension(other.imageDimension) {}

LVXCodeAreaInfo::~LVXCodeAreaInfo() = default;

// The record gets a matrix object of its own and doesn't depend on how long the caller's lives.
DecodeResultImageRecord::DecodeResultImageRecord(OVRef<matrixcore::Result> result, OVRef<OVMatrix> image,
                                                 const OVMatrix& transform)
    : result(std::move(result)), image(std::move(image)), transform(MakeOVRefOfObject<OVMatrix>(transform)) {}

LVXDecodeResultAndTransformMat::~LVXDecodeResultAndTransformMat() = default;

}  // namespace orvane::lvx
