/*
 * Fills the power and logarithm tables of 3 for the two prime fields defined here.
 */
#include "main/lvx_img_readbarcode/modulus_gf.h"

namespace matrixcore::pdf417 {

const ModulusGF ModulusGF::PDF417_GF(929);
const ModulusGF ModulusGF::DOTCODE_GF(113);

ModulusGF::ModulusGF(int modulus) : expTable(modulus), logTable(modulus), modulus(modulus) {
    int power = 1;
    for (int& entry : expTable) {
        entry = power;
        power = power * 3 % modulus;
    }
    // Leaves out the last entry, which repeats 3^0.
    for (int i = 0; i < modulus - 1; ++i) logTable[expTable[i]] = i;
}

}  // namespace matrixcore::pdf417
