#include "oned/results/result_assembly.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "oned/characters/score_adjustment.h"
#include "oned/oned_decoder.h"
#include "oned/results/result_corners.h"
#include "oned/sequence/unit_sequence.h"
#include "platform/base/mathutils.h"
#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

uint64_t FormatOfText(const LVXOnedDecoderBase& decoder, const SequenceText& text) {
    const uint64_t format = text.format;
    if (format == BF_CODE_39 && decoder.mExtendedCode39) return BF_CODE_39_EXTENDED;
    if (format == kCode39Formats) {
        const bool isExtendedWanted = !decoder.mHints || (decoder.mHints->formats & BF_CODE_39_EXTENDED);
        return isExtendedWanted ? BF_CODE_39_EXTENDED : BF_CODE_39;
    }
    if (format == kAddOnFormats) return text.text.size() == 2 ? BF_TWO_DIGIT_ADD_ON : BF_FIVE_DIGIT_ADD_ON;
    return format;
}

}  // namespace

bool ReadSequence(LVXOnedDecoderBase& decoder, const LVXOnedDecoderBase::Edges& edges,
                  const LVXOnedDecoderBase::Elements& elements, bool forceWidthCheck, SequenceText& out) {
    constexpr size_t kMostAmbiguities = 5;  // of a stacked code
    RefreshPatternCharacters(decoder);
    if (!decoder.mFragmentDecoder || !decoder.mFragmentDecoder->HasStartAndStop(&decoder)) return false;
    int maxCandidates = 0;
    LVXOnedDecoderBase::Ambiguities ambiguities;
    std::vector<int> scratch;
    decoder.CollectUnitPatterns(maxCandidates, ambiguities, scratch);
    if (ambiguities.size() > kMostAmbiguities && (decoder.mBarcodeFormat & BF_GS1_DATABAR_EXPANDED_STACKED)) {
        return false;
    }
    if (!decoder.DecodeAmbiguousCharacters(ambiguities, maxCandidates, edges, elements, forceWidthCheck, out)) {
        return false;
    }
    out.format = FormatOfText(decoder, out);
    return true;
}

namespace {

OVRef<OVArray<unsigned char>> MakeRawBytes(const SequenceText& text) {
    constexpr uint64_t kTextIsRaw = BF_CODABAR | BF_INDUSTRIAL_25 | BF_ITF | BF_GS1_DATABAR;
    OVRef<OVArray<unsigned char>> bytes;
    StringToByteArray(text.format & kTextIsRaw ? text.text : text.rawText, bytes);
    return bytes;
}

// Industrial 2 of 5 has its modules in the bars, with a thin space behind each.
std::vector<int> CountsOfMatrix(uint64_t format, const std::vector<int>& moduleCounts) {
    if (format != BF_INDUSTRIAL_25) return moduleCounts;
    std::vector<int> bars;
    for (size_t i = 0; i < moduleCounts.size(); i += 2) bars.push_back(moduleCounts[i]);
    return bars;
}

}  // namespace

OVRef<matrixcore::Result> MakeLinearResult(LVXOnedDecoderBase& decoder, const SequenceText& text,
                                           const LinearResultShape& shape) {
    constexpr uint64_t kWithEndCharacters = BF_CODE_39 | BF_CODE_93 | BF_CODABAR | BF_CODE_39_EXTENDED;
    constexpr size_t kLeastUnits = 4;
    auto result = MakeOVRefOfObject<matrixcore::Result>(text.text, MakeRawBytes(text),
                                                        MakeOVRefOfObject<OVArray<unsigned char>>(0), shape.corners,
                                                        text.format, shape.size);
    if (decoder.mHasCustomPatterns) result->format = BF_NONSTANDARD_BARCODE;
    result->decoderFlag = text.flag;
    result->setModuleMatrix(decoder.WidthsToBitMatrix(CountsOfMatrix(text.format, text.moduleCounts)));
    result->setModuleWidths(text.moduleCounts);
    std::copy(text.checkCharacters.begin(), text.checkCharacters.end(), result->checkChars);
    const std::vector<int>& sequence = decoder.mUnitSequence;
    if (sequence.size() >= kLeastUnits) {
        const bool hasEndCharacters = (text.format & kWithEndCharacters) != 0;
        const auto characterOf = [&](int unit) { return decoder.mUnits[unit].mCandidates[0].mText[0]; };
        result->startChar = hasEndCharacters ? characterOf(sequence.front()) : 0;
        result->stopChar = hasEndCharacters ? characterOf(sequence.back()) : 0;
    }
    return result;
}

OVRef<matrixcore::Result> MakeScanLineResult(LVXOnedDecoderBase& decoder, const SequenceText& text, int lineLength,
                                             const OnedScanRange& range) {
    constexpr uint64_t kScoredByText = BF_CODE_128 | kEanUpcFormats;
    constexpr float kMostConfidence = 100;
    const LVX_CodeArea* area = decoder.mSource.area;
    const LinearResultShape shape{{}, {area ? MathUtils::round(area->moduleSize) : 1, lineLength, lineLength}};
    OVRef<matrixcore::Result> result = MakeLinearResult(decoder, text, shape);
    const float factor = text.format & kScoredByText ? 1 : decoder.mConfidenceFactor;
    result->setConfidence(static_cast<int>(std::min(text.score * factor, kMostConfidence)));
    result->rowRange[0] = range.first;
    result->rowRange[1] = range.last;
    return result;
}

void SetGuardRanges(const LVXOnedDecoderBase& decoder, matrixcore::Result& result) {
    constexpr size_t kLeastUnits = 4;
    const std::vector<int>& sequence = decoder.mUnitSequence;
    if (sequence.size() < kLeastUnits || !(decoder.mBarcodeFormat & kEanUpcFormats)) return;
    const auto set = [&](int unitIndex, int place) {
        const OnedUnit& unit = decoder.mUnits[unitIndex];
        result.patternRanges[2 * place] = static_cast<float>(unit.mFirstElement) / kFineRowLength;
        result.patternRanges[2 * place + 1] = static_cast<float>(unit.mLastElement) / kFineRowLength;
    };
    set(sequence.front(), 0);
    for (int unit : sequence) {
        if (decoder.mUnits[unit].mKind == OUK_MIDDLE_GUARD) set(unit, 1);
    }
    set(sequence.back(), 2);
}

std::vector<OVRef<matrixcore::ResultPoint>> ToResultPoints(const OVQuadPoints& corners) {
    std::vector<OVRef<matrixcore::ResultPoint>> points;
    for (const OVPoint_<int>& corner : corners) {
        points.push_back(MakeOVRefOfObject<matrixcore::ResultPoint>(std::max(corner.x, 0), std::max(corner.y, 0)));
    }
    return points;
}

namespace {

// Many rows that don't reach the stop pattern speak against the text.
void LessenForMissingStops(const LVXOnedDecoderBase::Rows& rows, int& score) {
    constexpr double kManyRows = 0.6;
    constexpr int kLoss = 5;
    const auto withoutStop =
        std::count_if(rows.begin(), rows.end(), [](const OVRef<LVXOnedRowDecoder>& row) { return row->mStopUnit < 0; });
    if (withoutStop >= kManyRows * rows.size()) score -= kLoss;
}

int FindModuleSize(const LVXOnedDecoderBase& decoder, int width, const std::vector<int>& moduleCounts) {
    // The samples of these also come from what stands beside the code, or from spaces of any width.
    constexpr uint64_t kMeasuredWhole = kEanUpcFormats | BF_INDUSTRIAL_25;
    const int modules = std::accumulate(moduleCounts.begin(), moduleCounts.end(), 0);
    if ((decoder.mBarcodeFormat & kMeasuredWhole) && modules > 0) {
        return MathUtils::round(static_cast<float>(width) / static_cast<float>(modules));
    }
    constexpr uint64_t kWithoutModuleSample = BF_MSI_CODE | BF_GS1_DATABAR;
    const int measured =
        decoder.mBarcodeFormat & kWithoutModuleSample ? 0 : MathUtils::round(decoder.GetAverageWidthSample(0));
    return measured != 0 ? measured : MathUtils::round(decoder.mSource.area ? decoder.mSource.area->moduleSize : 0.0f);
}

}  // namespace

namespace {

bool IsInside(const OVQuadPoints& corners, const OVMatrix& image) {
    return std::all_of(corners.begin(), corners.end(), [&image](const OVPoint_<int>& corner) {
        return corner.x >= 0 && corner.x <= image.GetCols() && corner.y >= 0 && corner.y <= image.GetRows();
    });
}

}  // namespace

OVQuadPoints LocateCornersInImage(LVXOnedDecoderBase& decoder, int elementCount, bool reversed, bool refine) {
    OVQuadPoints corners{};
    if (decoder.mBarcodeFormat == BF_GS1_DATABAR_LIMITED) {
        decoder.LocateCornersByProbeLines(corners, reversed, refine);
    } else {
        decoder.LocateResultCorners(corners, elementCount, reversed, refine);
    }
    const bool isLost = decoder.mSource.area && !IsInside(corners, *decoder.mSource.image);
    return isLost ? InReadingOrder(decoder.mSource.area->GetVertices(), reversed) : corners;
}

OVRef<matrixcore::Result> LVXOnedDecoder::DecodeRowPatterns(bool reverse) {
    constexpr char kGroupSeparator = 0x1D;
    if (!IsUnitSequencePlausible() && !mNoStartStop) return {};
    SequenceText text;
    if (!ReadSequence(*this, {}, {}, false, text)) return {};
    LessenForMissingStops(mRows, text.score);

    const OVQuadPoints corners =
        LocateCornersInImage(*this, static_cast<int>(text.moduleCounts.size()), reverse, text.flag);
    const auto meanLength = [&corners](int a, int b, int c, int d) {
        return static_cast<int>((corners[a].DistanceTo(corners[b]) + corners[c].DistanceTo(corners[d])) * 0.5f);
    };
    LinearResultShape shape{ToResultPoints(corners),
                            {0, meanLength(0, 1, 2, 3), meanLength(0, 3, 1, 2), GetScanAngle(reverse)}};
    shape.size.moduleSize = FindModuleSize(*this, shape.size.width, text.moduleCounts);

    OVRef<matrixcore::Result> result = MakeLinearResult(*this, text, shape);
    std::erase(result->text, kGroupSeparator);  // the raw bytes keep it
    AdjustPatternScore(*this, text.score, text.moduleCounts);
    result->setConfidence(text.score);
    result->setMirrored(reverse);
    SetGuardRanges(*this, *result);
    return result;
}

}  // namespace orvane::lvx
