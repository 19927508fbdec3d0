#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/probe_line.h"

namespace orvane {
namespace {

using Runs = OV_BinaryImageProbeLine::SegmentVec;

// The finer length of one pixel.
double PixelSizeOf(const Runs& runs) {
    std::int64_t pixels = 0, finer = 0;
    for (const SegmentInfo& run : runs) {
        pixels += run.length;
        finer += run.finerLength;
    }
    return pixels > 0 ? static_cast<double>(finer) / static_cast<double>(pixels) : 0.0;
}

// Where each run ends, in finer units from the start of the first one. Counted in steps along the line: its list of
// pixels holds more where bars touch at their corners.
std::vector<double> EndsOf(const Runs& runs) {
    const auto stepsTo = [&](const SegmentInfo& run) {
        return std::max(std::abs(run.endX - runs.front().startX), std::abs(run.endY - runs.front().startY)) + 1;
    };
    double finer = 0;
    for (const SegmentInfo& run : runs) finer += run.finerLength;
    std::vector<double> ends;
    ends.reserve(runs.size());
    for (const SegmentInfo& run : runs) ends.push_back(finer * stepsTo(run) / stepsTo(runs.back()));
    return ends;
}

// Walks two lists of runs in step and judges how well their lengths and places agree.
class RunComparison {
public:
    RunComparison(const Runs& a, const Runs& b, float widthTolerance)
        : mA(a),
          mB(b),
          mEndsA(EndsOf(a)),
          mEndsB(EndsOf(b)),
          mWidthTolerance(widthTolerance),
          mPixel(std::max(PixelSizeOf(a), PixelSizeOf(b))) {}

    // With a shift above 0 the first runs of `a` have no partner, below 0 those of `b`.
    double Compare(int shift, bool endsMustMeet) const {
        std::size_t i = std::max(shift, 0), j = std::max(-shift, 0);
        if (i >= mA.size() || j >= mB.size() || mA[i].colour != mB[j].colour) return 0;
        std::size_t unmatched = i + j;
        double credit = 0;
        int pairs = 0;
        double offset = mEndsB[j] - mEndsA[i];  // of the second line's runs against the first's
        while (i < mA.size() && j < mB.size()) {
            const double a = mA[i].finerLength, b = mB[j].finerLength;
            double best = CreditOf(a, b);
            std::size_t usedA = 1, usedB = 1;
            if (best < kPoorCredit) {
                const double speck = kSpeckShare * std::min(a, b) + mPixel;
                TryJoined(mA, i, speck, b, best, usedA, usedB);
                TryJoined(mB, j, speck, a, best, usedB, usedA);
            }
            const double lag = mEndsB[j + usedB - 1] - mEndsA[i + usedA - 1] - offset;
            best = std::min(best, CreditOfPlace(lag, std::min(a, b)));
            if (best >= kPoorCredit) {
                constexpr double kFollowedShare = 0.2;  // perspective moves the runs little by little
                offset += kFollowedShare * lag;
            } else if (usedA + usedB == 2) {
                best = 0;
                if (lag > 0 && IsCloserBehindNext(mEndsA, i, lag)) usedA = 3;
                if (lag < 0 && IsCloserBehindNext(mEndsB, j, -lag)) usedB = 3;
            }
            credit += best;
            pairs += usedA + usedB > 2 ? 2 : 1;
            i += usedA;
            j += usedB;
        }
        if (endsMustMeet && !(IsAtMostPaper(mA, i, mA.size()) && IsAtMostPaper(mB, j, mB.size()))) return 0;
        unmatched += mA.size() - i + mB.size() - j;

        // A tenth of the runs may be cut off by the ends of the lines.
        constexpr double kFreeShare = 0.1;
        const double share = static_cast<double>(unmatched) / static_cast<double>(mA.size() + mB.size());
        return 100 * credit / pairs * (1 - std::max(0.0, share - kFreeShare) / (1 - kFreeShare));
    }

    // Lines that start on the code's border differ by a sliver of paper at most.
    bool StartsMeet(int shift) const {
        return IsAtMostPaper(mA, 0, std::max(shift, 0)) && IsAtMostPaper(mB, 0, std::max(-shift, 0));
    }

private:
    static bool IsAtMostPaper(const Runs& runs, std::size_t first, std::size_t end) {
        return first == end || (first + 1 == end && runs[first].colour == kPaper);
    }

    static constexpr double kPoorCredit = 0.5;
    static constexpr double kSpeckShare = 0.5;

    // 1 for equal lengths, 0 from twice the tolerance on. Three quarters of a pixel are rounding.
    double CreditOf(double a, double b) const {
        constexpr double kRoundingPixels = 0.75;
        const double mean = (a + b) / 2;
        if (mean <= 0) return 1;
        const double difference = std::max(0.0, std::abs(a - b) - kRoundingPixels * mPixel) / mean;
        return std::clamp(2 - difference / mWidthTolerance, 0.0, 1.0);
    }

    // Lines over the same bars cross them in the same places. Other lines may have runs of like lengths, but not there.
    double CreditOfPlace(double lag, double length) const {
        constexpr double kPixels = 1.5, kShareOfRun = 0.1;
        return std::clamp(2 - std::abs(lag) / (kPixels * mPixel + kShareOfRun * length), 0.0, 1.0);
    }

    // The other line may lack a bar or a space: it goes on where the run after the next one ends.
    static bool IsCloserBehindNext(const std::vector<double>& ends, std::size_t i, double lag) {
        return i + 2 < ends.size() && std::abs(lag - (ends[i + 2] - ends[i])) < lag;
    }

    // A speck may have cut the run at `i` into three.
    void TryJoined(const Runs& runs, std::size_t i, double speck, double partner, double& best, std::size_t& used,
                   std::size_t& usedByPartner) const {
        if (i + 2 >= runs.size() || runs[i + 1].finerLength > speck) return;
        const double joined =
            static_cast<double>(runs[i].finerLength) + runs[i + 1].finerLength + runs[i + 2].finerLength;
        const double credit = CreditOf(joined, partner);
        if (credit <= best || credit < kPoorCredit) return;
        best = credit;
        used = 3;
        usedByPartner = 1;
    }

    const Runs& mA;
    const Runs& mB;
    std::vector<double> mEndsA, mEndsB;
    double mWidthTolerance;
    double mPixel;
};

}  // namespace

int OV_BinaryImageProbeLine::GetSimilarityScoreForSegmet(const SegmentVec& runsA, const SegmentVec& runsB,
                                                         float countTolerance, float widthTolerance, int mode,
                                                         bool alignStart) {
    if (runsA.empty() || runsB.empty()) return 0;
    const auto [fewer, more] = std::minmax({runsA.size(), runsB.size()});
    if (static_cast<float>(more - fewer) > countTolerance * static_cast<float>(more)) return 0;
    if (fewer < 2) return fewer == more && runsA[0].colour == runsB[0].colour ? 100 : 0;

    const RunComparison comparison(runsA, runsB, widthTolerance);
    const int farthestShift = alignStart ? 1 : mode == 2 ? 2 : 8;
    double best = 0;
    for (int shift = -farthestShift; shift <= farthestShift; ++shift) {
        if (alignStart && !comparison.StartsMeet(shift)) continue;
        best = std::max(best, comparison.Compare(shift, mode == 1));
    }
    return MathUtils::round(static_cast<float>(best));
}

}  // namespace orvane
