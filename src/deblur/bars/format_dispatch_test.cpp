#include <gtest/gtest.h>

#include "deblur/bars/oned_debluring.h"
#include "testing/linear_codes.h"
#include "testing/picture_matrix.h"

namespace orvane::lvx {
namespace {

using enum EstimateMode;
using enum FormatMethod;
using testing::SymbolRequest;

DeblurredWidths Deblur(OneD_Debluring& engine, FormatMethod method, uint64_t format) {
    return engine.DeblurOnedByFormat({.method = method, .format = format, .wantedFormats = BF_ONED});
}

// Whether the settled counts and one candidate of every group say what was drawn.
bool Offers(const DeblurredWidths& out, const std::vector<int>& modules) {
    size_t at = 0;
    for (const ModuleCountEntry& entry : out.entries) {
        std::vector<std::vector<int>> choices{{entry.moduleCount}};
        if (entry.groupIndex >= 0) {
            const CandidateGroup& group = out.groups[entry.groupIndex];
            choices.clear();
            for (int c = 0; c < group.candidateCount; ++c) choices.push_back(group.candidates[c].moduleCounts);
        }
        const auto fits = [&](const std::vector<int>& counts) {
            return at + counts.size() <= modules.size() && std::equal(counts.begin(), counts.end(), &modules[at]);
        };
        if (choices.empty() || std::none_of(choices.begin(), choices.end(), fits)) return false;
        at += choices[0].size();
    }
    return at == modules.size();
}

std::vector<int> DrawnModules(const cv::Mat& symbol, bool isTwoWidth) {
    std::vector<int> runs{1};
    for (int x = 1; x < symbol.cols; ++x) {
        if (symbol.at<uint8_t>(0, x) != symbol.at<uint8_t>(0, x - 1)) runs.push_back(0);
        ++runs.back();
    }
    for (int& run : runs) run = isTwoWidth && run > 1 ? 3 : run;
    return runs;
}

cv::Mat WithWideElements(const cv::Mat& symbol, int wideModules) {
    std::vector<cv::Mat> runs;
    for (int x = 0, length = 1; x < symbol.cols; x += length) {
        for (length = 1; x + length < symbol.cols && symbol.at<uint8_t>(0, x + length) == symbol.at<uint8_t>(0, x);) {
            ++length;
        }
        runs.push_back(cv::repeat(symbol.col(x), 1, length > 1 ? wideModules : 1));
    }
    cv::Mat widened;
    cv::hconcat(runs, widened);
    return widened;
}

TEST(DeblurOnedByFormat, CountsTheModulesOfBlurredCodes) {
    struct Case {
        SymbolRequest request;
        uint64_t format;
        double modulePixels, blurModules;
        FormatMethod method;
        bool isReversed = false;
        int wideModules = 0;  // 0: as the encoder draws them
    };
    const std::vector<FormatDecodeStat> forward{{{50, 0}, BF_CODE_128}, {{50, 0}, BF_CODE_93}};
    const std::vector<FormatDecodeStat> reversed{{{0, 50}, BF_CODE_128}, {{0, 50}, BF_CODE_93}};
    std::mt19937 random(3);
    for (const Case& c : std::vector<Case>{
             {{"20", "Hello 42", {}}, BF_CODE_128, 4, 0.75, kStartStop},
             {{"20", "Hello 42", {}}, BF_CODE_128, 4, 0.75, kStartStop, true},
             {{"20", "Hello 42", {}}, BF_CODE_128, 4, 0.55, kGreyClusters},
             {{"25", "CODE 93", {}}, BF_CODE_93, 3, 0.75, kStartStop},
             {{"25", "CODE 93", {}}, BF_CODE_93, 3, 0.75, kStartStop, true},
             {{"8", "CODE39", {}}, BF_CODE_39, 4, 0.85, kStartStop},
             {{"8", "CODE39", {}}, BF_CODE_39, 3, 0.75, kStartStop, true},
             {{"3", "01234567", {}}, BF_ITF, 3, 0.75, kGreyClusters},
             {{"13", "590123412345", {"--guarddescent=0"}}, BF_EAN_13 | BF_UPC_A, 4, 0.6, kStartStop},
             {{"18", "A40156B", {}}, 0, 4, 0.6, kNarrowWidths},
             {{"18", "A40156B", {}}, 0, 4, 0.75, kNarrowWidths, false, 3},
             {{"37", "159083", {"--guarddescent=0"}}, BF_UPC_E, 4, 0.75, kGreyClusters},
         }) {
        auto symbol = testing::DrawSymbol(c.request, 20);
        if (c.wideModules > 0) symbol.modules = WithWideElements(symbol.modules, c.wideModules);
        if (c.isReversed) cv::flip(symbol.modules, symbol.modules, 1);
        const auto picture =
            testing::MakePicture(symbol, {.modulePixels = c.modulePixels, .blurModules = c.blurModules}, random);
        const int middle = picture.image.rows / 2;
        OneD_Debluring engine(testing::ToMatrix(picture.image.rowRange(middle - 4, middle + 4)));
        engine.EstimateElements(kPlain);
        engine.EstimateElements(kPlain, /*restoreOnly=*/true);
        auto votes = c.isReversed ? reversed : forward;
        engine.m_decodeContext = &votes;
        const DeblurredWidths out = Deblur(engine, c.method, c.format);
        ASSERT_FALSE(out.IsEmpty()) << c.request.data;
        EXPECT_TRUE(Offers(out, DrawnModules(symbol.modules, out.isTwoWidth)))
            << c.request.data << " blurred by " << c.blurModules << (c.isReversed ? " reversed" : "");
        EXPECT_NEAR(out.moduleSize, c.modulePixels, 1) << c.request.data;
    }
}

// Every other count that is left open for a digit multiplies the texts that have to be tried.
TEST(DeblurOnedByFormat, SettlesTheRepairedDigitsOfUpcE) {
    std::mt19937 random(3);
    const auto symbol = testing::DrawSymbol({"37", "0228575", {"--guarddescent=0"}}, 20);
    const auto picture = testing::MakePicture(symbol, {.modulePixels = 5, .blurModules = 0.75}, random);
    const int middle = picture.image.rows / 2;
    OneD_Debluring engine(testing::ToMatrix(picture.image.rowRange(middle - 4, middle + 4)));
    engine.EstimateElements(kSplitting);
    const DeblurredWidths out = Deblur(engine, kGreyClusters, BF_UPC_E);
    EXPECT_TRUE(out.groups.empty());
    EXPECT_TRUE(Offers(out, DrawnModules(symbol.modules, false)));
}

// The last character that is seen isn't a stop character because one belongs there.
TEST(DeblurOnedByFormat, CutCode39GetsNoEnd) {
    constexpr int kPixels = 4, kElementsOfCharacter = 10;
    std::mt19937 random(3);
    const auto symbol = testing::DrawSymbol({"8", "CODE39", {}}, 20);
    const auto picture = testing::MakePicture(symbol, {.modulePixels = kPixels, .blurModules = 0.5}, random);
    std::vector<int> modules = DrawnModules(symbol.modules, false);
    int shown = static_cast<int>(picture.corners[0].x);
    for (size_t i = 0; i + kElementsOfCharacter < modules.size(); ++i) shown += modules[i] * kPixels;
    cv::Mat band = picture.image.rowRange(picture.image.rows / 2 - 4, picture.image.rows / 2 + 4).clone();
    band.colRange(shown, band.cols).setTo(235);
    OneD_Debluring engine(testing::ToMatrix(band));
    engine.EstimateElements(kPlain);
    engine.EstimateElements(kPlain, /*restoreOnly=*/true);
    const DeblurredWidths out = Deblur(engine, kStartStop, BF_CODE_39);
    ASSERT_FALSE(out.IsEmpty());
    modules = DrawnModules(symbol.modules, true);
    modules.resize(modules.size() - kElementsOfCharacter);
    EXPECT_TRUE(Offers(out, modules));
}

TEST(DeblurOnedByFormat, AnswersNothingForWhatIsNoCode) {
    auto image = MakeOVRefOfObject<OVMatrix>(8, 200, OVMatrix::k8U);
    for (int row = 0; row < 8; ++row) std::fill_n(image->ptr(row), 200, uint8_t(200));
    OneD_Debluring engine(image);
    engine.EstimateElements(kPlain);
    EXPECT_TRUE(Deblur(engine, kStartStop, BF_CODE_128).IsEmpty());

    // Every method on every list length: the lists may be shorter than the format's patterns.
    std::mt19937 random(1);
    for (int width = 10; width < 200; width += 3) {
        for (int x = 0; x < 200; ++x) {
            const auto grey = static_cast<uint8_t>(x < width ? random() % 256 : 200);
            for (int row = 0; row < 8; ++row) image->ptr(row)[x] = grey;
        }
        OneD_Debluring noise(image);
        for (auto mode : {kPlain, kSplitting, kFineSplitting, kTight, kEan13}) {
            noise.EstimateElements(mode);
            for (auto method :
                 {kSinglePass, kNarrowWidths, kStartStop, kGreyClusters, kDelayedStartStop, kExtremeLevels}) {
                for (uint64_t format : {uint64_t(0), uint64_t(BF_CODE_128), uint64_t(BF_CODE_39), uint64_t(BF_UPC_E),
                                        uint64_t(BF_EAN_13 | BF_UPC_A), uint64_t(BF_ITF)}) {
                    noise.EstimateElements(mode, /*restoreOnly=*/true);
                    const DeblurredWidths out = Deblur(noise, method, format);
                    for (const CandidateGroup& group : out.groups) EXPECT_LE(group.candidateCount, 8);
                }
            }
        }
    }
}

}  // namespace
}  // namespace orvane::lvx
