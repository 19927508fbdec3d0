#pragma once

#include <deque>
#include <optional>
#include <vector>

#include "localization/locators/lines/dm_line_locator.h"
#include "localization/locators/lines/one_d_line_locator.h"
#include "localization/locators/lines/qr_line_locator.h"
#include "pipeline/barcode_size_settings.h"

namespace orvane::lvx {

// Walks all contour lines of an image, the long ones first, and has each tried as what its neighbours make it look
// like: the edge of a bar, a side of a QR finder pattern or an arm of a DataMatrix code.
class LVXBarcodeZoneLineLocator : public LVXLineSegsLocatorBase {
public:
    LVXBarcodeZoneLineLocator(OVContourImg* contourImage, OVImgLineSet* lineSet, std::vector<uint8_t>& status,
                              uint64_t formats, const BarcodeSizeSettings* sizeSettings);

    // Appends the zones, the largest first. The index serves as working space: image size, exponent 4.
    void IterateLinesToAssembleCode(std::vector<OVRef<LVX_CodeArea>>& areas, OVSpatialIndexOfPolygons& polygonIndex,
                                    bool toleratesHoles);

private:
    using Areas = std::vector<OVRef<LVX_CodeArea>>;

    uint8_t ClassifySeedLine(int seed, SeedNeighbours& neighbours, float leastAspect) const;
    bool FindArmContinuation(int seed, SeedNeighbours& neighbours, const EndNeighbourRecord& partner) const;
    bool TrySeed(Areas& areas, int seed, int level);  // false when the time is up

    void LocateLinearOrPostalCode(Areas& areas, int seed, int level);
    bool LocatePostalCode(Areas& areas, ParallelLineGroup& group, int seed, int level) const;
    std::optional<std::vector<WideGap>> MeasureGaps(std::vector<GroupMember>& members, int seed) const;
    float CalcWRatioBetweenLines(int a, int b) const;

    bool LocateFinderPattern(const SeedNeighbours& neighbours, int seed);
    bool LocateDataMatrix(Areas& areas, const SeedNeighbours& neighbours, int seed) const;
    bool AssembleQRCodeAreasFromLines(Areas& areas);  // false when the time is up
    bool AssembleTriple(Areas& areas, int corner, int firstSide);
    int ExpandFinderCandidateSide(Areas& areas, std::deque<int>& queue, int candidate, int side);
    void MarkFound(const SeedNeighbours& neighbours, int seed, uint8_t mark) const;

    const bool mWantsQr, mWantsDataMatrix, mWantsLinear;
    const float mLeastAspect;  // of DataMatrix codes, -1 any
    LVX1DLineLocator mLinear;
    LVXDMLineLocator mDataMatrix;
    LVXQRLineLocator mQr;

    // Of one run.
    OVSpatialIndexOfPolygons* mPatternIndex = nullptr;
    std::vector<QRPatternInfo> mPatterns;
    int mQrZones = 0;
    bool mToleratesHoles = false;
};

}  // namespace orvane::lvx
