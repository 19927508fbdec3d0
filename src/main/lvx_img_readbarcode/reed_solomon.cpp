/*
 * Corrects damaged code words with Reed-Solomon decoding over finite fields. A field turns
 * multiplication into additions of table entries, and polynomials over it keep their coefficients
 * highest degree first. The decoder computes syndromes, solves the key equation for a locator and
 * an evaluator, finds the places and sizes of the errors from these, flips them in the word and
 * computes the syndromes again as proof. If that proof fails, the flips are taken back.
 * CorrectCodewordErrors wraps this for blocks of bytes.
 */
#include "main/lvx_img_readbarcode/reed_solomon.h"

#include <algorithm>
#include <utility>

namespace matrixcore {
namespace {

using orvane::MakeOVRefOfObject;

// Adds logarithms; 0 has none and is handled first. Both logarithms are below order, so one
// subtraction brings the sum back into range. In the field of 16 built with 0x13, 9 has logarithm
// 14: 14 + 14 = 28, less 15 is 13, and entry 13 gives 9 * 9 = 13.
int Multiply(const GenericGF& field, int a, int b) {
    if (a == 0 || b == 0) return 0;
    const int order = field.size - 1;
    const int exponent = field.logTable[a] + field.logTable[b];
    return field.expTable[exponent < order ? exponent : exponent - order];
}

// The argument must not be 0, so callers test for that or pass a value that can't be 0. For 1 the
// index is size - 1, the extra last entry of expTable, which holds 1 again.
int Inverse(const GenericGF& field, int a) { return field.expTable[field.size - field.logTable[a] - 1]; }

// Horner's scheme from the highest coefficient down, with XOR as the field's addition. The
// coefficients must not be empty.
int Evaluate(const GenericGF& field, const OVArray<int>& coefficients, int a) {
    const int* c = coefficients.data();
    const size_t count = coefficients.size();
    if (a == 0) return c[count - 1];

    int value = c[0];
    // Multiplying by 1 changes nothing, so the value is the XOR of all coefficients.
    if (a == 1) {
        for (size_t i = 1; i < count; ++i) value ^= c[i];
        return value;
    }
    const int order = field.size - 1;
    const int logA = field.logTable[a];
    const int* exponents = field.expTable.data();
    const int* logarithms = field.logTable.data();
    for (size_t i = 1; i < count; ++i) {
        if (value != 0) {
            const int exponent = logA + logarithms[value];
            value = exponents[exponent < order ? exponent : exponent - order];
        }
        value ^= c[i];
    }
    return value;
}

// A zero coefficient gives the one-term zero polynomial whatever the degree. Otherwise only the
// leading term is written, which relies on a new array being filled with zeros.
OVRef<GenericGFPoly> BuildMonomial(const GenericGF* field, int degree, int coefficient) {
    if (degree < 0) return nullptr;
    OVRef<OVArray<int>> coefficients = MakeOVRefOfObject<OVArray<int>>(coefficient == 0 ? 1 : degree + 1);
    (*coefficients)[0] = coefficient;
    return MakeOVRefOfObject<GenericGFPoly>(field, std::move(coefficients));
}

OVRef<GenericGFPoly> BuildConstant(const GenericGF* field, int value) { return BuildMonomial(field, 0, value); }

// Right only because the GenericGFPoly constructor strips leading zeros; the zero polynomial also
// has degree 0.
int Degree(const GenericGFPoly& poly) { return static_cast<int>(poly.coefficients->size()) - 1; }
// A leading zero survives in the zero polynomial alone, so one look is enough.
bool IsZero(const GenericGFPoly& poly) { return (*poly.coefficients)[0] == 0; }
// The degree must lie between 0 and Degree(poly). In {5, 0, 7} degree 0 is at index 2 - 0 and
// gives 7.
int Coefficient(const GenericGFPoly& poly, int degree) { return (*poly.coefficients)[Degree(poly) - degree]; }

// Exponent of the generator polynomial's first root; the standards of the other codes start at 1.
int GeneratorBase(const GenericGF* field) { return field == &GenericGF::QR_CODE_FIELD_256 ? 0 : 1; }

// Size of a batch: ComputeSyndromes must index the values with the same number.
constexpr int kTogether = 8;

// At neighbouring powers of the field's generator. Each value waits for its own table look-ups only.
void EvaluateAtPowers(const GenericGF& field, const OVArray<int>& coefficients, int firstExponent,
                      int (&values)[kTogether]) {
    const int order = field.size - 1;
    const int* exponents = field.expTable.data();
    const int* logarithms = field.logTable.data();
    int logA[kTogether];
    for (int k = 0; k < kTogether; ++k) {
        // Wrapped below order, so that adding another logarithm still needs one subtraction at
        // most.
        logA[k] = (firstExponent + k) % order;
        values[k] = 0;
    }
    for (size_t i = 0; i < coefficients.size(); ++i) {
        const int coefficient = coefficients.data()[i];
        // The points form the inner loop: one pass over the word advances Horner's scheme for all
        // of them.
        for (int k = 0; k < kTogether; ++k) {
            int value = values[k];
            if (value != 0) {
                const int exponent = logA[k] + logarithms[value];
                value = exponents[exponent < order ? exponent : exponent - order];
            }
            values[k] = value ^ coefficient;
        }
    }
}

// Highest degree first. Empty when the word is a valid one.
OVRef<OVArray<int>> ComputeSyndromes(const GenericGF* field, const OVArray<int>& word, int twoS) {
    const int base = GeneratorBase(field);
    OVRef<OVArray<int>> syndromes;
    int values[kTogether];
    for (int i = 0; i < twoS; ++i) {
        // Refills the batch at every eighth syndrome. With twoS = 10 that is at 0 and 8, and the
        // last six values of the second batch go unused.
        if (i % kTogether == 0) EvaluateAtPowers(*field, word, i + base, values);
        const int syndrome = values[i % kTogether];
        if (syndrome == 0) continue;
        // Allocated at the first non-zero syndrome, so a null result means a valid word. Syndrome
        // i is the coefficient of x^i and goes to index twoS - 1 - i: with twoS = 4, syndrome 0
        // lands at index 3. The skipped places rely on the array starting as zeros.
        if (!syndromes) syndromes = MakeOVRefOfObject<OVArray<int>>(twoS);
        (*syndromes)[twoS - 1 - i] = syndrome;
    }
    return syndromes;
}

// Both polynomials are scaled by the same factor, which makes the constant term of sigma 1.
struct KeyEquation {
    OVRef<GenericGFPoly> sigma;  // error locator
    OVRef<GenericGFPoly> omega;  // error evaluator
};

// False when the remainder is no smaller than the divisor. Long division in place: nothing is allocated on the way.
bool DivideStep(const GenericGF* field, const OVRef<GenericGFPoly>& divisor, OVRef<GenericGFPoly>& remainder,
                OVRef<GenericGFPoly>& quotient) {
    // The remainder comes in as the dividend. If it is of lower degree than the divisor, it stays
    // as it is and the quotient is 0.
    const int divisorDegree = Degree(*divisor), quotientDegree = Degree(*remainder) - divisorDegree;
    if (quotientDegree < 0) {
        quotient = BuildConstant(field, 0);
        return true;
    }
    const int* const terms = divisor->coefficients->data();
    const int leadingInverse = Inverse(*field, terms[0]);
    // Works on a copy, because the caller's rLast still refers to the same polynomial.
    std::vector<int> rest(remainder->coefficients->data(),
                          remainder->coefficients->data() + remainder->coefficients->size());
    const auto factors = MakeOVRefOfObject<OVArray<int>>(quotientDegree + 1);
    for (int i = 0; i <= quotientDegree; ++i) {
        const int factor = Multiply(*field, rest[i], leadingInverse);
        (*factors)[i] = factor;
        if (factor == 0) continue;
        // Starts at 1: the factor is chosen so that the leading term cancels, and rest[i] isn't
        // read again.
        for (int k = 1; k <= divisorDegree; ++k) rest[i + k] ^= Multiply(*field, terms[k], factor);
    }
    quotient = MakeOVRefOfObject<GenericGFPoly>(field, OVRef<OVArray<int>>(factors));
    // A constant divides everything, so what is left is 0, whose degree is no lower than the
    // divisor's.
    if (divisorDegree == 0) {
        remainder = BuildConstant(field, 0);
        return false;
    }
    // The last divisorDegree terms are the remainder. Dividing degree 4 by degree 3 takes two
    // factors and leaves three of the five terms; the constructor strips any leading zeros.
    auto left = MakeOVRefOfObject<OVArray<int>>(divisorDegree);
    std::copy(rest.end() - divisorDegree, rest.end(), left->data());
    remainder = MakeOVRefOfObject<GenericGFPoly>(field, std::move(left));
    return true;
}

// Extended Euclidean algorithm on x^twoS and the syndromes.
bool SolveKeyEquation(const GenericGF* field, const OVRef<GenericGFPoly>& syndromes, int twoS, KeyEquation& out) {
    // Throughout the loop r equals t times the syndromes, up to a multiple of x^twoS. The
    // syndromes have degree twoS - 1 at most, so rLast starts with the higher degree and no swap
    // is needed.
    OVRef<GenericGFPoly> rLast = BuildMonomial(field, twoS, 1), r = syndromes;
    OVRef<GenericGFPoly> tLast = BuildConstant(field, 0), t = BuildConstant(field, 1);
    // Stops once the remainder's degree is below half the check words: with twoS = 7, at degree 2
    // or lower. With twoS = 1 the bound is 0, which no degree falls below, so the call ends with
    // false and a lone check word detects errors without mending them.
    while (Degree(*r) >= twoS / 2) {
        if (IsZero(*r)) return false;
        OVRef<GenericGFPoly> remainder = rLast, quotient;
        if (!DivideStep(field, r, remainder, quotient)) return false;
        // Must be computed before the exchanges below, which overwrite tLast and t.
        OVRef<GenericGFPoly> tNext = quotient->multiply(t)->addOrSubtract(tLast);
        rLast = std::exchange(r, remainder);
        tLast = std::exchange(t, tNext);
    }

    const int sigmaTildeAtZero = Coefficient(*t, 0);
    if (sigmaTildeAtZero == 0) return false;
    const int inverse = Inverse(*field, sigmaTildeAtZero);
    // Forney's formula needs a locator with constant term 1. Scaling the evaluator by the same
    // inverse keeps the key equation true.
    out.sigma = t->multiply(inverse);
    out.omega = r->multiply(inverse);
    return true;
}

// An error beyond the word's end can't be mended, so only the word's own places are looked at.
bool FindErrorLocations(const GenericGF* field, const GenericGFPoly& sigma, int twoS, size_t wordSize,
                        std::vector<int>& locations) {
    // Degree 0 is possible, when the highest syndromes are zero. It yields no locations and true,
    // and decode then refuses the word because its syndromes are still not zero.
    const int errorCount = Degree(sigma);
    if (errorCount == 1) {
        // The locator is c * x + 1, whose root is the inverse of c, so c itself is the location.
        // It may lie beyond the word's end, which decode checks.
        locations = {Coefficient(sigma, 1)};
        return true;
    }
    // The field has size - 1 non-zero elements, so a longer word has places that no location can
    // name.
    const int places = static_cast<int>(std::min(wordSize, static_cast<size_t>(field->size - 1)));
    for (int i = 0; i < places && static_cast<int>(locations.size()) < errorCount; ++i) {
        const int location = field->expTable[i];
        // Entry i of expTable stands for the i-th place from the word's end, and the locator is
        // zero at the inverse of each location.
        if (sigma.evaluateAt(Inverse(*field, location)) == 0) locations.push_back(location);
    }
    // Fewer roots than the degree means more damage than can be located. With 5 check words the
    // locator can reach degree 3, as the solver stops below degree 2; AZTEC_PARAM refuses that
    // below, other fields go on.
    if (static_cast<int>(locations.size()) != errorCount) return false;
    // An odd number of check words lets one error more through than they can tell apart.
    return field != &GenericGF::AZTEC_PARAM || errorCount <= twoS / 2;
}

// Forney's formula. Empty when two locations coincide.
std::vector<int> FindErrorMagnitudes(const GenericGF* field, const GenericGFPoly& omega,
                                     const std::vector<int>& locations) {
    std::vector<int> magnitudes;
    magnitudes.reserve(locations.size());
    for (size_t i = 0; i < locations.size(); ++i) {
        if (locations[i] == 0) return {};
        const int xiInverse = Inverse(*field, locations[i]);
        int denominator = 1;
        for (size_t j = 0; j < locations.size(); ++j) {
            // Product of 1 + Xj / Xi over the other locations, with XOR as the addition. It
            // becomes 0 when two locations are equal.
            if (j != i) denominator = Multiply(*field, denominator, Multiply(*field, locations[j], xiInverse) ^ 1);
        }
        if (denominator == 0) return {};
        int magnitude = Multiply(*field, omega.evaluateAt(xiInverse), Inverse(*field, denominator));
        // Syndromes that start at the first power carry one more factor of the location. For a
        // single error e at X the evaluator is e * X rather than e, and multiplying by the inverse
        // of X gives e again.
        if (GeneratorBase(field) == 1) magnitude = Multiply(*field, magnitude, xiInverse);
        magnitudes.push_back(magnitude);
    }
    return magnitudes;
}

// XOR undoes itself, so a second call with the same arguments restores the word.
void FlipErrors(OVArray<int>& word, const std::vector<int>& positions, const std::vector<int>& magnitudes) {
    for (size_t i = 0; i < positions.size(); ++i) word[positions[i]] ^= magnitudes[i];
}

}  // namespace

// Fields are told apart by address, not by their numbers. AZTEC_DATA_6 and MAXICODE_FIELD_64 are
// built alike, yet polynomials over one can't be combined with those over the other, and a copy of
// QR_CODE_FIELD_256 would get the wrong generator base.
const GenericGF GenericGF::AZTEC_DATA_12(0x1069, 4096);
const GenericGF GenericGF::AZTEC_DATA_10(0x409, 1024);
const GenericGF GenericGF::AZTEC_DATA_6(0x43, 64);
const GenericGF GenericGF::AZTEC_PARAM(0x13, 16);
const GenericGF GenericGF::AZTEC_DATA_8(0x12D, 256);
const GenericGF GenericGF::MAXICODE_FIELD_64(0x43, 64);
const GenericGF GenericGF::QR_CODE_FIELD_256(0x11D, 256);
const GenericGF GenericGF::DATA_MATRIX_FIELD_256(0x12D, 256);

GenericGF::GenericGF(int primitive, int size) : expTable(size), logTable(size), size(size) {
    int x = 1;
    for (int i = 0; i < size; ++i) {
        expTable[i] = x;
        x *= 2;
        // Reduces by the primitive polynomial as soon as doubling leaves the field. With size 16
        // and 0x13, 8 doubles to 16, and 16 ^ 19 = 3.
        if (x >= size) x ^= primitive;
    }
    // Leaves out the last entry of expTable, which is 1 again; including it would change the
    // logarithm of 1 from 0 to size - 1.
    for (int i = 0; i < size - 1; ++i) logTable[expTable[i]] = i;
}

// Strips leading zeros, on which Degree, IsZero and the division rely: {0, 0, 5} becomes {5}. The
// coefficients must not be null.
GenericGFPoly::GenericGFPoly(const GenericGF* field, OVRef<OVArray<int>>&& coefficients)
    : field(field), coefficients(std::move(coefficients)) {
    const OVArray<int>& given = *this->coefficients;
    if (given.size() < 2 || given[0] != 0) return;
    const int* end = given.data() + given.size();
    const int* first = std::find_if(given.data(), end, [](int value) { return value != 0; });
    // All terms are zero, so one is kept and {0, 0} becomes {0} rather than an empty array.
    if (first == end) --first;
    OVRef<OVArray<int>> kept = MakeOVRefOfObject<OVArray<int>>(end - first);
    std::copy(first, end, kept->data());
    this->coefficients = kept;
}

int GenericGFPoly::evaluateAt(int a) const { return Evaluate(*field, *coefficients, a); }

// Addition and subtraction are both XOR here. Null or a polynomial of another field gives null,
// and if this one is zero the result is the very object passed in, not a copy.
OVRef<GenericGFPoly> GenericGFPoly::addOrSubtract(OVRef<GenericGFPoly> other) const {
    if (!other || other->field != field) return nullptr;
    if (IsZero(*this)) return other;
    if (IsZero(*other)) return MakeOVRefOfObject<GenericGFPoly>(*this);

    const OVArray<int>* longer = coefficients.get();
    const OVArray<int>* shorter = other->coefficients.get();
    if (longer->size() < shorter->size()) std::swap(longer, shorter);
    OVRef<OVArray<int>> sum = MakeOVRefOfObject<OVArray<int>>(longer->size());
    // Lines up the constant terms at the end: {1, 2, 3} and {4, 5} give {1, 2 ^ 4, 3 ^ 5} = {1, 6,
    // 6}. Leading terms of equal length may cancel, which the constructor then trims.
    const size_t lead = longer->size() - shorter->size();
    std::copy_n(longer->data(), longer->size(), sum->data());
    for (size_t i = 0; i < shorter->size(); ++i) (*sum)[lead + i] ^= (*shorter)[i];
    return MakeOVRefOfObject<GenericGFPoly>(field, std::move(sum));
}

OVRef<GenericGFPoly> GenericGFPoly::multiply(OVRef<GenericGFPoly> other) const {
    if (!other || other->field != field) return nullptr;
    if (IsZero(*this) || IsZero(*other)) return BuildConstant(field, 0);

    const OVArray<int>&a = *coefficients, &b = *other->coefficients;
    // The degrees add up, so one place fewer than both sizes together is enough. The XOR sums need
    // the array to start as zeros.
    OVRef<OVArray<int>> product = MakeOVRefOfObject<OVArray<int>>(a.size() + b.size() - 1);
    for (size_t i = 0; i < a.size(); ++i) {
        for (size_t j = 0; j < b.size(); ++j) (*product)[i + j] ^= Multiply(*field, a[i], b[j]);
    }
    return MakeOVRefOfObject<GenericGFPoly>(field, std::move(product));
}

OVRef<GenericGFPoly> GenericGFPoly::multiply(int scalar) const {
    if (scalar == 1) return MakeOVRefOfObject<GenericGFPoly>(*this);
    return multiplyByMonomial(0, scalar);
}

OVRef<GenericGFPoly> GenericGFPoly::multiplyByMonomial(int degree, int coefficient) const {
    if (degree < 0) return nullptr;
    if (coefficient == 0) return BuildConstant(field, 0);
    // The extra places at the end stay zero and raise the degree: {3, 1} times x^2 is {3, 1, 0,
    // 0}.
    OVRef<OVArray<int>> product = MakeOVRefOfObject<OVArray<int>>(coefficients->size() + degree);
    for (size_t i = 0; i < coefficients->size(); ++i) {
        (*product)[i] = Multiply(*field, (*coefficients)[i], coefficient);
    }
    return MakeOVRefOfObject<GenericGFPoly>(field, std::move(product));
}

bool ReedSolomonDecoder::decode(OVRef<OVArray<int>> received, int twoS, int* errorsCorrected) const {
    // The field has only size - 1 different powers to evaluate at, so more syndromes than that
    // would repeat.
    if (!received || received->size() == 0 || twoS >= field->size) return false;
    OVArray<int>& word = *received;
    const auto outsideField = [this](int value) { return value < 0 || value >= field->size; };
    // The values serve as indexes into the logarithm table, so one outside the field would read
    // past it.
    if (std::any_of(word.data(), word.data() + word.size(), outsideField)) return false;

    OVRef<OVArray<int>> syndromes = ComputeSyndromes(field, word, twoS);
    // The word is valid already; errorsCorrected is not written in this case.
    if (!syndromes) return true;

    KeyEquation equation;
    std::vector<int> locations;
    const auto syndromePoly = MakeOVRefOfObject<GenericGFPoly>(field, std::move(syndromes));
    if (!SolveKeyEquation(field, syndromePoly, twoS, equation)) return false;
    if (!FindErrorLocations(field, *equation.sigma, twoS, word.size(), locations)) return false;
    const std::vector<int> magnitudes = FindErrorMagnitudes(field, *equation.omega, locations);
    if (magnitudes.size() != locations.size()) return false;

    std::vector<int> positions;
    for (int location : locations) {
        // A location's logarithm counts places from the end: in a word of 26, logarithm 0 is
        // position 25 and 25 is position 0. Larger ones come from the single-error shortcut, which
        // doesn't look at the word's length.
        const int position = static_cast<int>(word.size()) - field->logTable[location] - 1;
        if (position < 0) return false;
        positions.push_back(position);
    }

    // A word beyond repair may pass every test so far, above all with few check words.
    FlipErrors(word, positions, magnitudes);
    if (ComputeSyndromes(field, word, twoS)) {
        FlipErrors(word, positions, magnitudes);
        return false;
    }
    // Counts errors in check words as well as in data.
    if (errorsCorrected) *errorsCorrected = static_cast<int>(positions.size());
    return true;
}

bool CorrectCodewordErrors(const ReedSolomonDecoder& decoder, OVRef<OVArray<unsigned char>>& block,
                           int numDataCodewords, int* errorsCorrected) {
    // Takes the caller's reference away whatever the outcome. Corrected bytes are seen only
    // through another reference to the same array.
    const OVRef<OVArray<unsigned char>> bytes = std::move(block);
    if (!bytes || numDataCodewords < 0 || static_cast<size_t>(numDataCodewords) > bytes->size()) return false;

    OVRef<OVArray<int>> codewords = MakeOVRefOfObject<OVArray<int>>(bytes->size());
    std::copy_n(bytes->data(), bytes->size(), codewords->data());
    const int checkCodewords = static_cast<int>(bytes->size()) - numDataCodewords;
    if (!decoder.decode(codewords, checkCodewords, errorsCorrected)) return false;

    // Writes back the data codewords alone; damaged check codewords stay as they were. After a
    // failed decode nothing is written.
    std::copy_n(codewords->data(), numDataCodewords, bytes->data());
    return true;
}

}  // namespace matrixcore
