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

void Place(OVRegionObject& object, const OVQuadPoints& corners) {
    object.SetVertices(corners);
    object.SetEdges();
}

// The code's own result stands second once an add-on was joined.
void SeparateFromAddOn(DecodeBarcodeObject& code, const std::string& main) {
    if (main.size() == code.payload.text.size()) return;
    code.payload.text = main;
    code.SetBytesRef(MakeBytesWithoutSeparator(main));
    if (code.extendedResults.size() > 1) code.extendedResults = {code.extendedResults[1]};
    code.extendedResults.front()->resultType = 0;
}

}  // namespace

bool CheckGoodsCode(DecodeBarcodeObject& code, const LVX_BarcodeReaderTaskSetting& task) {
    const bool withAddOn = task.FindFormatSpecification(kEanUpcFormats)->enableAddOnCode > 0;
    const OVRef<OVSourceImageObject> source = code.GetSourceImageObject();
    const OVRef<OVRegionImageInfo> info = code.GetRegionImageInfo();
    if (!source || !info || !source->GetImageData() || code.extendedResults.empty()) return true;
    const size_t separator = code.payload.text.find(kAddOnSeparator);
    const std::string main = code.payload.text.substr(0, separator);
    const std::optional<GoodsCodeView> view =
        ViewGoodsCode(*source->GetImageData(), *OVTransform::CreateOperateMatFromValue(info->GetTransformMatrix()),
                      code, code.payload.format, main, withAddOn);
    if (!view) return true;
    if (view->digits == GoodsCodeView::Digits::kOthers) return false;
    if (view->digits == GoodsCodeView::Digits::kConfirmed) {
        constexpr int kConfirmedConfidence = 70;
        code.SetConfidence(std::max(code.GetConfidence(), kConfirmedConfidence));
    }

    SeparateFromAddOn(code, main);
    Place(code, view->corners);
    Place(*code.extendedResults.front(), view->corners);
    if (!view->addOnText.empty()) JoinAddOn(code, *MakeAddOn(code, *view));
    return true;
}

void CheckGoodsCodes(SectionOutputStruct& output, const LVX_BarcodeReaderTaskSetting& task) {
    std::vector<OVRef<OVRegionObject>> results = output.GetSectionResults(OST_DECODING);
    const size_t count = results.size();
    std::erase_if(results, [&task](const OVRef<OVRegionObject>& region) {
        auto* code = dynamic_cast<DecodeBarcodeObject*>(region.get());
        return code && !code->isFactoryMade && (code->payload.format & kEanUpcFormats) && !CheckGoodsCode(*code, task);
    });
    if (results.size() != count) output.SetSectionResults(OST_DECODING, results);
}

}  // namespace orvane::lvx
