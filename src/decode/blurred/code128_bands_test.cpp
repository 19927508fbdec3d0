/*
 * Draws blurred and scratched Code 128 symbols and checks that DeblurOnedAcrossRows gives back
 * their text or nothing, but no other text. ScratchedCode prepares the whole input in its
 * constructor: three bands and an engine, cut from one picture that depends on the caller's random
 * generator. The tests then shorten or replace these members where they need to and call Read,
 * which tries both directions.
 */
#include "decode/blurred/code128_bands.h"

#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "testing/linear_codes.h"
#include "testing/picture_matrix.h"

namespace orvane::lvx {
namespace {

constexpr int kModulePixels = 4, kBandRows = 40;

// The upright zone of a blurred Code 128 with light scratches across it, cut into bands as the callers do. Modules may
// lack at its start.
struct ScratchedCode {
    ScratchedCode(const std::string& text, double blurModules, int scratches, bool isUpsideDown, std::mt19937& random,
                  int modulesLost = 0) {
        auto symbol = testing::DrawSymbol({"20", text, {}}, 40);
        symbol.modules = symbol.modules.colRange(modulesLost, symbol.modules.cols);
        const auto picture =
            testing::MakePicture(symbol, {.modulePixels = kModulePixels, .blurModules = blurModules}, random);
        const int left = static_cast<int>(picture.corners[0].x) - 2 * kModulePixels;
        const int top = static_cast<int>(picture.corners[0].y) + 4;
        cv::Mat zone = picture.image(cv::Rect(left, top, (symbol.modules.cols + 4) * kModulePixels, 150)).clone();
        for (int i = 0; i < scratches; ++i) {
            // The line moves 60 pixels to the right over the 150 rows, so it damages each band at
            // another place: at the band middles, rows 75, 120 and 25, it lies near x + 30, x + 48
            // and x + 10.
            const int x = static_cast<int>(random() % zone.cols);
            cv::line(zone, {x, 0}, {x + 60, zone.rows}, 210, 2, cv::LINE_AA);
        }
        if (isUpsideDown) cv::rotate(zone, zone, cv::ROTATE_180);
        for (int y : {55, 100, 5}) {
            bands.push_back(MakeOVRefOfObject<OneD_Debluring>(testing::ToMatrix(zone.rowRange(y, y + kBandRows))));
        }
        // The engine covers the same rows as the first band but is an object of its own. Its
        // elements are estimated here, while the bands go in without that.
        engine = MakeOVRefOfObject<OneD_Debluring>(testing::ToMatrix(zone.rowRange(55, 55 + kBandRows)));
        engine->EstimateElements(EstimateMode::kSplitting);
    }
    std::string Read() {
        DecodeHints hints;
        hints.formats = BF_CODE_128;
        // The second direction gets the same bands and engine as the first, with whatever the
        // first try left in them.
        for (int direction : {1, -1}) {
            const auto result = DeblurOnedAcrossRows(bands, *engine, EstimateMode::kSplitting, hints, direction);
            if (result) return result->text;
        }
        return "";
    }

    std::vector<OVRef<OneD_Debluring>> bands;
    OVRef<OneD_Debluring> engine;
};

TEST(DeblurOnedAcrossRows, ReadsScratchedCodesFromSeveralBands) {
    constexpr int kCodes = 8;
    std::mt19937 random(testing::TestSeed(7));
    for (bool isUpsideDown : {false, true}) {
        int read = 0;
        for (int i = 0; i < kCodes; ++i) {
            std::string text;
            for (int k = 0; k < 8; ++k) text += static_cast<char>('A' + random() % 26);
            const std::string found = ScratchedCode(text, 0.7, 2, isUpsideDown, random).Read();
            read += found == text;
            EXPECT_TRUE(found.empty() || found == text) << found << " for " << text;
        }
        // Six of the eight codes must be read. An unread code only lowers this share, while a
        // wrong text fails the test by itself.
        EXPECT_GE(read, kCodes * 3 / 4) << isUpsideDown;
    }
}

TEST(DeblurOnedAcrossRows, EndsOnWhatCannotBeWalked) {
    std::mt19937 random(1);
    ScratchedCode single("BANDS 42", 0.7, 0, false, random), other = single;
    single.bands.resize(1);
    EXPECT_EQ(single.Read(), "BANDS 42");
    other.engine->m_elements.resize(10);  // bands of another print
    EXPECT_EQ(other.Read(), "");
    other.bands.clear();
    EXPECT_EQ(other.Read(), "");

    for (int i = 0; i < 20; ++i) {  // noise, as the walk edits the lists that it follows
        cv::Mat noise(60, 500, CV_8U);
        // One grey value fills a whole column, so the noise looks like bars in every row; the blur
        // below runs through sigmas 1 to 4.
        for (int x = 0; x < noise.cols; ++x) noise.col(x).setTo(random() % 256);
        cv::GaussianBlur(noise, noise, {}, 1.0 + i % 4);
        ScratchedCode code = single;
        code.bands = {MakeOVRefOfObject<OneD_Debluring>(testing::ToMatrix(noise))};
        code.engine = MakeOVRefOfObject<OneD_Debluring>(testing::ToMatrix(noise));
        code.engine->EstimateElements(EstimateMode::kPlain);
        EXPECT_EQ(code.Read(), "");
    }
}

// Blur hides what tells some characters from others, and the check character fits by chance.
TEST(DeblurOnedAcrossRows, MakesNoOtherText) {
    struct Case {
        const char* text;
        int modulesLost;
        double blurModules;
    };
    for (const Case& c : std::vector<Case>{{"OQHBK", 4, 0.9}, {"OJCTCZJK", 5, 0.9}, {"FDBQR", 0, 0.6}}) {
        // A new generator for each case keeps its picture independent of the cases before it.
        std::mt19937 random(1);
        const std::string found = ScratchedCode(c.text, c.blurModules, 0, false, random, c.modulesLost).Read();
        EXPECT_TRUE(found.empty() || found == c.text) << found << " for " << c.text;
    }
}

}  // namespace
}  // namespace orvane::lvx
