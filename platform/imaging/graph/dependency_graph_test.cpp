#include "platform/imaging/graph/dependency_graph.h"

#include <gtest/gtest.h>

#include <chrono>
#include <climits>
#include <thread>

#include "platform/base/errorcodes.h"
#include "platform/imaging/regions/phase_cache.h"
#include "testing/page_region.h"
#include "testing/simple_task.h"

namespace orvane {
namespace {

class Item : public basic_structures::LMRItemBase {
public:
    explicit Item(OVRegionObject* region) : region(region) {}
    int GetType() const override { return 2; }
    OVRef<OVRegionObject> region;
};

basic_structures::LMRItemBase* CreateItem(OVRegionObject* region) {
    auto* item = new Item(region);
    item->retain();
    return item;
}

// Publishes the regions that it is given, as the task of a module does.
testing::SimpleTask::Work Find(const std::vector<OVRef<OVRegionObject>>& found, int code = 0) {
    return [found, code](OVTaskOutput* output, OVSemaphore* semaphore) {
        if (output->IsNeedFilter()) {
            output->SetResultsToFilter(found);
            return code;
        }
        for (const OVRef<OVRegionObject>& region : found) {
            output->AppendResultsAsItem(region);
            output->AddTaskResult(MakeOVRefOfObject<OVTaskOutputAtomResult>(region));
            semaphore->Produce();
        }
        return code;
    };
}

OVRef<OVRegionObject> MakeBarcode(int confidence) {
    auto region = MakeOVRefOfObject<OVRegionObject>();
    region->SetRegionType(ORT_DECODED_BARCODE);
    region->SetRegionConfidence(confidence);
    return region;
}

class DependencyGraph : public ::testing::Test {
protected:
    void Init(const char* settings) {
        ASSERT_EQ(mParameter.InitParameterFromString(settings), EC_OK) << mParameter.GetErrorString();
        ASSERT_EQ(OVDependencyGraphImp::CreateRegionDependencyGraph(&mParameter, mParameter.GetFirstLMRName(), mGraph),
                  EC_OK);
        mGraph->SetDataManagerPool(&mPool);
        mGraph->SetResultItemCreator(&CreateItem);
    }
    void Attach(const char* definition, const char* task, const testing::SimpleTask::Work& work) {
        const OVTargetROIDef* node = mGraph->FindNode(definition);
        ASSERT_TRUE(node);
        node->GetTargetDefSetting()->GetTaskMap().at(task)->SetTaskObject(MakeOVRefOfObject<testing::SimpleTask>(work));
    }
    int Run() {
        mOutputs.clear();
        return RunRegionDependencyGraph(*mGraph, mImage, mSemaphore, mOutputs);
    }

    OVDataManagerPool mPool;
    OV_LMRParameter mParameter;
    OVRef<OVDependencyGraph> mGraph;
    OVRef<OVMatrix> mImage = MakeOVRefOfObject<OVMatrix>(100, 200, OVMatrix::k8U);
    OVSemaphore mSemaphore;
    std::vector<OVRef<OVROIDefOutput>> mOutputs;
};

TEST_F(DependencyGraph, BlankPageIsFinishedWithoutResults) {
    Init("{}");
    EXPECT_EQ(mGraph->PrepareTasks(-1), EC_VALUE_INVALID);
    Attach("DefaultTarget", "lvx_task_default", Find({}));
    EXPECT_EQ(mGraph->PrepareTasks(-1), EC_OK);
    EXPECT_EQ(Run(), EC_OK);
    ASSERT_EQ(mOutputs.size(), 1u);
    const OVTaskOutput& output = *mOutputs[0]->GetTaskOutput(0);
    EXPECT_EQ(output.GetResultStatus(), 1);
    EXPECT_EQ(output.GetResultCount(), 0);
    EXPECT_TRUE(output.GetItems().empty());
}

TEST_F(DependencyGraph, DefinitionOfAPartWorksInItsOwnCut) {
    Init(R"({"LumoraTemplates": [{"Name": "t", "TargetROIDefs": ["right", "whole"]}],
             "TargetROIDefOptions": [{"Name": "right", "Tasks": ["a"], "Region": {"Left": 50}},
                                     {"Name": "whole", "Tasks": ["a", "b"]}]})");
    const auto checkCache = [this](OVTaskOutput* output, OVSemaphore*) {
        const std::string& page = output->GetInputRegion()->GetSourceImageObject()->GetHashID();
        return SourceImagePhaseCache::GetFromCachePool(page, mPool) ? 0 : EC_NO_SOURCE_IMAGE;
    };
    Attach("right", "a", Find({MakeBarcode(30)}));
    Attach("whole", "a", checkCache);
    Attach("whole", "b", Find({}, -7));
    EXPECT_EQ(Run(), -7);
    ASSERT_EQ(mOutputs.size(), 2u);

    const OVTaskOutput& right = *mOutputs[0]->GetTaskOutput(0);
    const OVRef<OVRegionImageInfo> info = right.GetInputRegion()->GetRegionImageInfo();
    EXPECT_EQ(info->GetImage()->GetCols(), 100);
    EXPECT_EQ(info->GetImage()->ptr(0), mImage->ptr(0) + 100) << "a view, no copy";
    EXPECT_EQ(info->GetTransformMatrix()[2], -100);
    ASSERT_EQ(right.GetItems().size(), 1u);
    EXPECT_EQ(right.GetItems()[0]->GetFirstName(), "right");
    EXPECT_EQ(right.GetItems()[0]->GetSecondName(), "a");
    EXPECT_EQ(right.GetItems()[0]->GetRefCount(), 1);

    ASSERT_EQ(mOutputs[1]->GetOutputCount(), 2);
    EXPECT_EQ(mOutputs[1]->GetRegionObject()->GetRegionImageInfo()->GetImage(), mImage);
    EXPECT_EQ(mOutputs[1]->GetTaskOutput(0)->GetTaskCode(), EC_OK);
    EXPECT_EQ(mOutputs[1]->GetTaskOutput(1)->GetTaskCode(), -7);

    mPool.GetCacheManager().CleanAllCacheMap();
    const std::string& page = mOutputs[0]->GetRegionObject()->GetSourceImageObject()->GetHashID();
    EXPECT_FALSE(SourceImagePhaseCache::GetFromCachePool(page, mPool));
}

class ConfidentOnly : public OVFilterConditionBase {
public:
    bool Check(OVRegionObject* region) override { return region->GetRegionConfidence() >= 30; }
};

TEST_F(DependencyGraph, FilteredDefinitionPublishesWhatPasses) {
    Init(R"({"LumoraTemplates": [{"Name": "t", "TargetROIDefs": ["whole"]}],
             "TargetROIDefOptions": [{"Name": "whole", "Tasks": ["a"],
                                      "BarcodeFilteringCondition": {"BarcodeTextRegExPattern": "1.*"}}]})");
    auto zone = MakeOVRefOfObject<OVRegionObject>();  // no condition for its type
    zone->SetRegionType(ORT_LOCALIZED);
    Attach("whole", "a", Find({MakeBarcode(20), MakeBarcode(40), zone}));
    OVReferenceFilter* filter = mGraph->FindNode("whole")->GetReferenceFilter();
    ASSERT_TRUE(filter);
    filter->CreateFilterConditionObject(
        +[](const OV_ReferenceObjectFilter* setting, OVReferenceFilter::Conditions& conditions) {
            EXPECT_EQ(setting->GetBarcodeFilteringCondition()->GetBarcodeTextRegExPattern(), "1.*");
            conditions[ORT_DECODED_BARCODE] = MakeOVRefOfObject<ConfidentOnly>();
        });
    EXPECT_EQ(Run(), EC_OK);
    const OVTaskOutput& output = *mOutputs.at(0)->GetTaskOutput(0);
    ASSERT_EQ(output.GetItems().size(), 2u);
    EXPECT_EQ(static_cast<Item*>(output.GetItems()[0].get())->region->GetRegionConfidence(), 40);
    EXPECT_EQ(output.GetResultCount(), 2);
}

TEST_F(DependencyGraph, TaskThatRanOutOfTimeKeepsWhatItFound) {
    Init(R"({"LumoraTemplates": [{"Name": "t", "Timeout": 20}]})");
    Attach("DefaultTarget", "lvx_task_default", [](OVTaskOutput* output, OVSemaphore* semaphore) {
        Find({MakeBarcode(30)})(output, semaphore);
        const OVRef<OVSourceImageObject> page = output->GetInputRegion()->GetSourceImageObject();
        int code = 0;
        while (!page->IsCheckPointNeedExit(&code, 0)) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        return code;
    });
    EXPECT_EQ(Run(), EC_OK);
    EXPECT_EQ(mOutputs.at(0)->GetTaskOutput(0)->GetTaskCode(), EC_TIMEOUT);
    EXPECT_EQ(mOutputs.at(0)->GetTaskOutput(0)->GetItems().size(), 1u);
}

TEST_F(DependencyGraph, RefusesWhatItCantRun) {
    Init("{}");
    OVRef<OVDependencyGraph> other;
    EXPECT_EQ(OVDependencyGraphImp::CreateRegionDependencyGraph(&mParameter, "none", other), EC_TEMPLATE_NOT_FOUND);
    EXPECT_FALSE(mGraph->FindNode("none"));
    mImage = MakeOVRefOfObject<OVMatrix>();
    EXPECT_EQ(Run(), EC_NO_SOURCE_IMAGE);
}

}  // namespace
}  // namespace orvane
