/*
 * Works out missing finder patterns of a QR code from the ones that were found. Complement sorts
 * the zone's records into sure and doubtful ones, measures the module size on the sure ones and
 * tries to confirm the others; with one or two sure patterns it then estimates the rest. The
 * evidence comes from probe lines over a binarized image: a timing row changes colour at every
 * module, so the line with the most runs is taken to lie on it. Module sizes must be measured
 * before binarizing, and the image binarized before probing.
 */
#include "decode/images/qr_complementer.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/ov_threshold.h"
#include "platform/imaging/probe_line.h"

namespace orvane::lvx {

namespace {

// CollectPatterns gives a record with a lower score the score -1 and drops it, so 40 is rejected
// and 41 is kept.
constexpr int kLeastScore = 41;
// Patterns below this reliability stay candidates, but are doubtful until a probe has confirmed
// them.
constexpr int kSureReliability = 40;
// Lies above kLeastScore, so that an estimate survives when CollectPatterns runs again in
// ComplementFromOne.
constexpr int kEstimateScore = 100;
constexpr int kFanSize = 5, kFanMiddle = 2;

// Vertices run clockwise on the screen from 0 at the top left, with y growing downward. The index
// arithmetic here and the signs in Inward rely on that order.
int Next(int vertex) { return (vertex + 1) % 4; }
int Previous(int vertex) { return (vertex + 3) % 4; }
int Opposite(int vertex) { return (vertex + 2) % 4; }

// From a vertex toward the middle of the code.
OVPoint_<int> Inward(int vertex, int distance) {
    // Gives (+,+) for vertex 0, (-,+) for 1, (-,-) for 2 and (+,-) for 3; Inward(1, 12) is (-12,
    // 12).
    return {Next(vertex) < 2 ? distance : -distance, vertex < 2 ? distance : -distance};
}

// Rotates the corners so that the one with the smallest x + y comes first. Their cyclic order is
// kept, so corners given clockwise end up numbered like the vertices, which GetInnerCornerModule
// needs. The sum is formed in 64 bits, so large coordinates can't overflow.
OVQuadPoints FromTopLeft(OVQuadPoints corners) {
    const auto topLeft = std::min_element(corners.begin(), corners.end(), [](const auto& a, const auto& b) {
        return int64_t(a.x) + a.y < int64_t(b.x) + b.y;
    });
    std::rotate(corners.begin(), topLeft, corners.end());
    return corners;
}

// Changes the length at the second end only, so the start point stays where it is. The difference
// is cut to whole pixels.
void SetLength(OV_LineSegmentEnhanced& line, float length) {
    line.StretchLength(LSPA_SECOND, MathUtils::truncate(length - line.GetRealLength()), LSLTM_PIXELS);
}

void Halve(OV_LineSegmentEnhanced& line) { line.StretchLength(LSPA_SECOND, -0.5, LSLTM_FRACTION); }

// The same line at several places beside each other, the given one in the middle.
std::array<OV_LineSegmentEnhanced, kFanSize> SpreadSideways(const OV_LineSegmentEnhanced& line, int step) {
    // With a step of 3 the offsets are -6, -3, 0, 3 and 6 pixels, so index kFanMiddle is the line
    // as given.
    std::array<OV_LineSegmentEnhanced, kFanSize> fan;
    for (int i = 0; i < kFanSize; ++i) {
        fan[i] = line;
        fan[i].TranslateBasedOnDirection(LSTD_RIGHT, (i - kFanMiddle) * step);
    }
    return fan;
}

}  // namespace

// The zone is dereferenced here and must not be null. Both record pointers are taken from it, so
// it has to outlive this object.
QRCodeComplementer::QRCodeComplementer(const OVRef<OVMatrix>& image, LVX_CodeArea* codeArea, OVContourImg* contourImage)
    : image(image),
      codeArea(codeArea),
      contourImage(contourImage),
      patterns(codeArea->finderPatterns),
      patternLines(codeArea->patternLines) {}

// Without a contour image there is nobody to ask, and the work runs to its end.
bool QRCodeComplementer::IsStopped() const { return contourImage && contourImage->IsNeedExiting(); }

// Runs once for an object, since MeasureModuleSizes adds to size members that start at zero. It
// gives up without an estimate if no pattern is sure, if binarizing fails or if a stop is
// requested; three or more sure patterns leave nothing to estimate.
void QRCodeComplementer::Complement() {
    CollectPatterns();
    if (!MeasureModuleSizes()) return;
    // More candidates than sure patterns means that some are doubtful. If all are sure, binarizing
    // is put off until it is known that an estimate is needed.
    if (candidates.size() > surePatterns.size()) {
        if (!Binarize()) return;
        ConfirmDoubtfulPatterns();
    }
    if (surePatterns.empty() || surePatterns.size() > 2 || IsStopped()) return;
    if (binaryImage.empty() && !Binarize()) return;
    if (surePatterns.size() == 1) {
        ComplementFromOne(surePatterns[0]);
    } else {
        ComplementFromTwo(surePatterns[0], surePatterns[1]);
    }
}

// Goes through the vertices in rising order, so both lists come out sorted. The tests for a
// difference of 2 between vertices, which find diagonal pairs, depend on that.
void QRCodeComplementer::CollectPatterns() {
    candidates.clear();
    surePatterns.clear();
    for (int vertex = 0; vertex < 4; ++vertex) {
        FinderPatternRecord& pattern = patterns[vertex];
        // Written as a negation so that a NaN size is skipped along with zero and negative ones.
        if (!(pattern.moduleSize > 0)) continue;
        if (pattern.score < kLeastScore) {
            pattern.score = -1;
            continue;
        }
        const bool isSure = pattern.reliability >= kSureReliability;
        candidates.push_back({vertex, isSure});
        if (isSure) surePatterns.push_back(vertex);
    }
}

bool QRCodeComplementer::MeasureModuleSizes() {
    if (surePatterns.empty()) return false;
    // A finder pattern is 7 modules wide, and two opposite sides are added up. Two sides of 28
    // pixels give 56 / 14 = 4 pixels a module.
    constexpr float kTwoPatternSides = 14;  // modules
    for (int vertex : surePatterns) {
        const OVQuadPoints c = FromTopLeft(patterns[vertex].corners);
        outlines[vertex] = c;
        // The outline starts at the top left, so corners 1 to 2 and 0 to 3 are the upright sides
        // and give the height of a module; the line below takes the width from the level ones.
        moduleSizeY += float(std::abs(c[2].y - c[1].y) + std::abs(c[3].y - c[0].y)) / kTwoPatternSides;
        moduleSizeX += float(std::abs(c[1].x - c[0].x) + std::abs(c[2].x - c[3].x)) / kTwoPatternSides;
    }
    moduleSizeX /= float(surePatterns.size());
    moduleSizeY /= float(surePatterns.size());
    // A size under one pixel can't be probed, so both directions fall back to the zone's own
    // module size, held to at least 1.
    if (moduleSizeX < 1 || moduleSizeY < 1) moduleSizeX = moduleSizeY = std::max(codeArea->moduleSize, 1.0f);
    commonModuleSize = (moduleSizeX + moduleSizeY) / 2;
    return true;
}

// The threshold block spans about ten modules, 40 pixels at 4 pixels a module. The result is false
// also when a stop was requested meanwhile, so callers need only one test.
bool QRCodeComplementer::Binarize() {
    constexpr int kBlockModules = 10;
    constexpr double kCompensation = 10;
    const int block = MathUtils::truncate(kBlockModules * commonModuleSize);
    return image && OVThreshold::AdaptiveThshold(*image, binaryImage, block, block, kCompensation) &&
           !binaryImage.empty() && !IsStopped();
}

QRCodeComplementer::Probe QRCodeComplementer::MakeProbe(const OV_LineSegmentEnhanced& line) const {
    OV_BinaryImageProbeLine::ParameterObject settings(&binaryImage, line);
    settings.specks = 1;
    // Runs are counted from the first ink on. Colours alternate from there, so an odd number of
    // runs means that the line also ends in ink; SearchNeighbourCentre uses this.
    settings.firstColour = kInk;
    const OV_BinaryImageProbeLine cut(settings, 0);
    Probe probe{line, {}};
    for (const SegmentInfo& run : cut.GetSegmentInfoVector()) probe.runs.push_back(run.length);
    return probe;
}

// Returns a reference to the member, so that RefineModuleSize can write the better size back
// through it. Status 0 selects the X size here and the Y size in SizeAcross.
float& QRCodeComplementer::SizeAlong(const OV_LineSegmentEnhanced& line) {
    return line.GetLineDirectionStatus() == 0 ? moduleSizeX : moduleSizeY;
}

float& QRCodeComplementer::SizeAcross(const OV_LineSegmentEnhanced& line) {
    return line.GetLineDirectionStatus() == 0 ? moduleSizeY : moduleSizeX;
}

// A timing row has single modules. Lengths are added up over several of them, since each is off by part of a pixel.
void QRCodeComplementer::RefineModuleSize(const Probe& probe) {
    constexpr int kLeastRuns = 5, kModulesAtOnce = 4;
    const int count = probe.GetRunCount();
    if (count < kLeastRuns) return;
    float& size = SizeAlong(probe.line);
    // For a size of 4 the limits are 2.4 and 6.4, so runs of 3 to 6 pixels pass as single modules.
    // The floor of 2 keeps runs of one pixel out at small sizes.
    const float longest = std::max(1.6f * size, 2.0f), shortest = std::max(0.6f * size, 2.0f);
    int sum = 0, modules = 0;
    // The first and last runs are left out, since the ends of the line can cut them short.
    for (int i = 1; i <= count - 2; ++i) {
        const float length = float(probe.runs[i]);
        if (length < shortest || length > longest) continue;
        sum += probe.runs[i];
        ++modules;
    }
    if (modules == 0) return;
    // A first mean, used below only to tell how many modules a stretch of runs holds.
    const float single = float(sum) / float(modules);

    int open = 0, total = 0, totalModules = 0;
    for (int i = 1; i <= count - 3; ++i) {
        open += probe.runs[i];
        const int openModules = MathUtils::round(float(open) / single);
        // With a mean of 4, runs of 4, 5, 3 and 4 add up to 16, which is 4 modules, and close a
        // group. A remainder that never reaches four modules is dropped, because its rounding
        // error would weigh too much.
        if (openModules < kModulesAtOnce) continue;
        total += open;
        totalModules += openModules;
        open = 0;
    }
    if (totalModules > 0) size = float(total) / float(totalModules);
}

OV_LineSegmentEnhanced QRCodeComplementer::GetSide(int from, int to) const {
    return {codeArea->GetVertices()[from], codeArea->GetVertices()[to]};
}

OVPoint_<int> QRCodeComplementer::GetCentre(int vertex) const {
    return {MathUtils::truncate(patterns[vertex].centreX), MathUtils::truncate(patterns[vertex].centreY)};
}

// Where the timing rows beside a pattern meet.
OVPoint_<int> QRCodeComplementer::GetInnerCornerModule(int vertex) const {
    const float moduleSize = patterns[vertex].moduleSize;
    // Without a measured outline the point is reckoned from the centre. The timing rows run three
    // modules from the centre line of a pattern, along its inner border.
    if (!outlines[vertex]) return GetCentre(vertex) + Inward(vertex, MathUtils::truncate(3 * moduleSize));
    // The outline corner opposite the vertex is the one nearest the middle of the code. Half a
    // module back from it lies the middle of the corner module: for vertex 0, a corner at (28, 28)
    // and size 4 give (26, 26).
    const OVPoint_<int>& corner = (*outlines[vertex])[Opposite(vertex)];
    const OVPoint_<int> sense = Inward(vertex, 1);
    return {MathUtils::truncate(float(corner.x) - float(sense.x) * moduleSize / 2),
            MathUtils::truncate(float(corner.y) - float(sense.y) * moduleSize / 2)};
}

void QRCodeComplementer::SetCentre(int vertex, const OVPoint_<int>& centre) {
    patterns[vertex].centreX = float(centre.x);
    patterns[vertex].centreY = float(centre.y);
}

// The zero reliability makes the estimate count as doubtful, so a later CollectPatterns offers it
// for confirmation and doesn't measure from it.
void QRCodeComplementer::WriteEstimate(int vertex, const OVPoint_<int>& centre) {
    SetCentre(vertex, centre);
    patterns[vertex].score = kEstimateScore;
    patterns[vertex].moduleSize = commonModuleSize;
    patterns[vertex].reliability = 0;
}

// Pairs up to three candidates so that each pair lies along an edge of the code, where a timing
// row can be probed. Two sure patterns at the front of the list end this at once, and a doubtful
// third then stays unconfirmed.
void QRCodeComplementer::ConfirmDoubtfulPatterns() {
    if (candidates.size() < 2) return;
    const Candidate first = candidates[0], second = candidates[1];
    if (first.isSure && second.isSure) return;
    const bool hasThird = candidates.size() > 2;
    // Vertices in rising order that differ by 1 or 3 share an edge, as 0 and 1 or 0 and 3 do; a
    // difference of 2 is a diagonal.
    if (second.vertex - first.vertex != 2) {
        ConfirmAdjacentPair(first, second);
    } else if (hasThird) {
        // Only 0, 2 and 3 get here, since a diagonal 1 and 3 leaves no higher vertex. The third is
        // then a neighbour of the first.
        ConfirmAdjacentPair(candidates[2], first);
    } else {
        ConfirmDiagonalPattern(first);
        ConfirmDiagonalPattern(second);
    }
    if (hasThird) {
        const Candidate third = candidates[2];
        // For 0, 1 and 3 the third is diagonal to the second, so it is paired with the first; in
        // the other cases the second is its neighbour.
        ConfirmAdjacentPair(third, third.vertex - second.vertex == 2 ? first : second);
    }
    // The same doubtful pattern can be confirmed in two pairs, for example 1 in the set 0, 1, 2,
    // and is then listed twice. Complement counts the entries, and ComplementFromTwo needs them in
    // rising order.
    std::sort(surePatterns.begin(), surePatterns.end());
    surePatterns.erase(std::unique(surePatterns.begin(), surePatterns.end()), surePatterns.end());
}

// Lays the timing row between two patterns where it has the most runs, and moves what is doubtful along.
void QRCodeComplementer::ConfirmAdjacentPair(const Candidate& first, const Candidate& second) {
    // Puts the pair in clockwise order whatever order the caller used; 0 and 3 become from 3 to 0.
    // The line can then be stored as the one toward the next vertex.
    const bool isInOrder = Next(first.vertex) == second.vertex;
    const Candidate& from = isInOrder ? first : second;
    const Candidate& to = isInOrder ? second : first;
    if (from.isSure && to.isSure) return;

    const float sizes = moduleSizeX + moduleSizeY;
    // The sum of both sizes is two modules, so the offset is three modules and the step half a
    // module, rounded. Sizes of 4 and 4 give 12 and 2.
    const int offset = MathUtils::truncate(1.5f * sizes), step = MathUtils::truncate(0.25f * sizes + 0.5f);
    const OVPoint_<int> inwardFrom = Inward(from.vertex, offset), inwardTo = Inward(to.vertex, offset);
    OV_LineSegmentEnhanced middle(from.isSure ? GetInnerCornerModule(from.vertex) : GetCentre(from.vertex) + inwardFrom,
                                  to.isSure ? GetInnerCornerModule(to.vertex) : GetCentre(to.vertex) + inwardTo);

    std::array<OV_LineSegmentEnhanced, kFanSize> fan = SpreadSideways(middle, step);
    const bool isUpright = to.vertex % 2 == 0;
    // If one pattern is sure, the parallel fan is replaced by lines that turn about its end, so
    // only the doubtful end moves. With two doubtful patterns the parallel lines stay.
    for (int i = 0; i < kFanSize && (from.isSure || to.isSure); ++i) {
        const int shift = (i - kFanMiddle) * step;
        const OVPoint_<int> move = isUpright ? OVPoint_<int>{shift, 0} : OVPoint_<int>{0, shift};
        fan[i] = middle;
        if (from.isSure) fan[i].SetEndPoint(middle.GetEndPoint() + move);
        if (to.isSure) fan[i].SetStartPoint(middle.GetStartPoint() + move);
    }

    std::array<int, kFanSize> counts;
    for (int i = 0; i < kFanSize; ++i) {
        counts[i] = MakeProbe(fan[i]).GetRunCount();
        if (IsStopped()) return;
    }
    const int best = static_cast<int>(std::max_element(counts.begin(), counts.end()) - counts.begin());
    OV_LineSegmentEnhanced line = middle;
    // The middle line wins a tie, so the centres are moved only when another place really has more
    // runs.
    if (counts[best] != counts[kFanMiddle]) {
        line = fan[best];
        if (!from.isSure) SetCentre(from.vertex, line.GetStartPoint() - inwardFrom);
        if (!to.isSure) SetCentre(to.vertex, line.GetEndPoint() - inwardTo);
    }
    patternLines[2 * from.vertex].start = line.GetStartPoint();
    patternLines[2 * from.vertex].end = line.GetEndPoint();
    for (const Candidate& candidate : {from, to}) {
        if (candidate.isSure) continue;
        surePatterns.push_back(candidate.vertex);
        patterns[candidate.vertex].moduleSize = commonModuleSize;
    }
}

// Serves a diagonal pair, which has no common edge to probe. The recorded line toward the next
// vertex is used, or else the one toward the previous vertex; a negative count rules a line out.
// With neither, the pattern stays doubtful.
void QRCodeComplementer::ConfirmDiagonalPattern(const Candidate& candidate) {
    if (candidate.isSure) return;
    PatternLineRecord* record = &patternLines[2 * candidate.vertex];
    if (record->count < 0) ++record;
    if (record->count < 0) return;

    const float sizes = moduleSizeX + moduleSizeY;
    const int offset = MathUtils::truncate(1.5f * sizes), step = MathUtils::truncate(0.25f * sizes + 0.5f);
    const auto fan = SpreadSideways({record->start, record->end}, step);
    std::array<int, kFanSize> counts;
    for (int i = 0; i < kFanSize; ++i) {
        counts[i] = MakeProbe(fan[i]).GetRunCount();
        if (IsStopped()) return;
    }
    const int best = static_cast<int>(std::max_element(counts.begin(), counts.end()) - counts.begin());
    if (counts[best] != counts[kFanMiddle]) {
        record->start = fan[best].GetStartPoint() - Inward(candidate.vertex, offset);
        SetCentre(candidate.vertex, record->start);
    }
    surePatterns.push_back(candidate.vertex);
}

// Finds one neighbour first, from recorded lines or by a guess, and then the third pattern from
// the edge between the two. If recorded lines lead to both neighbours, nothing more is needed.
void QRCodeComplementer::ComplementFromOne(int found) {
    constexpr float kCentresToSide = 7;  // modules that two centres are nearer than the outer edges
    const OVPoint_<int>& vertex = codeArea->GetVertices()[found];
    const double side = std::max(vertex.DistanceTo(codeArea->GetVertices()[Next(found)]),
                                 vertex.DistanceTo(codeArea->GetVertices()[Previous(found)]));
    // Each centre lies 3.5 modules inside its outer edge. A side of 116 pixels with modules of 4
    // gives 116 - 28 = 88 pixels between the centres, or 22 modules.
    const float distance = float(side) - kCentresToSide * commonModuleSize;

    int reached = -1;
    std::optional<OV_LineSegmentEnhanced> edge = FollowPatternLines(found, distance, reached);
    if (IsStopped() || (edge && reached < 0)) return;
    if (!edge) edge = GuessNeighbour(found, distance, reached);
    FindOppositeOfEdge(found, reached, *edge);
    if (IsStopped()) return;

    // Starts over with the estimates included: they come back as doubtful candidates and are
    // adjusted against the timing rows, while the found pattern stays fixed.
    CollectPatterns();
    ConfirmDoubtfulPatterns();
    // Must come after the confirmation. With its reliability cleared earlier, the found pattern
    // would count as doubtful and could be moved as well.
    patterns[found].reliability = 0;
}

// The line between both centres. No vertex is named as reached when both neighbours are known now.
std::optional<OV_LineSegmentEnhanced> QRCodeComplementer::FollowPatternLines(int found, float distance, int& reached) {
    std::optional<OV_LineSegmentEnhanced> edge;
    for (int target : {Next(found), Previous(found)}) {
        const PatternLineRecord& record = patternLines[2 * found + (target == Next(found) ? 0 : 1)];
        if (record.count <= 0) continue;
        OV_LineSegmentEnhanced line(record.start, record.end);
        // Shifts the recorded line so that it starts at the centre; with the length set, its end
        // is the first guess at the neighbour's centre, which the search then corrects.
        line.TranslateToPoint(GetCentre(found));
        SetLength(line, distance);
        OVPoint_<int> centre = line.GetEndPoint();
        SearchNeighbourCentre(found, target, centre);
        line.SetEndPoint(centre);
        WriteEstimate(target, centre);
        reached = edge ? -1 : target;
        edge = line;
        if (IsStopped()) break;
    }
    return edge;
}

// Turns the timing row about the found pattern until it has the most runs.
void QRCodeComplementer::SearchNeighbourCentre(int found, int target, OVPoint_<int>& centre) {
    constexpr int kProbes = 10, kMiddleProbe = 4, kBonusForInkAtBothEnds = 2;
    const OVPoint_<int> inward = Inward(target, MathUtils::truncate(3 * commonModuleSize + 0.5f));
    const int step = MathUtils::truncate((commonModuleSize + 1) / 2);
    const bool isPrevious = target == Previous(found);
    // Says whether the edge to the target runs up and down, in which case the end is moved in x,
    // otherwise in y. From vertex 0 the edge to 3 is upright and the one to 1 is level.
    const bool isUpright = isPrevious == (found % 2 == 0);
    const OVPoint_<int> start = patternLines[2 * found + isPrevious].start;
    const OVPoint_<int> middle = centre + inward;

    std::vector<Probe> probes;
    int best = 0, bestScore = -1;
    for (int i = 0; i < kProbes; ++i) {
        const int shift = (i - kProbes / 2) * step;
        const OVPoint_<int> end = middle + (isUpright ? OVPoint_<int>{shift, 0} : OVPoint_<int>{0, shift});
        probes.push_back(MakeProbe({start, end}));
        if (IsStopped()) return;
        const int count = probes.back().GetRunCount();
        // A timing row between two patterns begins and ends in ink, so an odd count earns the
        // bonus: 15 runs score 17 and beat 16 runs.
        const int score = count + (count % 2 == 1 ? kBonusForInkAtBothEnds : 0);
        if (score <= bestScore) continue;
        bestScore = score;
        best = i;
    }
    if (probes[kMiddleProbe].GetRunCount() == bestScore) best = kMiddleProbe;
    RefineModuleSize(probes[best]);
    // The probe ended on the timing row, so the three modules added before are taken off again to
    // get back to the centre.
    centre = probes[best].line.GetEndPoint() - inward;
}

// Used when no recorded line leaves the found pattern. Half a side is probed along both of its
// timing rows, and the direction with more runs is taken; on a tie it is the next vertex.
OV_LineSegmentEnhanced QRCodeComplementer::GuessNeighbour(int found, float distance, int& reached) {
    const int next = Next(found), previous = Previous(found);
    const auto countRuns = [&](int towards) {
        OV_LineSegmentEnhanced line = GetSide(found, towards);
        Halve(line);
        line.TranslateToPoint(GetInnerCornerModule(found));
        return MakeProbe(line).GetRunCount();
    };
    reached = countRuns(previous) > countRuns(next) ? previous : next;
    OV_LineSegmentEnhanced edge = GetSide(found, reached);
    SetLength(edge, distance);
    edge.TranslateToPoint(GetCentre(found));
    WriteEstimate(reached, edge.GetEndPoint());
    return edge;
}

// The third pattern lies beside one of the two known ones: at the end that a timing row leaves.
void QRCodeComplementer::FindOppositeOfEdge(int found, int reached, OV_LineSegmentEnhanced edge) {
    constexpr int kProbesAtReached = 19;
    const int across = Opposite(reached);
    // Runs from the found pattern toward its other neighbour. The same direction serves at the
    // reached pattern, because opposite sides of the code are roughly parallel.
    OV_LineSegmentEnhanced side = GetSide(found, across);
    Halve(side);

    side.TranslateToPoint(GetInnerCornerModule(found));
    Probe best = MakeProbe(side);
    int bestIndex = 0;

    const float sizeAcross = SizeAcross(side);
    side.TranslateToPoint(edge.GetEndPoint() + Inward(reached, MathUtils::truncate(3 * commonModuleSize)));
    for (int t = 0; t < kProbesAtReached; ++t) {  // to both sides in turn, further out each time
        // The shifts add up to places on alternate sides. With a size of 4 they are 0, 2 left, 4
        // right and 6 left, which puts the probe at 0, 2 left, 2 right and 4 left of the start,
        // and finally four and a half modules out.
        side.TranslateBasedOnDirection(t % 2 == 1 ? LSTD_LEFT : LSTD_RIGHT,
                                       MathUtils::truncate(float(t) * sizeAcross / 2));
        Probe probe = MakeProbe(side);
        // Only a higher count replaces the best, so ties go to the found pattern first and then to
        // the smaller shift.
        if (probe.GetRunCount() <= best.GetRunCount()) continue;
        best = std::move(probe);
        bestIndex = t + 1;
    }
    if (IsStopped()) return;

    OV_LineSegmentEnhanced line = best.line;
    OVPoint_<int> anchor = bestIndex == 0 ? edge.GetStartPoint() : edge.GetEndPoint();
    // The row was found beside the expected place, so the reached centre was off too. Moving the
    // row three modules outward gives the line through the centres, and where that meets the edge
    // is the corrected centre. Without an intersection the old end is kept.
    if (bestIndex > 1) {
        const int outward = reached == Previous(found) ? LSTD_RIGHT : LSTD_LEFT;
        line.TranslateBasedOnDirection(outward, MathUtils::truncate(3 * sizeAcross));
        if (CalcLinesIntersection(line, edge, anchor)) {
            SetCentre(reached, anchor);
            edge.SetEndPoint(anchor);
        }
    }
    RefineModuleSize(best);
    // The code has as many modules in both directions, so the length is scaled by the module
    // sizes: 88 pixels at 4 across become 99 at 4.5 along.
    SetLength(line, edge.GetRealLength() * SizeAlong(line) / SizeAcross(line));
    line.TranslateToPoint(anchor);
    // With 0 found and 1 reached, a row leaving the found pattern leads to 3, and one leaving the
    // reached pattern leads to 2.
    WriteEstimate(bestIndex == 0 ? across : Opposite(found), line.GetEndPoint());
}

void QRCodeComplementer::ComplementFromTwo(int first, int second) {
    // The vertices come sorted, so the edge from 3 to 0 shows up as a difference of 3 and only
    // diagonals give 2.
    if (second - first == 2) {
        ComplementBetweenDiagonal(first, second);
    } else {
        ComplementBesideEdge(first, second);
    }
    patterns[first].score = patterns[second].score = kEstimateScore;
}

// The first half of the timing row that leaves a pattern toward a neighbour.
OV_LineSegmentEnhanced QRCodeComplementer::MakeTimingLine(int vertex, int towards) const {
    OV_LineSegmentEnhanced line = GetSide(vertex, towards);
    const int offset = MathUtils::truncate(3 * patterns[vertex].moduleSize);
    line.TranslateToPoint(GetCentre(vertex) + Inward(vertex, offset));
    Halve(line);
    return line;
}

void QRCodeComplementer::ComplementBesideEdge(int first, int second) {
    RefineModuleSize(MakeProbe({GetInnerCornerModule(first), GetInnerCornerModule(second)}));

    // The lines that leave the edge between both patterns.
    const bool isFirstBefore = Next(first) == second;
    const int besideFirst = isFirstBefore ? Previous(first) : Next(first);
    const int besideSecond = isFirstBefore ? Next(second) : Previous(second);
    PatternLineRecord& lineOfFirst = patternLines[2 * first + (isFirstBefore ? 1 : 0)];
    PatternLineRecord& lineOfSecond = patternLines[2 * second + (isFirstBefore ? 0 : 1)];
    int countOfFirst = lineOfFirst.count, countOfSecond = lineOfSecond.count;
    // Lines are laid and probed only if neither pattern has a recorded one. They are stored in the
    // records, since the chosen record is read again below; the counts stay local.
    if (countOfFirst < 0 && countOfSecond < 0) {
        const auto lay = [this](PatternLineRecord& record, int vertex, int towards) {
            const OV_LineSegmentEnhanced line = MakeTimingLine(vertex, towards);
            line.GetVertices(record.start, record.end);
            return MakeProbe(line).GetRunCount();
        };
        countOfFirst = lay(lineOfFirst, first, besideFirst);
        countOfSecond = lay(lineOfSecond, second, besideSecond);
        if (IsStopped()) return;
    }

    // The line with more runs decides which of the two free vertices gets the estimate; a tie goes
    // to the one beside the second pattern.
    const bool isBesideFirst = countOfFirst > countOfSecond;
    const PatternLineRecord& record = isBesideFirst ? lineOfFirst : lineOfSecond;
    OV_LineSegmentEnhanced line(record.start, record.end);
    RefineModuleSize(MakeProbe(line));
    line.TranslateToPoint(GetCentre(isBesideFirst ? first : second));
    const float distance = float(GetCentre(first).DistanceTo(GetCentre(second)));
    SetLength(line, distance * SizeAlong(line) / SizeAcross(line));
    WriteEstimate(isBesideFirst ? besideFirst : besideSecond, line.GetEndPoint());
}

// Both patterns have a timing row to the missing one, which lies at one of the two free vertices.
void QRCodeComplementer::ComplementBetweenDiagonal(int first, int second) {
    struct Leads {
        int vertex;
        int counts[2];  // of the lines toward the vertices after and before the first pattern
        bool areRecorded;
        int bestCount() const { return std::max(counts[0], counts[1]); }
    };
    const int targets[2] = {Next(first), Previous(first)};
    const auto recordOf = [&](int vertex, int target) -> const PatternLineRecord& {
        // Finds which of a vertex's two lines leads to the target. For the pair 0 and 2, target 1
        // is vertex 3, which comes after 2, so it is the first line of 2 but the second line of 0.
        return patternLines[2 * vertex + (Next(vertex) == targets[target] ? 0 : 1)];
    };
    const auto leadsOf = [&](int vertex) {
        Leads leads{vertex, {recordOf(vertex, 0).count, recordOf(vertex, 1).count}, true};
        leads.areRecorded = leads.bestCount() > 0;
        return leads;
    };
    const auto preferenceOf = [](const Leads& leads) { return leads.counts[0] < leads.counts[1] ? 1 : 0; };

    Leads a = leadsOf(first), b = leadsOf(second);
    // Probing replaces the counts but leaves areRecorded false, so lineTo later uses the zone's
    // sides and not the empty records.
    if (!a.areRecorded && !b.areRecorded) {
        for (Leads* leads : {&a, &b}) {
            for (int i = 0; i < 2; ++i) {
                leads->counts[i] = MakeProbe(MakeTimingLine(leads->vertex, targets[i])).GetRunCount();
            }
        }
    }
    int target = preferenceOf(a);
    const bool isFirstSilent = !a.areRecorded && b.areRecorded;
    const bool isSecondSilent = a.areRecorded && !b.areRecorded;
    // The pattern with the stronger line chooses the vertex, the second one on a tie. A pattern
    // without recorded lines has no say if the other has some.
    if (isFirstSilent || (!isSecondSilent && a.bestCount() <= b.bestCount())) target = preferenceOf(b);

    const auto lineTo = [&](const Leads& leads) {
        const PatternLineRecord& record = recordOf(leads.vertex, target);
        OV_LineSegmentEnhanced line = leads.areRecorded && record.count > 0
                                          ? OV_LineSegmentEnhanced(record.start, record.end)
                                          : GetSide(leads.vertex, targets[target]);
        line.TranslateToPoint(GetCentre(leads.vertex));
        return line;
    };
    OVPoint_<int> centre;
    // Lines from both centres toward the same free vertex cross at the missing centre. If they
    // don't intersect, no estimate is written.
    if (CalcLinesIntersection(lineTo(a), lineTo(b), centre)) WriteEstimate(targets[target], centre);
}

}  // namespace orvane::lvx
