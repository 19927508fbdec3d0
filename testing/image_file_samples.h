#pragma once

#include <string>
#include <vector>

#include "platform/imaging/ov_matrix.h"

// One small picture in every kind of image file.
namespace orvane::testing {

struct FileSample {
    std::string name;
    std::string bytes;
    OVMatrix expected;
    int tolerance = 0;  // of a level
};
std::vector<FileSample> MakeFileSamples();

// Grey pictures for what the table above doesn't cover.
std::string MakeJpeg(const OVMatrix& image, int exifOrientation, int quality = 100);  // 0: without EXIF data
std::string MakeBmp(const OVMatrix& image);
std::string MakePnm(const OVMatrix& image);
struct TiffPage {
    const OVMatrix& image;
    int orientation = 1;
};
std::string MakeTiff(const std::vector<TiffPage>& pages);

// A file that is gone with this object.
class TemporaryFile {
public:
    explicit TemporaryFile(const std::string& bytes);
    ~TemporaryFile();
    TemporaryFile(const TemporaryFile&) = delete;
    TemporaryFile& operator=(const TemporaryFile&) = delete;
    void Write(const std::string& bytes) const;
    std::string Read() const;
    const char* path() const { return mPath.c_str(); }

private:
    std::string mPath;
};

}  // namespace orvane::testing
