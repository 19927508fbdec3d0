#pragma once

#include <cfloat>
#include <utility>
#include <vector>

#include "localization/shapes/bar_block_group.h"
#include "pipeline/code_area.h"
#include "platform/base/ovlinesegment.h"
#include "platform/base/ovobjectbase.h"
#include "platform/base/ovref.h"
#include "platform/imaging/code_conn_block.h"
#include "platform/imaging/contour_image.h"
#include "platform/imaging/contour_line.h"
#include "platform/imaging/image_line_set.h"
#include "platform/imaging/probe_line.h"

namespace orvane::lvx {

// Neighbouring bars of a group, or their edges.
struct BarRun {
    OV_LineSegmentEnhanced LineOf(int member) const;
    float LengthOf(int member) const;

    const std::vector<GroupMember>& members;
    int first, last;
    const std::vector<OV_ContourLine>* contourLines = nullptr;  // that the members name; null: they name blocks
    const std::vector<CodeConnBlock>* blocks = nullptr;
    OVPoint_<int> sidePoint = {};  // a block's line is its side as seen from there
};

// The bars at one side of a zone that may be the start or stop pattern of a stacked code.
struct PatternSide {
    int count = 0;
    int microCount = 0;                            // as ragged as the bars of MicroPDF417
    const CodeConnBlock* innermost = nullptr;      // may be null
    const OV_LineSegmentEnhanced* edge = nullptr;  // of the zone; may be null
};

// What every zone locator reads, and the judgements that the linear ones share.
class LVXBarcodeZoneLocatorBase : public OVObjectBase {
public:
    LVXBarcodeZoneLocatorBase(OVContourImg* contourImage, OVImgLineSet* lineSet);

    // Splits a row of bars at wide gaps into clusters {first, last}, the main one first. A member's offset is the gap
    // to the next one, FLT_MAX for the last. Answers the cluster that holds the member named by key, or -1.
    static int LocatorGroupLines(const std::vector<GroupMember>& members, std::vector<std::pair<int, int>>& clusters,
                                 int key, float gapThreshold, bool blockMembers);

    // Axis of a run of bars through the middles of its outer lines, or of the outer ones of typical length.
    static void LocatorBuildQuadLines(OV_LineSegment& axis, const OV_LineSegmentEnhanced& firstLine,
                                      const OV_LineSegmentEnhanced& lastLine, const BarRun& run);

    // Puts the end edges of a linear zone on the ends of its shorter outer bar, parallel to the reference line.
    static void LocatorRotateLines(const OV_LineSegmentEnhanced& mainLine, OV_LineSegmentEnhanced& endLineA,
                                   OV_LineSegmentEnhanced& endLineB, const OV_LineSegmentEnhanced& sideLineP,
                                   const OV_LineSegmentEnhanced& sideLineQ,
                                   const OV_LineSegmentEnhanced& referenceLine);

    // PDF417 or MicroPDF417, from the bars matched at the start and stop side. Writes groups, confidences and the
    // PDF417 record, with module widths in place of codeword widths.
    static void LocatorLineDistances(const PatternSide& start, const PatternSide& stop, LVX_CodeArea& area);

    OVContourImg* contourImage;  // borrowed, may be null
    OVImgLineSet* lineSet;       // borrowed, may be null
    const std::vector<OV_ContourLine>* lines;
    const std::vector<ContourChain>* lineLinks;
};

// Whether a line of the locator's line set follows its contour closely; -1 derives the limits from its length.
bool LineCountsBelowThresholds(const LVXBarcodeZoneLocatorBase& locator, int line, int threshold, int threshold2);

}  // namespace orvane::lvx
