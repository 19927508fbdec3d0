#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "localization/shapes/zone_locator_base.h"
#include "pipeline/code_area.h"
#include "platform/base/ovlinesegment.h"
#include "platform/base/ovpoint.h"
#include "platform/base/ovref.h"
#include "platform/imaging/spatial_index_of_polygons.h"

namespace orvane::lvx {

enum class QRPatternKind { kQr = 1, kMicroQr = 2, kUndecided = 3 };

// A square that may be the finder pattern of a QR or Micro QR code. Side i runs from vertex i to vertex (i + 1) mod 4.
struct QRPatternInfo {
    OVQuadPoints vertices;
    OVPoint_<int> centre;
    float moduleSize = -1;
    int aspectClass = -1;  // from square 0 to drawn out 2, -1 = to be measured
    int blockValue = 0;    // how sure its locator is, 0..100
    uint8_t weight = 100;

    // What the analysis of the sides finds.
    OVQuadEdges sides;       // in the locator's working frame
    OVQuadEdges probes;      // from the middle of each side outwards
    int sideScores[4] = {};  // timing pattern 100, side beside one 60, towards the code 20, quiet -99
    int sideOrder[4] = {};   // most code-like first
    float area = 0;
    PatternLineRecord timingProbes[2];  // beside the sides before and behind the code corner
    int codeCorner = -1;                // vertex that points into the code
    QRPatternKind kind = QRPatternKind::kUndecided;
    float endOfModules[4] = {-1, -1, -1, -1};  // beyond each side, in modules; -1 = too far for a Micro QR code
    int FindMicroQrVersion(int corner) const;  // that ends so on both sides of a vertex, 0 none
    int FindMicroQrCorner() const;  // vertex that points into a Micro QR code, with quiet paper all around; -1 none

    // What the assembly finds.
    int partners[4] = {-1, -1, -1, -1};  // pattern across each side
    int pairingScore = 0;
    bool used = false;
    int firstLinkedSide = -1, secondLinkedSide = -1;
};

constexpr int MicroQrModulesBeyondPattern(int version) { return 2 + 2 * version; }
int CalcAspectClass(float ratio);  // of two extents, either way round

// Three patterns of one code: the one at the right angle, and its partners on its first and second linked side.
struct AssembledQRPatternIndex {
    int second = -1, corner = -1, first = -1;
    int balance = 0;  // longer arm: second -1, first 1, about equal 0
};

// Makes QR and Micro QR zones of finder patterns; the locators that find the patterns derive from it or borrow it.
class LVXQRLocatorBase : public virtual LVXBarcodeZoneLocatorBase {
public:
    explicit LVXQRLocatorBase(OVContourImg* contourImage) : LVXBarcodeZoneLocatorBase(contourImage, nullptr) {}

    // Tells sides towards the code from quiet ones by the ink beside them and the timing patterns. Vertices and centre
    // must be set; module size, aspect class and block value where known.
    void AnalyzeQRPatternSides(QRPatternInfo& pattern) const;

    // Appends a zone for every code that the patterns belong to. The index holds the centres of all patterns but those
    // of Micro QR codes, in cells as large as those of the contour image's own polygon index.
    void AssembleQRPatterns(std::vector<QRPatternInfo>& patterns, std::vector<OVRef<LVX_CodeArea>>& areas,
                            const OVSpatialIndexOfPolygons& index, bool checkInnerPatterns) const;

    // The steps of the assembly, for locators that look for partners themselves.
    // Index cells of the fan that opens beyond a side, along its probe.
    void CollectPatternsInFan(const OV_LineSegmentEnhanced& probe, int radius, std::vector<OVPoint_<int>>& cells) const;
    // Links the best candidate across a side of a pattern. 75 and more: linked.
    int ScorePartnerAlongSide(std::vector<int> candidates, std::vector<QRPatternInfo>& patterns, int self, int side,
                              bool manyPatterns) const;
    // Whether two patterns stand at right angles around a corner: kNoTriple, or which arm is longer.
    static constexpr int kNoTriple = -2;
    static int CheckPatternTriple(const std::vector<QRPatternInfo>& patterns, int corner, int second, int first);
    static bool AssembleTripleAtPattern(std::vector<QRPatternInfo>& patterns, AssembledQRPatternIndex& triple,
                                        int corner);
    // False when a further pattern of the same size lies within the code; a null quad is built from the triple.
    bool CheckNoInnerPattern(const std::vector<QRPatternInfo>& patterns, const AssembledQRPatternIndex& triple,
                             const OV_Quad* quad) const;
    // False, and no more than the finder corners written, when the code's outer sides don't meet.
    bool BuildCodeAreaFromTriple(LVX_CodeArea& area, const AssembledQRPatternIndex& triple,
                                 const std::vector<QRPatternInfo>& patterns) const;

    // Zones from two linked patterns, and from single ones, among those that no code has used. They answer how many
    // they appended.
    int SupplementPatternForType1(std::vector<QRPatternInfo>& patterns, std::vector<OVRef<LVX_CodeArea>>& areas) const;
    int SupplementPatternForType3(std::vector<QRPatternInfo>& patterns, std::vector<OVRef<LVX_CodeArea>>& areas) const;

private:
    const OVMatrix& GetBinaryImage() const { return *contourImage->GetBinaryImage(); }
    bool CheckModulesBetweenPatterns(const QRPatternInfo& self, const QRPatternInfo& other, int side,
                                     int otherSide) const;
    int DecideCodeSideOfPair(const OV_LineSegmentEnhanced& centreLine, const QRPatternInfo& first,
                             const QRPatternInfo& second) const;
    int FindSideWithModules(const OV_LineSegmentEnhanced& centreLine, float patternWidth) const;
    bool AddWholeMicroQr(const QRPatternInfo& pattern, std::vector<OVRef<LVX_CodeArea>>& areas) const;
    int EstimateCodeCornerBySides(QRPatternInfo& pattern) const;
    int CountModuleLines(OV_LineSegmentEnhanced& a, OV_LineSegmentEnhanced& b, float moduleSize, int step) const;
};

// Writes what a pattern knows into a zone's records for one vertex.
void FillFinderPatternSlot(LVX_CodeArea& area, int slot, const QRPatternInfo& pattern, int innerCorner);

}  // namespace orvane::lvx
