#pragma once

#include <vector>

#include "localization/locators/lines/line_segs_locator_base.h"
#include "localization/locators/scans/stacked_columns.h"

namespace orvane::lvx {

// Between two lines that look in different ways.
struct WideGap {
    float width;
    int firstLine, secondLine;
};

// Makes zones for linear codes, GS1 DataBar, PDF417 and MicroPDF417 of parallel bar edges.
class LVX1DLineLocator : public LVXLineSegsLocatorBase {
public:
    LVX1DLineLocator(OVContourImg* contourImage, OVImgLineSet* lineSet, std::vector<uint8_t>& status, uint64_t formats);

    // True when at least one zone was appended. The group is sorted; `toleratesHoles` lets spaces pass that are
    // holes in ink, as in codes without paper above and below the bars.
    bool Locate(std::vector<OVRef<LVX_CodeArea>>& areas, ParallelLineGroup& group, const std::vector<WideGap>& gaps,
                int seed, int level, bool toleratesHoles);

private:
    struct Run;
    using Areas = std::vector<OVRef<LVX_CodeArea>>;
    enum class Outcome { kNoZone, kZone, kEnd };  // the last ends the whole search

    bool IsEvenlyStriped(const std::vector<GroupMember>& members) const;
    bool FindEnds(Run& run, const std::vector<GroupMember>& members) const;
    Outcome MakeZone(Areas& areas, const ParallelLineGroup& group, const std::vector<WideGap>& gaps, const Run& run,
                     int seed, bool toleratesHoles);
    bool FindCorners(const ParallelLineGroup& group, const Run& run, int seed, OVQuadPoints& corners) const;
    void DescribeStackedCode(const OVRef<LVX_CodeArea>& area, const std::vector<GroupMember>& members, const Run& run,
                             bool isReversed) const;
    bool AreHolesOfManyContours(const std::vector<GroupMember>& members) const;
    void RemoveUnwantedFormats(BarcodeFormatContainer& formats) const;
    void DrawZone(const LVX_CodeArea& area);
    void MarkExamined(const std::vector<GroupMember>& members, int first, int last) const;

    // Short groups and small zones.
    void LocateMicroPdf417FromShortGroup(Areas& areas, std::vector<GroupMember>& members, int seed, int level) const;
    bool HasModulesBetween(int lineA, int lineB, int seed, int level, float tolerance, bool isWidePair) const;
    bool IsZoneCoveredByBlobs(const LVX_CodeArea& area, const std::vector<WideGap>& gaps) const;

    const bool mWantsPdf417, mWantsMicroPdf417, mWantsDataBar;
    OVRef<OVMatrix> mDebugImage;  // holds the zones drawn so far
};

}  // namespace orvane::lvx
