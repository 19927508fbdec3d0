/*
 * Runs the chain of image steps on small drawn pages and checks both results and sharing. The
 * fixture sets up two tasks on one data pool and adds the line steps to their trees by hand. The
 * helpers fetch a unit from a node and, if asked, its computed entity. Many checks compare
 * references instead of pixels, because a step without work must hand on the same object and equal
 * steps must share one unit.
 */
#include "platform/imaging/steps/image_steps.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <thread>
#include <vector>

#include "platform/imaging/parameters/image_stages.h"
#include "platform/imaging/regions/data_cache.h"
#include "testing/page_region.h"
#include "testing/simple_task.h"
#include "testing/small_image.h"

namespace orvane {
namespace {

using testing::MakePageRegion;
using testing::MakeZone;

// Clear print: dark squares on light paper.
OVRef<OVMatrix> MakePage(int width, int height, int type = OVMatrix::k8U) {
    auto page = MakeOVRefOfObject<OVMatrix>(height, width, type, 230.0);
    const int channels = page->channels();
    // Squares of 20 pixels stand 40 apart and keep clear of the border. A 640 by 480 page gets 14
    // columns, x = 40 to 560, and 10 rows, y = 40 to 400, so 140 squares; other tests count on
    // this.
    for (int y = 40; y + 60 < height; y += 40) {
        for (int x = 40; x + 60 < width; x += 40) {
            // FillRect counts single values across a row, so x and width are multiplied by the
            // number of channels.
            testing::FillRect(*page, x * channels, y, 20 * channels, 20, 20);
        }
    }
    return page;
}

// The localization trees of two tasks on one page.
class ImageSteps : public ::testing::Test {
protected:
    ImageSteps() : mTask(InitTask("Left")), mOtherTask(InitTask("Right")) {}

    OVRef<testing::SimpleTask> InitTask(const std::string& name) {
        auto task = MakeOVRefOfObject<testing::SimpleTask>();
        task->SetDataManagerPool(&mPool);
        const auto setting = MakeOVRefOfObject<testing::SimpleTaskSetting>();
        // Both tasks use the one scaling stage of the fixture, so a test can change it and then
        // set up another task.
        for (const OVRef<OV_SectionBase>& section : setting->GetSections()) section->UpdateStage(mScaling);
        task->InitTaskSetting(static_cast<OV_TaskSettingBase*>(setting.get()), "WholeImage", name);

        const OVRef<OVParameterTree> tree = task->GetTree(2);
        // The line steps hang below the text filtering node, which the tree must already have;
        // at(0) throws if it does not.
        ParameterNodeBase* above = tree->GetNodesFromMap(IRUT_TEXT_REMOVED_BINARY_IMAGE).at(0);
        const auto shortLines =
            MakeOVRefOfObject<PN_ShortLineSegments>(tree.get(), above, OV_ShortlineDetectionSetting(0), 1);
        tree->PushBackNode(shortLines);
        tree->PushBackNode(
            MakeOVRefOfObject<PN_LineSegments>(tree.get(), shortLines.get(), OV_LineAssemblySetting(0), 1));
        return task;
    }
    // The cast is unchecked, so PN has to be the node class that belongs to unitType.
    template <class PN>
    auto Get(const testing::SimpleTask& task, int unitType, OVRegionObject& region) {
        const OVRef<OVParameterTree> tree = task.GetTree(2);
        return static_cast<PN*>(tree->GetNodesFromMap(unitType).at(0))->GetData(&region, nullptr, true);
    }
    template <class PN>
    auto GetEntity(int unitType, OVRegionObject& region) {
        // The first call gets the processor from the wrapper, the second makes it compute,
        // together with the steps above it.
        return Get<PN>(*mTask, unitType, region)->GetData(true)->GetEntityData(true);
    }

    // The order matters: InitTask uses the pool and the scaling stage while mTask and mOtherTask
    // are being initialized, so both must be declared before them. It also makes the tasks go
    // before the pool on destruction.
    OVDataManagerPool mPool;
    OVRef<OV_ScaleImageStage> mScaling = MakeOVRefOfObject<OV_ScaleImageStage>();
    OVRef<testing::SimpleTask> mTask, mOtherTask;
};

TEST_F(ImageSteps, ClearGreyPageIsNeverCopied) {
    const OVRef<OVMatrix> image = MakePage(640, 480);
    const auto page = MakePageRegion(image);
    // The same reference after four steps shows that neither scaling, grey conversion,
    // transformation nor enhancement made a new image.
    EXPECT_EQ(GetEntity<PN_EnhancedGrayscaleImage>(IRUT_ENHANCED_GRAYSCALE_IMAGE, *page), image);
    EXPECT_EQ(GetEntity<PN_TextureRemovedGrayscaleImage>(IRUT_TEXTURE_REMOVED_GRAYSCALE_IMAGE, *page), image);

    const OVRef<OVMatrix> binary = GetEntity<PN_BinaryImage>(IRUT_BINARY_IMAGE, *page);
    // Pixel (50, 50) lies in the first square, 40 to 59, and (70, 70) in the gap after it: dark
    // print becomes 255 and paper 0.
    EXPECT_EQ(binary->ptr(50)[50], 255);
    EXPECT_EQ(binary->ptr(70)[70], 0);
    EXPECT_EQ(GetEntity<PN_TextureRemovedBinaryImage>(IRUT_TEXTURE_REMOVED_BINARY_IMAGE, *page), binary);
    const auto textFiltered = GetEntity<PN_TextRemovedBinaryImage>(IRUT_TEXT_REMOVED_BINARY_IMAGE, *page);
    EXPECT_EQ(textFiltered->GetBinaryImage(), binary);
    const size_t squares = textFiltered->GetContourImgBeforeTextErased()->GetContourSet().size();
    EXPECT_EQ(squares, 14u * 10u);
    const OVRef<OVImgLineSet> lines = GetEntity<PN_LineSegments>(IRUT_LINE_SEGMENTS, *page);
    // Each square gives its four sides, so 140 squares make 560 lines.
    EXPECT_EQ(lines->GetLinesVec().size(), 4 * squares);
    EXPECT_EQ(lines, GetEntity<PN_ShortLineSegments>(IRUT_SHORT_LINES, *page));
}

TEST_F(ImageSteps, WeaveIsBlurredAway) {
    auto image = MakeOVRefOfObject<OVMatrix>(512, 512, OVMatrix::k8U);
    // Draws a checkerboard of 2 by 2 pixel fields, fine and regular enough to be taken for
    // texture.
    for (int y = 0; y < 512; ++y) {
        for (int x = 0; x < 512; ++x) image->ptr(y)[x] = (x / 2 + y / 2) % 2 ? 230 : 60;
    }
    const auto page = MakePageRegion(image);
    EXPECT_TRUE(GetEntity<PN_TextureDetectionResult>(IRUT_TEXTURE_DETECTION_RESULT, *page)->textureDetected);
    // Once texture is found, the image is binarized a second time, so the two binary images must
    // be different objects.
    EXPECT_NE(GetEntity<PN_TextureRemovedBinaryImage>(IRUT_TEXTURE_REMOVED_BINARY_IMAGE, *page),
              GetEntity<PN_BinaryImage>(IRUT_BINARY_IMAGE, *page));
}

TEST_F(ImageSteps, EqualStepsOfOtherTasksAndZonesShareOnePicture) {
    const auto page = MakePageRegion(MakePage(640, 480, OVMatrix::k8UC3));
    const auto zone = MakeZone(*page, {100, 100, 200, 100});
    const auto grey = Get<PN_GrayscaleImage>(*mTask, IRUT_GRAYSCALE_IMAGE, *page);
    // The zone lies on the page's image and has the same scale factor, so its key equals the
    // page's.
    EXPECT_EQ(Get<PN_GrayscaleImage>(*mTask, IRUT_GRAYSCALE_IMAGE, *zone), grey);
    EXPECT_EQ(Get<PN_GrayscaleImage>(*mOtherTask, IRUT_GRAYSCALE_IMAGE, *page), grey);
    // Zone searches write into contour images.
    EXPECT_NE(Get<PN_Contours>(*mOtherTask, IRUT_CONTOURS, *page), Get<PN_Contours>(*mTask, IRUT_CONTOURS, *page));

    // Dropping the zone's data must not take away the unit that the page still uses.
    mTask->GetTree(2)->RemoveData("", zone->GetRegionHashId());
    EXPECT_EQ(Get<PN_GrayscaleImage>(*mTask, IRUT_GRAYSCALE_IMAGE, *zone), grey);
    mPool.GetCacheManager().CleanAllCacheMap();
    // With the caches emptied, the reference held in this test is the last one; a higher count
    // would mean that something still keeps the unit.
    EXPECT_EQ(grey->GetRefCount(), 1);
}

TEST_F(ImageSteps, ThreadsOfTwoTasksShareOnePicture) {
    constexpr int kThreads = 8;
    const auto page = MakePageRegion(MakePage(640, 480, OVMatrix::k8UC3));
    // Both vectors have their full size before the threads start, and each thread writes only its
    // own element, so no lock is needed.
    std::vector<OVRef<OVMatrix>> binaries(kThreads);
    std::vector<size_t> lineCounts(kThreads);
    std::vector<std::thread> threads;
    for (int i = 0; i < kThreads; ++i) {
        // i is captured by value because the loop changes it while the threads run.
        threads.emplace_back([&, i] {
            const testing::SimpleTask& task = i % 2 ? *mTask : *mOtherTask;
            const auto lines = Get<PN_LineSegments>(task, IRUT_LINE_SEGMENTS, *page)->GetData(true);
            lineCounts[i] = lines->GetEntityData(true)->GetLinesVec().size();
            binaries[i] = Get<PN_BinaryImage>(task, IRUT_BINARY_IMAGE, *page)->GetData(true)->GetEntityData(true);
        });
    }
    for (std::thread& thread : threads) thread.join();
    // Eight equal references mean that both tasks got one binary image, even when their threads
    // asked for it at the same time.
    EXPECT_EQ(std::count(binaries.begin(), binaries.end(), binaries[0]), kThreads);
    EXPECT_EQ(std::count(lineCounts.begin(), lineCounts.end(), 4u * 140u), kThreads);
}

TEST_F(ImageSteps, ContoursKnowThePagesTimeLimit) {
    const auto page = MakePageRegion(MakePage(640, 480), 60000);
    const OVRef<OVContourImg> contours = GetEntity<PN_Contours>(IRUT_CONTOURS, *page);
    EXPECT_LE(contours->GetRemainTime(), 60000);
    // The contour image already exists here and must notice the stop through the source image
    // object it was built with.
    page->GetSourceImageObject()->RequestStop(-1);
    EXPECT_TRUE(contours->IsNeedExiting());
}

TEST_F(ImageSteps, LargePageIsReducedButNotItsZones) {
    const OVRef<OVMatrix> image = MakePage(800, 600);
    const auto page = MakePageRegion(image), sameSize = MakePageRegion(image);
    // The setting is changed before the new task is set up, so that its steps are built with it.
    mScaling->GetImageScaleSetting()->SetSimplifiedSettingVal(300);
    const auto task = InitTask("Reduced");

    const auto scaled = Get<PN_ColourImageAfterScaling>(*task, IRUT_SCALED_COLOUR_IMAGE, *page);
    // The expected 0.5 is 300 / 600, taken from the shorter side, so 800 columns become 400.
    EXPECT_EQ(scaled->GetScaleFactor(), 0.5);
    EXPECT_EQ(scaled->GetData(true)->GetEntityData(true)->GetCols(), 400);
    EXPECT_EQ(scaled->GetData(true)->GetTransformMatFromSection()->GetMat()[0], 0.5);

    // The shorter sides are 300 and 100, neither above the setting, so both zones get the unscaled
    // image itself, although the second is 400 high.
    for (const OVRect_<int>& area : {OVRect_<int>(0, 0, 300, 300), OVRect_<int>(400, 200, 100, 400)}) {
        const auto ofZone = Get<PN_ColourImageAfterScaling>(*task, IRUT_SCALED_COLOUR_IMAGE, *MakeZone(*page, area));
        EXPECT_EQ(ofZone->GetData(true)->GetEntityData(true), image);
    }
}

TEST_F(ImageSteps, EnlargedPageKeepsToTheLargestSize) {
    const auto tree = MakeOVRefOfObject<OVParameterTree>("WholeImage", "AllBarcodes", 2);
    auto* colour = new PN_ColourImage(tree.get());
    // The tree takes ownership of the node; the plain pointer stays usable as a parent as long as
    // the tree keeps it.
    tree->PushBackNode(OVRef<ParameterNodeBase>(colour));
    const auto page = MakePageRegion(MakePage(1000, 800));
    struct Case {
        int megapixels;
        double factor;
    };
    // The page has 0.8 million pixels. Factor 4 makes 12.8 million, which fits 40 but not 12;
    // factor 2 makes 3.2 million, which is still too many for 3.
    for (const Case& c : {Case{40, 4}, Case{12, 2}, Case{3, 1}}) {
        const auto node = MakeOVRefOfObject<PN_ColourImageAfterScaling>(
            tree.get(), colour, OV_ImageScaleSetting(IST_ENLARGE), c.megapixels);
        EXPECT_EQ(node->CalcFactorFor(*page), c.factor) << c.megapixels;
    }
}

TEST_F(ImageSteps, CloneIsAUnitOfItsOwn) {
    const auto page = MakePageRegion(MakePage(640, 480));
    const auto grey = Get<PN_GrayscaleImage>(*mTask, IRUT_GRAYSCALE_IMAGE, *page);
    CIntermediateResultUnit* clone = grey->Clone();
    // Moves x by 5 in row-major order, so element 2 tells the clone's matrix from the original's.
    const double shift[9] = {1, 0, 5, 0, 1, 0, 0, 0, 1};
    clone->SetTransformMatrix(UTT_REGION_TO_DATA, shift);
    double ofOriginal[9];
    grey->GetTransformMatrix(UTT_REGION_TO_DATA, ofOriginal);
    EXPECT_EQ(ofOriginal[2], 0);

    // After a successful Replace, which returns 0, the node must hand out the clone in place of
    // the original, with the page's image still as its data.
    ASSERT_EQ(grey->Replace(clone), 0);
    const auto replaced = Get<PN_GrayscaleImage>(*mTask, IRUT_GRAYSCALE_IMAGE, *page);
    EXPECT_EQ(static_cast<CIntermediateResultUnit*>(replaced.get()), clone);
    EXPECT_EQ(replaced->GetData(true)->GetEntityData(true), page->GetRegionImageInfo()->GetImage());
    // Gives back the reference that came from Clone; replaced holds one of its own.
    clone->Release();
}

}  // namespace
}  // namespace orvane
