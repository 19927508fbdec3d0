#include <algorithm>
#include <cmath>

#include "dpm/code_area_standardizer.h"
#include "dpm/mark_statistics.h"
#include "dpm/standardizer_helpers.h"
#include "dpm/upright_transform.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovlog.h"
#include "platform/base/ovquad.h"
#include "platform/imaging/ov_transform.h"

// Turns an edge that runs across the rows of modules instead of along them.
namespace orvane::lvx {
namespace {

constexpr int kLogLevel = 9;

void LogVertices(const OV_Quad& quad) {
    for (int i = 0; i < 4; ++i) {
        const OVPoint_<int>& vertex = quad.GetVertices()[i];
        OVLog::m_instance.WriteTextLog(kLogLevel, "AdjustWrongEdgeByGrayProjection vertices %d, (%d, %d)", i, vertex.x,
                                       vertex.y);
    }
}

OVQuadEdges LinesOf(const std::vector<EdgeRecord>& edges) {
    return {edges[0].line, edges[1].line, edges[2].line, edges[3].line};
}

OV_LineSegmentEnhanced Shifted(const OV_LineSegmentEnhanced& line, int dx, int dy) {
    const OVPoint_<int>&a = line.GetStartPoint(), &b = line.GetEndPoint();
    return {OVPoint_<int>(a.x + dx, a.y + dy), OVPoint_<int>(b.x + dx, b.y + dy)};
}

void Merge(std::vector<int>& positions, const std::vector<int>& reversed, int last) {
    for (int position : reversed) positions.push_back(last - position);
    std::sort(positions.begin(), positions.end());
    positions.erase(std::unique(positions.begin(), positions.end()), positions.end());
}

// Rows of modules beside an edge, looked for from a clear one in both directions.
ProfileExtremes FindModuleRows(const std::vector<double>& profile, float contrast) {
    const ProfileExtremes weak = FindProfilePeaksAndValleys(profile, 0.2f * contrast, 1);
    int start = 0;
    if (!weak.peaks.empty() && !weak.valleys.empty()) {
        std::vector<double> peakLevels;
        for (int peak : weak.peaks) peakLevels.push_back(profile[peak]);
        const auto lowest = std::min_element(weak.valleys.begin(), weak.valleys.end(),
                                             [&](int a, int b) { return profile[a] < profile[b]; });
        start = weak.peaks.size() > weak.valleys.size() ? weak.peaks[FindMaxValueIndex(peakLevels)] : *lowest;
    }
    ProfileExtremes rows = FindProfilePeaksAndValleys(profile, 0.5f * contrast, 1, start);
    const int last = static_cast<int>(profile.size()) - 1;
    int first = last;
    for (const std::vector<int>* positions : {&rows.peaks, &rows.valleys}) {
        if (!positions->empty()) first = std::min(first, positions->front());
    }
    if (rows.MoreOfOneKind() == 0) first = start;
    const ProfileExtremes before = FindProfilePeaksAndValleys(std::vector<double>(profile.rbegin(), profile.rend()),
                                                              0.5f * contrast, 1, last - first);
    Merge(rows.peaks, before.peaks, last);
    Merge(rows.valleys, before.valleys, last);
    return rows;
}

// Many deep rows at even distances score high.
float ScoreRows(const std::vector<double>& profile, const std::vector<int>& valleys, int moduleSize) {
    std::vector<int> spacings, depths;
    for (size_t i = 0; i < valleys.size(); ++i) {
        const int valley = valleys[i];
        const int first = std::max(valley - moduleSize, 0);
        const int end = std::min(static_cast<int>(profile.size()), valley + moduleSize + 1);
        const double highest = *std::max_element(profile.begin() + first, profile.begin() + end);
        depths.push_back(MathUtils::truncate(std::floor(highest) - profile[valley]));
        if (i > 0) spacings.push_back(valley - valleys[i - 1]);
    }
    const MeanAndDeviation spacing = CalcMeanAndStdDev(spacings), depth = CalcMeanAndStdDev(depths);
    const auto inverse = [](float weight, float value) { return value == 0 ? 0 : weight / value; };
    return depth.mean + inverse(10, depth.deviation) + 10 * valleys.size() + inverse(100, spacing.mean) +
           inverse(10, spacing.deviation);
}

float CalcCoverage(const std::vector<int>& positions, size_t length) {
    return positions.size() < 2 ? 0 : static_cast<float>(positions.back() - positions.front()) / length;
}

// Rows all over the profile, as many as fit, with the same contrast at both ends.
bool IsRegular(const std::vector<double>& profile, const ProfileExtremes& rows, int moduleSize, float contrast) {
    const std::vector<int>&peaks = rows.peaks, &valleys = rows.valleys;
    if (std::max(CalcCoverage(peaks, profile.size()), CalcCoverage(valleys, profile.size())) <= 0.8f || peaks.empty() ||
        valleys.empty()) {
        return false;
    }
    const double expected = static_cast<double>(profile.size()) / moduleSize;
    const double atFront = profile[peaks.front()] - profile[valleys.front()];
    const double atBack = profile[peaks.back()] - profile[valleys.back()];
    return rows.MoreOfOneKind() >= static_cast<size_t>(0.8 * expected) && std::abs(atFront - atBack) < 0.8 * contrast;
}

class RotationSearch {
public:
    RotationSearch(const CodeAreaStandardizer& standardizer, const std::vector<EdgeRecord>& edges, float contrast)
        : mStandardizer(standardizer), mContrast(contrast), mLimit(standardizer.markRefinement ? 18 : 10) {
        const PointsExtent code = GetPointsExtent(OV_Quad(LinesOf(edges)).GetVertices());
        const int margin = CalcMargin(edges);
        mOrigin = {std::max(code.minX - margin, 0), std::max(code.minY - margin, 0)};
        const int right = code.maxX + 2 * margin, bottom = code.maxY + 2 * margin;  // clipped to the image
        mPart = OVMatrix(
            standardizer.Grey(),
            OVRect_<int>(mOrigin.x, mOrigin.y, std::max(right - mOrigin.x + 1, 0), std::max(bottom - mOrigin.y + 1, 0)),
            false);
    }

    struct Found {
        OV_LineSegmentEnhanced line;
        int degrees = 0;  // 0: the edge runs along the rows already
    };
    Found Find(const std::vector<EdgeRecord>& edges, int index) const {
        constexpr int kStep = 2;
        constexpr float kLeastGain = 10;
        OVQuadEdges lines;
        for (int i = 0; i < 4; ++i) lines[i] = Shifted(edges[i].line, -mOrigin.x, -mOrigin.y);
        OV_LineSegmentEnhanced best = lines[index];
        float bestScore = 0, firstScore = 0;
        size_t mostRows = 0;
        int bestDegrees = 0;
        for (int i = 0; i <= mLimit / kStep * 2 && !mStandardizer.IsTimeUp(); ++i) {
            const int degrees = i <= mLimit / kStep ? kStep * i : mLimit - kStep * i;
            OVQuadEdges turned = lines;
            turned[index].Rotate(LSPA_MIDDLE, degrees);
            const std::vector<double> profile = ProjectBeside(OV_Quad(turned), index);
            if (profile.empty()) continue;
            const ProfileExtremes rows = FindModuleRows(profile, mContrast);
            const int moduleSize = mStandardizer.ModuleSizeAt(index);
            const float score = ScoreRows(profile, rows.valleys, moduleSize);
            if (degrees == 0) firstScore = score;
            const bool isRegular = IsRegular(profile, rows, moduleSize, mContrast);
            if (!isRegular && score <= bestScore && rows.MoreOfOneKind() <= mostRows) continue;
            best = turned[index];
            bestDegrees = degrees;
            if (isRegular) break;
            bestScore = score;
            mostRows = rows.MoreOfOneKind();
        }
        if (firstScore + kLeastGain > bestScore) return {edges[index].line, bestDegrees};
        return {Shifted(best, mOrigin.x, mOrigin.y), bestDegrees};
    }

private:
    int CalcMargin(const std::vector<EdgeRecord>& edges) const {
        double farthest = 0;
        for (const EdgeRecord& edge : edges) {
            for (int degrees : {mLimit, -mLimit}) {
                OV_LineSegmentEnhanced turned = edge.line;
                turned.Rotate(LSPA_MIDDLE, degrees);
                farthest = std::max({farthest, turned.GetStartPoint().DistanceTo(edge.line.GetStartPoint()),
                                     turned.GetEndPoint().DistanceTo(edge.line.GetEndPoint())});
            }
        }
        return MathUtils::truncate(1.2 * farthest);
    }

    // Mean grey level of the rows along the edge, in the half of the code next to it.
    std::vector<double> ProjectBeside(const OV_Quad& quad, int index) const {
        constexpr int kGreatestSide = 5000;
        if (mPart.empty()) return {};
        const auto transform = ComputeUprightQuadTransform(quad.GetVertices(), {(index + 1) & 3, (index + 2) & 3});
        const PointsExtent whole = GetExtentOfMappedImage(mPart, *transform);
        const OV_Quad upright(OVTransform::CalOperatePts(quad.GetVertices(), transform.get()));
        const PointsExtent code = GetPointsExtent(upright.GetVertices());
        const OV_LineSegmentEnhanced& edge = upright.GetEdges()[index];

        const int left = std::max(code.minX, 0);
        const int right = std::min(std::clamp(whole.maxX, 1, kGreatestSide) - 1, code.maxX);
        int top = std::max(code.minY, 0),
            bottom =
                std::min({std::clamp(whole.maxY, 1, kGreatestSide) - 1, edge.GetStartPoint().y, edge.GetEndPoint().y});
        if (right <= left || bottom <= top) return {};
        if (upright.GetCentralPoint().y - edge.GetStartPoint().y >= 1) {
            bottom = (top + bottom) / 2;
        } else {
            top = (top + bottom) / 2;
        }
        OVTransform::AddShiftToOperateMat(*transform, left, top);
        OVMatrix half;
        if (!OVTransform::OVWarpPerspective(mPart, half, *transform, right - left + 1, bottom - top + 1)) return {};
        return ProjectGrey(half, {0, half.GetCols() - 1, 0, half.GetRows() - 1}, 1, mStandardizer.markRefinement);
    }

    const CodeAreaStandardizer& mStandardizer;
    const float mContrast;
    const int mLimit;  // degrees
    OVPoint_<int> mOrigin;
    OVMatrix mPart;  // the code and as much around it as turned edges reach
};

// Moves a line inward until its ends lie in the picture, or until what lies in the picture gets shorter.
bool MoveIntoFrame(OV_LineSegmentEnhanced& line, int width, int height) {
    constexpr int kMargin = 3, kAxisTolerance = 2;
    const auto isInside = [=](const OV_LineSegmentEnhanced& l) {
        return !Shifted(l, -kMargin, -kMargin).IsOutOfBounds(width - 2 * kMargin, height - 2 * kMargin);
    };
    if (isInside(line)) return true;
    const int beyondAxis = line.GetAngle(180) % 90;
    const bool isAxisParallel = std::min(beyondAxis, 90 - beyondAxis) <= kAxisTolerance;
    OV_LineSegmentEnhanced previous = line;
    for (int step = 1; step <= std::min(width, height); ++step) {
        OV_LineSegmentEnhanced moved = line;
        if (isAxisParallel) moved.StretchLength(LSPA_MIDDLE, -2 * step, LSLTM_PIXELS);
        moved.TranslateBasedOnDirection(LSTD_RIGHT, step);
        OV_LineSegmentEnhanced visible = moved;
        visible.MakeLineInBounds(width, height);
        const bool isShorter = step > 1 && visible.GetRealLength() < previous.GetRealLength();
        if (isShorter || isInside(moved)) {
            line = isShorter ? previous : moved;
            return true;
        }
        previous = visible;
    }
    return false;
}

}  // namespace

bool CodeAreaStandardizer::AdjustWrongEdgeByGrayProjection(std::vector<EdgeRecord>& edges,
                                                           const ProjectionMeasures& measures,
                                                           const EdgeFlags& edgeFlags) {
    constexpr size_t kMostMarks = 10;
    constexpr float kMostDegreesToMarks = 6;
    const OVQuadEdges before = LinesOf(edges);
    LogVertices(OV_Quad(before));
    if (std::find(edgeFlags.begin(), edgeFlags.end(), true) == edgeFlags.end()) return true;

    const RotationSearch search(*this, edges, measures.contrast);
    for (int i = 0; i < 4; ++i) {
        if (!edgeFlags[i]) continue;
        const RotationSearch::Found found = search.Find(edges, i);
        if (IsTimeUp()) return false;
        edges[i].line = found.line;
        if (found.degrees == 0) continue;
        if (!MoveIntoFrame(edges[i].line, Grey().GetCols(), Grey().GetRows())) return false;

        EdgeFlags changed = {};
        changed[i] = true;
        JoinEdges(edges);
        const std::vector<EdgeRecord> joined = edges;
        LocateEdges(edges, OV_Quad(LinesOf(edges)).GetCentralPoint(), measures, changed);
        if (!KeepsOppositeSides(joined, edges)) return false;
        JoinEdges(edges);
        if (HasShortEdge(edges)) return false;
        AdjustEdgesOutward(edges, measures.contrast, changed);
        if (!IsInsideFrame(edges[i].line)) return false;

        const std::vector<OVPoint_<int>>& marks = codeArea->refinedBounds.marks;
        const size_t nearest = marks.empty() ? 0 : std::min(marks.size() - 1, kMostMarks);
        if (CalcLeadingPartMean(CollectRowAngles(marks, nearest, edges[i].line, ModuleSizeAlong(i))) >
            kMostDegreesToMarks) {
            edges[i].line = before[i];
        }
        if (IsTimeUp()) return false;
    }
    return true;
}

}  // namespace orvane::lvx
