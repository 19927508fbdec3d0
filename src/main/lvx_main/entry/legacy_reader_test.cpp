#include "main/lvx_main/entry/legacy_reader.h"

#include <gtest/gtest.h>

#include <climits>
#include <cstdio>
#include <functional>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "platform/base/errorcodes.h"
#include "platform/imaging/ov_matrix.h"
#include "settings/barcode_format.h"
#include "testing/image_file_samples.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

using namespace basic_structures;
using testing::TemporaryFile;

int CountResults(const CBarcodeReader& reader) {
    tagTextResultArray* results = nullptr;
    EXPECT_EQ(reader.GetAllTextResults(&results), EC_OK);
    const int count = results->count;
    EXPECT_EQ(results->results == nullptr, count == 0);
    CBarcodeReader::FreeTextResults(&results);
    EXPECT_FALSE(results);
    return count;
}

TEST(LegacyReader, MissingArgumentsAndSettings) {
    const TemporaryFile settings("{}"), picture(testing::MakeJpeg(OVMatrix(20, 20, OVMatrix::k8U), 0));
    const TemporaryFile withoutItsEnd(testing::MakePnm(OVMatrix(20, 20, OVMatrix::k8U, 255)).substr(0, 300));
    const unsigned char pixels[4] = {};
    CBarcodeReader reader;
    EXPECT_EQ(reader.DecodeFile(picture.path(), "Default"), EC_VALUE_INVALID);
    EXPECT_EQ(reader.DecodeBuffer(pixels, 2, 2, 2, IPF_GRAY_8, ""), EC_VALUE_INVALID);
    EXPECT_EQ(reader.InitRuntimeSettingsWithFile(nullptr, CM_REPLACE, nullptr, 0), EC_NULL_ARGUMENT);
    ASSERT_EQ(reader.InitRuntimeSettingsWithFile(settings.path(), CM_REPLACE, nullptr, 0), EC_OK);
    EXPECT_EQ(reader.DecodeFile(nullptr, ""), EC_NULL_ARGUMENT);
    EXPECT_EQ(reader.DecodeFile(picture.path(), "Unknown"), EC_TEMPLATE_NOT_FOUND);
    EXPECT_EQ(reader.DecodeFile("/nowhere/picture.png", nullptr), EC_FILE_NOT_OPENED);
    EXPECT_EQ(reader.DecodeFile(picture.path(), nullptr), EC_OK);
    EXPECT_EQ(reader.DecodeFile(withoutItsEnd.path(), nullptr), EC_NO_SOURCE_IMAGE);
    EXPECT_EQ(reader.GetAllTextResults(nullptr), EC_NULL_ARGUMENT);
    EXPECT_EQ(CountResults(reader), 0);
    CBarcodeReader::FreeTextResults(nullptr);
}

TEST(LegacyReader, SettingsFilesThatCantBeUsed) {
    CBarcodeReader reader;
    std::string message(40, '#');
    EXPECT_EQ(reader.InitRuntimeSettingsWithFile("/nowhere/settings.json", CM_REPLACE, message.data(), 9),
              EC_FILE_NOT_OPENED);
    EXPECT_EQ(message.substr(0, 10), std::string(OB_GetErrorString(EC_FILE_NOT_OPENED)).substr(0, 8) + '\0' + '#');
    EXPECT_EQ(reader.InitRuntimeSettingsWithFile("/", CM_REPLACE, message.data(), 40), EC_FILE_NOT_OPENED);
    EXPECT_EQ(message.back(), '\0');

    const TemporaryFile good("{}"), broken("{"), misspelt(R"({"Templates": []})");
    const TemporaryFile unknownFormat(R"({
        "LumoraTemplates": [{"Name": "a", "TargetROIDefs": ["b"]}, {"Name": "c"}],
        "TargetROIDefOptions": [{"Name": "b", "Tasks": ["d"]}],
        "BarcodeReaderTaskSettingOptions": [{"Name": "d", "BarcodeFormatIds": ["BF_SQUARE"]}]})");
    const TemporaryFile picture(testing::MakeJpeg(OVMatrix(20, 20, OVMatrix::k8U), 0));
    struct Case {
        const char* name;
        const TemporaryFile& file;
        int code, decodeCode;
        const char* message;  // a part of it
    };
    for (const Case& c :
         {Case{"good", good, EC_OK, EC_OK, "unchanged"},
          {"broken, in place of the good one", broken, EC_JSON_KIND_INVALID, EC_TEMPLATE_NOT_FOUND, "Line 1"},
          {"warning", misspelt, EC_WARNING, EC_WARNING, "Templates: "},
          {"unknown format", unknownFormat, EC_VALUE_INVALID, EC_VALUE_INVALID, "[0].BarcodeFormatIds"}}) {
        char text[200] = "unchanged";
        EXPECT_EQ(reader.InitRuntimeSettingsWithFile(c.file.path(), CM_REPLACE, text, sizeof text), c.code) << c.name;
        EXPECT_NE(std::string(text).find(c.message), std::string::npos) << c.name << ": " << text;
        EXPECT_EQ(reader.DecodeFile(picture.path(), ""), c.decodeCode) << c.name;
    }
    reader.InitRuntimeSettingsWithFile(unknownFormat.path(), CM_REPLACE, nullptr, 0);
    EXPECT_EQ(reader.DecodeFile(picture.path(), "c"), EC_OK) << "the template without a fault";
}

TEST(LegacyReader, BuffersAreReadWithinTheirSize) {
    const TemporaryFile settings("{}");
    CBarcodeReader reader;
    ASSERT_EQ(reader.InitRuntimeSettingsWithFile(settings.path(), CM_REPLACE, nullptr, 0), EC_OK);
    struct Case {
        const char* name;
        int width, height, stride, format, bytes, code;
    };
    for (const Case& c : std::vector<Case>{
             {"grey", 12, 10, 12, IPF_GRAY_8, 120, EC_OK},
             {"grey of 16 bits", 12, 10, 24, IPF_GRAY_16, 240, EC_OK},
             {"bits", 12, 10, 2, IPF_BINARY_1, 20, EC_OK},
             {"colour", 12, 10, 36, IPF_RGB_24, 360, EC_OK},
             {"colour with alpha", 12, 10, 48, IPF_BGRA_32, 480, EC_OK},
             {"no column", 0, 10, 12, IPF_GRAY_8, 0, EC_NULL_ARGUMENT},
             {"negative width", -1, 10, 12, IPF_GRAY_8, 0, EC_NULL_ARGUMENT},
             {"rows overlap", 12, 10, 35, IPF_RGB_24, 0, EC_NULL_ARGUMENT},
             {"row bytes beyond 32 bits", 1 << 30, 1, INT_MAX, IPF_BGRA_32, 0, EC_NULL_ARGUMENT},
             {"unknown format", 12, 10, 12, 1000, 0, EC_NULL_ARGUMENT},
         }) {
        const std::vector<unsigned char> pixels(c.bytes + 1, 255);  // null means something else
        const int code =
            reader.DecodeBuffer(pixels.data(), c.width, c.height, c.stride, ImagePixelFormat(c.format), "");
        EXPECT_EQ(code, c.code) << c.name;
    }
    EXPECT_EQ(reader.DecodeBuffer(nullptr, 12, 10, 12, IPF_GRAY_8, ""), EC_NULL_ARGUMENT);
    EXPECT_EQ(CountResults(reader), 0);
}

TEST(LegacyReader, FilesAndBuffersGiveTheSameCode) {
    const std::string text = "Article 4711";
    std::mt19937 random(1);
    const testing::SymbolPicture picture = MakePicture(testing::DrawSymbol({"58", text, {}}), {}, random);
    const TemporaryFile settings("{}"), file("");
    testing::WritePicture(std::string(file.path()) + ".png", picture.image);
    const std::string png = std::string(file.path()) + ".png";
    CBarcodeReader reader;
    ASSERT_EQ(reader.InitRuntimeSettingsWithFile(settings.path(), CM_REPLACE, nullptr, 0), EC_OK);

    std::vector<tagTextResultArray*> readings(3);
    EXPECT_EQ(reader.DecodeFile(png.c_str(), ""), EC_OK);
    EXPECT_EQ(reader.GetAllTextResults(&readings[0]), EC_OK);
    EXPECT_EQ(reader.DecodeFile(png.c_str(), "Default"), EC_OK);
    EXPECT_EQ(reader.GetAllTextResults(&readings[1]), EC_OK);
    EXPECT_EQ(reader.DecodeBuffer(picture.image.data, picture.image.cols, picture.image.rows,
                                  static_cast<int>(picture.image.step[0]), IPF_GRAY_8, nullptr),
              EC_OK);
    EXPECT_EQ(reader.GetAllTextResults(&readings[2]), EC_OK);
    std::remove(png.c_str());

    for (tagTextResultArray* reading : readings) {
        ASSERT_EQ(reading->count, 1);
        const tagTextResult& result = *reading->results[0];
        EXPECT_EQ(result.text, text);
        EXPECT_EQ(result.format, BF_QR_CODE);
        const tagLocalizationRecord& place = *result.localization;
        const auto corner = [](int x, int y) { return cv::Point2f(static_cast<float>(x), static_cast<float>(y)); };
        const testing::Corners found{corner(place.x1, place.y1), corner(place.x2, place.y2), corner(place.x3, place.y3),
                                     corner(place.x4, place.y4)};
        EXPECT_LT(testing::LargestCornerDistance(picture.corners, found), 2 * picture.modulePixels);
        CBarcodeReader::FreeTextResults(&reading);
    }
}

TEST(LegacyReader, CallsThatItDoesntKnowLeaveNoOldResults) {
    std::mt19937 random(1);
    const cv::Mat image = MakePicture(testing::DrawSymbol({"58", "old", {}}), {}, random).image;
    const TemporaryFile settings("{}");
    CBarcodeReader reader;
    ASSERT_EQ(reader.InitRuntimeSettingsWithFile(settings.path(), CM_REPLACE, nullptr, 0), EC_OK);
    char message[80] = "";
    const std::function<int()> calls[] = {
        [&] { return reader.DecodeBase64String("iVBORw==", ""); }, [&] { return reader.DecodeDIB(message, ""); },
        [&] { return reader.DecodeFileInMemory(image.data, 4, ""); },
        [&] { return reader.InitRuntimeSettingsWithString("{}", CM_REPLACE, message, sizeof message); }};
    for (const std::function<int()>& call : calls) {
        reader.DecodeBuffer(image.data, image.cols, image.rows, static_cast<int>(image.step[0]), IPF_GRAY_8, "");
        ASSERT_EQ(CountResults(reader), 1);
        EXPECT_EQ(call(), EC_REPLACE_NOT_SUPPORTED);
        EXPECT_EQ(CountResults(reader), 0);
    }
    EXPECT_STREQ(message, OB_GetErrorString(EC_REPLACE_NOT_SUPPORTED));
}

TEST(LegacyReader, ServesSeveralThreads) {
    const TemporaryFile settings("{}");
    const std::vector<unsigned char> pixels(40 * 40, 255);
    CBarcodeReader reader;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            for (int round = 0; round < 5; ++round) {
                EXPECT_EQ(reader.InitRuntimeSettingsWithFile(settings.path(), CM_REPLACE, nullptr, 0), EC_OK);
                EXPECT_EQ(reader.DecodeBuffer(pixels.data(), 40, 40, 40, IPF_GRAY_8, ""), EC_OK);
                EXPECT_EQ(CountResults(reader), 0);
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace orvane::lvx
