#include "main/lvx_barcodezoneformatdetection/border_alignment.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <numbers>
#include <vector>

#include "main/lvx_barcodezoneformatdetection/ink_border.h"
#include "platform/base/infiniteline.h"

namespace orvane::lvx {
namespace {

using Point = OVPoint_<double>;

constexpr double kQuarterTurn = std::numbers::pi / 2;

Point DirectionOf(double angle) { return {std::cos(angle), std::sin(angle)}; }

struct Line {
    Point point, direction;
};

// The ink beside one edge, and how well it fits a border in several directions. Angles are radians, clockwise as
// displayed; scores are logarithms of probabilities.
class Border {
public:
    struct Choice {
        double angle = 0, score = -std::numeric_limits<double>::infinity();
    };

    Border(const std::vector<OVPoint_<int>>& ink, const OV_LineSegment& edge, uint32_t sideCode, double moduleSize,
           bool isRagged)
        : mModuleSize(moduleSize), mIsRagged(isRagged) {
        const OVPoint_<int>&start = edge.GetStartPoint(), &end = edge.GetEndPoint();
        mMiddle = MiddleOf(start, end);
        mHalfLength = std::max(start.DistanceTo(end) / 2, 1.0);
        mAngle = std::atan2(end.y - start.y, end.x - start.x);
        const int axis = sideCode < 2 ? 1 : 0, outward = sideCode & 1 ? 1 : -1;
        mTurnOutward = DirectionOf(mAngle + kQuarterTurn)[axis] * outward > 0 ? kQuarterTurn : -kQuarterTurn;
        for (const OVPoint_<int>& point : ink) mInk.push_back(point.Real() - mMiddle);
        MeasureChoices();
    }

    double GetTurnInward() const { return -mTurnOutward; }
    const std::vector<Choice>& GetChoices() const { return mChoices; }

    // Where the rest of the quad has the edge run at `expected`.
    Choice Choose(double expected) const {
        constexpr double kUsualTilt = 0.05;  // by perspective
        constexpr double kLargestCost = 4;   // a camera may look from far aside
        const double direction = mAngle + std::remainder(expected - mAngle, 4 * kQuarterTurn);
        Choice best;
        for (const Choice& choice : mChoices) {
            const double tilt = (choice.angle - direction) / kUsualTilt;
            const double score = choice.score - std::min(tilt * tilt / 2, kLargestCost);
            if (score > best.score) best = {choice.angle, score};
        }
        return best;
    }

    // Through the middle of the ink that touches.
    Line GetLine(double angle) const {
        constexpr double kTouching = 1;  // pixels
        const Point outward = DirectionOf(angle + mTurnOutward);
        const double top = FindTop(outward);
        double sum = 0;
        int count = 0;
        for (const Point& point : mInk) {
            const double offset = Dot(point, outward);
            if (top - offset > kTouching) continue;
            sum += offset;
            ++count;
        }
        const double offset = sum / count;
        return {{mMiddle.x + offset * outward.x, mMiddle.y + offset * outward.y}, DirectionOf(angle)};
    }

private:
    void MeasureChoices() {
        constexpr double kStepPixels = 0.5, kMostModules = 1.5;  // at an end of the edge
        constexpr int kMostSteps = 24;
        const double range = kMostModules * mModuleSize + 1;
        const int steps = std::min(kMostSteps, static_cast<int>(range / kStepPixels) + 1);
        for (int i = -steps; i <= steps; ++i) {
            const double angle = mAngle + range / mHalfLength * i / steps;
            mChoices.push_back({angle, JudgeDepths(angle)});
        }
        // Nothing fits better than a line along the ink itself, which the steps may miss.
        const std::vector<Point> hull = FindOuterHull();
        for (size_t i = 1; i < hull.size(); ++i) {
            const double angle = std::atan2(hull[i].y - hull[i - 1].y, hull[i].x - hull[i - 1].x);
            const bool isNear = std::abs(std::remainder(angle - mAngle, 4 * kQuarterTurn)) <= range / mHalfLength;
            if (isNear) mChoices.push_back({angle, JudgeDepths(angle)});
        }
    }

    std::vector<Point> FindOuterHull() const {
        std::vector<Point> hull;
        const auto isInside = [this](const Point& a, const Point& b, const Point& c) {
            return Cross(b - a, c - a) * mTurnOutward >= 0;
        };
        for (const Point& point : mInk) {
            while (hull.size() >= 2 && isInside(hull[hull.size() - 2], hull.back(), point)) hull.pop_back();
            hull.push_back(point);
        }
        return hull;
    }

    // Half of all modules are dark: each one that lies between the border and the outermost ink halves the probability.
    double JudgeDepths(double angle) const {
        constexpr double kMostModules = 2, kRowsOfStackedSymbol = 2;
        constexpr double kModulesOfRaggedness = 0.3;  // or single rows could be tilted
        const Point outward = DirectionOf(angle + mTurnOutward);
        const double top = FindTop(outward);
        double sum = 0;
        const size_t corner = GetCornerSize(mInk.size());  // no ink lies beyond the border there, but some is missing
        for (size_t i = corner; i + corner < mInk.size(); ++i) {
            double modules = (top - Dot(mInk[i], outward)) / mModuleSize;
            if (mIsRagged) modules = std::min(modules, std::abs(modules - 1) + kModulesOfRaggedness);
            sum += std::min(modules, kMostModules);
        }
        const double places = mIsRagged ? kRowsOfStackedSymbol : 2 * mHalfLength / mModuleSize;
        return -std::numbers::ln2 * places * sum / static_cast<double>(mInk.size() - 2 * corner);
    }

    double FindTop(const Point& outward) const {
        double top = Dot(mInk.front(), outward);
        for (const Point& point : mInk) top = std::max(top, Dot(point, outward));
        return top;
    }

    double mModuleSize, mHalfLength, mAngle, mTurnOutward;
    bool mIsRagged;  // ink one module inside counts nearly as much
    Point mMiddle;
    std::vector<Point> mInk;  // from the middle
    std::vector<Choice> mChoices;
};

using Angles = std::array<double, 4>;

// Tries every direction of every edge for the whole quad.
Angles ChooseAngles(const std::vector<Border>& borders) {
    const double turn = borders[0].GetTurnInward();
    Angles best{};
    double bestScore = -std::numeric_limits<double>::infinity();
    for (int source = 0; source < 4; ++source) {
        for (const Border::Choice& common : borders[source].GetChoices()) {
            Angles angles;
            double score = 0;
            for (int i = 0; i < 4; ++i) {
                const Border::Choice choice = borders[i].Choose(common.angle + (i - source) * turn);
                angles[i] = choice.angle;
                score += choice.score;
            }
            if (score <= bestScore) continue;
            bestScore = score;
            best = angles;
        }
    }
    return best;
}

bool Intersect(const Line& a, const Line& b, OVPoint_<int>& out) {
    constexpr double kNearlyParallel = 0.1;
    if (std::abs(Cross(a.direction, b.direction)) < kNearlyParallel) return false;
    Point crossing;
    CrossLines(a.point, a.direction, b.point, b.direction, crossing);
    out = Rounded(crossing);
    return true;
}

}  // namespace

void AlignBorders(const OVMatrix& image, const uint32_t (&sideCodes)[4], float moduleSize, bool hasRaggedEnds,
                  OV_Quad& quad) {
    constexpr float kModulesOfReach = 2.5f, kThinnestInk = 1 / 3.0f;
    constexpr int kRounding = 2;
    constexpr size_t kFewestPlaces = 4;
    if (!(moduleSize > 0)) return;
    std::vector<Border> borders;
    for (int i = 0; i < 4; ++i) {
        InkBorderSearch search;
        search.sideCode = sideCodes[i];
        search.reach = static_cast<int>(kModulesOfReach * moduleSize) + kRounding;
        search.thinnestInk = static_cast<int>(kThinnestInk * moduleSize);
        const bool isRagged = hasRaggedEnds && i % 2 == 1;
        search.wantsOutermost = isRagged;  // the space of one row and the paper beside the other make a light line
        const OV_LineSegmentEnhanced& edge = quad.GetEdges()[i];
        const std::vector<OVPoint_<int>> ink = FindOutermostInk(image, edge, search);
        if (ink.size() < kFewestPlaces) return;
        borders.emplace_back(ink, edge, sideCodes[i], moduleSize, isRagged);
    }

    const Angles angles = ChooseAngles(borders);
    OVQuadPoints vertices;
    for (int i = 0; i < 4; ++i) {
        const int before = (i + 3) % 4;
        if (!Intersect(borders[before].GetLine(angles[before]), borders[i].GetLine(angles[i]), vertices[i])) return;
    }
    quad.SetVertices(vertices);
    quad.InitQuad();  // keeps them inside the image
}

}  // namespace orvane::lvx
