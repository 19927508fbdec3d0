#include "decode/modes/deblur_result_selection.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <utility>

#include "decode/modes/deblur_mode_loop.h"
#include "oned/characters/add_on_text.h"
#include "oned/results/add_on.h"
#include "pipeline/decoded_barcode.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovarray.h"
#include "platform/imaging/ov_transform.h"
#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

using matrixcore::Result;
using ResultRef = OVRef<Result>;
using Records = std::vector<DecodeResultImageRecord>;

bool IsEanUpc(const Result& result) { return (result.format & kEanUpcFormats) != 0; }
bool CarriesAddOn(const Result& result) { return IsEanUpc(result) && result.attachedObjects.size() == 2; }
bool IsAddOn(const Result& result) {
    constexpr size_t kLongestAddOn = 5;
    return (result.format & kAddOnFormats) && result.text.size() <= kLongestAddOn;
}
bool IsSureAddOn(const Result& result) {
    constexpr int kLeastConfidence = 50;
    return IsAddOn(result) && result.confidence > kLeastConfidence;
}

// What the records hold of an EAN/UPC code and its add-on. Null: not found.
struct Pair {
    DecodeResultImageRecord* code = nullptr;
    DecodeResultImageRecord* addOn = nullptr;
    DecodeResultImageRecord* whole = nullptr;  // a code that was read together with its add-on
};

Pair FindPair(Records& records) {
    Pair pair;
    for (DecodeResultImageRecord& record : records) {
        const Result& result = *record.result;
        if (CarriesAddOn(result)) {
            pair.whole = &record;
            return pair;
        }
        if (pair.code && pair.addOn) continue;
        if (IsSureAddOn(result)) {
            pair.addOn = &record;
        } else if (IsEanUpc(result)) {
            pair.code = &record;
        }
    }
    return pair;
}

// An add-on that was read alone and is surer than the one read with the code.
void ReplaceAddOn(Result& whole, const Result& addOn) {
    SetTextWithAddOn(whole, whole.attachedObjects[0]->text + kAddOnSeparator + addOn.text);
    SetTextWithAddOn(*whole.attachedObjects[1], addOn.text);
}

// What was hardly read together with its add-on is as sure as the same digits without it.
void TrustSurerReading(Result& whole, const Records& records) {
    const Result &code = *whole.attachedObjects[0], &addOn = *whole.attachedObjects[1];
    for (const DecodeResultImageRecord& record : records) {
        const Result& other = *record.result;
        if (!IsEanUpc(other) || other.text != code.text || other.confidence <= code.confidence) continue;
        whole.confidence = std::max(whole.confidence, JoinConfidences(other.confidence, addOn.confidence));
    }
}

void RemovePieces(Records& records) {
    std::erase_if(records, [](const DecodeResultImageRecord& record) {
        return IsAddOn(*record.result) || (IsEanUpc(*record.result) && record.result->attachedObjects.size() < 2);
    });
}

// The sixteen bars of a pharmacode pass for an add-on, which is dropped later for want of its code. The other way round
// any add-on gives a pharmacode, but a clear one is sure of itself.
void PutLoneAddOnBack(Records& records) {
    constexpr int kSureAddOn = 95;
    if (records.empty() || !IsAddOn(*records.front().result) || records.front().result->confidence >= kSureAddOn)
        return;
    const auto code = std::find_if(records.begin(), records.end(), [](const DecodeResultImageRecord& record) {
        return record.result->format == BF_PHARMACODE_ONE_TRACK;
    });
    if (code != records.end()) std::rotate(records.begin(), code, code + 1);
}

OVQuadPoints LocateResult(DecodeResultImageRecord& record) {
    double values[9];
    OVTransform::ConvertOperateMatToValue(*record.transform, values);
    auto info = MakeOVRefOfObject<OVRegionImageInfo>(record.image, values);
    return MakeOVRefOfObject<DecodeBarcodeObject>(info, record.result, false)->GetVertices();
}

// Joins an add-on to the code that it stands beside. Answers how far it reaches beyond the code; 0: not joined.
int AppendAddOn(DecodeResultImageRecord& code, DecodeResultImageRecord& addOn) {
    OVMatrix toCodeImage(*addOn.transform);
    if (!toCodeImage.Invert()) return 0;
    OVTransform::AddPrespectiveMatToOperateMat(toCodeImage, *code.transform);
    const OV_Quad codeQuad(LocateResult(code));
    const OV_Quad addOnQuad(OVTransform::CalOperatePts(LocateResult(addOn), &toCodeImage));
    if (codeQuad.CalcPointPositionRelation(addOnQuad.GetCentralPoint(), 1) != QPR_OUTSIDE) return 0;
    if (!StandsBehind(addOnQuad, addOn.result->text.size(), codeQuad)) return 0;

    Result& result = *code.result;
    result.setAttachedObjects({MakeOVRefOfObject<Result>(result), addOn.result});
    SetTextWithAddOn(result, result.text + kAddOnSeparator + addOn.result->text);
    constexpr int kModulesBetween = 7;
    result.setWidth(kModulesBetween * result.moduleSize + result.width + addOn.result->width);
    const float reach = codeQuad.GetEdges()[1].CalcDistanceToPoint(addOnQuad.GetEdges()[1].GetMidPoint());
    return MathUtils::truncate(std::abs(reach));
}

void WidenBySide(DecodeBarcodeObject& barcode, int distance) {
    OV_LineSegmentEnhanced side = barcode.GetEdges()[1];
    side.TranslateBasedOnDirection(LSTD_LEFT, distance);
    const OVQuadPoints& v = barcode.GetVertices();
    barcode.SetVertices({v[0], side.GetStartPoint(), side.GetEndPoint(), v[3]});
}

}  // namespace

void HandBackBestResult(DW_DeblurModes& wrapper, DP_DeblurModes& processor, Records& results) {
    std::stable_sort(results.begin(), results.end(),
                     [](const auto& a, const auto& b) { return a.result->confidence > b.result->confidence; });
    int reach = 0;
    const Pair pair = FindPair(results);
    if (pair.whole) {
        TrustSurerReading(*pair.whole->result, results);
        if (pair.addOn) ReplaceAddOn(*pair.whole->result, *pair.addOn->result);
        RemovePieces(results);
    } else if (pair.code && pair.addOn) {
        reach = AppendAddOn(*pair.code, *pair.addOn);
        // An add-on says nothing without its code.
        if (reach > 0 || IsAddOn(*results.front().result)) std::swap(results.front(), *pair.code);
    } else {
        PutLoneAddOnBack(results);
    }

    LocalizedBarcodeObject& zone = *wrapper.localizedBarcode;
    if (results.empty() || results.front().result->isDecodeInfoOnly()) {
        if (!wrapper.grayImageRecords.empty()) {
            zone.linearDeblurVerdict = wrapper.grayImageRecords.front().second.elementVerdict;
        }
    } else {
        zone.networkCheckState = NCS_CONFIRMED;
        const DecodeResultImageRecord& best = results.front();
        const OVRef<DecodeBarcodeObject> barcode =
            HandBackResult(wrapper, processor, best.result, best.image, best.transform);
        if (reach > 0) WidenBySide(*barcode, reach);
    }
    wrapper.grayImageRecords.clear();
}

}  // namespace orvane::lvx
