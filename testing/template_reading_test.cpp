/*
 * Reads pictures of drawn codes with PageReader and compares the texts or the number of codes
 * found. The ProgramTemplates tests take templates by name from host::kDefaultTemplate, while the
 * OwnSettings tests bring their own JSON. Most pictures go from DrawSymbol through MakePicture to
 * the reader; some are framed, inverted, bent or cropped on the way, and the sheet is put together
 * with PageDrawer.
 */
#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "platform/host/default_template.h"
#include "testing/bent_picture.h"
#include "testing/module_matrix.h"
#include "testing/old_datamatrix.h"
#include "testing/page_reader.h"

namespace orvane::testing {
namespace {

// A cell as word processors draw it, with lines three modules beside the bars.
cv::Mat DrawTableCell(const SymbolRequest& request, std::mt19937& random, int lineWidth = 1) {
    constexpr int kModule = 4;
    SymbolPicture code =
        MakePicture(DrawSymbol(request, 30), {.modulePixels = kModule, .dark = 0, .light = 255}, random);
    const cv::Rect bars = cv::boundingRect(std::vector(code.corners.begin(), code.corners.end()));
    // In pixels: the frame runs 12 beside the bars and 24 above and below them. The look's default
    // margin of 10 modules is 40 pixels, so the frame stays inside the picture. A thicker line
    // also grows inward, towards the bars.
    const cv::Point margin(3 * kModule, 6 * kModule);
    cv::rectangle(code.image, bars.tl() - margin, bars.br() + margin, 0, lineWidth);
    return code.image;
}

// What each template of the reading program is for.
TEST(ProgramTemplates, ReadWhatTheyPromise) {
    std::mt19937 random(TestSeed(3));
    const Look look{.modulePixels = 8};
    const auto draw = [&](const SymbolRequest& request) { return MakePicture(DrawSymbol(request, 30), look, random); };
    const SymbolPicture wrinkled = BendPicture(draw({"58", "wrinkled label 7919", {"--vers=3"}}), {16, 16});
    const OldDataMatrixEncoder oldDataMatrix(matrixcore::datamatrix::ECC_050, "VINTAGE");
    struct Case {
        const char* name;
        cv::Mat picture;
        const char *usual, *allFormats, *thorough;  // texts; none = empty
    };
    // Built once and used for all cases, so each reader meets the pictures in the order of the
    // table.
    PageReader usual(host::kDefaultTemplate), allFormats(host::kDefaultTemplate, "AllFormats"),
        thorough(host::kDefaultTemplate, "Thorough");
    // Expected texts can differ from the data. EAN-8 gains its check digit 3, Code 11 its two
    // check digits 7 and 3, UPC-E a leading 0 and the check digit 3, and Codabar loses its start
    // and stop letters. AllFormats also takes other readings: TSVDB8 as a base 32 number is
    // 864923976, printed with an A in front, and "/A" in full ASCII Code 39 stands for "!". An
    // inverted picture with light 65 has paper of 190 and modules of 235, a contrast of only 45.
    for (const Case& c : std::vector<Case>{
             {"plain code", draw({"20", "parcel 12", {}}).image, "parcel 12", "parcel 12", "parcel 12"},
             {"long Code 93 upside down, with little paper",
              MakePicture(DrawSymbol({"25", "3PZHKG2YRYU3APU3E", {}}),
                          {.degrees = 180, .dark = 0, .light = 255, .marginModules = 2}, random)
                  .image,
              "3PZHKG2YRYU3APU3E", "3PZHKG2YRYU3APU3E", "3PZHKG2YRYU3APU3E"},
             {"Code 39 in a table", DrawTableCell({"8", "BOX 7", {}}, random), "BOX 7", "BOX 7", "BOX 7"},
             {"Codabar in a table", DrawTableCell({"18", "A2500689530B", {}}, random), "2500689530", "2500689530",
              "2500689530"},
             {"Code 11 in a table", DrawTableCell({"1", "6150280", {}}, random), "615028073", "615028073", "615028073"},
             {"EAN-8 in a table of bold lines", DrawTableCell({"13", "9622664", {}}, random, 4), "96226643", "96226643",
              "96226643"},
             {"Code 39 upside down, with letters like its ends",
              MakePicture(DrawSymbol({"8", "PNFDDR3P", {}}), {.degrees = 180}, random).image, "PNFDDR3P", "PNFDDR3P",
              "PNFDDR3P"},
             {"light on a dark ground", 255 - draw({"58", "sign in", {}}).image, "sign in", "sign in", "sign in"},
             {"light on a pale ground",
              255 - MakePicture(DrawSymbol({"58", "sign in", {}}), {.light = 65}, random).image, "sign in", "sign in",
              "sign in"},
             {"light DotCode", 255 - MakePicture(DrawSymbol({"115", "sign in", {}}), {.modulePixels = 6}, random).image,
              "sign in", "sign in", "sign in"},
             {"UPC-E with the bars of a Code 128 but for one", draw({"37", "525841", {"--guarddescent=0"}}).image,
              "05258413", "05258413", "05258413"},
             {"pharmacode", draw({"51", "117480", {}}).image, "", "117480", ""},
             {"six characters that pass for Code 32", draw({"8", "TSVDB8", {}}).image, "TSVDB8", "A864923976",
              "TSVDB8"},
             {"slash before a letter, as full ASCII has it", draw({"8", "N/A", {}}).image, "N/A", "N!", "N/A"},
             {"two digits, as stripes give them", draw({"3", "42", {}}).image, "", "", ""},
             {"Codabar of one digit", draw({"18", "A1B", {}}).image, "", "", ""},
             {"DataMatrix of 8 x 48 modules", draw({"71", "long", {"--vers=31"}}).image, "", "long", ""},
             {"DataMatrix of ECC 050", MakePicture(ToSymbol(*oldDataMatrix.Draw()), look, random).image, "", "VINTAGE",
              ""},
             {"wrinkled code", wrinkled.image, "", "", "wrinkled label 7919"},
         }) {
        // Compares the first code only; finding none gives the empty text that the table uses for
        // "not read".
        const auto read = [&c](PageReader& reader) {
            const std::vector<ReadCode> codes = reader.Read(c.picture);
            return codes.empty() ? std::string() : codes[0].text;
        };
        EXPECT_EQ(read(usual), c.usual) << c.name;
        EXPECT_EQ(read(allFormats), c.allFormats) << c.name;
        EXPECT_EQ(read(thorough), c.thorough) << c.name;
    }
}

TEST(OwnSettings, ReadLightCodesOnAnyGround) {
    // Entries refer to each other by name: template "t" names "page", which names the task "read".
    // The grayscale stage lists the picture both as it is and inverted, so a light code is dark in
    // one of the two.
    constexpr const char* kBothPictures = R"({
        "LumoraTemplates": [{"Name": "t", "TargetROIDefs": ["page"]}],
        "TargetROIDefOptions": [{"Name": "page", "Tasks": ["read"]}],
        "BarcodeReaderTaskSettingOptions": [{"Name": "read", "BarcodeFormatIds": ["BF_QR_CODE"]}],
        "ImageParameterOptions": [{"Name": "DefaultImageParameter", "StageArray": [
            {"Stage": "TransformGrayscale",
             "GrayscaleTransformationModes": [{"Mode": "GTM_ORIGINAL"}, {"Mode": "GTM_INVERTED"}]}]}]})";
    std::mt19937 random(TestSeed(3));
    // After the inversion the modules are 255 and the paper is 190.
    const cv::Mat pale = 255 - MakePicture(DrawSymbol({"58", "pale", {}}), {.dark = 0, .light = 65}, random).image;
    const std::vector<ReadCode> codes = PageReader(kBothPictures).Read(pale);
    // Guards the index below, and also fails if the two grayscale pictures report the same code
    // twice.
    ASSERT_EQ(codes.size(), 1u);
    EXPECT_EQ(codes[0].text, "pale");
}

TEST(OwnSettings, ReadLeaningCodesWithoutStartAndStop) {
    // The task names the specification "part", and that is where start and stop are made optional
    // for ITF.
    constexpr const char* kMayLackEnds = R"({
        "LumoraTemplates": [{"Name": "t", "TargetROIDefs": ["page"]}],
        "TargetROIDefOptions": [{"Name": "page", "Tasks": ["read"]}],
        "BarcodeReaderTaskSettingOptions": [{"Name": "read", "BarcodeFormatIds": ["BF_ITF"],
                                             "BarcodeFormatSpecificationNameArray": ["part"]}],
        "BarcodeFormatSpecificationOptions": [{"Name": "part", "BarcodeFormatIds": ["BF_ITF"],
                                               "RequireStartStopChars": 0}]})";
    // The start is four narrow elements of one module; the stop is a wide bar of three modules,
    // then a space and a bar of one each.
    constexpr int kStartModules = 4, kStopModules = 5;
    std::mt19937 random(TestSeed(3));
    DrawnSymbol symbol = DrawSymbol({"3", "14149476", {}});
    // Leaves the digits alone: four pairs of 18 modules make 72 columns. The last digit is written
    // in spaces, so its final space runs into the paper.
    symbol.modules = symbol.modules.colRange(kStartModules, symbol.modules.cols - kStopModules).clone();
    PageReader reader(kMayLackEnds);
    // Leans both ways, far from upright and from lying flat, after a first reading without any
    // turn.
    for (double degrees : {0, 57, -57}) {
        const std::vector<ReadCode> codes = reader.Read(MakePicture(symbol, {.degrees = degrees}, random).image);
        ASSERT_EQ(codes.size(), 1u) << degrees;
        EXPECT_EQ(codes[0].text, "14149476") << degrees;
    }
}

TEST(ProgramTemplates, ReadEveryCodeOfASheet) {
    constexpr int kRows = 5, kDistance = 90;
    std::mt19937 random(TestSeed(3));
    const DrawnSymbol symbol = DrawSymbol({"71", "shelf", {}});
    // Six distances for five codes a side give 540 pixels, so that the outer centres keep 90
    // pixels from the page's edge.
    PageDrawer sheet((kRows + 1) * kDistance, (kRows + 1) * kDistance);
    for (int i = 0; i < kRows * kRows; ++i) {
        // Fills the sheet row by row: i = 7 is column 2 of row 1, with its centre at (270, 180).
        const cv::Point2f centre(i % kRows * kDistance + kDistance, i / kRows * kDistance + kDistance);
        sheet.Add(symbol, {.modulePixels = 4}, centre, random);
    }
    // With zeros, Finish adds no blur, fall-off or noise, and the page comes out as drawn.
    const cv::Mat page = sheet.Finish(0, 0, 0, random);
    for (const char* name : {"Default", "AllFormats", "Thorough"}) {
        // Only the count is compared, 25 for each template; a code missed or reported twice
        // changes it.
        EXPECT_EQ(PageReader(host::kDefaultTemplate, name).Read(page).size(), size_t(kRows * kRows)) << name;
    }
}

}  // namespace
}  // namespace orvane::testing
