#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "main/lvx_img_readbarcode/records/result.h"
#include "pipeline/code_area.h"
#include "pipeline/decode_hints.h"
#include "platform/base/ovobjectbase.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/probe_line.h"

// Postal codes and the two-track pharmacode carry their data in how far up and down each bar reaches. Their decoders
// compare scan lines at several heights. Positions on a line count in ten-thousandths of its length (`finer`).
namespace orvane::lvx {

using ScanRuns = OV_BinaryImageProbeLine::SegmentVec;

struct BarStateRecord {
    int state = 0;  // by code family
    bool ascender = false, descender = false;
    int confidence = 0;  // 0..100
};
using BarStates = std::vector<BarStateRecord>;

// Four lines from top to bottom; every decoder has its own heights for them.
using MultiStateScanLines = std::array<ScanRuns, 4>;

// What identifies a decoded code.
struct MultiStateReading {
    std::string text;
    uint64_t format = 0;
    bool isUpsideDown = false;
};

class LVXMultiStateBarcodeDecoderBase : public OVObjectBase {
public:
    LVXMultiStateBarcodeDecoderBase(LVX_CodeArea* codeArea, DecodeHints* hints, OVMatrix* image,
                                    MultiStateScanLines* scanLines)
        : codeArea(codeArea), hints(hints), image(image), scanLines(scanLines) {}

    virtual OVRef<matrixcore::Result> Decode() { return {}; }

    // The runs along an image row, turned with the code when that leans by up to three degrees.
    void CollectScanLine(int y, ScanRuns& runs) const;
    void CollectScanLineBetween(const OVPoint_<int>& from, const OVPoint_<int>& to, ScanRuns& runs,
                                bool normalise) const;

    int moduleWidth = -1;  // ten-thousandths

protected:
    bool IsWanted(uint64_t format) const { return hints && (hints->formats & format) != 0; }
    const LVX_BarcodeFormatSpecification* FindSpecification(uint64_t format) const;  // null for none
    int GetMirrorMode(uint64_t format) const;
    int GetAngle() const;  // degrees 0..359

    // The code area's vertices with the code's top left corner first.
    OVQuadPoints GetCornersOfArea(bool isUpsideDown) const;
    // Moves the upper and lower side of corners found on scan lines outward as long as these meet as many runs.
    void ExtendCorners(OVQuadPoints& corners, int upperRuns, int lowerRuns) const;

    // With the code area's size and, where `countsBars`, a module size by the number of bars.
    OVRef<matrixcore::Result> MakeResult(const MultiStateReading& reading, const std::string& rawText,
                                         const OVQuadPoints& corners, const std::vector<int>& states,
                                         bool countsBars) const;

    LVX_CodeArea* const codeArea;
    DecodeHints* const hints;
    OVMatrix* const image;
    MultiStateScanLines* const scanLines;
    std::vector<int> confidences;  // of what was read: bars, digits or characters

private:
    int CountExpectedRuns() const;
    void Normalise(const OV_LineSegmentEnhanced& line, ScanRuns& runs) const;
};

class LVXPostBarcodeDecoder : public LVXMultiStateBarcodeDecoderBase {
public:
    using LVXMultiStateBarcodeDecoderBase::LVXMultiStateBarcodeDecoderBase;
};

inline bool IsBar(const SegmentInfo& run) { return run.colour == kInk; }
inline int EndOf(const SegmentInfo& run) { return run.finerStart + run.finerLength; }

// Whether the interval is covered by a bar of the line. The cursor only moves forward: callers that go from left to
// right hand in the same one, beginning with 0. The score stays as it is where there is nothing to score.
bool MeasureBarCoverage(int from, int to, const ScanRuns& line, size_t& cursor, int& score);

int CombineBarConfidences(const std::vector<int>& confidences);  // 100 without any

// How well the width of a bar agrees with the usual one; below 0 for bars more than twice as wide.
int ScoreBarWidth(int width, int usualWidth);

int MeanBarWidth(const ScanRuns& line, size_t runCount);  // of the first runs; 0 without bars
int WidthOfMiddleBar(const ScanRuns& line);               // 0 without a bar in the second half

// Drops the record of a bar that stands apart at either end of the line.
void TrimStrayBarRecords(const ScanRuns& line, BarStates& records, int barWidth);

std::vector<int> StatesOf(const BarStates& records);

}  // namespace orvane::lvx
