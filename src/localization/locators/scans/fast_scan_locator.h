#pragma once

#include <vector>

#include "localization/locators/scans/fast_scan_image.h"
#include "localization/locators/scans/fast_scan_labels.h"
#include "localization/search/fast_scan_records.h"

namespace orvane::lvx {

// Finds linear codes on a few rows of a grey image, from coarse to fine, and follows their bars from there.
class FastScanLocator {
public:
    using Records = std::vector<FastScanZoneRecord>;

    FastScanLocator(const OVRef<OVMatrix>& grey, const OV_BinarizationModeSetting& setting, int scanStride,
                    bool isTurned);

    const FastScanImage& GetImage() const { return mImage; }
    FastScanLabels& GetLabels() { return mLabels; }

    // Tries the next place that looks like bars. True when it led to a zone, which isn't among the records yet.
    bool CreateCodeAreas(const Records& records, FastScanZoneRecord& record);
    bool HasMore() const { return mCurrentRow < mRows.size(); }

    // Follows the bars of a zone to their ends and marks the place; later zones there repeat it. A decoded zone takes
    // over the ends.
    void ScanLines(FastScanZoneRecord& zone, int number, bool refinesArea);

private:
    void ScanBand();
    bool IsCandidateTaken(const FastScanCandidate& candidate) const;
    void GoToNextCandidate();

    FastScanImage mImage;
    FastScanLabels mLabels;
    std::vector<int> mRows;
    int mBandStep = 0;
    size_t mCurrentRow = 0;
    // Of the current band: its rows, and the places that look like bars.
    std::vector<RunList> mBandRuns;
    std::vector<FastScanCandidate> mCandidates;
    size_t mNextCandidate = 0;
};

// The rows to look at, each with one row `bandStep` above and one below it.
struct FastScanRowPlan {
    std::vector<int> rows;
    int bandStep = 0;
};
FastScanRowPlan BuildScanRows(int height, int scanStride);

// Stretches of bar-like blocks.
void FindCandidateStretches(const RunList& runs, int bandLine, std::vector<FastScanCandidate>& candidates);

// The rectangle along leaning bars around a zone whose upper and lower side are level.
OVQuadPoints BuildLeaningQuad(const OVQuadPoints& quad, float slope, int width, int height);

}  // namespace orvane::lvx
