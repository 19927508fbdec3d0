/*
 * Keeps the edges of a code area, their side codes and the data stored by corner or edge in step
 * when another vertex becomes the first. Side codes come from geometry alone: the topmost vertex
 * and the flatter of its two edges give the top. Normalizing picks a turn from what is known of
 * the format, applies it to everything together and then sets the angle. A set may also hold a
 * single line without an area, and then turning does nothing.
 */
#include "main/lvx_barcodezoneformatdetection/edges/code_area_edge_set.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <vector>

#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

// The division gives infinity for a vertical edge and NaN for equal points, so FindReferenceVertex
// tests for equal x before it calls.
float SteepnessOf(const OVPoint_<int>& a, const OVPoint_<int>& b) {
    return std::abs((static_cast<float>(a.y) - b.y) / (static_cast<float>(a.x) - b.x));
}

template <class Record>
void RotateByVertices(Record (&records)[4], int k) {
    std::rotate(std::begin(records), std::begin(records) + k, std::end(records));
}

// How far to turn so that the corner without finder pattern becomes vertex 2.
int TurnOfQR(const LVX_CodeArea& area) {
    const auto missing = std::find_if(std::begin(area.finderPatterns), std::end(area.finderPatterns),
                                      [](const FinderPatternRecord& record) { return record.score < 0; });
    // A turn by k moves index i to i - k, so missing + 2 brings the missing corner to 2: corner 3
    // gives 5 % 4 = 1. With four finders the search ends at 4 and the turn is 2.
    return static_cast<int>(missing - std::begin(area.finderPatterns) + 2) % 4;
}

// So that the rows run along edge 0, from the start pattern to the stop pattern.
int TurnOfPDF417(const LVX_CodeArea& area) {
    const bool runsAlongSecondEdge = area.directionState == RD_ALONG_SECOND_EDGE;
    if (area.pdf417.reversed) return runsAlongSecondEdge ? 3 : 2;
    return runsAlongSecondEdge ? 1 : 0;
}

// So that the solid edges become edges 2 and 3; false when there aren't two.
bool FindTurnOfDataMatrix(const LVX_CodeArea& area, int& turn) {
    std::vector<int> solid;
    for (int i = 0; i < 4; ++i) {
        if (area.edgeStates[i].status == DMES_SOLID) solid.push_back(i);
    }
    if (solid.size() != 2) return false;
    // The indexes ascend. Edges 1 and 2 turn by 3 and become 2 and 3; the pair 0 and 3 wraps
    // round, so it starts at 3 and turns by 1.
    turn = solid[0] != 0 ? (solid[0] + 2) % 4 : solid[1] == 1 ? 2 : 1;
    return true;
}

}  // namespace

void FindReferenceVertex(const OVQuadEdges& edges, uint32_t sideCodes[4]) {
    const auto vertex = [&](int i) -> const OVPoint_<int>& { return edges[i & 3].GetStartPoint(); };
    int top = 0;
    for (int i = 1; i < 4; ++i) {
        if (vertex(i).y < vertex(top).y) top = i;
    }

    const OVPoint_<int>&corner = vertex(top), &next = vertex(top + 1), &previous = vertex(top + 3);
    // A vertical edge counts as the steepest. Testing for it first also keeps a division by 0 out
    // of the comparison.
    const bool nextIsSteeper =
        corner.x == next.x || (corner.x != previous.x && SteepnessOf(corner, next) > SteepnessOf(corner, previous));
    const int topEdge = nextIsSteeper ? top + 3 : top;
    // Edge i starts at vertex i, and the edge after the top one becomes the right side, so the
    // vertices must run clockwise in the image.
    sideCodes[topEdge & 3] = 0;
    sideCodes[(topEdge + 2) & 3] = 1;
    sideCodes[(topEdge + 3) & 3] = 2;
    sideCodes[(topEdge + 1) & 3] = 3;
}

CodeAreaEdgeSet::CodeAreaEdgeSet(LVX_CodeArea* codeArea) : codeArea(codeArea), snapshotEdges(codeArea->GetEdges()) {
    FindReferenceVertex(codeArea->GetEdges(), sideCodes);
}

CodeAreaEdgeSet::CodeAreaEdgeSet(const OV_LineSegmentEnhanced& line, uint32_t sideCode) {
    snapshotEdges[0] = edges[0] = line;
    sideCodes[0] = sideCode;
}

// Changes made through this reference reach the area itself, while snapshotEdges keeps its copy.
OVQuadEdges& CodeAreaEdgeSet::GetEdges() { return codeArea ? codeArea->GetEdges() : edges; }

uint32_t CodeAreaEdgeSet::GetGroups() const {
    if (!codeArea) return formats.groups;
    const BarcodeFormatContainer& zone = codeArea->formats;
    // What is known of DataMatrix edges goes by the sides of the finder, and the statistics mode doesn't tell them.
    const bool isTurnUnknown = zone.IsFormat(BFG_DATAMATRIX) && !(zone.confirmedGroups & BFG_DATAMATRIX) &&
                               codeArea->localizationMode == LM_STATISTICS;
    return isTurnUnknown ? BFG_DATAMATRIX | BFG_QR : zone.groups;
}

// Old vertex k becomes vertex 0. A turn of 0 is accepted and changes nothing.
void CodeAreaEdgeSet::ReorderVertices(int k) {
    if (!codeArea || k < 1 || k > 3) return;
    codeArea->ReorderVertices(k);
    // The sides are read from the area's edges, so this must follow their reordering.
    FindReferenceVertex(codeArea->GetEdges(), sideCodes);
    std::rotate(snapshotEdges.begin(), snapshotEdges.begin() + k, snapshotEdges.end());
    RotateByVertices(codeArea->finderPatterns, k);
    RotateByVertices(codeArea->edgeStates, k);
}

void CodeAreaEdgeSet::NormalizeVertexOrder() {
    if (!codeArea) return;
    const BarcodeFormatContainer& groups = codeArea->formats;
    int turn = 0;
    if (groups.HasAnyFormat(BFG_QR)) {
        if (!(groups.confirmedGroups & BFG_QR)) return;
        turn = TurnOfQR(*codeArea);
    } else if (groups.HasAnyFormat(BFG_LINEAR | BFG_DATABAR)) {
        if (codeArea->directionState != RD_ALONG_SECOND_EDGE) return;
        turn = 1;
        codeArea->directionState = RD_ALONG_FIRST_EDGE;
    } else if (groups.HasAnyFormat(BFG_PDF417)) {
        // The turn must be taken before the direction and the reversal are reset. After the reset,
        // a second call finds a turn of 0.
        turn = TurnOfPDF417(*codeArea);
        codeArea->directionState = RD_ALONG_FIRST_EDGE;
        codeArea->pdf417.reversed = false;
    } else if (groups.HasAnyFormat(BFG_DATAMATRIX)) {
        if (!FindTurnOfDataMatrix(*codeArea, turn)) return;
    } else if (!groups.HasAnyFormat(BFG_AZTEC)) {
        return;
    }
    // Aztec arrives with a turn of 0, so only its angle is set. The angle comes last because it
    // depends on which vertex is first.
    ReorderVertices(turn);
    codeArea->SetAngle(codeArea->GetOrientationAngle(360));
}

// The size is read at once, so the image must not be null.
BdAdjusterBase::BdAdjusterBase(CodeAreaEdgeSet* edgeSet, const OVMatrix* image)
    : image(image), imageWidth(image->GetCols()), imageHeight(image->GetRows()), edgeSet(edgeSet) {}

}  // namespace orvane::lvx
