/*
 * Runs the search for the module grid of one bent QR code and afterwards moves its finder pattern
 * records into the straightened image. Construction does all the searching: the records are scaled
 * first, then either lines are fitted along the finder patterns in a fixed order of steps, or the
 * pattern centres go to the detection of the code's bounds. What each road leaves behind, mFinders
 * or mBounds, decides later how GenerateDeskewedImage places the records.
 */
#include "deformation/gridfit/qr_grid.h"

#include <algorithm>

#include "platform/base/mathutils.h"

namespace orvane::lvx {

ResistDeformationQRCode::ResistDeformationQRCode(const OVRef<OVMatrix>& greyImage, float moduleSize,
                                                 const LVX_CodeArea& codeArea, int scale,
                                                 const DeformationResistingModeSetting& modeSetting,
                                                 OVContourImg* contourImage)
    : ResistDeformationByLines(greyImage, moduleSize, codeArea, scale, modeSetting, contourImage),
      mContourImage(contourImage) {
    // Written as a negation so that NaN is turned away along with zero and negative sizes.
    if (!(mContext.moduleSize > 0)) return;
    TakePatternRecords(codeArea, scale);
    if (TakesLineRoad()) {
        FitLines();
        return;
    }
    std::vector<OVPoint_<int>> centres;
    for (const FinderPatternRecord& record : mPatternRecords) {
        centres.emplace_back(MathUtils::truncate(record.centreX), MathUtils::truncate(record.centreY));
    }
    DetectCodeBounds(codeArea, true, centres);
}

void ResistDeformationQRCode::TakePatternRecords(const LVX_CodeArea& codeArea, int scale) {
    std::copy_n(codeArea.finderPatterns, 4, mPatternRecords);
    for (FinderPatternRecord& record : mPatternRecords) {
        // A negative score marks a corner without a pattern, so its numbers stay unscaled.
        if (record.score < 0) continue;
        record.moduleSize *= float(scale);
        record.centreX *= float(scale);
        record.centreY *= float(scale);
    }
}

void ResistDeformationQRCode::FitLines() {
    FindCentralRegion();
    SeedGroups();
    if (!FitFinderPatternLines()) return;
    RegroupLines();
    ResolvePatternGroups();
    LocateAlignmentPatterns();
    LinkAlignmentPatternLines();
    AssembleLineLists();
    CompleteTimingLines();
    FindBorderLines();
    TraceLineGroups();
    LinkGroupEnds();
    if (!mContext.IsNeedExiting()) BuildQRCrossingGrid();
}

// Joining merges groups, so a stored index may name one that was taken into another. The later
// steps need the index of the group that remains.
void ResistDeformationQRCode::ResolvePatternGroups() {
    for (FinderLines& finder : mFinders) {
        if (!finder.found) continue;
        for (auto& groups : finder.groups) {
            for (int& group : groups) group = mContext.Representative(group);
        }
    }
}

bool ResistDeformationQRCode::GenerateDeskewedImage(LVX_CodeArea& codeArea, OVRef<OVMatrix>& outImage,
                                                    int scale) const {
    constexpr float kCentre = 4.5f, kHalfPattern = 3.5f;  // modules, with a margin of one around the code
    constexpr int kFoundScore = 90;
    if (!ResistDeformationByLines::GenerateDeskewedImage(codeArea, outImage, scale)) return false;
    const float moduleSize = codeArea.moduleSize;
    for (int i = 0; i < 4; ++i) {
        FinderPatternRecord& record = codeArea.finderPatterns[i];
        if (mBounds) {
            // Place 4 + i among the tracked points holds the moved centre of record i.
            if (mPatternRecords[i].score <= 0) continue;
            record.moduleSize = moduleSize;
            record.centreX = float(mBounds->trackedPoints[size_t(4 + i)].x);
            record.centreY = float(mBounds->trackedPoints[size_t(4 + i)].y);
            continue;
        }
        record.score = mFinders[i].found ? kFoundScore : -1;
        if (!mFinders[i].found) continue;
        const bool isLeft = i == kTopLeft || i == kBottomLeft, isTop = i == kTopLeft || i == kTopRight;
        record.moduleSize = moduleSize;
        // The image is upright, so its size gives the centres. With modules of 10 pixels and 230
        // columns, the left centre is at 45, the right one at 185, and the left square runs from
        // 10 to 80.
        record.centreX = isLeft ? kCentre * moduleSize : float(outImage->GetCols()) - kCentre * moduleSize;
        record.centreY = isTop ? kCentre * moduleSize : float(outImage->GetRows()) - kCentre * moduleSize;
        const float half = kHalfPattern * moduleSize;
        const int left = MathUtils::round(record.centreX - half), right = MathUtils::round(record.centreX + half),
                  top = MathUtils::round(record.centreY - half), bottom = MathUtils::round(record.centreY + half);
        record.corners = {OVPoint_<int>(left, top), {right, top}, {right, bottom}, {left, bottom}};
    }
    return true;
}

}  // namespace orvane::lvx
