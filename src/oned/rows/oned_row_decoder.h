#pragma once

#include <cstdint>
#include <cstdlib>
#include <utility>
#include <vector>

#include "oned/characters/fragment_decoder.h"
#include "oned/oned_records.h"
#include "oned/rows/end_records.h"
#include "pipeline/code_area.h"
#include "platform/base/ovobjectbase.h"
#include "platform/base/ovpoint.h"
#include "platform/imaging/ov_matrix.h"
#include "platform/imaging/probe_line.h"

namespace orvane::lvx {

class LVXOnedDecoderBase;

struct OnedRunRequest {
    int unit = -1;
    int direction = 0;     // 1 after the unit, 0 before it
    int endPosition = -1;  // fine position that ends the run, -1 = none
    int otherUnit = -1;
};

struct OnedEndSearch {
    bool start = true, stop = true;  // which ends
    bool followsCharacters = true;   // of several good patterns, the one beside which most characters are read
    OnedRowMeasure measure = {};
};

// One scan row: its elements and the units found on it.
class LVXOnedRowDecoder : public OVObjectBase {
public:
    using Elements = std::vector<SegmentInfo>;
    using Edges = std::vector<DeblurredElementInfo>;

    LVXOnedRowDecoder(LVXOnedDecoderBase* decoder, OVPoint_<int> start, OVPoint_<int> end, bool reversed);
    LVXOnedRowDecoder(LVXOnedDecoderBase* decoder, int x1, int y1, int x2, int y2, const Elements& elements);
    LVXOnedRowDecoder(LVXOnedDecoderBase* decoder, const OVMatrix* image, const LVX_CodeArea* codeArea, bool reversed,
                      float position);

    bool InsertUnit(LVXOnedDecoderBase* decoder, int unitIndex);
    void SetRowSpan(OVPoint_<int> start, OVPoint_<int> end, bool reversed, bool keepEndFlags);
    int MergeNarrowElements(int minSpace, int minBar);
    float AverageWideSample(int kind, bool toFine) const;
    float AverageNarrowSample(int kind, bool toFine) const;
    void RescaleBesideEnd(int elementCount, int tag);
    Elements& GetElements() { return mElements; }
    int CountPixels(int firstElement, int lastElement) const;
    int GetPixelLength() const { return std::abs(mStartPoint.x - mEndPoint.x) + 1; }  // 10000 fine units

    std::pair<int, int> DecodeRow(const OnedEndSearch& search = {});  // the start and the stop unit, -1 = none
    void DecodeRowsFrom(int stage);                                   // 1 start, 2 stop, 3 middle guard, 4 gaps
    bool FindMiddleGuard(int first = -1, int last = -1);              // without a range around the middle
    void DecodeGapCharacter(int first, int last, std::vector<int>& units, bool afterMiddleGuard);
    int DecodeRunBesideUnit(const OnedRunRequest& request, bool insert);
    void CompleteExpandedEnds(OnedMatchOptions& options);
    bool MatchMiddleGuard(int first, int last, OnedPattern& guard);  // leaves the row as it is
    void PairEanUpcGuards(const LVXIFragmentDecoder* fragmentDecoder, std::vector<std::pair<int, int>>& pairs);

    int mRowNumber = -1;  // coordinate across the code
    int mStartUnit = -1, mStopUnit = -1, mMiddleGuardUnit = -1;
    bool mStartAnywhere = true, mStopAnywhere = true;  // else only within a module of the probe point
    std::vector<int> mUnitList;                        // in element order, gaps included
    int mSpanFirst = 0, mSpanLast = -1;                // decoded elements
    OVPoint_<int> mStartPoint, mEndPoint;
    int mBarWidthSum = -1, mElementCount = -1;
    uint64_t mFormat;
    int mEndUnits[4] = {-1, -1, -1, -1};  // by position tag
    int mEndStates[4] = {kUnreadEnd, kUnreadEnd, kUnreadEnd, kUnreadEnd};
    int mSecondEndUnits[4] = {-1, -1, -1, -1};
    bool mStartConfirmed = false, mStopConfirmed = false, mSupporting = false;
    LVXOnedDecoderBase* mDecoder;
    Elements mElements;

private:
    void TakeStop(int end, bool isShared);
    void DecodeGaps();
    bool FindMiddle(int& first, int& last) const;
    bool IsSymbolSpan(const OnedRunRequest& request, int lastUnit) const;
    void RestartAtFirstElement();
    void CoverWithGap(int first, int last);
    int CountPixelsOutside(int first, int last, int startX, int endX) const;
    void CutSpan(int first, int last, int startX, int endX);
    void RescaleSpan(int first, int last, int startX, int endX, int fineA, int fineB);
    void WidenSpan(int reachPixels, int fineSpan, int basePixels, int fineB);
    float AverageSample(int column, int kind, bool toFine) const;
};

}  // namespace orvane::lvx
