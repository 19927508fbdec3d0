#pragma once

#include <cstdint>
#include <vector>

#include "localization/shapes/bar_block_group.h"
#include "localization/shapes/zone_locator_base.h"
#include "settings/format_families.h"

namespace orvane::lvx {

// What one row of bars may be.
constexpr uint64_t kLinearBarFormats =
    kLinearFormatMask | BF_GS1_DATABAR_LIMITED | BF_GS1_COMPOSITE | BF_NONSTANDARD_BARCODE | BF_PHARMACODE_ONE_TRACK;

// Makes zones of linear codes, GS1 DataBar, PDF417 and MicroPDF417 from bars that stand side by side.
class LVX1DContourLocator : public LVXBarcodeZoneLocatorBase {
public:
    LVX1DContourLocator(OVContourImg* contourImage, uint64_t formats);

    // Works on the group in place and consumes its blocks. False when the group is no code, or a zone's corners lie
    // nowhere; zones before that one are kept.
    bool Locate(std::vector<OVRef<LVX_CodeArea>>& areas, int seed, BarBlockGroup& group,
                std::vector<uint8_t>& used) const;

    // Codes that stand close together come as one zone. These are the parts between its wide gaps, as they were
    // located; without such a gap the whole zone. Parts of a few bars are left out.
    std::vector<OVRef<LVX_CodeArea>> SplitAtWideGaps(const LVX_CodeArea& area) const;

    // GS1 DataBar has spaces of nine modules, as wide as some gaps between codes. These are the parts that may be such
    // a code between wider gaps; none without such a gap.
    std::vector<OVRef<LVX_CodeArea>> SplitBesideDataBar(const LVX_CodeArea& area) const;

private:
    struct Row;
    struct FewestBars {
        size_t ofLinearCode, ofStackedCode;
    };
    struct White {
        float width;    // pixels
        size_t behind;  // member
    };

    bool KeepLikeBars(BarBlockGroup& group) const;
    bool SuggestsOneRow(BarBlockGroup& group) const;
    float ChooseGapLimit(const BarBlockGroup& group, std::vector<float> gaps) const;
    bool MakeZone(const Row& row, BarBlockGroup& group, std::vector<OVRef<LVX_CodeArea>>& areas) const;
    BarBlockGroup RegroupBars(const std::vector<int>& blocks) const;
    std::vector<OVRef<LVX_CodeArea>> Split(const std::vector<GroupMember>& row, float gap, FewestBars fewest) const;
    std::vector<size_t> FindCodeEnds(const std::vector<GroupMember>& row, std::vector<White> gaps) const;
    static bool LeadsToAddOn(const std::vector<White>& gaps, const std::vector<bool>& isAddOn, size_t gap);
    static size_t FindFirstPair(const std::vector<White>& gaps, size_t first, size_t end);
    float MeasurePaper(const std::vector<GroupMember>& row, const White& gap) const;
    bool MayBeAddOn(const std::vector<GroupMember>& row, size_t first, size_t end) const;
    std::vector<White> MeasureWhites(const std::vector<GroupMember>& row) const;
    float MeasureNarrowBars(const std::vector<GroupMember>& row) const;
    bool FitCrossLines(const Row& row, const std::vector<GroupMember>& members, OV_LineSegmentEnhanced& one,
                       OV_LineSegmentEnhanced& other) const;
    void JudgeStackedCode(const Row& row, const BarBlockGroup& group, const OVRef<LVX_CodeArea>& area) const;
    static bool MayBeMicroPattern(const Row& row, const LVX_CodeArea& area);
    void RemoveUnwantedFormats(const Row& row, const std::vector<GroupMember>& members, LVX_CodeArea& area) const;

    const CodeConnBlock& BlockOf(const GroupMember& member) const { return GetBarBlock(*contourImage, member.index); }
    bool IsBarContourRagged(const CodeConnBlock& block) const;
    static bool AreBarSidesSameDirection(const CodeConnBlock& a, const CodeConnBlock& b);

    bool mWantsLinear, mWantsPdf417, mWantsMicroPdf417, mWantsDataBar;
};

}  // namespace orvane::lvx
