#include "main/lvx_main/entry/result_dedup.h"

#include <algorithm>
#include <climits>

#include "main/lvx_main/entry/quad_overlap.h"
#include "pipeline/decoded_barcode.h"
#include "pipeline/region_comparison.h"
#include "platform/base/ovlog.h"
#include "platform/imaging/sections/section_processor.h"
#include "settings/format_families.h"
#include "settings/task_setting.h"

namespace orvane::lvx {
namespace {

using Results = std::vector<OVRef<DecodeBarcodeObject>>;

// Add-ons that belong to an article number were joined to it.
void RemoveStrayAddOns(Results& results) {
    std::erase_if(results, [](const OVRef<DecodeBarcodeObject>& result) {
        return (result->payload.format & kAddOnFormats) != 0;
    });
}

void LimitCounts(Results& results, const LVX_BarcodeReaderTaskSetting& task) {
    for (size_t i = 0; i < results.size(); ++i) {
        const uint64_t format = results[i]->payload.format;
        const int limit = task.FindFormatSpecification(format)->expectedBarcodesCount;
        int count = 1;
        const auto isTooMany = [&](const OVRef<DecodeBarcodeObject>& result) {
            return result->payload.format == format && ++count > limit && limit != 0;
        };
        results.erase(std::remove_if(results.begin() + static_cast<std::ptrdiff_t>(i) + 1, results.end(), isTooMany),
                      results.end());
    }
}

// Results may come from several regions of a page, each with coordinates of its own.
OV_Quad GetPlaceOnPage(const DecodeBarcodeObject& result) { return GetQuadIn(nullptr, result); }

bool LieOnOnePlace(const DecodeBarcodeObject& a, const DecodeBarcodeObject& b) {
    const auto hasPlace = [](const DecodeBarcodeObject& result) {
        return !(result.GetVertices()[0] == OVPoint_<int>(0, 0));
    };
    if (((a.payload.format | b.payload.format) & BF_PATCHCODE) && !(hasPlace(a) && hasPlace(b))) return false;
    return DoQuadsOverlap(GetPlaceOnPage(a), GetPlaceOnPage(b));
}

enum class Duplicate { kFirst, kSecond };

// Which of two results on one place goes.
class DuplicateJudge {
public:
    explicit DuplicateJudge(const LVX_BarcodeReaderTaskSetting& task) : mTask(task) {}

    Duplicate Choose(const DecodeBarcodeObject& a, const DecodeBarcodeObject& b) const {
        const auto has = [](const DecodeBarcodeObject& result, uint64_t formats) {
            return (result.payload.format & formats) != 0;
        };
        if (has(a, BF_GS1_COMPOSITE) || has(b, BF_GS1_COMPOSITE)) {
            return has(a, BF_GS1_COMPOSITE) ? Duplicate::kSecond : Duplicate::kFirst;
        }
        if (has(a, BF_PATCHCODE) || has(b, BF_PATCHCODE)) {
            return has(a, BF_PATCHCODE) ? Duplicate::kFirst : Duplicate::kSecond;
        }
        if (has(a, BF_PHARMACODE) != has(b, BF_PHARMACODE)) {
            const bool isFirstPharmacode = has(a, BF_PHARMACODE);
            if (IsSure(isFirstPharmacode ? b : a)) return isFirstPharmacode ? Duplicate::kFirst : Duplicate::kSecond;
        }
        // Two tracks are the fuller reading.
        if (has(a, BF_PHARMACODE_ONE_TRACK) && has(b, BF_PHARMACODE_TWO_TRACK) && IsSure(b)) return Duplicate::kFirst;
        if (has(b, BF_PHARMACODE_ONE_TRACK) && has(a, BF_PHARMACODE_TWO_TRACK) && IsSure(a)) return Duplicate::kSecond;
        const auto support = [](const DecodeBarcodeObject& r) { return r.occurrenceCount + r.GetConfidence(); };
        return support(b) < support(a) ? Duplicate::kSecond : Duplicate::kFirst;
    }

private:
    bool IsSure(const DecodeBarcodeObject& result) const {
        return result.GetConfidence() >= mTask.FindFormatSpecification(result.payload.format)->GetMinResultConfidence();
    }

    const LVX_BarcodeReaderTaskSetting& mTask;
};

void RemoveDuplicates(Results& results, const LVX_BarcodeReaderTaskSetting& task) {
    const DuplicateJudge judge(task);
    for (size_t i = 0; i < results.size(); ++i) {
        for (size_t j = i + 1; j < results.size();) {
            if (!LieOnOnePlace(*results[i], *results[j])) {
                ++j;
                continue;
            }
            OVLog::m_instance.WriteTextLog(9, "decode result postions duplicated");
            const bool isFirst = judge.Choose(*results[i], *results[j]) == Duplicate::kFirst;
            results.erase(results.begin() + static_cast<std::ptrdiff_t>(isFirst ? i : j));
            if (isFirst) j = i + 1;
        }
    }
}

// Rows from top to bottom, each from left to right. A row ends where the next centre lies clearly lower.
void ArrangeByRows(std::vector<OVPoint_<int>>& centres, int smallestHeight) {
    const size_t count = centres.size();
    if (count < 2) return;
    std::stable_sort(centres.begin(), centres.end(), [](const auto& a, const auto& b) { return a.y < b.y; });
    std::vector<int> steps;
    for (size_t i = 1; i < count; ++i) steps.push_back(centres[i].y - centres[i - 1].y);
    std::sort(steps.begin(), steps.end());
    const auto typical = static_cast<size_t>(std::min(double(count - 1) * 0.7, double(count) - 2));
    const int threshold = static_cast<int>(std::max(double(smallestHeight), steps[typical] / 2.0));

    auto row = centres.begin();
    for (auto next = row + 1; next <= centres.end(); ++next) {
        if (next != centres.end() && next->y - (next - 1)->y <= threshold) continue;
        std::stable_sort(row, next, [](const auto& a, const auto& b) { return a.x < b.x; });
        row = next;
    }
}

// What results are ordered by; the smaller goes first.
struct OrderKey {
    int page = -1;  // no page of a file
    int position = -1;
    const DecodeBarcodeObject* result = nullptr;
};

int GetPage(const DecodeBarcodeObject& result) {
    constexpr int kFileTag = 0;
    const OVRef<OVSourceImageObject> source = result.GetSourceImageObject();
    const OVRef<OVMatrix> image = source ? source->GetImageData() : nullptr;
    const basic_structures::CImageTag* tag = image ? image->GetImageTag() : nullptr;
    if (!tag || tag->GetType() != kFileTag) return -1;
    return static_cast<const basic_structures::CFileImageTag*>(tag)->GetPageNumber();
}

bool GoesBefore(const OrderKey& a, const OrderKey& b, const std::vector<TextResultOrderModeSetting>& modes) {
    if (a.page != b.page) return a.page < b.page;
    const int confidenceA = a.result->GetConfidence(), confidenceB = b.result->GetConfidence();
    if (modes.empty()) return confidenceA > confidenceB;
    for (const TextResultOrderModeSetting& mode : modes) {
        switch (mode.GetMode()) {
            case TROM_CONFIDENCE:
                if (confidenceA != confidenceB) return confidenceA > confidenceB;
                break;
            case TROM_POSITION:
                if (a.position != b.position) return a.position < b.position;
                break;
            case TROM_FORMAT:
                return a.result->payload.formatString < b.result->payload.formatString;
            default:
                break;
        }
    }
    return false;
}

std::vector<OVPoint_<int>> ArrangeCentres(const Results& results) {
    std::vector<OVPoint_<int>> centres;
    int smallestHeight = INT_MAX;
    for (const OVRef<DecodeBarcodeObject>& result : results) {
        const OV_Quad place = GetPlaceOnPage(*result);
        const OVQuadPoints& p = place.GetVertices();
        centres.push_back(place.CalcCentralPoint());
        smallestHeight = std::min(smallestHeight, static_cast<int>(p[1].DistanceTo(p[2])));
    }
    ArrangeByRows(centres, smallestHeight);
    return centres;
}

void Order(Results& results, const std::vector<TextResultOrderModeSetting>& modes) {
    const std::vector<OVPoint_<int>> centres = ArrangeCentres(results);
    std::vector<std::pair<OrderKey, OVRef<DecodeBarcodeObject>>> keyed;
    for (const OVRef<DecodeBarcodeObject>& result : results) {
        const auto place = std::find(centres.begin(), centres.end(), GetPlaceOnPage(*result).CalcCentralPoint());
        keyed.push_back({{GetPage(*result), static_cast<int>(place - centres.begin()), result.get()}, result});
    }
    std::stable_sort(keyed.begin(), keyed.end(),
                     [&modes](const auto& a, const auto& b) { return GoesBefore(a.first, b.first, modes); });
    std::transform(keyed.begin(), keyed.end(), results.begin(), [](const auto& entry) { return entry.second; });
}

}  // namespace

void CleanAndOrderResults(SectionOutputStruct& output, const LVX_BarcodeReaderTaskSetting& task) {
    Results results;
    for (const OVRef<OVRegionObject>& region : output.GetSectionResults(OST_DECODING)) {
        if (const auto result = OVRefCast<DecodeBarcodeObject>(region)) results.push_back(result);
    }
    RemoveStrayAddOns(results);  // first: an article number must not give way to an add-on that goes as well
    LimitCounts(results, task);
    RemoveDuplicates(results, task);
    Order(results, task.GetTextResultOrderModes());
    output.SetSectionResults(OST_DECODING, {results.begin(), results.end()});
}

}  // namespace orvane::lvx
