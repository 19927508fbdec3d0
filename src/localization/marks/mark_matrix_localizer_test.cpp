#include "localization/marks/mark_matrix_localizer.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

#include "localization/marks/mark_zone_fitting.h"
#include "testing/picture_matrix.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

// A grid of round marks, turned about the middle of the picture; those on the chosen colour of a checkerboard only.
void DrawMarks(cv::Mat& picture, cv::Point2d centre, int columns, int rows, double pitch, double degrees,
               bool isCheckerboard, std::mt19937& random) {
    const double turn = degrees * CV_PI / 180;
    for (int row = 0; row < rows; ++row) {
        for (int column = 0; column < columns; ++column) {
            const bool isBorder = row == 0 || column == 0 || row + 1 == rows || column + 1 == columns;
            if (isCheckerboard ? (row + column) % 2 != 0 : !isBorder && random() % 2 != 0) continue;
            const double x = (column - (columns - 1) / 2.0) * pitch, y = (row - (rows - 1) / 2.0) * pitch;
            const cv::Point2d at(centre.x + x * std::cos(turn) - y * std::sin(turn),
                                 centre.y + x * std::sin(turn) + y * std::cos(turn));
            for (int dy = -3; dy <= 3; ++dy) {
                for (int dx = -3; dx <= 3; ++dx) {
                    const cv::Point pixel(cvRound(at.x) + dx, cvRound(at.y) + dy);
                    if (dx * dx + dy * dy <= 10 && pixel.inside({{}, picture.size()})) {
                        picture.at<uint8_t>(pixel) = 255;
                    }
                }
            }
        }
    }
}

CodeAreas Locate(const cv::Mat& picture, int kind) {
    CodeAreas areas;
    const auto binary = testing::ToMatrix(picture);
    LocalizeCodeAreasByMarkMatrix(binary.get(), nullptr, &areas, kind, nullptr);
    return areas;
}

TEST(MarkMatrixLocalizer, FindsGridsOfMarks) {
    std::mt19937 random(testing::TestSeed(6));
    for (const double degrees : {0, 15, 40, 80}) {
        for (const int kind : {int(MK_DATAMATRIX), int(MK_DOTCODE)}) {
            const bool isDotCode = kind == MK_DOTCODE;
            const int columns = isDotCode ? 29 : 18, rows = isDotCode ? 20 : 18;
            cv::Mat picture(500, 500, CV_8U, cv::Scalar(0));
            DrawMarks(picture, {250, 250}, columns, rows, 10, degrees, isDotCode, random);
            const CodeAreas areas = Locate(picture, kind);
            ASSERT_EQ(areas.size(), 1u) << kind << " at " << degrees;
            const LVX_CodeArea& area = *areas[0];
            EXPECT_NEAR(area.GetCentralPoint().DistanceTo({250, 250}), 0, 6) << kind << " at " << degrees;
            EXPECT_NEAR(area.GetArea(), columns * rows * 100, columns * rows * 12) << kind << " at " << degrees;
            EXPECT_NEAR(area.refinedBounds.pitchA, 10, 1) << kind << " at " << degrees;
            EXPECT_NEAR(area.refinedBounds.pitchB, 10, 1) << kind << " at " << degrees;
        }
    }
}

TEST(MarkMatrixLocalizer, TellsTwoCodesApart) {
    std::mt19937 random(testing::TestSeed(6));
    cv::Mat picture(400, 700, CV_8U, cv::Scalar(0));
    DrawMarks(picture, {170, 200}, 18, 18, 10, 10, false, random);
    DrawMarks(picture, {520, 200}, 22, 22, 10, 35, false, random);
    EXPECT_EQ(Locate(picture, MK_DATAMATRIX).size(), 2u);
}

// Once a code was read, the other zones of its block are skipped.
TEST(MarkMatrixLocalizer, ThreeCodesSideBySideAreBlocksOfTheirOwn) {
    std::mt19937 random(testing::TestSeed(6));
    cv::Mat picture(300, 512, CV_8U, cv::Scalar(0));
    for (const int x : {100, 256, 412}) DrawMarks(picture, {double(x), 150}, 21, 16, 6, 0, true, random);
    std::set<int> blocks;
    for (const OVRef<LVX_CodeArea>& area : Locate(picture, MK_DOTCODE)) blocks.insert(area->refinedBounds.zoneSerial);
    EXPECT_EQ(blocks.size(), 3u);
}

TEST(MarkMatrixLocalizer, SpecksFarApartKeepNoCodeBack) {
    std::mt19937 random(testing::TestSeed(6));
    cv::Mat picture(512, 1024, CV_8U, cv::Scalar(0));
    DrawMarks(picture, {200, 250}, 29, 20, 10, 15, true, random);
    DrawMarks(picture, {768, 256}, 7, 7, 66, 0, false, random);
    EXPECT_EQ(Locate(picture, MK_DOTCODE).size(), 1u);
}

TEST(MarkMatrixLocalizer, FindsNothingInNoiseOrNothing) {
    std::mt19937 random(testing::TestSeed(6));
    cv::Mat noise(300, 300, CV_8U, cv::Scalar(0));
    for (int i = 0; i < 9000; ++i) noise.at<uint8_t>(int(random() % 300), int(random() % 300)) = 255;
    for (const int kind : {int(MK_DATAMATRIX), int(MK_DOTCODE)}) {
        EXPECT_TRUE(Locate(cv::Mat(1, 1, CV_8U, cv::Scalar(255)), kind).empty());
        EXPECT_TRUE(Locate(cv::Mat(300, 300, CV_8U, cv::Scalar(255)), kind).empty());
        EXPECT_LE(Locate(noise, kind).size(), 1u);
    }
}

OVRef<LVX_CodeArea> MakeZone(const OVQuadPoints& vertices, int score) {
    const auto zone = MakeOVRefOfObject<LVX_CodeArea>(200, 200);
    zone->SetVertices(vertices);
    CodeAreaRefinedBounds& bounds = zone->refinedBounds;
    bounds.vertices = vertices;
    bounds.gridScore = score;
    bounds.directionA = 0;
    bounds.directionB = 90;
    bounds.pitchA = bounds.pitchB = 10;
    return zone;
}

TEST(MarkZoneFitting, KeepsTheBetterOfOverlappingZones) {
    const OVMatrix image(200, 200, OVMatrix::k8U);
    MarkMatrixLocatorContext context(image, nullptr, MK_DATAMATRIX, nullptr);
    const OVQuadPoints left{{{10, 10}, {90, 10}, {90, 90}, {10, 90}}},
        right{{{110, 10}, {190, 10}, {190, 90}, {110, 90}}};
    CodeAreas areas{MakeZone(left, 85), MakeZone(right, 90), MakeZone(left, 95), MakeZone(left, 70)};
    FilterAndGroupZones(context, areas);
    ASSERT_EQ(areas.size(), 2u);
    EXPECT_EQ(areas[0]->refinedBounds.gridScore, 90);
    EXPECT_EQ(areas[1]->refinedBounds.gridScore, 95);
    areas = {MakeZone(left, 50), MakeZone(right, 60)};
    FilterAndGroupZones(context, areas);
    ASSERT_EQ(areas.size(), 1u) << "no good one";
    EXPECT_EQ(areas[0]->refinedBounds.gridScore, 60);
}

TEST(MarkZoneFitting, MovesCornersIntoTheImage) {
    for (const OVQuadPoints& vertices : {OVQuadPoints{{{-5, 20}, {80, 10}, {90, 90}, {5, 100}}},
                                         OVQuadPoints{{{-50, -50}, {250, -40}, {260, 250}, {-60, 240}}},
                                         OVQuadPoints{{{300, 300}, {300, 300}, {300, 300}, {300, 300}}}}) {
        CodeAreas areas{MakeZone(vertices, 90)};
        ClipZonesToImage(areas, 200, 200);
        for (const OVPoint_<int>& v : areas[0]->GetVertices()) {
            EXPECT_TRUE(v.x >= 0 && v.y >= 0 && v.x < 200 && v.y < 200) << v.x << ", " << v.y;
        }
    }
}

}  // namespace
}  // namespace orvane::lvx
