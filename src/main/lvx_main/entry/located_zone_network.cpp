/*
 * Picks unread zones and gives each picked one a try with the task's deblur models.
 * DecodeLocatedZonesByNetwork fetches the located zones, ZoneChoice::Run walks them in list order,
 * and the chosen ones are decoded one after another until the stop test says enough. The choice
 * rests on the handled flag that sits on the zones themselves: a zone that is picked, or that
 * repeats or belongs to a picked one, gets the flag and is passed over later. Sameness is judged
 * mainly by edges that coincide, so edge numbers and reversed direction matter.
 */
#include "main/lvx_main/entry/located_zone_network.h"

#include <algorithm>
#include <vector>

#include "localization/networks/localization_model.h"
#include "localization/reading/immediate_decoding.h"
#include "localization/reading/network_deblur_decoding.h"
#include "localization/steps/image_sources.h"
#include "localization/steps/mode_helpers.h"
#include "pipeline/code_area_helpers.h"
#include "pipeline/code_area_transform.h"
#include "pipeline/decoded_barcode.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovlog.h"

namespace orvane::lvx {
namespace {

using Zone = OVRef<LocalizedBarcodeObject>;

bool IsLinear(const LVX_CodeArea& area) { return area.formats.HasAnyFormat(BFG_LINEAR); }
bool HaveCommonFormats(const LVX_CodeArea& a, const LVX_CodeArea& b) {
    return a.formats.GetCommonFormats(b.formats) != 0;
}
bool HoldsCentreOf(const LVX_CodeArea& outer, const LVX_CodeArea& inner) {
    return outer.CalcPointPositionRelation(inner.GetCentralPoint(), 1) == QPR_INSIDE;
}

CoincidentEdges MatchEdges(const LVX_CodeArea& a, const LVX_CodeArea& b) {
    constexpr float kModules = 8, kDegrees = 10;
    return CountCoincidentEdges(a, b, kModules, kDegrees);
}

// Gives the number of the same side in the other zone: where the two run in opposite directions,
// edge 0 matches edge 2 and edge 3 matches edge 1.
int OpposingEdge(int edge, bool isReversed) { return isReversed ? (edge + 2) % 4 : edge; }

// Edges of a PDF417 zone and of its fragments that lie on one line.
using EdgeGroup = std::vector<OV_LineSegmentEnhanced>;

// Of the zones that nothing has read, those that are worth a picture made sharper by a network.
class ZoneChoice {
public:
    ZoneChoice(const LVX_CodeAreaDecoder& decoder, std::vector<Zone> zones)
        : mDecoder(decoder), mZones(std::move(zones)) {}

    // Moves the chosen list out, so a ZoneChoice serves for one run.
    std::vector<Zone> Run() {
        for (size_t i = 0; i < mZones.size() && !IsStopped(); ++i) {
            const Zone& zone = mZones[i];
            if (zone->handled || !HasModelForCodeArea(mDecoder, *zone) || IsRead(*zone) ||
                !IsOutsidePublishedBarcodes(mDecoder, *zone)) {
                continue;
            }
            if (RepeatsHandledZone(i)) {
                zone->handled = true;
                continue;
            }
            zone->handled = true;
            if (zone->formats.HasAnyFormat(BFG_PDF417)) {
                mChosen.push_back(JoinPdf417Fragments(i));
            } else if (IsLinear(*zone)) {
                mChosen.push_back(FindLongestFragment(i));
            } else {
                HandleZonesOfSameCode(i);
                mChosen.push_back(zone);
            }
        }
        return std::move(mChosen);
    }

private:
    bool IsStopped() const {
        return mDecoder.sourceImageObject && mDecoder.sourceImageObject->IsCheckPointNeedExit(nullptr, 0);
    }

    // A linked barcode below the trusted confidence of its format does not count as read, so its
    // zone may still get a try.
    bool IsRead(const LocalizedBarcodeObject& zone) const {
        const DecodeBarcodeObject* barcode = GetLinkedBarcode(zone);
        return barcode &&
               barcode->GetConfidence() >= GetTrustedConfidence(*mDecoder.taskSetting, barcode->payload.format);
    }

    bool RepeatsHandledZone(size_t index) const {
        const LocalizedBarcodeObject& zone = *mZones[index];
        const int allEdges = IsLinear(zone) ? 2 : 4;
        bool isConfirmed = false;
        for (size_t i = 0; i < mZones.size() && !IsStopped(); ++i) {
            const LocalizedBarcodeObject& other = *mZones[i];
            if (i == index || !other.handled || !HaveCommonFormats(zone, other)) continue;
            const CoincidentEdges shared = MatchEdges(zone, other);
            if (shared.count == allEdges) return true;
            if (!HoldsCentreOf(other, zone)) continue;
            // Too few shared edges, but the centre lies inside: another zone must back an edge
            // that differs, or this one is a repeat.
            if (!IsLinear(zone)) {
                if (!HasEdgeOfThirdZone(index, i, shared)) return true;
            } else if (!isConfirmed &&
                       FindLocalizationModelByFormat(*mDecoder.dnnModel, BarcodeFormatContainer(BFG_LINEAR))) {
                // The network is asked at most once per call: a no ends the search, and a yes is
                // kept for the other zones around this one.
                if (!IsConfirmedByNetwork(zone)) return true;
                isConfirmed = true;
            }
        }
        return false;
    }

    // A zone inside another one is a code of its own where other zones have the edges that the outer one lacks.
    bool HasEdgeOfThirdZone(size_t index, size_t otherIndex, const CoincidentEdges& shared) const {
        const LocalizedBarcodeObject& zone = *mZones[index];
        for (size_t i = 0; i < mZones.size(); ++i) {
            if (i == index || i == otherIndex || !HaveCommonFormats(*mZones[i], zone)) continue;
            const CoincidentEdges third = MatchEdges(zone, *mZones[i]);
            for (int edge = 0; edge < 4; ++edge) {
                // With edges 0 and 1 shared, a third zone that lies on edge 2 or 3 is enough.
                if (!shared.flags[edge] && third.flags[edge]) return true;
            }
        }
        return false;
    }

    // Looks for an area found by the network with two edges within 4 modules of the zone's, half
    // the distance that MatchEdges allows. Without an image, or with nothing found, the answer is
    // no and the caller drops the zone.
    bool IsConfirmedByNetwork(const LocalizedBarcodeObject& zone) const {
        constexpr float kModules = 4, kDegrees = 10;
        OVRef<LVX_CodeArea> inImage;
        OVRef<OVMatrix> image, transform;
        GetGrayscaleImageForArea(mDecoder, zone, inImage, image, transform);
        std::vector<OVRef<LVX_CodeArea>> found;
        return image && inImage && DnnFilterCodeArea(*mDecoder.dnnModel, image, *inImage, &found) &&
               std::any_of(found.begin(), found.end(), [&](const OVRef<LVX_CodeArea>& code) {
                   return CountCoincidentEdges(*inImage, *code, kModules, kDegrees).count == 2;
               });
    }

    // Looks only forward, since Run has already settled the zones before index. The flag is read
    // right before each visit, so work may set it.
    template <class Work>
    void ForLaterZones(size_t index, const Work& work) const {
        for (size_t i = index + 1; i < mZones.size() && !IsStopped(); ++i) {
            if (!mZones[i]->handled && HaveCommonFormats(*mZones[index], *mZones[i])) work(mZones[i]);
        }
    }

    Zone FindLongestFragment(size_t index) const {
        constexpr float kModules = 3, kDegrees = 3;
        const auto lengthOf = [](const Zone& zone) { return MathUtils::truncate(zone->GetEdges()[0].GetRealLength()); };
        Zone longest = mZones[index];
        ForLaterZones(index, [&](const Zone& fragment) {
            // Any linked object keeps a fragment out here, whatever its confidence; Run judges it
            // when its turn comes. Fragments are compared with the first zone, not with the
            // longest so far.
            if (fragment->GetLinkedObject() ||
                CountCoincidentEdges(*mZones[index], *fragment, kModules, kDegrees).count == 0) {
                return;
            }
            fragment->handled = true;
            // On equal truncated lengths the earlier zone stays.
            if (lengthOf(fragment) > lengthOf(longest)) longest = fragment;
        });
        return longest;
    }

    void HandleZonesOfSameCode(size_t index) const {
        constexpr int kTolerance = 5;
        const LocalizedBarcodeObject& zone = *mZones[index];
        ForLaterZones(index, [&](const Zone& other) {
            if (other->GetLinkedObject()) return;
            // Plain assignment cannot clear a flag, because ForLaterZones passes on unflagged
            // zones only.
            other->handled = IsSameCodeArea(zone, *other, kTolerance, kTolerance, nullptr, true) ||
                             (HoldsCentreOf(zone, *other) && HasNoEdgesOfItsOwn(index, *other));
        });
    }

    // An edge inside the outer zone counts only where as many other zones share it as share the outer edge.
    bool HasNoEdgesOfItsOwn(size_t index, const LocalizedBarcodeObject& inner) const {
        const LocalizedBarcodeObject& outer = *mZones[index];
        const CoincidentEdges shared = MatchEdges(outer, inner);
        int outerVotes[4] = {}, innerVotes[4] = {};
        for (size_t i = index + 1; i < mZones.size(); ++i) {
            const LocalizedBarcodeObject& third = *mZones[i];
            if (&third == &inner || !HaveCommonFormats(third, outer)) continue;
            const CoincidentEdges withOuter = MatchEdges(outer, third), withInner = MatchEdges(inner, third);
            for (int edge = 0; edge < 4; ++edge) {
                outerVotes[edge] += withOuter.flags[edge];
                innerVotes[edge] += withInner.flags[OpposingEdge(edge, shared.isReversed)];
            }
        }
        // Starts from the shared edges and adds each other edge where the outer zone has more
        // votes. With 2 shared and votes of 3 to 1 and 1 to 0 the sum is 4, and the inner zone
        // goes; a tie, even 0 to 0, leaves the sum below 4 and the inner zone stays.
        int common = shared.count;
        for (int edge = 0; edge < 4; ++edge) common += !shared.flags[edge] && innerVotes[edge] < outerVotes[edge];
        return common == 4;
    }

    // Fragments inside a PDF417 zone may know better where its edges are.
    Zone JoinPdf417Fragments(size_t index) const {
        constexpr float kModules = 5, kDegrees = 10, kModulesOfCode = 100;
        const LocalizedBarcodeObject& zone = *mZones[index];
        // A negative module size is replaced by a hundredth of edge 0, so a length of 350 gives
        // 3.5 and a tolerance of 5 * 3.5 = 17.5.
        const float module =
            zone.moduleSize >= 0 ? zone.moduleSize : zone.GetEdges()[0].GetRealLength() / kModulesOfCode;
        std::vector<EdgeGroup> groups[4];
        for (int edge = 0; edge < 4; ++edge) groups[edge] = {{zone.GetEdges()[edge]}};
        ForLaterZones(index, [&](const Zone& fragment) {
            if (IsRead(*fragment) || !HoldsCentreOf(zone, *fragment)) return;
            const CoincidentEdges shared = MatchEdges(zone, *fragment);
            for (int edge = 0; edge < 4; ++edge) {
                const OV_LineSegmentEnhanced& line = fragment->GetEdges()[OpposingEdge(edge, shared.isReversed)];
                auto group = groups[edge].begin();
                // A shared edge joins the first group, which holds the zone's own edge; another
                // looks for a group with a line close to it and opens a new one if there is none.
                if (!shared.flags[edge]) {
                    group = std::find_if(group, groups[edge].end(), [&](const EdgeGroup& known) {
                        return std::any_of(known.begin(), known.end(), [&](const OV_LineSegmentEnhanced& other) {
                            return EdgesCoincide(other, line, kModules * module, kDegrees);
                        });
                    });
                }
                // The returned iterator replaces the old one, which growth of the vector can
                // invalidate.
                if (group == groups[edge].end()) group = groups[edge].emplace(group);
                group->push_back(line);
            }
            fragment->handled = true;
        });

        // A copy takes the new edges; the zone in the list keeps its own for later comparisons.
        const Zone joined = MakeOVRefOfObject<LocalizedBarcodeObject>(zone);
        for (int edge = 0; edge < 4; ++edge) {
            // The group with the most lines wins and gives its first line. max_element returns the
            // first of equals, so the zone's own edge yields only to a larger group, such as 2
            // lines against 1.
            joined->GetEdges()[edge] =
                std::max_element(groups[edge].begin(), groups[edge].end(), [](const EdgeGroup& a, const EdgeGroup& b) {
                    return a.size() < b.size();
                })->front();
        }
        joined->InitQuad();
        return joined;
    }

    const LVX_CodeAreaDecoder& mDecoder;
    const std::vector<Zone> mZones;
    std::vector<Zone> mChosen;
};

}  // namespace

void DecodeLocatedZonesByNetwork(OVSectionProcessorBase& processor, LVX_CodeAreaDecoder& decoder,
                                 SectionOutputStruct* output) {
    if (!decoder.dnnModel || decoder.dnnModel->deblurModels.empty() || !decoder.nextSectionProcessor) return;
    const PublicationNames own = GetPublicationNames(decoder);
    const std::vector<Zone> zones =
        ZoneChoice(decoder, GetLocatedBarcodes(decoder, own.targetRoi.c_str(), own.task.c_str(), own.unit.c_str()))
            .Run();
    for (size_t i = 0; i < zones.size(); ++i) {
        decoder.grayscaleTransformationMode = zones[i]->grayscaleTransformationMode;
        Zone tried;
        OVRef<SectionResultUnitBase> decoded;
        DnnDeblurDecodeArea(decoder, tried, zones[i], &decoded);
        if (AllowLogging(9, LOG_MODE_TEXT)) {
            OVLog::m_instance.WriteTextLog(9, "try dnn decode 1d, id %d, %s, conf %d, decodeSuccess %d",
                                           static_cast<int>(i), zones[i]->ToText().c_str(),
                                           zones[i]->formats.GetConfidence(BFG_LINEAR),
                                           tried && tried->GetLinkedObject() ? 1 : 0);
        }
        // Asked after each attempt with a count of 1: with StopWhenEnoughResults as the test and
        // no expected count in the task, one barcode that counts ends the loop.
        if (processor.GetStopTest() && processor.GetStopTest()(output, decoder.taskSetting, 1)) return;
    }
}

}  // namespace orvane::lvx
