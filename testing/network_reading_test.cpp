/*
 * Tests that neural networks named in the settings take part in localization and deblurring,
 * without any trained model. Each test builds a tiny network with a fixed answer made from the
 * symbol it has drawn, stores it with a JSON description in a model folder, and names it in the
 * settings of a reader. A second reader without that network gets the same picture and must return
 * nothing, so a code that is read can be put down to the network. The folder has to hold the model
 * before the picture is read.
 */
#include <gtest/gtest.h>
#include <json/json.h>

#include <opencv2/imgproc.hpp>
#include <random>
#include <sstream>
#include <string>
#include <vector>

#include "testing/linear_codes.h"
#include "testing/page_reader.h"
#include "testing/tiny_network.h"

namespace orvane::testing {
namespace {

// The usual settings with other modes in the first stage of one section or both.
struct Modes {
    std::string localization{}, deblurring{};
};

// Edits the parsed usual settings for one thread and writes them back as text, so whatever isn't
// named in the modes stays as it was.
std::string MakeSettings(const Modes& modes) {
    Json::Value settings;
    std::istringstream(MakeUsualSettings(1)) >> settings;
    const auto setModes = [](Json::Value& section, const char* stage, const char* list, const std::string& text) {
        // A section without a text of its own keeps its first stage untouched.
        if (text.empty()) return;
        section["StageArray"][0]["Stage"] = stage;
        // The text has to be valid JSON: the stream operator of JsonCpp throws on a parse error,
        // so a mistyped list stops the test here.
        std::istringstream(text) >> section["StageArray"][0][list];
    };
    for (Json::Value& section : settings["BarcodeReaderTaskSettingOptions"][0]["SectionArray"]) {
        if (section["Section"] == "BarcodeLocalization") {
            setModes(section, "LocalizeCandidateBarcodes", "LocalizationModes", modes.localization);
        } else if (section["Section"] == "BarcodeDecoding") {
            setModes(section, "DecodeBarcodes", "DeblurModes", modes.deblurring);
        }
    }
    return settings.toStyledString();
}

// The mean of the corners is the same whichever corner comes first, so it can be compared even if
// a code is reported turned round.
cv::Point2f CentreOf(const Corners& corners) { return (corners[0] + corners[1] + corners[2] + corners[3]) * 0.25f; }

TEST(NetworkModes, ASequenceNetworkReadsWhatIsTooBlurred) {
    const LinearCode& code = GetLinearCode(BF_EAN_13);
    std::mt19937 random(TestSeed(2));
    const DrawnSymbol symbol = DrawSymbol(code.request);
    std::vector<int> elements[2];
    int index = 0;
    // Bars and spaces alternate, so even indices go to elements[0], the bars, and odd ones to
    // elements[1], the spaces.
    for (int width : MeasureWidths(symbol, 1, 0, random)) elements[index++ % 2].push_back(width);
    TinyNetwork network;  // knows this code by heart
    for (int colour : {0, 1}) {
        const std::vector<float> head = WriteHead(elements[colour], 5, 9, colour);
        // The head is a flat list with five values for each step, so its length gives the middle
        // dimension: 200 values would make the shape {1, 40, 5}.
        network.AddAnswer(colour ? "spaces" : "bars", {1, static_cast<int>(head.size()) / 5, 5}, head, 1);
    }
    const ModelFolder folder("reading");
    folder.Add("KnowsOneCode", network.Write({1, 1, 32, 256}),
               R"({"Kind": "ctc", "InputWidth": 256, "InputHeight": 32, "BarcodeFormats": ["BF_EAN_13", "BF_UPC_A"]})");

    PageReader plain(MakeSettings({.deblurring = R"([{"Mode": "DM_THRESHOLD_BINARIZATION"}])"}));
    PageReader asking(MakeSettings({.deblurring = R"([{"Mode": "DM_THRESHOLD_BINARIZATION"},
                                       {"Mode": "DM_NEURAL_NETWORK", "ModelNameArray": ["KnowsOneCode"]}])"}));
    const SymbolPicture picture = MakePicture(symbol, {.modulePixels = 3, .degrees = 12, .blurModules = 1.1}, random);
    // Thresholding alone has to fail on this blur. Otherwise the reading below would say nothing
    // about the network, which is all that the second reader adds.
    EXPECT_TRUE(plain.Read(picture.image).empty());
    const std::vector<ReadCode> codes = asking.Read(picture.image);
    ASSERT_EQ(codes.size(), 1u);
    EXPECT_EQ(codes[0].text, code.text);
    // With modules of 3 pixels this allows a corner to be a little over eight modules off.
    EXPECT_LT(LargestCornerDistance(picture.corners, codes[0].corners), 25);
}

TEST(NetworkModes, ALocalizationNetworkFindsCodesAlone) {
    std::mt19937 random(TestSeed(2));
    const ModelFolder folder("locating");
    const auto makeSettings = [](const std::string& model) {
        return MakeSettings({R"([{"Mode": "LM_NEURAL_NETWORK", "ModelNameArray": [")" + model + R"("]}])", ""});
    };
    // No model of this name is added to the folder. The settings still have to be accepted, since
    // a PageReader throws when they are refused, and the reader then has to find nothing.
    PageReader blind(makeSettings("NoSuchModel"));
    for (const auto& [symbology, format] : std::initializer_list<std::pair<const char*, const char*>>{
             {"20", "BF_CODE_128"}, {"58", "BF_QR_CODE"}, {"55", "BF_PDF417"}, {"71", "BF_DATAMATRIX"}}) {
        const DrawnSymbol symbol = DrawSymbol({symbology, "Found by a network", {}});
        const SymbolPicture picture = MakePicture(symbol, {.modulePixels = 4, .marginModules = 20}, random);
        const int width = picture.image.cols, height = picture.image.rows;
        std::vector<float> region;  // a little too small, as networks answer
        for (const cv::Point2f& corner : picture.corners) {
            // Every corner moves 3 pixels towards the middle on both axes: in a picture 400 wide,
            // x = 80 becomes 83 and x = 320 becomes 317. This relies on the symbol being upright
            // and around the middle.
            region.push_back(corner.x + (corner.x < float(width) / 2 ? 3.0f : -3.0f));
            region.push_back(corner.y + (corner.y < float(height) / 2 ? 3.0f : -3.0f));
        }
        // Eight coordinates and these two values make up the ten of the shape {1, 1, 10}.
        region.insert(region.end(), {0.9f, 1});
        TinyNetwork network;
        network.AddAnswer("regions", {1, 1, 10}, region, 1);
        const std::string name = std::string("Locates") + symbology;
        // The network takes the picture at its own size, so the region can be given in pixels of
        // the picture. The shape has the height before the width.
        folder.Add(name, network.Write({1, 1, height, width}),
                   R"({"Kind": "localization", "InputWidth": )" + std::to_string(width) + R"(, "InputHeight": )" +
                       std::to_string(height) + R"(, "BarcodeFormats": [")" + format + R"("], "Labels": [")" + format +
                       R"("]})");
        PageReader reader(makeSettings(name));
        const std::vector<ReadCode> codes = reader.Read(picture.image);
        ASSERT_EQ(codes.size(), 1u) << format;
        EXPECT_EQ(codes[0].text, "Found by a network");
        // The region itself is 3 pixels off on each axis, about 4.2 along the diagonal, which
        // leaves some room below 8.
        EXPECT_LT(LargestCornerDistance(picture.corners, codes[0].corners), 8) << format;
        EXPECT_TRUE(blind.Read(picture.image).empty()) << format;
    }
}

TEST(NetworkModes, ADeblurNetworkMakesCodesReadable) {
    constexpr int kWidth = 400, kHeight = 32;
    std::mt19937 random(TestSeed(2));
    const DrawnSymbol symbol = DrawSymbol({"20", "Sharper 42", {}});
    // Whatever it is shown, the network answers the sharp print, with as much paper as beside every zone.
    const int columns = static_cast<int>(kWidth / 1.24), left = (kWidth - columns) / 2;
    // Of the 400 columns the print takes 322 (400 / 1.24, cut to an integer), from column 39 up to
    // 361, and paper fills the 39 on either side.
    cv::Mat row(1, kWidth, CV_8U, cv::Scalar(235)), print;
    cv::resize(symbol.modules.row(symbol.modules.rows / 2), print, cv::Size(columns, 1), 0, 0, cv::INTER_AREA);
    print.copyTo(row.colRange(left, left + columns));
    std::vector<float> answer;
    // Three channels of 32 equal lines, scaled from bytes to the range 0 to 1, give 3 * 32 * 400 =
    // 38400 values, just what the shape below asks for.
    for (int i = 0; i < 3 * kHeight; ++i) {
        for (int x = 0; x < kWidth; ++x) answer.push_back(float(row.at<uint8_t>(x)) / 255);
    }
    TinyNetwork network;
    network.AddAnswer("out", {1, 3, kHeight, kWidth}, answer, 3);
    const ModelFolder folder("sharpening");
    folder.Add("Sharpens", network.Write({1, 3, kHeight, kWidth}),
               R"({"Kind": "deblur", "InputWidth": 400, "InputHeight": 32, "BarcodeFormats": ["BF_ONED"]})");

    PageReader plain(MakeSettings({.deblurring = R"([{"Mode": "DM_THRESHOLD_BINARIZATION"}])"}));
    const std::string withNetwork = R"([{"Mode": "DM_THRESHOLD_BINARIZATION"},
                                           {"Mode": "DM_NEURAL_NETWORK", "ModelNameArray": ["Sharpens"]}])";
    PageReader anyMode(MakeSettings({.deblurring = withNetwork}));
    PageReader oneMode(MakeSettings({R"([{"Mode": "LM_CONNECTED_BLOCKS"}])", withNetwork}));
    for (double degrees : {0, 15, 90}) {
        const SymbolPicture picture = MakePicture(
            symbol, {.modulePixels = 3, .degrees = degrees, .blurModules = 1.1, .marginModules = 25}, random);
        EXPECT_TRUE(plain.Read(picture.image).empty()) << degrees;
        for (PageReader* reader : {&anyMode, &oneMode}) {  // zones that were found twice, zones that were left over
            const std::vector<ReadCode> codes = reader->Read(picture.image);
            ASSERT_EQ(codes.size(), 1u) << degrees;
            EXPECT_EQ(codes[0].text, "Sharper 42");
            EXPECT_LT(cv::norm(CentreOf(picture.corners) - CentreOf(codes[0].corners)), 12) << degrees;
        }
    }
}

}  // namespace
}  // namespace orvane::testing
