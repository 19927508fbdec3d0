/*
 * Tests whether blocks or edge lines could be the bars of a postal code. Both entry points collect
 * bar widths and outline points, and refuse the group cheaply if the widths are too few or too
 * uneven. What is left gets the smallest rotated rectangle around its points, and scan lines
 * through the binary image decide. The rectangle serves as a temporary zone, so callers get just a
 * yes or no.
 */
#include "localization/locators/patterns/postal_bar_grouping.h"

#include <cmath>
#include <cstdlib>
#include <numeric>

#include "localization/locators/patterns/postal_verification.h"
#include "localization/shapes/bar_line_geometry.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

// The first edge of the zone must run along the code.
bool LiesAcross(int codeAngle, int edgeAngle) {
    constexpr int kDiagonal = 45;
    const int difference = codeAngle - edgeAngle;
    // Remainders taken both ways catch directions that nearly agree after a half turn: a
    // difference of 170 passes the first test but leaves 190 % 180 = 10 in the second, so it isn't
    // across. 90 passes all three. Differences are expected within 360 either way.
    return std::abs(difference) % 180 > kDiagonal && (360 - difference) % 180 > kDiagonal &&
           (difference + 360) % 180 > kDiagonal;
}

bool CheckBarGroupQuad(const OVContourImg& contours, const std::vector<OVPoint_<int>>& points, int codeAngle) {
    const OVRef<OVMatrix>& image = contours.GetBinaryImage();
    if (!image) return false;
    LVX_CodeArea area(image->GetCols(), image->GetRows());
    const OVRotatedRect rect = CalcMinAreaRectOfPoints(points);
    OVQuadPoints vertices;
    GetRotatedRectVertices(rect, vertices);
    area.SetVertices(vertices);
    // Starting one vertex later makes a neighbouring edge the first one, as the verification scans
    // from the second edge to the fourth.
    if (LiesAcross(codeAngle, static_cast<int>(rect.angle) + 180)) area.ReorderVertices(1);
    return VerifyPostalCodeArea(*image, area, AllowsFewBars(contours), nullptr);
}

}  // namespace

bool IsUniformWidthSet(const std::vector<int>& widths) {
    if (widths.empty()) return false;
    const auto count = static_cast<float>(widths.size());
    // Summing in 64 bits keeps many large widths from overflowing.
    const float mean = static_cast<float>(std::accumulate(widths.begin(), widths.end(), int64_t{0})) / count;
    if (!(mean > 0)) return false;
    float deviation = 0;
    for (const int width : widths) deviation += std::fabs(static_cast<float>(width) - mean);
    deviation /= count * mean;
    // The deviation is the mean distance from the mean, as a share of it. Widths 3, 4, 4, 5 give 2
    // / 16 = 0.125 and pass. Widths 2 and 4 give 0.33 and fail, while 1 and 2 also give 0.33 but
    // pass because their mean is below 2.
    return deviation < 0.21f || (mean < 5 && deviation < 0.285f) || (mean < 2 && deviation < 0.4f);
}

bool EvaluatePostalBarGroup(const OVContourImg& contourImage, const std::vector<int>& blockIndices) {
    constexpr size_t kFewestBlocks = 3;
    if (blockIndices.size() < kFewestBlocks) return false;
    std::vector<int> widths;
    std::vector<OVPoint_<int>> points;
    for (const int index : blockIndices) {
        const CodeConnBlock& block = GetBarBlock(contourImage, index);
        widths.push_back(block.shortSide);
        points.insert(points.end(), block.vertices.begin(), block.vertices.end());
    }
    return IsUniformWidthSet(widths) &&
           CheckBarGroupQuad(contourImage, points, GetBarBlock(contourImage, blockIndices.front()).angle + 90);
}

bool CollectPostalBarLines(const OVContourImg& contourImage, OVImgLineSet& lineSet,
                           const std::vector<GroupMember>& records) {
    constexpr size_t kFewestEdges = 6;
    constexpr double kLeastShare = 0.4;
    const std::vector<OV_ContourLine>& lines = lineSet.GetLinesVec();
    std::vector<int> widths;
    std::vector<OVPoint_<int>> points;
    size_t paired = 0;
    for (const GroupMember& record : records) {
        // Flagged records count in twos, and the first of each two supplies the width. A value of
        // 2.6 becomes 3 + 1 = 4.
        if (record.flag && paired++ % 2 == 0) widths.push_back(MathUtils::round(record.value) + 1);
        points.push_back(lines[record.index].GetStartPoint());
        points.push_back(lines[record.index].GetEndPoint());
    }
    // Of 20 records at least 8 must be paired. Passing this test also means that records isn't
    // empty, which front() below relies on.
    if (paired < kFewestEdges || static_cast<double>(paired) < kLeastShare * static_cast<double>(records.size())) {
        return false;
    }
    return IsUniformWidthSet(widths) &&
           CheckBarGroupQuad(contourImage, points, lines[records.front().index].GetAngle(360));
}

}  // namespace orvane::lvx
