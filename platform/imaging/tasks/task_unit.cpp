/*
 * Sets up the task settings of a target and runs single tasks, where Process keeps the code a task
 * answers and FinishTask passes it to the output.
 */
#include "platform/imaging/tasks/task_unit.h"

#include "platform/base/errorcodes.h"

namespace orvane {

TargetROIDefSetting::TargetROIDefSetting(const std::string& targetDefName, const std::vector<std::string>& taskNames)
    : mTargetDefName(targetDefName) {
    for (const std::string& name : taskNames) {
        mTasks[name] = MakeOVRefOfObject<OVTargetTaskSetting>(OTT_BARCODE_READING, name);
    }
}

OVTaskOutput* OVROIDefOutput::GetTaskOutput(int index) const {
    return index >= 0 && index < GetOutputCount() ? mOutputs[index].get() : nullptr;
}

int OVTargetTaskUnit::Process() {
    OV_TaskObjectBase* object = mSetting->GetTaskObject();
    // A setting without a task object ends in EC_VALUE_INVALID.
    mCode = object ? object->ExecuteTask(mOutput.get(), mSemaphore) : static_cast<int>(EC_VALUE_INVALID);
    return mCode;
}

// Has to follow Process, whose code it reports.
void OVTargetTaskUnit::FinishTask() { mOutput->Finish(mCode); }

}  // namespace orvane
