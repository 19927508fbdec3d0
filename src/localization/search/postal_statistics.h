#pragma once

#include <optional>
#include <vector>

#include "localization/shapes/bar_block_group.h"
#include "platform/base/ovquad.h"
#include "platform/imaging/image_line_set.h"

// Where many short parallel bars stand close together there may be a postal code. These take the densest cell of an
// index, keep the bars of one direction that lie in one band, and order them along the code.
namespace orvane::lvx {

// A bar, or a line along the edge of one.
struct PostalBar {
    OVPoint_<int> centre;
    int angle;  // 0..179
    float length;
    bool isErased = false;
};

class PostalStatistics {
public:
    // Bars under a zone that was found are not counted any more.
    void EraseInRegion(const OVQuadPoints& region);
    void Erase(const std::vector<int>& bars);

protected:
    PostalStatistics(int imageWidth, int imageHeight, int indexExponent)
        : mWidth(imageWidth), mHeight(imageHeight), mIndex(imageHeight, imageWidth, indexExponent) {}

    // The members of the densest cell; empty when none has as many as wanted.
    std::vector<int> GetDensestCell(int leastCount, PolygonBlock& cell);
    // Across the bars, by the lines from one to another of about the same length. The reference is a first guess.
    int RefineDirection(const std::vector<int>& bars, int reference) const;

    const int mWidth, mHeight;
    OVSpatialIndexOfPolygons mIndex;  // of the centres
    std::vector<PostalBar> mBars;
};

class PostalBlockStatistics : public PostalStatistics {
public:
    explicit PostalBlockStatistics(const OVContourImg& contours);
    // Fills in the blocks of a group and its angle hint; false when there is no further group.
    bool NextBlockGroup(BarBlockGroup& group);

private:
    std::vector<int> SelectBandByProjection(int direction, const std::vector<int>& blocks) const;
    int OrderGroupAlongDirection(int direction, std::vector<int>& blocks) const;

    const OVContourImg& mContours;
};

class PostalLineStatistics : public PostalStatistics {
public:
    explicit PostalLineStatistics(OVImgLineSet& lineSet);
    bool NextLineGroup(std::vector<GroupMember>& members);  // false when there is no further group

private:
    struct AnglePeak;
    std::vector<AnglePeak> FindAnglePeaks(const std::vector<int>& lines) const;
    std::vector<int> SelectLineGroupInCell(const std::vector<int>& cell, int& angle);
    std::vector<int> SelectLineBandByProjection(int direction, const std::vector<int>& lines) const;
    void OrderLineGroup(int angle, std::vector<int> lines, std::vector<GroupMember>& members) const;

    const std::vector<OV_ContourLine>& mLines;
};

}  // namespace orvane::lvx
