#include "pipeline/decoded_barcode.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "pipeline/code_area_helpers.h"
#include "pipeline/decoded_text.h"
#include "pipeline/region_comparison.h"
#include "pipeline/result_clarity.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ov_transform.h"
#include "settings/task_setting.h"

namespace orvane::lvx {
namespace {

constexpr uint8_t kNoCharacter = 10;
enum ExtendedResultType : int { kResultItself = 0, kAlternative = 1, kLinearWithoutText = 2 };

// Character sets by ECI value; 14 and 19 name none.
const char* GetCharsetName(int eci) {
    static constexpr std::array kNames{
        "IBM437",       "ISO-8859-1", "IBM437",     "ISO-8859-1",   "ISO-8859-2",   "ISO-8859-3",
        "ISO-8859-4",   "ISO-8859-5", "ISO-8859-6", "ISO-8859-7",   "ISO-8859-8",   "ISO-8859-9",
        "ISO-8859-10",  "TIS-620",    "",           "ISO-8859-13",  "ISO-8859-14",  "ISO-8859-15",
        "ISO-8859-16",  "",           "Shift_JIS",  "Windows-1250", "Windows-1251", "Windows-1252",
        "Windows-1256", "UTF-16BE",   "UTF-8",      "US-ASCII",     "Big5",         "GB2312",
        "EUC-KR",       "GBK",        "GB18030",    "UTF-16LE",     "UTF-32BE",     "UTF-32LE"};
    if (eci == 170) return "INVARIANT";
    if (eci == 899) return "8-bit binary data";
    return eci >= 0 && eci < int(kNames.size()) ? kNames[eci] : "";
}

OVRef<OVArray<unsigned char>> CopyBytes(const unsigned char* bytes, size_t count) {
    auto copy = MakeOVRefOfObject<OVArray<unsigned char>>(static_cast<std::ptrdiff_t>(count));
    std::copy_n(bytes, count, copy->data());
    return copy;
}

void SetCharacters(std::initializer_list<uint8_t> characters, unsigned char*& bytes, int& length) {
    length = static_cast<int>(
        std::count_if(characters.begin(), characters.end(), [](uint8_t c) { return c != 0 && c != kNoCharacter; }));
    bytes = length > 0 ? new unsigned char[length] : nullptr;
    std::copy_n(characters.begin(), length, bytes);
}

void SetLinearDetails(const matrixcore::Result& result, COneDCodeDetails& details) {
    SetCharacters({result.startChar}, details.startCharsBytes, details.startCharsBytesLength);
    SetCharacters({result.stopChar}, details.stopCharsBytes, details.stopCharsBytesLength);
    const int checkCount = result.checkChars[0] == kNoCharacter ? 0 : (result.checkChars[1] == kNoCharacter ? 1 : 2);
    details.checkDigitBytesLength = checkCount;
    details.checkDigitBytes = checkCount > 0 ? new unsigned char[checkCount] : nullptr;
    std::copy_n(result.checkChars, checkCount, details.checkDigitBytes);
    std::copy_n(result.patternRanges, 2, details.startPatternRange);
    std::copy_n(result.patternRanges + 2, 2, details.middlePatternRange);
    std::copy_n(result.patternRanges + 4, 2, details.endPatternRange);
}

OV_Quad MakeQuad(const std::vector<OVRef<matrixcore::ResultPoint>>& points) {
    OVQuadPoints corners{};
    for (size_t i = 0; i < std::min(corners.size(), points.size()); ++i) {
        if (points[i]) corners[i] = {MathUtils::truncate(points[i]->getX()), MathUtils::truncate(points[i]->getY())};
    }
    return OV_Quad(corners);
}

// A transform with perspective has another scale at every place.
float ScaleAlongCode(const OV_Quad& before, const OV_Quad& after) {
    const auto length = [](const OV_Quad& quad) {
        return quad.GetEdges()[0].GetRealLength() + quad.GetEdges()[2].GetRealLength();
    };
    const float lengthBefore = length(before);
    return lengthBefore > 0 ? length(after) / lengthBefore : 1;
}

std::string MakeText(const matrixcore::Result& result) {
    // Kanji and Hanzi characters are in sets of their own whatever the interpretation in force.
    std::string text =
        ConvertTextByECISegments(result.text, result.charsetRuns.empty() ? result.eciSegments : result.charsetRuns);
    std::erase(text, '\0');
    return text;
}

}  // namespace

int GetTrustedConfidence(const LVX_BarcodeReaderTaskSetting& task, uint64_t format) {
    return std::max(kLeastTrustedConfidence, task.FindFormatSpecification(format)->GetMinResultConfidence());
}

CBarcodeDetails* BarcodeResultPayload::SelectDetails() {
    details = nullptr;
    if (format & BF_ONED) {
        details = &oneD;
    } else if (format & BF_QR_CODE) {
        details = &qr;
    } else if (format & BF_PDF417) {
        details = &pdf417;
    } else if (format & BF_DATAMATRIX) {
        details = &dataMatrix;
    } else if (format & BF_AZTEC) {
        details = &aztec;
    }
    return details;
}

BarcodeResultPayload::BarcodeResultPayload(const BarcodeResultPayload& other) { *this = other; }

BarcodeResultPayload& BarcodeResultPayload::operator=(const BarcodeResultPayload& other) {
    if (this == &other) return *this;
    format = other.format;
    formatString = other.formatString;
    text = other.text;
    bytes = other.bytes ? CopyBytes(other.bytes->data(), other.bytes->size()) : nullptr;
    confidence = other.confidence;
    moduleSize = other.moduleSize;
    isDPM = other.isDPM;
    isMirrored = other.isMirrored;
    oneD = other.oneD;
    qr = other.qr;
    pdf417 = other.pdf417;
    dataMatrix = other.dataMatrix;
    aztec = other.aztec;
    SelectDetails();
    eciSegments = other.eciSegments;
    return *this;
}

BarcodeResultCommonInfo::BarcodeResultCommonInfo() { SetRegionType(ORT_DECODED_BARCODE); }

BarcodeResultCommonInfo::BarcodeResultCommonInfo(OVRef<OVRegionImageInfo>& regionInfo,
                                                 OVRef<matrixcore::Result>& result)
    : BarcodeResultCommonInfo() {
    InitOVRegionObject(regionInfo, MakeQuad(result->resultPoints));
    payload.format = result->format;
    if (payload.format) payload.formatString = GetBarcodeFormatName(BarcodeFormat(payload.format));
    for (const matrixcore::ECISegment& segment : result->eciSegments) {
        payload.eciSegments.push_back({segment.eci, GetCharsetName(segment.eci), segment.start, segment.length});
    }
    payload.text = MakeText(*result);
    payload.bytes = result->rawBytes;
    payload.confidence = result->confidence;
    SetRegionConfidence(result->confidence);
    payload.moduleSize = result->moduleSize;
    payload.isDPM = result->directPartMark;
    payload.isMirrored = result->mirroredSymbol;
    payload.SelectDetails();
    if (payload.details == &payload.oneD) SetLinearDetails(*result, payload.oneD);
    if (payload.details == &payload.qr) payload.qr = result->qrDetails;
    if (payload.details == &payload.pdf417) payload.pdf417 = result->pdf417Details;
    if (payload.details == &payload.dataMatrix) payload.dataMatrix = result->dataMatrixDetails;
    if (payload.details == &payload.aztec) payload.aztec = result->aztecDetails;
}

BarcodeResultCommonInfo::BarcodeResultCommonInfo(OVRef<OVSourceImageObject>& sourceImage,
                                                 const BarcodeResultCommonInfo* source, const OVMatrix* transform,
                                                 OVRef<OVRegionImageInfo>& regionInfo)
    : BarcodeResultCommonInfo() {
    SetSourceImageObject(sourceImage);
    InitOVRegionObject(regionInfo, OV_Quad(OVTransform::CalOperatePts(source->GetVertices(), transform)));
    payload = source->payload;
    SetRegionConfidence(payload.confidence);
    const float moduleSize = static_cast<float>(payload.moduleSize) * ScaleAlongCode(*source, *this);
    payload.moduleSize = std::max(1, static_cast<int>(std::round(moduleSize)));
}

int BarcodeResultCommonInfo::CheckDuplicateStatusWithRegionObject(const OVRegionObject& other, void*) {
    return CompareRegionsOfOnePlace(*this, other);
}

template <class Face>
CQuadrilateral DecodedBarcodeElement<Face>::GetLocation() const {
    return ConvertToQuadrilateral();
}
template <class Face>
orvane::intermediate_results::CRegionObjectElement* DecodedBarcodeElement<Face>::RetainCache() {
    return OVRegionObject::RetainCache();
}
template <class Face>
void DecodedBarcodeElement<Face>::ReleaseCache() {
    OVRegionObject::ReleaseCache();
}
template <class Face>
const CImageData* DecodedBarcodeElement<Face>::GetImageData() const {
    const OVRef<OVRegionImageInfo> info = GetRegionImageInfo();
    return info ? info->GetImage().get() : nullptr;  // the info keeps it
}
template <class Face>
BarcodeFormat DecodedBarcodeElement<Face>::GetFormat() const {
    return BarcodeFormat(payload.format);
}
template <class Face>
const char* DecodedBarcodeElement<Face>::GetFormatString() const {
    return payload.formatString.c_str();
}
template <class Face>
const char* DecodedBarcodeElement<Face>::GetText() const {
    return payload.text.c_str();
}
template <class Face>
const unsigned char* DecodedBarcodeElement<Face>::GetBytes() const {
    return payload.bytes ? payload.bytes->data() : nullptr;
}
template <class Face>
int DecodedBarcodeElement<Face>::GetBytesLength() const {
    return payload.bytes ? static_cast<int>(payload.bytes->size()) : 0;
}
template <class Face>
const CBarcodeDetails* DecodedBarcodeElement<Face>::GetDetails() const {
    return payload.details;
}
template <class Face>
bool DecodedBarcodeElement<Face>::IsDPM() const {
    return payload.isDPM;
}
template <class Face>
bool DecodedBarcodeElement<Face>::IsMirrored() const {
    return payload.isMirrored;
}
template <class Face>
int DecodedBarcodeElement<Face>::GetAngle() const {
    return GetEdges()[0].GetAngle(360);
}
template <class Face>
int DecodedBarcodeElement<Face>::GetModuleSize() const {
    return payload.moduleSize;
}
template <class Face>
int DecodedBarcodeElement<Face>::GetConfidence() const {
    return payload.confidence;
}
template <class Face>
void DecodedBarcodeElement<Face>::SetFormat(BarcodeFormat format) {
    payload.format = format;
    if (format) payload.formatString = GetBarcodeFormatName(format);
}
template <class Face>
void DecodedBarcodeElement<Face>::SetText(const char* text) {
    payload.text = text ? text : "";
}
template <class Face>
void DecodedBarcodeElement<Face>::SetBytes(const unsigned char* bytes, int length) {
    if (!bytes || length < 0) return;
    payload.bytes = length > 0 ? CopyBytes(bytes, length) : nullptr;  // copied first: they may be its own
}
template <class Face>
void DecodedBarcodeElement<Face>::SetConfidence(int confidence) {
    payload.confidence = confidence;
    SetRegionConfidence(confidence);
}
template <class Face>
int DecodedBarcodeElement<Face>::SetLocation(const CQuadrilateral& location) {
    return SetLocationWithQuadrilateral(location);
}
template <class Face>
int DecodedBarcodeElement<Face>::GetECISegmentsCount() const {
    return static_cast<int>(payload.eciSegments.size());
}
template <class Face>
const CECISegment* DecodedBarcodeElement<Face>::GetECISegment(int index) const {
    return index >= 0 && index < GetECISegmentsCount() ? &payload.eciSegments[index] : nullptr;
}

template class DecodedBarcodeElement<intermediate_results::CDecodedBarcodeElement>;
template class DecodedBarcodeElement<intermediate_results::CExtendedBarcodeResult>;

ExtendedDecodeBarcodeObject::ExtendedDecodeBarcodeObject(OVRef<OVRegionImageInfo>& regionInfo,
                                                         OVRef<matrixcore::Result>& result, int resultType)
    : DecodedBarcodeElement(regionInfo, result), resultType(resultType) {
    SetCRegionObjectElementPtr(this);
}

ExtendedDecodeBarcodeObject::ExtendedDecodeBarcodeObject(OVRef<OVSourceImageObject>& sourceImage,
                                                         OVRef<OVRegionImageInfo>& regionInfo,
                                                         const ExtendedDecodeBarcodeObject& source)
    : resultType(kLinearWithoutText),
      reservedValue(source.reservedValue),
      clarity(source.clarity),
      samplingImage(source.samplingImage) {
    CopyCommonInfo(sourceImage, regionInfo, source);
}

ExtendedDecodeBarcodeObject::ExtendedDecodeBarcodeObject(OVRef<OVSourceImageObject>& sourceImage,
                                                         OVRef<OVRegionImageInfo>& regionInfo,
                                                         const DecodeBarcodeObject& source, int resultType)
    : resultType(resultType) {
    CopyCommonInfo(sourceImage, regionInfo, source);
}

ExtendedDecodeBarcodeObject::ExtendedDecodeBarcodeObject(OVRef<OVSourceImageObject>& sourceImage,
                                                         const ExtendedDecodeBarcodeObject& source,
                                                         const OVMatrix* transform,
                                                         OVRef<OVRegionImageInfo>& regionInfo)
    : DecodedBarcodeElement(sourceImage, &source, transform, regionInfo),
      resultType(source.resultType),
      reservedValue(source.reservedValue),
      clarity(source.clarity),
      samplingImage(source.samplingImage) {
    SetCRegionObjectElementPtr(this);
}

ExtendedDecodeBarcodeObject::ExtendedDecodeBarcodeObject(const ExtendedDecodeBarcodeObject& other)
    : DecodedBarcodeElement(other),
      resultType(other.resultType),
      reservedValue(other.reservedValue),
      clarity(other.clarity),
      samplingImage(other.samplingImage ? MakeOVRefOfObject<OVMatrix>(*other.samplingImage) : nullptr) {
    SetCRegionObjectElementPtr(this);
}

// The quad stays as it is: both regions lie in one image.
void ExtendedDecodeBarcodeObject::CopyCommonInfo(OVRef<OVSourceImageObject>& sourceImage,
                                                 OVRef<OVRegionImageInfo>& regionInfo,
                                                 const BarcodeResultCommonInfo& source) {
    SetSourceImageObject(sourceImage);
    InitOVRegionObject(regionInfo, OV_Quad(source.GetVertices()));
    payload = source.payload;
    SetRegionConfidence(payload.confidence);
    SetCRegionObjectElementPtr(this);
}

orvane::intermediate_results::CRegionObjectElement* ExtendedDecodeBarcodeObject::Clone() const {
    return (new ExtendedDecodeBarcodeObject(*this))->RetainCache();
}

DecodeBarcodeObject::DecodeBarcodeObject() : isFactoryMade(true) {
    SetConfidence(100);
    SetCRegionObjectElementPtr(this);
}

DecodeBarcodeObject::DecodeBarcodeObject(OVRef<OVRegionImageInfo>& regionInfo, OVRef<matrixcore::Result>& result,
                                         bool computeClarity)
    : DecodedBarcodeElement(regionInfo, result),
      resultOrderValue(result->resultOrderValue),
      resultFieldSet(result->rowRange[1] >= 0),
      occurrenceCount(result->occurrenceCount),
      resultFlag(result->decoderFlag) {
    SetCRegionObjectElementPtr(this);
    const bool isLinearWithoutText = payload.text.empty() && (payload.format & BF_ONED);
    auto own = MakeOVRefOfObject<ExtendedDecodeBarcodeObject>(regionInfo, result,
                                                              isLinearWithoutText ? kLinearWithoutText : kResultItself);
    if (result->moduleMatrix) {
        own->samplingImage = ModuleMatrixToImage(result->moduleMatrix, 1);
        if (computeClarity) {
            own->clarity = CalcResultClarity(*result, regionInfo ? regionInfo->GetImage() : nullptr, *this);
        }
    }
    extendedResults.push_back(own);
    for (OVRef<matrixcore::Result>& alternative : result->attachedObjects) {
        if (!alternative) continue;
        extendedResults.push_back(
            MakeOVRefOfObject<ExtendedDecodeBarcodeObject>(regionInfo, alternative, kAlternative));
    }
}

DecodeBarcodeObject::DecodeBarcodeObject(OVRef<OVSourceImageObject>& sourceImage, const DecodeBarcodeObject* source,
                                         const OVMatrix* transform, OVRef<OVRegionImageInfo>& regionInfo)
    : DecodedBarcodeElement(sourceImage, source, transform, regionInfo),
      isFactoryMade(source->isFactoryMade),
      resultOrderValue(source->resultOrderValue),
      resultFieldSet(source->resultFieldSet),
      occurrenceCount(source->occurrenceCount),
      resultFlag(source->resultFlag) {
    SetCRegionObjectElementPtr(this);
    for (const OVRef<ExtendedDecodeBarcodeObject>& extended : source->extendedResults) {
        extendedResults.push_back(
            MakeOVRefOfObject<ExtendedDecodeBarcodeObject>(sourceImage, *extended, transform, regionInfo));
    }
    SetReferenceRegion(source->GetReferenceRegion());
}

DecodeBarcodeObject::DecodeBarcodeObject(const DecodeBarcodeObject& other)
    : DecodedBarcodeElement(other),
      isFactoryMade(other.isFactoryMade),
      resultOrderValue(other.resultOrderValue),
      resultFieldSet(other.resultFieldSet),
      occurrenceCount(other.occurrenceCount),
      resultFlag(other.resultFlag),
      isValidated(other.isValidated) {
    SetCRegionObjectElementPtr(this);
    for (const OVRef<ExtendedDecodeBarcodeObject>& extended : other.extendedResults) {
        extendedResults.push_back(MakeOVRefOfObject<ExtendedDecodeBarcodeObject>(*extended));
    }
}

const orvane::intermediate_results::CRegionObjectElement* DecodeBarcodeObject::GetReferencedElement() const {
    return ConvertReferenceRegionToElement();
}

orvane::intermediate_results::CRegionObjectElement* DecodeBarcodeObject::Clone() const {
    return (new DecodeBarcodeObject(*this))->RetainCache();
}

const intermediate_results::CExtendedBarcodeResult* DecodeBarcodeObject::GetExtendedBarcodeResult(int index) const {
    return index >= 0 && index < GetExtendedBarcodeResultsCount() ? extendedResults[index].get() : nullptr;
}

intermediate_results::CDecodedBarcodeElement* CBarcodeReaderModule::CreateDecodedBarcodeElement() {
    auto* object = new DecodeBarcodeObject;
    object->RetainCache();
    return object;
}

}  // namespace orvane::lvx
