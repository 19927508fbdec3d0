#include "main/lvx_main/entry/goods_code_check.h"

#include <algorithm>

#include "main/lvx_main/entry/add_on_join.h"
#include "oned/add_on_text.h"
#include "oned/direct_scan_decoders.h"
#include "oned/goods_code_view.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ov_transform.h"
#include "platform/imaging/sections/section_processor.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

OVRef<matrixcore::Result> MakeResult(uint64_t format, const std::string& text, const OVQuadPoints& corners,
                                     int moduleSize) {
    std::vector<OVRef<matrixcore::ResultPoint>> points;
    for (const OVPoint_<int>& corner : corners) {
        points.push_back(MakeOVRefOfObject<matrixcore::ResultPoint>(corner.x, corner.y));
    }
    return MakeOVRefOfObject<matrixcore::Result>(text, MakeBytesWithoutSeparator(text), matrixcore::Result::Bytes(),
                                                 points, format, moduleSize);
}

OVRef<DecodeBarcodeObject> MakeAddOn(const DecodeBarcodeObject& code, const GoodsCodeView& view) {
    constexpr size_t kTwoDigits = 2;
    const uint64_t format = view.addOnText.size() == kTwoDigits ? BF_TWO_DIGIT_ADD_ON : BF_FIVE_DIGIT_ADD_ON;
    auto result = MakeResult(format, view.addOnText, view.addOnCorners, code.payload.moduleSize);
    OVRef<OVRegionImageInfo> info = code.GetRegionImageInfo();
    return MakeOVRefOfObject<DecodeBarcodeObject>(info, result, false);
}

// The result of a code without add-on. An EAN-13 that begins with 0 is a UPC-A, if the task wants those.
void SetCode(DecodeBarcodeObject& code, const GoodsCodeView& view, uint64_t wanted) {
    constexpr int kResultItself = 0;
    const auto named = MakeResult(code.payload.format, view.text, view.corners, code.payload.moduleSize);
    NameEanAsWanted(*named, wanted);
    code.SetFormat(BarcodeFormat(named->format));
    code.SetVertices(view.corners);
    code.SetEdges();
    code.payload.text = named->text;
    code.SetBytesRef(MakeBytesWithoutSeparator(named->text));
    OVRef<OVSourceImageObject> source = code.GetSourceImageObject();
    OVRef<OVRegionImageInfo> info = code.GetRegionImageInfo();
    code.extendedResults = {MakeOVRefOfObject<ExtendedDecodeBarcodeObject>(source, info, code, kResultItself)};
}

// `isRead`: whether the region is the place of a code that was read, and not only a likely one.
std::optional<GoodsCodeView> ViewPlaceOf(const OVRegionObject& region, uint64_t formats, bool isRead) {
    const OVRef<OVSourceImageObject> source = region.GetSourceImageObject();
    const OVRef<OVRegionImageInfo> info = region.GetRegionImageInfo();
    if (!source || !info || !source->GetImageData()) return {};
    const OVMatrix& picture = *source->GetImageData();
    const OVRef<OVMatrix> toRegion = OVTransform::CreateOperateMatFromValue(info->GetTransformMatrix());
    if (isRead) {
        if (auto view = ViewGoodsCode(picture, *toRegion, region, formats)) return view;
    }
    const std::optional<OV_Quad> place = FindGoodsCodeAround(picture, *toRegion, region, formats);
    return place ? ViewGoodsCode(picture, *toRegion, *place, formats) : std::nullopt;
}

void TakeOver(const GoodsCodeView& view, DecodeBarcodeObject& code, const LVX_BarcodeReaderTaskSetting& task) {
    constexpr int kConfirmedConfidence = 70;
    const bool withAddOn = task.FindFormatSpecification(kEanUpcFormats)->enableAddOnCode > 0;
    code.SetConfidence(std::max(code.GetConfidence(), kConfirmedConfidence));
    const bool hasAddOn = code.payload.text.starts_with(view.text + kAddOnSeparator);
    if (hasAddOn && view.addOnText.empty()) return;  // read where no row is whole
    SetCode(code, view, task.GetBarcodeFormatIds());
    if (!withAddOn || view.addOnText.empty()) return;
    const OVQuadPoints &corners = view.corners, &addOnCorners = view.addOnCorners;
    JoinAddOn(code, *MakeAddOn(code, view), OV_Quad(corners[0], addOnCorners[1], addOnCorners[2], corners[3]));
}

}  // namespace

void CheckGoodsCode(DecodeBarcodeObject& code, const LVX_BarcodeReaderTaskSetting& task) {
    if (code.extendedResults.empty()) return;
    if (const auto view = ViewPlaceOf(code, code.payload.format, true)) TakeOver(*view, code, task);
}

OVRef<DecodeBarcodeObject> FindGoodsCode(const LocalizedBarcodeObject& zone, const LVX_BarcodeReaderTaskSetting& task) {
    const uint64_t wanted = task.GetBarcodeFormatIds() & kEanUpcFormats;
    if (!wanted || !zone.formats.HasAnyFormat(BFG_LINEAR | BFG_DATABAR)) return {};
    // A UPC-A is an EAN-13 that begins with 0.
    const uint64_t formats = wanted & BF_UPC_A ? (wanted | BF_EAN_13) & ~uint64_t(BF_UPC_A) : wanted;
    const std::optional<GoodsCodeView> view = ViewPlaceOf(zone, formats, false);
    if (!view) return {};

    const double length = view->corners[0].DistanceTo(view->corners[1]);
    auto result =
        MakeResult(view->format, view->text, view->corners, std::max(MathUtils::round(length / view->modules), 1));
    result->setConfidence(0);
    OVRef<OVRegionImageInfo> info = zone.GetRegionImageInfo();
    auto code = MakeOVRefOfObject<DecodeBarcodeObject>(info, result, false);
    code->SetSourceImageObject(zone.GetSourceImageObject());
    TakeOver(*view, *code, task);
    return code;
}

void CheckGoodsCodes(const SectionOutputStruct& output, const LVX_BarcodeReaderTaskSetting& task) {
    for (const OVRef<OVRegionObject>& region : output.GetSectionResults(OST_DECODING)) {
        auto* code = dynamic_cast<DecodeBarcodeObject*>(region.get());
        if (code && !code->isFactoryMade && (code->payload.format & kEanUpcFormats)) CheckGoodsCode(*code, task);
    }
}

}  // namespace orvane::lvx
