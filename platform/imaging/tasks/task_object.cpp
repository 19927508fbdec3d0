/*
 * Turns a task's settings into one parameter tree per section, whose nodes stand for image stages
 * and carry their settings. InitTaskSetting keeps the setting and the names, asks
 * CreateSectionTree for each section's tree, attaches it to the data pool and the shared
 * receivers, and stores it. The builders go from the colour image through scaled, grayscale,
 * transformed and enhanced images to binary images and contours, branching where a section lists
 * several modes.
 */
#include "platform/imaging/tasks/task_object.h"

#include "platform/base/errorcodes.h"
#include "platform/base/hash.h"
#include "platform/imaging/parameters/image_stages.h"
#include "platform/imaging/regions/region_object.h"
#include "platform/imaging/sections/region_predetection.h"
#include "platform/imaging/steps/image_steps.h"

namespace orvane {
namespace {

// The section's own modes, or one of the default kind where the stage is missing.
template <class Stage, class Mode>
std::vector<Mode> ModesOf(const OV_SectionBase& section, const std::vector<Mode>& (Stage::*modes)() const,
                          int defaultMode) {
    const auto* stage = GetStageAs<Stage>(&section);
    // The fallback holds exactly one mode, so a loop over it still runs once. A stage that is
    // present but lists no modes gives an empty vector instead.
    return stage ? (stage->*modes)() : std::vector<Mode>{Mode(defaultMode)};
}

std::vector<OV_ColourConversionModeSetting> ColourModesOf(const OV_SectionBase& section) {
    return ModesOf(section, &OV_ConvertToGrayscaleStage::GetColourConversionModes, CCM_GENERAL);
}

std::vector<OV_GrayscaleTransformationModeSetting> TransformationModesOf(const OV_SectionBase& section) {
    return ModesOf(section, &OV_TransformGrayscaleStage::GetGrayscaleTransformationModes, GTM_ORIGINAL);
}

std::vector<OV_GrayscaleEnhancementModeSetting> EnhancementModesOf(const OV_SectionBase& section) {
    return ModesOf(section, &OV_EnhanceGrayscaleStage::GetGrayscaleEnhancementModes, GEM_GENERAL);
}

// The fallback is one default-constructed setting, not one made from a mode constant as in
// ModesOf.
std::vector<OV_BinarizationModeSetting> BinarizationModesOf(const OV_SectionBase& section) {
    const auto* stage = GetStageAs<OV_BinarizeImageStage>(&section);
    return stage ? stage->GetBinarizationModes() : std::vector<OV_BinarizationModeSetting>(1);
}

// Returns the second of the two nodes, the parent for the grayscale nodes. Without a scale stage
// the setting is IST_REDUCE.
PN_ColourImageAfterScaling* PushScaledColour(OVParameterTree& tree, const OV_TaskSettingBase& setting,
                                             const OV_SectionBase& section) {
    auto* stage = GetStageAs<OV_ScaleImageStage>(&section);
    auto* colour = PushNode<PN_ColourImage>(tree);
    return PushNode<PN_ColourImageAfterScaling>(
        tree, colour, stage ? *stage->GetImageScaleSetting() : OV_ImageScaleSetting(IST_REDUCE),
        setting.GetGlobalParameter()->GetImageDimension());
}

// Hangs a line of nodes below one enhanced grayscale image, each the parent of the next. The mode
// is used twice, for the first binary image and again after texture removal.
void PushContourChain(OVParameterTree& tree, PN_EnhancedGrayscaleImage* grey, const OV_BinarizationModeSetting& mode,
                      int threads) {
    auto* binary = PushNode<PN_BinaryImage>(tree, grey, mode, threads);
    // All later nodes descend from this one, so without it the rest of the chain is left out.
    if (!binary) return;
    auto* texture = PushNode<PN_TextureDetectionResult>(tree, binary);
    auto* plainGrey = PushNode<PN_TextureRemovedGrayscaleImage>(tree, texture);
    auto* plainBinary = PushNode<PN_TextureRemovedBinaryImage>(tree, plainGrey, mode);
    auto* contours = PushNode<PN_Contours>(tree, plainBinary, threads);
    PushNode<PN_TextRemovedBinaryImage>(tree, contours);
}

}  // namespace

OV_TaskObjectBase::~OV_TaskObjectBase() = default;

OV_CommonTaskObject::OV_CommonTaskObject() : mReceivers(MakeOVRefOfObject<IntermediateResultReceiverList>()) {}
OV_CommonTaskObject::~OV_CommonTaskObject() = default;

int OV_CommonTaskObject::ExecuteTask(OVTaskOutput* output, OVSemaphore* semaphore) {
    return RunTask(output, semaphore);
}

// The pointer must have been made from an OV_TaskSettingBase pointer, because a cast from void*
// cannot adjust the address of a derived type. A null setting is refused before any member
// changes.
int OV_CommonTaskObject::InitTaskSetting(void* setting, const std::string& targetDefName, const std::string& taskName) {
    if (!setting) return EC_NULL_ARGUMENT;
    mSetting = static_cast<OV_TaskSettingBase*>(setting);
    mExtraInfo.targetDefName = targetDefName;
    mExtraInfo.taskName = taskName;
    // A second call replaces the trees of the first instead of adding to them.
    mTrees.Clear();
    for (const OVRef<OV_SectionBase>& section : mSetting->GetSections()) {
        const OVRef<OVParameterTree> tree = CreateSectionTree(section.get(), mSetting.get(), targetDefName, taskName);
        // A section without a tree is passed over, and the call still answers EC_OK.
        if (!tree) continue;
        tree->Attach(GetDataManagerPool(), mReceivers);
        mTrees.AddSectionTree(tree);
    }
    return EC_OK;
}

int OV_CommonTaskObject::GetMaxThreadNumInOneTask() const { return mSetting ? mSetting->GetMaxThreadsInOneTask() : 1; }

// Target, task, section type and region hash are joined with slashes before hashing, so the same
// region gets a different text in another task or section. The names come from InitTaskSetting,
// which has to run first.
std::string OV_CommonTaskObject::CalcTaskUnitHashId(OVRegionObject* region, int sectionType) const {
    return OVHashAlgorithm::GenerateHash(mExtraInfo.targetDefName + "/" + mExtraInfo.taskName + "/" +
                                         std::to_string(sectionType) + "/" + region->GetRegionHashId());
}

OVRef<OVParameterTree> OV_CommonTaskObject::CreatePredetectRegionSectionTree(OV_TaskSettingBase* setting,
                                                                             const std::string& targetDefName,
                                                                             const std::string& taskName,
                                                                             OV_SectionBase* section) {
    // Without a predetection mode the tree is a single colour image node. With one, it goes on to
    // a binary image for each enhanced image.
    if (!FindRegionPredetectionMode(*section)) {
        auto tree = MakeOVRefOfObject<OVParameterTree>(targetDefName, taskName, section->GetSection());
        PushNode<PN_ColourImage>(*tree);
        return tree;
    }
    const OVRef<OVParameterTree> tree = CreateSectionPart2TreeBeforeBinNodes(setting, targetDefName, taskName, section);
    // Loops over a copy, since pushing nodes changes the tree meanwhile.
    for (ParameterNodeBase* node : std::vector(tree->GetNodesFromMap(IRUT_ENHANCED_GRAYSCALE_IMAGE))) {
        // Only the first binarization mode counts here, so a binarization stage that is present
        // must list at least one.
        PushNode<PN_BinaryImage>(*tree, static_cast<PN_EnhancedGrayscaleImage*>(node), BinarizationModesOf(*section)[0],
                                 setting->GetMaxThreadsInOneTask());
    }
    return tree;
}

OVRef<OVParameterTree> OV_CommonTaskObject::CreateSectionPart2CommonTree(OV_TaskSettingBase* setting,
                                                                         const std::string& targetDefName,
                                                                         const std::string& taskName,
                                                                         OV_SectionBase* section, bool hasFormats,
                                                                         int) {
    OVRef<OVParameterTree> tree = CreateSectionPart2TreeBeforeBinNodes(setting, targetDefName, taskName, section);
    return hasFormats ? AddBinNodesToPart2Tree(setting, section, tree, 0, {}) : tree;
}

OVRef<OVParameterTree> OV_CommonTaskObject::CreateSectionPart2TreeBeforeBinNodes(OV_TaskSettingBase* setting,
                                                                                 const std::string& targetDefName,
                                                                                 const std::string& taskName,
                                                                                 OV_SectionBase* section) {
    auto tree = MakeOVRefOfObject<OVParameterTree>(targetDefName, taskName, section->GetSection());
    PN_ColourImageAfterScaling* scaled = PushScaledColour(*tree, *setting, *section);

    // GTM_BOTH is unfolded into the original followed by the inverted image, so {GTM_BOTH} becomes
    // two entries and {GTM_INVERTED} stays one. Any other mode counts as GTM_ORIGINAL. Repeats are
    // kept.
    std::vector<OV_GrayscaleTransformationModeSetting> transformations;
    for (const OV_GrayscaleTransformationModeSetting& mode : TransformationModesOf(*section)) {
        if (mode.GetMode() == GTM_BOTH) transformations.emplace_back(GTM_ORIGINAL);
        const bool isInverted = mode.GetMode() == GTM_INVERTED || mode.GetMode() == GTM_BOTH;
        transformations.emplace_back(isInverted ? GTM_INVERTED : GTM_ORIGINAL);
    }
    // Every colour mode is combined with every transformation and enhancement: 2 colour modes,
    // GTM_BOTH and 1 enhancement ask for 2 x 2 x 1 = 4 enhanced images. A parent that was not made
    // takes its whole branch with it.
    for (const OV_ColourConversionModeSetting& colourMode : ColourModesOf(*section)) {
        auto* grey = PushNode<PN_GrayscaleImage>(*tree, scaled, colourMode);
        if (!grey) continue;
        for (const OV_GrayscaleTransformationModeSetting& mode : transformations) {
            auto* transformed = PushNode<PN_TransformedGrayscaleImage>(*tree, grey, mode);
            if (!transformed) continue;
            for (const OV_GrayscaleEnhancementModeSetting& enhancement : EnhancementModesOf(*section)) {
                PushNode<PN_EnhancedGrayscaleImage>(*tree, transformed, enhancement);
            }
        }
    }
    return tree;
}

OVRef<OVParameterTree> OV_CommonTaskObject::AddBinNodesToPart2Tree(
    OV_TaskSettingBase* setting, OV_SectionBase* section, const OVRef<OVParameterTree>& tree, uint64_t,
    const std::vector<OV_BinarizationModeSetting>& extra) {
    std::vector<OV_BinarizationModeSetting> modes = BinarizationModesOf(*section);
    modes.insert(modes.end(), extra.begin(), extra.end());
    for (ParameterNodeBase* transformed : std::vector(tree->GetNodesFromMap(IRUT_TRANSFORMED_GRAYSCALE_IMAGE))) {
        // The place among the children stands for the index of the enhancement mode, so this
        // relies on children that are all enhanced images, in the order of the modes.
        const std::vector<ParameterNodeBase*> enhanced = transformed->GetChildNodes();
        for (int place = 0; place < static_cast<int>(enhanced.size()); ++place) {
            for (const OV_BinarizationModeSetting& mode : modes) {
                const int wanted = mode.GetGrayscaleEnhancementModesIndex();
                // -1 fits every enhancement. With two enhanced images, index 1 skips place 0 and
                // takes place 1, while index 2 matches neither and adds nothing.
                if (wanted != -1 && wanted != place) continue;
                PushContourChain(*tree, static_cast<PN_EnhancedGrayscaleImage*>(enhanced[place]), mode,
                                 setting->GetMaxThreadsInOneTask());
            }
        }
    }
    return tree;
}

}  // namespace orvane
