#include "platform/imaging/light_ground.h"

#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "platform/imaging/ov_matrix_cv.h"

namespace orvane {
namespace {

TEST(LightGround, IsMissingWhereThePageIsInvertedText) {
    cv::Mat text(400, 400, CV_8U, cv::Scalar(255));
    for (int y = 30; y < text.rows; y += 24) {
        cv::putText(text, "Thirty-two boxes, white", {10, y}, cv::FONT_HERSHEY_SIMPLEX, 0.8, 0, 2);
    }
    cv::Mat withBox = text.clone();
    constexpr int kGround = 150;  // as coloured paper
    cv::rectangle(withBox, cv::Rect(200, 200, 70, 70), kGround, cv::FILLED);
    EXPECT_FALSE(HasLightGround(FromMat(255 - text)));
    EXPECT_TRUE(HasLightGround(FromMat(255 - withBox)));
    EXPECT_TRUE(HasLightGround(FromMat(text)));
}

}  // namespace
}  // namespace orvane
