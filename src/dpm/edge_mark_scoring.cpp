/*
 * Judges a line by cutting its pixels in the binary picture into runs of marks and gaps.
 * IsEdgeOnMarkRow asks only whether the line meets enough marks, which serves to move an edge
 * inward. ScoreEdgeCandidateByMarks rates a candidate for comparison and separately returns
 * whether its runs look like a regular row. The first may erase blobs along the line beforehand,
 * while the second is const.
 */
#include <algorithm>
#include <cmath>

#include "dpm/code_area_standardizer.h"
#include "dpm/mark_statistics.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"

// How a line looks in the binary picture alone: by the marks that it runs through.
namespace orvane::lvx {
namespace {

// The line's pixels as lengths of marks and of the ground between them.
struct MarkRuns {
    std::vector<int> marks, gaps;
    std::vector<OVPoint_<int>> hits;

    // Pixels must come in order along the line. Two of a mark, three of ground and one of a mark
    // give marks {2, 1}, gaps {3} and three hits. Without mIsFirst, a line that starts on ground
    // would open no run and count into an empty list.
    void Add(const OVPoint_<int>& pixel, bool isMark) {
        std::vector<int>& runs = isMark ? marks : gaps;
        if (mIsFirst || isMark != mWasMark) runs.push_back(0);
        ++runs.back();
        if (isMark) hits.push_back(pixel);
        mWasMark = isMark;
        mIsFirst = false;
    }

private:
    bool mWasMark = false, mIsFirst = true;
};

MarkRuns CollectMarkRuns(const OVMatrix& binary, const std::vector<OVPoint_<int>>& pixels, bool darkMarks) {
    const uint8_t mark = darkMarks ? kPaper : kInk;
    MarkRuns runs;
    // Pixels outside the picture count as ground, so the runs always add up to the length of the
    // line.
    for (const OVPoint_<int>& p : pixels) runs.Add(p, binary.isValidPoint(p) && binary.ptr(p.y)[p.x] == mark);
    return runs;
}

// Between the first and the last few hits, so that single specks at the ends count little.
float CalcSpread(const std::vector<OVPoint_<int>>& hits) {
    constexpr size_t kPairs = 3;
    if (hits.size() <= 2 * kPairs) return 0;
    int sum = 0;
    for (size_t i = 0; i < kPairs; ++i) {
        const OVPoint_<int>&first = hits[i], &last = hits[hits.size() - 1 - i];
        sum += std::max(std::abs(first.x - last.x), std::abs(first.y - last.y));
    }
    return float(sum) / kPairs;
}

// Marks of about one size all along the line; a scratch or a few specks are none.
bool IsRowOfMarks(const MarkRuns& runs, int length) {
    constexpr float kFewestHits = 0.2f, kLeastSpread = 0.3f, kWidestGap = 0.6f;  // of the line
    constexpr int kShortestCountedGap = 5, kMostShortRuns = 8, kFewestLongRuns = 5;
    constexpr float kShortestMean = 2.7f;
    // For 200 pixels, runs up to 5 are short and runs above 6 are long. A scratch fails by having
    // a single long run, and scattered specks by their few hits or many short runs.
    const int shortRun = std::max(MathUtils::round(length / 40.0f), 4),
              longRun = std::max(MathUtils::round(length / 35.0f), 2);
    const int widestGap = runs.gaps.empty() ? 0 : *std::ranges::max_element(runs.gaps);
    if (float(runs.hits.size()) < kFewestHits * float(length) || CalcSpread(runs.hits) < kLeastSpread * float(length) ||
        (widestGap >= kShortestCountedGap && float(widestGap) > kWidestGap * float(length))) {
        return false;
    }
    const auto isShort = [shortRun](int run) { return run <= shortRun; };
    const auto isLong = [longRun](int run) { return run > longRun; };
    return std::ranges::count_if(runs.marks, isShort) <= kMostShortRuns &&
           std::ranges::count_if(runs.marks, isLong) >= kFewestLongRuns &&
           CalcMeanAndStdDev(runs.marks).mean > kShortestMean;
}

}  // namespace

bool CodeAreaStandardizer::IsEdgeOnMarkRow(const OV_LineSegmentEnhanced& line) {
    constexpr int kFewestPixels = 6, kEnoughPixels = 10;
    std::vector<OVPoint_<int>> pixels;
    line.Pixelate(pixels);
    if (markRefinement) EraseIrregularBlobsOnLine(pixels);
    int sum = 0, count = 0;
    for (int run : CollectMarkRuns(*primaryImage, pixels, darkMarks).marks) {
        // Single pixels are taken for noise. One run then needs at least 11 pixels, while two runs
        // of 3 are enough.
        if (run < 2) continue;
        sum += run;
        ++count;
    }
    return sum >= kFewestPixels && (sum > kEnoughPixels || count > 1);
}

bool CodeAreaStandardizer::ScoreEdgeCandidateByMarks(EdgeRecord& candidate, const std::vector<OVPoint_<int>>& marks,
                                                     int moduleSize) const {
    std::vector<OVPoint_<int>> pixels;
    candidate.line.Pixelate(pixels);
    if (pixels.empty()) return false;
    const int length = int(pixels.size());
    const MarkRuns runs = CollectMarkRuns(*primaryImage, pixels, darkMarks);
    const float hitShare = float(runs.hits.size()) / float(length);

    const float tolerance = std::clamp(float(moduleSize) / 5, 1.0f, 3.0f);
    float distances = 0;
    int closeMarks = 0;
    for (const OVPoint_<int>& mark : marks) {
        const float distance = std::abs(candidate.line.CalcDistanceToPoint(mark));
        distances += distance;
        closeMarks += distance < tolerance;
    }
    candidate.hitScore = 10 * hitShare;
    candidate.hitBalance = hitShare - CalcMeanAndStdDev(runs.gaps).mean / float(length);
    // A mark within the tolerance gains 3, as much as a mark 15 pixels off costs. With half of the
    // pixels hit and nine marks 1 pixel off, the score is 5 - 1.8 + 27 = 30.2.
    candidate.score = candidate.hitScore - 0.2f * distances + 3 * float(closeMarks);
    return IsRowOfMarks(runs, length);
}

}  // namespace orvane::lvx
