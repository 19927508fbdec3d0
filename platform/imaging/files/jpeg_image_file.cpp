#include <csetjmp>
#include <cstdio>
#include <cstring>
#include <utility>

// Leans on the declarations of <cstdio>.
#include <jerror.h>
#include <jpeglib.h>

#include "platform/imaging/files/image_file.h"
#include "platform/imaging/image_limits.h"

namespace orvane {
namespace {

// A block of 64 pixels takes at least a bit.
constexpr int64_t kMaxPixelsPerByte = 64 * 8 * kRoomForMissing;

uint32_t GetNumber(const uint8_t* bytes, int length, bool isBigEndian) {
    uint32_t value = 0;
    for (int i = 0; i < length; ++i) value |= uint32_t{bytes[i]} << 8 * (isBigEndian ? length - 1 - i : i);
    return value;
}

struct JpegErrors {
    jpeg_error_mgr manager;  // first: the library hands back its address
    std::jmp_buf jump;
    bool isDataMissing = false, isEndMissing = false;
    boolean (*fillFromFile)(j_decompress_ptr) = nullptr;
};

[[noreturn]] void LeaveDecoder(j_common_ptr info) { std::longjmp(reinterpret_cast<JpegErrors*>(info->err)->jump, 1); }

// The library goes on without the data that it misses.
void NoteMissingData(j_common_ptr info, int) {
    auto& errors = *reinterpret_cast<JpegErrors*>(info->err);
    const int code = errors.manager.msg_code;
    if (code == JWRN_JPEG_EOF) errors.isEndMissing = true;
    if (code == JWRN_HIT_MARKER || code == JWRN_HUFF_BAD_CODE) errors.isDataMissing = true;
}

// The library puts an end marker where the file ends. Within a table it would read that as values, and give up the
// scans that came before.
boolean WaitWithinTables(j_decompress_ptr info) {
    const auto& errors = *reinterpret_cast<const JpegErrors*>(info->err);
    errors.fillFromFile(info);
    const bool isWithinTable = info->unread_marker != 0 && info->unread_marker < JPEG_APP0;
    return !(errors.isEndMissing && isWithinTable);
}

void StopEndlessScans(j_common_ptr info) {
    if (reinterpret_cast<j_decompress_ptr>(info)->input_scan_number > kMaxJpegScans) LeaveDecoder(info);
}

// Programs that write four colours for print store them inverted and say so with Adobe's marker.
void ConvertCmykRow(const uint8_t* cmyk, uint8_t* bgr, int width, bool isInverted) {
    const uint8_t flip = isInverted ? 0 : 255;
    for (int x = 0; x < width; ++x, cmyk += 4, bgr += 3) {
        const int key = cmyk[3] ^ flip;
        for (int channel = 0; channel < 3; ++channel) bgr[2 - channel] = (cmyk[channel] ^ flip) * key / 255;
    }
}

// Holds what must live outside the frame that an error of the library jumps over.
class JpegReader {
public:
    explicit JpegReader(std::FILE* file) : mFile(file) {
        mInfo.err = jpeg_std_error(&mErrors.manager);
        mErrors.manager.error_exit = LeaveDecoder;
        mErrors.manager.emit_message = NoteMissingData;
        mProgress.progress_monitor = StopEndlessScans;
    }
    ~JpegReader() { jpeg_destroy_decompress(&mInfo); }
    JpegReader(const JpegReader&) = delete;
    JpegReader& operator=(const JpegReader&) = delete;

    bool Decode(int64_t fileSize, ImagePage& page, int& orientation) {
        if (setjmp(mErrors.jump)) return false;
        jpeg_create_decompress(&mInfo);
        mInfo.progress = &mProgress;
        jpeg_stdio_src(&mInfo, mFile);
        mErrors.fillFromFile = std::exchange(mInfo.src->fill_input_buffer, WaitWithinTables);
        jpeg_save_markers(&mInfo, JPEG_APP0 + 1, 0xffff);
        if (jpeg_read_header(&mInfo, TRUE) != JPEG_HEADER_OK) return false;
        if (int64_t{mInfo.image_width} * mInfo.image_height > kMaxPixelsPerByte * fileSize) return false;
        orientation = GetOrientation();

        const bool isGrey = mInfo.jpeg_color_space == JCS_GRAYSCALE;
        const bool isPrint = mInfo.jpeg_color_space == JCS_CMYK || mInfo.jpeg_color_space == JCS_YCCK;
        mInfo.out_color_space = isGrey ? JCS_GRAYSCALE : isPrint ? JCS_CMYK : JCS_EXT_BGR;
        if (!page.Start(mInfo.image_width, mInfo.image_height, isGrey ? 1 : 3)) return false;
        StartDecompressing();
        if (isPrint) {
            ReadCmykRows(page);
        } else {
            ReadRows(page);
        }
        // Without its end marker alone the picture is whole, unless there were more scans to come.
        page.isCutOff = mErrors.isDataMissing || (mErrors.isEndMissing && jpeg_has_multiple_scans(&mInfo));
        return true;
    }

private:
    int GetOrientation() const {
        constexpr char kExif[6] = {'E', 'x', 'i', 'f', 0, 0};
        for (jpeg_saved_marker_ptr marker = mInfo.marker_list; marker; marker = marker->next) {
            if (marker->data_length < sizeof kExif || std::memcmp(marker->data, kExif, sizeof kExif) != 0) continue;
            return ReadExifOrientation(marker->data + sizeof kExif, marker->data_length - sizeof kExif);
        }
        return 1;
    }

    // Reads all scans where there are several. A table that came in part is left out.
    void StartDecompressing() {
        const bool isStarted = jpeg_start_decompress(&mInfo);
        mInfo.src->fill_input_buffer = mErrors.fillFromFile;
        if (isStarted) return;
        mInfo.unread_marker = JPEG_EOI;
        jpeg_start_decompress(&mInfo);
    }

    void ReadRows(ImagePage& page) {
        while (mInfo.output_scanline < mInfo.output_height) {
            JSAMPROW row = page.Row(mInfo.output_scanline);
            jpeg_read_scanlines(&mInfo, &row, 1);
        }
    }

    void ReadCmykRows(ImagePage& page) {
        const JSAMPARRAY row =
            mInfo.mem->alloc_sarray(reinterpret_cast<j_common_ptr>(&mInfo), JPOOL_IMAGE, mInfo.output_width * 4, 1);
        while (mInfo.output_scanline < mInfo.output_height) {
            uint8_t* target = page.Row(mInfo.output_scanline);
            jpeg_read_scanlines(&mInfo, row, 1);
            ConvertCmykRow(row[0], target, page.width(), mInfo.saw_Adobe_marker);
        }
    }

    std::FILE* mFile;
    jpeg_decompress_struct mInfo{};
    JpegErrors mErrors{};
    jpeg_progress_mgr mProgress{};
};

class JpegFile final : public ImageFile {
public:
    JpegFile(FileHandle file, int64_t size) : mFile(std::move(file)), mSize(size) {}

    bool DecodePage(int, ImagePage& page, int& orientation) override {
        orientation = 1;
        std::rewind(mFile.get());
        return JpegReader(mFile.get()).Decode(mSize, page, orientation);
    }

private:
    FileHandle mFile;
    int64_t mSize;
};

}  // namespace

int ReadExifOrientation(const uint8_t* data, size_t length) {
    constexpr size_t kHeaderSize = 8, kEntrySize = 12;
    constexpr uint32_t kOrientationTag = 0x0112, kShortType = 3;
    if (length < kHeaderSize || (std::memcmp(data, "II*\0", 4) != 0 && std::memcmp(data, "MM\0*", 4) != 0)) return 1;
    const bool isBigEndian = data[0] == 'M';
    const size_t directory = GetNumber(data + 4, 4, isBigEndian);
    if (directory > length - 2) return 1;

    const size_t entryCount = GetNumber(data + directory, 2, isBigEndian);
    if (entryCount * kEntrySize > length - 2 - directory) return 1;
    for (size_t i = 0; i < entryCount; ++i) {
        const uint8_t* entry = data + directory + 2 + i * kEntrySize;
        if (GetNumber(entry, 2, isBigEndian) != kOrientationTag) continue;
        const uint32_t value = GetNumber(entry + 8, 2, isBigEndian);
        const bool isOneShort =
            GetNumber(entry + 2, 2, isBigEndian) == kShortType && GetNumber(entry + 4, 4, isBigEndian) == 1;
        return isOneShort && value >= 1 && value <= 8 ? static_cast<int>(value) : 1;
    }
    return 1;
}

std::unique_ptr<ImageFile> OpenJpegFile(FileHandle file, int64_t size) {
    return std::make_unique<JpegFile>(std::move(file), size);
}

}  // namespace orvane
