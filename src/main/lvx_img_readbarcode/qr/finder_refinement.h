#pragma once

#include <vector>

#include "main/lvx_img_readbarcode/qr/pattern_records.h"
#include "platform/base/ovpoint.h"
#include "platform/imaging/ov_matrix.h"

namespace matrixcore::qrcode {

// A finder pattern as one probe line across it shows it, or the average of several lines of one axis.
struct PatternAxisMeasure {
    PatternAxisMeasure() : ringPoints{orvane::MakeOVRefOfObject<FinderPatternRingPoints>()} {}

    float score = 0;
    float centers[3] = {0, 0, 0};  // of the outer extent, the inner extent, the middle run (-1 = not crossed)
    int centerCounts[3] = {0, 0, 0};
    float moduleSize = 0;
    int runCount = 0;  // 5 = through the centre square, 3 = through the light ring
    std::vector<OVRef<FinderPatternRingPoints>> ringPoints;
};

// What the search knows of the finder pattern near one corner of the image.
struct FinderCornerSlot {
    enum State { kEmpty = 0, kRefined = 1, kTakenOver = 2 };  // kTakenOver: as recorded in the code area

    PatternAxisMeasure horizontal, vertical;
    float score = -1;
    OVPoint_<float> position;
    float moduleSize = -1;
    State state = kEmpty;
};

// Of two lengths, as the smaller part of the larger one.
inline float LengthSimilarity(float a, float b) { return a > b ? b / a : a / b; }

enum class ProbeAxis { kRow, kColumn };
enum class ProbeEdge { kNone, kStartsOnBorder, kEndsOnBorder };

// Best match of the runs along a segment with the profile of a finder pattern about expectedWidth pixels
// wide; 0 and an untouched measure when nothing matches. Centres, module size, run count and the first ring
// points go into the measure.
float ScoreProbeLine(const OVMatrix& image, OVPoint_<int> start, OVPoint_<int> end, float expectedWidth, ProbeAxis axis,
                     ProbeEdge edge, PatternAxisMeasure& measure);

// Measures the pattern near a rough centre along rows and columns; true when the slot holds it now.
bool RefinePatternAt(const OVMatrix& image, FinderCornerSlot& slot, float centreX, float centreY, float moduleSizeX,
                     float moduleSizeY);

}  // namespace matrixcore::qrcode
