/*
 * Decodes a located zone at once, one try per format group, unless barcodes found earlier make
 * that needless. DecodeLocatedBarcode gets its tries from ListFormatGroupTries, which first
 * screens the zone against those in the phase cache. Each try works on a copy, which goes through
 * NetworkRoad and the deblurring network if a model fits, and otherwise, or if that reads nothing,
 * through HandOverLocatedArea. The first linked barcode ends the tries and is written back to the
 * object. The handled marks on the shared zones keep the same place from being sent to the network
 * again and again.
 */
#include "localization/reading/immediate_decoding.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "localization/networks/localization_model.h"
#include "localization/reading/area_admission.h"
#include "localization/reading/network_deblur_decoding.h"
#include "localization/steps/image_sources.h"
#include "localization/steps/mode_helpers.h"
#include "main/lvx_barcodezoneformatdetection/edges/code_area_edge_set.h"
#include "pipeline/code_area_helpers.h"
#include "pipeline/code_area_transform.h"
#include "pipeline/decoded_barcode.h"
#include "pipeline/region_comparison.h"
#include "settings/format_families.h"
#include "settings/mode_values.h"
#include "settings/model_wrappers.h"

namespace orvane::lvx {
namespace {

constexpr int kTolerance = 5;  // pixels between the corners of repeated zones
constexpr uint32_t kLinearAndDataBar = BFG_LINEAR | BFG_DATABAR;

OVRef<OVRegionImageInfo> GetRegionImage(const LVX_CodeAreaDecoder& decoder) {
    return decoder.regionObject ? decoder.regionObject->GetRegionImageInfo() : nullptr;
}

}  // namespace

// Null when nothing is linked, and also when the linked object isn't a decoded barcode.
const DecodeBarcodeObject* GetLinkedBarcode(const LocalizedBarcodeObject& object) {
    return dynamic_cast<const DecodeBarcodeObject*>(object.GetLinkedObject().get());
}

std::vector<OVRef<LocalizedBarcodeObject>> GetLocatedBarcodes(const LVX_CodeAreaDecoder& decoder, const char* roi,
                                                              const char* task, const char* unit) {
    std::vector<OVRef<LocalizedBarcodeObject>> located;
    const OVRef<SourceImagePhaseCache> cache = GetPhaseCache(decoder);
    if (!cache) return located;
    const OVRef<OVRegionImageInfo> regionImage = GetRegionImage(decoder);
    std::vector<OVRef<OVRegionObject>> regions;
    GetRegionObjects(cache->GetRegionObjectManager(), ORT_LOCALIZED, regions, roi, task, unit);
    for (const OVRef<OVRegionObject>& region : regions) {
        const auto object = OVRefCast<LocalizedBarcodeObject>(region);
        // Corners are compared directly later on, so zones in the coordinates of another region
        // image are left out.
        if (object && HasCoordinatesOf(regionImage.get(), *object)) located.push_back(object);
    }
    return located;
}

namespace {

bool Touches(const OV_Quad& quad, const OVPoint_<int>& point) {
    return quad.CalcPointPositionRelation(point, 1) != QPR_OUTSIDE;
}

// Whether the edges of a linear zone lie on those of another one, whichever way it runs.
bool HasEdgesOnThoseOf(const LocalizedBarcodeObject& object, const LVX_CodeArea& other) {
    constexpr int kMostTurn = 4;
    constexpr float kAcrossBars = 5.0f, kModulesAlongCode = 100.0f;
    const OVQuadEdges& edges = object.GetEdges();
    float moduleSize = static_cast<float>(object.GetModuleSize());
    // A negative module size means unknown. The code is then taken as 100 modules long, so edges
    // of 300 and 320 pixels give 3.1.
    if (moduleSize < 0) moduleSize = (edges[2].GetRealLength() + edges[0].GetRealLength()) * 0.5f / kModulesAlongCode;
    for (int i = 0; i < 4; ++i) {
        // With a module of 3, edges 0 and 2 have to lie within 15 pixels of the other zone's,
        // edges 1 and 3 within 5. The opposite edge is tried as well, so a zone turned by half a
        // circle still matches.
        const float tolerance = i % 2 == 1 ? kAcrossBars : kAcrossBars * moduleSize;
        const auto liesOn = [&](const OV_LineSegmentEnhanced& edge) {
            return edges[i].CalcAngleBetweenLines(edge, 90) < kMostTurn &&
                   std::abs(edge.CalcDistanceToPoint(edges[i].GetMidPoint())) < tolerance;
        };
        if (!liesOn(other.GetEdges()[i]) && !liesOn(other.GetEdges()[(i + 2) % 4])) return false;
    }
    return true;
}

// Whether the object is a lower band of bars that a plainly linear zone holds from end to end. Few bars are often cut
// in the wrong place, and the band may be the better cut.
bool IsBandOfBars(const LocalizedBarcodeObject& object, const LVX_CodeArea& zone) {
    constexpr int kMostOfShortCode = 35;  // runs
    if (zone.linearClassificationState != LCS_EXCLUDES_MATRIX_CODES || zone.linearRunCount <= kMostOfShortCode) {
        return false;
    }
    const OVQuadPoints& corners = object.GetVertices();
    const auto holds = [&](const OVPoint_<int>& corner) {
        return zone.CalcPointPositionRelation(corner, kTolerance) != QPR_OUTSIDE;
    };
    const auto endsAt = [&](int edge) {
        return std::count_if(corners.begin(), corners.end(), [&](const OVPoint_<int>& corner) {
                   return std::abs(zone.GetEdges()[edge].CalcDistanceToPoint(corner)) < kTolerance;
               }) == 2;
    };
    // The direction state tells which pair of edges, 0 and 2 or 1 and 3, forms the ends of the
    // code. Exactly two corners of the band have to lie near each end, which makes it reach from
    // end to end.
    const int firstEnd = zone.directionState == RD_ALONG_SECOND_EDGE ? 0 : 1;
    return std::all_of(corners.begin(), corners.end(), holds) && endsAt(firstEnd) && endsAt((firstEnd + 2) % 4);
}

class Screening {
public:
    Screening(const LVX_CodeAreaDecoder& decoder, const LocalizedBarcodeObject& object)
        : mDecoder(decoder), mObject(object), mCentre(object.GetCentralPoint()) {
        // Where add-ons are read, a decoded EAN or UPC must not suppress its surroundings, since
        // the add-on stands right beside it; FindRelation uses this.
        mReadsAddOns = decoder.taskSetting->FindFormatSpecification(kEanUpcFormats)->enableAddOnCode > 0;
    }

    ZoneScreening Run() {
        for (const OVRef<LocalizedBarcodeObject>& other : GetLocatedBarcodes(mDecoder, nullptr, nullptr, nullptr)) {
            const Relation relation = FindRelation(*other);
            if (relation == Relation::kCovered) {
                mResult.isDone = true;
            } else if (relation == Relation::kSamePlace) {
                // A fast-scan zone isn't compared with repeats. The first one at the same place
                // ends the screening with an empty result, so the zone is still tried.
                if (mObject.localizationMode == LM_ONED_FAST_SCAN) break;
                CompareWith(*other);
            }
            if (mResult.isDone) break;
        }
        return mResult;
    }

private:
    enum class Relation { kNone, kSamePlace, kCovered };

    // Codes that lie within others' reach, and doubtful reads, cover nothing.
    Relation FindRelation(const LocalizedBarcodeObject& other) const {
        constexpr uint64_t kExactFormats[] = {BF_PATCHCODE, BF_TWO_DIGIT_ADD_ON, BF_FIVE_DIGIT_ADD_ON};
        constexpr float kLeastArea = 20;
        const DecodeBarcodeObject* barcode = GetLinkedBarcode(other);
        if (!barcode) {
            return other.grayscaleTransformationMode == mObject.grayscaleTransformationMode ? Relation::kSamePlace
                                                                                            : Relation::kNone;
        }
        const uint64_t format = barcode->payload.format;
        if (mReadsAddOns && (format & kEanUpcFormats)) return Relation::kNone;
        const bool isExact =
            std::find(std::begin(kExactFormats), std::end(kExactFormats), format) != std::end(kExactFormats);
        // Such barcodes don't rule out what they cover, but repeats of their zone are still
        // compared by corners. Confidence works in two steps: up to kLeastTrustedConfidence the
        // barcode counts as a possible repeat, and from there to the trusted level of its format
        // it has no relation to the zone.
        if (isExact || (format & BF_PHARMACODE) || barcode->GetConfidence() <= kLeastTrustedConfidence ||
            mObject.decodedRegionId == const_cast<DecodeBarcodeObject*>(barcode)->GetRegionHashId()) {
            return Relation::kSamePlace;
        }
        if (barcode->GetArea() < kLeastArea ||
            barcode->GetConfidence() < GetTrustedConfidence(*mDecoder.taskSetting, format)) {
            return Relation::kNone;
        }
        return Covers(other, *barcode) ? Relation::kCovered : Relation::kNone;
    }

    // The zone of a barcode may reach over its neighbours, and its corners beyond the zone. A small barcode in a large
    // zone leaves room for others.
    bool Covers(const LocalizedBarcodeObject& zone, const DecodeBarcodeObject& barcode) const {
        // For the second case half the area is enough: a barcode of 600 square pixels covers a
        // zone of 1200, not one of 1300.
        return (Touches(zone, mCentre) && Touches(barcode, mCentre)) ||
               (Touches(mObject, barcode.GetCentralPoint()) && 2 * barcode.GetArea() >= mObject.GetArea());
    }

    void CompareWith(const LocalizedBarcodeObject& other) {
        if (!Touches(other, mCentre)) return;
        bool isExact = false;
        if (!IsSameCodeArea(other, mObject, kTolerance, kTolerance, &isExact, true) &&
            !(mObject.formats.HasAnyFormat(BFG_LINEAR) &&
              (HasEdgesOnThoseOf(mObject, other) || IsBandOfBars(mObject, other)))) {
            return;
        }
        const bool hasSameGroups = other.formats.IsFormat(mObject.formats.groups);
        mSameZones += hasSameGroups;
        // An exact repeat with the same groups ends the screening at once, an inexact one needs a
        // second. Otherwise the repeat lends its crop margin and its groups to the tries.
        if ((isExact && hasSameGroups) || mSameZones > 1) {
            mResult.isDone = true;
            return;
        }
        mResult.cropMargin = std::max(mResult.cropMargin, other.cropMargin);
        mResult.duplicateGroups |= other.formats.groups;
        if (other.locatedImage == mObject.locatedImage) mResult.sameImageGroups |= other.formats.groups;
    }

    const LVX_CodeAreaDecoder& mDecoder;
    const LocalizedBarcodeObject& mObject;
    const OVPoint_<int> mCentre;
    bool mReadsAddOns;
    int mSameZones = 0;
    ZoneScreening mResult;
};

// Of zones that were located again and again, and never read, the best one is read once from a picture that a network
// has made sharper.
class NetworkRoad {
public:
    // Keeps a reference to the caller's pointer, which must outlive this object. The decoder must
    // have a network model; Decode makes sure of that first.
    NetworkRoad(const LVX_CodeAreaDecoder& decoder, const OVRef<LocalizedBarcodeObject>& zone)
        : mDecoder(decoder), mZone(zone) {}

    // Empty when there is nothing to choose. The zones that took part are marked as handled.
    OVRef<LocalizedBarcodeObject> ChooseZone() {
        const PublicationNames own = GetPublicationNames(mDecoder);
        mOthers = GetLocatedBarcodes(mDecoder, own.targetRoi.c_str(), own.task.c_str(), own.unit.c_str());
        return mZone->formats.HasAnyFormat(BFG_LINEAR) ? ChooseLinearZone() : ChooseLargerZone();
    }

private:
    OVRef<LocalizedBarcodeObject> ChooseLargerZone() {
        for (const OVRef<LocalizedBarcodeObject>& other : mOthers) {
            // The first matching zone decides. If it was handled before, this one is marked too
            // but nothing is chosen. With equal areas the other one wins.
            if (!IsSameCodeArea(*mZone, *other, kTolerance, kTolerance, nullptr, true)) continue;
            mZone->handled = true;
            if (other->handled) return {};
            other->handled = true;
            return mZone->GetArea() > other->GetArea() ? mZone : other;
        }
        return {};
    }

    int CountSharedEdges(const LVX_CodeArea& a, const LVX_CodeArea& b) const {
        constexpr float kModules = 3.0f, kDegrees = 3.0f;
        return CountCoincidentEdges(a, b, kModules, kDegrees).count;
    }

    OVRef<LocalizedBarcodeObject> ChooseLinearZone() {
        OVRef<LocalizedBarcodeObject> sharesBothEdges, sharesOneEdge;
        for (const OVRef<LocalizedBarcodeObject>& other : mOthers) {
            const int sharedEdges = CountSharedEdges(*mZone, *other);
            // A zone already handled that shares two edges stops the search and marks this one,
            // but a partner found before it still counts.
            if (other->handled) {
                if (sharedEdges != 2) continue;
                mZone->handled = true;
                break;
            }
            const DecodeBarcodeObject* barcode = GetLinkedBarcode(*other);
            const bool isRead = barcode && barcode->GetConfidence() >=
                                               GetTrustedConfidence(*mDecoder.taskSetting, barcode->payload.format);
            if (isRead || !other->formats.HasAnyFormat(BFG_LINEAR)) continue;
            // The last match of each kind stays. One shared edge alone chooses nothing; it brings
            // in the network to settle between three zones.
            if (sharedEdges == 2) sharesBothEdges = other;
            if (sharedEdges == 1) sharesOneEdge = other;
        }
        if (!sharesBothEdges) return {};
        mZone->handled = sharesBothEdges->handled = true;
        if (sharesOneEdge) {
            if (const auto confirmed = ChooseByNetwork({mZone, sharesBothEdges, sharesOneEdge})) return confirmed;
        }
        // Without a verdict from the network the zone with the longer edge 1 is chosen, and a tie
        // goes to the other one.
        return mZone->GetEdges()[1].GetRealLength() > sharesBothEdges->GetEdges()[1].GetRealLength() ? mZone
                                                                                                     : sharesBothEdges;
    }

    // The zone that has the long edges of a code which the localization network finds.
    OVRef<LocalizedBarcodeObject> ChooseByNetwork(const std::vector<OVRef<LocalizedBarcodeObject>>& zones) const {
        if (!FindLocalizationModelByFormat(*mDecoder.dnnModel, BarcodeFormatContainer(BFG_LINEAR))) return {};
        // The zones are mapped into the picture made for the one with the longest edge 0, so a
        // single run of the network serves them all. The first zone whose two edges match a found
        // code wins, in the order that the caller gave.
        const auto widest = std::max_element(zones.begin(), zones.end(), [](const auto& a, const auto& b) {
            return a->GetEdges()[0].GetRealLength() < b->GetEdges()[0].GetRealLength();
        });
        OVRef<LVX_CodeArea> inImage;
        OVRef<OVMatrix> image, transform;
        GetGrayscaleImageForArea(mDecoder, **widest, inImage, image, transform);
        if (!image) return {};
        std::vector<OVRef<LVX_CodeArea>> found;
        DnnFilterCodeArea(*mDecoder.dnnModel, image, *inImage, &found);
        for (const OVRef<LocalizedBarcodeObject>& zone : zones) {
            const OVRef<LVX_CodeArea> mapped = TransformCodeAreaToImage(*zone, transform.get());
            if (mapped && std::any_of(found.begin(), found.end(),
                                      [&](const auto& code) { return CountSharedEdges(*mapped, *code) == 2; })) {
                zone->handled = true;
                return zone;
            }
        }
        return {};
    }

    const LVX_CodeAreaDecoder& mDecoder;
    const OVRef<LocalizedBarcodeObject>& mZone;
    std::vector<OVRef<LocalizedBarcodeObject>> mOthers;
};

OVRef<LocalizedBarcodeObject> CopyForTry(const LocalizedBarcodeObject& object, const FormatGroupTry& attempt) {
    const auto copy = MakeOVRefOfObject<LocalizedBarcodeObject>(object);
    uint64_t formats = 0;
    // Taken from the object's full set of groups, not from the single one of this try. A result of
    // zero leaves possibleFormats as it was.
    GroupMaskToPublicFormats(object.formats, &formats);
    if (formats != 0) copy->possibleFormats = formats;
    copy->formats.groups = attempt.group;
    if (attempt.isDuplicate) {
        copy->duplicateState = attempt.isOtherImage ? DUS_ON_OTHER_IMAGE : DUS_ON_SAME_IMAGE;
        copy->cropMargin = attempt.cropMargin;
    }
    if (attempt.group & (BFG_DATAMATRIX | BFG_QR)) CodeAreaEdgeSet(copy.get()).NormalizeVertexOrder();
    return copy;
}

// The zone as the attempt left it; it links its barcode, if it was read.
OVRef<LocalizedBarcodeObject> Decode(LVX_CodeAreaDecoder& decoder, const OVRef<LocalizedBarcodeObject>& zone,
                                     OVRef<SectionResultUnitBase>* unit, bool& isHandled) {
    if (!zone->deblurredArea && decoder.dnnModel && FindModelByFormat(*decoder.dnnModel, zone->formats)) {
        const OVRef<LocalizedBarcodeObject> chosen = NetworkRoad(decoder, zone).ChooseZone();
        // Once set, this stays set over the tries of one object. It is also set when ChooseZone
        // marked the zone but chose none.
        isHandled = isHandled || chosen || zone->handled;
        if (chosen) {
            OVRef<LocalizedBarcodeObject> result;
            DnnDeblurDecodeArea(decoder, result, chosen, unit);
            // A sharpened picture that gave no barcode falls through, and the zone itself takes
            // the ordinary way.
            if (result && result->GetLinkedObject()) return result;
        }
    }
    HandOverLocatedArea(decoder, zone, GetPhaseCache(decoder), unit);
    return zone;
}

}  // namespace

ZoneScreening ScreenAgainstLocatedBarcodes(const LVX_CodeAreaDecoder& decoder, const LocalizedBarcodeObject& object) {
    return Screening(decoder, object).Run();
}

std::vector<FormatGroupTry> ListFormatGroupTries(const LVX_CodeAreaDecoder& decoder, LocalizedBarcodeObject& object) {
    const ZoneScreening screening = ScreenAgainstLocatedBarcodes(decoder, object);
    std::vector<FormatGroupTry> tries;
    if (screening.isDone) return tries;

    const auto add = [&](uint32_t group) {
        // The flags are filled in when the screening met repeats. If linear groups were repeated
        // on another image, the linear try becomes a duplicate with the collected margin, while a
        // QR try isn't one, and CopyForTry then ignores its other two values.
        FormatGroupTry attempt{group};
        if (screening.duplicateGroups != 0) {
            attempt.isDuplicate = (group & screening.duplicateGroups) != 0;
            attempt.isOtherImage = (group & screening.sameImageGroups) == 0;
            attempt.cropMargin = screening.cropMargin;
        }
        tries.push_back(attempt);
    };
    const auto addIfPossible = [&](uint32_t group) {
        if (object.formats.HasAnyFormat(group)) add(group);
    };
    static constexpr uint32_t kBeforeLinear[] = {BFG_POSTAL, BFG_PDF417};
    static constexpr uint32_t kBehindLinear[] = {BFG_MICRO_PDF417, BFG_DATAMATRIX, BFG_QR,     BFG_AZTEC,
                                                 BFG_MAXICODE,     BFG_MICRO_QR,   BFG_DOTCODE};
    static_assert((GroupsIn(kBeforeLinear) | kLinearAndDataBar | GroupsIn(kBehindLinear)) == kAllGroups,
                  "zones of the missing group would never be decoded");
    for (uint32_t group : kBeforeLinear) addIfPossible(group);
    const uint32_t linearGroups = object.formats.groups & kLinearAndDataBar;
    // Both groups go into one try. The stacked mark is cleared on the caller's object, so the
    // copies made for the tries start without it.
    if (linearGroups == kLinearAndDataBar) object.dataBar.stacked = false;
    // Where a matrix code is as likely, the linear decoders come last.
    const bool isLinearLast = linearGroups == BFG_LINEAR && object.linearClassificationState == LCS_MAY_BE_MATRIX_CODE;
    // Linear and QR together give linear first; if the runs may also be those of a matrix code, QR
    // comes first. A DataBar group beside the linear one rules out the late place.
    if (linearGroups != 0 && !isLinearLast) add(linearGroups);
    for (uint32_t group : kBehindLinear) addIfPossible(group);
    if (isLinearLast) add(linearGroups);
    return tries;
}

void DecodeLocatedBarcode(LVX_CodeAreaDecoder& decoder, OVRef<LocalizedBarcodeObject> object,
                          OVRef<SectionResultUnitBase>* unit) {
    // Without a next section, which the handover needs, or with a zone that isn't convex, nothing
    // is tried and the object stays as it is.
    if (!decoder.nextSectionProcessor || !object->IsConvex()) return;
    bool isHandled = object->handled;
    for (const FormatGroupTry& attempt : ListFormatGroupTries(decoder, *object)) {
        // Each try gets a fresh copy of the object, which carries over a crop margin that an
        // earlier try enlarged. The handled mark is written after the loop, so it doesn't reach
        // the later copies.
        const OVRef<LocalizedBarcodeObject> zone = Decode(decoder, CopyForTry(*object, attempt), unit, isHandled);
        if (object->localizationMode == LM_ONED_FAST_SCAN && zone->linearClassificationState == LCS_NOT_CLASSIFIED) {
            object->linearClassificationState = LCS_NOT_CLASSIFIED;
        }
        object->cropMargin = std::max(object->cropMargin, zone->cropMargin);
        // The first barcode ends the tries, and the object takes over the formats of the zone that
        // was read.
        if (!zone->GetLinkedObject()) continue;
        object->SetLinkedObject(zone->GetLinkedObject());
        object->formats = zone->formats;
        break;
    }
    object->handled = isHandled;
}

bool IsOutsidePublishedBarcodes(const LVX_CodeAreaDecoder& decoder, const LVX_CodeArea& area) {
    ZoneReader* const reader = decoder.nextSectionProcessor;
    const OVRef<SourceImagePhaseCache> cache = reader ? GetPhaseCache(decoder) : nullptr;
    // Without a reader or a cache there is nothing to compare with, so the area counts as outside.
    return !cache || reader->NeedDecodeZone(cache, area, GetRegionImage(decoder), decoder.sectionOutput);
}

}  // namespace orvane::lvx
