/*
 * Checks the localization of codes on drawn pages, where the true corners are known. A helper
 * class builds the chain of steps from the colour image to the typed zones and asks the last step
 * for its result. The tests measure how far the nearest zone of the right group is from the drawn
 * code, in modules, so that one tolerance fits codes of different size. The slow test counts hits
 * per kind over many random pages; the other looks at one mode on a page with a code and on a
 * blank one.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "decode/module_function_table.h"
#include "main/lvx_main/entry/module_table_fill.h"
#include "main/lvx_main/entry/zone_steps.h"
#include "pipeline/localized_barcode_object.h"
#include "platform/imaging/regions/data_cache.h"
#include "platform/imaging/steps/parameter_tree.h"
#include "settings/barcode_format.h"
#include "settings/mode_values.h"
#include "settings/task_setting.h"
#include "testing/image_steps.h"
#include "testing/page_region.h"
#include "testing/picture_matrix.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

using testing::Corners;
using Zones = std::vector<OVRef<LocalizedBarcodeObject>>;

// The zones that one mode finds on a page, through all steps that lead there.
class PageLocalization {
public:
    explicit PageLocalization(const cv::Mat& page) : mRegion(testing::MakePageRegion(testing::ToMatrix(page))) {}

    Zones Run(int mode, uint64_t formats) {
        // Comes before the first push, so that the steps are added to a tree that has its pool.
        mTree->Attach(&mPool, nullptr);
        auto* colour = Push<PN_ColourImage>();
        auto* scaled = Push<PN_ColourImageAfterScaling>(colour, OV_ImageScaleSetting(IST_NONE), 0);
        auto* grey = Push<PN_GrayscaleImage>(scaled, OV_ColourConversionModeSetting());
        auto* transformed = Push<PN_TransformedGrayscaleImage>(grey, OV_GrayscaleTransformationModeSetting());
        auto* lines = testing::PushStepsToLines(*mTree, transformed);
        // The mode matters from this step on; those before it just prepare the image and its
        // lines. The formats go to this step and to the next one.
        auto* candidates = Push<PN_CandidateBarcodeZones>(lines, LocalizationModeSetting(mode), formats, &mTask);
        auto* typed = Push<PN_TypedBarcodeZones>(candidates, formats, &mTask);

        // The steps take the region, its source image and the settings from this record, so it is
        // filled before data is requested.
        const auto record = MakeOVRefOfObject<LVX_CodeAreaDecoder>();
        record->regionObject = mRegion;
        record->sourceImageObject = mRegion->GetSourceImageObject();
        record->taskSetting = &mTask;
        const auto unit = typed->GetData(mRegion.get(), record.get(), true);
        const auto list = unit ? unit->GetData(true)->GetEntityData(true) : nullptr;
        // A missing unit or list gives an empty result, the same as a page without zones.
        return list ? Zones(list->begin(), list->end()) : Zones();
    }

private:
    template <class PN, class... Args>
    PN* Push(Args&&... args) {
        PN* node = PushNode<PN>(*mTree, std::forward<Args>(args)...);
        // EXPECT, because ASSERT returns without a value and can't stand in a function that has to
        // return a node.
        EXPECT_TRUE(node);
        return node;
    }

    // Members are destroyed in reverse order, so this object lets go of its tree before the pool
    // and the settings, whose addresses the tree and its steps were given.
    LVX_BarcodeReaderTaskSetting mTask;
    OVRef<OVRegionObject> mRegion;
    OVDataManagerPool mPool;
    OVRef<OVParameterTree> mTree = MakeOVRefOfObject<OVParameterTree>("roi", "task", 1);
};

double DistanceToZone(const Zones& zones, uint32_t group, const Corners& truth, double modulePixels) {
    // Stays this large when no zone has the group, which is beyond the tolerances used here and so
    // counts as not found.
    double nearest = 1e6;
    for (const auto& zone : zones) {
        if (!zone->formats.HasAnyFormat(group)) continue;
        Corners found;
        // Zones have whole pixels as vertices; half a pixel is added to get to the middle of each,
        // so 10 becomes 10.5.
        std::transform(zone->GetVertices().begin(), zone->GetVertices().end(), found.begin(),
                       [](const OVPoint_<int>& p) { return cv::Point2f(p.x + 0.5f, p.y + 0.5f); });
        // The worst corner decides for a zone. If it is 12 pixels off at 4 pixels per module, the
        // distance is 3.
        nearest = std::min(nearest, testing::LargestCornerDistance(truth, found) / modulePixels);
    }
    return nearest;
}

struct CodeKind {
    const char* name;
    testing::SymbolRequest request;
    uint32_t group;
    double tolerance;  // modules; linear codes may lose some height
    // Of the pages: with 20 of them, 0.85 asks for 17 hits and 0.99 for all 20.
    double leastShare;
};
// The position in this list also sets the cell of a code on the page. There is room for seven, as
// the eighth cell holds text.
const std::vector<CodeKind> kKinds{
    {"Code 128", {"20", "A-4711", {}}, BFG_LINEAR, 8, 0.9},
    {"EAN-13", {"13", "400638133393", {}}, BFG_LINEAR, 8, 0.9},
    {"QR", {"58", "Page zones", {}}, BFG_QR, 1, 0.99},
    {"DataMatrix", {"71", "Page zones", {}}, BFG_DATAMATRIX, 2, 0.85},
    {"Aztec", {"92", "Page zones", {}}, BFG_AZTEC, 1, 0.99},
    {"PDF417", {"55", "Page zones", {"--cols=2"}}, BFG_PDF417, 2, 0.9},
    {"DataBar", {"29", "0950110153001", {}}, BFG_DATABAR, 8, 0.9},
};

TEST(SlowPageZones, EachCodeOfAPage) {
    LVXModuleLoader::Instance().FillOnce(FillModuleFunctionTable);
    std::mt19937 random(testing::TestSeed(1));
    // Shares the one generator with the drawing of the pages, so an additional draw anywhere
    // changes what follows it.
    const auto between = [&](double from, double to) { return std::uniform_real_distribution<>(from, to)(random); };
    constexpr int kPages = 20, kCell = 520;
    std::vector<testing::DrawnSymbol> symbols;
    for (const CodeKind& kind : kKinds) {
        // Drawn once per kind; the pages differ in size, turn and perspective of the symbols, not
        // in their content.
        symbols.push_back(testing::DrawSymbol(kind.request));
        ASSERT_TRUE(symbols.back().error.empty()) << symbols.back().error;
    }
    std::vector<int> found(kKinds.size());
    int zoneCount = 0;
    for (int i = 0; i < kPages; ++i) {
        testing::PageDrawer page(4 * kCell, 2 * kCell);
        // Fills the last cell, column 3 of row 1, with a border of 20 pixels. Text there can yield
        // false zones, which count in the total below.
        page.AddTextBlock({3 * kCell + 20, kCell + 20, kCell - 40, kCell - 40}, 24, random);
        std::vector<std::pair<Corners, double>> codes;
        for (size_t k = 0; k < kKinds.size(); ++k) {
            const testing::Look look{.modulePixels = between(3, 4), .degrees = between(0, 360), .perspective = 0.02};
            // Four cells per row: index 5 is in column 1 of row 1, with its centre at (780, 780).
            const cv::Point2f centre((k % 4 + 0.5f) * kCell, (k / 4 + 0.5f) * kCell);
            // Keeps the true corners with the module size, at the same index as the kind, for the
            // comparison after the run.
            codes.emplace_back(page.Add(symbols[k], look, centre, random), look.modulePixels);
        }
        const cv::Mat picture = page.Finish(0.6, 0.3, 5, random);
        const Zones zones = PageLocalization(picture).Run(LM_CONNECTED_BLOCKS, BF_DEFAULT);
        for (size_t k = 0; k < kKinds.size(); ++k) {
            const double distance = DistanceToZone(zones, kKinds[k].group, codes[k].first, codes[k].second);
            found[k] += distance <= kKinds[k].tolerance;
        }
        // Counts zones of any group, also those on the text and repeated ones on a code.
        zoneCount += static_cast<int>(zones.size());
    }
    for (size_t k = 0; k < kKinds.size(); ++k) {
        std::printf("%-10s %d of %d\n", kKinds[k].name, found[k], kPages);
        EXPECT_GE(found[k], kKinds[k].leastShare * kPages) << kKinds[k].name;
    }
    std::printf("%d zones on %d pages of %d codes and text\n", zoneCount, kPages, static_cast<int>(kKinds.size()));
    // Without a limit, a mode that covers the page with zones would pass the test above. Here 20
    // pages of 7 codes allow 308.
    constexpr double kMostZonesOfCode = 2.2;
    EXPECT_LE(zoneCount, kMostZonesOfCode * kPages * kKinds.size());
}

TEST(PageZones, StatisticsTakeDarkRegionsForCodes) {
    std::mt19937 random(1);
    testing::PageDrawer page(900, 700), blank(900, 700);
    const testing::Look look{.modulePixels = 5};
    const Corners corners = page.Add(testing::DrawSymbol({"58", "Dark regions", {}}), look, {600, 300}, random);
    const Zones zones = PageLocalization(page.Finish(0.5, 0, 3, random)).Run(LM_STATISTICS, BF_DEFAULT);
    // Stops here if there is nothing, as the checks below would then report a meaningless distance
    // or pass without a zone to look at.
    ASSERT_FALSE(zones.empty());
    // Two modules are 10 pixels at this size.
    EXPECT_LE(DistanceToZone(zones, BFG_QR, corners, look.modulePixels), 2);
    for (const auto& zone : zones) EXPECT_EQ(zone->localizationMode, LM_STATISTICS);
    // A page of the same size and finish but without a code must give nothing, which shows that
    // the zones above come from the symbol and not from the background.
    EXPECT_TRUE(PageLocalization(blank.Finish(0.5, 0, 3, random)).Run(LM_STATISTICS, BF_DEFAULT).empty());
}

}  // namespace
}  // namespace orvane::lvx
