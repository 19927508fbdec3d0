/*
 * Builds small image files in memory, each paired with the picture expected from decoding it and
 * the tolerated difference per level. Test pictures of flat blocks are cut into rows, and row
 * makers reorder, pack or widen these into the layout a format wants. PNG, JPEG and most TIFF
 * files are written by their libraries, TIFF by way of a temporary file; BMP, PNM and one TIFF
 * variant are put together byte by byte. MakeFileSamples collects all variants, while the other
 * public functions run images of the caller through the same helpers.
 */
#include "testing/image_file_samples.h"

#include <png.h>
#include <tiffio.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <functional>
#include <iterator>
#include <stdexcept>

// Leans on the declarations of <cstdio>.
#include <jpeglib.h>

namespace orvane::testing {
namespace {

// Gives three by two blocks, numbered 0 to 5 by rows. A block has the side of a JPEG transform
// block, so each transform block of a full-size plane is flat.
constexpr int kWidth = 24, kHeight = 16, kBlock = 8;

// Even blocks, so that lossy compression keeps their levels. `level` gets block and channel.
OVMatrix MakePicture(int type, const std::function<int(int, int)>& level) {
    OVMatrix image(kHeight, kWidth, type);
    const int channels = image.channels();
    for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < kWidth; ++x) {
            // For x = 17 and y = 9 this is 1 * 3 + 2 = block 5.
            const int block = y / kBlock * (kWidth / kBlock) + x / kBlock;
            for (int c = 0; c < channels; ++c) image.ptr(y)[x * channels + c] = level(block, c);
        }
    }
    return image;
}

OVMatrix MakeGreyPicture() {
    // Levels run from 20 to 235, which leaves room below and above within a byte.
    return MakePicture(OVMatrix::k8U, [](int block, int) { return 20 + 43 * block; });
}
OVMatrix MakeColourPicture() {
    // Channels are blue, green, red. The remainder keeps levels within 30 to 229: block 2, channel
    // 1 gives 30 + 230 % 200 = 60.
    return MakePicture(OVMatrix::k8UC3, [](int block, int channel) { return 30 + (block * 70 + channel * 90) % 200; });
}
OVMatrix MakeTwoLevelPicture() {
    return MakePicture(OVMatrix::k8U, [](int block, int) { return block % 2 ? 255 : 0; });
}

// Copies only the pixels of the row, without any padding behind them. One byte per channel is
// assumed.
std::string RowBytes(const OVMatrix& image, int y) {
    return std::string(reinterpret_cast<const char*>(image.ptr(y)), image.GetCols() * image.channels());
}

std::string SwapRedAndBlue(std::string row) {
    for (size_t i = 0; i + 2 < row.size(); i += 3) std::swap(row[i], row[i + 2]);
    return row;
}

// The leftmost pixel goes into the highest bit, and unused bits at the end stay 0. With lightIsOne
// a lit pixel sets its bit, otherwise a black one does: a light pixel followed by seven black ones
// gives 0x80 or 0x7f.
std::string PackBits(const std::string& levels, bool lightIsOne) {
    std::string bits((levels.size() + 7) / 8, '\0');
    for (size_t x = 0; x < levels.size(); ++x) {
        if ((levels[x] != 0) == lightIsOne) bits[x / 8] |= static_cast<char>(0x80 >> (x % 8));
    }
    return bits;
}

std::string DoubleBytes(const std::string& levels) {  // to 16 bits, the same share of full light
    std::string wide;
    // Level 20 becomes 0x1414, which is 20 * 257. As both bytes are equal, the formats' different
    // byte orders do not matter.
    for (char level : levels) wide.append(2, level);
    return wide;
}

// Writes the lowest byte first. Negative numbers arrive in two's complement, so a height of -16
// becomes f0 ff ff ff, as a BMP header needs it.
std::string LittleEndian(uint32_t value, int size) {
    std::string bytes;
    for (int i = 0; i < size; ++i) bytes += static_cast<char>(value >> (8 * i));
    return bytes;
}

using RowMaker = std::function<std::string(int y)>;

struct PngKind {
    int colourType, depth;
    bool isInterlaced = false;
    std::vector<png_color> palette = {};
    std::vector<png_byte> alphas = {};
};

// A row must hold exactly the bytes that width, colour type and depth ask for, because libpng gets
// only a pointer to it. Samples of 16 bits are expected with the high byte first.
std::string MakePng(const PngKind& kind, const RowMaker& makeRow) {
    std::string bytes;
    std::vector<std::string> rows;
    std::vector<png_bytep> pointers;
    for (int y = 0; y < kHeight; ++y) rows.push_back(makeRow(y));
    // Pointers are taken only when all rows are stored: a growing vector moves its strings, and
    // short ones carry their bytes along.
    for (std::string& row : rows) pointers.push_back(reinterpret_cast<png_bytep>(row.data()));

    png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
    png_infop info = png_create_info_struct(png);
    png_set_write_fn(
        png, &bytes,
        [](png_structp p, png_bytep data, size_t length) {
            static_cast<std::string*>(png_get_io_ptr(p))->append(reinterpret_cast<char*>(data), length);
        },
        nullptr);
    png_set_IHDR(png, info, kWidth, kHeight, kind.depth, kind.colourType,
                 kind.isInterlaced ? PNG_INTERLACE_ADAM7 : PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_DEFAULT,
                 PNG_FILTER_TYPE_DEFAULT);
    // Palette and opacities belong in front of the pixels and must be set before png_write_info.
    // Palette entries without an opacity of their own count as opaque.
    if (!kind.palette.empty()) png_set_PLTE(png, info, kind.palette.data(), static_cast<int>(kind.palette.size()));
    if (!kind.alphas.empty()) {
        png_set_tRNS(png, info, kind.alphas.data(), static_cast<int>(kind.alphas.size()), nullptr);
    }
    png_write_info(png, info);
    // Interlaced files pass over the picture several times, which is why all rows are handed over
    // together and not one by one.
    png_write_image(png, pointers.data());
    png_write_end(png, info);
    png_destroy_write_struct(&png, &info);
    return bytes;
}

std::string MakeExif(int orientation) {
    using namespace std::string_literals;
    // The suffix s keeps the zero bytes, at the first of which a plain literal would end. MM
    // announces the high byte first, so the orientation is the second byte of its two-byte value.
    return "Exif\0\0MM\0*\0\0\0\x08"s + "\0\x01\x01\x12\0\x03\0\0\0\x01"s + std::string{0, char(orientation), 0, 0} +
           "\0\0\0\0"s;
}

// `from` tells how the samples of a row are to be read, `stored` what the file holds; the library
// converts between them. Orientation 0 leaves out the Exif block.
struct JpegKind {
    J_COLOR_SPACE from, stored;
    bool isProgressive = false;
    int exifOrientation = 0, quality = 100;
};

std::string EncodeJpeg(const JpegKind& kind, int samples, int width, int height, const RowMaker& makeRow) {
    jpeg_compress_struct info{};
    jpeg_error_mgr errors;
    info.err = jpeg_std_error(&errors);
    jpeg_create_compress(&info);
    unsigned char* memory = nullptr;
    unsigned long length = 0;
    // With no buffer given, the library allocates one and enlarges it as needed. Pointer and
    // length are valid only after jpeg_finish_compress, and the buffer is then ours to free.
    jpeg_mem_dest(&info, &memory, &length);
    info.image_width = width;
    info.image_height = height;
    info.input_components = samples;
    info.in_color_space = kind.from;
    // The defaults depend on the input colour space and overwrite earlier settings, so they come
    // after it and before colour space, quality and progression. The progression depends on the
    // stored colour space and follows that.
    jpeg_set_defaults(&info);
    jpeg_set_colorspace(&info, kind.stored);
    jpeg_set_quality(&info, kind.quality, TRUE);
    if (kind.isProgressive) jpeg_simple_progression(&info);
    jpeg_start_compress(&info, TRUE);
    // Markers can only be written between the start of compression and the first row.
    if (kind.exifOrientation) {
        const std::string exif = MakeExif(kind.exifOrientation);
        jpeg_write_marker(&info, JPEG_APP0 + 1, reinterpret_cast<const JOCTET*>(exif.data()), exif.size());
    }
    for (int y = 0; y < height; ++y) {
        std::string row = makeRow(y);
        JSAMPROW pointer = reinterpret_cast<JSAMPROW>(row.data());
        jpeg_write_scanlines(&info, &pointer, 1);
    }
    jpeg_finish_compress(&info);
    jpeg_destroy_compress(&info);
    const std::string bytes(reinterpret_cast<char*>(memory), length);
    std::free(memory);
    return bytes;
}

// Bits count per sample. A palette holds 256 entries for each of the three colours, 768 in all.
struct TiffKind {
    int photometric, bits, samples;
    int compression = COMPRESSION_NONE;
    int tileSide = 0;                    // 0: strips
    std::vector<uint16_t> palette = {};  // reds, greens, blues
    int orientation = ORIENTATION_TOPLEFT;
};

// Writes one page into an open file. All tags are set anew for each page, and those describing the
// layout must stand before the first pixels are written.
void WriteTiffPage(TIFF* tiff, const TiffKind& kind, int width, int height, const RowMaker& makeRow) {
    TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, width);
    TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, height);
    TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, kind.bits);
    TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, kind.samples);
    TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, kind.photometric);
    TIFFSetField(tiff, TIFFTAG_COMPRESSION, kind.compression);
    TIFFSetField(tiff, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
    TIFFSetField(tiff, TIFFTAG_ORIENTATION, kind.orientation);
    if (!kind.palette.empty()) {
        const uint16_t* colours = kind.palette.data();
        TIFFSetField(tiff, TIFFTAG_COLORMAP, colours, colours + 256, colours + 512);
    }
    if (kind.tileSide == 0) {
        // Sixteen rows make strips of 5, 5, 5 and 1, so the last strip is shorter than the others.
        TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, 5);
        for (int y = 0; y < height; ++y) {
            std::string row = makeRow(y);
            TIFFWriteScanline(tiff, row.data(), y);
        }
    } else {
        const int side = kind.tileSide;
        TIFFSetField(tiff, TIFFTAG_TILEWIDTH, side);
        TIFFSetField(tiff, TIFFTAG_TILELENGTH, side);
        for (int top = 0; top < height; top += side) {
            for (int left = 0; left < width; left += side) {
                std::string tile;
                for (int y = top; y < top + side; ++y) {
                    std::string row = y < height ? makeRow(y) : "";
                    // Cuts or pads the row to the right edge of the tile, so that the rest from
                    // its left edge is exactly one tile wide. With side 16 and width 24, the
                    // second tile takes pixels 16 to 23 and eight of zeros; rows below the picture
                    // are all zeros. Sizes are counted in samples, which fits 8 bits only.
                    row.resize((left + side) * kind.samples);
                    tile += row.substr(left * kind.samples);
                }
                TIFFWriteTile(tiff, tile.data(), left, top, 0, 0);
            }
        }
    }
    // Finishes this page and begins an empty one, so that further calls append pages.
    TIFFWriteDirectory(tiff);
}

std::string MakeTiffOf(const TiffKind& kind, const RowMaker& makeRow) {
    const TemporaryFile file("");
    TIFF* tiff = TIFFOpen(file.path(), "w");
    WriteTiffPage(tiff, kind, kWidth, kHeight, makeRow);
    // Closing writes out what the library still holds, so it must come before the file is read.
    TIFFClose(tiff);
    return file.Read();
}

// As scanners write it, with the directory in front: a file that is cut off keeps it.
std::string MakeTiffOfOneStrip(const OVMatrix& image) {
    // Pixels start at 8 + 2 + 108 + 4 = 122: header, number of tags, nine entries of twelve bytes,
    // and the offset of a next directory. Each entry has type 4, a 32-bit number, so its value
    // fits into the entry itself.
    constexpr int kNumber = 4, kTags = 9, kPixelsAt = 8 + 2 + 12 * kTags + 4;
    // TIFF wants the tags in ascending order, and kTags must match their number, because the pixel
    // offset is derived from it. The image must have one channel of 8 bits.
    const std::pair<int, int> tags[kTags] = {{TIFFTAG_IMAGEWIDTH, image.GetCols()},
                                             {TIFFTAG_IMAGELENGTH, image.GetRows()},
                                             {TIFFTAG_BITSPERSAMPLE, 8},
                                             {TIFFTAG_COMPRESSION, COMPRESSION_NONE},
                                             {TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISBLACK},
                                             {TIFFTAG_STRIPOFFSETS, kPixelsAt},
                                             {TIFFTAG_SAMPLESPERPIXEL, 1},
                                             {TIFFTAG_ROWSPERSTRIP, image.GetRows()},
                                             {TIFFTAG_STRIPBYTECOUNTS, image.GetCols() * image.GetRows()}};
    std::string bytes = "II*" + std::string(1, '\0') + LittleEndian(8, 4) + LittleEndian(kTags, 2);
    for (const auto& [tag, value] : tags) {
        bytes += LittleEndian(tag, 2) + LittleEndian(kNumber, 2) + LittleEndian(1, 4) + LittleEndian(value, 4);
    }
    // An offset of 0 says that no further directory follows.
    bytes += LittleEndian(0, 4);
    for (int y = 0; y < image.GetRows(); ++y) bytes += RowBytes(image, y);
    return bytes;
}

std::string MakeGreyPalette() {
    std::string greys;
    // Entries have four bytes: blue, green, red and an unused zero. Entry n is grey level n, so
    // pixels can be stored as they are.
    for (int level = 0; level < 256; ++level) greys += std::string(3, static_cast<char>(level)) + '\0';
    return greys;
}

std::string EncodeBmp(int width, int height, int bits, bool isFromTop, const std::string& palette,
                      const RowMaker& makeRow) {
    std::string pixels;
    for (int i = 0; i < height; ++i) {
        // BMP normally begins with the lowest row: with 16 rows, the first one asked for is 15.
        std::string row = makeRow(isFromTop ? i : height - 1 - i);
        // Rows are filled up to a multiple of four bytes: 24 pixels of one bit take 3 bytes and
        // become 4.
        row.resize((row.size() + 3) / 4 * 4);
        pixels += row;
    }
    // File header and info header take 14 + 40 bytes; with a grey palette of 1024 bytes the pixels
    // start at 1078.
    const uint32_t pixelsAt = 54 + palette.size();
    // A negative height marks rows stored from the top. The 16 zero bytes cover compression
    // (none), image size and both resolutions.
    return "BM" + LittleEndian(pixelsAt + pixels.size(), 4) + LittleEndian(0, 4) + LittleEndian(pixelsAt, 4) +
           LittleEndian(40, 4) + LittleEndian(width, 4) + LittleEndian(isFromTop ? -height : height, 4) +
           LittleEndian(1, 2) + LittleEndian(bits, 2) + std::string(16, '\0') + LittleEndian(palette.size() / 4, 4) +
           LittleEndian(0, 4) + palette + pixels;
}

std::string MakeBmp(int bits, bool isFromTop, const std::string& palette, const RowMaker& makeRow) {
    return EncodeBmp(kWidth, kHeight, bits, isFromTop, palette, makeRow);
}

std::string MakePnm(char kind, const std::string& highest, const RowMaker& makeRow) {
    // The comment line makes readers prove that they skip it. Bitmaps, kinds 1 and 4, have no
    // highest level in their header and pass an empty string, which drops that line too.
    std::string bytes = std::string("P") + kind + "\n# a comment\n" + std::to_string(kWidth) + " " +
                        std::to_string(kHeight) + "\n" + highest + (highest.empty() ? "" : "\n");
    for (int y = 0; y < kHeight; ++y) bytes += makeRow(y);
    return bytes;
}

std::string AsNumbers(const std::string& levels) {
    std::string text;
    // Without the cast, level 235 would come out as -21 where char is signed.
    for (char level : levels) text += std::to_string(static_cast<unsigned char>(level)) + " ";
    return text + "\n";
}

void AddGreyFiles(std::vector<FileSample>& samples) {
    const OVMatrix picture = MakeGreyPicture();
    const RowMaker levels = [&](int y) { return RowBytes(picture, y); };
    const RowMaker wide = [&](int y) { return DoubleBytes(RowBytes(picture, y)); };
    const RowMaker inverted = [&](int y) {
        std::string row = RowBytes(picture, y);
        // Flipping all bits gives 255 - level, as needed where 0 means white: 20 is stored as 235.
        for (char& level : row) level = static_cast<char>(~level);
        return row;
    };
    const auto add = [&](const char* name, const std::string& bytes, int tolerance = 0) {
        // The clone gives each sample pixels of its own instead of a share in one matrix.
        samples.push_back({name, bytes, picture.Clone(), tolerance});
    };
    add("png grey", MakePng({PNG_COLOR_TYPE_GRAY, 8}, levels));
    add("png grey 16 bits interlaced", MakePng({PNG_COLOR_TYPE_GRAY, 16, true}, wide));
    add("jpeg grey", EncodeJpeg({JCS_GRAYSCALE, JCS_GRAYSCALE}, 1, kWidth, kHeight, levels), 1);
    add("tiff grey", MakeTiffOf({PHOTOMETRIC_MINISBLACK, 8, 1}, levels));
    add("tiff white is zero, packed", MakeTiffOf({PHOTOMETRIC_MINISWHITE, 8, 1, COMPRESSION_LZW}, inverted));
    add("tiff of one strip", MakeTiffOfOneStrip(picture));
    add("tiff grey 16 bits", MakeTiffOf({PHOTOMETRIC_MINISBLACK, 16, 1}, wide), 1);
    add("tiff grey tiles", MakeTiffOf({PHOTOMETRIC_MINISBLACK, 8, 1, COMPRESSION_NONE, 16}, levels));
    add("bmp grey", MakeBmp(8, false, MakeGreyPalette(), levels));
    add("pnm grey", MakePnm('5', "255", levels));
    add("pnm grey 16 bits", MakePnm('5', "65535", wide));
    add("pnm grey text", MakePnm('2', "255", [&](int y) { return AsNumbers(RowBytes(picture, y)); }));
}

void AddColourFiles(std::vector<FileSample>& samples) {
    const OVMatrix picture = MakeColourPicture();
    const RowMaker blueFirst = [&](int y) { return RowBytes(picture, y); };
    const RowMaker redFirst = [&](int y) { return SwapRedAndBlue(RowBytes(picture, y)); };
    const auto withFourth = [](const std::string& row, char fourth) {
        std::string wide;
        for (size_t i = 0; i < row.size(); i += 3) wide += row.substr(i, 3) + fourth;
        return wide;
    };
    // The blocks' numbers as pixels, their colours as palette.
    const RowMaker indices = [&](int y) {
        std::string row;
        for (int x = 0; x < kWidth; ++x) row += static_cast<char>(y / kBlock * (kWidth / kBlock) + x / kBlock);
        return row;
    };
    std::vector<png_color> pngPalette;
    std::vector<uint16_t> tiffPalette(768);
    std::string bmpPalette;
    for (int block = 0; block < 6; ++block) {
        // Takes the top left pixel of the block, which stands for all of it as blocks are flat.
        // Block 4 starts in row 8 at byte 1 * 8 * 3 = 24.
        const unsigned char* colour = picture.ptr(block / 3 * kBlock) + block % 3 * kBlock * 3;
        pngPalette.push_back({colour[2], colour[1], colour[0]});
        bmpPalette += std::string(reinterpret_cast<const char*>(colour), 3) + '\0';
        // TIFF keeps a table per colour, red first, in 16 bits. The factor 257 maps 255 to 65535;
        // entries from 6 on stay 0 and are not used by any pixel.
        for (int c = 0; c < 3; ++c) tiffPalette[256 * c + block] = colour[2 - c] * 257;
    }
    const auto add = [&](const char* name, const std::string& bytes, int tolerance = 0) {
        samples.push_back({name, bytes, picture.Clone(), tolerance});
    };
    add("png colours", MakePng({PNG_COLOR_TYPE_RGB, 8}, redFirst));
    add("png colours interlaced", MakePng({PNG_COLOR_TYPE_RGB, 8, true}, redFirst));
    add("png opaque", MakePng({PNG_COLOR_TYPE_RGB_ALPHA, 8}, [&](int y) { return withFourth(redFirst(y), '\xff'); }));
    add("png palette", MakePng({PNG_COLOR_TYPE_PALETTE, 8, false, pngPalette}, indices));
    // A transform block of a halved plane covers 16 by 16 pixels and so crosses edges between
    // colours, hence the wide tolerance. The progressive file stores RGB with full planes and gets
    // by with 1.
    add("jpeg colours", EncodeJpeg({JCS_RGB, JCS_YCbCr}, 3, kWidth, kHeight, redFirst), 40);  // halved colour planes
    add("jpeg progressive", EncodeJpeg({JCS_RGB, JCS_RGB, true}, 3, kWidth, kHeight, redFirst), 1);
    // Ink values are stored inverted here, 255 being no ink. With the fourth at 255 there is no
    // black, and the first three act as red, green and blue.
    add("jpeg for print",
        EncodeJpeg({JCS_CMYK, JCS_CMYK}, 4, kWidth, kHeight, [&](int y) { return withFourth(redFirst(y), '\xff'); }),
        1);
    add("tiff colours", MakeTiffOf({PHOTOMETRIC_RGB, 8, 3, COMPRESSION_ADOBE_DEFLATE}, redFirst));
    add("tiff colour tiles", MakeTiffOf({PHOTOMETRIC_RGB, 8, 3, COMPRESSION_NONE, 16}, redFirst));
    add("tiff palette", MakeTiffOf({PHOTOMETRIC_PALETTE, 8, 1, COMPRESSION_NONE, 0, tiffPalette}, indices));
    add("bmp colours", MakeBmp(24, false, "", blueFirst));
    // The fourth byte is 0 in every pixel, yet the full colours are expected: it must not be taken
    // for opacity.
    add("bmp 32 bits from the top", MakeBmp(32, true, "", [&](int y) { return withFourth(blueFirst(y), '\0'); }));
    add("bmp palette", MakeBmp(8, false, bmpPalette, indices));
    add("bmp 16 bits",
        MakeBmp(16, false, "",
                [&](int y) {
                    const std::string row = blueFirst(y);
                    std::string packed;
                    for (size_t i = 0; i < row.size(); i += 3) {
                        // Keeps the upper five bits of each colour, red highest and blue lowest in
                        // the 16-bit word. Level 100 becomes 12, which stands for 96 when shifted
                        // back; up to 7 levels are lost this way, within the tolerance of 8.
                        const auto part = [&](int c) { return static_cast<unsigned char>(row[i + c]) >> 3; };
                        packed += LittleEndian(part(2) << 10 | part(1) << 5 | part(0), 2);
                    }
                    return packed;
                }),
        8);
    add("pnm colours", MakePnm('6', "255", redFirst));
    add("pnm colours text", MakePnm('3', "255", [&](int y) { return AsNumbers(redFirst(y)); }));
}

void AddTwoLevelFiles(std::vector<FileSample>& samples) {
    const OVMatrix picture = MakeTwoLevelPicture();
    const RowMaker lightBits = [&](int y) { return PackBits(RowBytes(picture, y), true); };
    const RowMaker inkBits = [&](int y) { return PackBits(RowBytes(picture, y), false); };
    const auto add = [&](const char* name, const std::string& bytes) {
        samples.push_back({name, bytes, picture.Clone(), 0});
    };
    // Entry 0 is white and entry 1 black, to match rows in which a set bit is ink. The length is
    // given because the string contains zero bytes.
    const std::string whiteFirst("\xff\xff\xff\0\0\0\0\0", 8);
    add("png bits", MakePng({PNG_COLOR_TYPE_GRAY, 1}, lightBits));
    add("tiff fax", MakeTiffOf({PHOTOMETRIC_MINISWHITE, 1, 1, COMPRESSION_CCITTFAX4}, inkBits));
    add("tiff bits", MakeTiffOf({PHOTOMETRIC_MINISBLACK, 1, 1}, lightBits));
    add("bmp bits", MakeBmp(1, false, whiteFirst, inkBits));
    add("pnm bits", MakePnm('4', "", inkBits));
    add("pnm bits text", MakePnm('1', "", [&](int y) {
            std::string row = RowBytes(picture, y);
            // In the text form 1 is black, and digits may follow each other without spaces.
            for (char& level : row) level = level ? '0' : '1';
            return row;
        }));
}

}  // namespace

std::vector<FileSample> MakeFileSamples() {
    std::vector<FileSample> samples;
    AddGreyFiles(samples);
    AddColourFiles(samples);
    AddTwoLevelFiles(samples);

    // What lets light through shows white paper: black at no opacity, and at half of it.
    const auto twoCells = [](const std::string& first, const std::string& second) {
        std::string row;
        // The first block column gets `first`, the other two get `second`, in every row; this
        // matches the columns of the expected picture made by `faded`.
        for (int x = 0; x < kWidth; ++x) row += x < kBlock ? first : second;
        return row;
    };
    const auto faded = [](int type) {
        // Black with opacity 128 of 255 over white leaves 255 - 128 = 127, and no opacity leaves
        // 255. The tolerance of 1 allows for rounding of the half.
        return MakePicture(type, [](int block, int) { return block % 3 == 0 ? 255 : 127; });
    };
    using namespace std::string_literals;
    samples.push_back(
        {"png transparent",
         MakePng({PNG_COLOR_TYPE_RGB_ALPHA, 8}, [&](int) { return twoCells("\0\0\0\0"s, "\0\0\0\x80"s); }),
         faded(OVMatrix::k8UC3), 1});
    samples.push_back(
        {"png transparent grey 16 bits",
         MakePng({PNG_COLOR_TYPE_GRAY_ALPHA, 16}, [&](int) { return twoCells("\0\0\0\0"s, "\0\0\x80\0"s); }),
         faded(OVMatrix::k8U), 1});
    // Both palette entries are black and differ only in opacity, 0 and 128. The expected picture
    // has a single channel.
    samples.push_back({"png transparent palette",
                       MakePng({PNG_COLOR_TYPE_PALETTE, 8, false, {{0, 0, 0}, {0, 0, 0}}, {0, 128}},
                               [&](int) { return twoCells("\0"s, "\1"s); }),
                       faded(OVMatrix::k8U), 1});
    return samples;
}

// Takes 8-bit images of one channel, since the encoder is told of one sample per pixel.
std::string MakeJpeg(const OVMatrix& image, int exifOrientation, int quality) {
    return EncodeJpeg({JCS_GRAYSCALE, JCS_GRAYSCALE, false, exifOrientation, quality}, 1, image.GetCols(),
                      image.GetRows(), [&](int y) { return RowBytes(image, y); });
}

// Needs one channel of 8 bits as well: the row length must agree with the width in the header.
std::string MakeBmp(const OVMatrix& image) {
    return EncodeBmp(image.GetCols(), image.GetRows(), 8, false, MakeGreyPalette(),
                     [&](int y) { return RowBytes(image, y); });
}

std::string MakePnm(const OVMatrix& image) {
    std::string bytes = "P5 " + std::to_string(image.GetCols()) + " " + std::to_string(image.GetRows()) + " 255\n";
    for (int y = 0; y < image.GetRows(); ++y) bytes += RowBytes(image, y);
    return bytes;
}

// Pages follow in the given order. The orientation is only noted in the tag; the pixels are
// written as they lie in the image, not turned.
std::string MakeTiff(const std::vector<TiffPage>& pages) {
    const TemporaryFile file("");
    TIFF* tiff = TIFFOpen(file.path(), "w");
    for (const TiffPage& page : pages) {
        TiffKind kind{PHOTOMETRIC_MINISBLACK, 8, 1};
        kind.orientation = page.orientation;
        WriteTiffPage(tiff, kind, page.image.GetCols(), page.image.GetRows(),
                      [&](int y) { return RowBytes(page.image, y); });
    }
    TIFFClose(tiff);
    return file.Read();
}

TemporaryFile::TemporaryFile(const std::string& bytes) {
    const char* folder = std::getenv("TMPDIR");
    mPath = std::string(folder ? folder : "/tmp") + "/orvane_XXXXXX";
    // mkstemp replaces the six X in place and creates the file, so the name is unique. The
    // descriptor is not needed further, as reading and writing go by path.
    const int file = mkstemp(mPath.data());
    if (file < 0) throw std::runtime_error("no temporary file");
    close(file);
    Write(bytes);
}

TemporaryFile::~TemporaryFile() { std::remove(mPath.c_str()); }

void TemporaryFile::Write(const std::string& bytes) const {
    // Replaces the former content. The stream is a temporary that closes at the end of the
    // statement, so the bytes are handed to the system before anyone opens the path again.
    std::ofstream(mPath, std::ios::binary | std::ios::trunc).write(bytes.data(), static_cast<long>(bytes.size()));
}

std::string TemporaryFile::Read() const {
    std::ifstream file(mPath, std::ios::binary);
    return std::string(std::istreambuf_iterator<char>(file), {});
}

}  // namespace orvane::testing
