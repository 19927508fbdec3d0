#include "oned/codes/pharmacode_decoder.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdlib>
#include <map>
#include <numeric>
#include <optional>
#include <string>

#include "oned/codes/pharmacode_widths.h"
#include "oned/oned_decoder_base.h"
#include "oned/results/result_assembly.h"
#include "oned/results/result_corners.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

constexpr int kNarrow = 1, kWide = 3, kGap = 2;  // modules

// How well a width in pixels fits the expected one, 0 to 100.
int ScoreWidth(int width, float expected) {
    constexpr int kUnit = 128;
    const int reference = kUnit * std::max(1, MathUtils::truncate(expected));
    const double fit = static_cast<double>(reference - std::abs(kUnit * width - reference)) / reference;
    return fit > 0 ? static_cast<int>(100 * fit * fit) : 0;
}

int AggregateRowScore(const std::vector<int>& scores) {
    if (scores.empty()) return 0;
    const int mean = std::accumulate(scores.begin(), scores.end(), 0) / static_cast<int>(scores.size());
    return static_cast<int>(0.3 * mean + 0.7 * *std::min_element(scores.begin(), scores.end()));
}

struct RowReading {
    int value = 0, score = 0;
};

constexpr int kWideBars = 3, kNarrowBars = 5;  // columns of the width samples

// Mean width in pixels that was measured for a kind of element; -1 = none.
float MeanSample(const LVXOnedDecoderBase& decoder, int column) {
    float sum = 0;
    int count = 0;
    for (const auto& group : decoder.mWidthSamples) {
        if (group[column] <= 0) continue;
        sum += group[column];
        ++count;
    }
    return count > 0 ? sum / count : -1;
}

// Widths of the bars and spaces of a row, in pixels.
class RowWidths {
public:
    RowWidths(const LVXOnedDecoderBase& decoder, const std::vector<SegmentInfo>& runs) : mRuns(runs) {
        constexpr float kThreshold = 0.45f;
        for (size_t i = 1; i + 1 < runs.size(); ++i) {
            if (runs[i].colour == 0) mSpaces.push_back(runs[i].length);
        }
        const int64_t sum = std::accumulate(mSpaces.begin(), mSpaces.end(), int64_t{0});
        mSpace = mSpaces.empty() ? 0 : static_cast<float>(sum) / static_cast<float>(mSpaces.size());
        mNarrow = MeanSample(decoder, kNarrowBars);
        mWide = MeanSample(decoder, kWideBars);
        const bool areMeasured = mNarrow > 0 && mWide > 0;
        if (areMeasured) mThreshold = kThreshold * (mNarrow + mWide);
        if (mNarrow <= 0 || mNarrow > mSpace) mNarrow = 0.5f * mSpace;
        if (mWide <= 0 || mWide < mSpace) mWide = 1.1f * mSpace;
        if (!areMeasured) mThreshold = kThreshold * (mNarrow + mWide);
    }

    // The last bar counts least. Nothing when a bar is too thin or too wide to be one: without it the others would
    // stand for another value.
    std::optional<RowReading> Read(size_t fewestSpaces) const {
        constexpr float kNarrowest = 0.25f, kWidest = 3;  // of the spaces
        constexpr int kNoNarrowBar = 11;
        constexpr double kSpreadOfSpaces = 0.5;
        const bool isWhole = !mRuns.empty() && mRuns.front().colour == 0 && mRuns.back().colour == 0;
        if (!isWhole || mSpaces.size() < fewestSpaces || !AreEquallyWide(mSpaces, kSpreadOfSpaces)) return {};
        std::vector<int> scores;
        RowReading reading;
        int bar = 0;
        for (int i = static_cast<int>(mRuns.size()) - 2; i >= 1; --i) {
            const int width = mRuns[i].length;
            if (mRuns[i].colour == 0) {
                scores.push_back(ScoreWidth(width, mSpace));
                continue;
            }
            if (width <= kNarrowest * mSpace || width >= kWidest * mSpace) return {};
            const int narrowScore = ScoreWidth(width, mNarrow), wideScore = ScoreWidth(width, mWide);
            const bool isNarrow = width <= mThreshold && !(narrowScore < kNoNarrowBar && wideScore > narrowScore);
            scores.push_back(isNarrow ? narrowScore : wideScore);
            reading.value += 1 << (isNarrow ? bar : bar + 1);
            ++bar;
        }
        reading.score = AggregateRowScore(scores);
        return reading;
    }

private:
    const std::vector<SegmentInfo>& mRuns;
    std::vector<int> mSpaces;  // between the bars
    float mSpace = 0, mNarrow = 0, mWide = 0, mThreshold = 0;
};

// Bars from the last to the first.
std::vector<int> BarsOf(int value) {
    std::vector<int> bars;
    while (value > 0) {
        const bool isWide = value % 2 == 0;
        bars.push_back(isWide ? kWide : kNarrow);
        value = (value - (isWide ? 2 : 1)) / 2;
    }
    return bars;
}

int ValueFromOtherEnd(const std::vector<int>& bars) {
    int value = 0, bar = 0;
    for (auto width = bars.rbegin(); width != bars.rend(); ++width, ++bar)
        value += 1 << (*width == kWide ? bar + 1 : bar);
    return value;
}

class LVXPharmaCodeDecoder final : public LVXOnedDecoderBase {
public:
    LVXPharmaCodeDecoder(LVX_CodeArea* codeArea, bool readsShort)
        : LVXOnedDecoderBase(codeArea), readsShort(readsShort) {}

    OVRef<matrixcore::Result> DecodePass(bool reverse, bool) override {
        mBarcodeFormat = BF_PHARMACODE_ONE_TRACK;
        if (!LooksTall()) return {};
        BuildRows(reverse);
        MeasureWidthSamples(true, &mWidthFlags, false, nullptr, false);
        if (HasTooManyModules()) return {};
        const std::optional<RowReading> reading = Vote();
        if (!reading) return {};
        const std::vector<int> bars = BarsOf(reading->value);
        OVRef<matrixcore::Result> result = MakeResult(reading->value, bars, reading->score, reverse);
        result->setAttachedObjects({MakeResult(ValueFromOtherEnd(bars), bars, reading->score, reverse)});
        return result;
    }

private:
    bool LooksTall() const {
        constexpr int kMostWidths = 4;  // of the height
        return mBinaryImage->GetCols() / mBinaryImage->GetRows() < kMostWidths;
    }
    // Sixteen wide bars have 78. The picture has margins, which don't count.
    bool HasTooManyModules() const {
        constexpr float kMostModules = 80;
        const float module = mCodeArea->moduleSize > 0 ? mCodeArea->moduleSize : MeanSample(*this, kNarrowBars);
        return !(module > 0) || MeanEdgeLength(0, 2) / module > kMostModules;
    }
    int MeanEdgeLength(int a, int b) const {
        const OVQuadEdges& edges = mCodeArea->GetEdges();
        return MathUtils::round(edges[a].GetRealLength() + edges[b].GetRealLength()) / 2;
    }

    void BuildRows(bool reverse) {
        constexpr size_t kMostRows = 10;
        PlanScanRows();
        std::vector<int> rows = mSortedRowPositions;
        if (reverse) std::reverse(rows.begin(), rows.end());
        const size_t first = rows.size() > kMostRows ? (rows.size() - kMostRows) / 2 : 0;
        mScanRows.clear();
        for (size_t i = first; i < std::min(rows.size(), first + kMostRows); ++i) {
            mScanRows.push_back(MakeRowDecoderAlongLine(this, rows[i], reverse));
        }
        mRows = mRowsByPosition = mScanRows;
    }

    std::optional<RowReading> Vote() const {
        constexpr size_t kMostRuns = 40, kFewestSpaces = 4;
        constexpr int kLeastRows = 5, kLossOfValue = 2;
        struct Votes {
            int rows = 0, scores = 0;
        };
        std::map<int, Votes> votes;
        for (const OVRef<LVXOnedRowDecoder>& row : mScanRows) {
            if (row->mElements.size() > kMostRuns) continue;
            const std::optional<RowReading> reading =
                RowWidths(*this, row->mElements).Read(readsShort ? 1 : kFewestSpaces);
            if (!reading) continue;
            ++votes[reading->value].rows;
            votes[reading->value].scores += reading->score;
        }
        const auto winner =
            std::find_if(votes.begin(), votes.end(), [](const auto& entry) { return entry.second.rows >= kLeastRows; });
        if (winner == votes.end() || winner->first == 0) return {};
        return RowReading{winner->first,
                          winner->second.scores / winner->second.rows - kLossOfValue * static_cast<int>(votes.size())};
    }

    // The zone's first edge may run against the reading.
    OVQuadPoints GetCorners(bool reverse) const {
        const int zoneAngle = mCodeArea->GetAngle();
        return InReadingOrder(mCodeArea->GetVertices(), zoneAngle != INT_MIN && zoneAngle != GetScanAngle(reverse));
    }

    OVRef<matrixcore::Result> MakeResult(int value, const std::vector<int>& bars, int confidence, bool reverse) {
        const std::string text = std::to_string(value);
        OVRef<OVArray<unsigned char>> bytes;
        StringToByteArray(text, bytes);
        auto result = MakeOVRefOfObject<matrixcore::Result>(
            text, std::move(bytes), MakeOVRefOfObject<OVArray<unsigned char>>(0), ToResultPoints(GetCorners(reverse)),
            BF_PHARMACODE_ONE_TRACK, MathUtils::round(mCodeArea->moduleSize), MeanEdgeLength(0, 2),
            MeanEdgeLength(1, 3), GetScanAngle(reverse));
        result->setConfidence(confidence);
        result->setModuleWidths(bars);
        std::vector<int> elements;  // as they are printed
        for (auto bar = bars.rbegin(); bar != bars.rend(); ++bar) {
            if (!elements.empty()) elements.push_back(kGap);
            elements.push_back(*bar);
        }
        result->setModuleMatrix(WidthsToBitMatrix(elements));
        return result;
    }

    const bool readsShort;
};

}  // namespace

bool ReadsShortPharmacodes(uint64_t wantedFormats) {
    constexpr uint64_t kOtherBars = kPlainLinearFormats | BF_GS1_DATABAR | BF_TELEPEN | BF_TELEPEN_NUMERIC;
    return (wantedFormats & BF_PHARMACODE_ONE_TRACK) && !(wantedFormats & kOtherBars);
}

OVRef<matrixcore::Result> DecodeOneTrackPharmacode(LVX_CodeArea& codeArea, const OVRef<OVMatrix>& binaryImage,
                                                   DecodeHints& hints, bool isPageUpsideDown, bool readsShort) {
    if (!binaryImage || binaryImage->empty() || !(hints.formats & BF_PHARMACODE_ONE_TRACK) || hints.skip) return {};
    LVXPharmaCodeDecoder decoder(&codeArea, readsShort);
    decoder.mBinaryImage = binaryImage;
    decoder.mHints = &hints;
    return decoder.DecodePass(isPageUpsideDown, false);
}

}  // namespace orvane::lvx
