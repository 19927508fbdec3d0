#include "main/lvx_main/entry/goods_code_check.h"

#include <algorithm>

#include "main/lvx_main/entry/add_on_join.h"
#include "oned/add_on_text.h"
#include "oned/goods_code_view.h"
#include "platform/imaging/ov_transform.h"
#include "platform/imaging/sections/section_processor.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

OVRef<DecodeBarcodeObject> MakeAddOn(const DecodeBarcodeObject& code, const GoodsCodeView& view) {
    constexpr size_t kTwoDigits = 2;
    std::vector<OVRef<matrixcore::ResultPoint>> points;
    for (const OVPoint_<int>& corner : view.addOnCorners) {
        points.push_back(MakeOVRefOfObject<matrixcore::ResultPoint>(corner.x, corner.y));
    }
    const uint64_t format = view.addOnText.size() == kTwoDigits ? BF_TWO_DIGIT_ADD_ON : BF_FIVE_DIGIT_ADD_ON;
    auto result =
        MakeOVRefOfObject<matrixcore::Result>(view.addOnText, MakeBytesWithoutSeparator(view.addOnText),
                                              matrixcore::Result::Bytes(), points, format, code.payload.moduleSize);
    OVRef<OVRegionImageInfo> info = code.GetRegionImageInfo();
    return MakeOVRefOfObject<DecodeBarcodeObject>(info, result, false);
}

// The result of a code without add-on.
void SetCode(DecodeBarcodeObject& code, const std::string& text, const OVQuadPoints& corners) {
    constexpr int kResultItself = 0;
    code.SetVertices(corners);
    code.SetEdges();
    code.payload.text = text;
    code.SetBytesRef(MakeBytesWithoutSeparator(text));
    OVRef<OVSourceImageObject> source = code.GetSourceImageObject();
    OVRef<OVRegionImageInfo> info = code.GetRegionImageInfo();
    code.extendedResults = {MakeOVRefOfObject<ExtendedDecodeBarcodeObject>(source, info, code, kResultItself)};
}

}  // namespace

void CheckGoodsCode(DecodeBarcodeObject& code, const LVX_BarcodeReaderTaskSetting& task) {
    const bool withAddOn = task.FindFormatSpecification(kEanUpcFormats)->enableAddOnCode > 0;
    const OVRef<OVSourceImageObject> source = code.GetSourceImageObject();
    const OVRef<OVRegionImageInfo> info = code.GetRegionImageInfo();
    if (!source || !info || !source->GetImageData() || code.extendedResults.empty()) return;
    const std::optional<GoodsCodeView> view =
        ViewGoodsCode(*source->GetImageData(), *OVTransform::CreateOperateMatFromValue(info->GetTransformMatrix()),
                      code, code.payload.format);
    if (!view) return;

    constexpr int kConfirmedConfidence = 70;
    code.SetConfidence(std::max(code.GetConfidence(), kConfirmedConfidence));
    const bool hasAddOn = code.payload.text.starts_with(view->text + kAddOnSeparator);
    if (hasAddOn && view->addOnText.empty()) return;  // read where no row is whole
    SetCode(code, view->text, view->corners);
    if (!withAddOn || view->addOnText.empty()) return;
    const OVQuadPoints &corners = view->corners, &addOnCorners = view->addOnCorners;
    JoinAddOn(code, *MakeAddOn(code, *view), OV_Quad(corners[0], addOnCorners[1], addOnCorners[2], corners[3]));
}

void CheckGoodsCodes(const SectionOutputStruct& output, const LVX_BarcodeReaderTaskSetting& task) {
    for (const OVRef<OVRegionObject>& region : output.GetSectionResults(OST_DECODING)) {
        auto* code = dynamic_cast<DecodeBarcodeObject*>(region.get());
        if (code && !code->isFactoryMade && (code->payload.format & kEanUpcFormats)) CheckGoodsCode(*code, task);
    }
}

}  // namespace orvane::lvx
