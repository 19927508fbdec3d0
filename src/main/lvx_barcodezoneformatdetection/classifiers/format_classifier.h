#pragma once

#include <cstdint>
#include <vector>

#include "pipeline/code_area.h"
#include "pipeline/format_groups.h"
#include "platform/base/ovobjectbase.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"
#include "platform/imaging/probe_line.h"
#include "settings/task_setting.h"

namespace orvane::lvx {

// Decides whether a zone can hold the codes of one format group.
class SingleFormatClassifier : public OVObjectBase {
public:
    SingleFormatClassifier(const OVMatrix* image, const LVX_CodeArea& codeArea);
    virtual void ComputeFeatures() = 0;
    // Writes the verdict: group bits, the group's confidence, what was measured.
    virtual bool UpdateCodeArea(LVX_CodeArea& codeArea) = 0;

protected:
    const OVMatrix* image;  // binary, 255 = ink; borrowed
    LVX_CodeArea workArea;  // a copy that measurements may change
};

// Narrows down what a zone can hold.
class BarcodeFormatClassifier : public OVObjectBase {
public:
    // Borrows everything; the task setting may be null.
    BarcodeFormatClassifier(const OVMatrix* image, LVX_CodeArea* codeArea, uint64_t barcodeFormats,
                            const LVX_BarcodeReaderTaskSetting* taskSetting);

    // Judges the allowed groups that the zone still has. A quadrilateral that can't be a code's outline loses all.
    // The caller's object is held while the classifiers run.
    void Classify(OVRef<OVObjectBase> caller, BarcodeFormatContainer allowed);

private:
    OVRef<SingleFormatClassifier> CreateSingleFormatClassifier(uint32_t group) const;

    const OVMatrix* mImage;
    LVX_CodeArea* mCodeArea;
    uint64_t mBarcodeFormats;
    const LVX_BarcodeReaderTaskSetting* mTaskSetting;
};

void ClassifyCodeAreaFormats(BarcodeFormatClassifier& classifier, const OVRef<LVX_CodeArea>& area, uint32_t groupMask);

// How many of a scan's lines show fewer than five runs; counted once, while the cached count is negative.
int CountSparseScanLines(const std::vector<OV_BinaryImageProbeLine>& lines, int& cachedCount);

// Whether the pixels of the seed's colour around it form a stroke one pixel wide. The seed lies inside the image.
bool IsThinStrokePixel(const OVMatrix& image, const OVPoint_<int>& seed);

}  // namespace orvane::lvx
