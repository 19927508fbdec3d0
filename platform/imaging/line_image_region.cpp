/*
 * Searches a region's contours for lines and leaves them either in a line set shared by the image,
 * if one was given, or in the region itself. mHasOwnLines tells which of the two is current: a
 * search clears it when the shared set took the lines, and GetLineSet then fetches them once.
 */
#include "platform/imaging/line_image_region.h"

#include "platform/imaging/contour_line_finder.h"

namespace orvane {

OVLineImgRegion::OVLineImgRegion(const OVRef<OVContourImgBase>& contours, const OVRef<OVImgLineSet>& imageLines,
                                 int minLineLength, int maxLines)
    : mContours(contours), mImageLines(imageLines), mMinLineLength(minLineLength), mMaxLines(maxLines) {}

void OVLineImgRegion::FindAllContourLines(bool joinStraight, const char*, int maxGap) {
    if (!mContours) return;
    std::vector<OV_ContourLine> lines =
        FindContourLines(*mContours, {mLeastContourPoints, mMinLineLength, mMaxLines, joinStraight, maxGap});
    mHasOwnLines = !mImageLines;
    if (mImageLines) {
        mLines.clear();
        mImageLines->TakeLines(std::move(lines));
    } else {
        mLines = std::move(lines);
    }
}

void OVLineImgRegion::MergeLines(const std::vector<OV_ContourLine>& lines, int, int maxGap, const char*) {
    if (!mContours) return;
    // The joined list is finished before mLines is replaced, so `lines` may be the very list that
    // GetLineSet returned.
    mLines = JoinContourLines(lines, *mContours, maxGap);
    mHasOwnLines = true;
}

std::vector<OV_ContourLine>& OVLineImgRegion::GetLineSet() {
    if (!mHasOwnLines) {
        mLines = mImageLines->GetLinesVec();
        mHasOwnLines = true;
    }
    return mLines;
}

}  // namespace orvane
