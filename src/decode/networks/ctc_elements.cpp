/*
 * Turns the scores that a network gives each frame into widths of bars and spaces, and mends
 * widths that can't be right. DecodeCTCBestPath has to run first on a head: it leaves
 * probabilities in the head's values, and AlignEanUpcElements reads them again to weigh width
 * labels against the blank one. The alignment changes the two element lists in place until their
 * counts fit. The width repairs work on one list in which bars and spaces alternate, and find
 * characters by fixed offsets, so a missing or surplus element has to be dealt with before them.
 */
#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "decode/networks/ctc_decoding.h"
#include "oned/characters/fragment_code128.h"
#include "oned/characters/fragment_ean_upc.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

constexpr float kCertain = 10;
// HeadAlignment uses a width as the label's index, so label n must stand for width n and a head
// needs at least five labels.
constexpr int kMostWidth = 4;
constexpr size_t kBarsOfEan13 = 30, kSpacesOfEan13 = 29;

// A single NaN or infinity would spread over its whole row in SoftmaxRows, so it rejects the head.
bool IsSound(const OV_CTCModel::Head& head, size_t widthCount) {
    return head.frames > 0 && head.labels == static_cast<int>(widthCount) + 1 &&
           head.values.size() == static_cast<size_t>(head.frames) * head.labels &&
           std::all_of(head.values.begin(), head.values.end(), [](float value) { return std::isfinite(value); });
}

void SoftmaxRows(OV_CTCModel::Head& head) {
    for (int frame = 0; frame < head.frames; ++frame) {
        const auto begin = head.values.begin() + static_cast<std::ptrdiff_t>(frame) * head.labels;
        const auto end = begin + head.labels;
        // With the largest value taken off, no exponent is above 0, so nothing overflows, and the
        // sum is at least 1. Values 2, 1, 0 become 1, 0.37, 0.14 and then 0.67, 0.24, 0.09.
        const float largest = *std::max_element(begin, end);
        std::transform(begin, end, begin, [largest](float value) { return std::exp(value - largest); });
        const float sum = std::accumulate(begin, end, 0.0f);
        std::transform(begin, end, begin, [sum](float value) { return value / sum; });
    }
}

// Puts the second likeliest width into the element of a character where that gives the right sum and a known pattern,
// and costs least.
template <class IsPattern>
bool RepairCharacter(CTCElements& elements, size_t first, int count, int modules, const IsPattern& isPattern) {
    int widths[6] = {}, sum = 0;
    for (int i = 0; i < count; ++i) sum += widths[i] = elements[first + i].width;
    // One element has to account for the whole excess. Widths 2 1 2 2 2 3 make 12 modules where 11
    // are due, so only an element whose second width is one module smaller qualifies.
    const int excess = sum - modules;
    if (excess == 0) return false;
    int best = -1, leastCost = 0;
    for (int i = 0; i < count; ++i) {
        const CTCElement& element = elements[first + i];
        // Without a second width there is nothing to swap in; elements added by InsertMissed are
        // passed over here too.
        if (element.secondWidth == 0 || element.width - element.secondWidth != excess) continue;
        widths[i] = element.secondWidth;
        const bool isKnown = isPattern(widths);
        widths[i] = element.width;
        // Costs are whole tenths, and of equal costs the earlier element stays.
        const int cost = MathUtils::truncate(element.probability - element.secondProbability);
        if (!isKnown || (best >= 0 && cost >= leastCost)) continue;
        best = i;
        leastCost = cost;
    }
    if (best < 0) return false;
    CTCElement& element = elements[first + best];
    // The old width is kept as the second one, with its probability.
    std::swap(element.width, element.secondWidth);
    std::swap(element.probability, element.secondProbability);
    return true;
}

bool IsEanUpcDigit(const int* widths) {
    const auto& patterns = GetEanUpcDigitPatterns();
    return std::any_of(std::begin(patterns), std::end(patterns), [widths](const auto& pattern) {
        return std::equal(std::begin(pattern), std::end(pattern), widths);
    });
}

// One head while elements are put in and taken out.
class HeadAlignment {
public:
    HeadAlignment(CTCElements& elements, const OV_CTCModel::Head& head) : elements(elements), head(head) {}

    // Looks between two frames for an element that the blank label has outvoted. `neighbourWidth` 0 = none.
    bool InsertMissed(int from, int to, int neighbourWidth, size_t position) {
        // Beside a neighbour of one module, a gap of three frames or more is taken for width 1
        // without looking at the scores.
        constexpr int kRoomForTwo = 3;
        if (to - from <= 1 || position > elements.size()) return false;
        const int width = neighbourWidth == 1 && to - from >= kRoomForTwo ? 1 : FindLikelyWidth(from, to);
        if (width == 0) return false;
        CTCElement missed{width, 0, 0, 0, from + 1};
        // Larger than any distance between two probabilities, so the first frame always sets the
        // minimum.
        float leastDistance = kCertain + 1;
        for (int frame = from + 1; frame < to; ++frame) {
            // The element is placed at the frame where its width and the blank were closest. Its
            // second probability is that of the blank, hence the second width 0.
            const float distance = std::abs(Probability(frame, width) - Probability(frame, 0));
            if (distance < leastDistance) {
                leastDistance = distance;
                missed.frame = frame;
            }
            missed.probability = std::max(missed.probability, Probability(frame, width));
            missed.secondProbability = std::max(missed.secondProbability, Probability(frame, 0));
        }
        elements.insert(elements.begin() + static_cast<std::ptrdiff_t>(position), missed);
        return true;
    }

    // Takes out the weaker of an element and the next one unless clear blanks lie between the frames.
    bool RemoveSpurious(int from, int to, size_t position) {
        if (position + 1 >= elements.size()) return false;
        for (int frame = from + 1; frame < to; ++frame) {
            bool isBlank = true;
            for (int width = 1; width < kMostWidth; ++width) {
                isBlank = isBlank && Probability(frame, 0) > Probability(frame, width) + kClearLead;
            }
            if (isBlank) return false;
        }
        // Of two equally probable elements the earlier one goes.
        const bool isNextWeaker = elements[position].probability > elements[position + 1].probability;
        elements.erase(elements.begin() + static_cast<std::ptrdiff_t>(position + (isNextWeaker ? 1 : 0)));
        return true;
    }

private:
    // In tenths, like the probabilities. With the blank at 5.5, a width label at 4 still counts as
    // likely, since 4 is not below 3.5.
    static constexpr float kClearLead = 2;

    float Probability(int frame, int label) const {
        return kCertain * head.values[static_cast<size_t>(frame) * head.labels + label];
    }

    // Gives the first width that comes close enough, not the best one: earlier frames go before
    // later ones, and narrow widths before wide ones.
    int FindLikelyWidth(int from, int to) const {
        for (int frame = from; frame < to; ++frame) {
            for (int width = 1; width <= kMostWidth; ++width) {
                if (Probability(frame, width) >= Probability(frame, 0) - kClearLead) return width;
            }
        }
        return 0;
    }

    // The caller's own list, so insertions and removals are seen by the loop that runs over it.
    CTCElements& elements;
    const OV_CTCModel::Head& head;
};

}  // namespace

CTCElements DecodeCTCBestPath(OV_CTCModel::Head& head, const std::vector<int>& widths) {
    if (!IsSound(head, widths.size())) return {};
    SoftmaxRows(head);
    CTCElements elements;
    int previousLabel = 0;
    for (int frame = 0; frame < head.frames; ++frame) {
        const float* values = head.values.data() + static_cast<size_t>(frame) * head.labels;
        int best = 0, second = -1;
        for (int label = 1; label < head.labels; ++label) {
            // The comparison is strict, so a tie with the blank label stays blank. Once a width
            // label wins, `second` holds the former best and is a valid index below.
            if (values[label] > values[best]) {
                second = best;
                best = label;
            } else if (second < 0 || values[label] > values[second]) {
                second = label;
            }
        }
        // Done for blank frames too. Best labels 2 2 0 2 give two elements, because the blank ends
        // the run; 2 2 2 would give one.
        const int before = std::exchange(previousLabel, best);
        if (best == 0) continue;
        const int secondWidth = second > 0 ? widths[second - 1] : 0;
        const float probability = kCertain * values[best], secondProbability = kCertain * values[second];
        if (best != before) {
            elements.push_back({widths[best - 1], probability, secondWidth, secondProbability, frame});
            continue;
        }
        // The list can't be empty here, as the same label opened the run. The element keeps the
        // frame where the run began and the strongest probabilities of the run.
        CTCElement& element = elements.back();
        element.probability = std::max(element.probability, probability);
        if (secondProbability > element.secondProbability) {
            element.secondWidth = secondWidth;
            element.secondProbability = secondProbability;
        }
    }
    return elements;
}

bool RepairCode128Widths(CTCElements& elements) {
    constexpr int kElements = 6, kModules = 11;
    const size_t characters = elements.size() / kElements;
    bool isChanged = false;
    // The first and the last full group of six are left alone. A start, three characters and a
    // stop of seven elements make 31, so `characters` is 5 and groups 1 to 3 are repaired. Written
    // as i + 1, the test also holds for an empty list.
    for (size_t i = 1; i + 1 < characters; ++i) {
        isChanged |= RepairCharacter(elements, i * kElements, kElements, kModules,
                                     [](const int* widths) { return Code128PatternIndex(widths) >= 0; });
    }
    return isChanged;
}

bool RepairEanUpcWidths(CTCElements& elements) {
    constexpr int kElements = 4, kModules = 7, kHalfDigits = 6;
    // Three guard elements, 24 of digits, five in the middle, 24 of digits and three at the end
    // make 59. The halves therefore start at 3 and 32, and the guards end before 3, 32 and 59.
    constexpr size_t kHalves[] = {3, 32}, kGuards[][2] = {{0, 3}, {27, 32}, {56, 59}};
    if (elements.size() != kBarsOfEan13 + kSpacesOfEan13) return false;
    bool isChanged = false;
    for (const auto& [first, end] : kGuards) {
        for (size_t i = first; i < end; ++i) isChanged |= std::exchange(elements[i].width, 1) != 1;
    }
    for (size_t half : kHalves) {
        for (int digit = 0; digit < kHalfDigits; ++digit) {
            isChanged |= RepairCharacter(elements, half + digit * kElements, kElements, kModules, IsEanUpcDigit);
        }
    }
    return isChanged;
}

bool AlignEanUpcElements(CTCElements& bars, CTCElements& spaces, const OV_CTCModel::Head& barHead,
                         const OV_CTCModel::Head& spaceHead) {
    HeadAlignment barAlignment(bars, barHead), spaceAlignment(spaces, spaceHead);
    const auto isAligned = [&] { return bars.size() == kBarsOfEan13 && spaces.size() == kSpacesOfEan13; };
    // In a sound code bar i comes before space i, and space i before bar i + 1. The sizes are read
    // anew on each pass because the lists change, and the loop ends as soon as both counts fit.
    for (size_t i = 1; i < std::min(bars.size(), spaces.size()) && !isAligned(); ++i) {
        if (spaces[i].frame < bars[i].frame) {  // two spaces in a row
            // With bars at frames 0 and 20 and spaces at 5 and 12, either a bar was missed before
            // 12 or one of the spaces is false. Adding is tried first; removal is left out when
            // the spaces already number 29.
            const bool isInserted = bars.size() < kBarsOfEan13 && spaces.size() < kBarsOfEan13 &&
                                    barAlignment.InsertMissed(bars[i - 1].frame, spaces[i].frame, bars[i - 1].width, i);
            if (!isInserted && spaces.size() != kSpacesOfEan13) {
                spaceAlignment.RemoveSpurious(spaces[i - 1].frame, spaces[i].frame, i - 1);
            }
        } else if (i + 1 < bars.size() && bars[i + 1].frame <= spaces[i].frame) {  // two bars in a row
            const int from = bars[i].frame, to = bars[i + 1].frame;
            const bool isInserted = bars.size() <= kBarsOfEan13 && spaceAlignment.InsertMissed(from, to, 0, i);
            if (!isInserted && bars.size() != kBarsOfEan13) barAlignment.RemoveSpurious(from, to, i);
        }
    }
    return isAligned();
}

}  // namespace orvane::lvx
