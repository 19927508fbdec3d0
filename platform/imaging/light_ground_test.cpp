/*
 * Draws pages dark on white, hands HasLightGround their inverse and compares the answer with the
 * one listed. Text alone, evenly or unevenly lit, and noisy blank paper must give false. A pasted
 * block of light modules must give true, because the inversion turns it into dark modules on a
 * ground lighter than the paper around it.
 */
#include "platform/imaging/light_ground.h"

#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>
#include <vector>

#include "platform/imaging/ov_matrix_cv.h"

namespace orvane {
namespace {

cv::Mat LitFromOneSide(const cv::Mat& page) {
    cv::Mat lamp(page.size(), CV_8U);
    // On a page 400 pixels wide the lamp falls from 255 in the first column to 156 in the last.
    for (int x = 0; x < page.cols; ++x) lamp.col(x) = 255 - 100 * x / page.cols;
    cv::Mat lit;
    cv::multiply(page, lamp, lit, 1 / 255.0);
    return lit;
}

cv::Mat WithNoise(const cv::Mat& page, double sigma) {
    // Signed, or the negative half of the noise would be lost. The page is squeezed into 30 to 234
    // to leave room for noise at both ends.
    cv::Mat noise(page.size(), CV_16S), noisy;
    cv::randn(noise, 0, sigma);
    cv::add(page * 0.8 + 30, noise, noisy, {}, CV_8U);
    return noisy;
}

// Light modules on a ground of this grey, in the midst of the page.
cv::Mat WithLightCode(const cv::Mat& page, int ground) {
    constexpr int kModule = 4, kSide = 12, kMargin = 3;
    cv::Mat modules(kSide, kSide, CV_8U), code;
    // The upper bound is exclusive, so a module is 0 or 1. With its margin the block has 18
    // modules, or 72 pixels, a side.
    cv::randu(modules, 0, 2);
    cv::copyMakeBorder(modules, modules, kMargin, kMargin, kMargin, kMargin, cv::BORDER_CONSTANT, 0);
    cv::resize(modules, code, {}, kModule, kModule, cv::INTER_NEAREST);
    cv::Mat with = page.clone();
    cv::Mat(ground + code * (255 - ground)).copyTo(with(cv::Rect({200, 200}, code.size())));
    return with;
}

TEST(LightGround, IsWhereTheInvertedPageMayHoldACode) {
    cv::Mat text(400, 400, CV_8U, cv::Scalar(255));
    for (int y = 30; y < text.rows; y += 24) {
        cv::putText(text, "Thirty-two boxes, white", {10, y}, cv::FONT_HERSHEY_SIMPLEX, 0.8, 0, 2);
    }
    const cv::Mat paper(2000, 1500, CV_8U, cv::Scalar(255));
    struct Case {
        const char* name;
        cv::Mat page;
        bool hasGround;
    };
    for (const Case& c : std::vector<Case>{
             {"text", text, false},
             {"text, lit from one side", LitFromOneSide(text), false},
             {"plain paper, noisy", WithNoise(paper, 10), false},
             {"code on black, between text", WithLightCode(text, 0), true},
             {"code on coloured paper, between text", WithLightCode(text, 150), true},
             {"code on pale grey, between text", WithLightCode(text, 215), true},
             {"code on coloured paper, noisy", WithNoise(WithLightCode(text, 150), 10), true},
             {"dark page", WithLightCode(text * 0, 0), true},
         }) {
        EXPECT_EQ(HasLightGround(FromMat(255 - c.page)), c.hasGround) << c.name;
    }
    EXPECT_TRUE(HasLightGround(FromMat(text)));
}

}  // namespace
}  // namespace orvane
