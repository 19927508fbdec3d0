/*
 * Scales a symbol's score by the decoder's confidence factor and, for small modules, first shrinks
 * that factor according to the module size measured on the rows. Sure formats, symbols without an
 * area and areas with clear modules skip the measurement.
 */
#include "oned/characters/score_adjustment.h"

#include <algorithm>
#include <numeric>

#include "oned/oned_decoder_base.h"
#include "platform/base/ovlog.h"

namespace orvane::lvx {
namespace {

// Pixels, by the rows that hold the whole symbol; the measured widths when there is no such row.
float MeasureModuleSize(const LVXOnedDecoderBase& decoder, const std::vector<int>& moduleCounts) {
    const int64_t symbolModules = std::accumulate(moduleCounts.begin(), moduleCounts.end(), int64_t(0));
    int64_t modules = 0, pixels = 0;
    for (size_t i = 0; i < decoder.mRows.size(); ++i) {
        const LVXOnedRowDecoder& row = *decoder.mRows[i];
        if (!row.mStartConfirmed || !row.mStopConfirmed || row.mSpanLast < row.mSpanFirst) continue;
        const SegmentInfo &first = row.mElements[row.mSpanFirst], &last = row.mElements[row.mSpanLast];
        // Every complete row adds the whole symbol once, so the result is a mean over rows: 95
        // modules seen as 140 and 145 pixels give 285 / 190 = 1.5. The logged length and module
        // total are these running sums.
        modules += symbolModules;
        pixels += last.startOffset + last.length - first.startOffset;
        OVLog& log = OVLog::m_instance;
        log.WriteTextLog(9, "rowId :%d", static_cast<int>(i));
        log.WriteTextLog(9, "length :%d", static_cast<int>(pixels));
        log.WriteTextLog(9, "totalModule :%d", static_cast<int>(modules));
    }
    return modules > 0 ? static_cast<float>(pixels) / modules : decoder.GetAverageWidthSample(-1);
}

}  // namespace

void AdjustPatternScore(LVXOnedDecoderBase& decoder, int& score, const std::vector<int>& moduleCounts) {
    constexpr float kClearModule = 2.0f, kSmallModule = 4.0f;
    constexpr int kDoubtfulScore = 60;
    constexpr uint64_t kSureAtAnySize = BF_CODE_128 | BF_GS1_DATABAR;
    OVLog& log = OVLog::m_instance;
    const LVX_CodeArea* area = decoder.mSource.area;
    // A reference: what is changed here stays in the decoder after the call. On a deblurred area
    // it can't raise a score, being capped at 1.
    float& factor = decoder.mConfidenceFactor;
    const auto applyFactor = [&] { score = static_cast<int>(std::min(score * factor, 100.0f)); };
    if (area && area->deblurredArea) factor = std::min(factor, 1.0f);

    log.WriteTextLog(9, "adjust score :%d", score);
    // A missing area leaves here, which is why the steps below need no area.
    if ((decoder.mBarcodeFormat & kSureAtAnySize) || !area || area->moduleSize >= kClearModule) {
        log.WriteTextLog(9, "return");
        applyFactor();
        return;
    }
    const float moduleSize = MeasureModuleSize(decoder, moduleCounts);
    // 1.5 pixels give 0.75 and 4 pixels give 1; above 4 the factor would grow.
    const float proportion = (moduleSize + 6.0f) / 10.0f;
    log.WriteTextLog(9, "moduleSize :%f", moduleSize);
    log.WriteTextLog(9, "propotionMS :%f", proportion);
    factor *= proportion;
    log.WriteTextLog(9, "minScoreProportion :%f", factor);
    applyFactor();
    // The reductions add up. With a factor of 1 before, a score of 70 and modules of 1.5 pixels,
    // the score falls to 52, here to 39, and by the last applyFactor to 29.
    if (score < kDoubtfulScore && moduleSize < kSmallModule) {
        score = static_cast<int>(score * proportion);
        log.WriteTextLog(9, "score : %f", static_cast<double>(score));
    }
    applyFactor();
    log.WriteTextLog(9, "finalScore :%d", score);
}

}  // namespace orvane::lvx
