/*
 * Opens an image file by path and picks the decoder from its first bytes. Open measures the file,
 * rewinds it and passes the handle to OpenByKind, whose result then has to pass a limit on the
 * pixels of all its pages.
 */
#include "platform/imaging/files/image_file.h"

#include <cstring>

#include "platform/base/errorcodes.h"
#include "platform/imaging/image_limits.h"

namespace orvane {
namespace {

constexpr size_t kSignatureLength = 8;

bool StartsWith(const uint8_t* bytes, const char* signature, size_t length) {
    // Compares by length, since some signatures contain zero bytes.
    return std::memcmp(bytes, signature, length) == 0;
}

bool IsTiff(const uint8_t* bytes) {  // classic or with 64-bit offsets
    // After II the number 42 (`*`) or 43 (`+`) has its low byte first, after MM its high byte.
    return StartsWith(bytes, "II*\0", 4) || StartsWith(bytes, "MM\0*", 4) || StartsWith(bytes, "II+\0", 4) ||
           StartsWith(bytes, "MM\0+", 4);
}

std::unique_ptr<ImageFile> OpenByKind(FileHandle file, const uint8_t* start, int64_t size) {
    if (StartsWith(start, "\x89PNG\r\n\x1a\n", 8)) return OpenPngFile(std::move(file), size);
    if (StartsWith(start, "\xff\xd8\xff", 3)) return OpenJpegFile(std::move(file), size);
    if (StartsWith(start, "BM", 2)) return OpenBmpFile(std::move(file), size);
    if (start[0] == 'P' && start[1] >= '1' && start[1] <= '6') return OpenPnmFile(std::move(file), size);
    if (IsTiff(start)) return OpenTiffFile(std::move(file), size);
    return nullptr;
}

}  // namespace

std::unique_ptr<ImageFile> ImageFile::Open(const char* path, int& errorCode) {
    // Stands for every early return below, an unknown kind included.
    errorCode = EC_FILE_NOT_OPENED;
    FileHandle file(std::fopen(path, "rbe"));
    uint8_t start[kSignatureLength] = {};
    if (!file || std::fread(start, 1, sizeof start, file.get()) < 3 || std::fseek(file.get(), 0, SEEK_END) != 0) {
        return nullptr;
    }
    const int64_t size = std::ftell(file.get());
    if (size <= 0 || std::fseek(file.get(), 0, SEEK_SET) != 0) return nullptr;

    std::unique_ptr<ImageFile> image = OpenByKind(std::move(file), start, size);
    if (!image) return nullptr;
    // The allowance grows with the file size; an image above it is destroyed on return.
    errorCode = image->CountPixels() > kMaxPixelsOfPages + kMaxPagePixelsPerByte * size ? EC_PAGES_TOO_LARGE : EC_OK;
    return errorCode == EC_OK ? std::move(image) : nullptr;
}

}  // namespace orvane
