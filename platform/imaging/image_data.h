#pragma once

#include <memory>

#include "platform/base/exported.h"
#include "platform/base/ovobjectbase.h"

namespace ORVANE_EXPORTED orvane {
namespace basic_structures {
enum ImagePixelFormat : int {
    IPF_GRAY_8 = 2,
    IPF_BINARY_8 = 13,
    IPF_BINARY_8_INVERTED = 15,
    IPF_BINARY_1 = 32,
    IPF_BGR_24,
    IPF_RGB_24,
    IPF_BGRA_32,
    IPF_RGBA_32,
    IPF_GRAY_16
};
class CImageTag {
public:
    virtual ~CImageTag();
    virtual int GetType() const = 0;
};  // 0 = file tag
class CFileImageTag : public CImageTag {
public:
    explicit CFileImageTag(int pageNumber);
    int GetType() const override;
    int GetPageNumber() const;

private:
    int mPageNumber;
};

class CImageData {
public:
    virtual ~CImageData();
    virtual const unsigned char* GetBytes() const = 0;
    virtual int GetWidth() const = 0;
    virtual int GetHeight() const = 0;
    virtual int GetStride() const = 0;
    virtual ImagePixelFormat GetImagePixelFormat() const = 0;
    virtual const CImageTag* GetImageTag() const;  // null unless set
};
class OVImageDataInner : public OVObjectBase, public CImageData {  // borrows the pixels
public:
    OVImageDataInner(const unsigned char* bytes, int width, int height, int stride, ImagePixelFormat format);
    const unsigned char* GetBytes() const override;
    int GetWidth() const override;
    int GetHeight() const override;
    int GetStride() const override;
    ImagePixelFormat GetImagePixelFormat() const override;
    const CImageTag* GetImageTag() const override;
    void SetImageTag(std::shared_ptr<const CImageTag> tag);

private:
    const unsigned char* mBytes;
    int mWidth, mHeight, mStride;
    ImagePixelFormat mFormat;
    std::shared_ptr<const CImageTag> mTag;
};
}  // namespace basic_structures

}  // namespace orvane
