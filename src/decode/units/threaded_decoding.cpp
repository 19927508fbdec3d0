/*
 * Decodes a batch of units on one or more threads, then merges their results on the calling
 * thread. While decoding, the threads draw indices from a shared counter, and a unit that finds
 * something lowers the shared end, so that nothing behind it is needed. Merging walks the units up
 * to that end in index order and updates what they share: decoded format, best confidence, relay,
 * decode infos and stop flag. This code writes these only after the threads have ended, so the
 * order in which units finished doesn't show in them.
 */
#include "decode/units/threaded_decoding.h"

#include <algorithm>
#include <atomic>

#include "decode/readers/decode_info_mapping.h"
#include "decode/units/unit_decoding.h"
#include "pipeline/corner_measures.h"
#include "pipeline/decode_stage_helpers.h"
#include "platform/base/ovlog.h"
#include "platform/base/ovtimeoutchecker.h"
#include "settings/format_families.h"
#include "settings/format_specification.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

using matrixcore::Result;

constexpr int kLeastStopConfidence = 40;

// What a decoded unit counts for.
struct Merit {
    uint64_t format;
    int confidence;
    int stopConfidence;  // above it the other units aren't needed
};

// A linear code that fills only a part of its zone was probably read from a part of another code.
bool CoversTooLittle(const MultiThreadUnit& unit, const Result& result) {
    const LVX_CodeArea& area = *unit.codeArea;
    // Without two result points there is no length to compare, so such a result passes.
    if (!area.formats.HasAnyFormat(BFG_LINEAR) || (result.format & (BF_GS1_DATABAR | kEanUpcFormats)) ||
        area.immediateDecode || result.resultPoints.size() < 2) {
        return false;
    }
    // If the first two vertices are 200 pixels apart, an ITF result must span about 180 pixels and
    // another linear one about 120. ITF asks for more because a scan across part of such a code
    // can still give a valid shorter one.
    const float neededShare = result.format == BF_ITF ? 0.9f : 0.6f;
    const double length = ToPixel(*result.resultPoints[0]).DistanceTo(ToPixel(*result.resultPoints[1]));
    return neededShare * area.GetVertices()[0].DistanceTo(area.GetVertices()[1]) > length;
}

Merit Judge(const MultiThreadUnit& unit, const Result& result) {
    constexpr int kConfidenceOfPart = 10;
    const LVX_BarcodeFormatSpecification* specification = unit.hints.specification;
    const int asked = specification ? specification->GetMinResultConfidence() : 0;
    // The 10 stays below kLeastForFormat in RaiseBestConfidence, so a partial read can't name the
    // format of the zone.
    return {result.format, CoversTooLittle(unit, result) ? kConfidenceOfPart : result.confidence,
            std::max(asked, kLeastStopConfidence)};
}

// Pharmacodes, lone add-ons and codes whose add-on is still missing leave the other units their chance.
bool DecidesForAll(const MultiThreadUnit& unit, const Result& result, const Merit& merit) {
    constexpr int kSureConfidence = 85;
    constexpr size_t kLongestAddOn = 5;
    // This has to come first: a sure EAN/UPC result with its add-on attached decides even where
    // the last check would still wait for one.
    if ((merit.format & kEanUpcFormats) && !result.attachedObjects.empty() && merit.confidence >= kSureConfidence) {
        return true;
    }
    if ((merit.format & kAddOnFormats) && result.text.size() <= kLongestAddOn) return false;
    if (merit.format & BF_PHARMACODE) return false;
    const LVX_BarcodeFormatSpecification* specification = unit.hints.specification;
    const bool wantsAddOn = result.addOnEnabled || (specification && specification->enableAddOnCode > 0 &&
                                                    unit.unitType == DUT_EAN_UPC_DEBLUR);
    return !((unit.hints.formats & kEanUpcFormats) && wantsAddOn);
}

// Later units start from what this one has found.
bool FindsSomething(const MultiThreadUnit& unit) {
    if (unit.dataBar) return true;
    if (!unit.success || unit.result->isDecodeInfoOnly()) return false;
    // An attempt that left only DataMatrix info lets the batch go on, while PDF417 info ends it.
    return unit.deblurMode == DM_DEEP_ANALYSIS || unit.result->pdf417DecodeInfo || !unit.result->dataMatrixDecodeInfo;
}

class BatchRun {
public:
    explicit BatchRun(const DecodeBatch& batch) : batch(batch), end(static_cast<int>(batch.units.size())) {}
    void DecodeUnits(int thread);
    int Merge();

private:
    bool IsToBeDecoded(const MultiThreadUnit& unit) const;
    void EndBehind(int index);
    bool KeepDecodeInfo(MultiThreadUnit& unit, Result& result);
    void UpdateRelay(const MultiThreadUnit& unit, const Merit& merit);
    void ForceUnitOfFormat(int after, uint64_t format);
    void RaiseBestConfidence(const MultiThreadUnit& unit, int index, const Merit& merit);
    void MergeUnit(int index);

    const DecodeBatch& batch;
    // Threads may push next past end, which does no harm as an index is compared before it is
    // used. The end only ever shrinks.
    std::atomic<int> next{0}, end;
};

bool BatchRun::IsToBeDecoded(const MultiThreadUnit& unit) const {
    if ((batch.stopFlag && !unit.force) || unit.hints.skip) return false;
    // Once a format is known, a unit runs only if its mask shares a bit with it. A forced unit
    // gets past the stop flag, but not past this test or a skip mark.
    const uint64_t decoded = *unit.decodedFormat;
    return decoded == 0 || (decoded & unit.hints.formats);
}

// Each thread takes the next unit that nobody has taken.
void BatchRun::DecodeUnits(int thread) {
    // Indices are handed out in ascending order, so every unit before the final end has been taken
    // by some thread.
    for (int i = next++; i < end; i = next++) {
        MultiThreadUnit& unit = batch.units[i];
        OVLog::m_instance.WriteTextLog(1, "thread handle decodeUnit id %d", unit.unitId);
        if (!IsToBeDecoded(unit)) continue;
        exe_HandleDecodeUnit(unit, batch.threadImages[thread], batch.setting, batch.wrapper);
        if (unit.success) {
            OVLog::m_instance.WriteTextLog(1, "success decode, thread id %d, unit id %d", thread, unit.unitId);
            OVLog::m_instance.WriteTextLog(9, "HandleDecodeUnit_result, score:\t%2d \ttext:\t%s, queueId %d",
                                           unit.result->confidence, unit.result->text.c_str(), unit.queueId);
        }
        if (FindsSomething(unit)) EndBehind(i);
    }
}

void BatchRun::EndBehind(int index) {
    int last = end;
    // A failed exchange reloads last, so the smallest end wins in any order. If units 6 and 3 both
    // find something, the end goes to 7 and then 4, or straight to 4, where 7 no longer lowers it.
    while (index + 1 < last && !end.compare_exchange_weak(last, index + 1)) {
    }
    // The mark also reaches a unit that a thread has taken but not yet tested in IsToBeDecoded.
    for (size_t i = index + 1; i < batch.units.size(); ++i) batch.units[i].hints.skip = true;
}

// Keeps what a failed attempt has learnt for later ones, measured in the region. False: that was all.
bool BatchRun::KeepDecodeInfo(MultiThreadUnit& unit, Result& result) {
    if (unit.deblurMode == DM_DEEP_ANALYSIS) return true;
    if (const OVRef<matrixcore::PDF417DecodeInfo> info = result.pdf417DecodeInfo) {
        if (!unit.codeArea->formats.IsFormat(BFG_PDF417)) return true;
        // The info is in coordinates of the section, so the inverse transform leads back to the
        // region. If the matrix can't be inverted, the info is kept unmapped.
        OVMatrix toRegion(*unit.sectionTransform);
        const OVRef<matrixcore::PDF417DecodeInfo> kept = toRegion.Invert() ? MapDecodeInfo(*info, toRegion) : info;
        kept->orderKey = unit.unitId;
        unit.pdf417DecodeInfos->push_back(kept);
    } else if (result.dataMatrixDecodeInfo) {
        unit.dataMatrixDecodeInfos->push_back(result.dataMatrixDecodeInfo);
    } else {
        return true;
    }
    // The unit counts as failed from here on, though MergeUnit goes on to judge a PDF417 result
    // that is more than mere info.
    unit.result.Reset();
    unit.success = false;
    return result.pdf417DecodeInfo.get() != nullptr;
}

// The first place where an add-on was read serves the units that follow; a code without one leaves them all to do.
void BatchRun::UpdateRelay(const MultiThreadUnit& unit, const Merit& merit) {
    LinearRelay& relay = unit.codeArea->linearRelay;
    if (merit.confidence > merit.stopConfidence && (unit.hints.formats & kEanUpcFormats)) relay.skipDecoding = true;
    if (unit.linearRelay.firstX >= 0 && relay.firstX == -1) {
        // Copying the whole relay would overwrite the flag just set, so it is carried across. A
        // confidence of 90 with firstX 70 leaves 70 and true; a second such result finds firstX
        // taken and clears the flag.
        const bool skipDecoding = relay.skipDecoding;
        relay = unit.linearRelay;
        relay.skipDecoding = skipDecoding;
    } else {
        relay.skipDecoding = false;
    }
}

// The next unit of the format runs in any case.
void BatchRun::ForceUnitOfFormat(int after, uint64_t format) {
    // Indices here count within the whole mode: unit 2 of a batch that starts at 4 searches from
    // 7. The clamp keeps the start of the search within the vector.
    const size_t next = std::min<size_t>(batch.firstUnit + after + 1, batch.allUnits.size());
    const auto later =
        std::find_if(batch.allUnits.begin() + next, batch.allUnits.end(),
                     [format](const MultiThreadUnit& unit) { return (unit.hints.formats & format) != 0; });
    if (later != batch.allUnits.end()) later->force = true;
}

void BatchRun::RaiseBestConfidence(const MultiThreadUnit& unit, int index, const Merit& merit) {
    constexpr int kWeakest = 31, kStrongestWeak = 44;  // linear results that want a second opinion
    constexpr int kLeastForFormat = 15;
    const LVX_BarcodeFormatSpecification* specification = unit.hints.specification;
    const int asked = specification ? specification->GetMinResultConfidence() : 0;
    if (merit.confidence > std::max<int>(*unit.bestConfidence, asked)) {
        // A linear result of 35 that beats the best so far forces another unit of its format, one
        // of 45 doesn't.
        const bool isWeak = merit.confidence >= kWeakest && merit.confidence <= kStrongestWeak;
        if (isWeak && unit.codeArea->formats.HasAnyFormat(BFG_LINEAR) && !(merit.format & BF_GS1_DATABAR)) {
            ForceUnitOfFormat(index, merit.format);
        }
        *unit.bestConfidence = merit.confidence;
    }
    // This doesn't depend on the best confidence: a later result of 16 replaces the format that an
    // earlier one of 90 has named.
    if (merit.confidence > kLeastForFormat) *unit.decodedFormat = merit.format;
}

void BatchRun::MergeUnit(int index) {
    MultiThreadUnit& unit = batch.units[index];
    if (unit.dataBar) unit.codeArea->dataBar = *unit.dataBar;
    // This reference keeps the result alive when KeepDecodeInfo resets the one in the unit.
    const OVRef<Result> result = unit.result;
    if (!result || !KeepDecodeInfo(unit, *result) || result->isDecodeInfoOnly()) return;
    const Merit merit = Judge(unit, *result);
    UpdateRelay(unit, merit);
    if (!DecidesForAll(unit, *result, merit)) return;
    RaiseBestConfidence(unit, index, merit);
    if (batch.stopCount <= 0) batch.stopFlag = true;
}

// When all threads have ended, so that each unit saw what it would have seen on one thread.
int BatchRun::Merge() {
    for (int i = 0; i < end; ++i) MergeUnit(i);
    return end;
}

}  // namespace

int LVXBarcodeDecoder::TryDecode(const DecodeBatch& batch) {
    constexpr int kLogLevel = 1;
    const int unitCount = static_cast<int>(batch.units.size());
    const int64_t start = AllowLogging(kLogLevel, LOG_MODE_TEXT) ? GetMilliseconds() : 0;
    OVLog::m_instance.WriteFuncStartLog(kLogLevel, "LVXBarcodeDecoder::TryDecode, unitSize %d", unitCount);
    if (unitCount == 0) return 0;
    BatchRun run(batch);
    // More threads than units would find nothing to take. Each thread number below this count
    // needs its own entry in threadImages, and entry 0 is needed even without extra threads.
    const int threads = std::min(batch.threadCount, unitCount);
    if (threads <= 1) {
        run.DecodeUnits(0);
    } else {
        // The range arguments are ignored, since the threads share out the units through the
        // counter.
        SplitDecodeUnitsOverThreads(threads, threads, [&run](int thread, int, int) { run.DecodeUnits(thread); });
    }
    const int counting = run.Merge();
    if (start) OVLog::m_instance.WriteFuncEndLog(kLogLevel, "LVXBarcodeDecoder::TryDecode", GetMilliseconds() - start);
    return counting;
}

}  // namespace orvane::lvx
