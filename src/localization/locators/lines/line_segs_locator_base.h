#pragma once

#include <cstdint>
#include <vector>

#include "localization/shapes/bar_block_group.h"
#include "localization/shapes/zone_locator_base.h"

namespace orvane::lvx {

// What the locators of one run know of each contour line. The classes of seeds are bits, too.
enum LineStatus : uint8_t {
    LS_RECONSIDER = 0x01,  // may be classified again
    LS_BAR_SEED = 0x02,
    LS_FINDER_SEED = 0x04,  // side of a QR finder pattern
    LS_L_SEED = 0x08,       // arm of a DataMatrix code
    LS_EXAMINED = 0x10,     // nothing was found from it
    LS_IN_BARS = 0x20,
    LS_IN_FINDER = 0x40,
    LS_IN_L = 0x80,
    LS_TAKEN = 0xFF,  // by the group that is growing
};
constexpr bool IsConsumed(uint8_t status) { return status >= LS_EXAMINED && !(status & LS_RECONSIDER); }

// A line that meets one end of another at about a right angle.
struct EndNeighbourRecord {
    int line = -1;
    bool junctionAtFirstVertex = false;
    bool sharesVertex = false;
    int angleClass = 0;  // 0 to 9 degrees off the right angle 0, to 19 degrees 1, to 44 degrees 2
};

// Parallel lines beside a seed, such as the edges of bars.
struct ParallelLineGroup {
    std::vector<GroupMember> members;
    OVQuadPoints quad;  // along the upper ends from the last to the first line, then along the lower ends
    int median = -1;    // line of median length in groups of ten and more
};

// Asks for the time limit once in so many steps.
class TimePoll {
public:
    explicit TimePoll(const OVContourImg& contours) : mContours(contours) {}
    bool IsTimeUp() {
        constexpr int kStepsBetweenPolls = 500;
        return ++mSteps % kStepsBetweenPolls == 0 && mContours.IsNeedExiting();
    }

private:
    const OVContourImg& mContours;
    int mSteps = 0;
};

// What the locators share that work on the contour lines of an image. They stop with nothing found when the time is up:
// their caller asks the contour image.
class LVXLineSegsLocatorBase : public virtual LVXBarcodeZoneLocatorBase {
public:
    LVXLineSegsLocatorBase(OVContourImg* contourImage, OVImgLineSet* lineSet, std::vector<uint8_t>& status,
                           uint64_t formats);

    // Gives the lines of a zone that no locator has used a mark. False when the time is up.
    bool MarkLinesInQuad(const OVQuadPoints& quad, uint8_t mark, bool alsoReconsider) const;
    float CalcZeroPixelRatioInQuad(const OVQuadPoints& quad) const;  // share of paper, not a number without pixels

    // The level is that of the spatial index on which the seed was found. Empty for seeds below ten pixels.
    ParallelLineGroup GrowParallelLineGroup(int seed, int level) const;

    // Sorts a group of bar edges and pairs those of one bar.
    static void PairBarEdges(const OVContourImg& contourImage, OVImgLineSet& lineSet, std::vector<GroupMember>& group);

    // The lines that meet an end of the seed, 0 its first vertex. False when these are more than three, or time is up.
    bool CollectEndNeighbourLines(int seed, int end, std::vector<EndNeighbourRecord>& out) const;

protected:
    const OV_ContourLine& Line(int index) const { return (*lines)[index]; }
    uint8_t& StatusOf(int line) const { return (*mStatus)[line]; }
    bool IsClean(int line, int limit) const;  // follows its contour closely
    std::vector<OVPoint_<int>> GetCellsOf(const OVQuadPoints& quad, int exponent) const;

    std::vector<uint8_t>* mStatus;  // borrowed, a byte of LineStatus for each line
    uint64_t mFormats;
    const OVSpatialIndexOfLines* mLineIndex;  // borrowed, may be null
    int mWidth, mHeight;                      // of the image

private:
    void CollectAlongChain(int seed, int end, std::vector<EndNeighbourRecord>& out) const;
};

}  // namespace orvane::lvx
