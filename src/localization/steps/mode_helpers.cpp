/*
 * Supplies the steps that localization mode functions share: getting the binary image, working out
 * which formats are still wanted, publishing zones, and comparing or adjusting their geometry. A
 * located zone goes through PublishLocatedArea into the step's list, becomes a
 * LocalizedBarcodeObject, is decoded at once if a next section exists, and is then published in
 * the phase cache. FinishLocatedAreas marks the listed zones once a mode is done. The decoder
 * record links these parts, and without it zones are only listed.
 */
#include "localization/steps/mode_helpers.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "localization/reading/immediate_decoding.h"
#include "localization/steps/candidate_zones_processor.h"
#include "pipeline/code_area_helpers.h"
#include "pipeline/decoded_barcode.h"
#include "pipeline/region_comparison.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/ov_transform.h"
#include "platform/imaging/sections/section_processor.h"
#include "platform/imaging/tasks/task_output.h"
#include "settings/localization_mode_setting.h"
#include "settings/model_wrappers.h"

namespace orvane::lvx {
// Prefers the text filter's image and does not fall back to the binarized texture if the filter
// yields nothing. Each branch also takes over the transform of the step used, so that zones found
// on the image map back to the region correctly.
OVRef<OVMatrix> GetZoneBinaryImage(DP_CandidateBarcodeZones& zones) {
    if (zones.textFilterStep) {
        zones.InheritTransformMat(*zones.textFilterStep);
        const OVRef<ContourImgAndTextFilter> filtered = zones.textFilterStep->GetEntityData(true);
        return filtered ? filtered->GetBinaryImage() : nullptr;
    }
    if (!zones.textureBinarizeStep) return {};
    zones.InheritTransformMat(*zones.textureBinarizeStep);
    return zones.textureBinarizeStep->GetEntityData(true);
}

// Joins the way from the binarized image to its section with the way from the section to this
// step's image. An existing zoneTransform is kept, so repeated calls do not apply the second
// matrix again.
void EnsureZoneTransform(DP_CandidateBarcodeZones& zones) {
    if (zones.zoneTransform || !zones.textureBinarizeStep) return;
    zones.zoneTransform = zones.textureBinarizeStep->GetTransformMatToSection();
    OVTransform::AddPrespectiveMatToOperateMat(*zones.zoneTransform, *zones.GetTransformMatFromSection());
}

// Drops a format once as many barcodes of it were read as its specification expects: with 2
// expected, one result keeps it and a second removes it. An expected count of 0 sets no limit, so
// that format stays however many were read.
uint64_t GetRemainingFormats(const LVX_BarcodeReaderTaskSetting& task, const SectionOutputStruct& output) {
    uint64_t remaining = task.GetBarcodeFormatIds();
    std::vector<uint64_t> read;
    for (const OVRef<OVRegionObject>& result : output.GetSectionResults(OST_DECODING)) {
        if (const auto* barcode = dynamic_cast<const DecodeBarcodeObject*>(result.get())) {
            read.push_back(barcode->payload.format);
        }
    }
    // A format read several times is visited several times, which is harmless because clearing its
    // bits again changes nothing.
    for (uint64_t format : read) {
        const int expected = task.FindFormatSpecification(format)->expectedBarcodesCount;
        if (expected != 0 && std::count(read.begin(), read.end(), format) >= expected) remaining &= ~format;
    }
    return remaining;
}

// Without a task the locater's own mask applies. Without a decoder record or its output nothing
// can have been counted yet, so the task's full mask is returned.
uint64_t GetRemainingFormats(const DP_BarcodeLocaterBase& locater) {
    if (!locater.taskSetting) return locater.formatIds;
    if (!locater.decoderRecord || !locater.decoderRecord->sectionOutput) {
        return locater.taskSetting->GetBarcodeFormatIds();
    }
    return GetRemainingFormats(*locater.taskSetting, *locater.decoderRecord->sectionOutput);
}

std::vector<OVRef<LVX_LocalizationModelWrapper>> GetLocalizationModels(const DP_CandidateBarcodeZones& zones) {
    // The call is made on a temporary copy, so the setting that zones points to is left as it is.
    return LocalizationModeSetting(*zones.modeSetting).CreateLocalizationModelWrapper();
}

OVRef<SourceImagePhaseCache> GetPhaseCache(const LVX_CodeAreaDecoder& decoder) { return decoder.phaseCache; }

PublicationNames GetPublicationNames(const LVX_CodeAreaDecoder& decoder) {
    PublicationNames names;
    // Names stay at their defaults if there is no output or if the result unit is of another type.
    if (const OVTaskOutput* output = decoder.sectionOutput ? decoder.sectionOutput->GetTaskOutput() : nullptr) {
        names.targetRoi = output->GetTargetROIName();
        names.task = output->GetTaskName();
    }
    if (const auto* unit = dynamic_cast<const CIntermediateResultUnit*>(decoder.intermediateResultUnit.get())) {
        names.unit = unit->GetHashId();
    }
    return names;
}

void PublishRegion(const LVX_CodeAreaDecoder& decoder, const OVRef<OVRegionObject>& region) {
    const OVRef<SourceImagePhaseCache> cache = GetPhaseCache(decoder);
    if (!cache) return;
    const PublicationNames names = GetPublicationNames(decoder);
    cache->GetRegionObjectManager().AddRegionObject(region, names.targetRoi, names.task, names.unit, -1);
}

// The caller must make sure that decoderRecord and its regionObject are set, since both are used
// unchecked. The formats are those still wanted at this moment, so zones made after a successful
// read can carry fewer. The image sets are passed by address, not copied.
OVRef<LocalizedBarcodeObject> MakeLocatedObject(const DP_CandidateBarcodeZones& zones, const LVX_CodeArea& area,
                                                const OVRef<OVMatrix>& image, const OVRef<OVMatrix>& transform) {
    LVX_CodeAreaDecoder& decoder = *zones.decoderRecord;
    const LocatingImage located{image, transform, &decoder.imageSourceSets, decoder.grayscaleTransformationMode};
    return MakeOVRefOfObject<LocalizedBarcodeObject>(area, GetRemainingFormats(zones), located,
                                                     decoder.regionObject->GetRegionImageInfo(),
                                                     decoder.sourceImageObject);
}

// Returns the corners of the region objects of the given kind, mapped from the region into the
// coordinates of the image. An object with even one corner outside the image is left out, so
// callers may use the corners as pixel positions.
std::vector<OVQuadPoints> GetShownBarcodes(const DP_CandidateBarcodeZones& zones, const OVMatrix& image, int kind) {
    std::vector<OVQuadPoints> found;
    const OVRef<SourceImagePhaseCache> cache = zones.decoderRecord ? GetPhaseCache(*zones.decoderRecord) : nullptr;
    if (!cache) return found;
    const OVRef<OVRegionImageInfo> region = zones.decoderRecord->regionObject->GetRegionImageInfo();
    const OVRef<OVMatrix> transform = zones.GetTransformMatFromSection();
    std::vector<OVRef<OVRegionObject>> barcodes;
    GetRegionObjects(cache->GetRegionObjectManager(), kind, barcodes, nullptr, nullptr, nullptr);
    for (const OVRef<OVRegionObject>& barcode : barcodes) {
        const OVQuadPoints corners =
            OVTransform::CalOperatePts(GetQuadIn(region.get(), *barcode).GetVertices(), transform.get());
        if (std::all_of(corners.begin(), corners.end(), [&](const auto& p) { return image.isValidPoint(p); })) {
            found.push_back(corners);
        }
    }
    return found;
}

void DecodeLocatedZoneAtOnce(DP_CandidateBarcodeZones& zones, const OVRef<LocalizedBarcodeObject>& object,
                             OVRef<SectionResultUnitBase>* unit) {
    if (!zones.decoderRecord || !zones.decoderRecord->nextSectionProcessor || !object) return;
    // Set before decoding because the object may not come from the step's list, where
    // CalcEntityData fills this in only after the mode function has returned.
    if (!object->sizeSettings) object->sizeSettings = zones.sizeSettings;
    DecodeLocatedBarcode(*zones.decoderRecord, object, unit);
}

// The list must already exist, as it does while CalcEntityData runs. The zone is listed even
// without a decoder record; the early return is then needed because PublishLocatedObject uses the
// record unchecked. The result tells whether the object was linked to another one by the time it
// was published.
bool PublishLocatedArea(DP_CandidateBarcodeZones& zones, const OVRef<LVX_CodeArea>& area) {
    zones.GetEntityData(false)->push_back(area);
    if (!zones.decoderRecord) return false;
    return PublishLocatedObject(zones,
                                MakeLocatedObject(zones, *area, area->sourceImage, zones.GetTransformMatFromSection()));
}

bool PublishLocatedObject(DP_CandidateBarcodeZones& zones, const OVRef<LocalizedBarcodeObject>& object) {
    OVRef<SectionResultUnitBase> unit;
    // Decoding comes first, so the region is published with whatever decoding has set on it.
    DecodeLocatedZoneAtOnce(zones, object, &unit);
    PublishRegion(*zones.decoderRecord, object);
    return bool(object->GetLinkedObject());
}

void FinishLocatedAreas(DP_CandidateBarcodeZones& zones) {
    const OVSectionProcessorBase* section = zones.decoderRecord ? zones.decoderRecord->nextSectionProcessor : nullptr;
    const OVParameterTree* tree = section ? section->GetTree() : nullptr;
    for (const OVRef<LVX_CodeArea>& area : *zones.GetEntityData(false)) {
        // The key joins task name and target name, so the mark holds for this pairing only.
        // Without a tree the zone is still marked as finished below.
        if (tree) area->processedBy[tree->GetTaskName() + tree->GetTargetDefName()] = true;
        area->finished = true;
    }
}

bool HasModelForCodeArea(const LVX_CodeAreaDecoder& decoder, const LVX_CodeArea& area) {
    return decoder.dnnModel && FindModelByFormat(*decoder.dnnModel, area.formats);
}

// Edges coincide if their directions are close, the shorter one's midpoint lies near the longer
// one, and their spans overlap. The distance must be strictly below the limit, so a limit of 0
// matches nothing.
bool EdgesCoincide(const OV_LineSegmentEnhanced& a, const OV_LineSegmentEnhanced& b, float maxDistance,
                   float maxAngle) {
    if (b.CalcAngleBetweenLines(a, 90) > maxAngle) return false;
    const bool isAShorter = a.GetRealLength() <= b.GetRealLength();
    const OV_LineSegmentEnhanced &shorter = isAShorter ? a : b, &longer = isAShorter ? b : a;
    if (!(std::abs(longer.CalcDistanceToPoint(shorter.GetMidPoint())) < maxDistance)) return false;
    // Picks the coordinate in which the longer edge is measured, and both spans are compared on
    // it.
    const int axis = longer.GetLineDirectionStatus();
    const auto interval = [axis](const OV_LineSegmentEnhanced& line) {
        return std::minmax({line.GetStartPoint()[axis], line.GetEndPoint()[axis]});
    };
    const auto [shorterLow, shorterHigh] = interval(shorter);
    const auto [longerLow, longerHigh] = interval(longer);
    // Spans 10 to 50 and 40 to 90 overlap, as 40 < 50. Spans 10 to 50 and 50 to 90 only touch, as
    // 50 < 50 fails, and do not count.
    return std::max(shorterLow, longerLow) < std::min(shorterHigh, longerHigh);
}

CoincidentEdges CountCoincidentEdges(const LVX_CodeArea& a, const LVX_CodeArea& b, float factor, float maxAngle) {
    constexpr float kModulesOfUnmeasuredZone = 100;
    float moduleSize = std::max(a.moduleSize, b.moduleSize);
    // A negative size means that neither zone was measured. The first edge then stands for 100
    // modules: 250 pixels give 2.5, and a factor of 1.5 makes 3.75, cut to a distance of 3.
    if (moduleSize < 0) moduleSize = a.GetEdges()[0].GetRealLength() / kModulesOfUnmeasuredZone;
    const float maxDistance = std::trunc(moduleSize * factor);

    const auto towardsFirstVertex = [](const LVX_CodeArea& area) {
        const OVPoint_<int> centre = area.GetCentralPoint();
        return OVPoint_<double>(static_cast<double>(area.GetVertices()[0].x) - centre.x,
                                static_cast<double>(area.GetVertices()[0].y) - centre.y);
    };
    const OVPoint_<double> first = towardsFirstVertex(a), second = towardsFirstVertex(b);
    CoincidentEdges result;
    // A negative dot product means that the first vertices lie on opposite sides of the centres,
    // so one zone is turned by more than 90 degrees against the other. Edge 0 is then compared
    // with edge 2, and edge 1 with edge 3.
    result.isReversed = first.x * second.x + first.y * second.y < 0;
    for (int i = 0; i < 4; ++i) {
        const bool isLongEdge = i % 2 == 1;
        // For linear formats only edges 1 and 3 are compared, so the count reaches 2 at most
        // instead of 4.
        if (a.formats.HasAnyFormat(BFG_LINEAR) && !isLongEdge) continue;
        const int counterpart = result.isReversed ? (i + 2) % 4 : i;
        result.flags[i] = EdgesCoincide(a.GetEdges()[i], b.GetEdges()[counterpart], maxDistance, maxAngle);
        result.count += result.flags[i];
    }
    return result;
}

// Gives the share of sampled pixels that equal kInk, from 0 to 1. Samples outside the image count
// in the total but not as ink.
float WhiteRatioAlongLine(const OVMatrix& binary, const OV_LineSegmentEnhanced& line) {
    constexpr int kSamples = 64;
    const int length = line.GetPixelLength();
    std::vector<OVPoint_<int>> pixels;
    // Lines of 128 pixels or more are thinned out: 200 pixels are read at every third one (200 /
    // 64 = 3), while a line of 100 is read in full.
    line.Pixelate(pixels, 0, length >= 2 * kSamples ? length / kSamples : 1);
    const auto ink = std::count_if(pixels.begin(), pixels.end(), [&](const OVPoint_<int>& p) {
        return binary.isValidPoint(p) && binary.ptr(p.y)[p.x] == kInk;
    });
    return static_cast<float>(ink) / pixels.size();
}

// Moves both ends of a linear zone outwards while they lie partly on ink, until the line is mostly
// ink or mostly clear of it. Either end may use up its budget of a fifth of the zone's length. The
// vertex order is kept in the result.
OVQuadPoints ExtendLinearZoneEnds(const OVMatrix& binary, const LVX_CodeArea& area) {
    constexpr float kStartsOnBar = 0.25f, kIsBar = 0.75f, kLargestMove = 0.2f;  // of the zone's length
    constexpr int kStepsPerSide = 16, kLeastLengthToDivide = 96, kMostMoves = 64;
    const OVQuadPoints& v = area.GetVertices();
    const OVQuadEdges& edges = area.GetEdges();
    const int axisAngle = OV_LineSegmentEnhanced(edges[0].GetMidPoint(), edges[2].GetMidPoint()).GetAngle(360);
    const int sideLengths = edges[1].GetPixelLength() + edges[3].GetPixelLength();
    // Sides of 100 pixels each give 200 / 32 = 6 pixels per move; below a sum of 96 the step is 2.
    // With a length of 100 the budget is 20, which allows three such moves before it would turn
    // negative.
    int step = sideLengths >= kLeastLengthToDivide ? sideLengths / (2 * kStepsPerSide) : 2;
    const float length = static_cast<float>((v[1].DistanceTo(v[2]) + v[0].DistanceTo(v[3])) / 2);
    const int budget = MathUtils::round(MathUtils::round(length) * kLargestMove);

    OV_LineSegmentEnhanced ends[2] = {{v[0], v[1]}, {v[2], v[3]}};
    for (int k = 0; k < 2; ++k) {
        OV_LineSegmentEnhanced& line = ends[k];
        // The axis runs from edge 0 to edge 2, so outwards is against it for the first end and
        // along it for the second.
        const int outwards = k == 0 ? -1 : 1;
        const auto measure = [&] {
            // A line that leaves the image counts as 0, which is below kStartsOnBar and so ends
            // the loop without reading pixels there.
            return line.IsOutOfBounds(binary.GetCols(), binary.GetRows()) ? 0 : WhiteRatioAlongLine(binary, line);
        };
        int remaining = budget;
        float ratio = measure();
        for (int moves = 0; ratio > kStartsOnBar && ratio < kIsBar && moves < kMostMoves; ++moves) {
            remaining -= step;
            if (remaining < 0) break;
            if (!line.TranslateBasedOnAngle(axisAngle, outwards * step)) {
                // A move that is refused is tried once more with twice the step, and the larger
                // step stays in use afterwards.
                step *= 2;
                line.TranslateBasedOnAngle(axisAngle, outwards * step);
            }
            ratio = measure();
        }
    }
    return {ends[0].GetStartPoint(), ends[0].GetEndPoint(), ends[1].GetStartPoint(), ends[1].GetEndPoint()};
}

}  // namespace orvane::lvx
