/*
 * Keeps pixels as a pointer, a row step and a shared buffer, so that several matrices can look at
 * one picture. Regions and OpenCV headers share pixels, whereas copying a matrix makes a packed
 * buffer of its own and moving one hands the buffer over. Import from other pixel formats checks
 * format, size and stride first and then converts row by row into a new matrix, which replaces the
 * old one only at the end. A refused size gives an empty matrix, so callers test for that; running
 * out of memory throws.
 */
#include "platform/imaging/ov_matrix.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <new>
#include <opencv2/imgproc.hpp>
#include <utility>

#include "platform/base/errorcodes.h"
#include "platform/base/transform.h"
#include "platform/imaging/image_limits.h"
#include "platform/imaging/ov_matrix_cv.h"

namespace orvane {
using namespace basic_structures;

namespace {

// Matrix types are used directly as OpenCV type codes, here and in the conversions to cv::Mat.
size_t ElementSize(int type) { return CV_ELEM_SIZE(type); }

// Above this size the system hands out cleared pages, which cost nothing until they are written.
constexpr size_t kSmallBuffer = 1 << 16;

std::shared_ptr<void> MakeZeroedBuffer(size_t bytes) {
    // The size is rounded up to whole doubles, so 10 bytes take two of them. This aligns the
    // buffer for k64F elements, and make_shared sets them to zero.
    if (bytes <= kSmallBuffer) return std::make_shared<double[]>((bytes + sizeof(double) - 1) / sizeof(double));
    void* memory = std::calloc(bytes, 1);
    if (!memory) throw std::bad_alloc();
    return std::shared_ptr<void>(memory, std::free);
}

// The parameters are 64 bits wide so that the product of two int sizes can't overflow before it is
// compared.
bool IsSizeAllowed(int64_t rows, int64_t columns) {
    return rows > 0 && columns > 0 && rows * columns <= kMaxImagePixels;
}

// The bytes a source row needs at least, and the type of the matrix it is converted to. The two
// can differ: a 32-bit pixel takes 4 bytes in the source and 3 in the matrix.
struct PixelLayout {
    int64_t bytesPerRow;
    int type;
};

bool GetPixelLayout(ImagePixelFormat format, int64_t width, PixelLayout& layout) {
    switch (format) {
        case IPF_GRAY_8:
        case IPF_BINARY_8:
        case IPF_BINARY_8_INVERTED:
            layout = {width, OVMatrix::k8U};
            return true;
        case IPF_BINARY_1:
            // Eight pixels share a byte and a started byte counts in full: 9 pixels need 2 bytes.
            layout = {(width + 7) / 8, OVMatrix::k8U};
            return true;
        case IPF_GRAY_16:
            layout = {width * 2, OVMatrix::k8U};
            return true;
        case IPF_BGR_24:
        case IPF_RGB_24:
            layout = {width * 3, OVMatrix::k8UC3};
            return true;
        case IPF_BGRA_32:
        case IPF_RGBA_32:
            layout = {width * 4, OVMatrix::k8UC3};
            return true;
    }
    return false;
}

void CopyColours(const uint8_t* source, uint8_t* target, int width, int bytesPerPixel, bool redFirst) {
    // Blue and red are at 0 and 2 in either order, so the red index is 2 - blue. A fourth byte is
    // stepped over.
    const int blue = redFirst ? 2 : 0;
    for (int x = 0; x < width; ++x, source += bytesPerPixel, target += 3) {
        target[0] = source[blue];
        target[1] = source[1];
        target[2] = source[2 - blue];
    }
}

// Handles the same formats as GetPixelLayout, which callers ask first. A format added only there
// would be accepted but leave the rows black.
void ConvertRow(ImagePixelFormat format, const uint8_t* source, uint8_t* target, int width) {
    switch (format) {
        case IPF_GRAY_8:
        case IPF_BINARY_8:
            std::memcpy(target, source, width);
            break;
        case IPF_BINARY_8_INVERTED:
            for (int x = 0; x < width; ++x) target[x] = 255 - source[x];
            break;
        case IPF_BINARY_1:
            // The leftmost pixel is the highest bit: pixel 10 is in byte 1 under the mask 0x80 >>
            // 2 = 0x20.
            for (int x = 0; x < width; ++x) target[x] = (source[x >> 3] & (0x80 >> (x & 7))) ? 255 : 0;
            break;
        case IPF_GRAY_16:  // the host's byte order
            for (int x = 0; x < width; ++x) {
                uint16_t value;
                // Copied because the source may not be aligned for 16-bit reads. Only the high
                // byte is kept, so 0x12FF becomes 0x12.
                std::memcpy(&value, source + 2 * static_cast<size_t>(x), sizeof value);
                target[x] = value >> 8;
            }
            break;
        case IPF_BGR_24:
            std::memcpy(target, source, 3 * static_cast<size_t>(width));
            break;
        case IPF_RGB_24:
            CopyColours(source, target, width, 3, true);
            break;
        case IPF_BGRA_32:
            CopyColours(source, target, width, 4, false);
            break;
        case IPF_RGBA_32:
            CopyColours(source, target, width, 4, true);
            break;
    }
}

}  // namespace

OVMatrix::OVMatrix(int rows, int columns, int type) {
    if (!IsSizeAllowed(rows, columns)) return;
    mStep = columns * ElementSize(type);
    mBuffer = MakeZeroedBuffer(rows * mStep);
    mPixels = static_cast<unsigned char*>(mBuffer.get());
    mRows = rows;
    mColumns = columns;
    mType = type;
}

OVMatrix::OVMatrix(int rows, int columns, int type, double value, bool fill) : OVMatrix(rows, columns, type) {
    // The buffer is already zero, so only other values need writing.
    if (fill && value != 0 && !empty()) AsMat(*this).setTo(cv::Scalar::all(value));
}

OVMatrix::OVMatrix(const OVMatrix& source, const OVRect_<int>& region, bool copy) {
    // The region is cut to the source: x = -5 with width 20 leaves columns 0 to 14. The sums are
    // 64 bits wide because x + width may overflow an int. Without any overlap the matrix stays
    // empty.
    const int64_t left = std::max<int64_t>(region.x, 0), top = std::max<int64_t>(region.y, 0);
    const int64_t right = std::min<int64_t>(int64_t{region.x} + region.width, source.mColumns);
    const int64_t bottom = std::min<int64_t>(int64_t{region.y} + region.height, source.mRows);
    if (left >= right || top >= bottom) return;

    // The view holds the source's buffer, so it may outlive the source matrix, and writing through
    // it changes the source's pixels. It keeps the source's step, since its rows lie that far
    // apart.
    OVMatrix view = OnBuffer(source.mBuffer, source.mPixels + top * source.mStep + left * source.GetElementSize(),
                             bottom - top, right - left, source.mType, source.mStep);
    view.mPixelFormat = source.mPixelFormat;
    view.mTag = source.mTag;
    *this = copy ? view.Clone() : std::move(view);
}

OVMatrix::OVMatrix(const OVMatrix& other)
    : OVObjectBase(other), CImageData(other), mPixelFormat(other.mPixelFormat), mTag(other.mTag) {
    if (other.empty()) return;
    mType = other.mType;
    mRows = other.mRows;
    mColumns = other.mColumns;
    // Needs mType from above. The copy's rows are packed, even if the other matrix is a view with
    // gaps between its rows.
    mStep = mColumns * GetElementSize();
    const size_t bytes = mRows * mStep;
    if (bytes <= kSmallBuffer) {
        mBuffer = MakeZeroedBuffer(bytes);
    } else {
        // This memory isn't cleared, because the copy below overwrites every byte.
        mBuffer = std::shared_ptr<void>(::operator new(bytes), [](void* memory) { ::operator delete(memory); });
    }
    mPixels = static_cast<unsigned char*>(mBuffer.get());
    // Equal steps mean that the source is packed too and can be copied at once. A view 10 bytes
    // wide in rows of 100 has to go row by row, or its gaps would be copied as pixels.
    if (other.mStep == mStep) {
        std::memcpy(mPixels, other.mPixels, bytes);
    } else {
        for (int row = 0; row < mRows; ++row) std::memcpy(ptr(row), other.ptr(row), mStep);
    }
}

OVMatrix::OVMatrix(OVMatrix&& other) noexcept { *this = std::move(other); }

// Leaves the other matrix empty and of type k8U, ready for reuse. The base class parts of both
// objects stay as they are.
OVMatrix& OVMatrix::operator=(OVMatrix&& other) noexcept {
    if (this == &other) return *this;
    mBuffer = std::exchange(other.mBuffer, nullptr);
    mPixels = std::exchange(other.mPixels, nullptr);
    mStep = std::exchange(other.mStep, 0);
    mRows = std::exchange(other.mRows, 0);
    mColumns = std::exchange(other.mColumns, 0);
    mType = std::exchange(other.mType, k8U);
    mPixelFormat = std::exchange(other.mPixelFormat, 0);
    mTag = std::exchange(other.mTag, nullptr);
    return *this;
}

// The caller answers for the step and for the pixels lying inside the buffer. With a null buffer
// nothing is owned, and the memory must outlive the matrix and its views.
OVMatrix OVMatrix::OnBuffer(std::shared_ptr<void> buffer, unsigned char* pixels, int rows, int columns, int type,
                            size_t step) {
    OVMatrix matrix;
    if (!pixels || rows < 1 || columns < 1) return matrix;
    matrix.mBuffer = std::move(buffer);
    matrix.mPixels = pixels;
    matrix.mRows = rows;
    matrix.mColumns = columns;
    matrix.mType = type;
    matrix.mStep = step;
    return matrix;
}

size_t OVMatrix::GetElementSize() const { return ElementSize(mType); }

OVMatrix OVMatrix::Clone() const { return OVMatrix(*this); }

// The clone is complete before the destination changes, so the destination may share these pixels.
// It is given a new buffer; other views of its old one see no change.
void OVMatrix::CopyTo(OVMatrix& destination) const { destination = Clone(); }

// Takes packed pixels without owning them. A negative column count is raised to 0 before it is
// multiplied as an unsigned size, and OnBuffer then returns an empty matrix.
void OVMatrix::SetMat(void* data, int rows, int columns, int type) {
    *this = OnBuffer(nullptr, static_cast<unsigned char*>(data), rows, columns, type,
                     std::max(columns, 0) * ElementSize(type));
}

bool OVMatrix::Invert() {
    if (mType != k64F || mColumns != 3 || (mRows != 2 && mRows != 3)) return false;
    // A 2 x 3 matrix has no third row, so that row comes from a default Transform. The pixels are
    // overwritten only once an inverse exists.
    Transform::Values values = Transform().GetValues();
    for (int row = 0; row < mRows; ++row) std::copy_n(ptr<double>(row), 3, values.data() + 3 * row);
    const std::optional<Transform> inverse = Transform(values).Inverse();
    if (!inverse) return false;
    for (int row = 0; row < mRows; ++row) std::copy_n(inverse->GetValues().data() + 3 * row, 3, ptr<double>(row));
    return true;
}

bool OVMatrix::IsBinary() const {
    if (mType != k8U || empty()) return false;
    for (int row = 0; row < mRows; ++row) {
        const uint8_t* pixels = ptr(row);
        uint8_t bits = 0;  // 255 turns into 0, and 0 into 1
        // Other values keep a higher bit after adding 1, such as 7 turning into 8, so the
        // collected bits exceed 1 as soon as a row holds one of them.
        for (int x = 0; x < mColumns; ++x) bits |= static_cast<uint8_t>(pixels[x] + 1);
        if (bits > 1) return false;
    }
    return true;
}

void OVMatrix::ConvertToNormalize(OVMatrix& destination, int type, double factor) const {
    if (empty()) return;
    const bool toFloat = CV_MAT_DEPTH(type) >= CV_32F, fromFloat = CV_MAT_DEPTH(mType) >= CV_32F;
    // A factor of 0 picks the scale by type: bytes go to the range 0 to 1 and back, so 51 becomes
    // 0.2. Between two integer or two floating types values keep their size.
    if (factor == 0) factor = toFloat == fromFloat ? 1.0 : toFloat ? 1.0 / 255 : 255.0;
    cv::Mat converted;
    // The result is built separately, so the destination may be this matrix, and it stays
    // unchanged if OpenCV fails.
    if (GuardCv([&] { AsMat(*this).convertTo(converted, CV_MAT_DEPTH(type), factor); }))
        destination = FromMat(converted);
}

int OVMatrix::GetMatrixByCImageData(const CImageData& image) {
    const unsigned char* bytes = image.GetBytes();
    if (!bytes) return EC_NULL_ARGUMENT;
    const int width = image.GetWidth(), height = image.GetHeight(), stride = image.GetStride();
    const ImagePixelFormat format = image.GetImagePixelFormat();
    PixelLayout layout;
    if (!GetPixelLayout(format, width, layout)) return EC_PIXEL_FORMAT_INVALID;
    // Stride is compared with the bytes a row really needs, which also refuses negative strides.
    // Without this the conversion would read past the end of a row.
    if (width < 1 || height < 1 || width > kMaxImageSide || height > kMaxImageSide || !IsSizeAllowed(height, width) ||
        stride < layout.bytesPerRow) {
        return EC_VALUE_INVALID;
    }

    // The source may be this very matrix, so it must stay intact until all rows are converted. The
    // new matrix has no pixel format or tag set, and so neither has this one afterwards.
    OVMatrix converted(height, width, layout.type);
    for (int row = 0; row < height; ++row) {
        ConvertRow(format, bytes + static_cast<size_t>(row) * stride, converted.ptr(row), width);
    }
    *this = std::move(converted);
    return EC_OK;
}

int OVMatrix::UpdateDataByCImageData(const CImageData* image) {
    return image ? GetMatrixByCImageData(*image) : static_cast<int>(EC_NULL_ARGUMENT);
}

const unsigned char* OVMatrix::GetBytes() const { return mPixels; }
int OVMatrix::GetWidth() const { return mColumns; }
int OVMatrix::GetHeight() const { return mRows; }
int OVMatrix::GetStride() const { return static_cast<int>(mStep); }

// A format set explicitly wins, with 0 meaning none. Setting one only changes this label and
// converts no pixels.
ImagePixelFormat OVMatrix::GetImagePixelFormat() const {
    if (mPixelFormat) return static_cast<ImagePixelFormat>(mPixelFormat);
    return channels() == 3 ? IPF_BGR_24 : IPF_GRAY_8;
}

const CImageTag* OVMatrix::GetImageTag() const { return mTag.get(); }
void OVMatrix::SetPixelFormat(ImagePixelFormat format) { mPixelFormat = format; }
void OVMatrix::SetImageTag(std::shared_ptr<const CImageTag> tag) { mTag = std::move(tag); }

// The header points at the matrix's pixels without keeping them alive, so it must not be used
// after the matrix is gone.
cv::Mat AsMat(OVMatrix& matrix) {
    if (matrix.empty()) return cv::Mat();
    return cv::Mat(matrix.GetRows(), matrix.GetCols(), matrix.type(), matrix.ptr(0), matrix.GetStep());
}

// The cast only serves to share the code above; the pixels must not be written through the result.
const cv::Mat AsMat(const OVMatrix& matrix) { return AsMat(const_cast<OVMatrix&>(matrix)); }

OVMatrix FromMat(const cv::Mat& mat) {
    if (mat.empty() || mat.dims != 2) return OVMatrix();
    // A cv::Mat copied to the heap serves as the buffer: its reference count keeps the pixels
    // alive and nothing is copied. The step is taken over because the mat may be a part of a
    // larger one.
    return OVMatrix::OnBuffer(std::make_shared<cv::Mat>(mat), mat.data, mat.rows, mat.cols, mat.type(), mat.step[0]);
}

}  // namespace orvane
