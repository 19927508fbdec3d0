/*
 * Reads the two- or five-digit add-on of an EAN/UPC code from an ink profile by comparing modelled
 * modules with measured ones, without looking for edges. For both kinds MatchAddOn has a Matcher
 * find the placement with the least squared error and then decode the digits there. The sets of
 * the digits must agree with a weighted sum of them, so texts that break this rule don't come up.
 * The kind with the lower mean error a module wins.
 */
#include "oned/add_on_matching.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "oned/ean_upc_modules.h"

namespace orvane::lvx {
namespace {

constexpr int kStartModules = 4, kSeparatorModules = 2, kQuietModules = 5;
constexpr int kPatterns = 20, kDigits = 10;

// Which sets the digits are of tells the remainder of a weighted sum of them.
struct AddOnKind {
    int digits;
    int modulus;
    std::array<int, 5> weights;
    std::array<const char*, 10> sets;  // by remainder

    // Up to the end of the last digit, without quiet zones: with seven modules a digit, 4 + 14 + 2
    // = 20 for two digits and 4 + 35 + 8 = 47 for five.
    int GetModules() const { return kStartModules + digits * kDigitModules + (digits - 1) * kSeparatorModules; }
};
// 53 has the sum 5 * 10 + 3 = 53, which leaves 1 by 4 and needs the sets AB. 52495 has 15 + 18 +
// 12 + 81 + 15 = 141, which leaves 1 by 10 and needs BABAA.
constexpr AddOnKind kKinds[] = {
    {2, 4, {10, 1}, {"AA", "AB", "BA", "BB"}},
    {5,
     10,
     {3, 9, 3, 9, 3},
     {"BBAAA", "BABAA", "BAABA", "BAAAB", "ABBAA", "AABBA", "AAABB", "ABABA", "ABAAB", "AABAB"}},
};

using PatternErrors = std::array<float, kPatterns>;

// Module m of the add-on begins at first + m * scale in the profile. The largest error means that
// no place was tried.
struct Placement {
    float first = 0, scale = 1;
    float error = std::numeric_limits<float>::max();
};

class Matcher {
public:
    Matcher(const ModuleProfile& profile, const AddOnKind& kind) : mProfile(profile), mKind(kind) {}

    Placement FindPlacement(float firstPlace, float lastPlace) const {
        constexpr float kLargestStretch = 0.03f;
        Placement best;
        // A coarse search in quarter modules and in stretches of up to about 3 percent; the two
        // rounds below refine its best placement.
        for (float first = firstPlace; first <= lastPlace; first += 0.25f) {
            if (!MayStartAt(first)) continue;
            for (float stretch = -kLargestStretch; stretch <= kLargestStretch; stretch += 0.01f) {
                Try(first, 1 + stretch, best);
            }
        }
        if (best.error == std::numeric_limits<float>::max()) return best;
        for (float shift : {0.12f, 0.06f}) {
            const Placement middle = best;
            // i shifts the whole add-on. j moves its begin back by shift and its end, first +
            // scale * modules, ahead by as much.
            for (int i = -1; i <= 1; ++i) {
                for (int j = -1; j <= 1; ++j) {
                    // Turned about the middle, so that both ends move alike.
                    const float scale = middle.scale + 2 * j * shift / mKind.GetModules();
                    Try(middle.first + i * shift - j * shift, scale, best);
                }
            }
        }
        return best;
    }

    // The best text and its lead over the next one.
    MatchedAddOn Decode(const Placement& placement) const {
        MatchedAddOn match{{}, placement.first, placement.scale * mKind.GetModules(), 0, 0};
        std::array<PatternErrors, 5> errors;
        for (int i = 0; i < mKind.digits; ++i) errors[i] = MeasureDigit(placement, i);
        float best = std::numeric_limits<float>::max(), next = best;
        // Texts of different remainders differ, so the best two of all are among the best two of
        // each remainder. The fixed modules cost every text the same and don't change the lead.
        for (int remainder = 0; remainder < mKind.modulus; ++remainder) {
            for (const Sum& sum : FindBestTwo(errors, remainder)) {
                if (sum.error < best) {
                    next = best;
                    best = sum.error;
                    match.text = sum.text;
                } else {
                    next = std::min(next, sum.error);
                }
            }
        }
        match.lead = next - best;
        // The sum covers the add-on and both quiet zones, 30 modules for two digits and 57 for
        // five; as a mean it compares across kinds.
        match.error = (best + MeasureFixedModules(placement)) / (mKind.GetModules() + 2 * kQuietModules);
        return match;
    }

private:
    struct Sum {
        float error;
        std::string text;
    };
    using BestTwo = std::vector<Sum>;

    float GetModule(const Placement& placement, int module) const {
        const float first = placement.first + module * placement.scale;
        return mProfile.GetMean(first, first + placement.scale);
    }
    float GetError(const Placement& placement, int module, int before, int ink, int behind) const {
        // With a spill of 0.1, a bar module between two spaces is expected at 1 + 0.1 * (0 + 0 -
        // 2) = 0.8 and a space between two bars at 0.2.
        const float expected = ink + mProfile.spill * (before + behind - 2 * ink);
        const float difference = GetModule(placement, module) - expected;
        return difference * difference;
    }

    // Before any pattern is compared: paper, then ink.
    bool MayStartAt(float first) const {
        constexpr float kLeastRise = 0.3f;
        return mProfile.GetMean(first, first + 1) - mProfile.GetMean(first - 2, first - 1) > kLeastRise;
    }

    void Try(float first, float scale, Placement& best) const {
        Placement placement{first, scale, 0};
        placement.error = MeasureFixedModules(placement);
        // Takes the best pattern of either set for each digit, so this is a lower bound for the
        // texts that Decode may form. Squares can't lower the sum, so a placement is given up once
        // it is no better than the best.
        for (int i = 0; i < mKind.digits && placement.error < best.error; ++i) {
            const PatternErrors errors = MeasureDigit(placement, i);
            placement.error += *std::min_element(errors.begin(), errors.end());
        }
        if (placement.error < best.error) best = placement;
    }

    // Quiet zones, start pattern and separators.
    float MeasureFixedModules(const Placement& placement) const {
        // The start 1011 between the quiet zone and the space that opens the first digit, so that
        // each module has both neighbours.
        constexpr int kStart[] = {0, 1, 0, 1, 1, 0};
        float error = 0;
        for (int i = 0; i < kStartModules; ++i) {
            error += GetError(placement, i, kStart[i], kStart[i + 1], kStart[i + 2]);
        }
        for (int digit = 1; digit < mKind.digits; ++digit) {
            // Digit 0 takes modules 4 to 10, its separator 11 and 12, and digit 1 begins at 13, as
            // MeasureDigit has it.
            const int separator = kStartModules + digit * kDigitModules + (digit - 1) * kSeparatorModules;
            error += GetError(placement, separator, 1, 0, 1) + GetError(placement, separator + 1, 0, 1, 0);
        }
        for (int i = 0; i < kQuietModules; ++i) {
            // The nearest quiet module on either side touches a bar and so expects some spill.
            error += GetError(placement, -1 - i, 0, 0, i == 0);
            error += GetError(placement, mKind.GetModules() + i, i == 0, 0, 0);
        }
        return error;
    }

    // Every digit begins with a space behind a bar and ends with a bar before a space.
    PatternErrors MeasureDigit(const Placement& placement, int digit) const {
        const int first = kStartModules + digit * (kDigitModules + kSeparatorModules);
        std::array<float, kDigitModules> ink;
        for (int i = 0; i < kDigitModules; ++i) ink[i] = GetModule(placement, first + i);
        PatternErrors errors{};
        for (int row = 0; row < kPatterns; ++row) {
            const uint8_t* modules = GetDigitModules()[row].data();
            for (int i = 0; i < kDigitModules; ++i) {
                const int before = i > 0 ? modules[i - 1] : 1, behind = i + 1 < kDigitModules ? modules[i + 1] : 0;
                const float difference = ink[i] - modules[i] - mProfile.spill * (before + behind - 2 * modules[i]);
                errors[row] += difference * difference;
            }
        }
        return errors;
    }

    // The two best texts whose weighted sum leaves the remainder, read with its sets.
    BestTwo FindBestTwo(const std::array<PatternErrors, 5>& errors, int remainder) const {
        // Beginnings of texts, by the remainder of their sum so far. Two of each are enough, as
        // whatever follows costs the same for both. For 53, the 5 leads to 50 % 4 = 2 and the 3 to
        // (2 + 3) % 4 = 1.
        std::array<BestTwo, 10> byRemainder;
        byRemainder[0] = {{0, ""}};
        for (int i = 0; i < mKind.digits; ++i) {
            std::array<BestTwo, 10> longer;
            const int firstRow = mKind.sets[remainder][i] == 'B' ? kDigits : 0;
            for (int reached = 0; reached < mKind.modulus; ++reached) {
                for (const Sum& sum : byRemainder[reached]) {
                    for (int digit = 0; digit < kDigits; ++digit) {
                        const float error = sum.error + errors[i][firstRow + digit];
                        Insert(longer[(reached + digit * mKind.weights[i]) % mKind.modulus], error, sum.text, digit);
                    }
                }
            }
            byRemainder = std::move(longer);
        }
        return byRemainder[remainder];
    }

    // Keeps at most two sums, lowest error first; at equal errors the earlier text stays in front.
    static void Insert(BestTwo& sums, float error, const std::string& text, int digit) {
        if (sums.size() == 2 && error >= sums[1].error) return;
        if (sums.size() == 2) sums.pop_back();
        const auto place = sums.begin() + (!sums.empty() && sums[0].error <= error ? 1 : 0);
        sums.insert(place, {error, text + static_cast<char>('0' + digit)});
    }

    const ModuleProfile& mProfile;
    const AddOnKind& mKind;
};

}  // namespace

// Places outside the profile take its first or last sum, so they count as paper. At 4 samples a
// module, module 1.6 is place 6.4: sums[6] and 0.4 of the step to sums[7]. Needs at least two
// sums.
float ModuleProfile::GetSum(float module) const {
    const int last = static_cast<int>(sums.size()) - 1;
    const float place = std::clamp(module * samplesPerModule, 0.0f, static_cast<float>(last));
    const int whole = std::min(static_cast<int>(place), last - 1);
    return sums[whole] + (place - whole) * (sums[whole + 1] - sums[whole]);
}

// The two places must differ, or this divides by zero.
float ModuleProfile::GetMean(float firstModule, float lastModule) const {
    return (GetSum(lastModule) - GetSum(firstModule)) / ((lastModule - firstModule) * samplesPerModule);
}

bool MatchedAddOn::isSure() const {
    // The error is a mean but the lead a sum: 0.015 a module is 0.45 over the 30 modules of two
    // digits.
    constexpr float kLargestError = 0.015f, kLeastLead = 0.2f;
    return !text.empty() && error < kLargestError && lead > kLeastLead;
}

MatchedAddOn MatchAddOn(const ModuleProfile& profile, float firstPlace, float lastPlace) {
    MatchedAddOn best;
    for (const AddOnKind& kind : kKinds) {
        const Matcher matcher(profile, kind);
        const Placement placement = matcher.FindPlacement(firstPlace, lastPlace);
        if (placement.error == std::numeric_limits<float>::max()) continue;
        const MatchedAddOn match = matcher.Decode(placement);
        if (best.text.empty() || match.error < best.error) best = match;
    }
    return best;
}

}  // namespace orvane::lvx
