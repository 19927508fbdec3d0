/*
 * Reads a linear zone with sequence networks. CollectSequenceModels makes a record for each model
 * that shares a format with the request, RaiseModelConfidences lifts the records by what was found
 * elsewhere, and RunNetworkDeblurMode uses them to decide which models are worth asking. A
 * NetworkReading takes the picture, cuts the zone out, asks the models and leads the result back.
 * Its area starts in the coordinates of the picture and moves into those of the cut, while `toCut`
 * gathers every step so that the way back can be found.
 */
#include "decode/networks/network_deblur_mode.h"

#include <algorithm>
#include <utility>

#include "decode/images/scaled_image_step.h"
#include "decode/modes/deblur_mode_loop.h"
#include "decode/networks/ctc_decoding.h"
#include "main/lvx_img_readbarcode/binarizer.h"
#include "oned/oned_decoder.h"
#include "oned/scans/direct_scan_decoders.h"
#include "pipeline/code_area_transform.h"
#include "pipeline/decode_stage_helpers.h"
#include "pipeline/decoded_barcode.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ov_color.h"
#include "platform/imaging/ov_transform.h"
#include "platform/imaging/parameters/image_mode_settings.h"
#include "settings/deblur_mode_setting.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

// One linear zone, read from the picture before it was scaled.
class NetworkReading {
public:
    // The arguments are kept by reference, so a reading must not outlive the call that made it.
    // The wrapper needs its localized barcode.
    NetworkReading(DW_DeblurModes& wrapper, DP_DeblurModes& processor, const OVRef<OVContourImg>& contourImage,
                   uint64_t formats, SequenceModels& models)
        : wrapper(wrapper),
          processor(processor),
          zone(*wrapper.localizedBarcode),
          contourImage(contourImage),
          formats(formats),
          models(models) {}

    bool Run() {
        // The order matters: TakePicture sets the picture and the area that Cut needs, and both
        // scoring and the models work on the cut.
        if (!zone.formats.HasAnyFormat(BFG_LINEAR) || !TakePicture() || !Cut()) return false;
        if (!models.hasStatistics && !ScoreFormats()) return false;
        const OVRef<matrixcore::Result> result = AskModels();
        if (!result) return false;
        NameEanAsWanted(*result, formats | BF_EAN_13);
        // Until here the area is in the cut's coordinates; the corners must be set before the
        // result is handed on.
        PlaceInPicture(*result);
        HandBackResult(wrapper, processor, result, resultImage, resultTransform);
        return true;
    }

private:
    bool TakePicture() {
        const OVRef<DW_ScaleBarcodeImage> unit = wrapper.parentNode->GetData(&zone, nullptr, true);
        const OVRef<DP_ScaleBarcodeImage> parent = unit ? unit->GetData(false) : nullptr;
        const OVRef<LVXCodeAreaInfo> info = parent ? parent->GetEntityData(true) : nullptr;
        if (!info || !info->localizedCodeArea) return false;
        if (zone.deblurredArea) return TakeOriginalPicture(*info, *parent);
        picture = resultImage = info->grayImage;
        resultTransform = info->transform;
        area = TransformCodeAreaToImage(*info->localizedCodeArea, info->transform.get());
        return picture && area;
    }

    // A zone found in a picture that a network has sharpened is read from what that was made of.
    bool TakeOriginalPicture(const LVXCodeAreaInfo& info, const DP_ScaleBarcodeImage& parent) {
        const OVRef<OVSourceImageObject>& source = parent.GetSourceImageObject();
        picture = source ? source->GetImageData() : nullptr;
        resultImage = zone.GetLocatedImage();
        resultTransform = parent.GetTransformMatFromSection();
        fromOriginal = parent.GetTransformMatFromOriginal();
        // A copy is inverted, because PlaceInPicture still needs `fromOriginal` in its own
        // direction.
        OVMatrix toOriginal(*fromOriginal);
        if (!picture || !toOriginal.Invert()) return false;

        // Worked on as a clone, so the area held by the scaling step keeps its coordinates.
        area = info.localizedCodeArea->Clone();
        const OVQuadPoints vertices = OVTransform::CalOperatePts(area->GetVertices(), &toOriginal);
        // One vertex outside the original picture is enough to give the zone up.
        if (!std::all_of(vertices.begin(), vertices.end(), [this](const auto& v) { return picture->isValidPoint(v); }))
            return false;
        area->imageWidth = picture->GetCols();
        area->imageHeight = picture->GetRows();
        area->SetVertices(vertices);
        // Angle and module size belonged to the sharpened picture and have to follow the vertices.
        // At a scale of 0.5, modules of 6 pixels become 3.
        area->angle = area->GetOrientationAngle(360);
        area->moduleSize *= GetTransformScale(&toOriginal);
        return true;
    }

    bool Cut() {
        constexpr int kMarginByFormat = -1, kWhite = 255, kUnscaled = 1, kAngleTolerance = 4;
        cut = MakeOVRefOfObject<OVMatrix>();
        if (!CropBarcodeRegion(picture.get(), *area, cut.get(), kMarginByFormat, kWhite, toCut.get(), kUnscaled,
                               kAngleTolerance)) {
            return false;
        }
        // NarrowToCode measures in columns of the cut, so the vertices have to be moved first.
        area->SetVertices(OVTransform::CalOperatePts(area->GetVertices(), toCut.get()));
        NarrowToCode();
        if (cut->empty()) return false;
        cut = OVColor::Gray(cut);
        // Only a zone read from the original picture is inverted here; otherwise the gray picture
        // is used as it came.
        if (zone.deblurredArea && zone.grayscaleTransformationMode == GTM_INVERTED) cut = OVColor::InvertColor(*cut);
        return true;
    }

    // Networks were trained with little paper beside the code.
    void NarrowToCode() {
        constexpr int kPaperColumns = 4, kUsualMargin = 11;
        const auto [left, right] = std::minmax(area->GetVertices()[0].x, area->GetVertices()[1].x);
        // A cut that is already tight on both sides stays as it is.
        const bool isNarrow = left < kUsualMargin && right >= cut->GetCols() - (kUsualMargin - 1);
        if (left == right || isNarrow) return;
        // In a cut of 300 columns with the code from 20 to 280, columns 16 to 283 are kept and the
        // code then starts at 4. The limits keep the range inside the cut.
        const int first = std::max(left - kPaperColumns, 0);
        const int end = std::min(right + kPaperColumns, cut->GetCols());
        if (end <= first) return;
        cut = MakeOVRefOfObject<OVMatrix>(*cut, OVRect_<int>(first, 0, end - first, cut->GetRows()));
        // The transform and the vertices must shift together, or the corners would be led back to
        // the wrong place.
        OVTransform::AddShiftToOperateMat(*toCut, first, 0);
        OVQuadPoints vertices = area->GetVertices();
        for (OVPoint_<int>& vertex : vertices) vertex.x -= first;
        area->SetVertices(vertices);
    }

    // No other mode has tried the zone yet.
    bool ScoreFormats() {
        constexpr int kBlockPower = 3;
        // A cut that is already binary isn't scored, and the reading ends without asking a model.
        if (cut->IsBinary()) return false;
        OVRef<OVMatrix> binary = matrixcore::HybridBinarizer(cut, kBlockPower, true).getMatrix();
        if (!binary) return false;
        std::vector<FormatDecodeStat> statistics;
        bool isNoCode = false;
        // The decoder gets a copy, since the area itself is still needed for the models and the
        // corners.
        LVX_CodeArea scored(*area);
        DecodeOnedMultiFormat(statistics, {&scored, binary}, contourImage, wrapper.formatSpecifications,
                              BarcodeFormatContainer(BFG_LINEAR), models.formats, isNoCode);
        for (FormatDecodeStat& model : models.records) {
            // Searched from the end, so the latest statistic that shares a format with the model
            // counts. A model without one keeps the confidences it had.
            const auto last = std::find_if(statistics.rbegin(), statistics.rend(),
                                           [&model](const auto& found) { return (found.format & model.format) != 0; });
            if (last != statistics.rend()) std::copy_n(last->confidences, 2, model.confidences);
        }
        return true;
    }

    // Inference is slow: a model is asked only where one of its formats seems likely.
    OVRef<matrixcore::Result> AskModels() {
        const auto setting =
            std::find_if(wrapper.deblurModes->begin(), wrapper.deblurModes->end(),
                         [](const DeblurModeSetting& mode) { return mode.GetMode() == DM_NEURAL_NETWORK; });
        if (setting == wrapper.deblurModes->end()) return {};
        // Moves on only for models that pass the format test, which must be the same as in
        // CollectSequenceModels. If the second of three models has no wanted format, the third one
        // reads record 1.
        size_t record = 0;
        for (const OVRef<LVX_CTCModelWrapper>& model : setting->CreateCTCModelWrapper()) {
            const uint64_t modelFormats = model->GetModelBarcodeFormats();
            if (!(modelFormats & formats)) continue;
            if (record >= models.records.size() || contourImage->IsNeedExiting()) break;
            const FormatDecodeStat& reached = models.records[record++];
            const int least = model->GetModelArgs().GetFormatConfidenceThreshold();
            // One of the two confidences is enough: with a threshold of 30, the pair 10 and 30 is
            // asked, 10 and 29 is not.
            if (reached.confidences[0] < least && reached.confidences[1] < least) continue;
            const auto result =
                DecodeBarcodeByCTC(modelFormats, formats, cut, *area, *model, *wrapper.formatSpecifications);
            // The first result ends the search, so the order of the models in the settings
            // decides.
            if (result) return result;
        }
        return {};
    }

    void PlaceInPicture(matrixcore::Result& result) {
        const OVQuadPoints& v = area->GetVertices();
        // With vertex 0 at (100, 80) and vertex 2 at (10, 10), 20 is less than 180 and the corners
        // start at vertex 2. A mirrored result turns the choice round, so both together start at 0
        // again. The sums are 64 bits wide to keep large coordinates from overflowing.
        const bool isUpsideDown = int64_t(v[2].x) + v[2].y < int64_t(v[0].x) + v[0].y;
        const int first = isUpsideDown != result.isMirrored() ? 2 : 0;
        OVQuadPoints points{v[first], v[first + 1], v[(first + 2) % 4], v[(first + 3) % 4]};
        // Inverts `toCut` in place, so from here on it leads from the cut to the picture; this
        // step can be run only once per reading.
        if (toCut->Invert()) points = OVTransform::CalOperatePts(points, toCut.get());
        // A zone from the original picture needs a second step, into the sharpened picture, and
        // takes its module size from there, at least 1.
        if (fromOriginal) {
            points = OVTransform::CalOperatePts(points, fromOriginal.get());
            result.setModuleSize(std::max(1, MathUtils::truncate(zone.moduleSize)));
        }
        SetResultCornerPoints(result, points);
        result.setOrientation(OV_Quad(points).GetOrientationAngle(360));
    }

    DW_DeblurModes& wrapper;
    DP_DeblurModes& processor;
    LocalizedBarcodeObject& zone;
    const OVRef<OVContourImg>& contourImage;
    const uint64_t formats;
    SequenceModels& models;

    OVRef<OVMatrix> picture, cut;
    OVRef<LVX_CodeArea> area;  // in the picture, then in the cut
    // Starts as the identity, so it can be handed to the cropping and shifted afterwards.
    OVRef<OVMatrix> toCut = OVTransform::GetIdentityMatrix();
    OVRef<OVMatrix> fromOriginal;  // of a zone in a sharpened picture
    OVRef<OVMatrix> resultImage, resultTransform;
};

}  // namespace

SequenceModels CollectSequenceModels(const DW_DeblurModes& wrapper, uint64_t formats) {
    SequenceModels models;
    for (DeblurModeSetting& setting : *wrapper.deblurModes) {
        if (setting.GetMode() != DM_NEURAL_NETWORK) continue;
        for (const OVRef<LVX_CTCModelWrapper>& model : setting.CreateCTCModelWrapper()) {
            const uint64_t modelFormats = model->GetModelBarcodeFormats();
            if (!(modelFormats & formats)) continue;
            // Takes in all formats of the model, also those that weren't asked for.
            models.formats |= modelFormats;
            models.records.emplace_back().format = modelFormats;
        }
    }
    return models;
}

void RaiseModelConfidences(SequenceModels& models, const std::vector<FormatDecodeStat>& statistics) {
    for (FormatDecodeStat& model : models.records) {
        for (const FormatDecodeStat& found : statistics) {
            if (!(found.format & model.format)) continue;
            // Keeping the larger value makes the order of calls irrelevant, and statistics given
            // twice do no harm. `hasStatistics` is left to the caller.
            for (int i = 0; i < 2; ++i) model.confidences[i] = std::max(model.confidences[i], found.confidences[i]);
        }
    }
}

bool RunNetworkDeblurMode(DW_DeblurModes& wrapper, DP_DeblurModes& processor, const OVRef<OVContourImg>& contourImage,
                          const LinearRelay& relay, uint64_t formats, SequenceModels& models) {
    if (relay.skipDecoding || models.records.empty()) return false;
    return NetworkReading(wrapper, processor, contourImage, formats, models).Run();
}

}  // namespace orvane::lvx
