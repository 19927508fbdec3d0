/*
 * Judges a decoded blurred result anew by how well the distances between the middles of its
 * elements agree with the module widths of the text. The distances are measured first; for
 * two-width formats the expected ones may then be fitted to the printed ratio, which has to happen
 * before guards and characters are scored. The scores share one list, the start at index 0, the
 * characters from 1 and the stop behind them, and the weakest of them decide the confidence.
 * Formats without a layout keep their former confidence, up to 100.
 */
#include "decode/blurred/deblur_rescoring.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "decode/blurred/deblurred_widths.h"
#include "oned/characters/fragment_decoder.h"
#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

constexpr int kCodeThatFits = 100;

struct CharacterLayout {
    int startElements = 0, stopElements = 0;
    int characterElements = 0;  // 0 = the format isn't scored
};

CharacterLayout LayoutOf(uint64_t format) {
    switch (format) {
        case BF_CODE_39:
        case BF_CODE_39_EXTENDED:
            return {9, 9, 10};
        case BF_CODE_128:
        case BF_CODE_93:
            return {6, 7, 6};
        case BF_CODABAR:
            return {8, 8, 7};
        case BF_ITF:
            return {4, 3, 5};
        case BF_EAN_13:
        case BF_EAN_8:
        case BF_UPC_A:
            return {3, 3, 4};
        case BF_UPC_E:
            return {3, 6, 4};
        case BF_INDUSTRIAL_25:
            return {3, 3, 10};
        case BF_MSI_CODE:
            return {2, 3, 8};
        default:
            return {};
    }
}

// Steps between the middles of neighbouring elements: ink spread doesn't change them.
struct Steps {
    std::vector<int> measured;  // thousandths of a pixel
    std::vector<int> expected;  // tenths of a module

    // Of a tenth of a module; 0 = nothing to measure.
    int UnitSize(int first, int count) const {
        // Steps of 4500 and 3000 for 15 and 10 tenths give 7500 / 25 = 300, a module of 3 pixels.
        int64_t measuredSum = 0, expectedSum = 0;
        for (int i = first; i < first + count; ++i) {
            if (measured[i] <= 0) continue;
            measuredSum += measured[i];
            expectedSum += expected[i];
        }
        return expectedSum <= 0 ? 0 : static_cast<int>(measuredSum / expectedSum);
    }
};

int Score(int unit, const std::vector<int>& measured, const std::vector<int>& expected) {
    constexpr int kErrorBudget = 1;
    if (unit <= 0) return 0;
    return ScoreWidthPattern(unit, measured.data(), static_cast<int>(measured.size()), expected.data(), kErrorBudget);
}

// Between its edges. The brightest or darkest window (`centrePos`) leans towards the neighbours by up to half a module
// where blur has left the element no extremum of its own.
double PositionOf(const OneDDeblurElement& element) { return (element.start + element.end) / 2.0; }

class Rescoring {
public:
    Rescoring(const std::vector<OneDDeblurElement>& elements, const matrixcore::Result& result, int first, int last)
        : elements(elements),
          result(result),
          widths(result.moduleWidths),
          format(result.format),
          layout(LayoutOf(result.format)),
          first(first),
          last(last) {}

    int Run();

private:
    bool CollectSteps();
    void TakePrintedRatio();
    int ScoreGuard(int firstStep, int count) const;
    int ScoreCharacter(int character) const;
    int ScoreBarCharacter(int firstStep, int firstElement) const;
    bool IsWidestBarStrongest(int firstElement) const;
    int ScoreDigit(int firstStep) const;
    int Combine(const std::vector<int>& scores) const;
    int LowerForUnevenGuards(int answer, bool isLastWeak) const;

    const std::vector<OneDDeblurElement>& elements;
    const matrixcore::Result& result;
    std::vector<int> widths;
    const uint64_t format;
    const CharacterLayout layout;
    const int first, last;
    int characters = 0;
    Steps steps;
};

bool Rescoring::CollectSteps() {
    const int count = last - first + 1;
    if (layout.characterElements == 0 || first < 0 || last >= static_cast<int>(elements.size()) ||
        count != static_cast<int>(widths.size()))
        return false;
    // The division drops what the layout doesn't cover: 49 elements of Code 39 with three
    // characters give (49 - 18) / 10 = 3, with one gap left over.
    characters = (count - layout.startElements - layout.stopElements) / layout.characterElements;
    if (characters < 1) return false;
    for (int i = 0; i + 1 < count; ++i) {
        // A mirrored list runs backwards, so the difference may be negative.
        const double distance = std::abs(PositionOf(elements[first + i + 1]) - PositionOf(elements[first + i]));
        steps.measured.push_back(static_cast<int>(distance * 1000));
        // Half of both widths, in tenths: the middles of 1 and 2 modules are 15 apart.
        steps.expected.push_back((widths[i] + widths[i + 1]) * 5);
    }
    return true;
}

// Wide elements are printed two to three times as wide as narrow ones; the decoders say three.
void Rescoring::TakePrintedRatio() {
    double sums[2] = {0, 0};  // steps between two narrow elements, and between a narrow and a wide one
    int counts[2] = {0, 0};
    for (size_t i = 0; i + 1 < widths.size(); ++i) {
        const int wides = (widths[i] > 1) + (widths[i + 1] > 1);
        if (wides > 1) continue;
        sums[wides] += steps.measured[i];
        ++counts[wides];
    }
    if (counts[0] == 0 || counts[1] == 0 || sums[0] <= 0) return;
    // A mixed step is (narrow + wide) / 2. With 3 pixels between narrow elements and 4.5 in mixed
    // steps, 2 * 1.5 - 1 = 2, so widths of 3 become 2 and a mixed step is expected to be 15
    // instead of 20.
    const double ratio = 2 * (sums[1] / counts[1]) / (sums[0] / counts[0]) - 1;
    if (ratio >= 2.5) return;
    for (int& width : widths) width = std::min(width, 2);
    for (size_t i = 0; i + 1 < widths.size(); ++i) steps.expected[i] = (widths[i] + widths[i + 1]) * 5;
}

int Rescoring::ScoreGuard(int firstStep, int count) const {
    const auto cut = [&](const std::vector<int>& list) {
        return std::vector<int>(list.begin() + firstStep, list.begin() + firstStep + count);
    };
    return Score(steps.UnitSize(firstStep, count), cut(steps.measured), cut(steps.expected));
}

// The widest bar of a character is the darkest one, too.
bool Rescoring::IsWidestBarStrongest(int firstElement) const {
    int widest = -1, strongest = -1;
    float highest = -1;
    for (int i = firstElement; i < firstElement + layout.characterElements; ++i) {
        if (i % 2 != 0 || i >= static_cast<int>(widths.size())) continue;
        const float value = elements[first + i].extremumValue;
        // Of equally wide bars the stronger one counts as the widest: for widths of 2, 1, 2 and
        // levels of 90, 60, 120 both answers are the third bar.
        if (widest < 0 || widths[i] > widths[widest] || (widths[i] == widths[widest] && value >= highest)) widest = i;
        if (value >= highest) {
            highest = value;
            strongest = i;
        }
    }
    return widest == strongest;
}

int Rescoring::ScoreBarCharacter(int firstStep, int firstElement) const {
    constexpr int kDoubtful = 50;
    const int count = layout.characterElements;
    const int unit = steps.UnitSize(firstStep, count);
    std::vector<int> measured(steps.measured.begin() + firstStep, steps.measured.begin() + firstStep + count);
    const std::vector<int> expected(steps.expected.begin() + firstStep, steps.expected.begin() + firstStep + count);
    // No step is shorter than a module: what is missing belongs to the next one.
    const int module = unit * 10;
    // With a module of 3000, a first step of 2600 takes 400 from the second. The unit stays that
    // of the unchanged steps.
    if (measured.front() < module) measured[1] -= module - measured.front();
    if (measured.back() < module) measured[count - 2] -= module - measured.back();
    const int score = Score(unit, measured, expected);
    return score < kDoubtful && !IsWidestBarStrongest(firstElement) ? score / 2 : score;
}

int Rescoring::ScoreDigit(int firstStep) const {
    using Three = std::array<int, 3>;
    constexpr int kDigitSteps = 4;
    constexpr double kFarOff = 4;  // tenths of a module
    const int unit = steps.UnitSize(firstStep, kDigitSteps);
    if (unit <= 0) return 0;
    std::vector<int> m(steps.measured.begin() + firstStep, steps.measured.begin() + firstStep + kDigitSteps);
    std::vector<int> x(steps.expected.begin() + firstStep, steps.expected.begin() + firstStep + kDigitSteps);
    const int next = firstStep + kDigitSteps;
    const bool hasNext = next < static_cast<int>(steps.measured.size());
    // Steps inside the digit. Widths 1, 2, 1, 3 and 2, 1, 2, 2 both give 15, 15, 20; 2, 2, 2, 1
    // and 1, 3, 1, 2 both give 20, 20, 15. For these the steps into and out of the digit have to
    // decide, and a poor match of those two costs 5 points.
    const Three pattern = {x[1], x[2], x[3]};

    // These two differ in nothing but where the next digit begins.
    if (hasNext && (pattern == Three{15, 15, 20} || pattern == Three{20, 20, 15})) {
        m.push_back(steps.measured[next]);
        x.push_back(steps.expected[next]);
        const int score = Score(unit, m, x);
        return Score(unit, {m[0], m[4]}, {x[0], x[4]}) >= 45 ? score : score - 5;
    }

    m.insert(m.end(), {m[1] + m[2], m[3] + m[2]});
    x.insert(x.end(), {x[1] + x[2], x[3] + x[2]});
    const int score = Score(unit, m, x);
    const bool isOftenMistaken =
        pattern == Three{10, 20, 25} || pattern == Three{15, 20, 20} || pattern == Three{15, 25, 20};
    if (!isOftenMistaken) return score;
    // At a unit of 300, a step of 4500 is 15 tenths; where 20 are expected it is 5 short, and a
    // score of 50 becomes 40.
    const bool isOff = (hasNext && double(steps.measured[next]) / unit - steps.expected[next] > kFarOff) ||
                       x[2] - double(m[2]) / unit > kFarOff;
    return isOff ? static_cast<int>(score * 0.8) : score;
}

int Rescoring::ScoreCharacter(int character) const {
    constexpr int kDigitsBeforeMiddleGuard = 7;
    const int before = (character - 1) * layout.characterElements;
    const bool isEanUpc = (format & kEanUpcFormats) != 0;
    // A character's steps begin with the one that leads into it. In EAN-13 the digits take places
    // 1 to 6 and 8 to 13: place 7 falls on four of the middle guard's five elements, and the shift
    // by one passes over the fifth, so that place 8 begins at element 32.
    const int firstStep =
        layout.startElements - 1 + before + (isEanUpc && character > kDigitsBeforeMiddleGuard ? 1 : 0);
    if (firstStep + layout.characterElements > static_cast<int>(steps.measured.size())) return 0;
    return isEanUpc ? ScoreDigit(firstStep) : ScoreBarCharacter(firstStep, layout.startElements + before);
}

// Compares the distances between the outer bars of both guards: 12 pixels at the start against 7
// at the end exceed 10.5 and cost points.
int Rescoring::LowerForUnevenGuards(int answer, bool isLastWeak) const {
    const auto middle = [&](int i) { return PositionOf(elements[i]); };
    if (middle(first + 2) - middle(first) <= 1.5 * (middle(last) - middle(last - 2))) return answer;
    return answer - (isLastWeak ? 20 : 10);
}

int Rescoring::Combine(const std::vector<int>& scores) const {
    constexpr int kWeak = 50;
    const bool isCode128 = format == BF_CODE_128;
    // Code 128 counts its start and stop like characters; in the other formats the guards stay out
    // of the search for the lowest scores.
    const int from = isCode128 ? 0 : 1, to = isCode128 ? characters + 1 : characters;
    const int lowLimit = isCode128 ? 40 : 60;
    int lowest = kCodeThatFits, second = kCodeThatFits, lowestAt = -1, secondAt = -1, low = 0;
    for (int i = from; i <= to; ++i) {
        if (scores[i] < lowLimit) ++low;
        if (lowestAt < 0 || scores[i] < lowest) {
            second = lowest;
            secondAt = lowestAt;
            lowest = scores[i];
            lowestAt = i;
        } else if (secondAt < 0 || scores[i] < second) {
            second = scores[i];
            secondAt = i;
        }
    }
    const double lowShare = double(low) / (to - from + 1);
    // Takes away up to 40 %: a value of 70 with two of ten scores low becomes 64.
    const auto lowerByShare = [&](int value) { return static_cast<int>(value - lowShare * value * 0.4); };

    int answer = 0;
    if ((format & (kEanUpcFormats | BF_CODE_128 | BF_CODE_93)) == 0) {
        answer = lowerByShare(lowest);
    } else {
        // One character may be damaged.
        answer = second - (lowest <= 5 ? 20 : lowest <= 15 ? 15 : lowest < 30 ? 13 : 10);
        if (format == BF_UPC_E) answer = lowerByShare(answer);
        // A lowest score of 12 beside a second one of 80 has given 65, and becomes 50 if it is the
        // last character's. With a single score there is no second, which then stays at 100.
        if (lowestAt == characters && lowest < 15) answer -= 15;
    }
    // LowerForUnevenGuards takes signed distances, which would be negative in a mirrored list.
    if ((format & kEan13Formats) && !result.mirrored) {
        answer = LowerForUnevenGuards(answer, secondAt == characters);
    }
    // The neighbours exist for the first and last character, too, since the guards have scores at
    // both ends of the list.
    if (secondAt > 0 && secondAt <= characters && second <= kWeak && scores[secondAt - 1] <= kWeak &&
        scores[secondAt + 1] <= kWeak)
        answer -= 10;
    return answer;
}

int Rescoring::Run() {
    if (!CollectSteps()) return std::min(result.confidence, kCodeThatFits);
    if (format & kDeblurredTwoWidthFormats) TakePrintedRatio();
    const int stepCount = static_cast<int>(steps.measured.size());
    std::vector<int> scores = {ScoreGuard(0, layout.startElements - 1)};
    for (int i = 1; i <= characters; ++i) scores.push_back(ScoreCharacter(i));
    // The stop is scored with the step that leads into it; the start has none.
    scores.push_back(ScoreGuard(stepCount - layout.stopElements, layout.stopElements));
    for (int& score : scores) score = score == 0 ? 5 : score;
    return Combine(scores);
}

}  // namespace

// The list is taken by value, as it is turned round for a mirrored result, with the sentinel left
// at its end. `first` and `last` are indexes into the turned list.
int RescoreDeblurResult(std::vector<OneDDeblurElement> elements, const matrixcore::Result& result, int first,
                        int last) {
    if (result.mirrored && !elements.empty()) std::reverse(elements.begin(), elements.end() - 1);
    return Rescoring(elements, result, first, last).Run();
}

}  // namespace orvane::lvx
