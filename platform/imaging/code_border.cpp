#include "platform/imaging/code_border.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "platform/base/infiniteline.h"
#include "platform/imaging/ink.h"

namespace orvane {
namespace {

// A line with a frame of its own: `along` it and `out` of the code, in pixels.
class BorderTracer {
public:
    BorderTracer(const OVMatrix& binary, const OV_LineSegment& stretch, int codeSide, double modulePixels)
        : mBinary(binary), mModule(modulePixels), mOrigin(stretch.GetStartPoint().x, stretch.GetStartPoint().y) {
        const double dx = stretch.GetEndPoint().x - mOrigin.x, dy = stretch.GetEndPoint().y - mOrigin.y;
        mTurn = codeSide == LSTD_RIGHT ? 1 : -1;
        mReach = std::hypot(dx, dy);
        if (mReach > 0) mDirection = {dx / mReach, dy / mReach};
    }

    // A border may stay light for a long way while the row behind it is dark: only its whole length tells them apart.
    // Still longer ones are followed in steps, as far as the direction is known.
    void Follow(double length, const BorderDoubt& doubt) {
        constexpr double kGrowth = 10;
        if (mReach <= 0 || mModule < 1) return;
        constexpr double kCornerRounding = 1;  // pixels
        Fit(mReach, doubt.turn * mModule, std::max(doubt.offset * mModule, kCornerRounding));
        while (mReach < length) {
            constexpr double kRounding = 1.3, kUnevenness = 0.05;  // pixels and modules over the known part
            const double next = std::min(length, kGrowth * mReach);
            if (!Fit(next, (kRounding + kUnevenness * mModule) * next / mReach, 0)) return;
            mReach = next;
        }
    }

    OV_LineSegment GetLine(double length) const { return {Rounded(mOrigin), Rounded(mOrigin + mDirection * length)}; }

private:
    struct Sample {
        double along, out;
    };
    // A new line, seen from the present one.
    struct Course {
        double offset = 0, slope = 0;

        double DistanceTo(const Sample& sample) const { return sample.out - offset - slope * sample.along; }
    };

    // About half of the modules on the border are dark: they agree on one line, and nothing lies outside of it. The
    // line turns by up to `largestTurn` pixels at the far end, and moves by up to `largestOffset`.
    bool Fit(double reach, double largestTurn, double largestOffset) {
        constexpr double kAgreement = 0.3, kOutside = 0.5, kStep = 0.15;  // modules
        constexpr double kLeastShare = 0.2;
        const std::vector<Sample> samples = FindInk(reach, largestTurn, largestOffset);
        const double step = kStep * mModule;
        const int turns = static_cast<int>(std::ceil(largestTurn / step));
        const int offsets = static_cast<int>(std::ceil(largestOffset / step));
        int most = 0;
        Course best;
        for (int i = offsets; i >= -offsets; --i) {
            for (int k = turns; k >= -turns; --k) {
                const Course course{i * step, largestTurn * k / turns / reach};
                int count = 0;
                for (const Sample& s : samples) {
                    const double distance = course.DistanceTo(s);
                    if (std::abs(distance) <= kAgreement * mModule) ++count;
                    if (distance > kOutside * mModule) count -= 2;
                }
                if (count <= most) continue;
                most = count;
                best = course;
            }
        }
        if (most < 2 || most < kLeastShare * reach / StepPixels()) return false;
        MoveTo(samples, best, std::max(kAgreement * mModule, 0.7));
        return true;
    }

    double StepPixels() const { return std::max(1.0, mModule / 4); }

    // The first ink on the way in from the quiet zone.
    std::vector<Sample> FindInk(double reach, double largestTurn, double largestOffset) const {
        constexpr double kQuietZone = 3.5;  // modules; what lies farther out may be print
        std::vector<Sample> samples;
        for (double along = mModule / 2; along <= reach - mModule / 2; along += StepPixels()) {  // corners are round
            const double range = mModule + largestOffset + largestTurn * along / reach;
            double out = std::min(range, kQuietZone * mModule);
            if (IsModule(along, out)) continue;
            while (out > -range && !IsModule(along, out)) out -= 0.5;
            if (out > -range) samples.push_back({along, out});
        }
        return samples;
    }

    // Specks end soon behind their edge.
    bool IsModule(double along, double out) const {
        return IsInk(along, out) && IsInk(along, out - 0.15 * mModule) && IsInk(along, out - 0.3 * mModule);
    }

    bool IsInk(double along, double out) const {
        const double outX = mDirection.y * mTurn, outY = -mDirection.x * mTurn;
        const int x = static_cast<int>(std::lround(mOrigin.x + along * mDirection.x + out * outX));
        const int y = static_cast<int>(std::lround(mOrigin.y + along * mDirection.y + out * outY));
        return x >= 0 && y >= 0 && x < mBinary.GetCols() && y < mBinary.GetRows() && mBinary.ptr(y)[x] == kInk;
    }

    // Least squares over the samples near a course.
    void MoveTo(const std::vector<Sample>& samples, const Course& course, double tolerance) {
        double n = 0, sumAlong = 0, sumOut = 0, sumSquares = 0, sumProducts = 0;
        for (const Sample& s : samples) {
            if (std::abs(course.DistanceTo(s)) > tolerance) continue;
            ++n;
            sumAlong += s.along;
            sumOut += s.out;
            sumSquares += s.along * s.along;
            sumProducts += s.along * s.out;
        }
        const double spread = n * sumSquares - sumAlong * sumAlong;
        if (spread <= 0) return;
        const double slope = (n * sumProducts - sumAlong * sumOut) / spread;
        const double offset = (sumOut - slope * sumAlong) / n;
        const OVPoint_<double> outwards(mDirection.y * mTurn, -mDirection.x * mTurn);
        mOrigin = {mOrigin.x + offset * outwards.x, mOrigin.y + offset * outwards.y};
        const double x = mDirection.x + slope * outwards.x, y = mDirection.y + slope * outwards.y;
        mDirection = {x / std::hypot(x, y), y / std::hypot(x, y)};
    }

    const OVMatrix& mBinary;
    const double mModule;
    double mTurn = 1, mReach = 0;
    OVPoint_<double> mOrigin, mDirection{1, 0};
};

}  // namespace

OV_LineSegment TraceCodeBorder(const OVMatrix& binary, const OV_LineSegment& stretch, int codeSide, double modulePixels,
                               double length, const BorderDoubt& doubt) {
    BorderTracer tracer(binary, stretch, codeSide, modulePixels);
    tracer.Follow(length, doubt);
    return tracer.GetLine(length);
}

}  // namespace orvane
