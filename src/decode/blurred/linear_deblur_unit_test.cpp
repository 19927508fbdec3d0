#include "decode/blurred/linear_deblur_unit.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <thread>

#include "deblur/bars/oned_debluring.h"
#include "decode/module_function_table.h"
#include "main/lvx_main/entry/module_table_fill.h"
#include "platform/imaging/ov_transform.h"
#include "settings/mode_values.h"
#include "testing/linear_codes.h"
#include "testing/linear_zone.h"
#include "testing/qr_zone.h"

namespace orvane::lvx {
namespace {

// A zone as the deblur loop hands it to its units.
struct Zone {
    explicit Zone(const testing::SymbolPicture& picture) : grey(testing::ToOVMatrix(picture.image)), located(picture) {
        located.area.formats.groups = BFG_LINEAR;
        wrapper.grayImageRecords = {{DM_DIRECT_BINARIZATION | DM_THRESHOLD_BINARIZATION, {}}};
    }
    OVRef<matrixcore::Result> Read(uint64_t formats, int unitType = DUT_DEBLUR) {
        const int mode = unitType == DUT_DEBLUR ? DM_DEEP_ANALYSIS : DM_THRESHOLD_BINARIZATION;
        LVX_CodeArea area(located.area);
        MultiThreadUnit unit(&area, mode, unitType);
        unit.grayImage = grey.get();
        unit.hints.formats = formats;
        unit.sectionTransform = regionToPicture;
        return DeblurDecode(unit, area, DeblurModeSetting(mode), wrapper);
    }

    OVRef<OVMatrix> grey, regionToPicture;
    testing::LinearZone located;
    DW_DeblurModes wrapper;
};

testing::SymbolPicture Draw(uint64_t format, double modulePixels, double blurModules, double degrees) {
    std::mt19937 random(testing::TestSeed(5));
    testing::Look look;
    look.modulePixels = modulePixels;
    look.blurModules = blurModules;
    look.degrees = degrees;
    look.noiseSigma = 2;
    return testing::MakePicture(testing::DrawSymbol(testing::GetLinearCode(format).request), look, random);
}

// The picture on a can whose middle is turned away from the camera, which blurs what it sees of it.
void TurnAside(testing::SymbolPicture& picture, double degrees, double blurPixels) {
    const double middle = picture.image.cols / 2.0, radius = picture.image.cols, turn = degrees * CV_PI / 180;
    cv::Mat columns(1, picture.image.cols, CV_32F);
    for (int x = 0; x < columns.cols; ++x) {
        const double angle = std::asin(std::min(1.0, (x - middle) / radius + std::sin(turn)));
        columns.at<float>(x) = static_cast<float>(middle + radius * (angle - turn));
    }
    cv::Mat rows(picture.image.rows, 1, CV_32F);
    for (int y = 0; y < rows.rows; ++y) rows.at<float>(y) = static_cast<float>(y);
    cv::remap(picture.image.clone(), picture.image, cv::repeat(columns, rows.rows, 1),
              cv::repeat(rows, 1, columns.cols), cv::INTER_LINEAR, cv::BORDER_REPLICATE);
    cv::GaussianBlur(picture.image, picture.image, {}, blurPixels);
    for (cv::Point2f& corner : picture.corners) {
        const double angle = turn + (corner.x - middle) / radius;
        corner.x = static_cast<float>(middle + radius * (std::sin(angle) - std::sin(turn)));
    }
}

TEST(LinearDeblurUnit, BlurredCodesAreReadWithTheirCorners) {
    struct Case {
        const char* name;
        uint64_t format;
        double modulePixels, blurModules, degrees, turnedAside = 0;
    };
    for (const Case& c : std::vector<Case>{{"EAN-13", BF_EAN_13, 4, 0.75, 0},
                                           {"EAN-13 upside down", BF_EAN_13, 4, 0.75, 180},
                                           {"EAN-13 aslant", BF_EAN_13, 4, 0.7, 12},
                                           {"reduced", BF_EAN_13, 11, 0.75, 0},
                                           {"enlarged", BF_EAN_13, 2.2, 0.7, 0},
                                           {"EAN-8", BF_EAN_8, 4, 0.75, 0},
                                           {"UPC-A", BF_UPC_A, 4, 0.75, 0},
                                           {"UPC-E", BF_UPC_E, 4, 0.75, 0},
                                           {"UPC-E upside down", BF_UPC_E, 4, 0.75, 180},
                                           {"Industrial 2 of 5", BF_INDUSTRIAL_25, 4, 0.6, 0},
                                           {"EAN-13 on a can", BF_EAN_13, 4, 0.6, 0, 20},
                                           {"UPC-A on a can", BF_UPC_A, 4, 0.6, 0, -20},
                                           {"EAN-8 far aside", BF_EAN_8, 8, 0.6, 0, -28}}) {
        const bool isOnCan = c.turnedAside != 0;
        testing::SymbolPicture picture = Draw(c.format, c.modulePixels, isOnCan ? 0 : c.blurModules, c.degrees);
        if (isOnCan) TurnAside(picture, c.turnedAside, c.blurModules * c.modulePixels);
        const auto result = Zone(picture).Read(c.format);
        ASSERT_TRUE(result) << c.name;
        EXPECT_NE(result->text.find(testing::GetLinearCode(c.format).text), std::string::npos) << c.name;
        EXPECT_NEAR(result->moduleSize, c.modulePixels, 1.5) << c.name;
        testing::Corners found;
        for (int i = 0; i < 4; ++i) found[i] = {result->resultPoints[i]->getX(), result->resultPoints[i]->getY()};
        EXPECT_LT(testing::LargestCornerDistance(picture.corners, found), 2 * c.modulePixels + 2) << c.name;
    }
}

// Nothing but the number of its elements tells how wide a module is, and its guards lie outside of what is decoded.
TEST(LinearDeblurUnit, DataBarCodesAreReadAfterPlainLinearOnes) {
    std::mt19937 random(testing::TestSeed(6));
    const auto symbol = testing::DrawSymbol({"29", "0950110153001", {}});
    Zone zone(testing::MakePicture(symbol, {.blurModules = 0.65}, random));
    zone.located.area.formats.groups = BFG_LINEAR | BFG_DATABAR;
    const auto result = zone.Read(BF_ONED | BF_GS1_DATABAR);
    ASSERT_TRUE(result);
    EXPECT_NE(result->text.find("0950110153001"), std::string::npos) << result->text;
}

TEST(LinearDeblurUnit, ADataBarCodeLeavesRoomForItsNeighbours) {
    std::mt19937 random(testing::TestSeed(6));
    testing::DrawnSymbol row = testing::DrawSymbol({"29", "0950110153001", {}});
    const cv::Mat gap(row.modules.rows, 12, row.modules.type(), cv::Scalar(255));
    cv::hconcat(std::vector<cv::Mat>{row.modules, gap, row.modules, gap, row.modules}, row.modules);
    Zone zone(testing::MakePicture(row, {.blurModules = 0.5}, random));
    zone.located.area.formats.groups = BFG_DATABAR;
    const auto result = zone.Read(BF_GS1_DATABAR);
    ASSERT_TRUE(result);
    constexpr float kSymbol = 96 * 4;  // pixels
    EXPECT_NEAR(std::abs(result->resultPoints[1]->getX() - result->resultPoints[0]->getX()), kSymbol, 20);
}

// A zone that covers one printed row only is cut in two all the same, and the check value fits by chance.
TEST(LinearDeblurUnit, AStackedDataBarTextNeedsBothOfItsRows) {
    LVXModuleLoader::Instance().FillOnce(FillModuleFunctionTable);
    struct Case {
        const char* data;
        double blurModules;
        bool showsOneRow;
    };
    for (const Case& c :
         std::vector<Case>{{"1753086413937", 0.5, false}, {"1753086413937", 0.3, true}, {"1679012340435", 0.5, true}}) {
        testing::DrawnSymbol symbol = testing::DrawSymbol({"79", c.data, {}});
        if (c.showsOneRow) symbol.modules = cv::repeat(symbol.modules.row(0), 20, 1);
        std::mt19937 random(7);
        Zone zone(testing::MakePicture(symbol, {.blurModules = c.blurModules}, random));
        zone.located.area.formats.groups = BFG_DATABAR;
        zone.located.area.dataBar.rowCount = 2;
        zone.located.area.dataBar.finderKind = 0;
        const auto result = zone.Read(BF_GS1_DATABAR);
        ASSERT_EQ(bool(result), !c.showsOneRow) << c.data << " " << c.blurModules;
        if (result) {
            EXPECT_EQ(result->text.substr(0, 13), c.data);
        }
    }
}

// Many combinations of characters are tried, and the check character of some fits by chance.
TEST(LinearDeblurUnit, AScratchMakesNoOtherText) {
    struct Case {
        const char* data;
        int scratchedModule;
        uint8_t grey;
        double blurModules;
    };
    for (const Case& c : std::vector<Case>{
             {"K35RVHP", 90, 255, 0.5}, {"XT75MM5", 48, 255, 0.5}, {"ETQ54MN", 91, 0, 0.7}, {"QDLBLDQ", 93, 0, 0.7}}) {
        testing::DrawnSymbol symbol = testing::DrawSymbol({"20", c.data, {}});
        symbol.modules.colRange(c.scratchedModule, c.scratchedModule + 2) = c.grey;
        std::mt19937 random(8);
        const auto result =
            Zone(testing::MakePicture(symbol, {.blurModules = c.blurModules}, random)).Read(BF_CODE_128);
        EXPECT_TRUE(!result || result->text == c.data) << c.data << " gives " << result->text;
    }
}

// These are read by the last ways alone, after the bars were taken for those of Code 128.
TEST(LinearDeblurUnit, BarsThatAreNoCode128StayAsTheyWere) {
    for (const testing::SymbolRequest& request :
         {testing::SymbolRequest{"25", "Cxtq 39 neu", {}}, testing::SymbolRequest{"3", "0525326793", {}}}) {
        std::mt19937 random(5);
        const auto picture = testing::MakePicture(testing::DrawSymbol(request), {.blurModules = 0.85}, random);
        const auto result = Zone(picture).Read(BF_ONED);
        ASSERT_TRUE(result) << request.data;
        EXPECT_EQ(result->text, request.data);
    }
}

// The hyphen looks much like a start character.
TEST(LinearDeblurUnit, CutCodesAreNotRead) {
    testing::SymbolPicture picture = Draw(BF_CODE_39, 4, 0.75, 0);
    const int hyphen = static_cast<int>(picture.corners[0].x) + 4 * 13 * 5 - 4;
    picture.image = picture.image.colRange(hyphen, picture.image.cols).clone();
    for (cv::Point2f& corner : picture.corners) corner.x -= hyphen;
    EXPECT_FALSE(Zone(picture).Read(BF_CODE_39));
}

// Blur hides the first and last narrow bars from the binary image that the zone is found in.
TEST(LinearDeblurUnit, CodesReachOutOfTheirZones) {
    for (uint64_t format : {BF_CODE_93, BF_ITF, BF_EAN_13}) {
        const testing::SymbolPicture picture = Draw(format, 4, 0.7, 0);
        Zone zone(picture);
        OVQuadPoints vertices = zone.located.area.GetVertices();
        for (OVPoint_<int>& vertex : vertices) vertex.x += vertex.x < picture.image.cols / 2 ? 16 : -16;
        zone.located.area.SetVertices(vertices);
        const auto result = zone.Read(format);
        ASSERT_TRUE(result) << format;
        EXPECT_NE(result->text.find(testing::GetLinearCode(format).text), std::string::npos) << format;
        EXPECT_NEAR(result->resultPoints[0]->getX(), picture.corners[0].x, 8) << format;
    }
}

TEST(LinearDeblurUnit, TheUnitBesidePlainOnesTellsWhetherItFoundACode) {
    Zone found(Draw(BF_EAN_13, 4, 0.7, 0)), other(Draw(BF_ITF, 4, 0.5, 0));
    EXPECT_TRUE(found.Read(BF_EAN_13, DUT_EAN_UPC_DEBLUR));
    EXPECT_EQ(found.wrapper.grayImageRecords[0].second.elementVerdict, 1);
    EXPECT_FALSE(other.Read(BF_EAN_13, DUT_EAN_UPC_DEBLUR));
    EXPECT_EQ(other.wrapper.grayImageRecords[0].second.elementVerdict, 0);  // later modes needn't look again
}

TEST(LinearDeblurUnit, EnginesServeOneUnitAtATime) {
    Zone zone(Draw(BF_EAN_13, 4, 0.7, 0));
    std::vector<std::thread> threads;
    std::atomic<int> read = 0;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] { read += zone.Read(BF_EAN_13) ? 1 : 0; });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(read, 4);
    for (const OnedDeblurInfo& info : zone.wrapper.deblurRecords) EXPECT_FALSE(info.lent);
    const size_t engines = zone.wrapper.deblurRecords.size();
    EXPECT_TRUE(zone.Read(BF_EAN_13));
    EXPECT_EQ(zone.wrapper.deblurRecords.size(), engines);  // used again
}

// Each deblur mode may show the zone the other way up, where the paper beside the code lies on its other side.
TEST(LinearDeblurUnit, AnEngineServesNoPictureThatIsUpsideDown) {
    constexpr int kQuietZone = 60;
    testing::SymbolPicture upright = Draw(BF_EAN_13, 4, 0.5, 0), upsideDown = upright;
    cv::copyMakeBorder(upright.image, upright.image, 0, 0, 0, kQuietZone, cv::BORDER_REPLICATE);
    cv::rotate(upright.image, upsideDown.image, cv::ROTATE_180);
    const cv::Point2f last(float(upright.image.cols - 1), float(upright.image.rows - 1));
    const testing::Corners code = upright.corners;
    for (int i : {1, 2}) upright.corners[i].x += kQuietZone;
    for (int i = 0; i < 4; ++i) upsideDown.corners[i] = last - upright.corners[(i + 2) % 4];

    Zone first(upright), second(upsideDown);
    const double turn[] = {-1, 0, last.x, 0, -1, last.y, 0, 0, 1};
    second.regionToPicture = OVTransform::CreateOperateMatFromValue(turn);
    ASSERT_TRUE(first.Read(BF_EAN_13, DUT_EAN_UPC_DEBLUR));
    second.wrapper.deblurRecords = first.wrapper.deblurRecords;
    const auto result = second.Read(BF_EAN_13, DUT_EAN_UPC_DEBLUR);
    ASSERT_TRUE(result);
    testing::Corners found;
    for (int i = 0; i < 4; ++i) {
        found[i] = last - cv::Point2f(result->resultPoints[i]->getX(), result->resultPoints[i]->getY());
    }
    EXPECT_LT(testing::LargestCornerDistance(code, found), 10);
}

TEST(LinearDeblurUnit, UnsuitableZonesGiveNothing) {
    const testing::SymbolPicture picture = Draw(BF_EAN_13, 4, 0.7, 0);
    Zone read(picture), unmeasured(picture), outside(picture), flat(picture);
    read.located.area.linearRelay.skipDecoding = true;
    EXPECT_FALSE(read.Read(BF_EAN_13));
    unmeasured.located.area.moduleSize = -1;
    EXPECT_FALSE(unmeasured.Read(BF_EAN_13));
    OVQuadPoints vertices = outside.located.area.GetVertices();
    vertices[1].x += 500;
    outside.located.area.SetVertices(vertices);
    EXPECT_FALSE(outside.Read(BF_EAN_13));
    for (OVPoint_<int>& vertex : vertices) vertex.y = 20;
    flat.located.area.SetVertices(vertices);
    EXPECT_FALSE(flat.Read(BF_EAN_13));
    Zone binary(picture);
    binary.grey = binary.located.binary;
    EXPECT_FALSE(binary.Read(BF_EAN_13));
}

}  // namespace
}  // namespace orvane::lvx
