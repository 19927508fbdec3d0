/*
 * Builds zones for QR and Micro QR codes of which two linked finder patterns, or just one, were
 * found. For a pair, the code's side of the centre line is decided first, and the two missing
 * corners are then turned out of the known ones. A single pattern is extended from its outer
 * corner through the inner one that points into the code. Patterns taken over are marked as used,
 * and both passes skip marked ones, so pairs must be handled before single patterns, which would
 * otherwise claim them.
 */
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <vector>

#include "localization/locators/patterns/code_corners.h"
#include "localization/locators/patterns/qr_pattern_analysis.h"
#include "main/lvx_img_readbarcode/qr/micro_qr_grid.h"
#include "pipeline/function_log.h"
#include "platform/base/angles.h"
#include "platform/imaging/ov_image_process.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

constexpr float kLeastModuleInk = 0.2f, kMostModuleInk = 0.8f;  // of a line through modules
constexpr int kMostLean = 13;                                   // degrees off an axis

bool IsLessThanFrom(int degrees, int a, int b) {  // directions without sense
    const int difference = std::abs(a - b);
    // Angles of 5 and 175 degrees differ by 170 but are just 10 apart as directions. Both are
    // expected within 0 to 180.
    return difference < degrees || difference > 180 - degrees;
}

OVPoint_<int> RotateScalePoint(const OVPoint_<int>& origin, const OVPoint_<int>& point, int degrees, float scale) {
    const double dx = (static_cast<double>(point.x) - origin.x) * scale;
    const double dy = (static_cast<double>(point.y) - origin.y) * scale;
    const double radians = ToRadians(degrees), cosine = std::cos(radians), sine = std::sin(radians);
    // Positive degrees turn the x axis towards the y axis: (10,0) turned by 90 about (0,0) becomes
    // (0,10). Fractions are cut off.
    return {static_cast<int>(origin.x + dx * cosine - dy * sine), static_cast<int>(origin.y + dx * sine + dy * cosine)};
}

// A pattern's outer corner, as the zone takes it over, and the two sides that leave it.
struct OuterCorner {
    OuterCorner(const QRPatternInfo& pattern, int vertex)
        : vertex(vertex),
          point(pattern.vertices[vertex]),
          toNext(point, pattern.vertices[(vertex + 1) % 4]),
          toPrevious(point, pattern.vertices[(vertex + 3) % 4]) {}

    int Angle() const {
        const int degrees = std::abs(toPrevious.GetAngle(360) - toNext.GetAngle(360));
        // Folds the difference into 0 to 180: directions of 350 and 80 degrees differ by 270,
        // which gives a corner of 90.
        return degrees > 180 ? 360 - degrees : degrees;
    }
    float PreviousToNext() const { return toPrevious.GetRealLength() / toNext.GetRealLength(); }

    int vertex;
    // Must stay declared before the two sides, which the constructor builds from it.
    OVPoint_<int> point;
    OV_LineSegmentEnhanced toNext, toPrevious;
};

// The code leans as its patterns do.
struct MissingCorners {
    OVPoint_<int> besideFirst, besideSecond;
};

MissingCorners InferMissingCorners(const OuterCorner& first, const OuterCorner& second, bool isMirrored) {
    constexpr int kSquareWithin = 5;
    constexpr float kLeastScale = 0.8f, kMostScale = 1.2f;
    const int firstAngle = first.Angle(), secondAngle = second.Angle();
    float besideFirst = 1, besideSecond = 1;
    // While both corners are less than 5 degrees off square, the scales stay at 1 and the code is
    // taken to be as deep as the outer corners are apart. Beyond that the side ratios of the
    // patterns count, held within 0.8 and 1.2 so that a badly measured pattern can't throw a
    // corner far off.
    if (std::abs(firstAngle - 90) >= kSquareWithin || std::abs(secondAngle - 90) >= kSquareWithin) {
        const float firstRatio = first.PreviousToNext(), secondRatio = 1 / second.PreviousToNext();
        besideSecond = std::clamp(isMirrored ? 1 / firstRatio : firstRatio, kLeastScale, kMostScale);
        besideFirst = std::clamp(isMirrored ? 1 / secondRatio : secondRatio, kLeastScale, kMostScale);
    }
    // Each known corner is the centre about which the other one turns. With first at (0,0), second
    // at (100,0) and square patterns, the missing corners come to (0,100) and (100,100). A
    // mirrored pair turns the other way.
    return {RotateScalePoint(first.point, second.point, isMirrored ? -firstAngle : firstAngle, besideFirst),
            RotateScalePoint(second.point, first.point, isMirrored ? secondAngle : -secondAngle, besideSecond)};
}

}  // namespace

int LVXQRLocatorBase::SupplementPatternForType1(std::vector<QRPatternInfo>& patterns,
                                                std::vector<OVRef<LVX_CodeArea>>& areas) const {
    constexpr uint8_t kTwoPatternsFound = 90;
    const FunctionLog log(5, "SupplementPatternForType1");
    OVLog::m_instance.WriteTextLog(9, "patternSize %d", static_cast<int>(patterns.size()));
    int made = 0;
    for (QRPatternInfo& first : patterns) {
        if (first.used || first.firstLinkedSide < 0 || first.partners[first.firstLinkedSide] < 0) continue;
        QRPatternInfo& second = patterns[first.partners[first.firstLinkedSide]];
        // The partner needs a linked side of its own, since the outer corner is found from it
        // below.
        if (second.used || second.firstLinkedSide < 0) continue;

        const OV_LineSegmentEnhanced centreLine(first.centre, second.centre);
        const int codeSide = DecideCodeSideOfPair(centreLine, first, second);
        const auto outerCorner = [&](const QRPatternInfo& pattern) {
            const int vertex = pattern.firstLinkedSide;
            const bool isOnCodeSide = centreLine.CalcPointPositionStatus(pattern.vertices[vertex]) == codeSide;
            // The linked side runs from this vertex to the next and faces the partner. Whichever
            // of the two lies on the code's side, the vertex opposite to it is the outer one. If
            // side 1 is linked and vertex 1 lies away from the code, vertex 2 points into it and
            // (1 + 3) % 4 = 0 is the outer corner.
            return OuterCorner(pattern, (vertex + (isOnCodeSide ? 2 : 3)) % 4);
        };
        const OuterCorner firstOuter = outerCorner(first), secondOuter = outerCorner(second);
        // Clockwise: the code lies right of the line from slot 0 to slot 1, and left of the line from 0 to 3.
        const bool isMirrored = codeSide == LSTD_LEFT;
        // The second pattern takes slot 1 or 3, both next to slot 0. Slot 2 is never known from a
        // pair and is always inferred.
        const int secondSlot = isMirrored ? 3 : 1, missingSlot = isMirrored ? 1 : 3;
        const MissingCorners missing = InferMissingCorners(firstOuter, secondOuter, isMirrored);
        OVQuadPoints corners;
        corners[0] = firstOuter.point;
        corners[secondSlot] = secondOuter.point;
        corners[missingSlot] = missing.besideFirst;
        corners[2] = missing.besideSecond;

        const auto area = MakeOVRefOfObject<LVX_CodeArea>(contourImage->GetWidth(), contourImage->GetHeight());
        // The slot is given the pattern's inner vertex, two steps from the outer one.
        FillFinderPatternSlot(*area, 0, first, (firstOuter.vertex + 2) % 4);
        FillFinderPatternSlot(*area, secondSlot, second, (secondOuter.vertex + 2) % 4);
        area->formats.AddFormats(BFG_QR);
        area->formats.SetConfidence(BFG_QR, kTwoPatternsFound);
        area->moduleSize = (first.moduleSize + second.moduleSize) * 0.5f;
        area->SetVertices(corners);
        areas.push_back(area);
        first.used = second.used = true;
        ++made;
    }
    return made;
}

int LVXQRLocatorBase::DecideCodeSideOfPair(const OV_LineSegmentEnhanced& centreLine, const QRPatternInfo& first,
                                           const QRPatternInfo& second) const {
    // A timing pattern leaves the pattern beside the corner that points into the code.
    const auto findTimingPattern = [&]() -> const QRPatternInfo* {
        // Probe 0 of both patterns is asked before probe 1 of either.
        for (int probe : {0, 1}) {
            for (const QRPatternInfo* pattern : {&first, &second}) {
                if (pattern->timingProbes[probe].count > 0) return pattern;
            }
        }
        return nullptr;
    };
    if (const QRPatternInfo* pattern = findTimingPattern()) {
        const int side = centreLine.CalcPointPositionStatus(pattern->vertices[pattern->codeCorner]);
        // Zero means that the corner lies on the centre line and tells nothing, so the next method
        // has its turn.
        if (side != 0) return side;
    }
    // Beside the link one side is quiet, the other one looks into the code.
    for (int turn : {1, 3}) {
        for (const QRPatternInfo* pattern : {&first, &second}) {
            if (pattern->sideScores[(pattern->firstLinkedSide + turn) % 4] >= 1) continue;
            // Opposite the quiet side: with side 1 linked and a turn of 1, side 2 is quiet and
            // probe 0 is taken.
            const OV_LineSegmentEnhanced& probe = pattern->probes[(pattern->firstLinkedSide + 4 - turn) % 4];
            // A probe that runs nearly along the centre line can't tell its two sides apart.
            if (IsLessThanFrom(kMostLean, probe.GetAngle(180), centreLine.GetAngle(180))) continue;
            const int side = centreLine.CalcPointPositionStatus(probe.GetEndPoint());
            if (side != 0) return side;
            break;
        }
    }
    // Half the sum of both module sizes times 7 modules: sizes of 4 and 4 give a pattern width of
    // 28 pixels.
    return FindSideWithModules(centreLine, (first.moduleSize + second.moduleSize) * 3.5f);
}

int LVXQRLocatorBase::FindSideWithModules(const OV_LineSegmentEnhanced& centreLine, float patternWidth) const {
    // A sixth of the gap between the patterns, rounded: centres 164 pixels apart and a width of 28
    // give 136 / 6, so 23.
    const int step = static_cast<int>((centreLine.GetRealLength() - patternWidth) / 6 + 0.5f);
    int uniformLines[2] = {0, 0};
    for (int direction : {LSTD_RIGHT, LSTD_LEFT}) {
        OV_LineSegmentEnhanced line = centreLine;
        for (int i = 0; i < 5; ++i) {
            // The first shift also clears half a pattern. With a step of 23 and a width of 28 the
            // lines lie 37, 60, 83, 106 and 129 pixels from the centre line.
            line.TranslateBasedOnDirection(direction, i == 0 ? std::trunc(0.5f * patternWidth + step) : step);
            float ink = 0;
            // A line that can't be measured settles it at once for the other side.
            if (OV_ImageProcess::LineWRatio(GetBinaryImage(), line, ink, 0) == -1) {
                return direction == LSTD_RIGHT ? LSTD_LEFT : LSTD_RIGHT;
            }
            if (ink < kLeastModuleInk || ink > kMostModuleInk) ++uniformLines[direction == LSTD_LEFT];
        }
    }
    // Index 0 counts the right side, index 1 the left. The side with fewer nearly uniform lines
    // holds the modules, and a tie goes to the right.
    return uniformLines[0] > uniformLines[1] ? LSTD_LEFT : LSTD_RIGHT;
}

namespace {

// How far a code reaches beyond its only pattern, in widths of the pattern.
double CalcExtension(const QRPatternInfo& pattern, QRPatternKind kind, int inner) {
    constexpr double kSmallestQr = 2.0, kSmallMicroQr = 0.5;
    // Two more widths make 3 * 7 = 21 modules, the size of the smallest QR Code.
    if (kind == QRPatternKind::kQr) return kSmallestQr;
    const int version = pattern.FindMicroQrVersion(inner);
    // Without a version half a width is added, 10.5 modules in all. Otherwise the modules beyond
    // the pattern are turned into widths: 10 of them are 10 / 7 = 1.43.
    return version == 0 ? kSmallMicroQr : MicroQrModulesBeyondPattern(version) / 7.0;
}

// The corners of a code that reaches on from its pattern's vertex `inner`, clockwise from the pattern's outer one.
OVQuadPoints ExtendPattern(const QRPatternInfo& pattern, int inner, double extension) {
    const OVPoint_<int>& outer = pattern.vertices[(inner + 2) % 4];
    OV_LineSegmentEnhanced toFourth(outer, pattern.vertices[(inner + 1) % 4]);
    OV_LineSegmentEnhanced toSecond(outer, pattern.vertices[(inner + 3) % 4]);
    // The fraction is added to the side: an extension of 2 makes 63 pixels of 21.
    toFourth.StretchLength(LSPA_SECOND, extension, LSLTM_FRACTION);
    toSecond.StretchLength(LSPA_SECOND, extension, LSLTM_FRACTION);
    // The fourth corner's side, moved along the other one by its stretched length, ends at the far
    // corner, so the result is a parallelogram that leans as the pattern does.
    OV_LineSegmentEnhanced farSide = toFourth;
    farSide.TranslateBasedOnAngle(toSecond.GetAngle(360), std::trunc(toSecond.GetRealLength() + 0.5f));
    return {outer, toSecond.GetEndPoint(), farSide.GetEndPoint(), toFourth.GetEndPoint()};
}

// From the pattern outwards, and from the borders inwards: whichever shows the known modules better.
MicroQRGrid FindMicroQrGrid(const OVMatrix& binary, const QRPatternInfo& pattern) {
    MicroQRGrid grid = GrowMicroQRGrid(binary, pattern.vertices);
    const int inner = pattern.FindMicroQrCorner();
    if (inner < 0) return grid;
    const OVQuadPoints corners = ExtendPattern(pattern, inner, CalcExtension(pattern, QRPatternKind::kMicroQr, inner));
    // Just slot 0 has a pattern, the other three flags are false. FitCodeCorners therefore finds
    // the two far sides from where the near ones end.
    const MicroQRGrid bordered = FitMicroQRGrid(binary, FitCodeCorners(binary, corners, {true}, pattern.moduleSize));
    // On a tie the grid grown from the pattern stays.
    return bordered.match > grid.match ? bordered : grid;
}

}  // namespace

// A Micro QR code that shows all its known modules. What only resembles one is left to the general estimate.
bool LVXQRLocatorBase::AddWholeMicroQr(const QRPatternInfo& pattern, std::vector<OVRef<LVX_CodeArea>>& areas) const {
    constexpr float kSurely = 0.8f;
    if (!(contourImage->formatMask & BF_MICRO_QR) || contourImage->forwardRotation) return false;
    const MicroQRGrid grid = FindMicroQrGrid(GetBinaryImage(), pattern);
    if (grid.match < kSurely) return false;

    const OVQuadPoints corners = GetCornerPixels(grid.corners);
    // The pattern's vertices may start anywhere, so the outer one is found as the nearest to
    // corner 0 of the grid. The inner one lies opposite.
    const auto outer = std::min_element(
        pattern.vertices.begin(), pattern.vertices.end(),
        [&](const auto& a, const auto& b) { return a.DistanceTo(corners[0]) < b.DistanceTo(corners[0]); });
    const int inner = (static_cast<int>(outer - pattern.vertices.begin()) + 2) % 4;
    const auto area = MakeOVRefOfObject<LVX_CodeArea>(contourImage->GetWidth(), contourImage->GetHeight());
    FillFinderPatternSlot(*area, 0, pattern, inner);
    area->formats.AddFormats(BFG_MICRO_QR);
    area->formats.SetConfidence(BFG_MICRO_QR, static_cast<uint8_t>(100 * grid.match));
    area->formats.confirmedGroups |= BFG_MICRO_QR;
    area->moduleSize = pattern.moduleSize;
    area->SetVertices(corners);
    areas.push_back(area);
    return true;
}

int LVXQRLocatorBase::SupplementPatternForType3(std::vector<QRPatternInfo>& patterns,
                                                std::vector<OVRef<LVX_CodeArea>>& areas) const {
    constexpr int kOnePatternFound = 70;
    constexpr int kMostMade = 2000;  // what has more holds dots or ornaments, no codes
    const FunctionLog log(5, "SupplementPatternForType3");
    int made = 0;
    for (QRPatternInfo& pattern : patterns) {
        if (pattern.used) continue;
        // Patterns after the break stay unmarked and get no zone.
        if (made == kMostMade || contourImage->IsNeedExiting()) break;
        pattern.used = true;
        ++made;
        const bool seesTimingPattern = pattern.timingProbes[0].count >= 1 || pattern.timingProbes[1].count >= 1;
        // The modules of a Micro QR code may look like the timing pattern of a QR Code.
        const int microQrCorner = pattern.FindMicroQrCorner();
        const QRPatternKind kind = microQrCorner >= 0 ? QRPatternKind::kMicroQr : pattern.kind;
        // Known Micro QR modules decide first, then a timing pattern, and the sides of the pattern
        // are the last resort.
        const int inner = microQrCorner >= 0  ? microQrCorner
                          : seesTimingPattern ? pattern.codeCorner
                                              : EstimateCodeCornerBySides(pattern);
        int confidence = kOnePatternFound;
        for (const PatternLineRecord& timing : pattern.timingProbes) {
            // Cut to a whole number after each probe: counts of 10 and 7 lead from 70 to 71.5, so
            // 71, and on to 72.05, so 72.
            if (timing.count > 0) confidence = static_cast<int>(timing.count * 0.15 + confidence);
        }
        const auto area = MakeOVRefOfObject<LVX_CodeArea>(contourImage->GetWidth(), contourImage->GetHeight());
        FillFinderPatternSlot(*area, 0, pattern, inner);
        for (const auto& [group, otherKind] :
             {std::pair(BFG_QR, QRPatternKind::kMicroQr), std::pair(BFG_MICRO_QR, QRPatternKind::kQr)}) {
            // Each group is paired with the kind that rules it out. A pattern known to be of one
            // kind gets that group, an undecided one gets both.
            if (kind == otherKind) continue;
            area->formats.AddFormats(group);
            area->formats.SetConfidence(group, static_cast<uint8_t>(confidence));
        }
        area->moduleSize = pattern.moduleSize;
        area->SetVertices(ExtendPattern(pattern, inner, CalcExtension(pattern, kind, inner)));
        areas.push_back(area);
    }
    return made;
}

int LVXQRLocatorBase::EstimateCodeCornerBySides(QRPatternInfo& pattern) const {
    std::vector<int> codeSides;
    for (int side = 0; side < 4; ++side) {
        if (pattern.sideScores[side] > 0) codeSides.push_back(side);
    }
    if (codeSides.size() == 1 || codeSides.size() == 2) {
        // Side s joins vertices s and s + 1, so two neighbouring sides share the vertex numbered
        // like the higher one: sides 1 and 2 give 2. Sides 0 and 3 are the exception and share
        // vertex 0. A single side gives one of its own ends.
        const int low = codeSides.size() == 2 ? codeSides[0] : 0, high = codeSides.back();
        return low == 0 && high == 3 ? 0 : high;
    }

    const int step = static_cast<int>(1.75f * pattern.moduleSize + 0.5f);
    int bestPair = 0, most = 0;
    for (int side = 0; side < 4; ++side) {
        const int next = (side + 1) % 4;
        // Reached with no code side at all or with three or four. Without any, no pair is counted
        // and the result is vertex 1.
        if (pattern.sideScores[side] <= 0 || pattern.sideScores[next] <= 0) continue;
        const int count = CountModuleLines(pattern.probes[side], pattern.probes[next], pattern.moduleSize, step);
        // Ties keep the earlier pair.
        if (count <= most) continue;
        most = count;
        bestPair = side;
    }
    return (bestPair + 1) % 4;
}

// Moves both probes into the corner between them, and counts on the way outwards how often they meet modules.
int LVXQRLocatorBase::CountModuleLines(OV_LineSegmentEnhanced& a, OV_LineSegmentEnhanced& b, float moduleSize,
                                       int step) const {
    constexpr int kMostSkew = 31;
    constexpr float kModulesToCorner = 5;
    const int towardB = a.CalcPointPositionStatus(b.GetEndPoint()),
              towardA = b.CalcPointPositionStatus(a.GetEndPoint());
    // Both lines are moved in place, so a later call with the same line begins where this one left
    // it.
    a.TranslateBasedOnDirection(towardB, std::trunc(kModulesToCorner * moduleSize));
    b.TranslateBasedOnDirection(towardA, std::trunc(kModulesToCorner * moduleSize));
    // The lines must be roughly square to each other: a difference of 60 degrees still passes, 59
    // doesn't.
    if (std::abs(std::abs(a.GetAngle(180) - b.GetAngle(180)) - 90) >= kMostSkew) return 0;
    int count = 0;
    for (int i = 0; i < 5; ++i) {
        a.TranslateBasedOnDirection(towardB, step);
        b.TranslateBasedOnDirection(towardA, step);
        for (const OV_LineSegmentEnhanced* line : {&a, &b}) {
            float ink = 0;
            // What was counted so far still stands when a line can't be measured. The most a pair
            // can reach is 10, two lines in each of five steps.
            if (OV_ImageProcess::LineWRatio(GetBinaryImage(), *line, ink, 0) == -1) return count;
            if (ink > kLeastModuleInk && ink < kMostModuleInk) ++count;
        }
    }
    return count;
}

}  // namespace orvane::lvx
