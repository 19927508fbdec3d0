/*
 * Finds a finder pattern near one corner of a zone by its run lengths of 1:1:3:1:1 along probe
 * lines. Lines parallel to edge 0 come first, from the edge inward, and their hits are gathered
 * into clusters, one for each supposed pattern. The clusters are then tried from the best down
 * with lines in the other direction, until one is confirmed and measured into the record. Lines
 * and hits refer to one another by index, so their two lists may only grow during a search.
 */
#include "main/lvx_barcodezoneformatdetection/classifiers/qr_corner_search.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numeric>
#include <tuple>

#include "main/lvx_barcodezoneformatdetection/classifiers/finder_runs.h"
#include "main/lvx_barcodezoneformatdetection/edges/zone_lines.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

constexpr float kLeastTolerance = 2;  // pixels of a run's width

}  // namespace

QRCornerSearchRegion::QRCornerSearchRegion(const OVMatrix* image, const OV_Quad& quad) : mImage(image), mQuad(quad) {
    const OVQuadEdges& edges = quad.GetEdges();
    // The braces matter: minmax of a list returns values, while minmax of two arguments would
    // return references to temporaries. Opposite edges differ in a skewed quad; clustering and
    // scoring use the long ones, verifying and measuring the short ones.
    std::tie(mShortWidth, mLongWidth) = std::minmax({edges[0].GetPixelLength(), edges[2].GetPixelLength()});
    std::tie(mShortHeight, mLongHeight) = std::minmax({edges[1].GetPixelLength(), edges[3].GetPixelLength()});
}

// Stops at the first cluster that holds, which is the best-ranked one. The record must come in
// without a positive score, because Verify takes such a score as success; a failed search may
// still have written to it.
bool QRCornerSearchRegion::SearchFinder(FinderPatternRecord& record) {
    ProbeAcross();
    std::vector<Cluster> clusters = ClusterHits();
    return std::any_of(clusters.begin(), clusters.end(), [&](Cluster& cluster) { return Verify(cluster, record); });
}

void QRCornerSearchRegion::ProbeAcross() {
    constexpr int kStep = 3, kUsualLines = 5, kPixelsBefore = 10;
    constexpr float kReach = 0.4f;  // as a share of the quad's sides
    constexpr int kProbedPart = 4000;
    int mostLines = kUsualLines;
    for (int depth = 1; depth < kReach * mLongHeight && static_cast<int>(mLines.size()) <= mostLines; depth += kStep) {
        const OV_LineSegmentEnhanced line = mQuad.GetTranslatedEdge(0, QED_INWARD, depth);
        const bool hasHit =
            ProbeLine(line, true, true, -kPixelsBefore * kWholeLine / line.GetPixelLength(), kProbedPart);
        if (hasHit) {
            // Lines through the pattern's centre part are enough.
            mostLines = std::min(mostLines, MathUtils::round(1.2f * mHits.back().width / kStep));
        } else if (mHits.empty()) {
            int widestInk = 0;
            for (const SegmentInfo& run : mLines.back().GetSegmentInfoVector()) {
                if (run.colour == kInk) widestInk = std::max(widestInk, run.length);
            }
            // A line along the pattern's border shows wide ink but no hit, so the limit is raised
            // to get past it. A run of 35 pixels makes it 2 * 35 / 3 = 23, and a later hit 35
            // pixels wide lowers it to 1.2 * 35 / 3 = 14.
            mostLines = std::max(mostLines, 2 * widestInk / kStep);
        }
    }
}

// True when the line has a hit.
bool QRCornerSearchRegion::ProbeLine(const OV_LineSegmentEnhanced& line, bool isAcross, bool ignoresSpecks,
                                     int windowBegin, int windowEnd) {
    OV_BinaryImageProbeLine::ParameterObject settings(mImage, line);
    settings.specks = ignoresSpecks;
    settings.firstColour = kInk;
    settings.windowBegin = windowBegin;
    settings.windowEnd = windowEnd;
    mLines.emplace_back(settings, 0);

    // Edge 3 runs towards the corner, so its coordinate is turned round. Both directions then
    // count from vertex 0, which lets Matches compare the position of one line with the centre of
    // a crossing hit.
    const float place = mQuad.GetEdges()[isAcross ? 3 : 0].CalcRelativeCoordFromPoint(line.GetStartPoint());
    const size_t known = mHits.size();
    ScanRuns(isAcross, MathUtils::truncate((isAcross ? 1 - place : place) * kWholeLine));
    return mHits.size() > known;
}

void QRCornerSearchRegion::ScanRuns(bool isAcross, int linePosition) {
    constexpr int kLastStart = 8;
    const std::vector<SegmentInfo>& runs = mLines.back().GetSegmentInfoVector();
    const int count = static_cast<int>(runs.size());
    // Steps by two to start on ink, and tries no more than five starts. With fewer than five runs
    // the upper bound is negative and nothing is scanned.
    for (int first = 0; first <= std::min(kLastStart, count - 5); first += 2) {
        const auto width = [&](int i) { return runs[first + i].length; };
        const int widths[5] = {width(0), width(1), width(2), width(3), width(4)};
        int sum = std::accumulate(widths, widths + 5, 0);
        const FinderRunMatch match = MatchFinderRuns(widths, kLeastTolerance);
        if (match.isFound) {
            AddHit(match.isInPairs ? kPairs : kStrict, first, sum, match.score, isAcross, linePosition);
            continue;
        }
        // The span grows by two runs at a time, and its two outermost runs on either side must
        // each be about one module. Runs of 5, 5, 6, 2, 7, 5, 5 sum to 35, so the module is 5 and
        // the outer four fit, however the centre is cut.
        for (int size = 5; first + size <= count; size += 2) {
            if (size > 5) sum += width(size - 2) + width(size - 1);
            const float module = sum / 7.0f;
            const RunWidthBand band(module, 1, kLeastTolerance);
            // Longer spans only raise the module size, so a first run that is too narrow now
            // cannot fit later.
            if (width(0) < band.low) break;
            const int outer[4] = {width(0), width(1), width(size - 2), width(size - 1)};
            if (!std::all_of(outer, outer + 4, [&](int length) { return band.Holds(length); })) continue;
            float error = 0;
            for (int length : outer) error += std::abs(length - module);
            const int score = MathUtils::truncate((1 - error / (4 * band.tolerance)) * 60);
            AddHit(kSplitCentre, first, sum, score, isAcross, linePosition);
        }
    }
}

void QRCornerSearchRegion::AddHit(Kind kind, int firstRun, int width, int score, bool isAcross, int linePosition) {
    const OV_BinaryImageProbeLine& line = mLines.back();
    // Half the width is converted to ten-thousandths: 35 pixels on a line of 200 add 35 * 5000 /
    // 200 = 875. The last line in the list is read, so hits must be added before the next line is
    // probed.
    const int centre = GetStartOnLine(line, line.GetSegmentInfoVector()[firstRun]) +
                       static_cast<int>(int64_t{width} * (kWholeLine / 2) / line.GetPixelLength());
    mHits.push_back(
        {kind, isAcross, linePosition, centre, width, static_cast<int>(mLines.size()) - 1, firstRun, score});
}

std::vector<QRCornerSearchRegion::Cluster> QRCornerSearchRegion::ClusterHits() const {
    std::vector<Cluster> clusters;
    for (size_t i = 0; i < mHits.size(); ++i) {
        auto cluster = std::find_if(clusters.begin(), clusters.end(), [&](const Cluster& cluster) {
            return Matches(cluster, mHits[i], mLongWidth, mLongHeight);
        });
        if (cluster == clusters.end()) cluster = clusters.insert(clusters.end(), Cluster());
        Add(*cluster, static_cast<int>(i));
    }
    // Scores are fixed here. Lines that Verify adds later support the cluster but do not change
    // the score that reaches the record.
    for (Cluster& cluster : clusters) cluster.score = ScoreOf(cluster);
    std::stable_sort(clusters.begin(), clusters.end(), [](const Cluster& a, const Cluster& b) {
        return a.kind != b.kind ? a.kind < b.kind : a.score > b.score;
    });
    return clusters;
}

bool QRCornerSearchRegion::Matches(const Cluster& cluster, const Hit& hit, int width, int height) const {
    const std::vector<int>& members = hit.isAcross ? cluster.across : cluster.along;
    // Two hits on one line cannot both be the same crossing of a pattern. Members are ordered by
    // position and ProbeAcross moves inward, so its latest line is the last member.
    if (!members.empty() && mHits[members.back()].lineIndex == hit.lineIndex) return false;

    const auto isNear = [this](int place, int member, float distance) {
        return std::abs(place - mHits[member].linePosition) <= distance;
    };
    if (!hit.isAcross) {
        // Two modules by the hit's own width: 35 pixels on a height of 200 give 35 * 2 * 10000 /
        // (200 * 7) = 500. The hit must be centred that near to both outermost across lines, while
        // its width may be half to twice the 7 modules.
        const int64_t twoModules = int64_t{hit.width} * 2 * kWholeLine / (int64_t{height} * 7);
        return hit.width >= 3.5f * cluster.moduleSize && hit.width <= 14 * cluster.moduleSize &&
               isNear(hit.centre, cluster.across.front(), static_cast<float>(twoModules)) &&
               isNear(hit.centre, cluster.across.back(), static_cast<float>(twoModules));
    }
    // The first and the last line must both be within four modules, or a cluster could creep line
    // by line beyond its pattern.
    const float fourModules = cluster.moduleSize * kWholeLine * 4 / height;
    return std::abs(hit.width - 7 * cluster.moduleSize) <= 2 * cluster.moduleSize &&
           std::abs(hit.centre - cluster.centre) <= cluster.moduleSize * kWholeLine * 2 / width &&
           isNear(hit.linePosition, cluster.across.front(), fourModules) &&
           isNear(hit.linePosition, cluster.across.back(), fourModules);
}

void QRCornerSearchRegion::Add(Cluster& cluster, int hitIndex) const {
    const Hit& hit = mHits[hitIndex];
    if (!hit.isAcross) {
        cluster.along.push_back(hitIndex);
        return;
    }
    const int count = static_cast<int>(cluster.across.size());
    const auto behind = std::find_if(cluster.across.begin(), cluster.across.end(),
                                     [&](int member) { return mHits[member].linePosition > hit.linePosition; });
    cluster.across.insert(behind, hitIndex);
    cluster.centre = static_cast<int>((int64_t{count} * cluster.centre + hit.centre) / (count + 1));
    // Running mean over the across lines: a module of 5 from one line, joined by a width of 42,
    // becomes (35 + 42) / 14 = 5.5. Lines along the corner leave it unchanged.
    cluster.moduleSize = (7 * cluster.moduleSize * count + hit.width) / (7 * (count + 1));
    cluster.kind = std::min(cluster.kind, hit.kind);
}

int QRCornerSearchRegion::ScoreOf(const Cluster& cluster) const {
    const float moduleSize = cluster.moduleSize, reach = moduleSize * kWholeLine * 2 / mLongWidth;
    int shapeSum = 0, scoreSum = 0;
    for (int member : cluster.across) {
        const Hit& hit = mHits[member];
        const float widthError = std::abs(hit.width - 7 * moduleSize) / (3 * moduleSize);
        const float placeError = std::abs(hit.centre - cluster.centre) / reach;
        shapeSum += (MathUtils::truncate((1 - widthError) * 100) - MathUtils::truncate((placeError - 1) * 100)) / 2;
        scoreSum += hit.score;
    }
    const int count = static_cast<int>(cluster.across.size());
    const int mean = MathUtils::truncate((0.2 * shapeSum + 0.8 * scoreSum) / count);
    // One or two lines cost a fifth of the score. Two exact hits rated 90 have the mean 0.2 * 100
    // + 0.8 * 90 = 92 and end at 73.
    return count > 2 ? mean : MathUtils::truncate(0.8 * mean);
}

// Lines in the other direction must show the pattern as well.
bool QRCornerSearchRegion::Verify(Cluster& cluster, FinderPatternRecord& record) {
    constexpr int kSureScore = 60;
    if (cluster.across.size() < 2) ProbeBesideOnlyLine(cluster);
    if (cluster.across.size() < 2) return false;

    const OVQuadEdges& edges = mQuad.GetEdges();
    const float moduleSize = cluster.moduleSize;
    // Modules of 5 pixels give a step of 3, so the outermost lines lie 6 pixels or 1.2 modules
    // from the middle and still cross the centre square, which reaches 1.5 modules.
    const int step = std::max(1, MathUtils::round(moduleSize * 3 / 5));
    const double centre = static_cast<double>(cluster.centre) / kWholeLine;
    const OV_LineSegmentEnhanced middle(mQuad.CalcPointFromRelativeCoord(centre, 0),
                                        mQuad.CalcPointFromRelativeCoord(centre, 1));
    for (int offset : {-2 * step, -step, 0, step, 2 * step}) {
        const OV_LineSegmentEnhanced line = TranslateAndClipLine(middle, edges[0], edges[2], offset);
        const int module = MathUtils::truncate(moduleSize * kWholeLine / line.GetPixelLength());
        const size_t known = mHits.size();
        ProbeLine(line, false, moduleSize > 3, -3 * module, 14 * module);
        for (size_t i = known; i < mHits.size(); ++i) {
            if (!Matches(cluster, mHits[i], mShortWidth, mShortHeight)) continue;
            Add(cluster, static_cast<int>(i));
            Measure(cluster, mHits[i], record);
            break;
        }
        const bool isDoubtful = record.score > 0 && record.score < kSureScore;
        // A score below 60 must also pass the test of the surroundings. Failing it sets -1, so the
        // loop goes on to the next line, where a match measures the record anew.
        if (isDoubtful && HasSolidSurroundings(cluster, record.moduleSize)) record.score = -1;
        if (record.score > 0) return true;
    }
    return false;
}

void QRCornerSearchRegion::ProbeBesideOnlyLine(Cluster& cluster) {
    const OVQuadEdges& edges = mQuad.GetEdges();
    const double row = static_cast<double>(mHits[cluster.across.front()].linePosition) / kWholeLine;
    const OV_LineSegmentEnhanced middle(mQuad.CalcPointFromRelativeCoord(0, row),
                                        mQuad.CalcPointFromRelativeCoord(1, row));
    for (int offset : {-2, -1, 1, 2}) {
        const OV_LineSegmentEnhanced line = TranslateAndClipLine(middle, edges[3], edges[1], offset);
        const int reach = 8 * MathUtils::truncate(cluster.moduleSize * kWholeLine / line.GetPixelLength());
        const size_t firstNew = mHits.size();
        // Each line added shifts the cluster's centre and module size, so the window of the next
        // line follows them.
        if (ProbeLine(line, true, cluster.moduleSize > 3, std::max(0, cluster.centre - reach),
                      cluster.centre + reach) &&
            Matches(cluster, mHits[firstNew], mShortWidth, mShortHeight)) {
            Add(cluster, static_cast<int>(firstNew));
        }
    }
}

void QRCornerSearchRegion::Measure(const Cluster& cluster, const Hit& along, FinderPatternRecord& record) const {
    const double x = static_cast<double>(cluster.centre) / kWholeLine,
                 y = static_cast<double>(along.centre) / kWholeLine;
    const double halfWidth = 3.5 * cluster.moduleSize, halfHeight = 0.5 * along.width;
    // The far sides are drawn in by one pixel, so that corners lie on the pattern's first and last
    // pixels. A width of 35 gives a side of 34, and the 1 added to the mean side below restores
    // the module size of 5.
    const double left = x - halfWidth / mShortWidth, right = x + (halfWidth - 1) / mShortWidth;
    const double top = y - halfHeight / mShortHeight, bottom = y + (halfHeight - 1) / mShortHeight;
    const OVPoint_<int> centre = mQuad.CalcPointFromRelativeCoord(x, y);
    record.centreX = static_cast<float>(centre.x);
    record.centreY = static_cast<float>(centre.y);
    record.corners = {mQuad.CalcPointFromRelativeCoord(left, top), mQuad.CalcPointFromRelativeCoord(right, top),
                      mQuad.CalcPointFromRelativeCoord(right, bottom), mQuad.CalcPointFromRelativeCoord(left, bottom)};
    // The corners start with the one towards vertex 0, so number 2 points into the symbol.
    record.cornerIndex = 2;
    double sides = 0;
    for (int i = 0; i < 4; ++i) sides += record.corners[i].DistanceTo(record.corners[(i + 1) & 3]);
    record.moduleSize = static_cast<float>((sides / 4 + 1) / 7);
    record.score = cluster.score;
}

// Beyond a finder pattern follow modules of both colours.
bool QRCornerSearchRegion::HasSolidSurroundings(const Cluster& cluster, float moduleSize) const {
    constexpr int kModules = 20, kRunsOfPattern = 5;
    size_t solidLines = 0;
    for (const std::vector<int>* members : {&cluster.across, &cluster.along}) {
        for (int member : *members) {
            const std::vector<SegmentInfo>& runs = mLines[mHits[member].lineIndex].GetSegmentInfoVector();
            int length = 0, ink = 0;
            for (size_t i = mHits[member].firstRun + kRunsOfPattern; i < runs.size(); ++i) {
                length += runs[i].length;
                ink += runs[i].colour == kInk ? runs[i].length : 0;
                // Judges the first stretch longer than 20 modules behind the pattern. With modules
                // of 5 and a stretch of 110 pixels, ink below 27.5 or above 82.5 pixels counts as
                // solid; a line that ends sooner does not.
                if (length <= kModules * moduleSize) continue;
                solidLines += ink < 0.25 * length || ink > 0.75 * length;
                break;
            }
        }
    }
    // Needs more than half of the lines: three of four, not two.
    return 2 * solidLines > cluster.across.size() + cluster.along.size();
}

}  // namespace orvane::lvx
