/*
 * Reads a drawn page through the public reader, with settings that divide the page in different
 * ways, and checks that each code is reported once for each region it lies in and at its place on
 * the whole page. DrawPage prints two codes, Read runs the reader and marks misplaced texts, and
 * the test compares the list in its order.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <string>
#include <vector>

#include "main/lvx_main/entry/legacy_reader.h"
#include "platform/base/errorcodes.h"
#include "testing/image_file_samples.h"
#include "testing/symbol_picture.h"

// Tasks that read several parts of one page, each with coordinates of its own.
namespace orvane::lvx {
namespace {

// The halves meet at column 400, so both codes sit at (200, 200) within their half. If the offset
// of the right half were lost, its code would be reported at 200 and not at 600.
const cv::Point2f kLeftCode(200, 200), kRightCode(600, 200);

// Codes that lie alike in the two halves of the page.
cv::Mat DrawPage() {
    // The fixed seed gives the same page on every run.
    std::mt19937 random(1);
    testing::PageDrawer page(800, 400);
    page.Add(testing::DrawSymbol({"58", "left", {}}), {}, kLeftCode, random);
    page.Add(testing::DrawSymbol({"58", "right", {}}), {}, kRightCode, random);
    return page.Finish(0, 0, 0, random);
}

// The texts in their order; "?" behind one that isn't where it was printed.
std::vector<std::string> Read(const cv::Mat& page, const std::string& settings) {
    const testing::TemporaryFile file(settings);
    CBarcodeReader reader;
    EXPECT_EQ(reader.InitRuntimeSettingsWithFile(file.path(), CM_REPLACE, nullptr, 0), EC_OK);
    EXPECT_EQ(reader.DecodeBuffer(page.data, page.cols, page.rows, static_cast<int>(page.step[0]),
                                  basic_structures::IPF_GRAY_8, ""),
              EC_OK);
    tagTextResultArray* results = nullptr;
    EXPECT_EQ(reader.GetAllTextResults(&results), EC_OK);
    std::vector<std::string> texts;
    for (int i = 0; i < results->count; ++i) {
        const tagLocalizationRecord& place = *results->results[i]->localization;
        const std::string text = results->results[i]->text;
        const float printed = text == "left" ? kLeftCode.x : kRightCode.x;
        // The middle between two corners has to be within 10 pixels of the printed one. Only x is
        // compared, as both codes have the same y.
        const bool isThere = std::abs((place.x1 + place.x3) / 2.f - printed) < 10;
        texts.push_back(isThere ? text : text + "?");
    }
    // The texts were copied into strings above, so the results can go.
    CBarcodeReader::FreeTextResults(&results);
    return texts;
}

TEST(PageRegions, EachGivesItsOwnCodes) {
    struct Case {
        const char* name;
        std::string targetNames, sections;
        std::vector<std::string> texts;
    };
    // Starts with a comma because it is appended behind the task's name. The first section looks
    // for dense blocks, and the other two work on what it finds.
    const std::string denseBlocks = R"(, "SectionArray": [
        {"Section": "RegionPredetection", "StageArray": [
            {"Stage": "PredetectRegions", "RegionPredetectionModes": [{"Mode": "RPM_DENSE_BLOCKS"}]}]},
        {"Section": "BarcodeLocalization"}, {"Section": "BarcodeDecoding"}])";
    // In the second case the right code lies in both regions and is expected twice, so results of
    // different regions aren't merged.
    for (const Case& c : std::vector<Case>{
             {"halves", R"("left half", "right half")", "", {"left", "right"}},
             {"page and half", R"("page", "right half")", "", {"left", "right", "right"}},
             {"blocks found on the page", R"("page")", denseBlocks, {"left", "right"}},
         }) {
        // The bounds are percentages: 50 of 800 columns is column 400. All regions name the same
        // task, so anything kept from one region would show up in the next.
        const std::string settings = R"({"LumoraTemplates": [{"Name": "x", "TargetROIDefs": [)" + c.targetNames +
                                     R"(]}],
            "TargetROIDefOptions": [{"Name": "page", "Tasks": ["t"]},
                                    {"Name": "left half", "Tasks": ["t"], "Region": {"Right": 50}},
                                    {"Name": "right half", "Tasks": ["t"], "Region": {"Left": 50}}],
            "BarcodeReaderTaskSettingOptions": [{"Name": "t")" +
                                     c.sections + "}]}";
        EXPECT_EQ(Read(DrawPage(), settings), c.texts) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
