/*
 * Settles the characters of a Code 128, Code 93, UPC-E or EAN-13 code whose module counts match a
 * table row, and uses them to correct the elements beside them. RefitAroundLockedCharacters drives
 * the rounds: a locking step answers the newly settled characters, then their border elements and
 * the neighbours outside are refitted. A neighbour's new count may make its own character valid in
 * the next round. The steps share m_elements and m_direction, and a character is passed over while
 * characterLocked is set.
 */
#include <algorithm>
#include <array>
#include <cmath>

#include "deblur/bars/character_layout.h"
#include "deblur/bars/oned_debluring.h"

namespace orvane::lvx {
namespace {

// Module counts of a character; one of them may have an alternative.
struct CharacterCounts {
    std::array<int, 9> modules{};
    int alternatives = 0;
    // Filled from the last open element that CountsOf meets, so they settle a character only when
    // there is just one. Since -1 is no valid place, TakeAlternative needs at least one
    // alternative.
    int alternativeAt = -1, alternative = 0;

    void TakeAlternative() { modules[alternativeAt] = alternative; }
};

CharacterCounts CountsOf(const std::vector<OneDDeblurElement>& elements, int first, int count, bool isReversed) {
    CharacterCounts counts;
    for (int k = 0; k < count; ++k) {
        const OneDDeblurElement& element = elements[first + k];
        // The mirrored place puts a code that runs backwards into reading order: of six elements,
        // the one at first + 1 gets place 4.
        const int place = isReversed ? count - 1 - k : k;
        counts.modules[place] = element.ModuleCount();
        if (element.altModuleCount < 1) continue;
        ++counts.alternatives;
        counts.alternativeAt = place;
        counts.alternative = element.altModuleCount;
    }
    return counts;
}

// Row of the character as it is counted, or else with its only alternative in place.
struct EanReading {
    // The row is 0 to 19 as in EanDigitIndex, or -1 when no reading is an accepted digit or more
    // than one count is open.
    int character = 0, row = -1;
    int alternativeAt = -1;
    bool usesAlternative = false;
};

template <class Accepts>
EanReading ReadEanCharacter(const std::vector<OneDDeblurElement>& elements, int character, Accepts accepts) {
    // The counts stay in element order whatever the direction, so a digit that runs backwards
    // shows up with the widths of the other number set.
    CharacterCounts counts = CountsOf(elements, FirstElementOfCharacter(kEan13Formats, 1, character), 4, false);
    EanReading reading{character, -1, counts.alternativeAt, false};
    if (counts.alternatives > 1) return reading;
    const auto lookUp = [&] {
        const int row = EanDigitIndex(counts.modules.data());
        return row >= 0 && accepts(row) ? row : -1;
    };
    reading.row = lookUp();
    // The alternative is tried only after the counted widths fail, so a digit accepted as counted
    // keeps its counts even if the alternative would match too.
    if (reading.row >= 0 || counts.alternatives == 0) return reading;
    counts.TakeAlternative();
    reading.row = lookUp();
    reading.usesAlternative = reading.row >= 0;
    return reading;
}

// An unread row of -1 counts as not of set B.
constexpr bool IsSetB(int row) { return row > 9; }
constexpr bool IsInLeftHalf(int character) { return character < 6; }

// Only the half that is read first has digits of set B.
bool IsRowPossible(int row, int character, int direction) {
    return direction == 0 || !IsSetB(row) || IsInLeftHalf(character) == (direction > 0);
}

// Read forwards, the first digit is of set A and the last has the same widths as set A; read
// backwards, both appear as set B. An unread last digit doesn't prevent 1, while -1 needs both
// digits.
int DirectionOfOuterDigits(const std::vector<OneDDeblurElement>& elements) {
    const auto acceptsAll = [](int) { return true; };
    const int first = ReadEanCharacter(elements, 0, acceptsAll).row;
    const int last = ReadEanCharacter(elements, kEan13Characters - 1, acceptsAll).row;
    if (first >= 0 && !IsSetB(first) && !IsSetB(last)) return 1;
    return IsSetB(first) && IsSetB(last) ? -1 : 0;
}

// Each reading needs a row of 0 or more, since -1 would be counted as set A. Both halves must have
// a reading: two digits of set A and none of set B on the right, beside any digit on the left,
// give 1.
int DirectionOfReadings(const std::vector<EanReading>& readings) {
    int counts[2][2] = {};  // half, number set
    for (const EanReading& reading : readings) ++counts[IsInLeftHalf(reading.character) ? 0 : 1][IsSetB(reading.row)];
    const auto [leftA, leftB] = counts[0];
    const auto [rightA, rightB] = counts[1];
    if (rightA >= 1 && rightB == 0 && leftA + leftB > 0) return 1;
    return leftA == 0 && leftB >= 1 && rightA + rightB > 0 ? -1 : 0;
}

}  // namespace

void OneD_Debluring::MarkCharacter(int first, int count, bool isLocked) {
    for (int k = first; k < first + count; ++k) m_elements[k].characterLocked = isLocked;
}

// Characters whose counts are valid are settled; an open count is settled with them. Answers their numbers.
std::vector<int> OneD_Debluring::LockDecodableCharacters(uint64_t format) {
    std::vector<int> locked;
    const int records = static_cast<int>(m_elements.size());
    const bool isUpcE = format == BF_UPC_E && m_direction != 0;
    const bool isEan = format == kEan13Formats;
    // UPC-E without a known direction ends here too, because its first character starts at element
    // 3 or 6 depending on it.
    if (!isEan && !isUpcE && format != BF_CODE_128 && format != BF_CODE_93) return locked;
    // For Code 128 and Code 93, 37 elements make 38 records with the sentinel, and 38 / 6 - 2
    // leaves the 4 characters between start and stop.
    const int characters = isUpcE ? kUpcECharacters : isEan ? kEan13Characters : records / 6 - 2;
    const int count = CharacterLayout::Of(format).elements;
    const bool isReversed = m_direction < 0;
    for (int c = 0; c < characters; ++c) {
        const int first = FirstElementOfCharacter(format, m_direction, c);
        if (first + count >= records || m_elements[first].characterLocked) continue;
        CharacterCounts counts = CountsOf(m_elements, first, count, isReversed);
        const bool isValid = CharacterIndex(format, counts.modules.data()) >= 0;
        // Repairing a digit of UPC-E often changes two counts, and all six are too many to try every other one.
        if (counts.alternatives > 1 && !(isUpcE && isValid)) continue;
        if (!isValid) {
            if (counts.alternatives == 0) continue;
            counts.TakeAlternative();
            if (CharacterIndex(format, counts.modules.data()) < 0) continue;
        }
        MarkCharacter(first, count, true);
        // With several open counts, UPC-E gets here only if the counts were valid as they stood,
        // so nothing is written back. A single place is in reading order and must be mirrored back
        // to reach its element.
        if (counts.alternatives == 1) {
            const int place = counts.alternativeAt;
            OneDDeblurElement& element = m_elements[first + (isReversed ? count - 1 - place : place)];
            element.baseModuleCount = element.chosenModuleCount = counts.modules[place];
        }
        for (int k = first; k < first + count; ++k) m_elements[k].altModuleCount = 0;
        locked.push_back(c);
    }
    return locked;
}

// The same for EAN-13 and UPC-A, where the number sets also tell the direction of reading.
std::vector<int> OneD_Debluring::LockEanCharacters() {
    if (m_elements.size() != kEan13Records) return {};
    if (m_direction == 0) m_direction = DirectionOfOuterDigits(m_elements);
    const bool isDirectionKnown = m_direction != 0;

    std::vector<EanReading> readings;
    std::vector<int> locked;
    for (int c = 0; c < kEan13Characters; ++c) {
        const int first = FirstElementOfCharacter(kEan13Formats, 1, c);
        if (m_elements[first].characterLocked) continue;
        // While m_direction is still 0 every digit is accepted here, so these locks are
        // provisional until the direction is found.
        const EanReading reading =
            ReadEanCharacter(m_elements, c, [&](int row) { return IsRowPossible(row, c, m_direction); });
        if (reading.row < 0) continue;
        MarkCharacter(first, 4, true);
        readings.push_back(reading);
        locked.push_back(c);
    }
    if (!isDirectionKnown) m_direction = DirectionOfReadings(readings);
    // Without a direction the readings can't be checked, so all locks in the code go, not just the
    // new ones.
    if (m_direction == 0) {
        for (OneDDeblurElement& element : m_elements) element.characterLocked = false;
        return {};
    }

    for (const EanReading& reading : readings) {
        const int first = FirstElementOfCharacter(kEan13Formats, 1, reading.character);
        if (!IsRowPossible(reading.row, reading.character, m_direction)) {
            MarkCharacter(first, 4, false);
        } else if (reading.alternativeAt >= 0) {
            OneDDeblurElement& element = m_elements[first + reading.alternativeAt];
            // The base count has to follow the swapped one, because RefitBesideLocked measures the
            // length against it.
            if (reading.usesAlternative) {
                element.SwapCounts();
                element.baseModuleCount = element.chosenModuleCount;
            }
            element.altModuleCount = 0;
        }
    }
    return locked;
}

// The neighbour of a settled character begins or ends where that character does. True when its count changed.
bool OneD_Debluring::RefitBesideLocked(int index, int neighbourIndex) {
    // With modules of 5 pixels and a count of 2, a length of 11.5 is a misfit: it is 1.5 away from
    // 10, and only 1 is allowed.
    constexpr double kLargestMisfit = 0.2;  // modules
    const auto isMisfit = [](const OneDDeblurElement& element) {
        const double expected = element.baseModuleCount * element.moduleWidthAt;
        return std::abs(element.FittedLength() - expected) > kLargestMisfit * element.moduleWidthAt;
    };
    OneDDeblurElement& element = m_elements[index];
    if (isMisfit(element)) element.CentreOn(element.baseModuleCount);
    if (neighbourIndex < 0 || neighbourIndex > LastElement()) return false;
    OneDDeblurElement& neighbour = m_elements[neighbourIndex];
    if (!isMisfit(neighbour)) return false;

    neighbourIndex < index ? neighbour.endPos = element.startPos : neighbour.startPos = element.endPos;
    const int count =
        EvaluateModuleCandidates(static_cast<float>(neighbour.FittedLength()),
                                 static_cast<float>(element.moduleWidthAt), false, MaxModules(neighbourIndex));
    // The shared edge stays moved even though the count is the same.
    if (count == neighbour.baseModuleCount) return false;
    neighbour.baseModuleCount = count;
    neighbour.CentreOn(count);
    return true;
}

void OneD_Debluring::RefitAroundLockedCharacters() {
    constexpr int kMostRounds = 100;
    const int count = CharacterLayout::Of(m_targetFormat).elements;
    for (int round = 0; round < kMostRounds; ++round) {
        const std::vector<int> locked =
            m_targetFormat == kEan13Formats ? LockEanCharacters() : LockDecodableCharacters(m_targetFormat);
        bool hasChanged = false;
        for (int c : locked) {
            const int first = FirstElementOfCharacter(m_targetFormat, m_direction, c), last = first + count - 1;
            // The call stands first in the condition so that it runs even when hasChanged is
            // already true.
            hasChanged = RefitBesideLocked(first, first - 1) || hasChanged;
            hasChanged = RefitBesideLocked(last, last + 1) || hasChanged;
        }
        // When no neighbour's count changed, there are no new counts that could make another
        // character valid.
        if (!hasChanged) return;
    }
}

}  // namespace orvane::lvx
