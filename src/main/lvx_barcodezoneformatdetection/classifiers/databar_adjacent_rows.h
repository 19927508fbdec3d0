#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "main/lvx_barcodezoneformatdetection/classifiers/databar_aligned_lines.h"

namespace orvane::lvx {

// Searches the rows above and below one that shows finders.
class DataBarRowSearch {
public:
    DataBarRowSearch(bool looseMatching, uint64_t enabledFormats, bool enableSequenceTest, float moduleSize)
        : mLooseMatching(looseMatching),
          mEnabledFormats(enabledFormats),
          mEnableSequenceTest(enableSequenceTest),
          mModuleSize(moduleSize) {}

    // New finders that form a symbol with those of the row are appended to them. True when there are any.
    bool Search(const DataBarScanRecord& row, bool reversed, int rowHeightHint, std::vector<DataBarFinderItem>& items);

    std::optional<DataBarFinderItem> rowA, rowB;  // the first finder of a row behind and before the one searched from

private:
    std::vector<DataBarFinderItem> SearchPart(const DataBarScanRecord& row, const OV_Quad& part,
                                              const DataBarSearchOrder& order,
                                              const std::vector<DataBarFinderItem>& known) const;

    bool mLooseMatching;
    uint64_t mEnabledFormats;
    bool mEnableSequenceTest;
    float mModuleSize;  // of the zone
};

}  // namespace orvane::lvx
