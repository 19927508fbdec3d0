#include <algorithm>

#include "deblur/bars/oned_debluring.h"

namespace orvane::lvx {
namespace {

// How far off the usual level of its class an element may lie, as a share of the step between two classes.
constexpr float kAtLevel = 0.1f, kCloseToLevel = 0.3f, kNearLevel = 0.4f;

// How much one half of an element may outweigh the other when its edges are in their place.
struct Balance {
    double least, most;
    bool Holds(double left, double right) const {
        const double ratio = right > 0 ? left / right : left > 0 ? 1000 : 1;
        return ratio >= least && ratio <= most;
    }
};

}  // namespace

// Holds one element of a character against the others of its colour.
class OneD_Debluring::CountJudge {
public:
    CountJudge(const OneD_Debluring& engine, int index, const PassCharacter& character)
        : mEngine(engine), mIndex(index), mCharacter(character), mElement(engine.m_elements[index]) {}

    int JudgeSpace() const {
        switch (mElement.chosenModuleCount) {
            case 1:
                return IsDarkSpaceOfOne() ? 1 : 0;
            case 2:
                return JudgeSpaceOfTwo();
            case 3:
                return JudgeSpaceOfThree();
            case 4:
                return IsSpaceOfFourTooWide() ? -1 : 0;
            default:
                return 0;
        }
    }

    int JudgeBar() const {
        switch (mElement.chosenModuleCount) {
            case 1:
                return IsStrongBarOfOne() ? 1 : 0;
            case 2:
                if (IsWeakBarOfTwo()) return -1;
                return mCharacter.classes.grey ? ClassifyBarOfTwo() : 0;
            case 3:
                return JudgeBarOfThree();
            case 4:
                return IsBarOfFourTooWide() ? -1 : 0;
            default:
                return 0;
        }
    }

private:
    bool IsDarkSpaceOfOne() const {
        return mCharacter.classes.grey ? IsOfClass(2, kCloseToLevel) : mElement.extremumValue < mCharacter.levels.space;
    }

    int JudgeSpaceOfTwo() const {
        constexpr float kMuchInk = 1500, kMuchDarker = 30;
        const bool isDark = mElement.extremumValue <= mCharacter.levels.space;
        if (!mCharacter.classes.grey) return !isDark && mElement.baseModuleCount < 3 ? -1 : 0;
        if (IsOfClass(1, kNearLevel)) return -1;
        const bool isStrong =
            isDark && HasAlike([this](const OneDDeblurElement& other) {
                return other.chosenModuleCount > 1 && (mElement.inkSum - other.inkSum > kMuchInk ||
                                                       other.meanValue - mElement.meanValue > kMuchDarker);
            });
        return isStrong ? 1 : 0;
    }

    int JudgeSpaceOfThree() const {
        constexpr float kDarkShare = 0.1f;  // of all spaces; these are wide beyond doubt
        constexpr Balance kEven{0.5, 2};
        if (!mEngine.m_useOddGreyClasses) return 0;
        if (const int change = ClassifyThreeByInk(); change != 0) return change;
        if (mElement.extremumValue > mCharacter.levels.space) return -1;
        const std::vector<ExtremumEntry>& spaces = mEngine.m_oddExtrema;
        const float dark = spaces[static_cast<size_t>(kDarkShare * spaces.size())].value;
        return !mEngine.m_skipBrightBarTest && mElement.extremumValue > dark && ReachesIntoBar(kEven) ? -1 : 0;
    }

    bool IsSpaceOfFourTooWide() const {
        constexpr Balance kEven{0.66, 1.5};
        if (mEngine.m_skipBrightBarTest) return false;
        const bool hasDarkerTwo = mCharacter.classes.grey && HasAlike([this](const OneDDeblurElement& other) {
                                      return other.chosenModuleCount == 2 && other.meanValue < mElement.meanValue;
                                  });
        return hasDarkerTwo || ReachesIntoBar(kEven);
    }

    bool IsStrongBarOfOne() const {
        constexpr float kBroad = 1.6f;  // modules
        constexpr float kBelowLevel = 20, kMuchBrighter = 35;
        const float mean = mElement.meanValue;
        if (!mCharacter.classes.grey) {
            return mElement.chosenWidth > kBroad * mCharacter.unit && mElement.extremumValue > mCharacter.levels.bar;
        }
        if (IsOfClass(2, kNearLevel)) return true;
        return mean > mCharacter.levels.bar - kBelowLevel && HasAlike([mean](const OneDDeblurElement& other) {
                   return other.chosenModuleCount == 1 && mean - other.meanValue > kMuchBrighter;
               });
    }

    int ClassifyBarOfTwo() const {
        constexpr float kFlatTop = 45;  // from the mean to the peak; blurred narrow bars are pointed
        constexpr float kBelowLevel = 10, kMoreInk = 400;
        const float mean = mElement.meanValue;
        if (mElement.extremumValue - mean < kFlatTop && ClassifyTwoModuleInk(mEngine.m_elements, mIndex) == 3) return 1;
        const bool isThin = mElement.chosenWidth < 2 * mCharacter.unit;
        if ((isThin && IsOfClass(1, kNearLevel)) || IsOfClass(1, kAtLevel)) return -1;
        const bool isStrong =
            mean > mCharacter.levels.bar - kBelowLevel && HasAlike([this, mean](const OneDDeblurElement& other) {
                return other.chosenModuleCount > 1 &&
                       (mElement.inkSum - other.inkSum > kMoreInk || other.extremumValue < mean);
            });
        return isStrong ? 1 : 0;
    }

    // Too faint for a wide bar, by itself or beside narrow neighbours that are nearly as bright.
    bool IsWeakBarOfTwo() const {
        constexpr float kFaintPiece = 30;  // below the level, of a bar that was split off a wide one
        constexpr float kThin = 1.5f;      // modules
        constexpr float kPointed = 35;     // from the mean to the peak
        constexpr float kFaint = 0.8f;     // of the level, or of the other's peak
        const float peak = mElement.extremumValue, mean = mElement.meanValue, level = mCharacter.levels.bar;
        if (mElement.splitFromWide && mean < level - kFaintPiece) return true;
        if (mElement.chosenWidth < kThin * mCharacter.unit && peak < level && mean < peak - kPointed) return true;
        if (mIndex == 0 || mIndex >= mEngine.LastElement() || peak >= kFaint * level) return false;
        const auto isThinAndBright = [&](const OneDDeblurElement& neighbour) {
            return neighbour.chosenModuleCount == 1 && neighbour.chosenWidth < mCharacter.unit &&
                   neighbour.extremumValue > kFaint * peak;
        };
        return isThinAndBright(mEngine.m_elements[mIndex - 1]) || isThinAndBright(mEngine.m_elements[mIndex + 1]);
    }

    int JudgeBarOfThree() const {
        constexpr Balance kEven{0.6, 1.6};
        constexpr float kBroad = 3.1f;  // modules
        if (mElement.extremumValue < mCharacter.levels.bar) return -1;
        if (!mEngine.m_skipBrightBarTest && mElement.chosenWidth < kBroad * mCharacter.unit) {
            const EdgeMass inside = MeasureInside();
            if (!kEven.Holds(inside.left, inside.right)) return -1;
        }
        return ClassifyThreeByInk();
    }

    bool IsBarOfFourTooWide() const {
        constexpr float kBroad = 4.2f;      // modules
        constexpr float kDarkEdge = 0.75f;  // of the peak
        if (mElement.chosenWidth >= kBroad * mCharacter.unit) return false;
        if (ClassifyFourModuleInk(mEngine.m_elements, mIndex) == 4) return false;
        return BrighterHalf(MeasureInside()) < kDarkEdge * mElement.extremumValue;
    }

    int ClassifyThreeByInk() const {
        if (!mCharacter.classes.ink) return 0;
        if (ClassifyFourModuleInk(mEngine.m_elements, mIndex) == 4) return 1;
        return ClassifyTwoModuleInk(mEngine.m_elements, mIndex) == 2 ? -1 : 0;
    }

    // Whether a space is as bright inside its edges as bars are: it was cut too wide.
    bool ReachesIntoBar(const Balance& even) const {
        constexpr double kNearlyBar = 0.8;  // of the faintest bar; enough when one half is brighter than the other
        const EdgeMass inside = MeasureInside();
        const double brightness = BrighterHalf(inside);
        const float faintestBar = mEngine.m_evenExtrema.front().value;
        return brightness > faintestBar ||
               (brightness > kNearlyBar * faintestBar && !even.Holds(inside.left, inside.right));
    }

    EdgeMass MeasureInside() const { return mEngine.MeasureEdgeMass(mIndex, mCharacter.unit, /*inside=*/true); }
    static double BrighterHalf(const EdgeMass& mass) { return std::max(mass.left, mass.right) / mass.samples; }

    // Class 1: one module, 2: more.
    bool IsOfClass(int wanted, float tolerance) const {
        return mEngine.ClassifyByExtremumLevel(mEngine.m_elements, mIndex, tolerance) == wanted;
    }

    // Whether the test holds for an element of the same colour in the character.
    template <class Test>
    bool HasAlike(const Test& test) const {
        for (int k = mCharacter.first + ((mCharacter.first ^ mIndex) & 1); k <= mCharacter.last; k += 2) {
            if (test(mEngine.m_elements[k])) return true;
        }
        return false;
    }

    const OneD_Debluring& mEngine;
    const int mIndex;
    const PassCharacter& mCharacter;
    const OneDDeblurElement& mElement;
};

int OneD_Debluring::JudgeCount(int index, const PassCharacter& character) const {
    const CountJudge judge(*this, index, character);
    return index % 2 == 0 ? judge.JudgeBar() : judge.JudgeSpace();
}

}  // namespace orvane::lvx
