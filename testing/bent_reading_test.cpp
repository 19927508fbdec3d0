#include <gtest/gtest.h>
#include <json/json.h>

#include <sstream>

#include "testing/bent_picture.h"
#include "testing/page_reader.h"

namespace orvane::testing {
namespace {

// The usual settings, with a second look at codes that weren't read as they lie.
std::string MakeSettingsForBentCodes(const char* mode) {
    Json::Value settings;
    std::istringstream(MakeUsualSettings(1)) >> settings;
    for (Json::Value& section : settings["BarcodeReaderTaskSettingOptions"][0]["SectionArray"]) {
        if (section["Section"] != "BarcodeDecoding") continue;
        Json::Value stage;
        stage["Stage"] = "ResistDeformation";
        stage["DeformationResistingModes"][0]["Mode"] = "DRM_SKIP";
        stage["DeformationResistingModes"][1]["Mode"] = mode;
        section["StageArray"].append(stage);
    }
    return settings.toStyledString();
}

TEST(BentReading, CodesAreReadWhereTheSettingsAskForIt) {
    constexpr double kArc = 3.1416;
    const Bend waves{12, 12}, highWaves{16, 16}, arcs{40, 40, kArc, kArc};
    const std::string text = "bent and wrinkled paper 7919";
    PageReader usual(1);
    const struct {
        const char* mode;
        Bend bend;
        double blurModules;
    } cases[] = {{"DRM_DEWRINKLE", highWaves, 0},
                 {"DRM_DEWRINKLE", waves, 0.2},
                 {"DRM_AUTO", highWaves, 0},
                 {"DRM_BROAD_WARP", arcs, 0}};
    for (const auto& [mode, bend, blurModules] : cases) {
        PageReader resisting(MakeSettingsForBentCodes(mode));
        for (const auto& [symbology, version] : std::initializer_list<std::pair<const char*, const char*>>{
                 {"71", "--vers=9"}, {"71", "--vers=10"}, {"58", "--vers=3"}, {"58", "--vers=7"}}) {
            const std::string name = std::string(mode) + " " + symbology + version;
            std::mt19937 random(3);
            Look look;
            look.modulePixels = 8;
            look.blurModules = blurModules;
            const SymbolPicture flat = MakePicture(DrawSymbol({symbology, text, {version}}), look, random);
            const SymbolPicture bent = BendPicture(flat, bend);
            EXPECT_TRUE(usual.Read(bent.image).empty()) << name;
            const std::vector<ReadCode> codes = resisting.Read(bent.image);
            ASSERT_EQ(codes.size(), 1u) << name;
            EXPECT_EQ(codes[0].text, text) << name;
            EXPECT_LE(LargestCornerDistance(bent.corners, codes[0].corners), look.modulePixels) << name;
        }
    }
}

TEST(BentReading, TextAroundACodeMovesNoCorner) {
    PageReader reader(MakeSettingsForBentCodes("DRM_DEWRINKLE"));
    const struct {
        const char *symbology, *version, *text;
        double quietModules, bendPixels;
        uint32_t seed;  // of the text around
    } cases[] = {
        {"58", "--vers=2", "bent code 35000105", 4, 20, 128},   {"58", "--vers=3", "bent code 72000216", 4, 8, 165},
        {"71", "--vers=7", "bent code 47000141", 2, 16, 140},   {"71", "--vers=8", "bent code 10261327", 2, 22, 1033},
        {"71", "--vers=10", "bent code 10071271", 2, 14, 1009}, {"71", "--vers=11", "bent code 10197975", 2, 14, 1025}};
    for (const auto& [symbology, version, text, quietModules, bendPixels, seed] : cases) {
        std::mt19937 random(seed);
        Look look;
        look.modulePixels = 8;
        look.marginModules = 14;
        SymbolPicture flat = MakePicture(DrawSymbol({symbology, text, {version}}), look, random);
        PutTextAround(flat, quietModules, random);
        const SymbolPicture bent = BendPicture(flat, {bendPixels, bendPixels});
        const std::vector<ReadCode> codes = reader.Read(bent.image);
        ASSERT_EQ(codes.size(), 1u) << text;
        EXPECT_EQ(codes[0].text, text);
        EXPECT_LE(LargestCornerDistance(bent.corners, codes[0].corners), 2 * look.modulePixels) << text;
    }
}

}  // namespace
}  // namespace orvane::testing
