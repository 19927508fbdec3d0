#include "deformation/engine/cylinder_curves.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <optional>
#include <random>
#include <span>

#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

constexpr size_t kFewestPoints = 4;  // of a candidate, one more than a parabola needs

using Points = std::vector<OVPoint_<int>>;  // (running, cross)

class DrawGenerator {
public:
    explicit DrawGenerator(uint32_t seed) : mState(seed) {}
    // From 0 to `last`, each end half as often as the others.
    int Draw(int last) {
        constexpr uint32_t kLargest = 0x7FFF;
        const uint32_t value = (mState() >> 16) & kLargest;
        return MathUtils::truncate(float(value) / float(kLargest) * float(last) + 0.5f);
    }

private:
    std::linear_congruential_engine<uint32_t, 214013, 2531011, 0> mState;
};

class CylinderSideFitter {
public:
    CylinderSideFitter(const CylinderCode& code, int side, CodeSides& sides, DrawGenerator& generator)
        : mCode(code),
          mSide(side),
          mInward(InwardSign(side)),
          mLast((IsHorizontal(side) ? code.binary.GetRows() : code.binary.GetCols()) - 1),
          mSides(sides),
          mEdge(sides[size_t(side)].outerEdgePoints),
          mGenerator(generator) {}

    bool Fit();

private:
    struct Candidate {
        SideModel model;
        int score;
    };

    void RemoveSpikes();
    void LeaveOutAlternatingEnd();
    Points ChooseSamples() const;
    size_t WithOuterNeighbour(size_t index) const;
    void PruneOutliers(Points& samples, bool isSigned) const;
    void PullInEnds(Points& samples) const;
    std::optional<Candidate> FindBestCandidate(const Points& samples);
    Points DrawPoints(const Points& samples);
    int Score(const SideModel& model) const;

    // How far b lies further inside the code than a.
    int InwardStep(const OVPoint_<int>& a, const OVPoint_<int>& b) const { return (b.y - a.y) * mInward; }
    bool IsInk(int running, float cross) const {
        const OVPoint_<int> p =
            TurnForSide(mSide, {running, MathUtils::truncate(std::clamp(cross, 0.0f, float(mLast)))});
        return mCode.binary.ptr(p.y)[p.x] != 0;
    }

    const CylinderCode& mCode;
    const int mSide, mInward, mLast;
    CodeSides& mSides;
    Points& mEdge;
    size_t mFirst = 1, mEnd = 0;  // of the edge points that count
    DrawGenerator& mGenerator;
};

// Points further inside than the one before. The next one stays whatever it is: a whole gap would else be eaten up.
void CylinderSideFitter::RemoveSpikes() {
    for (size_t i = 1; i < mEdge.size(); ++i) {
        if (float(InwardStep(mEdge[i - 1], mEdge[i])) > mCode.moduleSize / 3) mEdge.erase(mEdge.begin() + ptrdiff_t(i));
    }
}

// Where the two alternating sides of a DataMatrix code meet there is no ink.
void CylinderSideFitter::LeaveOutAlternatingEnd() {
    constexpr size_t kPointsAtCorner = 3;
    mEnd = mEdge.size();
    if (!mCode.isDataMatrix) return;
    if (mSide == CSI_RIGHT) mFirst = kPointsAtCorner;
    if (mSide == CSI_TOP) mEnd -= std::min(mEnd, kPointsAtCorner);
}

// A neighbour farther out is nearer to the border.
size_t CylinderSideFitter::WithOuterNeighbour(size_t index) const {
    const auto isOuter = [&](size_t other) {
        return InwardStep(mEdge[other], mEdge[index]) > 0 &&
               float(std::abs(mEdge[other].x - mEdge[index].x)) < mCode.moduleSize / 2;
    };
    if (index >= 1 && isOuter(index - 1)) return index - 1;
    return index + 1 < mEnd && isOuter(index + 1) ? index + 1 : index;
}

// One a module, but for those that lie far inside of the one before.
Points CylinderSideFitter::ChooseSamples() const {
    const int spacing = MathUtils::truncate(mCode.moduleSize);
    Points samples;
    if (mFirst >= mEnd) return samples;
    OVPoint_<int> last = mEdge[mFirst];
    samples.push_back(last);
    for (size_t i = mFirst + 1; i < mEnd; ++i) {
        if (mEdge[i].x - last.x < spacing) continue;
        i = WithOuterNeighbour(i);
        if (float(InwardStep(last, mEdge[i])) <= mCode.moduleSize / 2) samples.push_back(mEdge[i]);
        last = mEdge[i];
    }
    return samples;
}

// At a corner the first ink may belong to the inside of the code. The side that meets this one there knows better.
void CylinderSideFitter::PullInEnds(Points& samples) const {
    if (samples.size() < 2 || !std::ranges::all_of(mCode.isCurved, std::identity())) return;
    const bool isHorizontal = IsHorizontal(mSide);
    const auto pullIn = [&](OVPoint_<int>& end, const OVPoint_<int>& next, int neighbour) {
        const Points& edge = mSides[size_t(neighbour)].outerEdgePoints;
        if (edge.empty()) return;
        const int corner = (mInward > 0 ? edge.front() : edge.back()).x;
        const int cross = (corner - next.y) * mInward < 1 ? corner - mInward : next.y;
        if (float((end.y - cross) * mInward) > mCode.moduleSize / 3) end.y = cross;
    };
    pullIn(samples.front(), samples[1], isHorizontal ? CSI_LEFT : CSI_TOP);
    pullIn(samples.back(), samples[samples.size() - 2], isHorizontal ? CSI_RIGHT : CSI_BOTTOM);
}

// Takes away the worst point until the rest lies along a curve. `isSigned`: only points too far inside are bad.
void CylinderSideFitter::PruneOutliers(Points& samples, bool isSigned) const {
    constexpr double kSmallestWorst = 3;
    const double mostMean = isSigned ? 2 : 9;
    PullInEnds(samples);
    SideModel curve;
    while (samples.size() > kFewestPoints && FitSideModel(samples, SideModel::kParabola, curve)) {
        double sum = 0, worst = 0;
        size_t worstIndex = 0;
        for (size_t i = 0; i < samples.size(); ++i) {
            const double error = samples[i].y - double(SideModelAt(curve, samples[i].x));
            const double weight = isSigned ? error * mInward : error * error;
            sum += std::abs(weight);
            if (weight <= worst) continue;
            worst = weight;
            worstIndex = i;
        }
        const double mean = sum / double(samples.size());
        if ((mean < mostMean && worst < 3 * mean) || worst < kSmallestWorst) return;
        samples.erase(samples.begin() + ptrdiff_t(worstIndex));
    }
}

// Apart from each other, or evenly spread where chance doesn't find such.
Points CylinderSideFitter::DrawPoints(const Points& samples) {
    constexpr int kMostDraws = 20, kSideParts = 20;
    const float moduleSize = mCode.moduleSize;
    const float part = std::min(float(mSides[size_t(mSide)].extent / kSideParts), 2.5f * moduleSize);
    const int apart = MathUtils::truncate(std::max(part, moduleSize)), last = int(samples.size()) - 1;
    Points drawn;
    for (int draw = 0; draw < kMostDraws && drawn.size() < kFewestPoints; ++draw) {
        const OVPoint_<int>& p = samples[size_t(mGenerator.Draw(last))];
        if (std::ranges::none_of(drawn, [&](const auto& other) { return std::abs(p.x - other.x) < apart; })) {
            drawn.push_back(p);
        }
    }
    if (drawn.size() == kFewestPoints) return drawn;
    return {samples.front(), samples[size_t(last / 3)], samples[size_t(2 * last / 3)], samples.back()};
}

// By the colours one pixel outside and one inside of the curve.
int CylinderSideFitter::Score(const SideModel& model) const {
    constexpr int kOutsideImage = -10, kBorder = 2, kWrongBorder = -3, kInsideCode = -2, kInPaper = -1;
    int score = 0;
    for (const OVPoint_<int>& p : std::span(mEdge).first(size_t(mEnd))) {
        const float cross = SideModelAt(model, p.x) + 0.5f;
        if (!(cross >= 0 && cross <= float(mLast))) {
            score += kOutsideImage;
            continue;
        }
        const bool isInkOutside = IsInk(p.x, cross - float(mInward)), isInkInside = IsInk(p.x, cross + float(mInward));
        if (isInkOutside == isInkInside) {
            score += isInkInside ? kInsideCode : kInPaper;
        } else {
            score += isInkInside ? kBorder : kWrongBorder;
        }
    }
    return score;
}

std::optional<CylinderSideFitter::Candidate> CylinderSideFitter::FindBestCandidate(const Points& samples) {
    constexpr int kCandidates = 10;
    std::optional<Candidate> best;
    for (int i = 0; i < kCandidates; ++i) {
        SideModel model;
        if (!FitSideModel(DrawPoints(samples), SideModel::kParabola, model)) continue;
        const int score = Score(model);
        if (!best || score > best->score) best = {model, score};
    }
    return best;
}

bool CylinderSideFitter::Fit() {
    constexpr int kLowestScore = -30;
    RemoveSpikes();
    LeaveOutAlternatingEnd();
    const Points samples = ChooseSamples();
    for (const bool isRetry : {false, true}) {
        Points pruned = samples;
        PruneOutliers(pruned, isRetry);
        if (pruned.size() < kFewestPoints) return false;
        const std::optional<Candidate> best = FindBestCandidate(pruned);
        if (!best || (best->score < kLowestScore && !isRetry)) continue;
        mSides[size_t(mSide)].model = best->model;
        return true;
    }
    return false;
}

}  // namespace

bool FitCylinderSides(const CylinderCode& code, uint32_t seed, CodeSides& sides) {
    DrawGenerator generator(seed);
    for (int side = 0; side < 4; ++side) {
        if (code.isCurved[size_t(side)] && !CylinderSideFitter(code, side, sides, generator).Fit()) return false;
    }
    return true;
}

}  // namespace orvane::lvx
