#pragma once

#include <vector>

#include "main/lvx_barcodezoneformatdetection/classifiers/databar_adjacent_rows.h"
#include "main/lvx_barcodezoneformatdetection/classifiers/databar_finder_grouping.h"
#include "main/lvx_barcodezoneformatdetection/classifiers/databar_finder_search.h"
#include "main/lvx_barcodezoneformatdetection/classifiers/linear_classifier.h"

namespace orvane::lvx {

// GS1 DataBar, by its finder patterns. Leaves on the zone where they stand, and in which rows.
class DataBarClassifier : public OneDBarcodeClassifier {
public:
    DataBarClassifier(const OVMatrix* image, const LVX_CodeArea& codeArea, uint64_t enabledFormats);
    void ComputeFeatures() override;
    bool UpdateCodeArea(LVX_CodeArea& codeArea) override;

private:
    enum Level { kNone, kWeak, kStrong };

    DataBarScanRecord MakeScan() const;
    Level SearchWholeScan(DataBarScanRecord& scan);
    Level SearchRowBands(const DataBarScanRecord& scan);
    bool MayBeBlurred(const DataBarScanRecord& scan) const;
    bool MayHaveLowRows(const DataBarScanRecord& scan) const;
    // These take finders that form a symbol; level none when they don't.
    Level JudgeFinders(const DataBarScanRecord& scan, std::vector<DataBarFinderItem>& items);
    Level JudgeWithCutFinders(DataBarScanRecord& scan, std::vector<DataBarFinderItem>& items);
    Level RateFinders(const DataBarGroup& group, bool hasRows) const;
    Level JudgeSingleFinders(const std::vector<DataBarFinderItem>& items) const;

    void ConfirmDataBar(LVX_CodeArea& codeArea) const;
    void DescribeRows(const OVQuadEdges& edges, CodeAreaGroupInfo& record) const;
    float MeasureModuleSize() const;

    bool mIsReversed;  // the scan runs against the direction of the zone's edges
    bool mIsStacked = false;
    bool mFoundOnAlignedLines = false;
    Level mLevel;
    float mBestScore;
    std::vector<DataBarFinderItem> mItems;  // of the accepted scan, else of the first that showed any
    std::vector<DataBarFinderRow> mRows;    // of the best group
    DataBarRowSearch mRowSearch;
};

}  // namespace orvane::lvx
