#include "main/lvx_maxicode_localization/bullseye_runs.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <numeric>

#include "platform/base/mathutils.h"
#include "platform/base/ovlinesegment.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

OVPoint_<int> Sum(const OVPoint_<int>& a, const OVPoint_<int>& b) { return {a.x + b.x, a.y + b.y}; }
int Sign(uint8_t pixel, int length) { return pixel == 0 ? length : -length; }

// A single pixel unlike all its neighbours. Without two neighbours beside it nothing is taken for noise.
bool IsNoise(const OVMatrix& binary, const OVPoint_<int>& p, const OVPoint_<int>& direction) {
    const OVPoint_<int> behind = Sum(p, direction);
    const OVPoint_<int> sides[2] = {{p.x + direction.y, p.y + direction.x}, {p.x - direction.y, p.y - direction.x}};
    const uint8_t pixel = binary.ptr(p.y)[p.x];
    const auto differs = [&](const OVPoint_<int>& other) {
        return binary.isValidPoint(other) && binary.ptr(other.y)[other.x] != pixel;
    };
    return differs(behind) && differs(sides[0]) && differs(sides[1]);
}

bool IsRunListRegular(const std::vector<int>& runs) {
    if (runs.size() < 4) return false;
    const int count = static_cast<int>(runs.size()) - 2;
    int shortest = std::abs(runs[1]), longest = shortest, sum = 0;
    for (int i = 1; i <= count; ++i) {
        const int length = std::abs(runs[i]);
        shortest = std::min(shortest, length);
        longest = std::max(longest, length);
        sum += length;
    }
    const float mean = static_cast<float>(sum / count);
    return longest < 4 * shortest && mean / longest >= 0.2f && mean / shortest <= 5.0f;
}

// -1 for lists that are too short.
int RunListAsymmetry(const std::vector<int>& a, const std::vector<int>& b) {
    const size_t count = std::min(a.size(), b.size());
    if (count < 4) return -1;
    int difference = 0;
    for (size_t i = 1; i < count; ++i) difference += std::abs(a[i] - b[i]);
    return difference;
}

struct AxisScore {
    int score = 0;
    int length = 0;  // pixels of both walks
};

AxisScore ScoreAxis(const OVMatrix& binary, const OVPoint_<int>& centre, const OVPoint_<int>& direction) {
    constexpr int kShortWalk = 10;
    const BullseyeRuns forward = WalkFromBullseye(binary, centre, direction);
    const BullseyeRuns backward = WalkFromBullseye(binary, centre, {-direction.x, -direction.y});
    AxisScore axis{0, forward.length + backward.length};
    if (!IsRunListRegular(forward.runs) || !IsRunListRegular(backward.runs)) return axis;
    const int asymmetry = RunListAsymmetry(forward.runs, backward.runs);
    if (asymmetry < 0) return axis;
    axis.score = MathUtils::round(100 - 200.0f * asymmetry / axis.length);
    // A pixel more or less weighs much in a small one.
    if (std::max(forward.length, backward.length) <= kShortWalk) axis.score = std::min(100, 2 * axis.score);
    return axis;
}

std::vector<int> CollectRunsAlongPoints(const OVMatrix& binary, const std::vector<OVPoint_<int>>& points) {
    std::vector<int> runs;
    int length = 0;
    uint8_t colour = 0;
    for (const OVPoint_<int>& p : points) {
        if (!binary.isValidPoint(p)) {
            if (length == 0) continue;
            break;
        }
        const uint8_t pixel = binary.ptr(p.y)[p.x];
        if (length > 0 && pixel != colour) {
            runs.push_back(Sign(colour, length));
            length = 0;
        }
        colour = pixel;
        ++length;
    }
    if (length > 0) runs.push_back(Sign(colour, length));
    return runs;
}

int ScoreDiagonal(const OVMatrix& binary, const OV_LineSegmentEnhanced& line, float radius) {
    constexpr size_t kLeastRuns = 7;
    std::vector<OVPoint_<int>> points;
    line.Pixelate(points);
    std::vector<int> runs = CollectRunsAlongPoints(binary, points);
    if (!runs.empty() && runs.front() > 0) runs.erase(runs.begin());
    if (!runs.empty() && runs.back() > 0) runs.pop_back();
    if (runs.size() < kLeastRuns) return 0;
    int difference = 0;
    for (size_t i = 1; i < runs.size() / 2; ++i) difference += std::abs(runs[i] - runs[runs.size() - 1 - i]);
    return MathUtils::truncate(100 - difference / radius * 100);
}

}  // namespace

BullseyeRuns WalkFromBullseye(const OVMatrix& binary, const OVPoint_<int>& centre, const OVPoint_<int>& direction,
                              float specks) {
    constexpr int kRings = 3;
    BullseyeRuns walk;
    if (!binary.isValidPoint(centre) || (direction.x != 0 ? centre.x : centre.y) == 0) return walk;
    OVPoint_<int> p = centre;
    int length = 1, rings = 0;
    for (OVPoint_<int> next = Sum(p, direction); binary.isValidPoint(next); next = Sum(p, direction)) {
        const uint8_t colour = binary.ptr(p.y)[p.x];
        const bool isSame = binary.ptr(next.y)[next.x] == colour;
        const bool isNoise = !isSame && IsNoise(binary, next, direction);
        const int step = isNoise ? 2 : 1;
        if (!isSame && !isNoise) {
            walk.runs.push_back(Sign(colour, length));
            if (colour != kPaper && length > specks && ++rings == kRings) return walk;
            length = 0;
        }
        length += step;
        walk.length += step;
        p = isNoise ? Sum(next, direction) : next;
    }
    walk.runs.push_back(Sign(binary.ptr(p.y)[p.x], length));
    return walk;
}

int ScoreBullseyeCandidate(const OVMatrix& binary, const OVPoint_<int>& centre, float& radius) {
    constexpr int kPoor = 46, kGood = 90, kGoodSumOfThree = 213;
    const AxisScore horizontal = ScoreAxis(binary, centre, {1, 0}), vertical = ScoreAxis(binary, centre, {0, 1});
    int sum = horizontal.score + vertical.score;
    if (horizontal.score < kPoor && vertical.score < kPoor) return sum / 2;

    const bool isHorizontal = horizontal.score > vertical.score;
    const int reach = (isHorizontal ? horizontal : vertical).length / 2;
    radius = static_cast<float>(reach);
    if (horizontal.score > kGood && vertical.score > kGood) return sum / 2;

    const int dx = isHorizontal ? reach : 0, dy = isHorizontal ? 0 : reach;
    OV_LineSegmentEnhanced diagonal({centre.x - dx, centre.y - dy}, {centre.x + dx, centre.y + dy});
    diagonal.Rotate(LSPA_MIDDLE, 45);
    sum += ScoreDiagonal(binary, diagonal, radius);
    if (sum >= kGoodSumOfThree) return sum / 3;
    diagonal.Rotate(LSPA_MIDDLE, 90);
    return (sum + ScoreDiagonal(binary, diagonal, radius)) / 4;
}

}  // namespace orvane::lvx
