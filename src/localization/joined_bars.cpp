#include "localization/joined_bars.h"

#include <algorithm>

#include "oned/element_pattern.h"
#include "pipeline/format_groups.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

// A border around bars runs up and down each of them.
bool IsBorderLong(const ContourInfo& info) {
    constexpr int kLeastPoints = 120, kLeastRatio = 3;
    return info.pointCount >= std::max(kLeastPoints, kLeastRatio * (info.box.width + info.box.height));
}

// Lines across the bars look alike where they miss the scratch.
bool HasLikeLines(const OVMatrix& binary, const OV_Quad& quad) {
    constexpr size_t kFewestElements = 9;
    constexpr int kLeastSimilarity = 75, kLeastAlike = 2;
    const OVQuadPoints& v = quad.GetVertices();
    std::vector<ElementPattern> lines;
    for (float share : {0.1f, 0.25f, 0.4f, 0.6f, 0.75f, 0.9f}) {
        const auto between = [share](const OVPoint_<int>& a, const OVPoint_<int>& b) {
            return OVPoint_<int>(a.x + static_cast<int>(share * (b.x - a.x)),
                                 a.y + static_cast<int>(share * (b.y - a.y)));
        };
        const OV_BinaryImageProbeLine line({&binary, between(v[0], v[3]), between(v[1], v[2])}, 0);
        ElementPattern pattern(line.GetSegmentInfoVector());
        if (pattern.GetCount() >= kFewestElements) lines.push_back(std::move(pattern));
    }
    return std::any_of(lines.begin(), lines.end(), [&lines](const ElementPattern& line) {
        return std::count_if(lines.begin(), lines.end(), [&line](const ElementPattern& other) {
                   return line.CompareTo(other) >= kLeastSimilarity;
               }) > kLeastAlike;  // itself included
    });
}

}  // namespace

void LocateJoinedBars(const OVContourImg& contours, std::vector<OVRef<LVX_CodeArea>>& areas) {
    constexpr int kShortestBars = 10;  // pixels
    const std::vector<ContourInfo>& infos = contours.GetContourInfoSet();
    for (int i = 0; i < static_cast<int>(infos.size()); ++i) {
        if (infos[i].level % 2 != 0 || !IsBorderLong(infos[i])) continue;
        contours.GetContourQuadVertices(i);
        if (infos[i].extentShort < kShortestBars) continue;
        OVQuadPoints corners = infos[i].corners;
        const OVPoint_<int> centre = OV_Quad(corners).GetCentralPoint();
        const bool isKnown = std::any_of(areas.begin(), areas.end(), [&centre](const OVRef<LVX_CodeArea>& area) {
            return area->IsPointInQuadrilateral(centre);
        });
        if (isKnown) continue;
        for (int turn = 0; turn < 2; ++turn) {
            std::rotate(corners.begin(), corners.begin() + 1, corners.end());
            if (!HasLikeLines(*contours.GetBinaryImage(), OV_Quad(corners))) continue;
            const auto area = MakeOVRefOfObject<LVX_CodeArea>(contours.GetWidth(), contours.GetHeight());
            area->SetVertices(corners);
            area->formats.AddFormats(BFG_LINEAR);
            area->directionState = RD_ALONG_FIRST_EDGE;
            area->localizationMode = LM_CONNECTED_BLOCKS;
            area->angle = area->GetOrientationAngle(360);
            areas.push_back(area);
            break;
        }
    }
}

}  // namespace orvane::lvx
