#pragma once

#include "pipeline/code_area.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"
#include "settings/settings_forward.h"

namespace orvane::lvx {

// The zone mapped forward through a 3 x 3 matrix, with all it knows of its format; empty for any other matrix.
OVRef<LVX_CodeArea> TransformCodeAreaToImage(const LVX_CodeArea& area, const OVMatrix* transform);

// Maps and scales what the zone knows of its format, not its corners.
void ScaleFormatRecords(LVX_CodeArea& area, const OVMatrix& transform, float scale, bool roundSizes);

// Maps what the zone knows of its format, not its corners; sizes are measured anew or stay. The image is the one that
// the transform starts from.
void MapFormatRecordsThroughTransform(LVX_CodeArea& area, const OVMatrix* transform, const OVMatrix* image);

// The same for one group, whichever others the zone may hold.
void MapFormatRecordsOfGroup(LVX_CodeArea& area, uint32_t group, const OVMatrix& transform, const OVMatrix* image);

// Cuts the zone out, turned upright by its angle, and appends the steps to operateMatrix (may be null). Moves what the
// zone knows of its format into the cut, not its corners. A negative margin is chosen by format and size.
bool CropBarcodeRegion(const OVMatrix* image, LVX_CodeArea& area, OVMatrix* output, int margin, uint8_t fillValue,
                       OVMatrix* operateMatrix, int scale, int angleTolerance);

// Cuts the zone out and takes perspective out of it. Writes its corners in the cut as x0, y0, .., x3, y3 and the
// transform to the cut. False when nothing of the zone lies in the image.
bool CropRotatedCodeArea(const OVMatrix* image, const LVX_CodeArea& area, OVMatrix* output, float vertices[8],
                         OVMatrix* operateMatrix);

// The zone's angle, or its quad's while that wasn't set.
int GetReadingAngle(const LVX_CodeArea& area);

bool IsSameCodeArea(const LVX_CodeArea& a, const LVX_CodeArea& b, int toleranceX, int toleranceY, bool* exact,
                    bool ignoreGroups);

// What the task's format specifications ask of a zone. Width and height are those of the image it lies in.
bool CheckBarcodeZoneDistanceToBorders(const OVRef<LVX_CodeArea>& area, const LVX_BarcodeReaderTaskSetting& task,
                                       int width, int height);
bool CheckBarcodeSizeRange(const OVRef<LVX_CodeArea>& area, const LVX_BarcodeReaderTaskSetting& task, int* barCountMin,
                           int* barCountMax);

}  // namespace orvane::lvx
