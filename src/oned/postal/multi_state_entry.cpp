/*
 * Finds out which kind of postal code an area holds and hands it to the decoder for that kind.
 * Where the kind is undecided, four rows are probed and compared by how many runs they meet, since
 * bars of lesser reach drop out of the outer rows. The decoders share these four lines and some
 * steps replace them, so the order of attempts matters. Two further entries count runs for a
 * caller or decode along points already set in the code area.
 */
#include "oned/postal/multi_state_entry.h"

#include <algorithm>

#include "oned/postal/four_state_reading.h"
#include "oned/postal/two_state_codes.h"
#include "oned/postal/two_track_pharmacode.h"
#include "pipeline/line_evenness.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

using ResultRef = OVRef<matrixcore::Result>;

// Longer runs come first; a line that begins another one does too.
bool Precedes(const ScanRuns& a, const ScanRuns& b) {
    // The first difference decides: lengths 9, 4 precede 9, 3, 2, although the second line has
    // more runs.
    return std::lexicographical_compare(a.begin(), a.end(), b.begin(), b.end(),
                                        [](const SegmentInfo& x, const SegmentInfo& y) {
                                            return x.length != y.length ? x.length > y.length : x.index < y.index;
                                        });
}

// Tells the kind of a code by how many bars and spaces four lines meet.
class LVXMultiStateBarcodeDecoder : public LVXMultiStateBarcodeDecoderBase {
public:
    using LVXMultiStateBarcodeDecoderBase::LVXMultiStateBarcodeDecoderBase;

    ResultRef DecodeAnyKind() {
        ProbeLines();
        moduleWidth = FindMedianBar();
        if (moduleWidth <= 0) return {};
        // Tried first, as it does not depend on postal formats being wanted. A result with
        // confidence 0 does not end the search.
        if (const ResultRef result = DecodeKind(MSK_TWO_TRACK); result && result->getConfidence() > 0) return result;
        if (!IsWanted(BF_POSTALCODE)) return {};
        // Equal counts on the four lines show no difference in reach, and a middle line of a
        // single run crosses no edge of a bar.
        if (IsOrdinaryBarcode() || Line(1).size() == 1 || Line(2).size() == 1) return {};
        // Two steady sides with different counts, such as 21, 21, 41, 41, suit bars of two
        // heights. One steady side also leads to the two-state decoder first; with none, more rows
        // decide.
        const bool isUpperSteady = Count(0) == Count(1), isLowerSteady = Count(2) == Count(3);
        int kind = MSK_TWO_STATE;
        if (isUpperSteady && isLowerSteady) {
            constexpr size_t kMostRunsOfPharmacode = 35;
            const bool isLong = Count(0) > kMostRunsOfPharmacode || Count(3) > kMostRunsOfPharmacode;
            if (!isLong && Count(0) != Count(3)) return DecodeSteadyLines();
            if (!isLong) return {};
        } else if (!isUpperSteady && !isLowerSteady) {
            kind = ChooseByMoreLines();
        }
        const ResultRef result = DecodeKind(kind);
        return result && result->getConfidence() > 0 ? result : ResultRef();
    }

private:
    ScanRuns& Line(int index) const { return (*scanLines)[index]; }
    size_t Count(int index) const { return Line(index).size(); }
    int RowAt(double share) const { return static_cast<int>(share * image->GetRows()); }
    void ProbeUpper() { CollectScanLine(RowAt(0.3), Line(0)); }
    void ProbeLower() { CollectScanLine(RowAt(0.7), Line(3)); }

    void ProbeLines() {
        constexpr int kHighCode = 60;
        const bool isHigh = image->GetRows() > kHighCode;
        ProbeUpper();
        CollectScanLine(RowAt(isHigh ? 0.42 : 0.45), Line(1));
        CollectScanLine(RowAt(isHigh ? 0.58 : 0.55), Line(2));
        ProbeLower();
    }

    int FindMedianBar() const {
        std::vector<int> widths;
        for (const ScanRuns& line : *scanLines) {
            for (const SegmentInfo& run : line) {
                if (IsBar(run)) widths.push_back(run.finerLength);
            }
        }
        if (widths.empty()) return 0;
        // Of an even number this is the upper middle one: 40, 42, 44 and 300 give 44, so a few
        // merged bars hardly move it, as they would a mean.
        const auto median = widths.begin() + static_cast<ptrdiff_t>(widths.size() / 2);
        std::nth_element(widths.begin(), median, widths.end());
        return *median;
    }

    // Bars that all lines meet.
    bool IsOrdinaryBarcode() const { return Count(0) == Count(1) && Count(1) == Count(2) && Count(2) == Count(3); }

    bool IsEven(int line, bool force, int mode) const {
        int bars, spaces;
        float meanBar, meanSpace, score = 0;
        return LocatorScoreLines(Line(line), &bars, &spaces, &meanBar, &meanSpace, force, mode == 0 ? nullptr : &score,
                                 mode);
    }

    // Upper and lower lines meet different numbers of bars: one line sees the tall bars alone.
    ResultRef DecodeSteadyLines() {
        constexpr int kUnevenSpaces = 2;
        // The line with more runs is tested, since it meets the short bars too. Of the two middle
        // lines it is enough that one is even.
        const bool isRegular = IsEven(Count(0) < Count(3) ? 3 : 0, IsWanted(BF_PHARMACODE_TWO_TRACK), 0);
        if (!isRegular || (!IsEven(1, false, kUnevenSpaces) && !IsEven(2, false, kUnevenSpaces))) return {};
        return Make<LVXTwoStateBarcodeDecoder>().Decode();
    }

    int ChooseByMoreLines() {
        // Called with neither side steady. Equal counts in the middle, as in 21, 41, 41, 25, suit
        // two rows that both cross the part common to the bars of a four-state code.
        if (Count(1) == Count(2)) return MSK_FOUR_STATE;
        ScanRuns upper, lower;
        CollectScanLine(RowAt(0.375), upper);
        CollectScanLine(RowAt(0.625), lower);
        // Rows nearer the middle that meet no more runs than the outer ones speak for four states.
        // Otherwise a row that meets more takes the place of the outer line, which the two-state
        // decoder is then given.
        if (upper.size() <= Count(0) && lower.size() <= Count(3)) return MSK_FOUR_STATE;
        if (upper.size() > Count(0)) Line(0) = std::move(upper);
        if (lower.size() > Count(3)) Line(3) = std::move(lower);
        if (Precedes(Line(0), Line(1))) Line(0) = Line(1);
        if (Precedes(Line(3), Line(2))) Line(3) = Line(2);
        return MSK_TWO_STATE;
    }

    template <class Decoder>
    Decoder Make() const {
        Decoder decoder(codeArea, hints, image, scanLines);
        // A new decoder starts with -1, so the median has to be passed on.
        decoder.moduleWidth = moduleWidth;
        return decoder;
    }

    ResultRef DecodeKind(int kind) {
        if (kind == MSK_TWO_TRACK) return Make<LVXTwoTrackPharmaCodeDecoder>().Decode();
        if (kind == MSK_FOUR_STATE) return Make<LVXFourStateBarcodeDecoder>().Decode();
        if (kind != MSK_TWO_STATE) return {};
        if (const ResultRef result = Make<LVXTwoStateBarcodeDecoder>().Decode()) return result;
        // ChooseByMoreLines may have replaced the outer lines, so the four-state decoder gets them
        // probed afresh at their usual heights.
        ProbeUpper();
        ProbeLower();
        return Make<LVXFourStateBarcodeDecoder>().Decode();
    }
};

}  // namespace

void DecodeMultiStateCode(ResultRef& out, uint64_t, LVX_CodeArea* codeArea, OVMatrix* binaryImage, DecodeHints* hints) {
    // Comes before the reset, so without a picture or an area `out` keeps its former value.
    if (!binaryImage || binaryImage->empty() || !codeArea) return;
    MultiStateScanLines lines;
    out.Reset();
    switch (codeArea->postalState) {
        case MSK_TWO_STATE:
            out = LVXTwoStateBarcodeDecoder(codeArea, hints, binaryImage, &lines).Decode();
            break;
        case MSK_FOUR_STATE:
            out = LVXFourStateBarcodeDecoder(codeArea, hints, binaryImage, &lines).Decode();
            break;
        case MSK_TWO_TRACK:  // reads lines that only the search for the kind probes
        case MSK_UNDECIDED:
            out = LVXMultiStateBarcodeDecoder(codeArea, hints, binaryImage, &lines).DecodeAnyKind();
            break;
        default:
            break;
    }
}

void CountPostalRunsOnScanLines(std::vector<int>& runCounts, int lineCount, OVMatrix* binaryImage,
                                LVX_CodeArea* codeArea, DecodeHints* hints) {
    if (!binaryImage || binaryImage->empty() || !codeArea || lineCount < 1) return;
    // Null will do for the scan lines, as CollectScanLine writes to the runs it is given.
    const LVXPostBarcodeDecoder decoder(codeArea, hints, binaryImage, nullptr);
    // 100 rows and 4 lines give rows 20, 40, 60 and 80. With fewer rows than lineCount + 1 the
    // step is 0 and row 0 is counted each time. Counts go behind those already in the vector.
    const int step = binaryImage->GetRows() / (lineCount + 1);
    for (int i = 1; i <= lineCount; ++i) {
        ScanRuns runs;
        decoder.CollectScanLine(i * step, runs);
        runCounts.push_back(static_cast<int>(runs.size()));
    }
}

void DecodePostalAlongPresetLines(ResultRef& out, OVMatrix* image, LVX_CodeArea* codeArea, DecodeHints* hints) {
    constexpr size_t kPointsOfTwoState = 4, kPointsOfFourState = 6;
    if (!image || image->empty() || !codeArea) return;
    const std::vector<OVPoint_<int>>& points = codeArea->postalPoints;
    MultiStateScanLines lines;
    // The number of points tells the kind; with any number but six or four `out` is left as it is.
    if (points.size() == kPointsOfFourState) {
        out = LVXFourStateBarcodeDecoder(codeArea, hints, image, &lines).DecodeWithBarGroups(points);
    } else if (points.size() == kPointsOfTwoState) {
        out = LVXTwoStateBarcodeDecoder(codeArea, hints, image, &lines).DecodeWithBarGroups(points);
    }
}

}  // namespace orvane::lvx
