/*
 * Holds a barcode's values in a payload and answers the getters of the public interface straight
 * from it. The class joins two bases: the interface that the application sees, and LMRItemBase,
 * which does the reference counting and keeps the link to a reference item. Texts, bytes and
 * segments are handed out as pointers into the item, so they are valid no longer than the item is.
 */
#pragma once

#include "main/lvx_main/entry/public/barcode_elements.h"
#include "main/lvx_main/entry/public/barcode_result.h"
#include "pipeline/decoded_barcode.h"
#include "platform/imaging/results/captured_result.h"

namespace orvane::lvx {

// What the application gets for a barcode: a snapshot in the coordinates of the source image.
class BarcodeResultItemImp : public CBarcodeResultItem, public basic_structures::LMRItemBase {
public:
    explicit BarcodeResultItemImp(const intermediate_results::CDecodedBarcodeElement& element);
    BarcodeResultItemImp(const BarcodeResultItemImp& other);

    int GetType() const override { return 2; }
    const basic_structures::CCapturedResultItem* GetReferenceItem() const override;
    const char* GetFirstItemName() const override { return GetFirstName().c_str(); }
    const char* GetSecondItemName() const override { return GetSecondName().c_str(); }
    // Forwarding to LMRItemBase keeps one count for the object, whichever base pointer is used to
    // retain or release it.
    basic_structures::CCapturedResultItem* RetainCache() override { return LMRItemBase::RetainCache(); }
    void ReleaseCache() override { LMRItemBase::ReleaseCache(); }
    CBarcodeResultItem* Clone() const override;
    BarcodeFormat GetFormat() const override { return BarcodeFormat(payload.format); }
    const char* GetFormatString() const override { return payload.formatString.c_str(); }
    const char* GetText() const override { return payload.text.c_str(); }
    // Null, together with a length of 0, when the element had no bytes.
    const unsigned char* GetBytes() const override { return payload.bytes ? payload.bytes->data() : nullptr; }
    int GetBytesLength() const override { return payload.bytes ? int(payload.bytes->size()) : 0; }
    CQuadrilateral GetLocation() const override { return location; }
    int GetConfidence() const override { return payload.confidence; }
    int GetAngle() const override { return angle; }
    int GetModuleSize() const override { return payload.moduleSize; }
    // Null when the element's details did not fit its format.
    const CBarcodeDetails* GetDetails() const override { return payload.details; }
    bool IsDPM() const override { return payload.isDPM; }
    bool IsMirrored() const override { return payload.isMirrored; }
    // Refuses corners that do not form a convex shape and keeps the old ones then.
    int SetLocation(const CQuadrilateral& location) override;
    int GetECISegmentsCount() const override { return int(payload.eciSegments.size()); }
    const CECISegment* GetECISegment(int index) const override;

private:
    void SetPlace(const intermediate_results::CDecodedBarcodeElement& element);
    void SetDetails(const CBarcodeDetails* details);

    CQuadrilateral location;
    // In degrees, the direction of the edge from the first corner to the second in the source
    // image.
    int angle = 0;
    BarcodeResultPayload payload;
};

}  // namespace orvane::lvx
