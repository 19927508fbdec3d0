#pragma once

#include <optional>
#include <vector>

#include "localization/locators/lines/dm_line_locator.h"
#include "localization/locators/lines/line_segs_locator_base.h"
#include "localization/locators/patterns/qr_pattern_analysis.h"

namespace orvane::lvx {

// Finds the finder patterns of QR and Micro QR codes by the lines along one of their three nested squares.
class LVXQRLineLocator : public LVXLineSegsLocatorBase, public LVXQRLocatorBase {
public:
    LVXQRLineLocator(OVContourImg* contourImage, OVImgLineSet* lineSet, std::vector<uint8_t>& status, uint64_t formats)
        : LVXBarcodeZoneLocatorBase(contourImage, lineSet),
          LVXLineSegsLocatorBase(contourImage, lineSet, status, formats),
          LVXQRLocatorBase(contourImage) {}

    // The seed is a side, its neighbours the sides beside it. A pattern is appended, and its centre goes to the index
    // unless it belongs to a Micro QR code.
    bool Locate(const SeedNeighbours& neighbours, std::vector<QRPatternInfo>& patterns, OVSpatialIndexOfPolygons& index,
                int seed) const;

private:
    struct Square;
    struct ListedLine;

    bool FrameSquare(const SeedNeighbours& neighbours, Square& square) const;
    bool IdentifySquare(Square& square, int lineCount) const;
    bool HasInkInCentre(const Square& square) const;
    float FindClosingLine(Square& square) const;  // length of the fourth side, 0 without one
    bool WidenToOuterSquare(Square& square) const;
    void FindOuterSideLines(const Square& square, const OVQuadEdges& sides, int found[4]) const;
    std::optional<int> CountLinesInSquare(const Square& square, std::vector<ListedLine>* listed) const;
    int ScoreLines(const Square& square, const std::vector<ListedLine>& listed, QRPatternInfo& pattern) const;
    bool ShowsFinderRuns(const Square& square) const;
};

}  // namespace orvane::lvx
