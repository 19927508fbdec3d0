/*
 * Looks for postal codes in two passes, first from groups of contour blocks and then from groups
 * of lines. In both, a statistics object proposes a group, a locator tries to make a zone of it,
 * and the group is erased so that the next proposal differs. Barcodes known beforehand are erased
 * before the first proposal. Zones gather in a shared list that is published and emptied at the
 * end of a pass, so the second pass starts with an empty one.
 */
#include "localization/modes/postal_statistics_mode.h"

#include <algorithm>

#include "localization/locators/contours/postal_contour_locator.h"
#include "localization/locators/lines/postal_line_locator.h"
#include "localization/locators/patterns/postal_bar_grouping.h"
#include "localization/modes/statistics_mode.h"
#include "localization/search/postal_statistics.h"
#include "localization/steps/candidate_zones_processor.h"
#include "localization/steps/mode_helpers.h"
#include "pipeline/function_log.h"
#include "settings/barcode_format.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

class PostalSearch {
public:
    PostalSearch(DP_CandidateBarcodeZones& zones, const OVRef<OVContourImg>& contours, const OVRef<OVMatrix>& binary)
        : mZones(zones), mContours(contours), mBinary(binary) {}

    void LocateByBlocks() {
        constexpr int kIndexExponent = 4;
        const auto index =
            MakeOVRefOfObject<OVSpatialIndexOfPolygons>(mContours->GetHeight(), mContours->GetWidth(), kIndexExponent);
        index->InsertBlocksToSpatialIndex(mContours->linearPdf417Blocks, 1, &mContours->smallBlocks);
        // One byte for each block of both lists, as group indices run over the two together: 40
        // and 10 blocks need 50 bytes.
        std::vector<uint8_t> used(mContours->linearPdf417Blocks.size() + mContours->smallBlocks.size(), 0);
        PostalBlockStatistics statistics(*mContours);
        // This pass leaves out regions that are already localized, while the pass over the lines
        // leaves out decoded ones. A zone that was located but not decoded can therefore be tried
        // again from its lines.
        for (const OVQuadPoints& zone : GetShownBarcodes(mZones, *mBinary, ORT_LOCALIZED))
            statistics.EraseInRegion(zone);

        LVXPostalCodeContourLocator locator(mContours.get());
        for (BarBlockGroup group; !mZones.IsNeedExiting() && statistics.NextBlockGroup(group); group = {}) {
            // The evaluation may change the group, so the proposed indices are kept. If 3, 4, 5
            // became 4, 5, 6, erasing both lists removes 3 to 6; otherwise block 3 could be
            // proposed again.
            const std::vector<int> examined = group.blockIndices;
            if (EvaluatePostalBarGroup(*mContours, group.blockIndices)) {
                for (const int block : group.blockIndices) used[block] |= BBU_GROUPED;
                locator.Locate(mFound, group, index, true, used, true);
            }
            statistics.Erase(examined);
            statistics.Erase(group.blockIndices);
        }
        PublishFound();
    }

    void LocateByLines(OVImgLineSet& lineSet) {
        constexpr int kFewestPaired = 6;
        std::vector<uint8_t> status(lineSet.GetLinesVec().size(), 0);
        PostalLineStatistics statistics(lineSet);
        for (const OVQuadPoints& barcode : GetShownBarcodes(mZones, *mBinary, ORT_DECODED_BARCODE)) {
            statistics.EraseInRegion(barcode);
        }
        LVXPostalCodeLineLocator locator(mContours.get(), &lineSet, status, mZones.formats);
        for (std::vector<GroupMember> members; statistics.NextLineGroup(members); members.clear()) {
            // Done before the group is judged, so that the early continue below can't bring the
            // same lines back.
            statistics.Erase(IndicesOf(members));
            if (mZones.IsNeedExiting()) return;
            LVXLineSegsLocatorBase::PairBarEdges(*mContours, lineSet, members);
            // The flag is read after PairBarEdges has run; groups with fewer than six flagged
            // members are passed over.
            const auto paired = std::count_if(members.begin(), members.end(), [](const auto& m) { return m.flag; });
            if (paired < kFewestPaired || !CollectPostalBarLines(*mContours, lineSet, members)) continue;
            if (locator.Locate(mFound, members, members.front().index, 0, true)) {
                // Relies on the locator having appended its zone. Erasing the region also removes
                // lines inside it that weren't members of the group.
                statistics.EraseInRegion(mFound.back()->GetVertices());
            } else {
                // The members may have changed since the first erasure, so their present indices
                // are erased too.
                statistics.Erase(IndicesOf(members));
            }
        }
        PublishFound();
    }

private:
    static std::vector<int> IndicesOf(const std::vector<GroupMember>& members) {
        std::vector<int> indices;
        for (const GroupMember& member : members) indices.push_back(member.index);
        return indices;
    }

    // Stops at the first published area after which the check point asks for it; the remaining
    // ones are discarded. The closing step runs in either case, even when nothing was found.
    void PublishFound() {
        for (const OVRef<LVX_CodeArea>& area : mFound) {
            area->localizationMode = LM_STATISTICS_POSTAL_CODE;
            area->sourceImage = mBinary;
            if (PublishLocatedArea(mZones, area) && ShouldStopAtCheckPoint(mZones)) break;
        }
        mFound.clear();
        FinishLocatedAreas(mZones);
    }

    DP_CandidateBarcodeZones& mZones;
    const OVRef<OVContourImg> mContours;
    const OVRef<OVMatrix> mBinary;
    std::vector<OVRef<LVX_CodeArea>> mFound;
};

}  // namespace

void ReadPostalCodeByStatistic(DP_CandidateBarcodeZones& zones) {
    constexpr int kLogLevel = 5;
    FunctionLog log(kLogLevel, "ReadPostalCodeByStatistic");
    if (!(zones.formats & BF_POSTALCODE)) return log.OmitExit();
    const OVRef<OVContourImg> contours = zones.contourStep ? zones.contourStep->GetEntityData(true) : nullptr;
    const OVRef<OVMatrix> binary = GetZoneBinaryImage(zones);
    if (!contours || !binary || !contours->GetBinaryImage()) return log.OmitExit();
    EnsureZoneTransform(zones);
    contours->formatMask = zones.formats;
    // Has to come before the test for empty lists and before the block pass, which both read the
    // blocks sorted here. The format mask is set ahead of it.
    contours->ClassifyContours(zones.sizeSettings->minDataMatrixRatio);  // as for the connected blocks
    // Without blocks of either kind the line pass is skipped as well.
    if (contours->linearPdf417Blocks.empty() && contours->smallBlocks.empty()) return log.OmitExit();

    PostalSearch search(zones, contours, binary);
    search.LocateByBlocks();
    if (zones.IsNeedExiting()) return log.OmitExit();
    // The line set is optional: without it, the zones from the blocks stand alone.
    if (const OVRef<OVImgLineSet> lineSet = zones.GetParentProcessor()->GetEntityData(true)) {
        search.LocateByLines(*lineSet);
    }
}

}  // namespace orvane::lvx
