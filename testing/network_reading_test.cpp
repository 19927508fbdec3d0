#include <gtest/gtest.h>
#include <json/json.h>

#include <random>
#include <sstream>
#include <string>
#include <vector>

#include "testing/linear_codes.h"
#include "testing/page_reader.h"
#include "testing/tiny_network.h"

namespace orvane::testing {
namespace {

// The usual settings with these modes in a section's first stage.
std::string MakeSettings(const std::string& sectionName, const std::string& stageName, const std::string& listName,
                         const std::string& modes) {
    Json::Value settings, list;
    std::istringstream(MakeUsualSettings(1)) >> settings;
    std::istringstream(modes) >> list;
    for (Json::Value& section : settings["BarcodeReaderTaskSettingOptions"][0]["SectionArray"]) {
        if (section["Section"] != sectionName) continue;
        section["StageArray"][0]["Stage"] = stageName;
        section["StageArray"][0][listName] = list;
    }
    return settings.toStyledString();
}

TEST(NetworkModes, ASequenceNetworkReadsWhatIsTooBlurred) {
    const LinearCode& code = GetLinearCode(BF_EAN_13);
    std::mt19937 random(TestSeed(2));
    const DrawnSymbol symbol = DrawSymbol(code.request);
    std::vector<int> elements[2];
    int index = 0;
    for (int width : MeasureWidths(symbol, 1, 0, random)) elements[index++ % 2].push_back(width);
    TinyNetwork network;  // knows this code by heart
    for (int colour : {0, 1}) {
        const std::vector<float> head = WriteHead(elements[colour], 5, 9, colour);
        network.AddAnswer(colour ? "spaces" : "bars", {1, static_cast<int>(head.size()) / 5, 5}, head, 1);
    }
    const ModelFolder folder("reading");
    folder.Add("KnowsOneCode", network.Write({1, 1, 32, 256}),
               R"({"Kind": "ctc", "InputWidth": 256, "InputHeight": 32, "BarcodeFormats": ["BF_EAN_13", "BF_UPC_A"]})");

    const auto makeSettings = [](const std::string& modes) {
        return MakeSettings("BarcodeDecoding", "DecodeBarcodes", "DeblurModes", modes);
    };
    PageReader plain(makeSettings(R"([{"Mode": "DM_THRESHOLD_BINARIZATION"}])"));
    PageReader asking(makeSettings(R"([{"Mode": "DM_THRESHOLD_BINARIZATION"},
                                       {"Mode": "DM_NEURAL_NETWORK", "ModelNameArray": ["KnowsOneCode"]}])"));
    const SymbolPicture picture =
        MakePicture(symbol, {.modulePixels = 3, .degrees = 12, .blurModules = 1.1}, random);
    EXPECT_TRUE(plain.Read(picture.image).empty());
    const std::vector<ReadCode> codes = asking.Read(picture.image);
    ASSERT_EQ(codes.size(), 1u);
    EXPECT_EQ(codes[0].text, code.text);
    EXPECT_LT(LargestCornerDistance(picture.corners, codes[0].corners), 15);
}

}  // namespace
}  // namespace orvane::testing
