/*
 * Runs the barcode-reading task on small blank pages and checks its results, the units its
 * receivers get, its error codes and its decision to stop. PageTask prepares settings, data pool
 * and phase cache in its constructor; Run then makes an output and executes the task on the page.
 * The free functions for stopping and for result units are called directly, with regions and
 * barcodes made by hand. The last test builds tasks on many threads and looks at the module table
 * that they share.
 */
#include "main/lvx_main/entry/lvx_image.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "decode/module_function_table.h"
#include "pipeline/decoded_barcode.h"
#include "platform/base/errorcodes.h"
#include "platform/imaging/regions/data_cache.h"
#include "platform/imaging/regions/phase_cache.h"
#include "platform/imaging/sections/section_processor.h"
#include "platform/imaging/tasks/task_output.h"
#include "settings/task_setting.h"
#include "testing/page_region.h"

namespace orvane::lvx {
namespace {

// A task with the given sections only, on an empty page.
class PageTask : public LVXImage {
public:
    explicit PageTask(const std::vector<int>& sectionTypes) : page(MakePage()) {
        auto setting = MakeOVRefOfObject<LVX_BarcodeReaderTaskSetting>();
        std::vector<OVRef<OV_SectionBase>> sections;
        for (int type : sectionTypes) {
            // The sections keep the order of the given types, so the last type in the list is the
            // section whose results get published.
            sections.push_back(MakeOVRefOfObject<OV_SectionBase>(nullptr));
            sections.back()->SetSection(type);
        }
        setting->SetSections(sections);
        // The task gets the address of the member pool, and the cache below is put into that same
        // pool, so both have to be in place before Run.
        SetDataManagerPool(&pool);
        InitTaskSetting(static_cast<OV_TaskSettingBase*>(setting.get()), "page", "task");
        // The cache is filed under the hash of this page's source image. A page that is swapped in
        // later has no entry in the pool, and its run ends with EC_NO_SOURCE_IMAGE.
        SourceImagePhaseCache::CreateInPool(page->GetSourceImageObject()->GetHashID(), pool);
    }
    // Each run gets a new output, so result counts start at zero again. The semaphore is the same
    // object in all runs of one PageTask.
    int Run(bool needFilter = false) {
        output = MakeOVRefOfObject<OVTaskOutput>(page, page, "task", needFilter, nullptr);
        return ExecuteTask(output.get(), &semaphore);
    }
    // Each call makes a new page with an image of its own, so two pages count as two images when
    // results are grouped.
    static OVRef<OVRegionObject> MakePage() {
        return testing::MakePageRegion(MakeOVRefOfObject<OVMatrix>(40, 60, OVMatrix::k8U));
    }

    // Tests compare results with this very object, and may replace it between the constructor and
    // Run.
    OVRef<OVRegionObject> page;
    OVDataManagerPool pool;
    OVRef<OVTaskOutput> output;
    OVSemaphore semaphore;

protected:
    // Trees of types that have no work of their own are still trees.
    OVRef<OVParameterTree> CreateSectionTree(OV_SectionBase* section, OV_TaskSettingBase* setting,
                                             const std::string& targetDefName, const std::string& taskName) override {
        // This relies on the order of the section types: up to OST_DECODING the task's own trees
        // are tested, beyond it a bare tree stands in.
        if (section->GetSection() <= OST_DECODING) {
            return LVXImage::CreateSectionTree(section, setting, targetDefName, taskName);
        }
        return MakeOVRefOfObject<OVParameterTree>(targetDefName, taskName, section->GetSection());
    }
};

// Keeps what it is handed, so that a test can look at it after the run. With wants false it
// refuses every unit type, otherwise it accepts type 0 only.
struct Receiver : CAbstractIntermediateResultReceiver {
    explicit Receiver(bool wants) : wants(wants) {}
    bool Wants(int unitType, const IntermediateResultExtraInfo&) const override { return wants && unitType == 0; }
    void ReceiveResult(OVIntermediateResult* result, const IntermediateResultExtraInfo&) override {
        // The vector holds a counted reference, which keeps the result alive after the task has
        // let go of it.
        results.emplace_back(result);
    }
    bool wants;
    std::vector<OVRef<OVIntermediateResult>> results;
};

TEST(LVXImage, PublishesTheResultsOfItsLastSection) {
    PageTask task({OST_PREDETECTION});  // hands on the page itself
    ASSERT_EQ(task.Run(), EC_OK);
    ASSERT_EQ(task.output->GetResultCount(), 1);
    EXPECT_EQ(task.output->GetTaskResult(0)->GetRegionObject(), task.page);
    EXPECT_EQ(task.semaphore.GetCount(), 1);

    // When filtering is needed, the same result goes to the list for the filter and not among the
    // finished ones.
    ASSERT_EQ(task.Run(true), EC_OK);
    EXPECT_EQ(task.output->GetResultCount(), 0);
    EXPECT_EQ(task.output->TakeResultsToFilter().size(), 1u);
    // Both runs used one semaphore, so a count that is still 1 means that the second run added no
    // signal.
    EXPECT_EQ(task.semaphore.GetCount(), 1);
}

TEST(LVXImage, SectionsWithoutWorkPublishNothing) {
    // No sections, decoding with nothing before it, and two types without work of their own: each
    // is a success with zero results, not an error.
    for (const std::vector<int>& sections : std::vector<std::vector<int>>{{}, {OST_DECODING}, {4, 5}}) {
        PageTask task(sections);
        EXPECT_EQ(task.Run(), EC_OK);
        EXPECT_EQ(task.output->GetResultCount(), 0);
    }
}

TEST(LVXImage, ReceiversShareOneResult) {
    PageTask task({OST_PREDETECTION});
    Receiver first(true), uninterested(false), second(true);
    // The receiver that refuses stands in the middle, so a task that gave up at the first refusal
    // would leave the third one without its result.
    task.GetReceivers()->receivers = {&first, &uninterested, &second};
    ASSERT_EQ(task.Run(), EC_OK);
    ASSERT_EQ(first.results.size(), 1u);
    // This compares references, so both receivers must hold the same result object and not two
    // equal ones.
    EXPECT_EQ(first.results, second.results);
    EXPECT_TRUE(uninterested.results.empty());
    ASSERT_EQ(first.results[0]->GetUnits().size(), 1u);
    const auto* unit = dynamic_cast<const RoiPredetectionResultUnit*>(first.results[0]->GetUnits()[0].get());
    ASSERT_TRUE(unit);
    EXPECT_EQ(unit->GetCount(), 1);
}

TEST(IntermediateResultUnits, OneForEachRegionImage) {
    const OVRef<OVRegionObject> page = PageTask::MakePage(), otherPage = PageTask::MakePage();
    const auto withoutImage = MakeOVRefOfObject<OVRegionObject>();
    OVIntermediateResult result;
    // Of the five elements, the null and the region without an image are left out. The page is
    // listed twice and shares one unit, the other page gets its own: 2 units with 2 + 1 = 3
    // elements.
    CreateIntermediateResultUnits(result, {nullptr, page, withoutImage, otherPage, page}, "hash", nullptr);
    ASSERT_EQ(result.GetUnits().size(), 2u);
    int elements = 0;
    for (const OVRef<OVUnitBase>& unit : result.GetUnits()) {
        // A cast to a reference throws on a unit of another kind, so a wrong kind fails the test
        // too.
        elements += dynamic_cast<const RoiPredetectionResultUnit&>(*unit).GetCount();
    }
    EXPECT_EQ(elements, 3);
}

TEST(LVXImage, MissingInputIsAnError) {
    PageTask task({OST_PREDETECTION});
    EXPECT_EQ(task.ExecuteTask(nullptr, nullptr), EC_NULL_ARGUMENT);
    const auto withoutRegion = MakeOVRefOfObject<OVTaskOutput>(nullptr, nullptr, "task", false, nullptr);
    EXPECT_EQ(task.ExecuteTask(withoutRegion.get(), nullptr), EC_NULL_ARGUMENT);
    task.page = PageTask::MakePage();  // nobody prepared the work on this one
    EXPECT_EQ(task.Run(), EC_NO_SOURCE_IMAGE);
}

OVRef<OVRegionObject> MakeBarcode(uint64_t format, int confidence) {
    auto barcode = MakeOVRefOfObject<DecodeBarcodeObject>();
    barcode->payload.format = format;
    barcode->payload.confidence = confidence;
    barcode->isFactoryMade = true;  // not tested against the task's wishes
    return barcode;
}

TEST(StopWhenEnoughResults, CountsWhatWillBePublished) {
    struct Case {
        const char* name;
        int wanted, requested;
        std::vector<OVRef<OVRegionObject>> results;
        bool stops;
    };
    // The limit for the confidence shows in the first two cases: 15 still counts, 14 doesn't. The
    // second one also shows that the task's own number wins, since its one good barcode would
    // satisfy the requested 1. With wanted at 0 the requested number decides, and 0 for both never
    // stops on the count.
    const auto ean = MakeBarcode(BF_EAN_13, 20), qr = MakeBarcode(BF_QR_CODE, 15);
    for (const Case& c : std::vector<Case>{
             {"enough", 2, 1, {ean, qr}, true},
             {"one is doubtful", 2, 1, {ean, MakeBarcode(BF_QR_CODE, 14)}, false},
             {"the add-on isn't one", 1, 1, {MakeBarcode(BF_TWO_DIGIT_ADD_ON, 90)}, false},
             {"add-on and its barcode", 1, 1, {MakeBarcode(BF_TWO_DIGIT_ADD_ON, 90), ean}, true},
             {"as many as there are", 0, 2147483647, {ean, qr}, false},
             {"asked by the caller", 0, 2, {ean, qr}, true},
             {"nothing asked", 0, 0, {ean, qr}, false},
         }) {
        LVX_BarcodeReaderTaskSetting setting;
        setting.SetExpectedBarcodesCount(c.wanted);
        const OVRef<OVRegionObject> page = PageTask::MakePage();
        OVTaskOutput* taskOutput = new OVTaskOutput(page, page, "task", false, nullptr);
        // The section output takes a plain pointer, so this reference keeps the task output alive.
        // It is declared first and therefore destroyed after the section output.
        const OVRef<OVTaskOutput> owner(taskOutput);
        SectionOutputStruct output("page", taskOutput, nullptr);
        output.SetSectionResults(OST_DECODING, c.results);
        // The answer is returned and also noted in the output, and the two have to agree.
        EXPECT_EQ(StopWhenEnoughResults(&output, &setting, c.requested), c.stops) << c.name;
        EXPECT_EQ(output.IsStopped(), c.stops) << c.name;

        // A stop requested on the image ends the task whatever the count says. It comes after the
        // checks above because it would hide their answer.
        page->GetSourceImageObject()->RequestStop(EC_TIMEOUT);
        EXPECT_TRUE(StopWhenEnoughResults(&output, &setting, c.requested)) << c.name;
    }
}

TEST(LVXImage, ManyThreadsFillTheModuleTableOnce) {
    std::vector<std::thread> threads;
    // Chars and not bools: a vector of bool packs its elements into shared bits, which threads
    // can't write independently. The vector isn't resized while the threads hold references to its
    // elements.
    std::vector<char> sawService(16);
    for (char& saw : sawService) {
        threads.emplace_back([&saw] {
            // The task is made before the table is read, so every thread must find the slot filled
            // by then, whichever thread came first.
            const auto task = MakeOVRefOfObject<LVXImage>();
            saw = LVXModuleLoader::Instance().Table().SampleMicroQRCode != nullptr;
        });
    }
    // The answers may be read only after all joins, which also make the threads' writes visible
    // here.
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(sawService, std::vector<char>(16, 1));
}

}  // namespace
}  // namespace orvane::lvx
