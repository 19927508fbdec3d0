#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdlib>

#include "deblur/bars/character_layout.h"
#include "deblur/bars/oned_debluring.h"
#include "deblur/eanupc/eanupc_driver.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {

// 1 forward, -1 reversed, 0 undecided: what earlier reads of the zone say.
int OneD_Debluring::DirectionFromVotes() {
    if (!m_decodeContext) return 0;
    const bool isCode128 = m_targetFormat == BF_CODE_128;
    if (!isCode128 && m_targetFormat != BF_CODE_93 && m_targetFormat != BF_CODE_39) return 0;
    const int leastVotes = isCode128 ? INT_MIN : 21;
    for (const FormatDecodeStat& vote : *m_decodeContext) {
        const int forward = vote.confidences[0], reversed = vote.confidences[1];
        if (vote.format != m_targetFormat || std::max(forward, reversed) < leastVotes) continue;
        if (!isCode128) m_method3Done = false;
        return (forward > reversed) - (forward < reversed);
    }
    return 0;
}

namespace {

constexpr int kCode39Ends[2][9] = {{1, 3, 1, 1, 3, 1, 3, 1, 1}, {1, 1, 3, 1, 3, 1, 1, 3, 1}};  // forward, reversed

int ScoreCode39End(const std::vector<OneDDeblurElement>& elements, int first, int step, const int (&pattern)[9]) {
    int score = 100;
    for (int k = 0; k < 9; ++k) score -= elements[first + k * step].baseModuleCount != pattern[k] ? 10 : 0;
    return score > 70 ? score : 0;
}

// DataBar codes: 21 elements of 49 modules each, and the outer guards.
double DataBarModuleWidth(const std::vector<OneDDeblurElement>& elements) {
    const int records = static_cast<int>(elements.size());
    if (records < 10) return -1;
    const int blocks = records < 21 ? 1 : (records - 2) / 21;
    const int modules = std::abs(21 * blocks - records) <= 5 ? 49 * blocks + 2 : 49 * blocks - 15;
    return (elements[records - 2].end - elements[0].start) / static_cast<double>(modules);
}

}  // namespace

// Both ends hold the same character.
int OneD_Debluring::DetectCode39Direction() const {
    if (m_targetFormat != BF_CODE_39 || m_elements.size() < 20) return 0;
    const int last = LastElement();
    const auto score = [&](const int(&atStart)[9], const int(&fromEnd)[9]) {
        return (ScoreCode39End(m_elements, 0, 1, atStart) + ScoreCode39End(m_elements, last, -1, fromEnd)) / 2;
    };
    const int forward = score(kCode39Ends[0], kCode39Ends[1]), reversed = score(kCode39Ends[1], kCode39Ends[0]);
    if (forward > 70) return 1;
    return (forward > reversed) - (forward < reversed);
}

// The guard behind the digits has six elements of one module, the one before them three.
int OneD_Debluring::DetectUpcEDirection() const {
    constexpr int kEndGuard = 6;
    if (LastElement() != kUpcEElements - 1) return 0;
    const int first = SpanOf(0, kEndGuard - 1), last = SpanOf(kUpcEElements - kEndGuard, kUpcEElements - 1);
    return (first > last) - (first < last);
}

bool OneD_Debluring::EstimateFormatWidths(FormatWidths& widths) {
    widths.module =
        m_formatMethod == kStartStop ? EstimateModuleWidthFromStartStop() : EstimateModuleWidth(m_elements, -1, -1);
    EstimateGuardModuleWidths(widths.guards);
    return widths.module > 0;
}

void OneD_Debluring::RefineModuleWidth(FormatWidths& widths) const {
    if (m_formatMethod != kNarrowWidths) return;
    const float narrow = EstimateNarrowWidthByHistogram(static_cast<float>(widths.module));
    if (narrow > 0) widths.module = narrow;
}

bool OneD_Debluring::MeasureFormatWidths(bool isDataBar, FormatWidths& widths) {
    FindAllElementExtrema(m_elements);
    if (m_estimateMode == kEan13) {
        widths.module = SpanOf(0, LastElement()) / 95.0;
    } else if (isDataBar) {
        widths.module = DataBarModuleWidth(m_elements);
    } else {
        EstimateFormatWidths(widths);
    }
    if (widths.module <= 0) return false;
    RefineModuleWidth(widths);
    if (m_formatMethod == kStartStop) m_method3Done = true;
    if (m_estimateMode == kEan13) return true;

    const size_t count = m_elements.size();
    TrimAtWideElement(static_cast<float>(widths.module));
    if (m_elements.size() == count) return true;
    TrimAtWideElement(static_cast<float>(widths.module));
    if (m_elements.size() < 2) return false;
    const FormatMethod method = m_formatMethod;
    if (method == kDelayedStartStop) m_formatMethod = kStartStop;
    const bool isMeasured = EstimateFormatWidths(widths);
    m_formatMethod = method;
    if (isMeasured) RefineModuleWidth(widths);
    return isMeasured;
}

// In EAN/UPC codes whose guards differ, the width runs from guard to guard.
void OneD_Debluring::SetModuleWidths(const FormatWidths& widths) {
    const auto [left, middle, right] = widths.guards;
    const int count = static_cast<int>(m_elements.size());
    for (OneDDeblurElement& element : m_elements) element.moduleWidthAt = widths.module;
    if (left <= 0 || std::abs(left - right) <= 0.1f * std::min(left, right)) return;

    const auto middleOf = [this](int first, int last) { return (m_elements[first].start + m_elements[last].end) / 2; };
    int atLeft = 0, atMiddle = 0, atRight = 0;
    if (m_targetFormat == BF_UPC_E ? count > 32 : count > 58) {
        atLeft = middleOf(0, 2);
        atMiddle = m_targetFormat == BF_UPC_E ? middleOf(0, 32) : middleOf(27, 31);
        atRight = m_targetFormat == BF_UPC_E ? middleOf(30, 32) : middleOf(56, 58);
    }
    float leftSlope = 0, rightSlope = 0;
    if (atLeft != 0 && atMiddle > atLeft && atRight > atMiddle) {
        leftSlope = (middle - left) / (atMiddle - atLeft);
        rightSlope = (right - middle) / (atRight - atMiddle);
    }
    for (int i = 0; i < count; ++i) {
        const int centre = (m_elements[i].start + m_elements[i].end) / 2;
        m_elements[i].moduleWidthAt =
            i < 30 ? (centre - atLeft) * leftSlope + left : (centre - atMiddle) * rightSlope + middle;
    }
}

void OneD_Debluring::ResetCounts() {
    for (OneDDeblurElement& element : m_elements) {
        element.chosenModuleCount = element.altModuleCount = 0;
        element.chosenWidth = element.altWidth = 0;
        if (!element.splitFromWide) element.baseModuleCount = 0;
        element.locked = false;  // counts are fixed for one pass
        element.positionChanged = true;
    }
    if (m_formatMethod != kSinglePass && m_formatMethod != kStartStop && m_formatMethod != kDelayedStartStop)
        m_barWidthDeficit = 0;
}

void OneD_Debluring::CorrectCountsByMethod() {
    if (m_formatMethod == kDelayedStartStop) {  // the grey levels have their say from the second pass on
        m_formatMethod = kStartStop;
        return;
    }
    if (m_formatMethod == kStartStop && m_targetFormat == kEan13Formats && m_estimateMode != kEan13) {
        LockDecodableCharacters(m_targetFormat);
    }
    CorrectCountsByGreyLevel();
    PromoteWideTwoModuleBars();
}

void OneD_Debluring::CorrectCountsByFormat() {
    if (m_targetFormat == 0) {
        EstimateBarWidthDeficit();
        AssignModuleCounts(m_twoWidthMode);
        return;
    }
    if (m_direction == 0 && m_formatMethod == kSinglePass) m_direction = DetectCode39Direction();
    ApplyStartStopPatterns();
    RefitAroundLockedCharacters();
}

// Every element takes its count; one whose width lies between two counts gets the other as its alternative.
void OneD_Debluring::AdoptCounts() {
    for (int i = 0; i < static_cast<int>(m_elements.size()); ++i) {
        OneDDeblurElement& element = m_elements[i];
        element.chosenModuleCount = element.baseModuleCount;
        element.chosenWidth = CorrectedWidth(i);
    }
    if (m_targetFormat == BF_CODE_128) {
        LockDecodableCharacters(BF_CODE_128);
        return;
    }
    for (int i = 0; i < static_cast<int>(m_elements.size()); ++i) {
        OneDDeblurElement& element = m_elements[i];
        if (element.characterLocked || element.locked) continue;
        element.altModuleCount = 0;
        element.altWidth = 0;
        const double excess = element.chosenWidth - element.baseModuleCount * element.moduleWidthAt;
        if (m_twoWidthMode || std::abs(excess) <= 0.4 * element.moduleWidthAt) continue;
        const int other = element.baseModuleCount + (excess > 0 ? 1 : -1);
        if (other < 1 || other > m_maxBarModules) continue;
        element.altModuleCount = other;
        element.altWidth = element.Width();
    }
}

void OneD_Debluring::CountModules(const FormatWidths& widths) {
    constexpr int kMostPasses = 4;
    for (int pass = 0; pass < kMostPasses; ++pass) {
        SetModuleWidths(widths);
        ResetCounts();
        AssignModuleCounts(m_twoWidthMode);
        if (pass == 0 && !m_twoWidthMode) {
            m_twoWidthMode = LooksTwoWidth(false);
            if (m_twoWidthMode) AssignModuleCounts(true);
        }
        if (m_formatMethod == kGreyClusters) {
            AssignCountsByGreyClusters();
            ApplyStartStopPatterns();
            return;
        }
        CorrectCountsByMethod();
        CorrectCountsByFormat();
        AdoptCounts();
        if (m_formatMethod == kSinglePass) return;

        ShiftPositionsByContrast();
        BalanceAdjacentPositions();
        RepairModuleCounts();
        if (m_twoWidthMode) return;
        m_twoWidthMode = LooksTwoWidth(true);
        if (!m_twoWidthMode) return;
    }
}

void OneD_Debluring::RepairCharacters() {
    const int records = static_cast<int>(m_elements.size());
    const bool isEan = m_targetFormat == kEan13Formats;
    int characters = 0;
    switch (m_targetFormat) {
        case BF_CODE_39:
            characters = (records + 1) / 10 - 2;
            break;
        case BF_CODE_128:
            characters = records / 6 - 2;
            break;
        case BF_CODE_93:
            characters = records / 6 - 1;
            break;
        case BF_UPC_E:
            characters = kUpcECharacters;
            break;
        case kEan13Formats:
            characters = kEan13Characters;
            break;
    }
    if (!isEan && m_direction == 0) return;
    const bool usesEdgeWidth = isEan && (m_formatMethod == kSinglePass || m_formatMethod == kGreyClusters);
    bool hasChanged = false;
    for (int c = 0; c < characters; ++c) hasChanged = RepairCharacter(c, usesEdgeWidth) || hasChanged;
    if (hasChanged) isEan ? LockEanCharacters() : LockDecodableCharacters(m_targetFormat);
}

namespace {

// Codes of two widths may have wide elements of two modules. The decoders know them by three, and no code of many
// widths does without counts above two.
bool WidenTwos(DeblurredWidths& widths) {
    constexpr double kLeastShareOfTwos = 0.25;
    std::vector<int*> counts;
    for (ModuleCountEntry& entry : widths.entries) {
        if (entry.groupIndex < 0) counts.push_back(&entry.moduleCount);
    }
    for (CandidateGroup& group : widths.groups) {
        for (int c = 0; c < group.candidateCount; ++c) {
            for (int& count : group.candidates[c].moduleCounts) counts.push_back(&count);
        }
    }
    const auto twos = std::count_if(counts.begin(), counts.end(), [](const int* count) { return *count == 2; });
    const bool hasOthers = std::any_of(counts.begin(), counts.end(), [](const int* count) { return *count > 2; });
    if (hasOthers || twos <= kLeastShareOfTwos * counts.size()) return false;
    for (int* count : counts) *count = *count == 2 ? 3 : *count;
    return true;
}

}  // namespace

DeblurredWidths OneD_Debluring::DeblurOnedByFormat(const DeblurPlan& plan) {
    if (!m_curImage) return {};
    m_formatMethod = plan.method;
    m_targetFormat = plan.format;
    m_direction = 0;
    m_twoWidthMode = false;
    if (plan.wantedFormats & BF_GS1_DATABAR) m_maxBarModules = m_maxSpaceModules = 9;
    if (plan.hypothesis) return ReadEanUpcHypothesis(*this, *plan.hypothesis);
    if (m_targetFormat != 0) {
        m_direction = DirectionFromVotes();
        if (m_targetFormat == BF_CODE_128) m_maxBarModules = m_maxSpaceModules = 4;
        if (m_targetFormat == BF_CODE_93 && m_direction == 0) return {};
    }
    if (m_elements.size() < 2) return {};

    FormatWidths moduleWidths;
    if (!MeasureFormatWidths(plan.wantedFormats == BF_GS1_DATABAR, moduleWidths)) return {};
    SetModuleWidths(moduleWidths);
    if (m_targetFormat == BF_UPC_E) m_direction = DetectUpcEDirection();
    if (m_targetFormat == 0) WidenThinElements();
    m_twoWidthMode = m_targetFormat == BF_CODE_39 || m_targetFormat == BF_ITF;
    CountModules(moduleWidths);
    RepairCharacters();
    if (!m_twoWidthMode && m_formatMethod != kSinglePass && m_direction != 0) PromoteFlatTwoModuleBars();

    DeblurredWidths widths;
    BuildCandidateGroups(widths.entries, widths.groups);
    if (m_targetFormat == 0 && !m_twoWidthMode) m_twoWidthMode = WidenTwos(widths);
    for (int i = 0; i <= LastElement(); ++i) {
        const OneDDeblurElement& element = m_elements[i];
        widths.elements.push_back({element.chosenModuleCount, element.altModuleCount,
                                   static_cast<float>(element.startPos), static_cast<float>(element.endPos)});
    }
    widths.isTwoWidth = m_twoWidthMode;
    widths.moduleSize = MathUtils::round(static_cast<float>(moduleWidths.module / m_curScale));
    widths.format = m_targetFormat;
    widths.direction = m_targetFormat != 0 ? m_direction : 0;
    return widths;
}

}  // namespace orvane::lvx
