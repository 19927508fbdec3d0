/*
 * Runs a function given by a test as a task, together with the sections and trees such a task
 * needs. The setting makes sections 1 to 3 in its constructor; from these the task builds trees
 * for types 1 and 2 only, and GetTree looks them up by type once they exist.
 */
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "platform/base/errorcodes.h"
#include "platform/imaging/tasks/task_object.h"

namespace orvane::testing {

// The setting of a task that looks for nothing, with the three sections.
class SimpleTaskSetting : public OV_TaskSettingBase {
public:
    explicit SimpleTaskSetting(OV_LMRParameter* parameter = nullptr) {
        // Must come before the sections are made: CreateSection passes GetLMRParameter() on to
        // each of them.
        SetLMRParameter(parameter);
        std::vector<OVRef<OV_SectionBase>> sections;
        for (int type = 1; type <= 3; ++type) sections.push_back(CreateSection(type, type - 1));
        SetSections(sections);
    }
    int GetSimplifiedSettings(SimplifiedBarcodeReaderSettings*) override { return EC_OK; }
    int UpdateSimplifiedSettings(const SimplifiedBarcodeReaderSettings*, char*, int) override { return EC_OK; }
    const std::vector<std::string>& GetFormatSpecificationNames() const override { return mNames; }
    OVRef<OV_SectionBase> CreateSection(int sectionType, int) override {
        // Type 1 has a class of its own; the others share the base class and are told their type
        // by SetSection.
        if (sectionType == 1) return MakeOVRefOfObject<OV_RegionPredetectionSection>(GetLMRParameter());
        auto section = MakeOVRefOfObject<OV_SectionBase>(GetLMRParameter());
        section->SetSection(sectionType);
        return section;
    }

private:
    std::vector<std::string> mNames;
};

// A task whose work is a function; it has trees for predetection and localization.
class SimpleTask : public OV_CommonTaskObject {
public:
    using Work = std::function<int(OVTaskOutput* output, OVSemaphore* semaphore)>;
    explicit SimpleTask(Work work = {}) : mWork(std::move(work)) {}
    // Gives an empty reference when no tree has that type, as for section 3.
    OVRef<OVParameterTree> GetTree(int sectionType) const {
        for (const OVRef<OVParameterTree>& tree : GetTreeGroup().GetSectionTrees()) {
            if (tree->GetSectionType() == sectionType) return tree;
        }
        return {};
    }

protected:
    // Calling an empty std::function throws, so a task made without work returns 0 instead.
    int RunTask(OVTaskOutput* output, OVSemaphore* semaphore) override { return mWork ? mWork(output, semaphore) : 0; }
    OVRef<OVParameterTree> CreateSectionTree(OV_SectionBase* section, OV_TaskSettingBase* setting,
                                             const std::string& targetDefName, const std::string& taskName) override {
        if (section->GetSection() == 1) {
            return CreatePredetectRegionSectionTree(setting, targetDefName, taskName, section);
        }
        if (section->GetSection() != 2) return {};
        return CreateSectionPart2CommonTree(setting, targetDefName, taskName, section, true, 0);
    }

private:
    Work mWork;
};

}  // namespace orvane::testing
