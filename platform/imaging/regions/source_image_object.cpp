/*
 * Carries the stop state and the collected errors of one source image. Work in progress polls
 * IsCheckPointNeedExit, which reports either a requested stop or an expired time limit.
 */
#include "platform/imaging/regions/source_image_object.h"

#include <algorithm>
#include <climits>

#include "platform/base/errorcodes.h"
#include "platform/imaging/regions/unique_id.h"

namespace orvane {

OVSourceImageObject::OVSourceImageObject(const OVRef<OVMatrix>& image, int timeLimitMs)
    : mHashId(MakeUniqueId("image")), mImage(image), mStopState(MakeOVRefOfObject<OVStopState>()) {
    // INT_MAX stands for no limit.
    if (timeLimitMs != INT_MAX) mStopState->SetTimeLimit(timeLimitMs);
}

bool OVSourceImageObject::IsCheckPointNeedExit(int* code, int) {
    if (!mStopState->IsStopped()) return false;
    const int requested = mStopCode.load(std::memory_order_acquire);
    // Stopped without a requested code means that the time ran out.
    if (code) *code = requested != 0 ? requested : EC_TIMEOUT;
    return true;
}

void OVSourceImageObject::RequestStop(int code) {
    // The code is stored before the stop is raised; the other way round, a poll in between would
    // report EC_TIMEOUT.
    mStopCode.store(code, std::memory_order_release);
    mStopState->RequestStop();
}

void OVSourceImageObject::AddErrorCodeInfo(int code, const std::string& targetDefName, const std::string& taskName,
                                           const std::string& sectionTypeName, const std::string& nodeName) {
    const ErrorCodeInfo info{code, targetDefName, taskName, sectionTypeName, nodeName};
    std::lock_guard lock(mMutex);
    // Equal entries are kept once, in order of first appearance.
    if (std::find(mErrors.begin(), mErrors.end(), info) == mErrors.end()) mErrors.push_back(info);
}

std::vector<ErrorCodeInfo> OVSourceImageObject::GetErrorCodeInfos() const {
    std::lock_guard lock(mMutex);
    return mErrors;
}

}  // namespace orvane
