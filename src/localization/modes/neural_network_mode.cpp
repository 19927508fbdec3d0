/*
 * Runs the localization networks over the enhanced grey image, then moves the borders of each zone
 * to the printed code. Linear codes and other codes take separate paths in both stages: linear
 * zones can be confirmed by a second network and have their two ends fitted, while the others have
 * their whole bound detected again. Fitting works on a small binarized cut around the zone, so
 * coordinates go from the image to the cut and back. When a fit fails, the zone keeps the place
 * the network gave it.
 */
#include "localization/modes/neural_network_mode.h"

#include <algorithm>
#include <vector>

#include "localization/networks/deblur_model_step.h"
#include "localization/networks/localization_model.h"
#include "localization/steps/candidate_zones_processor.h"
#include "localization/steps/mode_helpers.h"
#include "pipeline/code_area_transform.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ov_image_process.h"
#include "platform/imaging/ov_transform.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

using Areas = std::vector<OVRef<LVX_CodeArea>>;

// A zone whose edge is 300 pixels long is thus taken to have modules of 3 pixels.
constexpr float kModulesOfCode = 100;  // where a zone's modules weren't measured

// The surroundings of a zone, cut out and binarized.
struct LocalPicture {
    // The origin is clamped to the image: a box that starts at x = -5 gets origin 0. Points of the
    // cut are counted from this origin, and adding it leads back to the image.
    LocalPicture(const OVMatrix& grey, const LVX_CodeArea& surroundings, float moduleSize) {
        constexpr int kBlockModules = 4, kLeastBlock = 3, kCompensation = 5;
        OVRect_<int> box;
        GetBoundingRectOfPoints(box, surroundings.GetVertices().data(), 4);
        origin = {std::max(box.x, 0), std::max(box.y, 0)};
        const OVMatrix crop(grey, box, false);
        // The block grows with the modules but has a lower limit: a module size of 3 gives 12
        // pixels, while 0.5 would give 2 and is raised to 3.
        const int block = std::max(MathUtils::truncate(kBlockModules * moduleSize), kLeastBlock);
        if (!crop.empty()) OV_ImageProcess::BinarizeImage(crop, *binary, block, block, kCompensation);
    }

    // Before the quad is computed anew: it is kept inside the image.
    void TakeIn(LVX_CodeArea& area, OVQuadPoints vertices) const {
        for (OVPoint_<int>& vertex : vertices) vertex = {vertex.x - origin.x, vertex.y - origin.y};
        area.imageWidth = binary->GetCols();
        area.imageHeight = binary->GetRows();
        area.SetVertices(vertices);
    }

    OVRef<OVMatrix> binary = MakeOVRefOfObject<OVMatrix>();  // empty outside of the image
    OVPoint_<int> origin;
};

// Keeps references to the step, the grey image and the network, so these must outlive it. The
// constructor dereferences the decoder record and its network without a test; the caller has to
// check them first.
class NetworkSearch {
public:
    NetworkSearch(DP_CandidateBarcodeZones& zones, const OVMatrix& grey)
        : mZones(zones), mGrey(grey), mModels(*zones.decoderRecord->dnnModel) {}

    Areas Locate(const std::vector<OVRef<LVX_LocalizationModelWrapper>>& wrappers) const {
        std::vector<const LVX_LocalizationModelWrapper*> linear, others;
        // A model that knows linear and other formats counts as linear.
        for (const OVRef<LVX_LocalizationModelWrapper>& wrapper : wrappers) {
            (wrapper->GetModelBarcodeFormats() & BF_ONED ? linear : others).push_back(wrapper.get());
        }
        Areas areas;
        if (!linear.empty()) LVX_DnnModel_LocatedBarcode(mModels, mGrey, *linear[0], areas);
        // Confirmation comes before the other networks add their zones, so that the second linear
        // network is given linear candidates alone.
        if (linear.size() > 1) areas = Confirm(areas, *linear[1]);
        for (const LVX_LocalizationModelWrapper* wrapper : others) {
            if (mZones.IsNeedExiting()) break;
            LVX_DnnModel_LocatedBarcode(mModels, mGrey, *wrapper, areas);
        }
        return areas;
    }

    // The handle is passed by reference because the matrix code path replaces the area with a new
    // object, whereas the linear path changes the area in place.
    void FitToPrint(OVRef<LVX_CodeArea>& area) const {
        if (area->formats.HasAnyFormat(BFG_LINEAR)) {
            FitLinearEnds(*area);
        } else {
            FitMatrixCode(area);
        }
    }

private:
    // A second network sees every zone once more, larger, and places it better.
    Areas Confirm(const Areas& areas, const LVX_LocalizationModelWrapper& wrapper) const {
        Areas confirmed;
        for (size_t i = 0; i < areas.size(); ++i) {
            if (mZones.IsNeedExiting()) {
                // When the search is told to stop, the zones not yet checked are taken over
                // unchanged. With five zones and a stop at index 2, zones 2 to 4 are copied as
                // they are.
                confirmed.insert(confirmed.end(), areas.begin() + static_cast<std::ptrdiff_t>(i), areas.end());
                break;
            }
            Areas found;
            // A zone that the filter refuses is dropped. One that passes is kept even if no better
            // quad turns up for it.
            if (!DnnFilterCodeArea(mModels, OVRef<OVMatrix>(const_cast<OVMatrix*>(&mGrey)), *areas[i], &found,
                                   &wrapper))
                continue;
            const OVPoint_<int> centre = areas[i]->GetCentralPoint();
            OVRef<LVX_CodeArea> best;  // a neighbour may have been found as well
            for (const OVRef<LVX_CodeArea>& code : found) {
                // A replacement must hold the centre of the zone it stands for, and the largest
                // such quad wins. Without this test a neighbouring code could take the zone's
                // place and then be listed twice.
                const bool holdsCentre = code->CalcPointPositionRelation(centre) == QPR_INSIDE;
                if (holdsCentre && (!best || code->GetArea() > best->GetArea())) best = code;
            }
            confirmed.push_back(best ? best : areas[i]);
        }
        return confirmed;
    }

    // Networks place the ends of the bars well, not the first and the last bar.
    void FitLinearEnds(LVX_CodeArea& area) const {
        constexpr float kHighestModules = 50, kHighestPixels = 32, kMargin = 8, kMostShift = 16;
        const auto meanLength = [&area](int edge) {
            return (area.GetEdges()[edge].GetRealLength() + area.GetEdges()[edge + 2].GetRealLength()) / 2;
        };
        // Edges 0 and 2 run along the code, edges 1 and 3 are its ends. For a zone 300 pixels long
        // and 200 high the module is 3, and a strip of 150 pixels in height is kept, so edges 0
        // and 2 each move inward by 25. The ends are then moved outward by 24 pixels to show what
        // lies beside them.
        const float module = meanLength(0) / kModulesOfCode, height = meanLength(1);
        // Stops at a zone without length, and the negated comparison also catches a NaN.
        if (!(module > 0)) return;
        const OVRef<LVX_CodeArea> fitted = area.Clone();
        const float kept = std::min(std::max(kHighestModules * module, kHighestPixels), height);
        for (int edge : {0, 2}) fitted->TranslateEdge(edge, QED_INWARD, MathUtils::truncate((height - kept) * 0.5f));
        fitted->InitQuad();
        // Taken before the ends are widened: the cut includes the margin, but the search for the
        // ends starts from the strip without it.
        const OVQuadPoints vertices = fitted->GetVertices();
        for (int edge : {1, 3}) fitted->TranslateEdge(edge, QED_OUTWARD, MathUtils::truncate(kMargin * module));
        fitted->InitQuad();

        const LocalPicture picture(mGrey, *fitted, module);
        if (picture.binary->empty()) return;
        picture.TakeIn(*fitted, vertices);
        // Read after TakeIn, so that old and new ends are compared in the coordinates of the cut.
        const OVQuadEdges before = fitted->GetEdges();
        ExtendBoundAfterDeblur(mModels, *fitted, *picture.binary);
        for (int end : {1, 3}) {
            const float shift = std::abs(before[end].CalcDistanceToPoint(fitted->GetEdges()[end].GetMidPoint()));
            // With a module of 3 an end may move by up to 48 pixels. If either end moves farther,
            // neither is taken over, and the area is still untouched because the work was done on
            // a clone.
            if (!(shift <= kMostShift * module)) return;
        }
        // Edges 0 and 2 are left alone, so the area keeps its full height although the fit used a
        // strip.
        for (int end : {1, 3}) {
            const OV_LineSegmentEnhanced& edge = fitted->GetEdges()[end];
            const auto toImage = [&picture](const OVPoint_<int>& point) {
                return OVPoint_<int>{point.x + picture.origin.x, point.y + picture.origin.y};
            };
            area.GetEdges()[end].SetVertices(toImage(edge.GetStartPoint()), toImage(edge.GetEndPoint()));
        }
        area.InitQuad();
    }

    void FitMatrixCode(OVRef<LVX_CodeArea>& area) const {
        constexpr int kMargin = 10;
        // A negative module size means that it wasn't measured. An edge of 200 pixels then gives a
        // module of 2 and a margin of 20 pixels.
        const float module =
            area->moduleSize >= 0 ? area->moduleSize : area->GetEdges()[0].GetRealLength() / kModulesOfCode;
        const OVRef<LVX_CodeArea> fitted = area->Clone();
        fitted->ExpandQuad(MathUtils::truncate(kMargin * module));
        const LocalPicture picture(mGrey, *fitted, module);
        if (picture.binary->empty()) return;
        picture.TakeIn(*fitted, area->GetVertices());
        fitted->sourceImage = picture.binary;
        uint32_t status = 0;
        if (!mZones.DetectCodeBound(MakeOVRefOfObject<LVXCodeAreaUnit>(fitted), &status, picture.binary)) return;

        const OVRef<OVMatrix> toImage = OVTransform::GetIdentityMatrix();
        OVTransform::AddShiftToOperateMat(*toImage, -picture.origin.x, -picture.origin.y);
        const OVRef<LVX_CodeArea> mapped = TransformCodeAreaToImage(*fitted, toImage.get());
        if (!mapped) return;
        // The fitted zone carried the size of the cut, which would be wrong for coordinates of the
        // whole image.
        mapped->imageWidth = mGrey.GetCols();
        mapped->imageHeight = mGrey.GetRows();
        mapped->sourceImage = area->sourceImage;  // not the cut: the coordinates are those of the whole image
        area = mapped;
    }

    DP_CandidateBarcodeZones& mZones;
    const OVMatrix& mGrey;
    const LVX_DnnModel& mModels;
};

}  // namespace

void LocalizeCodeAreasByNeuralNetwork(DP_CandidateBarcodeZones& zones) {
    if (!zones.grayEnhanceStep || !zones.decoderRecord || !zones.decoderRecord->dnnModel || !zones.modeSetting) return;
    const OVRef<OVMatrix> grey = zones.grayEnhanceStep->GetEntityData(false);
    zones.InheritTransformMat(*zones.grayEnhanceStep);
    const std::vector<OVRef<LVX_LocalizationModelWrapper>> wrappers = GetLocalizationModels(zones);
    if (!grey || grey->empty() || wrappers.empty()) return;

    const NetworkSearch search(zones, *grey);
    const auto candidates = zones.GetEntityData(false);
    for (const OVRef<LVX_CodeArea>& area : search.Locate(wrappers)) candidates->push_back(area);
    // Covers the zones already in the list as well as the new ones.
    for (OVRef<LVX_CodeArea>& area : *candidates) {
        if (zones.IsNeedExiting()) break;
        search.FitToPrint(area);
    }
    // Runs after an early stop too, so zones that weren't fitted are marked like the rest.
    for (const OVRef<LVX_CodeArea>& area : *candidates) {
        area->finished = true;
        area->networkCheckState = NCS_CONFIRMED;
    }
}

}  // namespace orvane::lvx
