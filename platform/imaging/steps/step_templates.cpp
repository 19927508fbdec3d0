#include "platform/imaging/steps/step_templates.h"

#include <json/json.h>

#include <algorithm>
#include <atomic>

#include "platform/base/errorcodes.h"
#include "platform/base/hash.h"
#include "platform/base/ovlog.h"
#include "platform/imaging/ov_transform.h"
#include "platform/imaging/regions/data_cache.h"
#include "platform/imaging/regions/region_object.h"
#include "platform/imaging/regions/source_image_object.h"
#include "platform/imaging/steps/parameter_tree.h"

namespace orvane {
namespace {

uint64_t NextNodeId() {
    static std::atomic<uint64_t> last{0};
    return ++last;
}

// The step `regionToStep` after `sourceToRegion`.
OVRef<OVMatrix> Chain(const double sourceToRegion[9], const OVMatrix& regionToStep) {
    OVRef<OVMatrix> chained = OVTransform::CreateOperateMatFromValue(sourceToRegion);
    OVTransform::AddPrespectiveMatToOperateMat(*chained, regionToStep);
    return chained;
}

OVRef<OVMatrix> InverseOf(const OVRef<OVMatrix>& matrix) {
    OVRef<OVMatrix> inverse = MakeOVRefOfObject<OVMatrix>(*matrix);
    return inverse->Invert() ? inverse : OVTransform::GetIdentityMatrix();
}

}  // namespace

DP_CommonBase::DP_CommonBase(const DP_CommonBase* parent) : mRegionToStep(OVTransform::GetIdentityMatrix()) {
    if (parent) SetSourceImageObject(parent->GetSourceImageObject());
}

DP_CommonBase::DP_CommonBase(const DP_CommonBase& other)
    : OVObjectBase(other),
      OVTimeoutChecker(other),
      mTypeName(other.mTypeName),
      mSource(other.mSource),
      mRegionToStep(MakeOVRefOfObject<OVMatrix>(*other.mRegionToStep)),
      mSourceToRegion(other.mSourceToRegion) {}

DP_CommonBase::~DP_CommonBase() = default;

void DP_CommonBase::SetSourceImageObject(const OVRef<OVSourceImageObject>& source) {
    mSource = source;
    OVTimeoutChecker::operator=(source ? OVTimeoutChecker(source->GetStopState()) : OVTimeoutChecker());
}

OVRef<OVMatrix> DP_CommonBase::GetTransformMatToSection() const { return InverseOf(mRegionToStep); }

OVRef<OVMatrix> DP_CommonBase::GetTransformMatFromOriginal() const {
    return Chain(mSourceToRegion.data(), *mRegionToStep);
}

const double* DP_CommonBase::GetValueOfTransMatFromOriginalImage() {
    std::array<double, 9> sourceToStep;
    OVTransform::ConvertOperateMatToValue(*GetTransformMatFromOriginal(), sourceToStep.data());
    // Another thread may still read the values it got, which are the same once the step has computed.
    std::lock_guard lock(mEntityLock);
    if (sourceToStep != mSourceToStep) mSourceToStep = sourceToStep;
    return mSourceToStep.data();
}

void DP_CommonBase::UpdateTransMatFromSection(const OVRef<OVMatrix>& regionToStep) {
    mRegionToStep = regionToStep ? MakeOVRefOfObject<OVMatrix>(*regionToStep) : OVTransform::GetIdentityMatrix();
}

void DP_CommonBase::UpdateByTransMatToOriginalImage(const double sourceToStep[9]) {
    const OVRef<OVMatrix> regionToStep = InverseOf(OVTransform::CreateOperateMatFromValue(mSourceToRegion.data()));
    if (sourceToStep) {  // null is the identity
        OVTransform::AddPrespectiveMatToOperateMat(*regionToStep,
                                                   *OVTransform::CreateOperateMatFromValue(sourceToStep));
    }
    mRegionToStep = regionToStep;
}

void DP_CommonBase::InheritTransformMat(const DP_CommonBase& other) {
    UpdateTransMatFromSection(other.mRegionToStep);
    mSourceToRegion = other.mSourceToRegion;
}

void DP_CommonBase::SetTransformMatrix(const std::shared_ptr<UnitTransforms>& unit) {
    mUnit = unit;
    if (!unit) return;
    mRegionToStep = OVTransform::CreateOperateMatFromValue(unit->regionToData);
    const OVRef<OVMatrix> sourceToRegion = Chain(unit->sourceToData, *InverseOf(mRegionToStep));
    OVTransform::ConvertOperateMatToValue(*sourceToRegion, mSourceToRegion.data());
}

void DP_CommonBase::UpdateTransformMatrix() {
    if (!mUnit) return;
    OVTransform::ConvertOperateMatToValue(*mRegionToStep, mUnit->regionToData);
    std::copy_n(GetValueOfTransMatFromOriginalImage(), 9, mUnit->sourceToData);
}

bool DP_CommonBase::ConvertInputQuadrilateralToOVQuad(const CQuadrilateral& location, const double sourceToLocation[9],
                                                      OV_Quad& out) const {
    double sourceToStep[9];
    OVTransform::ConvertOperateMatToValue(*GetTransformMatFromOriginal(), sourceToStep);
    OVQuadPoints points;
    if (!ConvertQuadrilateralWithDiffCoordinates(location, sourceToLocation, sourceToStep, points)) return false;
    out = OV_Quad(points);
    return true;
}

DW_Base::~DW_Base() = default;

void DW_Base::StageReceiverCallback(CAbstractIntermediateResultReceiver* receiver,
                                    const IntermediateResultExtraInfo& info) {
    receiver->ReceiveUnit(GetUnitFace(), info);
}

void DW_Base::UpdateLogJson() {
    UpdateLogJson("UnitType", GetType());
    UpdateLogJson("HashId", GetUnitFace() ? GetUnitFace()->GetHashId() : "");
    UpdateLogJson("StartTime", mStartMs);
    UpdateLogJson("EndTime", mEndMs);
}

void DW_Base::UpdateLogJson(const std::string& key, const Json::Value& value) {
    if (!mLogJson) mLogJson = std::make_shared<Json::Value>();
    (*mLogJson)[key] = value;
}

int DW_Base::ReplaceDataInjectToNode(CIntermediateResultUnit* unit) {
    if (!unit) return EC_NULL_ARGUMENT;
    auto* replacement = dynamic_cast<DW_Base*>(unit);
    if (!replacement || replacement->GetType() != GetType()) return EC_REPLACE_NOT_SUPPORTED;
    const std::shared_ptr<DataCacheManager> cache = mCache.lock();
    if (!cache) return EC_REPLACE_NOT_SUPPORTED;

    replacement->mNodeId = mNodeId;
    replacement->mCache = cache;
    replacement->mIsUserData = true;
    return cache->Replace(*this, OVRef<DW_Base>(replacement)) ? EC_OK : EC_REPLACE_NOT_SUPPORTED;
}

uint32_t GetLogMilliseconds() { return AllowLogging(1, LOG_MODE_TEXT) ? static_cast<uint32_t>(GetMilliseconds()) : 0; }

ParameterNodeBase::ParameterNodeBase(int unitType, OVParameterTree* tree, ParameterNodeBase* parent)
    : mUnitType(unitType), mNodeId(NextNodeId()), mTree(tree), mParent(parent) {
    if (!parent) return;
    mRequired = parent->mRequired;
    mRequired[parent->mUnitType] = parent;
}

ParameterNodeBase::~ParameterNodeBase() = default;

void ParameterNodeBase::CommonFillAllHashId() {
    mNodeHashId = OVHashAlgorithm::GenerateHash((mParent ? mParent->mNodeHashId : "") + "/" +
                                                std::to_string(mUnitType) + "/" + mSingleModeHash + "/" + mTag);
}

std::string ParameterNodeBase::CalcDataHashId(OVRegionObject* region) const {
    return OVHashAlgorithm::GenerateHash(mNodeHashId + region->GetRegionHashId());
}

void ParameterNodeBase::SetRequiredData(OVRegionObject*, void*, DW_Base* wrapper) { wrapper->SetRequiredDataFlag(); }

bool ParameterNodeBase::IsImageStep() const { return mUnitType < IRUT_CANDIDATE_BARCODE_ZONES; }

DataUnitSourceType ParameterNodeBase::SourceOf(const DW_Base& wrapper) const {
    if (wrapper.IsUserData()) return DUST_USER;
    return wrapper.mNodeId == mNodeId ? DUST_COMPUTED : DUST_FILLED;
}

OVRef<DW_Base> ParameterNodeBase::GetDataBase(DataUnitSourceType& source, OVRegionObject* region, void* extra,
                                              bool create) {
    source = DUST_COMPUTED;
    OVDataManagerPool* pool = mTree ? mTree->GetDataManagerPool() : nullptr;
    if (!pool || !region) return {};
    DataCacheManager& cache = pool->GetCacheManager();
    OVRef<DW_Base> wrapper = cache.FindBound(region->GetRegionHashId(), mNodeId);
    if (!wrapper && IsImageStep()) {
        wrapper = cache.FindShared(CalcDataHashId(region));
        if (wrapper) cache.Bind(region->GetRegionHashId(), mNodeId, wrapper);
    }
    if (!wrapper && create) wrapper = CreateWrapper(region, extra);
    if (wrapper && create) CollectRequiredData(region, extra, *wrapper);
    if (wrapper) source = SourceOf(*wrapper);
    return wrapper;
}

OVRef<DW_Base> ParameterNodeBase::CreateWrapper(OVRegionObject* region, void* extra) {
    const std::string hashId = CalcDataHashId(region);
    OVRef<DW_Base> wrapper = CalcData(hashId, region, extra);
    if (!wrapper) return {};
    DataCacheManager& cache = mTree->GetDataManagerPool()->GetCacheManager();
    wrapper->mNodeId = mNodeId;
    wrapper->mCache = cache.weak_from_this();
    if (CIntermediateResultUnit* face = wrapper->GetUnitFace()) {
        double sourceToRegion[9];
        region->GetTransMatFromOriginalToLocal(sourceToRegion);
        face->SetTransformMatrix(UTT_SOURCE_TO_DATA, sourceToRegion);
    }

    // Two threads may have made one each: the first one stays.
    if (IsImageStep()) {
        wrapper = cache.InsertShared(hashId, wrapper);
        cache.Bind(region->GetRegionHashId(), mNodeId, wrapper);
    } else {
        wrapper = cache.BindFirst(region->GetRegionHashId(), mNodeId, wrapper);
    }
    return wrapper;
}

void ParameterNodeBase::CollectRequiredData(OVRegionObject* region, void* extra, DW_Base& wrapper) {
    if (wrapper.IsRequiredDataSet()) return;
    std::lock_guard lock(wrapper.mRequiredLock);
    if (!wrapper.IsRequiredDataSet()) SetRequiredData(region, extra, &wrapper);
}

bool ParameterNodeBase::IsStopped(OVRegionObject* region, int level) const {
    const OVRef<OVSourceImageObject> source = region->GetSourceImageObject();
    int code = 0;
    if (!source || !source->IsCheckPointNeedExit(&code, level)) return false;
    if (code == EC_TIMEOUT) {
        source->AddErrorCodeInfo(code, mTree->GetTargetDefName(), mTree->GetTaskName(), mTree->GetSectionTypeName(),
                                 mTag.empty() ? GetUnitTypeName(mUnitType) : mTag);
    }
    return true;
}

OVRef<DW_Base> ParameterNodeBase::GetWrapperWithData(OVRegionObject* region, void* extra, bool compute) {
    DataUnitSourceType source = DUST_COMPUTED;
    OVRef<DW_Base> wrapper = GetDataBase(source, region, extra, false);
    if (!wrapper && compute) PrepareParentData(region, extra);
    if (IsStopped(region, 0)) return {};
    // Another thread may have made the wrapper and not yet have collected what it reads.
    if (compute && !(wrapper && wrapper->HasProcessor())) wrapper = GetDataBase(source, region, extra, true);
    if (!wrapper) return {};
    if (compute) {
        const OVRef<DW_Base> computed = wrapper;
        std::lock_guard lock(computed->mDeliveryLock);
        if (!wrapper->HasProcessor()) {
            wrapper->EnsureData(CheckReceiversOnlyForInputFlag());
            if (IsStopped(region, 1)) return {};
        }
        DealIntermediateReceivers(wrapper, region, source);
    }
    return wrapper->HasEntityData() ? wrapper : OVRef<DW_Base>();
}

void ParameterNodeBase::FillDataIntoNode(const OVRef<DW_Base>& wrapper, OVRegionObject* region) {
    OVDataManagerPool* pool = mTree ? mTree->GetDataManagerPool() : nullptr;
    if (pool && wrapper) pool->GetCacheManager().Bind(region->GetRegionHashId(), mNodeId, wrapper);
}

// A receiver may put another unit into the place of the one it gets; the next one gets that.
void ParameterNodeBase::DealIntermediateReceivers(OVRef<DW_Base>& wrapper, OVRegionObject* region,
                                                  DataUnitSourceType source) {
    if (IntermediateResultReceiverList* list = mTree->GetIntermediateResultReceivers()) {
        std::shared_lock lock(list->mutex);
        for (CAbstractIntermediateResultReceiver* receiver : list->receivers) {
            const IntermediateResultExtraInfo info{mTree->GetTargetDefName(), mTree->GetTaskName(), false,
                                                   mTree->GetSectionType()};
            if (!NeedExecuteIntermediateResultCallback(receiver, mUnitType, info)) continue;
            wrapper->StageReceiverCallback(receiver, info);
            if (const OVRef<DW_Base> current = GetDataBase(source, region, nullptr, false)) wrapper = current;
        }
    }
    if (AllowLogging(9, LOG_MODE_TEXT)) {
        wrapper->UpdateLogJson();
        if (const Json::Value* json = wrapper->GetLogJson()) {
            Json::StreamWriterBuilder oneLine;
            oneLine["indentation"] = "";
            OVLog::m_instance.WriteTextLog(9, "%s", Json::writeString(oneLine, *json).c_str());
        }
    }
}

}  // namespace orvane
