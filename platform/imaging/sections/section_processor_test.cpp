/*
 * Runs the predetection section on drawn pages and looks at which regions reach the section behind
 * it. The fixture reads a mode from JSON, builds a task around it and chains a NextSection to the
 * processor, which keeps each region and reports it as a localization result. The tests then
 * compare those regions with the unit, the output and the known places of the codes. The last test
 * needs no fixture and covers the copies that SectionOutputStruct hands out.
 */
#include "platform/imaging/sections/section_processor.h"

#include <gtest/gtest.h>
#include <json/json.h>

#include <random>

#include "platform/imaging/regions/data_cache.h"
#include "testing/page_region.h"
#include "testing/simple_task.h"
#include "testing/symbol_picture.h"

namespace orvane {
namespace {

// The section that follows: keeps the regions it gets.
class NextSection : public OVSectionProcessorBase {
public:
    using OVSectionProcessorBase::OVSectionProcessorBase;
    int ExecuteSection(OVRef<OVRegionObject> region, OVRef<SectionResultUnitBase>&, SectionOutputStruct* output,
                       bool) override {
        output->PushBackSectionResult(OST_LOCALIZATION, region);
        // The region is added before the size is read, so the second call returns -5 and the
        // others 0. That shows whether blocks after a failed one still run.
        return regions.push_back(region), static_cast<int>(regions.size()) == 2 ? -5 : 0;
    }
    std::vector<OVRef<OVRegionObject>> regions;
};

// NextSection adds one localization result per block, so this turns true after the third block,
// once its output has been merged.
bool StopAtThree(SectionOutputStruct* output, OV_TaskSettingBase*, int) {
    return output->GetSectionResults(OST_LOCALIZATION).size() == 3;
}

class RegionPredetection : public ::testing::Test {
protected:
    int Run(const char* mode, const OVRef<OVMatrix>& image, OVSectionProcessorBase::StopTest stopTest = nullptr) {
        Json::Value stage, section;
        stage["Stage"] = "PredetectRegions";
        stage["RegionPredetectionModes"][0]["Mode"] = mode;
        section["StageArray"][0] = stage;
        mSetting = MakeOVRefOfObject<testing::SimpleTaskSetting>();
        EXPECT_EQ(mSetting->GetSection(OST_PREDETECTION)->ReadJson(section), 0);
        mTask.SetDataManagerPool(&mPool);
        mTask.InitTaskSetting(static_cast<OV_TaskSettingBase*>(mSetting.get()), "WholeImage", "AllBarcodes");
        mPage = testing::MakePageRegion(image);

        RoiPredetectionSectionProcessor processor(mSetting.get(), mTask.GetTree(OST_PREDETECTION), stopTest);
        // An extra reference for an object on the stack, so that a counted reference taken and
        // dropped during the run cannot bring the count down to zero.
        processor.retain();
        mNext = MakeOVRefOfObject<NextSection>(mSetting.get(), mTask.GetTree(OST_LOCALIZATION), nullptr);
        processor.SetNextProcessor(mNext);
        // What the run gives is kept in members, since the processor is gone when the tests look
        // at it.
        return processor.ExecuteSection(mPage, mUnit, &mOutput, true);
    }

    OVDataManagerPool mPool;
    OVRef<testing::SimpleTaskSetting> mSetting;
    testing::SimpleTask mTask;
    OVRef<OVRegionObject> mPage;
    OVRef<NextSection> mNext;
    OVRef<SectionResultUnitBase> mUnit;
    SectionOutputStruct mOutput{"WholeImage", nullptr, nullptr};
};

struct PageOfCodes {
    OVRef<OVMatrix> image;
    std::vector<testing::Corners> codes;
};

PageOfCodes DrawPageOfCodes() {
    // The fixed seed draws the same page on each run, which the exact counts in the tests rely on.
    std::mt19937 random(3);
    testing::PageDrawer drawer(1280, 960);
    struct Place {
        const char* symbology;
        cv::Point2f centre;
    };
    PageOfCodes page;
    // The centres lie at least 320 pixels apart, which leaves room for each symbol to become a
    // component of its own.
    for (const Place& place : std::vector<Place>{
             {"58", {200, 200}}, {"20", {850, 180}}, {"71", {250, 520}}, {"55", {850, 500}}, {"40", {500, 820}}}) {
        testing::Look look;
        const std::string digits = "012345678";
        page.codes.push_back(
            drawer.Add(testing::DrawSymbol({place.symbology, digits, {}}), look, place.centre, random));
    }
    const cv::Mat grey = drawer.Finish(0.5, 0.2, 3, random);
    page.image = MakeOVRefOfObject<OVMatrix>(grey.rows, grey.cols, OVMatrix::k8U);
    // Goes row by row, so neither matrix has to store its rows without gaps.
    for (int y = 0; y < grey.rows; ++y) std::copy_n(grey.ptr(y), grey.cols, page.image->ptr(y));
    return page;
}

TEST_F(RegionPredetection, EveryCodeOfAPageLiesInABlockOfItsOwn) {
    const PageOfCodes page = DrawPageOfCodes();
    EXPECT_EQ(Run("RPM_DENSE_BLOCKS", page.image), -5);  // the first code that a section answered; the others still ran
    ASSERT_EQ(mNext->regions.size(), 5u);
    EXPECT_EQ(mUnit->GetElementsVec(), mNext->regions);
    EXPECT_EQ(mOutput.GetSectionResults(OST_PREDETECTION), mNext->regions);

    for (const testing::Corners& code : page.codes) {
        const auto holds = [&](const OVRef<OVRegionObject>& region) {
            double sourceToRegion[9];
            region->GetTransMatFromOriginalToLocal(sourceToRegion);
            const OVRef<OVMatrix> cut = region->GetRegionImageInfo()->GetImage();
            return std::all_of(code.begin(), code.end(), [&](const cv::Point2f& corner) {
                // CutRegion moves a cut without scaling it, so the test only adds entries 2 and 5,
                // the shifts along x and y.
                const double x = corner.x + sourceToRegion[2], y = corner.y + sourceToRegion[5];
                return x >= 0 && y >= 0 && x < cut->GetCols() && y < cut->GetRows();
            });
        };
        // Exactly one region may hold all corners of a code: 0 would mean that the code was cut
        // through or missed, 2 that blocks overlap around it.
        EXPECT_EQ(std::count_if(mNext->regions.begin(), mNext->regions.end(), holds), 1);
    }
    const auto* unit = dynamic_cast<RoiPredetectionResultUnit*>(mUnit.get());
    ASSERT_TRUE(unit && (*unit)[4]);
    EXPECT_EQ((*unit)[4]->GetImageData()->GetWidth(), mNext->regions[4]->GetRegionImageInfo()->GetImage()->GetCols());
    // One past the last of the five elements has to give null.
    EXPECT_FALSE((*unit)[5]);
}

TEST_F(RegionPredetection, EnoughResultsEndTheSearch) {
    Run("RPM_DENSE_BLOCKS", DrawPageOfCodes().image, StopAtThree);
    // The page has five blocks, so the loop must have ended after the third.
    EXPECT_EQ(mNext->regions.size(), 3u);
}

TEST_F(RegionPredetection, BlankPageHasNoBlocks) {
    // An evenly grey page has no dense cells. Nothing reaches the next section, and the code stays
    // 0 since finding no block is no error.
    EXPECT_EQ(Run("RPM_DENSE_BLOCKS", MakeOVRefOfObject<OVMatrix>(960, 1280, OVMatrix::k8U, 230.0)), 0);
    EXPECT_TRUE(mNext->regions.empty());
}

TEST_F(RegionPredetection, WithoutAModeTheRegionGoesOnAsItIs) {
    EXPECT_EQ(Run("RPM_SKIP", MakeOVRefOfObject<OVMatrix>(960, 1280, OVMatrix::k8U, 230.0)), 0);
    // RPM_SKIP counts as no mode, so the page region itself is handed on, not a cut of it.
    EXPECT_EQ(mNext->regions, std::vector<OVRef<OVRegionObject>>{mPage});
}

TEST(SectionOutput, ResultsAreHandedOutAsACopy) {
    SectionOutputStruct output("WholeImage", nullptr, nullptr);
    output.PushBackSectionResult(OST_DECODING, MakeOVRefOfObject<OVRegionObject>());
    auto results = output.GetSectionResults(OST_DECODING);
    // Emptying the copy must not touch the output; the change shows only after SetSectionResults
    // has written it back.
    results.clear();
    EXPECT_EQ(output.GetSectionResults(OST_DECODING).size(), 1u);
    output.SetSectionResults(OST_DECODING, results);
    EXPECT_TRUE(output.GetSectionResults(OST_DECODING).empty());
}

}  // namespace
}  // namespace orvane
