#include "decode/networks/ctc_decoding.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>

#include "deblur/bars/oned_debluring.h"
#include "decode/blurred/run_width_decoding.h"
#include "decode/units/decode_unit.h"
#include "oned/characters/module_count_runs.h"
#include "pipeline/decode_stage_helpers.h"
#include "pipeline/function_log.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/image_limits.h"
#include "platform/imaging/ov_color.h"
#include "platform/imaging/ov_transform.h"
#include "settings/format_families.h"
#include "settings/format_specification.h"
#include "settings/model_wrappers.h"

namespace orvane::lvx {
namespace {

using ResultRef = OVRef<matrixcore::Result>;

struct CTCReading {
    CTCElements bars, spaces;
    OV_CTCModel::Head barHead, spaceHead;

    CTCElements Interleave() const {
        CTCElements elements;
        for (size_t i = 0; i < bars.size(); ++i) {
            elements.push_back(bars[i]);
            if (i < spaces.size()) elements.push_back(spaces[i]);
        }
        return elements;
    }
};

std::vector<float> SortedProbabilities(const CTCElements& elements) {
    std::vector<float> values;
    for (const CTCElement& element : elements) values.push_back(element.probability);
    std::sort(values.begin(), values.end());
    return values;
}

class CTCDecoder {
public:
    CTCDecoder(OV_CTCModel& model, const OVRef<OVMatrix>& image, const LVX_CodeArea& area,
               const std::vector<LVX_BarcodeFormatSpecification*>& specifications)
        : model(model), image(image), area(area), specifications(specifications) {}

    ResultRef DecodeCode128();
    ResultRef DecodeNarrowWide(uint64_t candidates);
    ResultRef DecodeEanUpc();

private:
    static constexpr int kAttempts = 2;

    OVRef<OVMatrix> ScaleModules(int attempt, float& moduleWidth) const;
    float MeasureModuleWidth(int attempt) const;
    std::optional<CTCReading> Infer(const OVRef<OVMatrix>& input, const std::vector<int>& widths) const;
    ResultRef DecodeElements(const CTCElements& elements, uint64_t formats,
                             std::vector<FormatDecodeStat>& statistics) const;
    ResultRef Accept(const ResultRef& result, float confidence, uint64_t formats) const;
    void Complete(matrixcore::Result& result, int confidence) const;

    OV_CTCModel& model;
    const OVRef<OVMatrix>& image;
    const LVX_CodeArea& area;
    const std::vector<LVX_BarcodeFormatSpecification*>& specifications;
};

// From the bars in a band across the middle of the cut.
float CTCDecoder::MeasureModuleWidth(int attempt) const {
    constexpr int kLeastRowsToCut = 21;
    constexpr float kLowestBand = 30, kHighestBand = 256;
    const int height = image->GetRows();
    OVRef<OVMatrix> band = image;
    if (height >= kLeastRowsToCut) {
        const float rows = std::min({std::max(float(height) * 0.25f, kLowestBand), float(height) * 0.9f, kHighestBand});
        const int top = MathUtils::truncate((float(height) - rows) / 2);
        band = MakeOVRefOfObject<OVMatrix>(*image, OVRect_<int>(0, top, image->GetCols(), MathUtils::truncate(rows)));
    }
    OneD_Debluring engine(OVColor::Gray(band));
    engine.m_formatMethod = FormatMethod::kSinglePass;
    engine.EstimateElements(EstimateMode::kPlain);
    engine.FindAllElementExtrema(engine.m_elements);
    engine.BuildExtremumLists();

    // Bars that are all dark are hardly blurred; the estimate is then less too wide.
    constexpr size_t kFewBars = 10;
    constexpr float kEvenBars = 70, kDarkBars = 125;
    const std::vector<ExtremumEntry>& bars = engine.m_evenExtrema;
    const bool isClear =
        bars.size() > kFewBars && bars.back().value - bars.front().value < kEvenBars && bars.front().value > kDarkBars;
    const float excess = isClear ? 0.5f : 1.0f;
    const auto estimate = [&engine](float low, float high) {
        return engine.EstimateModuleWidth(engine.m_elements, low, high) / engine.m_curScale;
    };
    if (attempt == 0) return std::max(1.0f, estimate(-1, -1) - excess);
    const float width = std::max(1.0f, estimate(0, 0.2f) - excess), first = std::max(1.0f, estimate(-1, -1) - 1);
    const float difference = std::abs(width - first);
    return difference < 0.1f || (width < 1.1f && difference < 0.2f) ? width * 0.8f : width;  // not the same once more
}

OVRef<OVMatrix> CTCDecoder::ScaleModules(int attempt, float& moduleWidth) const {
    constexpr double kPixelsPerModule = 2.2;  // that the models were trained with
    moduleWidth = area.moduleSizeMeasured && area.moduleSize > 0 ? area.moduleSize : MeasureModuleWidth(attempt);
    const double factor = kPixelsPerModule / moduleWidth;
    const auto scaled = MakeOVRefOfObject<OVMatrix>();
    if (factor * image->GetCols() * image->GetRows() > double(kMaxEnlargedPixels)) return nullptr;
    return OVTransform::Scale(*OVColor::Gray(image), *scaled, factor, 1, OVTransform::kLinear) ? scaled : nullptr;
}

std::optional<CTCReading> CTCDecoder::Infer(const OVRef<OVMatrix>& input, const std::vector<int>& widths) const {
    CTCReading reading;
    if (!input || !model.RunCTCInference(*input, model.GetModelConfig()->GetHasValidRatioInput(), reading.barHead,
                                         reading.spaceHead)) {
        return {};
    }
    reading.bars = DecodeCTCBestPath(reading.barHead, widths);
    reading.spaces = DecodeCTCBestPath(reading.spaceHead, widths);
    return reading.bars.empty() || reading.spaces.empty() ? std::nullopt : std::optional(std::move(reading));
}

ResultRef CTCDecoder::DecodeElements(const CTCElements& elements, uint64_t formats,
                                     std::vector<FormatDecodeStat>& statistics) const {
    std::vector<int> widths;
    for (const CTCElement& element : elements) widths.push_back(element.width);
    std::vector<SegmentInfo> runs;
    int total = 0;
    ModuleCountsToScanSegments(widths, runs, total);
    DecodeHints hints;
    hints.formats = formats;
    hints.specification = FindUnitFormatSpecification(formats, specifications);
    hints.specifications = &specifications;
    return DecodeRunWidths(runs, total, {}, statistics, 0, hints, false);
}

void CTCDecoder::Complete(matrixcore::Result& result, int confidence) const {
    const OVQuadPoints& v = area.GetVertices();
    result.setConfidence(confidence);
    SetResultCornerPoints(result, result.isMirrored() ? OVQuadPoints{v[2], v[3], v[0], v[1]} : v);
    result.setModuleSize(std::max(1, MathUtils::truncate(area.moduleSize)));
}

ResultRef CTCDecoder::Accept(const ResultRef& result, float confidence, uint64_t formats) const {
    const LVX_BarcodeFormatSpecification* specification = FindUnitFormatSpecification(formats, specifications);
    if (confidence < float(specification ? specification->GetMinResultConfidence() : 0)) return {};
    Complete(*result, MathUtils::truncate(confidence));
    return result;
}

// 0 for a weakest element of 4.3 of 10 or less.
float GradeByWeakestElement(float weakest, int penalty) {
    return std::clamp(weakest * 17.5f - 75 - float(penalty), 0.0f, 100.0f);
}

ResultRef CTCDecoder::DecodeCode128() {
    OVLog::m_instance.WriteTextLog(9, "DecodeCode128ByCTC");
    constexpr size_t kElementsOfCharacter = 6;
    for (int attempt = 0; attempt < kAttempts; ++attempt) {
        float moduleWidth = 1;
        const std::optional<CTCReading> reading = Infer(ScaleModules(attempt, moduleWidth), {1, 2, 3, 4});
        if (!reading) continue;
        CTCElements elements = reading->Interleave();
        if (reading->bars.size() != reading->spaces.size() + 1 || (elements.size() - 1) % kElementsOfCharacter != 0)
            continue;
        std::vector<FormatDecodeStat> statistics;
        ResultRef result = DecodeElements(elements, BF_CODE_128, statistics);
        if (!result && RepairCode128Widths(elements)) result = DecodeElements(elements, BF_CODE_128, statistics);
        if (!result) continue;
        const int penalty = moduleWidth > 0.7f && moduleWidth < 1 ? MathUtils::truncate(100 - 100 * moduleWidth) : 0;
        const float confidence = GradeByWeakestElement(SortedProbabilities(elements).front(), penalty);
        if (const ResultRef accepted = Accept(result, confidence, BF_CODE_128)) return accepted;
    }
    return {};
}

ResultRef CTCDecoder::DecodeNarrowWide(uint64_t candidates) {
    for (int attempt = 0; attempt < kAttempts; ++attempt) {
        float moduleWidth = 1;
        const std::optional<CTCReading> reading = Infer(ScaleModules(attempt, moduleWidth), {1, 3});
        if (!reading || reading->bars.size() >= reading->spaces.size() + 2) continue;
        for (uint64_t formats : {kCode39Formats, uint64_t(BF_ITF)}) {
            if (!(formats & candidates)) continue;
            CTCElements elements = reading->Interleave();
            std::vector<FormatDecodeStat> statistics;
            const ResultRef result = DecodeElements(elements, formats, statistics);
            if (!result) continue;
            if (result->isMirrored()) std::reverse(elements.begin(), elements.end());
            const int last = static_cast<int>(elements.size()) - 1;
            const int from = std::clamp(statistics.back().elementRange[0], 0, last);
            const int to = std::clamp(statistics.back().elementRange[1], from, last);
            const CTCElements used(elements.begin() + from, elements.begin() + to + 1);
            const int penalty = moduleWidth > 0.7f && moduleWidth < 2 ? MathUtils::truncate(100 - 50 * moduleWidth) : 0;
            const float confidence = GradeByWeakestElement(SortedProbabilities(used).front(), penalty);
            if (const ResultRef accepted = Accept(result, confidence, formats)) return accepted;
        }
    }
    return {};
}

// Whether the widths that the decoder settled on are those that the network was sure of.
bool AgreesWithDecoder(const CTCElements& elements, const matrixcore::Result& result) {
    constexpr float kSure = 9, kFairlySure = 7;
    constexpr size_t kFirst = 2, kLast = 55, kHalves[] = {3, 32};
    std::vector<int> decoded = result.moduleWidths;
    if (result.isMirrored()) std::reverse(decoded.begin(), decoded.end());
    int differences = 0;
    for (size_t i = kFirst; i <= kLast && decoded.size() == elements.size(); ++i) {
        const CTCElement& element = elements[i];
        if (decoded[i] == element.width || (decoded[i] == 3 && element.width == 2)) continue;
        if (element.probability > kSure) return false;
        if (element.probability > kFairlySure && ++differences == 2) return false;
    }

    int doubtfulDigits = 0;
    for (size_t half : kHalves) {
        for (size_t digit = half; digit < half + 24; digit += 4) {
            const auto begin = elements.begin() + static_cast<std::ptrdiff_t>(digit);
            doubtfulDigits += std::count_if(begin, begin + 4,
                                            [](const CTCElement& element) { return element.probability < kSure; }) >= 3;
        }
    }
    return doubtfulDigits < 2;
}

ResultRef CTCDecoder::DecodeEanUpc() {
    OVLog::m_instance.WriteTextLog(9, "DecodeBarcodeByCTC");
    constexpr float kColumnsOfInput = 256, kNarrowImage = 0.9f;
    std::optional<CTCReading> reading = Infer(OVColor::Gray(image), {1, 2, 3, 4});
    if (!reading || !AlignEanUpcElements(reading->bars, reading->spaces, reading->barHead, reading->spaceHead))
        return {};

    CTCElements elements = reading->Interleave();
    std::vector<FormatDecodeStat> statistics;
    ResultRef result = DecodeElements(elements, kEan13Formats, statistics);
    if (!result && RepairEanUpcWidths(elements)) result = DecodeElements(elements, kEan13Formats, statistics);
    const float ratio = kColumnsOfInput / float(image->GetCols());
    if (!result || (ratio > kNarrowImage && !AgreesWithDecoder(elements, *result))) return {};

    constexpr size_t kMostDoubtful = 20;
    constexpr float kDoubtful = 6;
    const std::vector<float> sorted = SortedProbabilities(elements);
    if (sorted[kMostDoubtful] < kDoubtful || !(sorted[1] > 1 || ratio < kNarrowImage)) return {};
    const float mean = std::accumulate(sorted.begin(), sorted.end(), 0.0f) / float(sorted.size());
    Complete(*result, MathUtils::truncate((mean + sorted[0]) * 0.5f * 10));
    return result;
}

}  // namespace

ResultRef DecodeBarcodeByCTC(uint64_t modelFormats, uint64_t candidates, const OVRef<OVMatrix>& image,
                             const LVX_CodeArea& area, const LVX_CTCModelWrapper& wrapper,
                             const std::vector<LVX_BarcodeFormatSpecification*>& specifications) {
    const FunctionLog log(1, "DecodeBarcodeByCTC");
    OV_ModelSetting* setting = wrapper.GetModelSetting();
    auto* model = setting ? dynamic_cast<OV_CTCModel*>(setting->GetModel("", true)) : nullptr;
    if (!model || !image || image->empty()) return {};
    CTCDecoder decoder(*model, image, area, specifications);
    if (modelFormats & BF_CODE_128) return decoder.DecodeCode128();
    if (modelFormats & BF_CODE_39) return decoder.DecodeNarrowWide(candidates);
    return decoder.DecodeEanUpc();
}

}  // namespace orvane::lvx
