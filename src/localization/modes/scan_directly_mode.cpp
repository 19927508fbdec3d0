#include "localization/modes/scan_directly_mode.h"

#include <algorithm>
#include <string>

#include "localization/locators/scans/zone_direct_scan_locator.h"
#include "localization/modes/statistics_mode.h"
#include "localization/networks/localization_model.h"
#include "localization/steps/candidate_zones_processor.h"
#include "localization/steps/mode_helpers.h"
#include "main/lvx_barcodezoneformatdetection/edges/pixel_bound_detector.h"
#include "pipeline/code_area_helpers.h"
#include "pipeline/code_area_transform.h"
#include "pipeline/decoded_barcode.h"
#include "pipeline/geometry_helpers.h"
#include "pipeline/region_comparison.h"
#include "platform/base/ovlog.h"
#include "platform/base/point_bounds.h"
#include "platform/imaging/ov_transform.h"
#include "settings/barcode_format.h"
#include "settings/localization_mode_setting.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

using Region = std::vector<int>;  // top, bottom, left, right
using Regions = std::vector<Region>;

constexpr int kBandMargin = 4;
enum ScanDirection { kColumnsOnly = 1, kRowsOnly = 2 };

Region BandAround(const OVQuadPoints& points) {
    const PointBounds<int> box(points);
    return {box.top - kBandMargin, box.bottom + kBandMargin, box.left, box.right};
}

Region Turned(const Region& band, const OVMatrix& rotation) {
    OVPoint_<int> first, second;
    OVTransform::CalRotatePts(rotation, {band[2], band[0]}, first);
    OVTransform::CalRotatePts(rotation, {band[3], band[1]}, second);
    return {std::min(first.y, second.y), std::max(first.y, second.y), std::min(first.x, second.x),
            std::max(first.x, second.x)};
}

class DirectScanSearch {
public:
    DirectScanSearch(DP_CandidateBarcodeZones& zones, const OVRef<OVMatrix>& binary)
        : mZones(zones),
          mSetting(*zones.modeSetting),
          mIsStacked(mSetting.isOneDStacked != 0),
          mBinary(binary),
          mScanned(binary),
          mTransform(zones.GetTransformMatFromSection()),
          mLocator(MakeOVRefOfObject<LVX_BarcodeZoneDirectScanLocator>(MakeContourImage(binary), zones.formats,
                                                                       mIsStacked, zones.sizeSettings.get())) {
        mLocator->SetFoundRegions(&mBands);
    }

    void Run() {
        for (const OVQuadPoints& barcode : GetShownBarcodes(mZones, *mBinary, ORT_DECODED_BARCODE))
            mBands.push_back(BandAround(barcode));
        const ScanRowPlan rows = PlanScanRows(mBinary->GetRows(), mSetting.scanStride);
        Outcome outcome = Outcome::kGoOn;
        if (mSetting.scanDirection != kColumnsOnly) outcome = ScanRows(rows.rows);
        if (outcome == Outcome::kGoOn && mSetting.scanDirection != kRowsOnly && TurnImage()) {
            outcome = ScanRows(PlanScanRows(mScanned->GetRows(), mSetting.scanStride < 1 ? 0 : rows.step).rows);
        }
        if (outcome == Outcome::kTimeUp) return;

        const auto areas = mZones.GetEntityData(false);
        std::erase_if(*areas, [](const OVRef<LVX_CodeArea>& area) { return area->formats.IsFormat(0); });
        for (const OVRef<LVX_CodeArea>& area : *areas) {
            if (!area->finished) area->sourceImage = mBinary;
        }
        FinishLocatedAreas(mZones);
    }

private:
    enum class Outcome { kGoOn, kEnough, kTimeUp };
    struct Hit {
        DirectScanHitCode code = DirectScanHitCode::kNothing;
        int from = 0;  // where the scan began
    };

    OVRef<OVContourImg> MakeContourImage(const OVRef<OVMatrix>& image) const {
        OVSourceImageObject* source = mZones.decoderRecord ? mZones.decoderRecord->sourceImageObject.get() : nullptr;
        const auto contours = MakeOVRefOfObject<OVContourImg>(image, INT_MAX, source, 1);
        contours->formatMask = mZones.formats;
        return contours;
    }

    // From now on the columns are scanned, as rows of a turned copy.
    bool TurnImage() {
        mRotation = MakeOVRefOfObject<OVMatrix>();
        const auto turned = MakeOVRefOfObject<OVMatrix>();
        if (!OVTransform::Rotate(*mBinary, *turned, 90, OVTransform::kNearest, mRotation.get())) return false;
        mScanned = turned;
        mBackRotation = OVTransform::GetIdentityMatrix();
        OVTransform::AddRotateMatToOperateMat(*mBackRotation, *OVTransform::GetRotateInvertedMatrix(*mRotation));
        mLocator->SetImage(MakeContourImage(turned));
        for (Regions* bands : {&mBands, mLocator->GetLinearBandList()}) {
            if (!bands) continue;
            for (Region& band : *bands) band = Turned(band, *mRotation);
        }
        mLocator->ClearFamilyZones();
        return true;
    }
    bool IsTurned() const { return mScanned != mBinary; }

    Outcome ScanRows(const std::vector<int>& rows) {
        for (int row : rows) {
            const Outcome outcome = ScanRow(row);
            if (outcome != Outcome::kGoOn) return outcome;
        }
        return Outcome::kGoOn;
    }

    // Goes on behind every code that the row shows.
    Outcome ScanRow(int row) {
        for (int from = 0;;) {
            const Hit hit = FindHit(row, from);
            if (mZones.IsNeedExiting()) return Outcome::kTimeUp;
            if (hit.code == DirectScanHitCode::kNothing) return Outcome::kGoOn;
            OVLog::m_instance.WriteTextLog(9, "DirectScan Dectected Success Row : %d", row);
            from = std::max(TakeZone(hit.code), hit.from + 1);
            if (mZones.IsNeedExiting()) return Outcome::kTimeUp;
            if (ShouldStopAtCheckPoint(mZones)) return Outcome::kEnough;
        }
    }

    // Between the codes that were found before.
    Hit FindHit(int row, int from) {
        constexpr int kLeastStretch = 20;
        std::vector<std::pair<int, int>> covered;
        for (const Region& band : mBands) {
            if (row >= band[0] && row <= band[1]) covered.emplace_back(band[2], band[3]);
        }
        std::sort(covered.begin(), covered.end());
        const int lastColumn = mScanned->GetCols() - 1;
        covered.emplace_back(lastColumn + 1, lastColumn + 1);
        for (const auto& [left, right] : covered) {
            if (left - 1 - from >= kLeastStretch) {
                const DirectScanHitCode code = mLocator->ScanRows(row, from, left - 1, IsTurned());
                if (code != DirectScanHitCode::kNothing) return {code, from};
            }
            from = std::max(from, right + 1);
        }
        return {};
    }

    // Answers the column where the row's scan goes on.
    int TakeZone(DirectScanHitCode code) {
        OVRef<LVX_CodeArea> zone = mLocator->GetFamilyZone(code);
        OVLog::m_instance.WriteTextLog(9, "DirectScan CodeArea Before FindBound %s, locatedType %d",
                                       zone->ToText().c_str(), static_cast<int>(zone->formats.groups));
        const int next = PointBounds<int>(zone->GetVertices()).right + 1;
        std::string barcodeId;
        const bool isDecoded =
            code == DirectScanHitCode::kPostal ? DecodePostalCode(*zone) : DecodeRuns(*zone, barcodeId);
        zone->scanRunLists.clear();
        zone->postalPoints.clear();
        if (IsTurned()) zone = TurnBack(*zone);

        zone->sourceImage = mBinary;
        const bool isFound = isDecoded || FindBoundary(zone);
        zone->localizationMode = LM_SCAN_DIRECTLY;
        mZones.GetEntityData(false)->push_back(zone);
        if (!isFound && !zone->formats.IsFormat(BFG_QR)) return next;

        const bool isSettled = isDecoded || !isFound;
        const int bandRight = AddBand(*zone, isSettled);
        if (!isSettled && !IsInCompositeCode(*zone) && PassesNetwork(*zone)) Publish(zone, barcodeId);
        return std::max(next, bandRight + 1);
    }

    OVRef<LocalizedBarcodeObject> MakeObjectToDecodeAtOnce(const LVX_CodeArea& zone) const {
        OVRef<OVMatrix> transform = mTransform;
        if (IsTurned()) {
            transform = mTransform ? MakeOVRefOfObject<OVMatrix>(*mTransform) : OVTransform::GetIdentityMatrix();
            OVTransform::AddRotateMatToOperateMat(*transform, *mRotation);
        }
        const OVRef<LocalizedBarcodeObject> object = MakeLocatedObject(mZones, zone, mScanned, transform);
        object->immediateDecode = true;
        return object;
    }

    // The barcode, if one was read; it is shown to later modes.
    const DecodeBarcodeObject* DecodeAtOnce(const OVRef<LocalizedBarcodeObject>& object) {
        OVRef<SectionResultUnitBase> decoded;
        DecodeLocatedZoneAtOnce(mZones, object, &decoded);
        return dynamic_cast<const DecodeBarcodeObject*>(object->GetLinkedObject().get());
    }

    bool DecodePostalCode(const LVX_CodeArea& zone) {
        if (!mZones.decoderRecord) return false;
        const OVRef<LocalizedBarcodeObject> object = MakeObjectToDecodeAtOnce(zone);
        const bool isDecoded = DecodeAtOnce(object) != nullptr;
        PublishRegion(*mZones.decoderRecord, object);
        return isDecoded;
    }

    // Reads the rows that the zone was found by. True when nothing more is to do for it.
    bool DecodeRuns(LVX_CodeArea& zone, std::string& barcodeId) {
        constexpr int kSureConfidence = 30;
        if (zone.scanRunLists.empty() || !mZones.decoderRecord) return false;
        OVLog::m_instance.WriteTextLog(1, "1Decode CodeArea %s", zone.ToText().c_str());
        const OVRef<LocalizedBarcodeObject> object = MakeObjectToDecodeAtOnce(zone);
        const DecodeBarcodeObject* barcode = DecodeAtOnce(object);
        if (!barcode) return false;
        PublishRegion(*mZones.decoderRecord, object);
        barcodeId = object->GetLinkedObject()->GetRegionHashId();
        if (barcode->GetConfidence() < kSureConfidence) return false;
        zone.formats.RemoveFormats(BFG_DATABAR);
        if (!HasWantedSize(zone)) return false;
        OVLog::m_instance.WriteTextLog(0, "ScanDirectly decode directly successfully without finding boundary.\n");
        return true;
    }

    bool HasWantedSize(const LVX_CodeArea& zone) const {
        if (!mZones.taskSetting) return true;
        const OVRef<LVX_CodeArea> area = zone.Clone();
        int least = 0, most = 0;
        if (!CheckBarcodeZoneDistanceToBorders(area, *mZones.taskSetting, mScanned->GetCols(), mScanned->GetRows()) ||
            !CheckBarcodeSizeRange(area, *mZones.taskSetting, &least, &most)) {
            return false;
        }
        const int bars = (static_cast<int>(zone.scanRunLists.front().size()) + 1) / 2;
        return least <= 0 || most <= 0 || (bars >= least && bars <= most);
    }

    OVRef<LVX_CodeArea> TurnBack(const LVX_CodeArea& zone) {
        OVRef<LVX_CodeArea> turned = TransformCodeAreaToImage(zone, mBackRotation.get());
        turned->maxiCode.transform.Reset();
        turned->SwapImageSize();
        if (turned->formats.IsFormat(BFG_DATAMATRIX)) {
            std::array<uint8_t, 4>& sides = *mLocator->GetDataMatrixEdgeFlags();
            std::rotate(sides.begin(), sides.begin() + 1, sides.end());
        }
        return turned;
    }

    bool FindBoundary(const OVRef<LVX_CodeArea>& zone) {
        // Its bars are the boundary.
        if (zone->formats.IsFormat(BFG_POSTAL)) return true;
        if (zone->formats.IsFormat(BFG_DATAMATRIX)) {
            FitDataMatrix(*zone);
            return true;
        }
        OVLog::m_instance.WriteTextLog(1, "2Decode CodeArea %s", zone->ToText().c_str());
        uint32_t status = 0;
        const OVRef<OVMatrix> image = mZones.decoderRecord ? mZones.decoderRecord->textureRemovedBinaryImage : nullptr;
        const bool isFound = mZones.DetectCodeBound(MakeOVRefOfObject<LVXCodeAreaUnit>(zone), &status, image);
        OVLog::m_instance.WriteTextLog(1, "3Decode CodeArea %s", zone->ToText().c_str());
        OVLog::m_instance.WriteTextLog(1, "IsFoundBoundary  %d", isFound);
        return isFound;
    }

    void FitDataMatrix(LVX_CodeArea& zone) {
        PixBoundDetectorSet detector(mBinary.get());
        const std::array<uint8_t, 4>& sides = *mLocator->GetDataMatrixEdgeFlags();
        for (int i = 0; i < 4; ++i) {
            OV_LineSegmentEnhanced fitted;
            float innerRatio = 0;
            uint8_t isConfirmed = 0;
            detector.DetectEdge(zone.GetEdges()[i], sides[i], static_cast<int>(zone.moduleSize), fitted, innerRatio,
                                isConfirmed);
            // An edge without length lies outside the image.
            if (fitted.GetStartPoint() != fitted.GetEndPoint()) zone.GetEdges()[i] = fitted;
        }
        zone.InitQuad();
        zone.angle = zone.GetOrientationAngle(360);
    }

    // Later rows don't look there again. Answers the right end of the band in the scanned image.
    int AddBand(const LVX_CodeArea& zone, bool isSettled) {
        const bool isLinear = zone.formats.HasAnyFormat(BFG_LINEAR);
        Region band = BandAround(isLinear && !mIsStacked ? ExtendLinearZoneEnds(*mBinary, zone) : zone.GetVertices());
        if (IsTurned()) band = Turned(band, *mRotation);
        if (!mIsStacked) {
            Regions* linearBands = mLocator->GetLinearBandList();
            (!isSettled && isLinear && linearBands ? *linearBands : mBands).push_back(band);
        }
        return band[3];
    }

    bool IsInCompositeCode(const LVX_CodeArea& zone) const {
        const OVRef<SourceImagePhaseCache> cache =
            mZones.decoderRecord ? GetPhaseCache(*mZones.decoderRecord) : nullptr;
        if (!cache) return false;
        const OVRef<OVRegionImageInfo> region = mZones.decoderRecord->regionObject->GetRegionImageInfo();
        std::vector<OVRef<OVRegionObject>> located;
        GetRegionObjects(cache->GetRegionObjectManager(), ORT_LOCALIZED, located, nullptr, nullptr, nullptr);
        return std::any_of(located.begin(), located.end(), [&](const OVRef<OVRegionObject>& object) {
            const auto* localized = dynamic_cast<const LocalizedBarcodeObject*>(object.get());
            const auto* barcode =
                localized ? dynamic_cast<const DecodeBarcodeObject*>(localized->GetLinkedObject().get()) : nullptr;
            if (!barcode || barcode->payload.format != BF_GS1_COMPOSITE) return false;
            const OV_Quad quad(
                OVTransform::CalOperatePts(GetQuadIn(region.get(), *barcode).GetVertices(), mTransform.get()));
            return quad.CalcPointPositionRelation(zone.GetCentralPoint(), 1) != QPR_OUTSIDE;
        });
    }

    // A localization network, where there is one, confirms zones that bars alone speak for.
    bool PassesNetwork(const LVX_CodeArea& zone) const {
        constexpr int kMayBeMatrixCode = 1;
        const bool isDoubtfulLinear = zone.linearClassificationState == kMayBeMatrixCode;
        const bool isDoubtful =
            (zone.formats.IsFormat(BFG_LINEAR) && isDoubtfulLinear) ||
            (zone.formats.IsFormat(BFG_DATABAR) && !zone.dataBar.confirmed && !zone.dataBar.stacked) ||
            (zone.formats.IsFormat(BFG_LINEAR | BFG_DATABAR) && isDoubtfulLinear && !zone.dataBar.confirmed);
        if (!isDoubtful || !mZones.decoderRecord || !mZones.decoderRecord->dnnModel) return true;
        const LVX_DnnModel& models = *mZones.decoderRecord->dnnModel;
        if (!FindLocalizationModelByFormat(models, BarcodeFormatContainer(BFG_LINEAR)) || !mZones.grayEnhanceStep)
            return true;
        return DnnFilterCodeArea(models, mZones.grayEnhanceStep->GetEntityData(true), zone);
    }

    void Publish(const OVRef<LVX_CodeArea>& zone, const std::string& barcodeId) {
        if (!mZones.decoderRecord) return;
        const OVRef<LocalizedBarcodeObject> object = MakeLocatedObject(mZones, *zone, mBinary, mTransform);
        if (!barcodeId.empty()) object->SetText(barcodeId);
        DecodeAtOnce(object);
        PublishRegion(*mZones.decoderRecord, object);
    }

    DP_CandidateBarcodeZones& mZones;
    const LocalizationModeSetting& mSetting;
    const bool mIsStacked;
    const OVRef<OVMatrix> mBinary;
    OVRef<OVMatrix> mScanned;                  // the same, or a turned copy
    OVRef<OVMatrix> mRotation, mBackRotation;  // to the copy (2 x 3), and back (3 x 3)
    const OVRef<OVMatrix> mTransform;          // region to the binary image
    Regions mBands;                            // found codes, in the scanned image
    OVRef<LVX_BarcodeZoneDirectScanLocator> mLocator;
};

}  // namespace

ScanRowPlan PlanScanRows(int height, int stride) {
    constexpr int kAutomaticBands = 32;
    const bool isAutomatic = stride < 1 || stride >= height;
    ScanRowPlan plan;
    plan.step = isAutomatic ? std::max(height / kAutomaticBands, 1) : stride;
    const int bands = isAutomatic ? kAutomaticBands : std::max(height / stride, 2);
    // Each pass halves the gaps that the passes before have left.
    for (std::vector<int> marks{0, bands}; static_cast<int>(marks.size()) <= bands;) {
        std::vector<int> finer{0};
        for (size_t i = 1; i < marks.size(); ++i) {
            const int middle = (marks[i - 1] + marks[i]) / 2;
            if (middle > marks[i - 1]) {
                plan.rows.push_back(middle * plan.step - 1);
                finer.push_back(middle);
            }
            finer.push_back(marks[i]);
        }
        marks = std::move(finer);
    }
    return plan;
}

void LocalizeByScanDirectly(DP_CandidateBarcodeZones& zones) {
    const OVRef<OVMatrix> binary = GetZoneBinaryImage(zones);
    if (!binary || binary->GetRows() == 0 || binary->GetCols() == 0) return;
    EnsureZoneTransform(zones);
    DirectScanSearch(zones, binary).Run();
}

}  // namespace orvane::lvx
