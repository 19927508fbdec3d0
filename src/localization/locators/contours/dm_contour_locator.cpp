#include "localization/locators/contours/dm_contour_locator.h"

#include <algorithm>

#include "platform/imaging/contour_classifier.h"

namespace orvane::lvx {

bool LVXDMContourLocator::IsLargeEnough(const ContourInfo& info) const {
    const int leastExtent = contourImage->dataMatrixMinExtent;
    return info.pointCount >= contourImage->dataMatrixMinPointCount &&
           (leastExtent <= 0 || std::min(info.extentLong, info.extentShort) >= leastExtent);
}

const std::vector<CodeConnBlock>* LVXDMContourLocator::Locate() {
    const std::vector<ContourInfo>& infos = contourImage->GetContourInfoSet();
    std::vector<CodeConnBlock> accepted;
    for (int contour : contourImage->dataMatrixCandidates) {
        if (contourImage->dataMatrixMinExtent > 0) contourImage->GetContourQuadVertices(contour);
        if (!IsLargeEnough(infos[contour])) continue;
        CodeConnBlock block;
        LVXContourClassifier(contourImage).RejudgeDataMatrix(contour, block);
        if (!(infos[contour].flags & ContourInfo::kAcceptedAsDataMatrix)) continue;
        block.contourIndex = contour;
        accepted.push_back(block);
    }
    std::stable_sort(accepted.begin(), accepted.end(),
                     [](const CodeConnBlock& a, const CodeConnBlock& b) { return a.score > b.score; });
    mBlocks.insert(mBlocks.end(), accepted.begin(), accepted.end());
    return &mBlocks;
}

}  // namespace orvane::lvx
