/*
 * Estimates the module width of a Code 128 from its two ends and tells whether counted elements or
 * a whole fit agree with the symbology. The estimate pools samples and modules over the bands,
 * first from the start and stop patterns, and from the stop's bars alone if no band gave anything.
 * Elements alternate, with bars at even indexes, and the last bar is at n - 2. Counting an end
 * writes into the band's elements, and the later checks read module counts from such elements.
 */
#include "decode/blurred/code128_checks.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include "oned/characters/fragment_code128.h"

namespace orvane::lvx {

// Start B, A and C in this order, as widths in modules from the first bar. The startRow of an
// estimate is an index into these rows.
const int kCode128Starts[3][6] = {{2, 1, 1, 2, 1, 4}, {2, 1, 1, 4, 1, 2}, {2, 1, 1, 2, 3, 2}};

namespace {

using Counts = std::array<int, 6>;

// The stop has seven elements, 2 3 3 1 1 1 2, and 13 modules. Comparisons take six elements, so
// these are its first six, its last six, and the first six met when it is read backwards; each
// sums to 11.
constexpr Counts kStopHead = {2, 3, 3, 1, 1, 1}, kStopTail = {3, 3, 1, 1, 1, 2}, kReversedStopHead = {2, 1, 1, 1, 3, 3};

// Dividing only at the end weighs each measurement by its modules: 44 samples for 11 and 90 for 22
// give 134 / 33, about 4.06.
struct WidthSum {
    float samples = 0;
    int modules = 0;

    void Add(float width, int count) {
        samples += width;
        modules += count;
    }
};

int WidthOf(const OneDDeblurElement& element) { return element.end - element.start; }

int DistanceTo(const int* pattern, const Counts& counts) {
    int distance = 0;
    for (size_t k = 0; k < counts.size(); ++k) distance += std::abs(counts[k] - pattern[k]);
    return distance;
}

// The first start pattern that the counts come near; -1 for none.
int FindStart(const Counts& counts, int tolerance) {
    // The rows differ from each other by 4, so from a tolerance of 2 on, counts can be near two of
    // them and the earlier row wins: 2 1 1 3 1 3 is 2 away from rows 0 and 1 and gives 0.
    for (int row = 0; row < 3; ++row) {
        if (DistanceTo(kCode128Starts[row], counts) <= tolerance) return row;
    }
    return -1;
}

// Counts the modules of one end of the code on its own; false when it is too small to be counted.
bool CountEnd(std::vector<OneDDeblurElement>& elements, int first, float width, Counts& counts) {
    constexpr float kLeastModule = 2.5f;
    const float module = width / kModulesOfCode128Character;
    // An end narrower than 27.5 samples is refused before its elements or the counts are touched.
    // Past this point the elements keep what is written, even if the counts then match no pattern.
    if (module < kLeastModule) return false;
    for (int k = 0; k < 6; ++k) {
        OneDDeblurElement& element = elements[first + k];
        element.chosenWidth = WidthOf(element);
        element.chosenModuleCount = OneD_Debluring::EvaluateModuleCandidates(element.chosenWidth, module, false, 4);
        if (element.startPos < 1) element.startPos = element.start;
        element.endPos = element.end;
        counts[k] = element.chosenModuleCount;
    }
    return true;
}

void MeasureEnds(std::vector<OneDDeblurElement>& elements, int direction, Code128Width& found, WidthSum& sum) {
    const int n = static_cast<int>(elements.size()), farEnd = n - 7;
    const float near = elements[5].end - elements[0].start + 1, far = elements[n - 2].end - elements[farEnd].start + 1;
    // Both ends span 11 modules, so near equal widths support each other. The stop's narrow bar
    // must also be clearly thinner than its wide one before both count, as 44 + 46 samples for 22
    // modules. This branch sets neither the start row nor the stop flag.
    if (near > 0.9f * far && near < 1.1f * far) {
        const int inner = direction > 0 ? n - 4 : 2, outer = direction > 0 ? n - 6 : 4;
        if (1.5 * WidthOf(elements[inner]) <= WidthOf(elements[outer])) {
            sum.Add(near + far, 2 * kModulesOfCode128Character);
        }
        return;
    }

    const auto isExaminable = [&](int bar, int space) {
        // In starts and stops the outermost bar has two modules and the space beside it one. A bar
        // of 8 samples allows a space of up to 17.
        return WidthOf(elements[space]) + 1 <= 2 * WidthOf(elements[bar]) + 2;
    };
    const bool isNearExaminable = isExaminable(0, 1), isFarExaminable = isExaminable(n - 2, n - 3);
    Counts counts;
    if (isNearExaminable && CountEnd(elements, 0, near, counts)) {
        const int row = direction > 0 ? FindStart(counts, 3) : -1;
        const bool isStop = direction < 0 && DistanceTo(kReversedStopHead.data(), counts) <= 2;
        if (row >= 0 || isStop) sum.Add(near, kModulesOfCode128Character);
        if (row >= 0) found.startRow = row;
        found.isStopFound = found.isStopFound || isStop;
        // The far end, where the start would be, is not examined once the stop is found here.
        if (isStop) return;
    }
    if (!isFarExaminable || !CountEnd(elements, farEnd, far, counts)) return;
    if (direction > 0) {
        if (DistanceTo(kStopTail.data(), counts) > (isNearExaminable ? 2 : 3)) return;
        found.isStopFound = true;
    } else {
        // A start at the far end lies mirrored in the list: 4 1 2 1 1 2 turns into 2 1 1 2 1 4,
        // row 0.
        std::reverse(counts.begin(), counts.end());
        const int row = FindStart(counts, 2);
        if (row < 0) return;
        found.startRow = row;
    }
    sum.Add(far, kModulesOfCode128Character);
}

// From the stop's wide bar to its final one there are eight modules.
void MeasureStopBars(const OneD_Debluring& band, int direction, WidthSum& sum) {
    const std::vector<OneDDeblurElement>& elements = band.m_elements;
    const int n = static_cast<int>(elements.size());
    const int outermost = direction > 0 ? n - 2 : 0, inwards = -direction;
    const OneDDeblurElement& final = elements[outermost];
    const float strongBar = LevelAt(band.m_evenExtrema, 0.4f);
    if (strongBar > final.extremumValue) return;
    // The wide bar is two bars inwards from the final one, or one if the narrow bar between them
    // has no element of its own. The span is 3 + 1 + 1 + 1 + 2 = 8 either way. The first strong
    // candidate decides, even if its neighbours do not fit.
    for (int distance : {2, 4}) {
        const int index = outermost + inwards * distance;
        const OneDDeblurElement& candidate = elements[index];
        const bool isStronger = WidthOf(candidate) > WidthOf(final) || candidate.inkSum > final.inkSum;
        if (!isStronger || candidate.extremumValue <= 0.95f * final.extremumValue) continue;

        const OneDDeblurElement &space = elements[index + inwards], &next = elements[index + 2 * inwards];
        const bool fits = WidthOf(space) >= WidthOf(final) && WidthOf(next) >= 0.8 * WidthOf(final) &&
                          space.extremumValue <= LevelAt(band.m_oddExtrema, 0.5f) && strongBar <= next.extremumValue;
        if (fits) sum.Add(std::abs(direction > 0 ? final.end - candidate.start : candidate.end - final.start), 8);
        return;
    }
}

}  // namespace

// A share of 0.5 in nine entries takes index 4, and a share of 1 the last entry. The empty case
// must come first, as size() - 1 would wrap around.
float LevelAt(const std::vector<ExtremumEntry>& sorted, float share) {
    return sorted.empty() ? 0 : sorted[std::min(static_cast<size_t>(share * sorted.size()), sorted.size() - 1)].value;
}

// A later band overwrites the start row of an earlier one, while a found stop stays found. The
// module keeps its default when nothing was measured.
Code128Width EstimateCode128ModuleWidth(const DeblurBands& bands, int direction) {
    Code128Width found;
    WidthSum sum;
    for (const OVRef<OneD_Debluring>& band : bands) {
        if (band->m_elements.size() >= kLeastElementsOfBand) MeasureEnds(band->m_elements, direction, found, sum);
    }
    if (sum.modules == 0) {
        for (const OVRef<OneD_Debluring>& band : bands) {
            if (band->m_elements.size() >= kLeastElementsOfBand) MeasureStopBars(*band, direction, sum);
        }
    }
    if (sum.modules > 0) found.module = sum.samples / sum.modules;
    return found;
}

bool HasCode128Sums(const std::vector<OneDDeblurElement>& elements, int first) {
    int bars = 0, spaces = 0;
    // The index in the list tells bars from spaces, so a character that begins with a space, as
    // after the seven elements of a reversed stop, is summed rightly too. For 2 1 1 2 1 4 the bars
    // give 4 and the spaces 7.
    for (int k = first; k < first + 6; ++k) (k % 2 == 0 ? bars : spaces) += elements[k].chosenModuleCount;
    return bars % 2 == 0 && bars + spaces == kModulesOfCode128Character;
}

bool IsValidCode128Character(const std::vector<OneDDeblurElement>& elements, int first, int direction) {
    Counts counts;
    for (int k = 0; k < 6; ++k) counts[k] = elements[first + k].chosenModuleCount;
    if (direction < 0) std::reverse(counts.begin(), counts.end());
    if (first > 0) return Code128PatternIndex(counts.data()) >= 0;
    return counts == kStopHead || counts == kReversedStopHead || FindStart(counts, 0) >= 0;
}

bool ExplainsCode128(ProfileFit& fit, bool isMirrored) {
    constexpr int kStopModules = 13;
    constexpr double kClearlyBetter = 0.35;  // of the misfit; right characters under a scratch stay above
    OnedFragmentParams characters;
    SelectFragmentDecoder(BF_CODE_128)->FillFragmentParams(characters, 0, 0);
    const int end = fit.Size() - (isMirrored ? 0 : kStopModules);
    // The stop is left out, at the end or, if mirrored, at the start. With 68 modules, five
    // characters are tested, from 0 to 44 or from 13 to 57.
    for (int first = isMirrored ? kStopModules : 0; first < end; first += kModulesOfCode128Character) {
        if (!fit.IsBestOf(characters, first, !isMirrored, isMirrored, kClearlyBetter)) return false;
    }
    return true;
}

}  // namespace orvane::lvx
