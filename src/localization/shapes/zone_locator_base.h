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

// What every zone locator reads, and the judgements that the linear ones share.
class LVXBarcodeZoneLocatorBase : public OVObjectBase {
public:
    LVXBarcodeZoneLocatorBase(OVContourImg* contourImage, OVImgLineSet* lineSet);

    // Splits a row of bars at wide gaps into clusters {first, last}, the main one first. A member's offset is the gap
    // to the next one, FLT_MAX for the last. Answers the cluster that holds the member named by key, or -1.
    static int LocatorGroupLines(const std::vector<GroupMember>& members, std::vector<std::pair<int, int>>& clusters,
                                 int key, float gapThreshold, bool blockMembers);

    // Axis of a bar group through the middles of its outer members, or of the outer ones of typical length. Members
    // name contour lines, or blocks whose side lines are taken as seen from sidePoint.
    static void LocatorBuildQuadLines(OV_LineSegment& axis, const OV_LineSegmentEnhanced& firstLine,
                                      const OV_LineSegmentEnhanced& lastLine, const std::vector<GroupMember>& members,
                                      int first, int last, const std::vector<OV_ContourLine>* contourLines,
                                      bool lineMembers, const OVPoint_<int>* sidePoint,
                                      const std::vector<CodeConnBlock>* blocks);

    // Puts the end edges of a linear zone on the ends of its shorter outer bar, parallel to the reference line.
    static void LocatorRotateLines(const OV_LineSegmentEnhanced& mainLine, OV_LineSegmentEnhanced& endLineA,
                                   OV_LineSegmentEnhanced& endLineB, const OV_LineSegmentEnhanced& sideLineP,
                                   const OV_LineSegmentEnhanced& sideLineQ,
                                   const OV_LineSegmentEnhanced& referenceLine);

    // PDF417 or MicroPDF417, from the bars matched at the start and stop side. Writes groups, confidences and the
    // PDF417 record, with module widths in place of codeword widths. Blocks and lines may be null.
    static void LocatorLineDistances(const CodeConnBlock* startBlock, const CodeConnBlock* stopBlock,
                                     const OVRef<LVX_CodeArea>& area, const OV_LineSegmentEnhanced* startLine,
                                     const OV_LineSegmentEnhanced* stopLine, int startCount, int stopCount,
                                     int microStartCount, int microStopCount);

    OVContourImg* contourImage;  // borrowed, may be null
    OVImgLineSet* lineSet;       // borrowed, may be null
    const std::vector<OV_ContourLine>* lines;
    const std::vector<ContourChain>* lineLinks;
};

// Whether a line of the locator's line set follows its contour closely; -1 derives the limits from its length.
bool LineCountsBelowThresholds(const LVXBarcodeZoneLocatorBase& locator, int line, int threshold, int threshold2);

}  // namespace orvane::lvx
