#include "main/lvx_main/entry/public/barcode_elements.h"

#include <utility>

#include "main/lvx_main/entry/module_exports.h"

namespace orvane::lvx {

CCandidateBarcodeZone::CCandidateBarcodeZone() : possibleFormats(0) {}
CCandidateBarcodeZone::CCandidateBarcodeZone(const CQuadrilateral& location, unsigned long long possibleFormats)
    : location(location), possibleFormats(possibleFormats) {}
CQuadrilateral CCandidateBarcodeZone::GetLocation() const { return location; }
void CCandidateBarcodeZone::SetLocation(const CQuadrilateral& location) { this->location = location; }
unsigned long long CCandidateBarcodeZone::GetPossibleFormats() const { return possibleFormats; }
void CCandidateBarcodeZone::SetPossibleFormats(unsigned long long possibleFormats) {
    this->possibleFormats = possibleFormats;
}

CDeformationResistedBarcode::CDeformationResistedBarcode() = default;

CDeformationResistedBarcode::CDeformationResistedBarcode(const CImageData* imageData, ReleaseImage releaseImage,
                                                         const CQuadrilateral& location, BarcodeFormat format)
    : imageData(imageData), location(location), format(format), releaseImage(releaseImage) {}

CDeformationResistedBarcode::CDeformationResistedBarcode(CDeformationResistedBarcode&& other) noexcept
    : CDeformationResistedBarcode(other.imageData, other.releaseImage, other.location, other.format) {
    other.imageData = nullptr;
    other.releaseImage = nullptr;
}

CDeformationResistedBarcode& CDeformationResistedBarcode::operator=(CDeformationResistedBarcode&& other) noexcept {
    if (this == &other) return *this;
    if (releaseImage) releaseImage(imageData);
    imageData = other.imageData;
    releaseImage = other.releaseImage;
    location = other.location;
    format = other.format;
    other.imageData = nullptr;
    other.releaseImage = nullptr;
    return *this;
}

CDeformationResistedBarcode::~CDeformationResistedBarcode() {
    if (releaseImage) releaseImage(imageData);
}

const CImageData* CDeformationResistedBarcode::GetImageData() const { return imageData; }

// The previous image stays the caller's to release.
void CDeformationResistedBarcode::SetImageData(const CImageData* imageData, ReleaseImage releaseImage) {
    this->imageData = imageData;
    this->releaseImage = releaseImage;
}

CQuadrilateral CDeformationResistedBarcode::GetLocation() const { return location; }
void CDeformationResistedBarcode::SetLocation(const CQuadrilateral& location) { this->location = location; }
BarcodeFormat CDeformationResistedBarcode::GetFormat() const { return format; }
void CDeformationResistedBarcode::SetFormat(BarcodeFormat format) { this->format = format; }

}  // namespace orvane::lvx
