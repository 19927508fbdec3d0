/*
 * Collects the bar and space runs along lines through a postal code and gives its decoders the
 * means to compare, score and report them. A line is probed in pixels and then rescaled to
 * ten-thousandths, so that lines of different length can be compared position by position.
 * MeasureBarCoverage relies on such positions to tell whether a bar covers an interval. Decoders
 * have to fill `confidences` before MakeResult, which condenses them into one figure.
 */
#include "oned/postal/multi_state_base.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "platform/base/mathutils.h"
#include "settings/format_specification.h"

namespace orvane::lvx {
namespace {

constexpr int kLineUnits = 10000;

// One pixel on or off the line is no reason to turn it.
constexpr int kLeastTurn = 4;
// Takes 0..359 as from GetAngle: 0 to 3 and 357 to 359 are upright, 4 and 356 are not.
bool IsUpright(int angle) { return angle < kLeastTurn || angle > 360 - kLeastTurn; }
bool IsHalfTurn(int angle) { return std::abs(180 - angle) < kLeastTurn; }

bool IsWideGap(const SegmentInfo& run, int barWidth) { return run.finerLength > 2.5 * barWidth; }

// Mean of two shares in percent: how much of the interval is covered, and how alike bar and
// interval are in length. An overlap of 50 in an interval of 100 with a bar of 75 gives (0.5 +
// 0.75) * 100 = 125, halved to 62. Both lengths must be above 0.
int ScoreOverlap(int overlap, int barLength, int interval) {
    const float shorter = static_cast<float>(std::min(barLength, interval));
    const float longer = static_cast<float>(std::max(barLength, interval));
    return static_cast<int>((static_cast<float>(overlap) / static_cast<float>(interval) + shorter / longer) * 100) >> 1;
}

// Moves one edge of a quad outward, two pixels a time, within the picture.
class EdgeExtension {
public:
    EdgeExtension(OVQuadPoints& corners, int edge, const OVMatrix& image)
        : mCorners(corners), mEdge(edge), mImage(image), mQuad(corners) {}

    // False when the picture ends there.
    bool Move() {
        constexpr int kStep = 2;
        // With one pixel of room the edge still moves by one, though false is returned; with none
        // it stays.
        const int room = GetRoom();
        mQuad.TranslateEdge(mEdge, QED_OUTWARD, std::clamp(room, 0, kStep));
        mQuad.InitQuad();
        mCorners[mEdge] = mQuad.GetVertices()[mEdge];
        mCorners[mEdge + 1] = mQuad.GetVertices()[mEdge + 1];
        return room >= kStep;
    }

private:
    int GetRoom() const {
        const OVPoint_<int>&first = mCorners[mEdge], &second = mCorners[mEdge + 1];
        const int width = mImage.GetCols(), height = mImage.GetRows();
        // Edge 0 is taken as the upper side from left to right, edge 2 as the lower from right to
        // left. A tilted side also moves sideways, so the nearer of two borders counts: an upper
        // side that falls to the right moves up and to the right, its left end towards the top and
        // its right end towards the right border.
        if (mEdge == 0)
            return first.y < second.y ? std::min(first.y, width - second.x - 1) : std::min(first.x, second.y);
        return first.y < second.y ? std::min(width - first.x, height - second.y) - 1
                                  : std::min(second.x, height - first.y - 1);
    }

    OVQuadPoints& mCorners;
    const int mEdge;
    const OVMatrix& mImage;
    OV_Quad mQuad;
};

}  // namespace

int LVXMultiStateBarcodeDecoderBase::GetAngle() const {
    // An unset angle is tested first, since the remainder would turn INT_MIN into 232 degrees.
    // Negative angles wrap round: -90 becomes 270.
    return codeArea->angle == INT_MIN ? 0 : (codeArea->angle % 360 + 360) % 360;
}

const LVX_BarcodeFormatSpecification* LVXMultiStateBarcodeDecoderBase::FindSpecification(uint64_t format) const {
    if (!hints || !hints->specifications) return nullptr;
    for (const LVX_BarcodeFormatSpecification* specification : *hints->specifications) {
        if (specification->GetBarcodeFormatIds() & format) return specification;
    }
    return nullptr;
}

int LVXMultiStateBarcodeDecoderBase::GetMirrorMode(uint64_t format) const {
    const LVX_BarcodeFormatSpecification* specification = FindSpecification(format);
    return specification ? specification->GetMirrorModeValue() : MM_NORMAL;
}

int LVXMultiStateBarcodeDecoderBase::CountExpectedRuns() const {
    constexpr int kUsualRuns = 20, kMostRuns = 512;
    constexpr float kLeastModule = 0.1f;
    // Negated so that a module size that is not a number takes the usual count too. Otherwise half
    // the width in modules is expected: 600 columns at 3 pixels a module give 100.
    if (!(codeArea->moduleSize > kLeastModule)) return kUsualRuns;
    return std::min(kMostRuns, MathUtils::truncate(image->GetCols() / codeArea->moduleSize * 0.5f));
}

void LVXMultiStateBarcodeDecoderBase::CollectScanLine(int y, ScanRuns& runs) const {
    runs.clear();
    if (!image || image->empty()) return;
    const int angle = GetAngle(), last = image->GetCols() - 1;
    // Near 180 degrees the line is laid from right to left, since turning it by the angle makes it
    // run from left to right again. At exactly 180 the plain row already does. Rows of codes that
    // lean farther are not turned.
    const bool isReversed = IsHalfTurn(angle) && angle != 180;
    OV_LineSegmentEnhanced line =
        isReversed ? OV_LineSegmentEnhanced({last, y}, {0, y}) : OV_LineSegmentEnhanced({0, y}, {last, y});
    if (isReversed || IsUpright(angle)) line.Rotate(line.CalcMiddlePointCoord(), angle);
    CollectScanLineBetween(line.GetStartPoint(), line.GetEndPoint(), runs, true);
}

void LVXMultiStateBarcodeDecoderBase::CollectScanLineBetween(const OVPoint_<int>& from, const OVPoint_<int>& to,
                                                             ScanRuns& runs, bool normalise) const {
    runs.clear();
    if (!image || image->empty()) return;
    OV_BinaryImageProbeLine::ParameterObject settings(image, from, to);
    settings.expectedRuns = CountExpectedRuns();
    const OV_BinaryImageProbeLine line(settings, 0);
    runs = line.GetSegmentInfoVector();
    if (normalise) Normalise(line, runs);
}

void LVXMultiStateBarcodeDecoderBase::Normalise(const OV_LineSegmentEnhanced& line, ScanRuns& runs) const {
    if (runs.empty()) return;
    int length = std::abs(line.GetStartPoint().x - line.GetEndPoint().x) + 1;
    const int end = runs.back().startOffset + runs.back().length;
    const float tolerance = 2 * std::max(codeArea->moduleSize, 0.0f);
    // Runs that end within two modules of the line's end, or beyond it, are stretched to 10000.
    // With 640 columns, an end at 636 and a module size of 3, the difference of 4 is below 6 and
    // 636 becomes the length.
    if (static_cast<float>(std::abs(length - end)) < tolerance || length < end) length = end;
    const auto toUnits = [length](int pixels) {
        return MathUtils::round(static_cast<float>(pixels) * kLineUnits / static_cast<float>(length));
    };
    int start = toUnits(runs.front().startOffset);
    for (SegmentInfo& run : runs) {
        run.finerStart = start;
        run.finerLength = toUnits(run.length);
        // Starts are summed from the rounded lengths instead of being converted themselves, so
        // that a run begins exactly where the one before it ends.
        start += run.finerLength;
    }
}

OVQuadPoints LVXMultiStateBarcodeDecoderBase::GetCornersOfArea(bool isUpsideDown) const {
    const OVQuadPoints& p = codeArea->GetVertices();
    // Vertex 0 is already the code's top left corner when the area's first edge runs backward
    // under an upside down code, or does not under an upright one. Otherwise the opposite corner
    // comes first, and the order round the quad stays.
    if (IsHalfTurn(codeArea->GetEdges()[0].GetAngle(360)) == isUpsideDown) return p;
    return {p[2], p[3], p[0], p[1]};
}

void LVXMultiStateBarcodeDecoderBase::ExtendCorners(OVQuadPoints& corners, int upperRuns, int lowerRuns) const {
    constexpr int kUpperEdge = 0, kLowerEdge = 2;
    const int tolerance = MathUtils::round(static_cast<float>(upperRuns) * 0.1f);
    // With four runs or fewer the tolerance rounds to 0 and nothing is moved. The upper count sets
    // it for both sides: 60 runs allow a difference of up to 5.
    if (tolerance <= 0) return;
    for (const int edge : {kUpperEdge, kLowerEdge}) {
        EdgeExtension extension(corners, edge, *image);
        const int expected = edge == kUpperEdge ? upperRuns : lowerRuns;
        for (int round = 0; round < image->GetRows() && !IsTimeUp(hints); ++round) {
            const bool hasRoom = extension.Move();
            ScanRuns runs;
            CollectScanLineBetween(corners[edge], corners[edge + 1], runs, false);
            // Checked after the move, which is not taken back, so a side comes to rest on the
            // first line that no longer matches or where the room ends.
            if (!hasRoom || std::abs(static_cast<int>(runs.size()) - expected) >= tolerance) break;
        }
    }
}

OVRef<matrixcore::Result> LVXMultiStateBarcodeDecoderBase::MakeResult(const MultiStateReading& reading,
                                                                      const std::string& rawText,
                                                                      const OVQuadPoints& corners,
                                                                      const std::vector<int>& states,
                                                                      bool countsBars) const {
    std::vector<OVRef<matrixcore::ResultPoint>> points;
    for (const OVPoint_<int>& corner : corners) {
        points.push_back(MakeOVRefOfObject<matrixcore::ResultPoint>(std::max(corner.x, 0), std::max(corner.y, 0)));
    }
    const OVQuadEdges& edges = codeArea->GetEdges();
    const int width = MathUtils::round(edges[2].GetRealLength() + edges[0].GetRealLength()) / 2;
    const int height = MathUtils::round(edges[3].GetRealLength() + edges[1].GetRealLength()) / 2;
    const int bars = static_cast<int>(states.size());
    int moduleSize = MathUtils::round(codeArea->moduleSize), angle = GetAngle();
    // n bars and n - 1 spaces of equal width make 2n - 1 modules: 65 bars over 387 pixels give 3.
    // Needs at least one state.
    if (countsBars) moduleSize = MathUtils::round(static_cast<float>(width) / static_cast<float>(2 * bars - 1));
    // The angle has to agree with what the decoder found: 2 degrees with an upside down reading
    // become 182, while 180 stays.
    if (IsHalfTurn(angle) != reading.isUpsideDown) angle = (angle + 180) % 360;
    auto rawBytes = MakeOVRefOfObject<OVArray<unsigned char>>(static_cast<std::ptrdiff_t>(rawText.size()));
    std::copy(rawText.begin(), rawText.end(), rawBytes->data());
    auto result = MakeOVRefOfObject<matrixcore::Result>(
        reading.text, std::move(rawBytes), MakeOVRefOfObject<OVArray<unsigned char>>(0), points, uint64_t{0},
        matrixcore::ResultSize{moduleSize, width, height, angle});
    result->format = reading.format;
    result->setConfidence(CombineBarConfidences(confidences));
    // A state fills a whole 32-bit word of the single row, so the matrix holds numbers rather than
    // the picture of the code.
    constexpr int kBitsOfState = 32;
    auto modules = MakeOVRefOfObject<matrixcore::BitMatrix>(static_cast<uint64_t>(kBitsOfState) * states.size(), 1);
    for (size_t i = 0; i < states.size(); ++i) (*modules->bits)[i] = static_cast<unsigned>(states[i]);
    result->setModuleMatrix(modules);
    return result;
}

bool MeasureBarCoverage(int from, int to, const ScanRuns& line, size_t& cursor, int& score) {
    const int interval = to - from, least = interval / 6;
    while (cursor < line.size() && EndOf(line[cursor]) < from) ++cursor;
    if (cursor >= line.size()) return false;
    const SegmentInfo& run = line[cursor];
    if (from < run.finerStart) return false;
    if (to < EndOf(run)) {
        if (!IsBar(run)) return false;
        score = static_cast<int>(static_cast<float>(interval) / static_cast<float>(run.finerLength) * 100);
        return true;
    }
    if (IsBar(run)) {
        const int overlap = EndOf(run) - from;
        if (run.finerLength <= least || overlap <= least) return false;
        score = ScoreOverlap(overlap, run.finerLength, interval);
        return true;
    }
    if (cursor + 1 == line.size()) return false;
    // The interval begins in a space, so the run behind it is a bar. The cursor stays on the
    // space, as the next interval may begin there too.
    const SegmentInfo& next = line[cursor + 1];
    if (next.finerLength <= least) return false;
    if (to >= EndOf(next)) {
        score = static_cast<int>(static_cast<float>(next.finerLength) / static_cast<float>(interval) * 100);
        return true;
    }
    const int overlap = to - next.finerStart;
    if (overlap <= least) return false;
    score = ScoreOverlap(overlap, next.finerLength, interval);
    return true;
}

int CombineBarConfidences(const std::vector<int>& confidences) {
    if (confidences.empty()) return 100;
    const size_t count = confidences.size();
    const int mean = std::accumulate(confidences.begin(), confidences.end(), 0) / static_cast<int>(count);
    const int lowest = std::min(100, *std::min_element(confidences.begin(), confidences.end()));
    // One bad bar weighs more among few: with a mean of 90 and a lowest value of 40, 65 bars give
    // about 80 and ten bars about 60.
    const float weightOfLowest = count <= 10 ? 0.6f : count <= 20 ? 0.4f : 0.2f;
    return static_cast<int>((1 - weightOfLowest) * static_cast<float>(mean) +
                            weightOfLowest * static_cast<float>(lowest));
}

int ScoreBarWidth(int width, int usualWidth) {
    if (usualWidth <= 0) return 0;
    return static_cast<int>(static_cast<float>(usualWidth - std::abs(width - usualWidth)) /
                            static_cast<float>(usualWidth) * 100);
}

int MeanBarWidth(const ScanRuns& line, size_t runCount) {
    int64_t sum = 0;
    int bars = 0;
    for (size_t i = 0; i < std::min(runCount, line.size()); ++i) {
        if (!IsBar(line[i])) continue;
        sum += line[i].finerLength;
        ++bars;
    }
    return bars > 0 ? static_cast<int>(sum / bars) : 0;
}

int WidthOfMiddleBar(const ScanRuns& line) {
    for (size_t i = line.size() / 2; i + 1 < line.size(); ++i) {
        if (IsBar(line[i])) return line[i].finerLength;
    }
    return 0;
}

void TrimStrayBarRecords(const ScanRuns& line, BarStates& records, int barWidth) {
    const size_t count = line.size(), middle = count / 2;
    size_t before = 0, behind = 0;
    for (size_t i = 0; i < middle; ++i) before += IsBar(line[i]) && IsWideGap(line[i + 1], barWidth);
    for (size_t i = count; i-- > middle + 1;) behind += IsBar(line[i]) && IsWideGap(line[i - 1], barWidth);
    if (before >= 1 && before <= records.size()) records.erase(records.begin() + static_cast<ptrdiff_t>(before) - 1);
    // Counted from the end, so the removal at the front does not shift this position.
    if (behind >= 1 && behind <= records.size()) records.erase(records.end() - static_cast<ptrdiff_t>(behind));
}

std::vector<int> StatesOf(const BarStates& records) {
    std::vector<int> states;
    for (const BarStateRecord& record : records) states.push_back(record.state);
    return states;
}

}  // namespace orvane::lvx
