#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>

#include "platform/base/exported.h"
#include "platform/imaging/files/image_page.h"

namespace ORVANE_EXPORTED orvane {
struct CloseFile {
    void operator()(std::FILE* file) const { std::fclose(file); }
};
using FileHandle = std::unique_ptr<std::FILE, CloseFile>;

// Files that end early are read too when an eighth of the picture can be there: a few bytes can't ask for a large one.
constexpr int64_t kRoomForMissing = 8;

// An opened image file. Its kind is told by its first bytes, never by its name.
class ImageFile {
public:
    // Null with an error code when it can't be read, is no image that we know, or promises more than it can hold.
    static std::unique_ptr<ImageFile> Open(const char* path, int& errorCode);

    virtual ~ImageFile() = default;
    virtual int GetPageCount() const { return 1; }
    virtual int64_t CountPixels() { return 0; }  // of all pages, when there are several
    // Fills the page with the pixels as they are stored, or with what came of them. Orientation: 1 to 8 as in EXIF.
    virtual bool DecodePage(int index, ImagePage& page, int& orientation) = 0;
};

// Each takes over a file that is known to be of its kind; `size` in bytes.
std::unique_ptr<ImageFile> OpenPngFile(FileHandle file, int64_t size);
std::unique_ptr<ImageFile> OpenJpegFile(FileHandle file, int64_t size);
std::unique_ptr<ImageFile> OpenBmpFile(FileHandle file, int64_t size);
std::unique_ptr<ImageFile> OpenPnmFile(FileHandle file, int64_t size);
std::unique_ptr<ImageFile> OpenTiffFile(FileHandle file, int64_t size);

// Orientation in a block of EXIF data that starts with its byte order; 1 when it is missing or odd.
int ReadExifOrientation(const uint8_t* data, size_t length);

}  // namespace orvane
