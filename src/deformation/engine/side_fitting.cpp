/*
 * Finds for each side the curve that has paper outside and ink inside. FitCodeSides hands the four
 * sides in turn to a SideFitter, whose Fit cleans and thins the outer edge points, fits curves to
 * random samples of four and scores them against the binary picture. Normally a curve is accepted
 * once the colour changes inside it gather at few depths; otherwise Fit goes round again with
 * other points or another kind of curve. Points are (running, cross), along and across the side,
 * and must come in rising running order.
 */
#include "deformation/engine/side_fitting.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <optional>
#include <random>

#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

// A sample takes four points, so pruning stops at this number and Fit gives up below it.
constexpr size_t kFewestPoints = 4;

using Points = std::vector<OVPoint_<int>>;  // (running, cross)

// Part of a side in which its curve doesn't part the colours.
struct Stretch {
    int first = 0, last = 0;
};

// The side's edge points without what sticks out, and fewer of them: about one a module.
struct SidePoints {
    Points points;
    int splitIndex = 0;  // first point of the second half
};

// Works on one side and changes it in place: spikes leave the side's own point list, and the model
// is overwritten whenever a round finds a curve, so after a failed Fit it may hold a rejected one.
class SideFitter {
public:
    SideFitter(const OVMatrix& binary, float moduleSize, int side, CodeSide& target, const OVContourImg* contourImage,
               std::mt19937& generator)
        : mBinary(binary),
          mModuleSize(moduleSize),
          mSide(side),
          mInward(InwardSign(side)),
          mLast((IsHorizontal(side) ? binary.GetRows() : binary.GetCols()) - 1),
          mTarget(target),
          mOuterPoints(target.outerEdgePoints),
          mContourImage(contourImage),
          mGenerator(generator) {}

    bool Fit();

private:
    struct Hypothesis {
        SideModel model;
        int score;
    };
    struct Residuals;

    void RemoveSpikes(int& middle);
    SidePoints Thin(int middle) const;
    void PruneSidePoints(SidePoints& side, bool isSigned) const;
    Residuals MeasureResiduals(const Points& points, const SideModel& model, bool isSigned) const;
    std::optional<Hypothesis> FindBestHypothesis(const SidePoints& side, const Stretch* stretch);
    std::array<OVPoint_<int>, 4> DrawSample(const SidePoints& side);
    int ScoreHypothesis(const SideModel& model, const Points& points) const;
    Stretch FindUnclearStretch(const SideModel& model) const;
    std::vector<int> MeasureEdgeProfile(const SideModel& model, const Stretch& stretch) const;

    bool HasPixelAt(float cross) const { return cross + 0.5f >= 0 && cross + 0.5f <= float(mLast); }
    uint8_t PixelAt(int running, int cross) const {
        const OVPoint_<int> p = TurnForSide(mSide, {running, std::clamp(cross, 0, mLast)});
        return mBinary.ptr(p.y)[p.x];
    }
    // A quarter of a module outside and inside the curve.
    std::pair<uint8_t, uint8_t> ColoursBeside(int running, float cross) const {
        // The quarter carries the inward sign, so subtracting it leads outside on each side. With
        // modules of 8 pixels, inward 1 and a curve at 50.2, the two pixels are at 48 and 52.
        const int quarter = MathUtils::truncate(float(mInward) * mModuleSize * 0.25f);
        return {PixelAt(running, MathUtils::truncate(cross + 0.5f - float(quarter))),
                PixelAt(running, MathUtils::truncate(cross + 0.5f + float(quarter)))};
    }
    int InwardStep(const OVPoint_<int>& from, const OVPoint_<int>& to) const { return (to.y - from.y) * mInward; }
    bool IsNeedExiting() const { return mContourImage && mContourImage->IsNeedExiting(); }

    const OVMatrix& mBinary;
    const float mModuleSize;
    const int mSide, mInward, mLast;
    CodeSide& mTarget;
    Points& mOuterPoints;
    const OVContourImg* mContourImage;
    std::mt19937& mGenerator;
};

// Points far inside or outside their neighbours. The one after a removed point stays.
void SideFitter::RemoveSpikes(int& middle) {
    // Inward is judged by the last kept point alone, outward by both neighbours. With modules of 9
    // pixels, 4 deeper than the point before is a spike, but a point farther out must stand more
    // than 9 beyond both.
    const auto isSpike = [&](const OVPoint_<int>& previous, const OVPoint_<int>& p, const OVPoint_<int>& next) {
        const int fromPrevious = InwardStep(previous, p), fromNext = InwardStep(next, p);
        return fromPrevious > mModuleSize / 3 || (fromPrevious < -mModuleSize && fromNext < -mModuleSize);
    };
    Points kept{mOuterPoints.front()};
    int removedBeforeMiddle = 0;
    for (size_t i = 1; i < mOuterPoints.size(); ++i) {
        if (i + 1 < mOuterPoints.size() && isSpike(kept.back(), mOuterPoints[i], mOuterPoints[i + 1])) {
            removedBeforeMiddle += int(i) <= middle;
            // Keeps the next point untested. After a real step inward, each later point at the new
            // depth would otherwise be too deep against the last kept one and be removed too.
            ++i;
        }
        kept.push_back(mOuterPoints[i]);
    }
    middle -= removedBeforeMiddle;
    mOuterPoints = std::move(kept);
}

// Takes the first point at least a module past the reference, or a close neighbour of it that lies
// farther out. If no point past the middle is kept, splitIndex still counts in the longer list;
// Fit corrects it.
SidePoints SideFitter::Thin(int middle) const {
    const Points& all = mOuterPoints;
    const int gap = std::max(MathUtils::truncate(mModuleSize), 1), count = int(all.size());
    const float half = mModuleSize * 0.5f;
    const auto isClose = [&](int a, int b) { return std::abs(float(all[a].x - all[b].x)) < half; };
    SidePoints thinned;
    std::optional<int> reference;
    bool hasSplit = false;
    thinned.splitIndex = middle;
    for (int i = 1; i < count; ++i) {
        int chosen = i;
        if (reference) {
            if (all[i].x - all[*reference].x < gap) continue;
            // A neighbour farther out is nearer to the border.
            if (InwardStep(all[i - 1], all[i]) >= 1 && isClose(i - 1, i)) {
                chosen = i - 1;
            } else if (i + 1 < count && InwardStep(all[i + 1], all[i]) > 0 && isClose(i, i + 1)) {
                chosen = i + 1;
            }
        }
        // A point more than half a module deeper is left out but still becomes the reference. With
        // modules of 8 pixels, a lasting step inward of 5 thus costs one point.
        if (!reference || float(InwardStep(all[*reference], all[chosen])) <= half) {
            if (!hasSplit && chosen > middle) {
                hasSplit = true;
                thinned.splitIndex = int(thinned.points.size());
            }
            thinned.points.push_back(all[chosen]);
        }
        reference = chosen;
    }
    return thinned;
}

struct SideFitter::Residuals {
    double mean = 0, largest = 0;
    size_t largestIndex = 0, outside = 0;
    bool hasUndefined = false;
};

// A signed score is positive only for points deeper than the curve, so the largest, which starts
// at 0, can't be a point outside it; such points still add to the mean. Unsigned scores are plain
// squares.
SideFitter::Residuals SideFitter::MeasureResiduals(const Points& points, const SideModel& model, bool isSigned) const {
    const double tolerance = std::max(2.0f, mModuleSize / 3);
    Residuals found;
    for (size_t i = 0; i < points.size(); ++i) {
        float cross = 0;
        found.hasUndefined |= !EvaluateSideModel(model, points[i].x, cross);
        const double error = points[i].y - cross;
        const double score = isSigned ? std::abs(error) * error * mInward : error * error;
        found.mean += std::abs(score) / double(points.size());
        found.outside += std::abs(error) > tolerance;
        if (score > found.largest) {
            found.largest = score;
            found.largestIndex = i;
        }
    }
    return found;
}

// Takes away the worst point until the rest lies along a curve. `isSigned`: only points too far inside are bad.
void SideFitter::PruneSidePoints(SidePoints& side, bool isSigned) const {
    constexpr double kSmallestLargest = 3.0;
    // Scores are squares, so the tolerance is squared where they meet: with modules of 12 pixels
    // it is 4, and pruning ends once the worst score is under 16.
    const double tolerance = std::max(2.0f, mModuleSize / 3), threshold = isSigned ? 2 : 9;
    SideModel::Type type = isSigned ? SideModel::kParabola : mTarget.model.type;
    const double factor = type == SideModel::kLine ? 2 : 3;
    SideModel model;
    while (FitSideModel(side.points, type, model)) {
        const Residuals found = MeasureResiduals(side.points, model, isSigned);
        // An arc that ends before the side does, or misses more than half of the points, is no
        // measure for single bad ones. Only the pruning changes to a parabola; the side's model
        // type stays.
        if (type == SideModel::kArc && (found.hasUndefined || 2 * found.outside > side.points.size())) {
            type = SideModel::kParabola;
            continue;
        }
        const bool isUneven = found.mean >= threshold || factor * found.mean <= found.largest;
        if (!isUneven || !(found.largest >= std::max(kSmallestLargest, tolerance * tolerance)) ||
            side.points.size() <= kFewestPoints) {
            return;
        }
        side.points.erase(side.points.begin() + ptrdiff_t(found.largestIndex));
        if (int(found.largestIndex) <= side.splitIndex) side.splitIndex = std::max(side.splitIndex - 1, 0);
    }
}

// Two points from each half of the side, apart from each other.
std::array<OVPoint_<int>, 4> SideFitter::DrawSample(const SidePoints& side) {
    constexpr int kMostDraws = 20, kMostModules = 20;
    // Between one module and two and a half, depending on the extent: with modules of 8 pixels, an
    // extent of 300 asks for 15 pixels and one of 600 for 20.
    const float apart = std::max(mModuleSize, std::min(float(mTarget.extent / kMostModules), 2.5f * mModuleSize));
    const int smallestGap = MathUtils::truncate(apart), last = int(side.points.size()) - 1;
    std::array<OVPoint_<int>, 4> sample;
    size_t chosen = 0;
    for (int draw = 0; draw < kMostDraws; ++draw) {
        const float share = float(mGenerator()) * 2.3283064e-10f;  // of 2^32
        const int first = chosen < 2 ? 0 : side.splitIndex, end = chosen < 2 ? side.splitIndex : last;
        const int index = std::min(first + MathUtils::truncate(share * float(end - first) + 0.5f), last);
        const OVPoint_<int>& p = side.points[size_t(index)];
        const auto isNear = [&](const OVPoint_<int>& other) { return std::abs(p.x - other.x) < smallestGap; };
        if (std::any_of(sample.begin(), sample.begin() + ptrdiff_t(chosen), isNear)) continue;
        sample[chosen++] = p;
        if (chosen == sample.size()) return sample;
    }
    // When the draws run out, the sample is spread evenly by index and the distance no longer
    // counts: for last = 10 it takes points 0, 3, 6 and 10.
    for (size_t i = 0; i < sample.size(); ++i) sample[i] = side.points[i * size_t(last) / 3];
    return sample;
}

int SideFitter::ScoreHypothesis(const SideModel& model, const Points& points) const {
    constexpr int kOutside = -10, kBorder = 2, kWrongBorder = -3, kInsideCode = -2, kInPaper = -1;
    constexpr float kFarthest = 20;
    int score = 0;
    size_t next = 0;
    for (const OVPoint_<int>& p : mOuterPoints) {
        const float cross = SideModelAt(model, p.x);
        if (next < points.size() && points[next].x == p.x) {
            // A miss costs up to 20, reached at one module: 2 pixels off with modules of 8 cost 5.
            // A NaN fails the comparison below and costs the full 20.
            const float distance = std::abs(float(points[next].y) - cross) / mModuleSize * kFarthest;
            score = MathUtils::truncate(float(score) - (distance < kFarthest ? distance : kFarthest));
            ++next;
        }
        if (!HasPixelAt(cross)) {
            score += kOutside;
            continue;
        }
        const auto [outer, inner] = ColoursBeside(p.x, cross);
        if (outer != inner) {
            // Paper on both sides costs the least of the misses, since it is also found beside a
            // light module of the code.
            score += outer == kPaper ? kBorder : kWrongBorder;
        } else {
            score += outer == kInk ? kInsideCode : kInPaper;
        }
    }
    return score;
}

// Keeps the highest score, the earliest among equals. Ten failed fits in a row end the search, so
// it returns nothing only if no sample could be fitted.
std::optional<SideFitter::Hypothesis> SideFitter::FindBestHypothesis(const SidePoints& side, const Stretch* stretch) {
    constexpr int kHypotheses = 10, kMostFailures = 10, kProfileScore = 50;
    const int step = std::clamp(MathUtils::round(mModuleSize / 2), 1, 4);
    std::optional<Hypothesis> best;
    for (int scored = 0, failures = 0; scored < kHypotheses && failures < kMostFailures;) {
        SideModel model;
        if (!FitSideModel(DrawSample(side), mTarget.model.type, model)) {
            ++failures;
            continue;
        }
        ++scored;
        failures = 0;
        int score = ScoreHypothesis(model, side.points);
        if (stretch)
            score += CheckEdgeProfile(MeasureEdgeProfile(model, *stretch), step) ? kProfileScore : -kProfileScore;
        if (!best || score > best->score) best = {model, score};
    }
    return best;
}

// The longest one; the whole side without any.
Stretch SideFitter::FindUnclearStretch(const SideModel& model) const {
    Stretch longest{mOuterPoints.front().x, mOuterPoints.back().x};
    int start = longest.first, length = 0;
    bool isUnclear = false;
    for (const OVPoint_<int>& p : mOuterPoints) {
        const float cross = SideModelAt(model, p.x);
        if (!HasPixelAt(cross)) continue;
        const auto [outer, inner] = ColoursBeside(p.x, cross);
        if (!isUnclear) {
            // Equal colours mean the curve runs through paper or code here. Clear at 10, unclear
            // at 18 and 26 and clear at 34 gives the stretch 10 to 34.
            isUnclear = outer == inner;
            if (!isUnclear) start = p.x;
        } else if (outer != inner || &p == &mOuterPoints.back()) {
            isUnclear = false;
            if (p.x - start <= length) continue;
            length = p.x - start;
            longest = {start, p.x};
        }
    }
    return longest;
}

// How often the colour changes at each depth inside the curve, over two modules.
std::vector<int> SideFitter::MeasureEdgeProfile(const SideModel& model, const Stretch& stretch) const {
    std::vector<int> profile(size_t(2 * std::max(MathUtils::round(mModuleSize), 0)));
    // Starts half a module in, past the border itself: with modules of 8 pixels, inward 1 and a
    // curve at 50, the 16 entries cover places 54 to 69. Changes gather at few depths if the curve
    // runs parallel to the code's rows.
    const float start = float(mInward * MathUtils::truncate(mModuleSize * 0.5f));
    for (int running = stretch.first; running <= stretch.last; ++running) {
        const float cross = SideModelAt(model, running);
        if (!std::isfinite(cross)) continue;
        for (int depth = 0; depth < int(profile.size()); ++depth) {
            const int place = MathUtils::truncate(cross + start + float(mInward * depth));
            if (place < 0 || place >= mLast) continue;
            profile[size_t(depth)] += std::abs(PixelAt(running, place) - PixelAt(running, place + 1));
        }
    }
    return profile;
}

// The side's model type says which kind of curve is tried first. When the profile fails, a line
// gives way to a parabola; other curves get a second batch of samples, then a fresh start with
// signed pruning.
bool SideFitter::Fit() {
    constexpr int kLowestScore = -30, kFewestInHalf = 8;
    const int step = std::clamp(MathUtils::round(mModuleSize / 2), 1, 4);
    int middle = int(mOuterPoints.size() / 2);
    RemoveSpikes(middle);
    const SidePoints thinned = Thin(middle);

    // Every way round changes the kind of curve or the kind of search for good, so this ends.
    SidePoints side = thinned;
    bool isSigned = false, isSecondBatch = false;
    Stretch stretch;
    const auto startAgain = [&](bool withSigns) {
        isSigned = withSigns;
        isSecondBatch = false;
        side = thinned;
        side.splitIndex = int(mOuterPoints.size() / 2);
        PruneSidePoints(side, isSigned);
    };
    PruneSidePoints(side, isSigned);
    while (!IsNeedExiting()) {
        if (side.points.size() < kFewestPoints) return false;
        const int last = int(side.points.size()) - 1;
        // After starting again the split can even lie past the end. With too few points behind it
        // the halves are made equal: last 20 and split 15 leave 5, so it moves to 10.
        if (last - side.splitIndex < kFewestInHalf) side.splitIndex = last / 2;
        const std::optional<Hypothesis> best = FindBestHypothesis(side, isSecondBatch ? &stretch : nullptr);
        if ((!best || best->score < kLowestScore) && !isSigned) {
            startAgain(true);
            continue;
        }
        if (!best) {
            if (mTarget.model.type != SideModel::kArc) return false;
            mTarget.model.type = SideModel::kLine;  // no circle goes through a straight side
            startAgain(isSigned);
            continue;
        }
        mTarget.model = best->model;

        stretch = FindUnclearStretch(mTarget.model);
        // The last resort: a second batch after signed pruning is accepted whatever its profile
        // looks like.
        if ((isSecondBatch && isSigned) || CheckEdgeProfile(MeasureEdgeProfile(mTarget.model, stretch), step)) {
            return true;
        }
        if (mTarget.model.type == SideModel::kLine) {
            mTarget.model.type = SideModel::kParabola;
            startAgain(false);
        } else if (isSecondBatch) {
            startAgain(true);
        } else {
            isSecondBatch = true;
            const int span = mOuterPoints.back().x - mOuterPoints.front().x;
            // Drops the points where the border was unclear, unless that is half of the side or
            // more. If fewer than four remain, the next round fails.
            if (stretch.last - stretch.first < span / 2) {
                std::erase_if(side.points,
                              [&](const OVPoint_<int>& p) { return p.x >= stretch.first && p.x <= stretch.last; });
            }
        }
    }
    return false;
}

}  // namespace

// A peak is higher than both neighbours and a third of the maximum, and one step to either side
// the profile must be back at or below that third; places past the ends count as low. With step 1,
// 0 9 0 0 6 0 passes, while 0 9 5 0 fails because 5 is above 3.
bool CheckEdgeProfile(const std::vector<int>& profile, int step) {
    constexpr int kMostPeaks = 4;
    const int count = int(profile.size());
    if (count < 3) return false;
    const int threshold = *std::ranges::max_element(profile) / 3;
    std::vector<int> peaks;
    for (int i = 1; i + 1 < count; ++i) {
        const int value = profile[size_t(i)];
        if (value > profile[size_t(i - 1)] && value > profile[size_t(i + 1)] && value > threshold) peaks.push_back(i);
    }
    const auto isLow = [&](int i) { return i < 0 || i >= count || profile[size_t(i)] <= threshold; };
    return int(peaks.size()) <= kMostPeaks &&
           std::ranges::all_of(peaks, [&](int i) { return isLow(i - step) && isLow(i + step); });
}

// Stops at the first side without a curve. The generator runs on from side to side, so their order
// affects which samples are drawn.
bool FitCodeSides(const OVMatrix& binary, float moduleSize, CodeSides& sides, const OVContourImg* contourImage) {
    std::mt19937 generator{uint32_t(MathUtils::round(moduleSize))};  // the same curves for the same picture
    for (int side = 0; side < 4; ++side) {
        CodeSide& target = sides[size_t(side)];
        if (target.outerEdgePoints.empty()) return false;
        if (!SideFitter(binary, moduleSize, side, target, contourImage, generator).Fit()) return false;
    }
    return true;
}

}  // namespace orvane::lvx
