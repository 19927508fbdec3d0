#include "platform/imaging/steps/step_templates.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <thread>
#include <vector>

#include "platform/base/errorcodes.h"
#include "platform/imaging/ov_transform.h"
#include "platform/imaging/regions/data_cache.h"
#include "platform/imaging/steps/parameter_tree.h"
#include "testing/page_region.h"

namespace orvane {
namespace {

using testing::MakePageRegion;
using testing::MakeZone;

// A step that counts how often it works, and tells by its value what it read.
struct Counted : OVObjectBase {
    explicit Counted(int value) : value(value) {}
    int value;
};

struct CountingStepSetting {
    std::function<OVRef<Counted>(int parentValue)> compute;
    std::atomic<int> computations{0};
};

class DP_Counting : public DP_Template<Counted, DP_Counting> {
public:
    DP_Counting(const OVRef<DP_Counting>& parent, CountingStepSetting* setting)
        : DP_Template(parent), mSetting(setting) {}

private:
    void CalcEntityData() override {
        ++mSetting->computations;
        const OVRef<DP_Counting> parent = GetParentProcessor();
        mEntity = mSetting->compute(parent ? parent->GetEntityData(false)->value : 0);
    }

    CountingStepSetting* mSetting;
};

class DW_Counting : public CIntermediateResultUnit, public DW_BaseTemplate<DP_Counting, DW_Counting> {
public:
    DW_Counting(int type, CountingStepSetting* setting) : mType(type), mSetting(setting) {}
    int GetType() const override { return mType; }
    CIntermediateResultUnit* Clone() const override { return nullptr; }
    CIntermediateResultUnit* Retain() override { return RetainCache(); }
    void Release() override { ReleaseCache(); }
    int Replace(CIntermediateResultUnit* unit) override { return ReplaceDataInjectToNode(unit); }
    void CreateData() override {
        mProcessor = MakeOVRefOfObject<DP_Counting>(
            GetParentWrapper() ? GetParentWrapper()->GetData(false) : OVRef<DP_Counting>(), mSetting);
    }
    void SetValue(int value) {
        mProcessor = MakeOVRefOfObject<DP_Counting>(OVRef<DP_Counting>(), mSetting);
        mProcessor->SetEntityData(MakeOVRefOfObject<Counted>(value));
    }

private:
    int mType;
    CountingStepSetting* mSetting;
};

constexpr int kFirstStep = 0x4000, kSecondStep = 0x8000;

class PN_Counting : public OVDelayObj<DW_Counting, PN_Counting> {
public:
    PN_Counting(OVParameterTree* tree, int type, PN_Counting* parent, const std::string& mode = "")
        : OVDelayObj(type, tree, parent) {
        setting.compute = [](int parentValue) { return MakeOVRefOfObject<Counted>(parentValue + 1); };
        SetSingleModeHash(mode);
    }
    OVRef<DW_Base> CalcData(const std::string& hashId, OVRegionObject*, void*) override {
        auto wrapper = MakeOVRefOfObject<DW_Counting>(GetUnitType(), &setting);
        wrapper->SetHashId(hashId);
        return wrapper;
    }
    void SetRequiredData(OVRegionObject* region, void* extra, DW_Base* wrapper) override {
        if (GetParentNode()) return OVDelayObj::SetRequiredData(region, extra, wrapper);
        wrapper->SetRequiredDataFlag();
    }

    CountingStepSetting setting;
};

class StepTemplates : public ::testing::Test {
protected:
    StepTemplates() {
        mTree->Attach(&mPool, mReceivers);
        mTree->PushBackNode(mFirst);
        mTree->PushBackNode(mSecond);
    }
    int ValueOf(const OVRef<DW_Counting>& wrapper) { return wrapper->GetData(false)->GetEntityData(false)->value; }

    OVDataManagerPool mPool;
    OVRef<IntermediateResultReceiverList> mReceivers = MakeOVRefOfObject<IntermediateResultReceiverList>();
    OVRef<OVParameterTree> mTree = MakeOVRefOfObject<OVParameterTree>("WholeImage", "AllBarcodes", 2);
    OVRef<PN_Counting> mFirst = MakeOVRefOfObject<PN_Counting>(mTree.get(), kFirstStep, nullptr);
    OVRef<PN_Counting> mSecond = MakeOVRefOfObject<PN_Counting>(mTree.get(), kSecondStep, mFirst.get());
    OVRef<OVImageRegion> mPage = MakePageRegion(MakeOVRefOfObject<OVMatrix>(480, 640, OVMatrix::k8U));
};

TEST_F(StepTemplates, EightThreadsComputeOnce) {
    constexpr int kThreads = 8, kRegions = 100;
    std::vector<OVRef<OVRegionObject>> regions;
    for (int i = 0; i < kRegions; ++i) regions.push_back(MakeZone(*mPage, {i, i, 50, 50}));

    std::vector<std::vector<OVRef<DW_Counting>>> wrappers(kThreads);
    std::vector<std::thread> threads;
    for (int thread = 0; thread < kThreads; ++thread) {
        threads.emplace_back([&, thread] {
            for (const auto& region : regions) {
                wrappers[thread].push_back(mSecond->GetData(region.get(), nullptr, true));
            }
        });
    }
    for (std::thread& thread : threads) thread.join();

    EXPECT_EQ(mFirst->setting.computations, kRegions);
    EXPECT_EQ(mSecond->setting.computations, kRegions);
    for (int i = 0; i < kRegions; ++i) {
        ASSERT_TRUE(wrappers[0][i]) << i;
        EXPECT_EQ(ValueOf(wrappers[0][i]), 2);
        for (const auto& ofThread : wrappers) EXPECT_EQ(ofThread[i], wrappers[0][i]) << i;
    }
}

TEST_F(StepTemplates, NothingFoundIsNotSearchedAgain) {
    mFirst->setting.compute = [](int) { return OVRef<Counted>(); };
    for (int i = 0; i < 3; ++i) {
        EXPECT_FALSE(mFirst->GetData(mPage.get(), nullptr, true));
        EXPECT_FALSE(mSecond->GetData(mPage.get(), nullptr, true));
    }
    EXPECT_EQ(mFirst->setting.computations, 1);
    EXPECT_EQ(mSecond->setting.computations, 0);  // without its input
}

TEST_F(StepTemplates, WithoutComputingOnlyWhatIsThere) {
    EXPECT_FALSE(mSecond->GetData(mPage.get(), nullptr, false));
    EXPECT_EQ(mFirst->setting.computations, 0);

    const auto wrapper = mSecond->GetData(mPage.get(), nullptr, true);
    EXPECT_EQ(mSecond->GetData(mPage.get(), nullptr, false), wrapper);
    EXPECT_FALSE(wrapper->GetData(false)->GetParentProcessor());  // its data live as long as somebody holds them
}

TEST_F(StepTemplates, DataLiveUntilTheyAreRemoved) {
    const auto zone = MakeZone(*mPage, {10, 10, 90, 90});
    const auto ofZone = mFirst->GetData(zone.get(), nullptr, true);
    const auto ofPage = mFirst->GetData(mPage.get(), nullptr, true);
    EXPECT_NE(ofZone, ofPage);

    mTree->RemoveData(mPage->GetSourceImageObject()->GetHashID(), zone->GetRegionHashId());
    EXPECT_NE(mFirst->GetData(zone.get(), nullptr, true), ofZone);
    EXPECT_EQ(mFirst->GetData(mPage.get(), nullptr, true), ofPage);

    mPool.GetCacheManager().CleanAllCacheMap();
    EXPECT_EQ(ofPage->GetRefCount(), 1);
}

TEST_F(StepTemplates, TimeLimitIsNotedOnceWithItsStep) {
    const auto page = MakePageRegion(mPage->GetRegionImageInfo()->GetImage(), 1);
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    for (int i = 0; i < 3; ++i) EXPECT_FALSE(mFirst->GetData(page.get(), nullptr, true));
    EXPECT_EQ(mFirst->setting.computations, 0);

    const std::vector<ErrorCodeInfo> infos = page->GetSourceImageObject()->GetErrorCodeInfos();
    ASSERT_EQ(infos.size(), 1u);
    EXPECT_EQ(infos[0],
              (ErrorCodeInfo{EC_TIMEOUT, "WholeImage", "AllBarcodes", "BarcodeLocalization", "CandidateBarcodeZones"}));
}

TEST_F(StepTemplates, StopDuringAComputationGivesNothing) {
    OVSourceImageObject& source = *mPage->GetSourceImageObject();
    mFirst->setting.compute = [&](int) {
        source.RequestStop(-1);
        return MakeOVRefOfObject<Counted>(1);
    };
    EXPECT_FALSE(mFirst->GetData(mPage.get(), nullptr, true));
    EXPECT_FALSE(mSecond->GetData(mPage.get(), nullptr, true));
    EXPECT_EQ(mSecond->setting.computations, 0);
    EXPECT_TRUE(source.GetErrorCodeInfos().empty());  // only a time limit is an error
    int code = 0;
    EXPECT_TRUE(source.IsCheckPointNeedExit(&code, 0));
    EXPECT_EQ(code, -1);
}

class Receiver : public CAbstractIntermediateResultReceiver {
public:
    bool Wants(int unitType, const IntermediateResultExtraInfo&) const override { return unitType == wanted; }
    void ReceiveUnit(CIntermediateResultUnit* unit, const IntermediateResultExtraInfo& info) override {
        EXPECT_EQ(info.taskName, "AllBarcodes");
        EXPECT_FALSE(info.isSectionResult);
        onUnit(unit);
    }
    int wanted = kFirstStep;
    std::function<void(CIntermediateResultUnit*)> onUnit;
};

TEST_F(StepTemplates, ReceiversGetWhatTheyWantAndMayKeepIt) {
    Receiver receiver;
    std::vector<CIntermediateResultUnit*> kept;
    receiver.onUnit = [&](CIntermediateResultUnit* unit) { kept.push_back(unit->Retain()); };
    mReceivers->receivers = {&receiver};
    mSecond->GetData(mPage.get(), nullptr, true);
    ASSERT_EQ(kept.size(), 1u);

    mPool.GetCacheManager().CleanAllCacheMap();
    EXPECT_EQ(kept[0]->GetType(), kFirstStep);
    auto other = MakeOVRefOfObject<DW_Counting>(kFirstStep, &mFirst->setting);
    EXPECT_EQ(kept[0]->Replace(other.get()), EC_REPLACE_NOT_SUPPORTED);  // its page is done
    kept[0]->Release();
}

TEST_F(StepTemplates, NextStepReadsTheUnitThatAReceiverPutIn) {
    auto ownUnit = MakeOVRefOfObject<DW_Counting>(kFirstStep, &mFirst->setting);
    ownUnit->SetValue(40);
    auto otherKind = MakeOVRefOfObject<DW_Counting>(kSecondStep, &mFirst->setting);
    Receiver receiver;
    receiver.onUnit = [&](CIntermediateResultUnit* unit) {
        if (unit == ownUnit.get()) return;
        EXPECT_EQ(unit->Replace(nullptr), EC_NULL_ARGUMENT);
        EXPECT_EQ(unit->Replace(otherKind.get()), EC_REPLACE_NOT_SUPPORTED);
        EXPECT_EQ(unit->Replace(ownUnit.get()), EC_OK);
    };
    mReceivers->receivers = {&receiver};
    EXPECT_EQ(ValueOf(mSecond->GetData(mPage.get(), nullptr, true)), 41);
    EXPECT_TRUE(mFirst->GetData(mPage.get(), nullptr, true)->IsUserData());
}

TEST_F(StepTemplates, TreeRefusesTheSameStepTwice) {
    const std::vector<ParameterNodeBase*>& secondSteps = mTree->GetNodesFromMap(kSecondStep);
    const auto sameMode = MakeOVRefOfObject<PN_Counting>(mTree.get(), kSecondStep, mFirst.get());
    const auto otherMode = MakeOVRefOfObject<PN_Counting>(mTree.get(), kSecondStep, mFirst.get(), "other");
    const auto below = MakeOVRefOfObject<PN_Counting>(mTree.get(), kSecondStep, mSecond.get());
    EXPECT_FALSE(mTree->PushBackNode(nullptr));
    EXPECT_FALSE(mTree->PushBackNode(sameMode));
    EXPECT_TRUE(mTree->PushBackNode(otherMode));
    EXPECT_TRUE(mTree->PushBackNode(below));

    EXPECT_EQ(secondSteps, (std::vector<ParameterNodeBase*>{mSecond.get(), otherMode.get(), below.get()}));
    EXPECT_EQ(mFirst->GetChildNodes(), (std::vector<ParameterNodeBase*>{mSecond.get(), otherMode.get()}));
    EXPECT_EQ(below->GetRequiredNodes().at(kSecondStep), mSecond.get());
    EXPECT_EQ(below->GetRequiredNodes().at(kFirstStep), mFirst.get());
    EXPECT_EQ(mTree->GetRootNode(), mFirst.get());
}

// A region cut out of the page at (100, 50), seen at half its size.
TEST(StepFrames, PointsGoFromPageToStepAndBack) {
    auto unit = std::make_shared<UnitTransforms>();
    const double sourceToRegion[9] = {1, 0, -100, 0, 1, -50, 0, 0, 1};
    std::copy_n(sourceToRegion, 9, unit->sourceToData);
    DP_CommonBase step;
    step.SetTransformMatrix(unit);
    OVTransform::AddScaleTimeToOperateMat(*step.GetTransformMatFromSection(), 0.5, 0.5);
    step.UpdateTransformMatrix();

    const OVPoint_<int> inSource(140, 90);
    OVPoint_<int> inStep, inRegion;
    OVTransform::CalOperatePts(&inSource, &inStep, 1, step.GetTransformMatFromOriginal().get());
    EXPECT_EQ(inStep, OVPoint_<int>(20, 20));
    OVTransform::CalOperatePts(&inStep, &inRegion, 1, step.GetTransformMatToSection().get());
    EXPECT_EQ(inRegion, OVPoint_<int>(40, 40));
    EXPECT_DOUBLE_EQ(unit->regionToData[0], 0.5);
    EXPECT_DOUBLE_EQ(unit->sourceToData[2], -50);

    DP_CommonBase same;
    same.InheritTransformMat(step);
    same.UpdateTransMatFromSection({});
    same.UpdateByTransMatToOriginalImage(step.GetValueOfTransMatFromOriginalImage());
    double regionToStep[9];
    OVTransform::ConvertOperateMatToValue(*same.GetTransformMatFromSection(), regionToStep);
    for (int i = 0; i < 9; ++i) EXPECT_NEAR(regionToStep[i], unit->regionToData[i], 1e-9) << i;

    OV_Quad quad;
    const CQuadrilateral inPage{{{{140, 90}, {180, 90}, {180, 130}, {140, 130}}}};
    const double identity[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};
    ASSERT_TRUE(step.ConvertInputQuadrilateralToOVQuad(inPage, identity, quad));
    EXPECT_EQ(quad.GetVertices()[2], OVPoint_<int>(40, 40));
}

}  // namespace
}  // namespace orvane
