#include "platform/imaging/img_io_module_loader.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstdint>
#include <cstdio>
#include <cstring>

#include "platform/base/errorcodes.h"
#include "platform/imaging/ov_matrix.h"
#include "testing/fuzz_run.h"
#include "testing/image_file_samples.h"
#include "testing/small_image.h"

namespace orvane {
namespace {
using testing::FileSample;
using testing::GetRowsOf;
using testing::MakeGrey;
using testing::TemporaryFile;

struct LoadedPage {
    OVMatrix image;  // empty for a page without pixels
    int index, orientation;
    bool isCutOff;
};

struct Reading {
    std::vector<LoadedPage> pages;
    unsigned announcedPages = 0, pageLimit = 1000;
    int ends = 0, failedPage = -1;

    int Run(const char* path) {
        unsigned count = 0;
        const int code = LVXImgIOModuleLoader::m_Instance.LVX_DecodeFile(
            path, this,
            [](void* context, unsigned pages) {
                static_cast<Reading*>(context)->announcedPages = pages;
                return 0;
            },
            OnPage, [](void* context) { return static_cast<Reading*>(context)->ends++, 0; }, &count,
            [](void* context, unsigned page) { return int{page < static_cast<Reading*>(context)->pageLimit}; }, 1);
        EXPECT_EQ(count, announcedPages);
        return code;
    }

    static int OnPage(void* context, const unsigned char* dib, int length, int index, int* result, int isCutOff,
                      int orientation) {
        Reading& reading = *static_cast<Reading*>(context);
        LoadedPage page{OVMatrix(), index, orientation, isCutOff != 0};
        int code = 0;
        if (dib) {
            EXPECT_EQ(OVMatrix::GetMatrixByDIB(dib, length, code, 2, page.image), 0);
        } else {
            EXPECT_EQ(length, 0);
            *result = EC_NO_SOURCE_IMAGE;
        }
        if (index == reading.failedPage) *result = -77;
        reading.pages.push_back(std::move(page));
        return *result;
    }
};

// The largest difference of two pixels; 256 for pictures of different form.
int GetDifference(const OVMatrix& a, const OVMatrix& b) {
    if (a.GetCols() != b.GetCols() || a.GetRows() != b.GetRows() || a.type() != b.type()) return 256;
    int largest = 0;
    for (int y = 0; y < a.GetRows(); ++y) {
        for (int x = 0; x < a.GetCols() * a.channels(); ++x) {
            largest = std::max(largest, std::abs(a.ptr(y)[x] - b.ptr(y)[x]));
        }
    }
    return largest;
}

TEST(ImageFiles, EveryFormatGivesTheSamePicture) {
    for (const FileSample& sample : testing::MakeFileSamples()) {
        const TemporaryFile file(sample.bytes);
        int code = 0;
        const OVRef<OVMatrix> image = OVMatrix::ReadOVMatrixFromFile(file.path(), code, 2);
        ASSERT_TRUE(image) << sample.name;
        EXPECT_LE(GetDifference(*image, sample.expected), sample.tolerance) << sample.name;

        Reading reading;
        EXPECT_EQ(reading.Run(file.path()), 0) << sample.name;
        ASSERT_EQ(reading.pages.size(), 1u) << sample.name;
        EXPECT_EQ(GetDifference(reading.pages[0].image, *image), 0) << sample.name;
        EXPECT_EQ(reading.pages[0].orientation, 1) << sample.name;
        EXPECT_FALSE(reading.pages[0].isCutOff) << sample.name;
    }
}

TEST(ImageFiles, PagesComeInOrderUntilTheCallerStops) {
    const OVMatrix first = MakeGrey({{1, 2}}), second = MakeGrey({{3}, {4}, {5}}), third = MakeGrey({{6}});
    const TemporaryFile file(testing::MakeTiff({{first}, {second, 6}, {third}}));
    Reading all;
    all.failedPage = 1;
    EXPECT_EQ(all.Run(file.path()), -77) << "the first page code that isn't 0";
    ASSERT_EQ(all.pages.size(), 3u);
    EXPECT_EQ(GetRowsOf(all.pages[0].image), GetRowsOf(first));
    EXPECT_EQ(GetRowsOf(all.pages[1].image), GetRowsOf(second));
    EXPECT_EQ(GetRowsOf(all.pages[2].image), GetRowsOf(third));
    EXPECT_EQ(all.pages[1].orientation, 6);
    EXPECT_EQ(all.pages[2].index, 2);
    EXPECT_EQ(all.ends, 1);

    Reading some;
    some.pageLimit = 2;
    EXPECT_EQ(some.Run(file.path()), 0);
    EXPECT_EQ(some.announcedPages, 3u);
    EXPECT_EQ(some.pages.size(), 2u);
}

TEST(ImageFiles, OrientationIsHandedOnAndNotApplied) {
    const OVMatrix image(8, 16, OVMatrix::k8U, 90);
    for (int orientation = 0; orientation <= 9; ++orientation) {
        const TemporaryFile file(testing::MakeJpeg(image, orientation));
        Reading reading;
        EXPECT_EQ(reading.Run(file.path()), 0);
        ASSERT_EQ(reading.pages.size(), 1u);
        EXPECT_EQ(reading.pages[0].orientation, orientation >= 1 && orientation <= 8 ? orientation : 1);
        EXPECT_LE(GetDifference(reading.pages[0].image, image), 1);
    }
}

TEST(ImageFiles, UnreadableFilesHaveACode) {
    Reading reading;
    EXPECT_EQ(reading.Run(nullptr), EC_NULL_ARGUMENT);
    EXPECT_EQ(reading.Run("/no/such/file.png"), EC_FILE_NOT_OPENED);
    EXPECT_EQ(reading.Run("/"), EC_FILE_NOT_OPENED);
    for (const char* bytes : {"", "P", "%PDF-1.4 ....", "P7\n3 3\n255\n.........."}) {
        EXPECT_EQ(reading.Run(TemporaryFile(bytes).path()), EC_FILE_NOT_OPENED) << bytes;
    }
    int code = 0;
    EXPECT_FALSE(OVMatrix::ReadOVMatrixFromFile("/no/such/file.png", code, 2));
    EXPECT_EQ(code, EC_FILE_NOT_OPENED);
    EXPECT_FALSE(OVMatrix::ReadOVMatrixFromFile(nullptr, code, 2));
}

TEST(ImageFiles, TruncatedFilesFailOrTellIt) {
    for (const FileSample& sample : testing::MakeFileSamples()) {
        const bool showsHalf = sample.name == "tiff of one strip" || sample.name.starts_with("pnm");
        for (size_t length : {sample.bytes.size() / 2, size_t{60}, size_t{20}, size_t{9}}) {
            const TemporaryFile file(sample.bytes.substr(0, length));
            Reading reading;
            const int code = reading.Run(file.path());
            const bool hasPicture = !reading.pages.empty() && !reading.pages[0].image.empty();
            EXPECT_EQ(code == 0, hasPicture) << sample.name << " " << length;
            EXPECT_TRUE(!hasPicture || reading.pages[0].isCutOff) << sample.name << " " << length;
            EXPECT_TRUE(hasPicture || !showsHalf || length != sample.bytes.size() / 2) << sample.name;
        }
    }
}

TEST(ImageFiles, ScansBeforeATornTableAreShown) {
    constexpr size_t kMarker = 2, kTable = 21;  // bytes
    constexpr int kTolerance = 20;              // of what the last scan adds
    const std::vector<FileSample> samples = testing::MakeFileSamples();
    const auto sample = std::find_if(samples.begin(), samples.end(),
                                     [](const FileSample& each) { return each.name == "jpeg progressive"; });
    ASSERT_NE(sample, samples.end());
    const size_t lastTable = sample->bytes.rfind("\xff\xc4");
    for (size_t length = kMarker; length < kTable; ++length) {
        Reading reading;
        EXPECT_EQ(reading.Run(TemporaryFile(sample->bytes.substr(0, lastTable + length)).path()), 0) << length;
        ASSERT_EQ(reading.pages.size(), 1u) << length;
        EXPECT_TRUE(reading.pages[0].isCutOff) << length;
        EXPECT_LE(GetDifference(reading.pages[0].image, sample->expected), kTolerance) << length;
    }
}

TEST(ImageFiles, HeadersMayNotLieAboutTheSize) {
    struct Lie {
        const char* sample;
        size_t offset;  // of the width
        std::string width;
    };
    using namespace std::string_literals;
    for (const Lie& lie : std::vector<Lie>{
             {"png grey", 16, "\0\0\xff\xff\0\0\x0f\xff"s},
             {"jpeg grey", 0, "\xff\xf0\xff\xf0"s},
             {"bmp grey", 18, "\xff\xff\0\0\xff\x0f\0\0"s},
             {"bmp grey", 18, "\xff\xff\xff\x7f\xff\xff\xff\x7f"s},
             {"bmp grey", 22, "\0\0\0\x80"s},
             {"pnm grey", 15, "99 9999"s},
         }) {
        for (FileSample& sample : testing::MakeFileSamples()) {
            if (sample.name != lie.sample) continue;
            size_t offset = lie.offset;
            if (offset == 0) offset = sample.bytes.find("\xff\xc0") + 5;  // behind the marker of the frame
            sample.bytes.replace(offset, lie.width.size(), lie.width);
            Reading reading;
            EXPECT_EQ(reading.Run(TemporaryFile(sample.bytes).path()), EC_NO_SOURCE_IMAGE) << lie.sample;
        }
    }
}

TEST(ImageFiles, ManyPagesOfAFewBytesAreRefused) {
    const OVMatrix dot = MakeGrey({{1}});
    constexpr int kTooManyOfAnySize = 2500;
    const std::string dots = testing::MakeTiff(std::vector<testing::TiffPage>(kTooManyOfAnySize, {dot}));
    EXPECT_EQ(Reading().Run(TemporaryFile(dots).path()), EC_PAGES_TOO_LARGE) << dots.size();

    constexpr int kPages = 30;
    std::string tiff = testing::MakeTiff(std::vector<testing::TiffPage>(kPages, {dot}));
    EXPECT_EQ(Reading().Run(TemporaryFile(tiff).path()), 0);
    for (const char tag : {0, 1}) {  // width and height: tag, kind of number, count, value
        const std::string entry{tag, 1, 3, 0, 1, 0, 0, 0};
        int pages = 0;
        for (size_t at = 0; (at = tiff.find(entry, at)) != std::string::npos; at += entry.size(), ++pages) {
            tiff.replace(at + entry.size(), 2, "\xff\x3f");
        }
        ASSERT_EQ(pages, kPages);
    }
    EXPECT_EQ(Reading().Run(TemporaryFile(tiff).path()), EC_PAGES_TOO_LARGE);
}

struct Dib {
    uint32_t headerSize = 40;
    int32_t width = 3, height = 2;
    uint16_t planes = 1, bits = 24;
    uint32_t compression = 0, colours = 0;

    std::vector<unsigned char> Make(const std::vector<int>& rest) const {
        std::vector<unsigned char> bytes(40);
        std::memcpy(&bytes[0], &headerSize, 4);
        std::memcpy(&bytes[4], &width, 4);
        std::memcpy(&bytes[8], &height, 4);
        std::memcpy(&bytes[12], &planes, 2);
        std::memcpy(&bytes[14], &bits, 2);
        std::memcpy(&bytes[16], &compression, 4);
        std::memcpy(&bytes[32], &colours, 4);
        bytes.insert(bytes.end(), rest.begin(), rest.end());
        return bytes;
    }
};

int ReadDib(const std::vector<unsigned char>& bytes, OVMatrix& out) {
    int code = 0;
    const int answer = OVMatrix::GetMatrixByDIB(bytes.data(), static_cast<int>(bytes.size()), code, 2, out);
    EXPECT_EQ(answer, code);
    return answer;
}

TEST(Dib, EveryFieldIsChecked) {
    struct Case {
        const char* name;
        Dib dib;
        int bytesBehindHeader;
        bool isGood;
    };
    for (const Case& c : std::vector<Case>{
             {"exact length", {}, 24, true},
             {"a byte short", {}, 23, false},
             {"short header", {.headerSize = 39}, 24, false},
             {"header beyond the data", {.headerSize = 4000000000}, 24, false},
             {"long header", {.headerSize = 44}, 28, true},
             {"no width", {.width = 0}, 24, false},
             {"negative width", {.width = -3}, 24, false},
             {"wide", {.width = 65536, .height = 1}, 196608, false},
             {"smallest integer", {.height = INT32_MIN}, 24, false},
             {"huge", {.width = 65535, .height = 65535}, 24, false},
             {"planes", {.planes = 2}, 24, false},
             {"bits", {.bits = 16}, 24, false},
             {"packed", {.compression = 1}, 24, false},
             {"full palette", {.bits = 8}, 1024 + 8, true},
             {"short palette", {.bits = 8, .colours = 2}, 8 + 8, true},
             {"too many colours", {.bits = 1, .colours = 3}, 100, false},
         }) {
        OVMatrix out = MakeGrey({{5}});
        EXPECT_EQ(ReadDib(c.dib.Make(std::vector<int>(c.bytesBehindHeader)), out), c.isGood ? 0 : EC_NO_SOURCE_IMAGE)
            << c.name;
        EXPECT_EQ(out.GetCols(), c.isGood ? 3 : 1) << c.name;
    }
    OVMatrix out;
    int code = 0;
    EXPECT_EQ(OVMatrix::GetMatrixByDIB(nullptr, 100, code, 2, out), EC_NO_SOURCE_IMAGE);
}

TEST(Dib, RowsAndPalettes) {
    struct Case {
        const char* name;
        Dib dib;
        std::vector<int> rest;
        testing::Rows expected;
    };
    const std::vector<int> greyPalette = {10, 10, 10, 0, 200, 200, 200, 0}, redPalette = {10, 10, 10, 0, 0, 0, 255, 0};
    const auto join = [](std::vector<int> a, const std::vector<int>& b) {
        a.insert(a.end(), b.begin(), b.end());
        return a;
    };
    for (const Case& c : std::vector<Case>{
             {"bottom up", {.width = 1}, {1, 2, 3, 0, 4, 5, 6, 0}, {{4, 5, 6}, {1, 2, 3}}},
             {"top down", {.width = 1, .height = -2}, {1, 2, 3, 0, 4, 5, 6, 0}, {{1, 2, 3}, {4, 5, 6}}},
             {"32 bits", {.width = 1, .height = 1, .bits = 32}, {1, 2, 3, 9}, {{1, 2, 3}}},
             {"bits", {.height = 1, .bits = 1, .colours = 2}, join(greyPalette, {0xa0, 0, 0, 0}), {{200, 10, 200}}},
             {"half bytes",
              {.height = 1, .bits = 4, .colours = 2},
              join(greyPalette, {0x01, 0x10, 0, 0}),
              {{10, 200, 200}}},
             {"colours",
              {.width = 2, .height = 1, .bits = 8, .colours = 2},
              join(redPalette, {1, 0, 0, 0}),
              {{0, 0, 255, 10, 10, 10}}},
             {"missing colour",
              {.width = 2, .height = 1, .bits = 8, .colours = 2},
              join(greyPalette, {1, 7, 0, 0}),
              {{200, 0}}},
         }) {
        OVMatrix out;
        ASSERT_EQ(ReadDib(c.dib.Make(c.rest), out), 0) << c.name;
        EXPECT_EQ(GetRowsOf(out), c.expected) << c.name;
    }
}

// Damaged files give a page or a code.
TEST(SlowImageFiles, DamagedFilesNeverHarm) {
    testing::FuzzRun run(5);
    std::vector<FileSample> samples = testing::MakeFileSamples();
    const OVMatrix dot = MakeGrey({{1}});
    samples.push_back({"tiff pages", testing::MakeTiff(std::vector<testing::TiffPage>(50, {dot})), {}});
    const TemporaryFile file("");
    int files = 0, read = 0;
    using Clock = std::chrono::steady_clock;
    for (; run.HasTime(); ++files) {
        file.Write(testing::Damage(samples[run.random() % samples.size()].bytes, run.random));
        Reading reading;
        const auto start = Clock::now();
        read += reading.Run(file.path()) == 0;
        EXPECT_LT(Clock::now() - start, std::chrono::seconds(5)) << "file " << files;
    }
    std::printf("%d files, %d of them readable\n", files, read);
    EXPECT_GT(read, 0);
}

}  // namespace
}  // namespace orvane
