#pragma once

#include <vector>

#include "main/lvx_img_readbarcode/modulus_gf.h"
#include "main/lvx_img_readbarcode/records/pdf417_decode_info.h"

namespace matrixcore::pdf417 {

// Errors at unknown positions cost two check words each; some symbologies keep a few in reserve, so that a chance
// codeword isn't taken for a damaged symbol.
enum CorrectionReserve : int { CR_NONE = 0, CR_MICRO_PDF417 = 1, CR_DOTCODE = 2 };

// Reed-Solomon correction over a prime field; the check polynomial has the roots 3^1 to 3^numECCodewords.
class ErrorCorrection {
public:
    ErrorCorrection(const ModulusGF& field, CorrectionReserve reserve) : mField(field), mReserve(reserve) {}

    // Corrects the values in place, first value = highest power; corrected ones lose their symbol. `erasures` are
    // indexes of values that weren't read. On failure the values stand as before. Set *corrected to 0 first.
    bool decode(CodewordVector& received, int numECCodewords, const std::vector<int>& erasures, int* corrected) const;

private:
    using Polynomial = std::vector<int>;  // lowest power first

    int Evaluate(const Polynomial& polynomial, int x) const;
    bool CalcSyndromes(const CodewordVector& received, int count, std::vector<int>& syndromes) const;
    std::vector<int> RemoveErasures(std::vector<int> syndromes, const std::vector<int>& exponents) const;
    Polynomial FindErrorLocator(const std::vector<int>& syndromes, int count) const;
    bool IsWithinCapacity(int erasures, int errors, int numECCodewords) const;
    Polynomial MakeErrataLocator(const std::vector<int>& exponents) const;
    bool CalcErrorValues(const std::vector<int>& syndromes, const std::vector<int>& exponents,
                         std::vector<int>& values) const;

    const ModulusGF& mField;
    CorrectionReserve mReserve;
};

}  // namespace matrixcore::pdf417
