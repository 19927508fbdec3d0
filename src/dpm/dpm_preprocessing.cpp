/*
 * Prepares a code of dots for reading in two steps that must run in this order. PrepareDPMCodeArea
 * moves the four edges onto the border and settles which two are solid; what the search outward
 * has found of this is completed by CompleteBorderKinds or, failing that, decided by
 * SolidEdgeChoice from profiles along the edges. PrepareUprightCodeImage then turns the code by
 * its two solid edges and maps corners, edges and dots into the new picture. The edges, both lists
 * of edge kinds and the grey picture are shared through the standardizer.
 */
#include "dpm/dpm_preprocessing.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "dpm/mark_statistics.h"
#include "dpm/upright_transform.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

using Edges = std::vector<EdgeRecord>;

// Edges are counted round the quad, so 0 faces 2 and 1 faces 3. Neighbours differ by 1, or by 3 in
// the case of 0 and 3.
bool AreOpposite(int a, int b) { return std::abs(a - b) == 2; }

std::vector<int> OthersThan(const std::vector<int>& edges) {
    std::vector<int> others;
    for (int i = 0; i < 4; ++i) {
        if (std::find(edges.begin(), edges.end(), i) == edges.end()) others.push_back(i);
    }
    return others;
}

// Decides which two edges are solid where the search outward has found none or one, or two opposite ones.
class SolidEdgeChoice {
public:
    // Samples along standardizer.edges, which must be in their final place by now. The mean level
    // needs all four profiles, hence the second loop.
    SolidEdgeChoice(const CodeAreaStandardizer& standardizer, float contrast)
        : mStandardizer(standardizer), mContrast(contrast) {
        for (int i = 0; i < 4; ++i) MeasureEdge(i);
        for (const Profile& profile : mProfiles) mMeanLevel += profile.level / 4;
    }

    // Returns two neighbouring edges in every case. Brightness decides where it is clear,
    // otherwise the peaks. If these name two opposite edges, the first is kept and the second
    // replaced by the edge with the most unusual spacing; should that be the opposite one again,
    // the next edge round the quad is taken, 0 after 3.
    std::vector<int> Choose() {
        std::vector<int> edges = ChooseByBrightness();
        if (!edges.empty()) return edges;
        edges = ChooseByPeaks();
        if (AreOpposite(edges[0], edges[1])) edges[1] = FindEdgeUnlike(edges[0]);
        if (AreOpposite(edges[0], edges[1])) edges[1] = (edges[0] + 1) & 3;
        return edges;
    }

private:
    struct Profile {
        float level = 0;
        int peakCount = 0;
        std::vector<int> gaps;  // between peaks
        int length = 0;
    };

    // Just inside the edge, through the dots.
    void MeasureEdge(int index) {
        OV_LineSegmentEnhanced line = mStandardizer.edges[index].line;
        // Half the dot scale in whole pixels, so 4 for a scale of 9.
        line.TranslateBasedOnDirection(LSTD_RIGHT, MathUtils::truncate(0.5 * mStandardizer.dotScale));
        std::vector<OVPoint_<int>> pixels;
        line.Pixelate(pixels);
        const std::vector<double> levels = mStandardizer.ReadProfile(pixels);
        Profile& profile = mProfiles[index];
        profile.length = static_cast<int>(levels.size());
        // Not below 0, since ScorePeaks uses it as a share of the mean level.
        profile.level = std::max(CalcLeadingPartMean(levels), 0.0f);
        const std::vector<int> peaks =
            FindProfilePeaksAndValleys(levels, 1.3f * mContrast, GetLeastExtremeSeparation(profile.length)).peaks;
        profile.peakCount = static_cast<int>(peaks.size());
        for (size_t i = 1; i < peaks.size(); ++i) profile.gaps.push_back(peaks[i] - peaks[i - 1]);
    }

    // Two dark edges beside two bright ones.
    std::vector<int> ChooseByBrightness() const {
        // An empty list means undecided. Levels of 100, 92, 40 and 30 on edges 0 to 3 are clear:
        // 70 is below 0.65 * 192 = 124.8, and the levels within the pairs differ by 8 and 10, both
        // under 15. The result is then edges 2 and 3.
        constexpr float kMostRatio = 0.65f, kMostDifference = 15;
        std::vector<int> order = {0, 1, 2, 3};
        std::stable_sort(order.begin(), order.end(),
                         [this](int a, int b) { return mProfiles[a].level > mProfiles[b].level; });
        const auto level = [&](int rank) { return mProfiles[order[rank]].level; };
        const bool isClear = !AreOpposite(order[0], order[1]) && !AreOpposite(order[2], order[3]) &&
                             level(2) + level(3) < kMostRatio * (level(0) + level(1)) &&
                             level(0) - level(1) < kMostDifference && level(2) - level(3) < kMostDifference;
        return isClear ? std::vector<int>{order[2], order[3]} : std::vector<int>();
    }

    // Many peaks at even distances, and little light.
    float ScorePeaks(const Profile& profile) const {
        constexpr float kSolid = 1000;  // dark all along
        // Peaks this close are taken for one that was split, and every two such gaps cost one
        // peak. The limit is 10 pixels on a profile of 400, and never under 5.
        const int nearest = std::max(5, MathUtils::round(0.025f * profile.length));
        const auto close =
            std::count_if(profile.gaps.begin(), profile.gaps.end(), [=](int gap) { return gap <= nearest; });
        const int peaks = profile.peakCount - static_cast<int>(close) / 2;
        const float level = mMeanLevel > 0 ? profile.level / mMeanLevel : 1;
        // Ten peaks at half the mean level score 10 - 2.5 = 7.5. With two peaks or fewer the edge
        // counts as dark all along if its level is below 0.6 of the mean, and then beats any score
        // made of peaks.
        return peaks > 2 || level >= 0.6f ? peaks - 5 * level : kSolid;
    }

    std::vector<int> ChooseByPeaks() const {
        constexpr float kTaken = 1000, kNone = -1000;
        float scores[4];
        int peaks = 0;
        for (const Profile& profile : mProfiles) peaks += profile.peakCount;
        // Where all edges have about the same number of peaks, such as 9, 10, 10 and 11, the
        // number tells little, so uneven gaps are charged as well.
        const bool areAlike = std::all_of(mProfiles.begin(), mProfiles.end(), [=](const Profile& profile) {
            return profile.peakCount >= 2 && std::abs(profile.peakCount - peaks / 4) <= 1;
        });
        for (int i = 0; i < 4; ++i) {
            scores[i] = ScorePeaks(mProfiles[i]);
            if (areAlike) scores[i] -= CalcMeanAndStdDev(mProfiles[i].gaps).deviation;
        }
        std::pair<float, int> slots[2] = {{kNone, 0}, {kNone, 0}};
        const std::vector<int>&solid = mStandardizer.axisEdges, &timing = mStandardizer.timingEdges;
        // One edge may be known from the search outward: a solid one itself, or the one that faces
        // a timing edge, 1 for timing edge 3. It holds the first slot, and its own score is struck
        // out so that it can't be chosen twice.
        if (solid.size() == 1 || timing.size() == 1) {
            const int known = solid.size() == 1 ? solid[0] : (timing[0] + 2) & 3;
            slots[0] = {kTaken, known};
            scores[known] = kNone;
        }
        // Keeps the best two, the best in slot 0. Scores of 3, 8, 5 and 7 put edge 0 in front,
        // then edge 1 with 0 behind it, and 2 and then 3 replace the latter. The result, 1 and 3,
        // may be an opposite pair, which Choose has to resolve.
        for (int i = 0; i < 4; ++i) {
            const int slot = scores[i] > slots[0].first ? 0 : 1;
            if (scores[i] <= slots[slot].first) continue;
            if (slots[slot].first > slots[1 - slot].first) slots[1 - slot] = slots[slot];
            slots[slot] = {scores[i], i};
        }
        return {slots[0].second, slots[1].second};
    }

    // Sums up how far the spacing of each other edge is from those of the remaining two. Beside
    // edge 0, spacings of 20, 10 and 11 on edges 1 to 3 give 19, 11 and 10, so edge 1 is taken. On
    // a tie the lower index wins.
    int FindEdgeUnlike(int edge) const {
        float spacings[4];
        for (int i = 0; i < 4; ++i) spacings[i] = CalcLeadingPartMean(mProfiles[i].gaps);
        float most = -1;
        int best = edge;
        for (int i = 0; i < 4; ++i) {
            if (i == edge) continue;
            float difference = 0;
            for (int j = 0; j < 4; ++j) {
                if (j != edge) difference += std::abs(spacings[i] - spacings[j]);
            }
            if (difference <= most) continue;
            most = difference;
            best = i;
        }
        return best;
    }

    const CodeAreaStandardizer& mStandardizer;
    const float mContrast;
    std::array<Profile, 4> mProfiles;
    float mMeanLevel = 0;
};

// From two neighbouring edges of a kind, or one of each, the rest follows.
bool CompleteBorderKinds(std::vector<int>& solid, std::vector<int>& timing) {
    const auto isCorner = [](const std::vector<int>& edges) {
        return edges.size() == 2 && !AreOpposite(edges[0], edges[1]);
    };
    if (isCorner(solid)) {
        timing = OthersThan(solid);
        return true;
    }
    // Two opposite solid edges contradict a corner of timing edges, so nothing is concluded from
    // that mix.
    if (solid.size() != 2 && isCorner(timing)) {
        solid = OthersThan(timing);
        return true;
    }
    if (solid.size() != 1 || timing.size() != 1 || AreOpposite(solid[0], timing[0])) return false;
    // The second edge of each kind lies on the far side of the first from the other kind: solid 0
    // and timing 1 give solid 3 and timing 2, while solid 0 and timing 3 give solid 1 and timing
    // 2.
    const bool isTimingNext = timing[0] == ((solid[0] + 1) & 3);
    solid.push_back((solid[0] + (isTimingNext ? 3 : 1)) & 3);
    timing.push_back((timing[0] + (isTimingNext ? 1 : 3)) & 3);
    return true;
}

void SelectAxisEdges(CodeAreaStandardizer& standardizer, float contrast) {
    std::vector<int>&solid = standardizer.axisEdges, &timing = standardizer.timingEdges;
    if (CompleteBorderKinds(solid, timing)) return;
    // More than one of a kind without a corner is a contradiction, and both lists are dropped. A
    // single find stays, because ChooseByPeaks builds on it; Choose reads the lists before its
    // result replaces the solid one.
    if (solid.size() > 1 || timing.size() > 1) {
        solid.clear();
        timing.clear();
    }
    solid = SolidEdgeChoice(standardizer, contrast).Choose();
    timing = OthersThan(solid);
}

// Whether all edges lie on the same sides of each other as before.
bool KeepsAllSides(const Edges& before, const Edges& after) {
    for (int i = 0; i < 4; ++i) {
        // An edge that has crossed a neighbour or turned round sees that neighbour's middle on its
        // other side.
        for (int other : {(i + 1) & 3, (i + 3) & 3}) {
            if (before[i].line.CalcPointPositionStatus(before[other].line.GetMidPoint()) !=
                after[i].line.CalcPointPositionStatus(after[other].line.GetMidPoint())) {
                return false;
            }
        }
    }
    return KeepsOppositeSides(before, after);
}

// The lengths of opposite edges are added, and one sum may be at most six times the other: 300
// against 40 is refused, as 6 * 40 = 240.
bool HasSoundShape(const CodeAreaStandardizer& standardizer, const Edges& edges) {
    constexpr float kMostElongated = 6;
    const float a = edges[0].line.GetRealLength() + edges[2].line.GetRealLength();
    const float b = edges[1].line.GetRealLength() + edges[3].line.GetRealLength();
    return !HasShortEdge(edges) && std::max(a, b) <= kMostElongated * std::min(a, b) &&
           std::all_of(edges.begin(), edges.end(),
                       [&](const EdgeRecord& edge) { return standardizer.IsInsideFrame(edge.line); });
}

EdgeFlags FindWrongEdges(const CodeAreaStandardizer& standardizer, const Edges& edges, float contrast) {
    EdgeFlags isWrong = {};
    if (!standardizer.noMarks) {
        standardizer.DetectWrongEdges(edges, isWrong);
        return isWrong;
    }
    // Without marks, the contrast across the edge itself must do. The limit is 40 up to a contrast
    // of about 33 and grows beyond that, to 60 at a contrast of 50.
    for (int i = 0; i < 4; ++i) {
        const float sides =
            MeasureCrossLineContrast(standardizer.Grey(), edges[i].line, standardizer.ModuleSizeAt(i) / 5, 0.2f);
        isWrong[i] = sides < std::max(40.0f, 1.2f * contrast);
    }
    return isWrong;
}

}  // namespace

bool PrepareDPMCodeArea(DPMDecodeContext& context) {
    constexpr int kSmallModule = 8;
    CodeAreaStandardizer& standardizer = context.standardizer;
    const ProjectionMeasures measures = standardizer.RectifyCodeAreaByPerspective();
    standardizer.RaiseModuleSizesToDots();
    // The smaller of both module sizes counts, after it was raised to the dots, and 8 pixels are
    // still small.
    if (std::min(standardizer.edgeModuleSizes[0], standardizer.edgeModuleSizes[1]) <= kSmallModule &&
        !standardizer.EnlargeFrame()) {
        return false;
    }

    // Taken only after the rectifying and enlarging, so that the edges start from what those steps
    // have left.
    const OV_Quad quad(standardizer.codeArea->refinedBounds.vertices);
    Edges edges(4);
    for (int i = 0; i < 4; ++i) edges[i].line = quad.GetEdges()[i];
    // Kept for both checks of sides. The last one compares with this start again, so that several
    // small moves can't add up to an edge that has jumped over another.
    const Edges before = edges;
    if (!standardizer.LocateEdges(edges, quad.GetCentralPoint(), measures, kAllEdges) ||
        !KeepsOppositeSides(before, edges)) {
        return false;
    }
    JoinEdges(edges);
    if (HasShortEdge(edges) || !standardizer.AdjustEdgesOutward(edges, measures.contrast, kAllEdges)) return false;
    if (standardizer.noMarks) {
        standardizer.RefineWeakEdgesBySideContrast(edges, quad.GetCentralPoint(), measures.contrast);
    }
    if (!HasSoundShape(standardizer, edges)) return false;
    const EdgeFlags isWrong = FindWrongEdges(standardizer, edges, measures.contrast);
    if (!standardizer.AdjustWrongEdgeByGrayProjection(edges, measures, isWrong) || !KeepsAllSides(before, edges)) {
        return false;
    }
    // Must come before SelectAxisEdges, which samples its profiles along these edges.
    standardizer.edges = std::move(edges);
    SelectAxisEdges(standardizer, measures.contrast);
    standardizer.FinalizeCodeAreaEdges(measures.contrast);
    return true;
}

// Needs the edges and the two solid edges left by a successful PrepareDPMCodeArea.
bool PrepareUprightCodeImage(DPMDecodeContext& context, OVMatrix& transform) {
    constexpr int kLeastMargin = 5, kGreatestSide = 10000, kBlankBorder = 2;
    CodeAreaStandardizer& standardizer = context.standardizer;
    OVQuadPoints corners = standardizer.codeArea->GetVertices();
    const PointsExtent extent = GetPointsExtent(corners);
    // A twentieth of the longer side: 20 pixels around a code of 400, but at least 5.
    const int margin = std::max(kLeastMargin, std::max(extent.Width(), extent.Height()) / 20);
    const OVPoint_<int> origin(std::max(0, extent.minX - margin), std::max(0, extent.minY - margin));
    const OVMatrix cut(context.Grey(),
                       OVRect_<int>(origin.x, origin.y, extent.Width() + 2 * margin, extent.Height() + 2 * margin),
                       false);
    if (cut.empty()) return false;
    const auto shifted = [&](const OVPoint_<int>& p) { return OVPoint_<int>(p.x - origin.x, p.y - origin.y); };
    for (OVPoint_<int>& corner : corners) corner = shifted(corner);

    const OVRef<OVMatrix> upright =
        ComputeUprightQuadTransform(corners, {standardizer.axisEdges[0], standardizer.axisEdges[1]});
    // The shift comes before the perspective, the same order in which the points below are shifted
    // and then mapped.
    OVTransform::AddShiftToOperateMat(transform, origin.x, origin.y);
    OVTransform::AddPrespectiveMatToOperateMat(transform, *upright);
    const PointsExtent whole = GetExtentOfMappedImage(cut, *upright);
    // Measured from 0, or from the minimum if that is negative: from -12 to 300 makes 312 pixels,
    // from 7 to 300 makes 300.
    const int width = whole.maxX - std::min(whole.minX, 0), height = whole.maxY - std::min(whole.minY, 0);
    const auto image = MakeOVRefOfObject<OVMatrix>();
    // A steep perspective can stretch the picture enormously, so the size is checked before the
    // warp makes the image.
    if (std::max(width, height) > kGreatestSide ||
        !OVTransform::OVWarpPerspective(cut, *image, *upright, width, height)) {
        return false;
    }
    context.outerBounds = {std::max(whole.minX, 0) + kBlankBorder, whole.maxX - kBlankBorder,
                           std::max(whole.minY, 0) + kBlankBorder, whole.maxY - kBlankBorder};

    const auto mapped = [&](const OVPoint_<int>& p) {
        OVPoint_<int> out;
        OVTransform::OVPerspectiveTransform(p, out, upright.get());
        return out;
    };
    for (EdgeRecord& edge : standardizer.edges) {
        const OV_LineSegmentEnhanced line(mapped(shifted(edge.line.GetStartPoint())),
                                          mapped(shifted(edge.line.GetEndPoint())));
        OVPoint_<int> start = line.GetStartPoint(), end = line.GetEndPoint();
        // Rounding can leave the ends of an upright edge a little apart in the coordinate that
        // should be constant. Both get the larger value, so y of 41 and 43 becomes 43 twice.
        const int fixed = line.GetLineDirectionStatus() == 0 ? 1 : 0;
        start[fixed] = end[fixed] = std::max(start[fixed], end[fixed]);
        edge.line.SetVertices(start, end);
    }
    // The corners were shifted to the cut above already and are only mapped here; edges and dots
    // need both steps.
    for (OVPoint_<int>& corner : corners) corner = mapped(corner);
    context.code.quad.SetVertices(corners);
    PointsExtent& box = context.code.boundingBox;
    box = GetPointsExtent(corners);
    // Clipped to the new picture. A code that falls outside it leaves a box without width or
    // height, and the last line then returns false.
    box = {std::max(box.minX, 0), std::min(box.maxX, width - 1), std::max(box.minY, 0), std::min(box.maxY, height - 1)};
    context.code.dots = standardizer.codeArea->refinedBounds.marks;
    for (OVPoint_<int>& dot : context.code.dots) dot = mapped(shifted(dot));

    // From here on context.Grey() is the upright picture, so whatever reads the old one must stand
    // above. The area gets the new size, but its own corners and marks keep their earlier
    // coordinates; the mapped ones are in context.code.
    standardizer.secondaryImage = image;
    standardizer.codeArea->imageWidth = width;
    standardizer.codeArea->imageHeight = height;
    return box.Width() > 0 && box.Height() > 0;
}

}  // namespace orvane::lvx
