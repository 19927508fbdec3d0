#include "decode/modes/deblur_mode_list.h"

#include <gtest/gtest.h>

#include <utility>
#include <vector>

#include "settings/task_setting.h"

namespace orvane::lvx {
namespace {

using Levels = std::vector<std::pair<int, int>>;  // mode and level

struct Zone {
    uint32_t groups = BFG_QR;
    NetworkCheckState verdict = NCS_NOT_RUN;
    DuplicateState hint = DUS_NO_DUPLICATE;
    bool isDeblurred = false;
};

Levels ListFor(const Zone& zone, const Levels& configured, int deblurLevel = 9) {
    LVX_CodeArea area(100, 100);
    area.formats.groups = zone.groups;
    area.networkCheckState = zone.verdict;
    area.deblurredArea = zone.isDeblurred;
    const auto wrapper = MakeOVRefOfObject<DW_DeblurModes>();
    wrapper->localizedBarcode = MakeOVRefOfObject<LocalizedBarcodeObject>(area, BF_ALL, OVRef<OVRegionImageInfo>(), 2);
    wrapper->localizedBarcode->duplicateState = zone.hint;
    wrapper->deblurLevel = deblurLevel;

    LVX_BarcodeReaderTaskSetting task;
    std::vector<DeblurModeSetting> modes;
    for (const auto& [mode, level] : configured) modes.emplace_back(mode).level = level;
    if (configured.empty()) {
        task.SetSections({task.CreateSection(3, 0)});
        wrapper->taskSetting = &task;
    }
    wrapper->deblurModes = &modes;
    Levels list;
    for (const DeblurModeSetting& setting : BuildDeblurModeList(*wrapper))
        list.emplace_back(setting.mode, setting.level);
    return list;
}

TEST(DeblurModeList, FollowsTheZone) {
    const Levels standard, configured = {{DM_DEEP_ANALYSIS, 7}, {DM_SMOOTHING, 5}};
    const Levels withNetwork = {{DM_THRESHOLD_BINARIZATION, 4}, {DM_NEURAL_NETWORK, 4}, {DM_DEEP_ANALYSIS, 6}};
    Zone pdf417, doubtful, deepHint, bothHints, deblurred;
    pdf417.groups = BFG_PDF417;
    doubtful.verdict = NCS_NOT_JUDGED;
    deepHint.hint = DUS_ON_SAME_IMAGE;
    bothHints.hint = DUS_ON_OTHER_IMAGE;
    deblurred.isDeblurred = true;
    struct Case {
        const char* name;
        Zone zone;
        Levels configured, expected;
    };
    for (const Case& c : std::vector<Case>{
             {"standard",
              {},
              standard,
              {{DM_BASED_ON_LOC_BIN, 4},
               {DM_THRESHOLD_BINARIZATION, 4},
               {DM_DIRECT_BINARIZATION, 4},
               {DM_DEEP_ANALYSIS, 4},
               {DM_SMOOTHING, 4},
               {DM_GRAY_EQUALIZATION, 4},
               {DM_MORPHING, 4}}},
             {"standard, PDF417",
              pdf417,
              standard,
              {{DM_BASED_ON_LOC_BIN, 4},
               {DM_THRESHOLD_BINARIZATION, 4},
               {DM_DIRECT_BINARIZATION, 4},
               {DM_SMOOTHING, 4},
               {DM_GRAY_EQUALIZATION, 4},
               {DM_MORPHING, 4},
               {DM_DEEP_ANALYSIS, 4}}},
             {"configured", {}, configured, configured},
             {"configured, PDF417", pdf417, configured, {{DM_SMOOTHING, 5}, {DM_DEEP_ANALYSIS, 4}}},
             {"network without models", {}, withNetwork, {{DM_THRESHOLD_BINARIZATION, 4}, {DM_DEEP_ANALYSIS, 6}}},
             {"doubtful zone", doubtful, standard, {{DM_DIRECT_BINARIZATION, 4}}},
             {"doubtful zone, configured", doubtful, withNetwork, {{DM_THRESHOLD_BINARIZATION, 4}}},
             {"doubtful zone, no binarization", doubtful, configured, {}},
             {"hint", deepHint, standard, {{DM_DEEP_ANALYSIS, 9}}},
             {"hints, one mode configured", bothHints, configured, {{DM_DEEP_ANALYSIS, 7}}},
             {"deblurred already",
              deblurred,
              withNetwork,
              {{DM_THRESHOLD_BINARIZATION, 1}, {DM_DIRECT_BINARIZATION, 1}}},
         }) {
        EXPECT_EQ(ListFor(c.zone, c.configured), c.expected) << c.name;
    }
    EXPECT_EQ(ListFor({}, standard, 0), (Levels{{DM_BASED_ON_LOC_BIN, 4}, {DM_THRESHOLD_BINARIZATION, 4}}));
}

}  // namespace
}  // namespace orvane::lvx
