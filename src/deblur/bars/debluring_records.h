#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "oned/oned_records.h"
#include "platform/base/ovarray.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"
#include "settings/barcode_format.h"

// What the deblurring of linear codes passes from step to step.
namespace orvane::lvx {

// One bar (even index) or space (odd index). Positions are profile indexes, widths pixels of the current image.
struct OneDDeblurElement {
    int ModuleCount() const { return chosenModuleCount != 0 ? chosenModuleCount : baseModuleCount; }
    int Width() const { return end - start + 1; }
    double FittedLength() const { return endPos - startPos; }
    void CentreOn(double modules) {
        startPos = centrePos - modules * moduleWidthAt / 2;
        endPos = centrePos + modules * moduleWidthAt / 2;
    }
    void SwapCounts() {
        std::swap(chosenModuleCount, altModuleCount);
        std::swap(chosenWidth, altWidth);
    }

    int chosenModuleCount = 0;  // 0 = baseModuleCount applies
    float chosenWidth = 0;
    int altModuleCount = 0;
    float altWidth = 0;
    int baseModuleCount = 0;
    double centrePos = 0, startPos = 0, endPos = 0;  // sub-pixel
    double savedStartPos = 0, savedEndPos = 0;
    int start = 0, end = 0;  // edges
    int savedStart = 0, savedEnd = 0;
    double moduleWidthAt = 0;
    float meanValue = 0;
    float extremumValue = -1;
    int extremumIndex = -1;
    float inkSum = 0;
    bool valid = true;
    bool hasInnerEdges = false;
    int innerEdgeFirst = -1, innerEdgeSecond = -1;
    bool positionChanged = true;
    bool narrowMark = false, widenMark = false;
    int adjustDirection = 0;  // +1 widened, -1 narrowed
    bool inkWidened = false;
    bool splitFromWide = false;
    bool forceOneModule = false;
    bool characterLocked = false;
    bool locked = false;
    bool wideByGrey = false;
    float levelWidth = 0;
    bool pass3Tried = false;
    int listIndex = 0;
    int colour = -1;  // EAN/UPC: 1 bar, 0 space
    bool contrastOk = true;
};

struct ExtremumEntry {
    int index;  // element
    float value;
};

struct ModuleChangeCandidate {
    int index = -1;
    float score = 0;
    int change = 0;  // +1 or -1 module
};

struct ModuleCountEntry {
    int moduleCount = 0;
    int groupIndex = -1;  // into the group list; -1 = the count is settled
};

struct GroupCandidate {
    std::vector<int> moduleCounts;
    int score = 0;  // lower is better
    int order = 0;
};

// A run of elements whose counts are open.
struct CandidateGroup {
    GroupCandidate candidates[8];
    int candidateCount = 0;
    int firstElement = 0, lastElement = 0;
};

// Where an EAN/UPC symbol may lie in the profile.
struct EanUpcHypothesis {
    EanUpcHypothesis(int firstRecord, int lastRecord) : firstRecord(firstRecord), lastRecord(lastRecord) {}

    int midPixel = 0;
    float midFraction = -1;
    int midIsHigh = -1;
    int startPixel = 0, endPixel = 0;
    float startModule = -1, endModule = -1;
    int startIsLow = -1, endIsLow = -1;
    uint64_t format = BF_EAN_13;
    int firstRecord, lastRecord;
    int rank = -1;
    int succeeded = -1;  // 1 = decoded
};

struct EanUpcModule {
    int colour = -1;  // 1 bar, 0 space
    int flags = 0;
    bool probed = false;
    int startPixel = -1, endPixel = -1;
    int position = 0;
    int recordIndex = -1;
    int elemStart = -1, elemEnd = -1;
    bool keep = true;
};

struct ScaledImageEntry {
    OVRef<OVMatrix> image;
    float scale;  // against the source image
    OVRef<OVArray<double>> profile, derivative;
};

// How the elements are found in the profile.
enum class EstimateMode {
    kPlain,          // between its edges, in an enlarged image when modules are narrow
    kSplitting,      // the same; elements that seem to hide others are split while their modules are counted
    kFineSplitting,  // the same; counting by grey clusters parts wide elements by slight steps too
    kTight,          // weak edges have to prove themselves, and the image keeps its scale
    kEanUpc,         // from its peaks and valleys, for EAN/UPC hypotheses
    kEan13           // tight, completed to the 59 elements of an EAN-13
};

// How the modules of the elements are counted.
enum class FormatMethod {
    kSinglePass,        // once, without the repairs
    kNarrowWidths,      // by the module width that most narrow elements have
    kStartStop,         // by the module width of the format's start and stop characters
    kGreyClusters,      // for heavy blur: levels tell one module from more, widths at one level the rest
    kDelayedStartStop,  // as `kStartStop`, but grey levels have their say from the second pass on
    kExtremeLevels,     // narrow and wide bars are told apart by the faintest and the brightest one
    kEanUpcHypothesis   // on the module grid of a hypothesis
};

// How a try reads the elements, and as what.
struct DeblurPlan {
    FormatMethod method = FormatMethod::kNarrowWidths;
    uint64_t format = 0;                     // 0: none in particular
    uint64_t wantedFormats = 0;              // of the zone; elements of GS1 DataBar codes may be wider than others
    EanUpcHypothesis* hypothesis = nullptr;  // of `kEanUpcHypothesis`; learns whether it holds
};

// What a try made of the elements.
struct DeblurredWidths {
    bool IsEmpty() const { return elements.empty(); }

    std::vector<ModuleCountEntry> entries;
    std::vector<CandidateGroup> groups;
    std::vector<DeblurredElementInfo> elements;
    bool isTwoWidth = false;  // narrow and wide elements only
    int moduleSize = 0;       // pixels of the source image
    uint64_t format = 0;      // may be another one than was planned
    int direction = 0;        // 1 forward, -1 reversed, 0 unknown
};

// A place where a signal jumps.
struct ProfileEdge {
    int index = 0;  // into the profile's derivative
    bool isRising = false;
};

// Which turns of a signal count as peaks and valleys.
struct ExtremumSearch {
    float minSwing = 0;
    int minGap = 2;               // samples; a nearer turn needs a strong swing
    bool refinesLeading = false;  // looks again for peaks before the first one
    float peakFloor = -256, valleyCeiling = 256;
};

}  // namespace orvane::lvx
