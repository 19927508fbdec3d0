/*
 * Finds for each short edge of a zone the turn that makes the grey profile beside it steepest, and
 * applies it. StraightenShortEdges cuts a strip along the edge, and EdgeAngleSearch draws that
 * strip upright for one angle after another, averages its columns and scores the slopes around the
 * highest peaks. The search goes one way from the unturned edge and then the other, with one best
 * score for both. An angle of 0 means that the edge stays, also when the strip couldn't be
 * measured at all.
 */
#include "decode/modes/short_edge_straightening.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "deblur/bars/oned_debluring.h"
#include "platform/base/angles.h"
#include "platform/imaging/ov_image_process.h"

namespace orvane::lvx {
namespace {

// Serves twice: as the gain that keeps a search going, and as the lead that a new angle needs over
// the best one.
constexpr float kClearlySharper = 0.05f;

// How far an edge has to move along its neighbour so that it moves `distance` away from itself.
int ProjectedDistance(const OV_LineSegmentEnhanced& neighbour, const OV_LineSegmentEnhanced& edge, double distance) {
    const double angle = ToRadians(neighbour.CalcAngleBetweenLines(edge, 90));
    // Both the distance and the product are cut to whole pixels: 100.9 at 60 degrees gives 100 *
    // 0.866, so 86.
    return static_cast<int>(std::sin(angle) * static_cast<int>(distance));
}

bool IsInside(const OVQuadPoints& points, int width, int height) {
    return std::all_of(points.begin(), points.end(), [&](const OVPoint_<int>& point) {
        return point.x >= 0 && point.x < width && point.y >= 0 && point.y < height;
    });
}

struct Extrema {
    std::vector<int> peaks, valleys;
};

using Peaks = std::array<int, 3>;  // profile indexes; 0 = none

Peaks TopProfileMaxima(std::vector<int> peaks, const OVArray<double>& profile) {
    // Sorts its own copy, as the caller still needs the peaks in profile order. Heights of 80, 120
    // and 120 at 5, 9 and 14 give 9, 14, 5.
    std::stable_sort(peaks.begin(), peaks.end(), [&](int a, int b) { return profile[a] > profile[b]; });
    Peaks top{};
    std::copy_n(peaks.begin(), std::min(peaks.size(), top.size()), top.begin());
    return top;
}

// Mean slope on both sides of the peaks next to the given places.
double ProfileSlopeScore(const Peaks& places, const Extrema& extrema, const OVArray<double>& profile) {
    if (extrema.peaks.empty()) return 0;
    double sum = 0;
    int count = 0;
    for (int place : places) {
        if (place <= 0) continue;
        // Peaks shift a little as the edge turns, so each place takes the nearest one. Two places
        // may share a peak, which then counts twice.
        const int peak = *std::min_element(extrema.peaks.begin(), extrema.peaks.end(),
                                           [&](int a, int b) { return std::abs(a - place) < std::abs(b - place); });
        const auto addSlope = [&](int valley) {
            // A peak of 200 at 10 with valleys of 120 at 6 and 150 at 15 has slopes of 80 / 4 and
            // 50 / 5, on average 15.
            sum += std::abs(profile[peak] - profile[valley]) / std::abs(peak - valley);
            ++count;
        };
        // The valleys must be in ascending order for these searches. One at the peak's own index
        // is passed over on both sides, so addSlope never divides by zero.
        const auto next = std::lower_bound(extrema.valleys.begin(), extrema.valleys.end(), peak);
        if (next != extrema.valleys.begin()) addSlope(*(next - 1));
        const auto after = std::upper_bound(next, extrema.valleys.end(), peak);
        if (after != extrema.valleys.end()) addSlope(*after);
    }
    return count == 0 ? 0 : sum / count;
}

// The search for the angle of one short edge. The strip lies along it, inside the zone.
class EdgeAngleSearch {
public:
    EdgeAngleSearch(const OVMatrix& greyImage, int edge, const OVQuadPoints& strip, float moduleSize, float scale)
        : image(greyImage), edge(edge), strip(strip), moduleSize(moduleSize), scale(scale) {}

    int Run() {
        if (!MeasureProfile({strip[edge], strip[(edge + 1) % 4]}, unturnedProfile)) return 0;
        TryAngles(1);
        // The best score carries over, so a turn this way has to be clearly sharper than the best
        // one found the other way.
        TryAngles(-1);
        return bestAngle;
    }

private:
    void TryAngles(int sign);
    bool MeasureProfile(const OV_LineSegmentEnhanced& turned, OVRef<OVArray<double>>& profile) const;
    static void LimitHeight(OV_Quad& quad, float scale);

    const OVMatrix& image;
    const int edge;  // 1 or 3
    // A reference: the caller's strip and image must outlive the search.
    const OVQuadPoints& strip;
    const float moduleSize, scale;
    OVRef<OVArray<double>> unturnedProfile;  // where either search begins
    double bestScore = 0;
    int bestAngle = 0;
};

// A few rows tell enough.
void EdgeAngleSearch::LimitHeight(OV_Quad& quad, float scale) {
    constexpr float kMostRows = 64;
    const OVQuadPoints& v = quad.GetVertices();
    const double height = (v[1].DistanceTo(v[2]) + v[0].DistanceTo(v[3])) * 0.5 * scale;
    if (height <= kMostRows) return;
    // In image pixels for each side: 100 pixels at scale 2 make 200 rows, so 34 go at the top and
    // 34 at the bottom, and the 32 left make 64 rows.
    const double surplus = (height - kMostRows) * 0.5 / scale;
    const OV_LineSegmentEnhanced side = quad.GetEdges()[3];
    for (int i : {0, 2}) quad.TranslateEdge(i, QED_INWARD, ProjectedDistance(side, quad.GetEdges()[i], surplus));
    quad.InitQuad();
}

// Column means of the strip drawn upright with the edge in its new direction; false when it leaves the image.
bool EdgeAngleSearch::MeasureProfile(const OV_LineSegmentEnhanced& turned, OVRef<OVArray<double>>& profile) const {
    OV_Quad quad(strip);
    const double length = 0.9 * strip[0].DistanceTo(strip[1]);
    const int opposite = (edge + 2) % 4;
    const int distance = ProjectedDistance(quad.GetEdges()[0], turned, length);
    // The turned edge is moved inward to become the opposite side, then put back in its own place.
    // Both sides thus run the same way, and the columns of the upright strip follow the tried
    // direction.
    quad.GetEdges()[edge] = turned;
    quad.TranslateEdge(edge, QED_INWARD, distance);
    quad.GetEdges()[opposite] = quad.GetEdges()[edge];
    quad.GetEdges()[edge] = turned;
    // Brings the near side two modules further in: a module size of 3.4 gives 6 pixels. An unknown
    // size of 0 leaves it.
    if (moduleSize > 0) quad.TranslateEdge(edge, QED_INWARD, static_cast<int>(2 * moduleSize));
    quad.InitQuad();
    LimitHeight(quad, scale);

    const OVQuadPoints& v = quad.GetVertices();
    if (!quad.IsValid() || !IsInside(v, image.GetCols(), image.GetRows())) return false;
    const int width = static_cast<int>((v[2].DistanceTo(v[3]) + v[0].DistanceTo(v[1])) * 0.5 * scale);
    const int height = static_cast<int>((v[1].DistanceTo(v[2]) + v[0].DistanceTo(v[3])) * 0.5 * scale);
    OVMatrix upright;
    if (!OV_ImageProcess::BarcodeImgNormalized(image, v, {width, height, 0, 0}, upright)) return false;
    profile = OV_ImageProcess::GetImgGrayProjection(upright, 0, upright.GetCols() - 1, 0, upright.GetRows() - 1, false);
    // TryAngles takes the address of the first element, so an empty profile has to count as a
    // failure.
    return profile && profile->size() > 0;
}

// Turns the edge step by step as long as the profile gets sharper.
void EdgeAngleSearch::TryAngles(int sign) {
    constexpr int kMostSteps = 10, kMostEqualTurns = 3, kMinPeakDistance = 2;
    const OV_LineSegmentEnhanced original(strip[edge], strip[(edge + 1) % 4]);
    OV_LineSegmentEnhanced turned = original;
    std::vector<double> scores;
    Peaks places{};
    int angle = 0;
    for (int step = 0; step < kMostSteps; ++step, ++angle) {
        // From the fourth step on, both of the last two gains must be clear. Scores of 1.0, 1.2
        // and 1.22 end the search, as the second gain is only 0.02.
        if (step >= 3 && !(scores[step - 2] - scores[step - 3] > kClearlySharper &&
                           scores[step - 1] - scores[step - 2] > kClearlySharper))
            return;
        // A turn may be too small to move the ends by a pixel.
        const OV_LineSegmentEnhanced previous = turned;
        for (int turn = 0; angle != 0 && turn < kMostEqualTurns; ++turn) {
            // Turned from the original each time, so that rounding doesn't add up over the steps.
            turned = original;
            turned.Rotate(LSPA_MIDDLE, sign * angle);
            if (turned != previous || turn + 1 == kMostEqualTurns) break;
            // The angle grows until the edge differs from the last one, but by two at most: if 1
            // and 2 change nothing, 3 is taken in any case.
            ++angle;
        }

        OVRef<OVArray<double>> profile = unturnedProfile;
        // A strip that leaves the image ends this direction; the best angle so far stands.
        if (step > 0 && !MeasureProfile(turned, profile)) return;
        Extrema extrema;
        OneD_Debluring::FindProfileExtrema(&(*profile)[0], static_cast<int>(profile->size()), extrema.peaks,
                                           extrema.valleys, false, kMinPeakDistance);
        // The places are fixed on the unturned profile, so that every angle is scored around the
        // same bars.
        if (step == 0) places = TopProfileMaxima(extrema.peaks, *profile);
        scores.push_back(ProfileSlopeScore(places, extrema, *profile));
        if (scores.back() - bestScore <= kClearlySharper) continue;
        bestScore = scores.back();
        bestAngle = sign * angle;
    }
}

// The part of the zone beside a short edge, a fifth of the code wide.
OVQuadPoints StripAlong(const OVQuadPoints& vertices, int edge) {
    constexpr double kShareOfLength = 0.2;
    OV_Quad quad(vertices);
    const double length = kShareOfLength * vertices[0].DistanceTo(vertices[1]);
    const int distance = ProjectedDistance(quad.GetEdges()[0], quad.GetEdges()[edge], length);
    OVQuadEdges edges = quad.GetEdges();
    edges[(edge + 2) % 4] = quad.GetTranslatedEdge(edge, QED_INWARD, distance);
    return OV_Quad(edges).GetVertices();
}

}  // namespace

bool StraightenShortEdges(const OVMatrix& greyImage, LVX_CodeArea& area, float scale) {
    area.imageWidth = greyImage.GetCols();
    area.imageHeight = greyImage.GetRows();
    // A copy from before any turn, so turning edge 1 doesn't change the strip for edge 3.
    const OVQuadPoints vertices = area.GetVertices();
    bool hasTurned = false;
    for (int edge : {1, 3}) {
        const OVQuadPoints strip = StripAlong(vertices, edge);
        // One pixel more than the image is allowed here, as corners may lie on its far border: x
        // 400 passes at a width of 400. MeasureProfile checks the drawn part strictly.
        if (!IsInside(strip, greyImage.GetCols() + 1, greyImage.GetRows() + 1)) continue;
        const int angle = EdgeAngleSearch(greyImage, edge, strip, area.moduleSize, scale).Run();
        if (angle == 0) continue;
        area.GetEdges()[edge].Rotate(LSPA_MIDDLE, angle);
        area.InitQuad();
        hasTurned = true;
    }
    return hasTurned;
}

}  // namespace orvane::lvx
