/*
 * Finds the missing edges of a DataMatrix code from those that are visible. The image is
 * binarised, timing edges are checked against their pixel runs, and distances between opposite
 * edges become module counts that are snapped to a real symbol size. In large symbols, the solid
 * lines between data regions help to correct that size and to measure from nearby. The placed
 * lines are then intersected into corners and written back to the zone. The steps share edges,
 * moduleCount and moduleSize, and depend on the order in Complement.
 */
#include "decode/images/datamatrix_complementer.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "main/lvx_barcodezoneformatdetection/edges/code_area_edge_set.h"
#include "matrix/datamatrix/dm_version.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ov_threshold.h"
#include "platform/imaging/probe_line.h"

namespace orvane::lvx {

using matrixcore::datamatrix::DMVersion;

namespace {

constexpr int kSquareSizes = 24, kSizes = 30;  // in the table of sizes: square ones, then the six classic rectangles
constexpr int kLeastSideWithRegions = 32;
constexpr float kInkLineShare = 0.8f;

bool IsAlternating(const EdgeStatusRecord& edge) { return edge.status == DMES_ALTERNATING; }

// The share of runs that are far from single modules of even length.
float MeasureIrregularity(const std::vector<int>& runs, float moduleSize) {
    // Runs are compared with the one two places before, which has the same colour, so that spread
    // ink doesn't count as an error. With modules of 6 pixels the tolerance is 3 and the longest
    // run 9: in 6, 6, 6, 6, 12, 6, 6 the 12 is irregular, which gives 1/7.
    const int tolerance = MathUtils::truncate((moduleSize + 1) * 0.5f),
              longest = MathUtils::truncate(1.6f * moduleSize);
    const int count = static_cast<int>(runs.size());
    const int firstExcess = runs[0] > longest ? 1 : 0;
    const auto countIrregular = [&](int first) {
        int irregular = 0;
        for (int i = first; i < count - 1; i += 2) {
            irregular += std::abs(runs[i] - runs[i - 2]) > tolerance || runs[i] > longest;
        }
        return irregular;
    };
    return float(2 * firstExcess + countIrregular(3) + countIrregular(4)) / float(count);
}

// Ink spreads over paper, so as many dark modules as light ones are averaged; those at the ends may be cut.
float EstimateModuleSize(const std::vector<int>& runs) {
    const int count = static_cast<int>(runs.size());
    int total = 0, modules = count - 2, shortest = runs[1];
    for (int i = 1; i < count - 1; ++i) {
        total += runs[i];
        if (i % 2 == 1) shortest = std::min(shortest, runs[i]);
    }
    // An odd number of inner runs has one more of the first one's colour, so the shortest of these
    // goes. For 4, 7, 5, 7, 5, 7, 3 the inner total is 31; without one 7 it is 24 over 4 modules,
    // so 6 pixels.
    if (modules % 2 == 1) {
        total -= shortest;
        --modules;
    }
    return float(total) / float(modules);
}

float MeanDistance(const OV_LineSegmentEnhanced& line, const OVPoint_<int>& a, const OVPoint_<int>& b) {
    return (std::abs(line.CalcDistanceToPoint(a)) + std::abs(line.CalcDistanceToPoint(b))) * 0.5f;
}

}  // namespace

DataMatrixCodeComplementer::DataMatrixCodeComplementer(const OVRef<OVMatrix>& image, LVX_CodeArea* codeArea,
                                                       OVContourImg* contourImage, float moduleSize)
    : image(image), codeArea(codeArea), contourImage(contourImage), moduleSize{moduleSize, moduleSize} {}

bool DataMatrixCodeComplementer::Complement() {
    if (!Prepare() || IsStopped()) return false;
    CheckAlternatingEdges();
    if (IsStopped()) return false;
    SnapToSymbolSize(CountModules());
    if (IsStopped()) return false;
    // The steps above may have turned a doubtful edge into a missing one, so the count is taken
    // here. With no edge missing, the corners aren't computed again.
    if (CountMissingEdges() == 0) return true;

    if (hasDataRegions && !MeasureDataRegionSize()) TakeSizeWithMeasuredRegions();
    MeasureModuleSizesOfKnownPairs();
    for (int edge = 0; edge < 4; ++edge) {
        // The status stays undecided after an edge is placed, as WriteCodeArea and FindTurn still
        // tell by it which edges were missing.
        if (IsMissing(edge)) edges[edge] = PlaceOppositeEdge((edge + 2) % 4);
        if (IsStopped()) return false;
    }
    WriteCodeArea();
    return true;
}

bool DataMatrixCodeComplementer::IsStopped() const { return contourImage && contourImage->IsNeedExiting(); }

bool DataMatrixCodeComplementer::IsMissing(int edge) const {
    return codeArea->edgeStates[edge].status == DMES_UNDECIDED;
}

// The solid sides are at the left and at the bottom only where the zone knew how to turn the code.
bool DataMatrixCodeComplementer::IsTimingSide(int edge) const {
    return codeArea->edgeStates[edge].status != DMES_SOLID;
}

int DataMatrixCodeComplementer::CountMissingEdges() const {
    return IsMissing(0) + IsMissing(1) + IsMissing(2) + IsMissing(3);
}

bool DataMatrixCodeComplementer::Prepare() {
    constexpr int kBlockModules = 10;
    constexpr double kCompensation = 5;
    // Written as a negation so that NaN fails as well as zero and negative sizes.
    if (!(moduleSize[0] > 0) || !image || codeArea->QuadHasExtremelyShortEdge()) return false;
    const int block = MathUtils::truncate(kBlockModules * moduleSize[0]);
    if (!OVThreshold::AdaptiveThshold(*image, binaryImage, block, block, kCompensation)) return false;
    // The sizes of rectangular symbols are listed lying.
    const OVQuadEdges& sides = codeArea->GetEdges();
    const bool isStanding =
        sides[1].GetRealLength() + sides[3].GetRealLength() > sides[0].GetRealLength() + sides[2].GetRealLength();
    // After this, edges 0 and 2 are the longer pair, so moduleCount[0] holds rows and
    // moduleCount[1] columns. It has to come before the vertices are copied into edges, which
    // would otherwise keep the old numbering.
    if (isStanding) CodeAreaEdgeSet(codeArea).ReorderVertices(1);
    const OVQuadPoints& vertices = codeArea->GetVertices();
    for (int i = 0; i < 4; ++i) {
        if (!binaryImage.isValidPoint(vertices[i])) return false;
        edges[i].SetVertices(vertices[i], vertices[(i + 1) % 4]);
    }
    return true;
}

// White pixels of the binary image count as ink here, so an inkShare near 1 means that the probe
// lies on a solid line.
DataMatrixCodeComplementer::Probe DataMatrixCodeComplementer::MakeProbe(const OV_LineSegmentEnhanced& line) const {
    OV_BinaryImageProbeLine::ParameterObject settings(&binaryImage, line);
    settings.specks = 1;
    const OV_BinaryImageProbeLine cut(settings, 0);
    Probe probe;
    for (const SegmentInfo& run : cut.GetSegmentInfoVector()) probe.runs.push_back(run.length);
    probe.inkShare = cut.CalcWhitePixelRatio();
    return probe;
}

DataMatrixCodeComplementer::TimingPattern DataMatrixCodeComplementer::MeasureTimingPattern(int edge) const {
    constexpr size_t kLeastRuns = 6;
    constexpr float kMostIrregular = 0.2f;
    OV_LineSegmentEnhanced line = edges[edge];
    // Right of an edge is the inside of the symbol, and half a module leads to the middle of its
    // outermost modules. The shift goes across the edge and so uses the size of the edge's own
    // pair.
    line.TranslateBasedOnDirection(LSTD_RIGHT, MathUtils::truncate((moduleSize[edge % 2] + 1) * 0.5f));
    const std::vector<int> runs = MakeProbe(line).runs;
    if (runs.size() < kLeastRuns) return {};
    const float irregularity = MeasureIrregularity(runs, moduleSize[0]);
    return irregularity > kMostIrregular ? TimingPattern() : TimingPattern{EstimateModuleSize(runs), irregularity};
}

// Only one of two opposite edges can be a timing pattern. Where a side is missing, data may look like another one.
void DataMatrixCodeComplementer::CheckAlternatingEdges() {
    float estimates[4] = {};
    for (int k = 0; k < 2; ++k) {
        EdgeStatusRecord &state = codeArea->edgeStates[k], &oppositeState = codeArea->edgeStates[k + 2];
        if (!IsAlternating(state) && !IsAlternating(oppositeState)) continue;
        // Both edges are measured even when just one is marked as alternating, since the pattern
        // may turn out to be on the other. On equal irregularity edge k wins.
        const TimingPattern pattern = MeasureTimingPattern(k), opposite = MeasureTimingPattern(k + 2);
        if (IsStopped()) return;
        if (IsAlternating(state)) state.status = DMES_UNDECIDED;
        if (IsAlternating(oppositeState)) oppositeState.status = DMES_UNDECIDED;
        const bool isOpposite = opposite.irregularity < pattern.irregularity;
        const float size = isOpposite ? opposite.moduleSize : pattern.moduleSize;
        if (!(size > 0)) continue;
        (isOpposite ? oppositeState : state).status = DMES_ALTERNATING;
        estimates[isOpposite ? k + 2 : k] = size;
    }

    const auto alternating = std::count_if(codeArea->edgeStates, codeArea->edgeStates + 4, IsAlternating);
    // Kept apart because the loop may overwrite moduleSize[0] before the next edge is compared.
    const float expected = moduleSize[0];
    for (int edge = 0; edge < 4; ++edge) {
        if (!IsAlternating(codeArea->edgeStates[edge])) continue;
        // An estimate has to be within a quarter of the expected size: for 4 pixels, between 3 and
        // 5.
        if (!(std::abs(estimates[edge] - expected) < 0.25f * expected)) continue;
        // A timing pattern measures modules along its edge, which is the direction from one edge
        // of the other pair to the other, hence the other index.
        moduleSize[1 - edge % 2] = estimates[edge];
        if (alternating == 1) moduleSize[edge % 2] = estimates[edge];
    }
}

// Gives the pair of edges whose distance can't be trusted since one of the two is the only missing edge, -1 for none.
int DataMatrixCodeComplementer::CountModules() {
    int pairToComplete = -1;
    for (int edge = 0; edge < 4; ++edge) {
        if (IsMissing(edge) && CountMissingEdges() == 1) pairToComplete = edge % 2;
    }
    for (int k = 0; k < 2; ++k) {
        const OV_LineSegmentEnhanced& opposite = edges[k + 2];
        // Distances run from pixel to pixel, so 1 is added to count the pixels at both ends: 99 +
        // 1 over modules of 5 gives 20.
        const float distance = MeanDistance(edges[k], opposite.GetStartPoint(), opposite.GetEndPoint()) + 1;
        moduleCount[k] = MathUtils::truncate(distance / moduleSize[k] + 0.5f);
        // Every symbol has an even number of modules: the edge lies on an inner row.
        const bool isOdd = moduleCount[k] % 2 == 1;
        EdgeStatusRecord& state = codeArea->edgeStates[k];
        // Once one edge is marked, the count is no longer zero, so the second pass can't mark
        // another.
        if (isOdd && IsAlternating(state) && CountMissingEdges() == 0) state.status = DMES_UNDECIDED;
    }
    return pairToComplete;
}

// The nearest size of the measured shape among those that the filter lets pass, the later one of two.
template <class Filter>
OVRef<DMVersion> DataMatrixCodeComplementer::FindNearestSize(const Filter& isAllowed) const {
    const auto [shorter, longer] = std::minmax(moduleCount[0], moduleCount[1]);
    // The six rectangles are more than twice as long as they are high: for 12x26, 24 > 26 fails
    // and the rectangles are searched. Doubling in 64 bits can't overflow.
    const bool isSquare = 2 * int64_t(shorter) > longer;
    const std::vector<OVRef<DMVersion>> sizes = DMVersion::getAllVersions();
    OVRef<DMVersion> nearest;
    int64_t least = 0;
    for (int i = isSquare ? 0 : kSquareSizes; i < (isSquare ? kSquareSizes : kSizes); ++i) {
        const DMVersion& size = *sizes[i];
        if (!isAllowed(size)) continue;
        const int64_t distance = std::abs(int64_t(size.symbolSizeRows) - moduleCount[0]) +
                                 std::abs(int64_t(size.symbolSizeColumns) - moduleCount[1]);
        // Equal distances replace the earlier find: 21x21 is 2 away from both 20x20 and 22x22 and
        // becomes 22x22.
        if (nearest && distance > least) continue;
        nearest = sizes[i];
        least = distance;
    }
    return nearest;
}

void DataMatrixCodeComplementer::TakeSize(const DMVersion& size) {
    moduleCount[0] = size.symbolSizeRows;
    moduleCount[1] = size.symbolSizeColumns;
    hasDataRegions = std::max(moduleCount[0], moduleCount[1]) >= kLeastSideWithRegions;
    regionCount = hasDataRegions ? size.getDataRegionCount() : -1;
    regionColumns = size.getDataRegionSizeColumns();
}

void DataMatrixCodeComplementer::SnapToSymbolSize(int pairToComplete) {
    if (pairToComplete >= 0) {  // a square's other side tells its size
        const int known = moduleCount[1 - pairToComplete];
        // The known side has to match exactly: with 22 known and 18 measured towards the missing
        // edge, 22x22 is taken. If the measured shape counts as a rectangle, no square is found
        // and the nearest size below decides.
        const OVRef<DMVersion> square = FindNearestSize([known](const DMVersion& size) {
            return size.symbolSizeRows == size.symbolSizeColumns && size.symbolSizeRows == known;
        });
        if (square) return TakeSize(*square);
    }
    const OVRef<DMVersion> size = FindNearestSize([](const DMVersion&) { return true; });
    if (CountMissingEdges() == 0) {
        // All four edges seemed known, yet the count fits no real size, so this edge is given up
        // and placed anew from its opposite. This has to precede TakeSize, which overwrites the
        // measured counts.
        if (moduleCount[0] != size->symbolSizeRows) codeArea->edgeStates[0].status = DMES_UNDECIDED;
        if (moduleCount[1] != size->symbolSizeColumns) codeArea->edgeStates[1].status = DMES_UNDECIDED;
    }
    TakeSize(*size);
}

// Looks for the solid line between the outermost data region and the next one. False when the symbol has to be chosen
// again by the width of its regions.
bool DataMatrixCodeComplementer::MeasureDataRegionSize() {
    constexpr int kNarrowestRegion = 14, kPositions = 10, kShortestLine = 3;
    constexpr size_t kRunsOfSolidLine = 5;
    const float size = moduleSize[1];
    const int referenceEdge = IsMissing(3) ? 1 : 3;
    // From a solid side the way holds that side, the region's timing column and half of the next
    // solid line: 1 + 1 + 0.5. From a timing side it holds that side and half of the region's own
    // solid line: 1 + 0.5. With 14 columns and modules of 5 pixels, 16.5 * 5 rounds to 83.
    const float modulesAround = IsTimingSide(referenceEdge) ? 1.5f : 2.5f;  // from the edge, without the region's own
    const OV_LineSegmentEnhanced& reference = edges[referenceEdge];
    OV_LineSegmentEnhanced line = reference;
    line.TranslateBasedOnDirection(LSTD_RIGHT,
                                   MathUtils::truncate((float(regionColumns) + modulesAround) * size + 0.5f));
    if (line.GetPixelLength() < kShortestLine) return false;
    // Few runs mean that the probe lies on a solid line, which confirms the assumed width.
    if (MakeProbe(line).runs.size() < kRunsOfSolidLine) return true;

    // Goes back to where the line would be for a region 14 columns wide. The loop then moves on by
    // one module at a time, up to a width of 23.
    line.TranslateBasedOnDirection(LSTD_LEFT,
                                   MathUtils::truncate(float(regionColumns - kNarrowestRegion) * size + 0.5f));
    OV_LineSegmentEnhanced solid = line;
    size_t fewestRuns = MakeProbe(line).runs.size();
    for (int i = 1; i < kPositions; ++i) {
        line.TranslateBasedOnDirection(LSTD_RIGHT, MathUtils::truncate(size + 0.5f));
        const size_t runs = MakeProbe(line).runs.size();
        if (runs >= fewestRuns) continue;
        fewestRuns = runs;
        solid = line;
    }
    const float distance = std::abs(solid.CalcDistanceToPoint(reference.GetStartPoint()));
    // The same way in reverse: 92 pixels over 5, less 2.5, gives 15.9 and rounds to 16. Regions
    // have an even width, so an odd 17 becomes 18.
    const int columns = MathUtils::truncate(distance / size - modulesAround + 0.5f);
    regionColumns = columns + columns % 2;
    return false;
}

void DataMatrixCodeComplementer::TakeSizeWithMeasuredRegions() {
    const int columns = regionColumns;
    const OVRef<DMVersion> size =
        FindNearestSize([columns](const DMVersion& size) { return size.getDataRegionSizeColumns() == columns; });
    if (size) TakeSize(*size);
}

void DataMatrixCodeComplementer::MeasureModuleSizesOfKnownPairs() {
    for (int k = 0; k < 2; ++k) {
        if (IsMissing(k) || IsMissing(k + 2)) continue;
        const OVQuadPoints& vertices = codeArea->GetVertices();
        // The two vertices are the ends of edge k + 2. For 109 pixels and 22 modules the size is
        // (109 + 1) / 22 = 5. A pair with a missing edge keeps its estimate, and the module counts
        // have to be final by now.
        moduleSize[k] = (MeanDistance(edges[k], vertices[(k + 3) % 4], vertices[k + 2]) + 1) / float(moduleCount[k]);
    }
}

// The line of the edge opposite to the given one. Across several data regions, errors of the module size would add up:
// there it is measured from the last solid line inside the symbol.
OV_LineSegmentEnhanced DataMatrixCodeComplementer::PlaceOppositeEdge(int edge) const {
    const float size = moduleSize[edge % 2];
    const int fromTimingSide = IsTimingSide(edge) ? 1 : 0;
    OV_LineSegmentEnhanced line = edges[edge];
    const auto placeBehind = [&line](float distance) {  // running as its own edge does, for one placed from it
        // Takes back the 1 that is added where distances are measured: a width of 110 pixels
        // shifts the line by 109. The vertices are swapped because opposite edges run in opposite
        // directions.
        line.TranslateBasedOnDirection(LSTD_RIGHT, MathUtils::truncate(distance - 0.5f));
        line.SwapVertices();
        return line;
    };
    // Two regions lie side by side, so there is no inner line between edges 0 and 2 to measure
    // from.
    if (regionCount < 2 || (regionCount == 2 && edge % 2 == 0)) {
        return placeBehind(float(moduleCount[edge % 2]) * size);
    }
    // Square symbols have as many regions across as down: 4 regions leave 1 before the last, 16
    // leave 3.
    const int regionsBefore = regionCount == 2 ? 1 : MathUtils::truncate(std::sqrt(float(regionCount))) - 1;
    // Leads to the centre of the last inner solid line. With one region of 14 columns before it,
    // that is 16.5 modules from a solid side or 15.5 from a timing side. The last line of this
    // method adds the remaining 15.5 or 16.5, which makes 32 in both cases.
    const float modulesBefore = float((regionColumns + 2) * regionsBefore - fromTimingSide) + 0.5f;
    line = FindLastInnerLine(line, modulesBefore * size, size);
    const float measuredSize = std::abs(line.CalcDistanceToPoint(codeArea->GetVertices()[edge])) / modulesBefore;
    return placeBehind((float(regionColumns + fromTimingSide) + 1.5f) * measuredSize);
}

OV_LineSegmentEnhanced DataMatrixCodeComplementer::FindLastInnerLine(OV_LineSegmentEnhanced line, float distance,
                                                                     float moduleSize) const {
    constexpr float kLeastShareAtOnce = 0.7f;
    constexpr int kModulesBack = 4, kMostSteps = 8;
    line.TranslateBasedOnDirection(LSTD_RIGHT, MathUtils::truncate(distance + 0.5f));
    // With too little ink at the expected place, the search starts 4 modules before it and ends at
    // most 4 modules after it.
    if (MakeProbe(line).inkShare < kLeastShareAtOnce) {
        line.TranslateBasedOnDirection(LSTD_LEFT, MathUtils::truncate(kModulesBack * moduleSize + 0.5f));
        for (int i = 0; i < kMostSteps && MakeProbe(line).inkShare <= kInkLineShare; ++i) {
            line.TranslateBasedOnDirection(LSTD_RIGHT, MathUtils::truncate(moduleSize + 0.5f));
        }
    }
    return CentreOnInkLine(line, moduleSize);
}

OV_LineSegmentEnhanced DataMatrixCodeComplementer::CentreOnInkLine(const OV_LineSegmentEnhanced& line,
                                                                   float moduleSize) const {
    constexpr int kMostAccepted = 10;
    // A fifth of a module, so 1 pixel for modules of 5. Below 2.5 pixels the step is 0 and the
    // line stays where it is.
    const int step = MathUtils::truncate(0.2f * moduleSize + 0.5f);
    int accepted = 0;
    const auto countAccepted = [&](int direction) {
        OV_LineSegmentEnhanced moved = line;
        int count = 0;
        // The limit of ten holds for both directions together, as accepted isn't reset between the
        // two calls.
        for (; accepted < kMostAccepted; ++accepted, ++count) {
            moved.TranslateBasedOnDirection(direction, step);
            if (MakeProbe(moved).inkShare < kInkLineShare) break;
        }
        return count;
    };
    const int outward = countAccepted(LSTD_LEFT), inward = countAccepted(LSTD_RIGHT);
    OV_LineSegmentEnhanced centred = line;
    // Half the difference leads to the middle of the ink: 1 step outward and 3 inward, of 1 pixel,
    // move the line by 1 pixel.
    centred.TranslateBasedOnDirection(LSTD_RIGHT, MathUtils::truncate(float(step * (inward - outward)) * 0.5f));
    return centred;
}

void DataMatrixCodeComplementer::WriteCodeArea() {
    OVQuadPoints vertices = codeArea->GetVertices();
    for (int i = 0; i < 4; ++i) CalcLinesIntersection(edges[i], edges[(i + 3) % 4], vertices[i]);
    codeArea->SetVertices(vertices);
    // The turn is found before the vertices are reordered. moduleCount keeps the old numbering, so
    // an odd turn swaps rows and columns below.
    const int turn = FindTurn();
    CodeAreaEdgeSet(codeArea).ReorderVertices(turn);
    for (int edge = 0; edge < 4; ++edge) {
        if (IsMissing(edge)) codeArea->edgeFlags[edge] = false;
    }
    codeArea->dataMatrixRows = moduleCount[turn % 2];
    codeArea->dataMatrixColumns = moduleCount[1 - turn % 2];
}

// The solid sides are to become edges 2 and 3. With one of them missing, the zone couldn't be turned before.
int DataMatrixCodeComplementer::FindTurn() const {
    // An undecided edge opposite a timing pattern has to be a solid one. With edges 0 and 1 solid
    // the turn is 2; without two adjacent solid edges it is 0.
    const auto isSolid = [this](int edge) {
        const int status = codeArea->edgeStates[edge].status;
        return status == DMES_SOLID ||
               (status == DMES_UNDECIDED && codeArea->edgeStates[(edge + 2) % 4].status == DMES_ALTERNATING);
    };
    for (int turn = 0; turn < 4; ++turn) {
        if (isSolid((turn + 2) % 4) && isSolid((turn + 3) % 4)) return turn;
    }
    return 0;
}

}  // namespace orvane::lvx
