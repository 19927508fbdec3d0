/*
 * Sends a localized zone through the deblur nodes of the tree and picks one result from what they
 * read. DecodeLocalizedZone first makes sure that a wanted format fits, CollectRecords visits the
 * nodes in order and passes over those that don't suit the zone, and ChooseCandidateResult decides
 * among the records. Before a node runs, ReuseImages fills its image nodes with pictures from the
 * localization, which saves computing them again. Fast-scanned zones have rules of their own for
 * routing, for keeping records and for ending early.
 */
#include "main/lvx_main/entry/decode_tree_walk.h"

#include <algorithm>
#include <cstdint>

#include "decode/modes/deblur_modes_step.h"
#include "main/lvx_main/entry/candidate_choice.h"
#include "main/lvx_main/entry/deblur_modes_node.h"
#include "pipeline/decode_formats.h"
#include "pipeline/localization_section_records.h"
#include "pipeline/node_lookup.h"
#include "platform/imaging/steps/image_steps.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

// Nodes with this tag serve zones marked immediateDecode, the others serve the rest; fast-scanned
// zones are routed by position instead.
constexpr const char* kDirectScanTag = "FOR_DIRECTLY_SCAN";

using Records = std::vector<OVRef<LVXDecodeResultAndTransformMat>>;

// Mode 0 leaves the picture as it is, as 2 does.
int NormalizeGreyMode(int mode) { return mode == GTM_SKIP ? GTM_ORIGINAL : mode; }

bool IsFastScanned(const LocalizedBarcodeObject& zone) { return zone.localizationMode == LM_ONED_FAST_SCAN; }

// A fast-scanned zone brings its rows to the first node only.
bool IsRoutedTo(LocalizedBarcodeObject& zone, const PN_DeblurModes& node, size_t index) {
    // Taken when the zone and the node are both meant for direct scanning, or both not.
    if (!IsFastScanned(zone)) return zone.immediateDecode == (node.GetTag() == kDirectScanTag);
    if (index == 0) return !zone.scanRunLists.empty();
    // The question changes the zone: its rows are gone once a later node is asked about, even if
    // that node is then passed over for its grey mode. The nodes must therefore be asked in
    // ascending order.
    zone.scanRunLists.clear();
    return true;
}

// Channel and weights count besides the mode, since a grey picture mixed in another way has other
// pixels.
bool IsSameConversion(const OV_ColourConversionModeSetting& a, const OV_ColourConversionModeSetting& b) {
    return a.GetColourConversionMode() == b.GetColourConversionMode() && a.GetReferChannel() == b.GetReferChannel() &&
           a.GetRedChannelWeight() == b.GetRedChannelWeight() &&
           a.GetGreenChannelWeight() == b.GetGreenChannelWeight() &&
           a.GetBlueChannelWeight() == b.GetBlueChannelWeight();
}

// The set whose picture has the scale that the node would make; null when none has.
const ImageSourceSet* FindSetOfScale(const std::vector<ImageSourceSet>& sets, double factor) {
    for (const ImageSourceSet& set : sets) {
        // The factors are compared exactly: a picture that is off by the last bit isn't reused,
        // and the node makes its own.
        if (set.scaledColourImage && set.scaledColourImage->GetScaleFactor() == factor) return &set;
    }
    return nullptr;
}

// False when any link is missing: the unit, its processor or the picture itself.
bool HasColourImage(const ImageSourceSet& set) {
    auto* colour = dynamic_cast<DW_ColourImage*>(set.colourImage.get());
    const OVRef<DP_ColourImage> processor = colour ? colour->GetData(false) : nullptr;
    return processor && processor->GetEntityData(true);
}

// Lends the node what the localization has computed already.
void ReuseImages(const PN_DeblurModes& node, const LocalizedBarcodeObject& zone, OVRegionObject* region) {
    const std::vector<ImageSourceSet>* sets = zone.imageSourceSets;
    auto* scaledNode = GetNode<PN_ColourImageAfterScaling>(&node);
    auto* greyNode = GetNode<PN_GrayscaleImage>(&node);
    auto* transformedNode = GetNode<PN_TransformedGrayscaleImage>(&node);
    if (!sets || sets->empty() || !scaledNode || !greyNode || !transformedNode || !HasColourImage(sets->front())) {
        return;
    }
    // Goes down the chain from scaled to grey to transformed picture and stops at the first stage
    // without a match. What was filled in by then stays in use, and the remaining nodes compute
    // their own.
    const ImageSourceSet* set = FindSetOfScale(*sets, scaledNode->CalcFactorFor(zone));
    if (!set) return;
    scaledNode->FillDataIntoNode(set->scaledColourImage, region);

    const auto branch = std::find_if(
        set->grayscaleEntries.begin(), set->grayscaleEntries.end(), [greyNode](const GrayscaleImageEntry& entry) {
            return entry.grayscaleImage &&
                   IsSameConversion(*entry.grayscaleImage->GetMode(), *greyNode->GetColourConvertSetting());
        });
    if (branch == set->grayscaleEntries.end()) return;
    greyNode->FillDataIntoNode(branch->grayscaleImage, region);

    const int mode = NormalizeGreyMode(transformedNode->GetGrayTransformationMode()->GetMode());
    for (const OVRef<DW_TransformedGrayscaleImage>& transformed : branch->transformedImages) {
        // The node's mode is normalized but the stored one isn't, so a node set to mode 0 looks
        // for a picture stored under mode 2.
        if (transformed->GetMode()->GetMode() != mode) continue;
        transformedNode->FillDataIntoNode(transformed, region);
        return;
    }
}

// kNothing and kNoData differ for a fast-scanned zone: the first ends the walk and drops the
// record kept so far, the second only moves on to the next node.
enum class NodeAnswer { kRead, kNothing, kStopped, kNoData };

NodeAnswer ReadByNode(PN_DeblurModes& node, OVRegionObject& region, OVRef<LVXDecodeResultAndTransformMat>& record) {
    // Asked only when a wrapper or processor is missing, to tell a stop from a plain failure. A
    // barcode that is already there is therefore kept even if the time has run out meanwhile.
    const auto isStopped = [&region] { return region.GetSourceImageObject()->IsCheckPointNeedExit(nullptr, 0); };
    const OVRef<DW_DeblurModes> wrapper = node.GetData(&region, nullptr, true);
    if (!wrapper) return isStopped() ? NodeAnswer::kStopped : NodeAnswer::kNothing;
    wrapper->EnsureData(true);
    const OVRef<DP_DeblurModes> processor = wrapper->GetData(false);
    if (!processor) return isStopped() ? NodeAnswer::kStopped : NodeAnswer::kNoData;
    const OVRef<DecodeBarcodeObject> barcode = processor->GetEntityData(true);
    if (!barcode) return NodeAnswer::kNothing;
    record = MakeOVRefOfObject<LVXDecodeResultAndTransformMat>();
    record->result = barcode;
    // The barcode is still in the coordinates of the node's picture, so the transform has to
    // travel with it.
    record->transform = processor->GetTransformMatToSection();
    return NodeAnswer::kRead;
}

// Fast-scanned zones keep one result, that of the latest node when it isn't much worse.
void KeepFastScanRecord(Records& records, const OVRef<LVXDecodeResultAndTransformMat>& record) {
    // With a kept confidence of 70, a new record of 40 replaces it, as 40 + 30 reaches 70; one of
    // 39 doesn't.
    constexpr int kTolerance = 30;
    if (records.empty()) {
        records.push_back(record);
    } else if (record->result->GetConfidence() + kTolerance >= records.front()->result->GetConfidence()) {
        records.front() = record;
    }
}

// Decides whether the remaining nodes can be spared. An ordinary zone needs a confidence of 31 or
// more from whichever node. A fast-scanned one needs 56 or more from the first node, with scan
// rows present and modules of at least 2; otherwise later nodes get their say.
bool IsGoodEnough(const LocalizedBarcodeObject& zone, const DecodeBarcodeObject& barcode, size_t nodeIndex) {
    constexpr int kSureResult = 30, kSureFastScanResult = 55, kReadableModule = 2;
    if (!IsFastScanned(zone)) return barcode.GetConfidence() > kSureResult;
    return nodeIndex == 0 && !zone.scanRunLists.empty() && barcode.GetConfidence() > kSureFastScanResult &&
           zone.GetModuleSize() >= kReadableModule;
}

// False when the time is up.
bool CollectRecords(const OVParameterTree& tree, LocalizedBarcodeObject& zone, Records& records) {
    const std::vector<ParameterNodeBase*>& nodes = tree.GetNodesFromMap(IRUT_DECODED_BARCODES);
    for (size_t i = 0; i < nodes.size(); ++i) {
        // The unchecked cast relies on the nodes registered under IRUT_DECODED_BARCODES being
        // deblur nodes, which is the type PN_DeblurModes passes to its base.
        auto& node = static_cast<PN_DeblurModes&>(*nodes[i]);
        const auto* transformed = GetNode<PN_TransformedGrayscaleImage>(&node);
        if (!transformed || !IsRoutedTo(zone, node, i) ||
            NormalizeGreyMode(transformed->GetGrayTransformationMode()->GetMode()) !=
                NormalizeGreyMode(zone.grayscaleTransformationMode)) {
            continue;
        }
        ReuseImages(node, zone, &zone);
        OVRef<LVXDecodeResultAndTransformMat> record;
        const NodeAnswer answer = ReadByNode(node, zone, record);
        // Records collected so far are lost with a stop, because the caller chooses only after a
        // true answer.
        if (answer == NodeAnswer::kStopped) return false;
        if (answer == NodeAnswer::kNothing && IsFastScanned(zone)) {  // the later node doesn't confirm the first
            records.clear();
            return true;
        }
        if (answer != NodeAnswer::kRead) continue;

        // Has to be taken before the record is stored, as the list isn't empty afterwards.
        const bool isFirst = records.empty();
        if (IsFastScanned(zone)) {
            KeepFastScanRecord(records, record);
        } else {
            records.push_back(record);
        }
        // An ordinary zone may end at any record: confidences of 25, 28 and 40 give three records
        // and stop at the third. A fast-scanned zone may end only at its first.
        if ((isFirst || !IsFastScanned(zone)) && IsGoodEnough(zone, *record->result, i)) return true;
    }
    return true;
}

}  // namespace

void DecodeLocalizedZone(const BarcodeDecodeSectionProcesser& processor, const OVRef<OVRegionObject>& region,
                         OVRef<LVXDecodeResultAndTransformMat>& result, bool clearCache) {
    // A cast to a reference throws for another class of region, so the caller has to pass a
    // localized barcode, and not null.
    auto& zone = dynamic_cast<LocalizedBarcodeObject&>(*region);
    const LVX_BarcodeReaderTaskSetting& task = processor.GetBarcodeTask();
    uint64_t formats = 0;
    if (!SelectDecodeFormats(OVRef<LVX_CodeArea>(&zone), task.GetFormatSpecifications(), &formats,
                             task.GetBarcodeFormatIds())) {
        return;
    }
    Records records;
    if (CollectRecords(*processor.GetTree(), zone, records)) result = ChooseCandidateResult(records, zone.formats);
    // Done after a stop too. The chosen result holds its own reference to the barcode, so it
    // outlives the tree's data.
    if (clearCache) {
        processor.GetTree()->RemoveData(region->GetSourceImageObject()->GetHashID(), region->GetRegionHashId());
    }
}

}  // namespace orvane::lvx
