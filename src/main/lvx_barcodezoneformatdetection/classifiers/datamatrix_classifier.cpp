/*
 * Decides whether a zone holds a Data Matrix symbol by looking for its two solid finder sides and
 * its two alternating timing sides. Four edge probes are tried at growing distances, either for
 * one given finder corner or first without a corner and then for the corners that fit best. Later
 * steps add, repair or drop edges, and each builds on the statuses left by the ones before, so
 * their order matters. Decide then turns the statuses into formats, confidence and module size in
 * the caller's code area, which is written to on refusal too.
 */
#include "main/lvx_barcodezoneformatdetection/classifiers/datamatrix_classifier.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

// These groups give way to a convincing finder and come back on refusal, though just those that
// the area allowed at construction.
constexpr uint32_t kSimilarGroups = BFG_QR | BFG_MICRO_QR | BFG_AZTEC;

// Just these statuses are worth another probe; a solid, alternating or uneven edge is settled.
bool IsOpen(int status) { return status == DMES_MORE_AFTER || status == DMES_MORE_BEFORE || status == DMES_UNDECIDED; }

// Two edges side by side.
bool IsFinder(const std::vector<int>& solid) { return solid.size() == 2 && (solid[1] - solid[0]) % 2 == 1; }

bool ReadsEcc000(const LVX_BarcodeReaderTaskSetting& task) {
    const auto& specifications = task.GetFormatSpecifications();
    return std::any_of(specifications.begin(), specifications.end(), [](const auto* specification) {
        return (specification->GetBarcodeFormatIds() & BF_DATAMATRIX) && specification->enableDataMatrixECC000_140 > 0;
    });
}

}  // namespace

DataMatrixClassifier::DataMatrixClassifier(const OVMatrix* image, LVX_CodeArea* codeArea,
                                           const LVX_BarcodeReaderTaskSetting* taskSetting)
    : SingleFormatClassifier(image, *codeArea),
      mCodeArea(codeArea),
      mSimilarGroups(codeArea->formats.groups & kSimilarGroups) {
    constexpr int kUnknownModuleSize = 40;
    constexpr float kShares[] = {0, 0.025f, 0.075f, 0.125f, 0.175f, 0.25f, 0.5f};  // of a module
    const int moduleSize = codeArea->moduleSize > 0 ? MathUtils::round(codeArea->moduleSize) : kUnknownModuleSize;
    for (size_t i = 0; i < mDistances.size(); ++i) {
        // Each distance lies at least a pixel beyond the one before. Modules of 40 pixels give 0,
        // 1, 3, 5, 7, 10 and so on; with small modules rounding alone would repeat values, so
        // modules of 4 give 0, 1, 2, 3.
        mDistances[i] = std::max(i == 0 ? 0 : mDistances[i - 1] + 1, MathUtils::round(moduleSize * kShares[i]));
    }
    for (int i = 0; i < 4; ++i) mEdges.emplace_back(DataMatrixEdgeProbe(image, OV_Quad(workArea, i)));
    if (!taskSetting) return;
    mMayBeBent = taskSetting->ResistsDeformation(BF_DATAMATRIX);
    mMayBeIncomplete = taskSetting->ComplementsBarcodes();
    mReadsEcc000 = ReadsEcc000(*taskSetting);
}

void DataMatrixClassifier::ComputeFeatures() {
    const int locator = mCodeArea->localizationMode;
    if (locator == LM_CONNECTED_BLOCKS || locator == LM_LINES) {
        // These number the vertices from the finder.
        mMode = DataMatrixEdgeProbe::kWithoutSpecksOnLines;
        TryFinderCorner(3);
        return;
    }
    // The first pass expects no corner. Its result isn't used, but it leaves the edge statuses
    // from which TryLikelyCorners counts its votes.
    TryFinderCorner(kNoCorner);
    TryLikelyCorners();
}

// By how well the edges found so far fit to a finder at each corner.
void DataMatrixClassifier::TryLikelyCorners() {
    int votes[4], corners[4] = {0, 1, 2, 3};
    // Counted before the first try, because every try overwrites the statuses. Equal votes keep
    // the lower corner first, and a corner without votes ends the search, as a success does.
    for (int i = 0; i < 4; ++i) votes[i] = CountEdgesOfFinder(i, [&](int edge) { return mEdges[edge].GetStatus(); });
    std::stable_sort(corners, corners + 4, [&](int a, int b) { return votes[a] > votes[b]; });
    for (int corner : corners) {
        if (votes[corner] == 0 || TryFinderCorner(corner)) return;
    }
}

// Makes one full attempt. Probes that count every run are added when fewer than two timing or two
// solid edges turned up. Edges beside paper are dropped before shortened and bent sides are looked
// for, so that those steps build on edges that held up.
bool DataMatrixClassifier::TryFinderCorner(int corner) {
    ExpectFinderAt(corner);
    SetStartingStatuses();
    ProbeAllDistances();
    PromoteDarkestEdge();
    if (CountEdges(DMES_ALTERNATING) < 2) ProbeWithSpecks();
    if (CountEdges(DMES_SOLID) < 2) LookForSolidEdges();
    DropEdgesBesidePaper();
    if (mMayBeIncomplete) RecognizeShortTimingSide();
    if (mMayBeBent) FollowBentEdges();
    LookForMeltedTiming();
    return Decide();
}

void DataMatrixClassifier::ExpectFinderAt(int corner) {
    for (int i = 0; i < 4; ++i) {
        // The finder at corner 3 consists of edges 3 and 2, the one at corner 0 of edges 0 and 3.
        const bool isSolid = i == corner || i == ((corner + 3) & 3);
        mEdges[i].expectedStatus = corner == kNoCorner ? DMES_UNDECIDED : isSolid ? DMES_SOLID : DMES_ALTERNATING;
    }
}

void DataMatrixClassifier::SetStartingStatuses() {
    for (int i = 0; i < 4; ++i) {
        DataMatrixEdgeFinding& finding = mEdges[i].probe.finding;
        finding.status = DMES_UNDECIDED;
        // Without known states every try starts from undecided edges. With them, an edge known as
        // solid or alternating isn't open, and ProbeAllDistances leaves it alone.
        if (!mCodeArea->edgeStatesKnown) continue;
        const EdgeStatusRecord& known = mCodeArea->edgeStates[i];
        finding.status = known.status;
        finding.moduleSize = known.moduleSize;
        finding.score = static_cast<float>(known.score);
    }
}

// True when the edge turned out as expected, solid or alternating.
bool DataMatrixClassifier::ProbeEdge(Edge& edge, int distance, Mode mode) {
    edge.probe.Analyze(distance, mode, edge.expectedStatus);
    int& status = edge.probe.finding.status;
    // A finding that contradicts the expected side is discarded, which keeps the edge open for the
    // next distance.
    if (edge.expectedStatus != DMES_UNDECIDED && status != edge.expectedStatus) status = DMES_UNDECIDED;
    return status == DMES_SOLID || status == DMES_ALTERNATING;
}

void DataMatrixClassifier::ProbeAllDistances() {
    // All open edges are tried at one distance before the next one, so bestDistance is the
    // smallest that worked.
    for (int distance : mDistances) {
        for (Edge& edge : mEdges) {
            if (!IsOpen(edge.GetStatus()) || !ProbeEdge(edge, distance, mMode)) continue;
            edge.bestDistance = distance;
            mTimingCount += edge.GetStatus() == DMES_ALTERNATING;
        }
    }
}

// A finder side that dirt has cut up.
void DataMatrixClassifier::PromoteDarkestEdge() {
    constexpr int kLeastInkPercent = 80;
    if (CountEdges(DMES_ALTERNATING) < 2 || CountEdges(DMES_SOLID) != 1) return;
    DataMatrixEdgeFinding* darkest = nullptr;
    for (Edge& edge : mEdges) {
        DataMatrixEdgeFinding& finding = edge.probe.finding;
        if (finding.status != DMES_SOLID && (!darkest || finding.inkPercent > darkest->inkPercent)) darkest = &finding;
    }
    // Three edges aren't solid here, so there is a darkest one. It may also be an alternating
    // edge: an inkPercent above 80 outweighs the pattern.
    if (darkest->inkPercent > kLeastInkPercent) darkest->status = DMES_SOLID;
}

// Modules of a pixel or two pass for specks, so timing patterns get a second chance with every run counted.
void DataMatrixClassifier::ProbeWithSpecks() {
    // In this mode the finder is expected at corner 3, so edges 0 and 1 are the timing sides and
    // just these are reset.
    const int restarted = mMode == DataMatrixEdgeProbe::kWithoutSpecksOnLines ? 2 : 4;
    int savedStatus[4] = {DMES_UNDECIDED, DMES_UNDECIDED, DMES_UNDECIDED, DMES_UNDECIDED}, foundDistance[4] = {};
    for (int i = 0; i < restarted; ++i) {
        int& status = mEdges[i].probe.finding.status;
        savedStatus[i] = status;
        if (status != DMES_ALTERNATING) status = DMES_UNDECIDED;
    }

    const auto probe = [&](int i, int distance) {
        if (ProbeEdge(mEdges[i], distance, DataMatrixEdgeProbe::kAllRuns)) foundDistance[i] = distance;
    };
    for (int round = 0; round < 2; ++round) {
        for (int i = 0; i < 4; ++i) {
            if (!IsOpen(mEdges[i].GetStatus())) continue;
            probe(i, mDistances[round]);
            // An edge that is still undecided gets one more try a pixel further in, provided that
            // a timing edge and a solid edge already speak for a symbol.
            const bool deservesMore = round == 1 && mEdges[i].GetStatus() == DMES_UNDECIDED &&
                                      CountEdges(DMES_ALTERNATING) > 0 && CountEdges(DMES_SOLID) > 0;
            if (deservesMore) probe(i, mDistances[round] + 1);
        }
    }

    for (int i = 0; i < restarted; ++i) {
        int& status = mEdges[i].probe.finding.status;
        if (status == DMES_UNDECIDED) status = savedStatus[i];
    }
    // Three timing edges are more than a symbol has, so those that were solid before this second
    // chance return to solid.
    if (CountEdges(DMES_ALTERNATING) < 3) return;
    for (int i = 0; i < 4; ++i) {
        int& status = mEdges[i].probe.finding.status;
        if (status == DMES_ALTERNATING && savedStatus[i] == DMES_SOLID) {
            status = DMES_SOLID;
        } else {
            mEdges[i].bestDistance = foundDistance[i];
        }
    }
}

void DataMatrixClassifier::LookForSolidEdges() {
    constexpr float kSmallModules = 4;
    const int timingEdges = CountEdges(DMES_ALTERNATING);
    const bool hasTooManyTimingEdges = timingEdges >= 3;
    const float moduleSize = hasTooManyTimingEdges ? 0 : SumModuleSizesOfTiming() / timingEdges;
    // Without timing edges the module size is 0 / 0, which is not a number. The negated comparison
    // is then true and the method returns; written as >= it would go on.
    if (!(moduleSize < kSmallModules)) return;

    std::vector<DataMatrixEdgeFinding> before;
    for (const Edge& edge : mEdges) before.push_back(edge.probe.finding);
    const size_t first = mMode == DataMatrixEdgeProbe::kWithoutSpecksOnLines ? 2 : 0;
    for (int distance : mDistances) {
        for (size_t i = first; i < mEdges.size() && CountEdges(DMES_SOLID) < 2; ++i) {
            const int status = mEdges[i].GetStatus();
            // With three timing edges or more, at least one must be a misread side, so they may be
            // probed again as well.
            const bool isDoubtful = hasTooManyTimingEdges && status == DMES_ALTERNATING;
            if (IsOpen(status) || isDoubtful) ProbeEdge(mEdges[i], distance, DataMatrixEdgeProbe::kAllRuns);
        }
    }
    for (size_t i = 0; i < mEdges.size(); ++i) {
        // An edge that the new probing left undecided gets its whole finding back, such as an
        // alternating one that didn't turn out solid.
        if (mEdges[i].GetStatus() == DMES_UNDECIDED) mEdges[i].probe.finding = before[i];
    }
}

// About one module further into the zone a line must still show ink.
void DataMatrixClassifier::DropEdgesBesidePaper() {
    constexpr float kLargeArea = 10000, kLeastInk = 0.05f;
    constexpr int kLeastDepth = 10;
    if (CountEdges(DMES_SOLID) != 2 || workArea.GetArea() <= kLargeArea) return;
    const int depth = mTimingCount == 0
                          ? kLeastDepth
                          : MathUtils::truncate(std::max(float{kLeastDepth}, SumModuleSizesOfTiming() / mTimingCount));
    for (Edge& edge : mEdges) {
        if (edge.GetStatus() == DMES_UNDECIDED) continue;
        // A frame or a ruled line has paper behind it, a side of a symbol has modules. The depth
        // counts from the distance at which the edge was found.
        const float ink = edge.probe.MeasureInkRatio(edge.bestDistance + depth, DataMatrixEdgeProbe::kWithoutSpecks);
        if (ink < kLeastInk) edge.probe.finding.status = DMES_UNDECIDED;
    }
}

// Beside a missing side, a side of eight modules has too few runs left to show a timing pattern by itself. It does with
// the module size of the other one.
void DataMatrixClassifier::RecognizeShortTimingSide() {
    constexpr float kMostModules = 8.5f, kTolerance = 0.5f;
    constexpr size_t kFewestRuns = 5;
    const std::vector<int> solid = FindEdges(DMES_SOLID), timing = FindEdges(DMES_ALTERNATING);
    // One solid and one timing edge side by side leave two sides unknown: the missing one faces
    // the timing edge, the short timing side faces the solid one.
    if (solid.size() != 1 || timing.size() != 1 || (solid[0] + timing[0]) % 2 == 0) return;
    const int shortSide = (solid[0] + 2) % 4;
    const float moduleSize = mEdges[timing[0]].probe.finding.moduleSize;
    if (workArea.GetEdges()[shortSide].GetPixelLength() > kMostModules * moduleSize) return;

    const auto isModule = [=](const SegmentInfo& run) {
        return std::abs(static_cast<float>(run.length) - moduleSize) <= kTolerance * moduleSize;
    };
    for (int distance : mDistances) {
        const std::vector<SegmentInfo>& runs = mEdges[shortSide].probe.GetTimingRuns(distance);
        // The first and the last run are exempt from the tolerance. Of five runs, the three inner
        // ones must each measure between half a module and one and a half.
        if (runs.size() < kFewestRuns || !std::all_of(runs.begin() + 1, runs.end() - 1, isModule)) continue;
        mEdges[shortSide].probe.finding.status = DMES_ALTERNATING;
        mEdges[shortSide].probe.finding.moduleSize = moduleSize;
        return;
    }
}

void DataMatrixClassifier::FollowBentEdges() {
    for (int i = 0; i < 4 && mTimingCount < 2; ++i) {
        DataMatrixEdgeFinding& finding = mEdges[i].probe.finding;
        if (!IsOpen(finding.status)) continue;
        DataMatrixTimingWalk walk(image, workArea.GetEdges()[i], i, mDistances);
        if (!walk.Run()) continue;
        finding.status = DMES_ALTERNATING;
        finding.moduleSize = walk.GetModuleSize();
        ++mTimingCount;
    }
}

// Opposite a whole finder, less of a timing pattern will do. The search for better edges goes on.
void DataMatrixClassifier::LookForMeltedTiming() {
    mIsTimingMelted = false;
    const std::vector<int> solid = FindEdges(DMES_SOLID);
    if (!IsFinder(solid)) return;
    // This is the later edge going round: 3 for edges 2 and 3, but 0 for edges 0 and 3. The two
    // timing sides follow it.
    const int lastOfFinder = solid[1] - solid[0] == 1 ? solid[1] : solid[0];
    for (const int edgesOn : {1, 2}) {
        Edge& edge = mEdges[(lastOfFinder + edgesOn) & 3];
        if (edge.GetStatus() == DMES_ALTERNATING) continue;
        // The edge keeps its status, so Decide doesn't count it among the timing edges.
        mIsTimingMelted |= std::any_of(mDistances.begin(), mDistances.end(), [&](int distance) {
            return edge.probe.FindMeltedTiming(distance, edgesOn == 1);
        });
    }
}

bool DataMatrixClassifier::Decide() {
    mCodeArea->formats.AddFormats(mSimilarGroups);  // an earlier try may have excluded them
    const std::vector<int> solid = FindEdges(DMES_SOLID), timing = FindEdges(DMES_ALTERNATING);
    for (int i = 0; i < 4; ++i) {
        mCodeArea->edgeStates[i].status = mEdges[i].GetStatus();
        mCodeArea->edgeStates[i].moduleSize = mEdges[i].probe.finding.moduleSize;
    }
    if (!timing.empty()) {
        float moduleSize = std::numeric_limits<float>::max();
        for (int edge : timing) moduleSize = std::min(moduleSize, CalcTrueModuleSize(edge));
        mCodeArea->moduleSize = moduleSize;
    }
    if (mReadsEcc000) mCodeArea->ecc000Enabled = true;
    // Must follow the storing of the module size, because IsOddSquare divides by it.
    const bool isOddSquare = mReadsEcc000 && !timing.empty() && IsOddSquare();

    // Even a refused try has stored its edge states by now, and its module size if there was a
    // timing edge.
    if (IsFinder(solid) ? !AcceptFinder(solid, timing) : !AcceptWithoutFinder(solid, timing)) return false;
    if (isOddSquare) mCodeArea->ecc000Candidate = true;
    mCodeArea->edgeStatesKnown = false;
    return true;
}

// Runs are counted in steps of their line, which are longer than a pixel where it is slanted.
float DataMatrixClassifier::CalcTrueModuleSize(int edge) const {
    const OV_LineSegmentEnhanced& line = workArea.GetEdges()[edge];
    const int steps = line.GetPixelLength() - 1;
    const float moduleSize = mEdges[edge].probe.finding.moduleSize;
    // On a diagonal, 100 steps cover about 141 pixels, so a module of 5 steps becomes one of about
    // 7.1 pixels.
    return steps > 0 ? moduleSize * line.GetRealLength() / static_cast<float>(steps) : moduleSize;
}

// Takes Data Matrix out and brings the similar groups back. The result is always false, so that
// callers can return it directly.
bool DataMatrixClassifier::Refuse() {
    mCodeArea->formats.AddFormats(mSimilarGroups);
    mCodeArea->formats.RemoveFormats(BFG_DATAMATRIX);
    mCodeArea->formats.confirmedGroups &= ~BFG_DATAMATRIX;
    mCodeArea->edgeStatesKnown = false;
    return false;
}

bool DataMatrixClassifier::AcceptFinder(const std::vector<int>& solid, std::vector<int> timing) {
    constexpr float kSureScore = 90;
    BarcodeFormatContainer& formats = mCodeArea->formats;
    const auto probeOf = [&](int edge) -> DataMatrixEdgeProbe& { return mEdges[edge].probe; };
    const auto isSure = [&](int edge) { return probeOf(edge).finding.score > kSureScore; };
    if (isSure(solid[0]) && isSure(solid[1])) formats.RemoveFormats(kSimilarGroups);
    formats.AddFormats(BFG_DATAMATRIX);
    // Without a timing side, a finder from this locator also needs a clear band outside both solid
    // edges. Refuse then undoes the removal of the similar groups above.
    if (timing.empty() && mCodeArea->localizationMode == LM_STATISTICS &&
        !(probeOf(solid[0]).IsBandOutsideClear() && probeOf(solid[1]).IsBandOutsideClear())) {
        return Refuse();
    }

    int confidence = 0;
    // as_const gives both pointers the same type, which the braced list needs.
    for (const std::vector<int>* edges : {&solid, &std::as_const(timing)}) {
        // Each edge adds a quarter of its score: four edges at 96 make 96, while a finder alone
        // with two at 95 makes 23 + 23 = 46.
        for (int edge : *edges) confidence += MathUtils::truncate(probeOf(edge).finding.score) / 4;
    }
    formats.SetConfidence(BFG_DATAMATRIX, static_cast<uint8_t>(std::max(confidence, 0)));
    if (timing.size() == 2 && !mIsTimingMelted) {
        formats.confirmedGroups |= BFG_DATAMATRIX;
        // Has to follow the confirmation, because it may withdraw it.
        CompareTimingModules(timing[0], timing[1]);
    } else {
        formats.confirmedGroups &= ~BFG_DATAMATRIX;
    }
    return true;
}

// Data modules can look like a timing pattern of larger modules.
void DataMatrixClassifier::CompareTimingModules(int first, int second) {
    const auto moduleSizeOf = [&](int edge) { return mEdges[edge].probe.finding.moduleSize; };
    if (moduleSizeOf(second) < moduleSizeOf(first)) std::swap(first, second);
    // Module sizes of 4 and 8 are suspicious, as 8 is above 1.8 * 4 = 7.2; sizes of 4 and 7 are
    // not.
    if (moduleSizeOf(first) <= 3 || moduleSizeOf(second) <= 1.8 * moduleSizeOf(first)) return;
    const OV_BinaryImageProbeLine* line = mEdges[second].probe.GetFarthestTimingLine();
    if (!line || line->GetSegmentInfoVector().empty()) return;
    const auto& runs = line->GetSegmentInfoVector();
    const auto [shortest, longest] = std::minmax_element(
        runs.begin(), runs.end(), [](const SegmentInfo& a, const SegmentInfo& b) { return a.length < b.length; });
    // Runs of a timing pattern are about equally long. A longest of 11 against a shortest of 4
    // exceeds 2.5 times, so the edge is marked as uneven.
    if (2 * longest->length <= 5 * shortest->length) return;
    mCodeArea->edgeStates[second].status = DMES_UNEVEN;
    mCodeArea->formats.confirmedGroups &= ~BFG_DATAMATRIX;
}

// Codes with a missing part, or bent ones, may show less than a whole finder.
bool DataMatrixClassifier::AcceptWithoutFinder(const std::vector<int>& solid, const std::vector<int>& timing) {
    constexpr uint8_t kConfidence = 75;
    BarcodeFormatContainer& formats = mCodeArea->formats;
    if (mMayBeIncomplete && solid.size() == 1 && timing.size() >= 2) {
        // Two timing edges that face each other, beside a single solid one, leave no place for the
        // second side of a finder.
        if (timing.size() == 2 && timing[1] - timing[0] == 2) {
            formats.RemoveFormats(BFG_DATAMATRIX);
            return false;
        }
        formats.RemoveFormats(kSimilarGroups);
    } else if (!mMayBeBent || timing.empty()) {
        return Refuse();
    } else {
        // A bent symbol is accepted with a single timing edge, which is thin evidence, so BFG_QR
        // isn't removed here.
        formats.RemoveFormats(BFG_MICRO_QR | BFG_AZTEC);
    }
    formats.AddFormats(BFG_DATAMATRIX);
    formats.confirmedGroups &= ~BFG_DATAMATRIX;
    formats.SetConfidence(BFG_DATAMATRIX, kConfidence);
    return true;
}

// Only the old symbols without Reed-Solomon correction have an odd number of modules on each side.
bool DataMatrixClassifier::IsOddSquare() const {
    const OVQuadEdges& edges = workArea.GetEdges();
    const auto countModules = [&](const OV_LineSegmentEnhanced& edge, const OV_LineSegmentEnhanced& opposite) {
        const float distance = (std::abs(edge.CalcDistanceToPoint(opposite.GetStartPoint())) +
                                std::abs(edge.CalcDistanceToPoint(opposite.GetEndPoint()))) /
                               2;
        // Sides 92 and 88 pixels apart with modules of 10 both round to 9 modules, which makes an
        // odd square.
        return MathUtils::round(MathUtils::truncate(distance) / mCodeArea->moduleSize);
    };
    const int rows = countModules(edges[0], edges[2]), columns = countModules(edges[1], edges[3]);
    return rows == columns && rows % 2 == 1;
}

int DataMatrixClassifier::CountEdges(int status) const {
    return static_cast<int>(
        std::count_if(mEdges.begin(), mEdges.end(), [=](const Edge& edge) { return edge.GetStatus() == status; }));
}

// The indices come in rising order. IsFinder and the test for facing edges in AcceptWithoutFinder
// rely on that when they subtract them.
std::vector<int> DataMatrixClassifier::FindEdges(int status) const {
    std::vector<int> found;
    for (int i = 0; i < 4; ++i) {
        if (mEdges[i].GetStatus() == status) found.push_back(i);
    }
    return found;
}

float DataMatrixClassifier::SumModuleSizesOfTiming() const {
    float sum = 0;
    for (int edge : FindEdges(DMES_ALTERNATING)) sum += mEdges[edge].probe.finding.moduleSize;
    return sum;
}

}  // namespace orvane::lvx
