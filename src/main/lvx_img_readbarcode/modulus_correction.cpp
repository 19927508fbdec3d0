/*
 * Repairs a received word by computing its syndromes, locating the bad positions and subtracting
 * the error at each. Known erasures are first taken out of the syndromes, so the recurrence search
 * has just the remaining errors to locate; the error values of both kinds are then solved together
 * from the original syndromes. decode runs these steps in order and computes the syndromes once
 * more at the end, which decides whether the changes stay. Positions are handled as exponents of
 * 3, with 0 for the last value.
 */
#include "main/lvx_img_readbarcode/modulus_correction.h"

#include <algorithm>

namespace matrixcore::pdf417 {
namespace {

void DropLeadingZeros(std::vector<int>& polynomial) {
    while (polynomial.size() > 1 && polynomial.back() == 0) polynomial.pop_back();
}

}  // namespace

int ErrorCorrection::Evaluate(const Polynomial& polynomial, int x) const {
    int value = 0;
    for (size_t i = polynomial.size(); i-- > 0;) value = mField.Add(mField.Multiply(value, x), polynomial[i]);
    return value;
}

// True when any is not 0.
bool ErrorCorrection::CalcSyndromes(const CodewordVector& received, int count, std::vector<int>& syndromes) const {
    syndromes.assign(std::max(count, 0), 0);
    bool isDamaged = false;
    for (int i = 0; i < count; ++i) {
        const int x = mField.Power(i + 1);
        int value = 0;
        for (const auto& [codeword, symbol] : received) value = (value * x + codeword) % mField.modulus;
        syndromes[i] = value;
        isDamaged |= value != 0;
    }
    return isDamaged;
}

// What the syndromes would be if the known bad positions held no error.
std::vector<int> ErrorCorrection::RemoveErasures(std::vector<int> syndromes, const std::vector<int>& exponents) const {
    for (int exponent : exponents) {
        const int location = mField.Power(exponent);
        // An error of value Y at location X adds Y * X^(j+1) to syndrome j, so X * S[j] - S[j+1]
        // cancels it. Errors elsewhere are scaled by a factor other than 0, which keeps their
        // locations. The last entry has no successor, so each pass leaves one usable syndrome
        // fewer.
        for (size_t j = 0; j + 1 < syndromes.size(); ++j) {
            syndromes[j] = mField.Subtract(mField.Multiply(location, syndromes[j]), syndromes[j + 1]);
        }
    }
    return syndromes;
}

// The shortest recurrence that makes the syndromes, by Berlekamp and Massey.
ErrorCorrection::Polynomial ErrorCorrection::FindErrorLocator(const std::vector<int>& syndromes, int count) const {
    Polynomial locator{1}, previous{1};
    int previousDiscrepancy = 1, shift = 1, registerLength = 0;
    for (int k = 0; k < count; ++k, ++shift) {
        int discrepancy = 0;
        for (int i = 0; i <= registerLength && i < static_cast<int>(locator.size()); ++i) {
            // registerLength is at most k here, so k - i doesn't go below 0.
            discrepancy = mField.Add(discrepancy, mField.Multiply(locator[i], syndromes[k - i]));
        }
        if (discrepancy == 0) continue;

        const Polynomial before = locator;
        const int factor = mField.Multiply(discrepancy, mField.Inverse(previousDiscrepancy));
        // `previous` enters shifted by at least 1, so locator[0] stays 1.
        if (locator.size() < previous.size() + shift) locator.resize(previous.size() + shift);
        for (size_t i = 0; i < previous.size(); ++i) {
            locator[i + shift] = mField.Subtract(locator[i + shift], mField.Multiply(factor, previous[i]));
        }
        if (2 * registerLength <= k) {
            previous = before;
            previousDiscrepancy = discrepancy;
            // The loop's ++shift makes this 1 for the next round.
            shift = 0;
            registerLength = k + 1 - registerLength;
        }
    }
    DropLeadingZeros(locator);
    return locator;
}

bool ErrorCorrection::IsWithinCapacity(int erasures, int errors, int numECCodewords) const {
    if (mReserve == CR_NONE) return true;
    // With 10 check words, 3 erasures and 2 errors reserve 3 and need 3 + 4 = 7, which just fits;
    // 3 of each reserve 2 and need 9, over the limit of 8.
    const int reserve = erasures > errors && errors < 4 ? 3 : 2;
    return erasures + 2 * errors <= numECCodewords - reserve;
}

ErrorCorrection::Polynomial ErrorCorrection::MakeErrataLocator(const std::vector<int>& exponents) const {
    Polynomial locator{1};
    for (int exponent : exponents) {
        const int location = mField.Power(exponent);
        locator.push_back(0);
        // Multiplies by 1 - location * x in place, from the top down so that locator[i - 1] is
        // still the old value. Modulo 929, exponents 0 and 1 give {1, 925, 3}, that is 1 - 4x +
        // 3x^2.
        for (size_t i = locator.size() - 1; i > 0; --i) {
            locator[i] = mField.Subtract(locator[i], mField.Multiply(location, locator[i - 1]));
        }
    }
    return locator;
}

// Forney's formula: the value of each error from the locator, its derivative and the syndromes.
bool ErrorCorrection::CalcErrorValues(const std::vector<int>& syndromes, const std::vector<int>& exponents,
                                      std::vector<int>& values) const {
    const Polynomial locator = MakeErrataLocator(exponents);
    Polynomial evaluator(exponents.size()), derivative(exponents.size());
    for (size_t i = 0; i < exponents.size(); ++i) {
        for (size_t j = 0; j <= i && j < syndromes.size(); ++j) {
            evaluator[i] = mField.Add(evaluator[i], mField.Multiply(syndromes[j], locator[i - j]));
        }
        // The factor is reduced first because Multiply uses it as an index into a table of
        // `modulus` entries.
        derivative[i] = mField.Multiply(static_cast<int>(i + 1) % mField.modulus, locator[i + 1]);
    }
    for (int exponent : exponents) {
        const int x = mField.Inverse(mField.Power(exponent));
        const int denominator = Evaluate(derivative, x);
        if (denominator == 0) return false;  // the same position twice
        values.push_back(mField.Multiply(mField.Subtract(0, Evaluate(evaluator, x)), mField.Inverse(denominator)));
    }
    return true;
}

bool ErrorCorrection::decode(CodewordVector& received, int numECCodewords, const std::vector<int>& erasures,
                             int* corrected) const {
    const int length = static_cast<int>(received.size());
    // Powers of 3 repeat after modulus - 1 steps, so in a longer word two positions would share a
    // location; for 929 the limit is 928 values.
    if (length == 0 || length >= mField.modulus) return false;
    std::vector<int> syndromes;
    // An undamaged word returns before *corrected is written.
    if (!CalcSyndromes(received, numECCodewords, syndromes)) return true;
    *corrected = 0;

    std::vector<int> exponents;  // of the location 3^exponent; the last value has 0
    for (int index : erasures) {
        if (index < 0 || index >= length) return false;
        exponents.push_back(length - 1 - index);
    }
    const int erasureCount = static_cast<int>(erasures.size());
    const Polynomial errorLocator =
        FindErrorLocator(RemoveErasures(syndromes, exponents), numECCodewords - erasureCount);
    const int errors = static_cast<int>(errorLocator.size()) - 1;
    if (!IsWithinCapacity(erasureCount, errors, numECCodewords)) return false;
    for (int exponent = 0; exponent < length; ++exponent) {
        // The locator is 0 at the inverse of each error's location.
        if (Evaluate(errorLocator, mField.Inverse(mField.Power(exponent))) == 0) exponents.push_back(exponent);
    }

    std::vector<int> values;
    if (exponents.empty() || !CalcErrorValues(syndromes, exponents, values)) return false;
    for (size_t i = 0; i < exponents.size(); ++i) {
        auto& [codeword, symbol] = received[length - 1 - exponents[i]];
        codeword = mField.Subtract(codeword, values[i]);
        symbol = 0;
    }
    *corrected = static_cast<int>(exponents.size());
    // A locator can also come out of a word with too many errors, so the result counts only if all
    // syndromes are now 0.
    if (!CalcSyndromes(received, numECCodewords, syndromes)) return true;

    for (size_t i = 0; i < exponents.size(); ++i) {
        int& codeword = received[length - 1 - exponents[i]].first;
        codeword = mField.Add(codeword, values[i]);
    }
    return false;
}

}  // namespace matrixcore::pdf417
