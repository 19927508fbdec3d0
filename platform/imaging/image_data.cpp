#include "platform/imaging/image_data.h"

#include <utility>

namespace orvane::basic_structures {

CImageTag::~CImageTag() = default;

CFileImageTag::CFileImageTag(int pageNumber) : mPageNumber(pageNumber) {}
int CFileImageTag::GetType() const { return 0; }
int CFileImageTag::GetPageNumber() const { return mPageNumber; }

CImageData::~CImageData() = default;
const CImageTag* CImageData::GetImageTag() const { return nullptr; }

OVImageDataInner::OVImageDataInner(const unsigned char* bytes, int width, int height, int stride,
                                   ImagePixelFormat format)
    : mBytes(bytes), mWidth(width), mHeight(height), mStride(stride), mFormat(format) {}

const unsigned char* OVImageDataInner::GetBytes() const { return mBytes; }
int OVImageDataInner::GetWidth() const { return mWidth; }
int OVImageDataInner::GetHeight() const { return mHeight; }
int OVImageDataInner::GetStride() const { return mStride; }
ImagePixelFormat OVImageDataInner::GetImagePixelFormat() const { return mFormat; }
const CImageTag* OVImageDataInner::GetImageTag() const { return mTag.get(); }
void OVImageDataInner::SetImageTag(std::shared_ptr<const CImageTag> tag) { mTag = std::move(tag); }

}  // namespace orvane::basic_structures
