/*
 * Draws small symbols as binary images, hands AlignBorders a quad that fits them well or badly,
 * and compares the vertices it leaves with the known corners. The sparse symbol has 15 modules of
 * 2 pixels behind a margin of 20, so it spans pixels 20 to 49, and the expected quads count both
 * ends. Before each call FindReferenceVertex fills the side codes from the same quad, because
 * AlignBorders takes from them which way is outward.
 */
#include "main/lvx_barcodezoneformatdetection/border_alignment.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <opencv2/imgproc.hpp>
#include <string>
#include <vector>

#include "main/lvx_barcodezoneformatdetection/code_area_edge_set.h"
#include "testing/symbol_zone.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

constexpr int kModulePixels = 2;

// Modules on the border are dark here and there only, and fewer the farther right.
cv::Mat DrawSparseSymbol(const std::string& firstRow = "#.#..#.......#.") {
    // The loops take the width from the number of rows, so each row, firstRow too, must hold as
    // many modules as there are rows.
    const std::vector<std::string> modules = {
        firstRow,          ".##.####.#.##..", "###.#.##.##.#.#", "..#.##.##.#.##.", ".#.###.#.###.##",
        "#.##.##.##.#.#.", ".##.#.###.##.#.", "#.#.##.#.##.##.", ".##.#.##.#.#.##", ".#.##.#.##.###.",
        "#.#.##.##.#.#..", ".##.#.#.##.#.#.", "#.##.##.#.##.#.", ".#.#.#.##.#.#..", "#..#......#...#"};
    const int size = static_cast<int>(modules.size()) * kModulePixels, margin = 20;
    cv::Mat ink = cv::Mat::zeros(size + 2 * margin, size + 2 * margin, CV_8U);
    for (int y = 0; y < size; ++y) {
        for (int x = 0; x < size; ++x) {
            if (modules[y / kModulePixels][x / kModulePixels] == '#') ink.at<uchar>(y + margin, x + margin) = 255;
        }
    }
    return ink;
}

// Compares vertices of the same index: the right corners in another order count as far off.
double FarthestVertex(const OV_Quad& quad, const OVQuadPoints& truth) {
    double farthest = 0;
    for (int i = 0; i < 4; ++i) farthest = std::max(farthest, quad.GetVertices()[i].DistanceTo(truth[i]));
    return farthest;
}

TEST(BorderAlignment, TurnsEdgesThatTouchLittleInk) {
    const OVQuadPoints truth = {{{20, 20}, {49, 20}, {49, 49}, {20, 49}}};
    struct Case {
        const char* name;
        OVQuadPoints found;
        bool hasNeighbour;
    };
    for (const Case& c : std::vector<Case>{
             {"one edge tilted", {{{20, 20}, {49, 23}, {49, 49}, {20, 49}}}, false},
             {"all tilted", {{{18, 21}, {48, 18}, {51, 48}, {21, 51}}}, false},
             {"print beside it", {{{20, 20}, {49, 23}, {49, 49}, {20, 49}}}, true},
         }) {
        cv::Mat ink = DrawSparseSymbol();
        // Fills rows 0 to 19, right up to the symbol. Without clear paper beside the top edge
        // AlignBorders has to leave the quad exactly as it was found.
        if (c.hasNeighbour) ink(cv::Rect(0, 0, 70, 20)).setTo(255);
        OV_Quad quad(c.found);
        uint32_t sideCodes[4];
        FindReferenceVertex(quad.GetEdges(), sideCodes);
        AlignBorders(*BinaryImage(ink), sideCodes, kModulePixels, false, quad);
        if (c.hasNeighbour) {
            EXPECT_EQ(quad.GetVertices(), c.found) << c.name;
        } else {
            // Lets a vertex be one pixel off both ways (1.41), but not two pixels one way.
            EXPECT_LE(FarthestVertex(quad, truth), 1.5) << c.name;
        }
    }
}

TEST(BorderAlignment, ReachesADarkModuleInTheCorner) {
    const OVQuadPoints truth = {{{20, 20}, {49, 20}, {49, 49}, {20, 49}}};
    OV_Quad quad(truth);
    uint32_t sideCodes[4];
    FindReferenceVertex(quad.GetEdges(), sideCodes);
    // The last three modules of this row are dark, so ink fills the corner where the default row
    // leaves paper. The quad starts out right and must not be turned away from it.
    AlignBorders(*BinaryImage(DrawSparseSymbol("#.........#.###")), sideCodes, kModulePixels, false, quad);
    EXPECT_LE(FarthestVertex(quad, truth), 1);
}

// Opposite edges that a camera has tilted stay so.
TEST(BorderAlignment, KeepsPerspective) {
    cv::Mat ink = cv::Mat::zeros(140, 140, CV_8U);
    // The upper edge falls by 8 pixels over 90 and the lower one rises as much, about 5 degrees
    // each, so making them parallel would miss the corners by more than the 2 pixels allowed.
    const OVQuadPoints truth = {{{20, 20}, {110, 28}, {110, 102}, {20, 110}}};
    std::vector<cv::Point> corners;
    for (const OVPoint_<int>& vertex : truth) corners.emplace_back(vertex.x, vertex.y);
    cv::fillConvexPoly(ink, corners, 255);
    OV_Quad quad(truth);
    uint32_t sideCodes[4];
    FindReferenceVertex(quad.GetEdges(), sideCodes);
    AlignBorders(*BinaryImage(ink), sideCodes, 4, false, quad);
    EXPECT_LE(FarthestVertex(quad, truth), 2);
}

}  // namespace
}  // namespace orvane::lvx
